// What becomes a half is one from the start.
#include "ir/classes/message/render_target_write.h"
#include "ir/classes/message/sampling.h"
#include "passes/transform/use_halves.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string After(const std::string& readers, RenderCoreFamily family = RenderCoreFamily::FamD,
                  bool returnsIntegers = false)
{
    const TestTools::ProgramOfPath program(
        "ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n "
        "Sample r10..13 = r2, r2 \n RegisterSplit r20, r21, -, - = r10..13 \n "
        "ScalarMove r30:f32/word/half = r20 \n" +
            readers,
        false, family);
    for (CIRInstruction& ir : program.Graph().Blocks().First()->Instructions())
        if (ir.kind == IRKind::Sample)
            As<CIRSample>(ir).sampling.returnsIntegers = returnsIntegers;
    EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CUseHalvesPass>(*program)));
    TestTools::ExpectTrueChains(*program);
    return TestTools::ToText(program.Graph());
}

TEST(UseHalves, ReturnTexels)
{
    const char* halves = "ScalarMove r31:f32/word/half = r21 \n KeepAlive = r31/word/half \n "
                         "KeepAlive = r30/word/half";
    EXPECT_THAT(After(halves), HasSubstr("Sample(8) r10..13/word/half, r0..1 = r2, r2\n"
                                         "  RegisterSplit(8) r20:f32/word/half, r21:f32/word/half, -, - = "
                                         "r10..13/word/half\n"
                                         "  KeepAlive(8) = r21/word/half\n  KeepAlive(8) = r20/word/half"));
    EXPECT_THAT(After("ScalarMove r32:f32/word = r21 \n ScalarMove r31:f32/word/half = r32/word \n "
                      "KeepAlive = r31/word/half \n KeepAlive = r30/word/half"),
                HasSubstr("r10..13/word/half\n  KeepAlive(8) = r21/word/half\n"))
        << "in two moves";
    EXPECT_THAT(After(halves, RenderCoreFamily::FamC), Not(HasSubstr("Sample(8) r10..13/word")));
    EXPECT_THAT(After(halves, RenderCoreFamily::FamD, true), Not(HasSubstr("Sample(8) r10..13/word")))
        << "integers that hold the bits of floats";
    EXPECT_THAT(After("KeepAlive = r30/word/half \n KeepAlive = r21"),
                Not(HasSubstr("Sample(8) r10..13/word")))
        << "somebody wants all bits";
    EXPECT_THAT(After("KeepAlive = r30/word/half \n ScalarMove r31:f32/word/half.sat = r21 \n KeepAlive = "
                      "r31/word/half"),
                Not(HasSubstr("Sample(8) r10..13/word")));
}

// They are of the same kind as samples.
TEST(UseHalves, LeaveFiltersAlone)
{
    constexpr const char* kFilter = "FilterType1 r10..11, r0..3 = r2, r2, r2";
    const TestTools::ProgramOfPath program(
        "ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n " + std::string(kFilter) +
            "\n ScalarMove(16) r30:f32/word/half = r10..11 \n KeepAlive(16) = r30/word/half",
        false, RenderCoreFamily::FamD);
    ASSERT_TRUE(Ok(program.status) && Ok(RunPass<CUseHalvesPass>(*program)));
    EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr("ScalarMove(16) r30:f32/word/half = r10..11"));
}

TEST(UseHalves, WriteColors)
{
    const auto after = [](const char* alpha, RenderCoreFamily family = RenderCoreFamily::FamD,
                          bool needsAllBits = false) {
        const TestTools::ProgramOfPath program(std::string(R"(
            ChannelIndex r1
            ScalarU32ToF32 r2 = r1
            ScalarMove r3:f32/word/half = r2
            ScalarMove r4:f32 = r3/word/half
            RenderTargetWriteNarrow r50..53 = r4, -r4, r4, )") +
                                                   alpha,
                                               false, family);
        for (CIRInstruction& ir : program.Graph().Blocks().First()->Instructions())
            if (ir.kind == IRKind::RenderTargetWrite)
                As<CIRRenderTargetWrite>(ir).access.needsAllBits = needsAllBits;
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CUseHalvesPass>(*program)));
        TestTools::ExpectTrueChains(*program);
        return TestTools::ToText(program.Graph());
    };
    EXPECT_THAT(after("1.0"), HasSubstr("r3:f32/word/half = r2\n  RenderTargetWriteNarrow(8) r50..53 = "
                                        "r3/word/half, -r3/word/half, r3/word/half, 0x3f800000\n"));
    EXPECT_THAT(after("0.1"), HasSubstr("r4, -r4, r4, 0x3dcccccd")) << "not a constant that needs more";
    EXPECT_THAT(after("r2"), HasSubstr("r4, -r4, r4, r2"));
    EXPECT_THAT(after("1.0", RenderCoreFamily::FamC), HasSubstr("r4, -r4, r4, 0x3f800000"));
    EXPECT_THAT(after("1.0", RenderCoreFamily::FamD, true), HasSubstr("r4, -r4, r4, 0x3f800000"))
        << "the bits of a float for a target of integers";
}

// Once the positions are halves, each input takes a native instruction less.
TEST(UseHalves, InterpolateInputs)
{
    const auto after = [](uint32_t inputs, const SHardwareFlags& hardware = {}) {
        std::string text;
        for (uint32_t i = 0; i < inputs; ++i) {
            const std::string plane = "r" + std::to_string(20 + 2 * i), half = "r" + std::to_string(60 + i);
            text += "ScalarPlane(16) " + plane + ".." + std::to_string(21 + 2 * i) + ":f32 = r" +
                    std::to_string(10 + i % 5) + "[" + std::to_string(i / 5 * 4) +
                    "], r4..7 \n ScalarMove(16) " + half + ":f32/word/half = " + plane + ".." +
                    std::to_string(21 + 2 * i) + " \n KeepAlive(16) = " + half + "/word/half \n ";
        }
        const TestTools::ProgramOfPath program(text, false, RenderCoreFamily::FamD, nullptr, hardware);
        program->path.simdMode = 16;
        program->options[CompileOption::InterpolateInHalves] = 1;
        EXPECT_TRUE(Ok(program.status) && Ok(RunPass<CUseHalvesPass>(*program)));
        TestTools::ExpectTrueChains(*program);
        return TestTools::ToText(program.Graph());
    };
    const std::string halves = after(10);
    EXPECT_THAT(halves, HasSubstr("r4..7 {no-mask}\n  RegisterJoinConvert(16)"));
    EXPECT_THAT(halves, HasSubstr("[4]/word/half, "));
    EXPECT_THAT(halves, Not(HasSubstr("ScalarMove")));
    EXPECT_THAT(after(8), Not(HasSubstr("RegisterJoinConvert"))) << "too few of them";
    SHardwareFlags apart;
    apart.workarounds.Set(Workaround::NoRoundedHalvesAtSimd16);
    EXPECT_THAT(after(10, apart), Not(HasSubstr("RegisterJoinConvert")));
}

TEST(UseHalves, FailCleanlyWithoutMemory)
{
    TestTools::ExpectCleanFailuresOn<CUseHalvesPass>(
        RenderCoreFamily::FamD,
        "ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n Sample r10..13 = r2, r2 \n "
        "RegisterSplit r20, -, -, - = r10..13 \n ScalarMove r30:f32/word/half = r20 \n "
        "ScalarMove r4:f32 = r30/word/half \n RenderTargetWriteNarrow r50..53 = r4, r4, r4, r4",
        false);
}

} // namespace
} // namespace OXA
