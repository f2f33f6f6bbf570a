/*
 * Creates the compiler object in steps that each give null on failure: the layout's ranges are
 * checked before anything is allocated, then the object is made and its hardware records are
 * filled. The layout is copied in last; without one, hasLayout stays false.
 */
#include "device/compiler.h"

#include <algorithm>

namespace OXA {
namespace {

bool IsValid(const SStageBindingLayout& layout)
{
    // Wraps if the range is reversed, but the first comparison then rejects the layout. Slots
    // count from the range's start: buffers 10 to 24 allow slots 0 to 14.
    const uint32_t constantBuffers = layout.lastConstantBuffer - layout.firstConstantBuffer;
    return layout.firstConstantBuffer <= layout.lastConstantBuffer &&
           layout.firstSecondaryConstantBuffer <= layout.lastSecondaryConstantBuffer &&
           layout.firstUAV <= layout.lastUAV && layout.firstRenderTarget <= layout.lastRenderTarget &&
           layout.firstResource <= layout.lastResource && layout.immediateConstantSlot <= constantBuffers &&
           layout.interfaceCallSlot <= constantBuffers;
}

} // namespace

RefPtr<CShaderCompiler> CShaderCompiler::Create(COMPILER_CLIENT_TYPE client, const PLATFORM_STR& platform,
                                                const _SOxaAdapterInfo& adapter,
                                                const SBindingTableLayout* layout)
{
    if (layout && !Ok(AcceptIf(std::ranges::all_of(layout->stages, IsValid))))
        return nullptr;
    RefPtr<CShaderCompiler> compiler = MakeRef<CShaderCompiler>(client, platform);
    if (!compiler || !Ok(DescribeHardware(platform, adapter, compiler->flags, compiler->hardware)))
        return nullptr;
    compiler->hasLayout = layout != nullptr;
    if (layout)
        compiler->layout = *layout;
    return compiler;
}

} // namespace OXA
