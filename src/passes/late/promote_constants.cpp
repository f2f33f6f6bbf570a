#include "passes/late/promote_constants.h"

#include "il/gather_list.h"
#include "il/il_state.h"
#include "ir/classes/control/declaration.h"
#include "ir/classes/factories.h"
#include "ir/program/translation_context.h"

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
    constexpr IROpcode kOpcodes[] = {ScalarCompare,  ScalarCompareS32,  ScalarCompareU32, ScalarAdd,
                                     ScalarMultiply, ScalarMultiplyAdd, Vec4Compare,      Vec4CompareS32,
                                     Vec4CompareU32, Vec4Add,           Vec4Multiply,     Vec4MultiplyAdd};
    return std::ranges::find(kOpcodes, opcode) != std::end(kOpcodes);
}

bool MayNegate(const CIRInstruction& ir, uint32_t source)
{
    return ir.AcceptsSourceModifiers() && ir.GetSourceDataType(source) == IRDataType::F32;
}

} // namespace

void CPromoteConstantsPass::VisitProgram()
{
    SShaderILState* sender = FindSender();
    if (!program.context || !program.functions[0] || (!sender && program.path.isVec4))
        return;
    if (sender && sender->promotedConstants.count != 0)
        ChooseForPayload(*sender);
    else if ((sender && sender->promotedConstants.isSettled) || !Choose())
        return;
    if (sender)
        Check(SendWithPayload(*sender));
    else
        registers_[0] = registers_[1] = NewRegister();
    if (Ok(Status()))
        CPass::VisitProgram();
    if (!sender && Changes() != 0 && Ok(Status()))
        Check(LoadAtEntry());
}

// What computes the other value can compare it with zero by itself, as long as that can be seen.
bool CPromoteConstantsPass::ComparesWithZero(const CIRInstruction& ir, uint32_t source)
{
    return ir.IsCompare() && ir.Source(source).isImmediate && ir.Source(source).Immediate() == 0;
}

bool CPromoteConstantsPass::TakesOperand(const CIRInstruction& ir, uint32_t source) const
{
    return program.options[CompileOption::PromoteArithmeticConstants] && ir.Source(source).isImmediate &&
           ir.Source(source).packing == Packing::Dword && IsCommonArithmetic(ir.opcode) &&
           ir.AllDestinationCount() == 1 && MayReadElement(ir, source, 0, ReplicateSwizzle(0));
}

// --- Which constants

ErrorCode CPromoteConstantsPass::CountUses(const CIRInstruction& ir)
{
    if (LoadsOneConstant(ir))
        return CountUse(ir.Source(0).Immediate(), false);
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
        if (!TakesOperand(ir, i))
            continue;
        else if (ComparesWithZero(ir, i))
            ++comparesWithZero_;
        else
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

bool CPromoteConstantsPass::Choose()
{
    for (const RefPtr<CIRFunction>& function : program.functions)
        for (const CBasicBlock& block : function->flowGraph->Blocks())
            for (const CIRInstruction& ir : block.Instructions())
                if (!Check(CountUses(ir)))
                    return false;
    if (const uint32_t* zero = places_.Find(0))
        found_[*zero].uses += comparesWithZero_;
    const uint32_t fewest = std::max(program.options[CompileOption::ConstantPromotionMinimum], 1u);
    for (; chosenCount_ < kMostConstants && !found_.Empty(); ++chosenCount_) {
        Constant& most = *std::ranges::max_element(found_, {}, &Constant::uses);
        if (most.uses < fewest)
            break;
        chosen_[chosenCount_] = most;
        most.uses = 0;
    }
    return chosenCount_ != 0;
}

std::optional<CPromoteConstantsPass::Choice> CPromoteConstantsPass::FindChoice(uint32_t value,
                                                                               bool mayNegate) const
{
    // In threads with one object, each name stands for its half of the register alone.
    const uint32_t elements =
        program.path.isVec4 && program.path.simdMode == 4 ? kChannelCount : kMostConstants;
    for (const uint32_t sign : {0u, kFloatSign})
        for (uint32_t i = 0; i < chosenCount_ && (sign == 0 || mayNegate); ++i)
            if (chosen_[i].value == (value ^ sign))
                return Choice{registers_[i / kChannelCount], static_cast<uint8_t>(i % elements), sign != 0};
    return {};
}

// --- The instructions that read them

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
        if (!Check(PropagateRegisterIntoUses(reg, choice->reg, choice->element, program.path.isVec4,
                                             allReplaced)))
            return false;
        if (allReplaced)
            Remove(ir);
        return allReplaced || chains.CountUses(reg) != uses;
    }
    bool changed = false;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i) {
        const std::optional<Choice> choice = TakesOperand(ir, i) && !ComparesWithZero(ir, i)
                                                 ? FindChoice(ir.Source(i).Immediate(), MayNegate(ir, i))
                                                 : std::nullopt;
        if (!choice)
            continue;
        if (program.path.isVec4)
            ir.SetSourceQuad(i, choice->reg, choice->element, true);
        else
            ir.SetSourceElement(i, choice->reg, choice->element);
        ir.Source(i).negate = choice->negate;
        changed = Check(chains.AddUse(choice->reg, ir));
    }
    return changed;
}

// --- Where they come from

// The shader, if its client sends constants that the program did not ask for. They come from the end of its
// own table, as far as the client's list of them reaches.
SShaderILState* CPromoteConstantsPass::FindSender() const
{
    constexpr uint32_t kMostRegisters = 16, kMostOwnRows = kGatheredRows - kMostConstants / kChannelCount;
    const SCompileSubject& subject = program.subject;
    SShaderILState* shader = program.path.shader;
    if (!shader || !program.path.bindings || subject.client != COMPILER_CLIENT_TYPE::Direct3D10 ||
        subject.stage == SHADER_TYPE::Hull || subject.stage == SHADER_TYPE::Compute)
        return nullptr;
    if (shader->promotedConstants.count == 0 &&
        (shader->immediateConstants.Size() > kMostOwnRows * kChannelCount ||
         program.path.bindings->Layout().immediateConstantSlot >= kGatheredBuffers))
        return nullptr;
    const CShaderFiniteDecl& constants = *shader->constantRegisters;
    return constants.GetCount() == 0 || constants.GetMaxNumber() + 1 < kMostRegisters ? shader : nullptr;
}

void CPromoteConstantsPass::ChooseForPayload(SShaderILState& shader)
{
    const SPromotedConstants& promoted = shader.promotedConstants;
    for (; chosenCount_ < promoted.count; ++chosenCount_)
        chosen_[chosenCount_].value = shader.immediateConstants[promoted.firstImmediate + chosenCount_];
}

ErrorCode CPromoteConstantsPass::SendWithPayload(SShaderILState& shader)
{
    SPromotedConstants& promoted = shader.promotedConstants;
    if (promoted.count != 0)
        return DeclareInPayload(promoted.firstRegister);

    // A register of the thread holds two of the client's. The promoted constants begin a new one.
    const CShaderFiniteDecl& constants = *shader.constantRegisters;
    const uint32_t firstRegister = constants.GetCount() ? (constants.GetMaxNumber() + 2) & ~1u : 0;
    const uint32_t firstImmediate = shader.immediateConstants.Size();
    uint32_t values[kMostConstants] = {}; // buffers have whole rows
    for (uint32_t i = 0; i < chosenCount_; ++i)
        values[i] = chosen_[i].value;
    const uint32_t count = chosenCount_ > kChannelCount ? 2 * kChannelCount : kChannelCount;
    const SShaderInputDescriptor& bindings = *program.path.bindings;
    ErrorCode status = firstImmediate == 0 ? shader.DeclareImmediateConstants(bindings, count, values)
                                           : shader.AppendImmediateConstants(count, values);
    for (uint32_t i = 0; i < chosenCount_ && Ok(status); ++i) {
        const uint32_t place = firstImmediate + i;
        status = shader.pushedConstants.AddEntry({.buffer = bindings.Layout().immediateConstantSlot,
                                                  .row = place / kChannelCount,
                                                  .component = place % kChannelCount},
                                                 firstRegister + i / kChannelCount, i % kChannelCount, 1);
    }
    if (!Ok(status))
        return status;
    promoted = {.firstImmediate = firstImmediate, .firstRegister = firstRegister, .count = chosenCount_};
    return DeclareInPayload(firstRegister);
}

ErrorCode CPromoteConstantsPass::DeclareInPayload(uint32_t firstConstant)
{
    const bool isVec4 = program.path.isVec4;
    const PayloadKind kind = ConstantKindOf(program.subject.stage, isVec4);
    ErrorCode status = ErrorCode::Success;
    for (uint32_t i = 0; i < 2; ++i) {
        if (i > 0 && !isVec4) {
            registers_[i] = registers_[0];
            break;
        }
        registers_[i] = NewRegister();
        CIRInstruction* declaration =
            program.context->DeclareSpecialRegister(status, {kind, firstConstant + i}, registers_[i]);
        if (declaration)
            Merge(status, chains.Register(*declaration));
    }
    return status;
}

ErrorCode CPromoteConstantsPass::LoadAtEntry()
{
    CBasicBlock& entry = *program.functions[0]->flowGraph->entry;
    RefPtr<CIRInstruction> load =
        CreateInstruction(program.home, ScalarConstantVector, kMostConstants, {.sources = chosenCount_});
    if (load) {
        load->noMask = true;
        load->uniformity = kVarying;
        load->Destination(0).reg = registers_[0];
        for (uint32_t i = 0; i < chosenCount_; ++i)
            load->Source(i).MakeImmediate(chosen_[i].value);
    }
    return entry.InsertInstructionBefore(entry.FindFirstNonLeadingInstruction(true), std::move(load));
}

} // namespace OXA
