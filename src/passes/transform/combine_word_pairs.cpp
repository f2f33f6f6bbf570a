/*
 * Looks for a ScalarPack64 whose two words come from one value and puts the whole value, or one or
 * two 64-bit operations on it, in its place. Visit tries the patterns in turn, and the first that
 * replaces the pack ends the search. The patterns are recognised backwards: Operand and FindWhole
 * step from a source to the instruction that defines it, and a null result from either means no
 * match. All patterns rest on the pack reading the low word as source 0 and the high word as
 * source 1.
 */
#include "passes/transform/combine_word_pairs.h"

#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kWordBits = 32;

} // namespace

bool CCombineWordPairsPass::Visit(CIRInstruction& ir)
{
    if (ir.opcode != ScalarPack64)
        return false;
    // Comes before the check of program and generation because it adds no 64-bit operation, only a
    // change of register.
    if (ReadWhole(ir))
        return true;
    if (!program.isOpenCL || program.home.generation < Generation::FamC || !program.context)
        return false;
    // On FamD it takes as much to widen a word with its sign as to compute the sign and to pack both.
    const bool widensAtOnce = program.home.generation < Generation::FamD;
    // The || stops at the first success, so no pattern looks at a pack that another has replaced.
    return WidenUnsigned(ir) || (widensAtOnce && WidenSigned(ir)) || ShiftWhole(ir) || MultiplyWhole(ir);
}

const CIRInstruction* CCombineWordPairsPass::Operand(const CIRInstruction& reader, uint32_t source,
                                                     IROpcode opcode) const
{
    // A predicated definition may leave an older value in some channels, and a saturated one no
    // longer gives the plain result of its operation. Neither may take part in a pattern, so both
    // end as null.
    const SIRSource& read = reader.Source(source);
    const CIRInstruction* definition = ReadsPlainRegister(read) ? chains.Definition(read.reg) : nullptr;
    return definition && definition->opcode == opcode && RunOnSameChannels(*definition, reader) &&
                   !definition->IsPredicated() &&
                   std::ranges::none_of(definition->Destinations(),
                                        [](const SIRDestination& result) { return result.saturate; })
               ? definition
               : nullptr;
}

const SIRSource* CCombineWordPairsPass::FindWhole(const CIRInstruction& reader, const SIRSource& low,
                                                  const SIRSource& high) const
{
    const CIRInstruction* split = DefinitionOf(low);
    // Both words must be results of the same unpack, the low word result 0 and the high word
    // result 1, so swapped words don't match. The pointer returned goes into the unpack itself and
    // holds only as long as that does.
    const bool isSplit = split && split->opcode == ScalarUnpack64 && split == DefinitionOf(high) &&
                         ReadsPlainRegister(low) && ReadsPlainRegister(high) &&
                         RunOnSameChannels(*split, reader) && !split->IsPredicated() &&
                         split->Destination(0).IsRegister(low.reg) &&
                         split->Destination(1).IsRegister(high.reg) && ReadsPlainRegister(split->Source(0));
    return isSplit ? &split->Source(0) : nullptr;
}

// pack(low(x), high(x)) is x.
bool CCombineWordPairsPass::ReadWhole(CIRInstruction& pack)
{
    const SIRDestination& result = pack.Destination(0);
    if (pack.IsPredicated() || result.saturate)
        return false;
    const SIRSource* whole = FindWhole(pack, pack.Source(0), pack.Source(1));
    // Readers of the pack go on with the register of the whole, so both must have the same span.
    // Rename stands last in the condition: nothing has changed yet if an earlier check fails, and
    // the pack stays if the renaming does.
    if (!whole || whole->span != result.span || !Rename(result.reg, whole->reg))
        return false;
    Remove(pack);
    return true;
}

// pack(x, 0)
bool CCombineWordPairsPass::WidenUnsigned(CIRInstruction& pack)
{
    // The zero can stand in the pack itself or come through a move. With a high word of 0 the low
    // word counts as unsigned: 0xFFFFFFFF becomes 4294967295, not -1.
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
    // The same register is enough. Otherwise both definitions must be the same computation, with
    // one result and no predicate.
    return a.reg == b.reg ||
           (first && second && first->kind == IRKind::ScalarAlu && first->AllDestinationCount() == 1 &&
            !first->IsPredicated() && IsSameComputation(*first, *second, {.exactTypes = true}));
}

// pack(x, x >> 31)
bool CCombineWordPairsPass::WidenSigned(CIRInstruction& pack)
{
    // Shifting by 31 with the sign gives 0 or all ones, which is the high word of the widened
    // number: -5 has the low word 0xFFFFFFFB and the high word 0xFFFFFFFF. Any other count would
    // leave bits of the number itself in the high word.
    const CIRInstruction* sign = Operand(pack, 1, ScalarShiftRightSigned);
    return sign && IsSameValue(sign->Source(0), pack.Source(0)) && GetShiftCount(*sign) == kWordBits - 1 &&
           Replace(pack, ScalarS32ToS64, {pack.Source(0)});
}

// pack(low << k, high << k | low >> 32 - k)
bool CCombineWordPairsPass::ShiftWhole(CIRInstruction& pack)
{
    // For k = 4 and the value 0x2_80000001, the low word becomes 0x10 and the high word 0x20 | 0x8
    // = 0x28, which together are the value shifted as a whole, 0x28_00000010.
    const CIRInstruction* low = Operand(pack, 0, ScalarShiftLeft);
    const CIRInstruction* joined = Operand(pack, 1, ScalarOr);
    // An unknown count becomes 0 and ends the search, as does a real shift by 0, whose carry would
    // need a shift by 32.
    const uint32_t bits = low && joined ? GetShiftCount(*low).value_or(0) : 0;
    if (bits == 0 || !ReadsPlainRegister(low->Source(0)))
        return false;
    const SIRSource& word = low->Source(0);
    // The two sides of the or may stand in either order.
    for (uint32_t i = 0; i < 2; ++i) {
        const CIRInstruction* high = Operand(*joined, i, ScalarShiftLeft);
        const CIRInstruction* carried = Operand(*joined, 1 - i, ScalarShiftRight);
        // The carry must come from the same low word, by the shift without sign: copies of the
        // sign would spill into the upper bits of the high word.
        if (!high || !carried || GetShiftCount(*high) != bits || carried->Source(0) != word ||
            GetShiftCount(*carried) != kWordBits - bits)
            continue;
        if (const SIRSource* whole = FindWhole(*high, word, high->Source(0)))
            return Replace(pack, ScalarShiftLeft64, {*whole, ImmediateSource(bits)});
        // Here no 64-bit value exists yet, as the high word is only the sign of the low one. The
        // word is widened first and then shifted: -1 by 4 gives -16.
        const CIRInstruction* sign = Operand(*high, 0, ScalarShiftRightSigned);
        if (sign && sign->Source(0) == word && GetShiftCount(*sign) == kWordBits - 1)
            return Replace(pack, ScalarShiftLeft64,
                           {ComputeFor(pack, ScalarS32ToS64, {word}), ImmediateSource(bits)});
    }
    return false;
}

// The word that a product multiplies by a constant, if the source reads that result of it.
std::optional<CCombineWordPairsPass::Multiple>
CCombineWordPairsPass::FindMultiple(const CIRInstruction& reader, uint32_t source, uint32_t result) const
{
    // Result 0 of the product is its high word and result 1 its low word. High words differ with
    // signs: 0xFFFFFFFF * 2 has the high word 1 without them and 0xFFFFFFFF with them. So a signed
    // product serves for result 1 only.
    const CIRInstruction* product = Operand(reader, source, ScalarMultiplyWideU32);
    if (!product && result == 1) // the low word is the same with signs
        product = Operand(reader, source, ScalarMultiplyWideS32);
    // Operand finds the product by either of its results, so the register has to be compared with
    // the one that is wanted.
    if (!product || !product->Destination(result).IsRegister(reader.Source(source).reg))
        return {};
    // The constant may be either factor; the other must be a plain register, since it is taken as
    // a word of the value.
    for (uint32_t i = 0; i < 2; ++i)
        if (const std::optional<uint32_t> factor = GetConstantSourceValue(*product, 1 - i);
            factor && ReadsPlainRegister(product->Source(i)))
            return Multiple{product->Source(i), *factor};
    return {};
}

// pack(low(c * low), high(c * low) + low(c * high)), where c has one or two bits: shifts take their place.
bool CCombineWordPairsPass::MultiplyWhole(CIRInstruction& pack)
{
    // The sum of two words has the same 32 bits with and without signs, so either addition will
    // do.
    const CIRInstruction* sum = Operand(pack, 1, ScalarAddS32);
    if (!sum)
        sum = Operand(pack, 1, ScalarAddU32);
    const std::optional<Multiple> low = sum ? FindMultiple(pack, 0, 1) : std::nullopt;
    const uint32_t factor = low ? low->factor : 0;
    // A factor of 0 also stands for no match. 8 and 24 pass, 14 has three bits and 3 is odd.
    if (factor == 0 || factor % 2 != 0 || std::popcount(factor) > 2)
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const std::optional<Multiple> carried = FindMultiple(*sum, i, 0), high = FindMultiple(*sum, 1 - i, 1);
        // All three products must have the same factor, and the carry must come from the very word
        // that gives the low result.
        const bool isWhole = carried && high && carried->word == low->word && carried->factor == factor &&
                             high->factor == factor;
        const SIRSource* whole = isWhole ? FindWhole(pack, low->word, high->word) : nullptr;
        if (!whole)
            continue;
        // For 24, which is 11000 in binary, the bit width of 5 gives a shift by 4 and the three
        // trailing zeros a shift by 3: 16x + 8x = 24x.
        const SIRSource most = ImmediateSource(std::bit_width(factor) - 1);
        const SIRSource least = ImmediateSource(std::countr_zero(factor));
        // With one bit both shifts are the same, and their sum would be twice the product.
        if (std::popcount(factor) == 1)
            return Replace(pack, ScalarShiftLeft64, {*whole, most});
        return Replace(pack, ScalarAddS64,
                       {ComputeFor(pack, ScalarShiftLeft64, {*whole, most}),
                        ComputeFor(pack, ScalarShiftLeft64, {*whole, least})});
    }
    return false;
}

} // namespace OXA
