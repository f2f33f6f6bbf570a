// Which values of a program's merges may lie in one register, so that no copy has to take them apart.
#pragma once

#include "ir/program/ir_program.h"
#include "support/bit_set.h"
#include "support/sparse_set.h"

#include <array>

namespace OXA {

// A web holds values that share a register: none of them is alive where another one is written. At first that
// is the result of one merge and a copy of each value that arrives. Then values join in the place of their
// copies, and bring along whatever shares a register with them.
//
// Without the lifetimes of registers and the dominator trees there are none. These, where channels wait and
// the positions of instructions tell what is so before the first copy is made.
class CMergeWebs
{
public:
    // From one instruction's position to the next, for copies stand between two.
    static constexpr uint32_t kStep = 2;

    struct SValue
    {
        const CBasicBlock* block = nullptr; // that writes it
        uint32_t place = 0;                 // there, as CIRInstruction::position counts; 0: a merge
        uint32_t reg = 0;                   // 0: only the next merge needs it
        uint32_t next = 0;                  // of the web, in the order of the dominator tree; 0: none
        uint32_t name = 0;                  // of a copy; its `reg` is what it copies then
        // Insert fills these in: the numbers of its block in that tree.
        uint32_t first = 0;
        uint32_t last = 0;

        uint64_t Order() const { return uint64_t{first} << 32 | place; }
        bool IsCopy() const { return place != 0 && (reg == 0 || name != 0); }
        // That somebody may still read behind the next merge.
        uint32_t Register() const { return name == 0 ? reg : 0; }
    };

    // How all but merges read registers. One walk over the program finds it: on the way from a register to
    // its readers, each of them would have to come from memory.
    struct SReads
    {
        CDynamicBitSet inParts;  // somewhere by element
        CDynamicBitSet unmasked; // somewhere for all channels
        CDynamicBitSet crowded;  // too often to be compared
        // Behind a subroutine with several callers. The dominator tree leads there from the subroutine, not
        // from the value, which webs would take for dead.
        CDynamicBitSet behindCalls;
        // By one merge only, and written in front of all ways that lead there.
        CDynamicBitSet byOneMerge;

        ErrorCode Resize(uint32_t registers);
        ErrorCode Note(const CBasicBlock& block);
        ErrorCode Note(const CIRInstruction& ir);
    };

    CMergeWebs(const CIRProgram& program, SReads& reads)
        : program_(program), reads_(reads),
          knowsLifetimes_(program.valid.dominators && program.valid.liveness),
          mayBeReordered_(program.options[CompileOption::SchedulePressure] != 0)
    {
        Merge(status_, webs_.Resize(1));
        Merge(status_, values_.Resize(1));
    }

    // Where so many ways meet that the values of a merge can't all be compared.
    static bool IsCrowded(const CBasicBlock& block) { return block.predecessors.Size() > kMostValues; }
    // The value that arrives on most ways into such a block, if the merge can't go on where it lies but could
    // with a copy of it. 0: none. Notes the values that merges of the block take.
    uint32_t FindValueToCopy(const CIRPhi& phi, CSparseSet& taken);

    void AddMerges(CBasicBlock& block);
    static bool Has(const CIRPhi& phi) { return phi.value != 0; }
    // Otherwise the result is needed where the next values arrive, so it goes on elsewhere.
    bool KeepsResult(const CIRPhi& phi) const { return webOf_.Get(phi.Destination(0).reg) != 0; }
    // Whether an arriving value needs no copy.
    bool Join(const CIRPhi& phi, uint32_t source);
    // For one that does: the name of its copy.
    void NameCopy(const CIRPhi& phi, uint32_t source, uint32_t name);
    // When all have their names: that of the first copy which leaves the value there until then. The name is
    // that of the last one.
    uint32_t FindFirstCopy(const CIRPhi& phi, uint32_t source, uint32_t name) const;
    ErrorCode Status() const { return status_; }

private:
    // So few that comparing them stays cheap.
    static constexpr uint32_t kMostValues = 16;
    // Of a value that arrives, the merge among them. Those with more live on anyway.
    static constexpr uint32_t kMostUses = 33;

    struct SWeb
    {
        uint32_t first = 0;
        uint32_t count = 0;
        uint32_t joined = 0; // the web that took its values
        // Values that arrive in several places are among them from the start.
        bool holdsRepeated = false;
    };

    // The different ones among the values of a merge.
    struct SArrivals
    {
        static constexpr uint32_t kMost = 4;
        struct SValue
        {
            uint32_t reg = 0;
            uint32_t source = 0;
            bool isRepeated = false;
        };
        std::array<SValue, kMost> all;
        uint32_t count = 0;

        bool Find(const CIRPhi& phi); // false when there are more
        const SValue* begin() const { return all.begin(); }
        const SValue* end() const { return all.begin() + count; }
    };

    // False where they can't be compared.
    bool FindCopies(const CBasicBlock& block);
    bool AddCopies(SWeb& web, const CBasicBlock& predecessor);
    void Add(CIRPhi& phi);
    bool MayAddToMany(const CIRPhi& phi) const;
    void AddToMany(CIRPhi& phi);
    void AddToUsualValue(CIRPhi& phi);
    bool TakeRepeated(uint32_t web, uint32_t reg, const CIRPhi& phi);
    bool Insert(SWeb& web, const SValue& value);
    uint32_t FindWeb(uint32_t web) const;
    uint32_t FindCopy(uint32_t web, const CBasicBlock& copying) const;
    uint32_t WebOfValue(uint32_t reg, const CIRPhi& phi);
    uint32_t WebOfPlainValue(uint32_t reg, const CIRPhi& phi);
    bool IsReadPlainly(const CIRInstruction& definition, const CFlowGraph& graph) const;

    bool Meets(const SValue& first, const SValue& second) const;
    bool MayShare(uint32_t a, uint32_t b, uint32_t without);
    void Unite(uint32_t web, uint32_t other);

    const CIRProgram& program_;
    SReads& reads_;
    const bool knowsLifetimes_;
    const bool mayBeReordered_; // the instructions of a block, but for the copies
    Array<uint32_t> webOf_;     // by register; 0: none
    Array<SWeb> webs_;
    Array<SValue> values_;
    Array<SValue> copies_;                     // for each merge of the block that is added
    std::array<uint32_t, kMostValues> joined_; // of two webs that may become one, in their order
    uint32_t joinedCount_ = 0;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
