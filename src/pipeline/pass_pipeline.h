// Optimises a translated program in place and gives its values registers. Which steps that takes, and in
// what order, stands in step_table.cpp.
//
// Some transformations make a program faster but longer-lived in its registers. When it then needs too
// many, the result names them, and the compile driver translates the shader again without them:
//
//     SPipelineResult result;
//     status = RunPassPipeline(*program, request, result);
//     if (result.overBudget && result.retryWithout.any())
//         request.without = result.retryWithout; // and once more
#pragma once

#include "device/hardware_info.h"
#include "ir/program/ir_program.h"

#include <bitset>

namespace OXA {

using CompileOptionSet = std::bitset<kCompileOptionCount>;

// The thread group of a compute shader, as the program declares it.
struct SThreadGroup
{
    bool isDeclared = false;
    uint32_t size[3] = {};
    bool keepsOrder = false; // something depends on the order of the threads
    // Answer: groups are counted along y first, and the dispatch must say so.
    bool swapsXAndY = false;
};

class CPipelineRun;

// Sees the program after every step that ran, and may leave steps out, or do them itself. For tests and for
// looking into a compile.
class IPipelineObserver
{
public:
    virtual ~IPipelineObserver() = default;
    virtual bool MayRun(const char* /*step*/, CPipelineRun&) { return true; }
    virtual void AfterStep(const char* step, const CIRProgram& program) = 0;

    // Sees all compiles that have none of their own. Only tests set it.
    static inline IPipelineObserver* ofAllCompiles = nullptr;
};

struct SPipelineRequest
{
    const SExecutionLimits& limits;
    uint32_t simdWidth = 0; // 8, 16 or 32; 0 on the vec4 path
    // Values that find no register go to memory. Otherwise a program that needs too many stops before it
    // gets any.
    bool maySpill = true;
    CompileOptionSet without = {};  // steps left out although their options are on
    uint32_t reservedRegisters = 0; // of the thread: the last ones, for others than the program

    // --- What stages add.
    SThreadGroup* threadGroup = nullptr;
    uint32_t privateBytes = 0;       // that each lane has for its arrays
    bool isPlainPixelShader = false; // writes one colour, as the program computes it
    bool savesForSimd16 = false;     // that compile goes on from this one's program

    IPipelineObserver* observer = IPipelineObserver::ofAllCompiles;
};

struct SPipelineResult
{
    bool overBudget = false; // needs more registers than there are, or pays only for fewer lanes
    // Steps that raised the need. None in a compile that leaves some out already.
    CompileOptionSet retryWithout;

    uint32_t generalRegisters = 0; // that the kernel uses
    uint32_t extraRegisters = 0;   // flag registers and the like
    uint32_t pressure = 0;         // most registers alive at a time, as measured last

    bool wantsOtherMessages = false; // a compute access has none at this width
    bool reachesOtherMemory = false; // see CLowerAccessesPass
    bool promotedArrays = false;     // from memory to registers
};

ErrorCode RunPassPipeline(CIRProgram& program, const SPipelineRequest& request, SPipelineResult& result);

} // namespace OXA
