// What the statements of random programs have in common.
#pragma once

#include "frontend/random_bytecode.h"

#include <bit>

namespace OXA::TestTools {

constexpr uint32_t kLane = 6; // component w of this temporary has the number of the lane
constexpr uint32_t kFirstHalf = 12, kHalves = 2, kHalfPrecision = 1;

inline float F(uint32_t bits) { return std::bit_cast<float>(bits); }
inline uint32_t U(float value) { return std::bit_cast<uint32_t>(value + 0.0f); } // there is one zero

inline TokenList ImmediateBits(const Dwords& values)
{
    TokenList tokens = {2 | static_cast<uint32_t>(OperandType::Immediate32) << 12};
    tokens.insert(tokens.end(), values.begin(), values.end());
    return tokens;
}

// --- Registers of the client's layout. Programs of model 5.1 have ranges of them: here those with one are
// numbered as it is, from the program's first register on.
inline bool HasRanges(BytecodeProgram& program) { return program.Words()[0] & 1; }
inline TokenList Bound(BytecodeProgram& program, OperandType type, uint32_t number, uint32_t selection)
{
    return HasRanges(program) ? MakeOperand(type, selection, {number, program.firstRegister + number})
                              : MakeOperand(type, selection, {number});
}
inline void DeclareBound(BytecodeProgram& program, Opcode opcode, OperandType type, uint32_t number,
                         uint32_t controls = 0, TokenList words = {})
{
    if (HasRanges(program))
        words.push_back(program.firstSpace);
    const uint32_t reg = program.firstRegister + number;
    program.Add(opcode,
                {HasRanges(program) ? MakeOperand(type, Swizzle(), {number, reg, reg})
                                    : MakeOperand(type, 0, {number})},
                {.controls = controls, .extended = {}, .words = words});
}

// Of which the program chooses one. They begin with a power of two.
struct RegisterRange
{
    OperandType type;
    uint32_t first, count, space;

    void Declare(BytecodeProgram& program, Opcode opcode, uint32_t controls = 0, TokenList words = {}) const
    {
        words.push_back(program.firstSpace + space);
        const uint32_t reg = program.firstRegister + first;
        program.Add(opcode, {MakeOperand(type, Swizzle(), {first, reg, reg + count - 1})},
                    {.controls = controls, .extended = {}, .words = words});
    }
};
constexpr RegisterRange kPlanes = {OperandType::Resource, RandomBytecode::kFirstChosen, 4, 1},
                        kChosenSamplers = {OperandType::Sampler, 4, 4, 0},
                        kChosenBuffers = {OperandType::ConstantBuffer, 1, 2, 0},
                        kChosenViews = {OperandType::UnorderedAccessView, RandomBytecode::kChosenView, 2, 0};

inline Dwords Swizzled(const Dwords& values, uint8_t swizzle)
{
    Dwords swizzled;
    for (uint32_t c = 0; c < 4; ++c)
        swizzled[c] = values[swizzle >> 2 * c & 3];
    return swizzled;
}

} // namespace OXA::TestTools
