// Repeat loops with a continue ask their condition at the beginning of the next round. At the end, where it
// stands, the channels that continue would pass it by.
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

class RepeatLoopRewriter
{
public:
    RepeatLoopRewriter(SShaderILState& program, CShaderILFunction& function)
        : program_(program), function_(function)
    {
    }

    ErrorCode Run()
    {
        if (const ErrorCode status = FindLoops(); !Ok(status) || !isNeeded_)
            return status;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    struct Loop
    {
        uint32_t begin = 0;
        uint32_t end = 0;
        bool isRewritten = false;
    };

    // In the order of their begins.
    ErrorCode FindLoops()
    {
        Array<uint32_t> open;
        uint32_t at = 0;
        return ForEachInstruction(function_, [&](const CShaderInstruction& il) {
            const ILOpcode opcode = il.GetHeader().opcode;
            const int32_t change = NestingOf(opcode).Loops();
            ErrorCode status = ErrorCode::Success;
            if (change > 0) {
                status = open.PushBack(loops_.Size());
                Merge(status, loops_.PushBack({at}));
            } else if (change < 0 && !open.Empty()) {
                Loop& loop = loops_[open.PopBack()];
                loop.end = at;
                loop.isRewritten &= opcode == ILOpcode::EndRepeatLoop;
                isNeeded_ |= loop.isRewritten;
            } else if (IsContinue(opcode) && !open.Empty()) {
                loops_[open[open.Size() - 1]].isRewritten = true;
            }
            ++at;
            return status;
        });
    }

    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        Array<uint32_t> open;
        uint32_t next = 0;
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            const int32_t change = NestingOf(il.GetHeader().opcode).Loops();
            if (change > 0) {
                emit.Check(open.PushBack(next));
                if (loops_[next++].isRewritten) {
                    Begin(il, *old.GetInstruction(loops_[next - 1].end), emit);
                    continue;
                }
            } else if (change < 0 && !open.Empty() && loops_[open.PopBack()].isRewritten) {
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
        emit.Op(ILOpcode::MoveInt).Dst(flag).Src(ILImmediate(0));
        emit.Op(ILOpcode::Loop);
        emit.Op(Testing(ILOpcode::If, ILTest::NonZero)).Src(value);
        emit.Op(Testing(ILOpcode::BreakConditional, end.GetHeader().test)).SrcOf(end, 0);
        emit.Op(ILOpcode::EndIf);
        emit.Op(ILOpcode::MoveInt).Dst(flag).Src(ILImmediate(1));
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    Array<Loop> loops_;
    bool isNeeded_ = false;
};

} // namespace

ErrorCode ConvertRepeatLoops(SShaderILState& program)
{
    return ForEachFunction(program, [&program](CShaderILFunction& function) {
        return RepeatLoopRewriter(program, function).Run();
    });
}

} // namespace OXA
