// What a hull kernel leaves in the memory of the patch: see dispatch.h.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/scalar_stage_message.h"
#include "translate/scalar/operands.h"
#include "translate/stage/hull/scalar_translator.h"
#include "translate/stage/vertex/scalar_path.h"

namespace OXA {
namespace {

// The mask sits above bit 16, one bit per component: mask 0x5 becomes 0x50000. A second register
// in the same message takes the four bits above those of the first.
constexpr uint32_t kFirstComponentBit = 16; // in the number that chooses components

} // namespace

// PatchSteps holds references alone and is made anew for each call. What has to last between
// instructions, such as writes that are held back, lies in the translator's writes_.
void CScalarHullShaderTranslator::ReadPatchRegister(ScalarOperation& op, const SPatchRegister& place,
                                                    uint32_t into)
{
    PatchSteps(*this, op).Read(place, into);
}

// The write may not reach the patch here: HullSteps::Write gathers one that can wait in writes_,
// and FlushWrites sends it later. Code that needs the data in memory has to flush first.
void CScalarHullShaderTranslator::WritePatchRegister(ScalarOperation& op, const SPatchRegister& place,
                                                     uint32_t from, uint8_t mask)
{
    PatchSteps(*this, op).Write(place, from, mask);
}

// Dereferences place.index, so the caller makes sure that there is one; KeepInPatch comes here
// after that check. The result already includes place.number, which is why KeepInPatch then sets
// the constant number to 0.
uint32_t CScalarHullShaderTranslator::ChooseRow(ScalarOperation& op, const SPatchRegister& place,
                                                uint32_t rows)
{
    return ChooseNumber(op, *place.index, place.number, rows);
}

// ReadStageRow takes the destination before the further rows, the other way round than here.
void CScalarHullShaderTranslator::ReadRow(ScalarOperation& op, uint32_t row,
                                          const std::optional<uint32_t>& furtherRows, uint32_t into)
{
    ReadStageRow(op, hull_.outputHandle(), row, into, furtherRows);
}

// Sends one register to one row. All four channels travel with the message whatever the mask says,
// and the mask decides which of them change the memory.
void CScalarHullShaderTranslator::WriteRow(ScalarOperation& op, uint32_t row,
                                           const std::optional<uint32_t>& furtherRows, uint32_t mask,
                                           uint32_t from)
{
    const SScalarStageAccess access = {
        .row = row, .addsRows = furtherRows.has_value(), .choosesComponents = true};
    // The count has to match the Src calls below, in their order: handle, further rows if there
    // are some, mask, four channels. That makes six sources, or seven with further rows.
    CIRStep write = op.ir.Op(IROpcode::ScalarStageWrite,
                             {.sources = 2u + access.addsRows + kChannelCount, .stage = &access});
    write.Src(hull_.outputHandle());
    if (furtherRows)
        write.Src(*furtherRows);
    write.Src(IRValue::Immediate(mask << kFirstComponentBit));
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        write.Src(op.RegisterOf(from, channel, 0));
}

// Two registers leave with each message.
void CScalarHullShaderTranslator::WriteRows(ScalarOperation& op, uint32_t row,
                                            const std::optional<uint32_t>& furtherRows,
                                            bool choosesComponents)
{
    // Register n goes to row + n, and registers are taken in pairs 0-1, 2-3 and so on.
    constexpr uint32_t kRowsOfMessage = 2;
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    // Without outputs there is no greatest number to loop to.
    if (outputs.GetCount() == 0)
        return;
    for (uint32_t first = 0; first <= outputs.GetMaxNumber(); first += kRowsOfMessage) {
        const uint32_t masks[] = {WrittenComponents(outputs, first), WrittenComponents(outputs, first + 1)};
        // A pair of which nothing is written costs no message.
        if (masks[0] == 0 && masks[1] == 0)
            continue;
        // Trims the pair to the registers that are written. With masks {0, 0xF} begin is 1 and end
        // is 2, so the message starts one row later and carries four channels instead of eight.
        const uint32_t begin = masks[0] == 0, end = masks[1] == 0 ? 1 : 2;
        // The bits count from the first register that is sent, not from the first of the pair.
        // Masks {0x3, 0x8} give 0x83, while {0, 0x8} give 0x8 because the row has moved on by one.
        const uint32_t components = begin == 0 ? masks[0] | masks[1] << kChannelCount : masks[1];
        const SScalarStageAccess access = {.row = row + first + begin,
                                           .addsRows = furtherRows.has_value(),
                                           .choosesComponents = choosesComponents};
        // Without choosesComponents the message has no mask, and each register in it is written
        // whole, even if the program writes just some of its components.
        CIRStep write =
            op.ir.Op(IROpcode::ScalarStageWrite,
                     {.sources = 1u + access.addsRows + choosesComponents + (end - begin) * kChannelCount,
                      .stage = &access});
        write.Src(hull_.outputHandle());
        if (furtherRows)
            write.Src(*furtherRows);
        // The mask comes between the further rows and the data, as in WriteRow.
        if (choosesComponents)
            write.Src(IRValue::Immediate(components << kFirstComponentBit));
        for (uint32_t i = begin; i < end; ++i)
            for (uint32_t channel = 0; channel < kChannelCount; ++channel)
                write.Src(hull_.outputs(first + i, channel, 0, 0));
    }
}

// Runs at the end of the program and, for OpenGL, at each barrier too, so it must be fit to be
// emitted more than once.
void CScalarHullShaderTranslator::WriteControlPoint(ScalarOperation& op)
{
    // A program without outputs per point may still have written registers of the patch, so the
    // wait remains, on row 0.
    if (setup.program->outputs->GetCount() == 0) {
        if (role_.isAwaited) // what they have written for their patch
            AwaitWrites(op, 0, {});
        return;
    }
    const uint32_t rows = hull_.translated.Take(1);
    // The rows before this control point: with 4 rows to a point, point 3 begins 12 rows after
    // FirstPoint(). The zero is the addend that the opcode requires.
    op.One(IROpcode::ScalarMultiplyAddS32, 0)
        .Dst(rows)
        .Src(hull_.controlPoint())
        .Src(IRValue::Immediate(dispatch_.patch.RowsOfPoint()))
        .Src(IRValue::Immediate(0u));
    ScalarVertexPath path(*scalar_, op.ir);
    // Whole registers go out here, without a mask, since each point writes rows of its own.
    VertexSteps(path, setup, state_).WithClampedColors(false, [&] {
        WriteRows(op, dispatch_.patch.FirstPoint(), rows, false);
    });
    // Reads back the first row of this same point, with the same offset as the writes.
    if (role_.isAwaited)
        AwaitWrites(op, dispatch_.patch.FirstPoint(), rows);
}

void CScalarHullShaderTranslator::WriteConstants(ScalarOperation& op)
{
    // Phases may share a register, and each writes its own components of it.
    WriteRows(op, SPatchLayout::kFirstConstant, {}, true);
    // The row read back is that of the greatest register number. It exists only if something is
    // declared, hence the check of the count.
    const CShaderInOutDecl& outputs = *setup.program->outputs;
    if (role_.isAwaited && outputs.GetCount() != 0)
        AwaitWrites(op, SPatchLayout::kFirstConstant + outputs.GetMaxNumber(), {});
}

// The others may read what is written as soon as it can be read here.
void CScalarHullShaderTranslator::AwaitWrites(ScalarOperation& op, uint32_t row,
                                              const std::optional<uint32_t>& furtherRows)
{
    // The value read is of no interest. The read follows the writes to the same patch, and its
    // answer is what the thread waits for.
    const uint32_t written = op.NewValue(), arrived = hull_.translated.Take(1);
    ReadStageRow(op, hull_.outputHandle(), row, written, furtherRows);
    // Uses the answer, so that the thread cannot go on without it; KeepAlive in turn gives this
    // result a user, as nothing else reads it.
    op.One(IROpcode::ScalarOr, 0).Dst(arrived).Src(written).Src(IRValue::Immediate(1u));
    op.One(IROpcode::KeepAlive, 0).Src(arrived);
}

// Sends both rows of factors in one message. Bit i of components stands for dword i: low holds
// dwords 0 to 3 and high 4 to 7, so 0xC0 writes just the last two channels of high.
void CScalarHullShaderTranslator::WriteFactorRows(ScalarOperation& op, uint32_t components, uint32_t low,
                                                  uint32_t high)
{
    const SScalarStageAccess access = {.row = 0, .choosesComponents = true};
    // The loop below adds two times kChannelCount sources, which has to equal kDwords.
    CIRStep write = op.ir.Op(IROpcode::ScalarStageWrite,
                             {.sources = 2 + STessellationFactors::kDwords, .stage = &access});
    write.Src(hull_.outputHandle()).Src(IRValue::Immediate(components << kFirstComponentBit));
    for (const uint32_t value : {low, high})
        for (uint32_t channel = 0; channel < kChannelCount; ++channel)
            write.Src(op.RegisterOf(value, channel, 0));
}

// Fills one component of the value and leaves the others unset. WriteDefaultLevels passes the
// channel where the program keeps this factor, and then writes with a mask of that channel alone.
void CScalarHullShaderTranslator::LoadLevel(ScalarOperation& op, uint32_t factor, uint32_t component,
                                            uint32_t into)
{
    op.One(IROpcode::BroadcastElement, 0)
        .Dst(op.RegisterOf(into, component, 0))
        .Src(IRValue(hull_.tessellationLevels()).Element(factor));
}

// An empty mask and no data: the message changes nothing in the patch and serves to end the
// thread. Nothing may be emitted after it.
void CScalarHullShaderTranslator::EndThread(ScalarOperation& op)
{
    const SScalarStageAccess access = {.row = 0, .choosesComponents = true, .endOfThread = true};
    op.ir.Op(IROpcode::ScalarStageWrite, {.sources = 2, .stage = &access})
        .Src(hull_.savedHeader())
        .Src(IRValue::Immediate(0u));
}

// Gives the register as a whole, from its first channel; WriteFactors picks the channel of the
// factor itself.
uint32_t CScalarHullShaderTranslator::Output(uint32_t reg) { return hull_.outputs(reg, 0, 0, 0); }

} // namespace OXA
