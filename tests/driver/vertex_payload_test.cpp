// Where the values of a vertex thread lie when it starts.
#include "driver/vertex_driver.h"
#include "ir/program/vec4_contexts.h"
#include "shared/ir_home.h"
#include "shared/vertex_compile.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using Client = COMPILER_CLIENT_TYPE;
using Usage = SHADER_USAGE;
using enum PayloadKind;

// Checks which registers the payload layout gives to the values that a vertex kernel reads, and
// which sizes the driver gets from it. A test declares inputs, outputs and constants on the
// shader, sets flags in the compile state and calls Lay. Lay declares one special register for
// each item, runs LayoutPayload with the driver as host and returns the registers in the order of
// the items. Shader, state, driver and context live as long as the test, so a second Lay also sees
// what was declared before the first.
class OpenDriver : public CVertexCompileDriver
{
public:
    using CVertexCompileDriver::CVertexCompileDriver;
    using CVertexCompileDriver::options_;
};

class VertexPayload : public testing::Test
{
protected:
    // Members are built before this body runs, so the home and the list exist when the context is
    // attached to them.
    VertexPayload() { context->Attach(home, declarations); }

    // Lays out the payload of a kernel that reads these values. Returns their registers.
    std::vector<uint32_t> Lay(const std::vector<SPayloadItem>& items, uint32_t inputRun = 0)
    {
        // Holds translated numbers at first. The last loop replaces them by payload registers in
        // place, so results keep the order of the items.
        std::vector<uint32_t> declared;
        for (const SPayloadItem& item : items) {
            ErrorCode status = ErrorCode::Success;
            declared.push_back(context->translated.Take());
            // Comparing addresses finds the last item: only that one gets the run, and a run of 0
            // counts as 1.
            context->DeclareSpecialRegister(status, item, declared.back(),
                                            &item == &items.back() && inputRun ? inputRun : 1);
        }
        CRegisterClasses classes;
        // Must follow the loop above, since Bound has to cover each number taken there.
        EXPECT_TRUE(Ok(classes.Initialize(context->translated.Bound())));
        context->host = driver.Get();
        EXPECT_EQ(context->LayoutPayload(&classes), ErrorCode::Success);
        for (uint32_t& reg : declared)
            reg = classes.NumberOf(reg);
        declarations.Clear();
        return declared;
    }

    TestTools::VertexCompile vertex{RenderCoreFamily::FamA};
    CVertexShader& shader = *vertex.shader;
    SVertexCompileState& state = vertex.state;
    // Built from references into vertex, which therefore has to be declared first.
    RefPtr<OpenDriver> driver = MakeRef<OpenDriver>(shader, state);
    TestTools::IRHome home;
    LinkedList<CIRInstruction> declarations;
    RefPtr<CVec4VertexTranslationContext> context = CVec4VertexTranslationContext::Create({});
};

TEST_F(VertexPayload, ArrivesInTheOrderOfTheHardware)
{
    state.fixesInputs = state.addsVertexId = state.transformsPosition = state.transformsForPlanes = true;
    state.writesExtraPosition = state.flipsExtraPosition = true;
    // Three planes need two registers, 2 and 3. The gaps between the bits take no room, so the
    // vertex ID follows in 4.
    state.clipPlanes = 0b10101;
    shader.DeclareInput(1, Usage::VertexID, SHADER_MASK::X);
    shader.DeclareInput(4, Usage::Position, SHADER_MASK::XYZW);
    // Constants lie in pairs: 0 with 1, 2 with 3, 6 with 7. Nobody declares 4 or 5, so that pair
    // gets no register and 6 comes right behind 3, in 13.
    for (uint32_t constant : {0, 3, 6})
        shader.program->constantRegisters->Declare(constant);
    EXPECT_THAT(Lay({{ThreadHeader},
                     {VertexFixUp},
                     {VertexClipPlanes, 0},
                     {VertexClipPlanes, 1},
                     {VertexId},
                     {VertexTransform, 0},
                     {VertexTransform, 1},
                     {VertexPlanePosition, 0},
                     {VertexPlanePosition, 1},
                     {VertexExtraPosition},
                     {VertexSecondExtraPosition},
                     {VertexConstants, 0}, // two share a register
                     {VertexConstants, 1},
                     {VertexConstants, 3},
                     {VertexConstants, 6},
                     {VertexInput, 1},
                     {VertexInput, 4}}),
                ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 11, 12, 13, 14, 15));
    EXPECT_EQ(driver->payloadStart, 1u);
    // Two inputs are a whole pair already, so the first free register follows the last input, 15.
    EXPECT_EQ(context->registers.base, 16u);
}

TEST_F(VertexPayload, HasWholePairsOfInputs)
{
    EXPECT_THAT(Lay({{ThreadHeader}}), ElementsAre(0));
    // Without any input a pair is still read: the header and two registers make 3. The read length
    // counts pairs.
    EXPECT_EQ(context->registers.base, 3u);
    EXPECT_EQ(driver->inputReadLength, 1u);
    for (uint32_t input : {0, 1, 2})
        shader.DeclareInput(input, Usage::None, SHADER_MASK::XYZW);
    EXPECT_THAT(Lay({{VertexInput, 2}}), ElementsAre(3));
    // Three inputs are rounded up to four: 1 + 4 = 5, read as two pairs.
    EXPECT_EQ(context->registers.base, 5u);
    EXPECT_EQ(driver->inputReadLength, 2u);

    // A vertex leaves where it came from, behind a header that may hold distances to planes.
    EXPECT_EQ(driver->entrySize, 2u);
    for (uint32_t output = 0; output < 5; ++output)
        shader.DeclareOutput(output, Usage::None, SHADER_MASK::XYZW);
    // The size depends on what is declared, not on what is read, so an empty list is enough to
    // compute it anew.
    Lay({});
    EXPECT_EQ(driver->entrySize, 4u);
    shader.program->hasClipOutputs = true;
    Lay({});
    EXPECT_EQ(driver->entrySize, 5u);
}

TEST_F(VertexPayload, LeavesOutInputsThatNobodyReads)
{
    for (uint32_t input : {0, 1, 2, 33})
        shader.DeclareInput(input, Usage::None, SHADER_MASK::XYZW);
    driver->options_[CompileOption::PruneInputs] = 1;
    // Inputs 0 and 2 get no register, so 1 and 33 move together and fill a single pair.
    EXPECT_THAT(Lay({{VertexInput, 1}, {VertexInput, 33}}), ElementsAre(1, 2));
    EXPECT_EQ(driver->inputReadLength, 1u);
    EXPECT_EQ(driver->findings.inputChannels[3], 0b010u);

    // A program that indexes its inputs reads all of them, one behind the other.
    EXPECT_THAT(Lay({{VertexInput, 0}}, 4), ElementsAre(1));
    EXPECT_EQ(driver->inputReadLength, 2u);
}

TEST_F(VertexPayload, ConstantsThatTheCompilerAskedForFollow)
{
    shader.program->constantRegisters->Declare(4);
    // The program itself doesn't declare constant 6. It still gets a register, behind the one that
    // holds 4.
    shader.program->promotedConstants = {.firstRegister = 6, .count = 1};
    EXPECT_THAT(Lay({{VertexConstants, 4}, {VertexConstants, 6}}), ElementsAre(1, 2));
}

TEST_F(VertexPayload, HasWholePairsOfConstantsWhereTheChipWantsThem)
{
    shader.compiler->flags.workarounds.Set(Workaround::EvenConstantRegisters);
    shader.DeclareInput(0, Usage::None, SHADER_MASK::XYZW);
    // No constants are an even number, so nothing is padded here.
    EXPECT_THAT(Lay({{VertexInput, 0}}), ElementsAre(1));
    shader.program->constantRegisters->Declare(4);
    // A single register of constants is filled up to two, which moves the input from 2 to 3.
    EXPECT_THAT(Lay({{VertexConstants, 4}, {VertexInput, 0}}), ElementsAre(1, 3));
    state.clipPlanes = 1; // which the client's driver fills, too
    // The plane and the constants make two registers together, so no padding is added and the
    // input stays in 3.
    EXPECT_THAT(Lay({{VertexClipPlanes}, {VertexConstants, 4}, {VertexInput, 0}}), ElementsAre(1, 2, 3));
}

} // namespace
} // namespace OXA
