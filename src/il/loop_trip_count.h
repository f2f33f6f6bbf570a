// How often a loop runs, where the program itself says so: a counter that starts, steps and ends at
// constants.
//
// A walk over a program describes each loop here as it meets the loop's parts, hands the
// instructions of the body to ScanInstruction, and asks for the count when the loop closes. The records
// also tell which registers follow from the counter: in a copy of the body for one round those are constants.
#pragma once

#include "il/opcode_table.h"
#include "il_instruction.h"
#include "support/arrays.h"
#include "support/bit_set.h"
#include "support/hash_map.h"

#include <optional>

namespace OXA {

constexpr uint32_t kNoILIndex = 0xFFFFFFFF;

struct SLoopOperand
{
    SShaderSourceRegisterToken token;
    uint32_t value = 0;  // of an immediate
    uint32_t source = 0; // that it is of the instruction which tests the counter

    bool IsImmediate() const { return token.kind == ILRegister::Immediate; }
};

// A component of a temporary that the loop steps, or computes from one that it steps.
struct CILValueRecord
{
    uint32_t reg = kNoILIndex;
    uint32_t component = 0;
    bool isTracked = true;            // false once something else may have written it
    uint32_t definitions = 0;         // in one round
    uint32_t definition = kNoILIndex; // the instruction, if there is one only

    ILOpcode opcode = ILOpcode::None; // of that instruction, which computes the value from ...
    uint32_t parent = kNoILIndex;     // ... this record, if the loop has one of it, and ...
    uint32_t step = 0;                // ... this immediate
    ILData type = ILData::None;
    bool isHalf = false; // as large as a half, the program says

    // The counter's. Its loop goes on while it has this relation to the bound.
    ILComparison relation = ILComparison::None;
    SLoopOperand start;
    SLoopOperand bound;

    bool Is(uint32_t wantedReg, uint32_t wantedComponent) const
    {
        return reg == wantedReg && component == wantedComponent;
    }
    void Define(uint32_t index) { definition = ++definitions == 1 ? index : kNoILIndex; }
};

// Components of a temporary.
struct SILComponents
{
    uint32_t reg = kNoILIndex;
    uint8_t mask = 0;
};

struct CILLoopAnalysis
{
    static constexpr uint32_t kCounter = 0; // its place among the records

    // Fails without memory.
    ErrorCode Initialize(uint32_t temporaries);

    CILLoopAnalysis* parent = nullptr; // the loop around this one

    // --- Where its parts stand in the program.
    uint32_t open = kNoILIndex;
    uint32_t close = kNoILIndex;
    uint32_t firstExit = kNoILIndex; // of those that leave every time, or by the counter
    uint32_t compare = kNoILIndex;   // tests the counter

    // --- What the body has.
    bool hasCounterExit = false; // the first exit tests the counter
    bool isBottomTested = false; // the first round runs untested
    bool isCounted = false;      // ILOpcode::CountedLoop
    bool isSinglePass = false;
    bool hasInnerLoop = false;
    bool hasOtherBreak = false;
    bool hasContinue = false;
    bool hasCall = false;
    bool indexesByRecord = false; // registers, by a value that the records follow
    bool roundsHalves = false;    // each step of a counter that is one
    uint32_t depthBelow = 0;      // loops within loops
    uint32_t innerLength = 0;     // instructions of the innermost
    CDynamicBitSet written;       // 4 * temporary + component

    // --- Values.
    Array<CILValueRecord> records;
    CILValueRecord& Counter() const { return records[kCounter]; }
    CILValueRecord* FindRecord(uint32_t reg, uint32_t component) const;
    // Follows an instruction that runs in every round. `followed` are the components whose values the
    // records now have; what else the instruction writes they lose.
    ErrorCode ScanInstruction(const CShaderInstruction& instruction, uint32_t index, SILComponents& followed);
    // At the loop's end: what follows from a lost value is lost, too.
    void FinishLoop();

    // The counter steps towards a bound that the loop leaves as it is.
    bool EndsByCounter() const;
    // Complete rounds. Nothing when the program doesn't tell, or when they are too many to count.
    std::optional<uint64_t> ComputeTripCount() const;

private:
    bool IsCountable() const;
    bool Keeps(const SShaderSourceRegisterToken& value) const;
    bool HasCountableShape() const;
    bool StepCounter(const CShaderInstruction& instruction, const CILValueRecord* from, uint32_t step);

    HashMap<uint32_t, uint32_t> places_; // of all records but the counter's, by component
};

} // namespace OXA
