// What an instruction answers unless its kind knows better.
#include "ir/instruction.h"

#include "device/products.h"
#include "ir/classes/alu/fold/fold.h"
#include "ir/graph/basic_block.h"
#include "ir/graph/flow_graph.h"
#include "ir/program/ir_program.h"
#include "ir/type_codes.h"

#include <algorithm>

namespace OXA {

bool CIRInstruction::IsFlowBoundary() const
{
    return IsCall() || IsIndirectJump() || IsLabelDefinition() || IsControlFlow() || EndsBlock() || IsPhi();
}

bool CIRInstruction::MustKeep() const { return precise || Has(IRTrait::AlwaysKept); }

bool CIRInstruction::HasMultipleResults() const
{
    if (Has(IRTrait::VariesByPlace))
        return true;
    return ExtraDestinationCount() > 1 || (ExtraDestinationCount() == 1 && DestinationCount() > 1);
}

bool CIRInstruction::IsMovable() const
{
    constexpr uint64_t kStays = BitOf(IRTrait::Immovable) | BitOf(IRTrait::EndsBlock) |
                                BitOf(IRTrait::EndsBlockAlone) | BitOf(IRTrait::ScratchArrayRead) |
                                BitOf(IRTrait::AlignableAccess);
    const uint64_t traits = TraitsOf(opcode).traits;
    if ((traits & BitOf(IRTrait::Movable)) != 0)
        return (traits & BitOf(IRTrait::Immovable)) == 0;
    return (traits & kStays) == 0 && !IsMove() && !HasMultipleResults() && !MustKeep();
}

bool CIRInstruction::IsMovableWhole(bool) const
{
    return !HasPartialWriteMask() && ExtraDestinationCount() == 0 && IsMovable();
}

bool CIRInstruction::IsHoistable() const
{
    return !Has(IRTrait::NotHoistable) && !IsPredicated() && !IsMove() && !MustKeep() && !IsCall() &&
           ExtraDestinationCount() == 0 && !EndsBlockAlone();
}

bool CIRInstruction::IsReorderable() const { return IsClusterSource() || IsGroupedRead(); }

bool CIRInstruction::IsOrdinaryComputation() const { return !Has(IRTrait::FixedSources); }

bool CIRInstruction::IsEquivalentTo(const CIRInstruction&) const { return false; }

Comparison CIRInstruction::GetComparison() const { return Comparison::None; }
void CIRInstruction::SetComparison(Comparison) {}

bool CIRInstruction::IsImmediateLoad() const { return Has(IRTrait::ImmediateLoad) && Source(0).isImmediate; }

// Under a predicate some channels keep an old value, so there is no one value for all.
bool CIRInstruction::IsUniformCandidate() const
{
    return Has(IRTrait::UniformCandidate) && !Has(IRTrait::NeverUniform) && !IsPredicated();
}

bool CIRInstruction::IsMultiRegisterMove() const
{
    return Has(IRTrait::WritesRuns) && DestinationCount() != 0 && Destination(0).span > 1;
}

bool CIRInstruction::IsEndOfThread() const { return false; }
bool CIRInstruction::IsBatched() const { return false; }
bool CIRInstruction::HasFixedLastSources() const { return false; }
bool CIRInstruction::IsBatchCandidate() const { return false; }
uint32_t CIRInstruction::GetHeaderRegisterCount() const { return 0; }
ILRegister CIRInstruction::GetResourceKind() const { return {}; }
uint32_t CIRInstruction::GetResourceIndex() const { return 0; }
uint32_t CIRInstruction::GetElementBytes() const { return 4; }
uint32_t CIRInstruction::GetAccessVersion() const { return 0; }
void CIRInstruction::SetAccessVersion(uint32_t) {}
uint8_t CIRInstruction::GetResultChannels() const { return 0; }
void CIRInstruction::SetResultChannels(uint8_t) {}

bool CIRInstruction::MayMissChannels() const
{
    return block && (block->controlLevel != kUniform || !block->graph->function.isMain);
}

void CIRInstruction::NarrowOperands()
{
    if (width <= 8)
        return;
    const auto halve = [](SIROperand& operand) {
        if (operand.span > 1)
            operand.span /= 2;
    };
    for (SIRSource& source : Sources())
        if (!source.elementSelected) // which is one register already
            halve(source);
    std::ranges::for_each(Destinations(), halve);
}

RefPtr<CIRInstruction> CIRInstruction::Widened() const
{
    RefPtr<CIRInstruction> wide = Clone();
    if (!wide)
        return {};
    if (width == 8)
        wide->width = 16;
    const bool keepsSources =
        widthPlan == WidthPlan::Keep || narrowingClass == kNarrowedToOneRun || Has(IRTrait::KeepsSources);
    // Merges have sources of any number.
    const uint32_t kept = TraitsOf(opcode).keptSource;
    const bool keepsOne = kept != SIROpcodeTraits::kNoKeptSource;
    for (uint32_t i = 0; i < SourceCount() && !keepsSources; ++i)
        if (!Source(i).elementSelected && !(keepsOne && i == kept))
            wide->Source(i).span *= 2;
    if (!Has(IRTrait::KeepsWidth))
        for (SIRDestination& destination : wide->Destinations())
            destination.span *= 2;
    return wide;
}

bool CIRInstruction::IsWideData() const { return Has(IRTrait::WideData); }

bool CIRInstruction::IsWidthLimited() const { return false; }

IRDataType CIRInstruction::GetSourceDataType(uint32_t) const
{
    return Has(IRTrait::LikeResult) ? Destination(0).type : TraitsOf(opcode).sourceType;
}
IRDataType CIRInstruction::GetDestinationDataType(uint32_t) const { return TraitsOf(opcode).resultType; }
bool CIRInstruction::IsScratchDestination(uint32_t) const { return false; }

bool CIRInstruction::UsesWriteMask(uint32_t destination, bool force) const
{
    return Has(IRTrait::WriteMask) && !Has(IRTrait::NoComponents) &&
           (force || !IsScratchDestination(destination));
}

bool CIRInstruction::AllowsWriteMaskNarrowing(uint32_t destination, bool force) const
{
    return UsesWriteMask(destination, force);
}

bool CIRInstruction::AllowsSourceSwizzle() const
{
    return Has(IRTrait::SourceSwizzle) && !Has(IRTrait::NoComponents);
}

bool CIRInstruction::AcceptsElementSources() const
{
    return Has(IRTrait::ElementSources) && !Has(IRTrait::WholeSources) && !IsPredicated();
}

bool CIRInstruction::AcceptsSourceModifiers() const
{
    if (IsMathFunction()) {
        const bool isDivision = !IsFloat(TraitsOf(opcode).sourceType);
        return home.generation > Generation::FamA &&
               !(isDivision && home.hardware.Has(Workaround::NoWideMultiplyModifiers));
    }
    if (Has(IRTrait::SignedModifiers)) {
        const IRDataType type = Destination(0).type;
        return type == IRDataType::F32 || type == IRDataType::S32;
    }
    return Has(IRTrait::SourceModifiers);
}

bool CIRInstruction::IsIndexMarked(uint32_t) const { return false; }
bool CIRInstruction::ReadsDeclaredRegisters() const { return false; }

bool CIRInstruction::IsPredicated() const { return false; }
void CIRInstruction::SetPredicated(bool) {}
bool CIRInstruction::GetPredicateInverse() const { return false; }
void CIRInstruction::SetPredicateInverse(bool, uint32_t) {}

void CIRInstruction::SetImplicitDestination(bool) {}
bool CIRInstruction::HasImplicitDestination() const { return false; }
bool CIRInstruction::IsSourceMarked(uint32_t) const { return false; }

bool CIRInstruction::HasMaskValue() const { return false; }
bool CIRInstruction::HasPhiMark() const { return false; }
void CIRInstruction::SetPhiMark(bool) {}
ErrorCode CIRInstruction::SetJumpTable(uint32_t, const uint32_t*) { return Refused(); }
std::span<const uint32_t> CIRInstruction::GetJumpTable() const { return {}; }
void CIRInstruction::RecordFeatures(CIRFeatures&) const {}
void CIRInstruction::SetJumpDistance(uint32_t) {}

// Whatever the table of values knows. Other kinds have rules of their own.
ErrorCode CIRInstruction::Fold(SIRFolding& folding) { return FoldAlu(*this, folding); }
bool CIRInstruction::HasRegisterAccessRecord() const { return Has(IRTrait::AccessRecord); }

// --- Answers that follow from the operands.

bool CIRInstruction::RequiresDistinctDestination() const
{
    // Emitted in halves, the second half would read what the first has overwritten.
    return Has(IRTrait::DistinctDestination) ||
           (width > 8 && IsWidthLimited() && !Has(IRTrait::SurvivesHalfSplit));
}

uint32_t CIRInstruction::QuarterControl(uint32_t nativeWidth, uint32_t half) const
{
    if (half != 1)
        return channelGroup;
    if (nativeWidth == 16)
        return 2;
    const bool isHalved = width == 16 && (nativeWidth == 4 || nativeWidth == 8);
    return isHalved && (channelGroup == 0 || channelGroup == 2) ? channelGroup + 1u : channelGroup;
}

uint32_t CIRInstruction::GetDestinationFootprint(uint32_t destination, uint32_t part) const
{
    const SIRDestination& operand = Destination(destination);
    if (noMask || !operand.IsRegister() || IsScratchDestination(destination))
        return Footprint::kWhole;
    switch (width) {
    case 8:
        if (channelGroup > 3)
            return Footprint::kWhole;
        if (IsWideData() && operand.span == 2)
            return Footprint::kNibble + 2 * channelGroup + (part != 0);
        return (operand.halfStride ? Footprint::kPackedQuarter : Footprint::kQuarter) + channelGroup;
    case 16:
        if (channelGroup != 0 && channelGroup != 2)
            return Footprint::kWhole;
        if (IsWideData() && operand.span == 4)
            return part < 4 ? Footprint::kNibble + 2 * channelGroup + part : Footprint::kWhole;
        if (operand.halfStride)
            return Footprint::kPackedHalf + channelGroup / 2;
        return Footprint::kQuarter + channelGroup + (part & 1);
    case 32:
        return Footprint::kWhole;
    default:
        return Footprint::kQuarter;
    }
}

bool CIRInstruction::NeedsTiedSources() const { return IsPredicated() || HasPartialWriteMask(); }
SIRTie CIRInstruction::GetTiedRegister(uint32_t, uint32_t) const { return {}; }

SIRTie CIRInstruction::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    if (destination >= AllDestinationCount() || !Destination(destination).IsRegister())
        return {};
    const bool isExtra = destination >= DestinationCount();
    if (!isExtra) {
        if (SIRTie tie = GetTiedRegister(destination, offset)) {
            tie.code = tie.offset < Source(tie.source).span ? SIRTie::kOverlaps : 0;
            return tie;
        }
    }
    if (!IsPredicated() && !HasPartialWriteMask())
        return {};
    const uint32_t first = isExtra ? AllSourceCount() - tiedExtraSources_ : GetRegularSourceCount();
    const uint32_t index = isExtra ? destination - DestinationCount() : destination;
    if (index >= (isExtra ? tiedExtraSources_ : tiedSources_) ||
        Source(first + index).span != Destination(destination).span)
        return {};
    return {SIRTie::kOldValue, first + index, offset};
}

bool CIRInstruction::AcceptsByteSource() const
{
    return Has(IRTrait::ByteSources) || (Has(IRTrait::ByteSourcesOnSome) && TakesByteFactors(home.platform));
}

} // namespace OXA
