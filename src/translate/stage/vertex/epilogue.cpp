// After the program: the vertex leaves, and with it the thread ends.
#include "il/il_state.h"
#include "ir/classes/alu/field_write.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/stage_message.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/profiling.h"
#include "translate/stage/vertex/translator.h"

#include <algorithm>

namespace OXA {

struct CVertexShaderTranslator::VertexRegister
{
    uint32_t reg = 0;
    bool isInvariant = false; // the program wants the same value whatever surrounds its computation
};

ErrorCode CVertexShaderTranslator::EmitEpilogue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    if (WritesExtraPosition())
        WriteExtraPosition(ir);
    WriteHeader(ir);
    if (state_.clampsColors && IsOpenGL())
        ClampColors(ir);
    WriteVertex(ir);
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
    const std::optional<uint32_t> position = FindOutput(SHADER_USAGE::Position);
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

void CVertexShaderTranslator::ClampColors(CIRBuilder& ir)
{
    constexpr SHADER_USAGE kColors[] = {SHADER_USAGE::Color, SHADER_USAGE::SecondaryColor,
                                        SHADER_USAGE::BackColor, SHADER_USAGE::BackSecondaryColor};
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    for (uint32_t i = 0; i <= outputs.GetMaxNumber(); ++i) {
        const bool isColor =
            outputs.IsDeclared(i) && std::ranges::any_of(outputs.GetElementRef(i).usage, [&](uint8_t usage) {
                return std::ranges::find(kColors, static_cast<SHADER_USAGE>(usage)) != std::end(kColors);
            });
        if (!isColor)
            continue;
        IRTarget color(context_.outputs(i), kAllComponents, IRDataType::F32);
        color.saturate = true;
        ir.Op(IROpcode::Vec4Move).Dst(color).Src(color.reg);
    }
}

ErrorCode CVertexShaderTranslator::ListVertex(Array<VertexRegister>& vertex)
{
    const SShaderILState& program = *setup.program;
    ErrorCode status = ErrorCode::Success;
    const uint32_t headerRegisters = program.hasClipOutputs ? 4 : 2;
    for (uint32_t i = 0; i < headerRegisters; ++i)
        Merge(status, vertex.PushBack({context_.vertexHeader(i)}));

    const bool keepsPositionInHeader =
        setup.client == COMPILER_CLIENT_TYPE::Direct3D9 || (IsOpenGL() && state_.keepsPositionInHeader);
    uint32_t last = program.outputs->GetMaxNumber();
    while (last != 0 && !program.LeavesStage(last))
        --last;
    uint32_t distances = 2;
    for (uint32_t i = 0; i <= last; ++i) {
        if (!program.LeavesStage(i) || (i == last && position_ == last && keepsPositionInHeader))
            continue;
        // Planes of the client replace the distances that the program computed.
        const bool isReplaced = state_.clipPlanes != 0 &&
                                program.outputs->GetUsage(i, SHADER_CHANNEL::X) == SHADER_USAGE::ClipDistance;
        const uint32_t reg = isReplaced ? context_.vertexHeader(distances) : context_.outputs(i);
        if (isReplaced)
            distances = 3;
        Merge(status, vertex.PushBack({reg, program.outputs->IsInvariant(i)}));
    }
    return status;
}

void CVertexShaderTranslator::WriteVertex(CIRBuilder& ir)
{
    constexpr SRegisterField kAllChannels = {.dword = 5, .firstBit = 8, .bits = 8, .value = 0xFF};
    constexpr uint32_t kMostInMessage = 14;

    Array<VertexRegister> vertex;
    ir.Check(ListVertex(vertex));
    const uint32_t header = context_.threadHeader();
    ir.Op(IROpcode::FieldWriteImmediate)
        .NoMask()
        .Set(&CIRFieldWrite::field, kAllChannels)
        .Dst(header)
        .Src(header);

    for (uint32_t first = 0; first < vertex.Size() && ir; first += kMostInMessage) {
        const uint32_t count = std::min(vertex.Size() - first, kMostInMessage);
        const bool isLast = first + count == vertex.Size();
        if (isLast)
            EmitProfilingEnd(setup, *this, ir);
        uint32_t invariant = 0;
        for (uint32_t i = 0; i < count; ++i)
            invariant |= uint32_t{vertex[first + i].isInvariant} << (i + 1);

        // Two registers of the vertex lie side by side in a row of the stage's data.
        CIRStep write = ir.Op(IROpcode::Vec4StageWrite, {.sources = count + 1});
        write.Set(&CIRVec4StageMessage::access, {.offset = first / 2, .endOfThread = isLast})
            .Set(&CIRVec4StageMessage::unfoldedSources, invariant)
            .Src(header);
        for (uint32_t i = 0; i < count; ++i)
            write.Src(vertex[first + i].reg);
    }
}

} // namespace OXA
