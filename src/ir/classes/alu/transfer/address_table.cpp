// Inputs that the program picks at run time: a table holds a 16-bit byte address for each input
// register.
#include "declarations.h"
#include "ir/classes/alu/transfer/emitters.h"

namespace OXA {

void EmitAddressTableRead(EmitContext& code, const CIRTransfer&)
{
    const uint32_t table = ByteAddress(code.Source(1));
    code.Op(NativeOpcode::Add, NativeType::U16).Dst(code.Address()).Src(0).Src(Immediate(table));
    code.Op(NativeOpcode::Add, NativeType::U16).Dst(code.Address()).Src(IndirectPerChannel(0)).Src(2);
    code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(IndirectPerChannel(0));
}

// The sources are the inputs that the program indexes, in their order. The others have the address of
// the first.
void EmitAddressTableBuild(EmitContext& code, const CIRTransfer& ir)
{
    if (!code.Require(ir.width == 8 && ir.SourceCount() != 0))
        return;
    const uint32_t unused = ByteAddress(code.Source(0)) * 0x10001;
    const uint32_t registers = ir.Destination(0).span;
    for (uint32_t i = 0; i < registers; ++i)
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8)
            .Dst(code.Destination(0, i).Plain())
            .Src(Immediate(unused));

    const CShaderInputDecl* inputs = code.emitter.stage.inputs;
    uint32_t source = 0;
    for (uint32_t pair = 0; inputs && pair < 8 * registers; ++pair) {
        uint32_t addresses = unused;
        for (uint32_t half = 0; half < 2; ++half) {
            // The range may have registers that the program doesn't have.
            const uint32_t reg = 2 * pair + half;
            if (!inputs->IsDeclared(reg) || !inputs->IsIndexed(reg))
                continue;
            if (!code.Require(source < ir.SourceCount()))
                return;
            const uint32_t address = ByteAddress(code.Source(source++));
            addresses = half == 0 ? (addresses & 0xFFFF0000) | address : (addresses & 0xFFFF) | address << 16;
        }
        if (addresses != unused)
            code.SetUp(NativeOpcode::Move, NativeType::U32, 1)
                .Dst(code.Destination(0, pair / 8).Plain().At(pair % 8))
                .Src(Immediate(addresses));
    }
}

} // namespace OXA
