/*
 * Executes the machine code of one kernel thread on the host, an instruction at a time, and throws
 * an ExecutionError where the outcome would be undefined. Registers are set first; then Run,
 * Advance or RunTo call Step, which fetches through At, lets waiting channels rejoin and hands
 * over to Execute. That tries Flow, then picks Send or Compute. The steps share mask_ for the
 * channels that are on, waiting_ for those to come back at an offset, and taken_ and answers_ for
 * registers with writes under way. Findings that need not stop the thread go into notes.
 */
#include "shared/kernel/thread.h"

#include "shared/kernel/noise.h"
#include "shared/kernel/rules.h"
#include "shared/platform.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace OXA::TestTools {

namespace {

// Never returns, so code behind a failed check can rely on what was checked. What is thrown during
// Execute gets its offset and instruction text in Step.
[[noreturn]] void Undefined(const std::string& what) { throw ExecutionError(what); }

// For a measured kernel's record: when a thread came by, for how long it was away, or that it came.
bool IsMark(const Instruction& instruction)
{
    constexpr unsigned kMove = 1, kAdd = 64;
    const std::optional<Destination>& result = instruction.destination;
    const auto isTold = [&](const Source& source) {
        const bool isTime = source.file == File::Architecture && (source.reg & 0xF0) == kTimeRegister;
        // One; what the instruction holds of 16 bits has it in both halves.
        const bool isPassage = instruction.opcode == kMove && source.file == File::Immediate &&
                               ((source.type == Type::U16 && source.immediate == 0x10001) ||
                                (source.type == Type::U32 && source.immediate == 1));
        return isTime || isPassage;
    };
    // One lane added onto its own place, as in r20.2 += x, whatever x is. The opcode is tested
    // first, so sources[0] is only touched for an addition.
    const bool isCounted = instruction.opcode == kAdd && instruction.executionSize == 1 && result &&
                           result->file == File::General && instruction.sources[0].file == File::General &&
                           result->reg == instruction.sources[0].reg &&
                           result->byte == instruction.sources[0].byte;
    return isCounted || std::ranges::any_of(instruction.sources, isTold);
}

} // namespace

uint32_t Message::Dword(unsigned reg, unsigned index) const
{
    const std::string place =
        "dword " + std::to_string(index) + " of payload register " + std::to_string(reg);
    if (reg >= payload.size())
        Undefined("the message lacks " + place);
    // There is one bit a byte, so a dword owns four: index 2 needs bits 8 to 11. A single
    // unwritten byte among them makes the whole value noise.
    if ((defined.at(reg) >> 4 * index & 15) != 15)
        Undefined("the message needs " + place + ", which nothing has written");
    uint32_t value;
    std::memcpy(&value, payload[reg].data() + 4 * index, sizeof value);
    return value;
}

float Message::Float(unsigned reg, unsigned index) const { return std::bit_cast<float>(Dword(reg, index)); }

void ResponseRegister::Put(unsigned byte, uint64_t value, unsigned size)
{
    std::memcpy(bytes.data() + byte, &value, size);
    // Marks the bytes just copied, as 0xF0 for 4 bytes at byte 4. Send stores only marked bytes,
    // so a target that fills the array directly without the marks changes no register.
    written |= ((1u << size) - 1) << byte;
}

NativeThread::NativeThread(std::span<const uint8_t> code, Family family, MessageHandler target,
                           uint32_t channels, unsigned number)
    : halfSpacing(HalfSpacingOf(PlatformOf(static_cast<RenderCoreFamily>(family)))),
      code_(code.begin(), code.end()), family_(family), target_(std::move(target)), number_(number),
      mask_(channels)
{
    // Noise instead of zeros makes code that relies on registers nobody set give odd results.
    // defined_ isn't touched here, so these bytes don't count as written.
    NoiseSource noise(number);
    noise.Fill(registers_.data(), registers_.size());
    noise.Fill(address_.data(), address_.size());
    noise.Fill(accumulators_.data(), accumulators_.size());
    noise.Fill(flags_.data(), flags_.size());
    // Unlike the noise above, these begin at zero; the state and control registers then get their
    // first values, and Step keeps the time.
    for (unsigned reg : {kStateRegister, kControlRegister, kNotifyRegister, kTimeRegister})
        architecture_[reg] = {};
    SetArchitecture(kStateRegister, 0, kStateOfThread);
    // Conversions that no program asks a mode for have results of all sizes.
    constexpr uint32_t kKeepsTinyHalves = 1 << 10;
    SetArchitecture(kControlRegister, 0, kKeepsTinyHalves);
}

void NativeThread::SetRegister(unsigned reg, std::span<const uint32_t> dwords)
{
    // The values may run on into the next registers: 12 dwords at register 4 fill r4 and half of
    // r5. Only the end of the whole file is a limit.
    if (32 * reg + dwords.size_bytes() > registers_.size())
        Undefined("register " + std::to_string(reg) + " lies outside the register file");
    std::memcpy(registers_.data() + 32 * reg, dwords.data(), dwords.size_bytes());
    // Without this, Dword would refuse these bytes in a message although they hold a value.
    std::fill_n(defined_.begin() + 32 * reg, dwords.size_bytes(), true);
}

void NativeThread::SetFloats(unsigned reg, std::span<const float> values)
{
    std::vector<uint32_t> dwords;
    for (float value : values)
        dwords.push_back(std::bit_cast<uint32_t>(value));
    SetRegister(reg, dwords);
}

void NativeThread::SetRegister(unsigned reg, std::initializer_list<float> values)
{
    SetFloats(reg, std::span(values.begin(), values.size()));
}

std::array<uint32_t, 8> NativeThread::Register(unsigned reg) const
{
    std::array<uint32_t, 8> dwords;
    // Takes the bytes as they are, without a look at defined_: a register that nothing has written
    // gives its noise.
    std::memcpy(dwords.data(), registers_.data() + 32 * reg, 32);
    return dwords;
}

std::array<float, 8> NativeThread::Floats(unsigned reg) const
{
    return std::bit_cast<std::array<float, 8>>(Register(reg));
}

uint32_t NativeThread::Flag(unsigned reg) const
{
    uint32_t value;
    std::memcpy(&value, flags_.data() + 4 * reg, 4);
    return value;
}

void NativeThread::SetFlag(unsigned reg, uint32_t value) { std::memcpy(flags_.data() + 4 * reg, &value, 4); }

uint32_t NativeThread::Architecture(unsigned reg, unsigned dword)
{
    const Store store = ArchitectureStore(reg, Instruction{});
    uint32_t value;
    std::memcpy(&value, store.bytes + store.base + 4 * dword, 4);
    return value;
}

void NativeThread::SetArchitecture(unsigned reg, unsigned dword, uint32_t value)
{
    // Adds the entry only where it is missing; one that exists keeps its other dwords.
    architecture_.try_emplace(reg & 0xF0); // some are there for system routines only
    const Store store = ArchitectureStore(reg, Instruction{});
    std::memcpy(store.bytes + store.base + 4 * dword, &value, 4);
}

void NativeThread::Run()
{
    // There is no second call that could go on after a wait, so a thread that stops short of its
    // end is an error here. Use Advance to let threads take turns.
    if (!Advance())
        Undefined("the thread waits for a notification at " + std::to_string(pointer_));
}

bool NativeThread::Advance(uint32_t mostSteps)
{
    // The rules are checked once, before the first step, and for a whole kernel; RunTo asks for
    // less, since its code may be a fragment.
    if (steps_ == 0)
        CheckRules(code_, family_, Extent::Kernel);
    // A wait ends only the current call. The next one clears it and goes on from pointer_, so a
    // caller can give other threads their steps in between.
    isWaiting_ = false;
    for (uint32_t i = 0; i < mostSteps && !ended_ && !isWaiting_; ++i)
        Step();
    return ended_;
}

void NativeThread::RunTo(uint32_t offset)
{
    if (steps_ == 0)
        CheckRules(code_, family_, Extent::Fragment);
    // The instruction at the offset itself isn't executed. Loops that jump back before it go on
    // until the pointer reaches or passes it.
    while (!ended_ && pointer_ < offset)
        Step();
    if (!ended_)
        if (const auto waiting = waiting_.find(pointer_); waiting != waiting_.end()) {
            // Step would let these channels rejoin before the next instruction, but that one
            // doesn't run. Joining them here shows a caller the mask as it stands at the offset.
            mask_ |= waiting->second;
            waiting_.erase(waiting);
        }
}

const Instruction& NativeThread::At(int64_t offset)
{
    // Each offset is decoded once, when execution first gets there, so the rounds of a loop share
    // the result.
    const auto found = decoded_.find(offset);
    if (found != decoded_.end())
        return found->second;
    // The offset is signed so that a jump to before the start is caught as negative and doesn't
    // wrap to a large number.
    if (offset < 0 || offset >= static_cast<int64_t>(code_.size()))
        Undefined("execution left the code at " + std::to_string(offset));
    return decoded_.emplace(offset, Decode(code_, static_cast<uint32_t>(offset), family_, halfSpacing == 2))
        .first->second;
}

void NativeThread::Note(const Instruction& instruction, const std::string& text)
{
    const std::string line = std::to_string(instruction.offset) + ": " + text;
    // A loop meets the same instruction many times, but its line is kept once. The offset in front
    // keeps equal findings at different places apart.
    if (std::find(notes.begin(), notes.end(), line) == notes.end())
        notes.push_back(line);
}

void NativeThread::Step()
{
    // Ends loops that would never finish. The count goes up first, so exactly stepLimit
    // instructions may run.
    if (++steps_ > stepLimit)
        Undefined("step limit reached at " + std::to_string(pointer_));
    // Time is counted in steps, not read from a clock, so the same path through the code always
    // measures the same.
    SetArchitecture(kTimeRegister, 0, steps_);
    SetArchitecture(kTimeRegister, 3, 3 * steps_);
    const Instruction& instruction = At(pointer_);
    if (const auto waiting = waiting_.find(pointer_); waiting != waiting_.end()) {
        CheckJoin(instruction);
        // The channels come back before the instruction executes, so it already runs for them. The
        // entry is erased, or a later round of a loop would switch them on again.
        mask_ |= waiting->second;
        waiting_.erase(waiting);
    }
    // Called behind the join and before execution: it sees the mask the instruction will run with,
    // and registers without its results.
    if (trace)
        trace(*this, instruction);
    try {
        Execute(instruction);
    } catch (const ExecutionError& error) {
        Undefined("at " + std::to_string(instruction.offset) + ": " + error.what() + " [" +
                  Text(instruction) + "]");
    }
}

void NativeThread::Execute(const Instruction& instruction)
{
    constexpr unsigned kNothing = 126;
    BeginWrite(instruction);
    std::optional<int64_t> target;
    // Flow control has settled pointer_ by itself when this is true, so the way to the next
    // instruction below is skipped.
    if (Flow(instruction))
        return EndWrite(instruction);
    // Code that runs without channels would change what channels elsewhere rely on. Marks may: a thread
    // passes them all the same.
    if (!mask_ && passesBy_ && instruction.noMask && instruction.opcode != kNothing && !IsMark(instruction))
        Undefined("no channel is here, and nothing stops the instruction");
    if (instruction.IsSend())
        Send(instruction);
    else if (instruction.opcode != kNothing)
        target = Compute(instruction);
    EndWrite(instruction);
    // Compute may name an offset to go on at; without one, execution falls through to the next
    // instruction.
    pointer_ = target.value_or(instruction.Next());
}

// A register is taken until what writes it is done. One mark keeps it so behind the write, the other lets a
// write begin although it is taken.
enum DependencyMark
{
    // These are bits, so an instruction in the middle of a chain can carry both: BeginWrite frees
    // its registers and EndWrite takes them again for the next one.
    kFirstOfPair = 1,
    kSecondOfPair = 2,
};

// The first written register, and the one behind the last.
std::pair<unsigned, unsigned> RegistersWritten(const Instruction& instruction)
{
    const Destination& destination = instruction.destination.value();
    // Some execution sizes count 32-bit units.
    const bool countsHalves =
        instruction.family == Family::A || instruction.form != Instruction::Form::Align1;
    // There an execution size of 8 with 64-bit values means four of them. Counting 4 bytes a unit
    // gives 8 * 4 = 32 bytes, one register, where 8 would give two.
    const unsigned size = countsHalves ? std::min(SizeOf(destination.type), 4u) : SizeOf(destination.type);
    const unsigned last = (instruction.executionSize - 1) * destination.horizontalStride;
    const unsigned end = destination.byte + (last + 1) * size;
    // Rounds up to whole registers: 8 lanes of 4 bytes from byte 16 end at byte 48, and (48 + 31)
    // / 32 = 2 registers are touched.
    return {destination.reg, destination.reg + (end + 31) / 32};
}

void NativeThread::BeginWrite(const Instruction& instruction)
{
    if (!(instruction.dependency & kSecondOfPair))
        return;
    const auto [first, end] = RegistersWritten(instruction);
    for (unsigned reg = first; reg < end; ++reg) {
        // Skipping the wait is only right where a first of the pair has kept the register taken,
        // so each register of the write has to be held.
        if (!taken_.test(reg))
            Undefined("it doesn't wait for its register, which an earlier message may still write");
        taken_.reset(reg);
    }
}

void NativeThread::EndWrite(const Instruction& instruction)
{
    if (!(instruction.dependency & kFirstOfPair))
        return;
    const auto [first, end] = RegistersWritten(instruction);
    // They stay taken until a write with the second mark comes; an Await in between throws.
    for (unsigned reg = first; reg < end; ++reg)
        taken_.set(reg);
}

void NativeThread::Await(int64_t reg)
{
    // A real thread would hang here, since only a later instruction could free the register.
    if (taken_.test(reg))
        Undefined("it waits forever for r" + std::to_string(reg) + ", which nothing sets free");
    // Runs backwards, so erasing an entry doesn't move those still to be looked at. One register
    // is enough to bring in the whole answer: with registers 10 and 11 in it, the range is 10 to
    // 12 and waiting for either calls arrives once.
    for (size_t i = answers_.size(); i-- > 0;)
        if (answers_[i].first <= reg && reg < answers_[i].end) {
            answers_[i].arrives();
            answers_.erase(answers_.begin() + static_cast<ptrdiff_t>(i));
        }
}

// Channels may only come back where flow control stands or has just stood.
void NativeThread::CheckJoin(const Instruction& instruction)
{
    const auto isFlow = [](unsigned opcode) { return opcode >= 32 && opcode <= 48; };
    // These opcodes may take channels back themselves, and nothing stands before offset 0, so
    // neither needs a look at the instruction before.
    if (instruction.opcode == 37 || instruction.opcode == 39 || instruction.opcode == 42 ||
        instruction.opcode == 47 || !instruction.offset)
        return;
    // The instruction before is 16 bytes long, or 8 if compact, and its start isn't known. Both
    // are tried, and the decoded size has to match the distance, or the bytes were only part of
    // another instruction. A DecodeError just rules that start out.
    for (uint32_t back : {16u, 8u}) {
        if (back > instruction.offset)
            continue;
        try {
            const Instruction before = Decode(code_, instruction.offset - back, family_, halfSpacing == 2);
            if (before.size == back &&
                (isFlow(before.opcode) ||
                 (before.opcode == 64 && before.destination->file == File::Architecture)))
                return;
        } catch (const DecodeError&) {
        }
    }
    Note(instruction, std::string("channels rejoin at a plain ") + instruction.name);
}

uint32_t NativeThread::PassedChannels(const Instruction& instruction) const
{
    // The shift is done in 64 bits because 32 lanes would push the one out of a 32-bit value.
    // Eight lanes from channel 8 give 0xFF00.
    const uint32_t everything =
        static_cast<uint32_t>(((uint64_t{1} << instruction.executionSize) - 1) << instruction.firstChannel);
    const unsigned mode = instruction.predicate;
    if (!mode)
        return everything;
    const uint32_t value = Flag(instruction.flag >> 1) >> 16 * (instruction.flag & 1);
    const unsigned channels =
        instruction.destination ? LayoutOf(instruction).lanes : instruction.executionSize;
    // The upper half has just 16 bits and nothing behind them: 16 lanes from channel 8 would need
    // 24. In the lower half, lanes may run on into the upper one.
    if ((instruction.flag & 1) && instruction.firstChannel + channels > 16)
        Undefined("predicate beyond the end of its flag register");
    const bool align1 = instruction.form == Instruction::Form::Align1;
    uint32_t passed = 0;
    // Judges each aligned group as a whole and passes all its lanes or none. With groups of 8 and
    // the value 0xF0FF, "any" passes 0xFFFF but "all" only 0x00FF, as 0xF0 isn't complete.
    const auto byGroup = [&](unsigned group, auto&& holds) {
        const uint32_t ones = static_cast<uint32_t>((uint64_t{1} << group) - 1);
        for (unsigned base = 0; base < 32; base += group)
            if (holds(value >> base & ones, ones))
                passed |= ones << base;
    };
    if (mode == 1)
        passed = value;
    else if (align1 && mode >= 8 && mode <= 13)
        byGroup(8u << (mode - 8) / 2,
                [&](uint32_t part, uint32_t ones) { return mode & 1 ? part == ones : part != 0; });
    else if (!align1 && mode >= 2 && mode <= 5)
        byGroup(4, [&](uint32_t part, uint32_t) { return part >> (mode - 2) & 1; });
    else if (!align1 && mode == 6)
        byGroup(4, [](uint32_t part, uint32_t) { return part != 0; });
    else
        Undefined("predicate control " + std::to_string(mode) + " in this form");
    // Inversion comes after the grouping, so an inverted "any" passes the groups without a single
    // bit. The last mask removes lanes the instruction doesn't have.
    return (instruction.predicateInverse ? ~passed : passed) & everything;
}

uint32_t NativeThread::ActiveChannels(const Instruction& instruction) const
{
    const uint32_t channels =
        static_cast<uint32_t>(((uint64_t{1} << instruction.executionSize) - 1) << instruction.firstChannel);
    // Without the mask, even channels that flow control has switched off take part.
    return instruction.noMask ? channels : channels & mask_;
}

void NativeThread::Send(const Instruction& instruction)
{
    const uint32_t active = ActiveChannels(instruction) & PassedChannels(instruction);
    const auto fromAddress = [&](unsigned byte) {
        uint32_t value;
        std::memcpy(&value, address_.data() + byte, 4);
        return value;
    };
    const bool split = instruction.form == Instruction::Form::SplitSend;
    if (!instruction.descriptor && !split &&
        (instruction.sources[1].file != File::Architecture ||
         (instruction.sources[1].reg & 0xF0) != kAddressRegister))
        Undefined("the descriptor of a send comes from the address register only");
    // A split send has its second payload in sources[1], so a descriptor from the address register
    // is read at its start.
    const uint32_t descriptor = instruction.descriptor ? *instruction.descriptor
                                                       : fromAddress(split ? 0 : instruction.sources[1].byte);
    const Source& first = instruction.sources[0];
    if (first.file != File::General || first.indirect || first.byte)
        Undefined("payload of a send is not a whole general register");
    // Four bits hold the number of payload registers: 0x0A000000 gives 5.
    const unsigned length = descriptor >> 25 & 15;
    if (!length)
        Undefined("send without payload");
    std::vector<unsigned> numbers;
    for (unsigned i = 0; i < length; ++i)
        numbers.push_back(first.reg + i);
    // The second part follows the first without a gap, so a target sees one payload even if the
    // registers lie apart.
    for (unsigned i = 0; i < instruction.extendedLength; ++i)
        numbers.push_back(instruction.sources[1].reg + i);
    Message message{instruction.function,
                    descriptor,
                    instruction.extendedDescriptor ? *instruction.extendedDescriptor : fromAddress(0),
                    {},
                    {},
                    active >> instruction.firstChannel,
                    instruction.executionSize,
                    instruction.firstChannel,
                    family_,
                    instruction.endOfThread || descriptor >> 31,
                    instruction.offset,
                    instruction.destination->reg,
                    instruction.AwaitsEarlierThreads(),
                    number_};
    // Where lanes are switched off, nobody needs their part of the payload.
    const bool isWhole = std::popcount(message.lanes) >= static_cast<int>(instruction.executionSize);
    for (unsigned number : numbers) {
        if (number > 127)
            Undefined("payload outside the general registers");
        // An earlier answer may still be due for this register, so it has to arrive before the
        // bytes are copied.
        Await(number);
        uint32_t& defined = message.defined.emplace_back();
        for (unsigned byte = 0; byte < 32; ++byte)
            defined |= uint32_t{defined_[32 * number + byte]} << byte;
        // Only worth a note: the target may never look at the register. If it asks through Dword,
        // the missing bytes throw there.
        if (defined == 0 && isWhole)
            Note(instruction, "sends r" + std::to_string(number) + ", which nothing has written");
        std::copy_n(registers_.begin() + 32 * number, 32, message.payload.emplace_back().begin());
    }
    constexpr unsigned kThreadEnd = 7;
    // Without a handler a thread can still end. A handler that is set gets this message too and
    // has to answer it, as ThreadEnd does.
    const std::optional<Response> response = target_                        ? target_(message)
                                             : message.target == kThreadEnd ? std::optional(Response{})
                                                                            : std::nullopt;
    if (!response)
        Undefined("nobody serves message target " + std::to_string(message.target));
    if (response->size() != message.ResponseLength())
        Undefined("target " + std::to_string(message.target) + " answered " +
                  std::to_string(response->size()) + " registers, the descriptor expects " +
                  std::to_string(message.ResponseLength()));
    if (!response->empty() &&
        (instruction.destination->file != File::General || instruction.destination->indirect))
        Undefined("response of a send does not go to general registers");
    // Counts on across all registers of the response, so byte 40 is byte 8 of the second. Bytes
    // the target didn't mark keep what the register held.
    int byte = 0;
    for (const ResponseRegister& reg : *response)
        for (unsigned i = 0; i < 32; ++i, ++byte)
            if (reg.written >> i & 1)
                StoreBits({File::General, instruction.destination->reg, byte}, 1, reg.bytes[i], instruction);
    // The range is kept until Await meets one of its registers; the end is one behind the last.
    if (response->arrives) {
        const unsigned first = instruction.destination->reg;
        answers_.push_back({first, first + static_cast<unsigned>(response->size()), response->arrives});
    }
    // Answers may be on their way still: threads give their inputs back by reads, and end.
    if (message.endOfThread) {
        ended_ = true;
        if (!waiting_.empty())
            Note(instruction, "the thread ends while channels wait");
    }
}

} // namespace OXA::TestTools
