// Texture instructions of models 1.x. They compute the coordinates of a sample from the values of earlier
// ones.
#include "frontend/d3d9/legacy_pixel_translator.h"

#include "support/opcode_table.h"

#include <utility>

namespace OXA::Tokens {
namespace {

using IL = ILOpcode;
using Swizzle = SShaderSwizzle;
using enum Opcode;

constexpr SShaderWriteMask kX = SShaderWriteMask::X, kY = SShaderWriteMask::Y, kZ = SShaderWriteMask::Z,
                           kW = SShaderWriteMask::W, kXY = SShaderWriteMask::XY, kXYZ = SShaderWriteMask::XYZ;
constexpr Swizzle kXXXX = Swizzle::XXXX, kYYYY = Swizzle::YYYY, kZZZZ = Swizzle::ZZZZ, kWWWW = Swizzle::WWWW;
constexpr Swizzle kXYZZ = Swizzle::Of(0, 1, 2, 2); // puts the divisor where projections look for it
constexpr Source kOne = Source::Immediate(1.0f);

} // namespace

// Sends an instruction to its translation by opcode. The two kinds without a row are handled at
// the end: the depth quotient, and what discards.
void LegacyPixelTranslator::TranslateOfStage(const Instruction& instruction)
{
    struct Row
    {
        Opcode opcode;
        void (LegacyPixelTranslator::*translate)(const Instruction&);
    };
    // The rows have to ascend by opcode, which the assertion below enforces, so a new one goes
    // where its opcode belongs.
    static constexpr Row kRows[] = {
        {TexCoord, &LegacyPixelTranslator::TranslateCoordinates},
        {Tex, &LegacyPixelTranslator::TranslateSample},
        {TexBem, &LegacyPixelTranslator::TranslateBumpedSample},
        {TexBemL, &LegacyPixelTranslator::TranslateBumpedSample},
        {TexReg2Ar, &LegacyPixelTranslator::TranslateDependentSample},
        {TexReg2Gb, &LegacyPixelTranslator::TranslateDependentSample},
        {TexM3x2Pad, &LegacyPixelTranslator::TranslateMatrixRow},
        {TexM3x2Tex, &LegacyPixelTranslator::TranslateMatrixEnd},
        {TexM3x3Pad, &LegacyPixelTranslator::TranslateMatrixRow},
        {TexM3x3Tex, &LegacyPixelTranslator::TranslateMatrixEnd},
        {TexM3x3Spec, &LegacyPixelTranslator::TranslateMatrixEnd},
        {TexM3x3VSpec, &LegacyPixelTranslator::TranslateMatrixEnd},
        {TexReg2Rgb, &LegacyPixelTranslator::TranslateDependentSample},
        {TexDp3Tex, &LegacyPixelTranslator::TranslateProduct},
        {TexM3x2Depth, &LegacyPixelTranslator::TranslateMatrixEnd},
        {TexDp3, &LegacyPixelTranslator::TranslateProduct},
        {TexM3x3, &LegacyPixelTranslator::TranslateMatrixEnd},
        {Bem, &LegacyPixelTranslator::TranslateBump},
    };
    static_assert(IsSortedByOpcode(kRows));

    // The mask only tells which coordinates count: texture registers get whole values.
    if (HasTextureValues())
        target_.reg.writeMask = SShaderWriteMask::XYZW;
    const Parameter& destination = instruction.destination;
    if (const Row* row = FindRow<kRows>(instruction.Code()))
        return (this->*row->translate)(instruction);
    // The depth is channel x of the named register divided by its channel y.
    if (instruction.Code() == TexDepth)
        return WriteDepthQuotient(From(destination.Number(), kXXXX), From(destination.Number(), kYYYY));
    // What remains discards, by coordinates even where the register has a value.
    Discard(destination.Is(RegisterType::Texture) ? Coordinates(destination.Number())
                                                  : FindSource(destination),
            kXYZ);
}

// --- Parts of several

// The channel of a stage's coordinates that divides the others, where one does.
std::optional<Swizzle> LegacyPixelTranslator::FindDivisor(const Instruction& instruction) const
{
    constexpr uint32_t kProjected = 1, kThreeCoordinates = 3;
    const Parameter& destination = instruction.destination;
    // Programs made from texture stages say in the instruction that they project, and the mask
    // tells how many coordinates count: with XYZ the third divides, otherwise the fourth.
    if (IsOfTextureStages() && instruction.Control() == kProjected)
        return destination.Mask() == kXYZ ? kZZZZ : kWWWW;
    // Otherwise the settings decide for each stage: 0 means no division, 3 means that z divides,
    // and other counts mean w.
    const uint32_t coordinates = settings_.projected[destination.Number()];
    if (coordinates == 0)
        return {};
    return coordinates == kThreeCoordinates ? kZZZZ : kWWWW;
}

// Programs don't say what textures are. Three coordinates find the place in a flat one, too.
Translator::SampledTexture LegacyPixelTranslator::TextureOf(uint32_t stage, bool isFlat)
{
    using enum SHADER_RESOURCE_TYPE;
    // A caller that knows the texture to be flat says so. Otherwise the stage's bit in the
    // settings chooses between a cube and a volume.
    DeclareTexture(stage, isFlat ? Texture2D : settings_.cubes >> stage & 1 ? TextureCube : Texture3D);
    return {stage, {ILRegister::Resource, stage}, {ILRegister::Sampler, stage}};
}

void LegacyPixelTranslator::SampleInto(const Target& target, const SampledTexture& texture,
                                       const Source& place, Form form)
{
    // Sample writes to target_, so the instruction's own target is set aside and put back
    // afterwards. This lets a sample be an intermediate value.
    const Target own = std::exchange(target_, target);
    Sample(texture, place, form);
    target_ = own;
}

Source LegacyPixelTranslator::BumpMatrix(uint32_t stage)
{
    constexpr uint32_t kFirstMatrix = 6;
    // The stage is remembered so that FinishProgram declares the constants up to its matrix. The
    // range check also keeps the shift within the mask.
    if (stage >= kTextureCoordinates)
        Refuse();
    else
        bumpStages_ |= 1u << stage;
    return {ILRegister::Constant, kFirstMatrix + stage};
}

// The first two channels of a value, turned by the matrix of a stage.
void LegacyPixelTranslator::ComputeBump(const Source& offset, uint32_t stage)
{
    const Source matrix = BumpMatrix(stage);
    // The matrix fills one constant: its channels x and y give the first result, z and w the
    // second. For an offset of (1, 2) and a matrix of (1, 0, 0, 3), kPlace gets 1*1 + 2*0 = 1 and
    // 1*0 + 2*3 = 6.
    Compute(IL::Dot2, To(kPlace, kX), {offset, matrix});
    Compute(IL::Dot2, To(kPlace, kY), {offset, matrix.Select(Swizzle::Of(2, 3, 0, 1))});
}

// A division by 0 gives 1.
Source LegacyPixelTranslator::Divide(const Source& value, const Source& divisor)
{
    // The quotient is computed in any case, and the comparison then replaces it, channel by
    // channel, where the divisor equals 0. The result stays in kFactors, so it has to be used
    // before something else writes there.
    Compute(IL::DivideFloat, To(kFactors), {value, divisor});
    Compute(Comparing(IL::CompareSelectFloat, ILComparison::Equal), To(kFactors),
            {divisor, Source::Immediate(0.0f), kOne, From(kFactors)});
    return From(kFactors);
}

void LegacyPixelTranslator::WriteDepthQuotient(const Source& depth, const Source& divisor)
{
    const Source quotient = Divide(depth, divisor);
    // The quotient is complete before the depth target is requested, and the final move cuts it to
    // 0..1.
    Target target = WriteDepth();
    target.reg.saturate = true;
    Compute(IL::Move, target, {quotient});
}

// --- Samples

void LegacyPixelTranslator::TranslateCoordinates(const Instruction& instruction)
{
    // Model 1.4 names its source. The divisor is taken from the register before its swizzle, since
    // the swizzle may have moved or dropped that channel.
    if (!HasTextureValues()) {
        const Parameter& from = instruction.sources[0];
        const Source all = FindSource(from), place = all.Select(from.Swizzle());
        const Modifier modifier = from.GetModifier();
        if (modifier != Modifier::DivideByZ && modifier != Modifier::DivideByW)
            return Write(IL::Move, {place});
        return Write(IL::Move, {Divide(place, all.Select(modifier == Modifier::DivideByZ ? kZZZZ : kWWWW))});
    }
    const Source place = Coordinates(instruction.destination.Number());
    // With a divisor, all channels are divided by it and not cut to 0..1, unlike the plain
    // coordinates below.
    if (const std::optional<Swizzle> divisor = FindDivisor(instruction))
        return Write(IL::DivideFloat, {place, place.Select(*divisor)});
    // Plain coordinates arrive as a value from 0 to 1 with a fourth channel of 1: (1.5, -0.2, 0.5)
    // becomes (1, 0, 0.5, 1). They are built in kPlace because only three of the channels
    // saturate.
    Target cut = To(kPlace, kXYZ);
    cut.reg.saturate = true;
    Compute(IL::Move, cut, {place});
    Compute(IL::Move, To(kPlace, kW), {kOne});
    Write(IL::Move, {From(kPlace)});
}

void LegacyPixelTranslator::TranslateSample(const Instruction& instruction)
{
    if (!HasTextureValues())
        return TranslateSampleFrom(instruction);
    const uint32_t stage = instruction.destination.Number();
    const Source place = Coordinates(stage);
    const std::optional<Swizzle> divisor = FindDivisor(instruction);
    // A projected sample finds its divisor in the fourth channel. Where the third divides, it is
    // copied there; where the fourth does, the coordinates already fit.
    Sample(TextureOf(stage, false), divisor == kZZZZ ? place.Select(kXYZZ) : place,
           divisor ? Form::Projected : Form::Plain);
}

// Model 1.4 names the coordinates: those of a stage, or a register.
void LegacyPixelTranslator::TranslateSampleFrom(const Instruction& instruction)
{
    const Parameter& from = instruction.sources[0];
    const Source place = FindSource(from);
    const SampledTexture texture = TextureOf(instruction.destination.Number(), false);
    switch (from.GetModifier()) {
    // The division happens here and not in the sampler, so the form stays plain and a divisor of 0
    // gives 1, as in Divide.
    case Modifier::DivideByZ:
        return Sample(texture, Divide(place, place.Select(kZZZZ)), Form::Plain);
    case Modifier::DivideByW:
        return Sample(texture, Divide(place, place.Select(kWWWW)), Form::Plain);
    default:
        return Sample(texture, place.Select(from.Swizzle()), Form::Plain);
    }
}

void LegacyPixelTranslator::TranslateBump(const Instruction& instruction)
{
    // Source 1 is the offset that the matrix turns, source 0 the base that it is added to. The
    // stage of the matrix is the number of the destination.
    ComputeBump(Read(instruction, 1), instruction.destination.Number());
    // The matrix gives two channels only, so the rest of kPlace must not reach the destination,
    // whatever its mask says.
    target_.reg.writeMask = target_.reg.WriteMask() & kXY;
    Write(IL::AddFloat, {From(kPlace), Read(instruction, 0)});
}

void LegacyPixelTranslator::TranslateBumpedSample(const Instruction& instruction)
{
    const uint32_t stage = instruction.destination.Number();
    const Parameter& from = instruction.sources[0];
    // The offset is the value of an earlier texture register, while the place is this stage's own
    // coordinates.
    const Source offset = Read(instruction, 0), place = Coordinates(stage);
    // Programs made from stages have the matrix of the stage that the offset comes from.
    const uint32_t bumped = IsOfTextureStages() ? from.Number() : stage;
    // Leaves the turned offset in channels x and y of kPlace, where the steps below continue to
    // work on it.
    ComputeBump(offset, bumped);
    std::optional<Swizzle> divisor = FindDivisor(instruction);
    Source base = place;
    // Here the modifier asks for the division, so it is done before the offset is added. The
    // divisor is then dropped, or the sampler would divide a second time.
    if (const Modifier modifier = from.GetModifier();
        IsOfTextureStages() && (modifier == Modifier::DivideByZ || modifier == Modifier::DivideByW)) {
        Compute(IL::DivideFloat, To(kTexel),
                {place, place.Select(modifier == Modifier::DivideByZ ? kZZZZ : kWWWW)});
        base = From(kTexel);
        divisor.reset();
    }
    // The sampler divides the offset, too.
    if (divisor)
        Compute(IL::MultiplyFloat, To(kPlace, kXY), {From(kPlace), place.Select(*divisor)});
    Compute(IL::AddFloat, To(kPlace, kXY), {From(kPlace), base});
    // With a divisor, it fills both remaining channels and so also the fourth, where the
    // projection needs it. Without one, the base's own channels pass through.
    Compute(IL::Move, To(kPlace, kZ | kW), {divisor ? place.Select(*divisor) : base});
    const SampledTexture texture = TextureOf(stage, true);
    const Form form = divisor ? Form::Projected : Form::Plain;
    if (instruction.Code() == TexBem)
        return Sample(texture, From(kPlace), form);

    constexpr uint32_t kFirstLuminance = 2;
    // Two stages share a constant: the even one has its scale and bias in x and y, the odd one in
    // z and w. Stage 3 uses z and w of register 2 + 3 / 2 = 3.
    const Source luminance(ILRegister::Constant, kFirstLuminance + bumped / 2);
    const bool isOdd = bumped % 2 != 0;
    // The sample goes to kTexel first, as the instruction's result is its product with the
    // luminance.
    SampleInto(To(kTexel), texture, From(kPlace), form);
    Target factor = To(kFactors, kX);
    factor.reg.saturate = true;
    // The luminance is the third channel of the offset's source, times the scale, plus the bias,
    // cut to 0..1. A channel of 0.5 with a scale of 1 and a bias of 0.25 gives 0.75.
    Compute(IL::MultiplyAddFloat, factor,
            {offset.Select(kZZZZ), luminance.Select(isOdd ? kZZZZ : kXXXX),
             luminance.Select(isOdd ? kWWWW : kYYYY)});
    Write(IL::MultiplyFloat, {From(kTexel), From(kFactors, kXXXX)});
}

void LegacyPixelTranslator::TranslateDependentSample(const Instruction& instruction)
{
    const Source value = Read(instruction, 0);
    const uint32_t stage = instruction.destination.Number();
    // This one takes three coordinates from the value, so the texture may be a cube or a volume.
    // The other two take a pair and sample a flat one.
    if (instruction.Code() == TexReg2Rgb)
        return Sample(TextureOf(stage, false), value, Form::Plain);
    const bool isAlphaRed = instruction.Code() == TexReg2Ar;
    // The pair is alpha and red, or green and blue. The last index is only repeated, since a flat
    // texture needs no more than two coordinates.
    Sample(TextureOf(stage, true),
           value.Select(isAlphaRed ? Swizzle::Of(3, 0, 0, 0) : Swizzle::Of(1, 2, 2, 2)), Form::Plain);
}

void LegacyPixelTranslator::TranslateProduct(const Instruction& instruction)
{
    const uint32_t stage = instruction.destination.Number();
    const Source value = Read(instruction, 0);
    // Without a sample, the product itself goes to the channels of the target.
    if (instruction.Code() == TexDp3)
        return Write(IL::Dot3, {Coordinates(stage), value});
    // The product is the first coordinate of a flat texture. The others are cleared first because
    // kPlace may still hold those of an earlier instruction.
    Compute(IL::Move, To(kPlace), {Source::Immediate(0.0f)});
    Compute(IL::Dot3, To(kPlace, kX), {Coordinates(stage), value});
    Sample(TextureOf(stage, true), From(kPlace), Form::Plain);
}

// --- Matrices: each row is the coordinates of another stage, and only the last instruction has a result.

void LegacyPixelTranslator::TranslateMatrixRow(const Instruction& instruction)
{
    const bool isWide = instruction.Code() == TexM3x3Pad;
    // The first row settles the size of the matrix, and the rows and the end that follow have to
    // agree with it.
    if (rowCount_ == 0)
        isWideMatrix_ = isWide;
    // Two rows may precede the end of a wide matrix, one that of a narrow one.
    if (isWide != isWideMatrix_ || rowCount_ > static_cast<uint32_t>(isWide))
        return Refuse();
    const uint32_t stage = instruction.destination.Number();
    // Row n is the product of the stage's coordinates with the value and goes to channel n of
    // kMatrix: the first to x, the second to y.
    Compute(IL::Dot3, To(kMatrix, 1 << rowCount_), {Coordinates(stage), Read(instruction, 0)});
    rows_[rowCount_++] = stage;
}

// Turns the direction to the eye around the normal that the matrix gave.
void LegacyPixelTranslator::Reflect(const Source& eye)
{
    const Source normal = From(kMatrix);
    // Computes 2 * (N.E) * N - (N.N) * E, the reflection scaled by N.N, which saves a division and
    // needs no normal of length 1. For N = (0, 0, 2) and E = (1, 0, 1), N.E is 2 and N.N is 4, so
    // the result is (0, 0, 8) - (4, 0, 4) = (-4, 0, 4), in the direction of (-1, 0, 1).
    Compute(IL::Dot3, To(kFactors, kX), {normal, eye});
    Compute(IL::Dot3, To(kFactors, kY), {normal, normal});
    Compute(IL::MultiplyFloat, To(kPlace, kXYZ), {eye, From(kFactors, kYYYY)});
    Compute(IL::MultiplyFloat, To(kFactors, kX), {From(kFactors), Source::Immediate(2.0f)});
    Compute(IL::MultiplyAddFloat, To(kPlace, kXYZ), {normal, From(kFactors, kXXXX), -From(kPlace)});
}

void LegacyPixelTranslator::TranslateMatrixEnd(const Instruction& instruction)
{
    const Opcode opcode = instruction.Code();
    // The two 3x2 instructions end a narrow matrix, all others that come here a wide one.
    const bool isWide = opcode != TexM3x2Tex && opcode != TexM3x2Depth;
    // The end is itself a row, so exactly one row has to precede it in a narrow matrix and two in
    // a wide one.
    if (rowCount_ != 1 + static_cast<uint32_t>(isWide) || isWide != isWideMatrix_)
        return Refuse();
    const uint32_t stage = instruction.destination.Number();
    Compute(IL::Dot3, To(kMatrix, 1 << rowCount_), {Coordinates(stage), Read(instruction, 0)});
    // The matrix is complete, so the next row starts a new one. The numbers in rows_ stay and are
    // still read below.
    rowCount_ = 0;

    switch (opcode) {
    case TexM3x2Tex:
        return Sample(TextureOf(stage, true), From(kMatrix), Form::Plain);
    case TexM3x2Depth:
        // The first product is divided by the second, and the quotient becomes the depth instead
        // of a colour.
        return WriteDepthQuotient(From(kMatrix, kXXXX), From(kMatrix, kYYYY));
    case TexM3x3Tex:
        return Sample(TextureOf(stage, false), From(kMatrix), Form::Plain);
    case TexM3x3:
        // Three rows fill x, y and z, so the fourth channel gets 1 before the whole value is
        // written.
        Compute(IL::Move, To(kMatrix, kW), {kOne});
        return Write(IL::Move, {From(kMatrix)});
    case TexM3x3Spec:
        // The direction to the eye comes from the instruction's second source and is the same for
        // the whole program.
        Reflect(Read(instruction, 1));
        break;
    default: // the eye's direction lies beside the rows
        // Each of the three stages carries one component of the eye's direction in its fourth
        // coordinate, which the products with the rows leave unused. They are collected in the
        // order of the rows.
        Compute(IL::Move, To(kEye, kX), {Coordinates(rows_[0]).Select(kWWWW)});
        Compute(IL::Move, To(kEye, kY), {Coordinates(rows_[1]).Select(kWWWW)});
        Compute(IL::Move, To(kEye, kZ), {Coordinates(stage).Select(kWWWW)});
        Reflect(From(kEye));
    }
    // Both reflections left their direction in kPlace, and it is sampled without being normalized.
    Sample(TextureOf(stage, false), From(kPlace), Form::Plain);
}

} // namespace OXA::Tokens
