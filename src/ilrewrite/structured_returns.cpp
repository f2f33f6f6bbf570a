// Gives every function a single return, at its end, because the stages can leave loops but not functions:
// the body becomes a loop that runs once, and a return breaks out of it.
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

bool ClosesBreakable(ILOpcode opcode)
{
    return opcode == ILOpcode::EndSwitch || NestingOf(opcode).Loops() < 0;
}

class ReturnRewriter
{
public:
    ReturnRewriter(SShaderILState& program, CShaderILFunction& function)
        : program_(program), function_(function), returns_(ReturnsOf(function.Kind()))
    {
    }

    ErrorCode Run()
    {
        if (const ErrorCode status = FindReturns(); !Ok(status) || !hasEarlyReturn_)
            return status;
        if (needsFlag_)
            flag_ = DeclareNewTemporary(program_);
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    ErrorCode FindReturns()
    {
        ILOpenConstructs nesting;
        return ForEachInstruction(function_, [&](const CShaderInstruction& instruction) {
            const ILOpcode opcode = instruction.GetHeader().opcode;
            const ErrorCode status = nesting.Enter(opcode);
            if (opcode == returns_.conditional || (opcode == returns_.plain && !nesting.Empty())) {
                hasEarlyReturn_ = true;
                needsFlag_ |= nesting.IsBreakable();
            }
            return status;
        });
    }

    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        const bool isMain = function_.Kind() == ILFunctionKind::Main;
        if (isMain)
            OpenBody(emit);
        ILOpenConstructs nesting;
        for (uint32_t i = 0; i < old.GetInstructionCount() && emit; ++i) {
            const CShaderInstruction& instruction = *old.GetInstruction(i);
            const ILOpcode opcode = instruction.GetHeader().opcode;
            emit.InPlaceOf(instruction);
            emit.Check(nesting.Enter(opcode));
            if (opcode == returns_.plain) {
                if (!nesting.Empty())
                    Return(emit);
            } else if (opcode == returns_.conditional) {
                ReturnIf(instruction, emit);
            } else {
                emit.Move(old, i);
            }
            if (i == 0 && !isMain)
                OpenBody(emit); // behind the function's label
            // A function that comes back to itself may have returned with the same register.
            if (IsCall(opcode) && function_.Calls().recursive)
                SetFlag(emit, 0);
            if (needsFlag_ && ClosesBreakable(opcode))
                emit.Op(Testing(ILOpcode::BreakConditional, ILTest::NonZero)).Src(Flag());
        }
        emit.Op(Testing(ILOpcode::EndRepeatLoop, ILTest::Zero)).Src(ILImmediate(0));
        emit.Op(returns_.plain);
    }

    void OpenBody(CILEmitter& emit)
    {
        SetFlag(emit, 0);
        if (CShaderInstruction* loop = emit.Op(ILOpcode::RepeatLoop).Get())
            loop->SetIsSinglePassLoop(true);
    }

    void Return(CILEmitter& emit)
    {
        SetFlag(emit, 1);
        emit.Op(ILOpcode::Break);
    }

    void ReturnIf(const CShaderInstruction& instruction, CILEmitter& emit)
    {
        const ILTest test = instruction.GetHeader().test;
        const SShaderSourceRegisterToken& condition = instruction.GetSourceRegister(0);
        if (needsFlag_ && condition.kind == ILRegister::Predicate) {
            const SShaderSourceRegisterToken predicate(ILRegister::Predicate, condition.number,
                                                       SShaderSwizzle::Replicate(condition.Selector(0)));
            emit.Op(ILOpcode::Move)
                .Dst({ILRegister::Temporary, flag_, SShaderWriteMask::X})
                .Src(ILImmediate(1))
                .Predicate(predicate, test == ILTest::Zero); // signs don't count in conditions
        } else if (needsFlag_) {
            emit.Op(Comparing(ILOpcode::CompareSelectInt,
                              test == ILTest::Zero ? ILComparison::Equal : ILComparison::NotEqual))
                .Dst({ILRegister::Temporary, flag_, SShaderWriteMask::X})
                .SrcOf(instruction, 0)
                .Src(ILImmediate(0))
                .Src(ILImmediate(1))
                .Src(Flag());
        }
        emit.Op(Testing(ILOpcode::BreakConditional, test)).SrcOf(instruction, 0);
    }

    // Tells the loops and switches around a return that it is on its way out.
    void SetFlag(CILEmitter& emit, uint32_t value)
    {
        if (needsFlag_)
            emit.Op(ILOpcode::Move)
                .Dst({ILRegister::Temporary, flag_, SShaderWriteMask::X})
                .Src(ILImmediate(value));
    }
    SShaderSourceRegisterToken Flag() const { return {ILRegister::Temporary, flag_, SShaderSwizzle::XXXX}; }

    SShaderILState& program_;
    CShaderILFunction& function_;
    const ReturnOpcodes returns_;
    bool hasEarlyReturn_ = false;
    bool needsFlag_ = false; // a return has to leave several constructs
    uint32_t flag_ = 0;
};

} // namespace

ErrorCode StructureReturns(SShaderILState& program)
{
    return ForEachFunction(
        program, [&](CShaderILFunction& function) { return ReturnRewriter(program, function).Run(); });
}

} // namespace OXA
