#include "ir/classes/alu/vec4_compare.h"

#include "ir/classes/alu/fold/vec4_constant.h"
#include "ir/emit/emit_flags.h"
#include "ir/operand_layout.h"

namespace OXA {
namespace {

using enum IROpcode;

} // namespace

ErrorCode CIRVec4Compare::Initialize(const SIRArguments& arguments)
{
    if (IsWideData())
        return Refused();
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
    if (IsWideData())
        return code.Fail();
    // Components that are not compared keep their flags, so the old ones have to be there first.
    if (TiedExtraSourceCount() != 0 && ExtraSource(0).IsRegister())
        MoveFlags(code, ExtraDestination(0).reg, ExtraSource(0).reg);
    const Form form = GetForm();
    const NativeOperand result = HasDestination() ? code.Destination(0) : code.Null();
    NativeOperand second = code.Source(1);
    if (opcode == Vec4ComparePackedImmediate)
        second = second.As(ImmediateType::PackedFloat8);
    code.Vec4Op(NativeOpcode::Compare, form.type)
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
    if (components == 0 || TiedSourceCount() != 0 || opcode == Vec4ComparePackedImmediate)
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
