#include "native/far_jumps.h"

#include "native/emitter.h"
#include "native/instruction_map.h"
#include "native/jump_distance.h"

#include <algorithm>

namespace OXA {

namespace {

// Tells where instructions stand once code has moved.
class MovedPlaces
{
public:
    explicit MovedPlaces(std::span<const MovedCode> moved) : moved_(moved) {}

    uint32_t Of(uint32_t instruction) const
    {
        const MovedCode* run = RunUpTo(instruction);
        if (!run)
            return instruction;
        const uint32_t offset = instruction - run->first;
        return offset < run->count ? run->start + offset : run->jump + 1 + offset - run->count;
    }
    // Moved code is entered through the jump in its old place.
    uint32_t OfTarget(uint32_t instruction) const
    {
        const MovedCode* run = RunUpTo(instruction);
        return run && run->first == instruction ? run->jump : Of(instruction);
    }

private:
    const MovedCode* RunUpTo(uint32_t instruction) const
    {
        const auto next = std::ranges::upper_bound(moved_, instruction, {}, &MovedCode::first);
        return next == moved_.begin() ? nullptr : &*(next - 1);
    }

    std::span<const MovedCode> moved_;
};

// A run that no branch leaves and none enters but at its start.
struct StraightCode
{
    uint32_t first;
    uint32_t count;
    int32_t farJumps; // that span it
};

class FarJumps
{
public:
    explicit FarJumps(CNativeCodeEmitter& emitter) : emitter_(emitter), code_(*emitter.Code()) {}

    ErrorCode Run()
    {
        ErrorCode status = FindFarJumps();
        if (!Ok(status) || far_.Empty())
            return status;
        Merge(status, FindStraightCode());
        if (Ok(status))
            CountFarJumps();
        constexpr uint32_t kLongest = 4096, kShortest = 4;
        for (uint32_t length = kLongest; Ok(status) && length >= kShortest; length /= 4) {
            status = Choose(length);
            if (EverythingReaches())
                break;
        }
        return Ok(status) ? Move() : status;
    }

private:
    struct FarJump
    {
        DistanceForm form;
        uint32_t from;
        uint32_t to;
    };

    ErrorCode FindFarJumps();
    ErrorCode FindStraightCode();
    void CountFarJumps();
    ErrorCode Choose(uint32_t shortest);
    bool EverythingReaches() const;
    ErrorCode Move();
    ErrorCode MoveSourceMap() const;

    std::span<const MovedCode> Chosen() const { return {chosen_.Data(), chosen_.Size()}; }

    CNativeCodeEmitter& emitter_;
    CNativeCode& code_;
    Array<FarJump> far_;
    Array<StraightCode> straight_;
    Array<MovedCode> chosen_;
};

ErrorCode FarJumps::FindFarJumps()
{
    const std::span<const SNativeInstruction> code = code_.Instructions();
    ErrorCode status = SuccessIf(code.size() == code_.Count(), ErrorCode::OutOfMemory);
    for (const CNativeCode::Jump& jump : code_.Jumps()) {
        if (!Ok(status))
            break;
        const auto opcode = static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code[jump.instruction]));
        const DistanceForm form = DistanceFormOf(opcode, emitter_.GetGeneration());
        for (const uint32_t target : {jump.jump, jump.update})
            if (target != kNoLabel && !form.Reaches(jump.instruction, target, emitter_.Limits()))
                Merge(status, far_.PushBack({form, jump.instruction, target}));
    }
    return status;
}

ErrorCode FarJumps::FindStraightCode()
{
    enum : uint8_t
    {
        kPlain,
        kTarget,
        kBranch,
    };
    Array<uint8_t> kinds;
    if (!Ok(kinds.Resize(code_.Count() + 1))) // a label may stand behind the last instruction
        return ErrorCode::OutOfMemory;
    for (const CNativeCode::Jump& jump : code_.Jumps())
        for (const uint32_t target : {jump.jump, jump.update})
            if (target != kNoLabel)
                kinds[target] = kTarget;
    for (const CNativeCode::Jump& jump : code_.Jumps())
        kinds[jump.instruction] = kBranch;
    uint32_t index = 0;
    for (const SNativeInstruction& instruction : code_.Instructions()) {
        emitter_.Decoder().Decode(instruction);
        if (emitter_.Decoder().IsBranch())
            kinds[index] = kBranch;
        ++index;
    }

    ErrorCode status = ErrorCode::Success;
    bool continues = false;
    for (uint32_t i = 0; i < code_.Count(); ++i) {
        if (kinds[i] == kPlain && continues)
            ++straight_.Back().count;
        else if (kinds[i] != kBranch)
            Merge(status, straight_.PushBack({i, 1, 0}));
        continues = kinds[i] != kBranch;
        if (!Ok(status))
            return status;
    }
    return straight_.PushBack({code_.Count(), 0, 0}); // closes the list
}

void FarJumps::CountFarJumps()
{
    // Up where the span of a far jump begins, down where it ends.
    const auto firstFrom = [&](uint32_t instruction) -> StraightCode& {
        return *std::ranges::lower_bound(straight_, instruction, {}, &StraightCode::first);
    };
    for (const FarJump& jump : far_) {
        ++firstFrom(std::min(jump.from, jump.to)).farJumps;
        --firstFrom(std::max(jump.from, jump.to)).farJumps;
    }
    int32_t open = 0;
    for (StraightCode& run : straight_)
        run.farJumps = open += run.farJumps;
}

ErrorCode FarJumps::Choose(uint32_t shortest)
{
    chosen_.Clear();
    uint32_t rest = code_.Count();
    ErrorCode status = ErrorCode::Success;
    for (const StraightCode& run : straight_)
        if (run.farJumps != 0 && run.count >= shortest) {
            Merge(status, chosen_.PushBack({run.first, run.count, run.first - (code_.Count() - rest), 0}));
            rest -= run.count - 1;
        }
    for (MovedCode& run : chosen_) {
        run.start = rest;
        rest += run.count + 1;
    }
    return status;
}

bool FarJumps::EverythingReaches() const
{
    const MovedPlaces places(Chosen());
    return std::ranges::all_of(far_, [&](const FarJump& jump) {
        return jump.form.Reaches(places.Of(jump.from), places.OfTarget(jump.to), emitter_.Limits());
    });
}

ErrorCode FarJumps::Move()
{
    const ErrorCode status = emitter_.sourceMap ? MoveSourceMap() : ErrorCode::Success;
    CNativeEncoder& jump = emitter_.Encoder(AccessMode::Align1);
    jump.StartRelativeJump();
    jump.SetSourceImmediate(1, 0, ImmediateType::S32);
    return Ok(status) ? code_.MoveToEnd(Chosen(), jump.Instruction()) : status;
}

ErrorCode FarJumps::MoveSourceMap() const
{
    constexpr CInstructionMapRecorder::CodeRun kJump{CInstructionMapRecorder::kUnknown, 1};
    Array<CInstructionMapRecorder::CodeRun> runs;
    ErrorCode status = ErrorCode::Success;
    uint32_t from = 0;
    for (const MovedCode& moved : chosen_) {
        Merge(status, runs.PushBack({from, moved.first - from}));
        Merge(status, runs.PushBack(kJump));
        from = moved.first + moved.count;
    }
    Merge(status, runs.PushBack({from, code_.Count() - from}));
    for (const MovedCode& moved : chosen_) {
        Merge(status, runs.PushBack({moved.first, moved.count}));
        Merge(status, runs.PushBack(kJump));
    }
    return Ok(status) ? emitter_.sourceMap->RemapToLayout({runs.Data(), runs.Size()}) : status;
}

} // namespace

ErrorCode ReachFarTargets(CNativeCodeEmitter& emitter) { return FarJumps(emitter).Run(); }

ErrorCode CNativeCode::MoveToEnd(std::span<const MovedCode> moved, const SNativeInstruction& jump)
{
    if (moved.empty())
        return ErrorCode::Success;
    Array<SNativeInstruction> old;
    ErrorCode status = old.Resize(Count());
    if (!Ok(status))
        return status;
    std::ranges::copy(Instructions(), old.begin());
    if (!bytes_.Allocate(static_cast<uint32_t>(moved.size() * 2 * sizeof jump)))
        return ErrorCode::OutOfMemory;
    const std::span<SNativeInstruction> code = Instructions();
    if (code.empty())
        return ErrorCode::OutOfMemory;

    const MovedPlaces places(moved);
    for (Jump& branch : jumps_) {
        branch.instruction = places.Of(branch.instruction);
        branch.jump = places.OfTarget(branch.jump);
        if (branch.update != kNoLabel)
            branch.update = places.OfTarget(branch.update);
    }
    for (uint32_t& blockEnd : blockEnds_)
        blockEnd = places.Of(blockEnd);
    constexpr uint32_t kBytes = sizeof(SNativeInstruction);
    subroutines.Relocate([&](uint32_t position) { return places.Of(position / kBytes) * kBytes; },
                         [&](uint32_t position) { return places.OfTarget(position / kBytes) * kBytes; });

    const SNativeInstruction* from = old.begin();
    SNativeInstruction* to = code.data();
    for (const MovedCode& run : moved) {
        const SNativeInstruction* first = old.begin() + run.first;
        to = std::copy(from, first, to);
        *to++ = jump;
        from = first + run.count;
        const uint32_t back = run.start + run.count;
        *std::copy(first, from, &code[run.start]) = jump;
        Merge(status, jumps_.PushBack({run.jump, run.start}));
        Merge(status, jumps_.PushBack({back, run.jump + 1}));
        Merge(status, blockEnds_.PushBack(run.jump));
        Merge(status, blockEnds_.PushBack(back));
    }
    std::copy(from, static_cast<const SNativeInstruction*>(old.end()), to);
    std::ranges::sort(blockEnds_);
    return status;
}

} // namespace OXA
