// What each computing opcode does with the values of one lane.
#include "shared/kernel/thread.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace OXA::TestTools {

namespace {

// The largest u32: what an unsigned division by zero yields, and the limit above which
// CarryOrBorrow reports a carry.
constexpr uint32_t kAllOnes = 0xFFFFFFFF;

// The outcome of one lane before it is fitted to the destination type. The number may lie outside
// that type's range, which the carry logic and ResultFlag depend on.
struct Result
{
    Number number;
    // Set only when the operation defines its own accumulator value, as carries and multiply-high
    // do. Otherwise ComputeLane stores the encoded result there if the instruction asks for it.
    std::optional<Integer> accumulator;
};

// The operands of one lane: values and types run in parallel, one entry per source in source
// order. It refers to the instruction and must not outlive it.
struct Lane
{
    const Instruction& instruction;
    std::vector<Number> values;
    std::vector<Type> types;
    Family family;
    // Remarks gathered by Logic and Multiply, which have no thread to report to; ComputeLane
    // passes them on to Note afterwards.
    std::vector<std::string> notes;
    bool hasInfinities = true; // see NativeThread
};

[[noreturn]] void Undefined(const std::string& what) { throw ExecutionError(what); }

// True if every source is a float and false if none is; a mixture throws. Callers can therefore
// use the result to choose between float and integer arithmetic without checking further.
bool AllReal(const Lane& lane)
{
    const auto isReal = [](const Number& number) { return number.isReal; };
    if (std::all_of(lane.values.begin(), lane.values.end(), isReal))
        return true;
    if (std::any_of(lane.values.begin(), lane.values.end(), isReal))
        Undefined("float and integer sources are mixed");
    return false;
}

void NeedIntegers(const Lane& lane)
{
    for (const Number& number : lane.values)
        if (number.isReal)
            Undefined("an integer operation on a float");
}

void NeedReals(const Lane& lane)
{
    if (!AllReal(lane))
        Undefined("a float operation on integers");
}

Result Whole(Integer value) { return {Number::OfInteger(value), {}}; }
Result Float(Real value) { return {Number::Of(value), {}}; }

// Spells out division by zero: 0/0 and NaN/0 give NaN, anything else an infinity whose sign
// combines both operands' signs. So 1 / -0 is negative infinity.
Real Divide(Real a, Real b)
{
    if (b != 0)
        return a / b;
    return a == 0 || a != a ? kNaN : CopySign(kInfinity, SignOf(a) != SignOf(b) ? Real{-1} : Real{1});
}

// With a NaN on either side, only condition 2 (not equal) holds. Callers that test a single value
// pass a default Number as b.
bool Holds(unsigned condition, const Number& a, const Number& b)
{
    const auto compare = [condition](auto x, auto y) {
        switch (condition) {
        case 1:
            return x == y;
        case 2:
            return x != y;
        case 3:
            return x > y;
        case 4:
            return x >= y;
        case 5:
            return x < y;
        case 6:
            return x <= y;
        default:
            Undefined("conditional modifier " + std::to_string(condition) + " has no comparison");
        }
    };
    // One float is enough to compare both as floats; two integers are compared exactly, without a
    // detour through Real.
    return a.isReal || b.isReal ? compare(a.AsReal(), b.AsReal()) : compare(a.integer, b.integer);
}

// Minimum and maximum: a number wins over a NaN, and the zeros have an order. True picks a.
bool PicksFirst(const Number& a, const Number& b, bool maximum)
{
    if (a.isReal || b.isReal) {
        const Real x = a.AsReal(), y = b.AsReal();
        // If a is NaN, b is taken even when it is NaN as well; if only b is NaN, a is taken.
        if (x != x || y != y)
            return x == x;
        // -0 counts as less than +0, which the comparison below can't tell apart. The maximum of
        // -0 and +0 is +0 in either order, and the minimum is -0.
        if (x == 0 && y == 0)
            return maximum ? !SignOf(x) || SignOf(y) : SignOf(x) && !SignOf(y);
        // On a tie the maximum takes a and the minimum takes b; the integer case below does the
        // same.
        return maximum ? x >= y : x < y;
    }
    return maximum ? a.integer >= b.integer : a.integer < b.integer;
}

Result MathFunction(const Lane& lane)
{
    const unsigned function = lane.instruction.function;
    // Functions 12 and 13 are the integer quotient and remainder; the others work on floats.
    if (function == 12 || function == 13) {
        NeedIntegers(lane);
        const Integer a = lane.values[0].integer, b = lane.values[1].integer;
        // Quotient and remainder share these results for a zero divisor: all ones for u32,
        // otherwise the s32 limit on the side of a's sign. So -5 by 0 gives -2147483648, and 0 by
        // 0 gives 2147483647.
        if (b == 0)
            return Whole(lane.types[0] == Type::U32 ? Integer{kAllOnes}
                         : a < 0                    ? -(Integer{1} << 31)
                                                    : (Integer{1} << 31) - 1);
        // C++ truncates toward zero and the remainder follows the dividend: -7 by 2 gives -3 and
        // -1.
        return Whole(function == 12 ? a / b : a % b);
    }
    // Only source 0 has to be a float, so it is checked in a lane of its own. Source 1 is either
    // ignored or converted by AsReal below.
    NeedReals(Lane{lane.instruction, {lane.values[0]}, {}, lane.family, {}});
    const double a = static_cast<double>(lane.values[0].real);
    // The second value is touched only for functions from 9 up, so a function of one operand may
    // come with a single source.
    const double b = function >= 9 ? static_cast<double>(lane.values[1].AsReal()) : 0;
    switch (function) {
    case 1:
        return Float(Divide(1, a));
    case 2:
        return Float(std::log2(a));
    case 3:
        return Float(std::exp2(a));
    case 4:
        return Float(std::sqrt(a));
    case 5:
        // Keeps the sign of a zero: -0 gives negative infinity. Other negative inputs become NaN
        // through the square root.
        return Float(a == 0 ? std::copysign(INFINITY, a) : 1 / std::sqrt(a));
    case 6:
        return Float(std::sin(a));
    case 7:
        return Float(std::cos(a));
    case 9:
        // Without infinities, 0/0 is 0 instead of NaN. Other divisions by zero still go through
        // Divide.
        return Float(!lane.hasInfinities && a == 0 && b == 0 ? Real{0} : Divide(a, b));
    case 10: // the sign of the base doesn't count
        return Float(std::pow(std::fabs(a), b));
    default:
        Undefined("math function " + std::to_string(function) + " has no meaning");
    }
}

Result Shift(const Lane& lane)
{
    NeedIntegers(lane);
    // The shift works at the width of the wider source. An immediate count is left out, so that a
    // 32-bit immediate doesn't widen the shift of a 16-bit value.
    unsigned width = 8 * SizeOf(lane.types[0]);
    if (lane.instruction.sources[1].file != File::Immediate)
        width = std::max(width, 8 * SizeOf(lane.types[1]));
    // Bytes are shifted as 16-bit values.
    width = std::max(width, 16u);
    const unsigned __int128 mask = (Integer{1} << width) - 1;
    // Reduces the value to its bit pattern at that width, so -1 at 16 bits becomes 0xFFFF. This
    // makes the right shift of opcode 8 fill with zeros.
    const unsigned __int128 value = static_cast<unsigned __int128>(lane.values[0].integer) & mask;
    // The count wraps instead of growing: at 32 bits a count of 33 shifts by 1. Widths of 16 also
    // keep five bits, so a count of 20 can push every bit out.
    const unsigned count = static_cast<unsigned>(lane.values[1].integer) & (width == 64 ? 63 : 31);
    switch (lane.instruction.opcode) {
    case 8:
        return Whole(static_cast<Integer>(value >> count));
    case 9:
        return Whole(static_cast<Integer>(value << count));
    default: {
        // Arithmetic shift: a set top bit is turned back into a negative number by taking off
        // 2^width. At 16 bits 0xFFF0 becomes 65520 - 65536 = -16, and shifted by 2 it gives -4.
        const Integer negative = value >> (width - 1) & 1 ? Integer{1} << width : 0;
        return Whole((static_cast<Integer>(value) - negative) >> count);
    }
    }
}

Result Multiply(Lane& lane)
{
    if (AllReal(lane))
        return Float(lane.values[0].real * lane.values[1].real);
    Integer b = lane.values[1].integer;
    const Destination& destination = *lane.instruction.destination;
    // On older families a 32 by 32 bit multiply is only the first step of a full product; opcode
    // 73 adds the upper half of source 1. With source 1 at 0x20003, this step multiplies by 3. The
    // note is limited to general destinations, where the shortened product is the final value.
    if (!IsNew(lane.family) && SizeOf(lane.types[0]) == 4 && SizeOf(lane.types[1]) == 4) {
        // Only the low half of source 1 takes part; the high half follows through the accumulator.
        if (destination.file == File::General && (b < 0 || b > 0xFFFF))
            lane.notes.push_back("multiply by a 32-bit value: only the low 16 bits of source 1 count");
        b &= 0xFFFF;
    }
    return Whole(lane.values[0].integer * b);
}

// The sign is 1 for a carry and -1 for a borrow. The accumulator gets 1 if the exact total leaves
// the u32 range: 0xFFFFFFFF + 1 carries, and 2 - 3 = -1 borrows. The number itself stays exact, so
// that ResultFlag can detect the overflow too.
Result CarryOrBorrow(const Lane& lane, int sign)
{
    if (!lane.instruction.accumulatorWrite || lane.types[0] != Type::U32 || lane.types[1] != Type::U32)
        Undefined("carries need u32 sources and the accumulator write");
    const Integer total = lane.values[0].integer + sign * lane.values[1].integer;
    return {Number::OfInteger(total), total < 0 || total > kAllOnes ? 1 : 0};
}

Result RoundToWhole(const Lane& lane)
{
    NeedReals(lane);
    const Real value = lane.values[0].real;
    const unsigned opcode = lane.instruction.opcode;
    // An infinity has no fraction, so opcode 67 gives NaN for it; the rounding opcodes return
    // infinities and NaNs as they are.
    if (!IsFinite(value))
        return Float(opcode == 67 ? kNaN : value);
    const double number = static_cast<double>(value); // exact: sources have at most a double's precision
    switch (opcode) {
    case 67:
        // The fraction is measured from the floor and so is never negative: -1.25 gives -1.25 + 2
        // = 0.75.
        return Float(value - std::floor(number));
    case 68:
        return Float(std::ceil(number));
    case 69:
        return Float(std::floor(number));
    case 70:
        // Uses the current rounding mode of the host; under the default one, ties go to even, so
        // 2.5 becomes 2 and 3.5 becomes 4.
        return Float(std::nearbyint(number));
    default:
        return Float(std::trunc(number));
    }
}

uint32_t ReverseBits(uint32_t value)
{
    uint32_t result = 0;
    for (unsigned bit = 0; bit < 32; ++bit)
        result |= (value >> bit & 1) << (31 - bit);
    return result;
}

Result BitOperation(const Lane& lane)
{
    NeedIntegers(lane);
    // Takes the low 32 bits of a source whatever its sign, so -1 is read as 0xFFFFFFFF.
    const auto value = [&](unsigned index) { return static_cast<uint32_t>(lane.values[index].integer); };
    const uint32_t first = value(0);
    switch (lane.instruction.opcode) {
    case 23:
        return Whole(ReverseBits(first));
    case 24: { // width, offset, value
        // Width and offset count modulo 32, so a width of 32 acts as 0 and extracts nothing.
        const uint32_t width = first & 31, offset = value(1) & 31;
        const bool isSigned = lane.instruction.destination->type == Type::S32;
        if (!width)
            return Whole(0);
        // A field that reaches or passes bit 31 is cut off there, and one shift is enough. Past 32
        // the shift counts below would wrap around.
        if (width + offset >= 32)
            return Whole(isSigned ? static_cast<int32_t>(value(2)) >> offset : Integer{value(2) >> offset});
        // Pushes the field to the top and brings it back down, so the second shift fills with the
        // field's sign or with zeros. Width 4, offset 4 and value 0xF0 give 0xF0000000, then -1
        // signed or 15 unsigned.
        const uint32_t up = value(2) << (32 - width - offset);
        return Whole(isSigned ? static_cast<int32_t>(up) >> (32 - width) : Integer{up >> (32 - width)});
    }
    case 25:
        // A mask of the given width moved up by the offset: width 4 and offset 8 give 0xF00.
        return Whole(((Integer{1} << (first & 31)) - 1) << (value(1) & 31));
    case 26: // mask, inserted, base
        // The inserted value is aligned with the lowest set bit of the mask: mask 0xF0, value 3
        // and base 0xFF give 0x30 | 0x0F = 0x3F. An empty mask returns the base; it needs its own
        // case because countr_zero would give 32, an invalid shift count.
        return Whole(((first ? value(1) << std::countr_zero(first) : 0) & first) | (value(2) & ~first));
    case 74:
        return Whole(std::countl_zero(first));
    case 75: {
        // Counts the bits above the highest one that differs from the sign. A negative s32 is
        // inverted first: -2 becomes 1, with 31 leading zeros. If no such bit exists, as for 0 and
        // a signed -1, the result is -1.
        const uint32_t bits = lane.types[0] == Type::S32 && first >> 31 ? ~first : first;
        return Whole(bits ? std::countl_zero(bits) : -1);
    }
    case 76:
        return Whole(first ? std::countr_zero(first) : -1);
    default:
        return Whole(std::popcount(first));
    }
}

Result Logic(Lane& lane)
{
    NeedIntegers(lane);
    // Modifiers are only noted, not refused.
    for (const Source& source : lane.instruction.sources)
        if (source.negate || source.absolute)
            lane.notes.push_back("source modifier on a bitwise operation, taken as arithmetic");
    const Integer a = lane.values[0].integer;
    switch (lane.instruction.opcode) {
    case 4:
        return Whole(~a);
    case 5:
        return Whole(a & lane.values[1].integer);
    case 6:
        return Whole(a | lane.values[1].integer);
    default:
        return Whole(a ^ lane.values[1].integer);
    }
}

// Bits have no sign that a result without one could saturate at.
Result AsBits(const Lane& lane, const Result& result)
{
    // Reads the low bits back as the destination type before Encode sees them. Without this, the
    // -1 that Logic gets from ~0 would count as a number below an unsigned range instead of as all
    // ones.
    return {FromBits(static_cast<uint64_t>(result.number.integer), lane.instruction.destination->type), {}};
}

// The operations that need nothing but the lane's values.
Result Apply(Lane& lane)
{
    const unsigned opcode = lane.instruction.opcode;
    switch (opcode) {
    case 4:
    case 5:
    case 6:
    case 7:
        return AsBits(lane, Logic(lane));
    case 8:
    case 9:
    case 12:
        return Shift(lane);
    case 18:
        // Source 2 is compared with zero and decides between source 0 (condition holds) and source
        // 1. The condition is used up here, which is why ComputeLane sets no flag for opcode 18.
        return {lane.values[Holds(lane.instruction.function, lane.values[2], Number{}) ? 0 : 1], {}};
    case 23:
    case 24:
    case 25:
    case 26:
    case 74:
    case 75:
    case 76:
    case 77:
        return AsBits(lane, BitOperation(lane));
    case 56:
        return MathFunction(lane);
    case 64:
        return AllReal(lane) ? Float(lane.values[0].real + lane.values[1].real)
                             : Whole(lane.values[0].integer + lane.values[1].integer);
    case 65:
        return Multiply(lane);
    case 67:
    case 68:
    case 69:
    case 70:
    case 71:
        return RoundToWhole(lane);
    case 78:
        return CarryOrBorrow(lane, 1);
    case 79:
        return CarryOrBorrow(lane, -1);
    case 91:
        NeedReals(lane);
        return Float(MultiplyAdd(lane.values[1].real, lane.values[2].real, lane.values[0].real));
    default:
        Undefined("opcode " + std::to_string(opcode) + " has no meaning");
    }
}

} // namespace

// Byte offset of the accumulator slot a lane uses when the instruction doesn't name the
// accumulator. Slots are four bytes whatever the type. In Align16 form, a destination in the upper
// half of its register selects the upper half here too: lane 3 at step 1 is at 12, or at 28 then.
unsigned NativeThread::ImplicitAccumulator(const Instruction& instruction, unsigned lane,
                                           const Layout& layout) const
{
    const bool align16 = instruction.form == Instruction::Form::Align16;
    return lane * layout.step * 4 + (align16 ? instruction.destination->byte & 16 : 0);
}

void NativeThread::SetChannelFlag(const Instruction& instruction, unsigned channel, bool holds)
{
    // The low bit of the flag number selects the upper 16 bits of a 32-bit flag register, the rest
    // selects the register. Flag 3 with channel 5 is bit 21 of register 1: byte 4 + 2 = 6, bit 5.
    const unsigned bit = channel + 16 * (instruction.flag & 1);
    if (bit > 31)
        Undefined("flag write beyond the end of its flag register");
    uint8_t& byte = flags_[4 * (instruction.flag >> 1) + bit / 8];
    // Replaces just this channel's bit; the neighbours belong to channels that may not have run.
    byte = static_cast<uint8_t>((byte & ~(1u << bit % 8)) | static_cast<unsigned>(holds) << bit % 8);
}

uint64_t NativeThread::ConvertHalf(const Instruction& instruction, const Value& value)
{
    const Source& source = instruction.sources[0];
    if (instruction.opcode == 19) {
        if (value.type != Type::F32 || SizeOf(instruction.destination->type) != 4)
            Undefined("f32-to-f16 with other types");
        return Encode(value.number, Type::F16, instruction.saturate);
    }
    if (instruction.destination->type != Type::F32)
        Undefined("f16-to-f32 with another destination type");
    // The half is decoded from the raw bits, so the source modifiers have to be applied here.
    // Absolute comes before negate, and both together give -|x|.
    Real half = FromBits(value.raw & 0xFFFF, Type::F16).real;
    if (source.absolute && SignOf(half))
        half = -half;
    return Encode(Number::Of(source.negate ? -half : half), Type::F32, instruction.saturate);
}

// Lanes work in groups of four, and each lane of a group gets the same sum. Lane 5 is in group 1
// and reads components 4 to 6 for opcode 86, which uses three.
Number NativeThread::Dot(const Instruction& instruction, unsigned group)
{
    const unsigned opcode = instruction.opcode, count = opcode == 87 ? 2 : opcode == 86 ? 3 : 4;
    const Layout layout{instruction.executionSize, 1, true};
    Real sum = 0;
    for (unsigned c = 0; c < count; ++c) {
        const Real b = Read(instruction, 1, 4 * group + c, layout).number.AsReal();
        // The homogeneous form takes source 0's w as one.
        const Real a =
            opcode == 85 && c == 3 ? Real{1} : Read(instruction, 0, 4 * group + c, layout).number.AsReal();
        sum = c == 0 ? a * b : sum + a * b; // -0 and -0 are -0
    }
    return Number::Of(sum);
}

// c0 X + c1 Y + c3, with the X and Y of eight channels in alternating registers.
Number NativeThread::Plane(const Instruction& instruction, unsigned lane)
{
    for (const Source& source : instruction.sources)
        if (source.type != Type::F32 || source.file != File::General || source.indirect)
            Undefined("plane equation on other than f32 general registers");
    // Bypasses Read, so flushing and the source modifiers are done here, with absolute before
    // negate.
    const auto load = [&](const Source& source, unsigned reg, unsigned byte) {
        Real value =
            Flush(FromBits(Load({File::General, reg, static_cast<int>(byte)}, 4, instruction), Type::F32),
                  Type::F32)
                .real;
        if (source.absolute && SignOf(value))
            value = -value;
        return source.negate ? -value : value;
    };
    const Source &plane = instruction.sources[0], &position = instruction.sources[1];
    // Each block of eight lanes takes two registers, X and then Y. Lane 10 is column 2 of block 1:
    // its X is in position.reg + 2 and its Y in position.reg + 3, both 8 bytes further on.
    const unsigned block = lane / 8, column = lane % 8;
    const auto coefficient = [&](unsigned index) { return load(plane, plane.reg, plane.byte + 4 * index); };
    const Real x = load(position, position.reg + 2 * block, position.byte + 4 * column);
    const Real y = load(position, position.reg + 2 * block + 1, position.byte + 4 * column);
    // The order matters for the last bits: c0 X + c3 passes through StepResult before c1 Y is
    // added, while the product c1 Y goes in as it is.
    return Number::Of(coefficient(1) * y + StepResult(coefficient(0) * x + coefficient(3)));
}

// The first source is the weight of the second.
Number NativeThread::Interpolate(const std::vector<Number>& values) const
{
    // A weight of 0.25 with values 8 and 4 gives 2 + 0.75 * 4 = 5. Both products and 1 - weight
    // pass through StepResult, so regrouping the formula could change the result.
    const Real weight = values[0].real;
    return Number::Of(StepResult(values[1].real * weight) +
                      StepResult(values[2].real * StepResult(1 - weight)));
}

// An operand of the macro steps: eight selectors carry the exact value beside the register's.
Number NativeThread::MacroOperand(const Instruction& instruction, unsigned index, unsigned lane,
                                  unsigned channel)
{
    const Source& source = instruction.sources[index];
    const Type type = instruction.destination->type;
    if (source.file != File::General || source.indirect || source.type != type || !source.swizzle)
        Undefined("macro arithmetic needs general registers of the destination type");
    // The selector is packed into the first two swizzle components: 3 and 1 give 3 + 4 = 7. Values
    // 0 to 7 name a macro register, and 8 means the plain register value.
    const unsigned size = SizeOf(type), selector = (*source.swizzle)[0] + 4 * (*source.swizzle)[1];
    const uint64_t raw = Load(
        {File::General, source.reg, static_cast<int>(source.byte + (source.replicate ? 0 : lane * size))},
        size, instruction);
    Real value = FromBits(raw, type).real;
    if (selector < 8) {
        // The exact value counts only while the general register still holds the bits stored along
        // with it. If the register was overwritten since, or the channel never wrote this macro
        // register, the pairing is refused.
        const auto extended = macros_.find({selector, channel});
        if (extended == macros_.end() || extended->second.first != raw)
            Undefined("macro register " + std::to_string(selector) + " does not belong to r" +
                      std::to_string(source.reg));
        value = extended->second.second;
    } else if (selector > 8) {
        Undefined("macro selector " + std::to_string(selector));
    }
    if (source.absolute && SignOf(value))
        value = -value;
    return Number::Of(source.negate ? -value : value);
}

void NativeThread::MacroLane(const Instruction& instruction, unsigned lane, unsigned channel,
                             Effects& effects)
{
    const Destination& destination = *instruction.destination;
    const Type type = destination.type;
    if ((type != Type::F32 && type != Type::F64) || instruction.saturate)
        Undefined("macro arithmetic needs an f32 or f64 destination without saturate");
    unsigned selector = 0;
    Real value;
    const auto operand = [&](unsigned index) { return MacroOperand(instruction, index, lane, channel).real; };
    if (instruction.opcode == 93) {
        // The destination's mask field carries the selector here. The first approximations below
        // keep selector 0, and 8 stores no exact value.
        selector = destination.mask.value_or(0);
        if (selector > 8)
            Undefined("macro destination selector " + std::to_string(selector));
        value = MultiplyAdd(operand(1), operand(2), operand(0));
    } else {
        const Real a = operand(0);
        bool special;
        if (instruction.function == 14) {
            const Real b = operand(1);
            // Zeros, infinities and NaNs can't be refined, so the quotient a / b is delivered at
            // once. Otherwise the value is an approximation of 1 / b, and a enters in later steps.
            special = !IsFinite(a) || !IsFinite(b) || a == 0 || b == 0;
            value = Divide(special ? a : Real{1}, b);
        } else {
            // Written as a negation so that a NaN counts as special too. Special inputs return the
            // square root itself, the others its reciprocal.
            special = !(a > 0) || !IsFinite(a);
            const Real root = std::sqrt(static_cast<long double>(a));
            value = special ? root : 1 / root;
        }
        // A first approximation, good to about 22 bits, which the following steps refine.
        const Real size = SignOf(value) ? -value : value;
        // Limited to magnitudes that f32 represents at full precision; outside them rounding would
        // lose more bits or overflow.
        if (!special && type == Type::F64 && size > 1e-37 && size < 1e37)
            value = RoundTo(value, Type::F32, Rounding::Even);
        // Tells the program which channels already hold the final result and need no refinement.
        effects.flags[channel] = special;
    }
    const uint64_t raw = Encode(Number::Of(value), type, false);
    // Stored at once, unlike the other effects. That doesn't disturb later lanes, because the key
    // includes the channel and this lane has read its operands already.
    if (selector < 8)
        macros_[{selector, channel}] = {raw, value};
    effects.writes.push_back(
        {{File::General, destination.reg, static_cast<int>(destination.byte + lane * SizeOf(type))},
         type,
         raw});
}

bool NativeThread::ResultFlag(const Instruction& instruction, const Number& number, uint64_t raw) const
{
    const Type type = instruction.destination->type;
    if (instruction.function == 8) { // carry or borrow: the exact result does not fit
        if (IsFloat(type))
            Undefined("overflow condition on a float");
        return number.integer < LowestOf(type) || number.integer > HighestOf(type);
    }
    // Other conditions test the value as encoded, after rounding and saturation, not the exact
    // number.
    return Holds(instruction.function, FromBits(raw, type), Number{});
}

void NativeThread::ComputeLane(const Instruction& instruction, unsigned lane, const Layout& layout,
                               uint32_t passed, Effects& effects)
{
    const unsigned opcode = instruction.opcode, channel = instruction.firstChannel + lane;
    const Destination& destination = *instruction.destination;
    // A lane without a destination place has no effect at all, neither on flags nor on the
    // accumulator.
    const std::optional<Place> place = DestinationPlace(instruction, lane, layout);
    if (!place)
        return;
    const auto read = [&](unsigned index) { return Read(instruction, index, lane, layout); };
    const unsigned implicit = ImplicitAccumulator(instruction, lane, layout);
    uint64_t raw;
    Number number;
    if (opcode == 1 || opcode == 10) {
        const Value value = read(0);
        raw = Move(instruction, value, instruction.sources[0]);
        number = value.number;
    } else if (opcode == 2) {
        // The predicate picks the source: source 0 where the channel's bit is set, otherwise
        // source 1. A conditional modifier overrides this choice below.
        unsigned index = passed >> channel & 1 ? 0 : 1;
        Number extreme;
        // Condition 4 selects the maximum, 5 the minimum.
        if (instruction.function) {
            if (instruction.function != 4 && instruction.function != 5)
                Undefined("select with this conditional modifier");
            // Among denormals that count as zeros, hardware may choose any. This one does so whatever the
            // order.
            const auto number = [&](unsigned i) {
                const Value value = read(i);
                return WithSign(FromBits(value.raw, value.type), instruction.sources[i]);
            };
            index = PicksFirst(number(0), number(1), instruction.function == 4) ? 0 : 1;
            extreme = number(index);
        }
        // Old generations compute an extreme, others copy it with all of its bits but for the sign.
        const Value value = read(index);
        const bool computes = instruction.function && !IsNew(family_);
        const bool copies = instruction.function && IsNew(family_) && !instruction.saturate &&
                            IsFloat(value.type) && value.type == destination.type && !extreme.IsNaN();
        raw = computes ? Encode(value.number, destination.type, instruction.saturate)
              : copies ? RoundToBits(extreme.real, destination.type, Rounding::Even)
                       : Move(instruction, value, instruction.sources[index]);
    } else if (opcode == 19 || opcode == 20) {
        raw = ConvertHalf(instruction, read(0));
    } else if (opcode >= 84 && opcode <= 90) {
        number = opcode == 90 ? Plane(instruction, lane) : Dot(instruction, lane / 4);
        raw = Encode(number, destination.type, instruction.saturate);
    } else {
        Lane operands{instruction, {}, {}, family_, {}, hasInfinities};
        for (unsigned i = 0; i < instruction.sources.size(); ++i) {
            const Value value = read(i);
            operands.values.push_back(value.number);
            operands.types.push_back(value.type);
        }
        if (opcode == 16 || opcode == 17) {
            if (opcode == 17 && (operands.values[0].IsNaN() || operands.values[1].IsNaN()))
                Undefined("compare-nan on a NaN");
            const bool holds = Holds(instruction.function, operands.values[0], operands.values[1]);
            effects.flags[channel] = holds;
            // Compares write all ones or zero and set the flag themselves. They return here
            // because the common part below would compare that result with zero.
            effects.writes.push_back({*place, destination.type, holds ? ~uint64_t{0} : 0});
            return;
        }
        Result result;
        if (opcode == 72) {
            NeedReals(operands);
            // Sees the accumulator as it was before this instruction, since Compute stores
            // accumulator effects after the last lane.
            uint32_t start;
            std::memcpy(&start, accumulators_.data() + implicit, 4);
            result =
                Float(operands.values[0].real * operands.values[1].real + FromBits(start, Type::F32).real);
        } else if (opcode == 73) {
            NeedIntegers(operands);
            const auto high = accumulatorHigh_.find(implicit);
            if (high == accumulatorHigh_.end())
                Undefined("multiply-high without a multiply into the accumulator before it");
            uint32_t low;
            std::memcpy(&low, accumulators_.data() + implicit, 4);
            // Completes the product begun by Multiply, whose 64 bits are in the accumulator. For
            // 0x10000 times 0x20003 these are 0x30000; adding 0x10000 * 2 << 16 gives 0x200030000,
            // so the result is 2.
            const uint64_t product =
                (uint64_t{high->second} << 32 | low) +
                (static_cast<uint64_t>(operands.values[0].integer * (operands.values[1].integer >> 16))
                 << 16);
            const uint32_t top = static_cast<uint32_t>(product >> 32);
            result =
                Whole(operands.types[0] == Type::S32 ? Integer{static_cast<int32_t>(top)} : Integer{top});
            if (instruction.accumulatorWrite)
                result.accumulator = static_cast<Integer>(product);
        } else if (opcode == 92) {
            NeedReals(operands);
            result = {Interpolate(operands.values), {}};
        } else {
            result = Apply(operands);
        }
        for (const std::string& note : operands.notes)
            Note(instruction, note);
        number = result.number;
        raw = Encode(number, destination.type, instruction.saturate);
        if (result.accumulator)
            effects.accumulators.emplace_back(implicit, *result.accumulator);
    }
    // Opcodes 2, 18 and 56 use the function field for their own choice, so it is no condition on
    // their result.
    if (instruction.function && opcode != 2 && opcode != 18 && opcode != 56)
        effects.flags[channel] = ResultFlag(instruction, number, raw);
    // Opcodes 73, 78 and 79 have already supplied their own accumulator value.
    if (instruction.accumulatorWrite && opcode != 73 && opcode != 78 && opcode != 79)
        effects.accumulators.emplace_back(implicit, static_cast<Integer>(raw));
    const unsigned kind = destination.reg & 0xF0;
    // Writing the instruction pointer becomes a signed 32-bit jump instead of a register write. If
    // several lanes run, the last one decides.
    if (destination.file == File::Architecture && kind == kInstructionPointer && !destination.indirect) {
        effects.jump = static_cast<int32_t>(static_cast<uint32_t>(raw));
        return;
    }
    effects.writes.push_back({*place, destination.type, raw});
    // A product in the accumulator keeps its upper half.
    if (opcode == 65 && destination.file == File::Architecture && kind == kAccumulator && !number.isReal)
        effects.accumulators.emplace_back(32 * (destination.reg & 15) + place->byte, number.integer);
}

// Runs the active lanes and gathers their effects before storing them. Writing registers lane by
// lane would let a later lane read an earlier one's result where source and destination overlap.
std::optional<int64_t> NativeThread::Compute(const Instruction& instruction)
{
    const unsigned opcode = instruction.opcode;
    const Layout layout = LayoutOf(instruction);
    uint32_t active = ActiveChannels(instruction);
    const uint32_t passed = PassedChannels(instruction);
    // For a plain select the predicate chooses between the sources, so channels that fail it still
    // run.
    const bool selects = opcode == 2 && !instruction.function;
    if (selects && !instruction.predicate)
        Undefined("select without predicate or conditional modifier");
    if (opcode == 10 && IsNew(family_)) // source 1 names the channels that may write
        active &= static_cast<uint32_t>(instruction.sources[1].immediate);
    const bool macro = opcode == 93 || (opcode == 56 && instruction.function >= 14);
    Effects effects;
    for (unsigned lane = 0; lane < layout.lanes; ++lane) {
        // Flags and masks go by channel, register positions by lane; the two differ when
        // firstChannel isn't 0.
        const unsigned channel = instruction.firstChannel + lane;
        if (!(active >> channel & 1) || (!selects && !(passed >> channel & 1)))
            continue;
        if (macro)
            MacroLane(instruction, lane, channel, effects);
        else
            ComputeLane(instruction, lane, layout, passed, effects);
    }
    // Register writes come before accumulator effects, so for a product written to the accumulator
    // the entry with the upper half has the last word.
    for (const Write& write : effects.writes)
        StoreBits(write.place, SizeOf(write.type), write.raw, instruction);
    // The accumulator has room for integers of eight lanes: the others are there for floats, with fewer bits.
    constexpr unsigned kIntegerBytes = 32;
    // Slots are four bytes, so an integer at byte 36 belongs to lane 9 and is refused.
    for (const auto& [byte, value] : effects.accumulators) {
        if (byte >= kIntegerBytes && !IsFloat(instruction.destination->type))
            Undefined("an integer of lane " + std::to_string(byte / 4) + " in the accumulator");
        const uint32_t low = static_cast<uint32_t>(value);
        std::memcpy(accumulators_.data() + byte, &low, 4);
        // Multiply-high needs these bits later; the accumulator bytes hold just the low 32.
        accumulatorHigh_[byte] = static_cast<uint32_t>(value >> 32);
    }
    for (const auto& [channel, holds] : effects.flags)
        SetChannelFlag(instruction, channel, holds);
    return effects.jump;
}

} // namespace OXA::TestTools
