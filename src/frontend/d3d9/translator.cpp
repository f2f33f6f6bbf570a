/*
 * Turns a program of shader models 1 to 3 into steps of the input language, in a single pass over
 * its instructions. For each one, Translate sets the predicate and the target first; the handler
 * then reads its operands through ReadAs and ends in Write, which uses both. Handlers come from
 * the opcode's info, from a table or from the stage's subclass. Errors aren't returned on the way:
 * Refuse records them in the emitter, the pass stops at its next check, and Run hands out the
 * status.
 */
#include "frontend/d3d9/translator.h"

#include "device/compiler.h"
#include "il/opcode_table.h"
#include "support/opcode_table.h"

#include <algorithm>

namespace OXA::Tokens {

// The shader must already have its program and main program. `constants` is copied, but the
// definitions that it refers to are not, so they have to outlive the translator.
Translator::Translator(std::span<const uint32_t> program, const ProgramConstants& constants, CShader& shader)
    : reader_(program), shader_(shader), program_(*shader.program),
      emit_(*shader.program->mainProgram, shader.version), constants_(constants)
{
}

ErrorCode Translator::Run()
{
    BeginMain();
    for (Instruction instruction; emit_ && reader_.Next(instruction);) {
        if (instruction.Code() != Opcode::Dcl && instruction.Code() != Opcode::Def)
            emit_.Check(shader_.BeginSourceInstruction());
        Translate(instruction);
    }
    // A loop that is still open at the end would leave its steps without a close.
    if (reader_.IsBroken() || openLoops_ != 0)
        Refuse();
    // A main program may end without a return; its last steps are added here then.
    if (isInMain_ && !hasReturned_)
        FinishMain();
    FinishProgram();
    emit_.Op(ILOpcode::EndProgram);
    // Loops raise `temporaries_` while they are translated, so the highest number is known only
    // now.
    DeclareTemporaries();
    shader_.locations->Finalize();
    return emit_.Status();
}

void Translator::DeclareTemporaries()
{
    program_.temporaries->Declare(0);
    program_.temporaries->Declare(temporaries_ - 1);
}

void Translator::Translate(const Instruction& instruction)
{
    using enum Opcode;
    struct Row
    {
        Opcode opcode;
        void (Translator::*translate)(const Instruction&);
    };
    // Rows stay in the order of the opcodes' values, as the assertion behind the table demands.
    static constexpr Row kRows[] = {
        {Sub, &Translator::TranslateSubtraction},
        {Slt, &Translator::TranslateComparison},
        {Sge, &Translator::TranslateComparison},
        {Lit, &Translator::TranslateLight},
        {Dst, &Translator::TranslateDistance},
        {M4x4, &Translator::TranslateMatrixProduct},
        {M4x3, &Translator::TranslateMatrixProduct},
        {M3x4, &Translator::TranslateMatrixProduct},
        {M3x3, &Translator::TranslateMatrixProduct},
        {M3x2, &Translator::TranslateMatrixProduct},
        {Call, &Translator::TranslateCall},
        {CallNz, &Translator::TranslateCall},
        {Loop, &Translator::TranslateLoop},
        {Ret, &Translator::TranslateReturn},
        {EndLoop, &Translator::TranslateLoopEnd},
        {Label, &Translator::TranslateLabel},
        {Nrm, &Translator::TranslateNormalize},
        {Rep, &Translator::TranslateLoop},
        {EndRep, &Translator::TranslateLoopEnd},
        {If, &Translator::TranslateCondition},
        {ExpP, &Translator::TranslatePartialExponent},
        {LogP, &Translator::TranslatePartialLogarithm},
        {Cnd, &Translator::TranslateSelect},
        {Cmp, &Translator::TranslateSelect},
        {Dp2Add, &Translator::TranslateDot2Add},
        {BreakP, &Translator::TranslateCondition},
    };
    static_assert(IsSortedByOpcode(kRows));

    const Opcode opcode = instruction.Code();
    // Definitions emit nothing, since their values arrive through `constants_`. Returning here
    // also leaves `hasReturned_` alone, so a Nop behind a return doesn't hide it.
    if (opcode == Nop || opcode == Phase || opcode == Def || opcode == DefI || opcode == DefB)
        return;
    if (opcode == Dcl)
        return Declare(instruction);
    // The predicate belongs to one instruction and must not reach the next.
    predicate_.reset();
    if (instruction.HasPredicate())
        predicate_ = ReadAs(instruction.predicate, 0).reg;
    const bool writes = instruction.info->destinations != 0;
    // Has to come before the handler, because Write sends its result to `target_`.
    if (writes)
        BeginWrite(instruction);
    if (!emit_) // numbers may name nothing
        return;
    if (instruction.info->translation != ILOpcode::None)
        TranslateOperation(instruction);
    else if (const Row* row = FindRow<kRows>(opcode))
        (this->*row->translate)(instruction);
    else
        TranslateOfStage(instruction);
    if (writes)
        EndWrite(instruction);
    hasReturned_ = opcode == Ret;
}

// --- Operands

Source Translator::FindSource(const Parameter& parameter)
{
    using enum RegisterType;
    const uint32_t number = parameter.Number();
    switch (parameter.Type()) {
    case Temporary:
        if (number < kProgramTemporaries)
            return From(number);
        break;
    case Constant:
        return ReadConstant(ConstantType::Float, parameter);
    case IntegerConstant:
        return ReadConstant(ConstantType::Integer, parameter);
    case BoolConstant:
        return ReadConstant(ConstantType::Bool, parameter);
    case Loop:
        return From(kLoopRegister, SShaderSwizzle::XXXX);
    case Predicate:
        if (number == 0)
            return {ILRegister::Predicate, number};
        break;
    default:
        break;
    }
    Refuse();
    return {};
}

Target Translator::FindTarget(const Parameter& parameter)
{
    const uint32_t number = parameter.Number();
    if (parameter.Is(RegisterType::Temporary) && number < kProgramTemporaries && !parameter.IsRelative())
        return To(number);
    if (parameter.Is(RegisterType::Predicate) && number == 0 && !parameter.IsRelative())
        return {ILRegister::Predicate, number};
    Refuse();
    return {};
}

// All lie in one buffer of the client, by their type. Four of the last one share a row.
Source Translator::ReadConstant(ConstantType type, const Parameter& parameter)
{
    const SHardwareInfo& hardware = shader_.compiler->hardware;
    const uint32_t number = parameter.Number();
    if (number >= kConstantsOfType[static_cast<uint32_t>(type)] ||
        (parameter.IsRelative() && type != ConstantType::Float)) {
        Refuse();
        return {};
    }
    const uint32_t* const values = constants_.defined.Find(type, number);
    // A defined value can stand in the code only if nobody changes it and its number is known now;
    // a relative one is known when the shader runs. Other constants are read from the buffer.
    if (values && constants_.areFixed && !parameter.IsRelative() && type != ConstantType::Bool)
        return Source::Immediate(values[0], values[1], values[2], values[3]);

    program_.DeclareConstantBuffer(0);
    Source source(ILRegister::ConstantBuffer, 0);
    source.reg.hasIndirectOffset = true;
    source.row = number;
    if (type == ConstantType::Integer)
        source.row += hardware.floatConstants;
    if (type == ConstantType::Bool) {
        source.row = hardware.floatConstants + hardware.integerConstants + number / kChannelCount;
        source.reg.swizzle = SShaderSwizzle::Replicate(number % kChannelCount);
    }
    return source;
}

// What relative addressing adds.
Source Translator::IndexOf(const Parameter& parameter)
{
    const Parameter address{parameter.address};
    if (address.Is(RegisterType::Loop))
        return From(kLoopRegister, SShaderSwizzle::XXXX);
    // In pixel shaders the same register type means a texture, hence the test of the version. The
    // lowest two bits of the swizzle name the channel that holds the index.
    if (address.Is(RegisterType::Address) && address.Number() == 0 && !reader_.GetVersion().IsPixel())
        return From(kAddress, SShaderSwizzle::Replicate(address.Swizzle() & 3));
    Refuse();
    return {};
}

// The index and the precision are set before Modify, so that a stage which overrides it gets the
// complete operand.
Source Translator::ReadAs(const Parameter& parameter, uint32_t place)
{
    Source source = FindSource(parameter);
    if (parameter.IsRelative()) {
        source.reg.hasIndirect = true;
        source.index = IndexOf(parameter).reg;
    }
    if (parameter.HasLowPrecision())
        source.reg.precision = ILPrecision::Bits16;
    return Modify(source.Select(parameter.Swizzle()), parameter, place);
}

// A predicate's Not is expressed as a negation, too. The modifiers that only models 1.x have are
// refused here, and a stage that allows them has to override this. `place` is for such overrides.
Source Translator::Modify(const Source& source, const Parameter& parameter, uint32_t)
{
    switch (parameter.GetModifier()) {
    case Modifier::None:
        return source;
    case Modifier::Negate:
    case Modifier::Not:
        return -source;
    case Modifier::Absolute:
        return source.Absolute();
    case Modifier::AbsoluteNegate:
        return -source.Absolute();
    default:
        Refuse();
        return source;
    }
}

void Translator::BeginWrite(const Instruction& instruction)
{
    const Parameter& destination = instruction.destination;
    target_ = FindTarget(destination);
    // Only SetP may write a predicate.
    if (target_.reg.kind == ILRegister::Predicate && instruction.Code() != Opcode::SetP)
        return Refuse();
    // Narrows the mask that FindTarget gave and adds to its saturation, so limits set by a stage
    // stay in force.
    target_.reg.writeMask = target_.reg.WriteMask() & destination.Mask();
    target_.reg.saturate |= destination.Saturates();
    if (destination.HasLowPrecision())
        target_.reg.precision = ILPrecision::Bits16;
    if (destination.IsRelative()) {
        target_.reg.hasIndirect = true;
        target_.index = IndexOf(destination).reg;
    }
}

void Translator::DeclareTexture(uint32_t number, SHADER_RESOURCE_TYPE type)
{
    // The sampler's declaration stands for the texture's as well, since both are made together
    // here.
    if (program_.samplers->IsDeclared(number))
        return;
    program_.DeclareSampler(number, SHADER_SAMPLER_TYPE::Default);
    program_.DeclareResource(number, {type, SHADER_RESOURCE_RETURN_TYPE::Float});
}

Translator::SampledTexture Translator::FindTexture(const Parameter& parameter, uint32_t samplers)
{
    const uint32_t number = parameter.Number();
    if (!parameter.Is(RegisterType::Sampler) || number >= samplers || parameter.IsRelative()) {
        Refuse();
        return {};
    }
    // Two dimensions are the default, for a texture that no earlier declaration gave a type.
    DeclareTexture(number, SHADER_RESOURCE_TYPE::Texture2D);
    return {number, {ILRegister::Resource, number, parameter.Swizzle()}, {ILRegister::Sampler, number}};
}

// --- Steps

void Translator::Append(CILStep& step, Sources sources)
{
    // There is no instruction once the emitter has failed.
    CShaderInstruction* const il = step.Get();
    if (!il)
        return;
    // Some instructions have sources for older hardware only.
    const uint32_t count = std::min<uint32_t>(GetOpcodeNumSources(il->GetHeader()), sources.size());
    for (uint32_t i = 0; i < count; ++i) {
        const Source& source = sources.begin()[i];
        for (uint32_t c = 0; source.IsImmediate() && c < kChannelCount; ++c)
            il->SetSourceImmediateValue(i, c, &source.values[c]);
        if (source.reg.hasIndirect)
            il->SetSourceIndirectRegister(i, source.index);
        // For constants this is the row that ReadConstant worked out.
        if (source.reg.hasIndirectOffset)
            il->SetSourceIndirectOffset(i, static_cast<int32_t>(source.row));
        step.Src(source.reg);
    }
}

void Translator::Emit(const SShaderOpcodeToken& header, const Target& target, Sources sources,
                      const SShaderSourceRegisterToken* predicate)
{
    CILStep step = emit_.Op(header);
    step.Dst(target.reg);
    if (target.reg.hasIndirect && step.Get())
        step.Get()->SetDestinationIndirectRegister(0, target.index);
    Append(step, sources);
    if (predicate)
        step.Predicate(*predicate);
}

// Ignores the instruction's predicate: for values in between, which only the last step makes
// visible.
void Translator::Compute(const SShaderOpcodeToken& header, const Target& target, Sources sources)
{
    Emit(header, target, sources, nullptr);
}

// Where the operation can't be predicated itself, it runs whole into kResult, and a predicated
// Move copies the chosen channels. Saturation and precision belong to `target_`, so they take
// effect with that Move.
void Translator::Write(const SShaderOpcodeToken& header, Sources sources)
{
    if (!predicate_ || OpcodeSupportsPredicate(header.opcode))
        return Emit(header, target_, sources, predicate_ ? &*predicate_ : nullptr);
    if (target_.reg.kind == ILRegister::Predicate)
        return WriteSomeOfPredicate(header, sources);
    Compute(header, To(kResult, target_.reg.writeMask), sources);
    Emit(ILOpcode::Move, target_, {From(kResult)}, &*predicate_);
}

// Operations write a predicate whole: channels that another one doesn't choose, or it itself, get their own
// value again.
void Translator::WriteSomeOfPredicate(SShaderOpcodeToken comparison, Sources sources)
{
    constexpr Source kZero = Source::Immediate(0.0f), kOne = Source::Immediate(1.0f);
    // With an old predicate of (1, 0, 1, 0), a comparison that gives (0, 1, 1, 1) and a choice of
    // x and y, kScratch goes from the old value to (0, 1, 1, 0), which becomes the new predicate.
    const SShaderSourceRegisterToken before(ILRegister::Predicate, target_.reg.number);
    comparison.opcode = ILOpcode::CompareSelectFloat;
    // Comes first, since the sources may lie in kScratch, which the next step clears. There must
    // be at least two of them.
    Compute(comparison, To(kResult), {sources.begin()[0], sources.begin()[1], kOne, kZero});
    Compute(ILOpcode::Move, To(kScratch), {kZero});
    Emit(ILOpcode::Move, To(kScratch), {kOne}, &before);
    Emit(ILOpcode::Move, To(kScratch), {From(kResult)}, &*predicate_);
    // The predicate is written last because the steps before still read its old value.
    Compute(Comparing(ILOpcode::CompareFloat, ILComparison::NotEqual), target_, {From(kScratch), kZero});
}

void Translator::Do(const SShaderOpcodeToken& header, Sources sources, uint32_t label)
{
    CILStep step = emit_.Op(header);
    Append(step, sources);
    if (step.Get())
        step.Get()->SetLabel(label);
}

void Translator::TranslateOperation(const Instruction& instruction)
{
    const OpcodeInfo& info = *instruction.info;
    SShaderOpcodeToken header = info.translation;
    header.partialPrecision = instruction.destination.IsPartiallyPrecise();
    if (OpcodeNeedsComparison(header)) {
        constexpr auto kLast = static_cast<uint32_t>(ILComparison::LessEqual);
        // Valid controls run from 1 to LessEqual and are used as the comparison unchanged. Zero
        // wraps around to a huge number and is refused by the same test.
        if (instruction.Control() - 1 >= kLast)
            return Refuse();
        header.comparison = static_cast<ILComparison>(instruction.Control());
    }
    Source sources[3];
    static_assert(std::size(sources) < Instruction::kSources); // that become an operand
    for (uint32_t i = 0; i < std::min<uint32_t>(info.sources, std::size(sources)); ++i)
        sources[i] = Read(instruction, i);
    // Applied on top of the modifiers that the operand brings itself.
    if (info.first == OpcodeInfo::First::Absolute)
        sources[0] = sources[0].Absolute();
    // Without a destination there was no BeginWrite, so `target_` would still be that of an
    // earlier instruction.
    if (info.destinations)
        Write(header, {sources[0], sources[1], sources[2]});
    else
        Do(header, {sources[0], sources[1], sources[2]});
}

} // namespace OXA::Tokens
