// The vertices of a primitive. Eight primitives have a register for each component of an input; instances of
// one primitive share its inputs, of which two lie in a register.
#include "translate/common/flow_control.h"
#include "translate/scalar/operands.h"
#include "translate/stage/geometry/rotation.h"
#include "translate/stage/geometry/scalar_translator.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {

uint32_t CScalarGeometryShaderTranslator::GetVertexPitch() const
{
    return setup.program->inputs->GetMaxNumber() + 1;
}

// What the payload has of a vertex, in its order.
void CScalarGeometryShaderTranslator::ListInputRegisters(uint32_t vertex, Array<uint32_t>& registers,
                                                         ErrorCode& status)
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    const uint32_t first = vertex * GetVertexPitch();
    if (dispatch_.pullsInputs) {
        if (!dispatch_.sharesPrimitive || vertex % 8 == 0)
            Merge(status, registers.PushBack(
                              geometry_.inputHandles(dispatch_.sharesPrimitive ? vertex / 8 : vertex)));
        return;
    }
    for (uint32_t i = 0; i < (inputs.GetCount() + 1) / 2 && dispatch_.sharesPrimitive; ++i)
        Merge(status, registers.PushBack(geometry_.inputs(first + i, 0, 0, 0)));
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber() && !dispatch_.sharesPrimitive; ++reg)
        for (uint32_t channel = 0; channel < kChannelCount && inputs.IsDeclared(reg); ++channel)
            Merge(status, registers.PushBack(geometry_.inputs(first + reg, channel, 0, 0)));
}

void CScalarGeometryShaderTranslator::FetchInput(ScalarOperation& op, uint32_t input, uint32_t into)
{
    if (!CheckInput(op, input))
        return;
    const uint32_t vertex = input / GetVertexPitch(), place = CountInputsBefore(input % GetVertexPitch());
    if (!dispatch_.pullsInputs) {
        const uint32_t pair = geometry_.inputs(vertex * GetVertexPitch() + place / 2, 0, 0, 0);
        return LoadShared(op, into, kAllComponents, IROpcode::BroadcastElement, [&](uint32_t component) {
            return IRValue(pair).Element(place % 2 * 4 + component);
        });
    }
    const uint32_t handle = turnedHandles_              ? *turnedHandles_ + vertex
                            : dispatch_.sharesPrimitive ? LoadSharedHandle(op, vertex)
                                                        : geometry_.inputHandles(vertex);
    ReadStageRow(op, handle, dispatch_.headerRows + place, into);
}

uint32_t CScalarGeometryShaderTranslator::LoadSharedHandle(ScalarOperation& op, uint32_t vertex)
{
    const uint32_t handle = geometry_.translated.Take(1);
    op.One(IROpcode::BroadcastElement, 0)
        .Dst(handle)
        .Src(IRValue(geometry_.inputHandles(vertex / 8)).Element(vertex % 8));
    return handle;
}

void CScalarGeometryShaderTranslator::ReadObjectId(ScalarOperation& op, ILRegister kind, uint32_t into)
{
    constexpr uint32_t kInstanceBits = 27; // of the handle that lie below the number of the instance
    if (kind == ILRegister::PrimitiveID)
        op.One(IROpcode::RegisterMove, 0).Dst(into).Src(geometry_.primitiveId());
    else if (dispatch_.sharesPrimitive)
        op.One(IROpcode::ScalarShiftRight, 0)
            .Dst(into)
            .Src(geometry_.outputHandle())
            .Src(IRValue::Immediate(kInstanceBits));
    else
        op.One(IROpcode::ScalarMove, 0).Dst(into).Src(IRValue::Immediate(0u));
}

// The hardware turns every other triangle of a strip, where OpenGL counts on the order of its vertices.
void CScalarGeometryShaderTranslator::RotateInputs(ScalarOperation& op)
{
    constexpr uint32_t kTopologyElement = 2;
    // A strip, in the topology of the primitive. Triangles with adjacency have a code of their own.
    const uint32_t strip = dispatch_.hasAdjacency ? 0xC0000 : 0x50000, step = dispatch_.hasAdjacency ? 2 : 1;
    const uint32_t odd = op.Scratch(0), topology = op.Scratch(1);
    op.One(IROpcode::ScalarAnd, 0).Dst(odd).Src(geometry_.primitiveId()).Src(IRValue::Immediate(1u));
    op.One(IROpcode::BroadcastElement, 0)
        .Dst(topology)
        .Src(IRValue(geometry_.threadHeader()).Element(kTopologyElement));
    op.One(IROpcode::ScalarAnd, 0).Dst(topology).Src(topology).Src(IRValue::Immediate(strip));
    op.One(IROpcode::ScalarOr, 0).Dst(odd).Src(odd).Src(topology);
    op.Test(IROpcode::Vec4CompareU32, ILComparison::Equal, odd, IRValue::Immediate(strip | 1));
    if (turnedHandles_)
        return TurnSharedHandles(op, step);

    Array<uint32_t> registers;
    uint32_t ofVertex = 0;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t vertex = 0; vertex < dispatch_.vertices; ++vertex) {
        ListInputRegisters(vertex, registers, status);
        ofVertex = vertex == 0 ? registers.Size() : ofVertex;
    }
    op.ir.Check(status);
    OpenConditional(op, {op.Tested(1)});
    // What all objects share moves as a whole.
    const auto move = [&](uint32_t into, uint32_t from) {
        CIRStep step = op.One(IROpcode::RegisterMove, 0);
        step.Dst(into).Src(from);
        if (dispatch_.sharesPrimitive)
            step.NoMask();
    };
    const uint32_t moved = step * ofVertex;
    MoveLastToFront(registers, moved, geometry_.translated.Take(moved), move);
    CloseConditional(op);
}

// They lie side by side in the payload. The flag says whether they are turned.
void CScalarGeometryShaderTranslator::TurnSharedHandles(ScalarOperation& op, uint32_t step)
{
    for (uint32_t vertex = 0; vertex < dispatch_.vertices; ++vertex) {
        const uint32_t turned =
            LoadSharedHandle(op, (vertex + dispatch_.vertices - step) % dispatch_.vertices);
        const uint32_t straight = LoadSharedHandle(op, vertex);
        op.One(IROpcode::ScalarSelect, 0)
            .Dst(*turnedHandles_ + vertex)
            .Src(turned)
            .Src(straight)
            .ExtraSrc(op.Tested(1));
    }
}

} // namespace OXA
