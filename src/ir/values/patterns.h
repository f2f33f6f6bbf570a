// What becomes of a value, and where it came from: questions that several passes ask before they
// store it in fewer bits or rewrite how it is computed.
#pragma once

#include <cstdint>

namespace OXA {

class CDefUseChains;
class CIRInstruction;

// Whether everybody who reads the first result reads no more than its lowest byte, moves and phis
//  included. False when memory runs out.
bool AreUsesCompatible(const CIRInstruction& instruction, const CDefUseChains& chains);

// Whether the first result is a number below 256 in whole dwords. False when memory runs out.
bool IsValueSafeForNarrowing(const CIRInstruction& instruction, const CDefUseChains& chains);

// Whether a result addresses a scattered read, at once or (with followsSums) by way of an offset that
// is added, widened to 64 bits and added to the base.
bool HasOpcodeChainUse(const CIRInstruction& instruction, bool followsSums, const CDefUseChains& chains);

} // namespace OXA
