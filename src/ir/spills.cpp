#include "ir/spills.h"

#include "ir/classes/factories.h"
#include "ir/program/ir_program.h"
#include "ir/program/translation_context.h"

namespace OXA {

SScratchHeader ScratchHeaderOf(const CIRProgram& program)
{
    // Scratch messages may have a copy of the thread's header, so that the header itself can move.
    CTranslationContext& context = *program.context;
    const bool hasCopy = context.scratchHeader != kUnassignedRegister;
    return {.first = hasCopy ? context.scratchHeader : context.threadHeader(),
            .registers = program.path.simdMode == 4 ? 2u : 1u};
}

bool LacksScratchHeader(const CIRProgram& program)
{
    const CTranslationContext& context = *program.context;
    return context.scratch.spills != 0 && context.scratchHeader == context.headerPlace &&
           program.subject.stage == SHADER_TYPE::Compute &&
           program.home.hardware.Has(AdapterFeature::CrowdsScratch);
}

RefPtr<CIRInstruction> CreateScratchHeader(CIRProgram& program)
{
    CTranslationContext& context = *program.context;
    RefPtr<CIRInstruction> header = CreateInstruction(program.home, IROpcode::ScalarScratchHeader, 8, {});
    if (!header)
        return {};
    header->noMask = true;
    header->Source(0).reg = ScratchHeaderOf(program).first;
    header->Destination(0).reg = context.scratchHeader = program.NewRegister(1);
    return header;
}

namespace {

RefPtr<CIRInstruction> CreateScratchMessage(CIRProgram& program, IROpcode opcode, const SScratchMove& move)
{
    const SScratchHeader header = ScratchHeaderOf(program);
    RefPtr<CIRInstruction> message = CreateInstruction(
        program.home, opcode, move.width,
        {.registers = header.registers, .blockRegisters = move.registers, .data = move.data});
    if (!message)
        return {};

    message->Source(0).reg = header.first;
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
