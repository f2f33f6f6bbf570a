// Branches that land beyond the reach of their distance fields.
#pragma once

#include "native/instruction_map.h"
#include "support/hash_map.h"

namespace OXA {

class CNativeCodeEmitter;

// A new order for the code of a kernel, some of which moved behind the rest.
struct CodeLayout
{
    struct Jump
    {
        uint32_t instruction;
        uint32_t target;
    };
    // What moved, and what stayed, is a piece each.
    struct Place
    {
        uint32_t instruction;
        uint32_t piece;
    };
    struct Exit
    {
        uint32_t end; // of the piece, in the old order
        uint32_t jump;
    };

    // Where a branch lands now. Both are old places.
    uint32_t TargetOf(uint32_t from, uint32_t to) const;

    // Instructions that stayed together, and jumps in between
    Array<CInstructionMapRecorder::CodeRun> runs;
    Array<Jump> jumps;
    Array<Place> places;                 // by the old ones
    HashMap<uint32_t, uint32_t> entries; // the jumps to moved code, by where that began
    Array<Exit> exits;                   // by the piece
    HashMap<uint32_t, uint32_t> steps;   // by a call's old place: the jump that leads to its function
};

// Branches of FamA and FamB reach some 16,000 instructions, but a jump of the instruction pointer reaches
// any. So whole blocks move out of the way where others around them are too long: the longest first, until
// everything that branches lies close enough together. Calls of FamA don't reach farther either, and take
// such a jump beside them to their functions.
ErrorCode ReachFarTargets(CNativeCodeEmitter& emitter);

} // namespace OXA
