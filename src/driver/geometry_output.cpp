#include "driver/geometry_output.h"

#include "device/compiler.h"
#include "driver/geometry_driver.h"
#include "shader/vertex_compile_state.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace OXA {
namespace {

// By PRIMITIVE_TOPOLOGY_TYPE. Types from 22 to 53 are patches.
constexpr uint8_t kTopologies[] = {1,  17, 2,  9,  3, 18, 19, 20, 10, 16, 4,
                                   11, 5,  12, 13, 6, 22, 7,  8,  14, 15, 15};

uint32_t HardwareTopologyOf(PRIMITIVE_TOPOLOGY_TYPE topology)
{
    constexpr uint32_t kFirstPatch = 32;
    const auto type = static_cast<uint32_t>(topology);
    if (type < std::size(kTopologies))
        return kTopologies[type];
    return topology < PRIMITIVE_TOPOLOGY_TYPE::Undefined
               ? type - static_cast<uint32_t>(std::size(kTopologies)) + kFirstPatch
               : kTopologies[0];
}

bool TakesList(GSHADER_INPUT_PRIMITIVE_TYPE primitive)
{
    using enum GSHADER_INPUT_PRIMITIVE_TYPE;
    return primitive == Line || primitive == Triangle || primitive == Quad || primitive == TriangleOpenGL;
}

// FamC leaves out what it can't do together with the rotation of vertices, FamD does it for OpenGL only.
bool Reorders(const CGeometryShader& shader)
{
    const CShaderCompiler& compiler = *shader.compiler;
    if (GenerationOf(compiler.platform) == Generation::FamD)
        return compiler.client == COMPILER_CLIENT_TYPE::OpenGL && !shader.RotatesInputs();
    return !compiler.flags.Has(Workaround::RotatesStripTriangles) && !shader.RotatesInputs();
}

void DescribeInput(const CGeometryShader& shader, const CGeometryCompileDriver& driver,
                   SCompilerOutputGeometryShader_FamC& output)
{
    const SShaderILState& program = *shader.program;
    const bool isOpenGL = shader.compiler->client == COMPILER_CLIENT_TYPE::OpenGL;
    output.inputReadLength = driver.inputReadLength;
    output.pullsInputs = driver.dispatch.pullsInputs;
    output.inputReadOffset = program.hasClipInputs && isOpenGL ? 2 : 1;
    output.payloadStart = driver.payloadStart;
    output.instances = shader.properties->invocations;
    output.bringsPrimitiveId = driver.dispatch.BringsPrimitiveId(program);
    output.reorders = Reorders(shader);
    output.takesList = TakesList(shader.properties->inputPrimitive);
    output.vertices = driver.dispatch.vertices;
}

void DescribeVertices(const CGeometryShader& shader, const CGeometryCompileDriver& driver,
                      const SVertexCompileState& state, SCompilerOutputGeometryShader_FamC& output)
{
    const SShaderILState& program = *shader.program;
    const SGeometryEmits& emits = driver.dispatch.emits;
    output.topology = HardwareTopologyOf(shader.properties->outputTopology);
    output.marksStreams = emits.mark == VertexMark::Stream;
    output.markBlocks = emits.MarkBlocks();
    output.stream = emits.stream;
    output.outputCount = program.outputs->GetCount();
    output.clipDistances = state.clipPlanes ? state.clipPlanes : program.clipDistanceChannels;
    output.cullDistances = program.cullDistanceChannels;
    output.maxVertices = shader.properties->mostVertices;
    output.writesViewportIndex = program.hasViewportIndexOutput;
    output.writesRenderTargetIndex = program.hasRenderTargetIndexOutput;
    output.fullVertexRows = driver.rowsOfVertex;
    output.isCounted = emits.isCounted;
    output.emittedVertices = emits.isCounted ? emits.vertices : 0;
    output.headerSize = program.hasClipOutputs ? 2 : 1;
    output.dataSize = driver.rowsOfVertex / 2 - output.headerSize;
    const uint32_t pairs =
        (output.maxVertices * driver.rowsOfVertex + 1) / 2 + output.markBlocks + !emits.isCounted;
    output.entrySize = output.outputSize = (pairs + 1) / 2;
}

template <class Output>
void Delete(Output*& output, void* kernel)
{
    ReleaseCommonOutput(output->common);
    FreeOutputBlock(kernel);
    FreeBytes(std::exchange(output, nullptr));
}

} // namespace

ErrorCode FillGeometryOutput(CGeometryShader& shader, CGeometryCompileDriver& driver,
                             const SVertexCompileState& state, SCompilerOutputGeometryShader_FamC& output)
{
    constexpr uint32_t kEightObjects = 3; // the way in which a kernel is dispatched
    const SHardwareInfo& hardware = shader.compiler->hardware;
    ErrorCode status = CopyKernel(driver.code.Bytes(), output.code, output.codeBytes);
    if (Ok(status))
        status = FillCommonOutput(shader, driver.findings, output.common);
    const SBindingTableUse table = MeasureBindingTable(shader);
    output.samplerGroups =
        (shader.program->samplers->GetCount() + hardware.samplersPerGroup - 1) / hardware.samplersPerGroup;
    output.bindingTableEntries = table.entries;
    output.bindingTableGroups = table.groups;
    output.scratchBytes = driver.scratchBytes;
    output.lastThread = CountThreads(hardware, hardware.minGeometryThreads, hardware.maxGeometryThreads,
                                     driver.scratchBytes) -
                        1;
    output.dispatchCode = kEightObjects;
    output.isPresent = 1;
    DescribeInput(shader, driver, output);
    DescribeVertices(shader, driver, state, output);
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
