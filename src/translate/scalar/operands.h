// How the registers of the input program are read and written on the scalar path, by kind. Handlers reach
// them by the verbs of ScalarOperation alone.
#pragma once

#include "ir/program/translation_context.h"
#include "translate/register_index.h"
#include "translate/scalar/operation.h"

namespace OXA {

// --- operands.cpp
// The value that holds the given components of a source: the program's register itself where it has one, and
// nothing is copied.
uint32_t ReadScalarSource(ScalarOperation& op, uint32_t source, uint8_t components);
// A constant whose components lie side by side in a register; nothing for other sources. The mask has the
// components to compute.
std::optional<IRValue> ReadConstantVector(ScalarOperation& op, uint32_t source, uint8_t mask);
// What a destination holds now, for the components that the program writes.
void ReadScalarDestination(ScalarOperation& op, uint32_t destination, uint32_t into);
// What the operation computed, to where the program wants it. Channels that the program's predicate leaves
// out keep what is there.
void WriteScalarDestination(ScalarOperation& op, uint32_t destination, uint32_t from);
// The index that an operand adds to its number: component x of the value that is read.
IRValue ReadIndex(ScalarOperation& op, const RegisterIndex& index);
// One instruction a component, which reads something that all objects share.
template <class ValueOf>
void LoadShared(ScalarOperation& op, uint32_t into, uint8_t components, IROpcode opcode, ValueOf valueOf)
{
    const CIRInstruction* last = nullptr;
    op.ForEachRegister(components, [&](uint32_t component, uint32_t half) {
        CIRStep step = last ? op.ir.Repeat(*last) : op.One(opcode, half);
        last = step.Get();
        step.ChannelGroup(op.ChannelGroup(half)).Dst(op.RegisterOf(into, component, half));
        step.Src(valueOf(component));
    });
}
inline void SpreadVector(ScalarOperation& op, const IRValue& vector, uint32_t into, uint8_t components)
{
    LoadShared(op, into, components, IROpcode::BroadcastElement,
               [&](uint32_t component) { return IRValue(vector.reg).Element(vector.element + component); });
}

// --- operands_arrays.cpp: registers that an index reaches.
struct ArrayElement
{
    SIndexedArray array;
    uint32_t number;
    RegisterIndex index; // its addressing register adds to the number
    bool isOutput = false;
    std::optional<IRValue> computedIndex = {}; // which adds to it instead

    bool IsFixed() const { return !index.addressing && !computedIndex; }
};
// Nothing for an operand that is a register of its own.
std::optional<ArrayElement> FindElement(ScalarOperation& op, ILRegister kind, const RegisterIndex& index);
void ReadElement(ScalarOperation& op, const ArrayElement& element, uint32_t into, uint8_t components);
void WriteElement(ScalarOperation& op, const ArrayElement& element, uint32_t from, uint8_t components);
void ReadIndexedInput(ScalarOperation& op, const RegisterIndex& index, uint32_t into, uint8_t components);
// An input where objects have several vertices: the program names one of them as well. Answers the value that
// holds it.
uint32_t ReadVertexInput(ScalarOperation& op, uint32_t source, uint8_t components);

// --- operands_patch.cpp: registers of hull programs that lie in the memory of their patch.
bool IsInPatch(const ScalarOperation& op, uint32_t source);
void ReadPatchSource(ScalarOperation& op, uint32_t source, uint32_t into);
void WritePatchDestination(ScalarOperation& op, uint32_t destination, uint32_t from);

// --- operands_resources.cpp
void ReadConstantBuffer(ScalarOperation& op, uint32_t source, uint32_t into, uint8_t components);
// One read of a buffer serves all components that lie side by side. Nothing for those that don't: an index
// may choose others for each channel.
std::optional<IRValue> ReadBufferVector(ScalarOperation& op, uint32_t source, uint8_t components);
// What component x of a value is in the first enabled channel, to element 0.
void ReadFirstChannel(ScalarOperation& op, const IRValue& value, uint32_t into);
// A message has one index for all channels: that of the first enabled one. It goes to element 0.
void LoadTableIndex(ScalarOperation& op, const RegisterIndex& index, uint32_t into);

} // namespace OXA
