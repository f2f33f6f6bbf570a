// The table of the example with a triangle: a driver that binds by it draws what the two programs say.
#include "../../examples/triangle.h"
#include "frontend/pixel_client.h"
#include "frontend/vertex_client.h"

namespace OXA::TestTools {
namespace {

using Kind = Triangle::Binding::Kind;

// Looks places up in the list that Triangle::ListBindings gives. PlaceOf goes from a register
// number to its place, to put data where the table wants it, and Read goes from the places back to
// numbers, for a client that knows only registers.
class Table
{
public:
    explicit Table(std::vector<Triangle::Binding> bindings) : bindings_(std::move(bindings)) {}

    // The first binding with this kind and number counts. Without one the test is marked as
    // failed, yet it goes on with place 0, so later failures may only follow from this one.
    uint32_t PlaceOf(Kind kind, uint32_t number) const
    {
        for (const Triangle::Binding& binding : bindings_)
            if (binding.kind == kind && binding.number == number)
                return binding.place;
        ADD_FAILURE() << "nothing is bound to " << number;
        return 0;
    }
    // What lies at the places of the table, by the numbers that it gives them.
    std::map<uint32_t, Vec4> Read(Kind kind, const std::vector<Vec4>& rows, uint32_t bytesOfPlace) const
    {
        std::map<uint32_t, Vec4> values;
        // A place times bytesOfPlace is an offset in bytes. Constants have places in bytes, so the
        // caller passes 1, and place 80 with four floats in a row is row 5. A place behind the
        // rows makes at() throw.
        for (const Triangle::Binding& binding : bindings_)
            if (binding.kind == kind)
                values[binding.number] = rows.at(binding.place * bytesOfPlace / sizeof(Vec4));
        return values;
    }

private:
    std::vector<Triangle::Binding> bindings_;
};

TEST(Triangle, IsDrawnByItsTable)
{
    for (const RenderCoreFamily family : kFamilies) {
        SCOPED_TRACE(static_cast<uint32_t>(family));
        PixelClient pixel(family);
        VertexClient vertex(family);
        ASSERT_TRUE(Ok(Triangle::Fill(*pixel.program)) && Ok(Triangle::Fill(*vertex.program)));
        PixelClient::InputState state;
        state.renderTargets = 1;
        ASSERT_TRUE(pixel.Compile(&state));
        // The vertex state is made from what the pixel program turned out to be, so the pixel
        // client has to compile first.
        const VertexClient::InputState vertexState = Triangle::StateFor(pixel.output->core->common);
        ASSERT_TRUE(vertex.Compile(&vertexState));
        const SBindingTableLayout& layout = static_cast<CShaderCompiler*>(pixel.compiler)->layout;
        const Table table(Triangle::ListBindings(*vertex.output, *pixel.output, layout));

        // The hardware brings rows in their order, and constants as they lie in memory.
        const std::map<uint32_t, Vec4> values = {{Triangle::kPosition, {1, 2, 3, 4}},
                                                 {Triangle::kPlace, {0.25f, 0.5f, 0, 0}},
                                                 {Triangle::kColor, {2, 3, 4, 5}}};
        std::vector<Vec4> fetched(3);
        for (const auto& [reg, value] : values)
            fetched.at(table.PlaceOf(Kind::VertexInput, reg)) = value;
        uint32_t row = 0;
        // Each declared register takes the next fetched row, so a wrong place in the table brings
        // a register the value of another. One value fills the whole register, which is why the
        // vertices agree below.
        Triangle::ForEachBit(vertex.output->core->common.declaredInputs,
                             [&](uint32_t reg, uint32_t) { vertex.inputs[reg].fill(fetched.at(row++)); });
        std::vector<Vec4> constants(vertex.output->constantRegisterBytes / sizeof(Vec4));
        constants.at(table.PlaceOf(Kind::VertexConstant, 0) / sizeof(Vec4)) = {2, 2, 2, 2};
        constants.at(table.PlaceOf(Kind::VertexConstant, 5) / sizeof(Vec4)) = {10, 20, 30, 40};
        vertex.constants = table.Read(Kind::VertexConstant, constants, 1);
        const Vertices vertices = vertex.Run();
        const std::vector<Vec4>& rows = vertices.registers[0];
        // Row 1 is the position times constant 0 plus constant 5: 1 * 2 + 10 = 12 in the first
        // channel, and 4 * 2 + 40 = 48 in the last.
        EXPECT_EQ(rows.at(1), (Vec4{12, 24, 36, 48}));

        // Attributes are the same all over a primitive whose vertices agree.
        for (const uint32_t reg : {Triangle::kPlace, Triangle::kColor}) {
            pixel.NoteAttribute(reg);
            const Vec4& value = rows.at(table.PlaceOf(Kind::Attribute, reg));
            EXPECT_EQ(value, values.at(reg));
            for (uint32_t channel = 0; channel < 4; ++channel)
                pixel.inputs[reg][channel] = {.x = 0, .y = 0, .constant = value[channel]};
        }
        pixel.constants[3] = {1, 2, 3, 4};
        // Starts from zeros, so that the comparison below also fails if anything but constant 3 is
        // filled.
        constants.assign(pixel.output->constantRegisterBytes / sizeof(Vec4), {});
        constants.at(table.PlaceOf(Kind::PixelConstant, 3) / sizeof(Vec4)) = pixel.constants[3];
        EXPECT_EQ(ConstantRegistersOf(*pixel.output, pixel.constants, {}), constants);

        SampleRequest texel{SampleOperation::Sample, SampleLevel::Implicit,
                            table.PlaceOf(Kind::Texture, Triangle::kTexture),
                            table.PlaceOf(Kind::Sampler, Triangle::kSampler)};
        texel.Set(SampleParameter::U, 0.25f).Set(SampleParameter::V, 0.5f);
        pixel.units.textures[texel.texture] = {};
        const std::vector<PixelWrite> writes = pixel.Run(0);
        // With no writes the loop below would check nothing and pass.
        EXPECT_FALSE(writes.empty());
        for (const PixelWrite& write : writes) {
            EXPECT_EQ(write.binding, table.PlaceOf(Kind::Target, 0));
            // Texel times color plus constant 3: the first channel is that of the texel times 2
            // plus 1.
            for (uint32_t channel = 0; channel < 4; ++channel)
                EXPECT_FLOAT_EQ(ColorOf(write.color)[channel],
                                std::bit_cast<float>(texel.Component(channel)) *
                                        values.at(Triangle::kColor)[channel] +
                                    pixel.constants[3][channel]);
        }
    }
}

} // namespace
} // namespace OXA::TestTools
