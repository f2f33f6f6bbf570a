// Writes bytecode programs token by token:
//
//     BytecodeProgram program(ProgramType::Vertex);
//     program.Add(Opcode::DclInput, {Masked(OperandType::Input, 0, 0b1111)});
//     program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0, 0b1111)}, {.words = {kPosition}});
//     program.Add(Opcode::Mov, {Masked(OperandType::Output, 0, 0b1111), Swizzled(OperandType::Input, 0)});
//     program.Add(Opcode::Ret);
//     compile(program.Tokens());
#pragma once

#include "frontend/d3d10/reader.h"

#include <bit>
#include <initializer_list>
#include <vector>

namespace OXA::TestTools {

using Bytecode::Opcode;
using Bytecode::OperandType;
using Bytecode::ProgramType;

using TokenList = std::vector<uint32_t>;

constexpr uint32_t kExtendedBit = 1u << 31;
constexpr uint32_t kPosition = 1; // system values
constexpr uint32_t kVertexId = 6;
constexpr uint32_t kTriangleDomain = 2;

inline void Append(TokenList& to, const TokenList& from) { to.insert(to.end(), from.begin(), from.end()); }

// An index is a number, a component of a register, or both.
struct Index
{
    Index(uint32_t number) : words{number} {}
    Index(const TokenList& reg) : representation(2), words(reg) {}
    Index(const TokenList& reg, uint32_t offset) : representation(3), words{offset} { Append(words, reg); }

    uint32_t representation = 0;
    TokenList words;
};

inline TokenList MakeOperand(OperandType type, uint32_t selection, std::initializer_list<Index> indices = {})
{
    TokenList tokens = {selection | static_cast<uint32_t>(type) << 12 |
                        static_cast<uint32_t>(indices.size()) << 20};
    uint32_t shift = 22;
    for (const Index& index : indices) {
        tokens[0] |= index.representation << shift;
        Append(tokens, index.words);
        shift += 3;
    }
    return tokens;
}

// --- Which of four components an operand means.
constexpr uint32_t kOneComponent = 1;
constexpr uint32_t Mask(uint32_t channels) { return 2 | channels << 4; }
constexpr uint32_t Swizzle(uint32_t swizzle = SShaderSwizzle::XYZW) { return 2 | 1 << 2 | swizzle << 4; }
constexpr uint32_t Select(uint32_t channel) { return 2 | 2 << 2 | channel << 4; }

inline TokenList Masked(OperandType type, uint32_t number, uint32_t channels = 0b1111)
{
    return MakeOperand(type, Mask(channels), {number});
}
inline TokenList Swizzled(OperandType type, uint32_t number, uint32_t swizzle = SShaderSwizzle::XYZW)
{
    return MakeOperand(type, Swizzle(swizzle), {number});
}
inline TokenList Selected(OperandType type, uint32_t number, uint32_t channel)
{
    return MakeOperand(type, Select(channel), {number});
}
// A row of a buffer, or a register of a vertex.
inline TokenList Element(OperandType type, const Index& first, const Index& second,
                         uint32_t selection = Swizzle())
{
    return MakeOperand(type, selection, {first, second});
}

inline TokenList Immediate(uint32_t value)
{
    return {kOneComponent | static_cast<uint32_t>(OperandType::Immediate32) << 12, value};
}
inline TokenList Immediate(const std::array<float, 4>& values)
{
    TokenList tokens = {2 | static_cast<uint32_t>(OperandType::Immediate32) << 12};
    for (const float value : values)
        tokens.push_back(std::bit_cast<uint32_t>(value));
    return tokens;
}

// Adds the second token: bit 0 negates, bit 1 takes the absolute value.
inline TokenList Modified(TokenList operand, uint32_t modifier, uint32_t precision = 0)
{
    operand[0] |= kExtendedBit;
    operand.insert(operand.begin() + 1, 1 | modifier << 6 | precision << 14);
    return operand;
}

struct InstructionOptions
{
    uint32_t controls = 0; // bits 11 to 23 of the token, in their place
    TokenList extended = {};
    TokenList words = {}; // behind the operands
};

class BytecodeProgram
{
public:
    explicit BytecodeProgram(ProgramType type, uint32_t major = 5, uint32_t minor = 0)
        : tokens_{static_cast<uint32_t>(type) << 16 | major << 4 | minor, 2}
    {
    }

    BytecodeProgram& Add(Opcode opcode, const std::vector<TokenList>& operands = {},
                         const InstructionOptions& options = {})
    {
        const size_t start = tokens_.size();
        tokens_.push_back(static_cast<uint32_t>(opcode) | options.controls);
        for (const uint32_t token : options.extended) {
            tokens_.back() |= kExtendedBit;
            tokens_.push_back(token);
        }
        for (const TokenList& operand : operands)
            Append(tokens_, operand);
        Append(tokens_, options.words);
        tokens_[start] |= static_cast<uint32_t>(tokens_.size() - start) << 24;
        return *this;
    }
    // What a hull program begins with: how many points its patches have before it and behind it.
    BytecodeProgram& DeclarePatches(uint32_t points, uint32_t pointsBehind, uint32_t domain = kTriangleDomain)
    {
        return Add(Opcode::HsDecls)
            .Add(Opcode::DclInputControlPointCount, {}, {points << 11})
            .Add(Opcode::DclOutputControlPointCount, {}, {pointsBehind << 11})
            .Add(Opcode::DclTessDomain, {}, {domain << 11});
    }
    BytecodeProgram& AddImmediateConstants(const TokenList& values)
    {
        constexpr uint32_t kImmediateConstants = 3 << 11;
        Append(tokens_, {static_cast<uint32_t>(Opcode::CustomData) | kImmediateConstants,
                         static_cast<uint32_t>(values.size() + 2)});
        Append(tokens_, values);
        return *this;
    }

    const uint32_t* Tokens()
    {
        tokens_[1] = static_cast<uint32_t>(tokens_.size());
        return tokens_.data();
    }
    TokenList& Words() { return tokens_; }

    // Of model 5.1, for those who number what the program binds from 0 on.
    uint32_t firstRegister = 0, firstSpace = 0;

private:
    TokenList tokens_;
};

} // namespace OXA::TestTools
