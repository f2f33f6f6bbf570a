// What vertices of random programs have beside their values: some outputs are read by the hardware, and some
// are never written.
#pragma once

#include "frontend/random_shaders.h"

namespace OXA::TestTools::RandomShaders {

// Of a program whose second output has integers.
class VertexUse
{
public:
    // Without a seed no system values are chosen, and the program clears its outputs itself.
    VertexUse() = default;
    // The same seed gives the same choices each time. In one case of three no output gets a system
    // value, whatever `indexesOutputs` says.
    VertexUse(uint32_t seed, bool indexesOutputs) : indexes_(indexesOutputs)
    {
        std::mt19937 random(~seed);
        const auto below = [&](uint32_t count) { return static_cast<uint32_t>(random() >> 4) % count; };
        clears_ = below(3) != 0;
        if (below(3) == 0)
            return;
        // Only registers 0 and 2 are visited below, so 1 leaves the vertex without a position.
        const uint32_t position = below(3); // 1: none
        // The register of the position takes kind 0 in all four channels without a draw. Elsewhere
        // a draw of 1 or 2 makes a distance, 3 and 4 nothing, and 0 a stray position that is
        // erased below.
        for (const uint32_t reg : {0u, 2u})
            for (uint32_t channel = 0; channel < 4; ++channel)
                if (const uint32_t kind = position == reg ? 0 : below(5); kind < 3)
                    values_.push_back({reg, channel, kPosition + kind});
        // Kind 0 can take x or y of output 1 and kind 1 can take z or w, so the two never share a
        // channel. A draw of 2 or 3 leaves the index out.
        for (const uint32_t kind : {0u, 1u})
            if (const uint32_t channel = below(4); channel < 2)
                values_.push_back({1, 2 * kind + channel, kTargetIndex + kind});
        std::erase_if(values_, [&](const Value& value) {
            return value.systemValue == kPosition && value.reg != position;
        });
    }

    void Declare(BytecodeProgram& code) const
    {
        // Channels without a system value gather under key 0. With the target index in y and the
        // viewport index in z, output 1 gets three declarations, with masks 9, 2 and 4.
        for (uint32_t reg = 0; reg < kRandomOutputs; ++reg) {
            std::map<uint32_t, uint32_t> masks; // by system value
            for (uint32_t channel = 0; channel < 4; ++channel)
                masks[SystemValueOf(reg, channel)] |= 1 << channel;
            for (const auto& [systemValue, mask] : masks)
                systemValue
                    ? code.Add(Opcode::DclOutputSiv, {Masked(Output, reg, mask)}, {.words = {systemValue}})
                    : code.Add(Opcode::DclOutput, {Masked(Output, reg, mask)});
        }
        if (indexes_)
            DeclareOutputRange(code, 0, kRandomOutputs);
    }
    void Begin(BytecodeProgram& code, LanesState& state) const
    {
        // Either the program writes all outputs first, or the expected state is marked as
        // unwritten; `Compare` relies on that marker.
        if (clears_)
            return ClearOutputs(code, 0, kRandomOutputs);
        for (LaneState& lane : state.lanes)
            for (Dwords& output : lane.outputs)
                output.fill(kUnwritten);
    }

    // `rows` are those of the vertex, the header first.
    template <class Rows>
    void Compare(const Rows& rows, const std::array<Dwords, kRandomOutputs>& outputs, uint32_t lane,
                 std::ostream& fault, bool hasPosition = true) const
    {
        // Row 0 has the target index in y and the viewport index in z, row 1 the position, rows 2
        // and 3 the distances. Two registers give eight distances at most, which just fit.
        std::array<Dwords, 4> header = {};
        uint32_t distances = 0;
        for (const Value& value : values_) {
            const uint32_t is = outputs[value.reg][value.channel];
            if (value.systemValue == kPosition)
                header[1][value.channel] = is;
            else if (value.systemValue == kTargetIndex)
                header[0][1] = is == kUnwritten ? is : ToTarget(is);
            else if (value.systemValue == kViewportIndex)
                header[0][2] = is;
            else
                header[2 + distances / 4][distances % 4] = is, ++distances;
        }
        // Rows are taken strictly in turn, so a header row that is left out moves all later ones.
        // Output 0 is in row 2 after a position alone, and in row 4 if there are distances too.
        uint32_t at = 0;
        const auto compare = [&](const Dwords& wanted, uint32_t output) {
            RandomShaders::Compare(std::bit_cast<Dwords>(rows.at(at++)), wanted, output, lane, fault);
        };
        // Faults in the header are reported as outputs from 100 on, apart from the real ones.
        constexpr uint32_t kHeader = 100;
        for (uint32_t i = hasPosition ? 0 : 2; i < (distances ? 4 : 2); ++i)
            compare(header[i], kHeader + i);
        for (uint32_t i = 0; i < kRandomOutputs; ++i)
            compare(outputs[i], i);
    }

private:
    // Distances have the numbers between the position and these.
    static constexpr uint32_t kTargetIndex = 4, kViewportIndex = 5;
    struct Value
    {
        uint32_t reg, channel, systemValue;
    };

    // Gives 0 for a channel without a system value, which `Declare` takes as a plain output.
    uint32_t SystemValueOf(uint32_t reg, uint32_t channel) const
    {
        const auto found = std::ranges::find_if(
            values_, [&](const Value& value) { return value.reg == reg && value.channel == channel; });
        return found == values_.end() ? 0 : found->systemValue;
    }
    static uint32_t ToTarget(uint32_t bits)
    {
        // The bits count as signed: 0xFFFFFFFF becomes 0, and 5000 becomes 2047.
        constexpr int32_t kMost = 2047;
        return static_cast<uint32_t>(std::clamp(static_cast<int32_t>(bits), 0, kMost));
    }

    bool clears_ = true, indexes_ = false;
    std::vector<Value> values_; // distances in their order
};

} // namespace OXA::TestTools::RandomShaders
