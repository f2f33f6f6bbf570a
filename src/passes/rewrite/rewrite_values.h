// What several rules need to know about operands and constants.
#pragma once

#include "ir/classes/alu/fold/vec4_constant.h"
#include "passes/rewrite/rewrite.h"

namespace OXA {

// The instruction behind a source, if it is that operation, runs on the same channels and changes its result
// no further. The reader may still take one element of the result, choose components or change the sign.
CIRInstruction* FindOperation(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                              IROpcode opcode);
// What such an operation reads, of the element or the components that its reader takes. Empty where that
// can't be said. The signs are those of the operation alone: whether it hands on the reader's is up to the
// rule.
std::optional<SIRSource> ReadBehind(const CIRInstruction& reader, uint32_t source,
                                    const CIRInstruction& operation, uint32_t operand);
// The same instruction, but only where the reader takes all channels as they are: it may then be changed, or
// its operands read as they stand.
CIRInstruction* FindOperand(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                            IROpcode opcode);

// Both sources are the same constant, and an ordinary number: no zero, denormal, infinity or NaN.
bool AreEqualNormalConstants(const CRewritePass& pass, const CIRInstruction& a, uint32_t sourceOfA,
                             const CIRInstruction& b, uint32_t sourceOfB);
// The same for each component that a vec4 instruction writes.
bool AreEqualNormalVectors(const CRewritePass& pass, const CIRInstruction& a, uint32_t sourceOfA,
                           const CIRInstruction& b, uint32_t sourceOfB);

// The larger or smaller one of two constants, as the opcode understands them. None for other operations.
std::optional<uint32_t> FoldMinMax(IROpcode opcode, uint32_t a, uint32_t b);
Vec4Constant FoldMinMax(IROpcode opcode, const Vec4Constant& a, const Vec4Constant& b);

// Where a vec4 source reads the same four elements for every vertex: lets it read them from a register of
// their own, which is filled in front of the place unless there is one already.
bool HoistQuad(CRewritePass& pass, CIRInstruction& ir, uint32_t source, CIRInstruction& place);

} // namespace OXA
