// Threads end early when no pixel is left in them, where enough of the program is still to come.
#include "il/functions.h"
#include "il/opcode_table.h"
#include "il/program.h"
#include "ir/program/scalar_contexts.h"
#include "translate/common/flow_control.h"
#include "translate/scalar/translator.h"
#include "translate/stage/pixel/operations.h"
#include "translate/stage/pixel/outputs.h"

namespace OXA {
namespace {

bool IsDiscard(ILOpcode opcode) { return InfoOf(opcode).Has(ILOpcodeInfo::Discards); }
bool IsStore(ILOpcode opcode) { return InfoOf(opcode).places.access == ILAccess::Writes; }

} // namespace

void CPixelShaderTranslator::FindEarlyDiscards()
{
    constexpr uint32_t kWorthTheTest = 10; // instructions behind a discard
    const CShaderInstructionList* program = currentFunction_ ? currentFunction_->GetInstructions() : nullptr;
    const uint32_t count = program ? program->GetInstructionCount() : 0;
    // Clearing takes a form of message that always has a colour.
    bool isWorthIt = shader_.properties->clearType == CLEAR_PS::None;
    earlyDiscards_ = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const CShaderInstruction* il = program->GetInstruction(i);
        if (!il)
            continue;
        earlyDiscards_ += IsDiscard(il->GetHeader().opcode) && count - i > kWorthTheTest + 1;
        isWorthIt &= !IsStore(il->GetHeader().opcode);
    }
    // Programs with subroutines have a single place where the thread ends.
    const RefPtr<CShaderILFunctionList>& subroutines = setup.program->FunctionsOf(ILFunctionKind::Shared);
    if (!isWorthIt || IsInPhase() || (subroutines && subroutines->Size() != 0))
        earlyDiscards_ = 0;
}

void CPixelShaderTranslator::NoteDiscard(ILOpcode opcode)
{
    if (!IsDiscard(opcode) || !IsMainFunction() || earlyDiscards_ == 0)
        return;
    --earlyDiscards_;
    mayBeEmpty_ = true;
}

// Behind branches and loops, where all pixels of the thread are together again. Right behind a discard the
// test would wait for what that has read, and hold up the texture reads that follow. Functions may know only
// the pixels that call them.
ErrorCode CPixelShaderTranslator::EndEmptyThread(CIRBlock& block)
{
    if (!mayBeEmpty_ || !IsMainFunction() || !scalar_->constructs.Empty())
        return ErrorCode::Success;
    mayBeEmpty_ = false;
    CIRBuilder ir(block, setup.simdMode, scalar_->DispatchedChannels());
    ScalarOperation op(*scalar_, ir);
    uint32_t left = 0;
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t mask = ReadFlags(op, kPixelMask, half);
        left = half != 0 ? CombineBits(op, IROpcode::ScalarOr, mask, left) : mask;
    }
    left = CombineBits(op, IROpcode::ScalarAnd, left, IRValue::Immediate((1u << setup.simdMode) - 1));
    counters.countsChannels = true;
    op.WithComponents(SShaderWriteMask::X, [&] {
        op.Compare(IROpcode::Vec4CompareU32, ILComparison::Equal, IRValue(left).Element(0),
                   IRValue::Immediate(0u));
    });
    OpenConditional(op, {op.Tested(kIdentitySwizzle)});
    WriteNothing(op);
    CloseConditional(op);
    return ir.Status();
}

} // namespace OXA
