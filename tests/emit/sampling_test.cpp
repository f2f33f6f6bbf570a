// What messages to the sampler ask for, on both paths: the model answers with a number that follows from the
// texture, the sampler and every parameter.
#include "ir/classes/message/sampling.h"
#include "shared/emit_harness.h"
#include "shared/folding.h"
#include "shared/kernel/number.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <bit>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;
using P = SampleParameter;
using Role = SamplerParameter;

// Indices from registers are added to these: an indexed texture is 20 + 3 = 23 and an indexed
// sampler 5 + 2 = 7. An index that got lost or was added twice would give another number.
constexpr uint32_t kBinding = 20, kIndex = 3, kSampler = 5, kFurtherSampler = 2;

// What an opcode asks the sampler for, and the parameters that it needs for that besides coordinates.
struct Meaning
{
    IROpcode opcode;
    SampleOperation operation;
    SampleLevel level;
    std::vector<P> parameters = {};
    // Families missing from the list are skipped by the test of all shapes; it does not check that
    // they refuse the opcode.
    std::vector<RenderCoreFamily> families = {FamA, FamB, FamC, FamD};
};

constexpr SampleLevel kImplicit = SampleLevel::Implicit, kGiven = SampleLevel::Given;
const std::vector<P> kAllGradients = {P::DuDx, P::DuDy, P::DvDx, P::DvDy, P::DrDx, P::DrDy};
const std::vector<P> kComparedGradients = {P::Reference, P::DuDx, P::DuDy, P::DvDx,
                                           P::DvDy,      P::DrDx, P::DrDy};

// clang-format off
const Meaning kMeanings[] = {
    {Sample,                     SampleOperation::Sample,        kImplicit},
    {SampleBias,                 SampleOperation::Sample,        SampleLevel::Biased, {P::Bias}},
    {SampleLod,                  SampleOperation::Sample,        kGiven, {P::Level}},
    {SampleGradient,             SampleOperation::Sample,        SampleLevel::Gradients, kAllGradients},
    {SampleCompare,              SampleOperation::Compare,       kImplicit, {P::Reference}},
    {SampleCompareBias,          SampleOperation::Compare,       SampleLevel::Biased, {P::Reference, P::Bias}},
    {SampleCompareLod,           SampleOperation::Compare,       kGiven, {P::Reference, P::Level}},
    {SampleGradientCompare,      SampleOperation::Compare,       SampleLevel::Gradients, kComparedGradients},
    {SampleCompareAlternate,     SampleOperation::Compare,       kImplicit, {P::Reference}},
    {SampleCompareBiasAlternate, SampleOperation::Compare,       SampleLevel::Biased, {P::Reference, P::Bias}},
    {SampleCompareLodAlternate,  SampleOperation::Compare,       kGiven, {P::Reference, P::Level}},
    {SampleGather,               SampleOperation::Gather,        kImplicit},
    {SampleGatherCompare,        SampleOperation::GatherCompare, kImplicit, {P::Reference}},
    {SampleGatherOffset,         SampleOperation::Gather,        kImplicit, {P::OffsetU, P::OffsetV}},
    {SampleGatherOffsetCompare,  SampleOperation::GatherCompare, kImplicit, {P::Reference, P::OffsetU, P::OffsetV}},
    {SampleQueryLod,             SampleOperation::QueryLevel,    kImplicit},
    {SampleLodZero,              SampleOperation::Sample,        kGiven, {}, {FamD}},
    {SampleCompareLodZero,       SampleOperation::Compare,       kGiven, {P::Reference}, {FamD}},

    {SampleLoadBuffer,             SampleOperation::Load,              kGiven},
    {SampleLoad,                   SampleOperation::Load,              kGiven, {P::Level}},
    {SampleLoadUav,                SampleOperation::Load,              kGiven, {P::Level}},
    {SampleLoadLodZero,            SampleOperation::Load,              kGiven, {}, {FamD}},
    {SampleLoadMultisample,        SampleOperation::LoadSample,        kGiven, {P::Sample, P::Control}},
    {SampleLoadMultisampleWide,    SampleOperation::LoadSample,        kGiven, {P::Sample, P::Control, P::ControlHigh}, {FamD}},
    {SampleLoadMultisampleWideLod, SampleOperation::LoadSample,        kGiven, {P::Sample, P::Control, P::ControlHigh, P::Level}, {FamD}},
    {SampleMultisampleControl,     SampleOperation::LoadSampleControl, kGiven},
    {SampleMultisampleControlLod,  SampleOperation::LoadSampleControl, kGiven, {P::Level}, {FamD}},
};

// Names of the library for what the model calls the same.
constexpr std::pair<P, Role> kRoles[] = {
    {P::U, Role::U}, {P::V, Role::V}, {P::R, Role::R}, {P::A, Role::Q},
    {P::Level, Role::Level}, {P::Bias, Role::Bias}, {P::Clamp, Role::Clamp}, {P::Reference, Role::Reference},
    {P::DuDx, Role::DuDx}, {P::DuDy, Role::DuDy}, {P::DvDx, Role::DvDx}, {P::DvDy, Role::DvDy},
    {P::DrDx, Role::DrDx}, {P::DrDy, Role::DrDy}, {P::OffsetU, Role::OffsetU}, {P::OffsetV, Role::OffsetV},
    {P::Sample, Role::SampleIndex}, {P::Control, Role::Control}, {P::ControlHigh, Role::ControlHigh},
};
// clang-format on

bool IsLoad(SampleOperation operation)
{
    // Relies on the order of SampleOperation: Load and what follows it, except QueryLevel. Loads
    // take whole numbers and no sampler; ValueOf and both check functions go by this.
    return operation >= SampleOperation::Load && operation != SampleOperation::QueryLevel;
}

// Differs for each parameter and each channel.
uint32_t ValueOf(SampleOperation operation, P parameter, uint32_t channel)
{
    const auto number = static_cast<uint32_t>(parameter);
    // Offsets stay within 0 to 15, so 16 channels differ from one another, but an offset may equal
    // that of another parameter.
    if (parameter == P::OffsetU || parameter == P::OffsetV)
        return (number + channel) % 16;
    // With channels below 16, a parameter has the numbers from number * 16 + 1 to number * 16 +
    // 16. Parameter 2 thus has 33 to 48, and ranges don't overlap.
    if (IsLoad(operation))
        return number * 16 + channel + 1;
    // Sixteen channels add at most 16/32, so no value reaches the next parameter, and steps of
    // 1/32 are exact here: parameter 3 in channel 7 is 3.25.
    return std::bit_cast<uint32_t>(static_cast<float>(number) + static_cast<float>(channel + 1) / 32);
}

// Knows a single resource, number 3 in slot 9. A Sampling with another pair finds no binding, so
// the cases below have to use this one.
class Bindings : public IResourceBindings
{
    std::optional<ResourceBinding> Find(ILRegister kind, uint32_t number, uint32_t slot) const override
    {
        if (kind != ILRegister::Resource || number != 3 || slot != 9)
            return std::nullopt;
        return ResourceBinding{kBinding, 8};
    }
};

struct Case
{
    RenderCoreFamily family;
    const Meaning* meaning;
    uint32_t width = 8;
    uint8_t group = 0;
    Sampling sampling = {.number = 3, .slot = 9, .sampler = kSampler};
    bool isOverlaid = false; // values lie in the payload already
};

// Creates the message of a case, then lets Put write values to the registers and to the request
// that the message should amount to. The stage points at the bindings member, so a harness must
// stay where it was built. Message and Put need ir, which is null when creation is refused.
class SamplingHarness : public EmitHarness
{
public:
    explicit SamplingHarness(const Case& test) : EmitHarness(test.family), test(test)
    {
        emitter.stage.resources = &bindings;
        const Sampling& sampling = test.sampling;
        texture = kBinding + sampling.hasResourceIndex * kIndex;
        units.textures[texture] = {.coordinates = sampling.coordinates, .isArray = sampling.isArray};
        ir = Create(test.meaning->opcode, test.width, {.registers = test.width / 8, .sampling = &sampling});
        if (!ir)
            return;
        ir->channelGroup = test.group;
        // Sources move before they are filled: the writes below and in Put look up the registers
        // anew and so reach the final place.
        if (test.isOverlaid)
            Overlay();
        const CIRSample& message = Message();
        if (sampling.hasResourceIndex)
            registers.general[ir->Source(message.ResourceIndexSource()).reg].fill(kIndex);
        // The sampler's index is handed over shifted by eight bits, 2 << 8 = 0x200, and must still
        // lead to sampler 7.
        if (sampling.hasSamplerIndex)
            registers.general[ir->Source(message.SamplerIndexSource()).reg].fill(kFurtherSampler << 8);
    }

    const CIRSample& Message() const { return As<CIRSample>(*ir); }

    // Every second value goes where the allocator may put it.
    void Overlay()
    {
        const SIRDestination& payload = ir->Destination(1);
        // Destination 1 is the payload. Where an offset is tied to the first register of a source
        // with an even number, that source is placed there; a second register follows from the
        // first. Sources with odd numbers stay outside, so the same message has values in place
        // and values to move.
        for (uint32_t offset = 0; offset < payload.span; ++offset) {
            const SIRTie tie = ir->GetTiedSource(1, offset);
            if (tie && tie.offset == 0 && tie.source % 2 == 0)
                ir->Source(tie.source).reg = payload.reg + offset;
        }
    }

    void Put(P parameter, SampleRequest& request, uint32_t channel)
    {
        // Finds the library's name for the parameter, then the source that has it. Without such a
        // source both the registers and the request stay as they are, so callers may offer
        // parameters that the shape or the opcode lacks.
        for (const auto& [name, role] : kRoles) {
            const uint32_t source = name == parameter ? Message().SourceOf(role) : CIRSample::kNoParameter;
            if (source == CIRSample::kNoParameter)
                continue;
            const uint32_t value = ValueOf(test.meaning->operation, parameter, channel);
            registers.general[ir->Source(source).reg + channel / 8][channel % 8] = value;
            request[parameter] = value;
        }
    }

    const Case test;
    const Bindings bindings;
    uint32_t texture;
    RefPtr<CIRInstruction> ir;
};

std::ostream& operator<<(std::ostream& out, const Case& test)
{
    const Sampling& s = test.sampling;
    return out << TraitsOf(test.meaning->opcode).name << ", family " << int(test.family) << ", width "
               << test.width << ", group " << int(test.group) << ", coordinates " << int(s.coordinates)
               << (s.isArray ? " of an array" : "") << ", clamp " << s.hasClamp << ", components "
               << int(s.components) << ", indices " << s.hasResourceIndex << s.hasSamplerIndex
               << ", overlaid " << test.isOverlaid;
}

// Builds the request that a channel should make and compares the answer to it with what the
// registers hold after the run. A swapped parameter or a wrong texture shows up in that number,
// without a look at the message's layout. The default channels lack bits 0, 2, 5, 8, 11 and 14, so
// either half has disabled lanes.
void Check(const Case& test, uint32_t channels = 0xB6DA)
{
    SCOPED_TRACE(test);
    const Sampling& sampling = test.sampling;
    const IRHome place(test.family);
    // A message with too many parameters for this width must be refused, and then there is nothing
    // to run. Callers can therefore try both widths without knowing the limits.
    if (test.width > WidestSample(test.meaning->opcode, place.home.generation, sampling)) {
        const SIRArguments arguments{.registers = test.width / 8, .sampling = &sampling};
        EXPECT_FALSE(CreateInstruction(place, test.meaning->opcode, test.width, arguments));
        return;
    }
    SamplingHarness harness(test);
    ASSERT_TRUE(harness.ir);
    SampleRequest asked{test.meaning->operation, test.meaning->level, harness.texture};
    if (!IsLoad(asked.operation))
        asked.sampler = kSampler + sampling.hasSamplerIndex * kFurtherSampler;
    asked.gatheredChannel = sampling.gatheredComponent.value_or(0);

    std::vector<SampleRequest> requests(test.width, asked);
    for (uint32_t channel = 0; channel < test.width; ++channel) {
        SampleRequest& request = requests[channel];
        // Constant offsets are sign-extended, so -8 is 0xFFFFFFF8. They are set before the calls
        // to Put, which replace them for opcodes with offsets in registers; the other order would
        // lose those. The sum needs the three offsets to be neighbours in SampleParameter.
        for (uint32_t i = 0; i < 3; ++i)
            request.parameters[static_cast<size_t>(P::OffsetU) + i] =
                static_cast<uint32_t>(sampling.offsets[i]);
        for (P parameter : {P::U, P::V, P::R, P::A, P::Clamp})
            harness.Put(parameter, request, channel);
        for (P parameter : test.meaning->parameters)
            harness.Put(parameter, request, channel);
    }

    const Registers after = harness.Run(*harness.ir, channels);
    const uint32_t result = harness.ir->Destination(0).reg, r = test.width / 8;
    const bool hasStatus = sampling.returnsStatus;
    // Two layouts are accepted: four components with gaps for the unwanted, or the wanted ones
    // closed up. With components 0b0101 and 16 lanes, component 2 starts at result + 4 with gaps
    // and at result + 2 without.
    const bool hasGaps = harness.ir->Destination(0).span == 4 * r + hasStatus;
    // The status takes one more register behind the components and has a bit per lane, set where
    // the lane is enabled: in group 0 that is 0xB6DA for width 16 and 0xDA for width 8.
    if (hasStatus) {
        EXPECT_EQ(after.general[result + harness.ir->Destination(0).span - 1][0],
                  channels >> 8 * test.group & ((1u << test.width) - 1));
    }
    for (uint32_t channel = 0; channel < test.width; ++channel) {
        const bool isEnabled = channels >> (8 * test.group + channel) & 1;
        // Here place counts the components that own registers, gaps included, and hides the IRHome
        // of the same name above.
        for (uint32_t component = 0, place = 0; component < 4; ++component) {
            const bool isWanted = sampling.components >> component & 1;
            if (!isWanted && !hasGaps)
                continue;
            const uint32_t reg = result + place++ * r + channel / 8;
            EXPECT_EQ(after.general[reg][channel % 8], isEnabled && isWanted
                                                           ? requests[channel].Component(component)
                                                           : harness.registers.general[reg][channel % 8])
                << "channel " << channel << ", component " << component;
        }
    }
}

// The opcode must be listed in kMeanings, because the result of the search is dereferenced at
// once.
const Meaning& MeaningOf(IROpcode opcode) { return *std::ranges::find(kMeanings, opcode, &Meaning::opcode); }

// Every message of every generation, for all shapes of textures.
TEST(Sampling, AsksForWhatItsParametersSay)
{
    // The count of coordinates includes the index of an array: {2, true} is one direction and an
    // index, {4, true} three directions and an index.
    struct
    {
        uint8_t coordinates;
        bool isArray;
    } constexpr kShapes[] = {{1, false}, {2, true}, {2, false}, {3, true}, {3, false}, {4, true}};
    for (RenderCoreFamily family : kFamilies)
        for (const Meaning& meaning : kMeanings)
            for (const auto& shape : kShapes) {
                if (std::ranges::find(meaning.families, family) == meaning.families.end())
                    continue;
                Case test{.family = family, .meaning = &meaning};
                test.sampling.coordinates = shape.coordinates;
                test.sampling.isArray = shape.isArray;
                for (uint32_t width : {8, 16})
                    for (bool isOverlaid : {false, true}) {
                        test.width = width;
                        // Group 1 comes with the overlaid case of width 8, which covers channels 8
                        // to 15 without another loop. Width 16 stays in group 0 and has both
                        // halves anyway.
                        test.group = width == 8 && isOverlaid;
                        test.isOverlaid = isOverlaid;
                        Check(test);
                        if (HasFailure())
                            return;
                    }
            }
}

// What a header says, and indices that only the run time knows.
TEST(Sampling, PassesOnOffsetsComponentsAndIndices)
{
    for (RenderCoreFamily family : kFamilies)
        for (uint32_t width : {8, 16}) {
            // Starts from a plain case and lets change alter nothing but its Sampling. Should the
            // message become too long for 16 lanes, Check expects the refusal instead.
            const auto check = [&](IROpcode opcode, auto change) {
                Case test{.family = family, .meaning = &MeaningOf(opcode), .width = width};
                change(test.sampling);
                Check(test);
            };
            check(SampleLod, [](Sampling& s) { s.offsets = {1, -8, 7}; });
            check(SampleGather, [](Sampling& s) { s.gatheredComponent = 2; });
            check(Sample, [](Sampling& s) { s.hasClamp = true; });
            check(SampleCompare, [](Sampling& s) { s.hasClamp = s.isArray = true; });
            // One component, three in a row, two with a gap between them and the last alone:
            // together they show whether unwanted components are left out at the right place.
            for (uint8_t components : {0b0001, 0b0111, 0b0101, 0b1000})
                check(Sample, [&](Sampling& s) { s.components = components; });
            check(SampleLod, [](Sampling& s) { s.hasResourceIndex = true; });
            check(SampleLod, [](Sampling& s) { s.hasSamplerIndex = true; });
            check(SampleLod, [](Sampling& s) {
                s.hasResourceIndex = s.hasSamplerIndex = true;
                s.components = 0b1010;
            });
        }
}

// Whether the texels have memory, beside the sample.
TEST(Sampling, TellsWhatIsMapped)
{
    for (uint32_t width : {8, 16})
        for (uint8_t components : {0b1111, 0b0101}) {
            Case test{.family = FamD, .meaning = &MeaningOf(SampleLod), .width = width};
            test.sampling.returnsStatus = true;
            test.sampling.components = components;
            Check(test);
        }
    const Sampling asked{.returnsStatus = true};
    const Emission early(FamC);
    EXPECT_FALSE(CreateInstruction(early, SampleLod, 8, {.sampling = &asked}));
}

TEST(Sampling, GoesStraightToTheRenderTarget)
{
    constexpr uint32_t kChannels = 0xB6DA, kTarget = 30;
    for (RenderCoreFamily family : {FamC, FamD}) {
        Case test{.family = family, .meaning = &MeaningOf(Sample), .width = 16};
        // The answer goes on to the target at binding 30 and the thread ends there, so the test
        // compares written pixels instead of registers.
        test.sampling.goesToTarget = test.sampling.endsThread = true;
        SamplingHarness harness(test);
        SStageBindingLayout layout{};
        layout.firstRenderTarget = kTarget;
        harness.emitter.stage.layout = &layout;
        harness.emitter.stage.renderTargets = 1;
        std::vector<PixelWrite> expected;
        for (uint32_t channel = 0; channel < 16; ++channel) {
            SampleRequest request{SampleOperation::Sample, kImplicit, harness.texture, kSampler};
            harness.Put(P::U, request, channel);
            harness.Put(P::V, request, channel);
            // The coordinates are written before this test, so a disabled channel has real values
            // too and would appear as a surplus pixel if it were sent.
            if (!(kChannels >> channel & 1))
                continue;
            expected.push_back({.binding = kTarget, .pixel = channel, .isLastTarget = true});
            for (uint32_t c = 0; c < 4; ++c)
                expected.back().color[c] = request.Component(c);
        }
        // The instruction acts outside the registers, so nothing may drop it for want of a reader
        // or move it elsewhere.
        EXPECT_TRUE(harness.ir->MustKeep() && !harness.ir->IsMovable());
        harness.Run(*harness.ir, kChannels);
        EXPECT_EQ(harness.units.pixels, expected);
    }
}

uint32_t ToHalf(uint32_t value)
{
    return static_cast<uint32_t>(RoundToBits(FromBits(value, Type::F32).real, Type::F16, Rounding::Even));
}

// Values of 16 bits, side by side in one register.
TEST(Sampling, ReturnsHalves)
{
    for (RenderCoreFamily family : {FamC, FamD})
        for (uint32_t width : {8, 16}) {
            const Case test{.family = family, .meaning = &MeaningOf(SampleLod), .width = width};
            SamplingHarness harness(test);
            // The destination is rewritten before the run: 16 halves fill one register, so four
            // components need four registers, and width 8 uses the lower half of each.
            SIRDestination& answer = harness.ir->Destination(0);
            answer.packing = Packing::Word;
            answer.halfStride = true;
            answer.span = 4;
            std::vector<SampleRequest> requests(width,
                                                {SampleOperation::Sample, kGiven, harness.texture, kSampler});
            for (uint32_t channel = 0; channel < width; ++channel)
                for (P parameter : {P::U, P::V, P::Level})
                    harness.Put(parameter, requests[channel], channel);
            const Registers after = harness.Run(*harness.ir);
            // Two lanes share a dword: channel 5 is the upper half of dword 2.
            for (uint32_t channel = 0; channel < width; ++channel)
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(after.general[answer.reg + c][channel / 2] >> 16 * (channel % 2) & 0xFFFF,
                              ToHalf(requests[channel].Component(c)))
                        << int(family) << " width " << width << " channel " << channel << " component " << c;
        }
}

// Constants need no registers; FamD's messages for level 0 are shorter. Nobody notices either.
TEST(Sampling, IsShorterWithConstants)
{
    // The same bits serve as a float or a whole number, depending on the opcode. Their meaning has
    // no weight, since both runs get them.
    constexpr uint32_t kValue = 0x40600000;
    for (RenderCoreFamily family : {FamB, FamD})
        for (IROpcode opcode : {SampleLoad, SampleLod, SampleCompareLod, SampleBias}) {
            SCOPED_TRACE(testing::Message() << TraitsOf(opcode).name << int(family));
            Case test{.family = family, .meaning = &MeaningOf(opcode), .width = 16};
            test.sampling.hasResourceIndex = true;
            test.sampling.components = 0b0101;
            SamplingHarness harness(test);
            CConstantRegisterTable constants;
            // Writes the value to both registers of a source with 16 lanes and enters it in the
            // table. The two have to agree, or the runs would differ for a reason other than the
            // folding.
            const auto know = [&](uint32_t source, uint32_t value) {
                const uint32_t reg = harness.ir->Source(source).reg;
                harness.registers.general[reg].fill(value);
                harness.registers.general[reg + 1].fill(value);
                EXPECT_TRUE(Ok(constants.Insert(reg, {value})));
            };
            know(harness.Message().SourceOf(Role::V), kValue);
            know(harness.Message().ResourceIndexSource(), kIndex);
            const bool hasLevel = opcode != SampleBias;
            if (hasLevel)
                know(harness.Message().SourceOf(Role::Level), 0);

            // The destination is copied and the first run made before Fold, which is handed the
            // instruction itself.
            const SIRDestination answer = harness.ir->Destination(0);
            const Registers expected = harness.Run(*harness.ir);
            const Folding::Folded folded = Folding::Fold(harness.ir, 0, constants, Folding::kStrict);
            ASSERT_TRUE(folded.instruction && folded.isChanged);
            // A level known to be 0 must lead to an opcode without a level, and kMeanings has
            // those for FamD alone. SampleBias has no level, so it keeps its opcode in both
            // families, though its other constants still make isChanged true.
            EXPECT_EQ(folded.instruction->opcode != opcode, hasLevel && family == FamD);
            EXPECT_EQ(folded.instruction->Destination(0), answer);
            const Registers actual = harness.Run(*folded.instruction);
            for (uint32_t i = 0; i < answer.span; ++i)
                EXPECT_EQ(actual.general[answer.reg + i], expected.general[answer.reg + i]);
        }
}

// Where vec4 code has the parameters of an object: source and component.
struct Vec4Meaning
{
    IROpcode opcode;
    SampleOperation operation;
    SampleLevel level;
    struct Place
    {
        // A component counts within the four channels of an object: {P::Level, 0, 3} is the fourth
        // value of source 0, behind the coordinates.
        P parameter;
        uint32_t source, component;
    };
    std::vector<Place> places = {};
};

// clang-format off
const Vec4Meaning kVec4Meanings[] = {
    {Vec4LoadTexel,                 SampleOperation::Load,          kGiven, {{P::Level, 0, 3}}},
    {Vec4SampleLod,                 SampleOperation::Sample,        kGiven, {{P::Level, 1, 0}}},
    {Vec4SampleCompareLodZero,      SampleOperation::Compare,       kGiven, {{P::Reference, 1, 0}}},
    {Vec4SampleCompareLod,          SampleOperation::Compare,       kGiven, {{P::Reference, 1, 0}, {P::Level, 2, 0}}},
    {Vec4Gather,                    SampleOperation::Gather,        kImplicit},
    {Vec4GatherCompare,             SampleOperation::GatherCompare, kImplicit, {{P::Reference, 1, 0}}},
    {Vec4GatherOffset,              SampleOperation::Gather,        kImplicit, {{P::OffsetU, 1, 0}, {P::OffsetV, 1, 1}}},
    {Vec4GatherOffsetCompare,       SampleOperation::GatherCompare, kImplicit,
        {{P::OffsetU, 1, 0}, {P::OffsetV, 1, 1}, {P::Reference, 2, 0}}},
    {Vec4SampleGradient,            SampleOperation::Sample,        SampleLevel::Gradients,
        {{P::DuDx, 1, 0}, {P::DvDx, 1, 1}, {P::DrDx, 1, 2}, {P::DuDy, 2, 0}, {P::DvDy, 2, 1}, {P::DrDy, 2, 2}}},
    {Vec4SampleGradientCompare,     SampleOperation::Compare,       SampleLevel::Gradients,
        {{P::DuDx, 1, 0}, {P::DvDx, 1, 1}, {P::DrDx, 1, 2}, {P::DuDy, 2, 0}, {P::DvDy, 2, 1}, {P::DrDy, 2, 2},
         {P::Reference, 3, 0}}},
    {Vec4MultisampleControlRead,    SampleOperation::LoadSampleControl, kGiven, {{P::Level, 0, 3}}},
    {Vec4LoadTexelMultisample,      SampleOperation::LoadSample,    kGiven,
        {{P::Level, 0, 3}, {P::Sample, 1, 0}, {P::Control, 2, 0}, {P::ControlHigh, 2, 1}}},
};
// clang-format on

void CheckVec4(RenderCoreFamily family, const Vec4Meaning& meaning, Sampling sampling, uint32_t width,
               uint32_t channels)
{
    // In vec4 code the values of an object lie side by side in four channels. So there is one
    // request per four channels here, where Check has one per channel: width 4 holds one object
    // and width 8 two.
    SCOPED_TRACE(testing::Message() << TraitsOf(meaning.opcode).name << " family " << int(family) << " width "
                                    << width << " coordinates " << int(sampling.coordinates) << " channels "
                                    << channels);
    EmitHarness harness(family);
    const Bindings bindings;
    harness.emitter.stage.resources = &bindings;
    // Four channels fill half a register, and each IR register is such a half.
    harness.emitter.SetRegisterLayout(width == 4 ? RegisterLayout::Pairs : RegisterLayout::Whole);
    const uint32_t texture = kBinding + sampling.hasResourceIndex * kIndex;
    harness.units.textures[texture] = {.coordinates = sampling.coordinates, .isArray = sampling.isArray};
    const RefPtr<CIRInstruction> ir =
        harness.Create(meaning.opcode, width, {.registers = width == 4 ? 2u : 1u, .sampling = &sampling});
    ASSERT_TRUE(ir);
    const auto& message = As<CIRSample>(*ir);
    // Finds a dword by IR register in either layout. Register 5, channel 2 is dword 22 with width
    // 4, which is general[2][6]; with width 8 it is dword 42, general[5][2]. The result is a
    // reference, so the same helper fills registers and reads them.
    const auto at = [width](Registers& registers, const SIROperand& operand, uint32_t channel) -> uint32_t& {
        const uint32_t dword = width * operand.reg + channel;
        return registers.general[dword / 8][dword % 8];
    };
    if (sampling.hasResourceIndex)
        at(harness.registers, ir->Source(message.ResourceIndexSource()), 0) = kIndex;
    if (sampling.hasSamplerIndex)
        at(harness.registers, ir->Source(message.SamplerIndexSource()), 0) = kFurtherSampler << 8;
    // An odd number is raised to the next even one: 5 becomes 6, which with width 4 is general[3].
    // The instruction must have the new number before the run, as the zeros are written there.
    SIRSource& header = ir->Source(message.HeaderSource());
    header.reg += header.reg % 2; // a whole register
    harness.registers.general[width == 4 ? header.reg / 2 : header.reg].fill(0);

    const bool hasSampler = !IsLoad(meaning.operation);
    std::vector<SampleRequest> requests(width / 4);
    for (uint32_t object = 0; object < width / 4; ++object) {
        SampleRequest& request = requests[object];
        request = {meaning.operation, meaning.level, texture,
                   hasSampler ? kSampler + sampling.hasSamplerIndex * kFurtherSampler : 0,
                   sampling.gatheredComponent.value_or(0)};
        for (uint32_t i = 0; i < 3; ++i)
            request.parameters[static_cast<size_t>(P::OffsetU) + i] =
                static_cast<uint32_t>(sampling.offsets[i]);
        // The object takes the place of the channel in ValueOf, so two objects get different
        // values. Component 3 of object 1 lands in channel 7.
        const auto put = [&](P parameter, uint32_t source, uint32_t component) {
            const uint32_t value = ValueOf(meaning.operation, parameter, object);
            at(harness.registers, ir->Source(source), 4 * object + component) = value;
            request[parameter] = value;
        };
        for (uint32_t i = 0; i < sampling.coordinates; ++i)
            put(static_cast<P>(static_cast<uint32_t>(P::U) + i), 0, i);
        const uint32_t directions = sampling.coordinates - sampling.isArray;
        for (const auto& [parameter, source, component] : meaning.places) {
            // An array's index has no gradient, so with two directions component 2 of the
            // gradients is put neither in the registers nor in the request. ControlHigh is
            // likewise left out except on FamD, and other families must answer as if it were
            // absent.
            const bool isGradient = parameter >= P::DuDx && parameter <= P::DrDy;
            if ((parameter != P::ControlHigh || family == FamD) && (!isGradient || component < directions))
                put(parameter, source, component);
        }
    }

    Registers after = harness.Run(*ir, channels);
    // The message must be no longer than its gradients need: three registers for one or two
    // directions, four for three.
    if (meaning.opcode == Vec4SampleGradient) {
        const uint32_t directions = sampling.coordinates - sampling.isArray;
        EXPECT_EQ(harness.units.messages.at(0).payload.size(), directions > 2 ? 4u : 3u);
    }
    for (uint32_t channel = 0; channel < width; ++channel)
        EXPECT_EQ(at(after, ir->Destination(0), channel),
                  channels >> channel & 1 ? requests[channel / 4].Component(channel % 4)
                                          : at(harness.registers, ir->Destination(0), channel))
            << "channel " << channel;
}

TEST(Sampling, FindsTheParametersOfBothObjects)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Vec4Meaning& meaning : kVec4Meanings)
            for (uint32_t width : {4, 8})
                for (uint8_t coordinates : {1, 2, 3}) {
                    // The coordinates stop at three, because some opcodes have the level in the
                    // fourth component of the same source.
                    const Sampling plain{
                        .number = 3, .slot = 9, .sampler = kSampler, .coordinates = coordinates};
                    CheckVec4(family, meaning, plain, width, width == 4 ? 0x0F : 0xFF);
                    Sampling indexed = plain;
                    indexed.hasResourceIndex = true;
                    indexed.hasSamplerIndex = !IsLoad(meaning.operation);
                    // With width 8 this disables the second object, whose channels must keep their
                    // old values. With width 4 the one object is fully enabled.
                    CheckVec4(family, meaning, indexed, width, 0x0F);
                    if (HasFailure())
                        return;
                }
    Sampling gather{.number = 3, .slot = 9, .sampler = kSampler, .offsets = {3, -2, 0}};
    gather.gatheredComponent = 1;
    // 0xF0 disables the first object and leaves the second, so the answer has to land in channels
    // 4 to 7 alone.
    for (RenderCoreFamily family : kFamilies)
        CheckVec4(family, *std::ranges::find(kVec4Meanings, Vec4Gather, &Vec4Meaning::opcode), gather, 8,
                  0xF0);
}

} // namespace
} // namespace OXA::TestTools
