// Headers whose fields depend on a mode or on each other.
#include "ir/classes/compute/header_writer.h"

#include <algorithm>

namespace OXA {
namespace {

using enum NativeType;
using Step = HeaderStep;
using Action = HeaderStep::Action;

// clang-format off
constexpr uint32_t kWideTable[] = {
    0x0101F00F, 0x0F0F1010, 0xF0F0F00F, 0x01010101, 0x10101010, 0x0F0F0F0F, 0xF0F0F00F,
    0x0101F0F0, 0x01010101, 0x10101010, 0x0F0F1010, 0x0F0F0F0F, 0xF0F0F00F, 0xF0F0F0F0,
};
constexpr uint32_t kSmallTable[] = {
    0x01010101, 0x10010101, 0x0F0F0F0F, 0x100F0F0F, 0x01010101, 0x10010101,
    0x0F0F0F0F, 0x100F0F0F, 0x01010101, 0x10010101, 0x0F0F0F0F, 0x000F0F0F,
};
constexpr uint32_t kOneEntry[] = {0x000F1001};
constexpr uint32_t kMixedTable[] = {
    0x120FF10F, 0x1E22E20D, 0x20E2FF10, 0x2EDD06FC, 0x11D33FF1, 0xEB1FF33D,
    0x4EF1F1F1, 0xF1F21211, 0x0DFFFFE0, 0x11201F1F, 0x1105F1CF,
};

struct BlockMode
{
    uint32_t mode = 0;
    bool hasTwoPairs = false;
    uint16_t distances[2] = {}; // from the coordinates to the block's corner
    uint16_t word11 = 0;
    uint16_t word20 = 0;
    uint8_t word21 = 0; // of each pair
    uint8_t byte32 = 0;
    std::span<const uint32_t> table;
};
constexpr BlockMode kBlockModes[] = {
    {0,  false, {0xFFF0, 0xFFF4}, 0x2830, 0x3030, 0x34, 0, kWideTable},
    {0,  true,  {0xFFF8, 0xFFF8}, 0x2020, 0x1010, 0x22, 0, kWideTable},
    {1,  false, {0xFFFA, 0xFFFA}, 0x1C1C, 0x0909, 0x11, 0, kWideTable},
    {1,  true,  {0xFFFA, 0xFFFA}, 0x1C1C, 0x0909, 0x11, 0, kWideTable},
    {2,  false, {0xFFFC, 0xFFFC}, 0x1818, 0x0404, 0,    0, kOneEntry},
    {2,  true,  {0xFFFC, 0xFFFC}, 0x1818, 0x0404, 0,    0, kOneEntry},
    {3,  false, {0xFFFE, 0xFFFE}, 0x1414, 0x0101, 0,    0, kSmallTable},
    {3,  true,  {0xFFFE, 0xFFFE}, 0x1414, 0x0101, 0,    0, kSmallTable},
    {4,  false, {0xFFF0, 0xFFF4}, 0x2830, 0x3910, 0x34, 2, kMixedTable},
    {4,  true,  {0xFFF8, 0xFFF8}, 0x2020, 0x3907, 0x22, 2, kMixedTable},
    {5,  false, {0xFFF0, 0xFFF4}, 0x2830, 0x3920, 0x34, 2, kMixedTable},
    {5,  true,  {0xFFF8, 0xFFF8}, 0x2020, 0x390A, 0x22, 2, kMixedTable},
    {9,  false, {0xFFF0, 0xFFF4}, 0x2830, 0x3030, 0,    0, kSmallTable},
    {9,  true,  {0xFFF8, 0xFFF8}, 0x2020, 0x1010, 0,    0, kSmallTable},
    {10, false, {0xFFFE, 0xFFFE}, 0x1414, 0x0101, 0,    0, kSmallTable},
    {10, true,  {0xFFFE, 0xFFFE}, 0x1414, 0x0101, 0,    0, kSmallTable},
};

constexpr uint32_t kRequest[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0x10};
constexpr uint32_t kRequestFamA[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0x0F000010, 0, 0xAF0000, 0, 0, 0, 0xC00000};

struct ChosenBits
{
    uint8_t source;
    uint8_t value;
    uint8_t dword;
    uint32_t bits;
};
constexpr ChosenBits kRequestBits[] = {
    {0, 2, 3,  0x3F000000},
    {0, 1, 3,  0x77000000},
    {0, 0, 3,  0x7E000000},
    {1, 1, 3,  0x1000},
    {1, 2, 3,  0x3000},
    {2, 1, 3,  0x200000},
    {3, 0, 0,  0xFFFEFFFE},
    {3, 0, 1,  0xFFFEFFFE},
    {3, 0, 5,  0x14140000},
    {3, 0, 10, 0x101},
    {3, 1, 0,  0xFFFCFFFC},
    {3, 1, 1,  0xFFFCFFFC},
    {3, 1, 5,  0x18180000},
    {3, 1, 10, 0x404},
    {3, 5, 0,  0xFFF4FFF0},
    {3, 5, 1,  0xFFF4FFF0},
    {3, 5, 5,  0x28300000},
    {3, 5, 10, 0x3030},
};
// clang-format on

} // namespace

// Sources: one or two pairs of coordinates, the mode, one more, the header.
void EmitBlockHeaderByMode(EmitContext& code)
{
    const bool hasTwoPairs = code.ir.opcode == IROpcode::ComputeBlockHeaderByModeTwoPairs;
    const uint8_t coordinates = hasTwoPairs ? 4 : 2;
    const SIRSource& mode = code.ir.Source(coordinates);
    const auto row = std::ranges::find_if(kBlockModes, [&](const BlockMode& candidate) {
        return candidate.mode == mode.Immediate() && candidate.hasTwoPairs == hasTwoPairs;
    });
    if (!code.Require(mode.isImmediate))
        return;
    static constexpr BlockMode kUnknown{};
    const BlockMode& fields = row == std::end(kBlockModes) ? kUnknown : *row;

    HeaderWriter header(code);
    header.Run(HeaderStepsOf(code.ir.opcode));
    for (uint8_t i = 0; i < coordinates; ++i)
        header.Run({Action::PutSum, 0, i, S16, i, fields.distances[i % 2]});
    header.Run({Action::Set, 0, 0, U16, 11, fields.word11});
    header.Run({Action::Set, 0, 0, U8, 36, 0x20});
    header.Run({Action::Set, 0, 0, U16, 20, fields.word20});
    if (fields.word21 != 0)
        header.Run({Action::Set, 0, 0, U16, 21, fields.word21 * (hasTwoPairs ? 0x101u : 1u)});
    if (fields.byte32 != 0)
        header.Run({Action::Set, 0, 0, U8, 32, fields.byte32});
    if (hasTwoPairs)
        header.Run({Action::SetBits, 0, 0, U32, 3, 0x700});
    header.PutTable(1, fields.table);
}

// The table stands there unless the source is 1.
void EmitRequestTable(EmitContext& code)
{
    HeaderWriter table(code);
    table.PutTable(0, kOneEntry);
    table.When(
        0, 1, [&] { table.PutDwords(0, kSmallTable); }, HeaderWriter::Test::Differs);
}

// Three registers. What sources are equal to chooses some bits.
void EmitRequestHeader(EmitContext& code)
{
    const bool isOld = code.emitter.GetGeneration() == Generation::FamA;
    HeaderWriter header(code);
    if (isOld)
        header.PutTable(0, kRequestFamA);
    else
        header.PutTable(0, kRequest);
    for (auto row = std::begin(kRequestBits); row != std::end(kRequestBits);) {
        const auto end = std::find_if(row, std::end(kRequestBits), [row](const ChosenBits& other) {
            return other.source != row->source || other.value != row->value;
        });
        header.When(row->source, row->value, [&] {
            for (const ChosenBits& chosen : std::span(row, end))
                header.Run({Action::SetBits, 0, 0, U32, chosen.dword, chosen.bits});
        });
        row = end;
    }
}

// Two sources, in units of four, go where the generation has them: from FamC on into a register more, in
// which the pair stands four times.
void EmitRequestHeaderAdjust(EmitContext& code)
{
    HeaderWriter header(code);
    header.Run(HeaderStepsOf(code.ir.opcode));
    const SIRDestination& block = code.ir.Destination(0);
    const bool isNew = block.span == 4;
    if (isNew)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8)
            .Dst(GeneralRegister(block.reg + 3))
            .Src(Immediate(0));
    for (uint8_t i = 0; i < 2; ++i)
        for (uint8_t copy = 0; copy < (isNew ? 4 : 1); ++copy)
            header.Run(
                {Action::PutScaled, 0, uint8_t(3 + i), S16, uint8_t((isNew ? 48 : 24) + i + 4 * copy), 2});
}

// Three or four registers of zeros and eight sources, of which some may be missing.
void EmitRequestHeaderFromZero(EmitContext& code)
{
    const auto isGiven = [&code](uint32_t source) {
        return code.ir.Source(source).isImmediate || code.ir.Source(source).IsRegister();
    };
    HeaderWriter header(code);
    header.Run({Action::Clear});
    header.Run({Action::Put, 0, 3, U32, 3});
    if (isGiven(6))
        header.Run({Action::Put, 0, 6, U8, 38});
    header.Run(isGiven(6) && isGiven(7) ? Step{Action::Put, 0, 7, U8, 63} : Step{Action::Put, 0, 4, U32, 15});
    header.Run({Action::Put, 0, 5, U16, 30});
    header.When(0, 1, [&] { header.Run({Action::SetBits, 0, 0, U32, 3, 0xA00000}); });
    header.Run({Action::PutGiven, 0, 1, S16, 4});
    header.Run({Action::PutGiven, 0, 2, S16, 5});
}

// The first value for all lanes, the first of every four for these, or each its own.
void EmitReplicateByMode(EmitContext& code)
{
    const NativeOperand value = code.Source(0).Plain();
    const NativeOperand forms[] = {value.Element(0), value.Rows(4, 4, 0), value};
    HeaderWriter modes(code);
    for (uint32_t mode = 0; mode < std::size(forms); ++mode)
        modes.When(1, mode, [&] {
            NativeStep move = code.SetUp(NativeOpcode::Move, NativeType::U32, code.ir.width);
            if (modes.Flag())
                move.If(*modes.Flag());
            move.Dst(code.Destination(0).Plain()).Src(forms[mode]);
        });
}

} // namespace OXA
