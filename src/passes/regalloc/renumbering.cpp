#include "passes/regalloc/renumbering.h"

#include "ir/program/translation_context.h"

#include <algorithm>

namespace OXA {
namespace {

class CRenumbering
{
public:
    explicit CRenumbering(CIRProgram& program) : program_(program), context_(*program.context) {}

    ErrorCode Run()
    {
        ErrorCode status = MeasureRegisters();
        if (Ok(status))
            status = context_.LayoutPayload(&classes_);
        if (Ok(status))
            ForEachBlock(program_, [&](CBasicBlock& block) { Merge(status, JoinPhis(block)); });
        if (!Ok(status))
            return status;
        NumberClasses();
        ForEachRegisterOperand(program_,
                               [this](SIROperand& operand) { operand.reg = classes_.NumberOf(operand.reg); });
        context_.RemapDeclaredRegisters(classes_);
        return ErrorCode::Success;
    }

private:
    ErrorCode MeasureRegisters()
    {
        ErrorCode status = ErrorCode::Success;
        const auto measure = [&](const SIROperand& operand) {
            if (operand.span > spans_.Get(operand.reg))
                Merge(status, spans_.SetAt(operand.reg, operand.span));
        };
        for (CIRInstruction& ir : context_.Declarations())
            ForEachRegisterOperand(ir, measure);
        ForEachRegisterOperand(program_, measure);
        Merge(status, classes_.Initialize(spans_.Size()));
        for (uint32_t reg = 0; reg < classes_.Size(); ++reg)
            classes_.SetNumber(reg, kUnassignedRegister);
        return status;
    }

    bool HasPlace(uint32_t reg) const { return classes_.NumberOf(reg) != kUnassignedRegister; }

    // The merges were taken apart before, so that no two of these values are alive at once.
    ErrorCode JoinPhis(CBasicBlock& block)
    {
        for (CIRPhi& phi : block.Phis()) {
            const SIRDestination& result = phi.Destination(0);
            for (const SIRSource& source : phi.AllSources()) {
                if (source.isImmediate)
                    return ErrorCode::Failure;
                if (!source.IsRegister() || classes_.Same(source.reg, result.reg))
                    continue;
                // One value can't lie in two places of the payload.
                if (HasPlace(source.reg) && HasPlace(result.reg))
                    return ErrorCode::Failure;
                const bool keepsSource = HasPlace(source.reg);
                const uint32_t from = classes_.Find(keepsSource ? result.reg : source.reg);
                const uint32_t into = classes_.Find(keepsSource ? source.reg : result.reg);
                spans_[into] = std::max(spans_[into], spans_[from]);
                classes_.Merge(from, into);
            }
            block.RemoveInstruction(phi);
        }
        return ErrorCode::Success;
    }

    void NumberClasses()
    {
        context_.registers.used = 0;
        for (uint32_t reg = 0; reg < spans_.Size(); ++reg)
            if (spans_[reg] != 0 && !HasPlace(reg))
                classes_.SetNumber(reg, context_.registers.Take(spans_[classes_.Find(reg)]));
        context_.allocated = context_.registers.Bound();
    }

    CIRProgram& program_;
    CTranslationContext& context_;
    Array<uint8_t> spans_; // of each register: the widest operand that names it
    CRegisterClasses classes_;
};

} // namespace

ErrorCode RenumberRegisters(CIRProgram& program)
{
    if (program.hasNumberedRegisters)
        return ErrorCode::Success;
    program.hasNumberedRegisters = true;
    return CRenumbering(program).Run();
}

} // namespace OXA
