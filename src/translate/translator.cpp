/*
 * Turns the instructions of one program function into IR at the end of a block. TranslateFunction
 * makes the function current, wraps a main one in prologue and epilogue, and lets
 * TranslateInstructions append what lies between. CompleteInstructions goes over what has
 * gathered, declares values that are first written in part, and cuts the block if it has a
 * builder; long functions pass through it several times. The denormal helpers stand apart and only
 * combine the program's wishes with what the generation offers.
 */
#include "translate/translator.h"

#include "declaration_codes.h"
#include "il/functions.h"
#include "il/il_state.h"
#include "il/opcode_table.h"
#include "ir/flat_list.h"
#include "ir/graph/flow_graph_builder.h"
#include "ir/program/translation_context.h"
#include "translate/ir_building.h"

#include <algorithm>

namespace OXA {
namespace {

bool ReadsCoherentUAV(const CShaderInstruction& il, const CShaderResourceDecl& uavs)
{
    // An indirect source may reach another UAV than the one it names, so it counts as coherent
    // without a look at the declaration.
    for (uint32_t i = 0; i < GetOpcodeNumSources(il.GetHeader()); ++i)
        if (const SShaderSourceRegisterToken& source = il.GetSourceRegister(i);
            source.kind == ILRegister::UAV && (source.hasIndirect || uavs.GetAccessCoherency(source.number)))
            return true;
    return false;
}

// Other threads write meanwhile what these read, maybe to end a loop: none of them stands for another one.
void KeepReads(CIRInstruction* first)
{
    for (CIRInstruction* ir = first; ir; ir = ir->next) {
        const auto memory = ir->GetResourceKind();
        ir->precise |= memory == ILRegister::UAV || memory == ILRegister::Pointer;
    }
}

} // namespace

bool CILTranslator::IsMainFunction() const
{
    // With no function current, the answer is that of the main one. Index 0 counts only for kinds
    // up to Forwarder, which depends on the order of the enum.
    return !currentFunction_ || currentFunction_->Kind() == ILFunctionKind::Entry ||
           (currentFunction_->Kind() <= ILFunctionKind::Forwarder && currentFunction_->Index() == 0);
}

uint32_t CILTranslator::GetCurrentFunctionId() const
{
    return currentFunction_ ? currentFunction_->Number() : 0;
}

ErrorCode CILTranslator::TranslateFunction(CShaderILFunction& function, CIRBlock& block)
{
    // Must be set first: IsMainFunction and GetCurrentFunctionId answer from it.
    currentFunction_ = &function;
    const bool isMain = IsMainFunction();
    ErrorCode status = isMain ? EmitPrologue(block) : ErrorCode::Success;
    if (Ok(status))
        status = TranslateInstructions(function, block);
    if (Ok(status) && isMain)
        status = EmitEpilogue(block);
    // Takes the instructions that did not fill a portion, together with the epilogue.
    return Ok(status) ? CompleteInstructions(block) : status;
}

ErrorCode CILTranslator::TranslateInstructions(CShaderILFunction& function, CIRBlock& block)
{
    CShaderInstructionList* program = function.GetInstructions();
    if (!program)
        return ErrorCode::OutOfMemory;
    constexpr uint32_t kHandedOn = 32; // together, while the first cache has them
    const uint32_t count = program->GetInstructionCount();
    const CShaderResourceDecl* const uavs = setup.program ? setup.program->uavs.Get() : nullptr;
    const bool isCoherent = uavs && HasCoherentView(*uavs);
    for (uint32_t i = 0; i < count; ++i) {
        const CShaderInstruction* il = program->GetInstruction(i);
        if (!il)
            return Refused(); // a rewrite took it out and put nothing in its place
        block.sourceIndex = il->GetILInstructionIndex();
        // Marks where the new IR will begin. It is null for an empty block, where the new IR
        // begins at the first instruction.
        CIRInstruction* const last = block.instructions.Last();
        ErrorCode status = TranslateInstruction(*il, block);
        // Runs before CompleteInstructions, which may hand the instructions to the builder, and
        // while the new ones are still the end of the list.
        if (isCoherent && ReadsCoherentUAV(*il, *uavs))
            KeepReads(last ? last->next : block.instructions.First());
        // Tested between program instructions: with 30 in the block and 5 more from the next one,
        // all 35 go on together.
        if (Ok(status) && block.builder && block.instructions.Count() >= kHandedOn)
            status = CompleteInstructions(block);
        if (!Ok(status))
            return status;
    }
    return ErrorCode::Success;
}

ErrorCode CILTranslator::CompleteInstructions(CIRBlock& block)
{
    ErrorCode status = ErrorCode::Success;
    for (CIRInstruction& instruction : block.instructions) {
        // Tied sources come first, because DeclareNewValues looks among the sources for one that
        // keeps the old content.
        instruction.AddTiedSources();
        Merge(status, DeclareNewValues(instruction, block));
        AssignSharedScratchRegisters(instruction, Context().sharedScratch, Context().translated);
    }
    return Ok(status) && block.builder ? block.builder->Cut() : status;
}

// An instruction that writes a part of a new value keeps the rest, which nobody has written. Without a
// declaration each of these would count as alive from the program's start.
ErrorCode CILTranslator::DeclareNewValues(CIRInstruction& instruction, CIRBlock& block)
{
    const Array<bool>& isNew = Context().isNew;
    for (const SIRDestination& destination : instruction.AllDestinations()) {
        if (!destination.IsRegister() || !isNew.Get(destination.reg))
            continue;
        // Clipped to the array: with 40 entries, register 38 and a span of 4, only 38 and 39 are
        // cleared.
        const uint32_t end = std::min(destination.reg + destination.span, isNew.Size());
        std::fill(isNew.begin() + destination.reg, isNew.begin() + end, false);
        const auto keepsRest = [&](const SIRSource& source) { return source.IsRegister(destination.reg); };
        // The marks are cleared by now even if no declaration follows, since a later partial write
        // keeps something that was written. An instruction that does not read its own destination
        // needs none.
        if (std::ranges::none_of(instruction.AllSources(), keepsRest))
            continue;
        RefPtr<CIRInstruction> declaration =
            CreateInstruction(block.home, IROpcode::DeclareRegister, 0, {.registers = destination.span});
        if (!declaration)
            return ErrorCode::OutOfMemory;
        declaration->Destination(0).reg = destination.reg;
        declaration->sourceIndex = instruction.sourceIndex;
        // Goes in front of the current instruction, so the loop in CompleteInstructions does not
        // come upon it.
        block.instructions.InsertBefore(&instruction, std::move(declaration));
    }
    return ErrorCode::Success;
}

uint32_t FindDenormModes(const STranslationSetup& setup, const IStageServices& stage,
                         OXA_FLOAT_DENORM_MODE mode)
{
    // Bit n for OXA_FLOAT_PRECISION n: whether the generation has a choice there.
    constexpr uint32_t kChoices[] = {0, 0b100, 0b100, 0b110, 0b111};
    // The entry of the generation masks what the program asked for: 0b011 with 0b110 leaves 0b010.
    // A generation needs an entry here, as the index is not checked.
    return stage.GetPrecisionsOfDenormMode(mode) & kChoices[static_cast<uint32_t>(setup.generation)];
}

void EmitDenormModeSetup(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir)
{
    const auto set = [&](IROpcode opcode, OXA_FLOAT_DENORM_MODE mode) {
        if (const uint32_t precisions = FindDenormModes(setup, stage, mode))
            ir.Op(opcode).NoMask().Src(IRValue::Immediate(precisions));
    };
    set(IROpcode::DenormModeFlush, OXA_FLOAT_DENORM_MODE::Flush);
    set(IROpcode::DenormModeKeep, OXA_FLOAT_DENORM_MODE::Keep);
}

} // namespace OXA
