// Random kernels of OpenCL on all generations, widths and levels. A failing one is shown at its smallest.
#pragma once

#include "client_types.h"
#include "il/opcode_table.h"
#include "shared/branching_program.h"
#include "shared/il_text.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

#include <exception>
#include <string>
#include <vector>

namespace OXA::TestTools {

// Of operations that compare, in the order of ILComparison.
constexpr const char* kRelations[] = {".Greater", ".Equal",    ".GreaterEqual",
                                      ".Less",    ".NotEqual", ".LessEqual"};

// Whether a predicate may choose the lanes of all lines.
inline bool IsPredicable(std::string_view text)
{
    for (size_t line = 0; line < text.size(); line = std::min(text.find('\n', line), text.size() - 1) + 1) {
        const std::string_view name = text.substr(line, text.find_first_of(" .", line) - line);
        uint32_t opcode = 0;
        while (NameOf(static_cast<ILOpcode>(opcode)) != name)
            ++opcode;
        if (!OpcodeSupportsPredicate(static_cast<ILOpcode>(opcode)))
            return false;
    }
    return true;
}

struct KernelTarget
{
    RenderCoreFamily family;
    uint32_t width;
    OPTIMIZER_LEVEL level;
    uint32_t seed = 0; // of the kernel, for what else it needs
};

// Of blocks and loops in each other.
inline uint32_t DepthOf(uint32_t seed) { return seed % 3; }

// The deeper these are nested, the fewer a long program has.
inline std::vector<Statement> StatementsOf(uint32_t seed)
{
    const uint32_t depth = DepthOf(seed);
    const size_t least = IsLong(seed) ? 160 >> 2 * depth : 1;
    StatementGenerator generator(seed);
    std::vector<Statement> statements;
    while (statements.size() < least) {
        const std::vector<Statement> block = generator.Block(depth);
        statements.insert(statements.end(), block.begin(), block.end());
    }
    return statements;
}

// `faultOf(statements, target)` tells how the kernel fails to do what the program says; empty when it does.
// One that begins with an n says that there is no kernel, and only shrinks to others of that sort. What it
// throws is a fault, too.
template <class FaultOf>
void ExpectRandomKernelsToWork(uint32_t usual, const FaultOf& faultIn)
{
    const auto faultOf = [&](const std::vector<Statement>& statements,
                             const KernelTarget& target) -> std::string {
        try {
            return faultIn(statements, target);
        } catch (const std::exception& error) {
            return error.what();
        }
    };
    for (const uint32_t seed : Seeds(usual, true))
        for (const uint32_t width : {8, 16, 32}) {
            if (IsLeftOut(width / 16, 3, seed))
                continue;
            const auto family =
                static_cast<RenderCoreFamily>(static_cast<uint32_t>(RenderCoreFamily::FamA) + seed % 4);
            const KeptCalls kept = KeptCalls::Of(seed);
            const PackedFunctions packed(seed);
            const CrowdedMerges crowded(seed);
            const KernelTarget target = {family, width, static_cast<OPTIMIZER_LEVEL>(seed / 4 % 3), seed};
            std::vector<Statement> statements = StatementsOf(seed);
            std::string fault = faultOf(statements, target);
            if (fault.empty())
                continue;
            Shrink(statements, [&] {
                const std::string smaller = faultOf(statements, target);
                const bool isSame = !smaller.empty() && (smaller[0] == 'n') == (fault[0] == 'n');
                fault = isSame ? smaller : fault;
                return isSame;
            });
            fault = faultOf(statements, target); // for STEPS=1, which didn't see the search
            ADD_FAILURE() << "kernel " << seed << ", generation " << static_cast<int>(family) << ", width "
                          << width << ", level " << static_cast<int>(target.level) << ": " << fault;
        }
}

} // namespace OXA::TestTools
