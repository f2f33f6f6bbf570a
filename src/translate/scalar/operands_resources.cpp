// Constant buffers, and the binding-table indices of resources that the program chooses at run time.
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/flat_list.h"
#include "ir/program/scalar_contexts.h"
#include "support/compile_input.h"
#include "translate/constant_buffers.h"
#include "translate/scalar/operands.h"
#include "translate/scalar/translator.h"

#include <bit>

namespace OXA {
namespace {

// Splits a dword of the payload into a register and an element: dword 13 is element 5 of register
// 1.
constexpr uint32_t kRegisterDwords = 8;

} // namespace

// Makes one value for the whole thread out of one that each channel has. It takes that of the
// first channel that runs, so the result is right for all only if the running channels agree.
void ReadFirstChannel(ScalarOperation& op, const IRValue& value, uint32_t into)
{
    // Only the first component that the swizzle names is read.
    const uint32_t component = SwizzleComponent(value.swizzle, 0);
    // The channel's number goes into the register for the binding table's base, which therefore
    // loses what it held.
    op.ir.Op(IROpcode::FirstEnabledChannel, op.ir.dispatched).Dst(op.context.bindingTableBase());
    CIRStep read =
        op.ir.Op(IROpcode::ChannelRead, op.ir.dispatched, {.registers = op.context.registersPerValue});
    read.Dst(into);
    // The first running channel may be in either half, so the read needs the registers of both.
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        read.Src(op.RegisterOf(value.reg, component, half));
    read.Src(op.context.bindingTableBase());
}

// Yields one table index for all channels: the register's value, then the fixed offset, then the
// limit.
void LoadTableIndex(ScalarOperation& op, const RegisterIndex& index, uint32_t into)
{
    ReadFirstChannel(op, ReadIndex(op, index), into);
    // The sum is a single value and not one for each channel, so it must not depend on which
    // channels run.
    if (index.offset != 0)
        op.ir.Op(IROpcode::ScalarAddS32, kRegisterDwords)
            .NoMask()
            .Dst(into)
            .Src(into)
            .Src(IRValue::Immediate(index.offset));
    // Comes after the offset, so that the limit holds for the sum: with offset 2 and limit 5,
    // index 7 becomes 9 and then 5.
    if (index.most != RegisterIndex::kUnlimited)
        op.ir.Op(IROpcode::ScalarMinimumU32, kRegisterDwords)
            .NoMask()
            .Dst(into)
            .Src(into)
            .Src(IRValue::Immediate(index.most));
}

namespace {

// From a buffer whose address the payload has, in two dwords. Each channel reads at its own place.
void ReadAtWideAddress(ScalarOperation& op, const ConstantOperand& constant, const IRValue& dwords,
                       uint32_t into, uint32_t half)
{
    constexpr uint32_t kVectorBytes = 16, kDwordBytes = 4;
    // A 64-bit value takes twice the registers of a 32-bit one, hence the doubled counts for the
    // buffer and the address.
    const uint32_t parts = op.context.registersPerValue;
    const uint32_t bytes = op.context.translated.Take(parts), buffer = op.context.translated.Take(2 * parts);
    const uint32_t address = op.context.translated.Take(2 * parts);
    const IRValue payload(constant.memory.first);
    op.One(IROpcode::ScalarShiftLeft, half).Dst(bytes).Src(dwords).Src(IRValue::Immediate(2u));
    // Vector 3, component 2 lies 56 bytes into the buffer. Zero needs no instruction.
    if (const uint32_t offset = kVectorBytes * constant.offset + kDwordBytes * constant.component;
        offset != 0)
        op.One(IROpcode::ScalarAddS32, half).Dst(bytes).Src(bytes).Src(IRValue::Immediate(offset));
    // Gives every channel the full address of the buffer, from the payload's two dwords in that
    // order.
    op.One(IROpcode::ScalarPack64, half)
        .Dst(buffer)
        .Src(payload.Element(constant.memory.second))
        .Src(payload.Element(constant.memory.second + 1));
    // The offset is widened without a sign before it is added, so that the sum carries into the
    // upper dword.
    op.One(IROpcode::ScalarU32ToU64, half).Dst(address).Src(bytes);
    op.One(IROpcode::ScalarAddU64, half).Dst(address).Src(buffer).Src(address);
    // The access also notes which buffer, slot and component it reads, as the address alone does
    // not tell.
    op.One(IROpcode::AddressScatteredRead, half)
        .Set(&CIRTransfer::access, {.resourceIndex = constant.buffer,
                                    .resourceSlot = constant.slot,
                                    .component = constant.component})
        .Dst(into)
        .Src(address);
}

ConstantOperand FindConstant(ScalarOperation& op, uint32_t source, uint8_t components)
{
    // Passes the highest component that is read: mask 0b0101 gives 2. The added lowest bit makes
    // an empty mask give 0.
    ConstantOperand constant =
        FindConstantOperand(op.ir, op.setup, op.stage, op.il, source, std::bit_width(components | 1u) - 1u);
    // A constant from the payload needs no table entry. For others, a buffer that is chosen at run
    // time gets its index loaded here, so each call may add instructions.
    if (op.ir && !constant.payloadDword && op.il.GetSourceRegister(source).hasAccess) {
        constant.tableIndex = op.context.translated.Take(1);
        LoadTableIndex(op, RegisterIndex::OfAccess(op.il, source), *constant.tableIndex);
    }
    return constant;
}

} // namespace

// Reads a whole vector at once if all channels want the same one. The result is empty if each
// channel has its own index, or if the payload splits the vector; the caller must then read by
// component.
std::optional<IRValue> ReadBufferVector(ScalarOperation& op, uint32_t source, uint8_t components)
{
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    if (index.addressing)
        return {};
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    // The key has only the buffer's number and the vector's offset. A buffer chosen in any other
    // way could be a different one under the same key, so such reads are not shared.
    const bool isShared = op.setup.sharesReads && !token.hasAccess && !token.hasAccessOffset;
    // The buffer is in the upper half and the vector in the lower, so no two pairs have the same
    // key.
    const uint64_t key = uint64_t{token.number} << 32 | index.offset;
    const uint32_t place = op.ir.block.length;
    if (isShared)
        if (const std::optional<uint32_t> known = op.translator.knownReads.Find(key, place))
            return IRValue(*known).Quad(0);
    const ConstantOperand constant = FindConstant(op, source, components);
    if (constant.payloadDword) {
        const uint32_t reg = op.context.firstPreparedRegister + *constant.payloadDword / kRegisterDwords;
        const uint32_t first = *constant.payloadDword % kRegisterDwords;
        // A region cannot go past its register: from element 2 four dwords fit, from element 5
        // they would reach 9 of 8.
        return first + kChannelCount <= kRegisterDwords ? std::optional(IRValue(reg).Quad(first))
                                                        : std::nullopt;
    }
    const uint32_t vector = op.context.translated.Take(1);
    // Read without a mask, because one register holds the vector for all channels, and later
    // readers may run with others enabled.
    ReadConstants(op.ir, op.context,
                  constant.HasWideAddress(op.setup) ? IROpcode::AddressBlockRead : IROpcode::BoundBlockRead,
                  vector, constant, 1)
        .NoMask();
    // Noted with the place from before the read was added.
    if (isShared)
        op.ir.Check(op.translator.knownReads.Note(key, place, vector));
    return IRValue(vector).Quad(0);
}

void ReadConstantBuffer(ScalarOperation& op, uint32_t source, uint32_t into, uint8_t components)
{
    // Nothing is computed twice if this fails: with an index it returns before it looks for the
    // constant, and a split vector comes from the payload, which loads no table index.
    if (const std::optional<IRValue> vector = ReadBufferVector(op, source, components))
        return SpreadVector(op, *vector, into, components);
    ConstantOperand constant = FindConstant(op, source, components);
    if (!op.ir)
        return;
    if (constant.payloadDword) // whose components lie in two registers
        return LoadShared(op, into, components, IROpcode::BroadcastElement, [&](uint32_t component) {
            // Each component finds its register on its own: from dword 13 on, the first three come
            // from register 1 and the fourth, dword 16, is element 0 of register 2.
            const uint32_t dword = *constant.payloadDword + component;
            return IRValue(op.context.firstPreparedRegister + dword / kRegisterDwords)
                .Element(dword % kRegisterDwords);
        });

    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    const bool hasWideAddress = constant.HasWideAddress(op.setup);
    const uint32_t place = op.Scratch(2); // in dwords
    op.WithComponents(SShaderWriteMask::X, [&] {
        const IRValue number = ReadIndex(op, index);
        // The index counts vectors and the place dwords, four for each. The fixed offset is not in
        // it, as the constant carries that.
        op.Op(IROpcode::Vec4ShiftLeft).Dst(place).Src(number).Src(IRValue::Immediate(2u));
    });
    op.ForEachRegister(components, [&](uint32_t component, uint32_t half) {
        const IRValue offset = op.RegisterOf(place, 0, half);
        // Must be set before each read, since both ways take the component from the constant.
        constant.component = component;
        if (hasWideAddress)
            return ReadAtWideAddress(op, constant, offset, op.RegisterOf(into, component, half), half);
        ReadConstants(op.ir, op.context, IROpcode::BoundScatteredRead, op.RegisterOf(into, component, half),
                      constant, op.context.registersPerValue, &offset)
            .ChannelGroup(op.ChannelGroup(half));
    });
}

} // namespace OXA
