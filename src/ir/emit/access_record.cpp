#include "ir/emit/access_record.h"

#include "ir/instruction.h"

namespace OXA {
namespace {

constexpr uint32_t kRegisterBytes = 32;

struct Found
{
    uint32_t operand = 0;
    uint32_t part = 0; // register within the operand
    uint64_t bits = 0; // of all operands that name the register, by its number among the registers of all
};

// Looks among the operands from `first` on, up to `end`.
template <class Operand>
Found Find(std::span<const Operand> operands, uint32_t first, uint32_t end, uint32_t reg)
{
    Found found;
    uint32_t number = 0;
    for (uint32_t i = 0; i < end; number += operands[i++].span) {
        if (i < first || !operands[i].IsRegister() || !operands[i].Covers(reg))
            continue;
        const uint32_t part = reg - operands[i].reg;
        if (found.bits == 0)
            found = {i, part};
        found.bits |= uint64_t{1} << (number + part) % 64;
    }
    return found;
}

} // namespace

void AccessRecord::Add(const Elements& elements)
{
    if (operandCount_ == operands_.size())
        return GiveUp();
    operands_[operandCount_++] = elements;
}

void AccessRecord::AddFlag(uint32_t flag, bool isWritten)
{
    flags_[isWritten] = flag;
    hasFlag_[isWritten] = true;
}

void AccessRecord::Record(uint32_t reg, bool isExtra, bool isWritten)
{
    const uint32_t sources = ir_.SourceCount(), destinations = ir_.DestinationCount();
    if (!isWritten) {
        const Found read =
            Find(ir_.AllSources(), isExtra ? sources : 0, isExtra ? ir_.AllSourceCount() : sources, reg);
        read_ |= read.bits;
        if (read.bits != 0)
            return accesses_.Add({.operand = read.operand, .channel = read.part});
    }
    const Found result = Find(ir_.AllDestinations(), isExtra ? destinations : 0,
                              isExtra ? ir_.AllDestinationCount() : destinations, reg);
    if (result.bits == 0)
        return;
    // Several steps may write a part of the register each. What the first ones wrote has to stay.
    if (!isWritten || (written_ & result.bits) != 0)
        accesses_.Add({.operand = result.operand, .channel = result.part, .isDestination = true});
    if (isWritten) {
        accesses_.Add(
            {.operand = result.operand, .channel = result.part, .isDestination = true, .isWrite = true});
        written_ |= result.bits;
    }
}

void AccessRecord::RecordElements(const Elements& elements, uint32_t firstLane, uint32_t lanes)
{
    uint32_t last = ~0u;
    for (uint32_t lane = firstLane; lane < firstLane + lanes; ++lane) {
        const auto& [verticalStride, width, horizontalStride] = elements.region;
        const uint32_t element = lane / width * verticalStride + lane % width * horizontalStride;
        const uint32_t reg = (elements.first + element * elements.bytes) / kRegisterBytes;
        if (reg != last)
            Record(reg, false, elements.isWritten);
        last = reg;
    }
}

// The hardware works on one register of results after the other.
void AccessRecord::EndStep(uint32_t lanes)
{
    bool isHalved = false;
    for (uint32_t i = 0; i < operandCount_; ++i) {
        const Elements& elements = operands_[i];
        isHalved |= elements.isWritten && lanes > 1 &&
                    lanes * elements.region.horizontalStride * elements.bytes > kRegisterBytes;
    }
    const uint32_t lanesAtOnce = isHalved ? lanes / 2 : lanes;
    for (uint32_t lane = 0; lane < lanes; lane += lanesAtOnce) {
        for (uint32_t i = 0; i < operandCount_; ++i)
            RecordElements(operands_[i], lane, lanesAtOnce);
        for (const bool isWritten : {false, true})
            if (hasFlag_[isWritten])
                Record(flags_[isWritten], true, isWritten);
        accesses_.EndInstruction();
    }
    operandCount_ = 0;
    hasFlag_ = {};
}

bool AccessRecord::IsComplete() const
{
    const auto registersOf = [](const auto& operands) {
        uint32_t count = 0;
        for (const SIROperand& operand : operands)
            count += operand.span;
        return count;
    };
    const uint32_t sources = registersOf(ir_.AllSources()), results = registersOf(ir_.AllDestinations());
    return isKnown_ && sources < 64 && results < 64 && accesses_.IsComplete() &&
           read_ == (uint64_t{1} << sources) - 1 && written_ == (uint64_t{1} << results) - 1;
}

} // namespace OXA
