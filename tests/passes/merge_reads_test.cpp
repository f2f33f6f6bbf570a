// Neighbouring reads become one message, and programs see the same memory.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/surface_access.h"
#include "passes/analysis/lifetimes.h"
#include "passes/analysis/uniform_values.h"
#include "passes/memory/merge_uniform_reads.h"
#include "passes/memory/merge_vector_reads.h"
#include "passes/memory/scattered_reads.h"
#include "passes/memory/share_texel_reads.h"
#include "passes/random_flow.h"
#include "passes/ssa/resolve_phis.h"
#include "passes/ssa/unique_names.h"
#include "shared/program_of_path.h"
#include "shared/random_programs.h"

#include <bit>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sstream>

namespace OXA {
namespace {

using TestTools::IRInterpreter;
using TestTools::ProgramOfPath;

// A register is counted here as eight dwords, that is two halves of four. ReadConstant uses this
// to split an element number into register, half and component.
constexpr uint32_t kRegisterDwords = 8;

// What buffers hold: a different number in each dword.
uint32_t Dword(uint32_t resource, uint32_t place) { return resource << 24 | place; }

// Constant buffers, whose places count vectors.
uint32_t ReadConstant(const IRInterpreter& interpreter, const CIRInstruction& ir, uint32_t element)
{
    // The element number runs over the whole result of a message. How it falls apart into channel,
    // component, half and register depends on the kind of read, so each kind gets its own formula
    // below. A pass that turns one kind into another must therefore end up at the same dwords by a
    // different formula.
    const auto& read = As<CIRTransfer>(ir);
    const SReadAddress address = read.GetReadAddress();
    // The position of the message is an immediate in vectors and is added here for every kind of
    // read. Callers pass only what comes on top of it. At position 5, at(2, 3) is dword 4 * 7 + 3
    // = 31.
    const auto at = [&address](uint32_t vector, uint32_t dword) {
        return Dword(address.resourceIndex, 4 * (vector + address.position->Immediate()) + dword);
    };
    // Without an index the elements are consecutive dwords, so element 7 of a read at vector 8 is
    // dword 39, which already belongs to vector 9.
    if (!address.offset)
        return at(0, element);
    // An index with a selected element is the same for all channels, and the channel asked for is
    // then ignored.
    const auto indexOf = [&](uint32_t channel) {
        const SIRSource& index = *address.offset;
        return interpreter.registers.at(index.reg)[index.elementSelected ? index.element : channel];
    };
    // The index counts dwords here, not vectors, and may go past the end of a vector: index 12
    // with component 1 at position 5 gives dword 20 + 13 = 33.
    if (ir.opcode == IROpcode::BoundScatteredRead)
        return at(0, indexOf(element) + address.component);
    // With a width of 8, element 19 is component 2 of channel 3. The width comes from the
    // instruction, so the same line serves loads for sixteen channels.
    if (ir.opcode == IROpcode::SamplerLoad) // a component after the other
        return at(indexOf(element % ir.width), element / ir.width);
    // Each half of a register has an index of its own, and each register the next vector.
    const uint32_t half = element % kRegisterDwords / 4;
    // Both halves share the index in element 0, but each has a position of its own. Because at()
    // adds the first position, only the difference is added for the second half: positions 3 and 6
    // give index + 3 and index + 3 + (6 - 3).
    if (read.access.pairedOffsets)
        return at(indexOf(0) +
                      (half ? (address.position + 1)->Immediate() - address.position->Immediate() : 0),
                  element % 4);
    // Element 13 lies in register 1 and half 1, so it takes the index of the second half, goes one
    // vector further and reads component 1. The first swizzle component picks the index within
    // each half.
    return at(indexOf(4 * half + SwizzleComponent(address.offset->swizzle, 0)) + element / kRegisterDwords,
              element % 4);
}

// The text that a run returns stands for what the program does. Tests compare it before and after
// a pass.
std::string BehaviourOf(const CIRProgram& program)
{
    IRInterpreter interpreter(program);
    // The callback needs the registers as they are at the moment of the read, hence the reference
    // to the interpreter that is running. It must be set before Run.
    interpreter.memory = [&interpreter](const CIRInstruction& ir, uint32_t element) {
        return ReadConstant(interpreter, ir, element);
    };
    return interpreter.Run();
}

// What the pass makes of the program, which must do what it did before.
template <class Pass, class... Arguments>
std::string Merged(const std::string& text, bool isVec4, Arguments... arguments)
{
    // The pass changes this program in place, so its behaviour has to be taken before the pass
    // runs. The conditions are joined with && so that the pass does not run on a program that
    // failed to parse.
    const ProgramOfPath program(text, isVec4);
    const std::string before = BehaviourOf(*program);
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<Pass>(*program, arguments...)));
    std::string after = TestTools::ToText(program.Graph());
    EXPECT_EQ(BehaviourOf(*program), before) << text << after;
    TestTools::ExpectTrueChains(*program);
    return after;
}

// Matches any place where the word occurs, also as the start of a longer name: "BoundPaired" finds
// each opcode that begins so, and "SamplerLoad" also finds "SamplerLoad(16)".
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

// The cases fix where merging ends. Vectors 2 and 9 span eight vectors and become one read, while
// 1 and 9 span nine and stay two. What counts is the dwords in use: element 7 of a read at vector
// 8 lies in vector 9, so together with vector 1 that is nine again. A read whose register is used
// whole, not by single elements, is left alone.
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
        {"the last places that there can be",
         "BoundBlockRead r1 = r20, 2147483646 \n BoundBlockRead r2 = r20, 2147483647 \n"
         "ScalarAddS32 r4 = r1[1], r2[3] \n KeepAlive = r4",
         1},
        {"whole registers stay as they are",
         "BoundBlockRead r1 = r20, 1 \n BoundBlockRead r2 = r20, 2 \n KeepAlive = r1 \n KeepAlive = r2", 2},
        {"copies of one dword",
         "BoundBlockRead r1 = r20, 1 \n BoundBlockRead r2 = r20, 2 \n BroadcastElement r3 = r2[2] \n"
         "ScalarAddS32 r4 = r3, r1[1] \n KeepAlive = r4",
         1},
    };
    // The text is searched for the opcode of the original reads, which the merged read keeps, so
    // the count covers both the merged reads and those left alone.
    for (const Case& c : cases)
        EXPECT_EQ(Count(Merged<CMergeVectorReadsPass>(c.program, false, VectorReads::AtImmediates, 8u),
                        "BoundBlockRead"),
                  c.reads)
            << c.what;
}

TEST(MergeReads, TakeNeighboursAtAnIndexAtOnce)
{
    // Shifting the channel number gives indices that differ between channels, so a merge that
    // mixed up the two halves of a register would change the behaviour.
    const std::string kIndex = "ChannelIndex r1 \n Vec4ShiftRight r2 = r1, 1 \n";
    // Constants are followed through additions and swizzles: r7.x is r2.y + 2 + 1, so reading it
    // at position 4 is vector 7 from r2.y, next to the read at 6. Positions 4 and 8 span five
    // vectors, one more than the four allowed by these cases. Adding 0xffffffff is minus one,
    // which puts the first read at vector -1 from r2.x, and it is not joined with the one at 0.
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
        {"not what lies in front of an index with what is there",
         "Vec4AddS32 r6 = r2, 0xffffffff \n BoundPairedOffsetReadVec4 r3 = r6.xxxx, 0, - \n"
         "BoundPairedOffsetReadVec4 r4 = r2.xxxx, 0, - \n KeepAlive = r3 \n KeepAlive = r4",
         2},
    };
    for (const Case& c : cases)
        EXPECT_EQ(Count(Merged<CMergeVectorReadsPass>(kIndex + c.program, true, VectorReads::AtIndices, 4u),
                        "BoundPaired"),
                  c.reads)
            << c.what;
}

// The data port answers with four vectors as soon as with three. The sampler has the components of four
// apart, and putting them together takes longer than another message.
TEST(MergeReads, TakeAFourthVectorWhereItIsFree)
{
    // Both opcodes read the vectors 4, 5 and 6 at the same index. Only the range of result
    // registers tells them apart: four registers for the data port, three for the sampler.
    for (const auto& [opcode, registers] :
         {std::pair{"BoundPairedOffsetReadVec4", "r6..9"}, {"SamplerLoadVec4", "r6..8"}}) {
        std::string program = "ChannelIndex r1 \n Vec4ShiftRight r2 = r1, 1 \n";
        for (const char* row : {"r3 = r2.xxxx, 4", "r4 = r2.xxxx, 5", "r5 = r2.xxxx, 6"})
            program += std::string(opcode) + " " + row + ", - \n";
        program += "KeepAlive = r3 \n KeepAlive = r4 \n KeepAlive = r5";
        EXPECT_THAT(Merged<CMergeVectorReadsPass>(program, true, VectorReads::AtIndices, 4u),
                    testing::HasSubstr(std::string(opcode) + "(8) " + registers));
    }
}

// Components of a vector, which each channel reads at its own index.
TEST(MergeReads, TakeAllComponentsAtOnce)
{
    // With c as the channel number, r3 is 4c, r4 is 4c + 12 and r5 is 4c + 6. The first and second
    // are multiples of four and so start a vector, while r5 points at component 2 of the next one.
    const std::string kIndex = "ChannelIndex r1 \n ScalarAddS32 r2 = r1, 3 \n ScalarShiftLeft r3 = r1, 2 \n"
                               "ScalarShiftLeft r4 = r2, 2 \n ScalarAddS32 r5 = r3, 6 \n";
    // Adding four times the position shows which reads belong together. In the first case the
    // dwords are 20 + 4c and 22 + 4c, components 0 and 2 of vector 5 + c. In the second they are
    // 26 + 4c and 24 + 4c, both in vector 6 + c. An index of plain c is no multiple of four, so
    // its dwords fall at different components in different channels and the reads stay.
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
    // Zero means that the reads were replaced by a message with another opcode, not that nothing
    // is read. The comparison in Merged shows that the values still arrive.
    for (const Case& c : cases)
        EXPECT_EQ(Count(Merged<CMergeScatteredReadsPass>(kIndex + c.program, false), "BoundScatteredRead"),
                  c.reads)
            << c.what;
}

// Messages for eight channels that read two vectors of each.
TEST(MergeReads, TakeTwoVectorsAtOnce)
{
    const std::string kIndex = "ChannelIndex r1 \n ScalarShiftLeft r3 = r1, 2 \n";
    // A template for two reads of one vector, components 0 and 2. The digit 5 stands for the
    // vector, and % for the first digit of the register names, so that each copy has registers of
    // its own. For vector 7 these are r70, r71 and r72.
    const std::string kReads = "BoundScatteredRead r%0 = r3, 5 \n ScalarAddS32 r%1 = r3, 2 \n"
                               "BoundScatteredRead r%2 = r%1, 5 \n KeepAlive = r%0 \n KeepAlive = r%2 \n";
    std::string program = kIndex;
    // The order is mixed on purpose for the check: 6 and 7 are neighbours, although the reads of 4
    // stand between them.
    for (const char vector : {'7', '4', '6'}) {
        std::string reads = kReads;
        std::ranges::replace(reads, '5', vector);
        std::ranges::replace(reads, '%', vector);
        program += reads;
    }
    const ProgramOfPath read(program, false);
    const std::string before = BehaviourOf(*read);
    // The pairing pass works on the vector loads that the first pass makes out of scattered reads,
    // so the order of the two matters.
    EXPECT_TRUE(Ok(read.status) && Ok(RunPass<CMergeScatteredReadsPass>(*read)) &&
                Ok(RunPass<CPairVectorLoadsPass>(*read)));
    const std::string after = TestTools::ToText(read.Graph());
    EXPECT_EQ(BehaviourOf(*read), before) << after;
    TestTools::ExpectTrueChains(*read);
    // Three vectors give three loads. Those of 6 and 7 become one of twice the width, and that of
    // 4 stays alone, which leaves two, one of them with width 16.
    EXPECT_EQ(Count(after, "SamplerLoad"), 2u) << after;
    EXPECT_EQ(Count(after, "SamplerLoad(16)"), 1u) << after;
}

TEST(MergeReads, TakeTexelsOnce)
{
    // Both r2 and r4 are r1 + 3, the latter by way of r3, so r5 and r6 are the same texel. The
    // read at r3 is another one and must stay.
    const char* const kProgram = "Vec4AddS32 r2 = r1, 3 \n Vec4AddS32 r3 = r1, 1 \n Vec4AddS32 r4 = r3, 2 \n"
                                 "Vec4LoadTexel r5 = r2 \n Vec4LoadTexel r6 = r4 \n Vec4LoadTexel r7 = r3 \n"
                                 "KeepAlive = r5 \n KeepAlive = r6 \n KeepAlive = r7";
    const ProgramOfPath program(kProgram, true);
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CShareTexelReadsPass>(*program)));
    const std::string after = TestTools::ToText(program.Graph());
    EXPECT_EQ(Count(after, "Vec4LoadTexel"), 2u) << after;
    // The use of r6 now names r5, the result of the earlier read.
    EXPECT_EQ(Count(after, "KeepAlive(8) = r5"), 2u) << after;
    TestTools::ExpectTrueChains(*program);
}

// Where all channels have the same index.
TEST(MergeReads, TakeVectorsForAllChannelsAtOnce)
{
    // The selected element r1[2] gives all channels one index. If it holds 2, r3 is 8 and r5 is
    // 14.
    const std::string kIndex =
        "ChannelIndex r1 \n ScalarShiftLeft r3 = r1[2], 2 \n ScalarAddS32 r5 = r3, 6 \n";
    // With those numbers the first case reads dwords 28 and 30, both in vector 7. The second reads
    // 34, 20 and 32, which are vectors 8, 5 and 8 and fit the two halves of one register, though
    // they are not neighbours. The third needs vectors 7, 5 and 6, one too many for a single
    // message.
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
        // No analysis runs in this test, so the marks that the pass relies on are set by hand. The
        // programs have a single block, and the entry holds all of it.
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

// Addresses of 64 bits that only some channels compute lead elsewhere in the others.
TEST(MergeReads, FollowWideAddressesThatAllChannelsCompute)
{
    // The two addresses are the same base plus 16c and plus 16c + 4, with c as the channel number.
    // The second addition comes from the caller, since the tests differ only in how r28..29 is
    // computed.
    const auto count = [](const char* second) {
        const ProgramOfPath program(std::string(R"(
            ChannelIndex r1
            ChannelIndex r9
            ScalarCompareU32 ; r50 = r1, 3 {less}
            ScalarPack64 r20..21 = r9[0], r9[1]
            ScalarShiftLeft r2 = r1, 4
            ScalarU32ToU64 r22..23 = r2
            ScalarAddU64 r24..25 = r20..21, r22..23
            ScalarAddS32 r3 = r2, 4
            ScalarU32ToU64 r26..27 = r3
            )") + second + R"(
            AddressScatteredRead r5 = r24..25
            AddressScatteredRead r6 = r28..29
            KeepAlive = r5
            KeepAlive = r6)",
                                    false, RenderCoreFamily::FamC);
        for (CIRInstruction& ir : program.Graph().entry->Instructions())
            ir.uniformity = kUniform;
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CShareScatteredReadsPass>(*program, 5u)));
        return Count(TestTools::ToText(program.Graph()), "AddressScatteredRead");
    };
    EXPECT_EQ(count("ScalarAddU64 r28..29 = r20..21, r26..27"), 0u);
    // Only channels below 3 perform this addition. The others keep the old value r24..25, so the
    // address is not the sum in all of them, and one scattered read has to remain.
    EXPECT_EQ(count("ScalarAddU64 r28..29 = r20..21, r26..27, old r24..25; r50 {predicated}"), 1u);
}

// Runs programs that read and write a buffer.
class BufferRun
{
public:
    explicit BufferRun(const CIRProgram& program, uint32_t channels) : interpreter_(program, channels)
    {
        // The callback holds a pointer to this object and is stored inside it, so a BufferRun must
        // not be copied or moved once it is built.
        interpreter_.memory = [this](const CIRInstruction& ir, uint32_t element) {
            const auto& access = As<CIRSurfaceAccess>(ir);
            // Elements go through all channels for one component before the next, so with width 8
            // element 10 is component 1 of channel 2.
            const uint32_t channel = element % ir.width, component = element / ir.width;
            // Addresses count bytes and the map counts dwords: address 100 is place 25.
            uint32_t place = Value(access.Source(0), channel) / 4;
            if (access.Form().action == SurfaceAction::Read) {
                // The mask says which components are read, and results hold only those. Clearing
                // the lowest set bit once for each earlier component leaves the wanted one lowest:
                // for mask 1010 and component 1, 1000 is left, which is dword 3. The component
                // must be less than the number of bits set.
                uint32_t left = access.access.components;
                for (uint32_t i = 0; i < component; ++i)
                    left &= left - 1;
                place += static_cast<uint32_t>(std::countr_zero(left));
                // The lookup comes first because operator[] would add an entry of zero for a dword
                // that was only read, and Result would then print it as if it had been written.
                return memory_.contains(place) ? memory_[place] : Dword(access.access.number, place);
            }
            // One call stores all four dwords of a channel, so the other components have nothing
            // left to do. Source 0 is the address and sources 1 to 4 are the values.
            for (uint32_t i = 0; i < 4 && component == 0; ++i)
                memory_[place + i] = Value(access.Source(1 + i), channel);
            return 0u;
        };
    }
    std::string Result()
    {
        // The run has to come first, as it fills the map. The map is ordered by place, so equal
        // contents give equal text whatever the order of the writes.
        std::string all = interpreter_.Run();
        for (const auto& [place, value] : memory_)
            all += std::to_string(place) + ": " + std::to_string(value) + "\n";
        return all;
    }

private:
    uint32_t Value(const SIRSource& source, uint32_t channel)
    {
        return source.isImmediate
                   ? source.Immediate()
                   : interpreter_.registers[source.reg][source.elementSelected ? source.element : channel];
    }

    IRInterpreter interpreter_;
    // Holds only dwords that were written. Others read as the number that Dword gives them.
    std::map<uint32_t, uint32_t> memory_;
};

// Returns how many reads are left.
uint32_t CountUniformReads(const std::string& text, uint32_t channels = 8)
{
    // The passes in front of the merge prepare the program: names become unique, phis are
    // resolved, and the uniformity of values is computed instead of set by hand.
    const ProgramOfPath program(text, false);
    program->path.simdMode = channels;
    EXPECT_TRUE(Ok(program.status) && Ok(FindLifetimes(*program, {1000})) &&
                Ok(RunPass<CUniqueNamesPass>(*program, channels)) &&
                Ok(RunPass<CResolvePhisPass>(*program)) && Ok(RunPass<CUniformValuesPass>(*program, false)));
    const std::string old = TestTools::ToText(program.Graph());
    // The program with unique names is the yardstick, taken after the preparation, so a difference
    // can only come from the merge. Each run starts with fresh memory.
    const std::string before = BufferRun(*program, channels).Result();
    EXPECT_TRUE(Ok(RunPass<CMergeUniformReadsPass>(*program)));
    const std::string after = TestTools::ToText(program.Graph());
    EXPECT_EQ(BufferRun(*program, channels).Result(), before) << old << after;
    TestTools::ExpectTrueChains(*program);
    return Count(after, "SurfaceReadRaw");
}

TEST(MergeReads, TakeConstantOffsetsOfBuffersAtOnce)
{
    // The bytes from 16 are dwords 4 to 7 and those from 100 are dwords 25 to 28. Only 4 and 5 of
    // the first and 27 and 28 of the second are used in the end.
    const std::string kReads =
        "SurfaceReadRaw r40..43 = 16 \n %s RegisterSplit r10, r11, r20, r21 = r40..43 \n"
        "SurfaceReadRaw r50..53 = 100 \n RegisterSplit r20, r21, r12, r13 = r50..53 \n"
        "ScalarAddS32 r14 = r10, r11 \n ScalarAddS32 r15 = r12, r13 \n"
        "KeepAlive = r14 \n KeepAlive = r15";
    const auto count = [&kReads](const std::string& between) {
        std::string text = kReads;
        return CountUniformReads(text.replace(text.find("%s"), 2, between));
    };
    EXPECT_EQ(count(""), 1u);
    // The write goes to dwords 100 to 103, which neither read touches, and still keeps them apart.
    EXPECT_EQ(count("SurfaceWriteRaw = 400, 1, 2, 3, 4 \n"), 2u) << "which may be anywhere";
}

TEST(MergeReads, SeeWhatOthersWriteBetween)
{
    for (const uint32_t seed : TestTools::Seeds(400)) {
        std::mt19937 random(seed);
        std::istringstream lines(
            TestTools::RandomFlowProgram(seed, {.blocks = 2 + seed % 8, .operations = 12}));
        std::string program;
        for (std::string line; std::getline(lines, line);) {
            // Places are multiples of 8 bytes from 0 to 88, while each access covers 16, so they
            // also overlap by half: a read at 8 takes dwords 2 to 5 and a write at 16 changes 4 to
            // 7.
            const std::string place = std::to_string(random() % 12 * 8);
            const size_t move = line.find("RegisterMove r1"), kept = line.find("KeepAlive = ");
            // Moves become reads that set two of the registers r10 to r15, and about half of the
            // uses become writes. The 12 is the length of "KeepAlive = ", so the value that was
            // kept is now stored.
            if (move != std::string::npos)
                line = "  SurfaceReadRaw r40..43 = " + place + "\n  RegisterSplit r" +
                       std::to_string(10 + random() % 3) + ", r30, r" + std::to_string(13 + random() % 3) +
                       ", r31 = r40..43";
            else if (kept != std::string::npos && random() % 2)
                line = "  SurfaceWriteRaw = " + place + ", " + line.substr(kept + 12) + ", 1, r10, 2";
            program += line + "\n";
        }
        // The number of reads does not matter here. What is tested is the comparison of behaviour
        // inside the function.
        CountUniformReads(program);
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
    // The argument goes into b0, which comes before both branches.
    const auto merged = [&kBranch](const char* first) {
        std::string text = kBranch;
        return Count(Merged<CMergeVectorReadsPass>(text.replace(text.find("%s"), 2, first), false,
                                                   VectorReads::AtImmediates, 8u),
                     "BoundBlockRead");
    };
    // Without a read in b0 all three stay, even though b1 and b2 both read vector 4 before b3
    // does.
    EXPECT_EQ(merged(""), 3u);
    // A read in b0 lies on every way to the other blocks, so its result serves all three.
    EXPECT_EQ(merged("BoundBlockRead r10 = r30, 4 {no-mask} \n KeepAlive = r10[0]"), 1u);
    // Vector 5 in b0 is not widened to take in vector 4, so nothing is saved and four reads stay.
    EXPECT_EQ(merged("BoundBlockRead r10 = r30, 5 {no-mask} \n KeepAlive = r10[0]"), 4u);
    // The reads of 3 and 5 are joined for their own sake, and the result covers vector 4 in
    // between, so the later blocks need no read.
    EXPECT_EQ(merged("BoundBlockRead r10 = r30, 3 {no-mask} \n BoundBlockRead r11 = r30, 5 {no-mask} \n "
                     "KeepAlive = r10[0] \n"
                     "KeepAlive = r11[0]"),
              1u);
}

// Constants never change, but what chooses them does.
TEST(MergeReads, ServeRandomPrograms)
{
    uint32_t merged = 0;
    for (const uint32_t seed : TestTools::Seeds(400)) {
        std::mt19937 random(seed);
        std::istringstream lines(
            TestTools::RandomFlowProgram(seed, {.blocks = 2 + seed % 8, .operations = 12}));
        std::string program;
        for (std::string line; std::getline(lines, line);) {
            const size_t move = line.find("RegisterMove r1");
            const std::string place = std::to_string(random() % 12);
            // Odd seeds read one dword of the vectors 0 to 11 at an immediate place. The 13 is the
            // length of "RegisterMove ", and the three characters after it are the destination,
            // such as r12, which the new line sets instead.
            if (move != std::string::npos && seed % 2)
                line = "  BoundBlockRead r40 = r30, " + place + " {no-mask}\n  ScalarMove " +
                       line.substr(move + 13, 3) + " = r40[" + std::to_string(random() % 4) + "]";
            else if (move != std::string::npos)
                line = "  ScalarShiftLeft r41 = r10, 2\n  ScalarAddS32 r42 = r41, " + place +
                       "\n  BoundScatteredRead " + line.substr(move + 13, 3) + " = r42, 1";
            program += line + "\n";
        }
        const ProgramOfPath read(program, false);
        ASSERT_TRUE(Ok(read.status) && Ok(FindLifetimes(*read, {1000})) &&
                    Ok(RunPass<CUniqueNamesPass>(*read, 8u)) && Ok(RunPass<CResolvePhisPass>(*read)));
        const std::string before = BehaviourOf(*read);
        // The parenthesis limits the count to opcodes that end in "Read". A scattered read that
        // became a sampler load therefore counts as gone.
        const uint32_t reads = Count(TestTools::ToText(read.Graph()), "Read(");
        ASSERT_TRUE(Ok(RunPass<CMergeVectorReadsPass>(*read, VectorReads::AtImmediates, 8u)) &&
                    Ok(RunPass<CMergeScatteredReadsPass>(*read)) && Ok(RunPass<CPairVectorLoadsPass>(*read)));
        const std::string after = TestTools::ToText(read.Graph());
        EXPECT_EQ(BehaviourOf(*read), before) << program << after;
        merged += reads - Count(after, "Read(");
    }
    // Guards against a test that passes because the passes do nothing: over all seeds, more than a
    // hundred reads have to disappear.
    EXPECT_GT(merged, 100u);
}

template <class Pass, class... Arguments>
void ExpectCleanFailures(const std::string& text, bool isUniform, Arguments... arguments)
{
    // The program is built again for each round, since a pass that stopped halfway may leave it
    // changed.
    TestTools::ForEachAllocationFailure([&] {
        const ProgramOfPath program(text, false);
        // Building the program needs memory as well, so a failure here is expected and says
        // nothing about the pass.
        if (!Ok(program.status))
            return;
        for (CIRInstruction& ir : program.Graph().entry->Instructions())
            ir.uniformity = isUniform ? kUniform : kVarying;
        const ErrorCode status = RunPass<Pass>(*program, arguments...);
        // Success is accepted too. Any other error would mean that the lack of memory was reported
        // as something else.
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
}

TEST(MergeReads, FailCleanlyWithoutMemory)
{
    // Each input here is one that gives the pass something to merge: vectors 4 and 9 span six,
    // within the eight allowed.
    ExpectCleanFailures<CMergeVectorReadsPass>(
        "BoundBlockRead r1 = r20, 4 \n BoundBlockRead r2 = r20, 9 \n ScalarAddS32 r4 = r1[1], r2[3] \n"
        "KeepAlive = r4",
        false, VectorReads::AtImmediates, 8u);
    // One text serves two passes. Only the marks differ: varying for the merge of each channel's
    // components, uniform for the reads that all channels share.
    const std::string scattered =
        "ChannelIndex r1 \n ScalarShiftLeft r3 = r1, 2 \n ScalarAddS32 r5 = r3, 6 \n"
        "BoundScatteredRead r10 = r3, 5 \n BoundScatteredRead r11 = r5, 4 \n"
        "KeepAlive = r10 \n KeepAlive = r11";
    ExpectCleanFailures<CMergeScatteredReadsPass>(scattered, false);
    ExpectCleanFailures<CShareScatteredReadsPass>(scattered, true, 5u);
    ExpectCleanFailures<CMergeUniformReadsPass>(
        "SurfaceReadRaw r40..43 = 16 \n SurfaceReadRaw r50..53 = 32 \n"
        "RegisterSplit r1, r2, r3, r4 = r50..53 \n KeepAlive = r40 \n"
        "KeepAlive = r2",
        true);
}

} // namespace
} // namespace OXA
