// What programs compute on both paths: every operation is translated with random operands, and its native
// code runs on random registers.
#include "translate/scalar_execution.h"
#include "translate/vec4_execution.h"

#include "il/opcode_table.h"
#include "il_instruction.h"
#include "ir/constants.h"
#include "native/packing.h"
#include "shared/plain_instruction.h"
#include "shared/vec4_harness.h"

#include <gmock/gmock.h>

#include <bit>
#include <cmath>

namespace OXA {
namespace {

using TestTools::Dot;
using TestTools::Each;
using TestTools::Registers;
using TestTools::ScalarExecution;
using TestTools::Vec4Component;
using TestTools::Vec4Execution;
using TestTools::Vec4Meaning;

using U = uint32_t;
using S = int32_t;
using Op = ILOpcode;

// A row pairs an operation with a function that computes the expected bits of one result component
// from the source components. RandomInstruction draws operands for it and compares the native
// result with that function.
struct Case
{
    ILOpcode opcode;
    Vec4Meaning meaning;
    uint32_t steps = 0; // floats that the result may be away from the exact one
    // Random float operands come from this range, which rows narrow to where the function is
    // defined or accurate enough. A low bound of zero or more also stops MakeSource from negating
    // operands, since a negated one would leave the range. Operations that read integers ignore
    // both bounds, so their rows can pass zeros here just to reach the second meaning.
    float low = -8, high = 8;
    // Stays empty for operations with one destination, because ExpectTemporary calls it for
    // destination 1 and nowhere else.
    Vec4Meaning second = {}; // what destination 1 receives
};

// The lambda captures the count by value because it outlives this call. The sum is kept in double
// so that the expected value is rounded to float just once, at the end. With three components, (3,
// 4, 0) has the sum 25, so x becomes 3 / 5 = 0.6, and w is divided by the same length although it
// isn't part of the sum.
Vec4Meaning Normalized(uint32_t components)
{
    return [=](const Vec4Component& at) {
        double sum = 0;
        for (uint32_t c = 0; c < components; ++c)
            sum += std::pow(double{at.Source<float>(0, c)}, 2);
        return std::bit_cast<U>(static_cast<float>(at.Source<float>(0) / std::sqrt(sum)));
    };
}

// The width counts modulo 32: 5 gives 0x1F, while both 0 and 32 give no bits at all. OpenGLField
// is the variant in which 32 means the whole register.
U Ones(U width) { return (1u << (width & 31)) - 1; }
// Moves the field to the top of the register and back, so that the arithmetic right shift fills
// the upper bits with the field's sign. For width 5, unused is 27, and the field 0b10000 becomes
// -16. Widths 0 and 32 both leave unused at 0 and give 0. The left shift is done unsigned so that
// bits may fall off the top.
S SignExtend(S value, U width)
{
    const U unused = -width & 31;
    return unused ? static_cast<S>(static_cast<U>(value) << unused) >> unused : 0;
}
// Comparisons yield a full mask instead of 1. Read as a float, that mask is a NaN, which is why
// GivesFloats has to leave CompareFloat out.
U Mask(bool holds) { return holds ? ~0u : 0; }

// The plus before a lambda turns it into a plain function pointer, whose parameter types say how
// the source bits are to be read. Arithmetic that may overflow is written with U, where it wraps,
// because signed overflow is undefined in C++. Parameters follow the order of the instruction's
// sources, so the bit field operations take the width first, then the offset.
const Case kCases[] = {
    {Op::Move, Each(+[](float a) { return a; })},
    {Op::MoveInt, Each(+[](S a) { return a; })},
    {Op::MoveFloat, Each(+[](float a) { return a; })},
    {Op::NegateInt, Each(+[](U a) { return -a; })},
    {Op::TypedMoveInt, Each(+[](U a) { return a; })},
    {Op::FloatToInt, Each(+[](float a) { return static_cast<S>(a); })},
    {Op::FloatToUInt, Each(+[](float a) { return a > 0 ? static_cast<U>(a) : 0; })},
    {Op::IntToFloat, Each(+[](S a) { return static_cast<float>(a); })},
    {Op::UIntToFloat, Each(+[](U a) { return static_cast<float>(a); })},
    {Op::FloatToHalf, Each(+[](float a) { return U{FloatBitsToHalf(std::bit_cast<U>(a))}; }), 1},
    {Op::HalfToFloat, Each(+[](U a) { return HalfToFloat(static_cast<uint16_t>(a)); }), 0, 0},
    {Op::RoundNearestEven, Each(+[](float a) { return std::nearbyint(a); })},
    {Op::RoundDown, Each(+[](float a) { return std::floor(a); })},
    {Op::RoundUp, Each(+[](float a) { return std::ceil(a); })},
    {Op::RoundTowardZero, Each(+[](float a) { return std::trunc(a); })},
    {Op::Fraction, Each(+[](float a) { return a - std::floor(a); })},

    {Op::Not, Each(+[](U a) { return ~a; })},
    {Op::FirstBitHigh, Each(+[](U a) { return static_cast<U>(std::countl_zero(a)); })},
    {Op::FirstBitLow, Each(+[](U a) { return static_cast<U>(std::countr_zero(a)); })},
    {Op::FirstBitHighSigned, Each(+[](S a) { return static_cast<U>(std::countl_zero(U(a < 0 ? ~a : a))); })},
    {Op::BitCount, Each(+[](U a) { return static_cast<U>(std::popcount(a)); })},
    {Op::LeadingZeroCount, Each(+[](U a) { return static_cast<U>(std::countl_zero(a)); })},
    {Op::TrailingZeroCount, Each(+[](U a) { return static_cast<U>(std::countr_zero(a)); })},

    {Op::BitFieldExtractUInt, Each(+[](U width, U offset, U a) { return a >> (offset & 31) & Ones(width); })},
    {Op::BitFieldExtractInt,
     Each(+[](U width, U offset, S a) { return SignExtend(a >> (offset & 31), width); })},
    {Op::BitFieldInsert, Each(+[](U width, U offset, U value, U base) {
         // Width 4 and offset 8 give the mask 0xF00: bits 0 to 3 of the value land in bits 8 to
         // 11, and the other bits come from the base. A field that reaches past bit 31 is cut off
         // there.
         const U mask = Ones(width) << (offset & 31);
         return (value << (offset & 31) & mask) | (base & ~mask);
     })},
    {Op::MaskedByteDifferenceSum, Each(+[](U reference, U other, U sum) {
         // A zero byte in the reference masks out its position. With reference 0x0A05, other
         // 0x010703 and sum 10, the low bytes add |5 - 3| = 2 and |10 - 7| = 3, the third byte is
         // skipped, and the result is 15.
         for (U shift = 0; shift < 32; shift += 8)
             if (const S byte = reference >> shift & 0xFF)
                 sum += std::abs(byte - static_cast<S>(other >> shift & 0xFF));
         return sum;
     })},

    {Op::AddFloat, Each(+[](float a, float b) { return a + b; })},
    {Op::MultiplyFloat, Each(+[](float a, float b) { return a * b; })},
    {Op::AddInt, Each(+[](U a, U b) { return a + b; })},
    {Op::SubtractUInt, Each(+[](U a, U b) { return a - b; })},
    {Op::And, Each(+[](U a, U b) { return a & b; })},
    {Op::Or, Each(+[](U a, U b) { return a | b; })},
    {Op::ExclusiveOr, Each(+[](U a, U b) { return a ^ b; })},
    {Op::ShiftLeft, Each(+[](U a, U b) { return a << (b & 31); })},
    {Op::ShiftRightLogical, Each(+[](U a, U b) { return a >> (b & 31); })},
    {Op::ShiftRightArithmetic, Each(+[](S a, U b) { return a >> (b & 31); })},
    {Op::ShiftLeftInt, Each(+[](U a, U b) { return a << (b & 31); })},
    {Op::ShiftRightInt, Each(+[](S a, U b) { return a >> (b & 31); })},
    {Op::MaximumFloat, Each(+[](float a, float b) { return std::fmax(a, b); })},
    {Op::MinimumFloat, Each(+[](float a, float b) { return std::fmin(a, b); })},
    {Op::MaximumInt, Each(+[](S a, S b) { return std::max(a, b); })},
    {Op::MinimumInt, Each(+[](S a, S b) { return std::min(a, b); })},
    {Op::MaximumUInt, Each(+[](U a, U b) { return std::max(a, b); })},
    {Op::MinimumUInt, Each(+[](U a, U b) { return std::min(a, b); })},

    // Comparisons ask whether source 0 is less, and conditions whether it isn't zero.
    {Op::CompareFloat, Each(+[](float a, float b) { return Mask(a < b); })},
    {Op::CompareInt, Each(+[](S a, S b) { return Mask(a < b); })},
    {Op::CompareUInt, Each(+[](U a, U b) { return Mask(a < b); })},
    {Op::CompareSelectFloat, Each(+[](float a, float b, float c, float d) { return a < b ? c : d; })},
    {Op::CompareSelectInt, Each(+[](S a, S b, float c, float d) { return a < b ? c : d; })},
    {Op::CompareSelectUInt, Each(+[](U a, U b, float c, float d) { return a < b ? c : d; })},
    {Op::ConditionalMove, Each(+[](U a, float b, float c) { return a ? b : c; })},
    {Op::SwapConditional, Each(+[](U a, float b, float c) { return a ? c : b; }), 0, -8, 8,
     Each(+[](U a, float b, float c) { return a ? b : c; })},
    {Op::SignFloat, Each(+[](float a) { return static_cast<float>((a > 0) - (a < 0)); })},
    {Op::ClampFloat, Each(+[](float a, float b, float c) { return std::min(std::max(a, b), c); })},
    {Op::ClampInt, Each(+[](S a, S b, S c) { return std::min(std::max(a, b), c); })},
    {Op::ClampUInt, Each(+[](U a, U b, U c) { return std::min(std::max(a, b), c); })},
    {Op::PackComponents, [](const Vec4Component& at) { return at.Source(at.component); }},

    {Op::MultiplyAddFloat, Each(+[](float a, float b, float c) { return std::fma(a, b, c); })},
    {Op::MultiplyAddInt, Each(+[](U a, U b, U c) { return a * b + c; })},
    {Op::MultiplyAddUInt, Each(+[](U a, U b, U c) { return a * b + c; })},
    {Op::Lerp, Each(+[](float a, float b, float c) { return a * (b - c) + c; }), 64, 0.5f, 1},
    {Op::Dot2, Dot(2)},
    {Op::Dot3, Dot(3)},
    {Op::Dot4, Dot(4)},
    {Op::DotHomogeneous, Dot(3, true)},
    {Op::CrossProduct,
     [](const Vec4Component& at) {
         // The indices go round x, y, z: for x, next is y and last is z, which gives a.y * b.z -
         // a.z * b.y. For w they still name valid components, but that result is thrown away.
         const uint32_t next = (at.component + 1) % 3;
         const uint32_t last = (at.component + 2) % 3;
         // This product is rounded on its own and the other one is fused with the subtraction. The
         // row allows no steps of error, so the order of rounding matters: swapping the two
         // products could change the last bit.
         const float subtracted = at.Source<float>(0, last) * at.Source<float>(1, next);
         const float result = std::fma(at.Source<float>(0, next), at.Source<float>(1, last), -subtracted);
         return std::bit_cast<U>(at.component == 3 ? 1 : result);
     }},
    {Op::Normalize2, Normalized(2), 4},
    {Op::Normalize3, Normalized(3), 4},
    {Op::Normalize4, Normalized(4), 4},

    {Op::MultiplyInt, Each(+[](S a, S b) { return static_cast<S>(int64_t{a} * b >> 32); }), 0, 0, 0,
     Each(+[](U a, U b) { return a * b; })},
    {Op::MultiplyUInt, Each(+[](U a, U b) { return static_cast<U>(uint64_t{a} * b >> 32); }), 0, 0, 0,
     Each(+[](U a, U b) { return a * b; })},
    {Op::AddCarryUInt, Each(+[](U a, U b) { return a + b; }), 0, 0, 0,
     Each(+[](U a, U b) { return U{a + b < a}; })},
    {Op::SubtractBorrowUInt, Each(+[](U a, U b) { return a - b; }), 0, 0, 0,
     Each(+[](U a, U b) { return U{a < b}; })},
    {Op::DivideInt, Each(+[](S a, S b) { return a / b; }), 0, 0, 0, Each(+[](S a, S b) { return a % b; })},
    {Op::DivideUInt, Each(+[](U a, U b) { return a / b; }), 0, 0, 0, Each(+[](U a, U b) { return a % b; })},

    {Op::Cosine, Each(+[](float a) { return std::cos(a); }), 2},
    {Op::Sine, Each(+[](float a) { return std::sin(a); }), 2},
    {Op::SineCosine, Each(+[](float a) { return std::sin(a); }), 2, -8, 8,
     Each(+[](float a) { return std::cos(a); })},
    {Op::SineCosineLegacy,
     [](const Vec4Component& at) {
         const float angle = at.Source<float>(0);
         // The position in the result picks the function: x gets a cosine, y a sine, and z and w
         // the constants 0 and 1, whatever the angle.
         const float results[] = {std::cos(angle), std::sin(angle), 0, 1};
         return std::bit_cast<U>(results[at.component]);
     },
     2},
    {Op::Tangent, Each(+[](float a) { return std::tan(a); }), 8, -1, 1},
    {Op::ArcCosine, Each(+[](float a) { return std::acos(a); }), 20, -1, 1},
    {Op::ArcSine, Each(+[](float a) { return std::asin(a); }), 20, -1, 1},
    {Op::ArcTangent, Each(+[](float a) { return std::atan(a); }), 20},
    {Op::ExponentBase2, Each(+[](float a) { return std::exp2(a); }), 2},
    {Op::ExponentNatural, Each(+[](float a) { return std::exp(a); }), 32},
    {Op::LogarithmBase2, Each(+[](float a) { return std::log2(a); }), 2, 2, 8},
    {Op::LogarithmNatural, Each(+[](float a) { return std::log(a); }), 4, 2, 8},
    {Op::ReciprocalFloat, Each(+[](float a) { return 1 / a; })},
    {Op::ReciprocalSquareRootFloat, Each(+[](float a) { return 1 / std::sqrt(a); }), 2, 0.1f},
    {Op::SquareRootFloat, Each(+[](float a) { return std::sqrt(a); }), 0, 0},
    {Op::DivideFloat, Each(+[](float a, float b) { return a / b; }), 2},
    {Op::Power, Each(+[](float a, float b) { return std::pow(a, b); }), 100, 0.1f},
};

// One instruction with random operands, and what it means.
template <class Execution>
class RandomInstruction
{
public:
    // The order of the steps matters. The number and types of the sources follow from the header,
    // so it has to be set before anything else, and RandomValue consults it too when the registers
    // are filled.
    RandomInstruction(const Case& c, Execution& run, std::mt19937& random)
        : case_(c), run_(run), random_(random)
    {
        il.SetHeader(Header());
        if (il.GetHeader().hasPredicate) {
            SShaderSourceRegisterToken predicate(ILRegister::Predicate, 0, PredicateSwizzle());
            // A negated predicate lets the instruction run where the flag is clear; Runs applies
            // the same rule to the expectation.
            predicate.negate = Chance();
            il.SetPredicateRegister(predicate);
        }
        MakeDestinations();
        for (uint32_t i = 0; i < GetOpcodeNumSources(il.GetHeader()); ++i)
            MakeSource(i);
        FillRegisters();
    }

    CShaderInstruction il;

    // Compares every temporary, not just the destinations, so a stray write to another register or
    // to a component outside the write mask fails as well.
    void ExpectMeaning()
    {
        // A copy of the state before the run, from which all expected values are computed. The
        // destination may be one of the sources, so the state after the run would give wrong
        // operands.
        const Registers before = run_.machine.registers;
        const Registers after = run_.Run(il);
        // Has to follow Run, because the text belongs to the code that was just translated.
        SCOPED_TRACE(testing::PrintToString(run_.text));
        for (uint32_t vertex = 0; vertex < run_.vertices; ++vertex)
            for (uint32_t component = 0; component < 4; ++component)
                for (uint32_t number = 0; number < Execution::kTemporaries; ++number)
                    ExpectTemporary(before, after, number, vertex, component);
    }

    // Gathers the operands of one result component, with swizzles and sign changes already
    // applied. All four components of each source are read, since meanings such as dot or cross
    // products look beyond their own component.
    Vec4Component Read(const Registers& state, uint32_t vertex, uint32_t component) const
    {
        Vec4Component at;
        at.component = component;
        for (uint32_t i = 0; i < GetOpcodeNumSources(il.GetHeader()); ++i)
            for (uint32_t c = 0; c < 4; ++c)
                at.sources[i][c] = SourceValue(state, i, vertex, c);
        return at;
    }
    // Tells whether the instruction takes effect for this component. The swizzle chooses the flag,
    // and negate inverts it: a clear flag with negate set gives false != true, so the component is
    // written. Without a predicate it runs everywhere.
    bool Runs(const Registers& state, uint32_t vertex, uint32_t component) const
    {
        const SShaderSourceRegisterToken& predicate = il.GetPredicateRegister();
        return !il.GetHeader().hasPredicate ||
               Execution::Predicate(state, vertex, predicate.Selector(component)) != predicate.negate;
    }

private:
    // Gives a number from 0 to bound - 1; bound must not be zero.
    uint32_t Next(uint32_t bound) { return static_cast<uint32_t>(random_() >> 8) % bound; }
    bool Chance() { return Next(2) != 0; }
    bool ReadsFloats(uint32_t source = 0) const
    {
        return GetOpcodeSourceDataType(il.GetHeader(), source) == ILData::Float;
    }
    // Assumes that the result is a float if source 0 is one, apart from the listed operations,
    // whose results are integers, halves or masks. The answer decides whether saturation may be
    // tried and whether two different NaNs count as equal. A new operation that turns floats into
    // something else belongs in this list.
    bool GivesFloats() const
    {
        constexpr Op kOthers[] = {Op::FloatToInt, Op::FloatToUInt, Op::FloatToHalf, Op::CompareFloat};
        return ReadsFloats() && std::ranges::find(kOthers, il.GetHeader().opcode) == std::end(kOthers);
    }

    SShaderOpcodeToken Header()
    {
        SShaderOpcodeToken header(case_.opcode);
        header.hasPredicate = Chance();
        // The table's meanings are written for exactly this comparison and this test, so these two
        // stay fixed while the rest of the instruction is random. They are set for all opcodes,
        // including those that have no use for them.
        header.comparison = ILComparison::Less;
        header.test = ILTest::NonZero;
        return header;
    }
    // Scalar runs take one flag for all components every time. Vec4 runs do so in about half of
    // the cases and otherwise let each component follow its own flag.
    SShaderSwizzle PredicateSwizzle()
    {
        // A flag register for each component leaves none to compute with.
        return Chance() || !Execution::kIsVec4 ? SShaderSwizzle::Replicate(Next(4)) : SShaderSwizzle();
    }
    // Chooses two destinations that don't overlap, so that each register component has one
    // expected value. Besides two separate registers, it tries one register split between both
    // results, and a null register in either place.
    void MakeDestinations()
    {
        // The number stops at 2 to leave room for the second destination in the register after it.
        // The write mask runs from 1 to 15, so at least one component is written.
        SShaderDestinationRegisterToken first(ILRegister::Temporary, Next(3), 1 + Next(15));
        first.saturate = GivesFloats() && Chance();
        SShaderDestinationRegisterToken second(ILRegister::Temporary, first.number + 1, Next(16));
        const uint32_t kind = Next(4);
        // The masks complement each other: if the first is 5, for x and z, the second becomes 10,
        // for y and w. A first mask of 15 leaves nothing for the second result. The first
        // destination is dropped only where a second one exists, as the instruction would
        // otherwise have no result to check.
        if (kind == 0) // other components of one register
            second = {ILRegister::Temporary, first.number, 15u - first.writeMask};
        else if (kind == 1)
            second = {ILRegister::Null, 0};
        else if (kind == 2 && GetOpcodeNumDestinations(il.GetHeader()) == 2)
            first = {ILRegister::Null, 0};
        il.SetDestinationRegister(0, first);
        // Operations with one destination get this register too. ExpectTemporary looks at as many
        // destinations as the opcode has, so it expects no change there.
        il.SetDestinationRegister(1, second);
    }
    // Sources may name any temporary, including a destination or the same register twice, which
    // tests that operands are read before they are overwritten. The swizzle takes two bits for
    // each component, hence the 256 choices.
    void MakeSource(uint32_t i)
    {
        const ILData data = GetOpcodeSourceDataType(il.GetHeader(), i);
        SShaderSourceRegisterToken source(ILRegister::Temporary, Next(Execution::kTemporaries), Next(256));
        // About a quarter of the sources with a known type become immediates, with a value for
        // each component and no sign changes. The others stay in registers.
        if (Next(4) == 0 && data != ILData::None) {
            source = {ILRegister::Immediate, 4};
            for (uint32_t c = 0; c < 4; ++c) {
                const uint32_t value = RandomValue();
                il.SetSourceImmediateValue(i, c, &value);
            }
        } else if (data == ILData::Int || data == ILData::Untyped ||
                   (data == ILData::Float && case_.low < 0)) {
            // With both set, the operand is -|x|. A range that starts below zero is the same on
            // both sides of zero in the tables, so a changed sign keeps the operand inside it.
            // Square roots and logarithms have no such range and are left alone.
            source.negate = Chance();
            source.absolute = Chance();
        }
        il.SetSourceRegister(i, source);
    }

    // The kind of value depends on the instruction and not on a single source, because any source
    // may end up reading any of the registers filled with it.
    uint32_t RandomValue()
    {
        const uint32_t bits = static_cast<uint32_t>(random_());
        // Clearing bit 30 and setting bit 29 keeps the exponent field between 64 and 127, which is
        // neither that of a denormal nor that of an infinity or NaN. The magnitude lies between
        // 2^-63 and 2: zero bits become 0x20000000, which is 2^-63, and all ones become
        // 0xBFFFFFFF, just above -2.
        if (GetOpcodeSourceDataType(il.GetHeader(), 7) == ILData::Untyped)
            return (bits & ~0x40000000u) | 0x20000000; // an ordinary number, as a float too
        // Half of the integers are small, from 1 to 40. Raw bits alone would rarely give field
        // widths and shift counts below 32, or quotients of any size, and the 1 added here keeps
        // the small ones usable as divisors.
        if (!ReadsFloats())
            return Chance() ? bits : 1 + bits % 40;
        return std::bit_cast<U>(std::uniform_real_distribution<float>(case_.low, case_.high)(random_));
    }
    void FillRegisters()
    {
        // Comes first because the loop below replaces the temporaries with values that suit the
        // operation. In the opposite order, random bits would take their place, and float operands
        // would leave the range of the case.
        run_.machine.FillRandom();
        // The results of these operations depend on whether an operand is zero, which random
        // values hardly ever are. About half of their register components are therefore set to
        // zero, so that both outcomes occur.
        const bool readsZeros = il.GetHeader().opcode == Op::SignFloat ||
                                il.GetHeader().opcode == Op::ConditionalMove ||
                                il.GetHeader().opcode == Op::SwapConditional;
        for (uint32_t number = 0; number < Execution::kTemporaries; ++number)
            for (uint32_t i = 0; i < 4 * run_.vertices; ++i)
                run_.Temporary(run_.machine.registers, number, i / 4, i % 4) =
                    readsZeros && Chance() ? 0 : RandomValue();
    }

    // Computes what the instruction should see of a source: the swizzle chooses the component,
    // then the absolute value is taken, then the sign is changed. Immediates are returned as they
    // were stored.
    uint32_t SourceValue(const Registers& state, uint32_t i, uint32_t vertex, uint32_t component) const
    {
        const SShaderSourceRegisterToken& source = il.GetSourceRegister(i);
        if (source.kind == ILRegister::Immediate)
            return il.GetSourceImmediateValue(i, component);
        uint32_t value = run_.Temporary(state, source.number, vertex, source.Selector(component));
        const bool isInteger = GetOpcodeSourceDataType(il.GetHeader(), i) == ILData::Int;
        // Integers are negated in two's complement, while other types only lose or flip bit 31.
        // The unsigned negation wraps, so the absolute value of 0x80000000 is 0x80000000 again.
        if (source.absolute)
            value = !isInteger ? value & 0x7FFFFFFF : static_cast<S>(value) < 0 ? -value : value;
        if (source.negate)
            value = isInteger ? -value : value ^ 0x80000000;
        return value;
    }
    // Starts from the old value with no tolerance and replaces both only if a destination writes
    // this component and the predicate lets it run. Whatever the instruction should leave alone
    // must therefore come back unchanged.
    void ExpectTemporary(const Registers& before, const Registers& after, uint32_t number, uint32_t vertex,
                         uint32_t component) const
    {
        uint32_t expected = run_.Temporary(before, number, vertex, component);
        uint32_t steps = 0;
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
            const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(d);
            if (destination.kind != ILRegister::Temporary || destination.number != number ||
                !destination.Writes(component) || !Runs(before, vertex, component))
                continue;
            // The operands come from the state before the run, even if this very register is one
            // of them.
            expected = (d == 0 ? case_.meaning : case_.second)(Read(before, vertex, component));
            // Saturation applies to the finished result, so a sum of 3 is expected as 1 and one of
            // -2 as 0.
            if (destination.saturate)
                expected = std::bit_cast<U>(SaturateFloat(std::bit_cast<float>(expected)));
            steps = case_.steps;
        }
        const uint32_t value = run_.Temporary(after, number, vertex, component);
        // Any NaN will do where a NaN is expected, since the bits inside it may differ between the
        // native code and the C++ library.
        if (GivesFloats() && std::isnan(std::bit_cast<float>(value)) &&
            std::isnan(std::bit_cast<float>(expected)))
            return;
        EXPECT_LE(TestTools::FloatsApart(value, expected), steps)
            << "r" << number << " of vertex " << vertex << ", component " << component << std::hex << ": "
            << value << " instead of " << expected;
    }

    // These are references, so the case, the execution and the generator have to outlive the
    // instruction. Sharing the generator lets each new instruction continue the sequence instead
    // of repeating the operands of the last one.
    const Case& case_;
    Execution& run_;
    std::mt19937& random_;
};

// Tries each case with 20 random instructions. The generator starts from its default seed, so a
// failure can be repeated by running the same test again. After the first failure in a test the
// remaining rounds are skipped, which keeps the output down to one instruction.
template <class Execution>
void RunCases(std::span<const Case> cases, Execution& run)
{
    std::mt19937 random;
    for (const Case& c : cases)
        for (uint32_t round = 0; round < 20 && !testing::Test::HasFailure(); ++round) {
            SCOPED_TRACE("operation " + std::to_string(static_cast<U>(c.opcode)));
            RandomInstruction<Execution>(c, run, random).ExpectMeaning();
        }
}

TEST(Vec4Arithmetic, ComputesWhatTheProgramSays)
{
    // A fresh execution for each family and mode keeps registers and settings from leaking into
    // the next combination.
    for (RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t simdMode : {8, 4}) {
            Vec4Execution run(family, simdMode);
            RunCases(kCases, run);
        }
}

// Rounded after every step, they lose bits where terms cancel out.
bool IsSumOfProducts(ILOpcode opcode) { return opcode >= Op::Dot2 && opcode <= Op::DotHomogeneous; }

TEST(ScalarArithmetic, ComputesWhatTheProgramSays)
{
    for (RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t simdMode : {8, 16}) {
            SCOPED_TRACE(testing::Message() << "family " << int(family) << " mode " << simdMode);
            // Holds the rows that have a scalar translation on this generation, without the dot
            // products. It is a copy because one meaning is replaced below and kCases is constant.
            std::vector<Case> cases;
            for (const Case& c : kCases)
                if (!IsSumOfProducts(c.opcode) &&
                    FindScalarRow(GenerationOf(TestTools::IRHome(family).platform), c.opcode))
                    cases.push_back(c);
            // It reads the first component of each source.
            const auto isPack = [](const Case& c) { return c.opcode == Op::PackComponents; };
            // Component y comes from the x of source 1 here, whereas in kCases it comes from the y
            // of source 1. The result of the search is used unchecked, so every generation tested
            // must have a scalar row for PackComponents.
            std::ranges::find_if(cases, isPack)->meaning = [](const Vec4Component& at) {
                return at.Source(at.component, 0);
            };
            ScalarExecution run(family, simdMode);
            RunCases(cases, run);
        }
}

// Products and options choose other instructions for the same results.
TEST(Vec4Arithmetic, ComputesTheSameInOtherWays)
{
    Vec4Execution run(RenderCoreFamily::FamB);
    // All four workarounds and both options are active together, yet the meanings and the
    // permitted steps are still those of kCases. Division with fastDivide, for example, has to
    // stay within the same two steps.
    for (Workaround workaround : {Workaround::Dot2AsDot3, Workaround::FractionAbsolute,
                                  Workaround::FractionBelowOne, Workaround::PowerThroughLogarithm})
        run.on.home.hardware.workarounds.Set(workaround);
    run.ChangeSetup([](STranslationSetup& setup) { setup.fastDivide = setup.ignoresNonFinite = true; });
    RunCases(kCases, run);
}

// A width of 32 or more covers the whole register, where Ones would wrap round and give 0 for 32.
// Below that both agree.
uint32_t OpenGLField(U width) { return width < 32 ? Ones(width) : ~0u; }

const Case kOpenGLCases[] = {
    {Op::BitFieldExtractUInt,
     Each(+[](U width, U offset, U a) { return a >> (offset & 31) & OpenGLField(width); })},
    {Op::BitFieldExtractInt, Each(+[](U width, U offset, S a) {
         // SignExtend turns width 32 into 0, so the full width needs its own branch, which keeps
         // all the bits of the shifted value. For width 8 and offset 4, bits 4 to 11 are taken and
         // bit 11 is the sign.
         return width < 32 ? SignExtend(a >> (offset & 31), width) : a >> (offset & 31);
     })},
    {Op::BitFieldInsert, Each(+[](U width, U offset, U value, U base) {
         const U mask = OpenGLField(width) << (offset & 31);
         return (value << (offset & 31) & mask) | (base & ~mask);
     })},
    {Op::Sine, Each(+[](float a) { return std::sin(a); }), 2},
    {Op::Tangent, Each(+[](float a) { return std::tan(a); }), 8, -1, 1},
};

TEST(Vec4Arithmetic, ComputesWhatOpenGLDefines)
{
    const auto setClient = [](STranslationSetup& setup) { setup.client = COMPILER_CLIENT_TYPE::OpenGL; };
    for (RenderCoreFamily family : {RenderCoreFamily::FamB, RenderCoreFamily::FamC}) {
        Vec4Execution run(family);
        run.ChangeSetup(setClient);
        RunCases(kOpenGLCases, run);
    }

    // The math unit would lose these angles.
    Vec4Execution run(RenderCoreFamily::FamB);
    // The client must be set before Run, because it changes how the sine is translated.
    run.ChangeSetup(setClient);
    CShaderInstruction il;
    il.SetHeader(Op::Sine);
    il.SetDestinationRegister(0, {ILRegister::Temporary, 1});
    il.SetSourceRegister(0, {ILRegister::Temporary, 0});
    // Spreads the angles -3333, -2333 and so on up to 3667 over four components of two vertices.
    // All are whole numbers that a float holds exactly, so the double sine used for comparison
    // sees the same angle.
    for (uint32_t i = 0; i < 8; ++i)
        run.Temporary(run.machine.registers, 0, i / 4, i % 4) = std::bit_cast<U>(1000.0f * i - 3333);
    const Registers after = run.Run(il);
    for (uint32_t i = 0; i < 8; ++i)
        EXPECT_NEAR(std::bit_cast<float>(run.Temporary(after, 1, i / 4, i % 4)), std::sin(1000.0 * i - 3333),
                    1e-3);
    // Correct values alone wouldn't tell how they came about. This shows that the translation
    // really contains a rounding step.
    EXPECT_THAT(run.text, testing::Contains(testing::HasSubstr("Vec4RoundToZero")));
}

// A tiny negative number is so close to the next whole number that its fraction is rounded up to 1.
// Components that the predicate excludes may hold a 1 of their own.
TEST(Vec4Arithmetic, KeepsFractionsBelowOne)
{
    Vec4Execution run(RenderCoreFamily::FamA);
    run.on.home.hardware.workarounds.Set(Workaround::FractionBelowOne);
    SShaderOpcodeToken header = Op::Fraction;
    header.hasPredicate = true;
    CShaderInstruction il;
    il.SetHeader(header);
    il.SetPredicateRegister({ILRegister::Predicate, 0});
    il.SetDestinationRegister(0, {ILRegister::Temporary, 1});
    il.SetSourceRegister(0, {ILRegister::Temporary, 0});
    for (uint32_t i = 0; i < 8; ++i) {
        // The exact fraction is 1 - 1e-12, but floats just below 1 are about 6e-8 apart, so
        // subtracting the floor gives 1 after rounding. The destination starts out as 1 to tell a
        // corrected result from a component that must stay as it was.
        run.Temporary(run.machine.registers, 0, i / 4, i % 4) = std::bit_cast<U>(-1e-12f);
        run.Temporary(run.machine.registers, 1, i / 4, i % 4) = std::bit_cast<U>(1.0f);
    }
    const Registers after = run.Run(il);
    for (uint32_t i = 0; i < 8; ++i) {
        const bool runs = Vec4Execution::Predicate(run.machine.registers, i / 4, i % 4);
        // Where the instruction runs, the result is the largest float below 1, about 0.99999994.
        // Elsewhere the old 1 must survive, so the correction has to respect the predicate as
        // well.
        EXPECT_EQ(std::bit_cast<float>(run.Temporary(after, 1, i / 4, i % 4)),
                  runs ? std::nextafter(1.0f, 0.0f) : 1);
    }
}

TEST(Vec4Arithmetic, ConvertsColorsThereAndBack)
{
    Vec4Execution run(RenderCoreFamily::FamA);
    // Runs one conversion and stores the resulting registers in the machine, so that the next
    // conversion can read them. The standard is passed as an immediate in source 1.
    const auto convert = [&](Op opcode, uint32_t standard, uint32_t to, uint32_t from,
                             uint8_t mask = kAllComponents) {
        CShaderInstruction il;
        il.SetHeader(opcode);
        il.SetDestinationRegister(0, {ILRegister::Temporary, to, mask});
        il.SetSourceRegister(0, {ILRegister::Temporary, from});
        il.SetSourceRegister(1, {ILRegister::Immediate, 1});
        il.SetSourceImmediateValue(1, 0, &standard);
        run.machine.registers = run.Run(il);
    };
    const auto color = [&](uint32_t number, uint32_t component) {
        return std::bit_cast<float>(run.Temporary(run.machine.registers, number, 0, component));
    };
    const float white[] = {1, 1, 1};
    const float orange[] = {1, 0.5f, 0.25f};
    // Indexed by the standard: 0 and 2 give white a luma of 235 / 255, while 1 gives it the full
    // 1.
    const float lumaOfWhite[] = {235 / 255.0f, 1, 235 / 255.0f};
    for (uint32_t standard = 0; standard < 3; ++standard)
        for (const auto& rgb : {white, orange}) {
            // Gives the other registers ordinary values from 0 to 1 before the colour is placed in
            // register 0 of the first vertex, the only one that color reads.
            run.machine.FillFloats(0, 1);
            for (uint32_t c = 0; c < 3; ++c)
                run.Temporary(run.machine.registers, 0, 0, c) = std::bit_cast<U>(rgb[c]);
            // Read before register 2 is written. Conversions leave the fourth component alone even
            // though the mask includes it.
            const float fourth = color(2, 3);
            convert(Op::RgbToYuv, standard, 1, 0);
            convert(Op::YuvToRgb, standard, 2, 1);
            for (uint32_t c = 0; c < 3; ++c)
                EXPECT_NEAR(color(2, c), rgb[c], 0.01) << standard;
            EXPECT_EQ(color(2, 3), fourth);
            // The masks select x, then y and z, then y and w. In the last one, w has to keep its
            // old value in spite of its bit, and the written components must equal those of the
            // full conversion in register 1.
            for (const uint8_t mask : {1, 6, 10}) { // what is not written stays
                const float old[] = {color(3, 0), color(3, 1), color(3, 2), color(3, 3)};
                convert(Op::RgbToYuv, standard, 3, 0, mask);
                for (uint32_t c = 0; c < 4; ++c)
                    EXPECT_EQ(color(3, c), c < 3 && mask >> c & 1 ? color(1, c) : old[c]);
            }
            // Compares addresses: the list holds pointers to the two arrays, so this is true for
            // the white array itself.
            if (rgb == white) {
                EXPECT_NEAR(color(1, 0), lumaOfWhite[standard], 0.005);
                EXPECT_NEAR(color(1, 1), 0.5, 0.001);
            }
        }
}

TEST(ScalarArithmetic, KeepsColorsBetweenZeroAndOne)
{
    ScalarExecution run(RenderCoreFamily::FamC);
    CShaderInstruction il;
    il.SetHeader(Op::YuvToRgb);
    il.SetDestinationRegister(0, {ILRegister::Temporary, 1});
    il.SetSourceRegister(0, {ILRegister::Temporary, 0});
    il.SetSourceRegister(1, {ILRegister::Immediate, 1});
    const uint32_t standard = 1;
    il.SetSourceImmediateValue(1, 0, &standard);
    run.machine.FillFloats(0, 1);
    for (uint32_t c = 0; c < 3; ++c)
        run.Temporary(run.machine.registers, 0, 0, c) = std::bit_cast<U>(1.0f);
    const Registers after = run.Run(il);
    // With all three inputs at 1, red and blue would exceed 1 and must be cut to exactly 1. Green
    // is left out, since it falls as the colour differences rise.
    for (uint32_t c : {0, 2})
        EXPECT_EQ(std::bit_cast<float>(run.Temporary(after, 1, 0, c)), 1) << c;
    // Mask 15 is the full conversion above, so the loop covers the partial ones. Written colour
    // components must equal the full result bit by bit; the others, and the fourth in any case,
    // keep what the machine held before.
    for (uint8_t mask = 1; mask < 15; ++mask) {
        il.SetDestinationRegister(0, {ILRegister::Temporary, 1, mask});
        const Registers some = run.Run(il);
        for (uint32_t c = 0; c < 4; ++c)
            EXPECT_EQ(run.Temporary(some, 1, 0, c),
                      run.Temporary(c < 3 && (mask >> c & 1) ? after : run.machine.registers, 1, 0, c))
                << uint32_t{mask} << " " << c;
    }

    // Register 0 still holds 1, 1, 1, which now stands for white. Its luma has to be 1 and both
    // colour differences 0.5.
    il.SetHeader(Op::RgbToYuv);
    il.SetDestinationRegister(0, {ILRegister::Temporary, 1});
    const Registers white = run.Run(il);
    for (uint32_t c = 0; c < 3; ++c)
        EXPECT_NEAR(std::bit_cast<float>(run.Temporary(white, 1, 0, c)), c == 0 ? 1 : 0.5f, 1e-6f) << c;
}

// Integers stay within the range of their type.
TEST(ScalarArithmetic, SaturatesIntegers)
{
    using L = int64_t;
    // The exact result is computed in 64 bits, where none of these operations can overflow, and
    // then clamped to the range that isSigned selects. 0x7FFFFFFF + 1 is 2147483648, which becomes
    // 2147483647 as a signed sum, while 0 - 1 becomes 0 as an unsigned difference.
    struct Row
    {
        ILOpcode opcode;
        L (*exact)(U a, U b);
        bool isSigned;
    };
    const Row kRows[] = {
        {Op::AddInt, [](U a, U b) { return L{S(a)} + S(b); }, true},
        {Op::AddUInt, [](U a, U b) { return L{a} + b; }, false},
        {Op::SubtractUInt, [](U a, U b) { return L{a} - b; }, false},
        {Op::AddCarryUInt, [](U a, U b) { return L{a} + b; }, false},
        {Op::SubtractBorrowUInt, [](U a, U b) { return L{a} - b; }, false},
        {Op::NegateInt, [](U a, U) { return -L{S(a)}; }, true},
        {Op::IntToUInt, [](U a, U) { return L{S(a)}; }, false},
        {Op::UIntToInt, [](U a, U) { return L{a}; }, true},
        {Op::MoveInt, [](U a, U) { return L{S(a)}; }, true},
        {Op::MoveUInt, [](U a, U) { return L{a}; }, false},
        {Op::MaximumUInt, [](U a, U b) { return L{std::max(a, b)}; }, false},
        {Op::MaximumInt, [](U a, U b) { return L{std::max(S(a), S(b))}; }, true},
    };
    // Covers both ends of the signed and unsigned ranges, and values whose sums overflow without
    // lying at a limit, such as 0x60000000 twice.
    constexpr U kValues[] = {0, 1, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x90000000, 0x60000000, 5};
    for (RenderCoreFamily family : {RenderCoreFamily::FamA, RenderCoreFamily::FamD}) {
        ScalarExecution run(family);
        for (const Row& row : kRows) {
            CShaderInstruction il;
            il.SetHeader(row.opcode);
            SShaderDestinationRegisterToken result(ILRegister::Temporary, 2);
            result.saturate = true;
            il.SetDestinationRegister(0, result);
            // Operations such as AddCarryUInt have a second result, which isn't checked here and
            // goes nowhere.
            il.SetDestinationRegister(1, {ILRegister::Null, 0});
            for (uint32_t i = 0; i < GetOpcodeNumSources(il.GetHeader()); ++i)
                il.SetSourceRegister(i, {ILRegister::Temporary, i});
            // Each of the eight vertices holds one value of the first operand, and its four
            // components hold half of the values of the second. Two rounds therefore try all 64
            // pairs.
            for (uint32_t round = 0; round < 2; ++round) {
                for (uint32_t i = 0; i < 32; ++i) {
                    run.Temporary(run.machine.registers, 0, i / 4, i % 4) = kValues[i / 4];
                    run.Temporary(run.machine.registers, 1, i / 4, i % 4) = kValues[4 * round + i % 4];
                }
                const Registers after = run.Run(il);
                SCOPED_TRACE(testing::PrintToString(run.text));
                for (uint32_t i = 0; i < 32; ++i) {
                    const L exact = row.exact(kValues[i / 4], kValues[4 * round + i % 4]);
                    const L low = row.isSigned ? INT32_MIN : 0, high = row.isSigned ? INT32_MAX : UINT32_MAX;
                    EXPECT_EQ(run.Temporary(after, 2, i / 4, i % 4),
                              static_cast<U>(std::clamp(exact, low, high)))
                        << "operation " << static_cast<U>(row.opcode) << " of " << kValues[i / 4] << " and "
                        << kValues[4 * round + i % 4];
                }
            }
        }
    }
}

// Signs are those of both halves.
TEST(ScalarArithmetic, ComputesWithPairsOfHalves)
{
    // A meaning works on one half of each operand, widened to float. It is applied separately to
    // the low and the high half of every register component.
    struct Row
    {
        ILOpcode opcode;
        float (*meaning)(float a, float b, float c);
    };
    const Row kRows[] = {
        {Op::AddHalfPair, [](float a, float b, float) { return a + b; }},
        {Op::MultiplyHalfPair, [](float a, float b, float) { return a * b; }},
        {Op::MultiplyAddHalfPair, [](float a, float b, float c) { return a * b + c; }},
        {Op::CompareHalfPair, [](float a, float b, float) { return a < b ? NAN : 0.0f; }}, // all ones
    };
    const auto valueOf = [](U pair, uint32_t half) {
        return std::bit_cast<float>(HalfToFloat(static_cast<uint16_t>(pair >> 16 * half)));
    };
    for (RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (uint32_t simdMode : {8, 16}) {
            ScalarExecution run(family, simdMode);
            std::mt19937 random;
            // Fills registers 0 to 2, which hold the operands: i = 17 is register 2, vertex 1,
            // component 1.
            for (uint32_t i = 0; i < 3 * 4 * simdMode; ++i) {
                const auto half = [&] {
                    // Gives whole numbers from -4 to 4. Even the largest result, 4 * 4 + 4 = 20,
                    // is exact as a half, so results can be compared without tolerance.
                    return U{FloatBitsToHalf(std::bit_cast<U>(static_cast<int>(random() >> 8) % 9 - 4.0f))};
                };
                run.Temporary(run.machine.registers, i % 3, i / 12, i / 3 % 4) = half() | half() << 16;
            }
            for (const Row& row : kRows)
                for (uint32_t signs = 0; signs < 64; ++signs) {
                    SShaderOpcodeToken header(row.opcode);
                    header.comparison = ILComparison::Less;
                    CShaderInstruction il;
                    il.SetHeader(header);
                    SShaderDestinationRegisterToken destination(ILRegister::Temporary, 3);
                    // Every third combination saturates. Comparisons are excluded because their
                    // result is a mask and not a number.
                    destination.saturate = row.opcode != Op::CompareHalfPair && signs % 3 == 0;
                    il.SetDestinationRegister(0, destination);
                    for (uint32_t i = 0; i < GetOpcodeNumSources(header); ++i) {
                        SShaderSourceRegisterToken source(ILRegister::Temporary, i);
                        source.negate = signs >> 2 * i & 1;
                        source.absolute = signs >> 2 * i & 2;
                        il.SetSourceRegister(i, source);
                    }
                    const Registers after = run.Run(il);
                    SCOPED_TRACE(testing::PrintToString(run.text));
                    // Walks through all the halves: i = 13 is the high half of component 2 in
                    // vertex 1. Checks stop after the first failure.
                    for (uint32_t i = 0; i < 8 * simdMode && !HasFailure(); ++i) {
                        float s[3];
                        for (uint32_t k = 0; k < 3; ++k) {
                            // The operands can be read from the state after the run, since the
                            // instruction writes register 3 and nothing else.
                            s[k] = valueOf(run.Temporary(after, k, i / 8, i / 2 % 4), i % 2);
                            s[k] = signs >> 2 * k & 2 ? std::fabs(s[k]) : s[k];
                            s[k] = signs >> 2 * k & 1 ? -s[k] : s[k];
                        }
                        float expected = row.meaning(s[0], s[1], s[2]);
                        if (destination.saturate)
                            expected = SaturateFloat(expected);
                        const float result = valueOf(run.Temporary(after, 3, i / 8, i / 2 % 4), i % 2);
                        // A true comparison fills the half with ones, which reads as a NaN and
                        // doesn't equal itself, so two NaNs need a check of their own. The
                        // equality also accepts -0 for 0.
                        EXPECT_TRUE(result == expected || (std::isnan(result) && std::isnan(expected)))
                            << result << " instead of " << expected << " from " << s[0] << ", " << s[1]
                            << " and " << s[2];
                    }
                }
        }
}

// The native instruction copies denormals.
TEST(ScalarArithmetic, FlushesMaximaForOpenCL)
{
    CShaderInstruction il;
    il.SetHeader(Op::MaximumFloat);
    il.SetDestinationRegister(0, {ILRegister::Temporary, 1});
    il.SetSourceRegister(0, {ILRegister::Temporary, 0});
    il.SetSourceRegister(1, {ILRegister::Temporary, 2});
    for (const auto client : {COMPILER_CLIENT_TYPE::Direct3D10, COMPILER_CLIENT_TYPE::OpenCL}) {
        ScalarExecution run(RenderCoreFamily::FamC);
        // The workaround is set for both clients, so the client alone accounts for the difference
        // in the code.
        run.home.hardware.workarounds.Set(Workaround::MaximumKeepsDenormals);
        run.ChangeSetup([client](STranslationSetup& setup) { setup.client = client; });
        run.Run(il);
        // Looks at the text of the native code and not at computed values: an addition has to
        // appear for OpenCL and must be absent for Direct3D.
        const auto hasSum = testing::Contains(testing::HasSubstr("Add"));
        if (client == COMPILER_CLIENT_TYPE::OpenCL)
            EXPECT_THAT(run.text, hasSum);
        else
            EXPECT_THAT(run.text, testing::Not(hasSum));
    }
}

TEST(Vec4Arithmetic, RefusesWhatHasNoMeaning)
{
    TestTools::Vec4Translation on;
    CShaderInstruction il;
    il.SetDestinationRegister(0, {ILRegister::Temporary, 0});
    for (uint32_t i = 0; i < 3; ++i)
        il.SetSourceRegister(i, {ILRegister::Temporary, i});
    // The header is made from the opcode alone and doesn't say which test the condition uses,
    // unlike the one that RandomInstruction builds.
    il.SetHeader(Op::ConditionalMove); // when?
    on.Translate(il);
    EXPECT_EQ(on.status, ErrorCode::Failure);

    const uint32_t standard = 3;
    il.SetHeader(Op::RgbToYuv);
    il.SetSourceImmediateValue(1, 0, &standard);
    on.Translate(il);
    EXPECT_EQ(on.status, ErrorCode::Failure);
}

// ExpectMeaning checks temporaries only, so this test turns the destination of a random comparison
// into the predicate register and checks the flags itself.
TEST(Vec4Arithmetic, ComparesIntoThePredicate)
{
    const Case compare{Op::CompareFloat, Each(+[](float a, float b) { return Mask(a < b); })};
    Vec4Execution run(RenderCoreFamily::FamA);
    std::mt19937 random;
    for (uint32_t round = 0; round < 50; ++round) {
        RandomInstruction<Vec4Execution> instruction(compare, run, random);
        const SShaderWriteMask mask = instruction.il.GetDestinationRegister(0).writeMask;
        // Keeps the random mask but drops saturation, which has no place in a flag.
        instruction.il.SetDestinationRegister(0, {ILRegister::Predicate, 0, mask});
        // The comparison may be controlled by the same flags that it overwrites. Whether a
        // component runs, and what an unwritten flag should still hold, can be told only from this
        // earlier copy.
        const Registers before = run.machine.registers;
        const Registers after = run.Run(instruction.il);
        SCOPED_TRACE(testing::PrintToString(run.text));
        for (uint32_t i = 0; i < 8; ++i) {
            // A flag changes if the mask includes its component and the old predicate lets it run.
            // It then has to be set exactly where the meaning gives a nonzero mask.
            const bool isWritten = mask[i % 4] && instruction.Runs(before, i / 4, i % 4);
            EXPECT_EQ(Vec4Execution::Predicate(after, i / 4, i % 4),
                      isWritten ? compare.meaning(instruction.Read(before, i / 4, i % 4)) != 0
                                : Vec4Execution::Predicate(before, i / 4, i % 4));
        }
    }
}

} // namespace
} // namespace OXA
