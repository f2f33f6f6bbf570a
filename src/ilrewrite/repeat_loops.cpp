// Repeat loops with a continue ask their condition at the beginning of the next round. At the end, where it
// stands, the channels that continue would pass it by.
#include "ilrewrite/loops.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>

namespace OXA {
namespace {

bool IsRewritten(const ILLoop& loop) { return loop.hasContinue && loop.closing == ILOpcode::EndRepeatLoop; }

class RepeatLoopRewriter
{
public:
    RepeatLoopRewriter(SShaderILState& program, CShaderILFunction& function)
        : program_(program), function_(function)
    {
    }

    ErrorCode Run()
    {
        const ErrorCode status = FindLoops(function_, loops_);
        if (!Ok(status) || std::ranges::none_of(loops_, IsRewritten))
            return status;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        Array<uint32_t> open;
        uint32_t next = 0;
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            const int32_t change = NestingOf(il.GetHeader().opcode).Loops();
            if (change > 0) {
                emit.Check(open.PushBack(next));
                if (const ILLoop& loop = loops_[next++]; IsRewritten(loop)) {
                    Begin(il, *old.GetInstruction(loop.end), emit);
                    continue;
                }
            } else if (change < 0 && !open.Empty() && IsRewritten(loops_[open.PopBack()])) {
                emit.InPlaceOf(il);
                emit.Op(ILOpcode::EndLoop);
                continue;
            }
            emit.Move(old, i);
        }
    }

    void Begin(const CShaderInstruction& begin, const CShaderInstruction& end, CILEmitter& emit)
    {
        const uint32_t hasBegun = DeclareNewTemporary(program_);
        const SShaderDestinationRegisterToken flag(ILRegister::Temporary, hasBegun, SShaderWriteMask::X);
        const SShaderSourceRegisterToken value(ILRegister::Temporary, hasBegun, SShaderSwizzle::XXXX);
        emit.InPlaceOf(begin);
        // All components, for what the others held would go around all loops outside.
        emit.Op(ILOpcode::MoveInt).Dst({ILRegister::Temporary, hasBegun}).Src(ILImmediate(0));
        emit.Op(ILOpcode::Loop);
        emit.Op(Testing(ILOpcode::If, ILTest::NonZero)).Src(value);
        emit.Op(Testing(ILOpcode::BreakConditional, end.GetHeader().test)).SrcOf(end, 0);
        emit.Op(ILOpcode::EndIf);
        emit.Op(ILOpcode::MoveInt).Dst(flag).Src(ILImmediate(1));
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    Array<ILLoop> loops_;
};

} // namespace

ErrorCode ConvertRepeatLoops(SShaderILState& program)
{
    return ForEachFunction(program, [&program](CShaderILFunction& function) {
        return RepeatLoopRewriter(program, function).Run();
    });
}

} // namespace OXA
