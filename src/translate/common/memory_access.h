// What the handlers of buffers, texels and atomic operations are written with, for both paths: the messages
// of one access to memory, for all channels of the thread.
#pragma once

#include "il_instruction.h"
#include "translate/memory_request.h"

#include <bit>

namespace OXA {

struct ScalarOperation;
struct Vec4Operation;

// --- What the paths do in their own way.
// What the program adds to the place in the binding table: a register.
std::optional<uint32_t> LoadMemoryIndex(ScalarOperation& op, const MemoryOperand& memory);
std::optional<uint32_t> LoadMemoryIndex(Vec4Operation& op, const MemoryOperand& memory);
// What comes back goes to the components of `into` that the request names. With a component, the message
// leaves out what the program's predicate has there.
void SendMemoryRequest(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
                       std::optional<uint32_t> predicate, uint32_t into);
void SendMemoryRequest(Vec4Operation& op, const MemoryOperand& memory, const MemoryRequest& request,
                       std::optional<uint32_t> predicate, uint32_t into);

// Signs are applied: messages take values as they are.
template <class Operation>
IRValue ReadMemorySource(Operation& op, uint32_t source, uint8_t components = SShaderWriteMask::X)
{
    IRValue value = 0;
    op.WithComponents(components, [&] {
        op.FetchSource(source, components);
        value = op.SourceFor(IROpcode::SurfaceWriteRaw, source);
    });
    return value;
}

template <class Operation>
void ReadMemory(Operation& op, const MemoryOperand& memory, const MemoryRequest& request, uint32_t into)
{
    if (request.components != 0)
        SendMemoryRequest(op, memory, request, {}, into);
}

// Of some components, those that the flag of the first one decides about.
inline uint8_t ComponentsOfFirstFlag(const CShaderInstruction& il, uint8_t components)
{
    if (!il.GetHeader().hasPredicate || components == 0)
        return components;
    const SShaderSwizzle flags = il.GetPredicateRegister().Swizzle();
    const auto first = static_cast<uint32_t>(std::countr_zero(components));
    uint8_t found = 0;
    for (uint32_t c = first; c < kChannelCount; ++c)
        if ((components >> c & 1) && flags[c] == flags[first])
            found |= 1 << c;
    return found;
}

// Leaves out what the program's predicate does.
template <class Operation>
void WriteMemory(Operation& op, const MemoryOperand& memory, const MemoryRequest& request,
                 const IRValue& data)
{
    const bool hasPredicate = op.il.GetHeader().hasPredicate;
    for (uint8_t left = request.components; left != 0;) { // a message for each flag
        const auto first = static_cast<uint32_t>(std::countr_zero(left));
        MemoryRequest part = request;
        part.components = memory.HasFormat() ? left : ComponentsOfFirstFlag(op.il, left); // texels at once
        for (uint32_t c = first; c < kChannelCount; ++c)
            if (part.components >> c & 1)
                part.Add(data.Channel(c));
        left &= ~part.components;
        SendMemoryRequest(op, memory, part, hasPredicate ? std::optional(first) : std::nullopt, 0);
    }
}

// An atomic operation, for channels that the program's predicate lets through. What it returns goes to
// component x.
template <class Operation>
void ChangeMemory(Operation& op, const MemoryOperand& memory, const MemoryRequest& request, uint32_t into)
{
    std::optional<uint32_t> predicate;
    if (op.il.GetHeader().hasPredicate) // the flag of the first component that is written
        predicate = std::countr_zero(op.il.GetDestinationRegister(0).writeMask) % kChannelCount;
    SendMemoryRequest(op, memory, request, predicate, into);
}

// The components of the memory's value that the program stores, or those for some of the destination's.
inline uint8_t ComponentsOfResult(const CShaderInstruction& il, SShaderSwizzle swizzle,
                                  uint8_t destinations = kAllComponents)
{
    uint8_t components = 0;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (il.GetDestinationRegister(0).Writes(c) && (destinations >> c & 1))
            components |= 1 << swizzle[c];
    return components;
}

// What was read, to the first destination: each component takes the one that the memory's swizzle names. Only
// what is saturated counts as a number, and a float for which 16 bits are enough: others keep their bits.
template <class Operation>
void StoreMemoryResult(Operation& op, uint32_t value, SShaderSwizzle swizzle,
                       IRDataType type = IRDataType::U32)
{
    const SShaderDestinationRegisterToken& result = op.il.GetDestinationRegister(0);
    const bool isNumber =
        result.saturate || (type == IRDataType::F32 && result.precision == ILPrecision::Bits16);
    op.Fetch(0);
    op.Compute(IROpcode::Vec4Move, isNumber ? IRDataType::F32 : IRDataType::U32).Src({value, swizzle});
    op.Store();
}

} // namespace OXA
