// Where a vertex lies on the scalar path: see steps.h.
#pragma once

#include "ir/program/scalar_contexts.h"
#include "translate/scalar/translator.h"
#include "translate/stage/vertex/steps.h"

namespace OXA {

// Gives VertexSteps the registers and operations it needs, so that the same steps serve this path,
// where each component has a register of its own.
struct ScalarVertexPath
{
    ScalarVertexPath(CScalarTranslator& translator, CIRBuilder& ir)
        : op(translator, ir), context(static_cast<CScalarStageTranslationContext&>(op.context))
    {
    }

    // Must stand before context, whose initialiser reads it.
    ScalarOperation op;
    CScalarStageTranslationContext& context;

    uint32_t Output(uint32_t reg) { return context.outputs(reg, 0, 0, 0); }
    // A fetched input lands in a new scratch value, and each call emits another read, so a caller
    // that needs it twice should keep the result.
    uint32_t Input(uint32_t reg)
    {
        if (!op.stage.FetchesInputs())
            return context.inputs(reg, 0, 0, 0);
        const uint32_t into = op.Scratch(1);
        op.stage.FetchInput(op, reg, into);
        return into;
    }
    // The components get their numbers in one go, so that the first names them.
    uint32_t Header(uint32_t row)
    {
        const uint32_t first = context.vertex(row, 0);
        for (uint32_t i = 1; i < kChannelCount; ++i)
            context.vertex(row, i);
        return first;
    }
    uint32_t Scratch() { return op.Scratch(0); }
    // Writes one component, the lowest in the target's mask. The sum grows in a register of its
    // own, so the target may be part of the value that is still being read.
    void Dot(const IRTarget& target, uint32_t value, const PayloadRow& row)
    {
        const uint32_t place = row.Register();
        const IRValue reg = row.table == PayloadRow::ClipPlanes ? context.clipPlanes(place)
                                                                : MatrixRegister(row.table, place);
        const uint32_t component = std::countr_zero(target.writeMask);
        const uint32_t sum = context.translated.Take(1);
        // x starts the sum with a plain multiplication; w, z and y are added in that order. Value
        // (1, 2, 3, 1) and row (1, 0, 0, 5) give 1, then 6, 6 and 6.
        constexpr uint32_t kOrder[] = {0, 3, 2, 1};
        for (const uint32_t i : kOrder) {
            CIRStep step = op.One(i == 0 ? IROpcode::ScalarMultiply : IROpcode::ScalarMultiplyAdd, 0);
            step.Dst(sum).Src(reg.Element(row.Element() + i)).Src(op.RegisterOf(value, i, 0));
            if (i != 0)
                step.Src(sum);
        }
        op.One(IROpcode::RegisterMove, 0).Dst(op.RegisterOf(target.reg, component, 0)).Src(sum);
    }

private:
    // The client has matrices for the vertex stage only.
    uint32_t MatrixRegister(PayloadRow::Table table, uint32_t place)
    {
        // The cast holds only in the vertex stage, so other stages may ask for clip planes but not
        // for matrices.
        auto& vertex = static_cast<CScalarVertexTranslationContext&>(context);
        return table == PayloadRow::PositionTransform ? vertex.positionTransform(place)
                                                      : vertex.planePosition(place);
    }
};

} // namespace OXA
