// Questions about uses and definitions. Each program asks about the result r1 of block 0's first
// instruction, or about the one that defines r9.
#include "ir/values/patterns.h"

#include "ir/values/definition_walks.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::IRProgramText;

struct Case
{
    const char* code;
    bool answer;
};

TEST(Patterns, FindReadersOfMoreThanTheLowestByte)
{
    // A value that nobody reads passes. The mask 255 keeps just the lowest byte, while 256 asks
    // for bit 8, the first one above it; a mask in the first source isn't recognised. A predicated
    // instruction that has r1 as its old value passes it on whole where the predicate is off, so
    // its mask doesn't help. A plain copy hands the question on to its own readers.
    for (const Case& c : {
             Case{"", true},
             Case{"UnpackByteLowest r2 = r1", true},
             Case{"UnpackByteSecond r2 = r1", false},
             Case{"RegisterMove r2 = r1 \n UnpackByteLowest r3 = r2", true},
             Case{"RegisterMove r2 = r1 \n ScalarAddS32 r3 = r2, 1", false},
             Case{"RegisterMove r2 = r1 {precise}", false}, // a function's result, for its callers
             Case{"PackBytes r2 = r1, r1, r1, r1, 0, 0, 0, 0", true},
             Case{"PackBytes r2 = r1, r1, r1, r1, 1, 0, 0, 0", false},
             Case{"ScalarAnd r2 = r1, 255", true},
             Case{"ScalarAnd r2 = r1, 256", false},
             Case{"ScalarAnd r2 = 255, r1", false},
             Case{"ScalarAnd r2 = r1<0>, r3", true},
             Case{"ScalarAnd r2 = r1<2>, r3", false},
             Case{"ScalarAnd r2 = r1, 255, old r1; r4 {predicated}", false},
             Case{"ScalarU8ToF32 r2 = r1", true},
             Case{"ScalarU8ToF32 r2 = r1<0>", true},
             Case{"ScalarU16ToF32 r2 = r1", false},
             Case{"ScalarS16ToS32 r2 = r1<0>", false}, // the first word
             Case{"ScalarU16ToF32 r2 = r1/byte", true},
             Case{"ScalarUnpack64 r2, r3 = r1 \n ScalarAnd r4 = r2, 1", true},
             Case{"ScalarUnpack64 r2, r3 = r1 \n ScalarAnd r4 = r3, 1", false},
             Case{"MemoryWrite = 0, 0, r1", false}, // writes dwords
             // The value goes round a loop and is only masked there.
             Case{"b1 -> b1, b2 \n Phi r2 = r1, r3 \n ScalarAnd r4 = r2, 7 \n RegisterMove r3 = r2 \n "
                  "b2",
                  true},
             Case{"b1 -> b1, b2 \n Phi r2 = r1, r3 \n RegisterMove r3 = r2 \n b2 \n ScalarAddS32 r4 = "
                  "r3, 1",
                  false},
         }) {
        SCOPED_TRACE(c.code);
        // Rows that bring their own edges start with a block name; the others get a plain b1
        // header. An empty row is fine here, since its first character is the terminating zero.
        const IRProgramText program(std::string("b0 -> b1 \n ScalarAddU32 r1 = r7, r8 \n ") +
                                    (c.code[0] == 'b' ? "" : "b1 \n ") + c.code);
        // Definitions and uses are looked up through the chains, so these have to be built before
        // the question is asked.
        ASSERT_TRUE(Ok(program.EnableChains()));
        EXPECT_EQ(AreUsesCompatible(*program->chains.Definition(1), program->chains), c.answer);
    }
}

TEST(Patterns, FindValuesThatFitAByte)
{
    // One operand that fits a byte is enough for an AND, because it clears the higher bits, but a
    // negated operand may have them set. A right shift can only shrink its first source. Under a
    // predicate the old value shows through, so the mask alone proves nothing. In the Phi that
    // depends on itself, the loop adds no wider value and the answer stays true, whereas a payload
    // register or a missing definition gives no bound.
    for (const Case& c : {
             Case{"UnpackByteHighest r9 = r1", true},
             Case{"ScalarAddS32 r9 = r1, r2", false},
             Case{"ScalarAnd r9 = r1, 255", true},
             Case{"ScalarAnd r9 = r1, 256", false},
             Case{"ScalarAnd r9 = -r1, r2", false},
             Case{"ScalarAnd r9 = r1, 255, old r2; r3 {predicated}", false},
             Case{"UnpackByteLowest r1 = r5 \n ScalarAnd r9 = r1, r2", true},
             Case{"UnpackByteLowest r1 = r5 \n ScalarShiftRight r9 = r1, r2", true},
             // A small distance says nothing about what is shifted.
             Case{"UnpackByteLowest r2 = r5 \n ScalarAddS32 r1 = r5, r6 \n ScalarShiftRight r9 = r1, r2",
                  false},
             Case{"UnpackByteLowest r1 = r5 \n TypedMove r2:s32 = r1 \n TypedMove r9:u32 = r2", true},
             Case{"UnpackByteLowest r1 = r5 \n ScalarU32ToS32 r9 = r1", true},
             Case{"UnpackByteLowest r1 = r5 \n ScalarU32ToS32 r9 = -r1", false},
             Case{"ScalarU8ToU32 r9 = r1", true},
             Case{"ScalarU8ToU32 r9 = -r1", false},
             Case{"ScalarU16ToU32 r9 = r1", false},
             Case{"ScalarS8ToS32 r9 = r1", false}, // -1 becomes 0xffffffff
             Case{"MemoryRead r9 = 0, r1", false},
             Case{"UnpackByteLowest r1 = r5 \n Phi r9 = r1, r2 \n RegisterMove r3 = r9 \n ScalarAnd r2 "
                  "= r9, r4",
                  true},
             Case{"UnpackByteLowest r1 = r5 \n Phi r9 = r1, r2", false}, // nobody defines r2
             Case{"UnpackByteLowest r1 = r5 \n DeclarePayloadRegister r2 \n Phi r9 = r1, r2", false},
         }) {
        SCOPED_TRACE(c.code);
        const IRProgramText program(std::string("b0 \n") + c.code);
        ASSERT_TRUE(Ok(program.EnableChains()));
        // The question is about r9 here; where a row doesn't define r1, its size is unknown.
        EXPECT_EQ(IsValueSafeForNarrowing(*program->chains.Definition(9), program->chains), c.answer);
    }
}

TEST(Patterns, FindAddressesOfScatteredReads)
{
    struct AddressCase
    {
        const char* code;
        // The expected answers with the second argument false and true.
        bool atOnce, throughSums;
    };
    // A read that takes r1 directly counts either way. With sums allowed, the search goes on
    // through a 32-bit add, the conversion to 64 bits and a 64-bit add. The last row has the
    // conversion but no 64-bit sum behind it, so it doesn't count even then; nor does a sum that
    // no read uses.
    for (const AddressCase& c : {
             AddressCase{"BoundScatteredRead r2 = 0, r1", true, true},
             AddressCase{"ScalarAddS32 r2 = r1, 4", false, false},
             AddressCase{"ScalarAddS32 r2 = r1, 4 \n ScalarU32ToU64 r3 = r2 \n ScalarAddU64 r4 = r3, r8 \n "
                         "AddressScatteredRead r5 = r4",
                         false, true},
             AddressCase{"ScalarU32ToU64 r3 = r1 \n ScalarAddU64 r4 = r3, r8 \n AddressScatteredRead r5 = r4",
                         false, true},
             AddressCase{"ScalarU32ToU64 r3 = r1 \n AddressScatteredRead r5 = r3", false, false},
         }) {
        SCOPED_TRACE(c.code);
        const IRProgramText program(std::string("b0 \n ScalarShiftLeft r1 = r7, 2 \n ") + c.code);
        ASSERT_TRUE(Ok(program.EnableChains()));
        const CIRInstruction& offset = *program->chains.Definition(1);
        EXPECT_EQ(HasOpcodeChainUse(offset, false, program->chains), c.atOnce);
        EXPECT_EQ(HasOpcodeChainUse(offset, true, program->chains), c.throughSums);
    }
}

TEST(Patterns, ComputeWhatAJumpReadsOnAllChannels)
{
    // The call reads r4, which needs r3, and the Phi for r3 needs r1 from outside and r4 from the
    // loop itself. Nothing on that path reads r2.
    const IRProgramText program(R"(
      b0 -> b1
        ScalarAdd r1 = r0, r0
        ScalarAdd r2 = r0, r0
      b1 -> b1
        Phi r3 = r1, r4
        ScalarAdd r4 = r3, 1.0
        SubroutineCall = r4 {no-mask})");
    ASSERT_TRUE(Ok(program.EnableChains()));
    // Starts at the call, the last instruction of the loop block, and works backwards through the
    // definitions. The walk has to stop at r4 when it comes round again.
    ASSERT_TRUE(Ok(PropagateNoMask(*program.Block(1).Instructions().Last(), program->chains)));
    for (const uint32_t reg : {1u, 3u, 4u})
        EXPECT_TRUE(program->chains.Definition(reg)->noMask) << reg;
    // Instructions that the call doesn't depend on keep their mask; r2 stands right beside r1 and
    // must not be caught up with it.
    EXPECT_FALSE(program->chains.Definition(2)->noMask);
}

} // namespace
} // namespace OXA
