// How tests go through random programs: PROGRAMS=5000 tries more of them, FIRST=300 begins with that one.
#pragma once

#include "shared/environment.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <string>

namespace OXA::TestTools {

// `faultOf(seed)` tells what is wrong with a program, and is empty when nothing is. Three of them will do.
template <class FaultOf>
void ExpectNoFaults(uint32_t usual, const FaultOf& faultOf)
{
    const ProgramRange range(usual);
    for (uint32_t seed = range.first, failures = 0; seed < range.end && failures < 3; ++seed)
        if (const std::string fault = faultOf(seed); !fault.empty()) {
            ADD_FAILURE() << "program " << seed << ", " << fault;
            ++failures;
        }
}

// `faultOf(seed, family, level)`: on every generation, at a level that follows from the seed.
template <class FaultOf>
void ExpectNoFaultsOnFamilies(uint32_t usual, const FaultOf& faultOf)
{
    constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::Default, OPTIMIZER_LEVEL::Full,
                                           OPTIMIZER_LEVEL::None};
    ExpectNoFaults(usual, [&](uint32_t seed) {
        const OPTIMIZER_LEVEL level = kLevels[seed % 3];
        for (const RenderCoreFamily family : kFamilies)
            if (const std::string fault = faultOf(seed, family, level); !fault.empty())
                return "family " + std::to_string(static_cast<int>(family)) + ", level " +
                       std::to_string(static_cast<int>(level)) + "\n" + fault;
        return std::string();
    });
}

} // namespace OXA::TestTools
