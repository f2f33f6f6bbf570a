#include "ilrewrite/pixel_loops.h"

#include "il/nesting.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/loop_analysis.h"
#include "ilrewrite/memory_answers.h"
#include "shader/pixel_shader.h"

#include <algorithm>

namespace OXA {
namespace {

struct SWholeProgram
{
    bool asksMemory = false;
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

class LoopFinder
{
public:
    LoopFinder(const CPixelShader& shader, CShaderILFunction& function, bool losesPixels,
               const SWholeProgram& whole, CMemoryAnswers& answers, Array<SLoopToLeave>& found)
        : shader_(shader), use_(shader.properties->use), function_(function), whole_(whole),
          answers_(answers), losesPixels_(losesPixels), found_(found)
    {
    }

    ErrorCode Run()
    {
        Merge(status_, ForEachInstruction(function_, [this](const CShaderInstruction& il) {
                  Visit(il);
                  return status_;
              }));
        const bool isNeeded = std::ranges::any_of(loops_, [this](const Loop& loop) { return MayKeep(loop); });
        return Ok(status_) && isNeeded ? AddUncounted() : status_;
    }

private:
    struct Loop
    {
        const CShaderInstruction* begin = nullptr;
        uint32_t record = kNoILIndex; // of AnalyzeLoops
        bool losesPixels = false;
    };

    void Visit(const CShaderInstruction& il)
    {
        const ILOpcode opcode = il.GetHeader().opcode;
        const int32_t loops = NestingOf(opcode).Loops();
        losesPixels_ |= use_.discards && (CPixelShader::UseOf(opcode).discards || IsCall(opcode));
        if (loops > 0)
            Merge(status_, open_.PushBack({&il, HasLoopRecord(opcode) ? records_++ : kNoILIndex}));
        else if (loops < 0 && !open_.Empty())
            Close(open_.PopBack());
    }

    void Close(const Loop& loop)
    {
        Merge(status_, loops_.PushBack(loop));
        if (!open_.Empty())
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

    // Those that count further may be meant to end by a break, which never comes to pixels without an effect.
    static bool EndsSoon(const CILLoopAnalysis& loop)
    {
        constexpr uint64_t kFewRounds = 1024;
        const std::optional<uint64_t> rounds = loop.ComputeTripCount();
        return rounds && *rounds <= kFewRounds;
    }

    // What the program names itself is either few rounds or too many.
    static bool IsShared(const SShaderSourceRegisterToken& limit)
    {
        return limit.kind == ILRegister::Constant || limit.kind == ILRegister::ConstantBuffer;
    }

    // Those that count to a limit that all pixels share end for all.
    ErrorCode AddUncounted()
    {
        const CShaderDecl& temporaries = *shader_.program->temporaries;
        Array<CILLoopAnalysis> records;
        Merge(status_, AnalyzeLoops(*function_.GetInstructions(),
                                    temporaries.GetCount() ? temporaries.GetMaxNumber() + 1 : 0, records,
                                    &whole_.writtenByCalled));
        if (!Ok(status_))
            return status_; // a record may lack its counter
        for (const Loop& loop : loops_) {
            const CILLoopAnalysis* const counted =
                loop.record < records.Size() && records[loop.record].EndsByCounter() ? &records[loop.record]
                                                                                     : nullptr;
            if (!MayKeep(loop) || (counted && EndsSoon(*counted)))
                continue;
            // Pixels without an answer may have any number to count to, and so may those that were discarded.
            const bool waits = whole_.asksMemory && answers_.MaySteer(*loop.begin);
            if (waits || (loop.losesPixels && !(counted && IsShared(counted->Counter().bound.token))))
                Merge(status_, found_.PushBack({loop.begin, waits}));
        }
        Merge(status_, answers_.Status());
        return status_;
    }

    const CPixelShader& shader_;
    const SPixelUse& use_;
    CShaderILFunction& function_;
    const SWholeProgram& whole_;
    CMemoryAnswers& answers_;
    bool losesPixels_; // up to where the walk has come
    Array<SLoopToLeave>& found_;
    Array<Loop> open_;
    Array<Loop> loops_;    // from the inside out
    uint32_t settled_ = 0; // of these, those that know whether they lose pixels
    uint32_t records_ = 0;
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
    CMemoryAnswers answers(shader);
    if (Ok(status))
        status = ForEachFunction(program, [&](CShaderILFunction& function) {
            const bool hasLost = losesPixels || (&function != main && hasOthers);
            return LoopFinder(shader, function, hasLost, whole, answers, loops).Run();
        });
    std::ranges::sort(loops, {}, &SLoopToLeave::begin);
    return status;
}

} // namespace OXA
