#include "ir/classes/alu/wide_alu/wide_compare.h"

#include "device/products.h"
#include "ir/classes/alu/wide_alu/emission.h"
#include "ir/emit/emit_flags.h"

namespace OXA {
namespace {

constexpr uint32_t kAllOnes = 0xFFFFFFFF;

} // namespace

ErrorCode CIRVec4WideCompare::Initialize(const SIRArguments&)
{
    const ErrorCode status = InitOperands(
        {.sources = 2,
         .destinations = static_cast<uint8_t>(2 * hasResult_ + AlignsWideOperands(home.platform)),
         .extraDestinations = 1});
    if (Ok(status))
        Source(0).span = Source(1).span = 1;
    return status;
}

void CIRVec4WideCompare::Emit(EmitContext& code)
{
    const Form form = GetForm();
    const uint32_t flag = ExtraDestination(0).reg;
    // The null register has no elements.
    const bool writesRegister = AlignsWideOperands(home.platform);
    WithTiedSourcesVec4(code, [&] {
        ForEachWidePart(
            code,
            [&] {
                const NativeOperand unread =
                    writesRegister ? InComponents(code.Destination(DestinationCount() - 1).Plain())
                                   : code.Null();
                WideStep(code, form.opcode, form.type)
                    .Condition(form.condition, flag)
                    .Dst(unread)
                    .Src(WideSource(code, 0, form.type))
                    .Src(WideSource(code, 1, form.type));
            },
            true);
        if (!hasResult_)
            return;
        const NativeOperand masks = code.Destination(1).Plain();
        const auto move = [&code] { return code.Vec4Op(NativeOpcode::Move, NativeType::U32); };
        move().Dst(masks).Src(Immediate(0));
        move().If(flag).Dst(masks).Src(Immediate(kAllOnes));
        NativeOperand both = masks;
        both.swizzle = 0x44;
        move().Dst(0).Src(both);
    });
}

ErrorCode CIRScalarWideCompare::Initialize(const SIRArguments& arguments)
{
    if (!HasWideOperation(home.generation, opcode))
        return Refused();
    return LayOutCompare(arguments, WideRegisters(width), WideRegisters(width) / 2);
}

void CIRScalarWideCompare::Emit(EmitContext& code)
{
    const Form form = GetForm();
    const bool hasResult = DestinationCount() > IsPredicated();
    // A flag register serves sixteen channels.
    const auto flagOf = [&](uint32_t part) { return ExtraDestination(0).reg + part * code.Width() / 16; };
    // Flags stay where the predicate switches a channel off, so the second value of a mask can go by them.
    const bool isInverse = IsPredicated() && GetPredicateInverse();
    const NativeOperand masks[] = {Immediate(isInverse ? kAllOnes : 0), Immediate(isInverse ? 0 : kAllOnes)};
    MoveTiedSources(code);
    code.ForEachHalf([&](uint32_t part) {
        if (hasResult)
            code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(masks[0]);
        if (IsPredicated())
            CopyFlagsOfChannels(code, flagOf(part), ExtraSource(0).reg + part * code.Width() / 16,
                                code.Destination(DestinationCount() - 1).Plain());
    });
    ForEachWidePart(code, [&](uint32_t part) {
        NativeStep step = code.Op(form.opcode, form.type);
        if (IsPredicated())
            step.If(flagOf(part), isInverse);
        step.Condition(form.condition, flagOf(part))
            .Dst(code.Null())
            .Src(WideSource(code, 0, form.type))
            .Src(WideSource(code, 1, form.type));
    });
    if (hasResult)
        code.ForEachHalf([&](uint32_t part) {
            code.Op(NativeOpcode::Move, NativeType::U32).If(flagOf(part), isInverse).Dst(0).Src(masks[1]);
        });
}

} // namespace OXA
