// What drivers of Direct3D 9 learn about shaders, and what becomes of broken ones.
#include "frontend/direct3d9_client.h"
#include "profiling_info.h"
#include "shared/allocation_failure.h"
#include "shared/environment.h"

#include <cstring>
#include <random>
#include <set>

namespace OXA::TestTools {
namespace {

using testing::ElementsAre;

// Copies each entry's register and its four raw 32-bit words into one array, so that matchers can
// compare floats, integers and bools alike. With a count of 0 the pointer is never read, so a null
// list is fine.
std::vector<std::array<uint32_t, 5>> EntriesOf(const SD3D9ConstantEntry* entries, uint32_t count)
{
    std::vector<std::array<uint32_t, 5>> list;
    for (uint32_t i = 0; i < count; ++i) {
        const auto& [x, y, z, w] = entries[i].values;
        list.push_back({entries[i].reg, x, y, z, w});
    }
    return list;
}
// Builds the expected entry from the bits of the floats, since EntriesOf yields raw words. The
// comparison is therefore exact: 1.0f must arrive as 0x3F800000, and -0.0f would not equal 0.0f.
std::array<uint32_t, 5> Floats(uint32_t reg, float x, float y, float z, float w)
{
    return {reg, std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y), std::bit_cast<uint32_t>(z),
            std::bit_cast<uint32_t>(w)};
}

TEST(Direct3D9Api, UnknownGenerationsGetNoTable)
{
    for (const uint32_t family : {0u, 8u, 13u}) {
        SD3D9CompilerFunctions functions;
        // The filler is neither zero nor a plausible table, so a call that cleared the table would
        // be noticed as well as one that filled it.
        std::memset(&functions, 0x5A, sizeof functions);
        const SD3D9CompilerFunctions before = functions;
        SOpenCompiler9Args arguments = {};
        arguments.renderCore = static_cast<RenderCoreFamily>(family);
        arguments.functions = &functions;
        OpenCompiler9(&arguments);
        EXPECT_EQ(std::memcmp(&functions, &before, sizeof functions), 0) << family;
    }
    Direct3D9Client client(RenderCoreFamily::FamA);
    const PLATFORM_STR platform = PlatformOf(RenderCoreFamily::FamA);
    const SBindingTableLayout layout = {};
    // This local copy starts as the client's valid handle. A null afterwards can only come from
    // the refused call, which has to clear its result, and the client keeps its own handle.
    SD3D9CompilerHandle* compiler = client.compiler;
    EXPECT_EQ(client.functions.createCompiler(&platform, &layout, nullptr, 2, &compiler), 0);
    EXPECT_EQ(compiler, nullptr);
}

// Each table compiles for its own hardware only.
TEST(Direct3D9Api, TablesServeTheirGeneration)
{
    Direct3D9Client a(RenderCoreFamily::FamB), d(RenderCoreFamily::FamD);
    ASSERT_TRUE(a.Create(Assemble("vs_1_1; dcl_position v0; mov oPos, v0")));
    // The shader was created through the table of FamB, and the next compile goes through that of
    // FamD. Swapping back and compiling again shows that the refusal left the shader usable.
    std::swap(a.functions, d.functions);
    EXPECT_FALSE(a.Compile());
    std::swap(a.functions, d.functions);
    EXPECT_TRUE(a.Compile());
}

TEST(Direct3D9Api, SummariesTellWhatProgramsDefine)
{
    Direct3D9Client client(RenderCoreFamily::FamA);
    SD3D9ShaderSummary summary = {};
    const std::string constants =
        "def c7, 1, -2, 3, 0.5; def c2, 0, 0, 0, 1; defi i3, 1, 2, -3, 4; defb b5, 1;";
    // The program defines c7 before c2, but the summary has to list them by register number.
    ASSERT_TRUE(client.Create(Assemble("vs_2_1;" + constants + "mov oPos, c7"), &summary));
    EXPECT_EQ(summary.majorVersion, 2);
    EXPECT_EQ(summary.minorVersion, 1);
    EXPECT_THAT(EntriesOf(summary.floats, summary.floatCount),
                ElementsAre(Floats(2, 0, 0, 0, 1), Floats(7, 1, -2, 3, 0.5f)));
    // Integers are kept as they are, so -3 appears as its two's complement word.
    EXPECT_THAT(EntriesOf(summary.integers, summary.integerCount),
                ElementsAre(std::array<uint32_t, 5>{3, 1, 2, static_cast<uint32_t>(-3), 4}));
    // A bool becomes a whole register of floats: true is 1.0f in each of the four channels, not
    // the integer 1.
    EXPECT_THAT(EntriesOf(summary.bools, summary.boolCount), ElementsAre(Floats(5, 1, 1, 1, 1)));

    // Old modifiers compute with constants that the client provides.
    const std::array<uint32_t, 5> fractions = Floats(9, 0, 0.5f, 0.25f, 0.125f),
                                  multiples = Floats(10, 1, 2, 4, 8);
    ASSERT_TRUE(
        client.Create(Assemble("ps_1_4; def c1, 4, 0, 0, 0; mov_x2 r0, v0; cnd r0, r0, v0, c1"), &summary));
    // The summary repeats c1 as the program wrote it, with 4 in x. The two added constants follow
    // in c9 and c10.
    EXPECT_THAT(EntriesOf(summary.floats, summary.floatCount),
                ElementsAre(Floats(1, 4, 0, 0, 0), fractions, multiples));
    ASSERT_TRUE(client.Compile());
    // After the compile c1.x is 1 instead of 4, because constants of 1.x pixel shaders are limited
    // to the range from -1 to 1. The added multiples are exempt: c10 keeps its 2, 4 and 8.
    EXPECT_THAT(EntriesOf(client.info->floats, client.info->floatCount),
                ElementsAre(Floats(1, 1, 0, 0, 0), fractions, multiples));

    // An older runtime gives old vertex shaders their constants itself.
    Direct3D9Client older(RenderCoreFamily::FamA, 1);
    ASSERT_TRUE(older.Create(Assemble("vs_1_1; def c2, 0, 0, 0, 1; mov oPos, c2"), &summary));
    EXPECT_EQ(summary.floatCount, 0);
    // The summary still held the list of the previous program, so a null pointer shows that the
    // call resets it along with the count.
    EXPECT_EQ(summary.floats, nullptr);
}

TEST(Direct3D9Api, SummariesNameTheSamplers)
{
    Direct3D9Client client(RenderCoreFamily::FamA);
    const struct
    {
        std::string text;
        // Bit n stands for sampler n, so s3 gives 0b1000. In 1.x shaders the destination names the
        // sampler: texld r1, t0 of ps_1_4 gives bit 1. Instructions that only pass coordinates on,
        // such as texcoord and texm3x2pad, set no bit, which is why the second case has bits 0 and
        // 2 but not 1.
        uint32_t samplers;
    } kCases[] = {
        {"ps_1_1; tex t2; mov r0, t2", 0b0100},
        {"ps_1_1; tex t0; texm3x2pad t1, t0; texm3x2tex t2, t0; mov r0, t2", 0b0101},
        {"ps_1_1; texcoord t1; mov r0, t1", 0},
        {"ps_1_4; texld r1, t0; mov r0, r1", 0b0010},
        {"ps_2_0; texld r0, t1, s3; mov oC0, r0", 0b1000},
        {"ps_3_0; texldl r0, v1, s15; mov oC0, r0", 0x8000},
    };
    for (const auto& c : kCases) {
        SD3D9ShaderSummary summary = {};
        ASSERT_TRUE(client.Create(Assemble(c.text), &summary));
        EXPECT_EQ(summary.samplers, c.samplers) << c.text;
    }
}

TEST(Direct3D9Api, RecordsNameInputsAndOutputs)
{
    Direct3D9Client client(RenderCoreFamily::FamC);
    // Usage 0 marks an empty entry, which is skipped. The numbers of the record are therefore not
    // those of D3DDECLUSAGE, where position is 0: here position is 8, color 4, fog 6 and texture
    // coordinates 12.
    const auto entriesOf = [](const auto& entries) {
        std::vector<std::array<uint32_t, 3>> list;
        for (const SD3D9SignatureEntry& entry : entries)
            if (entry.usage != 0)
                list.push_back({entry.usage, entry.usageIndex, entry.reg});
        return list;
    };
    using Entry = std::array<uint32_t, 3>;
    ASSERT_TRUE(client.Compile("vs_2_0; dcl_position v0; dcl_color1 v2; dcl_texcoord3 v5; mov oPos, v0; "
                               "mov oD1, v2; mov oT2, v5; mov oFog, v5.x"));
    // Each entry holds usage, usage index and register. The registers of inputs are those of the
    // declarations, so dcl_texcoord3 v5 gives 12, 3, 5.
    EXPECT_THAT(entriesOf(client.info->inputs), ElementsAre(Entry{8, 0, 0}, Entry{4, 1, 2}, Entry{12, 3, 5}));
    // Outputs of old shaders have fixed places: oPos is in 0, oD1 in 3, oFog in 4 and oT2 in 7,
    // that is 5 + 2.
    EXPECT_THAT(entriesOf(client.info->outputs),
                ElementsAre(Entry{8, 0, 0}, Entry{4, 1, 3}, Entry{6, 0, 4}, Entry{12, 2, 7}));

    // Bump mapping wants constants of its stages.
    ASSERT_TRUE(client.Compile("ps_1_1; texcoord t0; texbem t1, t0; mov r0, t1"));
    // The coordinates t0 and t1 are in 5 and 6, which matches the numbering of the vertex outputs,
    // where oT2 is in 7.
    EXPECT_THAT(entriesOf(client.info->inputs), ElementsAre(Entry{12, 0, 5}, Entry{12, 1, 6}));
    EXPECT_EQ(client.offsets->registers, 4);
    EXPECT_EQ(client.offsets->fogColor, SD3D9ConstantOffsets::kNone);
    // The matrix belongs to the stage that texbem writes, here t1. Stage 0 only supplies the
    // coordinates and needs none.
    EXPECT_EQ(client.offsets->stages[0].bumpMatrix, SD3D9ConstantOffsets::kNone);
    EXPECT_EQ(client.offsets->stages[1].bumpMatrix, 112);
    // The luminance values get places as well, although texbem, unlike texbeml, doesn't apply
    // them.
    EXPECT_EQ(client.offsets->stages[1].luminanceScale, 40);
    EXPECT_EQ(client.offsets->stages[1].luminanceOffset, 44);
}

TEST(Direct3D9Api, UnknownFogTakesARegister)
{
    Direct3D9Client client(RenderCoreFamily::FamA);
    client.pixelState.fogMode = 6;
    ASSERT_TRUE(client.Compile("ps_1_1; mov r0, v0"));
    // The register is counted even though no fog color is placed in it, so drivers must not take
    // the count as a sign that fogColor is valid.
    EXPECT_EQ(client.offsets->registers, 1);
    EXPECT_EQ(client.offsets->fogColor, SD3D9ConstantOffsets::kNone);
}

TEST(Direct3D9Api, SummariesHaveNoGaps)
{
    Direct3D9Client client(RenderCoreFamily::FamA);
    SD3D9ShaderSummary summary, expected;
    // With all bits set beforehand, each byte that the call leaves alone shows up in the
    // comparison below, padding included.
    std::memset(&summary, 0xFF, sizeof summary);
    std::memset(&expected, 0, sizeof expected);
    // Both programs are of version 1.1 and define no constants, so one expected record with zeros
    // everywhere else serves for the two of them.
    expected.majorVersion = expected.minorVersion = 1;
    ASSERT_TRUE(client.Create(Assemble("vs_1_1; dcl_position v0; mov oPos, v0"), &summary));
    // Only the bytes in front of the samplers are compared, because nothing behind that point may
    // be written for a vertex shader.
    EXPECT_EQ(std::memcmp(&summary, &expected, offsetof(SD3D9ShaderSummary, samplers)), 0);
    EXPECT_EQ(summary.samplers, ~0u) << "records of vertex shaders end in front of them";
    ASSERT_TRUE(client.Create(Assemble("ps_1_1; mov r0, v0"), &summary));
    // For a pixel shader the whole record counts. Its samplers must have turned from all ones into
    // 0, as the program reads no texture.
    EXPECT_EQ(std::memcmp(&summary, &expected, sizeof summary), 0);
}

// Constants of flow control have numbers, too; those of floats and declarations have none.
TEST(Direct3D9Api, MapsNumberTheProgramsInstructions)
{
    Direct3D9Client client(RenderCoreFamily::FamA);
    SShaderProfilingInfo profiling = {};
    profiling.mode = ProfilingMode::Threads;
    client.profiling = &profiling;
    const auto mapOf = [&](const std::string& start) {
        // This can't be an ASSERT, since those return without a value and the lambda has to return
        // its map.
        EXPECT_TRUE(client.Compile("vs_2_0;" + start + "dcl_position v0; mov oPos, v0; add oT0, v0, v0"));
        const SCompilerOutputCommon& output = *client.output;
        const uint32_t* const map = output.instructionMaps[0];
        // The size is given in bytes, so it is divided to get the number of words. The words are
        // copied because the next call compiles with the same client and replaces its output.
        return std::vector<uint32_t>(map, map + output.instructionMapBytes[0] / sizeof(uint32_t));
    };
    const std::vector<uint32_t> plain = mapOf(""), behindOne = mapOf("nop;");
    // One nop has to change the map, or the equalities below would hold without proving anything.
    // They then tell which definitions count as an instruction: def doesn't, while defi and defb
    // each shift the numbers like the nop.
    EXPECT_NE(plain, behindOne);
    EXPECT_EQ(mapOf("def c0, 1, 2, 3, 4;"), plain);
    EXPECT_EQ(mapOf("defi i0, 1, 2, 3, 4;"), behindOne);
    EXPECT_EQ(mapOf("defb b0, 1;"), behindOne);
}

// The pixel shader reads texture coordinates 0 and color 0 only.
TEST(Direct3D9Api, OutputsWithoutAReaderGo)
{
    Direct3D9Client client(RenderCoreFamily::FamA);
    // These stand in for the records that StagesFindEachOtherByNames takes from real compiles: the
    // info of the vertex shader, then the output and the info of the pixel shader. The first has
    // 48 words in front of 13 entries of three words, and the last has 16 such entries.
    uint32_t slotKeys[48 + 13 * 3] = {}, rankSource[107] = {}, keyTable[16 * 3] = {};
    const auto setKey = [&](uint32_t i, uint32_t first, uint32_t second, uint32_t slot) {
        std::ranges::copy(std::array{first, second, slot}, slotKeys + 48 + 3 * i);
    };
    setKey(0, 5, 0, 5);
    setKey(1, 8, 0, 0);
    // Words 3 to 5 are the second entry of the table: the key 5, 0 with bit 2. In 0b101 only bit 0
    // is set below bit 2, so its rank is 1.
    keyTable[3] = 5;
    keyTable[5] = 2; // the third bit of the ranks: one is set below it
    rankSource[106] = 0b101;
    rankSource[75] = 0xF;
    SD3D9SlotFlagRecord record;
    std::memset(&record, 0xFF, sizeof record);
    const auto build = [&] {
        return client.functions.buildSlotFlagRecord(client.compiler, slotKeys, rankSource, keyTable, &record);
    };
    // The entry with key 8, 0 has no partner in the table either, yet it doesn't call for a
    // record. Usage 8 is the position, which is needed whatever the pixel shader reads.
    EXPECT_FALSE(build()) << "all that count are found";
    // The key 5, 1 is missing from the table, so now there is an output to drop and a record is
    // worth building.
    setKey(2, 5, 1, 6);
    EXPECT_TRUE(build());
    // All four bytes were 0xFF before. Comparing them as one word shows that the bytes behind the
    // flag are cleared, too.
    EXPECT_EQ(std::memcmp(&record, std::array{1u}.data(), sizeof(uint32_t)), 0) << "with its gap";
    // Only the output that found a partner is marked, by its own slot 5. Neither slot 6 nor the
    // position appears.
    EXPECT_EQ(record.slots, 1u << 5);
    EXPECT_EQ(record.values[0], 0xF);

    ASSERT_TRUE(client.Create(Assemble("vs_1_1; dcl_position v0; mov oPos, v0; mov oT0, v0; mov oT1, v0")));
    ASSERT_EQ(client.functions.compileVertexShader(client.shader, OPTIMIZER_LEVEL::Default, 0,
                                                   &client.vertexState, nullptr, &record, &client.output,
                                                   &client.info, &client.clipPlanes),
              1);
    // The program writes three outputs. The position stays, oT0 in register 5 is marked by the
    // record, and oT1 in register 6 goes, which leaves two.
    EXPECT_EQ(client.VertexRecord().outputCount, 2);
}

TEST(Direct3D9Api, MissingArgumentsGiveNothing)
{
    Direct3D9Client client(RenderCoreFamily::FamA);
    const uint32_t keys[107] = {};
    const uint32_t* const all[] = {keys, keys, keys};
    // The flag starts as 1, so the first round shows that a refused call clears it.
    SD3D9SlotFlagRecord record = {1, 1, {}};
    for (uint32_t missing = 0; missing < 4; ++missing) {
        // Exactly one argument is null in each round: 0 to 2 select one of the three tables, and 3
        // selects the record itself.
        const auto given = [&](uint32_t i) { return i == missing ? nullptr : all[i]; };
        EXPECT_FALSE(client.functions.buildSlotFlagRecord(client.compiler, given(0), given(1), given(2),
                                                          missing == 3 ? nullptr : &record));
        EXPECT_EQ(record.isPresent, 0);
    }
    // Both results start as something other than nothing, which makes it visible that a null
    // shader resets them.
    uint32_t bytes = 1;
    const uint32_t* tokens = keys;
    client.functions.getShaderBytecode(nullptr, &bytes, &tokens);
    EXPECT_EQ(bytes, 0);
    EXPECT_EQ(tokens, nullptr);
    client.functions.getShaderBytecode(nullptr, nullptr, nullptr);
}

// Registers are known by all of their names, and the signature has those that the kernel writes.
TEST(Direct3D9Api, StagesFindEachOtherByNames)
{
    const std::string start = "vs_3_0; dcl_position v0; dcl_texcoord v1; dcl_position o0; mov o0, v0;";
    // Here o1 carries two names, texcoord in xy and texcoord1 in zw, so a reader of either name
    // keeps the whole register.
    const std::string packed = start +
                               "dcl_texcoord o1.xy; dcl_texcoord1 o1.zw; dcl_texcoord2 o2; mov o1, v1; "
                               "mov o2, v1";
    // The loop writes o[aL + 1], so the register isn't known from the instruction itself. Outputs
    // without a reader must still go: o2 is dropped while o1 and o3 stay. The point size in o4
    // stays although no pixel shader here reads it.
    const std::string indexed = start + "dcl_texcoord o1; dcl_texcoord1 o2; dcl_texcoord2 o3; dcl_psize o4; "
                                        "mov o4, v1; loop aL, i0; mov o[aL + 1], v1; endloop";
    const struct
    {
        std::string vertex, pixel;
        std::vector<uint32_t> registers; // that leave
        // Bit 0 is x and bit 3 is w, so a read of zw gives 0b1100. The mask follows the register
        // of the pixel shader rather than the name: in the third case v3 is read whole, which
        // gives 0b1111 although texcoord covers only its xy.
        uint32_t channels;               // of the first one behind the position that are read
    } kCases[] = {
        {packed, "ps_3_0; dcl_texcoord1 v1.zw; mov oC0, v1.zwzw", {0, 1}, 0b1100},
        {packed,
         "ps_3_0; dcl_texcoord v0.xy; dcl_texcoord1 v1.zw; add oC0, v0.xyxy, v1.zwzw",
         {0, 1},
         0b1111},
        {packed, "ps_3_0; dcl_texcoord v3.xy; dcl_texcoord2 v3.zw; mov oC0, v3", {0, 1, 2}, 0b1111},
        {start + "dcl_position1 o1; dcl_texcoord o2; mov o1, v1; mov o2, v1",
         "ps_3_0; dcl_position1 v2; mov oC0, v2",
         {0, 1},
         0b1111},
        {indexed, "ps_3_0; dcl_texcoord v0; dcl_texcoord2 v1; add oC0, v0, v1", {0, 1, 3, 4}, 0b1111},
    };
    for (const RenderCoreFamily family : kFamilies)
        for (const auto& c : kCases) {
            SCOPED_TRACE(c.pixel);
            Direct3D9Client vertices(family), pixels(family);
            ASSERT_TRUE(vertices.Compile(c.vertex));
            ASSERT_TRUE(pixels.Compile(c.pixel));
            SD3D9SlotFlagRecord record;
            // The records of both compiles are handed over as plain words, so their layout is part
            // of the interface and can't change on one side alone.
            ASSERT_TRUE(vertices.functions.buildSlotFlagRecord(
                vertices.compiler, reinterpret_cast<const uint32_t*>(vertices.info),
                reinterpret_cast<const uint32_t*>(pixels.output),
                reinterpret_cast<const uint32_t*>(pixels.info), &record));
            EXPECT_EQ(record.values[0], c.channels);
            // The same vertex shader is compiled a second time, now with the record, and the info
            // read below is that of this second kernel.
            ASSERT_EQ(vertices.functions.compileVertexShader(
                          vertices.shader, OPTIMIZER_LEVEL::Default, 0, &vertices.vertexState, nullptr,
                          &record, &vertices.output, &vertices.info, &vertices.clipPlanes),
                      1);
            // A packed register has an entry for each of its names, and the set counts it once. It
            // is also sorted, as the expected lists are.
            std::set<uint32_t> registers;
            for (const SD3D9SignatureEntry& entry : vertices.info->outputs)
                registers.insert(entry.reg);
            EXPECT_THAT(registers, testing::ElementsAreArray(c.registers));
            // The count is one of registers, not of names: o1 with two names still adds only 1.
            EXPECT_EQ(vertices.VertexRecord().outputCount, c.registers.size());
        }
}

// Older runtimes don't declare inputs, and change constants that programs define.
TEST(Direct3D9Api, OlderRuntimesKeepConstantsInTheBuffer)
{
    Direct3D9Client client(RenderCoreFamily::FamB, 0);
    ASSERT_TRUE(client.Compile("vs_1_1; def c1, 1, 1, 1, 1; add oPos, v0, c1; mov oFog, c1"));
    client.vertices.inputs[0] = {Vec4{1, 2, 3, 4}, Vec4{}};
    // The second row is c1. Its 5, 6, 7, 8 must win over the 1, 1, 1, 1 that the program defines,
    // so v0 + c1 is 1 + 5, 2 + 6, 3 + 7 and 4 + 8.
    client.vertices.buffers[0] = {{}, {5, 6, 7, 8}};
    const Vertices vertices = client.RunVertices();
    EXPECT_EQ(vertices.registers[0].at(client.FirstRow()), (Vec4{6, 8, 10, 12}));
    // The fog is c1.x, which is 5 in the buffer, and it arrives limited to 1.
    EXPECT_EQ(vertices.registers[0].at(client.FirstRow() + 1)[0], 1) << "fog ends at 1";
}

TEST(Direct3D9Api, BrokenProgramsAreRefused)
{
    Direct3D9Client client(RenderCoreFamily::FamD);
    // Among these are versions that don't exist, registers beyond the last one, programs that
    // never write their position or color, and flow control that is unbalanced or calls itself.
    // Some fail only at the edge: m4x4 with c253 reads four rows, c253 to c256, and c255 is the
    // last.
    for (const std::string text : {
             "vs_1_2; mov oPos, v0",
             "vs_4_0; mov oPos, v0",
             "ps_1_5; mov r0, v0",
             "vs_1_1",
             "vs_1_1; mov r0, v0",
             "vs_1_1; lrp oPos, v0, v0, v0",
             "vs_1_1; mov oPos, v17",
             "vs_3_0; dcl_position o0; mov o0, v16",
             "vs_2_1; mov oPos, v0; mov p0, v0",
             "vs_1_1; mov oPos, c256",
             "vs_1_1; mov oPos, r32",
             "vs_1_1; mov oT8, v0",
             "vs_1_1; mov oD2, v0",
             "vs_1_1; m4x4 oPos, v0, c253",
             "vs_2_0; mov oPos, v0; loop aL, i16; mov r0, v0; endloop",
             "vs_2_0; mov oPos, v0; endloop",
             "vs_2_0; mov oPos, v0; rep i0; mov r0, v0; endloop",
             "vs_2_0; mov oPos, v0; rep i0; mov r0, v0",
             "vs_2_0; mov oPos, v0; if b0",
             "vs_2_0; mov oPos, v0; else",
             "vs_2_0; mov oPos, v0; call l0",
             "vs_2_0; mov oPos, v0; call l0; ret; label l0; call l0; ret",
             "vs_2_0; mov oPos, v0; ret; label l0; ret; label l0; ret",
             "vs_3_0; dcl_position o0; mov o0, v0; texldl r0, v0, s4",
             "vs_3_0; dcl_position o12; mov o0, v0",
             "vs_3_0; mov o0, v0",
             "ps_2_0; mov oC0.xyz, c0",
             "ps_2_0; mov oC4, c0",
             "ps_2_0",
             "ps_3_0",
             "ps_2_0; texld r0, t0, s16; mov oC0, r0",
             "ps_2_0; mov oC0, t8",
             "ps_3_0; mov oC0, v10",
             "ps_1_1; texm3x2pad t0, t0; mov r0, v0; texm3x3tex t1, t0",
             "ps_1_1; texm3x2tex t1, t0; mov r0, t1",
             "ps_1_1; texbem t8, t0; mov r0, t1",
         }) {
        EXPECT_FALSE(client.Compile(text)) << text;
        // A refused compile must leave no output behind that a caller could mistake for a kernel.
        EXPECT_EQ(client.output, nullptr);
    }
    std::string nested, ends;
    // Each round compiles first and then adds a loop, so depth is the number of loops in the
    // program. None to four are accepted, and the fifth, added in the last round, is refused
    // below.
    for (uint32_t depth = 0; depth < 5; ++depth) {
        EXPECT_EQ(client.Compile("vs_2_1; mov oPos, v0;" + nested + "mov r0, v0;" + ends), depth < 5)
            << depth;
        nested += "loop aL, i0;";
        ends += "endloop;";
    }
    EXPECT_FALSE(client.Compile("vs_2_1; mov oPos, v0;" + nested + "mov r0, v0;" + ends));

    const std::vector<uint32_t> whole = Assemble("ps_1_4; mad r0, v0, v1, c0");
    EXPECT_FALSE(client.Create({}));
    // The program has seven words: version, mad, destination, three sources and end. Create takes
    // each shorter piece, and it is Compile that refuses the ones of 2 to 5 words, which cut the
    // instruction. A version alone is enough for ps_1_4, whereas ps_2_0 and ps_3_0 must write a
    // color.
    for (size_t words = 1; words < whole.size(); ++words) {
        ASSERT_TRUE(client.Create({whole.begin(), whole.begin() + words}));
        // A program may end without its end token.
        EXPECT_EQ(client.Compile(), words == 1 || words == whole.size() - 1) << words;
    }
}

// Tokens come from applications. Whatever they are, a compile ends with an answer.
TEST(Direct3D9Api, MutatedProgramsDoNoHarm)
{
    const std::vector<uint32_t> programs[] = {
        Assemble("vs_1_1; dcl_position v0; def c0, 1, 2, 3, 4; mov a0.x, v0; m4x4 oPos, v0, c[a0.x + 4]; lit "
                 "r1, v0; "
                 "dst oT0, r1, v0; expp r2, v0.x; logp r2.xy, v0.y; sge oD0, v0, r2; mov oFog, v0.x"),
        Assemble(
            "vs_2_1; dcl_position v0; defi i0, 3, 1, 1, 0; loop aL, i0; add r0, v0, c[aL + 1]; break_gt "
            "r0.x, "
            "v0.x; endloop; setp_lt p0, r0, v0; (p0) max r0, r0, v0; callnz l1, b0; if p0.x; mova a0, r0; "
            "endif; mov oPos, r0; ret; label l1; rep i0; nrm r0, r0; endrep; ret"),
        Assemble("vs_3_0; dcl_position v0; dcl_texcoord v1; dcl_position o0; dcl_texcoord o1; dcl_2d s0; "
                 "defi i0, 2, "
                 "0, 1, 0; loop aL, i0; mov o[aL], v[aL]; endloop; mov o0, v0"),
        Assemble("ps_1_1; tex t0; texbeml t1, t0; texm3x3pad t2, t0; texm3x3pad t3, t0; mul_x2_sat r0, "
                 "t0_bx2, v0; + "
                 "add r0.a, 1-v0.a, c0.a"),
        Assemble("ps_1_4; texcrd r0.rgb, t0_dz; texld r1, t1; phase; bem r0.rg, r0, r1; texld r2, r0; "
                 "texdepth r5; "
                 "cnd r0, r1, r2, c0"),
        Assemble(
            "ps_2_1; dcl t0; dcl v0; dcl_2d s0; dcl_cube s1; texldp r0, t0, s0; texldb r1, r0, s1; dsx r2, "
            "t0; "
            "texldd r2, t0, s0, r2, r1; texkill r2; dp2add r0, r0, r1, c0.x; sincos r1.xy, r0.x, c1, c2; mov "
            "oC1, r1; mov oC0, r0; mov oDepth, r0.x"),
        Assemble(
            "ps_3_0; dcl_texcoord v0.xy; dcl_color v1; dcl vPos.xy; dcl vFace; defi i0, 2, 0, 1, 0; mov r0, "
            "vFace; loop aL, i0; add r0, r0, v[aL]; endloop; if_ne r0.x, vPos.x; mov oC0, r0; endif"),
    };
    constexpr uint32_t kRounds = 400;
    // The generator is defined by the standard and the choices are plain remainders, so the same
    // seed always repeats the same programs.
    std::mt19937 random(NumberFrom("FIRST", 0));
    // The clients live through all rounds, so whatever a broken program leaves behind in one of
    // them meets the programs that follow.
    std::vector<std::unique_ptr<Direct3D9Client>> clients;
    for (const RenderCoreFamily family : kFamilies)
        clients.push_back(std::make_unique<Direct3D9Client>(family));
    // The programs have to compile unchanged. Otherwise the mutations would start from something
    // that is refused early and reach little of the compiler.
    for (const std::vector<uint32_t>& program : programs)
        EXPECT_TRUE(clients[2]->Create(program) && clients[2]->Compile());
    for (uint32_t round = 0; round < kRounds; ++round) {
        std::vector<uint32_t> tokens = programs[random() % std::size(programs)];
        for (uint32_t changes = 1 + random() % 4; changes > 0; --changes) {
            // Position 0 is left out because the version token has its own change below. At most
            // four words are erased, and each program has far more, so the remainder never divides
            // by zero.
            const size_t at = 1 + random() % (tokens.size() - 1);
            const auto end = tokens.begin() + static_cast<ptrdiff_t>(at);
            // Cases 4 and 5 share the default, which makes a single flipped bit twice as likely as
            // each other change. Erased and inserted words shift all that follows, so operands get
            // read as instructions and the other way round.
            switch (random() % 6) {
            case 0:
                tokens[at] = static_cast<uint32_t>(random());
                break;
            case 1:
                tokens.erase(end);
                break;
            case 2:
                tokens.insert(end, tokens[random() % tokens.size()]);
                break;
            case 3:
                tokens[at] = tokens[random() % tokens.size()];
                break;
            default:
                tokens[at] ^= 1u << random() % 32;
            }
        }
        // The low 16 bits hold the version, and bit 16 tells pixel shaders from vertex shaders, so
        // this may also turn one kind into the other. The bits above stay, as without them the
        // token would hardly be taken for a version.
        if (random() % 8 == 0)
            tokens[0] ^= 1u << random() % 17;
        Direct3D9Client& client = *clients[random() % clients.size()];
        client.pixelState.fogMode = random() % 6;
        client.pixelState.isCached = random() % 8 == 0;
        client.vertexState.clipPlanes = random() % 4 ? 0 : static_cast<uint32_t>(random());
        SD3D9ShaderSummary summary = {};
        // Either answer is fine here. The test is that both calls return.
        if (client.Create(tokens, &summary))
            (void)client.Compile();
    }
}

// From the program to its kernel and copy, with each allocation refused in turn.
TEST(Direct3D9Api, SurvivesTheLackOfMemory)
{
    Direct3D9Client client(RenderCoreFamily::FamD);
    // The compile is repeated for each allocation that can be refused, so it is kept small: no
    // optimization and a single width.
    client.level = OPTIMIZER_LEVEL::None;
    client.widths = SIMD_LEVEL::Simd8Only;
    // A clip plane and fog add their own code and constants to the kernels, and with them further
    // allocations that can fail.
    client.vertexState.clipPlanes = 1;
    client.pixelState.fogMode = 4;
    for (const std::string text :
         {"vs_2_0; def c2, 1, 2, 3, 4; defi i0, 3, 0, 1, 0; dcl_position v0; mov r0, c2; rep i0;"
          "add r0, r0, v0; endrep; mov oPos, r0; mov oD0, c2",
          "ps_1_1; def c1, 1, 0, 0, 1; tex t0; texbem t1, t0; mul_x2 r0, t1, c1",
          "ps_3_0; def c1, 1, 0, 0, 1; dcl_texcoord v0.xy; dcl_2d s0; texld r0, v0, s0; add oC0, r0, c1"}) {
        const std::vector<uint32_t> tokens = Assemble(text);
        uint32_t compiled = 0;
        const uint64_t failures = ForEachAllocationFailure([&] {
            SD3D9ShaderSummary summary = {};
            const bool isCompiled = client.Create(tokens, &summary) && client.Compile();
            compiled += isCompiled;
            if (isCompiled) {
                // A compile that succeeds in spite of a refused allocation must not have lost
                // constants on the way, so both records have to agree.
                EXPECT_EQ(client.info->floatCount, summary.floatCount) << text;
            }
            // The shader goes in each run, whether or not it was made, so that the next run starts
            // with the same allocations.
            client.DeleteShader();
        });
        // A low number would mean that the refusals hardly reach the compiler. The check after it
        // makes sure that at least one run got through to a kernel.
        EXPECT_GT(failures, 100u) << text;
        EXPECT_GE(compiled, 1u) << text;
    }
}

// Only one compile of a shader may make kernels for copies: that is the one that succeeds.
TEST(Direct3D9Api, MakesCachedKernelsOnceThereIsMemory)
{
    Direct3D9Client client(RenderCoreFamily::FamC);
    client.level = OPTIMIZER_LEVEL::None;
    client.widths = SIMD_LEVEL::Simd8Only;
    client.pixelState.isCached = true;
    const std::vector<uint32_t> tokens = Assemble("ps_2_0; dcl t0; dcl_2d s0; texld r0, t0, s0; mov oC0, r0");
    bool isLimited = true;
    // Each round allows one more allocation than the last, until a compile finishes without
    // meeting the limit.
    for (uint64_t allowed = 0; isLimited; ++allowed) {
        // A new shader is made in each round, outside the limit, because one that has compiled for
        // copies can't do so again.
        ASSERT_TRUE(client.Create(tokens));
        bool isCompiled = false;
        {
            // The limit ends with this block, so the second compile has all the memory it wants.
            // Whether it was hit has to be asked before that.
            const FailAllocation limit(allowed);
            isCompiled = client.Compile();
            isLimited = limit.Happened();
        }
        // Exactly one of the two compiles may succeed. If the first ran out of memory, the second
        // must still get its chance, and if the first succeeded, the second must be refused.
        EXPECT_NE(client.Compile(), isCompiled) << allowed;
    }
}

} // namespace
} // namespace OXA::TestTools
