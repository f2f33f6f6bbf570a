#include "ir/instruction.h"

#include "ir/emit/access_record.h"
#include "ir/emit/emit_helpers.h"

#include <algorithm>
#include <memory>

namespace OXA {
namespace {

// With room for a tied source for every destination, so that adding them cannot fail.
size_t BytesOf(const SIROperandCounts& counts)
{
    const uint32_t destinations = counts.destinations + counts.extraDestinations;
    const uint32_t sources = counts.sources + counts.extraSources + destinations;
    return destinations * sizeof(SIRDestination) + sources * sizeof(SIRSource);
}

constexpr SIRDestination kOneRegister = [] {
    SIRDestination destination;
    destination.span = 1;
    return destination;
}();

} // namespace

CIRInstruction::CIRInstruction(const SIRHome& home, IRKind kind, IROpcode opcode, uint32_t width)
    : home(home), opcode(opcode), kind(kind), width(static_cast<uint8_t>(width))
{
}

CIRInstruction::CIRInstruction(const CIRInstruction& other)
    : PooledObject(other), sourceIndex(other.sourceIndex), home(other.home), opcode(other.opcode),
      kind(other.kind), width(other.width), predicated_(other.predicated_),
      predicateInverse_(other.predicateInverse_), precise(other.precise), secondHalf(other.secondHalf),
      noMask(other.noMask), singlePass(other.singlePass), narrowingClass(other.narrowingClass),
      widthPlan(other.widthPlan), channelGroup(other.channelGroup), auxiliarySpan(other.auxiliarySpan),
      uniformity(other.uniformity)
{
}

CIRInstruction::~CIRInstruction() { FreeOperands(operands_); }

SIROperandCounts CIRInstruction::Counts() const
{
    return {sources_, destinations_, static_cast<uint16_t>(ExtraSourceCount()),
            static_cast<uint8_t>(ExtraDestinationCount())};
}

void CIRInstruction::FreeOperands(SIRDestination* block)
{
    if (static_cast<void*>(block) != ownOperands_)
        CObjectAllocator::Free(block);
}

ErrorCode CIRInstruction::AllocateOperands(const SIROperandCounts& counts)
{
    const size_t bytes = BytesOf(counts);
    void* block = bytes <= sizeof ownOperands_ ? ownOperands_ : home.pool.Allocate(bytes);
    if (!block)
        return ErrorCode::OutOfMemory;
    FreeOperands(operands_);
    PlaceOperands(block, counts);
    return ErrorCode::Success;
}

// Whoever calls this fills them.
void CIRInstruction::PlaceOperands(void* block, const SIROperandCounts& counts)
{
    operands_ = static_cast<SIRDestination*>(block);
    sources_ = counts.sources;
    destinations_ = counts.destinations;
    allSources_ = static_cast<uint16_t>(counts.sources + counts.extraSources);
    allDestinations_ = static_cast<uint8_t>(counts.destinations + counts.extraDestinations);
}

ErrorCode CIRInstruction::InitOperands(const SIROperandCounts& counts)
{
    const ErrorCode status = AllocateOperands(counts);
    if (!Ok(status))
        return status;
    tiedSources_ = tiedExtraSources_ = 0;
    std::uninitialized_fill_n(operands_, AllDestinationCount(), kOneRegister);
    std::uninitialized_fill_n(FirstSource(), AllSourceCount(), SIRSource());
    for (uint32_t i = 0; i < counts.destinations; ++i)
        Destination(i).type = GetDestinationDataType(i);
    for (uint32_t i = 0; i < counts.extraSources; ++i)
        ExtraSource(i).span = 1;
    return status;
}

ErrorCode CIRInstruction::CopyOperandsFrom(const CIRInstruction& other)
{
    const ErrorCode status = AllocateOperands(other.Counts());
    if (!Ok(status))
        return status;
    std::ranges::copy(other.AllDestinations(), operands_);
    std::ranges::copy(other.AllSources(), FirstSource());
    tiedSources_ = other.tiedSources_;
    tiedExtraSources_ = other.tiedExtraSources_;
    return status;
}

ErrorCode CIRInstruction::AppendExtraDestination()
{
    SIROperandCounts counts = Counts();
    ++counts.extraDestinations;
    void* block = home.pool.Allocate(BytesOf(counts));
    if (!block)
        return ErrorCode::OutOfMemory;
    const std::span<const SIRDestination> oldDestinations = AllDestinations();
    const std::span<const SIRSource> oldSources = AllSources();
    SIRDestination* const oldBlock = operands_;
    PlaceOperands(block, counts);
    std::ranges::copy(oldDestinations, operands_);
    std::ranges::copy(oldSources, FirstSource());
    SIRDestination& added = Destination(AllDestinationCount() - 1);
    added = SIRDestination();
    added.span = 1;
    FreeOperands(oldBlock);
    return ErrorCode::Success;
}

void CIRInstruction::TakeOperandsOf(const CIRInstruction& other)
{
    const auto take = [](auto& operand, const auto& from) {
        const uint8_t span = operand.span;
        operand = from;
        if (from.IsRegister())
            operand.span = span;
    };
    for (uint32_t i = 0; i < AllSourceCount(); ++i) {
        take(Source(i), other.Source(i));
        if (other.Source(i).elementSelected && other.Source(i).IsRegister())
            Source(i).span = 1;
    }
    for (uint32_t i = 0; i < AllDestinationCount(); ++i)
        take(Destination(i), other.Destination(i));
}

void CIRInstruction::SetSourceElement(uint32_t index, uint32_t reg, uint32_t element)
{
    SIRSource& source = Source(index);
    source.reg = reg;
    source.span = 1;
    source.element = element & 31;
    source.isImmediate = false;
    source.elementSelected = true;
}

void CIRInstruction::SetSourceQuad(uint32_t index, uint32_t reg, uint32_t element, bool broadcast)
{
    SIRSource& source = Source(index);
    if (broadcast) {
        source.swizzle = ReplicateSwizzle(element);
        element &= ~3u;
    }
    source.reg = reg;
    source.span = 1;
    source.element = element & 31;
    source.isImmediate = false;
    source.quadReplicated = true;
}

void CIRInstruction::AppendTiedSource(uint32_t span)
{
    if (tiedSources_ >= destinations_)
        return;
    SIRSource* place = FirstSource() + sources_;
    SIRSource* end = FirstSource() + allSources_;
    std::copy_backward(place, end, end + 1);
    *place = SIRSource();
    place->span = static_cast<uint8_t>(span);
    place->swizzle = kAllComponents;
    ++sources_;
    ++allSources_;
    ++tiedSources_;
}

void CIRInstruction::AppendTiedExtraSource()
{
    if (tiedExtraSources_ >= ExtraDestinationCount())
        return;
    SIRSource& source = FirstSource()[allSources_];
    source = SIRSource();
    source.span = 1;
    source.swizzle = kAllComponents;
    ++allSources_;
    ++tiedExtraSources_;
}

void CIRInstruction::Emit(EmitContext& code) { code.Fail(); }

// Old values in tied sources may still get the registers of the results, which changes the native code.
bool CIRInstruction::RecordRegisterAccesses(CNativeCodeEmitter& emitter,
                                            CChannelAccessCollector& accesses) const
{
    if (!HasRegisterAccessRecord() || NeedsTiedSources() || emitter.HasRegisterPairs())
        return false;
    AccessRecord record(*this, accesses);
    EmitContext code(emitter, *this, record);
    const_cast<CIRInstruction*>(this)->Emit(code); // changes nothing
    return Ok(code.Status()) && record.IsComplete();
}

ErrorCode CIRInstruction::EmitNativeCode(CNativeCodeEmitter& emitter)
{
    EmitContext code(emitter, *this);
    Emit(code);
    return code.Status();
}

} // namespace OXA
