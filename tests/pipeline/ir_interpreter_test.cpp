// The interpreter of IR programs, by programs whose results are known and by the native code that
// the instructions become.
#include "shared/emit_harness.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"
#include "shared/operation_meanings.h"

#include <bit>
#include <cmath>

namespace OXA {
namespace {

using TestTools::Behaviour;
using TestTools::IRInterpreter;
using TestTools::IRProgramText;

// Runs small programs written as text through the interpreter, then sets single instructions
// against the native code emitted for them. In the first test a program is parsed, interpreted
// with four channels, and what its KeepAlive instructions print is compared with a known text. In
// the second, the harness runs the native code for an opcode, the interpreter starts from a copy
// of the same registers and flags, and the first destination is compared channel by channel.
struct Case
{
    const char* what;
    const char* program;
    const char* behaviour; // with four channels
};

TEST(IRInterpreter, RunsChannelsSideBySide)
{
    // A dash stands for a channel that is off when KeepAlive runs: in the first arm only channels
    // with r1 below 2 are on. In the loop, channel 3 makes three rounds and adds 1 + 2 + 3 = 6.
    // The swapped names start as 1 and 2 and trade places on each return to b1; r7 reaches 4 in
    // the fourth round, when r4 holds 2. The partial move writes 0 to y and 2 to w and keeps the 7
    // in x and z.
    const Case cases[] = {
        {"straight code", R"(
            ChannelIndex(4) r1
            ScalarAddS32(4) r2 = r1, 5
            KeepAlive(4) = r2)",
         "KeepAlive 00000005 00000006 00000007 00000008\n"},
        {"two arms", R"(
            ChannelIndex(4) r1
            ScalarCompareU32(4) ; r9 = r1, 2 {less}
            If = L1, L2; r9
            ScalarAddS32(4) r2 = r1, 16
            KeepAlive(4) = r2
            Else = L2
          L1:
            ScalarAddS32(4) r2 = r1, 32
          L2:
            EndIf = L2
            KeepAlive(4) = r2)",
         "KeepAlive 00000010 00000011 - -\n"
         "KeepAlive 00000010 00000011 00000022 00000023\n"},
        {"as many rounds as the channel's index", R"(
            ChannelIndex(4) r1
            ScalarMove(4) r2 = 0
            ScalarMove(4) r3 = 0
            LoopStart
          L1:
            ScalarCompareU32(4) ; r9 = r2, r1 {greater or equal}
            LoopBreakConditional = L2, L3; r9
            ScalarAddS32(4) r2 = r2, 1
            ScalarAddS32(4) r3 = r3, r2
          L2:
            LoopEnd = L1
          L3:
            KeepAlive(4) = r3)",
         "KeepAlive 00000000 00000001 00000003 00000006\n"},
        {"unique names, swapped in a loop", R"(
            b0 -> b1
              ScalarMove(4) r1 = 1
              ScalarMove(4) r2 = 2
              ScalarMove(4) r3 = 0
            b1 -> b2, b1
              Phi(4) r4 = r1, r5
              Phi(4) r5 = r2, r4
              Phi(4) r6 = r3, r7
              ScalarAddS32(4) r7 = r6, 1
              ScalarCompareU32(4) ; r9 = r7, 4 {less}
              LoopEndConditional = 0; r9
            b2
              KeepAlive(4) = r4)",
         "KeepAlive 00000002 00000002 00000002 00000002\n"},
        {"predicates and partial writes", R"(
            ChannelIndex(4) r1
            ScalarCompareU32(4) ; r9 = r1, 2 {less}
            ScalarMove(4) r2 = 7
            ScalarAddS32(4) r3 = r1, 1, old r2; r9 {predicated}
            KeepAlive(4) = r3
            Vec4Move(4) r4.yw = r1.xxzz, old r2.xz
            KeepAlive(4) = r4)",
         "KeepAlive 00000001 00000002 00000007 00000007\n"
         "KeepAlive 00000007 00000000 00000007 00000002\n"},
    };
    for (const Case& c : cases) {
        const IRProgramText program(c.program);
        // A text that doesn't parse ends the test here, before the program is used.
        ASSERT_TRUE(Ok(program.status)) << c.what;
        EXPECT_EQ(Behaviour(*program, 4), c.behaviour) << c.what;
    }
}

// Whatever the interpreter says of an operation, its native code says, too.
TEST(IRInterpreter, AgreesWithNativeCode)
{
    // Counts compared channels, since opcodes without native code are skipped and a run that
    // skipped everything would otherwise pass.
    uint32_t compared = 0;
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC}) {
        for (const IROpcode opcode : IRInterpreter::KnownOperations()) {
            TestTools::EmitHarness harness(family);
            harness.FillFloats(0.5f, 9);
            RefPtr<CIRInstruction> ir = CreateInstruction(harness, opcode, 8, {});
            if (!ir || !Ok(ir->EmitNativeCode(harness.emitter)))
                continue; // the generation has no code for it
            harness.AssignRegisters(*ir);
            // Source 1 is an offset here, so the floats that fill the registers won't do; 12 bytes
            // is a whole number of 32-bit channels.
            if (opcode == IROpcode::ScalarIndexedRead || opcode == IROpcode::ScalarIndirectRead)
                harness.registers.general[ir->Source(1).reg].fill(12); // bytes
            // The native code takes its rounding from control register 0. The harness is new for
            // each opcode, so the OR never mixes two roundings.
            if (const TestTools::OperationMeaning* meaning = TestTools::MeaningOf(opcode))
                harness.registers.control[0] |= static_cast<uint32_t>(meaning->rounding) << 4;
            // The results come back in a separate object; harness.registers must still hold the
            // inputs, because the interpreter is filled from them below.
            const auto after = harness.Run(*ir);

            const IRProgramText program("NoOperation", family);
            IRInterpreter interpreter(*program);
            // There a value that takes two registers has all its channels in the first.
            const auto& general = harness.registers.general;
            // Channels 8 to 15 come from the following register: i = 9 reads general[reg + 1][1].
            // The last register has no successor and is left out.
            for (uint32_t reg = 0; reg + 1 < general.size(); ++reg)
                for (uint32_t i = 0; i < 16; ++i)
                    interpreter.registers[reg][i] = general[reg + i / 8][i % 8];
            for (uint32_t flag = 0; flag < harness.registers.flags.size(); ++flag)
                interpreter.flags[flag] = harness.registers.flags[flag];
            ASSERT_TRUE(Ok(program.Graph().entry->AppendInstruction(ir)));
            interpreter.Run();
            if (!ir->DestinationCount())
                continue;
            // Narrow results leave the rest of their channel's 32 bits alone.
            const uint32_t bytes = GetDataTypeBytes(ir->GetDestinationDataType(0));
            // Two bytes give the mask 0xFFFF. Types of four bytes or more take the other branch,
            // as a shift by 32 would be undefined.
            const uint32_t mask = bytes < 4 ? (1u << 8 * bytes) - 1 : ~0u;
            for (uint32_t channel = 0; channel < 8; ++channel) {
                const uint32_t native = after.Value(ir->Destination(0), channel) & mask;
                const uint32_t interpreted = interpreter.registers[ir->Destination(0).reg][channel] & mask;
                const float a = std::bit_cast<float>(native);
                const float b = std::bit_cast<float>(interpreted);
                // Equal bits are tried first because NaN and infinity fail the subtraction even
                // against themselves. Otherwise the error may be 1e-5 of the native value.
                EXPECT_TRUE(native == interpreted || std::fabs(a - b) <= std::fabs(a) * 1e-5f)
                    << TestTools::ToText(*ir) << " channel " << channel << ": " << a << " natively, " << b;
                ++compared;
            }
        }
    }
    // At eight channels per instruction this asks for at least 38 instructions over both families.
    EXPECT_GT(compared, 300u);
}

} // namespace
} // namespace OXA
