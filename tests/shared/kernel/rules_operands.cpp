// Registers of single instructions: how many an operand may cover, and how its lanes lie in them.
#include "shared/kernel/operand_places.h"
#include "shared/kernel/rules.h"

namespace OXA::TestTools {
namespace {

constexpr unsigned kMove = 1, kPlane = 90;

// Whether a test holds for one of the operands that lie in general registers, from a number on.
bool AnyPlace(const Instruction& i, auto test, unsigned first = 0)
{
    if (i.IsSend())
        return false;
    for (unsigned operand = first; operand <= i.sources.size(); ++operand)
        if (const std::optional<OperandPlace> place = PlaceOf(i, operand); place && test(*place))
            return true;
    return false;
}
bool AnySource(const Instruction& i, auto test) { return AnyPlace(i, test, 1); }

const InstructionRule kRules[] = {
    {"operands end with the last register",
     [](const Instruction& i, const KernelChip&) {
         return AnyPlace(i, [](const OperandPlace& place) { return place.end > 128 * kRegisterBytes; });
     }},
    {"an operand covers two registers at most",
     [](const Instruction& i, const KernelChip&) {
         return AnyPlace(i, [](const OperandPlace& place) { return place.Registers() > 2; });
     }},
    // The hardware runs such instructions as two. Moves take whatever stands side by side.
    {"an operand in two registers has half of its lanes in each",
     [](const Instruction& i, const KernelChip&) {
         return i.opcode != kMove && AnyPlace(i, [](const OperandPlace& place) {
                    return place.Registers() == 2 && !place.HasHalfInEach();
                });
     }},
    // Moves may pack their values.
    {"sixteen lanes read no more registers than they write",
     [](const Instruction& i, const KernelChip&) {
         const std::optional<OperandPlace> result = PlaceOf(i, 0);
         return i.executionSize == 16 && i.opcode != kMove && i.opcode != kPlane && result &&
                AnyPlace(i, [&](const OperandPlace& place) {
                    return !place.isShared && place.Registers() > result->Registers();
                });
     }},
    // It runs first.
    {"the lower half of the lanes writes nothing that the upper half reads",
     [](const Instruction& i, const KernelChip&) {
         const std::optional<OperandPlace> result = PlaceOf(i, 0);
         const auto isOverwritten = [&](const OperandPlace& source) {
             return source.upperFirst < result->lowerEnd && result->first < source.end;
         };
         return i.opcode != kPlane && result && result->Registers() == 2 && AnySource(i, isOverwritten);
     }},
    {"elements begin at a multiple of their size, and long ones at a dword",
     [](const Instruction& i, const KernelChip&) {
         return AnyPlace(
             i, [](const OperandPlace& place) { return place.first % std::min(place.bytes, 4u) != 0; });
     }},
    {"rows of a source fit into the instruction",
     [](const Instruction& i, const KernelChip&) {
         return i.form == Instruction::Form::Align1 &&
                std::ranges::any_of(i.sources, [&](const Source& source) {
                    return source.file != File::Immediate && !i.IsSend() && source.width > i.executionSize;
                });
     }},
    // Payloads and answers fill registers from their beginning.
    {"messages begin with a whole register",
     [](const Instruction& i, const KernelChip&) {
         return i.IsSend() && (i.sources[0].byte != 0 || i.destination->byte != 0);
     }},
    {"the address register has eight elements, and sixteen from FamC on",
     [](const Instruction& i, const KernelChip& chip) {
         const unsigned elements = IsNew(chip.family) ? 16 : 8;
         const auto reaches = [&](const auto& operand) {
             return operand.file == File::Architecture && (operand.reg & 0xF0) == kAddressRegister &&
                    !operand.indirect && operand.byte >= 2 * elements;
         };
         return (i.destination && reaches(*i.destination)) || std::ranges::any_of(i.sources, reaches);
     }},
    // What follows would run with the old modes.
    {"who touches the control register lets the thread switch",
     [](const Instruction& i, const KernelChip&) {
         const auto touches = [](const auto& operand) {
             return operand.file == File::Architecture && (operand.reg & 0xF0) == kControlRegister;
         };
         return i.threadControl != 2 && !i.IsSend() &&
                ((i.destination && touches(*i.destination)) || std::ranges::any_of(i.sources, touches));
     }},
};

} // namespace

const std::span<const InstructionRule> kOperandRules = kRules;

} // namespace OXA::TestTools
