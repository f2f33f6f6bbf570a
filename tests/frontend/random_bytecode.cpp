/*
 * Builds random shader programs together with the results they must give. Each statement generator
 * adds instructions to the program and returns a step that does the same arithmetic on the host,
 * lane by lane, so the instructions and the step have to change together. Operands come as a pair
 * of token and read function, and those that need a computed index add the instructions for it
 * before the statement that uses them. Write ties this together: it sets start values, generates
 * the body, the outputs and the functions, and returns one step that replays them in the same
 * order. Numbers stay small and coarse, so that float results are exact.
 */
#include "frontend/bytecode_text.h"
#include "frontend/interface_methods.h"
#include "frontend/random_bytecode_parts.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace OXA::TestTools {
namespace {

using enum OperandType;

// Bounded keeps floats within this distance of 0 and in quarters. A product and a sum of such
// values reach 64 * 64 + 64 = 4160, or 66560 sixteenths, which a float's 24 bits hold without
// rounding. Whether the device fuses the two operations then makes no difference.
constexpr float kBound = 64;

// A row of the tables below: an instruction and what it gives for one channel, computed on the
// host from raw bits.
struct Operation
{
    Opcode opcode;
    // How many of the parameters of compute have an operand. The generators pass 0 for the others.
    uint32_t sources;
    uint32_t (*compute)(uint32_t a, uint32_t b, uint32_t c);
    // Lets the integer sources have a minus as modifier, which IntegerOperation passes on to
    // Integer.
    bool isSigned = false;
};

template <class Compute>
uint32_t Of(Compute compute, uint32_t a, uint32_t b, uint32_t c)
{
    return U(compute(F(a), F(b), F(c)));
}

// Rows are drawn with equal chance, so an instruction that stands here twice comes twice as often.
// FloatOperation sends the results through Bounded, and the functions here needn't limit anything.
// RoundNe relies on the host's default rounding mode, where 2.5 becomes 2.
const Operation kFloatOperations[] = {
    {Opcode::Mov, 1, [](uint32_t a, uint32_t, uint32_t) { return U(F(a)); }},
    {Opcode::Add, 2, [](uint32_t a, uint32_t b, uint32_t) { return U(F(a) + F(b)); }},
    {Opcode::Add, 2, [](uint32_t a, uint32_t b, uint32_t) { return U(F(a) + F(b)); }},
    {Opcode::Mul, 2, [](uint32_t a, uint32_t b, uint32_t) { return U(F(a) * F(b)); }},
    {Opcode::Mad, 3, [](uint32_t a, uint32_t b, uint32_t c) { return U(F(a) * F(b) + F(c)); }},
    {Opcode::Min, 2, [](uint32_t a, uint32_t b, uint32_t) { return U(std::min(F(a), F(b))); }},
    {Opcode::Max, 2, [](uint32_t a, uint32_t b, uint32_t) { return U(std::max(F(a), F(b))); }},
    {Opcode::Frc, 1, [](uint32_t a, uint32_t, uint32_t) { return U(F(a) - std::floor(F(a))); }},
    {Opcode::RoundNi, 1, [](uint32_t a, uint32_t, uint32_t) { return U(std::floor(F(a))); }},
    {Opcode::RoundPi, 1, [](uint32_t a, uint32_t, uint32_t) { return U(std::ceil(F(a))); }},
    {Opcode::RoundZ, 1, [](uint32_t a, uint32_t, uint32_t) { return U(std::trunc(F(a))); }},
    {Opcode::RoundNe, 1, [](uint32_t a, uint32_t, uint32_t) { return U(std::nearbyint(F(a))); }},
};

// The sign bit of a float, and as an integer the least one, whose negation is itself again. Both
// uses occur below: Float changes signs with it, and the integer statements mark lanes that negate
// it.
constexpr uint32_t kLeast = 1u << 31;
int32_t S(uint32_t value) { return static_cast<int32_t>(value); }
// Zero is apart because a shift by 32 is undefined. LowBits(5) is ~0u >> 27, or 31.
uint32_t LowBits(uint32_t count) { return count ? ~0u >> (32 - count) : 0; }

// Sums and products are computed on unsigned numbers, where overflow wraps instead of being
// undefined. Shifts take the low five bits of their count, so a count of 33 shifts by 1.
const Operation kIntegerOperations[] = {
    {Opcode::Mov, 1, [](uint32_t a, uint32_t, uint32_t) { return a; }},
    {Opcode::IAdd, 2, [](uint32_t a, uint32_t b, uint32_t) { return a + b; }, true},
    {Opcode::IAdd, 2, [](uint32_t a, uint32_t b, uint32_t) { return a + b; }, true},
    {Opcode::IMad, 3, [](uint32_t a, uint32_t b, uint32_t c) { return a * b + c; }, true},
    {Opcode::UMad, 3, [](uint32_t a, uint32_t b, uint32_t c) { return a * b + c; }},
    {Opcode::IMin, 2, [](uint32_t a, uint32_t b, uint32_t) { return S(a) < S(b) ? a : b; }, true},
    {Opcode::IMax, 2, [](uint32_t a, uint32_t b, uint32_t) { return S(a) < S(b) ? b : a; }, true},
    {Opcode::UMin, 2, [](uint32_t a, uint32_t b, uint32_t) { return std::min(a, b); }},
    {Opcode::UMax, 2, [](uint32_t a, uint32_t b, uint32_t) { return std::max(a, b); }},
    {Opcode::And, 2, [](uint32_t a, uint32_t b, uint32_t) { return a & b; }},
    {Opcode::Or, 2, [](uint32_t a, uint32_t b, uint32_t) { return a | b; }},
    {Opcode::Xor, 2, [](uint32_t a, uint32_t b, uint32_t) { return a ^ b; }},
    {Opcode::Not, 1, [](uint32_t a, uint32_t, uint32_t) { return ~a; }},
    {Opcode::INeg, 1, [](uint32_t a, uint32_t, uint32_t) { return 0 - a; }},
    {Opcode::IShl, 2, [](uint32_t a, uint32_t b, uint32_t) { return a << (b & 31); }},
    {Opcode::UShr, 2, [](uint32_t a, uint32_t b, uint32_t) { return a >> (b & 31); }},
    {Opcode::IShr, 2,
     [](uint32_t a, uint32_t b, uint32_t) { return static_cast<uint32_t>(S(a) >> (b & 31)); }},
    {Opcode::FirstBitSHi, 1,
     [](uint32_t a, uint32_t, uint32_t) {
         // Inverting a negative number turns the copies of its sign into zeros, so the first set
         // bit is the first one that differs from the sign. For ~6u this leaves 6 and the result
         // 29, counted from the top. 0 and ~0u have no such bit and give ~0u.
         const uint32_t differing = S(a) < 0 ? ~a : a;
         return differing ? static_cast<uint32_t>(std::countl_zero(differing)) : ~0u;
     }},
    {Opcode::Msad, 3, // the bytes that the first one has
     [](uint32_t a, uint32_t b, uint32_t c) {
         // A zero byte in the first source leaves its place out of the sum. With a = 0x0300 and b
         // = 0x0507, the lowest byte is skipped and the next one adds |3 - 5| = 2 to c.
         for (uint32_t shift = 0; shift < 32; shift += 8)
             if (const int byte = a >> shift & 0xFF)
                 c += static_cast<uint32_t>(std::abs(byte - static_cast<int>(b >> shift & 0xFF)));
         return c;
     }},
    {Opcode::CountBits, 1,
     [](uint32_t a, uint32_t, uint32_t) { return static_cast<uint32_t>(std::popcount(a)); }},
    {Opcode::FirstBitLo, 1,
     [](uint32_t a, uint32_t, uint32_t) { return a ? static_cast<uint32_t>(std::countr_zero(a)) : ~0u; }},
    {Opcode::FirstBitHi, 1,
     [](uint32_t a, uint32_t, uint32_t) { return a ? static_cast<uint32_t>(std::countl_zero(a)) : ~0u; }},
    {Opcode::BfRev, 1,
     [](uint32_t a, uint32_t, uint32_t) {
         uint32_t turned = 0;
         // Bit i moves to place 31 - i, so 1 becomes 1u << 31.
         for (uint32_t i = 0; i < 32; ++i)
             turned |= (a >> i & 1) << (31 - i);
         return turned;
     }},
    {Opcode::UBfe, 3, // width, offset, value
     [](uint32_t a, uint32_t b, uint32_t c) { return c >> (b & 31) & LowBits(a & 31); }},
    {Opcode::IBfe, 3,
     [](uint32_t a, uint32_t b, uint32_t c) {
         const uint32_t width = a & 31, offset = b & 31;
         // Without this case the last line would shift by 32.
         if (width == 0)
             return 0u;
         // The field reaches the top bit or beyond, so an arithmetic shift brings its sign along.
         // The shift to the left below would have a negative count as soon as the sum passes 32.
         if (width + offset >= 32)
             return static_cast<uint32_t>(S(c) >> offset);
         // Moves the field to the top and back, which repeats its highest bit. Width 4 and offset
         // 4 of 0xF0 go left by 24 to 0xF0000000, then right by 28 to ~0u.
         return static_cast<uint32_t>(S(c << (32 - width - offset)) >> (32 - width));
     }},
};

// Two numbers of up to 64, in quarters, give one that 16 bits hold.
const Operation kHalfOperations[] = {
    {Opcode::Mov, 1, [](uint32_t a, uint32_t, uint32_t) { return U(F(a)); }},
    {Opcode::Add, 2, [](uint32_t a, uint32_t b, uint32_t) { return U(F(a) + F(b)); }},
    {Opcode::Min, 2, [](uint32_t a, uint32_t b, uint32_t) { return U(std::min(F(a), F(b))); }},
    {Opcode::Max, 2, [](uint32_t a, uint32_t b, uint32_t) { return U(std::max(F(a), F(b))); }},
    {Opcode::Frc, 1, [](uint32_t a, uint32_t, uint32_t) { return U(F(a) - std::floor(F(a))); }},
    {Opcode::RoundNi, 1, [](uint32_t a, uint32_t, uint32_t) { return U(std::floor(F(a))); }},
};

// With two results.
struct PairOperationRow
{
    Opcode opcode;
    // The order is that of the instruction's destinations: high half, quotient, sum or difference
    // first, then low half, remainder, carry or borrow. TwoResults::Write depends on it.
    std::array<uint32_t, 2> (*compute)(uint32_t a, uint32_t b);
};
// The high half comes first: 0x100000002 gives {1, 2}.
std::array<uint32_t, 2> HighAndLow(uint64_t value)
{
    return {static_cast<uint32_t>(value >> 32), static_cast<uint32_t>(value)};
}
// The signed product is made in 64 bits and then split, so -1 times 2 gives a high half of ~0u and
// a low half of ~0u - 1.
const PairOperationRow kPairOperations[] = {
    {Opcode::IMul,
     [](uint32_t a, uint32_t b) { return HighAndLow(static_cast<uint64_t>(int64_t{S(a)} * S(b))); }},
    {Opcode::UMul, [](uint32_t a, uint32_t b) { return HighAndLow(uint64_t{a} * b); }},
    {Opcode::UDiv,
     [](uint32_t a, uint32_t b) {
         // Division by zero has a defined result here, all ones in both places, so random divisors
         // need no check.
         return b ? std::array{a / b, a % b} : std::array{~0u, ~0u};
     }},
    {Opcode::UAddC,
     [](uint32_t a, uint32_t b) {
         // A sum that wrapped is less than either addend, which tells the carry: ~0u + 1 is 0 with
         // carry 1.
         return std::array{a + b, uint32_t{a + b < a}};
     }},
    {Opcode::USubB,
     [](uint32_t a, uint32_t b) {
         // The borrow is 1 exactly where the difference wraps: 2 - 3 gives ~0u and 1.
         return std::array{a - b, uint32_t{a < b}};
     }},
};

// A comparison for one channel. The flag decides whether a generator draws Float or Integer
// sources for it, as both kinds are passed as raw bits.
struct Relation
{
    Opcode opcode;
    bool isFloat;
    bool (*holds)(uint32_t a, uint32_t b);
};
const Relation kRelations[] = {
    {Opcode::Lt, true, [](uint32_t a, uint32_t b) { return F(a) < F(b); }},
    {Opcode::Ge, true, [](uint32_t a, uint32_t b) { return F(a) >= F(b); }},
    {Opcode::Eq, true, [](uint32_t a, uint32_t b) { return F(a) == F(b); }},
    {Opcode::Ne, true, [](uint32_t a, uint32_t b) { return F(a) != F(b); }},
    {Opcode::ILt, false, [](uint32_t a, uint32_t b) { return S(a) < S(b); }},
    {Opcode::IGe, false, [](uint32_t a, uint32_t b) { return S(a) >= S(b); }},
    {Opcode::IEq, false, [](uint32_t a, uint32_t b) { return a == b; }},
    {Opcode::INe, false, [](uint32_t a, uint32_t b) { return a != b; }},
    {Opcode::ULt, false, [](uint32_t a, uint32_t b) { return a < b; }},
    {Opcode::UGe, false, [](uint32_t a, uint32_t b) { return a >= b; }},
};

} // namespace

// Rows 0 to 3 hold floats, the others integers.
Dwords RandomBytecode::ConstantOf(uint32_t row, uint32_t buffer)
{
    // Quarters or coarser, and at most 8 in size, so constants keep to the range that the exact
    // arithmetic needs.
    constexpr float kFloats[4][4] = {{1, 2, -1, 0.5f}, {3, 0.25f, 0, -2}, {5, -0.5f, 4, 1}, {0, 1.5f, -3, 8}};
    constexpr Dwords kIntegers[4] = {
        {0, 1, 2, 3}, {7, ~0u, 31, 5}, {0x10001, 255, ~6u, 4}, {12, 1u << 31, 9, 1}};
    // A further buffer has the same four rows moved by one: row 4 of buffer 0 and row 7 of buffer
    // 1 both give {0, 1, 2, 3}. ConstantNumber counts on this.
    if (row >= 4)
        return kIntegers[(row + buffer) % 4];
    Dwords bits;
    for (uint32_t c = 0; c < 4; ++c)
        bits[c] = U(kFloats[row][c]);
    return bits;
}

// Behind the program's other registers.
ManyValues RandomBytecode::ManyValuesOf(uint32_t seed)
{
    return {seed, kRandomTemps, ManyValues::CountOf(seed), false};
}

void RandomBytecode::DeclareTemporaries(BytecodeProgram& program, uint32_t seed)
{
    constexpr uint32_t kMostTemps = 4096; // which leave none to the compiler
    // ManyValues puts its registers behind kRandomTemps, so the declared count has to include
    // them. It comes from the seed and must be the same seed that Write generates with.
    const uint32_t own = kRandomTemps + ManyValuesOf(seed).RegisterCount();
    program.Add(Opcode::DclTemps, {}, {.words = {seed % 6 == 4 ? kMostTemps : own}});
    // The size of the first array varies with the seed, while the second has a fixed one. Write
    // fills both with start values.
    program.Add(Opcode::DclIndexableTemp, {}, {.words = {0, ArrayOf(seed).declared, 4}});
    program.Add(Opcode::DclIndexableTemp, {}, {.words = {1, kSecondArray, 4}});
}

// In registers, in part, and in memory. Every second program for a group of 1,024 has a long one.
RandomBytecode::ArraySize RandomBytecode::ArrayOf(uint32_t seed)
{
    constexpr ArraySize kSizes[] = {{5, 4}, {15, 4}, {50, 4}, {9, 8}, {15, 14}, {27, 26}, {41, kRandomArray}};
    constexpr ArraySize kLong = {1000, kRandomArray};
    // Seeds 3, 37 and 71 get the long array. The others go through the table in turn: seed 9 takes
    // the row at 9 % 7 = 2, with 50 elements declared.
    return seed % 34 == 3 ? kLong : kSizes[seed % std::size(kSizes)];
}

// An index is in a register, or in the last element of the array, which nothing else reads.
RandomBytecode::IndexPlace RandomBytecode::PlaceOfIndex(uint32_t channel)
{
    // Gives the same place twice, as a destination with one channel and as a source that selects
    // it. The caller must add the instruction that writes it before the one that reads it, with
    // nothing in between that uses this channel of kScratch.
    if (Below(2) == 0)
        return {Masked(Temp, kScratch, 1 << channel), Selected(Temp, kScratch, channel)};
    // Element number elements_ lies just behind those that Write fills, so writing an index there
    // changes none of their values.
    return {Element(IndexableTemp, 0, elements_, Mask(1 << channel)),
            Element(IndexableTemp, 0, elements_, Select(channel))};
}

// Without ranges, the test ends before a random number is drawn.
bool RandomBytecode::MayChoose() { return HasRanges(*program_) && Below(2) == 0; }

// 0 to 3, in any buffer of the client. Each has them a row earlier than the one before.
TokenList RandomBytecode::ConstantNumber(uint32_t number)
{
    // This row of buffer 0 is {0, 1, 2, 3}, so repeating channel n yields the number n. The
    // argument must be 0 to 3.
    constexpr uint32_t kNumbersRow = 4;
    const uint8_t swizzle = SShaderSwizzle::Replicate(number).value;
    const uint32_t buffer = HasRanges(*program_) ? Below(kConstantBuffers) : 0;
    if (buffer == 0)
        return RowOf(kNumbersRow, swizzle);
    // The row and the buffer's number add up to kRows, whatever the buffer. ConstantOf has 0 to 3
    // in the integer rows where that sum is a multiple of 4.
    return MakeOperand(ConstantBuffer, Swizzle(swizzle),
                       {kChosenBuffers.first, program_->firstRegister + buffer, kRows - buffer});
}

// The register of that number, by a sum of which the client's buffer has one part.
Index RandomBytecode::CommonIndex(uint32_t channel, uint32_t number)
{
    constexpr uint32_t kIndices = 21;
    // The part from the buffer is at most 3, which is as much as ConstantNumber can give, and at
    // most the number itself, so the rest can't wrap below 0. For number 5 a part of 2 leaves 3 as
    // the fixed offset.
    const uint32_t part = Below(std::min(number, 3u) + 1);
    callsMethods_ = true; // only they need it
    if (Below(2) == 0)
        return {ConstantNumber(part), number - part};
    // The same part, but by way of a register, so that the index isn't a direct read of the
    // constant buffer.
    program_->Add(Opcode::Mov, {Masked(Temp, kIndices, 1 << channel), ConstantNumber(part)});
    return {Selected(Temp, kIndices, channel), number - part};
}

RandomBytecode::ChosenRegister RandomBytecode::ChooseRegister(const RegisterRange& range, uint32_t selection,
                                                              const TokenList& row)
{
    constexpr uint32_t kIndices = 21, kDiffers = 8; // a register, and a mark beside the precision
    // A range of constant buffers needs a row as third index. Others pass an empty list and get
    // two.
    const auto tokenOf = [&](const Index& place) {
        return row.empty() ? MakeOperand(range.type, selection, {range.first, place})
                           : MakeOperand(range.type, selection, {range.first, place, row[0]});
    };
    if (Below(4) == 0) { // that the client's buffer names
        // Stays below the size of the range and below 4, the count of numbers that ConstantNumber
        // knows. The lanes agree on this place, so the token goes without the mark.
        const uint32_t part = Below(std::min(range.count, 4u));
        return {tokenOf({ConstantNumber(part), program_->firstRegister + range.first}),
                [part](const LaneState&) { return part; }};
    }
    // Other calls of a function may have left its counter anywhere.
    const bool isShared = loops_ % kDepth != 0 && (!isInFunction_ || setup_.hasMethods) && Below(2) == 0;
    // A loop counter may serve as index without the mark; an integer register, whose lanes may
    // disagree, gets it. The channel comes from the operand type, so that choices of types that
    // differ modulo 4 don't overwrite each other's index.
    const uint32_t from = isShared ? Counter(loops_ - 1) : AnyInteger(), channel = isShared ? 0 : Below(4),
                   into = static_cast<uint32_t>(range.type) % 4, last = range.count - 1;
    // Masking with count - 1 keeps a value within the range: with 4 registers, 6 becomes 2. It
    // reaches each of them only if the count is a power of two.
    program_->Add(Opcode::And,
                  {Masked(Temp, kIndices, 1 << into), Selected(Temp, from, channel), Immediate(last)});
    TokenList token = tokenOf({Selected(Temp, kIndices, into), program_->firstRegister + range.first});
    if (!isShared)
        token = Modified(token, 0, kDiffers);
    // Reads the source register again instead of the masked index, because the replay doesn't keep
    // kIndices. It has to run before the statement stores its result, which may go to that
    // register.
    return {token, [=](const LaneState& lane) { return lane.temps[from][channel] & last; }};
}

void RandomBytecode::DeclareInterfaces(BytecodeProgram& program, uint32_t choice)
{
    // The three lists have 2, 4 and 3 entries, and the divisors 1, 2 and 8 take the choice apart,
    // so 0 to 23 give each combination once. Choice 13 takes {1, 0}, {1, 5} and {1, 6}.
    const std::vector<uint32_t> kOfArray[] = {{0, 1}, {1, 0}}, kBehind[] = {{5}, {5, 0}, {1, 5}, {1, 5, 0}},
                                kOfMethods[] = {{6}, {1, 6}, {6, 5}};
    for (const uint32_t table : {5, 6})
        program.Add(Opcode::DclFunctionTable, {}, {.words = {table, 1, 1}});
    DeclareTables(program);
    DeclareInterface(program, 0, 4, kOfArray[choice % std::size(kOfArray)]);
    DeclareInterface(program, 4, 1, kBehind[choice / 2 % std::size(kBehind)]);
    DeclareInterface(program, 5, 1, kOfMethods[choice / 8 % std::size(kOfMethods)]);
}

LaneStep RandomBytecode::Write(BytecodeProgram& program, uint32_t statements)
{
    // The operand helpers add their instructions through this pointer, so it must be set before
    // the first of them is called.
    program_ = &program;
    // Arrays begin with what nobody knows.
    for (uint32_t i = 0; i < elements_; ++i)
        program.Add(Opcode::Mov, {Element(IndexableTemp, 0, i, Mask(15)), ImmediateBits({i, i, i, i})});
    for (uint32_t i = 0; i < kSecondArray; ++i)
        program.Add(Opcode::Mov, {Element(IndexableTemp, 1, i, Mask(15)), Immediate(~i)});
    // The halves copy the first registers ahead of BeginNumbers. The replay below does so in the
    // same order, and the two must stay alike.
    for (uint32_t i = 0; i < kHalves; ++i)
        program.Add(Opcode::Mov,
                    {Modified(Masked(Temp, kFirstHalf + i), 0, kHalfPrecision), Swizzled(Temp, i)});
    BeginNumbers();
    // Its channels tell which of the kept registers have a value. KeepValue tests them, so they
    // have to be 0 before the first statement.
    program.Add(Opcode::Mov, {Masked(Temp, kTold), Immediate(0)});
    if (setup_.sharedFunctions)
        functions_ = *setup_.sharedFunctions;
    // The body may call functions whose statements don't exist yet. Calls therefore refer to these
    // empty steps, which are filled in place further down.
    while (functions_.size() < kFunctions)
        functions_.push_back(std::make_shared<LaneStep>());
    // Hands the list back, with the entries added here, so that the next part which shares it
    // refers to the same steps. Such a part doesn't declare the interfaces itself.
    if (setup_.sharedFunctions)
        *setup_.sharedFunctions = functions_;
    else if (setup_.hasMethods)
        DeclareInterfaces(program, Below(24));
    // The replay calls Follow in either case, so the object is needed even if the program has none
    // of its text.
    const ManyValues many = setup_.hasMany ? ManyValuesOf(seed) : ManyValues(seed, 0, 0);
    // The registers named here and at End are those that the replay passes to Follow: r6.w is
    // temps[6][3], and r3.x is temps[3][0].
    if (setup_.hasMany)
        AddText(program, many.Begin("r6.w"));
    const LaneStep body = Block(0, statements);
    if (setup_.hasMany)
        AddText(program, many.End("r3.x"));
    // Most of what the program computed leaves; the rest is what its statements wrote.
    const TokenList sum = Masked(Temp, kScratch, 7);
    // Channels x to z are overwritten here, so what an Output statement left in them survives only
    // in lanes that returned before. Channel w isn't touched.
    program.Add(Opcode::Add, {OutputAt(0, 7), Swizzled(Temp, 0), Swizzled(Temp, 1)});
    if (setup_.outputs > 1) {
        program.Add(Opcode::Xor, {sum, Swizzled(Temp, 3), Swizzled(Temp, 4)});
        program.Add(Opcode::Xor, {OutputAt(1, 7), Swizzled(Temp, kScratch), Swizzled(Temp, 5)});
    }
    // For odd seeds, channel w of the second output shows the register that ComputeUnsure works
    // on, whose value may be the mark for a missing one.
    const bool leavesUnsure = setup_.hasOutputs && setup_.outputs > 1 && seed % 2 != 0;
    if (leavesUnsure)
        program.Add(Opcode::Mov, {OutputAt(1, 8), Swizzled(Temp, kUnsure)});
    if (setup_.outputs > 2)
        program.Add(Opcode::Mov, {OutputAt(2, 7), Swizzled(Temp, 2)});
    setup_.writeEnd(program);
    program.Add(Opcode::Ret);
    // From here on, the generators work for functions. The main body must be complete by now, as
    // KeepValue and ChooseRegister choose differently in a function.
    isInFunction_ = true;
    // Functions start at the last depth, which limits how far their statements nest.
    firstDepth_ = togetherDepth_ = kDepth - 1;
    // The bodies may begin with any function and then go round, so their order in the program
    // differs from that of their numbers. With three functions and 2 drawn first, it is 2, 0, 1.
    const uint32_t firstWritten = Below(kFunctions);
    for (uint32_t n = 0; n < kFunctions && setup_.hasFunctions && setup_.isLastPart; ++n) {
        const uint32_t i = (firstWritten + n) % kFunctions;
        program.Add(Opcode::Label, {MakeOperand(setup_.hasMethods ? FunctionBody : Label, 0, {i})});
        firstCallable_ = i + 1;
        // Function i counts its loops from (i + 1) * kDepth on, apart from the other functions. A
        // multiple of kDepth also means that no loop is open, which is what ChooseRegister tests.
        loops_ = firstCallable_ * kDepth;
        mayBeAlone_ = (togetherFunctions_ >> i & 1) == 0;
        *functions_[i] = Block(firstDepth_, 1 + Below(4));
        program.Add(Opcode::Ret);
    }
    // Functions may lead back to themselves, so calls don't own them: the program does.
    return [body, leavesUnsure, many, elements = elements_, functions = functions_](LanesState& state,
                                                                                    LaneMask lanes) {
        // Lanes that are off get start values as well, since Derivative reads its neighbours
        // whether or not they run.
        for (LaneState& lane : state.lanes) {
            for (uint32_t i = 0; i < elements; ++i)
                lane.array[i].fill(i);
            for (uint32_t i = 0; i < kSecondArray; ++i)
                lane.secondArray[i].fill(~i);
            for (uint32_t i = 0; i < kHalves; ++i)
                lane.temps[kFirstHalf + i] = lane.temps[i];
            BeginNumbers(lane);
            // The program leaves these registers unset. Here they get a mark, which ComputeUnsure
            // carries on into what it derives from them.
            for (uint32_t i = kFirstKept; i <= kUnsure; ++i)
                lane.temps[i].fill(kUnwritten);
            lane.temps[kTold] = {};
        }
        body(state, lanes);
        // Lanes that returned inside the body never reach the final instructions and keep the
        // outputs they had.
        ForEachLane(lanes & ~state.returned, [&](uint32_t i) {
            LaneState& lane = state.lanes[i];
            // Comes before the outputs, because it changes the x of register 3, which goes into
            // the second output.
            lane.temps[3][0] = many.Follow(lane.temps[6][3], lane.temps[3][0]);
            for (uint32_t c = 0; c < 3; ++c) {
                lane.outputs[0][c] = U(F(lane.temps[0][c]) + F(lane.temps[1][c]));
                // Computed whatever the number of outputs is. Exclusive or has no order, so one
                // expression stands for the two instructions.
                lane.outputs[1][c] = lane.temps[3][c] ^ lane.temps[4][c] ^ lane.temps[5][c];
                lane.outputs[2][c] = lane.temps[2][c];
            }
            if (leavesUnsure)
                lane.outputs[1][3] = lane.temps[kUnsure][3];
        });
    };
}

// --- Operands

TokenList RandomBytecode::OutputAt(uint32_t number, uint32_t mask) const
{
    // Programs without outputs leave their results in temporary registers from kOutputTemps on,
    // and the statements needn't know which kind they write.
    return setup_.hasOutputs ? Masked(OperandType::Output, setup_.firstOutput + number, mask)
                             : Masked(Temp, kOutputTemps + number, mask);
}

TokenList RandomBytecode::RowOf(BytecodeProgram& program, const Index& row, uint8_t swizzle)
{
    // With ranges, the operand has three indices: the range, the register and the row. Otherwise
    // the buffer's number and the row are enough.
    return HasRanges(program) ? MakeOperand(ConstantBuffer, Swizzle(swizzle), {0, program.firstRegister, row})
                              : Element(ConstantBuffer, 0, row, Swizzle(swizzle));
}

RandomBytecode::Source RandomBytecode::Float(bool isExact)
{
    // 0 is a literal, 1 a constant row and 2 to 5 a register, so two thirds of the sources depend
    // on earlier statements. An exact source is a register in any case, though it may still have a
    // swizzle and a modifier.
    const uint32_t kind = isExact ? 2 : Below(6);
    if (kind == 0) {
        constexpr float kValues[] = {0, 1, -1, 0.5f, 2, -3, 4, 0.25f};
        Dwords values;
        for (uint32_t& value : values)
            value = U(kValues[Below(8)]);
        const TokenList token = ImmediateBits(values);
        if (Below(4) != 0)
            return {token, [=](const LaneState&) { return values; }};
        // Bit 1 takes the absolute value, then bit 0 changes the sign. The literal is known, so
        // the expected value is worked out at once: -3 with modifier 3 goes to 3 and back to -3.
        const uint32_t modifier = 1 + Below(3); // compilers may leave it to the operand
        for (uint32_t& value : values)
            value = (modifier & 2 ? value & ~kLeast : value) ^ (modifier & 1 ? kLeast : 0);
        return {Modified(token, modifier), [=](const LaneState&) { return values; }};
    }
    uint8_t swizzle = SShaderSwizzle::XYZW;
    // Any byte is a valid swizzle, with two bits for each channel from the lowest on. 0x1B reads
    // w, z, y, x.
    if (Below(2) == 0)
        swizzle = static_cast<uint8_t>(Below(256));
    const uint32_t modifier = Below(3) == 0 ? Below(4) : 0, number = Below(kind == 1 ? 4 : kNumbers);
    TokenList token = kind == 1 ? RowOf(number, swizzle) : Swizzled(Temp, number, swizzle);
    if (modifier)
        token = Modified(token, modifier);
    // The register is read when the step runs, not when it is made, so the value includes what
    // earlier statements stored.
    return {token, [=](const LaneState& lane) {
                const Dwords from = kind == 1 ? ConstantOf(number) : lane.temps[number];
                Dwords values;
                for (uint32_t c = 0; c < 4; ++c) {
                    const float value = F(from[swizzle >> 2 * c & 3]);
                    const float positive = modifier & 2 ? std::abs(value) : value;
                    values[c] = U(modifier & 1 ? -positive : positive);
                }
                return values;
            }};
}

RandomBytecode::Source RandomBytecode::Integer(bool mayChoose, bool mayNegate)
{
    const uint32_t kind = Below(6);
    if (kind == 0) {
        Dwords values;
        // A third are 32 random bits, joined from two halves. The rest are small, from -4 to 35,
        // where shifts, widths and comparisons have more varied results.
        for (uint32_t& value : values)
            value = Below(3) == 0 ? Below(1 << 16) << 16 | Below(1 << 16) : Below(40) - 4;
        const TokenList token = ImmediateBits(values);
        if (!mayNegate || Below(4) != 0)
            return {token, [=](const LaneState&) { return values; }};
        for (uint32_t& value : values)
            value = 0 - value;
        return {Modified(token, 1), [=](const LaneState&) { return values; }};
    }
    uint8_t swizzle = SShaderSwizzle::XYZW;
    if (Below(2) == 0)
        swizzle = static_cast<uint8_t>(Below(256));
    // Applies to the plain row or register at the end. The forms with a chosen place return before
    // it is used.
    const bool isNegated = mayNegate && Below(4) == 0;
    if (kind == 1 && mayChoose && Below(2) == 0) { // a row that the lane chooses
        const uint32_t reg = kFirstInteger + Below(kNumbers), channel = Below(4);
        const IndexPlace row = PlaceOfIndex(3);
        // The index is cut to 0 to 3 and the operand adds 4, so the lane reads one of the integer
        // rows 4 to 7. The instruction goes into the program before the statement that takes the
        // operand.
        program_->Add(Opcode::And, {row.written, Selected(Temp, reg, channel), Immediate(3)});
        return {RowOf({row.read, 4}, swizzle), [=](const LaneState& lane) {
                    const Dwords from = ConstantOf(4 + (lane.temps[reg][channel] & 3));
                    Dwords values;
                    for (uint32_t c = 0; c < 4; ++c)
                        values[c] = from[swizzle >> 2 * c & 3];
                    return values;
                }};
    }
    const uint32_t number = kind == 1 ? 4 + Below(4) : kFirstInteger + Below(kNumbers);
    // Reads the program's own constants, whose rows the replay takes from ConstantOf with buffer
    // 1.
    if (kind == 1 && mayChoose && setup_.ownConstants && Below(2)) {
        // The index is 0 or 1, so the reads cover two rows from the first one on: near row 4, or
        // the last two that the program has.
        const uint32_t reg = AnyInteger(), channel = Below(4),
                       first = Below(2) ? 4 + Below(2) : setup_.ownConstants - 2;
        const IndexPlace row = PlaceOfIndex(3);
        program_->Add(Opcode::And, {row.written, Selected(Temp, reg, channel), Immediate(1)});
        return {MakeOperand(ImmediateConstantBuffer, Swizzle(swizzle), {Index(row.read, first)}),
                [=](const LaneState& lane) {
                    return TestTools::Swizzled(ConstantOf(first + (lane.temps[reg][channel] & 1), 1),
                                               swizzle);
                }};
    }
    if (kind == 1 && mayChoose && MayChoose()) {
        // Here the row is fixed and the buffer is chosen, possibly another one for each lane. The
        // replay needs the number of the buffer as well, since the rows differ between buffers.
        const ChosenRegister buffer = ChooseRegister(kChosenBuffers, Swizzle(swizzle), {number});
        return {buffer.token, [=](const LaneState& lane) {
                    return TestTools::Swizzled(ConstantOf(number, kChosenBuffers.first + buffer.place(lane)),
                                               swizzle);
                }};
    }
    TokenList token = kind == 1 ? RowOf(number, swizzle) : Swizzled(Temp, number, swizzle);
    if (isNegated)
        token = Modified(token, 1);
    return {token, [=](const LaneState& lane) {
                const Dwords from = kind == 1 ? ConstantOf(number) : lane.temps[number];
                Dwords values;
                for (uint32_t c = 0; c < 4; ++c) {
                    const uint32_t value = from[swizzle >> 2 * c & 3];
                    // The least integer has no positive counterpart, so the lane is marked. This
                    // happens for channels outside the statement's mask, too, because the source
                    // doesn't know the mask.
                    lane.isUncertain |= isNegated && value == kLeast;
                    values[c] = isNegated ? 0 - value : value;
                }
                return values;
            }};
}

// Adds what is needed to compute a condition and returns the operand to test. The caller gets the
// kind of test and a function that tells whether a lane passes, which must be evaluated on the
// state from before the branch.
TokenList RandomBytecode::Condition(std::function<bool(const LaneState&)>& isMet, uint32_t& test,
                                    bool isSameForAll)
{
    const uint32_t reg = kFirstInteger + Below(kNumbers), channel = Below(4);
    const bool wantsZero = Below(2) == 0;
    test = wantsZero ? 0 : kIfNotZero;
    if (!isSameForAll && Below(5) == 0)
        return JoinedCondition(isMet, wantsZero);
    if (!isSameForAll && Below(2) == 0) {
        isMet = [=](const LaneState& lane) { return (lane.temps[reg][channel] == 0) == wantsZero; };
        return Selected(Temp, reg, channel);
    }
    const uint32_t bits = 1u << Below(4);
    const TokenList masked = Masked(Temp, kScratch, 4);
    // A condition that must be the same for all lanes comes from a constant row, which no lane can
    // change.
    if (isSameForAll || Below(3) == 0) {
        const uint32_t row = 4 + Below(4);
        // Known while the program is made. Channel 3 of row 4 is 3, so a test of bit 2 for not
        // zero is met: 3 & 2 isn't 0.
        const bool isAlwaysMet = ((ConstantOf(row)[channel] & bits) == 0) == wantsZero;
        // Multiplying by 0x55 repeats the channel in all four places of the swizzle: channel 2
        // gives 0xAA.
        program_->Add(Opcode::And,
                      {masked, RowOf(row, static_cast<uint8_t>(0x55 * channel)), Immediate(bits)});
        isMet = [=](const LaneState&) { return isAlwaysMet; };
        return Selected(Temp, kScratch, 2);
    }
    program_->Add(Opcode::And, {masked, Selected(Temp, reg, channel), Immediate(bits)});
    isMet = [=](const LaneState& lane) { return ((lane.temps[reg][channel] & bits) == 0) == wantsZero; };
    return Selected(Temp, kScratch, 2);
}

// Several comparisons that decide together.
TokenList RandomBytecode::JoinedCondition(std::function<bool(const LaneState&)>& isMet, bool wantsZero)
{
    const Relation& relation = kRelations[Below(std::size(kRelations))];
    const Source a = relation.isFloat ? Float() : Integer(), b = relation.isFloat ? Float() : Integer();
    const bool asksForAny = Below(2) == 0;
    // From two to four channels of one comparison take part.
    const uint32_t count = 2 + Below(3);
    const TokenList all = Selected(Temp, kScratch, 0);
    program_->Add(relation.opcode, {Masked(Temp, kScratch), a.token, b.token});
    // Folds the channels into x one after the other. A comparison gives all ones or 0, so the
    // bitwise operations act as logical ones.
    for (uint32_t c = 1; c < count; ++c)
        program_->Add(asksForAny ? Opcode::Or : Opcode::And,
                      {Masked(Temp, kScratch, 1), all, Selected(Temp, kScratch, c)});
    isMet = [=, &relation](const LaneState& lane) {
        const Dwords left = a.read(lane), right = b.read(lane);
        uint32_t holding = 0;
        for (uint32_t c = 0; c < count; ++c)
            holding += relation.holds(left[c], right[c]);
        // A test for zero turns the answer round. If two of three comparisons hold, "any" is met
        // and "all" isn't, and with wantsZero it is the other way.
        return (asksForAny ? holding != 0 : holding == count) != wantsZero;
    };
    return all;
}

// --- Statements without others

LaneStep RandomBytecode::Store(uint32_t reg, uint32_t mask, std::function<Dwords(const LaneState&)> compute)
{
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) {
            // Computes all channels before it stores one, so a statement may read the register
            // that it writes.
            const Dwords values = compute(state.lanes[i]);
            for (uint32_t c = 0; c < 4; ++c)
                if (mask >> c & 1)
                    state.lanes[i].temps[reg][c] = values[c];
        });
    };
}

// Floats that stay small, with few binary places.
LaneStep RandomBytecode::Bounded(uint32_t reg, uint32_t mask, std::function<Dwords(const LaneState&)> compute)
{
    // Expects that the statement has put its raw result into kScratch, with the same mask. The
    // instructions limit that value and move it to its register, and the step limits the host's
    // value likewise.
    const TokenList scratch = Masked(Temp, kScratch, mask), value = Swizzled(Temp, kScratch);
    const auto all = [](float number) { return Immediate(std::array{number, number, number, number}); };
    // Times 4, rounded down and times 0.25 leaves quarters: 2.3 becomes 9.2, 9 and 2.25, while
    // -0.1 becomes -0.25.
    program_->Add(Opcode::Mul, {scratch, value, all(4)}).Add(Opcode::RoundNi, {scratch, value});
    program_->Add(Opcode::Mul, {scratch, value, all(0.25f)}).Add(Opcode::Min, {scratch, value, all(kBound)});
    program_->Add(Opcode::Max, {Masked(Temp, reg, mask), value, all(-kBound)});
    return Store(reg, mask, [=](const LaneState& lane) {
        Dwords values = compute(lane);
        for (uint32_t& bits : values)
            bits = U(std::clamp(std::floor(F(bits) * 4) * 0.25f, -kBound, kBound));
        return values;
    });
}

// The same of a positive one of 16 bits, which becomes a whole number.
LaneStep RandomBytecode::BoundedHalf(uint32_t half, uint32_t mask,
                                     std::function<Dwords(const LaneState&)> compute)
{
    const TokenList into = Modified(Masked(Temp, half, mask), 0, kHalfPrecision),
                    value = Modified(Swizzled(Temp, half), 0, kHalfPrecision);
    // There is no lower bound, so the caller must make sure that the value isn't negative. 70.5
    // becomes 64, and 3.75 becomes 3.
    program_->Add(Opcode::Min, {into, value, Immediate(std::array{kBound, kBound, kBound, kBound})});
    program_->Add(Opcode::RoundNi, {into, value});
    return Store(half, mask, [=](const LaneState& lane) {
        Dwords values = compute(lane);
        for (uint32_t& bits : values)
            bits = U(std::floor(std::min(F(bits), kBound)));
        return values;
    });
}

LaneStep RandomBytecode::FloatOperation()
{
    const Operation& operation = kFloatOperations[Below(std::size(kFloatOperations))];
    const uint32_t mask = Below(2) ? 15 : 1 + Below(15), reg = Below(kNumbers);
    const bool isCut = Below(6) == 0;
    std::vector<TokenList> operands = {Masked(Temp, kScratch, mask)};
    std::vector<Source> sources;
    for (uint32_t i = 0; i < operation.sources; ++i) {
        sources.push_back(Float());
        operands.push_back(sources.back().token);
    }
    const uint32_t precise = Below(8) == 0 ? 1 + Below(15) : 0; // channels
    // Bit 13 limits the result to 0 to 1, which the step repeats before Bounded does its part. The
    // channels from bit 19 on ask for precise arithmetic, for which the step does nothing special.
    program_->Add(operation.opcode, operands, {.controls = (isCut ? 1u << 13 : 0) | precise << 19});
    // The table is a constant of the file, so the step may keep a reference to its row after this
    // method has returned.
    return Bounded(reg, mask, [=, &operation](const LaneState& lane) {
        std::array<Dwords, 3> from{};
        for (size_t i = 0; i < sources.size(); ++i)
            from[i] = sources[i].read(lane);
        Dwords values;
        for (uint32_t c = 0; c < 4; ++c) {
            values[c] = operation.compute(from[0][c], from[1][c], from[2][c]);
            if (isCut)
                values[c] = U(std::clamp(F(values[c]), 0.0f, 1.0f));
        }
        return values;
    });
}

LaneStep RandomBytecode::IntegerOperation()
{
    const Operation& operation = kIntegerOperations[Below(std::size(kIntegerOperations))];
    const uint32_t mask = Below(2) ? 15 : 1 + Below(15), reg = kFirstInteger + Below(kNumbers);
    std::vector<TokenList> operands = {Masked(Temp, reg, mask)};
    std::vector<Source> sources;
    for (uint32_t i = 0; i < operation.sources; ++i) {
        // Only the first source may have an index that the lane computes. A second one could write
        // its index to the same place before the instruction has read the first.
        sources.push_back(Integer(i == 0, operation.isSigned));
        operands.push_back(sources.back().token);
    }
    program_->Add(operation.opcode, operands);
    return Store(reg, mask, [=, &operation](const LaneState& lane) {
        std::array<Dwords, 3> from{};
        for (size_t i = 0; i < sources.size(); ++i)
            from[i] = sources[i].read(lane);
        Dwords values;
        for (uint32_t c = 0; c < 4; ++c) {
            // INeg has the same case as the minus of an operand: the least integer stays what it
            // is, and the lane is marked.
            lane.isUncertain |= operation.opcode == Opcode::INeg && from[0][c] == kLeast;
            values[c] = operation.compute(from[0][c], from[1][c], from[2][c]);
        }
        return values;
    });
}

// Takes what an earlier round or call has left, if there was one, and leaves something for the next.
LaneStep RandomBytecode::KeepValue()
{
    // The main program keeps its value under number 0 and function i under i + 1. For every fourth
    // seed the number is random, so that values may pass between functions and their callers.
    const uint32_t own = isInFunction_ ? firstCallable_ : 0,
                   number = seed % 4 != 0 ? own : Below(kFunctions + 1), kept = kFirstKept + number,
                   into = AnyInteger(), mask = 1 + Below(15), channel = Below(4), kind = Below(6);
    // Kind 0 only leaves a value, 4 and 5 only take one, and 1 to 3 do both. Kind 1 takes it by a
    // conditional move, the others in a branch.
    const bool takes = kind != 0, chooses = kind == 1, leaves = kind < 4;
    const TokenList isKept = Selected(Temp, kTold, number), value = Selected(Temp, kept, channel),
                    taken = Masked(Temp, into, mask);
    if (chooses) {
        program_->Add(Opcode::MovC, {taken, isKept, value, Swizzled(Temp, into)});
    } else if (takes) {
        program_->Add(Opcode::If, {isKept}, {.controls = kIfNotZero});
        program_->Add(Opcode::Xor, {taken, Swizzled(Temp, into), value}).Add(Opcode::EndIf);
    }
    // Drawn after the instructions that take the old value, since it may read the register they
    // have changed. The step evaluates it at the same point.
    const Source next = Integer();
    if (leaves) {
        program_->Add(Opcode::Mov, {Masked(Temp, kept), next.token});
        program_->Add(Opcode::Mov, {Masked(Temp, kTold, 1 << number), Immediate(1)});
    }
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) {
            LaneState& lane = state.lanes[i];
            uint32_t& isThere = lane.temps[kTold][number];
            // Nothing happens until a value has been left. With 5 kept and 3 in the register, the
            // move gives 5 and the branch 5 ^ 3 = 6.
            for (uint32_t c = 0; c < 4 && takes && isThere; ++c)
                if (mask >> c & 1)
                    lane.temps[into][c] = lane.temps[kept][channel] ^ (chooses ? 0 : lane.temps[into][c]);
            if (!leaves)
                return;
            lane.temps[kept] = next.read(lane);
            isThere = 1;
        });
    };
}

// What follows from a missing value is missing, too.
LaneStep RandomBytecode::ComputeUnsure()
{
    // Kind 0 starts from a kept register that may have no value yet, kind 1 goes on from kUnsure
    // itself, and kind 2 replaces its channels with something known.
    const uint32_t mask = 1 + Below(15), kind = Below(3),
                   from = kind == 0 ? kFirstKept + (isInFunction_ ? firstCallable_ : 0) : kUnsure,
                   channel = Below(4);
    const Source other = Integer();
    const TokenList into = Masked(Temp, kUnsure, mask);
    if (kind == 2)
        program_->Add(Opcode::Mov, {into, other.token});
    else
        program_->Add(Opcode::IAdd, {into, Selected(Temp, from, channel), other.token});
    return Store(kUnsure, mask, [=](const LaneState& lane) {
        Dwords values = other.read(lane);
        const uint32_t added = lane.temps[from][channel];
        // The mark isn't a number to add to: a sum with a missing value becomes the mark again.
        for (uint32_t& value : values)
            value = kind == 2 ? value : added == kUnwritten ? kUnwritten : value + added;
        return values;
    });
}

LaneStep RandomBytecode::HalfOperation()
{
    const uint32_t mask = 1 + Below(15), half = kFirstHalf + Below(kHalves), reg = Below(kNumbers);
    const TokenList into = Modified(Masked(Temp, half, mask), 0, kHalfPrecision);
    const uint32_t kind = Below(4);
    if (kind == 0) { // there, or back
        program_->Add(Opcode::Mov, {into, Swizzled(Temp, reg)});
        // Values that Bounded left are at most 256 quarters, which the 11 significant bits of a
        // half hold, so the copy needs no rounding here.
        return Store(half, mask, [=](const LaneState& lane) { return lane.temps[reg]; });
    }
    if (kind == 1) {
        program_->Add(Opcode::Mov,
                      {Masked(Temp, reg, mask), Modified(Swizzled(Temp, half), 0, kHalfPrecision)});
        return Store(reg, mask, [=](const LaneState& lane) { return lane.temps[half]; });
    }
    const Operation& operation = kHalfOperations[Below(std::size(kHalfOperations))];
    std::array<uint8_t, 2> swizzles;
    // Two places are enough because no row of kHalfOperations has a third source. One that did
    // would write past the end of these arrays.
    std::array<uint32_t, 2> from, modifiers;
    std::vector<TokenList> operands = {into};
    for (uint32_t i = 0; i < operation.sources; ++i) {
        swizzles[i] = static_cast<uint8_t>(Below(2) ? Below(256) : uint32_t{SShaderSwizzle::XYZW});
        const bool isConstant = Below(3) == 0;
        from[i] = isConstant ? Below(4) : kFirstHalf + Below(kHalves);
        modifiers[i] = Below(3) == 0 ? Below(4) : 0;
        operands.push_back(
            Modified(isConstant ? RowOf(from[i], swizzles[i]) : Swizzled(Temp, from[i], swizzles[i]),
                     modifiers[i], kHalfPrecision));
    }
    program_->Add(operation.opcode, operands);
    const auto all = [](float number) { return Immediate(std::array{number, number, number, number}); };
    const TokenList result = Modified(Swizzled(Temp, half), 0, kHalfPrecision);
    // Sums of quarters are quarters again, and so are the other results, so the range is all that
    // has to be restored. Two values of 64 add up to 128 and return to 64.
    program_->Add(Opcode::Min, {into, result, all(kBound)}).Add(Opcode::Max, {into, result, all(-kBound)});
    return Store(half, mask, [=, &operation](const LaneState& lane) {
        std::array<Dwords, 2> values{};
        for (uint32_t i = 0; i < operation.sources; ++i)
            for (uint32_t c = 0; c < 4; ++c) {
                // The number alone tells the kinds apart: constant rows are 0 to 3, and halves
                // begin at kFirstHalf.
                const Dwords read = from[i] < kFirstHalf ? ConstantOf(from[i]) : lane.temps[from[i]];
                const float value = F(read[swizzles[i] >> 2 * c & 3]);
                const float positive = modifiers[i] & 2 ? std::abs(value) : value;
                values[i][c] = U(modifiers[i] & 1 ? -positive : positive);
            }
        Dwords results;
        for (uint32_t c = 0; c < 4; ++c)
            results[c] = U(std::clamp(F(operation.compute(values[0][c], values[1][c], 0)), -kBound, kBound));
        return results;
    });
}

TokenList RandomBytecode::TwoResults::Operand(uint32_t result) const
{
    // A result with no channels left becomes a null operand, so the instruction drops it.
    return masks[result] != 0 ? Masked(Temp, registers[result], masks[result]) : MakeOperand(Null, 0);
}

void RandomBytecode::TwoResults::Write(LaneState& lane, uint32_t channel,
                                       const std::array<uint32_t, 2>& values) const
{
    for (const uint32_t i : {0, 1})
        if (masks[i] >> channel & 1)
            lane.temps[registers[i]][channel] = values[i];
}

RandomBytecode::TwoResults RandomBytecode::ChooseResults()
{
    TwoResults results = {{AnyInteger(), AnyInteger()}, {1 + Below(15), 1 + Below(15)}};
    // Two results can't share a channel of one register. The first one keeps it: masks 0110 and
    // 0011 become 0110 and 0001.
    if (results.registers[0] == results.registers[1])
        results.masks[1] &= ~results.masks[0];
    // One time in three, one of the results is dropped. If the other has lost its channels above,
    // the instruction has no result at all.
    if (const uint32_t unwanted = Below(6); unwanted < 2)
        results.masks[unwanted] = 0;
    return results;
}

LaneStep RandomBytecode::PairOperation()
{
    const PairOperationRow& operation = kPairOperations[Below(std::size(kPairOperations))];
    const TwoResults results = ChooseResults();
    const Source a = Integer(true), b = Integer();
    program_->Add(operation.opcode, {results.Operand(0), results.Operand(1), a.token, b.token});
    return [=, &operation](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) {
            LaneState& lane = state.lanes[i];
            // Both sources are read in full first, because the results may go to registers that
            // they use.
            const Dwords left = a.read(lane), right = b.read(lane);
            for (uint32_t c = 0; c < 4; ++c)
                results.Write(lane, c, operation.compute(left[c], right[c]));
        });
    };
}

LaneStep RandomBytecode::DotProduct()
{
    const uint32_t components = 2 + Below(3), mask = 1 + Below(15), reg = Below(kNumbers);
    constexpr Opcode kOpcodes[] = {Opcode::Dp2, Opcode::Dp3, Opcode::Dp4};
    const Source a = Float(), b = Float();
    program_->Add(kOpcodes[components - 2], {Masked(Temp, kScratch, mask), a.token, b.token});
    return Bounded(reg, mask, [=](const LaneState& lane) {
        const Dwords left = a.read(lane), right = b.read(lane);
        // Four products of at most 4096 make 16384, or 2^18 sixteenths. That is exact in a float,
        // so the order in which the device adds them doesn't matter.
        float sum = 0;
        for (uint32_t c = 0; c < components; ++c)
            sum += F(left[c]) * F(right[c]);
        Dwords values;
        values.fill(U(sum));
        return values;
    });
}

LaneStep RandomBytecode::Comparison()
{
    const Relation& relation = kRelations[Below(std::size(kRelations))];
    const uint32_t mask = 1 + Below(15), reg = kFirstInteger + Below(kNumbers);
    const Source a = relation.isFloat ? Float() : Integer(), b = relation.isFloat ? Float() : Integer();
    program_->Add(relation.opcode, {Masked(Temp, reg, mask), a.token, b.token});
    return Store(reg, mask, [=, &relation](const LaneState& lane) {
        const Dwords left = a.read(lane), right = b.read(lane);
        Dwords values;
        // True is all ones, not 1, so the result also works as a mask for the bitwise statements.
        for (uint32_t c = 0; c < 4; ++c)
            values[c] = relation.holds(left[c], right[c]) ? ~0u : 0;
        return values;
    });
}

LaneStep RandomBytecode::Choice()
{
    const bool isFloat = Below(2) == 0;
    const uint32_t mask = 1 + Below(15), condition = kFirstInteger + Below(kNumbers),
                   reg = isFloat ? Below(kNumbers) : kFirstInteger + Below(kNumbers);
    const Source a = isFloat ? Float() : Integer(), b = isFloat ? Float() : Integer();
    program_->Add(Opcode::MovC, {Masked(Temp, reg, mask), Swizzled(Temp, condition), a.token, b.token});
    return Store(reg, mask, [=](const LaneState& lane) {
        const Dwords left = a.read(lane), right = b.read(lane);
        Dwords values;
        for (uint32_t c = 0; c < 4; ++c)
            values[c] = lane.temps[condition][c] ? left[c] : right[c];
        return values;
    });
}

LaneStep RandomBytecode::Conversion()
{
    const uint32_t mask = 1 + Below(15), reg = Below(kNumbers), integer = kFirstInteger + Below(kNumbers);
    if (Below(2) == 0) {
        const Source from = Float();
        program_->Add(Opcode::FToI, {Masked(Temp, integer, mask), from.token});
        return Store(integer, mask, [=](const LaneState& lane) {
            Dwords values = from.read(lane);
            for (uint32_t& value : values)
                value = static_cast<uint32_t>(static_cast<int32_t>(F(value)));
            return values;
        });
    }
    // Six bits keep the number between 0 and 63, within kBound, so the result goes to its register
    // without Bounded. 65 becomes 1.
    program_->Add(Opcode::And, {Masked(Temp, kScratch, mask), Swizzled(Temp, integer), Immediate(63)});
    program_->Add(Opcode::IToF, {Masked(Temp, reg, mask), Swizzled(Temp, kScratch)});
    return Store(reg, mask, [=](const LaneState& lane) {
        Dwords values = lane.temps[integer];
        for (uint32_t& value : values)
            value = U(static_cast<float>(value & 63));
        return values;
    });
}

LaneStep RandomBytecode::Derivative()
{
    constexpr Opcode kOpcodes[][2] = {{Opcode::DerivRtxFine, Opcode::DerivRtyFine},
                                      {Opcode::DerivRtxCoarse, Opcode::DerivRtyCoarse},
                                      {Opcode::DerivRtx, Opcode::DerivRty}};
    const bool isVertical = Below(2) == 0;
    const uint32_t mask = 1 + Below(15), reg = Below(kNumbers), form = Below(2) ? 0 : Below(3);
    // Asks for a register, since literals and constant rows are the same in the four pixels and
    // would give no difference.
    const Source from = Float(true);
    program_->Add(kOpcodes[form][isVertical], {Masked(Temp, kScratch, mask), from.token});
    // All but the first form have one value for the four pixels.
    const uint32_t step = isVertical ? 2 : 1, sides = form == 0 ? step : 3;
    // Adds the limiting instructions now. Its step reads kScratch, which the step below has to
    // fill first.
    const LaneStep bounded = Bounded(reg, mask, [](const LaneState& lane) { return lane.temps[kScratch]; });
    return [=](LanesState& state, LaneMask lanes) {
        // All lanes are read before one is changed, as a pixel needs the values of its neighbours,
        // even of those that are off.
        std::array<Dwords, 32> values;
        for (uint32_t i = 0; i < 32; ++i)
            values[i] = from.read(state.lanes[i]);
        // Lane 7 gets values[7] - values[5] for the fine vertical form, and values[6] - values[4]
        // for the others. kScratch is set in lanes that are off, too; the mask applies only to the
        // bounded result.
        for (uint32_t i = 0; i < 32; ++i)
            for (uint32_t c = 0; c < 4; ++c)
                state.lanes[i].temps[kScratch][c] =
                    U(F(values[(i & ~sides) | step][c]) - F(values[i & ~sides][c]));
        bounded(state, lanes);
    };
}

LaneStep RandomBytecode::Output()
{
    const uint32_t output = Below(setup_.outputs), mask = 1 + Below(15);
    // The index is 0 or 1 and the offset as well, so this reaches the outputs 0 to 2. Clients that
    // allow it need three of them.
    if (setup_.indexesOutputs && Below(2) == 0) {
        const uint32_t from = AnyInteger(), reg = AnyInteger(), channel = Below(4), offset = Below(2);
        const IndexPlace place = PlaceOfIndex(0);
        program_->Add(Opcode::And, {place.written, Selected(Temp, reg, channel), Immediate(1)});
        program_->Add(Opcode::Mov, {MakeOperand(OperandType::Output, Mask(mask),
                                                {Index(place.read, setup_.firstOutput + offset)}),
                                    Swizzled(Temp, from)});
        return [=](LanesState& state, LaneMask lanes) {
            ForEachLane(lanes, [&](uint32_t i) {
                LaneState& lane = state.lanes[i];
                for (uint32_t c = 0; c < 4; ++c)
                    if (mask >> c & 1)
                        lane.outputs[(lane.temps[reg][channel] & 1) + offset][c] = lane.temps[from][c];
            });
        };
    }
    // Output 1 is left out because it holds integers, which a move between halves would treat as
    // floats.
    if (output != 1 && Below(6) == 0) {
        const uint32_t half = kFirstHalf + Below(kHalves), swizzle = Below(256);
        program_->Add(Opcode::Mov, {Modified(OutputAt(output, mask), 0, kHalfPrecision),
                                    Modified(Swizzled(Temp, half, swizzle), 0, kHalfPrecision)});
        return StoreOutput(output, mask, [=](const LaneState& lane) {
            return TestTools::Swizzled(lane.temps[half], static_cast<uint8_t>(swizzle));
        });
    }
    // Follows the kinds that Write gives the outputs at its end: integers in the second, floats in
    // the others.
    const Source from = output == 1 ? Integer() : Float();
    program_->Add(Opcode::Mov, {OutputAt(output, mask), from.token});
    return StoreOutput(output, mask, from.read);
}

LaneStep RandomBytecode::StoreOutput(uint32_t output, uint32_t mask,
                                     std::function<Dwords(const LaneState&)> compute)
{
    // Works as Store does, but for the outputs. In lanes that reach the end, Write replaces x to
    // z, so there the effect shows in channel w; lanes that return early keep all of it.
    return [=](LanesState& state, LaneMask lanes) {
        ForEachLane(lanes, [&](uint32_t i) {
            const Dwords values = compute(state.lanes[i]);
            for (uint32_t c = 0; c < 4; ++c)
                if (mask >> c & 1)
                    state.lanes[i].outputs[output][c] = values[c];
        });
    };
}

} // namespace OXA::TestTools
