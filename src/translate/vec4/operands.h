// How the registers of the input program are read and written, by kind. Handlers reach them by the verbs of
// Vec4Operation alone.
#pragma once

#include "translate/register_index.h"
#include "translate/vec4/operation.h"

#include <array>
#include <optional>

namespace OXA {

template <uint32_t... Extents>
class NamedRegisters;

// --- operands.cpp. Registers of the program on their way into a temporary (`into`) and out of it.
void Move(Vec4Operation& op, uint32_t into, uint32_t from);
// The register that addresses an operand, into address register `address`. Its offset counts where the token
// says that it has one.
void LoadAddress(Vec4Operation& op, uint32_t address, const SShaderSourceRegisterToken& from,
                 uint32_t offset);
// What an operand adds to its number: the first component that is read.
IRValue ReadIndex(Vec4Operation& op, const RegisterIndex& index);

// The first component of each value, as components of one register. Those that nothing gives hold anything.
IRValue PutTogether(Vec4Operation& op, const std::array<std::optional<IRValue>, kChannelCount>& components);

// --- operands_inputs.cpp
void ReadInput(Vec4Operation& op, uint32_t into, uint32_t number, uint32_t vertex);
void FetchInput(Vec4Operation& op, uint32_t source);

// The same: registers that lie in a patch.
void FetchPatchRegister(Vec4Operation& op, uint32_t source);
void FetchPatchConstant(Vec4Operation& op, uint32_t source);
void ReadPatchOutput(Vec4Operation& op, const RegisterIndex& index, uint32_t into);
void WritePatchOutput(Vec4Operation& op, const RegisterIndex& index, uint32_t from, uint8_t mask);

// --- operands_resources.cpp
// What component x of a value is in the first enabled channel, to element 0.
void ReadFirstChannel(Vec4Operation& op, const IRValue& value, uint32_t into);
void ReadTableIndex(Vec4Operation& op, ILRegister kind, const RegisterIndex& operand, uint32_t into);
void FetchConstantBuffer(Vec4Operation& op, uint32_t source);

// --- operands_arrays.cpp
void ReadTemporary(Vec4Operation& op, const RegisterIndex& index, uint32_t into);
void WriteTemporary(Vec4Operation& op, const RegisterIndex& index, uint32_t from);
void ReadArrayElement(Vec4Operation& op, uint32_t into, uint32_t array, uint32_t element);
void ReadOutput(Vec4Operation& op, const RegisterIndex& index, uint32_t into);
void WriteOutput(Vec4Operation& op, const RegisterIndex& index, uint32_t from);
// An index alone, in the first component of a register. Returns `into`.
uint32_t MoveIndex(Vec4Operation& op, const RegisterIndex& index, uint32_t into);
// The place of a register that an index names, among those that lie side by side.
void FindPlace(Vec4Operation& op, uint32_t place, NamedRegisters<2>& map, uint32_t number);

} // namespace OXA
