// What the state of OpenGL's client asks of a hull kernel.
#pragma once

#include "shader/vertex_compile_state.h"

namespace OXA {

// Of the rest, only the control points and the clamped colors concern the stage.
struct SHullCompileState : SVertexCompileState
{
    bool hasDefaultLevels = false; // the program has none: the payload brings them
    // The client numbers some factors otherwise.
    bool insideForEdge = false;
    bool exchangesEdges = false;
    bool raisesInside = false; // of quads, where the hardware needs it
};

} // namespace OXA
