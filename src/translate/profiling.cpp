#include "translate/profiling.h"

#include "device/profiling_info.h"
#include "il_instruction.h"
#include "ir/program/translation_context.h"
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
constexpr ModeOpcodes kModes[] = {
    {ProfilingMode::Threads, IROpcode::ProfilingStartMode1, IROpcode::ProfilingWriteMode1},
    {ProfilingMode::Counters, IROpcode::ProfilingStartMode2, IROpcode::ProfilingWriteMode2},
    {ProfilingMode::CountersMarked, IROpcode::ProfilingStartMode2, IROpcode::ProfilingWriteMode2},
    {ProfilingMode::Accumulated, IROpcode::ProfilingStartMode4, IROpcode::ProfilingWriteMode4},
    {ProfilingMode::AccumulatedMarked, IROpcode::ProfilingStartMode4, IROpcode::ProfilingWriteMode4},
    {ProfilingMode::ComputeThreads, IROpcode::ProfilingStartMode1Compute,
     IROpcode::ProfilingWriteMode1Compute},
};

const ModeOpcodes* FindMode(const SShaderProfilingInfo* info)
{
    for (const ModeOpcodes& mode : kModes)
        if (info && info->mode == mode.mode)
            return &mode;
    return nullptr;
}

class Profiling
{
public:
    Profiling(const STranslationSetup& setup, const SShaderProfilingInfo& info, CIRBuilder& ir)
        : setup_(setup), context_(setup.context), info_(info), ir_(ir)
    {
    }

    bool IsOpenCL() const { return setup_.client == COMPILER_CLIENT_TYPE::OpenCL; }

    // Every thread is measured, whatever its channels do.
    CIRStep Op(IROpcode opcode, uint32_t width, uint32_t counter = 0)
    {
        const SProfilingSetup profiling = {info_, setup_.client, setup_.stage == SHADER_TYPE::Hull, counter};
        CIRStep step = ir_.Op(opcode, width, {.profiling = &profiling});
        step.NoMask();
        return step;
    }
    void ReadRecord(CIRStep& step)
    {
        for (uint32_t i = 0; i < 3; ++i)
            step.Src(context_.profilingRecord(i));
    }
    void WriteRecord(CIRStep& step)
    {
        for (uint32_t i = 0; i < 3; ++i)
            step.Dst(context_.profilingRecord(i));
    }

    void Start(IROpcode opcode, uint32_t flag)
    {
        CIRStep step = Op(opcode, 8);
        if (opcode == IROpcode::ProfilingStartMode1Compute)
            step.Src(context_.threadHeader());
        if (opcode != IROpcode::ProfilingStartMode1)
            WriteRecord(step);
        else if (CIRInstruction* start = step.Dst(context_.profilingRecord(0)).Get())
            start->widthPlan = WidthPlan::Keep; // the record is one for the thread, however wide it gets
        step.ExtraDst(flag);
    }
    void End(IROpcode opcode, uint32_t flag)
    {
        if (opcode == IROpcode::ProfilingWriteMode1) {
            Op(opcode, 8).Src(context_.profilingRecord(0)).ExtraDst(flag);
            return;
        }
        if (opcode == IROpcode::ProfilingWriteMode1Compute) {
            CIRStep step = Op(opcode, setup_.simdMode);
            ReadRecord(step);
            step.ExtraDst(flag);
            return;
        }
        Op(opcode, 8)
            .Src(context_.profilingRecord(0))
            .Src(context_.profilingRecord(1))
            .Src(IRValue::Immediate(setup_.simdMode))
            .Src(context_.profilingRecord(2))
            .ExtraDst(flag);
    }
    // Counters that start with a value of the client's record.
    void StoreCounters()
    {
        for (uint32_t counter = 0; counter < SShaderProfilingInfo::kCounters; ++counter) {
            const uint32_t bits = info_.counterKinds[counter];
            const IROpcode opcode = bits == 16   ? IROpcode::ProfilingStoreValueKind16
                                    : bits == 32 ? IROpcode::ProfilingStoreValueKind32
                                    : bits == 64 ? IROpcode::ProfilingStoreValueKind64
                                                 : IROpcode::None;
            if (opcode == IROpcode::None)
                continue;
            CIRStep step = Op(opcode, 8, counter);
            step.Src(context_.threadHeader());
            ReadRecord(step);
        }
    }

private:
    const STranslationSetup& setup_;
    CTranslationContext& context_;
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
        return mode == ProfilingMode::Counters ? IROpcode::ProfilingStoreTimeDword3
                                               : IROpcode::ProfilingAddElapsedDword3;
    case ILOpcode::ProfileStoreChannelMask:
        return IROpcode::ProfilingStoreChannelMask;
    default:
        return IROpcode::ProfilingIncrementCounter;
    }
}

} // namespace

void EmitProfilingStart(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir)
{
    const SShaderProfilingInfo* info = stage.GetProfilingInfo();
    const ModeOpcodes* mode = FindMode(info);
    if (!mode || !setup.startsThread)
        return;
    Profiling profiling(setup, *info, ir);
    if (mode->mode == ProfilingMode::ComputeThreads && !profiling.IsOpenCL())
        return;
    profiling.Start(mode->start, setup.context.profilingFlag());
    if (info->CountsInstructions() && profiling.IsOpenCL())
        profiling.StoreCounters();
}

void EmitProfilingEnd(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir)
{
    const SShaderProfilingInfo* info = stage.GetProfilingInfo();
    const ModeOpcodes* mode = FindMode(info);
    if (!mode)
        return;
    Profiling profiling(setup, *info, ir);
    if (mode->mode != ProfilingMode::ComputeThreads || profiling.IsOpenCL())
        profiling.End(mode->end, setup.context.profilingFlag());
}

void TranslateProfiling(const STranslationSetup& setup, const IStageServices& stage,
                        const CShaderInstruction& il, CIRBuilder& ir)
{
    const SShaderProfilingInfo* info = stage.GetProfilingInfo();
    if (!info || !info->CountsInstructions())
        return;
    Profiling profiling(setup, *info, ir);
    CIRStep step = profiling.Op(CounterOpcode(il.GetHeader().opcode, info->mode), setup.simdMode,
                                il.GetProfileInstructionIndex());
    profiling.ReadRecord(step);
}

} // namespace OXA
