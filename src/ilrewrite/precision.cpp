#include "ilrewrite/precision.h"

namespace OXA {
namespace {

bool ChangesNumber(const CShaderInstruction& il, const ILCopied& copied)
{
    const ILOperandData& data = InfoOf(il.GetHeader().opcode).data;
    for (uint32_t s = copied.first; s < copied.end; ++s) {
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
        const bool isResized = BitsOf(token) != BitsOf(il.GetDestinationRegister(0));
        if ((IsInteger(data[s]) && (IsModified(token) || isResized)) ||
            (data[s] == ILData::Float && isResized))
            return true;
    }
    return false;
}

} // namespace

ILCopied CopiedBy(const CShaderInstruction& il)
{
    const ILCopied& copied = InfoOf(il.GetHeader().opcode).data.copied;
    if (copied.isBitwise && il.UsesPrecision()) // of 16 bits
        return {};
    return ChangesNumber(il, copied) ? ILCopied() : copied;
}

ILData DataOfTexels(const SShaderILState& program, ILRegister kind, uint32_t number)
{
    const CShaderResourceDecl& declared = kind == ILRegister::Resource ? *program.resources : *program.uavs;
    switch (declared.IsDeclared(number) ? declared.GetReturnType(number)
                                        : SHADER_RESOURCE_RETURN_TYPE::None) {
    case SHADER_RESOURCE_RETURN_TYPE::Float:
    case SHADER_RESOURCE_RETURN_TYPE::UnsignedNormalized:
    case SHADER_RESOURCE_RETURN_TYPE::SignedNormalized:
        return ILData::Float;
    case SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger:
        return ILData::UInt;
    case SHADER_RESOURCE_RETURN_TYPE::SignedInteger:
        return ILData::Int;
    default:
        return ILData::None;
    }
}

ILData NumberReadBy(const SShaderILState& program, const CShaderInstruction& il, uint32_t s)
{
    const ILOpcodeInfo& info = InfoOf(il.GetHeader());
    const ILCopied copied = CopiedBy(il);
    if (s >= copied.first && s < copied.end)
        return ILData::None;
    if (!Contains(info.places.stored, s))
        return info.data.ReadAs(s);
    const SShaderDestinationRegisterToken& memory = il.GetDestinationRegister(0);
    return info.places.elements == ILElements::Texels ? DataOfTexels(program, memory.kind, memory.number)
                                                      : ILData::None;
}

} // namespace OXA
