// Runs the native code of a single IR instruction and reads its operands channel by channel:
//
//     EmitHarness harness(RenderCoreFamily::FamA);
//     auto move = harness.Create(IROpcode::RegisterMove, 16, {.registers = 2});
//     const Registers after = harness.Run(*move);
//     for (uint32_t channel = 0; channel < 16; ++channel)
//         EXPECT_EQ(after.Value(move->Destination(0), channel),
//                   harness.registers.Value(move->Source(0), channel));
//
// Or, where every channel of destination 0 follows from the sources of that channel:
//
//     harness.ExpectEachChannel(*add, [](const auto& s) { return s[0] + s[1]; });
//
// To check all registers at once, compare after.ChangesSince(harness.registers).
//
// Messages find what a test puts into harness.units; registers are random, so addresses want a value:
//
//     harness.units.surfaces[3] = Surface::Zeros(256);
//     harness.registers.general[write->Source(0).reg] = {0, 4, 8, 12, 16, 20, 24, 28};
//     harness.Run(*write);
//     EXPECT_EQ(harness.units.surfaces[3].Dword(1), ...);
#pragma once

#include "ir/classes/factories.h"
#include "ir/linked_list.h"
#include "shared/emission.h"
#include "shared/kernel/shared_units.h"

#include <array>
#include <functional>
#include <random>

namespace OXA::TestTools {

constexpr uint32_t kAllChannels = 0xFFFFFFFF;
constexpr uint32_t kKeepsTinyHalvesAndDoubles = 1 << 10 | 1 << 6; // a mode of the thread

// What general and flag registers hold.
struct Registers
{
    std::array<std::array<uint32_t, 8>, 128> general{};
    std::array<uint16_t, 4> flags{}; // numbered as IR flag registers are
    // Modes of the thread, rounding among them, and what it is told of itself.
    std::array<uint32_t, 3> control{kKeepsTinyHalvesAndDoubles};
    std::array<uint32_t, 2> state{};

    // What a channel reads or writes, with the operand's packing and element, but without its
    // modifiers. 64-bit values only by Value64.
    uint32_t Value(const SIRSource& source, uint32_t channel) const;
    uint32_t Value(const SIRDestination& destination, uint32_t channel) const;
    uint64_t Value64(const SIROperand& operand, uint32_t channel) const;
    bool Flag(const SIROperand& flag, uint32_t channel) const
    {
        return flags[flag.reg + channel / 16] >> channel % 16 & 1;
    }
    // What is not as it was before, one register a line: "r10 = 00000001 ...", "f0.1 = 00ff".
    std::string ChangesSince(const Registers& before) const;
};

class EmitHarness : public Emission
{
public:
    explicit EmitHarness(RenderCoreFamily family, uint32_t seed = 1);
    explicit EmitHarness(const Device& device, uint32_t seed = 1);

    // What the next run starts with: random bits, unless the test says otherwise.
    Registers registers;
    void FillRandom();
    void FillFloats(float low, float high);
    // Answer messages, with the buffers and textures that a test puts there.
    SharedUnits units;
    MessageHandler target = units.Target();
    uint32_t emittedInstructions = 0; // by what the last run was for

    // The instruction with registers of their own for all operands; see AssignRegisters.
    RefPtr<CIRInstruction> Create(IROpcode opcode, uint32_t width, const SIRArguments& arguments = {});
    // Destinations from r10 on, sources from r50 on, flags read from f0.0 on, flags written from f1.0
    // on. Sources that the layout gives no register become the immediate 0.
    static void AssignRegisters(CIRInstruction& ir);
    // Then puts sources where destinations take them over, as an allocator may: those whose bit is set.
    static void ShareRegisters(CIRInstruction& ir, uint32_t sources);

    // The registers after the instruction. Channels are those of the whole dispatch: an instruction
    // of channel group 2 serves the channels from 16 on.
    Registers Run(CIRInstruction& ir, uint32_t channels = kAllChannels);
    // The same for a whole sequence.
    Registers Run(LinkedList<CIRInstruction>& instructions, uint32_t channels = kAllChannels);
    // Finished code of a sequence, for tests that run it in threads of their own.
    std::span<const uint8_t> Emit(LinkedList<CIRInstruction>& instructions);

    // Runs the instruction and compares destination 0 in every channel: enabled ones hold what
    // `meaning` makes of the source values, the others what they held before.
    using Sources = std::array<uint32_t, 8>;
    void ExpectEachChannel(CIRInstruction& ir, const std::function<uint32_t(const Sources&)>& meaning,
                           uint32_t channels = kAllChannels);

private:
    void Append(LinkedList<CIRInstruction>& instructions);
    std::span<const uint8_t> FinishEmitted();
    Registers RunCode(uint32_t channels);

    std::mt19937 random_;
};

} // namespace OXA::TestTools
