// Cuts long loops into sections, each a loop that runs once: some generations only leave loops whose end is
// near. A channel that leaves a section early skips the rest:
//
//     Loop                   Loop
//         a                      left = 0
//         b                      If !left; left = 1; RepeatLoop; a; left = 0; EndRepeatLoop; EndIf
//     EndLoop                    If !left; left = 1; RepeatLoop; b; left = 0; EndRepeatLoop; EndIf
//                                Break if left is 1
//                            EndLoop
//
// Channels that go on with the next round leave 2. Arms of long branches have sections of their own.
#include "il/opcode_table.h"
#include "ilrewrite/loops.h"
#include "ilrewrite/lost_values.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>

namespace OXA {
namespace {

enum Left : uint32_t
{
    LeftNothing = 0,
    LeftLoop = 1,
    LeftRound = 2,
};

class LoopDivider
{
public:
    LoopDivider(SShaderILState& program, CShaderILFunction& function, uint32_t length)
        : program_(program), function_(function), length_(length)
    {
    }

    ErrorCode Run(bool& changed)
    {
        ErrorCode status = FindLoops(function_, loops_);
        if (!Ok(status) ||
            std::ranges::none_of(loops_, [this](const ILLoop& loop) { return IsDivided(loop); }))
            return status;
        status = FindLongBranches();
        CShaderInstructionList* const instructions = function_.GetInstructions();
        const RefPtr<CShaderInstructionList> added = CShaderInstructionList::Create(program_.version);
        if (!Ok(status) || !instructions || !added)
            return ErrorCode::OutOfMemory;
        CILEmitter emit(*added, program_.version);
        AddSections(*instructions, emit);
        Array<const CShaderInstruction*> lost;
        if (HasSingleFunction())
            emit.Check(FindLostValues(function_, lost));
        // A shader that compiled once keeps its program if memory ends: nothing of it has changed until here.
        status = emit.Status();
        if (Ok(status))
            status = instructions->InsertInstructionsFrom(*added, places_);
        if (!Ok(status))
            return status;
        for (const Replacement& replacement : replacements_)
            replacement.instruction->SetHeader(replacement.header);
        instructions->RemoveInstructions(lost);
        changed = true;
        return ErrorCode::Success;
    }

private:
    struct OpenLoop
    {
        bool isDivided = false;
        uint32_t left = 0;     // a temporary
        uint32_t section = 0;  // where it begins
        uint32_t branches = 0; // that are open in it
    };
    struct Replacement
    {
        CShaderInstruction* instruction;
        SShaderOpcodeToken header;
    };

    // Loops within may stand elsewhere in the kernel, so that they make no way longer. In deep nests, all
    // loops would have sections otherwise, and a temporary each.
    bool IsDivided(const ILLoop& loop) const { return loop.length > 2 * length_; }

    bool HasSingleFunction() const
    {
        uint32_t functions = 0;
        for (const RefPtr<CShaderILFunctionList>& list : program_.functions)
            functions += list ? list->Size() : 0;
        return functions == 1;
    }

    ErrorCode FindLongBranches()
    {
        Array<uint32_t> open;
        uint32_t at = 0;
        const ErrorCode status = ForEachInstruction(function_, [&](const CShaderInstruction& il) {
            const int32_t change = NestingOf(il.GetHeader().opcode).Branches();
            const uint32_t place = at++;
            if (change > 0)
                return open.PushBack(place);
            if (change == 0 || open.Empty())
                return ErrorCode::Success;
            const uint32_t begin = open.PopBack();
            return place > begin + length_ ? longBranches_.PushBack(begin) : ErrorCode::Success;
        });
        std::ranges::sort(longBranches_);
        return status;
    }

    // Writes what stands between the program's instructions from now on.
    void AddSections(CShaderInstructionList& program, CILEmitter& emit)
    {
        Array<OpenLoop> open;
        uint32_t next = 0;
        for (uint32_t i = 0; emit && i < program.GetInstructionCount(); ++i) {
            CShaderInstruction& il = *program.GetInstruction(i);
            const ILNesting nesting = NestingOf(il.GetHeader().opcode);
            emit.InPlaceOf(il);
            if (nesting.Loops() < 0 && !open.Empty())
                if (const OpenLoop loop = open.PopBack(); loop.isDivided)
                    EndRound(loop, emit);
            if (nesting.Loops() == 0 && !open.Empty() && open.Back().isDivided)
                AddToSection(il, i, open.Back(), emit);
            PlaceInFrontOf(i, emit);
            if (nesting.Loops() > 0) {
                OpenLoop loop = {.isDivided = IsDivided(loops_[next++])};
                if (loop.isDivided) {
                    loop.left = DeclareNewTemporary(program_);
                    SetLeft(loop, LeftNothing, emit);
                    BeginSection(loop, i, emit);
                }
                emit.Check(open.PushBack(loop));
            }
            // A function that comes back to itself has used the same registers.
            if (IsCall(il.GetHeader().opcode) && function_.Calls().recursive)
                for (const OpenLoop& loop : open)
                    if (loop.isDivided)
                        SetLeft(loop, LeftLoop, emit);
            PlaceInFrontOf(i + 1, emit);
        }
    }

    // What was written since the last call.
    void PlaceInFrontOf(uint32_t instruction, CILEmitter& emit)
    {
        while (emit && places_.Size() < emit.Program().GetInstructionCount())
            emit.Check(places_.PushBack(instruction));
    }

    void AddToSection(CShaderInstruction& il, uint32_t at, OpenLoop& loop, CILEmitter& emit)
    {
        const ILNesting nesting = NestingOf(il.GetHeader().opcode);
        const bool opens = nesting.Branches() > 0,
                   isCut = loop.branches == 0 && (opens ? std::ranges::binary_search(longBranches_, at)
                                                        : nesting.closes != ILConstruct::None);
        if (isCut) {
            EndSection(loop, emit);
            if (opens)
                BeginIfHere(loop, emit);
            PlaceInFrontOf(at, emit);
            if (nesting.Branches() < 0)
                emit.Op(ILOpcode::EndIf);
            BeginSection(loop, at, emit);
            return PlaceInFrontOf(at + 1, emit);
        }
        if (IsContinue(il.GetHeader().opcode))
            LeaveRound(il, at, loop, emit);
        loop.branches += static_cast<uint32_t>(nesting.Branches());
        if (loop.branches == 0 && at - loop.section >= length_) {
            EndSection(loop, emit);
            BeginSection(loop, at, emit);
        }
        PlaceInFrontOf(at + 1, emit);
    }

    SShaderSourceRegisterToken LeftBy(const OpenLoop& loop) const
    {
        return {ILRegister::Temporary, loop.left, SShaderSwizzle::XXXX};
    }
    SShaderDestinationRegisterToken ToLeft(const OpenLoop& loop) const
    {
        return {ILRegister::Temporary, loop.left, SShaderWriteMask::X};
    }
    void SetLeft(const OpenLoop& loop, Left value, CILEmitter& emit) const
    {
        emit.Op(ILOpcode::MoveInt).Dst(ToLeft(loop)).Src(ILImmediate(value));
    }
    void BeginIfHere(const OpenLoop& loop, CILEmitter& emit) const
    {
        emit.Op(Testing(ILOpcode::If, ILTest::Zero)).Src(LeftBy(loop));
    }

    void BeginSection(OpenLoop& loop, uint32_t at, CILEmitter& emit) const
    {
        loop.section = at;
        BeginIfHere(loop, emit);
        SetLeft(loop, LeftLoop, emit);
        if (CShaderInstruction* section = emit.Op(ILOpcode::RepeatLoop).Get())
            section->SetIsSinglePassLoop(true);
    }
    void EndSection(const OpenLoop& loop, CILEmitter& emit) const
    {
        SetLeft(loop, LeftNothing, emit);
        emit.Op(Testing(ILOpcode::EndRepeatLoop, ILTest::Zero)).Src(ILImmediate(0));
        emit.Op(ILOpcode::EndIf);
    }
    void LeaveRound(CShaderInstruction& il, uint32_t at, const OpenLoop& loop, CILEmitter& emit)
    {
        const bool isConditional = il.GetHeader().opcode == ILOpcode::ContinueConditional;
        if (isConditional) {
            emit.Check(replacements_.PushBack({&il, Testing(ILOpcode::If, il.GetHeader().test)}));
            SetLeft(loop, LeftRound, emit);
            emit.Op(ILOpcode::Break);
            emit.Op(ILOpcode::EndIf);
        } else {
            SetLeft(loop, LeftRound, emit);
            PlaceInFrontOf(at, emit);
            emit.Check(replacements_.PushBack({&il, ILOpcode::Break}));
        }
    }
    void EndRound(const OpenLoop& loop, CILEmitter& emit) const
    {
        EndSection(loop, emit);
        emit.Op(ILOpcode::And).Dst(ToLeft(loop)).Src(LeftBy(loop)).Src(ILImmediate(LeftLoop));
        emit.Op(Testing(ILOpcode::BreakConditional, ILTest::NonZero)).Src(LeftBy(loop));
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    const uint32_t length_; // of a section
    Array<ILLoop> loops_;
    Array<uint32_t> longBranches_; // where those begin that are longer than a section
    Array<uint32_t> places_;       // for each added instruction: the one in front of which it stands
    Array<Replacement> replacements_;
};

// Whether that many branches stand between the loop's begin and its end that they alone are too much.
bool IsBeyond(const ILLoop& loop, uint32_t reach)
{
    constexpr uint32_t kLeastNative = 2; // instructions of the kernel for an exit: it has a condition
    return kLeastNative * loop.exits > reach;
}

} // namespace

ErrorCode FindLoopsBeyond(SShaderILState& program, uint32_t reach, bool& hasOne)
{
    hasOne = false;
    if (!program.use.hasFlowControl)
        return ErrorCode::Success;
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        Array<ILLoop> loops;
        if (function.Length() <= reach / 2) // which leaves packed programs as they are
            return ErrorCode::Success;
        const ErrorCode found = FindLoops(function, loops);
        hasOne |= std::ranges::any_of(loops, [&](const ILLoop& loop) { return IsBeyond(loop, reach); });
        return found;
    });
}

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
