// Control points that come in. The payload has them one behind the other, or the handles by which the thread
// reads them.
#include "translate/scalar/operands.h"
#include "translate/stage/hull/scalar_translator.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {
namespace {

// In bytes: from one input to the next, from one component to the next, from one handle to the next.
struct Steps
{
    uint32_t input;
    uint32_t component;
    uint32_t handle;
};

// The order must be that of Mode. One patch packs two inputs of 16 bytes into a register, two
// patches give each input 32 bytes, and eight patches spend 32 bytes on each component, thus 128
// on an input.
constexpr Steps kSteps[] = {{16, 4, 4}, {32, 4, 4}, {128, 32, 32}}; // by mode

const Steps& StepsOf(const SHullDispatch& dispatch) { return kSteps[static_cast<uint32_t>(dispatch.mode)]; }

// A run of registers in which every lane has its own place.
void ReadRun(ScalarOperation& op, uint32_t run, uint32_t registers, uint32_t place, uint32_t into)
{
    CIRStep read = op.One(IROpcode::ScalarIndirectRead, 0);
    read.Dst(into).Src(run).Src(place);
    // The span tells how many registers the computed place may reach, not how many are read.
    if (CIRInstruction* ir = read.Get())
        ir->Source(0).span = static_cast<uint8_t>(registers);
}

} // namespace

void CScalarHullShaderTranslator::DeclareInputs(ErrorCode& status)
{
    const auto declare = [&](const SPayloadItem& item, uint32_t reg, uint32_t span = 1) {
        hull_.DeclareSpecialRegister(status, item, reg, span);
    };
    const uint32_t handles = dispatch_.HandleRegisters();
    for (uint32_t i = 0; i < handles; ++i)
        declare({PayloadKind::ScalarHullInputHandle, i}, hull_.inputHandles(i));
    // The same handles are declared a second time as one run, since an indirect read needs a
    // single source that spans them all. No inputs follow, as InputRegisters() is 0 with handles.
    if (handles != 0) {
        hull_.allInputHandles.Set(hull_.translated.Take(handles));
        return declare({PayloadKind::ScalarHullInputHandle, 0}, hull_.allInputHandles(), handles);
    }
    const uint32_t inputs = dispatch_.InputRegisters();
    if (inputs == 0)
        return;
    for (uint32_t i = 0; i < inputs; ++i)
        declare(HullInputItem(dispatch_, PayloadKind::ScalarHullInput, i), InputRegister(i));
    // Again a second declaration from place 0 on, for FetchChosenInput. The single registers above
    // serve FetchInput, which knows its place beforehand.
    hull_.allInputs.Set(hull_.translated.Take(inputs));
    declare(HullInputItem(dispatch_, PayloadKind::ScalarHullInput, 0), hull_.allInputs(), inputs);
}

// Eight patches have a register for each component.
uint32_t CScalarHullShaderTranslator::InputRegister(uint32_t place)
{
    return dispatch_.mode == Mode::EightPatches
               ? hull_.inputs(place / kChannelCount, place % kChannelCount, 0, 0)
               : hull_.inputs(place, 0, 0, 0);
}

void CScalarHullShaderTranslator::FetchInput(ScalarOperation& op, uint32_t input, uint32_t into)
{
    const uint32_t pitch = GetVertexPitch();
    if (!CheckInput(op, input))
        return;
    // `input` counts registers through all control points, so the quotient is the point and the
    // remainder its register. These two cases need a place computed in the kernel even where both
    // numbers are constant.
    if (dispatch_.pullsInputs || dispatch_.mode == Mode::TwoPatches) {
        FetchChosenInput(op, {input / pitch, input % pitch, {}, {}}, into);
        return;
    }
    // With `inputs` 0b1011 a point has three rows and a pitch of four. Register 3 of point 2 then
    // lies in row 2 * 4 + 2 = 10.
    const uint32_t row = input / pitch * dispatch_.PitchOfRows() + dispatch_.RowOfInput(input % pitch);
    if (dispatch_.mode == Mode::OnePatch)
        return LoadShared(op, into, kAllComponents, IROpcode::BroadcastElement, [&](uint32_t component) {
            // Row 10 is the lower half of register 5; an odd row begins with element 4.
            return IRValue(InputRegister(row / 2)).Element(row % 2 * kChannelCount + component);
        });
    for (uint32_t i = 0; i < kChannelCount; ++i)
        op.One(IROpcode::RegisterMove, 0).Dst(op.RegisterOf(into, i, 0)).Src(InputRegister(4 * row + i));
}

// It counts the registers in front that have one.
uint32_t CScalarHullShaderTranslator::ChooseInputRow(ScalarOperation& op, uint32_t index, uint32_t number)
{
    const uint32_t chosen = ChooseNumber(op, index, number, dispatch_.EndOfInputs());
    // Without gaps each register's number is its row already.
    if (!dispatch_.HasInputGaps())
        return chosen;
    const uint32_t row = hull_.translated.Take(1);
    op.One(IROpcode::ScalarMove, 0).Dst(row).Src(IRValue::Immediate(dispatch_.inputs));
    // The shift drops the registers in front of the chosen one, and the total less the bits that
    // remain is their count. With 0b1011 and register 3 one bit remains, so the row is 3 - 1 = 2,
    // the same as RowOfInput gives.
    op.One(IROpcode::ScalarShiftRight, 0).Dst(row).Src(row).Src(chosen);
    op.One(IROpcode::ScalarCountBits, 0).Dst(row).Src(row);
    op.One(IROpcode::ScalarAddS32, 0)
        .Dst(row)
        .Src(-IRValue(row))
        .Src(IRValue::Immediate(dispatch_.RowsOfInputs()));
    return row;
}

bool CScalarHullShaderTranslator::FetchChosenInput(ScalarOperation& op, const SVertexInput& input,
                                                   uint32_t into)
{
    const Steps& steps = StepsOf(dispatch_);
    const uint32_t place = hull_.translated.Take(1);
    const auto add = [&](const std::optional<uint32_t>& index, uint32_t step) {
        if (!index)
            return;
        op.One(IROpcode::ScalarMultiplyAddS32, 0)
            .Dst(place)
            .Src(*index)
            .Src(IRValue::Immediate(step))
            .Src(place);
    };
    // Sets `place` anew, so it has to come before any add(). Only with one patch do all lanes
    // start from the same offset; otherwise placeInRegister() goes on top.
    const auto begin = [&](uint32_t offset) {
        if (dispatch_.mode == Mode::OnePatch)
            op.One(IROpcode::ScalarMove, 0).Dst(place).Src(IRValue::Immediate(offset));
        else
            op.One(IROpcode::ScalarAddS32, 0)
                .Dst(place)
                .Src(hull_.placeInRegister())
                .Src(IRValue::Immediate(offset));
    };

    if (dispatch_.pullsInputs) {
        std::optional<uint32_t> point, rows;
        if (input.vertexIndex)
            point = ChooseNumber(op, *input.vertexIndex, input.vertex, dispatch_.inputPoints);
        if (input.inputIndex)
            rows = ChooseInputRow(op, *input.inputIndex, input.input);
        // ChooseNumber has already received input.vertex along with the index, so adding it here
        // would count it twice. The row below is left out for the same reason.
        begin(point ? 0 : input.vertex * steps.handle);
        add(point, steps.handle);
        const uint32_t handle = hull_.translated.Take(1);
        ReadRun(op, hull_.allInputHandles(), dispatch_.HandleRegisters(), place, handle);
        ReadStageRow(op, handle, dispatch_.inputHeaderRows + (rows ? 0 : dispatch_.RowOfInput(input.input)),
                     into, rows);
        return true;
    }

    std::optional<uint32_t> rows = input.inputIndex;
    uint32_t row = input.input;
    if (!rows) {
        row = dispatch_.RowOfInput(row);
    } else if (dispatch_.HasInputGaps()) {
        // Gaps make the distance between two registers' rows uneven, so the index can't simply be
        // scaled. The result includes the constant part, hence `row` starts from 0.
        rows = ChooseInputRow(op, *rows, row);
        row = 0;
    }
    // For point 2 and row 2 with a pitch of four, one patch begins at (2 * 4 + 2) * 16 = 160
    // bytes, which is register 5, just where FetchInput looks.
    begin((input.vertex * dispatch_.PitchOfRows() + row) * steps.input);
    add(input.vertexIndex, dispatch_.PitchOfRows() * steps.input);
    add(rows, steps.input);
    for (uint32_t i = 0; i < kChannelCount; ++i) {
        // The first component reads at `place` itself. The others take a new register for their
        // sum, so that `place` stays the base for all of them.
        uint32_t component = place;
        if (i != 0) {
            component = hull_.translated.Take(1);
            op.One(IROpcode::ScalarAddS32, 0)
                .Dst(component)
                .Src(place)
                .Src(IRValue::Immediate(i * steps.component));
        }
        ReadRun(op, hull_.allInputs(), dispatch_.InputRegisters(), component, op.RegisterOf(into, i, 0));
    }
    return true;
}

} // namespace OXA
