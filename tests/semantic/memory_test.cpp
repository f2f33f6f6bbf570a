// What programs can do with memory, one row for each thing.
#include "il/program.h"
#include "semantic/memory_program.h"
#include "shared/kernel/decode.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <set>

namespace OXA::TestTools {
namespace {

using enum SHADER_RESOURCE_TYPE;

// Each text runs between a move of r0 to r1 and one of r1 to o0. Objects stay apart by their
// numbers: a shift left by 4 gives object 3 the bytes 48 to 63, and r0.x names a structure of its
// own. Since the interpreter takes the objects in turn, a row without atomic operations must not
// let one object read what another writes. Exists knows the first row by its address, and finds
// rows for the group's memory or for floats by "g0" and "AtomicFloat" in their texts.
constexpr MemoryProgram kPrograms[] = {
    {"buffers that nobody writes", R"(
        ShiftLeft r2 = r0, 4
        LoadRaw r1 = r2.y, t0
        LoadRaw r3.xzw = r2.x, t1.wzyx
        LoadStructured r3.y = r0.x, 8, t2.x
        AddInt r1 = r1, r3
        LoadStructured r1.xz = r0.x, 4, t2.yyx)"},
    {"raw buffers", R"(
        ShiftLeft r2 = r0, 4
        LoadRaw r1 = r2.y, u0
        LoadRaw r3.xzw = r2.x, t0.wzyx
        LoadRaw r3.y = r2.x, cb0.z
        AddInt r1 = r1, r3
        StoreRaw u0 = r2.x, r1.wxyz
        StoreRaw u1.xy = r2.z, r3.zw)"},
    {"what a round of a loop reads back before it leaves", R"(
        ShiftLeft r2 = r0, 4
        And r3 = r0, (1, 2, 3, 4)
        Move r4.x = 2
        Loop
            BreakConditional.Zero r4.x
            AddInt r4.x = r4.x, -1
            ContinueConditional.NonZero r3.x
            StoreRaw u0 = r2.x, r0.wzyx
            LoadRaw r1 = r2.x, u0
            Break
        EndLoop)"},
    {"constant places", R"(
        Move r2 = r0
        LoadRaw r1 = 16, t0
        LoadRaw r2.xzw = 72, t0.wzyx
        LoadRaw r3 = 100, u0
        ShiftLeft r4 = r0, 4
        StoreRaw u1 = r4.x, r0
        AddInt r1 = r1, r2
        LoadRaw r2.xy = 80, u0
        And r5 = r0, 5
        If.NonZero r5.x
            LoadRaw r4 = 40, t0
            LoadStructured r2 = 3, 4, t2
        Else
            LoadRaw r4.y = 24, t0
            LoadStructured r2.z = 3, 8, t2
        EndIf
        LoadStructured r3.w = 3, 0, t2.y
        AddInt r1 = r1, r4
        ExclusiveOr r1 = r1, r3
        AddInt r1 = r1, r2)"},
    {"structures", R"(
        LoadStructured r1 = r0.x, 8, t2
        AddInt r2 = r0, r0
        LoadStructured r3.xz = r0.x, 4, u2.yyx
        AddInt r3.yw = r1, r0
        StoreStructured u2.xyz = r0.x, 8, r3
        StoreStructured u2.x = r0.x, 0, r1.w)"},
    {"a variable of the group", R"(
        ShiftLeft r2 = r0, 4
        LoadRaw r1 = r2.x, g0
        StoreRaw g0.xyz = r2.x, r0
        LoadRaw r1.yw = r2.x, g0
        StoreRaw g0.x = 600, 7)"},
    {"an array of the group", R"(
        LoadStructured r1 = r0.x, 4, g0
        StoreStructured g0.xy = r0.x, 8, r1
        StoreStructured g0.x = r0.x, 0, r0)",
     20},
    {"parts of an array of the group, one after the other", R"(
        Move r2 = r0
        LoadStructured r1.x = r0.x, 8, g0.x
        LoadStructured r1.y = r0.x, 12, g0.x
        LoadStructured r2.zw = r0.x, 16, g0.xxxy
        AddInt r1 = r1, r2
        StoreStructured g0.x = r0.x, 12, r1.w
        StoreStructured g0.x = r0.x, 4, r1.y
        StoreStructured g0.xy = r0.x, 16, r0.x
        StoreStructured g0.x = r0.x, 8, r2.z
        LoadStructured r1.z = r0.x, 4, g0.x)",
     24},
    {"an array of the group whose elements are large", R"(
        And r2 = r0, 7
        LoadStructured r1.yz = r2.x, 60, g0.xxy)",
     68},
    {"an array of the group whose elements are a power of two", R"(
        LoadStructured r1.xyz = r0.x, 4, g0
        StoreStructured g0 = r0.x, 0, r1)",
     16},
    {"fences", R"(
        ShiftLeft r2 = r0, 4
        StoreRaw u0.xy = r2.x, r0
        StoreUavTyped u3 = r0, r2
        Synchronise.allUavs
        LoadRaw r1 = r2.x, u0
        Synchronise.fence
        LoadUavTyped r1.xy = r0, u3)"},
    {"predicates", R"(
        ShiftLeft r2 = r0, 4
        And r3 = r0, (1, 2, 4, 5)
        CompareInt.Equal p0 = r3, 0
        (p0) LoadRaw r1 = r2.x, t0
        (!p0.y) StoreRaw u0 = r2.x, r0
        (p0.xyxw) StoreRaw u1 = r2.x, r3)"},
    {"branches", R"(
        ShiftLeft r2 = r0, 4
        And r3 = r0, 5
        If.NonZero r3.x
            LoadRaw r1 = r2.x, t0
            StoreRaw u0.xy = r2.x, r1.zwzw
        Else
            StoreRaw u1.xyz = r2.x, r2
        EndIf)"},
    {"saturated values", R"(
        ShiftLeft r2 = r0, 4
        IntToFloat r3 = r0
        AddFloat r3 = r3, (-7.5, 0.25, -100.0, 3.0)
        StoreRaw u0 = r2.x, r3
        LoadRaw sat r1.xyz = r2.x, u0.yxw)"},
    {"buffers that an index chooses", R"(
        ShiftLeft r2 = r0, 4
        And r3 = r0, 0
        LoadRaw r1 = r2.x, u0[r3.x+1]
        AddInt r3 = r3, 1
        StoreRaw u0[r3.x] = r2.x, r0
        StoreRaw u0[r3.x-1].xy = r2.x, r2
        AddInt r3 = r3, 1
        StoreStructured u2[r3.x-2].x = r0.x, 4, r0)"},
    {"texels", R"(
        LoadUavTyped r1.xyw = r0, u3.wzyx
        StoreUavTyped u3 = r0, r1
        And r2 = r0, 7
        ShiftRightLogical r2.y = r0, 3
        LoadUavTyped r3 = r2, u4
        StoreUavTyped u4 = r2, r0
        AddInt r1 = r1, r3
        And r2 = r0, (7, 8, 16, 0)
        ShiftRightLogical r2.yz = r2, (0, 3, 4, 0)
        LoadUavTyped r3 = r2, u5
        StoreUavTyped u5 = r2, r1
        AddInt r1 = r1, r3)"},
    {"texels under a predicate", R"(
        And r3 = r0, 5
        CompareInt.Equal p0 = r3, 0
        (p0) LoadUavTyped r1 = r0, u3
        (!p0) StoreUavTyped u3 = r0, r1)"},
    {"samples of a texel", R"(
        And r2 = r0, (7, 8, 0, 0)
        ShiftRightLogical r2.y = r2, 3
        ShiftRightLogical r3 = r0, 4
        LoadUavMultisample r1 = r2, u6, r3.y
        StoreUavMultisample u6 = r2, r0, r3.z
        And r2 = r0, (3, 4, 8, 0)
        ShiftRightLogical r2.yz = r2, (0, 2, 3, 0)
        LoadUavMultisample r4 = r2, u7, r3.x
        StoreUavMultisample u7 = r2, r1, r3.x
        AddInt r1 = r1, r4)"},
    {"atomic operations", R"(
        ShiftLeft r2 = r0, 4
        AtomicAnd u0 = r2.x, r2.y
        AtomicOr u1 = r2.x, 5
        AtomicReturnExchange r1.x, u0 = r2.x, r0
        AtomicReturnDecrement r1.yz, u0 = r2.x
        AtomicReturnMaximumInt r3, u1 = r2.x, -r0
        AtomicReturnCompareExchange r4.x, u1 = r2.x, r3, 7
        AtomicReturnCompareExchange r4.y, u1 = r2.x, 3, 3
        AtomicCompareStore u1 = r2.x, 7, r0
        AtomicMinimumUInt u1 = r2.x, r2
        AtomicReturnExclusiveOr r1.w, u1 = r2.x, r4.x
        AddInt r1 = r1, r4.xyyx)"},
    {"atomic operations on floats", R"(
        IntToFloat r3 = r0
        ShiftLeft r2 = r0, 4
        StoreRaw u0 = r2.x, 1091567616
        AtomicFloatFirst u0 = r2.x, r3.x
        AtomicFloatSecond u0 = r2.x, 1084227584
        AtomicFloatCompareStore u0 = r2.x, 1084227584, r3
        Move r2.y = 8
        Move r2.x = r0
        StoreStructured u2.x = r0.x, 8, r3
        AtomicFloatFirst u2 = r2, 1084227584
        AtomicFloatSecond u2 = r2, 1091567616)"},
    {"atomic operations on structures", R"(
        Move r2 = r0
        Move r2.y = 8
        AtomicMaximumUInt u2 = r2, 808464432
        AtomicReturnAdd r1.y, u2 = r2, r0
        AtomicReturnOr r1.x, g0 = r2, r0
        AtomicMinimumInt g0 = r2, r1.x)",
     20},
    {"one place for all", R"(
        And r2 = r0, 0
        AddInt r2 = r2, 4
        AtomicReturnAdd r1.x, u0 = r2, r0
        AtomicAdd u1 = r2, r0
        AtomicAdd u2 = r2, 3
        CounterIncrement r1.z, u1 =
        CounterDecrement r1.w, u0 =)"},
    {"atomic operations on texels", R"(
        AtomicAdd u3 = r0, r0
        AtomicReturnOr r1.x, u3 = r0, 8
        And r2 = r0, 7
        ShiftRightLogical r2.y = r0, 3
        AtomicReturnExchange r1.y, u4 = r2, r0
        And r2 = r0, (7, 8, 16, 0)
        ShiftRightLogical r2.yz = r2, (0, 3, 4, 0)
        AtomicReturnAnd r1.z, u5 = r2, r0
        And r2 = r0, (7, 8, 0, 0)
        ShiftRightLogical r2.y = r2, 3
        ShiftRightLogical r3 = r0, 4
        AtomicMultisampleAdd r1.w, u6 = r2, r0, r3.z
        And r2 = r0, (3, 4, 8, 0)
        ShiftRightLogical r2.yz = r2, (0, 2, 3, 0)
        AtomicMultisampleCompareExchange r4, u7 = r2, r0, r0, r3.x
        AddInt r1 = r1, r4)"},
    {"atomic operations under a predicate", R"(
        ShiftLeft r2 = r0, 4
        And r3 = r0, (1, 2, 4, 5)
        CompareInt.Equal p0 = r3, 0
        (p0) AtomicReturnAdd r1.y, u0 = r2, r0
        (!p0) AtomicExclusiveOr u0 = r2, r2
        (!p0.z) AtomicReturnAnd r1.zw, u3 = r0, r0
        (p0) CounterIncrement r1.x, u1 =)"},
    {"texels of an indexed surface", R"(
        And r3 = r0, 0
        LoadUavTyped r1 = r0, u3[r3.y]
        StoreUavTyped u3[r3.y] = r0, r0)"},
};

constexpr uint32_t kVertices = NumberedObjects::kVertices;

// Vertices have no memory of a group, and on FamA they write none. FamD has atomic operations on floats.
bool Exists(const MemoryProgram& program, RenderCoreFamily family, bool areVertices)
{
    const std::string_view text = program.text;
    // A mere search of the text: a row for floats is known by names that begin with "AtomicFloat",
    // and a new row with such names is kept to FamD as well.
    const bool hasFloats = text.find("AtomicFloat") != text.npos;
    if (!areVertices)
        return !hasFloats || family == RenderCoreFamily::FamD;
    // On FamA, vertices get the first row alone, which reads t0 to t2 and writes nothing. It is
    // known by its address and not by its name, so a row put before it would take its place, and a
    // copy of it would not be found.
    return !hasFloats && text.find("g0") == text.npos &&
           (family != RenderCoreFamily::FamA || &program == std::begin(kPrograms));
}

TEST(MemoryPrograms, ReachTheRightPlaces)
{
    for (const MemoryProgram& program : kPrograms)
        for (RenderCoreFamily family :
             {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
            for (uint32_t channels : {kVertices, 8u, 16u, 32u}) {
                if (!Exists(program, family, channels == kVertices))
                    continue;
                SCOPED_TRACE(testing::Message()
                             << program.name << ", family " << int(family) << ", channels " << channels);
                ExpectMemory(program, family, channels);
                // Stops at the first combination that fails, since a failed ASSERT inside
                // ExpectMemory does not end this test. The trace then names one program, family
                // and number of channels.
                if (testing::Test::HasFailure())
                    return;
            }
}

// Some chips want the layer of a line in two places.
TEST(MemoryPrograms, FindLayersOfLines)
{
    constexpr uint32_t kWidth = 8, kLayers = 2;
    for (const bool isTwice : {false, true}) {
        SCOPED_TRACE(isTwice);
        NumberedObjects compile(RenderCoreFamily::FamB, kVertices);
        // Set or cleared by hand, so both ways are tried on FamB whatever its platform has by
        // itself.
        compile->compiler->flags.workarounds.Set(Workaround::ArrayIndexAlsoInZ, isTwice);
        compile->shader->bindings.layout.firstUAV = compile->shader->bindings.layout.lastUAV = kUAVs;
        compile.Program().DeclareUAV(0, {Texture1DArray, SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger});
        // The lowest bit of the object's number is the layer, so object 3 uses texel 3 of layer 1.
        // The load comes before the exchange and takes the last three components, while the
        // exchange gives the first one as it was.
        compile.Write(R"(
            And r0.y = r0.x, 1
            LoadUavTyped o0.yzw = r0, u0
            AtomicReturnExchange o0.x, u0 = r0, r0)");
        ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        // With the layer in two places the surface has layers times layers lines: 128 dwords in
        // place of 64.
        std::vector<uint32_t> dwords(4 * kWidth * kLayers * (isTwice ? kLayers : 1));
        // Each dword holds its own index, so a value that was read tells where it came from.
        std::iota(dwords.begin(), dwords.end(), 0);
        Surface& surface = compile->surfaces[kUAVs];
        surface = Surface::Buffer(dwords);
        surface.extent = {kWidth, kLayers};
        if (isTwice)
            surface.extent.push_back(kLayers);
        const std::vector<ObjectOutputs> objects = compile.RunObjects(kWidth);
        for (uint32_t i = 0; i < objects.size(); ++i) {
            // A step to the next layer skips one line, or, with the layer in both height and
            // depth, 1 + 2 = 3 lines. Object 3 thus begins at 4 * (3 + 8) = 44, or at 4 * (3 + 24)
            // = 108.
            const uint32_t first = 4 * (i + i % kLayers * kWidth * (isTwice ? 1 + kLayers : 1));
            EXPECT_EQ(objects[i][0], (std::array{first, first + 1, first + 2, first + 3}));
            EXPECT_EQ(surface.Dword(first), i);
        }
    }
}

// Texels may have a fourth place, whatever the number of their coordinates.
TEST(MemoryPrograms, StoreTexelsAtAFourthPlace)
{
    constexpr struct
    {
        SHADER_RESOURCE_TYPE shape;
        uint32_t coordinates;
    } kShapes[] = {{Texture1D, 1}, {Texture2D, 2}, {Texture3D, 3}};
    // Enough for 32 objects and one coordinate: 31 >> 1 is 15, the last fourth place.
    constexpr uint32_t kFourths = 16;
    for (const auto& [shape, coordinates] : kShapes)
        for (RenderCoreFamily family :
             {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
            for (uint32_t channels : {8u, 16u, 32u}) {
                SCOPED_TRACE(testing::Message() << coordinates << " coordinates, family " << int(family)
                                                << ", channels " << channels);
                NumberedObjects compile(family, channels);
                compile->shader->bindings.layout.firstUAV = compile->shader->bindings.layout.lastUAV = kUAVs;
                compile.Program().DeclareUAV(0, {shape, SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger});
                compile.Program().temporaries->Declare(1);
                // The lowest bits of the object's number become the coordinates, with two values
                // in each direction, and what is left above them is the fourth place. With two
                // coordinates, object 13 (binary 1101) gets x = 1, y = 0 and 13 >> 2 = 3, so its
                // texel is 1 + 0 * 2 + 3 * 4 = 13. The numbers of texel and object agree in the
                // same way for one and three coordinates.
                compile.Write("And r1.xyz = r0, (1, 2, 4, 0)\nShiftRightLogical r1.yz = r1, (0, 1, 2, 0)\n"
                              "ShiftRightLogical r1.w = r0, " +
                              std::to_string(coordinates) +
                              "\nStoreUavTypedExtended u0 = r1, r0, r1.w\nMove o0 = 0");
                ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                // The product comes before the shift: 4 * 16 << 2 is 256 dwords, four for each of
                // 2 * 2 * 16 texels. All bits set marks what nobody stores.
                std::vector<uint32_t> expected(4 * kFourths << coordinates, ~0u);
                Surface& surface = compile->surfaces[kUAVs];
                surface = Surface::Buffer(expected);
                surface.extent = {2, coordinates > 1 ? 2u : 1, coordinates > 2 ? 2u : 1, kFourths};
                compile.RunObjects(0);
                // Object 5 fills dwords 20 to 23 with 5. Those past the last object stay as they
                // were, so a store to a wrong place shows too.
                for (uint32_t i = 0; i < 4 * channels; ++i)
                    expected[i] = i / 4;
                EXPECT_EQ(surface.Dwords(), expected);
            }
}

// The counters of all buffers may lie beside each other, among the data of the stages.
TEST(MemoryPrograms, ShareTheirCounters)
{
    constexpr uint32_t kFirst = 40;
    for (RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t channels : {kVertices, 8u, 16u, 32u})
            for (const bool isUp : {false, true}) {
                if (family == RenderCoreFamily::FamB && channels != kVertices)
                    continue; // vertices there know no other path
                SCOPED_TRACE(testing::Message()
                             << "family " << int(family) << ", channels " << channels << ", up " << isUp);
                NumberedObjects compile(family, channels);
                SShaderInputDescriptor& bindings = compile->shader->bindings;
                compile->compiler->flags.workarounds.Set(Workaround::ForcesMessageExpansion);
                compile->compiler->flags.workarounds.Set(Workaround::SetsMessageExpansion);
                bindings.layout.firstUAV = kUAVs;
                bindings.layout.lastUAV = kUAVs + 7;
                compile.Program().DeclareUAV(3, SResourceProperties::Structured(16));
                compile.Write(isUp ? "CounterIncrement o0, u3 =" : "CounterDecrement o0, u3 =");
                ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                // The counter is found by the number of the UAV, 3, and not by its place in the
                // binding table.
                compile->counters[{0, 3}] = kFirst;
                const std::vector<ObjectOutputs> objects = compile.RunObjects(6);
                const auto count = static_cast<uint32_t>(objects.size());
                EXPECT_EQ((compile->counters[{0, 3}]), isUp ? kFirst + count : kFirst - count);
                // A set drops duplicates, so two objects that got the same number leave it smaller
                // than count.
                std::set<uint32_t> numbers;
                for (const ObjectOutputs& object : objects)
                    numbers.insert(object[0][0]);
                EXPECT_EQ(numbers.size(), count);
                // An increment gives the number before the change and a decrement the one after
                // it. Six objects would get 40 to 45 on the way up and 39 to 34 on the way down,
                // so the smallest is 40 or 34.
                EXPECT_EQ(*numbers.begin(), isUp ? kFirst : kFirst - count);
            }
}

// What a read misses may lie behind the first dword.
TEST(MemoryPrograms, TellWhatIsMapped)
{
    struct Read
    {
        const char* text;
        uint32_t hole;   // the byte or texel without memory
        uint32_t object; // the one that asks for it
    };
    // Object i reads t0 at byte 16 * i, t1 at 12 * i plus an offset, and texel i. Object 3 thus
    // reads bytes 48 to 63, where a hole at either end must be seen; with t0.x alone it reads 48
    // to 51. In t1, 5 * 12 + 8 is 68, and x and y from 5 * 12 + 4 end at 71. The last row wants no
    // data, so byte 47, among the 16 bytes of object 2, is missed by nobody; 64 is above the
    // objects' numbers.
    constexpr Read kReads[] = {
        {"LoadRaw.status o0.xyw, o1.z = r1.x, t0", 48, 3},
        {"LoadRaw.status o0.xyw, o1.z = r1.x, t0", 63, 3},
        {"LoadRaw.status o0.xy, o1.z = r1.x, t0.x", 51, 3},
        {"LoadStructured.status o0.xyw, o1.z = r0.x, 8, t1", 68, 5},
        {"LoadStructured.status o0, o1.z = r0.x, 4, t1.yxxy", 71, 5},
        {"LoadUavTyped.status o0.x, o1.z = r0, u0", 6, 6},
        {"Move r0.y = 0\nLoadUavTyped.status o0.x, o1.z = r0, u1", 6, 6},
        {"Move o0 = 77\nLoadRaw.status null, o1.z = r1.x, t0", 47, 64}, // nobody's
    };
    // 77 fills all surfaces, and the last row moves it by hand, so one check of o0.x fits all
    // rows.
    constexpr uint32_t kStride = 12, kAnswer = 77;
    for (const Read& read : kReads)
        for (uint32_t channels : {8, 16, 32}) {
            SCOPED_TRACE(testing::Message()
                         << read.text << ", hole " << read.hole << ", channels " << channels);
            NumberedObjects compile(RenderCoreFamily::FamD, channels);
            SStageBindingLayout& layout = compile->shader->bindings.layout;
            layout.firstResource = kResources;
            layout.lastResource = kResources + 1;
            layout.firstUAV = kUAVs;
            layout.lastUAV = kUAVs + 1;
            SShaderILState& program = compile.Program();
            program.DeclareResource(0, SResourceProperties::Raw());
            program.DeclareResource(1, SResourceProperties::Structured(kStride));
            program.DeclareUAV(0, {Buffer, SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger});
            program.DeclareUAV(1, {Texture2D, SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger});
            program.temporaries->Declare(1);
            compile->shader->DeclareOutput(1, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, 1);
            // o1 begins as 1 in all components, which shows that the status changes z and leaves
            // the others.
            compile.Write("ShiftLeft r1 = r0, 4\nMove o1 = 1\n" + std::string(read.text));
            ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            for (uint32_t binding : {kResources, kResources + 1, kUAVs, kUAVs + 1}) {
                const bool isPlane = binding == kUAVs + 1;
                compile->surfaces[binding] = Surface::Buffer(std::vector(1024, kAnswer));
                compile->surfaces[binding].extent = {256};
                // The hole lies in all four surfaces alike, though each row reads one of them. The
                // plane u1 has two coordinates and a level; the others have one coordinate and no
                // level.
                compile->textures[binding] = {
                    .coordinates = 1u + isPlane, .levels = isPlane, .hole = read.hole};
            }
            // The loop has replaced the whole surface, so the stride must be set after it.
            compile->surfaces[kResources + 1].stride = kStride;
            const std::vector<ObjectOutputs> objects = compile.RunObjects(0);
            // Requests to the sampler, if there were any, must ask for level 0; rows without them
            // pass.
            for (const SampleRequest& request : compile->samples)
                EXPECT_EQ(request[SampleParameter::Level], 0u);
            for (uint32_t i = 0; i < channels; ++i) {
                EXPECT_EQ(objects[i][0][0], kAnswer);
                // All bits set mean that everything was there, 0 that something was missing. One
                // object alone gets 0, and none does in the last row.
                EXPECT_EQ(objects[i][1], (std::array{1u, 1u, i == read.object ? 0 : ~0u, 1u}))
                    << "object " << i;
            }
        }
}

// Pipelines may hand over the address of a buffer, and no place in the table.
TEST(MemoryPrograms, ReachBuffersByTheirAddress)
{
    constexpr uint32_t kAddress = 0x12340010, kOther = 0x50000BF8, kStride = 12;
    for (RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t channels : {kVertices, 8u, 16u, 32u}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ", channels " << channels);
            NumberedObjects compile(family, channels, COMPILER_CLIENT_TYPE::Direct3D12);
            const auto input = MakeRef<CCompilerInput>();
            input->constantsInRegisters = true;
            // An address takes two dwords on NEB, which must agree with the descriptors laid out
            // below: there a 0 follows each address as its upper half.
            if (compile->compiler->platform.product == ProductFamily::NEB)
                input->rootDescriptorDwords = 2;
            // A failed ASSERT returns without a value, so the lambda must give none; the test
            // itself goes on after it.
            const auto add = [](Array<SBindingRecord>& records, uint32_t slot) {
                ASSERT_TRUE(Ok(records.PushBack({SBindingRecord::Kind::RootDescriptor, 0, 0, slot})));
            };
            // The UAV takes slot 1 and the resource slot 0, so t0 lies at the first address of the
            // descriptors and u0 at the second.
            add(input->uavs, 1);
            add(input->resources, 0);
            compile->shader->bindings = {.input = input};
            compile.Program().DeclareUAV(0, SResourceProperties::Raw());
            compile.Program().DeclareResource(0, SResourceProperties::Structured(kStride));
            // Object i has 8 bytes of u0. The add returns the old first dword, then the store puts
            // i over the sum, so the 5 does not show in the end. Last, the load takes the second
            // dword, which nobody changed.
            compile.Write(R"(
                ShiftLeft r0.y = r0, 3
                LoadStructured o0.xy = r0.x, 4, t0
                AtomicReturnAdd o0.z, u0 = r0.y, 5
                StoreRaw u0.x = r0.y, r0
                LoadRaw o0.w = r0.y, u0.y)");
            ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            if (compile->compiler->platform.product == ProductFamily::NEB) // whose addresses are longer
                compile->descriptors = {{kAddress, 0, kOther, 0}};
            else
                compile->descriptors = {{kAddress, kOther}};
            for (const uint32_t address : {kAddress, kOther}) {
                std::vector<uint8_t>& bytes = compile->memory[address];
                bytes.resize(1024);
                // The four bytes of a dword are equal, and the 256 dwords of a buffer have 256
                // different values: dword 2 at kAddress holds 0x12121212, as 0x10 + 2 is 0x12.
                for (size_t i = 0; i < bytes.size(); ++i)
                    bytes[i] = static_cast<uint8_t>(i / 4 + address);
            }
            // It reads whatever compile->memory holds at the moment, so the wanted state must be
            // put there first. The copy is needed because bytes may not be read through a pointer
            // to uint32_t.
            const auto dwordAt = [&](uint32_t address, uint32_t byte) {
                uint32_t dword;
                std::memcpy(&dword, &compile->memory[address][byte], sizeof(dword));
                return dword;
            };
            const auto before = compile->memory;
            const std::vector<ObjectOutputs> objects = compile.RunObjects(6);
            // The exchange keeps what the kernel left and brings back the first contents, against
            // which the reads below are compared.
            const auto after = std::exchange(compile->memory, before);
            for (uint32_t i = 0; i < objects.size(); ++i) {
                // Object 2 reads t0 from byte 12 * 2 + 4 = 28 and has bytes 16 to 23 of u0.
                const uint32_t read = kStride * i + 4, changed = 8 * i;
                EXPECT_EQ(objects[i][0],
                          (std::array{dwordAt(kAddress, read), dwordAt(kAddress, read + 4),
                                      dwordAt(kOther, changed), dwordAt(kOther, changed + 4)}));
                // Puts the results in for one look at the stored dword. Without the step back, the
                // next object would be compared with changed memory.
                compile->memory = after;
                EXPECT_EQ(dwordAt(kOther, changed), i);
                compile->memory = before;
            }
        }
}

// A register may stand for a range, in which programs count from the first register of its space.
TEST(MemoryPrograms, FindBuffersOfRanges)
{
    // Registers 5 to 8 of the space lie at places 40 to 43 of the binding table, so register n is
    // at n + 35.
    constexpr uint32_t kFirst = 5, kPlace = 40, kCount = 4;
    // An index can choose among branches.
    constexpr std::pair<uint32_t, bool> kWays[] = {
        {kVertices, true}, {kVertices, false}, {16, true}, {16, false}};
    for (RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const auto& [channels, branches] : kWays) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ", channels " << channels
                                            << ", branches " << branches);
            NumberedObjects compile(family, channels, COMPILER_CLIENT_TYPE::Direct3D12,
                                    SHADER_VERSION_TYPE::V5);
            constexpr auto kControl = static_cast<uint32_t>(CompileControl::LowerIndexedResources);
            ASSERT_TRUE(Ok(compile->shader->SetCompileControl(kControl, branches)));
            const auto input = MakeRef<CCompilerInput>();
            ASSERT_TRUE(
                Ok(input->uavs.PushBack({SBindingRecord::Kind::TableRange, kFirst, 0, kCount, kPlace})));
            compile->shader->bindings = {.input = input};
            const SRegisterRange range = {kFirst, kFirst + kCount - 1, 0};
            compile.Program().DeclareUAV(0, SResourceProperties::Raw(), &range);
            compile.Program().temporaries->Declare(1);
            // Indices count from the beginning of the space, not of the range. r1.x is 2 for all
            // objects, so the loads reach registers 6 and 8, the stores 5 and 7, and the exchange
            // 2 + 4 = 6. The load from 6 comes before the exchange there, and therefore both give
            // the old value.
            compile.Write(R"(
                ShiftLeft r0.y = r0, 2
                And r1 = r0, 0
                AddInt r1 = r1, 2
                LoadRaw o0.x = r0.y, u0@[6].x
                LoadRaw o0.y = r0.y, u0@[r1.x+6].x
                StoreRaw u0[5].x = r0.y, r0
                StoreRaw u0[r1.x+5].x = r0.y, r0.y
                AtomicReturnExchange o0.z, u0[r1.x+4] = r0.y, r0)");
            ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            // Each surface holds a number of its own, 100 for register 5 up to 103 for register 8,
            // so a wrong choice shows in the value.
            for (uint32_t i = 0; i < kCount; ++i)
                compile->surfaces[kPlace + i] = Surface::Buffer(std::vector(64, 100 + i));
            const std::vector<ObjectOutputs> objects = compile.RunObjects(6);
            for (uint32_t i = 0; i < objects.size(); ++i) {
                EXPECT_EQ(objects[i][0][0], 101u);
                EXPECT_EQ(objects[i][0][1], 103u);
                EXPECT_EQ(objects[i][0][2], 101u);
                EXPECT_EQ(compile->surfaces[kPlace].Dword(i), i);
                EXPECT_EQ(compile->surfaces[kPlace + 1].Dword(i), i);
                // Object i stored r0.y here, its byte offset 4 * i. The two surfaces before hold
                // r0.x.
                EXPECT_EQ(compile->surfaces[kPlace + 2].Dword(i), 4 * i);
            }
        }
}

// Where these know how to find small structures.
TEST(MemoryPrograms, LeaveAddressesInTheGroupToMessages)
{
    NumberedObjects compile(RenderCoreFamily::FamD, 16);
    // An element lies at 20 times its number, and 20 is no power of two, so a kernel that computes
    // the address itself would be likely to multiply. The check below looks for that word in the
    // disassembled text.
    compile.Program().DeclareSharedMemory(0, 20);
    compile.Program().temporaries->Declare(1);
    compile.Write(
        "LoadStructured r1.x = r0.x, 8, g0.x\nStoreStructured g0.x = r0.x, 12, r1.x\nMove o0 = r1.x");
    ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
    EXPECT_EQ(Disassemble(compile->Kernel(), Family::D).find("multiply"), std::string::npos);
}

// No thread alone can tell whether it waited.
TEST(MemoryPrograms, SendTheirFences)
{
    const auto countMessages = [](RenderCoreFamily family, uint32_t channels, const std::string& fence) {
        NumberedObjects compile(family, channels);
        compile->shader->bindings.layout.firstUAV = kUAVs;
        compile->shader->bindings.layout.lastUAV = kUAVs;
        compile.Program().DeclareUAV(0, SResourceProperties::Raw());
        compile.Write("StoreRaw u0.x = r0.x, r0\n" + fence + "\nLoadRaw o0 = r0.x, u0");
        // EXPECT in place of ASSERT, which cannot stand in a function that returns a number.
        EXPECT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        // The cast needs both enumerations to give a family the same value.
        const std::string text = Disassemble(compile->Kernel(), static_cast<Family>(family));
        size_t messages = 0;
        // Each search begins one letter after the last find, so a longer name that contains "send"
        // counts once.
        for (size_t at = text.find("send"); at != text.npos; at = text.find("send", at + 1))
            ++messages;
        return messages;
    };
    for (RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t channels : {kVertices, 8u}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << ", channels " << channels);
            // The store, the load and whatever else the kernel sends are in each count alike, so a
            // difference from this number belongs to the fence.
            const size_t plain = countMessages(family, channels, "");
            EXPECT_EQ(countMessages(family, channels, "Synchronise.allUavs"), plain + 1);
            // The sampler has a cache of its own, which earlier drivers empty.
            EXPECT_EQ(countMessages(family, channels, "Synchronise.fence"),
                      plain + (family == RenderCoreFamily::FamB ? 1 : 2));
            // A fence for the group alone adds no message here, where the program uses no memory
            // of a group.
            EXPECT_EQ(countMessages(family, channels, "Synchronise.group"), plain);
        }
}

} // namespace
} // namespace OXA::TestTools
