// The program that a builder collects, as one plain record. Drivers fill it through the classes of
// builder.h and hand it on; they neither write it themselves nor allocate it.
#pragma once

#include "client_types.h"
#include "declaration_codes.h"
#include "export.h"
#include "il_tokens.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

// Declarations of one kind, indexed by register number. An entry of zero, or null, is undeclared.
template <class Entry>
struct SShaderIfcRegisterTable
{
    uint32_t count;    // flags, sizes, resources and samplers count again when declared again
    uint32_t capacity; // zero or a power of two
    uint32_t highest;  // the highest register number declared so far
    Entry* entries;
};

// Inputs and outputs are declared channel by channel.
struct SShaderIfcChannel
{
    bool declared;
    bool indexed; // of the whole register, kept in channel x
    SHADER_USAGE usage;
    uint32_t usageIndex;
    union {
        SHADER_INTERPOLATION_MODE interpolationMode; // of inputs
        bool invariant;                              // of outputs: of the whole register, kept in channel x
    };
};
static_assert(sizeof(SShaderIfcChannel) == 16);

struct SShaderIfcChannelRecord
{
    SShaderIfcChannel channels[kChannelCount];
};

struct SShaderIfcResourceRecord
{
    SHADER_RESOURCE_TYPE type;
    SHADER_RESOURCE_RETURN_TYPE returnType;
    SURFACE_FORMAT surfaceFormat;
    SHADER_UAV_ACCESS_MODE accessMode;
    uint32_t reserved[3];
    bool coherent;
};
static_assert(sizeof(SShaderIfcResourceRecord) == 32);

struct SShaderIfcSamplerRecord
{
    SHADER_SAMPLER_TYPE type;
};

struct SShaderIfcSharedMemoryRecord
{
    uint32_t byteCount;
    uint32_t alignment;
};

struct SShaderIfcFunctionTable
{
    uint32_t bodyCount;
    uint32_t* bodies;
};
static_assert(sizeof(SShaderIfcFunctionTable) == 16);

struct SShaderIfcInterface
{
    uint32_t arraySize;
    uint32_t methodCount;
    uint32_t tableCount;
    uint32_t* tables;
};
static_assert(sizeof(SShaderIfcInterface) == 24);

// Read-only views of the tables, for drivers.

class OXA_EXPORT CShaderDeclIfc : public SShaderIfcRegisterTable<bool>
{
public:
    uint32_t GetCount() const;
    uint32_t GetMaxNumber() const;
    bool IsDeclared(uint32_t number) const;
};

class OXA_EXPORT CShaderTemporaryDeclIfc : public SShaderIfcRegisterTable<bool>
{
public:
    uint32_t GetCount() const;
};

class OXA_EXPORT CShaderInOutDeclIfc : public SShaderIfcRegisterTable<SShaderIfcChannelRecord*>
{
public:
    bool IsDeclared(uint32_t number) const;
    // Zero for a channel that isn't declared.
    SHADER_USAGE GetUsage(uint32_t number, SHADER_CHANNEL channel) const;
    uint32_t GetUsageIndex(uint32_t number, SHADER_CHANNEL channel) const;
    SHADER_MASK GetMask(uint32_t number) const;
};

class OXA_EXPORT CShaderResourceDeclIfc : public SShaderIfcRegisterTable<SShaderIfcResourceRecord*>
{
public:
    bool IsDeclared(uint32_t number) const;
};

class OXA_EXPORT CShaderViewDeclIfc : public SShaderIfcRegisterTable<SShaderIfcResourceRecord*>
{
public:
    bool IsDeclared(uint32_t number) const;
};

class OXA_EXPORT CShaderSamplerDeclIfc : public SShaderIfcRegisterTable<SShaderIfcSamplerRecord*>
{
public:
    bool IsDeclared(uint32_t number) const;
};

// What only one stage has.

struct SHullShaderIfcProperties
{
    uint32_t inputControlPointCount;
    uint32_t outputControlPointCount;
    bool usesPrimitiveID;
    bool usesOutputControlPointID;
    TESSELLATOR_PARTITIONING_TYPE partitioning;
};

struct SDomainShaderIfcProperties
{
    uint32_t inputControlPointCount;
    TESSELLATOR_DOMAIN_TYPE domain;
    SHADER_MASK domainMask;
    TESSELLATOR_PARTITIONING_TYPE partitioning;
    TESSELLATOR_OUTPUT_PRIMITIVE_TYPE outputPrimitive;
    bool usesPrimitiveID;
};

struct SGeometryShaderIfcProperties
{
    uint32_t maxOutputVertexCount;
    uint32_t invocationCount; // 0 when not declared
    PRIMITIVE_TOPOLOGY_TYPE outputTopology;
    GSHADER_INPUT_PRIMITIVE_TYPE inputPrimitive;
    bool usesPrimitiveID;
    bool usesInvocationID;
};

struct SPixelShaderIfcProperties
{
    bool positionIsPixelCenter;
    bool yPositionInverted;
    CLEAR_PS clearShaderType;
    bool writesStencil; // vertex programs keep the flag at the same place
    bool multiRate;
    bool isShadingPhase;
    OXA_SHADING_RATE shadingRate;
    uint32_t shadingPhaseCount;
    struct s_shader* shadingPhases[1];
};

struct SComputeShaderIfcProperties
{
    uint32_t threadGroupSize[3];
};

struct s_shader
{
    SHADER_VERSION_TYPE version;
    SHADER_TYPE stage;
    mutable uint64_t hashCode; // 0 until it is asked for

    CShaderInOutDeclIfc inputs;
    CShaderInOutDeclIfc patchConstantInputs;
    CShaderInOutDeclIfc outputControlPointInputs;
    CShaderInOutDeclIfc outputs;
    CShaderInOutDeclIfc patchConstants;
    CShaderTemporaryDeclIfc temporaries;
    CShaderDeclIfc pixelToSampleRegisters;
    SShaderIfcRegisterTable<uint16_t> indexedTemporaryArrays; // their sizes
    CShaderResourceDeclIfc resources;
    CShaderViewDeclIfc views; // unordered access
    CShaderSamplerDeclIfc samplers;
    SShaderIfcRegisterTable<SShaderIfcSharedMemoryRecord*> sharedMemory;
    CShaderDeclIfc constantRegisters;
    CShaderDeclIfc constantBuffers;
    uint32_t* immediateConstants;
    uint32_t immediateConstantCount;
    CShaderInOutDeclIfc inputSignature;
    CShaderInOutDeclIfc domainPatchConstantSignature;
    CShaderInOutDeclIfc outputSignature;
    CShaderInOutDeclIfc hullPatchConstantSignature;
    CShaderDeclIfc functionBodies;
    SShaderIfcRegisterTable<SShaderIfcFunctionTable> functionTables;
    SShaderIfcRegisterTable<SShaderIfcInterface> interfaces;

    OXA_FLOAT_DENORM_MODE denormModes[3]; // by OXA_FLOAT_PRECISION
    OXA_EARLY_DEPTH_STENCIL_TEST_MODE earlyDepthStencilTestMode;

    uint32_t streamBytes;    // used
    uint32_t streamCapacity; // zero or a power of two
    uint8_t* stream;         // the instructions, as CShaderInstruction::WriteToStream stores them
    uint32_t instructionCount;
    bool needsPrecise;
    bool isIncomplete; // a declaration was lost: there was no memory for it, or no register has its number

    union {
        SHullShaderIfcProperties hull;
        SDomainShaderIfcProperties domain;
        SGeometryShaderIfcProperties geometry;
        SPixelShaderIfcProperties pixel;
        SComputeShaderIfcProperties compute;
    };
};

// Drivers are compiled against this layout.
static_assert(sizeof(s_shader) == 608);
static_assert(offsetof(s_shader, inputs) == 16);
static_assert(offsetof(s_shader, immediateConstants) == 352);
static_assert(offsetof(s_shader, interfaces) == 512);
static_assert(offsetof(s_shader, stream) == 560);
static_assert(offsetof(s_shader, pixel) == 576);
static_assert(offsetof(SPixelShaderIfcProperties, shadingPhases) == 24);

} // namespace OXA
