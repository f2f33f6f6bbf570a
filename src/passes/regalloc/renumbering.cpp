#include "passes/regalloc/renumbering.h"

#include "ir/program/translation_context.h"
#include "passes/base/program_walks.h"
#include "passes/regalloc/overlay_payloads.h"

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
        status = NumberClasses();
        if (!Ok(status))
            return status;
        ForEachRegisterOperand(program_,
                               [this](SIROperand& operand) { operand.reg = numbers_[operand.reg]; });
        OverlayPayloads(program_);
        context_.allocated = context_.registers.Bound();
        context_.RemapDeclaredRegisters(classes_);
        return ErrorCode::Success;
    }

private:
    ErrorCode MeasureRegisters()
    {
        ErrorCode status = spans_.Resize(context_.registers.Bound());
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

    // The phis were isolated before, so that no two values of a phi are alive at once.
    ErrorCode JoinPhis(CBasicBlock& block)
    {
        for (CIRPhi& phi : block.Phis()) {
            uint32_t joined = classes_.Find(phi.Destination(0).reg);
            for (const SIRSource& source : phi.AllSources()) {
                if (source.isImmediate)
                    return Refused();
                uint32_t value = source.IsRegister() ? classes_.Find(source.reg) : joined;
                if (value == joined)
                    continue;
                if (HasPlace(value)) {
                    // One value can't lie in two places of the payload.
                    if (HasPlace(joined))
                        return Refused();
                    std::swap(value, joined);
                }
                spans_[joined] = std::max(spans_[joined], spans_[value]);
                classes_.Merge(value, joined);
            }
            block.RemoveInstruction(phi);
        }
        return ErrorCode::Success;
    }

    ErrorCode NumberClasses()
    {
        context_.registers.used = 0;
        const ErrorCode status = numbers_.Resize(spans_.Size());
        for (uint32_t reg = 0; reg < numbers_.Size(); ++reg) {
            if (spans_[reg] == 0)
                continue;
            const uint32_t shared = classes_.Find(reg);
            if (!HasPlace(shared))
                classes_.SetNumber(shared, context_.registers.Take(spans_[shared]));
            numbers_[reg] = classes_.NumberOf(shared);
        }
        return status;
    }

    CIRProgram& program_;
    CTranslationContext& context_;
    Array<uint8_t> spans_; // of each register: the widest operand that names it
    CRegisterClasses classes_;
    Array<uint32_t> numbers_; // by old number: that of its class, which all operands ask for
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
