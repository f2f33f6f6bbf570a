// The shaders of the benchmark: programs of any length and several shapes, for every stage, as the drivers of
// OpenGL and of Direct3D hand them over.
//
//     const std::unique_ptr<BenchShader> shader = MakeShader({Api::OpenGL, Stage::Pixel, Shape::Loops,
//     1000}); if (shader && shader->Compile(OPTIMIZER_LEVEL::Default)) ...
#pragma once

#include "client_types.h"

#include <cstdint>
#include <memory>
#include <string>

namespace OXA::Bench {

enum class Api : uint8_t
{
    OpenGL,
    Direct3D,
    OpenCL, // compute only
};
constexpr const char* kApiNames[] = {"OpenGL", "Direct3D", "OpenCL"};

enum class Stage : uint8_t
{
    Vertex,
    Hull,
    Domain,
    Geometry,
    Pixel,
    Compute,
};
constexpr const char* kStageNames[] = {"Vertex", "Hull", "Domain", "Geometry", "Pixel", "Compute"};

enum class Shape : uint8_t
{
    Straight, // one block of arithmetic
    Branches, // one every 24 instructions
    Loops,    // and branches: a block for every six
    Textures, // one access every eight
    Arrays,   // which the program indexes, one access every six, with branches
    Breaks,   // every other instruction, all of the same loop
    // Programs that are one construct, however long
    ElseIfs,     // each in the else of the one before
    Cases,       // of one switch
    NestedIfs,   // four instructions each
    NestedLoops, // four instructions each
    Returns,     // early ones, of pixels discards too
    Literals,    // every instruction has its own
    LargeArray,  // as Arrays, of an element for every 24 instructions
    ManyValues,  // all of which meet
    // Programs that keep more than the registers hold, or hardly less
    TightArrays,  // 24 vectors beside an array, which loops index
    Doubles,      // two in each vector
    LoopValues,   // 300 vectors that live on through nested loops
    IfValues,     // one for each if, which changes it
    NestedValues, // one for each if, within the one before
    ElseValues,   // one for each if, in the else of the one before
    CaseValues,   // one for each case of a switch
    RoundValues,  // one for each loop, within the one before
    WayValues,    // one for each break of a loop, behind which another way leads into the next round
    Quotients,    // of doubles: each is written out as a hundred instructions
    // Of OpenGL only
    Choices,   // textures that an index chooses
    Calls,     // every four instructions are a function, which calls the next one
    CallPairs, // the same, twice
    Functions, // of 40 instructions, which the main program calls twice each: the length counts every call
    SameCalls, // all of one such function, counted alike
    // Of OpenCL only
    Procedures, // every eight instructions are a function, which is called once
    Jumps,      // which lead across one another
    HalfValues, // as IfValues, with 16-bit numbers of memory among them
    // Of Direct3D only
    Interfaces, // as many as classes, each of which has a method of 40 instructions. Each interface is called
                // once and may stand for any class: the length counts every method that a call may reach
};
constexpr const char* kShapeNames[] = {
    "Straight",    "Branches",   "Loops",       "Textures",   "Arrays",       "Breaks",     "ElseIfs",
    "Cases",       "NestedIfs",  "NestedLoops", "Returns",    "Literals",     "LargeArray", "ManyValues",
    "TightArrays", "Doubles",    "LoopValues",  "IfValues",   "NestedValues", "ElseValues", "CaseValues",
    "RoundValues", "WayValues",  "Quotients",   "Choices",    "Calls",        "CallPairs",  "Functions",
    "SameCalls",   "Procedures", "Jumps",       "HalfValues", "Interfaces"};
constexpr bool HasFunctions(Shape shape) { return shape >= Shape::Calls && shape <= Shape::Procedures; }
constexpr bool IsOfOpenGL(Shape shape) { return shape >= Shape::Choices && shape < Shape::Procedures; }
constexpr bool IsOfOpenCL(Shape shape) { return shape >= Shape::Procedures && shape < Shape::Interfaces; }
constexpr bool IsOfDirect3D(Shape shape) { return shape == Shape::Interfaces; }

struct ShaderSpec
{
    Api api;
    Stage stage;
    Shape shape;
    uint32_t length; // instructions of the program
    RenderCoreFamily family = RenderCoreFamily::FamC;
};

class BenchShader
{
public:
    virtual ~BenchShader() = default;
    virtual bool Compile(OPTIMIZER_LEVEL level) = 0;
};

// Null for a shape that the client doesn't have.
std::unique_ptr<BenchShader> MakeShader(const ShaderSpec& spec);
// Bytecode in its container, as the compiler of Direct3D 10 and 11 writes it. Null for other files.
std::unique_ptr<BenchShader> LoadShader(const std::string& file, RenderCoreFamily family);

} // namespace OXA::Bench
