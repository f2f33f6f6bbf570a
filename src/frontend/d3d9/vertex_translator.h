// Vertex shaders: their registers, the address register, planes that clip, and textures of model 3.
#pragma once

#include "frontend/d3d9/translator.h"

namespace OXA::Tokens {

struct VertexSettings
{
    uint32_t clipPlanes = 0; // a bit for each
    bool clampsFog = false;
};

class VertexTranslator : public Translator
{
public:
    VertexTranslator(std::span<const uint32_t> program, const ProgramConstants& constants,
                     const VertexSettings& settings, CShader& shader)
        : Translator(program, constants, shader), settings_(settings)
    {
    }

private:
    Source FindSource(const Parameter& parameter) override;
    Target FindTarget(const Parameter& parameter) override;
    void Declare(const Instruction& instruction) override;
    void TranslateOfStage(const Instruction& instruction) override;
    void BeginWrite(const Instruction& instruction) override;
    void BeginMain() override;
    void FinishMain() override;
    void FinishProgram() override;

    Target FindFixedOutput(const Parameter& parameter);
    void TranslateMove(const Instruction& instruction);

    const VertexSettings settings_;
    uint32_t position_ = 0; // its output
    uint32_t inputs_ = 0;   // that the program reads
    uint32_t declaredOutputs_ = 0;
    bool indexesInputs_ = false;
    bool indexesOutputs_ = false;
};

} // namespace OXA::Tokens
