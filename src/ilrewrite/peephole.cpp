#include "ilrewrite/peephole.h"

#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"

#include <iterator>

namespace OXA {
namespace {

// More than the hardware has registers: what lies beyond counts as read often.
constexpr uint32_t kCountedTemporaries = 1u << 16;

uint32_t CountFunctions(SShaderILState& program, ILFunctionKind kind)
{
    const RefPtr<CShaderILFunctionList>& list = program.FunctionsOf(kind);
    return list ? list->Size() : 0;
}

} // namespace

constexpr PeepholeRewriter::Rule PeepholeRewriter::kRules[] = {
    {CompileControl::FuseMultiplyAdds, &PeepholeRewriter::FuseMultiplyAdd, Rounding::Changes},
    {CompileControl::MovesToSelect, &PeepholeRewriter::MovesToSelect},
    {CompileControl::DecideConditionalMoves, &PeepholeRewriter::DecideConditionalMove},
    {{}, &PeepholeRewriter::DropIdleMove},
    {CompileControl::MergeStructuredLoads, &PeepholeRewriter::MergeStructuredLoads},
    {CompileControl::MergeExponents, &PeepholeRewriter::MergeExponents},
    {CompileControl::SelectToMinMax, &PeepholeRewriter::SelectToMinMax},
    {CompileControl::DiscardUnderIf, &PeepholeRewriter::DiscardUnderIf},
    {CompileControl::BreakUnderIf, &PeepholeRewriter::BreakUnderIf},
    {CompileControl::MoveToMinMax, &PeepholeRewriter::MoveToMinMax},
    {{}, &PeepholeRewriter::MergeContinues},
    {CompileControl::ContinueBeforeBreak, &PeepholeRewriter::ContinueBeforeBreak},
    {CompileControl::KeepMovesAtReturns, &PeepholeRewriter::KeepMoveAtReturn},
    {{}, &PeepholeRewriter::LoopHeadSelects},
};

PeepholeRewriter::PeepholeRewriter(SShaderILState& shader, const SCompileControls& controls, bool isPrecise)
    : shader_(shader), controls_(controls),
      mayRound_(!isPrecise && !shader.hasInvariantOutput && !shader.forbidsRefactoring),
      keepsMovesAtReturns_(CountFunctions(shader, ILFunctionKind::Main) > 1 ||
                           CountFunctions(shader, ILFunctionKind::Shared) > 0)
{
}

bool PeepholeRewriter::IsOn(const Rule& rule) const
{
    if (rule.control == CompileControl::ContinueBeforeBreak && shader_.hasInvariantOutput)
        return false;
    return (!rule.control || controls_[*rule.control]) && (rule.rounding == Rounding::Stays || mayRound_);
}

void PeepholeRewriter::Run(CShaderInstructionList& program, CILEmitter& emit)
{
    RuleBody rules[std::size(kRules)];
    uint32_t ruleCount = 0;
    for (const Rule& rule : kRules)
        if (IsOn(rule))
            rules[ruleCount++] = rule.body;

    program_ = &program;
    size_ = program.GetInstructionCount();
    previous_ = ILOpcode::None;
    for (at_ = 0; at_ < size_ && emit;) {
        emit.InPlaceOf(At(0));
        uint32_t done = 0;
        const ILOpcode opcode = At(0).GetHeader().opcode;
        for (const RuleBody* rule = rules; rule != rules + ruleCount && done == 0; ++rule)
            done = (this->**rule)(emit);
        if (done == 0) {
            emit.Move(program, at_);
            done = 1;
        }
        previous_ = done == 1 ? opcode : ILOpcode::None;
        at_ += done;
    }
}

bool PeepholeRewriter::IsMove(uint32_t distance) const
{
    return Has(distance) && OXA::IsMove(At(distance).GetHeader().opcode);
}

ErrorCode PeepholeRewriter::CountReaders()
{
    return ForEachFunction(shader_, [this](CShaderILFunction& function) {
        return ForEachInstruction(function, [this](CShaderInstruction& il) {
            ErrorCode status = ErrorCode::Success;
            ForEachRegister(il, [&](const auto& token, int32_t) {
                if constexpr (!requires { token.writeMask; }) {
                    if (token.kind != ILRegister::Temporary || token.number >= kCountedTemporaries)
                        return;
                    const uint8_t count = readers_.Get(token.number);
                    Merge(status, readers_.SetAt(token.number, count ? 2 : 1));
                }
            });
            return status;
        });
    });
}

ErrorCode PeepholeOptimizeIL(SShaderILState& program, const SCompileControls& controls, bool isPrecise)
{
    PeepholeRewriter rewriter(program, controls, isPrecise);
    if (program.use.hasFlowControl)
        if (const ErrorCode status = rewriter.CountReaders(); !Ok(status))
            return status;
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            rewriter.Run(old, emit);
        });
    });
}

} // namespace OXA
