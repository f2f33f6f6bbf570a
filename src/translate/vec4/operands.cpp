// Operands of the input program. Handlers compute in temporaries only: sources are copied there first,
// and results go from there to the program's registers.
#include "il/opcode_table.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/register_index.h"
#include "translate/vec4/translator.h"

#include <algorithm>
#include <array>

namespace OXA {
namespace {

// Their results have 64 bits: the first two components of a source become four.
constexpr ILOpcode kWidening[] = {
    ILOpcode::FloatToDouble, ILOpcode::UIntToDouble, ILOpcode::IntToDouble,
    ILOpcode::IntToInt64,    ILOpcode::UIntToInt64,  ILOpcode::IntToUInt64,
    ILOpcode::UIntToUInt64,  ILOpcode::FloatToInt64, ILOpcode::FloatToUInt64,
};

uint8_t ReadComponents(const CShaderInstruction& il, uint8_t written)
{
    if (std::ranges::find(kWidening, il.GetHeader().opcode) == std::end(kWidening))
        return written & kAllComponents;
    return (written & 1) | (written >> 1 & 2);
}

} // namespace

void CVec4Translator::FetchSourceOperand(IL il, IR ir, uint32_t source, uint8_t mask)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    const SVec4RegisterIndex index = SVec4RegisterIndex::OfSource(il, source);
    const uint32_t into = SourceTemporary(source);
    switch (token.kind) {
    case ILRegister::Temporary:
        return ReadTemporary(ir, index, into);
    case ILRegister::Input:
        return FetchInput(il, ir, source, mask);
    case ILRegister::Output:
        return NamesControlPoint(il, source) ? FetchPatchRegister(il, ir, source)
                                             : ReadOutput(ir, index, into);
    case ILRegister::Sampler:
    case ILRegister::Resource:
    case ILRegister::UAV:
        return ReadTableIndex(ir, token.kind, index, into);
    case ILRegister::ConstantBuffer:
        return FetchConstantBuffer(il, ir, source);
    case ILRegister::Constant:
        return ReadConstant(ir, into, token.number);
    case ILRegister::Immediate:
        return LoadImmediate(il, ir, source, mask);
    case ILRegister::PatchConstant:
        return FetchPatchConstant(il, ir, source, mask);
    case ILRegister::OutputControlPoint:
        return FetchPatchRegister(il, ir, source);
    case ILRegister::PatchOutput:
        return ReadPatchOutput(ir, index, into);
    default:
        return ReadSystemValue(ir, token.kind, into);
    }
}

void CVec4Translator::PrepareDestinationOperand(IL il, IR ir, uint32_t destination)
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    const SVec4RegisterIndex index = SVec4RegisterIndex::OfDestination(il, destination);
    const uint32_t into = ResultTemporary(destination);
    switch (token.kind) {
    case ILRegister::Temporary:
        // What the program never uses of an array need not be kept.
        if (!index.isPlain && !il.GetHeader().hasPredicate &&
            !(context.arrays.Get(index.number).components & ~token.writeMask)) {
            ir.Op(IROpcode::DeclareRegister).Dst(into);
            return;
        }
        return ReadTemporary(ir, index, into);
    case ILRegister::Output:
        return ReadOutput(ir, index, into);
    case ILRegister::UAV:
        return ReadTableIndex(ir, token.kind, index, into);
    case ILRegister::PatchOutput:
        return ReadPatchOutput(ir, index, into);
    default:
        return ir.Refuse();
    }
}

void CVec4Translator::StoreDestinationOperand(IL il, IR ir, uint32_t destination, uint8_t mask)
{
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    const SVec4RegisterIndex index = SVec4RegisterIndex::OfDestination(il, destination);
    const uint32_t from = ResultTemporary(destination);
    switch (token.kind) {
    case ILRegister::Temporary:
        return WriteTemporary(ir, index, from, mask);
    case ILRegister::Output:
        return WriteOutput(ir, index, from, mask);
    case ILRegister::PatchOutput:
        return WritePatchOutput(ir, index, from, token.writeMask);
    case ILRegister::Predicate: // compares leave their result in a flag register
        if (token.number != 0)
            ir.Refuse();
        ir.Op(IROpcode::FlagCopy).ExtraSrc(FlagRegister()).ExtraDst(context.predicate());
        return;
    default:
        return ir.Refuse();
    }
}

// What the hardware, or the stage's prologue, knows of each object.
void CVec4Translator::ReadSystemValue(IR ir, ILRegister kind, uint32_t into)
{
    const auto move = [&](const IRValue& value, IRDataType type) {
        ir.Op(IROpcode::Vec4Move).Dst({into, kAllComponents, type}).Src(value);
    };
    switch (kind) {
    case ILRegister::PrimitiveID:
        return move({context.primitiveId(), SShaderSwizzle::XXXX}, IRDataType::F32);
    case ILRegister::OutputControlPointID:
        return move({context.controlPointId(), SShaderSwizzle::XXXX}, IRDataType::S32);
    case ILRegister::ForkInstanceID:
    case ILRegister::JoinInstanceID:
        return move({context.instanceId(), SShaderSwizzle::XXXX}, IRDataType::F32);
    case ILRegister::DomainPoint:
        return move(context.domainPoint(), IRDataType::F32);
    case ILRegister::StageValue:
        return move(IRValue::Immediate(stage.GetStageValue()), IRDataType::S32);
    case ILRegister::GeometryInstanceID:
        ir.Op(IROpcode::Vec4InstanceIdExtract).Dst(into).Src(context.threadHeader());
        return;
    default:
        return ir.Refuse();
    }
}

void CVec4Translator::Move(IR ir, uint32_t into, uint32_t from)
{
    ir.Op(IROpcode::RegisterMove).Dst(into).Src(from);
}

void CVec4Translator::StoreRegister(IR ir, uint32_t into, uint32_t from, uint8_t mask)
{
    if (mask == kAllComponents)
        Move(ir, into, from);
    else
        ir.Op(IROpcode::Vec4Move).Dst({into, mask, IRDataType::F32}).Src(from);
}

// A register of the payload holds two constants. Where it counts as two, each has one of its own.
void CVec4Translator::ReadConstant(IR ir, uint32_t into, uint32_t number)
{
    if (setup.HasHalfRegisters())
        Move(ir, into, context.constants(number));
    else
        ir.Op(IROpcode::BroadcastQuad).Dst(into).Src(IRValue(context.constants(number)).Quad(number % 2 * 4));
}

void CVec4Translator::LoadImmediate(IL il, IR ir, uint32_t source, uint8_t mask)
{
    const uint32_t into = SourceTemporary(source);
    std::array<uint32_t, kChannelCount> values;
    std::array<float, kChannelCount> floats;
    for (uint32_t i = 0; i < kChannelCount; ++i) {
        values[i] = il.GetSourceImmediateValue(source, i);
        floats[i] = std::bit_cast<float>(values[i]);
    }
    if (il.GetSourceRegister(source).number == 1) {
        ir.Op(IROpcode::Vec4Move).Dst(into).Src(IRValue::Immediate(values[0]));
        return;
    }
    uint32_t packed;
    if (PackVectorFloat4({floats[0], floats[1], floats[2], floats[3]}, packed)) {
        ir.Op(IROpcode::Vec4LoadPackedImmediate).Dst(into).Src(IRValue::Immediate(packed));
        return;
    }

    ir.Op(IROpcode::Vec4Move).Dst(into).Src(IRValue::Immediate(0u));
    const uint8_t read = ReadComponents(il, mask);
    for (uint32_t first = 0, done = 0; first < kChannelCount; ++first) {
        uint8_t equal = 0;
        for (uint32_t i = first; i < kChannelCount; ++i)
            equal |= (values[i] == values[first] && !(done >> i & 1)) << i;
        done |= equal;
        if (equal & read)
            ir.Op(IROpcode::Vec4Move)
                .Dst({into, static_cast<uint8_t>(equal & read)})
                .Src(IRValue::Immediate(values[first]));
    }
}

} // namespace OXA
