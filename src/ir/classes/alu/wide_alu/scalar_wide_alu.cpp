/*
 * Lays out and emits 64-bit operations of the scalar path. CreateScalarWideAlu picks the class,
 * Initialize refuses what the generation lacks or nothing can emit and sizes the operands, and
 * Emit later dispatches by opcode. An opcode is looked up in the table here, then in the one
 * shared with the vec4 path; what is left is a conversion, which is emitted from its types alone.
 * Whether a conversion goes through a scratch register is decided in Initialize by the choice of
 * layout, and the emitters depend on that choice.
 */
#include "ir/classes/alu/wide_alu/scalar_wide_alu.h"

#include "device/products.h"
#include "ir/classes/alu/wide_alu/double_macros.h"
#include "ir/graph/basic_block.h"
#include "ir/operand_layout.h"
#include "ir/type_codes.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

// --- Operands

constexpr SIRSpans kOneValue{kValue};
constexpr SIRSpans kTwoValues = SIRSpans::Same(2, kValue);
constexpr SIRSpans kThreeValues = SIRSpans::Same(3, kValue);
constexpr auto kNever = PredicateSource::Never;

// Results come first, then sources. The sources of the constant load take no registers, as they
// are the two halves of the immediate. Keep the rows in opcode order.
constexpr SIROperandLayout kLayouts[] = {
    {ScalarConditionalMoveF64, kOneValue, kThreeValues, kNever, {}, {1}},
    {{ScalarMinimumF64, ScalarMaximumF64}, kOneValue, kTwoValues, kNever},
    {ScalarSelectF64, kOneValue, kTwoValues, PredicateSource::Always},
    {ScalarLoadImmediate64, kOneValue, {kNoRegister, kNoRegister}},
    {ScalarConditionalMoveS64, kOneValue, kThreeValues, kNever, {}, {1}},
    {{ScalarMaximumS64, ScalarMinimumS64}, kOneValue, kTwoValues, kNever},
    {{ScalarMaximumU64, ScalarMinimumU64}, kOneValue, kTwoValues, kNever},
};
static_assert(IsOrdered(kLayouts));

// Used only if ConvertsThroughScratch says so. The second destination is the scratch, with room
// for a full 64-bit value per channel even if the result is narrow.
constexpr SIROperandLayout kLayoutsWithScratch[] = {
    {{ScalarF64ToF32, ScalarU8ToF64}, kTwoValues, kOneValue},
    {{ScalarS32ToS64, ScalarU64ToF32}, kTwoValues, kOneValue},
};
static_assert(IsOrdered(kLayoutsWithScratch));

// A conversion between two 64-bit types, such as from S64 to F64, does not count, nor does an
// operation without a source type.
bool ChangesSize(IROpcode opcode)
{
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    return traits.sourceType != IRDataType::None && Is64Bit(traits.sourceType) != Is64Bit(traits.resultType);
}

// Where a value has 64 bits on one side only, it passes through a register in which the values of both sizes
// lie equally far apart. Later chips read narrow values where they are, but no bytes, and some of them
// nothing.
bool ConvertsThroughScratch(const SIRHome& home, IROpcode opcode)
{
    if (!ChangesSize(opcode))
        return false;
    // Narrowing goes through the scratch on every generation. Widening from 32 bits does so up to
    // FamB and on platforms that align wide operands, and widening from bytes does so everywhere.
    const IRDataType source = TraitsOf(opcode).sourceType;
    return Is64Bit(source) || home.generation <= Generation::FamB || GetDataTypeBytes(source) == 1 ||
           AlignsWideOperands(home.platform);
}

// --- Native code

// The lower halves beside 64-bit operands: FamA counts them all as halves.
NativeOperand LowerHalfInWideStep(const EmitContext& code, const NativeOperand& value)
{
    const NativeOperand half = HalfOfWide(value, 0);
    return code.emitter.GetGeneration() == Generation::FamA ? half.Rows(8, 8, 1) : half;
}

// The type with 32 bits that holds all values of the given one.
constexpr NativeType InDword(NativeType type)
{
    switch (type) {
    case NativeType::U8:
    case NativeType::U16:
        return NativeType::U32;
    case NativeType::S8:
    case NativeType::S16:
        return NativeType::S32;
    default:
        return type;
    }
}

// Works in two passes: the 64-bit source becomes a 32-bit value in the lower halves of the
// scratch, and these are then packed into the result. All parts of the first pass finish before
// the second reads them.
void EmitNarrowing(EmitContext& code, const AluEmission& row)
{
    const NativeType between = InDword(row.type);
    const bool saturates = code.ir.Destination(0).saturate;
    code.ForEachWidePart([&] {
        code.Op(NativeOpcode::Move, row.sourceType)
            .Dst(LowerHalfInWideStep(code, code.Destination(1).Plain()).As(between))
            .Saturate(saturates)
            .Src(WideSource(code, 0, row.sourceType));
    });
    // Floats out of range become the nearest integer.
    const bool clamps = row.sourceType == NativeType::F64 && between != row.type;
    // If F64 300.0 becomes U8, the scratch holds 300 as U32 and the saturating move makes it 255.
    // Without saturation an integer source keeps only its low bits, so 300 would become 44.
    code.ForEachHalf([&] {
        code.Op(NativeOpcode::Move, row.type)
            .Dst(0)
            .Saturate(saturates || clamps)
            .Src(HalfOfWide(code.Destination(1).Plain(), 0).As(between));
    });
}

void EmitWidening(EmitContext& code, const AluEmission& row)
{
    // A single destination means that Initialize found no need for a scratch, so one move converts
    // directly.
    if (code.ir.DestinationCount() == 1) {
        code.ForEachHalf([&] { code.Op(NativeOpcode::Move, row.type).Dst(0).Src(0, row.sourceType); });
        return;
    }
    const NativeType between = InDword(row.sourceType);
    // Four values fill a register: an instruction that writes two would have to read two.
    code.ForEachPart(4, [&] {
        // The scratch is written for all channels, and the final move applies the mask. A U8
        // source is first extended to U32 here and becomes a 64-bit value only in the second pass.
        code.Op(NativeOpcode::Move, between)
            .NoMask()
            .Dst(HalfOfWide(code.Destination(1).Plain(), 0))
            .Src(0, row.sourceType);
    });
    code.ForEachWidePart([&] {
        code.Op(NativeOpcode::Move, row.type)
            .Dst(0)
            .Src(LowerHalfInWideStep(code, code.Destination(1).Plain()).As(between));
    });
}

// A conversion has no row of its own: its types, which stand in ir/opcodes, tell all.
bool IsConversion(IROpcode opcode)
{
    // Moves and Not have the same type on both sides and therefore need rows in a table.
    const SIROpcodeTraits& traits = TraitsOf(opcode);
    return traits.sources == 1 && traits.sourceType != traits.resultType;
}

void EmitConversion(EmitContext& code)
{
    const SIROpcodeTraits& traits = TraitsOf(code.ir.opcode);
    // Between types of equal size one native move converts. Otherwise the side with 64 bits
    // decides which pair of passes runs.
    AluEmission::Emitter* emit = !ChangesSize(code.ir.opcode) ? EmitWide
                                 : Is64Bit(traits.sourceType) ? EmitNarrowing
                                                              : EmitWidening;
    // The row is built for this call, so that the emitters read their types in the same way as
    // from a table.
    emit(code, {code.ir.opcode, emit, NativeOpcode::Move, ToNativeType(traits.resultType),
                ToNativeType(traits.sourceType)});
}

// A negated constant has 32 bits, too, so large ones take two steps.
void EmitSubtract(EmitContext& code, const AluEmission& row)
{
    // Subtraction is an addition of the negated value. As S32 a constant can be negated down to
    // -2^31, so 0xC0000000 is taken off as 0x80000000 and then 0x40000000.
    constexpr uint32_t kLowest = 0x80000000;
    const SIRSource& subtrahend = code.ir.Source(1);
    const uint32_t constant = subtrahend.isImmediate ? subtrahend.Immediate() : 0;
    const auto minus = [](uint32_t value) { return Immediate(-value).As(ImmediateType::S32); };
    code.ForEachWidePart([&] {
        code.Op(NativeOpcode::Add, row.type)
            .Dst(0)
            .Src(0)
            .Src(subtrahend.isImmediate ? minus(std::min(constant, kLowest)) : -code.Source(1));
        // The second step continues from the result of the first and so must follow it. A register
        // as subtrahend leaves the constant at 0 and never gets here.
        if (constant > kLowest)
            code.Op(NativeOpcode::Add, row.type)
                .Dst(0)
                .Src(code.Destination(0).Plain())
                .Src(minus(constant - kLowest));
    });
}

// Some programs want logic on the halves of each value.
void EmitLogic(EmitContext& code, const AluEmission& row)
{
    // An instruction outside a block has nowhere to read the setting from and takes the ordinary
    // form.
    if (!code.ir.block || !code.ir.block->halvesWideLogic)
        return EmitWide(code, row);
    // And, Or and Xor are commutative, so a constant can move to the last place. They carry
    // nothing between bits, so the halves can be computed apart; the upper half of a constant is
    // 0.
    const bool swaps = code.ir.Source(0).isImmediate;
    code.ForEachHalf([&] {
        for (const uint32_t half : {0, 1})
            code.Op(row.As<NativeOpcode>(), NativeType::U32)
                .Dst(HalfOfWide(code.Destination(0), half))
                .Src(HalfOfWide(code.Source(swaps), half))
                .Src(HalfOfWide(code.Source(!swaps), half));
    });
}

void EmitLoadImmediate(EmitContext& code, const AluEmission&)
{
    const uint32_t halves[] = {code.ir.Source(0).Immediate(), code.ir.Source(1).Immediate()};
    const SHardwareFlags& hardware = code.emitter.Hardware();
    const bool isFamB = code.emitter.GetGeneration() == Generation::FamB;
    // On FamB the constant lies where an instruction names its flag.
    if ((isFamB && code.ir.IsPredicated()) || hardware.Has(Workaround::ImmediateVectorInParts) ||
        hardware.Has(Workaround::Immediate64InParts)) {
        // Two 32-bit moves write the same value without a 64-bit immediate, and they can be
        // predicated on FamB.
        code.ForEachHalf([&] {
            for (const uint32_t half : {0, 1})
                code.Op(NativeOpcode::Move, NativeType::U32)
                    .Dst(HalfOfWide(code.Destination(0), half))
                    .Src(Immediate(halves[half]));
        });
        return;
    }
    // Source 0 is the lower half: 0 and 0x3FF00000 give 0x3FF0000000000000, which is 1.0 as a
    // float.
    const uint64_t value = halves[0] | uint64_t{halves[1]} << 32;
    // FamB has an instruction of its own for this, typed as a float since 64-bit integers start
    // with FamC. Other generations that get here use a plain move.
    code.ForEachWidePart([&] {
        code.Op(isFamB ? NativeOpcode::MoveImmediate64 : NativeOpcode::Move,
                isFamB ? NativeType::F64 : NativeType::U64)
            .Dst(0)
            .Encoder()
            .SetSourceImmediate64(0, value, isFamB ? ImmediateType::F32 : ImmediateType::U64);
    });
}

using enum NativeType;
using N = NativeOpcode;
using C = ConditionModifier;

// Holds what only the scalar path has. Signed and unsigned minimum and maximum share an emitter
// and differ in the type by which the values are compared. Keep the rows sorted by opcode.
constexpr AluEmission kEmissions[] = {
    {ScalarLoadImmediate64, EmitLoadImmediate, U64},
    {ScalarNot64, EmitWide, N::Not, U64},
    {ScalarMoveS64, EmitWide, N::Move, S64},
    {ScalarConditionalMoveS64, EmitWideConditionalMove, S64},
    {ScalarAddS64, EmitWide, N::Add, S64},
    {ScalarMaximumS64, EmitWideSelectByValue, C::GreaterEqual, S64},
    {ScalarMinimumS64, EmitWideSelectByValue, C::Less, S64},
    {ScalarAddU64, EmitWide, N::Add, U64},
    {ScalarSubtractU64, EmitSubtract, U64},
    {ScalarMaximumU64, EmitWideSelectByValue, C::GreaterEqual, U64},
    {ScalarMinimumU64, EmitWideSelectByValue, C::Less, U64},
    {ScalarAnd64, EmitLogic, N::And, U64},
    {ScalarOr64, EmitLogic, N::Or, U64},
    {ScalarShiftRightSigned64, EmitWide, N::ShiftRightSigned, S64},
    {ScalarShiftLeft64, EmitWide, N::ShiftLeft, U64},
    {ScalarShiftRight64, EmitWide, N::ShiftRight, U64},
    {ScalarXor64, EmitLogic, N::Xor, U64},
};
static_assert(IsSortedByOpcode(kEmissions));

// Null means that neither table has the opcode, which is legitimate only for a conversion.
const AluEmission* FindEmission(IROpcode opcode)
{
    const AluEmission* row = FindRow<kEmissions>(opcode);
    return row ? row : FindSharedWideEmission(opcode);
}

} // namespace

ErrorCode CIRScalarWideAlu::Initialize(const SIRArguments& arguments)
{
    // Emit treats each opcode without a row as a conversion, so anything that is neither must be
    // refused here.
    if (!HasWideOperation(home.generation, opcode) || !(FindEmission(opcode) || IsConversion(opcode)))
        return Refused();
    const std::span<const SIROperandLayout> layouts =
        ConvertsThroughScratch(home, opcode) ? std::span<const SIROperandLayout>(kLayoutsWithScratch)
                                             : kLayouts;
    const SIROperandLayout* layout = FindLayout(layouts, opcode);
    // The caller's predicate is kept if the opcode has no layout of its own or its layout allows
    // one. Minimum, maximum and conditional moves are laid out as never predicated.
    SetPredicated(arguments.predicated && (!layout || layout->predicate == PredicateSource::WhenPredicated));
    const ErrorCode status = LayOutOperands(layouts, WideRegisters(width), arguments.predicated);
    if (!Ok(status))
        return status;
    // Values of 32 bits take half as many registers.
    for (uint32_t i = 0; i < SourceCount(); ++i)
        if (!Is64Bit(GetSourceDataType(i)))
            Source(i).span /= 2;
    if (!Is64Bit(GetDestinationDataType(0)))
        Destination(0).span /= 2;
    return status;
}

IRDataType CIRScalarWideAlu::GetSourceDataType(uint32_t source) const
{
    // The opcode's traits name one type for its sources, but the condition has 32 bits. Initialize
    // relies on this answer to halve its span.
    const bool isCondition =
        source == 0 && (opcode == ScalarConditionalMoveF64 || opcode == ScalarConditionalMoveS64);
    return isCondition ? IRDataType::U32 : CIRInstruction::GetSourceDataType(source);
}

// The hardware writes one register after the other, also where that is a single instruction.
bool CIRScalarWideAlu::RequiresDistinctDestination() const
{
    // An early write must not destroy what a later one still reads. This threatens if several
    // registers are written, if source and result place their values differently, or if all
    // channels read one element that the first write could overwrite.
    return width > 8 || ChangesSize(opcode) || CIRInstruction::RequiresDistinctDestination() ||
           std::ranges::any_of(Sources(), [](const SIRSource& source) { return source.elementSelected; });
}

void CIRScalarWideAlu::Emit(EmitContext& code)
{
    // Must come before the emitters, which read the sources.
    MoveTiedSources(code);
    if (const AluEmission* row = FindEmission(opcode))
        row->emit(code, *row);
    else
        EmitConversion(code);
}

RefPtr<CIRInstruction> CreateScalarWideAlu(const SIRHome& home, IROpcode opcode, uint32_t width,
                                           const SIRArguments& arguments)
{
    using Macro = CIRScalarDoubleMacro;
    // Division and square root are sequences with a class of their own, which the first two
    // generations lack.
    if (opcode == ScalarMacroDivideF64 || opcode == ScalarMacroSqrtF64)
        return NewForGeneration<NoClass, NoClass, Macro, Macro>(home, opcode, width, arguments);
    return NewInstruction<CIRScalarWideAlu>(home, opcode, width, arguments);
}

} // namespace OXA
