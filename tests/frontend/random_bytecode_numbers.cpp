// Statements of random programs on numbers of 16 and 64 bits, and on parts of integers.
#include "frontend/random_bytecode_parts.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Registers of these numbers are kept apart from the others: 17 and 18 hold doubles, 19 and 20
// short integers.
constexpr uint32_t kFirstDouble = 17, kDoubles = 2, kFirstShort = 19, kShorts = 2;
constexpr uint32_t kSignedShort = 4, kUnsignedShort = 5; // precisions
constexpr uint32_t kShortLimit = 255;                    // so that results fit, whatever their sign
// Doubles are cut to this size after additions and conversions from integers, so that repeated
// statements don't let them grow without limit.
constexpr double kMost = 64;

// A register holds two.
using Pair = std::array<double, 2>;
// The low dword comes first, so the first two components are one number and the last two the
// other.
Pair DoublesIn(const Dwords& bits)
{
    return {std::bit_cast<double>(bits[0] | uint64_t{bits[1]} << 32),
            std::bit_cast<double>(bits[2] | uint64_t{bits[3]} << 32)};
}
Dwords BitsOf(const Pair& values)
{
    Dwords bits;
    for (uint32_t i = 0; i < 2; ++i) {
        // Adding zero turns a negative zero into a positive one and changes no other number.
        // Expected registers and immediate operands therefore never have the bits of a negative
        // zero.
        const auto whole = std::bit_cast<uint64_t>(values[i] + 0.0);
        bits[2 * i] = static_cast<uint32_t>(whole);
        bits[2 * i + 1] = static_cast<uint32_t>(whole >> 32);
    }
    return bits;
}
// One operand token, then the four dwords of both numbers in the order of a register.
TokenList Immediates(const Pair& values)
{
    TokenList tokens = {2 | static_cast<uint32_t>(Immediate64) << 12};
    for (const uint32_t dword : BitsOf(values))
        tokens.push_back(dword);
    return tokens;
}

// The rows whose results may stay in double registers come first, and kStayingDoubles counts them.
// A new row of that sort has to go before the multiplication, and the count has to grow with it.
constexpr struct
{
    Opcode opcode;
    uint32_t sources;
    double (*compute)(double a, double b, double c);
} kDoubleOperations[] = {
    {Opcode::DMov, 1, [](double a, double, double) { return a; }},
    {Opcode::DAdd, 2, [](double a, double b, double) { return a + b; }},
    {Opcode::DMin, 2, [](double a, double b, double) { return std::min(a, b); }},
    {Opcode::DMax, 2, [](double a, double b, double) { return std::max(a, b); }},
    // Their results have more places, and become floats at once.
    {Opcode::DMul, 2, [](double a, double b, double) { return a * b; }},
    {Opcode::DFma, 3, [](double a, double b, double c) { return std::fma(a, b, c); }},
};
// DoubleOperation draws below this number if the result goes back to a double register, and from
// the whole table if it becomes a float.
constexpr uint32_t kStayingDoubles = 4;

constexpr struct
{
    Opcode opcode;
    bool (*holds)(double a, double b);
} kDoubleRelations[] = {
    {Opcode::DEq, [](double a, double b) { return a == b; }},
    {Opcode::DNe, [](double a, double b) { return a != b; }},
    {Opcode::DLt, [](double a, double b) { return a < b; }},
    {Opcode::DGe, [](double a, double b) { return a >= b; }},
};

int32_t S(uint32_t value) { return static_cast<int32_t>(value); }
// Computed with 32 bits here, while the chip may use 16. The results of sums, products and left
// shifts agree in their low bits, and ShortOperation keeps only the lowest eight. Of a swap, this
// is the first of two results.
constexpr struct
{
    Opcode opcode;
    uint32_t sources;
    uint32_t (*compute)(uint32_t a, uint32_t b, uint32_t c);
} kShortOperations[] = {
    {Opcode::Mov, 1, [](uint32_t a, uint32_t, uint32_t) { return a; }},
    {Opcode::MovC, 3, [](uint32_t a, uint32_t b, uint32_t c) { return a != 0 ? b : c; }},
    {Opcode::SwapC, 3, [](uint32_t a, uint32_t b, uint32_t c) { return a != 0 ? c : b; }},
    {Opcode::IAdd, 2, [](uint32_t a, uint32_t b, uint32_t) { return a + b; }},
    {Opcode::IMad, 3, [](uint32_t a, uint32_t b, uint32_t c) { return a * b + c; }},
    {Opcode::IMin, 2, [](uint32_t a, uint32_t b, uint32_t) { return S(a) < S(b) ? a : b; }},
    {Opcode::UMax, 2, [](uint32_t a, uint32_t b, uint32_t) { return std::max(a, b); }},
    {Opcode::And, 2, [](uint32_t a, uint32_t b, uint32_t) { return a & b; }},
    {Opcode::Or, 2, [](uint32_t a, uint32_t b, uint32_t) { return a | b; }},
    {Opcode::Xor, 2, [](uint32_t a, uint32_t b, uint32_t) { return a ^ b; }},
    {Opcode::IShl, 2, [](uint32_t a, uint32_t b, uint32_t) { return a << b % 32; }},
    {Opcode::IShr, 2, [](uint32_t a, uint32_t b, uint32_t) { return static_cast<uint32_t>(S(a) >> b % 32); }},
    {Opcode::INeg, 1, [](uint32_t a, uint32_t, uint32_t) { return 0 - a; }},
    {Opcode::Not, 1, [](uint32_t a, uint32_t, uint32_t) { return ~a; }},
};

// Of a power of two, or of a number below 4.
struct MathRow
{
    // Operands come from two or three bits of an integer. If isPower is set, they are 2 to the
    // power of those bits, else the bits themselves as a number. Operations that don't take a sign
    // may get an absolute value, which changes nothing here.
    Opcode opcode;
    bool isPower;
    bool isRoot; // whose power is even
    bool takesSign;
    float (*compute)(float a, bool isSecond); // of two results
};
// The operands are chosen so that the exact results are simple: a root of 1, 4, 16 or 64, or a
// logarithm of 1, 2, 4 or 8. What chips add by their own rounding is dealt with in Rounded.
constexpr MathRow kMathOperations[] = {
    {Opcode::Rcp, true, false, true, [](float a, bool) { return 1 / a; }},
    {Opcode::Exp, false, false, true, [](float a, bool) { return std::exp2(a); }},
    {Opcode::Log, true, false, false, [](float a, bool) { return std::log2(a); }},
    {Opcode::Sqrt, true, true, false, [](float a, bool) { return std::sqrt(a); }},
    {Opcode::Rsq, true, true, false, [](float a, bool) { return 1 / std::sqrt(a); }},
    {Opcode::SinCos, false, false, true, // of quarters of a turn
     [](float a, bool isCosine) {
         // The sine after 0, 1, 2, 3 and 4 quarters. A cosine is the sine one quarter later, hence
         // the fifth entry for the cosine of 3.
         constexpr float kSines[] = {0, 1, 0, -1, 0};
         const float sine = kSines[static_cast<int>(std::abs(a)) + isCosine];
         // The table is read with the absolute value. A sine changes its sign with its operand, a
         // cosine does not.
         return a < 0 && !isCosine ? -sine : sine;
     }},
};

} // namespace

// Gives the registers their first values. The overload for a lane expects the same ones and has to
// change along with this.
void RandomBytecode::BeginNumbers()
{
    // The first two floats of register i become the two doubles of a register. Without support for
    // doubles the loop adds nothing.
    for (uint32_t i = 0; i < kDoubles && HasDoubles(); ++i)
        program_->Add(Opcode::FToD, {Masked(Temp, kFirstDouble + i), Swizzled(Temp, i)});
    for (uint32_t i = 0; i < kShorts; ++i)
        program_->Add(Opcode::Mov, {Modified(Masked(Temp, kFirstShort + i), 0, kSignedShort), Immediate(i)});
}
// Sets the doubles even for programs that have none, where the statements on them are of no
// concern.
void RandomBytecode::BeginNumbers(LaneState& lane)
{
    for (uint32_t i = 0; i < kDoubles; ++i)
        lane.temps[kFirstDouble + i] = BitsOf({F(lane.temps[i][0]), F(lane.temps[i][1])});
    for (uint32_t i = 0; i < kShorts; ++i)
        lane.temps[kFirstShort + i].fill(i);
}

LaneStep RandomBytecode::DoubleOperation()
{
    // An operand as the program names it, together with a function that reads the same two numbers
    // from the expected registers.
    struct Wide
    {
        TokenList token;
        std::function<Pair(const LaneState&)> read;
    };
    // A quarter of the operands are immediate, the others are registers with a swizzle and perhaps
    // a sign.
    const auto source = [&]() -> Wide {
        if (Below(4) == 0) {
            constexpr double kValues[] = {0, 1, -1, 0.5, 3, -2.25, 1.0 / 3, 64};
            const Pair values = {kValues[Below(8)], kValues[Below(8)]};
            return {Immediates(values), [=](const LaneState&) { return values; }};
        }
        // Both dwords of a number must stay together and in order, so these are the four swizzles
        // that keep, exchange or repeat whole numbers.
        constexpr uint8_t kSwizzles[] = {SShaderSwizzle::Of(0, 1, 2, 3), SShaderSwizzle::Of(2, 3, 0, 1),
                                         SShaderSwizzle::Of(0, 1, 0, 1), SShaderSwizzle::Of(2, 3, 2, 3)};
        const uint32_t reg = kFirstDouble + Below(kDoubles), modifier = Below(3) == 0 ? Below(4) : 0;
        const uint8_t swizzle = kSwizzles[Below(4)];
        TokenList token = Swizzled(Temp, reg, swizzle);
        if (modifier)
            token = Modified(token, modifier);
        return {token, [=](const LaneState& lane) {
                    Pair values = DoublesIn(Swizzled(lane.temps[reg], swizzle));
                    for (double& value : values) {
                        // The absolute value comes before the negation, so both together give a
                        // number that is never positive.
                        value = modifier & 2 ? std::abs(value) : value;
                        value = modifier & 1 ? -value : value;
                    }
                    return values;
                }};
    };
    // Bit 0 stands for the first number and bit 1 for the second one, and each covers two
    // components: 1 gives the mask 3, 2 gives 12 and 3 gives 15.
    const uint32_t into = kFirstDouble + Below(kDoubles), parts = 1 + Below(3);
    const uint32_t wideMask = (parts & 1 ? 3 : 0) | (parts & 2 ? 12 : 0);
    // One component gets the first number; of two, the second one gets the other number.
    const uint32_t first = Below(4), second = Below(4), mask = 1 << first | 1 << second;
    // Spreads two results over four components. With 3 and 1 drawn, the mask has the second and
    // fourth component: the lower one gets the first result and the upper one the second. If both
    // draws are the same, that single component gets the first.
    const auto narrow = [=](const auto& values) {
        Dwords results;
        results.fill(values[1]);
        results[std::min(first, second)] = values[0];
        return results;
    };
    // All three are drawn in any case, even if the operation then takes fewer of them.
    Wide a = source(), b = source();
    const Wide c = source();
    // Has to follow the instruction that wrote the register, and touches no more than the numbers
    // written by it. The expected values are clamped in the same way.
    const auto limit = [&] { // what the register holds
        const TokenList target = Masked(Temp, into, wideMask), value = Swizzled(Temp, into);
        program_->Add(Opcode::DMin, {target, value, Immediates({kMost, kMost})});
        program_->Add(Opcode::DMax, {target, value, Immediates({-kMost, -kMost})});
    };
    switch (Below(9)) {
    case 0: { // from floats
        const Source from = Float();
        program_->Add(Opcode::FToD, {Masked(Temp, into, wideMask), from.token});
        return Store(into, wideMask, [=](const LaneState& lane) {
            const Dwords values = from.read(lane);
            return BitsOf({F(values[0]), F(values[1])});
        });
    }
    case 1: {
        const auto& relation = kDoubleRelations[Below(4)];
        if (Below(2)) { // denormal numbers are no zeros
            // The smallest normal double is 2 to the power of -1022, so products with this are
            // denormal. They are compared with zero, which tells whether the chip keeps them:
            // flushed to zero, a small positive number would count as equal to it.
            constexpr double kTiny = 0x1p-1070;
            program_->Add(Opcode::DMul, {Masked(Temp, kScratch), a.token, Immediates({kTiny, kTiny})});
            // The new function holds a copy of the old operand, so replacing the variable doesn't
            // make it refer to itself.
            a = {Swizzled(Temp, kScratch), [a](const LaneState& lane) {
                     const Pair values = a.read(lane);
                     return Pair{values[0] * kTiny, values[1] * kTiny};
                 }};
            b = {Immediates({0, 0}), [](const LaneState&) { return Pair{}; }};
        }
        program_->Add(relation.opcode,
                      {Masked(Temp, kFirstInteger + into - kFirstDouble, mask), a.token, b.token});
        // True is a dword of all ones, false is zero. The relation is captured by reference, which
        // outlives this call because the table is static.
        return Store(kFirstInteger + into - kFirstDouble, mask, [=, &relation](const LaneState& lane) {
            const Pair left = a.read(lane), right = b.read(lane);
            return narrow(std::array{relation.holds(left[0], right[0]) ? ~0u : 0,
                                     relation.holds(left[1], right[1]) ? ~0u : 0});
        });
    }
    case 2: {
        const uint32_t condition = kFirstInteger + Below(kNumbers);
        program_->Add(Opcode::DMovC,
                      {Masked(Temp, into, wideMask), Swizzled(Temp, condition), a.token, b.token});
        // The first two components of the condition decide, one for each number, and not the four
        // that a number's dwords would suggest.
        return Store(into, wideMask, [=](const LaneState& lane) {
            const Pair left = a.read(lane), right = b.read(lane);
            return BitsOf({lane.temps[condition][0] ? left[0] : right[0],
                           lane.temps[condition][1] ? left[1] : right[1]});
        });
    }
    case 3: {
        const auto& operation = kDoubleOperations[Below(kStayingDoubles)];
        std::vector<TokenList> operands = {Masked(Temp, into, wideMask), a.token, b.token};
        // Cuts off the operands that the operation doesn't take. A move keeps one source, the
        // others two.
        operands.resize(1 + operation.sources);
        program_->Add(operation.opcode, operands);
        // A sum of two numbers of 64 would be 128, and adding it to itself again and again would
        // soon leave the range in which conversions are exact.
        limit();
        return Store(into, wideMask, [=, &operation](const LaneState& lane) {
            const Pair left = a.read(lane), right = b.read(lane);
            Pair results;
            // None of the operations that stay double takes a third operand, so zero stands for
            // it.
            for (uint32_t i = 0; i < 2; ++i)
                results[i] = std::clamp(operation.compute(left[i], right[i], 0), -kMost, kMost);
            return BitsOf(results);
        });
    }
    case 4: { // from integers
        const bool isSigned = Below(2) == 0;
        const Source from = Integer(false, isSigned);
        program_->Add(isSigned ? Opcode::IToD : Opcode::UToD, {Masked(Temp, into, wideMask), from.token});
        // Any dword converts exactly to a double but may be huge. 0xFFFFFFFF is -1 as a signed
        // integer, and 4294967295 as an unsigned one, which becomes 64.
        limit();
        return Store(into, wideMask, [=](const LaneState& lane) {
            const Dwords values = from.read(lane);
            const auto number = [&](uint32_t i) {
                const double value = isSigned ? static_cast<double>(S(values[i])) : values[i];
                return std::clamp(value, -kMost, kMost);
            };
            return BitsOf({number(0), number(1)});
        });
    }
    case 5: { // to integers
        const bool isSigned = Below(2) == 0;
        const uint32_t reg = AnyInteger();
        program_->Add(isSigned ? Opcode::DToI : Opcode::DToU, {Masked(Temp, reg, mask), a.token});
        return Store(reg, mask, [=](const LaneState& lane) {
            std::array<uint32_t, 2> results;
            for (uint32_t i = 0; i < 2; ++i) {
                const double value = a.read(lane)[i];
                // Conversions cut towards zero, and to unsigned integers they give zero for
                // negative numbers. So -2.25 becomes -2, or 0 if unsigned. The maximum comes first
                // since the cast alone would keep the negative number.
                results[i] =
                    static_cast<uint32_t>(static_cast<int32_t>(isSigned ? value : std::max(value, 0.0)));
            }
            return narrow(results);
        });
    }
    case 6: { // by a small number, which takes the place of the integer that it comes from
        const bool isReciprocal = Below(2) == 0;
        const uint32_t reg = AnyInteger();
        const TokenList divisor = Swizzled(Temp, kScratch);
        // Leaves 0 to 3 and then adds one, so the divisor is from 1 to 4 and never zero.
        program_->Add(Opcode::And, {Masked(Temp, kScratch), Swizzled(Temp, reg), Immediate(3)});
        program_->Add(Opcode::IAdd, {Masked(Temp, kScratch), divisor, Immediate(1)});
        // The integers in the first two components become two doubles that fill the whole
        // register, so source and target overlap.
        program_->Add(Opcode::UToD, {Masked(Temp, kScratch), divisor});
        if (isReciprocal)
            program_->Add(Opcode::DRcp, {Masked(Temp, kScratch), divisor});
        else
            program_->Add(Opcode::DDiv, {Masked(Temp, kScratch), a.token, divisor});
        program_->Add(Opcode::DToF, {Masked(Temp, kScratch, mask), divisor});
        // Thirds have no exact form, and chips may differ in the last places of a quotient, so the
        // result goes through Rounded.
        return Rounded(Below(kNumbers), mask, [=](const LaneState& lane) {
            const Pair dividends = isReciprocal ? Pair{1, 1} : a.read(lane);
            std::array<uint32_t, 2> results;
            // The divisor is computed again from the integer register. If that holds 6, the
            // divisor is (6 & 3) + 1 = 3.
            for (uint32_t i = 0; i < 2; ++i)
                results[i] = U(static_cast<float>(dividends[i] / ((lane.temps[reg][i] & 3) + 1)));
            return narrow(results);
        });
    }
    default:
        break;
    }
    // Products may have more places than a double register is expected to hold here, so the result
    // goes to the scratch register and on to a float. This is also where all three operands may be
    // used.
    const auto& operation = kDoubleOperations[Below(static_cast<uint32_t>(std::size(kDoubleOperations)))];
    std::vector<TokenList> operands = {Masked(Temp, kScratch), a.token, b.token, c.token};
    operands.resize(1 + operation.sources);
    program_->Add(operation.opcode, operands);
    program_->Add(Opcode::DToF, {Masked(Temp, kScratch, mask), Swizzled(Temp, kScratch)});
    // The expected value is rounded twice as well, first to a double and then to a float, just
    // like in the program.
    return Bounded(Below(kNumbers), mask, [=, &operation](const LaneState& lane) {
        const Pair x = a.read(lane), y = b.read(lane), z = c.read(lane);
        std::array<uint32_t, 2> results;
        for (uint32_t i = 0; i < 2; ++i)
            results[i] = U(static_cast<float>(operation.compute(x[i], y[i], z[i])));
        return narrow(results);
    });
}

// Of results that chips round in their own way. In truth they are quarters, or differ from all by more than
// what is added here, so that all chips find the same quarter below.
LaneStep RandomBytecode::Rounded(uint32_t reg, uint32_t mask, std::function<Dwords(const LaneState&)> compute)
{
    // If a chip gives slightly less than 0.75, adding 0.015625 lifts it above 0.75 again, while an
    // exact 0.75 stays well below the next quarter. Callers must leave their results in the
    // scratch register, in the components of the mask.
    constexpr float kAbove = 1.0f / 64;
    program_->Add(Opcode::Add, {Masked(Temp, kScratch, mask), Swizzled(Temp, kScratch),
                                Immediate(std::array{kAbove, kAbove, kAbove, kAbove})});
    // The expected value gets the same addition, so both enter Bounded alike.
    return Bounded(reg, mask, [=](const LaneState& lane) {
        Dwords values = compute(lane);
        for (uint32_t& value : values)
            value = U(F(value) + kAbove);
        return values;
    });
}

// What the math unit computes of small numbers.
LaneStep RandomBytecode::MathOperation()
{
    const MathRow& row = kMathOperations[Below(static_cast<uint32_t>(std::size(kMathOperations)))];
    // Half of the operands have no modifier. Where a negative operand would have no result, as
    // with a root or a logarithm, the only modifier is the absolute value.
    const uint32_t mask = 1 + Below(15), from = AnyInteger(), swizzle = Below(256),
                   modifier = Below(2)        ? 0
                              : row.takesSign ? Below(4)
                                              : 2,
                   precision = Below(4) == 0 ? kHalfPrecision : 0;
    const auto scratch = [&](uint32_t modifiers = 0) {
        return Modified(Swizzled(Temp, kScratch), modifiers, precision);
    };
    const auto into = [&](uint32_t written) {
        return Modified(Masked(Temp, kScratch, written), 0, precision);
    };
    // A mask of 6 leaves 0, 2, 4 or 6, and powers of two with an even exponent have a root without
    // a fraction.
    program_->Add(Opcode::And,
                  {Masked(Temp, kScratch), Swizzled(Temp, from, swizzle), Immediate(row.isRoot ? 6 : 3)});
    // Turns the bits into a power of two: 3 becomes 8, and for roots 6 becomes 64. The operand is
    // therefore never zero, which a reciprocal or a logarithm needs.
    if (row.isPower)
        program_->Add(Opcode::IShl, {Masked(Temp, kScratch), Immediate(1), Swizzled(Temp, kScratch)});
    program_->Add(Opcode::UToF, {into(15), Swizzled(Temp, kScratch)});
    // Each component of the mask gets either a sine or a cosine. For the other operations the
    // second part is empty and all components belong to the first.
    const uint32_t second = row.opcode == Opcode::SinCos ? Below(16) & mask : 0, first = mask & ~second;
    if (row.opcode == Opcode::SinCos) { // both may replace what they come from
        constexpr float kQuarter = 1.5707964f;
        // Angles are whole quarters of a turn. The factor is rounded, so sines that ought to be
        // zero come out as tiny numbers of either sign.
        program_->Add(Opcode::Mul,
                      {into(15), scratch(), Immediate(std::array{kQuarter, kQuarter, kQuarter, kQuarter})});
        // A result without components is left out by naming no register for it.
        program_->Add(row.opcode, {first ? into(first) : MakeOperand(Null, 0),
                                   second ? into(second) : MakeOperand(Null, 0), scratch(modifier)});
    } else {
        program_->Add(row.opcode, {into(mask), scratch(modifier)});
    }
    // Back to full precision, with which Rounded reads the register.
    if (precision)
        program_->Add(Opcode::Mov, {Masked(Temp, kScratch), scratch()});
    return Rounded(Below(kNumbers), mask, [=, &row](const LaneState& lane) {
        Dwords values = Swizzled(lane.temps[from], static_cast<uint8_t>(swizzle));
        for (uint32_t c = 0; c < 4; ++c) {
            // The same steps as in the program. For a reciprocal root and an integer of 13, 13 & 6
            // is 4, the operand is 16 and the result 0.25.
            const uint32_t number = values[c] & (row.isRoot ? 6 : 3);
            const float value = row.isPower ? static_cast<float>(1u << number) : static_cast<float>(number);
            // Only the negation matters here: the numbers are never negative, so an absolute value
            // leaves them as they are.
            values[c] = U(row.compute(modifier & 1 ? -value : value, (second >> c & 1) != 0));
        }
        return values;
    });
}

// A quotient of the program's numbers and a power of two.
LaneStep RandomBytecode::Division()
{
    const uint32_t mask = 1 + Below(15), from = AnyInteger();
    const bool isCut = Below(6) == 0, isNegated = Below(3) == 0;
    const Source dividend = Float();
    const TokenList divisor = Swizzled(Temp, kScratch);
    // The divisor is 1, 2, 4 or 8, so a quotient is exact in a float, and zero is never divided
    // by.
    program_->Add(Opcode::And, {Masked(Temp, kScratch), Swizzled(Temp, from), Immediate(3)});
    program_->Add(Opcode::IShl, {Masked(Temp, kScratch), Immediate(1), divisor});
    program_->Add(Opcode::UToF, {Masked(Temp, kScratch), divisor});
    // The control bit limits the quotient to the range from 0 to 1.
    program_->Add(Opcode::Div,
                  {Masked(Temp, kScratch, mask), dividend.token, isNegated ? Modified(divisor, 1) : divisor},
                  {.controls = isCut ? 1u << 13 : 0});
    return Rounded(Below(kNumbers), mask, [=](const LaneState& lane) {
        Dwords values = dividend.read(lane);
        for (uint32_t c = 0; c < 4; ++c) {
            const auto by = static_cast<float>(1u << (lane.temps[from][c] & 3));
            const float quotient = F(values[c]) / (isNegated ? -by : by);
            // The limit applies after the sign of the divisor. So 3 divided by -4 is -0.75, or 0
            // if it is cut.
            values[c] = U(isCut ? std::clamp(quotient, 0.0f, 1.0f) : quotient);
        }
        return values;
    });
}

LaneStep RandomBytecode::ShortOperation()
{
    // The precision is signed or unsigned at random. That makes no difference to the values, as
    // everything stored in these registers here is between 0 and 255.
    const uint32_t mask = 1 + Below(15), into = kFirstShort + Below(kShorts),
                   reg = kFirstInteger + Below(kNumbers), precision = kSignedShort + Below(2);
    const auto shortOf = [&](const TokenList& token) { return Modified(token, 0, precision); };
    const uint32_t kind = Below(5);
    // A half has 11 significant bits, so integers up to 1023 survive the way to a float and back
    // unchanged.
    if (kind == 4) { // as a float, which halves have whole
        constexpr uint32_t kWhole = 1023;
        const uint32_t from = kFirstShort + Below(kShorts), swizzle = Below(256);
        const auto halfOf = [](const TokenList& token) { return Modified(token, 0, kHalfPrecision); };
        program_->Add(Opcode::And, {shortOf(Masked(Temp, kScratch, mask)),
                                    shortOf(Swizzled(Temp, from, swizzle)), Immediate(kWhole)});
        program_->Add(Opcode::IToF,
                      {halfOf(Masked(Temp, kScratch, mask)), shortOf(Swizzled(Temp, kScratch))});
        program_->Add(Opcode::FToI, {shortOf(Masked(Temp, into, mask)), halfOf(Swizzled(Temp, kScratch))});
        return Store(into, mask, [=](const LaneState& lane) {
            Dwords values = Swizzled(lane.temps[from], static_cast<uint8_t>(swizzle));
            for (uint32_t& value : values)
                value &= kWhole;
            return values;
        });
    }
    if (kind == 0) { // there, or back
        // Masked while it still has 32 bits, so the move to fewer bits loses nothing.
        program_->Add(Opcode::And,
                      {Masked(Temp, kScratch, mask), Swizzled(Temp, reg), Immediate(kShortLimit)});
        program_->Add(Opcode::Mov, {shortOf(Masked(Temp, into, mask)), Swizzled(Temp, kScratch)});
        return Store(into, mask, [=](const LaneState& lane) {
            Dwords values = lane.temps[reg];
            for (uint32_t& value : values)
                value &= kShortLimit;
            return values;
        });
    }
    if (kind == 1) {
        // Extending by sign or by zeros gives the same dword, since the top bit of a short is
        // never set.
        program_->Add(Opcode::Mov, {Masked(Temp, reg, mask), shortOf(Swizzled(Temp, into))});
        return Store(reg, mask, [=](const LaneState& lane) { return lane.temps[into]; });
    }
    const auto& operation = kShortOperations[Below(static_cast<uint32_t>(std::size(kShortOperations)))];
    std::array<uint32_t, 3> from, swizzles;
    std::vector<TokenList> operands = {shortOf(Masked(Temp, into, mask))};
    // A swap has a second target. It goes to the scratch register and isn't compared.
    if (operation.opcode == Opcode::SwapC)
        operands.push_back(shortOf(Masked(Temp, kScratch, mask)));
    for (uint32_t i = 0; i < operation.sources; ++i) {
        from[i] = kFirstShort + Below(kShorts);
        swizzles[i] = Below(256);
        operands.push_back(shortOf(Swizzled(Temp, from[i], swizzles[i])));
    }
    program_->Add(operation.opcode, operands);
    // Brings the result back into the range that the next statement relies on. The negative of 1
    // is 0xFFFF with 16 bits and 0xFFFFFFFF with 32, and both become 255.
    program_->Add(Opcode::And,
                  {shortOf(Masked(Temp, into, mask)), shortOf(Swizzled(Temp, into)), Immediate(kShortLimit)});
    return Store(into, mask, [=, &operation](const LaneState& lane) {
        // Operands that the operation doesn't take stay zero, and its function ignores them.
        std::array<Dwords, 3> values{};
        for (uint32_t i = 0; i < operation.sources; ++i)
            values[i] = Swizzled(lane.temps[from[i]], static_cast<uint8_t>(swizzles[i]));
        Dwords results;
        for (uint32_t c = 0; c < 4; ++c)
            results[c] = operation.compute(values[0][c], values[1][c], values[2][c]) & kShortLimit;
        return results;
    });
}

// Floats as 16 bits, and such bits as floats.
LaneStep RandomBytecode::ConvertHalves()
{
    const uint32_t mask = 1 + Below(15), reg = Below(kNumbers), integer = kFirstInteger + Below(kNumbers);
    // Moves the exponent from a bias of 127 to one of 15, hence 112, and drops 13 bits of the
    // fraction. 1.0 is 0x3F800000, which becomes 0x07800000 and then 0x3C00. Zero is handled
    // apart, as the subtraction would wrap. Other numbers have to be within the normal range of
    // halves.
    const auto halfOf = [](float value) {
        const auto bits = std::bit_cast<uint32_t>(value);
        return value == 0 ? bits >> 16 : (bits >> 16 & 0x8000) | (((bits & 0x7FFFFFFF) - (112 << 23)) >> 13);
    };
    if (Below(2) == 0) {
        const Source from = Float();
        program_->Add(Opcode::F32ToF16, {Masked(Temp, integer, mask), from.token});
        // Removes the sign in the program too, because the expected value has none.
        program_->Add(Opcode::And, {Masked(Temp, integer, mask), Swizzled(Temp, integer), Immediate(0x7FFF)});
        return Store(integer, mask, [=](const LaneState& lane) {
            Dwords values = from.read(lane);
            for (uint32_t& value : values)
                value = halfOf(F(value)) & 0x7FFF; // zeros differ in their sign
            return values;
        });
    }
    // The exponent bits of the half 16.0. With any ten bits as its fraction, the number is between
    // 16 and 32, so neither a denormal number nor an infinity or NaN can come up.
    constexpr uint32_t kFraction = 0x3FF, kSixteen = 0x4C00;
    // Clears the exponent and keeps the sign and the fraction. The upper half of the dword also
    // stays, which the conversion has to ignore.
    program_->Add(Opcode::And,
                  {Masked(Temp, kScratch, mask), Swizzled(Temp, integer), Immediate(0xFFFF8000 | kFraction)});
    program_->Add(Opcode::Or, {Masked(Temp, kScratch, mask), Swizzled(Temp, kScratch), Immediate(kSixteen)});
    program_->Add(Opcode::F16ToF32, {Masked(Temp, kScratch, mask), Swizzled(Temp, kScratch)});
    // Conversion from a half is exact, so this needs no Rounded.
    return Bounded(reg, mask, [=](const LaneState& lane) {
        Dwords values = lane.temps[integer];
        for (uint32_t& value : values) {
            // A step of the fraction is 16 / 1024. For 0x8020 the fraction is 32, which gives
            // 16.5, and the sign makes it -16.5.
            const float size = 16 + static_cast<float>(value & kFraction) / 64;
            value = U(value & 0x8000 ? -size : size);
        }
        return values;
    });
}

LaneStep RandomBytecode::InsertBits()
{
    const uint32_t mask = 1 + Below(15), reg = kFirstInteger + Below(kNumbers);
    // Width and offset may be any integers, as the instruction takes only their lowest five bits.
    const Source width = Integer(), offset = Integer(), value = Integer(), base = Integer();
    program_->Add(Opcode::Bfi, {Masked(Temp, reg, mask), width.token, offset.token, value.token, base.token});
    return Store(reg, mask, [=](const LaneState& lane) {
        const Dwords widths = width.read(lane), offsets = offset.read(lane), values = value.read(lane);
        Dwords results = base.read(lane);
        for (uint32_t c = 0; c < 4; ++c) {
            // With a width of 4 and an offset of 8 the field is 0xF00, so a value of 5 and a base
            // of 0xFFFF give 0xF5FF. A width of zero leaves an empty field and thus the base. What
            // would go beyond bit 31 is shifted out.
            const uint32_t field = ((1u << (widths[c] & 31)) - 1) << (offsets[c] & 31);
            results[c] = (values[c] << (offsets[c] & 31) & field) | (results[c] & ~field);
        }
        return results;
    });
}

LaneStep RandomBytecode::Swap()
{
    const uint32_t condition = AnyInteger();
    // One instruction writes both results, so their targets are chosen together.
    const TwoResults results = ChooseResults();
    const Source a = Integer(), b = Integer();
    program_->Add(Opcode::SwapC,
                  {results.Operand(0), results.Operand(1), Swizzled(Temp, condition), a.token, b.token});
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) {
            LaneState& lane = state.lanes[i];
            // Sources and condition are copied before anything is written, as a target may be one
            // of their registers.
            const Dwords left = a.read(lane), right = b.read(lane), swaps = lane.temps[condition];
            // Each component decides for itself, and any value but zero swaps.
            for (uint32_t c = 0; c < 4; ++c)
                results.Write(lane, c, {swaps[c] ? right[c] : left[c], swaps[c] ? left[c] : right[c]});
        });
    };
}

} // namespace OXA::TestTools
