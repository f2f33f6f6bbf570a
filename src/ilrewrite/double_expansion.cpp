// Operations on 64-bit floats that no generation has become steps that all have. A register holds two such
// numbers: x and y are the words of the first one, the low one before the high one, z and w those of the
// second.
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"
#include "support/opcode_table.h"

#include <span>

namespace OXA {
namespace {

using Op = ILOpcode;

// Replaces operations on doubles by sequences of simpler steps, which are written down as tables.
// ExpandDoubles goes through each function; DoubleExpander looks up each instruction's opcode in
// kExpansions and either moves the instruction as it is or writes the steps of its row. Steps name
// their operands by number: S for the sources of the operation, T for one of the shared
// temporaries. The tables of a row run one after the other and pass values on in T(0), the
// operand, and T(1), the result so far, which Expand finally moves to the operation's destination.
struct Operand
{
    enum Kind : uint8_t
    {
        None,
        Source, // of the operation
        Temporary,
        Immediate,
    };

    Kind kind = None;
    // Index of the operation's source or into temporaries_, by kind.
    uint8_t number = 0;
    SShaderSwizzle swizzle = SShaderSwizzle::XYZW;
    bool negate = false;
    bool absolute = false;
    // Integer steps use them as two separate words, so a mask or a shift can differ between the
    // low and the high word.
    uint32_t words[2] = {}; // of both numbers

    // Sets the flag and does not flip it, so negating twice still gives a negative operand.
    constexpr Operand operator-() const
    {
        Operand operand = *this;
        operand.negate = true;
        return operand;
    }
};
constexpr Operand S(uint8_t number) { return {Operand::Source, number}; }
constexpr Operand T(uint8_t number) { return {Operand::Temporary, number}; }
constexpr Operand Words(uint32_t low, uint32_t high)
{
    return {.kind = Operand::Immediate, .words = {low, high}};
}
// Enough for constants whose low word is zero: 0x3FF00000 gives 1.0.
constexpr Operand Number(uint32_t high) { return Words(0, high); }
constexpr Operand operator|(Operand operand, SShaderSwizzle swizzle)
{
    operand.swizzle = swizzle;
    return operand;
}
constexpr Operand Abs(Operand operand)
{
    operand.absolute = true;
    return operand;
}

// Writes a temporary. The result stands in the one numbered 1.
struct Step
{
    // Carries the comparison as well as the opcode where the step has one.
    SShaderOpcodeToken header;
    uint8_t destination;
    // Sources left out have the kind None, and Write passes over them.
    Operand sources[4] = {};
};

// High words
constexpr uint32_t kOne = 0x3FF00000;
constexpr uint32_t kMinusOne = 0xBFF00000;
// Between 2^52 and 2^53 doubles are 1 apart, so adding this to a smaller positive number rounds it
// to a whole one, and subtracting it again leaves that: 2.5 gives 2 and 3.5 gives 4, as ties go to
// the even one.
constexpr uint32_t kAllWhole = 0x43300000; // 2^52: larger numbers have no fraction
constexpr uint32_t kSign = 0x80000000;
constexpr uint32_t kHalf = 0x3FE00000;
// Takes back the scaling of denormal numbers by 2^52, as the root of 2^52 is 2^26.
constexpr uint32_t kTwoToMinus26 = 0x3E500000;
constexpr uint32_t kSmallest = 0x00100000; // that is not denormal
constexpr uint32_t kInfinity = 0x7FF00000;
constexpr uint32_t kNoNumber = 0x7FF80000;

// The upper limit comes last, so it wins if the limits are the wrong way round.
constexpr Step kClamp[] = {
    {Op::MaximumDouble, 0, {S(0), S(1)}},
    {Op::MinimumDouble, 1, {T(0), S(2)}},
};

// Clears the bits of the fraction: 52 less than the exponent says, of which 20 stand in the high word. Below
// 1, only the sign stays.
constexpr Step kTruncate[] = {
    {Op::MoveDouble, 0, {S(0)}},
    {Op::BitFieldExtractUInt, 1, {Words(11, 11), Words(20, 20), T(0) | SShaderSwizzle::Of(1, 1, 3, 3)}},
    {Op::AddInt, 1, {Words(1023 + 52, 1023 + 20), -T(1)}},
    {Op::MaximumInt, 2, {T(1), Words(0, 0)}},
    {Op::ShiftLeft, 2, {Words(~0u, ~0u), T(2)}},
    {Comparing(Op::CompareSelectInt, ILComparison::Greater), 2, {T(1), Words(31, 20), Words(0, kSign), T(2)}},
    {Op::And, 1, {T(0), T(2)}},
};
// Expects the operand in T(0) and its truncation in T(1). For 5.5 the exponent is 2, so 50 and 18
// bits would go: the low word is cleared whole and the high one, 0x40160000, becomes 0x40140000,
// which is 5. Truncation raises only negative numbers with a fraction, and these go down by one
// here: -2.5 gives -2, then -3.
constexpr Step kStepDown[] = {
    {Comparing(Op::CompareDouble, ILComparison::Less), 2, {T(0), T(1)}},
    {Op::AddDouble, 3, {T(1), Number(kMinusOne)}},
    {Op::ConditionalMoveDouble, 1, {T(2), T(3), T(1)}},
};
// The mirror of kStepDown: 2.5 was cut to 2, which is less, and becomes 3. Whole numbers compare
// equal and stay.
constexpr Step kStepUp[] = {
    {Comparing(Op::CompareDouble, ILComparison::Greater), 2, {T(0), T(1)}},
    {Op::AddDouble, 3, {T(1), Number(kOne)}},
    {Op::ConditionalMoveDouble, 1, {T(2), T(3), T(1)}},
};
// T(1) must be the number rounded down, not merely cut, for the fraction to be positive: -2.5 less
// -3 is 0.5.
constexpr Step kRemainder[] = {
    {Op::AddDouble, 1, {T(0), -T(1)}},
};

// The hardware rounds the sum to a whole number, as it rounds everything.
constexpr Step kRoundEven[] = {
    {Op::MoveDouble, 0, {S(0)}},
    {Op::AddDouble, 1, {Abs(T(0)), Number(kAllWhole)}},
    {Op::AddDouble, 1, {T(1), Number(kAllWhole | kSign)}},
    {Comparing(Op::CompareDouble, ILComparison::Less), 2, {Abs(T(0)), Number(kAllWhole)}},
    {Op::ConditionalMoveDouble, 1, {T(2), T(1), T(0)}},
    {Op::And, 2, {T(0), Words(0, kSign)}},
    {Op::Or, 1, {T(1), T(2)}},
};

// Zeros and what is no number fail both comparisons and give 0. T(0) can be used for the tests
// since the operand is read from S(0) each time.
constexpr Step kSignOf[] = {
    {Comparing(Op::CompareDouble, ILComparison::Greater), 0, {S(0), Number(0)}},
    {Op::ConditionalMoveDouble, 1, {T(0), Number(kOne), Number(0)}},
    {Comparing(Op::CompareDouble, ILComparison::Less), 0, {S(0), Number(0)}},
    {Op::ConditionalMoveDouble, 1, {T(0), Number(kMinusOne), T(1)}},
};

// A step of its own, which Write replaces by kComputedRoot if there is no such instruction.
constexpr Step kRoot[] = {
    {Op::SquareRootDouble, 1, {S(0)}},
};
// Works on the root that kRoot has left in T(1), so it has to follow it.
constexpr Step kReciprocal[] = {
    {Op::ReciprocalDouble, 1, {T(1)}},
};

// Where the math unit has no such root: it is found for a mantissa from 1 to 4, from an approximation that
// each step makes twice as exact, and gets half of the exponent. Denormal numbers are made larger first.
constexpr Step kComputedRoot[] = {
    {Op::MoveDouble, 0, {S(0)}},
    {Comparing(Op::CompareDouble, ILComparison::Less), 1, {T(0), Number(kSmallest)}},
    {Op::MultiplyDouble, 2, {T(0), Number(kAllWhole)}},
    {Op::ConditionalMoveDouble, 2, {T(1), T(2), T(0)}},
    {Op::ConditionalMoveDouble, 3, {T(1), Number(kTwoToMinus26), Number(kOne)}},

    {Op::BitFieldExtractUInt, 4, {Words(11, 11), Words(20, 20), T(2) | SShaderSwizzle::Of(1, 1, 3, 3)}},
    {Op::AddInt, 4, {T(4), Words(~1022u, ~1022u)}},
    {Op::ShiftRightArithmetic, 4, {T(4), Words(1, 1)}},
    {Op::ShiftLeft, 4, {T(4), Words(20, 20)}},
    {Op::And, 4, {T(4), Words(0, ~0u)}},
    {Op::AddInt, 2, {T(2), -T(4)}},
    {Op::AddInt, 2, {T(2), -T(4)}}, // the mantissa

    {Op::DoubleToFloat, 5, {T(2)}},
    {Op::ReciprocalSquareRootFloat, 5, {T(5)}},
    {Op::FloatToDouble, 5, {T(5)}},
    {Op::MultiplyDouble, 1, {T(2), T(5)}},                    // the root
    {Op::MultiplyDouble, 5, {T(5), Number(kHalf)}},           // half of its reciprocal
    {Op::MultiplyAddDouble, 6, {-T(5), T(1), Number(kHalf)}}, // what they lack
    {Op::MultiplyAddDouble, 1, {T(1), T(6), T(1)}},
    {Op::MultiplyAddDouble, 5, {T(5), T(6), T(5)}},
    {Op::MultiplyAddDouble, 6, {-T(5), T(1), Number(kHalf)}},
    {Op::MultiplyAddDouble, 1, {T(1), T(6), T(1)}},
    {Op::MultiplyAddDouble, 5, {T(5), T(6), T(5)}},
    {Op::MultiplyAddDouble, 6, {-T(1), T(1), T(2)}},
    {Op::MultiplyAddDouble, 1, {T(6), T(5), T(1)}},
    {Op::AddInt, 1, {T(1), T(4)}},
    {Op::MultiplyDouble, 1, {T(1), T(3)}},

    // Zeros, infinity and what is no number are their own roots.
    {Comparing(Op::CompareDouble, ILComparison::Greater), 2, {T(0), Number(0)}},
    {Op::ConditionalMoveDouble, 1, {T(2), T(1), T(0)}},
    {Comparing(Op::CompareDouble, ILComparison::Equal), 2, {T(0), Number(kInfinity)}},
    {Op::ConditionalMoveDouble, 1, {T(2), T(0), T(1)}},
    {Comparing(Op::CompareDouble, ILComparison::Less), 2, {T(0), Number(0)}},
    {Op::ConditionalMoveDouble, 1, {T(2), Number(kNoNumber), T(1)}},
};

struct Expansion
{
    // Unused entries are empty, and the loop in Expand does nothing for them.
    Op opcode;
    std::span<const Step> steps[3];
};
// Rows must stay in the order of their opcodes, which the assertion below checks. A fraction of
// -2.5 goes through -2 and -3 to 0.5.
constexpr Expansion kExpansions[] = {
    {Op::ClampDouble, {kClamp}},
    {Op::FractionDouble, {kTruncate, kStepDown, kRemainder}},
    {Op::SquareRootDouble, {kRoot}},
    {Op::ReciprocalSquareRootDouble, {kRoot, kReciprocal}},
    {Op::RoundNearestEvenDouble, {kRoundEven}},
    {Op::RoundDownDouble, {kTruncate, kStepDown}},
    {Op::RoundUpDouble, {kTruncate, kStepUp}},
    {Op::RoundTowardZeroDouble, {kTruncate}},
    {Op::SignDouble, {kSignOf}},
};
// The tables use T(0) to T(6); a step with a higher number needs more here.
constexpr uint32_t kTemporaries = 7;

static_assert(IsSortedByOpcode(kExpansions));

// A component for each number.
bool GivesWords(Op opcode)
{
    return opcode == Op::CompareDouble || opcode == Op::DoubleToFloat ||
           opcode == Op::ReciprocalSquareRootFloat;
}

class DoubleExpander
{
public:
    // The temporaries are declared once and shared by all expansions. That works because each
    // sequence writes a temporary before it reads it, so nothing carries over from one operation
    // to the next.
    DoubleExpander(SShaderILState& program, bool hasRoots) : hasRoots_(hasRoots)
    {
        for (uint32_t& temporary : temporaries_)
            temporary = DeclareNewTemporary(program);
    }

    // Null means that the instruction stays. The reciprocal root is expanded even where the
    // hardware has roots, and then keeps the root as one of its steps.
    const Expansion* Find(Op opcode) const
    {
        return opcode == Op::SquareRootDouble && hasRoots_ ? nullptr : FindRow<kExpansions>(opcode);
    }

    void Expand(const CShaderInstruction& il, const Expansion& expansion, CILEmitter& emit) const
    {
        emit.InPlaceOf(il);
        for (const std::span<const Step>& steps : expansion.steps)
            for (const Step& step : steps)
                Write(il, step, emit);
        // The destination is written only here, after the last use of the sources, so it may be
        // one of them. Only this move needs the predicate, as the steps before it change nothing
        // but temporaries.
        emit.Op(Op::MoveDouble).DstOf(il).Src({ILRegister::Temporary, temporaries_[1]}).PredicateOf(il);
    }

private:
    void Write(const CShaderInstruction& il, const Step& step, CILEmitter& emit) const
    {
        // Goes just one level deep, as kComputedRoot has no such step itself. For 100, which is
        // 1.5625 * 2^6, half of the exponent is 3: the mantissa 1.5625 has the root 1.25, and
        // adding 3 to its exponent gives 10. An odd exponent is halved downward, so 0.5 becomes 2
        // * 2^-2 and the mantissa stays from 1 to 4.
        if (step.header.opcode == Op::SquareRootDouble && !hasRoots_) {
            for (const Step& part : kComputedRoot)
                Write(il, part, emit);
            return;
        }
        CILStep written = emit.Op(step.header);
        written.Dst({ILRegister::Temporary, temporaries_[step.destination],
                     GivesWords(step.header.opcode) ? SShaderWriteMask::XY : SShaderWriteMask::XYZW});
        for (const Operand& operand : step.sources) {
            if (operand.kind == Operand::Source) {
                // Swizzle, negate and absolute of the operand are not applied here. A table that
                // needs them on a source copies it to a temporary first, as kRoundEven does.
                written.SrcOf(il, operand.number);
            } else if (operand.kind == Operand::Immediate) {
                // Both numbers of the register get the same constant.
                written.Src(
                    ILImmediate(operand.words[0], operand.words[1], operand.words[0], operand.words[1]));
            } else if (operand.kind == Operand::Temporary) {
                SShaderSourceRegisterToken token(ILRegister::Temporary, temporaries_[operand.number],
                                                 operand.swizzle);
                token.negate = operand.negate;
                token.absolute = operand.absolute;
                written.Src(token);
            }
        }
    }

    const bool hasRoots_;
    uint32_t temporaries_[kTemporaries];
};

} // namespace

ErrorCode ExpandDoubles(SShaderILState& program, bool hasRoots)
{
    // Made before the functions are rewritten, since it declares its temporaries in the program.
    const DoubleExpander expander(program, hasRoots);
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                const CShaderInstruction& il = *old.GetInstruction(i);
                if (const Expansion* expansion = expander.Find(il.GetHeader().opcode))
                    expander.Expand(il, *expansion, emit);
                else
                    emit.Move(old, i);
            }
        });
    });
}

} // namespace OXA
