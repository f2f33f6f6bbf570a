#include "ir/classes/alu/indirect_read.h"

namespace OXA {
namespace {

// Some products need an instruction behind an indirect read that writes the same register. This one
// copies no channel at all.
void SpaceIndirectRead(EmitContext& code)
{
    const NativeOperand result = code.Destination(0).Plain();
    code.Op(NativeOpcode::MaskedMove, NativeType::U32, 1)
        .Dst(result)
        .Src(GeneralRegister(result.reg == 0 ? 1 : 0))
        .Src(Immediate(0))
        .Encoder()
        .SetDependencyControl(DependencyControl::SecondOfPair);
}

} // namespace

void LoadAddresses(EmitContext& code, uint32_t run, uint32_t index)
{
    code.Op(NativeOpcode::Add, NativeType::U16).Dst(code.Address()).Src(index).Src(Immediate(run));
}

void ReadPerChannel(EmitContext& code, NativeType type, uint32_t run, uint32_t index)
{
    const bool isSpaced = code.emitter.Hardware().Has(Workaround::SpacesIndirectReads);
    code.ForEachHalf([&] {
        LoadAddresses(code, run, index);
        code.Op(NativeOpcode::Move, NativeType::U32)
            .Dst(0)
            .Src(IndirectPerChannel(0).As(type))
            .Encoder()
            .SetDependencyControl(isSpaced ? DependencyControl::FirstOfPair : DependencyControl::Normal);
        if (isSpaced)
            SpaceIndirectRead(code);
    });
}

} // namespace OXA
