/*
 * Turns the instructions of an eight-channel program into copies for sixteen channels, and in the
 * next compile puts these in place of the originals. VisitProgram first sorts out the registers
 * that the whole thread shares, then copies declarations and blocks in order: an instruction is
 * cloned as it is, widened, or sent out as two halves, and the first that allows none of these
 * drops the saved form. Copies keep the register numbers of their originals, so the sets and maps
 * of the pass are keyed by these. RestoreWidenedForm relies on the register count that a complete
 * save leaves behind.
 */
#include "passes/transform/widened_form.h"

#include "ir/classes/control/declaration.h"
#include "ir/classes/factories.h"
#include "ir/classes/message/surface_access.h"
#include "ir/program/translation_context.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "passes/base/program_walks.h"

#include <algorithm>
#include <ranges>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kNarrow = 8, kWide = 16; // channels

// What becomes of an instruction that serves the channels of a thread.
enum class Form : uint8_t
{
    None,
    Whole,  // one for all of them
    Halves, // one for all, or else two for eight channels each
    Thread, // serves the thread, whatever its width
};

struct FormRow
{
    IRKind kind;
    Form form;
    IROpcode first = IROpcode::None; // of the opcodes that have it; None: all of the kind
    // Defaults to the opcode before it, so a row with one opcode covers just that one. Ranges
    // follow the order of the enumerators.
    IROpcode last = first;
};

// The commonest come first.
constexpr FormRow kForms[] = {
    {IRKind::ScalarAlu, Form::Whole},
    {IRKind::Transfer, Form::Whole, RegisterMove, FlagRead},
    {IRKind::Phi, Form::Whole},
    {IRKind::ControlFlow, Form::Whole},
    {IRKind::ScalarCompare, Form::Whole},
    {IRKind::Transfer, Form::Whole, BoundScatteredRead},
    {IRKind::Transfer, Form::Whole, NonZeroToFlag, BroadcastQuad},
    {IRKind::Transfer, Form::Whole, UnpackByteLowest, UnpackWordHigh},
    {IRKind::Transfer, Form::Whole, KeepAlive},
    {IRKind::Transfer, Form::Whole, TypedMove},
    {IRKind::Transfer, Form::Thread, RoundingModeTowardZero, DenormModeKeep},
    {IRKind::RegisterSplit, Form::Whole, RegisterSplit},
    {IRKind::EndOfThread, Form::Thread},
    {IRKind::Sample, Form::Halves, SampleLoadBuffer, SampleLoadUav},
    {IRKind::PackWide, Form::Whole},
    {IRKind::UnpackWide, Form::Whole},
    {IRKind::SurfaceRead, Form::Halves},
    {IRKind::SurfaceWrite, Form::Halves},
    {IRKind::PixelAuxiliary, Form::Whole},
    {IRKind::RenderTargetWrite, Form::Whole},
    {IRKind::Declaration, Form::Whole},
    {IRKind::Label, Form::Whole},
    {IRKind::NoOperation, Form::Whole},
};

// The first row that fits decides. None makes Save refuse the program unless the instruction is
// shared, so a new kind or opcode costs the wide form until it has a row.
Form FormOf(const CIRInstruction& ir)
{
    for (const FormRow& row : kForms)
        if (row.kind == ir.kind &&
            (row.first == IROpcode::None || (ir.opcode >= row.first && ir.opcode <= row.last)))
            return row.form;
    return Form::None;
}

// Adds the sum over the thread. If it went out as two, the second would add the first one's part as well.
bool AddsForAllChannels(const CIRInstruction& ir)
{
    return (ir.kind == IRKind::SurfaceRead || ir.kind == IRKind::SurfaceWrite) &&
           As<CIRSurfaceAccess>(ir).access.isSingleLane;
}

// A source with a selected element reads one value at either width, so the checks for doubled
// registers pass over it.
bool ReadsWhole(const SIRSource& source) { return source.IsRegister() && !source.elementSelected; }

// Words side by side fill half as many registers.
bool IsDense(const SIROperand& operand) { return operand.IsRegister() && operand.halfStride; }

// Whether the result holds one component behind the other, each with its channels side by side.
bool AnswersByComponent(const CIRInstruction* ir)
{
    return ir && (ir->kind == IRKind::Sample || ir->kind == IRKind::SurfaceRead);
}

void DropWidenedForm(CIRProgram& program)
{
    // Runs before each attempt as well as after a failed one, so that no block keeps copies from
    // an earlier or unfinished save.
    program.savedRegisterCount = 0;
    program.savedDeclarations.Clear();
    ForEachBlock(program, [](CBasicBlock& block) { block.savedInstructions.Clear(); });
}

} // namespace

// The order counts: Save asks shared_ about each operand, so spread values must have left the set
// before the first block is copied. SaveCopies comes last, because copies_ fills while the blocks
// are saved.
void CSaveWidenedFormPass::VisitProgram()
{
    DropWidenedForm(program);
    if (program.functions.Size() != 1 || program.path.isVec4)
        return;
    CFlowGraph& graph = *program.functions[0]->flowGraph;
    FindSharedRegisters();
    WidenSpreadValues();
    bool isWhole = Ok(Status()) && SaveDeclarations();
    for (CBasicBlock& block : graph.Blocks())
        isWhole = isWhole && SaveBlock(block);
    // Messages that went out as two may answer more than anything reads.
    program.savedCodeIsNeeded = program.valid.allNeeded && !hasHalves_;
    // Read after the copying, since halves, splits and copies draw new registers on the way. The
    // restored chains are sized by this number.
    if (isWhole && SaveCopies())
        program.savedRegisterCount = program.context->registers.Bound();
    else
        DropWidenedForm(program);
}

// --- What the whole thread shares

void CSaveWidenedFormPass::FindSharedRegisters()
{
    Check(shared_.Resize(program.context->registers.Bound()));
    Check(uniform_.Resize(program.context->registers.Bound()));
    for (const CIRInstruction& ir : program.declarations)
        if (ir.widthPlan == WidthPlan::Keep)
            Check(shared_.Set(ir.Destination(0).reg));
    // Forward order matters to ServesThread, which asks shared_ about the sources: a header
    // computed from another one is recognised once the first has its bit.
    for (CBasicBlock* block : program.functions[0]->flowGraph->ForwardOrder())
        for (const CIRInstruction& ir : block->Instructions()) {
            const bool isUniform = ir.narrowingClass == kNarrowedToOneRun;
            if (isUniform)
                Check(uniformValues_.PushBack(&ir));
            else if (!ServesThread(ir))
                continue;
            for (const SIRDestination& result : ir.Destinations()) {
                if (!result.IsRegister())
                    continue;
                Check(shared_.Set(result.reg));
                // What is uniform is shared too, but not the reverse: the elements of a header may
                // differ, so ReadShared must not spread one of them over all channels.
                if (isUniform || LoadsOneValue(ir))
                    Check(uniform_.Set(result.reg));
            }
        }
}

// Headers of messages and the like: whole registers of the thread, made of nothing that differs by channel.
bool CSaveWidenedFormPass::ServesThread(const CIRInstruction& ir) const
{
    if (ir.widthPlan == WidthPlan::Keep || ir.Has(IRTrait::KeepsWidth) || FormOf(ir) == Form::Thread)
        return true;
    // An unmasked addition of a shared register and element 3 of some other register passes. If it
    // reads an unshared register whole, it works on a value for each channel and has to be
    // widened.
    return ir.noMask && ir.width == kNarrow && ir.ExtraDestinationCount() == 0 &&
           (ir.kind == IRKind::ScalarAlu || ir.opcode == FlagRead) &&
           std::ranges::none_of(ir.Sources(), [this](const SIRSource& source) {
               return ReadsWhole(source) && !shared_.Test(source.reg);
           });
}

// Asks the set and not the instruction's class, since WidenSpreadValues may have taken a uniform
// result out again. The first register result speaks for the others.
bool CSaveWidenedFormPass::IsShared(const CIRInstruction& ir) const
{
    for (const SIRDestination& result : ir.Destinations())
        if (result.IsRegister())
            return shared_.Test(result.reg);
    return ServesThread(ir);
}

// Goes backwards so that readers are settled before what they read. If uniform b reads uniform a
// whole and b gets widened, b no longer counts as shared when the turn comes to a, and a may be
// widened with it.
void CSaveWidenedFormPass::WidenSpreadValues()
{
    for (const CIRInstruction* ir : std::views::reverse(uniformValues_))
        if (FormOf(*ir) == Form::Whole && IsSpread(*ir))
            for (const SIRDestination& result : ir->Destinations())
                if (result.IsRegister()) {
                    Check(shared_.ClearBit(result.reg));
                    Check(uniform_.ClearBit(result.reg));
                }
}

bool CSaveWidenedFormPass::IsSpread(const CIRInstruction& ir) const
{
    bool isSpread = ir.ExtraDestinationCount() != 0; // each channel has its flag
    for (const SIRDestination& result : ir.Destinations()) {
        if (!result.IsRegister())
            continue;
        for (const CIRInstruction& reader : chains.UsersOf(result.reg)) {
            const bool isShared = IsShared(reader);
            // A shared reader stays as narrow as it is and needs the value in one register, so it
            // outweighs the wishes of all other readers.
            if (isShared && result.span == 1)
                return false;
            // A reader that can take element 0 of a one-register value gets along without
            // spreading, and ReadShared will give it that element. Whole reads of longer values
            // count as a wish to spread.
            for (uint32_t i = 0; i < reader.SourceCount() && !isShared; ++i)
                isSpread |= reader.Source(i).IsRegister(result.reg) && ReadsWhole(reader.Source(i)) &&
                            !(result.span == 1 && reader.AcceptsElementSources() &&
                              MayReadElement(reader, i, 0, kIdentitySwizzle));
        }
    }
    return isSpread;
}

// --- The copies

bool CSaveWidenedFormPass::Append(RefPtr<CIRInstruction> ir)
{
    // Takes null, so that callers can pass on the result of Clone() unchecked: a failed clone then
    // ends the save like any other refusal.
    if (!ir)
        return false;
    block_->savedInstructions.Append(std::move(ir));
    return true;
}

bool CSaveWidenedFormPass::SaveDeclarations()
{
    for (const CIRInstruction& ir : program.declarations) {
        // The test must match the one in FindSharedRegisters, which marks the registers of just
        // these declarations as shared.
        RefPtr<CIRInstruction> saved = ir.widthPlan == WidthPlan::Keep ? ir.Clone() : ir.Widened();
        if (!saved)
            return false;
        program.savedDeclarations.Append(std::move(saved));
    }
    return true;
}

bool CSaveWidenedFormPass::SaveBlock(CBasicBlock& block)
{
    block_ = &block;
    return std::ranges::all_of(block.Instructions(), [this](const CIRInstruction& ir) { return Save(ir); });
}

bool CSaveWidenedFormPass::Save(const CIRInstruction& ir)
{
    const auto readsForAll = [this](const SIRSource& source) {
        return ReadsWhole(source) && !shared_.Test(source.reg);
    };
    // A shared instruction is copied unchanged. Were it to read an unshared register whole, it
    // would see the first half of a value that now takes two registers, so the program is refused.
    if (IsShared(ir))
        return ir.ExtraDestinationCount() == 0 && std::ranges::none_of(ir.Sources(), readsForAll) &&
               Append(ir.Clone());
    const Form form = FormOf(ir);
    if (form == Form::None || ir.width > kNarrow || std::ranges::any_of(ir.Destinations(), IsDense) ||
        std::ranges::any_of(ir.Sources(), IsDense))
        return false;
    if (form == Form::Halves && ir.TiedSourceCount() != 0) // old values of several components
        return false;
    if (ir.opcode == RegisterSplit) {
        // Say a message answered four components and went out as two. The split is then cloned for
        // each half, and the joins put the two parts of each component side by side under its old
        // register.
        if (answers_.Find(ir.Source(0).reg))
            return SaveHalves(ir);
        // A wide split cuts at doubled register counts. That is right if it hands on the whole
        // source, or if each component lies in registers of its own.
        const bool isCopy = ir.DestinationCount() == 1 && ir.Destination(0).span == ir.Source(0).span;
        if (!isCopy && !AnswersByComponent(DefinitionOf(ir.Source(0))))
            return false;
    }
    // A Whole instruction of fixed width ends in refusal, as it may not be sent out as two. For
    // the Halves form the trait is not asked: Widened() is tried first, and null leads to the
    // halves.
    const bool servesEight = form == Form::Whole && ir.Has(IRTrait::FixedWidth);
    RefPtr<CIRInstruction> wide = servesEight ? RefPtr<CIRInstruction>() : ir.Widened();
    if (wide)
        return SaveWide(ir, std::move(wide));
    // A message that ends the thread cannot go out as two: the first would end it before the
    // second was sent.
    return form == Form::Halves && !ir.IsEndOfThread() && !AddsForAllChannels(ir) && SaveHalves(ir);
}

bool CSaveWidenedFormPass::SaveWide(const CIRInstruction& ir, RefPtr<CIRInstruction> wide)
{
    const bool wasUniform = ir.narrowingClass == kNarrowedToOneRun;
    // It computes for each channel from now on, so the mark of a value computed once must go.
    if (wasUniform)
        wide->narrowingClass = 0;
    for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
        const SIRSource& source = ir.Source(i);
        if (!ReadsWhole(source))
            continue;
        // Whether the operand holds a value for each channel. Widened() shows this by a changed
        // span. For an instruction that was uniform, the trait decides instead, and the span is
        // set below.
        const bool readsForAll =
            wasUniform ? !ir.Has(IRTrait::KeepsSources) : wide->Source(i).span != source.span;
        // Refuses operands that exist just as two halves, and those that the instruction still
        // reads at the old size although their register has grown.
        if (answers_.Find(source.reg) || (!readsForAll && !shared_.Test(source.reg)))
            return false;
        // Computed from the original's span, so one register becomes two whether or not Widened()
        // has doubled it already.
        if (readsForAll && !shared_.Test(source.reg))
            wide->Source(i).span = static_cast<uint8_t>(2 * source.span);
        else if (readsForAll && !ReadShared(*wide, i))
            return false;
    }
    // A message may need a header for sixteen channels that it did without for eight. The wide
    // instruction takes it as its last source.
    if (wide->GetHeaderRegisterCount() > ir.GetHeaderRegisterCount()) {
        const std::optional<uint32_t> header = FindThreadHeader();
        if (!header)
            return false;
        wide->Source(wide->SourceCount() - 1).reg = *header;
    }
    return Append(std::move(wide));
}

// Lets the wide instruction read a value that only eight elements hold: as all are the same, one will do.
// Phis hand on whole registers, and read a copy for all channels.
bool CSaveWidenedFormPass::ReadShared(CIRInstruction& wide, uint32_t index)
{
    SIRSource& source = wide.Source(index);
    const uint32_t reg = source.reg;
    if (!uniform_.Test(reg))
        return false;
    if (!wide.IsPhi() && wide.AcceptsElementSources() && MayReadElement(wide, index, 0, kIdentitySwizzle)) {
        wide.SetSourceElement(index, reg, 0);
        return true;
    }
    // Hands out the register now, while SaveCopies adds the move that fills it later. Further
    // readers of the same value find the number here and share one copy.
    const uint32_t* copy = copies_.Find(reg);
    source.reg = copy ? *copy : NewRegister();
    source.span = 2;
    return copy || Check(copies_.Insert(reg, source.reg));
}

bool CSaveWidenedFormPass::SaveCopies()
{
    if (copies_.Empty())
        return true;
    for (CBasicBlock& block : program.functions[0]->flowGraph->Blocks())
        for (CIRInstruction& ir : block.savedInstructions)
            for (const SIRDestination& result : ir.Destinations()) {
                // Copies write registers that are no keys of copies_, so one that the walk comes
                // across is not copied again.
                const uint32_t* const reg = result.IsRegister() ? copies_.Find(result.reg) : nullptr;
                if (!reg)
                    continue;
                RefPtr<CIRInstruction> copy = CreateInstruction(ir.home, ScalarMove, kWide, {.registers = 2});
                // Two registers hold sixteen values of 32 bits, so a uniform value that takes more
                // than one register cannot be copied this way.
                if (!copy || result.span != 1)
                    return false;
                RunLike(*copy, ir);
                copy->noMask = true;
                copy->uniformity = ir.uniformity;
                copy->Destination(0).reg = *reg;
                copy->Destination(0).type = IRDataType::U32; // the bits as they are
                copy->SetSourceElement(0, result.reg, 0);
                // Phis stay together at the head of their block: with two phis and an addition,
                // the copy of the first phi goes before the addition.
                CIRInstruction* place = ir.next;
                while (ir.IsPhi() && place && place->IsPhi())
                    place = place->next;
                block.savedInstructions.InsertBefore(place, std::move(copy));
            }
    return true;
}

// --- Messages for eight channels

bool CSaveWidenedFormPass::FindHalves(const CIRInstruction& reader, const SIRSource& source, Halves& halves)
{
    halves = {source.reg, source.reg};
    if (const Halves* known = answers_.Find(source.reg)) {
        halves = *known;
        return true;
    }
    if (shared_.Test(source.reg))
        return true;
    // The wide register holds twice source.span registers, and each half gets source.span of them,
    // as the eight-channel message expects. The parts must not go into answers_: SaveWide refuses
    // what it finds there, though this value still exists whole.
    halves = {NewRegister(), NewRegister()};
    RefPtr<CIRInstruction> split =
        CreateInstruction(reader.home, RegisterSplitHalves, kWide, {.registers = source.span, .parts = 2});
    if (!split)
        return false;
    RunLike(*split, reader);
    split->noMask = true; // messages find some of their operands in the first channel, enabled or not
    split->Source(0).reg = source.reg;
    for (uint32_t half = 0; half < 2; ++half)
        split->Destination(half).reg = halves[half];
    return Append(std::move(split));
}

bool CSaveWidenedFormPass::SaveHalves(const CIRInstruction& ir)
{
    const RefPtr<CIRInstruction> halves[] = {ir.Clone(), ir.Clone()};
    if (!halves[0] || !halves[1] || ir.ExtraDestinationCount() != 0)
        return false;
    hasHalves_ = true;
    // Group 0 gives groups 0 and 1, so the second message runs for channels 8 to 15.
    halves[1]->channelGroup = static_cast<uint8_t>(ir.channelGroup + 1);
    for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
        Halves parts;
        if (!ReadsWhole(ir.Source(i)))
            continue;
        if (!FindHalves(ir, ir.Source(i), parts))
            return false;
        for (uint32_t half = 0; half < 2; ++half)
            halves[half]->Source(i).reg = parts[half];
    }
    for (const RefPtr<CIRInstruction>& half : halves) {
        // Both clones would otherwise write the same registers. The original numbers stay free for
        // the joined values.
        for (SIRDestination& result : half->Destinations())
            if (result.IsRegister())
                result.reg = NewRegister();
        Append(half);
    }
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i) {
        const SIRDestination& result = ir.Destination(i);
        if (!result.IsRegister() || ir.IsScratchDestination(i))
            continue;
        // If register 30 was the result and the clones write 70 and 71, a one-register value is
        // joined into 30 again, where wide readers expect it. A longer one leaves 30 unwritten and
        // is noted as 30 -> {70, 71}.
        const Halves parts = {halves[0]->Destination(i).reg, halves[1]->Destination(i).reg};
        // Answers of several components stay in halves until they are split.
        if (result.span > 1 ? !Check(answers_.Insert(result.reg, parts)) : !SaveJoined(ir, result, parts))
            return false;
    }
    return true;
}

bool CSaveWidenedFormPass::SaveJoined(const CIRInstruction& ir, const SIRDestination& result,
                                      const Halves& halves)
{
    RefPtr<CIRInstruction> join = CreateInstruction(ir.home, RegisterJoin, kWide, {.parts = 2});
    if (!join)
        return false;
    RunLike(*join, ir);
    join->Destination(0).reg = result.reg;
    join->Destination(0).type = result.type;
    for (uint32_t half = 0; half < 2; ++half)
        join->Source(half).reg = halves[half];
    return Append(std::move(join));
}

// --- The next compile

ErrorCode RestoreWidenedForm(CIRProgram& program)
{
    // Takes instructions out one by one until the list is empty, so the saved form is used up and
    // can be restored once.
    const auto move = [](LinkedList<CIRInstruction>& from, auto append) {
        while (CIRInstruction* first = from.First())
            append(from.Remove(*first));
    };
    program.chains.enabled = false; // they know nothing of the old instructions any more
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions())
            block.RemoveInstruction(ir);
    });
    program.declarations.Clear();

    // Must come before define, which enters registers up to the saved count. Errors are merged and
    // do not stop the move, so the saved lists are emptied in any case.
    ErrorCode status = program.chains.Reset(program.savedRegisterCount);
    const auto define = [&](CIRInstruction& ir) {
        for (const SIRDestination& result : ir.AllDestinations())
            if (result.IsRegister())
                Merge(status, program.chains.SetDefinition(result.reg, &ir));
    };
    // The blocks and their edges stay as they were, so what was derived from them alone still
    // holds. allNeeded is set afterwards, since it is not among the kept ones.
    program.valid.KeepOnly({.dominators = true, .regions = true});
    program.valid.allNeeded = program.savedCodeIsNeeded;
    program.hasNumberedRegisters = false;
    move(program.savedDeclarations, [&](RefPtr<CIRInstruction> ir) {
        define(*ir);
        program.declarations.Append(std::move(ir));
    });
    ForEachBlock(program, [&](CBasicBlock& block) {
        move(block.savedInstructions, [&](RefPtr<CIRInstruction> ir) {
            // Has to precede the append, which takes the pointer away.
            define(*ir);
            Merge(status, block.AppendInstruction(std::move(ir)));
        });
    });
    // The chains know no uses yet. Programs without the step "uses of values" never ask for any.
    program.chains.enabled = true;
    program.savedRegisterCount = 0;
    return status;
}

} // namespace OXA
