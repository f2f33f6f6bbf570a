/*
 * Turns the registers, source modifiers, scaled results and paired instructions of pixel shaders
 * 1.x into plain IL operations. BeginWrite directs target_ to where the translation writes,
 * perhaps a helper register, and keeps the scaled result's destination in place_. EndWrite then
 * scales and, behind the second of a pair, delivers the first result, which waiting_ carries from
 * one instruction to the next. So the two calls have to enclose an instruction's translation, in
 * program order. FinishProgram comes last, as it needs the final register 0, waiting_ and
 * bumpStages_.
 */
#include "frontend/d3d9/legacy_pixel_translator.h"

#include "shader/pixel_shader.h"

#include <bit>
#include <cmath>

namespace OXA::Tokens {
namespace {

using IL = ILOpcode;

constexpr uint32_t kRunsWithTheLast = 1u << 30;

} // namespace

Source LegacyPixelTranslator::FindSource(const Parameter& parameter)
{
    const uint32_t number = parameter.Number();
    // The values lie directly behind the program's r0 to r7, so t3 is temporary 8 + 3 = 11. A
    // program that names r8 itself is refused below, or it would reach them.
    if (parameter.Is(RegisterType::Texture) && HasTextureValues() && number < kTextureCoordinates)
        return From(kTextures + number);
    if (parameter.Is(RegisterType::Temporary) && number > kLastProgramTemporary)
        Refuse();
    return PixelTranslator::FindSource(parameter);
}

Target LegacyPixelTranslator::FindTarget(const Parameter& parameter)
{
    const uint32_t number = parameter.Number();
    if (parameter.Is(RegisterType::Texture) && HasTextureValues() && number < kTextureCoordinates)
        return To(kTextures + number);
    if (!parameter.Is(RegisterType::Temporary) || number > kLastProgramTemporary)
        Refuse();
    return PixelTranslator::FindTarget(parameter);
}

Source LegacyPixelTranslator::Modify(const Source& source, const Parameter& parameter, uint32_t place)
{
    // The result gets a temporary of its own for each place, so that the modified sources of one
    // instruction don't overwrite each other. Negation comes last: 0.75 with BiasNegate becomes
    // 0.25 and then -0.25.
    const Target modified = To(kModified + place);
    const Source value = From(kModified + place);
    switch (parameter.GetModifier()) {
    case Modifier::Bias:
    case Modifier::BiasNegate:
        Compute(IL::AddFloat, modified, {source, Source::Immediate(-0.5f)});
        break;
    case Modifier::Sign:
    case Modifier::SignNegate:
        Compute(IL::MultiplyAddFloat, modified, {source, Source::Immediate(2.0f), Source::Immediate(-1.0f)});
        break;
    case Modifier::Complement:
        Compute(IL::AddFloat, modified, {-source, Source::Immediate(1.0f)});
        break;
    case Modifier::Double:
    case Modifier::DoubleNegate:
        Compute(IL::MultiplyFloat, modified, {source, Source::Immediate(2.0f)});
        break;
    case Modifier::DivideByZ: // texture instructions divide
    case Modifier::DivideByW:
        return source;
    default:
        return PixelTranslator::Modify(source, parameter, place);
    }
    const bool isNegated = parameter.GetModifier() == Modifier::BiasNegate ||
                           parameter.GetModifier() == Modifier::SignNegate ||
                           parameter.GetModifier() == Modifier::DoubleNegate;
    return isNegated ? -value : value;
}

// Of a pair, the second instruction still reads what was there before the first: the first result waits for
// it. What is scaled is cut to 0..1 afterwards.
void LegacyPixelTranslator::BeginWrite(const Instruction& instruction)
{
    if (instruction.Code() == Opcode::TexKill)
        return;
    PixelTranslator::BeginWrite(instruction);
    place_ = target_;
    // The mark is on the second instruction of a pair, so the first has to look ahead at the next
    // token.
    if (reader_.Peek() & kRunsWithTheLast && reader_.PeekOpcode() != Opcode::Nop &&
        !(instruction.token & kRunsWithTheLast)) {
        waiting_ = place_;
        // place_ was copied before and still saturates, so the later move finds a value that is
        // already cut.
        waiting_->reg.saturate = false;
        place_.reg.number = kWaiting;
    }
    target_ = instruction.destination.Shift() ? To(kUnscaled, place_.reg.writeMask) : place_;
}

void LegacyPixelTranslator::EndWrite(const Instruction& instruction)
{
    if (instruction.Code() == Opcode::TexKill)
        return;
    // A shift of 1 multiplies by 2, one of -1 by 0.5. Saturation applies to this product: 0.75
    // doubled is 1.5 and becomes 1.
    if (const int32_t shift = instruction.destination.Shift())
        Compute(IL::MultiplyFloat, place_, {From(kUnscaled), Source::Immediate(std::ldexp(1.0f, shift))});
    if (waiting_ && instruction.token & kRunsWithTheLast) {
        Compute(IL::Move, *waiting_, {From(kWaiting)});
        waiting_.reset();
    }
}

// The first register is the colour.
void LegacyPixelTranslator::FinishProgram()
{
    // A first result still waits here, so its partner never delivered it.
    if (waiting_)
        Refuse();
    pixelShader_.DeclareOutput(0, SHADER_USAGE::Color, SHADER_MASK::XYZW);
    Target color(ILRegister::Output, 0);
    color.reg.saturate = true;
    Compute(IL::Move, color, {From(0)});
    writtenChannels_ = SShaderWriteMask::XYZW;

    // Behind the constants of fog, the luminance and then the matrix of each stage.
    if (bumpStages_ != 0) {
        // Stages count in pairs: with 2 or 3 as the highest, registers 0 to 9 are declared, and
        // the matrix of stage 3 is in 6 + 3 = 9.
        const uint32_t last = std::bit_width(bumpStages_) - 1u;
        for (uint32_t i = 0; i < 8 + last / 2 * 2; ++i)
            program_.constantRegisters->Declare(i);
    }
    PixelTranslator::FinishProgram();
}

} // namespace OXA::Tokens
