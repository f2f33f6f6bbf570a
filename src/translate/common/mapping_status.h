// Whether what an operation reads is mapped to memory, for programs that ask for it as a second result. Only
// the sampler tells, and only since FamD.
#pragma once

#include "translate/common/memory_access.h"
#include "translate/common/sampler_request.h"
#include "translate/translator.h"

namespace OXA {

// Component x of the answer becomes all ones where there is memory at the place, else 0.
template <class Operation>
uint32_t AskIfMapped(Operation& op, const MemoryOperand& memory, const IRValue& place)
{
    if (memory.HasAddress())
        op.Refuse();
    const bool isBuffer = memory.shape == SHADER_RESOURCE_TYPE::Buffer;
    SamplerRequest request(op, isBuffer ? IROpcode::SampleLoadBuffer : IROpcode::Vec4LoadTexel,
                           DescribeSampling(op.setup, memory, ShapeOf(memory.shape), op.il));
    request.SetTextureIndex(LoadMemoryIndex(op, memory));
    request.SetCoordinates(place);
    if (!isBuffer)
        request.Set(SamplerParameter::Level, IRValue::Immediate(0u)); // views have a single one
    const uint32_t mapped = op.NewValue();
    request.ReturnStatus(mapped);
    request.Send(op.NewValue());
    return mapped;
}

// Of dwords of a buffer, from a byte on. They may lie on both sides of a page's end. Programs that want no
// dword ask for the first.
template <class Operation>
uint32_t AskIfMapped(Operation& op, const MemoryOperand& memory, const IRValue& byte, uint8_t components)
{
    const uint32_t lastByte = 4 * static_cast<uint32_t>(std::bit_width(components | 1u)) - 1;
    const IRTarget end(op.NewValue(), SShaderWriteMask::X),
        mapped(AskIfMapped(op, memory, byte), SShaderWriteMask::X);
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Op(IROpcode::Vec4AddS32).Dst(end).Src(byte.Channel(0)).Src(IRValue::Immediate(lastByte));
    });
    const uint32_t endIsMapped = AskIfMapped(op, memory, end.reg);
    op.WithComponents(SShaderWriteMask::X,
                      [&] { op.Op(IROpcode::Vec4And).Dst(mapped).Src(mapped.reg).Src(endIsMapped); });
    return mapped.reg;
}

// Both results. Nothing reads the status where the program doesn't ask for it.
template <class Operation>
void StoreMemoryResult(Operation& op, uint32_t value, SShaderSwizzle swizzle, uint32_t isMapped,
                       IRDataType type = IRDataType::U32)
{
    if (!op.il.GetHeader().returnsMappingStatus)
        return StoreMemoryResult(op, value, swizzle, type);
    const bool saturates = op.il.GetDestinationRegister(0).saturate;
    op.Op(IROpcode::Vec4Move)
        .Dst({op.ResultTemporary(), op.il.GetDestinationRegister(0),
              saturates ? IRDataType::F32 : IRDataType::U32})
        .Src({value, swizzle});
    op.Op(IROpcode::Vec4Move)
        .Dst({op.ResultTemporary(1), op.il.GetDestinationRegister(1), IRDataType::U32})
        .Src(IRValue(isMapped).Channel(0));
    op.StorePair();
}

} // namespace OXA
