// Textures that a program chooses by an index. Where a rewrite reads some of them in another way, each of
// these gets a branch of its own.
#pragma once

#include "il/il_state.h"
#include "il/opcode_table.h"
#include "ilrewrite/emitter.h"

namespace OXA {

inline const SShaderSourceRegisterToken& TextureTokenOf(const CShaderInstruction& il)
{
    return il.GetSourceRegister(GetOpcodeResourceSourceIndex(il.GetHeader()));
}

// Calls visit(read, texture) with the instruction as it reads each texture that it may choose. A sampler that
// goes with the texture does so still.
template <class Visit>
void ForEachChosenTexture(const CShaderInstruction& il, const SShaderILState& program, CILEmitter& emit,
                          Visit visit)
{
    constexpr uint32_t kTextures = 32; // that clients describe
    const uint32_t resource = GetOpcodeResourceSourceIndex(il.GetHeader()),
                   sampler = GetOpcodeSamplerSourceIndex(il.GetHeader());
    const SShaderSourceRegisterToken &texture = il.GetSourceRegister(resource),
                                     &other = il.GetSourceRegister(sampler);
    const bool isPair =
        sampler != 0 && other.hasIndirect && other.hasIndirectOffset == texture.hasIndirectOffset &&
        il.GetSourceIndirectOffset(sampler) == il.GetSourceIndirectOffset(resource) &&
        il.GetSourceIndirectRegister(sampler) == il.GetSourceIndirectRegister(resource) &&
        il.GetSourceIndirectRegisterOffset(sampler) == il.GetSourceIndirectRegisterOffset(resource);
    for (uint32_t number = 0; number < kTextures && emit; ++number) {
        if (program.resources->IsDeclared(number) &&
            program.resources->GetResourceType(number) != il.GetResourceType())
            continue;
        CShaderInstruction read;
        emit.Check(read.CopyInstruction(il));
        for (const uint32_t source : {resource, sampler}) {
            if (source == sampler && !isPair)
                continue;
            SShaderSourceRegisterToken& token = read.GetSourceRegister(source);
            token.number = number;
            token.hasIndirect = token.hasIndirectOffset = false;
        }
        visit(read, number);
    }
}

// Writes those for which isOther(read, texture) holds, and then the instruction for all others.
template <class IsOther, class Write, class WriteRest>
void WriteTextureChoice(const CShaderInstruction& il, const SShaderILState& program, CILEmitter& emit,
                        IsOther isOther, Write write, WriteRest writeRest)
{
    const uint32_t source = GetOpcodeResourceSourceIndex(il.GetHeader());
    const uint32_t offset = TextureTokenOf(il).hasIndirectOffset ? il.GetSourceIndirectOffset(source) : 0;
    uint32_t branches = 0;
    ForEachChosenTexture(il, program, emit, [&](const CShaderInstruction& read, uint32_t texture) {
        if (!isOther(read, texture))
            return;
        {
            CILStep test = emit.Op(Comparing(ILOpcode::IfCompareUInt, ILComparison::Equal));
            test.Src(il.GetSourceIndirectRegister(source)).Src(ILImmediate(texture - offset));
            if (test.Get())
                test.Get()->SetSourceIndirectOffset(0, il.GetSourceIndirectRegisterOffset(source));
        }
        write(read);
        emit.Op(ILOpcode::Else);
        ++branches;
    });
    writeRest(il);
    for (; branches != 0; --branches)
        emit.Op(ILOpcode::EndIf);
}

} // namespace OXA
