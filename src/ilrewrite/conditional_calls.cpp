// Calls under a condition become calls in a block, so that all that follows knows one kind of call.
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

// Replaces each conditional call by an If with the same test and operand, a plain Call to the same
// label, and an EndIf. A first walk through a function looks whether it has such calls at all, and
// the rewrite then moves the other instructions over as they are.
void Lower(const CShaderInstruction& il, CILEmitter& emit)
{
    emit.InPlaceOf(il);
    emit.Op(Testing(ILOpcode::If, il.GetHeader().test)).SrcOf(il, 0);
    {
        const CILStep call = emit.Op(ILOpcode::Call);
        if (call.Get())
            call.Get()->SetLabel(il.GetLabel());
    }
    emit.Op(ILOpcode::EndIf);
}

} // namespace

ErrorCode LowerConditionalCalls(SShaderILState& program)
{
    return ForEachFunction(program, [&program](CShaderILFunction& function) {
        bool isNeeded = false;
        const ErrorCode status = ForEachInstruction(function, [&](const CShaderInstruction& il) {
            isNeeded |= il.GetHeader().opcode == ILOpcode::CallConditional;
            return ErrorCode::Success;
        });
        // A function without conditional calls keeps its instruction list, and an error of the
        // walk ends here too.
        if (!Ok(status) || !isNeeded)
            return status;
        return RewriteFunction(program, function, [](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                const CShaderInstruction& il = *old.GetInstruction(i);
                if (il.GetHeader().opcode == ILOpcode::CallConditional)
                    Lower(il, emit);
                else
                    emit.Move(old, i);
            }
        });
    });
}

} // namespace OXA
