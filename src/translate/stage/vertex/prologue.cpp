// Before the program: the inputs as it expects them, and values for outputs that it may never write.
#include "il/il_state.h"
#include "ir/program/vec4_contexts.h"
#include "native/packing.h"
#include "shader/vertex_compile_state.h"
#include "translate/profiling.h"
#include "translate/stage/vertex/translator.h"
#include "translate/stage/vertex/vec4_path.h"

#include <bit>

namespace OXA {
namespace {

// Programs index their registers by number, but only some of these lie side by side. The map has a byte
// for each number: the register's place. It takes two registers, each with the same bytes for both vertices.
template <class Declaration, class HasPlace>
void WriteIndexMap(CIRBuilder& ir, const Declaration& declaration, NamedRegisters<2>& map,
                   const HasPlace& hasPlace)
{
    constexpr uint32_t kMapped = 32;
    const uint32_t last = declaration.GetMaxNumber();
    for (uint32_t i = kMapped; i <= last; ++i)
        if (declaration.IsDeclared(i) && declaration.IsIndexed(i))
            return ir.Refuse();

    const uint32_t registers[] = {map(0), map(1)};
    uint32_t place = 0;
    uint32_t bytes = 0;
    for (uint32_t i = 0; i <= last && i < kMapped; ++i) {
        if (hasPlace(i))
            bytes |= place++ << 8 * (i % 4);
        if (i % 4 != 3 && i != last)
            continue;
        const auto component = static_cast<uint8_t>(1 << i / 4 % 4);
        ir.Op(IROpcode::Vec4Move)
            .Dst({registers[i / 16], component, IRDataType::S32})
            .Src(IRValue::Immediate(std::exchange(bytes, 0)));
    }
    ir.Op(IROpcode::RegisterJoinPacked, {.parts = 2}).Dst(registers[0]).Src(registers[0]).Src(registers[1]);
}

} // namespace

ErrorCode CVertexShaderTranslator::EmitPrologue(CIRBlock& block)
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
    EmitProfilingStart(setup, *this, ir);
    SetOutputDefaults(ir);
    if (context_.returnStackSize != 0)
        ir.Op(IROpcode::ReturnStackInitialise).Src(context_.returnStack());
    WriteIndexMaps(ir);
    return ir.Status();
}

// The payload says for each input in a byte whether it holds integers that the program wants as floats.
void CVertexShaderTranslator::FixInputs(CIRBuilder& ir)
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
        IRValue byte = context_.fixUps(place / kBytesInRegister);
        byte.element = place++ % kBytesInRegister;
        ir.Op(IROpcode::Vec4ByteExtract, 1).NoMask().Dst(code).Src(byte);
        const uint32_t input = context_.inputs(i);
        for (const Code& wanted : kCodes) {
            op.Compare(IROpcode::Vec4CompareU32, ILComparison::Equal, IRValue(code, 0).Quad(0),
                       IRValue::Immediate(wanted.code));
            ir.Op(wanted.conversion, {.predicated = true}).Dst(input).Src(input).Predicate(op.Flag());
        }
    }
}

// The hardware counts from 0 in each draw call.
void CVertexShaderTranslator::AddVertexId(CIRBuilder& ir)
{
    const SSystemValueInput& input = setup.program->vertexId;
    const uint32_t channels = static_cast<uint32_t>(input.channels);
    const uint32_t channel = std::countr_zero(channels);
    const uint32_t reg = context_.inputs(input.reg);
    if (channels != 0)
        ir.Op(IROpcode::Vec4AddS32)
            .Dst({reg, static_cast<uint8_t>(1 << channel)})
            .Src(IRValue(context_.vertexId(), 0).Quad(0))
            .Src(IRValue(reg).Channel(channel));
}

// The run that an index reads must hold what the steps before this one made of the inputs.
void CVertexShaderTranslator::JoinIndexedInputs(CIRBuilder& ir)
{
    const bool areChanged = (IsOpenGL() && (FixesInputs() || state_.ConvertsAttributes())) || AddsVertexId();
    if (!areChanged)
        return;
    CIRStep join = ir.Op(IROpcode::RegisterJoinPacked, {.parts = context_.allInputCount});
    join.Dst(context_.allInputs());
    for (uint32_t i = 0; i <= GetMaxInputRegister(); ++i)
        if (IsInputDeclared(i))
            join.Src(context_.inputs(i));
}

void CVertexShaderTranslator::SetOutputDefaults(CIRBuilder& ir)
{
    uint32_t packed = 0;
    PackVectorFloat4({0, 0, 0, 1}, packed);
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    for (uint32_t i = 0; i <= outputs.GetMaxNumber(); ++i) {
        if (!outputs.IsDeclared(i))
            continue;
        const SHADER_USAGE usage = outputs.GetUsage(i, SHADER_CHANNEL::X);
        // Whatever its mask: the channels that the next stage doesn't read leave the thread, too.
        if (usage == SHADER_USAGE::ClipDistance || usage == SHADER_USAGE::TextureCoordinate)
            ir.Op(IROpcode::Vec4LoadPackedImmediate).Dst(context_.outputs(i)).Src(IRValue::Immediate(packed));
    }
}

void CVertexShaderTranslator::WriteIndexMaps(CIRBuilder& ir)
{
    const CShaderInputDecl& inputs = *setup.program->inputs;
    if (inputs.HasIndexing() && inputs.GetCount() != inputs.GetMaxNumber() + 1)
        WriteIndexMap(ir, inputs, context_.inputMap, [&](uint32_t i) { return inputs.IsDeclared(i); });

    const CShaderInOutDecl& outputs = *setup.program->outputs;
    if (outputs.HasIndexing())
        WriteIndexMap(ir, outputs, context_.outputMap,
                      [&](uint32_t i) { return outputs.IsDeclared(i) && outputs.IsIndexed(i); });
}

} // namespace OXA
