/*
 * Turns a finished CPixelCompileDriver and its shader into the record that the client reads, and
 * also copies and frees such records. The FillPixelOutput overloads all end up in Fill, which
 * gathers facts on dispatch, inputs, outputs and bindings, then copies the kernels and last fills
 * the common part. The overloads add the fields of their own record afterwards. Several fields are
 * counted up or have bits set in place, so a record has to arrive zeroed. It owns its kernels and
 * common blocks: CopyPixelOutput duplicates them and DeletePixelOutput releases them.
 */
#include "driver/pixel_output.h"

#include "device/compiler.h"
#include "device/products.h"
#include "driver/pixel_driver.h"
#include "shader/pixel_shader.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

using Record = SCompilerOutputPixelShader_FamA;

// Slot i of the record has the same width as kernels[i] of the driver, so a kernel that wasn't
// built leaves a gap and the others don't move up. The first failure ends the loop.
ErrorCode CopyKernels(CPixelCompileDriver& driver, const SHardwareInfo& hardware, Record& output)
{
    ErrorCode status = ErrorCode::Success;
    // Starts at 1 so that the &= below can only clear it: a single kernel with more than one block
    // does so for the whole record.
    output.isSingleBlock = 1;
    for (uint32_t i = 0; i < CPixelCompileDriver::kKernels && Ok(status); ++i) {
        SPixelKernel& kernel = driver.kernels[i];
        if (!kernel.isBuilt)
            continue;
        output.code.isPresent[i] = 1;
        output.payloadRegisters[i] = kernel.payloadRegisters;
        output.isSingleBlock &= kernel.figures.isSingleBlock;
        // Works on the driver's own bytes, so it has to run before the copy for the record to get
        // its result.
        status = FillKernelUp(kernel.code.Bytes(), hardware);
        if (Ok(status))
            status = CopyKernel(kernel.code.Bytes(), output.code.kernels[i], output.code.kernelBytes[i]);
    }
    return status;
}

// As many as have room for their scratch memory.
uint32_t LastThread(const CShaderCompiler& compiler, uint32_t scratchBytes)
{
    const SHardwareInfo& hardware = compiler.hardware;
    // Hardware information with zero groups still counts as one sharer.
    const uint32_t sharers = SharesPixelScratch(compiler.platform) ? std::max(hardware.groups, 1u) : 1;
    const uint32_t threads =
        CountThreads(hardware, hardware.minPixelThreads, hardware.maxPixelThreads, scratchBytes, sharers);
    // This is the number of the last thread and not a count: 64 threads give 63, or 62 where the
    // platform keeps one back.
    return threads - 1 - KeepsPixelThreadBack(compiler.platform);
}

void DescribePlanes(const SVideoTextures& video, Record& output)
{
    // A texture with one plane names its own register for both further planes, so register 3 gets
    // {3, 3}.
    for (uint32_t i = 0; i < SVideoTextures::kRegisters; ++i) {
        const SVideoTextures::Texture& texture = video.textures[i];
        const bool hasOne = texture.planes == SVideoTextures::Planes::One;
        output.planeRegisters[i] = {hasOne ? i : texture.further[0], hasOne ? i : texture.further[1]};
    }
}

void DescribeDispatch(const CPixelShader& shader, const CPixelCompileDriver& driver, Record& output)
{
    const SHardwareInfo& hardware = shader.compiler->hardware;
    const SPixelPayload& payload = driver.payload;
    // The enumerator's value is the index: 0, 1 and 2 become 0, 2 and 3. A further PixelPlace
    // needs an entry here, or the lookups below read past the end.
    constexpr uint32_t kCodes[] = {0, 2, 3}; // of PixelPlace
    // Rounds up: 5 samplers in groups of 4 give (5 + 3) / 4 = 2, and no samplers give 0.
    output.samplerGroups =
        (shader.program->samplers->GetCount() + hardware.samplersPerGroup - 1) / hardware.samplersPerGroup;
    output.scratchBytes = driver.scratchBytes;
    output.lastThread = LastThread(*shader.compiler, driver.scratchBytes);
    output.positionOffset = kCodes[static_cast<uint32_t>(payload.positionOffset)];
    output.positionInterpolation = kCodes[static_cast<uint32_t>(payload.positionInterpolation)];
    output.bringsW = payload.hasW;
    output.bringsDepth = payload.hasDepth;
    output.bringsCoverage = payload.hasCoverage;
    output.bringsSampleInfo = payload.HasSingle(PayloadKind::SampleInfo);
    output.mixesCentroidAndSample = payload.mixesCentroidAndSample;
    output.runsPerSample = payload.runsPerSample;
    std::ranges::copy(payload.barycentrics, output.barycentrics);
    output.isWorthWidening = driver.IsWorthWidening();
}

// A bit for each target that the kernels write.
uint32_t WrittenTargets(const CPixelShader& shader, const SPixelCompileState& state)
{
    // Copied targets count as written whether or not the program has an output for them:
    // copiedTargets of 4 and render target 0 give 5.
    uint32_t targets = state.copiedTargets;
    for (uint32_t i = 0; i < CPixelShader::kOutputs; ++i)
        targets |= uint32_t{shader.IsRenderTarget(i)} << i;
    return targets;
}

void DescribeBindings(const CPixelShader& shader, const SPixelCompileState& state, bool asksAboutTargets,
                      Record& output)
{
    // Whatever gets added below has to be in the table before its entries and groups are read at
    // the end.
    SBindingTableUse table = MeasureBindingTable(shader, WrittenTargets(shader, state));
    if (shader.properties->use.countsAccesses)
        table.AddCounters(shader);
    if (state.byteTest.isWanted) {
        const uint32_t constants =
            shader.bindings.Layout().firstConstantBuffer + CPixelShader::kByteTestBuffer;
        table.Add(constants, constants);
        table.Add(shader.TestedBytesBinding(), shader.TestedBytesBinding());
    }
    if (asksAboutTargets) {
        const uint32_t targets = shader.bindings.Layout().renderTargetBaseOpenGL;
        table.Add(targets, targets);
    }
    output.bindingTableEntries = table.entries;
    if (GenerationOf(shader.compiler->platform) >= Generation::FamB)
        output.bindingTableGroups = table.groups;
}

// X where there is none.
SHADER_CHANNEL FirstChannel(SHADER_MASK mask)
{
    for (const SHADER_CHANNEL channel : kChannels)
        if (Contains(mask, channel))
            return channel;
    return SHADER_CHANNEL::X;
}

// Overwrites all four flags on each call, also when it returns false, which is why the loop
// doesn't stop at the first match. A usage in the second channel alone gives {0, 1, 0, 0}.
bool HasUsage(const CShaderInputDecl& inputs, uint32_t reg, SHADER_USAGE usage, uint32_t (&channels)[4])
{
    bool found = false;
    for (uint32_t i = 0; i < kChannelCount; ++i) {
        channels[i] =
            Contains(inputs.GetMask(reg), kChannels[i]) && inputs.GetUsage(reg, kChannels[i]) == usage;
        found |= channels[i] != 0;
    }
    return found;
}

void DescribeInputs(const CPixelShader& shader, const SPixelPayload& payload, const SPixelCompileState& state,
                    Record& output)
{
    const CShaderInputDecl& inputs = *shader.program->inputs;
    // Registers that need no attribute take no number, so attributes are dense: if registers 0, 2
    // and 3 need one, they become attributes 0, 1 and 2. Until the increment at the end of a pass,
    // output.attributes is the number of the current one.
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg) {
        if (!NeedsAttribute(shader, reg))
            continue;
        uint32_t channels[kChannelCount];
        // Only the first register with a primitive ID is noted; once the flag is set, later ones
        // are not even looked at.
        if (!output.readsPrimitiveId && HasUsage(inputs, reg, SHADER_USAGE::PrimitiveID, channels)) {
            output.readsPrimitiveId = 1;
            output.primitiveIdAttribute = output.attributes;
            std::ranges::copy(channels, output.primitiveIdChannels);
        }
        // An attribute has a single bit, so the first channel in the register's mask speaks for
        // all of them.
        if (ResolveInterpolation(state, inputs, reg, FirstChannel(inputs.GetMask(reg))) ==
            SHADER_INTERPOLATION_MODE::Constant)
            output.constantAttributes |= 1u << output.attributes;
        ++output.attributes;
    }
    // Fog takes the number after those of the program's inputs: behind three of them it is
    // attribute 3, with bit 8.
    if (payload.hasFogAttribute) {
        if (FogInterpolation(state, inputs) == SHADER_INTERPOLATION_MODE::Constant)
            output.constantAttributes |= 1u << output.attributes;
        ++output.attributes;
    }
    output.hasAttributes = output.attributes != 0;
    const CCompilerInput* const pipeline = shader.bindings.input.Get();
    output.hasConstants = shader.program->constantRegisters->GetCount() != 0 || state.fog.isApplied ||
                          shader.program->promotedConstants.count != 0 ||
                          (pipeline && pipeline->ReadsPayloadConstants());
}

void DescribeOutputs(const CPixelShader& shader, const SPixelPayload& payload,
                     const SPixelCompileState& state, Record& output)
{
    const CShaderInOutDecl& outputs = *shader.program->outputs;
    // OpenGL gets the copied targets only, while the binding table and hasNoEffect go by
    // WrittenTargets for all clients.
    output.renderTargets = shader.compiler->client == COMPILER_CLIENT_TYPE::OpenGL
                               ? state.copiedTargets
                               : WrittenTargets(shader, state);
    for (uint32_t reg = 0; reg <= outputs.GetMaxNumber(); ++reg) {
        for (const SHADER_CHANNEL channel : kChannels) {
            // Undeclared registers in between count as None, which none of the tests below match.
            const SHADER_USAGE usage =
                outputs.IsDeclared(reg) ? outputs.GetUsage(reg, channel) : SHADER_USAGE::None;
            output.writesCoverage |= usage == SHADER_USAGE::CoverageMask && !state.ignoresCoverageOutput;
            // Depth that is bound to one direction has its own codes, 2 for greater and 3 for
            // less. If several channels declare one, the last decides.
            if (usage == SHADER_USAGE::DepthGreaterEqual || usage == SHADER_USAGE::DepthLessEqual)
                output.depthOutput = usage == SHADER_USAGE::DepthGreaterEqual ? 2 : 3;
        }
    }
    // Comes after the loop so that plain depth, code 1, never replaces a 2 or 3 found there.
    if (payload.writesDepth && output.depthOutput == 0)
        output.depthOutput = 1;
}

ErrorCode Fill(CPixelShader& shader, CPixelCompileDriver& driver, const SPixelCompileState& state,
               Record& output)
{
    const SPixelProperties& properties = *shader.properties;
    const SPixelUse& use = properties.use;
    DescribeDispatch(shader, driver, output);
    DescribeInputs(shader, driver.payload, state, output);
    DescribeOutputs(shader, driver.payload, state, output);
    DescribeBindings(shader, state, driver.findings.asksAboutTargets, output);
    output.needsDerivatives = use.needsDerivatives;
    // The state can bring in a discard, depending on the samplers in use, even if the program has
    // none of its own.
    output.discards = use.discards || state.Discards(shader.program->use.samplers);
    output.accessesMemory = use.accessesMemory;
    output.queriesSamplePositions = use.queriesSamplePositions;
    output.samplers = shader.program->use.samplers;
    output.hasNoEffect = WrittenTargets(shader, state) == 0 && shader.program->uavs->GetCount() == 0;
    // A 2 from the properties stands. Otherwise any UAV makes this 1, even if the properties say
    // 0; without UAVs their value passes through.
    output.earlyDepthStencil = properties.earlyDepthStencil == 2       ? 2
                               : shader.program->uavs->GetCount() != 0 ? 1
                                                                       : properties.earlyDepthStencil;
    DescribePlanes(state.video, output);
    // If this fails, the common part is left alone, and kernels copied before the failure stay in
    // the record.
    const ErrorCode status = CopyKernels(driver, shader.compiler->hardware, output);
    return Ok(status) ? FillCommonOutput(shader, driver.findings, output.common) : status;
}

// Fits each record type that has common and code.kernels. What the record points to goes first,
// since its pointers are lost with its bytes; the exchange leaves the caller with null.
template <class Output>
void Delete(Output*& output)
{
    if (!output)
        return;
    ReleaseCommonOutput(output->common);
    for (void* kernel : output->code.kernels)
        FreeOutputBlock(kernel);
    FreeBytes(std::exchange(output, nullptr));
}

} // namespace

ErrorCode FillPixelOutput(CPixelShader& shader, CPixelCompileDriver& driver, const SPixelCompileState& state,
                          SCompilerOutputPixelShader_FamA& output)
{
    ErrorCode status = Fill(shader, driver, state, output);
    // Only a measured driver hands over its source maps. Merge brings a failure of theirs into the
    // status of Fill.
    if (driver.isMeasured)
        Merge(status,
              driver.sourceMap.CopyMaps(output.common.instructionMaps, output.common.instructionMapBytes));
    output.common.usageMask = driver.usedCounters;
    return status;
}

// Calls Fill directly and not the FamA overload, so it sets neither instruction maps nor usageMask
// itself.
ErrorCode FillPixelOutput(CPixelShader& shader, CPixelCompileDriver& driver, const SPixelCompileState& state,
                          SCompilerOutputPixelShader_FamC& output)
{
    const ErrorCode status = Fill(shader, driver, state, output);
    const CShaderInputDecl& inputs = *shader.program->inputs;
    uint32_t channels[kChannelCount];
    // HasUsage insists on an array for the channels, but only its result counts here.
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg)
        output.readsFrontFacing |=
            inputs.IsDeclared(reg) && HasUsage(inputs, reg, SHADER_USAGE::FrontFacing, channels);
    output.hasNoColors = WrittenTargets(shader, state) == 0;
    return status;
}

ErrorCode FillPixelOutput(CPixelShader& shader, CPixelCompileDriver& driver, const SPixelCompileState& state,
                          SCompilerOutputPixelShader_FamD& output)
{
    // The reference to the base picks the FamC overload; passing output itself would call this
    // same function again without end.
    SCompilerOutputPixelShader_FamC& shared = output;
    const ErrorCode status = FillPixelOutput(shader, driver, state, shared);
    // These are the channels that NoteOutputChannels gathered in the driver.
    std::ranges::copy(driver.outputChannels, output.outputChannels);
    output.coverageMode = driver.payload.hasCoverage;
    output.evaluatesInputs = shader.properties->use.evaluatesInputs;
    output.writesStencil = shader.properties->writesStencil;
    return status;
}

// Starts as a flat copy whose pointers still lead to the blocks of the source, and then gives it
// blocks of its own.
template <class Output>
Output* CopyPixelOutput(const Output& output)
{
    auto* copy = static_cast<Output*>(AllocateBytes(sizeof output));
    if (!copy)
        return nullptr;
    *copy = output;
    ErrorCode status = CopyCommonBlocks(copy->common);
    for (uint32_t i = 0; i < std::size(copy->code.kernels); ++i) {
        // Each slot is cleared first, and the loop goes on after a failure, so that no kernel of
        // the source is left in the copy. Otherwise the cleanup below would free kernels that the
        // source still owns.
        const void* const kernel = std::exchange(copy->code.kernels[i], nullptr);
        if (!kernel || !Ok(status))
            continue;
        copy->code.kernels[i] = CopyToOutputBlock(kernel, copy->code.kernelBytes[i], kKernelAlignment);
        status = SuccessIf(copy->code.kernels[i], ErrorCode::OutOfMemory);
    }
    // This also sets copy to null, which is what the caller then gets.
    if (!Ok(status))
        DeletePixelOutput(copy);
    return copy;
}
template SCompilerOutputPixelShader_FamA* CopyPixelOutput(const SCompilerOutputPixelShader_FamA&);
template SCompilerOutputPixelShader_FamC* CopyPixelOutput(const SCompilerOutputPixelShader_FamC&);
template SCompilerOutputPixelShader_FamD* CopyPixelOutput(const SCompilerOutputPixelShader_FamD&);

void DeletePixelOutput(SCompilerOutputPixelShader_FamA*& output) { Delete(output); }
void DeletePixelOutput(SCompilerOutputPixelShader_FamC*& output) { Delete(output); }
void DeletePixelOutput(SCompilerOutputPixelShader_FamD*& output) { Delete(output); }

} // namespace OXA
