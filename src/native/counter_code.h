// The counters of a measured thread: where they lie in its record, and the instructions that write them.
#pragma once

#include "native/emitter.h"
#include "profiling_info.h"

#include <span>

namespace OXA {

// A thread keeps its record in the last general registers, whichever program of its kernel runs. Those in
// front of them are for the messages that write it.
constexpr uint32_t kRecordMessageRegisters = 2;
uint32_t CountRecordRegisters(const SShaderProfilingInfo& info);
uint32_t CountReservedRegisters(const SShaderProfilingInfo& info); // both; 0 where nothing is measured

// Counters of 16 bits, or of 32 bits that add up. They fill the record from behind its header on.
struct SCounterLayout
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
// Of a mode that has counters.
const SCounterLayout& CounterLayoutOf(ProfilingMode mode);

class CCounterCode
{
public:
    // The numbers of the record's registers outlive this.
    CCounterCode(CNativeCodeEmitter& emitter, ProfilingMode mode, std::span<const uint32_t> record)
        : encoder_(emitter.Encoder(AccessMode::Align1)), layout_(CounterLayoutOf(mode)), record_(record),
          time_(emitter.ArchRegister(ArchitectureRegister::TimeCounter))
    {
    }

    // The instructions stay until the next call. The group's place comes from the thread's header.
    std::span<const SNativeInstruction> Make(uint32_t counter, CounterKind kind, uint32_t header);

private:
    struct Place
    {
        RegisterFile file;
        uint32_t reg;
        uint32_t element;
    };

    void ReadTime(const Place& result, bool isUpper);
    void Copy(const Place& to, const Place& from);
    CNativeEncoder& Start(NativeOpcode opcode, const Place& result);
    void Read(uint32_t source, const Place& place);
    void Finish() { instructions_[count_++] = encoder_.Instruction(); }

    CNativeEncoder& encoder_;
    const SCounterLayout& layout_;
    const std::span<const uint32_t> record_;
    const uint32_t time_;
    SNativeInstruction instructions_[3];
    uint32_t count_ = 0;
};

} // namespace OXA
