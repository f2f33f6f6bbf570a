// Instructions that take more than one operation. Their steps write temporaries, so that the program may read
// the register that it writes.
#include "frontend/d3d9/translator.h"

#include "support/opcode_table.h"

#include <limits>

namespace OXA::Tokens {
namespace {

using IL = ILOpcode;
using enum ILComparison;

constexpr SShaderWriteMask kX = SShaderWriteMask::X, kY = SShaderWriteMask::Y, kZ = SShaderWriteMask::Z,
                           kW = SShaderWriteMask::W;
constexpr SShaderSwizzle kXXXX = SShaderSwizzle::XXXX, kYYYY = SShaderSwizzle::YYYY,
                         kZZZZ = SShaderSwizzle::ZZZZ, kWWWW = SShaderSwizzle::WWWW;
constexpr Source kZero = Source::Immediate(0.0f), kOne = Source::Immediate(1.0f);

} // namespace

void Translator::TranslateSubtraction(const Instruction& instruction)
{
    Write(IL::AddFloat, {Read(instruction, 0), -Read(instruction, 1)});
}

void Translator::TranslateComparison(const Instruction& instruction)
{
    // Each channel becomes 1 or 0. With sources 2 and 3, Slt writes 1 and the other comparison
    // writes 0; with equal sources it is the other way round.
    const ILComparison comparison = instruction.Code() == Opcode::Slt ? Less : GreaterEqual;
    Write(Comparing(IL::CompareSelectFloat, comparison),
          {Read(instruction, 0), Read(instruction, 1), kOne, kZero});
}

// Chooses by the sign of the first source, or by whether it is above a half.
void Translator::TranslateSelect(const Instruction& instruction)
{
    const Source condition = Read(instruction, 0), met = Read(instruction, 1), other = Read(instruction, 2);
    // Cmp takes the second source from 0 upwards. The other case asks the opposite question, so
    // its two results are swapped: a condition of exactly 0.5 gives the third source, and 0.6 the
    // second.
    if (instruction.Code() == Opcode::Cmp)
        Write(Comparing(IL::CompareSelectFloat, GreaterEqual), {condition, kZero, met, other});
    else
        Write(Comparing(IL::CompareSelectFloat, LessEqual), {condition, Source::Immediate(0.5f), other, met});
}

void Translator::TranslateDistance(const Instruction& instruction)
{
    const Source a = Read(instruction, 0), b = Read(instruction, 1);
    // The result is (1, a.y * b.y, a.z, b.w). With y and z of a at 2 and 3, and y and w of b at 4
    // and 5, that is (1, 8, 3, 5).
    Compute(IL::Move, To(kScratch, kX), {kOne});
    Compute(IL::MultiplyFloat, To(kScratch, kY), {a, b});
    Compute(IL::Move, To(kScratch, kZ), {a});
    Compute(IL::Move, To(kScratch, kW), {b});
    Write(IL::Move, {From(kScratch)});
}

// From the cosines of the light's angles (x, y) and the exponent of its highlight (w).
void Translator::TranslateLight(const Instruction& instruction)
{
    // The exponent is held between the negative of this number and the number itself, by a maximum
    // and then a minimum.
    constexpr float kMostExponent = 127.9961f;
    const Source light = Read(instruction, 0);
    const Source diffuse = light.Select(kXXXX), specular = light.Select(kYYYY);
    const Target exponent = To(kScratch + 1, kX), highlight = To(kScratch + 2, kX);
    const Source exponentValue = From(kScratch + 1, kXXXX), highlightValue = From(kScratch + 2, kXXXX);
    // Its sources are used as (0, value, 0, result): the first 0 is at least the value when the
    // value is not above 0, and then the outcome is 0, otherwise the result.
    const SShaderOpcodeToken ifNotAbove = Comparing(IL::CompareSelectFloat, GreaterEqual);

    Compute(IL::MaximumFloat, exponent, {light.Select(kWWWW), Source::Immediate(-kMostExponent)});
    Compute(IL::MinimumFloat, exponent, {exponentValue, Source::Immediate(kMostExponent)});
    // The power is taken of the absolute value, so its base is never negative. What it gives for a
    // cosine that is not above 0 doesn't matter, as the next step replaces it with 0.
    Compute(IL::Power, highlight, {specular.Absolute(), exponentValue});
    Compute(ifNotAbove, highlight, {kZero, specular, kZero, highlightValue});
    // The highlight needs both cosines above 0: the step before tested the specular one, and this
    // one tests the diffuse one. Cosines of 0.5 and 0.5 with an exponent of 2 give (1, 0.5, 0.25,
    // 1), while a diffuse cosine of -0.5 gives (1, 0, 0, 1).
    Compute(ifNotAbove, To(kScratch, kZ), {kZero, diffuse, kZero, highlightValue});
    Compute(ifNotAbove, To(kScratch, kY), {kZero, diffuse, kZero, diffuse});
    Compute(IL::Move, To(kScratch, kX | kW), {kOne});
    Write(IL::Move, {From(kScratch)});
}

void Translator::TranslatePartialExponent(const Instruction& instruction)
{
    const Source value = Read(instruction, 0).Select(kWWWW);
    // The whole part has a temporary of its own, because both x and y are computed from it. For
    // 2.5 it is 2, and the result is (4, 0.5, about 5.66, 1). For -1.5 it is -2, as it rounds
    // down, so that y is 0.5 and never negative.
    const Source whole = From(kScratch + 1, kXXXX);
    Compute(IL::RoundDown, To(kScratch + 1, kX), {value});
    Compute(IL::ExponentBase2, To(kScratch, kX), {whole});
    Compute(IL::AddFloat, To(kScratch, kY), {value, -whole});
    Compute(IL::ExponentBase2, To(kScratch, kZ), {value});
    Compute(IL::Move, To(kScratch, kW), {kOne});
    Write(IL::Move, {From(kScratch)});
}

void Translator::TranslatePartialLogarithm(const Instruction& instruction)
{
    constexpr float kLowest = std::numeric_limits<float>::lowest();
    constexpr auto kBits = [](float value) { return std::bit_cast<uint32_t>(value); };
    // What the instruction gives for 0, whose logarithm has no finite value: the lowest finite
    // number in x and z, and 1 in y and w.
    constexpr Source kOfZero = Source::Immediate(kBits(kLowest), kBits(1.0f), kBits(kLowest), kBits(1.0f));
    const Source value = Read(instruction, 0).Select(kWWWW).Absolute();
    const Source power = From(kScratch + 1, kXXXX);
    // The order matters, since x is rounded from z, the power is made from x, and y is the value
    // divided by that power. For 8 the result is (3, 1, 3, 1); for 10 it is 3 in x, 10 / 8 = 1.25
    // in y and about 3.32 in z. A negative value counts by its magnitude.
    Compute(IL::LogarithmBase2, To(kScratch, kZ), {value});
    Compute(IL::RoundDown, To(kScratch, kX), {From(kScratch, kZZZZ)});
    Compute(IL::ExponentBase2, To(kScratch + 1, kX), {From(kScratch, kXXXX)});
    Compute(IL::DivideFloat, To(kScratch, kY), {value, power});
    Compute(IL::Move, To(kScratch, kW), {kOne});
    Write(Comparing(IL::CompareSelectFloat, Equal), {value, kZero, kOfZero, From(kScratch)});
}

// A row of the matrix is a register, and gives one channel.
void Translator::TranslateMatrixProduct(const Instruction& instruction)
{
    using enum Opcode;
    struct Matrix
    {
        Opcode opcode;
        IL product;
        uint32_t rows;
    };
    static constexpr Matrix kMatrices[] = {
        {M4x4, IL::Dot4, 4}, {M4x3, IL::Dot4, 3}, {M3x4, IL::Dot3, 4},
        {M3x3, IL::Dot3, 3}, {M3x2, IL::Dot3, 2},
    };
    // FindRow looks a row up by its opcode, so a new row has to go to its place in the order. Only
    // opcodes of this table may be sent to this method.
    static_assert(IsSortedByOpcode(kMatrices));
    const auto& [opcode, product, rows] = *FindRow<kMatrices>(instruction.Code());
    const Source vector = Read(instruction, 0);
    Parameter row = instruction.sources[1];
    // The last row is Number() + rows - 1, so a sum equal to the limit still fits. The test comes
    // before the first step, so a refused matrix emits nothing.
    if (row.Number() + rows > kConstantsOfType[0])
        return Refuse();
    // Row i fills channel i, as 1 << i is its bit in the write mask. The register number is in the
    // lowest bits of the token, so adding 1 names the next row.
    for (uint32_t i = 0; i < rows; ++i, ++row.token)
        Compute(product, To(kScratch, 1 << i), {vector, ReadAs(row, 1)});
    // Only the channels that have a row were computed. For M3x2 the mask is 0b11, so z and w of
    // the target stay as they were instead of taking unset scratch channels.
    target_.reg.writeMask = target_.reg.writeMask & ((1 << rows) - 1);
    Write(IL::Move, {From(kScratch)});
}

void Translator::TranslateDot2Add(const Instruction& instruction)
{
    // With (1, 2) and (3, 4) the product is 3 + 8 = 11, to which the third source is added.
    Compute(IL::Dot2, To(kScratch), {Read(instruction, 0), Read(instruction, 1)});
    Write(IL::AddFloat, {From(kScratch), Read(instruction, 2)});
}

// Without a length, a vector is multiplied by the largest number, and stays 0.
void Translator::TranslateNormalize(const Instruction& instruction)
{
    constexpr Source kLargest = Source::Immediate(std::numeric_limits<float>::max());
    const Source vector = Read(instruction, 0), factor = From(kScratch, kXXXX);
    // The length comes from x, y and z, but all channels are scaled: (3, 0, 4, 10) has a dot
    // product of 25 and a factor of 0.2, and becomes (0.6, 0, 0.8, 2). For a dot product of 0 the
    // factor would be infinite, and infinity times 0 is not a number, hence the minimum.
    Compute(IL::Dot3, To(kScratch, kX), {vector, vector});
    Compute(IL::ReciprocalSquareRootFloat, To(kScratch, kX), {factor});
    Compute(IL::MinimumFloat, To(kScratch, kX), {factor, kLargest});
    Write(IL::MultiplyFloat, {vector, factor});
}

} // namespace OXA::Tokens
