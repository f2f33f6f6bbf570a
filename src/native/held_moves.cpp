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

// The bit of `looks_` that belongs to a move, and to all that are the same.
uint32_t CHeldMoves::LookOf(const SNativeInstruction& move)
{
    constexpr uint32_t kSpread = 0x9E3779B1;
    uint32_t mixed = 0;
    for (const uint32_t word : move.word)
        mixed = (mixed ^ word) * kSpread;
    return mixed >> (32 - kLookBits);
}

void CHeldMoves::Forget()
{
    unread_.Clear();
    looks_.reset();
    start_ = time_ + 1;
}

void CHeldMoves::Note(const SNativeInstruction& instruction)
{
    if (IsMove(instruction))
        looks_.set(LookOf(instruction));
    else if (unread_.Empty() && time_ < start_)
        return; // there is nothing yet that others could replace
    if (!Ok(unread_.PushBack(instruction)))
        Forget();
}

InstructionFacts CHeldMoves::FactsOf(const SNativeInstruction& instruction, CNativeDecoder& decoder)
{
    InstructionFacts facts;
    reader_.Read(instruction, decoder, LatenciesOf(GenerationOf(decoder.Family())), {}, facts);
    return facts;
}

void CHeldMoves::Read(const SNativeInstruction& instruction, CNativeDecoder& decoder)
{
    const InstructionFacts facts = FactsOf(instruction, decoder);
    // Nothing may cross some messages, but they change no registers other than those that they answer to.
    if (facts.isBarrier && (!facts.isSend || facts.isIrregular)) {
        start_ = time_ + 1;
        return;
    }
    ++time_;
    const UnitRun result = facts.writes[0];
    if (IsMove(instruction) && result.count != 0 && result.first < Unit::kArchitecture) {
        Register& reg = registers_[result.first];
        const uint32_t last = written_[result.first];
        const uint32_t element = FindElement(instruction, decoder);
        const bool hasWhole = reg.whole.time >= start_ &&
                              (last == reg.whole.time || (last == reg.element.time && element == reg.place));
        if (element != kNoElement && hasWhole) {
            reg.element = {instruction, time_};
            reg.place = element;
        } else {
            reg = {.whole = {instruction, time_}, .element = {}};
        }
    }
    ForEachUnit(facts.writes, [this](uint32_t unit) { written_[unit] = time_; });
}

// Whether nobody has written since what a move reads, nor what else it wrote than its first register.
bool CHeldMoves::Stands(const InstructionFacts& move, uint32_t time, uint32_t lastWrite) const
{
    const uint32_t first = move.writes[0].first;
    bool stands = time >= start_;
    ForEachUnit(move.reads, [&](uint32_t unit) { stands &= written_[unit] < time; });
    ForEachUnit(move.writes, [&](uint32_t unit) { stands &= unit == first || written_[unit] == time; });
    return stands && written_[first] == lastWrite;
}

bool CHeldMoves::Holds(const SNativeInstruction& instruction, uint32_t replacedElement,
                       CNativeDecoder& decoder)
{
    const uint32_t number = NativeFields::kDestinationRegister.Read(instruction);
    if (!IsMove(instruction) || number >= registers_.size() || !looks_.test(LookOf(instruction)))
        return false;
    for (const SNativeInstruction& unread : unread_)
        Read(unread, decoder);
    unread_.Clear();
    const auto& [whole, element, place] = registers_[number];
    const bool hasElement = element.time != 0;
    const bool isElement = hasElement && element.instruction == instruction;
    if (!isElement && whole.instruction != instruction)
        return false;
    const InstructionFacts facts = FactsOf(instruction, decoder);
    if (isElement)
        return Stands(facts, element.time, element.time);
    return Stands(facts, whole.time, whole.time) ||
           (hasElement && place == replacedElement && Stands(facts, whole.time, element.time));
}

} // namespace OXA
