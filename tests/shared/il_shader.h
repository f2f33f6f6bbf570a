// A shader with a program in text, for tests of what is done to its functions:
//
//     ILShader shader("ReturnConditional.Zero r1.x \n Return");
//     EXPECT_EQ(StructureReturns(shader.Split()), ErrorCode::Success);
//     EXPECT_EQ(shader.Text(), Lines("..."));
#pragma once

#include "il/declarations_indexed_temp.h"
#include "ilrewrite/program_structure.h"
#include "shared/il_text.h"
#include "shared/test_shader.h"

#include <gtest/gtest.h>

#include <sstream>

namespace OXA::TestTools {

struct ILShader
{
    static constexpr uint32_t kArrays = 2; // x0 and x1
    static constexpr uint32_t kArraySize = 16;

    // Declares what programs usually name.
    explicit ILShader(const std::string& text, const TestShaderSetup& setup = {})
        : shader(TestShader::Create(setup))
    {
        SShaderILState& program = *shader->program;
        program.temporaries->Declare(0);
        program.temporaries->Declare(9);
        for (uint32_t reg = 0; reg < 4; ++reg) {
            program.DeclareInput(reg, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW);
            program.DeclareOutput(reg, reg == 0 ? SHADER_USAGE::Position : SHADER_USAGE::TextureCoordinate,
                                  SHADER_MASK::XYZW, reg);
            program.constantRegisters->Declare(reg);
            program.DeclareConstantBuffer(reg);
        }
        for (uint32_t array = 0; array < kArrays; ++array) {
            program.indexedTemporaries->Declare(array);
            program.indexedTemporaries->SetArraySize(array, kArraySize);
        }
        program.DeclareUAV(0, SResourceProperties::Structured(16));
        program.DeclareUAV(1, SResourceProperties::Raw());
        ParseIL(text, *program.mainProgram);
    }
    // For rewrites, which need functions.
    ILShader& Split()
    {
        EXPECT_EQ(shader->PrepareStage(), ErrorCode::Success);
        shader->FillControls();
        EXPECT_EQ(SplitFunctions(*shader), ErrorCode::Success);
        return *this;
    }

    std::string Text() const { return TextOfFunctions(*shader->program); }

    SShaderILState& Program() const { return *shader->program; }
    operator CShader&() const { return *shader; }
    operator SShaderILState&() const { return *shader->program; }

    RefPtr<TestShader> shader;
};

// The same form for programs that a test writes down: "--" stands between functions.
inline std::string Lines(const std::string& text)
{
    std::string lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) {
        const RefPtr<CShaderInstructionList> program =
            CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        const bool isGap = line.find("--") != std::string::npos;
        if (!isGap)
            ParseIL(line, *program);
        lines += isGap ? "--\n" : TextOf(*program);
    }
    return lines;
}

} // namespace OXA::TestTools
