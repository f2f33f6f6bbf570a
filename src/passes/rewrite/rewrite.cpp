#include "passes/rewrite/rewrite.h"

#include "ir/program/translation_context.h"
#include "passes/rewrite/rules.h"

#include <algorithm>

namespace OXA {

constexpr CompileOption kNoOption{kCompileOptionCount};

struct SFoldingRule
{
    RewriteRule* apply;
    IROpcode first;
    IROpcode last;
    uint8_t rounds;
    bool mayBeInexact; // and then leaves those alone that must stay as they are
    CompileOption options[3] = {kNoOption, kNoOption, kNoOption}; // all of them
};

namespace {

using enum IROpcode;
using enum CompileOption;

constexpr uint8_t kFirst = 1 << static_cast<uint8_t>(FoldingRound::First);
constexpr uint8_t kSecond = 1 << static_cast<uint8_t>(FoldingRound::Second);
constexpr uint8_t kLast = 1 << static_cast<uint8_t>(FoldingRound::Last);
constexpr uint8_t kEarly = kFirst | kSecond;
constexpr uint8_t kEvery = kEarly | kLast;

// For each opcode the first rule that finds something wins.
// clang-format off
constexpr SFoldingRule kRules[] = {
    {FactorCommonMultiplier, ScalarMultiplyAdd,   ScalarMultiplyAdd,   kEarly,  true,  {FactorMultipliers}},
    {FormDivision,           ScalarMultiply,      ScalarMultiply,      kSecond, true,  {FormDivisions, IgnoreNonFinite, ChangeRounding}},
    {FoldRepeatedAddend,     ScalarAdd,           ScalarAdd,           kEarly,  true,  {FoldRepeatedAddends, ChangeRounding}},
    {CompareWithoutSquare,   ScalarCompare,       ScalarCompare,       kEarly,  true,  {SimplifyCompares}},
    {SelectByZeroCompare,    ScalarSelect,        ScalarSelect,        kEarly,  false, {FuseZeroCompares}},
    {LowerIntegerMove,       ScalarMove,          ScalarMove,          kEarly,  false, {FoldRawMoves}},
    {LowerConversion,        ScalarU32ToS32,      ScalarU8ToU16,       kEarly,  false, {FoldRawMoves}},
    {ForwardIndexedRead,     ScalarIndexedRead,   ScalarIndexedRead,   kEvery,  false},
    {ForwardChannelRead,     ChannelRead,         ChannelRead,         kEarly,  false, {ForwardIndexedReads}},
    {MergeElementMoves,      BroadcastElement,    BroadcastElement,    kEarly,  false, {ForwardMoveComponents}},
    {RemoveByteExtract,      UnpackByteLowest,    UnpackByteLowest,    kEvery,  false, {TrackRegisterValues}},
    {ForwardUniformMerge,    Phi,           Phi,           kEvery,  false},
};
// clang-format on

// A block whose rules keep finding something is left after as many rounds.
constexpr uint32_t kMostVisits = 200;

} // namespace

// --- The walk

void CRewritePass::SelectRules()
{
    const auto isOn = [this](CompileOption option) {
        return option == kNoOption || program.options[option] != 0;
    };
    for (const SFoldingRule& rule : kRules)
        if ((rule.rounds >> static_cast<uint8_t>(round_) & 1) && std::ranges::all_of(rule.options, isOn))
            Check(rules_.PushBack(&rule));
}

void CRewritePass::VisitProgram()
{
    SelectRules();
    if (Check(pinned_.Resize(chains.DefinitionCount())))
        CTidyPass::VisitProgram();
}

void CRewritePass::VisitFunction(CIRFunction& function)
{
    if (Check(PinDefinitions(*function.flowGraph)))
        CPass::VisitFunction(function);
}

void CRewritePass::VisitBlock(CBasicBlock& block)
{
    uint32_t visits = 0;
    block_ = &block;
    do {
        revisitsBlock_ = false;
        FoldBlock(block);
        block.PurgeRemovedInstructions();
    } while (revisitsBlock_ && ++visits <= kMostVisits && Ok(Status()));
}

// What is removed from the block stays in its place until the walk is over, so that rules may remove any
// instruction.
void CRewritePass::FoldBlock(CBasicBlock& block)
{
    for (CIRInstruction* ir = block.Instructions().First(); ir; ir = ir->next)
        for (uint32_t visits = 0; !ir->removed && visits < kMostVisits && Visit(*ir); ++visits)
            if (!Ok(Status()))
                return;
}

bool CRewritePass::Visit(CIRInstruction& ir)
{
    for (const SFoldingRule* rule : rules_)
        if (ir.opcode >= rule->first && ir.opcode <= rule->last && (!rule->mayBeInexact || MayRewrite(ir)) &&
            rule->apply(*this, ir)) {
            CountChange();
            return true;
        }
    return false;
}

// --- What keeps its value

bool CRewritePass::MayRewrite(const CIRInstruction& ir) const
{
    return !ir.precise && std::ranges::none_of(ir.AllDestinations(), [this](const SIRDestination& result) {
        return result.IsRegister() && pinned_.Test(result.reg);
    });
}

// Some messages want a value exactly as the program computes it, and with it all that it comes from and the
// branches that lead there.
ErrorCode CRewritePass::PinDefinitions(const CFlowGraph& graph)
{
    Array<const CIRInstruction*> waiting;
    ErrorCode status = ErrorCode::Success;
    const auto pin = [&](const SIRSource& source) {
        if (!source.IsRegister() || pinned_.Test(source.reg))
            return;
        Merge(status, pinned_.Set(source.reg));
        if (const CIRInstruction* definition = chains.Definition(source.reg); definition && definition->block)
            Merge(status, waiting.PushBack(definition));
    };
    pinned_.ClearAll();
    for (const CBasicBlock& block : graph.Blocks())
        for (const CIRInstruction& ir : block.Instructions())
            for (uint32_t i = 0; ir.MustKeep() && i < ir.AllSourceCount(); ++i)
                if (ir.IsIndexMarked(i))
                    pin(ir.Source(i));
    while (!waiting.Empty() && Ok(status)) {
        const CIRInstruction& ir = *waiting.Back();
        waiting.PopBack();
        std::ranges::for_each(ir.AllSources(), pin);
        const CBasicBlock* dominator = ir.block->ImmediateDominator();
        const CIRInstruction* branch = dominator ? dominator->Instructions().Last() : nullptr;
        if (branch && branch->opcode == If)
            std::ranges::for_each(branch->AllSources(), pin);
    }
    return status;
}

// --- For the rules

bool CRewritePass::InsertBefore(CIRInstruction& place, RefPtr<CIRInstruction> added)
{
    return Check(place.block->InsertInstructionBefore(&place, std::move(added)));
}

bool CRewritePass::InsertAfter(CIRInstruction& place, RefPtr<CIRInstruction> added)
{
    return Check(place.block->InsertInstructionAfter(place, std::move(added)));
}

bool CRewritePass::Replace(CIRInstruction& ir, RefPtr<CIRInstruction> replacement)
{
    if (!InsertAfter(ir, std::move(replacement)))
        return false;
    Remove(ir);
    return true;
}

void CRewritePass::Remove(CIRInstruction& ir)
{
    if (ir.block != block_)
        return ir.block->RemoveInstruction(ir);
    chains.Unregister(ir);
    ir.removed = true;
}

bool CRewritePass::Rename(uint32_t oldRegister, uint32_t newRegister)
{
    return Check(chains.ReplaceRegister(oldRegister, newRegister));
}

void CRewritePass::SetSource(CIRInstruction& ir, uint32_t index, const SIRSource& source)
{
    chains.EndUseOfSource(ir, index);
    ir.Source(index) = source;
    if (source.IsRegister())
        Check(chains.AddUse(source.reg, ir));
}

uint32_t CRewritePass::NewRegister(uint32_t count) { return program.NewRegister(count); }

// One value arrives, whatever the way.
bool ForwardUniformMerge(CRewritePass& pass, CIRInstruction& merge)
{
    const uint32_t reg = merge.Source(0).reg;
    const auto isSame = [reg](const SIRSource& source) { return source.IsRegister(reg); };
    if (merge.Destination(0).reg == reg || !std::ranges::all_of(merge.Sources(), isSame) ||
        !pass.Rename(merge.Destination(0).reg, reg))
        return false;
    pass.Remove(merge);
    return true;
}

} // namespace OXA
