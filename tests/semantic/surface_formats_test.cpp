// What typed surfaces mean in each format. Their texels begin as bits, as the client's application wrote
// them.
#include "semantic/numbered_objects.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

#include <cmath>

namespace OXA::TestTools {
namespace {

// How a component's bits become what a shader reads; Meaning turns each of these into a dword.
// Integer passes the field on unchanged, whereas Signed extends its top bit.
enum class Value
{
    Float,
    Integer,
    Signed,
    Normalized,
    SignedNormalized,
};

// One row of the table below. The components lie one after another from bit 0 on, in the order of
// bits, so {11, 11, 10} puts the second at bit 11 and the third at bit 22.
struct Format
{
    uint32_t code;
    Value value;
    std::vector<uint32_t> bits; // of each component
    // Bind cuts texels into pieces of this size for families before FamD. At 32 a texel is left
    // whole on every family.
    uint32_t field;             // bits that each component of a readable format has
};

const Format kFormats[] = {
    {9, Value::Float, {32, 32, 32, 32}, 16},
    {10, Value::Signed, {32, 32, 32, 32}, 16},
    {11, Value::Integer, {32, 32, 32, 32}, 16},
    {26, Value::Float, {32, 32}, 16},
    {27, Value::Signed, {32, 32}, 16},
    {28, Value::Integer, {32, 32}, 16},
    {48, Value::Float, {16, 16, 16, 16}, 16},
    {49, Value::Signed, {16, 16, 16, 16}, 16},
    {51, Value::Normalized, {16, 16, 16, 16}, 16},
    {52, Value::SignedNormalized, {16, 16, 16, 16}, 16},
    {64, Value::Float, {16, 16}, 16},
    {65, Value::Signed, {16, 16}, 16},
    {67, Value::Normalized, {16, 16}, 16},
    {68, Value::SignedNormalized, {16, 16}, 16},
    {71, Value::Float, {16}, 16},
    {72, Value::Signed, {16}, 16},
    {74, Value::Normalized, {16}, 16},
    {75, Value::SignedNormalized, {16}, 16},
    {78, Value::Float, {11, 11, 10}, 32},
    {79, Value::Normalized, {10, 10, 10, 2}, 32},
    {81, Value::Integer, {10, 10, 10, 2}, 32},
    {97, Value::Signed, {8, 8, 8, 8}, 8},
    {99, Value::Normalized, {8, 8, 8, 8}, 8},
    {101, Value::SignedNormalized, {8, 8, 8, 8}, 8},
    {117, Value::Signed, {8, 8}, 8},
    {119, Value::Normalized, {8, 8}, 8},
    {120, Value::SignedNormalized, {8, 8}, 8},
    {123, Value::Signed, {8}, 8},
    {125, Value::Normalized, {8}, 8},
    {126, Value::SignedNormalized, {8}, 8},
};

// Bits from the lowest one on.
using Texel = std::array<uint32_t, 4>;
// Reads a field of up to 32 bits that starts below bit 128. Two neighbouring dwords are joined so
// that a field may cross their border; the last dword has no neighbour, hence the check against
// 96. The mask is built in 64 bits because a count of 32 would overflow a 32-bit shift.
uint32_t Take(const Texel& texel, uint32_t first, uint32_t count)
{
    const uint64_t dwords = texel[first / 32] | (first < 96 ? uint64_t{texel[first / 32 + 1]} << 32 : 0);
    return static_cast<uint32_t>(dwords >> first % 32 & ((uint64_t{1} << count) - 1));
}

// Each width has five bits of exponent with a bias of 15, so 16, 11 and 10 bits leave 10, 6 and 5
// for the mantissa. For example 0x3C00 in 16 bits has exponent 15 and mantissa 0, which gives 1024
// * 2^(15 - 15 - 10) = 1.
float SmallFloat(uint32_t value, uint32_t bits) // ten and eleven bits have no sign
{
    const uint32_t mantissaBits = bits == 16 ? 10 : bits - 5;
    const int exponent = value >> mantissaBits & 31;
    const uint32_t mantissa = value & ((1u << mantissaBits) - 1);
    // An exponent of zero marks a denormal: it has no hidden bit and scales as exponent 1 does. An
    // exponent of 31 gets no special treatment here, so MakeTexel must not produce it.
    const double size = std::ldexp(mantissa + (exponent ? 1u << mantissaBits : 0),
                                   std::max(exponent, 1) - 15 - static_cast<int>(mantissaBits));
    // Bit 15 is zero in the shorter floats because Take has masked them, so they come out
    // positive.
    return static_cast<float>(value >> 15 & 1 ? -size : size);
}

// Returns the dword that a shader should see for one field. Floats are returned as their bits, so
// that results are compared exactly and even a NaN equals itself.
uint32_t Meaning(Value value, uint32_t field, uint32_t bits)
{
    // Moves the field's top bit to bit 31 and lets the arithmetic shift copy it down again: 0x80
    // in 8 bits becomes 0x80000000 and then -128.
    const auto integer = static_cast<int32_t>(field << (32 - bits)) >> (32 - bits);
    switch (value) {
    case Value::Float:
        return bits == 32 ? field : std::bit_cast<uint32_t>(SmallFloat(field, bits));
    case Value::Integer:
        return field;
    case Value::Signed:
        return static_cast<uint32_t>(integer);
    case Value::Normalized:
        // Multiplies by the reciprocal; a division could round differently in the last bit, and
        // the tests compare every bit. The shift needs fewer than 32 bits, which holds for the
        // normalized formats of the table.
        return std::bit_cast<uint32_t>(static_cast<float>(field) *
                                       (1.0f / static_cast<float>((1u << bits) - 1)));
    default:
        // The lowest value lies just beyond the range: in 8 bits -128 / 127 is below -1 and is
        // clamped, so -128 and -127 both mean -1.
        return std::bit_cast<uint32_t>(std::max(
            -1.0f, static_cast<float>(integer) * (1.0f / static_cast<float>((1u << (bits - 1)) - 1))));
    }
}

// The four dwords that a load of the whole texel should give. Components that the format lacks
// read as 0, except for the last, which is 1 in the format's own kind: a format of one float gives
// (x, 0, 0, 1.0).
ObjectOutputs::value_type Expected(const Format& format, const Texel& texel)
{
    const bool isInteger = format.value == Value::Integer || format.value == Value::Signed;
    ObjectOutputs::value_type values = {0, 0, 0, isInteger ? 1 : std::bit_cast<uint32_t>(1.0f)};
    uint32_t first = 0;
    for (uint32_t c = 0; c < format.bits.size(); first += format.bits[c++])
        values[c] = Meaning(format.value, Take(texel, first, format.bits[c]), format.bits[c]);
    return values;
}

// The first slot of the UAVs among the bound surfaces, and the number of texels, which is also the
// number of objects: object i reads texel i.
constexpr uint32_t kUAVs = 32, kWidth = 16;

// The texels as a message reads them.
Surface Bind(const Format& format, RenderCoreFamily family, const std::vector<Texel>& texels)
{
    const bool isNormalized = format.value == Value::Normalized || format.value == Value::SignedNormalized;
    std::vector<uint32_t> dwords;
    for (const Texel& texel : texels) {
        const auto values = Expected(format, texel);
        // One dword for each piece, without conversion. Formats below 12 have 128 bits and give
        // eight pieces of 16, while the others give four. Missing components become zero pieces: a
        // single 8-bit component still yields four dwords.
        if (family < RenderCoreFamily::FamD && format.field < 32)
            for (uint32_t bit = 0; bit < (format.code < 12 ? 128 : 4 * format.field); bit += format.field)
                dwords.push_back(Take(texel, bit, format.field));
        else if (family == RenderCoreFamily::FamD && !isNormalized && format.field < 32)
            dwords.insert(dwords.end(), values.begin(), values.end()); // the hardware converts them
        else
            dwords.insert(dwords.end(), texel.begin(), texel.end());
    }
    Surface surface = Surface::Buffer(dwords);
    // An element is four dwords, so 16 texels make 16 elements, or 32 where each texel was cut
    // into eight pieces.
    surface.extent = {static_cast<unsigned>(dwords.size() / 4)};
    return surface;
}

// Gives the same texel for the same format and number. Number 0 sets every bit of each field,
// apart from what is cleared for short floats; higher numbers are scrambled together with the
// field's position, so that components differ.
Texel MakeTexel(const Format& format, uint32_t number)
{
    // Must begin as zero: the fields are merged in with OR, and the bits beyond the last component
    // have to stay clear.
    Texel texel{};
    uint32_t first = 0;
    for (uint32_t bits : format.bits) {
        uint32_t field = number == 0   ? ~0u
                         : number == 1 ? 1u << (bits - 1)
                                       : (number * 0x9E3779B9u + bits * first) * 0x85EBCA6Bu;
        // A 32-bit field is kept whole, since a mask made by shifting by 32 would be undefined.
        field = bits == 32 ? field : field >> 3 & ((1u << bits) - 1);
        // Clears the lowest bit of the exponent, which then is 30 at most. All ones in 16 bits
        // become 0xFBFF, or -65504. Floats of 32 bits are only passed on as bits and may be
        // anything.
        if (format.value == Value::Float && bits < 32) // neither infinite nor no number
            field &= ~(1u << (bits == 16 ? 10 : bits - 5));
        for (uint32_t bit = 0; bit < bits; ++bit)
            texel[(first + bit) / 32] |= (field >> bit & 1) << (first + bit) % 32;
        first += bits;
    }
    return texel;
}

// Compiles one small program that loads the same texel whole, with a swizzle and in part, and
// compares each object's outputs with Expected.
void CheckFormat(const Format& format, RenderCoreFamily family, uint32_t channels)
{
    std::vector<Texel> texels;
    for (uint32_t i = 0; i < kWidth; ++i)
        texels.push_back(MakeTexel(format, i));

    NumberedObjects compile(family, channels);
    compile->shader->bindings.layout.firstUAV = kUAVs;
    compile->shader->bindings.layout.lastUAV = kUAVs + 7;
    // The return type is Float for integer formats too, yet the expected values follow the format
    // alone.
    compile.Program().DeclareUAV(0, {.type = SHADER_RESOURCE_TYPE::Buffer,
                                     .returnType = SHADER_RESOURCE_RETURN_TYPE::Float,
                                     .format = static_cast<SURFACE_FORMAT>(format.code)});
    for (const uint32_t output : {1, 2})
        compile->shader->DeclareOutput(output, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, output);
    // The swizzle is applied before the mask: with wxyz, o1.y receives x and o1.z receives y. The
    // 7 in o2 shows whether a load of y alone leaves the other components as they were.
    compile.Write(R"(
        LoadUavTyped o0 = r0, u0
        LoadUavTyped o1.yz = r0, u0.wxyz
        Move o2 = 7
        LoadUavTyped o2.y = r0, u0.x)");
    ASSERT_EQ(compile->Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
    // Compiling may replace the UAV by one at another binding, so the texels can only be bound
    // afterwards, at the slot that the program really reads.
    const auto& substitutes = compile->shader->uavSubstitutes;
    const uint32_t binding = substitutes.Size() != 0 && substitutes[0].isValid ? substitutes[0].binding : 0;
    compile->surfaces[kUAVs + binding] = Bind(format, family, texels);
    const std::vector<ObjectOutputs> objects = compile.RunObjects(kWidth);
    for (uint32_t i = 0; i < kWidth; ++i) {
        const auto expected = Expected(format, texels[i]);
        EXPECT_EQ(objects[i][0], expected) << "texel " << i;
        // Only y and z of o1 are compared, as the program never writes its x and w.
        EXPECT_EQ(objects[i][1][1], expected[0]) << "texel " << i;
        EXPECT_EQ(objects[i][1][2], expected[1]) << "texel " << i;
        EXPECT_EQ(objects[i][2], (std::array{7u, expected[0], 7u, 7u})) << "texel " << i;
    }
}

TEST(SurfaceFormats, GiveTheirValues)
{
    for (const Format& format : kFormats)
        for (RenderCoreFamily family :
             {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
            for (uint32_t channels : {NumberedObjects::kVertices, kWidth}) {
                if (channels != kWidth && family == RenderCoreFamily::FamA) // whose vertices write nothing
                    continue;
                SCOPED_TRACE(testing::Message() << "format " << format.code << ", family " << int(family)
                                                << ", channels " << channels);
                CheckFormat(format, family, channels);
                // A failed ASSERT leaves only CheckFormat, so the loops must be stopped here; the
                // trace then names the one combination that failed.
                if (HasFailure())
                    return;
            }
}

// Several surfaces of any format and shape, which are read in part and in branches, beside others that are
// written.
class MixedSurfaces : Draws
{
public:
    MixedSurfaces(uint32_t seed, RenderCoreFamily family, uint32_t channels)
        : Draws(seed), compile_(family, channels)
    {
        compile_->shader->bindings.layout.firstUAV = kUAVs;
        compile_->shader->bindings.layout.lastUAV = kUAVs + 2 * kMost;
        for (const uint32_t temporary : {1, 2, 3, 4})
            compile_.Program().temporaries->Declare(temporary);
        // Turns the object's number into coordinates: r1 for extents of 4, 2, 2 and r2 for 8, 2.
        // Object 13 gets r1 = (1, 1, 1) and r2 = (5, 1), both of which are texel 13 when counted
        // row by row. r3 keeps one bit of the number in each component, and p0 is set where that
        // bit is clear.
        text_ = R"(
            And r1 = r0, (3, 4, 8, 0)
            ShiftRightLogical r1 = r1, (0, 2, 3, 0)
            And r2 = r0, (7, 8, 0, 0)
            ShiftRightLogical r2 = r2, (0, 3, 0, 0)
            And r3 = r0, (1, 2, 4, 8)
            CompareInt.Equal p0 = r3, 0)";
        // The count is drawn once, from 1 to kMost. Each call declares a surface and appends its
        // instructions to the text.
        for (uint32_t uav = 0, count = 1 + Below(kMost); uav < count; ++uav)
            AddSurface(uav);
    }

    // Compiles the text, binds the surfaces, runs the objects and compares. Binding has to follow
    // compiling, because the substitutes are known only then.
    void Check(OPTIMIZER_LEVEL level)
    {
        SCOPED_TRACE(text_);
        compile_.Write(text_);
        ASSERT_EQ(compile_->Compile(level), ErrorCode::Success);
        const auto& substitutes = compile_->shader->uavSubstitutes;
        for (const Read& read : reads_) {
            const bool isReplaced = read.uav < substitutes.Size() && substitutes[read.uav].isValid;
            Surface& surface =
                compile_->surfaces[kUAVs + (isReplaced ? substitutes[read.uav].binding : read.uav)];
            surface = Bind(*read.format, compile_->family, read.texels);
            // Elements for each texel: 2 where Bind cut it into eight pieces, otherwise 1. The
            // shape's first extent grows by it, so {8, 2} becomes {16, 2} and the elements of a
            // texel stay side by side.
            const unsigned width = surface.extent[0] / kWidth;
            surface.extent = read.shape->extent;
            surface.extent[0] *= width;
        }
        // Surfaces that are written stay at their own slots; only those that are read follow the
        // substitutes.
        for (const auto& [uav, shape] : written_) {
            compile_->surfaces[kUAVs + uav] = Surface::Typed(shape->extent);
        }
        const std::vector<ObjectOutputs> objects = compile_.RunObjects(kWidth);
        for (uint32_t i = 0; i < objects.size(); ++i) {
            for (uint32_t k = 0; k < reads_.size(); ++k) {
                const Read& read = reads_[k];
                const auto values = Expected(*read.format, read.texels[i]);
                for (uint32_t c = 0; c < 4; ++c) {
                    // A component is loaded if the mask has it and the read's condition holds for
                    // this object. Otherwise it keeps the 7 that was moved there first.
                    const bool isRead =
                        read.mask >> c & 1 && (read.condition == kAlways || !(i >> read.condition & 1));
                    EXPECT_EQ(objects[i][k][c], isRead ? values[read.swizzle[c]] : 7)
                        << "o" << k << "."
                        << "xyzw"[c] << " of object " << i;
                }
            }
            // Object i stored i + (0, 1, 2, 3) in its own texel, which takes four dwords whatever
            // the declared format.
            for (const auto& [uav, shape] : written_)
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(compile_->surfaces[kUAVs + uav].Dword(4 * i + c), i + c)
                        << "u" << uav << "."
                        << "xyzw"[c] << " of object " << i;
        }
    }

private:
    // The most surfaces in a program, and the condition of a read that has none: 0 to 3 choose a
    // bit of the object's number, 4 chooses no bit.
    static constexpr uint32_t kMost = 5, kAlways = 4;
    struct Shape
    {
        SHADER_RESOURCE_TYPE type;
        // The register that holds the coordinates for this shape.
        const char* place;
        std::vector<unsigned> extent;
    };
    // Each shape has 16 texels, one for each object. Reads and writes keep pointers into this
    // table, which lives as long as the program.
    static const inline Shape kShapes[] = {{SHADER_RESOURCE_TYPE::Buffer, "r0", {16}},
                                           {SHADER_RESOURCE_TYPE::Texture1D, "r0", {16}},
                                           {SHADER_RESOURCE_TYPE::Texture2D, "r2", {8, 2}},
                                           {SHADER_RESOURCE_TYPE::Texture2DArray, "r1", {4, 2, 2}},
                                           {SHADER_RESOURCE_TYPE::Texture3D, "r1", {4, 2, 2}}};
    // What Check needs to predict one output: the read at index k in reads_ belongs to output k.
    struct Read
    {
        uint32_t uav;
        const Format* format;
        const Shape* shape;
        uint32_t mask;
        std::array<uint32_t, 4> swizzle;
        uint32_t condition; // the bit of the object's number that must not be set
        std::vector<Texel> texels;
    };

    void AddSurface(uint32_t uav)
    {
        const Shape& shape = kShapes[Below(std::size(kShapes))];
        const Format& format = kFormats[Below(std::size(kFormats))];
        compile_.Program().DeclareUAV(uav, {.type = shape.type,
                                            .returnType = SHADER_RESOURCE_RETURN_TYPE::Float,
                                            .format = static_cast<SURFACE_FORMAT>(format.code)});
        const std::string number = std::to_string(uav), place = std::string(" = ") + shape.place + ", ";
        // About one surface in four is written instead of read. It takes no output, so the numbers
        // of outputs can fall behind those of the UAVs.
        if (Below(4) == 0) {
            written_.push_back({uav, &shape});
            text_ += "\nAddInt r4 = r0, (0, 1, 2, 3)\nStoreUavTyped u" + number + place + "r4";
            return;
        }
        // The draws within braces happen from left to right, so a seed gives the same program each
        // time. The mask is 1 to 15 and thus never empty.
        Read read{uav, &format, &shape, 1 + Below(15), {}, Below(5), {}};
        for (uint32_t i = 0; i < kWidth; ++i)
            read.texels.push_back(MakeTexel(format, i + Below(100)));
        // Taken before the read is appended, so it is the index that the read will have.
        const auto output = static_cast<uint32_t>(reads_.size());
        if (output != 0)
            compile_->shader->DeclareOutput(output, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW,
                                            output);
        // The swizzle names all four components, the mask only those that are written: a mask of 6
        // gives ".yz".
        std::string mask = ".", swizzle = ".";
        for (uint32_t c = 0; c < 4; ++c) {
            read.swizzle[c] = Below(4);
            swizzle += "xyzw"[read.swizzle[c]];
            if (read.mask >> c & 1)
                mask += "xyzw"[c];
        }
        const std::string load =
            "LoadUavTyped o" + std::to_string(output) + mask + place + "u" + number + swizzle;
        // The 7 is moved outside the condition, so that objects which skip the load also have a
        // known output.
        text_ += "\nMove o" + std::to_string(output) + " = 7\n";
        // The fifth letter only keeps the index valid for kAlways, where the bit isn't used.
        const std::string bit(1, "xyzwx"[read.condition]);
        // Both conditional forms load when the chosen bit is clear, one by a predicate and the
        // other by a branch, so Check needn't know which was drawn.
        text_ += read.condition == kAlways ? load
                 : Below(2)                ? "(p0." + bit + ") " + load
                                           : "If.Zero r3." + bit + "\n" + load + "\nEndIf";
        reads_.push_back(std::move(read));
    }

    NumberedObjects compile_;
    std::string text_;
    std::vector<Read> reads_;
    std::vector<std::pair<uint32_t, const Shape*>> written_;
};

TEST(SurfaceFormats, MixInRandomPrograms)
{
    for (const uint32_t seed : Seeds(60))
        for (const RenderCoreFamily family : kFamilies)
            for (const uint32_t channels : {NumberedObjects::kVertices, 8u, 16u}) {
                if (channels == NumberedObjects::kVertices && family == RenderCoreFamily::FamA)
                    continue;
                SCOPED_TRACE(testing::Message() << "program " << seed << ", family " << int(family)
                                                << ", channels " << channels);
                // Every family and channel count starts again from the same seed and so gets the
                // same program. The optimizer's level comes from the seed as well, so a failing
                // seed is repeated at its own level.
                MixedSurfaces(seed, family, channels).Check(static_cast<OPTIMIZER_LEVEL>(seed % 3));
                if (HasFailure())
                    return;
            }
}

} // namespace
} // namespace OXA::TestTools
