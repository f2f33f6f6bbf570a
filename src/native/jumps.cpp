// Where branches land, and how each generation writes down the distance.
#include "native/code_buffer.h"

#include <algorithm>

namespace OXA {

namespace {

// The distance fields of one branch. Distances count from the branch itself or from the next
// instruction, in bytes or in units of eight.
struct DistanceForm
{
    bool isNarrow;  // both distances share word 3
    bool isBounded; // the limits of the hardware hold
    int32_t unit;   // bytes
    int32_t origin; // instructions
};

DistanceForm FormOf(NativeOpcode opcode, Generation generation)
{
    const bool isOld = generation < Generation::FamC;
    const int32_t unitOfA = generation == Generation::FamA ? 8 : 1;
    switch (opcode) {
    case NativeOpcode::Jump:
        return {false, false, unitOfA, 1};
    case NativeOpcode::Call:
        return {generation == Generation::FamA, generation != Generation::FamB, unitOfA, 0};
    case NativeOpcode::Add: // to the instruction pointer
        return {false, false, 1, 0};
    case NativeOpcode::Move: // loads the distance for the branch behind it
        return {generation == Generation::FamA, false, unitOfA, 1};
    default:
        return {isOld, true, isOld ? 8 : 1, 0};
    }
}

constexpr NativeField kNarrowJump{3, 0, 16};
constexpr NativeField kNarrowUpdate{3, 16, 16};
constexpr NativeField kWideJump{3, 0, 32};
constexpr NativeField kWideUpdate{2, 0, 32};

} // namespace

class CNativeCode::Resolver
{
public:
    Resolver(CNativeCode& code, Generation generation, const SExecutionLimits& limits)
        : labels_(code.labels_), code_(code.Instructions()), generation_(generation), limits_(limits)
    {
    }

    bool HasCode() const { return !code_.empty(); }
    ErrorCode Resolve(const LabelledJump& jump);

private:
    using enum NativeOpcode;

    NativeOpcode OpcodeAt(int64_t index) const
    {
        return index >= 0 && index < static_cast<int64_t>(code_.size())
                   ? static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code_[static_cast<size_t>(index)]))
                   : NoOperation;
    }
    // Channels may rejoin there.
    bool IsJoin(int64_t index) const
    {
        const NativeOpcode opcode = OpcodeAt(index);
        return opcode == Else || opcode == EndIf || opcode == LoopEnd;
    }

    std::optional<int64_t> JumpTarget(const LabelledJump& jump, NativeOpcode opcode) const;
    std::optional<int64_t> UpdateTarget(const LabelledJump& jump, NativeOpcode opcode) const;
    bool Write(const LabelledJump& jump, const DistanceForm& form, NativeField field, int64_t target);

    const CCodeLabels& labels_;
    const std::span<SNativeInstruction> code_;
    const Generation generation_;
    const SExecutionLimits& limits_;
};

// A label stands behind the instruction that closes a block, where execution goes on. The hardware
// wants some branches to land on the closing instruction itself.
std::optional<int64_t> CNativeCode::Resolver::JumpTarget(const LabelledJump& jump, NativeOpcode opcode) const
{
    const uint32_t* place = labels_.Find(jump.labels.jump);
    if (!place)
        return std::nullopt;
    const int64_t target = int64_t{*place} - jump.oneEarlier;
    switch (opcode) {
    case EndIf:
        return OpcodeAt(target - 1) == Else ? target - 1 : target;
    case LoopBreak:
    case LoopContinue:
        if (IsJoin(target - 1))
            return target - 1;
        return IsJoin(target) ? std::optional(target) : std::nullopt;
    default:
        return target;
    }
}

std::optional<int64_t> CNativeCode::Resolver::UpdateTarget(const LabelledJump& jump,
                                                           NativeOpcode opcode) const
{
    const uint32_t* place = labels_.Find(jump.labels.update);
    if (!place)
        return std::nullopt;
    if (opcode != LoopBreak)
        return *place;
    for (const int64_t target : {int64_t{*place} - 1, int64_t{*place} + 1, int64_t{*place}})
        if (OpcodeAt(target) == LoopEnd)
            return target;
    return std::nullopt;
}

bool CNativeCode::Resolver::Write(const LabelledJump& jump, const DistanceForm& form, NativeField field,
                                  int64_t target)
{
    constexpr int64_t kBytes = sizeof(SNativeInstruction);
    const int64_t distance = (target - jump.instruction - form.origin) * kBytes / form.unit;
    const int64_t lowest = form.isBounded ? limits_.minJumpDistance : form.isNarrow ? INT16_MIN : INT32_MIN;
    const int64_t highest = form.isBounded  ? limits_.maxJumpDistance
                            : form.isNarrow ? UINT16_MAX - 1
                                            : INT32_MAX;
    const bool fits = distance >= lowest && distance <= highest;
    if (fits)
        field.Write(code_[jump.instruction], static_cast<uint32_t>(distance));
    return fits;
}

ErrorCode CNativeCode::Resolver::Resolve(const LabelledJump& jump)
{
    SNativeInstruction& branch = code_[jump.instruction];
    const NativeOpcode opcode = OpcodeAt(jump.instruction);
    const DistanceForm form = FormOf(opcode, generation_);

    const std::optional<int64_t> target = JumpTarget(jump, opcode);
    if (!target || !Write(jump, form, form.isNarrow ? kNarrowJump : kWideJump, *target))
        return ErrorCode::Failure;

    // FamA's branch through a register takes both distances from it.
    if (opcode == Move && generation_ == Generation::FamA)
        kNarrowUpdate.Write(branch, branch.word[3]);

    // Emitters set it on every opcode alike; here the bit means something else.
    if (opcode == If && generation_ >= Generation::FamC)
        NativeFields::kAccumulatorWrite.Write(branch, 0);

    const NativeField update = form.isNarrow ? kNarrowUpdate : kWideUpdate;
    if (opcode == Else && generation_ >= Generation::FamC)
        return SuccessIf(Write(jump, form, update, *target), ErrorCode::Failure);
    if (jump.labels.update == kNoLabel)
        return ErrorCode::Success;
    const std::optional<int64_t> updateTarget = UpdateTarget(jump, opcode);
    return SuccessIf(updateTarget && Write(jump, form, update, *updateTarget), ErrorCode::Failure);
}

ErrorCode CNativeCode::ResolveJumps(Generation generation, const SExecutionLimits& limits)
{
    if (jumps_.Empty())
        return ErrorCode::Success;
    Resolver resolver(*this, generation, limits);
    if (!resolver.HasCode())
        return ErrorCode::OutOfMemory;
    ErrorCode status = ErrorCode::Success;
    for (const LabelledJump& jump : jumps_)
        Merge(status, resolver.Resolve(jump));
    return status;
}

} // namespace OXA
