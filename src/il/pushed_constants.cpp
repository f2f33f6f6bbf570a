#include "il/pushed_constants.h"

namespace OXA {

ErrorCode CPushedConstantTable::AddEntry(const SBufferComponent& first, uint32_t reg, uint32_t firstChannel,
                                         uint32_t count)
{
    if (reg >= kRegisters || firstChannel > kChannelCount || count > kChannelCount - firstChannel)
        return Refused();
    if (reg >= registers_.Size() && !Ok(registers_.Resize(reg + 1)))
        return ErrorCode::OutOfMemory;

    SPushedRegister& entry = registers_[reg];
    entry.isUsed = true;
    for (uint32_t i = 0; i < count; ++i) {
        SBufferComponent& source = entry.source[firstChannel + i];
        source = first;
        source.component += i;
        entry.run[firstChannel + i] = count - i;
    }
    // What was there before may now continue into the new channels, and they into what follows.
    for (uint32_t channel = kChannelCount - 1; channel > 0; --channel)
        if (entry.run[channel - 1] && entry.run[channel] &&
            entry.source[channel - 1].IsFollowedBy(entry.source[channel]))
            entry.run[channel - 1] = entry.run[channel] + 1;
    return ErrorCode::Success;
}

bool CPushedConstantTable::Find(const SBufferComponent& element, SShaderSwizzle swizzle, uint32_t& reg,
                                SShaderSwizzle& place) const
{
    constexpr uint32_t kNowhere = 0xFFFFFFFF;
    uint32_t registers[kChannelCount];
    uint32_t channels[kChannelCount];
    for (uint32_t i = 0; i < kChannelCount; ++i) {
        SBufferComponent wanted = element;
        wanted.component = swizzle[i];
        registers[i] = kNowhere;
        for (uint32_t r = 0; r < registers_.Size(); ++r)
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                if (registers_[r].run[channel] && registers_[r].source[channel] == wanted) {
                    registers[i] = r;
                    channels[i] = channel;
                }
        if (registers[i] == kNowhere || registers[i] != registers[0])
            return false;
    }
    reg = registers[0];
    place = SShaderSwizzle::Of(channels[0], channels[1], channels[2], channels[3]);
    return true;
}

} // namespace OXA
