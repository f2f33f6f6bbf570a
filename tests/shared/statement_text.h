// Programs as trees of their blocks, which can be taken apart.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace OXA::TestTools {

// A part of a program: an instruction, or what opens a block, parts it and ends it.
struct StatementText
{
    std::string head;
    std::vector<StatementText> body = {};
    std::string middle = {};
    std::vector<StatementText> otherwise = {};
    std::string tail = {};
};

std::string ToText(const std::vector<StatementText>& block);

// Removes the statement to which a line of the text belongs, but for places in it that jumps may lead to.
bool RemoveLine(std::vector<StatementText>& block, uint32_t& line);

// Takes away all that can go while the program fails.
void Shrink(std::vector<StatementText>& program, const std::function<bool()>& fails);

} // namespace OXA::TestTools
