// Random numbers for the statements of a program. Some statements draw those of an earlier one again but for
// a detail or two, which compilers must not overlook:
//
//     draws.Begin();
//     const std::string statement = ...; // with draws.Below(count)
//     draws.Keep();                      // where it is worth being repeated
#pragma once

#include <cstdint>
#include <random>
#include <vector>

namespace OXA::TestTools {

class RepeatedDraws
{
public:
    explicit RepeatedDraws(uint32_t seed) : random_(seed) {}

    uint32_t Below(uint32_t count)
    {
        const uint32_t fresh = Fresh();
        drawn_.push_back(drawn_.size() < repeated_.size() ? repeated_[drawn_.size()] : fresh);
        return drawn_.back() % count;
    }

    void Begin()
    {
        constexpr uint32_t kShare = 6; // of all statements
        repeated_.clear();
        if (Fresh() % kShare == 0 && !kept_.empty()) {
            repeated_ = kept_;
            for (uint32_t changes = 1 + Fresh() % 2; changes > 0; --changes)
                repeated_[Fresh() % repeated_.size()] = Fresh();
        }
        drawn_.clear();
    }
    void Keep() { kept_ = drawn_; }

private:
    uint32_t Fresh() { return static_cast<uint32_t>(random_() >> 3); }

    std::mt19937 random_;
    std::vector<uint32_t> drawn_, repeated_, kept_;
};

} // namespace OXA::TestTools
