#include "ir/spills.h"

#include "ir/classes/factories.h"
#include "ir/graph/basic_block.h"
#include "ir/program/ir_program.h"
#include "ir/program/translation_context.h"
#include "translate/translator.h"

namespace OXA {
namespace {

RefPtr<CIRInstruction> CreateScratchMessage(CILTranslator& translator, const SIRHome& home, IROpcode opcode,
                                            const SScratchMove& move)
{
    ++translator.counters.spillsAndFills;
    const uint32_t headerRegisters = translator.GetSimdMode() == 4 ? 2 : 1;
    RefPtr<CIRInstruction> message = CreateInstruction(home, opcode, move.width,
                                                       {.registers = headerRegisters,
                                                        .blockRegisters = move.registers,
                                                        .spillsInPlace = move.inPlace,
                                                        .data = move.data});
    if (!message)
        return {};

    // Scratch messages may have a copy of the thread's header, so that the header itself can move.
    CTranslationContext& context = translator.Context();
    const bool hasCopy = context.scratchHeader != kUnassignedRegister;
    message->Source(0).reg = hasCopy ? context.scratchHeader : context.threadHeader();
    message->Source(message->SourceCount() - 1).MakeImmediate(move.place);
    return message;
}

} // namespace

RefPtr<CIRInstruction> CreateSpill(CILTranslator& translator, const SIRHome& home, const SScratchMove& move)
{
    RefPtr<CIRInstruction> spill = CreateScratchMessage(translator, home, IROpcode::ScratchSpill, move);
    if (spill) {
        spill->Source(1).reg = move.reg;
        spill->channelGroup = move.channelGroup;
        spill->noMask = move.noMask;
    }
    return spill;
}

RefPtr<CIRInstruction> CreateFill(CILTranslator& translator, const SIRHome& home, const SScratchMove& move)
{
    RefPtr<CIRInstruction> fill = CreateScratchMessage(translator, home, IROpcode::ScratchFill, move);
    if (fill) {
        fill->Destination(0).reg = move.reg;
        fill->noMask = true; // what a disabled channel gets back is its old value
    }
    return fill;
}

ErrorCode InsertSpill(CILTranslator& translator, CBasicBlock& block, CIRInstruction* before,
                      const SScratchMove& move)
{
    RefPtr<CIRInstruction> spill = CreateSpill(translator, block.graph->program.home, move);
    if (!spill)
        return ErrorCode::OutOfMemory;
    RenumberDestinations(*spill, translator.Context().registers);
    if (before)
        spill->sourceIndex = before->sourceIndex;
    return block.InsertInstructionBefore(before, std::move(spill));
}

} // namespace OXA
