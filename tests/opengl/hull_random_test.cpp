// Random hull programs of OpenGL. All control points of a patch run the same program, wait for each other,
// and read what the others have written.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "frontend/random_objects.h"
#include "frontend/stored_shader.h"
#include "frontend/tessellation_clients.h"
#include "il/program.h"
#include "shared/failures.h"
#include "shared/il_interpreter.h"
#include "shared/random_programs.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

using Vector = ILInterpreter::Vector;

constexpr uint32_t kSlots = 2;   // dwords of memory for each point
// Generator makes at most 12 inputs, so v20 to v23 are free to stand for o0 to o3.
constexpr uint32_t kOthers = 20; // inputs that stand for outputs of other points

// What Generator draws and both sides of the test read: TextOf turns it into one text for the
// compiler, and Patch interprets it part by part. FaultOfSmallest copies it and cuts statements
// from the parts.
struct Program
{
    uint32_t points = 1, inputs = 2, outputs = 1, patchConstants = 0;
    bool hasDistances = false; // among the inputs
    // Has to point into kDomains itself, since UsageOfFactor gets the domain's index from this
    // address.
    const Domain* domain = nullptr;
    // Entry i belongs to domain->dwords[i]. Empty means that the program declares no factors.
    std::vector<std::pair<uint32_t, uint32_t>> factors; // by their order in the domain: register and channel
    bool insideForEdge = false, exchangesEdges = false;
    bool hasMemory = false;
    bool hasFewRegisters = false;
    bool indexesOutputs = false; // by r5.x, which is 0
    uint32_t colors = 0;         // a bit for each output that is one: their client cuts them to 0..1
    // When it differs from points, the state for the compiler carries the real number.
    uint32_t declaredPoints = 1; // where the client knows better
    // Between them, all points wait. Each part writes every second output, and may read the others.
    std::vector<std::vector<StatementText>> parts;
    std::vector<StatementText> functions; // that all parts call
    uint32_t elements = 0;                // of their array
};

// RandomObjects builds the statements, and the overrides below supply what is special to hull
// programs: reading inputs and outputs, returning early, and writing outputs, patch constants or
// memory.
class Generator : private RandomObjects
{
public:
    using RandomObjects::RandomObjects;

    // The sizes and flags have to be drawn before the functions and blocks, because the overrides
    // read them while text is made. A block is appended after it is complete, so parts.size() is
    // meanwhile the index of the part in the making, and IsWritten relies on that.
    Program Make()
    {
        program_.points = Chance() ? 1 + Below(6) : 1 + Below(32);
        program_.inputs = Chance() ? 2 : 1 + Below(12);
        program_.hasDistances = Chance(4);
        program_.outputs = 1 + Below(4);
        program_.patchConstants = Below(4);
        ChooseFactors();
        program_.hasMemory = Chance(4);
        program_.indexesOutputs = Chance();
        program_.colors = Chance(3) ? Below(16) : 0;
        program_.declaredPoints = Chance(3) ? 1 + Below(32) : program_.points;
        ChooseFunctions();
        for (uint32_t count = 1 + Below(4); count > 0; --count) {
            isLast_ = count == 1;
            program_.parts.push_back(Block());
        }
        // This fills the list of functions and returns the size of the array. Its first entry
        // belongs to the main program: it moves to the start of part 0 and leaves the list, so
        // that it isn't written out a second time.
        program_.elements = AddFunctions(program_.functions);
        program_.parts[0].insert(program_.parts[0].begin(), program_.functions[0]);
        program_.functions.erase(program_.functions.begin());
        program_.hasFewRegisters = Chance(4);
        return program_;
    }

private:
    void ChooseFactors()
    {
        program_.domain = &kDomains[Below(std::size(kDomains))];
        // One register has four channels, too few for the six factors of a quad. Two registers
        // have eight, which is enough for each domain.
        if (program_.patchConstants < 2 || Chance())
            return;
        std::vector<std::pair<uint32_t, uint32_t>>& factors = program_.factors;
        for (uint32_t i = 0; i < 4 * program_.patchConstants; ++i)
            factors.emplace_back(i / 4, i % 4);
        // A shuffle from the back: entry i - 1 changes places with one at or before it. Cutting
        // the list afterwards leaves a random choice of channels, none of them twice.
        for (size_t i = factors.size(); i > 1; --i)
            std::swap(factors[i - 1], factors[Below(static_cast<uint32_t>(i))]);
        factors.resize(program_.domain->dwords.size());
        program_.insideForEdge = factors.size() == 6 && Chance(3); // of quads
        program_.exchangesEdges = Chance(3);
    }

    // Each part writes every second register, and may read the others.
    bool IsWritten(uint32_t reg) const { return reg % 2 == program_.parts.size() % 2; }

    std::string ReadInput(bool isInteger) override
    {
        if (isInteger)
            return Chance() ? "point0.xxxx" : "";
        // Functions may not read patch constants or outputs, because parts with different writing
        // turns call the same function. Part 0 doesn't either, as no barrier comes before it.
        // Elsewhere a register that this part leaves alone has been settled since the last
        // barrier.
        if (program_.patchConstants != 0 && !program_.parts.empty() && !IsInFunction() && Chance(4))
            if (const uint32_t reg = Below(program_.patchConstants); !IsWritten(reg))
                return "shared" + std::to_string(reg) + Swizzle();
        const std::string point = Chance() ? "point0.x" : std::to_string(Below(program_.points));
        if (const uint32_t reg = Below(program_.outputs);
            !program_.parts.empty() && !IsInFunction() && !IsWritten(reg) &&
            (point != "point0.x" || !(program_.colors >> reg & 1))) // its own may be what it wrote
            return Output(reg) + "@[" + point + "]" + Swizzle();
        return "v" + std::to_string(Below(program_.inputs)) + "@[" + point + "]" + Swizzle();
    }
    std::string Leave() override
    {
        // A return in an earlier part would leave the whole compiled program, with its later
        // barriers and parts, while Patch would end that part alone and go on with the next. In a
        // function it leaves just the function.
        return (isLast_ || IsInFunction()) && Chance() ? TestBit() + "ReturnConditional.NonZero r9.z" : "";
    }
    std::string WriteOutput() override
    {
        const uint32_t kind = Below(6);
        if (kind == 0 && program_.patchConstants != 0) { // each has one writer
            // The writer is the point whose number is the register modulo the points: with 2
            // points, shared3 belongs to point 1. TextOf and Patch::Run use the same rule and have
            // to change together with this one.
            const uint32_t number = Below(program_.patchConstants);
            if (!IsWritten(number) || IsInFunction())
                return "";
            return "IfCompareInt.Equal point0.x, " + std::to_string(number % program_.points) +
                   "\nMove shared" + std::to_string(number) + MaskText() + " = " + Value(false) + "\nEndIf";
        }
        // r9.x holds the point's number, so the address in bytes is 8 * point plus 0 or 4: point 3
        // reaches 24 and 28. Points share no dword, and their order doesn't matter to the result.
        if (kind == 1 && program_.hasMemory)
            return "MultiplyAddInt r9.y = r9.x, " + std::to_string(4 * kSlots) + ", " +
                   std::to_string(4 * Below(kSlots)) + "\n" +
                   (Chance() ? "StoreRaw u0.x = r9.y, " : "AtomicAdd u0 = r9.y, ") + Value(true);
        const uint32_t reg = Below(program_.outputs);
        if (!IsWritten(reg) || IsInFunction())
            return "";
        return "Move " + Output(reg) + MaskText() + " = " + Value(false);
    }
    std::string Output(uint32_t reg)
    {
        // The index adds nothing to the register's number, but the compiler has to handle an
        // indexed output.
        return "o" + std::to_string(reg) + (program_.indexesOutputs && Chance() ? "[r5.x]" : "");
    }

    Program program_;
    bool isLast_ = false;
};

// These first values are added here and not kept in the parts, so shrinking a program can't remove
// them. Without them, an output or patch constant that no statement writes would have no defined
// value to compare.
std::string TextOf(const Program& program, uint32_t part)
{
    std::string text;
    if (part == 0) {
        text = RandomObjects::kStart;
        for (uint32_t i = 0; i < program.outputs; ++i)
            text += "Move o" + std::to_string(i) + " = 0\n";
        for (uint32_t i = 0; i < program.patchConstants; ++i)
            text += "IfCompareInt.Equal point0.x, " + std::to_string(i % program.points) + "\nMove shared" +
                    std::to_string(i) + " = 0\nEndIf\n";
    }
    return text + ToText(program.parts[part]);
}
std::string TextOf(const Program& program)
{
    // Points are numbered 0 to 31, so bit 64 is clear and r5.x becomes 0 at run time. Patch
    // interprets the parts without these two lines and sets both registers itself.
    std::string text = "Move r9.x = point0.x\nAnd r5.x = point0.x, 64\n";
    const char* const barrier = program.hasMemory ? "Synchronise.group.allUavs\n" : "Synchronise.group\n";
    for (uint32_t part = 0; part < program.parts.size(); ++part)
        text += (part == 0 ? "" : barrier) + TextOf(program, part);
    return RandomObjects::Whole(text + ToText(program.functions));
}

Vec4 InputOf(uint32_t point, uint32_t reg)
{
    // Quarters are exact in a float. Point 3 of register 1 has first = 2.5 and gets (0.5, -1.5,
    // 2.5, 0.5), so there are values on both sides of the range that colors are cut to.
    const auto first = 0.25f * static_cast<float>(point + 7 * reg);
    return {first - 2, 1 - first, first, 0.5f};
}

// The interpreter knows outputs of others as inputs.
class Patch
{
public:
    // Runs the whole patch at once, one part after the other and in each part one point after the
    // other. The results are then ready for Output, Constant and Memory. The program is kept by
    // reference and has to outlive the patch.
    explicit Patch(const Program& program) : program_(program), points_(program.points)
    {
        for (uint32_t part = 0; part < program.parts.size(); ++part) {
            std::string text = RandomObjects::Whole(TextOf(program, part) + ToText(program.functions));
            // Renames an output read from a point: o1@[3] becomes v21@[3]. The search goes back to
            // the space before the operand and then to its letter, which also passes a sign.
            // Replacing two characters is enough while outputs have one digit. The name grows by
            // one, so the position moves along.
            for (size_t at = text.find("@["); at != text.npos; at = text.find("@[", at + 1))
                if (const size_t start = text.find_first_of("ov", text.rfind(' ', at)); text[start] == 'o')
                    text.replace(start, 2, "v" + std::to_string(kOthers + text[start + 1] - '0')), ++at;
            const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
            ParseIL(text, *list);
            // A copy from the last barrier. Without it, later points would see what earlier ones
            // wrote in this same part, and the result would depend on the order of the loop.
            const std::vector<Registers> before = points_;
            for (uint32_t point = 0; point < program.points; ++point)
                Run(*list, point, before);
        }
    }

    using Registers = std::map<ILInterpreter::Register, Vector>;
    Vector Output(uint32_t point, uint32_t reg)
    {
        return Left(reg, points_[point][{ILRegister::Output, reg}]);
    }
    Vector Constant(uint32_t reg) { return shared_[{ILRegister::PatchOutput, reg}]; }
    uint32_t Memory(uint32_t point, uint32_t slot)
    {
        return points_[point][{ILRegister::UAV, 0, 0, 4 * (point * kSlots + slot)}][0];
    }
    // Becomes false as soon as one run was inexact, and ExpectPatch then compares nothing.
    bool isExact = true;

private:
    // What the next stage finds, and other points behind a barrier.
    Vector Left(uint32_t reg, Vector value) const
    {
        for (uint32_t& component : value)
            if (program_.colors >> reg & 1)
                component = std::bit_cast<uint32_t>(std::clamp(std::bit_cast<float>(component), 0.0f, 1.0f));
        return value;
    }
    void Run(CShaderInstructionList& list, uint32_t point, const std::vector<Registers>& before)
    {
        ILInterpreter interpreter(list);
        interpreter.keepsSignOfZero = false;
        // Starts with what the point itself had after the previous part, so temporaries, arrays,
        // outputs and memory live on across barriers.
        interpreter.registers = points_[point];
        // merge takes entries out of its source, hence the copy of shared_. It also keeps entries
        // that are already there, so old patch constants must be gone from the point by now, which
        // the erasing at the end sees to.
        interpreter.registers.merge(Registers(shared_));
        interpreter.registers[{ILRegister::OutputControlPointID, 0}] = {point, point, point, point};
        interpreter.registers[{ILRegister::Temporary, 9}][0] = point;
        interpreter.registers[{ILRegister::Temporary, 5}][0] = 0;
        // Memory begins as zeros, like the surface in ExpectPatch, but try_emplace leaves alone
        // what an earlier part stored.
        for (uint32_t slot = 0; slot < kSlots; ++slot)
            interpreter.registers.try_emplace({ILRegister::UAV, 0, 0, 4 * (point * kSlots + slot)});
        for (uint32_t other = 0; other < program_.points; ++other) {
            for (uint32_t reg = 0; reg < program_.inputs; ++reg)
                interpreter.registers[{ILRegister::Input, reg, 0, other}] =
                    std::bit_cast<Vector>(InputOf(other, reg));
            for (uint32_t reg = 0; reg < program_.outputs; ++reg) {
                // Before the first part there are no outputs yet, and zeros stand in for them.
                const auto found = before[other].find({ILRegister::Output, reg});
                interpreter.registers[{ILRegister::Input, kOthers + reg, 0, other}] =
                    found == before[other].end() ? Vector{} : Left(reg, found->second);
            }
        }
        interpreter.Run();
        isExact &= !interpreter.inexact;
        points_[point] = std::move(interpreter.registers);
        // Takes over just the registers this point is the writer of. The other points hold older
        // copies, which would undo the writer's work. Points that run later may see the new value
        // early, but a part doesn't read the registers it writes.
        for (const auto& [reg, value] : points_[point])
            if (reg.kind == ILRegister::PatchOutput && reg.number % program_.points == point)
                shared_[reg] = value;
        std::erase_if(points_[point], [](const auto& entry) {
            return entry.first.kind == ILRegister::PatchOutput || entry.first.kind == ILRegister::Input;
        });
    }

    const Program& program_;
    std::vector<Registers> points_;
    Registers shared_;
};

void ExpectRow(const Vec4& is, const Vector& expected, const std::string& what)
{
    // Compares as floats, so zeros of either sign are equal, in keeping with the interpreter that
    // doesn't keep the sign.
    for (uint32_t c = 0; c < 4; ++c)
        EXPECT_EQ(is[c], std::bit_cast<float>(expected[c])) << what << "."
                                                            << "xyzw"[c];
}

SHADER_USAGE UsageOfFactor(const Domain& domain, uint32_t factor)
{
    using enum SHADER_USAGE;
    constexpr SHADER_USAGE kUsages[][6] = {
        {LineDensityFactor, LineDetailFactor},
        {TriangleEdgeFactorU0, TriangleEdgeFactorV0, TriangleEdgeFactorW0, TriangleInsideFactor},
        {QuadEdgeFactorU0, QuadEdgeFactorV0, QuadEdgeFactorU1, QuadEdgeFactorV1, QuadInsideFactorU,
         QuadInsideFactorV}};
    // Rows follow the order of kDomains, and columns the order of the domain's dwords. A reference
    // to a copy of a domain would give a meaningless row.
    return kUsages[&domain - kDomains][factor];
}
// The client may want another factor in a place of the patch.
uint32_t SourceOfFactor(const Program& program, uint32_t dword)
{
    constexpr uint32_t kInside = 3, kEdge = 4, kFirst = 6, kSecond = 7;
    // With insideForEdge, dword 4 gets the factor of dword 3. With exchangesEdges, 6 and 7 change
    // places: 6 + 7 - 6 = 7. Other dwords keep their own factor.
    if (dword == kEdge && program.insideForEdge)
        dword = kInside;
    else if (program.exchangesEdges && dword >= kFirst)
        dword = kFirst + kSecond - dword;
    const std::vector<uint32_t>& dwords = program.domain->dwords;
    // The result is an index into program.factors. It is valid just for dwords the domain has, as
    // find otherwise returns the end.
    return static_cast<uint32_t>(std::ranges::find(dwords, dword) - dwords.begin());
}

void ExpectPatch(const Program& program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    // The output begins with two rows, eight dwords, for the factors. Patch constants follow them,
    // and the points come last.
    constexpr uint32_t kFactorRows = 2;
    Patch patch(program);
    if (!patch.isExact)
        return;
    HullClient client(family);
    client.program->DeclareInputControlPointCount(program.declaredPoints);
    client.program->DeclareOutputControlPointCount(program.points);
    client.program->DeclareOutputControlPointID();
    for (uint32_t reg = 0; reg < program.inputs; ++reg)
        client.program->DeclareInput(
            reg, reg == 0 && program.hasDistances ? SHADER_USAGE::ClipDistance : SHADER_USAGE::None,
            SHADER_MASK::XYZW);
    for (uint32_t reg = 0; reg < program.outputs; ++reg)
        client.program->DeclareOutput(
            reg, program.colors >> reg & 1 ? SHADER_USAGE::Color : SHADER_USAGE::None, 0, SHADER_MASK::XYZW);
    if (program.indexesOutputs)
        client.program->DeclareIndexedOutput(0, program.outputs - 1);
    for (uint32_t reg = 0; reg < program.patchConstants; ++reg)
        client.program->DeclarePatchConstant(reg, SHADER_USAGE::None, SHADER_MASK::XYZW);
    // Declares single channels of registers that are already declared above, this time with the
    // meaning of a factor.
    for (uint32_t i = 0; i < program.factors.size(); ++i)
        client.program->DeclarePatchConstant(program.factors[i].first, UsageOfFactor(*program.domain, i),
                                             static_cast<SHADER_MASK>(1 << program.factors[i].second));
    for (const uint32_t temporary : RandomObjects::kTemporaries)
        client.program->DeclareTemporaryRegister(temporary);
    client.program->DeclareIndexedTemporaryArray(0, program.elements);
    client.program->DeclareTemporaryRegister(5);
    if (program.hasMemory)
        client.program->DeclareUAVRaw(0, false);
    client.Write(TextOf(program));
    if (level == OPTIMIZER_LEVEL::Default)
        TestTools::StoreAndRead(client);
    client.hasFewRegisters = program.hasFewRegisters;
    SCompilerInputStateHullShaderOpenGL state = {};
    // 0 says that the declared number holds.
    state.controlPoints = program.declaredPoints == program.points ? 0 : program.points;
    state.options[0] = 1;
    state.options[1] = program.insideForEdge;
    state.options[2] = program.exchangesEdges;
    // Programs that need nothing from the state are compiled without one, so both ways are tested.
    const bool hasState = program.colors != 0 || state.controlPoints != 0 || !program.factors.empty();
    ASSERT_TRUE(client.Compile(hasState ? &state : nullptr, level));

    SharedUnits units;
    units.surfaces[0] = Surface::Zeros(4 * program.points * kSlots);
    ControlPoints points;
    for (uint32_t point = 0; point < program.points; ++point) {
        points.inputs.emplace_back();
        for (uint32_t reg = 0; reg < program.inputs; ++reg)
            points.inputs.back().push_back(InputOf(point, reg));
    }
    const Rows rows = RunHull(*client.output->core, family, points, units)[0];
    for (uint32_t reg = 0; reg < program.patchConstants; ++reg)
        ExpectRow(RowAt(rows, kFactorRows + reg), patch.Constant(reg), "shared" + std::to_string(reg));
    // dword is where the factor is expected, source is whose value belongs there. Dword 6 is
    // channel 2 of row 1, and with exchanged edges it must hold the factor declared for dword 7.
    for (uint32_t i = 0; i < program.factors.size(); ++i) {
        const uint32_t dword = program.domain->dwords[i], source = SourceOfFactor(program, dword);
        const auto [reg, channel] = program.factors[source];
        EXPECT_EQ(RowAt(rows, dword / 4)[dword % 4], std::bit_cast<float>(patch.Constant(reg)[channel]))
            << "factor " << i;
    }
    // Constants and the outputs of a point each fill an even number of rows. With 3 constants and
    // 3 outputs the points begin at row 2 + 4 = 6 and take 4 rows each, so o1 of point 2 is in row
    // 6 + 8 + 1 = 15.
    const uint32_t firstPoint = kFactorRows + (program.patchConstants + 1) / 2 * 2,
                   rowsOfPoint = (program.outputs + 1) / 2 * 2;
    for (uint32_t point = 0; point < program.points; ++point) {
        for (uint32_t reg = 0; reg < program.outputs; ++reg)
            ExpectRow(RowAt(rows, firstPoint + point * rowsOfPoint + reg), patch.Output(point, reg),
                      "o" + std::to_string(reg) + " of " + std::to_string(point));
        for (uint32_t slot = 0; slot < kSlots && program.hasMemory; ++slot)
            EXPECT_EQ(units.surfaces[0].Dword(point * kSlots + slot), patch.Memory(point, slot))
                << "memory of " << point;
    }
}

// Returns an empty text if the program passes. Otherwise it returns the shortened program with the
// message of the last try that failed. The program comes by value because shrinking changes its
// parts.
std::string FaultOfSmallest(Program program, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    std::string fault;
    const auto fails = [&] {
        const std::string found = FailuresOf([&] { ExpectPatch(program, family, level); });
        // A try that passes leaves the earlier message in place, so there is one to report after
        // shrinking ends.
        fault = found.empty() ? fault : found;
        return !found.empty();
    };
    if (!fails())
        return "";
    // fails looks at the whole program, so shortening one part is judged together with the others
    // as they are by then. The functions stay as they were.
    for (std::vector<StatementText>& part : program.parts)
        Shrink(part, fails);
    return std::to_string(program.points) + " points of " + std::to_string(program.declaredPoints) +
           ", colors " + std::to_string(program.colors) + ", few registers " +
           std::to_string(program.hasFewRegisters) + "\n" + TextOf(program) + fault.substr(0, 2000);
}

TEST(OpenGLHullRandom, PatchesHaveWhatTheirPointsSay)
{
    ExpectNoFaultsOnFamilies(100, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) {
        const Program program = Generator(seed).Make();
        const bool isLost = program.hasMemory && family == RenderCoreFamily::FamA; // whose patches write none
        // An empty text counts as a pass.
        return isLost ? "" : FaultOfSmallest(program, family, level);
    });
}

} // namespace
} // namespace OXA::TestTools
