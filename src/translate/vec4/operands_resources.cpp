// Constant buffers, and the binding-table indices of resources that the program chooses at run time.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/vec4_contexts.h"
#include "translate/operand_location.h"
#include "translate/vec4/register_index.h"
#include "translate/vec4/translator.h"

#include <algorithm>

namespace OXA {

// A message has one index for all channels: that of the first enabled one.
uint32_t CVec4Translator::LoadTableIndex(IR ir, uint32_t address, const SShaderSourceRegisterToken& from,
                                         uint32_t fromOffset)
{
    EmitRegisterMove(ir, address, from, fromOffset);
    const uint32_t index = AddressRegister(address);
    if (stage.UsesIndexedResourceAccess()) {
        EmitBindingTableBase(ir);
        ir.Op(IROpcode::ChannelRead).Dst(index).Src({index, from.Swizzle()}).Src(context.bindingTableBase());
    } else {
        ir.Op(IROpcode::Vec4Move)
            .NoMask()
            .Dst({index, kAllComponents, IRDataType::F32})
            .Src(IRValue(index, from.Swizzle()).Quad(0));
    }
    return index;
}

// Only operands that an index addresses: the handlers know the others by their number.
void CVec4Translator::ReadTableIndex(IR ir, ILRegister kind, const SVec4RegisterIndex& operand, uint32_t into)
{
    if (!operand.addressing)
        return ir.Refuse();
    uint32_t index = LoadTableIndex(ir, 0, *operand.addressing, operand.addressingOffset);
    if (operand.offset != 0) {
        ir.Op(IROpcode::Vec4AddS32).NoMask().Dst(into).Src(index).Src(IRValue::Immediate(operand.offset));
        index = into;
    }
    if (kind == ILRegister::Sampler) {
        // Where the message header or its descriptor wants it.
        const uint32_t position = stage.HasIndexedHighSamplers() ? 5 : 8;
        ir.Op(IROpcode::Vec4ShiftLeft).NoMask().Dst(into).Src(index).Src(IRValue::Immediate(position));
    } else if (index != into) {
        ir.Op(IROpcode::RegisterMove, 1).Dst(into).Src(index);
    }
}

// --- Constant buffers

struct CVec4Translator::ConstantOperand
{
    uint32_t buffer;
    uint32_t slot;
    uint32_t offset;
    SResourceBinding memory;            // where the payload has its address
    std::optional<uint32_t> tableIndex; // holds what is added to the buffer's number
};

CIRStep CVec4Translator::LoadConstant(IR ir, IROpcode opcode, uint32_t into, const ConstantOperand& constant,
                                      const IRValue* element)
{
    const bool isInTable = !constant.memory.IsInPayload();
    CIRStep load = ir.Op(opcode, {.registers = RegistersPerValue(),
                                  .usesBindingTable = isInTable,
                                  .dynamicIndex = constant.tableIndex.has_value()});
    if (!load.Get())
        return load;
    load.Set(&CIRTransfer::resourceIndex, constant.buffer)
        .Set(&CIRTransfer::resourceSlot, constant.slot)
        .Dst(into);
    if (load.Get()->GetHeaderRegisterCount() != 0)
        load.Src(context.threadHeader());
    if (element)
        load.Src(*element);
    load.Src(IRValue::Immediate(constant.offset));
    // Some can read at two offsets.
    const bool readsWholeBlock = opcode == IROpcode::BoundBlockRead || opcode == IROpcode::AddressBlockRead;
    if (!readsWholeBlock)
        load.SkipSrc();
    if (!isInTable)
        load.Src(IRValue(constant.memory.first).Element(constant.memory.second));
    if (constant.tableIndex)
        load.Src(IRValue(*constant.tableIndex).Quad(0));
    return load;
}

void CVec4Translator::FetchConstantBuffer(IL il, IR ir, uint32_t source)
{
    SRegisterBinding location;
    if (!ir.Check(GetSourceOperandLocation(stage, il, source, location)))
        return;
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    const SVec4RegisterIndex index = SVec4RegisterIndex::OfSource(il, source);
    const uint32_t into = SourceTemporary(source);
    if (const CCompilerInput* input = stage.GetInputDescriptor().input.Get())
        if (const SRootConstants* constants = input->FindRootConstants(location.number, location.space))
            return ReadRootConstant(ir, into, index, *constants, token.Swizzle());

    ConstantOperand constant = {token.number, location.number, index.offset, {}, {}};
    if (setup.client == COMPILER_CLIENT_TYPE::Direct3D12) {
        constant.memory = ResolveRegisterLocation(setup, stage, location);
        if (!constant.memory)
            return ir.Refuse();
    }
    if (token.hasAccess) {
        const uint32_t address = index.addressing ? 1 : 0;
        const uint32_t tableIndex = LoadTableIndex(ir, address, il.GetSourceAccessRegister(source),
                                                   il.GetSourceAccessRegisterOffset(source));
        if (const uint32_t offset = il.GetSourceAccessOffset(source))
            ir.Op(IROpcode::Vec4AddS32)
                .NoMask()
                .Dst(tableIndex)
                .Src(tableIndex)
                .Src(IRValue::Immediate(offset));
        constant.tableIndex = tableIndex;
    }

    const bool hasWideAddress = constant.memory.IsInPayload() && setup.HasWideAddresses();
    const bool hasParts = RegistersPerValue() > 1;
    if (index.addressing) {
        EmitRegisterMove(ir, 0, *index.addressing, index.addressingOffset);
        const IRValue element(AddressRegister(0), index.addressing->Swizzle());
        IROpcode opcode =
            hasWideAddress ? IROpcode::AddressPairedOffsetReadVec4 : IROpcode::BoundPairedOffsetReadVec4;
        if (!hasParts && setup.hardware.Has(Workaround::ConstantsThroughSampler))
            opcode = IROpcode::SamplerLoadVec4;
        LoadConstant(ir, opcode, into, constant, &element);
        SplitParts(ir, into);
    } else if (hasParts) {
        LoadConstant(ir, hasWideAddress ? IROpcode::AddressBlockRead : IROpcode::BoundBlockRead, into,
                     constant);
        SplitParts(ir, into);
    } else if (ifDepth_ == 0) {
        // Passes join reads of neighbouring constants. Each has half a register.
        LoadConstant(ir, hasWideAddress ? IROpcode::AddressBlockRead : IROpcode::BoundBlockRead, into,
                     constant);
        ir.Op(IROpcode::BroadcastQuad).Dst(into).Src(into);
    } else {
        LoadConstant(ir, hasWideAddress ? IROpcode::AddressPairedOffsetRead : IROpcode::BoundPairedOffsetRead,
                     into, constant);
    }
}

// The client wrote them into the payload, where no index reaches them.
void CVec4Translator::ReadRootConstant(IR ir, uint32_t into, const SVec4RegisterIndex& index,
                                       const SRootConstants& constants, SShaderSwizzle swizzle)
{
    uint32_t last = 0;
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        last = std::max(last, swizzle[channel]);
    if (index.addressing || !stage.GetInputDescriptor().HasConstantsInRegisters() ||
        uint64_t{index.offset} * kChannelCount + last >= constants.count)
        return ir.Refuse();

    const uint32_t dword =
        constants.block * CCompilerInput::kBlockDwords + constants.dword + index.offset * kChannelCount;
    const uint32_t reg = context.firstPreparedRegister + dword / setup.simdMode;
    if (setup.HasHalfRegisters())
        Move(ir, into, reg);
    else
        ir.Op(IROpcode::BroadcastQuad).Dst(into).Src(IRValue(reg).Quad(dword % CCompilerInput::kBlockDwords));
}

} // namespace OXA
