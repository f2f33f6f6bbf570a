// Constant buffers, and the binding-table indices of resources that the program chooses at run time.
#include "translate/vec4/operands.h"

#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/vec4_contexts.h"
#include "translate/operand_location.h"
#include "translate/vec4/translator.h"

#include <algorithm>

namespace OXA {
namespace {

// Message descriptors take one index: that of the first channel that is enabled here.
void EmitBindingTableBase(Vec4Operation& op)
{
    if (op.stage.UsesIndexedResourceAccess())
        op.Op(IROpcode::FirstEnabledChannel).Dst(op.context.bindingTableBase());
}

// A message has one index for all channels: that of the first enabled one.
uint32_t LoadTableIndex(Vec4Operation& op, uint32_t address, const SShaderSourceRegisterToken& from,
                        uint32_t fromOffset)
{
    LoadAddress(op, address, from, fromOffset);
    const uint32_t index = op.AddressRegister(address);
    if (op.stage.UsesIndexedResourceAccess()) {
        EmitBindingTableBase(op);
        op.Op(IROpcode::ChannelRead)
            .Dst(index)
            .Src({index, from.Swizzle()})
            .Src(op.context.bindingTableBase());
    } else {
        op.Op(IROpcode::Vec4Move)
            .NoMask()
            .Dst({index, kAllComponents, IRDataType::F32})
            .Src(IRValue(index, from.Swizzle()).Quad(0));
    }
    return index;
}

} // namespace

// Only operands that an index addresses: the handlers know the others by their number.
void ReadTableIndex(Vec4Operation& op, ILRegister kind, const SVec4RegisterIndex& operand, uint32_t into)
{
    if (!operand.addressing)
        return op.Refuse();
    uint32_t index = LoadTableIndex(op, 0, *operand.addressing, operand.addressingOffset);
    if (operand.offset != 0) {
        op.Op(IROpcode::Vec4AddS32).NoMask().Dst(into).Src(index).Src(IRValue::Immediate(operand.offset));
        index = into;
    }
    if (kind == ILRegister::Sampler) {
        // Where the message header or its descriptor wants it.
        const uint32_t position = op.stage.HasIndexedHighSamplers() ? 5 : 8;
        op.Op(IROpcode::Vec4ShiftLeft).NoMask().Dst(into).Src(index).Src(IRValue::Immediate(position));
    } else if (index != into) {
        op.ir.Op(IROpcode::RegisterMove, 1).Dst(into).Src(index);
    }
}

// --- Constant buffers

namespace {

struct ConstantOperand
{
    uint32_t buffer;
    uint32_t slot;
    uint32_t offset;
    SResourceBinding memory;            // where the payload has its address
    std::optional<uint32_t> tableIndex; // holds what is added to the buffer's number
};

CIRStep LoadConstant(Vec4Operation& op, IROpcode opcode, uint32_t into, const ConstantOperand& constant,
                     const IRValue* element = nullptr)
{
    const bool isInTable = !constant.memory.IsInPayload();
    CIRStep load = op.Op(opcode, {.registers = op.RegistersPerValue(),
                                  .usesBindingTable = isInTable,
                                  .dynamicIndex = constant.tableIndex.has_value()});
    if (!load.Get())
        return load;
    load.Set(&CIRTransfer::resourceIndex, constant.buffer)
        .Set(&CIRTransfer::resourceSlot, constant.slot)
        .Dst(into);
    if (load.Get()->GetHeaderRegisterCount() != 0)
        load.Src(op.context.threadHeader());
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

// The client wrote them into the payload, where no index reaches them.
void ReadRootConstant(Vec4Operation& op, uint32_t into, const SVec4RegisterIndex& index,
                      const SRootConstants& constants, SShaderSwizzle swizzle)
{
    uint32_t last = 0;
    for (uint32_t channel = 0; channel < kChannelCount; ++channel)
        last = std::max(last, swizzle[channel]);
    if (index.addressing || !op.stage.GetInputDescriptor().HasConstantsInRegisters() ||
        uint64_t{index.offset} * kChannelCount + last >= constants.count)
        return op.Refuse();

    const uint32_t dword =
        constants.block * CCompilerInput::kBlockDwords + constants.dword + index.offset * kChannelCount;
    const uint32_t reg = op.context.firstPreparedRegister + dword / op.setup.simdMode;
    if (op.setup.HasHalfRegisters())
        Move(op, into, reg);
    else
        op.Op(IROpcode::BroadcastQuad).Dst(into).Src(IRValue(reg).Quad(dword % CCompilerInput::kBlockDwords));
}

} // namespace

void FetchConstantBuffer(Vec4Operation& op, uint32_t source)
{
    SRegisterBinding location;
    if (!op.ir.Check(GetSourceOperandLocation(op.stage, op.il, source, location)))
        return;
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const SVec4RegisterIndex index = SVec4RegisterIndex::OfSource(op.il, source);
    const uint32_t into = op.SourceTemporary(source);
    if (const CCompilerInput* input = op.stage.GetInputDescriptor().input.Get())
        if (const SRootConstants* constants = input->FindRootConstants(location.number, location.space))
            return ReadRootConstant(op, into, index, *constants, token.Swizzle());

    ConstantOperand constant = {token.number, location.number, index.offset, {}, {}};
    if (op.setup.client == COMPILER_CLIENT_TYPE::Direct3D12) {
        constant.memory = ResolveRegisterLocation(op.setup, op.stage, location);
        if (!constant.memory)
            return op.Refuse();
    }
    if (token.hasAccess) {
        const uint32_t address = index.addressing ? 1 : 0;
        const uint32_t tableIndex = LoadTableIndex(op, address, op.il.GetSourceAccessRegister(source),
                                                   op.il.GetSourceAccessRegisterOffset(source));
        if (const uint32_t offset = op.il.GetSourceAccessOffset(source))
            op.Op(IROpcode::Vec4AddS32)
                .NoMask()
                .Dst(tableIndex)
                .Src(tableIndex)
                .Src(IRValue::Immediate(offset));
        constant.tableIndex = tableIndex;
    }

    const bool hasWideAddress = constant.memory.IsInPayload() && op.setup.HasWideAddresses();
    const bool hasParts = op.RegistersPerValue() > 1;
    if (index.addressing) {
        LoadAddress(op, 0, *index.addressing, index.addressingOffset);
        const IRValue element(op.AddressRegister(0), index.addressing->Swizzle());
        IROpcode opcode =
            hasWideAddress ? IROpcode::AddressPairedOffsetReadVec4 : IROpcode::BoundPairedOffsetReadVec4;
        if (!hasParts && op.setup.hardware.Has(Workaround::ConstantsThroughSampler))
            opcode = IROpcode::SamplerLoadVec4;
        LoadConstant(op, opcode, into, constant, &element);
        op.SplitParts(into);
    } else if (hasParts) {
        LoadConstant(op, hasWideAddress ? IROpcode::AddressBlockRead : IROpcode::BoundBlockRead, into,
                     constant);
        op.SplitParts(into);
    } else if (op.translator.constructs.IfDepth() == 0) {
        // Passes join reads of neighbouring constants. Each has half a register.
        LoadConstant(op, hasWideAddress ? IROpcode::AddressBlockRead : IROpcode::BoundBlockRead, into,
                     constant);
        op.Op(IROpcode::BroadcastQuad).Dst(into).Src(into);
    } else {
        LoadConstant(op, hasWideAddress ? IROpcode::AddressPairedOffsetRead : IROpcode::BoundPairedOffsetRead,
                     into, constant);
    }
}

} // namespace OXA
