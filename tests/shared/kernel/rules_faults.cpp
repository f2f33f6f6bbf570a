// What single products get wrong, and kernels for them avoid.
#include "shared/kernel/operand_places.h"
#include "shared/kernel/rules.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

constexpr unsigned kMove = 1, kSelect = 2, kCompare = 16, kCompareNan = 17, kSelectByZero = 18, kMath = 56,
                   kMultiply = 65, kDot2 = 87;
constexpr unsigned kLogarithm = 2, kDivide = 9, kPower = 10, kMacroDivide = 14, kMacroRsqrt = 15;
constexpr unsigned kSampler = 2, kFamDHeader = 1 << 19, kHalves = 1 << 30;

bool IsCompare(const Instruction& i) { return i.opcode == kCompare || i.opcode == kCompareNan; }
bool IsBitField(const Instruction& i) { return i.opcode == 25 || i.opcode == 26; }
bool IsFunction(const Instruction& i, unsigned function)
{
    return i.opcode == kMath && i.function == function;
}
bool HasNoResult(const Instruction& i)
{
    return i.destination->file == File::Architecture && (i.destination->reg & 0xF0) == kNullRegister;
}
bool HasOneValue(const Instruction& i)
{
    const std::optional<OperandPlace> place = PlaceOf(i, 1);
    return place && place->isShared;
}
bool MixesHalves(const Instruction& i)
{
    const bool isHalf = i.destination->type == Type::F16;
    return std::ranges::any_of(i.sources, [&](const Source& source) {
        return source.file == File::General && (source.type == Type::F16) != isHalf;
    });
}

const InstructionRule kRules[] = {
    // One value for all lanes gives both halves the same flags.
    {"this chip compares for eight lanes",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::FlagWritesInHalves) && IsCompare(i) && i.executionSize > 8 &&
                !HasOneValue(i);
     }},
    {"this chip lets the thread switch where a compare has no result",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::SwitchAfterFlagCompare) && IsCompare(i) && HasNoResult(i) &&
                i.threadControl != 2;
     }},
    {"this chip takes three sources for eight lanes",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::ThreeSourcesInHalves) && i.form == Instruction::Form::ThreeSource &&
                i.executionSize > 8;
     }},
    // Sums and products take them as they are.
    {"this chip makes whole numbers of halves for eight lanes",
     [](const Instruction& i, const KernelChip& chip) {
         const bool chooses = i.opcode == kMove || i.opcode == kSelect || IsCompare(i);
         return chip.Has(Workaround::MixedPackingInHalves) && chooses && i.executionSize > 8 &&
                i.destination->file == File::General && i.destination->type == Type::F32 && MixesHalves(i);
     }},
    {"this chip rounds to halves side by side for eight lanes",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::NoRoundedHalvesAtSimd16) && i.executionSize == 16 && i.destination &&
                i.destination->file == File::General && i.destination->type == Type::F16 &&
                i.destination->horizontalStride == 1 && MixesHalves(i);
     },
     Extent::Kernel},
    {"this chip makes bit fields for eight lanes",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::BitFieldInsertInHalves) && IsBitField(i) && i.executionSize > 8;
     }},
    {"this chip has no sum of two products",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::Dot2AsDot3) && i.opcode == kDot2;
     }},
    {"this chip has no select by comparison with zero",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::NoSelectByZeroCompare) && i.opcode == kSelectByZero;
     },
     Extent::Kernel},
    {"this chip makes halves of floats lane by lane",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::FloatToHalfAlign1) && i.opcode == kMove &&
                i.form == Instruction::Form::Align16 && i.destination->type == Type::F16 &&
                i.sources[0].type == Type::F32;
     }},
    {"this chip has no powers",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::PowerThroughLogarithm) && IsFunction(i, kPower);
     },
     Extent::Kernel},
    {"this chip has no macros for divisions and roots",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::NoMacroDivide) &&
                (IsFunction(i, kMacroDivide) || IsFunction(i, kMacroRsqrt));
     }},
    {"this chip takes logarithms, powers and quotients of one size",
     [](const Instruction& i, const KernelChip& chip) {
         return ((chip.Has(Workaround::LogarithmOfOneSize) && IsFunction(i, kLogarithm)) ||
                 (chip.Has(Workaround::PowerOfOneSize) && IsFunction(i, kPower)) ||
                 (chip.Has(Workaround::DivisionOfOneSize) && IsFunction(i, kDivide))) &&
                MixesHalves(i);
     },
     Extent::Kernel},
    {"this chip chooses among halves as they are",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::NoSignedHalvesInChoices) && i.opcode == kSelect &&
                std::ranges::any_of(i.sources, [](const Source& source) {
                    return source.type == Type::F16 && (source.negate || source.absolute);
                });
     },
     Extent::Kernel},
    {"this chip takes no half as the second immediate",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::NoHalfSecondImmediate) && i.sources.size() == 2 && !i.IsSend() &&
                i.sources[1].file == File::Immediate && i.sources[1].type == Type::ImmediateF16;
     },
     Extent::Kernel},
    {"this chip has no immediates of 64 bits",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::Immediate64InParts) &&
                std::ranges::any_of(i.sources, &Source::immediate64);
     }},
    {"this chip multiplies whole integers by plain ones",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::NoWideMultiplyModifiers) && i.opcode == kMultiply &&
                i.destination->file == File::Architecture && (i.sources[1].negate || i.sources[1].absolute);
     }},
    {"this chip compares no texels with gradients",
     [](const Instruction& i, const KernelChip& chip) {
         constexpr unsigned kCompareWithGradients = 20;
         return chip.Has(Workaround::GradientCompareEmulated) && i.IsSend() && i.function == kSampler &&
                i.descriptor && (*i.descriptor >> 12 & 31) == kCompareWithGradients;
     }},
    {"this chip returns halves to sixteen lanes that sent a header",
     [](const Instruction& i, const KernelChip& chip) {
         return chip.Has(Workaround::PackedSampleNeedsHeader) && chip.family == Family::D && i.IsSend() &&
                i.function == kSampler && i.descriptor && i.executionSize == 16 &&
                (*i.descriptor & kHalves) != 0 && (*i.descriptor & kFamDHeader) == 0;
     }},
};

} // namespace

const std::span<const InstructionRule> kFaultRules = kRules;

} // namespace OXA::TestTools
