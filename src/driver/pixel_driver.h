// Compiles pixel shaders: the same program for 8, 16 and 32 pixels at a time, as far as that pays.
#pragma once

#include "driver/compile_driver.h"
#include "ilrewrite/pixel_loops.h"
#include "shader/pixel_payload.h"

namespace OXA {

class CPayloadLayout;
class CPixelShader;

struct SPixelKernel
{
    CNativeCode code;
    bool isBuilt = false;
    SKernelFigures figures;
    uint32_t payloadRegisters = 0; // in front of the constants
};

class CPixelCompileDriver : public CCompileDriver
{
public:
    static constexpr uint32_t kKernels = 3; // for 8, 16 and 32 pixels

    // Compiles. Empty when that fails. The state outlives the driver.
    static RefPtr<CPixelCompileDriver> Create(CPixelShader& shader, const SPixelCompileState& state,
                                              SIMD_LEVEL widths);
    CPixelCompileDriver(CPixelShader& shader, const SPixelCompileState& state, SIMD_LEVEL widths);
    ErrorCode Initialize();

    SPixelKernel kernels[kKernels];
    SPixelPayload payload;

    uint8_t outputChannels[10] = {}; // by target: that get values. Known on FamD

    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override;
    void NoteOutputChannels(uint32_t target, uint8_t channels) override
    {
        if (target < std::size(outputChannels))
            outputChannels[target] |= channels;
    }

    ErrorCode JoinPlainKernel(CCompileDriver& plain) override;

    // After a compile for 8 pixels only: one for more may be faster.
    bool IsWorthWidening() const;

protected:
    RefPtr<CTranslationContext> CreateContext() override;
    RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) override;

private:
    ErrorCode Build(uint32_t kernel, bool isRequired, bool isWidenedNext = false);
    // Whether a wider kernel may be worth its compile.
    bool FitsWidth(uint32_t kernel) const;
    bool TriesWidth16();
    bool TriesWidth32() const;
    uint32_t InstructionCount() const;
    uint32_t CountPlacesOfTargets() const;
    uint32_t CountBoundTargets() const;
    bool IsPlain() const;
    bool IsAlive(const SKernelFigures& figures, uint32_t percent) const;
    bool WaitsLong(const SKernelFigures& figures) const;
    void PlaceAttributes(CTranslationContext& context, CPayloadLayout& layout);

    const CPixelShader& pixelShader_;
    const SPixelCompileState& state_;
    const SIMD_LEVEL widths_;
    uint32_t kernel_ = 0; // that is being built
    Array<SLoopToLeave> loopsToLeave_;
};

} // namespace OXA
