#include "passes/rewrite/rewrite.h"

#include "passes/analysis/exact_sources.h"
#include "passes/rewrite/rules.h"

#include <algorithm>
#include <array>
#include <ranges>

namespace OXA {

// --- Which rules apply

bool CRewritePass::IsOn(const RewriteRule& rule) const
{
    const auto isOn = [this](CompileOption option) {
        return option == kNoOption || program.options[option] != 0;
    };
    return (rule.rounds >> static_cast<uint8_t>(round_) & 1) != 0 && std::ranges::all_of(rule.options, isOn);
}

ErrorCode CRewritePass::IndexRules()
{
    const std::span<const RewriteRule> tables[] = {
        kElementRules, kVec4Rules,    kProductRules, kPowerRules,     kLimitRules,    kIntegerRules,
        kSelectRules,  kCompareRules, kMessageRules, kDwordPartRules, kDataMoveRules,
    };
    if (!Ok(firstRules_.Resize(kIROpcodeCount)))
        return ErrorCode::OutOfMemory;
    // From last to first, for each rule goes in front of those that its opcodes have.
    for (const std::span<const RewriteRule>& table : tables | std::views::reverse)
        for (const RewriteRule& rule : table | std::views::reverse) {
            if (!IsOn(rule))
                continue;
            const auto last = static_cast<uint32_t>(rule.opcodes.last);
            for (auto at = static_cast<uint32_t>(rule.opcodes.first); at <= last; ++at) {
                if (!Ok(rules_.PushBack({&rule, firstRules_[at]})))
                    return ErrorCode::OutOfMemory;
                firstRules_[at] = rules_.Size();
            }
        }
    return ErrorCode::Success;
}

// --- The walk

void CRewritePass::VisitProgram()
{
    if (Check(IndexRules()) && Check(pinned_.Resize(chains.DefinitionCount())) && Check(PinDefinitions()))
        CTidyPass::VisitProgram();
}

void CRewritePass::VisitBlock(CBasicBlock& block)
{
    // Far more than rules find, unless two of them undo one another.
    constexpr uint32_t kMostRewrites = 200; // of an instruction
    rewritesLeft_ = kMostRewrites * block.Instructions().Count();
    CPass::VisitBlock(block);
}

bool CRewritePass::Visit(CIRInstruction& ir)
{
    bool changed = false;
    for (; !ir.removed && rewritesLeft_ != 0 && ApplyRules(ir) && Ok(Status()); --rewritesLeft_)
        changed = true;
    return changed;
}

bool CRewritePass::ApplyRules(CIRInstruction& ir)
{
    const uint32_t first = firstRules_[static_cast<uint32_t>(ir.opcode)];
    if (first == 0)
        return false;
    std::array operands = {IROpcode::None, IROpcode::None, IROpcode::None};
    bool areKnown = false; // many rules don't ask for them, and their instructions are far away
    const auto readsResultOf = [&](IROpcode opcode) {
        for (uint32_t i = 0; !areKnown && i < std::min<uint32_t>(operands.size(), ir.SourceCount()); ++i)
            if (const CIRInstruction* operand = DefinitionOf(ir.Source(i)))
                operands[i] = operand->opcode;
        areKnown = true;
        return std::ranges::find(operands, opcode) != operands.end();
    };
    for (uint32_t i = first; i != 0; i = rules_[i - 1].next) {
        const RewriteRule& rule = *rules_[i - 1].rule;
        const bool hasOperand = rule.operand == IROpcode::None || readsResultOf(rule.operand);
        if (hasOperand && (rule.exactness == Exactness::SameBits || MayRound(ir)) && rule.apply(*this, ir))
            return true;
    }
    return false;
}

// --- What keeps its value

bool CRewritePass::MayRound(const CIRInstruction& ir) const
{
    return !ir.precise && std::ranges::none_of(ir.AllDestinations(), [this](const SIRDestination& result) {
        return result.IsRegister() && pinned_.Test(result.reg);
    });
}

// Some messages want a value exactly as the program computes it, and with it all that it comes from.
ErrorCode CRewritePass::PinDefinitions()
{
    Array<const CIRInstruction*> waiting;
    ErrorCode status = ErrorCode::Success;
    const auto pinRegister = [&](uint32_t reg) {
        if (pinned_.Test(reg))
            return;
        Merge(status, pinned_.Set(reg));
        if (const CIRInstruction* definition = chains.Definition(reg); definition && definition->block)
            Merge(status, waiting.PushBack(definition));
    };
    const auto pin = [&](const SIRSource& source) {
        if (source.IsRegister())
            pinRegister(source.reg);
    };
    ForEachExactSource(program, pin);
    if (waiting.Empty())
        return status;
    // Jumps decide how a pinned value is computed, and how often loops change it. Functions hand their part
    // of it to their callers, where it has another name.
    ForEachFunction(program, [&](const CIRFunction& function) {
        uint32_t name = function.registers.firstOutputName;
        for (auto output = function.registers.outputs.begin(); output != function.registers.outputs.end();
             ++output)
            pinRegister(name++);
        for (const CBasicBlock& block : function.flowGraph->Blocks())
            if (const CIRInstruction* last = block.Instructions().Last(); last && last->IsControlFlow())
                std::ranges::for_each(last->AllSources(), pin);
    });
    while (!waiting.Empty() && Ok(status)) {
        const CIRInstruction& ir = *waiting.Back();
        waiting.PopBack();
        std::ranges::for_each(ir.AllSources(), pin);
    }
    return status;
}

} // namespace OXA
