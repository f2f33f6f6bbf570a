// From a bytecode program to the input language: fills a new shader object with what the program declares and
// does.
//
//     status = TranslateBytecode(program, *shader);
//
// Declarations that all stages share are in declarations.cpp, those of single stages in
// stage_declarations.cpp, instructions in instructions.cpp and their operands in operands.cpp.
#pragma once

#include "frontend/d3d10/pending_registers.h"
#include "frontend/d3d10/reader.h"
#include "shader/shader.h"

#include <span>

namespace OXA::Bytecode {

// Fails for a program of another stage, and for one that makes no sense.
ErrorCode TranslateBytecode(const uint32_t* program, CShader& shader);

SHADER_USAGE UsageOf(uint32_t systemValue);
SHADER_RESOURCE_TYPE ResourceTypeOf(uint32_t dimension);
ILRegister RegisterKindOf(OperandType type);

class Translator
{
public:
    Translator(const uint32_t* program, CShader& shader) : reader_(program), shader_(shader) {}
    virtual ~Translator() = default;

    ErrorCode Run();

protected:
    // --- Stages take the declarations that mean something else there.
    virtual ErrorCode Declare(const Instruction& instruction);
    // For inputs and outputs, once all pieces of a register are known.
    virtual void FlushRegisters();
    virtual uint32_t ScratchTemporary();
    virtual ErrorCode Synchronize(const Instruction& instruction);

    ErrorCode Add(CShaderInstruction& instruction);
    ErrorCode KeepOffsets(CShaderInstruction& il);
    ErrorCode DeclareTemporaries(uint32_t count);
    ErrorCode DeclareImmediateConstants(std::span<const uint32_t> values);
    ErrorCode DeclareIndexRange(const Instruction& instruction, uint32_t index);
    SResourceProperties ResourceOf(const Instruction& instruction) const;

    // Of the first operand, which names what is declared.
    static uint32_t RegisterOf(const Instruction& instruction, uint32_t index = 0)
    {
        return instruction.operands[0].indices[index].immediate;
    }
    static SHADER_MASK ChannelsOf(const Instruction& instruction);
    static PendingRegisters::Group GroupOf(const Instruction& instruction,
                                           SHADER_USAGE usage = SHADER_USAGE::None,
                                           SHADER_INTERPOLATION_MODE mode = SHADER_INTERPOLATION_MODE::Linear)
    {
        return {usage, ChannelsOf(instruction), mode};
    }
    // A system value stands behind the operand.
    static SHADER_USAGE SystemValueOf(const Instruction& instruction)
    {
        return UsageOf(instruction.words[0] & 0xFFFF);
    }

    Reader reader_;
    CShader& shader_;
    PendingRegisters inputs_;
    PendingRegisters outputs_;
    // The program's own; one more is declared for values that nobody wants.
    uint32_t temporaries_ = 0;
    bool hasTemporaries_ = false;
    bool isInSubroutine_ = false;
    bool isInFunctionBody_ = false;

private:
    SRegisterRange RangeOf(const Instruction& instruction) const;
    void FillHoles();

    // --- instructions.cpp
    ErrorCode MoveIndices(Instruction& instruction);
    ErrorCode Translate(const Instruction& instruction);
    ErrorCode TranslateAs(const Instruction& instruction, ILOpcode opcode);
    ErrorCode TranslateLabel(const Instruction& instruction);
    ErrorCode TranslateInterfaceCall(const Instruction& instruction);

    // --- operands.cpp
    void ConvertDestination(const Instruction& instruction, uint32_t operand, CShaderInstruction& il,
                            uint32_t index);
    ErrorCode ConvertSource(const Instruction& instruction, uint32_t operand, CShaderInstruction& il,
                            uint32_t index);

    bool hasCallBuffer_ = false;
};

} // namespace OXA::Bytecode
