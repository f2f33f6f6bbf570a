// Vertex shaders made at random: their kernels do what the programs say. A failure shows the smallest program
// that still fails, which then makes a good row of programs_test.cpp.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "semantic/forced_allocator.h"
#include "semantic/random_program.h"
#include "semantic/shader_program.h"
#include "shared/random_programs.h"
#include "shared/step_finder.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::Longs;
using TestTools::ProgramGenerator;
using TestTools::RegistersWithoutValue;
using TestTools::ShaderProgram;
using TestTools::StatementText;

// Builds programs from a seed, works out their results with an interpreter and compares these with
// what compiled kernels give on a number of targets. FaultOfKernels makes one program and has
// WithoutRounding take out inexact lines before the first compile, since their results would
// depend on the order of operations. One ShaderProgram then serves its targets until the first
// fault, when FaultOfSmallest drops statements for as long as the same sort of fault stays. Seed
// and stage travel together so that a shortened program still begins with the same register
// values.
struct Origin
{
    uint32_t seed;
    SHADER_TYPE stage;
};

// Values depend on the seed, the register and the number handed in, not on the statements, so
// taking a line away leaves the inputs of the others as they were. The lambda may hold origin by
// reference because the constructor calls it and doesn't keep it.
ShaderProgram Complete(const std::vector<StatementText>& statements, const Origin& origin)
{
    return ShaderProgram(
        ToText(statements),
        [&origin](const ILInterpreter::Register& reg, uint32_t value) {
            return TestTools::RandomValues(TestTools::kOperations[0], reg, {origin.seed, value});
        },
        origin.stage, RegistersWithoutValue::Of(origin.seed));
}

// Only arithmetic that is exact is the same in every order.
ShaderProgram WithoutRounding(std::vector<StatementText>& statements, const Origin& origin)
{
    ShaderProgram program = Complete(statements, origin);
    // Each round interprets again, as another line may now be the inexact one. The caller's
    // statements change too, so the search for the smallest program later starts from exact ones.
    while (program.inexactLine && RemoveLine(statements, *program.inexactLine))
        program = Complete(statements, origin);
    EXPECT_TRUE(program.IsSound()) << program.mistakes << ToText(statements);
    return program;
}

std::string FaultOfSmallest(std::vector<StatementText> statements, const Origin& origin,
                            const TestTools::CompileTarget& target)
{
    // Without its functions a program does not compile, which is another fault.
    const auto isWrong = [](const std::string& fault) {
        // ExpectKernel and ExpectPixels put these words into their messages about wrong values, so
        // a change to those messages has to keep them.
        return fault.find("instead of") != std::string::npos;
    };
    std::string fault = Complete(statements, origin).Fault(target);
    Shrink(statements, [&] {
        const ShaderProgram smaller = Complete(statements, origin);
        // A shortened program that isn't sound has no expected values to go by, so it counts as
        // one without a fault.
        const std::string found = smaller.IsSound() ? smaller.Fault(target) : "";
        const bool isSame = !found.empty() && isWrong(found) == isWrong(fault);
        // The text has to belong to the last program that was accepted. Its sort stays that of the
        // first fault, because only a match replaces it.
        fault = isSame ? found : fault;
        return isSame;
    });
    // The last program that Shrink tried may have been one without the fault, so the smallest is
    // made again from the statements that are left.
    const ShaderProgram smallest = Complete(statements, origin);
    return fault + TestTools::StepsToBlame([&] { return smallest.Fault(target).empty(); });
}

// Several tests fill this by position, such as {true, SHADER_TYPE::Pixel}, so a new field belongs
// at the end. Names in braces have to follow the same order.
struct Contents
{
    bool hasFewRegisters = false;
    SHADER_TYPE stage = SHADER_TYPE::Vertex;
    bool samples = false;
    bool hasHalves = false;
    Longs longs = Longs::None;
    bool hasAnyDevice = false;
    bool jumps = false;
    // With 0 the limits of the hardware stay as they are.
    uint32_t reach = 0; // of branches, as if they were of another sort
    bool isCrowded = false;
};

std::string FaultOfKernels(uint32_t seed, const Contents& contents)
{
    ProgramGenerator generator(seed, contents.hasHalves, contents.longs);
    generator.KeepValues();
    if (!contents.hasFewRegisters) // where there is no memory for them
        generator.HaveMany();
    const bool isPixel = contents.stage == SHADER_TYPE::Pixel;
    // The first that applies wins: a program with jumps is neither crowded nor sampling, whatever
    // the other fields say.
    std::vector<StatementText> statements = contents.jumps       ? generator.JumpingProgram()
                                            : contents.isCrowded ? generator.CrowdedProgram()
                                            : contents.samples   ? generator.SamplingProgram(isPixel)
                                            : isPixel            ? generator.PixelProgram()
                                                                 : generator.Program();
    const Origin origin{seed, contents.stage};
    const ShaderProgram program = WithoutRounding(statements, origin);
    uint32_t device = 0;
    const auto targets = TestTools::TargetsOf(contents.stage);
    for (uint32_t i = 0; i < targets.size(); ++i) {
        TestTools::CompileTarget target = targets[i];
        if (TestTools::IsLeftOut(i, static_cast<uint32_t>(targets.size()), seed))
            continue;
        // Vertices with 0 channels are compiled for whole vectors, see FaultOfVertices. Pixels
        // count as scalar whatever their target says.
        const bool isScalar = isPixel || target.channels != 0,
                   isLate = target.family >= RenderCoreFamily::FamC;
        // Longs::Sums is tried on each scalar target, Longs::All only on those of late families.
        if (contents.longs != Longs::None && !(isScalar && (isLate || contents.longs == Longs::Sums)))
            continue;
        if (contents.jumps && !(isScalar && isLate))
            continue;
        target.hasFewRegisters = contents.hasFewRegisters;
        target.reach = contents.reach;
        // The interpreter isn't told the size, so the expected values hold for all three. Seed 7
        // takes the second one, as 7 % 3 is 1.
        target.arraySize = std::array{TestTools::kArraySize, TestTools::kTooLargeForRegisters,
                                      TestTools::kPartlyInRegisters}[seed % 3];
        target.lacksObjects = seed % 4 == 1;
        // Counting starts at 1 because variant 0 means the plain platform of a family. The third
        // target tested with seed 2 gets 2 * 32 + 3 = 67, and with up to 32 targets no two seeds
        // share a variant.
        if (contents.hasAnyDevice)
            target.variant = seed * 32 + ++device;
        if (!program.Fault(target).empty())
            return FaultOfSmallest(statements, origin, target);
    }
    return "";
}

void ExpectSoundPrograms(uint32_t programs, const Contents& contents)
{
    TestTools::ExpectNoFaults(programs, [&](uint32_t seed) { return FaultOfKernels(seed, contents); });
}

TEST(RandomPrograms, ComputeWhatTheySay) { ExpectSoundPrograms(200, {}); }

// Most of their values go through memory.
TEST(RandomPrograms, ComputeWhatTheySayInFewRegisters) { ExpectSoundPrograms(80, {.hasFewRegisters = true}); }

TEST(RandomPrograms, ComputeWhatTheySayFromTextures)
{
    for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        for (const bool hasFewRegisters : {false, true})
            ExpectSoundPrograms(40, {hasFewRegisters, stage, true});
}

void ExpectSoundHalves(SHADER_TYPE stage)
{
    for (const bool hasFewRegisters : {false, true})
        for (const bool samples : {false, true})
            ExpectSoundPrograms(50, {hasFewRegisters, stage, samples, true});
}

TEST(RandomPrograms, ComputeWhatTheySayInHalves) { ExpectSoundHalves(SHADER_TYPE::Vertex); }
TEST(RandomPrograms, ComputeWhatTheySayInHalvesForPixels) { ExpectSoundHalves(SHADER_TYPE::Pixel); }

TEST(RandomPrograms, ComputeWhatTheySayForPixels) { ExpectSoundPrograms(200, {.stage = SHADER_TYPE::Pixel}); }

TEST(RandomPrograms, ComputeWhatTheySayForPixelsInFewRegisters)
{
    ExpectSoundPrograms(80, {true, SHADER_TYPE::Pixel});
}

TEST(RandomPrograms, ComputeWhatTheySayWithLongIntegers)
{
    for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        for (const bool hasFewRegisters : {false, true})
            for (const Longs longs : {Longs::Sums, Longs::All})
                ExpectSoundPrograms(30, {hasFewRegisters, stage, false, false, longs});
}

TEST(RandomPrograms, ComputeWhatTheySayWithJumps)
{
    // The stage stays at its default, Vertex, because jumps are not for pixels.
    for (const bool hasFewRegisters : {false, true})
        for (const bool hasAnyDevice : {false, true})
            ExpectSoundPrograms(
                40, {.hasFewRegisters = hasFewRegisters, .hasAnyDevice = hasAnyDevice, .jumps = true});
}

// Where most variables are the same on nearly all of the ways that meet.
TEST(RandomPrograms, ComputeWhatTheySayWithManyWaysThatMeet)
{
    for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        for (const bool hasFewRegisters : {false, true})
            ExpectSoundPrograms(3, {.hasFewRegisters = hasFewRegisters, .stage = stage, .isCrowded = true});
}

// Whose blocks and loops may be longer than branches reach. Code with calls has to find its functions.
TEST(RandomPrograms, ComputeWhatTheySayWithShortBranches)
{
    for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        for (const uint32_t reach : {240, 400})
            ExpectSoundPrograms(20, {.stage = stage, .reach = reach});
}

// Products and their revisions differ in what their instructions can do.
std::string FaultOnAnyProduct(uint32_t seed)
{
    // Two seeds in a row share a kind, whose digits choose the contents below. What depends on the
    // seed itself, such as jumps, reach and crowding, can differ between the two.
    const uint32_t kind = seed / 2;
    // Even kinds are vertices, so jumps never meet pixels. Seed 17 is of kind 8 and 17 % 7 is 3:
    // it jumps.
    const bool jumps = kind % 2 == 0 && seed % 7 == 3; // which no client has for pixels
    // From the lowest digit up, kind holds the stage, the few registers, four cases of contents
    // and three of long integers, which repeat after 2 * 2 * 4 * 3 = 48 kinds. Of the four cases,
    // the first samples, the second does neither, and the last two have halves.
    const Contents contents = {.hasFewRegisters = kind / 2 % 2 != 0,
                               .stage = kind % 2 ? SHADER_TYPE::Pixel : SHADER_TYPE::Vertex,
                               .samples = kind / 4 % 4 == 0,
                               .hasHalves = kind / 4 % 4 > 1,
                               .longs = static_cast<Longs>(kind / 16 % 3),
                               .hasAnyDevice = true,
                               .jumps = jumps,
                               // Chips with jumps to labels reach anywhere: such code can't be taken apart.
                               .reach = !jumps && seed % 11 == 5 ? 300u : 0u,
                               .isCrowded = seed % 32 == 9};
    return FaultOfKernels(seed, contents);
}

TEST(RandomPrograms, ComputeWhatTheySayOnEveryProduct) { TestTools::ExpectNoFaults(64, FaultOnAnyProduct); }

// Whoever gives them their registers.
class AllocatedRandomPrograms : public testing::TestWithParam<TestTools::Allocator>
{
};
// Test names come from the printed allocators, so each has to print as a different name of
// letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, AllocatedRandomPrograms, testing::ValuesIn(TestTools::kAllocators),
                         testing::PrintToStringParamName());

TEST_P(AllocatedRandomPrograms, ComputeWhatTheySay)
{
    // It needs a name to live until the end of the test; a temporary would be gone before the
    // first compile.
    const TestTools::ForcedAllocator forced(GetParam());
    for (const SHADER_TYPE stage : {SHADER_TYPE::Vertex, SHADER_TYPE::Pixel})
        for (const bool hasFewRegisters : {false, true})
            for (const bool samples : {false, true})
                ExpectSoundPrograms(20, {hasFewRegisters, stage, samples});
    forced.ExpectPlaces();
}

TEST_P(AllocatedRandomPrograms, ComputeWhatTheySayOnEveryProduct)
{
    // The seeds below become odd ones: 10 gives 21, which is of kind 10, so 48 in a row go through
    // all 48 kinds. Even ones would never give a crowded program, since that takes a remainder of
    // 9 from 32.
    const TestTools::ForcedAllocator forced(GetParam());
    // One program of each kind, which are two in a row.
    TestTools::ExpectNoFaults(48, [](uint32_t seed) { return FaultOnAnyProduct(2 * seed + 1); });
}

} // namespace
} // namespace OXA
