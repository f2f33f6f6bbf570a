// Random programs of Direct3D 9, in both stages, compute what a small interpreter of their text does.
#include "frontend/damaged_bytecode.h"
#include "frontend/direct3d9_client.h"
#include "frontend/random_shaders.h"
#include "ir/constants.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

#include <cmath>
#include <functional>
#include <optional>
#include <random>
#include <sstream>

namespace OXA::TestTools {
namespace {

// Draws shader assembly at random and, from the same draws, builds closures that carry out its
// meaning on a State, so that the output of compiled kernels can be held against theirs. Generator
// extends its text while it returns a Step for what it wrote; ProgramOf then adds declarations,
// initial values and a closing sum, and InOlderModel and WithHalves may rewrite the whole. The
// closures run before anything is compiled, and a program whose result rounding could change is
// skipped. They run twice, for an upper and a lower row of pixels. A second test damages the
// assembled tokens and expects no particular result.
constexpr uint32_t kTemporaries = 4;
// These are r4 to r6. One channel of r7 for each of them says whether it has a value, which leaves
// r8 for kFraction.
constexpr uint32_t kKept =
    3; // further ones, without a value until a branch, a round or a call gives them one
constexpr uint32_t kFraction = kTemporaries + kKept + 1; // behind the register that tells of these
// The values are bits, so that a row of a table can name several models at once and Choose can
// test it with a single "and".
enum Models
{
    First = 1,  // ps_1_4
    Vertex = 2, // vs_3_0
    Pixel = 4,  // ps_3_0
    Last = Vertex | Pixel,
    AnyPixel = First | Pixel,
    Both = First | Last,
};

// A block at depth kDepth holds nothing nested, which ends the recursion of the generator. The
// other number bounds the steps of one block, which has at least one.
constexpr uint32_t kDepth = 2, kMostSteps = 5;
constexpr Vec4 kInputs[] = {{0.5f, -2, 3, 0.25f}, {2, 0.25f, -1, 1.5f}}; // v1, v2
// Behind them lie others, of which programs may choose one at run time.
constexpr uint32_t kLastChosenInput = 9;
// Gives each register other values, so that a wrong index shows in the result. Register 3 holds
// {-2, 1.5, 0, 0.25} and register 9 holds {4, 4.5, -6, 0.25}. The last register is 9 because a
// source names v2 at most and an address register adds 7 at most.
Vec4 ChosenInput(uint32_t number)
{
    const auto first = static_cast<float>(number);
    return {first - 5, 0.5f * first, 3 - first, 0.25f};
}
// AnyTarget starts at one of the first three of them and adds an address of at most 7, so that the
// highest index is 2 + 7 = 9 and ten outputs suffice.
constexpr uint32_t kFirstChosenOutput = 2, kChosenOutputs = 10; // of vertices
// Generated text relies on two of these channels: c0.z is its 0 and c0.x its 1. The temporaries
// start as copies of the four rows, both in State and in the text of ProgramOf.
constexpr Vec4 kConstants[] = {
    {1, 2, 0, 0.5f}, {-0.5f, 0.25f, -1, 1}, {3, 0.5f, 2, 1}, {0, 1, 0, -2}}; // c0...

// Where ps_3_0 samples: the upper and the lower pixels have other texels. The sampler takes one coordinate
// for the colour of its key.
constexpr Vec4 kPlaces[] = {{0.25f, 0.125f, -1, 2}, {0.5f, 0.125f, -1, 2}}; // v3
constexpr uint32_t kPlaceInput = 3;
constexpr uint32_t kTextures = 4; // with the key of their number
// The width and the height, from which Sample derives half a texel: 0.5 / 64 across and 0.5 / 32
// down.
constexpr uint32_t kTexels[] = {64, 32};
// The test gives the same scale to its textures, so that a component in the interpreter and one
// that a kernel samples agree.
constexpr float kKeyedPlace = 0.5f, kTexelScale = 1.0f / 256;

// What the client has its samplers do, for each texture. Kernels that are cached learn of it later.
enum SamplerMode : uint32_t
{
    kPlain,
    kCompares,
    kGathers,
};

// Everything that a Step may read or change. The test makes one for each row of pixels, and Pair
// copies it whole to let two instructions start from the same values.
struct State
{
    uint32_t row = 0;
    // Indexed by sampler slot, not by the number of the texture. Null means that the client
    // changes nothing about its samplers, and just then Sample takes colour keys into account.
    const uint32_t* samplerModes = nullptr;
    bool isCached = false;
    bool isDiscarded = false;
    bool hasNeighbours = false; // wherever they count
    Vec4 temporaries[kTemporaries] = {kConstants[0], kConstants[1], kConstants[2], kConstants[3]};
    std::array<std::optional<Vec4>, kKept> kept = {};
    std::array<Vec4, kChosenOutputs> outputs = {}; // that are chosen
    std::array<bool, 4> predicate = {};
    uint32_t loopRegister = 0;
    std::array<uint32_t, 4> address = {};
    bool isBroken = false; // until the end of the innermost loop
    // Turns false with the first operation whose result may be rounded, such as a reciprocal, and
    // stays so for the rest of the program.
    bool isExact = true;
    bool fitsHalves = true; // all that is computed, and what it comes from
    // Not where rounding decides about a result.
    bool isCertain = true;

    // Compares for the program and also judges whether a kernel must come to the same answer.
    // Equal values are fine while all has been exact; otherwise they must differ by more than
    // 0.001. So 0.5 against 0.5004 makes the program uncertain, and so does a value that is not a
    // number. Some callers want just this judgement and drop the answer.
    bool IsLess(float a, float b)
    {
        isCertain &= (isExact && a == b) || std::abs(a - b) > 1e-3f;
        return a < b;
    }
};

using Step = std::function<void(State&)>;
using Read = std::function<Vec4(const State&)>;

// One row of the instruction table: how to write the operation and how to compute it. Its compute
// gets three values whatever the number of sources, with zeros for those that the text lacks, and
// may lower the certainty of the state.
struct Operation
{
    const char* name;
    Models models;
    uint32_t sources;
    std::function<Vec4(State&, const Vec4* values)> compute;
    uint32_t scalars = 0;     // a bit for each source with one channel
    uint32_t mask = 15;       // that the result may have
    bool isWhole = false;     // or must have
    // Text for operands that Source does not draw. Their values are either built into compute, as
    // the matrix at c0 is, or don't matter to it.
    const char* further = ""; // sources
};

// Makes an operation on whole vectors from one on single channels. The component gets all three
// sources, and those beyond the operation's own are 0.
template <class Component>
std::function<Vec4(State&, const Vec4*)> Each(Component component)
{
    return [component](State& state, const Vec4* from) {
        Vec4 result;
        for (uint32_t c = 0; c < 4; ++c)
            result[c] = component(state, from[0][c], from[1][c], from[2][c]);
        return result;
    };
}

// Of one channel, where the result is neither wild nor without a value.
template <float function(float)>
Vec4 Scalar(State& state, const Vec4* from)
{
    // The first channel is enough, since these operations set the scalars bit and Source then
    // repeats one channel four times.
    const float value = function(from[0][0]);
    state.isExact = false;
    // A source close to 0 would make a reciprocal or a logarithm magnify small errors. A result
    // that is not a number fails the second comparison and thereby also makes the program
    // uncertain.
    state.isCertain &= std::abs(from[0][0]) > 0.01f && std::abs(value) < 100;
    return {value, value, value, value};
}

template <uint32_t channels>
Vec4 Dot(State&, const Vec4* from)
{
    float sum = 0;
    for (uint32_t c = 0; c < channels; ++c)
        sum += from[0][c] * from[1][c];
    return {sum, sum, sum, sum};
}

// The highlight is y to the power of w and counts where x isn't negative. For {2, 0.25, -1, 1.5}
// it is 0.125, which gives {1, 2, 0.125, 1}. With x at 0, or y at most 0.05 while x isn't
// negative, the program counts as uncertain, which also covers powers of negative numbers.
Vec4 Light(State& state, const Vec4* from)
{
    const auto [x, y, z, w] = from[0];
    const bool isLit = !state.IsLess(x, 0);
    const float highlight = isLit ? std::pow(y, w) : 0;
    state.isCertain &= !isLit || (y > 0.05f && highlight < 100 && x > 0);
    state.isExact = false;
    return {1, std::max(x, 0.0f), highlight, 1};
}

// The length comes from three channels but divides all four, so that w changes too. A vector
// nearly without length makes the program uncertain, since the quotients would be wild.
Vec4 Normalize(State& state, const Vec4* from)
{
    const auto [x, y, z, w] = from[0];
    const float length = std::sqrt(x * x + y * y + z * z);
    state.isCertain &= length > 0.05f;
    state.isExact = false;
    return {x / length, y / length, z / length, w / length};
}

// With the first constants.
template <uint32_t channels>
Vec4 Transform(State&, const Vec4* from)
{
    // Computes all four rows, even for the operations that write fewer; their mask drops the rest.
    // For {0, 1, 0, -2} the first row gives 2 - 1 = 1 with four channels and 2 with three.
    Vec4 result = {};
    for (uint32_t row = 0; row < 4; ++row)
        for (uint32_t c = 0; c < channels; ++c)
            result[row] += from[0][c] * kConstants[row][c];
    return result;
}

// The lambdas hold no state of their own, and the steps keep references to these rows, which live
// as long as the program. Where a row has a narrower mask, Arithmetic cuts the drawn one to it.
const Operation kOperations[] = {
    {"mov", Both, 1, Each([](State&, float a, float, float) { return a; })},
    {"abs", Last, 1, Each([](State&, float a, float, float) { return std::abs(a); })},
    {"frc", Last, 1, Each([](State& state, float a, float, float) {
         // Called for its effect on the certainty: just below a whole number the fraction is
         // almost 1, just above it almost 0, so that a small error would show as a large one.
         state.IsLess(a, std::round(a));
         return a - std::floor(a);
     })},
    {"add", Both, 2, Each([](State&, float a, float b, float) { return a + b; })},
    {"sub", Both, 2, Each([](State&, float a, float b, float) { return a - b; })},
    {"mul", Both, 2, Each([](State&, float a, float b, float) { return a * b; })},
    {"min", Last, 2, Each([](State&, float a, float b, float) { return std::min(a, b); })},
    {"max", Last, 2, Each([](State&, float a, float b, float) { return std::max(a, b); })},
    {"dp3", Both, 2, Dot<3>},
    {"dp4", Both, 2, Dot<4>},
    {"mad", Both, 3, Each([](State&, float a, float b, float c) { return a * b + c; })},
    {"lrp", Both, 3, Each([](State&, float a, float b, float c) { return a * (b - c) + c; })},
    {"rcp", Last, 1, Scalar<[](float a) { return 1 / a; }>, 1},
    {"rsq", Last, 1, Scalar<[](float a) { return 1 / std::sqrt(std::abs(a)); }>, 1},
    {"exp", Last, 1, Scalar<[](float a) { return std::exp2(a); }>, 1},
    {"log", Last, 1, Scalar<[](float a) { return std::log2(std::abs(a)); }>, 1},
    {"expp", Vertex, 1, Scalar<[](float a) { return std::exp2(a); }>, 1},
    {"logp", Vertex, 1, Scalar<[](float a) { return std::log2(std::abs(a)); }>, 1},
    {"pow", Last, 2,
     [](State& state, const Vec4* from) {
         // The base loses its sign first, so that a negative one has a power as well. Both sources
         // are scalars, hence the 3 in this row.
         const float value = std::pow(std::abs(from[0][0]), from[1][0]);
         state.isCertain &= std::abs(from[0][0]) > 0.05f && value < 100;
         state.isExact = false;
         return Vec4{value, value, value, value};
     },
     3},
    {"sincos", Last, 1,
     [](State& state, const Vec4* from) {
         // Larger angles make the program uncertain. The cosine goes to x and the sine to y, and
         // the mask of 3 keeps the other channels from being written.
         state.isCertain &= std::abs(from[0][0]) < 3;
         state.isExact = false;
         return Vec4{std::cos(from[0][0]), std::sin(from[0][0])};
     },
     1, 3},
    {"crs", Last, 2,
     [](State&, const Vec4* from) {
         // The product has three channels; the mask of 7 leaves w of the target as it was.
         const Vec4 &a = from[0], &b = from[1];
         return Vec4{a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
     },
     0, 7},
    {"nrm", Last, 1, Normalize, 0, 15, true},
    {"m4x4", Last, 1, Transform<4>, 0, 15, true, ", c0"},
    {"m4x3", Last, 1, Transform<4>, 0, 7, true, ", c0"},
    {"m3x4", Last, 1, Transform<3>, 0, 15, true, ", c0"},
    {"m3x3", Last, 1, Transform<3>, 0, 7, true, ", c0"},
    {"m3x2", Last, 1, Transform<3>, 0, 3, true, ", c0"},
    {"slt", Vertex, 2,
     Each([](State& state, float a, float b, float) { return state.IsLess(a, b) ? 1.0f : 0; })},
    {"sge", Vertex, 2,
     Each([](State& state, float a, float b, float) { return state.IsLess(a, b) ? 0.0f : 1; })},
    {"sgn", Vertex, 1, Each([](State& state, float a, float, float) {
         // IsLess has to come first, as it also judges the values close to 0, where the three
         // possible results lie next to each other. The two further operands in the text have no
         // part in the result.
         return state.IsLess(a, 0) ? -1.0f : a == 0 ? 0 : 1;
     }),
     0, 15, false, ", r0, r0"},
    {"dst", Vertex, 2,
     [](State&, const Vec4* from) {
         // Each channel has its own rule: a constant 1, the product of both y, z of the first
         // source and w of the second.
         return Vec4{1, from[0][1] * from[1][1], from[0][2], from[1][3]};
     }},
    {"lit", Vertex, 1, Light},
    {"dp2add", Pixel, 3,
     [](State&, const Vec4* from) {
         // The last source is a scalar, which bit 2 of the 4 in this row says, so that its first
         // channel stands for all.
         const float sum = from[0][0] * from[1][0] + from[0][1] * from[1][1] + from[2][0];
         return Vec4{sum, sum, sum, sum};
     },
     4},
    {"cmp", AnyPixel, 3,
     Each([](State& state, float a, float b, float c) { return state.IsLess(a, 0) ? c : b; })},
    {"cnd", First, 3,
     Each([](State& state, float a, float b, float c) { return state.IsLess(0.5f, a) ? b : c; })},
};

// Multiplies by the factor, then adds the addend: "_bx2" turns 0.75 into 2 * 0.75 - 1 = 0.5. For
// shifts the addend is 0 and Arithmetic does not read it.
struct Change
{
    const char* name;
    Models models;
    float factor, addend;
};
// Source recognizes this modifier by the address of the array, not by its characters, so the table
// below must refer to this very array.
constexpr char kComplement[] = "1-"; // stands in front, in place of a sign
// The first row suits every model. Choose relies on such a row, as it draws until one fits.
constexpr Change kModifiers[] = {{"", Both, 1, 0},
                                 {"_bias", First, 1, -0.5f},
                                 {"_bx2", First, 2, -1},
                                 {"_x2", First, 2, 0},
                                 {kComplement, First, -1, 1}};
constexpr Change kShifts[] = {{"", Both, 1, 0},         {"_x2", First, 2, 0},    {"_x4", First, 4, 0},
                              {"_x8", First, 8, 0},     {"_d2", First, 0.5f, 0}, {"_d4", First, 0.25f, 0},
                              {"_d8", First, 0.125f, 0}};

// The parameter U in the third place means that the last coordinate has no role of its own, since
// U is set from the first coordinate anyway. Sample tests for this value before it sets the
// parameter.
constexpr struct
{
    const char* name;
    SampleLevel level;
    SampleParameter fourth = SampleParameter::U; // what the last coordinate is, beside one
    bool isProjected = false;
} kSamples[] = {{"texld", SampleLevel::Implicit},
                {"texldp", SampleLevel::Implicit, SampleParameter::U, true},
                {"texldb", SampleLevel::Biased, SampleParameter::Bias},
                {"texldl", SampleLevel::Given, SampleParameter::Level},
                {"texldd", SampleLevel::Gradients}}; // whatever the client has its sampler do

// Tells the outcome for each of the three ways in which two numbers can compare, so that Relation
// needs no code for single operators.
constexpr struct
{
    const char* name;
    bool less, equal, greater;
} kComparisons[] = {{"gt", false, false, true}, {"eq", false, true, false}, {"ge", false, true, true},
                    {"lt", true, false, false}, {"ne", true, false, true},  {"le", true, true, false}};

// Every method that returns a Step, a Read or a Condition also appends the matching text at once.
// The order of the calls is therefore the order of the operands in the text, and calls must not be
// swapped. What they return holds copies and references to constant tables, so it does not depend
// on the generator later.
class Generator : Draws
{
public:
    // The first slot is drawn so that all kTextures slots lie within the samplers. It uses the
    // parameter rather than models_, because that member is declared later and has no value yet at
    // this point.
    Generator(Models models, uint32_t seed)
        : Draws(seed),
          firstTexture(models == Pixel ? seed / 7 % (SD3D9PixelCompileInput::kSamplers - kTextures + 1) : 0),
          models_(models)
    {
    }

    const uint32_t firstTexture; // of kTextures, with their samplers
    std::string text, subroutines;
    // Becomes final when Program has returned. The test reads it after that, to decide whether
    // samples may rely on differences between neighbours.
    bool samplesApart = false;  // where neighbours may have gone another way
    // Must be set before Program is called, since Sample looks at it while it generates.
    uint32_t ignoredLevels = 0; // a bit for each texture whose levels only the hardware chooses

    // Most programs end with calls, which find what earlier ones have left.
    Step Program()
    {
        // The main block comes first, so that calls behind it find the temporaries, predicates and
        // kept registers that it has left. Three of four programs outside the first models get two
        // to four calls.
        std::vector<Step> steps = {Block(0)};
        for (uint32_t calls = models_ != First && Below(4) != 0 ? 2 + Below(3) : 0; calls > 0; --calls)
            steps.push_back(Call(1));
        return InTurn(steps);
    }

private:
    // One to five steps, each nested with a chance of one in five while the depth allows it. The
    // first models have no flow control, and get a pair of instructions in place of a nested
    // block.
    Step Block(uint32_t depth)
    {
        std::vector<Step> steps;
        for (uint32_t count = 1 + Below(kMostSteps); count > 0; --count)
            steps.push_back(depth == kDepth || Below(5) != 0 ? Instruction()
                            : models_ == First               ? Pair()
                                                             : Nested(depth + 1));
        return InTurn(steps);
    }

    // Stops as soon as a step has set isBroken. Blocks that enclose this one stop in the same way,
    // up to the Loop that clears the flag. The steps are copied into the closure.
    static Step InTurn(const std::vector<Step>& steps)
    {
        return [steps](State& state) {
            for (auto step = steps.begin(); step != steps.end() && !state.isBroken; ++step)
                (*step)(state);
        };
    }

    static std::string MaskText(uint32_t mask)
    {
        std::string channels;
        for (uint32_t c = 0; c < 4; ++c)
            if (mask >> c & 1)
                channels += "xyzw"[c];
        return channels;
    }

    // Draws again until a row fits the model. It would not return for a table without such a row.
    template <class Row, size_t rows>
    const Row& Choose(const Row (&table)[rows])
    {
        for (;;)
            if (const Row& row = table[Below(rows)]; row.models & models_)
                return row;
    }

    // Without an index the name is plain, as "c2". With the loop register it is "c[aL + 2]", and
    // with an address in channel 1 "c[a0.y + 2]".
    static std::string NameOf(char kind, uint32_t number, bool isIndexed, std::optional<uint32_t> addressed)
    {
        if (!isIndexed && !addressed)
            return kind + std::to_string(number);
        return kind + (isIndexed ? std::string("[aL") : std::string("[a0.") + "xyzw"[*addressed]) + " + " +
               std::to_string(number) + "]";
    }

    // Appends one operand and returns how to read it. Ten numbers are drawn alike: 0 to 3 are
    // temporaries, 4 and 5 inputs, 6 to 9 constants. For a scalar, one channel is repeated in all
    // four.
    Read Source(bool isScalar = false)
    {
        constexpr char kChannels[] = "xyzw";
        const uint32_t number = Below(kTemporaries + 6);
        // Wraps round for temporaries and inputs. That does no damage, because the reader below
        // decides about these two before it looks at the row of a constant.
        const uint32_t constant = number - kTemporaries - 2;
        const bool isInput = number >= kTemporaries && number < kTemporaries + 2;
        // Just inputs and constants can be chosen at run time. The loop register needs a counting
        // loop around it, and address registers exist here for vertices alone.
        const bool isIndexed = number >= kTemporaries && hasLoopRegister_ && Below(2);
        const bool isAddressed = number >= kTemporaries && models_ == Vertex && !isIndexed && Below(3) == 0;
        const uint32_t addressed = Below(4);
        const Change& modifier = Choose(kModifiers);
        const bool isComplement = modifier.name == kComplement, isNegated = !isComplement && Below(4) == 0,
                   isAbsolute = models_ != First && Below(6) == 0;
        std::array<uint32_t, 4> swizzle = {0, 1, 2, 3};
        if (isScalar || Below(3) == 0)
            swizzle.fill(Below(4));
        else if (Below(2))
            for (uint32_t& channel : swizzle)
                channel = Below(4);
        text += isNegated ? " -" : isComplement ? " 1-" : " ";
        // The first models begin with v0, the others with v1, as v0 is the position of vertices.
        // The same two rows of kInputs stand behind both, hence the two ways to index them below.
        const uint32_t input = number - kTemporaries + (models_ != First);
        const char kind = number < kTemporaries ? 'r' : isInput ? 'v' : 'c';
        text += NameOf(kind,
                       number < kTemporaries ? number
                       : isInput             ? input
                                             : constant,
                       isIndexed, isAddressed ? std::optional(addressed) : std::nullopt);
        text += isAbsolute ? "_abs." : isComplement ? "." : modifier.name + std::string(".");
        for (const uint32_t channel : swizzle)
            text += kChannels[channel];
        // The members are left out of the capture: the models are copied, and the modifier is a
        // row of a constant table.
        return [=, &modifier, models = models_](const State& state) {
            const uint32_t added = isIndexed     ? state.loopRegister
                                   : isAddressed ? state.address[addressed]
                                                 : 0,
                           row = constant + added, reg = input + added;
            // The order of these cases matters. An index may lead from v1 or v2 to registers
            // behind them, where pixels have their place in v3 and ChosenInput gives the others.
            // Constants behind c3 are 0, as the test fills its buffer with zeros there.
            const Vec4 from = number < kTemporaries                              ? state.temporaries[number]
                              : isInput && models == First                       ? kInputs[reg]
                              : isInput && reg <= 2                              ? kInputs[reg - 1]
                              : isInput && models == Pixel && reg == kPlaceInput ? kPlaces[state.row]
                              : isInput                                          ? ChosenInput(reg)
                              : row < std::size(kConstants)                      ? kConstants[row]
                                                                                 : Vec4{};
            Vec4 values;
            for (uint32_t c = 0; c < 4; ++c) {
                // The modifier applies first, then the absolute value and last the sign, so that
                // "-r0_abs" is at most 0.
                const float value = from[swizzle[c]] * modifier.factor + modifier.addend,
                            positive = isAbsolute ? std::abs(value) : value;
                values[c] = isNegated ? -positive : positive;
            }
            return values;
        };
    }

    // Each test draws anew, so a kind further down gets what those above leave. The first models
    // go straight to arithmetic. Slopes are drawn where neighbouring pixels surely run the same
    // instructions, since a slope is a difference between them.
    Step Instruction()
    {
        if (models_ != First && Below(6) == 0)
            return Comparison();
        if (models_ != First && Below(8) == 0)
            return Keep();
        if (models_ != First && Below(12) == 0)
            return Floor();
        if (isInLoop_ && Below(8) == 0)
            return Break();
        if (models_ == Vertex && Below(10) == 0)
            return Address();
        if (models_ == Pixel && Below(6) == 0)
            return Below(4) == 0 ? Kill() : !isApart_ && Below(2) ? Slope() : Sample();
        return Arithmetic(AnyMask());
    }

    // Some instructions run for the channels that a predicate chooses, or for all by one of its channels.
    using Guard = std::function<bool(const State&, uint32_t channel)>;
    // Must be called before the name of the instruction is appended, as the predicate stands in
    // front of it. Three of four instructions get none. A replicated predicate applies one channel
    // to the whole instruction; otherwise each channel has its own.
    Guard AnyGuard()
    {
        if (models_ == First || Below(4) != 0)
            return [](const State&, uint32_t) { return true; };
        const bool isInverted = Below(2), isReplicated = Below(3) == 0;
        const uint32_t chosen = Below(4);
        text += std::string(isInverted ? "(!p0" : "(p0") + (isReplicated ? "." + MaskText(1 << chosen) : "") +
                ") ";
        return [=](const State& state, uint32_t channel) {
            return state.predicate[isReplicated ? chosen : channel] != isInverted;
        };
    }
    // All channels half of the time, otherwise a number from 1 to 15, so that no mask is empty.
    uint32_t AnyMask() { return Below(2) ? 15 : 1 + Below(15); }
    std::array<uint32_t, 4> AnySwizzle()
    {
        std::array<uint32_t, 4> swizzle = {0, 1, 2, 3};
        if (Below(2))
            for (uint32_t& channel : swizzle)
                channel = Below(4);
        text += ".";
        for (const uint32_t channel : swizzle)
            text += "xyzw"[channel];
        return swizzle;
    }

    // Pixels with a negative channel.
    Step Kill()
    {
        const Guard guard = AnyGuard();
        const uint32_t number = Below(kTemporaries), mask = AnyMask();
        text += "texkill r" + std::to_string(number) + "." + MaskText(mask) + "\n";
        return [=](State& state) {
            for (uint32_t c = 0; c < 4; ++c) {
                if (!(mask >> c & 1) || !guard(state, c))
                    continue;
                const float value = state.temporaries[number][c];
                // The flag only gathers; the remaining steps still run and may still make the
                // program uncertain.
                state.isDiscarded |= value < 0;
                // Even an exact 0 counts as uncertain here, unlike in IsLess.
                state.isCertain &= std::abs(value) > 1e-3f;
            }
        };
    }

    // There is no operation for it.
    Step Floor()
    {
        const uint32_t target = Below(kTemporaries), mask = AnyMask();
        // The text so far is set aside to catch the operand alone, for it has to appear twice:
        // once in "frc" and once in "sub".
        const std::string before = std::exchange(text, ""), fraction = "r" + std::to_string(kFraction);
        const Read from = Source();
        // A value less its fraction is its floor: -0.5 has the fraction 0.5 and gives -1. The
        // fraction goes to a register of its own, because the target may also be the source, which
        // the second instruction reads again.
        text = before + "frc " + fraction + "," + text + "\nsub r" + std::to_string(target) + "." +
               MaskText(mask) + "," + text + ", " + fraction + "\n";
        return [=](State& state) {
            const Vec4 values = from(state);
            for (uint32_t c = 0; c < 4; ++c) {
                if (!(mask >> c & 1))
                    continue;
                // Near a whole number the floor jumps by 1, so a value that close must be exact.
                state.IsLess(values[c], std::round(values[c]));
                state.temporaries[target][c] = std::floor(values[c]);
            }
        };
    }

    // Of the places, between pixels.
    Step Slope()
    {
        const Guard guard = AnyGuard();
        const uint32_t target = Below(kTemporaries), mask = AnyMask();
        const bool isVertical = Below(4) != 0, isCut = Below(4) == 0, isNegated = Below(3) == 0,
                   isAbsolute = Below(3) == 0;
        text += std::string(isVertical ? "dsy" : "dsx") + (isCut ? "_sat r" : " r") + std::to_string(target) +
                "." + MaskText(mask) + (isNegated ? ", -v3" : ", v3") + (isAbsolute ? "_abs" : "");
        const std::array<uint32_t, 4> swizzle = AnySwizzle();
        text += "\n";
        return [=](State& state) {
            for (uint32_t c = 0; c < 4; ++c) {
                if (!(mask >> c & 1) || !guard(state, c))
                    continue;
                // The absolute value applies at both ends before they are subtracted, and the sign
                // to the difference. Of the channels of v3 only x differs between the rows, from
                // 0.25 to 0.5, which gives 0.25. Negated and cut, this becomes 0.
                const float from = kPlaces[0][swizzle[c]], to = kPlaces[1][swizzle[c]],
                            step = isAbsolute ? std::abs(to) - std::abs(from) : to - from,
                            slope = !isVertical ? 0
                                    : isNegated ? -step
                                                : step;
                state.temporaries[target][c] = isCut ? std::clamp(slope, 0.0f, 1.0f) : slope;
            }
        };
    }

    // Appends a sampling instruction and returns a step that predicts its texel. The prediction is
    // a SampleRequest with the parameters that the kernel should send, whose components stand for
    // the colour. What the client has its sampler do changes the request, not the text.
    Step Sample()
    {
        const Guard guard = AnyGuard();
        const auto& kind = kSamples[Below(std::size(kSamples))];
        const uint32_t target = Below(kTemporaries), texture = Below(2) ? Below(kTextures) : 0,
                       mask = AnyMask();
        const uint32_t slot = firstTexture + texture;
        const bool isNegated = Below(6) == 0, isAbsolute = Below(6) == 0;
        text += kind.name + std::string(" r") + std::to_string(target) + "." + MaskText(mask) +
                (isNegated ? ", -v3" : ", v3") + (isAbsolute ? "_abs" : "");
        // Two swizzles are drawn, in the order of the text: this one picks the coordinates, and
        // the one behind the sampler picks channels of the texel.
        const std::array<uint32_t, 4> swizzle = AnySwizzle();
        text += ", s" + std::to_string(slot);
        const std::array<uint32_t, 4> order = AnySwizzle(); // of the texel's channels
        const bool hasGradients = kind.level == SampleLevel::Gradients;
        uint32_t moves[2] = {};
        for (uint32_t along = 0; along < 2 && hasGradients; ++along)
            text += ", c" + std::to_string(moves[along] = Below(std::size(kConstants)));
        text += "\n";
        const bool hasIgnoredLevel =
            (ignoredLevels >> texture & 1) && kind.level != SampleLevel::Implicit && !hasGradients;
        // Without given gradients or a usable level, the hardware needs the coordinates of
        // neighbouring pixels. Where those may have gone another way they can't be predicted, so
        // the test then turns such differences off on both sides.
        samplesApart |= isApart_ && !hasGradients && (kind.level != SampleLevel::Given || hasIgnoredLevel);
        return [=, &kind](State& state) {
            const auto coordinateAt = [&](uint32_t row, uint32_t c) {
                const float place = kPlaces[row][swizzle[c]], positive = isAbsolute ? std::abs(place) : place;
                return isNegated ? -positive : positive;
            };
            const auto coordinate = [&](uint32_t c) { return coordinateAt(state.row, c); };
            // How far a coordinate moves from the upper to the lower row. Each end is divided by
            // its own last coordinate before the subtraction: with x over w this is 0.5 / 2 - 0.25
            // / 2 = 0.125. No channel of kPlaces is 0, so the division has a result.
            const auto moveOf = [&](uint32_t c) {
                const auto at = [&](uint32_t row) {
                    return coordinateAt(row, c) / (kind.isProjected ? coordinateAt(row, 3) : 1);
                };
                return at(1) - at(0);
            };
            const float divisor = kind.isProjected ? coordinate(3) : 1, u = coordinate(0) / divisor;
            // Given gradients leave the client's wish aside. So does an uncached gather with a
            // given level in the next lines, which is expected as a plain sample.
            uint32_t mode = state.samplerModes && !hasGradients ? state.samplerModes[slot] : kPlain;
            if (mode == kGathers && !state.isCached && kind.level == SampleLevel::Given)
                mode = kPlain;
            // A level is dropped just for plain samples that don't come from the cache. The
            // request then becomes an implicit one, and the last coordinate is not sent.
            const bool ignoresLevel = hasIgnoredLevel && mode == kPlain && !state.isCached;
            const SampleLevel level = ignoresLevel ? SampleLevel::Implicit : kind.level;
            // Texture 0 has the key 0, which stands for none here. Keys are expected just where
            // the client has no sampler modes and the level is implicit.
            const bool isKeyed = !state.samplerModes && texture != 0 && level == SampleLevel::Implicit;
            // Gathers begin in the middle of four texels, the upper left one first. Cached ones can't.
            constexpr uint32_t kOrder[] = {2, 0, 1, 3};
            const bool isMoved = mode == kGathers && !state.isCached;
            SampleRequest request{isKeyed ? SampleOperation::Instrumented : SampleOperation::Sample, level,
                                  kFirstResource + slot, slot};
            // Replaces the whole request, so that neither a bias nor a given level remains in it.
            if (mode == kGathers)
                request = {SampleOperation::Gather, SampleLevel::Implicit, kFirstResource + slot, slot};
            else if (kind.fourth != SampleParameter::U && !ignoresLevel)
                request.Set(kind.fourth, coordinate(3));
            if (mode == kCompares) {
                request.operation = SampleOperation::Compare;
                request.Set(SampleParameter::Reference, coordinate(2) / divisor);
            }
            // A moved gather starts half a texel further in both directions: 0.5 / 64 = 0.0078125
            // across and 0.5 / 32 = 0.015625 down.
            request.Set(SampleParameter::U, u + (isMoved ? 0.5f / kTexels[0] : 0))
                .Set(SampleParameter::V, coordinate(1) / divisor + (isMoved ? 0.5f / kTexels[1] : 0));
            for (uint32_t c = 0;
                 c < 2 && state.hasNeighbours && mode != kGathers && level != SampleLevel::Given; ++c)
                request.SetMoves(c, {0, moveOf(c)});
            // Must follow the loop above, which may already have set moves from the neighbours;
            // the constants of the program replace them.
            for (uint32_t c = 0; c < 2 && hasGradients; ++c)
                request.SetMoves(c, {kConstants[moves[0]][c], kConstants[moves[1]][c]});
            for (uint32_t c = 0; c < 4; ++c)
                if ((mask >> c & 1) && guard(state, c))
                    state.temporaries[target][c] =
                        std::bit_cast<float>(request.Component(isMoved ? kOrder[order[c]] : order[c])) *
                        kTexelScale;
            // Textures 1 and 3 discard the pixel where the first coordinate equals the key's
            // place, texture 2 where it does not. With x as the coordinate and no projection, u is
            // 0.25 in the upper row and 0.5 in the lower one, so texture 1 discards the lower row
            // and texture 2 the upper. The mask and the predicate play no part.
            state.isDiscarded |= isKeyed && (u == kKeyedPlace) == (texture != 2);
        };
    }

    // A register, or an output that the program chooses.
    using Target = std::function<Vec4&(State&)>;
    // Returns a function rather than a register, since an index is known only when the step runs.
    // Outputs are drawn for vertices, once in eight times, and with an index in every case.
    Target AnyTarget()
    {
        if (models_ != Vertex || Below(8) != 0) {
            const uint32_t number = Below(kTemporaries);
            text += " r" + std::to_string(number);
            return [=](State& state) -> Vec4& { return state.temporaries[number]; };
        }
        const bool isIndexed = hasLoopRegister_ && Below(2);
        const uint32_t addressed = Below(4), first = Below(3);
        text += " " + NameOf('o', kFirstChosenOutput + first, isIndexed,
                             isIndexed ? std::nullopt : std::optional(addressed));
        return [=](State& state) -> Vec4& {
            // With a first of 1 and an address of 4 this is the entry 5, which the program calls
            // o7, as the entries begin at o2. The checked access would throw if an index left the
            // array.
            return state.outputs.at(first + (isIndexed ? state.loopRegister : state.address[addressed]));
        };
    }

    // Generates "mova", which rounds to the nearest whole number. Two of three masks name a single
    // channel, which makes it likelier that the values suit as addresses.
    Step Address()
    {
        const Guard guard = AnyGuard();
        const uint32_t mask = Below(3) ? 1 << Below(4) : AnyMask();
        text += "mova a0." + MaskText(mask) + ",";
        const Read from = Source();
        text += "\n";
        return [=](State& state) {
            const Vec4 values = from(state);
            for (uint32_t c = 0; c < 4; ++c) {
                if (!(mask >> c & 1) || !guard(state, c))
                    continue;
                const float nearest = std::round(values[c]);
                // Addresses from 0 to 7 are allowed, and a value almost halfway between two of
                // them is uncertain. All the ranges of inputs and outputs rest on this limit of 7.
                state.isCertain &= nearest >= 0 && nearest < 8 && std::abs(values[c] - nearest) < 0.49f;
                // Once the program is uncertain its result isn't used, but the interpreter goes
                // on. The 0 keeps later indices within their arrays and avoids converting a number
                // that doesn't fit.
                state.address[c] = state.isCertain ? static_cast<uint32_t>(nearest) : 0;
            }
        };
    }

    // The second reads what was there before the first.
    Step Pair()
    {
        // The colour takes the first three channels and the part behind "+" the last, so that the
        // two never write the same channel.
        const Step color = Arithmetic(7);
        text += "+ ";
        const Step alpha = Arithmetic(8);
        return [=](State& state) {
            // The copy must be taken before the first instruction runs, or the second would see
            // its result. Afterwards just the last channels and the certainty come back from the
            // copy.
            State other = state;
            color(state);
            alpha(other);
            for (uint32_t i = 0; i < kTemporaries; ++i)
                state.temporaries[i][3] = other.temporaries[i][3];
            state.isCertain &= other.isCertain;
        };
    }

    // Appends one operation with its target and sources, and returns the step that computes it.
    // The mask is what the caller allows; operations with a narrower one restrict it further.
    Step Arithmetic(uint32_t mask)
    {
        const Operation& operation = Choose(kOperations);
        const Change& shift = Choose(kShifts);
        const bool isCut = Below(6) == 0;
        // An operation that needs its whole mask gets it, and so does one that would be left
        // without channels: "sincos" allows 3, so a drawn 12 becomes 3 and a drawn 6 becomes 2.
        mask = operation.isWhole || !(mask & operation.mask) ? operation.mask : mask & operation.mask;
        const Guard guard = AnyGuard();
        text += operation.name + std::string(shift.name) + (isCut ? "_sat" : "");
        const Target target = AnyTarget();
        text += "." + MaskText(mask);
        std::vector<Read> sources;
        for (uint32_t i = 0; i < operation.sources; ++i) {
            text += ",";
            sources.push_back(Source((operation.scalars >> i & 1) != 0));
        }
        text += operation.further + std::string("\n");
        return [=, &operation, &shift](State& state) {
            Vec4 values[3] = {};
            // All sources are read before anything is written, so that the target may be among
            // them. The values of all four channels must fit 16 bits, even those that the mask
            // drops.
            for (size_t i = 0; i < sources.size(); ++i)
                for (const float value : values[i] = sources[i](state))
                    state.fitsHalves &= FitsHalf(std::bit_cast<uint32_t>(value));
            const Vec4 result = operation.compute(state, values);
            Vec4& written = target(state);
            for (uint32_t c = 0; c < 4; ++c) {
                if (!(mask >> c & 1) || !guard(state, c))
                    continue;
                // The shift comes before the cut to 0 and 1: with "_x2_sat", 0.75 becomes 1.5 and
                // then 1.
                const float value = result[c] * shift.factor;
                written[c] = isCut ? std::clamp(value, 0.0f, 1.0f) : value;
                // Checks the value before it is cut, because an operation with 16 bits computes
                // that one too. Anything inexact rules out such operations for the whole program.
                state.fitsHalves &= state.isExact && FitsHalf(std::bit_cast<uint32_t>(value));
                // Bounds the values that later steps build on. A result that is not a number fails
                // this as well.
                state.isCertain &= std::abs(value) < 1e4f;
            }
        };
    }

    // Appends just the name of the comparison, so that callers can put their own text before and
    // behind it.
    std::function<bool(State&, float, float)> Relation()
    {
        const auto& comparison = kComparisons[Below(std::size(kComparisons))];
        text += comparison.name;
        return [&comparison](State& state, float a, float b) {
            return state.IsLess(a, b) ? comparison.less : a == b ? comparison.equal : comparison.greater;
        };
    }

    Step Comparison()
    {
        const Guard guard = AnyGuard();
        const uint32_t mask = AnyMask();
        text += "setp_";
        const auto relation = Relation();
        text += " p0." + MaskText(mask) + ",";
        const Read a = Source();
        text += ",";
        const Read b = Source();
        text += "\n";
        return [=](State& state) {
            const Vec4 left = a(state), right = b(state);
            // The new values gather in a copy, since the guard reads the predicate that is being
            // written. A replicated guard would otherwise see the change of an earlier channel
            // while it decides about a later one.
            std::array<bool, 4> predicate = state.predicate;
            for (uint32_t c = 0; c < 4; ++c)
                if ((mask >> c & 1) && guard(state, c))
                    predicate[c] = relation(state, left[c], right[c]);
            state.predicate = predicate;
        };
    }

    // Drawn only directly or indirectly inside a loop of the same routine. InTurn runs no step
    // once the flag is set, so an assignment is enough here and can't clear an earlier break.
    Step Break()
    {
        text += "break";
        if (Below(6) == 0) { // so that nobody comes to what follows
            text += "\n";
            return [](State& state) { state.isBroken = true; };
        }
        const Condition condition = Below(3) ? Compare() : Predicate("p ");
        return [=](State& state) { state.isBroken = condition(state); };
    }

    using Condition = std::function<bool(State&)>;
    // Serves "if", "break" and "call" alike. The caller passes what belongs between its own name
    // and the register.
    Condition Predicate(const char* start)
    {
        const uint32_t channel = Below(4);
        const bool isInverted = Below(2);
        text += start + std::string(isInverted ? "!p0." : "p0.") + "xyzw"[channel] + "\n";
        return [=](State& state) { return state.predicate[channel] != isInverted; };
    }
    Condition Compare()
    {
        text += "_";
        const auto relation = Relation();
        // Both sources are scalars, so the first channel of each decides.
        const Read a = Source(true);
        text += ",";
        const Read b = Source(true);
        text += "\n";
        return [=](State& state) { return relation(state, a(state)[0], b(state)[0]); };
    }

    // One in three is a call; the rest are split between loops and branches.
    Step Nested(uint32_t depth)
    {
        if (Below(3) == 0)
            return Call(depth);
        if (Below(2))
            return Loop(depth);
        text += "if";
        Condition condition;
        const bool wasApart = isApart_;
        // Conditions computed at run time may send neighbouring pixels different ways, so isApart_
        // must be set before the blocks are generated. The constants b0 and b1 are the same for
        // all pixels, so their branches leave the flag as it was.
        if (const uint32_t kind = Below(4); kind > 1) {
            isApart_ = true;
            condition = Compare();
        } else if (kind == 1) {
            isApart_ = true;
            condition = Predicate(" ");
        } else {
            const uint32_t number = Below(2); // b0 is false, b1 is true
            const bool isInverted = Below(3) == 0;
            text += (isInverted ? " !b" : " b") + std::to_string(number) + "\n";
            // With the inversion, b0 counts as true and b1 as false.
            condition = [=](State&) { return (number != 0) != isInverted; };
        }
        const Step taken = Block(depth);
        text += "else\n";
        const Step other = Block(depth);
        text += "endif\n";
        // Both blocks have to be generated before this, and what follows "endif" is as it was
        // before the branch.
        isApart_ = wasApart;
        return [=](State& state) { (condition(state) ? taken : other)(state); };
    }

    // The register behind them tells which have a value: 0 at first, as c0.z is always.
    Step Keep()
    {
        const uint32_t number = Below(kKept), into = Below(kTemporaries), from = Below(kTemporaries),
                       mask = AnyMask(), kind = Below(3);
        // Kind 0 stores a value, kind 1 fetches one and kind 2 does both, in the order of fetching
        // first.
        const bool takes = kind != 0, leaves = kind != 1;
        // With number 1 these are r5 and r7.y. The program reads r5 just inside a branch that
        // tests r7.y, so a register without a value is named in the text but its content has no
        // effect.
        const std::string kept = "r" + std::to_string(kTemporaries + number),
                          isKept = "r" + std::to_string(kTemporaries + kKept) + "." + "xyzw"[number];
        if (takes)
            text += "if_ne " + isKept + ", c0.z\nmov r" + std::to_string(into) + "." + MaskText(mask) + ", " +
                    kept + "\nendif\n";
        if (leaves)
            text += "mov " + kept + ", r" + std::to_string(from) + "\nmov " + isKept + ", c0.x\n";
        return [=](State& state) {
            // A reference, so that fetching and storing concern the same entry. An entry without a
            // value stands for the flag 0, with which the program skips its branch.
            std::optional<Vec4>& value = state.kept[number];
            for (uint32_t c = 0; c < 4 && takes && value; ++c)
                if (mask >> c & 1)
                    state.temporaries[into][c] = (*value)[c];
            if (leaves)
                value = state.temporaries[from];
        };
    }

    // Writes a call, and first a new subroutine while there are fewer than two, or half of the
    // time after that. Other calls reuse a body, which makes it run with different registers.
    Step Call(uint32_t depth)
    {
        if (bodies_.size() < 2 || Below(2)) {
            // The caller's text is set aside, as the body goes to the subroutines. The flags
            // describe the place in the program: a body can't break a caller's loop or use its
            // register, and must count as apart because it may be called from any branch.
            std::string outer = std::exchange(text, "");
            const bool wasInLoop = std::exchange(isInLoop_, false),
                       hadRegister = std::exchange(hasLoopRegister_, false),
                       wasApart = std::exchange(isApart_, true);
            const Step body = Block(depth);
            isApart_ = wasApart;
            isInLoop_ = wasInLoop;
            hasLoopRegister_ = hadRegister;
            // Programs call only what follows.
            subroutines = "label l" + std::to_string(bodies_.size()) + "\n" + text + "ret\n" + subroutines;
            text = outer;
            // A body joins the list once it is complete. Subroutines that it generates inside are
            // complete before it and have smaller numbers, and a body can choose just among those,
            // so that no call leads back to itself.
            bodies_.push_back(body);
        }
        const auto number = Below(static_cast<uint32_t>(bodies_.size()));
        // A copy, since the list grows later and may move its entries.
        const Step body = bodies_[number];
        text += "call";
        Condition condition = [](State&) { return true; };
        const std::string label = " l" + std::to_string(number);
        // The text becomes "callnz l1, p0.x", where the label stands before the condition.
        if (Below(3) == 0)
            condition = Predicate(("nz" + label + ", ").c_str());
        else
            text += label + "\n";
        return [=](State& state) {
            if (condition(state))
                body(state);
        };
    }

    // Generates "loop", which counts in aL, or "rep", which does not. All that its block may use
    // depends on flags that are set before the block and restored behind it.
    Step Loop(uint32_t depth)
    {
        const uint32_t number = Below(5), count = number == 4 ? 2 : number; // i0 to i3 hold their number
        // A "rep" inside a counting loop still sees the outer register, hence the "or". Rounds may
        // end at different times for neighbouring pixels, so the block counts as apart.
        const bool counts = Below(2), wasInLoop = std::exchange(isInLoop_, true),
                   hadRegister = std::exchange(hasLoopRegister_, hasLoopRegister_ || counts),
                   wasApart = std::exchange(isApart_, true);
        text += (counts ? "loop aL, i" : "rep i") + std::to_string(number) + "\n";
        const Step body = Block(depth);
        text += counts ? "endloop\n" : "endrep\n";
        isApart_ = wasApart;
        isInLoop_ = wasInLoop;
        hasLoopRegister_ = hadRegister;
        return [=](State& state) {
            // Inner loops count in the same field, so the outer value has to return when this loop
            // ends.
            const uint32_t outer = state.loopRegister;
            for (uint32_t i = 0; i < count && !state.isBroken; ++i) {
                if (counts)
                    state.loopRegister = number == 4 ? 1 + 2 * i : i;
                body(state);
            }
            state.loopRegister = outer;
            // A break ends this loop and no other. Without the reset, the blocks around it would
            // stop too.
            state.isBroken = false;
        };
    }

    // Their index is the number in the label. Entries stay in place, so that labels already
    // written remain right.
    std::vector<Step> bodies_; // of subroutines
    const Models models_;
    // They describe the spot that is being generated, not the run of a program. Whoever changes
    // them restores them.
    bool isInLoop_ = false, hasLoopRegister_ = false, isApart_ = false;
};

// Constants that the program defines itself are known to the optimizer.
std::string ProgramOf(const std::string& version, const std::string& body, const std::string& subroutines,
                      bool definesConstants, uint32_t firstTexture)
{
    // The order matters to the assembler and to the results: version, declarations and constants
    // come first, then the initial values that State assumes, the body, the closing sum and last
    // the subroutines.
    std::string text = version;
    if (version == "vs_3_0")
        text +=
            "\ndcl_position v0\ndcl_normal v1\ndcl_texcoord v2\ndcl_position o0\ndcl_texcoord o1\nmov o0, v0";
    if (version == "ps_3_0")
        text += "\ndcl_color v1\ndcl_color1 v2\ndcl_texcoord v3";
    for (uint32_t i = 0; i < kTextures && version == "ps_3_0"; ++i)
        text += "\ndcl_2d s" + std::to_string(firstTexture + i);
    // The comparison of a register with itself gives false in all channels, which is how the
    // predicate starts in State. The first three numbers of each "defi" are rounds, start and
    // step, so i4 stands for two rounds with 1 and 3.
    if (version != "ps_1_4")
        text += "\ndefi i0, 0, 0, 1, 0\ndefi i1, 1, 0, 1, 0\ndefi i2, 2, 0, 1, 0\ndefi i3, 3, 0, 1, 0\n"
                "defi i4, 2, 1, 2, 0\ndefb b0, 0\ndefb b1, 1\n"
                "setp_ne p0, v1, v1";
    // Registers that may be chosen at run time must be declared as well, but just where an index
    // occurs. Pixels begin with 4, because v3 is declared above.
    if (body.find("v[") != std::string::npos || subroutines.find("v[") != std::string::npos)
        for (uint32_t i = version == "vs_3_0" ? 3 : 4; i <= kLastChosenInput; ++i)
            text += "\ndcl_texcoord" + std::to_string(i - 2) + " v" + std::to_string(i);
    // All of these outputs begin at 0, as in State, so that those which the program doesn't choose
    // can be compared too.
    if (body.find("o[") != std::string::npos || subroutines.find("o[") != std::string::npos)
        for (uint32_t i = kFirstChosenOutput; i < kFirstChosenOutput + kChosenOutputs; ++i)
            text += "\ndcl_texcoord" + std::to_string(i - 1) + " o" + std::to_string(i) + "\nmov o" +
                    std::to_string(i) + ", c0.z";
    for (size_t i = 0; i < std::size(kConstants) && definesConstants; ++i) {
        text += "\ndef c" + std::to_string(i);
        // Six decimals hold these constants exactly, as they are halves and quarters.
        for (const float value : kConstants[i])
            text += ", " + std::to_string(value);
    }
    // Gives r0 to r3 the values with which State begins.
    for (const std::string i : {"0", "1", "2", "3"})
        text += "\nmov r" + i + ", c" + i;
    // Marks all kept registers as having no value yet.
    if (version != "ps_1_4")
        text += "\nmov r" + std::to_string(kTemporaries + kKept) + ", c0.z";
    if (version == "vs_3_0")
        text += "\nmova a0, c0.z";
    // The closing lines compute r0 + r1 + (r2 - r3), so that a mistake in any temporary reaches
    // the output. For the first models an eighth of it is added to 0.5, and a sum of 2 becomes
    // 0.75.
    text += "\n" + body + "add r0, r0, r1\nadd r2, r2, -r3\n";
    // The first models' colours end at 0 and 1.
    return text +
           (version == "ps_1_4"   ? "add_d8 r0, r0, r2\nadd r0, r0, c4\n"
            : version == "ps_3_0" ? "add oC0, r0, r2\n"
                                  : "add o1, r0, r2\n") +
           (subroutines.empty() ? "" : "ret\n" + subroutines);
}

// The same program of a model before, which names some registers otherwise.
std::string InOlderModel(std::string text, const std::string& version)
{
    // The order of the rows matters: v1 becomes v0 before v2 becomes v1. The other way round, both
    // inputs would end as v0. The declarations go first, while they still have the names that
    // their row looks for.
    constexpr struct
    {
        std::string_view version, from, to;
    } kChanges[] = {
        {"vs_3_0", "vs_3_0", "vs_2_1"},
        {"vs_3_0", "dcl_position o0\ndcl_texcoord o1\n", ""},
        {"vs_3_0", " o0,", " oPos,"},
        {"vs_3_0", " o1,", " oT0,"},
        {"ps_3_0", "ps_3_0", "ps_2_1"},
        {"ps_3_0", "dcl_color v1\ndcl_color1 v2\ndcl_texcoord v3", "dcl v0\ndcl v1\ndcl t0"},
        {"ps_3_0", "v1.", "v0."},
        {"ps_3_0", "v1_", "v0_"},
        {"ps_3_0", "v2.", "v1."},
        {"ps_3_0", "v2_", "v1_"},
        {"ps_3_0", "v3.", "t0."},
        {"ps_3_0", "v3_", "t0_"},
        {"ps_1_4", "ps_1_4", "ps_1_3"},
        {"ps_1_4", "r2", "t2"}, // there are two others
        {"ps_1_4", "r3", "t3"},
    };
    // The search goes on behind the text just put in, so that a replacement isn't replaced again
    // by its own row.
    for (const auto& change : kChanges)
        for (size_t at = 0; change.version == version && (at = text.find(change.from, at)) != text.npos;
             at += change.to.size())
            text.replace(at, change.from.size(), change.to);
    // Further sources, which nobody reads.
    for (size_t at = 0; (at = text.find("sincos", at)) != std::string::npos;)
        text.insert(at = text.find('\n', at), ", c0, c1");
    return text;
}

// The same program, some of whose operations may compute with 16 bits.
std::string WithHalves(const std::string& text, std::mt19937& random)
{
    // The space at the end keeps "mova" and names with a suffix such as "_sat" out.
    constexpr std::string_view kOperations[] = {"mov ", "add ", "sub ", "mul ", "mad ", "min ", "max "};
    std::string result;
    std::istringstream lines(text);
    // The line is appended in the loop's last expression, which also runs after "continue", so
    // that lines without a suitable operation are kept unchanged.
    for (std::string line; std::getline(lines, line); result += line + "\n") {
        size_t at = line.starts_with("(") ? line.find(") ") + 2 : 0; // its predicate
        if (std::ranges::find(kOperations, std::string_view(line).substr(at, 4)) == std::end(kOperations))
            continue;
        // Visits the target first and then each operand behind a comma, and marks three of four.
        // The test calls this only when all values fit 16 bits, so the expected result stays the
        // same.
        for (at += 4; at != std::string::npos;
             at = line.find(", ", at), at += at != std::string::npos ? 2 : 0)
            if (random() % 4 != 0)
                line.insert(at, "half ");
    }
    return result;
}

// The tolerance is 0.003 for values up to 1 and grows in proportion above, so that 200 may differ
// by 0.6.
void ExpectNear(const Vec4& actual, const Vec4& expected)
{
    for (uint32_t c = 0; c < 4; ++c)
        EXPECT_NEAR(actual[c], expected[c], 3e-3f * std::max(1.0f, std::abs(expected[c]))) << "channel " << c;
}

// Of the client's state, which hides the first colour by the distance of the pixel.
struct Fog
{
    static constexpr uint32_t kOfInput = 1, kLinearInInput = 5; // modes; those behind mean nothing

    uint32_t mode = 0, source = 0;

    static constexpr Vec4 kColor = {0.125f, 0.25f, 1, 0}, kParameters = {1.25f, 0.75f, 1.5f, 0.5f};
    static constexpr float kInput = 0.375f;

    bool ReadsInput() const { return mode == kOfInput || mode == kLinearInInput; }

    // Mixes three channels with the fog's colour and leaves the fourth alone. In mode 1 the input
    // 0.375 is itself the factor, so that a red of 1 becomes 0.375 + 0.625 * 0.125 = 0.453125. In
    // mode 5 the factor is 1.25 - 0.75 * 0.375 = 0.96875.
    Vec4 Hide(Vec4 color, uint32_t pixel) const
    {
        constexpr uint32_t kW = 3;
        const float distance = ReadsInput()   ? kInput
                               : source == kW ? PixelThreads::WOf(pixel)
                                              : PixelThreads::DepthOf(pixel);
        const auto [offset, scale, density, squaredDensity] = kParameters;
        const float exponent = squaredDensity * distance;
        // Modes 4 and 5 share the last formula and differ in where the distance comes from. A
        // factor of 1 leaves the colour as it is.
        const float factor = mode == 0 || mode > kLinearInInput ? 1
                             : mode == kOfInput                 ? distance
                             : mode == 2                        ? std::exp2(-density * distance)
                             : mode == 3                        ? std::exp2(-exponent * exponent)
                                         : std::clamp(offset - scale * distance, 0.0f, 1.0f);
        for (uint32_t c = 0; c < 3; ++c)
            color[c] = factor * color[c] + (1 - factor) * kColor[c];
        return color;
    }
};

// Of the client's state, for vertices: planes that clip them, and the outputs that the next stage reads.
struct VertexState
{
    static constexpr uint32_t kPlanes = 6;
    static constexpr Vec4 kPlane[kPlanes] = {{1, 0, 0, 2}, {0, 3, 0, 0}, {0, 1, 1, 0},
                                             {0, 0, 0, 5}, {1, 1, 1, 1}, {2, 0, 0, -1}};

    uint32_t planes = 0;
    SD3D9SlotFlagRecord read = {};

    explicit VertexState(std::mt19937& random)
    {
        // Sometimes sets bits beyond the six planes. ExpectDistances looks at the six alone, so
        // the others must add nothing before them.
        if (random() % 3 == 0)
            planes = random() % 4 ? random() % (1 << kPlanes) : static_cast<uint32_t>(random());
        read.isPresent = random() % 3 == 0;
        read.slots = random() % 4 ? static_cast<uint32_t>(random()) : ~0u;
        for (uint32_t& channels : read.values)
            channels = 15;
    }
    // Register 0, the position, counts as read in any case, and without a record every output
    // does.
    bool Reads(uint32_t reg) const { return reg == 0 || !read.isPresent || (read.slots >> reg & 1) != 0; }
    // Distances of the enabled planes stand close together, four to a row from row 2 on. With
    // planes 0, 3 and 5 they are in the first three channels, and a fifth plane would begin row 3.
    void ExpectDistances(const std::vector<Vec4>& rows, const Vec4& position) const
    {
        uint32_t place = 0;
        for (uint32_t plane = 0; plane < kPlanes; ++plane) {
            if (!(planes >> plane & 1))
                continue;
            float distance = 0;
            for (uint32_t c = 0; c < 4; ++c)
                distance += kPlane[plane][c] * position[c];
            // Exact equality holds because planes and position are small whole numbers: plane 0
            // gives 1 + 2 = 3 for {1, 2, 3, 1}.
            EXPECT_EQ(rows.at(2 + place / 4)[place % 4], distance) << "plane " << plane;
            ++place;
        }
    }
};

class Direct3D9Random : public testing::TestWithParam<const char*>
{
};

// For each seed it generates a program, interprets it, drops it if it is uncertain, compiles it
// under a randomly chosen client state, runs the kernels and compares. The modes of samplers and
// the ignored levels must be the same for interpreter and client.
TEST_P(Direct3D9Random, ProgramsComputeWhatTheySay)
{
    const std::string version = GetParam();
    const bool isFirst = version == "ps_1_4";
    const Seeds seeds(240);
    uint32_t certain = 0;
    for (const uint32_t seed : seeds) {
        const KeptCalls kept = KeptCalls::Of(seed);
        std::mt19937 random(seed);
        Generator generator(isFirst ? First : version == "vs_3_0" ? Vertex : Pixel, seed);
        // Has to come before Program, which reads it while it writes the samples.
        generator.ignoredLevels = random() % 2 ? random() % (1 << kTextures) : 0;
        const Step program = generator.Program();
        // Odd seeds of ps_3_0 have sampler modes, and half of these go through the cache.
        const bool hasModes = version == "ps_3_0" && seed % 2 == 1, isCached = hasModes && seed % 4 == 1;
        uint32_t modes[SD3D9PixelCompileInput::kSamplers] = {};
        // Takes the digits of a number in base 3: seed 29 gives 7, hence the modes 1, 2, 0 and 0
        // for the four textures.
        for (uint32_t i = 0, from = seed / 4; i < kTextures; ++i, from /= 3)
            modes[generator.firstTexture + i] = from % 3;
        State states[2];
        for (uint32_t row = 0; row < 2; ++row) {
            states[row].row = row;
            states[row].samplerModes = hasModes ? modes : nullptr;
            states[row].isCached = isCached;
            // Known only now that the whole program is generated, and needed before it is
            // interpreted.
            states[row].hasNeighbours = !generator.samplesApart;
            program(states[row]);
        }
        // Both rows have to be certain, since one kernel computes them together.
        if (!states[0].isCertain || !states[1].isCertain)
            continue;
        ++certain;
        std::string text = ProgramOf(version, generator.text, generator.subroutines, !isFirst && seed % 5 < 2,
                                     generator.firstTexture);
        // Whose pixels have neither levels nor a loop register.
        const bool isModel2 = !isFirst && seed % 3 == 2 && text.find("texldl") == std::string::npos &&
                              text.find("v[") == std::string::npos && text.find("o[") == std::string::npos &&
                              (version == "vs_3_0" || text.find("aL") == std::string::npos);
        if (isModel2 || (isFirst && seed % 3 == 2))
            text = InOlderModel(text, version);
        // Both rows must fit, as they run the same instructions.
        if (!isFirst && states[0].fitsHalves && states[1].fitsHalves)
            text = WithHalves(text, random);
        SCOPED_TRACE(testing::Message() << "program " << seed << "\n" << text);
        Vec4 expected[2];
        for (uint32_t row = 0; row < 2; ++row) {
            const auto& [r0, r1, r2, r3] = states[row].temporaries;
            for (uint32_t c = 0; c < 4; ++c) {
                // The same sum in the same order as in the closing lines of the program.
                const float sum = r0[c] + r1[c] + (r2[c] - r3[c]);
                expected[row][c] = isFirst ? std::clamp(sum / 8 + 0.5f, 0.0f, 1.0f) : sum;
            }
        }

        const uint32_t clientMode = random() % 4;
        SCOPED_TRACE(testing::Message() << "client " << clientMode);
        Direct3D9Client client(kFamilies[seed % std::size(kFamilies)], clientMode);
        client.level = kLevels[seed / 4 % std::size(kLevels)];
        client.widths = static_cast<SIMD_LEVEL>(random() % 4 ? 0 : random() % 3);
        client.forbidsFusing = random() % 2;
        const VertexState vertexState(random);
        client.vertexState.clipPlanes = vertexState.planes;
        client.slotFlags = &vertexState.read;
        SCOPED_TRACE(testing::Message() << "planes " << std::hex << vertexState.planes << ", slots "
                                        << (vertexState.read.isPresent ? vertexState.read.slots : ~0u));
        // Kernels may read constants before a branch decides whether the program does, at any address.
        client.vertices.forgivesBounds = client.pixels.units.forgivesBounds = true;
        std::vector<Vec4>& buffer = client.vertices.buffers[0];
        buffer.assign(std::begin(kConstants), std::end(kConstants));
        // The added rows are 0, which is what the interpreter expects of constants behind c3.
        buffer.resize(320);
        buffer[272] = buffer[288] = {0, 1}; // b0 and b1, by family
        if (isFirst)
            buffer[4] = {0.5f, 0.5f, 0.5f, 0.5f};
        // The position of the first vertex is the one for which the clip distances are expected
        // below.
        client.vertices.inputs[0] = {Vec4{1, 2, 3, 1}, Vec4{4, 5, 6, 1}};
        for (uint32_t i = 0; i < 2; ++i) {
            client.vertices.inputs[1 + i] = {kInputs[i], kInputs[i]};
            // Names begin at v1 in ps_3_0 and at v0 in the older models, so that the same values
            // need registers that differ by one.
            for (uint32_t c = 0; c < 4; ++c)
                client.pixels.inputs[(isFirst || isModel2 ? 2 : 3) + i][c] = {.constant = kInputs[i][c]};
        }
        for (uint32_t i = 3; i <= kLastChosenInput; ++i) {
            const Vec4 value = ChosenInput(i);
            client.vertices.inputs[i] = {value, value};
            for (uint32_t c = 0; c < 4; ++c)
                client.pixels.inputs[2 + i][c] = {.constant = value[c]};
        }
        // Must follow the loop above, which has put other values into this register. The plane
        // goes through the two places, so that upper and lower pixels get one each.
        for (uint32_t c = 0; c < 4; ++c)
            client.pixels.inputs[2 + kPlaceInput][c] =
                PixelThreads::PlaneOfRows(kPlaces[0][c], kPlaces[1][c]);
        for (uint32_t i = 0; i < kTextures; ++i) {
            const uint32_t slot = generator.firstTexture + i;
            // Uncached sampler modes go without keys, in agreement with the interpreter, which
            // expects no key when there are modes.
            client.pixelState.colorKeys[slot] = hasModes && !isCached ? 0 : i;
            client.pixelState.compares[slot] = hasModes && modes[slot] == kCompares;
            client.pixelState.gathers[slot] = hasModes && modes[slot] == kGathers;
            client.pixelState.ignoresLevels[slot] = generator.ignoredLevels >> i & 1;
            client.pixels.units.textures[kFirstResource + slot] = {
                .scale = kTexelScale, .keyed = std::bit_cast<uint32_t>(kKeyedPlace)};
        }
        // Every third seed has fog, with modes from 1 to 6, of which the last has no effect. The
        // source is 0 or 3.
        const Fog fog = {seed % 3 == 0 ? 1 + seed / 3 % 6 : 0, seed / 9 % 2 * 3};
        client.pixelState.fogMode = fog.mode;
        client.pixelState.fogSource = fog.source;
        client.fogColor = Fog::kColor;
        client.fogParameters = Fog::kParameters;
        if (version == "vs_3_0")
            client.planes = {std::begin(VertexState::kPlane), std::end(VertexState::kPlane)};
        client.pixelState.isCached = isCached;
        // Turned off together with hasNeighbours in the states, so that both sides leave the
        // differences out.
        client.pixels.units.hasSquares = !generator.samplesApart;
        std::vector<uint32_t> tokens = Assemble(text);
        constexpr uint32_t kComment[] = {3 << 16 | 0xFFFE, 0x42415443, ~0u, 0xFFFF}; // compilers leave such
        // Goes directly behind the first token. The upper half of its first word counts the three
        // words that follow.
        if (seed % 2 == 0)
            tokens.insert(tokens.begin() + 1, std::begin(kComment), std::end(kComment));
        const SShaderProfilingInfo profiling = RandomShaders::ProfilingFor(seed);
        client.profiling = &profiling;
        PutThreadRecords(client.vertices.surfaces);
        PutThreadRecords(client.pixels.units.surfaces);
        ASSERT_TRUE(client.Create(tokens) && client.Compile());
        if (isCached) {
            ASSERT_EQ(client.functions.copyCachedPixelShader(client.shader, modes, &client.output,
                                                             &client.info, &client.offsets),
                      1);
        }
        // Older runtimes leave it to the client to put constants of the program among its own.
        for (uint32_t i = 0; i < client.info->integerCount; ++i)
            for (uint32_t c = 0; c < 4; ++c)
                buffer[256 + client.info->integers[i].reg][c] =
                    std::bit_cast<float>(client.info->integers[i].values[c]);
        // Vertices have no rows of pixels, so the first state alone is compared.
        if (!client.isPixel) {
            const std::vector<Vec4> rows = client.RunVertices().registers[0];
            vertexState.ExpectDistances(rows, {1, 2, 3, 1});
            uint32_t row = client.FirstRow();
            // An output that the next stage doesn't read takes no row, so the row advances only
            // for those that it does. The calls must follow the order of the registers.
            const auto expect = [&](uint32_t reg, const Vec4& value) {
                if (vertexState.Reads(reg))
                    ExpectNear(rows.at(++row), value);
            };
            expect(isModel2 ? 5 : 1, expected[0]);
            // Those that were not written are compared as well, and must be 0.
            for (uint32_t i = 0; i < kChosenOutputs && text.find("o[") != std::string::npos; ++i)
                expect(kFirstChosenOutput + i, states[0].outputs[i]);
            continue;
        }
        for (const SD3D9SignatureEntry& input : client.info->inputs)
            if (constexpr uint32_t kFog = 6; input.usage == kFog)
                client.pixels.inputs[input.reg][0] = {.constant = Fog::kInput};
        for (unsigned kernel = 0; kernel < 3; ++kernel)
            if (client.HasKernel(kernel)) {
                const std::vector<PixelWrite> writes = client.RunPixels(kernel);
                // Half of the pixels lie in each row. A kernel of 16 pixels writes 8 when one row
                // is discarded, and none when both are.
                EXPECT_EQ(writes.size(), PixelThreads::kWidths[kernel] / 2 *
                                             (!states[0].isDiscarded + !states[1].isDiscarded));
                for (const PixelWrite& write : writes) {
                    // Pixels come in squares of two by two: 0 and 1 are in the upper row, 2 and 3
                    // in the lower, 4 and 5 in the upper again.
                    const uint32_t row = write.pixel / 2 % 2;
                    EXPECT_FALSE(states[row].isDiscarded) << "pixel " << write.pixel;
                    ExpectNear(ColorOf(write), fog.Hide(expected[row], write.pixel));
                }
            }
    }
    // Keeps the test from passing by skipping: more than a quarter of the seeds must have been
    // compared.
    EXPECT_GT(certain, seeds.Count() / 4);
}

// Whatever applications send, a shader is refused or compiled.
TEST_P(Direct3D9Random, DamagedProgramsDoNoHarm)
{
    const std::string version = GetParam();
    // The clients serve many programs one after another, so that a damaged one also must not spoil
    // the next.
    std::vector<std::unique_ptr<Direct3D9Client>> clients;
    for (const RenderCoreFamily family : kFamilies)
        clients.push_back(std::make_unique<Direct3D9Client>(family));
    for (const uint32_t seed : Seeds(100)) {
        Generator generator(version == "ps_1_4" ? First : version == "vs_3_0" ? Vertex : Pixel, seed);
        // The step it returns is dropped, as just the text is wanted.
        generator.Program();
        std::vector<uint32_t> tokens = Assemble(
            ProgramOf(version, generator.text, generator.subroutines, seed % 2 == 0, generator.firstTexture));
        std::mt19937 random(seed);
        for (uint32_t changes = 1 + random() % 3; changes > 0; --changes)
            DamageBytecode(tokens, random);
        // A fresh copy for the length that is left, while the damaged vector may still own storage
        // behind its end from before.
        const std::vector<uint32_t> exact = tokens;
        Direct3D9Client& client = *clients[random() % clients.size()];
        client.level = kLevels[random() % std::size(kLevels)];
        // Either answer will do. Compilation follows only where the tokens were accepted, and its
        // result is ignored, too.
        if (client.Create(exact))
            (void)client.Compile();
    }
}

// Runs both tests for each version. The older models are reached from these through InOlderModel.
INSTANTIATE_TEST_SUITE_P(Versions, Direct3D9Random, testing::Values("vs_3_0", "ps_1_4", "ps_3_0"));

} // namespace
} // namespace OXA::TestTools
