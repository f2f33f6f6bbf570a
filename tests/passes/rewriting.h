// Small programs for rewrite rules, and what these make of them.
#pragma once

#include "passes/rewrite/rewrite.h"
#include "shared/program_of_path.h"

#include <string>

namespace OXA::TestTools {

// r1 counts, r2 is the same as a float, r3 its power of 2 and r4 lies on both sides of 0.
inline constexpr const char* kValuesToRewrite = R"(
    ChannelIndex r1
    ScalarU32ToF32 r2 = r1
    ScalarExp2 r3 = r2
    ScalarAdd r4 = r2, 0xc0400000
)";

// With all rules on.
inline ProgramOfPath ProgramToRewrite(const std::string& text, bool isVec4, RenderCoreFamily family)
{
    ProgramOfPath program(text, isVec4, family);
    for (uint32_t& option : program->options.values)
        option = 1;
    return program;
}

// The program still does the same.
inline std::string Rewritten(const std::string& text, RewriteRound round, bool isVec4 = false,
                             RenderCoreFamily family = RenderCoreFamily::FamC)
{
    return TextAfter<CRewritePass>(ProgramToRewrite(text, isVec4, family), round);
}

// Rewrites a program again and again. Each time one of its operations does a little more: it saturates, runs
// for some channels only, or reads the opposite, the size or one element of an operand. What a rule may do to
// the program itself can be wrong there.
void ExpectSameOfVariations(const std::string& program, RewriteRound round, RenderCoreFamily family);

} // namespace OXA::TestTools
