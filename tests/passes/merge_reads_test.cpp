// Neighbouring reads become one message, and programs see the same memory.
#include "ir/classes/alu/transfer/transfer.h"
#include "passes/memory/merge_vector_reads.h"
#include "passes/memory/scattered_reads.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;
using TestTools::IRInterpreter;
using TestTools::ProgramOfPath;

constexpr uint32_t kRegisterDwords = 8;

// What buffers hold: a different number in each dword.
uint32_t Dword(uint32_t resource, uint32_t place) { return resource << 24 | place; }

// Constant buffers, whose places count vectors.
uint32_t ReadConstant(const IRInterpreter& interpreter, const CIRInstruction& ir, uint32_t element)
{
    const auto& read = static_cast<const CIRTransfer&>(ir);
    const SReadAddress address = read.GetReadAddress();
    const auto at = [&address](uint32_t vector, uint32_t dword) {
        return Dword(address.resourceIndex, 4 * (vector + address.position->Immediate()) + dword);
    };
    if (!address.offset)
        return at(0, element);
    const auto indexOf = [&](uint32_t channel) {
        const SIRSource& index = *address.offset;
        return interpreter.registers.at(index.reg)[index.elementSelected ? index.element : channel];
    };
    if (ir.opcode == IROpcode::BoundScatteredRead)
        return at(0, indexOf(element) + address.component);
    if (ir.opcode == IROpcode::SamplerLoad) // a component after the other
        return at(indexOf(element % ir.width), element / ir.width);
    // Each half of a register has an index of its own, and each register the next vector.
    const uint32_t half = element % kRegisterDwords / 4;
    if (read.access.pairedOffsets)
        return at(indexOf(0) +
                      (half ? (address.position + 1)->Immediate() - address.position->Immediate() : 0),
                  element % 4);
    return at(indexOf(4 * half + SwizzleComponent(address.offset->swizzle, 0)) + element / kRegisterDwords,
              element % 4);
}

std::string BehaviourOf(const CIRProgram& program)
{
    IRInterpreter interpreter(program);
    interpreter.memory = [&interpreter](const CIRInstruction& ir, uint32_t element) {
        return ReadConstant(interpreter, ir, element);
    };
    return interpreter.Run();
}

// What the pass makes of the program, which must do what it did before.
template <class Pass, class... Arguments>
std::string Merged(const std::string& text, bool isVec4, Arguments... arguments)
{
    const ProgramOfPath program(text, isVec4);
    const std::string before = BehaviourOf(*program);
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<Pass>(*program, arguments...)));
    std::string after = TestTools::ToText(program.Graph());
    EXPECT_EQ(BehaviourOf(*program), before) << text << after;
    TestTools::ExpectTrueChains(*program);
    return after;
}

uint32_t Count(const std::string& text, const std::string& word)
{
    uint32_t count = 0;
    for (size_t at = text.find(word); at != std::string::npos; at = text.find(word, at + 1))
        ++count;
    return count;
}

struct Case
{
    const char* what;
    const char* program;
    uint32_t reads; // that are left
};

TEST(MergeReads, TakeNeighbouringConstantsAtOnce)
{
    const Case cases[] = {
        {"neighbours",
         "BoundBlockRead r1 = r20, 4 \n BoundBlockRead r2 = r20, 5 \n BoundBlockRead r3 = r20, 7 \n"
         "ScalarAddS32 r4 = r1[1], r2[3] \n ScalarAddS32 r5 = r4, r3[0] \n KeepAlive = r5",
         1},
        {"in any order",
         "BoundBlockRead r1 = r20, 9 \n BoundBlockRead r2 = r20, 2 \n ScalarAddS32 r4 = r1[1], r2[3] \n"
         "KeepAlive = r4",
         1},
        {"the same one",
         "BoundBlockRead r1 = r20, 4 \n BoundBlockRead r2 = r20, 4 \n ScalarAddS32 r4 = r1[1], r2[3] \n"
         "KeepAlive = r4",
         1},
        {"too far apart",
         "BoundBlockRead r1 = r20, 1 \n BoundBlockRead r2 = r20, 9 \n ScalarAddS32 r4 = r1[1], r2[3] \n"
         "KeepAlive = r4",
         2},
        {"the second half of a register counts",
         "BoundBlockRead r1 = r20, 1 \n BoundBlockRead r2 = r20, 8 \n ScalarAddS32 r4 = r1[1], r2[7] \n"
         "KeepAlive = r4",
         2},
        {"whole registers stay as they are",
         "BoundBlockRead r1 = r20, 1 \n BoundBlockRead r2 = r20, 2 \n KeepAlive = r1 \n KeepAlive = r2", 2},
        {"copies of one dword",
         "BoundBlockRead r1 = r20, 1 \n BoundBlockRead r2 = r20, 2 \n BroadcastElement r3 = r2[2] \n"
         "ScalarAddS32 r4 = r3, r1[1] \n KeepAlive = r4",
         1},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Count(Merged<CMergeVectorReadsPass>(c.program, false, VectorReads::AtImmediates, 8u),
                        "BoundBlockRead"),
                  c.reads)
            << c.what;
}

TEST(MergeReads, TakeNeighboursAtAnIndexAtOnce)
{
    const std::string kIndex = "ChannelIndex r1 \n Vec4ShiftRight r2 = r1, 1 \n";
    const Case cases[] = {
        {"neighbours",
         "BoundPairedOffsetReadVec4 r3 = r2.xxxx, 4, - \n BoundPairedOffsetReadVec4 r4 = r2.xxxx, 6, - \n"
         "BoundPairedOffsetReadVec4 r5 = r2.xxxx, 5, - \n KeepAlive = r3 \n KeepAlive = r4 \n KeepAlive = r5",
         1},
        {"constants added to the index",
         "Vec4AddS32 r6 = r2, 2 \n Vec4AddS32 r7 = r6.yyyy, 1 \n"
         "BoundPairedOffsetReadVec4 r3 = r7.xxxx, 4, - \n BoundPairedOffsetReadVec4 r4 = r2.yyyy, 6, - \n"
         "KeepAlive = r3 \n KeepAlive = r4",
         1},
        {"another component",
         "BoundPairedOffsetReadVec4 r3 = r2.xxxx, 4, - \n BoundPairedOffsetReadVec4 r4 = r2.zzzz, 4, - \n"
         "KeepAlive = r3 \n KeepAlive = r4",
         2},
        {"too far apart",
         "BoundPairedOffsetReadVec4 r3 = r2.xxxx, 4, - \n BoundPairedOffsetReadVec4 r4 = r2.xxxx, 8, - \n"
         "KeepAlive = r3 \n KeepAlive = r4",
         2},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Count(Merged<CMergeVectorReadsPass>(kIndex + c.program, true, VectorReads::AtIndices, 4u),
                        "BoundPaired"),
                  c.reads)
            << c.what;
}

// Components of a vector, which each channel reads at its own index.
TEST(MergeReads, TakeAllComponentsAtOnce)
{
    const std::string kIndex = "ChannelIndex r1 \n ScalarAddS32 r2 = r1, 3 \n ScalarShiftLeft r3 = r1, 2 \n"
                               "ScalarShiftLeft r4 = r2, 2 \n ScalarAddS32 r5 = r3, 6 \n";
    const Case cases[] = {
        {"components of one vector",
         "BoundScatteredRead r10 = r3, 5 \n BoundScatteredRead r11 = r5, 4 \n KeepAlive = r10 \n"
         "KeepAlive = r11",
         0},
        {"the vector three further on",
         "BoundScatteredRead r10 = r5, 5 \n BoundScatteredRead r11 = r4, 3 \n KeepAlive = r10 \n"
         "KeepAlive = r11",
         0},
        {"other vectors",
         "BoundScatteredRead r10 = r3, 5 \n BoundScatteredRead r11 = r5, 5 \n KeepAlive = r10 \n"
         "KeepAlive = r11",
         2},
        {"one dword alone", "BoundScatteredRead r10 = r3, 5 \n KeepAlive = r10", 1},
        {"what is no index of a vector",
         "BoundScatteredRead r10 = r1, 5 \n BoundScatteredRead r11 = r2, 5 \n KeepAlive = r10 \n"
         "KeepAlive = r11",
         2},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Count(Merged<CMergeScatteredReadsPass>(kIndex + c.program, false), "BoundScatteredRead"),
                  c.reads)
            << c.what;
}

// Where all channels have the same index.
TEST(MergeReads, TakeVectorsForAllChannelsAtOnce)
{
    const std::string kIndex =
        "ChannelIndex r1 \n ScalarShiftLeft r3 = r1[2], 2 \n ScalarAddS32 r5 = r3, 6 \n";
    const Case cases[] = {
        {"components of one vector",
         "BoundScatteredRead r10 = r3, 5 \n BoundScatteredRead r11 = r5, 4 \n KeepAlive = r10 \n"
         "KeepAlive = r11",
         1},
        {"of two, in any order",
         "BoundScatteredRead r10 = r5, 5 \n BoundScatteredRead r11 = r3, 3 \n BoundScatteredRead r12 = r3, 6 "
         "\n"
         "KeepAlive = r10 \n KeepAlive = r11 \n KeepAlive = r12",
         1},
        {"of three",
         "BoundScatteredRead r10 = r3, 5 \n BoundScatteredRead r11 = r3, 3 \n BoundScatteredRead r12 = r3, 4 "
         "\n"
         "KeepAlive = r10 \n KeepAlive = r11 \n KeepAlive = r12",
         2},
    };
    for (const Case& c : cases) {
        const ProgramOfPath program(kIndex + c.program, false);
        for (CIRInstruction& ir : program.Graph().entry->Instructions())
            ir.uniformity = kUniform;
        const std::string before = BehaviourOf(*program);
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CShareScatteredReadsPass>(*program, 5u)));
        const std::string after = TestTools::ToText(program.Graph());
        EXPECT_EQ(BehaviourOf(*program), before) << after;
        TestTools::ExpectTrueChains(*program);
        EXPECT_EQ(Count(after, "BoundScatteredRead"), 0u) << c.what;
        EXPECT_EQ(Count(after, "BoundPaired"), c.reads) << c.what;
    }
}

// A block shares what was read on every way to it. Nobody reads more for its sake.
TEST(MergeReads, ServeTheBlocksBehindThem)
{
    const std::string kBranch = R"(
        b0 -> b1, b2
          ChannelIndex r1
          %s
          ScalarCompareU32 ; r20 = r1, 3 {less}
          If = 0, 0; r20
        b1 -> b3
          BoundBlockRead r2 = r30, 4 {no-mask}
          ScalarMove r3 = r2[1]
        b2 -> b3
          BoundBlockRead r4 = r30, 4 {no-mask}
          ScalarMove r5 = r4[2]
        b3
          Phi r6 = r3, r5
          BoundBlockRead r7 = r30, 4 {no-mask}
          ScalarAddS32 r8 = r6, r7[3]
          KeepAlive = r8)";
    const auto merged = [&kBranch](const char* first) {
        std::string text = kBranch;
        return Count(Merged<CMergeVectorReadsPass>(text.replace(text.find("%s"), 2, first), false,
                                                   VectorReads::AtImmediates, 8u),
                     "BoundBlockRead");
    };
    EXPECT_EQ(merged(""), 3u);
    EXPECT_EQ(merged("BoundBlockRead r10 = r30, 4 {no-mask} \n KeepAlive = r10[0]"), 1u);
    EXPECT_EQ(merged("BoundBlockRead r10 = r30, 5 {no-mask} \n KeepAlive = r10[0]"), 4u);
    EXPECT_EQ(merged("BoundBlockRead r10 = r30, 3 {no-mask} \n BoundBlockRead r11 = r30, 5 {no-mask} \n "
                     "KeepAlive = r10[0] \n"
                     "KeepAlive = r11[0]"),
              1u);
}

TEST(MergeReads, FailCleanlyWithoutMemory)
{
    TestTools::ExpectCleanFailures<CMergeVectorReadsPass>(
        "BoundBlockRead r1 = r20, 4 \n BoundBlockRead r2 = r20, 9 \n ScalarAddS32 r4 = r1[1], r2[3] \n"
        "KeepAlive = r4",
        false, VectorReads::AtImmediates, 8u);
}

} // namespace
} // namespace OXA
