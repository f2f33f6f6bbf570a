// Random kernels whose lanes read variables of all types from each other, also of those that wait elsewhere.
// The lanes of a thread go through the program together here, so that it reads only what means something:
// what neither way has changed since the two parted.
#include "frontend/kernel_client.h"
#include "frontend/random_kernels.h"
#include "shared/draws.h"
#include "shared/many_values.h"

#include <array>
#include <bit>
#include <functional>
#include <map>
#include <set>
#include <sstream>

namespace OXA::TestTools {
namespace {

// A group is these 32 items, which threads of 8, 16 or 32 lanes share out. The pitch is in bytes,
// so a row of the surface has 512 / 4 = 128 texels.
constexpr uint32_t kItems = 32, kFactor = 1664525, kRows = 8, kPitch = 512;
constexpr uint32_t kFunctions = 2, kReturns = 0x240; // bits of lanes that stay in a function
// The main program counts from r4 on, the functions from r8 and r10 on, and the variables begin at
// r12. Deeper loops would need more room here, or a counter overwrites what another part holds.
constexpr uint32_t kFirstCounter = 4, kFirst = 12;   // registers of loops, and of the variables
constexpr uint32_t kElements = 4;                    // of an array, which are variables, too

// Texels are numbered through all rows, so x = 3 in row 2 has the number 2 * 128 + 3 = 259.
// Texel(i, 0) thus gives the same as the x and y that i stands for, which is how the buffer is
// filled.
uint32_t Texel(uint32_t x, uint32_t y) { return (y * kPitch / 4 + x) * 0x9E3779B9; }

struct VariableType
{
    uint32_t bits;
    bool isFloat = false;

    bool operator==(const VariableType&) const = default;
    std::string Text() const { return bits == 8 ? "byte " : bits == 16 ? "half " : ""; }
    // The shift binds tighter than the mask: 8 bits keep ~0u >> 24, which is 0xFF. It cuts raw
    // bits and knows nothing of floats.
    uint32_t Keep(uint32_t number) const { return number & ~0u >> (32 - bits); }
    // Floats are small whole numbers without a sign.
    uint32_t Cut(uint32_t number) const { return isFloat ? number & 511 : Keep(number); }
    // Gives the bits that a register holds once the number has been converted to this type. Floats
    // take the lowest nine bits only, so 513 becomes 1.0, which is 0x3C00 as a half. Whole numbers
    // up to 511 fit a half exactly, so the rounding mode makes no difference.
    uint32_t BitsOf(uint32_t number) const
    {
        const auto value = static_cast<float>(Cut(number));
        return !isFloat     ? Keep(number)
               : bits == 16 ? static_cast<uint32_t>(RoundToBits(value, Type::F16, Rounding::Even))
                            : std::bit_cast<uint32_t>(value);
    }
};
constexpr VariableType kTypes[] = {{16}, {32}, {16, true}, {8}, {32, true}, {32}, {16}};

// Behind the variables are the elements, and then the place of a row in memory, whose type differs.
struct Variables
{
    // Two to six registers of four variables come before the array. Seed 7 gives 7 / 3 % 5 = 2, so
    // there are 16 variables in registers, elements 16 to 19, and the place at 20 and 21.
    explicit Variables(uint32_t seed) : seed(seed), elements(4 * (2 + seed / 3 % 5)) {}
    const uint32_t seed, elements;

    uint32_t Place() const { return elements + kElements; }
    uint32_t Count() const { return Place() + 2; }
    // The one more register is for the place of the row, whose x and y come right behind the
    // variables. The elements take none, as they lie in x0.
    uint32_t RegisterCount() const { return kFirst + elements / 4 + 1; }
    VariableType TypeOf(uint32_t variable) const
    {
        // Depending on the seed, the components of a register share a type or differ from each
        // other. All elements get the type of variable 0, because an index known only at run time
        // may pick any of them.
        const uint32_t reg = variable < elements ? variable / 4 + (seed / 7 % 2 != 0 ? variable % 4 : 0) : 0;
        return variable < Place() ? kTypes[(reg + seed) % std::size(kTypes)] : VariableType{8u << seed % 3};
    }
    std::string NameOf(uint32_t variable) const
    {
        if (variable >= elements && variable < Place())
            return TypeOf(variable).Text() + "x0[" + std::to_string(variable - elements) + "].x";
        // Skips the elements, so that the place lands in x and y of the register behind the last
        // variable.
        const uint32_t place = variable < elements ? variable : variable - kElements;
        return TypeOf(variable).Text() + "r" + std::to_string(kFirst + place / 4) + "." + "xyzw"[place % 4];
    }
};

struct LaneState
{
    // Mirrors r0.x, into which a lane mixes what it sees. The values are raw bits, cut to their
    // type, and each has the thread's time at which it last changed.
    uint32_t state;
    std::vector<uint32_t> values = {}, changed = {}; // when
};

// What every lane does with a number that it computes: it goes to a variable, or is mixed into the state.
struct Step
{
    // The text and the function that computes the number describe the same instructions, and must
    // be changed together. A step with a call has neither a variable nor a number.
    std::string text;
    std::optional<uint32_t> variable = {}, called = {};
    std::function<uint32_t(const struct Thread&, uint32_t lane)> number = {};
    bool choosesElement = false; // by the state's lowest bits, from the variable on

    // An array is one variable where lanes choose its elements.
    template <class Body>
    void ForEachChanged(Body body) const
    {
        for (uint32_t i = 0; variable && i < (choosesElement ? kElements : 1); ++i)
            body(*variable + i);
    }
};

// Thrown in the middle of a run when a lane reads what has no defined value. It carries the number
// of the statement, by which Follow has the step replaced.
struct ReadsNothing // that has a meaning
{
    uint32_t value; // of the statement
};

struct Function
{
    std::vector<Statement> first, rest;
};

// Turns the number of a statement into a step. The simulation, the search for changed variables
// and the writer each ask again instead of keeping steps, so StepFor has to give all of them the
// same answer. The text may be written only after Follow has returned, as replacements change the
// steps until then.
class Program
{
public:
    explicit Program(const KernelTarget& target) : variables(target.seed), width_(target.width)
    {
        // Each part has a seed of its own: seed 5 uses 20 and 21 for the first function, 22 and 23
        // for the second, and seed 6 goes on at 24.
        for (uint32_t i = 0; i < kFunctions; ++i)
            functions[i] = {StatementGenerator(target.seed * 4 + 2 * i).Block(1),
                            StatementGenerator(target.seed * 4 + 2 * i + 1).Block(0)};
    }
    Step StepFor(uint32_t value, uint32_t firstCallable) const;
    // Another one takes the place of a step that reads nothing.
    void Replace(uint32_t value) { ++trials_[value]; }

    const Variables variables;
    Function functions[kFunctions];

private:
    Step MakeRead(Draws& draws, uint32_t value, uint32_t variable, bool isKept) const;

    const uint32_t width_;
    std::map<uint32_t, uint32_t> trials_;
};

// Simulates one hardware thread, whose lanes go through the statements under masks. Its clock
// ticks whenever lanes do a step or meet behind a block, and comparing these times tells which
// values of other lanes can be relied on.
struct Thread
{
    const Program& program;
    uint32_t first;
    std::vector<LaneState> lanes = {};
    uint32_t time = 0, firstCallable = 0;
    std::array<std::array<uint32_t, 32>, 32> met = {}; // when each lane last stood where another one did

    uint32_t Read(uint32_t reader, uint32_t other, uint32_t variable, uint32_t value) const
    {
        // A change at the very time of the last meeting is fine, since both lanes did that step
        // together. Had they met at 5 and one of them changed the variable at 6, the other could
        // find either value in its register. At the start all times are 0, so first values can be
        // read.
        if (std::max(lanes[reader].changed[variable], lanes[other].changed[variable]) > met[reader][other])
            throw ReadsNothing{value};
        return lanes[other].values[variable];
    }

    template <class Body>
    void ForEachLane(uint32_t mask, Body body)
    {
        for (uint32_t i = 0; i < lanes.size(); ++i)
            if (mask >> i & 1)
                body(i);
    }
    // Has to come before the lanes of a step read, as those that are here together may read
    // whatever the others have now.
    void Meet(uint32_t mask)
    {
        ++time;
        ForEachLane(mask, [&](uint32_t i) { ForEachLane(mask, [&](uint32_t j) { met[i][j] = time; }); });
    }

    // Where ways meet, variables that one of them may have changed get another place.
    void Change(std::span<const Statement> block, uint32_t callable, std::set<uint32_t>& changed) const
    {
        for (const Statement& s : block) {
            Change(s.body, callable, changed);
            Change(s.otherwise, callable, changed);
            if (s.kind != Statement::kMix)
                continue;
            // Needs the same first callable function as the run, or a call would turn up here as a
            // plain number and its changes would be missed.
            const Step step = program.StepFor(s.value, callable);
            // Either part may change variables, also by calls of its own. The recursion ends
            // because a function calls only those with a higher number.
            if (step.called)
                for (const auto* part :
                     {&program.functions[*step.called].first, &program.functions[*step.called].rest})
                    Change(*part, *step.called + 1, changed);
            else
                step.ForEachChanged([&](uint32_t variable) { changed.insert(variable); });
        }
    }
    void MeetBehind(std::span<const Statement> block, uint32_t mask)
    {
        std::set<uint32_t> changed;
        Change(block, firstCallable, changed);
        // The new time is later than any meeting so far, and lanes that skipped the block get it,
        // too. Lanes outside the mask therefore can't read these variables until they meet again,
        // while those inside can from their next common step on.
        ++time;
        for (const uint32_t variable : changed)
            ForEachLane(mask, [&](uint32_t i) { lanes[i].changed[variable] = time; });
    }

    bool Has(uint32_t lane, uint32_t bits) const { return (lanes[lane].state & bits) != 0; }
    void Mix(uint32_t value, uint32_t mask) { Run(program.StepFor(value, firstCallable), mask); }
    void Run(const Step& step, uint32_t mask)
    {
        if (step.called) {
            const Function& function = program.functions[*step.called];
            // Only later functions can be called from here: the first may call the second, and the
            // second none. This rules out recursion.
            const uint32_t before = std::exchange(firstCallable, *step.called + 1);
            FollowTogether(function.first, *this, mask);
            // Looked at only behind the first part, which changes the states. Lanes with neither
            // of the two bits return early, as in the text of the function.
            uint32_t stays = 0;
            ForEachLane(mask, [&](uint32_t i) { stays |= uint32_t{Has(i, kReturns)} << i; });
            FollowTogether(function.rest, *this, stays);
            // The early returns join the others here. This must come before the old first callable
            // function is back, as the steps of the rest depend on it.
            MeetBehind(function.rest, mask);
            firstCallable = before;
            return;
        }
        Meet(mask);
        // All numbers are computed before any lane writes. Otherwise a lane would read what a
        // lower one has just written in the same step, if source and target are the same variable.
        std::vector<uint32_t> numbers(lanes.size());
        ForEachLane(mask, [&](uint32_t i) { numbers[i] = step.number(*this, i); });
        ForEachLane(mask, [&](uint32_t i) {
            LaneState& lane = lanes[i];
            if (!step.variable) {
                lane.state = lane.state * kFactor + numbers[i];
                return;
            }
            const uint32_t variable = *step.variable + (step.choosesElement ? lane.state % kElements : 0);
            lane.values[variable] = program.variables.TypeOf(variable).Keep(numbers[i]);
            // Marks all elements where the lane chose one, since the array counts as a single
            // variable. The time is that of the meeting above, so lanes that wrote together may
            // still read each other after they part.
            step.ForEachChanged([&](uint32_t changed) { lane.changed[changed] = time; });
        });
    }
};

// Has to multiply by kFactor, as Run does with the state.
constexpr char kMix[] = "MultiplyAddUInt r0.x = r0.x, 1664525, ";

// What another lane has in a variable of the same type. One in four reads a row of memory, whose place the
// first lane has. Threads of 32 lanes have no way to others.
Step Program::MakeRead(Draws& draws, uint32_t value, uint32_t variable, bool isKept) const
{
    const VariableType type = variables.TypeOf(variable);
    if (draws.Chance(4) || width_ == 32) {
        const uint32_t place = variables.Place();
        // The name of y adds just its last letter, which makes the operand end in xy. Both
        // components have the same type, so one prefix is enough.
        return {"ReadSurfaceRow r2.x = " + variables.NameOf(place) + variables.NameOf(place + 1).back() +
                    ", u1\n" + kMix + "r2.x\n",
                {},
                {},
                [=](const Thread& thread, uint32_t lane) {
                    // The place is that of lane 0, even if it waits elsewhere. With x at most 60
                    // bytes and 31 as the last lane, the texel is at most 15 + 31 = 46, well
                    // within the 128 of a row.
                    return Texel(thread.Read(lane, 0, place, value) / 4 + lane,
                                 thread.Read(lane, 0, place + 1, value));
                }};
    }
    // Looks from a random variable on, and round to the first one. It ends because the variable
    // asked for has the type itself.
    const auto another = [&] {
        for (uint32_t v = draws.Below(variables.Place());; v = (v + 1) % variables.Place())
            if (variables.TypeOf(v) == type)
                return v;
    };
    // The distance is from 1 to the width less one. The width is copied so that the function below
    // holds no pointer to the program.
    const uint32_t a = another(), b = another(), distance = 1 + draws.Below(width_ - 1), width = width_;
    const bool isRelative = draws.Chance();
    const std::string result = isKept ? variables.NameOf(variable) : type.Text() + "r2.x",
                      size = type.bits == 32 || draws.Chance() ? "" : std::to_string(type.bits),
                      lane = std::to_string(distance), from = result + " = " + variables.NameOf(a) + ", ";
    Step step = {!isRelative
                     ? "LaneRead" + size + " " + from + lane + "\n"
                     : (width == 16 && draws.Chance() ? "LaneWindow " : "LaneReadRelative" + size + " ") +
                           from + variables.NameOf(b) + ", " + lane + "\n",
                 {},
                 {},
                 [=](const Thread& thread, uint32_t reader) {
                     // Relative reads go on from a into b: with 8 lanes and a distance of 3, lane
                     // 2 reads lane 5 of a, and lane 6 reads lane 9 - 8 = 1 of b. Others read the
                     // same lane of a for all.
                     const uint32_t other = isRelative ? reader + distance : distance;
                     return thread.Read(reader, other % width, other < width ? a : b, value);
                 }};
    if (isKept)
        step.variable = variable;
    else
        step.text += kMix + result + "\n";
    return step;
}

// Draws depend only on the value and its trials, which makes the answer repeatable. The order of
// the draws is part of that: another one in between changes the kernels of all seeds.
Step Program::StepFor(uint32_t value, uint32_t firstCallable) const
{
    constexpr uint32_t kMostTrials = 12;
    const auto found = trials_.find(value);
    const uint32_t trials = found == trials_.end() ? 0 : found->second;
    Draws draws(value + trials);
    // Only reads from other lanes get replaced, so trials go on with that kind. After twelve of
    // them the step falls through to a plain number, which can't fail, so Follow comes to an end.
    const uint32_t kind = trials == 0 ? draws.Below(8) : 7, number = draws.Below(1 << 20);
    const uint32_t variable = draws.Below(variables.elements), place = variables.Place() + number % 2;
    const VariableType type = variables.TypeOf(variable);
    const std::string name = variables.NameOf(variable), text = std::to_string(number);
    if (kind == 0 && firstCallable < kFunctions) {
        const uint32_t called = firstCallable + number % (kFunctions - firstCallable);
        return {"Call #" + std::to_string(called) + "\n", {}, called};
    }
    if (kind == 1) // x lies at every fourth byte
        return {"ShiftRightLogical r2.x = r0.x, 5\nAnd " + variables.NameOf(place) + " = r2.x, " +
                    (number % 2 ? "7\n" : "60\n"),
                place,
                {},
                [=](const Thread& thread, uint32_t lane) {
                    // A state of 1000 gives 1000 >> 5 = 31, hence row 31 & 7 = 7, or byte 31 & 60
                    // = 28, which is texel 7. The masks keep the place inside the surface.
                    return thread.lanes[lane].state >> 5 & (number % 2 ? 7 : 60);
                }};
    if (kind == 2)
        return {(type.isFloat ? "UIntToFloat " : "MoveUInt ") + name + " = " +
                    std::to_string(type.Cut(number)) + "\n",
                variable,
                {},
                [=](const Thread&, uint32_t) { return type.BitsOf(number); }};
    if (kind == 3) {
        const bool choosesElement = number % 4 == 0;
        const uint32_t first = choosesElement ? variables.elements : variable;
        const VariableType written = variables.TypeOf(first);
        // The mask is what Cut leaves of all ones, 511 for floats and 255 for bytes, so that the
        // kernel cuts the state as BitsOf does. The state stays as it is, and r2.y picks the
        // element that Run picks.
        return {"And r2.x = r0.x, " + std::to_string(written.Cut(~0u)) + "\nAnd r2.y = r0.x, 3\n" +
                    (written.isFloat ? "UIntToFloat " : "MoveUInt ") +
                    (choosesElement ? written.Text() + "x0[r2.y].x" : name) + " = r2.x\n",
                first,
                {},
                [=](const Thread& thread, uint32_t lane) { return written.BitsOf(thread.lanes[lane].state); },
                choosesElement};
    }
    if (kind == 4)
        return {kMix + name + "\n", {}, {}, [=](const Thread& thread, uint32_t lane) {
                    // A lane's own value needs no check of times.
                    return thread.lanes[lane].values[variable];
                }};
    if (kind != 0 && trials < kMostTrials)
        return MakeRead(draws, value, variable, draws.Chance());
    return {kMix + text + "\n", {}, {}, [=](const Thread&, uint32_t) { return number; }};
}

// Writes the text for the statements that a thread follows. Its first callable function must be
// the one that the thread has there: 0 in the main program, and one more than its own number in a
// function.
class Writer : public BranchingText
{
public:
    Writer(const Program& program, uint32_t firstCounter, uint32_t firstCallable)
        : BranchingText("r1.x", firstCounter), program_(program), firstCallable_(firstCallable)
    {
    }
    std::string Mix(uint32_t value) const override { return program_.StepFor(value, firstCallable_).text; }

private:
    const Program& program_;
    const uint32_t firstCallable_;
};

// The first line of the kernel computes the same from v0.x.
uint32_t FirstState(uint32_t item) { return item * 40503 + 12345; }

// Replaces steps until all that lanes read has a meaning.
std::vector<Thread> Follow(Program& program, const std::vector<Statement>& statements, uint32_t width)
{
    // Begins again with fresh threads after each replacement, for another step may change the
    // states, and with them the ways that lanes take, and what was read before.
    for (;;) {
        std::vector<Thread> threads;
        try {
            for (uint32_t first = 0; first < kItems; first += width) {
                Thread& thread = threads.emplace_back(Thread{program, first});
                for (uint32_t i = 0; i < width; ++i) {
                    LaneState& lane = thread.lanes.emplace_back(LaneState{FirstState(first + i)});
                    for (uint32_t v = 0; v < program.variables.Count(); ++v)
                        lane.values.push_back(v < program.variables.Place()
                                                  ? program.variables.TypeOf(v).BitsOf(lane.state)
                                                  : 0);
                    // Resizing fills in zeros, so nothing has changed since the start.
                    lane.changed.resize(lane.values.size());
                }
                FollowTogether(statements, thread, ~0u >> (32 - width));
            }
            return threads;
        } catch (const ReadsNothing& read) {
            program.Replace(read.value);
        }
    }
}

std::string FaultOf(const std::vector<Statement>& statements, const KernelTarget& target)
{
    Program program(target);
    const Variables& variables = program.variables;
    // The threads refer to the program, which has to outlive them. This also settles the steps, so
    // no text may be written before.
    const std::vector<Thread> threads = Follow(program, statements, target.width);
    const uint32_t choice = target.seed * 0x27D4EB2F >> 8;
    const ManyValues many(target.seed, variables.RegisterCount(),
                          choice % 3 == 0 ? ManyValues::CountOf(target.seed) : 0);

    std::string begin = "MultiplyAddUInt r0.x = v0.x, 40503, 12345\n" + many.Begin("v0.x"), end;
    for (uint32_t v = 0; v < variables.Count(); ++v) {
        const VariableType type = variables.TypeOf(v);
        begin += v >= variables.Place()
                     ? "MoveUInt " + variables.NameOf(v) + " = 0\n"
                     : "And r2.x = r0.x, " + std::to_string(type.Cut(~0u)) + "\n" +
                           (type.isFloat ? "UIntToFloat " : "MoveUInt ") + variables.NameOf(v) + " = r2.x\n";
        // Mixes in every variable at the end, in the order in which the expected values are summed
        // up below, so that wrong ones show up even if no step read them.
        end += kMix + variables.NameOf(v) + "\n";
    }
    const std::string body = Writer(program, kFirstCounter, 0).Write(statements);
    std::string functions;
    for (uint32_t i = 0; i < kFunctions && body.find("Call") != body.npos; ++i) {
        Writer function(program, kFirstCounter + 4 + 2 * i, i + 1);
        // The Return in front ends what comes before, first the main program and then the function
        // above. The last function gets its own at the end of the text.
        functions += "Return\nLabel #" + std::to_string(i) + "\n" +
                     function.Write(program.functions[i].first) + "And r1.x = r0.x, " +
                     std::to_string(kReturns) + "\nIf.Zero r1.x\nReturn\nEndIf\n" +
                     function.Write(program.functions[i].rest);
    }

    KernelClient client(target.family);
    client.level = target.level;
    // Half of the choices leave just 20 to 35 registers.
    if (choice / 4 % 2 == 0) // so that variables wait in memory
        client.LimitRegisters(20 + choice / 16 % 16, target.width);
    client.kernel->SetRequiredSimdWidth(target.width);
    client.DeclareItems(kItems);
    client.kernel->DeclareTemporaryRegisters(variables.RegisterCount() + many.RegisterCount());
    client.kernel->DeclareIndexedTemporaryArray(0, kElements);
    client.kernel->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    client.Write(begin + body + end + many.End("r0.x") +
                 "ShiftLeft r2.x = v0.x, 2\nStoreRaw u0.x = r2.x, r0.x\n" + functions +
                 (functions.empty() ? "" : "Return"));
    if (!Ok(client.Compile()))
        return "no kernel for\n" + body + functions;
    client.groupSize = {kItems, 1, 1};
    client.Buffer(0) = Surface::Zeros(4 * kItems);
    std::vector<uint32_t> texels(kRows * kPitch / 4);
    for (uint32_t i = 0; i < texels.size(); ++i)
        texels[i] = Texel(i, 0);
    client.Buffer(1) = Surface::Buffer(texels);
    client.Buffer(1).pitch = kPitch;
    client.mayCopyUndefined = true;
    client.Run({1, 1, 1});
    for (const Thread& thread : threads)
        for (uint32_t i = 0; i < target.width; ++i) {
            // Does what the end of the kernel does: first the variables by number, then the many
            // values. Lane i of a thread is taken to run the item that is i behind its first.
            uint32_t expected = thread.lanes[i].state;
            for (const uint32_t number : thread.lanes[i].values)
                expected = expected * kFactor + number;
            expected = many.Follow(thread.first + i, expected);
            if (const uint32_t found = client.Buffer(0).Dword(thread.first + i); found != expected) {
                std::ostringstream fault;
                fault << "item " << thread.first + i << " has " << found << " instead of " << expected
                      << " after\n"
                      << body << functions;
                return fault.str();
            }
        }
    return "";
}

TEST(OpenCLRandomWaiting, FindWhatOthersHad) { ExpectRandomKernelsToWork(24, FaultOf); }

} // namespace
} // namespace OXA::TestTools
