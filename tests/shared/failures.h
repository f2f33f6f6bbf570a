// What fails in a test, for tests that look for the smallest thing that does.
#pragma once

#include <functional>
#include <string>

#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>

namespace OXA::TestTools {

inline std::string FailuresOf(const std::function<void()>& test)
{
    testing::TestPartResultArray failures;
    std::string text;
    {
        const testing::ScopedFakeTestPartResultReporter reporter(
            testing::ScopedFakeTestPartResultReporter::INTERCEPT_ONLY_CURRENT_THREAD, &failures);
        try {
            test();
        } catch (const std::exception& error) {
            text = std::string(error.what()) + "\n";
        }
    }
    for (int i = 0; i < failures.size(); ++i)
        text += failures.GetTestPartResult(i).message() + std::string("\n");
    return text;
}

} // namespace OXA::TestTools
