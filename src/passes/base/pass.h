// The base of the passes. A pass is one idea, told in Visit; the walk over functions, blocks and
// instructions, the number of changes and the status belong to the base:
//
//     // Removes moves of a register to itself.
//     class CSelfMovePass : public CPass
//     {
//     public:
//         using CPass::CPass;
//
//     private:
//         bool Visit(CIRInstruction& ir) override // true: changed something
//         {
//             if (!ir.IsMove() || ir.Source(0).reg != ir.Destination(0).reg)
//                 return false;
//             Remove(ir);
//             return true;
//         }
//     };
//
//     status = RunPass<CSelfMovePass>(program);
//
// A pass that works block by block, function by function or on the program as a whole overrides
// VisitBlock, VisitFunction or VisitProgram instead. Instructions are changed through the operations
// below, which keep the definition-use chains true. Steps that can fail go through Check; the first
// failure ends the walk. Keeps says which analyses survive the pass: by default those of blocks and
// edges, for most passes only touch instructions.
//
// Not all channels run what a pass looks at. Who moves values, or lets some share a register, has to know
// which instructions read those of channels that wait: ir/values/other_channels.h.
#pragma once

#include "ir/program/ir_program.h"

#include <initializer_list>
#include <optional>

namespace OXA {

class CIRBlock;

// The order in which a pass sees the blocks of a function. Backward and CodeFromEnd begin each block at its
// end, too.
enum class BlockOrder : uint8_t
{
    Forward, // as the edges lead: a block behind those that come before it, loops aside
    Backward,
    Code, // as the blocks stand in the code
    CodeFromEnd,
};

class CPass
{
public:
    // Clears the program's Changed feature. The destructor sets it again when the pass changed
    // something, so a pass that runs others keeps what they report.
    explicit CPass(CIRProgram& program);
    virtual ~CPass() { ReportChanged(); }
    CPass(const CPass&) = delete;
    CPass& operator=(const CPass&) = delete;

    ErrorCode Run();

    uint32_t Changes() const { return changes_; }
    ErrorCode Status() const { return status_; }
    // Sets the Changed feature at once, for callers that ask while the pass still exists.
    void ReportChanged();

    CIRProgram& program;
    CDefUseChains& chains;

    // --- Changes. The chains must be on. Each counts as a change of the pass. Without memory they return
    // false, or a source that reads nothing, and the pass has failed.

    // An operation on these sources takes the place of the instruction: on the same channels, under the same
    // predicate and with the same result. The walk looks at it next.
    bool Replace(CIRInstruction& ir, IROpcode opcode, std::initializer_list<SIRSource> sources);
    bool Replace(CIRInstruction& ir, RefPtr<CIRInstruction> replacement);
    // The result of an operation that is put in front of its reader, on the same channels.
    SIRSource ComputeFor(CIRInstruction& reader, IROpcode opcode, std::initializer_list<SIRSource> sources);
    bool InsertBefore(CIRInstruction& place, RefPtr<CIRInstruction> added);
    // Inserts all that a builder made. Scratch registers get their names here.
    bool InsertBefore(CIRInstruction& place, CIRBlock& code) { return Insert(*place.block, &place, code); }
    // The walk also comes to what is inserted behind the instruction that it visits.
    bool InsertAfter(CIRInstruction& place, RefPtr<CIRInstruction> added);
    bool InsertBehindPhis(CBasicBlock& block, RefPtr<CIRInstruction> added);
    bool InsertBehindPhis(CBasicBlock& block, CIRBlock& code);
    // Puts an instruction where the main program begins to compute.
    bool InsertAtEntry(RefPtr<CIRInstruction> added);
    // The instruction that is visited can be read until Visit is over; others are gone.
    void Remove(CIRInstruction& ir);

    bool SetSource(CIRInstruction& ir, uint32_t index, const SIRSource& source);
    // The source reads another register in the same way.
    bool SetSourceRegister(CIRInstruction& ir, uint32_t index, uint32_t reg);
    void DropSource(CIRInstruction& ir, uint32_t index);
    bool SetDestination(CIRInstruction& ir, uint32_t index, const SIRDestination& destination);
    // Every user reads the other register instead.
    bool Rename(uint32_t oldRegister, uint32_t newRegister);
    uint32_t NewRegister(uint32_t count = 1) const { return program.NewRegister(count); }

    // --- What passes ask about values. The chains must be on.

    // Null when the source is no register, or nothing defines it.
    CIRInstruction* DefinitionOf(const SIRSource& source) const
    {
        return source.IsRegister() ? chains.Definition(source.reg) : nullptr;
    }

    // The register that reaches the phi on all ways that bring a value; 0 when there are several.
    uint32_t FindOnlyValue(const CIRInstruction& phi) const;

    // The constant that a source reads, its modifiers applied. For a packed vector of four 8-bit floats that
    // is its bits, and isPackedVector tells so.
    std::optional<uint32_t> GetConstantSourceValue(const CIRInstruction& ir, uint32_t source,
                                                   bool* isPackedVector = nullptr) const;
    // By how many places a scalar shift moves its value, if that is known.
    std::optional<uint32_t> GetShiftCount(const CIRInstruction& shift) const;
    // The instruction that made a source of 64 bits from source 0, its low word. Null if none did.
    CIRInstruction* FindWidening(const SIRSource& source) const;
    // The constant in one component of the register that a vec4 source reads, through copies and
    // partial writes. The source's modifiers are left to the caller.
    std::optional<uint32_t> GetSourceComponentConstant(const CIRInstruction& ir, uint32_t source,
                                                       uint32_t component) const;

    // Where a source only has a byte of each channel's dword: a source that reads that byte of the dword.
    std::optional<SIRSource> FindByteOfDword(const CIRInstruction& reader, const SIRSource& source) const;

    // The instruction that computes the components which a vec4 source reads, behind copies, moves and
    // partial writes; null when several do. The swizzle then names components of its result. With
    // exactMask it must compute no others.
    CIRInstruction* FindSourceDefinition(const CIRInstruction& ir, uint32_t source, uint8_t& swizzle,
                                         bool exactMask) const;

    // Whether a source may read one element instead of a whole register, or on the vec4 path four of them by
    // the given swizzle.
    bool MayReadElement(const CIRInstruction& user, uint32_t source, uint8_t element, uint8_t swizzle) const;
    // Whether a reader of the result of ir would still find the same value in a source of ir. Values that all
    // channels share change with each round of a loop, also for channels that have left it.
    bool FindsSameValue(const SIRSource& read, const CIRInstruction& ir, const CIRInstruction& reader) const;
    // Whether that is so for all sources of ir, so that the reader may compute the result once more.
    bool FindsSameValues(const CIRInstruction& ir, const CIRInstruction& reader) const;
    // Whether the reader stands in all loops that are around both the value and ir.
    bool IsInSameRound(const CIRInstruction& value, const CIRInstruction& ir,
                       const CIRInstruction& reader) const;
    // Lets the users of a register read one element of another one; with replicate, for all four components.
    // False in allReplaced when some source could not take it.
    ErrorCode PropagateRegisterIntoUses(uint32_t oldRegister, uint32_t newRegister, uint8_t element,
                                        bool replicate, bool& allReplaced);

    // Declares a fresh register in front of the place, for a source of the user that nothing gives a value.
    // Returns its number; without memory the pass has failed.
    uint32_t DeclareUndefinedRegister(const CIRInstruction& user, uint32_t source, CBasicBlock& block,
                                      CIRInstruction* place);

    // Where the main program begins to compute: behind what sets its float modes, for conversions follow
    // these. Null at the end of the entry block.
    CIRInstruction* FindEntryPlace() const;
    // The register that holds the thread's header at present.
    std::optional<uint32_t> FindThreadHeader() const;
    // How many loops are around a block, also where they are made of gotos.
    uint32_t GetBlockLoopDepth(const CBasicBlock& block) const;
    // Whether 16-bit floats are worth using on this target.
    bool PrefersHalfFloats() const;

protected:
    virtual BlockOrder Order() const { return BlockOrder::Forward; }
    // What stays true of the program although the pass changed it.
    virtual SValidAnalyses Keeps() const { return {.dominators = true, .regions = true}; }

    virtual void VisitProgram(); // the functions, the main program last
    virtual void VisitFunction(CIRFunction& function);
    virtual void VisitBlock(CBasicBlock& block);
    virtual bool Visit(CIRInstruction&) { return false; }

    // For passes that have nothing to do with most instructions: the walk goes on over all other kinds, and
    // past blocks without these.
    void VisitOnly(const KindSet& kinds) { visitedKinds_ = kinds; }

    // Keeps the first failure. True while there was none.
    bool Check(ErrorCode status)
    {
        Merge(status_, status);
        return Ok(status_);
    }
    void CountChange(uint32_t changes = 1) { changes_ += changes; }

private:
    bool Insert(CBasicBlock& block, CIRInstruction* place, RefPtr<CIRInstruction> added);
    bool Insert(CBasicBlock& block, CIRInstruction* place, CIRBlock& code);

    // The walk over the instructions of a block: where it goes on, and in which direction.
    CBasicBlock* block_ = nullptr;
    CIRInstruction* next_ = nullptr;
    CIRInstruction* CIRInstruction::*link_ = nullptr;
    KindSet visitedKinds_ = KindSet::All();

    uint32_t changes_ = 0;
    ErrorCode status_ = ErrorCode::Success;
};

// Runs a pass whose object is not needed afterwards.
template <class Pass, class... Arguments>
ErrorCode RunPass(CIRProgram& program, Arguments&&... arguments)
{
    return Pass(program, std::forward<Arguments>(arguments)...).Run();
}

} // namespace OXA
