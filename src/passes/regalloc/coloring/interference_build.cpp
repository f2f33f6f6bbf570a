#include "passes/regalloc/coloring/interference_build.h"

#include "ir/classes/control/subroutine.h"
#include "ir/values/access_collector.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/spill_code.h"

#include <algorithm>

namespace OXA {

// What an instruction reads and writes, native instruction by native instruction.
class COrderedAccesses : public CChannelAccessCollector
{
public:
    using CChannelAccessCollector::CChannelAccessCollector;

    void EndInstruction() override
    {
        for (const Accesses* accesses : {&regular_, &extra_})
            for (const SChannelAccess& read : accesses->reads)
                Merge(status, all.PushBack(read));
        for (const Accesses* accesses : {&regular_, &extra_})
            for (const SChannelAccess& write : accesses->writes)
                Merge(status, all.PushBack(write));
        Merge(status, SuccessIf(IsComplete(), ErrorCode::OutOfMemory));
        Clear();
    }

    // In the order of the native instructions; the reads of each come before its writes.
    Array<SChannelAccess> all;
    ErrorCode status = ErrorCode::Success;
};

ErrorCode CInterferenceBuilder::Run()
{
    if (footprints_)
        Merge(status_, waiting_.Initialize(graph_.registerCount));
    if (!Ok(status_))
        return status_;
    for (const RefPtr<CIRFunction>& function : program_.functions)
        if (function && function->flowGraph)
            for (const CBasicBlock& block : function->flowGraph->Blocks().Reversed())
                VisitBlock(*function, block);
    graph_.CompleteInterferences();
    Merge(status_, program_.pool.Status());
    return status_;
}

CSparseSet& CInterferenceBuilder::LiveSetOf(uint32_t reg)
{
    return program_.extraRegisters.TestBit(reg) ? liveExtra_ : live_;
}

void CInterferenceBuilder::Connect(uint32_t a, uint32_t b)
{
    if (a != b)
        graph_.AddNeighbour(a, b);
}

void CInterferenceBuilder::ConnectAll(uint32_t reg, const CSparseSet& live)
{
    for (const uint32_t other : live)
        Connect(reg, other);
}

void CInterferenceBuilder::ConnectExcept(uint32_t reg, const CSparseSet& live, uint32_t except)
{
    for (const uint32_t other : live)
        if (other != except)
            Connect(reg, other);
}

void CInterferenceBuilder::ConnectElsewhere(const CIRInstruction& ir, uint32_t reg, bool isOrdinary)
{
    if (!isOrdinary) {
        if (UsesWholeFlag(ir))
            ConnectAll(reg, elsewhereExtra_);
        return;
    }
    for (const uint32_t other : elsewhere_)
        if (!footprints_->Agree(reg, other))
            Connect(reg, other);
}

void CInterferenceBuilder::Insert(CSparseSet& live, const SIROperand& operand)
{
    for (uint32_t i = 0; i < operand.span; ++i)
        Merge(status_, live.Insert(ClassOf(operand.reg + i)));
}

void CInterferenceBuilder::VisitBlock(const CIRFunction& function, const CBasicBlock& block)
{
    for (CSparseSet* set : {&live_, &liveExtra_})
        set->Clear();
    for (const uint32_t reg : block.registers.liveOut)
        Merge(status_, LiveSetOf(reg).Insert(ClassOf(reg)));
    if (footprints_)
        Merge(status_, waiting_.MoveTo(
                           block.elsewhere, [this](uint32_t reg) { return ClassOf(reg); },
                           [this](uint32_t reg) {
                               const bool isExtra = program_.extraRegisters.TestBit(reg);
                               Merge(status_, (isExtra ? elsewhereExtra_ : elsewhere_).Insert(reg));
                           },
                           [this](uint32_t reg) {
                               elsewhere_.Remove(reg);
                               elsewhereExtra_.Remove(reg);
                           }));

    for (const CIRInstruction& ir : block.Instructions().Reversed()) {
        if (!Ok(status_))
            return;
        Visit(ir);
    }
    // Registers that are alive when the program starts interfere, whether or not an instruction writes them.
    if (&block == function.flowGraph->entry && function.isMain)
        for (const CSparseSet* live : {&live_, &liveExtra_})
            for (const uint32_t reg : *live)
                ConnectAll(reg, *live);
}

void CInterferenceBuilder::Visit(const CIRInstruction& ir)
{
    if (ir.IsCopyWithinClass(&graph_.classes)) {
        InsertSources(ir);
        return;
    }
    if (program_.emitter && ir.HasRegisterAccessRecord()) {
        COrderedAccesses accesses(ir);
        const bool isKnown = ir.RecordRegisterAccesses(*program_.emitter, accesses);
        Merge(status_, accesses.status);
        if (isKnown) {
            ConnectInOrder(ir, accesses);
            return;
        }
    }
    Merge(status_, FindTies(ir));
    if (!Ok(status_))
        return;
    InsertSourcesReadLate(ir);
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        Insert(i < ir.DestinationCount() ? live_ : liveExtra_, ir.Destination(i));
    ConnectDestinations(ir);
    ConnectReturnAddress(ir);
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part)
            (i < ir.DestinationCount() ? live_ : liveExtra_).Remove(ClassOf(ir.Destination(i).reg + part));
    ForEachCallResult(program_, ir, [this](uint32_t reg) { LiveSetOf(reg).Remove(ClassOf(reg)); });
    InsertSources(ir);
    InsertCalleeReads(ir);
    // Code for 16 channels may run in two parts, the first of which writes before the second one reads.
    if (ir.IsMultiRegisterMove() || ir.width == 16)
        ConnectOverlaps(ir);
}

void CInterferenceBuilder::InsertSources(const CIRInstruction& ir)
{
    for (uint32_t i = 0; i < ir.AllSourceCount(); ++i)
        Insert(i < ir.SourceCount() ? live_ : liveExtra_, ir.Source(i));
}

void CInterferenceBuilder::InsertSourcesReadLate(const CIRInstruction& ir)
{
    if (ReadsAfterWriting(ir)) {
        InsertSources(ir);
        return;
    }
    // Tied sources are read last, to put old components back over what the code computed meanwhile.
    for (uint32_t i = 0; i < ir.TiedSourceCount(); ++i)
        Insert(live_, ir.TiedSource(i));
    // The second eight channels read the element when the first have got their results.
    if (ir.width == 16)
        for (const SIRSource& source : ir.Sources())
            if (source.elementSelected)
                Insert(live_, source);
}

// The register from which a destination takes its value, when both may be one.
uint32_t CInterferenceBuilder::TieOf(const CIRInstruction& ir, uint32_t destination, uint32_t offset)
{
    const SIRTie tie = ir.GetTiedSource(destination, offset);
    if (!tie || !ir.Source(tie.source).IsRegister())
        return kNoTie;
    const uint32_t tied = ClassOf(ir.Source(tie.source).reg + tie.offset);
    const CSparseSet& live = destination < ir.DestinationCount() ? live_ : liveExtra_;
    if (!tie.IsCopy() && live.Contains(tied))
        return kNoTie;
    return MayTakeOver(ir, tie, destination, offset, graph_.classes) ? tied : kNoTie;
}

ErrorCode CInterferenceBuilder::FindTies(const CIRInstruction& ir)
{
    ties_.Clear();
    if (!ir.NeedsTiedSources())
        return ErrorCode::Success;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part)
            Merge(status, ties_.PushBack(TieOf(ir, i, part)));
    return status;
}

void CInterferenceBuilder::ConnectDestinations(const CIRInstruction& ir)
{
    uint32_t written = 0;
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i) {
        const bool isOrdinary = i < ir.DestinationCount();
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part, ++written) {
            const uint32_t reg = ClassOf(ir.Destination(i).reg + part);
            ConnectExcept(reg, isOrdinary ? live_ : liveExtra_,
                          written < ties_.Size() ? ties_[written] : kNoTie);
            ConnectElsewhere(ir, reg, isOrdinary);
        }
    }
}

void CInterferenceBuilder::ConnectInOrder(const CIRInstruction& ir, const COrderedAccesses& accesses)
{
    for (uint32_t i = accesses.all.Size(); i-- > 0;) {
        const SChannelAccess& access = accesses.all[i];
        const bool isOrdinary =
            access.operand < (access.isDestination ? ir.DestinationCount() : ir.SourceCount());
        CSparseSet& live = isOrdinary ? live_ : liveExtra_;
        const uint32_t reg = accesses.FindChannelRoot(access, graph_.classes);
        if (!access.isWrite) {
            Merge(status_, live.Insert(reg));
            continue;
        }
        const bool mayBeTied = access.isDestination && ir.NeedsTiedSources();
        ConnectExcept(reg, live, mayBeTied ? TieOf(ir, access.operand, access.channel) : kNoTie);
        live.Remove(reg);
        ConnectElsewhere(ir, reg, isOrdinary);
    }
}

// A destination register that is written before a later source register is read interferes with it.
void CInterferenceBuilder::ConnectOverlaps(const CIRInstruction& ir)
{
    for (const SIRDestination& destination : ir.Destinations()) {
        for (const SIRSource& source : ir.Sources()) {
            const bool isScalar = source.span == 1 && destination.span > 1;
            if (!source.IsRegister() || (source.span != destination.span && !isScalar))
                continue;
            for (uint32_t i = 0; i + 1 < destination.span; ++i)
                for (uint32_t k = isScalar ? 0 : i + 1; k < source.span; ++k)
                    Connect(ClassOf(destination.reg + i), ClassOf(source.reg + k));
        }
    }
}

// A call writes its return address to a register that it names as a source, whatever channels run it. The
// callee's own writes are seen there: what is alive behind the call is alive at the end of the function.
void CInterferenceBuilder::ConnectReturnAddress(const CIRInstruction& ir)
{
    if (!FindCallee(program_, ir))
        return;
    for (const SIRSource& source : ir.Sources())
        for (uint32_t part = 0; part < source.span; ++part)
            ConnectAll(ClassOf(source.reg + part), elsewhere_);
}

void CInterferenceBuilder::InsertCalleeReads(const CIRInstruction& ir)
{
    if (const CIRFunction* callee = FindCallee(program_, ir))
        for (const uint32_t reg : callee->registers.liveIn)
            Merge(status_, LiveSetOf(reg).Insert(ClassOf(reg)));
}

} // namespace OXA
