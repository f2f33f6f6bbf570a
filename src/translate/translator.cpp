#include "translate/translator.h"

#include "il/functions.h"
#include "ir/flat_list.h"
#include "ir/graph/flow_graph_builder.h"
#include "ir/program/translation_context.h"

namespace OXA {

bool CILTranslator::IsMainFunction() const
{
    return !currentFunction_ || currentFunction_->Kind() == ILFunctionKind::Entry ||
           (currentFunction_->Kind() <= ILFunctionKind::Forwarder && currentFunction_->Index() == 0);
}

uint32_t CILTranslator::GetCurrentFunctionId() const
{
    return currentFunction_ ? currentFunction_->Number() : 0;
}

ErrorCode CILTranslator::TranslateFunction(CShaderILFunction& function, CIRBlock& block)
{
    currentFunction_ = &function;
    const bool isMain = IsMainFunction();
    ErrorCode status = isMain ? EmitPrologue(block) : ErrorCode::Success;
    if (Ok(status))
        status = TranslateInstructions(function, block);
    if (Ok(status) && isMain)
        status = EmitEpilogue(block);
    return Ok(status) ? CompleteInstructions(block) : status;
}

ErrorCode CILTranslator::TranslateInstructions(CShaderILFunction& function, CIRBlock& block)
{
    CShaderInstructionList* program = function.GetInstructions();
    if (!program)
        return ErrorCode::OutOfMemory;
    constexpr uint32_t kHandedOn = 32; // together, while the first cache has them
    const uint32_t count = program->GetInstructionCount();
    for (uint32_t i = 0; i < count; ++i) {
        const CShaderInstruction* il = program->GetInstruction(i);
        if (!il)
            return ErrorCode::Failure; // a rewrite took it out and put nothing in its place
        block.sourceIndex = il->GetILInstructionIndex();
        ErrorCode status = TranslateInstruction(*il, block);
        if (Ok(status) && block.builder && block.instructions.Count() >= kHandedOn)
            status = CompleteInstructions(block);
        if (!Ok(status))
            return status;
    }
    return ErrorCode::Success;
}

ErrorCode CILTranslator::CompleteInstructions(CIRBlock& block)
{
    for (CIRInstruction& instruction : block.instructions) {
        instruction.AddTiedSources();
        AssignSharedScratchRegisters(instruction, Context().sharedScratch, Context().translated);
    }
    return block.builder ? block.builder->Cut() : ErrorCode::Success;
}

} // namespace OXA
