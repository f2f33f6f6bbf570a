// Operations of the program that write a counter of the thread's profiling record.
#include "native/counter_code.h"
#include "shader/shader.h"

#include <algorithm>

namespace OXA {
namespace {

// What a client wants at an instruction.
struct CounterOperation
{
    CounterKind kind;
    ILOpcode operation;
    ILOpcode accumulating;
};

constexpr CounterOperation kCounterOperations[] = {
    {CounterKind::Time, ILOpcode::ProfileStoreTime, ILOpcode::ProfileAccumulateTime},
    {CounterKind::UpperTime, ILOpcode::ProfileTimeEnd, ILOpcode::ProfileTimeEnd},
    {CounterKind::ChannelMask, ILOpcode::ProfileStoreChannelMask, ILOpcode::ProfileStoreChannelMask},
    {CounterKind::Passage, ILOpcode::ProfileCount, ILOpcode::ProfileCount},
};

bool Accumulates(const SShaderProfilingInfo& info) { return info.mode == ProfilingMode::Accumulated; }

ILOpcode TimeOperation(const SShaderProfilingInfo& info)
{
    return Accumulates(info) ? ILOpcode::ProfileAccumulateTime : ILOpcode::ProfileStoreTime;
}

// None for counters that start with a value of the record: nothing happens at their instruction.
ILOpcode OperationOf(const SShaderProfilingInfo& info, uint32_t counter)
{
    for (const CounterOperation& row : kCounterOperations)
        if (row.kind == CounterKind{info.counterKinds[counter]})
            return Accumulates(info) ? row.accumulating : row.operation;
    return ILOpcode::None;
}

uint32_t CountCounters(const SShaderProfilingInfo& info)
{
    return info.CountsInstructions() ? std::min(info.counterCount, CounterLayoutOf(info.mode).counters) : 0;
}

bool IsTimeOperation(const CShaderInstruction& instruction)
{
    const ILOpcode opcode = instruction.GetHeader().opcode;
    return opcode == ILOpcode::ProfileStoreTime || opcode == ILOpcode::ProfileAccumulateTime;
}

void MakeOperation(CShaderInstruction& instruction, ILOpcode opcode, uint32_t counter)
{
    instruction.Init();
    instruction.SetHeader(opcode);
    instruction.SetProfileInstructionIndex(counter);
}

} // namespace

ErrorCode CShader::BeginSourceInstruction()
{
    const uint32_t number = sourceInstructions_++;
    if (profiling.mode == ProfilingMode::None)
        return ErrorCode::Success;

    // All that was added since the last time belongs to the source instruction before this one.
    const CShaderInstructionList& instructions = *Current().mainProgram;
    uint32_t& numbered = Current().numberedInstructions;
    for (; numbered < instructions.GetInstructionCount(); ++numbered) {
        CShaderInstruction* instruction = instructions.GetInstruction(numbered);
        if (instruction && !IsTimeOperation(*instruction) &&
            instruction->GetILInstructionIndex() == CShaderInstruction::kNoILInstructionIndex)
            instruction->SetILInstructionIndex(number - 1);
    }

    if (!profiling.CountsInstructions() || !IsNextCounterAt(number))
        return ErrorCode::Success;
    CShaderInstruction operation;
    MakeOperation(operation, TimeOperation(profiling), nextCounter_++);
    return AddInstruction(operation);
}

bool CShader::IsNextCounterAt(uint32_t sourceInstruction) const
{
    return nextCounter_ < CountCounters(profiling) && profiling.positions[nextCounter_] == sourceInstruction;
}

ErrorCode CShader::InsertInstrumentationMarkers()
{
    if (nextCounter_ != 0) // for a compile that failed later
        return ErrorCode::Success;
    const uint32_t counters = CountCounters(profiling);
    CShaderInstructionList& old = *program->mainProgram;
    ErrorCode status = old.Unpack();
    const auto isWanted = [&](uint32_t counter) {
        return OperationOf(profiling, counter) != ILOpcode::None &&
               profiling.positions[counter] < old.GetInstructionCount();
    };
    bool isAnyWanted = false;
    for (uint32_t counter = 0; counter < counters; ++counter)
        isAnyWanted |= isWanted(counter);
    if (!Ok(status) || !isAnyWanted)
        return status;

    RefPtr<CShaderInstructionList> rewritten = CShaderInstructionList::Create(version);
    if (!rewritten)
        return ErrorCode::OutOfMemory;
    for (uint32_t i = 0; Ok(status) && i < old.GetInstructionCount(); ++i) {
        for (uint32_t counter = 0; counter < counters; ++counter) {
            if (profiling.positions[counter] != i || !isWanted(counter))
                continue;
            CShaderInstruction operation;
            MakeOperation(operation, OperationOf(profiling, counter), counter);
            Merge(status, rewritten->AddInstruction(operation));
        }
        CShaderInstruction* instruction = old.GetInstruction(i);
        Merge(status,
              instruction ? rewritten->AddInstruction(*instruction) : CShaderInstructionList::kNoInstruction);
    }
    if (!Ok(status))
        return status;
    program->mainProgram = std::move(rewritten);
    nextCounter_ = counters;
    return status;
}

} // namespace OXA
