/*
 * Puts a no-operation between two neighbouring instructions when the earlier one meets one
 * condition and the later one another. The two entry points only supply the conditions. The shared
 * pass scans the whole code once, collects the positions, inserts at all of them together and then
 * lets the source map, if there is one, follow.
 */
#include "native/no_operations.h"

#include "native/emitter.h"
#include "native/instruction_map.h"

namespace OXA {

namespace {

SNativeInstruction NoOperationOf(CNativeCodeEmitter& emitter)
{
    CNativeEncoder& encoder = emitter.Encoder(AccessMode::Align1);
    encoder.ResetToNop();
    encoder.SetOpcode(NativeOpcode::NoOperation);
    encoder.SetExecSize(ExecutionSize::Channels1);
    encoder.SetDestinationArf(emitter.ArchRegister(ArchitectureRegister::Null), 0);
    encoder.SetSourceImmediate(0, 0, ImmediateType::U32);
    return encoder.Instruction();
}

// The test looks at two neighbours: first the earlier one, then, if that holds, the later one.
template <class First, class Second>
ErrorCode InsertBetween(CNativeCodeEmitter& emitter, First first, Second second)
{
    CNativeDecoder& decoder = emitter.Decoder();
    Array<uint32_t> places;
    ErrorCode status = ErrorCode::Success;
    bool followsFirst = false;
    uint32_t index = 0;
    // Nothing is inserted during the loop, so the iteration stays valid and each place is an index
    // into the unchanged code.
    for (const SNativeInstruction& instruction : emitter.Code()->Instructions()) {
        decoder.Decode(instruction);
        // Tested before followsFirst is replaced, so it still speaks of the previous instruction.
        // If instruction 3 satisfies first and instruction 4 satisfies second, place 4 is noted.
        if (followsFirst && second(decoder))
            Merge(status, places.PushBack(index));
        followsFirst = first(decoder);
        ++index;
    }
    if (!Ok(status) || places.Empty())
        return status;
    const std::span<const uint32_t> all{places.Data(), places.Size()};
    status = emitter.Code()->InsertBefore(all, NoOperationOf(emitter));
    // Here index is the instruction count from before the insertion, in the same numbering as the
    // places.
    if (Ok(status) && emitter.sourceMap)
        status = emitter.sourceMap->InsertBefore(all, index);
    return status;
}

} // namespace

ErrorCode InsertNopsBehindBranches(CNativeCodeEmitter& emitter)
{
    return InsertBetween(
        emitter, [](const CNativeDecoder& instruction) { return instruction.IsBranch(); },
        [](const CNativeDecoder& instruction) {
            return instruction.IsDstIndirect() || instruction.IsSrcIndirect(0) ||
                   instruction.IsSrcIndirect(1);
        });
}

ErrorCode InsertNopsBehindMath(CNativeCodeEmitter& emitter)
{
    return InsertBetween(
        emitter,
        [](const CNativeDecoder& instruction) {
            const MathFunction function = instruction.GetMathFunction();
            return instruction.Opcode() == NativeOpcode::Math &&
                   (function == MathFunction::Divide || function == MathFunction::Power);
        },
        [](const CNativeDecoder& instruction) { return instruction.GetDstRegCount() >= 2; });
}

} // namespace OXA
