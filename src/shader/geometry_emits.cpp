// Which vertices a geometry program emits. Where that is known before it runs, the kernel needs no counter.
#include "device/compiler.h"
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "shader/geometry_shader.h"
#include "support/small_stack.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

namespace OXA {
namespace {

using Topology = PRIMITIVE_TOPOLOGY_TYPE;

// Gathers facts about vertices and cuts over all functions of a program, one Visit each; the
// results add up in the public fields. The count in vertices is one of instructions, and equals
// the vertices emitted only while isCounted holds.
class EmitAnalysis
{
public:
    explicit EmitAnalysis(bool writesViews) : writesViews_(writesViews) {}

    ErrorCode Visit(CShaderILFunction& function, bool isMain)
    {
        CShaderInstructionList* const program = function.GetInstructions();
        if (!program)
            return ErrorCode::OutOfMemory;
        ErrorCode status = ErrorCode::Success;
        // Main starts once per thread, but another function may be called many times or not at
        // all, so a vertex or cut in one ends the exact count.
        bool runsOnce = isMain;
        int32_t depth = 0;
        // A function other than main may be called after a vertex, so its loops are taken to be
        // behind one from the start.
        isBehindVertex_ = !isMain;
        for (uint32_t i = 0; i < program->GetInstructionCount() && Ok(status); ++i) {
            const CShaderInstruction* const instruction = program->GetInstruction(i);
            if (!instruction)
                return Refused();
            const ILOpcode opcode = instruction->GetHeader().opcode;
            depth += NestingOf(opcode).All();
            status = NoteLoops(*instruction);
            // Others go on behind it.
            runsOnce &= !IsReturn(opcode);
            if (EmitsVertex(opcode) || CutsStrip(opcode))
                Note(*instruction, runsOnce && depth == 0);
        }
        return status;
    }

    bool isCounted = true;
    uint32_t vertices = 0;
    bool cuts = false;
    bool cutsBetweenVertices = false;
    uint32_t streams = 0; // a bit each
    Array<const CShaderInstruction*> endingLoops;

private:
    struct Loop
    {
        const CShaderInstruction* begin = nullptr;
        bool mayEmit = false;
        bool isBehindVertex = false;
    };

    // One that emits ends with the last vertex. So do those behind a vertex, if nobody sees what they do.
    ErrorCode NoteLoops(const CShaderInstruction& instruction)
    {
        const ILOpcode opcode = instruction.GetHeader().opcode;
        const int32_t opened = NestingOf(opcode).Loops();
        if (opened > 0) {
            // The enclosing loop is put aside while loop_ describes the new one. Whether a vertex
            // came before is fixed here, at the loop's start.
            const ErrorCode status = openLoops_.Push(loop_);
            loop_ = {&instruction, false, isBehindVertex_};
            return status;
        }
        // A call counts as a vertex, since the callee may emit one.
        const bool mayEmit = EmitsVertex(opcode) || IsCall(opcode);
        isBehindVertex_ |= mayEmit;
        loop_.mayEmit |= mayEmit;
        if (opened == 0)
            return ErrorCode::Success;
        const Loop closed = std::exchange(loop_, openLoops_.Pop());
        // What the inner loop may emit, the outer one may too: a vertex two loops deep marks both.
        loop_.mayEmit |= closed.mayEmit;
        const bool ends = closed.mayEmit || (closed.isBehindVertex && !writesViews_);
        return ends && closed.begin && !closed.begin->GetIsSinglePassLoop()
                   ? endingLoops.PushBack(closed.begin)
                   : ErrorCode::Success;
    }

    void Note(const CShaderInstruction& instruction, bool runsOnce)
    {
        const SShaderOpcodeToken& header = instruction.GetHeader();
        isCounted &= runsOnce;
        if (EmitsVertex(header.opcode)) {
            ++vertices;
            // Reads cuts before this instruction adds its own. Vertex, cut, vertex sets the flag;
            // vertex, vertex, cut doesn't, and neither does one instruction that emits and then
            // cuts.
            cutsBetweenVertices |= cuts;
        }
        // Instructions without a stream number belong to stream 0.
        streams |= 1u << (OpcodeHasStreamOutNumber(header) ? instruction.GetAddressableStreamOutNo() % 4 : 0);
        cuts |= CutsStrip(header.opcode);
    }

    const bool writesViews_;
    Loop loop_; // the innermost one
    SmallStack<Loop> openLoops_;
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
    constexpr uint32_t kMostInstances = 32; // whose number the handles have room for
    EmitAnalysis found(program->use.writesUAVs);
    ErrorCode status =
        AcceptIf(properties->mostVertices <= kMostVertices && properties->invocations <= kMostInstances);
    for (const RefPtr<CShaderILFunctionList>& list : program->functions)
        for (uint32_t i = 0; list && i < list->Size() && Ok(status); ++i) {
            CShaderILFunction& function = *list->GetFunction(i);
            status = found.Visit(function, &function == program->GetMainFunction());
        }

    const Topology topology = properties->outputTopology;
    // A triangle strip of at most 2 vertices never completes a triangle. Such a program has no
    // output to show, and is dropped unless it writes to UAVs.
    const bool fits = properties->mostVertices >= VerticesOfPrimitive(topology);
    const bool hasStrips = topology > Topology{1};
    const bool leavesOutLastCut = isScalar && compiler->client != COMPILER_CLIENT_TYPE::OpenGL;
    emits = {.isCounted = found.isCounted || !fits, .isDropped = !fits && !program->use.writesUAVs};
    // Where vertices are counted, no loop waits for the last one. In OpenGL, programs go on behind it.
    if (!emits.isCounted && !(program->use.writesUAVs && compiler->client == COMPILER_CLIENT_TYPE::OpenGL)) {
        // Loops were noted as they closed, inner ones before outer ones. std::less orders pointers
        // to unrelated objects consistently, which a plain < doesn't promise.
        std::ranges::sort(found.endingLoops, std::less());
        emits.endingLoops = std::move(found.endingLoops);
    }
    if (!fits)
        return status;
    // The declared maximum caps an exact count: 6 vertices with a maximum of 4 give 4. Without an
    // exact count, the maximum itself is the bound.
    emits.vertices =
        found.isCounted ? std::min(found.vertices, properties->mostVertices) : properties->mostVertices;
    const uint32_t others = found.streams & ~1u;
    // The last strip ends with the thread.
    const bool cuts = found.isCounted && leavesOutLastCut ? found.cutsBetweenVertices : found.cuts;
    // For a list of points, streams 0b0101 mark each vertex with its stream. With 0b0100 all go to
    // one, and stream becomes 2 without marks.
    if (!hasStrips && !std::has_single_bit(found.streams) && others != 0)
        emits.mark = VertexMark::Stream;
    else if (std::has_single_bit(others))
        emits.stream = std::countr_zero(others);
    if (hasStrips && cuts)
        emits.mark = VertexMark::Cut;
    // Cuts alone can set a mark above, but without a vertex there is nothing to carry it. Zero
    // comes from an exact count, as the maximum has passed the test of fits.
    if (emits.vertices == 0)
        emits.mark = VertexMark::None;
    return status;
}

} // namespace OXA
