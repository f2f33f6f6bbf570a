#include "passes/transform/narrow_execution.h"

#include "ir/classes/factories.h"
#include "ir/classes/message/memory_message.h"
#include "ir/values/operand_edits.h"
#include "ir/values/replacement.h"

#include <algorithm>
#include <ranges>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint8_t kWide = 0; // CIRInstruction::narrowingClass
constexpr uint8_t kNarrowInLoop = 1;
constexpr uint8_t kNarrow = 2;

constexpr uint32_t kOneRun = 8; // channels

bool HasNarrowForm(const CIRInstruction& ir)
{
    switch (ir.kind) {
    case IRKind::ScalarAlu: // another channel that it looks at may lie behind a narrow value
        return !ir.Has(IRTrait::StopsSinking);
    case IRKind::PackWide:
    case IRKind::UnpackWide:
    case IRKind::MemoryMessage:
        return true;
    default:
        return ir.opcode == RegisterMove || ir.opcode == TypedMove || ir.opcode == BroadcastElement ||
               ir.opcode == RegisterSplit || ir.opcode == Phi;
    }
}

bool IsRead(const CIRInstruction& ir) { return ir.IsLoweredRead() || ir.IsAlignableLoad(); }

bool IsPlain(const SIROperand& operand) { return !operand.IsPacked() && !operand.halfStride; }

// Whether the result has 32 bits for each channel: of others, readers couldn't name an element.
bool IsOneValue(const CIRInstruction& ir, const SIRDestination& result)
{
    return !result.IsRegister() || result.span * kOneRun == ir.width;
}

bool IsWideLoad(const CIRInstruction& ir) { return ir.opcode == ScalarLoadImmediate64 && ir.width > kOneRun; }

// Whether the reader takes all that is left of a value for eight channels, and needs no more.
bool ReadsNarrow(const CIRInstruction& reader, uint32_t source)
{
    return reader.narrowingClass >= kNarrow && !reader.Source(source).elementSelected;
}

bool ReadsWhole(const SIRSource& source) { return source.IsRegister() && !source.elementSelected; }

} // namespace

void CNarrowExecutionPass::VisitFunction(CIRFunction& function)
{
    const CFlowGraph& graph = *function.flowGraph;
    if (!Check(candidates_.Reset(graph)))
        return;
    for (const CBasicBlock& block : graph.Blocks())
        if (block.holdsUniformValue)
            for (CIRInstruction& ir : block.Instructions())
                if (ir.narrowingClass != kWide)
                    Check(candidates_.Add(ir));
    if (candidates_.All().empty())
        return;
    ChooseFromLoops();
    for (CIRInstruction* ir : candidates_.All())
        if (ir->narrowingClass == kNarrow && !MayNarrow(*ir))
            Widen(*ir);
    WidenNeighbours();
    // Readers first: a value pays off where one of its readers stays narrow.
    for (const CBasicBlock* block : std::views::reverse(graph.ForwardOrder()))
        for (CIRInstruction* ir : std::views::reverse(candidates_.Of(*block)))
            if (ir->narrowingClass == kNarrow && !PaysOff(*ir)) {
                Widen(*ir);
                WidenNeighbours();
            }
    for (CIRInstruction* ir : candidates_.All())
        if (ir->narrowingClass == kNarrow && Ok(Status()))
            Narrow(*ir);
}

// --- The choice

// Narrowing what a loop carries from round to round pays off only where reads of memory depend on it.
void CNarrowExecutionPass::ChooseFromLoops()
{
    FindReadAddresses();
    for (CIRInstruction* ir : candidates_.All())
        if (ir->narrowingClass == kNarrowInLoop)
            ir->narrowingClass =
                ir->DestinationCount() != 0 && addresses_.Test(ir->Destination(0).reg) ? kNarrow : kWide;
}

void CNarrowExecutionPass::FindReadAddresses()
{
    addresses_.ClearAll();
    if (!Check(addresses_.Resize(chains.DefinitionCount())))
        return;
    const auto add = [this](CIRInstruction& ir) {
        if (ir.DestinationCount() == 0 || addresses_.Test(ir.Destination(0).reg))
            return;
        Check(addresses_.Set(ir.Destination(0).reg));
        Check(waiting_.PushBack(&ir));
    };
    for (CIRInstruction* ir : candidates_.All()) {
        const CIRInstruction* const split =
            ir->opcode == RegisterSplit ? DefinitionOf(ir->Source(0)) : nullptr;
        if (ir->narrowingClass == kNarrowInLoop && (IsRead(*ir) || (split && IsRead(*split))))
            add(*ir);
    }
    while (!waiting_.Empty() && Ok(Status())) {
        const CIRInstruction& ir = *waiting_.PopBack();
        for (const SIRSource& source : ir.AllSources()) {
            CIRInstruction* const definition = DefinitionOf(source);
            if (definition && definition->narrowingClass != kWide && definition->uniformity > kUniform)
                add(*definition);
        }
    }
}

void CNarrowExecutionPass::Widen(CIRInstruction& ir)
{
    ir.narrowingClass = kWide;
    Check(waiting_.PushBack(&ir));
}

void CNarrowExecutionPass::WidenNeighbours()
{
    while (!waiting_.Empty() && Ok(Status())) {
        const CIRInstruction& ir = *waiting_.PopBack();
        for (const SIRDestination& result : ir.Destinations())
            if (result.IsRegister())
                for (CIRInstruction& reader : chains.UsersOf(result.reg))
                    if (reader.narrowingClass == kNarrow && !MayNarrow(reader))
                        Widen(reader);
        for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
            const uint32_t reg = ir.Source(i).reg;
            CIRInstruction* const definition = DefinitionOf(ir.Source(i));
            if (definition && definition->narrowingClass == kNarrow &&
                !IsOneValue(*definition, definition->Destination(definition->FindRegisterOperand(reg))) &&
                !(IsWideLoad(*definition) && ReadsWideLoad(ir, i)))
                Widen(*definition);
        }
    }
}

bool CNarrowExecutionPass::IsNarrow(uint32_t reg) const
{
    const CIRInstruction* const definition = chains.Definition(reg);
    return definition && definition->narrowingClass >= kNarrow;
}

bool CNarrowExecutionPass::MayNarrow(const CIRInstruction& ir) const
{
    if (!HasNarrowForm(ir) || ir.ExtraSourceCount() != 0 || ir.ExtraDestinationCount() != 0 ||
        ir.TiedSourceCount() != 0 ||
        !(std::ranges::all_of(ir.Destinations(), IsPlain) || IsShortConstant(ir)))
        return false;
    for (uint32_t i = FirstValueSource(ir); i < ir.SourceCount(); ++i) {
        const SIRSource& source = ir.Source(i);
        if (!IsPlain(source) || source.quadReplicated || source.elementScaled ||
            (ReadsWhole(source) && !IsNarrow(source.reg)))
            return false;
    }
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i)
        if (!ir.IsScratchDestination(i) && !IsOneValue(ir, ir.Destination(i)) &&
            !AreReadersNarrow(ir.Destination(i).reg) && !IsWideConstant(ir))
            return false;
    return true;
}

// Whether this is a constant of 16 bits that all readers can take from one element.
bool CNarrowExecutionPass::IsShortConstant(const CIRInstruction& ir) const
{
    if (ir.opcode != ScalarMove || !ir.Source(0).isImmediate || ir.Destination(0).packing != Packing::Word ||
        ir.Destination(0).halfStride)
        return false;
    const uint32_t reg = ir.Destination(0).reg;
    return AllReadFirstElement(reg);
}

// Whether this is a constant of 64 bits that all readers can take from one element. Other such values would
// need their registers in places where channels on other ways share them.
bool CNarrowExecutionPass::IsWideConstant(const CIRInstruction& ir) const
{
    return IsWideLoad(ir) &&
           chains.AllReads(ir.Destination(0).reg, [this](const CIRInstruction& reader, uint32_t source) {
               return ReadsWideLoad(reader, source);
           });
}

bool CNarrowExecutionPass::ReadsWideLoad(const CIRInstruction& reader, uint32_t source) const
{
    return ReadsNarrow(reader, source) ||
           (Is64Bit(reader.GetSourceDataType(source)) && ReadsFirstElement(reader, source));
}

bool CNarrowExecutionPass::AreReadersNarrow(uint32_t reg) const { return chains.AllReads(reg, ReadsNarrow); }

bool CNarrowExecutionPass::ReadsFirstElement(const CIRInstruction& reader, uint32_t source) const
{
    return reader.Source(source).elementSelected ||
           (reader.AcceptsElementSources() && MayReadElement(reader, source, 0, kIdentitySwizzle));
}

bool CNarrowExecutionPass::AllReadFirstElement(uint32_t reg) const
{
    return chains.AllReads(reg, [this](const CIRInstruction& reader, uint32_t source) {
        return ReadsFirstElement(reader, source);
    });
}

// Narrowing doesn't pay off if no reader is narrow, and some want the value for each of their channels.
bool CNarrowExecutionPass::PaysOff(const CIRInstruction& ir) const
{
    if (ir.width == kOneRun)
        return true;
    bool isSpread = false;
    for (const SIRDestination& result : ir.Destinations()) {
        if (!result.IsRegister())
            continue;
        for (const CIRInstruction& reader : chains.UsersOf(result.reg))
            if (reader.narrowingClass >= kNarrow)
                return true;
        isSpread = isSpread || !AllReadFirstElement(result.reg);
    }
    return !isSpread;
}

// --- The change

void CNarrowExecutionPass::Narrow(CIRInstruction& ir)
{
    narrowsInBranches |= ir.uniformity != kUniform;
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i)
        if (ir.Destination(i).IsRegister() && !ir.IsScratchDestination(i) &&
            (IsOneValue(ir, ir.Destination(i)) || IsWideConstant(ir)))
            HandOver(ir, ir.Destination(i));
    NarrowToSimd8(ir);
    CountChange();
}

void CNarrowExecutionPass::HandOver(CIRInstruction& ir, const SIRDestination& result)
{
    uint32_t copy = 0;
    chains.AllReads(result.reg, [&](CIRInstruction& reader, uint32_t i) {
        if (ReadsNarrow(reader, i))
            return true;
        if (ReadsFirstElement(reader, i)) {
            reader.SetSourceElement(i, result.reg, 0);
            return true;
        }
        if (ir.width == kOneRun)
            return true; // the register holds the value for each of its channels
        if (copy == 0)
            copy = CopyToAllChannels(ir, result);
        SetSourceRegister(reader, i, copy);
        return Ok(Status());
    });
}

uint32_t CNarrowExecutionPass::CopyToAllChannels(CIRInstruction& ir, const SIRDestination& result)
{
    const uint32_t reg = NewRegister();
    RefPtr<CIRInstruction> copy =
        CreateInstruction(ir.home, ScalarMove, ir.width, {.registers = result.span});
    if (!Check(SuccessIf(static_cast<bool>(copy), ErrorCode::OutOfMemory)))
        return reg;
    RunLike(*copy, ir);
    copy->uniformity = ir.uniformity;
    copy->Destination(0).reg = reg;
    copy->Destination(0).type = IRDataType::U32; // the bits as they are
    copy->SetSourceElement(0, result.reg, 0);
    CIRInstruction* const place = ir.IsPhi() ? ir.block->FindFirstNonLeadingInstruction(true) : ir.next;
    Check(ir.block->InsertInstructionBefore(place, std::move(copy)));
    return reg;
}

} // namespace OXA
