// Pairs of 16-bit floats, each in one register of 32 bits.
#include "il/il_state.h"
#include "ir/opcode_traits.h"
#include "translate/scalar/handlers.h"
#include "translate/translator.h"

namespace OXA {

// Only these instructions know that a sign is one of both halves: a move would change the whole number.
// Sums and products change the halves of waiting channels, too, because no mask has a bit for each. Their
// results have a value of their own, from which a move takes those of the channels that run. It stays apart,
// for behind a loop the value has what its last round computed for all channels.
void TranslateHalfPairs(ScalarOperation& op)
{
    const bool compares = TraitsOf(op.row.opcode).Has(IRTrait::Compare);
    const SShaderDestinationRegisterToken& written = op.il.GetDestinationRegister(0);
    const IRTarget result(compares ? op.ResultTemporary() : op.NewValue(), written);
    op.Fetch(op.SourceCount());
    {
        ScalarStep step = op.Op(op.row.opcode);
        for (uint32_t i = 0; i < op.SourceCount(); ++i)
            step.Src(op.Source(i));
        if (compares)
            step.Condition(op.il.GetHeader().comparison).ExtraDst(op.Flag(1));
        else
            step.NoMask();
        step.Dst(result).Precise(op.il.GetHeader().precise);
    }
    if (!compares) {
        const SShaderILState* const program = op.setup.program;
        op.ComputeInto({op.ResultTemporary(), written.WriteMask(), IRDataType::U32}, IROpcode::Vec4Move)
            .Src(result.reg)
            .Precise(!program || program->use.hasFlowControl);
    }
    // A predicate has one flag for both halves, and holds where a test of the mask would: one half is enough.
    compares ? op.StoreMasks() : op.Store();
}

} // namespace OXA
