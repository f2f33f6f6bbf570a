// Stages read indices from few registers. Others go to temporaries, as those that lie in a constant buffer:
//
//     Move r1 = x0[cb0[2].x]      MoveInt r7.x = cb0[2].x
//                                 Move r1 = x0[r7.x]
#include "il/instruction_fields.h"
#include "ilrewrite/loops.h"
#include "ilrewrite/rewrites.h"

#include <utility>

namespace OXA {
namespace {

// True for an index that has to go through a temporary first. Kinds that aren't listed are loaded,
// so a new kind is covered without a change here.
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
        // Has to come before the rewriting, since the ends in loops_ are places in the old list of
        // instructions.
        const ErrorCode status = FindLoops(function_, loops_);
        if (!Ok(status))
            return status;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        // Loops are taken from loops_ in the order in which they open.
        uint32_t next = 0;
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            CShaderInstruction& il = *old.GetInstruction(i);
            const bool opensLoop = NestingOf(il.GetHeader().opcode).Loops() > 0;
            emit.InFrontOf(il);
            LoadIndices(il, emit);
            emit.Move(old, i);
            // Channels that continue come to the loop's condition, but pass by what stands in front of it.
            if (opensLoop)
                LoadIndices(*old.GetInstruction(loops_[next++].end), emit);
        }
    }

    void LoadIndices(CShaderInstruction& il, CILEmitter& emit)
    {
        // A loop's end comes here twice, first right behind the loop's begin and then in its own
        // turn. By then its indices are temporaries, so nothing is loaded again.
        if (!HasIndexToLoad(il))
            return;
        // The row goes into the load and leaves 0 behind: for x0[cb0[2].x], the move reads row 2,
        // and the index that remains is r7.x alone.
        ForEachIndex(il, [&](SShaderSourceRegisterToken& index, int32_t& element) {
            if (IsLoaded(index))
                index = Load(index, std::exchange(element, 0), emit);
        });
        // The tokens have changed, so the instruction is compiled again; a failure goes to emit.
        emit.Check(il.Compile(program_.version));
    }

    SShaderSourceRegisterToken Load(SShaderSourceRegisterToken from, int32_t row, CILEmitter& emit)
    {
        const uint32_t index = DeclareNewTemporary(program_);
        CILStep read = emit.Op(ILOpcode::MoveInt);
        const bool isInBuffer = from.kind == ILRegister::ConstantBuffer;
        from.hasAccessOffset = isInBuffer && program_.version == SHADER_VERSION_TYPE::V5; // which has ranges
        read.Dst({ILRegister::Temporary, index, SShaderWriteMask::X}).SrcIndex(from, row);
        // For a constant buffer, from.number picks the entry in constantBuffers whose lower bound
        // becomes the access offset of the move's only source.
        if (read.Get() && isInBuffer)
            read.Get()->SetSourceAccessOffset(
                0, static_cast<int32_t>(program_.constantBuffers->GetLBound(from.number)));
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
    ForEachIndex(il,
                 [&found](const SShaderSourceRegisterToken& index, int32_t) { found |= IsLoaded(index); });
    return found;
}

ErrorCode LoadIndices(SShaderILState& program)
{
    // Each function gets a loader of its own, since loops_ holds places within one function.
    return ForEachFunction(
        program, [&program](CShaderILFunction& function) { return IndexLoader(program, function).Run(); });
}

} // namespace OXA
