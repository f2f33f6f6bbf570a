#include "shared/emit_harness.h"

#include "native/finishing.h"
#include "shared/kernel/rules.h"

#include <bit>
#include <cstdio>
#include <cstring>

namespace OXA::TestTools {
namespace {

constexpr uint32_t kFirstDestination = 10;
constexpr uint32_t kFirstSource = 50;
constexpr uint32_t kFirstFlagWritten = 2;

uint32_t Bytes(Packing packing) { return packing == Packing::Dword ? 4 : packing == Packing::Word ? 2 : 1; }

// Every channel owns a dword, or half of one with half stride; narrow elements lie in its low part.
uint32_t Element(const Registers& registers, const SIROperand& operand, uint32_t index)
{
    const uint32_t bytes = Bytes(operand.packing);
    const uint32_t stride = operand.halfStride && bytes < 4 ? 2 : 4;
    uint32_t value = 0;
    const auto* data = reinterpret_cast<const uint8_t*>(registers.general[operand.reg].data());
    std::memcpy(&value, data + index * stride, bytes);
    return value;
}

} // namespace

uint32_t Registers::Value(const SIRSource& source, uint32_t channel) const
{
    if (source.isImmediate)
        return source.Immediate();
    if (source.elementSelected)
        channel = 0;
    else if (source.quadReplicated)
        channel %= 4;
    return Element(*this, source, source.element + channel);
}

uint32_t Registers::Value(const SIRDestination& destination, uint32_t channel) const
{
    return Element(*this, destination, destination.element + channel);
}

uint64_t Registers::Value64(const SIROperand& operand, uint32_t channel) const
{
    const uint32_t* low = general[operand.reg].data() + operand.element + 2 * channel;
    return low[0] | uint64_t{low[1]} << 32;
}

std::string Registers::ChangesSince(const Registers& before) const
{
    std::string changes;
    char text[32];
    for (size_t i = 0; i < general.size(); ++i) {
        if (general[i] == before.general[i])
            continue;
        changes += "r" + std::to_string(i) + " =";
        for (uint32_t dword : general[i]) {
            std::snprintf(text, sizeof text, " %08x", dword);
            changes += text;
        }
        changes += '\n';
    }
    for (size_t i = 0; i < flags.size(); ++i) {
        if (flags[i] == before.flags[i])
            continue;
        std::snprintf(text, sizeof text, "f%zu.%zu = %04x\n", i / 2, i % 2, flags[i]);
        changes += text;
    }
    return changes;
}

EmitHarness::EmitHarness(RenderCoreFamily family, uint32_t seed) : Emission(family), random_(seed)
{
    FillRandom();
}

EmitHarness::EmitHarness(const Device& device, uint32_t seed) : Emission(device), random_(seed)
{
    FillRandom();
}

void EmitHarness::FillRandom()
{
    for (auto& reg : registers.general)
        for (uint32_t& dword : reg)
            dword = static_cast<uint32_t>(random_());
    for (uint16_t& flag : registers.flags)
        flag = static_cast<uint16_t>(random_());
}

void EmitHarness::FillFloats(float low, float high)
{
    std::uniform_real_distribution<float> values(low, high);
    for (auto& reg : registers.general)
        for (uint32_t& dword : reg)
            dword = std::bit_cast<uint32_t>(values(random_));
}

void EmitHarness::AssignRegisters(CIRInstruction& ir)
{
    uint32_t reg = kFirstDestination;
    for (SIRDestination& destination : ir.Destinations()) {
        destination.reg = reg;
        reg += destination.span;
    }
    reg = kFirstSource;
    for (SIRSource& source : ir.Sources()) {
        source.reg = reg;
        reg += source.span;
        if (source.span == 0)
            source.MakeImmediate(0);
    }
    reg = 0;
    for (uint32_t i = 0; i < ir.ExtraSourceCount(); ++i) {
        ir.ExtraSource(i).reg = reg;
        reg += ir.ExtraSource(i).span;
    }
    reg = kFirstFlagWritten;
    for (uint32_t i = 0; i < ir.ExtraDestinationCount(); ++i) {
        ir.ExtraDestination(i).reg = reg;
        reg += ir.ExtraDestination(i).span;
    }
}

void EmitHarness::ShareRegisters(CIRInstruction& ir, uint32_t sources)
{
    for (uint32_t i = 0; i < ir.DestinationCount() && ir.NeedsTiedSources(); ++i)
        for (uint32_t part = 0; part < ir.Destination(i).span; ++part) {
            const SIRTie tie = ir.GetTiedSource(i, part);
            if (tie.IsCopy() && tie.offset == 0 && sources >> tie.source & 1)
                ir.Source(tie.source).reg = ir.Destination(i).reg + part;
        }
}

RefPtr<CIRInstruction> EmitHarness::Create(IROpcode opcode, uint32_t width, const SIRArguments& arguments)
{
    RefPtr<CIRInstruction> ir = CreateInstruction(home, opcode, width, arguments);
    EXPECT_TRUE(ir) << "no instruction of " << TraitsOf(opcode).name;
    if (ir)
        AssignRegisters(*ir);
    return ir;
}

Registers EmitHarness::Run(CIRInstruction& ir, uint32_t channels)
{
    code.Reset();
    EXPECT_EQ(ir.EmitNativeCode(emitter), ErrorCode::Success);
    return RunCode(channels);
}

void EmitHarness::Append(LinkedList<CIRInstruction>& instructions)
{
    code.Reset();
    for (CIRInstruction& ir : instructions)
        EXPECT_EQ(ir.EmitNativeCode(emitter), ErrorCode::Success) << TraitsOf(ir.opcode).name;
}

Registers EmitHarness::Run(LinkedList<CIRInstruction>& instructions, uint32_t channels)
{
    Append(instructions);
    return RunCode(channels);
}

std::span<const uint8_t> EmitHarness::Emit(LinkedList<CIRInstruction>& instructions)
{
    Append(instructions);
    return FinishEmitted();
}

// As in a kernel, the steps may change places with one another.
std::span<const uint8_t> EmitHarness::FinishEmitted()
{
    constexpr uint32_t kPadding = 512;
    EXPECT_EQ(code.EndBlock(), ErrorCode::Success);
    EXPECT_EQ(FinishCode(emitter, {.schedules = true}), ErrorCode::Success);
    return {static_cast<const uint8_t*>(code.Bytes().Flatten()), code.Bytes().Size() - kPadding};
}

Registers EmitHarness::RunCode(uint32_t channels)
{
    emittedInstructions = code.Count();
    if (emittedInstructions == 0)
        return registers;
    const std::span<const uint8_t> bytes = FinishEmitted();

    NativeThread thread(bytes, static_cast<Family>(platform.renderCore), target, channels);
    thread.halfSpacing = HalfSpacingOf(platform);
    const KernelsFor chip(KernelChip(platform, hardware.workarounds));
    for (unsigned i = 0; i < registers.general.size(); ++i)
        thread.SetRegister(i, registers.general[i]);
    for (unsigned i = 0; i < 2; ++i)
        thread.SetFlag(i, registers.flags[2 * i] | uint32_t{registers.flags[2 * i + 1]} << 16);
    for (unsigned i = 0; i < registers.control.size(); ++i)
        thread.SetArchitecture(kControlRegister, i, registers.control[i]);
    for (unsigned i = 0; i < registers.state.size(); ++i)
        thread.SetArchitecture(kStateRegister, i, registers.state[i]);
    thread.RunTo(static_cast<uint32_t>(bytes.size()));

    Registers after;
    for (unsigned i = 0; i < after.general.size(); ++i)
        after.general[i] = thread.Register(i);
    for (unsigned i = 0; i < after.flags.size(); ++i)
        after.flags[i] = static_cast<uint16_t>(thread.Flag(i / 2) >> (16 * (i % 2)));
    for (unsigned i = 0; i < after.control.size(); ++i)
        after.control[i] = thread.Architecture(kControlRegister, i);
    after.state = registers.state;
    return after;
}

void EmitHarness::ExpectEachChannel(CIRInstruction& ir,
                                    const std::function<uint32_t(const Sources&)>& meaning, uint32_t channels)
{
    const Registers after = Run(ir, channels);
    for (uint32_t channel = 0; channel < ir.width; ++channel) {
        const bool isEnabled = ir.noMask || channels >> (8 * ir.channelGroup + channel) & 1;
        Sources values{};
        for (uint32_t i = 0; i < ir.SourceCount() && i < values.size(); ++i)
            values[i] = registers.Value(ir.Source(i), channel);
        const SIRDestination& result = ir.Destination(0);
        EXPECT_EQ(after.Value(result, channel),
                  isEnabled ? meaning(values) : registers.Value(result, channel))
            << TraitsOf(ir.opcode).name << ", channel " << channel;
    }
}

} // namespace OXA::TestTools
