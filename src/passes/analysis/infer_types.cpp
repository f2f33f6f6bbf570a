#include "passes/analysis/infer_types.h"

#include "passes/base/program_walks.h"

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

// Of an operation that doesn't tell their types itself.
uint32_t CountResults(const CIRInstruction& ir, TypeOrigin origin)
{
    return origin == TypeOrigin::Users ? ir.DestinationCount() : std::min(ir.DestinationCount(), 1u);
}

bool LacksType(const SIRDestination& result)
{
    return result.type == IRDataType::None && result.IsRegister();
}

bool LacksTypes(const CIRInstruction& ir)
{
    const TypeOrigin origin = OriginOf(ir.opcode);
    return origin != TypeOrigin::Known &&
           std::ranges::any_of(ir.Destinations().first(CountResults(ir, origin)), LacksType);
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
    NoteTypes();
    CPass::VisitProgram();
    for (uint32_t sweep = 1; sweep < kMostSweeps && std::exchange(foundTypes_, false); ++sweep)
        for (CIRInstruction* ir : open_)
            FindTypesOfResults(*ir);
}

void CInferTypesPass::NoteTypes()
{
    Check(types_.Resize(chains.DefinitionCount()));
    const auto note = [this](const CIRInstruction& ir) {
        for (const SIRDestination& result : ir.AllDestinations())
            if (result.IsRegister() && result.type != IRDataType::None)
                Check(types_.SetAt(result.reg, result.type));
    };
    for (const CIRInstruction& ir : program.declarations)
        note(ir);
    ForEachBlock(program, [&](CBasicBlock& block) {
        block.position = firstLacking_.Size();
        Check(firstLacking_.PushBack(lacking_.Size()));
        for (CIRInstruction& ir : block.Instructions()) {
            note(ir);
            if (LacksTypes(ir))
                Check(lacking_.PushBack(&ir));
        }
    });
    Check(firstLacking_.PushBack(lacking_.Size()));
}

void CInferTypesPass::VisitBlock(CBasicBlock& block)
{
    for (uint32_t i = firstLacking_[block.position]; i < firstLacking_[block.position + 1]; ++i)
        if (!FindTypesOfResults(*lacking_[i]))
            Check(open_.PushBack(lacking_[i]));
}

bool CInferTypesPass::FindTypesOfResults(CIRInstruction& ir)
{
    const TypeOrigin origin = OriginOf(ir.opcode);
    bool areKnown = true;
    for (SIRDestination& result : ir.Destinations().first(CountResults(ir, origin))) {
        if (!LacksType(result))
            continue;
        result.type =
            origin == TypeOrigin::Operands ? FindTypeOfOperands(ir) : FindTypeOfUsers(result.reg).type;
        const bool isKnown = result.type != IRDataType::None;
        if (isKnown)
            Check(types_.SetAt(result.reg, result.type));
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
        if (source.IsRegister())
            MergeKnown(merged, types_.Get(source.reg));
    for (uint32_t i = 0; i < ir.DestinationCount() && !merged.conflict &&
                         GetDataTypeClass(merged.type) == DataTypeClass::Untyped;
         ++i)
        if (ir.Destination(i).IsRegister())
            if (const MergedDataType users = FindTypeOfUsers(ir.Destination(i).reg); !users.conflict)
                MergeKnown(merged, users.type);
    return merged.type;
}

} // namespace OXA
