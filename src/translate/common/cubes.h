// Cube maps, whose coordinates are a direction, for both paths.
#pragma once

#include "translate/ir_building.h"

namespace OXA {

// The direction, as long as its largest component is 1. The layer of an array stays what it is.
template <class Operation>
void NormalizeDirection(Operation& op, const IRValue& direction, uint32_t into, uint32_t scratch)
{
    const IRTarget length(scratch, SShaderWriteMask::X);
    op.Op(IROpcode::Vec4Maximum)
        .Dst(length)
        .Src(direction.Channel(0).Absolute())
        .Src(direction.Channel(1).Absolute());
    op.Op(IROpcode::Vec4Maximum).Dst(length).Src(scratch).Src(direction.Channel(2).Absolute());
    op.Op(IROpcode::Vec4Reciprocal).Dst(length).Src(scratch);
    op.Op(IROpcode::Vec4Multiply)
        .Dst({into, SShaderWriteMask::XYZ})
        .Src(direction)
        .Src(IRValue(scratch).Channel(0));
    op.Op(IROpcode::Vec4Move).Dst({into, SShaderWriteMask::W, IRDataType::F32}).Src(direction);
}

} // namespace OXA
