/*
 * Fills input and output declarations for front ends, with one overload for each kind of
 * declaration. DeclareRegister declares a register, adds to its mask and gives the named channels
 * their usage. DeclareIndexed marks a range of registers and widens the indexed range that the
 * declaration keeps, so it can be called repeatedly.
 */
#include "il/declare_registers.h"

#include <algorithm>

namespace OXA {
namespace {

// The first register behind the range, limited to the declaration. With 16 registers, a last one
// of 9 gives 10 and a last one of 20 gives 16. Comparing before adding keeps a last register of
// UINT32_MAX from wrapping to 0.
uint32_t EndOfRange(const CShaderFiniteDecl& declaration, uint32_t last)
{
    const uint32_t registers = declaration.GetMaxRegisters();
    return last < registers ? last + 1 : registers;
}

} // namespace

void DeclareRegister(CShaderInputDecl& declaration, uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                     uint32_t usageIndex)
{
    declaration.Declare(reg);
    // Passing None clears the register's mask, and the loop below then sets no usage.
    declaration.SetMask(reg, channels);
    for (const SHADER_CHANNEL channel : kChannels) {
        if (!Contains(channels, channel))
            continue;
        declaration.SetUsage(reg, channel, usage);
        declaration.SetUsageIndex(reg, channel, usageIndex);
    }
}

void DeclareRegister(CShaderInOutDecl& declaration, uint32_t reg, SHADER_USAGE usage, SHADER_MASK channels,
                     uint32_t usageIndex)
{
    declaration.Declare(reg);
    declaration.SetMask(reg, channels);
    for (const SHADER_CHANNEL channel : kChannels)
        if (Contains(channels, channel))
            declaration.SetUsage(reg, channel, usage, usageIndex);
}

void DeclareIndexed(CShaderInputDecl& declaration, uint32_t first, uint32_t last)
{
    // An empty range must not reach the minimum and maximum below, which it would widen.
    if (first > last)
        return;
    uint32_t count = declaration.GetNumIndexedInputRegisters();
    for (uint32_t reg = first; reg < EndOfRange(declaration, last); ++reg) {
        // Counted before the mark is set, so registers in overlapping ranges count once: 2 to 5
        // and then 4 to 7 gives 4 + 2 = 6.
        count += !declaration.IsIndexed(reg);
        declaration.SetIndexed(reg, true);
    }
    declaration.SetNumIndexedInputRegisters(count);
    declaration.SetMinIndexedInputRegisterNum(std::min(declaration.GetMinIndexedInputRegisterNum(), first));
    declaration.SetMaxIndexedInputRegisterNum(std::max(declaration.GetMaxIndexedInputRegisterNum(), last));
}

void DeclareIndexed(CShaderInOutDecl& declaration, uint32_t first, uint32_t last)
{
    if (first > last)
        return;
    for (uint32_t reg = first; reg < EndOfRange(declaration, last); ++reg)
        declaration.SetIndexed(reg, true);
    const uint32_t lowest = std::min(declaration.GetMinIndexedRegister(), first);
    const uint32_t highest = std::max(declaration.GetMaxIndexedRegister(), last);
    declaration.SetMinIndexedRegister(lowest);
    declaration.SetMaxIndexedRegister(highest);
    // Unlike for inputs, this is the width of the whole span, gaps included. Adding 6 to 7 to a
    // span of 2 to 3 gives 7 - 2 + 1 = 6, though only 4 registers are marked.
    declaration.SetIndexedRegisterCount(highest - lowest + 1);
}

} // namespace OXA
