// Moves values that found no register to memory: each is stored where it is written and loaded again before
// instructions that read it. Flags move to ordinary registers instead, constants are loaded anew.
#pragma once

#include "passes/regalloc/joined_registers.h"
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
class CScratchPlaces;
class CSpillCosts;
class CTranslationContext;
enum class ScratchData : uint8_t;
struct SIRDestination;
struct SIRSource;

// Reads or writes the flags of channels that are not enabled, too.
bool UsesWholeFlag(const CIRInstruction& ir);

// Spilled values. Some leave their registers only at some position of the code.
struct SStoredValues
{
    Array<uint32_t> places; // by register: in scratch memory, or the ordinary register that keeps a flag
    CDynamicBitSet stored;  // registers whose stores are in the code already
    CDynamicBitSet whole;   // registers of 64-bit values that lie in scratch memory as they are
};

struct SSpillRequest
{
    const CDynamicBitSet& spilled;
    // Neighbouring instructions share the load of a value. Without that, fewer registers are taken at a time.
    bool sharesLoads = true;
    // By register: the position from which on its value is spilled, counted from the end of the code.
    const Array<uint32_t>* leaving = nullptr;
    // Live ranges: values that are never alive at the same time may share their scratch memory.
    const CLiveRanges* ranges = nullptr;
    // By the position of an instruction: registers that are free behind it, for loads and stores.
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

    // New registers from this one on live shortly, for loads and stores. Those before it keep flags, and may
    // be spilled in turn.
    uint32_t firstOfLoads = 0;

private:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    // A source that waits for the load of its register. Uses of one register are chained in code order.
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
        uint32_t loaded = 0; // the first register that they are loaded into
        CIRInstruction* user = nullptr;
    };

    bool HasPlace(const SRegisterGroup& group) const;
    ErrorCode AssignPlaces();
    ErrorCode AssignPlaces(const SRegisterGroup& group, CScratchPlaces& scratch);
    void VisitBlock(CBasicBlock& block);
    void VisitDestinations(CIRInstruction& ir);
    void VisitSources(CIRInstruction& ir);
    void StoreInputs(CBasicBlock& block);

    void Store(CIRInstruction& ir, uint32_t destination);
    void StoreFlag(CIRInstruction& ir, uint32_t flag);

    // Loads all pending registers, each in front of the first instruction that reads it.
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
    ScratchData DataOf(uint32_t reg) const;
    template <class Visit>
    void ForEachPiece(uint32_t first, uint32_t count, Visit visit) const;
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

    CJoinedRegisters joined_;
    WorkingSet live_;    // at the instruction at hand
    CSparseSet pending_; // spilled registers that are read further on, and not loaded yet
    Array<Use> uses_;
    Array<uint32_t> firstUse_; // by register
};

} // namespace OXA
