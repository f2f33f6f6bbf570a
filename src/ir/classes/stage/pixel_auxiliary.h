// PixelAuxiliary: what a pixel kernel makes of the payload that its dispatch hands over: positions,
// samples, masks, fog. Some ask the interpolator for weights elsewhere than at the pixel's centre.
#pragma once

#include "ir/classes/factories.h"
#include "ir/message.h"

namespace OXA {

class CIRPixelAuxiliary : public CIRMessage
{
public:
    CIRPixelAuxiliary(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : CIRMessage(home, IRKind::PixelAuxiliary, opcode, width)
    {
    }
    ErrorCode Initialize(const SIRArguments& arguments);

    struct Samples
    {
        bool areAll = false; // PixelSampleIndex: a thread that begins with the first sample
        // Where weights are asked for: the sample in bits 4 to 7, or an offset in sixteenths, x below y.
        uint8_t position = 0;
        bool isLinear = false; // the weights: without perspective

        bool operator==(const Samples&) const = default;
    };
    Samples samples;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    RefPtr<CIRInstruction> Widened() const override;
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    bool IsScratchDestination(uint32_t destination) const override { return destination != 0; }
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
    bool NeedsTiedSources() const override { return opcode == IROpcode::PixelEvaluateOffset; }
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;
};

using PixelEmitter = void(EmitContext& code, const CIRPixelAuxiliary& ir);

// pixel_inputs.cpp
PixelEmitter EmitPixelPosition;
PixelEmitter EmitPixelSampleOffset;
PixelEmitter EmitPixelFrontFacing;
PixelEmitter EmitPixelMaskOrToFlag;
PixelEmitter EmitPixelSampleIndex;
PixelEmitter EmitPixelSampleIndexFromHeader;
// pixel_fog.cpp
PixelEmitter EmitPixelFogLinear;
PixelEmitter EmitPixelFogExponential;
PixelEmitter EmitPixelFogExponentialSquared;

} // namespace OXA
