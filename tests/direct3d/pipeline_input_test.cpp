// How a Direct3D 12 pipeline's description becomes the places of a stage's resources.
#include "frontend/d3d10/pipeline_input.h"

#include "device/compiler.h"
#include "shared/platform.h"
#include "support/binding_resolution.h"

#include <gtest/gtest.h>

#include <span>

namespace OXA::TestTools {
namespace {

using Parameter = SD3D12RootParameter;
using Range = SD3D12DescriptorRange;
using Kind = SPipelineBinding::Kind;

// Numbers of Direct3D 12's shader visibility, in which 0, the default of the helpers below, means
// all stages.
constexpr uint32_t kVertexOnly = 1;
constexpr uint32_t kPixelOnly = 5;

// The parameter only points to the ranges, so their array has to live until the last Describe that
// uses it.
Parameter Table(std::span<const Range> ranges, uint32_t visibility = 0)
{
    Parameter parameter = {.type = Parameter::Type::DescriptorTable, .table = {}, .visibility = visibility};
    parameter.table = {static_cast<uint32_t>(ranges.size()), ranges.data()};
    return parameter;
}
// The register is in space 0. constants is the number of dwords and matters for root constants;
// root descriptors leave it at 0.
Parameter Value(Parameter::Type type, uint32_t reg, uint32_t constants = 0, uint32_t visibility = 0)
{
    Parameter parameter = {.type = type, .table = {}, .visibility = visibility};
    parameter.value = {reg, 0, constants};
    return parameter;
}

// Holds all that a description points to, so that the pointers stay good during a test. Tests fill
// parameters and bindings, call Describe and look at input. What they set in signature or
// description stays for the next call unless they take it back.
struct PipelineInput : testing::Test
{
    RefPtr<CShaderCompiler> compiler = CShaderCompiler::Create(
        COMPILER_CLIENT_TYPE::Direct3D12, PlatformOf(RenderCoreFamily::FamC), _SOxaAdapterInfo{}, nullptr);
    std::vector<Parameter> parameters;
    std::vector<SPipelineBinding> bindings;
    SD3D12RootSignature signature = {};
    SPipelineLayoutDesc description = {};
    RefPtr<CCompilerInput> input;

    // Sets pointers and counts anew each time, since a test may have replaced or grown the
    // vectors. All binding tables of the description get the same bindings.
    ErrorCode Describe(SHADER_TYPE stage = SHADER_TYPE::Vertex)
    {
        signature.parameterCount = static_cast<uint32_t>(parameters.size());
        signature.parameters = parameters.data();
        description.rootSignature = &signature;
        for (auto& table : description.bindingTables)
            table = {static_cast<uint32_t>(bindings.size()), bindings.data()};
        return DescribePipelineStage(&description, stage, *compiler, input);
    }
};

TEST_F(PipelineInput, FindsWhatTheSignaturePromises)
{
    // A range gives its type, count, first register, space and offset in the table. These are t2
    // to t5, b0 of space 1, and t6 and t7.
    const Range ranges[] = {{D3D12RangeType::ShaderResources, 4, 2, 0, 0},
                            {D3D12RangeType::ConstantBuffers, 1, 0, 1, 4},
                            {D3D12RangeType::ShaderResources, 2, 6, 0, 5}};
    // An offset of all ones is Direct3D 12's way to append a range to the one before; here it is
    // the first and starts the table.
    const Range samplers[] = {{D3D12RangeType::Samplers, 2, 0, 0, 0xFFFFFFFF}};
    using enum Parameter::Type;
    parameters = {Table(ranges),
                  Table(samplers),
                  Table({}),
                  Table(samplers),
                  Value(Constants, 7, 3),
                  Value(Constants, 8, 6),
                  Value(Constants, 9, 1),
                  Value(ConstantBuffer, 5),
                  Value(UnorderedAccessView, 6),
                  Value(ShaderResource, 1, 0, kPixelOnly)};
    // A binding gives its kind, count, first register, space and first entry. The resources t0 to
    // t7 lie in entries 40 to 47, so t3 is found at 43.
    bindings = {{Kind::Base, 3, 0, 0, 9},
                {Kind::Base, 5, 0, 0, 11},
                {Kind::ShaderResources, 8, 0, 0, 40},
                {Kind::ConstantBuffers, 1, 0, 1, 60}};
    ASSERT_EQ(Describe(), ErrorCode::Success);

    // The second of the two Base bindings decides, with 5 render targets from entry 11 on.
    EXPECT_EQ(input->layout.firstRenderTarget, 11);
    EXPECT_EQ(input->renderTargets, 5);
    const SShaderInputDescriptor descriptor = {.input = input};
    // Both ranges lie in one binding of the driver, neither at its begin.
    for (const uint32_t reg : {3, 7}) {
        const SResourceBinding resource = ResolveBindingTableRange(descriptor, {ILRegister::Resource, reg});
        EXPECT_EQ(resource.kind, SResourceBinding::Kind::TableEntry);
        EXPECT_EQ(resource.first, 40 + reg);
    }
    // The pixel shader's doesn't count.
    EXPECT_EQ(input->resources.Size(), 2);

    // Tables without samplers have no number.
    ASSERT_EQ(input->samplers.Size(), 2);
    // The second table of samplers is the fourth parameter, yet its number is 1.
    EXPECT_EQ(input->samplers[1].table, 1);
    const SRootConstants* const last = input->FindRootConstants(9, 0);
    ASSERT_TRUE(last);
    // The constants before it take 3 + 6 = 9 dwords, so register 9 gets the second dword of the
    // second block of eight.
    EXPECT_EQ(last->block, 1);
    EXPECT_EQ(last->dword, 1);
    EXPECT_EQ(input->rootConstantBlocks, 2);
    // Root descriptors of all sorts are numbered together.
    EXPECT_EQ(input->constantBuffers.Back().count, 0);
    EXPECT_EQ(input->uavs.Back().count, 1);
}

// The binding table ends all the same.
TEST_F(PipelineInput, RangesMayHaveNoEnd)
{
    // Register 0 lies in entry 58, so kLast is the register in the very last entry of the binding
    // table.
    constexpr uint32_t kEndless = 0xFFFFFFFF, kEntry = 58, kLast = kBindingTableEnd - 1 - kEntry;
    const Range ranges[] = {{D3D12RangeType::ShaderResources, 1, 0, 0, 0},
                            {D3D12RangeType::ShaderResources, kEndless, 1, 0, 1}};
    parameters = {Table(ranges), Value(Parameter::Type::Constants, 7, 3)};
    bindings = {{Kind::ShaderResources, kEndless, 0, 0, kEntry}};
    ASSERT_EQ(Describe(), ErrorCode::Success);
    const SShaderInputDescriptor descriptor = {.input = input};
    EXPECT_EQ(ResolveBindingTableRange(descriptor, {ILRegister::Resource, kLast}).first,
              kBindingTableEnd - 1);
    EXPECT_FALSE(ResolveBindingTableRange(descriptor, {ILRegister::Resource, kLast + 1}));
    uint32_t last = 0;
    EXPECT_EQ(FindRangeEnd(*input, {ILRegister::Resource, 1}, last), ErrorCode::Success);
    EXPECT_EQ(last, kLast);
    // Root constants fill one register, so their range ends where it begins.
    EXPECT_EQ(FindRangeEnd(*input, {ILRegister::ConstantBuffer, 7}, last), ErrorCode::Success);
    EXPECT_EQ(last, 7);

    // So far away that their entries would begin again.
    const Range distant[] = {{D3D12RangeType::ShaderResources, 4, kEndless - 8, 0, 0}};
    parameters = {Table(distant)};
    ASSERT_EQ(Describe(), ErrorCode::Success);
    // In 32 bits, 58 + 0xFFFFFFF7 wraps around to 49, which looks like a proper entry but belongs
    // to another register.
    EXPECT_FALSE(ResolveBindingTableRange({.input = input}, {ILRegister::Resource, kEndless - 8}));
}

TEST_F(PipelineInput, StagesGetOnlyWhatIsMeantForThem)
{
    constexpr uint32_t kDenyPixel = 0x20;
    // One for all stages, one for the vertex shader and one for a stage that isn't asked for
    // below.
    parameters = {Value(Parameter::Type::ConstantBuffer, 0),
                  Value(Parameter::Type::ConstantBuffer, 1, 0, kVertexOnly),
                  Value(Parameter::Type::ConstantBuffer, 2, 0, 6)};
    signature.flags = kDenyPixel;
    ASSERT_EQ(Describe(SHADER_TYPE::Vertex), ErrorCode::Success);
    EXPECT_EQ(input->constantBuffers.Size(), 2);
    // The flag denies the pixel shader even what is visible to all stages.
    ASSERT_EQ(Describe(SHADER_TYPE::Pixel), ErrorCode::Success);
    EXPECT_EQ(input->constantBuffers.Size(), 0);
    ASSERT_EQ(Describe(SHADER_TYPE::Compute), ErrorCode::Success);
    EXPECT_EQ(input->constantBuffers.Size(), 1);
}

TEST_F(PipelineInput, RefusesWhatHasNoPlace)
{
    // Having no description is no failure, but it leaves no input either.
    EXPECT_EQ(DescribePipelineStage(nullptr, SHADER_TYPE::Vertex, *compiler, input), ErrorCode::Success);
    EXPECT_FALSE(input);

    const Range range[] = {{D3D12RangeType::ShaderResources, 4, 2, 0, 0}};
    parameters = {Table(range)};
    // The range needs t2 to t5, and a binding of 5 registers from t0 ends at t4.
    bindings = {{Kind::ShaderResources, 5, 0, 0, 40}}; // one register too few
    EXPECT_EQ(Describe(), ErrorCode::Failure);
    bindings = {{Kind::ShaderResources, 6, 0, 0, 40}};
    EXPECT_EQ(Describe(), ErrorCode::Success);
    bindings.push_back({Kind::Base, 1, 0, 1, 0}); // of another space
    EXPECT_EQ(Describe(), ErrorCode::Failure);
    bindings.pop_back();

    // Offsets are kept in units of 32: 64 becomes 2, while 48 is no multiple.
    description.computeOffsets[2] = 48;
    EXPECT_EQ(Describe(SHADER_TYPE::Compute), ErrorCode::Failure);
    description.computeOffsets[2] = 64;
    EXPECT_EQ(Describe(SHADER_TYPE::Compute), ErrorCode::Success);
    EXPECT_EQ(input->computeOffsets[2], 2);

    description.driverSurfaces[1] = 250;
    EXPECT_EQ(Describe(), ErrorCode::Failure);
    // Taken back so that the next failure can only come from the table.
    description.driverSurfaces[1] = 0;
    description.tables[0] = 6;
    EXPECT_EQ(Describe(), ErrorCode::Failure);
    // A failure also clears the input that an earlier success had left.
    EXPECT_FALSE(input);
}

} // namespace
} // namespace OXA::TestTools
