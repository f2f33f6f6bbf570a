// Which values of a program's merges may lie in one register, so that no copy has to take them apart.
#pragma once

#include "ir/program/ir_program.h"

#include <array>

namespace OXA {

// A web holds values that share a register: none of them is alive where another one is written. At first that
// is the result of one merge and a copy of each value that arrives. Then values join in the place of their
// copies, and bring along whatever shares a register with them.
//
// The lifetimes of registers, the dominator trees and where channels wait must be known. They tell that as it
// is before the first copy is made.
class CMergeWebs
{
public:
    struct SValue
    {
        const CBasicBlock* block = nullptr; // that writes it
        uint32_t place = 0;                 // there, as CIRInstruction::position counts; 0: a merge
        uint32_t reg = 0;                   // 0: only the next merge needs it
        uint32_t next = 0;                  // of the web, in the order of the dominator tree; 0: none
        uint32_t original = 0;              // of a copy that has a name: what it copies
        uint32_t name = 0;
        // Insert fills these in.
        uint64_t order = 0;          // there
        uint32_t endOfDominated = 0; // the next block that its own doesn't dominate
    };

    explicit CMergeWebs(const CIRProgram& program)
        : program_(program), mayBeReordered_(program.options[CompileOption::SchedulePressure] != 0)
    {
    }

    ErrorCode AddMerges(const CFlowGraph& graph);
    bool Has(const CIRPhi& phi) const { return !webs_.Empty() && phi.value != 0; }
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
    };

    void AddMerges(CBasicBlock& block);
    bool AddCopies(SWeb& web, const CBasicBlock& predecessor);
    void Add(CIRPhi& phi, const SWeb& copies);
    bool Insert(SWeb& web, const SValue& value);
    uint32_t FindWeb(uint32_t web) const;
    uint32_t FindCopy(uint32_t web, const CBasicBlock& copying) const;
    uint32_t WebOfValue(uint32_t reg, const CIRPhi& phi);
    bool IsReadPlainly(const CIRInstruction& definition, const CFlowGraph& graph) const;

    bool Meets(const SValue& first, const SValue& second) const;
    bool MayShare(uint32_t a, uint32_t b, uint32_t without);
    void Unite(uint32_t web, uint32_t other);

    const CIRProgram& program_;
    const bool mayBeReordered_; // the instructions of a block, but for the copies
    Array<uint32_t> webOf_;     // by register; 0: none
    Array<SWeb> webs_;
    Array<SValue> values_;
    std::array<uint32_t, kMostValues> joined_; // of two webs that may become one, in their order
    uint32_t joinedCount_ = 0;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
