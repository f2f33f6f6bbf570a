// Which constants reach a kernel in registers instead of being read from their buffers.
#pragma once

#include "il_tokens.h"
#include "support/arrays.h"

namespace OXA {

// One component of a constant buffer's element.
struct SBufferComponent
{
    uint32_t buffer = 0;
    uint32_t row = 0;
    uint32_t component = 0;
    uint32_t operation = 0; // applied on the way; 0 for the plain value

    bool IsFollowedBy(const SBufferComponent& next) const
    {
        return next.buffer == buffer && next.row == row && next.operation == operation &&
               next.component == component + 1;
    }
    friend bool operator==(const SBufferComponent&, const SBufferComponent&) = default;
};

struct SPushedRegister
{
    bool isUsed = false;
    // How many channels from this one on hold components that follow each other; 0 when it is empty.
    uint32_t run[kChannelCount] = {};
    SBufferComponent source[kChannelCount];
};

// By the number of the register that receives the constants.
class CPushedConstantTable
{
public:
    static constexpr uint32_t kRegisters = 96;

    // Components that follow each other go to channels that do. Fails for channels that no register has.
    ErrorCode AddEntry(const SBufferComponent& first, uint32_t reg, uint32_t firstChannel, uint32_t count);
    // The register that holds all four components that the swizzle selects, and where it has them.
    bool Find(const SBufferComponent& element, SShaderSwizzle swizzle, uint32_t& reg,
              SShaderSwizzle& place) const;

    bool IsEmpty() const { return registers_.Empty(); }
    // All registers up to the last one in use.
    const Array<SPushedRegister>& Registers() const { return registers_; }

private:
    Array<SPushedRegister> registers_;
};

} // namespace OXA
