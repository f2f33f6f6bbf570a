// One access to memory on its way to messages, for both paths: what the handlers of buffers, texels and
// atomic operations fill in, and SendMemoryRequest of their path takes.
#pragma once

#include "ir/classes/message/surface_access.h"
#include "translate/memory_operand.h"

namespace OXA {

struct MemoryRequest
{
    IROpcode opcode = IROpcode::None;
    uint8_t components = kAllComponents; // of the value that is read or written

    // The first component of each is meant: the address, then the data. Buffers with a 64-bit address have
    // the distance from it here.
    static constexpr uint32_t kMost = 8;
    IRValue sources[kMost] = {0, 0, 0, 0, 0, 0, 0, 0};
    uint32_t sourceCount = 0;
    void Add(const IRValue& value) { sources[sourceCount++] = value; }

    // SurfaceAddress::SharedStrided
    uint8_t stride = 1;
    uint16_t offset = 0;
};

// None where the memory has no such access.
IROpcode ReadMessageAt(const STranslationSetup& setup, const MemoryOperand& memory, SurfaceAddress address);
IROpcode WriteMessageAt(const STranslationSetup& setup, const MemoryOperand& memory, SurfaceAddress address);

SurfacePath PathOf(const STranslationSetup& setup);

// Of the values that a resource returns.
IRDataType DataOf(SHADER_RESOURCE_RETURN_TYPE data);

// What its messages say beside their operands.
SurfaceAccess DescribeAccess(const STranslationSetup& setup, const CShaderInstruction& il,
                             const MemoryOperand& memory, const MemoryRequest& request);

} // namespace OXA
