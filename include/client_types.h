// What every client driver hands over when it creates a compiler: which GPU it drives, how its
// binding tables are laid out, and the levels it chooses per compile.
#pragma once

#include "export.h"

#include <cstddef>
#include <cstdint>

namespace OXA {

// A truth value in a record that a driver fills: any byte but 0 is true.
class ClientBool
{
public:
    constexpr ClientBool(bool value = false) : byte_(value) {}
    constexpr operator bool() const { return byte_ != 0; }

private:
    uint8_t byte_;
};

enum class RenderCoreFamily : uint32_t
{
    FamA = 9,
    FamB = 10,
    FamC = 11,
    FamD = 12,
    Next = 0x7ffffffe, // known by name only: compilers can be created for it, kernels cannot
};

// Compilers of FamA and FamB take products 13 to 15, those of FamC and FamD the later ones.
enum class ProductFamily : uint32_t
{
    Product13 = 13,
    KRT = 14,
    Product15 = 15,
    NEB = 16,
    TUL = 17,
    OSK = 18,
    Product19 = 19,
    Product20 = 20, // some instruction forms depend on it, but no compiler can be created for it
    LIM = 21,
    Next = 0x7ffffffe,
};

// The platform descriptor. Clients may pass any value, so readers must expect codes without a name.
struct PLATFORM_STR
{
    ProductFamily product;
    uint32_t carried[2];
    RenderCoreFamily renderCore;
    uint32_t platformValue; // two of its bits switch on workarounds of single products
    uint16_t revision;
    uint16_t secondRevision;
    uint32_t carriedLast;
};
static_assert(sizeof(PLATFORM_STR) == 28);
static_assert(offsetof(PLATFORM_STR, renderCore) == 12);
static_assert(offsetof(PLATFORM_STR, revision) == 20);

enum class COMPILER_CLIENT_TYPE : uint32_t
{
    Direct3D9 = 0,
    Direct3D10 = 1, // and 11
    Direct3D12 = 2,
    OpenGL = 3,
    OpenCL = 4,
};

enum class SHADER_TYPE : uint32_t
{
    Vertex = 0,
    Geometry = 1,
    Pixel = 2,
    Hull = 3,
    Domain = 4,
    Compute = 5,
};
constexpr uint32_t kShaderTypeCount = 6;

enum class OPTIMIZER_LEVEL : uint32_t
{
    None = 0, // pixel shaders then get their SIMD8 kernel only
    Default = 1,
    // Not always the best: compute shaders for FamA and FamB merge neighbouring accesses to memory at Default
    // only. 25 stores in a row take 25 messages here, and 7 there.
    Full = 2,
};

// Which kernels a pixel compile tries.
enum class SIMD_LEVEL : uint32_t
{
    All = 0,
    Simd8Only = 1,
    NoSimd8 = 2, // may succeed without any kernel, where no wider one fits: see isPresent in the record
};

// A bit set: the two parts that a system routine may consist of.
enum class SYSTEM_THREAD_MODE_ENUM : uint32_t
{
    SaveAndRestore = 1, // generated: saves the thread's registers around the exception
    PrebuiltKernel = 2, // the platform's kernel from the library's resources
};

// What the client's adapter reports. The client's record may be longer; nothing behind the last
// field here is read, and nothing at all after the compiler has been created.
struct _SOxaAdapterInfo
{
    // Bit 0: the first variant of products 13 and 14. Bit 1: memory with tiles folds bit 9 of an address into
    // bit 6. Bit 3: compute threads are told scratch memory that overlaps. Bits 5 to 9 and 14 to 17: how much
    // of the full chip is there. Bits 19 and 20: faults that only some chips of a product have.
    uint32_t features;
    // Counts that replace the product's own on NEB, TUL and FamD, where both executionUnits and threads are
    // given.
    uint32_t executionUnits;
    uint32_t threads;
    uint32_t useGroups; // FamD takes the group count only when this is set
    uint32_t groups;
    uint32_t carried[8];
    // Bit 0 asks for comparedResources, from FamC on. Bit 1: in Direct3D 10 to 12 only programs that allow it
    // are refactored; without the bit, all are.
    uint32_t workaroundOverrides;
};
static_assert(offsetof(_SOxaAdapterInfo, workaroundOverrides) == 52);

// Where one stage's resources lie in its binding table: register n has the entry first + n of its range. The
// entries from 250 on are the system's: ranges may go on there, but programs that use such a register don't
// compile.
struct SStageBindingLayout
{
    uint32_t systemRoutine; // memory for system routines: the same entry in all stages, or none can be made
    uint32_t firstConstantBuffer;
    uint32_t lastConstantBuffer; // ends no range: programs may go on behind it, even into another one
    uint32_t carried3;
    uint32_t firstSecondaryConstantBuffer;
    uint32_t lastSecondaryConstantBuffer;
    uint32_t firstUAV;
    uint32_t lastUAV; // FamA to FamC: images may take a second register, see SUAVSubstitute
    // FamA: the views' hidden counters, each the first dword of a buffer. From FamB on surfaces have them.
    uint32_t firstSecondaryUAV;
    uint32_t lastSecondaryUAV;
    uint32_t baseA; // two of the driver's own surfaces: records of measured threads, and how many there are
    uint32_t baseB;
    uint32_t threadGroupMemory; // 254, the number by which the hardware knows it
    uint32_t firstRenderTarget; // colour n goes to the entry first + n: in OpenGL, too
    uint32_t lastRenderTarget;
    uint32_t firstResource;
    uint32_t lastResource;
    uint32_t defaultIndex;           // the null surface
    uint32_t renderTargetBaseOpenGL; // only for questions about the target's samples: the first one's entry
    uint32_t registerKind21Memory;   // PrivateMemory of all work items: see privateMemoryBytes
    uint32_t carried20;
    uint32_t openCLSurface; // must be within the hardware's binding table, though no kernel uses it
    uint32_t constantBufferCount;
    uint32_t immediateConstantSlot; // both slots count from firstConstantBuffer
    uint32_t interfaceCallSlot;     // OpenGL's kernels look in 15, whatever stands here
    uint32_t resourceCount;
    uint32_t carried26;
};
static_assert(sizeof(SStageBindingLayout) == 108);
static_assert(offsetof(SStageBindingLayout, interfaceCallSlot) == 24 * sizeof(uint32_t));

struct SBindingTableLayout
{
    SStageBindingLayout stages[kShaderTypeCount]; // by SHADER_TYPE

    const SStageBindingLayout& operator[](SHADER_TYPE stage) const
    {
        return stages[static_cast<uint32_t>(stage)];
    }
};
static_assert(sizeof(SBindingTableLayout) == 648);

// The client's debug state: accepted and handed on, never read.
struct SCompilerDebugState;

// Drivers may offer callbacks; the library has no use for them.
struct SClientCallbacks;
OXA_EXPORT void SetClientCallbacks(const SClientCallbacks* callbacks);

} // namespace OXA
