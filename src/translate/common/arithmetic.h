// Operations that are a single IR instruction, and those that nearly are; for both paths.
#pragma once

#include "il_instruction.h"
#include "ir/constants.h"
#include "translate/ir_building.h"
#include "translate/operation_row.h"
#include "translate/translator.h"

namespace OXA {

// The destination becomes the source as it is.
template <class Operation>
bool CopiesWhole(const Operation& op)
{
    const SShaderDestinationRegisterToken& destination = op.il.GetDestinationRegister(0);
    const SShaderSourceRegisterToken& source = op.il.GetSourceRegister(0);
    return !op.il.GetHeader().hasPredicate && destination.writeMask == kAllComponents &&
           !destination.saturate && !source.negate && !source.absolute && source.swizzle == kIdentitySwizzle;
}

// All sources through one instruction.
template <class Operation>
void Apply(Operation& op, IROpcode opcode, IRDataType type)
{
    const uint32_t sources = op.SourceCount();
    op.FetchFor(opcode, sources, op.row.components);
    IRValue values[] = {0, 0, 0, 0};
    for (uint32_t i = 0; i < sources; ++i) {
        const IRValue value = op.SourceFor(opcode, i);
        const bool isNegated = i + 1 == sources && op.row.lastSource == LastSource::Negated;
        values[i] = isNegated ? -value : value;
    }
    {
        auto step = op.Compute(opcode, type);
        for (uint32_t i = 0; i < sources; ++i)
            step.Src(values[i]);
    }
    op.Store();
}

template <class Operation>
void TranslateOperation(Operation& op)
{
    Apply(op, op.row.opcode, op.row.type);
}

// The native instruction chooses by a condition of its own, which leaves no room for a predicate. It copies
// denormals, which OpenCL wants to be treated as in any other operation: a sum does that, and one with -0
// keeps the sign of zeros.
template <class Operation>
void TranslateMaximumMinimum(Operation& op)
{
    const bool keepsDenormals = op.row.type == IRDataType::F32 &&
                                op.setup.client == COMPILER_CLIENT_TYPE::OpenCL &&
                                op.setup.hardware.Has(Workaround::MaximumKeepsDenormals);
    const auto operand = [&](uint32_t source) -> IRValue {
        if (!keepsDenormals)
            return op.SourceFor(op.row.opcode, source);
        const uint32_t flushed = op.SourceTemporary(source);
        op.Intermediate(IROpcode::Vec4Add, flushed)
            .Src(op.Source(source))
            .Src(IRValue::Immediate(-0.0f))
            .Precise(true);
        return flushed;
    };
    op.FetchFor(op.row.opcode, 2);
    const IRValue a = operand(0), b = operand(1);
    const IRTarget result = op.UnpredicatedResult(op.row.type);
    op.Op(op.row.opcode).Dst(result).Src(a).Src(b).Precise(op.il.GetHeader().precise);
    op.StoreFrom(result);
}

// Later passes can often do without copies of whole registers.
template <class Operation>
void TranslateMove(Operation& op)
{
    if (!CopiesWhole(op)) {
        const bool isTyped = op.row.type != IRDataType::None;
        Apply(op, op.row.opcode, isTyped ? op.row.type : IRDataType::F32);
        return;
    }
    op.FetchFor(IROpcode::RegisterMove, 1);
    op.Op(IROpcode::RegisterMove).Dst({op.ResultTemporary(), kAllComponents, op.row.type}).Src(op.Source(0));
    op.Store();
}

// The fraction of a small negative number is rounded up to 1 by some products, and others return it
// with a sign.
template <class Operation>
void TranslateFraction(Operation& op)
{
    const bool mayBeOne = op.setup.hardware.Has(Workaround::FractionBelowOne);
    if (!mayBeOne && !op.setup.hardware.Has(Workaround::FractionAbsolute)) {
        TranslateOperation(op);
        return;
    }
    op.Fetch(1);
    const uint32_t fraction = op.SourceTemporary(0);
    op.Intermediate(op.row.opcode, fraction).Src(op.Source(0));
    if (mayBeOne && op.setup.ignoresNonFinite && !op.il.GetHeader().precise) { // a NaN becomes a number
        op.Compute(IROpcode::Vec4Minimum, IRDataType::F32)
            .Src(IRValue(fraction).Absolute())
            .Src(IRValue::Immediate(kLargestFraction));
        op.Store();
        return;
    }
    if (mayBeOne)
        op.ForEach([&] {
            op.Compare(IROpcode::Vec4CompareU32, ILComparison::NotEqual, fraction, IRValue::Immediate(1.0f),
                       1);
            op.Select({fraction, kAllComponents, IRDataType::U32}, fraction,
                      IRValue::Immediate(kLargestFraction), 1);
        });
    op.Compute(IROpcode::Vec4Move, IRDataType::F32).Src(IRValue(fraction).Absolute());
    op.Store();
}

// The rounding mode is one of the thread.
template <class Operation>
void TranslateHalfConversion(Operation& op)
{
    op.Op(op.row.opcode);
    Apply(op, IROpcode::Vec4F32ToF16, op.row.type);
    op.Op(IROpcode::RoundingModeDefault);
}

// --- Two results: a high and a low half, a sum and its carry, a quotient and the remainder.

template <class Operation>
void TranslateTwoResultIntegerOp(Operation& op)
{
    const bool isBorrow = op.row.opcode == IROpcode::Vec4SubtractBorrow;
    const bool hasCarry = isBorrow || op.row.opcode == IROpcode::Vec4AddCarry;
    const bool isPlain = hasCarry && !op.IsWanted(1); // no need of the accumulator
    const IROpcode opcode = !isPlain             ? op.row.opcode
                            : Operation::kIsVec4 ? IROpcode::Vec4AddS32
                            : isBorrow           ? IROpcode::ScalarSubtractU32
                                                 : IROpcode::ScalarAddU32;
    op.FetchPair(2);
    const IRValue a = op.SourceFor(opcode, 0);
    const IRValue b = op.SourceFor(opcode, 1);
    if (isPlain)
        op.ComputeInto(op.PairTarget(0), opcode).Src(a).Src(isBorrow && Operation::kIsVec4 ? -b : b);
    else
        op.ComputeInto(op.PairTarget(0), opcode).Dst(op.PairTarget(1)).Src(a).Src(b);
    op.StorePair();
}

template <class Operation>
void TranslateIntegerDivide(Operation& op)
{
    op.FetchPair(2);
    const IRValue a = op.SourceFor(op.row.opcode, 0);
    const IRValue b = op.SourceFor(op.row.opcode, 1);
    const IROpcode remainder =
        op.row.opcode == IROpcode::Vec4QuotientS32 ? IROpcode::Vec4RemainderS32 : IROpcode::Vec4RemainderU32;
    op.ComputeInto(op.PairTarget(0), op.row.opcode).Src(a).Src(b);
    op.ComputeInto(op.PairTarget(1), remainder).Src(a).Src(b);
    op.StorePair();
}

} // namespace OXA
