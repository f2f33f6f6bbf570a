// Geometry shaders reach textures and arrays whatever a thread works on: one primitive, two or eight.
#include "frontend/geometry_client.h"

namespace OXA::TestTools {
namespace {

using testing::ElementsAre;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

// Both tests run on each of these chips. FamA and FamB come twice, once with the revision that
// Chip has by default and once with revision 0.
constexpr GeometryClient::Chip kChips[] = {{RenderCoreFamily::FamA}, {RenderCoreFamily::FamA, 0},
                                           {RenderCoreFamily::FamB}, {RenderCoreFamily::FamB, 0},
                                           {RenderCoreFamily::FamC}, {RenderCoreFamily::FamD}};

TEST(OpenGLGeometry, SampleTextures)
{
    constexpr unsigned kTexture = 32; // in the binding table
    for (const GeometryClient::Chip& chip : kChips) {
        SCOPED_TRACE(testing::Message()
                     << "generation " << static_cast<int>(chip.family) << ", revision " << chip.revision);
        GeometryClient client(chip);
        client.program->DeclareInput(0, Usage::Position, Mask::X | Mask::Y);
        // The program reads this register as v1 and also as v0[1], register 0 plus 1, so both
        // spellings must find the same input.
        client.program->DeclareInput(1, Usage::None, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        client.program->DeclareOutput(2, Usage::TextureCoordinate, 0, Mask::XYZW);
        client.program->DeclarePrimitiveID(); // the first chips then have one primitive a thread
        client.program->DeclareTemporaryRegister(0);
        client.program->DeclareTemporaryRegister(1);
        client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
        client.program->DeclareSampler(1, {});
        client.Declare(GSHADER_INPUT_PRIMITIVE_TYPE::Triangle, PRIMITIVE_TOPOLOGY_TYPE::PointList, 1);
        // With r0 = (a, b, c, d), SampleLevel looks at (a, b) and hands its answer over in the
        // order y, x, z, w. SampleGradient looks at (-b, -a), with (a, b) as its steps along x and
        // (c, d) along y. The primitive's number goes on top of r1.x, and ResourceInfoFloat then
        // replaces r1.zw.
        client.Write(R"(
            Move r0 = v1@[1]
            SampleLevel o0 = r0, t0.yxzw, s1, v0[1]@[2].z
            SampleGradient r1 = -r0.yxzw, t0, s1, r0, r0.zwxy
            IntToFloat r0 = primitive0
            AddFloat r1.x = r1, r0
            ResourceInfoFloat r1.zw = 1, t0.xyyx
            Move o2 = r1
            EmitVertex
            EndProgram)");
        ASSERT_TRUE(client.Compile());
        // Level 1 of 64 by 32 is 32 by 16. Through t0.xyyx, z gets the height 16 and w the width
        // 32, the last two numbers expected of o2.
        client.textures[kTexture] = {.size = {64, 32, 1}, .levels = 2};
        const std::vector<Emitted> objects = client.Run();
        for (uint32_t object = 0; object < objects.size(); ++object) {
            const Vec4 place = client.Input(1, 1, object);
            const auto answer = [](const SampleRequest& request, uint32_t component) {
                return std::bit_cast<float>(request.Component(component));
            };
            using P = SampleParameter;
            SampleRequest level{SampleOperation::Sample, SampleLevel::Given, kTexture, 1};
            // Input takes register, vertex and object, so this level is z of register 1 at vertex
            // 2.
            level.Set(P::U, place[0]).Set(P::V, place[1]).Set(P::Level, client.Input(1, 2, object)[2]);
            SampleRequest gradient{SampleOperation::Sample, SampleLevel::Gradients, kTexture, 1};
            gradient.Set(P::U, -place[1]).Set(P::V, -place[0]);
            gradient.Set(P::DuDx, place[0]).Set(P::DvDx, place[1]);
            gradient.Set(P::DuDy, place[2]).Set(P::DvDy, place[3]);
            const auto primitive = static_cast<float>(GeometryThread::PrimitiveId(object));
            // A wrong count has to stop the test here, because the next check takes vertex 0.
            ASSERT_EQ(objects[object].size(), 1u);
            EXPECT_THAT(
                objects[object][0].outputs,
                ElementsAre(Vec4{answer(level, 1), answer(level, 0), answer(level, 2), answer(level, 3)},
                            Vec4{answer(gradient, 0) + primitive, answer(gradient, 1), 16, 32}))
                << "object " << object;
        }
    }
}

// Every component has an address of its own.
TEST(OpenGLGeometry, FindElementsByTheirBytes)
{
    for (const GeometryClient::Chip& chip : kChips) {
        SCOPED_TRACE(testing::Message()
                     << "generation " << static_cast<int>(chip.family) << ", revision " << chip.revision);
        GeometryClient client(chip);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        client.program->DeclareOutput(2, Usage::TextureCoordinate, 0, Mask::XYZW);
        client.program->DeclarePrimitiveID();
        for (uint32_t i = 0; i < 4; ++i)
            client.program->DeclareTemporaryRegister(i);
        // x0 is declared but not used: addresses into x1 count from its own start, whatever other
        // arrays there are.
        for (uint32_t array : {0, 1})
            client.program->DeclareIndexedTemporaryArray(array, 3);
        client.Declare(GSHADER_INPUT_PRIMITIVE_TYPE::Triangle, PRIMITIVE_TOPOLOGY_TYPE::PointList, 1);
        // An element has 16 bytes, so r1 covers x1[1], and r2 = (36, 4, 0, 40) means x1[2].y,
        // x1[0].y, x1[0].x and x1[2].z. Adding r0, a zero made from the primitive's number, keeps
        // the addresses from being plain constants in the text. The mask xw stores to 36 and 40
        // but not to 4 and 0.
        client.Write(R"(
            And r0 = primitive0, 0
            AddInt r1 = r0, (16, 20, 24, 28)
            AddInt r2 = r0, (36, 4, 0, 40)
            Move x1[0] = v0@[2]
            Move x1[1] = v0@[2]
            Move x1[2] = v0@[2]
            StoreIndexedTemporary x1 = r1, v0@[0]
            StoreIndexedTemporary x1.xw = r2, v0@[1]
            LoadIndexedTemporary o0 = r1.wzyx, x1
            LoadIndexedTemporary r3 = r2, x1
            Move o2 = r3
            EmitVertex
            EndProgram)");
        ASSERT_TRUE(client.Compile());
        const std::vector<Emitted> objects = client.Run();
        for (uint32_t object = 0; object < objects.size(); ++object) {
            const Vec4 a = client.Input(0, 0, object), b = client.Input(0, 1, object),
                       c = client.Input(0, 2, object);
            ASSERT_EQ(objects[object].size(), 1u);
            // o0 reads bytes 28, 24, 20 and 16, so the first store comes back reversed. o2 finds
            // b.x at 36 and b.w at 40, and between them what the moves from c left.
            EXPECT_THAT(objects[object][0].outputs,
                        ElementsAre(Vec4{a[3], a[2], a[1], a[0]}, Vec4{b[0], c[1], c[0], b[3]}))
                << "object " << object;
        }
    }
}

} // namespace
} // namespace OXA::TestTools
