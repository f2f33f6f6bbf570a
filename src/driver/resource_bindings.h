// Where the resources of a shader lie, for the emitters.
#pragma once

#include "native/emitter_stages.h"

namespace OXA {

class CShader;

class CShaderResourceBindings : public IResourceBindings
{
public:
    explicit CShaderResourceBindings(const CShader& shader) : shader_(shader) {}

    std::optional<ResourceBinding> Find(ILRegister kind, uint32_t number, uint32_t slot) const override;
    uint32_t FindReadableUAV(uint32_t number) const override;

private:
    const CShader& shader_;
};

// What the binding table of a kernel must have room for. Both are 0 for a pipeline that describes its own.
struct SBindingTableUse
{
    uint32_t entries = 0;
    uint32_t groups = 0; // a bit for every 32 entries that the shader may access

    void Add(uint32_t first, uint32_t last);
    // Each UAV has its counter at the same place in another range. Groups leave it out.
    void AddCounters(const CShader& shader);
};
// Render targets are given by a bit for each.
SBindingTableUse MeasureBindingTable(const CShader& shader, uint32_t renderTargets = 0);

} // namespace OXA
