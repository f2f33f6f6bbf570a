// Stages that see a whole primitive or patch: each of its vertices has the inputs, which are outputs of the
// stage before.
#pragma once

#include "client_types.h"

namespace OXA {

constexpr bool ReadsVertices(SHADER_TYPE stage)
{
    return stage == SHADER_TYPE::Hull || stage == SHADER_TYPE::Domain || stage == SHADER_TYPE::Geometry;
}

} // namespace OXA
