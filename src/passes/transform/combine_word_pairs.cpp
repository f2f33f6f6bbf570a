#include "passes/transform/combine_word_pairs.h"

#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kWordBits = 32;

bool IsImmediate(const SIRSource& source, uint32_t value)
{
    return source.isImmediate && source.Immediate() == value;
}

} // namespace

bool CCombineWordPairsPass::Visit(CIRInstruction& ir)
{
    if (ir.opcode != ScalarPack64)
        return false;
    if (ReadWhole(ir))
        return true;
    if (!program.isOpenCL || program.home.generation < Generation::FamC || !program.context)
        return false;
    return WidenUnsigned(ir) || WidenSigned(ir) || ShiftWhole(ir) || MultiplyWhole(ir);
}

const CIRInstruction* CCombineWordPairsPass::Operand(const CIRInstruction& reader, uint32_t source,
                                                     IROpcode opcode) const
{
    const SIRSource& read = reader.Source(source);
    const CIRInstruction* definition = ReadsPlainRegister(read) ? chains.Definition(read.reg) : nullptr;
    return definition && definition->opcode == opcode && RunOnSameChannels(*definition, reader) &&
                   !definition->IsPredicated() &&
                   std::ranges::none_of(definition->Destinations(),
                                        [](const SIRDestination& result) { return result.saturate; })
               ? definition
               : nullptr;
}

const SIRSource* CCombineWordPairsPass::FindWhole(const CIRInstruction& reader, uint32_t low,
                                                  uint32_t high) const
{
    const CIRInstruction* split = chains.Definition(low);
    const bool isSplit = split && split->opcode == ScalarUnpack64 && split == chains.Definition(high) &&
                         RunOnSameChannels(*split, reader) && !split->IsPredicated() &&
                         split->Destination(0).IsRegister(low) && split->Destination(1).IsRegister(high) &&
                         ReadsPlainRegister(split->Source(0));
    return isSplit ? &split->Source(0) : nullptr;
}

// pack(low(x), high(x)) is x.
bool CCombineWordPairsPass::ReadWhole(CIRInstruction& pack)
{
    const SIRDestination& result = pack.Destination(0);
    if (!ReadsPlainRegister(pack.Source(0)) || !ReadsPlainRegister(pack.Source(1)) || pack.IsPredicated() ||
        result.saturate)
        return false;
    const SIRSource* whole = FindWhole(pack, pack.Source(0).reg, pack.Source(1).reg);
    if (!whole || whole->span != result.span || !Rename(result.reg, whole->reg))
        return false;
    Remove(pack);
    return true;
}

// pack(x, 0)
bool CCombineWordPairsPass::WidenUnsigned(CIRInstruction& pack)
{
    const CIRInstruction* move = Operand(pack, 1, ScalarMove);
    const SIRSource& high = move ? move->Source(0) : pack.Source(1);
    return high.isImmediate && high.Immediate() == 0 && Replace(pack, ScalarU32ToS64, {pack.Source(0)});
}

// Whether two sources read the same value. It may still be computed twice.
bool CCombineWordPairsPass::IsSameValue(const SIRSource& a, const SIRSource& b) const
{
    if (!ReadsPlainRegister(a) || !ReadsPlainRegister(b))
        return false;
    const CIRInstruction* first = DefinitionOf(a);
    const CIRInstruction* second = DefinitionOf(b);
    return a.reg == b.reg ||
           (first && second && first->kind == IRKind::ScalarAlu && first->AllDestinationCount() == 1 &&
            !first->IsPredicated() && IsSameComputation(*first, *second, {.exactTypes = true}));
}

// pack(x, x >> 31)
bool CCombineWordPairsPass::WidenSigned(CIRInstruction& pack)
{
    const CIRInstruction* sign = Operand(pack, 1, ScalarShiftRightSigned);
    return sign && IsSameValue(sign->Source(0), pack.Source(0)) &&
           IsImmediate(sign->Source(1), kWordBits - 1) && Replace(pack, ScalarS32ToS64, {pack.Source(0)});
}

// pack(low << k, high << k | low >> 32 - k)
bool CCombineWordPairsPass::ShiftWhole(CIRInstruction& pack)
{
    const CIRInstruction* low = Operand(pack, 0, ScalarShiftLeft);
    const CIRInstruction* joined = Operand(pack, 1, ScalarOr);
    const CIRInstruction* high = joined ? Operand(*joined, 0, ScalarShiftLeft) : nullptr;
    const CIRInstruction* carried = joined ? Operand(*joined, 1, ScalarShiftRight) : nullptr;
    if (!low || !high || !carried || !ReadsPlainRegister(low->Source(0)) || !low->Source(1).isImmediate)
        return false;
    const SIRSource& word = low->Source(0);
    const uint32_t bits = low->Source(1).Immediate();
    const SIRSource count = ImmediateSource(bits);
    if (bits == 0 || bits >= kWordBits || !IsImmediate(high->Source(1), bits) || carried->Source(0) != word ||
        !IsImmediate(carried->Source(1), kWordBits - bits))
        return false;

    if (ReadsPlainRegister(high->Source(0)))
        if (const SIRSource* whole = FindWhole(*high, word.reg, high->Source(0).reg))
            return Replace(pack, ScalarShiftLeft64, {*whole, count});
    const CIRInstruction* sign = Operand(*high, 0, ScalarShiftRightSigned);
    if (!sign || sign->Source(0) != word || !IsImmediate(sign->Source(1), kWordBits - 1))
        return false;
    return Replace(pack, ScalarShiftLeft64, {ComputeFor(pack, ScalarS32ToS64, {word}), count});
}

// pack(low(c * low), high(c * low) + low(c * high)), where c has one or two bits: shifts take their place.
bool CCombineWordPairsPass::MultiplyWhole(CIRInstruction& pack)
{
    const CIRInstruction* low = Operand(pack, 0, ScalarMultiplyWideU32);
    const CIRInstruction* sum = Operand(pack, 1, ScalarAddS32);
    const CIRInstruction* high = sum ? Operand(*sum, 1, ScalarMultiplyWideS32) : nullptr;
    if (!low || !high || Operand(*sum, 0, ScalarMultiplyWideU32) != low || !low->Source(1).isImmediate ||
        !IsImmediate(high->Source(1), low->Source(1).Immediate()) ||
        !low->Destination(1).IsRegister(pack.Source(0).reg) ||
        !low->Destination(0).IsRegister(sum->Source(0).reg) ||
        !high->Destination(1).IsRegister(sum->Source(1).reg) || !ReadsPlainRegister(low->Source(0)) ||
        !ReadsPlainRegister(high->Source(0)))
        return false;
    const SIRSource* whole = FindWhole(*low, low->Source(0).reg, high->Source(0).reg);
    const uint32_t factor = low->Source(1).Immediate();
    if (!whole || factor == 0 || factor % 2 != 0 || std::popcount(factor) > 2)
        return false;

    const SIRSource most = ImmediateSource(std::bit_width(factor) - 1);
    const SIRSource least = ImmediateSource(std::countr_zero(factor));
    if (std::popcount(factor) == 1)
        return Replace(pack, ScalarShiftLeft64, {*whole, most});
    return Replace(pack, ScalarAddS64,
                   {ComputeFor(pack, ScalarShiftLeft64, {*whole, most}),
                    ComputeFor(pack, ScalarShiftLeft64, {*whole, least})});
}

} // namespace OXA
