// Where the instructions of a program stand in the client's source text.
#pragma once

#include "support/arrays.h"
#include "support/ref_ptr.h"

#include <cstdint>

namespace OXA {

// Filled while the client builds the program, then finished once; nothing can be looked up before
// that. Entries are found by the IL instruction index of their instruction.
class CShaderDebugLocationInfo : public RefCounted
{
public:
    static RefPtr<CShaderDebugLocationInfo> Create() { return MakeRef<CShaderDebugLocationInfo>(); }

    // `location` holds the line in its low 24 bits and the column above.
    ErrorCode AddLocation(uint32_t location, uint32_t fileIndex, uint32_t& index);
    void Finalize() { finished_ = true; }

    bool IsEmpty() const { return entries_.Empty(); }

    // All 0 for an index without an entry.
    uint64_t GetLocation(uint32_t index) const { return finished_ ? entries_.Get(index) : 0; }
    uint32_t GetLineNumber(uint32_t index) const { return GetLocation(index) & 0xFFFFFF; }
    uint32_t GetColumnNumber(uint32_t index) const { return GetLocation(index) >> 24 & 0xFF; }
    uint32_t GetFileIndex(uint32_t index) const { return static_cast<uint32_t>(GetLocation(index) >> 32); }

private:
    Array<uint64_t> entries_;
    bool finished_ = false;
};

} // namespace OXA
