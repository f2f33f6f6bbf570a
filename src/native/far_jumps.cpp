#include "native/far_jumps.h"

#include "native/emitter.h"
#include "native/jump_distance.h"

#include <algorithm>

namespace OXA {

namespace {

NativeOpcode OpcodeOf(const SNativeInstruction& instruction)
{
    return static_cast<NativeOpcode>(NativeFields::kOpcode.Read(instruction));
}

// Code that no branch enters or leaves: whole blocks and what stands between them. It may stand anywhere,
// with a jump in its old place and one back.
struct ClosedCode
{
    uint32_t first;
    uint32_t count;
    uint32_t length; // without the closed code in it that moves itself

    uint32_t End() const { return first + count; }
};

class FarJumps
{
public:
    explicit FarJumps(CNativeCodeEmitter& emitter)
        : emitter_(emitter), code_(*emitter.Code()), instructions_(code_.Instructions())
    {
    }

    ErrorCode Run()
    {
        if (instructions_.size() != code_.Count())
            return ErrorCode::OutOfMemory;
        if (std::ranges::all_of(code_.Jumps(), [&](const CNativeCode::Jump& jump) { return Reaches(jump); }))
            return ErrorCode::Success;
        ErrorCode status = SkipClosedBlocks();
        if (Ok(status))
            status = FindFarCalls();
        if (Ok(status))
            status = FindBranches();
        if (Ok(status))
            status = ChooseMoved();
        if (Ok(status))
            status = Move();
        return Ok(status) ? LeadFromEndToEnd() : status;
    }

private:
    // Closed code while it is found.
    struct OpenCode
    {
        uint64_t crossing;
        // Where it begins, and where its last part does, which can't be divided
        struct Start
        {
            uint32_t instruction;
            uint32_t saved;
            uint32_t closed;
        } all, part;
    };

    NativeOpcode OpcodeAt(uint32_t instruction) const { return OpcodeOf(instructions_[instruction]); }
    bool Reaches(const CNativeCode::Jump& jump) const;
    ErrorCode SkipClosedBlocks();
    ErrorCode FindBranches();
    void AddBranch(uint32_t from, uint32_t to);
    ErrorCode ChooseMoved();
    ErrorCode Shorten(const OpenCode::Start& part, uint32_t end);
    ErrorCode Move();
    ErrorCode FindFarCalls();
    ErrorCode LayOut(CodeLayout& layout);
    ErrorCode LeadFromEndToEnd();

    CNativeCodeEmitter& emitter_;
    CNativeCode& code_;
    const std::span<const SNativeInstruction> instructions_;
    // Of a part that has branches: half of what they reach, so that some may be added, or a quarter where
    // each call has two more.
    uint32_t longest_ = 0;
    // For the place in front of each instruction: a number that stands for the branches which lead across it.
    Array<uint64_t> crossing_;
    uint64_t branches_ = 0;
    Array<ClosedCode> closed_; // in the part that is looked at
    Array<ClosedCode> moved_;
    Array<uint32_t> farCalls_; // in their order
    uint32_t saved_ = 0;       // instructions that moved away so far
};

bool FarJumps::Reaches(const CNativeCode::Jump& jump) const
{
    const DistanceForm form = DistanceFormOf(OpcodeAt(jump.instruction), emitter_.GetGeneration());
    const auto reaches = [&](uint32_t target) {
        return target == kNoLabel || form.Reaches(jump.instruction, target, emitter_.Limits());
    };
    return reaches(jump.jump) && reaches(jump.update);
}

// Where a block ends right in front of the place where a branch lands, the branch lands on that end. That is
// one instruction too early when the branch stands in front of the whole block: nobody waits in there.
ErrorCode FarJumps::SkipClosedBlocks()
{
    Array<uint32_t> starts; // of blocks, by their ends
    if (!Ok(starts.Resize(code_.Count() + 1)))
        return ErrorCode::OutOfMemory;
    for (const CNativeCode::Jump& jump : code_.Jumps())
        if (OpcodeAt(jump.instruction) == NativeOpcode::If)
            starts[jump.update] = jump.instruction;
        else if (OpcodeAt(jump.instruction) == NativeOpcode::LoopEnd)
            starts[jump.instruction] = jump.jump;
    for (CNativeCode::Jump& jump : code_.Jumps())
        if (jump.jump > jump.instruction && starts[jump.jump] > jump.instruction)
            ++jump.jump;
    return ErrorCode::Success;
}

// Code may move to the other end of the kernel. Then either all calls reach that far or none does.
ErrorCode FarJumps::FindFarCalls()
{
    const DistanceForm form = DistanceFormOf(NativeOpcode::Call, emitter_.GetGeneration());
    const uint32_t most = 3 * code_.Count(),
                   reach = ReachOfBranches(emitter_.GetGeneration(), emitter_.Limits());
    ErrorCode status = ErrorCode::Success;
    // One that some chips want in front of the end leads to the next instruction, which stays there.
    for (const CNativeCode::Jump& jump : code_.Jumps())
        if (OpcodeAt(jump.instruction) == NativeOpcode::Call && jump.jump != jump.instruction + 1 &&
            !form.Reaches(0, most, emitter_.Limits()))
            Merge(status, farCalls_.PushBack(jump.instruction));
    std::ranges::sort(farCalls_);
    longest_ = reach / (farCalls_.Empty() ? 2 : 4);
    return status;
}

void FarJumps::AddBranch(uint32_t from, uint32_t to)
{
    // Sums of such numbers are equal only for the same branches.
    uint64_t number = ++branches_ * 0x9E3779B97F4A7C15;
    number = (number ^ number >> 30) * 0xBF58476D1CE4E5B9;
    number = (number ^ number >> 27) * 0x94D049BB133111EB;
    crossing_[std::min(from, to) + 1] += number;
    crossing_[std::max(from, to) + 1] -= number;
}

ErrorCode FarJumps::FindBranches()
{
    const uint32_t count = code_.Count();
    Array<uint8_t> hasTarget;
    if (!Ok(crossing_.Resize(count + 2)) || !Ok(hasTarget.Resize(count)))
        return ErrorCode::OutOfMemory;
    for (const CNativeCode::Jump& jump : code_.Jumps()) {
        hasTarget[jump.instruction] = 1;
        if (OpcodeAt(jump.instruction) == NativeOpcode::Call) { // which comes back to what stands behind it
            AddBranch(jump.instruction, jump.instruction + 1);
            continue;
        }
        // No channel takes the way from the end of a block to that of the one around it, so that a jump will
        // do.
        const bool isEmpty = OpcodeAt(jump.instruction) == NativeOpcode::EndIf;
        AddBranch(jump.instruction, jump.jump - isEmpty);
        if (jump.update != kNoLabel)
            AddBranch(jump.instruction, jump.update);
    }
    // The distance of others is in a register: its neighbours load it and depend on it.
    CNativeDecoder& decoder = emitter_.Decoder();
    for (uint32_t i = 0; i < count; ++i) {
        decoder.Decode(instructions_[i]);
        if (decoder.IsBranch() && !hasTarget[i])
            AddBranch(i - std::min(i, 1u), i + 1);
    }
    for (uint32_t i = 1; i < crossing_.Size(); ++i)
        crossing_[i] += crossing_[i - 1];
    return ErrorCode::Success;
}

// Places that the same branches cross bound closed code. It nests, as the blocks do.
ErrorCode FarJumps::ChooseMoved()
{
    const uint32_t places = crossing_.Size();
    HashMap<uint64_t, uint32_t> lastPlaces;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = places; i-- > 0 && Ok(status);)
        if ((i + 1 == places || crossing_[i] != crossing_[i + 1]) && !lastPlaces.Find(crossing_[i]))
            status = lastPlaces.Insert(crossing_[i], i);

    Array<OpenCode> open;
    for (uint32_t i = 0; i < places && Ok(status); ++i) {
        if (open.Empty() || open.Back().crossing != crossing_[i]) {
            const OpenCode::Start here{i, saved_, closed_.Size()};
            status = open.PushBack({crossing_[i], here, here});
        } else {
            status = Shorten(open.Back().part, i);
            open.Back().part = {i, saved_, closed_.Size()};
        }
        if (Ok(status) && *lastPlaces.Find(crossing_[i]) == i) {
            const OpenCode::Start start = open.PopBack().all;
            const uint32_t count = i - start.instruction;
            if (count > 1)
                status = closed_.PushBack({start.instruction, count, count - (saved_ - start.saved)});
        }
    }
    // What moved stands in front of what moved out of it.
    std::ranges::sort(moved_, [](const ClosedCode& a, const ClosedCode& b) {
        return a.first != b.first ? a.first < b.first : a.count > b.count;
    });
    return status;
}

// Moves closed code out of a part that is too long for the branches in it.
ErrorCode FarJumps::Shorten(const OpenCode::Start& part, uint32_t end)
{
    uint32_t length = end - part.instruction - (saved_ - part.saved);
    ErrorCode status = ErrorCode::Success;
    if (length > longest_) {
        const std::span<ClosedCode> inside{closed_.Data() + part.closed, closed_.end()};
        std::ranges::sort(inside, std::greater(), &ClosedCode::length);
        for (const ClosedCode& code : inside) {
            if (length <= longest_ || code.length < 2 || !Ok(status))
                break;
            status = moved_.PushBack(code);
            length -= code.length - 1;
            saved_ += code.length - 1;
        }
    }
    Merge(status, closed_.Resize(part.closed));
    return status;
}

ErrorCode FarJumps::LayOut(CodeLayout& layout)
{
    ErrorCode status = layout.places.Resize(code_.Count() + 1);
    if (!Ok(status))
        return status;
    uint32_t place = 0;
    const auto jump = [&] {
        Merge(status, layout.runs.PushBack({CInstructionMapRecorder::kUnknown, 1}));
        return place++;
    };
    // Without what moved out; the first one of these is given, if there are any.
    const auto placeCode = [&](uint32_t first, uint32_t end, const ClosedCode* moved) {
        const auto keepRun = [&](uint32_t stop) {
            Merge(status, layout.runs.PushBack({first, stop - first}));
            for (; first < stop; ++first)
                layout.places[first] = {place++, layout.exits.Size()};
        };
        const auto keep = [&](uint32_t stop) {
            const uint32_t* call = std::ranges::lower_bound(farCalls_, first);
            for (; call != farCalls_.end() && *call < stop; ++call) {
                keepRun(*call + 1);
                const uint32_t passing = jump(); // where lanes come back to
                Merge(status, layout.steps.Insert(*call, jump()));
                Merge(status, layout.jumps.PushBack({passing, place}));
            }
            keepRun(stop);
        };
        while (moved != moved_.end() && moved->first < end) {
            keep(moved->first);
            Merge(status, layout.entries.Insert(first, jump()));
            first = moved->End();
            moved =
                std::lower_bound(moved, static_cast<const ClosedCode*>(moved_.end()), first,
                                 [](const ClosedCode& code, uint32_t place) { return code.first < place; });
        }
        keep(end);
    };
    placeCode(0, code_.Count(), moved_.begin());
    layout.places[code_.Count()].instruction = place;
    Merge(status, layout.exits.PushBack({CInstructionMapRecorder::kUnknown, 0}));
    for (const ClosedCode& code : moved_) {
        if (!Ok(status))
            break;
        const uint32_t start = place, entry = *layout.entries.Find(code.first);
        placeCode(code.first, code.End(), &code + 1);
        const uint32_t exit = jump();
        Merge(status, layout.exits.PushBack({code.End(), exit}));
        Merge(status, layout.jumps.PushBack({entry, start}));
        Merge(status, layout.jumps.PushBack({exit, entry + 1}));
    }
    for (const CNativeCode::Jump& branch : code_.Jumps())
        if (const uint32_t* step = Ok(status) ? layout.steps.Find(branch.instruction) : nullptr)
            status = layout.jumps.PushBack({*step, layout.TargetOf(branch.instruction, branch.jump)});
    return status;
}

ErrorCode FarJumps::Move()
{
    CodeLayout layout;
    ErrorCode status = LayOut(layout);
    if (Ok(status) && emitter_.sourceMap)
        status = emitter_.sourceMap->RemapToLayout({layout.runs.Data(), layout.runs.Size()});
    CNativeEncoder& jump = emitter_.Encoder(AccessMode::Align1);
    jump.StartRelativeJump();
    jump.SetSourceImmediate(1, 0, ImmediateType::S32);
    return Ok(status) ? code_.Rearrange(layout, jump.Instruction()) : status;
}

// Without channels, execution goes on at the end of the block around one that ended. Where that is still far,
// it takes the way over the ends of its later blocks, at which nobody waits.
ErrorCode FarJumps::LeadFromEndToEnd()
{
    const std::span<const SNativeInstruction> code = code_.Instructions();
    ErrorCode status = SuccessIf(code.size() == code_.Count(), ErrorCode::OutOfMemory);
    Array<CNativeCode::Jump*> ends;
    for (CNativeCode::Jump& jump : code_.Jumps())
        if (Ok(status) && OpcodeOf(code[jump.instruction]) == NativeOpcode::EndIf)
            status = ends.PushBack(&jump);
    // Those with the same way, the last one first.
    std::ranges::sort(ends, [](const CNativeCode::Jump* a, const CNativeCode::Jump* b) {
        return a->jump != b->jump ? a->jump < b->jump : a->instruction > b->instruction;
    });
    const DistanceForm form = DistanceFormOf(NativeOpcode::EndIf, emitter_.GetGeneration());
    uint32_t way = kNoLabel, next = 0, landing = 0;
    for (CNativeCode::Jump* end : ends) {
        if (end->jump != way)
            way = next = landing = end->jump;
        if (!form.Reaches(end->instruction, landing, emitter_.Limits()))
            landing = next;
        end->jump = landing;
        next = end->instruction;
    }
    return status;
}

} // namespace

uint32_t CodeLayout::TargetOf(uint32_t from, uint32_t to) const
{
    const uint32_t piece = places[from].piece;
    if (exits[piece].end == to)
        return exits[piece].jump;
    // A loop may begin where its piece does: its rounds don't come from outside.
    const uint32_t* entry = places[to].piece != piece ? entries.Find(to) : nullptr;
    return entry ? *entry : places[to].instruction;
}

ErrorCode ReachFarTargets(CNativeCodeEmitter& emitter) { return FarJumps(emitter).Run(); }

ErrorCode CNativeCode::Rearrange(const CodeLayout& layout, const SNativeInstruction& jump)
{
    Array<SNativeInstruction> old;
    ErrorCode status = old.Resize(Count());
    if (!Ok(status))
        return status;
    std::ranges::copy(Instructions(), old.begin());
    if (!bytes_.Allocate(static_cast<uint32_t>(layout.jumps.Size() * sizeof jump)))
        return ErrorCode::OutOfMemory;
    const std::span<SNativeInstruction> code = Instructions();
    if (code.empty())
        return ErrorCode::OutOfMemory;
    SNativeInstruction* to = code.data();
    for (const CInstructionMapRecorder::CodeRun& run : layout.runs)
        if (run.first == CInstructionMapRecorder::kUnknown)
            *to++ = jump;
        else
            to = std::copy_n(old.Data() + run.first, run.count, to);

    for (Jump& branch : jumps_) {
        const uint32_t* const step = layout.steps.Find(branch.instruction);
        branch.jump = step ? *step : layout.TargetOf(branch.instruction, branch.jump);
        if (branch.update != kNoLabel)
            branch.update = layout.TargetOf(branch.instruction, branch.update);
        branch.instruction = layout.places[branch.instruction].instruction;
    }
    for (uint32_t& blockEnd : blockEnds_)
        blockEnd = layout.places[blockEnd].instruction;
    constexpr uint32_t kBytes = sizeof(SNativeInstruction);
    subroutines.Relocate(
        [&](uint32_t position) { return layout.places[position / kBytes].instruction * kBytes; },
        [&](uint32_t position) { return layout.TargetOf(0, position / kBytes) * kBytes; });
    for (const CodeLayout::Jump& added : layout.jumps) {
        Merge(status, jumps_.PushBack({added.instruction, added.target}));
        Merge(status, blockEnds_.PushBack(added.instruction));
    }
    std::ranges::sort(blockEnds_);
    return status;
}

} // namespace OXA
