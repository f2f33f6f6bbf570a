// Cube maps, whose coordinates are a direction, for both paths.
#pragma once

#include "translate/ir_building.h"

namespace OXA {

// One of two floats, by the comparison of two others.
template <class Operation>
void Choose(Operation& op, const IRTarget& target, const IRValue& a, ILComparison comparison,
            const IRValue& b, const IRValue& yes, const IRValue& no)
{
    op.WithComponents(target.writeMask, [&] {
        op.ForEach([&] {
            op.Compare(IROpcode::Vec4Compare, comparison, a, b);
            op.Select({target.reg, target.writeMask, IRDataType::F32}, yes, no, 0);
        });
    });
}

// The direction, as long as its largest component is 1. The layer of an array stays what it is. A projected
// direction points the other way where component w is negative.
template <class Operation>
uint32_t NormalizeDirection(Operation& op, const IRValue& direction, bool isProjected)
{
    const uint32_t into = op.NewValue(), length = op.NewValue();
    const IRTarget target(length, SShaderWriteMask::X);
    const IRValue lengthOf = IRValue(length).Channel(0), zero = IRValue::Immediate(0.0f);
    op.WithComponents(kAllComponents, [&] {
        op.Op(IROpcode::Vec4Maximum)
            .Dst(target)
            .Src(direction.Channel(0).Absolute())
            .Src(direction.Channel(1).Absolute());
        op.Op(IROpcode::Vec4Maximum).Dst(target).Src(lengthOf).Src(direction.Channel(2).Absolute());
        if (isProjected)
            Choose(op, target, direction.Channel(3), ILComparison::GreaterEqual, zero, lengthOf, -lengthOf);
        op.Op(IROpcode::Vec4Reciprocal).Dst(target).Src(lengthOf);
        op.Op(IROpcode::Vec4Multiply).Dst({into, SShaderWriteMask::XYZ}).Src(direction).Src(lengthOf);
        op.Op(IROpcode::Vec4Move).Dst({into, SShaderWriteMask::W, IRDataType::F32}).Src(direction);
    });
    return into;
}

// The face of a cube that a direction meets. Seen from there, vectors have components x and y along its
// sides, and z towards the viewer.
template <class Operation>
class CubeFace
{
public:
    CubeFace(Operation& op, const IRValue& direction)
        : op_(op), axis_(op.NewValue()), scale_(op.NewValue()), signs_(op.NewValue()), number_(op.NewValue())
    {
        using enum ILComparison;
        const IRValue x = direction.Channel(0), y = direction.Channel(1), z = direction.Channel(2);
        const uint32_t largest = op.NewValue(), sign = op.NewValue();
        const IRValue axis = First(axis_), major = First(largest), positive = First(sign);
        // Of equal components the first one decides.
        Set(axis_, kX, Number(2));
        Choose(op, {axis_, kX}, z.Absolute(), Greater, y.Absolute(), axis, Number(1));
        Choose(op, {largest, kX}, z.Absolute(), Greater, y.Absolute(), z, y);
        Choose(op, {axis_, kX}, major.Absolute(), Greater, x.Absolute(), axis, Number(0));
        Choose(op, {largest, kX}, major.Absolute(), Greater, x.Absolute(), major, x);
        Set(sign, kX, Number(1));
        Choose(op, {sign, kX}, major, GreaterEqual, Number(0), positive, Number(-1));
        op.WithComponents(kXYZ, [&] {
            op.Op(IROpcode::Vec4Reciprocal).Dst({scale_, kX}).Src(major.Absolute());
            // Each axis has two faces.
            op.Op(IROpcode::Vec4Add).Dst({number_, kX}).Src(axis).Src(axis);
            op.Op(IROpcode::Vec4Add).Dst({number_, kY}).Src(First(number_)).Src(Number(1));
        });
        Choose(op, {number_, kX}, major, GreaterEqual, Number(0), number_, IRValue(number_).Channel(1));

        // Of the x, y and z faces: (-sign, -1, sign), (1, sign, sign) and (sign, -1, sign).
        Set(signs_, kXYZ, positive);
        Choose(op, {signs_, kX}, axis, NotEqual, Number(0), signs_, -positive);
        Choose(op, {signs_, kX}, axis, NotEqual, Number(1), signs_, Number(1));
        Choose(op, {signs_, kY}, axis, Equal, Number(1), signs_, Number(-1));
    }

    // 0 to 5, as a float.
    IRValue FaceNumber() const { return First(number_); }

    // The vector as it looks when the face is one away.
    uint32_t See(const IRValue& vector)
    {
        const auto turned = [&](uint32_t a, uint32_t b, uint32_t c) {
            const auto of = [&](uint32_t i) { return SwizzleComponent(vector.swizzle, i); };
            return vector.Swizzled(static_cast<uint8_t>(of(a) | of(b) << 2 | of(c) << 4 | of(3) << 6));
        };
        const uint32_t seen = op_.NewValue();
        const IRTarget target(seen, kXYZ);
        Choose(op_, target, First(axis_), ILComparison::Equal, Number(0), turned(2, 1, 0), vector);
        Choose(op_, target, First(axis_), ILComparison::Equal, Number(1), turned(0, 2, 1), seen);
        op_.WithComponents(kXYZ, [&] {
            op_.Op(IROpcode::Vec4Multiply).Dst(target).Src(seen).Src(signs_);
            op_.Op(IROpcode::Vec4Multiply).Dst(target).Src(seen).Src(First(scale_));
        });
        return seen;
    }

    // How far a place on the face moves when the direction changes by that vector.
    uint32_t Project(const IRValue& change, uint32_t place)
    {
        const uint32_t seen = See(change), moved = op_.NewValue();
        op_.WithComponents(kXYZ, [&] {
            op_.Op(IROpcode::Vec4MultiplyAdd)
                .Dst({moved, SShaderWriteMask::XY})
                .Src(-IRValue(seen).Channel(2))
                .Src(place)
                .Src(seen);
        });
        Set(moved, SShaderWriteMask::Z, Number(0));
        return moved;
    }

private:
    static constexpr uint8_t kX = SShaderWriteMask::X, kY = SShaderWriteMask::Y, kXYZ = SShaderWriteMask::XYZ;
    static constexpr IRValue Number(float number) { return IRValue::Immediate(number); }
    static constexpr IRValue First(uint32_t value) { return IRValue(value).Channel(0); }
    void Set(uint32_t value, uint8_t components, const IRValue& to)
    {
        op_.WithComponents(components, [&] {
            op_.Op(IROpcode::Vec4Move).Dst({value, components, IRDataType::F32}).Src(to);
        });
    }

    Operation& op_;
    const uint32_t axis_;   // x: 0, 1 or 2
    const uint32_t scale_;  // x: one through the largest component
    const uint32_t signs_;  // x, y and z
    const uint32_t number_; // x
};

} // namespace OXA
