// Most instructions have a single counterpart, found in the table of opcodes. The others are here.
#include "frontend/d3d10/translator.h"

#include "device/compiler.h"
#include "il/declarations_functions.h"
#include "il/opcode_table.h"

namespace OXA::Bytecode {
namespace {

using enum Opcode;

// Results of reduced precision keep the class of number that they are.
ILOpcode MoveOf(const Instruction& instruction)
{
    for (uint32_t i = 0; i < instruction.info->Operands(); ++i) {
        switch (instruction.operands[i].Precision()) {
        case MinPrecision::Float16:
        case MinPrecision::Float2_8:
            return ILOpcode::MoveFloat;
        case MinPrecision::SInt16:
            return ILOpcode::MoveInt;
        case MinPrecision::UInt16:
            return ILOpcode::MoveUInt;
        default:
            break;
        }
    }
    return ILOpcode::Move;
}

// What ResInfo and SampleInfo return.
enum ReturnType : uint32_t
{
    Float = 0,
    ReciprocalFloat = 1,
    UInt = 2,
    SampleInfoUInt = 1,
};

ILOpcode ResourceInfoOf(uint32_t returnType)
{
    constexpr ILOpcode kOpcodes[] = {ILOpcode::ResourceInfoFloat, ILOpcode::ResourceInfoReciprocal,
                                     ILOpcode::ResourceInfoUInt, ILOpcode::None};
    return kOpcodes[returnType];
}

// Its second result says which texels are mapped.
bool ReportsMapping(const OpcodeInfo& info)
{
    return info.destinations == 2 && InfoOf(info.translation).Has(ILOpcodeInfo::MayReturnMapping);
}

void ReadExtendedTokens(const Instruction& instruction, CShaderInstruction& il)
{
    const auto offset = [](uint32_t token, uint32_t first) {
        return static_cast<int32_t>(Bits(token, first, 4) ^ 8) - 8;
    };
    for (const uint32_t token : instruction.extended) {
        const uint32_t kind = Bits(token, 0, 6);
        if (kind == Instruction::kSampleControls)
            il.SetSourceAddressOffset(offset(token, 9), offset(token, 13), offset(token, 17));
        else if (kind == Instruction::kResourceDimension)
            il.SetResourceType(ResourceTypeOf(Bits(token, 6, 5)));
    }
}

} // namespace

// An index that lies in a buffer has no room for where that is in its range: it means the first one. Those in
// others move to temporaries.
ErrorCode Translator::MoveIndices(Instruction& instruction)
{
    const CShaderConstantBufferDecl& buffers = *shader_.program->constantBuffers;
    constexpr uint32_t kFirstOfTemporary = 2 | 2 << 2 | 1 << 20; // x of the register with that number
    Operand from;
    uint32_t moved = 0;
    for (Operand& operand : instruction.operands)
        for (OperandIndex& index : operand.indices) {
            from.token = index.registerToken;
            if (from.Dimension() != 3)
                continue;
            const auto [buffer, place, row] = index.registerIndices;
            if (from.Type() != OperandType::ConstantBuffer || !buffers.IsDeclared(buffer))
                return Refused();
            if (place == buffers.GetLBound(buffer))
                continue;
            for (uint32_t i = 0; i < Operand::kIndices; ++i)
                from.indices[i] = {OperandIndex::HasImmediate, index.registerIndices[i]};
            Instruction read;
            read.operands[0] = from;
            const uint32_t temporary = ScratchTemporary() + ++moved; // the first one has other uses
            shader_.Current().temporaries->Declare(temporary);
            CShaderInstruction move;
            move.SetHeader(ILOpcode::MoveInt);
            move.GetDestinationRegister(0) = {ILRegister::Temporary, temporary, SShaderWriteMask::X};
            ErrorCode status = ConvertSource(read, 0, move, 0);
            if (Ok(status))
                status = Add(move);
            if (!Ok(status))
                return status;
            index.registerToken = kFirstOfTemporary;
            index.registerIndices[0] = temporary;
        }
    return ErrorCode::Success;
}

ErrorCode Translator::Translate(const Instruction& instruction)
{
    const uint32_t returnType = Bits(instruction.token, 11, 2);
    switch (instruction.Code()) {
    case Label:
        return TranslateLabel(instruction);
    case Mov:
        return TranslateAs(instruction, MoveOf(instruction));
    case ResInfo:
        return TranslateAs(instruction, ResourceInfoOf(returnType));
    case SampleInfo:
        return TranslateAs(instruction, returnType == SampleInfoUInt ? ILOpcode::SampleInfoUInt
                                                                     : ILOpcode::SampleInfoFloat);
    case Ret:
        return TranslateAs(instruction, isInFunctionBody_ ? ILOpcode::InterfaceBodyReturn : ILOpcode::Return);
    case RetC:
        return TranslateAs(instruction, isInFunctionBody_ ? ILOpcode::InterfaceBodyReturnConditional
                                                          : ILOpcode::ReturnConditional);
    case InterfaceCall:
        return TranslateInterfaceCall(instruction);
    case Sync:
        return Synchronize(instruction);
    default:
        return TranslateAs(instruction, instruction.info->translation);
    }
}

ErrorCode Translator::TranslateAs(const Instruction& instruction, ILOpcode opcode)
{
    if (opcode == ILOpcode::None)
        return ErrorCode::Success;
    const OpcodeInfo& info = *instruction.info;
    CShaderInstruction il;
    SShaderOpcodeToken& header = il.GetHeader();
    header.opcode = opcode;
    header.comparison = info.trait.comparison;
    header.precise = Bits(instruction.token, 19, 4) != 0;
    if (info.trait.tests) {
        const bool testsNonZero = Bits(instruction.token, 18, 1) || instruction.Code() == MovC;
        header.test = testsNonZero ? ILTest::NonZero : ILTest::Zero;
    }

    uint32_t destinations = info.destinations;
    uint32_t sources = info.sources;
    switch (instruction.Code()) {
    case Call:
    case CallC:
    case Label:
        il.SetLabel(instruction.operands[--sources].Number());
        break;
    case EmitStream:
    case CutStream:
    case EmitThenCutStream:
        il.SetAddressableStreamOutNo(instruction.words[0]);
        --sources;
        break;
    default:
        if (!ReportsMapping(info))
            break;
        header.returnsMappingStatus = instruction.operands[1].Type() != OperandType::Null;
        destinations -= !header.returnsMappingStatus;
    }

    for (uint32_t i = 0; i < destinations; ++i)
        ConvertDestination(instruction, i, il, i);
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < sources && Ok(status); ++i)
        status = ConvertSource(instruction, info.destinations + i, il, i);
    ReadExtendedTokens(instruction, il); // the first source says that it has offsets
    if (Ok(status) && il.GetSourceRegister(0).hasAddressOffsets)
        status = KeepOffsets(il);
    return Ok(status) ? Add(il) : status;
}

// Only some registers go with offsets. Coordinates from elsewhere move to one first.
ErrorCode Translator::KeepOffsets(CShaderInstruction& il)
{
    const ILRegister kind = il.GetSourceRegister(0).kind;
    if (kind == ILRegister::Temporary || kind == ILRegister::Input)
        return ErrorCode::Success;
    const uint32_t scratch = ScratchTemporary();
    CShaderInstruction move; // which gives them their sign
    move.SetHeader(GetOpcodeSourceDataType(il.GetHeader(), 0) == ILData::Int ? ILOpcode::MoveInt
                                                                             : ILOpcode::Move);
    move.GetDestinationRegister(0) = {ILRegister::Temporary, scratch};
    move.CopySource(il, 0, 0);
    move.GetSourceRegister(0).hasAddressOffsets = false;
    SShaderSourceRegisterToken moved(ILRegister::Temporary, scratch);
    moved.hasAddressOffsets = true;
    il.SetSourceRegister(0, moved);
    return Add(move);
}

ErrorCode Translator::TranslateLabel(const Instruction& instruction)
{
    const Operand& label = instruction.operands[0];
    isInFunctionBody_ = label.Type() == OperandType::FunctionBody;
    isInSubroutine_ = !isInFunctionBody_;
    if (!isInFunctionBody_)
        return TranslateAs(instruction, ILOpcode::Label);
    return shader_.program->functionBodies->IsDeclared(label.Number())
               ? TranslateAs(instruction, ILOpcode::InterfaceBodyLabel)
               : Refused();
}

ErrorCode Translator::TranslateInterfaceCall(const Instruction& instruction)
{
    // Pipelines of Direct3D 12 have no place for the client's choice.
    if (!shader_.bindings.hasLayout)
        return Refused();
    SShaderILState& program = *shader_.program;
    if (!hasCallBuffer_) {
        program.DeclareConstantBuffer(shader_.bindings.layout.interfaceCallSlot);
        program.ReserveInterfaceData();
        hasCallBuffer_ = true;
    }
    CShaderInstruction il;
    il.SetHeader(ILOpcode::InterfaceCall);
    il.SetLabel(instruction.operands[0].Number());
    il.SetSourceRegister(1, {ILRegister::Immediate, 1});
    il.SetSourceImmediateValue(1, 0, &instruction.words[0]);
    const ErrorCode status = ConvertSource(instruction, 0, il, 0);
    return Ok(status) ? Add(il) : status;
}

// Threads of other stages know nothing of each other.
ErrorCode Translator::Synchronize(const Instruction& instruction)
{
    constexpr uint32_t kGlobalMemory = 14;
    const bool isPixel = shader_.stage == SHADER_TYPE::Pixel;
    if (!Bits(instruction.token, kGlobalMemory, 1) ||
        (!isPixel && shader_.compiler->client != COMPILER_CLIENT_TYPE::Direct3D12))
        return ErrorCode::Success;
    CShaderInstruction il;
    il.SetHeader(ILOpcode::Synchronise);
    il.GetHeader().scope = ILScope::GlobalUAVMemory;
    return Add(il);
}

} // namespace OXA::Bytecode
