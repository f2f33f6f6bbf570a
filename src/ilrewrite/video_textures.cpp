/*
 * Rewrites a shader so that reads of video textures, whose luma and chroma may lie in up to three
 * planes, give converted colours. FindPlaneRegisters has to run first, as it picks the registers
 * of the further planes; ApplyVideoTextures then declares them and writes the program anew,
 * copying what reads no video. For each affected sample the planes are gathered in one temporary
 * as V, Y, U in x, y, z, put in order, converted or only reordered, and moved to the sample's
 * destination at the end. Errors collect in the emitter, whose status ends the loop and is
 * returned.
 */
#include "ilrewrite/video_textures.h"

#include "il/opcode_table.h"
#include "ilrewrite/chosen_textures.h"
#include "ilrewrite/emitter.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/kept_indices.h"
#include "shader/shader.h"

#include <algorithm>
#include <bit>
#include <iterator>

namespace OXA {
namespace {

using Planes = SVideoTextures::Planes;
using Mask = SShaderWriteMask;

// Plane registers are numbered below this, so they fit the uint8_t that keeps them.
constexpr uint32_t kPlaneRegisters = 128;

// Sampled values have the chroma values in x and z, and luma in y.
struct VideoStandard
{
    // V is the chroma value in x and U the one in z, so red is luma + redOfV * V, and green takes
    // a share of both.
    float redOfV, greenOfU, greenOfV, blueOfU;
    float scale, offset; // of luma
};
// The row is the sampler's standard number, so rows can't be moved without changing what callers
// pass. The last row leaves luma as it is.
constexpr VideoStandard kStandards[] = {
    {1.596f, -0.392f, -0.813f, 2.017f, 1.164f, -0.0625f},
    {1.793f, -0.213f, -0.533f, 2.112f, 1.164f, -0.0625f},
    {1.402f, -0.3441f, -0.7141f, 1.772f, 1, 0},
};

// One message for each plane.
struct PlaneRead
{
    // 0 is the register that the sample names itself, n is further[n - 1].
    uint32_t plane;
    uint32_t components; // of the result
    SShaderSwizzle swizzle;
};
constexpr PlaneRead kReadsOfThree[] = {{0, Mask::Y, SShaderSwizzle::XYZW},
                                       {1, Mask::X, SShaderSwizzle::XYZW},
                                       {2, Mask::Z, SShaderSwizzle::XYZW}};
// The lowest two bits choose for x. Plane 0 thus gives its x to y as luma, and plane 1 gives its y
// to x as V and its x to z as U.
constexpr SShaderSwizzle kLumaAndChroma = 0b11'00'00'01; // y, x, x, w
constexpr PlaneRead kReadsOfTwo[] = {{0, Mask::Y, kLumaAndChroma}, {1, Mask::X | Mask::Z, kLumaAndChroma}};

// Planes besides the texture's own register. Both layouts of two planes fall through to 1.
constexpr uint32_t FurtherPlanes(Planes planes)
{
    return planes == Planes::One ? 0 : planes == Planes::Three ? 2 : 1;
}

SImmediateSourceOperand Floats(float x, float y, float z, float w)
{
    return ILImmediate(std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y), std::bit_cast<uint32_t>(z),
                       std::bit_cast<uint32_t>(w));
}

class VideoSynthesis
{
public:
    VideoSynthesis(CShader& shader, CShaderInstructionList& source, const SVideoTextures& video)
        : source_(source), target_(*shader.program), video_(video),
          emit_(*target_.mainProgram, shader.version), choices_(target_, emit_)
    {
    }

    ErrorCode Run()
    {
        emit_.Check(source_.Unpack());
        DeclarePlanes();
        for (uint32_t i = 0; i < source_.GetInstructionCount() && emit_; ++i) {
            const CShaderInstruction& il = *source_.GetInstruction(i);
            emit_.InPlaceOf(il);
            ReadsColor(il.GetHeader()) ? Write(il) : emit_.Copy(il);
        }
        return emit_.Status();
    }

private:
    // They are textures like the first one.
    void DeclarePlanes()
    {
        // Planes are declared only for textures the program itself declares, with the same
        // dimension and return type, because their reads are copies of the original instruction.
        for (uint32_t i = 0; i < SVideoTextures::kRegisters; ++i)
            for (uint32_t plane = 0; plane < FurtherPlanes(video_.textures[i].planes); ++plane)
                if (target_.resources->IsDeclared(i))
                    target_.DeclareResource(
                        video_.textures[i].further[plane],
                        {target_.resources->GetResourceType(i), target_.resources->GetReturnType(i)});
    }

    // An index known only at run time, or a number outside the table, gets the default entry. The
    // check also keeps the array access within bounds.
    const SVideoTextures::Texture& TextureOf(const CShaderInstruction& il) const
    {
        static constexpr SVideoTextures::Texture kPlain;
        const SShaderSourceRegisterToken& token = TextureTokenOf(il);
        const bool isKnown =
            !token.hasIndirect && !token.hasAccess && token.number < SVideoTextures::kRegisters;
        return isKnown ? video_.textures[token.number] : kPlain;
    }
    // The token is null for reads without a sampler, and these get the default entry too.
    const SVideoTextures::Sampler& SamplerOf(const CShaderInstruction& il) const
    {
        static constexpr SVideoTextures::Sampler kPlain;
        const SShaderSourceRegisterToken* const token = SamplerTokenOf(il);
        const bool isKnown = token && !token->hasIndirect && token->number < SVideoTextures::kRegisters;
        return isKnown ? video_.samplers[token->number] : kPlain;
    }
    bool HasOtherOrder(const CShaderInstruction& il) const
    {
        constexpr auto kColorsInOtherOrder = static_cast<SHADER_SAMPLER_TYPE>(10);
        const SShaderSourceRegisterToken* const token = SamplerTokenOf(il);
        return token && !token->hasIndirect &&
               target_.samplers->GetSamplerType(token->number) == kColorsInOtherOrder;
    }

    // Gathers, comparisons and levels are no colours.
    static bool ReadsColor(const SShaderOpcodeToken& header)
    {
        return header.opcode == ILOpcode::LoadTexel ||
               (OpcodeUsesSampler(header) && !OpcodeComparesTexels(header) && !IsGather(header.opcode) &&
                header.opcode != ILOpcode::LevelOfDetail);
    }

    void Write(const CShaderInstruction& il)
    {
        // TextureOf can't tell the planes of an indexed texture, so the choice among textures has
        // to come before the one among samplers in WriteOfTexture.
        if (!TextureTokenOf(il).hasIndirect)
            return WriteOfTexture(il);
        const auto write = [this](const CShaderInstruction& read) { WriteOfTexture(read); };
        choices_.Write(
            ILChoice::Texture, il,
            [&](const CShaderInstruction& read, uint32_t) {
                return TextureOf(read).planes != Planes::One ||
                       SamplerOf(read).isConverted != SamplerOf(il).isConverted;
            },
            write, write);
    }
    // It names its texture, or chooses among those of one plane.
    void WriteOfTexture(const CShaderInstruction& il)
    {
        const auto write = [this](const CShaderInstruction& read) {
            TextureOf(read).planes != Planes::One || SamplerOf(read).isConverted ? WriteSample(read)
                                                                                 : emit_.Copy(read);
        };
        if (!ChoosesSampler(il))
            return write(il);
        const bool hasPlanes = TextureOf(il).planes != Planes::One;
        choices_.Write(
            ILChoice::Sampler, il,
            [&](const CShaderInstruction& read, uint32_t) {
                const SVideoTextures::Sampler& sampler = SamplerOf(read);
                // With one plane and no conversion the read is a plain copy, so swapping, standard
                // and order count only if the texture has planes.
                return sampler.isConverted ||
                       (hasPlanes && (sampler.isSwapped || sampler.standard != 0 || HasOtherOrder(read)));
            },
            write, write);
    }

    // Puts the whole sequence for one sample in its place. The temporaries are shared by all
    // samples, which works because each sequence ends before the next begins.
    void WriteSample(const CShaderInstruction& sample)
    {
        CShaderInstruction il;
        emit_.Check(il.CopyInstruction(sample));
        KeepIndices(target_, il, emit_);
        // 0 stands for not declared yet.
        if (color_ == 0) {
            color_ = DeclareNewTemporary(target_);
            scratch_ = DeclareNewTemporary(target_);
        }
        // The status needs a check of its own, as the first sample that returns one may come after
        // color_ was declared.
        const bool tellsMapping = il.GetHeader().returnsMappingStatus;
        if (tellsMapping && isMapped_ == 0)
            isMapped_ = DeclareNewTemporary(target_);
        const SVideoTextures::Texture& texture = TextureOf(il);
        const SVideoTextures::Sampler& sampler = SamplerOf(il);
        if (texture.planes == Planes::One)
            ReadPlane(il, color_, nullptr);
        else
            ReadPlanes(il, texture);
        // From here on V must be in x and U in z, so this has to precede both steps below. If both
        // conditions hold, x and z are still exchanged just once.
        if (texture.planes == Planes::TwoWithSwapped || sampler.isSwapped)
            Reorder(0b11'00'01'10); // z, y, x
        // This order hands out Y, U, V unconverted, and the sampler's standard is not looked at.
        if (HasOtherOrder(il))
            Reorder(0b11'00'10'01); // y, z, x
        else
            Convert(sampler.standard);
        // The destination is written after the last read, since it may be the register of the
        // coordinates, which every plane's read uses again. The swizzle of the texture operand is
        // applied here, to the finished colour.
        emit_.Op(ILOpcode::Move)
            .DstOf(il)
            .Src({ILRegister::Temporary, color_, TextureTokenOf(il).Swizzle()})
            .PredicateOf(il);
        if (tellsMapping)
            emit_.Op(ILOpcode::Move)
                .DstOf(il, 1)
                .Src({ILRegister::Temporary, isMapped_, SShaderSwizzle::XXXX})
                .PredicateOf(il);
    }

    // Copies the sample and redirects the copy to temporaries. A null registerOfPlane keeps the
    // texture's own register and puts the mapping status in x; a further plane puts it in y, so
    // that the first status survives.
    void ReadPlane(const CShaderInstruction& il, uint32_t into, const uint8_t* registerOfPlane)
    {
        emit_.Copy(il);
        CShaderInstruction* sample = emit_.Last();
        if (!sample)
            return;
        sample->SetDestinationRegister(0, {ILRegister::Temporary, into});
        if (il.GetHeader().returnsMappingStatus)
            sample->SetDestinationRegister(
                1, {ILRegister::Temporary, isMapped_, registerOfPlane ? Mask::Y : Mask::X});
        sample->GetHeader().hasPredicate = false; // the last moves have it
        SShaderSourceRegisterToken& resource =
            sample->GetSourceRegister(GetOpcodeResourceSourceIndex(il.GetHeader()));
        // Components have to arrive unshuffled for the plane tables and the conversion. The caller
        // still finds the original swizzle in il.
        resource.swizzle = SShaderSwizzle::XYZW;
        if (registerOfPlane)
            resource.number = *registerOfPlane;
    }

    void ReadPlanes(const CShaderInstruction& il, const SVideoTextures::Texture& texture)
    {
        const auto read = [&](const PlaneRead& part) {
            ReadPlane(il, scratch_, part.plane == 0 ? nullptr : &texture.further[part.plane - 1]);
            emit_.Op(ILOpcode::Move)
                .Dst({ILRegister::Temporary, color_, part.components})
                .Src({ILRegister::Temporary, scratch_, part.swizzle});
            // Folded into x at once, because the third plane's read overwrites y.
            if (part.plane != 0 && il.GetHeader().returnsMappingStatus) // all planes are there, or none
                emit_.Op(ILOpcode::And)
                    .Dst({ILRegister::Temporary, isMapped_, Mask::X})
                    .Src({ILRegister::Temporary, isMapped_})
                    .Src({ILRegister::Temporary, isMapped_, SShaderSwizzle::YYYY});
        };
        if (texture.planes == Planes::Three)
            for (const PlaneRead& part : kReadsOfThree)
                read(part);
        else
            for (const PlaneRead& part : kReadsOfTwo)
                read(part);
        SetAlpha();
    }

    void SetAlpha()
    {
        emit_.Op(ILOpcode::Move).Dst({ILRegister::Temporary, color_, Mask::W}).Src(Floats(1, 1, 1, 1));
    }

    // Alpha becomes 1 here, whereas a sample of one plane that isn't reordered keeps the alpha it
    // read.
    void Reorder(SShaderSwizzle swizzle)
    {
        emit_.Op(ILOpcode::Move)
            .Dst({ILRegister::Temporary, color_, Mask::XYZ})
            .Src({ILRegister::Temporary, color_, swizzle});
        SetAlpha();
    }

    // In place.
    void Convert(uint8_t number)
    {
        // An unknown standard makes the whole rewrite fail instead of reading past the table.
        if (number >= std::size(kStandards))
            return emit_.Check(Refused());
        const VideoStandard& standard = kStandards[number];
        const auto color = [&](SShaderSwizzle swizzle = {}) {
            return SShaderSourceRegisterToken(ILRegister::Temporary, color_, swizzle);
        };
        const SShaderSourceRegisterToken scratch(ILRegister::Temporary, scratch_);
        const auto into = [](uint32_t reg, uint32_t components, bool saturates = false) {
            SShaderDestinationRegisterToken token(ILRegister::Temporary, reg, components);
            token.saturate = saturates;
            return token;
        };
        // Chroma is centred on 0.5. With standard 0 a sample of 0.5, 0.5, 0.5 becomes 0, 0.4375,
        // 0; luma is then scaled to about 0.509, and the result is that grey in all three
        // components.
        constexpr float kChroma = -0.5f;
        emit_.Op(ILOpcode::AddFloat)
            .Dst(into(color_, Mask::XYZ))
            .Src(color())
            .Src(Floats(kChroma, standard.offset, kChroma, 0));
        // Scaling follows the offset, as the offset applies to luma as sampled.
        emit_.Op(ILOpcode::MultiplyFloat)
            .Dst(into(color_, Mask::Y))
            .Src(color())
            .Src(Floats(0, standard.scale, 0, 0));
        // Leaves V's red share in x, U's green share in y, U's blue share in z and V's green share
        // in w, which the next step adds to y.
        emit_
            .Op(ILOpcode::MultiplyFloat) // x, z, z, x
            .Dst(into(scratch_, Mask::XYZ | Mask::W))
            .Src(color(0b00'10'10'00))
            .Src(Floats(standard.redOfV, standard.greenOfU, standard.blueOfU, standard.greenOfV));
        emit_.Op(ILOpcode::AddFloat)
            .Dst(into(scratch_, Mask::Y))
            .Src(scratch)
            .Src({ILRegister::Temporary, scratch_, SShaderSwizzle::WWWW});
        // Saturated because the sum can leave 0 to 1: full luma under standard 0 gives 0.9375 *
        // 1.164, about 1.09.
        emit_.Op(ILOpcode::AddFloat)
            .Dst(into(color_, Mask::XYZ, true))
            .Src(scratch)
            .Src(color(SShaderSwizzle::YYYY));
    }

    // Fields are initialised in this order, and emit_ and choices_ are built from target_,
    // choices_ also from emit_.
    CShaderInstructionList& source_;
    SShaderILState& target_;
    const SVideoTextures& video_;
    CILEmitter emit_;
    TextureChoices choices_;
    // Temporaries, declared when the first sample needs them.
    uint32_t color_ = 0, scratch_ = 0, isMapped_ = 0;
};

} // namespace

// Gives each further plane a register that none of the parts declares, so one number holds for all
// of them. Parts may be null. On refusal, the textures before the failing one already have their
// registers.
ErrorCode FindPlaneRegisters(std::initializer_list<const CShader*> parts, SVideoTextures& video)
{
    const auto isTaken = [parts](uint32_t resource) {
        return std::ranges::any_of(parts, [resource](const CShader* part) {
            return part && part->program->resources->IsDeclared(resource);
        });
    };
    // Behind the client's range lies something else.
    uint32_t next = 0, end = kPlaneRegisters;
    // The smallest range of all parts counts: a layout from 10 to 41 leaves registers 0 to 31.
    for (const CShader* part : parts)
        if (part && part->bindings.hasLayout)
            end = std::min(end, part->bindings.layout.lastResource - part->bindings.layout.firstResource + 1);
    for (SVideoTextures::Texture& texture : video.textures)
        for (uint32_t plane = 0; plane < FurtherPlanes(texture.planes); ++plane) {
            // The search never goes back, so no register is given out twice.
            while (next < end && isTaken(next))
                ++next;
            if (next >= end)
                return Refused();
            texture.further[plane] = static_cast<uint8_t>(next++);
            // A texture with two planes has the same register in both entries; a third plane
            // overwrites the second entry in the next round.
            if (plane == 0)
                texture.further[1] = texture.further[0];
        }
    return ErrorCode::Success;
}

ErrorCode ApplyVideoTextures(CShader& shader, const SVideoTextures& video)
{
    return WriteAnew(*shader.program, [&](CShaderInstructionList& source) {
        return VideoSynthesis(shader, source, video).Run();
    });
}

} // namespace OXA
