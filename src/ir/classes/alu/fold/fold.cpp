// What all folds share: reading constants, choosing the simplification, building replacements.
#include "ir/classes/alu/fold/fold.h"

#include "ir/type_codes.h"
#include "ir/values/def_use.h"
#include "ir/values/replacement.h"
#include "native/packing.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace OXA {
namespace {

using enum IROpcode;

// Makes an arithmetic instruction cheaper when constants in its sources, or the same register read
// twice, allow it. Immediate loads put what they write into a table of constants; a later
// instruction looks its sources up there and is computed outright when all are known, or else
// handed to the simplification for its operation. The outcome travels through the shared
// propagation state: a replacement, a removal with the users redirected, or a source changed in
// place. Success with none of these means that the instruction stays, so callers test the
// replacement as well as the status.
constexpr IROpcode PackedForm(IROpcode opcode)
{
    switch (opcode) {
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

// Users are redirected by register number alone, so whatever else the source says about reading
// its register would be lost; hence the comparison of span, element, packing and stride. A copy
// that writes only x, or that reorders components, fails here. Modifiers, saturation and
// predication are not looked at: BecomeSource rules them out before it asks.
bool IsOwnValue(const SIRSource& source, const SIRDestination& result)
{
    return !source.quadReplicated && !source.elementSelected && !source.elementScaled &&
           source.IsRegister() && source.span == result.span && source.element == result.element &&
           source.packing == result.packing && source.halfStride == result.halfStride &&
           source.swizzle == kIdentitySwizzle && result.writeMask == kAllComponents;
}

// The chains may be null only when both registers are the same, since a copy of a register to
// itself leaves no user to redirect.
ErrorCode ForwardSource(CIRInstruction& ir, const SIRSource& source, const SIRDestination& result,
                        SIRFolding& propagation)
{
    ir.removed = true;
    ++propagation.changes;
    return source.reg == result.reg ? ErrorCode::Success
                                    : propagation.chains->ReplaceRegister(result.reg, source.reg);
}

AluFolding::AluFolding(CIRInstruction& ir, SIRFolding& propagation, uint32_t destination)
    : ir(ir), propagation(propagation), isVec4(ir.kind == IRKind::Vec4Alu), operation(Vec4TwinOf(ir.opcode)),
      destination_(destination)
{
    // The lookup happens once, so the answers of Constant and UniformConstant stay as they were
    // even after MakeImmediate has changed a source. WriteMask reads isVec4 and destination_,
    // which the initializer list has set by now. The array has room for kMaxSources entries, and
    // nothing here checks the count against it.
    for (uint32_t i = 0; i < SourceCount(); ++i)
        if (isVec4)
            known_[i] = FindSourceConstant(ir, i, WriteMask(), propagation.constants);
        else if (!ir.Source(i).IsRegister() || propagation.constants.Find(ir.Source(i).reg)) // few
            known_[i] = FindScalarConstant(ir, i, propagation.constants);
}

IRDataType AluFolding::ResultType() const
{
    // The type on the destination wins; the opcode's own type serves only where the destination
    // names none.
    return Result().type != IRDataType::None ? Result().type : ir.GetDestinationDataType(destination_);
}

// --- Replacements

ErrorCode AluFolding::Become(RefPtr<CIRInstruction> replacement)
{
    // The functions that build replacements hand a failed allocation on as null, and this is where
    // it turns into an error.
    if (!replacement)
        return ErrorCode::OutOfMemory;
    propagation.replacement = std::move(replacement);
    return ErrorCode::Success;
}

ErrorCode AluFolding::BecomeConstant(const Vec4Constant& value)
{
    // One value for all written components fits an ordinary immediate. Values that differ need the
    // packed form, which is tried for F32 results only: (1, 1, 1, 1) becomes a move, while (1, 2,
    // 1, 2) becomes a packed load if each number has a short form.
    const std::optional<uint32_t> uniform = value.Uniform();
    // Integers could be packed where their bits are those of a small float, but hardly ever are.
    const std::optional<uint32_t> immediate =
        uniform || Result().type != IRDataType::F32 ? uniform : value.Packed();
    // The constant is known but no single immediate can hold it, so the instruction stays as it
    // is.
    if (!immediate)
        return ErrorCode::Success;
    RefPtr<CIRInstruction> load =
        CreateReplacement(ir, uniform ? OnThisPath(Vec4Move) : Vec4LoadPackedImmediate, destination_);
    if (load) {
        load->Source(0).MakeImmediate(*immediate);
        // The bits are final; only a clamp still needs to know what they mean.
        const IRDataType type = Result().saturate ? ResultType() : Result().type;
        if (uniform)
            load->Destination(0).type = type == IRDataType::F16 ? IRDataType::None : type;
    }
    return Become(std::move(load));
}

ErrorCode AluFolding::BecomeSource(uint32_t index, bool negate)
{
    const SIRSource& source = ir.Source(index);
    const SIRDestination& result = Result();
    // A negation, a modifier, a clamp or a predicate makes the result differ from the source, at
    // least for some threads. Such a copy has to remain an instruction and ends as the move below.
    const bool isPlain = !negate && !source.HasModifier() && !result.saturate && !ir.IsPredicated();
    if (isPlain && IsOwnValue(source, result) && propagation.chains)
        return ForwardSource(ir, source, result, propagation);
    // Passes look for broadcasts to read the element itself.
    if (isPlain && !isVec4 && source.elementSelected && source.packing == result.packing)
        return Become(Operation(BroadcastElement, {&index, 1}));
    const ErrorCode status = Become(Operation(Vec4Move, {&index, 1}, negate));
    // Become fails on null, so after success there is a replacement to write to.
    if (Ok(status))
        propagation.replacement->Destination(0).type = TypeOfCopy(ir, index);
    return status;
}

RefPtr<CIRInstruction> AluFolding::Operation(IROpcode newOperation, std::span<const uint32_t> sources,
                                             bool negateFirst) const
{
    RefPtr<CIRInstruction> simpler = CreateReplacement(ir, OnThisPath(newOperation), destination_);
    if (simpler) {
        for (uint32_t i = 0; i < sources.size(); ++i)
            simpler->Source(i) = ir.Source(sources[i]);
        // The flip is relative to the sign the source already carries: negating a source that was
        // read as -x gives x.
        simpler->Source(0).negate ^= negateFirst;
    }
    return simpler;
}

ErrorCode AluFolding::BecomeOperation(IROpcode newOperation, std::span<const uint32_t> sources,
                                      bool negateFirst)
{
    RefPtr<CIRInstruction> simpler = Operation(newOperation, sources, negateFirst);
    // A short value has a sign for some operations only.
    for (uint32_t i = 0; simpler && i < sources.size(); ++i)
        if (const SIRSource& source = simpler->Source(i);
            (source.IsPacked() || source.elementScaled) &&
            IsSigned(simpler->GetSourceDataType(i)) != IsSigned(ir.GetSourceDataType(sources[i])))
            return ErrorCode::Success;
    return Become(std::move(simpler));
}

ErrorCode AluFolding::BecomeOperationOnConstant(IROpcode newOperation, uint32_t source,
                                                const Vec4Constant& value, bool negate)
{
    // The source that is not constant becomes source 0 and the constant source 1, whatever their
    // places were before. For an operation in which the order matters, the caller has to make sure
    // that this is the order it wants, or correct for it as the select does.
    const std::optional<uint32_t> uniform = value.Uniform();
    const std::optional<uint32_t> immediate = uniform ? uniform : value.Packed();
    const IROpcode form = uniform ? newOperation : PackedForm(newOperation);
    if (!immediate || form == IROpcode::None)
        return ErrorCode::Success;
    const ErrorCode status = BecomeOperation(form, std::array{source}, negate);
    // BecomeOperation can succeed without leaving anything, hence the second test. It also relies
    // on the replacement being empty when folding begins; an old one would have its source
    // overwritten here.
    if (Ok(status) && propagation.replacement)
        propagation.replacement->Source(1).MakeImmediate(*immediate);
    return status;
}

ErrorCode AluFolding::MakeImmediate(uint32_t source)
{
    // A constant whose components differ has no single immediate and keeps its register. A source
    // that already is an immediate is not counted as a change.
    const std::optional<uint32_t> value = UniformConstant(source);
    if (!value || ir.Source(source).isImmediate)
        return ErrorCode::Success;
    ir.SetSourceImmediate(source, *value, propagation.chains);
    ++propagation.changes;
    return ErrorCode::Success;
}

// --- The instruction

namespace {

// A load tells what its register holds from now on.
ErrorCode RecordConstants(const CIRInstruction& load, CConstantRegisterTable& constants)
{
    const SIRDestination& result = load.Destination(0);
    // A predicated load leaves the old value in some channels, and a saturating one may write
    // something other than its immediate. Neither tells what the register holds.
    if (load.IsPredicated() || result.saturate || load.SourceCount() != 1 || load.IsWideData())
        return ErrorCode::Success;
    const uint32_t immediate = load.Source(0).Immediate();
    if (result.halfPrecision && !FitsHalf(immediate)) // the thread has a mode to round it
        return ErrorCode::Success;
    const auto converted = [&result](uint32_t value) {
        return ConvertConstantForDestination(result, {value, IsFloat(result.type)});
    };
    ErrorCode status = ErrorCode::Success;
    if (load.kind != IRKind::Vec4Alu) // a value has one name, however many registers it takes
        return constants.Insert(result.reg, converted(immediate));
    // A destination may cover several registers of four components each. With a span of 2, step 5
    // is component y of the second register. Components outside the write mask are not recorded,
    // as the load doesn't touch them.
    for (uint32_t i = 0; i < 4 * result.span && Ok(status); ++i) {
        const uint32_t component = i % 4;
        if (!(result.writeMask >> component & 1))
            continue;
        // The packed immediate has one byte for each component, x in the lowest: z is found by
        // shifting right by 16. An ordinary immediate is the same for all four.
        const uint32_t value = load.opcode == Vec4LoadPackedImmediate
                                   ? std::bit_cast<uint32_t>(
                                         DecodeVectorFloat8(static_cast<uint8_t>(immediate >> 8 * component)))
                                   : immediate;
        status = constants.Insert(result.reg + i / 4, component, converted(value));
    }
    return status;
}

// Computes the written components one by one and gives up on the whole instruction as soon as one
// has no value, because a replacement has to supply them all.
ErrorCode FoldToValue(AluFolding& folding, ValueFold& fold)
{
    Vec4Constant result{folding.WriteMask()};
    for (uint32_t c = 0; c < 4; ++c) {
        if (!result.Has(c))
            continue;
        FoldArguments arguments{.sourceType = folding.ir.GetSourceDataType(0),
                                .resultType = folding.ResultType(),
                                .saturates = folding.Result().saturate,
                                .keepsDenormals = folding.KeepsDenormals()};
        for (uint32_t i = 0; i < folding.SourceCount(); ++i)
            arguments.sources[i] = folding.Constant(i)->values[c];
        const std::optional<uint32_t> value = fold(arguments);
        // A select between two constants still depends on its flag, but it can take one of them as
        // an immediate. That is why it goes on to the simplifications, although all its sources
        // are known.
        if (!value)
            return folding.operation == Vec4Select ? SimplifyTwoSources(folding) : ErrorCode::Success;
        // Where infinities are not to be relied on, an F32 operation that yields an infinity or a
        // NaN is left for the hardware to compute.
        if (!folding.propagation.hasInfinities && TraitsOf(folding.ir.opcode).resultType == IRDataType::F32 &&
            !std::isfinite(std::bit_cast<float>(*value)))
            return ErrorCode::Success;
        result.values[c] = *value;
    }
    return folding.BecomeConstant(result);
}

// The flag may be the result of a compare that became known.
std::optional<uint32_t> FindSelectedSource(const AluFolding& folding)
{
    if (folding.operation != Vec4Select)
        return std::nullopt;
    const CIRInstruction& select = folding.ir;
    const SIRConstant* flag = folding.propagation.constants.Find(select.ExtraSource(0).reg);
    // A set flag picks source 0 and a clear one source 1, and the inverse bit swaps them. With
    // flag 0 and the inverse set, the test is false != true, so source 0 is chosen.
    return flag ? std::optional((flag->value != 0) != select.GetPredicateInverse() ? 0u : 1u) : std::nullopt;
}

ErrorCode Simplify(AluFolding& folding)
{
    switch (folding.operation) {
    case Vec4MultiplyAdd:
        return SimplifyMultiplyAdd(folding);
    case Vec4MultiplyAddS32:
    case Vec4MultiplyAddU32:
        return SimplifyIntegerMultiplyAdd(folding);
    case ScalarMultiplyAddS32ByS16:
        return folding.MakeImmediate(2); // the addend
    case Vec4Interpolate:
        return SimplifyInterpolate(folding);
    case Vec4BitInsert:
        return folding.MakeImmediate(1); // the offset
    case Vec4BitExtractU32:
    case Vec4BitExtractS32:
        return SimplifyBitExtract(folding);
    default:
        return folding.SourceCount() == 2 ? SimplifyTwoSources(folding) : ErrorCode::Success;
    }
}

// Something needs more of it than the result: a flag that compares it with zero, or the accumulator.
bool HasOtherEffects(const CIRInstruction& ir)
{
    bool readsAccumulator = false;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
        readsAccumulator |= ir.IsSourceMarked(i);
    return readsAccumulator || ir.HasImplicitDestination() || ir.GetComparison() != Comparison::None;
}

// Without constants only an operation on the same register twice gets simpler.
bool MayGetSimpler(const CIRInstruction& ir, const CConstantRegisterTable& constants)
{
    const std::span<const SIRSource> sources = ir.AllSources();
    return std::ranges::any_of(sources,
                               [&constants](const SIRSource& source) {
                                   return !source.IsRegister() || constants.KnowsAnyOf(source.reg);
                               }) ||
           (sources.size() > 1 && sources[0].reg == sources[1].reg);
}

} // namespace

// The tests run from general to particular, and an instruction that fails one is left alone with
// success. Only after the last of them is an AluFolding built, which looks up the constants.
ErrorCode FoldAlu(CIRInstruction& ir, SIRFolding& propagation)
{
    // Loads come first because their source is an immediate: they would pass the next test and be
    // treated as something to simplify.
    if (ir.IsImmediateLoad())
        return RecordConstants(ir, propagation.constants);
    if (!MayGetSimpler(ir, propagation.constants))
        return ErrorCode::Success;
    ValueFold* fold = FindValueFold(Vec4TwinOf(ir.opcode));
    if (!fold || HasOtherEffects(ir))
        return ErrorCode::Success;
    // Of a wide product only the low half can be folded.
    const uint32_t destination = ir.DestinationCount() > 1 && !ir.IsScratchDestination(1);
    if (destination != 0 && !(propagation.chains && !propagation.chains->HasUses(ir.Destination(0).reg)))
        return ErrorCode::Success;
    // A precise operation stays though nothing reads it, and may have no register for that half.
    if (!ir.Destination(destination).IsRegister() || ir.Destination(destination).writeMask == 0)
        return ErrorCode::Success;

    AluFolding folding(ir, propagation, destination);
    // Integer products and shifts saturate in ways of their own, and so do bits, which a move would take for
    // a float.
    const IRDataType computed = ir.GetDestinationDataType(destination);
    const bool isBits = computed != IRDataType::None && GetDataTypeClass(computed) == DataTypeClass::Untyped;
    const bool isProduct =
        destination != 0 || folding.SourceCount() == 3 || folding.operation == Vec4ShiftLeftAlternate;
    if ((isBits || isProduct) && folding.Result().saturate && !IsFloat(folding.ResultType()))
        return ErrorCode::Success;
    // A known flag decides the select even if neither source is constant, so it is asked before
    // the constants are counted.
    if (const std::optional<uint32_t> selected = FindSelectedSource(folding))
        return folding.BecomeSource(*selected);
    uint32_t known = 0;
    for (uint32_t i = 0; i < folding.SourceCount(); ++i)
        known += folding.Constant(i) != nullptr;
    ErrorCode status = known == folding.SourceCount() ? FoldToValue(folding, *fold) : Simplify(folding);
    // The new load is recorded at once, so that instructions folded after this one can use its
    // value without another pass over the code.
    if (Ok(status) && propagation.replacement && propagation.replacement->IsImmediateLoad())
        status = RecordConstants(*propagation.replacement, propagation.constants);
    return status;
}

} // namespace OXA
