// Pixel shaders of models 2 and 3, and what the first ones share with them: colours that arrive and leave,
// samples and fog.
#pragma once

#include "frontend/d3d9/translator.h"

namespace OXA {
class CPixelShader;
}

namespace OXA::Tokens {

// What the client's state asks of the program itself. Sets have a bit for each sampler.
struct PixelSettings
{
    uint32_t compares = 0;      // coordinate z with the texture's depths
    uint32_t gathers = 0;       // four texels
    uint32_t ignoresLevels = 0; // that the program chooses
    uint32_t cubes = 0;         // where the program doesn't tell
    // Coordinates of a stage that the last of them divides: 3 for z, others for w. 0 for none.
    uint8_t projected[8] = {};
    bool hasFogConstants = false;
    bool hasFogInput = false;
};

class PixelTranslator : public Translator
{
public:
    PixelTranslator(std::span<const uint32_t> program, const ProgramConstants& constants,
                    const PixelSettings& settings, CPixelShader& shader);

protected:
    static constexpr uint32_t kSamplers = 16;
    static constexpr uint32_t kTextureCoordinates = 8;

    Source FindSource(const Parameter& parameter) override;
    Target FindTarget(const Parameter& parameter) override;
    void Declare(const Instruction& instruction) override;
    void TranslateOfStage(const Instruction& instruction) override;
    void BeginWrite(const Instruction& instruction) override;
    void FinishProgram() override;

    enum class Form : uint8_t
    {
        Plain,
        Projected,
        Biased, // by coordinate w
        AtLevel,
    };
    // Samples as the client's state wants it.
    void Sample(const SampledTexture& texture, const Source& place, Form form);
    // Discards the pixel where one of the channels is negative.
    void Discard(const Source& value, uint32_t channels);
    // Colour i and texture coordinates i, which arrive in fixed places before model 3. Programs read all of
    // their channels, whichever they declare.
    Source ReadColor(uint32_t number);
    Source ReadCoordinates(uint32_t number, bool isCentroid);

    Target WriteDepth();

    const PixelSettings settings_;
    CPixelShader& pixelShader_;
    uint32_t writtenChannels_ = 0; // of all outputs together

private:
    void DeclareNamedInput(const Instruction& instruction);
    void DeclareReads(const Source& source, SShaderWriteMask channels);
    void GatherTexels(const SampledTexture& texture, const Source& place, bool isProjected);
    void DeclareFogInput();

    uint32_t inputs_ = 0; // that are declared by name
    bool indexesInputs_ = false;
};

} // namespace OXA::Tokens
