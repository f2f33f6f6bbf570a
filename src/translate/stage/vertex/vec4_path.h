// Where a vertex lies on the vec4 path: see steps.h.
#pragma once

#include "ir/program/vec4_contexts.h"
#include "translate/stage/vertex/steps.h"
#include "translate/vec4/translator.h"

namespace OXA {

struct Vec4VertexPath
{
    Vec4VertexPath(CVec4Translator& translator, CIRBuilder& ir) : op(translator, ir), context(op.context) {}

    Vec4Operation op;
    CVec4TranslationContext& context;

    uint32_t Output(uint32_t reg) { return context.outputs(reg); }
    uint32_t Input(uint32_t reg) { return context.inputs(reg); }
    uint32_t Header(uint32_t row) { return context.vertexHeader(row); }
    uint32_t Scratch() { return context.scratchValue(); }
    void Dot(const IRTarget& target, uint32_t value, const PayloadRow& row)
    {
        const uint32_t place = row.Register();
        const uint32_t reg = row.table == PayloadRow::ClipPlanes ? context.clipPlanes(place)
                                                                 : MatrixRegister(row.table, place);
        CIRStep step = op.Op(IROpcode::Vec4Dot4);
        step.Dst(target).Src(value).Src(IRValue(reg).Quad(row.Element()));
        // Two rows take two registers where a value fills half of one.
        if (CIRInstruction* const dot = step.Get())
            dot->Source(1).span = static_cast<uint8_t>(context.registersPerValue);
    }

private:
    // The client has matrices for the vertex stage only.
    uint32_t MatrixRegister(PayloadRow::Table table, uint32_t place)
    {
        auto& vertex = static_cast<CVec4VertexTranslationContext&>(context);
        return table == PayloadRow::PositionTransform ? vertex.positionTransform(place)
                                                      : vertex.planePosition(place);
    }
};

} // namespace OXA
