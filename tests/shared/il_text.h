// Programs of the input language as text, to write them down in tests and to see what became of them:
//
//     MultiplyFloat r0.xy = r1, -|c2.yx|
//     CompareFloat.Less r3.x = r0.x, 0.5
//     If.NonZero r3.x
//         (!p0.x) Move x1[r0.x+2] = (1, 2.5, 3, 4)
//     EndIf
//     Call #3
//
// r temporaries, x their arrays, v inputs, o outputs, c constant registers, cb constant buffers, p
// predicates, t resources, s samplers, u UAVs, g memory of the thread group, cycles0 the time, primitive0
// and instance0 the numbers of a geometry program, domain0 and patch0 what a domain program knows of its
// patch, and of hull programs shared0 what all control points write, cp0 what they have written, point0 and
// fork0 numbers. A destination saturates as "sat r0", 16 bits will do for "half r0" and 8 for "byte r0", and
// an instruction with ".precise" keeps its rounding. One with ".status" has a second result, which tells
// whether memory is mapped; one with a type such as ".2D" may index its textures, and ".offset(3,-2,0)" moves
// its texels. An index may be an element itself: "x1[x2[0].y+1]". An input of one vertex among several is
// "v0@[1]" or "v0@[r0.x+1]". Synchronise says what it waits for: ".group.uavs". Operations are named as in
// ILOpcode.
#pragma once

#include "il/program.h"

#include <string>
#include <string_view>

namespace OXA {
struct SShaderILState;
}

namespace OXA::TestTools {

std::string_view NameOf(ILOpcode opcode);

// Appends the instructions; what can't be read fails the test. Lines that begin with "--" don't count.
void ParseIL(const std::string& text, CShaderInstructionList& program);

// One line for each instruction, each ended.
std::string TextOf(const CShaderInstruction& instruction);
std::string TextOf(CShaderInstructionList& program);
// In the order of their lists, with "--" between them.
std::string TextOfFunctions(SShaderILState& program);

} // namespace OXA::TestTools
