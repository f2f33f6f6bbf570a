// Programs of the input language as bytecode, for tests that give one text to several clients:
//
//     BytecodeProgram program(ProgramType::Compute);
//     program.Add(Opcode::DclThreadGroup, {}, {.words = {32, 1, 1}});
//     AddText(program, "AddInt r0.x = v0.x, 7\nStoreRaw u0.x = r0.x, v0.x");
//
// v0 is the number of the thread, of compute programs. Registers have no indices, and texts only what
// bytecode has a code for.
#pragma once

#include "frontend/bytecode_program.h"
#include "frontend/d3d10/opcodes.h"
#include "il/opcode_table.h"
#include "shared/il_text.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace OXA::TestTools {

// Goes through the codes from 0 upwards and takes the first whose translation and comparison both
// fit, so of two codes that translate alike the lower one wins. Codes that FindOpcode has nothing
// for are passed over. Null means that no code fits, and AddInstruction stops there.
inline const Bytecode::OpcodeInfo* FindCodeOf(const SShaderOpcodeToken& header)
{
    for (uint32_t code = 0; code < Bytecode::kOpcodes; ++code)
        if (const Bytecode::OpcodeInfo* const info = Bytecode::FindOpcode(code);
            info && info->translation == header.opcode && info->trait.comparison == header.comparison)
            return info;
    return nullptr;
}

// The selection comes encoded already: a mask, a swizzle, a single component, or 0 for none. The
// thread's number takes no index, so the number of an input register is dropped. Kinds without a
// case fail the test but still return an empty operand, and the caller goes on.
inline TokenList OperandOf(ILRegister kind, uint32_t number, uint32_t selection)
{
    switch (kind) {
    case ILRegister::Temporary:
        return MakeOperand(OperandType::Temp, selection, {number});
    case ILRegister::Output:
        return MakeOperand(OperandType::Output, selection, {number});
    case ILRegister::Input:
        return MakeOperand(OperandType::InputThreadId, selection);
    case ILRegister::UAV:
        return MakeOperand(OperandType::UnorderedAccessView, selection, {number});
    case ILRegister::SharedMemory:
        return MakeOperand(OperandType::ThreadGroupSharedMemory, selection, {number});
    default:
        ADD_FAILURE() << "no bytecode for registers of kind " << static_cast<uint32_t>(kind);
        return {};
    }
}

// Texts have a single number in the first component.
inline TokenList ImmediateOf(const CShaderInstruction& il, uint32_t source)
{
    // The floats only carry bits, as the vector form of Immediate takes them: the integer 7 stays
    // the pattern 7 and isn't converted.
    std::array<float, 4> values;
    for (uint32_t c = 0; c < values.size(); ++c)
        values[c] = std::bit_cast<float>(il.GetSourceImmediateValue(source, c));
    // Compares bits, since -0.0 equals 0 as a float though its pattern is 0x80000000. The first
    // component isn't looked at: 7, 0, 0, 0 becomes the single number 7.
    const bool isVector = std::any_of(values.begin() + 1, values.end(),
                                      [](float value) { return std::bit_cast<uint32_t>(value) != 0; });
    return isVector ? Immediate(values) : Immediate(il.GetSourceImmediateValue(source, 0));
}

inline void AddInstruction(BytecodeProgram& program, const CShaderInstruction& il)
{
    constexpr uint32_t kNotZero = 1 << 18, kGroupBarrier = 0b0011 << 11;
    const SShaderOpcodeToken& header = il.GetHeader();
    const Bytecode::OpcodeInfo* const info = FindCodeOf(header);
    // Leaves this function alone: AddText goes on with the next instruction, in a test that has
    // failed by then.
    ASSERT_TRUE(info) << TextOf(il);
    // Whoever changes memory at once names it without components.
    const bool isAtomic = InfoOf(header.opcode).places.access == ILAccess::Updates;
    std::vector<TokenList> operands;
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(header); ++d) {
        const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
        // A temporary that receives a value from an atomic keeps its mask; the memory beside it
        // gets the selection 0.
        const bool isWhole = isAtomic && token.kind != ILRegister::Temporary;
        operands.push_back(OperandOf(token.kind, token.number, isWhole ? 0 : Mask(token.writeMask)));
    }
    for (uint32_t s = 0; s < GetOpcodeNumSources(header); ++s) {
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
        const SShaderSwizzle swizzle = token.Swizzle();
        operands.push_back(token.kind == ILRegister::Immediate
                               ? ImmediateOf(il, s)
                               : OperandOf(token.kind, token.number,
                                           swizzle.IsReplicate() ? Select(swizzle[0]) : Swizzle(swizzle)));
    }
    if (OpcodeHasLabel(header))
        operands.push_back(MakeOperand(OperandType::Label, 0, {il.GetLabel()}));
    // The operands are in their final order by now: destinations, sources, label. A test for
    // nonzero goes before the barrier, and other instructions have no controls.
    program.Add(info->opcode, operands,
                {.controls = header.test == ILTest::NonZero           ? kNotZero
                             : header.opcode == ILOpcode::Synchronise ? kGroupBarrier
                                                                      : 0});
}

// Appends to what the program has, so declarations can go before it and several texts can follow
// each other.
inline void AddText(BytecodeProgram& program, const std::string& text)
{
    const auto list = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
    ParseIL(text, *list);
    for (uint32_t i = 0; i < list->GetInstructionCount(); ++i)
        AddInstruction(program, *list->GetInstruction(i));
}

} // namespace OXA::TestTools
