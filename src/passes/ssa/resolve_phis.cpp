#include "passes/ssa/resolve_phis.h"

#include "il/functions.h"
#include "passes/base/merge_limits.h"
#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {
namespace {

template <class Visit>
void ForEachPhi(const CIRProgram& program, Visit visit)
{
    ForEachBlock(program, [&visit](CBasicBlock& block) {
        for (CIRPhi& phi : block.Phis())
            visit(phi);
    });
}

// Functions that every other one may call return to all their callers at once, as the blocks see it. Phis
// behind the calls then seem to lack values on ways that no program takes, though one value always reaches
// them.
bool HasSharedFunctions(const CIRProgram& program)
{
    const CShaderILFunctionList* shared =
        program.host ? program.host->Functions(ILFunctionKind::Shared) : nullptr;
    return shared && shared->Size() != 0;
}

constexpr uint32_t kNothingLearned = 0; // in CIRPhi::value
constexpr uint32_t kLearned = 1;

} // namespace

void CResolvePhisPass::VisitProgram()
{
    if (HasSharedFunctions(program))
        ReplaceRedundantPhis();
    Check(merged_.Resize(chains.DefinitionCount()));
    ForEachPhi(program, [this](CIRPhi& phi) { LearnFromValues(phi); });
    Spread();
    for (CIRPhi* phi : incomplete_) {
        if (!Ok(Status()))
            return;
        if (phi->value == kNothingLearned)
            DeclareResult(*phi);
        else
            DeclareMissingValues(*phi);
    }
    if (arePacked_)
        ForEachPhi(program, [this](CIRPhi& phi) { LearnPacking(phi); });
}

void CResolvePhisPass::ReplaceRedundantPhis()
{
    Array<RefPtr<CIRInstruction>> waiting;
    ForEachPhi(program, [&](CIRPhi& phi) { Check(waiting.PushBack(RefPtr<CIRInstruction>(&phi))); });
    while (Ok(Status()) && !waiting.Empty()) {
        const RefPtr<CIRInstruction> phi = waiting.PopBack();
        const uint32_t only = phi->removed ? 0 : FindOnlyValue(*phi);
        if (only == 0)
            continue;
        const uint32_t result = phi->Destination(0).reg;
        for (CIRInstruction& user : chains.UsersOf(result))
            if (user.IsPhi())
                Check(waiting.PushBack(RefPtr<CIRInstruction>(&user)));
        phi->block->RemoveInstruction(*phi);
        Check(chains.ReplaceRegister(result, only));
    }
}

// Returns whether there was something new.
bool CResolvePhisPass::Learn(CIRPhi& phi, const CIRInstruction& value, uint32_t reg)
{
    const uint8_t span = std::max(value.Destination(value.FindRegisterOperand(reg)).span,
                                  phi.value == kLearned ? phi.Destination(0).span : uint8_t{1});
    const uint8_t width = std::max(phi.width, value.width);
    const bool noMask = phi.noMask || value.noMask;
    // Declarations may not know their channel group.
    const uint8_t group = std::max(phi.channelGroup, value.channelGroup);
    if (phi.value == kLearned && span == phi.Destination(0).span && width == phi.width &&
        noMask == phi.noMask && group == phi.channelGroup)
        return false;
    phi.SetSpan(span);
    phi.width = width;
    phi.noMask = noMask;
    phi.channelGroup = group;
    phi.value = kLearned;
    return true;
}

// Notes on the way what is left to do, so that most phis are looked at only once.
void CResolvePhisPass::LearnFromValues(CIRPhi& phi)
{
    const uint32_t missingBefore = missing_;
    phi.value = kNothingLearned;
    for (uint32_t i = 0; i < phi.AllSourceCount(); ++i) {
        const SIRSource& source = phi.Source(i);
        arePacked_ |= source.packing != Packing::Dword;
        const CIRInstruction* value = chains.Definition(source.reg);
        if (!value)
            missing_ += phi.PastWaysOf(i) - phi.FirstWayOf(i);
        else if (value->IsPhi())
            Check(merged_.Set(source.reg));
        else
            Learn(phi, *value, source.reg);
    }
    if (phi.value == kLearned)
        Check(changed_.PushBack(phi.Destination(0).reg));
    if (phi.value == kNothingLearned || missing_ != missingBefore)
        Check(incomplete_.PushBack(&phi));
}

void CResolvePhisPass::Spread()
{
    while (Ok(Status()) && !changed_.Empty()) {
        const uint32_t result = changed_.PopBack();
        if (!merged_.Test(result))
            continue;
        const CIRInstruction& phi = *chains.Definition(result);
        for (CIRInstruction& user : chains.UsersOf(result)) {
            if (!user.IsPhi())
                continue;
            auto& reader = As<CIRPhi>(user);
            if (Learn(reader, phi, result))
                Check(changed_.PushBack(reader.Destination(0).reg));
        }
    }
}

// Replaces a phi by a declaration, for nothing defines any of its values.
void CResolvePhisPass::DeclareResult(CIRPhi& phi)
{
    CBasicBlock& block = *phi.block;
    const uint32_t result = phi.Destination(0).reg;
    const IROpcode opcode =
        phi.opcode == IROpcode::PhiFlag ? IROpcode::DeclareFlag : IROpcode::DeclareRegister;
    uint8_t span = 1;
    for (const CIRInstruction& user : chains.UsersOf(result))
        for (const SIRSource& source : user.AllSources())
            if (source.IsRegister(result))
                span = std::max(span, source.span);
    block.RemoveInstruction(phi);
    Check(SuccessIf(
        block.InsertDeclarationBefore(block.FindFirstNonLeadingInstruction(true), result, span, opcode),
        ErrorCode::OutOfMemory));
}

// Declares each missing value at the end of the predecessor that it should come from. Where hundreds of ways
// meet, as cases of a switch do, each may have a variable of its own: one declaration in front of all ways
// then does for those that leave a variable unset. It takes a register on all of them, though, which few
// variables are spared.
void CResolvePhisPass::DeclareMissingValues(CIRPhi& phi)
{
    // Maybe thousands, which the chains learn at once.
    missingWays_.Clear();
    Check(phi.ListWays(ways_));
    for (uint32_t way = 0; way < ways_.Size(); ++way)
        if (!chains.Definition(ways_[way].reg))
            Check(missingWays_.PushBack(way));
    if (missingWays_.Empty() || !Ok(Status()))
        return;
    const bool isShared =
        missingWays_.Size() > SMergeLimits::mostWays && missing_ > SMergeLimits::MostOnWays();
    CBasicBlock* const ahead = isShared ? phi.block->ImmediateDominator() : nullptr;
    uint32_t shared = 0; // the register that is declared there
    const auto declareAt = [&](CBasicBlock& block, CIRInstruction* place) {
        return DeclareUndefinedRegister(phi, 0, block, place); // all sources are alike
    };
    const BlockEdges& predecessors = phi.block->predecessors;
    CBasicBlock& start = *program.functions[0]->flowGraph->entry;
    chains.Unregister(phi);
    for (const uint32_t way : missingWays_) {
        uint32_t& reg = ways_[way].reg;
        if (way >= predecessors.Size()) // from a call of the function that the phi begins
            reg = declareAt(start, start.FindFirstNonLeadingInstruction(true));
        else if (!ahead)
            reg = declareAt(*predecessors[way], predecessors[way]->FindEndPlace());
        else
            reg = shared = shared != 0 ? shared : declareAt(*ahead, ahead->FindEndPlace());
    }
    Check(phi.SetWays(ways_));
    Check(chains.Register(phi));
}

// The phi holds packed elements when all its values do.
void CResolvePhisPass::LearnPacking(CIRPhi& phi)
{
    SIRDestination& result = phi.Destination(0);
    result.packing = phi.Source(0).packing;
    for (const SIRSource& source : phi.AllSources())
        result.packing = std::min(result.packing, source.packing);
    if (result.packing == Packing::Dword)
        return;
    for (CIRInstruction& user : chains.UsersOf(result.reg))
        for (SIRSource& source : user.Sources())
            if (source.IsRegister(result.reg))
                source.packing = std::max(source.packing, result.packing);
}

} // namespace OXA
