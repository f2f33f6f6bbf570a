/*
 * Sets up the declarations of a geometry program, answers questions about its input primitive and
 * readies the program for the compile. The methods share program and properties, which Initialize
 * has to fill first. PrepareStage may replace the main program through EmitOneVertex, and does so
 * ahead of the common preparation, which thus sees the final instructions and declarations.
 */
#include "shader/geometry_shader.h"

#include "device/compiler.h"
#include "il/opcode_table.h"

#include <bit>
#include <iterator>

namespace OXA {
namespace {

using Primitive = GSHADER_INPUT_PRIMITIVE_TYPE;

} // namespace

RefPtr<CGeometryShader> CGeometryShader::Create(CShaderCompiler* compiler,
                                                const SShaderInputDescriptor& bindings,
                                                SHADER_VERSION_TYPE version)
{
    return Initialized(MakeRef<CGeometryShader>(compiler, bindings, version));
}

ErrorCode CGeometryShader::Initialize()
{
    // The base class's status is held back until properties exists; program is used only if that
    // status is good.
    const ErrorCode status = CShader::Initialize();
    properties = MakeRef<SGeometryProperties>();
    if (!properties)
        return ErrorCode::OutOfMemory;
    const uint32_t inputs = version < SHADER_VERSION_TYPE::V2 ? 108 : 204;
    return Ok(status) ? program->CreateStageDeclarations(inputs, kOutputs) : status;
}

// The table is indexed by the primitive's value. Patches lie beyond it and count from Patch1: the
// kind three places after it has 3 + 1 = 4 vertices. Values above Patch32 count as one vertex.
uint32_t CGeometryShader::VerticesOfInput() const
{
    constexpr uint32_t kVertices[] = {1, 2, 3, 4, 6, 4, 3};
    const auto primitive = static_cast<uint32_t>(properties->inputPrimitive);
    if (primitive < std::size(kVertices))
        return kVertices[primitive];
    constexpr auto kFirstPatch = static_cast<uint32_t>(Primitive::Patch1);
    return properties->inputPrimitive <= Primitive::Patch32 ? primitive - kFirstPatch + 1 : 1;
}

bool CGeometryShader::RotatesInputs() const
{
    const Primitive primitive = properties->inputPrimitive;
    if (compiler->client != COMPILER_CLIENT_TYPE::OpenGL)
        return false;
    const bool hasAdjacency = primitive == Primitive::TriangleAdjacency;
    // Triangles with adjacency rotate under either workaround, plain ones only under the first.
    return (compiler->flags.Has(Workaround::RotatesStripTriangles) &&
            (hasAdjacency || primitive == Primitive::Triangle)) ||
           (compiler->flags.Has(Workaround::RotatesAdjacencyTriangles) && hasAdjacency);
}

// Constants share the registers of the payload with the inputs.
bool CGeometryShader::CheckStageLimits()
{
    constexpr uint32_t kMostVertices = 12, kMostRegisters = 96;
    if (!compiler->flags.Has(Workaround::LimitsGeometryConstants))
        return true;
    const uint32_t vertices = VerticesOfInput();
    // Inputs are rounded up to pairs: 5 count as 6, or 24 registers for each vertex at four
    // channels. A patch of 16 then needs 384 and fails; with several invocations it needs 3 * 16 =
    // 48 and passes. Primitives of up to 12 vertices pass whatever they read.
    uint32_t registers = kChannelCount * ((program->inputs->GetCount() + 1) & ~1u);
    if (properties->invocations > 1)
        registers /= 8;
    return registers * vertices <= kMostRegisters || vertices <= kMostVertices ||
           (vertices == kMostVertices + 1 && !program->usesPrimitiveId);
}

ErrorCode CGeometryShader::PrepareStage()
{
    CShaderInstructionList& main = *program->mainProgram;
    ErrorCode status = main.Unpack();
    // Declared outputs settle the question without a scan. A program without them is still left
    // alone if its main program emits a vertex.
    bool emits = program->outputs->GetCount() != 0;
    for (uint32_t i = 0; Ok(status) && i < main.GetInstructionCount() && !emits; ++i) {
        const CShaderInstruction* const instruction = main.GetInstruction(i);
        if (!instruction)
            return Refused();
        emits = EmitsVertex(instruction->GetHeader().opcode);
    }
    if (Ok(status) && !emits)
        status = EmitOneVertex();
    return Ok(status) ? CShader::PrepareStage() : status;
}

// A program that says nothing of its outputs passes one vertex of zeros on: first of all, for it may return
// anywhere.
ErrorCode CGeometryShader::EmitOneVertex()
{
    // Keeps the old list alive while its instructions are copied behind the new ones. They must be
    // unpacked already, as PrepareStage has done.
    const RefPtr<CShaderInstructionList> own = program->mainProgram;
    const RefPtr<CShaderInstructionList> main = CShaderInstructionList::Create(version);
    if (!main)
        return ErrorCode::OutOfMemory;
    ErrorCode status = ErrorCode::Success;
    const CShaderInputDecl& inputs = *program->inputs;
    // Without inputs there would be no register to take an output from, so a position is declared
    // for the loop below.
    if (inputs.GetCount() == 0)
        DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber() && reg < kOutputs && Ok(status); ++reg) {
        const SHADER_MASK mask = inputs.GetMask(reg);
        if (mask == SHADER_MASK::None)
            continue;
        // The lowest channel in the mask decides the usage for the whole output: for 0b0110 that
        // is channel 1.
        const auto first = static_cast<SHADER_CHANNEL>(std::countr_zero(static_cast<uint32_t>(mask)));
        DeclareOutput(reg, inputs.GetUsage(reg, first), mask);
        CShaderInstruction zero;
        zero.SetHeader(ILOpcode::Move);
        SShaderDestinationRegisterToken output(ILRegister::Output, reg);
        output.writeMask = static_cast<uint32_t>(mask);
        zero.SetDestinationRegister(0, output);
        zero.SetSourceRegister(0, SShaderSourceRegisterToken(ILRegister::Immediate, 1));
        constexpr uint32_t kZero = 0;
        zero.SetSourceImmediateValue(0, 0, &kZero);
        status = main->AddInstruction(zero);
    }
    // The cut follows the vertex at once, so what the program does afterwards belongs to no open
    // strip.
    for (const ILOpcode opcode : {ILOpcode::EmitVertex, ILOpcode::CutPrimitive}) {
        CShaderInstruction instruction;
        instruction.SetHeader(opcode);
        if (Ok(status))
            status = main->AddInstruction(instruction);
    }
    for (uint32_t i = 0; Ok(status) && i < own->GetInstructionCount(); ++i)
        status = main->AddInstruction(*own->GetInstruction(i));
    // The new list takes over once it is complete. After a failure the old instructions stay,
    // though declarations made above remain.
    if (Ok(status))
        program->mainProgram = main;
    return status;
}

} // namespace OXA
