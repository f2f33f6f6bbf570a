// What an instruction or its message does to memory that other accesses may reach.
#pragma once

#include <cstdint>

namespace OXA {

enum class MemoryEffect : uint8_t
{
    NoAccess, // also where it only asks for sizes
    Reads,    // may be repeated and left out
    Writes,
    Updates, // reads and writes at once
    Fences,  // no access may cross it
};

constexpr bool ChangesMemory(MemoryEffect effect)
{
    return effect == MemoryEffect::Writes || effect == MemoryEffect::Updates;
}

} // namespace OXA
