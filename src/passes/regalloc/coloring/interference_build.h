// Finds out which registers of a program hold values at the same time.
#pragma once

#include "passes/regalloc/coloring/interference_graph.h"
#include "passes/regalloc/group_building.h"
#include "passes/regalloc/waiting_registers.h"

namespace OXA {

class CBasicBlock;
class CIRFunction;
class COrderedAccesses;

class CInterferenceBuilder
{
public:
    // With footprints, what an instruction writes interferes with values that channels in another branch
    // still need, unless the write leaves these channels alone.
    CInterferenceBuilder(const CIRProgram& program, CInterferenceGraph& graph,
                         const CRegisterFootprints* footprints)
        : program_(program), graph_(graph), footprints_(footprints)
    {
    }

    // Needs the live registers of the program. Finds fewer interferences after copies were coalesced, so that
    // it is worth another run.
    ErrorCode Run();

private:
    static constexpr uint32_t kNoTie = 0xFFFFFFFF;

    uint32_t ClassOf(uint32_t reg) const { return graph_.classes.Find(reg); }
    uint32_t TieOf(const CIRInstruction& ir, uint32_t destination, uint32_t offset);
    CSparseSet& LiveSetOf(uint32_t reg);

    void VisitBlock(const CIRFunction& function, const CBasicBlock& block);
    void Visit(const CIRInstruction& ir);

    void Insert(CSparseSet& live, const SIROperand& operand);
    void InsertSources(const CIRInstruction& ir);
    void InsertSourcesReadLate(const CIRInstruction& ir);
    void InsertCalleeReads(const CIRInstruction& ir);
    ErrorCode FindTies(const CIRInstruction& ir);
    void ConnectDestinations(const CIRInstruction& ir);
    void ConnectInOrder(const CIRInstruction& ir, const COrderedAccesses& accesses);
    void ConnectReturnAddress(const CIRInstruction& ir);
    void ConnectOverlaps(const CIRInstruction& ir);

    void Connect(uint32_t a, uint32_t b);
    void ConnectAll(uint32_t reg, const CSparseSet& live);
    void ConnectExcept(uint32_t reg, const CSparseSet& live, uint32_t except);
    void ConnectElsewhere(const CIRInstruction& ir, uint32_t reg, bool isOrdinary);

    const CIRProgram& program_;
    CInterferenceGraph& graph_;
    const CRegisterFootprints* const footprints_;
    ErrorCode status_ = ErrorCode::Success;

    // Registers alive at the instruction at hand, named by those that stand for their classes.
    CSparseSet live_;
    CSparseSet liveExtra_;
    CSparseSet elsewhere_; // alive in channels that follow another branch
    CSparseSet elsewhereExtra_;
    CWaitingRegisters waiting_; // keeps elsewhere_ and elsewhereExtra_ up to date
    // For each register that the instruction writes: the source register whose place it may take, or kNoTie.
    Array<uint32_t> ties_;
};

} // namespace OXA
