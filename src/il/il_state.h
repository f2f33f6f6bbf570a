// A shader's program and everything that is declared for it.
//
// A shader object owns one and shares it with its clones. Front ends fill it; the compiler then rewrites
// the program and notes what it finds; translators and compile drivers read it.
//
//     state.DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);   // il_state_declare.cpp
//     state.mainProgram->AddInstruction(move);
#pragma once

#include "il/declarations_in_out.h"
#include "il/functions.h"
#include "il/owned_declaration.h"
#include "il/pushed_constants.h"
#include "support/binding_resolution.h"

#include <bit>

namespace OXA {

class CShaderDebugLocationInfo;
class CShaderFunctionBodyDecl;
class CShaderFunctionTableDecl;
class CShaderIndexedTempDecl;
class CShaderInterfaceDecl;

// A system value that arrives in channels of an input register: the first one declared.
struct SSystemValueInput
{
    bool isDeclared = false;
    uint32_t reg = 0;
    SHADER_MASK channels = SHADER_MASK::None;
};

// One bit for each shader resource.
struct SResourceSet
{
    static constexpr uint32_t kResources = 128;

    uint32_t words[kResources / 32] = {};

    void Add(uint32_t resource)
    {
        if (resource < kResources)
            words[resource / 32] |= 1u << resource % 32;
    }
    void Add(const SResourceSet& others)
    {
        for (uint32_t i = 0; i < kResources / 32; ++i)
            words[i] |= others.words[i];
    }
    bool Contains(uint32_t resource) const
    {
        return resource < kResources && (words[resource / 32] >> resource % 32 & 1) != 0;
    }
};

// What the instructions of the program need, found out when the shader is prepared for its compiles.
struct SProgramUse
{
    // Registers that are chosen at run time, by an index or by an offset from one.
    bool indexesTemporaries = false;
    bool offsetsTemporaries = false;
    bool indexesOutputs = false;
    bool offsetsOutputs = false;
    bool indexesInputs = false;    // of one vertex or control point among several
    bool indexesResources = false; // and UAVs that are read
    bool indexesWrittenUAVs = false;
    bool indexesWrittenSamples = false; // single ones, in such UAVs
    bool indexesSamplers = false;
    bool indexesConstantBuffers = false; // or the constants in them
    // Textures or buffers with constants, by an index: it may reach those that the program doesn't declare.
    bool choosesSurfaces = false;

    bool usesPrecision = false;  // instructions ask for a precision of their own
    bool usesNarrowData = false; // 8 or 16 bits, in operations that are made of wider ones
    bool usesDoubles = false;
    bool needsDoubleExpansion = false; // for operations that no generation has
    bool usesPredicates = false;
    bool hasFlowControl = false;
    bool hasCalls = false;
    bool writesUAVs = false;
    bool writesBuffers = false; // or textures, also by way of pointers

    uint32_t wholeOutputs = 0; // a bit for each, modulo 32, that receives more than 16-bit numbers
    uint32_t samplers = 0;     // the same
    // Two workarounds depend on how a resource is read.
    SResourceSet gatheredFromGreen;
    SResourceSet notGathered; // read by other operations, too
    SResourceSet compared;
    SResourceSet readUAVs;
    uint32_t plainUAVs = 0xFFFFFFFF; // without atomics on single samples
};

// Where a register's range lies in the client's binding model.
struct SRegisterRange
{
    uint32_t lower = 0;
    uint32_t upper = 0;
    uint32_t space = 0;
};

// Numbers of a format, and not dwords.
constexpr bool HasTexels(SHADER_RESOURCE_RETURN_TYPE type)
{
    return type >= SHADER_RESOURCE_RETURN_TYPE::Float && type <= SHADER_RESOURCE_RETURN_TYPE::SignedInteger;
}

// What a program says of a resource or a UAV.
struct SResourceProperties
{
    SHADER_RESOURCE_TYPE type = SHADER_RESOURCE_TYPE::Undeclared;
    SHADER_RESOURCE_RETURN_TYPE returnType = SHADER_RESOURCE_RETURN_TYPE::None;
    uint32_t stride = 0;
    SURFACE_FORMAT format = SURFACE_FORMAT::Undeclared;
    SHADER_UAV_ACCESS_MODE accessMode = SHADER_UAV_ACCESS_MODE::Undeclared;
    bool coherent = false;
    bool rasterizerOrdered = false;

    static constexpr SResourceProperties Raw()
    {
        return {SHADER_RESOURCE_TYPE::Buffer, SHADER_RESOURCE_RETURN_TYPE::Raw};
    }
    static constexpr SResourceProperties Structured(uint32_t stride)
    {
        return {SHADER_RESOURCE_TYPE::Buffer, SHADER_RESOURCE_RETURN_TYPE::Structured, stride};
    }
};

// What a declaration says of its register.
SResourceProperties PropertiesOf(const SShaderResourceDeclType& record);
// Whether other threads may write one of the views meanwhile.
bool HasCoherentView(const CShaderResourceDecl& uavs);

// Outputs that the hardware reads, whatever the next stage does.
constexpr bool IsReadByHardware(SHADER_USAGE usage)
{
    switch (usage) {
    case SHADER_USAGE::Position:
    case SHADER_USAGE::PointSize:
    case SHADER_USAGE::ClipDistance:
    case SHADER_USAGE::CullDistance:
    case SHADER_USAGE::RenderTargetArrayIndex:
    case SHADER_USAGE::ViewportArrayIndex:
        return true;
    default:
        return false;
    }
}

// Function tables may share a body. Each further one that lists it gets a number of its own, so that calls
// through different tables stay apart; the functions are copies.
struct SSharedBody
{
    uint32_t number = 0;
    uint32_t copy = 0;
};

// Immediate constants that a compile appended because instructions use them often, and the constant register
// where the first of them arrives.
struct SPromotedConstants
{
    uint32_t firstImmediate = 0;
    uint32_t firstRegister = 0;
    uint32_t count = 0;
    bool isSettled = false; // a kernel exists, and all others of the shader get the same payload
};

struct SShaderILState : RefCounted
{
    static constexpr uint32_t kFunctionLists = 4;
    static constexpr uint32_t kConstantRegisters = 96;

    // Empty without memory. Stages with inputs and outputs then make room for them.
    static RefPtr<SShaderILState> Create(SHADER_VERSION_TYPE version, const SShaderInputDescriptor& bindings);
    explicit SShaderILState(SHADER_VERSION_TYPE version);
    ErrorCode Initialize(const SShaderInputDescriptor& bindings);
    // Room for the registers of a stage whose inputs and outputs are counted alike.
    ErrorCode CreateStageDeclarations(uint32_t inputCount, uint32_t outputCount);
    // Empty ones, in the place of what was there.
    ErrorCode CreateFunctionLists();

    const SHADER_VERSION_TYPE version;

    // --- Declarations. None is ever null.
    OwnedDeclaration<CShaderInputDecl> inputs;
    OwnedDeclaration<CShaderInOutDecl> outputs;
    OwnedDeclaration<CShaderInOutDecl> extraInputs; // domain and hull: of the control points
    OwnedDeclaration<CShaderInOutDecl> extraOutputs;
    OwnedDeclaration<CShaderDecl> temporaries;
    OwnedDeclaration<CShaderIndexedTempDecl> indexedTemporaries;
    OwnedDeclaration<CShaderResourceDecl> resources;
    OwnedDeclaration<CShaderResourceDecl> uavs;
    OwnedDeclaration<CShaderResourceDecl> sharedMemory;
    OwnedDeclaration<CShaderSamplerDecl> samplers;
    OwnedDeclaration<CShaderFiniteDecl> constantRegisters;
    OwnedDeclaration<CShaderConstantBufferDecl> constantBuffers;
    uint32_t constantBufferMask = 0; // of those that the client fills
    OwnedDeclaration<CShaderFunctionBodyDecl> functionBodies;
    OwnedDeclaration<CShaderFunctionTableDecl> functionTables;
    OwnedDeclaration<CShaderInterfaceDecl> interfaces;

    // --- The program.
    RefPtr<CShaderInstructionList> mainProgram;
    uint32_t numberedInstructions = 0; // of it: those that know their place in the client's program
    RefPtr<CShaderILFunctionList> functions[kFunctionLists]; // see FunctionsOf
    Array<uint32_t> immediateConstants;
    CPushedConstantTable pushedConstants;
    SPromotedConstants promotedConstants;

    // --- What declarations said.
    SSystemValueInput instanceId;
    SSystemValueInput vertexId;
    bool hasClipInputs = false; // distances to planes that clip or cull
    // The vertices that leave have a place for such distances: the program writes them, or the client
    // has planes of its own.
    bool hasClipOutputs = false;
    bool hasRenderTargetIndexOutput = false;
    bool hasViewportIndexOutput = false;
    bool hasInvariantOutput = false;
    bool usesPrimitiveId = false;
    bool allowsGeometryInstanceId = false;
    bool allowsCycleCounter = false;
    bool forbidsRefactoring = false;           // the program's arithmetic stays as the client wrote it
    bool forbidsFusing = false;                // Direct3D 9: products are rounded before they are added
    OXA_FLOAT_DENORM_MODE denormModes[3] = {}; // by OXA_FLOAT_PRECISION
    uint32_t extraAttributeOutput = 0;         // OpenGL: the output register with a second position

    // Outputs that the next stage reads: a bit a register for each channel. The second word names registers
    // that stay although the stage reads none of their channels.
    uint32_t consumedOutputs[kChannelCount] = {~0u, ~0u, ~0u, ~0u};
    uint32_t keptOutputs = ~0u;
    // Outputs that have a register and no more: the program reaches them by an index, or planes clip by them.
    uint32_t internalOutputs = 0;
    bool LeavesStage(uint32_t output) const
    {
        return outputs->IsDeclared(output) && (output >= 32 || !(internalOutputs >> output & 1));
    }
    uint32_t CountLeavingOutputs() const { return outputs->GetCount() - std::popcount(internalOutputs); }

    SProgramUse use;

    // --- Summed up by CompressDeclarations.
    bool declaresClipOutputs = false;
    // A bit for each such channel, in the order of the outputs; both count together.
    uint32_t clipDistanceChannels = 0;
    uint32_t cullDistanceChannels = 0;
    uint8_t packedOutputs[32] = {}; // the place of an output register among those that are declared
    bool isPacked = false;          // the shader is ready for compiles, and can't be cloned any more
    bool hasDividedLoops = false;   // a compile needed them so

    // The request that finds a resource, a sampler or a buffer of the program. Fails for what the program did
    // not declare.
    ErrorCode ResolveBinding(const SShaderInputDescriptor& bindings, const SResourceOperand& operand,
                             SRegisterBinding& binding) const;
    // The declaration of a kind of register that a range of the client's layout binds; null for others.
    const CShaderResourceBaseDecl* FindBoundDeclaration(ILRegister kind) const;
    // The program chooses among more samplers than a message descriptor can name.
    bool HasIndexedHighSamplers() const { return use.indexesSamplers && samplers->GetMaxNumber() >= 16; }

    // --- il_state_declare.cpp. What has no place in its declaration is passed over. Channels add up.
    void DeclareInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex = 0);
    void DeclareOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels, uint32_t usageIndex = 0);
    void DeclareExtraInput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels);
    void DeclareExtraOutput(uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels);
    // Registers that the program addresses by an index.
    void DeclareIndexedInputs(uint32_t first, uint32_t last);
    void DeclareIndexedOutputs(uint32_t first, uint32_t last);
    void SetOutputInvariant(uint32_t reg);

    void DeclareResource(uint32_t reg, const SResourceProperties& properties,
                         const SRegisterRange* range = nullptr);
    void DeclareUAV(uint32_t reg, const SResourceProperties& properties,
                    const SRegisterRange* range = nullptr);
    void DeclareSampler(uint32_t reg, SHADER_SAMPLER_TYPE type, const SRegisterRange* range = nullptr);
    // Once, for a size in whole dwords.
    void DeclareSharedMemory(uint32_t reg, uint32_t bytes);
    // A buffer that the client fills; the size counts registers.
    void DeclareConstantBuffer(uint32_t reg);
    void DeclareConstantBuffer(uint32_t reg, const SRegisterRange& range, uint32_t size);

    // Constants that the program brings along, in a buffer that the client's layout has a slot for.
    ErrorCode DeclareImmediateConstants(const SShaderInputDescriptor& bindings, uint32_t count,
                                        const uint32_t* values);
    ErrorCode AppendImmediateConstants(uint32_t count, const uint32_t* values);

    // Everything that another shader declares. Fails once this state is packed, and when memory ends.
    ErrorCode CopyDeclarations(const SShaderILState& other);
    // Inputs, outputs and temporaries of a program that becomes a part of this one.
    void TakeRegistersOf(const SShaderILState& part);
    // Programs of one kernel find the same constants in its registers, also those that are packed.
    ErrorCode ShareConstantRegisters(const SShaderILState& other);

    // --- il_state_interfaces.cpp. A call through an interface finds its body in the function table that the
    // client chose. Tables come before the interfaces that name them. False for numbers out of range and
    // without memory.
    bool DeclareFunctionTable(uint32_t table, uint32_t bodyCount, const uint32_t* bodyNumbers);
    bool DeclareInterface(uint32_t reg, uint32_t arraySize, uint32_t methodCount, uint32_t tableCount,
                          const uint32_t* tables);
    // Where the client's choice for a method of an interface register stands among all calls.
    std::optional<uint32_t> FindInterfaceSlot(uint32_t reg, uint32_t method) const;
    uint32_t GetInterfaceSlotCount() const { return interfaceDataSlots_ + interfaceSlots_; }
    // That each copy of the program has for them: of bodies, tables, their entries, and calls.
    uint64_t CountInterfaceNumbers() const;
    // Direct3D: the slots of the calls stand behind one with data for each interface register.
    void ReserveInterfaceData();
    // A body and its copies, as functions without instructions. Fails when they are more than `most`.
    ErrorCode CreateBodyFunctions(uint32_t body, const CShaderDebugLocationInfo* locations, uint32_t most,
                                  Array<RefPtr<CShaderILFunction>>& created) const;
    const Array<SSharedBody>& SharedBodies() const { return sharedBodies_; }

    // --- il_state_program.cpp. The main program is cut into functions while the shader is prepared.
    RefPtr<CShaderILFunctionList>& FunctionsOf(ILFunctionKind kind);
    ErrorCode AddFunction(const RefPtr<CShaderILFunction>& function);
    CShaderILFunction* FindFunction(ILFunctionKind kind, uint32_t number);
    CShaderILFunction* GetMainFunction() const;
    // For a further function among the main program and its subroutines.
    uint32_t GetNextFunctionNumber() const;
    bool HasReachableSubroutines() const;
    ErrorCode PackFunctions();

    // What the main program needs, before it is cut.
    ErrorCode RecordInputUses();
    ErrorCode ApplyPartialPrecision();
    ErrorCode ResetPrecision();

    // Channels without a reader go, and with its last channel the register.
    void PruneOutputs();
    void PruneInputs(const uint32_t (&readChannels)[kChannelCount]);

    // Drops what no declared register needs, and sums up the rest. Stages add steps of their own, and then
    // mark the state as packed.
    void CompressDeclarations();

private:
    ~SShaderILState() override;
    void SumUpOutputs();
    bool SeparateSharedBodies();
    bool SeparateBody(uint32_t& body);
    void CopyStageDeclarations(const SShaderILState& other);
    ErrorCode CopyInterfaces(const SShaderILState& other);

    Array<SSharedBody> sharedBodies_;
    Array<uint32_t> newTables_;  // whose bodies are still to be kept apart
    Array<uint32_t> lastCopies_; // of the bodies that tables list, counted from 1
    uint32_t interfaceDataSlots_ = 0;
    uint32_t interfaceSlots_ = 0;
    uint32_t interfaceBodies_ = 0; // that their tables list for them
};

} // namespace OXA
