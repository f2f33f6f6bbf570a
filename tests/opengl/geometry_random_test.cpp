// Random geometry programs. What each object emits, with its cuts, its streams and what the hardware reads of
// every vertex, follows from the program's statements.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "frontend/geometry_client.h"
#include "frontend/stored_shader.h"
#include "frontend/vertex_header.h"
#include "shared/draws.h"
#include "shared/kept_values.h"
#include "shared/random_programs.h"

namespace OXA {
namespace {

using TestTools::Draws;
using TestTools::Emitted;
using TestTools::GeometryClient;
using TestTools::GeometryThread;
using TestTools::KeptValues;
using TestTools::Vec4;
using Mask = SHADER_MASK;
using Primitive = GSHADER_INPUT_PRIMITIVE_TYPE;
using Topology = PRIMITIVE_TOPOLOGY_TYPE;
using Usage = SHADER_USAGE;

using Output = TestTools::VertexOutput; // beside the position, which is output 0
using Values = std::array<Vec4, 9>;     // by output register

// What the simulation expects of one emitted vertex. The outputs are a copy taken at the emit,
// since the object's own go on changing. isLast is set by an emit with a cut, or later by a Cut
// that finds this vertex at the end of the list.
struct Vertex
{
    Values outputs;
    uint32_t stream;
    bool isLast; // of its strip
};

// r0 is the number, r1 is scratch, r2 counts calls, and r3 to r14 count loops: four depths for the
// main program and for each of the two functions. The kept values thus begin at r15.
constexpr uint32_t kMostElements = 40, kFunctions = 2, kFirstKept = 3 + 4 * (kFunctions + 1),
                   kTemporaries = kFirstKept + KeptValues::kRegisters;

// The state of one simulated object, mirroring the registers of the written program. It has to
// start fresh for each object, as the zeros here match the moves at the start of Text.
struct Object
{
    uint32_t id = 0;
    Values outputs = {};
    int32_t number = 0;
    // Entry 2 is the call counter r2.x, and the loop counters begin at entry 3.
    std::array<int32_t, kTemporaries> counters = {}; // by their register
    std::array<int32_t, kMostElements> array = {};
    KeptValues kept = {};
    // Tells a return from a break: both make Run give false, but the object goes on behind the
    // loop after a break and not after a return.
    bool isDone = false; // with its function
    std::vector<Vertex> vertices;
};

// Also where the simulation stops its loops, so RunProgram's limits must not be above it: a
// stopped object then has at least as many vertices as are compared.
constexpr uint32_t kMostVertices = 300; // that a thread may emit

// MakeBlock draws a kind below Count and treats those from If on as control flow, so a new kind
// has to go on the right side of If.
enum class Kind
{
    Emit,
    EmitThenCut,
    Cut,
    Number, // computes a new one
    Store,  // it in an array
    Load,
    Keep, // for another round or call
    Call,
    If,
    Loop,
    Leave,
    LeaveLoop,
    Count,
};

// One node of the program's tree. Its operands are cut from the same 16 bits of value, so the text
// and the simulation get equal ones without storing them.
struct Statement
{
    Kind kind;
    uint32_t value;
    // The body of a loop or the taken side of an If, and then the Else side, which may be empty.
    std::vector<Statement> inner, others;

    uint32_t Stream() const { return value % 4; }
    // 0 to 2, so each primitive that RunProgram declares needs at least three vertices.
    uint32_t InputVertex() const { return value / 4 % 3; }
    uint32_t Bit() const { return 1u << value % 3; } // of the object's number
    // Register n is written if bit n + 2 of value is clear. With value 16, register 2 isn't
    // written while register 3 is.
    bool Writes(const Output& output) const { return !(value >> output.reg & 4); }
    // It goes on from what the vertex before had.
    bool Changes(const Output& output) const
    {
        // Bit 11 lies above those that Writes tests for registers 2 to 8, so the two choices don't
        // share a bit.
        return !Writes(output) && !output.IsInteger() && (value & 0x800) != 0;
    }
    // The number chooses this one of the array or one of the next three.
    uint32_t Element(uint32_t elements) const { return value / 4 % (elements - 3); }
    // The loop emits until the thread ends.
    bool IsEndless() const { return kind == Kind::Loop && value / 64 % 8 == 0; }
};

// A random tree of statements with two readings: Text writes it as a program for the compiler, and
// Run carries it out for one object. Whatever changes in Write, WriteEmit or WriteCall has to
// change in Run or Emit too, or the comparison fails for correct kernels.
class Program
{
public:
    Program(Draws& random, const std::string& id, const std::vector<Output>& outputs, bool hasStreams,
            uint32_t inputs)
        : inputs(inputs), elements(4 + random.Below(kMostElements - 3)), random_(random), id_(id),
          outputs_(outputs), hasStreams_(hasStreams), branches_(random.Below(3)),
          isRecursive_(random.Below(3) == 0),
          statements_(MakeBlock(0, false)), functions_{MakeBlock(1, false), MakeBlock(1, false)}
    {
    }

    const uint32_t inputs;   // of which the last one becomes the position
    // At least 4, which keeps the divisor in Element above zero, and at most kMostElements.
    // Element gives at most elements - 4 and the number's low two bits add up to 3, so the highest
    // access is the last element.
    const uint32_t elements; // of the array

    std::string Text()
    {
        // The simulation starts from the same values: number and outputs zero, and element i
        // holding i. Text is for one call per program, because function_ has to be 0 while the
        // main program is written and ends above kFunctions.
        text_ = "Move r0 = 0\nMove o0 = 0\n" + KeptValues::Begin(kFirstKept);
        for (uint32_t i = 0; i < elements; ++i)
            text_ += "Move x0[" + std::to_string(i) + "] = " + std::to_string(i) + "\n";
        for (const Output& output : outputs_)
            text_ += "Move " + output.Name() + " = 0\n";
        Write(statements_, 0);
        text_ += "Return\n";
        for (function_ = 1; function_ <= kFunctions; ++function_) {
            text_ += "Label #" + std::to_string(function_) + "\n";
            Write(functions_[function_ - 1], 1);
            text_ += "Return\n";
        }
        return text_ + "EndProgram\n";
    }
    template <class Input>
    void Run(Object& object, const Input& input) const
    {
        for (uint32_t i = 0; i < elements; ++i)
            object.array[i] = static_cast<int32_t>(i);
        Run(statements_, object, input, 0, 0);
    }

private:
    // Draws one to nine statements for the main program's outer block and one to four elsewhere.
    // The functions begin at depth 1, so the extra chance of a call is the main program's alone.
    std::vector<Statement> MakeBlock(uint32_t depth, bool isInLoop)
    {
        std::vector<Statement> block(1 + random_.Below(depth == 0 ? 9 : 4));
        for (Statement& statement : block) {
            Kind& kind = statement.kind;
            kind = static_cast<Kind>(random_.Below(static_cast<uint32_t>(Kind::Count)));
            if (depth == 0 && random_.Below(5) == 0)
                kind = Kind::Call;
            // At depth 3 control flow turns into plain emits, which ends the recursion and leaves
            // loops at depths 0 to 2.
            if (kind >= Kind::If && (branches_ == 0 || depth == 3))
                kind = Kind::Emit;
            // A Leave stays only if branches_ is 2, and then half the time. A LeaveLoop needs a
            // loop around it in the same function, which isInLoop follows through nested Ifs.
            if ((kind == Kind::Leave && (branches_ == 1 || random_.Below(2))) ||
                (kind == Kind::LeaveLoop && !isInLoop))
                kind = Kind::EmitThenCut;
            if (kind == Kind::Call && random_.Below(4) == 0)
                kind = Kind::Store;
            statement.value = random_.Below(1 << 16);
            if (kind == Kind::If || kind == Kind::Loop)
                statement.inner = MakeBlock(depth + 1, isInLoop || kind == Kind::Loop);
            // Otherwise others stays empty, and Write gives an Else with nothing in it.
            if (kind == Kind::If && random_.Below(2))
                statement.others = MakeBlock(depth + 1, isInLoop);
        }
        return block;
    }

    // --- As text. r0.x has the number, r1 is free, and each loop counts in a register of its own.
    void WriteEmit(const Statement& statement)
    {
        text_ += "Move o0 = v" + std::to_string(inputs - 1) + "@[" + std::to_string(statement.InputVertex()) +
                 "]\n";
        // An integer output gets the number plus its register less 100, a float output the sum
        // itself: with number 7, register 5 gets -88 or 12. AddFloat reads what the output had at
        // the vertex before, so that value must survive the emit.
        for (const Output& output : outputs_)
            if (statement.Writes(output))
                text_ += "AddInt r1.y = r0.x, " + std::to_string(output.reg) + "\n" +
                         (output.IsInteger() ? "AddInt " + output.Name() + " = r1.y, -100\n"
                                             : "IntToFloat " + output.Name() + " = r1.y\n");
            else if (statement.Changes(output))
                text_ += "AddFloat " + output.Name() + " = o" + std::to_string(output.reg) + ", -1.0\n";
        text_ += statement.kind == Kind::Emit ? "EmitVertex" : "EmitVertexThenCut";
        text_ += hasStreams_ ? "Stream #" + std::to_string(statement.Stream()) + "\n" : "\n";
    }
    void Write(const std::vector<Statement>& block, uint32_t depth)
    {
        for (const Statement& statement : block) {
            // Leaves r1.x nonzero exactly if the id has the bit, which is isSet in Run.
            const std::string test = "And r1.x = " + id_ + ", " + std::to_string(statement.Bit()) + "\n",
                              counter = "r" + std::to_string(Counter(function_, depth)) + ".x",
                              element = "x0[r1.x+" + std::to_string(statement.Element(elements)) + "]";
            switch (statement.kind) {
            case Kind::Number:
                // The mask keeps the number within 16 bits, so three times it plus at most 63
                // can't overflow, and float outputs hold it exactly. With number 5 and value 130
                // the result is 5 * 3 + 2 = 17.
                text_ += "MultiplyAddInt r0.x = r0.x, 3, " + std::to_string(statement.value % 64) +
                         "\nAnd r0.x = r0.x, 65535\n";
                break;
            case Kind::Store:
                text_ += "And r1.x = r0.x, 3\nMove " + element + " = r0.x\n";
                break;
            case Kind::Load:
                // Store and the setup in Text fill whole elements, so .y has the number as well as
                // .x.
                text_ += "And r1.x = r0.x, 3\nMove r0.x = " + element + ".y\n";
                break;
            case Kind::Keep:
                // The 16-bit bound has to hold for whatever KeptValues leaves in r0.x, and Run
                // masks it the same way.
                text_ += KeptValues::Text(kFirstKept, Kept(statement, function_), "r0.x") +
                         "And r0.x = r0.x, 65535\n";
                break;
            case Kind::Call:
                WriteCall(statement);
                break;
            case Kind::If:
                text_ += test + "If.NonZero r1.x\n";
                Write(statement.inner, depth + 1);
                text_ += "Else\n";
                Write(statement.others, depth + 1);
                text_ += "EndIf\n";
                break;
            case Kind::Loop:
                // No counter is needed: each round begins with an emit, so the vertex limit ends
                // the loop.
                if (statement.IsEndless()) {
                    text_ += "Loop\n";
                    WriteEmit({Kind::Emit, statement.value, {}, {}});
                } else {
                    // The counter starts at the id masked with 0 to 3 and is tested before it is
                    // lowered, so there is one round more than its first value. With id 6 and
                    // value 71 it starts at 6 & 3 = 2 and makes three rounds, at 2, 1 and 0.
                    text_ += "And " + counter + " = " + id_ + ", " + std::to_string(statement.value % 4) +
                             "\nLoop\nCompareInt.Less r1.x = " + counter +
                             ", 0\nBreakConditional.NonZero r1.x\n" + "AddInt " + counter + " = " + counter +
                             ", -1\n";
                }
                Write(statement.inner, depth + 1);
                text_ += "EndLoop\n";
                break;
            case Kind::Leave:
                text_ += test + "ReturnConditional.NonZero r1.x\n";
                break;
            case Kind::LeaveLoop:
                text_ += test + "BreakConditional.NonZero r1.x\n";
                break;
            case Kind::Cut:
                text_ += "CutPrimitive\n";
                break;
            default:
                WriteEmit(statement);
            }
        }
    }

    // Functions call those behind them; of some programs, all call each other, as often as r2 says.
    uint32_t Called(const Statement& statement, uint32_t from) const
    {
        // Without recursion, function 1 calls 2, and function 2 would call 3, which doesn't exist;
        // WriteCall and Run both skip that call.
        return isRecursive_ || from == 0 ? 1 + statement.value / 64 % kFunctions : from + 1;
    }
    void WriteCall(const Statement& statement)
    {
        const uint32_t called = Called(statement, function_);
        if (called > kFunctions)
            return;
        // The main program sets the budget anew for each of its calls and the functions only lower
        // it, so recursion ends after at most three calls. With a budget of 2, the main program's
        // call leaves 1, a nested one leaves 0, and the next gets -1 and isn't taken.
        if (function_ == 0)
            text_ += "Move r2.x = " + std::to_string(statement.value % 4) + "\n";
        text_ +=
            "AddInt r2.x = r2.x, -1\nCompareInt.GreaterEqual r1.x = r2.x, 0\nCallConditional.NonZero r1.x #" +
            std::to_string(called) + "\n";
    }
    // Each function has a variable of its own.
    static uint32_t Kept(const Statement& statement, uint32_t function)
    {
        return KeptValues::WithVariable(statement.value, function);
    }
    // Each function's loops have their own.
    static uint32_t Counter(uint32_t function, uint32_t depth) { return 3 + 4 * function + depth; }

    // --- For one object
    template <class Input>
    void Emit(const Statement& statement, Object& object, const Input& input) const
    {
        // The outputs persist from one vertex to the next: a component that is neither written nor
        // changed keeps its old value.
        object.outputs[0] = input(statement.InputVertex());
        for (const Output& output : outputs_) {
            const int32_t value = object.number + static_cast<int32_t>(output.reg);
            for (uint32_t c = 0; c < 4; ++c) {
                float& component = object.outputs[output.reg][c];
                // Integers go into the float row as bits, which is how ExpectVertex compares them.
                if (output.Has(c) && statement.Writes(output))
                    component =
                        output.IsInteger() ? std::bit_cast<float>(value - 100) : static_cast<float>(value);
                else if (output.Has(c) && statement.Changes(output))
                    component -= 1;
            }
        }
        object.vertices.push_back(
            {object.outputs, hasStreams_ ? statement.Stream() : 0, statement.kind == Kind::EmitThenCut});
    }
    // Whether the object goes on behind the block.
    template <class Input>
    bool Run(const std::vector<Statement>& block, Object& object, const Input& input, uint32_t function,
             uint32_t depth) const
    {
        // A false from a nested block passes up through the Ifs to the nearest loop or call.
        for (const Statement& statement : block) {
            const bool isSet = (object.id & statement.Bit()) != 0;
            bool goesOn = true;
            // References and not copies: a recursive call of the same function uses the same
            // registers, so its loop changes the count of an outer loop at that depth, as it does
            // in the text.
            int32_t& left = object.counters[Counter(function, depth)];
            int32_t& element = object.array[statement.Element(elements) + (object.number & 3)];
            const uint32_t called = Called(statement, function);
            switch (statement.kind) {
            case Kind::Number:
                object.number = (object.number * 3 + statement.value % 64) & 65535;
                break;
            case Kind::Store:
                element = object.number;
                break;
            case Kind::Load:
                object.number = element;
                break;
            case Kind::Keep: {
                auto number = static_cast<uint32_t>(object.number);
                object.kept.Follow(Kept(statement, function), number);
                object.number = static_cast<int32_t>(number & 65535);
                break;
            }
            case Kind::Call:
                if (function == 0)
                    object.counters[2] = static_cast<int32_t>(statement.value % 4);
                // The order of the two tests matters: where the called function doesn't exist,
                // WriteCall writes nothing, so the budget must not be lowered either.
                if (called <= kFunctions && --object.counters[2] >= 0)
                    Run(functions_[called - 1], object, input, called, 1);
                // A return ends just the called function, so the caller goes on whatever Run gave.
                object.isDone = false;
                break;
            case Kind::If:
                goesOn = Run(isSet ? statement.inner : statement.others, object, input, function, depth + 1);
                break;
            case Kind::Loop:
                left = static_cast<int32_t>(object.id & statement.value % 4);
                // The vertex limit ends counted loops too. What the object emits after that lies
                // beyond the limit RunProgram cuts to, so the simulation may go on as if the loop
                // had been left.
                while ((left >= 0 || statement.IsEndless()) && goesOn &&
                       object.vertices.size() < kMostVertices) {
                    if (statement.IsEndless())
                        Emit({Kind::Emit, statement.value, {}, {}}, object, input);
                    else
                        --left;
                    goesOn = Run(statement.inner, object, input, function, depth + 1);
                }
                // goesOn is false after a break as well as after a return. isDone tells which, so
                // a break ends here and a return passes further up.
                goesOn = !object.isDone;
                break;
            case Kind::Leave:
                object.isDone = isSet;
                goesOn = !isSet;
                break;
            case Kind::LeaveLoop:
                goesOn = !isSet;
                break;
            case Kind::Cut:
                // Without a vertex there is no strip to end, and a second cut in a row changes
                // nothing.
                if (!object.vertices.empty())
                    object.vertices.back().isLast = true;
                break;
            default:
                Emit(statement, object, input);
            }
            if (!goesOn)
                return false;
        }
        return true;
    }

    // Members are initialised in the order they are declared. MakeBlock draws from random_ and
    // reads branches_, so both have to stay in front of statements_ and functions_.
    Draws& random_;
    const std::string id_;
    const std::vector<Output> outputs_;
    const bool hasStreams_;
    const uint32_t branches_; // 0: none, 2: also out of the program
    const bool isRecursive_;
    const std::vector<Statement> statements_;
    const std::array<std::vector<Statement>, kFunctions> functions_;
    uint32_t function_ = 0; // that is written; 0: the main program
    std::string text_;
};

// Some components are integers.
auto BitsOf(const Vec4& row) { return std::bit_cast<std::array<uint32_t, 4>>(row); }

// Takes the expected vertex by value because it clamps the colours in it, before the header and
// the outputs are compared.
void ExpectVertex(const TestTools::EmittedVertex& vertex, Vertex expected, const std::vector<Output>& outputs,
                  const GeometryClient::InputState& state)
{
    const uint32_t planes = state.clipPlanes;
    for (const Output& output : outputs)
        if (state.option && (output.usage == Usage::Color || output.usage == Usage::BackColor))
            for (float& component : expected.outputs[output.reg])
                component = std::clamp(component, 0.0f, 1.0f);
    const Vec4& position = expected.outputs[0];
    const std::array<Vec4, 4> header =
        TestTools::HeaderOf(outputs, expected.outputs, position, position, planes);
    // Compared as bits, since small negative integers are NaNs when read as floats, and a NaN
    // doesn't equal itself.
    for (size_t row = 0; row < vertex.header.size(); ++row)
        EXPECT_EQ(BitsOf(vertex.header[row]), BitsOf(header[row])) << "row " << row;
    // The vertex has its outputs in the order of their declaration behind the position, whereas
    // expected goes by register: with registers 3 and 7 chosen, vertex.outputs[2] belongs to
    // register 7.
    ASSERT_EQ(vertex.outputs.size(), outputs.size() + 1);
    EXPECT_EQ(vertex.outputs[0], expected.outputs[0]);
    for (size_t i = 0; i < outputs.size(); ++i)
        for (uint32_t c = 0; c < 4; ++c)
            if (outputs[i].Has(c)) {
                EXPECT_EQ(BitsOf(vertex.outputs[i + 1])[c], BitsOf(expected.outputs[outputs[i].reg])[c])
                    << outputs[i].Name();
            }
}

void ExpectVertices(const Emitted& vertices, const std::vector<Vertex>& expected,
                    const SCompilerOutputGeometryShader_FamA& record, const std::vector<Output>& outputs,
                    const GeometryClient::InputState& state, bool hasStrips)
{
    // The first chips of FamC and FamD want something from each thread that ends strips.
    if (expected.empty() && vertices.size() == 1 && hasStrips && record.markBlocks != 0)
        return;
    // Ends this function on a mismatch, so that the indices below stay within both lists.
    ASSERT_EQ(vertices.size(), expected.size());
    for (size_t i = 0; i < vertices.size() && !testing::Test::HasFailure(); ++i) {
        SCOPED_TRACE(testing::Message() << "vertex " << i);
        ExpectVertex(vertices[i], expected[i], outputs, state);
        if (!hasStrips) {
            // For points, the mark is the vertex's stream if the record says so; otherwise the
            // record has one stream for all vertices. For strips, the mark says whether the vertex
            // ends its strip.
            EXPECT_EQ(record.marksStreams ? vertices[i].mark : record.stream, expected[i].stream);
        } else if (i + 1 != vertices.size()) { // where the last strip ends anyway
            EXPECT_EQ(vertices[i].mark, expected[i].isLast);
        }
    }
}

// The registers run from 2 to 8, as 0 is the position and Values has nine rows. The random masks
// have at least one bit, so no output is without components.
std::vector<Output> ChooseOutputs(Draws& random)
{
    const Output all[] = {
        {2, 15, Usage::TextureCoordinate},
        {3, 1 + 2 * random.Below(8), Usage::ClipDistance},
        {4, 1 + random.Below(15), Usage::CullDistance},
        {5, 1u << random.Below(4), Usage::RenderTargetArrayIndex},
        {6, 1u << random.Below(4), random.Below(2) ? Usage::ViewportArrayIndex : Usage::PointSize},
        {7, 15, Usage::ClipVertex},
        {8, 1 + random.Below(15), random.Below(2) ? Usage::Color : Usage::BackColor},
    };
    std::vector<Output> chosen;
    for (const Output& output : all)
        if (random.Below(2))
            chosen.push_back(output);
    return chosen;
}

// Compiles one random program for the chips that aren't left out and compares what each object
// emits with the simulation. Everything random here is drawn before the loop over the chips, so
// they share one program and one state.
void RunProgram(uint32_t seed)
{
    constexpr GeometryClient::Chip kChips[] = {{RenderCoreFamily::FamA},
                                               {RenderCoreFamily::FamA, 0},
                                               {RenderCoreFamily::FamB},
                                               {RenderCoreFamily::FamC},
                                               {RenderCoreFamily::FamD}};
    constexpr struct
    {
        Topology topology;
        uint32_t vertices;
    } kTopologies[] = {{Topology::PointList, 1}, {Topology::LineStrip, 2}, {Topology::TriangleStrip, 3}};
    constexpr uint32_t kMost[] = {0, 1, 2, 3, 5, 9, 32, 33, 64, 65, 128, 129, kMostVertices};
    constexpr auto kPatch3 = Primitive{9}, kPatch7 = Primitive{13};
    constexpr Primitive kPrimitives[] = {Primitive::Triangle, Primitive::LineAdjacency,
                                         Primitive::TriangleAdjacency, kPatch3, kPatch7};
    constexpr OPTIMIZER_LEVEL kLevels[] = {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default,
                                           OPTIMIZER_LEVEL::Full};

    const TestTools::KeptCalls keptCalls = TestTools::KeptCalls::Of(seed);
    Draws random(seed);
    const auto [topology, least] = kTopologies[random.Below(3)];
    const bool hasStrips = topology != Topology::PointList;
    const uint32_t most = kMost[random.Below(std::size(kMost))],
                   instances = random.Below(3) ? 1 : 2 + random.Below(4);
    const Primitive primitive = kPrimitives[random.Below(std::size(kPrimitives))];
    const std::vector<Output> outputs = ChooseOutputs(random);
    GeometryClient::InputState state = {};
    state.clipPlanes = random.Below(2) ? 0 : random.Below(64);
    state.option = random.Below(2) != 0;
    // With several instances the program's tests go by instance, otherwise by primitive, and
    // object.id below has to follow the same choice. Streams are drawn for points alone.
    Program program(random, instances > 1 ? "instance0" : "primitive0", outputs,
                    !hasStrips && random.Below(2), random.Below(2) ? 1 : 1 + random.Below(9));
    const std::string text = program.Text();
    const bool hasFewRegisters = random.Below(4) == 0;
    for (uint32_t i = 0; i < std::size(kChips); ++i) {
        const GeometryClient::Chip& chip = kChips[i];
        if (TestTools::IsLeftOut(i, std::size(kChips), seed))
            continue;
        SCOPED_TRACE(testing::Message() << "program " << seed << " family " << int(chip.family) << " "
                                        << chip.revision << " planes " << int(state.clipPlanes) << " clamps "
                                        << bool(state.option) << " few registers " << hasFewRegisters << "\n"
                                        << text);
        GeometryClient client(chip);
        client.program->DeclareInput(0, Usage::Position, Mask::XYZW);
        for (uint32_t i = 1; i < program.inputs; ++i)
            client.program->DeclareInput(i, i == 2 ? Usage::ClipDistance : Usage::TextureCoordinate,
                                         Mask::XYZW);
        client.program->DeclareOutput(0, Usage::Position, 0, Mask::XYZW);
        for (const Output& output : outputs)
            client.program->DeclareOutput(output.reg, output.usage, 0, Mask(output.channels));
        client.program->DeclarePrimitiveID();
        if (instances > 1)
            client.program->DeclareInvocationID();
        client.program->DeclareInvocationCount(instances);
        for (uint32_t i = 0; i < kTemporaries; ++i)
            client.program->DeclareTemporaryRegister(i);
        client.program->DeclareIndexedTemporaryArray(0, program.elements);
        client.Declare(primitive, topology, most);
        client.Write(text);
        if (seed % 2)
            TestTools::StoreAndRead(client);
        client.hasFewRegisters = hasFewRegisters;
        client.fewRegisters = 56; // many programs take long to fail with less
        ASSERT_TRUE(client.Compile(&state, kLevels[seed % 3]));
        // One plane for each set bit, taken from the front of kPlanes: a clipPlanes of 5 has two
        // bits and takes the first two.
        client.driverConstants.assign(TestTools::kPlanes,
                                      TestTools::kPlanes + std::popcount(state.clipPlanes));
        client.mostObjects = TestTools::PresentIn(seed);
        const std::vector<Emitted> objects = client.Run();
        for (uint32_t i = 0; i < objects.size() && !testing::Test::HasFailure(); ++i) {
            SCOPED_TRACE(testing::Message() << "object " << i);
            Object object;
            object.id = instances > 1 ? i : GeometryThread::PrimitiveId(i);
            program.Run(object, [&](uint32_t vertex) { return client.Input(program.inputs - 1, vertex, i); });
            // The simulation may run past the declared limit, so its list is cut to it. A limit
            // too low for one primitive leaves nothing: a triangle strip with a limit of 2 expects
            // no vertices, one with 5 at most five.
            object.vertices.resize(most < least ? 0 : std::min<size_t>(object.vertices.size(), most));
            ExpectVertices(objects[i], object.vertices, *client.output->core, outputs, state, hasStrips);
        }
        // HasFailure covers the whole test, so a failing chip ends this program, and later seeds
        // stop after their first chip without comparing vertices.
        if (testing::Test::HasFailure())
            return;
    }
}

TEST(OpenGLGeometryRandom, ObjectsEmitWhatTheirProgramSays)
{
    for (const uint32_t seed : TestTools::Seeds(300))
        RunProgram(seed);
}

} // namespace
} // namespace OXA
