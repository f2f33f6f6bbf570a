// Messages to the sampler: filtered samples, texel loads, sizes. One class serves both paths; what an opcode
// asks for stands in sampling_forms.cpp.
//
// Sources are the parameters, the run-time index of the resource, that of the sampler, and the header.
// Destination 0 is the answer, destination 1 the payload. On the scalar path parameters are named:
//
//     ir.Source(ir.SourceOf(SamplerParameter::Level)) = level;
//
// Those that nothing sets are 0. On the vec4 path source 0 holds the coordinates, and the others follow as
// the table tells.
#pragma once

#include "ir/classes/factories.h"
#include "ir/classes/message/sampling_forms.h"
#include "ir/message.h"

#include "il_tokens.h"

#include <array>
#include <optional>

namespace OXA {

class EmitContext;

// What a sampler message needs to know beside its opcode.
struct Sampling
{
    ILRegister resource = ILRegister::Resource; // or an unordered access view
    uint32_t number = 0;                        // of the resource register; with the slot as
    uint32_t slot = 0;                          // IResourceBindings has them
    uint32_t sampler = 0;                       // its place in the table of samplers

    uint8_t coordinates = 2; // with the layer of an array
    bool isArray = false;
    bool returnsIntegers = false; // which may be the bits of floats
    bool hasClamp = false;
    std::array<int8_t, 3> offsets = {0, 0, 0}; // in texels
    std::optional<uint8_t> gatheredComponent = {};
    uint8_t components = kAllComponents; // that come back; vec4 messages return all

    // Sources choose among resources, and among samplers: the latter's index stands in bits 8 to 11.
    bool hasResourceIndex = false;
    bool hasSamplerIndex = false;
    bool asksHeader = false; // for the samplers that only a header can name
    SHADER_TYPE stage = SHADER_TYPE::Vertex;

    // FamD: one register more tells in which channels all texels are mapped to memory.
    bool returnsStatus = false;

    // Pixels beside an enabled one may have chosen another texture. How far the place moves to theirs counts
    // even so.
    bool servesNeighbours = false;

    // The sample is the colour of its pixels in the first render target, and returns to no register.
    bool goesToTarget = false;
    bool endsThread = false; // only with the above

    // Of those that an opcode can take.
    bool HasParameter(SamplerParameter parameter) const;
    bool operator==(const Sampling&) const = default;
};

// The most channels that one message of the scalar path serves: parameters of sixteen may be too long for it.
uint32_t WidestSample(IROpcode opcode, Generation generation, const Sampling& sampling);

class CIRSample : public CIRMessage
{
public:
    CIRSample(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments);
    ErrorCode Initialize(const SIRArguments& arguments);

    Sampling sampling;
    bool IsVec4() const { return kind == IRKind::Vec4Sample; }
    // Null on the other path.
    const SamplerForm* Form() const { return form_; }
    const Vec4SamplerForm* Vec4Form() const { return vec4Form_; }

    // The source of a parameter; kNoParameter for one that the message does not take.
    static constexpr uint32_t kNoParameter = 0xFFFFFFFF;
    uint32_t SourceOf(SamplerParameter parameter) const;
    uint32_t ParameterCount() const { return parameters_; }
    uint32_t ResourceIndexSource() const { return parameters_; }
    uint32_t SamplerIndexSource() const { return ResourceIndexSource() + sampling.hasResourceIndex; }
    uint32_t HeaderSource() const { return SamplerIndexSource() + sampling.hasSamplerIndex; }

    // Side by side: one register serves sixteen channels.
    bool ReturnsHalves() const { return Destination(0).halfStride; }
    // What a vec4 message has behind its header; see Vec4SamplerForm.
    std::string_view Vec4Payload() const;
    uint32_t ResponseRegisters() const;
    // Which components had better return when so many are read. The others can stay away only by a header,
    // but for FamD's last ones.
    uint8_t ComponentsWorthAsking(uint8_t read) const;
    // The same sample of fewer components. A header that it needs for this is the caller's; empty without
    // memory.
    RefPtr<CIRInstruction> WithComponents(uint8_t components) const;
    // The same sample that goes to the first render target and ends the thread; it always has a header.
    RefPtr<CIRInstruction> AsColor() const;
    // The header's third dword. Of a sample that goes to a render target it names the binding, too.
    uint32_t HeaderControl() const;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    // A header that it needs for this is the caller's.
    RefPtr<CIRInstruction> Widened() const override;
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    // Constants take no registers, and FamD has shorter messages for level 0.
    ErrorCode Fold(SIRFolding& folding) override;
    bool MustKeep() const override { return sampling.goesToTarget || CIRMessage::MustKeep(); }
    bool IsMovable() const override { return !sampling.goesToTarget && CIRMessage::IsMovable(); }
    bool IsReorderable() const override { return !sampling.goesToTarget; }
    bool IsEndOfThread() const override { return sampling.endsThread; }
    // 0 for samples that return what they return.
    uint8_t GetResultChannels() const override;
    IRDataType GetSourceDataType(uint32_t source) const override;
    bool IsScratchDestination(uint32_t destination) const override { return destination != 0; }
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;

    uint32_t GetHeaderRegisterCount() const override { return hasHeader_; }
    ILRegister GetResourceKind() const override { return sampling.resource; }
    uint32_t GetResourceIndex() const override { return sampling.number; }
    uint32_t GetResourceSlot() const override { return sampling.slot; }
    bool HasDynamicDescriptor() const override
    {
        return sampling.hasResourceIndex || sampling.hasSamplerIndex;
    }

    bool NeedsTiedSources() const override { return true; }
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;

private:
    bool NeedsHeader() const;
    uint8_t ComponentsReturned() const;
    uint32_t PayloadRegisters() const;
    RefPtr<CIRInstruction> CopyAs(IROpcode form, const Sampling& what) const
    {
        return CopyAs(form, what, width, registersPerValue_);
    }
    RefPtr<CIRInstruction> CopyAs(IROpcode form, const Sampling& what, uint32_t channels,
                                  uint32_t registersPerValue) const;
    ErrorCode UseLevelZero(SIRFolding& folding);

    const SamplerForm* form_;
    const Vec4SamplerForm* vec4Form_;
    uint32_t registersPerValue_;
    uint32_t parameters_ = 0; // sources that go into the payload
    bool hasHeader_ = false;
};

void EmitSample(EmitContext& code, const CIRSample& ir);
void EmitVec4Sample(EmitContext& code, const CIRSample& ir);

} // namespace OXA
