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
        const bool isNeeded = std::ranges::any_of(loops_, [this](const Loop& loop) { return MayKeep(loop); });
        return Ok(status_) && isNeeded ? AddLoopsToLeave() : status_;
    }

private:
    struct Loop
    {
        const CShaderInstruction* begin = nullptr;
        uint32_t record = kNoILIndex; // of AnalyzeLoops
        uint32_t outer = kNoILIndex;  // the loop around it
        uint32_t price = 1;           // of a round with its messages, but without inner loops
        bool losesPixels = false;
        bool isLeft = false;
        bool startsPatience = false; // an outermost one that is left, or has such loops in it
    };

    void Visit(const CShaderInstruction& il)
    {
        const ILOpcode opcode = il.GetHeader().opcode;
        const int32_t loops = NestingOf(opcode).Loops();
        losesPixels_ |= use_.discards && (CPixelShader::UseOf(opcode).discards || IsCall(opcode));
        if (loops > 0) {
            Merge(status_, loops_.PushBack({&il, HasLoopRecord(opcode) ? records_++ : kNoILIndex, open_}));
            open_ = loops_.Size() - 1;
        } else if (open_ != kNoILIndex) {
            if (whole_.asksMemory && (IsCall(opcode) || AsksMemory(il, shader_)))
                CountMessage();
            if (loops < 0)
                Close();
        }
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

    Loop& OutermostOf(Loop& loop)
    {
        Loop* outermost = &loop;
        for (uint32_t i = loop.outer; i != kNoILIndex; i = loops_[i].outer)
            if (!loops_[i].begin->GetIsSinglePassLoop())
                outermost = &loops_[i];
        return *outermost;
    }

    // Whether the rounds cost less than the patience, with those of the loops around, which all begin it
    // again.
    bool EndsSoon(const Array<CILLoopAnalysis>& records, const Loop& loop) const
    {
        uint64_t price = loop.price;
        for (const Loop* i = &loop; i; i = i->outer != kNoILIndex ? &loops_[i->outer] : nullptr) {
            if (i->begin->GetIsSinglePassLoop())
                continue;
            const std::optional<uint64_t> rounds =
                i->record < records.Size() ? records[i->record].ComputeTripCount() : std::nullopt;
            if (!rounds || *rounds > kPatience)
                return false;
            price = std::min<uint64_t>(price * std::max<uint64_t>(*rounds, 1), kPatience + 1);
        }
        return price <= kPatience && !isCalled_;
    }

    // Whether the loop counts, and ends thereby for pixels without an effect as it does for others.
    bool EndsByItself(const Array<CILLoopAnalysis>& records, const Loop& loop) const
    {
        if (loop.record >= records.Size() || !records[loop.record].EndsByCounter())
            return false;
        const CILLoopAnalysis& counted = records[loop.record];
        const ILRegister limit = counted.Counter().bound.token.kind;
        const bool isShared = limit == ILRegister::Constant || limit == ILRegister::ConstantBuffer;
        // The limit may be a large one that the program never comes to: it has a break, or memory decides.
        const bool isReached = (!counted.hasOtherBreak && !whole_.asksMemory) ||
                               shader_.compiler->client == COMPILER_CLIENT_TYPE::Direct3D9; // 255 at the most
        return (isShared && isReached) || EndsSoon(records, loop);
    }

    ErrorCode AddLoopsToLeave()
    {
        const CShaderDecl& temporaries = *shader_.program->temporaries;
        Array<CILLoopAnalysis> records;
        Merge(status_, AnalyzeLoops(*function_.GetInstructions(),
                                    temporaries.GetCount() ? temporaries.GetMaxNumber() + 1 : 0, records,
                                    &whole_.writtenByCalled));
        if (!Ok(status_))
            return status_; // a record may lack its counter
        for (Loop& loop : loops_) {
            loop.isLeft = MayKeep(loop) && !EndsByItself(records, loop);
            if (loop.isLeft && !isCalled_)
                OutermostOf(loop).startsPatience = true;
        }
        for (const Loop& loop : loops_)
            if (loop.isLeft || loop.startsPatience)
                Merge(status_,
                      found_.PushBack({loop.begin, loop.isLeft ? loop.price : 0, loop.startsPatience}));
        return status_;
    }

    const CPixelShader& shader_;
    const SPixelUse& use_;
    CShaderILFunction& function_;
    const SWholeProgram& whole_;
    bool losesPixels_; // up to where the walk has come
    Array<SLoopToLeave>& found_;
    const bool isCalled_ =
        &function_ != shader_.program->GetMainFunction() && function_.Kind() != ILFunctionKind::Entry;
    Array<Loop> loops_;
    uint32_t open_ = kNoILIndex; // the innermost one
    uint32_t settled_ = 0;       // of these, those that know whether they lose pixels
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
    if (Ok(status))
        status = ForEachFunction(program, [&](CShaderILFunction& function) {
            const bool hasLost = losesPixels || (&function != main && hasOthers);
            return LoopFinder(shader, function, hasLost, whole, loops).Run();
        });
    std::ranges::sort(loops, {}, &SLoopToLeave::begin);
    return status;
}

} // namespace OXA
