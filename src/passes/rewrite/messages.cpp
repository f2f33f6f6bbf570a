// Messages whose answers nothing reads, or only the next message.
#include "ir/classes/message/render_target_write.h"
#include "ir/classes/message/sampling.h"
#include "ir/classes/message/surface_access.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "passes/rewrite/rules.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

// An atomic operation needs no answer where the old value isn't read.
bool DropOldValue(CRewritePass& pass, CIRInstruction& ir)
{
    const auto& atomic = As<CIRSurfaceAccess>(ir);
    SurfaceForm form = atomic.Form();
    if (!form.IsAtomic() || !form.returns || ir.DestinationCount() != 2 || ir.IsPredicated() ||
        pass.chains.HasUses(ir.Destination(0).reg))
        return false;
    form.returns = false;
    const IROpcode silent =
        AtomicOpcode(form, form.address, atomic.IsVec4() ? SurfacePath::Vec4 : SurfacePath::Scalar);
    if (silent == None)
        return false;
    RefPtr<CIRInstruction> replacement = CreateInstruction(
        ir.home, silent, ir.width, {.registers = atomic.RegistersPerValue(), .surface = &atomic.access});
    if (replacement) {
        // What a vector's answer leaves of its register goes with the answer.
        const std::span<const SIRSource> sources = ir.Sources().first(ir.GetRegularSourceCount());
        RunLike(*replacement, ir);
        if (replacement->AllSourceCount() != sources.size() || replacement->DestinationCount() != 1)
            return false;
        std::ranges::copy(sources, replacement->AllSources().begin());
        replacement->Destination(0) = ir.Destination(1);
    }
    return pass.Replace(ir, std::move(replacement));
}

// Whether an instruction only writes the colour of the first target, as it is. A sample has no way to say
// that it is for the second half of the pixels, nor that another write follows.
bool WritesPlainColor(const CIRInstruction& ir)
{
    if (ir.opcode != RenderTargetWriteWide && ir.opcode != RenderTargetWriteNarrow)
        return false;
    const auto& write = As<CIRRenderTargetWrite>(ir);
    return write.SourceCount() == kChannelCount && write.ExtraSourceCount() == 0 && write.saturated == 0 &&
           !write.isHighHalf && write.endsThread &&
           write.access == RenderTargetAccess{.needsAllBits = write.access.needsAllBits};
}

// The write whose four sources are the four results of the split, and nothing else reads them.
CIRInstruction* FindWriteOf(const CRewritePass& pass, const CIRInstruction& split)
{
    if (split.opcode != RegisterSplit || split.DestinationCount() != kChannelCount)
        return nullptr;
    CIRInstruction* write = nullptr;
    for (uint32_t i = 0; i < kChannelCount; ++i) {
        const SIRDestination& color = split.Destination(i);
        CIRInstruction* reader = color.IsRegister() ? pass.chains.OnlyUser(color.reg) : nullptr;
        if (!reader || (write && reader != write) || !WritesPlainColor(*reader) ||
            !ReadsPlainRegister(reader->Source(i)) || reader->Source(i).reg != color.reg)
            return nullptr;
        write = reader;
    }
    return write->width == split.width ? write : nullptr;
}

bool UseAsColor(CRewritePass& pass, CIRInstruction& ir)
{
    const auto& sample = As<CIRSample>(ir);
    const Sampling& asked = sample.sampling;
    if (!pass.mayUseSampleAsColor || asked.components != kAllComponents || asked.returnsStatus ||
        asked.goesToTarget || sample.ExtraSourceCount() != 0 || !sample.Destination(0).IsRegister() ||
        sample.ReturnsHalves() || (ir.width > 8 && ir.home.hardware.Has(Workaround::OnlyPackedAtSimd16)))
        return false;
    CIRInstruction* split = pass.chains.OnlyUser(sample.Destination(0).reg);
    CIRInstruction* write = split && split->width == ir.width ? FindWriteOf(pass, *split) : nullptr;
    const std::optional<uint32_t> header = pass.FindThreadHeader();
    if (!write || write->block != ir.block || !header)
        return false;
    const RefPtr<CIRInstruction> color = sample.AsColor();
    if (!color)
        return pass.Check(ErrorCode::OutOfMemory);
    // A header that the sample has already may lead to its sampler.
    if (color->GetHeaderRegisterCount() > sample.GetHeaderRegisterCount())
        color->Source(color->SourceCount() - 1).reg = *header;
    if (!pass.InsertBefore(*write, color))
        return false;
    for (CIRInstruction* gone : {write, split, &ir})
        pass.Remove(*gone);
    return true;
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {{SurfaceAtomicAddReturnRaw, SurfaceAtomicXorReturnTyped3D},         DropOldValue, kInFirstRound, Exactness::SameBits, {FoldFirstRoundFlag}},
    {{Vec4SurfaceAtomicAddReturnRaw, Vec4SurfaceAtomicXorReturnTyped3D}, DropOldValue, kInFirstRound, Exactness::SameBits, {FoldFirstRoundFlag}},
    {{Sample, SampleCompareLod},                                         UseAsColor, kInSecondRound, Exactness::SameBits, {UseSampleAsColor}},
    {SampleLodZero,                                                      UseAsColor, kInSecondRound, Exactness::SameBits, {UseSampleAsColor}},
    {SampleGradientCompare,                                              UseAsColor, kInSecondRound, Exactness::SameBits, {UseSampleAsColor}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kMessageRules = kRules;

} // namespace OXA
