#include "ilrewrite/pixel_loops.h"

#include "il/nesting.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/loop_analysis.h"
#include "shader/pixel_shader.h"

namespace OXA {
namespace {

// Memory doesn't answer pixels without an effect, and what they store doesn't arrive. A loop that waits for
// either would keep them. What nobody writes is the same for all.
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

// What the functions do that others call.
struct SCalled
{
    bool askMemory = false;
    CDynamicBitSet written; // components of temporaries

    ErrorCode Note(const CShaderInstruction& il, const CPixelShader& shader)
    {
        ErrorCode status = ErrorCode::Success;
        askMemory |= AsksMemory(il, shader);
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
            for (uint32_t c = 0; c < kChannelCount && token.kind == ILRegister::Temporary; ++c)
                if (token.Writes(c))
                    Merge(status, written.Set(kChannelCount * token.number + c));
        }
        return status;
    }
};

class LoopFinder
{
public:
    LoopFinder(const CPixelShader& shader, CShaderILFunction& function, bool losesPixels,
               const SCalled& called, Array<SLoopToLeave>& found)
        : shader_(shader), use_(shader.properties->use), function_(function), called_(called),
          losesPixels_(losesPixels), found_(found)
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
        bool asksMemory = false;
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
        else if (!open_.Empty())
            open_.Back().asksMemory |= IsCall(opcode) ? called_.askMemory : AsksMemory(il, shader_);
    }

    void Close(const Loop& loop)
    {
        Merge(status_, loops_.PushBack(loop));
        if (!open_.Empty()) {
            open_.Back().asksMemory |= loop.asksMemory;
            return;
        }
        // What the outermost loop discards behind the others is gone in their next round.
        for (; settled_ < loops_.Size(); ++settled_)
            loops_[settled_].losesPixels = losesPixels_;
    }

    bool MayKeep(const Loop& loop) const
    {
        return !loop.begin->GetIsSinglePassLoop() &&
               (loop.losesPixels || (loop.asksMemory && use_.needsDerivatives));
    }

    // Those that count to a limit end for all pixels.
    ErrorCode AddUncounted()
    {
        const CShaderDecl& temporaries = *shader_.program->temporaries;
        Array<CILLoopAnalysis> records;
        Merge(status_, AnalyzeLoops(*function_.GetInstructions(),
                                    temporaries.GetCount() ? temporaries.GetMaxNumber() + 1 : 0, records,
                                    &called_.written));
        if (!Ok(status_))
            return status_; // a record may lack its counter
        for (const Loop& loop : loops_)
            if (MayKeep(loop) && (loop.record >= records.Size() || !records[loop.record].EndsByCounter()))
                Merge(status_, found_.PushBack({loop.begin, loop.asksMemory}));
        return status_;
    }

    const CPixelShader& shader_;
    const SPixelUse& use_;
    CShaderILFunction& function_;
    const SCalled& called_;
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
    SCalled called;
    ErrorCode status = ForEachFunction(program, [&](CShaderILFunction& function) {
        return &function == main ? ErrorCode::Success
                                 : ForEachInstruction(function, [&](const CShaderInstruction& il) {
                                       return called.Note(il, shader);
                                   });
    });
    if (Ok(status))
        status = ForEachFunction(program, [&](CShaderILFunction& function) {
            const bool hasLost = losesPixels || (&function != main && hasOthers);
            return LoopFinder(shader, function, hasLost, called, loops).Run();
        });
    std::ranges::sort(loops, {}, &SLoopToLeave::begin);
    return status;
}

} // namespace OXA
