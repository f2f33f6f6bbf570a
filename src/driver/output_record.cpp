/*
 * Fills, copies and releases the part of the output record that all stages share, and allocates
 * the blocks it points to. FillCommonOutput takes facts from the shader's program and from the
 * findings of the compile, then adds the tables. Tables and kernels live in aligned blocks with
 * their allocation's address in front, while instruction maps and plain kernels are bare heap
 * memory, so each kind needs its own way of freeing. The fill functions expect a zeroed record,
 * since some fields are only added to or left alone when there is nothing to store.
 */
#include "driver/output_record.h"

#include "device/compiler.h"
#include "driver/constant_gathers.h"
#include "il/declarations_functions.h"
#include "shader/function_offsets.h"
#include "shader/shader.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <type_traits>

namespace OXA {
namespace {

constexpr uint32_t kBytesPerRegister = 16;

// An empty table succeeds and leaves the pointer untouched, so null is no error by itself.
template <class Entry>
ErrorCode CopyTable(const Array<Entry>& entries, size_t alignment, Entry*& table)
{
    static_assert(std::has_unique_object_representations_v<Entry>, "gaps would be different each time");
    if (entries.Empty())
        return ErrorCode::Success;
    table = static_cast<Entry*>(CopyToOutputBlock(entries.Data(), entries.Size() * sizeof(Entry), alignment));
    return SuccessIf(table, ErrorCode::OutOfMemory);
}

ErrorCode FillImmediateConstants(const Array<uint32_t>& constants, SCompilerOutputCommon& output)
{
    const uint32_t bytes = constants.Size() * sizeof(uint32_t);
    // The size is that of the padded block: 5 constants are 20 bytes and are reported as 32.
    // CopyToOutputBlock rounds its allocation the same way, so the reported bytes all exist and
    // the last 12 are zero.
    output.immediateConstantBytes = (bytes + kBytesPerRegister - 1) & ~(kBytesPerRegister - 1);
    if (bytes == 0)
        return ErrorCode::Success;
    output.immediateConstants = CopyToOutputBlock(constants.Data(), bytes, kBytesPerRegister);
    return SuccessIf(output.immediateConstants, ErrorCode::OutOfMemory);
}

// Turns the masks around: from a register mask for each channel to a channel mask for one
// register. With bit 2 set in channels[0] and channels[3], register 2 gives 0b1001.
uint32_t ChannelsOf(const uint32_t (&channels)[kChannelCount], uint32_t reg)
{
    uint32_t mask = 0;
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        mask |= (channels[channel] >> reg & 1) << channel;
    return mask;
}

void FillInputChannels(const CShaderInputDecl& inputs, const SCompileFindings& findings,
                       SCompilerOutputCommon& output)
{
    constexpr auto kAll = static_cast<uint32_t>(SHADER_MASK::XYZW);
    // Counts declared registers only, as the entries are packed: registers 0 and 3 fill entries 0
    // and 1, and declaredInputs becomes 0b1001.
    uint32_t place = 0;
    for (uint32_t reg = 0; reg < SCompilerOutputCommon::kInputs; ++reg) {
        if (!inputs.IsDeclared(reg))
            continue;
        // Without pruning, all channels are reported, read or not. The second mask is never
        // widened like this.
        const bool isWhole = !findings.prunesInputChannels || ArrivesWhole(inputs, reg);
        output.inputChannels[place] = isWhole ? kAll : ChannelsOf(findings.inputChannels, reg);
        output.secondInputChannels[place] = ChannelsOf(findings.secondInputChannels, reg);
        output.declaredInputs |= 1u << reg;
        ++place;
    }
}

} // namespace

// A single entry with this usage is enough to keep the whole register from being pruned.
bool ArrivesWhole(const CShaderInputDecl& inputs, uint32_t reg)
{
    constexpr auto kWhole = static_cast<uint8_t>(SHADER_USAGE::Whole17);
    const auto& usage = inputs.GetShaderInputDecl(reg).usage;
    return std::ranges::find(usage, kWhole) != std::end(usage);
}

ErrorCode FillCommonOutput(CShader& shader, const SCompileFindings& findings, SCompilerOutputCommon& output)
{
    const SShaderILState& program = *shader.program;
    const SProgramUse& use = program.use;
    const SHardwareFlags& hardware = shader.compiler->flags;

    output.interfaceSlotBytes = kBytesPerRegister * program.GetInterfaceSlotCount();
    output.constantBufferMask = program.constantBufferMask;
    output.uavSubstituteCount = shader.uavSubstitutes.Size();
    // A UAV that the compile found to be layered loses its plain bit, whatever the program's use
    // says.
    output.plainUAVs = use.plainUAVs & ~findings.layeredUAVs;
    output.hasUAVs = program.uavs->GetCount() != 0 || findings.isProfiled;
    output.hasIndexedHighSamplers = program.HasIndexedHighSamplers();
    output.sendsToDataPort = findings.sendsToDataPort;
    output.emitsFence = findings.emitsFence;
    output.reportedMinimum = findings.reportedMinimum;
    for (uint32_t word = 0; word < std::size(output.gatheredResources); ++word) {
        // One use of the other kind takes a resource out: gathered 0b0110 with notGathered 0b0100
        // leaves 0b0010. Without the workaround the words stay as they were.
        if (hardware.Has(Workaround::ReportsSampledResources))
            output.gatheredResources[word] = use.gatheredFromGreen.words[word] & ~use.notGathered.words[word];
        if (hardware.Has(Workaround::ReportsResourceUse))
            output.comparedResources[word] = use.compared.words[word];
    }
    FillInputChannels(*program.inputs, findings, output);

    const bool hasLongBuffer = shader.compiler->client == COMPILER_CLIENT_TYPE::Direct3D9;
    ErrorCode status = GatherConstants(program.pushedConstants, hasLongBuffer, output);
    if (program.functionTables->GetCount() != 0) {
        // The kernel's calls lead nowhere until the driver has filled their buffer with these.
        output.functionOffsets = CVFuncOffsets::Create(program).Detach();
        Merge(status, SuccessIf(output.functionOffsets, ErrorCode::OutOfMemory));
    }
    // The tables are tried even if an earlier step failed; Merge collects the results, and
    // whatever was allocated stays in the record for ReleaseCommonOutput.
    Merge(status, CopyTable(shader.uavSubstitutes, kTableAlignment, output.uavSubstitutes));
    Merge(status, FillImmediateConstants(program.immediateConstants, output));
    return status;
}

void ReleaseCommonOutput(SCompilerOutputCommon& output)
{
    // The record holds a reference of its own, left there by Detach; adopting it lets the
    // temporary drop it. Each pointer is cleared as it is taken, so a second call finds nothing to
    // free twice.
    RefPtr<CVFuncOffsets>::Adopt(std::exchange(output.functionOffsets, nullptr));
    FreeOutputBlock(std::exchange(output.immediateConstants, nullptr));
    FreeOutputBlock(std::exchange(output.gathers, nullptr));
    FreeOutputBlock(std::exchange(output.uavSubstitutes, nullptr));
    // Maps have no address in front of them, so FreeOutputBlock would read foreign memory here.
    for (uint32_t*& map : output.instructionMaps)
        FreeBytes(std::exchange(map, nullptr));
}

ErrorCode CopyCommonBlocks(SCompilerOutputCommon& output)
{
    ErrorCode status = ErrorCode::Success;
    const auto copy = [&]<class Block>(Block*& block, size_t bytes, size_t alignment) {
        // The pointer is cleared before anything can fail. After a failure the remaining blocks
        // are only cleared, not copied, so releasing the record can't free blocks of the one it
        // came from.
        const void* const from = std::exchange(block, nullptr);
        if (!from || !Ok(status))
            return;
        block = static_cast<Block*>(CopyToOutputBlock(from, bytes, alignment));
        status = SuccessIf(block, ErrorCode::OutOfMemory);
    };
    // Shared rather than copied: the constructor takes a further reference, and Detach leaves it
    // with this record.
    output.functionOffsets = RefPtr<CVFuncOffsets>(output.functionOffsets).Detach();
    copy(output.immediateConstants, output.immediateConstantBytes, kBytesPerRegister);
    copy(output.gathers, output.gatherCount * sizeof *output.gathers, kTableAlignment);
    copy(output.uavSubstitutes, output.uavSubstituteCount * sizeof *output.uavSubstitutes, kTableAlignment);
    for (uint32_t i = 0; i < std::size(output.instructionMaps); ++i) {
        const uint32_t* const from = std::exchange(output.instructionMaps[i], nullptr);
        if (!from || !Ok(status))
            continue;
        output.instructionMaps[i] = static_cast<uint32_t*>(AllocateBytes(output.instructionMapBytes[i]));
        status = SuccessIf(output.instructionMaps[i], ErrorCode::OutOfMemory);
        if (Ok(status))
            std::memcpy(output.instructionMaps[i], from, output.instructionMapBytes[i]);
    }
    return status;
}

void* AllocateOutputBlock(size_t bytes, size_t alignment)
{
    // Room for the address and for the largest shift that aligning can cause. The alignment has to
    // be a power of two.
    void* const allocation = AllocateZeroedBytes(bytes + sizeof(void*) + alignment);
    if (!allocation)
        return nullptr;
    const auto afterAddress = reinterpret_cast<uintptr_t>(allocation) + sizeof(void*);
    // Moves up by 1 to `alignment` bytes, which keeps the word in front free for the address. With
    // 8-byte pointers and alignment 16, an allocation at 0x1000 gives block 0x1010 and the address
    // at 0x1008.
    auto* const block = reinterpret_cast<void**>((afterAddress + alignment) & ~(alignment - 1));
    block[-1] = allocation;
    return block;
}

void* CopyToOutputBlock(const void* data, size_t bytes, size_t alignment)
{
    // The size is rounded up but only `bytes` are copied, so the tail keeps the zeros of the
    // allocation.
    void* const block = AllocateOutputBlock((bytes + alignment - 1) & ~(alignment - 1), alignment);
    if (block)
        std::memcpy(block, data, bytes);
    return block;
}

// Takes only blocks from AllocateOutputBlock, as it trusts the word in front. Null does nothing.
void FreeOutputBlock(void* block)
{
    if (block)
        FreeBytes(static_cast<void**>(block)[-1]);
}

ErrorCode FillKernelUp(CChunkBuffer& code, const SHardwareInfo& hardware)
{
    // With an alignment of 64, 200 bytes leave an excess of 8 and get 56 more, 256 in all. A size
    // that already fits gets nothing.
    const uint32_t excess = code.Size() % hardware.kernelAlignment;
    return SuccessIf(excess == 0 || code.Allocate(hardware.kernelAlignment - excess), ErrorCode::OutOfMemory);
}

ErrorCode CopyKernel(CChunkBuffer& code, void*& kernel, uint32_t& bytes)
{
    const void* const flat = code.Flatten();
    kernel = flat ? CopyToOutputBlock(flat, code.Size(), kKernelAlignment) : nullptr;
    // A failure leaves null with size 0, never a size without a kernel.
    bytes = kernel ? code.Size() : 0;
    return SuccessIf(kernel, ErrorCode::OutOfMemory);
}

// The block has no address in front, so FreeOutputBlock must not get it. On failure `kernel` is
// null but `bytes` keeps its old value.
ErrorCode CopyPlainKernel(CChunkBuffer& code, void*& kernel, uint32_t& bytes)
{
    const void* const flat = code.Flatten();
    kernel = flat ? AllocateBytes(code.Size()) : nullptr;
    if (!kernel)
        return ErrorCode::OutOfMemory;
    std::memcpy(kernel, flat, code.Size());
    bytes = code.Size();
    return ErrorCode::Success;
}

uint32_t CountThreads(const SHardwareInfo& hardware, uint32_t least, uint32_t most, uint64_t scratchBytes,
                      uint32_t sharers)
{
    // Also keeps the division below from dividing by zero; `sharers` must not be zero either.
    if (scratchBytes == 0)
        return most;
    const auto room = static_cast<uint32_t>(hardware.scratchBudget / scratchBytes / sharers);
    // `least` wins even over the room. With a budget of 1048576, 2 sharers and limits 4 and 48,
    // 8192 bytes give room for 64 and so 48 threads; 65536 bytes give 8.
    return std::max(std::min(most, room), least);
}

} // namespace OXA
