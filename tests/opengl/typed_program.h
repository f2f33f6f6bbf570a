// Random programs whose variables have types, as compilers of GLSL write them: floats and integers of any
// precision, booleans, doubles and integers of 64 bits. Components of one register may have different ones,
// and others after a while. The numbers that programs compute with stand in the text, in constants, in their
// buffers, or each lane has its own.
#pragma once

#include "frontend/pixel_threads.h"
#include "shared/statement_text.h"

#include <array>
#include <functional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

namespace OXA {
class CShaderInstructionList;
}

namespace OXA::TestTools {

class TypedProgram
{
public:
    enum class Stage
    {
        Compute,
        Pixel,
        Vertex,
        Geometry,
        Count
    };
    // Rows of numbers: constant registers and buffers of these numbers have some, and each lane has one.
    enum Given : uint32_t
    {
        Floats,
        Integers,
        Shorts,
        Doubles,
        Longs,
        Squares,
        GivenCount
    };
    // Pixels have the first rows as inputs: floats that change over the primitive, and others that don't.
    // Vertices have all.
    static constexpr uint32_t kPixelInputs = 3, kBufferRows = 4, kElements = 4; // of an array
    static constexpr uint32_t kVariables = 12, kTargets = 4;
    // Registers that have a lane's rows, and where its results come together. r21.x has its number, r22.x
    // that of bytes in front of its place in g0 and u2, and r23 its place in the pictures u3 and u4.
    static constexpr uint32_t kNumbers = 30, kGathered = 40, kTemporaries = kGathered + kVariables;
    // Those of all variables, and colours of pixels.
    using Results = std::array<uint32_t, 4 * (kVariables + kTargets)>;

    TypedProgram(uint32_t seed, RenderCoreFamily family);

    const uint32_t seed;
    const Stage stage;

    uint32_t NumberAt(uint32_t given, uint32_t component, uint32_t lane) const;
    Plane PlaneOf(uint32_t given, uint32_t component) const;

    // With what a stage needs around the main program.
    std::string Text(const std::string& begin = "", const std::string& end = "") const;
    // What is wrong with the results of these lanes; nothing where all are as the program says.
    std::string FaultIn(const std::vector<std::pair<uint32_t, Results>>& lanes) const;
    // Takes away all that can go while the program fails.
    void Shrink(const std::function<bool()>& fails);

private:
    using Block = std::vector<StatementText>;
    enum class Place
    {
        Lanes,
        Constants,
        Buffers, // some rows are chosen by an index
        Text,
        Mixed, // each operand somewhere else
    };

    uint32_t InputAt(uint32_t given, uint32_t component, uint32_t lane) const;
    std::string Placed(const std::string& text) const;
    std::string Begin() const;
    std::string End() const;
    std::string Functions() const;
    std::variant<Results, uint32_t> Run(CShaderInstructionList& list, uint32_t lane) const;
    void Remove(uint32_t line);

    const Place place_;
    Block main_;
    std::vector<Block> functions_;
};

} // namespace OXA::TestTools
