#include "passes/regalloc/overlay_payloads.h"

#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"

namespace OXA {
namespace {

// Where the second payload begins in the first one, so that they share values. 0 when that gains nothing.
uint32_t FindDistance(const CIRInstruction& first, const CIRInstruction& second)
{
    const uint32_t sent = first.GetRegularSourceCount(), wanted = second.GetRegularSourceCount();
    for (uint32_t distance = 1; distance + 1 < sent; ++distance) {
        // The second message may end the thread: its payload then has to end the register file.
        if (distance + second.Destination(0).span < first.Destination(0).span)
            continue;
        uint32_t shared = 0;
        bool isInTheWay = false;
        // The handle of the object comes first, and is copied for each message.
        for (uint32_t i = 1; i < wanted && distance + i < sent; ++i) {
            const SIRSource &value = second.Source(i), &other = first.Source(distance + i);
            shared += value.IsRegister() && value == other;
            isInTheWay |= value.IsRegister() && value != other;
        }
        if (shared >= 2 && !isInTheWay)
            return distance;
    }
    return 0;
}

void Overlay(CTranslationContext& context, SIRDestination& first, SIRDestination& second, uint32_t distance)
{
    first.reg = context.registers.Take(distance + second.span);
    second.reg = first.reg + distance;
}

} // namespace

void OverlayPayloads(CIRProgram& program)
{
    ForEachBlock(program, [&program](CBasicBlock& block) {
        CIRInstruction* previous = nullptr; // message, unless its payload overlies another
        for (CIRInstruction& ir : block.Instructions()) {
            if (ir.opcode != IROpcode::ScalarStageWrite)
                continue;
            const uint32_t distance = previous ? FindDistance(*previous, ir) : 0;
            if (distance != 0)
                Overlay(*program.context, previous->Destination(0), ir.Destination(0), distance);
            previous = distance != 0 ? nullptr : &ir;
        }
    });
}

} // namespace OXA
