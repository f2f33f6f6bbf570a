// The record of a compiled geometry shader. Drivers release it with the operation of its generation.
#pragma once

#include "output_common.h"

namespace OXA {

// FamA and FamB. Later generations add fields behind these, and leave some of these 0.
struct SCompilerOutputGeometryShader_FamA
{
    SCompilerOutputCommon common;

    // Two programs, one behind the other: Direct3D's drivers run the first where no stage reads positions.
    // Its vertices begin with row 2.
    void* kernel;
    void* mainKernel;
    uint32_t prefixBytes;
    uint32_t mainBytes;
    uint32_t isSingleBlock; // no program branches
    uint32_t samplerGroups; // fours of samplers that the program declares, wherever their registers lie
    // Up to the last entry that the program uses, with whole ranges if it has indices for them, without the
    // driver's own surfaces. Both are 0 in Direct3D 12, whose drivers lay out the table themselves.
    uint32_t bindingTableEntries;
    uint32_t bindingTableGroups; // a bit for every 32 entries that are in use; from FamB on
    uint32_t scratchBytes;       // for each thread
    uint32_t prefixVertexRows;   // of the first program
    // That a vertex takes, with its header. 0 from FamC on, as headerCode is.
    uint32_t vertexRows;
    uint32_t topology;        // as the hardware numbers them
    uint32_t inputReadLength; // pairs of rows that the hardware brings of each vertex
    uint32_t pullsInputs;     // the payload has the handles of the vertices instead
    uint32_t inputReadOffset; // pairs of rows in front of the first input; Direct3D: without the distances
    uint32_t payloadStart;    // registers of the thread before what the client's driver fills
    uint32_t lastThread;      // that may run at a time, counted from 0
    uint32_t marksStreams;    // two bits a vertex, instead of one that ends a strip
    uint32_t markBlocks;      // in front of the vertices, each of 32 bytes
    uint32_t instances;
    uint32_t stream;       // of all vertices, where they have no marks
    uint32_t dispatchCode; // 0 one object, 1 two instances, 2 two primitives, 3 eight objects
    // Also where the kernel itself puts vertices of strips into their order.
    uint32_t bringsPrimitiveId;
    uint32_t reorders;   // the hardware puts vertices of strips into their order
    uint32_t takesList;  // lines, triangles or quads without their neighbours
    uint32_t isPresent;  // always 1
    uint32_t headerCode; // pairs of rows in front of the outputs; Direct3D: without the distances
    uint32_t entrySize;  // of a vertex, in pairs of rows; from FamC on as outputSize
    uint32_t outputCount;
    uint32_t outputSize; // of an instance, in units of 64 bytes
    uint32_t clipDistances;
    uint32_t cullDistances;
    uint32_t maxVertices;
    uint8_t writesViewportIndex;
    uint8_t writesRenderTargetIndex;
    uint8_t reserved25E[10];
};
static_assert(sizeof(SCompilerOutputGeometryShader_FamA) == 616);
static_assert(offsetof(SCompilerOutputGeometryShader_FamA, kernel) == 464);
static_assert(offsetof(SCompilerOutputGeometryShader_FamA, scratchBytes) == 504);
static_assert(offsetof(SCompilerOutputGeometryShader_FamA, payloadStart) == 532);
static_assert(offsetof(SCompilerOutputGeometryShader_FamA, bringsPrimitiveId) == 560);
static_assert(offsetof(SCompilerOutputGeometryShader_FamA, outputSize) == 588);
static_assert(offsetof(SCompilerOutputGeometryShader_FamA, writesViewportIndex) == 604);

struct SCompilerOutputGeometryShader_FamC : SCompilerOutputGeometryShader_FamA
{
    void* code; // in the place of the two programs
    uint32_t codeBytes;
    uint32_t vertices; // of the input primitive
    // In place of vertexRows.
    uint32_t fullVertexRows;
    uint8_t isCounted; // otherwise the thread writes how many vertices it emitted
    uint32_t emittedVertices;
    // In place of headerCode: pairs of rows in front of a vertex's outputs, with those of distances; then the
    // pairs that the outputs take.
    uint32_t headerSize;
    uint32_t dataSize;
};
static_assert(sizeof(SCompilerOutputGeometryShader_FamC) == 656);

struct SCompilerOutputGeometryShader_FamD : SCompilerOutputGeometryShader_FamC
{
};
static_assert(sizeof(SCompilerOutputGeometryShader_FamD) == 656);

} // namespace OXA
