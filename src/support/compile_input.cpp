/*
 * Works out facts about a stage's payload from the lists and flags in its input: the number of
 * root descriptors, the entry for a register of root constants, and the place of each constant
 * block. ReadsPayloadConstants combines them into one answer.
 */
#include "support/compile_input.h"

#include <algorithm>

namespace OXA {

uint32_t CCompilerInput::CountRootDescriptors() const
{
    uint32_t count = 0;
    for (const auto* records : {&constantBuffers, &resources, &uavs})
        for (const SBindingRecord& record : *records)
            count += record.kind == SBindingRecord::Kind::RootDescriptor;
    return count;
}

const SRootConstants* CCompilerInput::FindRootConstants(uint32_t reg, uint32_t space) const
{
    const auto* found =
        std::find_if(rootConstants.begin(), rootConstants.end(),
                     [&](const SRootConstants& at) { return at.reg == reg && at.space == space; });
    return found == rootConstants.end() ? nullptr : found;
}

SConstantBlock CCompilerInput::GetConstantBlock(uint32_t index) const
{
    constexpr uint32_t kBlockBytes = kBlockDwords * sizeof(uint32_t);
    // Of the first block, which keeps five values as wide as a root descriptor.
    const uint32_t perBlock = kBlockDwords / rootDescriptorDwords;

    if (index == 0 && stage == SHADER_TYPE::Compute)
        return {0, kBlockBytes};
    if (index >= kConstantBlocks || !hasConstantBlock[index])
        return {};
    // Five values, rounded up to whole blocks of 32 bytes: at 2 dwords each, 4 fit a block and the
    // size is 64; at 1 dword, 8 fit and it is 32. The division needs rootDescriptorDwords from 1
    // to 8.
    if (index == 0)
        return {constantBlockOffsets[0], (5 + perBlock - 1) / perBlock * kBlockBytes};
    if (index == 1)
        return {constantBlockOffsets[1], kBlockBytes};
    // The third block has no offset of its own and follows the second. Where the second is absent,
    // it begins at 0.
    const SConstantBlock before = GetConstantBlock(1);
    return {before.offset + before.size, kBlockBytes};
}

bool CCompilerInput::ReadsPayloadConstants() const
{
    if (!constantsInRegisters)
        return false;
    return rootConstantBlocks != 0 || CountRootDescriptors() != 0 || !samplers.Empty() ||
           !staticSamplers.Empty() || GetConstantBlock(0).size != 0 || GetConstantBlock(1).size != 0 ||
           GetConstantBlock(2).size != 0;
}

} // namespace OXA
