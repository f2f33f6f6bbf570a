// Registers of the vec4 path: one register holds four components of two objects. A translator that
// needs another one adds a line to its stage.
#pragma once

#include "ir/program/translation_context.h"

namespace OXA {

class CVec4TranslationContext : public CTranslationContext
{
public:
    static constexpr uint32_t kOperands = 34; // of the stages: messages take that many sources

    using CTranslationContext::CTranslationContext;
    ErrorCode Initialize() override;

    // The program's registers.
    RegisterTable<1> temporaries{translated};
    RegisterTable<1> inputs{translated};
    RegisterTable<1> outputs{translated};
    RegisterTable<1> patchConstants{translated}; // two of them in a register
    NamedRegisters<> predicate{translated};

    // Where handlers compute. The second index counts the registers of one value.
    RegisterTable<2> sourceTemporaries{translated};
    NamedRegisters<4, 8> resultTemporaries{translated}; // row 1 takes what messages return
    NamedRegisters<2, 8> addressRegisters{translated};
    NamedRegisters<3> flags{translated};

    // System values.
    NamedRegisters<> primitiveId{translated};
    NamedRegisters<> controlPointId{translated};
    NamedRegisters<> instanceId{translated};
    NamedRegisters<> domainPoint{translated};

    // Bases of what is addressed by an index; the second register belongs to the conversion.
    NamedRegisters<2> inputMap{translated};
    NamedRegisters<2> outputMap{translated};
    NamedRegisters<> bindingTableBase{translated};

    // What the program indexes, as one run: the inputs, those outputs.
    NamedRegisters<> allInputs{translated};
    uint32_t allInputCount = 0;
    SIndexedArray indexedOutputs;

    // Handles of inputs that the kernel fetches itself, and how many registers hold them.
    NamedRegisters<> inputHandles{translated};
    uint32_t inputHandleCount = 0;

    NamedRegisters<4> clipPlanes{translated};
    NamedRegisters<> flag{translated};
    NamedRegisters<> writeHeader{translated};
    NamedRegisters<> readHeader{translated};

    // What leaves of a vertex before its outputs: selections, the position, clip distances.
    NamedRegisters<4> vertexHeader{translated};
    NamedRegisters<> scratchValue{translated};
};

class CVec4VertexTranslationContext : public CVec4TranslationContext
{
public:
    explicit CVec4VertexTranslationContext(const SRegisterCounts& counts) : CVec4TranslationContext(counts, 1)
    {
    }
    static RefPtr<CVec4VertexTranslationContext> Create(const SRegisterCounts& counts);

    NamedRegisters<2> fixUps{translated};
    NamedRegisters<> vertexId{translated};
    NamedRegisters<2> positionTransform{translated};
    NamedRegisters<2> planePosition{translated};
    NamedRegisters<2> extraPositions{translated};

    NamedRegisters<> shift{translated};
};

// What a geometry kernel works on at once.
enum class GeometryDispatch : uint32_t
{
    OnePrimitive = 0, // whose values take half a register each
    TwoPrimitives = 1,
    TwoInstances = 2, // for one primitive
};

struct SGeometryContextSetup
{
    SRegisterCounts counts; // the inputs of one vertex
    uint32_t vertices = 0;  // of a primitive that arrives
    uint32_t registersPerValue = 1;
    GeometryDispatch dispatch = GeometryDispatch::OnePrimitive;
    bool pullsInputs = false;
};

class CVec4GeometryTranslationContext : public CVec4TranslationContext
{
public:
    explicit CVec4GeometryTranslationContext(const SGeometryContextSetup& setup);
    static RefPtr<CVec4GeometryTranslationContext> Create(const SGeometryContextSetup& setup);
    ErrorCode Initialize() override;

    const SGeometryContextSetup setup;
    NamedRegisters<> vertexCount{translated}; // in x; in w the place of the next one
    NamedRegisters<> bitOfMark{translated};
    NamedRegisters<> marks{translated};
    // Of the threads of a primitive that are done with its inputs.
    NamedRegisters<> counterHeader{translated};
    NamedRegisters<> counterPlace{translated};
};

// Domain and hull: a patch has constants beside its control points.
class CVec4PatchTranslationContext : public CVec4TranslationContext
{
public:
    CVec4PatchTranslationContext(const SRegisterCounts& counts, uint32_t registersPerValue,
                                 uint32_t patchConstants)
        : CVec4TranslationContext(counts, registersPerValue), patchConstantCount(patchConstants)
    {
    }
    ErrorCode Initialize() override;

    const uint32_t patchConstantCount;
    NamedRegisters<> savedHeader{translated};
};

class CVec4DomainTranslationContext : public CVec4PatchTranslationContext
{
public:
    CVec4DomainTranslationContext(const SRegisterCounts& counts, uint32_t patchConstants)
        : CVec4PatchTranslationContext(counts, 1, patchConstants)
    {
    }
    static RefPtr<CVec4DomainTranslationContext> Create(const SRegisterCounts& counts,
                                                        uint32_t patchConstants);

    NamedRegisters<> constant{translated};
};

class CVec4HullTranslationContext : public CVec4TranslationContext
{
public:
    explicit CVec4HullTranslationContext(const SRegisterCounts& counts) : CVec4TranslationContext(counts, 1)
    {
    }
    static RefPtr<CVec4HullTranslationContext> Create(const SRegisterCounts& counts);

    NamedRegisters<> savedHeader{translated};
    NamedRegisters<> tessellationLevels{translated}; // OpenGL's defaults
};

} // namespace OXA
