// Accesses to dwords of buffers and of the thread group's memory, whichever messages make them: what the
// passes that combine them ask, and how they make wider ones.
#pragma once

#include "passes/memory/merge_reads.h"

#include <optional>

namespace OXA {

// Up to four neighbouring dwords for each lane.
struct SDwordAccess
{
    uint8_t components = 0; // that are accessed, from the address on
    uint8_t registersPerValue = 1;
    uint32_t addressSource = 0; // the one that counts bytes
    bool hasWideAddress = false;
    // Where the address names a structure, its bytes and the place in it.
    uint32_t stride = 0;
    uint32_t offset = 0;
    uint32_t firstData = 0; // behind all that names the place
    uint32_t dataCount = 0; // of a write

    bool IsWrite() const { return dataCount != 0; }
};
constexpr KindSet kDwordAccessKinds = {IRKind::SurfaceRead, IRKind::SurfaceWrite, IRKind::MemoryMessage};
// None for what is no such access, or does more.
std::optional<SDwordAccess> FindDwordAccess(const CIRInstruction& ir);

// What accesses must have in common to become one, and which dwords this one covers. False for one that stays
// alone.
bool DescribeDwordAccess(const CPass& pass, const CIRInstruction& ir, SReadKey& key, SReadRange& range,
                         KnownBases& known);
// Whether one message may serve a group of such accesses and another one, as far as bounds are concerned: an
// index below 0 leads nowhere, but what begins there may end in the buffer.
bool MayBeginTogether(const CPass& pass, const SReadKey& key, const SReadRange& group,
                      const SReadRange& range);

// An access like the other one, to these components. The data are the caller's; the results have fresh names.
// Empty without memory.
RefPtr<CIRInstruction> CreateDwordAccess(const CPass& pass, const CIRInstruction& like, uint8_t components);
// The offset matters in a structure only.
void SetPlace(CIRInstruction& access, const SIRSource& address, uint32_t offset);

} // namespace OXA
