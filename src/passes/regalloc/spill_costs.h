// What it would cost to keep each register in memory.
#pragma once

#include "passes/regalloc/joined_registers.h"
#include "passes/regalloc/register_groups.h"
#include "passes/regalloc/waiting_registers.h"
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
    Unwritten, // by any instruction: comes from outside
    Dwords,
    Words,     // 16-bit values of 8 channels
    WideWords, // 16-bit values of 16 channels, which take two places
    LowQwords, // 64-bit values come in pairs of registers
    HighQwords,
    WholeQwords, // the same as they lie in registers, for values that are stored whatever channels run
    Mixed,       // several of these: stays a register
    Fixed,       // stays a register, see FindFixedSources
};

// Whether one of the sources is not alive behind its instruction, so that a register gets free. Spilled
// values for later readers are loaded behind it then: in front of it they would take a register more.
bool FreesRegister(std::span<const SIRSource> sources, const WorkingSet& live);

// Sources whose registers must not be spilled: a table points to them, the instruction changes them, as a
// call does where it notes the way back, or they are the thread's inputs, with which code that follows the
// program begins.
std::span<const SIRSource> FindFixedSources(const CIRInstruction& ir);
// Adds the registers of the fixed sources, each as the one that stands for its class.
ErrorCode AddFixedRegisters(const CIRInstruction& ir, const UnionFind& classes, CDynamicBitSet& registers);

class CSpillCosts
{
public:
    // Needs the live registers of the program, and gives every group its cost. The pressure becomes that of
    // the fullest block.
    // Settled registers were spilled already, and are unspillable. Where neighbours share loads, so are
    // registers that are only read before another one gets free, and those that KeepAlive reads.
    ErrorCode Measure(const CIRProgram& program, CRegisterGroupSet& groups,
                      const CConstantDefinitions* constants, const CDynamicBitSet& settled, bool sharesLoads);

    CDynamicBitSet unspillable; // in memory they would take no fewer registers
    // Results that only their instruction needs, such as payloads. They have nothing to do with scratch
    // memory.
    CDynamicBitSet scratchResults;
    Array<ScratchData> data; // by register
    // Registers of 64-bit values that are written for some channels, while others need what they have there.
    CDynamicBitSet inParts;
    uint32_t pressure = 0; // ordinary registers alive at a time, at most

private:
    void MeasureBlock(const CIRProgram& program, const CBasicBlock& block);
    void Visit(const CIRInstruction& ir, float weight);
    void NoteProperties(const CIRInstruction& ir);
    void NoteData(const CIRInstruction& ir, uint32_t index);
    bool IsNeededElsewhere(const CBasicBlock& block, const SIRDestination& destination);
    void ChargeWrites(const CIRInstruction& ir, float weight);
    void ChargeReads(CSparseSet& reads, float weight);
    void End(uint32_t reg, bool isExtra) { alive_ -= live_.TakeBit(reg) && !isExtra; }

    CWaitingRegisters waiting_;
    Array<float> costs_; // by register
    CDynamicBitSet charged_;
    uint32_t firstToLeave_ = 0; // of the registers that KeepAlive reads: those below are unspillable
    bool isVec4_ = false;
    CJoinedRegisters joined_;
    WorkingSet flags_;
    WorkingSet live_;    // at the instruction at hand
    uint32_t alive_ = 0; // the ordinary registers among these
    // What is read from there on, up to the next instruction that frees a register.
    CSparseSet ordinaryReads_, extraReads_;
    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
