// From the operands of a bytecode instruction to those of the input language.
#include "frontend/d3d10/translator.h"

#include <algorithm>
#include <iterator>

namespace OXA::Bytecode {
namespace {

using enum OperandType;

// One row pairs a bytecode operand type with its register kind. Many types may share a kind, but a
// type has one row, because RegisterKindOf stops at the first match.
struct RegisterKind
{
    OperandType type;
    ILRegister kind;
};

// clang-format off
constexpr RegisterKind kRegisterKinds[] = {
    {Temp,                          ILRegister::Temporary},
    {IndexableTemp,                 ILRegister::Temporary},
    {Input,                         ILRegister::Input},
    {InputControlPoint,             ILRegister::Input},
    {Output,                        ILRegister::Output},
    {OutputDepth,                   ILRegister::Output},
    {OutputDepthGreaterEqual,       ILRegister::Output},
    {OutputDepthLessEqual,          ILRegister::Output},
    {OutputCoverageMask,            ILRegister::Output},
    {Sampler,                       ILRegister::Sampler},
    {Resource,                      ILRegister::Resource},
    {ConstantBuffer,                ILRegister::ConstantBuffer},
    {ImmediateConstantBuffer,       ILRegister::ConstantBuffer},
    {Interface,                     ILRegister::ConstantBuffer},
    {ThisPointer,                   ILRegister::ConstantBuffer},
    {Immediate32,                   ILRegister::Immediate},
    {Immediate64,                   ILRegister::Immediate},
    {InputPrimitiveId,              ILRegister::PrimitiveID},
    {Null,                          ILRegister::Null},
    {Rasterizer,                    ILRegister::Rasterizer},
    {InputPatchConstant,            ILRegister::PatchConstant},
    {OutputControlPoint,            ILRegister::OutputControlPoint},
    {OutputControlPointId,          ILRegister::OutputControlPointID},
    {InputForkInstanceId,           ILRegister::ForkInstanceID},
    {InputJoinInstanceId,           ILRegister::JoinInstanceID},
    {InputDomainPoint,              ILRegister::DomainPoint},
    {UnorderedAccessView,           ILRegister::UAV},
    {ThreadGroupSharedMemory,       ILRegister::SharedMemory},
    {InputThreadId,                 ILRegister::ThreadID},
    {InputThreadGroupId,            ILRegister::ThreadGroupID},
    {InputThreadIdInGroup,          ILRegister::ThreadIDInGroup},
    {InputThreadIdInGroupFlattened, ILRegister::ThreadIndexInGroup},
    {InputGsInstanceId,             ILRegister::GeometryInstanceID},
    {InputCoverageMask,             ILRegister::CoverageMask},
    {CycleCounter,                  ILRegister::CycleCounter},
};
// clang-format on

// All that is narrower than 32 bits is computed in 16.
ILPrecision PrecisionOf(MinPrecision precision)
{
    // The default case also takes operands that state no precision, so they are computed in full.
    switch (precision) {
    case MinPrecision::Float16:
    case MinPrecision::Float2_8:
    case MinPrecision::SInt16:
    case MinPrecision::UInt16:
        return ILPrecision::Bits16;
    default:
        return ILPrecision::Full;
    }
}

// The registers of a pixel shader's outputs that have no number of their own.
constexpr uint32_t kDepthOutput = 8;
// Direct3D numbers its colour outputs 0 to 7, so 8 and 9 meet none of them.
constexpr uint32_t kCoverageOutput = 9;

// The value of a register that is an index, and where that lies in a buffer or array.
struct IndexValue
{
    // The token names the register and the channel to read. The element counts only while the
    // token's hasIndirectOffset is set, and is 0 otherwise.
    SShaderSourceRegisterToken token;
    int32_t element;

    // The index register comes as a raw token, so it is put into an empty Operand to decode its
    // type and dimension. For r4.x there is one index: number 4, element 0, no offset. For x3[5].y
    // there are two: number 3 from the first, element 5 from the last, and the offset flag is set.
    IndexValue(const OperandIndex& index, const SStageBindingLayout& layout)
    {
        Operand reg;
        reg.token = index.registerToken;
        const OperandType type = reg.Type();
        const bool isOwnBuffer = type == ImmediateConstantBuffer || type == ThisPointer;
        // The bytecode gives these two buffers no number, only an element. Their slot therefore
        // comes from the stage's layout, and registerIndices[0] must not be taken for a register
        // number.
        const uint32_t number = type == ImmediateConstantBuffer ? layout.immediateConstantSlot
                                : type == ThisPointer           ? layout.interfaceCallSlot
                                                                : index.registerIndices[0];
        // An index is a single value. Bits 4 and 5 of the token name its channel, which is
        // repeated in all four places of the swizzle.
        token = {RegisterKindOf(type), number, SShaderSwizzle::Replicate(Bits(reg.token, 4, 2))};
        // A register without indices has dimension 0. Raising that to 1 keeps the subtraction from
        // wrapping, so that last becomes 0.
        const uint32_t last = std::max(reg.Dimension(), 1u) - 1;
        // In a buffer of the stage's own the sole index already is the element, so the offset is
        // needed even where last is 0.
        token.hasIndirectOffset = isOwnBuffer || last != 0;
        element = token.hasIndirectOffset ? static_cast<int32_t>(index.registerIndices[last]) : 0;
    }
};

// Writes the places that a source has for indices.
struct Source
{
    // Offsets and index registers are written here at once, while the flags that announce them
    // gather in the token below.
    CShaderInstruction& il;
    uint32_t index;
    const SStageBindingLayout& layout;
    // ConvertSource hands this over when all indices are done. A flag that is set later than that
    // would not reach the instruction.
    SShaderSourceRegisterToken token;

    // The register within the buffer, vertex or array.
    void Element(const OperandIndex& from)
    {
        // Both parts may be present and are then both written: cb0[r1.x + 4] gives the offset 4
        // and the index register r1.x.
        if (from.forms & OperandIndex::HasImmediate)
            ElementOffset(from.immediate);
        if (from.forms & OperandIndex::HasRegister)
            ElementRegister(from);
    }
    // Kept apart from Element for interfaces, whose offset is a sum that ConvertSource works out
    // itself.
    void ElementOffset(uint32_t offset)
    {
        token.hasIndirectOffset = true;
        il.SetSourceIndirectOffset(index, static_cast<int32_t>(offset));
    }
    // This leaves the immediate part of the index aside, so a caller that has already used it as
    // the register number can add the register without counting it twice.
    void ElementRegister(const OperandIndex& from)
    {
        const IndexValue value(from, layout);
        token.hasIndirect = true;
        il.SetSourceIndirectRegister(index, value.token);
        il.SetSourceIndirectRegisterOffset(index, value.element);
    }
    // Which buffer, vertex or place in a range it is.
    void Access(const OperandIndex& from)
    {
        // The split is that of Element, but the values go to the access fields, so one source can
        // carry both kinds of index at once.
        if (from.forms & OperandIndex::HasImmediate) {
            token.hasAccessOffset = true;
            il.SetSourceAccessOffset(index, static_cast<int32_t>(from.immediate));
        }
        if (from.forms & OperandIndex::HasRegister) {
            const IndexValue value(from, layout);
            token.hasAccess = true;
            il.SetSourceAccessRegister(index, value.token);
            il.SetSourceAccessRegisterOffset(index, value.element);
        }
    }
};

// With two indices these types name the vertex or control point first and the register second,
// which is why ConvertIndices sends the first to Access.
bool IsVertexData(OperandType type)
{
    return type == Input || type == InputControlPoint || type == OutputControlPoint;
}

// Spreads one to three indices over the register number, the access and the element. Without any
// index no case applies, and the number stays at the 0 that ConvertSource has set. hasRanges tells
// whether the program has register spaces, which changes what the first of two indices means.
void ConvertIndices(const Operand& operand, bool hasRanges, Source& source)
{
    const OperandType type = operand.Type();
    const auto& [first, second, third] = operand.indices;
    const bool isSampled = type == Sampler || type == Resource;
    switch (operand.Dimension()) {
    case 1:
        source.token.number = first.immediate;
        // A sampler or resource chosen at run time puts its whole index into the element: t[r0.x +
        // 3] becomes number 0, offset 3 and index register r0.x. Other types keep the immediate as
        // their number, so v[r0.x + 3] becomes number 3 with r0.x added.
        if (isSampled && !first.IsImmediate()) {
            source.token.number = 0;
            source.Element(first);
        } else if (first.forms & OperandIndex::HasRegister) {
            source.ElementRegister(first);
        }
        return;
    case 2:
        // With ranges the first index is the number of the range and the second the place: for
        // t2[5], number 2 and access offset 5. There is no element then.
        if (hasRanges && (isSampled || type == UnorderedAccessView)) {
            source.token.number = first.immediate;
            source.Access(second);
            return;
        }
        // Where the first index selects a vertex, or a constant buffer through a register, it
        // becomes the access and the number stays 0: v[2][1] gives access offset 2 and element 1.
        // A fixed buffer keeps its number, so cb1[4] gives number 1 and element 4.
        if (IsVertexData(type) || (type == ConstantBuffer && !first.IsImmediate()))
            source.Access(first);
        else
            source.token.number = first.immediate;
        source.Element(second);
        return;
    // Range, place and element each have a field of their own here: cb0[3][7] gives number 0,
    // access offset 3 and element 7.
    case 3:
        source.token.number = first.immediate;
        source.Access(second);
        source.Element(third);
        return;
    }
}

} // namespace

// Types without a row give None, which is no error here; a caller that cannot use such a register
// has to look for it.
ILRegister RegisterKindOf(OperandType type)
{
    for (const RegisterKind& row : kRegisterKinds)
        if (row.type == type)
            return row.kind;
    return ILRegister::None;
}

// Fills the token step by step and hands it over through set at the end. The types without a
// register number return early with a complete token.
void Translator::ConvertDestination(const Instruction& instruction, uint32_t operandIndex,
                                    CShaderInstruction& il, uint32_t index)
{
    const Operand& operand = instruction.operands[operandIndex];
    const OperandType type = operand.Type();
    const auto set = [&](const SShaderDestinationRegisterToken& token) {
        il.SetDestinationRegister(index, token);
    };
    // The result is dropped, but the instruction still needs a destination. It gets a scratch
    // temporary with an empty mask, so no channel of it changes.
    if (type == Null)
        return set({ILRegister::Temporary, ScratchTemporary(), SShaderWriteMask::None});
    const ILRegister kind = RegisterKindOf(type);
    // Depth and coverage are single values, so X is the only channel to write.
    if (type == OutputDepth || type == OutputDepthGreaterEqual || type == OutputDepthLessEqual)
        return set({kind, kDepthOutput, SShaderWriteMask::X});
    if (type == OutputCoverageMask)
        return set({kind, kCoverageOutput, SShaderWriteMask::X});

    SShaderDestinationRegisterToken token(kind, operand.Number());
    const bool isElement = operand.Dimension() == 2;
    // The flag serves as a subscript: with two dimensions the second index is the place, otherwise
    // the first one. For x1[r0.x + 3] that gives offset 3 and r0.x. With one dimension only a
    // register part is added here, and the immediate part sets no offset.
    const OperandIndex& place = operand.indices[isElement];
    if (isElement && (place.forms & OperandIndex::HasImmediate)) {
        token.hasIndirectOffset = true;
        il.SetDestinationIndirectOffset(index, static_cast<int32_t>(place.immediate));
    }
    if (place.forms & OperandIndex::HasRegister) {
        const IndexValue value(place, shader_.bindings.Layout());
        token.hasIndirect = true;
        il.SetDestinationIndirectRegister(index, value.token);
        il.SetDestinationIndirectRegisterOffset(index, value.element);
    }
    // An operand of four components that is not in mask mode writes nothing. One without four
    // components keeps the mask that the token was made with.
    if (operand.HasFourComponents())
        token.writeMask = operand.IsMasked() ? operand.Mask() : 0;
    token.precision = PrecisionOf(operand.Precision());
    // Saturation belongs to the instruction and not to the operand, so every destination that is
    // converted through here gets the same flag.
    token.saturate = Bits(instruction.token, 13, 1);
    token.nonUniformIndex = reader_.HasRegisterSpaces() && operand.HasNonUniformIndex();
    set(token);
}

// Immediates are finished in a branch of their own. For all others the indices are written first
// and the token last. The one failure is an interface for which the program has no slot.
ErrorCode Translator::ConvertSource(const Instruction& instruction, uint32_t operandIndex,
                                    CShaderInstruction& il, uint32_t index)
{
    const Operand& operand = instruction.operands[operandIndex];
    const OperandType type = operand.Type();
    const SStageBindingLayout& layout = shader_.bindings.Layout();
    Source source = {il, index, layout, {RegisterKindOf(type), 0, operand.Swizzle()}};
    SShaderSourceRegisterToken& token = source.token;
    token.precision = PrecisionOf(operand.Precision());
    token.nonUniformIndex = reader_.HasRegisterSpaces() && operand.HasNonUniformIndex();

    if (token.kind == ILRegister::Immediate) {
        // It is as precise as the result.
        if (operand.Precision() == MinPrecision::Default && instruction.info->destinations)
            token.precision = PrecisionOf(instruction.operands[0].Precision());
        // For an immediate the number is the count of its values. It bounds the loop below and is
        // handed over with the token.
        token.number = operand.CountComponents();
        for (uint32_t i = 0; i < token.number; ++i)
            il.SetSourceImmediateValue(index, i, &operand.values[i]);
        il.SetSourceRegister(index, token);
        if (operand.IsAbsolute()) // its values take the modifiers
            il.ForcePositiveSource(index);
        // Negation has to follow the absolute value: for -|x| the value -3 becomes 3 and then -3
        // again. In the other order it would end as 3.
        if (operand.IsNegated())
            il.NegateSource(index);
        return ErrorCode::Success;
    }
    token.negate = operand.IsNegated();
    token.absolute = operand.IsAbsolute();

    constexpr OperandIndex kFirst = {OperandIndex::HasImmediate};
    if (type == ThisPointer) {
        // The pointer's data lies in the interface call buffer, so its own index becomes an
        // element of that slot.
        token.number = layout.interfaceCallSlot;
        source.Element(operand.indices[0]);
    } else if (type == Interface) {
        // The slot depends on the interface and on the immediate in source 1 of the new
        // instruction, so source 1 has to be filled in before this source is converted.
        const std::optional<uint32_t> slot =
            shader_.program->FindInterfaceSlot(operand.Number(), il.GetSourceImmediateValue(1, 0));
        if (!slot)
            return Refused();
        token.number = layout.interfaceCallSlot;
        token.swizzle = SShaderSwizzle::XYZW; // a distance for each kernel of the shader
        // The slot found is the base of the element: with slot 10, an index of r1.x + 2 gives
        // offset 12 and index register r1.x. Element alone would write 2 and lose the base.
        source.ElementOffset(*slot + operand.indices[1].immediate);
        if (operand.indices[1].forms & OperandIndex::HasRegister)
            source.ElementRegister(operand.indices[1]);
    } else if (type == ImmediateConstantBuffer) {
        token.number = layout.immediateConstantSlot;
        source.Element(operand.indices[0]);
        // It is the only buffer of its range.
        if (reader_.HasRegisterSpaces())
            source.Access(kFirst);
    } else {
        ConvertIndices(operand, reader_.HasRegisterSpaces(), source);
    }
    // This comes after the branches because they still change the number, the swizzle and the
    // index flags.
    il.SetSourceRegister(index, token);
    return ErrorCode::Success;
}

} // namespace OXA::Bytecode
