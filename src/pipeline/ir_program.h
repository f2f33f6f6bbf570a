// One shader while it is compiled: its functions, and what their instructions share.
#pragma once

#include "ir/def_use.h"
#include "ir/feature_flags.h"
#include "ir/flow_graph.h"
#include "ir/home.h"
#include "support/hash_map.h"
#include "support/object_pool.h"

namespace OXA {

// Numbers of code labels. Translators count up from 0; copies of code take theirs from the top, so
// that neither needs to know the other.
class CIRLabels
{
public:
    static constexpr uint32_t kNone = 0xFFFFFFFF;

    // For every label that a translator placed: fails when it met the copies' labels.
    ErrorCode Note(uint32_t label)
    {
        translated_ = label >= translated_ ? label + 1 : translated_;
        return SuccessIf(label < copied_, ErrorCode::Failure);
    }
    // kNone when there is no number left.
    uint32_t TakeForCopy() { return translated_ < copied_ ? --copied_ : kNone; }

private:
    uint32_t translated_ = 0;
    uint32_t copied_ = 0xFFFF; // which is a fixed label, and the native layer's begin above it
};

class CIRFunction : public RefCounted
{
public:
    CIRFunction(CIRProgram& program, uint32_t identifier, bool isMain)
        : program(program), identifier(identifier), isMain(isMain)
    {
    }

    CIRProgram& program;
    const uint32_t identifier;
    const bool isMain; // the program proper, no function that it calls
    RefPtr<CFlowGraph> flowGraph;
};

class CIRProgram : public RefCounted
{
public:
    CIRProgram(const PLATFORM_STR& platform, const SHardwareFlags& hardware)
        : platform(platform), hardware(hardware)
    {
    }

    // Everything below lives in the pool, so it goes last.
    CObjectAllocator pool;
    const PLATFORM_STR platform;
    const SHardwareFlags hardware;
    const SIRHome home{pool, this->platform, this->hardware};

    CDefUseChains chains;
    CIRFeatures features;
    CIRLabels labels;

    // OpenCL keeps calls and returns in blocks of their own, and may forbid that values are reused
    // around them.
    bool isOpenCL = false;
    bool guardsCalls = false;

    Array<RefPtr<CIRFunction>> functions;               // the first one is the main program
    Array<RefPtr<CIRFunction>> embedded;                // put into the main program at labels that name them
    HashMap<uint32_t, RefPtr<CIRFunction>> subroutines; // put in where they are called, by identifier
};

} // namespace OXA
