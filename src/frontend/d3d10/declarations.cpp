// Declarations that all stages have.
#include "frontend/d3d10/translator.h"

#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"

#include <iterator>

namespace OXA::Bytecode {
namespace {

using enum SHADER_USAGE;

// By the format's number. Codes beyond a table count as its first entry.
constexpr SHADER_USAGE kUsages[] = {
    None,
    Position,
    ClipDistance,
    CullDistance,
    RenderTargetArrayIndex,
    ViewportArrayIndex,
    VertexID,
    PrimitiveID,
    InstanceID,
    FrontFacing,
    SampleIndex,
    QuadEdgeFactorU0,
    QuadEdgeFactorV0,
    QuadEdgeFactorU1,
    QuadEdgeFactorV1,
    QuadInsideFactorU,
    QuadInsideFactorV,
    TriangleEdgeFactorU0,
    TriangleEdgeFactorV0,
    TriangleEdgeFactorW0,
    TriangleInsideFactor,
    LineDetailFactor,
    LineDensityFactor,
};

using Type = SHADER_RESOURCE_TYPE;
// The index is the dimension's code in the format. The number of samples is lost here, and codes
// from 11 on come out as Undeclared.
constexpr Type kResourceTypes[] = {
    Type::Undeclared,       Type::Buffer,      Type::Texture1D,      Type::Texture2D,
    Type::Texture2D, // with several samples
    Type::Texture3D,        Type::TextureCube, Type::Texture1DArray, Type::Texture2DArray,
    Type::Texture2DArray, // with several samples
    Type::TextureCubeArray,
};

// Views have neither samples nor the faces of a cube.
bool CanBeWritten(uint32_t dimension)
{
    // The bits are codes of the table above: buffers, 1D, 2D and 3D textures, and arrays of 1D and
    // 2D ones. Missing are 4 and 9, which have samples, and 6 and 10, the cubes.
    constexpr uint32_t kWritable = 1 << 1 | 1 << 2 | 1 << 3 | 1 << 5 | 1 << 7 | 1 << 8;
    // The comparison has to come first, as a shift by 32 or more is undefined.
    return dimension < 32 && (kWritable >> dimension & 1);
}

using Return = SHADER_RESOURCE_RETURN_TYPE;
// Indexed by the four-bit code of a component. Codes from 6 on land on the first entry, like 0.
constexpr Return kReturnTypes[] = {
    Return::UnsignedInteger, // whatever has no name of its own
    Return::UnsignedNormalized,
    Return::SignedNormalized,
    Return::SignedInteger,
    Return::UnsignedInteger,
    Return::Float,
};

// Takes the array by reference, so its length comes from the type and follows when a table grows.
template <class T, size_t count>
constexpr T Find(const T (&table)[count], uint32_t code)
{
    return table[code < count ? code : 0];
}

} // namespace

SHADER_USAGE UsageOf(uint32_t systemValue) { return Find(kUsages, systemValue); }
SHADER_RESOURCE_TYPE ResourceTypeOf(uint32_t dimension) { return Find(kResourceTypes, dimension); }

// A mask is taken as it is. A register with a single component has a channel number instead, which
// becomes a bit: 0 gives 1 for x. Operands without components, or with a swizzle, give None.
SHADER_MASK Translator::ChannelsOf(const Instruction& instruction)
{
    const Operand& operand = instruction.operands[0];
    if (operand.IsMasked())
        return static_cast<SHADER_MASK>(operand.Mask());
    const bool isSingle = operand.CountComponents() == 1;
    return isSingle ? static_cast<SHADER_MASK>(1u << Bits(operand.token, 4, 2)) : SHADER_MASK::None;
}

// A register of model 5.1 stands for a range of the client's layout.
SRegisterRange Translator::RangeOf(const Instruction& instruction) const
{
    // Index 0 is the number by which the program calls the register, and Declare reads that one
    // itself. Indices 1 and 2 are the first and last register of the range.
    return {RegisterOf(instruction, 1), RegisterOf(instruction, 2), instruction.space};
}

SResourceProperties Translator::ResourceOf(const Instruction& instruction) const
{
    using enum Opcode;
    // Five bits, so at most 31.
    const uint32_t dimension = Bits(instruction.token, 11, 5);
    // The first component speaks for all.
    const Return returnType = Find(kReturnTypes, Bits(instruction.words[0], 0, 4));
    switch (instruction.Code()) {
    case DclResourceRaw:
    case DclUavRaw:
        return SResourceProperties::Raw();
    case DclResourceStructured:
    case DclUavStructured:
        // Here the first word is the size of an element and not a return type, so the one decoded
        // above goes unused.
        return SResourceProperties::Structured(instruction.words[0]);
    case DclUavTyped:
        // A view of a dimension that can't be written isn't refused: it becomes Undeclared and
        // keeps its return type.
        return {CanBeWritten(dimension) ? ResourceTypeOf(dimension) : Type::Undeclared, returnType};
    default:
        return {ResourceTypeOf(dimension), returnType};
    }
}

// The index tells which of the operand's indices holds the register: 1 when a vertex comes first,
// otherwise 0.
ErrorCode Translator::DeclareIndexRange(const Instruction& instruction, uint32_t index)
{
    const uint32_t first = RegisterOf(instruction, index);
    const uint32_t count = instruction.words[0];
    // Compares with what is left behind first, because first + count could wrap: 1 + 0xFFFFFFFF is
    // 0 and would pass. The test of first keeps the subtraction from wrapping in turn.
    if (first >= PendingRegisters::kRegisters || count > PendingRegisters::kRegisters - first)
        return Refused();
    // Has to leave before the last register is computed: for an empty range at register 0, first +
    // count - 1 would wrap.
    if (count == 0)
        return ErrorCode::Success;
    if (instruction.operands[0].Type() == OperandType::Output)
        shader_.Current().DeclareIndexedOutputs(first, first + count - 1);
    else
        shader_.Current().DeclareIndexedInputs(first, first + count - 1);
    return ErrorCode::Success;
}

ErrorCode Translator::DeclareImmediateConstants(std::span<const uint32_t> values)
{
    constexpr uint32_t kZeros[kChannelCount] = {};
    const auto count = static_cast<uint32_t>(values.size());
    // Counts single values, and only whole rows of four are accepted: 8 make two rows, while 6 are
    // refused. An empty table passes.
    if (count % kChannelCount != 0)
        return Refused();
    const ErrorCode status =
        shader_.program->DeclareImmediateConstants(shader_.bindings, count, values.data());
    // Where no unit checks indices, they lead to this row from behind the table.
    return Ok(status) && shader_.bindings.HasConstantsInRegisters()
               ? shader_.program->AppendImmediateConstants(kChannelCount, kZeros)
               : status;
}

// Most declarations go to the program or the current function at once. Inputs and outputs are
// gathered in inputs_ and outputs_ instead. Errors arise from ranges, sizes or tables that aren't
// accepted, while an opcode without a case is passed over with Success.
ErrorCode Translator::Declare(const Instruction& instruction)
{
    using enum Opcode;
    SShaderILState& program = *shader_.program;
    // Read ahead of the switch for each opcode, but it means something only where the first
    // operand names a register. Other cases take their numbers from the words.
    const uint32_t reg = RegisterOf(instruction);
    const uint32_t(&words)[3] = instruction.words;
    const SRegisterRange ownRange = RangeOf(instruction);
    // Null tells the program that there are no register spaces. Otherwise it points to the local
    // above and ends with this call.
    const SRegisterRange* const range = reader_.HasRegisterSpaces() ? &ownRange : nullptr;

    switch (instruction.Code()) {
    case CustomData: {
        constexpr uint32_t kImmediateConstants = 3; // others are comments and the like
        // The kind fills all bits from 11 up, so the shift needs no mask.
        if (instruction.token >> 11 != kImmediateConstants)
            return ErrorCode::Success;
        return DeclareImmediateConstants(instruction.list);
    }
    case DclResource:
    case DclResourceRaw:
    case DclResourceStructured:
        program.DeclareResource(reg, ResourceOf(instruction), range);
        return ErrorCode::Success;
    case DclUavTyped:
    case DclUavRaw:
    case DclUavStructured: {
        SResourceProperties view = ResourceOf(instruction);
        // ResourceOf decodes only type and layout, so these flags are added afterwards, for all
        // three kinds of view.
        view.coherent = Bits(instruction.token, 16, 1);
        view.rasterizerOrdered = Bits(instruction.token, 17, 1);
        program.DeclareUAV(reg, view, range);
        return ErrorCode::Success;
    }
    case DclConstantBuffer:
        // The size in the first word is passed on only together with a range.
        if (range)
            program.DeclareConstantBuffer(reg, *range, words[0]);
        else
            program.DeclareConstantBuffer(reg);
        return ErrorCode::Success;
    case DclSampler:
        program.DeclareSampler(reg, SHADER_SAMPLER_TYPE::Default, range);
        return ErrorCode::Success;
    case DclIndexRange: {
        const OperandType type = instruction.operands[0].Type();
        // Inputs of several vertices name one of them first.
        const uint32_t index = instruction.operands[0].Dimension() == 2;
        // Ranges over other operands are skipped without an error.
        return type == OperandType::Input || type == OperandType::Output
                   ? DeclareIndexRange(instruction, index)
                   : ErrorCode::Success;
    }
    case DclInput:
        // The cycle counter is declared like an input but occupies no register. It must not reach
        // inputs_ and only sets a permission.
        if (instruction.operands[0].Type() != OperandType::CycleCounter)
            return inputs_.Add(reg, GroupOf(instruction));
        program.allowsCycleCounter = true;
        return ErrorCode::Success;
    case DclInputSgv:
    case DclInputSiv:
        // Differs from a plain input only in the system value that goes into the group.
        return inputs_.Add(reg, GroupOf(instruction, SystemValueOf(instruction)));
    case DclOutput:
        return outputs_.Add(reg, GroupOf(instruction));
    case DclOutputSgv:
    case DclOutputSiv:
        return outputs_.Add(reg, GroupOf(instruction, SystemValueOf(instruction)));
    case DclTemps:
        return DeclareTemporaries(words[0]);
    case DclIndexableTemp: {
        constexpr uint32_t kMostRegisters = 4096; // in all arrays
        // The number has to stay below the limit, while the size may reach it: array 4095 with
        // 4096 registers passes.
        if (words[0] >= kMostRegisters || words[1] > kMostRegisters)
            return Refused();
        shader_.Current().indexedTemporaries->Declare(words[0]);
        shader_.Current().indexedTemporaries->SetArraySize(words[0], words[1]);
        return ErrorCode::Success;
    }
    case DclGlobalFlags:
        // The bit grants permission, hence the reversed value. When it is clear, the field keeps
        // what it had.
        if (Bits(instruction.token, 11, 1))
            program.forbidsRefactoring = false;
        return ErrorCode::Success;
    case DclFunctionBody:
        program.functionBodies->Declare(words[0]);
        return ErrorCode::Success;
    case DclFunctionTable:
        return AcceptIf(program.DeclareFunctionTable(words[0], words[1], instruction.list.data()));
    // The third word packs two numbers, of which the upper half is passed: 0x00030002 gives 3. The
    // length comes from the list itself, so it fits the data that goes with it.
    case DclInterface:
        return AcceptIf(program.DeclareInterface(words[0], words[2] >> 16, words[1],
                                                 static_cast<uint32_t>(instruction.list.size()),
                                                 instruction.list.data()));
    default:
        // Of another stage: without a meaning here.
        return ErrorCode::Success;
    }
}

} // namespace OXA::Bytecode
