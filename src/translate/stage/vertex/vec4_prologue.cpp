// Before the program: the inputs as it expects them, and values for outputs that it may never write.
#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/vertex/vec4_path.h"
#include "translate/stage/vertex/vec4_translator.h"

#include <bit>

namespace OXA {
// The order matters: inputs are converted, then the ID is added, and only then are they joined,
// because the run copies the single registers. The position is transformed from the converted
// input. A step that refuses shows in the status at the end.
ErrorCode CVec4VertexShaderTranslator::EmitPrologue(CIRBlock& block)
{
    CIRBuilder ir(block, setup.simdMode);
    EmitDenormModeSetup(setup, *this, ir);
    if (IsOpenGL() && FixesInputs())
        FixInputs(ir);
    if (IsOpenGL())
        ConvertAttributes(ir);
    if (AddsVertexId())
        AddVertexId(ir);
    if (setup.program->inputs->HasIndexing())
        JoinIndexedInputs(ir);
    if (state_.transformsPosition) {
        Vec4VertexPath path(*vec4_, ir);
        VertexSteps(path, setup, state_).TransformPosition();
    }
    SetOutputDefaults(ir);
    BeginProgram(ir);
    return ir.Status();
}

// The payload says for each input in a byte whether it holds integers that the program wants as floats.
void CVec4VertexShaderTranslator::FixInputs(CIRBuilder& ir)
{
    struct Code
    {
        uint32_t code;
        IROpcode conversion;
    };
    constexpr Code kCodes[] = {{0x44, IROpcode::Vec4S32ToF32}, {0x88, IROpcode::Vec4U32ToF32}};
    constexpr uint32_t kBytesInRegister = 32;

    Vec4Operation op(*vec4_, ir);
    const uint32_t code = context_.scratchValue();
    uint32_t place = 0;
    for (uint32_t i = 0; i <= GetMaxInputRegister(); ++i) {
        if (!IsInputDeclared(i))
            continue;
        // Counted before the channels are looked at: an input that holds only IDs has a byte too,
        // and leaving it out would shift the place of those after it.
        const uint32_t number = place++;
        const uint8_t channels = SentChannels(i);
        if (channels == 0)
            continue;
        // The 34th declared input has number 33, which is byte 1 of the second register.
        IRValue byte = context_.fixUps(number / kBytesInRegister);
        byte.element = number % kBytesInRegister;
        ir.Op(IROpcode::Vec4ByteExtract, 1).NoMask().Dst(code).Src(byte);
        const uint32_t input = context_.inputs(i);
        for (const Code& wanted : kCodes) {
            // The two codes differ, so at most one conversion takes effect. With neither code the
            // input stays as it is.
            op.Compare(IROpcode::Vec4CompareU32, ILComparison::Equal, IRValue(code, 0).Quad(0),
                       IRValue::Immediate(wanted.code));
            ir.Op(wanted.conversion, {.predicated = true})
                .Dst({input, channels})
                .Src(input)
                .Predicate(op.Flag());
        }
    }
}

// The hardware counts from 0 in each draw call.
void CVec4VertexShaderTranslator::AddVertexId(CIRBuilder& ir)
{
    const SSystemValueInput& input = setup.program->vertexId;
    const uint32_t channels = static_cast<uint32_t>(input.channels);
    // The lowest channel takes the sum: 0b0100 gives channel 2. For 0 the count is 32, too far for
    // the shift below, so nothing is emitted then.
    const uint32_t channel = std::countr_zero(channels);
    const uint32_t reg = context_.inputs(input.reg);
    if (channels != 0)
        ir.Op(IROpcode::Vec4AddS32)
            .Dst({reg, static_cast<uint8_t>(1 << channel)})
            .Src(IRValue(context_.vertexId(), 0).Quad(0))
            .Src(IRValue(reg).Channel(channel));
}

// The run that an index reads must hold what the steps before this one made of the inputs.
void CVec4VertexShaderTranslator::JoinIndexedInputs(CIRBuilder& ir)
{
    // Mirrors the conditions in EmitPrologue. A new step there that changes inputs must be added
    // here, or indexed reads get the old values.
    const bool areChanged = (IsOpenGL() && (FixesInputs() || state_.ConvertsAttributes())) || AddsVertexId();
    if (!areChanged)
        return;
    // The count comes from DeclareInputs, so the payload must be declared first. The loop adds one
    // source for each declared input, in rising order.
    CIRStep join = ir.Op(IROpcode::RegisterJoinPacked, {.parts = context_.allInputCount});
    join.Dst(context_.allInputs());
    for (uint32_t i = 0; i <= GetMaxInputRegister(); ++i)
        if (IsInputDeclared(i))
            join.Src(context_.inputs(i));
}

void CVec4VertexShaderTranslator::SetOutputDefaults(CIRBuilder& ir)
{
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    for (uint32_t i = 0; i <= outputs.GetMaxNumber(); ++i) {
        // Only x decides: an output whose x has another usage gets no default.
        const SHADER_USAGE usage = outputs.GetUsage(i, SHADER_CHANNEL::X);
        if (outputs.IsDeclared(i) &&
            (usage == SHADER_USAGE::ClipDistance || usage == SHADER_USAGE::TextureCoordinate))
            SetOutputDefault(ir, i);
    }
}

} // namespace OXA
