// The lighter declaration of inputs and outputs, without interpolation: outputs of every stage,
// inputs of most, patch constants.
#pragma once

#include "declarations.h"
#include "support/status.h"

namespace OXA {

constexpr SHADER_CHANNEL kChannels[] = {SHADER_CHANNEL::X, SHADER_CHANNEL::Y, SHADER_CHANNEL::Z,
                                        SHADER_CHANNEL::W};

// Whether an output is the distance to a plane that clips or culls.
constexpr bool IsDistance(SHADER_USAGE usage)
{
    return usage == SHADER_USAGE::ClipDistance || usage == SHADER_USAGE::CullDistance;
}

struct SShaderInOutDeclType
{
    SHADER_MASK mask : 4;
    bool indexed : 1;
    bool invariant : 1;
    uint32_t reserved : 26;
    uint8_t usage[kChannelCount]; // SHADER_USAGE
    uint8_t usageIndex[kChannelCount];
};
static_assert(sizeof(SShaderInOutDeclType) == 12);

class CShaderInOutDecl : public CShaderRecordDecl<SShaderInOutDeclType>
{
public:
    static constexpr uint32_t kNoRegister = 0xffffffff;

    static ErrorCode Create(uint32_t maxRegisters, CShaderInOutDecl*& declaration);
    static void Delete(CShaderInOutDecl*& declaration);

    ~CShaderInOutDecl() override;

    // Adds channels to the register's mask; an empty mask clears it.
    void SetMask(uint32_t number, SHADER_MASK mask);
    SHADER_MASK GetMask(uint32_t number) const;
    void SetUsage(uint32_t number, SHADER_CHANNEL channel, SHADER_USAGE usage, uint32_t usageIndex);
    SHADER_USAGE GetUsage(uint32_t number, SHADER_CHANNEL channel) const;
    uint32_t GetUsageIndex(uint32_t number, SHADER_CHANNEL channel) const;
    void SetIndexed(uint32_t number, bool indexed);
    bool IsIndexed(uint32_t number) const;
    bool HasIndexing() const { return hasIndexing_; }
    void SetInvariant(uint32_t number);
    bool IsInvariant(uint32_t number) const;

    const SShaderInOutDeclType& GetElementRef(uint32_t number) const;

    // The range of registers that the program indexes at run time, as the front end found it.
    void SetMaxIndexedRegister(uint32_t number) { maxIndexedRegister_ = number; }
    uint32_t GetMaxIndexedRegister() const { return maxIndexedRegister_; }
    void SetMinIndexedRegister(uint32_t number) { minIndexedRegister_ = number; }
    uint32_t GetMinIndexedRegister() const { return minIndexedRegister_; }
    void SetIndexedRegisterCount(uint32_t count) { indexedRegisterCount_ = count; }
    uint32_t GetIndexedRegisterCount() const { return indexedRegisterCount_; }

protected:
    explicit CShaderInOutDecl(uint32_t maxRegisters);

private:
    bool hasIndexing_ = false;
    uint32_t maxIndexedRegister_ = 0;
    uint32_t minIndexedRegister_ = kNoRegister;
    uint32_t indexedRegisterCount_ = 0;
};

} // namespace OXA
