// What programs get from their textures, on both paths and at every width: the sampler of the thread model
// answers with a number that follows from all that it was asked.
#include "translate/texture_program.h"

#include <cmath>
#include <sstream>

namespace OXA::TestTools {
namespace {

using enum RenderCoreFamily;
using P = SampleParameter;
using Type = SHADER_RESOURCE_TYPE;

float Float(uint32_t bits) { return std::bit_cast<float>(bits); }

// One line of program text and the request that the sampler must receive for it. The tests below
// run each case for several targets and shapes, and build the expected request with Expect.
struct Case
{
    std::string text;
    SampleOperation operation;
    SampleLevel level;
    // Called after the coordinates are set, so it may also replace them, as the projected cases
    // do. Without a function nothing is added.
    std::function<void(SampleRequest&, const Inputs&)> parameters = {}; // beside the coordinates, v0
    std::vector<Shape> shapes = kFlat;
    // A bit mask: where bit c is set, component c must be 0 instead of the answer. 0b1100 expects
    // zeros in z and w.
    uint32_t zeros = 0; // components of the result
};

constexpr SampleLevel kImplicit = SampleLevel::Implicit, kGiven = SampleLevel::Given,
                      kBiased = SampleLevel::Biased, kGradients = SampleLevel::Gradients;
using Request = SampleRequest;
using V = Inputs;

// Takes the changes along x from v1 and those along y from v2, three components each, whatever the
// shape. Expect removes the surplus afterwards through DropMissing.
void AddGradients(Request& r, const V& v)
{
    r.Set(P::DuDx, v(1, 0)).Set(P::DvDx, v(1, 1)).Set(P::DrDx, v(1, 2));
    r.Set(P::DuDy, v(2, 0)).Set(P::DvDy, v(2, 1)).Set(P::DrDy, v(2, 2));
}

// A projected place, with an array's layer as it is.
void Project(Request& r, const V& v, const Shape& shape)
{
    // Replaces the coordinates that Expect has set by their quotients with v0.w. A 3D texture has
    // three of these; a 2D array has 3 - 1 = 2, and its layer stays undivided. Counting up from
    // P::U needs the enumerators of the coordinates to be consecutive.
    for (uint32_t c = 0; c < shape.coordinates - shape.isArray; ++c)
        r.Set(static_cast<P>(static_cast<uint32_t>(P::U) + c), v(0, c) / v(0, 3));
}

// clang-format off
const Case kSamples[] = {
    {"Sample o0 = v0, t2, s3", SampleOperation::Sample, kImplicit},
    {"SampleClamp o0 = v0, t2, s3, v1.y", SampleOperation::Sample, kImplicit,
     [](Request& r, const V& v) { r.Set(P::Clamp, v(1, 1)); }},
    {"SampleBias o0 = v0, t2, s3, v1.z", SampleOperation::Sample, kBiased,
     [](Request& r, const V& v) { r.Set(P::Bias, v(1, 2)); }},
    {"SampleBiasClamp o0 = v0, t2, s3, v1, v2", SampleOperation::Sample, kBiased,
     [](Request& r, const V& v) { r.Set(P::Bias, v(1, 0)).Set(P::Clamp, v(2, 0)); }},
    {"SampleLevel o0 = v0, t2, s3, v1", SampleOperation::Sample, kGiven,
     [](Request& r, const V& v) { r.Set(P::Level, v(1, 0)); }},
    {"SampleGradient o0 = v0, t2, s3, v1, v2", SampleOperation::Sample, kGradients, AddGradients},
    {"SampleGradientClamp o0 = v0, t2, s3, v1, v2, v3", SampleOperation::Sample, kGradients,
     [](Request& r, const V& v) { AddGradients(r, v); r.Set(P::Clamp, v(3, 0)); }},

    {"SampleCompare o0 = v0, t2, s3, v1", SampleOperation::Compare, kImplicit,
     [](Request& r, const V& v) { r.Set(P::Reference, v(1, 0)); }},
    {"SampleCompareClamp o0 = v0, t2, s3, v1, v2", SampleOperation::Compare, kImplicit,
     [](Request& r, const V& v) { r.Set(P::Reference, v(1, 0)).Set(P::Clamp, v(2, 0)); }},
    {"SampleCompareLevelZero o0 = v0, t2, s3, v1", SampleOperation::Compare, kGiven,
     [](Request& r, const V& v) { r.Set(P::Reference, v(1, 0)); }},
    {"SampleCompareBias o0 = v0, t2, s3, v1", SampleOperation::Compare, kBiased,
     [](Request& r, const V& v) { r.Set(P::Reference, v(1, 0)).Set(P::Bias, v(0, 3)); }},
    {"SampleCompareLevel o0 = v0, t2, s3, v1", SampleOperation::Compare, kGiven,
     [](Request& r, const V& v) { r.Set(P::Reference, v(1, 0)).Set(P::Level, v(0, 3)); }},
    {"SampleCompareGradient o0 = v0, t2, s3, v1, v2, v3", SampleOperation::Compare, kGradients,
     [](Request& r, const V& v) { AddGradients(r, v); r.Set(P::Reference, v(3, 0)); }},

    {"SampleProjected o0 = v0, t2, s3", SampleOperation::Sample, kImplicit,
     [](Request& r, const V& v) { Project(r, v, k3D); }, {k3D}},
    {"SampleProjected o0 = v0, t2, s3", SampleOperation::Sample, kImplicit,
     [](Request& r, const V& v) { Project(r, v, k2DArray); }, {k2DArray}},
    {"SampleBiasProjected o0 = v0, t2, s3, v1", SampleOperation::Sample, kBiased,
     [](Request& r, const V& v) { Project(r, v, k2D); r.Set(P::Bias, v(1, 0)); }, {k2D}},
    {"SampleLevelProjected o0 = v0, t2, s3, v1", SampleOperation::Sample, kGiven,
     [](Request& r, const V& v) { Project(r, v, k2D); r.Set(P::Level, v(1, 0)); }, {k2D}},
    {"SampleCompareProjected o0 = v0, t2, s3, v1", SampleOperation::Compare, kImplicit,
     [](Request& r, const V& v) { Project(r, v, k2D); r.Set(P::Reference, v(1, 0) / v(0, 3)); }, {k2D}},
    {"SampleCompareBiasProjected o0 = v0, t2, s3, v1, v2", SampleOperation::Compare, kBiased,
     [](Request& r, const V& v) { Project(r, v, k2D); r.Set(P::Bias, v(1, 0)).Set(P::Reference, v(2, 0) / v(0, 3)); }, {k2D}},
    {"SampleCompareLevelProjected o0 = v0, t2, s3, v1, v2", SampleOperation::Compare, kGiven,
     [](Request& r, const V& v) { Project(r, v, k2D); r.Set(P::Level, v(1, 0)).Set(P::Reference, v(2, 0) / v(0, 3)); }, {k2D}},

    {"Gather o0 = v0, t2, s3.z", SampleOperation::Gather, kImplicit,
     [](Request& r, const V&) { r.gatheredChannel = 2; }, {k2D, k2DArray}},
    {"GatherCompare o0 = v0, t2, s3, v1", SampleOperation::GatherCompare, kImplicit,
     [](Request& r, const V& v) { r.Set(P::Reference, v(1, 0)); }, {k2D, k2DArray}},
    {"MultiplyFloat r0 = v1, 8.0\nFloatToInt r0 = r0\nGatherOffset o0 = v0, -r0.yx, t2, s3.y", SampleOperation::Gather, kImplicit,
     [](Request& r, const V& v) { r.Set(P::OffsetU, -int(8 * v(1, 1))).Set(P::OffsetV, -int(8 * v(1, 0))).gatheredChannel = 1; },
     {k2D, k2DArray}},
    {"MultiplyFloat r0 = v1, 8.0\nFloatToInt r0 = r0\nGatherOffsetCompare o0 = v0, r0, t2, s3, v2.y", SampleOperation::GatherCompare, kImplicit,
     [](Request& r, const V& v) {
         // The program computes these offsets at run time, and the casts truncate towards zero
         // just as its FloatToInt does. Offsets are set as integers, the reference as a float.
         r.Set(P::OffsetU, int(8 * v(1, 0))).Set(P::OffsetV, int(8 * v(1, 1))).Set(P::Reference, v(2, 1));
     }, {k2D, k2DArray}},

    {"LevelOfDetail o0 = v0, t2, s3", SampleOperation::QueryLevel, kImplicit, {}, kFlat, 0b1100},
    {"LoadTexel o0 = v0, t2", SampleOperation::Load, kGiven,
     [](Request& r, const V& v) { r.sampler = 0; r.Set(P::Level, v(0, 3)); }},
};
// clang-format on

// Directions that the texture lacks have no gradients.
void DropMissing(SampleRequest& request, const Shape& shape)
{
    // An array's layer is a coordinate but no direction. A 1D array has one direction and loses
    // the V and R gradients, a 2D array loses those of R, and a 3D texture keeps them all. DuDx
    // and DuDy are not in the list, as one direction is left in any case.
    const unsigned directions = shape.coordinates - shape.isArray;
    for (P parameter : {P::DvDx, P::DvDy, P::DrDx, P::DrDy})
        if (directions < (parameter == P::DvDx || parameter == P::DvDy ? 2u : 3u))
            request[parameter] = 0;
}

// The samplers of these compare at a level only.
bool LacksComparedGradients(const Target& target) { return target.family == FamA; }

// Vertices have no neighbours, from which levels would follow.
bool HasOperation(const Case& test, const Target& target)
{
    // The comparison with gradients has its own test for these targets,
    // AreComparedAtTheLevelOfGradients, because the sampler there receives another request than
    // the one listed in kSamples.
    if (LacksComparedGradients(target) && test.text.starts_with("SampleCompareGradient"))
        return false;
    const bool gathers =
        test.operation == SampleOperation::Gather || test.operation == SampleOperation::GatherCompare;
    // Gathers count here although their level is listed as implicit: they are expected to work
    // without neighbours.
    const bool needsNoNeighbours = gathers || test.level == kGiven || test.level == kGradients;
    // Four-wide targets also leave out whatever clamps the level, even with gradients:
    // SampleGradient is tested there and SampleGradientClamp is not. The text is searched because
    // the case has no field for the clamp.
    return !target.IsVec4() || (needsNoNeighbours && test.text.find("Clamp") == std::string::npos);
}

// Builds the request that one object should send, in an order that matters: plain coordinates from
// v0, then the case's own parameters, which may overwrite them, and last the removal of gradients
// that the shape lacks.
SampleRequest Expect(const Case& test, const Shape& shape, const Inputs& inputs)
{
    SampleRequest request{test.operation, test.level, kFirstTexture + kTexture, kSampler};
    for (uint32_t c = 0; c < shape.coordinates; ++c)
        request.Set(static_cast<P>(static_cast<uint32_t>(P::U) + c), inputs(0, c));
    // An empty std::function throws when called, and plain samples have none.
    if (test.parameters)
        test.parameters(request, inputs);
    // Must follow the parameters, since AddGradients sets three directions for each shape.
    DropMissing(request, shape);
    return request;
}

// Checks both ends of a sample: the request that reached the sampler, and the answer in o0. The
// model derives the answer from the request, so a wrong parameter or a mixed-up channel shows in
// either place.
TEST(Textures, AreAskedForWhatTheProgramSays)
{
    for (const Target& target : kTargets)
        for (const Case& test : kSamples)
            for (const Shape& shape : test.shapes) {
                // The target decides whether a case exists, so it is skipped here before a program
                // is built.
                if (!HasOperation(test, target))
                    continue;
                SCOPED_TRACE(testing::Message() << test.text << ", type " << int(shape.type) << ", family "
                                                << int(target.family) << ", channels " << target.channels);
                TextureProgram program(target, shape, test.text);
                ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
                for (uint32_t object = 0; object < target.Objects(); ++object) {
                    // Inputs are made from the object's number, so the expected request uses the
                    // same values that the program read for this object.
                    const SampleRequest expected = Expect(test, shape, {object});
                    // Requests are recorded in the order of the objects, one for each, so the
                    // object's number is also the index. With fewer requests, at() throws instead
                    // of reading past the end.
                    ASSERT_EQ(program.compile.samples.at(object), expected) << "object " << object;
                    // The shift binds tighter than the mask: for LevelOfDetail, 0b1100 >> 2 & 1 is
                    // 1, so z must be 0, while x and y must hold the answer.
                    for (uint32_t c = 0; c < 4; ++c)
                        ASSERT_EQ(objects[object][0][c], test.zeros >> c & 1 ? 0 : expected.Component(c))
                            << "object " << object;
                }
            }
}

// By a direction, whose longest component becomes 1.
TEST(Textures, CubesAreAskedForWhatTheProgramSays)
{
    // Written into the third component of each direction, where it exceeds the first two from v0.
    // It is therefore the divisor for all of them.
    constexpr float kLength = 4;
    for (const Target& target : kTargets)
        for (const Case& test : kSamples)
            for (const Shape& shape : kCubes) {
                // Offsets and projections are left out here, and so are gradients and loads below.
                // Projection and gradients on cubes have tests of their own further down, since
                // their expected values need more than a division by the longest component.
                const bool isForPlanes = test.text.find("Offset") != std::string::npos ||
                                         test.text.find("Projected") != std::string::npos;
                if (!HasOperation(test, target) || isForPlanes || test.level == kGradients ||
                    test.operation == SampleOperation::Load)
                    continue;
                std::string text = test.text;
                // Replaces the first v0, which is the place to sample in the cases left over.
                // Operands behind it keep reading the inputs. As r1.w is still v0.w, a layer, bias
                // or level taken from there stays the same.
                text.replace(text.find("v0"), 2, "r1");
                SCOPED_TRACE(testing::Message() << text << ", type " << int(shape.type) << ", family "
                                                << int(target.family) << ", channels " << target.channels);
                TextureProgram program(target, shape, "Move r1 = v0\nMove r1.z = 4.0\n" + text);
                ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
                for (uint32_t object = 0; object < target.Objects(); ++object) {
                    const Inputs inputs{object};
                    SampleRequest expected = Expect(test, shape, inputs);
                    // Overwrites the three components of the direction with x / 4, y / 4 and 4 / 4
                    // = 1. The layer of a cube array, set by Expect as the fourth coordinate, is
                    // not divided.
                    expected.Set(P::U, inputs(0, 0) / kLength)
                        .Set(P::V, inputs(0, 1) / kLength)
                        .Set(P::R, 1.0f);
                    ASSERT_EQ(program.compile.samples.at(object), expected) << "object " << object;
                    for (uint32_t c = 0; c < 4; ++c)
                        ASSERT_EQ(objects[object][0][c], test.zeros >> c & 1 ? 0 : expected.Component(c))
                            << "object " << object;
                }
            }
}

// Sources are read and results written as by any other operation.
TEST(Textures, AnswerAsTheProgramWants)
{
    // Written to the whole of o0 first, so any component or object that the sample must not touch
    // can be told by this value.
    constexpr float kOld = 3;
    const std::string text = "Move o0 = 3.0\n"
                             "CompareFloat.Greater p0 = v0, 0.125\n" // of odd objects only
                             "(p0.x) SampleLevel sat o0.yw = -|v1.yzxw|, t2.wzyx, s3, -v2.y";
    for (const Target& target : kTargets) {
        SCOPED_TRACE(testing::Message()
                     << "family " << int(target.family) << ", channels " << target.channels);
        TextureProgram program(target, k2D, text);
        // The third offset has no direction in a 2D texture and must not appear in the request.
        program.Last().SetSourceAddressOffset(3, -2, 1);
        ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
        for (uint32_t object = 0; object < target.Objects(); ++object) {
            const Inputs inputs{object};
            SampleRequest expected{SampleOperation::Sample, kGiven, kFirstTexture + kTexture, kSampler};
            // Follows the source operand: the swizzle yzxw takes v1.y and v1.z, and the minus
            // applies after the absolute value. Leaving out the absolute value here relies on
            // inputs that are not negative.
            expected.Set(P::U, -inputs(1, 1)).Set(P::V, -inputs(1, 2)).Set(P::OffsetU, 3).Set(P::OffsetV, -2);
            expected.Set(P::Level, -inputs(2, 1));
            // Saturation is modelled by its upper bound alone, which is enough for answers that
            // are not below 0.
            const auto texel = [&](uint32_t c) {
                return std::bit_cast<uint32_t>(std::min(std::bit_cast<float>(expected.Component(c)), 1.0f));
            };
            const auto old = std::bit_cast<uint32_t>(kOld);
            // The mask yw and the swizzle wzyx work together: o0.y receives component 2 and o0.w
            // component 0. The predicate holds for odd objects, so even ones keep 3.0 throughout.
            const std::array<uint32_t, 4> wanted = {old, object % 2 ? texel(2) : old, old,
                                                    object % 2 ? texel(0) : old};
            // The request is expected of even objects too: the predicate shows in what is written,
            // not in what is asked.
            ASSERT_EQ(program.compile.samples.at(object), expected) << "object " << object;
            ASSERT_EQ(objects[object][0], wanted) << "object " << object;
        }
    }
}

// A level read from an input component that is declared but never written must become 0. One read
// from a written component must arrive unchanged.
TEST(Textures, HaveLevelZeroWhereNobodyWritesTheLevel)
{
    constexpr uint32_t kHalfWritten = 4;
    for (const Target& target : kTargets)
        for (const bool isWritten : {false, true}) {
            TextureProgram program(target, k2D,
                                   std::string("SampleLevel o0 = v0, t2, s3, v4.") + (isWritten ? "y" : "z"));
            // Declares x and y as written, so v4.y is a real value and v4.z is not.
            program.compile.shader->program->DeclareInput(kHalfWritten, SHADER_USAGE::None,
                                                          SHADER_MASK::X | SHADER_MASK::Y);
            // Fills z as well, so a program that really read the unwritten component would ask for
            // level 5 and fail the test.
            program.compile.inputs[kHalfWritten].fill({5, 5, 5, 5});
            ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            program.compile.RunObjects();
            EXPECT_EQ(Float(program.compile.samples.at(0)[P::Level]), isWritten ? 5 : 0);
        }
}

TEST(Textures, MoveTexelsOnChipsWhoseMessagesDoNot)
{
    // Runs the same load with and without the workaround. With it, the offsets must be added to
    // the coordinates; without it, they must travel as parameters of the message.
    for (const bool areMoved : {false, true}) {
        // The operand xxxx makes both coordinates and the level the same integer, so an offset
        // added to the wrong one is noticed.
        TextureProgram program({FamA, 0}, k2D, "FloatToInt r0 = v0.w\nLoadTexel o0 = r0.xxxx, t2");
        program.compile.compiler->flags.workarounds.Set(Workaround::NoTexelLoadOffsets, areMoved);
        program.Last().SetSourceAddressOffset(3, -2, 0);
        ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        program.compile.RunObjects();
        const auto place = static_cast<int>(Inputs{0}(0, 3));
        SampleRequest expected{SampleOperation::Load, kGiven, kFirstTexture + kTexture};
        // The flag counts as 0 or 1: with the workaround the coordinates are place + 3 and place -
        // 2, otherwise place itself. The level does not move in either case.
        expected.Set(P::U, place + 3 * areMoved).Set(P::V, place - 2 * areMoved).Set(P::Level, place);
        if (!areMoved)
            expected.Set(P::OffsetU, 3).Set(P::OffsetV, -2);
        EXPECT_EQ(program.compile.samples.at(0), expected);
    }
}

TEST(Textures, HaveNoLayersBehindTheLastOnChipsThatDoNotLookForIt)
{
    // Arrays of planes take their layer from the third component, 600, and arrays of cubes from
    // the fourth, 90. Both lie beyond the limit that is tested.
    for (const Shape& shape : {k2DArray, kCubes[1]})
        for (const bool isLimited : {false, true}) {
            TextureProgram program({FamB, 0}, shape,
                                   "Move r0 = (1.0, 0.5, 600.0, 90.0)\nSampleLevel o0 = r0, t2, s3, v1");
            program.compile.compiler->flags.workarounds.Set(Workaround::GatherClampsArrayIndex, isLimited);
            ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            program.compile.RunObjects();
            const bool isCube = shape.coordinates == 4;
            const SampleRequest& request = program.compile.samples.at(0);
            // The last layer of planes is 511. A cube takes six layers: number 84 ends at 84 * 6 +
            // 5 = 509, while 85 would reach 515. So 90 becomes 84 with the limit, and both indices
            // pass unchanged without it.
            EXPECT_EQ(Float(request[isCube ? P::A : P::R]), isCube      ? isLimited ? 84 : 90
                                                            : isLimited ? 511
                                                                        : 600);
        }
}

// Texels of 128 bits are bound as two before FamD, where only reads of typed surfaces put them together.
TEST(Textures, AreReadByTheSamplerWhereTheProgramWritesThem)
{
    // A program that reads a UAV is expected to load through the sampler, except for the wide
    // format on families other than FamD. There it must send no sampler request at all.
    constexpr uint32_t kFirstUAV = 40, kWide = 10;
    for (const Target& target : kTargets)
        for (uint32_t format : {0u, kWide}) {
            if (target.IsVec4() && target.family == FamA) // its vertices have no views
                continue;
            TextureProgram program(target, k2D, "FloatToInt r0 = v0.w\nLoadTexelUav o0 = r0.xxxx, u1.yxzw");
            program.compile.shader->bindings.layout.firstUAV = kFirstUAV;
            program.compile.shader->bindings.layout.lastUAV = kFirstUAV + 7;
            program.compile.shader->program->DeclareUAV(
                1, {.type = Type::Texture2D,
                    .returnType = SHADER_RESOURCE_RETURN_TYPE::SignedInteger,
                    .format = static_cast<SURFACE_FORMAT>(format)});
            // The texture for u1 lies one behind the first UAV. Its default values suffice, as
            // only the request and its answer are compared.
            program.compile.textures[kFirstUAV + 1] = {};
            ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            // Read after compiling, because the surface bound below needs the binding that the
            // compiled shader holds for u1.
            const auto& substitutes = program.compile.shader->uavSubstitutes;
            const bool isSplit = format == kWide && target.family != FamD;
            // The split case reads from a typed surface instead of the texture, so one must be
            // bound before the run. Its contents are not checked, only that the sampler stays
            // unused.
            if (isSplit)
                program.compile.surfaces[kFirstUAV + substitutes[1].binding] = Surface::Typed({128, 64});
            const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
            ASSERT_EQ(program.compile.samples.size(), isSplit ? 0 : target.Objects());
            // Runs over the recorded requests, so nothing is compared in the split case, where the
            // line above has required that there are none.
            for (uint32_t object = 0; object < program.compile.samples.size(); ++object) {
                SampleRequest expected{SampleOperation::Load, kGiven, kFirstUAV + 1};
                const int place = static_cast<int>(Inputs{object}(0, 3));
                expected.Set(P::U, place).Set(P::V, place).Set(P::Level, place);
                ASSERT_EQ(program.compile.samples[object], expected);
                // The operand's swizzle yxzw puts component 1 of the answer into o0.x.
                ASSERT_EQ(objects[object][0][0], expected.Component(1));
            }
        }
}

// Reading one sample takes two requests for each object: the first fetches control data for the
// place, and the second passes these on together with the number of the sample.
TEST(Textures, GiveSingleSamples)
{
    for (const Target& target : kTargets)
        for (const bool hasLevel : {false, true})
            for (const Shape& shape : {k2D, k2DArray}) {
                // The form with a level is tested on FamD alone, and not on four-wide targets.
                if (hasLevel && (target.family != FamD || target.IsVec4()))
                    continue;
                SCOPED_TRACE(testing::Message()
                             << "family " << int(target.family) << ", channels " << target.channels);
                TextureProgram program(target, shape,
                                       hasLevel ? "LoadMultisampleExtended o0 = v0, t2.yxzw, v1, v2"
                                                : "LoadMultisample o0 = v0, t2.yxzw, v1");
                ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
                ASSERT_EQ(program.compile.samples.size(), 2 * target.Objects());
                // Wide programs may send their requests in parts, with both kinds interleaved.
                // Partitioning puts the control requests first, and its stability keeps the
                // objects in order within each kind. Object i is then found at i and at Objects()
                // + i.
                std::ranges::stable_partition(program.compile.samples, [](const SampleRequest& request) {
                    return request.operation == SampleOperation::LoadSampleControl;
                });
                for (uint32_t object = 0; object < target.Objects(); ++object) {
                    const Inputs v{object};
                    SampleRequest expected{SampleOperation::LoadSampleControl, kGiven,
                                           kFirstTexture + kTexture};
                    expected.Set(P::U, v(0, 0)).Set(P::V, v(0, 1));
                    if (shape.isArray)
                        expected.Set(P::R, v(0, 2));
                    if (hasLevel)
                        expected.Set(P::Level, v(2, 0));
                    ASSERT_EQ(program.compile.samples[object], expected);
                    // Computed before the request is changed below, since the answer follows from
                    // all its parameters. These two words are what the second request must carry.
                    const uint32_t control[] = {expected.Component(0), expected.Component(1)};
                    // The second request repeats the place, and the level if there is one, and
                    // adds the sample from v1.w and the control data. These are stored as raw bits
                    // through the index operator, not converted by Set.
                    expected.operation = SampleOperation::LoadSample;
                    expected.Set(P::Sample, v(1, 3));
                    expected[P::Control] = control[0];
                    // FamD passes on both words of the control data; elsewhere the high one must
                    // stay 0.
                    expected[P::ControlHigh] = target.family == FamD ? control[1] : 0;
                    ASSERT_EQ(program.compile.samples[target.Objects() + object], expected);
                    ASSERT_EQ(objects[object][0][0], expected.Component(1));
                }
            }
}

// All faces of a cube have the same coordinates: the largest one of a direction is 1.
TEST(Textures, TakeDirectionsIntoCubes)
{
    // Combines negation, projection and the mapping to cubes. The source is -v0, so the divisor of
    // the projection is -v0.w, which is negative for positive inputs.
    for (const Target& target : kTargets)
        for (const Shape& shape : kCubes) {
            // Behind the sampler comes first the level, from v2, and then the reference, from v1.
            TextureProgram program(target, shape, "SampleCompareLevelProjected o0 = -v0, t2, s3, v2, v1");
            ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            program.compile.RunObjects();
            for (uint32_t object = 0; object < target.Objects(); ++object) {
                const Inputs v{object};
                SampleRequest expected{SampleOperation::Compare, kGiven, kFirstTexture + kTexture, kSampler};
                // A negative divisor turns the direction.
                const float factor = -1 / v(0, 2);
                // Negation and projection cancel each other's signs: the first coordinate becomes
                // v0.x / v0.z, and the third is exactly 1. The size of the projection's divisor
                // drops out when the direction is scaled to its longest component, which must be z
                // here.
                expected.Set(P::U, -v(0, 0) * factor)
                    .Set(P::V, -v(0, 1) * factor)
                    .Set(P::R, -v(0, 2) * factor);
                // The layer is negated with the operand but not divided.
                if (shape.isArray)
                    expected.Set(P::A, -v(0, 3));
                // The reference is divided by the projection's own divisor, -v0.w, and not by the
                // longest component. The level is not divided at all.
                expected.Set(P::Reference, v(1, 0) / -v(0, 3)).Set(P::Level, v(2, 0));
                ASSERT_EQ(program.compile.samples.at(object), expected);
            }
        }
}

using Vector = std::array<float, 4>;
// showpoint keeps the decimal point of whole numbers: without it, 1 would be written as an integer
// literal and its bits would not be those of 1.0. The constants used here fit into the default
// precision of six digits.
std::string TextOf(const Vector& v)
{
    std::ostringstream text;
    text << std::showpoint << "(" << v[0] << ", " << v[1] << ", " << v[2] << ", " << v[3] << ")";
    return text.str();
}

// A direction into each face, with the axes along its sides and how they are turned.
struct Face
{
    // The fourth component is no part of the direction; arrays of cubes take it as their layer.
    Vector direction;
    // Indices of components: the axis that chooses the face, then those that give the horizontal
    // and vertical coordinate on it.
    int major, s, t;
    float signS, signT;
};
// The position in this table is the expected number of the face: +x, -x, +y, -y, +z, -z. Two
// entries have equal components, where x must win over y and z, and y over z. The second entry
// gives 1 / 2 = 0.5 and -0.5 / 2 = -0.25 as its place on the face.
constexpr Face kFaces[] = {
    {{1, 1, 1, 3}, 0, 2, 1, -1, -1},        {{-2, 0.5f, 1, 3}, 0, 2, 1, 1, -1},
    {{0.5f, 2, 2, 3}, 1, 0, 2, 1, 1},       {{0.5f, -2, 1.5f, 3}, 1, 0, 2, 1, -1},
    {{0.25f, -0.5f, 4, 3}, 2, 0, 1, 1, -1}, {{0.25f, -0.5f, -4, 3}, 2, 0, 1, -1, -1},
};
// Changes of the direction from one pixel to the next, along x and y. They differ in each
// component, so exchanged axes or signs show up.
constexpr Vector kDx = {0.25f, -0.5f, 0.125f, 0}, kDy = {-0.0625f, 0.75f, 1, 0};

// How far a place on the face moves: the derivative of side / |major|.
std::array<float, 2> MoveOn(const Face& face, const Vector& change)
{
    // The quotient rule, with "away" as the change of |major|, hence its sign flip on negative
    // faces. For face 1 and kDx, major is 2 and away is -0.25. Along s this gives 0.125 / 2 + 1 *
    // 0.25 / 4 = 0.125.
    const float major = std::fabs(face.direction[face.major]);
    const float away = face.direction[face.major] < 0 ? -change[face.major] : change[face.major];
    const auto move = [&](int axis, float sign) {
        return sign * (change[axis] / major - face.direction[axis] * away / (major * major));
    };
    return {move(face.s, face.signS), move(face.t, face.signT)};
}

// With gradients, the program itself must find the face, the place on it and the derivatives
// there. Directions and gradients are constants, so the request of the first object stands for the
// others.
TEST(Textures, FindFacesOfCubesAndGradientsAlongTheirSides)
{
    for (const Target& target : kTargets)
        for (const Shape& shape : kCubes)
            for (const Face& face : kFaces) {
                // The loop variable must be a reference into kFaces, or this difference would not
                // be the index of the face.
                const auto number = &face - kFaces;
                SCOPED_TRACE(testing::Message() << "face " << number << ", family " << int(target.family)
                                                << ", channels " << target.channels);
                // One gradient comes from a register and the other as a literal, so both kinds of
                // operand are covered.
                TextureProgram program(target, shape,
                                       "Move r0 = " + TextOf(face.direction) + "\nMove r1 = " + TextOf(kDx) +
                                           "\nSampleGradient o0 = r0, t2, s3, r1, " + TextOf(kDy));
                ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                program.compile.RunObjects();
                const SampleRequest& request = program.compile.samples.at(0);
                const float major = std::fabs(face.direction[face.major]);
                // Compared with a tolerance of a few units in the last place, since the program
                // may round its divisions differently from the test.
                EXPECT_FLOAT_EQ(Float(request[P::U]), face.signS * face.direction[face.s] / major);
                EXPECT_FLOAT_EQ(Float(request[P::V]), face.signT * face.direction[face.t] / major);
                // Here the third coordinate is the number of the face, unlike in the tests without
                // gradients, where it is the longest component scaled to 1.
                EXPECT_EQ(Float(request[P::R]), static_cast<float>(number));
                EXPECT_EQ(Float(request[P::A]), shape.isArray ? face.direction[3] : 0);
                const auto dx = MoveOn(face, kDx), dy = MoveOn(face, kDy);
                EXPECT_FLOAT_EQ(Float(request[P::DuDx]), dx[0]);
                EXPECT_FLOAT_EQ(Float(request[P::DvDx]), dx[1]);
                EXPECT_FLOAT_EQ(Float(request[P::DuDy]), dy[0]);
                EXPECT_FLOAT_EQ(Float(request[P::DvDy]), dy[1]);
                // A place on a face has two directions, so the third gradients must be unset, also
                // where the shape is an array.
                EXPECT_EQ(request[P::DrDx] | request[P::DrDy], 0u);
            }
}

// Where the sampler cannot compare with gradients, the program must ask for the texture's size,
// compute the level from the longer gradient in texels, and compare at that level.
TEST(Textures, AreComparedAtTheLevelOfGradients)
{
    const std::string text =
        "\nSampleCompareGradient o0 = r0, t2, s3, " + TextOf(kDx) + ", " + TextOf(kDy) + ", v1";
    for (const Target& target : kTargets) {
        if (!LacksComparedGradients(target))
            continue;
        // Takes the length of the longer gradient in texels; the expected level is its binary
        // logarithm.
        const auto check = [&](const Shape& shape, const Vector& place, float length) {
            SCOPED_TRACE(testing::Message() << "type " << int(shape.type) << ", family " << int(target.family)
                                            << ", channels " << target.channels);
            TextureProgram program(target, shape, "Move r0 = " + TextOf(place) + text);
            program.compile.textures.begin()->second.size = {64, 32, 16};
            // The offset belongs to the comparison. It is set here to prove that the question for
            // the size does not inherit it.
            program.Last().SetSourceAddressOffset(3, 0, 0);
            ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            program.compile.RunObjects();
            // The size must be asked for first, as the level depends on it, and the comparison
            // must come last.
            const SampleRequest& question = program.compile.samples.front();
            EXPECT_EQ(question.operation, SampleOperation::Size);
            EXPECT_EQ(question[P::OffsetU], 0u);
            const SampleRequest& request = program.compile.samples.back();
            EXPECT_EQ(request.operation, SampleOperation::Compare);
            EXPECT_EQ(request.level, kGiven);
            // The last request belongs to the last object, an odd one, whose v1.x equals that of
            // object 1.
            EXPECT_EQ(Float(request[P::Reference]), Inputs{1}(1, 0));
            // A wider tolerance than above, because the logarithm is computed in the program as
            // well.
            EXPECT_NEAR(Float(request[P::Level]), std::log2(length), 1e-4f);
        };
        // With one direction, the x gradient is the longer one: 0.25 * 64 = 16 texels against
        // 0.0625 * 64 = 4, so the level is 4.
        check(kFlat[0], {}, 0.25f * 64);
        // Here the y gradient wins, with about 24.3 texels against 22.6. The layer's change of 1
        // must not count; in the 3D case below, the third component does, as 1 * 16.
        check(k2DArray, {}, std::hypot(0.0625f * 64, 0.75f * 32));
        check(k3D, {}, std::hypot(0.0625f * 64, 0.75f * 32, 1.0f * 16));
        // Coordinates on a face run from -1 to 1, so a width of 64 gives 32 texels for each unit.
        // Either gradient can be the longer one, depending on the face.
        for (const Face& face : kFaces) { // which is two wide
            const auto dx = MoveOn(face, kDx), dy = MoveOn(face, kDy);
            check(kCubes[0], face.direction,
                  32 * std::max(std::hypot(dx[0], dx[1]), std::hypot(dy[0], dy[1])));
        }
    }
}

// The status of a sample goes to a second destination, either straight to an output or through a
// register and CheckFullyMapped. Both ways must give the same result.
TEST(Textures, TellWhatIsMapped)
{
    for (uint32_t channels : {8, 16, 32})
        for (const std::string text :
             {"Sample.status o0.xy, o1.z = v0, t2, s3",
              "SampleGradient.status o0.xy, o1.z = v0, t2, s3, v1, v2",
              "Sample.status o0.xy, r1.y = v0, t2, s3\nCheckFullyMapped o1.z = r1.y"}) {
            SCOPED_TRACE(testing::Message() << text << ", channels " << channels);
            TextureProgram program({FamD, channels}, k2D, "Move o0 = 0\nMove o1 = 1\n" + text, 2);
            // The hole is named by the bits of v0.x of object 0. Even objects share this value and
            // must be told that their texels are not mapped; odd ones must not.
            program.compile.textures[kFirstTexture + kTexture].hole =
                std::bit_cast<uint32_t>(Inputs{0}(0, 0));
            ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
            const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
            for (uint32_t object = 0; object < channels; ++object) {
                const SampleRequest& request = program.compile.samples.at(object);
                EXPECT_EQ(objects[object][0],
                          (std::array{request.Component(0), request.Component(1), 0u, 0u}));
                // The status fills z alone, with 0 for a hole and all bits set otherwise. The
                // other components keep the 1 written before.
                EXPECT_EQ(objects[object][1], (std::array{1u, 1u, object % 2 ? ~0u : 0, 1u}));
            }
        }
    // Earlier families have no status, so compiling must fail there instead of dropping the second
    // result.
    TextureProgram earlier({FamC, 8}, k2D, "Sample.status o0, o1 = v0, t2, s3", 2);
    EXPECT_NE(earlier.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
}

// Descriptors name 16 samplers. Indices hold for all channels.
TEST(Textures, AreFoundThroughIndicesAndBehindTheFirstSamplers)
{
    // Program text with the texture and the sampler that its request must name. The last two
    // fields describe the program's declarations, which influence how samplers are laid out.
    struct Named
    {
        const char* text;
        uint32_t texture, sampler;
        bool indexesSamplers = false;
        uint32_t lastSampler = 0;
    };
    // r0.y is 4 and r0.z is 13 at run time. An index out of range ends at 15: 4 + 100 is too
    // large, and 4 - 5 = -1 is too large as an unsigned number. Where samplers are indexed and one
    // above 15 is declared, the expected number doubles, even for samplers named directly: s3
    // gives 6 and s17 gives 34. Without indexing, s21 remains 21.
    constexpr Named kNames[] = {
        {"SampleLevel o0 = v0, t2, s21, v1", 2, 21, false, 21},
        {"SampleLevel.2D o0 = v0, t0[r0.y+1], s3, v1", 5, 3},
        {"SampleLevel o0 = v0, t2, s0[r0.y], v1", 2, 4, true},
        {"SampleLevel.2D o0 = v0, t0[r0.y], s0[r0.y+1], v1", 4, 5, true},
        // Behind the last one there is nothing but the rest of the descriptor.
        {"SampleLevel o0 = v0, t2, s0[r0.y+100], v1", 2, 15, true},
        {"SampleLevel.2D o0 = v0, t0[r0.y], s0[r0.y-5], v1", 4, 15, true},
        // The rewrites of the program know these.
        {"MoveInt r1.x = 2\nSampleLevel.2D o0 = v0, t0[r1.x+3], s0[r1.x+1], v1", 5, 3, true},
        {"MoveInt r1.x = 2\nSampleLevel.2D o0 = v0, t0[r1.x], s0[r1.x+19], v1", 2, 42, true, 21},
        // These lie two places apart.
        {"SampleLevel o0 = v0, t2, s0[r0.y], v1", 2, 8, true, 17},
        {"SampleLevel o0 = v0, t2, s0[r0.z+1], v1", 2, 28, true, 17},
        {"SampleLevel o0 = v0, t2, s0[r0.y], v1\nSampleLevel o0 = v0, t2, s3, v1", 2, 6, true, 17},
        {"SampleLevel o0 = v0, t2, s0[r0.y], v1\nSampleLevel o0 = v0, t2, s17, v1", 2, 34, true, 17},
    };
    for (const Target& target : kTargets)
        for (const Named& test : kNames) {
            SCOPED_TRACE(testing::Message()
                         << test.text << ", last sampler " << test.lastSampler << ", family "
                         << int(target.family) << ", channels " << target.channels);
            // v0.x lies below 1 and truncates to 0, so r0 becomes (0, 4, 13, 0). Going through an
            // input keeps the compiler from knowing these indices, in contrast to the cases that
            // set r1.x by a literal.
            TextureProgram program(target, k2D,
                                   "FloatToInt r0 = v0.x\nAddInt r0 = r0, (0, 4, 13, 0)\n" +
                                       std::string(test.text));
            SShaderILState& state = *program.compile.shader->program;
            // The test sets this use itself, and it must be set before compiling, together with
            // the declaration of the last sampler.
            state.use.indexesSamplers = test.indexesSamplers;
            state.DeclareSampler(test.lastSampler, {});
            for (uint32_t texture : {4, 5})
                program.compile.textures[kFirstTexture + texture] = {};
            const ErrorCode status = program.compile.Compile(OPTIMIZER_LEVEL::Default);
            // FamA reaches 16 samplers at most. It must refuse to compile as soon as a higher one
            // is declared, even if the sampler that is used has a low number.
            if (target.family == FamA && (test.sampler >= 16 || test.lastSampler != 0)) {
                EXPECT_NE(status, ErrorCode::Success);
                continue;
            }
            ASSERT_EQ(status, ErrorCode::Success);
            program.compile.RunObjects();
            // Holds for the texts with two samples as well: the second overwrites o0, so the first
            // one is dead and must be gone.
            ASSERT_EQ(program.compile.samples.size(), target.Objects());
            for (const SampleRequest& request : program.compile.samples) {
                ASSERT_EQ(request.texture, kFirstTexture + test.texture);
                ASSERT_EQ(request.sampler, test.sampler);
            }
        }
}

// Messages take the index of a channel that the branch lets through.
TEST(Textures, AreFoundThroughIndicesInBranches)
{
    // Both arms contain the same sample, but with another index: r0.x is 1 or 2, so texture and
    // sampler are both 4 or both 5. An index taken from a channel that the branch has switched off
    // would name the wrong pair.
    const std::string sample = "SampleLevel.2D o0 = v0, t0[r0.x+3], s0[r0.x+3], 1.0\n";
    for (const Target& target : kTargets)
        for (OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
            SCOPED_TRACE(testing::Message() << "family " << int(target.family) << ", channels "
                                            << target.channels << ", level " << int(level));
            TextureProgram program(target, k2D,
                                   "MultiplyFloat r0 = v0, 8.0\nFloatToInt r0 = r0\n" // 1 or 2
                                   "CompareFloat.Greater r1 = v0, 0.125\nIf.NonZero r1.x\n" +
                                       sample + "Else\n" + sample + "EndIf");
            // Both kinds of indexing are marked by hand before compiling, since texture and
            // sampler are both found through r0.x.
            SShaderILState& state = *program.compile.shader->program;
            state.use.indexesResources = state.use.indexesSamplers = true;
            for (uint32_t texture : {4, 5})
                program.compile.textures[kFirstTexture + texture] = {};
            ASSERT_EQ(program.compile.Compile(level), ErrorCode::Success);
            program.compile.RunObjects();
            // Each object samples in exactly one arm, so both arms together must give one request
            // for each object.
            ASSERT_EQ(program.compile.samples.size(), target.Objects());
            for (const SampleRequest& request : program.compile.samples) {
                // Objects with 0.25 in v0.x have 0.25 * 8 + 3 = 5, and those with 0.125 have 4.
                // The coordinate in the request tells which kind of object sent it, so the order
                // of the arms does not matter.
                const uint32_t chosen = request[SampleParameter::U] == std::bit_cast<uint32_t>(0.25f) ? 5 : 4;
                ASSERT_EQ(request.texture, kFirstTexture + chosen);
                ASSERT_EQ(request.sampler, chosen);
            }
        }
}

// Pipelines hand over pointers to their tables of samplers.
TEST(Textures, FindTheSamplersOfPipelines)
{
    // Sampler numbers in requests count states of 16 bytes from kStates, while the places in a
    // table lie 64 bytes apart. The second table begins 0x400 bytes behind the first.
    constexpr uint32_t kStates = 0x3000, kPlaceBytes = 64, kStateBytes = 16;
    constexpr uint32_t kTables[] = {kStates, kStates + 0x400};
    for (const Target& target : kTargets) {
        if (target.family == FamA)
            continue;
        SCOPED_TRACE(testing::Message()
                     << "family " << int(target.family) << ", channels " << target.channels);
        // The samples write different halves of o0, so neither is dead and both requests can be
        // checked.
        TextureProgram program(target, k2D,
                               "SampleLevel o0.xy = v0, t2, s3, v1\nSampleLevel o0.zw = v0, t2, s9, v1");
        const auto input = MakeRef<CCompilerInput>();
        input->constantsInRegisters = true;
        // Registers 2 to 4 lie in table 0 and, below, 7 to 9 in table 1. So s3 is place 1 of the
        // first table and s9 is place 2 of the second.
        ASSERT_TRUE(Ok(input->samplers.PushBack({.table = 0, .firstRegister = 2, .count = 3})));
        ASSERT_TRUE(Ok(input->samplers.PushBack({.table = 1, .firstRegister = 7, .count = 3})));
        ASSERT_TRUE(Ok(input->resources.PushBack(
            {SBindingRecord::Kind::TableRange, kTexture, 0, 1, kFirstTexture + kTexture})));
        // Replaces the bindings as a whole, so the texture must be named again in the input's
        // resources.
        program.compile.shader->bindings = {.input = input};
        program.compile.shader->program->DeclareSampler(9, {});
        ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
        // The pointers are handed over for the run, after compiling, so the code cannot contain
        // them.
        program.compile.descriptors = {{kTables[0], kTables[1]}};
        program.compile.RunObjects();
        const std::vector<SampleRequest>& samples = program.compile.samples;
        // s3 is sampled first and s9 last. The first gives 64 / 16 = 4 and the second (0x400 +
        // 128) / 16 = 72.
        EXPECT_EQ(samples.front().sampler, 1 * kPlaceBytes / kStateBytes);
        EXPECT_EQ(samples.back().sampler, (kTables[1] - kStates + 2 * kPlaceBytes) / kStateBytes);
    }
}

// Whatever components stay away, the others come to their places.
TEST(Textures, ReturnWhatIsRead)
{
    // The masks 1 to 14 cover each choice of components that leaves at least one out. A compiler
    // may ask the sampler for fewer components, and the remaining ones must then not slide into
    // the gaps.
    for (const Target& target : kTargets)
        for (uint32_t mask = 1; mask < 15; ++mask)
            for (const Shape& shape : {kFlat[0], k2D, k2DArray}) {
                std::string components;
                // The names are joined in ascending order: mask 5 gives "xz", so the program
                // copies r1.x and r1.z and nothing else.
                for (uint32_t c = 0; c < 4; ++c)
                    if (mask >> c & 1)
                        components += "xyzw"[c];
                SCOPED_TRACE(testing::Message() << components << ", family " << int(target.family)
                                                << ", channels " << target.channels);
                const std::string text = "SampleLevel r1 = v0, t2, s3, v1\n Move o0 = 3.0\n Move o0.";
                TextureProgram program(target, shape, text + components + " = r1");
                ASSERT_EQ(program.compile.Compile(OPTIMIZER_LEVEL::Default), ErrorCode::Success);
                const std::vector<ObjectOutputs> objects = program.compile.RunObjects();
                for (uint32_t object = 0; object < target.Objects(); ++object)
                    for (uint32_t c = 0; c < 4; ++c)
                        ASSERT_EQ(objects[object][0][c], mask >> c & 1
                                                             ? program.compile.samples.at(object).Component(c)
                                                             : std::bit_cast<uint32_t>(3.0f))
                            << "object " << object;
            }
}

} // namespace
} // namespace OXA::TestTools
