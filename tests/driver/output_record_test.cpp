/*
 * Checks the part of the output record that stages share, along with the two steps that feed it:
 * choosing substitutes for UAVs and collecting constants that are pushed into registers. Tests
 * declare things on a shader's program, fill a record from it and compare fields, often by byte
 * offset, because that layout is what a driver reads. Substitutes are found by a separate call,
 * FindUavSubstitutes, which has to run again after declarations, uses or the layout change and
 * before a record is filled. A record shows the shader as it was when filled, so tests build a
 * fresh one after each change.
 */
#include "driver/output_record.h"

#include "il/declarations_functions.h"
#include "shared/allocation_failure.h"
#include "shared/test_shader.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <vector>

namespace OXA {
namespace {

using namespace TestTools;
using testing::Each;
using testing::ElementsAre;

// Owns one filled record for as long as a test looks at it. Arrays that the fields point to go
// away with it, so pointers taken from fields must not outlive the object.
class OutputRecord
{
public:
    explicit OutputRecord(CShader& shader, const SCompileFindings& findings = {})
        : status(FillCommonOutput(shader, findings, fields))
    {
    }
    // A copy would hold the same pointers, and both destructors would release them.
    OutputRecord(const OutputRecord&) = delete;
    ~OutputRecord() { ReleaseCommonOutput(fields); }

    // Drivers see no more than bytes.
    uint32_t At(size_t offset) const
    {
        uint32_t value;
        // Copies bytes instead of casting the pointer, which would break the aliasing rules for
        // fields of other types. The offset must leave four bytes before the end of the record.
        std::memcpy(&value, reinterpret_cast<const char*>(&fields) + offset, sizeof(value));
        return value;
    }

    // Must stay ahead of status. Members are initialized in the order of their declaration, and
    // the call that yields status writes into this one; the other way round, the zeros would wipe
    // out what was just filled in.
    SCompilerOutputCommon fields = {};
    ErrorCode status;
};

TEST(OutputRecord, IsEmptyForAPlainProgram)
{
    const auto shader = TestShader::Create();
    const OutputRecord record(*shader);
    EXPECT_TRUE(Ok(record.status));
    // Walks the record in steps of four bytes, so a field that is set without cause shows up by
    // its offset. Two places are not zero when there is nothing to report: 0x1AC and 0x1C4.
    for (size_t offset = 0; offset < sizeof(record.fields); offset += sizeof(uint32_t))
        EXPECT_EQ(record.At(offset), offset == 0x1AC ? 0xFFFFFFFF : offset == 0x1C4 ? 255 : 0) << offset;
}

TEST(OutputRecord, ImmediateConstantsFillWholeRegisters)
{
    for (uint32_t count : {3u, 4u, 5u}) {
        const auto shader = TestShader::Create();
        const uint32_t values[] = {1, 2, 3, 4, 5};
        ASSERT_TRUE(Ok(shader->program->AppendImmediateConstants(count, values)));
        const OutputRecord record(*shader);
        // Sizes are in bytes and round up to registers of 16: 3 and 4 values take 16 bytes, 5
        // values take 32.
        ASSERT_EQ(record.At(0x08), count > 4 ? 32u : 16u);
        const auto* constants = static_cast<const uint32_t*>(record.fields.immediateConstants);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(constants) % 16, 0u);
        EXPECT_TRUE(std::equal(values, values + count, constants));
        // Whatever rounding added must be zero: one value for a count of 3, none for 4 and three
        // for 5.
        EXPECT_THAT(std::vector(constants + count, constants + record.At(0x08) / 4), Each(0u));
    }
}

TEST(OutputRecord, TellsWhichInputChannelsToFetch)
{
    const auto shader = TestShader::Create();
    for (uint32_t reg : {0, 3, 33})
        shader->DeclareInput(reg, SHADER_USAGE::None, SHADER_MASK::XYZW);
    shader->DeclareInput(5, SHADER_USAGE::Whole17, SHADER_MASK::X);
    SCompileFindings findings;
    // The index is the channel and the bits are registers. Register 0 thus has channel 2, which
    // makes 0b0100, and register 3 has channels 0 and 2, which makes 0b0101.
    findings.inputChannels[0] = 1 << 3;
    findings.inputChannels[2] = 1 << 3 | 1 << 0;
    findings.secondInputChannels[1] = 1 << 5;
    for (bool prunes : {false, true}) {
        findings.prunesInputChannels = prunes;
        const OutputRecord record(*shader, findings);
        EXPECT_EQ(record.At(0xA8), prunes ? 0b0100u : 0xFu);
        EXPECT_EQ(record.At(0xAC), prunes ? 0b0101u : 0xFu);
        // Entries follow the declared registers in ascending order, so 0, 3 and 5 take the first
        // three. Register 5 is fetched whole even when pruning, though it was declared with X
        // alone. Register 33 gets no entry, so the fourth stays 0.
        EXPECT_EQ(record.At(0xB0), 0xFu);
        EXPECT_EQ(record.At(0xB4), 0u);
        // The third entry again, for register 5, now with channel 1 from the second set of
        // findings. Pruning makes no difference to it.
        EXPECT_EQ(record.At(0x128 + 8), 0b0010u);
        // Bits 0, 3 and 5 stand for the declared registers below 32.
        EXPECT_EQ(record.At(0x1A8), 0b101001u);
    }
}

TEST(OutputRecord, ReportsResourcesToHardwareThatNeedsIt)
{
    const auto shader = TestShader::Create();
    SProgramUse& use = shader->program->use;
    use.gatheredFromGreen.Add(33);
    use.gatheredFromGreen.Add(34);
    use.notGathered.Add(34);
    use.compared.Add(127);
    EXPECT_EQ(OutputRecord(*shader).At(0x84), 0u);
    shader->Hardware().workarounds.Set(Workaround::ReportsSampledResources);
    // Resource 33 is bit 1 of the second group of 32, hence 2. Resource 34 drops out because it is
    // also used without gathering.
    EXPECT_EQ(OutputRecord(*shader).At(0x84), 2u);
    EXPECT_EQ(OutputRecord(*shader).At(0x9C), 0u);
    shader->Hardware().workarounds.Set(Workaround::ReportsResourceUse);
    // Resource 127 is 3 * 32 + 31, so it sets the top bit of its word. It was in use before, but
    // shows up once this second workaround is set.
    EXPECT_EQ(OutputRecord(*shader).At(0x9C), 0x80000000u);
}

TEST(OutputRecord, RepeatsWhatTheDriverBinds)
{
    const auto shader = TestShader::Create();
    shader->program->DeclareConstantBuffer(2);
    shader->program->use.indexesSamplers = true;
    const uint32_t body = 0, table = 0;
    // Declared from the inside out: the table names the body, and the interface names the table.
    shader->program->functionBodies->Declare(body);
    EXPECT_TRUE(shader->program->DeclareFunctionTable(table, 1, &body));
    EXPECT_TRUE(shader->program->DeclareInterface(0, 3, 1, 1, &table));
    EXPECT_EQ(OutputRecord(*shader).At(0x0C), 48u);
    EXPECT_EQ(OutputRecord(*shader).At(0x34), 4u);
    EXPECT_EQ(OutputRecord(*shader).At(0xA0), 0u);
    EXPECT_EQ(OutputRecord(*shader).At(0x1B0), 0u);
    // Indexing samplers counts once the program has one to index; until then 0x1B0 stays 0 despite
    // the flag.
    shader->program->samplers->Declare(16);
    EXPECT_EQ(OutputRecord(*shader, {.isProfiled = true}).At(0xA0), 1u);
    EXPECT_EQ(OutputRecord(*shader).At(0x1B0), 1u);
}

// --- Formats of UAVs

TEST(OutputRecord, SubstitutesFormatsThatTheHardwareCannotRead)
{
    const auto shader = TestShader::Create();
    const auto declare = [&](uint32_t uav, uint32_t format) {
        shader->program->DeclareUAV(
            uav, {.type = SHADER_RESOURCE_TYPE::Texture2D, .format = static_cast<SURFACE_FORMAT>(format)});
    };
    EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
    EXPECT_EQ(OutputRecord(*shader).At(0x38), 0u);

    declare(0, 26);
    declare(2, 64);
    EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
    {
        const OutputRecord record(*shader);
        // The array is indexed by UAV and runs to the last replaced one, so UAV 1 leaves an
        // invalid entry between the two valid ones.
        ASSERT_EQ(record.At(0x38), 3u);
        const SUAVSubstitute* substitutes = record.fields.uavSubstitutes;
        EXPECT_EQ(substitutes[0].format, 50u);
        // Substitutes go behind UAVs 0 to 2 and keep their distance from each other: UAV 0 gets 3,
        // and UAV 2 gets 3 + 2.
        EXPECT_EQ(substitutes[0].binding, 3u);
        EXPECT_FALSE(substitutes[1].isValid);
        EXPECT_EQ(substitutes[2].format, 66u);
        EXPECT_EQ(substitutes[2].binding, 5u);
        EXPECT_FALSE(substitutes[2].isWide);
    }

    declare(0, 50); // as it is
    declare(2, 10);
    EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
    // A new search has to drop what the last one found. With UAV 0 readable, the block starts at
    // UAV 2, which therefore moves from 5 to 3.
    EXPECT_FALSE(shader->uavSubstitutes[0].isValid);
    EXPECT_EQ(shader->uavSubstitutes[2].binding, 3u);
    EXPECT_TRUE(shader->uavSubstitutes[2].isWide);
}

TEST(OutputRecord, SubstitutesStayOutOfOtherRanges)
{
    const auto shader = TestShader::Create();
    shader->bindings.hasLayout = true;
    SStageBindingLayout& layout = shader->bindings.layout;
    // The range has four places, 8 to 11. Bindings below count from firstUAV, so 4 is place 12,
    // the first one behind the range.
    layout.firstUAV = 8;
    layout.lastUAV = 11;
    const auto declare = [&](uint32_t uav, SURFACE_FORMAT format) {
        shader->program->DeclareUAV(uav, {.type = SHADER_RESOURCE_TYPE::Texture2D, .format = format});
    };
    constexpr SURFACE_FORMAT kReadable{50}, kReplaced{26};
    declare(1, kReplaced);
    declare(3, kReadable);
    EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
    EXPECT_EQ(shader->uavSubstitutes[1].binding, 4u); // the client has nothing there

    layout.firstResource = 12;
    layout.lastResource = 40;
    EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
    // Place 12 now belongs to resources, so the search turns to gaps among the UAVs. UAV 0 is not
    // declared yet, which leaves binding 0 free.
    EXPECT_EQ(shader->uavSubstitutes[1].binding, 0u);

    // One register is free, for two: those that nobody reads do without.
    declare(0, kReplaced);
    shader->program->use.readUAVs.Add(1);
    EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
    EXPECT_FALSE(shader->uavSubstitutes[0].isValid);
    // UAVs 0, 1 and 3 are declared, so 2 is the gap that remains. It goes to UAV 1, the one that
    // is read.
    EXPECT_EQ(shader->uavSubstitutes[1].binding, 2u);

    // Textures that the program doesn't have leave theirs. An index may reach any.
    shader->program->use.readUAVs.Add(0);
    EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
    // Two substitutes in a row no longer fit among the UAVs. With no texture declared, they take
    // places 12 and 13 at the start of the resources, which are 4 and 5 from firstUAV.
    EXPECT_EQ(shader->uavSubstitutes[0].binding, 4u);
    EXPECT_EQ(shader->uavSubstitutes[1].binding, 5u);
    shader->program->use.choosesSurfaces = true;
    EXPECT_EQ(shader->FindUavSubstitutes(), ErrorCode::Failure);
    shader->program->use.choosesSurfaces = false;
    const auto declareTextures = [&](uint32_t count) {
        for (uint32_t texture = 0; texture < count; ++texture)
            shader->program->DeclareResource(texture, {.type = SHADER_RESOURCE_TYPE::Texture2D});
    };
    declareTextures(8);
    EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
    // Textures 0 to 7 hold places 12 to 19. The next one is 20, and 20 - 8 gives 12.
    EXPECT_EQ(shader->uavSubstitutes[0].binding, 12u);
    // 40 - 12 + 1 = 29 textures fill the range to its end, so two read UAVs find no room and the
    // search has to report it.
    declareTextures(layout.lastResource - layout.firstResource + 1);
    EXPECT_EQ(shader->FindUavSubstitutes(), ErrorCode::Failure);

    layout.lastResource = UINT32_MAX; // which is no end to look for room up to
    shader->program->use.choosesSurfaces = true;
    EXPECT_EQ(shader->FindUavSubstitutes(), ErrorCode::Failure);
}

// Kernels ask about the targets' samples in one entry, and test bytes with a buffer and what follows the
// targets.
TEST(OutputRecord, SubstitutesStayOutOfWhatPixelsNeed)
{
    struct Row
    {
        COMPILER_CLIENT_TYPE client;
        uint32_t firstRenderTarget, binding;
    };
    constexpr uint32_t kView = 64;
    for (const Row& row : {Row{COMPILER_CLIENT_TYPE::OpenGL, kView + 2, 10},
                           Row{COMPILER_CLIENT_TYPE::Direct3D10, kView + 1, 11}}) {
        const auto shader = TestShader::Create({.stage = SHADER_TYPE::Pixel, .client = row.client});
        shader->bindings.hasLayout = true;
        SStageBindingLayout& layout = shader->bindings.layout;
        layout.firstUAV = layout.lastUAV = kView;
        layout.renderTargetBaseOpenGL = kView + 1;
        layout.firstRenderTarget = row.firstRenderTarget;
        layout.lastRenderTarget = row.firstRenderTarget + 7;
        layout.firstConstantBuffer = kView - 4;
        layout.lastConstantBuffer = kView + 11;
        shader->program->DeclareUAV(0,
                                    {.type = SHADER_RESOURCE_TYPE::Texture2D, .format = SURFACE_FORMAT{26}});
        shader->program->use.readUAVs.Add(0);
        EXPECT_TRUE(Ok(shader->FindUavSubstitutes()));
        // With OpenGL the targets end at 73 and the substitute takes 64 + 10 = 74, right behind
        // them. With Direct3D10 they end at 72, but 73 and 74 are passed over and it takes 75. The
        // range of constant buffers, 60 to 75, doesn't keep it out, as the program declares none.
        EXPECT_EQ(shader->uavSubstitutes[0].binding, row.binding);
    }
}

// --- Constants in registers

struct Gather
{
    uint32_t buffer, channels, row;
    friend bool operator==(const Gather&, const Gather&) = default;
};

std::vector<Gather> GathersOf(const OutputRecord& record)
{
    std::vector<Gather> gathers;
    for (uint32_t i = 0; i < record.fields.gatherCount; ++i) {
        // An entry packs the buffer into bits 0 to 3, the channels into bits 4 to 7 and the row
        // above them. For example, 0x7F2 is buffer 2, channels 15, row 7.
        const uint32_t entry = record.fields.gathers[i];
        gathers.push_back({entry & 15, entry >> 4 & 15, entry >> 8});
    }
    return gathers;
}

// Components of buffer 2 that go to channels of a register, from the first free one on.
struct Pushed
{
    uint32_t reg, row, component, channel, count;
};

struct GatherCase
{
    const char* what;
    std::vector<Pushed> pushed;
    std::vector<Gather> gathers;
    uint32_t registers;
};

TEST(OutputRecord, ListsConstantsToGather)
{
    for (const GatherCase& c : {
             // An entry takes its components in ascending order. Component 3 alone gives mask 8
             // and nothing can follow it there, so padding the other three channels takes a second
             // entry with mask 7. Registers without constants repeat the entry before them, and an
             // empty entry makes the count even. The expected registers are half the number of
             // entries.
             GatherCase{"whole row", {{0, 7, 0, 0, 4}}, {{2, 15, 7}, {}}, 1},
             {"neighbours share an entry; the rest is padded",
              {{0, 7, 0, 0, 2}, {0, 7, 2, 2, 1}},
              {{2, 15, 7}, {}},
              1},
             {"another order needs entries of its own",
              {{0, 7, 2, 0, 2}, {0, 7, 0, 2, 2}},
              {{2, 12, 7}, {2, 3, 7}},
              1},
             {"padding behind the last component", {{0, 7, 3, 0, 1}}, {{2, 8, 7}, {2, 7, 7}}, 1},
             {"two rows", {{0, 7, 0, 0, 2}, {0, 8, 2, 2, 2}}, {{2, 3, 7}, {2, 12, 8}}, 1},
             {"unused registers are filled, but not those before the first",
              {{1, 7, 0, 0, 4}, {3, 9, 0, 0, 4}},
              {{2, 15, 7}, {2, 15, 7}, {2, 15, 9}, {}},
              2},
         }) {
        SCOPED_TRACE(c.what);
        const auto shader = TestShader::Create();
        for (const Pushed& p : c.pushed)
            ASSERT_TRUE(Ok(shader->program->pushedConstants.AddEntry({2, p.row, p.component, 0}, p.reg,
                                                                     p.channel, p.count)));
        const OutputRecord record(*shader);
        EXPECT_EQ(GathersOf(record), c.gathers);
        // One bit for each buffer, so buffer 2 gives 1 << 2.
        EXPECT_EQ(record.fields.gatheredBuffers, 4u);
        EXPECT_EQ(record.fields.gatheredRegisters, c.registers);
    }
}

TEST(OutputRecord, TheBufferOfDirect3D9CountsAsTwo)
{
    const auto shader = TestShader::Create({.client = COMPILER_CLIENT_TYPE::Direct3D9});
    ASSERT_TRUE(Ok(shader->program->pushedConstants.AddEntry({0, 300, 0, 0}, 0, 0, 4)));
    const OutputRecord record(*shader);
    // Row 300 is past the 256 rows that one buffer can name, so it becomes row 300 - 256 = 44 of
    // buffer 1. The mask of buffers still has just the bit of buffer 0.
    EXPECT_EQ(GathersOf(record)[0], (Gather{1, 15, 44}));
    EXPECT_EQ(record.fields.gatheredBuffers, 1u);
}

// Drivers would take the constants of others.
TEST(OutputRecord, ListsNothingThatItHasNoNumberFor)
{
    // Four bits hold buffers up to 15, and rows end at 255. Direct3D9 spreads its single buffer
    // over all 16 numbers, so its last row is 16 * 256 - 1 = 4095.
    for (const auto& [client, constant, isListed] :
         {std::tuple{COMPILER_CLIENT_TYPE::Direct3D10, SBufferComponent{15, 255}, true},
          {COMPILER_CLIENT_TYPE::Direct3D10, {15, 256}, false},
          {COMPILER_CLIENT_TYPE::Direct3D10, {16, 255}, false},
          {COMPILER_CLIENT_TYPE::Direct3D9, {0, 4095}, true},
          {COMPILER_CLIENT_TYPE::Direct3D9, {0, 4096}, false}}) {
        SCOPED_TRACE(testing::Message() << "buffer " << constant.buffer << ", row " << constant.row);
        const auto shader = TestShader::Create({.client = client});
        // The table accepts these constants either way; the limit shows in the status of the
        // record.
        ASSERT_TRUE(Ok(shader->program->pushedConstants.AddEntry(constant, 0, 0, 4)));
        EXPECT_EQ(Ok(OutputRecord(*shader).status), isListed);
    }
}

TEST(PushedConstants, FindTheRegisterThatHasAllComponents)
{
    CPushedConstantTable table;
    EXPECT_TRUE(Ok(table.AddEntry({1, 5, 1, 0}, 3, 0, 2)));
    EXPECT_TRUE(Ok(table.AddEntry({1, 5, 3, 0}, 3, 2, 1)));
    EXPECT_TRUE(Ok(table.AddEntry({1, 5, 0, 0}, 4, 0, 1)));
    // Channel 2 leaves room for two components, not three.
    EXPECT_FALSE(Ok(table.AddEntry({1, 5, 0, 0}, 4, 2, 3)));
    EXPECT_FALSE(Ok(table.AddEntry({1, 5, 0, 0}, 96, 0, 1)));
    // Components 1 and 2 were followed by 3 in the next channel, so both calls form one run of
    // three.
    EXPECT_EQ(table.Registers()[3].run[0], 3u);

    uint32_t reg = 0;
    SShaderSwizzle place;
    ASSERT_TRUE(table.Find({1, 5}, SShaderSwizzle::Of(3, 3, 1, 2), reg, place));
    EXPECT_EQ(reg, 3u);
    // Register 3 holds components 1, 2 and 3 in channels 0, 1 and 2. The result says where each
    // wanted component lies: 3, 3, 1, 2 become 2, 2, 0, 1.
    EXPECT_EQ(place, SShaderSwizzle::Of(2, 2, 0, 1));
    EXPECT_FALSE(table.Find({1, 5}, SShaderSwizzle::XYZW, reg, place)); // spread over two
    EXPECT_FALSE(table.Find({2, 5}, SShaderSwizzle::YYYY, reg, place));
}

TEST(OutputRecord, SurvivesRunningOutOfMemory)
{
    ForEachAllocationFailure([] {
        const auto shader = TestShader::Create();
        const uint32_t value = 1;
        // If the setup itself runs out of memory there is no record to check, so such runs end
        // early.
        if (!shader || !Ok(shader->program->AppendImmediateConstants(1, &value)) ||
            !Ok(shader->program->pushedConstants.AddEntry({}, 0, 0, 4)))
            return;
        // Format 64 needs a substitute, so together with the constants above the record has three
        // arrays to allocate.
        shader->program->DeclareUAV(0, {.format = static_cast<SURFACE_FORMAT>(64)});
        if (!Ok(shader->FindUavSubstitutes()))
            return;
        const OutputRecord record(*shader);
        const SCompilerOutputCommon& fields = record.fields;
        // Success has to mean that all three arrays are there. After a failure, the destructor
        // still releases the ones that were allocated.
        EXPECT_EQ(Ok(record.status), fields.immediateConstants && fields.gathers && fields.uavSubstitutes);
    });
}

} // namespace
} // namespace OXA
