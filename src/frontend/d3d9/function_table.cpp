// The table of functions that drivers of Direct3D 9 get.
#include "device/compiler.h"
#include "driver/system_routine.h"
#include "frontend/d3d9/compiles.h"
#include "frontend/d3d9/shader_object.h"
#include "support/status.h"

#include <cstring>
#include <utility>

namespace OXA {
namespace {

// --- Compilers

int CreateCompiler(const PLATFORM_STR* platform, const SBindingTableLayout* layout,
                   const _SOxaAdapterInfo* adapter, uint32_t clientMode, SD3D9CompilerHandle** handle)
{
    // Without a place for the handle there is nothing to report through. With one, it is cleared
    // first, so that every later failure leaves null there.
    if (!handle)
        return 0;
    *handle = nullptr;
    if (!platform || !layout || !adapter)
        return 0;
    auto* const created = new SD3D9CompilerHandle;
    if (!created)
        return 0;
    // The handle reaches the client only with a working compiler in it. Otherwise the wrapper is
    // deleted again, and the client keeps the null from above.
    created->compiler = CShaderCompiler::Create(COMPILER_CLIENT_TYPE::Direct3D9, *platform, *adapter, layout);
    created->clientMode = clientMode;
    if (created->compiler)
        *handle = created;
    else
        delete created;
    return *handle != nullptr;
}

// The client's pointer is cleared as part of the deletion, so a second call deletes null, which
// does nothing.
void DeleteCompiler(SD3D9CompilerHandle** handle)
{
    if (handle)
        delete std::exchange(*handle, nullptr);
}

// --- Shaders

template <bool isPixel>
int CreateShader(uint32_t byteSize, const uint32_t* tokens, SD3D9CompilerHandle* compiler,
                 SD3D9ShaderSummary* summary, CD3D9Shader** shader)
{
    // A missing summary is no error, unlike the other pointers: it only means that none is wanted.
    if (!tokens || !compiler || !shader)
        return Ok(Refused());
    // The shader is built completely before the client sees it. When a step fails, it is deleted
    // and the client's pointer keeps its old value. The kind of shader matters only to the
    // summary.
    auto* const created = new CD3D9Shader(*compiler);
    if (!created || !Ok(created->Initialize({reinterpret_cast<const uint8_t*>(tokens), byteSize})) ||
        (summary && !Ok(created->Summarize(*summary, isPixel)))) {
        delete created;
        return 0;
    }
    *shader = created;
    return 1;
}

void DeleteVertexShader(CD3D9Shader** shader)
{
    if (shader)
        delete *shader;
}
void DeletePixelShader(CD3D9Shader** shader)
{
    if (shader)
        delete std::exchange(*shader, nullptr);
}

// Each output is optional. Without a shader the size is 0 and the tokens are null. The tokens are
// not copied: the pointer leads into the shader's own array and is of no use after its deletion.
void GetShaderBytecode(CD3D9Shader* shader, uint32_t* byteSize, const uint32_t** tokens)
{
    if (byteSize)
        *byteSize = shader ? shader->byteSize : 0;
    if (tokens)
        *tokens = shader ? shader->tokens.Data() : nullptr;
}

// --- What the next stage reads of a vertex shader. The driver's arrays name slots by two keys.

struct SlotKeys
{
    uint32_t first, second;
    uint32_t value; // a slot, or what it has
};

// Looks up each key of slotKeys in keyTable and gathers, for each slot, the channels of the inputs
// found. A record results only if at least one key, other than those ignored, is not in the table.
bool BuildSlotFlagRecord(SD3D9CompilerHandle*, const uint32_t* slotKeys, const uint32_t* rankSource,
                         const uint32_t* keyTable, SD3D9SlotFlagRecord* record)
{
    constexpr uint32_t kSlotKeys = 13, kFirstSlotKey = 48;
    constexpr uint32_t kTableKeys = 16;
    constexpr uint32_t kFirstRank = 74, kRankMask = 106;
    constexpr uint32_t kSlots = 32;
    constexpr auto isIgnored = [](uint32_t key) { return key == 8 || key == 9; };
    const auto channelsOf = [rankSource](uint32_t input) {
        uint32_t rank = 0;
        for (uint32_t bit = 0; bit < input % (2 * kSlots); ++bit)
            rank += rankSource[kRankMask] >> bit % kSlots & 1;
        return rankSource[kFirstRank + rank];
    };

    if (!record)
        return false;
    // Cleared before the other pointers are checked, so that a client that gets false also finds
    // the record marked as absent.
    record->isPresent = 0;
    if (!slotKeys || !rankSource || !keyTable)
        return false;
    uint32_t slots = 0, channels[kSlots] = {}; // of a slot with several keys, what is read by any of them
    for (uint32_t i = 0; i < kSlotKeys; ++i) {
        // An entry has three words: two to compare and a value. The 13 entries here fill words 48
        // to 86, and a first word of 0 marks an unused one.
        const uint32_t* const key = slotKeys + kFirstSlotKey + 3 * i;
        if (key[0] == 0)
            continue;
        // Both words have to match. The 16 entries of the table are searched in order, so the
        // first of equal ones counts.
        const uint32_t *found = keyTable, *const end = keyTable + 3 * kTableKeys;
        while (found != end && (found[0] != key[0] || found[1] != key[1]))
            found += 3;
        if (found != end) {
            slots |= 1u << key[2] % kSlots;
            channels[key[2] % kSlots] |= channelsOf(found[2]);
        } else if (!isIgnored(key[0])) {
            record->isPresent = 1;
        }
    }
    if (!record->isPresent)
        return false;

    // This clears the mark as well, which is why it is set again.
    std::memset(record, 0, sizeof *record); // its gap, too: clients may compare
    record->isPresent = 1;
    record->slots = slots;
    // The values are packed without gaps, in ascending order of slots. With slots 1 and 4, the
    // mask is 0x12, values[0] belongs to slot 1 and values[1] to slot 4.
    uint32_t count = 0;
    for (uint32_t slot = 0; slot < kSlots; ++slot)
        if (slots >> slot & 1)
            record->values[count++] = channels[slot];
    return true;
}

// --- System routines

int CreateSystemThread(SD3D9CompilerHandle* handle, SSystemThreadKernelOutput** output)
{
    // Without an output nothing is created. A missing handle is allowed and passes on a null
    // compiler.
    return output &&
           Ok(CreateSystemThreadKernel(handle ? handle->compiler.Get() : nullptr,
                                       SYSTEM_THREAD_MODE_ENUM::SaveAndRestore, kNoSaveSurface, *output));
}
void DeleteSystemThread(SSystemThreadKernelOutput** output)
{
    if (output)
        DeleteSystemThreadKernel(*output);
}

// Designated initializers have to keep the order in which the structure declares its fields.
constexpr SD3D9CompilerFunctions kFunctions = {
    .createCompiler = CreateCompiler,
    .deleteCompiler = DeleteCompiler,
    .unused = [] {},
    .buildSlotFlagRecord = BuildSlotFlagRecord,
    .getShaderBytecode = GetShaderBytecode,
    .createVertexShader = CreateShader<false>,
    .deleteVertexShader = DeleteVertexShader,
    .createPixelShader = CreateShader<true>,
    .deletePixelShader = DeletePixelShader,
    .compileVertexShader = nullptr, // the generation's, as the two behind
    .compilePixelShader = nullptr,
    .copyCachedPixelShader = nullptr,
    .createSystemThread = CreateSystemThread,
    .deleteSystemThread = DeleteSystemThread,
};

} // namespace

// The table is completed in a local copy, and the client's is written only once SetCompiles has
// succeeded for the render core. After a failure it stays as it was.
void OpenCompiler9(const SOpenCompiler9Args* arguments)
{
    SD3D9CompilerFunctions functions = kFunctions;
    if (arguments && arguments->functions && Tokens::SetCompiles(arguments->renderCore, functions))
        *arguments->functions = functions;
}

} // namespace OXA
