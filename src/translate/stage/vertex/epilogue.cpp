// After the program: the vertex leaves, and with it the thread ends.
#include "il/il_state.h"
#include "ir/classes/alu/field_write.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/stage_message.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/profiling.h"
#include "translate/stage/vertex/translator.h"
#include "translate/stage/vertex/vec4_path.h"

#include <algorithm>

namespace OXA {

// The order matters: the extra position is made from the program's outputs, and WriteVertex has to
// come last because its final message ends the thread. Anything that must still run belongs in
// front of that message.
ErrorCode CVertexShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    if (WritesExtraPosition())
        WriteExtraPosition(ir);
    Vec4VertexPath path(*vec4_, ir);
    VertexSteps steps(path, setup, state_);
    steps.WriteHeader(outputs_);
    if (state_.clampsColors && IsOpenGL())
        steps.ClampColors();
    WriteVertex(ir);
    // Names the header as a source once more behind the last message, so that its register counts
    // as in use up to the end.
    if (setup.hardware.Has(Workaround::KeepsHeaderToThreadEnd))
        ir.Op(IROpcode::KeepAlive)
            .Set(&CIRTransfer::access, {.readsDeclaredRegisters = true})
            .Src(context_.threadHeader());
    return ir.Status();
}

// Where the vertex appears on the screen: the payload has the viewport's scale and offset, and the height
// for a window whose rows count from below.
void CVertexShaderTranslator::WriteExtraPosition(CIRBuilder& ir)
{
    constexpr uint8_t kY = 0b0010;
    constexpr uint8_t kXY = 0b0011;
    constexpr uint8_t kW = 0b1000;
    const std::optional<uint32_t> position = FindRegister(*setup.program->outputs, SHADER_USAGE::Position);
    const uint32_t extra = setup.program->extraAttributeOutput;
    // The result needs both a position to start from and a declared register to go to; with either
    // missing, the translation is refused.
    if (!position || !IsOutputDeclared(extra))
        return ir.Refuse();

    const uint32_t clip = context_.outputs(*position);
    const uint32_t screen = context_.outputs(extra);
    const uint32_t value = context_.scratchValue();
    const IRValue viewport = context_.extraPositions(0);
    // The reciprocal of w goes to w of the scratch value, which leaves x and y free for the
    // divided position. With clip = (2, 1, 0, 4), w becomes 0.25 and xy (0.5, 0.25); scale (100,
    // 50) and offset (100, 50) then give the screen position (150, 62.5).
    ir.Op(IROpcode::Vec4Reciprocal).Dst({value, kW}).Src(clip);
    ir.Op(IROpcode::Vec4Multiply).Dst({value, kXY}).Src(clip).Src(IRValue(value).Channel(3));
    ir.Op(IROpcode::Vec4Multiply).Dst({value, kXY}).Src(viewport.Quad(0)).Src(value);
    ir.Op(IROpcode::Vec4Add).Dst({screen, kXY}).Src(viewport.Quad(4)).Src(value);
    // Only y is turned round, as height minus y: with a height of 100, 62.5 becomes 37.5.
    if (state_.flipsExtraPosition)
        ir.Op(IROpcode::Vec4Add)
            .Dst({screen, kY})
            .Src(IRValue(context_.extraPositions(1)).Quad(0))
            .Src(-IRValue(screen));
}

void CVertexShaderTranslator::WriteVertex(CIRBuilder& ir)
{
    constexpr SRegisterField kAllChannels = {.dword = 5, .firstBit = 8, .bits = 8, .value = 0xFF};
    constexpr uint32_t kMostInMessage = 14;

    Array<SVertexRow> vertex;
    ir.Check(ListVertexRows(setup, state_, outputs_, vertex));
    const uint32_t header = context_.threadHeader();
    // Source and target are the same register, so the rest of the header stays as it was and only
    // bits 8 to 15 of dword 5 change.
    ir.Op(IROpcode::FieldWriteImmediate)
        .NoMask()
        .Set(&CIRFieldWrite::field, kAllChannels)
        .Dst(header)
        .Src(header);

    // An even limit lets each message begin with a whole pair of registers, so first / 2 is exact:
    // 16 rows leave as 14 at offset 0 and 2 at offset 7.
    for (uint32_t first = 0; first < vertex.Size() && ir; first += kMostInMessage) {
        const uint32_t count = std::min(vertex.Size() - first, kMostInMessage);
        const bool isLast = first + count == vertex.Size();
        // Nothing runs behind the message that ends the thread, so the profiling code has to stand
        // in front of it.
        if (isLast)
            EmitProfilingEnd(setup, *this, ir);
        uint32_t invariant = 0;
        // Source 0 is the header, so row i of the message has bit i + 1: an invariant third row
        // sets bit 3.
        for (uint32_t i = 0; i < count; ++i)
            invariant |= uint32_t{vertex[first + i].isInvariant} << (i + 1);

        // Two registers of the vertex lie side by side in a row of the stage's data.
        CIRStep write = ir.Op(IROpcode::Vec4StageWrite, {.sources = count + 1});
        write.Set(&CIRVec4StageMessage::access, {.offset = first / 2, .endOfThread = isLast})
            .Set(&CIRVec4StageMessage::unfoldedSources, invariant)
            .Src(header);
        for (uint32_t i = 0; i < count; ++i)
            write.Src(vertex[first + i].isHeader ? context_.vertexHeader(vertex[first + i].number)
                                                 : context_.outputs(vertex[first + i].number));
    }
}

} // namespace OXA
