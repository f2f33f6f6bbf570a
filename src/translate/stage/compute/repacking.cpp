// Small integers in one register.
#include "translate/stage/compute/operations.h"

namespace OXA {

// A byte or a word of each source, the first one lowest.
void TranslatePack(ScalarOperation& op)
{
    const uint32_t parts = op.SourceCount();
    op.Fetch(parts);
    IRValue values[] = {0, 0, 0, 0};
    for (uint32_t i = 0; i < parts; ++i)
        values[i] = op.SourceFor(op.row.opcode, i);
    {
        ScalarStep pack = op.Compute(op.row.opcode, IRDataType::U32);
        for (uint32_t i = 0; i < parts; ++i)
            pack.Src(values[i]);
        for (uint32_t i = 0; i < parts; ++i)
            pack.Src(IRValue::Immediate(0u)); // the part of each that counts
    }
    op.Store();
}

// The row names the operation for the lowest part. Those of the others follow it.
void TranslateUnpack(ScalarOperation& op)
{
    const uint32_t parts = op.il.GetHeader().opcode == ILOpcode::UnpackBytes ? 4 : 2;
    op.FetchSource(0, kAllComponents);
    const IRValue packed = op.SourceFor(op.row.opcode, 0);
    for (uint32_t i = 0; i < parts; ++i)
        if (op.IsWanted(i))
            op.ComputeInto({op.ResultTemporary(i), op.il.GetDestinationRegister(i)},
                           static_cast<IROpcode>(static_cast<uint32_t>(op.row.opcode) + i))
                .Src(packed);
    op.StoreResults(parts);
}

} // namespace OXA
