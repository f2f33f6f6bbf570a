// The stored form of a shader object: its program, the settings that the client made, and everything that it
// declares. One description serves writing and reading, so that both run through the same fields.
#include "il/declaration_stream.h"
#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"
#include "shader/geometry_shader.h"
#include "shader/pixel_shader.h"
#include "support/byte_stream.h"

#include <type_traits>

namespace OXA {
namespace {

// Writer and reader offer the same members, so that one template can take either. A call hands the
// argument to the bytes and answers it unchanged, which lets the shared code go on with the value
// just written as it goes on with one that was read.
class CShaderWriter
{
public:
    static constexpr bool kReads = false;
    explicit CShaderWriter(ByteWriter& bytes) : bytes(bytes) {}

    ByteWriter& bytes;
    ErrorCode status = ErrorCode::Success;

    template <class T>
    T operator()(const T& value)
    {
        static_assert(std::has_unique_object_representations_v<T>); // gaps would hold anything
        bytes.Write(value);
        return value;
    }
};

// Answers what the stream has, whatever it is asked with.
class CShaderReader
{
public:
    static constexpr bool kReads = true;
    explicit CShaderReader(ByteReader& bytes) : bytes(bytes) {}

    ByteReader& bytes;
    ErrorCode status = ErrorCode::Success;

    // The argument serves for its type alone. Shared code may therefore pass what a declaration
    // answers while it is still being filled.
    template <class T>
    T operator()(const T&)
    {
        T value{};
        bytes.Read(value);
        // Bytes that end too early show in the status. Loops test it, since a count or a number
        // that was not read in full means nothing.
        Merge(status, AcceptIf(bytes.IsWhole()));
        return value;
    }
};

template <class Stream, class T>
void Code(Stream& stream, T& field)
{
    // A writer passes through here too, so the assignment is left out for it and the field is not
    // touched.
    const T value = stream(field);
    if constexpr (Stream::kReads)
        field = value;
}

// Everything declared, in ascending order. The callback goes on with what belongs to a register.
template <class Stream, class Declaration, class CodeRegister>
void CodeRegisters(Stream& stream, Declaration& declaration, const CodeRegister& codeRegister)
{
    // With registers 2 and 5 declared, a writer emits the count 2, then 2 and its contents, then 5
    // and its contents. A reader starts from a number of no meaning and takes the real ones from
    // the stream.
    uint32_t reg = declaration.GetMinNumber();
    for (uint32_t left = stream(declaration.GetCount()); left > 0 && Ok(stream.status); --left, ++reg) {
        // `reg` may stand in a gap after the increment. A reader must not search: its declaration
        // is still being filled, and the loop could find nothing to stop at.
        while (!Stream::kReads && !declaration.IsDeclared(reg))
            ++reg;
        reg = stream(reg);
        // Checked before the callback declares it, because a number from the stream may be out of
        // range.
        if (reg >= CShaderFiniteDecl::kMostRegisters)
            stream.status = Refused();
        else
            codeRegister(reg);
    }
}

// Goes through the stream as one value. The writer accepts types without padding, so a field added
// here has to keep it free of gaps.
struct ChannelUsage
{
    SHADER_USAGE usage;
    uint32_t index;
};

template <class Stream, class Declaration, class Declare>
void CodeChannels(Stream& stream, Declaration& declaration, uint32_t reg, const Declare& declare)
{
    // The mask comes first and tells how many usages follow: for x and z there are two, in the
    // order of the channels.
    const SHADER_MASK mask = stream(declaration.GetMask(reg));
    for (uint32_t i = 0; i < kChannelCount; ++i) {
        const auto channel = static_cast<SHADER_CHANNEL>(i);
        if (!Contains(mask, channel))
            continue;
        const auto [usage, index] =
            stream(ChannelUsage{declaration.GetUsage(reg, channel), declaration.GetUsageIndex(reg, channel)});
        if constexpr (Stream::kReads)
            declare(usage, MaskOf(channel), index);
    }
    const bool isIndexed = stream(declaration.IsIndexed(reg));
    if constexpr (Stream::kReads)
        declaration.SetIndexed(reg, isIndexed);
}

template <class Stream>
void CodeSystemValue(Stream& stream, SSystemValueInput& input)
{
    Code(stream, input.isDeclared);
    Code(stream, input.reg);
    Code(stream, input.channels);
}

template <class Stream>
void CodeInputs(Stream& stream, SShaderILState& state)
{
    CShaderInputDecl& inputs = *state.inputs;
    CodeRegisters(stream, inputs, [&](uint32_t reg) {
        CodeChannels(stream, inputs, reg, [&](SHADER_USAGE usage, SHADER_MASK channel, uint32_t index) {
            state.DeclareInput(reg, usage, channel, index);
        });
        const SHADER_INTERPOLATION_MODE mode = stream(inputs.GetInterpolationMode(reg));
        if constexpr (Stream::kReads)
            inputs.SetInterpolationMode(reg, mode);
    });
    // The range of indexed inputs is stored as it stands and set directly, after the registers, so
    // that it replaces whatever declaring them left there.
    const uint32_t first = stream(inputs.GetMinIndexedInputRegisterNum());
    const uint32_t last = stream(inputs.GetMaxIndexedInputRegisterNum());
    const uint32_t count = stream(inputs.GetNumIndexedInputRegisters());
    if constexpr (Stream::kReads) {
        inputs.SetMinIndexedInputRegisterNum(first);
        inputs.SetMaxIndexedInputRegisterNum(last);
        inputs.SetNumIndexedInputRegisters(count);
    }
    CodeSystemValue(stream, state.instanceId);
    CodeSystemValue(stream, state.vertexId);
}

// Serves the outputs and both extra declarations, whose entries have the same form; `declare`
// decides where a channel goes.
template <class Stream, class Declare>
void CodeOutputs(Stream& stream, SShaderILState& state, CShaderInOutDecl& outputs, const Declare& declare)
{
    CodeRegisters(stream, outputs, [&](uint32_t reg) {
        CodeChannels(stream, outputs, reg, [&](SHADER_USAGE usage, SHADER_MASK channel, uint32_t index) {
            declare(reg, usage, channel, index);
        });
        // The stream is asked first in the condition, so that the flag is also written when
        // nothing has to be set.
        if (stream(outputs.IsInvariant(reg)) && Stream::kReads)
            state.SetOutputInvariant(reg);
    });
    const uint32_t first = stream(outputs.GetMinIndexedRegister());
    const uint32_t last = stream(outputs.GetMaxIndexedRegister());
    const uint32_t count = stream(outputs.GetIndexedRegisterCount());
    if constexpr (Stream::kReads) {
        outputs.SetMinIndexedRegister(first);
        outputs.SetMaxIndexedRegister(last);
        outputs.SetIndexedRegisterCount(count);
    }
}

template <class Stream>
void CodeStageDeclarations(Stream& stream, SShaderILState& state)
{
    CodeInputs(stream, state);
    CodeOutputs(stream, state, *state.outputs, [&](auto... declared) { state.DeclareOutput(declared...); });
    CodeOutputs(stream, state, *state.extraInputs,
                [&](uint32_t reg, SHADER_USAGE usage, SHADER_MASK channel, uint32_t) {
                    state.DeclareExtraInput(reg, usage, channel);
                });
    CodeOutputs(stream, state, *state.extraOutputs,
                [&](uint32_t reg, SHADER_USAGE usage, SHADER_MASK channel, uint32_t) {
                    state.DeclareExtraOutput(reg, usage, channel);
                });
}

template <class Stream>
void CodeTemporaries(Stream& stream, SShaderILState& state)
{
    // Of plain temporaries, only the lowest and the highest number are stored: 1, 4 and 6 come
    // back as 1 and 6. A single one is written twice.
    if (stream(state.temporaries->GetCount() != 0))
        for (uint32_t reg : {state.temporaries->GetMinNumber(), state.temporaries->GetMaxNumber()}) {
            reg = stream(reg);
            if (reg >= CShaderFiniteDecl::kMostRegisters)
                stream.status = Refused();
            else if constexpr (Stream::kReads)
                state.temporaries->Declare(reg);
        }

    CShaderIndexedTempDecl& arrays = *state.indexedTemporaries;
    CodeRegisters(stream, arrays, [&](uint32_t reg) {
        // The four values are coded before the first one is used and without conditions, so that
        // both directions take the same steps.
        const uint32_t size = stream(arrays.GetArraySize(reg));
        const SHADER_MASK mask = stream(arrays.GetChannelMask(reg));
        const bool isExcluded = stream(arrays.IsExcluded(reg));
        const bool hasKindFlag = stream(arrays.GetKindFlag(reg));
        if constexpr (Stream::kReads) {
            arrays.Declare(reg);
            arrays.SetArraySize(reg, size);
            arrays.AddChannelMask(reg, mask);
            if (isExcluded)
                arrays.SetExcluded(reg);
            if (hasKindFlag)
                arrays.SetKindFlag(reg);
        }
    });
}

// Bound declarations have formats of their own, so writing and reading are separate here. The two
// overloads must name the declarations in the same order.
void CodeBoundDeclarations(CShaderWriter& stream, SShaderILState& state)
{
    for (const CShaderResourceDecl* declaration : {&*state.resources, &*state.uavs, &*state.sharedMemory}) {
        Merge(stream.status, WriteFiniteDecl(declaration, stream.bytes));
        WriteResourceDeclRecords(declaration, stream.bytes);
    }
    Merge(stream.status, WriteFiniteDecl(&*state.constantRegisters, stream.bytes));
    Merge(stream.status, WriteConstantBufferDecl(&*state.constantBuffers, stream.bytes));
}

void CodeBoundDeclarations(CShaderReader& stream, SShaderILState& state)
{
    for (CShaderResourceDecl* declaration : {&*state.resources, &*state.uavs, &*state.sharedMemory})
        if (Ok(stream.status))
            stream.status = ReadResourceDecl(*declaration, true, stream.bytes);
    if (Ok(stream.status))
        stream.status = ReadFiniteDecl(*state.constantRegisters, stream.bytes);
    if (Ok(stream.status))
        stream.status = ReadConstantBufferDecl(*state.constantBuffers, true, stream.bytes);
}

template <class Stream>
void CodeSamplers(Stream& stream, SShaderILState& state)
{
    CShaderSamplerDecl& samplers = *state.samplers;
    CodeRegisters(stream, samplers, [&](uint32_t reg) {
        const SHADER_SAMPLER_TYPE type = stream(samplers.GetSamplerType(reg));
        const SRegisterRange range =
            stream(SRegisterRange{samplers.GetLBound(reg), samplers.GetUBound(reg), samplers.GetSpace(reg)});
        if constexpr (Stream::kReads)
            state.DeclareSampler(reg, type, &range);
    });
}

// Answers the numbers, from the list or from the stream.
template <class Stream>
Array<uint32_t> CodeNumbers(Stream& stream, const uint32_t* numbers, uint32_t count)
{
    Array<uint32_t> all;
    // A reader ignores `count` and `numbers`. The list grows as numbers arrive, so a count from
    // the stream reserves nothing: with 8 bytes left, a count of a million ends at the third
    // number.
    for (uint32_t i = 0, left = stream(count); i < left && Ok(stream.status); ++i)
        Merge(stream.status, all.PushBack(stream(numbers ? numbers[i] : 0)));
    return all;
}

template <class Stream>
void CodeInterfaces(Stream& stream, SShaderILState& state)
{
    // Tables name bodies and interfaces name tables, so a reader declares them in this order.
    CodeRegisters(stream, *state.functionBodies, [&](uint32_t body) {
        if constexpr (Stream::kReads)
            state.functionBodies->Declare(body);
    });
    CodeRegisters(stream, *state.functionTables, [&](uint32_t table) {
        const SShaderFunctionTableDeclType* record = state.functionTables->FindTable(table);
        const Array<uint32_t> bodies =
            CodeNumbers(stream, record ? record->bodies : nullptr, record ? record->bodyCount : 0);
        if (Stream::kReads && Ok(stream.status))
            Merge(stream.status, AcceptIf(state.DeclareFunctionTable(table, bodies.Size(), bodies.Data())));
    });
    CodeRegisters(stream, *state.interfaces, [&](uint32_t reg) {
        // With an array of 3 that starts at 4, registers 4, 5 and 6 each store a flag, but sizes
        // and tables follow for 4 alone.
        SShaderInterfaceDeclType record = {};
        if constexpr (!Stream::kReads)
            state.interfaces->GetInterface(reg, record);
        // The others of an array come with its first.
        if (!stream(record.firstRegister == reg))
            return;
        const uint32_t arraySize = stream(record.arraySize);
        const uint32_t methods = stream(record.methodCount);
        const Array<uint32_t> tables = CodeNumbers(stream, record.tables, record.tableCount);
        if (Stream::kReads && Ok(stream.status))
            Merge(stream.status,
                  AcceptIf(state.DeclareInterface(reg, arraySize, methods, tables.Size(), tables.Data())));
    });
    // If the count that declaring produced differs from the stored one, the interface data is
    // reserved as well.
    const uint32_t slots = stream(state.GetInterfaceSlotCount());
    if (Stream::kReads && slots != state.GetInterfaceSlotCount())
        state.ReserveInterfaceData();
}

template <class Stream>
void CodeFacts(Stream& stream, SShaderILState& state)
{
    Code(stream, state.constantBufferMask);
    Code(stream, state.usesPrimitiveId);
    Code(stream, state.allowsGeometryInstanceId);
    Code(stream, state.allowsCycleCounter);
    Code(stream, state.forbidsRefactoring);
    Code(stream, state.forbidsFusing);
    for (OXA_FLOAT_DENORM_MODE& mode : state.denormModes)
        Code(stream, mode);
    Code(stream, state.extraAttributeOutput);
    Code(stream, state.hasClipInputs);
    Code(stream, state.hasClipOutputs);
    for (uint32_t& registers : state.consumedOutputs)
        Code(stream, registers);
    Code(stream, state.keptOutputs);
    Code(stream, state.internalOutputs);
    // Appended and not replaced, which is why a shader must have no constants yet when it is
    // restored.
    const Array<uint32_t> constants =
        CodeNumbers(stream, state.immediateConstants.Data(), state.immediateConstants.Size());
    if (Stream::kReads && Ok(stream.status))
        stream.status = state.AppendImmediateConstants(constants.Size(), constants.Data());
}

template <class Stream>
void CodeDeclarations(Stream& stream, SShaderILState& state)
{
    // This order is the format. The facts come last, so that stored values such as
    // `constantBufferMask` replace what the declaring before them may have noted.
    CodeStageDeclarations(stream, state);
    CodeTemporaries(stream, state);
    CodeBoundDeclarations(stream, state);
    CodeSamplers(stream, state);
    CodeInterfaces(stream, state);
    CodeFacts(stream, state);
}

template <class Stream>
void CodeProperties(Stream& stream, const CShader& shader)
{
    // The stage picks the class for the cast. `properties` is a pointer, so a reader can fill the
    // record even though the shader is constant.
    if (shader.stage == SHADER_TYPE::Geometry) {
        SGeometryProperties& properties = *static_cast<const CGeometryShader&>(shader).properties;
        Code(stream, properties.inputPrimitive);
        Code(stream, properties.outputTopology);
        Code(stream, properties.mostVertices);
        Code(stream, properties.invocations);
    } else if (shader.stage == SHADER_TYPE::Pixel) {
        // `use` is not stored, as `PrepareStage` clears it and works it out from the instructions.
        SPixelProperties& properties = *static_cast<const CPixelShader&>(shader).properties;
        Code(stream, properties.isPositionCenter);
        Code(stream, properties.countsLinesFromBelow);
        Code(stream, properties.writesStencil);
        Code(stream, properties.shadingRate);
        Code(stream, properties.pairedValues);
        Code(stream, properties.hasPhases);
        Code(stream, properties.clearType);
        Code(stream, properties.earlyDepthStencil);
    }
}

// Others consist of several programs, or have memory of their own.
bool HasStoredForm(SHADER_TYPE stage)
{
    return stage == SHADER_TYPE::Vertex || stage == SHADER_TYPE::Geometry || stage == SHADER_TYPE::Pixel;
}

} // namespace

ErrorCode CShader::Store(ByteWriter& bytes) const
{
    if (!HasStoredForm(stage) || program->isPacked)
        return Refused();
    CShaderInstructionList& instructions = *program->mainProgram;
    CShaderWriter stream(bytes);
    // The list is unpacked before its instructions are counted and taken one by one.
    stream.status = instructions.Unpack();
    // Version and stage stand at the front so that `Restore` can turn down a foreign shader before
    // it changes its own.
    stream(version);
    stream(stage);
    stream(instructions.GetInstructionCount());
    for (uint32_t i = 0; i < instructions.GetInstructionCount() && Ok(stream.status); ++i) {
        CShaderInstruction& instruction = *instructions.GetInstruction(i);
        // Compiled before its length is asked for, which tells how much room to claim. A null
        // place is no error: a writer without room still counts the bytes.
        stream.status = instruction.Compile(version);
        void* const place = bytes.Claim(instruction.GetLength());
        if (place && Ok(stream.status))
            stream.status = instruction.WriteToStream(place, instruction.GetLength());
    }
    stream(clientOptions_);
    stream(clientControls_);
    stream(clientFlag);
    stream(needsPrecise);
    CodeDeclarations(stream, *program);
    CodeProperties(stream, *this);
    return stream.status;
}

ErrorCode CShader::Restore(ByteReader& bytes)
{
    if (!HasStoredForm(stage) || program->isPacked)
        return Refused();
    CShaderReader stream(bytes);
    // `||` reads the version before the stage, in the order in which `Store` wrote them.
    if (stream(version) != version || stream(stage) != stage)
        return Refused();
    program->mainProgram->Clear();
    for (uint32_t left = stream(0u); left > 0 && Ok(stream.status); --left) {
        CShaderInstruction instruction;
        // The instruction takes what it needs from the rest of the bytes. The reader doesn't move
        // by that and is advanced by the instruction's length afterwards.
        stream.status = instruction.ReadFromStream(bytes.Rest(), bytes.Left(), version);
        if (!Ok(stream.status))
            break;
        bytes.Skip(instruction.GetLength());
        // Given without a location: places in the client's text are not part of the stored form.
        stream.status = AddInstruction(instruction);
    }
    Code(stream, clientOptions_);
    Code(stream, clientControls_);
    Code(stream, clientFlag);
    Code(stream, needsPrecise);
    CodeDeclarations(stream, *program);
    CodeProperties(stream, *this);
    return stream.status;
}

} // namespace OXA
