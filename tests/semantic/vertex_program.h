// A vertex shader as text: what it means, and whether its kernels do that.
//
//     VertexProgram program("AddFloat r0 = r1, c0", [] { return 1; });
//     EXPECT_EQ(program.Fault(kCompileTargets[0]), "");
//
// Its temporaries begin with the inputs of their numbers, and leave as outputs when the main program ends.
// Its own outputs, from o1 on, begin like that, too.
#pragma once

#include "client_types.h"
#include "error_code.h"
#include "il_tokens.h"
#include "shared/il_interpreter.h"

#include <array>
#include <functional>
#include <string>

namespace OXA::TestTools {

class ProgramCompile;

// Of each array's elements, these have values that a program knows.
constexpr uint32_t kArraySize = 4;
constexpr uint32_t kTooLargeForRegisters = 100;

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

class VertexProgram
{
public:
    using Vector = ILInterpreter::Vector;
    static constexpr uint32_t kVertices = 2;   // of a thread
    static constexpr uint32_t kBufferSize = 8; // of constants

    // What an input of a vertex or a constant holds.
    using Fill = std::function<Vector(const ILInterpreter::Register& reg, uint32_t vertex)>;
    VertexProgram(const std::string& text, const Fill& fill);

    std::string mistakes; // why it is no program; empty when it is one
    // The line of the text with the first result that was rounded. Without one, every order of operations
    // gives the same.
    std::optional<uint32_t> inexactLine;
    bool IsSound() const { return mistakes.empty() && !inexactLine; }

    // How the kernel fails to do what the program says; empty when it does. Floats may be some steps away.
    std::string Fault(const CompileTarget& target, uint32_t steps = 0) const;

    // The same in steps.
    void Write(ProgramCompile& compile, uint32_t arraySize = kArraySize) const;
    void ExpectKernel(ProgramCompile& compile, uint32_t steps = 0) const;

private:
    void Interpret();
    std::string SourceText() const;
    // On the scalar path, where each component takes one or several.
    uint32_t InputRegisters(uint32_t channels) const;

    std::string text_; // with that
    std::map<ILInterpreter::Register, Vector> sources_[kVertices];
    std::map<uint32_t, Vector> outputs_[kVertices];
};

} // namespace OXA::TestTools
