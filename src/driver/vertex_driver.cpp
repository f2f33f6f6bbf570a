#include "driver/vertex_driver.h"

#include "device/compiler.h"
#include "ir/program/vec4_contexts.h"
#include "shader/shader.h"
#include "translate/stage/vertex/translator.h"

namespace OXA {

CVertexCompileDriver::CVertexCompileDriver(CShader& shader, const SVertexCompileState& state)
    : CCompileDriver(shader), state_(state)
{
}

RefPtr<CVertexCompileDriver> CVertexCompileDriver::Create(CShader& shader, const SVertexCompileState& state)
{
    return Initialized(MakeRef<CVertexCompileDriver>(shader, state));
}

ErrorCode CVertexCompileDriver::Initialize()
{
    ErrorCode status = BuildKernel({});
    if (!Ok(status))
        return status;
    if (options_[CompileOption::PruneInputs])
        program_.PruneInputs(findings.inputChannels);
    status = program_.mainProgram->Pack();
    return Ok(status) ? program_.PackFunctions() : status;
}

RefPtr<CTranslationContext> CVertexCompileDriver::CreateContext()
{
    return CVertexTranslationContext::Create(CountRegisters());
}

RefPtr<CILTranslator> CVertexCompileDriver::CreateTranslator(CTranslationContext& context)
{
    return CVertexShaderTranslator::Create(DescribeTranslation(context, true, 8), state_);
}

} // namespace OXA
