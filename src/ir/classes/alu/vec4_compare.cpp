#include "ir/classes/alu/vec4_compare.h"

#include "ir/classes/alu/fold/vec4_constant.h"
#include "ir/emit/emit_flags.h"
#include "ir/graph/basic_block.h"
#include "ir/operand_layout.h"

namespace OXA {
namespace {

using enum IROpcode;

constexpr bool IsHandled(IROpcode opcode)
{
    return opcode == Vec4ComparePackedImmediate || (opcode >= Vec4Compare && opcode <= Vec4CompareU32);
}

// Components that are not compared keep their flags, so the old ones have to be there first.
void MoveTiedFlag(EmitContext& code)
{
    if (code.ir.TiedExtraSourceCount() == 0)
        return;
    const SIRSource& before = code.ir.ExtraSource(0);
    const uint32_t flag = code.ir.ExtraDestination(0).reg;
    if (!before.IsRegister() || before.reg == flag)
        return;
    const NativeOperand result = code.Flag(flag), old = code.Flag(before.reg);
    const CBasicBlock* block = code.ir.block;
    if (!block || block->elsewhere.Empty()) {
        code.SetUp(NativeOpcode::Move, NativeType::U16, 1).Dst(result).Src(old);
        return;
    }
    // Other channels wait with flags of their own in the register. They see it change twice, back to what it
    // was; in between, the enabled ones get 0.
    code.SetUp(NativeOpcode::Xor, NativeType::U16, 1).Dst(result).Src(result).Src(old);
    SetFlagsOfEnabledChannels(code, flag, false);
    code.SetUp(NativeOpcode::Xor, NativeType::U16, 1).Dst(result).Src(result).Src(old);
}

} // namespace

ErrorCode CIRVec4Compare::Initialize(const SIRArguments& arguments)
{
    if (!IsHandled(opcode))
        return ErrorCode::Failure;
    const ErrorCode status =
        InitOperands({.sources = 2, .destinations = arguments.writesRegister, .extraDestinations = 1});
    if (Ok(status))
        Source(0).span = Source(1).span = 1;
    return status;
}

bool CIRVec4Compare::IsEquivalentTo(const CIRInstruction& other) const
{
    return GetComparison() == other.GetComparison();
}

SIRTie CIRVec4Compare::GetTiedSource(uint32_t destination, uint32_t offset) const
{
    if (destination == DestinationCount() && TiedExtraSourceCount() != 0)
        return {SIRTie::kOldValue, SourceCount(), offset};
    return CIRInstruction::GetTiedSource(destination, offset);
}

void CIRVec4Compare::Emit(EmitContext& code)
{
    if (!IsHandled(opcode))
        return code.Fail();
    MoveTiedFlag(code);
    const Form form = GetForm();
    const NativeOperand result = HasDestination() ? code.Destination(0) : code.Null();
    NativeOperand second = code.Source(1);
    if (opcode == Vec4ComparePackedImmediate)
        second = second.As(ImmediateType::PackedFloat8);
    code.Vec4Op(form.opcode, form.type)
        .Condition(form.condition)
        .Dst(result.Masked(ExtraDestination(0).writeMask))
        .Src(0)
        .Src(second);
    MoveTiedSourceVec4(code, 0);
}

// A constant becomes the immediate of source 1.
ErrorCode CIRVec4Compare::Fold(SIRFolding& propagation)
{
    const uint8_t components = ExtraDestination(0).writeMask;
    if (components == 0 || TiedSourceCount() != 0 || opcode == Vec4ComparePackedImmediate ||
        opcode == Vec4CompareNan)
        return ErrorCode::Success;
    const auto first = FindSourceConstant(*this, 0, components, propagation.constants);
    const auto second = FindSourceConstant(*this, 1, components, propagation.constants);
    const uint32_t source = first ? 0 : 1;
    if (first.has_value() == second.has_value() || Source(source).isImmediate)
        return ErrorCode::Success;

    const Vec4Constant& constant = first ? *first : *second;
    std::optional<uint32_t> immediate = constant.Uniform();
    if (!immediate && opcode == Vec4Compare) {
        immediate = constant.Packed();
        if (immediate)
            opcode = Vec4ComparePackedImmediate;
    }
    if (!immediate)
        return ErrorCode::Success;
    CompareWithImmediate(source, *immediate, propagation);
    return ErrorCode::Success;
}

} // namespace OXA
