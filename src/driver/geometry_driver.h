// Compiles geometry shaders, on the vec4 path for FamA and FamB and on either path for FamC and FamD.
#pragma once

#include "driver/compile_driver.h"
#include "translate/stage/geometry/dispatch.h"

namespace OXA {

class CGeometryShader;
class CPayloadLayout;
struct SVertexCompileState;

class CGeometryCompileDriver : public CCompileDriver
{
public:
    // Compiles, on the path that suits the shader. Empty when that fails. The state outlives the driver.
    static RefPtr<CGeometryCompileDriver> Create(CGeometryShader& shader, const SVertexCompileState& state);
    CGeometryCompileDriver(CGeometryShader& shader, const SVertexCompileState& state, bool isScalar);
    ErrorCode Initialize();

    const bool isScalar;
    // --- In registers, for the output record.
    SGeometryDispatch dispatch;
    uint32_t rowsOfVertex = 0;
    // Direct3D on FamA and FamB: a program in front of the other one, for where no stage reads positions.
    CNativeCode firstCode;
    uint32_t firstRowsOfVertex = 0;
    uint32_t payloadStart = 0;
    uint32_t inputReadLength = 0; // of each vertex, in pairs
    bool isSingleBlock = false;

    ErrorCode JoinPlainKernel(CCompileDriver& plain) override;
    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override;

protected:
    RefPtr<CTranslationContext> CreateContext() override;
    RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) override;

private:
    template <class Translator>
    RefPtr<CILTranslator> CreateTranslatorOf(CTranslationContext& context);
    void PlaceInputs(CPayloadLayout& payload);
    ErrorCode BuildFirstProgram();
    void ChooseDispatch();
    bool TakesPatches() const;
    uint32_t CountInputRegisters() const;
    uint32_t MostInputRegisters() const;
    SKernelForm DescribeKernel() const;
    uint32_t ThreadChannels() const { return dispatch.isAlone ? 4 : 8; }

    CGeometryShader& geometryShader_;
    const SVertexCompileState& state_;
    bool maySpill_ = true;
};

} // namespace OXA
