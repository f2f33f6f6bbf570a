#include "shared/ir_interpreter.h"

#include "ir/classes/control/declaration.h"
#include "ir/classes/control/label.h"
#include "ir/constants.h"
#include "ir/graph/flow_roles.h"
#include "ir/type_codes.h"
#include "native/packing.h"
#include "shared/conversion.h"
#include "shared/ir_program_text.h"

#include <bit>
#include <cmath>
#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kRegisterElements = 8;

// One channel of an operation.
struct Lane
{
    uint32_t s[5] = {};
    bool flag = false; // of operations that read one
    Comparison comparison = Comparison::None;
};

using Operation = std::function<uint32_t(const Lane&)>;

template <class T>
T As(uint32_t bits)
{
    return std::bit_cast<T>(bits);
}

// Lets a meaning in numbers of one type work on the bits of registers.
template <class T, class Result, class... Numbers>
Operation Meaning(Result (*meaning)(Numbers...))
{
    return [meaning](const Lane& lane) {
        return [&]<size_t... I>(std::index_sequence<I...>)
        {
            return std::bit_cast<uint32_t>(meaning(As<T>(lane.s[I])...));
        }
        (std::index_sequence_for<Numbers...>());
    };
}
template <class Function>
Operation Float(Function function)
{
    return Meaning<float>(+function);
}
template <class Function>
Operation Signed(Function function)
{
    return Meaning<int32_t>(+function);
}
template <class Function>
Operation Bits(Function function)
{
    return Meaning<uint32_t>(+function);
}

template <class T>
uint32_t Compare(const Lane& lane)
{
    return EvaluateComparison(As<T>(lane.s[0]), As<T>(lane.s[1]), lane.comparison);
}

uint32_t FieldMask(uint32_t width, uint32_t offset) { return ((1u << (width & 31)) - 1) << (offset & 31); }

// Both paths have most operations, under names that differ in their first word.
#define BOTH(name) IROpcode::Scalar##name, IROpcode::Vec4##name

const std::map<IROpcode, Operation>& Operations()
{
    struct Row
    {
        IROpcode opcodes[2];
        Operation meaning;
    };
    using enum IROpcode;
    using F = float;
    using S = int32_t;
    using U = uint32_t;
    static const Row kRows[] = {
        {{BOTH(Move)}, Bits([](U a) { return a; })},
        {{RegisterMove, TypedMove}, Bits([](U a) { return a; })},
        {{ScalarLoadImmediate, ScalarLoadRawImmediate}, Bits([](U a) { return a; })},
        {{BOTH(Select)}, [](const Lane& lane) { return lane.s[lane.flag ? 0 : 1]; }},
        {{BOTH(Compare)}, Compare<F>},
        {{BOTH(CompareS32)}, Compare<S>},
        {{BOTH(CompareU32)}, Compare<U>},

        {{BOTH(Add)}, Float([](F a, F b) { return a + b; })},
        {{BOTH(Multiply)}, Float([](F a, F b) { return a * b; })},
        {{BOTH(MultiplyAdd)}, Float([](F a, F b, F c) { return a * b + c; })},
        {{BOTH(Interpolate)}, Float([](F t, F a, F b) { return t * a + (1 - t) * b; })},
        {{BOTH(Maximum)}, Float([](F a, F b) { return std::fmax(a, b); })},
        {{BOTH(Minimum)}, Float([](F a, F b) { return std::fmin(a, b); })},
        {{BOTH(Divide)}, Float([](F a, F b) { return a / b; })},
        {{BOTH(Reciprocal)}, Float([](F a) { return 1 / a; })},
        {{BOTH(Sqrt)}, Float([](F a) { return std::sqrt(a); })},
        {{BOTH(Rsqrt)}, Float([](F a) { return 1 / std::sqrt(a); })},
        {{BOTH(Exp2)}, Float([](F a) { return std::exp2(a); })},
        {{BOTH(Log2)}, Float([](F a) { return std::log2(a); })},
        {{BOTH(Power)}, Float([](F a, F b) { return std::pow(a, b); })},
        {{BOTH(Sin)}, Float([](F a) { return std::sin(a); })},
        {{BOTH(Cos)}, Float([](F a) { return std::cos(a); })},
        {{BOTH(Fraction)}, Float([](F a) { return a - std::floor(a); })},
        {{BOTH(RoundDown)}, Float([](F a) { return std::floor(a); })},
        {{BOTH(RoundUp)}, Float([](F a) { return std::ceil(a); })},
        {{BOTH(RoundEven)}, Float([](F a) { return std::nearbyint(a); })},
        {{BOTH(RoundToZero)}, Float([](F a) { return std::trunc(a); })},

        {{BOTH(F32ToS32)}, Float([](F a) { return Convert<S>(a); })},
        {{BOTH(F32ToU32)}, Float([](F a) { return Convert<U>(a); })},
        {{BOTH(S32ToF32)}, Signed([](S a) { return static_cast<F>(a); })},
        {{BOTH(U32ToF32)}, Bits([](U a) { return static_cast<F>(a); })},

        {{BOTH(AddS32)}, Bits([](U a, U b) { return a + b; })},
        {{ScalarAddU32, ScalarAddBaseOffset}, Bits([](U a, U b) { return a + b; })},
        {{ScalarSubtractU32}, Bits([](U a, U b) { return a - b; })},
        {{BOTH(MultiplyAddS32)}, Bits([](U a, U b, U c) { return a * b + c; })},
        {{BOTH(MultiplyAddU32)}, Bits([](U a, U b, U c) { return a * b + c; })},
        {{BOTH(MaximumS32)}, Signed([](S a, S b) { return std::max(a, b); })},
        {{BOTH(MinimumS32)}, Signed([](S a, S b) { return std::min(a, b); })},
        {{BOTH(MaximumU32)}, Bits([](U a, U b) { return std::max(a, b); })},
        {{BOTH(MinimumU32)}, Bits([](U a, U b) { return std::min(a, b); })},
        {{BOTH(QuotientU32)}, Bits([](U a, U b) { return b ? a / b : ~0u; })},
        {{BOTH(RemainderU32)}, Bits([](U a, U b) { return b ? a % b : ~0u; })},

        {{BOTH(Not)}, Bits([](U a) { return ~a; })},
        {{BOTH(And)}, Bits([](U a, U b) { return a & b; })},
        {{BOTH(Or)}, Bits([](U a, U b) { return a | b; })},
        {{BOTH(Xor)}, Bits([](U a, U b) { return a ^ b; })},
        {{BOTH(ShiftLeft)}, Bits([](U a, U b) { return a << (b & 31); })},
        {{BOTH(ShiftRight)}, Bits([](U a, U b) { return a >> (b & 31); })},
        {{BOTH(ShiftRightSigned)}, Signed([](S a, S b) { return a >> (b & 31); })},
        {{BOTH(CountBits)}, Bits([](U a) { return static_cast<U>(std::popcount(a)); })},
        {{BOTH(LeadingZeros)}, Bits([](U a) { return static_cast<U>(std::countl_zero(a)); })},
        {{BOTH(BitExtractU32)},
         Bits([](U width, U offset, U a) { return a >> (offset & 31) & FieldMask(width, 0); })},
        {{BOTH(BitInsert)}, Bits([](U width, U offset, U bits, U base) {
             const U mask = FieldMask(width, offset);
             return (bits << (offset & 31) & mask) | (base & ~mask);
         })},

        {{ScalarSelectByZeroCompare},
         [](const Lane&
                lane) { return lane.s[EvaluateComparison(As<F>(lane.s[2]), 0.0f, lane.comparison) ? 0 : 1]; }},
        {{UnpackByteLowest}, Bits([](U a) { return a & 0xFF; })},
        {{ScalarS32ToU32, ScalarU32ToS32}, Bits([](U a) { return a; })},
        {{FlagToInteger}, [](const Lane& lane) { return uint32_t{lane.flag}; }},
    };
    static const auto kOperations = [] {
        std::map<IROpcode, Operation> operations;
        for (const Row& row : kRows)
            for (const IROpcode opcode : row.opcodes)
                if (opcode != IROpcode{})
                    operations[opcode] = row.meaning;
        return operations;
    }();
    return kOperations;
}
#undef BOTH

// How many components of both sources a dot product multiplies.
uint32_t DotComponents(IROpcode opcode)
{
    switch (opcode) {
    case IROpcode::Vec4Dot2:
        return 2;
    case IROpcode::Vec4Dot3:
        return 3;
    case IROpcode::Vec4Dot4:
        return 4;
    default:
        return 0;
    }
}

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
        return FloatBitsToHalf(bits);
    return bits & (packing == Packing::Word ? 0xFFFF : 0xFF);
}

bool IsConditional(IROpcode opcode)
{
    using enum IROpcode;
    return opcode == If || opcode == LoopContinueConditional || opcode == LoopBreakConditional ||
           opcode == LoopEndConditional || opcode == GotoConditional;
}

} // namespace

std::vector<IROpcode> IRInterpreter::KnownOperations()
{
    std::vector<IROpcode> known;
    for (const auto& [opcode, meaning] : Operations())
        known.push_back(opcode);
    return known;
}

IRInterpreter::IRInterpreter(const CIRProgram& program, uint32_t channels)
    : program_(program), threads_(channels)
{
    for (const CIRInstruction& ir : program.declarations) {
        const auto& declared = static_cast<const CIRPayloadDeclaration&>(ir);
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
                labels_[static_cast<const CIRLabel&>(ir).Identifier()] = &block;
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
    }
    Leave(block);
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
    for (const CIRInstruction& head : block.Phis()) {
        const SIRDestination& target = head.Destination(0);
        const bool isFlag = head.opcode == IROpcode::PhiFlag;
        Register values = registers[target.reg];
        Channels bits = flags[target.reg];
        for (uint32_t place = FirstChannel(head); place < threads_.size(); ++place) {
            const uint32_t channel = place - FirstChannel(head);
            if (!active_[place] || (!isFlag && channel >= target.span * kRegisterElements))
                continue;
            const auto from = std::ranges::find(block.predecessors, threads_[place].from);
            if (from == block.predecessors.end())
                continue;
            const uint32_t reg = head.Source(static_cast<uint32_t>(from - block.predecessors.begin())).reg;
            bits[place] = flags[reg][place];
            values[channel] = registers[reg][channel];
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
    if (Transfer(ir) || ComputeWide(ir))
        return;
    if (Operations().contains(ir.opcode) || DotComponents(ir.opcode) || (memory && ir.AllDestinationCount()))
        Compute(ir);
    else if (ir.AllDestinationCount() == 0 && !ir.IsSubroutineInstruction())
        Log(ir);
    else
        Fail(ir, "the interpreter has no row for this operation");
}

// Every channel has its own 32 bits in a place.
void IRInterpreter::MoveScratch(const CIRInstruction& ir)
{
    const SIROperand& moved = ir.IsSpill() ? static_cast<const SIROperand&>(ir.Source(1)) : ir.Destination(0);
    if (ir.width != kRegisterElements || moved.halfStride)
        return Fail(ir, "the interpreter moves one register of 32-bit values at a time");
    const uint32_t place = ir.Source(ir.SourceCount() - 1).Immediate();
    for (uint32_t i = 0; i < moved.span; ++i) {
        Register& from = ir.IsSpill() ? registers[moved.reg + i] : scratch_[place + i];
        Register& to = ir.IsSpill() ? scratch_[place + i] : registers[moved.reg + i];
        for (uint32_t channel = 0; channel < ir.width; ++channel)
            if (Runs(ir, channel))
                to[channel] = from[channel];
    }
}

void IRInterpreter::Compute(const CIRInstruction& ir)
{
    const auto operation = Operations().find(ir.opcode);
    const uint32_t terms = DotComponents(ir.opcode);
    const uint32_t sources = ir.GetRegularSourceCount();
    Values results(ir.width);
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        if (terms) {
            float sum = 0;
            for (uint32_t i = channel & ~3u; i < (channel & ~3u) + terms; ++i)
                sum += As<float>(Read(ir, 0, i)) * As<float>(Read(ir, 1, i));
            results[channel] = std::bit_cast<uint32_t>(sum);
            continue;
        }
        if (operation == Operations().end()) {
            results[channel] = memory(ir, channel);
            continue;
        }
        Lane lane;
        for (uint32_t i = 0; i < std::min<uint32_t>(sources, std::size(lane.s)); ++i)
            lane.s[i] = Read(ir, i, channel);
        lane.flag = ir.ExtraSourceCount() && !ir.IsPredicated() && ReadFlag(ir, ir.SourceCount(), channel);
        lane.comparison = ir.GetComparison();
        results[channel] = operation->second(lane);
    }
    if (ir.ExtraDestinationCount())
        WriteFlag(ir, results);
    if (ir.IsCompare())
        for (uint32_t& result : results)
            result = 0 - result;
    if (ir.DestinationCount())
        Write(ir, 0, results);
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
    case IROpcode::ChannelIndex:
        return fill([&](uint32_t channel) { return FirstChannel(ir) + channel; });
    case IROpcode::BroadcastElement:
    case IROpcode::BroadcastElementAligned:
    case IROpcode::ChannelRead:
        return fill([&](uint32_t) { return registers[ir.Source(0).reg][ir.Source(0).element]; });
    case IROpcode::ScalarIndexedRead:
        return fill([&](uint32_t channel) {
            const SIRSource& run = ir.Source(0);
            return registers[run.reg][run.elementSelected ? run.element : Read(ir, 1, channel) / 4];
        });
    case IROpcode::BroadcastQuad:
        return fill([&](uint32_t channel) {
            return registers[ir.Source(0).reg][ir.Source(0).element + channel % 4];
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

uint64_t IRInterpreter::ReadWide(const CIRInstruction& ir, uint32_t source, uint32_t channel) const
{
    const SIRSource& read = ir.Source(source);
    const auto reg = registers.find(read.reg);
    if (read.isImmediate || reg == registers.end())
        return read.isImmediate ? read.Immediate() : 0;
    return reg->second[2 * channel] | uint64_t{reg->second[2 * channel + 1]} << 32;
}

// Operations on 64 bits: the words of a channel lie side by side.
bool IRInterpreter::ComputeWide(const CIRInstruction& ir)
{
    const auto write = [&](auto valueOf) {
        Register result = registers[ir.Destination(0).reg];
        for (uint32_t channel = 0; channel < ir.width; ++channel) {
            const uint64_t value = valueOf(channel);
            if (!Runs(ir, channel))
                continue;
            result[2 * channel] = static_cast<uint32_t>(value);
            result[2 * channel + 1] = static_cast<uint32_t>(value >> 32);
        }
        registers[ir.Destination(0).reg] = result;
        return true;
    };
    switch (ir.opcode) {
    case IROpcode::ScalarPack64:
        return write([&](uint32_t c) { return Read(ir, 0, c) | uint64_t{Read(ir, 1, c)} << 32; });
    case IROpcode::ScalarU32ToS64:
        return write([&](uint32_t c) { return uint64_t{Read(ir, 0, c)}; });
    case IROpcode::ScalarS32ToS64:
        return write([&](uint32_t c) { return uint64_t(int64_t{As<int32_t>(Read(ir, 0, c))}); });
    case IROpcode::ScalarAddS64:
        return write([&](uint32_t c) { return ReadWide(ir, 0, c) + ReadWide(ir, 1, c); });
    case IROpcode::ScalarShiftLeft64:
        return write([&](uint32_t c) { return ReadWide(ir, 0, c) << (ReadWide(ir, 1, c) & 63); });
    case IROpcode::ScalarUnpack64:
    case IROpcode::ScalarMultiplyWideS32:
    case IROpcode::ScalarMultiplyWideU32:
        break;
    default:
        return false;
    }
    // Two words each: a split begins with the low one, a product with the high one.
    const bool isSplit = ir.opcode == IROpcode::ScalarUnpack64;
    const bool isSigned = ir.opcode == IROpcode::ScalarMultiplyWideS32;
    Values low(ir.width), high(ir.width);
    for (uint32_t c = 0; c < ir.width; ++c) {
        const auto factor = [&](uint32_t source) {
            const uint32_t word = Read(ir, source, c);
            return isSigned ? uint64_t(int64_t{As<int32_t>(word)}) : uint64_t{word};
        };
        const uint64_t value = isSplit ? ReadWide(ir, 0, c) : factor(0) * factor(1);
        low[c] = static_cast<uint32_t>(value);
        high[c] = static_cast<uint32_t>(value >> 32);
    }
    Write(ir, 0, isSplit ? low : high);
    Write(ir, 1, isSplit ? high : low);
    return true;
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
        const auto count = std::min<ptrdiff_t>(destination.span * kRegisterElements, elements.end() - next);
        std::copy_n(next, count, registers[destination.reg].begin());
        next += count;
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

bool IRInterpreter::IsHere(const CIRInstruction& ir, uint32_t channel) const
{
    const uint32_t place = FirstChannel(ir) + channel;
    return ir.noMask || (place < threads_.size() && active_[place]);
}

bool IRInterpreter::Runs(const CIRInstruction& ir, uint32_t channel) const
{
    if (!IsHere(ir, channel))
        return false;
    return !ir.IsPredicated() || ReadFlag(ir, ir.SourceCount(), channel) != ir.GetPredicateInverse();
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
    if (!source.IsRegister())
        return 0;
    const uint32_t component = SwizzleComponent(source.swizzle, channel & 3);
    uint32_t element = (channel & ~3u) + component;
    if (source.elementSelected)
        element = source.element;
    else if (source.quadReplicated)
        element = source.element + component;

    const auto reg = registers.find(source.reg);
    const uint32_t bits = reg == registers.end() ? 0 : reg->second[element % std::tuple_size_v<Register>];
    const IRDataType type = ir.GetSourceDataType(index);
    const bool isSigned = source.readSigned || (IsSigned(type) && !source.readUnsigned);
    const uint32_t value = Unpack(bits, source.packing, type, isSigned);
    return source.HasModifier() ? ModifyConstant(value, type, source.absolute, source.negate).value_or(-value)
                                : value;
}

void IRInterpreter::Write(const CIRInstruction& ir, uint32_t index, const Values& values)
{
    const SIRDestination& destination = ir.Destination(index);
    const IRDataType type =
        destination.type == IRDataType::None ? TraitsOf(ir.opcode).resultType : destination.type;
    if (Is64Bit(type) || (destination.saturate && !IsFloat(type)))
        return Fail(ir, "the interpreter does not know this type of result");
    // What isn't written keeps its value, or that of the tied source.
    Register& reg = registers[destination.reg];
    if (ir.TiedSourceCount() > index) {
        const Register old = registers[ir.TiedSource(index).reg];
        for (uint32_t channel = 0; channel < ir.width; ++channel)
            if (IsHere(ir, channel))
                reg[channel] = old[channel];
    }
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        if (!Runs(ir, channel) || !(destination.writeMask >> channel % 4 & 1))
            continue;
        uint32_t value = values[channel];
        if (destination.saturate)
            value = std::bit_cast<uint32_t>(SaturateFloat(As<float>(value)));
        reg[channel] = Pack(value, destination.packing, type);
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
        if (Runs(ir, channel) && mask >> channel % 4 & 1)
            flag[(FirstChannel(ir) + channel) % kMostChannels] = values[channel] != 0;
}

} // namespace OXA::TestTools
