// Registers for what a program reads without an instruction that makes it.
#pragma once

#include "support/status.h"

#include <cstdint>

namespace OXA {

class CShaderIndexedTempDecl;
class CTranslationContext;
struct SShaderInputDescriptor;

// Declares the payload registers with the constants, descriptors and sampler tables of a pipeline
// that describes its own bindings. Other shaders have none. A thread that runs two objects of four
// channels has halves: each register is then declared twice.
ErrorCode DeclarePreparedRegisters(CTranslationContext& context, const SShaderInputDescriptor& descriptor,
                                   bool hasHalves);

// Gives each array of temporaries registers of its own or a place in scratch memory.
ErrorCode AssignVec4ArrayRegisters(CTranslationContext& context, const CShaderIndexedTempDecl& arrays);
// Whether the compiler chose to keep a temporary array in registers for the vec4 path.
bool IsVec4ArrayInRegisters(const CShaderIndexedTempDecl& arrays, uint32_t number);

} // namespace OXA
