// Registers for what a program reads without an instruction that makes it.
#pragma once

#include "ir/payload_kinds.h"
#include "support/status.h"

#include <cstdint>

namespace OXA {

class CShaderFiniteDecl;
class CShaderIndexedTempDecl;
class CScalarTranslationContext;
class CTranslationContext;
struct SPayloadItem;
struct SShaderILState;
struct SShaderInputDescriptor;

// What the payload of a pipeline that describes its own bindings holds, in blocks of 32 bytes and in this
// order. Other shaders have none of it.
struct SPreparedPayload
{
    uint32_t constants = 0;       // Prepared96
    uint32_t descriptors = 0;     // Prepared97
    uint32_t samplerTables = 0;   // Prepared98
    uint32_t driverConstants = 0; // Prepared99
    bool hasSampleInfo = false;
    bool hasUnpackSelect = false;
};
SPreparedPayload MeasurePreparedPayload(const SShaderInputDescriptor& descriptor);
// The register `number` of a kind. Where registers are halves, two of them hold a block.
SPayloadItem PreparedItem(PayloadKind kind, uint32_t number, bool hasHalves);

// Declares the registers with these values. A thread that runs two objects of four channels has halves.
ErrorCode DeclarePreparedRegisters(CTranslationContext& context, const SShaderInputDescriptor& descriptor,
                                   bool hasHalves);

// On the scalar path two constants of the program share a register.
void DeclareScalarConstants(ErrorCode& status, CScalarTranslationContext& context,
                            const CShaderFiniteDecl& constants, PayloadKind kind);

// Gives each array of temporaries registers of its own or a place in scratch memory.
ErrorCode AssignVec4ArrayRegisters(CTranslationContext& context, const CShaderIndexedTempDecl& arrays);
// On the scalar path what an index reaches lies in scratch memory: arrays, inputs and outputs. Objects with
// several vertices have the inputs of all of them there. Inputs have no place if the stage fetches what an
// index names, or keeps them all in registers.
constexpr uint32_t kNoInputArray = ~0u;
ErrorCode PlaceScalarArrays(CScalarTranslationContext& context, const SShaderILState& program,
                            uint32_t inputsOfAll = 0);
// Whether the compiler chose to keep a temporary array in registers for the vec4 path.
bool IsVec4ArrayInRegisters(const CShaderIndexedTempDecl& arrays, uint32_t number);

} // namespace OXA
