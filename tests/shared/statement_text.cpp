#include "shared/statement_text.h"

#include "shared/unwatched_compiles.h"

#include <algorithm>
#include <cctype>
#include <cstddef>
#include <iterator>

namespace OXA::TestTools {
namespace {

std::string Line(const std::string& text) { return text.empty() ? text : text + "\n"; }

uint32_t LinesIn(const std::string& text)
{
    return text.empty() ? 0 : 1 + static_cast<uint32_t>(std::ranges::count(text, '\n'));
}

// Each of these says less than the line does.
std::vector<std::string> SimplerLines(const std::string& line)
{
    std::vector<std::string> lines;
    if (line.starts_with("("))
        lines.push_back(line.substr(line.find(") ") + 2));
    const size_t operands = std::min(line.find(" = "), line.size());
    for (size_t i = line.rfind(' ', operands - 1); i < line.size(); ++i) {
        size_t length = line[i] == '-' ? 1 : line.substr(i, 4) == "sat " ? 4 : 0;
        if (line[i] == '.' && line.size() > operands && std::isalpha(static_cast<unsigned char>(line[i + 1])))
            length = std::min(line.find_first_of(".,|+] ", i + 1), line.size()) - i;
        if (length != 0)
            lines.push_back(std::string(line).erase(i, length));
        if (line[i] == '|' && line.find('|', i + 1) != line.npos)
            lines.push_back(std::string(line).erase(line.find('|', i + 1), 1).erase(i, 1));
    }
    return lines;
}

std::vector<std::vector<StatementText>> SimplerStatements(const StatementText& whole)
{
    std::vector<std::vector<StatementText>> simpler = {{}};
    if (!whole.body.empty())
        simpler.push_back(whole.body);
    if (!whole.otherwise.empty()) {
        simpler.push_back(whole.otherwise);
        simpler.push_back({{whole.head, whole.body, {}, {}, whole.tail}});
    }
    if (whole.tail.empty())
        for (const std::string& line : SimplerLines(whole.head))
            simpler.push_back({{line}});
    return simpler;
}

bool ShrinkBlock(std::vector<StatementText>& block, const std::function<bool()>& fails)
{
    bool shrunk = false;
    for (size_t i = 0; i < block.size(); ++i) {
        bool isGone = false;
        for (const std::vector<StatementText>& simpler : SimplerStatements(block[i])) {
            const std::vector<StatementText> before = block;
            block.erase(block.begin() + static_cast<std::ptrdiff_t>(i));
            block.insert(block.begin() + static_cast<std::ptrdiff_t>(i), simpler.begin(), simpler.end());
            isGone = fails();
            if (isGone)
                break;
            block = before;
        }
        if (isGone)
            --i;
        else
            for (std::vector<StatementText>* inner : {&block[i].body, &block[i].otherwise})
                isGone |= ShrinkBlock(*inner, fails);
        shrunk |= isGone;
    }
    return shrunk;
}

// Jumps from elsewhere may lead into a statement that goes.
std::vector<StatementText> JumpTargetsIn(const StatementText& whole)
{
    std::vector<StatementText> targets;
    for (const std::vector<StatementText>* inner : {&whole.body, &whole.otherwise})
        for (const StatementText& s : *inner) {
            if (s.head.starts_with("JumpTarget"))
                targets.push_back({s.head});
            std::ranges::move(JumpTargetsIn(s), std::back_inserter(targets));
        }
    return targets;
}

} // namespace

std::string ToText(const std::vector<StatementText>& block)
{
    std::string text;
    for (const StatementText& s : block)
        text += Line(s.head) + ToText(s.body) + Line(s.middle) + ToText(s.otherwise) + Line(s.tail);
    return text;
}

bool RemoveLine(std::vector<StatementText>& block, uint32_t& line)
{
    for (size_t i = 0; i < block.size(); ++i) {
        StatementText& s = block[i];
        const auto isBehind = [&line](const std::string& part) {
            const uint32_t lines = LinesIn(part);
            const bool passes = line >= lines;
            line -= passes ? lines : 0;
            return passes;
        };
        const bool isOfStatement = !isBehind(s.head);
        if (!isOfStatement && RemoveLine(s.body, line))
            return true;
        const bool isMiddle = !isOfStatement && !isBehind(s.middle);
        if (!isOfStatement && !isMiddle && RemoveLine(s.otherwise, line))
            return true;
        if (isOfStatement || isMiddle || !isBehind(s.tail)) {
            const std::vector<StatementText> targets = JumpTargetsIn(s);
            const auto place = block.erase(block.begin() + static_cast<std::ptrdiff_t>(i));
            block.insert(place, targets.begin(), targets.end());
            return true;
        }
    }
    return false;
}

void Shrink(std::vector<StatementText>& program, const std::function<bool()>& fails)
{
    const UnwatchedCompiles unwatched;
    while (ShrinkBlock(program, fails))
        ;
}

} // namespace OXA::TestTools
