/*
 * Forwards the source of a mask or conversion to the readers of its result when the known size of
 * the number shows that the operation changes nothing. The sizes are found once, before the visits
 * that rely on them.
 */
#include "passes/transform/small_numbers.h"

#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

// An operation that leaves numbers of up to so many bits as they are.
struct SKeptBits
{
    IROpcode opcode;
    uint32_t bits;
};

// Between signed and unsigned only 31 bits are kept, as the types disagree about the number once
// bit 31 is set.
constexpr SKeptBits kKeptBits[] = {
    {UnpackByteLowest, 8}, {ScalarU8ToU32, 8},   {ScalarU8ToS32, 8},   {UnpackWordLow, 16},
    {ScalarU16ToU32, 16},  {ScalarU32ToS32, 31}, {ScalarS32ToU32, 31},
};

// So many lowest bits of a source are the whole result.
uint32_t KeptBits(const CPass& pass, const CIRInstruction& ir, uint32_t source)
{
    // A mask of 0xFF keeps 8 bits; 0xF0 has no ones at the bottom and keeps none, like an unknown
    // mask.
    if (ir.opcode == ScalarAnd)
        return std::countr_one(pass.GetConstantSourceValue(ir, 1 - source).value_or(0));
    const SKeptBits* row = std::ranges::find(kKeptBits, ir.opcode, &SKeptBits::opcode);
    return row == std::end(kKeptBits) ? 0 : row->bits;
}

} // namespace

bool CSmallNumbersPass::Visit(CIRInstruction& ir)
{
    return ForwardNumber(ir, 0) || (ir.opcode == ScalarAnd && ForwardNumber(ir, 1));
}

bool CSmallNumbersPass::ForwardNumber(CIRInstruction& ir, uint32_t index)
{
    const uint32_t kept = KeptBits(*this, ir, index);
    if (kept == 0 || ir.IsPredicated() || ir.TiedSourceCount() != 0)
        return false;
    const SIRSource& source = ir.Source(index);
    const SIRDestination& result = ir.Destination(0);
    const CIRInstruction* value = DefinitionOf(source);
    // A number of 8 bits passes 0xFF unchanged, one of 9 may not. Rename comes last, because it
    // changes the program.
    if (!value || !ReadsPlainDwords(source) || result.IsPacked() || result.saturate ||
        source.span != result.span || bits_.Of(source.reg)[0] > kept || !MayShareChannels(*value, ir) ||
        !Rename(result.reg, source.reg))
        return false;
    Remove(ir);
    return true;
}

void CSmallNumbersPass::VisitProgram()
{
    if (Check(bits_.Find(*this)))
        CTidyPass::VisitProgram();
}

} // namespace OXA
