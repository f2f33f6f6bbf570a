#include "driver/resource_bindings.h"

#include "il/declarations_functions.h"
#include "shader/shader.h"

#include <algorithm>

namespace OXA {
namespace {

class TableUse : public SBindingTableUse
{
public:
    using SBindingTableUse::Add;
    void Add(const CShaderDecl& declaration, uint32_t base)
    {
        if (declaration.GetCount() != 0)
            Add(base + declaration.GetMinNumber(), base + declaration.GetMaxNumber());
    }
};

} // namespace

void SBindingTableUse::Add(uint32_t first, uint32_t last)
{
    constexpr uint32_t kGroup = 32;
    entries = std::max(entries, last + 1);
    for (uint32_t group = first / kGroup; group <= last / kGroup && group < 32; ++group)
        groups |= 1u << group;
}

void SBindingTableUse::AddCounters(const CShader& shader)
{
    const CShaderResourceDecl& uavs = *shader.program->uavs;
    if (shader.bindings.hasLayout && uavs.GetCount() != 0)
        entries = std::max(entries, shader.bindings.layout.firstSecondaryUAV + uavs.GetMaxNumber() + 1);
}

std::optional<ResourceBinding> CShaderResourceBindings::Find(ILRegister kind, uint32_t number,
                                                             uint32_t slot) const
{
    if (kind > ILRegister::ConstantBuffer && kind != ILRegister::UAV)
        return {};
    SRegisterBinding wanted;
    if (!Ok(shader_.program->ResolveBinding(shader_.bindings, {kind, number, false, slot}, wanted)))
        return {};
    const SResourceBinding found = ResolveBindingTableRange(shader_.bindings, wanted);
    if (!found)
        return {};
    if (found.IsInPayload())
        return ResourceBinding{ResourceBinding::kInPayload};
    const Array<SUAVSubstitute>& substitutes = shader_.uavSubstitutes;
    if (kind == ILRegister::UAV && !substitutes.Empty() && number >= substitutes.Size()) {
        // Those that are bound again lie behind all others, perhaps behind the client's range, too.
        uint32_t last = number;
        for (const SUAVSubstitute& substitute : substitutes)
            last = std::max(last, substitute.isValid ? substitute.binding : 0);
        return ResourceBinding{found.first, last - number};
    }
    // A stage's layout counts what lies behind the first entry of the range.
    const uint32_t passed = shader_.bindings.input ? 0 : std::min(wanted.number, found.second);
    return ResourceBinding{found.first, found.second - passed};
}

uint32_t CShaderResourceBindings::FindReadableUAV(uint32_t number) const
{
    const Array<SUAVSubstitute>& substitutes = shader_.uavSubstitutes;
    const bool isReplaced = number < substitutes.Size() && substitutes[number].isValid;
    return isReplaced ? substitutes[number].binding : number;
}

SBindingTableUse MeasureBindingTable(const CShader& shader, uint32_t renderTargets)
{
    TableUse use;
    if (!shader.bindings.hasLayout)
        return use;
    const SStageBindingLayout& layout = shader.bindings.layout;
    const SShaderILState& program = *shader.program;
    use.Add(*program.uavs, layout.firstUAV);
    for (const SUAVSubstitute& substitute : shader.uavSubstitutes)
        if (substitute.isValid)
            use.Add(layout.firstUAV + substitute.binding, layout.firstUAV + substitute.binding);
    // These two lie among the constant buffers.
    const auto addBuffer = [&](uint32_t slot) {
        use.Add(layout.firstConstantBuffer + slot, layout.firstConstantBuffer + slot);
    };
    if (program.interfaces->GetCount() != 0)
        addBuffer(layout.interfaceCallSlot);
    if (!program.immediateConstants.Empty())
        addBuffer(layout.immediateConstantSlot);
    if (program.use.indexesConstantBuffers)
        use.Add(layout.firstConstantBuffer, layout.lastConstantBuffer);
    else
        use.Add(*program.constantBuffers, layout.firstConstantBuffer);
    if (program.use.indexesResources)
        use.Add(layout.firstResource, layout.lastResource);
    else
        use.Add(*program.resources, layout.firstResource);
    for (uint32_t i = 0; renderTargets >> i != 0; ++i)
        if (renderTargets >> i & 1)
            use.Add(layout.firstRenderTarget + i, layout.firstRenderTarget + i);
    return use;
}

} // namespace OXA
