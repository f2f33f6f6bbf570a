// What some chips need to split a patch as its factors say; for both paths. The factors are two values, in
// the order in which they lie in the patch:
//
//     low      a mark, nothing, and the inside factors V and U of a quad
//     high     the edges V1, U1, V0 and U0; of a triangle the inside factor and the edges W0, V0 and U0
#pragma once

#include "declaration_codes.h"
#include "translate/ir_building.h"
#include "translate/stage/hull/dispatch.h"

#include <algorithm>

namespace OXA {

template <class Operation>
class FactorCorrections
{
public:
    FactorCorrections(Operation& op, uint32_t low, uint32_t high) : op_(op), low_(low), high_(high) {}

    // The inside of a quad that is split at all is split as well. The paths differ in what they take for
    // "not at all".
    void RaiseInside()
    {
        constexpr bool kIsVec4 = Operation::kIsVec4;
        constexpr IROpcode kJoin = kIsVec4 ? IROpcode::Vec4Maximum : IROpcode::Vec4Or;
        const uint32_t all = op_.NewValue(), raised = op_.NewValue();
        const IRValue one = IRValue::Immediate(1.0f);
        Join(kJoin, all, high_, IRValue(high_, Order(2, 3, 0, 1)));
        Join(kJoin, all, all, IRValue(low_, Order(2, 3, 2, 3)));
        Join(kJoin, all, all, IRValue(all, Order(1, 0, 3, 2)));
        op_.Compare(IROpcode::Vec4Compare, kIsVec4 ? ILComparison::Greater : ILComparison::NotEqual, low_,
                    one);
        op_.Select({raised, kInside, IRDataType::F32}, low_, IRValue::Immediate(2.0f), 0);
        op_.Compare(IROpcode::Vec4Compare, kIsVec4 ? ILComparison::Greater : ILComparison::NotEqual, all,
                    one);
        op_.Select({low_, kInside, IRDataType::F32}, raised, low_, 0);
    }

    // Patches whose edges are split much finer than their inside.
    void MarkSteepPatches(TESSELLATOR_DOMAIN_TYPE domain, TESSELLATOR_PARTITIONING_TYPE partitioning)
    {
        using enum TESSELLATOR_PARTITIONING_TYPE;
        const bool isQuad = domain == TESSELLATOR_DOMAIN_TYPE::Quad;
        const uint32_t edges = CountSegments(high_, partitioning);
        uint32_t inside = isQuad ? CountSegments(low_, partitioning) : edges;
        const uint8_t insideOrder = isQuad ? Order(3, 2, 3, 2) : Order(0, 0, 0, 0);
        if (partitioning == Integer || (!isQuad && partitioning == FractionalOdd)) {
            const uint32_t least = op_.NewValue();
            Number(IROpcode::Vec4MaximumU32, least, inside, partitioning == Integer ? 2 : 3);
            inside = least;
        }

        const uint32_t marks = op_.NewValue();
        FindSteepEdges(marks, edges, IRValue(inside, insideOrder), isQuad);
        if (partitioning != FractionalOdd)
            ReplaceForFewSegments(marks, edges, inside, isQuad);
        const uint32_t any = Any(marks, isQuad);
        op_.Op(IROpcode::Vec4Move).Dst({low_, kMark, IRDataType::S32}).Src(any);
    }

private:
    static constexpr uint8_t kMark = 0b0001, kInside = 0b1100;
    static constexpr uint8_t Order(uint32_t x, uint32_t y, uint32_t z, uint32_t w)
    {
        return static_cast<uint8_t>(x | y << 2 | z << 4 | w << 6);
    }

    void Join(IROpcode opcode, uint32_t into, const IRValue& a, const IRValue& b)
    {
        // A component must not change before it has been read.
        const uint32_t joined = op_.NewValue();
        op_.Op(opcode).Dst(joined).Src(a).Src(b);
        op_.Op(IROpcode::Vec4Move).Dst(into).Src(joined);
    }
    void Number(IROpcode opcode, uint32_t into, const IRValue& value, uint32_t number)
    {
        op_.Op(opcode).Dst(into).Src(value).Src(IRValue::Immediate(number));
    }

    void Multiply(uint32_t value, uint32_t by)
    {
        const uint32_t shifted = op_.NewValue();
        Number(IROpcode::Vec4ShiftLeft, shifted, value, by / 2);
        if (by % 2 != 0)
            Add(value, value, shifted);
        else
            op_.Op(IROpcode::Vec4Move).Dst({value, kAllComponents, IRDataType::S32}).Src(shifted);
    }

    // As the tessellator will round them.
    uint32_t CountSegments(uint32_t factors, TESSELLATOR_PARTITIONING_TYPE partitioning)
    {
        const uint32_t count = op_.NewValue();
        op_.Op(IROpcode::Vec4RoundUp).Dst(count).Src(factors);
        op_.Op(IROpcode::Vec4F32ToU32).Dst(count).Src(count);
        if (partitioning == TESSELLATOR_PARTITIONING_TYPE::FractionalOdd)
            Number(IROpcode::Vec4Or, count, count, 1);
        if (partitioning == TESSELLATOR_PARTITIONING_TYPE::FractionalEven)
            RoundToEven(count);
        return count;
    }
    void RoundToEven(uint32_t count)
    {
        Number(IROpcode::Vec4AddS32, count, count, 1);
        Number(IROpcode::Vec4And, count, count, ~1u);
    }

    // All ones for each edge that has too many segments beside the inside, or too few.
    void FindSteepEdges(uint32_t marks, uint32_t edges, const IRValue& inside, bool isQuad)
    {
        const uint32_t bound = op_.NewValue(), few = op_.NewValue(), number = op_.NewValue();
        Number(IROpcode::Vec4AddS32, bound, inside, ~0u);
        Multiply(bound, isQuad ? 3 : 4);
        Flag(marks, edges, bound);
        Number(IROpcode::Vec4AddS32, bound, inside, ~1u);
        Number(IROpcode::Vec4AddS32, number, edges, 1);
        Multiply(number, 4);
        Flag(few, bound, number);
        op_.Op(IROpcode::Vec4Or).Dst(marks).Src(marks).Src(few);
    }
    // 1 where `a` is greater.
    void Flag(uint32_t into, const IRValue& a, const IRValue& b)
    {
        const IRTarget target = {into, kAllComponents, IRDataType::S32};
        op_.Op(IROpcode::Vec4Move).Dst(target).Src(IRValue::Immediate(1u));
        op_.Compare(IROpcode::Vec4CompareS32, ILComparison::Greater, a, b);
        op_.Select(target, into, IRValue::Immediate(0u), 0);
    }

    // Where the inside has two segments, the sum of all edges counts.
    void ReplaceForFewSegments(uint32_t marks, uint32_t edges, uint32_t inside, bool isQuad)
    {
        constexpr uint32_t kMostSegments = 11;
        const uint32_t sum = op_.NewValue(), chosen = op_.NewValue(), least = op_.NewValue();
        if (isQuad) {
            SumQuadEdges(sum, edges, inside);
            op_.Op(IROpcode::Vec4MinimumU32)
                .Dst(least)
                .Src(IRValue(inside).Channel(2))
                .Src(IRValue(inside).Channel(3));
        } else {
            Add(sum, IRValue(edges).Channel(1), IRValue(edges).Channel(2));
            Add(sum, sum, IRValue(edges).Channel(3));
            op_.Op(IROpcode::Vec4Move)
                .Dst({least, kAllComponents, IRDataType::S32})
                .Src(IRValue(inside).Channel(0));
        }
        Flag(chosen, sum, IRValue::Immediate(kMostSegments));
        op_.Compare(IROpcode::Vec4CompareU32, ILComparison::LessEqual, least, IRValue::Immediate(2u));
        op_.Select({marks, kAllComponents, IRDataType::U32}, chosen, marks, 0);
    }
    void Add(uint32_t into, const IRValue& a, const IRValue& b)
    {
        op_.Op(IROpcode::Vec4AddS32).Dst(into).Src(a).Src(b);
    }
    // Opposite edges add up where the inside is split alike in both directions. Otherwise the finer one
    // counts.
    void SumQuadEdges(uint32_t sum, uint32_t edges, uint32_t inside)
    {
        const uint32_t even = op_.NewValue(), alike = op_.NewValue(), finer = op_.NewValue();
        op_.Op(IROpcode::Vec4Move).Dst({even, kAllComponents, IRDataType::S32}).Src(edges);
        RoundToEven(even);
        op_.Op(IROpcode::Vec4MaximumU32).Dst(finer).Src(even).Src(IRValue(even, Order(2, 3, 0, 1)));
        Add(alike, edges, IRValue(edges, Order(2, 3, 0, 1)));
        op_.Compare(IROpcode::Vec4CompareU32, ILComparison::Equal, IRValue(inside).Channel(2),
                    IRValue(inside).Channel(3));
        op_.Select({alike, kAllComponents, IRDataType::U32}, alike, finer, 0);
        Add(sum, IRValue(alike).Channel(0), IRValue(alike).Channel(1));
    }

    uint32_t Any(uint32_t marks, bool isQuad)
    {
        const uint32_t any = op_.NewValue();
        const auto add = [&](const IRValue& before, uint32_t channel) {
            op_.Op(IROpcode::Vec4Or).Dst(any).Src(before).Src(IRValue(marks).Channel(channel));
        };
        add(IRValue(marks).Channel(1), 2);
        add(any, 3);
        if (isQuad)
            add(any, 0);
        return any;
    }

    Operation& op_;
    const uint32_t low_;
    const uint32_t high_;
};

// Answers which further dwords have a value then.
template <class Operation>
uint32_t CorrectFactors(Operation& op, const SHullDispatch& dispatch, const STessellationFactors& factors,
                        uint32_t low, uint32_t high)
{
    constexpr uint32_t kFirstOfQuad = 2, kFirstOfTriangle = 4;
    FactorCorrections corrections(op, low, high);
    if (dispatch.raisesInside && factors.HasFrom(kFirstOfQuad))
        corrections.RaiseInside();
    const bool isQuad = dispatch.domain == TESSELLATOR_DOMAIN_TYPE::Quad;
    if (!dispatch.marksSteepPatches || !factors.HasFrom(isQuad ? kFirstOfQuad : kFirstOfTriangle))
        return 0;
    corrections.MarkSteepPatches(dispatch.domain, dispatch.partitioning);
    return 1;
}

} // namespace OXA
