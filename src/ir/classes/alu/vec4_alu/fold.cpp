// What all folds share: reading constants, choosing the simplification, building replacements.
#include "ir/classes/alu/vec4_alu/fold.h"

#include "ir/values/def_use.h"
#include "ir/values/replacement.h"
#include "native/packing.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

// Maps an operation to the form that takes four packed floats as its last source. None means there
// is no such form, and the caller then leaves the instruction as it is.
constexpr IROpcode PackedForm(IROpcode opcode)
{
    switch (opcode) {
    case Vec4Move:
        return Vec4LoadPackedImmediate;
    case Vec4Add:
        return Vec4AddPackedImmediate;
    case Vec4Multiply:
        return Vec4MultiplyPackedImmediate;
    case Vec4Select:
        return Vec4SelectPackedImmediate;
    default:
        return IROpcode::None;
    }
}

} // namespace

Vec4Folding::Vec4Folding(CIRVec4Alu& ir, SIRFolding& propagation, uint32_t destination)
    : ir(ir), propagation(propagation), destination_(destination)
{
    // Constants are looked up once, and only for the components that are written, so an unknown
    // value in an unused component does not prevent a fold.
    for (uint32_t i = 0; i < SourceCount(); ++i)
        known_[i] = FindSourceConstant(ir, i, WriteMask(), propagation.constants);
}

// --- Replacements

ErrorCode Vec4Folding::Become(RefPtr<CIRInstruction> replacement)
{
    // The callers below pass on a null replacement without reporting it; here it becomes the
    // error.
    if (!replacement)
        return ErrorCode::OutOfMemory;
    propagation.replacement = std::move(replacement);
    return ErrorCode::Success;
}

// Replaces the instruction by a load of the value. One value for all components fits a plain move;
// differing floats need the packed load.
ErrorCode Vec4Folding::BecomeConstant(const Vec4Constant& value)
{
    const SIRDestination& result = ir.Destination(destination_);
    const std::optional<uint32_t> uniform = value.Uniform();
    // Integers could be packed where their bits are those of a small float, but hardly ever are.
    const std::optional<uint32_t> immediate =
        uniform || result.type != IRDataType::F32 ? uniform : value.Packed();
    // Success without a replacement means that the instruction stays. Values such as four
    // different integers end here.
    if (!immediate)
        return ErrorCode::Success;
    RefPtr<CIRInstruction> load =
        CreateReplacement(ir, uniform ? Vec4Move : Vec4LoadPackedImmediate, destination_);
    if (load) {
        load->Source(0).MakeImmediate(*immediate);
        // The bits are final; only a clamp still needs to know what they mean.
        if (uniform)
            load->Destination(0).type = result.type == IRDataType::F16    ? IRDataType::None
                                        : result.type != IRDataType::None ? result.type
                                        : result.saturate                 ? IRDataType::F32
                                                                          : IRDataType::None;
    }
    return Become(std::move(load));
}

// Replaces the instruction by one of its sources, negated on request. Where the result would be an
// exact copy of a register, no move is made and the readers are pointed at the source.
ErrorCode Vec4Folding::BecomeSource(uint32_t index, bool negate)
{
    const SIRSource& source = ir.Source(index);
    const SIRDestination& result = ir.Destination(destination_);
    // Each condition rules out a difference between source and result: a modifier, another element
    // or span, a swizzle, a partial write, a clamp or a predicate. With any of them a real move is
    // needed.
    const bool isSame = !negate && !source.HasModifier() && !source.quadReplicated &&
                        !source.elementSelected && source.IsRegister() && source.span == result.span &&
                        source.element == result.element && source.swizzle == kIdentitySwizzle &&
                        result.writeMask == kAllComponents && !result.saturate && !ir.IsPredicated();
    // Without the chains the readers of the result cannot be redirected, so even an exact copy
    // becomes a move.
    if (isSame && propagation.chains) {
        ir.removed = true;
        ++propagation.changes;
        return source.reg == result.reg ? ErrorCode::Success
                                        : propagation.chains->ReplaceRegister(result.reg, source.reg);
    }
    const ErrorCode status = BecomeOperation(Vec4Move, std::array{index}, negate);
    // The type decides what the modifiers mean: negating a float flips its sign bit, negating an
    // integer takes its two's complement.
    if (Ok(status))
        propagation.replacement->Destination(0).type =
            IsFloat(ir.GetSourceDataType(index)) ? IRDataType::F32 : IRDataType::S32;
    return status;
}

ErrorCode Vec4Folding::BecomeOperation(IROpcode opcode, std::span<const uint32_t> sources, bool negateFirst)
{
    RefPtr<CIRInstruction> operation = CreateReplacement(ir, opcode, destination_);
    if (operation) {
        // The list gives the new order: {2, 0} makes old source 2 the first operand and old source
        // 0 the second. Modifiers come along with the sources.
        for (uint32_t i = 0; i < sources.size(); ++i)
            operation->Source(i) = ir.Source(sources[i]);
        // Toggles instead of setting, so negating a source that is already negated yields the
        // plain value.
        operation->Source(0).negate ^= negateFirst;
    }
    return Become(std::move(operation));
}

// Builds an operation on one old source and a constant, which becomes source 1. Multiplying by 2
// in all components keeps the opcode given; multiplying by 1, 2, 1, 2 needs the packed form.
ErrorCode Vec4Folding::BecomeOperationOnConstant(IROpcode opcode, uint32_t source, const Vec4Constant& value,
                                                 bool negate)
{
    const std::optional<uint32_t> uniform = value.Uniform();
    const std::optional<uint32_t> immediate = uniform ? uniform : value.Packed();
    const IROpcode form = uniform ? opcode : PackedForm(opcode);
    if (!immediate || form == IROpcode::None)
        return ErrorCode::Success;
    const ErrorCode status = BecomeOperation(form, std::array{source}, negate);
    // The replacement exists only if BecomeOperation succeeded, so the status has to be checked
    // before it is touched.
    if (Ok(status))
        propagation.replacement->Source(1).MakeImmediate(*immediate);
    return status;
}

// Changes the instruction in place and makes no replacement. A source that is already immediate is
// left alone and not counted as a change.
ErrorCode Vec4Folding::MakeImmediate(uint32_t source, uint32_t value)
{
    if (ir.Source(source).isImmediate)
        return ErrorCode::Success;
    ir.SetSourceImmediate(source, value, propagation.chains);
    ++propagation.changes;
    return ErrorCode::Success;
}

// --- The instruction

namespace {

// A load tells what its register holds from now on.
ErrorCode RecordConstants(const CIRInstruction& load, CConstantRegisterTable& constants)
{
    const SIRDestination& result = load.Destination(0);
    // A predicated load may leave old values in place, and a clamp may change the immediate on its
    // way, so neither tells for certain what the register holds.
    if (load.IsPredicated() || result.saturate)
        return ErrorCode::Success;
    const uint32_t immediate = load.Source(0).Immediate();
    ErrorCode status = ErrorCode::Success;
    // Runs over four components in each register of the span. With a span of 2, i = 6 is component
    // 2 of the second register; the same write mask applies to both.
    for (uint32_t i = 0; i < 4 * result.span && Ok(status); ++i) {
        const uint32_t component = i % 4;
        if (!(result.writeMask >> component & 1))
            continue;
        // Component c of a packed load is byte c of the immediate, so component 2 comes from bits
        // 16 to 23. A plain load gives all components the same bits.
        const uint32_t value = load.opcode == Vec4LoadPackedImmediate
                                   ? std::bit_cast<uint32_t>(
                                         DecodeVectorFloat8(static_cast<uint8_t>(immediate >> 8 * component)))
                                   : immediate;
        status = constants.Insert(result.reg + i / 4, component,
                                  ConvertConstantForDestination(result, {value, IsFloat(result.type)}));
    }
    return status;
}

// Evaluates the operation one component at a time. Every source must be constant, since the
// lookups below are not checked for null.
ErrorCode FoldToValue(Vec4Folding& folding, Vec4ValueFold& fold)
{
    Vec4Constant result{folding.WriteMask()};
    for (uint32_t c = 0; c < 4; ++c) {
        if (!result.Has(c))
            continue;
        Vec4FoldArguments arguments{.keepsDenormals = folding.KeepsDenormals()};
        for (uint32_t i = 0; i < folding.SourceCount(); ++i)
            arguments.sources[i] = folding.Constant(i)->values[c];
        const std::optional<uint32_t> value = fold(arguments);
        // One component that cannot be evaluated gives up the whole result, including those
        // already computed. A select may still be simplified from its two sources; other
        // operations stay as they are.
        if (!value)
            return folding.ir.opcode == Vec4Select ? SimplifyVec4TwoSources(folding) : ErrorCode::Success;
        result.values[c] = *value;
    }
    return folding.BecomeConstant(result);
}

// Reached while at least one source is unknown. Operations of three sources have their own rules,
// and those of one source have nothing to simplify.
ErrorCode Simplify(Vec4Folding& folding)
{
    switch (folding.ir.opcode) {
    case Vec4MultiplyAdd:
        return SimplifyVec4MultiplyAdd(folding);
    case Vec4Interpolate:
        return SimplifyVec4Interpolate(folding);
    case Vec4BitInsert:
        return SimplifyVec4BitInsert(folding);
    default:
        return folding.SourceCount() == 2 ? SimplifyVec4TwoSources(folding) : ErrorCode::Success;
    }
}

} // namespace

// Loads only feed the table of constants. Other operations are evaluated or simplified, and the
// outcome is left in the propagation state; Success does not mean that something changed.
ErrorCode CIRVec4Alu::Fold(SIRFolding& propagation)
{
    if (IsImmediateLoad())
        return RecordConstants(*this, propagation.constants);
    Vec4ValueFold* fold = FindVec4ValueFold(opcode);
    if (!fold)
        return ErrorCode::Success;
    // Of a wide product only the low half can be folded.
    const uint32_t destination = DestinationCount() > 1 && !IsScratchDestination(1);
    // The low half is destination 1, so folding it would lose destination 0. That is allowed only
    // when the chains show that destination 0 has no uses; without chains it cannot be known.
    if (destination != 0 && !(propagation.chains && !propagation.chains->HasUses(Destination(0).reg)))
        return ErrorCode::Success;
    if (Destination(destination).writeMask == 0)
        return ErrorCode::Success;

    Vec4Folding folding(*this, propagation, destination);
    uint32_t known = 0;
    for (uint32_t i = 0; i < folding.SourceCount(); ++i)
        known += folding.Constant(i) != nullptr;
    // With all sources known the value is computed. Otherwise the known ones may still allow a
    // simpler operation.
    ErrorCode status = known == folding.SourceCount() ? FoldToValue(folding, *fold) : Simplify(folding);
    // The new load is recorded at once, so its constants are known without folding the replacement
    // first.
    if (Ok(status) && propagation.replacement && propagation.replacement->IsImmediateLoad())
        status = RecordConstants(*propagation.replacement, propagation.constants);
    return status;
}

} // namespace OXA
