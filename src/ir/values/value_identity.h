// Finds instructions that compute the same value.
#pragma once

#include <cstdint>

namespace OXA {

class CIRInstruction;

// Of the same width, for the same channels, and enabled alike as far as no predicate says otherwise.
bool RunOnSameChannels(const CIRInstruction& a, const CIRInstruction& b);
// The same for two of one function, where phis stand for whatever channels arrive.
bool MayShareChannels(const CIRInstruction& a, const CIRInstruction& b);

// Sources 0 and 1 may change places without any other change.
bool IsOrderFree(const CIRInstruction& instruction);

// Equal for instructions that compute the same value.
uint32_t ComputeValueHash(const CIRInstruction& instruction);

struct SIdentityRules
{
    // Moves and selects must agree in the exact type of their results, not only in its size.
    bool exactTypes = false;
    bool writeMasks = false; // must agree too
};

bool IsSameComputation(const CIRInstruction& a, const CIRInstruction& b, const SIdentityRules& rules);

} // namespace OXA
