// Pixel shaders of models 1.0 to 1.4, and those made from texture stages.
//
// Up to model 1.3 a texture register is two things: coordinates that arrive, and the value that its texture
// instruction makes of them. Sources have modifiers that compute, results are scaled, and two instructions
// may run as one.
#pragma once

#include "frontend/d3d9/pixel_translator.h"

namespace OXA::Tokens {

class LegacyPixelTranslator : public PixelTranslator
{
public:
    using PixelTranslator::PixelTranslator;

    // A bit for each whose matrix the program reads.
    uint32_t BumpStages() const { return bumpStages_; }

private:
    static constexpr uint32_t kLastProgramTemporary = 7;
    enum StageTemporary : uint32_t
    {
        kTextures = kLastProgramTemporary + 1, // the values of texture registers
        kWaiting = kFirstOfStage,              // the first result of a pair
        kUnscaled,
        kPlace,  // coordinates that a texture instruction computes
        kMatrix, // products with the rows of a matrix
        kTexel,
        kFactors,
        kEye,
    };

    Source FindSource(const Parameter& parameter) override;
    Target FindTarget(const Parameter& parameter) override;
    Source Modify(const Source& source, const Parameter& parameter, uint32_t place) override;
    void BeginWrite(const Instruction& instruction) override;
    void EndWrite(const Instruction& instruction) override;
    void TranslateOfStage(const Instruction& instruction) override;
    void FinishProgram() override;

    bool IsOfTextureStages() const { return reader_.GetVersion().token == Version::kTextureStages; }
    bool HasTextureValues() const { return reader_.GetModel() == Ps1; }

    // --- legacy_textures.cpp
    Source Coordinates(uint32_t stage) { return ReadCoordinates(stage, false); }
    std::optional<SShaderSwizzle> FindDivisor(const Instruction& instruction) const;
    SampledTexture TextureOf(uint32_t stage, bool isFlat);
    Source BumpMatrix(uint32_t stage);
    void ComputeBump(const Source& offset, uint32_t stage);
    void SampleInto(const Target& target, const SampledTexture& texture, const Source& place, Form form);
    Source Divide(const Source& value, const Source& divisor);
    void WriteDepthQuotient(const Source& depth, const Source& divisor);

    void TranslateCoordinates(const Instruction& instruction);
    void TranslateSample(const Instruction& instruction);
    void TranslateSampleFrom(const Instruction& instruction);
    void TranslateBump(const Instruction& instruction);
    void TranslateBumpedSample(const Instruction& instruction);
    void TranslateDependentSample(const Instruction& instruction);
    void TranslateProduct(const Instruction& instruction);
    void TranslateMatrixRow(const Instruction& instruction);
    void TranslateMatrixEnd(const Instruction& instruction);
    void Reflect(const Source& eye);

    Target place_; // where the result goes in the end
    std::optional<Target> waiting_;
    uint32_t bumpStages_ = 0;
    uint32_t rows_[2] = {}; // the stages of a matrix's first rows
    uint32_t rowCount_ = 0;
    bool isWideMatrix_ = false;
};

} // namespace OXA::Tokens
