/*
 * Ties each compute setup opcode to its emitter and to the registers that its operands take up.
 * The constructor only settles the masking; Initialize refuses what the generation or width rules
 * out and then lays out the operands, so it has to succeed before Emit looks up the same row and
 * calls its emitter. The answers about ties come from the header steps that HeaderWriter carries
 * out, so that a copied header can stay in the registers of its source and its copy costs nothing.
 */
#include "ir/classes/compute/compute_setup.h"

#include "ir/classes/compute/header_writer.h"
#include "ir/operand_layout.h"
#include "support/opcode_table.h"

namespace OXA {
namespace {

using enum IROpcode;
using enum PredicateSource;

// Decides noMask for the whole instruction, so one opcode cannot mix both kinds of write.
enum class Lanes : uint8_t
{
    Own, // the channels that the program enables
    All, // headers, and what is the same for every channel
};

// The defaults suit a header that every generation has; a row spells out only where it differs.
struct Row
{
    IROpcode opcode;
    ComputeEmitter* emit;
    // The lowest generation that is accepted. Later ones pass as well, since Initialize compares
    // by order.
    Generation since = Generation::FamA;
    Lanes lanes = Lanes::All;
};

using enum Generation;
// Many opcodes share EmitHeader or EmitPayloadField. These emitters tell them apart by the
// instruction's opcode, so a new row for one of them also needs its entry in the table that the
// emitter reads, such as kFields.
constexpr Row kEmitters[] = {
    {ComputeWidenWord, EmitWidenWord, FamA, Lanes::Own},
    {ComputeHeaderClearOffset, EmitHeader},
    {ComputeMessageHeader, EmitHeader},
    {ComputeScaledIndex, EmitScaledIndex, FamA, Lanes::Own},
    {ComputeScaledIndexWord, EmitScaledIndexWord, FamA, Lanes::Own},
    {ComputeRequestHeader, EmitRequestHeader},
    {ComputeRequestTable, EmitRequestTable},
    {ComputeRequestHeaderAdjust, EmitRequestHeaderAdjust, FamB},
    {ComputeRequestHeaderFromZero, EmitRequestHeaderFromZero, FamB},
    {ComputeRequestHeaderSetBytes, EmitHeader, FamB},
    {ComputeReplicateByMode, EmitReplicateByMode, FamB},
    {ComputeBlockHeaderWords, EmitHeader, FamC},
    {ComputeBlockHeaderByMode, EmitBlockHeaderByMode, FamC},
    {ComputeBlockHeaderByModeTwoPairs, EmitBlockHeaderByMode, FamC},
    {ComputeSelectFieldDword, EmitSelectFieldDword, FamC, Lanes::Own},
    {ComputeSelectFieldWord, EmitSelectFieldWord, FamC, Lanes::Own},
    {ComputeHeaderSetDword1Bit28, EmitHeader, FamC},
    {ComputeHeaderSetDword3, EmitHeader, FamC},
    {ComputeFieldByte4Nibble, EmitFieldNibble, FamC, Lanes::Own},
    {ComputeFieldRegister1Dword0, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldRegister5Word0, EmitPayloadField, FamC, Lanes::Own},
    {ComputeBlockHeaderFourRegisters, EmitHeader, FamC},
    {ComputeBlockHeaderFourRegistersExtra, EmitHeader, FamC},
    {ComputeHeaderSetDword0Bit2, EmitHeader, FamC},
    {ComputeBlockHeaderCoordinates, EmitHeader, FamC},
    {ComputeBlockHeaderSetBytes, EmitHeader, FamC},
    {ComputeBlockHeaderSetFields, EmitHeader, FamC},
    {ComputeBlockHeaderSetQword, EmitHeader, FamC},
    {ComputeFieldBits4To5, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldWord6, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldQword2, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldRegister6Dword1, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldRegister6Qword1, EmitPayloadField, FamC, Lanes::Own},
    {ComputeBlockHeaderSetRegister, EmitHeader, FamC},
    {ComputeHeaderSetDword7Bit21, EmitHeader, FamC},
    {ComputeHeaderSetDword1Bit29, EmitHeader, FamC},
    {ComputeHeaderSetDword7Bit18, EmitHeader, FamC},
    {ComputeHeaderSetDword0Bit7, EmitHeader, FamC},
    {ComputeFieldRegister1Qwords, EmitFieldQwords, FamC, Lanes::Own},
    {ComputeFieldRegister5Words, EmitFieldWords, FamC, Lanes::Own},
    {ComputeFieldWord4, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldBits0To1, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldByte25, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldByte26, EmitPayloadField, FamC, Lanes::Own},
    {ComputeFieldBit15, EmitPayloadField, FamC, Lanes::Own},
};
// A row put in out of opcode order stops the build here.
static_assert(IsSortedByOpcode(kEmitters));

// Headers of FamC and FamD have two registers a part, whatever the width, requests of FamB three and later
// ones four. What a request returned has eight.
constexpr SIRSpan kHeader = 2, kResult = 8;

// kRequest changes only the three rows that use it: the results of ComputeRequestHeaderAdjust,
// ComputeRequestHeaderFromZero and ComputeRequestHeaderSetBytes, and the first source of the last.
// The first source of ComputeRequestHeaderAdjust stays at three registers either way. Two opcodes
// in one row stand for a run: those that kEmitters lists between ComputeHeaderSetDword7Bit21 and
// ComputeHeaderSetDword0Bit7 have no row of their own.
template <int kRequest>
constexpr auto LayoutsWith()
{
    // clang-format off
    return std::to_array<SIROperandLayout>({
        {ComputeWidenWord,                                          {kValue}, {1}},
        {{ComputeHeaderClearOffset, ComputeMessageHeader},          {1}, {1}},
        {ComputeScaledIndex,                                        {kValue}, {1, kValue, kNoRegister}},
        {ComputeScaledIndexWord,                                    {kValue}, {1, 1, 1, 1}},
        {ComputeRequestHeader,                                      {3}, SIRSpans::Same(4, kValue), Never, {}, {1}},
        {ComputeRequestTable,                                       {2}, {kValue}, Never, {}, {1}},
        {ComputeRequestHeaderAdjust,                                {kRequest}, SIRSpans::Same(8, kValue).With(0, 3)},
        {ComputeRequestHeaderFromZero,                              {kRequest}, SIRSpans::Same(8, kValue), Never, {}, {1}},
        {ComputeRequestHeaderSetBytes,                              {kRequest}, {kRequest, kValue, kValue}},
        {ComputeReplicateByMode,                                    {kValue}, {kValue, kValue}, Never, {}, {1}},
        {ComputeBlockHeaderWords,                                   {kHeader}, SIRSpans::Same(4, kValue)},
        {ComputeBlockHeaderByMode,                                  {kHeader, kHeader}, SIRSpans::Same(4, kValue).With(3, kHeader)},
        {ComputeBlockHeaderByModeTwoPairs,                          {kHeader, kHeader}, SIRSpans::Same(6, kValue).With(5, kHeader)},
        {{ComputeSelectFieldDword, ComputeSelectFieldWord},         {kValue}, {2, 2, 2, kNoRegister, kNoRegister}},
        {ComputeHeaderSetDword1Bit28,                               {kHeader}, {kHeader}},
        {ComputeHeaderSetDword3,                                    {kHeader}, {kValue, kHeader}},
        {ComputeFieldByte4Nibble,                                   {kValue}, {kNoRegister, kResult}},
        {{ComputeFieldRegister1Dword0, ComputeFieldRegister5Word0}, {kValue}, {kResult}},
        {ComputeBlockHeaderFourRegisters,                           SIRSpans::Same(4, kHeader), SIRSpans::Same(8, kValue).With(2, 4)},
        {ComputeBlockHeaderFourRegistersExtra,                      SIRSpans::Same(4, kHeader), SIRSpans::Same(9, kValue).With(2, 4)},
        {ComputeHeaderSetDword0Bit2,                                {kHeader}, {kHeader}},
        {ComputeBlockHeaderCoordinates,                             {kHeader}, {kValue, kValue}},
        {ComputeBlockHeaderSetBytes,                                SIRSpans::Same(3, kHeader), SIRSpans::Same(9, kValue).With(7, kHeader).With(8, kHeader)},
        {ComputeBlockHeaderSetFields,                               {kHeader, kHeader}, SIRSpans::Same(6, kValue).With(2, Values(2)).With(5, kHeader)},
        {ComputeBlockHeaderSetQword,                                {kHeader, kHeader}, {Values(2), kHeader, kHeader}},
        {{ComputeFieldBits4To5, ComputeFieldWord6},                 {kValue}, {kResult}},
        {ComputeFieldQword2,                                        {Values(2)}, {kResult}},
        {ComputeFieldRegister6Dword1,                               {kValue}, {kResult}},
        {ComputeFieldRegister6Qword1,                               {Values(2)}, {kResult}},
        {ComputeBlockHeaderSetRegister,                             {kHeader, kHeader}, SIRSpans::Same(6, kValue).With(4, kHeader).With(5, kHeader)},
        {{ComputeHeaderSetDword7Bit21, ComputeHeaderSetDword0Bit7}, {kHeader}, {kHeader}},
        {ComputeFieldRegister1Qwords,                               {Values(2)}, {kResult}},
        {{ComputeFieldRegister5Words, ComputeFieldBit15},           {kValue}, {kResult}},
    });
    // clang-format on
}
// For generations before FamC, whose request headers take three registers.
constexpr auto kLayouts = LayoutsWith<3>();
// For FamC and later, with four registers.
constexpr auto kLayoutsFamCD = LayoutsWith<4>();
// One check is enough for both tables, as they list the same opcodes in the same order and differ
// only in spans.
static_assert(IsOrdered(kLayouts));

} // namespace

// A constructor cannot refuse, so an opcode without a row is let through here and turned down by
// Initialize.
CIRComputeSetup::CIRComputeSetup(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
    : CIRInstruction(home, IRKind::ComputeSetup, opcode, width)
{
    const Row* row = FindRow<kEmitters>(opcode);
    // Headers must be written whole even when some channels are off, because their fields belong
    // to no channel. Without a row the mask stays in force.
    noMask = row && row->lanes == Lanes::All;
}

// Refuses an opcode without a row, one that is newer than the generation, and widths above 16.
// ComputeRequestHeaderAdjust, for one, starts at FamB and is refused on FamA.
ErrorCode CIRComputeSetup::Initialize(const SIRArguments& arguments)
{
    const Row* row = FindRow<kEmitters>(opcode);
    if (!row || home.generation < row->since || width > 16)
        return Refused();
    const bool isNew = home.generation >= Generation::FamC;
    // Both tables are constants of static storage, so the span only views them and nothing is
    // copied.
    return LayOutOperands(isNew ? std::span<const SIROperandLayout>(kLayoutsFamCD) : kLayouts,
                          arguments.registers, false);
}

// True for every opcode that has header steps, even if none of them is a copy; GetTiedSource then
// answers with an empty tie.
bool CIRComputeSetup::NeedsTiedSources() const { return !HeaderStepsOf(opcode).empty(); }

// Finds the step that copies a block into this destination and names the source register that
// belongs at the given offset. If the destination gets those registers, CopyBlock finds the block
// in place and emits no moves.
SIRTie CIRComputeSetup::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    for (const HeaderStep& step : HeaderStepsOf(opcode)) {
        if (step.destination != destination || !step.IsCopy())
            continue;
        const SIRSource& source = Source(step.source);
        // Has to agree with the start that CopyBlock works out. With a destination of two
        // registers, CopyNext begins at register 2 of the source, so offset 1 is tied to register
        // 3.
        const uint32_t first =
            step.action == HeaderStep::Action::CopyNext ? Destination(destination).span : 0;
        // An immediate or a single selected element is no block whose place could be taken, and
        // offsets past the end of the source have no old value to keep.
        if (source.IsRegister() && !source.elementSelected && first + offset < source.span)
            return {SIRTie::kOldValue, step.source, first + offset};
    }
    // No copy fills this register, so it is tied to nothing.
    return {};
}

void CIRComputeSetup::Emit(EmitContext& code)
{
    const Row* row = FindRow<kEmitters>(opcode);
    // Emitters read operands by position and count on the layout that Initialize chose for this
    // opcode.
    if (code.Require(row != nullptr))
        row->emit(code);
}

} // namespace OXA
