/*
 * Makes the instructions with which a measured thread writes its counters, and tells how many
 * registers that takes. The mode picks a layout, which turns a counter's number into a register
 * and element of the record. Each instruction goes through the emitter's shared encoder: Start,
 * the sources, then Finish, which stores a copy.
 */
#include "native/counter_code.h"

#include <bit>

namespace OXA {

uint32_t CountRecordRegisters(const SShaderProfilingInfo& info)
{
    // Indexed by the mode's number, so the entries must follow the order of ProfilingMode.
    constexpr uint8_t kOfMode[] = {0, 1, 2, 2, 3, 3, 0, 0, 1};
    return info.IsActive() ? kOfMode[static_cast<uint32_t>(info.mode)] : 0;
}

uint32_t CountReservedRegisters(const SShaderProfilingInfo& info)
{
    return info.IsActive() ? CountRecordRegisters(info) + kRecordMessageRegisters : 0;
}

const SCounterLayout& CounterLayoutOf(ProfilingMode mode)
{
    // Header and counters fill whole registers: 6 + 26 = 2 * 16 here, 4 + 20 = 3 * 8 below.
    static constexpr SCounterLayout kPlain{NativeType::U16, 26, 6, 16, {2, 12, 14}};
    static constexpr SCounterLayout kAccumulated{NativeType::U32, 20, 4, 8, {1, 6, 7}};
    return mode >= ProfilingMode::Accumulated ? kAccumulated : kPlain;
}

std::span<const SNativeInstruction> CCounterCode::Make(uint32_t counter, CounterKind kind, uint32_t header)
{
    count_ = 0;
    // Plain counter 12 lies in register (12 + 6) / 16 = 1 at element 2.
    const SCounterLayout::Slot slot = layout_.SlotOf(counter);
    const Place result{RegisterFile::General, record_[slot.reg], slot.element};
    switch (kind) {
    case CounterKind::Time:
    case CounterKind::UpperTime:
        ReadTime(result, kind == CounterKind::UpperTime);
        break;
    case CounterKind::GroupX:
    case CounterKind::GroupY:
    case CounterKind::GroupZ: {
        // Needs GroupY and GroupZ to be 2 and 4 times GroupX: 1, 2, 4 give 0, 1, 2.
        const uint32_t direction =
            std::countr_zero(static_cast<uint32_t>(kind) / static_cast<uint32_t>(CounterKind::GroupX));
        Copy(result, {RegisterFile::General, header, layout_.groupElements[direction]});
        break;
    }
    case CounterKind::Passage: {
        const bool isShort = layout_.type == NativeType::U16;
        // An immediate of 16 bits stands in both halves of the 32.
        Start(NativeOpcode::Move, result)
            .SetSourceImmediate(0, isShort ? 0x10001 : 1, isShort ? ImmediateType::U16 : ImmediateType::U32);
        Finish();
        break;
    }
    case CounterKind::ChannelMask:
        break;
    }
    return {instructions_, count_};
}

void CCounterCode::ReadTime(const Place& result, bool isUpper)
{
    if (layout_.type == NativeType::U16)
        return Copy(result, {RegisterFile::Architecture, time_, isUpper ? 6u : 0u});
    // The record's header holds the time from which to count.
    const Place time{RegisterFile::Architecture, time_, isUpper ? 3u : 0u};
    const Place since{RegisterFile::General, record_[0], isUpper ? 3u : 1u};
    // The header's element briefly holds the difference: from 100, time 130 and result 40 it
    // becomes 30, the result 70, and the new start 130.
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

void CCounterCode::Copy(const Place& to, const Place& from)
{
    Start(NativeOpcode::Move, to);
    Read(0, from);
    Finish();
}

CNativeEncoder& CCounterCode::Start(NativeOpcode opcode, const Place& result)
{
    // Clears what the previous instruction left in the encoder.
    encoder_.ResetToNop();
    encoder_.SetOpcode(opcode);
    encoder_.SetExecSize(1);
    encoder_.SetMaskControl(MaskControl::AllChannels);
    encoder_.SetDestination(result.file, result.reg, result.element, layout_.type);
    return encoder_;
}

void CCounterCode::Read(uint32_t source, const Place& place)
{
    encoder_.SetSourceOperand(source, place.file, place.reg, place.element, layout_.type);
}

} // namespace OXA
