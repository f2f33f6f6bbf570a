// Inputs of the stage. Most have a register; what the program indexes is read from their run. Geometry
// and tessellation have inputs for every vertex, one vertex behind the other.
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/register_index.h"
#include "translate/vec4/translator.h"

namespace OXA {
namespace {

constexpr uint32_t RoundUpToEven(uint32_t count) { return (count + 1) & ~1u; }

// The run leaves out inputs that are not declared.
bool IsRunDense(const IStageServices& stage)
{
    return stage.GetInputCount() == stage.GetMaxInputRegister() + 1;
}

uint32_t PlaceInRun(const IStageServices& stage, uint32_t input)
{
    if (IsRunDense(stage))
        return input;
    uint32_t place = 0;
    for (uint32_t i = 0; i < input; ++i)
        place += stage.IsInputDeclared(i);
    return place;
}

bool CanNameVertex(ILRegister kind)
{
    return kind == ILRegister::Temporary || kind == ILRegister::Input || kind == ILRegister::Constant ||
           kind == ILRegister::OutputControlPointID;
}

} // namespace

void CVec4Translator::ReadInput(IR ir, uint32_t into, uint32_t number)
{
    if (stage.GetStorageKind() == StageStorage::Domain)
        ir.Op(IROpcode::BroadcastQuad)
            .Dst(into)
            .Src(IRValue(context.inputs(number / 2)).Quad(number % 2 * 4));
    else
        Move(ir, into, context.inputs(number));
}

// Source's temporary holds the index within a vertex, if the program gives one at run time.
void CVec4Translator::AddVertex(IL il, IR ir, uint32_t source, uint32_t registersPerVertex)
{
    const SShaderSourceRegisterToken& vertex = il.GetSourceAccessRegister(source);
    if (!CanNameVertex(vertex.kind))
        return ir.Refuse();
    EmitRegisterMove(ir, 0, vertex, il.GetSourceAccessRegisterOffset(source));
    const uint32_t index = SourceTemporary(source);
    const bool hasIndex = il.GetSourceRegister(source).hasIndirect;
    CIRStep step = ir.Op(hasIndex ? IROpcode::Vec4MultiplyAddS32 : IROpcode::Vec4MultiplyImmediateS32);
    step.Dst(index).Src({AddressRegister(0), vertex.Swizzle()}).Src(IRValue::Immediate(registersPerVertex));
    if (hasIndex)
        step.Src(index);
}

void CVec4Translator::FetchInput(IL il, IR ir, uint32_t source, uint8_t mask)
{
    if (const uint32_t mode = stage.GetInputAccessMode(); mode == 1)
        return stage.FetchIndexedInput(il, ir, source, mask);
    else if (mode != 0)
        return ir.Refuse();

    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    const SVec4RegisterIndex index = SVec4RegisterIndex::OfSource(il, source);
    const uint32_t vertex = token.hasAccessOffset ? il.GetSourceAccessOffset(source) : 0;
    const uint32_t into = SourceTemporary(source);
    const bool hasHalves = stage.GetStorageKind() == StageStorage::Domain;
    if (!index.addressing && !token.hasAccess) {
        const uint32_t inputs = stage.GetMaxInputRegister() + 1;
        return ReadInput(ir, into, index.Fixed() + vertex * (hasHalves ? RoundUpToEven(inputs) : inputs));
    }

    const uint32_t inputs = RoundUpToEven(stage.GetInputCount());
    const uint32_t address = AddressRegister(0);
    uint32_t place = vertex * inputs;
    if (index.addressing) {
        EmitRegisterMove(ir, 0, *index.addressing, index.addressingOffset);
        const bool isDense = IsRunDense(stage);
        ir.Op(IROpcode::Vec4AddS32)
            .Dst(isDense ? into : address)
            .Src({address, index.addressing->Swizzle()})
            .Src(IRValue::Immediate(index.Fixed()));
        if (!isDense)
            FindPlace(ir, into, context.inputMap, address);
    } else {
        place += PlaceInRun(stage, index.Fixed());
    }
    if (token.hasAccess)
        AddVertex(il, ir, source, inputs);
    ir.Op(hasHalves ? IROpcode::IndexedArrayReadHalfRegister : IROpcode::IndexedArrayRead,
          {.arrayRegisters = context.allInputCount})
        .Dst(into)
        .Src(context.allInputs())
        .Src(IRValue(into).Channel(0))
        .Src(IRValue::Immediate(place));
}

} // namespace OXA
