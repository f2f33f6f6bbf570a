#include "ilrewrite/pixel_loops.h"

#include "device/compiler.h"
#include "il/nesting.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/loop_analysis.h"
#include "shader/pixel_shader.h"

#include <algorithm>

namespace OXA {
namespace {

// Whether the instruction gets something from memory that the program may write. Pixels without an effect
// have no answer, and what they store doesn't arrive. What nobody writes is the same for all.
bool AsksMemory(const CShaderInstruction& il, const CPixelShader& shader)
{
    const SShaderOpcodeToken& header = il.GetHeader();
    if (!IsOrderable(header.opcode))
        return false;
    const auto isWritten = [&](const auto& token) {
        return token.kind == ILRegister::UAV && (shader.properties->use.ChangesMemory() ||
                                                 shader.program->uavs->GetAccessCoherency(token.number));
    };
    bool isAsked = false, hasAnswer = false;
    for (uint32_t i = 0; i < GetOpcodeNumDestinations(header); ++i) {
        isAsked |= isWritten(il.GetDestinationRegister(i));
        hasAnswer |= il.GetDestinationRegister(i).kind != ILRegister::UAV;
    }
    for (uint32_t i = 0; i < GetOpcodeNumSources(header); ++i)
        isAsked |= isWritten(il.GetSourceRegister(i));
    return isAsked && hasAnswer;
}

struct SWholeProgram
{
    bool asksMemory = false;
    bool leavesLoopsInCalls = false;
    CDynamicBitSet writtenByCalled; // components of temporaries, by functions that others call

    ErrorCode Note(const CShaderInstruction& il, const CPixelShader& shader, bool isCalled)
    {
        ErrorCode status = ErrorCode::Success;
        asksMemory |= AsksMemory(il, shader);
        for (uint32_t d = 0; isCalled && d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
            for (uint32_t c = 0; c < kChannelCount && token.kind == ILRegister::Temporary; ++c)
                if (token.Writes(c))
                    Merge(status, writtenByCalled.Set(kChannelCount * token.number + c));
        }
        return status;
    }
};

bool IsCalled(const SShaderILState& program, const CShaderILFunction& function)
{
    return &function != program.GetMainFunction() && function.Kind() != ILFunctionKind::Entry;
}

class LoopFinder
{
public:
    LoopFinder(const CPixelShader& shader, CShaderILFunction& function, bool losesPixels,
               const SWholeProgram& whole, Array<SLoopToLeave>& found)
        : shader_(shader), use_(shader.properties->use), function_(function), whole_(whole),
          losesPixels_(losesPixels), found_(found)
    {
    }

    ErrorCode Run()
    {
        Merge(status_, ForEachInstruction(function_, [this](const CShaderInstruction& il) {
                  Visit(il);
                  return status_;
              }));
        if (Ok(status_) && std::ranges::any_of(loops_, [this](const Loop& loop) { return MayKeep(loop); }))
            FindLeft();
        for (const Loop& loop : loops_)
            if (loop.isLeft || loop.startsPatience)
                Merge(status_, found_.PushBack({loop.begin, loop.isLeft ? loop.price : 0, loop.startsPatience,
                                                loop.reserve}));
        return status_;
    }

private:
    // Of the patience, for what loops leave to those around them.
    static constexpr uint32_t kShare = kPatience / 8, kMostShares = 6;

    struct Loop
    {
        const CShaderInstruction* begin = nullptr;
        uint32_t record = kNoILIndex; // of AnalyzeLoops
        uint32_t outer = kNoILIndex;  // the loop around it
        uint32_t price = 1;           // of a round with its messages, but without inner loops
        uint32_t reserve = 0;         // see SLoopToLeave
        bool losesPixels = false;
        bool isLeft = false;
        bool isShared = false;       // see HasSharedRounds
        bool startsPatience = false; // an outermost one that is left, or has such loops in it or its calls
    };

    void Visit(const CShaderInstruction& il)
    {
        const ILOpcode opcode = il.GetHeader().opcode;
        const int32_t loops = NestingOf(opcode).Loops();
        losesPixels_ |= use_.discards && (CPixelShader::UseOf(opcode).discards || IsCall(opcode));
        if (IsCall(opcode) && !isCalled_ && whole_.leavesLoopsInCalls)
            StartPatienceFor(il);
        if (loops > 0) {
            Merge(status_, loops_.PushBack({&il, HasLoopRecord(opcode) ? recorded_++ : kNoILIndex, open_}));
            open_ = loops_.Size() - 1;
        } else if (open_ != kNoILIndex) {
            if (whole_.asksMemory && (IsCall(opcode) || AsksMemory(il, shader_)))
                CountMessage();
            if (loops < 0)
                Close();
        }
    }

    void StartPatienceFor(const CShaderInstruction& call)
    {
        if (Loop* const outermost = OutermostOf(open_))
            outermost->startsPatience = true;
        else
            Merge(status_, found_.PushBack({&call, 0, true}));
    }

    // What runs once, such as an unrolled loop, has no rounds to pay for.
    void CountMessage()
    {
        uint32_t loop = open_;
        while (loops_[loop].begin->GetIsSinglePassLoop() && loops_[loop].outer != kNoILIndex)
            loop = loops_[loop].outer;
        loops_[loop].price = std::min(loops_[loop].price + 1, kPatience);
    }

    void Close()
    {
        open_ = loops_[open_].outer;
        if (open_ != kNoILIndex)
            return;
        // What the outermost loop discards behind the others is gone in their next round.
        for (; settled_ < loops_.Size(); ++settled_)
            loops_[settled_].losesPixels = losesPixels_;
    }

    bool MayKeep(const Loop& loop) const
    {
        return !loop.begin->GetIsSinglePassLoop() &&
               (loop.losesPixels || (whole_.asksMemory && use_.needsDerivatives));
    }

    // Around what stands in the given loop; null where nothing runs again.
    Loop* OutermostOf(uint32_t loop)
    {
        Loop* outermost = nullptr;
        for (; loop != kNoILIndex; loop = loops_[loop].outer)
            if (!loops_[loop].begin->GetIsSinglePassLoop())
                outermost = &loops_[loop];
        return outermost;
    }

    const CILLoopAnalysis* CounterOf(const Loop& loop) const
    {
        return loop.record < records_.Size() && records_[loop.record].EndsByCounter() ? &records_[loop.record]
                                                                                      : nullptr;
    }
    static bool HasSharedLimit(const CILLoopAnalysis& counted)
    {
        const ILRegister limit = counted.Counter().bound.token.kind;
        return limit == ILRegister::Immediate || limit == ILRegister::Constant ||
               limit == ILRegister::ConstantBuffer;
    }

    std::optional<uint64_t> FindMostRounds(const Loop& loop) const
    {
        constexpr uint64_t kMostOfDirect3D9 = 255;
        const CILLoopAnalysis* const counted = CounterOf(loop);
        if (!counted)
            return {};
        const std::optional<uint64_t> rounds = counted->ComputeTripCount();
        const bool isShort =
            shader_.compiler->client == COMPILER_CLIENT_TYPE::Direct3D9 && HasSharedLimit(*counted);
        return rounds || !isShort ? rounds : kMostOfDirect3D9;
    }

    // Whether the rounds cost less than the patience, taken times those of all loops around.
    bool EndsSoon(const Loop& loop) const
    {
        uint64_t price = loop.price;
        for (const Loop* i = &loop; i; i = i->outer != kNoILIndex ? &loops_[i->outer] : nullptr) {
            if (i->begin->GetIsSinglePassLoop())
                continue;
            const std::optional<uint64_t> rounds = FindMostRounds(*i);
            if (!rounds || *rounds > kPatience)
                return false;
            price = std::min<uint64_t>(price * std::max<uint64_t>(*rounds, 1), kPatience + 1);
        }
        return price <= kPatience && !isCalled_;
    }

    // Whether pixels without an effect run as many rounds as others do, also of all loops around.
    bool HasSharedRounds(const Loop& loop) const
    {
        if (isCalled_ || (loop.outer != kNoILIndex && !loops_[loop.outer].isShared))
            return false; // calls may stand in any loop
        const CILLoopAnalysis* const counted = CounterOf(loop);
        // The limit may be a large one that the program never comes to: it has a break, or memory decides. A
        // client's number, such as that of its lights, is one that it comes to.
        return loop.begin->GetIsSinglePassLoop() ||
               (counted && HasSharedLimit(*counted) && !counted->hasOtherBreak &&
                (!whole_.asksMemory || !counted->Counter().bound.IsImmediate()));
    }

    // What the loop waits for may never come, above all where it asks itself. Those around it go on with the
    // reserve, and so do those beside it that don't ask.
    uint32_t FindReserve(const Loop& loop) const
    {
        if (!whole_.asksMemory)
            return 0;
        const Loop* const outer = loop.outer != kNoILIndex ? &loops_[loop.outer] : nullptr;
        const uint32_t ofCalls = isCalled_ ? kMostShares / 2 * kShare : 0; // which may stand in any loop
        const uint32_t around = outer ? outer->reserve : ofCalls;
        const uint32_t shares = (outer && outer->isLeft) + (loop.price > 1);
        return std::min(around + shares * kShare, kMostShares * kShare);
    }

    void FindLeft()
    {
        const CShaderDecl& temporaries = *shader_.program->temporaries;
        Merge(status_, AnalyzeLoops(*function_.GetInstructions(),
                                    temporaries.GetCount() ? temporaries.GetMaxNumber() + 1 : 0, records_,
                                    &whole_.writtenByCalled));
        if (!Ok(status_))
            return; // a record may lack its counter
        for (uint32_t i = 0; i < loops_.Size(); ++i) {
            Loop& loop = loops_[i];
            loop.isShared = HasSharedRounds(loop);
            loop.isLeft = MayKeep(loop) && !loop.isShared && !EndsSoon(loop);
            loop.reserve = FindReserve(loop);
            if (loop.isLeft && !isCalled_)
                OutermostOf(i)->startsPatience = true;
        }
    }

    const CPixelShader& shader_;
    const SPixelUse& use_;
    CShaderILFunction& function_;
    const SWholeProgram& whole_;
    bool losesPixels_; // up to where the walk has come
    Array<SLoopToLeave>& found_;
    const bool isCalled_ = IsCalled(*shader_.program, function_);
    Array<Loop> loops_;
    Array<CILLoopAnalysis> records_;
    uint32_t open_ = kNoILIndex; // the innermost one
    uint32_t settled_ = 0;       // of these, those that know whether they lose pixels
    uint32_t recorded_ = 0;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace

ErrorCode FindLoopsToLeave(const CPixelShader& shader, bool losesPixels, Array<SLoopToLeave>& loops)
{
    loops.Clear();
    const SPixelUse& use = shader.properties->use;
    SShaderILState& program = *shader.program;
    const bool hasOthers = use.discards || shader.HasPhaseWithEffects();
    if (!losesPixels && !hasOthers && !use.needsDerivatives)
        return ErrorCode::Success; // no other pixels run
    const CShaderILFunction* const main = program.GetMainFunction();
    SWholeProgram whole;
    ErrorCode status = ForEachFunction(program, [&](CShaderILFunction& function) {
        return ForEachInstruction(function, [&](const CShaderInstruction& il) {
            return whole.Note(il, shader, &function != main);
        });
    });
    for (const bool areCalled : {true, false}) {
        if (Ok(status))
            status = ForEachFunction(program, [&](CShaderILFunction& function) {
                const bool hasLost = losesPixels || (&function != main && hasOthers);
                return IsCalled(program, function) == areCalled
                           ? LoopFinder(shader, function, hasLost, whole, loops).Run()
                           : ErrorCode::Success;
            });
        whole.leavesLoopsInCalls |= areCalled && !loops.Empty();
    }
    std::ranges::sort(loops, {}, &SLoopToLeave::begin);
    return status;
}

} // namespace OXA
