// How the threads of a geometry kernel run.
#pragma once

#include "shader/geometry_shader.h"

namespace OXA {

struct SGeometryDispatch
{
    SGeometryEmits emits;
    uint32_t vertices = 1;        // of an input primitive
    uint32_t instances = 1;       // of the program, for each primitive
    bool sharesPrimitive = false; // by the objects of a thread, which are instances
    bool isAlone = false;         // vec4 path: the thread has one object, and its values take half a register
    bool pullsInputs = false;     // the payload has the handles of the vertices
    bool releasesInputs = false;  // FamA and FamB: those go back to the hardware when nobody needs them
    uint32_t headerRows = 2;      // in front of the inputs of a vertex, where the thread fetches them
    bool rotatesInputs = false;   // see CGeometryShader
    bool hasAdjacency = false;
    bool countsInData =
        false; // the number of vertices leaves in front of the marks, which FamC and FamD read
    bool leavesOutPosition = false; // and the selections: no stage behind this one reads them

    bool BringsPrimitiveId(const SShaderILState& program) const
    {
        return program.usesPrimitiveId || rotatesInputs;
    }
    // Of the data that leaves, in front of the marks and of the vertices.
    uint32_t FirstRowOfMarks() const { return countsInData ? 2 : 0; }
    uint32_t FirstRowOfVertices() const { return FirstRowOfMarks() + 2 * emits.MarkBlocks(); }
    // Scalar path.
    uint32_t HandleRegisters() const
    {
        return !pullsInputs ? 0 : sharesPrimitive ? (vertices + 7) / 8 : vertices;
    }
};

} // namespace OXA
