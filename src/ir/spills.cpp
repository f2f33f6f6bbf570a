#include "ir/spills.h"

#include "ir/classes/factories.h"
#include "ir/program/ir_program.h"
#include "ir/program/translation_context.h"

namespace OXA {
namespace {

RefPtr<CIRInstruction> CreateScratchMessage(CIRProgram& program, IROpcode opcode, const SScratchMove& move)
{
    const uint32_t headerRegisters = program.path.simdMode == 4 ? 2 : 1;
    RefPtr<CIRInstruction> message = CreateInstruction(
        program.home, opcode, move.width,
        {.registers = headerRegisters, .blockRegisters = move.registers, .data = move.data});
    if (!message)
        return {};

    // Scratch messages may have a copy of the thread's header, so that the header itself can move.
    CTranslationContext& context = *program.context;
    const bool hasCopy = context.scratchHeader != kUnassignedRegister;
    message->Source(0).reg = hasCopy ? context.scratchHeader : context.threadHeader();
    message->Source(message->SourceCount() - 1).MakeImmediate(move.place);
    return message;
}

} // namespace

RefPtr<CIRInstruction> CreateSpill(CIRProgram& program, const SScratchMove& move)
{
    RefPtr<CIRInstruction> spill = CreateScratchMessage(program, IROpcode::ScratchSpill, move);
    if (spill) {
        spill->Source(1).reg = move.reg;
        spill->channelGroup = move.channelGroup;
        spill->noMask = move.noMask;
    }
    return spill;
}

RefPtr<CIRInstruction> CreateFill(CIRProgram& program, const SScratchMove& move)
{
    RefPtr<CIRInstruction> fill = CreateScratchMessage(program, IROpcode::ScratchFill, move);
    if (fill) {
        fill->Destination(0).reg = move.reg;
        fill->noMask = true; // what a disabled channel gets back is its old value
    }
    return fill;
}

} // namespace OXA
