// Programs of random blocks and edges, as translators leave them: few registers, written again and again.
#pragma once

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

namespace OXA::TestTools {

// Builds the text of random programs full of loops, repeating the draws for a given seed. One
// generator draws all blocks first and keeps bodies, edges and loop spans apart, because the loop
// depth of a block is known only after the last jump back has been drawn; then it joins them in
// order. The other writes a single loop where each name is defined once and phis gather the
// values, so phi sources must follow the order in which blocks lead to the phi. In both, a counter
// that only rises decides when a loop is left.
struct RandomFlowOptions
{
    uint32_t blocks = 8;
    // Must be at least 1, since draws take a remainder by it. Names begin at r10, so 6 means r10
    // to r15, which keeps r1 and r2 free for the counter and the jump flag.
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
        // b0 is never a target: it sets the counter back to 0, and a loop through it might not
        // end. A jump to the next block would only repeat the edge that is there already.
        const bool jumps = !isLast && target != 0 && target != block + 1;
        std::string& program = texts[block];
        edges[block] = (isLast ? "" : " -> b" + std::to_string(block + 1)) +
                       (jumps ? ", b" + std::to_string(target) : "") + "\n";
        // A block that jumps to itself is a loop too. Several jumps back to one block keep the
        // furthest end: jumps from b3 and b5 to b2 give one loop from 2 to 5.
        if (jumps && target <= block)
            loops[target] = std::max(loops[target], block);
        program += block == 0 ? line("ChannelIndex r10") + line("ScalarMove r1 = 0")
                              : line("ScalarAddS32 r1 = r1, 1");
        for (uint32_t i = below(options.operations + 1); i > 0; --i) {
            static constexpr const char* kOperations[] = {"ScalarAddS32", "ScalarXor", "ScalarMaximumU32"};
            const std::string result = any();
            // Kinds 4 to 7 leave the remainders 1, 2, 0 and 1, so ScalarXor comes twice as often
            // as either of its neighbours.
            if (const uint32_t kind = below(8); kind < 2)
                program += line("RegisterMove " + result + " = " + any());
            else if (kind == 2)
                program += line("KeepAlive = " + any());
            else if (kind == 3)
                program += line("ScalarMove " + result + " = " + std::to_string(below(100)));
            else
                program += line(kOperations[kind % 3] + (" " + result) + " = " + any() + ", " + any());
        }
        // Each block but b0 adds 1 to r1, and no random operation writes it. The limit is 39 at
        // most, so sooner or later no jump back is taken. Jumps ahead cannot form a loop alone and
        // may test any register.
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
        // Counts on the ends having been stretched before. Loops from 1 to 3 and from 2 to 5 now
        // both end at 5, so b1 has depth 1 and b4 has depth 2.
        const auto depth = std::ranges::count_if(
            loops, [block](const auto& loop) { return loop.first <= block && block <= loop.second; });
        program += "b" + std::to_string(block) + (depth ? " loop " + std::to_string(depth) : "") +
                   edges[block] + texts[block];
    }
    return program;
}

// A loop with so many ways back, or to its end. Most of them leave each variable as its first block did,
// where some variables take what the last round left in others.
inline std::string RandomRoundsProgram(uint32_t seed, uint32_t ways, bool meetAtEnd)
{
    constexpr uint32_t kVariables = 5; // the first one counts
    std::mt19937 random(seed);
    const auto below = [&random](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    // The shift is 0, 2, 4 or 6, which gives 8, 32, 128 or 512.
    const uint32_t changes = 8u << 2 * below(4); // one in so many chances
    uint32_t names = 10;
    const auto take = [&names] { return "r" + std::to_string(names++); };
    const auto name = [](uint32_t block) { return "b" + std::to_string(block); };
    const auto compare = [&](const std::string& flag, const std::string& counter) {
        return "  ScalarCompareU32 ; " + flag + " = " + counter + ", " + std::to_string(below(60)) +
               " {less}\n";
    };
    // With three ways, b2 to b4 are the ways. If they meet, b5 gathers them and b6 lies behind the
    // loop; otherwise b5 itself lies behind.
    const std::string end = name(ways + 2), behind = name(ways + 2 + meetAtEnd);
    std::vector<std::string> now(kVariables), begun(kVariables), merges(kVariables);
    std::string text = "b0 -> b1\n  ChannelIndex r1\n", rounds;
    for (uint32_t i = 0; i < kVariables; ++i) {
        const std::string first = take();
        text += "  ScalarAddS32 " + first + " = r1, " + std::to_string(below(9)) + "\n";
        now[i] = take();
        // The phi stays open at its end, as the sources from the ways are added while these are
        // written.
        merges[i] = "  Phi " + now[i] + " = " + first;
    }
    begun = now;
    // Here the loop's first block has just two sources, the start and the meeting block. Its phis
    // are finished at once, and merges starts over with the phis of the meeting block.
    if (meetAtEnd)
        for (uint32_t i = 0; i < kVariables; ++i) {
            const std::string met = take();
            rounds += merges[i] + ", " + met + "\n";
            merges[i] = "  Phi " + met + " =";
        }
    for (uint32_t way = 1; way <= ways; ++way) {
        const bool isLast = meetAtEnd && way == ways;
        const std::string chosen = take(), back = take();
        std::string block = name(way + 1) + " loop 1 -> " + name(way + 2) +
                            (isLast ? "" : ", " + (meetAtEnd ? end : "b1")) + "\n" + compare(chosen, now[0]);
        // Sources come from this copy, so a variable takes what another held when the block began,
        // not what the block has just written to it.
        const std::vector<std::string> before = now;
        for (uint32_t i = 0; i < kVariables; ++i) {
            // The counter changes in each way, and the first way changes every variable. Later
            // ways mostly pass the names on, so that many phi sources are equal.
            if (i != 0 && way != 1 && below(changes) != 0)
                continue;
            const std::string old = now[i], any = before[below(kVariables)];
            const uint32_t form = i == 0 ? 0 : below(4);
            // Form 3 writes no instruction: the variable simply goes on under the name of another,
            // and two phis may then get the same source.
            now[i] = form == 3 ? any : take();
            if (form == 0)
                block += "  ScalarAddS32 " + now[i] + " = " + old + ", 1\n";
            else if (form == 1)
                block += "  ScalarAddS32 " + now[i] + " = " + any + ", 3, old " + old + "; " + chosen +
                         " {predicated}\n";
            else if (form == 2)
                block += "  RegisterMove " + now[i] + " = " + any + "\n";
        }
        if (!isLast)
            block += compare(back, now[0]) + "  LoopBreakConditional = 0, 0; " + back + "\n";
        // Each way adds one source to each phi, changed or not, so that sources match the edges in
        // number and order.
        for (uint32_t i = 0; i < kVariables; ++i)
            merges[i] += (merges[i].back() == '=' ? " " : ", ") + now[i];
        rounds += block;
    }
    std::string met;
    for (const std::string& merge : merges)
        met += merge + "\n";
    if (meetAtEnd) { // whoever has counted far enough leaves where the next round would begin
        // The header's phis stand before "b2 " in the text, and the test for leaving has to go
        // between them and that block. This needs at least one way.
        const size_t head = rounds.find("b2 ");
        text += "b1 loop 1 -> b2, " + behind + "\n" + rounds.substr(0, head) +
                "  ScalarCompareU32 ; r2 = " + begun[0] +
                ", 60 {greater}\n  LoopBreakConditional = 0, 0; r2\n" + rounds.substr(head) + end +
                " loop 1 -> b1\n" + met + "  LoopEnd = 0\n";
    } else {
        text += "b1 loop 1 -> b2\n" + met + rounds;
    }
    text += behind + "\n";
    // The block behind is reached from the loop's first block if the ways meet, and from the last
    // way if not. Only the names valid there may be read.
    for (const std::string& value : meetAtEnd ? begun : now)
        text += "  KeepAlive = " + value + "\n";
    return text;
}

} // namespace OXA::TestTools
