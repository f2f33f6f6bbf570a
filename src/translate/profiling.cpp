/*
 * Chooses measuring instructions by the profiling mode that the stage reports and emits them
 * before the program, after it, and where the program has a profiling operation of its own. Start
 * and end look the mode up in one table, and a mode without a row there gets neither. Operations
 * of the program don't use that table: they check their counter against the layout of the mode and
 * choose the instruction by their own opcode. All three paths emit through one helper, which
 * attaches the profiling info, the client and a counter number to the instruction.
 */
#include "translate/profiling.h"

#include "il_instruction.h"
#include "ir/classes/stage/profiling.h"
#include "ir/program/translation_context.h"
#include "native/counter_code.h"
#include "translate/ir_building.h"
#include "translate/translator.h"

namespace OXA {
namespace {

struct ModeOpcodes
{
    ProfilingMode mode;
    IROpcode start;
    IROpcode end;
};
// Marked modes share the opcodes of their unmarked ones. The exact mode is still in the info that
// goes with each instruction.
constexpr ModeOpcodes kModes[] = {
    {ProfilingMode::Threads, IROpcode::ProfilingStartMode1, IROpcode::ProfilingWriteMode1},
    {ProfilingMode::Counters, IROpcode::ProfilingStartMode2, IROpcode::ProfilingWriteMode2},
    {ProfilingMode::CountersMarked, IROpcode::ProfilingStartMode2, IROpcode::ProfilingWriteMode2},
    {ProfilingMode::Accumulated, IROpcode::ProfilingStartMode4, IROpcode::ProfilingWriteMode4},
    {ProfilingMode::AccumulatedMarked, IROpcode::ProfilingStartMode4, IROpcode::ProfilingWriteMode4},
    {ProfilingMode::ComputeThreads, IROpcode::ProfilingStartMode1Compute,
     IROpcode::ProfilingWriteMode1Compute},
};

struct GroupOpcode
{
    CounterKind kind;
    IROpcode opcode;
};
constexpr GroupOpcode kGroupOpcodes[] = {
    {CounterKind::GroupX, IROpcode::ProfilingStoreValueKind16},
    {CounterKind::GroupY, IROpcode::ProfilingStoreValueKind32},
    {CounterKind::GroupZ, IROpcode::ProfilingStoreValueKind64},
};

// Null covers both missing info and a mode without a row. A mode that was found therefore proves
// that the info exists, and callers dereference it without another check.
const ModeOpcodes* FindMode(const SShaderProfilingInfo* info)
{
    for (const ModeOpcodes& mode : kModes)
        if (info && info->mode == mode.mode)
            return &mode;
    return nullptr;
}

// Holds references only, so it must not outlive the setup, the info or the builder.
class Profiling
{
public:
    Profiling(const STranslationSetup& setup, const SShaderProfilingInfo& info, CIRBuilder& ir)
        : setup_(setup), info_(info), ir_(ir)
    {
    }

    bool IsOpenCL() const { return setup_.client == COMPILER_CLIENT_TYPE::OpenCL; }

    // Start and End leave the counter at 0, as they concern the whole record. StoreGroup and
    // TranslateProfiling name one.
    CIRStep Op(IROpcode opcode, uint32_t width = 8, uint32_t counter = 0)
    {
        const SProfilingSetup profiling = {info_, setup_.client, counter};
        return ir_.Op(opcode, width, {.profiling = &profiling});
    }

    void Start(IROpcode opcode)
    {
        CIRStep step = Op(opcode);
        if (opcode == IROpcode::ProfilingStartMode1Compute)
            step.Src(setup_.context.threadHeader());
    }
    void End(IROpcode opcode)
    {
        CIRStep step = Op(opcode);
        // With a header, the instruction also writes the profiling flag as a second destination.
        if (info_.hasHeader)
            step.ExtraDst(setup_.context.profilingFlag());
    }
    // Counters that start with a value of the thread's header.
    void StoreGroup()
    {
        // With three counters of the kinds GroupY, another one and GroupX, counter 0 gets the
        // opcode for Y, counter 2 the one for X, and counter 1 nothing.
        for (uint32_t counter = 0; counter < CounterLayoutOf(info_.mode).counters; ++counter)
            for (const GroupOpcode& row : kGroupOpcodes)
                if (row.kind == CounterKind{info_.counterKinds[counter]})
                    Op(row.opcode, 8, counter).Src(setup_.context.threadHeader());
    }

private:
    const STranslationSetup& setup_;
    const SShaderProfilingInfo& info_;
    CIRBuilder& ir_;
};

IROpcode CounterOpcode(ILOpcode opcode, ProfilingMode mode)
{
    switch (opcode) {
    case ILOpcode::ProfileStoreTime:
        return IROpcode::ProfilingStoreTimeDword0;
    case ILOpcode::ProfileAccumulateTime:
        return IROpcode::ProfilingAddElapsedDword0;
    case ILOpcode::ProfileTimeEnd:
        // Only plain Counters stores the time here. Every other mode, CountersMarked included,
        // adds what has elapsed.
        return mode == ProfilingMode::Counters ? IROpcode::ProfilingStoreTimeDword3
                                               : IROpcode::ProfilingAddElapsedDword3;
    case ILOpcode::ProfileStoreChannelMask:
        return IROpcode::ProfilingStoreChannelMask;
    default:
        // Any opcode not named above counts as an increment, so callers must pass profiling
        // operations only.
        return IROpcode::ProfilingIncrementCounter;
    }
}

} // namespace

void EmitProfilingStart(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir)
{
    const SShaderProfilingInfo* info = stage.GetProfilingInfo();
    const ModeOpcodes* mode = FindMode(info);
    // A program that doesn't start the thread emits no start. The end has no such condition.
    if (!mode || !setup.startsThread)
        return;
    Profiling profiling(setup, *info, ir);
    if (mode->mode == ProfilingMode::ComputeThreads && !profiling.IsOpenCL())
        return;
    profiling.Start(mode->start);
    if (info->CountsInstructions() && profiling.IsOpenCL())
        profiling.StoreGroup();
}

void EmitProfilingEnd(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir)
{
    const SShaderProfilingInfo* info = stage.GetProfilingInfo();
    const ModeOpcodes* mode = FindMode(info);
    if (!mode)
        return;
    Profiling profiling(setup, *info, ir);
    // The same rule as at the start: compute threads are measured for OpenCL alone, so the two
    // stay paired.
    if (mode->mode != ProfilingMode::ComputeThreads || profiling.IsOpenCL())
        profiling.End(mode->end);
}

void TranslateProfiling(const STranslationSetup& setup, const IStageServices& stage,
                        const CShaderInstruction& il, CIRBuilder& ir)
{
    const SShaderProfilingInfo* info = stage.GetProfilingInfo();
    const uint32_t counter = il.GetProfileInstructionIndex();
    // Programs keep the counters of their first compile. Another mode may have less room.
    if (!info || !info->CountsInstructions() || counter >= CounterLayoutOf(info->mode).counters)
        return;
    // Runs at the width of the dispatch, unlike the start and end, which use 8.
    Profiling(setup, *info, ir).Op(CounterOpcode(il.GetHeader().opcode, info->mode), ir.dispatched, counter);
}

} // namespace OXA
