// Inputs of pixels are computed where they are read.
#include "passes/transform/sink_planes.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using Neighbours = CSinkPlanesPass::Neighbours;

// The block in which the plane ends up.
std::string BlockOfPlane(const std::string& readers, Neighbours neighbours, bool isUniform = false)
{
    // The readers continue b2 and have to open b3 themselves. In b0 the plane is followed by an
    // operation that doesn't read it, so a plane that stayed is reported as far from its reader. A
    // bare "b2" therefore means that it moved and stands directly in front of one.
    const TestTools::ProgramOfPath program(R"(
        b0 -> b1
          ScalarPlane r3 = r1, r2
          DenormModeKeep = r4
        b1 -> b2, b3
          ScalarAdd r5 = r6, r7
          If = L1; r9
        b2 -> b3
          ScalarAdd r8 = r6, r6
          KeepAlive = r8)" + readers,
                                           false);
    EXPECT_TRUE(Ok(program.status));
    // Stands for a block that all channels enter together, set by hand instead of by an analysis.
    if (isUniform)
        program.Block(2).controlLevel = kUniform;
    EXPECT_TRUE(Ok(RunPass<CSinkPlanesPass>(*program, neighbours)));
    TestTools::ExpectTrueChains(*program);
    const CIRInstruction& plane = *program->chains.Definition(3);
    if (plane.next && !program->chains.IsUser(3, *plane.next))
        return "b" + std::to_string(plane.block->number) + ", far from its reader";
    return "b" + std::to_string(plane.block->number);
}

TEST(SinkPlanes, GoToTheOnlyBlockThatReadsThem)
{
    struct Case
    {
        const char* what;
        const char* readers;
        const char* expected;
    };
    // In the first case the plane has to go past r8 and its reader, down to r10, the first of its
    // two readers. In a loop it would be computed again on each turn, so it stays outside.
    const Case cases[] = {
        {"two readers in a block", R"(
          ScalarAdd r10 = r3, r6
          ScalarAdd r11 = r10, r3
          KeepAlive = r11
        b3)",
         "b2"},
        {"readers in two blocks", R"(
          KeepAlive = r3
        b3
          KeepAlive = r3)",
         "b0, far from its reader"},
        {"a loop", R"(
        b3 loop 1 -> b3, b4
          ScalarAdd r10 = r3, r6
          KeepAlive = r10
        b4)",
         "b0, far from its reader"},
        {"a comparison with neighbours", R"(
          ScalarDerivativeXCoarse r10 = r3
          KeepAlive = r10
        b3)",
         "b0, far from its reader"},
    };
    for (const Case& c : cases)
        EXPECT_EQ(BlockOfPlane(c.readers, Neighbours::MayBeAway), c.expected) << c.what;
    // Taken by index, so the comparison must remain the fourth case. With AsKnown the control
    // level of b2 decides: the plane may follow the derivative only where the block is uniform.
    const char* const comparison = cases[3].readers;
    EXPECT_EQ(BlockOfPlane(comparison, Neighbours::AsKnown), "b0, far from its reader");
    EXPECT_EQ(BlockOfPlane(comparison, Neighbours::AsKnown, true), "b2");
}

} // namespace
} // namespace OXA
