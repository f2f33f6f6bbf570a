// Inputs and outputs that a bytecode program has declared so far.
//
// Programs declare a register in pieces: some channels at a time, each time with another meaning. The shader
// object wants to hear of a register once for each meaning, so the pieces are collected until the first
// instruction that follows them.
#pragma once

#include "declaration_codes.h"
#include "support/status.h"

#include <bit>
#include <utility>

namespace OXA {

class PendingRegisters
{
public:
    static constexpr uint32_t kRegisters = 32;

    // Channels of a register that mean the same.
    struct Group
    {
        SHADER_USAGE usage = SHADER_USAGE::None;
        SHADER_MASK channels = SHADER_MASK::None;
        SHADER_INTERPOLATION_MODE interpolation = SHADER_INTERPOLATION_MODE::None;
    };

    // Fails for registers that no program has.
    ErrorCode Add(uint32_t reg, const Group& group)
    {
        if (reg >= kRegisters)
            return Refused();
        Entry& entry = entries_[reg];
        for (uint32_t channel = 0; channel < kChannelCount; ++channel)
            if (Contains(group.channels, static_cast<SHADER_CHANNEL>(channel)))
                entry.usages[channel] = group.usage;
        entry.channels = entry.channels | group.channels;
        entry.interpolation = group.interpolation;
        pending_ |= group.channels == SHADER_MASK::None ? 0 : 1u << reg;
        return ErrorCode::Success;
    }

    // The same for channels that have no meaning yet.
    ErrorCode AddMissing(uint32_t reg, Group group)
    {
        if (reg < kRegisters)
            group.channels = static_cast<SHADER_MASK>(static_cast<uint32_t>(group.channels) &
                                                      ~static_cast<uint32_t>(entries_[reg].channels));
        return Add(reg, group);
    }

    // Hands over all groups, and is empty then.
    template <class Declare>
    void Flush(const Declare& declare)
    {
        for (; pending_ != 0; pending_ &= pending_ - 1) {
            const auto reg = static_cast<uint32_t>(std::countr_zero(pending_));
            const Entry entry = std::exchange(entries_[reg], {});
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                if (const Group group = GroupFrom(entry, channel); group.channels != SHADER_MASK::None)
                    declare(reg, group);
        }
    }

private:
    struct Entry
    {
        SHADER_MASK channels = SHADER_MASK::None;
        SHADER_USAGE usages[kChannelCount] = {};
        SHADER_INTERPOLATION_MODE interpolation = SHADER_INTERPOLATION_MODE::None;
    };

    // Empty unless the channel is the first one with its usage.
    static Group GroupFrom(const Entry& entry, uint32_t first)
    {
        Group group = {entry.usages[first], SHADER_MASK::None, entry.interpolation};
        for (uint32_t channel = 0; channel < kChannelCount; ++channel) {
            const auto code = static_cast<SHADER_CHANNEL>(channel);
            if (!Contains(entry.channels, code) || entry.usages[channel] != group.usage)
                continue;
            if (channel < first)
                return {};
            group.channels = group.channels | MaskOf(code);
        }
        return Contains(entry.channels, static_cast<SHADER_CHANNEL>(first)) ? group : Group{};
    }

    Entry entries_[kRegisters];
    uint32_t pending_ = 0;
};

} // namespace OXA
