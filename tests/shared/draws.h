// Random numbers for what a test makes up:
//
//     class RandomProgram : Draws
//     {
//     public:
//         explicit RandomProgram(uint32_t seed) : Draws(seed) {}
//         std::string Operation() { return Chance(3) ? "Add" : kOthers[Below(std::size(kOthers))]; }
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

namespace OXA::TestTools {

class Draws
{
public:
    explicit Draws(uint32_t seed) : random_(seed) {}

    // With 28 bits at the most.
    uint32_t Below(uint32_t limit) { return static_cast<uint32_t>(random_() >> 4) % limit; }
    bool Chance(uint32_t of = 2) { return Below(of) == 0; }
    template <class List>
    void Shuffle(List& list)
    {
        std::ranges::shuffle(list, random_);
    }
    // Among them, the first and the last possible one are more likely than others.
    std::vector<uint32_t> DifferentNumbers(size_t count, uint32_t end, uint32_t first = 0)
    {
        std::vector<uint32_t> numbers;
        while (numbers.size() < count) {
            const uint32_t kind = Below(4), number = kind == 0   ? first
                                                     : kind == 1 ? end - 1
                                                                 : first + Below(end - first);
            if (std::ranges::find(numbers, number) == numbers.end())
                numbers.push_back(number);
        }
        return numbers;
    }

private:
    std::mt19937 random_;
};

} // namespace OXA::TestTools
