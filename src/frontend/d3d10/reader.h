// Takes a bytecode program apart, instruction by instruction.
//
// Programs come from applications. Nothing is read beyond the length that a program gives for itself, and
// what doesn't fit into it makes the reader fail.
#pragma once

#include "frontend/d3d10/opcodes.h"
#include "support/status.h"

#include <span>

namespace OXA::Bytecode {

struct Instruction
{
    static constexpr uint32_t kOperands = 8;
    static constexpr uint32_t kExtendedTokens = 3;
    // Kinds of extended tokens.
    static constexpr uint32_t kSampleControls = 1;
    static constexpr uint32_t kResourceDimension = 2;

    uint32_t token = 0;
    uint32_t extended[kExtendedTokens] = {};
    const OpcodeInfo* info = nullptr;
    Operand operands[kOperands]; // destinations, then sources
    // What Words says. A list lies in the program.
    uint32_t words[3] = {};
    std::span<const uint32_t> list;
    uint32_t space = 0;

    Opcode Code() const { return static_cast<Opcode>(Bits(token, 0, 11)); }
};

enum class ProgramType : uint32_t
{
    Pixel = 0,
    Vertex = 1,
    Geometry = 2,
    Hull = 3,
    Domain = 4,
    Compute = 5,
};

class Reader
{
public:
    // Reads the head of the program.
    explicit Reader(const uint32_t* program);

    ProgramType Type() const { return static_cast<ProgramType>(version_ >> 16); }
    SHADER_VERSION_TYPE Version() const;
    bool HasRegisterSpaces() const { return Version() == SHADER_VERSION_TYPE::V5; }

    bool AtEnd() const { return position_ == program_.size() && !isBroken_; }
    // Fails for good.
    ErrorCode Read(Instruction& instruction);

private:
    uint32_t Next();
    std::span<const uint32_t> Take(size_t words);
    void ReadOperand(Operand& operand);
    void ReadIndex(OperandIndex& index, uint32_t representation);
    void ReadRegister(OperandIndex& index);
    void ReadWords(Instruction& instruction, size_t start);

    uint32_t version_;
    std::span<const uint32_t> program_;
    size_t position_ = 2;
    bool isBroken_ = false;
};

} // namespace OXA::Bytecode
