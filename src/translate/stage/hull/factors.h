// Where the tessellation factors of a patch lie: in eight dwords, of which the first two hold nothing.
#pragma once

#include "il/declarations_in_out.h"
#include "translate/stage/vertex/outputs.h"

#include <optional>

namespace OXA {

struct STessellationFactors
{
    static constexpr uint32_t kDwords = 8;

    // The last register that is declared for a factor has it.
    explicit STessellationFactors(const CShaderInOutDecl& outputs);

    std::optional<SOutputChannel> sources[kDwords];

    bool HasAny() const;
    // All that a quad has, or from the fourth on all that a triangle has.
    bool HasFrom(uint32_t first) const;
    // All of a quad, a triangle or a line, and no others.
    bool IsWhole() const;
    // The first factor that lies in the same register as this one.
    uint32_t FirstOfRegister(uint32_t factor) const;
};

} // namespace OXA
