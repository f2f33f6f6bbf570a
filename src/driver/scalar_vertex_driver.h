// Compiles vertex shaders on the scalar path, where a thread works on eight vertices.
#pragma once

#include "driver/vertex_driver.h"

namespace OXA {

class CScalarVertexCompileDriver : public CVertexCompileDriver
{
public:
    CScalarVertexCompileDriver(CShader& shader, const SVertexCompileState& state)
        : CVertexCompileDriver(shader, state)
    {
        isScalar = true;
    }

    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override;

protected:
    RefPtr<CTranslationContext> CreateContext() override;
    RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) override;

private:
    uint32_t PlaceInputs(CTranslationContext& context, CPayloadLayout& payload);

    uint32_t rows_ = 0; // of a vertex that leaves
    uint32_t freeRows_ = 0;
};

} // namespace OXA
