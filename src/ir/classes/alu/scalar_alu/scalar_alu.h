// ScalarAlu: arithmetic, logic and conversions on one value a channel.
//
// An operation is a row in each of these tables: its properties in ir/opcodes/scalar_alu.def, operands other
// than one result and its sources in scalar_alu.cpp, its native code in emission.cpp or in the table that
// both paths share, its value in alu/fold.
#pragma once

#include "ir/classes/alu/alu.h"
#include "ir/classes/alu/exact_places.h"
#include "ir/type_codes.h"

namespace OXA {

// What few operations have beside their operands.
struct SScalarDetails
{
    // ScalarMacroMultiplyAdd: the places that keep what the registers of its result and of its sources lack.
    ExactPlaces exactPlaces;
    // ScalarTiledOffset: where memory has two channels, a bit of the row takes part in choosing one.
    bool swizzlesAddress = false;

    bool operator==(const SScalarDetails&) const = default;
};

class CIRScalarAlu : public CIRAlu
{
public:
    CIRScalarAlu(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRAlu(home, IRKind::ScalarAlu, opcode, width),
          comparison_(opcode == IROpcode::ScalarSelectByZeroCompare ? Comparison::NotEqual : Comparison::None)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    SScalarDetails details;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    bool IsOrdinaryComputation() const override;
    bool IsScratchDestination(uint32_t destination) const override;
    bool IsWidthLimited() const override;
    bool RequiresDistinctDestination() const override;
    bool NeedsTiedSources() const override;
    SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const override;
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;

    // The result compared with zero, into the flag register of an extra destination. A select by comparison
    // compares its last source instead.
    Comparison GetComparison() const override { return comparison_; }
    void SetComparison(Comparison comparison) override { comparison_ = comparison; }

    // Whether the native instruction compares its result with zero in the same step. It has one flag
    // register, so none under a predicate.
    bool CanCompareResult(Comparison comparison) const;

    // The accumulator in the place of a register: it holds one value until the next one that goes there.
    void SetImplicitDestination(bool implicit) override { writesAccumulator_ = implicit; }
    bool HasImplicitDestination() const override { return writesAccumulator_; }
    bool IsSourceMarked(uint32_t source) const override { return accumulatorSources_ >> source & 1; }
    void ReadAccumulator(uint32_t source) { accumulatorSources_ |= 1 << source; }

    // Multiples of the divisor stay multiples in sums, and one is enough in a product.
    ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const override;

    void Emit(EmitContext& code) override;

private:
    Comparison comparison_ : 3;
    bool writesAccumulator_ : 1 = false;
    uint8_t accumulatorSources_ : 4 = 0; // a bit for each
};
static_assert(sizeof(CIRScalarAlu) == 128); // most instructions: see CIRInstruction

// Whether the native instruction compares its result with zero in the same step; false for other kinds.
bool CanCompareResult(const CIRInstruction& ir, Comparison comparison);
// Lets an addition read the accumulator in the place of a source.
void ReadAccumulator(CIRInstruction& ir, uint32_t source);

// 64-bit operations have a class of their own.
IRCreateFunction CreateScalarAlu;

} // namespace OXA
