// What each native opcode is called and which operands it has, generation by generation.
#pragma once

#include "client_types.h"
#include "native/opcodes.h"

#include <bit>

namespace OXA {

// Bits of NativeOpcodeInfo::traits. The first three are the sources in order.
enum NativeOpcodeTrait : uint8_t
{
    kSource0 = 1 << 0,
    kSource1 = 1 << 1,
    kSource2 = 1 << 2,
    kDestination = 1 << 3,
    kWritesAccumulator = 1 << 4, // only when the instruction's accumulator write is enabled
    kReadsAccumulator = 1 << 5,
    kFlowControl = 1 << 6,
};

struct NativeOpcodeInfo
{
    NativeOpcode opcode;
    const char* name;
    uint8_t traits;
    uint8_t generations; // a bit for each, from FamA up

    constexpr bool Has(NativeOpcodeTrait trait) const { return traits & trait; }
    constexpr uint32_t SourceCount() const { return std::bit_width(traits & 7u); }
};

// An opcode that the generation lacks has no operands.
const NativeOpcodeInfo& GetOpcodeInfo(RenderCoreFamily family, NativeOpcode opcode);

} // namespace OXA
