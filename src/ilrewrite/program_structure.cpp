#include "ilrewrite/program_structure.h"

#include "device/compiler.h"
#include "il/nesting.h"
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "shader/shader.h"

namespace OXA {
namespace {

// Walks through the main program and hands each instruction to the functions that are open.
class FunctionSplitter
{
public:
    explicit FunctionSplitter(CShader& shader) : shader_(shader), program_(*shader.program) {}

    ErrorCode Run()
    {
        CShaderInstructionList& main = *program_.mainProgram;
        ErrorCode status = main.Unpack();
        const bool isKept = shader_.compiler->KeepsShaders();
        if (Ok(status) && isKept)
            status = main.SerializeInstructions();
        if (!Ok(status))
            return status;
        // The functions take the objects over.
        for (RefPtr<CShaderILFunctionList>& list : program_.functions)
            list.Reset();
        status = Open(ILFunctionKind::Main, 0);
        for (uint32_t i = 0; i < main.GetInstructionCount() && Ok(status); ++i)
            status = Take(main, i);
        if (Ok(status))
            status = Close(); // without an end instruction
        isKept ? main.Clear() : main.GiveAway();
        return status;
    }

private:
    ErrorCode Take(CShaderInstructionList& main, uint32_t i)
    {
        const CShaderInstruction* il = main.GetInstruction(i);
        if (!il)
            return CShaderInstructionList::kNoInstruction;
        const ILOpcode opcode = il->GetHeader().opcode;
        const bool isEnd = opcode == ILOpcode::EndProgram;
        const bool isLabel = IsFunctionLabel(opcode);
        ErrorCode status = isEnd || isLabel ? Close() : ErrorCode::Success;
        if (isLabel && Ok(status)) {
            status = OpenAt(*il);
            isCollecting_ = true;
        }
        if (isEnd || !isCollecting_ || !Ok(status))
            return status;
        status = Append(main, i);
        Merge(status, constructs_.Enter(opcode));
        const ReturnOpcodes returns = ReturnsOf(open_.Back()->Kind());
        hasReturn_ |= opcode == returns.plain || opcode == returns.conditional ||
                      opcode == ILOpcode::Kind5FunctionReturn;
        jumps_ |= opcode == ILOpcode::Jump || opcode == ILOpcode::JumpConditional;
        // What follows the return is no part of the function, unless a jump leads there.
        if ((opcode == ILOpcode::Return || opcode == ILOpcode::InterfaceBodyReturn) && constructs_.Empty())
            isCollecting_ = jumps_;
        return status;
    }

    ErrorCode Open(ILFunctionKind kind, uint32_t number)
    {
        const auto function =
            CShaderILFunction::Create(shader_.version, kind, number, shader_.locations.Get());
        return function ? open_.PushBack(function) : ErrorCode::OutOfMemory;
    }

    ErrorCode OpenAt(const CShaderInstruction& label)
    {
        ErrorCode status;
        if (label.GetHeader().opcode == ILOpcode::InterfaceBodyLabel) {
            // These clients have no interfaces, and so no tables that could share a body.
            const COMPILER_CLIENT_TYPE client = shader_.compiler->client;
            const bool hasInterfaces =
                client != COMPILER_CLIENT_TYPE::Direct3D9 && client != COMPILER_CLIENT_TYPE::OpenCL;
            status = program_.CreateBodyFunctions(label.GetLabel(), shader_.locations.Get(),
                                                  hasInterfaces ? 4096 : 1, open_);
        } else {
            status = Open(label.GetHeader().opcode == ILOpcode::Label ? ILFunctionKind::Subroutine
                                                                      : ILFunctionKind::Shared,
                          label.GetLabel());
        }
        return status;
    }

    // The last function takes the instruction over, the others get copies.
    ErrorCode Append(CShaderInstructionList& main, uint32_t i)
    {
        for (const RefPtr<CShaderILFunction>& function : open_) {
            CShaderInstructionList* body = function->GetInstructions();
            if (!body)
                return ErrorCode::OutOfMemory;
            CILEmitter emit(*body, shader_.version);
            if (function == open_.Back())
                emit.Move(main, i);
            else
                emit.Copy(*main.GetInstruction(i));
            if (!emit)
                return emit.Status();
            CShaderInstruction& added = *body->GetInstruction(body->GetInstructionCount() - 1);
            added.GetHeader().reserved = 0; // for marks of the compiler's own, whatever clients have there
            // Such loops may end at the head of a second round, which needs what the first one wrote.
            added.SetIsSinglePassLoop(false);
            if (added.GetHeader().opcode == ILOpcode::InterfaceBodyLabel)
                added.SetLabel(function->Number());
        }
        return ErrorCode::Success;
    }

    // The program may end without a return. A subroutine would run on into what lies behind it.
    bool IsWhole() const
    {
        return constructs_.Empty() &&
               (hasReturn_ || open_.Empty() || open_.Back()->Kind() == ILFunctionKind::Main);
    }

    ErrorCode Close()
    {
        ErrorCode status = AcceptIf(IsWhole());
        for (const RefPtr<CShaderILFunction>& function : open_)
            Merge(status, program_.AddFunction(function));
        open_.Clear();
        isCollecting_ = false; // up to the next label
        hasReturn_ = false;
        jumps_ = false;
        return status;
    }

    CShader& shader_;
    SShaderILState& program_;
    Array<RefPtr<CShaderILFunction>> open_; // several for the copies of an interface's body
    bool isCollecting_ = true;
    bool hasReturn_ = false;
    bool jumps_ = false; // between labels
    ILOpenConstructs constructs_;
};

// Those with a condition have no form for shared functions, and neither have interfaces.
ErrorCode ConvertSubroutine(CShaderILFunction& function)
{
    const bool isMain = function.Kind() == ILFunctionKind::Main;
    uint32_t label = 0;
    return ForEachInstruction(function, [&](CShaderInstruction& il) {
        SShaderOpcodeToken& header = il.GetHeader();
        switch (header.opcode) {
        case ILOpcode::Call:
            header.opcode = ILOpcode::Kind5FunctionCall;
            return ErrorCode::Success;
        case ILOpcode::Label:
            header.opcode = ILOpcode::Kind5FunctionLabel;
            label = il.GetLabel();
            function.SetKind(ILFunctionKind::Shared);
            return ErrorCode::Success;
        case ILOpcode::Return:
            if (!isMain) {
                header.opcode = ILOpcode::Kind5FunctionReturn;
                il.SetLabel(label);
            }
            return ErrorCode::Success;
        case ILOpcode::Kind5FunctionCall:
        case ILOpcode::Kind5FunctionLabel:
        case ILOpcode::Kind5FunctionReturn:
            return ErrorCode::Success;
        default: {
            const bool isOther =
                IsCall(header.opcode) || IsFunctionLabel(header.opcode) || IsReturn(header.opcode);
            return AcceptIf(!isOther);
        }
        }
    });
}

} // namespace

ErrorCode FillILInstructionIndices(SShaderILState& program)
{
    constexpr uint32_t kNone = CShaderInstruction::kNoILInstructionIndex;
    CShaderInstructionList& main = *program.mainProgram;
    const ErrorCode status = main.Unpack();
    for (uint32_t i = 1; Ok(status) && i < main.GetInstructionCount(); ++i) {
        CShaderInstruction* il = main.GetInstruction(i);
        const CShaderInstruction* before = main.GetInstruction(i - 1);
        if (il && before && il->GetILInstructionIndex() == kNone)
            il->SetILInstructionIndex(before->GetILInstructionIndex() + 1);
    }
    return status;
}

ErrorCode SplitFunctions(CShader& shader) { return FunctionSplitter(shader).Run(); }

ErrorCode ConvertSubroutines(SShaderILState& program)
{
    if (program.GetMainFunction()->Calls().reachesRecursion)
        return Refused();
    // They move on to another list, and the main function stays. What was inlined everywhere goes: programs
    // that call nothing are optimised further.
    const RefPtr<CShaderILFunctionList> functions =
        std::exchange(program.FunctionsOf(ILFunctionKind::Main), nullptr);
    for (uint32_t i = 0; i < functions->Size(); ++i) {
        CShaderILFunction* function = functions->GetFunction(i);
        if (!function->Calls().reachable)
            continue;
        ErrorCode status = ConvertSubroutine(*function);
        if (Ok(status))
            status = program.AddFunction(RefPtr(function));
        if (!Ok(status))
            return status;
    }
    return ErrorCode::Success;
}

} // namespace OXA
