// Cuts long loops into sections, each a loop that runs once: some generations only leave loops whose end is
// near. A channel that leaves a section early skips the rest:
//
//     Loop                   Loop
//         a                      isLeft = 1; RepeatLoop; a; isLeft = 0; EndRepeatLoop
//         b                      If !isLeft; isLeft = 1; RepeatLoop; b; isLeft = 0; EndRepeatLoop; EndIf
//     EndLoop                    Break if isLeft
//                            EndLoop
#include "ilrewrite/loops.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>

namespace OXA {
namespace {

class LoopDivider
{
public:
    LoopDivider(SShaderILState& program, CShaderILFunction& function, uint32_t length)
        : program_(program), function_(function), length_(length)
    {
    }

    ErrorCode Run(bool& changed)
    {
        const ErrorCode status = FindLoops(function_, loops_);
        if (!Ok(status) ||
            std::ranges::none_of(loops_, [this](const ILLoop& loop) { return IsDivided(loop); }))
            return status;
        changed = true;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    struct OpenLoop
    {
        bool isDivided = false;
        uint32_t begin = 0;
        uint32_t isLeft = 0;   // a temporary
        uint32_t section = 0;  // where it begins
        uint32_t branches = 0; // that are open in it
    };

    // A continue would only leave its section.
    bool IsDivided(const ILLoop& loop) const
    {
        return !loop.hasContinue && loop.end > loop.begin + 2 * length_;
    }

    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        Array<OpenLoop> open;
        uint32_t next = 0;
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            const ILNesting nesting = NestingOf(il.GetHeader().opcode);
            emit.InPlaceOf(il);
            if (nesting.Loops() < 0 && !open.Empty())
                if (const OpenLoop loop = open.PopBack(); loop.isDivided) {
                    EndSection(loop, emit);
                    emit.Op(Testing(ILOpcode::BreakConditional, ILTest::NonZero)).Src(IsLeft(loop));
                }
            emit.Copy(il); // a shader that compiled once keeps its program if this fails
            if (nesting.Loops() > 0) {
                OpenLoop loop = {.isDivided = IsDivided(loops_[next++]), .begin = i};
                if (loop.isDivided) {
                    loop.isLeft = DeclareNewTemporary(program_);
                    BeginSection(loop, i, emit);
                }
                emit.Check(open.PushBack(loop));
            } else if (!open.Empty()) {
                OpenLoop& loop = open.Back();
                loop.branches += nesting.Branches();
                if (loop.isDivided && loop.branches == 0 && i - loop.section >= length_) {
                    EndSection(loop, emit);
                    BeginSection(loop, i, emit);
                }
            }
        }
    }

    SShaderSourceRegisterToken IsLeft(const OpenLoop& loop) const
    {
        return {ILRegister::Temporary, loop.isLeft, SShaderSwizzle::XXXX};
    }
    void SetLeft(const OpenLoop& loop, uint32_t value, CILEmitter& emit) const
    {
        emit.Op(ILOpcode::MoveInt)
            .Dst({ILRegister::Temporary, loop.isLeft, SShaderWriteMask::X})
            .Src(ILImmediate(value));
    }

    void BeginSection(OpenLoop& loop, uint32_t at, CILEmitter& emit)
    {
        loop.section = at;
        if (at != loop.begin)
            emit.Op(Testing(ILOpcode::If, ILTest::Zero)).Src(IsLeft(loop));
        SetLeft(loop, 1, emit);
        if (CShaderInstruction* section = emit.Op(ILOpcode::RepeatLoop).Get())
            section->SetIsSinglePassLoop(true);
    }
    void EndSection(const OpenLoop& loop, CILEmitter& emit)
    {
        SetLeft(loop, 0, emit);
        emit.Op(Testing(ILOpcode::EndRepeatLoop, ILTest::Zero)).Src(ILImmediate(0));
        if (loop.section != loop.begin)
            emit.Op(ILOpcode::EndIf);
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    const uint32_t length_; // of a section
    Array<ILLoop> loops_;
};

} // namespace

ErrorCode DivideLongLoops(SShaderILState& program, uint32_t section, bool& changed)
{
    changed = false;
    if (program.hasDividedLoops)
        return ErrorCode::Success;
    const ErrorCode status = ForEachFunction(program, [&](CShaderILFunction& function) {
        return LoopDivider(program, function, section).Run(changed);
    });
    program.hasDividedLoops = Ok(status);
    return status;
}

} // namespace OXA
