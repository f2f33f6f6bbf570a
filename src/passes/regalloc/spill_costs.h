// What it would cost to keep each register in memory.
#pragma once

#include "passes/regalloc/register_groups.h"
#include "support/bit_set.h"
#include "support/sparse_set.h"

#include <span>

namespace OXA {

class CBasicBlock;
class CIRInstruction;
class CIRProgram;
class CTranslationContext;
class CConstantDefinitions;
struct SIRDestination;
struct SIRSource;

// How a register would lie in memory, so that stores reach the channels that they should.
enum class ScratchData : uint8_t
{
    Unwritten, // comes from outside: nobody knows
    Dwords,
    Words,     // 16-bit values of 8 channels
    WideWords, // of 16 channels, which take two places
    LowQwords, // 64-bit values come in pairs of registers
    HighQwords,
    Mixed, // better stays a register
    Fixed, // others look for it at its place
};

// Whether some value is read here for the last time. What is loaded for later readers would only keep its
// place busy from here on.
bool FreesRegister(std::span<const SIRSource> sources, const CSparseSet& live);

// Sources whose registers others look for at their places: a table points there, the instruction changes
// them, as a call does where it notes the way back, or they are the thread's inputs, and more code follows
// that begins with these.
std::span<const SIRSource> FindFixedSources(const CIRInstruction& ir);
// Their registers, by what stands for their classes.
ErrorCode AddFixedRegisters(const CIRInstruction& ir, const UnionFind& classes, CDynamicBitSet& registers);

class CSpillCosts
{
public:
    // Needs the live registers of the program, and gives every group its cost. The pressure becomes that of
    // the fullest block.
    // Settled registers were spilled already. When loads are shared, so that a value stays for several
    // instructions, some others are not worth it, and what is only kept alive stays, too.
    ErrorCode Measure(const CIRProgram& program, CRegisterGroupSet& groups,
                      const CConstantDefinitions* constants, const CDynamicBitSet& settled, bool sharesLoads);

    CDynamicBitSet unspillable; // in memory they would take no fewer registers
    CDynamicBitSet scratch;     // results that only their instruction needs
    Array<ScratchData> data;    // by register
    uint32_t pressure = 0;      // ordinary registers alive at a time, at most

private:
    // Registers of one file at a point of a block.
    struct SPoint
    {
        CSparseSet live;
        CSparseSet read; // since an instruction last freed a register
    };

    void MeasureBlock(const CIRProgram& program, const UnionFind& classes, const CBasicBlock& block);
    void Visit(const CIRInstruction& ir, float weight);
    void NoteProperties(const CIRInstruction& ir);
    void NoteData(const CIRInstruction& ir, uint32_t index);
    void ChargeWrites(const CIRInstruction& ir, float weight);
    void ChargeReads(SPoint& point, float weight);

    Array<float> costs_; // by register
    CDynamicBitSet charged_;
    uint32_t firstToLeave_ = 0; // of the registers that are only kept alive somewhere
    bool isVec4_ = false;
    SPoint ordinary_;
    SPoint extra_;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
