// Pixels that the program discards go on, for their neighbours may need their values, but write nothing.
#include "ir/program/scalar_contexts.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/translator.h"

namespace OXA {
namespace {

constexpr uint32_t kMask = CPixelTranslationContext::kPixelMask;
constexpr uint32_t kRegisterDwords = 8;

ILComparison OppositeOf(ILComparison comparison)
{
    switch (comparison) {
    case ILComparison::Greater:
        return ILComparison::LessEqual;
    case ILComparison::Equal:
        return ILComparison::NotEqual;
    case ILComparison::GreaterEqual:
        return ILComparison::Less;
    case ILComparison::Less:
        return ILComparison::GreaterEqual;
    case ILComparison::LessEqual:
        return ILComparison::Greater;
    default:
        return ILComparison::Equal;
    }
}

// Discards where the flag is set, and the program's predicate, if the instruction has one.
void DiscardFlagged(ScalarOperation& op, uint32_t flag)
{
    uint32_t isDiscarded = op.Scratch(0);
    const IRTarget condition(isDiscarded, SShaderWriteMask::X, IRDataType::U32);
    op.Op(IROpcode::Vec4Move).Dst(condition).Src(IRValue::Immediate(1u));
    op.Select(condition, isDiscarded, IRValue::Immediate(0u), flag);
    if (op.il.GetHeader().hasPredicate) {
        const IRTarget predicated(op.Scratch(1), SShaderWriteMask::X, IRDataType::U32);
        op.Op(IROpcode::Vec4Move).Dst(predicated).Src(IRValue::Immediate(0u));
        op.MoveIfPassed(predicated).Src(isDiscarded);
        isDiscarded = predicated.reg;
    }
    KeepPixelsWhere(op, IROpcode::Vec4CompareU32, ILComparison::Equal, isDiscarded, IRValue::Immediate(0u));
}

void DiscardWhere(ScalarOperation& op, IROpcode opcode, ILComparison comparison, const IRValue& a,
                  const IRValue& b)
{
    // No ordering holds for a number that is none: neither the comparison nor its opposite. OpenGL promises
    // nothing for it.
    const SShaderOpcodeToken& header = op.il.GetHeader();
    const bool isExact =
        op.setup.client != COMPILER_CLIENT_TYPE::OpenGL || !op.setup.ignoresNonFinite || header.precise;
    const bool hasOpposite = opcode != IROpcode::Vec4Compare || comparison == ILComparison::Equal ||
                             comparison == ILComparison::NotEqual || !isExact;
    if (hasOpposite && !header.hasPredicate)
        return KeepPixelsWhere(op, opcode, OppositeOf(comparison), a, b);
    op.Compare(opcode, comparison, a, b);
    DiscardFlagged(op, op.Flag());
}

} // namespace

void KeepPixelsWhere(ScalarOperation& op, IROpcode opcode, ILComparison comparison, const IRValue& a,
                     const IRValue& b)
{
    op.Compare(opcode, comparison, a, b, kMask).Predicate(kMask);
    auto& translator = static_cast<CPixelShaderTranslator&>(op.stage);
    if (!translator.HasPatience())
        return;
    op.Compare(opcode, comparison, a, b);
    translator.LimitPatience(op, op.Flag());
}

void CopyFlags(ScalarOperation& op, uint32_t from, uint32_t to)
{
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        op.ir.Op(IROpcode::FlagCopy)
            .ChannelGroup(op.ChannelGroup(half))
            .ExtraSrc(op.context.flags(from, 0, half))
            .ExtraDst(op.context.flags(to, 0, half));
}

uint32_t ReadFlags(ScalarOperation& op, uint32_t flags, uint32_t half)
{
    const uint32_t bits = op.context.translated.Take(1);
    op.ir.Op(IROpcode::FlagRead, kRegisterDwords)
        .NoMask()
        .Dst(bits)
        .ExtraSrc(op.context.flags(flags, 0, half));
    return bits;
}

uint32_t CombineBits(ScalarOperation& op, IROpcode opcode, const IRValue& a, const IRValue& b)
{
    const uint32_t result = op.context.translated.Take(1);
    op.ir.Op(opcode, kRegisterDwords).NoMask().Dst(result).Src(a).Src(b);
    return result;
}

void TranslateDiscardOnCompare(ScalarOperation& op)
{
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Fetch(2);
        DiscardWhere(op, op.row.opcode, op.il.GetHeader().comparison, op.SourceFor(op.row.opcode, 0),
                     op.SourceFor(op.row.opcode, 1));
    });
}

void TranslateDiscard(ScalarOperation& op)
{
    const bool onZero = op.il.GetHeader().test == ILTest::Zero;
    const ILComparison comparison = onZero ? ILComparison::Equal : ILComparison::NotEqual;
    op.WithComponents(SShaderWriteMask::X, [&] {
        if (op.il.GetSourceRegister(0).kind != ILRegister::Predicate) {
            op.Fetch(1);
            return DiscardWhere(op, IROpcode::Vec4CompareU32, comparison, op.Source(0),
                                IRValue::Immediate(0u));
        }
        op.LoadSourcePredicate(0);
        const IRTarget value(op.Scratch(2), SShaderWriteMask::X, IRDataType::U32);
        op.Op(IROpcode::Vec4Move).Dst(value).Src(IRValue::Immediate(1u));
        op.Select(value, value.reg, IRValue::Immediate(0u), op.Flag());
        DiscardWhere(op, IROpcode::Vec4CompareU32, comparison, value.reg, IRValue::Immediate(0u));
    });
}

void TranslateDiscardPerChannel(ScalarOperation& op)
{
    op.Fetch(2, kAllComponents);
    op.WithComponents(SShaderWriteMask::X, [&] {
        for (uint32_t channel = 0; channel < kChannelCount; ++channel)
            DiscardWhere(op, IROpcode::Vec4Compare, op.il.GetHeader().comparison,
                         op.Source(0).Channel(channel), op.Source(1).Channel(channel));
    });
}

void LoadPixelMask(ScalarOperation& op, uint32_t flags)
{
    constexpr uint32_t kMaskWord = 14;
    auto& context = static_cast<CPixelTranslationContext&>(op.context);
    for (uint32_t half = 0; half < op.HalfCount(); ++half)
        op.One(IROpcode::FlagLoadWord, half)
            .Src(IRValue(context.pixelHeader(half)).Element(kMaskWord))
            .ExtraDst(context.flags(flags, 0, half));
}

} // namespace OXA
