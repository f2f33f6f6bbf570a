/*
 * Tells, from the kind, opcode and operand flags of an instruction, which forms of narrow values
 * its result and sources can have. A sorted table of opcode ranges answers for ordinary
 * operations, and an opcode outside it wants dwords. Compares, old values and instructions that
 * hand registers on are dealt with before the table is asked. The search for float registers
 * builds on these answers: it starts at results with a float type and follows them through their
 * readers.
 */
#include "passes/transform/precision_rules.h"

#include "ir/values/operand_edits.h"
#include "passes/base/program_walks.h"

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

using enum IROpcode;

// Both ends belong to the range, so {ScalarAnd, ScalarAnd} covers one opcode. A row that names no
// uses takes every form on both sides.
struct OpcodeUse
{
    IROpcode first;
    IROpcode last;
    PrecisionUse result = PrecisionUse::Any;
    PrecisionUse source = PrecisionUse::Any;
};

// Operations on narrow values, by opcode. Floats that become narrow integers would be clamped.
constexpr OpcodeUse kNarrowOperations[] = {
    {ScalarF32ToS32, ScalarF32ToS32, PrecisionUse::Whole},
    {ScalarS32ToF32, ScalarS32ToF32RoundToZero},
    {ScalarF32ToU32, ScalarF32ToU32, PrecisionUse::Whole},
    {ScalarU32ToF32, ScalarU32ToF32RoundToZero},
    {ScalarU32ToS32, ScalarS32ToU32},
    {ScalarMove, ScalarExp2},
    {ScalarLog2, ScalarReciprocal},
    {ScalarRsqrt, ScalarSqrt},
    {ScalarNot, ScalarCompareU32},
    {ScalarAnd, ScalarAnd},
    {ScalarOr, ScalarSubtractU32},
    {ScalarMultiplyAdd, ScalarMultiplyAddS32},
    {ScalarMultiplyAddU32, ScalarMultiplyAddU32},
    {ScalarSelect, ScalarSelect},
    {ScalarDivide, ScalarMaximumU32},
    {ScalarMinimum, ScalarMinimumU32},
    {ScalarF32ToF16, ScalarF32ToF16, PrecisionUse::Whole},
    {ScalarF16ToF32, ScalarF16ToF32, PrecisionUse::Any, PrecisionUse::Whole},
    {ScalarCountBits, ScalarCountBits, PrecisionUse::Whole},
    {ScalarPlane, ScalarPlane, PrecisionUse::Any, PrecisionUse::Whole},
};
constexpr OpcodeUse kWhole = {None, None, PrecisionUse::Whole, PrecisionUse::Whole};

// Finds the first row whose last opcode isn't below the given one, then checks that its range has
// begun by then. An opcode in a gap between two rows, or after the final row, gets kWhole. The
// rows must therefore follow the order of the enum and not overlap.
const OpcodeUse& UseOfOperation(IROpcode opcode)
{
    const auto row = std::ranges::lower_bound(kNarrowOperations, opcode, {}, &OpcodeUse::last);
    return row != std::end(kNarrowOperations) && row->first <= opcode ? *row : kWhole;
}

// The member pointer picks the column of the table, for results or for sources. The kind goes
// first, so a block transfer is Prescribed whatever its opcode.
PrecisionUse UseOf(const CIRInstruction& ir, PrecisionUse OpcodeUse::*operand)
{
    switch (ir.kind) {
    case IRKind::BlockTransfer:
    case IRKind::Scratch:
    case IRKind::Declaration:
        return PrecisionUse::Prescribed;
    case IRKind::RegisterJoin:
    case IRKind::RegisterSplit:
        return PrecisionUse::Spread;
    default:
        if (ir.opcode == Phi || ir.opcode == RegisterMove || ir.opcode == BroadcastElement)
            return PrecisionUse::Carried;
        return ir.opcode == KeepAlive ? PrecisionUse::Any : UseOfOperation(ir.opcode).*operand;
    }
}

// Operations that some chips do on floats of one size only.
struct OneSize
{
    IROpcode opcode;
    Workaround chips;
};
constexpr OneSize kOneSize[] = {
    {ScalarLog2, Workaround::LogarithmOfOneSize},
    {ScalarPower, Workaround::PowerOfOneSize},
    {ScalarDivide, Workaround::DivisionOfOneSize},
    {ScalarSelect, Workaround::HalfRuleForBlends},
};

// Whether the register is only the old value of a narrow integer, which takes a part of its bits.
bool KeepsNarrowInteger(const CIRInstruction& ir, uint32_t reg)
{
    const SIRDestination& result = ir.Destination(0);
    const auto isRead = [reg](const SIRSource& source) { return source.IsRegister(reg); };
    // A register that is also read as a regular source gives the new value, so it doesn't count as
    // only the old one.
    return result.IsPacked() && !IsFloat(result.type) &&
           std::ranges::none_of(ir.Sources().first(ir.GetRegularSourceCount()), isRead);
}

} // namespace

PrecisionUse UseOfResult(const CIRInstruction& ir)
{
    // The row that ends with ScalarCompareU32 says Any, which for a compare holds for its sources
    // only.
    return ir.IsCompare() ? PrecisionUse::Whole : UseOf(ir, &OpcodeUse::result);
}

PrecisionUse UseOfSource(const CIRInstruction& ir, uint32_t source)
{
    const SIRSource& operand = ir.Source(source);
    if (operand.elementScaled) // a part of each dword
        return PrecisionUse::Prescribed;
    // An old value stays where nothing new comes.
    if (source >= ir.GetRegularSourceCount() && source < ir.SourceCount() && ir.TiedSourceCount() != 0)
        return PrecisionUse::Carried;
    // Some messages have a payload of halves.
    const PrecisionUse use = UseOf(ir, &OpcodeUse::source);
    // Only Whole gives way to the operand's stride: a source that takes every form stays Any.
    return use == PrecisionUse::Whole && operand.halfStride ? PrecisionUse::Prescribed : use;
}

bool WantsOneSize(const CIRInstruction& ir)
{
    const auto applies = [&ir](const OneSize& row) {
        return row.opcode == ir.opcode && ir.home.hardware.Has(row.chips);
    };
    // ScalarPlane wants one size on every chip, the operations in kOneSize only where the chip has
    // the workaround of their row.
    return ir.opcode == ScalarPlane || std::ranges::any_of(kOneSize, applies);
}

bool WantsWholeFloats(const CIRInstruction& ir)
{
    const bool isChoice =
        ir.opcode == ScalarSelect || ir.opcode == ScalarMaximum || ir.opcode == ScalarMinimum;
    const bool readsElement =
        ir.Has(IRTrait::Math) &&
        std::ranges::any_of(ir.Sources(), [](const SIRSource& source) { return source.elementSelected; });
    // A selected element rules out halves in math on every chip. Choices need both the workaround
    // and a modifier on a source.
    return readsElement ||
           (isChoice && ir.home.hardware.Has(Workaround::NoSignedHalvesInChoices) && HasSourceModifiers(ir));
}

// Each register is queued only when it is first put into the set, so loops of phis come to an end.
// Registers that the caller has already set are not queued, and their readers are not followed
// from there. After a failure the set may be incomplete.
ErrorCode FindFloats(const CIRProgram& program, CDynamicBitSet& floats)
{
    Array<uint32_t> found;
    ErrorCode status = ErrorCode::Success;
    const auto add = [&](const CIRInstruction& ir) {
        for (const SIRDestination& result : ir.Destinations())
            if (result.IsRegister() && !floats.Test(result.reg)) {
                Merge(status, floats.Set(result.reg));
                Merge(status, found.PushBack(result.reg));
            }
    };
    ForEachBlock(program, [&](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            if (ir.DestinationCount() != 0 &&
                (IsFloat(ir.Destination(0).type) || IsFloat(ir.GetDestinationDataType(0))))
                add(ir);
    });
    while (!found.Empty() && Ok(status)) {
        const uint32_t reg = found.PopBack();
        for (const CIRInstruction& reader : program.chains.UsersOf(reg)) {
            // Moves and selects have Any in the table, so they are named here to pass floats on.
            // One that packs an integer over part of a float register still has an integer as its
            // result, and the search stops there.
            const PrecisionUse use = UseOfResult(reader);
            if (use == PrecisionUse::Carried || use == PrecisionUse::Spread ||
                ((reader.opcode == ScalarMove || reader.opcode == ScalarSelect) &&
                 !KeepsNarrowInteger(reader, reg)))
                add(reader);
        }
    }
    return status;
}

} // namespace OXA
