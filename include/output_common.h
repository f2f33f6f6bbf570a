// What every record that a compile hands to the driver begins with.
#pragma once

#include <cstddef>
#include <cstdint>

namespace OXA {

class CVFuncOffsets;

// For a UAV whose format the hardware can't read: the driver binds it once more, in another format.
struct SUAVSubstitute
{
    uint8_t isValid; // otherwise the UAV can be read as it is, or the program only writes it
    uint8_t isWide;  // 128 bits, which the kernel accesses in parts
    uint8_t reserved2[2];
    uint32_t format;
    // The UAV register that it takes: behind those of the program, or a free one among them. Behind lastUAV
    // it keeps out of the textures and buffers that the program declares. Without room, the compile fails.
    uint32_t binding;
};
static_assert(sizeof(SUAVSubstitute) == 12);

// Drivers read the fields where they are, and release the record with the operation of its stage. A stage
// puts its own fields behind this part. Blocks are aligned on 8 or 16 bytes. Where the GPU finds them,
// kernels begin at multiples of 64 bytes; only those of pixel and compute shaders also end there.
struct SCompilerOutputCommon
{
    static constexpr uint32_t kInputs = 32;

    // Of the program; their size is a multiple of 16. The driver binds them as constant buffer
    // immediateConstantSlot, or in Direct3D 12 as SPipelineLayoutDesc tells.
    void* immediateConstants;
    uint32_t immediateConstantBytes;
    uint32_t interfaceSlotBytes;    // of the buffer that updateCallBuffer fills
    CVFuncOffsets* functionOffsets; // null unless calls choose their function at run time
    uint64_t reserved18;
    // Constants of buffers that the driver puts into the payload, behind the constant registers of the
    // program. An entry names a buffer (bits 0 to 3), the channels (4 to 7) and the row of 16 bytes (8 to
    // 15). The channels follow each other without gaps; an entry without any only makes their number even.
    // Buffers of Direct3D 9 go on in the next number after 256 rows.
    uint16_t* gathers;
    uint32_t gatherCount; // even
    uint16_t gatheredBuffers;
    uint32_t gatheredRegisters; // of 32 bytes
    // A bit for each that the program declares: bind them, gathered or not. Immediate constants have one,
    // even where the library made them, and so have calls of methods.
    uint32_t constantBufferMask;
    uint32_t uavSubstituteCount;
    SUAVSubstitute* uavSubstitutes; // by UAV register
    uint32_t reserved48[4];
    // Of measured kernels: the program's instruction behind each native one. From FamC on of compute shaders.
    // Geometry shaders of FamA and FamB have that of mainKernel first.
    uint32_t* instructionMaps[3];
    uint32_t instructionMapBytes[3];
    uint8_t sendsToDataPort;
    // A bit for each resource; only for hardware with the workaround that needs it.
    uint32_t gatheredResources[4];
    uint32_t comparedResources[4];
    uint32_t hasUAVs;      // or is to be measured, in whatever mode
    uint8_t fetchesInputs; // 1 for vertex shaders of FamD; it doesn't change where their inputs arrive
    // For each bit of declaredInputs, from the lowest on: the channels that the kernel gets, and, of pixel
    // shaders and scalar vertex shaders, those among them that the program reads. The hardware brings scalar
    // vertex shaders just inputChannels, side by side without gaps; where inputReadLength is 0 they fetch
    // whole rows themselves.
    uint32_t inputChannels[kInputs];
    uint32_t secondInputChannels[kInputs];
    // Inputs that arrive, a bit for each register. In Direct3D 10 to 12 these are all up to the highest; in
    // OpenGL vertex and pixel shaders may lose those that they don't read.
    uint32_t declaredInputs;
    uint32_t plainUAVs; // a bit for each multisampled one whose samples need no layers of their own
    // The state of sampler n then has place 2n, and otherwise place n.
    uint8_t hasIndexedHighSamplers;
    uint64_t usageMask; // FamA and FamB
    uint32_t reserved1C0;
    // Of Direct3D 12: the last entry of the binding table that the kernel names. 255 where that isn't known,
    // as of vertex shaders from FamC on, and of other clients.
    uint32_t reportedMinimum;
    // On FamB, but for compute shaders: the program waits with ILScope::Fence for its accesses to UAVs.
    uint8_t emitsFence;
};
static_assert(sizeof(SCompilerOutputCommon) == 0x1D0);
static_assert(offsetof(SCompilerOutputCommon, interfaceSlotBytes) == 0x0C);
static_assert(offsetof(SCompilerOutputCommon, functionOffsets) == 0x10);
static_assert(offsetof(SCompilerOutputCommon, gathers) == 0x20);
static_assert(offsetof(SCompilerOutputCommon, gatheredBuffers) == 0x2C);
static_assert(offsetof(SCompilerOutputCommon, gatheredRegisters) == 0x30);
static_assert(offsetof(SCompilerOutputCommon, uavSubstituteCount) == 0x38);
static_assert(offsetof(SCompilerOutputCommon, uavSubstitutes) == 0x40);
static_assert(offsetof(SCompilerOutputCommon, instructionMaps) == 0x58);
static_assert(offsetof(SCompilerOutputCommon, instructionMapBytes) == 0x70);
static_assert(offsetof(SCompilerOutputCommon, sendsToDataPort) == 0x7C);
static_assert(offsetof(SCompilerOutputCommon, gatheredResources) == 0x80);
static_assert(offsetof(SCompilerOutputCommon, hasUAVs) == 0xA0);
static_assert(offsetof(SCompilerOutputCommon, fetchesInputs) == 0xA4);
static_assert(offsetof(SCompilerOutputCommon, inputChannels) == 0xA8);
static_assert(offsetof(SCompilerOutputCommon, secondInputChannels) == 0x128);
static_assert(offsetof(SCompilerOutputCommon, declaredInputs) == 0x1A8);
static_assert(offsetof(SCompilerOutputCommon, plainUAVs) == 0x1AC);
static_assert(offsetof(SCompilerOutputCommon, hasIndexedHighSamplers) == 0x1B0);
static_assert(offsetof(SCompilerOutputCommon, usageMask) == 0x1B8);
static_assert(offsetof(SCompilerOutputCommon, reportedMinimum) == 0x1C4);
static_assert(offsetof(SCompilerOutputCommon, emitsFence) == 0x1C8);

} // namespace OXA
