// Finds out which phis and sources of phis may share a register, so that they need no copies.
#pragma once

#include "ir/program/ir_program.h"
#include "passes/base/merge_limits.h"
#include "support/bit_set.h"
#include "support/sparse_set.h"

#include <algorithm>
#include <array>

namespace OXA {

// A web holds values that share a register: none of them is alive where another one is written. At first it
// consists of the result of one phi and a copy of each source. Then sources join in the place of their
// copies, and bring along their own webs.
//
// Without the lifetimes of registers and the dominator trees there are no webs. Lifetimes, dominators, places
// where channels wait and positions of instructions describe the program before the first copy is made.
class CMergeWebs
{
public:
    // Between the positions of neighbouring instructions, so that copies have positions in between.
    static constexpr uint32_t kStep = 2;

    struct SValue
    {
        const CBasicBlock* block = nullptr; // that writes it
        uint32_t place = 0;                 // there, as CIRInstruction::position counts; 0: a phi
        uint32_t reg = 0;                   // 0: read only by the next phi, or copied at once
        uint32_t next = 0;                  // of the web, in the order of the dominator tree; 0: none
        uint32_t name = 0;                  // the copy's register; `reg` is what it copies then
        // Insert fills these in: the numbers of its block in that tree.
        uint32_t first = 0;
        uint32_t last = 0;

        uint64_t Order() const { return uint64_t{first} << 32 | place; }
        bool IsCopy() const { return place != 0 && (reg == 0 || name != 0); }
        // The register, if it may still be read behind the next phi; otherwise 0.
        uint32_t Register() const { return name == 0 ? reg : 0; }
    };

    // How instructions other than phis read registers. One walk over the program finds it, which is faster
    // than to look up the readers of each register.
    struct SReads
    {
        CDynamicBitSet inParts;  // read by element somewhere
        CDynamicBitSet unmasked; // read for all channels somewhere
        CDynamicBitSet crowded;  // read too often to compare all uses
        // Alive in a subroutine with several callers. The code behind it is dominated by the subroutine, not
        // by the value, which webs would take for dead.
        CDynamicBitSet behindCalls;
        // Read by one phi, and by those that only it reads. Written in front of all ways that lead there.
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

    // Whether so many ways meet in a block that the sources of a phi can't all be compared.
    static bool IsCrowded(const CBasicBlock& block)
    {
        return block.predecessors.Size() > SMergeLimits::mostWays;
    }
    // A source that arrives on several ways into such a block, if the phi can't share its register but could
    // share that of a copy. 0: none. `taken` collects what the block's phis keep without one.
    uint32_t FindValueToCopy(const CIRPhi& phi, CSparseSet& taken);

    void AddMerges(CBasicBlock& block);
    static bool Has(const CIRPhi& phi) { return phi.value != 0; }
    // Whether the result can stay in the phi's register. Otherwise it is copied behind the phis.
    bool KeepsResult(const CIRPhi& phi) const { return webOf_.Get(phi.Destination(0).reg) != 0; }
    // Lets what arrives on a way share the phi's register. False when it needs a copy.
    bool Join(const CIRPhi& phi, uint32_t way);
    // Notes the register of a copy, for a way that needs one.
    void NameCopy(const CIRPhi& phi, uint32_t way, uint32_t name);
    // When all copies have names: the name of the first one that leaves the same value in the web's register
    // up to this way, whose own copy has the given name.
    uint32_t FindFirstCopy(const CIRPhi& phi, uint32_t way, uint32_t name) const;
    ErrorCode Status() const { return status_; }

private:
    // Of a web, so that comparing them stays cheap.
    static constexpr uint32_t kMostValues = 16;
    // Of a source that may join, the phi among them. Values with more uses live on behind the phi anyway.
    static constexpr uint32_t kMostUses = 33;

    struct SWeb
    {
        uint32_t first = 0;
        uint32_t count = 0;
        uint32_t joined = 0; // the web that took its values
        // Sources that arrive from several predecessors are among its values from the start.
        bool holdsRepeated = false;
    };

    // The different sources of a phi.
    struct SArrivals
    {
        static constexpr uint32_t kMost = 4;
        struct SValue
        {
            uint32_t reg = 0;
            uint32_t way = 0; // the first one
            bool isRepeated = false;
        };
        std::array<SValue, kMost> all;
        uint32_t count = 0;

        bool Find(const CIRPhi& phi); // false when there are more
        const SValue* begin() const { return all.begin(); }
        const SValue* end() const { return all.begin() + count; }
    };

    // Values of a web that leave it when what they copy joins.
    struct SCopies
    {
        std::array<uint32_t, kMostValues> all;
        uint32_t count = 0;

        void Add(uint32_t value) { all[count++] = value; }
        bool Has(uint32_t value) const
        {
            uint32_t i = 0; // mostly there is one at most
            while (i < count && all[i] != value)
                ++i;
            return i < count;
        }
    };

    // Finds where copies for a phi of the block would stand. False where they can't be compared.
    bool FindCopies(const CBasicBlock& block);
    bool AddCopies(SWeb& web, const CBasicBlock& predecessor);
    void Add(CIRPhi& phi);
    bool MayAddToMany(const CIRPhi& phi) const;
    void AddToMany(CIRPhi& phi);
    void AddToUsualValue(CIRPhi& phi);
    bool MayTakeResult(uint32_t web, const CIRPhi& phi) const;
    void AddRounds(const CBasicBlock& end);
    void AddRound(CIRPhi& begun, CIRPhi& merged);
    bool TakeRepeated(uint32_t web, uint32_t reg, const CIRPhi& phi);
    const CIRPhi* FindRoundCopies(uint32_t web, uint32_t reg, SCopies& copies) const;
    void FindCopiesOn(uint32_t web, const CBasicBlock& way, SCopies& copies) const;
    bool Insert(SWeb& web, const SValue& value);
    uint32_t FindWeb(uint32_t web) const;
    uint32_t FindCopy(uint32_t web, const CBasicBlock& copying) const;
    uint32_t WebOfValue(uint32_t reg, const CIRPhi& phi);
    uint32_t WebOfPlainValue(uint32_t reg, const CIRPhi& phi);
    uint32_t AddValue(const CIRInstruction& definition, uint32_t reg);
    bool IsReadPlainly(const CIRInstruction& definition, const CFlowGraph& graph) const;

    bool Meets(const SValue& first, const SValue& second) const;
    bool MayShare(uint32_t a, uint32_t b, const SCopies& without);
    void Unite(uint32_t web, uint32_t other);

    const CIRProgram& program_;
    SReads& reads_;
    const bool knowsLifetimes_;
    const bool mayBeReordered_; // the instructions of a block, but for the copies
    Array<uint32_t> webOf_;     // by register; 0: none
    Array<SWeb> webs_;
    Array<SValue> values_;
    Array<SValue> copies_;                     // for each phi of the block that is added
    std::array<uint32_t, kMostValues> joined_; // values of two webs that may become one, in their order
    uint32_t joinedCount_ = 0;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
