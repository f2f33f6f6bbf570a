// Gathers from textures of integers: each of the four texels is loaded, after the program has found out where
// it lies.
#pragma once

#include "ilrewrite/emitter.h"
#include "ilrewrite/texture_state.h"

namespace OXA {

struct SGather
{
    const CShaderInstruction& instruction;
    const STextureState::Sampler& sampler;
    uint32_t channel; // of the texture, which is gathered
    bool isArray;
};

// Temporaries that all gathers of a program share.
struct SGatherTemporaries
{
    uint32_t texel; // integer coordinates of the footprint's first texel
    uint32_t place; // where a texel is loaded from
    uint32_t scratch;
    uint32_t predicate; // what the program has in its predicate register
};

class IntegerGather
{
public:
    // `size` holds the texture's size in texels.
    IntegerGather(CILEmitter& emit, const SGather& gather, const SGatherTemporaries& temporaries,
                  uint32_t size)
        : emit_(emit), gather_(gather), il_(gather.instruction), t_(temporaries), size_(size)
    {
    }

    void EmitPlanar();
    void EmitCube(); // cube_gather.cpp

private:
    using Mask = SShaderWriteMask;
    using Swizzle = SShaderSwizzle;
    struct Texel
    {
        uint32_t channel; // of the gather's result
        uint32_t i, j;    // within the footprint
    };
    static constexpr Texel kTexels[] = {{3, 0, 0}, {0, 0, 1}, {1, 1, 1}, {2, 1, 0}};

    static SShaderDestinationRegisterToken To(uint32_t temporary, Mask mask = {})
    {
        return {ILRegister::Temporary, temporary, mask};
    }
    static SShaderSourceRegisterToken From(uint32_t temporary, Swizzle swizzle = {})
    {
        return {ILRegister::Temporary, temporary, swizzle};
    }
    static SShaderSourceRegisterToken Component(uint32_t temporary, uint32_t component)
    {
        return From(temporary, Swizzle::Replicate(component));
    }

    void SavePredicate();
    void RestorePredicate();
    // Moves the footprint's texel on to the next one in the order of kTexels.
    void StepTo(const Texel& texel);
    // The channels that get the texel, as far as the program wants them.
    Mask ChannelsOf(const Texel& texel) const;
    void Load(Mask channels);

    // planar
    void FindTexel();
    void AddOffset();
    void WrapAxes(STextureState::Wrap wrap, Mask axes);
    void Repeat(Mask axes, uint32_t period);

    // cube
    void FindFace();
    void FindFaceCoordinates();
    void FixEdges(const Texel& texel);
    void MoveToCorner(const Texel& texel);
    void MoveToNeighbour(uint32_t face, uint32_t edge);

    CILEmitter& emit_;
    const SGather& gather_;
    const CShaderInstruction& il_;
    const SGatherTemporaries& t_;
    const uint32_t size_;
    uint32_t texelI_ = 0, texelJ_ = 0;
};

} // namespace OXA
