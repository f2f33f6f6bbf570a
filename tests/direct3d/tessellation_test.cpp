// Hull and domain shaders of Direct3D 11 together: what the one leaves in a patch, the other finds there.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "frontend/patches.h"
#include "shared/platform.h"
#include "shared/random_programs.h"

#include "device/compiler.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <sstream>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum RenderCoreFamily;

constexpr uint32_t kConstant = 9; // between the factors and this one the numbering has a gap

TokenList OwnPoint(uint32_t reg)
{
    const TokenList id = MakeOperand(OperandType::OutputControlPointId, Select(0));
    return Element(OperandType::Input, Index(id), reg);
}

void DeclareCounts(BytecodeProgram& program, const Domain& domain, uint32_t points)
{
    program.Add(Opcode::DclInputControlPointCount, {}, {points << 11});
    program.Add(Opcode::DclTessDomain, {}, {domain.code << 11});
}

// Up to the declarations of its control points.
BytecodeProgram BeginHull(const Domain& domain, uint32_t points)
{
    BytecodeProgram program(ProgramType::Hull);
    program.DeclarePatches(points, points, domain.code);
    program.Add(Opcode::HsControlPointPhase);
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::OutputControlPointId, 0)});
    return program;
}

// Control points: register 0 with the number of the patch, register 3 from 2. Constants: factor i is i + 1,
// and the last one sums up two control points.
BytecodeProgram MakeHull(const Domain& domain, uint32_t points, uint32_t steps)
{
    const auto factors = static_cast<uint32_t>(domain.systemValues.size());
    BytecodeProgram program = BeginHull(domain, points);
    for (const uint32_t reg : {0u, 2u})
        program.Add(Opcode::DclInput, {Element(OperandType::Input, points, reg, Mask(15))});
    for (const uint32_t reg : {0u, 3u})
        program.Add(Opcode::DclOutput, {Masked(OperandType::Output, reg)});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputPrimitiveId, 0)});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::UToF,
                {Masked(OperandType::Temp, 0), MakeOperand(OperandType::InputPrimitiveId, Select(0))});
    program.Add(Opcode::Add, {Masked(OperandType::Output, 0), Swizzled(OperandType::Temp, 0), OwnPoint(0)});
    program.Add(Opcode::Mov, {Masked(OperandType::Temp, 0), OwnPoint(2)});
    for (uint32_t i = 0; i < steps; ++i) // long programs are shared by several threads
        program.Add(Opcode::Add, {Masked(OperandType::Temp, 0), Swizzled(OperandType::Temp, 0),
                                  Immediate(std::array{1.0f, 0.0f, 0.0f, 0.0f})});
    program.Add(Opcode::Mov, {Masked(OperandType::Output, 3), Swizzled(OperandType::Temp, 0)});
    program.Add(Opcode::Ret);

    program.Add(Opcode::HsForkPhase);
    program.Add(Opcode::DclHsForkPhaseInstanceCount, {}, {.words = {factors}});
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputForkInstanceId, 0)});
    for (uint32_t i = 0; i < factors; ++i)
        program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, i, 1)},
                    {.words = {domain.systemValues[i]}});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::DclIndexRange, {Masked(OperandType::Output, 0, 1)}, {.words = {factors}});
    const TokenList instance = MakeOperand(OperandType::InputForkInstanceId, Select(0));
    program.Add(Opcode::Mov, {Masked(OperandType::Temp, 0, 1), instance});
    program.Add(Opcode::IAdd, {Masked(OperandType::Temp, 0, 2), instance, Immediate(1)});
    program.Add(Opcode::UToF, {Masked(OperandType::Temp, 0, 2), Selected(OperandType::Temp, 0, 1)});
    program.Add(Opcode::Mov,
                {MakeOperand(OperandType::Output, Mask(1), {Index(Selected(OperandType::Temp, 0, 0), 0)}),
                 Selected(OperandType::Temp, 0, 1)});
    program.Add(Opcode::Ret);

    program.Add(Opcode::HsJoinPhase);
    program.Add(Opcode::DclInput, {Element(OperandType::OutputControlPoint, points, 3, Mask(15))});
    program.Add(Opcode::DclInput, {Masked(OperandType::InputPatchConstant, 1, 1)});
    program.Add(Opcode::DclOutput, {Masked(OperandType::Output, kConstant)});
    program.Add(Opcode::DclTemps, {}, {.words = {1}});
    program.Add(Opcode::Add, {Masked(OperandType::Temp, 0), Element(OperandType::OutputControlPoint, 0, 3),
                              Element(OperandType::OutputControlPoint, points - 1, 3)});
    program.Add(Opcode::Mul, {Masked(OperandType::Output, kConstant), Swizzled(OperandType::Temp, 0),
                              Selected(OperandType::InputPatchConstant, 1, 0)});
    program.Add(Opcode::Ret);
    return program;
}

// The last control point, moved by what the patch has in common.
BytecodeProgram MakeDomain(const Domain& domain, uint32_t points)
{
    BytecodeProgram program(ProgramType::Domain);
    DeclareCounts(program, domain, points);
    program.Add(Opcode::DclInput, {MakeOperand(OperandType::InputDomainPoint, Mask(0b0011))});
    program.Add(Opcode::DclInput, {Element(OperandType::InputControlPoint, points, 3, Mask(15))});
    program.Add(Opcode::DclInput, {Masked(OperandType::InputPatchConstant, kConstant)});
    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0)}, {.words = {kPosition}});
    program.Add(Opcode::Mad,
                {Masked(OperandType::Output, 0), Element(OperandType::InputControlPoint, points - 1, 3),
                 MakeOperand(OperandType::InputDomainPoint, Swizzle(SShaderSwizzle::YYYY)),
                 Swizzled(OperandType::InputPatchConstant, kConstant)});
    program.Add(Opcode::Ret);
    return program;
}

struct Signatures
{
    std::vector<SD3D10SignatureElement> inputs, outputs, constants;

    explicit Signatures(const Domain& domain)
        : inputs{{0, 0, 15, {}}, {0, 2, 15, {}}}, outputs{{0, 0, 15, {}}, {0, 3, 15, {}}}
    {
        for (uint32_t i = 0; i < domain.systemValues.size(); ++i)
            constants.push_back({domain.systemValues[i], i, 1, {}});
        constants.push_back({0, kConstant, 15, {}});
    }
};

Vec4 Input(uint32_t point, uint32_t reg)
{
    const auto first = static_cast<float>(16 * point + 4 * reg);
    return {first, first + 1, first + 2, first + 3};
}

TEST(Direct3DTessellation, DomainsFindWhatTheHullLeaves)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const Domain& domain : kDomains)
            for (const uint32_t points : {1u, 3u, 4u, 16u, 32u})
                for (const uint32_t steps : {0u, 80u}) {
                    SCOPED_TRACE(testing::Message() << "family " << static_cast<uint32_t>(family) << ", "
                                                    << domain.name << ", " << points << " points, " << steps);
                    Direct3DClient client(family);
                    const Signatures signatures(domain);
                    const SD3D10SignatureSet ofHull = {SignatureOf(signatures.inputs),
                                                       SignatureOf(signatures.outputs),
                                                       SignatureOf(signatures.constants)};
                    const SD3D10SignatureSet ofDomain = {ofHull.outputs, {}, ofHull.patchConstants};
                    SCompilerOutputCommon *hullOutput = nullptr, *domainOutput = nullptr;
                    ASSERT_TRUE(client.functions.compileHullShader(
                        client.compiler, MakeHull(domain, points, steps).Tokens(), &ofHull, nullptr,
                        OPTIMIZER_LEVEL::Default, &hullOutput));
                    const auto& hull = *reinterpret_cast<const SCompilerOutputHullShader_FamA*>(hullOutput);
                    EXPECT_EQ(hull.outputControlPoints, points);

                    ControlPoints controlPoints;
                    for (uint32_t point = 0; point < points; ++point)
                        controlPoints.inputs.push_back({Input(point, 0), {}, Input(point, 2)});
                    SharedUnits units;
                    client.PutConstantBuffers(*hullOutput, units);
                    const std::vector<Rows> patches = RunHull(hull, family, controlPoints, units);
                    const bool isShort = steps == 0 && points < 29;
                    EXPECT_EQ(patches.size(), family != FamD ? 1 : isShort ? 8 : points <= 4 ? 2 : 1);
                    const auto output = [&](uint32_t point, uint32_t patch, uint32_t channel) {
                        return Input(point, 2)[channel] + static_cast<float>(patch + (channel == 0) * steps);
                    };
                    for (uint32_t patch = 0; patch < patches.size(); ++patch) {
                        EXPECT_EQ(RowAt(patches[patch], 12)[1],
                                  Input(0, 0)[1] + static_cast<float>(controlPoints.primitive + 2 * patch));
                        for (uint32_t i = 0; i < domain.dwords.size(); ++i)
                            EXPECT_EQ(RowAt(patches[patch], domain.dwords[i] / 4)[domain.dwords[i] % 4],
                                      static_cast<float>(i + 1));
                    }

                    const bool isDomainCompiled = client.functions.compileDomainShader(
                        client.compiler, MakeDomain(domain, points).Tokens(), &ofDomain, nullptr,
                        OPTIMIZER_LEVEL::Default, &domainOutput);
                    EXPECT_TRUE(isDomainCompiled);
                    for (uint32_t patch = 0; patch < patches.size() && isDomainCompiled; ++patch) {
                        const std::vector<Vec4> places(8, Vec4{0.25f, 0.5f, 0, 0});
                        const auto vertices = RunDomain(
                            *reinterpret_cast<const SCompilerOutputDomainShader_FamA*>(domainOutput), family,
                            patches[patch], places);
                        for (uint32_t channel = 0; channel < 4; ++channel) {
                            const float last = output(points - 1, patch, channel);
                            EXPECT_EQ(RowAt(vertices[0], 1)[channel],
                                      last * 0.5f + 2 * (output(0, patch, channel) + last));
                        }
                    }
                    client.functions.deleteHullOutput(&hullOutput);
                    client.functions.deleteDomainOutput(&domainOutput);
                }
}

// Registers as compilers of applications number them: with gaps, and several values in one.
struct RandomSignature
{
    std::vector<SD3D10SignatureElement> elements;
    std::map<uint32_t, uint32_t> channels; // of each register

    void Add(uint32_t reg, uint32_t mask, uint32_t systemValue = 0)
    {
        elements.push_back({systemValue, reg, static_cast<uint8_t>(mask), {}});
        channels[reg] |= mask;
    }
    template <class Below>
    void AddSome(uint32_t most, const Below& below)
    {
        constexpr uint32_t kMasks[] = {15, 15, 7, 3, 1, 12, 8};
        for (uint32_t reg = 0; reg < most; ++reg) {
            const uint32_t used = channels.contains(reg) ? channels[reg] : 0;
            if (below(3) == 0)
                continue;
            const uint32_t mask = kMasks[below(std::size(kMasks))] & ~used;
            if (mask != 0)
                Add(reg, mask);
            if (const uint32_t rest = 15 & ~(used | mask); rest != 0 && below(2) == 0)
                Add(reg, rest);
        }
    }
};

// Of a patch and its points: what the hull leaves there, and the domain reads.
Vec4 LeftIn(uint32_t reg, uint32_t point)
{
    const auto first = static_cast<float>(1000 * point + 10 * reg);
    return {first + 1, first + 2, first + 3, first + 4};
}

constexpr uint32_t kCommon = 50; // stands for a point

// Adds nothing in the end, but several threads share the phases of long programs.
void AddSteps(BytecodeProgram& program, uint32_t steps)
{
    for (uint32_t i = 0; i < steps / 2 * 2; ++i)
        program.Add(Opcode::Add, {Masked(OperandType::Temp, 0), Swizzled(OperandType::Temp, 0),
                                  Immediate(std::array{i % 2 ? -1.0f : 1.0f, 0.0f, 0.0f, 0.0f})});
}

// Up to the phases for the patch.
BytecodeProgram BeginRandomHull(const Domain& domain, uint32_t points, const RandomSignature& ofPoints,
                                uint32_t steps)
{
    BytecodeProgram hull = BeginHull(domain, points);
    hull.Add(Opcode::DclInput, {Element(OperandType::Input, points, 0, Mask(15))});
    for (const auto& element : ofPoints.elements)
        hull.Add(Opcode::DclOutput, {Masked(OperandType::Output, element.reg, element.channels)});
    hull.Add(Opcode::DclTemps, {}, {.words = {1}});
    hull.Add(Opcode::Mov, {Masked(OperandType::Temp, 0), OwnPoint(0)});
    AddSteps(hull, steps);
    for (const auto& element : ofPoints.elements)
        hull.Add(Opcode::Add, {Masked(OperandType::Output, element.reg, element.channels),
                               Swizzled(OperandType::Temp, 0), Immediate(LeftIn(element.reg, 0))});
    hull.Add(Opcode::Ret);
    return hull;
}

// Compilers of applications make a phase for each value, and many write to one register then.
template <class Below>
void AddForkPhases(BytecodeProgram& hull, const RandomSignature& ofPatch, uint32_t count, const Below& below)
{
    std::vector<std::vector<SD3D10SignatureElement>> phases(count);
    for (SD3D10SignatureElement element : ofPatch.elements)
        for (const uint32_t channels = element.channels; const uint32_t channel : {1, 2, 4, 8})
            if ((channels & channel) != 0) {
                element.channels = static_cast<uint8_t>(channel);
                phases[below(count)].push_back(element);
            }
    for (const auto& elements : phases) {
        if (elements.empty())
            continue;
        hull.Add(Opcode::HsForkPhase);
        for (const auto& element : elements) {
            const TokenList reg = Masked(OperandType::Output, element.reg, element.channels);
            element.systemValue ? hull.Add(Opcode::DclOutputSiv, {reg}, {.words = {element.systemValue}})
                                : hull.Add(Opcode::DclOutput, {reg});
        }
        hull.Add(Opcode::DclTemps, {}, {.words = {1}});
        hull.Add(Opcode::Mov, {Masked(OperandType::Temp, 0), Immediate(std::array<float, 4>{})});
        AddSteps(hull, below(2) * below(30));
        for (const auto& element : elements)
            hull.Add(Opcode::Add, {Masked(OperandType::Output, element.reg, element.channels),
                                   Swizzled(OperandType::Temp, 0), Immediate(LeftIn(element.reg, kCommon))});
        hull.Add(Opcode::Ret);
    }
}

TEST(Direct3DTessellation, DomainsFindRegistersByTheirSignature)
{
    constexpr uint32_t kMostOutputs = 28;
    ExpectNoFaults(60, [&](uint32_t seed) {
        std::mt19937 random(seed);
        const auto below = [&](uint32_t count) { return static_cast<uint32_t>(random() >> 4) % count; };
        const Domain& domain = kDomains[below(std::size(kDomains))];
        const uint32_t points = below(3) ? 1 + below(4) : 1 + below(32);
        const auto factors = static_cast<uint32_t>(domain.systemValues.size());
        const uint32_t firstFactor = below(2) * below(8);
        RandomSignature ofPoints, ofPatch;
        ofPoints.AddSome(1 + below(10), below);
        for (uint32_t i = 0; i < factors; ++i)
            ofPatch.Add(firstFactor + i, 1, domain.systemValues[i]);
        ofPatch.AddSome(below(14), below);

        // Programs without a phase for control points leave them as they are.
        const bool passesOn = !ofPoints.elements.empty() && below(4) == 0;
        const uint32_t steps = 160 * below(2);
        BytecodeProgram hull(ProgramType::Hull);
        if (passesOn)
            hull.DeclarePatches(points, points, domain.code);
        else
            hull = BeginRandomHull(domain, points, ofPoints, steps);
        AddForkPhases(hull, ofPatch, 1 + below(2) * below(20), below);

        struct Read
        {
            uint32_t reg, point, mask;
        };
        std::vector<Read> reads;
        BytecodeProgram program(ProgramType::Domain);
        DeclareCounts(program, domain, points);
        for (const RandomSignature* signature : {&ofPoints, &ofPatch})
            for (const auto& [reg, channels] : signature->channels) {
                const uint32_t mask = below(2) ? channels : channels & (1 + below(15));
                if (mask == 0 || below(3) == 0 || reads.size() == kMostOutputs)
                    continue;
                const bool isCommon = signature == &ofPatch;
                program.Add(Opcode::DclInput,
                            {isCommon ? Masked(OperandType::InputPatchConstant, reg, mask)
                                      : Element(OperandType::InputControlPoint, points, reg, Mask(mask))});
                reads.push_back({reg, isCommon ? kCommon : below(points), mask});
            }
        for (uint32_t i = 0; i < reads.size(); ++i)
            program.Add(Opcode::DclOutput, {Masked(OperandType::Output, i)});
        for (uint32_t i = 0; i < reads.size(); ++i)
            program.Add(Opcode::Mov,
                        {Masked(OperandType::Output, i, reads[i].mask),
                         reads[i].point == kCommon
                             ? Swizzled(OperandType::InputPatchConstant, reads[i].reg)
                             : Element(OperandType::InputControlPoint, reads[i].point, reads[i].reg)});
        program.Add(Opcode::Ret);

        std::ostringstream fault;
        const std::vector<SD3D10SignatureElement> first = {{0, 0, 15, {}}};
        const SD3D10SignatureSet ofHull = {SignatureOf(passesOn ? ofPoints.elements : first),
                                           SignatureOf(ofPoints.elements), SignatureOf(ofPatch.elements)};
        const SD3D10SignatureSet ofDomain = {ofHull.outputs, {}, ofHull.patchConstants};
        for (const RenderCoreFamily family : kFamilies) {
            Direct3DClient client(family);
            SCompilerOutputCommon *hullOutput = nullptr, *domainOutput = nullptr;
            const bool isCompiled =
                client.functions.compileHullShader(client.compiler, hull.Tokens(), &ofHull, nullptr,
                                                   OPTIMIZER_LEVEL::Default, &hullOutput) &&
                client.functions.compileDomainShader(client.compiler, program.Tokens(), &ofDomain, nullptr,
                                                     OPTIMIZER_LEVEL::Default, &domainOutput);
            if (!isCompiled) {
                fault << "family " << static_cast<int>(family) << " doesn't compile\n";
            } else {
                ControlPoints controlPoints;
                for (uint32_t point = 0; point < points; ++point) {
                    const auto value = static_cast<float>(1000 * point);
                    std::vector<Vec4>& inputs = controlPoints.inputs.emplace_back();
                    inputs.push_back({value, value, value, value});
                    for (uint32_t reg = 0; passesOn && reg <= ofPoints.channels.rbegin()->first; ++reg) {
                        inputs.resize(reg + 1);
                        inputs[reg] = LeftIn(reg, point);
                    }
                }
                SharedUnits units;
                client.PutConstantBuffers(*hullOutput, units);
                const Rows patch =
                    RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(hullOutput), family,
                            controlPoints, units)[0];
                for (uint32_t i = 0; i < factors; ++i)
                    if (const float is = RowAt(patch, domain.dwords[i] / 4)[domain.dwords[i] % 4];
                        is != LeftIn(firstFactor + i, kCommon)[0])
                        fault << "factor " << i << " is " << is << "\n";
                const auto vertices =
                    RunDomain(*reinterpret_cast<const SCompilerOutputDomainShader_FamA*>(domainOutput),
                              family, patch, std::vector<Vec4>(8));
                for (uint32_t i = 0; i < reads.size(); ++i)
                    for (uint32_t c = 0; c < 4; ++c)
                        if (const float is = RowAt(vertices[0], 2 + i)[c],
                            wanted = LeftIn(reads[i].reg, reads[i].point)[c];
                            (reads[i].mask >> c & 1) && is != wanted)
                            fault << "family " << static_cast<int>(family) << ", register " << reads[i].reg
                                  << " of " << reads[i].point << ", channel " << c << ": " << is
                                  << " instead of " << wanted << "\n";
            }
            client.functions.deleteHullOutput(&hullOutput);
            client.functions.deleteDomainOutput(&domainOutput);
        }
        return fault.str();
    });
}

// Some chips need to be told where the edges of a patch are split much finer than its inside, or much
// coarser. They number the edges 4 to 7 and the inside 2 and 3, or 4 for a triangle.
struct Factors
{
    std::array<float, 8> dwords;
    bool isQuad;

    bool IsSteep(TESSELLATOR_PARTITIONING_TYPE partitioning) const
    {
        using enum TESSELLATOR_PARTITIONING_TYPE;
        int n[8];
        for (int i = 0; i < 8; ++i) {
            n[i] = static_cast<int>(std::ceil(dwords[i]));
            n[i] = partitioning == FractionalOdd    ? n[i] | 1
                   : partitioning == FractionalEven ? (n[i] + 1) / 2 * 2
                                                    : n[i];
        }
        const int least = partitioning == FractionalEven ? 0 : partitioning == Integer ? 2 : isQuad ? 0 : 3;
        const int v = std::max(isQuad ? n[2] : n[4], least), u = std::max(isQuad ? n[3] : n[4], least);
        if (partitioning != FractionalOdd && std::min(u, v) <= 2) {
            if (!isQuad)
                return n[5] + n[6] + n[7] > 11;
            const auto even = [&](int i) { return (n[i] + 1) / 2 * 2; };
            return (u == v ? n[4] + n[6] + n[5] + n[7]
                           : std::max(even(4), even(6)) + std::max(even(5), even(7))) > 11;
        }
        bool isSteep = false;
        for (int i = isQuad ? 4 : 5; i < 8; ++i) {
            const int inside = i % 2 == 0 ? u : v;
            isSteep |= n[i] > (inside - 1) * (isQuad ? 3 : 4) || inside - 2 > 4 * (n[i] + 1);
        }
        return isSteep;
    }
};

TEST(Direct3DTessellation, FactorsAreCorrectedForChipsThatNeedIt)
{
    using enum TESSELLATOR_PARTITIONING_TYPE;
    constexpr float kFactors[][8] = {
        {0, 0, 1, 1, 1, 1, 1, 1},   {0, 0, 1, 1, 1, 2, 1, 1},  {0, 0, 3, 1, 4, 1, 5, 1},
        {0, 0, 4, 4, 9.5, 3, 3, 3}, {0, 0, 4, 4, 10, 9, 9, 9}, {0, 0, 2, 3, 3, 3, 3, 3},
        {0, 0, 2, 2, 3, 3, 3, 2},   {0, 0, 2, 2, 3, 3, 3, 3},  {0, 0, 64, 60, 9, 9, 9, 9},
        {0, 0, 2, 9, 5, 2, 5, 4},   {0, 0, 1, 1, 2, 4, 4, 4},  {0, 0, 9, 9, 25, 7, 3, 7},
        {0, 0, 1, 1, 40, 9, 8, 9},  {0, 0, 7, 2, 8, 1, 1, 1},
    };
    for (const RenderCoreFamily family : kFamilies)
        for (const Domain& domain : {kDomains[1], kDomains[2]})
            for (const auto partitioning : {Integer, FractionalOdd, FractionalEven}) {
                const auto count = static_cast<uint32_t>(domain.dwords.size());
                BytecodeProgram program(ProgramType::Hull);
                program.DeclarePatches(1, 1, domain.code);
                program.Add(Opcode::DclTessPartitioning, {},
                            {(static_cast<uint32_t>(partitioning) + 1) << 11});
                program.Add(Opcode::HsForkPhase);
                for (const uint32_t reg : {0u, 1u})
                    program.Add(Opcode::DclInput,
                                {Element(OperandType::InputControlPoint, 1, reg, Mask(15))});
                for (uint32_t i = 0; i < count; ++i) {
                    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, i, 1)},
                                {.words = {domain.systemValues[i]}});
                    program.Add(Opcode::Mov, {Masked(OperandType::Output, i, 1),
                                              Element(OperandType::InputControlPoint, 0, domain.dwords[i] / 4,
                                                      Select(domain.dwords[i] % 4))});
                }
                program.Add(Opcode::Ret);

                Direct3DClient client(family);
                for (const Workaround need :
                     {Workaround::AdjustsInsideTessFactors, Workaround::AdjustsFactorsForPartitioning})
                    client.compiler->flags.workarounds.Set(need);
                SCompilerOutputCommon* output = nullptr;
                ASSERT_TRUE(client.functions.compileHullShader(client.compiler, program.Tokens(), nullptr,
                                                               nullptr, OPTIMIZER_LEVEL::Default, &output));
                for (const auto& given : kFactors) {
                    Factors expected = {std::to_array(given), count == 6};
                    const float finest = *std::max_element(given + 2, given + 8);
                    for (int i = 2; i < 4 && count == 6 && partitioning == Integer && finest > 1; ++i)
                        expected.dwords[i] = std::max(given[i], 2.0f);
                    SharedUnits units;
                    const Vec4 low = {given[0], given[1], given[2], given[3]};
                    const Vec4 high = {given[4], given[5], given[6], given[7]};
                    const Rows patch =
                        RunHull(*reinterpret_cast<const SCompilerOutputHullShader_FamA*>(output), family,
                                {.inputs = {{low, high}}}, units)[0];
                    SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(family) << domain.name
                                                    << static_cast<uint32_t>(partitioning) << " "
                                                    << testing::PrintToString(given));
                    EXPECT_EQ(patch[0][0], expected.IsSteep(partitioning));
                    EXPECT_EQ(RowAt(patch, 1), high);
                    if (count == 6) {
                        EXPECT_EQ(RowAt(patch, 0)[2], expected.dwords[2]);
                        EXPECT_EQ(RowAt(patch, 0)[3], expected.dwords[3]);
                    }
                }
                client.functions.deleteHullOutput(&output);
            }
}

} // namespace
} // namespace OXA::TestTools
