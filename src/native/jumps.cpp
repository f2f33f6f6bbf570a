// Where branches land, and how each generation writes down the distance.
#include "native/code_buffer.h"
#include "native/jump_distance.h"

#include <optional>

namespace OXA {

namespace {

using enum NativeOpcode;

// Tells what stands where; nothing outside the code.
class Opcodes
{
public:
    explicit Opcodes(std::span<const SNativeInstruction> code) : code_(code) {}

    NativeOpcode operator[](uint32_t index) const
    {
        return index < code_.size() ? static_cast<NativeOpcode>(NativeFields::kOpcode.Read(code_[index]))
                                    : NoOperation;
    }

private:
    std::span<const SNativeInstruction> code_;
};

// A label stands behind the instruction that closes a block, where execution goes on. The hardware
// wants some branches to land on the closing instruction itself.
std::optional<uint32_t> JumpTarget(const Opcodes& opcodes, NativeOpcode branch, uint32_t place)
{
    switch (branch) {
    case EndIf:
        return opcodes[place - 1] == Else ? place - 1 : place;
    case LoopBreak:
    case LoopContinue:
        if (IsJoin(opcodes[place - 1]))
            return place - 1;
        return place; // the end of a loop may have code of its own, and nobody joins here
    default:
        return place;
    }
}

std::optional<uint32_t> UpdateTarget(const Opcodes& opcodes, NativeOpcode branch, uint32_t place)
{
    if (branch != LoopBreak)
        return place;
    for (const uint32_t target : {place - 1, place + 1, place})
        if (opcodes[target] == LoopEnd)
            return target;
    return std::nullopt;
}

struct DistanceFields
{
    NativeField jump;
    NativeField update;
};
constexpr DistanceFields kWideFields{{3, 0, 32}, {2, 0, 32}};
constexpr DistanceFields kNarrowFields{{3, 0, 16}, {3, 16, 16}};

} // namespace

DistanceForm DistanceFormOf(NativeOpcode branch, Generation generation)
{
    const bool isOld = generation < Generation::FamC;
    const int32_t unitOfA = generation == Generation::FamA ? 8 : 1;
    switch (branch) {
    case Jump:
        return {false, false, unitOfA, 1};
    case Call:
        return {generation == Generation::FamA, generation != Generation::FamB, unitOfA, 0};
    case Add: // to the instruction pointer
        return {false, false, 1, 0};
    case Move: // loads the distance for the branch behind it
        return {generation == Generation::FamA, false, unitOfA, 1};
    default:
        return {isOld, true, isOld ? 8 : 1, 0};
    }
}

ErrorCode CNativeCode::BindLabels()
{
    const std::span<const SNativeInstruction> code = Instructions();
    if (code.size() != Count())
        return ErrorCode::OutOfMemory;
    const Opcodes opcodes(code);
    const auto bind = [&](const Jump& jump, uint32_t& label, auto targetOf) {
        const uint32_t* place = labels_.Find(label);
        // One that asks to land on the end of its block does so already where the label stands before that.
        const bool isEarlier = place && jump.oneEarlier && opcodes[*place] != EndIf;
        const auto target =
            place ? targetOf(opcodes, opcodes[jump.instruction], *place - isEarlier) : std::nullopt;
        label = target.value_or(0);
        return AcceptIf(target.has_value());
    };
    ErrorCode status = ErrorCode::Success;
    for (Jump& jump : jumps_) {
        Merge(status, bind(jump, jump.jump, JumpTarget));
        if (jump.update != kNoLabel)
            Merge(status, bind(jump, jump.update, UpdateTarget));
    }
    return status;
}

ErrorCode CNativeCode::WriteDistances(Generation generation, const SExecutionLimits& limits)
{
    const std::span<SNativeInstruction> code = Instructions();
    if (code.size() != Count())
        return ErrorCode::OutOfMemory;

    for (const Jump& jump : jumps_) {
        SNativeInstruction& branch = code[jump.instruction];
        const auto opcode = static_cast<NativeOpcode>(NativeFields::kOpcode.Read(branch));
        const DistanceForm form = DistanceFormOf(opcode, generation);
        const auto write = [&](NativeField field, uint32_t target) {
            const int64_t distance =
                (int64_t{PositionOf(target)} - PositionOf(jump.instruction + form.origin)) / form.unit;
            field.Write(branch, static_cast<uint32_t>(distance));
            return form.Holds(distance, limits);
        };

        const DistanceFields& fields = form.isNarrow ? kNarrowFields : kWideFields;
        bool fits = write(fields.jump, jump.jump);
        if (opcode == Else && generation >= Generation::FamC)
            fits = fits && write(fields.update, jump.jump);
        else if (jump.update != kNoLabel && opcode != Else)
            fits = fits && write(fields.update, jump.update);
        else if (opcode == Move && form.isNarrow) // FamA's branch takes both distances from the register
            fits = fits && write(fields.update, jump.jump);
        if (!fits) {
            hasFarTargets = true;
            return ErrorCode::Failure; // the kernel's driver may bring them closer
        }
        // Emitters set it on all blocks alike; on an opening one the bit means something else.
        if (opcode == If && generation >= Generation::FamC)
            NativeFields::kAccumulatorWrite.Write(branch, 0);
    }
    return ErrorCode::Success;
}

} // namespace OXA
