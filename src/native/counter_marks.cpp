/*
 * Puts counter code into a finished kernel, at the native instructions that the profiling info
 * names. InsertMarkedCounters first has TakeMarks find the record's registers and the measured
 * part, then drops counters outside that part, sorts the rest by place and inserts their
 * instructions in one go. Positions count instructions as they were before the insertion, so they
 * are compared with the marks first, and the places must ascend when the gaps are opened. The
 * helpers share the emitter's decoder and decode an instruction before they ask about it.
 */
#include "native/counter_marks.h"

#include "native/code_walks.h"
#include "native/counter_code.h"
#include "native/instruction_map.h"

#include <algorithm>

namespace OXA {

namespace {

constexpr uint32_t kNotFound = UINT32_MAX;

struct Marks
{
    static constexpr uint32_t kRegisters = 3;

    uint32_t registers[kRegisters] = {kNotFound, kNotFound, kNotFound}; // of the record
    uint32_t start = kNotFound;
    uint32_t end = kNotFound; // the last one: threads that end early have their own

    // The third register may be missing: a counter whose slot needs it is refused later, on its
    // own account.
    bool AreComplete() const
    {
        return start != kNotFound && end != kNotFound && registers[0] != kNotFound &&
               registers[1] != kNotFound;
    }
};

// What the instruction says of the measured part, or 0. Programs move flags and modes into these registers,
// whose numbers are smaller than the marks.
uint32_t FindPlaceMark(const CNativeDecoder& instruction, const SNativeInstruction& code)
{
    return instruction.Opcode() == NativeOpcode::Move &&
                   instruction.GetSrcRegFile(0) == RegisterFile::Immediate &&
                   instruction.GetDstRegFile() == RegisterFile::Architecture
               ? NativeFields::kImmediate.Read(code)
               : 0;
}

// Whether the thread has left the measured part there. Counters would break into how its record is written.
bool IsBehindEnd(std::span<const SNativeInstruction> code, uint32_t position, CNativeDecoder& decoder)
{
    // The search runs backwards and includes the instruction itself. An earlier instruction that
    // ends the thread stops it, because control does not fall through there and an end mark above
    // belongs to another path.
    for (uint32_t i = position + 1; i-- > 0;) {
        decoder.Decode(code[i]);
        if (FindPlaceMark(decoder, code[i]) == ProfilingMark::kEnd)
            return true;
        if (i < position && EndsThread(decoder))
            return false;
    }
    return false;
}

// The record itself starts with zeros. Numbers of the program, which come behind that, may look the same.
Marks TakeMarks(std::span<SNativeInstruction> code, CNativeDecoder& decoder)
{
    Marks marks;
    for (uint32_t i = 0; i < code.size(); ++i) {
        decoder.Decode(code[i]);
        if (decoder.Opcode() != NativeOpcode::Move || decoder.GetSrcRegFile(0) != RegisterFile::Immediate)
            continue;
        const uint32_t value = NativeFields::kImmediate.Read(code[i]);
        const uint32_t place = FindPlaceMark(decoder, code[i]);
        if (place == ProfilingMark::kStart) {
            marks.start = i;
        } else if (place == ProfilingMark::kEnd) {
            // Later marks overwrite earlier ones, which leaves the widest part; IsBehindEnd then
            // sorts out the early exits within it.
            marks.end = i;
        } else if (marks.start == kNotFound && value - ProfilingMark::kRecord < Marks::kRegisters) {
            // The unsigned subtraction wraps for smaller values, so one comparison checks both
            // ends: 0xDEADBEE1 gives index 1, while kStart gives 3 and fails. The mark is then
            // replaced by zero, even in a kernel that gets no counters in the end.
            marks.registers[value - ProfilingMark::kRecord] = decoder.GetDstRegNumber();
            NativeFields::kImmediate.Write(code[i], 0);
        }
    }
    return marks;
}

constexpr bool IsWrittenAtStart(CounterKind kind)
{
    return kind == CounterKind::GroupX || kind == CounterKind::GroupY || kind == CounterKind::GroupZ;
}

constexpr bool IsKnown(CounterKind kind)
{
    return IsWrittenAtStart(kind) || kind == CounterKind::Time || kind == CounterKind::UpperTime ||
           kind == CounterKind::Passage;
}

struct WantedCounter
{
    uint32_t place; // the instruction behind it
    uint32_t position;
    uint32_t counter;
};

} // namespace

ErrorCode InsertMarkedCounters(CNativeCodeEmitter& emitter, const SShaderProfilingInfo& profiling)
{
    if (!profiling.IsMarked())
        return ErrorCode::Success;
    CNativeCode& code = *emitter.Code();
    const Marks marks = TakeMarks(code.Instructions(), emitter.Decoder());
    if (!marks.AreComplete() || code.LoadsDistances())
        return ErrorCode::Success;

    const SCounterLayout& layout = CounterLayoutOf(profiling.mode);
    WantedCounter wanted[SShaderProfilingInfo::kCounters];
    uint32_t count = 0;
    for (uint32_t i = 0; i < std::min(profiling.counterCount, layout.counters); ++i) {
        const CounterKind kind{profiling.counterKinds[i]};
        const uint32_t position = profiling.positions[i];
        if (!IsKnown(kind) || position < marks.start || position >= marks.end ||
            IsBehindEnd(code.Instructions(), position, emitter.Decoder()))
            continue;
        // A counter without a register for its slot fails the whole request; nothing has been
        // inserted at this point.
        if (marks.registers[layout.SlotOf(i).reg] == kNotFound)
            return Refused();
        const uint32_t place =
            IsWrittenAtStart(kind) ? marks.start : SkipBodyJumps(code.Instructions(), position + 1);
        wanted[count++] = {place, position, i};
    }
    // Those at the start stand in front of one another.
    std::sort(wanted, wanted + count, [&](const WantedCounter& a, const WantedCounter& b) {
        if (a.place != b.place)
            return a.place < b.place;
        // At the start mark the order is reversed: positions 10 and 12 give 12, then 10. At other
        // places it ascends. The counter's index decides between equal positions.
        const auto order = [](const WantedCounter& wish) { return std::pair(wish.position, wish.counter); };
        return a.place == marks.start ? order(b) < order(a) : order(a) < order(b);
    });

    constexpr uint32_t kHeader = 0; // register of the thread
    CCounterCode counters(emitter, profiling.mode, marks.registers);
    Array<uint32_t> places;
    Array<SNativeInstruction> inserted;
    ErrorCode status = ErrorCode::Success;
    for (const WantedCounter& counter : std::span(wanted, count))
        for (const SNativeInstruction& instruction :
             counters.Make(counter.counter, CounterKind{profiling.counterKinds[counter.counter]}, kHeader)) {
            Merge(status, places.PushBack(counter.place));
            Merge(status, inserted.PushBack(instruction));
        }
    if (!Ok(status) || places.Empty())
        return status;
    // The source map needs the count from before the insertion, which changes it.
    const uint32_t oldCount = code.Count();
    const std::span<const uint32_t> all{places.Data(), places.Size()};
    // The first instruction merely fills the gaps here; the loop below overwrites it with the real
    // ones.
    status = code.InsertBefore(all, inserted[0], true);
    if (Ok(status) && emitter.sourceMap)
        status = emitter.sourceMap->InsertBefore(all, oldCount);
    // A gap is shifted by those opened before it: places 5, 5 and 9 become 5, 6 and 11. This holds
    // because the places ascend.
    if (Ok(status))
        for (uint32_t i = 0; i < inserted.Size(); ++i)
            code.Instructions()[places[i] + i] = inserted[i];
    return status;
}

} // namespace OXA
