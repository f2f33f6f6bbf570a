#include "ir/classes/factories.h"

#include <array>

namespace OXA {
namespace {

constexpr auto kFactories = [] {
    std::array<IRCreateFunction*, kIRKindCount> table{};
#define IR_FACTORY(kind, function) table[static_cast<uint32_t>(IRKind::kind)] = function;
#include "ir/classes/factories.def"
#undef IR_FACTORY
    return table;
}();

} // namespace

RefPtr<CIRInstruction> CreateInstruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                         const SIRArguments& arguments)
{
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    IRCreateFunction* create = traits.name ? kFactories[static_cast<uint32_t>(traits.kind)] : nullptr;
    return create ? create(home, opcode, width, arguments) : nullptr;
}

} // namespace OXA
