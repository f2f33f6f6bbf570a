// Vertex attributes of OpenGL that the hardware hands over as integers, and that become floats here.
#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/vertex/vec4_translator.h"
#include "translate/vec4/translator.h"

namespace OXA {
namespace {

constexpr uint8_t kXYZ = 0b0111;
constexpr uint8_t kW = 0b1000;
// Two bits for each component, lowest first: 0xC6 is 11 00 01 10, so x takes 2, y takes 1, z takes
// 0 and w takes 3.
constexpr uint8_t kSwizzleZYXW = 0xC6;

constexpr IROpcode ToFloat(SVertexAttributeFormat format)
{
    return format.IsSigned() ? IROpcode::Vec4S32ToF32 : IROpcode::Vec4U32ToF32;
}

constexpr IROpcode ShiftRight(SVertexAttributeFormat format)
{
    return format.IsSigned() ? IROpcode::Vec4ShiftRightSigned : IROpcode::Vec4ShiftRight;
}

void MoveInteger(CIRBuilder& ir, uint32_t reg, uint8_t mask, uint32_t value)
{
    if (mask != 0)
        ir.Op(IROpcode::Vec4Move).Dst({reg, mask, IRDataType::S32}).Src(IRValue::Immediate(value));
}

void Scale(CIRBuilder& ir, uint32_t reg, uint8_t mask, float factor)
{
    if (mask != 0)
        ir.Op(IROpcode::Vec4Multiply).Dst({reg, mask}).Src(reg).Src(IRValue::Immediate(factor));
}

} // namespace

void CVec4VertexShaderTranslator::ConvertAttributes(CIRBuilder& ir)
{
    for (uint32_t i = 0; i < SVertexCompileState::kAttributes; ++i) {
        const auto& [isConverted, format] = state_.attributes[i];
        // An attribute is left alone when no channel remains that the client sent and the program
        // reads.
        if (!isConverted || !IsInputDeclared(i) ||
            (SentChannels(i) & static_cast<uint32_t>(setup.program->inputs->GetMask(i))) == 0)
            continue;
        if (format.IsPacked() && format.IsInteger())
            UnpackInteger(ir, i, format);
        else if (format.IsPacked())
            ConvertFixedPoint(ir, i, format);
        else if (format.IsInteger())
            ConvertInteger(ir, i, format);
    }
}

void CVec4VertexShaderTranslator::ConvertFixedPoint(CIRBuilder& ir, uint32_t input,
                                                    SVertexAttributeFormat format)
{
    const uint32_t reg = context_.inputs(input);
    // Only channels that the format holds as fixed point, the program reads and the client sent.
    // Converting an ID that lies beside them would destroy it.
    const uint8_t mask = static_cast<uint8_t>(setup.program->inputs->GetMask(input)) &
                         format.FixedPointChannels() & SentChannels(input);
    if (mask == 0)
        return;
    ir.Op(IROpcode::Vec4S32ToF32).Dst({reg, mask}).Src(reg);
    // 16 bits lie below the point: 0x18000 arrives as 98304 and becomes 1.5.
    Scale(ir, reg, mask, 1.0f / 65536);
}

// 10, 10, 10 and 2 bits that arrive in x. Each field goes to the top of its component, and from there to
// the bottom, which extends its sign.
void CVec4VertexShaderTranslator::UnpackInteger(CIRBuilder& ir, uint32_t input, SVertexAttributeFormat format)
{
    const uint32_t reg = context_.inputs(input);
    const uint8_t channels = SentChannels(input);
    const uint32_t distance = context_.scratchValue();
    const uint32_t atTop = context_.shift();
    uint32_t toTop = 0;
    // x has the highest bits and needs no shift, w has the lowest two and needs 30. The distances
    // are packed as floats, but shifts take integers, hence the conversion below.
    PackVectorFloat4({0, 10, 20, 30}, toTop);
    ir.Op(IROpcode::Vec4LoadPackedImmediate).Dst(distance).Src(IRValue::Immediate(toTop));
    ir.Op(IROpcode::Vec4F32ToU32).Dst(distance).Src(distance);
    // Each component shifts the same word from x. This writes all four, so it goes to a register
    // of its own: an ID in the input must survive.
    ir.Op(IROpcode::Vec4ShiftLeft).Dst(atTop).Src(IRValue(reg).Channel(0)).Src(distance);
    // w keeps 30 from the first shift, since its field has 2 bits and not 10.
    MoveInteger(ir, distance, kXYZ, 22);
    // For y, 10 to the left drops the field of x and 22 to the right drops what lies below: ten
    // set bits become -1 when signed and 1023 when not.
    ir.Op(ShiftRight(format)).Dst({reg, channels}).Src(atTop).Src(distance);
    ir.Op(ToFloat(format)).Dst({reg, channels}).Src(reg);
    if (!format.IsNormalized())
        return;

    if (!format.IsSigned()) {
        Scale(ir, reg, kXYZ & channels, 1.0f / 1023);
        Scale(ir, reg, kW & channels, 1.0f / 3);
        return;
    }
    // The lowest value of each field stands for -1 as well.
    Vec4Operation op(*vec4_, ir);
    const IRValue lowest = IRValue::Immediate(-1.0f);
    // 511 becomes 1 and -512 about -1.002, which the select raises to -1. w needs no scale: it
    // runs from -2 to 1, and only -2 is raised.
    Scale(ir, reg, kXYZ & channels, 1.0f / 511);
    op.Compare(IROpcode::Vec4Compare, ILComparison::Greater, reg, lowest);
    op.Select({reg, channels, IRDataType::F32}, reg, lowest, 0);
}

// The same fields, which the hardware took apart: as floats when they are normalised.
void CVec4VertexShaderTranslator::ConvertInteger(CIRBuilder& ir, uint32_t input,
                                                 SVertexAttributeFormat format)
{
    const uint32_t reg = context_.inputs(input);
    const uint32_t value = context_.scratchValue();
    const uint8_t mask = static_cast<uint8_t>(setup.program->inputs->GetMask(input)) & SentChannels(input);
    if (format.SwapsXZ())
        ir.Op(IROpcode::Vec4Move).Dst({reg, mask, IRDataType::S32}).Src({reg, kSwizzleZYXW});

    if (format.IsSigned() && format.IsNormalized() && mask & kW) {
        // Two bits came without their sign, as thirds: 1 stays 1, and both 2 and 3 are -1.
        Vec4Operation op(*vec4_, ir);
        const IRValue w = IRValue(reg).Channel(3);
        // The predicated move leaves the register alone where the flag is off, so 0 must be there
        // first.
        ir.Op(IROpcode::Vec4Move).Dst(value).Src(IRValue::Immediate(0u));
        op.Compare(IROpcode::Vec4Compare, ILComparison::Greater, w, IRValue::Immediate(0.3f));
        ir.Op(IROpcode::Vec4Move, {.predicated = true})
            .Dst(value)
            .Src(IRValue::Immediate(1.0f))
            .Predicate(op.Flag());
        // 0.3 and 0.5 separate 0, 1/3 and 2/3: 0 passes neither test and stays 0, 1/3 passes the
        // first only.
        op.Compare(IROpcode::Vec4Compare, ILComparison::Greater, w, IRValue::Immediate(0.5f));
        const IRValue x = IRValue(value).Channel(0);
        op.Select({reg, kW, IRDataType::F32}, -x, x, 0);
    } else if (format.IsSigned() && !format.IsNormalized()) {
        // The sign bit of a field goes to the top and is copied down on the way back: 0x3FF
        // becomes -1 by way of 22, and 2 in w becomes -2 by way of 30.
        MoveInteger(ir, value, mask & kXYZ, 22);
        MoveInteger(ir, value, mask & kW, 30);
        ir.Op(IROpcode::Vec4ShiftLeft).Dst({reg, mask}).Src(reg).Src(value);
        ir.Op(IROpcode::Vec4ShiftRightSigned).Dst({reg, mask}).Src(reg).Src(value);
    }
    // Must follow the sign extension, as it reads whole integers. Normalised values are floats
    // already.
    if (!format.StaysInteger() && !format.IsNormalized())
        ir.Op(ToFloat(format)).Dst({reg, mask}).Src(reg);
}

} // namespace OXA
