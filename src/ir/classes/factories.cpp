#include "ir/classes/factories.h"

namespace OXA {

RefPtr<CIRInstruction> CreateInstruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                         const SIRArguments& arguments)
{
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    IRCreateFunction* create = traits.name ? FactoryOf(traits.kind) : nullptr;
    return create ? create(home, opcode, width, arguments) : nullptr;
}

} // namespace OXA
