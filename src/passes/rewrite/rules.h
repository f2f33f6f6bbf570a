// The rules of constant folding. A rule gets one instruction of the opcodes in its row, and returns whether
// it changed something; the instruction is then looked at again, by the rules for what it became. So a rule
// must not undo another one.
#pragma once

#include "passes/rewrite/rewrite.h"

namespace OXA {

using RewriteRule = bool(CRewritePass& pass, CIRInstruction& ir);

RewriteRule ForwardUniformMerge; // constant_folding.cpp

// products.cpp
RewriteRule FormDivision;           // 1 / x * y
RewriteRule FoldRepeatedAddend;     // a + a * c, a + (a + a)
RewriteRule FactorCommonMultiplier; // a * p * s + (a * q * t + a * r * u)

// compares.cpp
RewriteRule CompareWithoutSquare; // a * a > 0
RewriteRule SelectByZeroCompare;  // x < 0 ? a : b

// data_moves.cpp
RewriteRule LowerConversion;
RewriteRule LowerIntegerMove;
RewriteRule ForwardChannelRead;
RewriteRule MergeElementMoves;
RewriteRule ForwardIndexedRead;
RewriteRule RemoveByteExtract;

} // namespace OXA
