// Numbers that make no sense, for what comes from outside.
#pragma once

#include <cstdint>
#include <cstring>
#include <iterator>
#include <random>

namespace OXA::TestTools {

class Damage
{
public:
    explicit Damage(uint32_t seed) : random_(seed) {}

    uint32_t Word() { return static_cast<uint32_t>(random_()); }
    uint32_t Below(uint32_t limit) { return Word() % limit; }
    template <class Value, size_t count>
    Value OneOf(const Value (&values)[count])
    {
        return values[Below(count)];
    }
    // Usually a small one, or one at which something ends.
    uint32_t Number()
    {
        constexpr uint32_t kEnds[] = {31,      32,       33,         63,         64,         127,
                                      249,     250,      255,        256,        0xFFFF,     0x10000,
                                      0xFFFFF, 0x100000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFE, 0xFFFFFFFF};
        return Below(3) ? Below(20) : Below(8) ? OneOf(kEnds) : Word();
    }
    // Some words of a record, which has no pointers in that part.
    void Change(void* record, size_t bytes)
    {
        for (uint32_t changes = Below(4); changes > 0; --changes) {
            const uint32_t word = Number();
            const size_t at = Below(static_cast<uint32_t>(bytes / sizeof word)) * sizeof word;
            std::memcpy(static_cast<char*>(record) + at, &word, sizeof word);
        }
    }
    template <class Record>
    void Change(Record& record)
    {
        Change(&record, sizeof record);
    }

private:
    std::mt19937 random_;
};

} // namespace OXA::TestTools
