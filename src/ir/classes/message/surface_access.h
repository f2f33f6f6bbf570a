// Messages to surfaces: reads, writes and atomic operations on buffers, on textures that are written
// and on the memory of the thread group. One class serves the kinds of both paths; what an opcode does
// stands in surface_forms.cpp.
//
// Sources are the address, the data, a run-time index that chooses among surfaces, and the header. The
// last destination is the payload, destination 0 of an access that returns something the answer.
#pragma once

#include "ir/classes/factories.h"
#include "ir/classes/message/surface_forms.h"
#include "ir/message.h"

#include "il_tokens.h"

namespace OXA {

class EmitContext;

// What an access needs to know beside its opcode.
struct SurfaceAccess
{
    ILRegister resource = ILRegister::UAV;
    uint32_t number = 0; // of the resource register; with the slot as IResourceBindings has them
    uint32_t slot = 0;
    uint8_t components = kAllComponents; // of the value that is read or written
    IRDataType data = IRDataType::None;  // of a typed write

    bool hasIndex = false; // a source chooses among surfaces
    // In a pixel shader the header says which pixels count, and is a source.
    SHADER_TYPE stage = SHADER_TYPE::Vertex;
    bool asksHeader = false; // with a part of the address; a source as well
    bool isPredicated = false;
    bool isPredicateInverse = false;
    bool isChecked = false;    // waits until earlier threads are done with these pixels
    bool isSingleLane = false; // one lane acts for all: a pass summed up what they asked for
    bool isOfCounter = false;  // goes to the surface that FamA has for the buffer's counter

    // Which bytes a comparison writes; Always and Never look at none.
    enum class ByteTest : uint8_t
    {
        Always,
        Never,
        Compare,
    };
    ByteTest test = ByteTest::Always;
    ConditionModifier condition = ConditionModifier::None; // between the reference and the byte
    bool writesPassed = true;                              // or those that fail

    // SharedStrided: the bytes of an element, and where in it the access begins.
    uint8_t stride = 1;
    uint16_t offset = 0;

    bool operator==(const SurfaceAccess&) const = default;
};

class CIRSurfaceAccess : public CIRMessage
{
public:
    CIRSurfaceAccess(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments& arguments);
    ErrorCode Initialize(const SIRArguments& arguments);

    SurfaceAccess access;
    const SurfaceForm& Form() const { return SurfaceFormOf(opcode); }
    bool IsVec4() const { return kind != IRKind::SurfaceRead && kind != IRKind::SurfaceWrite; }
    // A register, or two that belong to 16 channels. Typed accesses and 64-bit addresses take only 8.
    uint32_t RegistersPerValue() const { return registersPerValue_; }
    const SurfaceAddressForm& Address() const;
    // On the vec4 path all coordinates of a texel are components of one source.
    uint32_t FirstDataSource() const { return IsVec4() && Address().isTyped ? 1 : Address().sources; }
    uint32_t DataCount() const;
    // The header's own source; without one the emitter makes the header.
    bool HasHeaderSource() const;
    uint32_t HeaderSource() const { return GetRegularSourceCount() - 1; }
    uint32_t IndexSource() const { return HeaderSource() - HasHeaderSource(); }
    // On FamA the hidden counter of a buffer is the first dword of a surface that is bound for it.
    bool HasCounterSurface() const
    {
        return Form().action == SurfaceAction::HiddenCounter && home.generation == Generation::FamA;
    }
    bool HasPixels() const { return access.stage == SHADER_TYPE::Pixel; }
    bool ServesUpperPixels() const { return HasPixels() && channelGroup % 2 != 0; }
    // Some chips look for the mask of the upper pixels where that of the lower ones is, before they answer.
    bool MovesPixelMask() const;
    // Some chips lose typed writes of several lanes, which get a message each there.
    bool SendsForEachLane() const;

    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    RefPtr<CIRInstruction> Widened() const override;
    bool IsEquivalentTo(const CIRInstruction& other) const override;
    ErrorCode Fold(SIRFolding& folding) override;
    IRDataType GetSourceDataType(uint32_t source) const override;
    bool IsScratchDestination(uint32_t destination) const override;
    uint32_t GetDestinationFootprint(uint32_t destination, uint32_t part) const override;
    uint8_t GetResultChannels() const override;
    void SetResultChannels(uint8_t channels) override { access.components = channels; }

    uint32_t GetHeaderRegisterCount() const override;
    ILRegister GetResourceKind() const override { return access.resource; }
    uint32_t GetResourceIndex() const override { return access.number; }
    uint32_t GetResourceSlot() const override { return access.slot; }
    bool HasDynamicDescriptor() const override { return access.hasIndex; }

    bool GetPredicateInverse() const override { return access.isPredicateInverse; }
    void SetPredicateInverse(bool inverse, uint32_t) override { access.isPredicateInverse = inverse; }

    bool NeedsTiedSources() const override
    {
        return IsVec4() ? CIRMessage::NeedsTiedSources() : !access.isSingleLane;
    }
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override;

    void Emit(EmitContext& code) override;

private:
    uint32_t PayloadRegisters() const;

    uint32_t registersPerValue_;
};

// Makes the message of an opcode with a given action; see surface_access.cpp.
using SurfaceEmitter = void(EmitContext& code, const CIRSurfaceAccess& ir);
SurfaceEmitter EmitSurfaceMessage;     // a register for each value
SurfaceEmitter EmitVec4SurfaceMessage; // a component for each value
SurfaceEmitter EmitCounterMessage;
SurfaceEmitter EmitVec4CounterMessage;
SurfaceEmitter EmitSurfaceByteRead;
SurfaceEmitter EmitSurfaceByteCompareWrite;

} // namespace OXA
