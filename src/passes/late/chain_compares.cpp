#include "passes/late/chain_compares.h"

#include "ir/classes/alu/scalar_compare.h"
#include "ir/type_codes.h"
#include "ir/values/operand_edits.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"
#include "passes/late/fold_compares.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

// Each waits for the one before.
constexpr uint32_t kMostConditions = 4;
// Compares move to the end of the chain, and what they read keeps its registers until then.
constexpr uint32_t kFarthest = 32;

} // namespace

bool CChainComparesPass::IsCondition(const CIRInstruction& compare) const
{
    return IsPlainCompare(compare.opcode) && compare.DestinationCount() == 1 &&
           compare.TiedSourceCount() == 0 && !chains.HasUses(compare.ExtraDestination(0).reg);
}

// Finds the compares behind a value that is nothing but their masks, brought together by one operation.
// Nobody else reads these.
bool CChainComparesPass::FindConditions(const SIRSource& tested, const CIRInstruction& test)
{
    conditions_.Clear();
    logic_.Clear();
    const IROpcode operation = DefinitionOf(tested)->opcode;
    SIRSource waiting[kMostConditions] = {tested};
    for (uint32_t count = 1; count != 0;) {
        const SIRSource source = waiting[--count];
        CIRInstruction* const value = ReadsPlainDwords(source) ? DefinitionOf(source) : nullptr;
        if (!value || value->block != test.block || !RunOnSameChannels(*value, test) ||
            value->IsPredicated() || !chains.HasUseCount(source.reg, 1))
            return false;
        if (value->opcode != operation) {
            if (!IsCondition(*value) || !Check(conditions_.PushBack(value)))
                return false;
            continue;
        }
        const bool hasRoom = count + conditions_.Size() + 2 <= kMostConditions;
        if (!hasRoom || value->MustKeep() || value->ExtraDestinationCount() != 0 ||
            value->Source(0).reg == value->Source(1).reg || !Check(logic_.PushBack(value)))
            return false;
        waiting[count++] = value->Source(0);
        waiting[count++] = value->Source(1);
    }
    return true;
}

// Puts the conditions in the order of the code.
bool CChainComparesPass::StandClose(const CIRInstruction& test)
{
    CIRInstruction** end = conditions_.end();
    const CIRInstruction* ir = test.previous;
    for (uint32_t i = 0; i < kFarthest && ir && !ir->MarksBlock() && end != conditions_.begin(); ++i) {
        if (CIRInstruction** const found = std::find(conditions_.begin(), end, ir); found != end)
            std::swap(*found, *--end);
        ir = ir->previous;
    }
    return end == conditions_.begin();
}

bool CChainComparesPass::Visit(CIRInstruction& test)
{
    const std::optional<ZeroTest> zero = FindZeroTest(*this, test);
    const CIRInstruction* const value = zero ? DefinitionOf(zero->value) : nullptr;
    if (!value || (value->opcode != ScalarAnd && value->opcode != ScalarOr) ||
        !AsksForEquality(zero->comparison) || !FindConditions(zero->value, test) || !StandClose(test))
        return false;
    const bool asksForAny = value->opcode == ScalarOr;
    const bool tellsOpposite = zero->comparison == Comparison::Equal;
    if (tellsOpposite && !InvertPredicates(chains, test.ExtraDestination(0).reg))
        return false;
    Chain(test, asksForAny);
    return true;
}

RefPtr<CIRInstruction> CChainComparesPass::CreateLink(const CIRInstruction& condition, uint32_t flag,
                                                      bool asksForAny)
{
    RefPtr<CIRInstruction> link =
        CreateInstruction(condition.home, condition.opcode, condition.width,
                          {.registers = condition.Destination(0).span, .predicated = true});
    if (!link)
        return {};
    RunLike(*link, condition);
    link->uniformity = condition.uniformity;
    link->widthPlan = condition.widthPlan;
    link->SetComparison(condition.GetComparison());
    std::ranges::copy(condition.Sources(), link->Sources().begin());
    link->ExtraSource(0).reg = flag;
    link->SetPredicateInverse(asksForAny, link->SourceCount());
    link->Destination(0).reg = NewRegister(link->Destination(0).span);
    return link;
}

void CChainComparesPass::Chain(CIRInstruction& test, bool asksForAny)
{
    for (CIRInstruction* ir : logic_)
        Remove(*ir);
    CIRInstruction& first = *conditions_[0];
    test.block->MoveInstructionHere(first, &test);
    uint32_t flag = first.ExtraDestination(0).reg;
    for (uint32_t i = 1; i < conditions_.Size(); ++i) {
        const bool isLast = i + 1 == conditions_.Size();
        RefPtr<CIRInstruction> link = CreateLink(*conditions_[i], flag, asksForAny);
        flag = isLast ? test.ExtraDestination(0).reg : NewRegister(first.ExtraDestination(0).span);
        if (link)
            link->ExtraDestination(0).reg = flag;
        Remove(*conditions_[i]);
        if (!(isLast ? Replace(test, std::move(link)) : InsertBefore(test, std::move(link))))
            return;
    }
}

} // namespace OXA
