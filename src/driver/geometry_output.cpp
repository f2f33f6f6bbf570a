/*
 * Turns a finished geometry driver into the record that a client receives. The two overloads copy
 * machine code first: on FamA two programs share one block, on FamC there is a single kernel. Only
 * when the copy succeeds do the shared steps in Fill describe dispatch, inputs and vertices. The
 * sizes come last, because they are computed from maxVertices and markBlocks, which those steps
 * have written into the record. The delete functions undo this from the record alone.
 */
#include "driver/geometry_output.h"

#include "device/products.h"
#include "driver/geometry_driver.h"
#include "driver/vertex_stages.h"

#include <cstring>
#include <iterator>
#include <utility>

namespace OXA {
namespace {

// By PRIMITIVE_TOPOLOGY_TYPE. Types from 22 to 53 are patches.
constexpr uint8_t kTopologies[] = {1,  17, 2,  9,  3, 18, 19, 20, 10, 16, 4,
                                   11, 5,  12, 13, 6, 22, 7,  8,  14, 15, 15};

uint32_t HardwareTopologyOf(PRIMITIVE_TOPOLOGY_TYPE topology)
{
    // Patch types follow the table without a gap, so a type's distance from the table's end is
    // added to the first patch code. Type 25 becomes 25 - 22 + 32 = 35.
    constexpr uint32_t kFirstPatch = 32;
    const auto type = static_cast<uint32_t>(topology);
    if (type < std::size(kTopologies))
        return kTopologies[type];
    // Undefined and anything above it fall back to the first entry, so the record still gets a
    // code from the table.
    return topology < PRIMITIVE_TOPOLOGY_TYPE::Undefined
               ? type - static_cast<uint32_t>(std::size(kTopologies)) + kFirstPatch
               : kTopologies[0];
}

bool TakesList(GSHADER_INPUT_PRIMITIVE_TYPE primitive)
{
    using enum GSHADER_INPUT_PRIMITIVE_TYPE;
    return primitive == Line || primitive == Triangle || primitive == Quad || primitive == TriangleOpenGL;
}

// What all generations have in common.
using Record = SCompilerOutputGeometryShader_FamA;

bool IsOpenGL(const CGeometryShader& shader)
{
    return shader.compiler->client == COMPILER_CLIENT_TYPE::OpenGL;
}

// The hardware puts the vertices of strips into their order where the kernel doesn't.
bool Reorders(const CGeometryShader& shader)
{
    const CShaderCompiler& compiler = *shader.compiler;
    // On FamC both the workaround and a shader that rotates its inputs turn the reordering off, on
    // FamD only the latter does. Outside FamA and FamC it is for OpenGL alone.
    switch (GenerationOf(compiler.platform)) {
    case Generation::FamA:
        return true;
    case Generation::FamC:
        return !compiler.flags.Has(Workaround::RotatesStripTriangles) && !shader.RotatesInputs();
    case Generation::FamD:
        return IsOpenGL(shader) && !shader.RotatesInputs();
    default:
        return IsOpenGL(shader);
    }
}

void DescribeDispatch(const CGeometryShader& shader, const CGeometryCompileDriver& driver, Record& output)
{
    constexpr uint32_t kOneObject = 0, kTwoInstances = 1, kTwoPrimitives = 2, kEightObjects = 3;
    const SHardwareInfo& hardware = shader.compiler->hardware;
    DescribeBindings(shader, driver.scratchBytes, output);
    // Used as a number below: where it is true, the scratch space doubles and the thread limit
    // halves. With 1024 bytes and 128 threads, CountThreads gets 2048 and 64. A kernel without
    // scratch keeps its full limit.
    const bool isHalved = driver.scratchBytes != 0 && DoublesGeometryScratch(shader.compiler->platform);
    // The scalar path is tested first, so the flags of the vec4 dispatch don't matter there.
    output.dispatchCode = driver.isScalar                   ? kEightObjects
                          : driver.dispatch.isAlone         ? kOneObject
                          : driver.dispatch.sharesPrimitive ? kTwoInstances
                                                            : kTwoPrimitives;
    // The record holds the number of the last thread, not the count: 64 threads are stored as 63.
    output.lastThread =
        CountThreads(hardware, hardware.minGeometryThreads, hardware.maxGeometryThreads >> isHalved,
                     uint64_t{driver.scratchBytes} << isHalved) -
        1;
    output.isPresent = 1;
}

void DescribeInput(const CGeometryShader& shader, const CGeometryCompileDriver& driver, Record& output)
{
    const SShaderILState& program = *shader.program;
    // Lengths and offsets of inputs count pairs of rows. An OpenGL header of 4 rows therefore
    // gives an offset of 2.
    output.inputReadLength = driver.inputReadLength;
    output.pullsInputs = driver.dispatch.pullsInputs;
    // Drivers of Direct3D add what the vertices have more.
    output.inputReadOffset = IsOpenGL(shader) ? driver.dispatch.headerRows / 2 : 1;
    output.payloadStart = driver.payloadStart;
    output.instances = shader.properties->invocations;
    output.bringsPrimitiveId = driver.dispatch.BringsPrimitiveId(program);
    output.reorders = Reorders(shader);
    output.takesList = TakesList(shader.properties->inputPrimitive);
}

void DescribeVertices(const CGeometryShader& shader, const CGeometryCompileDriver& driver,
                      const SVertexCompileState& state, Record& output)
{
    const SShaderILState& program = *shader.program;
    const SGeometryEmits& emits = driver.dispatch.emits;
    output.topology = HardwareTopologyOf(shader.properties->outputTopology);
    output.marksStreams = emits.mark == VertexMark::Stream;
    output.markBlocks = emits.MarkBlocks();
    output.stream = emits.stream;
    output.outputCount = program.outputs->GetCount();
    DescribeHeader(program, state, output);
    // MeasureOutput reads this from the record, so it must be set before any size is computed.
    output.maxVertices = shader.properties->mostVertices;
}

// In units of 64 bytes. The argument counts pairs of rows beside the vertices.
uint32_t MeasureOutput(const Record& output, uint32_t rowsOfVertex, uint32_t others)
{
    // Rounds up twice, first from rows to pairs and then from pairs to units. For 5 vertices of 3
    // rows and 1 other pair: 15 rows make 8 pairs, 9 with the other, and so 5 units.
    return ((output.maxVertices * rowsOfVertex + 1) / 2 + others + 1) / 2;
}

ErrorCode Fill(CGeometryShader& shader, CGeometryCompileDriver& driver, const SVertexCompileState& state,
               Record& output)
{
    // A failure here doesn't stop the steps below. They fill their fields anyway, and the caller
    // gets this status.
    const ErrorCode status = FillCommonOutput(shader, driver.findings, output.common);
    DescribeDispatch(shader, driver, output);
    DescribeInput(shader, driver, output);
    DescribeVertices(shader, driver, state, output);
    return status;
}

// The second one begins where a kernel may begin.
ErrorCode CopyPrograms(CGeometryCompileDriver& driver, uint32_t alignment, Record& output)
{
    CChunkBuffer& first = driver.firstCode.Bytes();
    CChunkBuffer& main = driver.code.Bytes();
    const uint32_t firstBytes = first.Size();
    // Rounds up to the alignment: 100 bytes at an alignment of 64 give 128. Without a first
    // program this is 0, and the main one begins the block.
    output.prefixBytes = (firstBytes + alignment - 1) / alignment * alignment;
    output.mainBytes = main.Size();
    const void* const mainCode = main.Flatten();
    const void* const firstCode = first.Flatten();
    auto* const kernel = static_cast<uint8_t*>(
        mainCode ? AllocateOutputBlock(output.prefixBytes + output.mainBytes, kKernelAlignment) : nullptr);
    // Stored before the checks, so that DeleteGeometryOutput can free the block when the copy ends
    // early. An empty first program may flatten to null without that being an error.
    output.kernel = kernel;
    if (!kernel || (firstBytes != 0 && !firstCode))
        return ErrorCode::OutOfMemory;
    if (firstBytes != 0)
        std::memcpy(kernel, firstCode, firstBytes);
    output.mainKernel = kernel + output.prefixBytes;
    std::memcpy(output.mainKernel, mainCode, output.mainBytes);
    return ErrorCode::Success;
}

// The records name their block differently, so callers pass it. The FamA record's mainKernel
// points into that same block and must not be freed separately. The record goes last, since its
// common part is read first.
template <class Output>
void Delete(Output*& output, void* kernel)
{
    ReleaseCommonOutput(output->common);
    FreeOutputBlock(kernel);
    FreeBytes(std::exchange(output, nullptr));
}

} // namespace

ErrorCode FillGeometryOutput(CGeometryShader& shader, CGeometryCompileDriver& driver,
                             const SVertexCompileState& state, SCompilerOutputGeometryShader_FamA& output)
{
    ErrorCode status = CopyPrograms(driver, shader.compiler->hardware.kernelAlignment, output);
    if (Ok(status))
        status = Fill(shader, driver, state, output);
    // Runs after a failure, too, and adds its own result to the status.
    Merge(status, driver.CopyInstructionMaps(output.common));
    output.common.usageMask = driver.usedCounters;
    output.prefixVertexRows = driver.firstRowsOfVertex;
    output.isSingleBlock = driver.isSingleBlock;
    output.vertexRows = driver.rowsOfVertex;
    const bool hasDistances = shader.program->hasClipOutputs;
    output.headerCode = hasDistances && IsOpenGL(shader) ? 2 : 1;
    // In pairs of rows, for one vertex. The FamC record uses the field of this name for the whole
    // output.
    output.entrySize = driver.rowsOfVertex / 2;
    output.outputSize = MeasureOutput(output, driver.rowsOfVertex, output.markBlocks);
    return status;
}

ErrorCode FillGeometryOutput(CGeometryShader& shader, CGeometryCompileDriver& driver,
                             const SVertexCompileState& state, SCompilerOutputGeometryShader_FamC& output)
{
    const SGeometryEmits& emits = driver.dispatch.emits;
    ErrorCode status = CopyKernel(driver.code.Bytes(), output.code, output.codeBytes);
    if (Ok(status))
        status = Fill(shader, driver, state, output);
    output.vertices = driver.dispatch.vertices;
    output.fullVertexRows = driver.rowsOfVertex;
    output.isCounted = emits.isCounted;
    // A count that isn't known while compiling is stored as 0, and isCounted tells it from a real
    // zero.
    output.emittedVertices = emits.isCounted ? emits.vertices : 0;
    output.headerSize = shader.program->hasClipOutputs ? 2 : 1;
    // Header and data together make up the vertex, in pairs. With 10 rows and distances to clip
    // planes, 2 pairs are header and 3 are data.
    output.dataSize = driver.rowsOfVertex / 2 - output.headerSize;
    // Where the vertices aren't counted, the output takes one more pair beside the mark blocks.
    output.outputSize = MeasureOutput(output, driver.rowsOfVertex, output.markBlocks + !emits.isCounted);
    output.entrySize = output.outputSize;
    return status;
}

void DeleteGeometryOutput(SCompilerOutputGeometryShader_FamA*& output)
{
    if (output)
        Delete(output, output->kernel);
}
void DeleteGeometryOutput(SCompilerOutputGeometryShader_FamC*& output)
{
    if (output)
        Delete(output, output->code);
}
void DeleteGeometryOutput(SCompilerOutputGeometryShader_FamD*& output)
{
    if (output)
        Delete(output, output->code);
}

} // namespace OXA
