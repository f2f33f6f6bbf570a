// What several rules need to know about operands and constants.
#pragma once

#include "ir/classes/alu/fold/vec4_constant.h"
#include "passes/rewrite/rewrite.h"

namespace OXA {

// The instruction behind a source, if it is that operation, runs on the same channels and changes its result
// no further. The reader may still take one element of the result, choose components or change the sign.
CIRInstruction* FindOperation(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                              IROpcode opcode);
// What an operation reads to compute the element or the components that its reader takes. Empty where a
// source can't say that. The signs are those of the operation alone: whether it hands on the reader's is up
// to the rule.
std::optional<SIRSource> ReadBehind(const CIRInstruction& reader, uint32_t source,
                                    const CIRInstruction& operation, uint32_t operand);
// The part of an operand from which `read` gets its part of the result. Empty where a source can't say that.
std::optional<SIRSource> SelectLike(const SIRSource& read, const SIRSource& operand, bool isVec4);
// Like FindOperation, but only where the reader takes all channels as they are: the instruction may then be
// changed, or its operands read as they stand.
CIRInstruction* FindOperand(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                            IROpcode opcode);

// The opcode that does a scalar operation on the values of an instruction: scalars or components of vec4, and
// for sums and products also floats of 64 bits. Rules name the scalar one of 32 bits.
IROpcode TwinOf(const CIRInstruction& ir, IROpcode scalar);

// What a source holds in the components that its instruction writes; on the scalar path there is one.
std::optional<Vec4Constant> FindConstant(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source);
// The float that a source holds in all components that its instruction writes.
std::optional<float> FindNumber(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source);

// The larger or smaller one of two constants, as the opcode understands them. None for other operations,
// nor where only the hardware can tell.
std::optional<uint32_t> FoldMinMax(IROpcode opcode, uint32_t a, uint32_t b);
std::optional<Vec4Constant> FoldMinMax(IROpcode opcode, const Vec4Constant& a, const Vec4Constant& b);

// Whether each component that a vec4 instruction writes comes from the same one of the source.
bool ReadsInOrder(const CIRInstruction& ir, uint32_t source);

// The opposite of a float operand.
SIRSource Negated(SIRSource source);

// Where a vec4 source reads the same four elements for every vertex: lets it read them from a register of
// their own, which is filled in front of the place unless there is one already.
bool HoistQuad(CRewritePass& pass, CIRInstruction& ir, uint32_t source, CIRInstruction& place);

} // namespace OXA
