#include "ilrewrite/resource_index_lowering.h"

#include "il/il_state.h"
#include "il/nesting.h"
#include "il/opcode_table.h"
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
        bool parts = false;
        const ErrorCode status = ForEachInstruction(function, [&](const CShaderInstruction& il) {
            parts |= CountPartingOperands(il) != 0;
            return ErrorCode::Success;
        });
        if (!Ok(status) || !parts)
            return status;
        return RewriteFunction(program_, function, [this](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                CShaderInstruction& instruction = *old.GetInstruction(i);
                emit.InPlaceOf(instruction);
                ReadChosenBuffers(instruction, emit);
                ReadElements(instruction, emit);
                Append(instruction, emit);
            }
        });
    }

private:
    struct Range
    {
        uint32_t first = 0;
        uint32_t last = 0;
    };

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
    void ReadChosenBuffers(CShaderInstruction& instruction, CILEmitter& emit)
    {
        const uint32_t sources = GetOpcodeNumSources(instruction.GetHeader());
        const uint32_t most =
            NestingOf(instruction.GetHeader().opcode).All() == 0 && !ReadsNeighbours(instruction);
        for (uint32_t i = 0; i < sources && CountPartingOperands(instruction) > most; ++i) {
            const SShaderSourceRegisterToken& token = instruction.GetSourceRegister(i);
            if (token.kind == ILRegister::ConstantBuffer && token.hasAccess &&
                (token.precision == ILPrecision::Full || most == 0))
                ReadBefore(instruction, i, emit);
        }
    }

    bool ReadsNeighbours(const CShaderInstruction& il) const
    {
        return hasNeighbours_ && CPixelShader::ReadsNeighbours(il.GetHeader().opcode);
    }

    // Elements are loaded for the pixels of a branch or round only, which needs those of all neighbours.
    void ReadElements(CShaderInstruction& instruction, CILEmitter& emit)
    {
        if (!ReadsNeighbours(instruction) || CountPartingOperands(instruction) == 0)
            return;
        for (uint32_t i = 0; i < GetOpcodeNumSources(instruction.GetHeader()); ++i) {
            const SShaderSourceRegisterToken& token = instruction.GetSourceRegister(i);
            const bool isValue = !IsBound(token.kind) || token.kind == ILRegister::ConstantBuffer;
            if (isValue && (token.hasIndirect || token.hasIndirectOffset))
                ReadBefore(instruction, i, emit);
        }
    }

    // The source goes to a temporary of its own.
    void ReadBefore(CShaderInstruction& instruction, uint32_t source, CILEmitter& emit)
    {
        SShaderSourceRegisterToken& token = instruction.GetSourceRegister(source);
        if (token.kind == ILRegister::ConstantBuffer) // which has 32 bits of everything
            token.precision = ILPrecision::Full;
        const ILPrecision precision = token.precision;
        SShaderDestinationRegisterToken into(ILRegister::Temporary, DeclareNewTemporary(program_));
        into.precision = precision;
        CShaderInstruction read;
        read.SetHeader(ILOpcode::Move);
        read.SetDestinationRegister(0, into);
        read.CopySource(instruction, source, 0);
        SShaderSourceRegisterToken& whole = read.GetSourceRegister(0);
        whole.swizzle = SShaderSwizzle::XYZW;
        whole.negate = whole.absolute = false;
        token = InPlaceOf(token, into.number);
        token.precision = precision;
        Append(read, emit);
    }

    // An instruction may choose several operands; each choice stands in all branches of the one before.
    void Append(const CShaderInstruction& instruction, CILEmitter& emit)
    {
        const std::optional<IndexedOperand> operand = FindIndexedOperand(instruction);
        if (!operand) {
            program_.use.hasFlowControl |= CountPartingOperands(instruction) != 0;
            emit.Copy(instruction);
            if (CShaderInstruction* copy = emit.Last())
                emit.Check(copy->Compile(program_.version));
            return;
        }

        CShaderInstruction direct;
        Range range;
        emit.Check(direct.CopyInstruction(instruction));
        emit.Check(FindRange(operand->kind, operand->number, range));
        const uint32_t more = range.last - range.first;
        emit.Check(AcceptIf(more <= kMostResourceChoices - choices_));
        if (!emit)
            return;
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
        Choose(direct, *operand, range, emit);
    }

    void Choose(CShaderInstruction& direct, const IndexedOperand& operand, Range range, CILEmitter& emit)
    {
        if (!emit)
            return;
        if (range.first == range.last) {
            if (operand.isDestination)
                direct.SetDestinationIndirectOffset(operand.place, range.first);
            else
                direct.SetSourceAccessOffset(operand.place, range.first);
            return Append(direct, emit);
        }
        const uint32_t middle = range.first + (range.last - range.first) / 2;
        program_.use.hasFlowControl = true;
        OpenBranch(operand, middle == range.first ? ILComparison::Equal : ILComparison::LessEqual,
                   middle - operand.offset, emit);
        Choose(direct, operand, {range.first, middle}, emit);
        emit.Op(ILOpcode::Else);
        Choose(direct, operand, {middle + 1, range.last}, emit);
        emit.Op(ILOpcode::EndIf);
    }

    // The comparison has a sign: an offset may lead from below 0 into the range.
    static void OpenBranch(const IndexedOperand& operand, ILComparison comparison, uint32_t bound,
                           CILEmitter& emit)
    {
        CILStep branch = emit.Op(Comparing(ILOpcode::IfCompareInt, comparison));
        branch.Src(operand.index).Src(ILImmediate(bound));
        if (branch.Get())
            branch.Get()->SetSourceIndirectOffset(0, operand.indexOffset);
    }

    // What the index may reach, by the program's declaration and by the client's layout.
    ErrorCode FindRange(ILRegister kind, uint32_t number, Range& range) const
    {
        const CShaderResourceBaseDecl* declaration = program_.FindBoundDeclaration(kind);
        const bool isImmediateBuffer =
            kind == ILRegister::ConstantBuffer && number == bindings_.Layout().immediateConstantSlot;
        if (isImmediateBuffer || !declaration->IsDeclared(number))
            return Refused();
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
    uint32_t choices_ = 0; // instructions that the program got for them
};

} // namespace

ErrorCode LowerResourceIndices(SShaderILState& program, const SShaderInputDescriptor& bindings,
                               SHADER_TYPE stage)
{
    ResourceIndexLowering lowering(program, bindings, stage);
    return ForEachFunction(program,
                           [&lowering](CShaderILFunction& function) { return lowering.Run(function); });
}

} // namespace OXA
