// Two methods for programs of Direct3D, of which the client chooses one when they are compiled already. The
// first one doubles temporary 0, the second one squares it.
//
//     DeclareMethods(program);
//     ...
//     CallMethod(program);
//     program.Add(Opcode::Ret);
//     AddMethods(program);
//     ...
//     ChooseMethod(client, SHADER_TYPE::Compute, *output, 1);
#pragma once

#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"

namespace OXA::TestTools {

inline void DeclareMethods(BytecodeProgram& program)
{
    for (const uint32_t body : {0, 1})
        program.Add(Opcode::DclFunctionBody, {}, {.words = {body}});
    for (const uint32_t table : {0, 1})
        program.Add(Opcode::DclFunctionTable, {}, {.words = {table, 1, table}});
    program.Add(Opcode::DclInterface, {}, {.words = {0, 1, 1u << 16 | 2, 0, 1}});
}

inline void CallMethod(BytecodeProgram& program)
{
    Append(program.Words(), {static_cast<uint32_t>(Opcode::InterfaceCall) | 5 << 24, 0});
    Append(program.Words(), Element(OperandType::Interface, 0, 0, 0));
}

inline void AddMethods(BytecodeProgram& program)
{
    const TokenList value = Swizzled(OperandType::Temp, 0);
    const TokenList result = Masked(OperandType::Temp, 0);
    program.Add(Opcode::Label, {MakeOperand(OperandType::FunctionBody, 0, {0})});
    program.Add(Opcode::Add, {result, value, value}).Add(Opcode::Ret);
    program.Add(Opcode::Label, {MakeOperand(OperandType::FunctionBody, 0, {1})});
    program.Add(Opcode::Mul, {result, value, value}).Add(Opcode::Ret);
}

inline void ChooseMethod(Direct3DClient& client, SHADER_TYPE stage, const SCompilerOutputCommon& output,
                         uint32_t method)
{
    const uint32_t words = 0;
    std::vector<Vec4>& rows = client.buffers[15];
    rows.resize(64);
    std::vector<uint32_t> callBuffer(4 * rows.size());
    EXPECT_TRUE(client.functions.updateCallBuffer[static_cast<uint32_t>(stage)](&output, 1, &method, &words,
                                                                                callBuffer.data()));
    std::memcpy(rows.data(), callBuffer.data(), callBuffer.size() * sizeof(uint32_t));
}

} // namespace OXA::TestTools
