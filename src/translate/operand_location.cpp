/*
 * Finds what the operands of an instruction refer to: a bound resource, a plain register or a
 * constant. GetSourceOperandLocation makes a request from a source, and ResolveRegisterLocation
 * turns such a request into a place in the binding table or the payload. For the payload it reads
 * register tables of the translation context, which must have been filled before. The remaining
 * checks look at the instruction alone.
 */
#include "translate/operand_location.h"

#include "il/opcode_table.h"
#include "il_instruction.h"
#include "ir/program/translation_context.h"

namespace OXA {
namespace {

bool IsBound(ILRegister kind)
{
    return kind == ILRegister::Sampler || kind == ILRegister::Resource ||
           kind == ILRegister::ConstantBuffer || kind == ILRegister::UAV;
}

// A constant at a run-time index is the hardware's to check.
ErrorCode CheckConstantOffset(const IStageServices& stage, const CShaderInstruction& il, uint32_t source)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    const uint32_t size = stage.GetConstantBufferSize(token.number);
    // A size of 0 sets no limit to check against.
    if (size == 0 || token.hasIndirect)
        return ErrorCode::Success;
    const int32_t offset = token.hasIndirectOffset ? il.GetSourceIndirectOffset(source) : 0;
    // With a size of 16, offsets 0 to 15 pass, while 16 and -1 fail.
    return AcceptIf(offset >= 0 && static_cast<uint32_t>(offset) < size);
}

} // namespace

ErrorCode GetSourceOperandLocation(const IStageServices& stage, const CShaderInstruction& il, uint32_t source,
                                   SRegisterBinding& location)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    // Registers that no client binds keep their own number, and the stage is not asked.
    if (!IsBound(token.kind)) {
        location = {token.kind, token.number};
        return ErrorCode::Success;
    }

    SResourceOperand operand = {token.kind, token.number, token.hasAccess, {}};
    if (token.hasAccessOffset)
        operand.element = il.GetSourceAccessOffset(source);
    const ErrorCode status = stage.ResolveResourceBinding(operand, location);
    if (!Ok(status) || token.kind != ILRegister::ConstantBuffer)
        return status;
    return CheckConstantOffset(stage, il, source);
}

SResourceBinding ResolveRegisterLocation(const STranslationSetup& setup, const IStageServices& stage,
                                         const SRegisterBinding& location)
{
    using Kind = SResourceBinding::Kind;
    // These exist without a binding. They get a kind of their own, because the empty result below
    // means that nothing was found.
    if (location.kind == ILRegister::Rasterizer || location.kind == ILRegister::SharedMemory)
        return {Kind::Unresolved};
    if (!IsBound(location.kind) || location.kind == ILRegister::Sampler)
        return {};

    SResourceBinding found = ResolveBindingTableRange(stage.GetInputDescriptor(), location);
    if (!found.IsInPayload())
        return found;
    // The payload counts in whole registers of the thread, translation in registers of the program.
    constexpr uint32_t kDwords = CCompilerInput::kBlockDwords;
    // If a block has 8 dwords, block 1 and dword 6 make 14. In half registers of 4 dwords that is
    // entry 3, dword 2; in whole ones it is entry 1, dword 6.
    const uint32_t dword = found.first * kDwords + found.second;
    const uint32_t unit = setup.HasHalfRegisters() ? kDwords / 2 : kDwords;
    auto& registers =
        found.kind == Kind::RootDescriptor ? setup.context.prepared97 : setup.context.prepared99;
    if (dword / unit >= registers.Count()) // the client has nothing there
        return {};
    // From here on the pair means a register and a dword in it, no longer a block and a dword. The
    // position must therefore be computed before this.
    found.first = registers(dword / unit);
    found.second = dword % unit;
    return found;
}

bool HasItsBindings(const CShaderInstruction& il)
{
    const ILOperandPlaces& places = InfoOf(il.GetHeader()).places;
    const uint32_t sources = places.access == ILAccess::None ? 0 : GetOpcodeNumSources(il.GetHeader());
    for (uint32_t s = 0; s < sources; ++s) {
        const ILRegister kind = il.GetSourceRegister(s).kind;
        // A place of 0 means that the operation has no such operand, so source 0 is not compared
        // with it.
        if (s != 0 && s == places.sampler && kind != ILRegister::Sampler)
            return false;
        // A source that is also listed as memory may be a buffer of another kind, so it is not
        // held to Resource.
        const bool isTexture = (s != 0 && s == places.resource) || Contains(places.moreResources, s),
                   mayBeOther = Contains(places.memory, s) || kind == ILRegister::Rasterizer;
        if (isTexture && !mayBeOther && kind != ILRegister::Resource)
            return false;
    }
    return true;
}

// The raw 32 bits are returned without a type, so a sign could not be applied to them here. With
// several values the selector chooses: if component 1 selects 3, the result is value 3.
std::optional<uint32_t> FindImmediate(const CShaderInstruction& il, uint32_t source, uint32_t component)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    if (token.kind != ILRegister::Immediate || token.negate || token.absolute)
        return std::nullopt;
    // An immediate of one value is the same for all components.
    return il.GetSourceImmediateValue(source, token.number == 1 ? 0 : token.Selector(component));
}

} // namespace OXA
