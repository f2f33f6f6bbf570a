// After the program: the vertex leaves, and with it the thread ends.
#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/vertex/steps.h"
#include "translate/stage/vertex/vec4_translator.h"

namespace OXA {

ErrorCode CVec4VertexShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    if (WritesExtraPosition())
        WriteExtraPosition(ir);
    EnableAllChannels(ir, context_.threadHeader());
    WriteVertex(ir, context_.threadHeader(), {.endsThread = true});
    EndProgram(ir);
    return ir.Status();
}

// Where the vertex appears on the screen: the payload has the viewport's scale and offset, and the height
// for a window whose rows count from below.
void CVec4VertexShaderTranslator::WriteExtraPosition(CIRBuilder& ir)
{
    constexpr uint8_t kY = 0b0010;
    constexpr uint8_t kXY = 0b0011;
    constexpr uint8_t kW = 0b1000;
    const std::optional<uint32_t> position = FindRegister(*setup.program->outputs, SHADER_USAGE::Position);
    const uint32_t extra = setup.program->extraAttributeOutput;
    if (!position || !IsOutputDeclared(extra))
        return ir.Refuse();

    const uint32_t clip = context_.outputs(*position);
    const uint32_t screen = context_.outputs(extra);
    const uint32_t value = context_.scratchValue();
    const IRValue viewport = context_.extraPositions(0);
    ir.Op(IROpcode::Vec4Reciprocal).Dst({value, kW}).Src(clip);
    ir.Op(IROpcode::Vec4Multiply).Dst({value, kXY}).Src(clip).Src(IRValue(value).Channel(3));
    ir.Op(IROpcode::Vec4Multiply).Dst({value, kXY}).Src(viewport.Quad(0)).Src(value);
    ir.Op(IROpcode::Vec4Add).Dst({screen, kXY}).Src(viewport.Quad(4)).Src(value);
    if (state_.flipsExtraPosition)
        ir.Op(IROpcode::Vec4Add)
            .Dst({screen, kY})
            .Src(IRValue(context_.extraPositions(1)).Quad(0))
            .Src(-IRValue(screen));
}

} // namespace OXA
