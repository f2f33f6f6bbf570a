#include "passes/late/use_accumulator.h"

#include "ir/classes/alu/scalar_alu/scalar_alu.h"
#include "ir/graph/feature_flags.h"
#include "ir/values/operand_queries.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

using enum IROpcode;

// Known to leave the accumulator alone. Integer products, divisions and messages with headers use it.
bool SparesAccumulator(const CIRInstruction& ir)
{
    constexpr IROpcode kPlain[] = {
        ScalarMove,      ScalarNot,        ScalarAnd,         ScalarOr,        ScalarShiftRightSigned,
        ScalarShiftLeft, ScalarShiftRight, ScalarXor,         ScalarAdd,       ScalarMultiply,
        ScalarAddS32,    ScalarAddU32,     ScalarMultiplyAdd, ScalarSelect,    ScalarMaximum,
        ScalarMinimum,   ScalarCompare,    ScalarCompareS32,  ScalarCompareU32};
    return std::ranges::find(kPlain, ir.opcode) != std::end(kPlain) && !ir.IsPredicated();
}

// Makes the value an addition's first source, which alone can be the accumulator. False if it can't be.
bool PutFirst(CIRInstruction& ir, uint32_t reg)
{
    if (ir.opcode != ScalarAdd || ir.HasTypedOperand() || ir.IsPredicated() || ir.IsSourceMarked(0) ||
        ir.Source(0).IsRegister(reg) == ir.Source(1).IsRegister(reg))
        return false;
    const uint32_t read = ir.Source(0).IsRegister(reg) ? 0 : 1;
    if (ir.Source(read).elementSelected || ir.Source(read).quadReplicated || ir.Source(1 - read).isImmediate)
        return false;
    if (read == 1)
        std::swap(ir.Source(0), ir.Source(1));
    return true;
}

} // namespace

// Whether all users of the result stand behind it in the block, before `taken` and whatever destroys it.
bool CUseAccumulatorPass::FindReaders(const CIRInstruction& producer, const CIRInstruction* taken)
{
    constexpr uint32_t kMostReaders = 8;
    const uint32_t reg = producer.Destination(0).reg;
    readers_.Clear();
    if (!chains.HasUses(reg) || chains.HasMoreUsesThan(reg, kMostReaders))
        return false;
    const uint32_t users = chains.CountUses(reg);
    for (CIRInstruction* ir = producer.next; ir && readers_.Size() < users; ir = ir->next) {
        if (chains.IsUser(reg, *ir)) {
            if (ir->width != producer.width || ir->channelGroup != producer.channelGroup ||
                !PutFirst(*ir, reg) || !Check(readers_.PushBack(ir)))
                return false;
        }
        if (ir == taken || !SparesAccumulator(*ir))
            break;
    }
    return readers_.Size() == users;
}

bool CUseAccumulatorPass::Keep(CIRInstruction& producer)
{
    chains.Unregister(producer);
    producer.SetImplicitDestination(true);
    producer.Destination(0).span = 0;
    if (!Check(chains.Register(producer)))
        return false;
    for (CIRInstruction* reader : readers_) {
        chains.EndUseOfSource(*reader, 0);
        ReadAccumulator(*reader, 0);
    }
    CountChange();
    return true;
}

void CUseAccumulatorPass::VisitBlock(CBasicBlock& block)
{
    const CIRInstruction* taken = nullptr; // writes the next value that stays in the accumulator
    for (CIRInstruction* ir = block.Instructions().Last(); ir && Ok(Status()); ir = ir->previous)
        if (MayStayInAccumulator(*ir) && !ir->IsPredicated() && ir->Destination(0).IsRegister() &&
            FindReaders(*ir, taken) && Keep(*ir))
            taken = ir;
}

} // namespace OXA
