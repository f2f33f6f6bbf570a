#include "translate/constant_buffers.h"

#include "device/products.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/program/translation_context.h"
#include "translate/operand_location.h"
#include "translate/register_index.h"
#include "translate/translator.h"

#include <algorithm>

namespace OXA {
namespace {

// No index reaches what lies in the payload.
std::optional<uint32_t> FindPayloadDword(const IStageServices& stage, const RegisterIndex& index,
                                         const SRootConstants& constants, uint32_t lastComponent)
{
    if (index.addressing || !stage.GetInputDescriptor().HasConstantsInRegisters() ||
        uint64_t{index.offset} * kChannelCount + lastComponent >= constants.count)
        return {};
    return constants.block * CCompilerInput::kBlockDwords + constants.dword + index.offset * kChannelCount;
}

} // namespace

bool ConstantOperand::HasWideAddress(const STranslationSetup& setup) const
{
    return memory.IsInPayload() && HasWideBufferAddresses(setup.platform);
}

ConstantOperand FindConstantOperand(CIRBuilder& ir, const STranslationSetup& setup,
                                    const IStageServices& stage, const CShaderInstruction& il,
                                    uint32_t source, uint32_t lastComponent)
{
    SRegisterBinding location;
    if (!ir.Check(GetSourceOperandLocation(stage, il, source, location)))
        return {};
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(il, source);
    ConstantOperand constant;
    constant.buffer = token.number;
    constant.slot = location.number;
    constant.offset = index.offset;
    // The program's own constants have a register's number, too.
    const CCompilerInput* input =
        location.use == SRegisterBinding::Use::Ordinary ? stage.GetInputDescriptor().input.Get() : nullptr;
    if (const SRootConstants* constants =
            input ? input->FindRootConstants(location.number, location.space) : nullptr) {
        constant.payloadDword = FindPayloadDword(stage, index, *constants, lastComponent);
        if (!constant.payloadDword)
            ir.Refuse();
    } else if (setup.client == COMPILER_CLIENT_TYPE::Direct3D12) {
        constant.memory = ResolveRegisterLocation(setup, stage, location);
        if (!constant.memory)
            ir.Refuse();
    }
    return constant;
}

CIRStep ReadConstants(CIRBuilder& ir, CTranslationContext& context, IROpcode opcode, uint32_t into,
                      const ConstantOperand& constant, uint32_t registers, const IRValue* element)
{
    const bool isInTable = !constant.memory.IsInPayload();
    CIRStep load = ir.Op(opcode, {.registers = registers,
                                  .usesBindingTable = isInTable,
                                  .dynamicIndex = constant.tableIndex.has_value()});
    if (!load.Get())
        return load;
    load.Set(&CIRTransfer::access, {.resourceIndex = constant.buffer,
                                    .resourceSlot = constant.slot,
                                    .component = constant.component})
        .Dst(into);
    if (load.Get()->GetHeaderRegisterCount() != 0)
        load.Src(context.threadHeader());
    if (element)
        load.Src(*element);
    load.Src(IRValue::Immediate(constant.offset));
    // Some can read at two offsets.
    constexpr IROpcode kOneOffset[] = {IROpcode::BoundBlockRead, IROpcode::AddressBlockRead,
                                       IROpcode::BoundScatteredRead};
    if (std::ranges::find(kOneOffset, opcode) == std::end(kOneOffset))
        load.SkipSrc();
    if (!isInTable)
        load.Src(IRValue(constant.memory.first).Element(constant.memory.second));
    if (constant.tableIndex)
        load.Src(IRValue(*constant.tableIndex).Quad(0));
    return load;
}

} // namespace OXA
