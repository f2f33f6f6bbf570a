// Replaces short sequences of instructions by shorter ones. Each rule looks at the instructions from one on;
// peephole.cpp has the order of the rules and the walk, the other files have the rules themselves.
#pragma once

#include "il/compile_controls.h"
#include "ilrewrite/emitter.h"

#include <optional>

namespace OXA {

struct SShaderILState;

class PeepholeRewriter
{
public:
    PeepholeRewriter(SShaderILState& shader, const SCompileControls& controls, bool isPrecise);

    void Run(CShaderInstructionList& program, CILEmitter& emit);

private:
    // How many instructions it has taken care of: it keeps, replaces or drops them. After 0 the next rule
    // has its turn; until then the rule may have changed the instruction in place.
    using RuleBody = uint32_t (PeepholeRewriter::*)(CILEmitter& emit);
    enum class Rounding : uint8_t
    {
        Stays,
        Changes,
    };
    struct Rule
    {
        std::optional<CompileControl> control; // none: always on
        RuleBody body;
        ILOpcode opcodes[6]; // one of them begins the sequence
        Rounding rounding = Rounding::Stays;
    };
    static const Rule kRules[];

    bool IsOn(const Rule& rule) const;
    // A bit for each rule whose sequence may begin with the instruction.
    static uint32_t FindRules(ILOpcode opcode);

    // --- peephole_values.cpp
    uint32_t FuseMultiplyAdd(CILEmitter& emit);
    uint32_t MovesToSelect(CILEmitter& emit);
    uint32_t DecideConditionalMove(CILEmitter& emit);
    uint32_t DropIdleMove(CILEmitter& emit);
    uint32_t MergeStructuredLoads(CILEmitter& emit);
    uint32_t MergeExponents(CILEmitter& emit);
    uint32_t SelectToMinMax(CILEmitter& emit);
    uint32_t MoveToMinMax(CILEmitter& emit);
    uint32_t KeepMoveAtReturn(CILEmitter& emit);

    // --- peephole_flow.cpp
    uint32_t DiscardUnderIf(CILEmitter& emit);
    uint32_t BreakUnderIf(CILEmitter& emit);
    uint32_t MergeContinues(CILEmitter& emit);
    uint32_t ContinueBeforeBreak(CILEmitter& emit);
    uint32_t LoopHeadSelects(CILEmitter& emit);

    // An instruction counted from the one that the rules look at.
    CShaderInstruction& At(uint32_t distance) const { return *program_->GetInstruction(at_ + distance); }
    bool Has(uint32_t distance) const { return distance < size_ - at_; }
    // Instructions under a predicate belong to no sequence: some channels leave them out.
    bool Is(uint32_t distance, ILOpcode opcode) const
    {
        return Has(distance) && At(distance).GetHeader().opcode == opcode &&
               !At(distance).GetHeader().hasPredicate;
    }
    bool IsMove(uint32_t distance) const; // of 32-bit channels
    bool HasOneReader(uint32_t temporary, CILEmitter& emit);
    void CountReaders(CILEmitter& emit);

    SShaderILState& shader_;
    const SCompileControls& controls_;
    const bool mayRound_;
    const bool keepsMovesAtReturns_;
    Array<uint8_t> readers_; // by temporary, of the whole shader: 0, 1, or 2 for more
    bool areReadersCounted_ = false;

    CShaderInstructionList* program_ = nullptr;
    uint32_t size_ = 0;
    uint32_t at_ = 0;
    ILOpcode previous_ = ILOpcode::None;
};

} // namespace OXA
