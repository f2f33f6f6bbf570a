// Fills the part that the output records of all stages share.
#pragma once

#include "error_code.h"
#include "output_common.h"

#include <algorithm>

namespace OXA {

class CChunkBuffer;
class CShader;
class CShaderInputDecl;
struct SHardwareInfo;

// What the compile driver found out for it.
struct SCompileFindings
{
    static constexpr uint32_t kInputs = SCompilerOutputCommon::kInputs;

    // By channel, a bit for each input register.
    uint32_t inputChannels[4] = {};
    uint32_t secondInputChannels[4] = {};
    bool prunesInputChannels = false; // CompileOption::PruneInputChannels
    uint32_t layeredUAVs = 0;         // of the last generation: see STranslationCounters
    bool sendsToDataPort = false;
    bool emitsFence = false;
    bool asksAboutTargets = false;  // see CNativeCodeEmitter
    bool isProfiled = false;        // in a mode that may measure nothing
    uint32_t reportedMinimum = 255; // of Direct3D 12: the last entry of the binding table that is accessed

    // Inputs that have no bit count as read.
    bool ReadsInput(uint32_t reg) const
    {
        const auto& [x, y, z, w] = inputChannels;
        return reg >= kInputs || ((x | y | z | w) >> reg & 1) != 0;
    }
    // Kernels behind one record must: it has one place for each input.
    bool ReadsInputsOf(const SCompileFindings& other) const
    {
        return std::ranges::equal(inputChannels, other.inputChannels);
    }
    // The masks have a bit for each channel.
    void MarkInput(uint32_t reg, uint32_t channels, uint32_t second)
    {
        for (uint32_t channel = 0; channel < 4 && reg < kInputs; ++channel) {
            inputChannels[channel] |= (channels >> channel & 1) << reg;
            secondInputChannels[channel] |= (second >> channel & 1) << reg;
        }
    }
};

// Whether an input reaches the kernel with all channels, whatever it reads.
bool ArrivesWhole(const CShaderInputDecl& inputs, uint32_t reg);

ErrorCode FillCommonOutput(CShader& shader, const SCompileFindings& findings, SCompilerOutputCommon& output);
// Frees what the common part points to.
void ReleaseCommonOutput(SCompilerOutputCommon& output);
// Gives a record that has the same bytes blocks of its own. What fails leaves nothing in it that is
// another's.
ErrorCode CopyCommonBlocks(SCompilerOutputCommon& output);

// --- Blocks that a record points to. Drivers free them by the address that stands in front of the block.
constexpr size_t kKernelAlignment = 16;
constexpr size_t kTableAlignment = 8;

// Zero-filled; null without memory.
void* AllocateOutputBlock(size_t bytes, size_t alignment);
void* CopyToOutputBlock(const void* data, size_t bytes, size_t alignment);
void FreeOutputBlock(void* block);

// Clients put kernels one behind the other by their sizes: zeros fill the last one up to where the hardware
// can begin the next.
ErrorCode FillKernelUp(CChunkBuffer& code, const SHardwareInfo& hardware);
ErrorCode CopyKernel(CChunkBuffer& code, void*& kernel, uint32_t& bytes);
// In a block of the heap, as OpenCL's runtime frees it.
ErrorCode CopyPlainKernel(CChunkBuffer& code, void*& kernel, uint32_t& bytes);
// Threads that may run at a time: as many as have room for their scratch memory.
uint32_t CountThreads(const SHardwareInfo& hardware, uint32_t least, uint32_t most, uint64_t scratchBytes,
                      uint32_t sharers = 1);

} // namespace OXA
