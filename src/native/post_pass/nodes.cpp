// Instructions that the scheduler must not part.
#include "native/post_pass/dependency_graph.h"

#include <bitset>

namespace OXA {

namespace {

using enum NativeOpcode;

// The run so far and the instruction behind it. Each answer holds until the next one.
class Candidate
{
public:
    Candidate(const SBlockCode& code, uint32_t first, uint32_t next) : code_(code), first_(first), next_(next)
    {
    }

    // The instruction at next_ is not part of the run yet: with first_ at 4 and next_ at 6, the
    // length is 2.
    uint32_t Length() const { return next_ - first_; }
    const CNativeDecoder& First() const { return At(first_); }
    const CNativeDecoder& Previous() const { return At(next_ - 1); }
    const CNativeDecoder& Next() const { return At(next_); }
    bool HasOneMore() const { return next_ + 1 < code_.instructions.size(); }
    const CNativeDecoder& BehindNext() const { return At(next_ + 1); }
    const SBlockCode& Code() const { return code_; }

private:
    // The answers share one decoder, so a reference taken earlier shows the newest instruction.
    // Ask what is needed of one before turning to another.
    const CNativeDecoder& At(uint32_t index) const
    {
        code_.decoder.Decode(code_.instructions[index]);
        return code_.decoder;
    }

    const SBlockCode& code_;
    uint32_t first_;
    uint32_t next_;
};

bool IsOfClass(RegisterFile file, uint32_t reg, ArchitectureRegister kind)
{
    return file == RegisterFile::Architecture && ClassOf(reg) == kind;
}
bool Writes(const CNativeDecoder& instruction, ArchitectureRegister kind)
{
    return IsOfClass(instruction.GetDstRegFile(), instruction.GetDstRegNumber(), kind);
}
bool Reads(const CNativeDecoder& instruction, uint32_t source, ArchitectureRegister kind)
{
    return IsOfClass(instruction.GetSrcRegFile(source), instruction.GetSrcRegNumber(source), kind);
}
bool HasImmediate(const CNativeDecoder& instruction, uint32_t source)
{
    return instruction.GetSrcRegFile(source) == RegisterFile::Immediate;
}
bool HasZero(const CNativeDecoder& instruction, uint32_t source)
{
    return HasImmediate(instruction, source) && NativeFields::kImmediate.Read(instruction.Instruction()) == 0;
}

// Writes of one register that the hardware was told to be independent.
bool ArePaired(const Candidate& run)
{
    // Bits are tested, not the whole value, for a write may be the second of one pair and the
    // first of the next. Three such writes in a row thus form one run.
    const auto has = [](const CNativeDecoder& instruction, DependencyControl part) {
        return static_cast<uint32_t>(instruction.GetDependencyControl()) & static_cast<uint32_t>(part);
    };
    return has(run.Previous(), DependencyControl::FirstOfPair) &&
           has(run.Next(), DependencyControl::SecondOfPair);
}

bool AddsToAddress(const CNativeDecoder& instruction)
{
    return instruction.Opcode() == Add && instruction.GetChannels() == 1 && HasImmediate(instruction, 1) &&
           Writes(instruction, ArchitectureRegister::Address);
}
bool SendsByAddress(const CNativeDecoder& instruction)
{
    return IsSend(instruction.Opcode()) && Reads(instruction, 1, ArchitectureRegister::Address);
}
// Sends with the run-time descriptors that are made for them.
bool ShareDescriptor(const Candidate& run)
{
    // Add, send, add, send becomes one run: a send joins behind its add, and an add behind a send
    // joins when another send by address follows it.
    if (SendsByAddress(run.Next()))
        return AddsToAddress(run.Previous());
    return SendsByAddress(run.Previous()) && AddsToAddress(run.Next()) && run.HasOneMore() &&
           SendsByAddress(run.BehindNext());
}

// Just the mark of the previous send counts, so whatever stands behind it joins, and the run ends
// with the first instruction that has no such mark.
bool IsBatched(const Candidate& run)
{
    const CNativeDecoder& previous = run.Previous();
    return IsSend(previous.Opcode()) && previous.GetThreadControl() == ThreadControl::KeepWithNext;
}

bool SetsFloatMode(const CNativeDecoder& instruction)
{
    return (instruction.Opcode() == And || instruction.Opcode() == Or) && HasImmediate(instruction, 1) &&
           Writes(instruction, ArchitectureRegister::Control);
}
// Relies on the order of the enumeration: functions from DivideMacro on begin a sequence.
bool BeginsMathSequence(const CNativeDecoder& instruction)
{
    return instruction.Opcode() == Math && instruction.GetMathFunction() >= MathFunction::DivideMacro;
}
// The steps of an exact division or root, and the rounding that they switch on and off.
bool IsMathSequence(const Candidate& run)
{
    if (!BeginsMathSequence(run.First()))
        return false;
    const CNativeDecoder& next = run.Next();
    return next.Opcode() == MultiplyAddMacro || SetsFloatMode(next);
}

// A write to itself waits for the response, and a notification follows.
bool IsConditionSequence(const Candidate& run)
{
    if (!run.Code().hasConditionSequences || run.First().Opcode() != SendChecked ||
        run.First().GetSrcRegFile(0) != RegisterFile::General)
        return false;
    const CNativeDecoder& next = run.Next();
    // The run has at most three members: the send, an add of zero from a register to itself, and a
    // move of zero to the notification register. Without the move it stays at two.
    if (run.Length() == 1)
        return next.Opcode() == Add && HasZero(next, 1) && next.GetDstRegFile() == RegisterFile::General &&
               next.GetSrcRegFile(0) == RegisterFile::General &&
               next.GetDstRegNumber() == next.GetSrcRegNumber(0);
    return run.Length() == 2 && next.Opcode() == Move && HasZero(next, 0) &&
           Writes(next, ArchitectureRegister::Notification);
}

struct Rule
{
    // Asked for one instruction after another, with the same first one, until it says no.
    bool (*continues)(const Candidate&);
    bool isWhole; // what members change, they change back
};
// In order of precedence: the first rule that joins something decides the node.
constexpr Rule kRules[] = {{IsMathSequence, true},
                           {ArePaired, false},
                           {ShareDescriptor, false},
                           {IsBatched, false},
                           {IsConditionSequence, false}};

// Most instructions begin none of these runs, whatever follows them.
bool MayBeginRun(const SBlockCode& code, std::span<const InstructionFacts> facts, uint32_t first)
{
    // The facts are at hand, so they are asked before anything is decoded. A rule whose runs begin
    // in another way must be let through here, or it is never tried.
    if (facts[first].isSend || (first + 1 < facts.size() && facts[first + 1].isSend))
        return true;
    code.decoder.Decode(code.instructions[first]);
    return code.decoder.GetDependencyControl() != DependencyControl::Normal ||
           BeginsMathSequence(code.decoder);
}

void Append(SNode& node, const InstructionFacts& facts, uint32_t cycles)
{
    ++node.count;
    node.cycles += cycles;
    node.isBarrier |= facts.isBarrier;
}

// From a write of the accumulator to its last use, with all that stands between.
void AppendAccumulatorChain(SNode& node, std::span<const InstructionFacts> facts, const LatencyModel& model)
{
    std::bitset<Unit::kCount> written; // by the chain, in other places
    const auto write = [&](const InstructionFacts& member) {
        // The accumulator stays out, or the steps of a chain would seem to wait for each other's
        // results in other places.
        ForEachUnit(member.writes, [&](uint32_t unit) { written.set(unit, unit != Unit::kAccumulator); });
    };
    write(facts[node.first]);
    for (uint32_t i = node.first + 1; i < facts.size() && !facts[i].isBarrier; ++i) {
        // What stands between joins once a later reader is found, so instructions behind the last
        // reader stay free. A reader that also writes the accumulator carries the chain on.
        if (facts[i].Reads(Unit::kAccumulator)) {
            for (uint32_t skipped = node.first + node.count; skipped < i; ++skipped) {
                Append(node, facts[skipped], facts[skipped].cycles + kIssueCycles);
                write(facts[skipped]);
            }
            // A step that reads or overwrites what a member wrote elsewhere takes the longer wait,
            // 16 cycles in the first model, instead of its own.
            bool waits = false;
            const auto check = [&](uint32_t unit) { waits |= written.test(unit); };
            ForEachUnit(facts[i].reads, check);
            ForEachUnit(facts[i].writes, check);
            Append(node, facts[i], waits ? model.accumulatorChain : facts[i].cycles);
            write(facts[i]);
        } else if (facts[i].Writes(Unit::kAccumulator)) {
            // A write without a read begins another chain.
            break;
        }
    }
}

} // namespace

// Gathers a node from `first` on. Its count must come in as 1, since it is not set here and tells
// where the next member stands. Irregular instructions, loose ones and accumulator chains are
// dealt with before the rules get their turn.
void FindNode(const SBlockCode& code, std::span<const InstructionFacts> facts, uint32_t first, SNode& node)
{
    node.first = first;
    node.cycles = facts[first].cycles;
    node.isBarrier = facts[first].isBarrier;
    const bool hasNext = first + 1 < facts.size();
    const bool isBeforeSend = hasNext && facts[first + 1].isSend;
    // Some chips need the second write right behind an indirect read.
    if (facts[first].isIrregular && hasNext && ArePaired({code, first, first + 1}))
        Append(node, facts[first + 1], facts[first + 1].cycles);
    // A loose instruction in front of a send goes on, as it may be the add that makes the
    // descriptor.
    if (facts[first].isIrregular || (facts[first].isLoose && !isBeforeSend))
        return;
    if (facts[first].Writes(Unit::kAccumulator)) {
        AppendAccumulatorChain(node, facts, code.model);
        return;
    }
    if (!MayBeginRun(code, facts, first))
        return;
    for (const Rule& rule : kRules) {
        for (uint32_t next = first + 1; next < facts.size() && rule.continues({code, first, next}); ++next) {
            Append(node, facts[next], facts[next].cycles);
            // Append() has taken over the barrier of the new member. The run undoes what its
            // members change, so the barrier of the first instruction is what counts.
            if (rule.isWhole)
                node.isBarrier = facts[first].isBarrier;
        }
        if (node.count > 1)
            break;
    }
}

} // namespace OXA
