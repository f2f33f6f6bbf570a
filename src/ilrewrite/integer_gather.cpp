/*
 * Replaces a gather from a planar integer texture by up to four single loads, wrapping the
 * coordinates in arithmetic. FindTexel computes the unwrapped position of the footprint's first
 * texel; for each entry of kTexels, StepTo moves that position on, WrapAxes derives the place from
 * it, and Load reads there. The comparisons overwrite the program's predicate register, so
 * SavePredicate has to come before them and RestorePredicate after the last use of their result.
 */
#include "ilrewrite/integer_gather.h"

#include "il/opcode_table.h"

#include <bit>
#include <iterator>

namespace OXA {
namespace {

using Wrap = STextureState::Wrap;

// Immediates are raw bits, so the floats -0.5 and 0.5 stand here as their IEEE patterns.
constexpr uint32_t kMinusHalf = 0xBF000000;
constexpr uint32_t kHalf = 0x3F000000;
constexpr uint32_t kMinusOne = 0xFFFFFFFF;

constexpr SShaderSourceRegisterToken kPredicate = {ILRegister::Predicate, 0};
// Takes the quotient of DivideInt, of which only the remainder is used.
constexpr SShaderDestinationRegisterToken kNowhere = {ILRegister::Null, 0};

} // namespace

void IntegerGather::SavePredicate()
{
    emit_.Op(ILOpcode::Move).Dst(To(t_.predicate)).Src(ILImmediate(0));
    // Being predicated, this leaves the 0 wherever the predicate is false. Comparing the saved 0
    // or 1 with 0 later gives the same predicate again.
    emit_.Op(ILOpcode::Move).Dst(To(t_.predicate)).Src(ILImmediate(1)).Predicate(kPredicate);
}

void IntegerGather::RestorePredicate()
{
    emit_.Op(Comparing(ILOpcode::CompareUInt, ILComparison::NotEqual))
        .Dst({ILRegister::Predicate, 0})
        .Src(From(t_.predicate))
        .Src(ILImmediate(0));
}

void IntegerGather::StepTo(const Texel& texel)
{
    // The differences may wrap: from (1, 1) to (1, 0), j is 0xFFFFFFFF, which AddInt adds as -1.
    const uint32_t i = texel.i - texelI_, j = texel.j - texelJ_;
    if (i || j)
        emit_.Op(ILOpcode::AddInt)
            .Dst(To(t_.texel, Mask::XY))
            .Src(From(t_.texel))
            .Src(ILImmediate(i, j, 0, 0));
    texelI_ = texel.i;
    texelJ_ = texel.j;
}

IntegerGather::Mask IntegerGather::ChannelsOf(const Texel& texel) const
{
    const SShaderSourceRegisterToken& resource =
        il_.GetSourceRegister(GetOpcodeResourceSourceIndex(il_.GetHeader()));
    uint32_t channels = 0;
    // The resource's swizzle picks the gather result for each destination channel. With xxxx and
    // all four written, the texel of channel 0 gets the mask 15 and the others get 0, so that they
    // are not loaded at all.
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (il_.GetDestinationRegister(0).Writes(c) && resource.Selector(c) == texel.channel)
            channels |= 1u << c;
    return channels;
}

void IntegerGather::Load(Mask channels)
{
    emit_.Op(ILOpcode::Move).Dst(To(t_.place, Mask::W)).Src(ILImmediate(0)); // the first mip level
    emit_.Op(ILOpcode::LoadTexel)
        .DstOf(il_, channels)
        .Src(From(t_.place))
        .SrcOf(il_, GetOpcodeResourceSourceIndex(il_.GetHeader()), Swizzle::Replicate(gather_.channel));
}

void IntegerGather::EmitPlanar()
{
    SavePredicate();
    FindTexel();
    // The border comes last, so that its condition still stands when the texel has been loaded.
    uint32_t axes[4] = {};
    // Indexed by wrap mode, with a mask of axes as the value: axes of one mode share their
    // instructions. Repeat in both directions gives the mask 3.
    for (uint32_t axis = 0; axis < 2; ++axis)
        axes[static_cast<uint32_t>(gather_.sampler.wrap[axis]) & 3] |= 1u << axis;
    if (gather_.isArray)
        axes[static_cast<uint32_t>(Wrap::ClampToEdge)] |= Mask::Z;
    const bool hasBorder = axes[static_cast<uint32_t>(Wrap::ClampToBorder)] != 0;

    for (const Texel& texel : kTexels) {
        StepTo(texel);
        const Mask channels = ChannelsOf(texel);
        if (channels == 0)
            continue;
        for (uint32_t wrap = 0; wrap < std::size(axes); ++wrap)
            if (axes[wrap])
                WrapAxes(static_cast<Wrap>(wrap), axes[wrap]);
        Load(channels);
        if (hasBorder)
            emit_.Op(ILOpcode::Move)
                .DstOf(il_, channels)
                .Src(ILImmediate(gather_.sampler.border[gather_.channel]))
                .Predicate(kPredicate);
    }
    RestorePredicate();
}

// The footprint begins half a texel before the coordinates. Layers are rounded.
void IntegerGather::FindTexel()
{
    const Mask axes = gather_.isArray ? Mask::XYZ : Mask::XY;
    if (gather_.isArray)
        emit_.Op(ILOpcode::Move).Dst(To(t_.texel, Mask::Z)).SrcOf(il_, 0);
    // With a width of 8, u = 0.3 gives 2.4 - 0.5 = 1.9 and so texel 1: the footprint spans 1 and
    // 2. Rounding down has to come before the conversion, as -0.3 must become -1 and not 0. A
    // layer of 1.5 becomes 2.
    emit_.Op(ILOpcode::IntToFloat).Dst(To(t_.scratch)).Src(From(size_));
    emit_.Op(ILOpcode::MultiplyFloat).Dst(To(t_.texel, Mask::XY)).SrcOf(il_, 0).Src(From(t_.scratch));
    emit_.Op(ILOpcode::AddFloat)
        .Dst(To(t_.texel, axes))
        .Src(From(t_.texel))
        .Src(ILImmediate(kMinusHalf, kMinusHalf, kHalf, 0));
    emit_.Op(ILOpcode::RoundDown).Dst(To(t_.texel, axes)).Src(From(t_.texel));
    emit_.Op(ILOpcode::FloatToInt).Dst(To(t_.texel, axes)).Src(From(t_.texel));
    // Offsets are whole texels: they are added after the rounding, but before any wrapping, which
    // needs the final position.
    if (il_.GetSourceRegister(0).hasAddressOffsets)
        emit_.Op(ILOpcode::AddInt)
            .Dst(To(t_.texel, Mask::XY))
            .Src(From(t_.texel))
            .Src(ILImmediate(static_cast<uint32_t>(il_.GetSourceAddressOffsetU()),
                             static_cast<uint32_t>(il_.GetSourceAddressOffsetV()), 0, 0));
    if (il_.GetHeader().opcode == ILOpcode::GatherOffset)
        AddOffset();
}

// Its low six bits count, with their sign.
void IntegerGather::AddOffset()
{
    constexpr uint32_t kOffset = 1; // the source
    constexpr uint32_t kUnusedBits = 26;
    // Shifting up and back by 26 copies bit 5 into all bits above it: 0x3F becomes -1, 0x1F stays
    // 31.
    emit_.Op(ILOpcode::ShiftLeft)
        .Dst(To(t_.scratch, Mask::XY))
        .SrcOf(il_, kOffset)
        .Src(ILImmediate(kUnusedBits));
    emit_.Op(ILOpcode::ShiftRightArithmetic)
        .Dst(To(t_.scratch, Mask::XY))
        .Src(From(t_.scratch))
        .Src(ILImmediate(kUnusedBits));
    emit_.Op(ILOpcode::AddInt).Dst(To(t_.texel, Mask::XY)).Src(From(t_.texel)).Src(From(t_.scratch));
}

// place = texel modulo period, which is positive also on the texture's negative side
void IntegerGather::Repeat(Mask axes, uint32_t period)
{
    emit_.Op(ILOpcode::DivideInt).Dst(kNowhere).Dst(To(t_.place, axes)).Src(From(t_.texel)).Src(From(period));
    // The remainder has the sign of the texel. With a period of 8, -1 leaves -1 and becomes 7,
    // while -8 leaves 0 and must stay so.
    emit_.Op(Comparing(ILOpcode::CompareInt, ILComparison::Less))
        .Dst({ILRegister::Predicate, 0})
        .Src(From(t_.place))
        .Src(ILImmediate(0));
    emit_.Op(ILOpcode::AddInt)
        .Dst(To(t_.place, axes))
        .Src(From(t_.place))
        .Src(From(period))
        .Predicate(kPredicate);
}

void IntegerGather::WrapAxes(Wrap wrap, Mask axes)
{
    const auto last = [this, axes] {
        emit_.Op(ILOpcode::AddInt).Dst(To(t_.scratch, axes)).Src(From(size_)).Src(ILImmediate(kMinusOne));
    };
    switch (wrap) {
    case Wrap::Repeat:
        Repeat(axes, size_);
        break;
    case Wrap::MirroredRepeat: {
        // The period is twice the size, and Repeat leaves it in scratch for the reflection below.
        // With a size of 4, texel 5 lies in the mirrored half and becomes 8 - 5 - 1 = 2; texel -1
        // repeats to 7 and becomes 0.
        emit_.Op(ILOpcode::AddInt).Dst(To(t_.scratch, axes)).Src(From(size_)).Src(From(size_));
        Repeat(axes, t_.scratch);
        emit_.Op(Comparing(ILOpcode::CompareUInt, ILComparison::GreaterEqual))
            .Dst({ILRegister::Predicate, 0})
            .Src(From(t_.place))
            .Src(From(size_));
        SShaderSourceRegisterToken back = From(t_.place);
        back.negate = true;
        emit_.Op(ILOpcode::AddInt)
            .Dst(To(t_.place, axes))
            .Src(From(t_.scratch))
            .Src(back)
            .Predicate(kPredicate);
        emit_.Op(ILOpcode::AddInt)
            .Dst(To(t_.place, axes))
            .Src(From(t_.place))
            .Src(ILImmediate(kMinusOne))
            .Predicate(kPredicate);
        break;
    }
    case Wrap::ClampToEdge:
        last();
        // The signed maximum has to come first: to the unsigned minimum, -2 would be a huge number
        // and end up at the last texel instead of at 0.
        emit_.Op(ILOpcode::MaximumInt).Dst(To(t_.place, axes)).Src(From(t_.texel)).Src(ILImmediate(0));
        emit_.Op(ILOpcode::MinimumUInt).Dst(To(t_.place, axes)).Src(From(t_.place)).Src(From(t_.scratch));
        break;
    case Wrap::ClampToBorder: {
        emit_.Op(ILOpcode::Move).Dst(To(t_.place, axes)).Src(From(t_.texel));
        // Negative coordinates are beyond the size as well.
        const SShaderOpcodeToken isOutside = Comparing(ILOpcode::CompareUInt, ILComparison::GreaterEqual);
        // The predicate works by component, and the border's move may write any channel. The one
        // axis is therefore replicated, so that all components hold the same condition.
        if (std::has_single_bit(axes.value)) {
            const uint32_t axis = static_cast<uint32_t>(std::countr_zero(axes.value));
            emit_.Op(isOutside)
                .Dst({ILRegister::Predicate, 0})
                .Src(Component(t_.texel, axis))
                .Src(Component(size_, axis));
            break;
        }
        emit_.Op(isOutside).Dst(To(t_.scratch, axes)).Src(From(t_.texel)).Src(From(size_));
        // Outside on either axis is outside. X and Y are enough, because EmitPlanar puts the layer
        // axis under ClampToEdge.
        emit_.Op(ILOpcode::Or)
            .Dst(To(t_.scratch, Mask::X))
            .Src(Component(t_.scratch, 0))
            .Src(Component(t_.scratch, 1));
        emit_.Op(Comparing(ILOpcode::CompareUInt, ILComparison::NotEqual))
            .Dst({ILRegister::Predicate, 0})
            .Src(Component(t_.scratch, 0))
            .Src(ILImmediate(0));
        break;
    }
    }
}

} // namespace OXA
