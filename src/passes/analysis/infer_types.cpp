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

// How many results of an operation take their types from other operands.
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

} // namespace

// An operand without a type takes all 32 bits, whatever is enough for the others.
void CInferTypesPass::CommonType::Add(IRDataType type)
{
    if (type == IRDataType::None)
        needsAllBits_ = true;
    else
        merged_.Merge(type);
}

IRDataType CInferTypesPass::CommonType::Get() const
{
    return needsAllBits_ && GetDataTypeBytes(merged_.type) < 4 ? IRDataType::None : merged_.type;
}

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
            origin == TypeOrigin::Operands ? FindTypeOfOperands(ir) : FindTypeOfUsers(result.reg).Get();
        const bool isKnown = result.type != IRDataType::None;
        if (isKnown)
            Check(types_.SetAt(result.reg, result.type));
        foundTypes_ |= isKnown;
        areKnown &= isKnown;
    }
    return areKnown;
}

CInferTypesPass::CommonType CInferTypesPass::FindTypeOfUsers(uint32_t reg) const
{
    CommonType common;
    for (const CIRInstruction& user : chains.UsersOf(reg)) {
        if (user.opcode == Phi) { // all of its sources, often thousands, are like the result
            common.Add(user.GetSourceDataType(0));
            continue;
        }
        for (uint32_t i = 0; i < user.SourceCount(); ++i)
            if (user.Source(i).IsRegister(reg))
                common.Add(user.GetSourceDataType(i));
    }
    return common;
}

IRDataType CInferTypesPass::FindTypeOfOperands(const CIRInstruction& ir) const
{
    CommonType common;
    for (const SIRSource& source : ir.Sources())
        if (source.IsRegister())
            common.Add(types_.Get(source.reg));
    for (uint32_t i = 0; i < ir.DestinationCount() && common.IsOpen(); ++i)
        if (ir.Destination(i).IsRegister())
            if (const CommonType users = FindTypeOfUsers(ir.Destination(i).reg); !users.HasConflict())
                common.Add(users.Get());
    return common.Get();
}

} // namespace OXA
