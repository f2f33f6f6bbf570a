// Moves values that found no register to memory: each is stored where it is written and loaded again before
// instructions that read it. Flags move to ordinary registers instead, constants are loaded anew.
#pragma once

#include "passes/regalloc/register_groups.h"
#include "support/bit_set.h"
#include "support/ref_ptr.h"
#include "support/sparse_set.h"

namespace OXA {

class CBasicBlock;
class CConstantDefinitions;
class CILTranslator;
class CIRInstruction;
class CIRProgram;
class CLiveRanges;
class CSpillCosts;
class CTranslationContext;
struct SIRDestination;
struct SIRSource;

// Reads or writes the flags of channels that are not enabled, too.
bool UsesWholeFlag(const CIRInstruction& ir);

// Values that left their registers, maybe only from some position of the code on.
struct SStoredValues
{
    Array<uint32_t> places; // by register: in memory, or the ordinary register that keeps a flag
    CDynamicBitSet stored;  // registers
};

struct SSpillRequest
{
    const CDynamicBitSet& spilled;
    // Neighbouring instructions share what they load, unless every register counts.
    bool sharesLoads = true;
    // By register: instructions in front of that one still find the value. See CIRInstruction::position.
    const Array<uint32_t>* leaving = nullptr;
    // Where the values are alive: those that never are so at a time share their memory.
    const CLiveRanges* ranges = nullptr;
    // By the position of an instruction: how many registers hold nothing behind it that stays there.
    const Array<uint32_t>* room = nullptr;
};

class CSpillCode
{
public:
    // The constants are null when none may be loaded again.
    CSpillCode(CIRProgram& program, const CRegisterGroupSet& groups, const CSpillCosts& costs,
               const CConstantDefinitions* constants, const SSpillRequest& request, SStoredValues& values);

    // Needs the live registers of the program. New values get numbers behind the old ones.
    ErrorCode Insert();

private:
    class CScratchPlaces;
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    // A source that waits for its value. Uses of one register form a chain, the first in the code first.
    struct Use
    {
        CIRInstruction* ir = nullptr;
        uint32_t source = 0;
        uint32_t next = kNone;
    };
    // Registers of one group that are loaded together.
    struct Run
    {
        uint32_t first = 0;
        uint32_t count = 0;
        uint32_t loaded = 0; // where they go
        CIRInstruction* user = nullptr;
    };

    ErrorCode AssignPlaces();
    ErrorCode AssignPlaces(const SRegisterGroup& group, CScratchPlaces& scratch);
    void VisitBlock(CBasicBlock& block);
    void VisitDestinations(CIRInstruction& ir);
    void VisitSources(CIRInstruction& ir);
    void StoreInputs(CBasicBlock& block);

    void Store(CIRInstruction& ir, uint32_t destination);
    void StoreFlag(CIRInstruction& ir, uint32_t flag);

    // All that wait, before the first instruction that needs each.
    void LoadPending();
    Run TakeRun(uint32_t reg);
    void Load(const Run& run);
    void LoadConstant(const Run& run, const CIRInstruction& load);
    void LoadFlags(const Run& run);
    uint8_t ChannelsOfFlag(const Run& run, uint32_t flag) const;
    void Rename(const Run& run);

    bool IsSpilled(uint32_t reg) const { return request_.spilled.Test(reg); }
    const CIRInstruction* ConstantOf(const SRegisterGroup& group) const;
    bool IsInRegister(uint32_t reg, const CIRInstruction& ir) const;
    bool Stays(const SIRSource& source, const CIRInstruction& ir) const;
    bool WaitsForOthers(const CIRInstruction& ir, uint32_t index) const;
    bool LacksRoom(const CIRInstruction& ir, uint32_t index) const;
    const SRegisterGroup& GroupOf(uint32_t reg) const { return groups_.Group(groups_.GroupOf(reg)); }
    void Insert(CBasicBlock& block, CIRInstruction* place, RefPtr<CIRInstruction> instruction,
                uint32_t sourceIndex);

    CIRProgram& program_;
    CTranslationContext& context_;
    const CRegisterGroupSet& groups_;
    const CSpillCosts& costs_;
    const CConstantDefinitions* const constants_;
    const SSpillRequest& request_;
    SStoredValues& values_;
    ErrorCode status_ = ErrorCode::Success;

    CSparseSet live_;
    CSparseSet pending_; // read further on, and not loaded yet
    Array<Use> uses_;
    Array<uint32_t> firstUse_; // by register
};

} // namespace OXA
