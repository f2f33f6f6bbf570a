// A shader as text: what it means, and whether its kernels do that.
//
//     ShaderProgram program("AddFloat r0 = r1, c0", [] { return 1; });
//     EXPECT_EQ(program.Fault(kCompileTargets[0]), "");
//
// Its temporaries begin with the inputs of their numbers, and leave as outputs when the main program ends.
// Its own outputs, from o1 on, begin like that, too. As a pixel shader it runs on quads, some of whose pixels
// are not covered; it then has few outputs, in which several temporaries may leave together.
#pragma once

#include "client_types.h"
#include "error_code.h"
#include "il_tokens.h"
#include "ir/program/compile_options.h"
#include "semantic/registers_without_value.h"
#include "shared/il_interpreter.h"
#include "shared/il_textures.h"

#include <array>
#include <functional>
#include <span>
#include <string>

namespace OXA::TestTools {

class PixelClient;
class ProgramCompile;

// Of each array's elements, these have values that a program knows.
constexpr uint32_t kArraySize = 4;
constexpr uint32_t kTooLargeForRegisters = 160;
constexpr uint32_t kPartlyInRegisters = 15; // where pixels read it: some of its components

struct CompileTarget
{
    RenderCoreFamily family;
    OPTIMIZER_LEVEL level;
    bool hasFewRegisters = false; // so that most values wait in memory
    COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10;
    uint32_t arraySize = kArraySize; // that is declared
    uint32_t channels = 0;           // 0: on the vec4 path
    bool sharesFunctions = false;    // their code stands behind every caller's
    bool staysOnVec4Path = false;    // where the compiler would choose the other one
    bool startsWide = false;         // no kernel for eight pixels, of which others could be made
    uint32_t variant = 0;            // chooses a product and its revision, and turns switches over
    uint32_t reach = 0;              // of branches, in instructions: as if their fields were shorter
    bool lacksObjects = false;       // the last ones of a thread; pixels always do
    bool keepsDenormals = false;     // where the hardware can
    // For pixels: a switch of the pipeline that is turned over.
    std::optional<CompileOption> turned = {};
};
constexpr CompileTarget OnScalarPath(RenderCoreFamily family, OPTIMIZER_LEVEL level, uint32_t channels,
                                     COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10)
{
    return {.family = family, .level = level, .client = client, .channels = channels};
}
constexpr CompileTarget kCompileTargets[] = {
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::None},
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamA, OPTIMIZER_LEVEL::Full},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::None},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Full},
    {RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Default},
    {RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Full},
    {.family = RenderCoreFamily::FamC, .level = OPTIMIZER_LEVEL::Default, .staysOnVec4Path = true},
    {.family = RenderCoreFamily::FamD, .level = OPTIMIZER_LEVEL::Full, .staysOnVec4Path = true},
    {RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, false, COMPILER_CLIENT_TYPE::OpenGL},
    OnScalarPath(RenderCoreFamily::FamA, OPTIMIZER_LEVEL::None, 8),
    OnScalarPath(RenderCoreFamily::FamA, OPTIMIZER_LEVEL::Default, 16),
    OnScalarPath(RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Full, 8),
    OnScalarPath(RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, 32, COMPILER_CLIENT_TYPE::OpenGL),
    OnScalarPath(RenderCoreFamily::FamC, OPTIMIZER_LEVEL::None, 16),
    OnScalarPath(RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Default, 8),
    OnScalarPath(RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Default, 32),
    OnScalarPath(RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Full, 16),
    {.family = RenderCoreFamily::FamA,
     .level = OPTIMIZER_LEVEL::Default,
     .channels = 8,
     .sharesFunctions = true},
    {.family = RenderCoreFamily::FamC,
     .level = OPTIMIZER_LEVEL::None,
     .channels = 32,
     .sharesFunctions = true},
};

// As pixel shaders, at every width that the compiler finds worth it.
constexpr CompileTarget ForPixels(RenderCoreFamily family, OPTIMIZER_LEVEL level, bool startsWide = false)
{
    return {
        .family = family, .level = level, .client = COMPILER_CLIENT_TYPE::OpenGL, .startsWide = startsWide};
}
constexpr CompileTarget kPixelTargets[] = {
    ForPixels(RenderCoreFamily::FamA, OPTIMIZER_LEVEL::None),
    ForPixels(RenderCoreFamily::FamA, OPTIMIZER_LEVEL::Default),
    ForPixels(RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default),
    ForPixels(RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Full),
    ForPixels(RenderCoreFamily::FamC, OPTIMIZER_LEVEL::None),
    ForPixels(RenderCoreFamily::FamC, OPTIMIZER_LEVEL::Default),
    ForPixels(RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Default),
    ForPixels(RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Full),
    ForPixels(RenderCoreFamily::FamB, OPTIMIZER_LEVEL::Default, true),
    ForPixels(RenderCoreFamily::FamD, OPTIMIZER_LEVEL::Default, true),
};

inline std::span<const CompileTarget> TargetsOf(SHADER_TYPE stage)
{
    return stage == SHADER_TYPE::Pixel ? std::span<const CompileTarget>(kPixelTargets) : kCompileTargets;
}

class ShaderProgram
{
public:
    using Vector = ILInterpreter::Vector;
    static constexpr uint32_t kObjects = 4;    // two vertices, or the pixels of a quad
    static constexpr uint32_t kBufferSize = 8; // of constants
    static constexpr uint32_t kTextures = static_cast<uint32_t>(std::size(kTextureShapes));

    // What an input or a constant holds; inputs have two values, for different objects.
    using Fill = std::function<Vector(const ILInterpreter::Register& reg, uint32_t value)>;
    ShaderProgram(const std::string& text, const Fill& fill, SHADER_TYPE stage = SHADER_TYPE::Vertex,
                  const RegistersWithoutValue& withoutValue = {});

    std::string mistakes; // why it is no program; empty when it is one
    // The line of the text with the first result that was rounded. Without one, every order of operations
    // gives the same.
    std::optional<uint32_t> inexactLine;
    bool IsSound() const { return mistakes.empty() && !inexactLine; }

    // How the kernel fails to do what the program says; empty when it does. Floats may be some steps away.
    std::string Fault(const CompileTarget& target, uint32_t steps = 0) const;
    // What this kernel computes is what others have to, where the meaning is left to the hardware.
    std::string Settle(const CompileTarget& target);
    void TakeResults(const ShaderProgram& other); // of the same temporaries

    // The same in steps.
    void Write(ProgramCompile& compile, uint32_t arraySize = kArraySize) const;
    void ExpectKernel(ProgramCompile& compile, uint32_t steps = 0) const;

private:
    Vector InputOf(const Fill& fill, uint32_t number, uint32_t object) const;
    void Interpret();
    std::string SourceText() const;
    std::string Describe(const CompileTarget& target) const;
    // On the scalar path, where each component takes one or several.
    uint32_t InputRegisters(uint32_t channels) const;

    using Judge = std::function<void(ProgramCompile&)>;
    std::string FaultOfVertices(const CompileTarget& target, const Judge& judge) const;
    std::vector<std::vector<Vector>> RunKernel(ProgramCompile& compile) const;

    using PixelJudge = std::function<void(PixelClient&, uint32_t kernel)>;
    std::string FaultOfPixels(const CompileTarget& target, const PixelJudge& judge) const;
    void Write(PixelClient& client, const CompileTarget& target) const;
    // The colors by pixel and output.
    std::map<std::pair<uint32_t, uint32_t>, Vector> RunPixels(PixelClient& client, uint32_t kernel) const;
    void ExpectPixels(PixelClient& client, uint32_t kernel, uint32_t steps) const;

    bool isPixel_;
    uint32_t objects_; // that differ
    std::string text_; // with that
    std::map<ILInterpreter::Register, Vector> sources_[kObjects];
    std::map<uint32_t, Vector> outputs_[kObjects];
    std::map<uint32_t, uint32_t> missing_[kObjects]; // channels of the outputs that may hold anything
    RegistersWithoutValue withoutValue_;
    bool isDiscarded_[kObjects] = {};
};

} // namespace OXA::TestTools
