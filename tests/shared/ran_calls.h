// How many random programs have really called a function: most short ones lose their calls before they run.
// The property `programsWithCalls` of a test tells it, which --gtest_output=json writes.
#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <utility>

namespace OXA::TestTools {

class RanCalls
{
public:
    static void Note() { hasAny_ = true; }
    static void EndProgram()
    {
        if (!std::exchange(hasAny_, false))
            return;
        const testing::TestInfo* const test = testing::UnitTest::GetInstance()->current_test_info();
        programs_ = std::exchange(test_, test) == test ? programs_ + 1 : 1;
        testing::Test::RecordProperty("programsWithCalls", std::to_string(programs_));
    }

private:
    static inline thread_local bool hasAny_ = false;
    static inline thread_local const testing::TestInfo* test_ = nullptr;
    static inline thread_local uint32_t programs_ = 0; // of that test
};

} // namespace OXA::TestTools
