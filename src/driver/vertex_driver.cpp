/*
 * Builds a vertex shader's kernel on the scalar or the vec4 path. Create picks the path and makes
 * the driver, whose initialization runs BuildKernel; that calls back for a context and then a
 * translator. The class itself serves the vec4 path, and the scalar driver stands in for it
 * through the same pointer type.
 */
#include "driver/vertex_driver.h"

#include "device/compiler.h"
#include "driver/path_choice.h"
#include "driver/scalar_vertex_driver.h"
#include "ir/program/vec4_contexts.h"
#include "shader/shader.h"
#include "shader/vertex_compile_state.h"
#include "translate/stage/vertex/vec4_translator.h"

namespace OXA {

CVertexCompileDriver::CVertexCompileDriver(CShader& shader, const SVertexCompileState& state)
    : CCompileDriver(shader), state_(state)
{
}

RefPtr<CVertexCompileDriver> CVertexCompileDriver::Create(CShader& shader, const SVertexCompileState& state)
{
    const auto compile = [&](bool isScalar) {
        return Initialized(
            isScalar ? RefPtr<CVertexCompileDriver>(MakeRef<CScalarVertexCompileDriver>(shader, state))
                     : MakeRef<CVertexCompileDriver>(shader, state));
    };
    SPathChoice choice = ChoosePath(shader);
    // This can only rule the scalar path out, never allow what ChoosePath refused.
    choice.mayBeScalar &= !state.ConvertsAttributes(); // which only the vec4 path does
    return CompileOnEitherPath(choice, compile);
}

ErrorCode CVertexCompileDriver::Initialize() { return BuildKernel({.simdWidth = isScalar ? 8u : 0u}); }

// BuildKernel asks again for each attempt, so a retry starts from a fresh context; null ends it as
// OutOfMemory.
RefPtr<CTranslationContext> CVertexCompileDriver::CreateContext()
{
    return CVec4VertexTranslationContext::Create(CountRegisters());
}

RefPtr<CILTranslator> CVertexCompileDriver::CreateTranslator(CTranslationContext& context)
{
    return Initialized(MakeRef<CVec4VertexShaderTranslator>(DescribeTranslation(context, true, 8), state_));
}

} // namespace OXA
