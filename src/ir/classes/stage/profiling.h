// Profiling: what a measured thread does for its record. The record has no operands, for it lies in
// the last general registers, which nothing else uses: see native/counter_code.h.
#pragma once

#include "ir/classes/factories.h"
#include "profiling_info.h"

namespace OXA {

// What an instruction needs to know beside its opcode.
struct SProfilingSetup
{
    const SShaderProfilingInfo& info; // outlives the instruction
    COMPILER_CLIENT_TYPE client;
    uint32_t counter = 0; // that it updates
};

class CIRProfiling : public CIRInstruction
{
public:
    CIRProfiling(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments)
        : CIRInstruction(home, IRKind::Profiling, opcode, width), setup_(*arguments.profiling)
    {
        noMask = true; // every thread is measured, whatever its channels do
        widthPlan = WidthPlan::Keep;
    }
    // Source 0 is the thread's header where an opcode takes values from it. Writing a header of the records
    // takes a flag, the extra destination.
    ErrorCode Initialize(const SIRArguments& arguments);

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override;

private:
    const SProfilingSetup setup_;
};

IRCreateFunction CreateProfiling;

// For the very beginning of a kernel: threads that the client's filters leave out go on with the plain kernel
// behind it, which finds all registers as they came.
ErrorCode EmitThreadFilters(CNativeCodeEmitter& emitter, const SIRHome& home, const SProfilingSetup& setup);

} // namespace OXA
