/*
 * Follows values that step by a constant through the body of a loop, and works out from the loop's
 * counter how many rounds it runs. Initialize makes the counter's record, ScanInstruction adds one
 * for each channel computed from a followed value or by an addition, and FinishLoop drops those
 * whose origin was lost. The questions about countability, ending and trip count come after that.
 * They also need the counter's start, bound and relation, the places of its tests, and the marks
 * in `written`, which is only read here once it has its size.
 */
#include "il/loop_trip_count.h"

#include "il/token_builders.h"
#include "support/half_floats.h"

#include <bit>
#include <cmath>

namespace OXA {
namespace {

bool IsAdd(ILOpcode opcode)
{
    return opcode == ILOpcode::AddFloat || opcode == ILOpcode::AddInt || opcode == ILOpcode::AddUInt;
}

bool IsPlain(const SShaderSourceRegisterToken& token)
{
    return token.kind == ILRegister::Temporary && SourceTokenHasNoModifiers(token);
}

// Saturation would clamp the result, so that the step no longer held, and with an indirect address
// the token's number alone wouldn't tell which register is written.
bool IsPlain(const SShaderDestinationRegisterToken& token)
{
    return token.kind == ILRegister::Temporary && !token.saturate && !token.hasIndirect &&
           !token.hasIndirectOffset;
}

// Computation::Immediate hands out the stored bits as they are, so an immediate that is still to
// be negated or made absolute can't be used.
bool IsPlainImmediate(const SShaderSourceRegisterToken& token)
{
    return token.kind == ILRegister::Immediate && !token.negate && !token.absolute;
}

// A register, and the immediate that the instruction combines with it.
struct Computation
{
    const CShaderInstruction& instruction;
    uint32_t from = 0;
    uint32_t immediate = kNoILIndex; // none for a move

    const SShaderSourceRegisterToken& From() const { return instruction.GetSourceRegister(from); }
    uint32_t Immediate(uint32_t channel) const
    {
        if (immediate == kNoILIndex)
            return 0;
        // An immediate with a single value serves all channels: channel 2 then reads value 0.
        const bool isOne = instruction.GetSourceRegister(immediate).number == 1;
        return instruction.GetSourceImmediateValue(immediate, isOne ? 0 : channel);
    }
};

std::optional<Computation> FindComputation(const CShaderInstruction& instruction)
{
    const ILOpcode opcode = instruction.GetHeader().opcode;
    const auto isComputed = [&](uint32_t from, uint32_t immediate) {
        return IsPlain(instruction.GetSourceRegister(from)) &&
               IsPlainImmediate(instruction.GetSourceRegister(immediate));
    };
    if (IsMove(opcode) && IsPlain(instruction.GetSourceRegister(0)))
        return Computation{instruction};
    // A division counts only with the immediate as divisor, whereas the operands of an addition
    // may stand either way round.
    if ((IsAdd(opcode) || opcode == ILOpcode::DivideUInt) && isComputed(0, 1))
        return Computation{instruction, 0, 1};
    if (IsAdd(opcode) && isComputed(1, 0))
        return Computation{instruction, 1, 0};
    return {};
}

// --- Rounds of a counter. `untested` is 1 when the first round runs whatever the counter says.

bool GoesOn(ILComparison relation, float value, float bound)
{
    switch (relation) {
    case ILComparison::Greater:
        return value > bound;
    case ILComparison::GreaterEqual:
        return value >= bound;
    case ILComparison::Less:
        return value < bound;
    case ILComparison::LessEqual:
        return value <= bound;
    // Other relations never end the count, so that CountFloatRounds gives up at its limit.
    default:
        return true;
    }
}

// Steps are rounded each time, so that only counting tells. No loop of many rounds is worth it.
std::optional<uint64_t> CountFloatRounds(const CILValueRecord& counter, uint32_t untested, bool roundsToHalf)
{
    constexpr uint32_t kMost = 0x10000;
    // Halves from 2048 to 4096 lie 2 apart, so a 16-bit counter that steps by 1 can't take the
    // value 2049. Counting without this rounding would find an end that the loop may not reach.
    const auto rounded = [roundsToHalf](float number) { return roundsToHalf ? RoundToHalf(number) : number; };
    const float bound = std::bit_cast<float>(counter.bound.value);
    const float step = std::bit_cast<float>(counter.step);
    float value = rounded(std::bit_cast<float>(counter.start.value));
    // The hardware may take such a number for zero.
    const auto isSubnormal = [](float number) { return std::fpclassify(number) == FP_SUBNORMAL; };
    if (isSubnormal(bound) || isSubnormal(step) || isSubnormal(value))
        return {};
    // The first round has run and stepped the counter before anything is compared, so the count
    // starts at 1 with the second value.
    if (untested)
        value = rounded(value + step);
    // From 0 in steps of 0.25 while less than 1, the values 0, 0.25, 0.5 and 0.75 go on and 1 ends
    // the loop: 4 rounds.
    for (uint32_t rounds = untested; rounds < kMost; ++rounds, value = rounded(value + step)) {
        if (isSubnormal(value))
            return {};
        if (!GoesOn(counter.relation, value, bound))
            return rounds;
    }
    return {};
}

// Both ends belong to the range, so that it can reach up to UINT32_MAX.
struct Range
{
    uint32_t first;
    uint32_t last;
};

// The values with which the loop ends.
std::optional<Range> ExitRange(ILComparison relation, uint32_t bound)
{
    // The relation says when the loop goes on, so this is its complement: "less than 10" ends with
    // 10 to UINT32_MAX, "at least 5" with 0 to 4.
    switch (relation) {
    case ILComparison::Greater:
        return Range{0, bound};
    case ILComparison::GreaterEqual:
        // Every unsigned number is at least 0, so with that bound no value ends the loop, and
        // bound - 1 would wrap. LessEqual with UINT32_MAX is the same case at the other end.
        return bound != 0 ? std::optional(Range{0, bound - 1}) : std::nullopt;
    case ILComparison::Less:
        return Range{bound, UINT32_MAX};
    case ILComparison::LessEqual:
        return bound != UINT32_MAX ? std::optional(Range{bound + 1, UINT32_MAX}) : std::nullopt;
    default:
        return {};
    }
}

std::optional<uint64_t> CountIntegerRounds(const CILValueRecord& counter, uint32_t untested)
{
    // Signed numbers in the order of unsigned ones.
    const uint32_t bias = counter.type == ILData::Int ? 0x80000000 : 0;
    uint32_t start = counter.start.value + bias;
    // The step gets no bias because it is a difference: it moves a biased number just as far as
    // the number itself.
    uint32_t step = counter.step;
    std::optional<Range> exit = ExitRange(counter.relation, counter.bound.value + bias);
    if (!exit)
        return {};
    // Inverting all bits reverses the order, so a step down becomes a step up and the ends of the
    // range change places. From 10 by -1 while greater than 0, start becomes 0xFFFFFFF5 and the
    // range 0xFFFFFFFF alone, which is 10 rounds away.
    if (static_cast<int32_t>(step) < 0) { // count upwards in the mirror
        step = -step;
        start = ~start;
        exit = Range{~exit->last, ~exit->first};
        // Only 0x80000000 is still negative after the negation.
        if (static_cast<int32_t>(step) < 0)
            return {};
    }
    if (untested)
        start += step;
    // Counting up from behind the range would reach it only by wrapping around, which isn't
    // followed: for example from 8 while greater than 5.
    if (start > exit->last)
        return {};
    if (start >= exit->first)
        return untested;
    // Comes after the test above, as a loop that ends at its first test needs no step, and before
    // the division, which does.
    if (step == 0)
        return {};
    // Rounded up, since the last step may go past the first value of the range: from 0 by 3 while
    // less than 10 takes (10 + 2) / 3 = 4 rounds and ends with 12. In 64 bits none of this wraps.
    const uint64_t rounds = (uint64_t{exit->first} - start + step - 1) / step;
    const uint64_t end = start + rounds * step;
    // A step may jump over the whole range. From 10 by -3 while greater than 0, the values 10, 7,
    // 4, 1 miss 0 and wrap, which shows here as an end beyond the last value. The limit on rounds
    // leaves room for the untested one in 32 bits.
    return end <= exit->last && rounds < UINT32_MAX ? std::optional(rounds + untested) : std::nullopt;
}

} // namespace

ErrorCode CILLoopAnalysis::Initialize(uint32_t temporaries)
{
    ErrorCode status = written.Resize(kChannelCount * temporaries);
    Merge(status, records.Resize(1));
    // The counter lives in the first record, which exists only if the resizing succeeded.
    if (Ok(status))
        Counter().isTracked = false; // until the counter is found
    return status;
}

// The counter isn't entered in places_, so it is asked first. Null means that nothing is known
// about the channel. The pointer leads into records and shouldn't be kept while records are added.
CILValueRecord* CILLoopAnalysis::FindRecord(uint32_t reg, uint32_t component) const
{
    if (Counter().Is(reg, component))
        return &Counter();
    const uint32_t* place = places_.Find(kChannelCount * reg + component);
    return place ? &records[*place] : nullptr;
}

// Success with an empty mask means that the instruction was understood but nothing in it is
// followed. A predicated write is left out because it may not take place.
ErrorCode CILLoopAnalysis::ScanInstruction(const CShaderInstruction& instruction, uint32_t index,
                                           SILComponents& followed)
{
    followed = {};
    const SShaderOpcodeToken& header = instruction.GetHeader();
    const SShaderDestinationRegisterToken& destination = instruction.GetDestinationRegister(0);
    const std::optional<Computation> computation = FindComputation(instruction);
    if (!computation || header.hasPredicate || !IsPlain(destination))
        return ErrorCode::Success;

    for (uint32_t channel = 0; channel < kChannelCount; ++channel) {
        const uint32_t component = kChannelCount * destination.number + channel;
        // Channels that are marked in `written` get no record, so it matters when the caller sets
        // the marks.
        if (!destination.Writes(channel) || written.Test(component))
            continue;
        const SShaderSourceRegisterToken& source = computation->From();
        const uint32_t step = computation->Immediate(channel);
        CILValueRecord* from = FindRecord(source.number, source.Selector(channel));
        if (Counter().Is(destination.number, channel)) {
            if (!StepCounter(instruction, from, step))
                continue;
            Counter().Define(index);
        } else {
            // What is added to an unknown value may still step from round to round.
            if (from ? !from->isTracked : !IsAdd(header.opcode))
                continue;
            CILValueRecord record;
            record.reg = destination.number;
            record.component = channel;
            record.opcode = header.opcode;
            // Kept as an index, which stays valid when the records grow.
            record.parent = from ? static_cast<uint32_t>(from - records.Data()) : kNoILIndex;
            record.step = step;
            // A move gets here only with a tracked source, because without a record just additions
            // pass the test above. So `from` isn't null.
            record.type = IsMove(header.opcode) ? from->type : GetOpcodeSourceDataType(header, 0);
            record.isHalf = destination.precision == ILPrecision::Bits16;
            record.Define(index);
            // The place is the number of records before the new one is added, so the order of the
            // two calls matters.
            if (!Ok(places_.Insert(component, records.Size())) || !Ok(records.PushBack(record)))
                return ErrorCode::OutOfMemory;
        }
        followed.reg = destination.number;
        followed.mask |= 1 << channel;
    }
    return ErrorCode::Success;
}

// The counter steps by an addition to itself, or takes over a sum that was made of it in the same round.
bool CILLoopAnalysis::StepCounter(const CShaderInstruction& instruction, const CILValueRecord* from,
                                  uint32_t step)
{
    const SShaderOpcodeToken& header = instruction.GetHeader();
    CILValueRecord& counter = Counter();
    // A second definition in a round is refused, as the record has room for one step only.
    if (!counter.isTracked || counter.definitions != 0 || !from)
        return false;
    // After r1 = i + 4, the move i = r1 makes 4 the counter's step. The sum must come straight
    // from the counter: for a sum of a sum, its own step would be only part of the way.
    const bool isSum =
        IsMove(header.opcode) && from->isTracked && from->parent == kCounter && IsAdd(from->opcode);
    if (!isSum && !(from == &counter && IsAdd(header.opcode)))
        return false;
    const ILOpcode add = isSum ? from->opcode : header.opcode;
    // Adding floats to an integer counter, or the reverse, would not move it by the step as its
    // type reads it.
    if ((add == ILOpcode::AddFloat) != (counter.type == ILData::Float))
        return false;
    counter.step = isSum ? from->step : step;
    // One 16-bit write on the way is enough to round the counter in each round.
    counter.isHalf =
        instruction.GetDestinationRegister(0).precision == ILPrecision::Bits16 || (isSum && from->isHalf);
    return true;
}

void CILLoopAnalysis::FinishLoop()
{
    // A parent has its record before those derived from it, so one pass in this order carries the
    // loss down a whole chain.
    for (CILValueRecord& record : records)
        if (record.parent != kNoILIndex && !records[record.parent].isTracked)
            record.isTracked = false;
}

// Where the counter is tested: by the loop itself, at its top, or at the end of each round, which the next
// one finds out at its start.
bool CILLoopAnalysis::HasCountableShape() const
{
    if (open == kNoILIndex || firstExit == kNoILIndex || compare == kNoILIndex)
        return false;
    if (isCounted)
        return compare == firstExit;
    // The exit stands right behind the opening and uses the comparison of the round before. The
    // counter must step ahead of that comparison, because the counting adds a step before its
    // first test: opening 10, exit 11, step 20, comparison 21 fits, a step at 22 doesn't.
    if (isBottomTested)
        return firstExit == open + 1 && compare > firstExit && Counter().definitions == 1 &&
               Counter().definition < compare;
    // One instruction may lie between the opening and the comparison, but none between the
    // comparison and the exit: with the opening at 10, the exit is at 12 or 13.
    return (compare == open + 1 || compare == open + 2) && firstExit == compare + 1;
}

bool CILLoopAnalysis::IsCountable() const
{
    return Counter().isTracked && hasCounterExit && Counter().definitions == 1 && HasCountableShape();
}

// Tells whether a value is the same in each round. For a temporary only the channel that its first
// selector names is looked up, and `written` must already cover the whole loop.
bool CILLoopAnalysis::Keeps(const SShaderSourceRegisterToken& value) const
{
    // The register that chooses the element could change from round to round, even where the
    // elements don't.
    if (value.hasIndirect || value.hasAccess)
        return false;
    switch (value.kind) {
    case ILRegister::Immediate:
    case ILRegister::Constant:
    case ILRegister::ConstantBuffer:
    case ILRegister::Input:
        return true;
    default:
        // Writes to arrays aren't followed.
        return value.kind == ILRegister::Temporary && !value.hasIndirectOffset &&
               !written.Test(kChannelCount * value.number + value.Selector(0));
    }
}

// Asks less than ComputeTripCount: the bound may be unknown as long as it stays the same, but the
// step must lead towards it. While i < n, a step of 1 qualifies and a step of -1 doesn't.
bool CILLoopAnalysis::EndsByCounter() const
{
    const CILValueRecord& counter = Counter();
    const bool isUpward =
        counter.relation == ILComparison::Less || counter.relation == ILComparison::LessEqual;
    const bool isNegative = static_cast<int32_t>(counter.step) < 0; // floats have their sign there, too
    return IsCountable() && Keeps(counter.bound.token) && counter.step != 0 && isUpward != isNegative;
}

// Gives a number only if start and bound are both immediates. No value means unknown, not endless,
// while 0 is a real answer for a loop that is tested at its top.
std::optional<uint64_t> CILLoopAnalysis::ComputeTripCount() const
{
    const CILValueRecord& counter = Counter();
    if (!counter.start.IsImmediate() || !counter.bound.IsImmediate() || !IsCountable())
        return {};
    switch (counter.type) {
    case ILData::Float:
        return CountFloatRounds(counter, isBottomTested, counter.isHalf && roundsHalves);
    case ILData::Int:
    case ILData::UInt:
        return CountIntegerRounds(counter, isBottomTested);
    default:
        return {};
    }
}

} // namespace OXA
