// Branches, loops and subroutines.
#include "frontend/d3d9/translator.h"

#include <algorithm>

namespace OXA::Tokens {
namespace {

using IL = ILOpcode;

// These masks and swizzles pick channels of the loop temporaries and of a loop's counts: first x,
// then y, then z.
constexpr SShaderWriteMask kX = SShaderWriteMask::X, kY = SShaderWriteMask::Y;
constexpr SShaderSwizzle kXXXX = SShaderSwizzle::XXXX, kYYYY = SShaderSwizzle::YYYY,
                         kZZZZ = SShaderSwizzle::ZZZZ;

// The main program has number 0.
uint32_t NumberOf(const Parameter& label) { return label.Number() + 1; }

} // namespace

// A constant or a predicate. The operation itself asks for the opposite.
Source Translator::ReadCondition(const Parameter& parameter, SShaderOpcodeToken& header)
{
    // The negation moves from the operand into the test, so a negated p0 becomes p0 tested for
    // zero. It has to leave the operand, or it would be stated twice.
    Source condition = ReadAs(parameter, 0);
    header.test = condition.reg.negate ? ILTest::Zero : ILTest::NonZero;
    condition.reg.negate = false;
    return condition;
}

// The condition is read before the operation is made, because reading it also sets the test in the
// header.
void Translator::TranslateCondition(const Instruction& instruction)
{
    SShaderOpcodeToken header = instruction.Code() == Opcode::If ? IL::If : IL::BreakConditional;
    const Source condition = ReadCondition(instruction.sources[0], header);
    Do(header, {condition});
}

// A program calls only what follows: nothing can call itself.
void Translator::TranslateCall(const Instruction& instruction)
{
    const Parameter& label = instruction.sources[0];
    if (!label.Is(RegisterType::Label) || IsLabelSeen(label))
        return Refuse();
    const bool isConditional = instruction.Code() == Opcode::CallNz;
    SShaderOpcodeToken header = isConditional ? IL::CallConditional : IL::Call;
    // CallNz names the label first and the condition second, hence source 1.
    const Source condition = isConditional ? ReadCondition(instruction.sources[1], header) : Source();
    Do(header, {condition}, NumberOf(label));
}

void Translator::TranslateLabel(const Instruction& instruction)
{
    const Parameter& label = instruction.sources[0];
    // A label can't lie inside an open loop, and a number can be defined once. Both are checked
    // before any state changes.
    if (!label.Is(RegisterType::Label) || IsLabelSeen(label) || openLoops_ != 0)
        return Refuse();
    if (isInMain_ && !hasReturned_)
        FinishMain();
    isInMain_ = false;
    // From here on, calls to this label are refused, those in its own body included.
    labels_.set(label.Number());
    // A loop that calls has its own.
    firstLoopTemporary_ = temporaries_;
    Do(IL::Label, {}, NumberOf(label));
}

void Translator::TranslateReturn(const Instruction&)
{
    if (isInMain_)
        FinishMain();
    Do(IL::Return);
}

// The loop register is one for all: an inner loop, and one of a subroutine, leave it as they found it.
void Translator::TranslateLoop(const Instruction& instruction)
{
    const bool isLoop = instruction.Code() == Opcode::Loop;
    uint32_t alike = 0;
    // Each kind has its own limit: open Rep loops don't count against a Loop.
    for (uint32_t i = 0; i < openLoops_; ++i)
        alike += loops_[i].hasRegister == isLoop;
    // Loop names its register before the counts and Rep has the counts alone, so the flag serves
    // as the index.
    const Parameter& counts = instruction.sources[isLoop];
    if (alike == kMostLoops || !counts.Is(RegisterType::IntegerConstant) ||
        (isLoop && !instruction.sources[0].Is(RegisterType::Loop)))
        return Refuse();

    // Nothing depends on how often an empty one runs.
    if (reader_.PeekOpcode() == (isLoop ? Opcode::EndLoop : Opcode::EndRep)) {
        // The end is taken from the reader here, since TranslateLoopEnd would find no loop opened
        // for it.
        Instruction end;
        (void)reader_.Next(end);
        return;
    }

    OpenLoop& loop = loops_[openLoops_];
    // A temporary belongs to a nesting depth: loops that follow each other share one, nested ones
    // don't.
    loop = {firstLoopTemporary_ + openLoops_, isLoop, ReadAs(counts, 0)};
    temporaries_ = std::max(temporaries_, loop.temporary + 1);
    ++openLoops_;
    if (isLoop) {
        // Channel y saves the outer value before the start replaces it, and x counts the rounds.
        // With counts (3, 10, 2), x takes 0, 1, 2 and the loop register 10, 12, 14.
        Compute(IL::MoveInt, To(loop.temporary, kY), {From(kLoopRegister, kXXXX)});
        Compute(IL::MoveInt, To(kLoopRegister, kX), {loop.counts.Select(kYYYY)});
    }
    Compute(IL::CountedLoop, To(loop.temporary, kX),
            {Source::Immediate(0u), loop.counts.Select(kXXXX), Source::Immediate(1u)});
}

void Translator::TranslateLoopEnd(const Instruction& instruction)
{
    const bool isLoop = instruction.Code() == Opcode::EndLoop;
    if (openLoops_ == 0 || loops_[openLoops_ - 1].hasRegister != isLoop)
        return Refuse();
    const OpenLoop& loop = loops_[--openLoops_];
    // The step is part of the body and so precedes the loop's end. The saved value returns behind
    // that end, where a break arrives, too.
    if (isLoop)
        Compute(IL::AddInt, To(kLoopRegister, kX), {From(kLoopRegister, kXXXX), loop.counts.Select(kZZZZ)});
    Do(IL::EndCountedLoop);
    if (isLoop)
        Compute(IL::MoveInt, To(kLoopRegister, kX), {From(loop.temporary, kYYYY)});
}

} // namespace OXA::Tokens
