// The root of all IR instructions. A kind's class derives from it, or from CIRMessage
// when it sends a message, and overrides only the answers that differ from the ones here. Its members own no
// memory but the pool's, for at the end of a compile no destructor runs.
#pragma once

#include "ir/home.h"
#include "ir/kinds.h"
#include "ir/opcode_traits.h"
#include "ir/operand.h"
#include "support/object_pool.h"
#include "support/status.h"

#include <cassert>
#include <cstddef>
#include <span>

namespace OXA {

class CBasicBlock;
class CDefUseChains;
class CDynamicBitSet;
class CIRFeatures;
class EmitContext;
class CNativeCodeEmitter;
class UnionFind;
class CChannelAccessCollector;
enum class Comparison : uint8_t;
enum class ILRegister : uint32_t;
struct SIROperandLayout;
struct SIRFolding;

// How many operands of each sort an instruction has.
struct SIROperandCounts
{
    uint16_t sources = 0;
    uint8_t destinations = 0;
    uint16_t extraSources = 0; // flag and index registers
    uint8_t extraDestinations = 0;
};

// Names a source whose registers a destination takes over.
struct SIRTie
{
    static constexpr uint8_t kOverlaps = 4;
    static constexpr uint8_t kPartOfArray = 8; // some of the source's registers
    static constexpr uint8_t kOldValue = 132;  // the source is what the destination held before

    uint8_t code = 0; // 0: none; bit 7: the two may share registers only where the source ends
    uint32_t source = 0;
    uint32_t offset = 0; // register within the source

    explicit operator bool() const { return code != 0; }
    // Both may share registers, whatever reads them later. A destination that takes over only a part of an
    // old value changes it.
    bool IsCopy() const { return code != 0 && code < 0x80; }
};

// Channels under which a register of a destination is written. The first code of each range;
// quarters, halves and nibbles count up from it.
namespace Footprint {
constexpr uint32_t kNone = 0;  // not told
constexpr uint32_t kWhole = 1; // all channels
constexpr uint32_t kQuarter = 2;
constexpr uint32_t kPackedQuarter = 6; // 16-bit data
constexpr uint32_t kPackedHalf = 10;
constexpr uint32_t kNibble = 12; // 64-bit data: four channels a register
} // namespace Footprint

// What happens to an instruction when SIMD8 code is rebuilt at SIMD16.
enum class WidthPlan : uint8_t
{
    Keep, // it serves the thread
    Widen,
};

constexpr uint8_t kNarrowedToOneRun = 3; // CIRInstruction::narrowingClass

constexpr int32_t kUniform = 0; // levels of CIRInstruction::uniformity
constexpr int32_t kVarying = -1;
constexpr int32_t kUniformityUnset = -2;

constexpr uint32_t kNoSourceIndex = 0xFFFFFFFF;

class CIRInstruction : public PooledObject
{
public:
    ~CIRInstruction() override;
    CIRInstruction& operator=(const CIRInstruction&) = delete;

    static constexpr ptrdiff_t kBytesAhead = 4096; // that walks over long lists fetch

    // Most instructions take 128 bytes, and begin in the middle of a line of the cache. What nearly every
    // pass reads of every instruction fills the line behind, for most time goes by waiting for memory.
    uint32_t sourceIndex = kNoSourceIndex;
    uint32_t position = 0; // within the block, where a pass numbered it
    uint32_t firstUse = 0; // of its entries in the definition-use chains, which keep it
    const SIRHome& home;

    // --- The line begins here.
    // Kept by whoever holds the instruction in a list: a block of a translator or a basic block.
    CIRInstruction* next = nullptr;

private:
    SIRDestination* operands_ = nullptr; // the destinations, with the sources behind them

public:
    IROpcode opcode;
    const IRKind kind;
    uint8_t width; // channels executed: 1, 2, 4, 8, 16 or 32

private:
    uint16_t allSources_ = 0; // with the extra ones
    uint16_t sources_ = 0;
    uint8_t allDestinations_ = 0;
    uint8_t destinations_ = 0;
    uint8_t tiedSources_ = 0;
    uint8_t tiedExtraSources_ = 0;

protected:
    // For kinds that run under a predicate.
    bool predicated_ : 1 = false;
    bool predicateInverse_ : 1 = false;

public:
    bool precise : 1 = false;    // never removed, and only rewritten where the result stays exact
    bool secondHalf : 1 = false; // serves the second eight channels of its dispatch
    bool noMask : 1 = false;     // runs on all channels, enabled or not
    bool removed : 1 = false;    // taken out of its basic block
    // A loop whose body runs once, so that its end never jumps back; also on the jumps out of it.
    bool singlePass : 1 = false;
    uint8_t narrowingClass : 2 = 0;
    WidthPlan widthPlan : 1 = WidthPlan::Widen;
    uint8_t channelGroup = 0;  // quarter or half of a wide dispatch that it serves
    uint8_t auxiliarySpan = 0; // registers of the message block that a send builds

private:
    // Most instructions have few operands: these lie here, where whoever reads the instruction finds them.
    static constexpr uint32_t kOwnOperands = 5;
    alignas(SIRSource) std::byte ownOperands_[kOwnOperands * sizeof(SIRSource)];

public:
    // --- The line ends before the last of them, which most have for a tied source only.
    CIRInstruction* previous = nullptr; // as next
    CBasicBlock* block = nullptr;
    int32_t uniformity = kUniformityUnset;

    // Operands. An index past the regular ones goes on into the extra ones.
    uint32_t SourceCount() const { return sources_; }
    uint32_t ExtraSourceCount() const { return allSources_ - sources_; }
    uint32_t AllSourceCount() const { return allSources_; }
    uint32_t DestinationCount() const { return destinations_; }
    uint32_t ExtraDestinationCount() const { return allDestinations_ - destinations_; }
    uint32_t AllDestinationCount() const { return allDestinations_; }

    SIRSource& Source(uint32_t index) { return FirstSource()[CheckedSource(index)]; }
    const SIRSource& Source(uint32_t index) const { return FirstSource()[CheckedSource(index)]; }
    SIRSource& ExtraSource(uint32_t index) { return Source(sources_ + index); }
    const SIRSource& ExtraSource(uint32_t index) const { return Source(sources_ + index); }
    SIRDestination& Destination(uint32_t index) { return operands_[CheckedDestination(index)]; }
    const SIRDestination& Destination(uint32_t index) const { return operands_[CheckedDestination(index)]; }
    SIRDestination& ExtraDestination(uint32_t index) { return Destination(destinations_ + index); }
    const SIRDestination& ExtraDestination(uint32_t index) const
    {
        return Destination(destinations_ + index);
    }

    std::span<SIRSource> Sources() { return {FirstSource(), sources_}; }
    std::span<const SIRSource> Sources() const { return {FirstSource(), sources_}; }
    std::span<SIRSource> AllSources() { return {FirstSource(), allSources_}; }
    std::span<const SIRSource> AllSources() const { return {FirstSource(), allSources_}; }
    std::span<SIRDestination> Destinations() { return {operands_, destinations_}; }
    std::span<const SIRDestination> Destinations() const { return {operands_, destinations_}; }
    std::span<SIRDestination> AllDestinations() { return {operands_, allDestinations_}; }
    std::span<const SIRDestination> AllDestinations() const { return {operands_, allDestinations_}; }

    // The sources end with the tied ones.
    uint32_t TiedSourceCount() const { return tiedSources_; }
    uint32_t TiedExtraSourceCount() const { return tiedExtraSources_; }
    uint32_t GetRegularSourceCount() const { return sources_ - tiedSources_; }
    SIRSource& TiedSource(uint32_t index) { return Source(GetRegularSourceCount() + index); }
    const SIRSource& TiedSource(uint32_t index) const { return Source(GetRegularSourceCount() + index); }

    // Gives the instruction fresh operands: sources without a register, the others spanning one.
    ErrorCode InitOperands(const SIROperandCounts& counts);
    // One extra destination more, of one register that the caller names.
    ErrorCode AppendExtraDestination();
    // A copy with operands of its own, in no list; empty without memory.
    virtual RefPtr<CIRInstruction> Clone() const = 0;

    // Those of an instruction that has the same for another number of channels.
    void TakeOperandsOf(const CIRInstruction& other);
    // One element of a register for all channels.
    void SetSourceElement(uint32_t index, uint32_t reg, uint32_t element);
    // Four consecutive elements for each group of four channels, or with broadcast one of them.
    void SetSourceQuad(uint32_t index, uint32_t reg, uint32_t element, bool broadcast);
    void SetSourceImmediate(uint32_t index, uint32_t value, CDefUseChains* chains = nullptr);

    // Tied sources make the old value of a register that the instruction writes only in part one
    // of its inputs.
    void AppendTiedSource(uint32_t span);
    void AppendTiedExtraSource();
    void AddTiedSources();

    uint32_t CountImmediateSources() const;
    uint32_t CountDestinationsNotSkipped() const;
    bool HasPartialWriteMask() const;
    bool HasTypedOperand() const;
    // Index of the destination that writes the register, or AllDestinationCount().
    uint32_t FindRegisterOperand(uint32_t reg) const;

    // --- What the instruction is. Most answers are columns of the opcode table; those that read the
    // object's fields or differ by generation are virtual.
    bool Has(IRTrait trait) const { return TraitsOf(opcode).Has(trait); }
    bool IsMove() const { return opcode == IROpcode::RegisterMove || opcode == IROpcode::FlagCopy; }
    bool IsPhi() const { return kind == IRKind::Phi; }
    bool IsControlFlow() const { return kind == IRKind::ControlFlow; }
    bool IsSubroutineInstruction() const { return kind == IRKind::Subroutine; }
    bool IsSubroutineOp() const { return Has(IRTrait::SubroutineFrame); }
    bool IsCall() const { return opcode == IROpcode::FunctionCall; }
    bool IsReturnPoint() const { return opcode == IROpcode::FunctionEntry; }
    bool IsIndirectJump() const { return Has(IRTrait::IndirectJump); }
    bool IsLabelDefinition() const { return opcode == IROpcode::InterfaceBody; }
    bool EndsBlock() const { return Has(IRTrait::EndsBlock); }
    bool EndsBlockAlone() const { return Has(IRTrait::EndsBlockAlone); }
    bool MarksBlock() const { return Has(IRTrait::MarksBlock); }
    // Nothing moves across it.
    virtual bool IsFlowBoundary() const;

    virtual bool MustKeep() const;
    // Whether some of the thread's channels may have gone another way.
    bool MayMissChannels() const;
    virtual bool IsMovable() const;
    // The same for instructions that write whole registers; a compare may set its flag as well.
    virtual bool IsMovableWhole(bool allowFlagDestination = false) const;
    virtual bool IsHoistable() const;
    virtual bool IsReorderable() const;
    bool HasMultipleResults() const;
    virtual bool IsOrdinaryComputation() const; // its sources may become one-element reads
    // Same fields of the class; the caller has compared opcode and operands.
    virtual bool IsEquivalentTo(const CIRInstruction& other) const;

    bool IsCompare() const { return Has(IRTrait::Compare); }
    virtual Comparison GetComparison() const; // None where nothing is compared
    virtual void SetComparison(Comparison comparison);
    bool IsCommutative() const { return Has(IRTrait::Commutative); }
    bool IsDotProduct() const { return Has(IRTrait::DotProduct); }
    bool IsMathFunction() const { return Has(IRTrait::Math); }
    bool BlocksSinkingIntoUse() const { return Has(IRTrait::StopsSinking); }
    bool IsImmediateLoad() const;            // loads a constant into a register
    virtual bool IsUniformCandidate() const; // may become one scalar value
    bool IsMultiRegisterMove() const;
    // A move, join or split whose two sides are the same registers, or registers of one class.
    bool IsCopyWithinClass(const UnionFind* classes) const;

    // Messages and memory.
    bool IsOutputTargetRead() const { return kind == IRKind::RenderTargetRead; }
    bool IsClusterSource() const { return kind == IRKind::Vec4Sample || kind == IRKind::Sample; }
    bool IsBufferLoad() const { return kind == IRKind::SurfaceRead; }
    bool IsScratchArrayRead() const { return Has(IRTrait::ScratchArrayRead); }
    bool IsSpill() const { return Has(IRTrait::Spill); }
    bool IsFill() const { return Has(IRTrait::Fill); }
    bool IsSplitStore() const { return opcode == IROpcode::FlagToInteger; }
    bool IsGroupedRead() const { return Has(IRTrait::GroupedRead); }
    bool IsComponentReadOpcode() const { return Has(IRTrait::ComponentRead); }
    bool IsComponentRead() const { return uniformity != kUniform && IsComponentReadOpcode(); }
    bool IsCombinableLoad() const { return opcode == IROpcode::Vec4LoadTexel; }
    bool IsAlignableLoad() const { return Has(IRTrait::AlignableLoad); }
    bool IsAlignableStore() const { return Has(IRTrait::AlignableStore); }
    bool IsAlignableAccess() const { return Has(IRTrait::AlignableAccess); }
    bool IsLoweredRead() const { return Has(IRTrait::LoweredRead); }
    virtual bool IsEndOfThread() const;
    virtual bool IsBatched() const; // sent together with its neighbours, without a thread switch between
    virtual bool HasFixedLastSources() const;
    virtual bool IsBatchCandidate() const;
    virtual uint32_t GetHeaderRegisterCount() const;
    virtual ILRegister GetResourceKind() const; // None: it has no binding
    virtual uint32_t GetResourceIndex() const;
    virtual uint32_t GetElementBytes() const; // that a compute access moves at a time
    virtual uint32_t GetAccessVersion() const;
    virtual void SetAccessVersion(uint32_t version);
    // A read that returns up to four channels may leave some out. 0: it has no such choice.
    virtual uint8_t GetResultChannels() const;
    virtual void SetResultChannels(uint8_t channels);

    // Width.
    virtual void NarrowOperands(); // to eight channels that all have the same values
    // The same for sixteen channels in place of eight, whose values take twice as many registers. Empty when
    // nothing serves so many at once, or without memory.
    virtual RefPtr<CIRInstruction> Widened() const;
    virtual bool IsWideData() const; // 64-bit channels: two registers for eight of them
    // Must be emitted as halves of eight channels.
    virtual bool IsWidthLimited() const;
    // A destination may not share registers with a source.
    virtual bool RequiresDistinctDestination() const;
    // Quarter control of a native instruction that executes the given channels as the given half.
    uint32_t QuarterControl(uint32_t nativeWidth, uint32_t half) const;

    // Operands.
    virtual IRDataType GetSourceDataType(uint32_t source) const;
    virtual IRDataType GetDestinationDataType(uint32_t destination) const;
    // No result: the native sequence needs the register, and it gets a fresh one.
    virtual bool IsScratchDestination(uint32_t destination) const;
    bool UsesWriteMask(uint32_t destination, bool force) const;
    virtual bool AllowsWriteMaskNarrowing(uint32_t destination, bool force) const;
    bool AllowsSourceSwizzle() const;
    bool HasSwizzleMaskConflict() const;
    virtual bool AcceptsElementSources() const;
    bool AcceptsSourceModifiers() const;
    bool AcceptsByteSource() const; // packed ones, which some products read with more opcodes
    virtual bool IsIndexMarked(uint32_t source) const;
    virtual bool ReadsDeclaredRegisters() const;
    // Which part of the register file a register of a destination covers.
    virtual uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const;

    // Predicate: the flag register is the first extra source.
    virtual bool IsPredicated() const; // channels that it switches off keep their old value
    virtual void SetPredicated(bool predicated);
    virtual bool GetPredicateInverse() const;
    virtual void SetPredicateInverse(bool inverse, uint32_t source);

    // Ties between sources and destinations.
    virtual bool NeedsTiedSources() const;
    virtual SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const;
    virtual SIRTie GetTiedSource(uint32_t destination, uint32_t offset) const;

    // The accumulator in place of a register.
    virtual void SetImplicitDestination(bool implicit);
    virtual bool HasImplicitDestination() const;
    virtual bool IsSourceMarked(uint32_t source) const;

    // Values that few kinds keep.
    virtual bool HasMaskValue() const;
    virtual bool HasPhiMark() const;
    virtual void SetPhiMark(bool marked);
    virtual ErrorCode SetJumpTable(uint32_t count, const uint32_t* callees);
    virtual std::span<const uint32_t> GetJumpTable() const;
    virtual void RecordFeatures(CIRFeatures& features) const; // that only fields of the class tell
    virtual void SetJumpDistance(uint32_t instructions);      // that a return from an inlined function skips

    // --- What it does.
    ErrorCode EmitNativeCode(CNativeCodeEmitter& emitter);
    // Records constants and may leave a simpler instruction in the record.
    virtual ErrorCode Fold(SIRFolding& propagation);
    // In which order the native code reads and writes registers. False when that cannot be told.
    virtual bool HasRegisterAccessRecord() const;
    bool RecordRegisterAccesses(CNativeCodeEmitter& emitter, CChannelAccessCollector& accesses) const;

    // --- Sets of registers.
    // In the alignment analysis the set holds registers whose value may be no multiple of the
    // divisor. A source is free of it when the value is one for certain.
    bool IsSourceFreeOfSet(uint32_t index, uint32_t divisor, const CDynamicBitSet& registers) const;
    ErrorCode MarkDestinationInSet(uint32_t index, CDynamicBitSet& registers, bool& added) const;
    virtual ErrorCode AddDestinationsToSet(uint32_t divisor, CDynamicBitSet& registers, bool& changed) const;

protected:
    // Appends the native instructions; see ir/emit/emit_helpers.h.
    virtual void Emit(EmitContext& code);

    CIRInstruction(const SIRHome& home, IRKind kind, IROpcode opcode, uint32_t width);
    // Copies everything but the operands, the lists and the references.
    CIRInstruction(const CIRInstruction& other);

    // The body of every Clone.
    template <class T>
    static RefPtr<CIRInstruction> CloneAs(const T& original)
    {
        RefPtr<T> copy = MakePooled<T>(original.home.pool, original);
        if (!copy || !Ok(copy->CopyOperandsFrom(original)))
            return {};
        return copy;
    }
    // Gives the instruction the operands of its opcode's row; fails when the table has none.
    ErrorCode LayOutOperands(std::span<const SIROperandLayout> rows, uint32_t registersPerValue,
                             bool predicated);

private:
    SIRSource* FirstSource() const { return reinterpret_cast<SIRSource*>(operands_ + allDestinations_); }
    SIROperandCounts Counts() const;
    ErrorCode AllocateOperands(const SIROperandCounts& counts);
    void PlaceOperands(void* block, const SIROperandCounts& counts);
    void FreeOperands(SIRDestination* block);
    ErrorCode CopyOperandsFrom(const CIRInstruction& other);
    uint32_t CheckedSource(uint32_t index) const
    {
        assert(index < AllSourceCount());
        return index;
    }
    uint32_t CheckedDestination(uint32_t index) const
    {
        assert(index < AllDestinationCount());
        return index;
    }
};

// An instruction as the class that its kind or opcode tells, which builds with assertions check.
template <class T>
T& As(CIRInstruction& ir)
{
    assert(dynamic_cast<T*>(&ir));
    return static_cast<T&>(ir);
}
template <class T>
const T& As(const CIRInstruction& ir)
{
    return As<T>(const_cast<CIRInstruction&>(ir));
}
template <class T>
T* As(CIRInstruction* ir)
{
    return ir ? &As<T>(*ir) : nullptr;
}

} // namespace OXA
