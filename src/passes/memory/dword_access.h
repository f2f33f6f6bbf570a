// Accesses to dwords of buffers and of the thread group's memory, whichever messages make them: what the
// passes that combine them ask, and how they make wider ones.
#pragma once

#include "passes/memory/merge_reads.h"

#include <optional>

namespace OXA {

// Up to four neighbouring dwords for each lane.
struct SDwordAccess
{
    uint8_t components = 0; // a bit for each dword from the address on
    uint8_t registersPerValue = 1;
    uint32_t addressSource = 0; // the source that counts bytes
    bool hasWideAddress = false;
    // Where the address is the index of a structure: the structure's bytes, and the place in it.
    uint32_t stride = 0;
    uint32_t offset = 0;
    uint32_t firstData = 0; // the first source that a write takes as data
    uint32_t dataCount = 0; // of a write

    bool IsWrite() const { return dataCount != 0; }
};
constexpr KindSet kDwordAccessKinds = {IRKind::SurfaceRead, IRKind::SurfaceWrite, IRKind::MemoryMessage};
// None for instructions that are no such access, or do more.
std::optional<SDwordAccess> FindDwordAccess(const CIRInstruction& ir);

// What accesses must have in common to become one, and which dwords this one covers. False for one that stays
// alone.
bool DescribeDwordAccess(const CPass& pass, const CIRInstruction& ir, SReadKey& key, SReadRange& range,
                         KnownBases& known);
// Whether one message may serve a group and another access, too, as far as bounds are concerned. A message
// that begins below address 0 leads nowhere, even where it would end in the buffer.
bool MayBeginTogether(const CPass& pass, const SReadKey& key, const SReadRange& group,
                      const SReadRange& range);

// Creates an access like the other one, but to these components, with new registers for its results. The
// caller adds the data. Empty without memory.
RefPtr<CIRInstruction> CreateDwordAccess(const CPass& pass, const CIRInstruction& like, uint8_t components);
// Sets the address of an access, and the offset if it is one to a structure.
void SetPlace(CIRInstruction& access, const SIRSource& address, uint32_t offset);

} // namespace OXA
