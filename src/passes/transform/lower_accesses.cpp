#include "passes/transform/lower_accesses.h"

#include "ir/classes/message/memory_message.h"
#include "ir/flat_list.h"
#include "ir/values/replacement.h"
#include "translate/ir_building.h"
#include "translate/translator.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kNoTable = 255;
constexpr uint32_t kGroupMemory = 254;

struct Lowering
{
    IROpcode general;
    IROpcode element;  // of 1, 2 or 4 bytes
    IROpcode channels; // aligned dwords, up to four
};

constexpr Lowering kLowerings[] = {
    {MemoryRead, MemoryReadElementLowered, MemoryReadChannelsLowered},
    {MemoryWrite, MemoryWriteElementLowered, MemoryWriteChannelsLowered},
    {MemoryReadAddress64, MemoryReadElementAddress64, MemoryReadChannelsAddress64},
    {MemoryWriteAddress64, MemoryWriteElementAddress64, MemoryWriteChannelsAddress64},
    {MemoryReadComposite, MemoryReadElementComposite, MemoryReadChannelsComposite},
    {MemoryWriteComposite, MemoryWriteElementComposite, MemoryWriteChannelsComposite},
    {MemoryReadCompositeAddress64, MemoryReadElementCompositeAddress64, MemoryReadChannelsCompositeAddress64},
    {MemoryWriteCompositeAddress64, MemoryWriteElementCompositeAddress64,
     MemoryWriteChannelsCompositeAddress64},
};

const Lowering& LoweringOf(const CIRMemoryMessage& access)
{
    return *std::ranges::find(kLowerings, access.opcode, &Lowering::general);
}

// Whether one message does for all components.
bool IsWhole(const CIRMemoryMessage& access)
{
    return access.access.isAligned && access.access.elementBytes == 4;
}

IRValue Jump(uint32_t label) { return IRValue::Immediate(label); }

// Gives what the access does. Later accesses may find their buffer by it, and ask whether all lanes agree.
void AnswerLike(CIRInstruction& ir, const CIRMemoryMessage& access)
{
    RunLike(ir, access);
    ir.uniformity = access.uniformity;
}

// Lets only those lanes go on whose index is the shared one. The others set the flag, and come back for the
// next round. What a lane reads in its turn is used behind the loop, which this branch doesn't dominate:
// steps from here on may not count on values that dominate their readers.
void OpenTurn(CLabelStacks& labels, const CIRMemoryMessage& access, const SIRSource& index,
              const SIRSource& shared, uint32_t flag, CIRBuilder& ir)
{
    CIRInstruction* const compare = ir.Op(ScalarCompareU32, {.registers = access.RegistersPerValue()})
                                        .ChannelGroup(access.channelGroup)
                                        .ExtraDst(flag)
                                        .Get();
    if (!compare)
        return; // the comparison asks whether index and shared differ
    compare->Source(0) = index;
    compare->Source(1) = shared;
    const uint32_t end = labels.GetContinueLabel();
    ir.Op(If).ChannelGroup(access.channelGroup).Src(Jump(end)).Src(Jump(end)).Predicate(flag, true);
}

void CloseTurn(CLabelStacks& labels, uint8_t channelGroup, uint32_t flag, CIRBuilder& ir)
{
    uint32_t end = 0;
    ir.Check(labels.AllocateLabel(end));
    ir.Label(labels.GetContinueLabel());
    ir.Op(EndIf).ChannelGroup(channelGroup).Src(Jump(end));
    ir.Label(end);
    ir.Op(LoopEndConditional).ChannelGroup(channelGroup).Src(Jump(labels.GetLoopHeadLabel())).Predicate(flag);
    ir.Label(labels.GetBreakLabel()); // what follows is no part of the loop
    ir.Check(labels.ReleaseLoopLabels());
}

} // namespace

SValidAnalyses CLowerAccessesPass::Keeps() const { return {.dominators = !addsLoops, .regions = !addsLoops}; }

bool CLowerAccessesPass::Visit(CIRInstruction& instruction)
{
    auto& access = As<CIRMemoryMessage>(instruction);
    if (!access.IsGeneral())
        return false;
    CIRBlock code(access.home);
    CIRBuilder ir(code, access.width);
    std::optional<uint32_t> others;
    const SIRSource binding = FindBinding(access, ir, others);
    // On other chips pointers are addresses, and runtimes know by themselves what memory they reach.
    if (access.home.generation <= Generation::FamB || program.options[CompileOption::LegacyMemoryLowering])
        reachesOtherMemory |= !binding.isImmediate || !program.translator->KnowsMemoryAt(binding.Immediate());
    RefPtr<CIRInstruction> plain;
    if (IsComposite(access.Form().address) && !FitsCompositeMessage(access)) {
        plain = WithPlainAddress(access, ir);
        if (!Check(SuccessIf(static_cast<bool>(plain), ErrorCode::OutOfMemory)))
            return false;
    }
    const CIRMemoryMessage& asked = plain ? As<CIRMemoryMessage>(*plain) : access;
    switch (asked.Form().action) {
    case SurfaceAction::Read:
        BuildRead(asked, binding, ir);
        break;
    case SurfaceAction::Write:
        BuildWrite(asked, binding, ir);
        break;
    default:
        BuildOther(asked, binding, ir);
        break;
    }
    if (others)
        CloseTurn(program.translator->labels, access.channelGroup, *others, ir);
    addsLoops |= others.has_value();
    if (!Check(ir.Status()) || !InsertBefore(access, code))
        return false;
    Remove(access);
    return true;
}

// A message names one binding for all its lanes. Lanes that want another one set the flag `others`.
SIRSource CLowerAccessesPass::FindBinding(CIRMemoryMessage& access, CIRBuilder& ir,
                                          std::optional<uint32_t>& others)
{
    const uint32_t source = access.BindingSource();
    SIRSource binding = access.Source(source);
    if (const std::optional<uint32_t> constant = GetConstantSourceValue(access, source)) {
        binding.MakeImmediate(*constant);
        return binding;
    }
    const CIRInstruction* const definition = DefinitionOf(binding);
    if (binding.elementSelected)
        return binding;
    const SIRSource index = binding;
    const bool isLoop = !definition || definition->uniformity != kUniform;
    needsNarrowDispatch |= isLoop && isWideDispatch_ && access.home.generation == Generation::FamB;
    CLabelStacks& labels = program.translator->labels;
    if (isLoop) {
        ir.Check(labels.AllocateLoopLabels());
        ir.Op(LoopStart).ChannelGroup(access.channelGroup);
        ir.Label(labels.GetLoopHeadLabel());
    }
    const uint32_t lane = NewRegister(), shared = NewRegister();
    ir.Op(FirstEnabledChannel).ChannelGroup(access.channelGroup).Dst(lane);
    CIRStep read = ir.Op(ChannelRead, {.registers = access.RegistersPerValue()});
    read.Dst(shared).SkipSrc().Src(lane);
    if (CIRInstruction* const channel = read.Get())
        channel->Source(0) = index;
    binding.reg = shared;
    binding.span = 1;
    binding.elementSelected = true;
    binding.element = 0;
    if (isLoop) {
        others = NewRegister();
        OpenTurn(labels, access, index, binding, *others, ir);
    }
    return binding;
}

// Whether all lanes have the same value, even those that don't run: messages look into the first lane.
bool CLowerAccessesPass::IsTheSameInAllLanes(const SIRSource& value) const
{
    if (value.isImmediate)
        return true;
    const CIRInstruction* const definition = DefinitionOf(value);
    return definition && definition->uniformity == kUniform &&
           (definition->noMask || !definition->MayMissChannels());
}

// Whether the message can take the terms of the address as they are. It has one base for all lanes.
bool CLowerAccessesPass::FitsCompositeMessage(const CIRMemoryMessage& access) const
{
    return IsTheSameInAllLanes(access.Source(access.AddressSource())) &&
           access.HasRoomForTerms(3 * access.access.elementBytes);
}

// An instruction for the lanes of the access, with a register for each of its results.
std::array<SIRSource, 2> CLowerAccessesPass::Compute(const CIRMemoryMessage& access, CIRBuilder& ir,
                                                     IROpcode opcode,
                                                     std::initializer_list<SIRSource> sources)
{
    std::array<SIRSource, 2> results;
    CIRInstruction* const made = ir.Op(opcode, {.registers = access.RegistersPerValue()}).Get();
    if (!made)
        return results;
    RunLike(*made, access);
    std::ranges::copy(sources, made->Sources().begin());
    for (uint32_t i = 0; i < results.size() && i < made->DestinationCount(); ++i) {
        if (made->IsScratchDestination(i))
            break;
        made->Destination(i).reg = NewRegister(made->Destination(i).span);
        static_cast<SIROperand&>(results[i]) = made->Destination(i);
    }
    return results;
}

// base + element * stride + offset, none of which has a sign. Only the base may have more than 32 bits: no
// buffer is longer.
SIRSource CLowerAccessesPass::SumOfTerms(const CIRMemoryMessage& access, CIRBuilder& ir)
{
    const uint32_t first = access.AddressSource();
    const SIRSource &base = access.Source(first), &element = access.Source(first + 1);
    const SIRSource &stride = access.Source(first + 2), &offset = access.Source(first + 3);
    const auto compute = [&](IROpcode opcode, std::initializer_list<SIRSource> sources) {
        return Compute(access, ir, opcode, sources)[0];
    };
    const bool isKnown = element.isImmediate && stride.isImmediate && offset.isImmediate;
    const uint64_t distance =
        isKnown ? uint64_t{element.Immediate()} * stride.Immediate() + offset.Immediate() : 0;
    const SIRSource low = ImmediateSource(static_cast<uint32_t>(distance));
    if (access.Form().address == SurfaceAddress::Composite) {
        if (isKnown && base.isImmediate)
            return ImmediateSource(base.Immediate() + low.Immediate());
        const SIRSource sum = isKnown ? low : compute(ScalarMultiplyAddU32, {element, stride, offset});
        return base.isImmediate ? compute(ScalarAddS32, {sum, base}) : compute(ScalarAddS32, {base, sum});
    }
    const auto widen = [&](const SIRSource& number) { return compute(ScalarU32ToU64, {number}); };
    const SIRSource from = base.isImmediate ? widen(base) : base;
    if (isKnown) {
        const SIRSource high = ImmediateSource(static_cast<uint32_t>(distance >> 32));
        return compute(ScalarAddS64,
                       {from, distance <= INT32_MAX ? low : compute(ScalarPack64, {low, high})});
    }
    const std::array<SIRSource, 2> halves =
        element.isImmediate ? Compute(access, ir, ScalarMultiplyWideU32, {stride, element})
                            : Compute(access, ir, ScalarMultiplyWideU32, {element, stride});
    const SIRSource sum = compute(ScalarAddS64, {from, compute(ScalarPack64, {halves[1], halves[0]})});
    if (offset.isImmediate && offset.Immediate() == 0)
        return sum;
    return compute(ScalarAddS64, {sum, widen(offset)});
}

// The same access, with the sum of its terms as the address.
RefPtr<CIRInstruction> CLowerAccessesPass::WithPlainAddress(const CIRMemoryMessage& access, CIRBuilder& ir)
{
    const bool isWide = access.Form().address == SurfaceAddress::CompositeAddress64;
    const bool isRead = access.Form().action == SurfaceAction::Read;
    const IROpcode opcode = isWide   ? isRead ? MemoryReadAddress64 : MemoryWriteAddress64
                            : isRead ? MemoryRead
                                     : MemoryWrite;
    const SIRSource address = SumOfTerms(access, ir);
    RefPtr<CIRInstruction> plain =
        CreateInstruction(access.home, opcode, access.width, {.memory = &access.access});
    if (!plain)
        return plain;
    auto& made = As<CIRMemoryMessage>(*plain);
    AnswerLike(made, access);
    made.accessVersion = access.accessVersion;
    if (access.HasHeaderSource())
        made.Source(0) = access.Source(0);
    made.Source(made.BindingSource()) = access.Source(access.BindingSource());
    made.Source(made.AddressSource()) = address;
    for (uint32_t i = 0; i < access.DataCount(); ++i)
        made.Source(made.FirstDataSource() + i) = access.Source(access.FirstDataSource() + i);
    for (uint32_t i = 0; i < made.DestinationCount(); ++i) // none for components that nothing reads any more
        made.Destination(i) = access.Destination(i);
    for (uint32_t i = 0; i < access.ExtraSourceCount(); ++i)
        made.ExtraSource(i) = access.ExtraSource(i);
    return plain;
}

// The address of a component, whose element lies behind those of the components in front.
CLowerAccessesPass::Address CLowerAccessesPass::AddressOf(const CIRMemoryMessage& access, uint32_t component,
                                                          CIRBuilder& ir)
{
    const SurfaceAddress form = access.Form().address;
    const uint32_t offset = component * access.access.elementBytes, terms = FormOf(form).sources;
    Address address;
    for (uint32_t i = 0; i < terms; ++i)
        address[i] = access.Source(access.AddressSource() + i);
    // The last of several terms is a constant.
    SIRSource& last = address[terms - 1];
    if (last.isImmediate) {
        last.MakeImmediate(last.Immediate() + offset);
        return address;
    }
    if (offset == 0)
        return address;
    const IROpcode sum = form == SurfaceAddress::Address64 ? ScalarAddS64 : ScalarAddS32;
    last = Compute(access, ir, sum, {last, ImmediateSource(offset)})[0];
    return address;
}

CIRMemoryMessage* CLowerAccessesPass::AddMessage(const CIRMemoryMessage& access, IROpcode opcode,
                                                 uint8_t components, const SIRSource& binding,
                                                 const Address& address, CIRBuilder& ir)
{
    MemoryAccess lowered = access.access;
    lowered.components = components;
    lowered.hasHeader = binding.isImmediate && binding.Immediate() == kNoTable &&
                        program.hardware.Has(Workaround::HeaderForFlatBinding);
    auto* const made = As<CIRMemoryMessage>(ir.Op(opcode, {.memory = &lowered}).Get());
    if (!made)
        return nullptr;
    AnswerLike(*made, access);
    made->narrowingClass = access.narrowingClass; // loads for all lanes are still to be combined
    made->accessVersion = access.accessVersion;
    if (made->HasHeaderSource())
        made->Source(0) = access.Source(0);
    made->Source(made->BindingSource()) = binding;
    for (uint32_t i = 0; i < FormOf(made->Form().address).sources; ++i)
        made->Source(made->AddressSource() + i) = address[i];
    for (uint32_t i = 0; access.IsPredicated() && i < made->ExtraSourceCount(); ++i)
        made->ExtraSource(i) = access.ExtraSource(i);
    return made;
}

// Whether one message can read a block of four dwords for all lanes. The group's memory has no such message.
// The program must read the last dword, too: a block that reaches beyond the end of its buffer is empty.
bool CLowerAccessesPass::ReadsSharedBlock(const CIRMemoryMessage& access, const SIRSource& binding) const
{
    constexpr uint8_t kLast = 0b1000;
    const SIRSource& address = access.Source(access.AddressSource());
    return program.options[CompileOption::ReadSharedBlocks] && access.opcode == MemoryRead &&
           IsWhole(access) && !access.IsPredicated() && !address.isImmediate &&
           (address.elementSelected || IsTheSameInAllLanes(address)) && binding.isImmediate &&
           binding.Immediate() != kGroupMemory && (access.access.components & kLast) != 0;
}

void CLowerAccessesPass::BuildBlockRead(const CIRMemoryMessage& access, const SIRSource& binding,
                                        CIRBuilder& ir)
{
    constexpr uint32_t kDwords = 4;
    const uint32_t block = NewRegister();
    CIRStep read = ir.Op(MemoryReadBlockLowered, kDwords);
    read.Dst(block);
    if (auto* const made = As<CIRMemoryMessage>(read.Get())) {
        made->sourceIndex = access.sourceIndex;
        made->accessVersion = access.accessVersion;
        made->Source(0) = access.Source(0);
        made->Source(made->BindingSource()) = binding;
        made->Source(made->AddressSource()) = access.Source(access.AddressSource());
    }
    for (uint32_t c = 0; c < access.DestinationCount(); ++c) {
        if (!access.Destination(c).IsRegister())
            continue;
        CIRStep copy = ir.Op(BroadcastElement, {.registers = access.RegistersPerValue()});
        copy.Dst(access.Destination(c).reg).Src(IRValue(block).Element(c));
        if (CIRInstruction* const made = copy.Get())
            AnswerLike(*made, access);
    }
}

void CLowerAccessesPass::BuildRead(const CIRMemoryMessage& access, const SIRSource& binding, CIRBuilder& ir)
{
    if (ReadsSharedBlock(access, binding))
        return BuildBlockRead(access, binding, ir);
    const Lowering& lowering = LoweringOf(access);
    uint8_t wanted = 0;
    for (uint32_t c = 0; c < access.DestinationCount(); ++c)
        if ((access.access.components >> c & 1) && access.Destination(c).IsRegister())
            wanted |= 1 << c;
    const uint32_t count = std::popcount(wanted), registers = access.RegistersPerValue();
    if (!IsWhole(access) || count < 2) {
        const IROpcode opcode = IsWhole(access) ? lowering.channels : lowering.element;
        for (uint32_t c = 0; c < 4; ++c)
            if (wanted >> c & 1)
                if (CIRInstruction* read =
                        AddMessage(access, opcode, 1, binding, AddressOf(access, c, ir), ir))
                    read->Destination(0).reg = access.Destination(c).reg;
        return;
    }
    const uint32_t answer = NewRegister(count * registers);
    CIRInstruction* const read =
        AddMessage(access, lowering.channels, wanted, binding, AddressOf(access, 0, ir), ir);
    if (!read)
        return;
    read->Destination(0).reg = answer;
    CIRStep split = ir.Op(RegisterSplit, {.registers = registers, .parts = count});
    split.Src(answer);
    for (uint32_t c = 0; c < 4; ++c)
        if (wanted >> c & 1)
            split.Dst(access.Destination(c).reg);
    if (CIRInstruction* const made = split.Get())
        AnswerLike(*made, access);
}

void CLowerAccessesPass::BuildWrite(const CIRMemoryMessage& access, const SIRSource& binding, CIRBuilder& ir)
{
    const Lowering& lowering = LoweringOf(access);
    const uint8_t components = access.access.components;
    uint32_t data = access.FirstDataSource();
    if (IsWhole(access)) {
        CIRMemoryMessage* const write =
            AddMessage(access, lowering.channels, components, binding, AddressOf(access, 0, ir), ir);
        for (uint32_t i = 0; write && i < write->DataCount(); ++i)
            write->Source(write->FirstDataSource() + i) = access.Source(data + i);
        return;
    }
    for (uint32_t c = 0; c < 4; ++c) {
        if (!(components >> c & 1))
            continue;
        const SIRSource& value = access.Source(data++);
        if (CIRMemoryMessage* const write =
                AddMessage(access, lowering.element, 1, binding, AddressOf(access, c, ir), ir))
            write->Source(write->FirstDataSource()) = value;
    }
}

// Atomic operations, and questions for the size of a buffer.
void CLowerAccessesPass::BuildOther(const CIRMemoryMessage& access, const SIRSource& binding, CIRBuilder& ir)
{
    const bool isAtomic = access.Form().action == SurfaceAction::Atomic;
    constexpr auto kToLowered =
        static_cast<uint32_t>(MemoryAtomicAddLowered) - static_cast<uint32_t>(MemoryAtomicAdd);
    const IROpcode opcode = isAtomic
                                ? static_cast<IROpcode>(static_cast<uint32_t>(access.opcode) + kToLowered)
                                : MemoryResourceSizeLowered;
    CIRMemoryMessage* const made = AddMessage(access, opcode, access.access.components, binding,
                                              isAtomic ? AddressOf(access, 0, ir) : Address(), ir);
    if (!made)
        return;
    made->Destination(0).reg = access.Destination(0).reg;
    if (!isAtomic)
        made->Source(made->FirstDataSource()).MakeImmediate(0); // of the whole buffer
    for (uint32_t i = 0; isAtomic && i < std::max(made->DataCount(), 1u); ++i)
        made->Source(made->FirstDataSource() + i) = access.Source(access.FirstDataSource() + i);
}

} // namespace OXA
