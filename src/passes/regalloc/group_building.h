// What the operands of a program ask of the places of its registers.
#pragma once

#include "ir/instruction.h"
#include "passes/regalloc/register_groups.h"

#include <optional>

namespace OXA {

class CIRProgram;

// Under which channels each register is written. Two values that are never alive in the same channel
// may share a register when both are written under the same ones. See Footprint.
class CRegisterFootprints
{
public:
    // Forgets what it knows, and has room for as many registers.
    ErrorCode Reset(uint32_t registers)
    {
        footprints_.Clear();
        return footprints_.Resize(registers);
    }
    void Record(const CIRInstruction& ir);

    bool Agree(uint32_t a, uint32_t b) const
    {
        const uint8_t footprint = footprints_.Get(a);
        return footprint > Footprint::kWhole && footprint < kCrossesChannels &&
               footprint == footprints_.Get(b);
    }
    // The group of eight channels that alone writes the register, 32 bits for each; no value for others.
    std::optional<uint32_t> QuarterOf(uint32_t reg) const
    {
        const uint32_t quarter = footprints_.Get(reg) - Footprint::kQuarter;
        return quarter < 4 ? std::optional(quarter) : std::nullopt;
    }
    // Whether two registers may become one: their footprints are the same, or one has none.
    bool CanJoin(uint32_t a, uint32_t b) const
    {
        const uint8_t footprint = FootprintOf(a), other = FootprintOf(b);
        return footprint == other || footprint == Footprint::kNone || other == Footprint::kNone;
    }
    void Join(uint32_t from, uint32_t into)
    {
        if (from >= footprints_.Size())
            return;
        const uint8_t known = FootprintOf(into) == Footprint::kNone ? FootprintOf(from) : FootprintOf(into);
        footprints_[into] = known | ((footprints_[from] | footprints_[into]) & kCrossesChannels);
    }

private:
    // A mark beside the footprint of registers that a message fills whatever channels run, and of those from
    // which channels read the values of others. These agree with no other.
    static constexpr uint8_t kCrossesChannels = 0x80;

    uint8_t FootprintOf(uint32_t reg) const { return footprints_.Get(reg) & ~kCrossesChannels; }

    Array<uint8_t> footprints_; // by register, with the mark
};

// Whether sources are read after the first result is written, so that none may lie in its register.
bool ReadsAfterWriting(const CIRInstruction& ir);
// Whether the instruction goes register by register: it writes one of the result right when it has read the
// matching ones of the sources for the last time. Single elements are read to the end. Most arithmetic does
// so, and needs no look at its native code.
bool WritesInStep(const CIRInstruction& ir);
// Whether a register of a destination may take the place of its tied source, as far as the instruction's
// operands tell; those of one class are one. Later instructions may still need the source.
bool MayTakeOver(const CIRInstruction& ir, const SIRTie& tie, uint32_t destination, uint32_t offset,
                 const UnionFind& classes);

struct SGroupRules
{
    bool alignsPairs = false; // what a vec4 instruction reads or writes as pairs
    bool hasHalfRegisters = false;
    bool alignsFlags = false; // a dispatch of 32 channels takes two flag registers at once
};

// Groups the registers of each operand, which lie side by side, and finds the payload that ends the thread
// (see lastMessage). Records the footprints on the way, unless they are null.
ErrorCode BuildRegisterGroups(const CIRProgram& program, const SGroupRules& rules, CRegisterGroupSet& groups,
                              CRegisterFootprints* footprints = nullptr);

} // namespace OXA
