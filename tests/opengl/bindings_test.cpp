// Random shaders of OpenGL that find their resources in any slots, by number or by an index.
#include "frontend/compute_client.h"
#include "frontend/geometry_client.h"
#include "frontend/pixel_client.h"
#include "frontend/tessellation_clients.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <optional>
#include <sstream>

namespace OXA::TestTools {
namespace {

using Dwords = std::array<uint32_t, 4>;
using Mask = SHADER_MASK;

constexpr uint32_t kRows = 8, kViews = 8, kValues = 64;
// Four integers in a texel. Of the wide ones, the hardware reads halves: a texel becomes two.
constexpr auto kSignedBytes = static_cast<SURFACE_FORMAT>(97),
               kWideIntegers = static_cast<SURFACE_FORMAT>(11);
// In the binding table.
constexpr uint32_t kFirstTexture = 32, kFirstBuffer = 16;
constexpr uint32_t kOwnBuffer = 14; // of the program's own constants

// Leaves a sum of all that it read in r2.
class Program : Draws
{
public:
    Program(uint32_t seed, RenderCoreFamily family, bool hasViews)
        : Draws(seed), family_(family), mostSamplers_(family == RenderCoreFamily::FamA || Below(2) ? 16 : 32),
          textures_{Below(32), Below(32)}, samplers_{Below(mostSamplers_), Below(mostSamplers_)},
          buffers_{Below(14), Below(14)}, views_{Below(kViews), Below(kViews)}
    {
        while (values_[1] == values_[0] || values_[2] == values_[0] || values_[2] == values_[1])
            values_ = {Below(kValues), Below(kValues), Below(kValues)};
        for (const uint32_t texture : textures_)
            state.textureSwizzles[texture] = static_cast<uint16_t>(Below(1 << 13));
        text << "Move r0 = c" << values_[0] << "\nMove r2 = 0\n";
        for (uint32_t i = 0; i < 5; ++i) {
            reads_.push_back(Read(hasViews));
            text << "AddInt r2 = r2, r2\nExclusiveOr r2 = r2, r1\n";
        }
    }

    std::ostringstream text;
    // Threads of the first generation change the channels of textures.
    SCompilerInputStateOpenGL state;

    void Declare(CShaderIfc& program, uint32_t firstView, std::map<unsigned, Texture>& textures,
                 std::map<unsigned, Surface>& surfaces, std::map<uint32_t, std::vector<Vec4>>& buffers) const
    {
        for (const uint32_t i : {0, 1, 2})
            program.DeclareTemporaryRegister(i);
        for (const uint32_t value : values_)
            program.DeclareConstantRegister(value);
        for (const uint32_t texture : textures_) {
            program.DeclareResource(texture, SHADER_RESOURCE_TYPE::Texture2D,
                                    SHADER_RESOURCE_RETURN_TYPE::Float);
            textures[kFirstTexture + texture] = {};
        }
        for (const uint32_t sampler : samplers_)
            program.DeclareSampler(sampler, {});
        std::vector<uint32_t> own;
        for (uint32_t row = 0; row < kRows; ++row)
            std::ranges::copy(RowOf(kOwnBuffer, row), std::back_inserter(own));
        program.DeclareImmConstantBuffer(static_cast<uint32_t>(own.size()), own.data());
        for (const uint32_t buffer : {buffers_[0], buffers_[1], kOwnBuffer}) {
            if (buffer != kOwnBuffer)
                program.DeclareConstantBuffer(buffer);
            std::vector<uint32_t> dwords;
            buffers[buffer].clear();
            for (uint32_t row = 0; row < kRows + 1; ++row) { // messages read two at once
                buffers[buffer].push_back(std::bit_cast<Vec4>(RowOf(buffer, row)));
                std::ranges::copy(RowOf(buffer, row), std::back_inserter(dwords));
            }
            surfaces[kFirstBuffer + buffer] = Surface::Buffer(dwords);
        }
        for (const uint32_t view : views_) {
            if (IsPicture(view))
                program.DeclareUAVTyped(view, SHADER_RESOURCE_TYPE::Buffer,
                                        IsWide(view) ? kWideIntegers : kSignedBytes, {},
                                        SHADER_RESOURCE_RETURN_TYPE::SignedInteger, false);
            else
                program.DeclareUAVRaw(view, false);
            const Dwords dwords = InView(view);
            surfaces[firstView + view] = Surface::Buffer({dwords.begin(), dwords.end()});
        }
    }
    // Where the hardware can't read a format, the record tells where it looks for the same texels in another.
    void BindPictures(const SCompilerOutputCommon& record, uint32_t firstView,
                      std::map<unsigned, Surface>& surfaces) const
    {
        for (const uint32_t view : views_) {
            if (!IsPicture(view))
                continue;
            const bool isReplaced = view < record.uavSubstituteCount && record.uavSubstitutes[view].isValid;
            const Dwords texel = InPicture(view);
            const bool isApart = isReplaced && record.uavSubstitutes[view].isWide;
            Surface picture = Surface::Typed({1u + isApart});
            picture.bytes = isApart
                                ? Surface::Buffer({texel[0], 0, texel[1], 0, texel[2], 0, texel[3], 0}).bytes
                                : Surface::Buffer({texel.begin(), texel.end()}).bytes;
            surfaces.erase(firstView + view);
            surfaces[firstView + (isReplaced ? record.uavSubstitutes[view].binding : view)] = picture;
        }
    }
    std::map<uint32_t, Vec4> Constants() const
    {
        const Dwords indices = {textures_[chosenTexture_] - std::min(textures_[0], textures_[1]),
                                samplers_[chosenSampler_] - std::min(samplers_[0], samplers_[1]), chosenRow_,
                                views_[chosenView_] - std::min(views_[0], views_[1])};
        return {{values_[0], std::bit_cast<Vec4>(indices)},
                {values_[1], Vec4{0.25f, 0.5f, 0, 0}},
                {values_[2], std::bit_cast<Vec4>(RowOf(values_[2], 0))}};
    }
    Dwords Result(const SCompilerOutputCommon& record) const
    {
        Dwords result{};
        for (const auto& read : reads_) {
            const Dwords values = read(record.hasIndexedHighSamplers);
            for (uint32_t c = 0; c < 4; ++c)
                result[c] = 2 * result[c] ^ values[c];
        }
        return result;
    }

private:
    // Samplers may lie as far apart as two do.
    using Value = std::function<Dwords(bool areApart)>;

    static Dwords RowOf(uint32_t buffer, uint32_t row)
    {
        const uint32_t first = 0x3F800000 + 0x10000 * buffer + 0x100 * row;
        return {first, first + 1, first + 2, first + 3};
    }
    bool IsPicture(uint32_t view) const { return pictures_ >> view & 1; }
    bool IsWide(uint32_t view) const { return IsPicture(view) && (wide_ >> view & 1); }
    static Dwords InPicture(uint32_t view) { return {view + 1, view + 2, view + 3, view + 4}; }
    static Dwords InView(uint32_t view) { return {1000 + view, 2000 + view, 3000 + view, 4000 + view}; }

    // An index tells two of them apart.
    static std::string Chosen(char name, const uint32_t (&slots)[2], char component)
    {
        return name + std::string("0[r0.") + component + "+" + std::to_string(std::min(slots[0], slots[1])) +
               "]";
    }

    Value Read(bool hasViews)
    {
        const uint32_t kind = Below(hasViews ? 6 : 5), row = Below(kRows), number = Below(3),
                       buffer = number < 2 ? buffers_[number] : kOwnBuffer;
        if (Below(8) == 0) {
            text << "Move r1 = c" << values_[2] << "\n";
            return [value = values_[2]](bool) { return RowOf(value, 0); };
        }
        if (kind == 5) {
            // An array of views has one kind of them.
            const bool isChosen = IsPicture(views_[0]) == IsPicture(views_[1]) &&
                                  IsWide(views_[0]) == IsWide(views_[1]) && Below(2) == 0;
            const uint32_t view = views_[isChosen ? chosenView_ : Below(2)];
            text << (IsPicture(view) ? "LoadUavTyped" : "LoadRaw") << " r1 = 0, u"
                 << (isChosen ? std::to_string(std::min(views_[0], views_[1])) + "[r0.w]"
                              : std::to_string(view))
                 << "\n";
            return
                [=, isPicture = IsPicture(view)](bool) { return isPicture ? InPicture(view) : InView(view); };
        }
        if (kind >= 3) {
            text << "Move r1 = cb" << buffer << "[" << (kind == 3 ? std::to_string(row) : "r0.z") << "]\n";
            return [=, chosen = chosenRow_](bool) { return RowOf(buffer, kind == 3 ? row : chosen); };
        }
        const bool choosesTexture = kind == 1, choosesSampler = kind == 2;
        const uint32_t texture = textures_[choosesTexture ? chosenTexture_ : Below(2)],
                       sampler = samplers_[choosesSampler ? chosenSampler_ : Below(2)];
        text << "SampleLevel.2D r1 = c" << values_[1] << ", "
             << (choosesTexture ? Chosen('t', textures_, 'x') : "t" + std::to_string(texture)) << ", "
             << (choosesSampler ? Chosen('s', samplers_, 'y') : "s" + std::to_string(sampler)) << ", 0\n";
        return [=, this](bool areApart) {
            SampleRequest request{SampleOperation::Sample, SampleLevel::Given, kFirstTexture + texture,
                                  sampler << areApart};
            request.Set(SampleParameter::U, 0.25f).Set(SampleParameter::V, 0.5f);
            return Swizzled(request.Components(), state.textureSwizzles[texture]);
        };
    }
    Dwords Swizzled(const Dwords& texel, uint32_t swizzle) const
    {
        constexpr uint32_t kIsOn = 1 << 12, kZero = 4;
        if (family_ != RenderCoreFamily::FamA || !(swizzle & kIsOn))
            return texel;
        Dwords result;
        for (uint32_t c = 0; c < 4; ++c) {
            const uint32_t select = swizzle >> 3 * c & 7;
            result[c] = select < kZero ? texel[select] : std::bit_cast<uint32_t>(select == 5 ? 1.0f : 0.0f);
        }
        return result;
    }

    const RenderCoreFamily family_;
    const uint32_t mostSamplers_; // threads of the first generation name sixteen
    const uint32_t textures_[2], samplers_[2], buffers_[2], views_[2];
    std::array<uint32_t, 3> values_ = {}; // constants: indices, a place in a texture, and another one
    const uint32_t pictures_ = Below(256), wide_ = Below(256); // a bit for each view
    const uint32_t chosenTexture_ = Below(2), chosenSampler_ = Below(2), chosenRow_ = Below(kRows),
                   chosenView_ = Below(2);
    std::vector<Value> reads_;
};

template <class Client>
bool CompileFor(const Program& program, Client& client, OPTIMIZER_LEVEL level)
{
    typename Client::InputState state = {};
    state.common = program.state;
    return client.Compile(&state, level);
}

std::string FaultOfPixels(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    Program program(seed, family, true);
    program.text << "Move o0 = r2\n";
    PixelClient client(family);
    client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, Mask::XYZW);
    program.Declare(*client.program, PixelClient::kFirstUAV, client.units.textures, client.units.surfaces,
                    client.buffers);
    client.constants = program.Constants();
    client.units.samplerStates = kSamplerStates;
    client.Write(program.text.str());
    if (!CompileFor(program, client, level))
        return "doesn't compile\n" + program.text.str();
    program.BindPictures(client.output->core->common, PixelClient::kFirstUAV, client.units.surfaces);
    for (uint32_t kernel = 0; kernel < 3; ++kernel)
        if (client.HasKernel(kernel))
            for (const PixelWrite& write : client.Run(kernel))
                if (write.color != program.Result(client.output->core->common))
                    return "another colour\n" + program.text.str();
    return "";
}

std::string FaultOfVertices(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    Program program(seed, family, family != RenderCoreFamily::FamA);
    program.text << "Move o0 = r2\nEmitVertex\nEndProgram\n";
    GeometryClient client(family);
    client.program->DeclareInput(0, SHADER_USAGE::Position, Mask::XYZW);
    client.program->DeclareOutput(0, SHADER_USAGE::Position, 0, Mask::XYZW);
    client.Declare(GSHADER_INPUT_PRIMITIVE_TYPE::Point, PRIMITIVE_TOPOLOGY_TYPE::PointList, 1);
    program.Declare(*client.program, 0, client.textures, client.surfaces, client.buffers);
    client.constants = program.Constants();
    client.Write(program.text.str());
    if (!CompileFor(program, client, level))
        return "doesn't compile\n" + program.text.str();
    program.BindPictures(client.output->core->common, 0, client.surfaces);
    for (const Emitted& vertices : client.Run())
        if (std::bit_cast<Dwords>(vertices.at(0).outputs.at(0)) !=
            program.Result(client.output->core->common))
            return "another vertex\n" + program.text.str();
    return "";
}

std::string FaultOfGroup(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    const uint32_t lanes = 8u << seed % 4;
    Program program(seed, family, true);
    program.text << "ShiftLeft r1.x = v0.x, 4\nStoreRaw u20 = r1.x, r2\nEndProgram\n";
    ComputeClient client(family, {lanes, 1, 1});
    client.DeclareInput(0, SHADER_USAGE::ThreadIDInGroup);
    client.program->DeclareUAVRaw(20, false);
    std::map<uint32_t, std::vector<Vec4>> buffers; // which lie in the table, too
    program.Declare(*client.program, ComputeClient::kFirstUAV, client.units.textures, client.units.surfaces,
                    buffers);
    client.constants = program.Constants();
    client.units.samplerStates = kSamplerStates;
    client.mayCopyUndefined = true; // beside the element that tells which texture is chosen
    client.Write(program.text.str());
    if (!CompileFor(program, client, level))
        return "doesn't compile\n" + program.text.str();
    program.BindPictures(client.output->core->common, ComputeClient::kFirstUAV, client.units.surfaces);
    client.Buffer(20) = Surface::Zeros(size_t{16} * lanes);
    client.Run({1, 1, 1});
    const Dwords expected = program.Result(client.output->core->common);
    for (uint32_t i = 0; i < 4 * lanes; ++i)
        if (client.Buffer(20).Dword(i) != expected[i % 4])
            return "another result\n" + program.text.str();
    return "";
}

// Of a patch. `run` starts the threads, and gives the rows of what they leave where the program's results
// are.
template <class Client, class Declare, class Run>
std::string FaultOfTessellation(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level,
                                const Declare& declare, const Run& run)
{
    Program program(seed, family, family != RenderCoreFamily::FamA);
    program.text << "Move o0 = r2\nEndProgram\n";
    // Buffers follow right behind: views that are bound twice have to find room in front of them.
    constexpr uint32_t kFirstView = 6;
    Client client(PlatformOf(family), PlainLayout([](SStageBindingLayout& stage) {
                      stage.firstUAV = kFirstView;
                      stage.lastUAV = kFirstBuffer - 1;
                  }));
    declare(*client.program);
    std::map<uint32_t, std::vector<Vec4>> buffers;
    SharedUnits units;
    units.samplerStates = kSamplerStates;
    program.Declare(*client.program, kFirstView, units.textures, units.surfaces, buffers);
    client.Write(program.text.str());
    if (!CompileFor(program, client, level))
        return "doesn't compile\n" + program.text.str();
    const SCompilerOutputCommon& record = client.output->core->common;
    for (const SUAVSubstitute& view : std::span(record.uavSubstitutes, record.uavSubstituteCount))
        if (view.isValid && kFirstView + view.binding >= kFirstBuffer)
            return "a view lies among the buffers\n" + program.text.str();
    program.BindPictures(record, kFirstView, units.surfaces);
    for (const StageRow& row :
         run(*client.output->core, units, ConstantRegistersOf(*client.output, program.Constants(), buffers)))
        if (row != program.Result(record))
            return "another result\n" + program.text.str();
    return "";
}

std::string FaultOfPatches(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    constexpr uint32_t kPoints = 3, kFirstRow = 2;
    return FaultOfTessellation<HullClient>(
        seed, family, level,
        [](CHullShaderIfc& program) {
            program.DeclareInputControlPointCount(kPoints);
            program.DeclareOutputControlPointCount(kPoints);
            program.DeclareOutputControlPointID();
            program.DeclareOutput(0, SHADER_USAGE::None, 0, Mask::XYZW);
        },
        [&](const auto& record, SharedUnits& units, const std::vector<Vec4>& constants) {
            const std::vector<std::vector<Vec4>> inputs(kPoints, {Vec4{}});
            const Rows patch =
                RunHull(record, family, {.inputs = inputs, .driverConstants = constants}, units)[0];
            Rows rows;
            for (uint32_t point = 0; point < kPoints; ++point)
                rows.push_back(patch.at(kFirstRow + 2 * point));
            return rows;
        });
}

std::string FaultOfPoints(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    constexpr uint32_t kHeaderRows = 2;
    return FaultOfTessellation<DomainClient>(
        seed, family, level,
        [](CDomainShaderIfc& program) {
            program.DeclareInputControlPointCount(1);
            program.DeclareOutput(0, SHADER_USAGE::Position, 0, Mask::XYZW);
        },
        [&](const auto& record, SharedUnits& units, const std::vector<Vec4>& constants) {
            Rows rows;
            for (const Rows& vertex :
                 RunDomain(record, family, Rows(16), std::vector<Vec4>(8), units, constants))
                rows.push_back(vertex.at(kHeaderRows));
            return rows;
        });
}

// Writes eight images, reads some and samples all textures, which lie right behind so many free registers.
// Tells which images need a second binding.
template <class Client, class Declare>
std::optional<uint32_t> FindReplacedImages(RenderCoreFamily family, uint32_t freeRegisters,
                                           const std::string& reads, const Declare& declare)
{
    constexpr uint32_t kImages = 8, kTextures = 16, kFirstImage = 64;
    const uint32_t firstTexture = kFirstImage + kImages + freeRegisters;
    Client client(PlatformOf(family), PlainLayout([&](SStageBindingLayout& stage) {
                      stage.firstUAV = kFirstImage;
                      stage.lastUAV = firstTexture - 1;
                      stage.firstResource = firstTexture;
                      stage.lastResource = firstTexture + kTextures - 1;
                  }));
    declare(*client.program);
    for (const uint32_t i : {0, 1})
        client.program->DeclareTemporaryRegister(i);
    std::string text = "Move r0 = 0\nMove r1 = 0\n";
    for (uint32_t i = 0; i < kImages; ++i) {
        client.program->DeclareUAVTyped(i, SHADER_RESOURCE_TYPE::Buffer, kSignedBytes, {},
                                        SHADER_RESOURCE_RETURN_TYPE::SignedInteger, false);
        text += "StoreUavTyped u" + std::to_string(i) + " = r0.x, r0\n";
    }
    for (uint32_t i = 0; i < kTextures; ++i)
        client.program->DeclareResource(i, SHADER_RESOURCE_TYPE::Texture2D,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
    client.Write(text + reads + "Move o0 = r1\nEndProgram\n");
    if (!client.Compile())
        return {};
    const SCompilerOutputCommon& record = client.output->core->common;
    uint32_t replaced = 0;
    for (uint32_t i = 0; i < record.uavSubstituteCount; ++i)
        if (const SUAVSubstitute& image = record.uavSubstitutes[i]; image.isValid) {
            replaced |= 1u << i;
            EXPECT_GE(image.binding, kImages);
            EXPECT_LT(image.binding, kImages + freeRegisters);
        }
    return replaced;
}

TEST(OpenGLBindings, OnlyImagesThatAreReadNeedTwoPlaces)
{
    struct Case
    {
        uint32_t freeRegisters;
        const char* reads;
        std::optional<uint32_t> replaced;
    };
    constexpr uint32_t kAll = 0xFF;
    for (const RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC})
        for (const Case& c : {Case{0, "", 0},
                              {1, "LoadUavTyped r1 = 0, u3\n", 1 << 3},
                              {0, "LoadUavTyped r1 = 0, u3\n", {}},
                              {3, "LoadUavTyped r1 = 0, u3\nLoadUavTyped r1 = r1.x, u5\n", 1 << 3 | 1 << 5},
                              {7, "LoadUavTyped r1 = 0, u0[r0.x]\n", {}},
                              {8, "LoadUavTyped r1 = 0, u0[r0.x]\n", kAll},
                              {8, "", kAll}}) { // drivers may expect it where there is room
            SCOPED_TRACE(testing::Message() << c.freeRegisters << " free, " << c.reads);
            EXPECT_EQ(FindReplacedImages<DomainClient>(family, c.freeRegisters, c.reads,
                                                       [](CDomainShaderIfc& program) {
                                                           program.DeclareInputControlPointCount(1);
                                                           program.DeclareOutput(0, SHADER_USAGE::Position, 0,
                                                                                 Mask::XYZW);
                                                       }),
                      c.replaced);
            EXPECT_EQ(FindReplacedImages<HullClient>(family, c.freeRegisters, c.reads,
                                                     [](CHullShaderIfc& program) {
                                                         program.DeclareInputControlPointCount(1);
                                                         program.DeclareOutputControlPointCount(1);
                                                         program.DeclareOutputControlPointID();
                                                         program.DeclareOutput(0, SHADER_USAGE::None, 0,
                                                                               Mask::XYZW);
                                                     }),
                      c.replaced);
        }
}

// The last of four textures is nobody's: two are planes of the first one.
TEST(OpenGLBindings, ImagesLeavePlanesOfVideoAlone)
{
    constexpr uint32_t kTexture = 65;
    OpenGLClient<PixelStage> client(PlatformOf(RenderCoreFamily::FamC),
                                    PlainLayout([](SStageBindingLayout& stage) {
                                        stage.firstUAV = stage.lastUAV = kTexture - 1;
                                        stage.firstResource = kTexture;
                                        stage.lastResource = kTexture + 3;
                                    }));
    client.program->DeclareTemporaryRegister(0);
    client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, Mask::XYZW);
    client.program->DeclareSampler(0, {});
    client.program->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
    client.program->DeclareUAVTyped(0, SHADER_RESOURCE_TYPE::Buffer, kSignedBytes, {},
                                    SHADER_RESOURCE_RETURN_TYPE::SignedInteger, false);
    client.Write("LoadUavTyped r0 = 0, u0\nSampleLevel.2D o0 = r0, t0, s0, 0\nEndProgram\n");
    SCompilerInputStatePixelShaderOpenGL state = {};
    state.videoPlanes[0] = 1;
    ASSERT_TRUE(client.Compile(&state, OPTIMIZER_LEVEL::Default, SIMD_LEVEL{}));
    ASSERT_EQ(client.output->core->common.uavSubstituteCount, 1u);
    EXPECT_EQ(client.output->core->common.uavSubstitutes[0].binding, 4u);
}

TEST(OpenGLBindings, PixelsFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfPixels); }
TEST(OpenGLBindings, PatchesFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfPatches); }
TEST(OpenGLBindings, PointsFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfPoints); }
TEST(OpenGLBindings, GroupsFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfGroup); }
TEST(OpenGLBindings, VerticesFindTheirResourcesInAnySlots) { ExpectNoFaultsOnFamilies(60, FaultOfVertices); }

} // namespace
} // namespace OXA::TestTools
