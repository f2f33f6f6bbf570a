// Compares whose operands say more than the program asks, and flags that were computed before.
#include "ir/type_codes.h"
#include "ir/values/operand_edits.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <bit>
#include <cmath>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

// The number of which a source is the square.
std::optional<SIRSource> FindRoot(const CRewritePass& pass, const CIRInstruction& compare, uint32_t source)
{
    const CIRInstruction* square = FindOperation(pass, compare, source, ScalarMultiply);
    const bool isSquare = square && square->Source(0).IsRegister() && square->Source(0) == square->Source(1);
    return isSquare ? ReadBehind(compare, source, *square, 0) : std::nullopt;
}

bool IsZero(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source)
{
    return pass.GetConstantSourceValue(ir, source) == 0u;
}

// a * a > 0 is |a| > 0, and so it is with all conditions. a * a > -(a * a) asks the same.
bool CompareWithoutSquare(CRewritePass& pass, CIRInstruction& compare)
{
    if (compare.IsPredicated() || !compare.AcceptsSourceModifiers())
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const SIRSource& read = compare.Source(i);
        const SIRSource& other = compare.Source(1 - i);
        const std::optional<SIRSource> root = FindRoot(pass, compare, i);
        const bool isOpposite = Negated(other) == read;
        if (!root || !(isOpposite || IsZero(pass, compare, 1 - i)))
            continue;
        SIRSource size = *root;
        size.absolute = true;
        size.negate = read.negate;
        if (i != 0) // constants come last
            compare.SetComparison(SwapComparisonOperands(compare.GetComparison()));
        return pass.SetSource(compare, 0, size) && pass.SetSource(compare, 1, ImmediateSource(0));
    }
    return false;
}

// Whether an operation computed a source as a float. Copies may hand on anything.
bool IsComputedFloat(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source)
{
    if (const std::optional<uint32_t> bits = pass.GetConstantSourceValue(ir, source))
        return *bits == 0 || std::isnormal(std::bit_cast<float>(*bits));
    const CIRInstruction* const definition = pass.DefinitionOf(ir.Source(source));
    return definition && TraitsOf(definition->opcode).resultType == IRDataType::F32;
}

bool IsOnlyReadAsFloat(const CRewritePass& pass, uint32_t reg)
{
    for (const CIRInstruction& user : pass.chains.UsersOf(reg))
        if (TraitsOf(user.opcode).sourceType != IRDataType::F32)
            return false;
    return true;
}

// x < 0 ? a : b is one operation, without a flag. It takes floats, and spoils integers that look like
// denormals or NaN, which a select may hand on whatever its type says.
bool SelectByZeroCompare(CRewritePass& pass, CIRInstruction& select)
{
    const IRDataType type = select.Destination(0).type;
    if (select.home.generation < Generation::FamC ||
        select.home.hardware.Has(Workaround::NoSelectByZeroCompare) || select.IsPredicated() ||
        IsSigned(type) || IsUnsigned(type) || select.ExtraSourceCount() == 0 ||
        !select.Source(0).IsRegister() || !select.Source(1).IsRegister())
        return false;
    const CIRInstruction* compare = FindOperand(pass, select, select.SourceCount(), ScalarCompare);
    if (!compare || !(IsOnlyReadAsFloat(pass, select.Destination(0).reg) ||
                      (IsComputedFloat(pass, select, 0) && IsComputedFloat(pass, select, 1))))
        return false;
    const uint32_t zero = IsZero(pass, *compare, 0) ? 0 : 1;
    const SIRSource& compared = compare->Source(1 - zero);
    if (!IsZero(pass, *compare, zero) || !compared.IsRegister())
        return false;
    const Comparison comparison = compare->GetComparison();
    const bool swaps = select.GetPredicateInverse();
    RefPtr<CIRInstruction> fused = CreateReplacement(select, ScalarSelectByZeroCompare);
    if (fused) {
        fused->SetPredicateInverse(false, fused->SourceCount());
        fused->Source(0) = select.Source(swaps);
        fused->Source(1) = select.Source(!swaps);
        fused->Source(2) = compared;
        fused->SetComparison(zero == 0 ? SwapComparisonOperands(comparison) : comparison);
    }
    return pass.Replace(select, std::move(fused));
}

bool IsPlainCompare(const CIRInstruction& ir)
{
    return ir.opcode == ScalarCompare || ir.opcode == ScalarCompareS32 || ir.opcode == ScalarCompareU32;
}

bool AsksForEquality(const CIRInstruction& compare) { return OXA::AsksForEquality(compare.GetComparison()); }

// --- Sums

// What a compare with 0 comes to: no unsigned number is below that.
Comparison CompareWithZero(const CIRInstruction& compare)
{
    const Comparison comparison = compare.GetComparison();
    if (compare.opcode != ScalarCompareU32)
        return comparison;
    return comparison == Comparison::LessEqual ? Comparison::Equal
           : comparison == Comparison::Greater ? Comparison::NotEqual
                                               : comparison;
}

// Takes the signs from two integers that are compared for equality, if it can. They would be applied with
// more bits than the numbers have, and then the lowest integer doesn't equal its own opposite.
bool DropSigns(SIRSource& a, SIRSource& b)
{
    if (a.negate && b.isImmediate)
        b.MakeImmediate(-b.Immediate());
    else if (a.negate != b.negate)
        return false;
    a.negate = b.negate = false;
    return !a.absolute && !b.absolute;
}

// a + b == 0 is a == -b. Floats may be compared in other ways, too; sums of integers wrap.
bool CompareSummands(CRewritePass& pass, CIRInstruction& compare)
{
    const bool isFloat = compare.opcode == ScalarCompare;
    const Comparison comparison = CompareWithZero(compare);
    const SIRSource read = compare.Source(0);
    const IROpcode add = isFloat                              ? ScalarAdd
                         : compare.opcode == ScalarCompareS32 ? ScalarAddS32
                                                              : ScalarAddU32;
    const CIRInstruction* sum = IsPlainCompare(compare) ? FindOperation(pass, compare, 0, add) : nullptr;
    if (!sum || compare.IsPredicated() || !IsZero(pass, compare, 1) || sum->ExtraDestinationCount() != 0 ||
        pass.chains.OnlyUser(read.reg) != &compare || read.absolute ||
        (isFloat ? pass.program.options[IgnoreNonFinite] == 0 || !pass.MayRound(compare)
                 : pass.program.isOpenCL ||
                       (compare.opcode == ScalarCompareS32 && !OXA::AsksForEquality(comparison))))
        return false;
    std::optional<SIRSource> a = ReadBehind(compare, 0, *sum, 0), b = ReadBehind(compare, 0, *sum, 1);
    if (!a || !b || !a->IsRegister())
        return false;
    if (!isFloat && !OXA::AsksForEquality(comparison)) { // true for all unsigned numbers, or for none
        a->negate = a->absolute = false;
        return pass.SetSource(compare, 0, *a);
    }
    SIRSource& opposite = read.negate ? *a : *b;
    if (isFloat || !opposite.isImmediate)
        opposite = Negated(opposite);
    else
        opposite.MakeImmediate(-opposite.Immediate());
    if (!isFloat && !DropSigns(*a, *b))
        return false;
    compare.SetComparison(comparison);
    return pass.SetSource(compare, 0, *a) && pass.SetSource(compare, 1, *b);
}

// x + 2 < 5 is x < 3. A sum that others read, too, would keep x in a register beside it.
bool CompareWithDifference(CRewritePass& pass, CIRInstruction& compare)
{
    const bool isFloat = compare.opcode == ScalarCompare;
    if ((!isFloat && compare.opcode != ScalarCompareS32) || compare.Source(0).HasModifier())
        return false;
    const CIRInstruction* sum = FindOperation(pass, compare, 0, isFloat ? ScalarAdd : ScalarAddS32);
    const std::optional<uint32_t> limit = sum ? pass.GetConstantSourceValue(compare, 1) : std::nullopt;
    const std::optional<uint32_t> addend = sum ? pass.GetConstantSourceValue(*sum, 1) : std::nullopt;
    std::optional<SIRSource> value = sum ? ReadBehind(compare, 0, *sum, 0) : std::nullopt;
    if (!limit || !addend || !value || !value->IsRegister() || sum->ExtraDestinationCount() != 0 ||
        !pass.chains.OnlyUser(sum->Destination(0).reg))
        return false;
    SIRSource difference = ImmediateSource(*limit - *addend);
    if (isFloat) {
        const auto isOrdinary = [](float number) { return number == 0 || std::isnormal(number); };
        const float a = std::bit_cast<float>(*limit), b = std::bit_cast<float>(*addend);
        if (!isOrdinary(a) || !isOrdinary(b) || !isOrdinary(a - b) ||
            pass.program.options[ChangeRounding] == 0 || !pass.MayRound(compare))
            return false;
        difference = ImmediateSource(std::bit_cast<uint32_t>(a - b));
    } else if (!AsksForEquality(compare) || !DropSigns(*value, difference)) {
        return false;
    }
    return pass.SetSource(compare, 0, *value) && pass.SetSource(compare, 1, difference);
}

// --- Masks of compares

constexpr uint32_t kTrue = 0xFFFFFFFF; // in each channel for which a compare holds
constexpr uint32_t kExponent = 0x7F800000;

// A flag that says the same as a test of a compare's result, or the opposite.
struct TestedFlag
{
    SIRSource flag;
    bool isInverse = false;
};

// The instruction behind a source that reads all bits of a register as they are.
const CIRInstruction* FindValue(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source)
{
    const CIRInstruction* value =
        ReadsPlainDwords(reader.Source(source)) ? pass.DefinitionOf(reader.Source(source)) : nullptr;
    return value && !value->IsPredicated() && RunOnSameChannels(*value, reader) &&
                   value->Destination(0).IsRegister(reader.Source(source).reg)
               ? value
               : nullptr;
}

// Looks behind `== 0` and `!= 0`, a mask that keeps some bits, and a negation of all bits.
std::optional<TestedFlag> FindTestedFlag(const CRewritePass& pass, const CIRInstruction& test)
{
    const std::optional<uint32_t> constant =
        IsPlainCompare(test) && AsksForEquality(test) ? pass.GetConstantSourceValue(test, 1) : std::nullopt;
    const CIRInstruction* value = constant ? FindValue(pass, test, 0) : nullptr;
    if (!value || test.IsPredicated())
        return {};
    const bool asksForTrue = *constant == kTrue && test.opcode != ScalarCompare; // as a float, that is NaN
    bool isInverse = (test.GetComparison() == Comparison::Equal) != asksForTrue;
    if (value->opcode == ScalarSelect) { // between two constants
        const std::optional<uint32_t> a = pass.GetConstantSourceValue(*value, 0);
        const std::optional<uint32_t> b = pass.GetConstantSourceValue(*value, 1);
        if (!a || !b || (*a == *constant) == (*b == *constant) || test.opcode == ScalarCompare ||
            value->Destination(0).saturate)
            return {};
        const bool holdsForFirst = (*a == *constant) == (test.GetComparison() == Comparison::Equal);
        return TestedFlag{value->ExtraSource(0), holdsForFirst == value->GetPredicateInverse()};
    }
    if (*constant != 0 && !asksForTrue)
        return {};
    if (value->opcode == ScalarAnd && !asksForTrue) {
        // A float is zero if its exponent is, so that the mask must keep some of that.
        const uint32_t telling = test.opcode == ScalarCompare ? kExponent : kTrue;
        const uint32_t mask = pass.GetConstantSourceValue(*value, 1).value_or(0);
        value = (mask & telling) != 0 ? FindValue(pass, *value, 0) : nullptr;
    }
    const bool isNegated =
        value && (value->opcode == ScalarNot ||
                  (value->opcode == ScalarXor && pass.GetConstantSourceValue(*value, 1) == kTrue));
    if (isNegated) {
        value = FindValue(pass, *value, 0);
        isInverse = !isInverse;
    }
    if (!value || value->kind != IRKind::ScalarCompare || !value->IsCompare() ||
        value->opcode == ScalarCompareF16Pair) // whose flag tells of one half
        return {};
    TestedFlag tested;
    tested.isInverse = isInverse;
    static_cast<SIROperand&>(tested.flag) = value->ExtraDestination(0);
    return tested;
}

// Lets a select or a jump read the flag that its test repeats.
bool ReadTestedFlag(CRewritePass& pass, CIRInstruction& reader)
{
    const uint32_t source = reader.SourceCount();
    const CIRInstruction* test =
        reader.ExtraSourceCount() != 0 ? pass.DefinitionOf(reader.ExtraSource(0)) : nullptr;
    const std::optional<TestedFlag> tested = test ? FindTestedFlag(pass, *test) : std::nullopt;
    if (!tested)
        return false;
    reader.SetPredicateInverse(reader.GetPredicateInverse() != tested->isInverse, source);
    return pass.SetSource(reader, source, tested->flag);
}

// ReadTestedFlag for jumps, of which those with 32 channels have a flag for each half.
bool ReadTestedFlags(CRewritePass& pass, CIRInstruction& jump)
{
    CIRInstruction* join = jump.ExtraSourceCount() != 0 ? pass.DefinitionOf(jump.ExtraSource(0)) : nullptr;
    if (!join || join->opcode != FlagJoin)
        return ReadTestedFlag(pass, jump);
    if (join->ExtraSourceCount() != 2 || pass.chains.OnlyUser(jump.ExtraSource(0).reg) != &jump)
        return false;
    std::optional<TestedFlag> halves[2];
    for (uint32_t i = 0; i < 2; ++i) {
        const CIRInstruction* test = pass.DefinitionOf(join->ExtraSource(i));
        halves[i] = test ? FindTestedFlag(pass, *test) : std::nullopt;
    }
    if (!halves[0] || !halves[1] || halves[0]->isInverse != halves[1]->isInverse)
        return false;
    const uint32_t first = join->SourceCount();
    jump.SetPredicateInverse(jump.GetPredicateInverse() != halves[0]->isInverse, jump.SourceCount());
    return pass.SetSource(*join, first, halves[0]->flag) && pass.SetSource(*join, first + 1, halves[1]->flag);
}

// Lets all that read a test's flag read the one that it repeats. If that is the opposite one, all must be
// predicates, which can be inverted. Selects and jumps also have ReadTestedFlag, each for itself.
bool ForwardTestedFlag(CRewritePass& pass, CIRInstruction& test)
{
    const uint32_t flag = test.ExtraDestinationCount() != 0 ? test.ExtraDestination(0).reg : 0;
    const std::optional<TestedFlag> tested =
        flag != 0 && pass.chains.HasUses(flag) ? FindTestedFlag(pass, test) : std::nullopt;
    if (!tested || (tested->isInverse && !InvertPredicates(pass.chains, flag)))
        return false;
    return pass.Rename(flag, tested->flag.reg);
}

// Whether a comparison may become its opposite. What is no number is neither smaller nor larger, but OpenGL
// promises nothing for it.
bool HasOpposite(const CRewritePass& pass, const CIRInstruction& compare)
{
    return compare.opcode != ScalarCompare || AsksForEquality(compare) ||
           (pass.program.subject.client == COMPILER_CLIENT_TYPE::OpenGL &&
            pass.program.options[IgnoreNonFinite] != 0 && pass.MayRound(compare));
}

// (a < b) == 0 under a flag asks for a >= b, and (a < b) != 0 for a < b. Pixels are discarded so.
bool CompareUnderFlag(CRewritePass& pass, CIRInstruction& test)
{
    if (!IsPlainCompare(test) || !test.IsPredicated() || !AsksForEquality(test) || !IsZero(pass, test, 1) ||
        test.noMask)
        return false;
    const bool isTurned = test.GetComparison() == Comparison::Equal;
    const CIRInstruction* inner = FindValue(pass, test, 0);
    if (!inner || !IsPlainCompare(*inner) || inner->noMask || !pass.GetConstantSourceValue(*inner, 1) ||
        inner->Source(0).HasModifier() || !pass.FindsSameValues(*inner, test) ||
        pass.chains.HasUses(inner->ExtraDestination(0).reg) ||
        pass.chains.OnlyUser(test.Source(0).reg) != &test || (isTurned && !HasOpposite(pass, *inner)))
        return false;
    const Comparison comparison = inner->GetComparison();
    const SIRSource a = inner->Source(0), b = inner->Source(1);
    test.opcode = inner->opcode;
    test.precise |= inner->precise;
    test.SetComparison(isTurned ? NegateComparison(comparison) : comparison);
    return pass.SetSource(test, 0, a) && pass.SetSource(test, 1, b);
}

// Whether a register holds all ones or 0 in each channel.
bool IsBoolean(const CRewritePass& pass, const SIRSource& source, uint32_t depth = 0)
{
    constexpr uint32_t kDeepest = 4;
    if (source.isImmediate)
        return source.Immediate() == 0 || source.Immediate() == kTrue;
    const CIRInstruction* value = ReadsPlainRegister(source) ? pass.DefinitionOf(source) : nullptr;
    if (!value || value->IsPredicated() || depth == kDeepest)
        return false;
    if (IsPlainCompare(*value))
        return true;
    return (value->opcode == ScalarAnd || value->opcode == ScalarOr || value->opcode == ScalarXor) &&
           IsBoolean(pass, value->Source(0), depth + 1) && IsBoolean(pass, value->Source(1), depth + 1);
}

// A truth value has the same bit everywhere, so that a test of the lowest one may read all.
bool CompareWholeMask(CRewritePass& pass, CIRInstruction& test)
{
    const bool isInteger = test.opcode == ScalarCompareS32 || test.opcode == ScalarCompareU32;
    const uint32_t constant = isInteger && test.Source(1).isImmediate ? test.Source(1).Immediate() : kTrue;
    if (constant > 1 || !AsksForEquality(test))
        return false;
    const CIRInstruction* bit = FindValue(pass, test, 0);
    if (!bit || bit->opcode != ScalarAnd || !bit->Source(1).isImmediate || bit->Source(1).Immediate() != 1 ||
        !IsBoolean(pass, bit->Source(0)))
        return false;
    if (constant == 1)
        test.SetComparison(NegateComparison(test.GetComparison()));
    return pass.SetSource(test, 0, bit->Source(0)) && pass.SetSource(test, 1, ImmediateSource(0));
}

// --- Flags for each component

// Whether a reader of a flag register could as well read one component of another.
bool MayReadComponent(const CIRInstruction& reader, uint32_t flag)
{
    if (reader.kind != IRKind::ControlFlow && reader.kind != IRKind::Vec4Alu)
        return false;
    const uint32_t predicate = reader.SourceCount();
    for (uint32_t i = 0; i < reader.AllSourceCount(); ++i)
        if (reader.Source(i).IsRegister(flag) && (i != predicate || reader.TiedExtraSourceCount() != 0))
            return false;
    return true;
}

// x * (condition ? 1 : 0) keeps x or clears it, as the mask of the condition does.
bool ClearByMask(CRewritePass& pass, CIRInstruction& product)
{
    for (uint32_t i = 0; i < 2; ++i) {
        const CIRInstruction* step = FindOperand(pass, product, i, ScalarAnd);
        const SIRSource& factor = product.Source(1 - i);
        if (!step || !step->Source(1).isImmediate || FindNumber(pass, *step, 1) != 1.0f ||
            !IsBoolean(pass, step->Source(0)) || product.Source(i).HasModifier() || factor.HasModifier() ||
            factor.IsPacked() || product.Destination(0).IsPacked() || product.Destination(0).saturate ||
            product.IsPredicated() || product.ExtraDestinationCount() != 0)
            continue;
        return pass.Replace(product, ScalarAnd, {step->Source(0), factor});
    }
    return false;
}

// A vec4 test of a compare's result repeats its flags, or one of them for all components.
bool ForwardVec4Flag(CRewritePass& pass, CIRInstruction& test)
{
    const SIRSource& read = test.Source(0);
    if (test.GetComparison() != Comparison::NotEqual || test.DestinationCount() != 0 ||
        test.TiedExtraSourceCount() != 0 || !IsZero(pass, test, 1) || read.HasModifier() ||
        read.quadReplicated)
        return false;
    uint8_t components = kIdentitySwizzle;
    const CIRInstruction* compare = pass.FindSourceDefinition(test, 0, components, false);
    if (!compare || compare->kind != IRKind::Vec4Compare || compare->IsWideData() ||
        compare->IsPredicated() || !RunOnSameChannels(*compare, test) ||
        compare->ExtraDestination(0).writeMask != compare->Destination(0).writeMask)
        return false;
    const uint32_t tested = test.ExtraDestination(0).reg, flag = compare->ExtraDestination(0).reg;
    if (!pass.chains.HasUses(tested)) // the flag was forwarded before
        return false;
    if (components == kIdentitySwizzle)
        return pass.Rename(tested, flag);
    if (components != ReplicateSwizzle(components & 3))
        return false;
    for (const CIRInstruction& reader : pass.chains.UsersOf(tested))
        if (!MayReadComponent(reader, tested))
            return false;
    for (CIRInstruction& reader : pass.chains.UsersOf(tested))
        reader.ExtraSource(0).swizzle = components;
    return pass.Rename(tested, flag);
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarCompare,                   CompareWithoutSquare,  kBeforeLastRound, Exactness::MayRound, {SimplifyCompares, ChangeRounding}},
    {{ScalarCompare, ScalarCompareU32}, CompareSummands,       kBeforeLastRound, Exactness::SameBits, {SimplifyCompares}},
    {{ScalarCompare, ScalarCompareU32}, ForwardTestedFlag,     kBeforeLastRound, Exactness::SameBits, {SimplifyCompares}},
    {{ScalarCompare, ScalarCompareS32}, CompareWithDifference, kBeforeLastRound, Exactness::SameBits, {SimplifyCompares}},
    {{ScalarCompare, ScalarCompareU32}, CompareUnderFlag,      kBeforeLastRound, Exactness::SameBits, {SimplifyCompares}},
    {{ScalarCompareS32, ScalarCompareU32}, CompareWholeMask,   kBeforeLastRound, Exactness::SameBits, {SimplifyCompares}},
    {ScalarMultiply,                  ClearByMask,           kBeforeLastRound, Exactness::MayRound, {SimplifyCompares, IgnoreNonFinite, IgnoreZeroSign}, ScalarAnd},
    {{Vec4Compare, Vec4CompareU32},   ForwardVec4Flag,       kBeforeLastRound, Exactness::SameBits, {SimplifyCompares}},
    {ScalarSelect,                    ReadTestedFlag,        kBeforeLastRound, Exactness::SameBits, {SimplifySelects}},
    {If,                              ReadTestedFlags,       kBeforeLastRound, Exactness::SameBits, {SimplifyFlagConsumers}},
    {LoopContinueConditional,         ReadTestedFlags,       kBeforeLastRound, Exactness::SameBits, {SimplifyFlagConsumers}},
    {LoopBreakConditional,            ReadTestedFlags,       kBeforeLastRound, Exactness::SameBits, {SimplifyFlagConsumers}},
    {GotoConditional,                 ReadTestedFlags,       kBeforeLastRound, Exactness::SameBits, {SimplifyFlagConsumers}},
    {ScalarSelect,                    SelectByZeroCompare,   kBeforeLastRound, Exactness::SameBits, {FuseZeroCompares}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kCompareRules = kRules;

} // namespace OXA
