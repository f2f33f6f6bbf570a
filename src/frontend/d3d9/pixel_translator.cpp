/*
 * Translates what is particular to pixel shaders, on top of the shared Translator, whose virtual
 * steps it overrides. FindSource and FindTarget resolve registers and leave to the base class what
 * they don't know. Before model 3 an input is declared when it is first met, in model 3 by its own
 * declaration. Written channels, named inputs and relative reads are collected along the way and
 * settled in FinishProgram, which therefore has to follow the last instruction. Tex and TexLdl go
 * through Sample, where the client's settings may replace the operation that the program asked
 * for.
 */
#include "frontend/d3d9/pixel_translator.h"

#include "frontend/d3d9/usages.h"
#include "il/declare_registers.h"
#include "ilrewrite/registers.h"
#include "shader/pixel_shader.h"

#include <algorithm>
#include <bit>

namespace OXA::Tokens {
namespace {

using IL = ILOpcode;
using Mode = SHADER_INTERPOLATION_MODE;

// Where the stages in front deliver what has no name. Model 3 has its inputs behind the position.
constexpr uint32_t kFirstColor = 2;
constexpr uint32_t kFirstTextureCoordinate = 5;
// In model 3, input n is register 2 + n. Ten of them fill 2 to 11, which leaves 12 for the front
// face.
constexpr uint32_t kPosition = 0, kFirstNamedInput = 2, kFrontFacing = 12;
constexpr uint32_t kNamedInputs = 10;
constexpr uint32_t kFogInput = 4, kUnnamedInput = 1; // no program has a name for the second

constexpr uint32_t kColors = 4; // that leave
constexpr uint32_t kDepthOutput = 7;
constexpr uint32_t kAllChannels = SShaderWriteMask::XYZW;

SHADER_MASK Channels(uint32_t mask) { return static_cast<SHADER_MASK>(mask); }

// Colours are interpolated at the centroid whether or not the program asks; the other usages
// follow its centroid flag.
Mode ModeOf(SHADER_USAGE usage, bool isCentroid)
{
    using enum SHADER_USAGE;
    switch (usage) {
    case Color:
    case SecondaryColor:
        return Mode::LinearCentroid;
    case None:
    case Depth:
    case BlendWeight:
    case BlendIndices:
    case Normal:
    case PointSize:
    case Tangent:
    case Binormal:
    case FogFactor:
        return isCentroid ? Mode::LinearCentroid : Mode::Linear;
    default:
        return isCentroid ? Mode::LinearCentroid : Mode::Default;
    }
}

} // namespace

PixelTranslator::PixelTranslator(std::span<const uint32_t> program, const ProgramConstants& constants,
                                 const PixelSettings& settings, CPixelShader& shader)
    : Translator(program, constants, shader), settings_(settings), pixelShader_(shader)
{
}

// --- Registers

Source PixelTranslator::ReadColor(uint32_t number)
{
    // Colour 0 arrives in register 2 and colour 1 in register 3. The check for an earlier
    // declaration lets both a dcl and each later read come through here.
    const bool isSecond = number == 1;
    if (number > 1)
        Refuse();
    else if (!program_.inputs->IsDeclared(kFirstColor + number))
        pixelShader_.DeclareInput(kFirstColor + number,
                                  isSecond ? SHADER_USAGE::SecondaryColor : SHADER_USAGE::Color,
                                  SHADER_MASK::XYZW, 0, Mode::LinearCentroid);
    return {ILRegister::Input, kFirstColor + number};
}

Source PixelTranslator::ReadCoordinates(uint32_t number, bool isCentroid)
{
    // Coordinates 0 to 7 arrive in registers 5 to 12. Whoever comes first settles the mode: a dcl
    // with centroid ahead of the reads keeps it, though reads pass false.
    const uint32_t reg = kFirstTextureCoordinate + number;
    if (number >= kTextureCoordinates)
        Refuse();
    else if (!program_.inputs->IsDeclared(reg))
        pixelShader_.DeclareInput(reg, SHADER_USAGE::TextureCoordinate, SHADER_MASK::XYZW, number,
                                  isCentroid ? Mode::LinearCentroid : Mode::Default);
    return {ILRegister::Input, reg};
}

Source PixelTranslator::FindSource(const Parameter& parameter)
{
    const uint32_t number = parameter.Number();
    const bool hasNames = reader_.GetModel() == Ps3;
    if (hasNames && parameter.Is(RegisterType::Input) && number < kNamedInputs) {
        // Remembered for FinishProgram, which has to declare the named inputs as one range that
        // can be indexed.
        indexesInputs_ |= parameter.IsRelative();
        return {ILRegister::Input, kFirstNamedInput + number};
    }
    // Register 0 is the position and 1 the front face. The latter is declared with x alone, so x
    // is repeated into all channels.
    if (hasNames && parameter.Is(RegisterType::Miscellaneous) && number <= 1 && !parameter.IsRelative())
        return number == 0 ? Source(ILRegister::Input, kPosition)
                           : Source(ILRegister::Input, kFrontFacing, SShaderSwizzle::XXXX);
    if (!hasNames && !parameter.IsRelative()) {
        if (parameter.Is(RegisterType::Input))
            return ReadColor(number);
        if (parameter.Is(RegisterType::Texture))
            return ReadCoordinates(number, false);
    }
    return Translator::FindSource(parameter);
}

Target PixelTranslator::WriteDepth()
{
    // The depth output has number 7, clear of the colours in 0 to 3, and a single channel.
    pixelShader_.DeclareOutput(kDepthOutput, SHADER_USAGE::Depth, SHADER_MASK::X);
    return {ILRegister::Output, kDepthOutput, SShaderWriteMask::X};
}

Target PixelTranslator::FindTarget(const Parameter& parameter)
{
    const uint32_t number = parameter.Number();
    if (parameter.Is(RegisterType::Color) && number < kColors && !parameter.IsRelative()) {
        pixelShader_.DeclareOutput(number, SHADER_USAGE::Color, SHADER_MASK::XYZW, number);
        return {ILRegister::Output, number};
    }
    if (parameter.Is(RegisterType::Depth) && number == 0 && !parameter.IsRelative())
        return WriteDepth();
    return Translator::FindTarget(parameter);
}

void PixelTranslator::BeginWrite(const Instruction& instruction)
{
    // What is discarded by is read.
    if (instruction.Code() == Opcode::TexKill)
        return;
    // Has to come first, since the lines below look at the target that it sets up and correct it.
    Translator::BeginWrite(instruction);
    // Collects the channels for the check in FinishProgram. A colour written as xyz and later as w
    // counts as complete: 7 | 8 is 15.
    if (target_.reg.kind == ILRegister::Output)
        writtenChannels_ |= instruction.destination.Mask();
    // Whatever mask the instruction has, the output was declared with x only.
    if (instruction.destination.Is(RegisterType::Depth))
        target_.reg.writeMask = SShaderWriteMask::X;
}

// --- Declarations

void PixelTranslator::Declare(const Instruction& instruction)
{
    const Parameter reg{instruction.words[1]};
    const uint32_t number = reg.Number();
    // Samplers are told apart before the model is looked at, as they are declared alike in all of
    // them. The first word holds the type or usage, the second the register.
    if (reg.Is(RegisterType::Sampler) && number < kSamplers)
        DeclareTexture(number, DeclaredTextureType(instruction.words[0]));
    else if (reader_.GetModel() == Ps3)
        DeclareNamedInput(instruction);
    else if (reg.Is(RegisterType::Input))
        ReadColor(number);
    else if (reg.Is(RegisterType::Texture))
        ReadCoordinates(number, reg.IsCentroid());
    else
        Refuse();
}

void PixelTranslator::DeclareNamedInput(const Instruction& instruction)
{
    const Parameter reg{instruction.words[1]};
    const uint32_t number = reg.Number();
    if (reg.Is(RegisterType::Miscellaneous) && number <= 1) {
        if (number == 0)
            pixelShader_.DeclareInput(kPosition, SHADER_USAGE::Position, SHADER_MASK::XYZW, 0, Mode::Default);
        else
            pixelShader_.DeclareInput(kFrontFacing, SHADER_USAGE::FrontFacing, SHADER_MASK::X, 0,
                                      Mode::Default);
        // Leaves before inputs_ is updated, so the position and the front face never widen the
        // range for relative reads.
        return;
    }
    if (!reg.Is(RegisterType::Input) || number >= kNamedInputs)
        return Refuse();
    const DeclaredUsage declared = DeclaredUsage(instruction.words[0]).BetweenStages();
    const uint32_t input = kFirstNamedInput + number;
    // Names that share a register have one mode. The default suits coordinates only, and gives way.
    Mode mode = ModeOf(declared.usage, reg.IsCentroid());
    // A register may be declared several times, with a usage for each group of channels. The
    // larger mode wins, so the order of the declarations doesn't matter.
    if (program_.inputs->IsDeclared(input))
        mode = std::max(mode, program_.inputs->GetInterpolationMode(input));
    pixelShader_.DeclareInput(input, declared.usage,
                              Channels(declared.usage == SHADER_USAGE::Position ? kAllChannels : reg.Mask()),
                              declared.index, mode);
    // The bit is that of the register, not of the program's number: input 0 sets bit 2.
    inputs_ |= 1u << input;
}

// Fog by a factor of the vertices needs it, whether or not the program reads it.
void PixelTranslator::DeclareFogInput()
{
    const CShaderInputDecl& inputs = *program_.inputs;
    if (FindUsage(inputs, SHADER_USAGE::FogFactor))
        return;
    // Before model 3 register 4 is free, between the colours and the coordinates. In model 3 it is
    // the program's input 2 and may be taken; register 1 then serves, as no input of a program
    // maps to it.
    const uint32_t reg = inputs.IsDeclared(kFogInput) ? kUnnamedInput : kFogInput;
    pixelShader_.DeclareInput(reg, SHADER_USAGE::FogFactor, SHADER_MASK::X, 0, Mode::Linear);
}

void PixelTranslator::FinishProgram()
{
    constexpr uint32_t kFogConstants = 2;
    // Earlier models may not leave a channel of their colour open.
    if (reader_.GetModel() == Ps3 ? program_.mainProgram->GetInstructionCount() == 0
                                  : writtenChannels_ != kAllChannels)
        Refuse();
    // Passes the lowest and the highest named register. With inputs 0 and 3, inputs_ is 36 (bits 2
    // and 5), which gives 2 and 5. An empty set has neither, hence the test. A fog input that is
    // added below stays out of this range.
    if (indexesInputs_ && inputs_ != 0)
        program_.DeclareIndexedInputs(std::countr_zero(inputs_), std::bit_width(inputs_) - 1);
    for (uint32_t i = 0; settings_.hasFogConstants && i < kFogConstants; ++i)
        program_.constantRegisters->Declare(i);
    if (settings_.hasFogInput)
        DeclareFogInput();
}

// --- Textures

// Some operations read channels that the program need not declare.
void PixelTranslator::DeclareReads(const Source& source, SShaderWriteMask channels)
{
    CShaderInputDecl& inputs = *program_.inputs;
    const uint32_t reg = source.reg.number;
    if (source.reg.kind != ILRegister::Input || !inputs.IsDeclared(reg))
        return;
    // Looks through the swizzle to the channels really read and removes the declared ones. With xy
    // declared and z read in place, 4 & ~3 leaves z to be added.
    const uint32_t missing =
        ComponentsRead(source.reg, channels) & ~static_cast<uint32_t>(inputs.GetMask(reg));
    // Added channels take usage and index from a channel that already has a name, so the register
    // keeps one meaning.
    const SHADER_CHANNEL named = ChannelWithName(inputs, reg);
    if (missing != 0)
        DeclareRegister(inputs, reg, inputs.GetUsage(reg, named), Channels(missing),
                        inputs.GetUsageIndex(reg, named));
}

void PixelTranslator::Sample(const SampledTexture& texture, const Source& place, Form form)
{
    // With the operation that compares, and the source of its reference.
    constexpr struct
    {
        // Rows stand in the order of Form, whose value is the index; a new form needs a row at the
        // same place.
        IL plain, comparing;
    } kOperations[] = {
        {IL::Sample, IL::SampleCompare},
        {IL::SampleProjected, IL::SampleCompareProjected},
        {IL::SampleBias, IL::SampleCompareBias},
        {IL::SampleLevel, IL::SampleCompareLevel},
    };
    const auto has = [&](uint32_t samplers) { return (samplers >> texture.number & 1) != 0; };
    const bool hasLevel = form == Form::Biased || form == Form::AtLevel;
    // The order of these cases is a priority: gathering wins over comparing, and comparing over
    // ignored levels. A sample at a chosen level isn't gathered and goes on to the cases below.
    if (has(settings_.gathers) && form != Form::AtLevel)
        return GatherTexels(texture, place, form == Form::Projected);
    if (has(settings_.compares)) {
        DeclareReads(place, SShaderWriteMask::Z); // the reference
        return Write(kOperations[static_cast<uint32_t>(form)].comparing,
                     {place, texture.resource, texture.sampler, place.Select(SShaderSwizzle::ZZZZ)});
    }
    // Only a bias or a chosen level is dropped; a projected sample keeps its division.
    if (has(settings_.ignoresLevels) && hasLevel)
        form = Form::Plain;
    Write(kOperations[static_cast<uint32_t>(form)].plain,
          {place, texture.resource, texture.sampler, place.Select(SShaderSwizzle::WWWW)});
}

// Of the texels around a place, the one at its upper left is the first.
void PixelTranslator::GatherTexels(const SampledTexture& texture, const Source& place, bool isProjected)
{
    constexpr SShaderSwizzle kOrder = SShaderSwizzle::Of(2, 0, 1, 3);
    // Asks for the size of level 0, from which half a texel follows: at a width of 256, 0.5 / 256
    // is about 0.00195.
    Compute(IL::ResourceInfoFloat, To(kScratch),
            {Source::Immediate(0u), {ILRegister::Resource, texture.number}});
    Compute(IL::DivideFloat, To(kScratch, SShaderWriteMask::XY), {Source::Immediate(0.5f), From(kScratch)});
    // The query also filled z and w. They are cleared so that the addition below moves x and y
    // only.
    Compute(IL::Move, To(kScratch, SShaderWriteMask::Z | SShaderWriteMask::W), {Source::Immediate(0u)});
    Source found = place;
    // The quotient goes to the next scratch register because the first still holds the offset.
    if (isProjected) { // no message divides before it gathers
        Compute(IL::DivideFloat, To(kScratch + 1), {place, place.Select(SShaderSwizzle::WWWW)});
        found = From(kScratch + 1);
    }
    Compute(IL::AddFloat, To(kScratch), {From(kScratch), found});
    Compute(IL::Gather, To(kScratch),
            {From(kScratch), {ILRegister::Resource, texture.number}, texture.sampler});
    // Puts the gathered channels into the order z, x, y, w, then applies the texture's own swizzle
    // to that: one of xxxx ends up reading gathered z everywhere.
    Write(IL::Move, {From(kScratch, kOrder).Select(texture.resource.reg.swizzle)});
}

void PixelTranslator::Discard(const Source& value, uint32_t channels)
{
    DeclareReads(value, channels);
    // Those that don't count repeat one that does.
    uint32_t selected[kChannelCount] = {}, count = 0;
    // Packs the channels that count to the front. For x and z, selected becomes 0, 2 and the loop
    // below fills it up to 0, 2, 2, 2. Starting that loop at 1 or later keeps selected[c - 1]
    // inside the array when no channel counts.
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (channels >> c & 1)
            selected[count++] = c;
    for (uint32_t c = std::max(count, 1u); c < kChannelCount; ++c)
        selected[c] = selected[c - 1];
    Source tested = value;
    // The scratch register starts as zero and the predicate lets through only some channels of the
    // value. Those held back stay zero, which isn't less than zero, so they discard nothing.
    if (HasPredicate()) { // which decides about each in its own place
        Compute(IL::Move, To(kScratch), {Source::Immediate(0.0f)});
        target_ = To(kScratch, channels);
        Write(IL::Move, {value});
        tested = From(kScratch);
    }
    Do(Comparing(IL::DiscardPerChannel, ILComparison::Less),
       {tested.Select(SShaderSwizzle::Of(selected[0], selected[1], selected[2], selected[3])),
        Source::Immediate(0.0f)});
}

void PixelTranslator::TranslateOfStage(const Instruction& instruction)
{
    constexpr uint32_t kProjected = 1, kBiased = 2;
    if (instruction.Code() == Opcode::TexKill) {
        // The register to test stands in the destination's place, and its mask names the channels;
        // an empty mask means all four.
        const uint32_t mask = instruction.destination.Mask();
        return Discard(FindSource(instruction.destination), mask ? mask : kAllChannels);
    }
    const Source place = Read(instruction, 0);
    const SampledTexture texture = FindTexture(instruction.sources[1], kSamplers);
    switch (instruction.Code()) {
    case Opcode::Tex: {
        const uint32_t control = instruction.Control();
        return Sample(texture, place,
                      control == kProjected ? Form::Projected
                      : control == kBiased  ? Form::Biased
                                            : Form::Plain);
    }
    case Opcode::TexLdl:
        return Sample(texture, place, Form::AtLevel);
    case Opcode::TexLdd:
        // Sources 2 and 3 are the gradients along x and y, so no level has to be found from
        // neighbouring pixels.
        return Write(IL::SampleGradient,
                     {place, texture.resource, texture.sampler, Read(instruction, 2), Read(instruction, 3)});
    default:
        Refuse();
    }
}

} // namespace OXA::Tokens
