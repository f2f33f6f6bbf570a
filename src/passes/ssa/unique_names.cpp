/*
 * Walks each function down its dominator tree and gives every register write a new number, while a
 * table from old numbers to current names tells what each read now refers to. Changes to that
 * table are logged and undone when the walk leaves a block, so a block sees only names from itself
 * and its dominators. At the end of each block the current names go into the phis that its edges
 * lead to, and at a call into those at the callee's entry. The phis must therefore be in place
 * before the first walk, and the definition-use chains are built once all names are final.
 */
#include "passes/ssa/unique_names.h"

#include "ir/classes/control/declaration.h"
#include "ir/classes/control/subroutine.h"
#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"
#include "passes/base/recompute_features.h"
#include "passes/ssa/phi_placement.h"

#include <algorithm>

namespace OXA {

void CUniqueNamesPass::VisitProgram()
{
    // The chains stay off while registers still change their numbers. BuildChains switches them on
    // again, which a failure on the way prevents.
    chains.enabled = false;
    program.valid.liveness = program.valid.allNeeded = false;
    program.context->registers = {0, program.context->registers.used + 1}; // 0 is no name
    NamePayloadRegisters();
    if (program.functions.Size() > 1) {
        FindForms();
        Check(ConnectFunctions(program));
    }
    // All phis are placed before any function is walked: FillPhi finds their values by the old
    // number in mergedRegister.
    ForEachFunction(program, [this](CIRFunction& function) {
        if (function.flowGraph->BlockCount() > 1 && Ok(Status()))
            Check(PlacePhis(function));
    });
    ForEachFunction(program, [this](CIRFunction& function) { VisitFunction(function); });
    DefineUndefinedPayload();
    if (Ok(Status()))
        Check(BuildChains(program, !program.IsSingleBlock()));
}

void CUniqueNamesPass::NamePayloadRegisters()
{
    // Entered without SetName, so closing a block never takes these names away and each function
    // starts with them.
    for (CIRInstruction& ir : program.declarations) {
        const uint32_t reg = ir.Destination(0).reg;
        const SName name = Rename(ir.Destination(0));
        Check(names_.SetAt(reg, name));
        Check(declared_.SetAt(reg, name));
    }
}

// Declares undefined inputs in the code: the thread brings no value for them, so they need no payload.
void CUniqueNamesPass::DefineUndefinedPayload()
{
    CBasicBlock& entry = *program.functions[0]->flowGraph->entry;
    for (CIRInstruction& ir : program.declarations) {
        if (As<CIRPayloadDeclaration>(ir).payloadKind != PayloadKind::Undefined)
            continue;
        const SIRDestination& declared = ir.Destination(0);
        CIRInstruction* declaration = entry.InsertDeclarationBefore(
            entry.FindFirstNonLeadingInstruction(true), declared.reg, declared.span);
        if (!Check(SuccessIf(declaration, ErrorCode::OutOfMemory)))
            return;
        // Copy first, remove afterwards: declared refers to the destination inside the instruction
        // that goes.
        declaration->Destination(0) = declared;
        program.declarations.Remove(ir);
    }
}

// --- The walk down the dominator tree.

void CUniqueNamesPass::VisitFunction(CIRFunction& function)
{
    const SFlowTables& tables = function.flowGraph->Tables();
    if (!Check(edges_.Reset(tables.code.Size())))
        return;
    for (const CBasicBlock* block : tables.code)
        if (tables.predecessors.Of(block->number).size() > 1)
            Check(edges_.Add(*block));
    // A block comes after its immediate dominator, so path_ holds exactly the chain of dominators
    // once the finished branches are closed. If A dominates the siblings B and C, reaching C
    // closes B, and C finds the names as A left them.
    for (CBasicBlock* block = function.flowGraph->entry; block && Ok(Status());
         block = block->NextInDominatorTree()) {
        while (!path_.Empty() && path_.Back().block != block->ImmediateDominator())
            CloseBlock();
        if (!Check(path_.PushBack({block, replaced_.Size()})))
            break;
        VisitBlock(*block);
        // The copies need the names at the end of the exit block, so they follow its visit and
        // precede its closing.
        if (block == function.flowGraph->exit)
            CopyOutputs(function);
        // What a register is called after the last instruction is what this block hands to the
        // phis behind its edges.
        edges_.ForEachPhi(block->number, [this](CIRPhi& phi, uint32_t source) { FillPhi(phi, source); });
    }
    while (!path_.Empty())
        CloseBlock();
    // Phis without sources can be completed only now, for the edge that closes a loop comes from a
    // block that the walk reaches after the phi.
    for (const CBasicBlock* block : tables.code)
        for (CIRPhi& phi : block->Phis())
            if (phi.AllSourceCount() == 0 && Ok(Status()))
                SetArrivals(phi, block->predecessors.Size());
    arrivals_.Clear();
}

void CUniqueNamesPass::VisitBlock(CBasicBlock& block)
{
    for (CIRInstruction& ir : block.Instructions())
        if (Ok(Status()))
            Visit(ir);
}

void CUniqueNamesPass::CloseBlock()
{
    // The newest entry is undone first. If a block named register 7 first 40 and then 41, the log
    // holds "none" and then 40; popping restores 40 and then "none", while the other direction
    // would leave 40 behind.
    const uint32_t before = path_.PopBack().replacedNames;
    while (replaced_.Size() > before) {
        const SReplacedName last = replaced_.PopBack();
        names_[last.reg] = last.name;
    }
}

CUniqueNamesPass::SName CUniqueNamesPass::Rename(SIRDestination& destination) const
{
    destination.reg = program.NewRegister();
    return {destination.reg, destination.span, destination.packing};
}

// Changes during the walk must go through here, or CloseBlock could not undo them.
void CUniqueNamesPass::SetName(uint32_t reg, const SName& name)
{
    const SName before = names_.Get(reg);
    if (Check(names_.SetAt(reg, name)))
        Check(replaced_.PushBack({reg, before}));
}

// Sources are renamed before destinations, so an instruction that reads and writes the same
// register still reads the old value. Sources of phis are left alone, as they belong to the ends
// of other blocks or to calls; a callee may thus be walked before or after its callers.
bool CUniqueNamesPass::Visit(CIRInstruction& ir)
{
    if (!ir.IsPhi()) {
        const SName value = RenameSources(ir);
        if (IsPlainCopy(ir)) {
            const SIRDestination& copy = ir.Destination(0);
            // The old number of the copy now leads to the name of the original, and no new
            // register is taken.
            SName name = value;
            name.packing = std::max(copy.packing, ir.Source(0).packing);
            SetName(copy.reg, name);
            ir.block->RemoveInstruction(ir);
            return false;
        }
    }
    for (SIRDestination& destination : ir.AllDestinations()) {
        if (!destination.IsRegister())
            continue;
        const uint32_t reg = destination.reg;
        SetName(reg, Rename(destination));
    }
    if (CIRFunction* callee = FindCallee(program, ir))
        PassCall(As<CIRSubroutine>(ir), *callee);
    return false;
}

CUniqueNamesPass::SName CUniqueNamesPass::FindName(CIRInstruction& ir, uint32_t source)
{
    const uint32_t reg = ir.Source(source).reg;
    // Some instructions want the payload value even where the code has since written the same
    // register, so the current name would be wrong for them.
    const SName declared = declared_.Get(reg);
    if (declared.reg != 0 && ir.ReadsDeclaredRegisters())
        return declared;
    if (const SName name = names_.Get(reg); name.reg != 0)
        return name;
    // Later reads in this block and in those it dominates share the declaration. A sibling block
    // gets one of its own, since the name is dropped when this block closes.
    SetName(reg, {DeclareUndefinedRegister(ir, source, *ir.block, &ir)});
    return names_.Get(reg);
}

// Returns the name of the last source.
CUniqueNamesPass::SName CUniqueNamesPass::RenameSources(CIRInstruction& ir)
{
    SName name;
    for (uint32_t i = 0; i < ir.AllSourceCount(); ++i) {
        SIRSource& source = ir.Source(i);
        if (!source.IsRegister())
            continue;
        name = FindName(ir, i);
        if (i < ir.SourceCount())
            source.packing = std::max(source.packing, name.packing);
        source.reg = name.reg;
    }
    return name;
}

// Whether readers of the copy may as well read the original.
bool CUniqueNamesPass::IsPlainCopy(const CIRInstruction& ir)
{
    // Any difference in size, layout or channels between the two sides, and any change to the
    // value, keeps the copy. A partial write mask does too, since the reader would otherwise see
    // components that were never copied.
    if (!ir.IsMove() || ir.noMask || ir.AllSourceCount() != 1 || ir.AllDestinationCount() != 1 ||
        !ir.block->IsOutsideMarkedRegion())
        return false;
    const SIRDestination& copy = ir.Destination(0);
    const SIRSource& source = ir.Source(0);
    const bool isWhole = source.IsRegister() && source.span == copy.span && source.element == 0 &&
                         source.halfStride == copy.halfStride && !source.elementSelected &&
                         !source.quadReplicated && source.swizzle == kIdentitySwizzle &&
                         copy.writeMask == kAllComponents;
    return isWhole && !source.HasModifier() && !copy.saturate;
}

// --- Between functions.

void CUniqueNamesPass::PassCall(CIRSubroutine& call, CIRFunction& callee)
{
    // The site number is also the index of the source that this call fills in each phi at the
    // callee's entry.
    call.site = callee.registers.callSite++;
    for (CIRPhi& phi : callee.flowGraph->entry->Phis())
        FillPhi(phi, call.site);
    // Taken before DeclareResult asks for one new register per output, so the results follow from
    // here in the order of the callee's outputs.
    call.firstResult = program.context->registers.Bound();
    for (const uint32_t reg : callee.registers.outputs)
        DeclareResult(call, reg);
}

// An array of registers may be written as one value, to be indexed, and falls apart again before its block
// ends. So only the last write of each block tells how many registers functions hand on.
void CUniqueNamesPass::FindForms()
{
    uint32_t number = 0; // of the block
    ForEachBlock(program, [&](const CBasicBlock& block) {
        // Counts from 1, so that the initial lastWriter of 0 matches no block.
        ++number;
        for (const CIRInstruction& ir : block.Instructions().Reversed())
            for (const SIRDestination& destination : ir.AllDestinations()) {
                if (!destination.IsRegister())
                    continue;
                const SForm form = forms_.Get(destination.reg);
                // The walk runs backwards, so the first write met in a block is its last. If a
                // block writes a register with span 4 and later with span 1, only the 1 counts; a
                // last write of span 2 in another block then raises the result to 2. Channel group
                // and isShared gather from all writes instead.
                Check(forms_.SetAt(
                    destination.reg,
                    {.lastWriter = number,
                     .channelGroup = std::max(form.channelGroup, ir.channelGroup),
                     .span = form.lastWriter == number ? form.span : std::max(form.span, destination.span),
                     .isShared = form.isShared || ir.kind == IRKind::FieldWrite}));
            }
    });
}

uint8_t CUniqueNamesPass::SpanOfOutput(uint32_t reg) const
{
    if (program.extraRegisters.TestBit(reg))
        return 1;
    return std::max(static_cast<uint8_t>(program.context->registersPerValue), forms_.Get(reg).span);
}

// An output gets another value with every call. So each call has a result of its own, which has nothing to do
// with the output until registers are allocated.
void CUniqueNamesPass::DeclareResult(CIRInstruction& call, uint32_t reg)
{
    const bool isFlag = program.extraRegisters.TestBit(reg);
    const SName result{.reg = program.NewRegister(), .span = SpanOfOutput(reg)};
    RefPtr<CIRInstruction> declaration = CreateInstruction(program.home, IROpcode::DeclareRegisterBlock, 0,
                                                           {.registers = isFlag ? 0u : result.span});
    if (!Check(SuccessIf(bool(declaration), ErrorCode::OutOfMemory)) ||
        (isFlag && !Check(declaration->AppendExtraDestination())))
        return;
    // A flag goes into the extra destination, which stands behind the ordinary one, hence index 1.
    declaration->Destination(isFlag).reg = result.reg;
    declaration->sourceIndex = call.sourceIndex;
    declaration->channelGroup = forms_.Get(reg).channelGroup;
    declaration->noMask = forms_.Get(reg).isShared;
    Check(call.block->InsertInstructionAfter(call, std::move(declaration)));
    SetName(reg, result);
}

// Copies the outputs to names of their own at the end of the function.
void CUniqueNamesPass::CopyOutputs(const CIRFunction& function)
{
    CBasicBlock& exit = *function.flowGraph->exit;
    SIRDestination output;
    // Outputs take consecutive numbers in the order of the list: the third one becomes
    // firstOutputName + 2.
    output.reg = function.registers.firstOutputName;
    for (const uint32_t reg : function.registers.outputs) {
        const SName value = names_.Get(reg);
        output.span = SpanOfOutput(reg);
        CIRInstruction* place = exit.FindEndPlace();
        CIRInstruction* copy = program.extraRegisters.TestBit(reg)
                                   ? exit.InsertFlagCopyBefore(place, simdMode_, output.reg, value.reg)
                                   : exit.InsertMoveBefore(place, simdMode_, output, value.reg);
        if (!Check(SuccessIf(copy, ErrorCode::OutOfMemory)))
            return;
        copy->Source(0).packing = value.packing;
        copy->channelGroup = forms_.Get(reg).channelGroup;
        copy->noMask = forms_.Get(reg).isShared;
        copy->precise = true; // its readers are still to come
        ++output.reg;
    }
}

void CUniqueNamesPass::FillPhi(CIRPhi& phi, uint32_t way)
{
    const SName name = names_.Get(phi.mergedRegister);
    // Nothing defines the register on this way. The source stays empty, and CResolvePhisPass
    // declares a value later.
    if (name.reg == 0)
        return;
    if (phi.AllSourceCount() == 0)
        return NoteArrival(phi, way, name);
    phi.Source(way).reg = name.reg;
    phi.Source(way).packing = name.packing;
}

// The walk comes to most ways in their order, or from the last one on.
void CUniqueNamesPass::NoteArrival(CIRPhi& phi, uint32_t way, const SName& name)
{
    // Until SetArrivals runs, phi.value is the index of the phi's latest entry plus 1, and 0 means
    // none. Neighbouring ways with the same name share an entry: ways 4, 5 and 6 with register 30
    // grow [4, 5) to [4, 7), and coming from 6 down to 4 gives the same range.
    if (phi.value != 0) {
        SArrival& last = arrivals_[phi.value - 1];
        const bool isNext = way == last.past, isBefore = way + 1 == last.first;
        if ((isNext || isBefore) && last.reg == name.reg && last.packing == name.packing) {
            isNext ? ++last.past : --last.first;
            return;
        }
    }
    if (Check(arrivals_.PushBack({name.reg, name.packing, way, way + 1, phi.value})))
        phi.value = arrivals_.Size();
}

// Turns the linked entries into runs that cover all ways from 0 without a gap. With 10 ways,
// register 30 on [2, 5) and 31 on [5, 9), the runs end at 2 (unset), 5 (30), 9 (31) and 10
// (unset). A phi that nothing reached gets a single unset run.
void CUniqueNamesPass::SetArrivals(CIRPhi& phi, uint32_t ways)
{
    order_.Clear();
    for (uint32_t i = phi.value; i != 0; i = arrivals_[i - 1].before)
        Check(order_.PushBack(i - 1));
    std::ranges::sort(order_, {}, [this](uint32_t arrival) { return arrivals_[arrival].first; });
    sources_.Clear();
    SIRSource unset;
    unset.span = phi.Destination(0).span;
    uint32_t way = 0;
    for (const uint32_t i : order_) {
        const SArrival& arrival = arrivals_[i];
        if (way != arrival.first)
            Check(CIRPhi::AddArrival(sources_, unset, arrival.first));
        SIRSource source = unset;
        source.reg = arrival.reg;
        source.packing = arrival.packing;
        way = arrival.past;
        Check(CIRPhi::AddArrival(sources_, source, way));
    }
    if (way != ways)
        Check(CIRPhi::AddArrival(sources_, unset, ways));
    if (Ok(Status()))
        Check(phi.SetArrivals(sources_));
}

ErrorCode BuildChains(CIRProgram& program, bool countsFeatures)
{
    CDefUseChains& chains = program.chains;
    ErrorCode status = chains.Reset(program.context->registers.Bound());
    chains.enabled = true;
    program.features.enabled |= countsFeatures;
    // Payload declarations stand in a list outside the blocks, so the walk over blocks would miss
    // them.
    for (CIRInstruction& ir : program.declarations)
        Merge(status, chains.Register(ir));
    ForEachBlock(program, [&](CBasicBlock& block) {
        if (countsFeatures)
            CRecomputeFeaturesPass::RecordBlock(program.features, block);
        for (CIRInstruction& ir : block.Instructions()) {
            // A failure does not end the walk; it is merged into the status that the caller gets.
            Merge(status, chains.Register(ir));
            if (countsFeatures)
                program.features.Record(ir);
        }
    });
    return status;
}

} // namespace OXA
