// What an instruction works with when folding asks it for something simpler.
#pragma once

#include "ir/constants.h"
#include "ir/instruction.h"
#include "support/arrays.h"

namespace OXA {

// The registers of a function that are known to hold constants.
class CConstantRegisterTable
{
public:
    // For the whole register, or for one component of a vec4; the newest entry counts.
    ErrorCode Insert(uint32_t reg, const SIRConstant& constant) { return Insert(reg, kWhole, constant); }
    ErrorCode Insert(uint32_t reg, uint32_t component, const SIRConstant& constant)
    {
        ErrorCode status = entries_.PushBack({constant, component, newest_.Get(reg)});
        Merge(status, newest_.SetAt(reg, entries_.Size()));
        return status;
    }
    // The destination receives what the register holds.
    ErrorCode Copy(uint32_t reg, const SIRDestination& destination);
    // Null when it isn't known. Good until the next one arrives.
    const SIRConstant* Find(uint32_t reg) const { return Find(reg, kWhole); }
    const SIRConstant* Find(uint32_t reg, uint32_t component) const
    {
        uint32_t entry = newest_.Get(reg);
        while (entry != 0 && entries_[entry - 1].component != component)
            entry = entries_[entry - 1].older;
        return entry != 0 ? &entries_[entry - 1].constant : nullptr;
    }
    // Of any component.
    bool KnowsAnyOf(uint32_t reg) const { return newest_.Get(reg) != 0; }

private:
    static constexpr uint32_t kWhole = 4;

    struct Entry
    {
        SIRConstant constant;
        uint32_t component = kWhole;
        uint32_t older = 0; // of the same register; counted from 1
    };
    Array<uint32_t> newest_; // by register, counted from 1
    Array<Entry> entries_;
};

struct SIRFolding
{
    CConstantRegisterTable& constants;
    CDefUseChains* chains = nullptr;

    // Identities that the compile options permit.
    bool ignoresZeroSign = false;  // x + 0 is x
    bool ignoresNonFinite = false; // x * 0 is 0
    bool changesRounding = false;  // a division by a constant becomes a multiplication

    bool keepsDenormals16 = false;
    bool keepsDenormals32 = false;
    bool mayKeepDenormals = false; // x * 1 is x: the client allows zeros in their place, but asks for none
    bool hasInfinities = true;     // or only the hardware knows what stands for them

    uint32_t changes = 0;          // made to instructions in place
    uint32_t constantCompares = 0; // of which the result became known: branches on them go one way only
    RefPtr<CIRInstruction> replacement = nullptr;

    // Whether folding the instruction must keep denormals: its widest operand decides.
    bool KeepsDenormals(const CIRInstruction& instruction) const;
};

// The constant that a source holds, its modifiers applied, if that is known: of the whole register,
// or of one component. An immediate had its modifiers applied when it was set.
std::optional<SIRConstant> FindSourceConstant(const SIRSource& source, IRDataType type,
                                              const CConstantRegisterTable& constants);
std::optional<SIRConstant> FindSourceConstant(const SIRSource& source, IRDataType type, uint32_t component,
                                              const CConstantRegisterTable& constants);

// Puts the constant in place of the register that holds it.
void FoldSource(CIRInstruction& ir, uint32_t source, SIRFolding& folding);

} // namespace OXA
