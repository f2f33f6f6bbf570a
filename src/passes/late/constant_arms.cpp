#include "passes/late/constant_arms.h"

#include "ir/classes/factories.h"
#include "ir/graph/flow_roles.h"
#include "ir/values/replacement.h"
#include "passes/late/join_loops.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

// Longer ones are left alone.
constexpr uint32_t kLongestArm = 300;

// Fills a register with a constant, or from another register. What serves the whole thread is copied
// whichever channels run, and stays.
bool IsMove(const CIRInstruction& ir)
{
    return (ir.opcode == ScalarLoadImmediate || ir.opcode == ScalarMove || ir.opcode == RegisterMove) &&
           ir.AllSourceCount() == 1 && ir.AllDestinationCount() == 1 && !ir.Destination(0).IsPacked() &&
           !ir.ReadsDeclaredRegisters() && (!ir.noMask || ir.Source(0).isImmediate);
}

// The channels of one of its registers that it writes if only those in the arm run it.
uint32_t FindMaskedFootprint(CIRInstruction& move, uint32_t part)
{
    const bool noMask = move.noMask;
    move.noMask = false;
    const uint32_t footprint = move.GetDestinationFootprint(0, part);
    move.noMask = noMask;
    return footprint;
}

// Whether it may read registers that no operand names, or leads past what stands behind it: of the methods
// that follow a call, only one runs.
bool ReadsUnnamed(const CIRInstruction& ir)
{
    return ir.ReadsDeclaredRegisters() || ir.kind == IRKind::IndexedArray ||
           ir.kind == IRKind::ArrayElementRead || ir.kind == IRKind::RegisterBlockCopy ||
           ir.IsSubroutineInstruction();
}

} // namespace

void CConstantArmsPass::VisitFunction(CIRFunction& function)
{
    blocks_.Clear();
    open_.Clear();
    for (CBasicBlock& block : function.flowGraph->Blocks())
        Check(blocks_.PushBack(&block));
    for (uint32_t i = 0; i < blocks_.Size() && Ok(Status()); ++i) {
        for (CIRInstruction& ir : blocks_[i]->Instructions()) {
            if (!LeadsBlock(ir))
                break;
            if (ir.opcode == EndIf && !open_.Empty())
                Close(open_.PopBack(), i, ir);
        }
        const FlowRole role = RoleOf(blocks_[i]->Instructions().Last());
        if (role == FlowRole::OpensBranch)
            Check(open_.PushBack({i, 0}));
        else if (role == FlowRole::SwitchesArm && !open_.Empty())
            open_.Back().otherwise = i + 1;
    }
}

void CConstantArmsPass::Close(const Branch& branch, uint32_t end, CIRInstruction& endIf)
{
    if (FindMoves({branch.start + 1, end}) && Dissolve(branch, endIf))
        return CountChange();
    if (branch.otherwise == 0)
        return;
    const Arm first = {branch.start + 1, branch.otherwise}, second = {branch.otherwise, end};
    const bool isSecond = FindMoves(second) && IsWrittenIn(first);
    const bool areBlocks = first.end - first.first == 1 && second.end - second.first == 1;
    if (!isSecond && !(areBlocks && FindMoves(first) && IsWrittenIn(second)))
        return;
    CBasicBlock &before = *blocks_[branch.start], &behindFirst = *blocks_[branch.otherwise - 1];
    PutInFront(before);
    RemoveLast(branch.otherwise - 1);
    if (!isSecond) { // the arms change places, for other widths need the edges of the blocks as they are
        CIRInstruction& jump = *before.Instructions().Last();
        jump.SetPredicateInverse(!jump.GetPredicateInverse(), jump.SourceCount());
        if (CIRInstruction* code = blocks_[branch.otherwise]->FindFirstNonLeadingInstruction(false))
            behindFirst.MoveInstructionsFrom(code);
    }
    CountChange();
}

void CConstantArmsPass::RemoveLast(uint32_t block)
{
    blocks_[block]->RemoveInstruction(*blocks_[block]->Instructions().Last());
}

// Without code, a branch goes. A jump runs under its flag, with the constants that are loaded in front of it.
bool CConstantArmsPass::Dissolve(const Branch& branch, CIRInstruction& endIf)
{
    const CIRInstruction& test = *blocks_[branch.start]->Instructions().Last();
    const bool hasOneFlag = test.ExtraSource(0).span == 1;
    const auto mayRun = [&](const CIRInstruction* move) {
        return jump_ && hasOneFlag && !move->noMask && move->Source(0).isImmediate;
    };
    if ((jump_ && branch.otherwise != 0) || !std::ranges::all_of(moves_, mayRun))
        return false;
    for (CIRInstruction* move : moves_)
        RunUnderFlag(*move, move->opcode, test);
    if (jump_) {
        // Execution without channels goes on where it would have gone from the end of the branch.
        jump_->Source(0) = endIf.Source(0);
        RunUnderFlag(*jump_, jump_->opcode == LoopBreak ? LoopBreakConditional : LoopContinueConditional,
                     test);
    }
    if (branch.otherwise != 0)
        RemoveLast(branch.otherwise - 1);
    RemoveLast(branch.start);
    endIf.block->RemoveInstruction(endIf);
    return true;
}

void CConstantArmsPass::RunUnderFlag(CIRInstruction& ir, IROpcode opcode, const CIRInstruction& branch)
{
    const uint32_t registers = ir.DestinationCount() != 0 ? ir.Destination(0).span : 1;
    RefPtr<CIRInstruction> next =
        CreateInstruction(ir.home, opcode, ir.width, {.registers = registers, .predicated = true});
    if (next) {
        RunLike(*next, ir);
        std::ranges::copy(ir.Destinations(), next->Destinations().begin());
        std::ranges::copy(ir.Sources(), next->Sources().begin());
        next->ExtraSource(0) = branch.ExtraSource(0);
        next->SetPredicateInverse(branch.GetPredicateInverse(), next->SourceCount());
    }
    if (Check(ir.block->InsertInstructionBefore(&ir, std::move(next))))
        ir.block->RemoveInstruction(ir);
}

// Whether the arm does nothing but move a few values, and maybe leave the loop or its round.
bool CConstantArmsPass::FindMoves(const Arm& arm)
{
    // The second half of a wide thread has moves of its own.
    const uint32_t most = program.simdWidth > 16 ? 2 * kMostMoves : kMostMoves;
    jump_ = nullptr;
    moves_.Clear();
    filled_.Clear();
    for (uint32_t i = arm.first; i < arm.end; ++i)
        for (CIRInstruction& ir : blocks_[i]->Instructions()) {
            if (ir.kind == IRKind::Label || ir.opcode == Else || !HasCode(ir))
                continue;
            if (!jump_ && (ir.opcode == LoopBreak || ir.opcode == LoopContinue)) {
                jump_ = &ir;
                continue;
            }
            if (jump_ || !IsMove(ir) || moves_.Size() == most || !Check(moves_.PushBack(&ir)))
                return false;
            for (uint32_t part = 0; part < ir.Destination(0).span; ++part) {
                const uint32_t footprint = FindMaskedFootprint(ir, part);
                if (footprint == Footprint::kWhole ||
                    !Check(filled_.PushBack({ir.Destination(0).reg + part, footprint, false})))
                    return false;
            }
        }
    return true;
}

// Whether all channels of an arm write the filled registers before they read them, and no others do.
bool CConstantArmsPass::IsWrittenIn(const Arm& arm)
{
    if (jump_ || filled_.Empty())
        return !jump_;
    uint32_t depth = 0, length = 0;
    for (uint32_t i = arm.first; i < arm.end; ++i)
        for (const CIRInstruction& ir : blocks_[i]->Instructions()) {
            if (ir.kind == IRKind::Label || !HasCode(ir))
                continue;
            const FlowRole role = RoleOf(&ir);
            if (role > FlowRole::ClosesBranch || ++length > kLongestArm || !Follow(ir, depth != 0))
                return false; // channels that leave the arm may need what the registers held
            depth += (role == FlowRole::OpensBranch) - (role == FlowRole::ClosesBranch);
        }
    return std::ranges::all_of(filled_, &Filled::isWritten);
}

bool CConstantArmsPass::Follow(const CIRInstruction& ir, bool isInBranch)
{
    if (ReadsUnnamed(ir))
        return false;
    const bool mayWriteFirst = !isInBranch && !ir.IsPredicated() && !ir.HasPartialWriteMask();
    for (Filled& filled : filled_) {
        const auto names = [&filled](const SIROperand& operand) {
            return operand.IsRegister() && operand.Covers(filled.reg);
        };
        if (!filled.isWritten && std::ranges::any_of(ir.Sources(), names))
            return false;
        for (uint32_t i = 0; i < ir.DestinationCount(); ++i) {
            const SIRDestination& result = ir.Destination(i);
            if (!names(result))
                continue;
            const bool isWhole = mayWriteFirst && !result.IsPacked();
            if (ir.GetDestinationFootprint(i, filled.reg - result.reg) != filled.footprint ||
                !(filled.isWritten || isWhole))
                return false;
            filled.isWritten = true;
        }
    }
    return true;
}

// Right in front of the branch: what joins flags for it overwrites a register that the arms don't need yet.
void CConstantArmsPass::PutInFront(CBasicBlock& before)
{
    for (CIRInstruction* move : moves_) {
        move->noMask = false;
        before.MoveInstructionHere(*move, before.Instructions().Last());
    }
}

} // namespace OXA
