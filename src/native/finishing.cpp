#include "native/finishing.h"

#include "native/code_walks.h"
#include "native/counter_marks.h"
#include "native/emitter.h"
#include "native/far_jumps.h"
#include "native/instruction_map.h"
#include "native/no_operations.h"
#include "native/post_pass/post_pass.h"
#include "native/send_ordering.h"
#include "support/chunk_buffer.h"

namespace OXA {

namespace {

ErrorCode WriteDistances(CNativeCodeEmitter& emitter, const FinishingSteps&)
{
    return emitter.Code()->WriteDistances(emitter.GetGeneration(), emitter.Limits());
}

ErrorCode BindLabels(CNativeCodeEmitter& emitter, const FinishingSteps&)
{
    return emitter.Code()->BindLabels();
}

ErrorCode ReachTargets(CNativeCodeEmitter& emitter, const FinishingSteps&)
{
    return ReachFarTargets(emitter);
}

ErrorCode SeparateIndirectOperands(CNativeCodeEmitter& emitter, const FinishingSteps&)
{
    return emitter.Hardware().Has(Workaround::NopAfterBranchToIndirect) ? InsertNopsBehindBranches(emitter)
                                                                        : ErrorCode::Success;
}

ErrorCode OrderCode(CNativeCodeEmitter& emitter, const FinishingSteps&)
{
    const std::span<SNativeInstruction> code = emitter.Code()->Instructions();
    const std::span<const uint32_t> blockEnds = emitter.Code()->BlockEnds();
    MarkIndependentWrites(code, blockEnds, emitter.Platform(), emitter.Decoder());
    GatherBatchedSends(code, blockEnds, emitter.Decoder());
    return ErrorCode::Success;
}

ErrorCode Schedule(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    if (!steps.schedules || emitter.Code()->BlockEnds().empty())
        return ErrorCode::Success;
    uint32_t cyclesPerQuarter = 0;
    const ErrorCode status = ScheduleCode(emitter, steps.isGeometry, cyclesPerQuarter, steps.order);
    if (steps.cyclesPerQuarter)
        *steps.cyclesPerQuarter = cyclesPerQuarter;
    return status;
}

ErrorCode MarkPayloads(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    if (steps.marksPayloadReuse)
        MarkSendPayloadReuse(emitter.Code()->Instructions(), emitter.Code()->BlockEnds(),
                             emitter.Hardware().Has(Workaround::NoReuseMarkBeforeThreadEnd),
                             emitter.Decoder());
    return ErrorCode::Success;
}

ErrorCode SeparateMath(CNativeCodeEmitter& emitter, const FinishingSteps&)
{
    return emitter.Hardware().Has(Workaround::NopAfterMath) ? InsertNopsBehindMath(emitter)
                                                            : ErrorCode::Success;
}

ErrorCode MarkPendingWrites(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    if (steps.isPixel && emitter.Hardware().Has(Workaround::MarksWritesBeforeThreadEnd))
        MarkPendingWritesBeforeEndOfThread(emitter.Code()->Instructions(), emitter.Decoder());
    return ErrorCode::Success;
}

ErrorCode CountMarked(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    return steps.profiling ? InsertMarkedCounters(emitter, *steps.profiling) : ErrorCode::Success;
}

ErrorCode CloseSourceMap(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    return emitter.sourceMap ? emitter.sourceMap->FinishVariant(steps.variant) : ErrorCode::Success;
}

ErrorCode Compact(CNativeCodeEmitter& emitter, const FinishingSteps&)
{
    return emitter.Code()->Compact(emitter.Platform(), emitter.Limits());
}

ErrorCode ResolveSubroutines(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    CNativeCode& code = *emitter.Code();
    ErrorCode status = ErrorCode::Success;
    for (uint32_t variant = 0; variant < CSubroutinePositions::kVariants && Ok(status); ++variant)
        if (steps.subroutines && code.subroutines.HasCalls(variant))
            status =
                code.subroutines.ResolveOffsets(*steps.subroutines, variant,
                                                {code.Bytes().Flatten(), emitter.Platform(), emitter.Limits(),
                                                 emitter.Decoder(), emitter.Encoder(AccessMode::Align1)});
    return status;
}

ErrorCode Pad(CNativeCodeEmitter& emitter, const FinishingSteps&)
{
    return AppendCodePadding(emitter.Code()->Bytes());
}

// Each step relies on the ones in front of it. The first ones take the order of the code for the
// order of execution, so far code moves behind them, and all that moves stands in front of the
// distances. Behind Compact, instructions are no longer 16 bytes apart.
constexpr decltype(&FinishCode) kSteps[] = {
    BindLabels,
    OrderCode,
    Schedule,
    MarkPayloads,
    SeparateMath,
    MarkPendingWrites,
    CountMarked,
    ReachTargets,
    SeparateIndirectOperands,
    WriteDistances,
    CloseSourceMap,
    Compact,
    ResolveSubroutines,
    Pad,
};

} // namespace

ErrorCode FinishCode(CNativeCodeEmitter& emitter, const FinishingSteps& steps)
{
    ErrorCode status = AcceptIf(emitter.Code());
    for (const auto step : kSteps)
        if (Ok(status))
            status = step(emitter, steps);
    return status;
}

ErrorCode AppendCodePadding(CChunkBuffer& code)
{
    constexpr uint32_t kPaddingBytes = 512;
    if (code.Size() == 0)
        return Refused();
    return SuccessIf(code.Allocate(kPaddingBytes) && code.Flatten(), ErrorCode::OutOfMemory);
}

} // namespace OXA
