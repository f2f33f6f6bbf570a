// Lifetime and copies of instructions.
#include "il_instruction.h"

#include "il/instruction_block.h"
#include "il/instruction_fields.h"
#include "support/heap.h"
#include "support/status.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>

namespace OXA {

using Fields = ILInstructionFields;

CShaderInstruction::CShaderInstruction()
    : resourceType_(SHADER_RESOURCE_TYPE::Undeclared), destinationCapacity_(kInlineDestinations),
      sourceCapacity_(kInlineSources)
{
    // The pointers must be null and the capacities inline before Init, which begins by releasing
    // extended storage and would otherwise act on indeterminate values.
    const auto clear = [this](const auto& field) { this->*field.moreValues = nullptr; };
    Fields::ForEachDestinationField(clear);
    Fields::ForEachSourceField(clear);
    Init();
}

CShaderInstruction::~CShaderInstruction() { DeallocateExtendedRegisters(); }

// Being noexcept, it may return null, in which case the new expression skips the constructor and
// yields null. Callers have to test the result.
void* CShaderInstruction::operator new(size_t bytes) noexcept
{
    return ILInstructionBlock::PlaceAlone(bytes);
}
void CShaderInstruction::operator delete(void* place) noexcept { ILInstructionBlock::Free(place); }

void CShaderInstruction::Init()
{
    // Has to come before the capacities are reset below, because they decide whether there is
    // anything to free.
    DeallocateExtendedRegisters();
    const auto reset = [this](const auto& field) {
        // Each field has its own initial value, so the arrays cannot simply be zeroed.
        std::ranges::fill(this->*field.inlineValues, field.initial);
    };
    Fields::ForEachDestinationField(reset);
    Fields::ForEachSourceField(reset);
    header_ = {};
    predicate_ = {};
    std::ranges::fill(addressOffsets_, 0);
    label_ = 0;
    length_ = 0;
    streamOutNumber_ = 0;
    singlePassLoop_ = false;
    profileIndex_ = 0;
    ilInstructionIndex_ = kNoILInstructionIndex;
    destinationCapacity_ = kInlineDestinations;
    sourceCapacity_ = kInlineSources;
}

// Frees the arrays but leaves the capacities as they are; a caller that goes on using the
// instruction must set them itself.
void CShaderInstruction::DeallocateExtendedRegisters()
{
    // Extended arrays exist only if one of the capacities exceeds its inline number, so the
    // capacities must be changed along with the storage.
    if (destinationCapacity_ <= kInlineDestinations && sourceCapacity_ <= kInlineSources)
        return; // as nearly all instructions
    const auto release = [this](const auto& field) {
        // Fields that did not outgrow their inline part hold null here.
        FreeBytes(this->*field.moreValues);
        this->*field.moreValues = nullptr;
    };
    Fields::ForEachDestinationField(release);
    Fields::ForEachSourceField(release);
}

// Gives the instruction room for the stated operands. Earlier extended values are dropped, while
// inline values, header and other fields stay.
ErrorCode CShaderInstruction::InitVariable(uint32_t numDestinations, uint32_t numSources)
{
    constexpr uint32_t kMostOperands = 1 << 16; // no program prints as much
    // Refused before anything is released. The bound also keeps the byte counts computed below
    // small.
    if (std::max(numDestinations, numSources) > kMostOperands)
        return Refused();
    DeallocateExtendedRegisters();
    // Set before the allocations, since DeallocateExtendedRegisters goes by them if one of these
    // fails midway.
    destinationCapacity_ = numDestinations;
    sourceCapacity_ = numSources;

    bool enoughMemory = true;
    const auto extend = [&](uint32_t count) {
        return [this, &enoughMemory, count](const auto& field) {
            // Only the part beyond the inline array is allocated: with 3 inline values and a count
            // of 10, room for 7. After a failure the remaining fields are skipped and keep their
            // null pointers.
            const size_t inlineCount = std::size(this->*field.inlineValues);
            if (!enoughMemory || count <= inlineCount)
                return;
            using Value = std::remove_cvref_t<decltype(field.initial)>;
            auto* values = static_cast<Value*>(AllocateBytes((count - inlineCount) * sizeof(Value)));
            enoughMemory = values != nullptr;
            // The memory is raw, so the values are constructed in it rather than assigned.
            if (values)
                std::uninitialized_fill_n(values, count - inlineCount, field.initial);
            this->*field.moreValues = values;
        };
    };
    Fields::ForEachDestinationField(extend(numDestinations));
    Fields::ForEachSourceField(extend(numSources));

    // Back to the inline capacities, so the instruction remains usable and its destructor finds
    // nothing to free twice.
    if (!enoughMemory) {
        DeallocateExtendedRegisters();
        destinationCapacity_ = kInlineDestinations;
        sourceCapacity_ = kInlineSources;
    }
    return SuccessIf(enoughMemory, ErrorCode::OutOfMemory);
}

ErrorCode CShaderInstruction::CopyInstruction(const CShaderInstruction& source)
{
    // Without this, InitVariable would free the very storage that is about to be read.
    if (&source == this)
        return ErrorCode::Success;
    // Other opcodes need no new storage. The destination count comes from the header, the number
    // of sources from the capacity of the source.
    if (IsVariableLengthOpcode(source.header_)) {
        const uint32_t destinations = GetOpcodeNumDestinations(source.header_);
        // Comes before the header is copied, so on failure this instruction keeps its old header
        // but has lost its extended operands.
        if (const ErrorCode status = InitVariable(destinations, source.sourceCapacity_); !Ok(status))
            return status;
    }
    // `select` picks the same field in both objects, so one visitor serves for reading and
    // writing.
    const auto copy = [&](auto select) { select(*this) = select(source); };
    header_ = source.header_;
    Fields::VisitOperands(source, copy);
    Fields::VisitExtras(source, copy);
    Fields::VisitIndices(copy);
    return ErrorCode::Success;
}

// An operand is spread over parallel arrays, so its token, immediates, and both index registers
// with their offsets must move together. Address offsets belong to the whole instruction and are
// not copied.
void CShaderInstruction::CopySource(const CShaderInstruction& from, uint32_t fromIndex, uint32_t toIndex)
{
    SetSourceRegister(toIndex, from.GetSourceRegister(fromIndex));
    Fields::kImmediates.Set(*this, toIndex, Fields::kImmediates.Get(from, fromIndex));
    SetSourceIndirectRegister(toIndex, from.GetSourceIndirectRegister(fromIndex));
    SetSourceIndirectRegisterOffset(toIndex, from.GetSourceIndirectRegisterOffset(fromIndex));
    SetSourceIndirectOffset(toIndex, from.GetSourceIndirectOffset(fromIndex));
    SetSourceAccessRegister(toIndex, from.GetSourceAccessRegister(fromIndex));
    SetSourceAccessRegisterOffset(toIndex, from.GetSourceAccessRegisterOffset(fromIndex));
    SetSourceAccessOffset(toIndex, from.GetSourceAccessOffset(fromIndex));
}

// Same as CopySource for the four fields of a destination; destinations have no immediates and no
// access register.
void CShaderInstruction::CopyDestination(const CShaderInstruction& from, uint32_t fromIndex, uint32_t toIndex)
{
    SetDestinationRegister(toIndex, from.GetDestinationRegister(fromIndex));
    SetDestinationIndirectRegister(toIndex, from.GetDestinationIndirectRegister(fromIndex));
    SetDestinationIndirectRegisterOffset(toIndex, from.GetDestinationIndirectRegisterOffset(fromIndex));
    SetDestinationIndirectOffset(toIndex, from.GetDestinationIndirectOffset(fromIndex));
}

ErrorCode CShaderInstruction::DebugPrint(char*, uint32_t) const { return ErrorCode::Success; }
ErrorCode CShaderInstruction::DebugPrint(const CShaderDebugLocationInfo*, char*, uint32_t) const
{
    return ErrorCode::Success;
}

} // namespace OXA
