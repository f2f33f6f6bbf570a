// The outputs of a vertex, as both paths hand them over: a header, then the program's own registers. Each is
// a row of four components:
//
//     0        render target index, viewport index and point size in y, z and w
//     1        position
//     2, 3     distances to clip planes, when there are any
//     then     the outputs that the program declares, in their order
#pragma once

#include "support/status.h"

#include <cstdint>
#include <optional>

namespace OXA {

class CShaderInOutDecl;
struct SShaderILState;
struct STranslationSetup;
struct SVertexCompileState;
template <class T>
class Array;

struct SOutputChannel
{
    uint32_t reg = 0;
    uint32_t channel = 0;
};

// Outputs that the header repeats. Where several registers have the same, the last counts.
struct SVertexOutputs
{
    static constexpr uint32_t kDistances = 8;

    explicit SVertexOutputs(const CShaderInOutDecl& outputs);

    std::optional<uint32_t> position;
    std::optional<SOutputChannel> pointSize;
    std::optional<SOutputChannel> renderTargetIndex;
    std::optional<SOutputChannel> viewportIndex;
    SOutputChannel distances[kDistances];
    uint32_t distanceCount = 0;
};

struct SVertexRow
{
    bool isHeader = false;
    uint32_t number = 0;      // of the header's rows, or an output register
    bool isInvariant = false; // the program wants the same value whatever surrounds its computation
};
// Distances to planes of the client may replace those of the program among its own registers, too. The header
// has them in any case.
ErrorCode ListVertexRows(const STranslationSetup& setup, const SVertexCompileState& state,
                         const SVertexOutputs& outputs, bool planesReplaceDistances, Array<SVertexRow>& rows);

} // namespace OXA
