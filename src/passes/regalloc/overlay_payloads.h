// Lays the payloads of two messages over each other where they send the same values.
#pragma once

namespace OXA {

class CIRProgram;

// Vertices hand over their position in their header, and as an output beside others. A value is computed in
// the place where its message wants it, but has only one. So both payloads become one run of registers, in
// which that place is the same for both:
//
//     r66..74 = handle, 0, 0, 0, 0, x, y, z, w
//         r70..78 = handle, x, y, z, w, ...
//
// Registers have their final numbers before.
void OverlayPayloads(CIRProgram& program);

} // namespace OXA
