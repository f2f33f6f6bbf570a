/*
 * Makes a whole shader of a program's text, interprets it for the expected outputs, and compiles
 * it to compare these with what kernels write. The constructor does the first half: Whole adds
 * code that fills registers and hands them to outputs, and Interpret runs two vertices or the four
 * pixels of a quad. Fault does the second half through FaultOfVertices or FaultOfPixels, which set
 * up the hardware, compile, and pass the result to a judge. Settle takes the same ways but keeps
 * the kernels' results as the expected ones. Both halves work from text_ and sources_.
 */
#include "semantic/shader_program.h"

#include "frontend/pixel_client.h"
#include "il/declarations_indexed_temp.h"
#include "il/program.h"
#include "ilrewrite/registers.h"
#include "pipeline/pipeline_run.h"
#include "semantic/random_program.h"
#include "shared/branch_reach.h"
#include "shared/draws.h"
#include "shared/failures.h"
#include "shared/il_text.h"
#include "shared/scalar_compile.h"
#include "shared/vec4_harness.h"
#include "shared/vertex_compile.h"

#include <set>

namespace OXA::TestTools {
namespace {

using Register = ILInterpreter::Register;
using Vector = ILInterpreter::Vector;

constexpr uint32_t kFirstBuffer = 8; // in the binding table
// Only a base: scalar and pixel kernels get more on top for their width or their inputs.
constexpr uint32_t kFewRegisters = 30;
// Of memory that messages for vectors reach: arrays may fill more. Where channels are apart, values of some
// arrays lie there, too.
constexpr uint32_t kFewPlaces = 192;

constexpr uint32_t kRenderTargets = 8;

// An index reaches some registers behind the one that it starts from.
uint32_t LastIndexed(ILRegister kind, uint32_t first)
{
    // The last register counts as well, so an index reaches kArraySize + 1 inputs. Outputs end at
    // number 7 at the latest, even where the index starts from there.
    return kind == ILRegister::Output ? std::min(first + kArraySize, kRenderTargets - 1) : first + kArraySize;
}

// The registers that a program names.
struct RegisterSets
{
    // One set for each kind of register, by the number of its enumerator, which has to stay below
    // 64.
    std::set<uint32_t> plain[64];
    // Just the registers that an index starts from. Those that it may reach are in plain.
    std::set<uint32_t> indexed[64];
    std::set<uint32_t> arrays;

    // Reads the text into a list of its own, so the sets are known before anything is declared in
    // the shader to compile.
    explicit RegisterSets(const std::string& text)
    {
        const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        ParseIL(text, *program);
        for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *program->GetInstruction(i);
            Add(il.GetPredicateRegister());
            for (uint32_t d = 0; d < il.GetNumDestinations(); ++d) {
                Add(il.GetDestinationRegister(d));
                // The register that holds an index is read as well, and needs a declaration and a
                // value like the others.
                Add(il.GetDestinationIndirectRegister(d));
            }
            for (uint32_t s = 0; s < il.GetNumSources(); ++s) {
                Add(il.GetSourceRegister(s));
                Add(il.GetSourceIndirectRegister(s));
            }
            // Such instructions may name their array in another way than by an indexed temporary,
            // which Add would find.
            if (const uint32_t* array = FindArrayAccessedAsMemory(il))
                arrays.insert(*array);
        }
    }
    const std::set<uint32_t>& operator[](ILRegister kind) const { return plain[static_cast<uint32_t>(kind)]; }

private:
    template <class Token>
    void Add(const Token& token)
    {
        // With an index, the number of a temporary is that of an array and not of a register, so
        // it must not end up among the plain ones.
        const bool isArray =
            token.kind == ILRegister::Temporary && (token.hasIndirect || token.hasIndirectOffset);
        (isArray ? arrays : plain[static_cast<uint32_t>(token.kind)]).insert(token.number);
        // Any register in reach may be the one that is chosen, so all of them are declared and
        // filled. An index from v3 puts v3 up to v(3 + kArraySize) into plain, but only 3 into
        // indexed.
        if (token.hasIndirect && (token.kind == ILRegister::Input || token.kind == ILRegister::Output)) {
            indexed[static_cast<uint32_t>(token.kind)].insert(token.number);
            for (uint32_t i = token.number; i <= LastIndexed(token.kind, token.number); ++i)
                plain[static_cast<uint32_t>(token.kind)].insert(i);
        }
    }
};

void Declare(CVertexShader& shader, const RegisterSets& registers, uint32_t arraySize)
{
    using enum ILRegister;
    for (uint32_t input : registers[Input])
        shader.DeclareInput(input, SHADER_USAGE::None, SHADER_MASK::XYZW);
    for (uint32_t output : registers[Output])
        shader.DeclareOutput(output, output == 0 ? SHADER_USAGE::Position : SHADER_USAGE::TextureCoordinate,
                             SHADER_MASK::XYZW, output);
    for (uint32_t first : registers.indexed[static_cast<uint32_t>(Input)])
        shader.program->DeclareIndexedInputs(first, LastIndexed(Input, first));
    for (uint32_t first : registers.indexed[static_cast<uint32_t>(Output)])
        shader.program->DeclareIndexedOutputs(first, LastIndexed(Output, first));
    for (uint32_t buffer : registers[ConstantBuffer])
        shader.program->DeclareConstantBuffer(buffer);
    // The number of a texture is also its place in kTextureShapes, so programs may only name those
    // that have a shape there.
    for (uint32_t texture : registers[Resource])
        shader.program->DeclareResource(texture,
                                        {kTextureShapes[texture].type, SHADER_RESOURCE_RETURN_TYPE::Float});
    for (uint32_t sampler : registers[Sampler])
        shader.program->DeclareSampler(sampler, {});
    for (uint32_t constant : registers[Constant])
        shader.program->constantRegisters->Declare(constant);
    for (uint32_t temporary : registers[Temporary])
        shader.program->temporaries->Declare(temporary);
    // This size can differ from kArraySize, but Whole fills and shows only the first kArraySize
    // elements.
    for (uint32_t array : registers.arrays) {
        shader.program->indexedTemporaries->Declare(array);
        shader.program->indexedTemporaries->SetArraySize(array, arraySize);
    }
}

// Counts line ends, so a last line without one would be missed. That is why Whole completes main
// with one.
uint32_t CountLines(const std::string& text) { return static_cast<uint32_t>(std::ranges::count(text, '\n')); }

// Pixels share most of their inputs. What they start with is one of two, by their place in the quad.
constexpr uint32_t kPlaceRegister = 31;
const std::string kPlaceInQuad = "r" + std::to_string(kPlaceRegister);
// Input n is paired with n + 10: where one pixel begins with v3, its neighbour may begin with v13.
constexpr uint32_t kOtherInputs = 10; // behind the first ones
uint32_t SharedInput(uint32_t number)
{
    return number < kOtherInputs ? number : kFirstInteger + number % (kFirstDouble - kFirstInteger);
}

// A program with what its registers begin with, and where they go.
struct Whole
{
    // In the order in which Text joins them. LineOf relies on this order.
    std::string before, main, after, functions;

    Whole(const std::string& text, bool isPixel, const RegistersWithoutValue& withoutValue)
        : isPixel_(isPixel)
    {
        // Without functions, find gives npos, and the minimum makes everything part of main.
        const size_t end = std::min(text.find("Label #"), text.size());
        main = text.substr(0, end);
        if (!main.ends_with('\n'))
            main += '\n';
        functions = text.substr(end);

        const RegisterSets registers(text);
        // A predicate can't be filled by a move, so it begins with a comparison of two inputs.
        if (!registers[ILRegister::Predicate].empty())
            before = "CompareInt.Less p0 = v4, v5\n";
        // Vertices need a position, which is o0 in Declare. It is written behind the program and
        // so replaces what that left there.
        after = isPixel ? "" : "Move o0 = v0\n";
        outputs_ = registers[ILRegister::Output];
        // A program may write an output on some ways or in some channels only. What it leaves
        // alone then has a known value, too.
        for (uint32_t written : outputs_)
            Begin("o", written, written);
        // Registers without a value get no move, which is what the interpreter reports as missing.
        // Those kept for another round or call aren't shown at the end, even where they were
        // filled.
        for (uint32_t temporary : registers[ILRegister::Temporary]) {
            if (!withoutValue.Holds(temporary))
                Begin("r", temporary, temporary);
            if (!RegistersWithoutValue::IsKept(temporary))
                End("r" + std::to_string(temporary));
        }
        // Elements of different arrays begin with different inputs, kFirstInteger apart, so that a
        // mix-up of arrays shows.
        for (uint32_t array : registers.arrays)
            for (uint32_t i = 0; i < kArraySize; ++i) {
                const std::string element = "x" + std::to_string(array) + "[" + std::to_string(i) + "]";
                Begin(element, i + kFirstInteger * array);
                End(element);
            }
        // Otherwise the main program would run on into its first function.
        if (!functions.empty())
            after += "Return\n";
    }
    std::string Text() const { return before + main + after + functions; }
    // Of the text that it was made of.
    uint32_t LineOf(uint32_t line) const
    {
        line -= CountLines(before);
        return line < CountLines(main) ? line : line - CountLines(after);
    }

private:
    void Begin(const std::string& kind, uint32_t number, uint32_t input)
    {
        Begin(kind + std::to_string(number), input);
    }
    void Begin(const std::string& reg, uint32_t input)
    {
        // Vertices have an input for each register. Pixels choose between two shared ones: for
        // input 3 the right column has v3 and the left one v13, while even numbers choose by row
        // instead.
        const std::string first = std::to_string(isPixel_ ? SharedInput(input) : input);
        if (!isPixel_)
            before += "Move " + reg + " = v" + first + "\n";
        else
            before += "ConditionalMove.NonZero " + reg + " = " + kPlaceInQuad + (input % 2 ? ".x" : ".y") +
                      ", v" + first + ", v" + std::to_string(SharedInput(input) + kOtherInputs) + "\n";
    }
    void End(const std::string& value)
    {
        if (!isPixel_) {
            // Each value gets an output of its own behind the program's. If that writes up to o2,
            // the first value goes to o3 and the next to o4.
            lastOutput_ = std::max(lastOutput_, outputs_.empty() ? 0 : *outputs_.rbegin()) + 1;
            after += "Move o" + std::to_string(lastOutput_) + " = " + value + "\n";
            return;
        }
        // Values take turns on the targets that the program leaves free. If it writes o0 and o1,
        // they go to o2 up to o7 and then to o2 again. At least one of the eight has to be free,
        // or this loop finds no end.
        do
            lastOutput_ = (lastOutput_ + 1) % kRenderTargets;
        while (outputs_.contains(lastOutput_));
        // The first value of a target is moved there, later ones are combined with it bit by bit,
        // so that a difference in any one of them still shows. The mask then clears the sign.
        const std::string output = "o" + std::to_string(lastOutput_);
        // Compilers may change whether a zero is negative.
        after += used_.insert(lastOutput_).second ? "Move " + output + " = " + value + "\n"
                                                  : "ExclusiveOr " + output + " = " + output + ", " + value +
                                                        "\nAnd " + output + " = " + output + ", 2147483647\n";
    }

    const bool isPixel_;
    std::set<uint32_t> outputs_; // the program's own
    std::set<uint32_t> used_;
    uint32_t lastOutput_ = 0;
};

Vec4 AsFloats(const Vector& vector) { return std::bit_cast<Vec4>(vector); }

// InputOf and the declarations for pixels both ask this. They have to agree, or kernels
// interpolate what the interpreter holds constant.
bool IsInterpolated(uint32_t input) { return input < kFirstInteger; }

// Of the pixel at a place in its quad, which has its columns side by side and its rows behind each other.
template <class Values>
Vector DerivativeOf(ILOpcode opcode, uint32_t place, const Values& valuesOf)
{
    using enum ILOpcode;
    const bool isVertical = opcode == DerivativeY || opcode == DerivativeYCoarse || opcode == DerivativeYFine;
    const bool isFine = opcode == DerivativeXFine || opcode == DerivativeYFine;
    // The quad is 0 1 above 2 3. For pixel 3, a fine derivative in x is 3 minus 2 and one in y is
    // 3 minus 1, as clearing the bit of the step finds the first pixel. All others, the plain ones
    // included, start from pixel 0 for the whole quad.
    const uint32_t step = isVertical ? 2 : 1, first = isFine ? place & ~step : 0;
    const Vec4 from = AsFloats(valuesOf(first)), to = AsFloats(valuesOf(first + step));
    Vec4 difference;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        difference[c] = to[c] - from[c];
    return std::bit_cast<Vector>(difference);
}

// What is no number has several forms, of which operations give one.
bool AreNoNumbers(uint32_t a, uint32_t b)
{
    const auto isNone = [](uint32_t value) { return (value & 0x7FFFFFFF) > 0x7F800000; };
    // The lowest 13 bits are clear. So 0x7FC00000 matches any other form, but 0x7F800001 and
    // 0x7F800003 don't match each other here.
    const auto isUsual = [](uint32_t value) { return value % 0x2000 == 0; };
    return isNone(a) && isNone(b) && (isUsual(a) || isUsual(b));
}

// Some kernels have the loops, calls and branches of their programs.
void SetControls(CShader& shader, const CompileTarget& target)
{
    using enum CompileControl;
    // Without optimization, or with shared functions, the kernel keeps the control flow that the
    // program has, which tests other code than a flattened one.
    const bool keepsFlow = target.level == OPTIMIZER_LEVEL::None || target.sharesFunctions;
    const auto set = [&shader](CompileControl control, uint32_t value) {
        EXPECT_TRUE(Ok(shader.SetCompileControl(static_cast<uint32_t>(control), value)));
    };
    set(ConvertSubroutines, target.sharesFunctions);
    for (const CompileControl control : {InlineFunctions, UnrollLoops, RemoveDecidedBranches})
        set(control, !keepsFlow);
    // What clients have to ask for.
    if (target.level == OPTIMIZER_LEVEL::Full) {
        set(PredicationLimit, 12);
        set(PartialUnrollFactor, 2);
    }
    if (target.hasFewRegisters)
        set(PushConstants, false);
}

// Variant 0 is the plain platform of the family. Describe calls this again, so the same target has
// to give the same device each time.
Device DeviceOf(const CompileTarget& target)
{
    return target.variant ? AnyDevice(target.family, target.variant) : Device{PlatformOf(target.family)};
}

// Some options, most of which compiles of this kind leave alone.
struct Turn
{
    CompileOption option;
    uint32_t number; // of those that have one; others are turned over

    bool HasNumber() const
    {
        // Goes by the order of the enumerators: an option with a number has to stand between these
        // two, or it is treated as a switch.
        return option >= CompileOption::ReadCoalescingLimit && option <= CompileOption::ReciprocalCost;
    }
    // A switch is turned over from what the options hold now, so the answer changes once it has
    // been applied.
    uint32_t ValueIn(const SCompileOptions& options) const { return HasNumber() ? number : !options[option]; }
    std::string TextIn(const SCompileOptions& options) const
    {
        return "option " + std::to_string(static_cast<uint32_t>(option)) + " is " +
               std::to_string(ValueIn(options)) + ", ";
    }
};
std::vector<Turn> ChooseTurns(Draws& random)
{
    std::vector<Turn> turns;
    for (uint32_t i = random.Below(12); i > 0; --i) {
        using enum CompileOption;
        // Braces evaluate from left to right, so the option is drawn before its number with every
        // compiler, and a variant always means the same turns.
        const Turn turn = {static_cast<CompileOption>(random.Below(kCompileOptionCount)), random.Below(9)};
        // The first two are also for drivers that leave inputs out, and without the third no program is
        // right.
        if (turn.option != PruneInputChannels && turn.option != PruneInputs && turn.option != LinkBlocks &&
            std::ranges::none_of(turns, [&](const Turn& other) { return other.option == turn.option; }))
            turns.push_back(turn);
    }
    // There can be fewer than were drawn, at most 11: an option that comes up again is dropped,
    // since a second turn would undo or replace the first.
    return turns;
}

// Turns some switches over, and tells which.
std::string TurnSwitches(uint32_t variant, CShader& shader)
{
    // The variant is the only source of chance here, so the one in a failure's description repeats
    // the same switches.
    Draws random(variant);
    std::string text;
    SCompileOptions options;
    shader.FillOptions(random.Below(2) != 0, options);
    // Switches below are turned over from the values in controls, which therefore have to be
    // filled by then.
    shader.FillControls();
    for (const Turn& turn : ChooseTurns(random)) {
        EXPECT_TRUE(Ok(shader.SetCompileOption(static_cast<uint32_t>(turn.option), turn.ValueIn(options))));
        text += turn.TextIn(options);
    }
    for (uint32_t i = random.Below(6); i > 0; --i) {
        using enum CompileControl;
        const uint32_t number = random.Below(kCompileControlCount);
        const auto control = static_cast<CompileControl>(number);
        // Translators need the first, and only some know the second.
        if (control == LowerSwitches || control == ConvertSubroutines)
            continue;
        // Again by the order of the enumerators: from UnrollLimit on they are numbers, here 0 to
        // 19, with one switch among them.
        const bool isNumber = control >= UnrollLimit && control != LowerIndexedResources;
        const uint32_t value = isNumber ? random.Below(20) : !shader.controls[control];
        EXPECT_TRUE(Ok(shader.SetCompileControl(number, value)));
        text += "control " + std::to_string(number) + " is " + std::to_string(value) + ", ";
    }
    return text;
}

// The same for the steps of the pipeline, where a client hands over no switches.
class TurnedSteps : public IPipelineObserver
{
public:
    // Registers itself for all compiles and remembers the observer before it. It has to live
    // through the compile, and nested ones have to end in reverse order, as the destructor puts
    // the remembered one back.
    explicit TurnedSteps(const CompileTarget& target) : other_(ofAllCompiles)
    {
        if (target.variant != 0) {
            Draws random(target.variant);
            turns_ = ChooseTurns(random);
        }
        // One option that the target names, on top of the random ones. If it is one with a number,
        // that becomes 0.
        if (target.turned)
            turns_.push_back({*target.turned, 0});
        if (!turns_.empty())
            ofAllCompiles = this;
    }
    ~TurnedSteps() override { ofAllCompiles = other_; }
    // The destructor of a copy would take the observer away too early.
    TurnedSteps(const TurnedSteps&) = delete;

    bool MayRun(const char* name, CPipelineRun& run) override
    {
        // The turns depend on this exact name: if the step is called something else, they are
        // never applied, and nothing reports it.
        if (std::string_view(name) == "dominator trees") // the first; wider kernels may go on from there
            ApplyTo(run);
        // An earlier observer keeps its say about which steps run.
        return !other_ || other_->MayRun(name, run);
    }
    void AfterStep(const char* step, const CIRProgram& program) override
    {
        if (other_)
            other_->AfterStep(step, program);
    }

    std::string text; // of the last compile

private:
    void ApplyTo(CPipelineRun& run)
    {
        // Cleared before the early return, so that the text never tells of turns from a compile
        // before this one.
        text.clear();
        if (run.request.without.any()) // a second compile, which leaves out what it has to
            return;
        for (const Turn& turn : turns_) {
            // The text has to come first. After the assignment, a switch would be reported with
            // the value it had before. The run and its program each have a copy of the options,
            // and both have to change.
            text += turn.TextIn(run.options);
            run.options[turn.option] = run.program.options[turn.option] = turn.ValueIn(run.options);
        }
    }

    std::vector<Turn> turns_;
    IPipelineObserver* const other_; // that was there before
};

} // namespace

ShaderProgram::ShaderProgram(const std::string& text, const Fill& fill, SHADER_TYPE stage,
                             const RegistersWithoutValue& withoutValue)
    : isPixel_(stage == SHADER_TYPE::Pixel), objects_(isPixel_ ? 4 : 2), withoutValue_(withoutValue)
{
    // Failures of reading and interpreting are collected as text, so that a caller can drop such a
    // program instead of failing at once.
    mistakes = FailuresOf([&] {
        const Whole whole(text, isPixel_, withoutValue_);
        text_ = whole.Text();
        // Taken from the whole text, since the added moves name inputs that the program itself
        // doesn't.
        const RegisterSets registers(text_);
        for (uint32_t buffer : registers[ILRegister::ConstantBuffer])
            for (uint32_t element = 0; element <= kBufferSize; ++element) { // messages read two at a time
                const Register reg{ILRegister::ConstantBuffer, buffer, element};
                // Buffers and constants are the same for all vertices or pixels. Only inputs
                // differ between them.
                for (uint32_t object = 0; object < objects_; ++object)
                    sources_[object][reg] = fill(reg, element);
            }
        for (uint32_t object = 0; object < objects_; ++object) {
            for (uint32_t number : registers[ILRegister::Constant])
                sources_[object][{ILRegister::Constant, number}] = fill({ILRegister::Constant, number}, 0);
            for (uint32_t number : registers[ILRegister::Input])
                sources_[object][{ILRegister::Input, number}] = InputOf(fill, number, object);
        }
        Interpret();
        // Interpret counts lines of the whole text, but callers remove lines from the one they
        // handed in.
        if (inexactLine)
            inexactLine = whole.LineOf(*inexactLine);
    });
}

ShaderProgram::Vector ShaderProgram::InputOf(const Fill& fill, uint32_t number, uint32_t object) const
{
    if (!isPixel_)
        return fill({ILRegister::Input, number}, object);
    // The second input of a pair has the value numbered 1 of the first, for the whole quad: v13 is
    // filled like v3.
    if (number >= kOtherInputs)
        return fill({ILRegister::Input, number - kOtherInputs}, 1);
    // Interpolated inputs differ between rows only, so pixels 0 and 1 get value 0, and pixels 2
    // and 3 get value 1. RunPixels makes its planes from these two rows.
    return fill({ILRegister::Input, number}, IsInterpolated(number) ? object / 2 : 0);
}

void ShaderProgram::Interpret()
{
    const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    ParseIL(text_, *program);
    for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
        const CShaderInstruction& il = *program->GetInstruction(i);
        const std::string number = std::to_string(il.GetLabel());
        if (il.GetHeader().opcode == ILOpcode::Call) {
            // A shortened program may have lost a function that it still calls. This makes it a
            // mistake.
            EXPECT_NE(text_.find("Label #" + number + "\n"), text_.npos) << "no function " << number;
        }
    }
    // Each derivative that a pixel computes, in their order. Those of its neighbours are known in the next
    // round, on which the ones that follow depend.
    std::vector<Vector> derived[kObjects], before[kObjects];
    // Repeats until no argument of a derivative changes. In the first round all derivatives are 0.
    // The derivative of a derivative takes three rounds: the second gets the inner one right, the
    // third the outer one, and finds its arguments unchanged. Programs without any need just one.
    do {
        std::ranges::swap(derived, before);
        for (uint32_t object = 0; object < objects_; ++object) {
            ILInterpreter interpreter(*program);
            interpreter.registers = sources_[object];
            interpreter.texture = SampleTexture;
            interpreter.hasMissing = withoutValue_.HasAny();
            // Kernels have 2 instead of 1 in y for the lower row, but the added moves only ask
            // whether it is zero.
            if (isPixel_)
                interpreter.registers[{ILRegister::Temporary, kPlaceRegister}] = {object % 2, object / 2};
            derived[object].clear();
            interpreter.derivative = [&](ILOpcode opcode, const Vector& value) {
                // Derivatives are matched between pixels by their order, so the number is taken
                // before the list grows. A neighbour that took another way may have fewer, and
                // counts as zero there.
                const size_t number = derived[object].size();
                derived[object].push_back(value);
                return DerivativeOf(opcode, object, [&](uint32_t pixel) {
                    return number < before[pixel].size() ? before[pixel][number] : Vector{};
                });
            };
            isDiscarded_[object] = interpreter.Run().find("discard") != std::string::npos;
            if (interpreter.inexact)
                inexactLine = interpreter.inexact;
            // Each round runs the whole program again, and only the results of the last one count.
            outputs_[object].clear();
            for (const auto& [reg, value] : interpreter.registers)
                if (reg.kind == ILRegister::Output) {
                    outputs_[object][reg.number] = value;
                    // A bit for each channel, set where the value depends on a register that never
                    // got one.
                    missing_[object][reg.number] = interpreter.MissingIn(reg);
                }
        }
    } while (!std::ranges::equal(derived, before));
}

std::string ShaderProgram::SourceText() const
{
    std::string text;
    for (uint32_t object = 0; object < objects_; ++object)
        for (const auto& [reg, value] : sources_[object]) {
            // Constants and buffers are shared, so further vertices or pixels list only the inputs
            // in which they differ from the first.
            if (object != 0 && (reg.kind != ILRegister::Input || value == sources_[0].at(reg)))
                continue;
            text += reg.kind == ILRegister::Input ? "v" : reg.kind == ILRegister::Constant ? "c" : "cb";
            // Element 0 of a buffer appears without brackets, like a register that has no
            // elements.
            text +=
                std::to_string(reg.number) + (reg.element ? "[" + std::to_string(reg.element) + "]:" : ":");
            for (uint32_t channel : value) {
                char number[40];
                std::snprintf(number, sizeof number, " %#x=%g", channel, std::bit_cast<float>(channel));
                text += number;
            }
            text += "\n";
        }
    return text;
}

void ShaderProgram::Write(ProgramCompile& compile, uint32_t arraySize) const
{
    compile.shader->bindings.hasLayout = true;
    compile.shader->bindings.layout.firstConstantBuffer = kFirstBuffer;
    // Buffer n of the program sits at place 8 + n of the table, where RunKernel puts its contents.
    compile.shader->bindings.layout.lastConstantBuffer = kFirstBuffer + 15;
    compile.shader->bindings.layout.firstResource = kFirstTexture;
    compile.shader->bindings.layout.lastResource = kFirstTexture + kTextures - 1;
    for (uint32_t i = 0; i < kTextures; ++i)
        compile.textures[kFirstTexture + i] = kTextureShapes[i].Describe();
    Declare(*compile.shader, RegisterSets(text_), arraySize);
    ParseIL(text_, *compile.shader->program->mainProgram);
}

std::vector<ObjectOutputs> ShaderProgram::RunKernel(ProgramCompile& compile) const
{
    // The appended vectors land at their own index only because the elements of a buffer come in
    // order and without gaps, as the constructor fills them from 0.
    for (const auto& [reg, value] : sources_[0]) {
        if (reg.kind == ILRegister::ConstantBuffer)
            compile.buffers[kFirstBuffer + reg.number].push_back(AsFloats(value));
        else if (reg.kind == ILRegister::Input)
            compile.inputs[reg.number] = {AsFloats(value), AsFloats(sources_[1].at(reg))};
        else
            compile.constants[reg.number] = AsFloats(value);
    }
    return compile.RunObjects();
}

void ShaderProgram::ExpectKernel(ProgramCompile& compile, uint32_t steps) const
{
    uint32_t number = 0;
    // A kernel may give more objects than were interpreted, which then repeat: object 5 is
    // compared with vertex 5 % 2 = 1.
    for (const ObjectOutputs& object : RunKernel(compile)) {
        // Walks along the kernel's outputs and the expected ones together, so both need the same
        // registers in rising order.
        auto registers = object.begin();
        for (const auto& [output, expected] : outputs_[number % objects_]) {
            const std::array<uint32_t, 4>& actual = *registers++;
            const uint32_t missing = missing_[number % objects_].at(output);
            // Channels without a value may hold anything. Others may be a few steps off, or be
            // another form of what is no number.
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (!(missing >> c & 1) && FloatsApart(actual[c], expected[c]) > steps &&
                    !AreNoNumbers(actual[c], expected[c]))
                    ADD_FAILURE() << "o" << output << "."
                                  << "xyzw"[c] << " of object " << number << " is " << std::hex << actual[c]
                                  << " instead of " << expected[c];
        }
        ++number;
    }
}

uint32_t ShaderProgram::InputRegisters(uint32_t channels) const
{
    const auto inputs = static_cast<uint32_t>(RegisterSets(text_)[ILRegister::Input].size());
    // A register holds 8 channels of 32 bits, so 10 inputs of 4 components take 10 * 4 * 16 / 8 =
    // 80 registers at 16 channels.
    return inputs * kChannelCount * channels / 8;
}

// --- As pixel shaders

void ShaderProgram::Write(PixelClient& client, const CompileTarget& target) const
{
    using enum ILRegister;
    const RegisterSets registers(text_);
    for (uint32_t input : registers[Input])
        client.DeclareInput(input, SHADER_USAGE::TextureCoordinate,
                            IsInterpolated(input) ? SHADER_INTERPOLATION_MODE::Linear
                                                  : SHADER_INTERPOLATION_MODE::Constant);
    for (uint32_t output : registers[Output])
        client.program->DeclareOutput(output, SHADER_USAGE::Color, output, SHADER_MASK::XYZW);
    for (uint32_t first : registers.indexed[static_cast<uint32_t>(Input)])
        client.program->DeclareIndexedInput(first, LastIndexed(Input, first));
    for (uint32_t first : registers.indexed[static_cast<uint32_t>(Output)])
        client.program->DeclareIndexedOutput(first, LastIndexed(Output, first));
    for (uint32_t buffer : registers[ConstantBuffer])
        client.program->DeclareConstantBuffer(buffer);
    for (uint32_t texture : registers[Resource])
        client.program->DeclareResource(texture, kTextureShapes[texture].type,
                                        SHADER_RESOURCE_RETURN_TYPE::Float);
    for (uint32_t i = 0; i < kTextures; ++i) // whether it is named or chosen
        client.units.textures[kFirstTexture + i] = kTextureShapes[i].Describe();
    for (uint32_t sampler : registers[Sampler])
        client.program->DeclareSampler(sampler, {});
    for (uint32_t constant : registers[Constant])
        client.program->DeclareConstantRegister(constant);
    for (uint32_t temporary : registers[Temporary])
        client.program->DeclareTemporaryRegister(temporary);
    for (uint32_t array : registers.arrays)
        client.program->DeclareIndexedTemporaryArray(array, target.arraySize);
    if (target.keepsDenormals)
        client.program->DeclareFloatDenormMode(OXA_FLOAT_PRECISION::Single, OXA_FLOAT_DENORM_MODE::Keep);
    // The two instructions written next need it even where the text has no move that names it.
    client.program->DeclareTemporaryRegister(kPlaceRegister);
    // The lowest bit of a lane's number is its column and the next its row: lane 6 gives x = 0 and
    // y = 2, the lower left pixel of the second quad.
    client.Write("LaneIndex " + kPlaceInQuad + " =\nAnd " + kPlaceInQuad + " = " + kPlaceInQuad +
                 ", (1, 2, 0, 0)\n" + text_);
}

std::map<std::pair<uint32_t, uint32_t>, Vector> ShaderProgram::RunPixels(PixelClient& client,
                                                                         uint32_t kernel) const
{
    for (const auto& [reg, value] : sources_[0]) {
        // Pixel 2 is the first of the lower row. Where both rows have the same value, as for
        // constant inputs, the plane is flat.
        const Vec4 upper = AsFloats(value), lower = AsFloats(sources_[2].at(reg));
        if (reg.kind == ILRegister::ConstantBuffer)
            client.buffers[reg.number].push_back(upper);
        else if (reg.kind == ILRegister::Constant)
            client.constants[reg.number] = upper;
        else
            for (uint32_t c = 0; c < kChannelCount; ++c)
                client.inputs[reg.number][c] = PixelClient::PlaneOfRows(upper[c], lower[c]);
    }
    std::map<std::pair<uint32_t, uint32_t>, Vector> written;
    // A pixel that was discarded or isn't covered has no entry, which ExpectPixels tells apart
    // from a wrong color.
    for (const PixelWrite& write : client.Run(kernel))
        written[{write.pixel, write.binding - PixelClient::kFirstTarget}] = write.color;
    return written;
}

namespace {

// Squares of a thread may have no pixel that counts, and so may whole halves of it.
uint32_t SomePixels(uint32_t width)
{
    constexpr uint32_t kSquare = 15, kHalf = 0xFF;
    // Starts from the width, so each width has the same covered pixels in every run.
    NoiseSource chance(width);
    // A bit is set if either draw has it, so about three of four pixels count before squares and
    // halves are taken out.
    uint32_t pixels = chance.Bits() | chance.Bits();
    for (uint32_t first = 0; first < 32; first += 4)
        pixels &= chance.Bits() % 4 == 0 ? ~(kSquare << first) : ~0u;
    for (uint32_t first = 0; first < 32; first += 8)
        pixels &= chance.Bits() % 4 == 0 ? ~(kHalf << first) : ~0u;
    // At least one pixel within the width has to count, or there would be nothing to compare.
    return pixels | 1u << chance.Bits() % width;
}

} // namespace

void ShaderProgram::ExpectPixels(PixelClient& client, uint32_t kernel, uint32_t steps) const
{
    client.covered = SomePixels(PixelClient::kWidths[kernel]);
    const auto written = RunPixels(client, kernel);
    for (uint32_t pixel = 0; pixel < PixelClient::kWidths[kernel]; ++pixel)
        for (const auto& [output, expected] : outputs_[pixel % 4]) {
            // Pixels that aren't covered have no results of their own.
            if (!(client.covered >> pixel & 1))
                continue;
            const auto actual = written.find({pixel, output});
            const bool isWritten = actual != written.end();
            const uint32_t missing = missing_[pixel % 4].at(output);
            const bool isLeftOut = !isWritten && missing == 0xF; // it was never to have a value
            // Being written and being discarded have to exclude each other, so equal answers are a
            // fault. An output without a value in any channel is the exception: it may be left
            // out.
            if (isWritten == isDiscarded_[pixel % 4] && !isLeftOut)
                ADD_FAILURE() << "o" << output << " of pixel " << pixel
                              << (isWritten ? " is written instead of discarded" : " is not written");
            if (!isWritten || isDiscarded_[pixel % 4])
                continue;
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if (!(missing >> c & 1) && FloatsApart(actual->second[c], expected[c]) > steps &&
                    !AreNoNumbers(actual->second[c], expected[c]))
                    ADD_FAILURE() << "o" << output << "."
                                  << "xyzw"[c] << " of pixel " << pixel << " is " << std::hex
                                  << actual->second[c] << " instead of " << expected[c];
        }
}

std::string ShaderProgram::FaultOfPixels(const CompileTarget& target, const PixelJudge& judge) const
{
    PixelClient client(DeviceOf(target));
    // Has to exist before the compile, and its text is read after it.
    const TurnedSteps steps(target);
    std::string kernels;
    std::string fault = FailuresOf([&] {
        Write(client, target);
        SHardwareInfo& hardware = static_cast<CShaderCompiler*>(client.compiler)->hardware;
        hardware.executionUnits = 5; // which kernels for 32 pixels keep busy, too
        if (target.reach != 0)
            LimitBranches(hardware, target.family, target.reach);
        if (target.hasFewRegisters) {
            const RegisterSets sets(text_);
            // With 6 inputs and an index that starts from o7, this is 30 + 2 * 6 + 4 * 1 = 46
            // registers. The limit is 128.
            uint32_t registers = kFewRegisters + 2 * static_cast<uint32_t>(sets[ILRegister::Input].size());
            // Outputs that an index chooses can't wait in memory.
            for (const uint32_t first : sets.indexed[static_cast<uint32_t>(ILRegister::Output)])
                registers += kChannelCount * (LastIndexed(ILRegister::Output, first) + 1 - first);
            hardware.generalRegisters = std::min(registers, 128u);
            hardware.spillRegisters = 4 * kFewPlaces;
        }
        if (target.level == OPTIMIZER_LEVEL::None) // some kernels have the program's loops
            hardware.unrollBudget = 0;
        // A failure here leaves the lambda, so no kernel is judged, and the fault tells of the
        // compile alone.
        ASSERT_TRUE(
            client.Compile(nullptr, target.level, target.startsWide ? SIMD_LEVEL::NoSimd8 : SIMD_LEVEL::All));
        for (uint32_t kernel = 0; kernel < std::size(PixelClient::kWidths) && kernels.empty(); ++kernel) {
            if (!client.HasKernel(kernel))
                continue;
            // Caught apart from the other failures, so that the width and the code of the faulty
            // kernel follow them. The loop ends with the first such kernel.
            const std::string found = FailuresOf([&] { judge(client, kernel); });
            if (!found.empty())
                kernels = found + "for " + std::to_string(PixelClient::kWidths[kernel]) + " pixels\n" +
                          Disassemble(client.Kernel(kernel), static_cast<Family>(target.family));
        }
    });
    return fault.empty() && kernels.empty() ? "" : fault + steps.text + Describe(target) + kernels;
}

std::string ShaderProgram::Describe(const CompileTarget& target) const
{
    const Device device = DeviceOf(target);
    return "family " + std::to_string(static_cast<uint32_t>(target.family)) + ", level " +
           std::to_string(static_cast<uint32_t>(target.level)) + ", client " +
           std::to_string(static_cast<uint32_t>(target.client)) + ", arrays of " +
           std::to_string(target.arraySize) + ", shared functions " + std::to_string(target.sharesFunctions) +
           ", channels " + std::to_string(target.channels) + ", variant " + std::to_string(target.variant) +
           ": product " + std::to_string(static_cast<uint32_t>(device.platform.product)) + ", revision " +
           std::to_string(device.platform.revision) + ", features " +
           std::to_string(device.adapter.features) + (target.keepsDenormals ? ", keeps denormals" : "") +
           (target.hasFewRegisters ? ", few registers" : "") + "\n" + text_ + SourceText();
}

std::string ShaderProgram::Fault(const CompileTarget& target, uint32_t steps) const
{
    return isPixel_ ? FaultOfPixels(target, [&](PixelClient& client,
                                                uint32_t kernel) { ExpectPixels(client, kernel, steps); })
                    : FaultOfVertices(target, [&](ProgramCompile& compile) { ExpectKernel(compile, steps); });
}

// For comparing kernels with each other instead of with the interpreter. The judge reports
// nothing, so a fault can only come from compiling or running.
std::string ShaderProgram::Settle(const CompileTarget& target)
{
    if (isPixel_)
        return FaultOfPixels(target, [this](PixelClient& client, uint32_t kernel) {
            // Every pixel counts here, as each of the first quad has to give its results. Kernels
            // of several widths are run, and the last one that writes a pixel stays.
            client.covered = ~0u;
            for (const auto& [place, color] : RunPixels(client, kernel))
                if (place.first < objects_)
                    outputs_[place.first][place.second] = color;
        });
    return FaultOfVertices(target, [this](ProgramCompile& compile) {
        const std::vector<ObjectOutputs> objects = RunKernel(compile);
        for (uint32_t object = 0; object < objects_; ++object) {
            auto value = objects[object].begin();
            for (auto& [output, expected] : outputs_[object])
                expected = *value++;
        }
    });
}

// Only the outputs are taken. Which channels are missing and which pixels are discarded stays as
// this program found it.
void ShaderProgram::TakeResults(const ShaderProgram& other) { std::ranges::copy(other.outputs_, outputs_); }

std::string ShaderProgram::FaultOfVertices(const CompileTarget& target, const Judge& judge) const
{
    std::unique_ptr<ProgramCompile> compile;
    uint32_t registers = kFewRegisters;
    if (target.channels == 0) {
        auto vertex = std::make_unique<VertexCompile>(target.family, target.client);
        // No vertex of that program has such an attribute, but only one path converts any.
        vertex->state.attributes[SVertexCompileState::kAttributes - 1].isConverted = target.staysOnVec4Path;
        compile = std::move(vertex);
    } else {
        // A wide dispatch has no room for many inputs.
        uint32_t channels = target.channels;
        // 10 inputs at 32 channels take 160 registers, more than 64, so the width is halved; at 16
        // they take 80, which is within 96. Widths of 8 are kept however many inputs there are.
        while (channels > 8 && InputRegisters(channels) > (channels == 32 ? 64 : 96))
            channels /= 2;
        compile = std::make_unique<ScalarCompile>(target.family, target.client, channels);
        // With 6 inputs at 16 channels, this is 30 * 16 / 8 + 48 = 108. With 10 inputs it would be
        // 140, and stays at 128.
        registers = std::min(registers * std::min(channels, 16u) / 8 + InputRegisters(channels), 128u);
    }
    std::string switches;
    std::string fault = FailuresOf([&] {
        Write(*compile, target.arraySize);
        if (target.keepsDenormals)
            compile->shader->program->denormModes[static_cast<uint32_t>(OXA_FLOAT_PRECISION::Single)] =
                OXA_FLOAT_DENORM_MODE::Keep;
        SetControls(*compile->shader, target);
        if (target.variant != 0) {
            compile->UseDevice(DeviceOf(target));
            // Comes after SetControls, so a random choice may replace what was set there, except
            // for the two controls that it skips.
            switches = TurnSwitches(target.variant, *compile->shader);
        }
        if (target.hasFewRegisters) {
            compile->compiler->hardware.generalRegisters = registers;
            // In proportion to the width: 192 for whole vectors, and 192 * 8 = 1536 for 16
            // channels.
            compile->compiler->hardware.spillRegisters = kFewPlaces * std::max(target.channels / 2, 1u);
        }
        if (target.reach != 0)
            LimitBranches(compile->compiler->hardware, target.family, target.reach);
        compile->lacksObjects = target.lacksObjects;
        // Leaves the lambda if the compile fails, so the judge only sees kernels that exist.
        ASSERT_EQ(compile->Compile(target.level), ErrorCode::Success);
        judge(*compile);
    });
    if (fault.empty())
        return fault;
    fault += switches + Describe(target);
    // A failed compile has no code to show, so the description of the target has to do.
    return compile->IsCompiled() ? fault + Disassemble(compile->Kernel(), static_cast<Family>(target.family))
                                 : fault;
}

} // namespace OXA::TestTools
