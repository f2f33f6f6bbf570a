// Loops whose rounds the program tells become so many copies of their body. One that ends in its first round
// anyway loses what makes it a loop.
//
// The instructions that count and test stay in the copies, where constants then go through them: only the
// break that ends the loop goes.
#include "ilrewrite/functions.h"
#include "ilrewrite/loop_analysis.h"
#include "ilrewrite/rewrites.h"

#include <bit>

namespace OXA {
namespace {

using Op = ILOpcode;

enum class Change : uint8_t
{
    None,
    Unroll,
    Flatten,
    UnrollPartly, // several rounds of the old loop in one of the new
};

struct Plan
{
    Change change = Change::None;
    bool isCopied = false; // with a loop around it, which is unrolled first
    bool isDeep = false;   // within more loops than the hardware likes to see unrolled
};

class LoopUnroller
{
public:
    LoopUnroller(SShaderILState& program, CShaderILFunction& function, const SUnrollLimits& limits)
        : program_(program), function_(function), limits_(limits)
    {
    }

    ErrorCode Run(bool& changed)
    {
        CShaderInstructionList* const instructions = function_.GetInstructions();
        if (!instructions)
            return ErrorCode::OutOfMemory;
        const uint32_t temporaries =
            program_.temporaries->GetCount() ? program_.temporaries->GetMaxNumber() + 1 : 0;
        ErrorCode status = AnalyzeLoops(*instructions, temporaries, loops_);
        if (Ok(status))
            status = plans_.Resize(loops_.Size());
        if (!Ok(status))
            return status;
        size_ = instructions->GetInstructionCount();
        bool isNeeded = false;
        for (uint32_t i = 0; i < loops_.Size(); ++i) {
            Choose(loops_[i], plans_[i]);
            isNeeded |= plans_[i].change != Change::None;
        }
        if (!isNeeded)
            return status;
        changed = true;
        return RewriteFunction(program_, function_,
                               [this](CShaderInstructionList& old, CILEmitter& emit) { Rewrite(old, emit); });
    }

private:
    void Choose(const CILLoopAnalysis& loop, Plan& plan)
    {
        if (loop.parent) {
            const Plan& around = plans_[static_cast<uint32_t>(loop.parent - loops_.Data())];
            plan.isCopied = around.isCopied || around.change == Change::Unroll;
            plan.isDeep = around.isDeep || IsDeepNest(*loop.parent);
        }
        if (plan.isCopied ||
            (limits_.avoidsDeepNests && (IsDeepNest(loop) || (plan.isDeep && IsLong(*loop.parent)))))
            return;
        const std::optional<uint64_t> rounds = loop.ComputeTripCount();
        if (rounds && Fits(loop, *rounds))
            plan.change = Change::Unroll;
        else if (loop.isSinglePass)
            plan.change = Change::Flatten;
        else if (limits_.partialFactor >= 2 && CanUnrollPartly(loop))
            plan.change = Change::UnrollPartly;
    }

    static bool IsLong(const CILLoopAnalysis& loop) { return loop.innerLength >= 25; }
    static bool IsDeepNest(const CILLoopAnalysis& loop) { return loop.depthBelow >= 6 && IsLong(loop); }

    // Copies whose indices become constants are worth more.
    bool Fits(const CILLoopAnalysis& loop, uint64_t rounds)
    {
        constexpr uint64_t kMostRounds = 1u << 16;
        if (rounds > kMostRounds)
            return false;
        const auto copies = static_cast<int64_t>(rounds);
        const int64_t length = loop.close - loop.open - 1;
        int64_t growth = loop.isCounted ? (copies - 1) * (length + 1) : (copies - 1) * (length - 1) - 2;
        if (!loop.isCounted)
            growth += loop.firstExit < loop.compare ? -1 : loop.compare - loop.open - 1;
        if (loop.hasOtherBreak)
            growth += 2;
        const int64_t worth = loop.indexesByRecord ? 3 : 1;
        const int64_t most = limits_.loop;
        if (growth > 4 * copies + worth * most || growth > 3 * most ||
            size_ + growth >= worth * limits_.function)
            return false;
        size_ += growth;
        return true;
    }

    // --- Several rounds in one

    // The new loop must not run further than the old one, and leaves to that what remains.
    bool CanUnrollPartly(const CILLoopAnalysis& loop) const
    {
        const CILValueRecord& counter = loop.Counter();
        const int64_t length = loop.close - loop.open;
        return counter.isTracked && loop.hasCounterExit && counter.definitions == 1 && counter.step == 1 &&
               !loop.isCounted && !loop.isBottomTested && !loop.hasInnerLoop && !loop.hasOtherBreak &&
               counter.definition > loop.firstExit && loop.compare == loop.open + 1 &&
               (counter.type == ILData::Int || counter.type == ILData::UInt) &&
               (counter.relation == ILComparison::Less || counter.relation == ILComparison::LessEqual) &&
               IsKept(loop, counter.bound.token) && size_ + length * limits_.partialFactor < limits_.function;
    }

    static bool IsKept(const CILLoopAnalysis& loop, const SShaderSourceRegisterToken& token)
    {
        if (token.kind == ILRegister::Temporary)
            return SourceTokenHasNoModifiers(token) &&
                   !loop.written.Test(kChannelCount * token.number + token.Selector(0));
        return token.kind == ILRegister::Immediate ||
               (token.kind == ILRegister::Constant && !token.hasIndirect);
    }

    // --- The new program

    void Rewrite(CShaderInstructionList& old, CILEmitter& emit)
    {
        uint32_t next = 0;
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            while (next < loops_.Size() && loops_[next].open < i)
                ++next;
            const Change change =
                next < loops_.Size() && loops_[next].open == i ? plans_[next].change : Change::None;
            if (change == Change::None || change == Change::UnrollPartly) {
                if (change == Change::UnrollPartly)
                    WritePartly(old, loops_[next], emit);
                emit.Move(old, i);
                continue;
            }
            emit.InPlaceOf(il);
            const CILLoopAnalysis& loop = loops_[next];
            if (change == Change::Flatten)
                Copy(old, loop.open + 1, loop.firstExit, emit);
            else
                WriteRounds(old, loop, emit);
            i = loop.close;
        }
    }

    static void Copy(const CShaderInstructionList& old, uint32_t first, uint32_t end, CILEmitter& emit)
    {
        for (uint32_t i = first; emit && i < end; ++i)
            emit.Copy(*old.GetInstruction(i));
    }

    void WriteRounds(const CShaderInstructionList& old, const CILLoopAnalysis& loop, CILEmitter& emit)
    {
        const CILValueRecord& counter = loop.Counter();
        const auto rounds = static_cast<uint32_t>(*loop.ComputeTripCount());
        const SShaderDestinationRegisterToken write(ILRegister::Temporary, counter.reg,
                                                    1u << counter.component);
        const SShaderSourceRegisterToken read(ILRegister::Temporary, counter.reg,
                                              SShaderSwizzle::Replicate(counter.component));
        if (loop.isCounted)
            emit.Op(Op::MoveInt).Dst(write).Src(ILImmediate(counter.start.value));
        if (loop.hasOtherBreak)
            if (CShaderInstruction* block = emit.Op(Op::RepeatLoop).Get())
                block->SetIsSinglePassLoop(true);
        for (uint32_t round = 0; round < rounds && emit; ++round) {
            if (!loop.isCounted)
                Copy(old, loop.open + 1, loop.firstExit, emit);
            Copy(old, loop.firstExit + 1, loop.close, emit);
            if (loop.isCounted)
                emit.Op(Op::AddInt).Dst(write).Src(read).Src(ILImmediate(counter.step));
        }
        // The last one ends with the first exit.
        if (!loop.isCounted)
            Copy(old, loop.open + 1, loop.firstExit, emit);
        if (loop.hasOtherBreak)
            emit.Op(Testing(Op::EndRepeatLoop, ILTest::Zero)).Src(ILImmediate(0));
    }

    // Where bound - n is a number of the type, and has not become one of the last n:
    //
    //     t = bound - n
    //     IfCompare t <= last - n
    //         Loop; test against t; n times the body; EndLoop
    //     EndIf
    void WritePartly(const CShaderInstructionList& old, const CILLoopAnalysis& loop, CILEmitter& emit)
    {
        const CILValueRecord& counter = loop.Counter();
        const CShaderInstruction& compare = *old.GetInstruction(loop.compare);
        const uint32_t channel = std::countr_zero(uint32_t{compare.GetDestinationRegister(0).writeMask});
        const SShaderSourceRegisterToken& first = compare.GetSourceRegister(0);
        const uint32_t bound =
            first.kind == ILRegister::Temporary && counter.Is(first.number, first.Selector(channel));
        const uint32_t t = DeclareNewTemporary(program_), factor = limits_.partialFactor;
        const bool isSigned = counter.type == ILData::Int;
        emit.InPlaceOf(*old.GetInstruction(loop.open));
        emit.Op(Op::AddInt)
            .Dst({ILRegister::Temporary, t})
            .SrcOf(compare, bound)
            .Src(ILImmediate(0 - factor));
        emit.Op(Comparing(isSigned ? Op::IfCompareInt : Op::IfCompareUInt, ILComparison::LessEqual))
            .Src({ILRegister::Temporary, t, SShaderSwizzle::Replicate(channel)})
            .Src(ILImmediate((isSigned ? 0x7FFFFFFF : 0xFFFFFFFF) - factor));
        emit.Op(Op::Loop);
        emit.Copy(compare);
        if (CShaderInstruction* copy = emit.Last()) {
            copy->SetSourceRegister(bound, {ILRegister::Temporary, t});
            emit.Check(copy->Compile(program_.version));
        }
        emit.Copy(*old.GetInstruction(loop.firstExit));
        for (uint32_t i = 0; i < factor; ++i) {
            if (i != 0)
                emit.Copy(compare); // the body may read its result, and write over it
            Copy(old, loop.firstExit + 1, loop.close, emit);
        }
        emit.Op(Op::EndLoop);
        emit.Op(Op::EndIf);
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    const SUnrollLimits& limits_;
    int64_t size_ = 0; // of the function as planned
    Array<CILLoopAnalysis> loops_;
    Array<Plan> plans_;
};

} // namespace

ErrorCode UnrollLoops(SShaderILState& program, const SUnrollLimits& limits, bool& changed)
{
    changed = false;
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return LoopUnroller(program, function, limits).Run(changed);
    });
}

} // namespace OXA
