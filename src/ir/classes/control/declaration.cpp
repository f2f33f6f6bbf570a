/*
 * Creates declarations and gives them one destination, ordinary or flag, of the declared size. For
 * payload registers that arrive in quarters it also works out which quarter of the dispatch a part
 * covers.
 */
#include "ir/classes/control/declaration.h"

namespace OXA {

ErrorCode CIRDeclaration::Initialize(const SIRArguments& arguments)
{
    const bool isFlag = opcode == IROpcode::DeclareFlag;
    const ErrorCode status = InitOperands({.destinations = !isFlag, .extraDestinations = isFlag});
    if (Ok(status))
        Destination(0).span = static_cast<uint8_t>(arguments.registers);
    return status;
}

uint32_t CIRPayloadDeclaration::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    if (!ArrivesInQuarters(payloadKind))
        return CIRInstruction::GetDestinationFootprint(destination, part);

    // The index tells which half of the dispatch it serves.
    const bool oneHalf = payloadKind == PayloadKind::SourceDepth;
    // Source depth counts a quarter per part, the other kinds two parts per quarter. For those,
    // part 3 in a nonzero channel group gives quarter 1 of the second half: kQuarter + 2 + 1.
    const uint32_t quarter = oneHalf ? part : part / 2;
    if (quarter > 1)
        return Footprint::kWhole;
    const bool secondHalf = oneHalf ? index != 0 : channelGroup != 0;
    return Footprint::kQuarter + 2 * secondHalf + quarter;
}

RefPtr<CIRInstruction> CreateDeclaration(const SIRHome& home, IROpcode opcode, uint32_t width,
                                         const SIRArguments& arguments)
{
    if (opcode == IROpcode::DeclarePayloadRegister)
        return NewInstruction<CIRPayloadDeclaration>(home, opcode, width, arguments);
    return NewInstruction<CIRDeclaration>(home, opcode, width, arguments);
}

} // namespace OXA
