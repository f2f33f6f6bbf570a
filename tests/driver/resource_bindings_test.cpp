/*
 * Checks how registers of a program turn into places in a binding table: how long the table gets,
 * and which place a register has. The fixture gives a vertex shader a layout with separate ranges
 * for UAVs, constant buffers and resources, and tests then declare what the program uses. The last
 * test replaces that layout with binding records, where a register is looked up by range instead.
 */
#include "driver/resource_bindings.h"
#include "shared/vertex_compile.h"

namespace OXA {
namespace {

class Bindings : public testing::Test
{
protected:
    Bindings()
    {
        bindings.hasLayout = true;
        bindings.layout.firstConstantBuffer = 8;
        bindings.layout.lastConstantBuffer = 70;
        bindings.layout.immediateConstantSlot = 40;
        bindings.layout.interfaceCallSlot = 50;
        bindings.layout.firstResource = 100;
        bindings.layout.lastResource = 227;
        bindings.layout.firstUAV = 2;
        bindings.layout.lastUAV = 7;
        shader = CVertexShader::Create(nullptr, bindings, SHADER_VERSION_TYPE::V4);
    }
    // Entries count up to the last one in use. Groups has a bit for every 32 of them, so a last
    // entry at 48 reaches bit 1.
    void ExpectUse(uint32_t entries, uint32_t groups)
    {
        const SBindingTableUse use = MeasureBindingTable(*shader);
        EXPECT_EQ(use.entries, entries);
        EXPECT_EQ(use.groups, groups);
    }

    SShaderInputDescriptor bindings;
    RefPtr<CVertexShader> shader;
};

TEST_F(Bindings, TableEndsBehindWhatTheProgramUses)
{
    SShaderILState& program = *shader->program;
    ExpectUse(0, 0);
    program.DeclareUAV(3, {});
    // UAV 3 lies at 2 + 3 = 5, which makes six entries.
    ExpectUse(6, 0b1);
    program.DeclareConstantBuffer(1);
    ExpectUse(10, 0b1);
    const uint32_t constant = 0;
    EXPECT_TRUE(Ok(program.AppendImmediateConstants(1, &constant)));
    // The slot counts from the first constant buffer: 8 + 40 = 48, hence 49 entries.
    ExpectUse(49, 0b11);
    program.use.indexesConstantBuffers = true;
    // An index may reach the whole range, up to 70, whatever is declared.
    ExpectUse(71, 0b111);
    program.DeclareResource(0, {});
    ExpectUse(101, 0b1111);
    program.use.indexesResources = true;
    ExpectUse(228, 0b11111111);

    // The declarations remain, but without a layout they have no places.
    shader->bindings = {};
    ExpectUse(0, 0);
}

TEST_F(Bindings, FindWhatTheClientLaidOut)
{
    const CShaderResourceBindings resources(*shader);
    const auto found = resources.Find(ILRegister::Resource, 4, 0);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->index, 104u);
    // 227 - 104, the distance to the end of the range.
    EXPECT_EQ(found->further, 123u) << "an index at run time must stay in the range";
    EXPECT_EQ(resources.Find(ILRegister::UAV, 1, 0)->index, 3u);
    EXPECT_FALSE(resources.Find(ILRegister::Resource, 200, 0)) << "behind the end of every table";
    EXPECT_FALSE(resources.Find(ILRegister::Pointer, 0, 0)) << "never in a table";
}

// Pipelines that describe their own bindings name a place in a range.
TEST_F(Bindings, FindDescriptorsInThePayload)
{
    shader = CVertexShader::Create(nullptr, bindings, SHADER_VERSION_TYPE::V5);
    shader->bindings = {.input = MakeRef<CCompilerInput>()};
    CCompilerInput& input = *shader->bindings.input;
    ASSERT_TRUE(Ok(input.resources.PushBack({SBindingRecord::Kind::TableRange, 10, 1, 20, 60})));
    ASSERT_TRUE(Ok(input.resources.PushBack({SBindingRecord::Kind::RootDescriptor, 5, 0, 0, 0})));
    const SRegisterRange table = {10, 29, 1};
    const SRegisterRange root = {5, 5, 0};
    shader->program->DeclareResource(0, {}, &table);
    shader->program->DeclareResource(1, {}, &root);

    const CShaderResourceBindings resources(*shader);
    // Register 12 is the third of a range that starts at register 10 and place 60, so it lies at
    // 62.
    EXPECT_EQ(resources.Find(ILRegister::Resource, 0, 12)->index, 62u);
    // The range has 20 registers and ends at 29.
    EXPECT_FALSE(resources.Find(ILRegister::Resource, 0, 30));
    EXPECT_EQ(resources.Find(ILRegister::Resource, 1, 5)->index, ResourceBinding::kInPayload);
    EXPECT_FALSE(resources.Find(ILRegister::Resource, 2, 0));
}

} // namespace
} // namespace OXA
