#include "passes/ssa/head_resolution.h"

#include "il/functions.h"
#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {
namespace {

template <class Visit>
void ForEachHead(const CIRProgram& program, Visit visit)
{
    ForEachBlock(program, [&visit](CBasicBlock& block) {
        for (CIRKind36Instruction& head : block.Heads())
            visit(head);
    });
}

// Functions that every other one may call return to all their callers at once, as the blocks see it. Merges
// behind them then seem to miss the values of ways that no program takes.
bool HasSharedFunctions(const CIRProgram& program)
{
    const CShaderILFunctionList* shared =
        program.host ? program.host->Functions(ILFunctionKind::Kind5) : nullptr;
    return shared && shared->Size() != 0;
}

constexpr uint32_t kNothingLearned = 0; // in the value that merges keep for passes
constexpr uint32_t kLearned = 1;

} // namespace

void CResolveHeadsPass::VisitProgram()
{
    if (HasSharedFunctions(program))
        ReplaceRedundantHeads();
    ForEachHead(program, [this](CIRKind36Instruction& head) { LearnFromValues(head); });
    Spread();
    ForEachHead(program, [this](CIRKind36Instruction& head) {
        if (!Ok(Status()))
            return;
        if (head.value == kNothingLearned)
            return DeclareResult(head);
        DeclareMissingValues(head);
        LearnPacking(head);
    });
}

uint32_t CResolveHeadsPass::FindOnlyValue(const CIRInstruction& head) const
{
    uint32_t only = 0;
    for (const SIRSource& source : head.AllSources()) {
        const CIRInstruction* value = chains.Definition(source.reg);
        if (!value || value == &head || value->opcode == IROpcode::DeclareRegister ||
            value->opcode == IROpcode::DeclareFlag || source.reg == only)
            continue;
        if (only != 0)
            return 0;
        only = source.reg;
    }
    return only;
}

void CResolveHeadsPass::ReplaceRedundantHeads()
{
    Array<RefPtr<CIRInstruction>> waiting;
    ForEachHead(program,
                [&](CIRKind36Instruction& head) { Check(waiting.PushBack(RefPtr<CIRInstruction>(&head))); });
    while (Ok(Status()) && !waiting.Empty()) {
        const RefPtr<CIRInstruction> head = waiting.PopBack();
        const uint32_t only = head->removed ? 0 : FindOnlyValue(*head);
        if (only == 0)
            continue;
        const uint32_t result = head->Destination(0).reg;
        for (CIRInstruction& user : chains.UsersOf(result))
            if (user.IsHeadMerge())
                Check(waiting.PushBack(RefPtr<CIRInstruction>(&user)));
        head->block->RemoveInstruction(*head);
        Check(chains.ReplaceRegister(result, only));
    }
}

// Returns whether there was something new.
bool CResolveHeadsPass::Learn(CIRKind36Instruction& head, const CIRInstruction& value, uint32_t reg)
{
    const uint8_t span = std::max(value.Destination(value.FindRegisterOperand(reg)).span,
                                  head.value == kLearned ? head.Destination(0).span : uint8_t{1});
    const uint8_t width = std::max(head.width, value.width);
    const bool noMask = head.noMask || value.noMask;
    if (head.value == kLearned && span == head.Destination(0).span && width == head.width &&
        noMask == head.noMask)
        return false;
    head.SetSpan(span);
    head.width = width;
    head.noMask = noMask;
    if (value.kind != IRKind::Declaration)
        head.channelGroup = value.channelGroup;
    head.value = kLearned;
    return true;
}

void CResolveHeadsPass::LearnFromValues(CIRKind36Instruction& head)
{
    bool isNew = false;
    head.value = kNothingLearned;
    for (const SIRSource& source : head.AllSources())
        if (const CIRInstruction* value = chains.Definition(source.reg); value && !value->IsHeadMerge())
            isNew |= Learn(head, *value, source.reg);
    if (isNew)
        Check(changed_.PushBack(&head));
}

void CResolveHeadsPass::Spread()
{
    while (Ok(Status()) && !changed_.Empty()) {
        const CIRKind36Instruction& head = *changed_.PopBack();
        const uint32_t result = head.Destination(0).reg;
        for (CIRInstruction& user : chains.UsersOf(result)) {
            if (!user.IsHeadMerge())
                continue;
            auto& reader = static_cast<CIRKind36Instruction&>(user);
            if (Learn(reader, head, result))
                Check(changed_.PushBack(&reader));
        }
    }
}

// Nobody defines any of its values.
void CResolveHeadsPass::DeclareResult(CIRKind36Instruction& head)
{
    CBasicBlock& block = *head.block;
    const uint32_t result = head.Destination(0).reg;
    const IROpcode opcode =
        head.opcode == IROpcode::HeadMergeFlag ? IROpcode::DeclareFlag : IROpcode::DeclareRegister;
    uint8_t span = 1;
    for (const CIRInstruction& user : chains.UsersOf(result))
        for (const SIRSource& source : user.AllSources())
            if (source.IsRegister(result))
                span = std::max(span, source.span);
    block.RemoveInstruction(head);
    Check(SuccessIf(
        block.InsertDeclarationBefore(block.FindFirstNonLeadingInstruction(true), result, span, opcode),
        ErrorCode::OutOfMemory));
}

// At the end of the way on which the value is missing.
void CResolveHeadsPass::DeclareMissingValues(CIRKind36Instruction& head)
{
    const Array<CBasicBlock*>& predecessors = head.block->predecessors;
    for (uint32_t i = 0; i < head.AllSourceCount() && Ok(Status()); ++i) {
        if (chains.Definition(head.Source(i).reg))
            continue;
        const bool isAtEdge = i < predecessors.Size();
        CBasicBlock& block = isAtEdge ? *predecessors[i] : *program.functions[0]->flowGraph->entry;
        CIRInstruction* place = isAtEdge ? block.FindEndPlace() : block.FindFirstNonLeadingInstruction(true);
        chains.Unregister(head);
        head.Source(i).reg = DeclareUndefinedRegister(head, i, block, place);
        Check(chains.Register(head));
    }
}

// The merge holds packed elements when all its values do.
void CResolveHeadsPass::LearnPacking(CIRKind36Instruction& head)
{
    SIRDestination& result = head.Destination(0);
    result.packing = head.Source(0).packing;
    for (const SIRSource& source : head.AllSources())
        result.packing = std::min(result.packing, source.packing);
    if (result.packing == Packing::Dword)
        return;
    for (CIRInstruction& user : chains.UsersOf(result.reg))
        for (SIRSource& source : user.Sources())
            if (source.IsRegister(result.reg))
                source.packing = std::max(source.packing, result.packing);
}

} // namespace OXA
