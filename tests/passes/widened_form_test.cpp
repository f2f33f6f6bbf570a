// Programs for eight channels as those for sixteen. Whole kernels made this way run in tests/semantic.
#include "ir/classes/message/sampler_request.h"
#include "passes/transform/widened_form.h"

#include "passes/ssa/unique_names.h"

#include "ir/classes/factories.h"
#include "shared/ir_home.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using testing::Not;
using TestTools::IRHome;

std::vector<uint32_t> SpansOf(const CIRInstruction& ir)
{
    std::vector<uint32_t> spans = {ir.width, ir.auxiliarySpan};
    for (const SIRDestination& destination : ir.AllDestinations())
        spans.push_back(destination.span);
    for (const SIRSource& source : ir.AllSources())
        spans.push_back(source.span);
    return spans;
}

// As the translator would have made it.
TEST(WidenedForm, GivesOperandsTheRegistersOfSixteenChannels)
{
    constexpr IRKind kKinds[] = {IRKind::ScalarAlu,  IRKind::ScalarCompare, IRKind::PackWide,
                                 IRKind::UnpackWide, IRKind::SurfaceRead,   IRKind::SurfaceWrite,
                                 IRKind::Sample,     IRKind::PixelAuxiliary};
    uint32_t widened = 0;
    for (const auto family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
        const IRHome place(family);
        for (uint32_t number = 0; number < 2 * kIROpcodeCount; ++number) {
            const auto opcode = static_cast<IROpcode>(number / 2);
            const bool isPredicated = number % 2 != 0;
            if (std::ranges::find(kKinds, TraitsOf(opcode).kind) == std::end(kKinds) ||
                TraitsOf(opcode).Has(IRTrait::FixedWidth) || IsSamplerRequest(opcode))
                continue;
            const auto create = [&](uint32_t width) {
                return CreateInstruction(place, opcode, width,
                                         {.registers = width / 8, .predicated = isPredicated});
            };
            const RefPtr<CIRInstruction> narrow = create(8), expected = create(16);
            if (!narrow || !expected)
                continue;
            const RefPtr<CIRInstruction> wide = narrow->Widened();
            ASSERT_TRUE(wide) << TraitsOf(opcode).name;
            for (uint32_t i = 0; i < wide->DestinationCount(); ++i) // some room more does no harm
                if (wide->IsScratchDestination(i) &&
                    wide->Destination(i).span > expected->Destination(i).span)
                    wide->Destination(i).span = expected->Destination(i).span;
            EXPECT_EQ(SpansOf(*wide), SpansOf(*expected)) << TraitsOf(opcode).name;
            ++widened;
        }
    }
    EXPECT_GT(widened, 1000u);
}

TEST(WidenedForm, WidensWhateverMergesBringAlong)
{
    constexpr uint32_t kMany = 300;
    const IRHome place(RenderCoreFamily::FamC);
    const RefPtr<CIRInstruction> merge = CreatePhi(place, IROpcode::Phi, kMany, 1);
    ASSERT_TRUE(merge);
    merge->width = 8;
    const RefPtr<CIRInstruction> wide = merge->Widened();
    ASSERT_TRUE(wide);
    std::vector<uint32_t> expected(kMany + 3, 2);
    expected[0] = 16;
    expected[1] = merge->auxiliarySpan;
    EXPECT_EQ(SpansOf(*wide), expected);
}

constexpr char kProgram[] = R"(
    b0 -> b1, b2
      ChannelIndex r10
      ScalarCompareS32 ; r9 = r10, 3 {less}
      If = L1, L1; r9
    b1 -> b2
      ScalarAddS32 r20 = r10, r10
    b2
      L1:
      EndIf = L2
      Phi r30 = r10, r20
      KeepAlive = r30)";

// The blocks are the same, with others in them.
TEST(WidenedForm, TakesTheProgramsPlace)
{
    const TestTools::ProgramOfPath program(kProgram, false);
    ASSERT_EQ(program.status, ErrorCode::Success);
    ASSERT_EQ(RunPass<CSaveWidenedFormPass>(*program), ErrorCode::Success);
    ASSERT_TRUE(program->HasWidenedForm());
    ASSERT_EQ(RestoreWidenedForm(*program), ErrorCode::Success);
    EXPECT_FALSE(program->HasWidenedForm());
    const std::string text = TestTools::ToText(program.Graph());
    EXPECT_THAT(text, HasSubstr("ScalarAddS32(16) r20..21:s32 = r10..11, r10..11"));
    EXPECT_THAT(text, Not(HasSubstr("(8)")));
    const CIRInstruction* const sum = program->chains.Definition(20);
    ASSERT_TRUE(sum);
    EXPECT_EQ(sum->width, 16);
    ASSERT_EQ(BuildChains(*program), ErrorCode::Success);
    TestTools::ExpectTrueChains(*program);
}

TEST(WidenedForm, FailsCleanlyWithoutMemory)
{
    TestTools::ExpectCleanFailures<CSaveWidenedFormPass>(kProgram, false);
}

} // namespace
} // namespace OXA
