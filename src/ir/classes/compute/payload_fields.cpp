// Fields of what a request returned, to every channel.
#include "ir/classes/compute/emitters.h"

#include "support/opcode_table.h"

namespace OXA {
namespace {

using enum IROpcode;

struct Field
{
    // Counted from the first register of the source.
    uint8_t reg;
    uint8_t element; // counted in the field's type; halves of 64 bits
    NativeType type;
};

// Elements side by side, from one of a source's registers on.
NativeOperand At(const EmitContext& code, uint32_t source, const Field& field)
{
    return GeneralRegister(code.Source(source).reg + field.reg, field.element).As(field.type);
}

// The result is the field, cut to the mask after a shift.
struct FieldRow
{
    // EmitPayloadField finds the row by this; EmitFieldNibble builds a row of its own and passes
    // the opcode along only to fill it.
    IROpcode opcode;
    Field field;
    uint8_t shift = 0;
    uint8_t mask = 0; // 0: all that is left
};

// clang-format off
constexpr FieldRow kFields[] = {
    {ComputeFieldRegister1Dword0, {1, 0, NativeType::U32}},
    {ComputeFieldRegister5Word0,  {5, 0, NativeType::U16}},
    {ComputeFieldBits4To5,        {0, 0, NativeType::U8}, 4, 3},
    {ComputeFieldWord6,           {0, 6, NativeType::U16}},
    {ComputeFieldQword2,          {0, 4, NativeType::U64}},
    {ComputeFieldRegister6Dword1, {6, 1, NativeType::U32}},
    {ComputeFieldRegister6Qword1, {6, 2, NativeType::U64}},
    {ComputeFieldWord4,           {0, 4, NativeType::U16}},
    {ComputeFieldBits0To1,        {0, 0, NativeType::U8}, 0, 3},
    {ComputeFieldByte25,          {0, 25, NativeType::U8}},
    {ComputeFieldByte26,          {0, 26, NativeType::U8}},
    {ComputeFieldBit15,           {0, 0, NativeType::U16}, 15},
};
// clang-format on
static_assert(IsSortedByOpcode(kFields));

// Reads one element and gives it to all channels as a dword or qword. Shift and mask apply only to
// the narrower types; a row of 64 bits is moved as it is.
void PutField(EmitContext& code, const FieldRow& row, uint32_t source)
{
    const NativeOperand field = At(code, source, row.field).Element(0);
    if (row.field.type == NativeType::U64) {
        code.ForEachWidePart([&] { code.Op(NativeOpcode::Move, NativeType::U64).Dst(0).Src(field); });
        return;
    }
    NativeOperand value = field;
    // The shift writes the result and the mask then works on that in place. For bits 4 to 5 of
    // 0xB5, the shift leaves 0xB and the mask 3 leaves 3.
    if (row.shift) {
        code.Op(NativeOpcode::ShiftRight, NativeType::U32).Dst(0).Src(value).Src(Immediate(row.shift));
        value = code.Destination(0);
    }
    // A shift without a mask is complete already: bit 15 of a word, moved down by 15, is all that
    // remains.
    if (row.mask)
        code.Op(NativeOpcode::And, NativeType::U32).Dst(0).Src(value).Src(Immediate(row.mask));
    else if (!row.shift)
        code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(value);
}

// Two immediates choose among fields of three results: one value, or two or four that take turns.
void SelectField(EmitContext& code, Field single, Field pair, Field quad, uint32_t pairsInNext)
{
    const SIRSource &selector = code.ir.Source(3), &choice = code.ir.Source(4);
    if (!code.Require(selector.isImmediate && choice.isImmediate))
        return;
    // Any choice but 0 means the second result.
    const uint32_t first = choice.Immediate() == 0 ? 0 : 1;
    NativeOperand value;
    switch (selector.Immediate()) {
    case 0:
        value = At(code, first, single).Element(0);
        break;
    case 1:
    case 2:
        // Selector 2 takes the pair after that of selector 1: if the pair starts at element 0, it
        // reads elements 2 and 3.
        pair.element = static_cast<uint8_t>(pair.element + 2 * (selector.Immediate() - 1));
        value = At(code, first + pairsInNext, pair).Rows(0, 2, 1);
        break;
    // Every selector above 2 ends up here, not just 3.
    default:
        value = At(code, first + pairsInNext, quad).Rows(0, 4, 1);
        break;
    }
    code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(value);
}

} // namespace

// The row is used without a check, so kEmitters may name this emitter only for opcodes that
// kFields lists.
void EmitPayloadField(EmitContext& code) { PutField(code, *FindRow<kFields>(code.ir.opcode), 0); }

void EmitFieldNibble(EmitContext& code)
{
    constexpr uint32_t kLow = 1, kHigh = 2;
    const SIRSource& selector = code.ir.Source(0);
    if (!code.Require(selector.isImmediate &&
                      (selector.Immediate() == kLow || selector.Immediate() == kHigh)))
        return;
    const bool isHigh = selector.Immediate() == kHigh;
    // Source 0 is the selector, so the block is source 1. From a byte of 0x5A the low half gives
    // 0xA without a shift, the high half 5.
    PutField(code, {code.ir.opcode, {0, 4, NativeType::U8}, uint8_t(isHigh ? 4 : 0), 15}, 1);
}

void EmitSelectFieldDword(EmitContext& code)
{
    constexpr NativeType kType = NativeType::U32;
    // Single values lie in the chosen result, pairs and quads in the one after it. Choice 1 thus
    // reads source 2, which is why there are three results.
    SelectField(code, {1, 5, kType}, {0, 0, kType}, {0, 4, kType}, 1);
}

void EmitSelectFieldWord(EmitContext& code)
{
    constexpr NativeType kType = NativeType::U16;
    // All three fields lie in register 1 of the chosen result itself, so the third source is not
    // read.
    SelectField(code, {1, 8, kType}, {1, 0, kType}, {1, 4, kType}, 0);
}

// The values of all channels, eight or sixteen of them.
void EmitFieldQwords(EmitContext& code)
{
    code.ForEachWidePart([&](uint32_t part) {
        // Eight qwords fill two registers, so part 0 reads from register 1 on and part 1 from
        // register 3 on.
        code.Op(NativeOpcode::Move, NativeType::U64)
            .Dst(0)
            .Src(GeneralRegister(code.Source(0).reg + 1 + 2 * part).As(NativeType::U64));
    });
}

void EmitFieldWords(EmitContext& code)
{
    // Sixteen words fit in register 5, so one move widens them to dwords for either width.
    code.Op(NativeOpcode::Move, NativeType::U32)
        .Dst(0)
        .Src(GeneralRegister(code.Source(0).reg + 5).As(NativeType::U16));
}

} // namespace OXA
