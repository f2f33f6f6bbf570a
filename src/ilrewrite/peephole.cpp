/*
 * Rewrites each function in one pass from its old instruction list into a new one. At each
 * position the rules that are on and fit the opcode are tried in table order until one takes care
 * of instructions; if none does, the instruction moves over as it is. Position and predecessor
 * start afresh with each function, while the counts of readers cover the whole shader and are
 * taken only when a rule first asks for them.
 */
#include "ilrewrite/peephole.h"

#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"

#include <array>
#include <bit>
#include <iterator>
#include <utility>

namespace OXA {
namespace {

using Control = CompileControl;
using Op = ILOpcode;
using Rewriter = PeepholeRewriter;

// More than the hardware has registers: what lies beyond counts as read often.
constexpr uint32_t kCountedTemporaries = 1u << 16;

uint32_t CountFunctions(SShaderILState& program, ILFunctionKind kind)
{
    const RefPtr<CShaderILFunctionList>& list = program.FunctionsOf(kind);
    return list ? list->Size() : 0;
}

} // namespace

// The place in this table is the bit of the rule in every mask, and lower bits have their turn
// first. Moving an entry therefore changes which rule wins where two begin with the same opcode,
// as DiscardUnderIf and BreakUnderIf do.
constexpr PeepholeRewriter::Rule PeepholeRewriter::kRules[] = {
    {Control::FuseMultiplyAdds, &Rewriter::FuseMultiplyAdd, {Op::MultiplyFloat}, Rounding::Changes},
    {Control::MovesToSelect, &Rewriter::MovesToSelect, {Op::CompareFloat, Op::CompareSelectFloat}},
    {Control::DecideConditionalMoves, &Rewriter::DecideConditionalMove, {Op::ConditionalMove}},
    {{}, &Rewriter::DropIdleMove, {Op::Move}},
    {Control::MergeStructuredLoads, &Rewriter::MergeStructuredLoads, {Op::LoadStructured}},
    {Control::MergeExponents, &Rewriter::MergeExponents, {Op::ExponentBase2, Op::LogarithmBase2}},
    {Control::SelectToMinMax, &Rewriter::SelectToMinMax, {Op::CompareSelectFloat}},
    {Control::DiscardUnderIf, &Rewriter::DiscardUnderIf, {Op::If}},
    {Control::BreakUnderIf, &Rewriter::BreakUnderIf, {Op::If}},
    {Control::MoveToMinMax, &Rewriter::MoveToMinMax, {Op::CompareFloat}},
    {{}, &Rewriter::MergeContinues, {Op::Continue}},
    {Control::ContinueBeforeBreak, &Rewriter::ContinueBeforeBreak, {Op::ContinueConditional}},
    {Control::KeepMovesAtReturns,
     &Rewriter::KeepMoveAtReturn,
     {Op::Move, Op::MoveInt, Op::MoveUInt, Op::MoveFloat, Op::MoveDouble, Op::MoveInt64}},
    {{}, &Rewriter::LoopHeadSelects, {Op::CompareSelectInt}},
};

uint32_t PeepholeRewriter::FindRules(ILOpcode opcode)
{
    // Turns the table around while compiling, from rules with opcodes to opcodes with rules:
    // Op::If gets bits 7 and 8, that is 0x180. A seventeenth rule would need a wider element type.
    static constexpr auto kRulesOf = [] {
        std::array<uint16_t, kILOpcodeCount> rules = {};
        static_assert(std::size(kRules) <= 16);
        for (uint32_t rule = 0; rule < std::size(kRules); ++rule)
            for (const ILOpcode first : kRules[rule].opcodes)
                if (first != ILOpcode::None)
                    rules[static_cast<uint32_t>(first)] |= 1u << rule;
        return rules;
    }();
    const auto index = static_cast<uint32_t>(opcode);
    return index < kILOpcodeCount ? kRulesOf[index] : 0;
}

// A precise compilation, an invariant output or a ban on refactoring is each enough to turn off
// the rules that change rounding.
PeepholeRewriter::PeepholeRewriter(SShaderILState& shader, const SCompileControls& controls, bool isPrecise)
    : shader_(shader), controls_(controls),
      mayRound_(!isPrecise && !shader.hasInvariantOutput && !shader.forbidsRefactoring),
      keepsMovesAtReturns_(CountFunctions(shader, ILFunctionKind::Main) > 1 ||
                           CountFunctions(shader, ILFunctionKind::Shared) > 0)
{
}

bool PeepholeRewriter::IsOn(const Rule& rule) const
{
    // An invariant output keeps this rule off even where its control is on.
    if (rule.control == Control::ContinueBeforeBreak && shader_.hasInvariantOutput)
        return false;
    return (!rule.control || controls_[*rule.control]) && (rule.rounding == Rounding::Stays || mayRound_);
}

void PeepholeRewriter::Run(CShaderInstructionList& program, CILEmitter& emit)
{
    uint32_t on = 0;
    for (uint32_t rule = 0; rule < std::size(kRules); ++rule)
        on |= IsOn(kRules[rule]) ? 1u << rule : 0;

    program_ = &program;
    size_ = program.GetInstructionCount();
    previous_ = ILOpcode::None;
    for (at_ = 0; at_ < size_ && emit;) {
        uint32_t done = 0;
        const ILOpcode opcode = At(0).GetHeader().opcode;
        for (uint32_t left = on; done == 0 && (left &= FindRules(At(0).GetHeader().opcode)) != 0;) {
            const int rule = std::countr_zero(left);
            emit.InPlaceOf(At(0));
            done = (this->*kRules[rule].body)(emit);
            // Starts again from all rules that are on, not from those left for the old opcode, but
            // only behind the one just tried, so the search ends. Should rule 2 leave a Move in
            // place of a ConditionalMove, rules 3 and 12 can still have their turn.
            left = on & ~0u << (rule + 1); // it may have made another instruction of it
        }
        if (done == 0) {
            emit.Move(program, at_);
            done = 1;
        }
        // This is the opcode from before the rules ran. After a longer step it is None, so
        // LoopHeadSelects works only directly behind a Loop that was passed on its own.
        previous_ = done == 1 ? opcode : ILOpcode::None;
        at_ += done;
    }
}

// Goes by the opcode alone: unlike Is, it also accepts a move under a predicate.
bool PeepholeRewriter::IsMove(uint32_t distance) const
{
    return Has(distance) && OXA::IsMove(At(distance).GetHeader().opcode);
}

// Few programs have a sequence for which this matters.
bool PeepholeRewriter::HasOneReader(uint32_t temporary, CILEmitter& emit)
{
    // The flag is set before counting, and later functions use the same counts, which describe the
    // shader as it was at the first question.
    if (!std::exchange(areReadersCounted_, true))
        CountReaders(emit);
    return readers_.Get(temporary) == 1;
}

void PeepholeRewriter::CountReaders(CILEmitter& emit)
{
    const auto visit = [&](const auto& token, int32_t) {
        // Only destinations have a write mask, so writes are not counted.
        if constexpr (!requires { token.writeMask; }) {
            if (token.kind != ILRegister::Temporary || token.number >= kCountedTemporaries)
                return;
            const uint8_t count = readers_.Get(token.number);
            // Stops at 2, since the only question is whether there is exactly one: three reads
            // give 1, 2, 2.
            emit.Check(readers_.SetAt(token.number, count ? 2 : 1));
        }
    };
    const auto count = [&](const CShaderInstructionList& program) {
        for (uint32_t i = 0; i < program.GetInstructionCount(); ++i)
            if (CShaderInstruction* il = program.GetInstruction(i))
                ForEachRegister(*il, visit);
    };
    // The first instructions of the function at hand have moved to its new program.
    count(emit.Program());
    emit.Check(ForEachFunction(shader_, [&](CShaderILFunction& function) {
        const CShaderInstructionList* const program = function.GetInstructions();
        if (program)
            count(*program);
        return SuccessIf(program != nullptr, ErrorCode::OutOfMemory);
    }));
}

ErrorCode PeepholeOptimizeIL(SShaderILState& program, const SCompileControls& controls, bool isPrecise)
{
    PeepholeRewriter rewriter(program, controls, isPrecise);
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            rewriter.Run(old, emit);
        });
    });
}

} // namespace OXA
