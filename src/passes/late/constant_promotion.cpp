#include "passes/late/constant_promotion.h"

#include "ir/classes/factories.h"
#include "pipeline/translation_context.h"
#include "translate/translator.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kFloatSign = 0x80000000;

bool LoadsOneConstant(const CIRInstruction& ir)
{
    return ir.IsImmediateLoad() && ir.AllSourceCount() == 1 && ir.AllDestinationCount() == 1 &&
           ir.Source(0).isImmediate && !ir.Destination(0).saturate && ir.opcode != Vec4LoadPackedImmediate &&
           ir.Destination(0).packing == Packing::Dword;
}

bool IsCommonArithmetic(IROpcode opcode)
{
    constexpr IROpcode kOpcodes[] = {ScalarCompare, ScalarCompareS32, ScalarCompareU32,
                                     ScalarAdd,     ScalarMultiply,   ScalarMultiplyAdd};
    return std::ranges::find(kOpcodes, opcode) != std::end(kOpcodes);
}

bool MayNegate(const CIRInstruction& ir, uint32_t source)
{
    return ir.AcceptsSourceModifiers() && ir.GetSourceDataType(source) == IRDataType::F32;
}

} // namespace

void CPromoteConstantsPass::VisitProgram()
{
    // Instructions of the vec4 path hold immediates for all of their channels anyway.
    if (!program.context || !program.functions[0] || (program.translator && program.translator->IsVec4()))
        return;
    for (const RefPtr<CIRFunction>& function : program.functions) {
        if (!function)
            continue;
        for (const CBasicBlock& block : function->flowGraph->Blocks())
            for (const CIRInstruction& ir : block.Instructions())
                if (!Check(CountUses(ir)))
                    return;
    }
    Choose();
    if (chosenCount_ == 0)
        return;
    register_ = program.context->AllocateVirtualRegister();
    CPass::VisitProgram();
    if (Changes() != 0 && Ok(Status()))
        Check(LoadAtEntry());
}

bool CPromoteConstantsPass::TakesOperand(const CIRInstruction& ir, uint32_t source) const
{
    return program.options[CompileOption::PromoteArithmeticConstants] && ir.Source(source).isImmediate &&
           ir.Source(source).packing == Packing::Dword && IsCommonArithmetic(ir.opcode) &&
           ir.AllDestinationCount() == 1 && MayReadElement(ir, source, 0, kIdentitySwizzle);
}

// --- Which constants

ErrorCode CPromoteConstantsPass::CountUses(const CIRInstruction& ir)
{
    if (LoadsOneConstant(ir))
        return CountUse(ir.Source(0).Immediate(), false);
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
        if (TakesOperand(ir, i))
            Merge(status, CountUse(ir.Source(i).Immediate(), MayNegate(ir, i)));
    return status;
}

ErrorCode CPromoteConstantsPass::CountUse(uint32_t value, bool mayNegate)
{
    const uint32_t* place = places_.Find(value);
    if (!place && mayNegate)
        place = places_.Find(value ^ kFloatSign);
    if (place) {
        ++found_[*place].uses;
        return ErrorCode::Success;
    }
    ErrorCode status = places_.Insert(value, found_.Size());
    Merge(status, found_.PushBack({value, 1}));
    return status;
}

void CPromoteConstantsPass::Choose()
{
    const uint32_t fewest = std::max(program.options[CompileOption::ConstantPromotionMinimum], 1u);
    for (; chosenCount_ < kMostConstants && !found_.Empty(); ++chosenCount_) {
        Constant& most = *std::ranges::max_element(found_, {}, &Constant::uses);
        if (most.uses < fewest)
            return;
        chosen_[chosenCount_] = most;
        most.uses = 0;
    }
}

std::optional<CPromoteConstantsPass::Choice> CPromoteConstantsPass::FindChoice(uint32_t value,
                                                                               bool mayNegate) const
{
    for (const uint32_t sign : {0u, kFloatSign})
        for (uint32_t i = 0; i < chosenCount_ && (sign == 0 || mayNegate); ++i)
            if (chosen_[i].value == (value ^ sign))
                return Choice{i, sign != 0};
    return {};
}

// --- Who reads them

bool CPromoteConstantsPass::Visit(CIRInstruction& ir)
{
    if (LoadsOneConstant(ir)) {
        const std::optional<Choice> choice = FindChoice(ir.Source(0).Immediate(), false);
        if (!choice || ir.MustKeep())
            return false;
        // Users that need the whole register keep the load.
        bool allReplaced = false;
        const uint32_t reg = ir.Destination(0).reg;
        const uint32_t uses = chains.CountUses(reg);
        if (!Check(PropagateRegisterIntoUses(reg, register_, choice->element, false, allReplaced)))
            return false;
        if (allReplaced)
            ir.block->RemoveInstruction(ir);
        return allReplaced || chains.CountUses(reg) != uses;
    }
    bool changed = false;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i) {
        const std::optional<Choice> choice =
            TakesOperand(ir, i) ? FindChoice(ir.Source(i).Immediate(), MayNegate(ir, i)) : std::nullopt;
        if (!choice)
            continue;
        ir.SetSourceElement(i, register_, choice->element);
        ir.Source(i).negate = choice->negate;
        changed = Check(chains.AddUse(register_, ir));
    }
    return changed;
}

ErrorCode CPromoteConstantsPass::LoadAtEntry()
{
    CBasicBlock& entry = *program.functions[0]->flowGraph->entry;
    RefPtr<CIRInstruction> load =
        CreateInstruction(program.home, ScalarConstantVector, kMostConstants, {.sources = chosenCount_});
    if (load) {
        load->noMask = true;
        load->uniformity = kVarying;
        load->Destination(0).reg = register_;
        for (uint32_t i = 0; i < chosenCount_; ++i)
            load->Source(i).MakeImmediate(chosen_[i].value);
    }
    return entry.InsertInstructionBefore(entry.FindFirstNonLeadingInstruction(true), std::move(load));
}

} // namespace OXA
