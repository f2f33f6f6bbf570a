#include "ir/values/definition_walks.h"

#include "ir/instruction.h"
#include "ir/values/def_use.h"
#include "support/hash_map.h"

namespace OXA {
namespace {

using Worklist = Array<CIRInstruction*>;

CIRInstruction* DefinitionOf(const SIRSource& source, const CDefUseChains& chains)
{
    return source.IsRegister() ? chains.Definition(source.reg) : nullptr;
}

CIRInstruction& TakeLast(Worklist& worklist)
{
    CIRInstruction& last = *worklist.Back();
    worklist.PopBack();
    return last;
}

} // namespace

std::optional<uint32_t> ResolveSourceConstant(const CIRInstruction& instruction, uint32_t source,
                                              const CDefUseChains& chains)
{
    Worklist worklist;
    const auto follow = [&](const SIRSource& from) {
        CIRInstruction* definition = DefinitionOf(from, chains);
        return definition && Ok(worklist.PushBack(definition));
    };
    if (!follow(instruction.Source(source)))
        return std::nullopt;

    std::optional<uint32_t> constant;
    HashMap<const CIRInstruction*, bool> seenMerges; // a loop leads back to them
    while (!worklist.Empty()) {
        const CIRInstruction& definition = TakeLast(worklist);
        if (definition.IsPredicated())
            return std::nullopt;
        if (definition.IsConstantDefinition()) {
            const uint32_t value = definition.Source(0).Immediate();
            if (constant.value_or(value) != value)
                return std::nullopt;
            constant = value;
        } else if (definition.IsMove()) {
            if (definition.Source(0).HasModifier() || !follow(definition.Source(0)))
                return std::nullopt;
        } else if (definition.IsPhi()) {
            if (seenMerges.Find(&definition))
                continue;
            if (!Ok(seenMerges.Insert(&definition, true)))
                return std::nullopt;
            for (const SIRSource& merged : definition.AllSources())
                if (!follow(merged))
                    return std::nullopt;
        } else {
            return std::nullopt;
        }
    }
    return constant;
}

namespace {

// Enters only what passes the filter.
template <class Filter>
ErrorCode MarkOperandTree(CIRInstruction& instruction, const CDefUseChains& chains, Filter enters)
{
    Worklist worklist;
    ErrorCode status = worklist.PushBack(&instruction);
    while (Ok(status) && !worklist.Empty()) {
        CIRInstruction& marked = TakeLast(worklist);
        if (marked.noMask || !enters(marked))
            continue;
        marked.noMask = true;
        for (const SIRSource& source : marked.AllSources())
            if (CIRInstruction* definition = DefinitionOf(source, chains))
                Merge(status, worklist.PushBack(definition));
    }
    return status;
}

} // namespace

ErrorCode MarkUniformOperandTree(CIRInstruction& instruction, const CDefUseChains& chains)
{
    return MarkOperandTree(instruction, chains,
                           [](const CIRInstruction& ir) { return ir.uniformity >= kUniform; });
}

ErrorCode PropagateNoMask(CIRInstruction& instruction, const CDefUseChains& chains)
{
    instruction.noMask = false; // its creator may have marked it, but not its operands
    return MarkOperandTree(instruction, chains, [](const CIRInstruction&) { return true; });
}

} // namespace OXA
