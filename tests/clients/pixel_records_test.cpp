// What records of pixel shaders tell the client's driver: it sets up the hardware by that alone, so that a
// kernel may run well in a test and not in an application.
#include "device/compiler.h"
#include "frontend/bytecode_program.h"
#include "frontend/direct3d9_client.h"
#include "frontend/pixel_client.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;
using Record = SCompilerOutputPixelShader_FamA;

constexpr uint32_t kConstant = 1 << 11, kLinear = 2 << 11, kCentroid = 3 << 11, kScreen = 4 << 11,
                   kScreenCentroid = 5 << 11; // interpolation
constexpr uint32_t kPrimitiveId = 7, kFrontFacing = 9, kSampleIndex = 10;
// The test puts this into the compiler's layout before it compiles, so the counter of view 1 gets
// entry 101, apart from the entries of the views themselves.
constexpr uint32_t kFirstCounter = 100; // in the binding table

struct Field
{
    const char* name;
    uint32_t Record::*value;
    // Tells the families whose records have the field filled in. For others the test expects 0,
    // whatever a case lists.
    bool (*isOf)(RenderCoreFamily) = [](RenderCoreFamily) { return true; };
};
constexpr auto isFamA = [](RenderCoreFamily family) { return family == RenderCoreFamily::FamA; };
constexpr auto isEarly = [](RenderCoreFamily family) { return family <= RenderCoreFamily::FamB; };
// __VA_OPT__ drops the comma when there is no second argument, so that the initializer of isOf
// applies.
#define FIELD(name, ...)                                                                                     \
    {                                                                                                        \
#name, &Record::name __VA_OPT__(, ) __VA_ARGS__                                                      \
    }
// The test goes through this table and not through the lists of the cases. A field that a case
// names but that is absent here would go unchecked.
constexpr Field kFields[] = {
    FIELD(attributes),
    FIELD(constantAttributes),
    FIELD(bindingTableEntries),
    FIELD(samplerGroups),
    FIELD(samplers),
    FIELD(needsDerivatives),
    FIELD(positionOffset, [](RenderCoreFamily family) { return !isEarly(family); }),
    FIELD(positionInterpolation),
    FIELD(bringsW),
    FIELD(bringsDepth),
    FIELD(bringsSampleInfo, isEarly),
    FIELD(mixesCentroidAndSample, isFamA),
    FIELD(runsPerSample),
    FIELD(earlyDepthStencil),
    FIELD(depthOutput),
    FIELD(writesCoverage),
    FIELD(discards),
    FIELD(accessesMemory),
    FIELD(renderTargets),
    FIELD(hasNoEffect),
    FIELD(readsPrimitiveId),
    FIELD(primitiveIdAttribute),
};
#undef FIELD

struct Case
{
    const char* what;
    // Adds declarations and instructions; the test appends the Ret.
    void (*write)(BytecodeProgram& program);
    std::vector<std::pair<uint32_t Record::*, uint32_t>> fields; // others are 0
};

void WriteColor(BytecodeProgram& program, const TokenList& color)
{
    // Declares the output and writes it at once, so a case has to declare its inputs before the
    // call.
    program.Add(Opcode::DclOutput, {Masked(Output, 0)}).Add(Opcode::Mov, {Masked(Output, 0), color});
}

const Case kCases[] = {
    {"nothing", [](BytecodeProgram&) {}, {{&Record::hasNoEffect, 1}}},
    // Registers without a meaning take their places.
    {"discards by input 2",
     [](BytecodeProgram& program) {
         // Registers 0 and 1 are not declared, yet they raise the number of attributes to 3 and
         // count as constant. Register 2 is linear, which leaves bit 2 clear.
         program.Add(Opcode::DclInputPs, {Masked(Input, 2)}, {kLinear});
         program.Add(Opcode::Discard, {Selected(Input, 2, 0)}, {1 << 18});
     },
     {{&Record::attributes, 3},
      {&Record::constantAttributes, 0b011},
      {&Record::discards, 1},
      {&Record::hasNoEffect, 1}}},
    {"targets, samplers, textures and views with holes",
     [](BytecodeProgram& program) {
         // The table reaches up to the last entry in use, so view 4 makes it kFirstView + 5 long.
         // Samplers and targets are masks in which the holes stay visible: 1 << 5 for sampler 5,
         // and 0b1001 for targets 0 and 3.
         program.Add(Opcode::DclSampler, {MakeOperand(Sampler, 0, {5})});
         program.Add(Opcode::DclResource, {MakeOperand(Resource, 0, {7})}, {3 << 11, {}, {0x5555}});
         program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {4})});
         program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kLinear});
         program.Add(Opcode::DclOutput, {Masked(Output, 0)}).Add(Opcode::DclOutput, {Masked(Output, 3)});
         program.Add(Opcode::Sample,
                     {Masked(Output, 0), Swizzled(Input, 0), Swizzled(Resource, 7), Swizzled(Sampler, 5)});
         program.Add(Opcode::Mov, {Masked(Output, 3), Swizzled(Input, 0)});
         program.Add(Opcode::StoreRaw, {Masked(UnorderedAccessView, 4, 1), Immediate(0), Swizzled(Input, 0)});
     },
     {{&Record::attributes, 1},
      {&Record::bindingTableEntries, kFirstView + 5},
      {&Record::samplerGroups, 1},
      {&Record::samplers, 1 << 5},
      {&Record::needsDerivatives, 1},
      {&Record::earlyDepthStencil, 1},
      {&Record::accessesMemory, 1},
      {&Record::renderTargets, 0b1001}}},
    {"counts in view 1",
     [](BytecodeProgram& program) {
         // The counter of view 1 is at 100 + 1, so the table needs 102 entries. Writing to memory
         // is an effect, which keeps hasNoEffect at 0 although there is no target.
         program.Add(Opcode::DclUavStructured, {MakeOperand(UnorderedAccessView, 0, {1})},
                     {1 << 23, {}, {4}});
         program.Add(Opcode::DclTemps, {}, {.words = {1}});
         program.Add(Opcode::ImmAtomicAlloc, {Masked(Temp, 0, 1), MakeOperand(UnorderedAccessView, 0, {1})});
     },
     {{&Record::bindingTableEntries, kFirstCounter + 2},
      {&Record::earlyDepthStencil, 1},
      {&Record::accessesMemory, 1}}},
    {"depth above the primitive's, and coverage",
     [](BytecodeProgram& program) {
         // Neither depth nor coverage counts as an effect, so hasNoEffect is 1 here. bringsDepth
         // is set although the program declares no input, because its depth is bound to that of
         // the primitive.
         for (const OperandType output : {OutputDepthGreaterEqual, OutputCoverageMask})
             program.Add(Opcode::DclOutput, {MakeOperand(output, kOneComponent)})
                 .Add(Opcode::Mov, {MakeOperand(output, kOneComponent), Immediate(1)});
     },
     {{&Record::bringsDepth, 1},
      {&Record::depthOutput, 2},
      {&Record::writesCoverage, 1},
      {&Record::hasNoEffect, 1}}},
    {"discards behind tests of depth that the program wants early",
     [](BytecodeProgram& program) {
         // With this flag earlyDepthStencil is 2. The case that discards by input 2 lacks it and
         // expects 0, while 1 belongs to the programs above that write to views.
         program.Add(Opcode::DclGlobalFlags, {}, {1 << 13});
         program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kConstant});
         program.Add(Opcode::Discard, {Selected(Input, 0, 0)}, {1 << 18});
     },
     {{&Record::attributes, 1},
      {&Record::constantAttributes, 1},
      {&Record::earlyDepthStencil, 2},
      {&Record::discards, 1},
      {&Record::hasNoEffect, 1}}},
    {"position, face and number of the primitive",
     [](BytecodeProgram& program) {
         // Three inputs, but two attributes: the position takes place 0, the number of the
         // primitive takes place 1, and the face needs none. Hence constantAttributes is 0b10 and
         // primitiveIdAttribute 1.
         program.Add(Opcode::DclInputPsSiv, {Masked(Input, 0, 3)}, {kScreen, {}, {kPosition}});
         program.Add(Opcode::DclInputPsSgv, {Masked(Input, 1, 1)}, {kConstant, {}, {kFrontFacing}});
         program.Add(Opcode::DclInputPsSgv, {Masked(Input, 2, 2)}, {kConstant, {}, {kPrimitiveId}});
         program.Add(Opcode::DclOutput, {Masked(Output, 0)});
         program.Add(Opcode::MovC, {Masked(Output, 0), Swizzled(Input, 1, 0), Swizzled(Input, 0, 0),
                                    Swizzled(Input, 2, SShaderSwizzle::YYYY)});
     },
     {{&Record::attributes, 2},
      {&Record::constantAttributes, 0b10},
      {&Record::bindingTableEntries, 1},
      {&Record::renderTargets, 1},
      {&Record::readsPrimitiveId, 1},
      {&Record::primitiveIdAttribute, 1}}},
    {"depth and w at the centroid",
     [](BytecodeProgram& program) {
         // Mask 12 declares z and w, so w and depth are brought and positionOffset stays 0. The
         // next case reads x with the same interpolation, and there it is the other way round.
         program.Add(Opcode::DclInputPsSiv, {Masked(Input, 0, 12)}, {kScreenCentroid, {}, {kPosition}});
         WriteColor(program, Swizzled(Input, 0, SShaderSwizzle::Of(2, 3, 2, 3)));
     },
     {{&Record::attributes, 1},
      {&Record::bindingTableEntries, 1},
      {&Record::positionInterpolation, 2},
      {&Record::bringsW, 1},
      {&Record::bringsDepth, 1},
      {&Record::renderTargets, 1}}},
    {"place at the centroid",
     [](BytecodeProgram& program) {
         program.Add(Opcode::DclInputPsSiv, {Masked(Input, 0, 3)}, {kScreenCentroid, {}, {kPosition}});
         WriteColor(program, Swizzled(Input, 0, 0));
     },
     {{&Record::attributes, 1},
      {&Record::bindingTableEntries, 1},
      {&Record::positionOffset, 2},
      {&Record::positionInterpolation, 2},
      {&Record::renderTargets, 1}}},
    // The centroid is none of the sample that the thread runs for.
    {"number of the sample beside a centroid",
     [](BytecodeProgram& program) {
         // The number of the sample takes no attribute, so the centroid input is the one that
         // counts. Two fields depend on the family: bringsSampleInfo is expected up to FamB, and
         // mixesCentroidAndSample on FamA alone.
         program.Add(Opcode::DclInputPsSgv, {Masked(Input, 0, 1)}, {kConstant, {}, {kSampleIndex}});
         program.Add(Opcode::DclInputPs, {Masked(Input, 1)}, {kCentroid});
         program.Add(Opcode::DclOutput, {Masked(Output, 0)});
         program.Add(Opcode::MovC, {Masked(Output, 0), Swizzled(Input, 0, 0), Swizzled(Input, 1),
                                    Immediate(std::array{1.0f, 2.0f, 3.0f, 4.0f})});
     },
     {{&Record::attributes, 1},
      {&Record::bindingTableEntries, 1},
      {&Record::bringsSampleInfo, 1},
      {&Record::mixesCentroidAndSample, 1},
      {&Record::runsPerSample, 1},
      {&Record::renderTargets, 1}}},
};

class PixelRecords : public testing::TestWithParam<RenderCoreFamily>
{
protected:
    bool ReadsFrontFacing(const Record& record) const
    {
        // The field belongs to the record of FamC, so the cast holds from that family on. Callers
        // check isTold first, and the short circuit skips this call for earlier families.
        return static_cast<const SCompilerOutputPixelShader_FamC&>(record).readsFrontFacing != 0;
    }
};

TEST_P(PixelRecords, TellWhatDirect3DNeeds)
{
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.what);
        Direct3DClient client(GetParam());
        client.compiler->layout.stages[static_cast<uint32_t>(SHADER_TYPE::Pixel)].firstSecondaryUAV =
            kFirstCounter;
        BytecodeProgram program(ProgramType::Pixel);
        c.write(program);
        program.Add(Opcode::Ret);
        SCompilerOutputCommon* output = nullptr;
        SPixelOutputExtension* extension = nullptr;
        ASSERT_TRUE(client.functions.compilePixelShader(client.compiler, program.Tokens(), nullptr, nullptr,
                                                        OPTIMIZER_LEVEL::Default, SIMD_LEVEL::Simd8Only,
                                                        nullptr, &output, &extension));
        const auto& record = *reinterpret_cast<const Record*>(output);
        for (const Field& field : kFields) {
            // Compares pointers to members, so a field is found by the member it stands for; its
            // name serves the messages of failures.
            const auto found =
                std::ranges::find(c.fields, field.value, [](const auto& f) { return f.first; });
            // Zero is expected where the case doesn't name the field and where the family doesn't
            // have it, so a field that is set without need fails as well.
            const uint32_t expected = found != c.fields.end() && field.isOf(GetParam()) ? found->second : 0;
            EXPECT_EQ(record.*field.value, expected) << field.name;
        }
        EXPECT_EQ(record.hasAttributes != 0, record.attributes != 0);
        // record refers to the memory of output, so the checks have to be over by now.
        client.functions.deletePixelOutput(&output, &extension);
    }
}

// These clients get no inputs that the program leaves alone, but what the hardware brings by itself counts.
TEST_P(PixelRecords, TellOfFacesWhereInputsAreLeftOut)
{
    const bool isTold = GetParam() >= RenderCoreFamily::FamC;
    PixelClient client(GetParam());
    client.DeclareInput(0, SHADER_USAGE::FrontFacing, SHADER_INTERPOLATION_MODE::Constant, SHADER_MASK::X);
    // Register 2 is declared but never read. Bits 0 and 1 alone are expected in declaredInputs
    // below, which shows that it was left out.
    for (const uint32_t reg : {1, 2})
        client.DeclareInput(reg, SHADER_USAGE::TextureCoordinate, SHADER_INTERPOLATION_MODE::Linear);
    client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
    client.Write("ConditionalMove.NonZero o0 = v0.x, v1, 0");
    ASSERT_TRUE(client.Compile());
    EXPECT_EQ(client.output->core->common.declaredInputs, 0b011u);
    EXPECT_EQ(client.output->core->common.secondInputChannels[0], 1u);
    EXPECT_TRUE(!isTold || ReadsFrontFacing(*client.output->core));

    // The same program for the other client, with v2 declared and not read. Its list of inputs has
    // the texture coordinate before the face, although vFace is declared first, and the third
    // entry stays 0 for lack of v2.
    Direct3D9Client direct3D(GetParam());
    ASSERT_TRUE(direct3D.Compile("ps_3_0; dcl vFace; dcl_texcoord0 v1; dcl_texcoord1 v2; "
                                 "cmp r0, vFace, v1, c0; mov oC0, r0"));
    EXPECT_TRUE(!isTold || ReadsFrontFacing(direct3D.PixelRecord()));
    constexpr uint32_t kTextureCoordinate = 12, kFace = 13; // as the runtime numbers usages
    EXPECT_EQ(direct3D.info->inputs[0].usage, kTextureCoordinate);
    EXPECT_EQ(direct3D.info->inputs[1].usage, kFace);
    EXPECT_EQ(direct3D.info->inputs[2].usage, 0u);
}

INSTANTIATE_TEST_SUITE_P(Generations, PixelRecords, testing::ValuesIn(kFamilies));

} // namespace
} // namespace OXA::TestTools
