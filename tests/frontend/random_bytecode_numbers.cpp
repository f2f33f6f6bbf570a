// Statements of random programs on numbers of 16 and 64 bits, and on parts of integers.
#include "frontend/random_bytecode_parts.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace OXA::TestTools {
namespace {

using enum OperandType;

constexpr uint32_t kFirstDouble = 17, kDoubles = 2, kFirstShort = 19, kShorts = 2;
constexpr uint32_t kSignedShort = 4, kUnsignedShort = 5; // precisions
constexpr uint32_t kShortLimit = 255;                    // so that results fit, whatever their sign
constexpr double kMost = 64;

// A register holds two.
using Pair = std::array<double, 2>;
Pair DoublesIn(const Dwords& bits)
{
    return {std::bit_cast<double>(bits[0] | uint64_t{bits[1]} << 32),
            std::bit_cast<double>(bits[2] | uint64_t{bits[3]} << 32)};
}
Dwords BitsOf(const Pair& values)
{
    Dwords bits;
    for (uint32_t i = 0; i < 2; ++i) {
        const auto whole = std::bit_cast<uint64_t>(values[i] + 0.0);
        bits[2 * i] = static_cast<uint32_t>(whole);
        bits[2 * i + 1] = static_cast<uint32_t>(whole >> 32);
    }
    return bits;
}
TokenList Immediates(const Pair& values)
{
    TokenList tokens = {2 | static_cast<uint32_t>(Immediate64) << 12};
    for (const uint32_t dword : BitsOf(values))
        tokens.push_back(dword);
    return tokens;
}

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

} // namespace

void RandomBytecode::BeginNumbers()
{
    for (uint32_t i = 0; i < kDoubles && HasDoubles(); ++i)
        program_->Add(Opcode::FToD, {Masked(Temp, kFirstDouble + i), Swizzled(Temp, i)});
    for (uint32_t i = 0; i < kShorts; ++i)
        program_->Add(Opcode::Mov, {Modified(Masked(Temp, kFirstShort + i), 0, kSignedShort), Immediate(i)});
}
void RandomBytecode::BeginNumbers(LaneState& lane)
{
    for (uint32_t i = 0; i < kDoubles; ++i)
        lane.temps[kFirstDouble + i] = BitsOf({F(lane.temps[i][0]), F(lane.temps[i][1])});
    for (uint32_t i = 0; i < kShorts; ++i)
        lane.temps[kFirstShort + i].fill(i);
}

LaneStep RandomBytecode::DoubleOperation()
{
    struct Wide
    {
        TokenList token;
        std::function<Pair(const LaneState&)> read;
    };
    const auto source = [&]() -> Wide {
        if (Below(4) == 0) {
            constexpr double kValues[] = {0, 1, -1, 0.5, 3, -2.25, 1.0 / 3, 64};
            const Pair values = {kValues[Below(8)], kValues[Below(8)]};
            return {Immediates(values), [=](const LaneState&) { return values; }};
        }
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
                        value = modifier & 2 ? std::abs(value) : value;
                        value = modifier & 1 ? -value : value;
                    }
                    return values;
                }};
    };
    const uint32_t into = kFirstDouble + Below(kDoubles), parts = 1 + Below(3);
    const uint32_t wideMask = (parts & 1 ? 3 : 0) | (parts & 2 ? 12 : 0);
    // One component gets the first number; of two, the second one gets the other number.
    const uint32_t first = Below(4), second = Below(4), mask = 1 << first | 1 << second;
    const auto narrow = [=](const auto& values) {
        Dwords results;
        results.fill(values[1]);
        results[std::min(first, second)] = values[0];
        return results;
    };
    Wide a = source(), b = source();
    const Wide c = source();
    switch (Below(6)) {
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
            constexpr double kTiny = 0x1p-1070;
            program_->Add(Opcode::DMul, {Masked(Temp, kScratch), a.token, Immediates({kTiny, kTiny})});
            a = {Swizzled(Temp, kScratch), [a](const LaneState& lane) {
                     const Pair values = a.read(lane);
                     return Pair{values[0] * kTiny, values[1] * kTiny};
                 }};
            b = {Immediates({0, 0}), [](const LaneState&) { return Pair{}; }};
        }
        program_->Add(relation.opcode,
                      {Masked(Temp, kFirstInteger + into - kFirstDouble, mask), a.token, b.token});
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
        return Store(into, wideMask, [=](const LaneState& lane) {
            const Pair left = a.read(lane), right = b.read(lane);
            return BitsOf({lane.temps[condition][0] ? left[0] : right[0],
                           lane.temps[condition][1] ? left[1] : right[1]});
        });
    }
    case 3: {
        const auto& operation = kDoubleOperations[Below(kStayingDoubles)];
        std::vector<TokenList> operands = {Masked(Temp, into, wideMask), a.token, b.token};
        operands.resize(1 + operation.sources);
        program_->Add(operation.opcode, operands);
        const TokenList target = Masked(Temp, into, wideMask), value = Swizzled(Temp, into);
        program_->Add(Opcode::DMin, {target, value, Immediates({kMost, kMost})});
        program_->Add(Opcode::DMax, {target, value, Immediates({-kMost, -kMost})});
        return Store(into, wideMask, [=, &operation](const LaneState& lane) {
            const Pair left = a.read(lane), right = b.read(lane);
            Pair results;
            for (uint32_t i = 0; i < 2; ++i)
                results[i] = std::clamp(operation.compute(left[i], right[i], 0), -kMost, kMost);
            return BitsOf(results);
        });
    }
    default:
        break;
    }
    const auto& operation = kDoubleOperations[Below(static_cast<uint32_t>(std::size(kDoubleOperations)))];
    std::vector<TokenList> operands = {Masked(Temp, kScratch), a.token, b.token, c.token};
    operands.resize(1 + operation.sources);
    program_->Add(operation.opcode, operands);
    program_->Add(Opcode::DToF, {Masked(Temp, kScratch, mask), Swizzled(Temp, kScratch)});
    return Bounded(Below(kNumbers), mask, [=, &operation](const LaneState& lane) {
        const Pair x = a.read(lane), y = b.read(lane), z = c.read(lane);
        std::array<uint32_t, 2> results;
        for (uint32_t i = 0; i < 2; ++i)
            results[i] = U(static_cast<float>(operation.compute(x[i], y[i], z[i])));
        return narrow(results);
    });
}

LaneStep RandomBytecode::ShortOperation()
{
    const uint32_t mask = 1 + Below(15), into = kFirstShort + Below(kShorts),
                   reg = kFirstInteger + Below(kNumbers), precision = kSignedShort + Below(2);
    const auto shortOf = [&](const TokenList& token) { return Modified(token, 0, precision); };
    const uint32_t kind = Below(5);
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
        program_->Add(Opcode::Mov, {Masked(Temp, reg, mask), shortOf(Swizzled(Temp, into))});
        return Store(reg, mask, [=](const LaneState& lane) { return lane.temps[into]; });
    }
    const auto& operation = kShortOperations[Below(static_cast<uint32_t>(std::size(kShortOperations)))];
    std::array<uint32_t, 3> from, swizzles;
    std::vector<TokenList> operands = {shortOf(Masked(Temp, into, mask))};
    if (operation.opcode == Opcode::SwapC)
        operands.push_back(shortOf(Masked(Temp, kScratch, mask)));
    for (uint32_t i = 0; i < operation.sources; ++i) {
        from[i] = kFirstShort + Below(kShorts);
        swizzles[i] = Below(256);
        operands.push_back(shortOf(Swizzled(Temp, from[i], swizzles[i])));
    }
    program_->Add(operation.opcode, operands);
    program_->Add(Opcode::And,
                  {shortOf(Masked(Temp, into, mask)), shortOf(Swizzled(Temp, into)), Immediate(kShortLimit)});
    return Store(into, mask, [=, &operation](const LaneState& lane) {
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
    const auto halfOf = [](float value) {
        const auto bits = std::bit_cast<uint32_t>(value);
        return value == 0 ? bits >> 16 : (bits >> 16 & 0x8000) | (((bits & 0x7FFFFFFF) - (112 << 23)) >> 13);
    };
    if (Below(2) == 0) {
        const Source from = Float();
        program_->Add(Opcode::F32ToF16, {Masked(Temp, integer, mask), from.token});
        program_->Add(Opcode::And, {Masked(Temp, integer, mask), Swizzled(Temp, integer), Immediate(0x7FFF)});
        return Store(integer, mask, [=](const LaneState& lane) {
            Dwords values = from.read(lane);
            for (uint32_t& value : values)
                value = halfOf(F(value)) & 0x7FFF; // zeros differ in their sign
            return values;
        });
    }
    constexpr uint32_t kFraction = 0x3FF, kSixteen = 0x4C00;
    program_->Add(Opcode::And,
                  {Masked(Temp, kScratch, mask), Swizzled(Temp, integer), Immediate(0xFFFF8000 | kFraction)});
    program_->Add(Opcode::Or, {Masked(Temp, kScratch, mask), Swizzled(Temp, kScratch), Immediate(kSixteen)});
    program_->Add(Opcode::F16ToF32, {Masked(Temp, kScratch, mask), Swizzled(Temp, kScratch)});
    return Bounded(reg, mask, [=](const LaneState& lane) {
        Dwords values = lane.temps[integer];
        for (uint32_t& value : values) {
            const float size = 16 + static_cast<float>(value & kFraction) / 64;
            value = U(value & 0x8000 ? -size : size);
        }
        return values;
    });
}

LaneStep RandomBytecode::InsertBits()
{
    const uint32_t mask = 1 + Below(15), reg = kFirstInteger + Below(kNumbers);
    const Source width = Integer(), offset = Integer(), value = Integer(), base = Integer();
    program_->Add(Opcode::Bfi, {Masked(Temp, reg, mask), width.token, offset.token, value.token, base.token});
    return Store(reg, mask, [=](const LaneState& lane) {
        const Dwords widths = width.read(lane), offsets = offset.read(lane), values = value.read(lane);
        Dwords results = base.read(lane);
        for (uint32_t c = 0; c < 4; ++c) {
            const uint32_t field = ((1u << (widths[c] & 31)) - 1) << (offsets[c] & 31);
            results[c] = (values[c] << (offsets[c] & 31) & field) | (results[c] & ~field);
        }
        return results;
    });
}

LaneStep RandomBytecode::Swap()
{
    const uint32_t condition = AnyInteger();
    const TwoResults results = ChooseResults();
    const Source a = Integer(), b = Integer();
    program_->Add(Opcode::SwapC,
                  {results.Operand(0), results.Operand(1), Swizzled(Temp, condition), a.token, b.token});
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) {
            LaneState& lane = state.lanes[i];
            const Dwords left = a.read(lane), right = b.read(lane), swaps = lane.temps[condition];
            for (uint32_t c = 0; c < 4; ++c)
                results.Write(lane, c, {swaps[c] ? right[c] : left[c], swaps[c] ? left[c] : right[c]});
        });
    };
}

} // namespace OXA::TestTools
