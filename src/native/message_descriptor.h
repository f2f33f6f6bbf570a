// The 32-bit word that tells a shared unit how long a message is and what to do with it.
#pragma once

#include "device/hardware_info.h"
#include "native/message_codes.h"
#include "native/opcodes.h"

namespace OXA {

// What every message says of itself: registers sent and returned.
struct MessageShape
{
    uint32_t payload = 1;
    uint32_t response = 0;
    bool header = false;
    bool endOfThread = false;
};

struct StageDataFlags
{
    bool slot = false;
    bool descriptor = false;
    bool sideEffect = false; // reads of FamA and FamB only
};

// Every value is cut to its field, so that none spills into its neighbour.
class CMessageDescriptorBuilder
{
public:
    explicit CMessageDescriptorBuilder(Generation generation) : generation_(generation) {}

    // Data ports. The control value depends on the message: see BlockSize, ElementSize,
    // ScatteredLanes, SurfaceLanes and AtomicOperation. For composite surfaces its bits from 6 on
    // count the elements, and there is no binding-table index.
    uint32_t BuildReadDescriptor(MessageShape shape, DataPortKind port, ReadMessage message, uint32_t control,
                                 uint32_t bindingIndex) const;
    // Writes and atomic operations. The port matters on FamD only.
    uint32_t BuildWriteDescriptor(MessageShape shape, DataPortKind port, WriteMessage message,
                                  uint32_t control, uint32_t bindingIndex) const;
    // A write to a render target; the low bits of the control value are a RenderTargetForm.
    uint32_t BuildOutputWriteDescriptor(MessageShape shape, uint32_t control, uint32_t bindingIndex,
                                        bool half) const;
    uint32_t BuildScratchReadDescriptor(MessageShape shape, bool wide, uint32_t mode, uint32_t blockCode,
                                        uint32_t offset) const;
    uint32_t BuildScratchWriteDescriptor(MessageShape shape, bool wide, uint32_t mode, uint32_t blockCode,
                                         uint32_t offset) const;

    // Responses in halves exist from FamC on.
    uint32_t BuildSamplerDescriptor(MessageShape shape, SamplerLanes lanes, SamplerMessage message,
                                    uint32_t sampler, uint32_t bindingIndex, bool halfResponse = false) const;
    // The second word of FamC's extended sampler messages; nothing on earlier generations.
    uint32_t BuildExtendedDescriptor(uint32_t type, bool flag, uint32_t kind, uint32_t variant,
                                     uint32_t control) const;

    // MessageTarget::StageData; offsets count registers.
    uint32_t BuildStageDataDescriptor(MessageShape shape, StageDataOperation operation, uint32_t offset,
                                      StageDataFlags flags = {}) const;

    // MessageTarget::ThreadEnd
    uint32_t BuildThreadEndDescriptor() const;
    // MessageTarget::SurfaceGroup and SurfaceGroupSecond
    uint32_t BuildSharedFunctionDescriptor(MessageShape shape, uint32_t type, uint32_t mode, uint32_t control,
                                           uint32_t form, uint32_t bindingIndex) const;
    // MessageTarget::Gateway
    uint32_t BuildGatewayDescriptor(MessageShape shape, GatewayFunction function) const;
    // MessageTarget::InterpolationWeights. The position is the sample in bits 4 to 7, or offsets x in
    // bits 0 to 3 and y in bits 4 to 7; the other modes have none.
    uint32_t BuildInterpolationDescriptor(MessageShape shape, bool upperPixels, bool wide,
                                          InterpolationMode mode, bool isLinear, uint32_t position = 0) const;

private:
    Generation generation_;
};

} // namespace OXA
