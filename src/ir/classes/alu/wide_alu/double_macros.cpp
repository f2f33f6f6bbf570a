#include "ir/classes/alu/wide_alu/double_macros.h"

#include "ir/classes/alu/exact_places.h"
#include "ir/operand_layout.h"

namespace OXA {
namespace {

// Behind the values, a register keeps the modes.
constexpr SIRSpans ValuesAndModes(uint32_t values)
{
    SIRSpans spans = SIRSpans::Same(values, kValue);
    spans.spans[spans.count++] = 1;
    return spans;
}
constexpr SIROperandLayout Layout(IROpcode opcode, uint32_t values)
{
    return {opcode, ValuesAndModes(values), SIRSpans::Same(4, kValue), PredicateSource::Never, {}, {1}};
}

constexpr SIROperandLayout kLayouts[] = {
    Layout(IROpcode::Vec4MacroDivideF64, 6),
    Layout(IROpcode::Vec4MacroSqrtF64, 5),
    Layout(IROpcode::ScalarMacroDivideF64, 6),
    Layout(IROpcode::ScalarMacroSqrtF64, 5),
};
static_assert(IsOrdered(kLayouts));

// A register, and the place beside it that keeps the exact part of its value.
struct Exact
{
    bool isSource;
    uint8_t index;
    uint8_t place;
    bool negate = false;

    constexpr Exact operator-() const { return {isSource, index, place, !negate}; }
};
constexpr Exact S(uint8_t index) { return {true, index, kNotExact}; }
constexpr Exact D(uint8_t index, uint8_t place) { return {false, index, place}; }

// result = addend + a * b
struct MacroStep
{
    Exact result, addend, a, b;
};

// The last step of each rounds as the program wants, the others to the nearest number.
constexpr MacroStep kQuotient[] = {
    {D(1, 1), S(2), S(0), D(0, 0)},       {D(2, 2), S(3), -S(1), D(0, 0)},
    {D(3, 3), S(0), -S(1), D(1, 1)},      {D(4, 4), D(0, 0), D(2, 2), D(0, 0)},
    {D(5, 5), S(3), -S(1), D(4, 4)},      {D(0, 6), D(0, 0), D(2, 2), D(4, 4)},
    {D(1, 7), D(1, 1), D(3, 3), D(4, 4)}, {D(4, 0), D(4, 4), D(0, 6), D(5, 5)},
    {D(3, 1), S(0), -S(1), D(1, 7)},      {D(0, kNotExact), D(1, 7), D(3, 1), D(4, 0)},
};
constexpr MacroStep kReciprocal[] = {
    {D(2, 2), S(3), -S(1), D(0, 0)},
    {D(4, 4), D(0, 0), D(2, 2), D(0, 0)},
    {D(5, 5), S(3), -S(1), D(4, 4)},
    {D(0, 6), D(0, 0), D(2, 2), D(4, 4)},
    {D(0, kNotExact), D(4, 4), D(0, 6), D(5, 5)},
};
constexpr MacroStep kRoot[] = {
    {D(2, 1), S(1), S(3), D(0, 0)},
    {D(4, 2), S(1), S(0), D(0, 0)},
    {D(3, 3), S(3), -D(4, 2), D(2, 1)},
    {D(1, 4), S(2), S(3), S(2)},
    {D(1, 5), S(2), D(1, 4), D(3, 3)},
    {D(0, 6), S(1), D(3, 3), D(4, 2)},
    {D(3, 7), S(1), D(3, 3), D(2, 1)},
    {D(0, 6), D(4, 2), D(1, 5), D(0, 6)},
    {D(1, 5), D(2, 1), D(1, 5), D(3, 7)},
    {D(2, 1), S(0), -D(0, 6), D(0, 6)},
    {D(0, kNotExact), D(0, 6), D(2, 1), D(1, 5)},
};

class MacroSequence
{
public:
    MacroSequence(EmitContext& code, std::span<const MacroStep> steps, bool isRoot)
        : code_(code), steps_(steps), isRoot_(isRoot)
    {
    }

    void Emit()
    {
        code_.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(savedModes_).Src(modes_);
        // Four values fill a register, and no step writes more.
        if (IsVec4(code_))
            ForEachWidePart(code_, [this] { EmitPass(); });
        else
            code_.ForEachPart(4, [this] { EmitPass(); });
    }

private:
    NativeOperand At(const Exact& exact) const
    {
        const NativeOperand whole =
            exact.isSource ? code_.Source(exact.index) : code_.Destination(exact.index);
        NativeOperand operand = IsVec4(code_) ? InComponents(whole.Plain()) : whole.Plain();
        operand.negate = exact.negate;
        return AtExactPlace(operand, exact.place);
    }
    uint32_t Values() const { return IsVec4(code_) ? code_.Width() / 2 : code_.Width(); }

    void Approximate()
    {
        const MathFunction function =
            isRoot_ ? MathFunction::ReciprocalSquareRootMacro : MathFunction::DivideMacro;
        code_.Vec4Math(function, NativeType::F64, Values())
            .NoMask(false)
            .Dst(At(D(0, 0)))
            .Src(At(S(0)))
            .Src(isRoot_ ? code_.Null() : At(S(1)))
            .Encoder()
            .SetFlagRegister(flag_);
    }
    void Refine(const MacroStep& step)
    {
        code_.Vec4Op(NativeOpcode::MultiplyAddMacro, NativeType::F64, Values())
            .NoMask(false)
            .Dst(At(step.result))
            .Src(At(step.addend))
            .Src(At(step.a))
            .Src(At(step.b));
    }
    void RestoreModes() { code_.SetUp(NativeOpcode::Move, NativeType::U32, 1).Dst(modes_).Src(savedModes_); }

    // The flag tells values that are finished already: zeros, infinities and the like.
    void EmitPass()
    {
        constexpr uint32_t kRounding = 0x30;
        code_.SetUp(NativeOpcode::And, NativeType::U32, 1).Dst(modes_).Src(modes_).Src(Immediate(~kRounding));
        Approximate();

        const uint32_t allFinished = code_.NewLabel();
        const uint32_t end = code_.NewLabel();
        const uint32_t behind = code_.NewLabel();
        code_.Op(NativeOpcode::If, NativeType::U32, 8).If(flag_, true).Jump(allFinished).Update(end);
        for (const MacroStep& step : steps_.first(steps_.size() - 1))
            Refine(step);
        RestoreModes();
        Refine(steps_.back());
        code_.Op(NativeOpcode::Else, NativeType::U32, 8).Jump(end).Update(end);
        code_.MarkLabel(allFinished);
        RestoreModes();
        code_.MarkLabel(end);
        code_.Op(NativeOpcode::EndIf, NativeType::U32, 8).Jump(behind);
        code_.MarkLabel(behind);
    }

    EmitContext& code_;
    const std::span<const MacroStep> steps_;
    const bool isRoot_;
    const NativeOperand modes_ = code_.Architecture(ArchitectureRegister::Control);
    const NativeOperand savedModes_ = code_.Destination(code_.ir.DestinationCount() - 1).Plain();
    const uint32_t flag_ = code_.ir.ExtraDestination(0).reg;
};

} // namespace

std::span<const SIROperandLayout> DoubleMacroLayouts() { return kLayouts; }

void EmitDoubleMacro(EmitContext& code, bool isReciprocal)
{
    const bool isRoot =
        code.ir.opcode == IROpcode::Vec4MacroSqrtF64 || code.ir.opcode == IROpcode::ScalarMacroSqrtF64;
    if (isRoot)
        MacroSequence(code, kRoot, true).Emit();
    else if (isReciprocal)
        MacroSequence(code, kReciprocal, false).Emit();
    else
        MacroSequence(code, kQuotient, false).Emit();
}

} // namespace OXA
