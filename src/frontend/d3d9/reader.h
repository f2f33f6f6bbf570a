// Walks through a program. What comes from applications may be cut short or make no sense: no token is read
// that the program doesn't have.
//
//     Reader reader(program);
//     for (Instruction instruction; reader.Next(instruction);)
//         ...
//     return AcceptIf(!reader.IsBroken());
#pragma once

#include "frontend/d3d9/opcodes.h"

#include <span>

namespace OXA::Tokens {

struct Instruction
{
    static constexpr uint32_t kSources = 4;

    uint32_t token = 0;
    const OpcodeInfo* info = nullptr;
    Parameter destination;
    Parameter predicate; // its token is 0 without one
    Parameter sources[kSources];
    std::span<const uint32_t> words; // of declarations

    Opcode Code() const { return info->opcode; }
    uint32_t Control() const { return Bits(token, 16, 8); }
    bool HasPredicate() const { return predicate.token != 0; }
};

class Reader
{
public:
    // A program ends with its end token, or with its last one.
    explicit Reader(std::span<const uint32_t> program);

    Version GetVersion() const { return version_; }
    Model GetModel() const { return model_; }

    // Comments are passed over. False at the end, and where the program is broken.
    bool Next(Instruction& instruction);
    bool IsBroken() const { return isBroken_; }

    // Of the instruction to come.
    uint32_t Peek() const { return position_ < program_.size() ? program_[position_] : kEnd; }
    Opcode PeekOpcode() const { return static_cast<Opcode>(Peek()); }

private:
    static constexpr uint32_t kEnd = static_cast<uint32_t>(Opcode::End);

    std::span<const uint32_t> Take(size_t count);
    uint32_t TakeParameter();
    void Read(Parameter& parameter, bool isSource);
    void PassComments();

    std::span<const uint32_t> program_;
    size_t position_ = 1;
    Version version_;
    Model model_;
    bool isBroken_ = false;
};

} // namespace OXA::Tokens
