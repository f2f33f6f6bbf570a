#include "native/held_moves.h"

namespace OXA {
namespace {

bool IsMove(const SNativeInstruction& instruction)
{
    return NativeFields::kOpcode.Read(instruction) == static_cast<uint32_t>(NativeOpcode::Move);
}

// The only dword of a register that a move writes.
uint32_t FindElement(const SNativeInstruction& instruction, CNativeDecoder& decoder)
{
    if (NativeFields::kExecutionSize.Read(instruction) != 0 ||
        NativeFields::kAccessMode.Read(instruction) != 0)
        return kNoElement;
    decoder.Decode(instruction);
    constexpr uint32_t kBytes = 4;
    return GetDataTypeSize(decoder.GetDstType(), 1) == kBytes ? decoder.GetDstSubRegNumber() / kBytes
                                                              : kNoElement;
}

} // namespace

void CHeldMoves::Note(const SNativeInstruction& instruction, CNativeDecoder& decoder)
{
    const bool isIdle = time_ < start_; // there is nothing yet that others could replace
    if (isIdle && !IsMove(instruction))
        return;
    InstructionFacts facts;
    reader_.Read(instruction, decoder, LatenciesOf(GenerationOf(decoder.Family())), {}, facts);
    if (facts.isBarrier)
        return Forget();
    ++time_;
    const UnitRun result = facts.writes[0];
    if (IsMove(instruction) && result.count != 0 && result.first < Unit::kArchitecture) {
        Register& reg = registers_[result.first];
        const uint32_t last = written_[result.first];
        const uint32_t element = FindElement(instruction, decoder);
        const bool hasWhole = reg.whole.time >= start_ &&
                              (last == reg.whole.time || (last == reg.element.time && element == reg.place));
        if (element != kNoElement && hasWhole) {
            reg.element = {instruction, facts, time_};
            reg.place = element;
        } else {
            reg.whole = {instruction, facts, time_};
            reg.place = kNoElement;
        }
    }
    ForEachUnit(facts.writes, [this](uint32_t unit) { written_[unit] = time_; });
}

// Whether nobody has written since what the move reads, nor what else it wrote than its first register.
bool CHeldMoves::Stands(const Move& move, uint32_t lastWrite) const
{
    const uint32_t first = move.facts.writes[0].first;
    bool stands = move.time >= start_;
    ForEachUnit(move.facts.reads, [&](uint32_t unit) { stands &= written_[unit] < move.time; });
    ForEachUnit(move.facts.writes,
                [&](uint32_t unit) { stands &= unit == first || written_[unit] == move.time; });
    return stands && written_[first] == lastWrite;
}

bool CHeldMoves::Holds(const SNativeInstruction& instruction, uint32_t replacedElement) const
{
    const uint32_t number = NativeFields::kDestinationRegister.Read(instruction);
    if (!IsMove(instruction) || number >= registers_.size())
        return false;
    const Register& reg = registers_[number];
    const bool hasElement = reg.place != kNoElement;
    if (hasElement && reg.element.instruction == instruction)
        return Stands(reg.element, reg.element.time);
    return reg.whole.instruction == instruction &&
           (Stands(reg.whole, reg.whole.time) ||
            (hasElement && reg.place == replacedElement && Stands(reg.whole, reg.element.time)));
}

} // namespace OXA
