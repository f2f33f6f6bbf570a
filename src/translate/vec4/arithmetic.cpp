// Arithmetic that only whole vectors have.
#include "native/packing.h"
#include "translate/common/math.h"
#include "translate/vec4/handlers.h"

namespace OXA {

// Gives a whole register another type. What the program does with single components comes behind it.
void TranslateTypedMove(Vec4Operation& op)
{
    op.Fetch(1);
    const uint32_t typed = op.ResultTemporary(CopiesWhole(op) ? 0 : 1);
    op.Op(op.row.opcode).Dst({typed, kAllComponents, op.row.type}).Src(op.SourceTemporary(0));
    if (!CopiesWhole(op))
        op.Compute(IROpcode::Vec4Move, op.row.type).Src({typed, op.il.GetSourceRegister(0)});
    op.Store();
}

// Their native sequences need a flag.
void TranslateArcFunction(Vec4Operation& op)
{
    op.Fetch(1);
    op.Compute(op.row.opcode).Src(op.Source(0)).ExtraDst(op.Flag(1));
    op.Store();
}

// The vector (cosine, sine, 0, 1).
void TranslateSinCosXY(Vec4Operation& op)
{
    op.Fetch(1);
    const IRValue angle = op.SourceFor(IROpcode::Vec4Sin, 0);
    const auto part = [&](uint8_t components) {
        IRTarget target(op.ResultTemporary(), op.il.GetDestinationRegister(0));
        target.writeMask &= components;
        return target;
    };
    ComputeWave(op, part(SShaderWriteMask::X), IROpcode::Vec4Cos, angle);
    ComputeWave(op, part(SShaderWriteMask::Y), IROpcode::Vec4Sin, angle);
    uint32_t constants = 0;
    PackVectorFloat4({0, 0, 0, 1}, constants);
    op.ComputeInto(part(SShaderWriteMask::Z | SShaderWriteMask::W), IROpcode::Vec4LoadPackedImmediate)
        .Src(IRValue::Immediate(constants));
    op.Store();
}

} // namespace OXA
