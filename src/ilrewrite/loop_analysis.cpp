#include "ilrewrite/loop_analysis.h"

#include "il/instruction_fields.h"
#include "il/nesting.h"
#include "il/token_builders.h"
#include "ilrewrite/constants.h"

#include <bit>
#include <cmath>

namespace OXA {
namespace {

using Op = ILOpcode;

bool IsCompare(Op opcode)
{
    return opcode == Op::CompareFloat || opcode == Op::CompareInt || opcode == Op::CompareUInt;
}

bool IsOrder(ILComparison comparison)
{
    return comparison != ILComparison::None && comparison != ILComparison::Equal &&
           comparison != ILComparison::NotEqual;
}

bool IsPlainImmediate(const SShaderSourceRegisterToken& token)
{
    return token.kind == ILRegister::Immediate && !token.negate && !token.absolute;
}
uint32_t ImmediateOf(const CShaderInstruction& il, uint32_t source, uint32_t channel)
{
    return il.GetSourceImmediateValue(source, il.GetSourceRegister(source).number == 1 ? 0 : channel);
}

struct Component
{
    uint32_t temporary = kNoILIndex;
    uint32_t component = 0;

    bool IsRead(const SShaderSourceRegisterToken& token) const
    {
        return token.kind == ILRegister::Temporary && token.number == temporary &&
               SourceTokenHasNoModifiers(token) && token.Selector(0) == component;
    }
    bool IsWritten(const SShaderDestinationRegisterToken& token) const
    {
        return token.kind == ILRegister::Temporary && token.number == temporary && token.Writes(component) &&
               !token.hasIndirect && !token.hasIndirectOffset;
    }
};

std::optional<Component> ReadComponent(const SShaderSourceRegisterToken& token, uint32_t channel)
{
    if (token.kind != ILRegister::Temporary || !SourceTokenHasNoModifiers(token))
        return {};
    return Component{token.number, token.Selector(channel)};
}

// Of an instruction that writes a single component, and always does.
std::optional<Component> WrittenComponent(const CShaderInstruction& il)
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(0);
    const uint32_t mask = token.writeMask;
    if (il.GetHeader().hasPredicate || token.kind != ILRegister::Temporary || token.hasIndirect ||
        token.hasIndirectOffset || token.saturate || std::popcount(mask) != 1)
        return {};
    return Component{token.number, static_cast<uint32_t>(std::countr_zero(mask))};
}

class LoopAnalyzer
{
public:
    LoopAnalyzer(const CShaderInstructionList& program, Array<CILLoopAnalysis>& loops,
                 const CDynamicBitSet* writtenByCalls)
        : program_(program), loops_(loops), writtenByCalls_(writtenByCalls)
    {
    }

    ErrorCode Run()
    {
        for (uint32_t i = 0; i < program_.GetInstructionCount() && Ok(status_); ++i)
            Visit(i);
        return status_;
    }

private:
    enum class Construct : uint8_t
    {
        Branch,
        Switch,
        OtherLoop,
        Loop, // that has a record
    };

    const CShaderInstruction& At(uint32_t i) const { return *program_.GetInstruction(i); }
    Op OpcodeAt(uint32_t i) const
    {
        return i < program_.GetInstructionCount() ? At(i).GetHeader().opcode : Op::None;
    }

    void Visit(uint32_t i)
    {
        const CShaderInstruction& il = At(i);
        const Op opcode = il.GetHeader().opcode;
        const ILNesting nesting = NestingOf(opcode);
        if (HasLoopRecord(opcode)) {
            Open(il, i);
        } else if (nesting.All() > 0) {
            Merge(status_, open_.PushBack(nesting.Loops() > 0    ? Construct::OtherLoop
                                          : opcode == Op::Switch ? Construct::Switch
                                                                 : Construct::Branch));
        } else if (nesting.All() < 0) {
            if (open_.PopBack() == Construct::Loop)
                Close(i);
        } else if (current_) {
            if (IsFlowControl(opcode))
                NoteJump(opcode, i);
            else
                NoteWrites(il, i);
        }
    }

    // --- Loops

    void Open(const CShaderInstruction& il, uint32_t i)
    {
        if (current_) {
            current_->hasInnerLoop = true;
            NoteWrites(il, i); // of its counter
        }
        CILLoopAnalysis& loop = loops_[next_++];
        loop.parent = current_;
        current_ = &loop;
        Merge(status_, open_.PushBack(Construct::Loop));
        loop.open = i;
        loop.isCounted = il.GetHeader().opcode == Op::CountedLoop;
        loop.hasCounterExit =
            loop.isCounted ? RecognizeCounted(il) : RecognizeTopTested() || RecognizeBottomTested();
        loop.Counter().isTracked = loop.hasCounterExit;
    }

    void Close(uint32_t i)
    {
        CILLoopAnalysis& loop = *current_;
        loop.close = i;
        CILValueRecord& counter = loop.Counter();
        // The other ends of loops ask something themselves.
        if (OpcodeAt(i) != (loop.isCounted ? Op::EndCountedLoop : Op::EndLoop))
            loop.isSinglePass = counter.isTracked = false;
        if (loop.isCounted) {
            counter.Define(i);
        } else if (!loop.isBottomTested && counter.definitions == 1 && counter.definition <= loop.compare) {
            // The first test finds it a step further.
            const auto number = [](uint32_t value) { return std::bit_cast<float>(value); };
            uint32_t& start = counter.start.value;
            start = counter.type == ILData::Float
                        ? std::bit_cast<uint32_t>(number(start) + number(counter.step))
                        : start + counter.step;
        }
        loop.FinishLoop();
        current_ = loop.parent;
        if (current_)
            Join(loop, *current_);
    }

    // What the inner loop did happened in the outer one.
    void Join(const CILLoopAnalysis& loop, CILLoopAnalysis& parent)
    {
        const uint32_t depth = loop.depthBelow + 1;
        if (depth > parent.depthBelow) {
            parent.depthBelow = depth;
            parent.innerLength = loop.hasInnerLoop ? loop.innerLength : loop.close - loop.open - 1;
        }
        parent.hasCall |= loop.hasCall;
        for (uint32_t bit = loop.written.FindNext(0); bit < loop.written.Size();
             bit = loop.written.FindNext(bit + 1))
            Merge(status_, parent.written.Set(bit));
        for (CILValueRecord& record : parent.records)
            record.isTracked &= !loop.written.Test(kChannelCount * record.reg + record.component);
    }

    // --- Counters

    // What a move in front of the loop gave it.
    std::optional<uint32_t> FindStart(const Component& component) const
    {
        for (uint32_t i = current_->open; i-- > 0 && !IsFlowControl(OpcodeAt(i));) {
            const CShaderInstruction& il = At(i);
            for (uint32_t d = 0, count = GetOpcodeNumDestinations(il.GetHeader()); d < count; ++d) {
                const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
                if (!component.IsWritten(token))
                    continue;
                const bool isConstant = IsMove(il.GetHeader().opcode) && !il.GetHeader().hasPredicate &&
                                        !token.saturate && IsPlainImmediate(il.GetSourceRegister(0));
                return isConstant ? std::optional(ImmediateOf(il, 0, component.component)) : std::nullopt;
            }
        }
        return {};
    }

    bool SetCounter(const Component& component, std::optional<uint32_t> start, ILComparison relation,
                    ILData type, const SLoopOperand& bound)
    {
        const auto isNoNumber = [](uint32_t value) { return std::isnan(std::bit_cast<float>(value)); };
        if (!start || !IsOrder(relation) ||
            (type == ILData::Float && (isNoNumber(*start) || isNoNumber(bound.value))))
            return false;
        CILValueRecord& counter = current_->Counter();
        counter.reg = component.temporary;
        counter.component = component.component;
        counter.start = {{ILRegister::Immediate, 1}, *start};
        counter.relation = relation;
        counter.type = type;
        counter.bound = bound;
        return true;
    }

    // The loop goes on while the comparison, of which one source is the counter, holds.
    bool SetCounterOf(const CShaderInstruction& compare, uint32_t channel, ILComparison relation)
    {
        for (const uint32_t source : {0, 1}) {
            const std::optional<Component> counter =
                ReadComponent(compare.GetSourceRegister(source), channel);
            const SShaderSourceRegisterToken& token = compare.GetSourceRegister(1 - source);
            if (!counter || (token.kind == ILRegister::Immediate && !IsPlainImmediate(token)))
                continue;
            const bool isImmediate = token.kind == ILRegister::Immediate;
            SLoopOperand bound{token, isImmediate ? ImmediateOf(compare, 1 - source, channel) : 0,
                               1 - source};
            bound.token.swizzle = SShaderSwizzle::Replicate(token.Selector(channel));
            if (SetCounter(*counter, FindStart(*counter),
                           source == 0 ? relation : WithSourcesSwapped(relation),
                           GetOpcodeSourceDataType(compare.GetHeader(), 0), bound))
                return true;
        }
        return false;
    }

    bool RecognizeCounted(const CShaderInstruction& il)
    {
        const std::optional<Component> counter = WrittenComponent(il);
        const SShaderSourceRegisterToken& bound = il.GetSourceRegister(1);
        if (!counter || !IsPlainImmediate(il.GetSourceRegister(0)) ||
            !IsPlainImmediate(il.GetSourceRegister(2)) ||
            !SetCounter(*counter, ImmediateOf(il, 0, 0), ILComparison::Less, ILData::Int,
                        {bound, ImmediateOf(il, 1, 0), 1}))
            return false;
        current_->Counter().step = ImmediateOf(il, 2, 0);
        current_->compare = current_->firstExit = current_->open;
        return !bound.negate && !bound.absolute;
    }

    // A comparison and a break that asks for its result, first of all but perhaps for one instruction.
    bool RecognizeTopTested()
    {
        const uint32_t first = current_->open + 1;
        const uint32_t compareAt = IsCompare(OpcodeAt(first)) || IsFlowControl(OpcodeAt(first)) ||
                                           OpcodeAt(first + 1) == Op::BreakConditional
                                       ? first
                                       : first + 1;
        if (OpcodeAt(compareAt + 1) != Op::BreakConditional)
            return false;
        const CShaderInstruction& compare = At(compareAt);
        const CShaderInstruction& exit = At(compareAt + 1);
        const std::optional<Component> result = WrittenComponent(compare);
        if (!result || exit.GetHeader().hasPredicate || !result->IsRead(exit.GetSourceRegister(0)))
            return false;
        const ILTest test = exit.GetHeader().test;
        const ILComparison relation = compare.GetHeader().comparison;
        if (!IsCompare(compare.GetHeader().opcode)
                ? !RecognizeCountdown(compare, *result, test)
                : !SetCounterOf(compare, result->component,
                                test == ILTest::Zero ? relation : Opposite(relation)))
            return false;
        current_->compare = compareAt;
        current_->firstExit = compareAt + 1;
        return true;
    }

    // Ends with 0, which the steps have to meet.
    bool RecognizeCountdown(const CShaderInstruction& add, const Component& counter, ILTest test)
    {
        if (add.GetHeader().opcode != Op::AddInt || test != ILTest::Zero ||
            !IsPlainImmediate(add.GetSourceRegister(1)))
            return false;
        const std::optional<uint32_t> start = FindStart(counter);
        const int64_t from = static_cast<int32_t>(start.value_or(0));
        const int64_t step = static_cast<int32_t>(ImmediateOf(add, 1, counter.component));
        return from != 0 && step != 0 && (from < 0) != (step < 0) && from % step == 0 &&
               SetCounter(counter, start, from > 0 ? ILComparison::Greater : ILComparison::Less, ILData::Int,
                          {{ILRegister::Immediate, 1}, 0});
    }

    // The comparison stands at the end of a round, and the next one begins with a break that asks for its
    // result. In front of the loop it is true.
    bool RecognizeBottomTested()
    {
        const uint32_t exit = current_->open + 1;
        if (OpcodeAt(exit) != Op::BreakConditional || At(exit).GetHeader().test != ILTest::Zero)
            return false;
        const std::optional<Component> flag = ReadComponent(At(exit).GetSourceRegister(0), 0);
        if (!flag || FindStart(*flag).value_or(0) == 0)
            return false;
        uint32_t compareAt = FindEnd(current_->open);
        const auto writesFlag = [&](const CShaderInstruction& il) {
            for (uint32_t d = 0, count = GetOpcodeNumDestinations(il.GetHeader()); d < count; ++d)
                if (flag->IsWritten(il.GetDestinationRegister(d)))
                    return true;
            return false;
        };
        do
            --compareAt;
        while (!IsFlowControl(OpcodeAt(compareAt)) && !writesFlag(At(compareAt)));
        const CShaderInstruction& compare = At(compareAt);
        if (!IsCompare(compare.GetHeader().opcode) || !WrittenComponent(compare) ||
            !SetCounterOf(compare, flag->component, compare.GetHeader().comparison))
            return false;
        current_->isBottomTested = true;
        current_->compare = compareAt;
        current_->firstExit = exit;
        return true;
    }

    // All ends are found once, with the first question.
    uint32_t FindEnd(uint32_t begin)
    {
        if (ends_.Empty()) {
            Array<uint32_t> open;
            Merge(status_, ends_.Resize(program_.GetInstructionCount()));
            for (uint32_t i = 0; i < program_.GetInstructionCount() && Ok(status_); ++i) {
                const int32_t loops = NestingOf(OpcodeAt(i)).Loops();
                if (loops > 0)
                    Merge(status_, open.PushBack(i));
                else if (loops < 0)
                    ends_[open.PopBack()] = i;
            }
        }
        return Ok(status_) ? ends_[begin] : begin + 1;
    }

    // --- What stands in a loop

    void NoteJump(Op opcode, uint32_t i)
    {
        CILLoopAnalysis& loop = *current_;
        if (IsCall(opcode)) { // which writes registers that it doesn't name
            const bool isFirst = !std::exchange(loop.hasCall, true);
            bool isNew = false;
            if (isFirst && writtenByCalls_)
                Merge(status_, loop.written.UnionWith(*writtenByCalls_, isNew));
            else if (isFirst)
                loop.written.SetAll();
            for (CILValueRecord& record : loop.records)
                record.isTracked &=
                    writtenByCalls_ && !writtenByCalls_->Test(kChannelCount * record.reg + record.component);
            return;
        }
        const bool isContinue = IsContinue(opcode);
        if ((!IsBreak(opcode) && !isContinue) || i == loop.firstExit)
            return;
        uint32_t target = open_.Size();
        while (open_[target - 1] == Construct::Branch ||
               (isContinue && open_[target - 1] == Construct::Switch))
            --target;
        if (open_[target - 1] != Construct::Loop)
            return; // that one's own
        const bool isAlways = opcode == Op::Break && target == open_.Size();
        if (isAlways && !loop.hasOtherBreak && !loop.hasContinue && loop.firstExit == kNoILIndex &&
            !loop.isCounted) {
            loop.isSinglePass = true;
            loop.firstExit = i;
        } else if (!isContinue) {
            loop.hasOtherBreak = true;
        } else {
            // It may pass by a step of the counter.
            loop.hasContinue = true;
            for (CILValueRecord& record : loop.records)
                record.isTracked = false;
        }
    }

    void NoteWrites(const CShaderInstruction& il, uint32_t i)
    {
        CILLoopAnalysis& loop = *current_;
        SILComponents followed;
        if (open_.Back() == Construct::Loop)
            Merge(status_, loop.ScanInstruction(il, i, followed));
        for (uint32_t d = 0, count = GetOpcodeNumDestinations(il.GetHeader()); d < count; ++d) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
            if (token.kind != ILRegister::Temporary || token.hasIndirect || token.hasIndirectOffset)
                continue;
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                if (!token.Writes(c))
                    continue;
                const bool isFollowed = followed.reg == token.number && (followed.mask >> c & 1) != 0;
                if (CILValueRecord* record = loop.FindRecord(token.number, c); record && !isFollowed)
                    record->isTracked = false;
                Merge(status_, loop.written.Set(kChannelCount * token.number + c));
            }
        }
        for (uint32_t s = 0, count = ILInstructionFields::NumSources(il); s < count; ++s) {
            if (!il.GetSourceRegister(s).hasIndirect)
                continue;
            const std::optional<Component> index = ReadComponent(il.GetSourceIndirectRegister(s), 0);
            const CILValueRecord* record =
                index ? loop.FindRecord(index->temporary, index->component) : nullptr;
            loop.indexesByRecord |= record && record->isTracked;
        }
    }

    const CShaderInstructionList& program_;
    Array<CILLoopAnalysis>& loops_;
    const CDynamicBitSet* const writtenByCalls_;
    uint32_t next_ = 0;
    CILLoopAnalysis* current_ = nullptr;
    Array<Construct> open_;
    Array<uint32_t> ends_; // of loops, by their begins
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace

ErrorCode AnalyzeLoops(const CShaderInstructionList& program, uint32_t temporaries,
                       Array<CILLoopAnalysis>& loops, const CDynamicBitSet* writtenByCalls)
{
    constexpr uint64_t kMostComponents = 1u << 24; // of all records together
    uint32_t count = 0;
    for (uint32_t i = 0; i < program.GetInstructionCount(); ++i) {
        const Op opcode = program.GetInstruction(i)->GetHeader().opcode;
        if (opcode == Op::JumpTarget)
            return ErrorCode::Success;
        count += HasLoopRecord(opcode);
    }
    if (count == 0 || uint64_t{count} * temporaries * kChannelCount > kMostComponents)
        return ErrorCode::Success;
    ErrorCode status = loops.Resize(count);
    for (CILLoopAnalysis& loop : loops)
        Merge(status, loop.Initialize(temporaries));
    return Ok(status) ? LoopAnalyzer(program, loops, writtenByCalls).Run() : status;
}

} // namespace OXA
