// Constant buffers, and the binding-table indices of resources that the program chooses at run time.
#include "translate/vec4/operands.h"

#include "ir/program/vec4_contexts.h"
#include "translate/constant_buffers.h"
#include "translate/vec4/translator.h"

#include <algorithm>

namespace OXA {

void ReadFirstChannel(Vec4Operation& op, const IRValue& value, uint32_t into)
{
    // The register of the binding-table base serves to hold the channel's number between the two
    // steps, so what it held before is lost.
    op.Op(IROpcode::FirstEnabledChannel).Dst(op.context.bindingTableBase());
    op.Op(IROpcode::ChannelRead).Dst(into).Src(value).Src(op.context.bindingTableBase());
}

namespace {

// A message has one index for all channels: that of the first enabled one.
uint32_t LoadTableIndex(Vec4Operation& op, uint32_t address, const SShaderSourceRegisterToken& from,
                        uint32_t fromOffset)
{
    LoadAddress(op, address, from, fromOffset);
    const uint32_t index = op.AddressRegister(address);
    // Either the first enabled channel is looked up, or the first four components stand for all.
    // The second way ignores the channel mask, so the index is there even if those channels are
    // disabled. Both leave it in the address register that held the program's value.
    if (op.stage.UsesIndexedResourceAccess())
        ReadFirstChannel(op, {index, from.Swizzle()}, index);
    else
        op.Op(IROpcode::Vec4Move)
            .NoMask()
            .Dst({index, kAllComponents, IRDataType::F32})
            .Src(IRValue(index, from.Swizzle()).Quad(0));
    return index;
}

} // namespace

// Only operands that an index addresses: the handlers know the others by their number.
void ReadTableIndex(Vec4Operation& op, ILRegister kind, const RegisterIndex& operand, uint32_t into)
{
    if (!operand.addressing)
        return op.Refuse();
    // `index` names the register with the latest value: the address register at first, then `into`
    // once a step has written there. So each step can be left out without breaking the chain.
    uint32_t index = LoadTableIndex(op, 0, *operand.addressing, operand.addressingOffset);
    if (operand.offset != 0) {
        op.Op(IROpcode::Vec4AddS32).NoMask().Dst(into).Src(index).Src(IRValue::Immediate(operand.offset));
        index = into;
    }
    // The limit holds for the sum, so it follows the offset: index 3 with offset 2 and a limit of
    // 4 gives 5 and then 4. As the minimum is unsigned, a negative sum ends at the limit too.
    if (operand.most != RegisterIndex::kUnlimited) {
        op.Op(IROpcode::Vec4MinimumU32).NoMask().Dst(into).Src(index).Src(IRValue::Immediate(operand.most));
        index = into;
    }
    // The shift comes last, since the limit counts samplers and not shifted values. Index 4
    // becomes 128 or 1024.
    if (kind == ILRegister::Sampler) {
        // Where the message header or its descriptor wants it.
        const uint32_t position = op.stage.HasIndexedHighSamplers() ? 5 : 8;
        op.Op(IROpcode::Vec4ShiftLeft).NoMask().Dst(into).Src(index).Src(IRValue::Immediate(position));
    } else if (index != into) {
        // Reached if neither offset nor limit wrote to `into`. The width is 1 because a message
        // takes a single index.
        op.ir.Op(IROpcode::RegisterMove, 1).Dst(into).Src(index);
    }
}

// --- Constant buffers

namespace {

// Constants of the pipeline lie there without gaps: a vector may begin in one register and end in the next.
void ReadPayloadConstants(Vec4Operation& op, uint32_t dword, uint32_t components, uint32_t into)
{
    const uint32_t dwords = op.setup.simdMode; // of a register
    const uint32_t reg = op.context.firstPreparedRegister + dword / dwords;
    const bool isWhole = !op.setup.HasHalfRegisters();
    // Asks whether four components from here on fit into the register. With 8 dwords to a
    // register, dword 4 does and dword 6 does not.
    if (dword % dwords + kChannelCount <= dwords) {
        if (isWhole)
            op.Op(IROpcode::BroadcastQuad).Dst(into).Src(IRValue(reg).Quad(dword % dwords));
        else
            Move(op, into, reg);
        return;
    }
    // Each of the moves below writes some components of `into`, so the register is declared as a
    // whole before them.
    op.Op(IROpcode::DeclareRegister).Dst(into);
    // Components of the four that lie in front of the vector. It is also where the vector begins
    // within the last half of a whole register.
    const uint32_t passed = dword % kChannelCount;
    for (const bool isNext : {false, true}) {
        uint8_t mask = 0, swizzle = 0;
        for (uint32_t c = 0; c < components; ++c) {
            // With dword 6 and four components, 2 are passed. The first round writes x and y from
            // the last two components of this register, the second z and w from the first two of
            // the next.
            mask |= ((passed + c) / kChannelCount == isNext) << c;
            swizzle |= (passed + c) % kChannelCount << 2 * c;
        }
        const IRValue part(reg + isNext, swizzle);
        // Two components from dword 6 end with their register. The second round then has an empty
        // mask, and the next register is not touched.
        if (mask != 0)
            op.Op(IROpcode::Vec4Move)
                .Dst({into, mask})
                .Src(isWhole ? part.Quad(isNext ? 0 : kChannelCount) : part);
    }
}

} // namespace

void FetchConstantBuffer(Vec4Operation& op, uint32_t source)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    const uint32_t into = op.SourceTemporary(source);
    const SShaderSwizzle swizzle = token.Swizzle();
    // The highest component that the swizzle reads sets how much is needed: one that reads x and y
    // alone gives 1, so two components.
    const uint32_t lastComponent = std::max({swizzle[0], swizzle[1], swizzle[2], swizzle[3]});
    // The search may refuse the program, hence the test of `op.ir` before anything is emitted.
    ConstantOperand constant = FindConstantOperand(op.ir, op.setup, op.stage, op.il, source, lastComponent);
    if (!op.ir)
        return;
    if (constant.payloadDword)
        return ReadPayloadConstants(op, *constant.payloadDword, lastComponent + 1, into);
    if (token.hasAccess) {
        // The index of the buffer and that of the element are both needed until the read. The
        // element has address register 0 further down, so the buffer moves to 1 if there are both.
        const uint32_t address = index.addressing ? 1 : 0;
        const uint32_t tableIndex = LoadTableIndex(op, address, op.il.GetSourceAccessRegister(source),
                                                   op.il.GetSourceAccessRegisterOffset(source));
        // The offset is added without the channel mask, as the table index is one value for the
        // whole message and not one for each channel.
        if (const uint32_t offset = op.il.GetSourceAccessOffset(source))
            op.Op(IROpcode::Vec4AddS32)
                .NoMask()
                .Dst(tableIndex)
                .Src(tableIndex)
                .Src(IRValue::Immediate(offset));
        constant.tableIndex = tableIndex;
    }

    const bool hasWideAddress = constant.HasWideAddress(op.setup);
    const uint32_t registers = op.RegistersPerValue();
    const auto read = [&](IROpcode opcode, const IRValue* element = nullptr) {
        ReadConstants(op.ir, op.context, opcode, into, constant, registers, element);
    };
    // With an index each channel may want another vector, so the reads in this branch take an
    // element. Those below have one address for all.
    if (index.addressing) {
        LoadAddress(op, 0, *index.addressing, index.addressingOffset);
        const IRValue element(op.AddressRegister(0), index.addressing->Swizzle());
        IROpcode opcode =
            hasWideAddress ? IROpcode::AddressPairedOffsetReadVec4 : IROpcode::BoundPairedOffsetReadVec4;
        // The sampler reaches what has a place in the binding table.
        if (registers == 1 && !constant.memory.IsInPayload() &&
            op.setup.hardware.Has(Workaround::ConstantsThroughSampler))
            opcode = IROpcode::SamplerLoadVec4;
        read(opcode, &element);
        op.SplitParts(into);
    } else if (registers > 1) {
        // A block read serves here at any depth of branches, while values of one register get it
        // only outside of them.
        read(hasWideAddress ? IROpcode::AddressBlockRead : IROpcode::BoundBlockRead);
        op.SplitParts(into);
    } else if (op.translator.constructs.IfDepth() == 0) {
        // Passes join reads of neighbouring constants. Each has half a register.
        read(hasWideAddress ? IROpcode::AddressBlockRead : IROpcode::BoundBlockRead);
        // The block read leaves the vector in one half of `into`, and this copies it to the other
        // in place.
        op.Op(IROpcode::BroadcastQuad).Dst(into).Src(into);
    } else {
        // Inside a branch the paired read fills both halves by itself, so no broadcast follows.
        read(hasWideAddress ? IROpcode::AddressPairedOffsetRead : IROpcode::BoundPairedOffsetRead);
    }
}

} // namespace OXA
