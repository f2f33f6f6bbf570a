// Registers of the scalar path: one register holds one component of eight objects, two hold one of
// sixteen. A dispatch of 32 is two halves of sixteen. A translator that needs another register adds a
// line to its stage.
#pragma once

#include "ir/program/translation_context.h"

namespace OXA {

class CScalarTranslationContext : public CTranslationContext
{
public:
    static constexpr uint32_t kOperands = 9;
    static constexpr uint32_t kResults = 4; // behind them, sources with their signs
    static constexpr uint32_t kScratchValues = 4;

    CScalarTranslationContext(const SRegisterCounts& counts, uint32_t halves, uint32_t registersPerValue);
    ErrorCode Initialize() override;

    const uint32_t halves;

    // The program's registers: register, channel, half, part of the value. Those of one register lie side by
    // side, so that its first one names all of them: see RegisterOf.
    RegisterTable<4> temporaries{translated, Numbering::ByRow};
    RegisterTable<4> inputs{translated, Numbering::ByRow};
    RegisterTable<4> outputs{translated, Numbering::ByRow};
    NamedRegisters<4, 2> predicate{translated};

    // Where handlers compute, in the same order: operand, channel, half, part of the value.
    RegisterTable<4> sourceChannels{translated, Numbering::ByRow};
    RegisterTable<4> resultChannels{translated, Numbering::ByRow};
    RegisterTable<4> scratchChannels{translated, Numbering::ByRow};
    NamedRegisters<14, 4, 2> flags{translated}; // flag, channel, half

    // The register of a value's channel; the value is named by its first one.
    uint32_t RegisterOf(uint32_t value, uint32_t channel, uint32_t half) const
    {
        return value + (channel * halves + half) * registersPerValue;
    }
    // Two 64-bit values take the room of four channels: the register of one of them.
    uint32_t WideRegisterOf(uint32_t value, uint32_t number, uint32_t half) const
    {
        return RegisterOf(value, 2 * number, 2 * half);
    }
    // For messages to arrays in scratch memory.
    virtual uint32_t ArrayHeader() { return threadHeader(); }
    uint32_t TakeValue() { return translated.Take(4 * halves * registersPerValue); }

    // Registers that the program indexes have a copy in scratch memory. Its elements are whole registers of
    // the program, with their components, halves and parts in the order of RegisterOf.
    SIndexedArray indexedInputs;
    SIndexedArray indexedOutputs;

    NamedRegisters<8, 2, 2> addressRegisters{translated};
    NamedRegisters<2, 2, 2> gathers{translated};

    NamedRegisters<> bindingTableBase{translated};

    NamedRegisters<> primitiveId{translated};
    NamedRegisters<3> domainPoint{translated};
    NamedRegisters<2> inputMap{translated};
    NamedRegisters<2> outputMap{translated};
};

class CPixelTranslationContext : public CScalarTranslationContext
{
public:
    using CScalarTranslationContext::CScalarTranslationContext;
    static RefPtr<CPixelTranslationContext> Create(const SRegisterCounts& counts, uint32_t halves,
                                                   uint32_t registersPerValue);
    ErrorCode Initialize() override;

    // Of the flags: pixels that the program has not discarded.
    static constexpr uint32_t kPixelMask = 13;

    // The payload.
    NamedRegisters<2> pixelHeader{translated};        // half
    NamedRegisters<6, 2, 4> barycentrics{translated}; // kind from PerspectivePixel on, half, part
    NamedRegisters<2, 2> sourceDepth{translated};     // half, part
    NamedRegisters<2, 2> sourceW{translated};
    NamedRegisters<2> positionOffset{translated};
    NamedRegisters<2, 2> sampleCoverage{translated};
    NamedRegisters<8> singleValues{translated};       // kind from SampleInfo on
    NamedRegisters<32, 2> attributeSetup{translated}; // input register, channel pair

    NamedRegisters<2, 2> frontFacing{translated};
    NamedRegisters<> stencil{translated};       // of eight pixels, as many as a message takes
    RegisterTable<2> inputChannels{translated}; // input register, channel
    // A bit for each channel of an input register that the optimized program reads.
    uint8_t inputChannelsRead[32] = {};

    // Kernels that run in phases of different rate keep outputs from phase to phase.
    uint32_t firstPhaseOutput = kUnassignedRegister;
    uint32_t phaseOutputs = 0;
    void ReservePhaseOutputs(uint32_t count)
    {
        phaseOutputs = count;
        firstPhaseOutput = translated.Take(halves * registersPerValue * 4 * count);
    }
};

// An address that a kernel of OpenCL finds in its payload: a register, and a number to add.
struct SBufferAddresses
{
    explicit SBufferAddresses(SRegisterNumbers& numbers) : registers(numbers) {}
    ErrorCode Resize(uint32_t count);

    RegisterTable<1> registers;
    Array<uint32_t> offsets;
};

struct SComputeContextSetup
{
    SRegisterCounts counts; // no outputs
    uint32_t halves = 1;
    uint32_t registersPerValue = 1;
    uint32_t sharedVariables = 0;
    uint32_t resources = 0;
    uint32_t unorderedAccessViews = 0;
    uint32_t constantBuffers = 0;
};

class CComputeTranslationContext : public CScalarTranslationContext
{
public:
    explicit CComputeTranslationContext(const SComputeContextSetup& setup);
    static RefPtr<CComputeTranslationContext> Create(const SComputeContextSetup& setup);
    ErrorCode Initialize() override;
    // The dispatch register keeps its place, too.
    bool IsReservedRegister(uint32_t reg) const override;
    // The thread's own one has the number of its barrier where messages look for an offset.
    uint32_t ArrayHeader() override { return arrayHeader_(); }

    const SComputeContextSetup setup;

    NamedRegisters<> dispatch{translated};
    NamedRegisters<> addressHeader{translated}; // for messages to the address space: it adds nothing
    NamedRegisters<> groupCount{translated};
    NamedRegisters<3, 2, 2> localId{translated}; // dimension, half, part
    NamedRegisters<2, 2> localIndex{translated};

    SBufferAddresses sharedVariables{translated};
    SBufferAddresses resources{translated};
    SBufferAddresses unorderedAccessViews{translated};
    SBufferAddresses constantBuffers{translated};

protected:
    void SetReservedRegisters(PayloadKind kind, uint32_t reg) override;

private:
    NamedRegisters<> arrayHeader_{translated};
    uint32_t dispatchPlace_ = kUnassignedRegister;
};

// Vertex, geometry, domain and hull: always eight objects.
class CScalarStageTranslationContext : public CScalarTranslationContext
{
public:
    explicit CScalarStageTranslationContext(const SRegisterCounts& counts, uint32_t inputHandles = 0,
                                            uint32_t patchConstants = 0)
        : CScalarTranslationContext(counts, 1, 1), inputHandleCount(inputHandles),
          patchConstantCount(patchConstants)
    {
    }
    ErrorCode Initialize() override;

    const uint32_t inputHandleCount;
    const uint32_t patchConstantCount;

    NamedRegisters<4, 4> vertex{translated}; // part, channel
    NamedRegisters<> outputHandle{translated};
    RegisterTable<1> inputHandles{translated};
    RegisterTable<1> patchConstants{translated};
    NamedRegisters<4> clipPlanes{translated};
    NamedRegisters<> savedHeader{translated};
};

class CScalarVertexTranslationContext : public CScalarStageTranslationContext
{
public:
    using CScalarStageTranslationContext::CScalarStageTranslationContext;
    static RefPtr<CScalarVertexTranslationContext> Create(const SRegisterCounts& counts);

    NamedRegisters<> markedInput{translated};
    NamedRegisters<2> positionTransform{translated};
    NamedRegisters<2> planePosition{translated};
};

class CScalarGeometryTranslationContext : public CScalarStageTranslationContext
{
public:
    using CScalarStageTranslationContext::CScalarStageTranslationContext;
    // The counts name the inputs of one vertex.
    static RefPtr<CScalarGeometryTranslationContext> Create(const SRegisterCounts& counts, uint32_t vertices,
                                                            uint32_t inputHandles);

    NamedRegisters<> vertexCount{translated};
    NamedRegisters<> firstRow{translated}; // of the next vertex
};

class CScalarDomainTranslationContext : public CScalarStageTranslationContext
{
public:
    using CScalarStageTranslationContext::CScalarStageTranslationContext;
    static RefPtr<CScalarDomainTranslationContext> Create(const SRegisterCounts& counts,
                                                          uint32_t patchConstants);
};

class CScalarHullTranslationContext : public CScalarStageTranslationContext
{
public:
    using CScalarStageTranslationContext::CScalarStageTranslationContext;
    static RefPtr<CScalarHullTranslationContext> Create(const SRegisterCounts& counts, uint32_t inputHandles);

    // What the payload has of the control points, as runs for an index that the kernel computes.
    NamedRegisters<> allInputs{translated};
    NamedRegisters<> allInputHandles{translated};
    NamedRegisters<> controlPoint{translated};    // its number
    NamedRegisters<> placeInRegister{translated}; // in bytes: where a register of the payload has its patch
    NamedRegisters<> patchIds{translated};
    NamedRegisters<> tessellationLevels{translated}; // OpenGL's defaults
};

} // namespace OXA
