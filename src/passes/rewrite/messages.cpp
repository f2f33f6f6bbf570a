// Messages that return what nobody reads.
#include "ir/classes/message/surface_access.h"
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
    const auto& atomic = static_cast<const CIRSurfaceAccess&>(ir);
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
        RunLike(*replacement, ir);
        if (replacement->AllSourceCount() != ir.AllSourceCount() || replacement->DestinationCount() != 1)
            return false;
        std::ranges::copy(ir.AllSources(), replacement->AllSources().begin());
        replacement->Destination(0) = ir.Destination(1);
    }
    return pass.Replace(ir, std::move(replacement));
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {{SurfaceAtomicAddReturnRaw, SurfaceAtomicXorReturnTyped3D},         DropOldValue, kInFirstRound, Exactness::SameBits, {FoldFirstRoundFlag}},
    {{Vec4SurfaceAtomicAddReturnRaw, Vec4SurfaceAtomicXorReturnTyped3D}, DropOldValue, kInFirstRound, Exactness::SameBits, {FoldFirstRoundFlag}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kMessageRules = kRules;

} // namespace OXA
