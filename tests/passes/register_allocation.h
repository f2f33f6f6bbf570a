// A program on its way through the register allocators, as the pipeline sends it, and programs that want runs
// of registers.
#pragma once

#include "ir/program/translation_context.h"
#include "passes/analysis/lifetimes.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/coloring/graph_coloring.h"
#include "passes/regalloc/link_blocks.h"
#include "passes/regalloc/renumbering.h"
#include "passes/regalloc/scan/isolate_phis.h"
#include "passes/regalloc/scan/linear_scan.h"
#include "passes/schedule/schedule_blocks.h"
#include "shared/allocation_checker.h"
#include "shared/compile_host.h"
#include "shared/draws.h"
#include "shared/ir_program_text.h"

#include <algorithm>

namespace OXA::TestTools {

// Takes a program as text through the passes that come before register allocation, runs one or
// both allocators on it and has a checker look at the outcome. A caller builds an Allocation,
// declares payload registers where the program reads them, and calls Run, which prepares the
// program itself unless Schedule has done so before. The linear scan falls back on graph coloring
// when it finds no places, so both ways end at the same check. WidePrograms writes random text for
// such runs, with many values that need neighbouring registers.
enum class Allocator
{
    GraphColoring,
    LinearScan, // and the other one where that gives up
};

struct Allocation
{
    Allocation(const std::string& text, bool isVec4, uint32_t simdMode = 8,
               RenderCoreFamily family = RenderCoreFamily::FamC, const SHardwareFlags& hardware = {})
        : program(text, family, hardware),
          context(MakeRef<CTranslationContext>(SRegisterCounts{}, simdMode == 16 ? 2u : 1u))
    {
        // The program points to the context and the context to the host beside it, so an
        // Allocation has to stay where it was built for as long as passes run on it.
        program->context = context.Get();
        context->Attach(program->home, program->declarations);
        context->host = &host;
        program->path = {.isVec4 = isVec4, .hasHalfRegisters = isVec4 && simdMode == 4, .simdMode = simdMode};
        using enum CompileOption;
        // These nine go to both allocators through Run. The program has a separate set of options,
        // which Schedule changes, so an allocator option set there would not arrive here.
        for (const CompileOption option :
             {CoalesceCopies, CoalesceMoves, CoalesceTypedMoves, CoalesceSplits, CoalesceJoins, BalanceBanks,
              RotateRegisters, LinkBlocks, SpillConstants})
            options[option] = 1;
    }
    // What arrives in the thread's payload.
    void Declare(PayloadKind kind, uint32_t reg, uint32_t span = 1)
    {
        ErrorCode status = ErrorCode::Success;
        context->DeclareSpecialRegister(status, {kind, 0, 0}, reg, span);
        EXPECT_TRUE(Ok(status));
    }
    // What the pipeline does ahead.
    void Prepare()
    {
        Analyze();
        EXPECT_TRUE(Ok(RunPass<CIsolatePhisPass>(*program, 128u)));
    }
    void Analyze()
    {
        ForEachRegisterOperand(*program, [this](const SIROperand& operand) {
            // The text names its registers itself, so the context learns of them here: an operand
            // r20..21 raises the count to 20 + 2 = 22. The lifetimes are sized by this bound,
            // which is why it comes first.
            context->registers.used = std::max(context->registers.used, operand.reg + operand.span);
        });
        EXPECT_TRUE(Ok(program.EnableChains()));
        ForEachFunction(*program,
                        [](CIRFunction& function) { EXPECT_TRUE(Ok(function.flowGraph->ComputeTrees())); });
        // The trees were computed directly just now, so the mark that they are valid is set by
        // hand for what follows.
        program->valid.dominators = true;
        EXPECT_TRUE(Ok(FindLifetimes(*program, {.count = context->registers.Bound()})));
        EXPECT_TRUE(Ok(RunPass<CLinkBlocksPass>(*program)));
    }
    // Returns the number of blocks that changed.
    uint32_t Schedule()
    {
        program->options[CompileOption::SchedulePressure] = 1;
        Prepare();
        // Tells a later Run that the phis are isolated already, so that it doesn't prepare the
        // program a second time.
        areApart = true;
        program->simdWidth = 8;
        // Prepare found lifetimes before it isolated the phis. They are found again for the
        // program as it is now, since the scheduler weighs pressure by them.
        EXPECT_TRUE(Ok(FindLifetimes(*program, {.count = context->registers.Bound()})));
        CScheduleBlocksPass pass(*program, 24);
        EXPECT_TRUE(Ok(pass.Run()));
        return pass.Changes();
    }
    // False when the program needs more registers and may not use memory.
    bool Run(const SRegisterBudget& budget, Allocator allocator)
    {
        // Built before the preparation and the allocators change the program, since it is asked
        // about the result at the end.
        AllocationChecker checker(*program);
        if (!areApart)
            Prepare();
        if (allocator == Allocator::LinearScan) {
            CLinearScanRegisterPass pass(*program, budget, options);
            EXPECT_TRUE(Ok(pass.Run()));
            // The program has to wait for registers exactly when the scan gave up. Otherwise the
            // coloring below would start from a wrong state.
            EXPECT_EQ(program->awaitsRegisters, !pass.hasPlaces);
            isScanned = pass.hasPlaces;
        }
        // Reached by GraphColoring, for which the flag stays false, and by a scan without places.
        if (!isScanned) {
            CGraphColoringRegisterPass pass(*program, budget, options);
            EXPECT_TRUE(Ok(pass.Run()));
            EXPECT_EQ(program->awaitsRegisters, pass.overBudget);
            // Without an allocation there is nothing to check, so this leaves ahead of the
            // checker.
            if (pass.overBudget)
                return false;
        }
        checker.Check(*program, {budget.registers, budget.extraRegisters});
        return true;
    }

    IRProgramText program;
    CompileHost host;
    RefPtr<CTranslationContext> context;
    SCompileOptions options;
    bool isScanned = false; // by the fast allocator
    bool areApart = false;  // the phis
};

// Programs of one block that name runs of registers: joins and splits, values of 16 channels, messages, old
// values of predicated instructions, and flags that are needed much later.
class WidePrograms : Draws
{
public:
    explicit WidePrograms(uint32_t seed) : Draws(seed) {}

    std::string Run()
    {
        // Any and AnyFlag need something to choose from, so four values and one flag exist before
        // the first random operation.
        for (uint32_t i = 0; i < 4; ++i)
            Line("ChannelIndex " + Define(1) + " =");
        Line("ScalarCompareU32 ; " + Flag() + " = " + Any(1) + ", 3 {less}");
        for (uint32_t i = 0; i < 80; ++i)
            Operation();
        // One recent value of each width stays in use up to here. A width that no join or wide
        // operation has defined is left out.
        for (uint32_t span = 1; span <= 4; ++span)
            if (!values_[span].empty())
                Line("KeepAlive = " + Any(span));
        // The last message needs five neighbouring registers at once, more than any value before
        // it.
        Line("Vec4StageWrite " + Define(5) + " = r0, " + Any(1) + ", " + Any(1) + ", " + Any(1) + ", " +
             Any(1));
        return text_;
    }

private:
    void Line(const std::string& line) { text_ += line + "\n"; }
    static std::string Name(uint32_t value, uint32_t span)
    {
        // A value 40 of three registers is r40..42, and one of a single register just r40.
        return "r" + std::to_string(value) + (span > 1 ? ".." + std::to_string(value + span - 1) : "");
    }
    std::string Define(uint32_t span)
    {
        // Names are ten apart, so runs of up to five registers can't overlap: after r10 comes
        // r20..24, then r30. The first is r10, which leaves r0 to the messages that read it.
        names_ += 10;
        values_[span].push_back(names_);
        return Name(names_, span);
    }
    std::string Any(uint32_t span)
    {
        const std::vector<uint32_t>& values = values_[span];
        // Chooses among the nine newest values at most, so older ones fall out of use and free
        // their registers. There must be one at least, or the index would wrap around.
        return Name(
            values[values.size() - 1 - Below(static_cast<uint32_t>(std::min<size_t>(values.size(), 9)))],
            span);
    }
    std::string Flag()
    {
        flags_.push_back(names_ += 10);
        return Name(names_, 1);
    }
    // Flags are drawn from all so far, not just the newest, which makes some of them live across
    // much of the program.
    std::string AnyFlag() { return Name(flags_[Below(static_cast<uint32_t>(flags_.size()))], 1); }
    // The operands are chosen before the result, which is none of them.
    void Compute(const std::string& opcode, uint32_t span, const std::string& sources)
    {
        Line(opcode + " " + Define(span) + " = " + sources);
    }

    void Operation()
    {
        // Two to four registers for a join or a split. It is drawn for the other operations too,
        // which ignore it.
        const uint32_t parts = 2 + Below(3);
        switch (Below(9)) {
        case 0: {
            std::string sources = Any(1);
            for (uint32_t i = 1; i < parts; ++i)
                sources += ", " + Any(1);
            return Compute("RegisterJoin", parts, sources);
        }
        case 1: {
            // No value of this width exists yet, so nothing is written, and a program may have
            // fewer than 80 operations.
            if (values_[parts].empty())
                return;
            const std::string whole = Any(parts);
            // The parts get names that are not neighbours, such as r50, r60 and r70 for a whole
            // r20..22, so the allocator has to bring them together if it wants to save the copies.
            std::string results = Define(1);
            for (uint32_t i = 1; i < parts; ++i)
                results += ", " + Define(1);
            return Line("RegisterSplit " + results + " = " + whole);
        }
        case 2:
            return values_[2].empty() ? void() : Compute("ScalarXor(16)", 2, Any(2) + ", " + Any(2));
        case 3:
            // The old operand is what channels keep where the flag is false, so the result depends
            // on a third value besides the two summands.
            return Compute("ScalarAddS32", 1,
                           Any(1) + ", " + Any(1) + ", old " + Any(1) + "; " + AnyFlag() + " {predicated}");
        case 4: {
            const std::string sources = Any(1) + ", 7 {less}";
            return Line("ScalarCompareU32 ; " + Flag() + " = " + sources);
        }
        case 5:
            return Compute("FlagToInteger", 1, "; " + AnyFlag());
        case 6: {
            const std::string sources = "r0, " + Any(1) + ", " + Any(1);
            // The name is used up but not entered in values_, so no later operation reads these
            // three registers, although the message still needs room for them.
            names_ += 10;
            return Line("Vec4StageWrite " + Name(names_, 3) + " = " + sources);
        }
        case 7:
            return Compute("RegisterMove", 1, Any(1));
        default:
            return Compute("ScalarAddS32", 1, Any(1) + ", " + Any(1));
        }
    }

    std::string text_;
    uint32_t names_ = 0;
    // The index is the width itself, so element 0 stays unused and 5 is the widest.
    std::vector<uint32_t> values_[6]; // by registers that they take
    std::vector<uint32_t> flags_;
};

} // namespace OXA::TestTools
