#include "native/counter_marks.h"

#include "device/profiling_info.h"
#include "native/emitter.h"
#include "native/instruction_map.h"

#include <algorithm>

namespace OXA {

namespace {

constexpr uint32_t kNotFound = UINT32_MAX;

// What the kernel says of itself by moving these values.
struct Marks
{
    static constexpr uint32_t kRegisters = 3;
    static constexpr uint32_t kFirstRegister = 0xDEADBEE0;
    static constexpr uint32_t kStart = 0xDEADBEE3;
    static constexpr uint32_t kEnd = 0xDEADBEE4;

    uint32_t registers[kRegisters] = {kNotFound, kNotFound, kNotFound}; // of the record
    uint32_t start = kNotFound;
    uint32_t end = kNotFound;

    bool AreComplete() const
    {
        return start != kNotFound && end != kNotFound && registers[0] != kNotFound &&
               registers[1] != kNotFound;
    }
};

// The record itself starts with zeros.
Marks TakeMarks(std::span<SNativeInstruction> code, CNativeDecoder& decoder)
{
    Marks marks;
    for (uint32_t i = 0; i < code.size(); ++i) {
        decoder.Decode(code[i]);
        if (decoder.Opcode() != NativeOpcode::Move || decoder.GetSrcRegFile(0) != RegisterFile::Immediate)
            continue;
        const uint32_t value = NativeFields::kImmediate.Read(code[i]);
        if (value == Marks::kStart) {
            marks.start = i;
        } else if (value == Marks::kEnd) {
            marks.end = i;
        } else if (value - Marks::kFirstRegister < Marks::kRegisters) {
            marks.registers[value - Marks::kFirstRegister] = decoder.GetDstRegNumber();
            NativeFields::kImmediate.Write(code[i], 0);
        }
    }
    return marks;
}

// What a client wants to have counted, by its code in SShaderProfilingInfo::counterKinds.
enum CounterKind : uint32_t
{
    kTime = 1,
    kUpperTime = 2,
    kGroupX = 16, // these three are written once, at the start
    kGroupY = 32,
    kGroupZ = 64,
    kPassage = 256,
};
constexpr bool IsWrittenAtStart(uint32_t kind)
{
    return kind == kGroupX || kind == kGroupY || kind == kGroupZ;
}

// Counters of 16 bits, or of 32 bits that add up. They fill the record from behind its header on.
struct RecordLayout
{
    NativeType type;
    uint32_t counters;
    uint32_t firstElement;
    uint32_t elements;        // of a register
    uint8_t groupElements[3]; // in the header of the thread

    struct Slot
    {
        uint32_t reg; // of the record
        uint32_t element;
    };
    constexpr Slot SlotOf(uint32_t counter) const
    {
        return {(counter + firstElement) / elements, (counter + firstElement) % elements};
    }
};
constexpr RecordLayout kPlainRecord{NativeType::U16, 26, 6, 16, {2, 12, 14}};
constexpr RecordLayout kAccumulatedRecord{NativeType::U32, 20, 4, 8, {1, 6, 7}};

class CounterCode
{
public:
    CounterCode(CNativeCodeEmitter& emitter, const RecordLayout& layout, const Marks& marks)
        : encoder_(emitter.Encoder(AccessMode::Align1)), layout_(layout), marks_(marks),
          time_(emitter.ArchRegister(ArchitectureRegister::TimeCounter))
    {
    }

    std::span<const SNativeInstruction> Make(uint32_t counter, uint32_t kind)
    {
        count_ = 0;
        const RecordLayout::Slot slot = layout_.SlotOf(counter);
        const Place result{RegisterFile::General, marks_.registers[slot.reg], slot.element};
        switch (kind) {
        case kTime:
        case kUpperTime:
            ReadTime(result, kind == kUpperTime);
            break;
        case kPassage:
            Start(NativeOpcode::Move, result).SetSourceImmediate(0, Repeated(1), ImmediateOfType());
            Finish();
            break;
        default:
            Copy(result, {RegisterFile::General, 0, layout_.groupElements[std::countr_zero(kind / kGroupX)]});
        }
        return {instructions_, count_};
    }

private:
    struct Place
    {
        RegisterFile file;
        uint32_t reg;
        uint32_t element;
    };

    void ReadTime(const Place& result, bool isUpper)
    {
        if (layout_.type == NativeType::U16)
            return Copy(result, {RegisterFile::Architecture, time_, isUpper ? 6u : 0u});
        // The record's header holds the time from which to count.
        const Place time{RegisterFile::Architecture, time_, isUpper ? 3u : 0u};
        const Place since{RegisterFile::General, marks_.registers[0], isUpper ? 3u : 1u};
        CNativeEncoder& elapsed = Start(NativeOpcode::Add, since);
        Read(0, time);
        Read(1, since);
        elapsed.SetSrcNegate(1, true);
        Finish();
        Start(NativeOpcode::Add, result);
        Read(0, result);
        Read(1, since);
        Finish();
        Copy(since, time);
    }

    void Copy(const Place& to, const Place& from)
    {
        Start(NativeOpcode::Move, to);
        Read(0, from);
        Finish();
    }
    CNativeEncoder& Start(NativeOpcode opcode, const Place& result)
    {
        encoder_.ResetToNop();
        encoder_.SetOpcode(opcode);
        encoder_.SetExecSize(1);
        encoder_.SetMaskControl(MaskControl::AllChannels);
        encoder_.SetDestination(result.file, result.reg, result.element, layout_.type);
        return encoder_;
    }
    void Read(uint32_t source, const Place& place)
    {
        encoder_.SetSourceOperand(source, place.file, place.reg, place.element, layout_.type);
    }
    void Finish() { instructions_[count_++] = encoder_.Instruction(); }

    ImmediateType ImmediateOfType() const
    {
        return layout_.type == NativeType::U16 ? ImmediateType::U16 : ImmediateType::U32;
    }
    uint32_t Repeated(uint32_t value) const
    {
        return layout_.type == NativeType::U16 ? value * 0x10001 : value;
    }

    CNativeEncoder& encoder_;
    const RecordLayout& layout_;
    const Marks& marks_;
    const uint32_t time_;
    SNativeInstruction instructions_[3];
    uint32_t count_ = 0;
};

struct WantedCounter
{
    uint32_t place; // the instruction behind it
    uint32_t position;
    uint32_t counter;
};

} // namespace

ErrorCode InsertMarkedCounters(CNativeCodeEmitter& emitter, const SShaderProfilingInfo& profiling)
{
    const bool isAccumulated = profiling.mode == ProfilingMode::AccumulatedMarked;
    if (!isAccumulated && profiling.mode != ProfilingMode::CountersMarked)
        return ErrorCode::Success;
    CNativeCode& code = *emitter.Code();
    const Marks marks = TakeMarks(code.Instructions(), emitter.Decoder());
    if (!marks.AreComplete() || code.LoadsDistances())
        return ErrorCode::Success;

    const RecordLayout& layout = isAccumulated ? kAccumulatedRecord : kPlainRecord;
    WantedCounter wanted[SShaderProfilingInfo::kCounters];
    uint32_t count = 0;
    for (uint32_t i = 0; i < std::min(profiling.counterCount, layout.counters); ++i) {
        constexpr uint32_t kKinds = kTime | kUpperTime | kGroupX | kGroupY | kGroupZ | kPassage;
        const uint32_t kind = profiling.counterKinds[i], position = profiling.positions[i];
        if (!std::has_single_bit(kind) || !(kind & kKinds) || position < marks.start || position >= marks.end)
            continue;
        if (marks.registers[layout.SlotOf(i).reg] == kNotFound)
            return ErrorCode::Failure;
        wanted[count++] = {IsWrittenAtStart(kind) ? marks.start : position + 1, position, i};
    }
    // Those at the start stand in front of one another.
    std::sort(wanted, wanted + count, [&](const WantedCounter& a, const WantedCounter& b) {
        if (a.place != b.place)
            return a.place < b.place;
        const auto order = [](const WantedCounter& wish) { return std::pair(wish.position, wish.counter); };
        return a.place == marks.start ? order(b) < order(a) : order(a) < order(b);
    });

    CounterCode counters(emitter, layout, marks);
    Array<uint32_t> places;
    Array<SNativeInstruction> inserted;
    ErrorCode status = ErrorCode::Success;
    for (const WantedCounter& counter : std::span(wanted, count))
        for (const SNativeInstruction& instruction :
             counters.Make(counter.counter, profiling.counterKinds[counter.counter])) {
            Merge(status, places.PushBack(counter.place));
            Merge(status, inserted.PushBack(instruction));
        }
    if (!Ok(status) || places.Empty())
        return status;
    const uint32_t oldCount = code.Count();
    const std::span<const uint32_t> all{places.Data(), places.Size()};
    status = code.InsertBefore(all, inserted[0], true);
    if (Ok(status) && emitter.sourceMap)
        status = emitter.sourceMap->InsertBefore(all, oldCount);
    if (Ok(status))
        for (uint32_t i = 0; i < inserted.Size(); ++i)
            code.Instructions()[places[i] + i] = inserted[i];
    return status;
}

} // namespace OXA
