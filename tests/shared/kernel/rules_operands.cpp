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

// The size of what an instruction computes with, by which it finds the places of its results. None for bits
// that only move.
unsigned ComputedBytes(const Instruction& i)
{
    unsigned widest = 0;
    bool onlyMoves = i.opcode == kMove;
    for (const Source& source : i.sources) {
        if (source.file == File::Architecture && (source.reg & 0xF0) == kNullRegister)
            continue;
        const bool isVector =
            source.file == File::Immediate && (source.type == Type::U8 || source.type == Type::F64);
        widest = std::max(widest, isVector ? 2 : SizeOf(source.type));
        onlyMoves &= source.type == i.destination->type && !source.negate && !source.absolute;
    }
    const bool countsHalves = widest == 8 && CountsHalves(i);
    return onlyMoves || countsHalves ? 0 : widest;
}
bool PacksResult(const Instruction& i, const KernelChip& chip)
{
    const bool isNewest = chip.family == Family::D || chip.product == ProductFamily::TUL;
    return isNewest && SizeOf(i.destination->type) == 2 &&
           (i.destination->type == Type::F16 || i.opcode == kMove);
}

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
    {"narrow results lie as far apart as what they are computed from",
     [](const Instruction& i, const KernelChip& chip) {
         const std::optional<OperandPlace> result = PlaceOf(i, 0);
         return !i.IsSend() && i.form == Instruction::Form::Align1 && result && i.executionSize > 1 &&
                !PacksResult(i, chip) &&
                SizeOf(i.destination->type) * i.destination->horizontalStride < ComputedBytes(i);
     }},
    {"one source at most lies at an address",
     [](const Instruction& i, const KernelChip&) {
         return std::ranges::count_if(i.sources, &Source::indirect) > 1;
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
