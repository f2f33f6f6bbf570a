/*
 * Drives the translation of a bytecode program into a shader object. Run reads one instruction at
 * a time and gives it either to Declare or to the steps that move its indices and translate it.
 * Pieces of input and output registers collect in inputs_ and outputs_ until FlushRegisters hands
 * them to the shader. Add flushes them before it appends an instruction, so that an instruction
 * finds its registers declared.
 */
#include "frontend/d3d10/translator.h"

#include "device/compiler.h"

namespace OXA::Bytecode {
namespace {

// The ranges depend on the numeric order of Opcode: a value placed inside one of them counts as a
// declaration and never reaches Translate.
bool IsDeclaration(Opcode opcode)
{
    using enum Opcode;
    return opcode == CustomData || opcode == DclGsInstanceCount ||
           (opcode >= DclResource && opcode <= DclGlobalFlags) ||
           (opcode >= HsDecls && opcode <= HsJoinPhase) ||
           (opcode >= DclStream && opcode <= DclResourceStructured);
}

} // namespace

ErrorCode Translator::Run()
{
    SShaderILState& program = *shader_.program;
    if (shader_.compiler->flags.Has(Workaround::NoRefactoring))
        program.forbidsRefactoring = true;
    ErrorCode status = ErrorCode::Success;
    Instruction instruction;
    while (Ok(status) && !reader_.AtEnd()) {
        status = reader_.Read(instruction);
        if (!Ok(status))
            break;
        if (IsDeclaration(instruction.Code())) {
            status = Declare(instruction);
            continue;
        }
        status = shader_.BeginSourceInstruction();
        // MoveIndices may change the instruction, so it has to run before Translate, which sees
        // the result.
        if (Ok(status))
            status = MoveIndices(instruction);
        if (Ok(status))
            status = Translate(instruction);
    }
    if (!Ok(status))
        return status;
    // Registers that are still pending would look like holes to FillHoles, so they are declared
    // first.
    FlushRegisters();
    if (shader_.stage != SHADER_TYPE::Compute)
        FillHoles();
    CShaderInstruction end;
    end.SetHeader(ILOpcode::EndProgram);
    status = Add(end);
    shader_.locations->Finalize();
    return status;
}

// The stages before and behind count all registers up to the last one.
void Translator::FillHoles()
{
    SShaderILState& program = *shader_.program;
    CShaderInputDecl& inputs = *program.inputs;
    // If the bound is 3 and only inputs 0 and 2 are declared, input 1 is declared here with an
    // empty mask.
    for (uint32_t reg = 0; reg < inputs.GetMaxNumber(); ++reg) {
        if (inputs.IsDeclared(reg))
            continue;
        inputs.Declare(reg);
        inputs.SetMask(reg, SHADER_MASK::None);
        inputs.SetInterpolationMode(reg, SHADER_INTERPOLATION_MODE::Constant);
    }
    CShaderInOutDecl& outputs = *program.outputs;
    for (uint32_t reg = 0; reg < outputs.GetMaxNumber(); ++reg)
        if (!outputs.IsDeclared(reg))
            outputs.Declare(reg);
}

void Translator::FlushRegisters()
{
    inputs_.Flush([&](uint32_t reg, const PendingRegisters::Group& group) {
        shader_.DeclareInput(reg, group.usage, group.channels);
    });
    outputs_.Flush([&](uint32_t reg, const PendingRegisters::Group& group) {
        shader_.DeclareOutput(reg, group.usage, group.channels);
    });
}

ErrorCode Translator::Add(CShaderInstruction& instruction)
{
    FlushRegisters();
    // Without a declaration of temporaries before the first instruction, the program has none of
    // its own, but the extra one is still declared.
    ErrorCode status = hasTemporaries_ ? ErrorCode::Success : DeclareTemporaries(0);
    return Ok(status) ? shader_.AddInstruction(instruction) : status;
}

ErrorCode Translator::DeclareTemporaries(uint32_t count)
{
    constexpr uint32_t kMostTemporaries = 4096; // that a program may have
    if (count > kMostTemporaries)
        return Refused();
    temporaries_ = count;
    hasTemporaries_ = true;
    CShaderDecl& temporaries = *shader_.Current().temporaries;
    temporaries.Declare(0);
    // A count of 5 gives the program 0 to 4 and leaves 5 as the extra one, which ScratchTemporary
    // returns. With a count of 0 both calls name register 0.
    temporaries.Declare(count);
    return ErrorCode::Success;
}

uint32_t Translator::ScratchTemporary()
{
    // The status can be dropped, as only a count above the limit is refused.
    if (!hasTemporaries_)
        (void)DeclareTemporaries(0);
    return temporaries_;
}

} // namespace OXA::Bytecode
