// Ifs around nothing go. One with an else only asks the opposite.
#include "il/nesting.h"
#include "ilrewrite/constants.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

// False for those that have no opposite: with a value that is no number, neither of two orders holds.
bool Invert(SShaderOpcodeToken& header)
{
    if (header.opcode == ILOpcode::If) {
        header.test = Opposite(header.test);
        return true;
    }
    const ILComparison comparison = header.comparison;
    if (header.opcode == ILOpcode::IfCompareFloat && comparison != ILComparison::Equal &&
        comparison != ILComparison::NotEqual)
        return false;
    header.comparison = Opposite(comparison);
    return true;
}

// Chooses the instructions that stay. What is dropped can leave an empty branch around it.
ErrorCode ChooseInstructions(CShaderInstructionList& program, Array<uint32_t>& kept)
{
    // Within a branch, which begins with an instruction that stays so far.
    const auto last = [&] { return NestingOf(program.GetInstruction(kept.Back())->GetHeader().opcode); };
    ErrorCode status = kept.Reserve(program.GetInstructionCount());
    for (uint32_t i = 0; Ok(status) && i < program.GetInstructionCount(); ++i) {
        const ILNesting nesting = NestingOf(program.GetInstruction(i)->GetHeader().opcode);
        if (nesting.closes == ILConstruct::If && nesting.opens == ILConstruct::None) {
            if (last().opens == ILConstruct::Else)
                kept.PopBack();
            if (last().opens == ILConstruct::If) {
                kept.PopBack();
                continue;
            }
        } else if (nesting.opens == ILConstruct::Else && last().opens == ILConstruct::If &&
                   Invert(program.GetInstruction(kept.Back())->GetHeader())) {
            continue;
        }
        status = kept.PushBack(i);
    }
    return status;
}

} // namespace

ErrorCode SimplifyEmptyBranches(SShaderILState& program)
{
    return ForEachFunction(program, [&program](CShaderILFunction& function) {
        CShaderInstructionList* instructions = function.GetInstructions();
        if (!instructions)
            return ErrorCode::OutOfMemory;
        Array<uint32_t> kept;
        if (const ErrorCode status = ChooseInstructions(*instructions, kept);
            !Ok(status) || kept.Size() == instructions->GetInstructionCount())
            return status;
        return RewriteFunction(program, function, [&kept](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i : kept)
                emit.Move(old, i);
        });
    });
}

} // namespace OXA
