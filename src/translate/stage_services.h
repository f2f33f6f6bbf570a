// What a back translator asks the stage that it translates for.
#pragma once

#include "declaration_codes.h"
#include "ir/program/translation_context.h"
#include "support/binding_resolution.h"
#include "translate/ir_building.h"
#include "translate/label_stacks.h"

#include <algorithm>
#include <optional>

namespace OXA {

class CShaderInterfaceDecl;
struct ScalarOperation;
struct SShaderProfilingInfo;
struct Vec4Operation;

// What the translation of a stage counts. The compile driver and some passes read it.
struct STranslationCounters
{
    uint32_t indexedTemporaryWrites = 0;
    uint32_t indexedOutputWrites = 0;
    uint32_t maxIfDepth = 0;
    uint32_t maxLoopDepth = 0;
    uint32_t samplerRequests = 0; // messages of one request may go out back to back
    uint32_t layeredUAVs = 0;     // a bit for each whose samples the kernel looks for in layers
    bool hasFence = false;        // across threads: the client's driver is told
    bool countsChannels = false;  // some constant depends on how many there are

    void NoteIfDepth(uint32_t depth) { maxIfDepth = std::max(maxIfDepth, depth); }
    void NoteLoopDepth(uint32_t depth) { maxLoopDepth = std::max(maxLoopDepth, depth); }
};

// How the objects that share a thread lie in a register of stage data.
enum class StageStorage : uint8_t
{
    OfObjects, // each has its part
    HullPatch,
    Domain, // half a register for each input
};

// A register that lies in the memory of a patch.
struct SPatchRegister
{
    ILRegister kind;
    uint32_t number;               // of a control point's registers: counted over all control points
    std::optional<uint32_t> index; // the register whose first component adds to it
};

// Where a variable lies in the memory of the thread group. The payload has a number of bytes to add where
// only the dispatch knows how long others are.
struct SharedPlace
{
    uint32_t bytes = 0;
    std::optional<SRegisterPart> added = {};
};

// An input of one vertex among several. Registers that the program names add to both numbers: component x of
// a value each.
struct SVertexInput
{
    uint32_t vertex;
    uint32_t input;
    std::optional<uint32_t> vertexIndex;
    std::optional<uint32_t> inputIndex;
};

// An input that the stage fetches: of a vertex or a control point, or a constant of a patch. What only the
// run time knows adds to the number beside it.
struct SStageInput
{
    ILRegister kind;
    uint32_t vertex = 0;
    std::optional<IRValue> vertexIndex = {};
    uint32_t number = 0;
    std::optional<IRValue> numberIndex = {};
};

// What not all stages have is answered here for those that it does not concern.
class IStageServices
{
public:
    virtual ~IStageServices() = default;

    CLabelStacks labels;
    STranslationCounters counters;

    // Of the program: their calls choose a body at run time.
    virtual const CShaderInterfaceDecl* GetInterfaces() const = 0;
    // False while a subroutine is translated.
    virtual bool IsMainFunction() const = 0;
    virtual uint32_t GetCurrentFunctionId() const = 0;
    // Null where programs have blocks and loops only.
    virtual CNamedLabels* GetProgramLabels() { return nullptr; }
    // Null when the client does not measure the kernel.
    virtual const SShaderProfilingInfo* GetProfilingInfo() const = 0;

    // Bit n: the program uses OXA_FLOAT_PRECISION n and asked for this treatment of its denormal numbers.
    virtual uint32_t GetPrecisionsOfDenormMode(OXA_FLOAT_DENORM_MODE mode) const = 0;

    // --- Where resources are bound.
    // The request that finds a resource of the program: the element of an array of resources when the
    // register has an index. Fails for what the program did not declare.
    virtual ErrorCode ResolveResourceBinding(const SResourceOperand& operand,
                                             SRegisterBinding& binding) const = 0;
    virtual const SShaderInputDescriptor& GetInputDescriptor() const = 0;
    // In registers; 0 when it is not known.
    virtual uint32_t GetConstantBufferSize(uint32_t buffer) const = 0;

    // --- The program's declarations.
    // Of resources and UAVs.
    virtual SHADER_RESOURCE_TYPE GetResourceType(ILRegister kind, uint32_t number) const = 0;
    virtual SHADER_RESOURCE_RETURN_TYPE GetReturnType(ILRegister kind, uint32_t number) const = 0;
    virtual uint32_t GetResourceStride(ILRegister kind, uint32_t number) const = 0;
    virtual SURFACE_FORMAT GetSurfaceFormat(uint32_t uav) const = 0;
    // Messages name the samples of its texels.
    virtual bool HasSampledUAV(uint32_t uav) const = 0;
    virtual SharedPlace FindSharedVariable(uint32_t number) const = 0;

    virtual uint32_t GetInputCount() const = 0;
    virtual uint32_t GetMaxInputRegister() const = 0;
    virtual bool IsInputDeclared(uint32_t input) const = 0;
    virtual bool IsInputIndexed(uint32_t input) const = 0;

    virtual bool IsOutputDeclared(uint32_t output) const = 0;
    virtual bool IsOutputIndexed(uint32_t output) const = 0;

    // --- How inputs reach the kernel.
    virtual StageStorage GetStorageKind() const { return StageStorage::OfObjects; }
    // No register has one for each object, so that the stage fetches them. What is read goes to a value.
    virtual bool FetchesInputs() const { return false; }
    virtual void FetchInput(Vec4Operation&, const SStageInput&, uint32_t into);
    virtual void FetchInput(ScalarOperation&, uint32_t input, uint32_t into);
    // Of an input primitive, or control points of an input patch.
    virtual uint32_t CountVertices() const { return 1; }
    // Scalar path: from an input of one vertex to the same of the next. 0 where objects have one vertex.
    virtual uint32_t GetVertexPitch() const { return 0; }
    // Scalar path: an input that is only known at run time. False where the kernel copies all inputs to a
    // place that an index reaches.
    virtual bool FetchChosenInput(ScalarOperation&, const SVertexInput&, uint32_t /*into*/) { return false; }
    // Scalar path: a number that the thread brings for each object, into component x.
    virtual void ReadObjectId(ScalarOperation&, ILRegister kind, uint32_t into);
    // Scalar path: of the patch that a domain kernel works on.
    // A register may have an index, which adds to the number.
    virtual void ReadPatchConstant(ScalarOperation&, uint32_t number, const std::optional<uint32_t>& index,
                                   uint32_t into);
    // Patch constants, outputs of control points: hull. What is read is wanted in `into`, where the index
    // may lie before.
    virtual void ReadPatchRegister(CIRBuilder&, const SPatchRegister&, uint32_t into);
    virtual void WritePatchRegister(CIRBuilder&, const SPatchRegister&, uint32_t from, uint8_t mask);
    // The same on the scalar path.
    virtual void ReadPatchRegister(ScalarOperation&, const SPatchRegister&, uint32_t into);
    virtual void WritePatchRegister(ScalarOperation&, const SPatchRegister&, uint32_t from, uint8_t mask);
    // From a register of one control point to the same of the next.
    virtual uint32_t GetControlPointPitch(ILRegister) const { return 0; }
    // Pixel: lines of the render target have their numbers from below, against those of the hardware.
    virtual bool CountsLinesFromBelow() const { return false; }
    // Pixel: a bit for each sample that the primitive covers. Nothing elsewhere.
    virtual std::optional<uint32_t> GetCoverage(uint32_t /*half*/) { return {}; }
    // What ILRegister::StageValue stands for.
    virtual uint32_t GetStageValue() const { return 0; }
    // Channels may disagree about a resource that they access.
    virtual bool UsesIndexedResourceAccess() const = 0;
    // The program chooses among more samplers than a message descriptor can name.
    virtual bool HasIndexedHighSamplers() const = 0;

    // --- Pixel.
    // Of messages that change memory or render targets: tells which pixels count. A register.
    virtual uint32_t HeaderWithMask(ScalarOperation&, uint32_t /*half*/) { return 0; }
    virtual bool HasDiscard() const { return false; }
    // Samples that compare keep the form that they have in common with plain ones.
    virtual bool HasReplaceableComparisons() const { return false; }
    // Samples tell in op.Flag() which pixels may stay, for a sampler whose state discards some by their
    // colour.
    virtual bool HasColorKey(uint32_t /*sampler*/) const { return false; }
    virtual void ApplyColorKey(ScalarOperation&, uint32_t /*sampler*/) {}
    // The value of a register that only the stage has; nothing when the program may not use it.
    virtual std::optional<uint32_t> FindOwnRegister(ILRegister, uint32_t /*number*/) { return {}; }
};

} // namespace OXA
