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
                WideStep(code, NativeOpcode::Compare, form.type)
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
    if (!HasWideOperation(home.generation, opcode) || arguments.predicated)
        return Refused();
    return LayOutCompare(arguments, WideRegisters(width), WideRegisters(width) / 2);
}

void CIRScalarWideCompare::Emit(EmitContext& code)
{
    const Form form = GetForm();
    const bool hasResult = DestinationCount() != 0;
    // A flag register serves sixteen channels.
    const auto flagOf = [&](uint32_t part) { return ExtraDestination(0).reg + part * code.Width() / 16; };
    if (hasResult)
        code.ForEachHalf([&] { code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(Immediate(0)); });
    ForEachWidePart(code, [&](uint32_t part) {
        code.Op(NativeOpcode::Compare, form.type)
            .Condition(form.condition, flagOf(part))
            .Dst(code.Null())
            .Src(WideSource(code, 0, form.type))
            .Src(WideSource(code, 1, form.type));
    });
    if (hasResult)
        code.ForEachHalf([&](uint32_t part) {
            code.Op(NativeOpcode::Move, NativeType::U32).If(flagOf(part)).Dst(0).Src(Immediate(kAllOnes));
        });
}

} // namespace OXA
