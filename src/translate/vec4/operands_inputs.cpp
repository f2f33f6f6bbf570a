// Inputs of the stage. Most have a register; what the program indexes is read from their run. Geometry
// and tessellation have inputs for every vertex, one vertex behind the other.
#include "translate/vec4/operands.h"

#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

#include <algorithm>

namespace OXA {
namespace {

// With two inputs to a register, an odd count would let a vertex begin in the middle of one. A
// vertex of 5 inputs therefore takes 6 places, and one of 6 stays at 6.
constexpr uint32_t RoundUpToEven(uint32_t count) { return (count + 1) & ~1u; }

// The run leaves out inputs that are not declared.
bool IsRunDense(const IStageServices& stage)
{
    // Inputs 0, 1 and 2 make 3 equal to 2 + 1, so number and place are the same. With inputs 0 and
    // 2 alone, 2 differs from 3 and numbers have to be translated.
    return stage.GetInputCount() == stage.GetMaxInputRegister() + 1;
}

// Two inputs share a register where both objects have the same patch.
bool HaveHalves(const IStageServices& stage)
{
    const StageStorage storage = stage.GetStorageKind();
    return storage == StageStorage::Domain || storage == StageStorage::HullPatch;
}

uint32_t PlaceInRun(const IStageServices& stage, uint32_t input)
{
    if (IsRunDense(stage))
        return input;
    // The place is the number of declared inputs in front: with 0, 2 and 3 declared, input 3 has
    // place 2.
    uint32_t place = 0;
    for (uint32_t i = 0; i < input; ++i)
        place += stage.IsInputDeclared(i);
    return place;
}

// Which one the program reads at run time.
IRValue LoadVertex(Vec4Operation& op, uint32_t source)
{
    const SShaderSourceRegisterToken& vertex = op.il.GetSourceAccessRegister(source);
    // This takes address register 0. An index within the vertex has to be moved elsewhere before,
    // or it is lost.
    LoadAddress(op, 0, vertex, op.il.GetSourceAccessRegisterOffset(source));
    return {op.AddressRegister(0), vertex.Swizzle()};
}

// Source's temporary holds the index within a vertex, if the program gives one at run time.
void AddVertex(Vec4Operation& op, uint32_t source, uint32_t registersPerVertex)
{
    const IRValue vertex = LoadVertex(op, source);
    const uint32_t index = op.SourceTemporary(source);
    const bool hasIndex = op.il.GetSourceRegister(source).hasIndirect;
    // The sum is made in place: vertex 2 with 6 registers each and index 1 gives 2 * 6 + 1 = 13.
    // Without an index the temporary holds nothing yet, so the step only multiplies.
    CIRStep step = op.Op(hasIndex ? IROpcode::Vec4MultiplyAddS32 : IROpcode::Vec4MultiplyImmediateS32);
    step.Dst(index).Src(vertex).Src(IRValue::Immediate(registersPerVertex));
    if (hasIndex)
        step.Src(index);
}

void FetchFromStage(Vec4Operation& op, uint32_t source)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    const uint32_t into = op.SourceTemporary(source);
    SStageInput input = {.kind = token.kind, .number = index.Fixed()};
    // The index goes to the source's temporary first, because LoadVertex below loads address
    // register 0 again. The stage then gets both values at once.
    if (index.addressing)
        input.numberIndex = IRValue(MoveIndex(op, index, into)).Channel(0);
    if (token.kind == ILRegister::Input)
        input.vertex = NamedVertex(op, source);
    if (token.hasAccess)
        input.vertexIndex = LoadVertex(op, source).Channel(0);
    op.stage.FetchInput(op, input, into);
}

} // namespace

void ReadInput(Vec4Operation& op, uint32_t into, uint32_t number, uint32_t vertex)
{
    if (op.stage.FetchesInputs())
        return op.stage.FetchInput(op, {.kind = ILRegister::Input, .vertex = vertex, .number = number}, into);
    // With a register for each input, the numbers keep their gaps: if the highest input is 3,
    // input 1 of vertex 2 is 1 + 2 * 4 = 9.
    if (!HaveHalves(op.stage))
        return Move(op, into, op.context.inputs(number + vertex * (op.stage.GetMaxInputRegister() + 1)));
    // Where two share a register, nothing lies between those that are declared.
    const uint32_t place = PlaceInRun(op.stage, number) + vertex * RoundUpToEven(op.stage.GetInputCount());
    // An even place is the first half of its register and an odd one the second. Place 5 is read
    // from register 2, from component 4 on, and copied to both halves of the result.
    op.Op(IROpcode::BroadcastQuad).Dst(into).Src(IRValue(op.context.inputs(place / 2)).Quad(place % 2 * 4));
}

void FetchInput(Vec4Operation& op, uint32_t source)
{
    if (op.stage.FetchesInputs())
        return FetchFromStage(op, source);

    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    const uint32_t vertex = NamedVertex(op, source);
    const uint32_t into = op.SourceTemporary(source);
    // With neither an index nor a vertex chosen at run time, everything is known now. What goes on
    // from here reads the run with at least one of the two in a register.
    if (!index.addressing && !token.hasAccess)
        return ReadInput(op, into, index.Fixed(), vertex);

    // Registers from one vertex to the next within the run. For stages with halves it has to agree
    // with the rounding in ReadInput.
    const uint32_t inputs = RoundUpToEven(op.stage.GetInputCount());
    const uint32_t address = op.AddressRegister(0);
    uint32_t place = vertex * inputs;
    if (index.addressing) {
        LoadAddress(op, 0, *index.addressing, index.addressingOffset);
        // In a dense run, number plus index is the place already and goes straight to `into`.
        // Otherwise the sum stays in the address register until FindPlace has translated it.
        const bool isDense = IsRunDense(op.stage);
        op.Op(IROpcode::Vec4AddS32)
            .Dst(isDense ? into : address)
            .Src({address, index.addressing->Swizzle()})
            .Src(IRValue::Immediate(index.Fixed()));
        if (!isDense)
            FindPlace(op, into, op.context.inputMap, address);
    } else {
        // A constant number joins the immediate offset. `into` then gets its value from AddVertex
        // alone, which runs because a vertex is certain to be given in this case.
        place += PlaceInRun(op.stage, index.Fixed());
    }
    // By now the index has left address register 0, which AddVertex loads with the vertex.
    // AddVertex looks at `hasIndirect`, which has to agree with `index.addressing`, or it would
    // add a register that nobody wrote.
    if (token.hasAccess)
        AddVertex(op, source, inputs);
    // In a dense run with 5 inputs, input 3 of run-time vertex 2 has 12 in `into` and 3 as the
    // offset, with vertex 0 named. That is place 15, the same that ReadInput finds for constants.
    op.Op(HaveHalves(op.stage) ? IROpcode::IndexedArrayReadHalfRegister : IROpcode::IndexedArrayRead,
          {.arrayRegisters = op.context.allInputCount})
        .Dst(into)
        .Src(op.context.allInputs())
        .Src(IRValue(into).Channel(0))
        .Src(IRValue::Immediate(place));
}

// --- Registers of the tessellation stages that lie in the patch: the stage reads and writes them, wherever
// it keeps them.

void FetchPatchRegister(Vec4Operation& op, uint32_t source)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    const uint32_t into = op.SourceTemporary(source);
    const uint32_t pitch = op.stage.GetControlPointPitch(token.kind);

    SPatchRegister place = {token.kind, index.Fixed(), {}};
    // Constant parts are summed now: number 2 at control point 3 with a pitch of 8 is 26. Run-time
    // parts are summed in `into`, and the stage gets both.
    if (token.hasAccessOffset)
        place.number += pitch * op.il.GetSourceAccessOffset(source);
    // This has to come before AddVertex, which adds to `into` and loads address register 0 anew.
    if (index.addressing)
        MoveIndex(op, index, into);
    if (token.hasAccess)
        AddVertex(op, source, pitch);
    // The same register is index and destination, so the stage has to be done with the index
    // before it writes the result.
    if (index.addressing || token.hasAccess)
        place.index = into;
    op.stage.ReadPatchRegister(op.ir, place, into);
}

void FetchPatchConstant(Vec4Operation& op, uint32_t source)
{
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    // The domain stage alone reads patch constants from registers here. The test comes first
    // because the others take an index along to the patch.
    if (op.stage.GetStorageKind() != StageStorage::Domain)
        return FetchPatchRegister(op, source);
    if (index.addressing)
        return FetchFromStage(op, source);
    // Two constants share a register: number 5 is in register 2, from component 4 on.
    op.Op(IROpcode::BroadcastQuad)
        .Dst(op.SourceTemporary(source))
        .Src(IRValue(op.context.patchConstants(index.Fixed() / 2)).Quad(index.Fixed() % 2 * 4));
}

// Patch constants that the program itself writes.
void ReadPatchOutput(Vec4Operation& op, const RegisterIndex& index, uint32_t into)
{
    SPatchRegister place = {ILRegister::PatchOutput, index.Fixed(), {}};
    // The index is gathered within address register 0 itself, so `into` stays untouched until the
    // stage writes the result.
    if (index.addressing)
        place.index = MoveIndex(op, index, op.AddressRegister(0));
    op.stage.ReadPatchRegister(op.ir, place, into);
}

void WritePatchOutput(Vec4Operation& op, const RegisterIndex& index, uint32_t from, uint8_t mask)
{
    SPatchRegister place = {ILRegister::PatchOutput, index.Fixed(), {}};
    // MoveIndex overwrites address register 0 before the write, so `from` has to be another
    // register.
    if (index.addressing)
        place.index = MoveIndex(op, index, op.AddressRegister(0));
    op.stage.WritePatchRegister(op.ir, place, from, mask);
}

} // namespace OXA
