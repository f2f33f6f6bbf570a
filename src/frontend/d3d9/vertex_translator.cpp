/*
 * Maps the registers, declarations and moves of Direct3D 9 vertex programs to the compiler's
 * program, and leaves other parameters to Translator. FindSource, FindTarget and Declare turn
 * register parameters into IL registers and note in bit masks which inputs and outputs came up.
 * Model 3 declares its outputs itself; for older models FindFixedOutput declares an output when it
 * is written. BeginMain gives colours their defaults, FinishMain appends clip distances that read
 * the position output, and FinishProgram evaluates the masks, so it has to come after the last
 * register was looked up.
 */
#include "frontend/d3d9/vertex_translator.h"

#include "frontend/d3d9/usages.h"

#include <algorithm>
#include <bit>

namespace OXA::Tokens {
namespace {

using IL = ILOpcode;

// Numbers 0 to 16; HasInput takes 16 away for model 3.
constexpr uint32_t kInputs = 17;
constexpr uint32_t kOutputs = 12; // of model 3
constexpr uint32_t kSamplers = 4;
constexpr uint32_t kClipPlanes = 6;

// Before model 3, outputs have names, and the stages behind find each in its place.
constexpr struct FixedOutput
{
    RegisterType type;
    uint32_t number;
    // The compiler's output register, which differs from the program's number: point size goes to
    // 1, the colours to 2 and 3, fog to 4.
    uint32_t reg;
    SHADER_USAGE usage;
    uint32_t usageIndex;
    SShaderWriteMask channels = {};
} kFixedOutputs[] = {
    {RegisterType::RasterizerOutput, 0, 0, SHADER_USAGE::Position, 0},
    {RegisterType::RasterizerOutput, 1, 4, SHADER_USAGE::FogFactor, 0, SShaderWriteMask::X},
    {RegisterType::RasterizerOutput, 2, 1, SHADER_USAGE::PointSize, 0},
    {RegisterType::ColorOutput, 0, 2, SHADER_USAGE::Color, 0},
    {RegisterType::ColorOutput, 1, 3, SHADER_USAGE::SecondaryColor, 1},
};
// Texture coordinate n lands in register 5 + n, so the eight fill 5 to 12, right behind the fixed
// rows.
constexpr uint32_t kTextureCoordinates = 8, kFirstTextureCoordinate = 5;

SHADER_MASK Channels(uint32_t mask) { return static_cast<SHADER_MASK>(mask); }

// The last one is for a second normal, which model 3 has no place for.
bool HasInput(Model model, uint32_t number) { return number < kInputs - (model == Vs3); }

} // namespace

Source VertexTranslator::FindSource(const Parameter& parameter)
{
    const uint32_t number = parameter.Number();
    if (parameter.Is(RegisterType::Input) && HasInput(reader_.GetModel(), number)) {
        inputs_ |= 1u << number;
        // A relative read may reach other inputs than this one, so FinishProgram reports the whole
        // range of inputs as indexed.
        indexesInputs_ |= parameter.IsRelative();
        return {ILRegister::Input, number};
    }
    if (parameter.Is(RegisterType::Address) && number == 0)
        return From(kAddress);
    return Translator::FindSource(parameter);
}

Target VertexTranslator::FindFixedOutput(const Parameter& parameter)
{
    using enum ILRegister;
    const auto declare = [&](const FixedOutput& output) -> Target {
        // Fog ignores the program's mask: a write to its Y alone would give X & Y = 0 and declare
        // no channel, though BeginWrite sends the value to X.
        const uint32_t mask =
            output.channels & (output.usage == SHADER_USAGE::FogFactor ? ~0u : parameter.Mask());
        program_.DeclareOutput(output.reg, output.usage, Channels(mask), output.usageIndex);
        declaredOutputs_ |= 1u << output.reg;
        return {Output, output.reg, output.channels};
    };
    const uint32_t number = parameter.Number();
    if (parameter.Is(RegisterType::Output) && number < kTextureCoordinates)
        return declare({RegisterType::Output, number, kFirstTextureCoordinate + number,
                        SHADER_USAGE::TextureCoordinate, number});
    for (const FixedOutput& output : kFixedOutputs)
        if (parameter.Is(output.type) && number == output.number)
            return declare(output);
    Refuse();
    return {};
}

Target VertexTranslator::FindTarget(const Parameter& parameter)
{
    using enum RegisterType;
    const uint32_t number = parameter.Number();
    switch (parameter.Type()) {
    case Address:
        if (number == 0 && !parameter.IsRelative())
            return To(kAddress);
        break;
    case Output:
        if (reader_.GetModel() == Vs3 && number < kOutputs) {
            indexesOutputs_ |= parameter.IsRelative();
            return {ILRegister::Output, number};
        }
        // An older program goes on to the fixed outputs. A model 3 number of 12 or more fails the
        // next test as well and is refused.
        [[fallthrough]];
    case RasterizerOutput:
    case ColorOutput:
        if (reader_.GetModel() != Vs3 && !parameter.IsRelative())
            return FindFixedOutput(parameter);
        break;
    default:
        return Translator::FindTarget(parameter);
    }
    Refuse();
    return {};
}

void VertexTranslator::BeginWrite(const Instruction& instruction)
{
    constexpr uint32_t kLastClampedVersion = 0xFFFE0200;
    Translator::BeginWrite(instruction);
    const Parameter& destination = instruction.destination;
    const bool isFog = destination.Is(RegisterType::RasterizerOutput) && destination.Number() == 1;
    if (isFog)
        target_.reg.writeMask = SShaderWriteMask::X;
    // Or-ing keeps a clamp that is already set. Version tokens hold the major number above the
    // minor one, so 2.0 is the last that clamps colours and 0xFFFE0201 doesn't.
    target_.reg.saturate |=
        (isFog && settings_.clampsFog) ||
        (destination.Is(RegisterType::ColorOutput) && reader_.GetVersion().token <= kLastClampedVersion);
}

void VertexTranslator::Declare(const Instruction& instruction)
{
    const Parameter reg{instruction.words[1]};
    const uint32_t number = reg.Number();
    DeclaredUsage declared(instruction.words[0]);
    const bool hasNamedOutputs = reader_.GetModel() == Vs3;
    if (reg.Is(RegisterType::Input) && HasInput(reader_.GetModel(), number)) {
        // DeclaredUsage gives a transformed position no usage. For older models it becomes
        // Position here; model 3 keeps None and the index.
        if (declared.isTransformedPosition && !hasNamedOutputs)
            declared.usage = SHADER_USAGE::Position;
        inputs_ |= 1u << number;
        program_.DeclareInput(number, declared.usage, Channels(reg.Mask()), declared.index);
    } else if (reg.Is(RegisterType::Output) && hasNamedOutputs && number < kOutputs) {
        // BetweenStages keeps Position for index 0 alone. A second position, index 1, becomes None
        // with index 8 << 4 | 1 = 129, so it can't replace position_, from which FinishMain takes
        // the distances.
        declared = declared.BetweenStages();
        if (declared.usage == SHADER_USAGE::Position)
            position_ = number;
        program_.DeclareOutput(number, declared.usage, Channels(reg.Mask()), declared.index);
        declaredOutputs_ |= 1u << number;
    } else if (reg.Is(RegisterType::Sampler) && hasNamedOutputs && number < kSamplers) {
        DeclareTexture(number, DeclaredTextureType(instruction.words[0]));
    } else {
        Refuse();
    }
}

void VertexTranslator::TranslateOfStage(const Instruction& instruction)
{
    if (instruction.Code() != Opcode::TexLdl)
        return TranslateMove(instruction);
    const Source place = Read(instruction, 0);
    const SampledTexture texture = FindTexture(instruction.sources[1], kSamplers);
    Write(IL::SampleLevel, {place, texture.resource, texture.sampler, place.Select(SShaderSwizzle::WWWW)});
}

// Addresses are integers. Old programs move floats there, which are rounded down; later ones say that they
// mean an address, and round to the nearest.
void VertexTranslator::TranslateMove(const Instruction& instruction)
{
    const Source value = Read(instruction, 0);
    if (!instruction.destination.Is(RegisterType::Address))
        return Write(IL::Move, {value});
    // Mov turns -1.5 into -2, the other opcode turns 2.5 into 2. Rounding is a step of its own in
    // kScratch, so the conversion gets a whole number.
    Compute(instruction.Code() == Opcode::Mov ? IL::RoundDown : IL::RoundNearestEven, To(kScratch), {value});
    Write(IL::FloatToInt, {From(kScratch)});
}

// Channels of a written colour that the program leaves alone, or may leave alone, are those of (0, 0, 0, 1).
void VertexTranslator::BeginMain()
{
    using enum Opcode;
    constexpr uint32_t kColors = 2;
    constexpr Opcode kOpening[] = {If, IfC, Loop, Rep, Label}, kClosing[] = {EndIf, EndLoop, EndRep};
    const auto isAny = [](Opcode opcode, std::span<const Opcode> opcodes) {
        return std::ranges::find(opcodes, opcode) != opcodes.end();
    };
    Parameter colors[kColors];
    uint32_t written[kColors] = {}, depth = 0;
    // Scans ahead with a copy, so that reader_ stays where the translation goes on.
    Reader reader = reader_;
    for (Instruction instruction; reader.GetModel() != Vs3 && reader.Next(instruction);) {
        // A label has no closing opcode here, so depth stays above 0 behind it: writes in
        // subroutines may never run and don't count as certain.
        depth += isAny(instruction.Code(), kOpening) - isAny(instruction.Code(), kClosing);
        const Parameter& destination = instruction.destination;
        if (!destination.Is(RegisterType::ColorOutput) || destination.Number() >= kColors)
            continue;
        colors[destination.Number()] = destination;
        if (depth == 0 && !instruction.HasPredicate())
            written[destination.Number()] |= destination.Mask();
    }
    for (uint32_t i = 0; i < kColors; ++i) {
        if (colors[i].token == 0 || written[i] == SShaderWriteMask::XYZW)
            continue;
        // Whole widens the mask, so the declaration covers the channels that the program leaves
        // out. If it surely writes XYZ, just W is set, to 1.
        Target target = FindFixedOutput(colors[i].Whole());
        target.reg.writeMask = ~written[i];
        Compute(IL::Move, target, {Source::Immediate(0, 0, 0, std::bit_cast<uint32_t>(1.0f))});
    }
}

// The distance of the position from each of the client's planes, packed into the last outputs.
void VertexTranslator::FinishMain()
{
    constexpr uint32_t kFirstDistances = 14;
    uint32_t place = 0;
    for (uint32_t plane = 0; plane < kClipPlanes; ++plane) {
        if (!(settings_.clipPlanes >> plane & 1))
            continue;
        // Places count enabled planes alone: with planes 0, 2 and 5 the distances go to X, Y and Z
        // of register 14. A fifth plane would start register 15.
        const uint32_t reg = kFirstDistances + place / kChannelCount, channel = 1u << place % kChannelCount;
        program_.DeclareOutput(reg, SHADER_USAGE::ClipDistance, Channels(channel));
        Compute(IL::Dot4, {ILRegister::Output, reg, channel},
                {{ILRegister::Constant, plane}, {ILRegister::Output, position_}});
        ++place;
    }
}

void VertexTranslator::FinishProgram()
{
    // The planes lie in front of all constants. The client leaves room for those that nobody has, too.
    const uint32_t planes = std::bit_width(settings_.clipPlanes);
    for (uint32_t plane = 0; plane < planes; ++plane)
        program_.constantRegisters->Declare(plane);
    // Programs of older runtimes don't declare their inputs.
    for (uint32_t reg = 0; reg < kInputs; ++reg)
        if (inputs_ >> reg & 1 && !program_.inputs->IsDeclared(reg))
            program_.DeclareInput(reg, SHADER_USAGE::None, SHADER_MASK::XYZW);
    // Neither has a meaning for an empty mask: first would give 32 and last would wrap. FindSource
    // sets a bit along with indexesInputs_, and the check of declaredOutputs_ comes before the
    // outputs' range.
    const auto first = [](uint32_t registers) { return static_cast<uint32_t>(std::countr_zero(registers)); };
    const auto last = [](uint32_t registers) { return static_cast<uint32_t>(std::bit_width(registers)) - 1; };
    if (indexesInputs_)
        program_.DeclareIndexedInputs(first(inputs_), last(inputs_));
    if (declaredOutputs_ == 0)
        return Refuse();
    if (indexesOutputs_)
        program_.DeclareIndexedOutputs(first(declaredOutputs_), last(declaredOutputs_));
}

} // namespace OXA::Tokens
