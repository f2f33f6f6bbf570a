// A known constant of the vec4 path: one value a component.
#pragma once

#include "ir/values/folding.h"

#include <array>

namespace OXA {

struct Vec4Constant
{
    uint8_t mask = kAllComponents; // components that something reads; the others hold 0
    std::array<uint32_t, 4> values{};

    bool Has(uint32_t component) const { return mask >> component & 1; }
    // The value that all components share.
    std::optional<uint32_t> Uniform() const;
    // All of them in one immediate, if they are floats of 8 bits.
    std::optional<uint32_t> Packed() const;
};

// What a source holds in those components of the instruction, if all of that is known.
std::optional<Vec4Constant> FindSourceConstant(const CIRInstruction& ir, uint32_t source, uint8_t components,
                                               const CConstantRegisterTable& constants);
// On the scalar path: the value that all channels share, as component x. A narrow one is extended.
std::optional<Vec4Constant> FindScalarConstant(const CIRInstruction& ir, uint32_t source,
                                               const CConstantRegisterTable& constants);

} // namespace OXA
