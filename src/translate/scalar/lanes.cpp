// What programs ask about the lanes of their thread, and registers of the hardware that they read.
#include "translate/scalar/lanes.h"

#include "ir/program/scalar_contexts.h"
#include "translate/scalar/handlers.h"
#include "translate/scalar/translator.h"

namespace OXA {
namespace {

uint32_t CountLanes(ScalarOperation& op)
{
    // The number goes into the code as a constant, so the stage is marked whenever it is asked
    // for.
    op.stage.counters.countsChannels = true;
    return op.translator.DispatchedChannels();
}

// One bit for each lane: 8 lanes give 0xFF, 16 give 0xFFFF. The count must be from 1 to 32, for a
// shift by 32 is undefined.
uint32_t AllLanes(ScalarOperation& op) { return ~0u >> (32 - CountLanes(op)); }

// The flags of all lanes as one number, in component x of the value.
void ReadFlags(ScalarOperation& op, uint32_t into, const IRValue& flags)
{
    op.ForEachRegister(SShaderWriteMask::X, [&](uint32_t, uint32_t half) {
        CIRStep read = op.One(IROpcode::FlagAndImmediate, half);
        read.Dst(op.RegisterOf(into, 0, half)).Src(IRValue::Immediate(AllLanes(op))).ExtraSrc(flags);
        // The span lets one read cover the flags of the other half, too, so both halves get the
        // same complete number.
        if (CIRInstruction* ir = read.Get())
            ir->ExtraSource(0).span = static_cast<uint8_t>(op.HalfCount());
    });
}

void ReadEnabledLanes(ScalarOperation& op, uint32_t into)
{
    // The flags of both halves must be set before ReadFlags, since the read of each half takes in
    // those of the other.
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        op.One(IROpcode::EnabledChannelsToFlag, half).ExtraDst(op.context.flags(op.Flag(), 0, half));
    ReadFlags(op, into, op.Tested(0));
}

void StoreShared(ScalarOperation& op, const IRValue& value)
{
    op.Compute(IROpcode::Vec4Move, IRDataType::U32).Src(value);
    op.Store();
}

} // namespace

void TranslateLaneCount(ScalarOperation& op) { StoreShared(op, IRValue::Immediate(CountLanes(op))); }

void TranslateLaneIndex(ScalarOperation& op)
{
    const uint32_t index = op.Scratch(0);
    op.ForEachRegister(SShaderWriteMask::X, [&](uint32_t, uint32_t half) {
        const uint32_t lane = op.RegisterOf(index, 0, half);
        op.One(IROpcode::ChannelIndex, half).Dst(lane);
        // ChannelIndex counts from 0 within a half. With a simdMode of 16, lane 3 of the second
        // half becomes 19; the first half needs no addition.
        if (const uint32_t before = half * op.setup.simdMode)
            op.One(IROpcode::ScalarAddS32, half).Dst(lane).Src(lane).Src(IRValue::Immediate(before));
    });
    StoreShared(op, IRValue(index).Channel(0));
}

// Lanes that wait elsewhere keep the flags of an earlier comparison, so these are taken out.
void LoadBallot(ScalarOperation& op, ILComparison comparison, uint32_t into)
{
    const uint32_t enabled = op.Scratch(1);
    op.FetchSource(0, SShaderWriteMask::X);
    op.Test(IROpcode::Vec4CompareU32, comparison, op.Component(0, 0), IRValue::Immediate(0u));
    // Taken before ReadEnabledLanes, which puts its own flags where Tested(0) looks. With votes of
    // 0b10110110 and enabled lanes of 0b00001111, the And below leaves 0b00000110.
    ReadFlags(op, into, op.Tested(0));
    ReadEnabledLanes(op, enabled);
    op.WithComponents(SShaderWriteMask::X,
                      [&] { op.Op(IROpcode::Vec4And).Dst(into).Src(into).Src(enabled); });
}

void TranslateLaneBallot(ScalarOperation& op)
{
    const uint32_t votes = op.Scratch(0);
    LoadBallot(op, ILComparison::NotEqual, votes);
    StoreShared(op, IRValue(votes).Channel(0));
}

void TranslateActiveLaneMask(ScalarOperation& op)
{
    const uint32_t enabled = op.Scratch(0);
    ReadEnabledLanes(op, enabled);
    StoreShared(op, IRValue(enabled).Channel(0));
}

// --- Values of other lanes. They must lie in registers side by side, as those of two halves don't.

void TranslateLaneRead(ScalarOperation& op)
{
    if (op.HalfCount() != 1)
        return op.Refuse();
    op.stage.counters.countsChannels = true; // a narrower thread may lack the lane
    op.Fetch(2);
    const uint32_t place = op.Scratch(0); // in bytes
    // Four bytes for each lane: lane 5 lies at 20.
    op.Op(IROpcode::Vec4ShiftLeft).Dst(place).Src(op.Source(1)).Src(IRValue::Immediate(2u));
    op.Compute(op.row.opcode).Src(op.SourceFor(op.row.opcode, 0)).Src(place);
    op.Store();
}

// Joins two values and lets each lane read at its own index plus the third source. With eight
// lanes and an offset of 3, lane 6 gets index 9, byte 36, which is lane 1 of the second value.
void TranslateLaneReadRelative(ScalarOperation& op)
{
    if (op.HalfCount() != 1)
        return op.Refuse();
    op.Fetch(3);
    const uint32_t registers = op.context.registersPerValue;
    const uint32_t place = op.Scratch(0);
    const IRValue a = op.SourceFor(op.row.opcode, 0), b = op.SourceFor(op.row.opcode, 1);
    op.Op(IROpcode::ChannelIndex).Dst(place);
    op.Op(IROpcode::Vec4AddS32).Dst(place).Src(place).Src(op.Source(2));
    op.Op(IROpcode::Vec4ShiftLeft).Dst(place).Src(place).Src(IRValue::Immediate(2u));
    op.ForEachRegister(op.il.GetDestinationRegister(0).writeMask, [&](uint32_t component, uint32_t half) {
        // Twice the registers of one value, so that the second can follow the first without a gap.
        const uint32_t joined = op.context.translated.Take(2 * registers);
        const auto part = [&](const IRValue& value) {
            return op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, component), half);
        };
        op.ForLanesRead([&] {
            op.One(IROpcode::RegisterJoinPacked, half, {.parts = 2}).Dst(joined).Src(part(a)).Src(part(b));
        });
        op.One(op.row.opcode, half)
            .Dst(op.RegisterOf(op.ResultTemporary(), component, half))
            .Src(joined)
            .Src(op.RegisterOf(place, component, half));
    });
    op.Store();
}

void TranslateLaneWindow(ScalarOperation& op)
{
    constexpr uint32_t kLanes = 16;
    // How many lanes the window is moved by. 0 gives the first source as it is and 16 the second;
    // from 1 to 15 the result takes lanes of both. Numbers above 16 count as 0.
    uint32_t first = op.il.GetSourceImmediateValue(2, 0);
    if (first > kLanes)
        first = 0;
    op.Fetch(2);
    // A window that covers one whole source needs just a move: first / kLanes is then 0 or 1, the
    // index of that source.
    if (first % kLanes == 0) {
        op.Compute(IROpcode::Vec4Move, IRDataType::U32).Src(op.Source(first / kLanes));
        return op.Store();
    }
    if (!op.ReadsWaitingLanes()) {
        op.Compute(op.row.opcode).Src(op.Source(0)).Src(op.Source(1)).Src(IRValue::Immediate(first));
        return op.Store();
    }
    // It reaches all lanes. Those that wait elsewhere keep what the result had.
    const uint32_t window = op.Scratch(0);
    op.ForAllLanes([&] {
        op.Intermediate(op.row.opcode, window)
            .Src(op.Source(0))
            .Src(op.Source(1))
            .Src(IRValue::Immediate(first));
    });
    // The scratch value was written for the waiting lanes, too; this copy into the result is the
    // one that respects the mask.
    op.ForEachRegister(op.il.GetDestinationRegister(0).writeMask, [&](uint32_t component, uint32_t half) {
        op.One(IROpcode::RegisterSplit, half, {.parts = 1})
            .Dst(op.RegisterOf(op.ResultTemporary(), component, half))
            .Src(op.RegisterOf(window, component, half));
    });
    op.Store();
}

// --- Registers of the hardware

// The program names one by its number.
void TranslateRegisterRead(ScalarOperation& op)
{
    // The number becomes part of the instruction, so it must be known during translation; one held
    // in a register is refused.
    if (op.il.GetSourceRegister(0).kind != ILRegister::Immediate)
        return op.Refuse();
    op.Compute(op.row.opcode).Src(IRValue::Immediate(op.il.GetSourceImmediateValue(0, 0)));
    op.Store();
}

void TranslateThreadField(ScalarOperation& op)
{
    constexpr uint32_t kField = 5;
    op.Compute(op.row.opcode).Src(IRValue(op.context.threadHeader()).Element(kField));
    op.Store();
}

void TranslateStateField(ScalarOperation& op)
{
    struct Field
    {
        ILOpcode operation;
        Generation last; // that has it there
        uint32_t mask;
        uint32_t position;
    };
    // The first match counts, so rows of one operation must go from older to newer generations.
    // For ReadStateBits13To14, FamB stops at mask 0x6000, while FamC passes that row and takes
    // 0xC000 with position 14. A generation past FamD matches nothing and is refused.
    constexpr Field kFields[] = {
        {ILOpcode::ReadStateBits13To14, Generation::FamB, 0x6000, 13},
        {ILOpcode::ReadStateBits13To14, Generation::FamD, 0xC000, 14},
        {ILOpcode::ReadStateBit12, Generation::FamB, 0x1000, 12},
        {ILOpcode::ReadStateBit12, Generation::FamD, 0x3000, 12},
        {ILOpcode::ReadStateBits8To11, Generation::FamD, 0xF00, 8},
        {ILOpcode::ReadStateBits0To2, Generation::FamD, 7, 0},
    };
    const Field* field = std::ranges::find_if(kFields, [&](const Field& row) {
        return row.operation == op.il.GetHeader().opcode && op.setup.generation <= row.last;
    });
    if (field == std::end(kFields))
        return op.Refuse();
    const uint32_t state = op.Scratch(0);
    op.Intermediate(op.row.opcode, state).Src(IRValue::Immediate(field->mask));
    // Brings the field down to bit 0: mask 0xC000 with position 14 leaves 0 to 3. A field that
    // begins at bit 0 needs no shift.
    if (field->position != 0)
        op.Intermediate(IROpcode::Vec4ShiftRight, state).Src(state).Src(IRValue::Immediate(field->position));
    StoreShared(op, state);
}

} // namespace OXA
