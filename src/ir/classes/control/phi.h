// Phi: the value of a register that enters a block from several predecessors. Stands at the top of its block.
#pragma once

#include "ir/classes/factories.h"
#include "support/arrays.h"

namespace OXA {

// Each way into the block has a source of its own, in the order of the predecessors. But where a thousand
// cases of a switch meet, a thousand variables may each get something new on one way only: there, ways that
// follow one another share a source while they bring the same value.
class CIRPhi : public CIRInstruction
{
public:
    CIRPhi(const SIRHome& home, IROpcode opcode, uint32_t, const SIRArguments&)
        : CIRInstruction(home, IRKind::Phi, opcode, 0)
    {
    }
    CIRPhi(const CIRPhi& other)
        : CIRInstruction(other), mergedRegister(other.mergedRegister), value(other.value), mark_(other.mark_)
    {
    }
    ~CIRPhi() override { CObjectAllocator::Free(pastWays_); }
    // PhiFlag has its operands among the extra ones.
    ErrorCode Initialize(const SIRArguments& arguments);

    uint32_t mergedRegister = 0; // the register it stands for, before names became unique
    uint32_t value = 0;          // free for passes

private:
    bool mark_ = false; // here, where it takes no room

public:
    // Kept by the block: its phis, newest first.
    CIRPhi* previousPhi = nullptr;
    CIRPhi* nextPhi = nullptr;

    // Otherwise source i is that of way i, and may be changed by itself.
    bool SharesSources() const { return pastWays_ != nullptr; }
    uint32_t WayCount() const { return pastWays_ ? pastWays_[AllSourceCount() - 1] : AllSourceCount(); }
    uint32_t SourceOf(uint32_t way) const { return pastWays_ ? FindSource(way) : way; }
    const SIRSource& FromWay(uint32_t way) const { return Source(SourceOf(way)); }
    // The ways that a source serves.
    uint32_t FirstWayOf(uint32_t source) const
    {
        return !pastWays_ || source == 0 ? source : pastWays_[source - 1];
    }
    uint32_t PastWaysOf(uint32_t source) const { return pastWays_ ? pastWays_[source] : source + 1; }
    // What arrives on each way, to be changed and set again while the chains don't know the phi. Sources are
    // shared by a phi that had none, or shares them already.
    ErrorCode ListWays(Array<SIRSource>& ways) const;
    ErrorCode SetWays(std::span<const SIRSource> ways);
    // The same for who knows which ways follow one another, from the first on.
    struct SArrival
    {
        SIRSource source;
        uint32_t pastWays; // the way behind the last one that brings it
    };
    static ErrorCode AddArrival(Array<SArrival>& arrivals, const SIRSource& source, uint32_t pastWays);
    ErrorCode SetArrivals(const Array<SArrival>& arrivals);

    // Registers that each of its values takes.
    void SetSpan(uint8_t registers);

    RefPtr<CIRInstruction> Clone() const override;
    bool AcceptsElementSources() const override { return narrowingClass != 0; }
    bool HasPhiMark() const override { return mark_; }
    void SetPhiMark(bool marked) override { mark_ = marked; }
    // A constant that arrives from everywhere is the constant of the result.
    ErrorCode Fold(SIRFolding& propagation) override;
    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;

private:
    uint32_t FindSource(uint32_t way) const;
    ErrorCode InitSources(uint16_t sources);

    // By source: the way behind those that share it, in memory of the pool. Null: each has one way.
    uint16_t* pastWays_ = nullptr;
};

// Empty when there is no memory.
RefPtr<CIRInstruction> CreatePhi(const SIRHome& home, IROpcode opcode, uint32_t sources,
                                 uint32_t mergedRegister);

} // namespace OXA
