#include "ilrewrite/resource_index_lowering.h"

#include "il/il_state.h"
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "il/token_builders.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "shader/pixel_shader.h"

#include <algorithm>

namespace OXA {
namespace {

bool IsBound(ILRegister kind)
{
    return kind == ILRegister::Sampler || kind == ILRegister::Resource ||
           kind == ILRegister::ConstantBuffer || kind == ILRegister::UAV;
}

// The operand that an instruction chooses by an index.
struct IndexedOperand
{
    bool isDestination;
    uint32_t place;
    ILRegister kind;
    uint32_t number;
    SShaderSourceRegisterToken index; // its first component is meant
    int32_t indexOffset;              // of the index register within its own array
    int32_t offset;                   // added to the index
};

class ResourceIndexLowering
{
    // Branches to so many registers are no longer than a loop for all.
    static constexpr uint32_t kFewChoices = 3;

public:
    ResourceIndexLowering(SShaderILState& program, const SShaderInputDescriptor& bindings, SHADER_TYPE stage)
        : program_(program), bindings_(bindings), hasNeighbours_(stage == SHADER_TYPE::Pixel),
          takesIndices_(stage == SHADER_TYPE::Pixel || stage == SHADER_TYPE::Compute)
    {
    }

    ErrorCode Run(CShaderILFunction& function)
    {
        CShaderInstructionList* old = function.GetInstructions();
        if (!old)
            return ErrorCode::OutOfMemory;
        if (!MayPart(*old))
            return ErrorCode::Success;
        lowered_ = CShaderInstructionList::Create(program_.version);
        ErrorCode status = SuccessIf(static_cast<bool>(lowered_), ErrorCode::OutOfMemory);
        for (uint32_t i = 0; i < old->GetInstructionCount() && Ok(status); ++i) {
            CShaderInstruction* instruction = old->GetInstruction(i);
            if (!instruction)
                return ErrorCode::Failure;
            lowered_->SetCurrentILInstructionIndex(instruction->GetILInstructionIndex());
            status = ReadChosenBuffers(*instruction);
            if (Ok(status))
                status = ReadElements(*instruction);
            if (Ok(status))
                status = Append(*instruction);
        }
        if (Ok(status))
            function.SetInstructions(std::move(lowered_));
        return status;
    }

private:
    struct Range
    {
        uint32_t first = 0;
        uint32_t last = 0;
    };

    bool MayPart(const CShaderInstructionList& program) const
    {
        for (uint32_t i = 0; i < program.GetInstructionCount(); ++i)
            if (const CShaderInstruction* instruction = program.GetInstruction(i);
                instruction && CountPartingOperands(*instruction) != 0)
                return true;
        return false;
    }

    static bool IsIndexed(const SShaderDestinationRegisterToken& token)
    {
        return token.kind == ILRegister::UAV && token.hasIndirect;
    }
    // Messages name it by an index that all lanes have in common. The states of a sampler lie in memory,
    // where each kernel finds them.
    bool MayKeepIndex(const SShaderSourceRegisterToken& token) const
    {
        return token.kind == ILRegister::Sampler || (takesIndices_ && token.kind == ILRegister::Resource);
    }
    // By branches, or by rounds of a loop.
    bool LanesPart(const SShaderSourceRegisterToken& token) const
    {
        return token.hasAccess && IsBound(token.kind) && (token.nonUniformIndex || !MayKeepIndex(token));
    }
    bool IsIndexed(const SShaderSourceRegisterToken& token) const
    {
        return LanesPart(token) && !(MayKeepIndex(token) && HasManyChoices(token));
    }
    bool HasManyChoices(const SShaderSourceRegisterToken& token) const
    {
        Range range;
        return Ok(FindRange(token.kind, token.number, range)) && range.last - range.first >= kFewChoices;
    }

    uint32_t CountPartingOperands(const CShaderInstruction& il) const
    {
        uint32_t count = 0;
        for (uint32_t i = 0; i < GetOpcodeNumDestinations(il.GetHeader()); ++i)
            count += IsIndexed(il.GetDestinationRegister(i));
        for (uint32_t i = 0; i < GetOpcodeNumSources(il.GetHeader()); ++i)
            count += LanesPart(il.GetSourceRegister(i));
        return count;
    }

    std::optional<IndexedOperand> FindIndexedOperand(const CShaderInstruction& il) const
    {
        for (uint32_t i = 0; i < GetOpcodeNumDestinations(il.GetHeader()); ++i) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(i);
            if (IsIndexed(token))
                return IndexedOperand{true,
                                      i,
                                      token.kind,
                                      token.number,
                                      il.GetDestinationIndirectRegister(i),
                                      il.GetDestinationIndirectRegisterOffset(i),
                                      token.hasIndirectOffset ? il.GetDestinationIndirectOffset(i) : 0};
        }
        for (uint32_t i = 0; i < GetOpcodeNumSources(il.GetHeader()); ++i) {
            const SShaderSourceRegisterToken& token = il.GetSourceRegister(i);
            if (IsIndexed(token))
                return IndexedOperand{false,
                                      i,
                                      token.kind,
                                      token.number,
                                      il.GetSourceAccessRegister(i),
                                      il.GetSourceAccessRegisterOffset(i),
                                      token.hasAccessOffset ? il.GetSourceAccessOffset(i) : 0};
        }
        return {};
    }

    // The values of constant buffers go to temporaries where an instruction chooses something else, too:
    // otherwise it would stand there once for each combination. What begins a branch, or ends a loop, can
    // only stand there once. So can what compares the pixel's value with those of its neighbours, which may
    // have chosen others.
    ErrorCode ReadChosenBuffers(CShaderInstruction& instruction)
    {
        const uint32_t sources = GetOpcodeNumSources(instruction.GetHeader());
        const uint32_t most =
            NestingOf(instruction.GetHeader().opcode).All() == 0 && !ReadsNeighbours(instruction);
        ErrorCode status = ErrorCode::Success;
        for (uint32_t i = 0; i < sources && Ok(status) && CountPartingOperands(instruction) > most; ++i) {
            SShaderSourceRegisterToken& token = instruction.GetSourceRegister(i);
            if (token.kind != ILRegister::ConstantBuffer || !token.hasAccess ||
                (token.precision != ILPrecision::Full && most != 0))
                continue;
            status = ReadBefore(instruction, i);
        }
        return status;
    }

    bool ReadsNeighbours(const CShaderInstruction& il) const
    {
        return hasNeighbours_ && CPixelShader::ReadsNeighbours(il.GetHeader().opcode);
    }

    // Elements are loaded for the pixels of a branch or round only, which needs those of all neighbours.
    ErrorCode ReadElements(CShaderInstruction& instruction)
    {
        ErrorCode status = ErrorCode::Success;
        if (!ReadsNeighbours(instruction) || CountPartingOperands(instruction) == 0)
            return status;
        for (uint32_t i = 0; i < GetOpcodeNumSources(instruction.GetHeader()) && Ok(status); ++i) {
            const SShaderSourceRegisterToken& token = instruction.GetSourceRegister(i);
            const bool isValue = !IsBound(token.kind) || token.kind == ILRegister::ConstantBuffer;
            if (isValue && (token.hasIndirect || token.hasIndirectOffset))
                status = ReadBefore(instruction, i);
        }
        return status;
    }

    // The source goes to a temporary of its own.
    ErrorCode ReadBefore(CShaderInstruction& instruction, uint32_t source)
    {
        SShaderSourceRegisterToken& token = instruction.GetSourceRegister(source);
        if (token.kind == ILRegister::ConstantBuffer) // which has 32 bits of everything
            token.precision = ILPrecision::Full;
        const uint32_t value = DeclareNewTemporary(program_);
        CShaderInstruction read;
        read.SetHeader(ILOpcode::Move);
        SShaderDestinationRegisterToken into(ILRegister::Temporary, value);
        into.precision = token.precision;
        read.SetDestinationRegister(0, into);
        read.CopySource(instruction, source, 0);
        SShaderSourceRegisterToken& whole = read.GetSourceRegister(0);
        whole.swizzle = SShaderSwizzle::XYZW;
        whole.negate = whole.absolute = false;

        const ILPrecision precision = token.precision;
        token = InPlaceOf(token, value);
        token.precision = precision;
        return Append(read);
    }

    // An instruction may choose several operands; each choice stands in all branches of the one before.
    ErrorCode Append(CShaderInstruction& instruction)
    {
        const std::optional<IndexedOperand> operand = FindIndexedOperand(instruction);
        if (!operand) {
            program_.use.hasFlowControl |= CountPartingOperands(instruction) != 0;
            return lowered_->AddInstruction(instruction);
        }

        CShaderInstruction direct;
        Range range;
        ErrorCode status = direct.CopyInstruction(instruction);
        Merge(status, FindRange(operand->kind, operand->number, range));
        if (!Ok(status))
            return status;
        const uint32_t more = range.last - range.first;
        if (more > kMostResourceChoices - choices_)
            return ErrorCode::Failure;
        choices_ += more;
        if (operand->isDestination) {
            SShaderDestinationRegisterToken& token = direct.GetDestinationRegister(operand->place);
            token.hasIndirect = token.nonUniformIndex = false;
            token.hasIndirectOffset = true;
        } else {
            SShaderSourceRegisterToken& token = direct.GetSourceRegister(operand->place);
            token.hasAccess = false; // and keeps its mark: samples must know that lanes have parted for it
            token.hasAccessOffset = true;
        }
        return Choose(direct, *operand, range);
    }

    ErrorCode Choose(CShaderInstruction& direct, const IndexedOperand& operand, Range range)
    {
        if (range.first == range.last) {
            if (operand.isDestination)
                direct.SetDestinationIndirectOffset(operand.place, range.first);
            else
                direct.SetSourceAccessOffset(operand.place, range.first);
            return Append(direct);
        }
        const uint32_t middle = range.first + (range.last - range.first) / 2;
        program_.use.hasFlowControl = true;
        ErrorCode status =
            AppendIf(operand, middle == range.first ? ILComparison::Equal : ILComparison::LessEqual,
                     middle - operand.offset);
        if (Ok(status))
            status = Choose(direct, operand, {range.first, middle});
        if (Ok(status))
            status = AppendPlain(ILOpcode::Else);
        if (Ok(status))
            status = Choose(direct, operand, {middle + 1, range.last});
        return Ok(status) ? AppendPlain(ILOpcode::EndIf) : status;
    }

    // The comparison has a sign: an offset may lead from below 0 into the range.
    ErrorCode AppendIf(const IndexedOperand& operand, ILComparison comparison, uint32_t bound)
    {
        CShaderInstruction il;
        SShaderOpcodeToken header = ILOpcode::IfCompareInt;
        header.comparison = comparison;
        il.SetHeader(header);
        il.SetSourceRegister(0, operand.index);
        il.SetSourceIndirectOffset(0, operand.indexOffset);
        il.SetSourceRegister(1, MakeImmediateSourceOperand(bound).token);
        for (uint32_t i = 0; i < kChannelCount; ++i)
            il.SetSourceImmediateValue(1, i, &bound);
        return lowered_->AddInstruction(il);
    }
    ErrorCode AppendPlain(ILOpcode opcode)
    {
        CShaderInstruction il;
        il.SetHeader(opcode);
        return lowered_->AddInstruction(il);
    }

    // What the index may reach, by the program's declaration and by the client's layout.
    ErrorCode FindRange(ILRegister kind, uint32_t number, Range& range) const
    {
        const CShaderResourceBaseDecl* declaration = program_.FindBoundDeclaration(kind);
        const bool isImmediateBuffer =
            kind == ILRegister::ConstantBuffer && number == bindings_.Layout().immediateConstantSlot;
        if (isImmediateBuffer || !declaration->IsDeclared(number))
            return ErrorCode::Failure;
        range.first = range.last = declaration->GetLBound(number);
        if (!bindings_.input)
            return ErrorCode::Success;
        const SRegisterBinding first = {kind, range.first, declaration->GetSpace(number)};
        const ErrorCode status = FindRangeEnd(*bindings_.input, first, range.last);
        range.last = std::min(range.last, declaration->GetUBound(number));
        return status;
    }

    SShaderILState& program_;
    const SShaderInputDescriptor& bindings_;
    const bool hasNeighbours_;
    const bool takesIndices_;
    RefPtr<CShaderInstructionList> lowered_; // the function's new program
    uint32_t choices_ = 0;                   // instructions that the program got for them
};

} // namespace

ErrorCode LowerResourceIndices(SShaderILState& program, const SShaderInputDescriptor& bindings,
                               SHADER_TYPE stage)
{
    ResourceIndexLowering lowering(program, bindings, stage);
    ErrorCode status = ErrorCode::Success;
    for (const RefPtr<CShaderILFunctionList>& list : program.functions)
        for (uint32_t i = 0; list && i < list->Size() && Ok(status); ++i)
            status = lowering.Run(*list->GetFunction(i));
    return status;
}

} // namespace OXA
