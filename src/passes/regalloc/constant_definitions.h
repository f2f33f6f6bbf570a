// Registers that always hold the same constant: it can be loaded again where it is needed, so that it
// takes neither a register nor memory in between.
#pragma once

#include "passes/regalloc/register_groups.h"

namespace OXA {

class CIRInstruction;
class CIRProgram;

class CConstantDefinitions
{
public:
    // Instructions must name the registers that stand for their classes; sets of live registers needn't.
    ErrorCode Run(const CIRProgram& program, const CRegisterGroupSet& groups);

    // The instruction that loads the constant; null for other registers.
    const CIRInstruction* DefinitionOf(uint32_t reg) const
    {
        const Definition known = definitions_.Get(reg);
        return known.state == State::Constant ? known.load : nullptr;
    }
    // The instruction that loads all registers of a group at once; null for other groups.
    const CIRInstruction* DefinitionOf(const SRegisterGroup& group) const;

private:
    enum class State : uint8_t
    {
        Unwritten,
        Constant,
        Varying,
    };
    struct Definition
    {
        State state = State::Unwritten;
        const CIRInstruction* load = nullptr;
    };

    void Visit(const CIRInstruction& ir);
    void Write(uint32_t reg, const Definition& written);

    Array<Definition> definitions_;
    bool changed_ = false;
};

} // namespace OXA
