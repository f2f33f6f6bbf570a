// Questions about the operands of an instruction, and the ties between them.
#include "ir/instruction.h"

#include "ir/values/def_use.h"

#include <algorithm>

namespace OXA {

uint32_t CIRInstruction::CountImmediateSources() const
{
    return static_cast<uint32_t>(
        std::ranges::count_if(Sources(), [](const SIRSource& source) { return source.isImmediate; }));
}

uint32_t CIRInstruction::CountDestinationsNotSkipped() const
{
    uint32_t count = 0;
    for (uint32_t i = 0; i < DestinationCount(); ++i)
        count += !IsScratchDestination(i);
    return count;
}

bool CIRInstruction::HasPartialWriteMask() const
{
    for (uint32_t i = 0; i < DestinationCount(); ++i)
        if (Destination(i).writeMask != kAllComponents && !IsScratchDestination(i))
            return true;
    return false;
}

bool CIRInstruction::HasTypedOperand() const
{
    const auto isPacked = [](const SIROperand& operand) { return operand.packing != Packing::Dword; };
    return std::ranges::any_of(Sources(), isPacked) || std::ranges::any_of(Destinations(), isPacked);
}

uint32_t CIRInstruction::FindRegisterOperand(uint32_t reg) const
{
    const auto all = AllDestinations();
    const auto found =
        std::ranges::find_if(all, [reg](const SIRDestination& d) { return d.IsRegister(reg); });
    return static_cast<uint32_t>(found - all.begin());
}

bool CIRInstruction::HasSwizzleMaskConflict() const
{
    for (const SIRDestination& destination : Destinations()) {
        if (!destination.IsRegister() || destination.writeMask == kAllComponents)
            continue;
        for (const SIRSource& source : Sources())
            for (uint32_t component = 0; component < 4; ++component)
                if (!(destination.writeMask >> SwizzleComponent(source.swizzle, component) & 1))
                    return true;
    }
    return false;
}

void CIRInstruction::SetSourceImmediate(uint32_t index, uint32_t value, CDefUseChains* chains)
{
    if (chains)
        chains->EndUseOfSource(*this, index);
    Source(index).MakeImmediate(value);
}

void CIRInstruction::AddTiedSources()
{
    if (tiedSources_ != 0 || tiedExtraSources_ != 0)
        return;
    const bool forced = IsPredicated();
    const auto isPartial = [](const SIRDestination& d) { return d.writeMask != kAllComponents; };
    if (!forced && !HasPartialWriteMask() &&
        std::none_of(operands_ + DestinationCount(), operands_ + AllDestinationCount(), isPartial))
        return;

    // The components that the destination leaves alone are the ones that its old value supplies.
    const auto tie = [forced](SIRSource& source, const SIRDestination& destination) {
        source.reg = destination.reg;
        source.span = destination.span;
        source.swizzle =
            forced ? kAllComponents : static_cast<uint8_t>(~destination.writeMask & kAllComponents);
    };
    // Of a compare, the flags that its predicate leaves out are the predicate's.
    const bool keepsFlags = !(forced && IsCompare());
    for (uint32_t i = 0; keepsFlags && i < ExtraDestinationCount(); ++i) {
        AppendTiedExtraSource();
        SIRSource& source = Source(AllSourceCount() - 1);
        tie(source, ExtraDestination(i));
        source.span = 1;
    }
    // Scratch destinations have no old value; their slot stays empty so that tie i belongs to
    // destination i.
    for (uint32_t i = 0; i < DestinationCount(); ++i)
        AppendTiedSource(0);
    for (uint32_t i = 0; i < DestinationCount(); ++i) {
        if (IsScratchDestination(i))
            continue;
        SIRSource& source = TiedSource(i);
        tie(source, Destination(i));
        if (source.TiedMask() == 0)
            source.span = 0;
    }
}

} // namespace OXA
