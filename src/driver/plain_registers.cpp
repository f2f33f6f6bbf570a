#include "driver/plain_registers.h"

#include "ir/register_classes.h"
#include "pipeline/ir_program.h"
#include "pipeline/translation_context.h"

namespace OXA {
namespace {

// Registers in the order of their old numbers, so that runs stay runs.
class PlainNumbers
{
public:
    ErrorCode Initialize(uint32_t registers) { return numbers_.Resize(registers); }
    void Use(const SIROperand& operand)
    {
        for (uint32_t i = 0; i < operand.span; ++i)
            numbers_[operand.reg + i] = kUsed;
    }
    void Place(const SIROperand& operand, uint32_t place)
    {
        for (uint32_t i = 0; i < operand.span; ++i)
            numbers_[operand.reg + i] = place + i;
    }
    ErrorCode Count(uint32_t first, uint32_t end)
    {
        for (uint32_t& number : numbers_)
            if (number == kUsed)
                number = first++;
        return SuccessIf(first <= end, ErrorCode::Failure);
    }
    void Renumber(SIROperand& operand) const
    {
        if (operand.IsRegister())
            operand.reg = numbers_[operand.reg];
    }

private:
    static constexpr uint32_t kUsed = 0xFFFFFFFF;
    Array<uint32_t> numbers_;
};

template <class Visit>
void ForEachInstruction(CIRProgram& program, const Visit& visit)
{
    for (const RefPtr<CIRFunction>& function : program.functions)
        if (function)
            for (CBasicBlock& block : function->flowGraph->Blocks())
                for (CIRInstruction& ir : block.Instructions())
                    visit(ir);
}

// General registers first, flags behind them.
template <class Visit>
void ForEachOperand(CIRInstruction& ir, const Visit& visit)
{
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        visit(ir.Destination(i), i >= ir.DestinationCount());
    for (uint32_t i = 0; i < ir.AllSourceCount(); ++i)
        visit(ir.Source(i), i >= ir.SourceCount());
}

} // namespace

ErrorCode AssignPlainRegisters(CIRProgram& program)
{
    constexpr uint32_t kGeneralRegisters = 128;
    constexpr uint32_t kFlagRegisters = 4;
    CTranslationContext& context = *program.context;
    ForEachInstruction(program, [&](CIRInstruction& ir) {
        ir.AddTiedSources();
        AssignSharedScratchRegisters(ir, context.sharedScratch, context.translated);
    });

    const uint32_t bound = context.translated.Bound();
    CRegisterClasses payload;
    PlainNumbers numbers[2]; // general registers, flags
    ErrorCode status = payload.Initialize(bound);
    for (PlainNumbers& file : numbers)
        Merge(status, file.Initialize(bound));
    if (Ok(status))
        status = context.LayoutPayload(&payload);
    if (!Ok(status))
        return status;

    ForEachInstruction(program, [&](CIRInstruction& ir) {
        ForEachOperand(ir, [&](const SIROperand& operand, bool isFlag) { numbers[isFlag].Use(operand); });
    });
    for (const CIRInstruction& ir : context.Declarations())
        if (static_cast<const CIRKind33DeclarationInstruction&>(ir).payloadKind != PayloadKind::Undefined)
            numbers[0].Place(ir.Destination(0), payload.NumberOf(ir.Destination(0).reg));
    status = numbers[0].Count(context.registers.base, kGeneralRegisters);
    Merge(status, numbers[1].Count(0, kFlagRegisters));
    ForEachInstruction(program, [&](CIRInstruction& ir) {
        ForEachOperand(ir, [&](SIROperand& operand, bool isFlag) { numbers[isFlag].Renumber(operand); });
    });
    return status;
}

} // namespace OXA
