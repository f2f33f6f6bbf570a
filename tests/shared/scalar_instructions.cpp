// Stands in for the function that creates instructions, so that passes can be tested on scalar programs
// before the kinds of these have classes: such an instruction has just the operands that its opcode calls
// for.
#include "ir/classes/factories.h"
#include "shared/plain_instruction.h"

#include <algorithm>

namespace OXA {
namespace {

uint16_t SourceCountOf(IROpcode opcode, const SIRArguments& arguments)
{
    using enum IROpcode;
    constexpr IROpcode kOneSource[] = {ScalarMove,     ScalarLoadImmediate, ScalarReciprocal,
                                       ScalarS32ToS64, ScalarU32ToS64,      ScalarNot};
    constexpr IROpcode kThreeSources[] = {ScalarMultiplyAdd, ScalarSelectByZeroCompare};
    if (arguments.sources != 0)
        return static_cast<uint16_t>(arguments.sources);
    if (std::ranges::find(kOneSource, opcode) != std::end(kOneSource))
        return 1;
    return std::ranges::find(kThreeSources, opcode) != std::end(kThreeSources) ? 3 : 2;
}

} // namespace

RefPtr<CIRInstruction> CreateInstruction(const SIRHome& home, IROpcode opcode, uint32_t width,
                                         const SIRArguments& arguments)
{
    if (TestTools::HasClass(opcode))
        return FactoryOf(TraitsOf(opcode).kind)(home, opcode, width, arguments);
    const auto ir = MakePooled<TestTools::PlainInstruction>(home.pool, home, opcode, width);
    if (!ir || !Ok(ir->InitOperands({.sources = SourceCountOf(opcode, arguments),
                                     .destinations = 1,
                                     .extraSources = arguments.predicated})))
        return {};
    ir->SetPredicated(arguments.predicated);
    ir->Destination(0).span = static_cast<uint8_t>(arguments.registers);
    return ir;
}

} // namespace OXA
