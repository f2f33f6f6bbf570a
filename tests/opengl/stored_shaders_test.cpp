// Shaders that the driver keeps as bytes, and has again.
#include "frontend/glcl/shader_handle.h"
#include "frontend/glcl/streams/bit_stream.h"
#include "frontend/stored_shader.h"
#include "frontend/vertex_client.h"
#include "shader/function_offsets.h"
#include "shared/allocation_failure.h"

#include <random>

namespace OXA {
namespace {

using Bytes = std::vector<uint8_t>;
using Mask = SHADER_MASK;
using Usage = SHADER_USAGE;

using Sink = TestTools::StreamSink;

// A code is the number plus one without its leading 1 bit. Before it stands how many bits that
// leaves, and before this as many zeros as the count has binary digits. 100 gives 101, or 1100101
// in binary; six bits, 100101, remain; six is 110; so the code is 000 110 100101.
TEST(BitStream, KeepsNumbersShort)
{
    // 0 leaves no bits at all and is a bare 1. The largest number plus one is 2^32, which doesn't
    // fit 32 bits: 32 zeros remain, behind 000000 100000.
    const struct
    {
        uint32_t number;
        const char* bits;
    } kCases[] = {
        {0, "1"},
        {1, "010"},
        {2, "011"},
        {3, "001000"},
        {6, "001011"},
        {7, "0011000"},
        {14, "0011111"},
        {15, "0001000000"},
        {100, "000110100101"},
        {~0u, "00000010000000000000000000000000000000000000"},
    };
    Sink sink;
    CBitStreamWriter writer(sink);
    std::string expected;
    for (const auto& c : kCases) {
        CBitFields(writer).Number(c.number);
        expected += c.bits;
    }
    EXPECT_TRUE(writer.Finish());
    std::string bits;
    for (const uint8_t byte : sink.bytes)
        for (uint32_t bit = 8; bit-- > 0;)
            bits += byte >> bit & 1 ? '1' : '0';
    // Finish fills the last byte with zeros, which belong to no number.
    expected.resize(bits.size(), '0');
    EXPECT_EQ(bits, expected);

    CBitStreamReader reader(sink.bytes);
    // CBitFields has the same calls for both directions: over a reader, Number returns what was
    // read, not its argument.
    for (const auto& c : kCases)
        EXPECT_EQ(CBitFields(reader).Number(0u), c.number);
    EXPECT_TRUE(reader.IsGood());
    EXPECT_EQ(reader.Consumed(), sink.bytes.size());
    // Only zeros of padding are left, and no code is without a 1.
    CBitFields(reader).Number(0u);
    EXPECT_FALSE(reader.IsGood()) << "there is no more";
}

// --- Shaders of each stage

using Stage = TestTools::StoredStage;
using TestTools::kStoredStages;

Bytes Store(void* shader, SHADER_TYPE stage)
{
    Sink sink;
    EXPECT_TRUE(WriteToStreamShaderOpenGL(shader, stage, sink));
    return sink.bytes;
}

// What comes back is stored as the same bytes.
void ExpectTheSame(const Stage& stage, const Bytes& bytes, void* compiler)
{
    void* again = nullptr;
    ASSERT_TRUE(stage.read(bytes.data(), static_cast<uint32_t>(bytes.size()), compiler, again));
    EXPECT_EQ(Store(again, stage.stage), bytes);
    for (const Stage& other : kStoredStages) {
        void* wrong = nullptr;
        // Compares addresses, so `stage` has to be a row of kStoredStages itself, not a copy.
        if (&other != &stage) {
            EXPECT_FALSE(other.read(bytes.data(), static_cast<uint32_t>(bytes.size()), compiler, wrong));
        }
    }
    stage.free(again);
}

// Mixes kinds of operands and blocks: swizzles, signs, immediates, constants, and a loop within a
// condition. Its registers must fit what Declare announces, such as cb2, t1, s0 and o1.xz.
constexpr const char* kProgram = R"(
    AddFloat r1.xy = v0.yxzw, -|c0.xxxx|
    MultiplyAddFloat.precise r2 = r1, (0.5, 1, -2, 0.3), cb2[5]
    If.NonZero r1.x
    CompareInt.Less r3.y = r2, 17
    Else
    Loop
    BreakConditional.Zero r3.y
    Move r4.w = r2.wwww
    EndLoop
    EndIf
    Sample r5 = r2, t1, s0
    Move o0 = r5
    Move o1.xz = r4)";

// Called for builders of each stage, so it may use only what they all have; the rest comes from
// the `declare` that Check is given.
template <class Builder>
void Declare(Builder& builder)
{
    builder.DeclareInput(0, Usage::Position, Mask::XYZW);
    builder.DeclareInput(3, Usage::Normal, Mask::X | Mask::Y);
    builder.DeclareIndexedInput(3, 3);
    builder.DeclareOutput(0, Usage::Color, 0, Mask::XYZW);
    builder.DeclareOutput(1, Usage::Color, 2, Mask::X | Mask::Z);
    builder.SetOutputInvariant(1);
    builder.DeclareInputSignature(4, Usage::Tangent, Mask::W);
    builder.DeclareTemporaryRegisters(6);
    // Leaves a gap after registers 0 to 5, which a count alone couldn't describe.
    builder.DeclareTemporaryRegister(9);
    builder.DeclareIndexedTemporaryArray(2, 9);
    builder.DeclareConstantRegister(0);
    builder.DeclareConstantBuffer(2);
    builder.DeclareResource(1, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
    builder.DeclareUAVRaw(1, true);
    builder.DeclareSampler(0, static_cast<SHADER_SAMPLER_TYPE>(4));
    builder.DeclareFunctionBody(7);
    // Both entries are body 7, one for each of the two methods that the interface below has.
    builder.DeclareFunctionTable(0, 2, std::array<uint32_t, 2>{7, 7}.data());
    builder.DeclareInterface(0, 1, 2, 1, std::array<uint32_t, 1>{0}.data());
    builder.DeclareFloatDenormMode(OXA_FLOAT_PRECISION::Double, OXA_FLOAT_DENORM_MODE::Keep);
    builder.SetNeedsPrecise(true);
}

// Sets single elements within arrays, and a number with only its highest bit, so that fields read
// in another order or with fewer bits than they were written don't give the same bytes again.
template <class State>
State MakeState()
{
    State state;
    state.common.textureSwizzles[3] = 1 << 12 | 3 << 9 | 1 << 3 | 2;
    state.common.wrapModes[1][30] = 3;
    state.common.borderValues[2][3] = 0x80000000;
    state.common.clientState = 99;
    state.common.switches[0] = 1;
    return state;
}

// Builds a shader of one stage, stores it, and lets ExpectTheSame read it back. The builder and
// the shader made from it are freed separately. Callers have to name Builder, as a lambda isn't a
// std::function from which it could be deduced.
template <class Builder, class State>
void Check(SHADER_TYPE stage, int (*create)(Builder*, const State*, void*, void*&), const State& state,
           const std::function<void(Builder&)>& declare)
{
    SCOPED_TRACE(static_cast<uint32_t>(stage));
    TestTools::VertexClient device(RenderCoreFamily::FamC);
    Builder* builder = nullptr;
    ASSERT_EQ(Builder::Create(SHADER_VERSION_TYPE::V4, builder), ErrorCode::Success);
    Declare(*builder);
    declare(*builder);
    ASSERT_EQ(TestTools::AddProgram(*builder, kProgram), ErrorCode::Success);
    void* shader = nullptr;
    ASSERT_TRUE(create(builder, &state, device.compiler, shader));
    // Finds the row by its stage, which has to be in the table, and keeps a reference to it for
    // the address comparison in ExpectTheSame.
    const Stage& row = kStoredStages[std::ranges::find(kStoredStages, stage, &Stage::stage) - kStoredStages];
    ExpectTheSame(row, Store(shader, stage), device.compiler);
    row.free(shader);
    s_shader* program = builder;
    FreeShaderOpenGL(program);
}

// Each block sets fields of its stage's state beyond the common ones, some at the last place of an
// array or with all bits set. The lambdas add declarations to those of Declare; the vertex shader
// needs none.
TEST(StoredShaders, ComeBackWhole)
{
    auto vertex = MakeState<SCompilerInputStateVertexShaderOpenGL>();
    vertex.convertsElement[2] = true;
    vertex.elementFormats[0] = VERTEX_ELEMENT_FORMAT::UnsignedXYZ;
    vertex.elementFormats[15] = VERTEX_ELEMENT_FORMAT::Unsigned;
    vertex.clipPlanes = 0xA5;
    Check<CVertexShaderIfc>(SHADER_TYPE::Vertex, CreateVertexShaderOpenGL, vertex, [](auto&) {});

    auto pixel = MakeState<SCompilerInputStatePixelShaderOpenGL>();
    pixel.videoStandards[4] = 2;
    pixel.appliesFog = true;
    pixel.fogMode = 3;
    pixel.carriedFogWords[7] = 8;
    pixel.videoPlanes[31] = 3;
    pixel.blendEquation = 15;
    pixel.runsPerSample = true;
    Check<CPixelShaderIfc>(SHADER_TYPE::Pixel, CreatePixelShaderOpenGL, pixel,
                           [](CPixelShaderIfc& program) { program.SetIsYPositionInverted(true); });

    auto compute = MakeState<SCompilerInputStateComputeShaderOpenGL>();
    compute.valueFamD = 0xFFFFFFFF;
    Check<CComputeShaderIfc>(SHADER_TYPE::Compute, CreateComputeShaderOpenGL, compute,
                             [](CComputeShaderIfc& program) {
                                 program.DeclareThreadGroupSize(8, 4, 1);
                                 program.DeclareTGSMRaw(0, 1024, 4);
                             });

    auto geometry = MakeState<SCompilerInputStateGeometryShaderOpenGL>();
    geometry.clipPlanes = 3;
    Check<CGeometryShaderIfc>(SHADER_TYPE::Geometry, CreateGeometryShaderOpenGL, geometry,
                              [](CGeometryShaderIfc& program) {
                                  program.DeclareMaxOutputVertexCount(100);
                                  program.DeclarePrimitiveID();
                              });

    auto hull = MakeState<SCompilerInputStateHullShaderOpenGL>();
    hull.options[3] = 1;
    hull.controlPoints = 5;
    Check<CHullShaderIfc>(SHADER_TYPE::Hull, CreateHullShaderOpenGL, hull, [](CHullShaderIfc& program) {
        program.DeclareInputControlPointCount(4);
        program.DeclarePatchConstant(2, Usage::None, Mask::XYZW);
    });

    auto domain = MakeState<SCompilerInputStateDomainShaderOpenGL>();
    domain.option = true;
    Check<CDomainShaderIfc>(SHADER_TYPE::Domain, CreateDomainShaderOpenGL, domain,
                            [](CDomainShaderIfc& program) { program.DeclareInputControlPointCount(4); });
}

class StoredVertexShader : public testing::Test
{
protected:
    StoredVertexShader()
    {
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        client.program->DeclareTemporaryRegisters(2);
        client.Write(
            "AddFloat r0 = v0, (1, 2, 3, 0.7) \n If.NonZero r0.x \n MultiplyFloat r0 = r0, v0.wzyx \n"
            "EndIf \n Move o0 = r0");
    }
    int Read(const Bytes& bytes, void*& shader) const
    {
        return CreateFromStreamVertexShaderOpenGL(bytes.data(), static_cast<uint32_t>(bytes.size()),
                                                  client.compiler, shader);
    }

    TestTools::VertexClient client{RenderCoreFamily::FamD};
};

TEST_F(StoredVertexShader, CompilesToTheSameKernel)
{
    const auto compile = [](void* shader) {
        SCompilerOutputVertexShaderOpenGL_FamD* output = nullptr;
        EXPECT_TRUE(CompileVertexShaderOpenGL(shader, OPTIMIZER_LEVEL::Default, nullptr, output));
        const auto* const kernel = static_cast<const uint8_t*>(output->core->kernel);
        // Copied, as the kernel is reached through the output that is deleted next.
        const Bytes code(kernel, kernel + output->core->kernelBytes);
        DeleteCompilerOutputVertexShaderOpenGL(output);
        return code;
    };
    // Of several usages, compiles take the last one.
    client.program->DeclareOutput(1, Usage::PointSize, 1, Mask::X);
    // Register 1 then has PointSize in X and this usage in Y, so the stored form has to keep which
    // of them came last.
    client.program->DeclareOutput(1, Usage::RenderTargetArrayIndex, 2, Mask::Y);
    client.Write("Move o1.xy = r0");
    void* again = nullptr;
    ASSERT_TRUE(Read(Store(client.shader, SHADER_TYPE::Vertex), again));
    EXPECT_EQ(compile(again), compile(client.shader));
    DeleteVertexShaderOpenGL(again);
}

TEST_F(StoredVertexShader, IsRefusedWhenDamaged)
{
    const Bytes bytes = Store(client.shader, SHADER_TYPE::Vertex);
    // Each cut, down to no bytes at all, has to be refused.
    for (size_t size = 0; size < bytes.size(); ++size) {
        void* shader = nullptr;
        EXPECT_FALSE(Read(Bytes(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(size)), shader))
            << size;
        Sink full(size);
        // A sink with room for `size` bytes has to make writing fail as well. Nothing is written
        // for size 0, and for one byte short either result passes.
        EXPECT_FALSE(size != 0 && WriteToStreamShaderOpenGL(client.shader, SHADER_TYPE::Vertex, full) &&
                     size + 1 < bytes.size());
    }
    // mt19937 gives the same numbers everywhere for the same seed, so a failure can be repeated.
    std::mt19937 random(1);
    for (uint32_t i = 0; i < 20'000; ++i) {
        Bytes damaged = bytes;
        for (uint32_t changes = random() % 4 + 1; changes != 0; --changes)
            damaged[random() % damaged.size()] ^= static_cast<uint8_t>(1u << random() % 8);
        void* shader = nullptr;
        // Up to four flipped bits may still leave bytes that can be read, so success is no fault
        // and the shader is freed. Either way the pointer has to end up null: a refused read must
        // leave it so, and the delete must reset it.
        if (Read(damaged, shader))
            DeleteVertexShaderOpenGL(shader);
        EXPECT_EQ(shader, nullptr);
    }
}

TEST_F(StoredVertexShader, NeedsMemory)
{
    const Bytes bytes = Store(client.shader, SHADER_TYPE::Vertex);
    const uint64_t failures = TestTools::ForEachAllocationFailure([&] {
        void* shader = nullptr;
        // The result is ignored: the read may fail, and the delete then has to cope with a null
        // pointer.
        Read(bytes, shader);
        DeleteVertexShaderOpenGL(shader);
    });
    // Shows that allocations did fail; a count of zero would mean that nothing was tested.
    EXPECT_GT(failures, 5u);
}

// The driver keeps the source of a shader that no stream can hold.
TEST_F(StoredVertexShader, IsNotStoredInPart)
{
    Sink sink;
    // Immediate constants make this shader one that can't be stored. The last two calls try
    // another stage and no shader at all.
    client.program->DeclareImmConstantBuffer(4, std::array<uint32_t, 4>{1, 2, 3, 4}.data());
    EXPECT_FALSE(WriteToStreamShaderOpenGL(client.shader, SHADER_TYPE::Vertex, sink));
    EXPECT_FALSE(WriteToStreamShaderOpenGL(client.shader, SHADER_TYPE::Pixel, sink));
    EXPECT_FALSE(WriteToStreamShaderOpenGL(nullptr, SHADER_TYPE::Vertex, sink));
}

TEST(KernelRecords, AreFreedApart)
{
    TestTools::VertexClient client(RenderCoreFamily::FamA);
    client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
    client.Write("Move o0 = 1.0");
    SCompilerOutputVertexShaderOpenGL_FamA* output = nullptr;
    ASSERT_TRUE(CompileVertexShaderOpenGL(client.shader, OPTIMIZER_LEVEL::Default, nullptr, output));
    // The core is freed on its own and its pointer reset in the output, so that deleting the
    // output afterwards doesn't free it again.
    DeleteVertexShaderOpenGL(output->core);
    EXPECT_EQ(output->core, nullptr);
    DeleteCompilerOutputVertexShaderOpenGL(output);
}

// --- Offsets of functions

// Stored offsets tell where the driver's buffer is written.
TEST(StoredFunctionOffsets, StayInTheCallBuffer)
{
    // Positions count words, in a buffer of 16384, and have to begin a row of four. 16380 is the
    // last that fits; 16384 is past the end, and 2 is within a row. 0xFFFFFFFC is a multiple of
    // four too, but adding a row to it wraps to 0 in 32 bits, so a check of the row's end alone
    // would let it pass.
    for (const uint32_t position : {0u, 4u, 16380u, 16384u, 2u, 1u << 28, 0xFFFFFFFCu}) {
        Sink sink;
        CBitStreamWriter stream(sink);
        CBitFields bits(stream);
        // The form; one table, its number; one body.
        for (const uint32_t number : {0u, 1u, 0u, 1u, 1u, 2u, 3u})
            bits.Number(number);
        bits.Flag(true); // an interface register with one method
        for (const uint32_t number : {0u, 1u, position})
            bits.Number(number);
        // The flag tells whether another interface register follows; this one ends the list.
        bits.Flag(false);
        stream.Finish();
        void* read = nullptr;
        uint32_t consumed = 0;
        EXPECT_EQ(ReadFromStreamVFuncOffsetsOpenGL(read, consumed, sink.bytes.data(),
                                                   static_cast<uint32_t>(sink.bytes.size())),
                  position % 4 == 0 && position < 16384)
            << position;
        DeleteVFuncOffsetsOpenGL(read);
    }
}

TEST(StoredFunctionOffsets, ComeBackWhole)
{
    const RefPtr<CVFuncOffsets> offsets = MakeRef<CVFuncOffsets>();
    // Not in ascending order, so a table has to be found by its number, not its place.
    for (const uint32_t table : {4u, 2u}) {
        SFunctionTableOffsets entry;
        entry.table = table;
        EXPECT_TRUE(Ok(entry.bodies.PushBack({{table, 1000, 0xFFFFFFFF}})));
        SFunctionTableOffsets::CallSite site;
        site.reg = 3;
        EXPECT_TRUE(Ok(site.positions.PushBack(16)) && Ok(entry.callSites.PushBack(std::move(site))));
        EXPECT_TRUE(Ok(offsets->tables.PushBack(std::move(entry))));
    }
    Sink sink, again, none;
    EXPECT_TRUE(WriteToStreamVFuncOffsetsOpenGL(offsets.Get(), sink));
    void* read = nullptr;
    uint32_t consumed = 0;
    ASSERT_TRUE(ReadFromStreamVFuncOffsetsOpenGL(read, consumed, sink.bytes.data(),
                                                 static_cast<uint32_t>(sink.bytes.size())));
    EXPECT_EQ(consumed, sink.bytes.size());
    EXPECT_TRUE(CalculateStreamSizeVFuncOffsetsOpenGL(read, again));
    EXPECT_EQ(again.bytes, sink.bytes);

    std::array<uint32_t, 20> buffer = {};
    // Register 3 is bound to table 2, so words 16 to 18 get its body: 2, 1000 and ~0. Table 4 has
    // a site at the same position but isn't bound, and the words at 15 and 19 stay zero.
    UpdateSubroutinesCallBuffer(read, buffer.data(), 4, std::array<uint32_t, 4>{9, 9, 9, 2}.data());
    EXPECT_THAT(std::vector(buffer.begin() + 15, buffer.end()), testing::ElementsAre(0, 2, 1000, ~0u, 0));
    UpdateSubroutinesCallBuffer(nullptr, buffer.data(), 4, buffer.data());

    EXPECT_TRUE(DeleteVFuncOffsetsOpenGL(read));
    // The first delete reset the pointer; the second finds nothing and says so.
    EXPECT_FALSE(DeleteVFuncOffsetsOpenGL(read));
    for (uint32_t size = 0; size < sink.bytes.size(); ++size)
        EXPECT_FALSE(ReadFromStreamVFuncOffsetsOpenGL(read, consumed, sink.bytes.data(), size));

    // Having no offsets is stored as the form 0 and a count of 0 tables, each a bare 1 bit. With
    // six zeros of padding that is 0xC0. Reading it succeeds and gives null.
    EXPECT_TRUE(WriteToStreamVFuncOffsetsOpenGL(nullptr, none));
    EXPECT_EQ(none.bytes, Bytes{0xC0});
    EXPECT_TRUE(ReadFromStreamVFuncOffsetsOpenGL(read, consumed, none.bytes.data(), 1));
    EXPECT_EQ(read, nullptr);
}

} // namespace
} // namespace OXA
