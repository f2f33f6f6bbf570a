#include "shared/ir_interpreter.h"

#include "ir/classes/control/declaration.h"
#include "ir/classes/control/label.h"
#include "ir/classes/message/memory_message.h"
#include "ir/constants.h"
#include "ir/graph/flow_roles.h"
#include "ir/type_codes.h"
#include "native/packing.h"
#include "shared/ir_program_text.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <ranges>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kRegisterElements = 8;

template <class T>
T As(uint32_t bits)
{
    return std::bit_cast<T>(bits);
}

// How many components of both sources a dot product multiplies.
uint32_t DotComponents(IROpcode opcode)
{
    switch (opcode) {
    case IROpcode::Vec4Dot2:
        return 2;
    case IROpcode::Vec4Dot3:
        return 3;
    case IROpcode::Vec4Dot4:
    case IROpcode::Vec4DotHomogeneous:
        return 4;
    default:
        return 0;
    }
}

constexpr uint32_t kAccumulatorRegister = ~0u; // in the place of a register number

uint32_t Unpack(uint32_t bits, Packing packing, IRDataType type, bool isSigned)
{
    if (packing == Packing::Dword)
        return bits;
    if (IsFloat(type))
        return HalfToFloat(static_cast<uint16_t>(bits));
    if (packing == Packing::Word)
        return isSigned ? static_cast<uint32_t>(static_cast<int16_t>(bits)) : bits & 0xFFFF;
    return isSigned ? static_cast<uint32_t>(static_cast<int8_t>(bits)) : bits & 0xFF;
}

uint32_t Pack(uint32_t bits, Packing packing, IRDataType type)
{
    if (packing == Packing::Dword)
        return bits;
    if (IsFloat(type))
        return NearestHalf(bits);
    return bits & (packing == Packing::Word ? 0xFFFF : 0xFF);
}

// Where channels find their values, in bytes.
uint32_t SizeOf(Packing packing) { return packing == Packing::Dword ? 4 : packing == Packing::Word ? 2 : 1; }
uint32_t StrideOf(const SIROperand& operand) { return operand.halfStride ? 2 : 4; }

uint32_t Load(const IRInterpreter::Register& reg, uint32_t byte, uint32_t size)
{
    uint32_t bits = 0;
    std::memcpy(&bits, reinterpret_cast<const uint8_t*>(reg.data()) + byte % sizeof reg, size);
    return bits;
}

void Store(IRInterpreter::Register& reg, uint32_t byte, uint32_t bits, uint32_t size)
{
    std::memcpy(reinterpret_cast<uint8_t*>(reg.data()) + byte % sizeof reg, &bits, size);
}

// All that belongs to one channel.
void CopyChannel(const IRInterpreter::Register& from, IRInterpreter::Register& to, uint32_t channel,
                 uint32_t stride)
{
    const uint32_t byte = channel * stride % sizeof from;
    std::memcpy(reinterpret_cast<uint8_t*>(to.data()) + byte,
                reinterpret_cast<const uint8_t*>(from.data()) + byte, stride);
}

bool IsConditional(IROpcode opcode)
{
    using enum IROpcode;
    return opcode == If || opcode == LoopContinueConditional || opcode == LoopBreakConditional ||
           opcode == LoopEndConditional || opcode == GotoConditional;
}

bool IsEach(const OperandMeaning& operand) { return operand.extent == Extent::Channels; }

// Only operations that have a result for each channel, and whose channels are those of the program.
const OperationMeaning* KnownMeaning(IROpcode opcode)
{
    const OperationMeaning* meaning = MeaningOf(opcode);
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    const bool isVec4 = traits.kind == IRKind::Vec4Alu || traits.kind == IRKind::Vec4Compare;
    if (!meaning || meaning->judged != Judged::Alone || meaning->file != NumberedFile::None ||
        (isVec4 && traits.Has(IRTrait::WideData)))
        return nullptr;
    const auto isRead = [](const OperandMeaning& operand) {
        return operand.extent == Extent::Channels || operand.extent == Extent::Register;
    };
    return std::ranges::all_of(meaning->sources, isRead) && std::ranges::all_of(meaning->results, IsEach)
               ? meaning
               : nullptr;
}

} // namespace

std::vector<IROpcode> IRInterpreter::KnownOperations()
{
    // Some sources have one value that they always need.
    const auto takesAnyValue = [](const OperandMeaning& source) {
        return IsEach(source) && source.values.size() > 1;
    };
    std::vector<IROpcode> known;
    for (uint32_t i = 0; i < kIROpcodeCount; ++i) {
        const OperationMeaning* meaning = KnownMeaning(static_cast<IROpcode>(i));
        if (meaning && std::ranges::all_of(meaning->sources, takesAnyValue))
            known.push_back(static_cast<IROpcode>(i));
    }
    return known;
}

IRInterpreter::IRInterpreter(const CIRProgram& program, uint32_t channels)
    : program_(program), threads_(channels)
{
    for (const CIRInstruction& ir : program.declarations) {
        const auto& declared = As<CIRPayloadDeclaration>(ir);
        const uint32_t seed = static_cast<uint32_t>(declared.payloadKind) * 0x01000193 +
                              declared.index * 0x10001 + declared.argument * 0x101;
        Register& reg = registers[ir.Destination(0).reg];
        for (uint32_t i = 0; i < reg.size(); ++i)
            reg[i] = seed + i;
    }
    for (const CBasicBlock& block : program.functions[0]->flowGraph->Blocks()) {
        order_.emplace(&block, static_cast<uint32_t>(order_.size()));
        for (const CIRInstruction& ir : block.Instructions())
            if (ir.kind == IRKind::Label)
                labels_[As<CIRLabel>(ir).Identifier()] = &block;
    }
}

void IRInterpreter::Fail(const CIRInstruction& ir, const char* why)
{
    ADD_FAILURE() << why << ": " << ToText(ir);
    failed_ = true;
}

// Channels that parted meet again in the first block that both reach: the one that stands earliest in
// the code runs first.
std::string IRInterpreter::Run()
{
    constexpr uint32_t kEndless = 100000;
    for (Thread& thread : threads_)
        thread = {program_.functions[0]->flowGraph->entry, nullptr};
    for (uint32_t step = 0; !failed_; ++step) {
        const CBasicBlock* next = nullptr;
        for (const Thread& thread : threads_)
            if (thread.at && (!next || order_.at(thread.at) < order_.at(next)))
                next = thread.at;
        if (!next)
            break;
        if (step == kEndless) {
            ADD_FAILURE() << "the program does not end; last block b" << next->number;
            break;
        }
        for (uint32_t channel = 0; channel < threads_.size(); ++channel)
            active_[channel] = threads_[channel].at == next;
        RunBlock(*next);
    }
    return std::move(log_);
}

void IRInterpreter::RunBlock(const CBasicBlock& block)
{
    MergePhis(block);
    for (const CIRInstruction& ir : block.Instructions()) {
        if (failed_)
            return;
        if (!ir.IsPhi())
            Execute(ir);
        Spread(ir);
        for (const SIRDestination& destination : ir.Destinations())
            if (sharesRegisters && destination.IsRegister() && !ir.IsPhi())
                UpdateNeighbours(destination);
    }
    Leave(block);
}

// Each register has what those in front of it say about its place.
void IRInterpreter::UpdateNeighbours(const SIRDestination& written)
{
    constexpr uint32_t kMostRegisters = sizeof(Register) / sizeof(uint32_t) / kRegisterElements;
    const auto copy = [](const Register& from, uint32_t first, Register& to, uint32_t place, uint32_t count) {
        std::copy_n(from.begin() + first * kRegisterElements, count * kRegisterElements,
                    to.begin() + place * kRegisterElements);
    };
    Register& own = registers[written.reg];
    const uint32_t span = std::min<uint32_t>(written.span, kMostRegisters);
    for (uint32_t i = 1; i < span; ++i)
        registers.try_emplace(written.reg + i); // somebody may read that one alone
    const uint32_t first = written.reg - std::min(written.reg, kMostRegisters - 1);
    for (auto other = registers.lower_bound(first);
         other != registers.end() && other->first < written.reg + kMostRegisters; ++other) {
        const uint32_t reg = other->first;
        if (reg < written.reg) {
            const uint32_t place = written.reg - reg;
            copy(own, 0, other->second, place, std::min(span, kMostRegisters - place));
        } else if (reg > written.reg && reg < written.reg + span) {
            copy(own, reg - written.reg, other->second, 0, written.reg + span - reg);
        } else if (reg >= written.reg + span) {
            copy(other->second, 0, own, reg - written.reg, 1);
        }
    }
}

void IRInterpreter::Spread(const CIRInstruction& ir)
{
    if (!narrows || ir.narrowingClass == 0 || ir.ExtraDestinationCount() != 0)
        return;
    uint32_t channel = 0;
    while (!active_[channel])
        ++channel;
    for (const SIRDestination& destination : ir.AllDestinations()) {
        Register& reg = registers[destination.reg];
        reg.fill(reg[channel]);
    }
}

// All at once: one may read what another one replaces.
void IRInterpreter::MergePhis(const CBasicBlock& block)
{
    std::map<uint32_t, Register> merged;
    std::map<uint32_t, Channels> mergedFlags;
    for (const CIRPhi& head : block.Phis()) {
        const SIRDestination& target = head.Destination(0);
        const bool isFlag = head.opcode == IROpcode::PhiFlag;
        Register values = registers[target.reg];
        Channels bits = flags[target.reg];
        uint32_t first = 0;
        while (!active_[first])
            ++first;
        const auto parts = // of 32 bits each
            std::max(1u, target.span * kRegisterElements / static_cast<uint32_t>(threads_.size()));
        const uint32_t stride = parts * StrideOf(target);
        for (uint32_t place = FirstChannel(head); place < threads_.size(); ++place) {
            const uint32_t channel = place - FirstChannel(head);
            if (!(active_[place] || head.noMask) ||
                (!isFlag && channel * stride >= target.span * sizeof(uint32_t) * kRegisterElements))
                continue;
            // One for all comes the way of those that run.
            const CBasicBlock* const way = threads_[head.noMask ? first : place].from;
            const auto from = std::ranges::find(block.predecessors, way);
            if (from == block.predecessors.end())
                continue;
            const uint32_t index = head.SourceOf(static_cast<uint32_t>(from - block.predecessors.begin()));
            const SIRSource& source = head.Source(index);
            bits[place] = flags[source.reg][place];
            if (!isFlag && source.packing != target.packing)
                Store(values, channel * stride, Pack(Read(head, index, channel), target.packing, target.type),
                      SizeOf(target.packing));
            else
                CopyChannel(registers[source.reg], values, channel, stride);
        }
        if (isFlag)
            mergedFlags[target.reg] = bits;
        else
            merged[target.reg] = values;
    }
    for (const auto& [reg, values] : merged)
        registers[reg] = values;
    for (const auto& [reg, bits] : mergedFlags)
        flags[reg] = bits;
}

void IRInterpreter::Execute(const CIRInstruction& ir)
{
    if (ir.kind == IRKind::Label || ir.kind == IRKind::NoOperation || ir.kind == IRKind::Declaration ||
        ir.IsControlFlow())
        return;
    if (ir.opcode == IROpcode::ScalarStageWrite)
        return Send(ir);
    if (Transfer(ir))
        return;
    const bool isColor = ir.kind == IRKind::RenderTargetWrite;
    if (KnownMeaning(ir.opcode) || DotComponents(ir.opcode) ||
        (memory && ir.AllDestinationCount() && !isColor))
        Compute(ir);
    else if (isColor || (ir.AllDestinationCount() == 0 && !ir.IsSubroutineInstruction()))
        Log(ir);
    else
        Fail(ir, "the interpreter has no row for this operation");
}

// Every channel has its own 32 bits in a place.
void IRInterpreter::MoveScratch(const CIRInstruction& ir)
{
    const SIROperand& moved = ir.IsSpill() ? static_cast<const SIROperand&>(ir.Source(1)) : ir.Destination(0);
    const bool isWhole = ir.noMask && !ir.IsWideData(); // registers, whatever they hold
    if ((ir.width != kRegisterElements && !isWhole) || moved.halfStride)
        return Fail(ir, "the interpreter moves values of eight channels at a time");
    const uint32_t place = ir.Source(ir.SourceCount() - 1).Immediate();
    const uint32_t words = ir.IsWideData() ? 2 : 1; // of a value, which lie side by side
    for (uint32_t i = 0; i < moved.span; i += words) {
        Register& from = ir.IsSpill() ? registers[moved.reg + i] : scratch_[place + i];
        Register& to = ir.IsSpill() ? scratch_[place + i] : registers[moved.reg + i];
        for (uint32_t word = 0; word < kRegisterElements * words; ++word)
            if (Runs(ir, word / words))
                to[word] = from[word];
        if (sharesRegisters && ir.IsFill())
            UpdateNeighbours(SIRDestination{{.reg = moved.reg + i, .span = static_cast<uint8_t>(words)}});
    }
}

void IRInterpreter::Compute(const CIRInstruction& ir)
{
    if (const OperationMeaning* meaning = KnownMeaning(ir.opcode))
        return Compute(ir, *meaning);
    const uint32_t elements = ir.DestinationCount() ? ir.Destination(0).span * kRegisterElements : 0;
    if (memory && elements > ir.width) { // several values, one behind the other
        Register& run = registers[ir.Destination(0).reg];
        for (uint32_t i = 0; i < std::min<uint32_t>(elements, run.size()); ++i)
            if (Runs(ir, i % ir.width))
                run[i] = memory(ir, i);
        return;
    }
    Values results(ir.width);
    const uint32_t terms = DotComponents(ir.opcode);
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        if (!terms) {
            results[channel] = Runs(ir, channel) ? memory(ir, channel) : 0;
            continue;
        }
        float sum = 0;
        for (uint32_t i = channel & ~3u; i < (channel & ~3u) + terms; ++i) {
            const bool isAddend = ir.opcode == IROpcode::Vec4DotHomogeneous && i % 4 == 3;
            sum += (isAddend ? 1 : As<float>(Read(ir, 0, i))) * As<float>(Read(ir, 1, i));
        }
        results[channel] = std::bit_cast<uint32_t>(sum);
    }
    if (ir.DestinationCount())
        Write(ir, 0, results);
}

void IRInterpreter::Compute(const CIRInstruction& ir, const OperationMeaning& meaning)
{
    run_.width = ir.width;
    run_.firstChannel = FirstChannel(ir);
    run_.comparison = ir.GetComparison();
    run_.flags = run_.executing = run_.enabled = 0;
    // Floats saturate where they are written.
    run_.saturate = ir.DestinationCount() != 0 && ir.Destination(0).saturate && !meaning.results.empty() &&
                    !IsFloat(meaning.results[0].type);
    const uint32_t sources = std::min<uint32_t>(ir.GetRegularSourceCount(), meaning.sources.size());
    const bool readsFlag = ir.ExtraSourceCount() && !ir.IsPredicated();
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        for (uint32_t i = 0; i < sources; ++i)
            run_.sources[i][channel] =
                Is64Bit(meaning.sources[i].type) ? ReadWide(ir, i, channel) : Read(ir, i, channel);
        run_.executing |= uint32_t{IsHere(ir, channel)} << channel;
        run_.enabled |= uint32_t{IsEnabled(ir, channel)} << channel;
        if (readsFlag)
            run_.flags |= uint32_t{ReadFlag(ir, ir.SourceCount(), channel) != ir.GetPredicateInverse()}
                          << channel;
    }

    std::vector<OperationResult> results(ir.width);
    Values values(ir.width);
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        results[channel] = meaning.compute(run_, channel);
        values[channel] = results[channel].flag;
    }
    if (ir.ExtraDestinationCount() && meaning.writesFlag)
        WriteFlag(ir, values);
    for (uint32_t i = 0; i < std::min<uint32_t>(ir.DestinationCount(), meaning.results.size()); ++i) {
        if (Is64Bit(meaning.results[i].type)) {
            WriteWide(ir, i, results);
            continue;
        }
        for (uint32_t channel = 0; channel < ir.width; ++channel)
            values[channel] = static_cast<uint32_t>(results[channel].values[i]);
        Write(ir, i, values);
        if (i != 0 || meaning.writesFlag || !ir.ExtraDestinationCount() ||
            ir.GetComparison() == Comparison::None)
            continue;
        // Arithmetic may compare its result with zero.
        for (uint32_t& value : values)
            value = CompareConstants(ir.Destination(0).type, value, 0, ir.GetComparison());
        WriteFlag(ir, values);
    }
}

// Operations that channels don't do each for itself.
bool IRInterpreter::Transfer(const CIRInstruction& ir)
{
    Values results(ir.width);
    const auto fill = [&](auto valueOf) {
        for (uint32_t channel = 0; channel < ir.width; ++channel)
            results[channel] = valueOf(channel);
        Write(ir, 0, results);
        return true;
    };
    const auto fillFlag = [&](auto valueOf) {
        for (uint32_t channel = 0; channel < ir.width; ++channel)
            results[channel] = valueOf(channel);
        WriteFlag(ir, results);
        return true;
    };
    switch (ir.opcode) {
    case IROpcode::RegisterMove: {
        const uint32_t parts = ir.Destination(0).span * kRegisterElements / std::max<uint32_t>(ir.width, 1);
        if (parts < 2 || ir.AllSourceCount() != 1 || !ir.Source(0).IsRegister())
            return false;
        for (uint32_t i = 0; i < parts * ir.width; ++i) // each channel has several
            if (Runs(ir, i / parts))
                registers[ir.Destination(0).reg][i] = registers[ir.Source(0).reg][i];
        return true;
    }
    case IROpcode::ChannelIndex:
        return fill([&](uint32_t channel) { return FirstChannel(ir) + channel; });
    case IROpcode::BroadcastElement:
        return fill([&](uint32_t channel) { return Read(ir, 0, channel); });
    case IROpcode::ChannelRead:
        return fill([&](uint32_t) { return Read(ir, 0, Read(ir, ir.SourceCount() - 1, 0)); });
    case IROpcode::FirstEnabledChannel:
        return fill([&](uint32_t) {
            uint32_t first = 0;
            while (first < ir.width && !IsEnabled(ir, first))
                ++first;
            return first;
        });
    case IROpcode::ScalarIndexedRead:
        return fill([&](uint32_t channel) {
            const SIRSource& run = ir.Source(0);
            const uint32_t element = run.elementSelected ? run.element : Read(ir, 1, channel) / 4;
            return registers[run.reg][element < 8u * run.span ? element : 0]; // as folds take it
        });
    case IROpcode::BroadcastQuad:
        return fill([&](uint32_t channel) {
            const uint32_t element = ir.Source(0).element + channel % 4;
            readsAbsentChannels |= !active_[element];
            return registers[ir.Source(0).reg][element];
        });
    case IROpcode::Vec4LoadPackedImmediate:
        return fill([&](uint32_t channel) {
            const auto packed = static_cast<uint8_t>(ir.Source(0).Immediate() >> channel % 4 * 8);
            return std::bit_cast<uint32_t>(DecodeVectorFloat8(packed));
        });
    case IROpcode::ScalarConstantVector:
        return fill([&](uint32_t channel) {
            return channel < ir.SourceCount() ? ir.Source(channel).Immediate() : 0;
        });
    case IROpcode::FlagCopy:
    case IROpcode::FlagCopyPerChannel:
        return fillFlag([&](uint32_t channel) { return ReadFlag(ir, 0, channel); });
    case IROpcode::ScratchSpill:
    case IROpcode::ScratchFill:
        MoveScratch(ir);
        return true;
    case IROpcode::EnabledChannelsToFlag:
        return fillFlag([&](uint32_t channel) { return IsEnabled(ir, channel); });
    case IROpcode::NonZeroToFlag:
        return fillFlag([&](uint32_t channel) { return Read(ir, 0, channel) != 0; });
    case IROpcode::RegisterJoin:
    case IROpcode::RegisterJoinPacked:
    case IROpcode::RegisterSplit:
    case IROpcode::RegisterSplitHalves:
        CopyRegisters(ir);
        return true;
    default:
        return false;
    }
}

// The words of a 64-bit value lie side by side.
uint64_t IRInterpreter::ReadWide(const CIRInstruction& ir, uint32_t source, uint32_t channel) const
{
    const SIRSource& read = ir.Source(source);
    const auto reg = registers.find(read.reg);
    if (read.isImmediate || reg == registers.end())
        return read.isImmediate ? read.Immediate() : 0;
    const uint32_t low = read.elementSelected ? read.element : 2 * channel;
    return reg->second[low] | uint64_t{reg->second[low + 1]} << 32;
}

void IRInterpreter::WriteWide(const CIRInstruction& ir, uint32_t destination,
                              const std::vector<OperationResult>& results)
{
    Register& reg = registers[ir.Destination(destination).reg];
    const bool hasOldValue = ir.TiedSourceCount() > destination; // the predicate may leave all of it
    const Register old = hasOldValue ? registers[ir.TiedSource(destination).reg] : Register();
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        if (hasOldValue && IsHere(ir, channel))
            std::copy_n(old.begin() + 2 * channel, 2, reg.begin() + 2 * channel);
        if (!Runs(ir, channel))
            continue;
        reg[2 * channel] = static_cast<uint32_t>(results[channel].values[destination]);
        reg[2 * channel + 1] = static_cast<uint32_t>(results[channel].values[destination] >> 32);
    }
}

// The registers of all sources, one behind the other, become those of all destinations.
void IRInterpreter::CopyRegisters(const CIRInstruction& ir)
{
    std::vector<uint32_t> elements;
    for (const SIRSource& source : ir.Sources()) {
        const Register& reg = registers[source.reg];
        elements.insert(elements.end(), reg.begin(), reg.begin() + source.span * kRegisterElements);
    }
    auto next = elements.begin();
    for (const SIRDestination& destination : ir.Destinations()) {
        const auto count = static_cast<uint32_t>(
            std::min<ptrdiff_t>(destination.span * kRegisterElements, elements.end() - next));
        Register& reg = registers[destination.reg];
        for (uint32_t i = 0; i < count; ++i, ++next)
            if (Runs(ir, i % ir.width))
                reg[i] = *next;
    }
}

void IRInterpreter::Log(const CIRInstruction& ir)
{
    log_ += TraitsOf(ir.opcode).name;
    for (uint32_t source = 0; source < ir.SourceCount(); ++source) {
        log_ += source == 0 ? "" : " |";
        for (uint32_t channel = 0; channel < ir.width; ++channel) {
            char text[16] = " -";
            if (Runs(ir, channel))
                std::snprintf(text, sizeof text, " %08x", Read(ir, source, channel));
            log_ += text;
        }
    }
    log_ += "\n";
}

// Values that don't lie in the payload come there one after the other. Channels that are elsewhere lose what
// they have in those registers.
void IRInterpreter::Send(const CIRInstruction& ir)
{
    constexpr uint32_t kLost = 0xDDDDDDDD;
    const uint32_t payload = ir.Destination(0).reg;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i) {
        Register& sent = registers[payload + i];
        for (uint32_t channel = 0; channel < ir.width && !ir.Source(i).IsRegister(payload + i); ++channel)
            sent[channel] = Runs(ir, channel) ? Read(ir, i, channel) : kLost;
    }
    log_ += TraitsOf(ir.opcode).name;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
        for (uint32_t channel = 0; channel < ir.width; ++channel)
            if (Runs(ir, channel))
                log_ += " " + std::to_string(registers[payload + i][channel]);
    log_ += "\n";
}

// --- Control flow.

// Where the jump at the end of a block leads. Blocks that a test connected itself may lack labels.
const CBasicBlock* IRInterpreter::TargetOf(const CBasicBlock& block) const
{
    const CIRInstruction& jump = *block.Instructions().Last();
    const SFlowRole role = FlowRoleOf(jump.opcode);
    const uint32_t source = role.role == FlowRole::OpensBranch ? 0 : role.labels - 1u;
    const auto label = labels_.find(jump.Source(source).Immediate());
    if (label != labels_.end())
        return label->second;
    for (const CBasicBlock* successor : block.successors)
        if (successor != block.next)
            return successor;
    return block.next;
}

void IRInterpreter::Leave(const CBasicBlock& block)
{
    const CIRInstruction* last = block.Instructions().Last();
    const SFlowRole role = last ? FlowRoleOf(last->opcode) : SFlowRole();
    const bool jumps = role.targets != 0 && !(role.role == FlowRole::ClosesLoop && last->singlePass);
    if (last && (last->IsSubroutineInstruction() || last->IsSubroutineOp()))
        return Fail(*last, "the interpreter knows no calls");

    const CBasicBlock* target = jumps ? TargetOf(block) : nullptr;
    const CBasicBlock* next = block.successors.Size() == 1 && !jumps ? block.successors[0] : block.next;
    const bool jumpsWhenClear = role.role == FlowRole::OpensBranch;
    for (uint32_t channel = 0; channel < threads_.size(); ++channel) {
        if (!active_[channel])
            continue;
        bool taken = jumps;
        if (jumps && IsConditional(last->opcode))
            taken = (ReadFlag(*last, last->SourceCount(), channel) != last->GetPredicateInverse()) !=
                    jumpsWhenClear;
        const CBasicBlock* to = taken ? target : next;
        if (block.successors.Empty())
            to = nullptr;
        else if (std::ranges::find(block.successors, to) == block.successors.end())
            return Fail(*last, "a channel leaves a block where there is no edge");
        threads_[channel] = {to, &block};
    }
}

// --- Operands.

uint32_t IRInterpreter::FirstChannel(const CIRInstruction& ir) const
{
    return kRegisterElements * (ir.channelGroup + ir.secondHalf);
}

bool IRInterpreter::IsEnabled(const CIRInstruction& ir, uint32_t channel) const
{
    const uint32_t place = FirstChannel(ir) + channel;
    return place < threads_.size() && active_[place];
}
bool IRInterpreter::IsHere(const CIRInstruction& ir, uint32_t channel) const
{
    return ir.noMask || IsEnabled(ir, channel);
}

bool IRInterpreter::Runs(const CIRInstruction& ir, uint32_t channel) const
{
    if (!IsHere(ir, channel))
        return false;
    const auto isChosen = [&](uint32_t place) {
        return ReadFlag(ir, ir.SourceCount(), place) != ir.GetPredicateInverse();
    };
    if (ir.kind == IRKind::MemoryMessage && ir.IsPredicated() &&
        As<CIRMemoryMessage>(ir).access.predicate != PredicateControl::Normal)
        return std::ranges::any_of(std::views::iota(0u, uint32_t{ir.width}), isChosen);
    return !ir.IsPredicated() || isChosen(channel);
}

bool IRInterpreter::ReadFlag(const CIRInstruction& ir, uint32_t index, uint32_t channel) const
{
    const SIRSource& source = ir.Source(index);
    const auto flag = flags.find(source.reg);
    const uint32_t read = (channel & ~3u) + SwizzleComponent(source.swizzle, channel & 3);
    return flag != flags.end() && flag->second[(FirstChannel(ir) + read) % kMostChannels];
}

uint32_t IRInterpreter::Read(const CIRInstruction& ir, uint32_t index, uint32_t channel) const
{
    const SIRSource& source = ir.Source(index);
    if (source.isImmediate)
        return source.Immediate();
    const bool isAccumulator = ir.IsSourceMarked(index);
    if (!source.IsRegister() && !isAccumulator)
        return 0;
    const uint32_t component = SwizzleComponent(source.swizzle, channel & 3);
    uint32_t element = (channel & ~3u) + component;
    if (source.elementSelected)
        element = source.element;
    else if (source.quadReplicated)
        element = source.element + component;
    readsAbsentChannels |=
        (source.elementSelected || source.quadReplicated) && element < threads_.size() && !active_[element];

    if (valueElsewhere && source.elementSelected && element < threads_.size() && !active_[element]) {
        const CIRInstruction* const definition = program_.chains.Definition(source.reg);
        if (definition && definition->block && definition->block->depths.loop != 0)
            return *valueElsewhere;
    }

    const auto reg = registers.find(isAccumulator ? kAccumulatorRegister : source.reg);
    // Colours are taken as they are, but for their signs.
    const IRDataType type =
        ir.kind == IRKind::RenderTargetWrite ? IRDataType::F32 : ir.GetSourceDataType(index);
    const bool isSigned = IsSigned(type) && !source.readUnsigned;
    Packing packing = source.packing;
    uint32_t byte = element * StrideOf(source);
    if (source.elementScaled) { // a byte or a word of the dword
        if (GetDataTypeBytes(type) < 4)
            packing = GetDataTypeBytes(type) == 2 ? Packing::Word : Packing::Byte;
        byte = (source.elementSelected ? 0 : byte) + SizeOf(packing) * source.element;
    }
    const uint32_t bits = reg == registers.end() ? 0 : Load(reg->second, byte, SizeOf(packing));
    const uint32_t value = Unpack(bits, packing, type, isSigned);
    if (type == IRDataType::F32) // a denormal one, too
        return (source.absolute ? value & 0x7FFFFFFF : value) ^ uint32_t { source.negate } << 31;
    return source.HasModifier() ? ModifyConstant(value, type, source.absolute, source.negate).value_or(-value)
                                : value;
}

void IRInterpreter::Write(const CIRInstruction& ir, uint32_t index, const Values& values)
{
    const SIRDestination& destination = ir.Destination(index);
    const IRDataType type =
        destination.type == IRDataType::None ? TraitsOf(ir.opcode).resultType : destination.type;
    if (Is64Bit(type) || (destination.saturate && !IsFloat(type) && !KnownMeaning(ir.opcode)))
        return Fail(ir, "the interpreter does not know this type of result");
    // What isn't written keeps its value, or that of the tied source.
    const bool goesToAccumulator = ir.HasImplicitDestination() && index == 0;
    Register& reg = registers[goesToAccumulator ? kAccumulatorRegister : destination.reg];
    if (ir.TiedSourceCount() > index) {
        const SIRSource& tied = ir.TiedSource(index);
        const Register old = registers[tied.reg];
        for (uint32_t channel = 0; channel < ir.width; ++channel) {
            if (!IsHere(ir, channel))
                continue;
            if (tied.packing == destination.packing) {
                CopyChannel(old, reg, channel, StrideOf(destination));
                continue;
            }
            const uint32_t bits = Load(old, channel * StrideOf(tied), SizeOf(tied.packing));
            const uint32_t value = Unpack(bits, tied.packing, type, IsSigned(type));
            Store(reg, channel * StrideOf(destination), Pack(value, destination.packing, type),
                  SizeOf(destination.packing));
        }
    }
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        if (!Runs(ir, channel) || !(destination.writeMask >> channel % 4 & 1))
            continue;
        uint32_t value = values[channel];
        if (destination.saturate && IsFloat(type))
            value = std::bit_cast<uint32_t>(SaturateFloat(As<float>(value)));
        Store(reg, channel * StrideOf(destination), Pack(value, destination.packing, type),
              SizeOf(destination.packing));
    }
}

void IRInterpreter::WriteFlag(const CIRInstruction& ir, const Values& values)
{
    const uint32_t index = ir.DestinationCount();
    if (ir.TiedExtraSourceCount())
        flags[ir.Destination(index).reg] = flags[ir.Source(ir.AllSourceCount() - 1).reg];
    Channels& flag = flags[ir.Destination(index).reg];
    const uint32_t mask = ir.Destination(index).writeMask;
    for (uint32_t channel = 0; channel < ir.width; ++channel)
        // Of a compare, the flags that its predicate leaves out are the predicate's.
        if ((ir.IsCompare() ? IsHere(ir, channel) : Runs(ir, channel)) && mask >> channel % 4 & 1)
            flag[(FirstChannel(ir) + channel) % kMostChannels] =
                Runs(ir, channel) ? values[channel] != 0 : ir.GetPredicateInverse();
}

} // namespace OXA::TestTools
