// Where a lane stands among all.
#include "ir/classes/compute/emitters.h"

namespace OXA {
namespace {

// Sixteen-bit values of all lanes lie side by side in one register.
NativeOperand PackedWords(const NativeOperand& words)
{
    return words.As(NativeType::U16).In({Packing::Dword, true});
}

} // namespace

void EmitWidenWord(EmitContext& code)
{
    code.Op(NativeOpcode::Move, NativeType::U32).Dst(0).Src(PackedWords(code.Source(0)));
}

// The scaled value is the same for all lanes, but computing it in each of them needs no register more.
void EmitScaledIndex(EmitContext& code)
{
    code.Op(NativeOpcode::Multiply, NativeType::U32).Dst(0).Src(code.Source(0).Plain().Element(0)).Src(2);
    code.Op(NativeOpcode::Add, NativeType::U32).Dst(0).Src(code.Destination(0)).Src(1);
}

void EmitScaledIndexWord(EmitContext& code)
{
    const auto shared = [&code](uint32_t source) {
        const NativeOperand value = code.Source(source).Plain();
        return value.file == RegisterFile::Immediate ? value : value.Element(0);
    };
    const NativeOperand sum = code.Destination(0);
    code.Op(NativeOpcode::Multiply, NativeType::U32).Dst(0).Src(shared(0)).Src(shared(1));
    code.Op(NativeOpcode::Add, NativeType::U32).Dst(0).Src(sum).Src(shared(3));
    code.Op(NativeOpcode::Add, NativeType::U32).Dst(0).Src(sum).Src(PackedWords(code.Source(2)));
}

} // namespace OXA
