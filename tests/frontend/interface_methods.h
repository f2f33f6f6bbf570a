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

inline void DeclareInterface(BytecodeProgram& program, uint32_t first, uint32_t interfaces,
                             const std::vector<uint32_t>& tables, uint32_t methods = 1)
{
    std::vector<uint32_t> words = {first, methods, interfaces << 16 | static_cast<uint32_t>(tables.size())};
    words.insert(words.end(), tables.begin(), tables.end());
    program.Add(Opcode::DclInterface, {}, {.words = words});
}

inline void DeclareTables(BytecodeProgram& program)
{
    for (const uint32_t body : {0, 1})
        program.Add(Opcode::DclFunctionBody, {}, {.words = {body}});
    for (const uint32_t table : {0, 1})
        program.Add(Opcode::DclFunctionTable, {}, {.words = {table, 1, table}});
}

inline void DeclareMethods(BytecodeProgram& program, uint32_t interfaces = 1)
{
    DeclareTables(program);
    DeclareInterface(program, 0, interfaces, {0, 1});
}

inline void CallMethod(BytecodeProgram& program, const Index& interface = 0, uint32_t array = 0,
                       uint32_t method = 0)
{
    const TokenList operand = Element(OperandType::Interface, array, interface, 0);
    const auto length = static_cast<uint32_t>(2 + operand.size());
    Append(program.Words(), {static_cast<uint32_t>(Opcode::InterfaceCall) | length << 24, method});
    Append(program.Words(), operand);
}

// Calls the methods of an array one after the other, up to the given number. Temporary 1 counts them.
inline void CallMethodsInTurn(BytecodeProgram& program, const TokenList& end)
{
    constexpr uint32_t kNonZero = 1 << 18;
    const TokenList count = Selected(OperandType::Temp, 1, 0), test = Selected(OperandType::Temp, 1, 1);
    program.Add(Opcode::Mov, {Masked(OperandType::Temp, 1, 1), Immediate(0)}).Add(Opcode::Loop);
    program.Add(Opcode::UGe, {Masked(OperandType::Temp, 1, 2), count, end});
    program.Add(Opcode::BreakC, {test}, {.controls = kNonZero});
    CallMethod(program, {count, 0});
    program.Add(Opcode::IAdd, {Masked(OperandType::Temp, 1, 1), count, Immediate(1)}).Add(Opcode::EndLoop);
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

// One for each interface of the array.
inline void ChooseMethods(Direct3DClient& client, SHADER_TYPE stage, const SCompilerOutputCommon& output,
                          const std::vector<uint32_t>& methods)
{
    const std::vector<uint32_t> words(methods.size());
    std::vector<Vec4>& rows = client.buffers[15];
    rows.resize(64);
    std::vector<uint32_t> callBuffer(4 * rows.size());
    EXPECT_TRUE(client.functions.updateCallBuffer[static_cast<uint32_t>(stage)](
        &output, static_cast<uint32_t>(methods.size()), methods.data(), words.data(), callBuffer.data()));
    std::memcpy(rows.data(), callBuffer.data(), callBuffer.size() * sizeof(uint32_t));
}

inline void ChooseMethod(Direct3DClient& client, SHADER_TYPE stage, const SCompilerOutputCommon& output,
                         uint32_t method)
{
    ChooseMethods(client, stage, output, {method});
}

} // namespace OXA::TestTools
