// Programs of shader models 1 to 3 in text, as their documentation writes them:
//
//     const std::vector<uint32_t> tokens = Assemble(R"(
//         vs_2_0
//         dcl_position v0
//         def c0, 1, 2, 3, 4
//         mad oPos, v0, c0.x, -c[a0.x + 3]
//     )");
//
// A line break or a semicolon ends an instruction. Names that don't exist fail the test.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace OXA::TestTools {

std::vector<uint32_t> Assemble(const std::string& text);

} // namespace OXA::TestTools
