// Hull shaders as OpenGL's driver meets them: one program for all control points of a patch.
#include "device/compiler.h"
#include "frontend/gathered_constants.h"
#include "frontend/tessellation_clients.h"
#include "shared/branch_reach.h"
#include "shared/platform.h"

#include <algorithm>
#include <cstring>
#include <set>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using testing::ElementsAre;
using InputState = SCompilerInputStateHullShaderOpenGL;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Each component gets a value of its own, so a mix-up of points, registers or channels shows up in
// a comparison. Point 2, register 1 gives 211, 212, 213 and 214. This holds for registers 0 to 9;
// register 10 of one point would repeat register 0 of the next. Float holds such whole numbers
// exactly, so tests can compare them with EXPECT_EQ.
Vec4 Numbers(uint32_t point, uint32_t reg)
{
    const auto first = static_cast<float>(100 * point + 10 * reg);
    return {first + 1, first + 2, first + 3, first + 4};
}

// Values are found by point first and then by register. Registers are packed from 0 upwards, so a
// program that leaves a gap in its declarations still gets its inputs without one.
ControlPoints MakePoints(uint32_t count, uint32_t registers)
{
    ControlPoints points;
    for (uint32_t point = 0; point < count; ++point) {
        points.inputs.emplace_back();
        for (uint32_t reg = 0; reg < registers; ++reg)
            points.inputs.back().push_back(Numbers(point, reg));
    }
    return points;
}

// Points write their own outputs from their own inputs, and point 0 alone writes what the patch
// has once. The counts run from a single point up to 32, so the same program has to work for a
// patch that one thread can hold and for one that needs several.
TEST(OpenGLHull, ControlPointsAndFactorsReachThePatch)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t points : {1u, 2u, 3u, 4u, 8u, 9u, 32u}) {
            HullClient client(family);
            client.program->DeclareInputControlPointCount(points);
            client.program->DeclareOutputControlPointCount(points);
            client.program->DeclareOutputControlPointID();
            client.program->DeclarePrimitiveID();
            // Outputs go to registers 0 and 2. The gap at register 1 keeps its row in the patch,
            // which the row numbers below count on.
            for (const uint32_t reg : {0u, 1u}) {
                client.program->DeclareInput(reg, Usage::None, Mask::XYZW);
                client.program->DeclareOutput(2 * reg, Usage::None, 0, Mask::XYZW);
            }
            // Both levels lie in constant 0, but the hardware wants them in other places: the
            // usage, not the register, decides where a level ends up in the first two rows of the
            // patch.
            client.program->DeclarePatchConstant(0, Usage::QuadEdgeFactorU0, Mask::X);
            client.program->DeclarePatchConstant(0, Usage::QuadInsideFactorV, Mask::Y);
            client.program->DeclarePatchConstant(3, Usage::None, Mask::XYZW);
            client.program->DeclareTemporaryRegister(0);
            client.Write(R"(
                Move o0 = v0@[point0.x]
                IntToFloat r0 = point0
                AddFloat o2 = v1@[point0.x], r0
                If.Zero point0.x
                    IntToFloat shared0.x = primitive0
                    Move shared0.y = 2.5
                    Move shared3 = v1@[0]
                EndIf
                EndProgram)");
            ASSERT_TRUE(client.Compile());
            // One bit for each register: inputs 0 and 1 give 1 + 2 = 3.
            EXPECT_EQ(client.output->core->common.declaredInputs, 3u) << "the vertex shader leaves them";
            // The tests here count on one layout. Rows 0 and 1 hold the levels, and constant n
            // lies in row 2 + n. The outputs of the points follow, starting at an even row and
            // taking an even number of rows for each point. Here constants 0 to 3 fill rows 2 to
            // 5, and outputs 0 to 2 take four rows, so point 1 starts at row 10.
            const Rows patch = client.Run(MakePoints(points, 2));
            // The edge factor for U0 belongs in the last channel of row 1. The program wrote it as
            // shared0.x from the primitive's number; this test sets none, so 77 is the one a patch
            // gets by default.
            EXPECT_EQ(RowAt(patch, 1)[3], 77);
            EXPECT_EQ(RowAt(patch, 0)[2], 2.5f);
            // Constant 3 is row 2 + 3, and holds register 1 of point 0.
            EXPECT_EQ(RowAt(patch, 5), Numbers(0, 1));
            for (uint32_t point = 0; point < points; ++point) {
                const auto number = static_cast<float>(point);
                Vec4 second = Numbers(point, 1);
                // The program adds the point's number, turned into a float, to all four
                // components. Point 3 therefore expects 311 + 3 = 314 in the first one.
                for (float& component : second)
                    component += number;
                EXPECT_EQ(RowAt(patch, 6 + 4 * point), Numbers(point, 0));
                EXPECT_EQ(RowAt(patch, 8 + 4 * point), second);
            }
        }
}

// One thread may have several rounds, and branches of the first generations reach no loop's end from afar.
TEST(OpenGLHull, RoundsMayBeLongerThanBranchesReach)
{
    // With 300 branches and 5 points, each point takes exactly 60 of them, every fifth one. The
    // division further down relies on kBranches being a multiple of kPoints.
    constexpr uint32_t kPoints = 5, kBranches = 300, kReach = 600;
    for (const RenderCoreFamily family : kFamilies) {
        HullClient client(family);
        // The limit has to be in place before Compile(), which chooses the branches. The cast is
        // needed because the client holds only the compiler's interface, which doesn't show the
        // hardware's description.
        LimitBranches(static_cast<CShaderCompiler*>(client.compiler)->hardware, family, kReach);
        client.program->DeclareInputControlPointCount(kPoints);
        client.program->DeclareOutputControlPointCount(kPoints);
        client.program->DeclareOutputControlPointID();
        client.program->DeclareInput(0, Usage::None, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegisters(2);
        std::string text = "Move r0 = v0@[point0.x]\n";
        // Each block compares the point's number with i % 5 and changes r0 only for the point that
        // matches. The points in one thread thus part ways again and again, and a branch that
        // lands in the wrong place changes somebody's result.
        for (uint32_t i = 0; i < kBranches; ++i)
            text += "CompareInt.Equal r1.x = point0.x, " + std::to_string(i % kPoints) +
                    "\nIf.NonZero r1.x\nAddFloat r0 = r0.yzwx, 1.0\nMultiplyFloat r0.x = r0.x, 0.5\nEndIf\n";
        client.Write(text + "Move o0 = r0\nEndProgram");
        ASSERT_TRUE(client.Compile());
        const Rows patch = client.Run(MakePoints(kPoints, 1));
        for (uint32_t point = 0; point < kPoints; ++point) {
            Vec4 value = Numbers(point, 0);
            // Repeats on the CPU what one matching block does: rotate the components, add 1 to
            // each, then halve the first. Point 0 goes from (1, 2, 3, 4) to (1.5, 4, 5, 2). The
            // order of operations is the program's, so that rounding is the same and the
            // comparison can be exact.
            for (uint32_t i = 0; i < kBranches / kPoints; ++i)
                value = {(value[1] + 1) / 2, value[2] + 1, value[3] + 1, value[0] + 1};
            EXPECT_EQ(RowAt(patch, 2 + 2 * point), value);
        }
    }
}

// Each control point takes over what its neighbour has computed. Several threads share the work where one
// can't hold all of them.
TEST(OpenGLHull, ControlPointsWaitForEachOther)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t points : {1u, 2u, 5u, 16u, 27u}) {
            SCOPED_TRACE(points);
            HullClient client(family);
            // The program finds the next point without a branch: the comparison gives a mask of
            // all ones or zero, and the And keeps the number or clears it. Of 5 points, point 3
            // gets 4, and point 4 gets 5 masked to 0, so the last one reads from the first.
            client.program->DeclareInputControlPointCount(points);
            client.program->DeclareOutputControlPointCount(points);
            client.program->DeclareOutputControlPointID();
            client.program->DeclareInput(0, Usage::None, Mask::XYZW);
            client.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
            client.program->DeclareOutput(1, Usage::None, 0, Mask::XYZW);
            // Only the last point writes this level, from the second component of point 0's
            // output. It can do so only behind the barrier, as another thread may have computed
            // that output.
            client.program->DeclarePatchConstant(1, Usage::TriangleEdgeFactorU0, Mask::Z);
            client.program->DeclareTemporaryRegister(0);
            client.Write(R"(
                AddFloat o0 = v0@[point0.x], 0.5
                AddInt r0.x = point0.x, 1
                CompareInt.Less r0.y = r0.x, )" +
                         std::to_string(points) + R"(
                And r0.x = r0.x, r0.y
                Synchronise.group
                Move o1 = o0@[r0.x]
                IfCompareInt.Equal point0.x, )" +
                         std::to_string(points - 1) + R"(
                    Move shared1.z = o0@[0].y
                EndIf
                EndProgram)");
            ASSERT_TRUE(client.Compile());
            // A thread takes eight points on FamD and two on the other families. The division
            // rounds up: 27 points need 4 threads or 14, and 5 points need 1 or 3.
            const uint32_t together = family == RenderCoreFamily::FamD ? 8 : 2;
            EXPECT_EQ(client.output->core->threads, (points + together - 1) / together);
            const Rows patch = client.Run(MakePoints(points, 1));
            // What the program leaves in o0 of a point: its input with 0.5 added to each
            // component. The same values are expected in o1 of the point before it.
            const auto output = [&](uint32_t point) {
                Vec4 value = Numbers(point, 0);
                for (float& component : value)
                    component += 0.5f;
                return value;
            };
            // The level was written to constant 1, channel z, yet it is looked for where the
            // hardware reads the edge factor for U0. The value is 2 + 0.5.
            EXPECT_EQ(RowAt(patch, 1)[3], output(0)[1]);
            for (uint32_t point = 0; point < points; ++point) {
                // Constants 0 and 1 take rows 2 and 3, so outputs start at row 4 with two rows for
                // each point: o0 and then o1. With a single point the neighbour is the point
                // itself.
                EXPECT_EQ(RowAt(patch, 4 + 2 * point), output(point));
                EXPECT_EQ(RowAt(patch, 5 + 2 * point), output((point + 1) % points));
            }
        }
}

// Others read them in the middle: as the program chose them, with colors clamped. It goes on with its own.
TEST(OpenGLHull, BarriersHandOverOutputs)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const char* const barrier : {"Synchronise.group", "Synchronise.group.allUavs"}) {
            SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(family) << ", " << barrier);
            HullClient client(family);
            client.program->DeclareInputControlPointCount(2);
            client.program->DeclareOutputControlPointCount(2);
            client.program->DeclareOutputControlPointID();
            client.program->DeclareInput(0, Usage::None, Mask::XYZW);
            client.program->DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
            for (uint32_t reg = 1; reg < 5; ++reg)
                client.program->DeclareOutput(reg, Usage::None, 0, Mask::XYZW);
            // Registers 1 and 2 form an array that the program indexes with a point's number. Each
            // point fills only the element with its own number, and the neighbour must read that
            // very element after the barrier.
            client.program->DeclareIndexedOutput(1, 2);
            client.program->DeclareTemporaryRegister(0);
            client.Write(std::string(R"(
                Move r0 = point0
                ExclusiveOr r0.y = r0.x, 1
                Move o0 = 2.0
                Move o1[r0.x] = v0@[point0.x]
                )") + barrier +
                         R"(
                MultiplyFloat o0 = o0, 0.25
                Move o3 = o1[r0.y]@[r0.y]
                Move o4 = o0@[r0.y]
                EndProgram)");
            InputState state = {};
            // This option asks for colors to be clamped. Output 0 is the only one declared as a
            // color, so it alone is affected.
            state.options[0] = 1;
            ASSERT_TRUE(client.Compile(&state));
            const Rows patch = client.Run(MakePoints(2, 1));
            for (uint32_t point = 0; point < 2; ++point) {
                // The point's own o0 is still 2.0 after the barrier, so a quarter of it is 0.5.
                // Had the point gone on with the clamped value of 1, this would be 0.25.
                EXPECT_THAT(RowAt(patch, 2 + 6 * point), ElementsAre(0.5f, 0.5f, 0.5f, 0.5f));
                // Exclusive or with 1 turns point 0 into 1 and 1 into 0. Five outputs take six
                // rows for each point, so o3 lies in row 5 + 6 * point.
                EXPECT_EQ(RowAt(patch, 5 + 6 * point), Numbers(1 - point, 0));
                // The neighbour wrote 2.0 and others see it clamped to 1. It must be the value
                // from the moment of the barrier, not the 0.5 that the neighbour computes later.
                EXPECT_EQ(RowAt(patch, 6 + 6 * point)[0], 1);
            }
        }
}

// Points that run in the same thread write to different registers with one instruction, so each
// needs an offset of its own. Output 0 is written without an index, to check that both kinds of
// writes get along.
TEST(OpenGLHull, ControlPointsChooseTheirOutputs)
{
    constexpr uint32_t kPoints = 5;
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t outputs : {6u, 12u}) {
            SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(family) << ", " << outputs);
            HullClient client(family);
            client.program->DeclareInputControlPointCount(kPoints);
            client.program->DeclareOutputControlPointCount(kPoints);
            client.program->DeclareOutputControlPointID();
            client.program->DeclareInput(0, Usage::None, Mask::XYZW);
            for (uint32_t reg = 0; reg < outputs; ++reg)
                client.program->DeclareOutput(reg, Usage::None, 0, Mask::XYZW);
            client.program->DeclareIndexedOutput(1, outputs - 1);
            client.program->DeclareTemporaryRegister(0);
            client.Write(R"(
                Move r0 = point0
                Move o0 = v0@[point0.z]
                Move o1[r0.x] = v0@[point0.x]
                EndProgram)");
            ASSERT_TRUE(client.Compile());
            const Rows patch = client.Run(MakePoints(kPoints, 1));
            for (uint32_t point = 0; point < kPoints; ++point) {
                EXPECT_EQ(RowAt(patch, 2 + outputs * point), Numbers(point, 0));
                // The index skips as many registers as the point's number, behind output 0. With 6
                // outputs, point 3 finds its value in row 2 + 18 + 1 + 3 = 24. Elements that
                // nobody wrote are not looked at.
                EXPECT_EQ(RowAt(patch, 2 + outputs * point + 1 + point), Numbers(point, 0));
            }
        }
}

// Drivers split patches themselves where their client has no program for that.
TEST(OpenGLHull, LevelsMayComeWithThePayload)
{
    // The order is that of the hardware's channels, from the third one of row 0 on. The driver's
    // levels 1 to 6 below are in the same order, so both rows can be compared as they are.
    constexpr Usage kLevels[] = {Usage::QuadInsideFactorV, Usage::QuadInsideFactorU, Usage::QuadEdgeFactorV1,
                                 Usage::QuadEdgeFactorU1,  Usage::QuadEdgeFactorV0,  Usage::QuadEdgeFactorU0};
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t points : {3u, 20u, 4u, 21u}) {
            // Threads for single control points are for what others can't do.
            const bool isScalar = points == 4 || points == 21;
            if (isScalar && family < RenderCoreFamily::FamC)
                continue;
            HullClient client(family);
            client.program->DeclareInputControlPointCount(1); // the driver knows better
            client.program->DeclareOutputControlPointCount(1);
            client.program->DeclareOutputControlPointID();
            client.program->DeclareInput(0, Usage::None, Mask::XYZW);
            client.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
            // Six levels fill constant 0 and the first two channels of constant 1. For i = 5 that
            // is register 1 with mask 2, which is Y.
            for (uint32_t i = 0; i < 6; ++i)
                client.program->DeclarePatchConstant(i / 4, kLevels[i], static_cast<Mask>(1 << i % 4));
            client.program->DeclareConstantBuffer(3);
            client.program->DeclareTemporaryRegisters(1);
            // Nothing reads r0. The addition is there only because it calls for threads that
            // handle single control points, so both kinds of threads get tested with levels from
            // the payload.
            client.Write(std::string(isScalar ? "AddUInt r0 = point0.x, 1\n" : "") +
                         "AddFloat o0 = v0@[point0.x], cb3[1]\nEndProgram");
            InputState state = {};
            // The program declares one control point, and this number replaces it. The record of
            // the compiled program has to name the new count, since the points that run depend on
            // it.
            state.controlPoints = points;
            state.hasDefaultLevels = 1;
            ASSERT_TRUE(client.Compile(&state));
            EXPECT_EQ(client.output->core->outputControlPoints, points);
            ControlPoints controlPoints = MakePoints(points, 1);
            // The two rows with levels must come first, as the program's own constants are
            // appended to them. The first two values are no levels, and the check of row 0 leaves
            // them open.
            controlPoints.driverConstants = {{0, 0, 1, 2}, {3, 4, 5, 6}};
            // Behind the levels come constants of the program. Early chips read them themselves.
            const std::vector<Vec4> constants = {{}, {0.5f, 0.5f, 0.5f, 0.5f}};
            // Only the constants that the compiler chose to gather are appended, in the order that
            // its record gives. The result may be empty where the kernel reads the buffer itself.
            for (const Vec4& row : GatheredConstants(client.output->core->common, {{3, constants}}))
                controlPoints.driverConstants.push_back(row);
            SharedUnits units;
            // The same constants also go where a kernel finds them through a message: the surface
            // of constant buffer 3, counted from the stage's first one. The test thus needn't know
            // which way a family takes.
            std::vector<uint8_t>& buffer =
                units.surfaces[PlainLayout().stages[0].firstConstantBuffer + 3].bytes;
            buffer.resize(64); // messages ask for more than they need
            std::memcpy(buffer.data(), constants.data(), constants.size() * sizeof(Vec4));
            const Rows patch = RunHull(*client.output->core, family, controlPoints, units)[0];
            // The program writes no level itself, so these rows can only come from the payload.
            EXPECT_THAT(RowAt(patch, 0), ElementsAre(testing::_, testing::_, 1, 2));
            EXPECT_THAT(RowAt(patch, 1), ElementsAre(3, 4, 5, 6));
            // Two constants lie in rows 2 and 3, which puts point n at row 4 + 2 * n. The 0.5
            // comes from cb3[1] and shows that the constants behind the levels were found as well.
            // For point 2 that is 203.5.
            for (uint32_t point = 0; point < points; ++point)
                EXPECT_EQ(RowAt(patch, 4 + 2 * point)[2], Numbers(point, 0)[2] + 0.5f);
        }
}

// A level that the program gives no place would be lost.
TEST(OpenGLHull, LevelsNeedPlacesInTheProgram)
{
    // A triangle needs four places, for three edges and the inside, and a line needs two. The
    // second case lacks just one edge, which must be enough to refuse the program.
    const struct
    {
        std::vector<Usage> factors;
        bool compiles;
    } kCases[] = {
        {{}, false},
        {{Usage::TriangleInsideFactor, Usage::TriangleEdgeFactorW0, Usage::TriangleEdgeFactorV0}, false},
        {{Usage::TriangleInsideFactor, Usage::TriangleEdgeFactorW0, Usage::TriangleEdgeFactorV0,
          Usage::TriangleEdgeFactorU0},
         true},
        {{Usage::LineDetailFactor}, false},
        {{Usage::LineDetailFactor, Usage::LineDensityFactor}, true},
    };
    for (const RenderCoreFamily family : kFamilies)
        for (const auto& c : kCases) {
            // The number of factors names the case, since no two cases have the same number.
            SCOPED_TRACE(c.factors.size());
            HullClient client(family);
            client.program->DeclareInputControlPointCount(1);
            client.program->DeclareOutputControlPointCount(1);
            // The factors take one channel each of constant 0, so a case can have up to four of
            // them.
            for (uint32_t i = 0; i < c.factors.size(); ++i)
                client.program->DeclarePatchConstant(0, c.factors[i], static_cast<Mask>(1 << i));
            client.Write("EndProgram");
            InputState state = {};
            state.hasDefaultLevels = true;
            EXPECT_EQ(client.Compile(&state), c.compiles);
            // Without default levels the same program compiles in each case. This also checks that
            // a refusal leaves the client fit for another attempt.
            EXPECT_TRUE(client.Compile());
        }
}

// The driver has it, where the control points read one.
TEST(OpenGLHull, RecordsNameTheInputWithTheInstance)
{
    for (const RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamC}) {
        HullClient client(family);
        client.program->DeclareInputControlPointCount(3);
        client.program->DeclareOutputControlPointCount(3);
        client.program->DeclareOutputControlPointID();
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        // The instance is in channel Y of register 2, away from the position, so that register and
        // channels can both be told from a default of zero.
        client.program->DeclareInput(2, Usage::InstanceID, Mask::Y);
        client.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
        client.Write("AddFloat o0 = v0@[point0.x], v2@[point0.x].yyyy\nEndProgram");
        ASSERT_TRUE(client.Compile());
        EXPECT_EQ(client.output->core->hasInstanceId, 1u);
        EXPECT_EQ(client.output->core->instanceIdRegister, 2u);
        // The channels are a mask, so Y is 1 << 1 = 2. On FamA the record leaves them at zero,
        // while it names the register on both families.
        EXPECT_EQ(client.output->core->instanceIdChannels, family == RenderCoreFamily::FamC ? 2u : 0u);
    }
}

// The driver says how the client's numbering of edges differs from the hardware's.
TEST(OpenGLHull, EdgesGoWhereTheDriverWantsThem)
{
    constexpr Usage kFactors[] = {Usage::QuadInsideFactorV, Usage::QuadInsideFactorU,
                                  Usage::QuadEdgeFactorV1,  Usage::QuadEdgeFactorU1,
                                  Usage::QuadEdgeFactorV0,  Usage::QuadEdgeFactorU0};
    for (const RenderCoreFamily family : kFamilies)
        for (const bool exchanges : {false, true})
            for (const uint32_t inside : {0, 1, 2, 3}) {
                const bool repeatsInside = inside & 1, raisesInside = inside & 2;
                HullClient client(family);
                // Flags belong to the compiler and are read while it works, so the workaround must
                // be set before Compile().
                static_cast<CShaderCompiler*>(client.compiler)
                    ->flags.workarounds.Set(Workaround::AdjustsInsideTessFactors);
                client.program->DeclareInputControlPointCount(1);
                client.program->DeclareOutputControlPointCount(1);
                for (uint32_t i = 0; i < std::size(kFactors); ++i)
                    client.program->DeclarePatchConstant(i / 4, kFactors[i], static_cast<Mask>(1 << i % 4));
                // The values 1 to 6 follow the order of kFactors: 1 and 2 are the inside for V and
                // U, 3 and 4 the edges V1 and U1, and 5 and 6 the edges V0 and U0. Each number in
                // the result thus tells which level it came from.
                client.Write("Move shared0 = (1.0, 2.0, 3.0, 4.0)\nMove shared1.xy = (5.0, 6.0, 0, 0)\n"
                             "EndProgram");
                InputState state = {};
                // Each option has a slot of its own, and the slots are not in the order in which
                // the test names them: repeating is 1, exchanging 2 and raising 3.
                state.options[1] = repeatsInside;
                state.options[2] = exchanges;
                state.options[3] = raisesInside;
                ASSERT_TRUE(client.Compile(&state));
                const Rows patch = client.Run(MakePoints(1, 1));
                // Raising turns the inside level for V from 1 into 2. The one for U is 2 already
                // and stays as it is.
                EXPECT_THAT(RowAt(patch, 0), ElementsAre(testing::_, testing::_, raisesInside ? 2 : 1, 2));
                // Repeating puts the inside level for U, which is 2, in place of the 3 for edge
                // V1. Exchanging swaps the edges V0 and U0, so 5 and 6 change places; the edge U1
                // keeps its 4 throughout.
                EXPECT_THAT(RowAt(patch, 1),
                            ElementsAre(repeatsInside ? 2 : 3, 4, exchanges ? 6 : 5, exchanges ? 5 : 6));
            }
}

// Writes for the patch wait for each other where nothing depends on them.
TEST(OpenGLHull, FewMessagesTakeWhatThePatchHasInCommon)
{
    constexpr uint32_t kFirst = 2, kStageData = 6, kRead = 3, kMostWrites = 7;
    for (const RenderCoreFamily family : kFamilies) {
        HullClient client(family);
        client.program->DeclareInputControlPointCount(1);
        client.program->DeclareOutputControlPointCount(1);
        client.program->DeclareTemporaryRegister(0);
        client.program->DeclareTemporaryRegister(1);
        for (const uint32_t reg : {0u, 1u, 2u})
            client.program->DeclarePatchConstant(reg, Usage::None, Mask::XYZW);
        // Some writes may not wait. The read of shared0 needs x and y to be there, as z is their
        // sum. The indexed write lands in shared1.z with r1.x = 1, and has to come after the 3.0
        // written there before. Writes inside a branch must not escape it: the Else side runs, so
        // shared1.w stays 5.
        client.Write(R"(
            Move shared0.x = 1.0
            Move shared0.y = 2.0
            Move shared1.z = 3.0
            Move r0 = shared0
            AddFloat shared0.z = r0.x, r0.y
            Move r1.x = 1
            Move shared0[r1.x].z = 4.0
            Move shared1.w = 5.0
            If.Zero r1.x
                Move shared1.w = 6.0
            Else
                Move shared0.w = 7.0
                Move shared2.x = 8.0
            EndIf
            Move shared2.y = 9.0
            EndProgram)");
        ASSERT_TRUE(client.Compile());
        SharedUnits units;
        const Rows patch = RunHull(*client.output->core, family, MakePoints(1, 1), units)[0];
        // Looks at messages to the target that takes the patch's data and counts those whose
        // lowest three bits name any operation but a read.
        const auto isWrite = [](const Message& message) {
            return message.target == kStageData && message.Field(0, 2) != kRead;
        };
        // Nine of the program's assignments to the patch run, as the one under If is skipped. A
        // limit of seven can hold only if some of them share a message.
        EXPECT_LE(std::ranges::count_if(units.messages, isWrite), kMostWrites);
        // Channels that the program never writes are left open. Of shared1, z must show the
        // indexed 4 rather than the earlier 3.
        EXPECT_THAT(RowAt(patch, kFirst), ElementsAre(1, 2, 3, 7));
        EXPECT_THAT(RowAt(patch, kFirst + 1), ElementsAre(testing::_, testing::_, 4, 5));
        EXPECT_THAT(RowAt(patch, kFirst + 2), ElementsAre(8, 9, testing::_, testing::_));
    }
}

// Each component of the patch comes from the control point whose predicate passes. Some operations only
// threads for single control points have.
TEST(OpenGLHull, PredicatesChooseWhoWritesForThePatch)
{
    constexpr uint32_t kPoints = 3, kFirst = 2;
    for (const RenderCoreFamily family : kFamilies)
        for (const bool isScalar : {false, true}) {
            if (isScalar && family < RenderCoreFamily::FamC)
                continue;
            HullClient client(family);
            client.program->DeclareInputControlPointCount(kPoints);
            client.program->DeclareOutputControlPointCount(kPoints);
            client.program->DeclareOutputControlPointID();
            client.program->DeclareTemporaryRegisters(3);
            client.program->DeclareInput(0, Usage::None, Mask::XYZW);
            client.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
            for (uint32_t reg = 0; reg < 3; ++reg)
                client.program->DeclarePatchConstant(reg, Usage::None, Mask::XYZW);
            // The comparison gives p0 the components (1, 0, 0, 0) for point 0, (0, 1, 0, 1) for
            // point 1 and (0, 0, 1, 0) for point 2. In the last division r1 is both the index and
            // the target of the quotient: the remainder must go to shared0[1], chosen before the
            // quotient 3 replaces the 1.
            client.Write(std::string(isScalar ? "AddUInt r2 = point0.x, 1\n" : "") + R"(
                Move o0 = v0@[point0.x]
                IntToFloat r0 = point0.x
                AddFloat r0 = r0, 10.0
                CompareInt.Equal p0 = point0.x, (0, 1, 2, 1)
                (p0) Move shared0 = r0
                (p0.y) Move shared1.xz = r0
                (!p0.x) Move shared2.y = 5.0
                (p0.z) DivideInt shared2.z, shared2.w = 17, 5
                Move r1 = 1
                (p0.z) DivideInt r1, shared0[r1.x].y = 19, 5
                EndProgram)");
            ASSERT_TRUE(client.Compile());
            const Rows patch = client.Run(MakePoints(kPoints, 1));
            // r0 is 10 plus the point's number. Point 0 passes in x, point 1 in y and w, and point
            // 2 in z, which gives 10, 11, 12, 11.
            EXPECT_THAT(RowAt(patch, kFirst), ElementsAre(10, 11, 12, 11)) << isScalar;
            EXPECT_EQ(RowAt(patch, kFirst + 1)[0], 11) << isScalar;
            // This is the remainder of 19 / 5, written through the index into shared1.y. It is an
            // integer, so the row's float is compared by its bits.
            EXPECT_EQ(std::bit_cast<uint32_t>(RowAt(patch, kFirst + 1)[1]), 4u) << isScalar;
            EXPECT_EQ(RowAt(patch, kFirst + 1)[2], 11) << isScalar;
            // Points 1 and 2 both pass the inverted predicate and write the same 5, so it doesn't
            // matter who comes last.
            EXPECT_EQ(RowAt(patch, kFirst + 2)[1], 5) << isScalar;
            // 17 / 5 gives the quotient 3 in z and the remainder 2 in w, written by point 2 alone
            // from one instruction with two targets.
            EXPECT_EQ(std::bit_cast<uint32_t>(RowAt(patch, kFirst + 2)[2]), 3u) << isScalar;
            EXPECT_EQ(std::bit_cast<uint32_t>(RowAt(patch, kFirst + 2)[3]), 2u) << isScalar;
        }
}

// What lies behind a patch belongs to another one.
TEST(OpenGLHull, IndicesChooseRegistersOfTheirPatch)
{
    // Two rows of levels, three constants, one row to make them even and two rows for each of two
    // points: 2 + 3 + 1 + 4 = 10.
    constexpr uint32_t kConstants = 3, kPoints = 2, kRows = 2 + kConstants + 1 + 2 * kPoints;
    // The array begins at shared1, so 0 and 1 are the indices that stay within the constants. The
    // large ones test the arithmetic: 0x10000000 rows of 16 bytes are 2^32 bytes, which becomes
    // offset 0 in 32 bits, and the values from 0x80000000 on are negative when taken as signed.
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t chosen : {0u, 1u, 5u, 77u, 0x10000000u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFF0u})
            for (const bool isKnown : {false, true}) { // to the compiler, which then knows the row
                SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(family) << ", " << chosen);
                HullClient client(family);
                client.program->DeclareInputControlPointCount(kPoints);
                client.program->DeclareOutputControlPointCount(kPoints);
                client.program->DeclareOutputControlPointID();
                client.program->DeclarePrimitiveID();
                client.program->DeclareTemporaryRegister(0);
                client.program->DeclareInput(0, Usage::None, Mask::XYZW);
                client.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
                for (uint32_t reg = 0; reg < kConstants; ++reg)
                    client.program->DeclarePatchConstant(reg, Usage::None, Mask::XYZW);
                // A known index is written as a signed number, so 0xFFFFFFF0 appears as -16 in the
                // text. The unknown one comes as the primitive's number, which the compiler can't
                // see.
                client.Write((isKnown ? "MoveInt r0.x = " + std::to_string(static_cast<int32_t>(chosen))
                                      : "Move r0.x = primitive0") +
                             R"(
                    Move o0 = v0@[point0.x]
                    If.Zero point0.x
                        Move shared2 = (5.0, 6.0, 7.0, 8.0)
                        Move shared0 = shared1[r0.x]
                        Move shared1[r0.x] = (1.0, 2.0, 3.0, 4.0)
                    EndIf
                    EndProgram)");
                ASSERT_TRUE(client.Compile());
                ControlPoints points = MakePoints(kPoints, 1);
                points.primitive = chosen;
                const Rows patch = client.Run(points);
                // A write that went behind the last output would add rows to the patch.
                EXPECT_LE(patch.size(), kRows);
                // Any index but 0 ends at the last constant, shared2. The read therefore finds the
                // 5, 6, 7, 8 written just before. With index 0 it reads shared1, which nobody has
                // written yet, so there is nothing to compare.
                if (chosen != 0) {
                    EXPECT_THAT(RowAt(patch, 2), ElementsAre(5, 6, 7, 8));
                }
                // The write follows the same rule as the read: index 0 is shared1 in row 3, and
                // all others land in shared2 in row 4, over its earlier values.
                EXPECT_THAT(RowAt(patch, chosen == 0 ? 3 : 4), ElementsAre(1, 2, 3, 4));
                // The last point's output, in row 8, must survive whatever index was chosen.
                EXPECT_EQ(RowAt(patch, 6 + 2 * (kPoints - 1)), Numbers(kPoints - 1, 0));
            }
}

// The subroutine changes r0 of its caller and writes shared0 under a branch of its own, so only
// point 0 does so. Point 1 then reads both o0 of point 0 and shared0, and needs the barrier for
// that, as point 0 may be in another thread or not yet done.
TEST(OpenGLHull, SubroutinesWriteForThePatch)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t points : {2u, 19u}) {
            HullClient client(family);
            client.program->DeclareInputControlPointCount(points);
            client.program->DeclareOutputControlPointCount(points);
            client.program->DeclareOutputControlPointID();
            client.program->DeclareTemporaryRegister(0);
            client.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
            for (const uint32_t reg : {0u, 1u})
                client.program->DeclarePatchConstant(reg, Usage::None, Mask::XYZW);
            client.Write(R"(
                IntToFloat r0 = point0
                Call #1
                Move o0 = r0
                Synchronise.group
                IfCompareInt.Equal point0.x, 1
                    AddFloat shared1 = o0@[0], shared0
                EndIf
                EndProgram
                Label #1
                AddFloat r0 = r0, (1.0, 2.0, 3.0, 4.0)
                If.Zero point0.x
                    Move shared0 = r0
                EndIf
                Return)");
            ASSERT_TRUE(client.Compile());
            const Rows patch = client.Run(MakePoints(points, 1));
            // For point 0, r0 is 0 plus (1, 2, 3, 4). Point 1 adds that to the same values from
            // o0, which doubles them in the next row.
            EXPECT_THAT(RowAt(patch, 2), ElementsAre(1, 2, 3, 4));
            EXPECT_THAT(RowAt(patch, 3), ElementsAre(2, 4, 6, 8));
            // The last point has points - 1 in r0.x and gets 1 added by the subroutine, which
            // gives the number of points.
            EXPECT_THAT(RowAt(patch, 4 + 2 * (points - 1))[0], points);
        }
}

// Neither stage sees which registers of the patch the other leaves out.
TEST(OpenGLHull, DomainsFindWhatTheHullLeaves)
{
    constexpr uint32_t kConstant = 5;
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t points : {1u, 3u, 9u, 32u}) {
            HullClient hull(family);
            hull.program->DeclareInputControlPointCount(points);
            hull.program->DeclareOutputControlPointCount(points);
            hull.program->DeclareOutputControlPointID();
            hull.program->DeclareInput(0, Usage::None, Mask::XYZW);
            // The domain declares only output 3 of these two, and only constant 5 of the patch. It
            // can find them only if both stages place a register by its number rather than by how
            // many were declared before it.
            for (const uint32_t reg : {0u, 3u})
                hull.program->DeclareOutput(reg, Usage::None, 0, Mask::XYZW);
            hull.program->DeclarePatchConstant(0, Usage::TriangleEdgeFactorU0, Mask::X);
            hull.program->DeclarePatchConstant(kConstant, Usage::None, Mask::XYZW);
            hull.Write(R"(
                Move o0 = 1.0
                Move o3 = v0@[point0.x]
                Move shared0.x = 4.0
                Move shared5 = (1.0, 2.0, 3.0, 4.0)
                EndProgram)");
            ASSERT_TRUE(hull.Compile());
            const Rows patch = hull.Run(MakePoints(points, 1));

            DomainClient domain(family);
            domain.program->DeclareInputControlPointCount(points);
            domain.program->DeclareInput(3, Usage::None, Mask::XYZW);
            domain.program->DeclarePatchConstantInput(kConstant, Usage::None, Mask::XYZW);
            domain.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
            // The last control point lies farthest from the start of the patch, so a wrong
            // distance between points shows most clearly there. It is scaled by the second
            // coordinate of the place, 0.5.
            domain.Write("MultiplyAddFloat o0 = v3@[" + std::to_string(points - 1) +
                         "], domain0.y, patch5\nEndProgram");
            ASSERT_TRUE(domain.Compile());
            const std::vector<Vec4> places(8, Vec4{0.25f, 0.5f, 0.75f, 0});
            // The hull's rows go to the domain as they are. All eight places are the same, so
            // looking at the first vertex is enough.
            const auto vertices = RunDomain(*domain.output->core, family, patch, places);
            // The position is in row 1 of a vertex. With 3 points the first component is 201 * 0.5
            // + 1 = 101.5.
            for (uint32_t channel = 0; channel < 4; ++channel)
                EXPECT_EQ(RowAt(vertices[0], 1)[channel],
                          Numbers(points - 1, 0)[channel] * 0.5f + static_cast<float>(channel + 1));
        }
}

// Counts the handles that kernels gave back, from reads of the patch's data with both bits 15 and
// 16 set. Handing one back twice is an error, so the handles are also compared as a set, which
// must not be smaller.
size_t ReleasedHandles(const SharedUnits& units)
{
    constexpr uint32_t kStageData = 6, kRead = 3;
    std::multiset<uint32_t> released;
    for (const Message& message : units.messages)
        if (message.target == kStageData && message.Field(0, 2) == kRead && message.Field(15, 15) &&
            message.Field(16, 16))
            for (uint32_t object = 0; object <= message.Field(14, 14); ++object)
                released.insert(message.Dword(0, object));
    EXPECT_EQ(std::set<uint32_t>(released.begin(), released.end()).size(), released.size());
    return released.size();
}

// The payload has no room for all inputs of a large patch, and brings handles. On FamA and FamB the kernel
// gives them back when no thread needs them any more.
TEST(OpenGLHull, LargePatchesAreReadFromTheDataOfTheirPoints)
{
    constexpr uint32_t kInputs = 10;
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t points : {14u, 27u})
            for (const uint32_t turn : {0, 1, 2, 3}) {
                // Turns 0 to 3 go through both values of waits for each gap: turn 3 waits and has
                // a gap of 1.
                const bool waits = turn % 2;
                const uint32_t gap = turn / 2; // registers 1 and up lie behind one that nobody declares
                SCOPED_TRACE(testing::Message() << points << ", gap " << gap << ", waits " << waits);
                HullClient client(family);
                client.program->DeclareInputControlPointCount(points);
                client.program->DeclareOutputControlPointCount(points);
                client.program->DeclareOutputControlPointID();
                for (uint32_t reg = 0; reg < kInputs; ++reg)
                    client.program->DeclareInput(reg + (reg ? gap : 0), Usage::None, Mask::XYZW);
                client.program->DeclareIndexedInput(1 + gap, 8 + gap);
                for (uint32_t reg = 0; reg < 3; ++reg)
                    client.program->DeclareOutput(reg, Usage::None, 0, Mask::XYZW);
                client.program->DeclareTemporaryRegister(0);
                // Names an input by its place among those declared. It adds the gap without a
                // condition and therefore suits registers from 1 on, the only ones read here.
                const auto input = [gap](uint32_t reg) { return "v" + std::to_string(reg + gap); };
                // Covers three ways to name an input: the point's own, one of a fixed point and
                // one with an indexed register. Point 13 exists in both sizes and is the last of
                // the smaller patch. The And keeps the index from 0 to 7, within the registers
                // declared as an array.
                client.Write("Move o0 = " + input(3) + "@[point0.x]\nMove o1 = " + input(7) +
                             "@[13]\nAnd r0.x = point0, 7\nMove o2 = " + input(1) + "[r0.x]@[point0.x]" +
                             (waits ? "\nSynchronise.group\nEndProgram" : "\nEndProgram"));
                ASSERT_TRUE(client.Compile());
                EXPECT_TRUE(client.output->core->fetchesInputs);
                SharedUnits units;
                const Rows patch =
                    RunHull(*client.output->core, family, MakePoints(points, kInputs), units)[0];
                // Each control point has one handle, and all must come back exactly once, however
                // many threads share the patch. The later families leave that to others, so no
                // message may do it there.
                EXPECT_EQ(ReleasedHandles(units), family <= RenderCoreFamily::FamB ? points : 0);
                for (uint32_t point = 0; point < points; ++point) {
                    EXPECT_EQ(RowAt(patch, 2 + 4 * point), Numbers(point, 3));
                    EXPECT_EQ(RowAt(patch, 3 + 4 * point), Numbers(13, 7));
                    // Point 10 has index 10 & 7 = 2, which selects register 3 of its own inputs,
                    // 1031 to 1034.
                    EXPECT_EQ(RowAt(patch, 4 + 4 * point), Numbers(point, 1 + point % 8));
                }
            }
}

// A control point's input may choose an element, whether the payload brings it or not.
TEST(OpenGLHull, InputsAddressArrays)
{
    constexpr uint32_t kElements = 4;
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t points : {1u, 3u, 27u}) {
            constexpr uint32_t kInputs = 10, kRegister = 1;
            // The point in the middle is used: 0 of 1, 1 of 3 and 13 of 27. For larger patches
            // this is neither the first nor the last.
            const uint32_t vertex = points / 2;
            HullClient client(family);
            client.program->DeclareInputControlPointCount(points);
            client.program->DeclareOutputControlPointCount(1);
            for (uint32_t reg = 0; reg < kInputs; ++reg)
                client.program->DeclareInput(reg, Usage::None, Mask::XYZW);
            client.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
            client.program->DeclareIndexedTemporaryArray(1, kElements);
            std::string text;
            // The elements hold 5, 6, 7 and 8, so the result tells which one was read.
            for (uint32_t i = 0; i < kElements; ++i)
                text += "Move x1[" + std::to_string(i) + "] = " + std::to_string(5 + i) + ".0\n";
            client.Write(text + "Move o0 = x1[v" + std::to_string(vertex) + "[" + std::to_string(kRegister) +
                         "].x]\nEndProgram");
            ASSERT_TRUE(client.Compile());
            ControlPoints patch = MakePoints(points, kInputs);
            for (uint32_t point = 0; point < points; ++point)
                patch.inputs[point][kRegister][0] = std::bit_cast<float>((point + 2) % kElements);
            // For 27 points, vertex 13 holds (13 + 2) % 4 = 3 and selects 8. The program has a
            // single output point, whose output is in row 2.
            EXPECT_EQ(RowAt(client.Run(patch), 2)[0], static_cast<float>(5 + (vertex + 2) % kElements))
                << points;
        }
}

// Programs are written for patches of any size. The payload brings a few inputs; many are fetched, and lie
// behind longer headers where vertices have distances to planes.
TEST(OpenGLHull, TheLastControlPointStandsForThoseThatAreMissing)
{
    // The patch has points 0 to 15, while the program is declared for 32 and names point 21. Reads
    // of it must give point 15.
    constexpr uint32_t kPoints = 16, kNamed = 21;
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t inputs : {1u, 10u})
            for (const bool hasDistances : {false, true}) {
                HullClient hull(family);
                hull.program->DeclareInputControlPointCount(32);
                hull.program->DeclareOutputControlPointCount(1);
                hull.program->DeclareTemporaryRegister(0);
                for (uint32_t reg = 0; reg < inputs; ++reg)
                    hull.program->DeclareInput(reg, hasDistances ? Usage::ClipDistance : Usage::None,
                                               Mask::XYZW);
                hull.program->DeclareOutput(0, Usage::None, 0, Mask::XYZW);
                hull.program->DeclareOutput(1, Usage::None, 0, Mask::XYZW);
                // Asks for the same point twice: once by a number that the compiler sees, and once
                // through a register.
                hull.Write("Move o0 = v0@[" + std::to_string(kNamed) +
                           "]\nMove r0.x = " + std::to_string(kNamed) + "\nMove o1 = v0@[r0.x]\nEndProgram");
                InputState state = {};
                state.controlPoints = kPoints;
                ASSERT_TRUE(hull.Compile(&state));
                // One input fits the payload even for 16 points, while ten must be fetched through
                // handles. The headers differ only with distances, which move the attributes by
                // one more pair of rows.
                EXPECT_EQ(hull.output->core->fetchesInputs, inputs != 1);
                EXPECT_EQ(hull.output->core->headerPairs, hasDistances ? 2 : 1);
                const Rows patch = hull.Run(MakePoints(kPoints, inputs));
                // Point 15, register 0 gives 1501 to 1504.
                EXPECT_EQ(RowAt(patch, 2), Numbers(kPoints - 1, 0));
                if (hull.output->core->fetchesInputs) {
                    EXPECT_EQ(RowAt(patch, 3), Numbers(kPoints - 1, 0));
                }

                DomainClient domain(family);
                // The hull leaves one control point, so the domain's point 21 becomes point 0. Its
                // output 0 already holds the values of the hull's last input point, and these have
                // to arrive in the position.
                domain.program->DeclareInputControlPointCount(1);
                domain.program->DeclareInput(0, Usage::None, Mask::XYZW);
                domain.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
                domain.Write("Move o0 = v0@[" + std::to_string(kNamed) + "]\nEndProgram");
                ASSERT_TRUE(domain.Compile());
                EXPECT_EQ(RowAt(RunDomain(*domain.output->core, family, patch, std::vector<Vec4>(8))[0], 1),
                          Numbers(kPoints - 1, 0));
            }
}

// What a thread writes may reach the others later than its signal, unless the thread has read it back.
TEST(OpenGLHull, ThreadsWaitForWhatOthersWriteForThePatch)
{
    for (const RenderCoreFamily family : kFamilies) {
        HullClient client(family);
        client.program->DeclareInputControlPointCount(1);
        // Many output points from a single input point. Point 0 writes and point 31 reads, which
        // puts the two into different threads even where a thread takes eight.
        client.program->DeclareOutputControlPointCount(32);
        client.program->DeclareOutputControlPointID();
        client.program->DeclarePatchConstant(0, Usage::None, Mask::XYZW);
        client.program->DeclarePatchConstant(1, Usage::None, Mask::XYZW);
        client.program->DeclareTemporaryRegister(0);
        client.Write(R"(
            If.Zero point0.x
                Move shared0 = 3.0
            EndIf
            Synchronise.group
            CompareInt.Equal r0.x = point0.x, 31
            If.NonZero r0.x
                Move shared1 = shared0
            EndIf
            EndProgram)");
        ASSERT_TRUE(client.Compile());
        // Constant 1 is in row 3. It gets the 3.0 only if the write to constant 0 has arrived by
        // the time point 31 has passed the barrier.
        EXPECT_EQ(RowAt(client.Run(MakePoints(1, 1)), 3), (Vec4{3, 3, 3, 3}));
    }
}

} // namespace
} // namespace OXA::TestTools
