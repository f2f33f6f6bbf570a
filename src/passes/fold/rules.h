// The rules of constant folding. A rule gets one instruction of the opcodes in its row, and returns whether
// it changed something; the instruction is then looked at again, by the rules for what it became. So a rule
// must not undo another one.
#pragma once

#include "passes/fold/constant_folding.h"

namespace OXA {

using FoldingRule = bool(CFoldConstantsPass& pass, CIRInstruction& ir);

FoldingRule ForwardUniformMerge; // constant_folding.cpp

// products.cpp
FoldingRule FormDivision;           // 1 / x * y
FoldingRule FoldRepeatedAddend;     // a + a * c, a + (a + a)
FoldingRule FactorCommonMultiplier; // a * p * s + (a * q * t + a * r * u)

// compares.cpp
FoldingRule CompareWithoutSquare; // a * a > 0
FoldingRule SelectByZeroCompare;  // x < 0 ? a : b

// data_moves.cpp
FoldingRule LowerConversion;
FoldingRule LowerIntegerMove;
FoldingRule ForwardChannelRead;
FoldingRule MergeElementMoves;
FoldingRule ForwardIndexedRead;
FoldingRule RemoveByteExtract;

} // namespace OXA
