// Single messages, as a hand-written kernel sends them.
#pragma once

#include "kernel/code.h"
#include "shared/kernel/shared_units.h"

namespace OXA::TestTools {

using Registers = std::vector<std::vector<uint32_t>>;

constexpr unsigned kPayload = 10, kResponse = 50;
constexpr uint32_t kUntouched = 0xEEEEEEEE;
constexpr uint32_t kHeader = 1 << 19;
constexpr uint32_t Returns(uint32_t registers) { return registers << 20; }

struct Sent
{
    unsigned size = 8;    // channels of the instruction
    unsigned quarter = 0; // the first group of eight that it serves
    uint32_t channels = ~0u;
};

// The response lies from kResponse on; what it leaves out is kUntouched.
inline NativeThread Send(SharedUnits& units, Family family, unsigned target, uint32_t descriptor,
                         const Registers& payload, const Sent& sent = {})
{
    std::map<unsigned, std::vector<uint32_t>> registers;
    for (unsigned i = 0; i < payload.size(); ++i)
        if (!payload[i].empty())
            registers[kPayload + i] = payload[i];
    registers[kResponse].assign(8 * 16, kUntouched);
    const bool returns = descriptor >> 20 & 31;
    return Code(family)
        .Op(49, sent.size, returns ? R(kResponse, U32) : A(0),
            {R(kPayload, U32, 0, 0), I(descriptor | static_cast<uint32_t>(payload.size()) << 25)},
            {.quarter = sent.quarter, .function = target})
        .Run(registers, units.Target(), sent.channels);
}

// What the run is refused for; empty when it isn't.
template <class Run>
std::string Refusal(Run run)
{
    try {
        run();
        return "";
    } catch (const std::runtime_error& error) {
        return error.what();
    }
}

} // namespace OXA::TestTools
