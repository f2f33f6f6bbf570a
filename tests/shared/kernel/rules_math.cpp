// Which types and how many lanes the units for arithmetic take.
#include "shared/kernel/rules.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

constexpr unsigned kFirstLogic = 4, kLastLogic = 12, kMath = 56, kAdd = 64, kMultiplyAccumulate = 72,
                   kMultiplyHigh = 73;
constexpr unsigned kDivide = 9, kPower = 10, kQuotient = 12, kRemainder = 13, kMacroDivide = 14;

bool IsThreeSource(const Instruction& i) { return i.form == Instruction::Form::ThreeSource; }
bool IsMath(const Instruction& i) { return i.opcode == kMath; }
bool IsIntegerMath(const Instruction& i)
{
    return IsMath(i) && (i.function == kQuotient || i.function == kRemainder);
}
bool IsNull(const Source& source)
{
    return source.file == File::Architecture && (source.reg & 0xF0) == kNullRegister;
}

// Rows of small immediates have the codes of other types.
bool TakesFloats(const Source& source)
{
    if (source.file == File::Immediate && !source.immediate64)
        return source.type == Type::F32 || source.type == Type::ImmediateF16 || source.type == Type::S8;
    return IsFloat(source.type);
}

bool IsAccumulator(const auto& operand)
{
    return operand.file == File::Architecture && (operand.reg & 0xF0) == kAccumulator && !operand.indirect;
}
bool TouchesAccumulator(const Instruction& i)
{
    return !i.IsSend() && !i.jumpTarget &&
           (i.accumulatorWrite || i.opcode == kMultiplyAccumulate || i.opcode == kMultiplyHigh ||
            (i.destination && IsAccumulator(*i.destination)) ||
            std::ranges::any_of(i.sources, [](const Source& source) { return IsAccumulator(source); }));
}

const InstructionRule kRules[] = {
    {"floats don't meet integers",
     [](const Instruction& i, const KernelChip&) {
         return i.opcode >= kAdd && i.sources.size() > 1 &&
                std::ranges::any_of(i.sources, [&](const Source& source) {
                    return TakesFloats(source) != TakesFloats(i.sources[0]);
                });
     }},
    {"logic takes integers",
     [](const Instruction& i, const KernelChip&) {
         return i.opcode >= kFirstLogic && i.opcode <= kLastLogic &&
                std::ranges::any_of(i.sources, [](const Source& source) {
                    return source.file != File::Immediate && IsFloat(source.type);
                });
     }},
    {"before FamC, three sources have the type of the result",
     [](const Instruction& i, const KernelChip& chip) {
         return IsThreeSource(i) && !IsNew(chip.family) &&
                IsFloat(i.sources[0].type) != IsFloat(i.destination->type);
     }},
    {"FamA takes three sources for eight lanes",
     [](const Instruction& i, const KernelChip& chip) {
         return IsThreeSource(i) && chip.family == Family::A && i.executionSize > 8;
     }},
    {"functions of one number have no second one",
     [](const Instruction& i, const KernelChip&) {
         const bool hasTwo = i.function == kDivide || i.function == kPower || i.function == kQuotient ||
                             i.function == kRemainder || i.function == kMacroDivide;
         return IsMath(i) && IsNull(i.sources[1]) == hasTwo;
     }},
    {"functions of halves take them as vectors, for eight lanes",
     [](const Instruction& i, const KernelChip&) {
         const auto isHalf = [](const auto& operand) {
             return operand.file == File::General && operand.type == Type::F16;
         };
         return IsMath(i) && (isHalf(*i.destination) || std::ranges::any_of(i.sources, isHalf)) &&
                (i.executionSize > 8 || i.form != Instruction::Form::Align16);
     },
     Extent::Kernel},
    {"integers are divided for eight lanes",
     [](const Instruction& i, const KernelChip&) { return IsIntegerMath(i) && i.executionSize > 8; }},
    {"integers are divided as they are",
     [](const Instruction& i, const KernelChip&) {
         return IsIntegerMath(i) && std::ranges::any_of(i.sources, [](const Source& source) {
                    return IsFloat(source.type) || source.negate || source.absolute;
                });
     },
     Extent::Kernel},
    {"other functions take floats",
     [](const Instruction& i, const KernelChip&) {
         return IsMath(i) && !IsIntegerMath(i) && !IsFloat(i.sources[0].type);
     }},
    {"the accumulator has eight lanes of integers",
     [](const Instruction& i, const KernelChip&) {
         return TouchesAccumulator(i) && i.executionSize > 8 && !IsFloat(i.destination->type);
     }},
    {"before FamC, the accumulator serves the lower half of sixteen lanes",
     [](const Instruction& i, const KernelChip& chip) {
         return TouchesAccumulator(i) && !IsNew(chip.family) && i.firstChannel % 16 != 0 &&
                !IsFloat(i.destination->type);
     },
     Extent::Kernel},
    {"this chip's accumulator has eight lanes",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::AccumulatorInHalves) && TouchesAccumulator(i) && i.executionSize > 8;
     }},
};

} // namespace

const std::span<const InstructionRule> kMathRules = kRules;

} // namespace OXA::TestTools
