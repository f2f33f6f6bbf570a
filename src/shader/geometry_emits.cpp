// Which vertices a geometry program emits. Where that is known before it runs, the kernel needs no counter.
#include "device/compiler.h"
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "shader/geometry_shader.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using Topology = PRIMITIVE_TOPOLOGY_TYPE;

class EmitAnalysis
{
public:
    ErrorCode Visit(CShaderILFunction& function, bool isMain)
    {
        CShaderInstructionList* const program = function.GetInstructions();
        if (!program)
            return ErrorCode::OutOfMemory;
        bool runsOnce = isMain;
        int32_t depth = 0;
        for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
            const CShaderInstruction* const instruction = program->GetInstruction(i);
            if (!instruction)
                return ErrorCode::Failure;
            const ILOpcode opcode = instruction->GetHeader().opcode;
            const ILNesting nesting = NestingOf(opcode);
            depth += nesting.All();
            if (isMain)
                CountLoops(nesting.Loops(), EmitsVertex(opcode) || IsCall(opcode));
            // Others go on behind it.
            runsOnce &= !IsReturn(opcode);
            if (EmitsVertex(opcode) || CutsStrip(opcode))
                Note(*instruction, runsOnce && depth == 0);
        }
        return ErrorCode::Success;
    }

    bool isCounted = true;
    uint32_t vertices = 0;
    bool cuts = false;
    bool cutsBetweenVertices = false;
    uint32_t streams = 0; // a bit each
    uint32_t loopsInFront = 0;

private:
    // The loop that the first vertex lies in may run again behind it.
    void CountLoops(int32_t opened, bool mayEmit)
    {
        if (isBehindVertex_)
            return;
        if (opened > 0 && openLoops_ == 0)
            loopsInFront = loops_;
        loops_ += opened > 0;
        openLoops_ += opened;
        if (openLoops_ == 0)
            loopsInFront = loops_;
        isBehindVertex_ = mayEmit;
    }

    void Note(const CShaderInstruction& instruction, bool runsOnce)
    {
        const SShaderOpcodeToken& header = instruction.GetHeader();
        isCounted &= runsOnce;
        if (EmitsVertex(header.opcode)) {
            ++vertices;
            cutsBetweenVertices |= cuts;
        }
        streams |= 1u << (OpcodeHasStreamOutNumber(header) ? instruction.GetAddressableStreamOutNo() % 4 : 0);
        cuts |= CutsStrip(header.opcode);
    }

    uint32_t loops_ = 0;
    int32_t openLoops_ = 0;
    bool isBehindVertex_ = false;
};

uint32_t VerticesOfPrimitive(Topology topology)
{
    return topology == Topology::PointList                                     ? 1
           : topology == Topology::LineList || topology == Topology::LineStrip ? 2
                                                                               : 3;
}

} // namespace

ErrorCode CGeometryShader::AnalyseEmits(bool isScalar, SGeometryEmits& emits) const
{
    constexpr uint32_t kMostVertices = 1024;
    EmitAnalysis found;
    ErrorCode status = SuccessIf(properties->mostVertices <= kMostVertices, ErrorCode::Failure);
    for (const RefPtr<CShaderILFunctionList>& list : program->functions)
        for (uint32_t i = 0; list && i < list->Size() && Ok(status); ++i) {
            CShaderILFunction& function = *list->GetFunction(i);
            status = found.Visit(function, &function == program->GetMainFunction());
        }

    const Topology topology = properties->outputTopology;
    const bool fits = properties->mostVertices >= VerticesOfPrimitive(topology);
    const bool hasStrips = topology > Topology{1};
    const bool leavesOutLastCut = isScalar && compiler->client != COMPILER_CLIENT_TYPE::OpenGL;
    emits = {.isCounted = found.isCounted || !fits,
             .isDropped = !fits && !program->use.writesUAVs,
             .loopsInFront = found.loopsInFront};
    if (!fits)
        return status;
    emits.vertices =
        found.isCounted ? std::min(found.vertices, properties->mostVertices) : properties->mostVertices;
    const uint32_t others = found.streams & ~1u;
    // The last strip ends with the thread.
    const bool cuts = found.isCounted && leavesOutLastCut ? found.cutsBetweenVertices : found.cuts;
    if (!hasStrips && !std::has_single_bit(found.streams) && others != 0)
        emits.mark = VertexMark::Stream;
    else if (std::has_single_bit(others))
        emits.stream = std::countr_zero(others);
    if (hasStrips && cuts)
        emits.mark = VertexMark::Cut;
    if (emits.vertices == 0)
        emits.mark = VertexMark::None;
    return status;
}

} // namespace OXA
