// Operations that are a single IR instruction, and those that nearly are.
#include "il_instruction.h"
#include "ir/program/vec4_contexts.h"
#include "translate/vec4/translator.h"

namespace OXA {
namespace {

// The destination becomes the source as it is.
bool CopiesWhole(const CShaderInstruction& il)
{
    const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
    const SShaderSourceRegisterToken& source = il.GetSourceRegister(0);
    return !il.GetHeader().hasPredicate && destination.writeMask == kAllComponents && !destination.saturate &&
           !source.negate && !source.absolute && source.swizzle == kIdentitySwizzle;
}

} // namespace

void CVec4Translator::TranslateOperation(IL il, IR ir, Operation operation)
{
    FetchOperands(il, ir, operation.sources, operation.components);
    IRValue values[] = {0, 0, 0, 0};
    for (uint32_t i = 0; i < operation.sources; ++i)
        values[i] = SourceFor(operation.opcode, il, ir, i);
    if (operation.negatesLast)
        values[operation.sources - 1] = -values[operation.sources - 1];

    CIRStep step = Compute(il, ir, operation.opcode, operation.type);
    for (uint32_t i = 0; i < operation.sources; ++i)
        step.Src(values[i]);
    StoreDestinationOperand(il, ir, 0);
}

// The native instruction chooses by a condition of its own, which leaves no room for a predicate.
void CVec4Translator::TranslateMaximumMinimum(IL il, IR ir, Operation operation)
{
    FetchOperands(il, ir, 2);
    const IRValue a = SourceFor(operation.opcode, il, ir, 0);
    const IRValue b = SourceFor(operation.opcode, il, ir, 1);
    const IRTarget result = UnpredicatedResult(il, operation.type);
    ir.Op(operation.opcode).Dst(result).Src(a).Src(b).Precise(il.GetHeader().precise);
    StoreFrom(il, ir, result);
}

// Later passes can often do without copies of whole registers.
void CVec4Translator::TranslateMove(IL il, IR ir, Operation operation)
{
    if (!CopiesWhole(il)) {
        const bool isTyped = operation.type != IRDataType::None;
        TranslateOperation(il, ir, {operation.opcode, isTyped ? operation.type : IRDataType::F32});
        return;
    }
    FetchOperands(il, ir, 1);
    ir.Op(IROpcode::RegisterMove)
        .Dst({ResultTemporary(), kAllComponents, operation.type})
        .Src(SourceTemporary(0));
    StoreDestinationOperand(il, ir, 0);
}

// Gives a whole register another type. What the program does with single components comes behind it.
void CVec4Translator::TranslateTypedMove(IL il, IR ir, Operation operation)
{
    FetchOperands(il, ir, 1);
    const uint32_t typed = ResultTemporary(CopiesWhole(il) ? 0 : 1);
    ir.Op(operation.opcode).Dst({typed, kAllComponents, operation.type}).Src(SourceTemporary(0));
    if (!CopiesWhole(il))
        Compute(il, ir, IROpcode::Vec4Move, operation.type).Src({typed, il.GetSourceRegister(0)});
    StoreDestinationOperand(il, ir, 0);
}

// The fraction of a small negative number is rounded up to 1 by some products, and others return it
// with a sign.
void CVec4Translator::TranslateFraction(IL il, IR ir, Operation operation)
{
    const bool mayBeOne = setup.hardware.Has(Workaround::FractionBelowOne);
    if (!mayBeOne && !setup.hardware.Has(Workaround::FractionAbsolute)) {
        TranslateOperation(il, ir, operation);
        return;
    }
    FetchOperands(il, ir, 1);
    const uint32_t fraction = SourceTemporary(0);
    Intermediate(il, ir, operation.opcode, fraction).Src(Source(il, 0));
    if (mayBeOne) {
        constexpr uint32_t kLargestBelowOne = 0x3F7FFFFF;
        Compare(ir, IROpcode::Vec4CompareU32, ILComparison::NotEqual, fraction, IRValue::Immediate(1.0f), 1);
        Select(ir, {fraction, kAllComponents, IRDataType::U32}, fraction,
               IRValue::Immediate(kLargestBelowOne), 1);
    }
    Compute(il, ir, IROpcode::Vec4Move, IRDataType::F32).Src(IRValue(fraction).Absolute());
    StoreDestinationOperand(il, ir, 0);
}

} // namespace OXA
