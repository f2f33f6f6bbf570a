/*
 * Tracks what is known of each component of the temporaries and works out from it what an
 * instruction writes. ReadKnownSource turns one channel of a source into a fact, and
 * ComputeKnownResults combines such facts through a table of functions by opcode. Its results last
 * only if the caller hands them to Learn. CKnownValues keeps the facts in one array and the order
 * of writes in another, which LeaveScope walks backwards to undo a branch.
 */
#include "ilrewrite/known_values.h"

#include "il/token_builders.h"
#include "ilrewrite/constants.h"
#include "support/opcode_table.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace OXA {
namespace {

// Marks the begin of a scope among the steps. Component indices stay below kMostTemporaries times
// the channel count, so none is equal to it.
constexpr uint32_t kScope = 0xFFFFFFFF;
// Programs with more temporaries than that don't fit the hardware: nothing is known of the others.
constexpr uint32_t kMostTemporaries = 1u << 16;

using Op = ILOpcode;
using Result = std::optional<uint32_t>; // empty: not for the compiler to compute

struct Operands
{
    SShaderOpcodeToken header;
    // Raw bits of each source. For a source that isn't constant they are not its value, so compute
    // runs only when all sources are constant.
    uint32_t values[4];

    uint32_t a() const { return values[0]; }
    uint32_t b() const { return values[1]; }
};

struct Folding
{
    ILOpcode opcode;
    Result (*compute)(const Operands& sources, uint32_t destination);
};

Result Same(const Operands& s, uint32_t) { return s.a(); }
Result Sum(const Operands& s, uint32_t) { return s.a() + s.b(); }

template <ILData data>
Result Select(const Operands& s, uint32_t)
{
    // Sources 0 and 1 are compared; 2 is the result if the comparison holds, 3 if not.
    const std::optional<bool> holds = DecideComparison(s.header.comparison, data, s.a(), s.b());
    return holds ? Result(s.values[*holds ? 2 : 3]) : Result();
}
template <ILData data>
Result Compare(const Operands& s, uint32_t)
{
    const std::optional<bool> holds = DecideComparison(s.header.comparison, data, s.a(), s.b());
    return holds ? Result(*holds ? 0xFFFFFFFF : 0) : Result();
}

// Neighbouring pixels have the same constant. Without a number, there is no difference either.
Result Derivative(const Operands& s, uint32_t)
{
    // Infinity minus infinity is no number, so a precise instruction keeps its result open.
    // Otherwise the result is 0, which is also the bit pattern of 0.0f.
    if (s.header.precise && !std::isfinite(std::bit_cast<float>(s.a())))
        return {};
    return 0;
}

// The low half is the second destination.
Result Product(const Operands& s, uint32_t destination)
{
    // The low 32 bits are the same for signed and unsigned factors, so both multiplications share
    // this.
    return destination == 1 ? Result(s.a() * s.b()) : Result();
}

Result DivideInt(const Operands& s, uint32_t destination)
{
    const auto a = static_cast<int32_t>(s.a()), b = static_cast<int32_t>(s.b());
    // INT32_MIN / -1 would be 2147483648, which int32_t can't hold, and C++ leaves both cases
    // undefined. Otherwise, -7 by 2 gives -3 and the remainder -1.
    if (b == 0 || (a == INT32_MIN && b == -1))
        return {};
    return static_cast<uint32_t>(destination == 0 ? a / b : a % b);
}
Result DivideUInt(const Operands& s, uint32_t destination)
{
    if (s.b() == 0)
        return {};
    return destination == 0 ? s.a() / s.b() : s.a() % s.b();
}

// By opcode.
constexpr Folding kFoldings[] = {
    {Op::Move, Same},
    {Op::MoveInt, Same},
    {Op::MoveUInt, Same},
    {Op::MoveFloat, Same},
    {Op::CompareSelectFloat, Select<ILData::Float>},
    {Op::CompareSelectInt, Select<ILData::Int>},
    {Op::CompareSelectUInt, Select<ILData::UInt>},
    {Op::ConditionalMove,
     [](const Operands& s, uint32_t) { return Result(s.values[PassesTest(s.header.test, s.a()) ? 1 : 2]); }},
    {Op::DerivativeX, Derivative},
    {Op::DerivativeY, Derivative},
    {Op::AddInt, Sum},
    {Op::DivideInt, DivideInt},
    {Op::MultiplyInt, Product},
    {Op::NegateInt, [](const Operands& s, uint32_t) { return Result(0 - s.a()); }},
    {Op::AddUInt, Sum},
    {Op::DivideUInt, DivideUInt},
    {Op::MaximumUInt, [](const Operands& s, uint32_t) { return Result(std::max(s.a(), s.b())); }},
    {Op::MinimumUInt, [](const Operands& s, uint32_t) { return Result(std::min(s.a(), s.b())); }},
    {Op::MultiplyUInt, Product},
    {Op::Not, [](const Operands& s, uint32_t) { return Result(~s.a()); }},
    {Op::ShiftLeft, [](const Operands& s, uint32_t) { return Result(s.a() << (s.b() & 31)); }},
    {Op::ShiftRightLogical, [](const Operands& s, uint32_t) { return Result(s.a() >> (s.b() & 31)); }},
    {Op::CompareFloat, Compare<ILData::Float>},
    {Op::CompareInt, Compare<ILData::Int>},
    {Op::CompareUInt, Compare<ILData::UInt>},
    {Op::DerivativeXCoarse, Derivative},
    {Op::DerivativeXFine, Derivative},
    {Op::DerivativeYCoarse, Derivative},
    {Op::DerivativeYFine, Derivative},
};
// A new row has to go to its opcode's place in the order, or the build stops here.
static_assert(IsSortedByOpcode(kFoldings));

SKnownValue ConstantOf(uint32_t value) { return {SKnownValue::Constant, ILPrecision::Full, value}; }

void ComputeChannel(const CShaderInstruction& il, const Folding& folding, const CKnownValues& known,
                    uint32_t c, SKnownResults& results)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    const uint32_t sources = GetOpcodeNumSources(header);
    SKnownValue values[4];
    Operands operands{.header = header, .values = {}};
    for (uint32_t s = 0; s < sources; ++s) {
        values[s] = ReadKnownSource(il, s, c, known);
        operands.values[s] = values[s].value;
    }

    // With constants alone, the table's answer is final: where compute gives nothing, the fact
    // stays unknown and the cases below aren't tried.
    if (std::all_of(values, values + sources, [](const SKnownValue& v) { return v.IsConstant(); })) {
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(header); ++d)
            if (const Result result = folding.compute(operands, d))
                results.facts[d][c] = ConstantOf(*result);
        return;
    }
    const auto isZero = [](const SKnownValue& v) { return v.IsConstant() && v.value == 0; };
    // A zero factor makes both halves 0 whatever the other factor is, even if nothing is known of
    // it.
    if (folding.compute == Product && (isZero(values[0]) || isZero(values[1]))) {
        results.facts[0][c] = results.facts[1][c] = ConstantOf(0);
    } else if (folding.compute == Same && (values[0].IsCopy() || values[0].IsControlPoint())) {
        results.facts[0][c] = values[0];
    } else if ((header.opcode == Op::CompareSelectInt || header.opcode == Op::CompareSelectUInt) &&
               values[0].IsCopy() && values[1].IsCopy() && values[0].value == values[1].value) {
        // Whatever the constant is, it equals itself. A float might be no number, and then it does not.
        results.facts[0][c] = values[*DecideComparison(header.comparison, ILData::UInt, 0, 0) ? 2 : 3];
    }
}

} // namespace

SKnownValue ReadKnownSource(const CShaderInstruction& il, uint32_t source, uint32_t channel,
                            const CKnownValues& known)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    // A modifier changes the value on its way into the instruction, so the stored fact wouldn't
    // fit.
    if (!SourceTokenHasNoModifiers(token))
        return {};
    switch (token.kind) {
    case ILRegister::Immediate:
        return {SKnownValue::Constant, token.precision,
                il.GetSourceImmediateValue(source, token.number == 1 ? 0 : channel)};
    case ILRegister::Temporary:
        return known.Find(token.number, token.Selector(channel));
    case ILRegister::Constant:
        // Components are counted across registers: with four channels, register 3 and selector 2
        // give 3 * 4 + 2 = 14.
        return {SKnownValue::Copy, token.precision, token.number * kChannelCount + token.Selector(channel)};
    case ILRegister::OutputControlPointID:
        return {token.Selector(channel) == 0 ? SKnownValue::ControlPoint : SKnownValue::Unknown};
    default:
        return {};
    }
}

bool MayHaveKnownResults(ILOpcode opcode)
{
    return opcode == Op::PackComponents || FindRow<kFoldings>(opcode);
}

SKnownResults ComputeKnownResults(const CShaderInstruction& il, const CKnownValues& known)
{
    // Facts begin as Unknown. They are collected apart from known, so that an instruction such as
    // r0.xy = r0.yx reads the old values for both channels.
    SKnownResults results;
    const ILOpcode opcode = il.GetHeader().opcode;
    // The two paths read different components of a source that doesn't name one for all.
    for (uint32_t c = 0; opcode == Op::PackComponents && c < kChannelCount; ++c)
        if (const SKnownValue first = ReadKnownSource(il, c, 0, known);
            first == ReadKnownSource(il, c, c, known))
            results.facts[0][c] = first;
    if (const Folding* folding = FindRow<kFoldings>(opcode))
        for (uint32_t c = 0; c < kChannelCount; ++c)
            ComputeChannel(il, *folding, known, c, results);
    return results;
}

SKnownValue CKnownValues::Find(uint32_t temporary, uint32_t component) const
{
    if (temporary >= kMostTemporaries)
        return {};
    const Fact fact = facts_.Get(temporary * kChannelCount + component);
    // A hidden assumption counts as unknown; the older fact beneath it isn't looked up.
    return fact.isAssumed && hidesAssumptions_ ? SKnownValue() : fact.value;
}

void CKnownValues::Learn(uint32_t temporary, uint32_t component, const SKnownValue& value)
{
    Set(temporary, component, value, false);
}

void CKnownValues::Assume(uint32_t temporary, uint32_t component, const SKnownValue& value)
{
    Set(temporary, component, value, true);
}

void CKnownValues::Set(uint32_t temporary, uint32_t component, const SKnownValue& value, bool isAssumed)
{
    if (temporary >= kMostTemporaries)
        return;
    const uint32_t index = temporary * kChannelCount + component;
    // The step has to come first, as it saves the fact that the next line replaces. Learn saves
    // none: behind a branch that may not have run, neither the old nor the new value is certain.
    Merge(status_, steps_.PushBack({index, isAssumed ? facts_.Get(index) : Fact()}));
    Merge(status_, facts_.SetAt(index, {value, isAssumed}));
}

void CKnownValues::Forget(uint32_t temporary, uint32_t component)
{
    const uint32_t index = temporary * kChannelCount + component;
    // Steps stay in place: LeaveScope finds no assumption here and leaves the component unknown.
    if (temporary < kMostTemporaries && index < facts_.Size())
        facts_[index] = {};
}

void CKnownValues::ForgetAll()
{
    // Set leaves a step for each fact, so the steps lead to all of them without a walk over the
    // whole array. Scope markers are dropped too.
    for (const Step& step : steps_)
        if (step.component != kScope)
            facts_[step.component] = {};
    steps_.Clear();
}

void CKnownValues::EnterScope() { Merge(status_, steps_.PushBack({kScope, {}})); }

// Without a marker, everything that is known was learned within the scope.
void CKnownValues::LeaveScope()
{
    while (!steps_.Empty()) {
        const Step step = steps_.PopBack();
        if (step.component == kScope)
            return;
        // An assumption is gone when the value was written since.
        Fact& fact = facts_[step.component];
        // Say r1.x is known as 5 and a branch assumes 7: leaving it brings 5 back. If the branch
        // then learned 9, undoing that step makes r1.x unknown, and the assumption's step finds no
        // assumption and keeps it so.
        fact = fact.isAssumed ? step.before : Fact();
    }
}

} // namespace OXA
