/*
 * Keeps one record per indexed temporary array, and beside the records a running count of marked
 * channels for each row. A nonzero arraySize is what makes an array exist, so SetArraySize has to
 * come first: the setters that go through Find do nothing until then. Marks live in the records
 * and their totals in markedCounts_, and the two have to change together. MarkChannel adds to
 * both, and SetArraySize takes the marks of the array that it replaces out of both.
 */
#include "il/declarations_indexed_temp.h"

#include "il/declarations_elements.h"
#include "il/declarations_factory.h"

#include <algorithm>
#include <utility>

namespace OXA {

namespace {

constexpr uint32_t kFirstArrays = 2;
constexpr uint32_t kRows = SShaderIndexedTempDeclType::kRows;

} // namespace

// Passes true and a fixed count where the input and resource declarations pass false and the
// caller's maximum.
CShaderIndexedTempDecl::CShaderIndexedTempDecl() : CShaderRecordDecl(true, kFirstArrays) {}
CShaderIndexedTempDecl::~CShaderIndexedTempDecl() = default;

ErrorCode CShaderIndexedTempDecl::Create(uint32_t, CShaderIndexedTempDecl*& declaration)
{
    return Finish(declaration = new CShaderIndexedTempDecl);
}

void CShaderIndexedTempDecl::Delete(CShaderIndexedTempDecl*& declaration)
{
    // The caller's pointer becomes null, and deleting null does nothing, so a second call has no
    // effect.
    delete std::exchange(declaration, nullptr);
}

// Checks through the reading path first, so a number without an array yields null and
// ElementToWrite isn't called for it.
SShaderIndexedTempDeclType* CShaderIndexedTempDecl::Find(uint32_t number)
{
    return GetRecordPointer(number) ? ElementToWrite(number) : nullptr;
}

const SShaderIndexedTempDeclType* CShaderIndexedTempDecl::GetRecordPointer(uint32_t number) const
{
    const SShaderIndexedTempDeclType& record = Element(number);
    return record.arraySize != 0 ? &record : nullptr;
}

void CShaderIndexedTempDecl::SetArraySize(uint32_t number, uint32_t size)
{
    SShaderIndexedTempDeclType* record = ElementToWrite(number);
    if (!record)
        return;
    // The old marks leave the totals before the record is cleared, since afterwards they can't be
    // counted. If a row has 5 marks in all and 3 of them belong to this array, 2 remain.
    for (uint32_t row = 0; row < kRows; ++row)
        markedCounts_[row] -= static_cast<uint32_t>(std::ranges::count(record->marks[row], true));
    *record = {};
    record->arraySize = size;
}

void CShaderIndexedTempDecl::ResetArraySize(uint32_t number, uint32_t size)
{
    if (SShaderIndexedTempDeclType* record = Find(number))
        record->arraySize = size;
}

uint32_t CShaderIndexedTempDecl::GetArraySize(uint32_t number) const { return Element(number).arraySize; }

void CShaderIndexedTempDecl::SetExcluded(uint32_t number)
{
    if (SShaderIndexedTempDeclType* record = Find(number))
        record->excluded = true;
}

bool CShaderIndexedTempDecl::IsExcluded(uint32_t number) const { return Element(number).excluded; }

void CShaderIndexedTempDecl::SetKindFlag(uint32_t number)
{
    if (SShaderIndexedTempDeclType* record = Find(number))
        record->kindFlag = true;
}

bool CShaderIndexedTempDecl::GetKindFlag(uint32_t number) const { return Element(number).kindFlag; }

void CShaderIndexedTempDecl::AddChannelMask(uint32_t number, SHADER_MASK mask)
{
    if (SShaderIndexedTempDeclType* record = Find(number))
        record->channelMask = record->channelMask | mask;
}

SHADER_MASK CShaderIndexedTempDecl::GetChannelMask(uint32_t number) const
{
    return Element(number).channelMask;
}

void CShaderIndexedTempDecl::MarkChannel(uint32_t number, uint32_t row, uint32_t channel)
{
    SShaderIndexedTempDeclType* record = Find(number);
    if (!record || row >= kRows || channel >= kChannelCount)
        return;
    // The exchange returns the earlier mark, so marking the same channel twice counts once.
    if (!std::exchange(record->marks[row][channel], true))
        ++markedCounts_[row];
}

bool CShaderIndexedTempDecl::IsChannelMarked(uint32_t number, uint32_t row, uint32_t channel) const
{
    // The row and channel are tested before they index the marks; outside the range the answer is
    // false.
    return row < kRows && channel < kChannelCount && Element(number).marks[row][channel];
}

uint32_t CShaderIndexedTempDecl::GetMarkedCount(uint32_t row) const
{
    return row < kRows ? markedCounts_[row] : 0;
}

} // namespace OXA
