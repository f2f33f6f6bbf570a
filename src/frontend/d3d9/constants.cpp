/*
 * Gathers the constants that a token program defines, together with helper values that the
 * translation of old pixel instructions needs. CollectConstants goes through the program once,
 * stores definitions in DefinedConstants and notes which helpers the other instructions use, then
 * defines those helpers at the end. ConstantLists::Fill turns the outcome into one list for each
 * type, in ascending order of registers, and CopyFrom duplicates these lists for another result.
 */
#include "frontend/d3d9/constants.h"

#include <algorithm>
#include <array>
#include <bit>

namespace OXA::Tokens {
namespace {

using enum Opcode;

using Values = std::array<uint32_t, 4>;

constexpr Values Floats(float x, float y, float z, float w)
{
    return {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y), std::bit_cast<uint32_t>(z),
            std::bit_cast<uint32_t>(w)};
}

// What modifiers and old instructions compute with.
constexpr struct
{
    uint32_t reg;
    Values values;
} kHelpers[] = {{9, Floats(0.0f, 0.5f, 0.25f, 0.125f)}, {10, Floats(1.0f, 2.0f, 4.0f, 8.0f)}};
// Bit i stands for row i of kHelpers, which CollectConstants relies on, so the rows and these bits
// have to change together.
constexpr uint32_t kFractions = 1, kMultiples = 2; // a bit for each

constexpr struct
{
    Opcode opcode;
    Models models;
    uint32_t helpers;
} kUses[] = {
    {TexCoord, Ps1, kMultiples}, {TexM3x3Spec, Ps1, kMultiples}, {TexM3x3VSpec, Ps1, kMultiples},
    {TexM3x3, Ps1, kMultiples},  {Cnd, Ps1 | Ps14, kFractions},  {TexM3x2Depth, Ps1, kFractions | kMultiples},
    {Bem, Ps14, kFractions},
};

uint32_t HelpersOf(const Instruction& instruction, Model model)
{
    if (!(model & (Ps1 | Ps14)))
        return 0;
    const int32_t shift = instruction.destination.Shift();
    // A shift scales the result by a power of two: 2 needs the multiple 4, and -1 needs the
    // fraction 0.5.
    uint32_t helpers = shift > 0 ? kMultiples : shift < 0 ? kFractions : 0;
    for (const auto& use : kUses)
        if (use.opcode == instruction.Code() && use.models & model)
            helpers |= use.helpers;
    for (const Parameter& source : instruction.sources) {
        // The second test covers a range, so it depends on the order of the values in Modifier.
        const Modifier modifier = source.GetModifier();
        if (modifier == Modifier::Bias || modifier == Modifier::BiasNegate)
            helpers |= kFractions;
        else if (modifier >= Modifier::Sign && modifier <= Modifier::DoubleNegate)
            helpers |= kMultiples;
    }
    return helpers;
}

uint32_t Clamped(uint32_t value)
{
    // The words hold the bits of floats, so they are limited as floats: 1.5 becomes 1.0, and 0.25
    // stays.
    return std::bit_cast<uint32_t>(std::clamp(std::bit_cast<float>(value), -1.0f, 1.0f));
}

void Define(const Instruction& definition, bool isClamped, DefinedConstants& constants)
{
    const uint32_t reg = Parameter{definition.words[0]}.Number();
    Values values;
    // DefB has a single value, which is spread over all four channels as a float: 1 becomes 1.0 in
    // each.
    if (definition.Code() == DefB) {
        values.fill(std::bit_cast<uint32_t>(static_cast<float>(definition.words[1])));
        return constants.Define(ConstantType::Bool, reg, values);
    }
    // The first word names the register and the rest are the values, as bits. Integers leave
    // before the clamping, which would read their bits as floats.
    std::ranges::copy(definition.words.subspan(1), values.begin());
    if (definition.Code() == DefI)
        return constants.Define(ConstantType::Integer, reg, values);
    if (isClamped)
        std::ranges::transform(values, values.begin(), Clamped);
    constants.Define(ConstantType::Float, reg, values);
}

} // namespace

uint32_t DefinedConstants::PlaceOf(ConstantType type, uint32_t reg)
{
    const auto number = static_cast<uint32_t>(type);
    // Without this test a register that is too high would land among the constants of the next
    // type. kMost stands for no place, and both Define and Find check for it.
    if (reg >= kConstantsOfType[number])
        return kMost;
    // The types lie one behind another, so register 3 of type 1 is at kConstantsOfType[0] + 3.
    for (uint32_t i = 0; i < number; ++i)
        reg += kConstantsOfType[i];
    return reg;
}

void DefinedConstants::Define(ConstantType type, uint32_t reg, std::span<const uint32_t, 4> values)
{
    const uint32_t place = PlaceOf(type, reg);
    if (place == kMost)
        return;
    // A later definition of the same register replaces the earlier one.
    isDefined_.set(place);
    std::ranges::copy(values, values_[place]);
}

const uint32_t* DefinedConstants::Find(ConstantType type, uint32_t reg) const
{
    const uint32_t place = PlaceOf(type, reg);
    return place != kMost && isDefined_[place] ? values_[place] : nullptr;
}

void CollectConstants(std::span<const uint32_t> program, bool isClamped, DefinedConstants& constants)
{
    Reader reader(program);
    uint32_t helpers = 0;
    for (Instruction instruction; reader.Next(instruction);) {
        const Opcode opcode = instruction.Code();
        if (opcode == Def || opcode == DefI || opcode == DefB)
            Define(instruction, isClamped, constants);
        else
            helpers |= HelpersOf(instruction, reader.GetModel());
    }
    // Done after the whole program is read, so the helpers win over a definition of the same
    // register.
    for (uint32_t i = 0; i < std::size(kHelpers); ++i)
        if (helpers >> i & 1)
            constants.Define(ConstantType::Float, kHelpers[i].reg, kHelpers[i].values);
}

ErrorCode ConstantLists::Fill(const DefinedConstants& constants)
{
    ErrorCode status = ErrorCode::Success;
    // A failure doesn't end the loops; it is merged into the status that the caller has to check.
    for (uint32_t type = 0; type < kConstantTypes; ++type)
        for (uint32_t reg = 0; reg < kConstantsOfType[type]; ++reg)
            if (const uint32_t* values = constants.Find(static_cast<ConstantType>(type), reg))
                Merge(status, entries_[type].PushBack({reg, {values[0], values[1], values[2], values[3]}}));
    return status;
}

ErrorCode ConstantLists::CopyFrom(const ConstantLists& other)
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t type = 0; type < kConstantTypes; ++type) {
        Merge(status, entries_[type].Resize(other.entries_[type].Size()));
        // Without a successful resize the list may be too short for the elements.
        if (Ok(status))
            std::ranges::copy(other.entries_[type], entries_[type].begin());
    }
    return status;
}

} // namespace OXA::Tokens
