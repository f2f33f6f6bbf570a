// Accesses of compute programs whose offset is a multiple of four.
#include "passes/analysis/aligned_accesses.h"

#include "ir/classes/message/memory_message.h"
#include "ir/program/translation_context.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::IRProgramText;

// Whether the program's accesses are, in their order.
std::string Find(const char* text, std::initializer_list<CompileOption> options, uint32_t payload = 0)
{
    // Each call parses a program of its own, so the options set below cannot leak from one
    // expectation into the next.
    const IRProgramText program(text, RenderCoreFamily::FamD);
    CTranslationContext context{{}, 1};
    context.Attach(program->home, program->declarations);
    ErrorCode status = program.EnableChains();
    // Zero means that the program has no payload, so register 0 cannot be passed as one.
    if (payload != 0)
        context.DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, payload);
    // This comes after the payload is declared, so that whatever the declaration adds to the list
    // is registered with the chains too.
    for (CIRInstruction& declaration : program->declarations)
        Merge(status, program->chains.Register(declaration));
    // The status gathers the results of all steps since the chains were enabled, so one check
    // covers them.
    EXPECT_TRUE(Ok(status));
    for (CompileOption option : options)
        program->options[option] = 1;
    EXPECT_TRUE(Ok(RunPass<CAlignedAccessesPass>(*program)));
    // Only memory messages leave a character, one each in block order. The nth character therefore
    // belongs to the nth access in the text, whatever stands between them.
    std::string found;
    for (CBasicBlock& block : program.Graph().Blocks())
        for (CIRInstruction& ir : block.Instructions())
            if (ir.kind == IRKind::MemoryMessage)
                found += As<CIRMemoryMessage>(ir).access.isAligned ? '+' : '-';
    return found;
}

TEST(AlignedAccesses, FollowOffsetsThroughTheProgram)
{
    constexpr auto kAll = CompileOption::AlignAccesses;
    constexpr const char* kStraight = R"(
        RegisterMove r2 = 8
        RegisterMove r3 = 6
        RegisterMove r4 = r2
        RegisterMove r5 = r3
        ScalarAdd r6 = r2, 1
        MemoryRead r10, r11, r12, r13 = r1, 5, r2
        MemoryRead r10, r11, r12, r13 = r1, 5, r3
        MemoryWrite = r1, 5, r4, 1, 1, 1, 1
        MemoryWrite = r1, 5, r5, 1, 1, 1, 1
        MemoryRead r10, r11, r12, r13 = r1, 5, r6
        MemoryRead r10, r11, r12, r13 = r1, 5, r7
        MemoryWrite = r1, 5, 12, 1, 1, 1, 1
        MemoryWrite = r1, 5, 13, 1, 1, 1, 1)";
    // The offsets are 8, 6, 8, 6, 9, then r7, which nothing writes, then 12 and 13. A register of
    // unknown content counts as unaligned.
    EXPECT_EQ(Find(kStraight, {kAll}), "+-+---+-");
    // With one of the narrower options the other kind of access stays '-', even at offset 8 or 12.
    EXPECT_EQ(Find(kStraight, {CompileOption::AlignLoads}), "+-------");
    EXPECT_EQ(Find(kStraight, {CompileOption::AlignStores}), "--+---+-");

    // Through sums and products. The high half of a product may be anything.
    constexpr const char* kArithmetic = R"(
        RegisterMove r2 = 8
        RegisterMove r3 = 6
        ScalarAddS32 r4 = r2, 12
        MemoryRead r10, r11, r12, r13 = r1, 5, r4
        ScalarAddS32 r5 = r2, r3
        MemoryRead r10, r11, r12, r13 = r1, 5, r5
        ScalarShiftLeft r6 = r3, 2
        MemoryRead r10, r11, r12, r13 = r1, 5, r6
        ScalarMultiplyWideU32 r7, r8, r9 = r2, r3
        MemoryRead r10, r11, r12, r13 = r1, 5, r7
        MemoryRead r10, r11, r12, r13 = r1, 5, r8)";
    // The offsets are 8 + 12 = 20, 8 + 6 = 14 and 6 << 2 = 24. Of the product, r7 is the high half
    // and r8 the low one, which is 48.
    EXPECT_EQ(Find(kArithmetic, {kAll}), "+-+-+");

    // Through 64-bit values: whatever is multiplied by four, and 8 less 6.
    constexpr const char* kWide = R"(
        RegisterMove r2 = 8
        RegisterMove r3 = 6
        ScalarAdd r4 = r2, 1
        ScalarU32ToS64 r20..21 = r4
        ScalarShiftLeft64 r22..23 = r20..21, 2
        ScalarS64ToS32 r6, r40..41 = r22..23
        MemoryRead r10, r11, r12, r13 = r1, 5, r6
        ScalarS32ToS64 r24..25 = r2
        ScalarS32ToS64 r26..27 = r3
        ScalarSubtractU64 r28..29 = r24..25, r26..27
        ScalarS64ToS32 r7, r42..43 = r28..29
        MemoryRead r10, r11, r12, r13 = r1, 5, r7
        ScalarCompareU32 ; r50 = r2, 9 {less}
        ScalarShiftLeft64 r30..31 = r20..21, 2, old r26..27; r50 {predicated}
        ScalarS64ToS32 r8, r44..45 = r30..31
        MemoryRead r10, r11, r12, r13 = r1, 5, r8
        ScalarU8ToU64 r32..33 = r2<1>
        ScalarS64ToS32 r9, r46..47 = r32..33
        MemoryRead r10, r11, r12, r13 = r1, 5, r9
        ScalarShiftLeft64 r34..35 = r20..21, 32
        ScalarS64ToS32 r14, r48..49 = r34..35
        MemoryRead r10, r11, r12, r13 = r1, 5, r14)";
    // The first is 9 << 2 = 36. The third keeps the old 6 in channels where r50 is not set. Though
    // 8 is less than 9, the pass is not expected to work out the compare. The last shifts by 32,
    // which leaves zero in the low word.
    EXPECT_EQ(Find(kWide, {kAll}), "+---+") << "the third may be 6, and a part of a multiple of 4 may be 1";

    // Round a loop, the odd value comes back.
    constexpr const char* kLoop = R"(
        b0 -> b1
          RegisterMove r2 = 8
          RegisterMove r5 = 13
        b1 loop 1 -> b1, b2
          Phi r3 = r2, r4
          Phi r8 = r2, r8
          MemoryRead r10, r11, r12, r13 = r1, 5, r3
          MemoryRead r14, r15, r16, r17 = r1, 5, r8
          RegisterMove r4 = r5
        b2)";
    // r3 is 8 at first and 13 from the second round on. r8 merges 8 with itself, so it is found
    // aligned only if a value still being followed is not taken for unaligned.
    EXPECT_EQ(Find(kLoop, {kAll}), "-+");

    // What the client passes may be anything.
    constexpr const char* kArgument = R"(
        ScalarMove r3:s32 = r2[4]
        ScalarAddS32 r4 = r3, 8
        MemoryRead r10, r11, r12, r13 = r1, 5, r4)";
    // Adding 8 keeps a multiple of four but does not make one, so the unknown r3 decides.
    EXPECT_EQ(Find(kArgument, {kAll}, 2), "-");

    // Base, element, its size, and an offset in it.
    constexpr const char* kComposite = R"(
        RegisterMove r2 = 8
        ScalarAdd r3 = r2, 1
        MemoryReadCompositeAddress64 r10, r11, r12, r13 = r1, 5, r2..3, r3, 12, 4
        MemoryReadCompositeAddress64 r10, r11, r12, r13 = r1, 5, r2..3, r3, 10, 4
        MemoryReadCompositeAddress64 r10, r11, r12, r13 = r1, 5, r2..3, r2, 10, 4
        MemoryReadCompositeAddress64 r10, r11, r12, r13 = r1, 5, r2..3, r3, 12, 6)";
    // Element times size plus offset gives 9 * 12 + 4 = 112, 9 * 10 + 4 = 94, 8 * 10 + 4 = 84 and
    // 9 * 12 + 6 = 114. Either factor may bring the four, but the offset must be a multiple by
    // itself. The base is the same in all of them and does not decide.
    EXPECT_EQ(Find(kComposite, {kAll}), "+-+-");
}

} // namespace
} // namespace OXA
