/*
 * Turns the phases that a client declared into the instruction lists and declarations of kernel
 * programs. SHullPhase holds one declared phase and finds out whether its instances differ;
 * CHullPhase is a program to which phases are appended run by run. Examine must come before
 * Append, which relies on its flags, and Close ends the list with the subroutines that are called.
 * The number of an instance ends up in a temporary behind those of the client, and instructions
 * that read it are redirected there.
 */
#include "shader/hull_phase.h"

#include "il/declare_registers.h"
#include "il/instruction_fields.h"
#include "shader/hull_shader.h"
#include "shader/hull_subroutines.h"

namespace OXA {
namespace {

template <class Token>
bool IsInstanceId(const Token& token)
{
    return token.kind == ILRegister::ForkInstanceID || token.kind == ILRegister::JoinInstanceID;
}

// Adds the registers of one declaration to another that may already hold some, so that several
// phases merge into one program. The count is tested because the loop includes its upper end and
// would look at register 0 of an empty declaration.
template <class Declaration>
void TakeRegisters(const Declaration& from, Declaration& to)
{
    for (uint32_t reg = 0; from.GetCount() != 0 && reg <= from.GetMaxNumber(); ++reg) {
        if (!from.IsDeclared(reg))
            continue;
        to.Declare(reg);
        // Channels go over singly, since those of one register can differ in usage.
        for (const SHADER_CHANNEL channel : kChannels)
            if (Contains(from.GetMask(reg), channel))
                DeclareRegister(to, reg, from.GetUsage(reg, channel), MaskOf(channel));
        if (from.IsIndexed(reg))
            DeclareIndexed(to, reg, reg);
    }
}

} // namespace

ErrorCode SHullPhase::Initialize(SHADER_VERSION_TYPE version, const SShaderInputDescriptor& bindings)
{
    program = SShaderILState::Create(version, bindings);
    if (!program)
        return ErrorCode::OutOfMemory;
    ErrorCode status = program->CreateStageDeclarations(CHullShader::kRegisters, CHullShader::kRegisters);
    if (Ok(status))
        status = controlPoints.Create(CHullShader::kRegisters);
    if (Ok(status))
        status = patchConstants.Create(CHullShader::kRegisters);
    return Ok(status) ? patchOutputs.Create(CHullShader::kRegisters) : status;
}

// The list has to be unpacked before its instructions can be visited. Both flags are only turned
// on, so one reader in a called subroutine is enough to keep the instances distinct.
ErrorCode SHullPhase::Examine(HullSubroutines& subroutines)
{
    CShaderInstructionList& list = *program->mainProgram;
    const auto visit = [&](CShaderInstruction& il) {
        ForEachRegister(il, [&](const auto& token, int32_t) { readsInstance |= IsInstanceId(token); });
        for (uint32_t d = 0; d < il.GetNumDestinations(); ++d)
            writesViews |= il.GetDestinationRegister(d).kind == ILRegister::UAV;
    };
    Array<CShaderInstruction*> called;
    ErrorCode status = list.Unpack();
    for (uint32_t i = 0; i < list.GetInstructionCount() && Ok(status); ++i)
        if (CShaderInstruction* const il = list.GetInstruction(i))
            visit(*il);
        else
            status = Refused();
    if (Ok(status))
        status = subroutines.FindCalled(list, called);
    for (CShaderInstruction* const il : called)
        visit(*il);
    return status;
}

// A conditional return counts wherever it stands, a plain one only before the last place: in a
// list of five, index 4 is the ordinary end and index 2 is early. A missing instruction is taken
// for a plain return.
bool SHullPhase::ReturnsEarly() const
{
    const CShaderInstructionList& list = *program->mainProgram;
    for (uint32_t i = 0; i < list.GetInstructionCount(); ++i) {
        const CShaderInstruction* il = list.GetInstruction(i);
        const ILOpcode opcode = il ? il->GetHeader().opcode : ILOpcode::Return;
        if (opcode == ILOpcode::ReturnConditional ||
            (opcode == ILOpcode::Return && i + 1 != list.GetInstructionCount()))
            return true;
    }
    return false;
}

RefPtr<CHullPhase> CHullPhase::Create(const CShader& hull, SHullPhase::Kind kind, uint32_t temporaries)
{
    return Initialized(MakeRef<CHullPhase>(hull, kind, temporaries));
}

ErrorCode CHullPhase::Initialize()
{
    // The copied shader still refers to the program of the hull. That one is kept as the source of
    // the declarations while a new one takes its place, so that appended instructions do not land
    // in the hull's.
    const RefPtr<SShaderILState> shared = program;
    program = SShaderILState::Create(version, bindings);
    if (!program)
        return ErrorCode::OutOfMemory;
    ErrorCode status = program->CreateStageDeclarations(CHullShader::kRegisters, CHullShader::kRegisters);
    Merge(status, controlPoints.Create(CHullShader::kRegisters));
    Merge(status, patchConstants.Create(CHullShader::kRegisters));
    Merge(status, patchOutputs.Create(CHullShader::kRegisters));
    return Ok(status) ? program->CopyDeclarations(*shared) : status;
}

ErrorCode CHullPhase::Append(SHullPhase& phase, uint32_t instance, bool isLast)
{
    program->TakeRegistersOf(*phase.program);
    TakeRegisters(*phase.controlPoints, *controlPoints);
    TakeRegisters(*phase.patchConstants, *patchConstants);
    TakeRegisters(*phase.patchOutputs, *patchOutputs);

    CShaderInstructionList& from = *phase.program->mainProgram;
    CShaderInstructionList& to = *program->mainProgram;
    ErrorCode status = from.Unpack();
    // In front of each run, so that a program with several runs finds 0, then 1, in the same
    // temporary.
    if (Ok(status) && kind != SHullPhase::Kind::ControlPoints && phase.readsInstance)
        status = LoadInstance(instance);
    for (uint32_t i = 0; i < from.GetInstructionCount() && Ok(status); ++i) {
        CShaderInstruction* const il = from.GetInstruction(i);
        if (!il)
            return Refused();
        const ILOpcode opcode = il->GetHeader().opcode;
        ++instructions;
        waitsForOthers |= AwaitsControlPoints(il->GetHeader());
        callsInterfaces |= opcode == ILOpcode::InterfaceCall;
        // What follows may be another phase.
        if (kind != SHullPhase::Kind::ControlPoints && opcode == ILOpcode::Return &&
            i + 1 == from.GetInstructionCount())
            break;
        CShaderInstruction* added = nullptr;
        // Earlier runs copy, because later ones still need the phase's list: of three runs, 0 and
        // 1 copy and 2 moves.
        status = isLast ? to.MoveInstructionFromAndGet(from, i, added) : to.AddCheckedInstruction(*il, added);
        if (Ok(status) && phase.readsInstance)
            status = ReplaceInstanceId(*added);
    }
    if (isLast)
        from.GiveAway();
    return status;
}

ErrorCode CHullPhase::LoadInstance(uint32_t instance)
{
    // With client temporaries 0 to 4, temporaries_ is 5, and temporary 5 holds the number.
    program->temporaries->Declare(temporaries_);
    CShaderInstruction load;
    load.SetHeader(ILOpcode::Move);
    load.SetDestinationRegister(0, {ILRegister::Temporary, temporaries_});
    load.SetSourceRegister(0, {ILRegister::Immediate, 1});
    load.SetSourceImmediateValue(0, 0, &instance);
    return program->mainProgram->AddInstruction(load);
}

ErrorCode CHullPhase::ReplaceInstanceId(CShaderInstruction& il) const
{
    bool isReplaced = false;
    ForEachRegister(il, [&](auto& token, int32_t) {
        if (!IsInstanceId(token))
            return;
        token.kind = ILRegister::Temporary;
        token.number = temporaries_;
        isReplaced = true;
    });
    // Changed tokens have to be compiled again; other instructions stay as they are.
    return isReplaced ? il.Compile(version) : ErrorCode::Success;
}

// The called subroutines are looked up before anything is added. The return then keeps a patch
// program from running on into their bodies; in a control point program the client's own return is
// still there, as Append drops it only for the other kinds.
ErrorCode CHullPhase::Close(HullSubroutines& subroutines)
{
    CShaderInstructionList& list = *program->mainProgram;
    const auto add = [&](ILOpcode opcode) {
        CShaderInstruction il;
        il.SetHeader(opcode);
        return list.AddInstruction(il);
    };
    Array<CShaderInstruction*> called;
    ErrorCode status = subroutines.FindCalled(list, called);
    if (Ok(status) && kind != SHullPhase::Kind::ControlPoints)
        status = add(ILOpcode::Return);
    // Subroutines may use temporaries that the appended phases did not declare.
    for (uint32_t i = 0; i < temporaries_ && !called.Empty(); ++i)
        program->temporaries->Declare(i);
    for (CShaderInstruction* const il : called) {
        CShaderInstruction* added = nullptr;
        if (Ok(status))
            status = list.AddInstructionAndGet(*il, added);
        if (Ok(status))
            status = ReplaceInstanceId(*added);
        callsInterfaces |= il->GetHeader().opcode == ILOpcode::InterfaceCall;
    }
    return Ok(status) ? add(ILOpcode::EndProgram) : status;
}

bool CHullPhase::HasStageRegister(ILRegister registerKind, uint32_t number, bool isIndexed) const
{
    // With an index the number does not matter: constants and control points then need a declared
    // indexing, while patch outputs accept any index.
    switch (registerKind) {
    case ILRegister::PatchOutput:
        return isIndexed || patchOutputs->IsDeclared(number);
    case ILRegister::PatchConstant:
        return isIndexed ? patchConstants->HasIndexing() : patchConstants->IsDeclared(number);
    case ILRegister::OutputControlPoint:
        return isIndexed ? controlPoints->HasIndexing() : controlPoints->IsDeclared(number);
    default:
        return false;
    }
}

} // namespace OXA
