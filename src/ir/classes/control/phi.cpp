/*
 * Keeps the sources of a phi, one for each way into the block or one for a run of neighbouring
 * ways. In the shared form pastWays_ holds, for each source, the way behind its run, in ascending
 * order. Passes expand this with ListWays, change the list and hand it to SetWays, which builds
 * the runs again through AddArrival and SetArrivals. Fold and AddDestinationsToSet look at
 * sources, not ways, as ways that share a source bring the same value.
 */
#include "ir/classes/control/phi.h"

#include "ir/graph/basic_block.h"
#include "ir/values/def_use.h"
#include "ir/values/folding.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace OXA {

ErrorCode CIRPhi::Initialize(const SIRArguments& arguments)
{
    const auto sources = static_cast<uint16_t>(arguments.sources);
    return sources == arguments.sources ? InitSources(sources) : Refused();
}

ErrorCode CIRPhi::InitSources(uint16_t sources)
{
    if (opcode == IROpcode::PhiFlag)
        return InitOperands({.extraSources = sources, .extraDestinations = 1});
    const ErrorCode status = InitOperands({.sources = sources, .destinations = 1});
    if (Ok(status))
        SetSpan(1);
    return status;
}

// Mostly one of the ways brings something new, so that there are two or three sources.
uint32_t CIRPhi::FindSource(uint32_t way) const
{
    // The first few sources are tried in turn, the rest by binary search. With ends {3, 4, 10},
    // way 3 is not below 3 but below 4, so source 1 serves it. The way must be below WayCount(),
    // or the result is no valid source.
    const uint32_t count = AllSourceCount(), few = std::min(count, 4u);
    for (uint32_t source = 0; source < few; ++source)
        if (way < pastWays_[source])
            return source;
    return static_cast<uint32_t>(std::upper_bound(pastWays_ + few, pastWays_ + count, way) - pastWays_);
}

ErrorCode CIRPhi::ListWays(Array<SIRSource>& ways) const
{
    const ErrorCode status = ways.Resize(WayCount());
    // Repeats each source over its run: A and B with ends {2, 3} give A, A, B.
    for (uint32_t source = 0; source < AllSourceCount() && Ok(status); ++source)
        std::fill(ways.begin() + FirstWayOf(source), ways.begin() + PastWaysOf(source), Source(source));
    return status;
}

ErrorCode CIRPhi::SetWays(std::span<const SIRSource> ways)
{
    // A phi that shares nothing and keeps its number of ways needs no new memory; its sources are
    // simply replaced.
    if (!pastWays_ && ways.size() == AllSourceCount()) {
        std::ranges::copy(ways, AllSources().begin());
        return ErrorCode::Success;
    }
    Array<SArrival> arrivals;
    ErrorCode status = ErrorCode::Success;
    for (uint32_t way = 0; way < ways.size() && Ok(status); ++way)
        status = AddArrival(arrivals, ways[way], way + 1);
    return Ok(status) ? SetArrivals(arrivals) : status;
}

ErrorCode CIRPhi::AddArrival(Array<SArrival>& arrivals, const SIRSource& source, uint32_t pastWays)
{
    // Only neighbours are joined: A, A, B becomes {A, 2}, {B, 3}, while A, B, A stays three
    // arrivals.
    if (arrivals.Empty() || arrivals.Back().source != source)
        return arrivals.PushBack({source, pastWays});
    arrivals.Back().pastWays = pastWays;
    return ErrorCode::Success;
}

ErrorCode CIRPhi::SetArrivals(const Array<SArrival>& arrivals)
{
    // The ends ascend, so checking the last one proves that all fit 16 bits.
    if (arrivals.Empty() || arrivals.Back().pastWays > UINT16_MAX)
        return Refused();
    const auto sources = static_cast<uint16_t>(arrivals.Size());
    // InitSources sets the operands up anew, so the result is saved here and put back below. The
    // arrivals hold copies of the sources and outlast this too.
    const SIRDestination result = Destination(0);
    auto* const pastWays = static_cast<uint16_t*>(home.pool.Allocate(sources * sizeof(uint16_t)));
    if (!pastWays || !Ok(InitSources(sources))) {
        CObjectAllocator::Free(pastWays);
        return ErrorCode::OutOfMemory;
    }
    CObjectAllocator::Free(std::exchange(pastWays_, pastWays));
    Destination(0) = result;
    for (uint32_t source = 0; source < sources; ++source) {
        Source(source) = arrivals[source].source;
        pastWays_[source] = static_cast<uint16_t>(arrivals[source].pastWays);
    }
    return ErrorCode::Success;
}

void CIRPhi::SetSpan(uint8_t registers)
{
    for (SIRSource& source : AllSources())
        source.span = registers;
    Destination(0).span = registers;
}

RefPtr<CIRInstruction> CIRPhi::Clone() const
{
    // The copy constructor leaves out pastWays_ and the links of the block's list. The copy
    // therefore needs an array of its own; sharing one would free it twice.
    RefPtr<CIRInstruction> copy = CloneAs(*this);
    if (!copy || !pastWays_)
        return copy;
    const size_t bytes = AllSourceCount() * sizeof(uint16_t);
    uint16_t*& pastWays = As<CIRPhi>(*copy).pastWays_;
    pastWays = static_cast<uint16_t*>(home.pool.Allocate(bytes));
    if (!pastWays)
        return {};
    std::memcpy(pastWays, pastWays_, bytes);
    return copy;
}

ErrorCode CIRPhi::Fold(SIRFolding& propagation)
{
    if (opcode != IROpcode::Phi || !block || !propagation.chains)
        return ErrorCode::Success;
    // All sources must hold the same constant: 5 and 5 give 5, 5 and 7 give nothing. One unknown
    // source is enough to give up, which counts as success.
    const SIRConstant* common = nullptr;
    for (const SIRSource& source : Sources()) {
        if (!source.IsRegister())
            return ErrorCode::Success;
        const CIRInstruction* definition = propagation.chains->Definition(source.reg);
        const SIRConstant* constant = propagation.constants.Find(source.reg);
        // What a caller passes belongs to the caller's function, and may still change there.
        if (!constant || !definition || !definition->block || definition->block->graph != block->graph)
            return ErrorCode::Success;
        if (common && *common != *constant)
            return ErrorCode::Success;
        common = constant;
    }
    if (!common)
        return ErrorCode::Success;
    return propagation.constants.Insert(Destination(0).reg,
                                        ConvertConstantForDestination(Destination(0), *common));
}

ErrorCode CIRPhi::AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const
{
    if (opcode != IROpcode::Phi)
        return CIRInstruction::AddDestinationsToSet(divisor, registers, changed);
    // One source that isn't free of the set is enough to bring the result in, since its value may
    // be the one that arrives.
    for (uint32_t i = 0; i < SourceCount(); ++i)
        if (!IsSourceFreeOfSet(i, divisor, registers))
            return MarkDestinationInSet(0, registers, changed);
    return ErrorCode::Success;
}

RefPtr<CIRInstruction> CreatePhi(const SIRHome& home, IROpcode opcode, uint32_t sources,
                                 uint32_t mergedRegister)
{
    RefPtr<CIRInstruction> phi = CreateInstruction(home, opcode, 0, {.sources = sources});
    if (phi)
        As<CIRPhi>(phi.Get())->mergedRegister = mergedRegister;
    return phi;
}

} // namespace OXA
