// What emitters must know of the shader and its stage. The compile driver tells.
#pragma once

#include "client_types.h"
#include "il_tokens.h"

#include <optional>

namespace OXA {

class CShaderInputDecl;

// Where the client's layout puts a resource register.
struct ResourceBinding
{
    uint32_t index = 0;   // in the binding table; kInPayload: the values arrive in registers
    uint32_t further = 0; // entries behind it that belong to the same range

    static constexpr uint32_t kInPayload = 255;
};

class IResourceBindings
{
public:
    virtual ~IResourceBindings() = default;
    // Empty for a register that the layout does not cover. Where the shader model binds ranges, the
    // number is that of the declared range and the slot the register within it.
    virtual std::optional<ResourceBinding> Find(ILRegister kind, uint32_t number, uint32_t slot) const = 0;
    // Some UAVs are bound a second time, in a format that texels can be read from.
    virtual uint32_t FindReadableUAV(uint32_t number) const { return number; }
};

struct SEmittedStage
{
    uint32_t dispatchWidth = 8; // channels of the whole dispatch: 4, 8, 16 or 32
    const SStageBindingLayout* layout = nullptr;
    const IResourceBindings* resources = nullptr;
    const CShaderInputDecl* inputs = nullptr;
    uint32_t renderTargets = 0; // that the layout has room for
    bool isOpenGL = false;
};

} // namespace OXA
