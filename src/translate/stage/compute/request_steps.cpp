// Requests to the unit that compares blocks of pictures, and what it answers; FamC and FamD. A request has
// one or more headers of 16 dwords, and each of them fills a component of 16 lanes. An answer fills four.
#include "ir/classes/compute/compute_message.h"
#include "ir/program/scalar_contexts.h"
#include "translate/operand_location.h"
#include "translate/stage/compute/operations.h"
#include "translate/translator.h"

#include <cstring>
#include <utility>

namespace OXA {
namespace {

using Il = ILOpcode;
using Ir = IROpcode;

// A row describes one operation completely. For HeaderPairSetFields the operands are the first
// half of the pair in source 0, then x and y of source 1, x of source 2, and x and y of source 3;
// the instruction writes x and y, and source 3 fills z and w.
struct RequestStep
{
    Il operation;
    Ir opcode;
    // What it reads: the number of a source and a component. p is the pair x and y as values of 64 bits, h
    // the first half of these, and a all components.
    const char* sources;
    const char* results;          // the components that it writes, or p
    const char* others = nullptr; // the source that fills the other components, or its component; else 0
};

// clang-format off
constexpr RequestStep kSteps[] = {
    {Il::HeaderPairSetFields,       Ir::ComputeBlockHeaderSetRegister,        "0h 1x 1y 2x 3x 3y", "xy", "3"},
    {Il::HeaderSetDword15Bit21,     Ir::ComputeHeaderSetDword7Bit21,          "0x", "x", "0"},
    {Il::HeaderSetDword9Bit29,      Ir::ComputeHeaderSetDword1Bit29,          "0x", "x", "0"},
    {Il::HeaderSetDword15Bit18,     Ir::ComputeHeaderSetDword7Bit18,          "0x", "x", "0"},
    {Il::HeaderSetDword8Bit7,       Ir::ComputeHeaderSetDword0Bit7,           "0x", "x", "0"},
    {Il::HeaderSetDword9Bit28,      Ir::ComputeHeaderSetDword1Bit28,          "0x", "x", "0"},
    {Il::HeaderSetDword8Bit2,       Ir::ComputeHeaderSetDword0Bit2,           "0x", "x", "0"},
    {Il::HeaderSetDword11,          Ir::ComputeHeaderSetDword3,               "0x 1x", "x", "1"},
    {Il::HeaderCreateFromPosition,  Ir::ComputeBlockHeaderWords,              "0x 0y 1x 2x", "x"},
    {Il::HeaderSetPosition,         Ir::ComputeBlockHeaderByMode,             "0x 0y 1x 2x", "xz", "2x"},
    {Il::HeaderSetTwoPositions,     Ir::ComputeBlockHeaderByModeTwoPairs,     "0x 0y 1x 1y 2x 3x", "xz", "3x"},
    {Il::HeaderCreateFromWords,     Ir::ComputeBlockHeaderCoordinates,        "0x 0y", "x"},
    {Il::RequestBuild,              Ir::ComputeBlockHeaderFourRegisters,      "0x 0y 1p 2x 3x 4x 5x 6x", "xyzw"},
    {Il::RequestBuildWithExtraByte, Ir::ComputeBlockHeaderFourRegistersExtra, "0x 0y 1p 2x 3x 4x 5x 6x 7x", "xyzw"},
    {Il::RequestSetByteFields,      Ir::ComputeBlockHeaderSetBytes,           "0x 1x 2x 3x 4x 5x 6x 7x 7z", "xzw", "7"},
    {Il::RequestSetFlagsAndBlock,   Ir::ComputeBlockHeaderSetFields,          "0x 1y 2p 3x 4x 5x", "xz", "5"},
    {Il::RequestSetQword6,          Ir::ComputeBlockHeaderSetQword,           "0p 1x 1y", "xy", "1"},

    {Il::ResponseRegisters1To4,     Ir::ComputeFieldRegister1Qwords, "0a", "p"},
    {Il::ResponseRegister5Words,    Ir::ComputeFieldRegister5Words,  "0a", "x"},
    {Il::ResponseWord4,             Ir::ComputeFieldWord4,           "0a", "x"},
    {Il::ResponseByte0Bits0To1,     Ir::ComputeFieldBits0To1,        "0a", "x"},
    {Il::ResponseByte25,            Ir::ComputeFieldByte25,          "0a", "x"},
    {Il::ResponseByte26,            Ir::ComputeFieldByte26,          "0a", "x"},
    {Il::ResponseWord0Bit15,        Ir::ComputeFieldBit15,           "0a", "x"},
    {Il::ResponseByte4Nibble,       Ir::ComputeFieldByte4Nibble,     "0x 1a", "x"},
    {Il::ResponseRegister1Dword0,   Ir::ComputeFieldRegister1Dword0, "0a", "x"},
    {Il::ResponseRegister5Word0,    Ir::ComputeFieldRegister5Word0,  "0a", "x"},
    {Il::ResponseByte0Bits4To5,     Ir::ComputeFieldBits4To5,        "0a", "x"},
    {Il::ResponseWord6,             Ir::ComputeFieldWord6,           "0a", "x"},
    {Il::ResponseQword2,            Ir::ComputeFieldQword2,          "0a", "p"},
    {Il::ResponseRegister6Dword1,   Ir::ComputeFieldRegister6Dword1, "0a", "x"},
    {Il::ResponseRegister6Qword1,   Ir::ComputeFieldRegister6Qword1, "0a", "p"},
    {Il::ResponseSelectDwords,      Ir::ComputeSelectFieldDword,     "0x 1x 1y 2x 3x", "x"},
    {Il::ResponseSelectWords,       Ir::ComputeSelectFieldWord,      "0x 1x 1y 2x 3x", "x"},
};
// clang-format on

uint32_t ComponentOf(char name) { return static_cast<uint32_t>(std::strchr("xyzw", name) - "xyzw"); }

// A run of registers where more than one component goes into an operand.
IRValue ReadOperand(ScalarOperation& op, uint32_t source, char part)
{
    // Constants are used directly, but only for single components: joined parts need registers.
    if (std::strchr("xyzw", part))
        if (const std::optional<uint32_t> value = FindImmediate(op.il, source, ComponentOf(part)))
            return IRValue::Immediate(*value);
    const IRValue value = op.SourceFor(IROpcode::RegisterJoinPacked, source);
    const auto component = [&](uint32_t i) {
        return op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, i), 0);
    };
    const uint32_t registers = op.context.registersPerValue;
    // Puts the four components side by side in one run, eight registers where each has two,
    // because an answer is read as a whole.
    if (part == 'a') {
        const uint32_t joined = op.context.translated.Take(kChannelCount * registers);
        CIRStep join = op.One(IROpcode::RegisterJoinPacked, 0, {.parts = kChannelCount});
        join.Dst(joined);
        for (uint32_t i = 0; i < kChannelCount; ++i)
            join.Src(component(i));
        return joined;
    }
    if (part != 'p' && part != 'h')
        return component(ComponentOf(part));
    // Joining x and y gives each lane a value of 64 bits, so the dwords of the two components
    // alternate in the registers.
    uint32_t pair = 0;
    op.WithComponents(SShaderWriteMask::XY,
                      [&] { pair = op.context.WideRegisterOf(op.Join(value).reg, 0, 0); });
    if (part == 'p')
        return pair;
    // The split needs a destination for each half, though only the first is passed on.
    const uint32_t halves[] = {op.context.translated.Take(registers), op.context.translated.Take(registers)};
    op.One(IROpcode::RegisterSplit, 0, {.parts = 2}).Src(pair).Dst(halves[0]).Dst(halves[1]);
    return halves[0];
}

// A header has the registers of a component for 16 lanes.
bool CanWriteRequests(const ScalarOperation& op)
{
    // With one half and two registers for each value, a component is exactly the 16 dwords of a
    // header. A predicate is refused because it decides by lane, while a header belongs to all
    // lanes together.
    return op.setup.generation >= Generation::FamC && op.context.registersPerValue == 2 &&
           op.HalfCount() == 1 && !op.il.GetHeader().hasPredicate;
}

} // namespace

// Gathers the operands that the row lists, emits its one instruction, and then fills the
// components that this leaves unwritten.
void TranslateRequestStep(ScalarOperation& op)
{
    // The search has no other end than a match, so every operation that is sent here needs a row.
    const RequestStep* step = kSteps;
    while (step->operation != op.il.GetHeader().opcode)
        ++step;
    if (!CanWriteRequests(op))
        return op.Refuse();
    op.Fetch(op.SourceCount(), kAllComponents);

    // Nine is the length of the longest list, that of RequestSetByteFields and
    // RequestBuildWithExtraByte. A longer row needs more room here.
    IRValue sources[9] = {0, 0, 0, 0, 0, 0, 0, 0, 0};
    uint32_t count = 0;
    // The joins and splits must run for inactive lanes as well, or the dwords in their places
    // would be missing from the header.
    op.ForAllLanes([&] { // which hold a part each
        // Each entry is a digit and a letter. A space behind them makes the step 3, and the end of
        // the string makes it 2, which stops exactly at the terminator. Source numbers can
        // therefore have one digit only.
        for (const char* at = step->sources; *at; at += at[2] ? 3 : 2)
            sources[count++] = ReadOperand(op, static_cast<uint32_t>(at[0] - '0'), at[1]);
    });

    const uint32_t result = op.ResultTemporary();
    const bool givesPair = step->results[0] == 'p';
    // Values of 64 bits are written to a joined register first and split into x and y afterwards.
    const uint32_t pair = givesPair ? op.JoinedFor(result) : 0;
    uint8_t written = 0;
    CIRStep ir = op.One(step->opcode, 0);
    const bool makesHeader = ir.Get() && ir.Get()->noMask;
    // The letters are in the order of the instruction's destinations. "xz" adds two of them and
    // leaves 0b0101 in the mask.
    for (const char* at = step->results; *at && !givesPair; ++at) {
        ir.Dst(op.RegisterOf(result, ComponentOf(*at), 0));
        written |= 1 << ComponentOf(*at);
    }
    if (givesPair)
        ir.Dst(op.context.WideRegisterOf(pair, 0, 0));
    for (uint32_t i = 0; i < count; ++i)
        ir.Src(sources[i]);
    if (givesPair) {
        op.WithComponents(SShaderWriteMask::XY, [&] { op.Split(pair, result); });
        written = SShaderWriteMask::XY;
    }
    // Fills what is left: after "xz" these are y and w. The source "3" gives each component its
    // own counterpart, "3x" gives x to both, and without a source they become zero.
    op.WithComponents(kAllComponents & ~written, [&] {
        IRValue others = IRValue::Immediate(0u);
        if (step->others) {
            others = op.Source(static_cast<uint32_t>(step->others[0] - '0'));
            if (step->others[1])
                others = others.Channel(ComponentOf(step->others[1]));
        }
        ScalarStep move = op.Op(IROpcode::Vec4Move);
        move.Dst({result, kAllComponents, IRDataType::U32}).Src(others);
        // If the instruction ignores the lane mask, the copy has to do so too; otherwise the
        // components beside the new header would keep old dwords in inactive lanes.
        if (makesHeader)
            move.NoMask();
    });
    op.Store();
}

// Lanes of two values that lie side by side: the upper half of one, and the lower half of the next.
void TranslateJoinHalves(ScalarOperation& op)
{
    if (!CanWriteRequests(op))
        return op.Refuse();
    op.Fetch(2, SShaderWriteMask::XY);
    const IRValue values[] = {op.SourceFor(Ir::RegisterJoinPacked, 0),
                              op.SourceFor(Ir::RegisterJoinPacked, 1)};
    const bool isTwice = op.row.operation == Il::JoinNeighbourHalvesTwice;
    // Gives the lower and the upper eight lanes of one component, in this order.
    const auto halves = [&](const IRValue& value, uint32_t component) {
        return op.SplitEighths(op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, component), 0), 0);
    };
    // Lanes change their places here, so an active lane may need the value of an inactive one.
    op.ForAllLanes([&] {
        // With a in source 0 and b in source 1, x of the result holds lanes 8 to 15 of a.x and
        // then 0 to 7 of b.x. The second turn, if there is one, puts 8 to 15 of b.x before 0 to 7
        // of b.y.
        std::array<uint32_t, 2> before = halves(values[0], 0);
        for (uint32_t i = 0; i < 1u + isTwice; ++i) {
            const std::array<uint32_t, 2> next = halves(values[1], i);
            op.JoinEighths(op.RegisterOf(op.ResultTemporary(), i, 0), {before[1], next[0]}, 0);
            before = next;
        }
    });
    op.Store();
}

// The request itself. Its first sources name surfaces and a sampler, of which only the registers count; those
// behind them hold the header.
void TranslatePictureRequest(ScalarOperation& op)
{
    // A comparison by range, which needs the opcodes between these two to stay together; they have
    // a second value as their last source.
    const bool hasMoreValues =
        op.row.opcode >= Ir::Target8TwoSurfacesMode2 && op.row.opcode <= Ir::Target8ThreeSurfacesMode3;
    // Counted from the end: five sources with a second value give firstValue 3 and two surfaces,
    // and so do four sources without one. The source between the surfaces and the values is the
    // sampler.
    const uint32_t sources = op.SourceCount(), firstValue = sources - 1 - hasMoreValues,
                   surfaces = firstValue - 1;
    if (!CanWriteRequests(op))
        return op.Refuse();
    IRValue values[] = {0, 0};
    for (uint32_t i = firstValue; i < sources; ++i) {
        op.FetchSource(i, kAllComponents);
        values[i - firstValue] = op.SourceFor(Ir::RegisterJoinPacked, i);
    }
    CIRStep request = op.One(op.row.opcode, 0);
    auto* const ir = As<CIRComputeMessage>(request.Get());
    if (!ir)
        return;
    // Surfaces enter the message as numbers and not as operands, so nothing is fetched for them.
    for (uint32_t i = 0; i < surfaces; ++i)
        ir->subject.surfaces[i] = op.il.GetSourceRegister(i).number;
    constexpr uint32_t kOfFirst = 3; // where there are two values
    // Operands 0 to 2 are x, y and z of the first value. If there is a second, operand 3 is its x
    // and operand 4 its y; otherwise the first value goes on with w.
    for (uint32_t i = 0; i < ir->GetRegularSourceCount(); ++i) {
        const bool isFurther = hasMoreValues && i >= kOfFirst;
        const IRValue& value = values[isFurther];
        request.Src(
            op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, isFurther ? i - kOfFirst : i), 0));
    }
    // The span counts registers. At two for each component, a span of 12 makes six parts: four for
    // the first destination, and x and y of the second.
    const uint32_t registers = op.context.registersPerValue, answers = ir->Destination(0).span / registers;
    const uint32_t answer = op.context.translated.Take(answers * registers);
    request.Dst(answer);
    // The parts are pieces of one answer and not values by lane, so the split must reach inactive
    // lanes too.
    op.ForAllLanes([&] { // which hold a part each
        CIRStep split = op.One(Ir::RegisterSplit, 0, {.parts = answers});
        split.Src(answer);
        for (uint32_t i = 0; i < answers; ++i)
            split.Dst(op.RegisterOf(op.ResultTemporary(i / kChannelCount), i % kChannelCount, 0));
    });
    // The split writes all parts in any case; the second destination is completed and stored only
    // if the program wants it.
    const bool hasSecond = answers > kChannelCount && op.IsWanted(1);
    if (hasSecond) { // two surfaces have one value less to tell
        // These are the components that the split has filled; the others would be undefined and
        // are set to zero.
        const uint8_t told = surfaces == 2 ? SShaderWriteMask::X : SShaderWriteMask::XY;
        op.WithComponents(kAllComponents & ~told, [&] {
            op.Op(Ir::Vec4Move)
                .Dst({op.ResultTemporary(1), kAllComponents, IRDataType::U32})
                .Src(IRValue::Immediate(0u));
        });
    }
    // Stores one destination, or two where the second is wanted.
    op.StoreResults(1 + hasSecond);
}

} // namespace OXA
