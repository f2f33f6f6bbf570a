/*
 * Lays out and emits the instructions that join two 32-bit halves into a 64-bit value and split it
 * again. Initialize sets the register spans, and Emit relies on them and on the scratch
 * destination that packing has up to FamB. Both directions move dwords to or from every second
 * place of the wide value, which HalfOfWide addresses.
 */
#include "ir/classes/alu/wide_alu/pack_wide.h"

#include "ir/classes/alu/wide_alu/emission.h"

namespace OXA {
namespace {

// Two elements side by side that all channels read are one value already.
bool IsPair(const SIRSource& low, const SIRSource& high)
{
    // The lower element must be even, as a 64-bit element starts there: elements 2 and 3 form one,
    // 1 and 2 do not.
    return low.elementSelected && high.elementSelected && low.reg == high.reg && low.element % 2 == 0 &&
           high.element == low.element + 1 && !low.HasModifier() && !high.HasModifier();
}

} // namespace

ErrorCode CIRPackWide::Initialize(const SIRArguments&)
{
    const bool needsScratch = home.generation <= Generation::FamB;
    const ErrorCode status =
        InitOperands({.sources = 2, .destinations = static_cast<uint8_t>(1 + needsScratch)});
    if (!Ok(status))
        return status;
    // At width 8 the value takes two registers and each half one; at width 16 it is four and two.
    // The scratch is as large as the result.
    const auto registers = static_cast<uint8_t>(WideRegisters(width));
    for (SIRSource& source : Sources())
        source.span = registers / 2;
    for (SIRDestination& destination : Destinations())
        destination.span = registers;
    return status;
}

void CIRPackWide::Emit(EmitContext& code)
{
    const auto putHalves = [&code](const NativeOperand& value, bool allChannels) {
        for (const uint32_t half : {0, 1})
            code.Op(NativeOpcode::Move, NativeType::U32)
                .NoMask(allChannels || code.ir.noMask)
                .Dst(HalfOfWide(value, half))
                .Src(half);
    };
    // From FamC on, the halves go straight into the result, and a pair takes a single 64-bit move.
    if (home.generation >= Generation::FamC) {
        code.ForEachHalf([&] {
            if (IsPair(Source(0), Source(1)))
                code.Op(NativeOpcode::Move, NativeType::U64).Dst(0).Src(0);
            else
                putHalves(code.Destination(0), false);
        });
        return;
    }
    // There an instruction that writes two registers would have to read two.
    code.ForEachPart(4, [&] { putHalves(code.Destination(1).Plain(), true); });
    // The scratch was filled for all channels. Only this copy obeys the channel mask, so disabled
    // channels of the result keep their contents.
    code.ForEachWidePart(
        [&] { code.Op(NativeOpcode::Move, NativeType::F64).Dst(0).Src(code.Destination(1).Plain()); });
}

ErrorCode CIRUnpackWide::Initialize(const SIRArguments&)
{
    const ErrorCode status = InitOperands({.sources = 1, .destinations = 2});
    if (!Ok(status))
        return status;
    // The source is sized as a 64-bit value at this width, and each result takes half of its
    // registers.
    Source(0).span = static_cast<uint8_t>(WideRegisters(width));
    for (SIRDestination& destination : Destinations())
        destination.span = Source(0).span / 2;
    return status;
}

void CIRUnpackWide::Emit(EmitContext& code)
{
    code.ForEachHalf([&] {
        for (const uint32_t half : {0, 1})
            code.Op(NativeOpcode::Move, NativeType::U32).Dst(half).Src(HalfOfWide(code.Source(0), half));
    });
}

} // namespace OXA
