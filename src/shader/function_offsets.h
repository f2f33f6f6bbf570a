// Lets a driver choose the functions behind a shader's interfaces without a new compile: it writes their
// place into the buffer that the kernel's calls read.
#pragma once

#include "support/arrays.h"
#include "support/ref_ptr.h"

#include <span>

namespace OXA {

struct SShaderILState;

// What a function table puts into the call buffer.
struct SFunctionTableOffsets
{
    static constexpr uint32_t kCallBufferDwords = 0x4000; // as many as a constant buffer has
    static constexpr uint32_t kDwordsPerSlot = 4;
    static constexpr bool IsSlot(uint32_t position)
    {
        return position % kDwordsPerSlot == 0 && position < kCallBufferDwords;
    }

    struct Body
    {
        uint32_t words[3];
    };
    // An interface register that the table may be bound to.
    struct CallSite
    {
        uint32_t reg = 0;
        Array<uint32_t> positions; // of each method, in dwords
    };

    uint32_t table = 0;
    Array<Body> bodies;
    Array<CallSite> callSites;
};

class CVFuncOffsets : public RefCounted
{
public:
    // Finds the functions of a shader whose kernel is finished. Empty without memory.
    static RefPtr<CVFuncOffsets> Create(const SShaderILState& program);

    // Binds a table to each interface register. Tables that the shader lacks are passed over; one that
    // doesn't fit its register ends the update.
    ErrorCode UpdateCallBuffer(uint32_t* callBuffer, std::span<const uint32_t> boundTables) const;

    Array<SFunctionTableOffsets> tables;

private:
    ErrorCode AddTable(const SShaderILState& program, uint32_t number);
};

} // namespace OXA
