// Programs of random blocks and edges, as translators leave them: few registers, written again and again.
#pragma once

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace OXA::TestTools {

struct RandomFlowOptions
{
    uint32_t blocks = 8;
    uint32_t registers = 6;
    uint32_t operations = 4; // in a block, at most
};

// Every block leads to the next one, and most to another anywhere in the program. A counter lets every
// channel come to an end.
inline std::string RandomFlowProgram(uint32_t seed, const RandomFlowOptions& options = {})
{
    std::mt19937 random(seed);
    const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    const auto any = [&] { return "r" + std::to_string(10 + below(options.registers)); };
    const auto line = [](const std::string& text) { return "  " + text + "\n"; };

    std::vector<std::string> texts(options.blocks), edges(options.blocks);
    std::map<uint32_t, uint32_t> loops; // from their first block to their last one
    for (uint32_t block = 0; block < options.blocks; ++block) {
        const bool isLast = block + 1 == options.blocks;
        const uint32_t target = below(options.blocks);
        const bool jumps = !isLast && target != 0 && target != block + 1;
        std::string& program = texts[block];
        edges[block] = (isLast ? "" : " -> b" + std::to_string(block + 1)) +
                       (jumps ? ", b" + std::to_string(target) : "") + "\n";
        if (jumps && target <= block)
            loops[target] = std::max(loops[target], block);
        program += block == 0 ? line("ChannelIndex r10") + line("ScalarMove r1 = 0")
                              : line("ScalarAddS32 r1 = r1, 1");
        for (uint32_t i = below(options.operations + 1); i > 0; --i) {
            static constexpr const char* kOperations[] = {"ScalarAddS32", "ScalarXor", "ScalarMaximumU32"};
            const std::string result = any();
            if (const uint32_t kind = below(8); kind < 2)
                program += line("RegisterMove " + result + " = " + any());
            else if (kind == 2)
                program += line("KeepAlive = " + any());
            else if (kind == 3)
                program += line("ScalarMove " + result + " = " + std::to_string(below(100)));
            else
                program += line(kOperations[kind % 3] + (" " + result) + " = " + any() + ", " + any());
        }
        if (jumps && target <= block)
            program += line("ScalarCompareU32 ; r2 = r1, " + std::to_string(below(40)) + " {less}");
        else if (jumps)
            program +=
                line("ScalarCompareU32 ; r2 = " + any() + ", " + std::to_string(below(100)) + " {less}");
        if (jumps)
            program += line("LoopBreakConditional = 0, 0; r2");
        if (isLast)
            program += line("KeepAlive = " + any()) + line("KeepAlive = " + any());
    }

    // Those that overlap end together.
    for (auto loop = loops.rbegin(); loop != loops.rend(); ++loop)
        for (const auto& [first, last] : loops)
            if (first > loop->first && first <= loop->second)
                loop->second = std::max(loop->second, last);
    std::string program;
    for (uint32_t block = 0; block < options.blocks; ++block) {
        const auto depth = std::ranges::count_if(
            loops, [block](const auto& loop) { return loop.first <= block && block <= loop.second; });
        program += "b" + std::to_string(block) + (depth ? " loop " + std::to_string(depth) : "") +
                   edges[block] + texts[block];
    }
    return program;
}

} // namespace OXA::TestTools
