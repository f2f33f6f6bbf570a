// Random vertex programs, and what remains of one when all is taken away that a fault doesn't need.
#pragma once

#include "shared/il_interpreter.h"

#include <functional>
#include <random>
#include <string>
#include <vector>

namespace OXA::TestTools {

// What a program computes with: the first registers of each kind hold floats, the others integers.
constexpr uint32_t kFirstInteger = 4;

struct Operation
{
    ILOpcode opcode;
    bool givesFloats;
    uint32_t steps = 0;       // floats that a result may be away from the exact one
    float low = -4, high = 4; // of the floats that it reads
};
extern const std::vector<Operation> kOperations;

// A part of a program: an instruction, or what opens a block, parts it and ends it.
struct Statement
{
    std::string head;
    std::vector<Statement> body = {};
    std::string middle = {};
    std::vector<Statement> otherwise = {};
    std::string tail = {};
};

class ProgramGenerator
{
public:
    explicit ProgramGenerator(uint32_t seed) : random_(seed) {}

    std::vector<Statement> Block(uint32_t depth, bool inLoop = false);
    // With any operands that it may have.
    std::string Instruction(const Operation& operation);

private:
    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() >> 4) % limit; }
    bool Chance(uint32_t of = 2) { return Below(of) == 0; }
    std::string Components(uint32_t most);
    std::string Temporary(bool isFloat);
    std::string Source(ILData data, const Operation& operation);
    std::string Condition();
    Statement If(uint32_t depth, bool inLoop);
    Statement Loop(uint32_t depth);

    std::mt19937 random_;
    uint32_t depth_ = 0;
};

// What a register may hold for an operation that reads it.
ILInterpreter::Vector RandomValues(const Operation& operation, const ILInterpreter::Register& reg,
                                   const std::array<uint32_t, 2>& seeds);

std::string ToText(const std::vector<Statement>& block);

// Removes the statement that begins in a line of the text.
bool RemoveLine(std::vector<Statement>& block, uint32_t& line);

// Takes away all that can go while the program fails.
void Shrink(std::vector<Statement>& program, const std::function<bool()>& fails);

} // namespace OXA::TestTools
