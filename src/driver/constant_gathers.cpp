/*
 * Turns the table of pushed constants into a list of 16-bit entries that name a buffer, a row and
 * some of its channels. GatherConstants allocates the list in the output record and passes the
 * registers in order to a GatherList, which opens a new entry where a run of channels can't join
 * the current one. A constant that no entry can name only sets a flag, so the verdict comes after
 * the last register.
 */
#include "driver/constant_gathers.h"

#include "driver/output_record.h"
#include "il/gather_list.h"
#include "il/pushed_constants.h"

#include <bit>

namespace OXA {
namespace {

constexpr uint32_t kAllChannels = (1 << kChannelCount) - 1;

// From channel 1 on, two channels give 0b110; what would pass the last channel is cut off.
uint32_t ChannelRun(uint32_t first, uint32_t count) { return ((1u << count) - 1) << first & kAllChannels; }

// Fills entries one after the other. An entry delivers channels of one row; what it names packs together.
class GatherList
{
public:
    GatherList(uint16_t* entries, bool hasLongBuffer) : entries_(entries), hasLongBuffer_(hasLongBuffer) {}

    void AddRegister(const SPushedRegister& reg)
    {
        if (!reg.isUsed || reg.run[0] == 0) {
            // A gap still delivers four channels, or the registers behind it would move forward.
            // The place of the first entry serves, as nobody reads the values.
            Add(entries_[0] & kPlace, kAllChannels);
            ++count_;
            return;
        }
        uint32_t channel = 0;
        do {
            const SBufferComponent& source = reg.source[channel];
            const uint32_t place = PlaceOf(source);
            // Channels leave an entry in ascending order, so a run joins only above those already
            // named: x then z of a row share an entry, z then x take two.
            if (channel != 0 && (place != (Last() & kPlace) || source.component < ChannelEnd()))
                ++count_;
            Add(place, ChannelRun(source.component, reg.run[channel]));
            channel += reg.run[channel];
        } while (channel < kChannelCount && reg.run[channel] != 0);
        if (channel < kChannelCount)
            Pad(channel);
        ++count_;
    }

    // It names every constant.
    bool IsSound() const { return isSound_; }
    uint32_t Count() const { return count_; }
    uint32_t Channels() const { return channels_; }
    uint16_t Buffers() const { return buffers_; }

private:
    static constexpr uint32_t kPlace = 0xFF0F; // buffer and row
    static constexpr uint32_t kChannelShift = 4;

    uint16_t& Last() { return entries_[count_]; }
    uint32_t ChannelEnd() { return std::bit_width(Last() >> kChannelShift & kAllChannels); }

    uint32_t PlaceOf(const SBufferComponent& source)
    {
        uint32_t buffer = source.buffer, row = source.row;
        // With 256 rows a buffer, row 300 of buffer 0 becomes row 44 of buffer 1.
        if (hasLongBuffer_) {
            buffer += row / kGatheredRows;
            row %= kGatheredRows;
        }
        if (buffer >= kGatheredBuffers || row >= kGatheredRows) {
            isSound_ = false;
            return 0;
        }
        buffers_ |= hasLongBuffer_ ? 1 : static_cast<uint16_t>(1u << buffer);
        return buffer | row << 8;
    }

    void Add(uint32_t place, uint32_t channels)
    {
        // Channels are ORed in, so a fresh entry has to start as zero.
        Last() = static_cast<uint16_t>((Last() & ~kPlace) | place | channels << kChannelShift);
        channels_ += std::popcount(channels);
    }

    // Every register receives four channels.
    void Pad(uint32_t channel)
    {
        const uint32_t place = Last() & kPlace;
        const uint32_t missing = kChannelCount - channel;
        // A single channel from x leaves the other three free in its entry. One from z blocks
        // them, and a second entry delivers x, y and z as filler.
        if (channel >= ChannelEnd()) {
            Add(place, ChannelRun(channel, missing));
            return;
        }
        ++count_;
        Add(place, ChannelRun(0, missing));
    }

    uint16_t* entries_;
    bool hasLongBuffer_;
    bool isSound_ = true;
    uint32_t count_ = 0;
    uint32_t channels_ = 0;
    uint16_t buffers_ = 0;
};

} // namespace

ErrorCode GatherConstants(const CPushedConstantTable& constants, bool hasLongBuffer,
                          SCompilerOutputCommon& output)
{
    const Array<SPushedRegister>& registers = constants.Registers();
    uint32_t first = 0;
    while (first < registers.Size() && !registers[first].isUsed)
        ++first;
    if (first == registers.Size())
        return ErrorCode::Success;

    // Four entries a register suffice, as an entry carries at least one of its four channels. An
    // odd count therefore leaves room to round up.
    output.gathers = static_cast<uint16_t*>(
        AllocateOutputBlock(registers.Size() * kChannelCount * sizeof(uint16_t), kTableAlignment));
    if (!output.gathers)
        return ErrorCode::OutOfMemory;
    GatherList list(output.gathers, hasLongBuffer);
    for (uint32_t reg = first; reg < registers.Size(); ++reg)
        list.AddRegister(registers[reg]);
    if (!list.IsSound())
        return Refused();

    constexpr uint32_t kChannelsPerRegister = 8;
    // Five entries count as six, and twelve channels take two registers.
    output.gatherCount = (list.Count() + 1) & ~1u;
    output.gatheredBuffers = list.Buffers();
    output.gatheredRegisters = (list.Channels() + kChannelsPerRegister - 1) / kChannelsPerRegister;
    return ErrorCode::Success;
}

} // namespace OXA
