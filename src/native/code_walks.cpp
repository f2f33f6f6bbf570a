#include "native/code_walks.h"

#include <algorithm>
#include <array>
#include <optional>

namespace OXA {

namespace {

bool IsOfClass(RegisterFile file, uint32_t reg, ArchitectureRegister kind)
{
    return file == RegisterFile::Architecture && ClassOf(reg) == kind;
}

// --- Pending writes

// One slot for each 16-bit flag register and one for the address register.
constexpr uint32_t kFlagSlots = 4;
constexpr uint32_t kAddressSlot = kFlagSlots;
using SlotMask = uint32_t;

SlotMask SlotOfFlagField(const CNativeDecoder& instruction) { return 1u << instruction.GetFlagRegister(); }

// An operand that names a flag register covers one half of it or both.
SlotMask SlotsOfFlagOperand(uint32_t reg, uint32_t byteOffset, uint32_t elementSize)
{
    const uint32_t first = (reg & 1) * 2;
    return elementSize > 2 ? 3u << first : 1u << (first + (byteOffset >> 1 & 1));
}

SlotMask FlagsRead(const CNativeDecoder& instruction)
{
    SlotMask slots = 0;
    if (instruction.GetPredicateControl() != PredicateControl::None)
        slots |= SlotOfFlagField(instruction);
    const uint32_t reg = instruction.GetSrcRegNumber(0);
    if (IsOfClass(instruction.GetSrcRegFile(0), reg, ArchitectureRegister::Flag))
        slots |= SlotsOfFlagOperand(reg, instruction.GetSrcSubRegNumber(0), instruction.GetSrcElementSize(0));
    return slots;
}

bool ReadsAddress(const CNativeDecoder& instruction)
{
    return instruction.IsDstIndirect() || instruction.IsSrcIndirect(0) || instruction.IsSrcIndirect(1) ||
           IsOfClass(instruction.GetSrcRegFile(0), instruction.GetSrcRegNumber(0),
                     ArchitectureRegister::Address);
}

SlotMask SlotsWritten(const CNativeDecoder& instruction)
{
    const RegisterFile file = instruction.GetDstRegFile();
    const uint32_t reg = instruction.GetDstRegNumber();
    if (IsOfClass(file, reg, ArchitectureRegister::Flag))
        return SlotsOfFlagOperand(reg, instruction.GetDstSubRegNumber(), instruction.GetDstElementSize());
    // In messages and math functions the field means something else. With a general destination the
    // write is waited for through that.
    const bool hasCondition = instruction.Opcode() != NativeOpcode::Math && !instruction.IsAnySend() &&
                              instruction.GetCondModifier() != ConditionModifier::None;
    if (hasCondition && file != RegisterFile::General)
        return SlotOfFlagField(instruction);
    return IsOfClass(file, reg, ArchitectureRegister::Address) ? 1u << kAddressSlot : 0;
}

// --- Payload reuse

constexpr uint32_t kRegisters = 256; // what a register number can name

// A bit for each channel that a message is for. Where none of them is there, nothing is sent.
uint32_t ChannelsOf(const CNativeDecoder& send)
{
    constexpr uint32_t kQuarter = 8;
    if (send.GetMaskControl() == MaskControl::AllChannels)
        return ~0u;
    const auto channels = static_cast<uint32_t>((uint64_t{1} << send.GetChannels()) - 1);
    return channels << (kQuarter * send.GetQuarterControl() + (send.GetNibControl() ? kQuarter / 2 : 0));
}

struct Sender
{
    uint32_t send; // instruction
    uint32_t channels;
};

// The last send that read each register as payload, as long as nothing has written there. A mark leaves it to
// later messages to guard a payload, so that they have to read all of it again, in the same order, and to be
// sent whenever the marked one is.
class PayloadReaders
{
public:
    explicit PayloadReaders(std::span<SNativeInstruction> code) : code_(code) { readers_.fill(kNobody); }

    void Read(uint32_t reg, const Sender& sender, bool marksEarlier)
    {
        const auto [earlier, channels] = readers_[reg];
        if (earlier != kNone && earlier != sender.send) {
            if (marksEarlier && Target(earlier) == Target(sender.send) && (channels & ~sender.channels) == 0)
                NativeFields::kAccumulatorWrite.Write(code_[earlier], 1);
            else
                Unmark(earlier);
        }
        readers_[reg] = sender;
        hasReaders_ = true;
    }

    void Write(uint32_t reg)
    {
        if (readers_[reg].send != kNone)
            Unmark(readers_[reg].send);
    }

    // For a message whose length only the run time knows, and for what follows a block.
    void WriteAnything()
    {
        for (uint32_t reg = 0; reg < kRegisters && hasReaders_; ++reg)
            Write(reg);
        hasReaders_ = false;
    }

private:
    static constexpr uint32_t kNone = UINT32_MAX;
    static constexpr Sender kNobody = {kNone, 0};

    void Unmark(uint32_t send)
    {
        NativeFields::kAccumulatorWrite.Write(code_[send], 0);
        std::ranges::replace(readers_, send, kNobody, &Sender::send);
    }
    uint32_t Target(uint32_t send) const { return NativeFields::kFunction.Read(code_[send]); }

    std::span<SNativeInstruction> code_;
    std::array<Sender, kRegisters> readers_;
    bool hasReaders_ = false;
};

template <class Function>
void ForEachPayloadRegister(const CNativeDecoder& send, Function function)
{
    if (send.GetSrcRegFile(0) != RegisterFile::General)
        return;
    const uint32_t first = send.GetSrcRegNumber(0),
                   end = std::min(first + send.GetSrcRegCount(0), kRegisters);
    for (uint32_t reg = first; reg < end; ++reg)
        function(reg);
}

// A descriptor that the run time completes is an immediate, too, up to its last sum. Tells whether the
// message behind that ends the thread; none where the instruction writes no address.
std::optional<bool> AddressEndsThread(const CNativeDecoder& instruction, const SNativeInstruction& code)
{
    if (!IsOfClass(instruction.GetDstRegFile(), instruction.GetDstRegNumber(), ArchitectureRegister::Address))
        return std::nullopt;
    const bool isImmediate = instruction.GetSrcRegFile(0) == RegisterFile::Immediate ||
                             instruction.GetSrcRegFile(1) == RegisterFile::Immediate;
    return isImmediate && NativeFields::kImmediate.Read(code) >> 31 != 0;
}

bool HasIndirectDestination(std::span<const SNativeInstruction> code, CNativeDecoder& decoder)
{
    for (const SNativeInstruction& instruction : code) {
        decoder.Decode(instruction);
        if (decoder.IsDstIndirect())
            return true;
    }
    return false;
}

} // namespace

bool EndsThread(const CNativeDecoder& instruction)
{
    return instruction.IsAnySend() && instruction.GetDescriptor().value_or(0) >> 31;
}

void MarkPendingWritesBeforeEndOfThread(std::span<SNativeInstruction> code, CNativeDecoder& decoder)
{
    SNativeInstruction* pending[kFlagSlots + 1] = {};
    bool endsByAddress = false;
    const auto set = [&](SlotMask slots, SNativeInstruction* writer) {
        for (uint32_t slot = 0; slot <= kAddressSlot; ++slot)
            if (slots >> slot & 1)
                pending[slot] = writer;
    };
    for (SNativeInstruction& instruction : code) {
        decoder.Decode(instruction);
        // Three sources are general registers, and so is their result.
        if (decoder.IsThreeSource() && decoder.GetPredicateControl() == PredicateControl::None)
            continue;
        if (const SlotMask flags = FlagsRead(decoder))
            set(flags, nullptr);
        else if (ReadsAddress(decoder))
            set(1u << kAddressSlot, nullptr);
        if (decoder.IsDescriptorInRegister()) // predicated or not
            set(1u << kAddressSlot, nullptr);
        set(SlotsWritten(decoder), &instruction);
        endsByAddress = AddressEndsThread(decoder, instruction).value_or(endsByAddress);
        if (!EndsThread(decoder) && !(decoder.IsDescriptorInRegister() && endsByAddress))
            continue;
        for (SNativeInstruction* writer : pending)
            if (writer)
                NativeFields::kThreadControl.Write(*writer, static_cast<uint32_t>(ThreadControl::Switch));
    }
}

void MarkSendPayloadReuse(std::span<SNativeInstruction> code, std::span<const uint32_t> blockEnds,
                          bool skipsThreadEnd, CNativeDecoder& decoder)
{
    // Such a write could change any payload.
    if (HasIndirectDestination(code, decoder))
        return;
    PayloadReaders readers(code);
    uint32_t i = 0;
    for (const uint32_t blockEnd : blockEnds) {
        for (; i <= blockEnd && i < code.size(); ++i) {
            decoder.Decode(code[i]);
            if (decoder.IsBranch()) // functions write what they want, and their calls end no block
                readers.WriteAnything();
            if (decoder.IsAnySend()) {
                // Under a predicate, it may be that nothing is sent.
                const bool marksEarlier = !(skipsThreadEnd && EndsThread(decoder)) &&
                                          decoder.GetPredicateControl() == PredicateControl::None;
                const Sender sender = {i, ChannelsOf(decoder)};
                ForEachPayloadRegister(decoder,
                                       [&](uint32_t reg) { readers.Read(reg, sender, marksEarlier); });
                if (decoder.IsDescriptorInRegister()) {
                    readers.WriteAnything();
                    continue;
                }
            }
            if (decoder.GetDstRegFile() != RegisterFile::General)
                continue;
            const uint32_t first = decoder.GetDstRegNumber();
            const uint32_t end = std::min(first + decoder.GetDstRegCount(), kRegisters);
            for (uint32_t reg = first; reg < end; ++reg)
                readers.Write(reg);
        }
        readers.WriteAnything();
    }
}

} // namespace OXA
