// Flow control: every channel waits at a code offset and is enabled again when execution gets there.
#include "shared/kernel/thread.h"
#include "shared/ran_calls.h"

#include <cstring>
#include <utility>

namespace OXA::TestTools {

void NativeThread::Wait(uint32_t channels, int64_t offset)
{
    if (!channels)
        return;
    waiting_[offset] |= channels;
    mask_ &= ~channels;
}

// To the next instruction, or along the jump target when no channel is enabled there.
void NativeThread::GoOn(const Instruction& instruction, int64_t jumpTarget)
{
    const int64_t following = instruction.Next();
    passesBy_ = !mask_ && !waiting_.count(following);
    pointer_ = passesBy_ ? jumpTarget : following;
}

void NativeThread::Expect(int64_t offset, unsigned opcode)
{
    const unsigned found = At(offset).opcode;
    if (found != opcode)
        throw ExecutionError("the second target names opcode " + std::to_string(found) + " at " +
                             std::to_string(offset));
}

namespace {

int64_t JumpTarget(const Instruction& instruction)
{
    return instruction.offset + instruction.JumpBytes(instruction.jumpTarget.value());
}

int64_t UpdateTarget(const Instruction& instruction)
{
    return instruction.offset + instruction.JumpBytes(instruction.updateTarget.value());
}

} // namespace

bool NativeThread::Flow(const Instruction& instruction)
{
    switch (instruction.opcode) {
    case 32:
        Jump(instruction);
        return true;
    case 33:
        JumpByRegister(instruction);
        return true;
    case 34:
        If(instruction);
        return true;
    case 35:
        if (!instruction.jumpTarget)
            JumpByRegister(instruction);
        else if (instruction.predicate)
            Leave(instruction, false);
        else
            pointer_ = UpdateTarget(instruction); // with all channels, whatever its size
        return true;
    case 36:
        Wait(ActiveChannels(instruction) & mask_, JumpTarget(instruction));
        GoOn(instruction, JumpTarget(instruction));
        return true;
    case 37:
    case 47:
        GoOn(instruction, JumpTarget(instruction));
        return true;
    case 39:
        LoopEnd(instruction);
        return true;
    case 40:
        Expect(UpdateTarget(instruction), 39);
        Leave(instruction, true);
        return true;
    case 46:
        Goto(instruction);
        return true;
    case 41:
    case 42:
        Leave(instruction, false);
        return true;
    case 44:
        Call(instruction);
        return true;
    case 45:
        Return(instruction);
        return true;
    case 48:
        isWaiting_ = notifications == 0u;
        if (isWaiting_)
            return true;
        if (notifications)
            --*notifications;
        pointer_ = instruction.Next();
        return true;
    default:
        return false;
    }
}

void NativeThread::If(const Instruction& instruction)
{
    const int64_t jump = JumpTarget(instruction);
    Expect(UpdateTarget(instruction), 37);
    const uint32_t covered = ActiveChannels(instruction) & mask_;
    const uint32_t entering = covered & PassedChannels(instruction);
    // Channels outside the execution size follow the others: an `if` of one channel decides for all.
    Wait(entering ? covered & ~entering : mask_, jump);
    GoOn(instruction, jump);
}

void NativeThread::LoopEnd(const Instruction& instruction)
{
    const uint32_t again = ActiveChannels(instruction) & mask_ & PassedChannels(instruction);
    if (!again) {
        pointer_ = instruction.Next();
        return;
    }
    Wait(mask_ & ~again, instruction.Next());
    pointer_ = JumpTarget(instruction);
}

// A loop exit names the loop's end, and its channels resume behind it.
void NativeThread::Leave(const Instruction& instruction, bool behindTarget)
{
    const int64_t update = UpdateTarget(instruction);
    Wait(ActiveChannels(instruction) & mask_ & PassedChannels(instruction),
         behindTarget ? At(update).Next() : update);
    GoOn(instruction, JumpTarget(instruction));
}

// Backwards the channels that pass go at once, and the others wait behind the jump. Forwards the
// channels go that don't pass, or all when there is nothing to pass.
void NativeThread::Goto(const Instruction& instruction)
{
    const uint32_t covered = ActiveChannels(instruction) & mask_;
    const uint32_t passed = covered & PassedChannels(instruction);
    if (!instruction.accumulatorWrite) {
        Wait(instruction.predicate ? covered & ~passed : covered, UpdateTarget(instruction));
        GoOn(instruction, JumpTarget(instruction));
        return;
    }
    Wait(covered & ~passed, JumpTarget(instruction));
    pointer_ = passed ? UpdateTarget(instruction) : JumpTarget(instruction);
}

void NativeThread::Jump(const Instruction& instruction)
{
    const Source& source = instruction.sources[1];
    if (source.file != File::Immediate)
        throw ExecutionError("jump by a register");
    const bool taken =
        (instruction.noMask || mask_) && (PassedChannels(instruction) >> instruction.firstChannel & 1);
    pointer_ =
        instruction.Next() +
        (taken ? instruction.JumpBytes(static_cast<int32_t>(static_cast<uint32_t>(source.immediate))) : 0);
}

void NativeThread::JumpByRegister(const Instruction& instruction)
{
    const Source& source = instruction.sources[0];
    if (instruction.predicate || source.file != File::General)
        throw ExecutionError("a jump by register takes an unpredicated distance in a general register");
    const uint32_t raw = Load({File::General, source.reg, static_cast<int>(source.byte)}, 4, instruction);
    if (family_ != Family::A)
        pointer_ = instruction.offset + static_cast<int32_t>(raw);
    else if (instruction.opcode == 35)
        pointer_ = instruction.offset + static_cast<int16_t>(raw) * 8;
    else
        pointer_ = instruction.offset + int64_t{static_cast<int32_t>(raw)} * 8;
}

void NativeThread::Call(const Instruction& instruction)
{
    if (instruction.predicate)
        throw ExecutionError("predicated call");
    const Destination& destination = *instruction.destination;
    if (destination.file == File::Architecture && (destination.reg & 0xF0) == kInstructionPointer) {
        pointer_ = JumpTarget(instruction); // only a jump
        return;
    }
    Place place{destination.file, destination.reg, static_cast<int>(destination.byte)};
    if (destination.indirect)
        place = {destination.file, 0, Address(destination.addressElement, destination.addressOffset)};
    StoreBits(place, 4, instruction.Next(), instruction);
    place.byte += 4;
    StoreBits(place, 4, mask_, instruction);
    RanCalls::Note();
    calls_.push_back(
        {.target = instruction.Next(), .channels = mask_, .waiting = std::exchange(waiting_, {})});
    pointer_ = JumpTarget(instruction);
}

void NativeThread::Return(const Instruction& instruction)
{
    const Source& source = instruction.sources[0];
    Place place{source.file, source.reg, static_cast<int>(source.byte)};
    if (source.indirect)
        place = {source.file, 0, Address(source.addressElement, source.addressOffset)};
    const uint32_t target = Load(place, 4, instruction);
    if (calls_.empty() || calls_.back().target != target)
        throw ExecutionError("return to " + std::to_string(target) +
                             ", which is not where the last call came from");
    if (instruction.predicate)
        throw ExecutionError("predicated return");
    CallFrame& call = calls_.back();
    call.returned |= std::exchange(mask_, 0);
    if (call.returned != call.channels) {
        passesBy_ = false; // what follows belongs to the return
        pointer_ = instruction.Next();
        return;
    }
    waiting_ = std::move(call.waiting);
    waiting_[target] |= call.returned; // others may wait there, too
    calls_.pop_back();
    pointer_ = target;
}

} // namespace OXA::TestTools
