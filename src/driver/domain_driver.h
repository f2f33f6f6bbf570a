// Compiles domain shaders, on the vec4 path for FamA and FamB and on either path for FamC and FamD.
#pragma once

#include "driver/compile_driver.h"
#include "translate/stage/domain/patch.h"

namespace OXA {

class CDomainShader;
struct SVertexCompileState;

class CDomainCompileDriver : public CCompileDriver
{
public:
    // Compiles, on the path that suits the shader. Empty when that fails. The state outlives the driver.
    static RefPtr<CDomainCompileDriver> Create(CDomainShader& shader, const SVertexCompileState& state);
    CDomainCompileDriver(CDomainShader& shader, const SVertexCompileState& state, bool isScalar);
    ErrorCode Initialize();

    const bool isScalar;
    // --- In registers, for the output record.
    SDomainPatch patch;
    uint32_t payloadStart = 0;
    uint32_t entrySize = 0; // of a vertex, in pairs
    CNativeCode secondCode; // FamD, if there is one: for threads that work on two patches

    ErrorCode JoinPlainKernel(CCompileDriver& plain) override;
    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override;

protected:
    RefPtr<CTranslationContext> CreateContext() override;
    RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) override;

private:
    ErrorCode BuildSecondKernel(const SKernelFigures& first);

    const SVertexCompileState& state_;
};

} // namespace OXA
