// Stages read indices from few registers. Others go to temporaries, as those that lie in a constant buffer:
//
//     Move r1 = x0[cb0[2].x]      MoveInt r7.x = cb0[2].x
//                                 Move r1 = x0[r7.x]
#include "il/instruction_fields.h"
#include "ilrewrite/loops.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

bool IsLoaded(const SShaderSourceRegisterToken& index)
{
    switch (index.kind) {
    case ILRegister::Temporary:
    case ILRegister::Input:
    case ILRegister::Constant:
    case ILRegister::PrimitiveID:
    case ILRegister::OutputControlPointID:
        return false;
    default:
        return true;
    }
}

class IndexLoader
{
public:
    IndexLoader(SShaderILState& program, CShaderILFunction& function) : program_(program), function_(function)
    {
    }

    ErrorCode Run()
    {
        const ErrorCode status = FindLoops(function_, loops_);
        if (!Ok(status))
            return status;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        uint32_t next = 0;
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            CShaderInstruction& il = *old.GetInstruction(i);
            const bool opensLoop = NestingOf(il.GetHeader().opcode).Loops() > 0;
            emit.InPlaceOf(il);
            LoadIndices(il, emit);
            emit.Move(old, i);
            // Channels that continue come to the loop's condition, but pass by what stands in front of it.
            if (opensLoop)
                LoadIndices(*old.GetInstruction(loops_[next++].end), emit);
        }
    }

    void LoadIndices(CShaderInstruction& il, CILEmitter& emit)
    {
        if (!HasIndexToLoad(il))
            return;
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            if (const SShaderSourceRegisterToken index = il.GetDestinationIndirectRegister(d);
                il.GetDestinationRegister(d).hasIndirect && IsLoaded(index)) {
                il.SetDestinationIndirectRegister(
                    d, Load(index, il.GetDestinationIndirectRegisterOffset(d), emit));
                il.SetDestinationIndirectRegisterOffset(d, 0);
            }
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s) {
            const SShaderSourceRegisterToken token = il.GetSourceRegister(s);
            if (const SShaderSourceRegisterToken index = il.GetSourceIndirectRegister(s);
                token.hasIndirect && IsLoaded(index)) {
                il.SetSourceIndirectRegister(s, Load(index, il.GetSourceIndirectRegisterOffset(s), emit));
                il.SetSourceIndirectRegisterOffset(s, 0);
            }
            if (const SShaderSourceRegisterToken index = il.GetSourceAccessRegister(s);
                token.hasAccess && IsLoaded(index)) {
                il.SetSourceAccessRegister(s, Load(index, il.GetSourceAccessRegisterOffset(s), emit));
                il.SetSourceAccessRegisterOffset(s, 0);
            }
        }
        emit.Check(il.Compile(program_.version));
    }

    SShaderSourceRegisterToken Load(SShaderSourceRegisterToken from, int32_t row, CILEmitter& emit)
    {
        const uint32_t index = DeclareNewTemporary(program_);
        CILStep read = emit.Op(ILOpcode::MoveInt);
        const bool isInBuffer = from.kind == ILRegister::ConstantBuffer;
        from.hasAccessOffset = isInBuffer && program_.version == SHADER_VERSION_TYPE::V5; // which has ranges
        read.Dst({ILRegister::Temporary, index, SShaderWriteMask::X}).Src(from);
        if (read.Get() && isInBuffer) {
            read.Get()->SetSourceIndirectOffset(0, row);
            read.Get()->SetSourceAccessOffset(
                0, static_cast<int32_t>(program_.constantBuffers->GetLBound(from.number)));
        }
        return {ILRegister::Temporary, index, SShaderSwizzle::XXXX};
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    Array<ILLoop> loops_;
};

} // namespace

bool HasIndexToLoad(const CShaderInstruction& il)
{
    bool found = false;
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
        found |= il.GetDestinationRegister(d).hasIndirect && IsLoaded(il.GetDestinationIndirectRegister(d));
    for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s) {
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
        found |= (token.hasIndirect && IsLoaded(il.GetSourceIndirectRegister(s))) ||
                 (token.hasAccess && IsLoaded(il.GetSourceAccessRegister(s)));
    }
    return found;
}

ErrorCode LoadIndices(SShaderILState& program)
{
    return ForEachFunction(
        program, [&program](CShaderILFunction& function) { return IndexLoader(program, function).Run(); });
}

} // namespace OXA
