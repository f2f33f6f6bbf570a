#include "ilrewrite/pixel_loops.h"

#include "il/instruction_fields.h"
#include "il/nesting.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/loop_analysis.h"
#include "ilrewrite/value_webs.h"
#include "shader/pixel_shader.h"

#include <algorithm>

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

// Finds the loops whose rounds may follow from what memory answers. All others end by themselves, and
// neighbours that left them early would have other values than the program says.
class AnswerFollower
{
public:
    explicit AnswerFollower(const CPixelShader& shader) : shader_(shader) {}

    bool MayWait(const CShaderInstruction* begin)
    {
        if (std::exchange(isNew_, false))
            Run();
        return waitsAnywhere_ || std::ranges::binary_search(waiting_, begin);
    }
    ErrorCode Status() const { return status_; }

private:
    // Each walk may find more, for values come back to the begin of a loop.
    void Run()
    {
        constexpr uint32_t kMostWalks = 8;
        SShaderILState& program = *shader_.program;
        Merge(status_, webs_.Find(program));
        Merge(status_, answers_.Resize(webs_.Count()));
        uint32_t walks = 0;
        do {
            isNew_ = false;
            Walk(program);
        } while (isNew_ && Ok(status_) && ++walks < kMostWalks);
        waitsAnywhere_ |= std::exchange(isNew_, false);
        std::ranges::sort(waiting_);
    }

    // Constructs have numbers in the order of the program, and so has the main function. All that are called
    // share one.
    static constexpr uint32_t kCalled = 0;
    struct Construct
    {
        uint32_t number;
        bool follows; // it runs, or goes on, as answers say
        ILConstruct kind = ILConstruct::None;
        const CShaderInstruction* begin = nullptr;
        bool isLeftEarly = false; // as answers say, though there is one round only
    };

    void Walk(SShaderILState& program)
    {
        const CShaderILFunction* const main = program.GetMainFunction();
        instruction_ = 0;
        constructs_ = kCalled;
        waiting_.Clear();
        Merge(status_, ForEachFunction(program, [&](CShaderILFunction& function) {
                  const uint32_t number = &function == main ? ++constructs_ : kCalled;
                  open_.Clear();
                  Merge(status_, open_.PushBack({number, steered_.Test(number)}));
                  return Ok(status_) ? ForEachInstruction(function,
                                                          [this](const CShaderInstruction& il) {
                                                              Visit(il);
                                                              ++instruction_;
                                                              return status_;
                                                          })
                                     : status_;
              }));
    }

    void Visit(const CShaderInstruction& il)
    {
        const bool follows = open_.Back().follows || ReadsAnswer(il);
        if (IsFlowControl(il.GetHeader().opcode))
            Steer(il, follows);
        if (!follows && !AsksMemory(il, shader_))
            return;
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (il.GetDestinationRegister(d).Writes(c))
                    NoteResult(il.GetDestinationRegister(d).kind, webs_.Written(instruction_, d, c));
    }

    // Whatever an index leads to may be one, and an index may itself be one.
    bool ReadsAnswer(const CShaderInstruction& il) const
    {
        bool reads = il.GetHeader().hasPredicate && HasAnswer(ILRegister::Predicate);
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            reads |= il.GetDestinationRegister(d).hasIndirect;
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il) && !reads; ++s) {
            const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
            reads = token.hasIndirect || token.hasIndirectOffset || HasAnswer(token.kind);
            for (uint32_t c = 0; c < kChannelCount; ++c)
                reads |= answers_.Test(webs_.Read(instruction_, s, c));
        }
        return reads;
    }

    static uint64_t BitOf(ILRegister kind) { return uint64_t{1} << static_cast<uint32_t>(kind) % 64; }
    bool HasAnswer(ILRegister kind) const { return (others_ & BitOf(kind)) != 0; }
    void NoteResult(ILRegister kind, uint32_t web)
    {
        if (kind == ILRegister::Temporary)
            return Note(answers_, web);
        isNew_ |= !HasAnswer(kind);
        others_ |= BitOf(kind);
    }
    void Note(CDynamicBitSet& set, uint32_t bit)
    {
        isNew_ |= !set.Test(bit);
        Merge(status_, set.Set(bit));
    }

    void Steer(const CShaderInstruction& il, bool follows)
    {
        const ILOpcode opcode = il.GetHeader().opcode;
        const ILNesting nesting = NestingOf(opcode);
        waitsAnywhere_ |= opcode == ILOpcode::InterfaceCall; // which may write anything
        if (opcode == ILOpcode::Else)
            return;
        if (nesting.opens != ILConstruct::None) {
            const uint32_t number = ++constructs_;
            // These ask anew for each round.
            if (follows || nesting.opens == ILConstruct::WhileLoop ||
                nesting.opens == ILConstruct::CountedLoop)
                Note(steered_, number);
            Merge(status_, open_.PushBack({number, steered_.Test(number), nesting.opens, &il}));
        } else if (follows) {
            NoteSteered(opcode);
        }
        if (nesting.closes == ILConstruct::None)
            return;
        const Construct closed = open_.PopBack();
        if (IsLoop(closed.kind) && steered_.Test(closed.number))
            Merge(status_, waiting_.PushBack(closed.begin));
        if (closed.isLeftEarly)
            MeetBehind();
    }

    // What the operation ends or leaves. Who returns from the main function has no part in what follows
    // there, but leaves all loops.
    void NoteSteered(ILOpcode opcode)
    {
        const auto isLoop = [](const Construct& construct) { return IsLoop(construct.kind); };
        if (IsCall(opcode) || (IsReturn(opcode) && open_[0].number == kCalled))
            return Note(steered_, kCalled);
        if (IsReturn(opcode)) {
            const Construct* const outermost = std::ranges::find_if(open_, isLoop);
            return outermost != open_.end() ? Note(steered_, outermost->number) : void();
        }
        const bool breaks = IsBreak(opcode), jumps = breaks || IsContinue(opcode);
        uint32_t i = open_.Size() - 1;
        while (jumps && i != 0 && !isLoop(open_[i]) && !(breaks && open_[i].kind == ILConstruct::Switch))
            --i;
        if (open_[i].begin && open_[i].begin->GetIsSinglePassLoop())
            open_[i].isLeftEarly = true;
        else
            Note(steered_, open_[i].number);
    }

    // What the values are behind the construct follows from who left it early. Loops around it, and callers,
    // come back with them.
    void MeetBehind()
    {
        const bool isCalled = open_[0].number == kCalled;
        open_[0].follows = true;
        if (isCalled || open_.Size() > 1)
            Note(steered_, open_[isCalled ? 0 : 1].number);
    }

    const CPixelShader& shader_;
    CValueWebs webs_;
    CDynamicBitSet answers_; // webs with a value that follows from one
    uint64_t others_ = 0;    // kinds of registers without webs that have one
    CDynamicBitSet steered_; // constructs, by number
    Array<const CShaderInstruction*> waiting_;
    bool waitsAnywhere_ = false;
    bool isNew_ = true;
    uint32_t instruction_ = 0, constructs_ = 0;
    Array<Construct> open_;
    ErrorCode status_ = ErrorCode::Success;
};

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
               const SCalled& called, AnswerFollower& answers, Array<SLoopToLeave>& found)
        : shader_(shader), use_(shader.properties->use), function_(function), called_(called),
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
        for (const Loop& loop : loops_) {
            if (!MayKeep(loop) || (loop.record < records.Size() && records[loop.record].EndsByCounter()))
                continue;
            const bool waits = loop.asksMemory && (!use_.needsDerivatives || answers_.MayWait(loop.begin));
            if (waits || loop.losesPixels)
                Merge(status_, found_.PushBack({loop.begin, waits}));
        }
        Merge(status_, answers_.Status());
        return status_;
    }

    const CPixelShader& shader_;
    const SPixelUse& use_;
    CShaderILFunction& function_;
    const SCalled& called_;
    AnswerFollower& answers_;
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
    AnswerFollower answers(shader);
    if (Ok(status))
        status = ForEachFunction(program, [&](CShaderILFunction& function) {
            const bool hasLost = losesPixels || (&function != main && hasOthers);
            return LoopFinder(shader, function, hasLost, called, answers, loops).Run();
        });
    std::ranges::sort(loops, {}, &SLoopToLeave::begin);
    return status;
}

} // namespace OXA
