/*
 * Marks loads and stores as aligned unless a register they depend on may be no multiple of four. A
 * register counts as aligned until it is in unaligned_: values from outside go in first, then
 * instructions hand the mark on to their results. Visit may ask only when the set is complete, as
 * a partial one would let too many accesses pass.
 */
#include "passes/analysis/aligned_accesses.h"

#include "ir/classes/control/declaration.h"
#include "ir/classes/message/memory_message.h"
#include "passes/base/program_walks.h"

namespace OXA {
namespace {

// Whether the value comes from outside, and may be no multiple of four.
bool IsUnknown(const SIRSource& source, const CIRInstruction* definition)
{
    if (!definition)
        return true;
    const bool isPayload = definition->opcode == IROpcode::DeclarePayloadRegister;
    const uint32_t multiples = isPayload ? As<CIRPayloadDeclaration>(*definition).multiples : 0;
    // With multiples of 0b0101, element 2 is known and element 1 isn't. Computed values get false
    // here, as MarkComputedValues follows them.
    return definition->kind == IRKind::Declaration &&
           (!source.elementSelected || (multiples >> source.element & 1) == 0);
}

} // namespace

void CAlignedAccessesPass::VisitProgram()
{
    MarkReceivedValues();
    // A loop can carry a mark back to earlier code, which takes another walk. Marks are only
    // added, so this ends.
    while (MarkComputedValues())
        ;
    CPass::VisitProgram();
}

void CAlignedAccessesPass::MarkReceivedValues()
{
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions()) {
            // The upper half of an address may be anything.
            const uint32_t count = ir.opcode == IROpcode::ScalarPack64 ? 1 : ir.SourceCount();
            // The set knows registers, not elements: one unknown element that is read marks the
            // whole register.
            for (const SIRSource& source : ir.Sources().first(count))
                if (source.IsRegister() && IsUnknown(source, chains.Definition(source.reg)))
                    Check(unaligned_.Set(source.reg));
        }
    });
}

bool CAlignedAccessesPass::MarkComputedValues()
{
    bool changed = false;
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            Check(ir.AddDestinationsToSet(CIRMemoryMessage::kAlignment, unaligned_, changed));
    });
    return changed && Ok(Status());
}

bool CAlignedAccessesPass::Visit(CIRInstruction& ir)
{
    const auto& options = program.options;
    const CompileOption option =
        ir.IsAlignableLoad() ? CompileOption::AlignLoads : CompileOption::AlignStores;
    if ((!ir.IsAlignableLoad() && !ir.IsAlignableStore()) ||
        (!options[option] && !options[CompileOption::AlignAccesses]))
        return false;
    auto& message = As<CIRMemoryMessage>(ir);
    if (message.access.isAligned || !message.IsAligned(unaligned_))
        return false;
    message.access.isAligned = true;
    return true;
}

} // namespace OXA
