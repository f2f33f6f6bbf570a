// Where a vertex goes in the data of its stage.
#pragma once

#include <cstdint>
#include <optional>

namespace OXA {

struct SVertexPlace
{
    uint32_t row = 0;
    std::optional<uint32_t> furtherRows = {}; // a register that adds some for each object
    uint32_t rowsBehindHeader = 0;            // that stay free
    bool endsThread = false;
};

} // namespace OXA
