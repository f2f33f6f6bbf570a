#include "ilrewrite/texture_state.h"

#include "device/compiler.h"
#include "il/opcode_table.h"
#include "ilrewrite/chosen_textures.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/integer_gather.h"
#include "ilrewrite/kept_indices.h"
#include "shader/shader.h"

#include <algorithm>

namespace OXA {
namespace {

// Levels are no colours.
bool ReadsTexture(const SShaderOpcodeToken& header)
{
    return (OpcodeUsesSampler(header) && header.opcode != ILOpcode::LevelOfDetail) ||
           header.opcode == ILOpcode::LoadTexel || header.opcode == ILOpcode::LoadMultisample ||
           header.opcode == ILOpcode::LoadMultisampleExtended;
}

class TextureSynthesis
{
public:
    TextureSynthesis(CShader& shader, CShaderInstructionList& source, const STextureState& state)
        : source_(source), target_(shader.Current()), declared_(*shader.program), state_(state),
          emit_(*target_.mainProgram, shader.version), choices_(declared_, emit_),
          // Later samplers gather integers themselves.
          emulatesGathers_(GenerationOf(shader.compiler->platform) == Generation::FamA)
    {
    }

    ErrorCode Run()
    {
        emit_.Check(source_.Unpack());
        if (emulatesGathers_)
            ForEach([this](const CShaderInstruction& il) {
                if (!ChoosesTexture(il))
                    return QuerySize(il);
                choices_.ForEach(ILChoice::Texture, il,
                                 [this](const CShaderInstruction& read, uint32_t) { QuerySize(read); });
            });
        if (gathersIntegers_)
            for (uint32_t* temporary :
                 {&temporaries_.texel, &temporaries_.place, &temporaries_.scratch, &temporaries_.predicate})
                *temporary = DeclareNewTemporary(target_);
        sample_ = temporaries_.place; // free between gathers
        ForEach([this](const CShaderInstruction& il) { Write(il); });
        return emit_.Status();
    }

private:
    template <class Visit>
    void ForEach(Visit visit)
    {
        for (uint32_t i = 0; i < source_.GetInstructionCount() && emit_; ++i) {
            const CShaderInstruction& il = *source_.GetInstruction(i);
            emit_.InPlaceOf(il);
            visit(il);
        }
    }

    static bool ChoosesTexture(const CShaderInstruction& il)
    {
        return ReadsTexture(il.GetHeader()) && TextureTokenOf(il).hasIndirect;
    }

    bool HasIntegers(uint32_t texture) const
    {
        const SHADER_RESOURCE_RETURN_TYPE type = declared_.resources->GetReturnType(texture);
        return type == SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger ||
               type == SHADER_RESOURCE_RETURN_TYPE::SignedInteger;
    }
    // That a select gives in place of a channel.
    uint32_t ConstantOf(uint32_t texture, uint8_t select) const
    {
        constexpr uint32_t kFloat = 0x3F800000; // 1.0
        return select != STextureState::kOne ? 0 : HasIntegers(texture) ? 1 : kFloat;
    }

    bool IsIntegerGather(const CShaderInstruction& il) const
    {
        const uint32_t texture = TextureTokenOf(il).number;
        return emulatesGathers_ && IsGather(il.GetHeader().opcode) && !OpcodeComparesTexels(il.GetHeader()) &&
               texture < STextureState::kTextures && HasIntegers(texture);
    }

    // Once for each texture, at the program's start.
    void QuerySize(const CShaderInstruction& il)
    {
        const uint32_t texture = TextureTokenOf(il).number;
        if (!IsIntegerGather(il) || sizes_[texture])
            return;
        gathersIntegers_ = true;
        sizes_[texture] = DeclareNewTemporary(target_);
        emit_.Op(ILOpcode::ResourceInfoUInt)
            .Dst({ILRegister::Temporary, sizes_[texture]})
            .Src(ILImmediate(0))
            .Src({ILRegister::Resource, texture});
    }

    // What the texture's channels become. Null when they stay what they are.
    const uint8_t* FindSelects(const CShaderInstruction& il) const
    {
        const uint32_t texture = TextureTokenOf(il).number;
        constexpr uint8_t kIdentity[] = {0, 1, 2, 3};
        if (!ReadsTexture(il.GetHeader()) || texture >= STextureState::kTextures ||
            !state_.selects[texture].isPresent ||
            std::ranges::equal(state_.selects[texture].channels, kIdentity))
            return nullptr;
        return state_.selects[texture].channels;
    }

    void Write(const CShaderInstruction& il)
    {
        if (ChoosesTexture(il))
            return WriteTextureChoice(il);
        const uint8_t* selects = FindSelects(il);
        if (!selects && !IsIntegerGather(il))
            return emit_.Copy(il);
        if (IsIntegerGather(il) && ChoosesSampler(il))
            return WriteSamplerChoice(il, selects);
        WriteNamed(il, selects);
    }

    void WriteNamed(const CShaderInstruction& il, const uint8_t* selects)
    {
        CShaderInstruction read;
        emit_.Check(read.CopyInstruction(il));
        KeepIndices(target_, read, emit_);
        IsGather(il.GetHeader().opcode) ? WriteGather(read, selects) : WriteSample(read, selects);
    }

    void WriteTextureChoice(const CShaderInstruction& il)
    {
        choices_.Write(
            ILChoice::Texture, il,
            [this](const CShaderInstruction& read, uint32_t) {
                return FindSelects(read) || IsIntegerGather(read);
            },
            [this](const CShaderInstruction& read) { Write(read); },
            [this](const CShaderInstruction& rest) { emit_.Copy(rest); });
    }
    // The steps of a gather do what the sampler's state says.
    void WriteSamplerChoice(const CShaderInstruction& il, const uint8_t* selects)
    {
        const auto write = [&](const CShaderInstruction& read) { WriteNamed(read, selects); };
        choices_.Write(
            ILChoice::Sampler, il,
            [&](const CShaderInstruction& read, uint32_t) { return SamplerOf(read) != SamplerOf(il); }, write,
            write);
    }
    const STextureState::Sampler& SamplerOf(const CShaderInstruction& il) const
    {
        static constexpr STextureState::Sampler kPlain;
        const SShaderSourceRegisterToken& token = *SamplerTokenOf(il);
        return token.hasIndirect ? kPlain : state_.samplers[token.number % STextureState::kTextures];
    }

    // The texture answers into a temporary, from which the result takes its channels.
    void WriteSample(const CShaderInstruction& il, const uint8_t* selects)
    {
        const SShaderWriteMask written = il.GetDestinationRegister(0).WriteMask();
        uint32_t needed = 0, fromTexture = 0, constants = 0, swizzle = 0;
        uint32_t values[kChannelCount] = {};
        for (uint32_t c = 0; c < kChannelCount; ++c) {
            const uint32_t select = selects[TextureTokenOf(il).Selector(c)];
            const bool isChannel = select < kChannelCount;
            needed |= isChannel ? 1u << select : 0;
            (isChannel ? fromTexture : constants) |= written[c] ? 1u << c : 0;
            swizzle |= (isChannel ? select : c) << 2 * c;
            values[c] = ConstantOf(TextureTokenOf(il).number, static_cast<uint8_t>(select));
        }
        if (!sample_)
            sample_ = DeclareNewTemporary(target_);
        emit_.Copy(il);
        if (CShaderInstruction* sample = emit_.Last()) {
            sample->GetHeader().hasPredicate = false; // which is about the components that the moves write
            sample->SetDestinationRegister(0, {ILRegister::Temporary, sample_, needed});
            sample->GetSourceRegister(GetOpcodeResourceSourceIndex(il.GetHeader())).swizzle =
                SShaderSwizzle::XYZW;
        }
        if (fromTexture)
            emit_.Op(ILOpcode::Move)
                .DstOf(il, SShaderWriteMask(fromTexture))
                .Src({ILRegister::Temporary, sample_, swizzle})
                .PredicateOf(il);
        if (constants)
            emit_.Op(ILOpcode::Move)
                .DstOf(il, SShaderWriteMask(constants))
                .Src(ILImmediate(values[0], values[1], values[2], values[3]))
                .PredicateOf(il);
    }

    // The steps of a gather use the predicate register themselves. What passes is taken over behind them.
    void WriteChosenGather(const CShaderInstruction& il, const uint8_t* selects)
    {
        CShaderInstruction whole;
        emit_.Check(whole.CopyInstruction(il));
        whole.GetHeader().hasPredicate = false;
        if (!gathered_)
            gathered_ = DeclareNewTemporary(target_);
        whole.SetDestinationRegister(
            0, {ILRegister::Temporary, gathered_, il.GetDestinationRegister(0).WriteMask()});
        WriteGather(whole, selects);
        emit_.Op(ILOpcode::Move).DstOf(il).Src({ILRegister::Temporary, gathered_}).PredicateOf(il);
    }

    // A gather's result has one channel of four texels, so the selects say which one. Depths that are
    // compared have only the first.
    void WriteGather(const CShaderInstruction& il, const uint8_t* selects)
    {
        if (il.GetHeader().hasPredicate && IsIntegerGather(il))
            return WriteChosenGather(il, selects);
        const uint32_t samplerSource = GetOpcodeSamplerSourceIndex(il.GetHeader());
        const SShaderSourceRegisterToken& sampler = il.GetSourceRegister(samplerSource);
        const bool compares = OpcodeComparesTexels(il.GetHeader());
        const uint32_t gathered = compares ? 0 : sampler.Selector(0);
        const uint32_t channel = selects ? selects[gathered] : gathered;
        if (channel >= kChannelCount) {
            emit_.Op(ILOpcode::Move)
                .DstOf(il)
                .Src(ILImmediate(ConstantOf(TextureTokenOf(il).number, static_cast<uint8_t>(channel))))
                .PredicateOf(il);
            return;
        }
        if (!IsIntegerGather(il)) {
            emit_.Copy(il);
            if (CShaderInstruction* gather = compares ? nullptr : emit_.Last())
                gather->GetSourceRegister(samplerSource).swizzle = (sampler.swizzle & ~3u) | channel;
            return;
        }

        const uint32_t texture = TextureTokenOf(il).number;
        const SHADER_RESOURCE_TYPE type = declared_.resources->GetResourceType(texture);
        const bool isCubeArray = type == SHADER_RESOURCE_TYPE::TextureCubeArray;
        const SGather gather = {il, SamplerOf(il), channel,
                                isCubeArray || type == SHADER_RESOURCE_TYPE::Texture2DArray};
        IntegerGather writer(emit_, gather, temporaries_, sizes_[texture]);
        if (type == SHADER_RESOURCE_TYPE::Texture2D || type == SHADER_RESOURCE_TYPE::Texture2DArray)
            writer.EmitPlanar();
        else if (type == SHADER_RESOURCE_TYPE::TextureCube || isCubeArray)
            writer.EmitCube();
        else
            emit_.Check(Refused());
    }

    CShaderInstructionList& source_;
    SShaderILState& target_;         // with temporaries of its own
    const SShaderILState& declared_; // textures and samplers
    const STextureState& state_;
    CILEmitter emit_;
    TextureChoices choices_;
    const bool emulatesGathers_;
    bool gathersIntegers_ = false;
    uint32_t sizes_[STextureState::kTextures] = {}; // temporaries, by texture; 0 for none
    SGatherTemporaries temporaries_ = {};
    // Declared when the first one needs them.
    uint32_t sample_ = 0;
    uint32_t gathered_ = 0;
};

} // namespace

ErrorCode ApplyTextureState(CShader& shader, const STextureState& state)
{
    return WriteAnew(shader.Current(), [&](CShaderInstructionList& source) {
        return TextureSynthesis(shader, source, state).Run();
    });
}

} // namespace OXA
