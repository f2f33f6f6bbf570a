#include "ir/classes/factories.h"

#include <algorithm>
#include <cassert>

namespace OXA {

RefPtr<CIRInstruction> CreateInstruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                         const SIRArguments& arguments)
{
    // Operands count their registers in eight bits.
    assert(std::max({arguments.registers, arguments.blockRegisters, arguments.arrayRegisters}) <= UINT8_MAX);
    if (static_cast<uint32_t>(opcode) >= kIROpcodeCount) // behind the table
        return nullptr;
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    IRCreateFunction* create = traits.name ? FactoryOf(traits.kind) : nullptr;
    return create ? create(home, opcode, width, arguments) : nullptr;
}

} // namespace OXA
