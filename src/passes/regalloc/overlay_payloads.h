// Lays the payloads of two messages over each other where they send the same values.
#pragma once

namespace OXA {

class CIRProgram;

// Vertex shaders send the position in the header of the vertex, and again among the outputs. A value is
// computed right in the payload that sends it, but can lie in only one. So both payloads become one run of
// registers, in which they share the position:
//
//     r66..74 = handle, 0, 0, 0, 0, x, y, z, w
//         r70..78 = handle, x, y, z, w, ...
//
// Needs the registers' final numbers.
void OverlayPayloads(CIRProgram& program);

} // namespace OXA
