// Short branches without control flow of their own run for all channels, each instruction under the condition
// of its side.
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"

namespace OXA {
namespace {

using Op = ILOpcode;

const SShaderSourceRegisterToken kIsZero(ILRegister::Predicate, 0, SShaderSwizzle::XXXX);

bool IsCandidate(const CShaderInstruction& il)
{
    return il.GetHeader().opcode == Op::If && il.GetHeader().comparison == ILComparison::None &&
           il.GetSourceRegister(0).kind == ILRegister::Temporary;
}

bool TakesPredicate(CShaderInstruction& il)
{
    bool isPlain = il.SupportsPredicate();
    ForEachRegister(il, [&](const auto& token, const int32_t&) {
        isPlain &=
            !IsChosenAtRunTime(token) && !token.hasIndirectOffset && token.kind != ILRegister::PatchOutput;
    });
    return isPlain;
}

class BranchPredicator
{
public:
    explicit BranchPredicator(uint32_t limit) : limit_(limit) {}

    void Run(CShaderInstructionList& old, CILEmitter& emit)
    {
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const uint32_t end = FindEnd(old, i);
            if (end == i)
                emit.Move(old, i);
            else
                Predicate(old, i, end, emit);
            i = end;
        }
    }

private:
    // Of the branch that begins here; the same place for what stays.
    uint32_t FindEnd(CShaderInstructionList& old, uint32_t begin) const
    {
        if (!IsCandidate(*old.GetInstruction(begin)))
            return begin;
        for (uint32_t i = begin + 1; i < old.GetInstructionCount() && i - begin <= limit_; ++i) {
            CShaderInstruction& il = *old.GetInstruction(i);
            if (il.GetHeader().opcode == Op::EndIf)
                return i;
            if (il.GetHeader().opcode != Op::Else && !TakesPredicate(il))
                return begin;
        }
        return begin;
    }

    static void Predicate(CShaderInstructionList& old, uint32_t begin, uint32_t end, CILEmitter& emit)
    {
        const CShaderInstruction& branch = *old.GetInstruction(begin);
        if (end == begin + 1)
            return;
        emit.InPlaceOf(branch);
        emit.Op(Comparing(Op::CompareInt, ILComparison::Equal))
            .Dst({ILRegister::Predicate, 0, SShaderWriteMask::X})
            .SrcOf(branch, 0)
            .Src(ILImmediate(0));
        SShaderSourceRegisterToken runs = kIsZero;
        runs.negate = branch.GetHeader().test == ILTest::NonZero;
        for (uint32_t i = begin + 1; emit && i < end; ++i) {
            if (old.GetInstruction(i)->GetHeader().opcode == Op::Else) {
                runs.negate = !runs.negate;
                continue;
            }
            emit.Move(old, i);
            if (CShaderInstruction* il = emit.Last()) {
                il->GetHeader().hasPredicate = true;
                il->SetPredicateRegister(runs);
            }
        }
    }

    const uint32_t limit_;
};

} // namespace

ErrorCode PredicateShortIfs(SShaderILState& program, uint32_t limit)
{
    // The register that the conditions take has to be free.
    bool usesPredicates = program.use.usesPredicates, hasCandidate = false;
    const ErrorCode status = ForEachFunction(program, [&](CShaderILFunction& function) {
        return ForEachInstruction(function, [&](CShaderInstruction& il) {
            usesPredicates |= il.GetHeader().hasPredicate;
            ForEachRegister(il, [&](const auto& token, const int32_t&) {
                usesPredicates |= token.kind == ILRegister::Predicate;
            });
            hasCandidate |= IsCandidate(il);
            return ErrorCode::Success;
        });
    });
    if (!Ok(status) || usesPredicates || !hasCandidate)
        return status;
    program.use.usesPredicates = true;
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [limit](CShaderInstructionList& old, CILEmitter& emit) {
            BranchPredicator(limit).Run(old, emit);
        });
    });
}

} // namespace OXA
