// The lighter declaration of inputs and outputs, without interpolation: outputs of every stage,
// inputs of most, patch constants.
#pragma once

#include "declarations.h"
#include "support/status.h"

namespace OXA {

template <class T>
class Array;

constexpr SHADER_CHANNEL kChannels[] = {SHADER_CHANNEL::X, SHADER_CHANNEL::Y, SHADER_CHANNEL::Z,
                                        SHADER_CHANNEL::W};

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

    SShaderInOutDeclType GetElement(uint32_t number) const { return GetElementRef(number); }
    const SShaderInOutDeclType& GetElementRef(uint32_t number) const;

    // The range of registers that the program indexes at run time, as the front end found it.
    void SetMaxIndexedRegister(uint32_t number) { maxIndexedRegister_ = number; }
    uint32_t GetMaxIndexedRegister() const { return maxIndexedRegister_; }
    void SetMinIndexedRegister(uint32_t number) { minIndexedRegister_ = number; }
    uint32_t GetMinIndexedRegister() const { return minIndexedRegister_; }
    void SetIndexedRegisterCount(uint32_t count) { indexedRegisterCount_ = count; }
    uint32_t GetIndexedRegisterCount() const { return indexedRegisterCount_; }

    // Registers that carry special usages; kNoRegister when none does.
    bool HasPointSize() const { return hasPointSize_; }
    uint32_t GetTextureCoordinateRegister(uint32_t usageIndex) const;              // the last one declared
    uint32_t GetFogRegister() const { return fogRegister_; }                       // the first one
    uint32_t GetSecondaryColorRegister() const { return secondaryColorRegister_; } // the first one

    // Two lists of register numbers that pixel shaders fill. Entries beyond the lists are ignored.
    void SetPixelInputRegister(uint32_t index, uint32_t number);
    void SetPixelInputRegisterCount(uint32_t count);
    uint32_t GetPixelInputRegisterCount() const { return pixelInputRegisters_.count; }
    void SetFreeSlot(uint32_t index, uint32_t slot);
    void SetFreeSlotCount(uint32_t count);

    // The pixel input registers, then the registers 0 to 7 of the mask that are not among them.
    ErrorCode BuildInputRegisterList(Array<uint32_t>& registers, uint8_t mask) const;

protected:
    explicit CShaderInOutDecl(uint32_t maxRegisters);

private:
    template <uint32_t capacity>
    struct NumberList
    {
        uint32_t numbers[capacity] = {};
        uint32_t count = 0;
    };

    bool hasIndexing_ = false;
    bool hasPointSize_ = false;
    uint32_t maxIndexedRegister_ = 0;
    uint32_t minIndexedRegister_ = kNoRegister;
    uint32_t indexedRegisterCount_ = 0;
    NumberList<10> pixelInputRegisters_;
    NumberList<8> freeSlots_;
    uint32_t textureCoordinateRegisters_[16];
    uint32_t fogRegister_ = kNoRegister;
    uint32_t secondaryColorRegister_ = kNoRegister;
};

} // namespace OXA
