// The program of a shader: its functions, and what its instructions make of the declarations.
#include "il/il_state.h"
#include "il/instruction_fields.h"

namespace OXA {
namespace {

using Fields = ILInstructionFields;

// Visits the main program with its instructions as objects. Fails where a rewrite left a gap.
template <class Visit>
ErrorCode ForEachInstruction(CShaderInstructionList& program, const Visit& visit)
{
    // Needed first, because the loop asks for instructions as objects.
    const ErrorCode status = program.Unpack();
    if (!Ok(status))
        return status;
    for (uint32_t i = 0; i < program.GetInstructionCount(); ++i) {
        CShaderInstruction* instruction = program.GetInstruction(i);
        // Instructions before the gap have been visited already, so a failing rewrite can leave
        // the program partly changed.
        if (!instruction)
            return Refused();
        visit(*instruction);
    }
    return ErrorCode::Success;
}

// Leaves the channels of a register that `isWanted` names. A declaration's masks only grow, unless they
// start over.
template <class Declaration, class IsWanted>
bool KeepChannels(Declaration& declaration, uint32_t reg, const IsWanted& isWanted)
{
    const SHADER_MASK old = declaration.GetMask(reg);
    SHADER_MASK kept = SHADER_MASK::None;
    for (uint32_t i = 0; i < kChannelCount; ++i)
        if (const auto channel = static_cast<SHADER_CHANNEL>(i); Contains(old, channel) && isWanted(channel))
            kept = kept | MaskOf(channel);
    // An unchanged mask is left alone. With xyzw declared and x and z wanted, the mask is emptied
    // and then set to xz.
    if (kept != old) {
        declaration.SetMask(reg, SHADER_MASK::None);
        declaration.SetMask(reg, kept);
    }
    // Tells the caller whether anything remains; dropping an empty register is left to the caller.
    return kept != SHADER_MASK::None;
}

// The masks used for pruning hold one bit per register in 32 bits, so registers from 32 on are
// never pruned.
constexpr uint32_t kMaskedRegisters = 32;

} // namespace

// Fixes which list holds which kind. Index 0 is also read directly by GetMainFunction and
// GetNextFunctionNumber, so its meaning must not move.
RefPtr<CShaderILFunctionList>& SShaderILState::FunctionsOf(ILFunctionKind kind)
{
    switch (kind) {
    case ILFunctionKind::InterfaceBody:
        return functions[1];
    case ILFunctionKind::Entry:
        return functions[2];
    case ILFunctionKind::Shared:
        return functions[3];
    default:
        return functions[0];
    }
}

ErrorCode SShaderILState::AddFunction(const RefPtr<CShaderILFunction>& function)
{
    // Bound by reference, so that a list created below is stored in the state and not in a local.
    RefPtr<CShaderILFunctionList>& list = FunctionsOf(function->Kind());
    if (!list)
        list = CShaderILFunctionList::Create();
    return list ? list->AddFunction(function) : ErrorCode::OutOfMemory;
}

CShaderILFunction* SShaderILState::FindFunction(ILFunctionKind kind, uint32_t number)
{
    const RefPtr<CShaderILFunctionList>& list = FunctionsOf(kind);
    return list ? list->FindFunction(number) : nullptr;
}

CShaderILFunction* SShaderILState::GetMainFunction() const
{
    // The main function is whichever was added first to list 0, so it has to be added before other
    // functions of that list.
    return functions[0] ? functions[0]->GetFunction(0) : nullptr;
}

uint32_t SShaderILState::GetNextFunctionNumber() const
{
    // Looks at list 0 alone. With no function there the result is 1, and with numbers 0 and 4 it
    // is 5.
    uint32_t highest = 0;
    for (uint32_t i = 0; functions[0] && i < functions[0]->Size(); ++i)
        highest = std::max(highest, functions[0]->GetFunction(i)->Number());
    return highest + 1;
}

bool SShaderILState::HasReachableSubroutines() const
{
    const CShaderILFunction* main = GetMainFunction();
    // Goes through the lists of all kinds and leaves out the main function itself. The answer is
    // as good as the `reachable` marks, which must be set beforehand.
    for (const RefPtr<CShaderILFunctionList>& list : functions)
        for (uint32_t i = 0; list && i < list->Size(); ++i)
            if (const CShaderILFunction* function = list->GetFunction(i);
                function != main && function->Calls().reachable)
                return true;
    return false;
}

ErrorCode SShaderILState::PackFunctions()
{
    ErrorCode status = ErrorCode::Success;
    // The inner loop stops at the first failure; functions packed before it stay packed.
    for (const RefPtr<CShaderILFunctionList>& list : functions)
        for (uint32_t i = 0; list && i < list->Size() && Ok(status); ++i)
            status = list->GetFunction(i)->Pack();
    return status;
}

// Feeds `inputs` with the channels that the main program reads and whether it reads them at
// reduced precision.
ErrorCode SShaderILState::RecordInputUses()
{
    return ForEachInstruction(*mainProgram, [&](const CShaderInstruction& instruction) {
        const auto visit = [&](const auto& select) {
            const auto& field = select(instruction);
            // The visitor is handed fields of several types. The compile-time test drops those
            // that are no source token and would have no `kind` or `Swizzle`.
            if constexpr (std::is_same_v<decltype(field), const SShaderSourceRegisterToken&>)
                if (field.kind == ILRegister::Input)
                    inputs->AddUse(field.number, field.Swizzle(), field.precision != ILPrecision::Full);
        };
        // Destinations count as well: an input can serve as the index of an indirectly addressed
        // destination.
        for (uint32_t i = 0; i < GetOpcodeNumDestinations(instruction.GetHeader()); ++i)
            Fields::VisitDestination(instruction, i, visit);
        for (uint32_t i = 0; i < Fields::NumSources(instruction); ++i)
            Fields::VisitSource(instruction, i, visit);
    });
}

ErrorCode SShaderILState::ApplyPartialPrecision()
{
    return ForEachInstruction(*mainProgram, [&](CShaderInstruction& instruction) {
        // The compound assignment evaluates its right side each time. A short-circuiting form
        // would stop processing instructions after the first that uses reduced precision.
        if (!OpcodeUsesSampler(instruction.GetHeader()))
            use.usesPrecision |= instruction.ProcessPartialPrecision();
    });
}

ErrorCode SShaderILState::ResetPrecision()
{
    // ApplyPartialPrecision sets this flag when an instruction reports a use; without one the walk
    // is saved.
    if (!use.usesPrecision)
        return ErrorCode::Success;
    const ErrorCode status = ForEachInstruction(
        *mainProgram, [](CShaderInstruction& instruction) { instruction.ResetPrecision(); });
    // Cleared even when the walk fails, so a second call does not try again.
    use.usesPrecision = false;
    return status;
}

void SShaderILState::PruneOutputs()
{
    // GetMaxNumber is inclusive, hence the one added. The cap keeps the shifts by `reg` below 32.
    const uint32_t end = std::min(outputs->GetMaxNumber() + 1, kMaskedRegisters);
    for (uint32_t reg = 0; reg < end; ++reg) {
        if (!outputs->IsDeclared(reg))
            continue;
        // `consumedOutputs` has one mask per channel with a bit per register: y of register 5 is
        // bit 5 of the second mask. Channels that hardware reads stay regardless of that bit. The
        // mask shrinks even where the register itself is kept below.
        const bool isRead = KeepChannels(*outputs, reg, [&](SHADER_CHANNEL channel) {
            return (consumedOutputs[static_cast<uint32_t>(channel)] >> reg & 1) != 0 ||
                   IsReadByHardware(outputs->GetUsage(reg, channel));
        });
        if (isRead || (keptOutputs >> reg & 1))
            continue;
        // With relative addressing, removing one register could pull away a target of an index, so
        // the register stays declared and is only marked as internal.
        if (use.indexesOutputs || use.offsetsOutputs) // which could reach any of them
            internalOutputs |= 1u << reg;
        else
            outputs->UnDeclare(reg);
    }
}

// Simpler than PruneOutputs: a channel stays if its bit in `readChannels` is set, and an input
// with none left is removed. System values get no exception.
void SShaderILState::PruneInputs(const uint32_t (&readChannels)[kChannelCount])
{
    const uint32_t end = std::min(inputs->GetMaxNumber() + 1, kMaskedRegisters);
    for (uint32_t reg = 0; reg < end; ++reg) {
        if (!inputs->IsDeclared(reg))
            continue;
        const bool remains = KeepChannels(*inputs, reg, [&](SHADER_CHANNEL channel) {
            return (readChannels[static_cast<uint32_t>(channel)] >> reg & 1) != 0;
        });
        if (!remains)
            inputs->UnDeclare(reg);
    }
}

} // namespace OXA
