// Loops whose rounds the program tells become so many copies of their body. One that ends in its first round
// anyway loses what makes it a loop.
//
// The instructions that count and test stay in the copies, where constants then go through them: only the
// break that ends the loop goes.
#include "ilrewrite/functions.h"
#include "ilrewrite/loop_rounds.h"
#include "ilrewrite/partial_unrolling.h"
#include "ilrewrite/rewrites.h"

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
        : program_(program), function_(function), limits_(limits), partly_(program, limits.partialFactor)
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
            loops_[i].roundsHalves = limits_.roundsHalves;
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
        else if (limits_.partialFactor >= 2 && FitsPartly(loop))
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
            growth += loop.firstExit < loop.compare ? -1 : int64_t{loop.compare} - loop.open - 1;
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

    bool FitsPartly(const CILLoopAnalysis& loop)
    {
        const std::optional<int64_t> growth = partly_.FindGrowth(*function_.GetInstructions(), loop);
        if (!growth || size_ + *growth >= limits_.function)
            return false;
        size_ += *growth;
        return true;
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
            if (change == Change::None) {
                emit.Move(old, i);
                continue;
            }
            emit.InPlaceOf(il);
            const CILLoopAnalysis& loop = loops_[next];
            if (change == Change::Flatten)
                CopyInstructions(old, loop.open + 1, loop.firstExit, emit);
            else if (change == Change::Unroll)
                WriteRounds(old, loop, emit);
            else
                partly_.Write(old, loop, emit);
            i = loop.close;
        }
    }

    static void WriteRounds(const CShaderInstructionList& old, const CILLoopAnalysis& loop, CILEmitter& emit)
    {
        const CILLoopRounds rounds(old, loop);
        const uint64_t count = *loop.ComputeTripCount();
        rounds.Begin(emit);
        if (loop.hasOtherBreak)
            if (CShaderInstruction* block = emit.Op(Op::RepeatLoop).Get())
                block->SetIsSinglePassLoop(true);
        for (uint64_t i = 0; i < count && emit; ++i)
            rounds.WriteRound(emit);
        rounds.WriteTest(emit); // that ends the last one
        if (loop.hasOtherBreak)
            emit.Op(Testing(Op::EndRepeatLoop, ILTest::Zero)).Src(ILImmediate(0));
    }

    SShaderILState& program_;
    CShaderILFunction& function_;
    const SUnrollLimits& limits_;
    const CPartialUnroller partly_;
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
