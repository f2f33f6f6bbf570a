// Compiles hull shaders: each program of the shader becomes a part of one kernel. FamA and FamB run them on
// the vec4 path, FamC and FamD on either.
#pragma once

#include "driver/compile_driver.h"
#include "translate/stage/hull/dispatch.h"

namespace OXA {

class CHullShader;
struct SHullCompileState;

class CHullProgramDriver : public CCompileDriver
{
public:
    // The first three outlive the driver.
    CHullProgramDriver(CHullPhase& phase, const SHullCompileState& state, const SHullDispatch& dispatch,
                       const SHullRole& role, bool isScalar);

    // The first program has the kernel, and no driver before it.
    ErrorCode Compile(CHullProgramDriver* first, SKernelForm form);
    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override;

    uint32_t payloadStart = 0;

protected:
    ErrorCode BeginKernel(CNativeCodeEmitter& emitter) override;
    RefPtr<CTranslationContext> CreateContext() override;
    RefPtr<CILTranslator> CreateTranslator(CTranslationContext& context) override;

private:
    CHullPhase& phase_;
    const SHullCompileState& state_;
    const SHullDispatch& dispatch_;
    const SHullRole role_;
    const bool isScalar_;
    uint32_t headerCopy_ = 0; // a register of the thread
};

class CHullCompileDriver : public RefCounted
{
public:
    // Compiles, on the path that suits the shader. Empty when that fails. The state outlives the driver.
    static RefPtr<CHullCompileDriver> Create(CHullShader& shader, const SHullCompileState& state);
    CHullCompileDriver(CHullShader& shader, const SHullCompileState& state, bool isScalar)
        : isScalar(isScalar), shader_(shader), state_(state)
    {
    }
    ErrorCode Initialize();
    // See measured_kernels.h.
    ErrorCode JoinPlainKernel(CHullCompileDriver& plain);

    const bool isScalar;
    SHullDispatch dispatch;
    // They share a kernel, which the first one has.
    Array<RefPtr<CHullProgramDriver>> programs;
    const CHullProgramDriver& First() const { return *programs[0]; }

private:
    void ChooseDispatch();
    void ChooseMode(const uint32_t (&parts)[3]);
    void FindHeaders();
    ErrorCode AssignRoles(Array<SHullRole>& roles) const;

    CHullShader& shader_;
    const SHullCompileState& state_;
};

} // namespace OXA
