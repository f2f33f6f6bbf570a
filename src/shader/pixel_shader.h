// Shader objects of the pixel stage.
#pragma once

#include "output_pixel.h"
#include "shader/shader.h"

#include <optional>

namespace OXA {

struct SPixelCompileState;

// What the program's instructions need of the stage.
struct SPixelUse
{
    bool discards = false;
    bool readsCoverage = false;
    bool readsRenderTargets = false;
    bool evaluatesInputs = false; // at places of its own choice
    bool evaluatesCentroid = false;
    bool needsDerivatives = false; // reads the values of neighbouring pixels
    bool accessesMemory = false;
    bool countsAccesses = false; // in the hidden counters of UAVs
    bool queriesSamplePositions = false;
    bool checksMapping = false;
    bool readsLanes = false; // any that it names, which must lie side by side

    bool ChangesMemory() const { return accessesMemory || countsAccesses; }
};

// Two shaders that hand values to each other: what the program's requests say.
struct SPixelPairing
{
    bool makesRequests = false; // of any sort
    OXA_SHADING_RATE rate = OXA_SHADING_RATE::Undeclared;
    std::optional<uint32_t> name;  // of the first shader
    std::optional<uint32_t> first; // that the second one names
};

// What the client declared, and what the program does.
struct SPixelProperties : RefCounted
{
    bool isPositionCenter = true;
    bool countsLinesFromBelow = false;
    bool writesStencil = false;
    OXA_SHADING_RATE shadingRate = OXA_SHADING_RATE::Undeclared;
    uint32_t pairedValues = 0;       // registers that hand values from phase to phase
    bool hasPhases = false;          // the program is one of several that share their registers
    uint32_t indexedOutputs[2] = {}; // that the main program and its phase reach by an index: a bit for each
    CLEAR_PS clearType = CLEAR_PS::None;
    uint32_t earlyDepthStencil = 0;
    SPixelPairing pairing;
    SPixelUse use;
};

class CPixelShader : public CShader
{
public:
    static constexpr uint32_t kInputs = 32;
    static constexpr uint32_t kOutputs = 10;
    // Where the driver keeps what a byte test needs.
    static constexpr uint32_t kByteTestBuffer = 14;

    // Empty without memory.
    static RefPtr<CPixelShader> Create(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                                       SHADER_VERSION_TYPE version);
    CPixelShader(CShaderCompiler* compiler, const SShaderInputDescriptor& bindings,
                 SHADER_VERSION_TYPE version)
        : CShader(SHADER_TYPE::Pixel, version, compiler, bindings)
    {
    }

    static SPixelUse UseOf(ILOpcode opcode);
    // What the operation gives to a pixel depends on those beside it, as derivatives and levels of textures
    // do.
    static bool ReadsNeighbours(ILOpcode opcode) { return UseOf(opcode).needsDerivatives; }

    ErrorCode Initialize() override;

    RefPtr<SPixelProperties> properties;

    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                      uint32_t usageIndex = 0) override;
    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex,
                      SHADER_INTERPOLATION_MODE mode);
    // Stencil has no register: the program writes it by an operation of its own.
    void DeclareOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                       uint32_t usageIndex = 0) override;
    ErrorCode PrepareStage() override;
    bool HasStageRegister(ILRegister kind, uint32_t number, bool isIndexed) const override
    {
        return kind == ILRegister::PairedValue && number < properties->pairedValues && !isIndexed;
    }
    void RecordInstructionUsage(const CShaderInstruction& instruction) override;
    bool CheckStageLimits() override { return !properties->hasPhases; }

    // Colours that the program writes.
    uint32_t CountRenderTargets() const;
    // Whether a channel of the register is a colour.
    bool IsRenderTarget(uint32_t output) const;

    // The bytes that a test of each pixel changes: they are bound behind the render targets.
    uint32_t TestedBytesBinding() const;

    // Programs with a phase that change memory have to know which samples the primitive covers.
    bool HasPhaseWithEffects() const;

    // pixel_phases.cpp. A phase is a shader of its own, prepared for its compile. This one declares what the
    // phase uses before it is prepared, and takes its program afterwards.
    ErrorCode DeclareRegistersOf(const CPixelShader& phase);
    ErrorCode AddPhase(CPixelShader& phase);

    // pixel_compile.cpp. The record is that of the compiler's generation. It belongs to the caller, even
    // when a later step fails.
    template <class Output>
    ErrorCode Compile(OPTIMIZER_LEVEL level, SIMD_LEVEL widths, const SPixelCompileState& state,
                      Output*& output);

private:
    void DeclareInputsOf(const CPixelShader& phase);
    ErrorCode ShareIndexedRegisters(const CPixelShader& phase);
};

} // namespace OXA
