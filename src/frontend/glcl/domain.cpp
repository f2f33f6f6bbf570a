// Domain shaders of OpenGL, from the driver's program to the record that it gets.
#include "frontend/glcl/middle_stage.h"

#include "driver/domain_output.h"
#include "il/declare_registers.h"
#include "opengl.h"
#include "shader/domain_shader.h"

namespace OXA {
namespace {

using InputState = SCompilerInputStateDomainShaderOpenGL;

// Registers that the patch has in common.
template <class Declaration>
void DeclareConstants(const CShaderInOutDeclIfc& table, Declaration& declared)
{
    // The table may have gaps: a null entry is a register that isn't used. Registers are declared
    // whole here, without regard to their channels.
    for (uint32_t reg = 0; reg < table.capacity; ++reg)
        if (table.entries[reg])
            declared.Declare(reg);
}

// Needs to run before the program is replayed; CompileMiddleStage keeps to that order. It has no
// way to fail and returns a status only to fit the function pointer that CompileMiddleStage takes.
ErrorCode Declare(const s_shader& from, CDomainShader& shader)
{
    SDomainProperties& properties = *shader.properties;
    properties.domain = from.domain.domain;
    properties.partitioning = from.domain.partitioning;
    properties.outputPrimitive = from.domain.outputPrimitive;
    properties.inputControlPoints = from.domain.inputControlPointCount;
    DeclareConstants(from.patchConstantInputs, *properties.patchConstants);
    // Only the first channel's flag is looked at. Each such register becomes a range of its own:
    // if 3 and 4 are both indexed, the ranges are 3 to 3 and 4 to 4, not 3 to 4.
    for (uint32_t reg = 0; reg < from.patchConstantInputs.capacity; ++reg)
        if (const auto* entry = from.patchConstantInputs.entries[reg]; entry && entry->channels[0].indexed)
            DeclareIndexed(*properties.patchConstants, reg, reg);
    DeclareConstants(from.domainPatchConstantSignature, *properties.patchConstantSignature);
    shader.program->usesPrimitiveId = from.domain.usesPrimitiveID;
    return ErrorCode::Success;
}

// Generic, so that the core's type picks the DeleteDomainOutput overload of its family.
constexpr auto kDeleteCore = [](auto*& core) { DeleteDomainOutput(core); };

// Output alone tells the families apart; the same body works for each record type.
template <class Output>
int Compile(void* shader, OPTIMIZER_LEVEL level, const InputState* state, Output*& output)
{
    return CompileRecord(shader, SHADER_TYPE::Domain, output, kDeleteCore,
                         [&](const SOpenGLShaderHandle& handle, Output& record) {
                             return CompileMiddleStage<CDomainShader>(handle, level, state, record, Declare);
                         });
}

} // namespace

OXA_STAGE_ENTRIES(Domain, FamA)
OXA_STAGE_ENTRIES(Domain, FamC)
OXA_STAGE_ENTRIES(Domain, FamD)

} // namespace OXA
