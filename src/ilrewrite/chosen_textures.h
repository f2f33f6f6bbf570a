// Textures and samplers that a program chooses by an index. Where a rewrite reads some of them in another
// way, each of these gets a branch of its own.
#pragma once

#include "il/il_state.h"
#include "il/opcode_table.h"
#include "ilrewrite/emitter.h"

#include <utility>

namespace OXA {

inline const SShaderSourceRegisterToken& TextureTokenOf(const CShaderInstruction& il)
{
    return il.GetSourceRegister(GetOpcodeResourceSourceIndex(il.GetHeader()));
}
// Null where an instruction takes none.
inline const SShaderSourceRegisterToken* SamplerTokenOf(const CShaderInstruction& il)
{
    const uint32_t sampler = GetOpcodeSamplerSourceIndex(il.GetHeader());
    return sampler != 0 ? &il.GetSourceRegister(sampler) : nullptr;
}

// One index chooses the texture and the sampler that goes with it.
inline bool ChoosesPair(const CShaderInstruction& il)
{
    const uint32_t resource = GetOpcodeResourceSourceIndex(il.GetHeader()),
                   sampler = GetOpcodeSamplerSourceIndex(il.GetHeader());
    const SShaderSourceRegisterToken &texture = il.GetSourceRegister(resource),
                                     &other = il.GetSourceRegister(sampler);
    return sampler != 0 && texture.hasIndirect && other.hasIndirect &&
           other.hasIndirectOffset == texture.hasIndirectOffset &&
           il.GetSourceIndirectOffset(sampler) == il.GetSourceIndirectOffset(resource) &&
           il.GetSourceIndirectRegister(sampler) == il.GetSourceIndirectRegister(resource) &&
           il.GetSourceIndirectRegisterOffset(sampler) == il.GetSourceIndirectRegisterOffset(resource);
}
inline bool ChoosesSampler(const CShaderInstruction& il)
{
    const SShaderSourceRegisterToken* const sampler = SamplerTokenOf(il);
    return sampler && sampler->hasIndirect && !ChoosesPair(il);
}

enum class ILChoice
{
    Texture, // with its sampler, if both have the same index
    Sampler,
};

// Of one program.
class TextureChoices
{
public:
    // With more instructions, a short program would compile for many seconds.
    static constexpr uint32_t kMostInstructions = 0x40000;

    TextureChoices(const SShaderILState& program, CILEmitter& emit) : program_(program), emit_(emit) {}

    // Calls visit(read, number) with the instruction for each one that its index may choose.
    template <class Visit>
    void ForEach(ILChoice choice, const CShaderInstruction& il, Visit visit)
    {
        constexpr uint32_t kDescribed = 32; // by clients
        const uint32_t resource = GetOpcodeResourceSourceIndex(il.GetHeader()),
                       sampler = GetOpcodeSamplerSourceIndex(il.GetHeader());
        const bool isTexture = choice == ILChoice::Texture, namesSampler = !isTexture || ChoosesPair(il);
        for (uint32_t number = 0; number < kDescribed && emit_; ++number) {
            if (!(isTexture ? IsTexture(number, il.GetResourceType())
                            : program_.samplers->IsDeclared(number)))
                continue;
            CShaderInstruction read;
            emit_.Check(read.CopyInstruction(il));
            for (const uint32_t source : {resource, sampler}) {
                if (!(source == resource ? isTexture : namesSampler))
                    continue;
                SShaderSourceRegisterToken& token = read.GetSourceRegister(source);
                token.number = number;
                token.hasIndirect = token.hasIndirectOffset = false;
            }
            visit(read, number);
        }
    }

    // Writes those for which isOther(read, number) holds, and then the instruction for all others.
    template <class IsOther, class WriteOther, class WriteRest>
    void Write(ILChoice choice, const CShaderInstruction& il, IsOther isOther, WriteOther write,
               WriteRest writeRest)
    {
        const uint32_t source = choice == ILChoice::Texture ? GetOpcodeResourceSourceIndex(il.GetHeader())
                                                            : GetOpcodeSamplerSourceIndex(il.GetHeader());
        const uint32_t offset =
            il.GetSourceRegister(source).hasIndirectOffset ? il.GetSourceIndirectOffset(source) : 0;
        const uint32_t first = emit_.Program().GetInstructionCount();
        const bool isInner = std::exchange(isWriting_, true);
        uint32_t branches = 0;
        ForEach(choice, il, [&](const CShaderInstruction& read, uint32_t number) {
            if (!isOther(read, number))
                return;
            {
                CILStep test = emit_.Op(Comparing(ILOpcode::IfCompareUInt, ILComparison::Equal));
                test.Src(il.GetSourceIndirectRegister(source)).Src(ILImmediate(number - offset));
                if (test.Get())
                    test.Get()->SetSourceIndirectOffset(0, il.GetSourceIndirectRegisterOffset(source));
            }
            write(read);
            emit_.Op(ILOpcode::Else);
            ++branches;
        });
        writeRest(il);
        for (; branches != 0; --branches)
            emit_.Op(ILOpcode::EndIf);
        isWriting_ = isInner;
        if (isInner)
            return;
        written_ += emit_.Program().GetInstructionCount() - first;
        if (written_ > kMostInstructions)
            emit_.Check(Refused());
    }

private:
    bool IsTexture(uint32_t number, SHADER_RESOURCE_TYPE type) const
    {
        return program_.resources->IsDeclared(number) && program_.resources->GetResourceType(number) == type;
    }

    const SShaderILState& program_;
    CILEmitter& emit_;
    uint32_t written_ = 0;
    bool isWriting_ = false; // a choice within another one counts with that
};

} // namespace OXA
