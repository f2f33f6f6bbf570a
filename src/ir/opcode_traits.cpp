#include "ir/opcode_traits.h"

#include <array>
#include <initializer_list>

namespace OXA {
namespace {

constexpr uint64_t Traits(std::initializer_list<IRTrait> traits)
{
    uint64_t bits = 0;
    for (IRTrait trait : traits)
        bits |= uint64_t{1} << static_cast<uint32_t>(trait);
    return bits;
}

constexpr auto kTraits = [] {
    using enum IRTrait;
    std::array<SIROpcodeTraits, kIROpcodeCount> table{};
#define IR_OPCODE(number, name, kind, ...) table[number] = {#name, IRKind::kind, Traits({__VA_ARGS__})};
#include "ir/opcodes/all.def"
#undef IR_OPCODE
    return table;
}();

constexpr SIROpcodeTraits kNoOpcode;

} // namespace

const SIROpcodeTraits& TraitsOf(IROpcode opcode)
{
    const auto index = static_cast<uint32_t>(opcode);
    return index < kTraits.size() ? kTraits[index] : kNoOpcode;
}

} // namespace OXA
