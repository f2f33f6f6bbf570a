#include "passes/analysis/infer_types.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

using enum IROpcode;

// Which operands tell the types of an operation's results.
enum class TypeOrigin : uint8_t
{
    Known, // the opcode itself
    Users,
    UsersOfFirst,
    Operands,
};

TypeOrigin OriginOf(IROpcode opcode)
{
    switch (opcode) {
    case RegisterSplit:
    case RegisterSplitHalves:
    case RegisterArrayRead:
        return TypeOrigin::Users;
    case BoundScatteredRead:
    case AddressScatteredRead:
        return TypeOrigin::UsersOfFirst;
    case RegisterMove:
    case BroadcastElementAligned:
    case BroadcastElement:
    case BroadcastQuad:
    case RegisterJoin:
    case RegisterJoinPacked:
    case RegisterJoinConvert:
    case ScalarMove:
    case ScalarSelect:
    case Phi:
        return TypeOrigin::Operands;
    default:
        return TypeOrigin::Known;
    }
}

void MergeKnown(MergedDataType& merged, IRDataType type)
{
    if (type != IRDataType::None)
        merged.Merge(type);
}

} // namespace

// Types travel along chains of moves, and around loops, a step at a time.
void CInferTypesPass::VisitProgram()
{
    constexpr uint32_t kMostSweeps = 8;
    CPass::VisitProgram();
    for (uint32_t sweep = 1; sweep < kMostSweeps && std::exchange(foundTypes_, false); ++sweep)
        for (CIRInstruction* ir : open_)
            FindTypesOfResults(*ir);
}

void CInferTypesPass::VisitBlock(CBasicBlock& block)
{
    for (CIRInstruction& ir : block.Instructions())
        if (!FindTypesOfResults(ir))
            Check(open_.PushBack(&ir));
}

bool CInferTypesPass::FindTypesOfResults(CIRInstruction& ir)
{
    const TypeOrigin origin = OriginOf(ir.opcode);
    if (origin == TypeOrigin::Known)
        return true;
    bool areKnown = true;
    const uint32_t results =
        origin == TypeOrigin::Users ? ir.DestinationCount() : std::min(ir.DestinationCount(), 1u);
    for (uint32_t i = 0; i < results; ++i) {
        SIRDestination& result = ir.Destination(i);
        if (result.type != IRDataType::None || !result.IsRegister())
            continue;
        result.type =
            origin == TypeOrigin::Operands ? FindTypeOfOperands(ir) : FindTypeOfUsers(result.reg).type;
        const bool isKnown = result.type != IRDataType::None;
        foundTypes_ |= isKnown;
        areKnown &= isKnown;
    }
    return areKnown;
}

// None where they don't agree.
MergedDataType CInferTypesPass::FindTypeOfUsers(uint32_t reg) const
{
    MergedDataType merged;
    for (const CIRInstruction& user : chains.UsersOf(reg)) {
        if (user.opcode == Phi) { // all of its sources, often thousands, are like the result
            MergeKnown(merged, user.GetSourceDataType(0));
            continue;
        }
        for (uint32_t i = 0; i < user.SourceCount(); ++i)
            if (user.Source(i).IsRegister(reg))
                MergeKnown(merged, user.GetSourceDataType(i));
    }
    return merged;
}

IRDataType CInferTypesPass::FindTypeOfOperands(const CIRInstruction& ir) const
{
    MergedDataType merged;
    for (const SIRSource& source : ir.Sources())
        if (const CIRInstruction* definition = DefinitionOf(source))
            MergeKnown(merged, definition->Destination(definition->FindRegisterOperand(source.reg)).type);
    for (uint32_t i = 0; i < ir.DestinationCount() && !merged.conflict &&
                         GetDataTypeClass(merged.type) == DataTypeClass::Untyped;
         ++i)
        if (ir.Destination(i).IsRegister())
            if (const MergedDataType users = FindTypeOfUsers(ir.Destination(i).reg); !users.conflict)
                MergeKnown(merged, users.type);
    return merged.type;
}

} // namespace OXA
