// Temporary arrays that the program indexes at run time, and which of their channels the compiler
// keeps in registers.
#pragma once

#include "declarations.h"

namespace OXA {

struct SShaderIndexedTempDeclType
{
    static constexpr uint32_t kRows = 4; // selections made for different kernels

    uint32_t arraySize; // registers; zero when there is no array
    bool marks[kRows][kChannelCount];
    SHADER_MASK channelMask : 8; // channels that the program uses
    bool kindFlag;
    bool excluded; // must stay in memory
};

// An array exists once its size is set; the other operations pass over registers without one.
class CShaderIndexedTempDecl : public CShaderRecordDecl<SShaderIndexedTempDeclType>
{
public:
    // The declaration grows as needed, whatever the count.
    static ErrorCode Create(uint32_t maxRegisters, CShaderIndexedTempDecl*& declaration);
    static void Delete(CShaderIndexedTempDecl*& declaration);

    ~CShaderIndexedTempDecl() override;

    // Starts over with a new array. Zero removes it.
    void SetArraySize(uint32_t number, uint32_t size);
    // Keeps everything else.
    void ResetArraySize(uint32_t number, uint32_t size);
    uint32_t GetArraySize(uint32_t number) const;

    void SetExcluded(uint32_t number);
    bool IsExcluded(uint32_t number) const;
    void SetKindFlag(uint32_t number);
    bool GetKindFlag(uint32_t number) const;
    void AddChannelMask(uint32_t number, SHADER_MASK mask);
    SHADER_MASK GetChannelMask(uint32_t number) const;

    // Chooses a channel of the array to be kept in registers.
    void MarkChannel(uint32_t number, uint32_t row, uint32_t channel);
    bool IsChannelMarked(uint32_t number, uint32_t row, uint32_t channel) const;
    uint32_t GetMarkedCount(uint32_t row) const;

    const SShaderIndexedTempDeclType* GetRecordPointer(uint32_t number) const;

protected:
    CShaderIndexedTempDecl();

private:
    SShaderIndexedTempDeclType* Find(uint32_t number);

    uint32_t markedCounts_[SShaderIndexedTempDeclType::kRows] = {};
};

} // namespace OXA
