// The fields of single instructions: what each opcode takes of them, and what must be zero.
#include "shared/kernel/rules.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

constexpr unsigned kSelect = 2, kFirstLogic = 4, kLastLogic = 12, kCompare = 16, kCompareNan = 17,
                   kSelectByZero = 18, kMath = 56, kAdd = 64, kFirstRounding = 67, kLastRounding = 71,
                   kLastArithmetic = 93;

bool IsLogic(const Instruction& i) { return i.opcode >= kFirstLogic && i.opcode <= kLastLogic; }
bool IsCompare(const Instruction& i) { return i.opcode == kCompare || i.opcode == kCompareNan; }
// Elsewhere the field names a function, or the unit that a message goes to.
bool HasCondition(const Instruction& i)
{
    return i.destination && !i.jumpTarget && !i.IsSend() && i.opcode != kMath;
}

// A bit for each code.
constexpr unsigned kNone = 1, kEquality = 0b110, kOrder = 0b1111000, kRounded = 1 << 7, kOverflow = 1 << 8,
                   kMinimumOrMaximum = 1 << 4 | 1 << 5;

// FamA counts the lanes of 64 bits twice.
bool HasHalfLanes(const Instruction& i)
{
    return i.family == Family::A &&
           ((i.destination && IsWide(i.destination->type)) ||
            std::ranges::any_of(i.sources, [](const Source& source) { return IsWide(source.type); }));
}

unsigned ConditionsOf(const Instruction& i)
{
    if (i.opcode == kSelect)
        return kNone | kMinimumOrMaximum;
    if (IsCompare(i) || i.opcode == kSelectByZero)
        return kEquality | kOrder;
    if (IsLogic(i)) // bits have no order
        return kNone | kEquality;
    if (i.opcode == 1 || i.opcode == kAdd || (i.opcode > kAdd && i.opcode <= kLastArithmetic))
        return kNone | kEquality | kOrder | (i.opcode == kAdd ? kOverflow : 0) |
               (i.opcode >= kFirstRounding && i.opcode <= kLastRounding ? kRounded : 0);
    return kNone;
}

const InstructionRule kRules[] = {
    {"finished code has no marks left",
     [](const Instruction& i, const KernelChip&) { return i.marker || (i.words[0] >> 30 & 1) != 0; }},
    {"a group of lanes begins at a multiple of its size",
     [](const Instruction& i, const KernelChip&) {
         const unsigned lanes = HasHalfLanes(i) ? i.executionSize / 2 : i.executionSize;
         return i.firstChannel % std::clamp(lanes, 4u, 16u) != 0;
     }},
    // They have the first half of a flag register and, without being told, the second.
    {"lanes from 16 on name flags by the register alone",
     [](const Instruction& i, const KernelChip&) {
         const bool hasFlag = i.predicate != 0 || (HasCondition(i) && i.function != 0 && i.opcode != kSelect);
         return hasFlag && i.firstChannel >= 16 && (i.flag & 1) != 0;
     }},
    {"branches go by the mask",
     [](const Instruction& i, const KernelChip&) {
         constexpr unsigned kBranch = 35, kCall = 44; // also for all lanes, whatever they say
         return i.jumpTarget && i.opcode != kBranch && i.opcode != kCall && i.noMask;
     }},
    {"an immediate of 16 bits stands in both halves",
     [](const Instruction& i, const KernelChip&) {
         return std::ranges::any_of(i.sources, [](const Source& source) {
             const bool isShort =
                 source.type == Type::U16 || source.type == Type::S16 || source.type == Type::ImmediateF16;
             return source.file == File::Immediate && isShort && !source.immediate64 &&
                    (source.immediate >> 16 & 0xFFFF) != (source.immediate & 0xFFFF);
         });
     }},
    {"an opcode has conditions of its own",
     [](const Instruction& i, const KernelChip&) {
         return HasCondition(i) && (ConditionsOf(i) >> i.function & 1) == 0;
     }},
    {"a select goes by a flag or by a condition",
     [](const Instruction& i, const KernelChip&) {
         return i.opcode == kSelect && (i.predicate != 0) == (i.function != 0);
     }},
    // Only those wait for others by themselves.
    {"messages alone keep the thread running",
     [](const Instruction& i, const KernelChip&) {
         return i.threadControl == 3 || (i.threadControl == 1 && !i.IsSend());
     }},
};

} // namespace

const std::span<const InstructionRule> kFormatRules = kRules;

} // namespace OXA::TestTools
