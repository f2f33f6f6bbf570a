// What the handlers of buffers, typed surfaces and atomic operations are written with: the messages of one
// access to memory, for all channels of the thread.
#pragma once

#include "ir/classes/message/surface_forms.h"
#include "translate/memory_operand.h"
#include "translate/scalar/operation.h"

namespace OXA {

struct MemoryRequest
{
    IROpcode opcode = IROpcode::None;
    uint8_t components = kAllComponents; // of the value that is read or written

    // Component x of each: the address, then the data.
    static constexpr uint32_t kMost = 8;
    IRValue sources[kMost] = {0, 0, 0, 0, 0, 0, 0, 0};
    uint32_t sourceCount = 0;
    void Add(const IRValue& value) { sources[sourceCount++] = value; }
};

// Signs are applied: messages take values as they are.
IRValue ReadMemorySource(ScalarOperation& op, uint32_t source, uint8_t components = SShaderWriteMask::X);

// What the program adds to the place in the binding table.
std::optional<uint32_t> LoadMemoryIndex(ScalarOperation& op, const MemoryOperand& memory);

// --- Where the access goes: sources of the request, and how messages take them.
// buffers.cpp: a byte, or one within a structure.
SurfaceAddress AddBufferPlace(ScalarOperation& op, const MemoryOperand& memory, MemoryRequest& request,
                              const IRValue& offset, const std::optional<IRValue>& structure);
// typed_surfaces.cpp: the coordinates of source 0. An operation on single samples has the sample in its last
// source.
SurfaceAddress AddTexelPlace(ScalarOperation& op, const MemoryOperand& memory, MemoryRequest& request,
                             bool hasSample);

// None where the memory has no such access.
IROpcode ReadMessageAt(const MemoryOperand& memory, SurfaceAddress address);
IROpcode WriteMessageAt(const MemoryOperand& memory, SurfaceAddress address);

// The components go to those of `into`.
void ReadMemory(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
                uint32_t into);
// Leaves out what the program's predicate does.
void WriteMemory(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
                 const IRValue& data);
// An atomic operation, for channels that the program's predicate lets through. What it returns goes to
// component x.
void ChangeMemory(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
                  uint32_t into);
// What was read, to the first destination: each component takes the one that the memory's swizzle names.
void StoreMemoryResult(ScalarOperation& op, uint32_t value, SShaderSwizzle swizzle);
uint8_t ComponentsOfResult(const ScalarOperation& op, SShaderSwizzle swizzle);

} // namespace OXA
