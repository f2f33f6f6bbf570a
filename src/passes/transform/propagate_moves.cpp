#include "passes/transform/propagate_moves.h"

#include "device/products.h"
#include "ir/type_codes.h"
#include "ir/values/value_identity.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

bool IsScalarMove(const CIRInstruction& ir)
{
    return ir.opcode == ScalarMove || ir.opcode == ScalarMoveF64 || ir.opcode == ScalarMoveS64;
}

// The copies that this pass looks for: a program without any doesn't need it.
bool IsCopy(const CIRInstruction& ir)
{
    const bool isMove =
        IsScalarMove(ir) || ir.opcode == TypedMove || ir.opcode == Vec4Move || ir.opcode == Vec4MoveF64;
    return isMove && ir.Source(0).IsRegister();
}

// Where the result has another size, the move converts.
bool KeepsSize(const CIRInstruction& move)
{
    return move.opcode != ScalarMove || GetDataTypeBytes(move.Destination(0).type) == 4;
}

bool IsSameMove(const CIRInstruction& a, const CIRInstruction& b)
{
    return a.opcode == b.opcode && a.AllSourceCount() == 1 && a.AllDestinationCount() == 1 &&
           a.Source(0) == b.Source(0) && !a.IsPredicated() &&
           a.Destination(0).saturate == b.Destination(0).saturate &&
           a.Destination(0).packing == b.Destination(0).packing &&
           a.Destination(0).type == b.Destination(0).type;
}

// Whether the user can apply a move's signs to this type. Integers are negated with more bits than they have:
// the opposite of the least one is positive, unless only the lowest bits are kept.
bool TakesSignsOf(const CIRInstruction& user, IRDataType type)
{
    constexpr IROpcode kOfLowestBits[] = {ScalarMove,   ScalarMoveS64, ScalarAddS32, ScalarMultiplyAddS32,
                                          ScalarAddS64, Vec4Move,      Vec4AddS32,   Vec4MultiplyAddS32,
                                          Vec4AddS64,   Vec4AddU64};
    return IsFloat(type) || (std::ranges::find(kOfLowestBits, user.opcode) != std::end(kOfLowestBits) &&
                             !IsFloat(user.Destination(0).type) && !user.Destination(0).saturate);
}

// Whether a value stays the same when it is written in the second form at once, without the first one in
// between. Floats are only rounded, but an integer that was packed has lost bits.
bool ConvertsAlike(const SIRDestination& first, const SIRDestination& second)
{
    return IsFloat(first.type) == IsFloat(second.type) && (IsFloat(first.type) || !first.IsPacked());
}

// Where more instructions read a value, they are hardly ever all the same move.
constexpr uint32_t kMostTwins = 16;

} // namespace

void CPropagateMovesPass::VisitProgram()
{
    CTidyPass::VisitProgram();
    const auto isLeft = [this](uint32_t reg) {
        const CIRInstruction* definition = chains.Definition(reg);
        return definition && IsCopy(*definition);
    };
    if (!Ok(Status()) || std::ranges::any_of(copies_, isLeft))
        return;
    program.features.Set(IRFeature::RegisterCopy, false);
    program.features.Set(IRFeature::TypedMove, false);
}

// Always false: changes are counted where they are made.
bool CPropagateMovesPass::Visit(CIRInstruction& ir)
{
    if (program.path.isVec4) {
        ReadThroughVec4Moves(ir);
        SimplifyVec4Move(ir);
    } else {
        ReadThroughScalarMoves(ir);
        MergeIntoDefinition(ir);
    }
    if (!ir.removed && IsCopy(ir))
        Check(copies_.PushBack(ir.Destination(0).reg));
    return false;
}

// --- What both paths do

// Combines the modifiers of the move's source, `read`, with those that the user applies to the move's result.
// False when the user takes none, or would apply them in another way.
bool CPropagateMovesPass::MergeModifiers(const CIRInstruction& user, uint32_t index,
                                         const CIRInstruction& move, SIRSource& read) const
{
    const SIRSource& source = user.Source(index);
    const bool isNeverNegative = read.absolute && !read.negate && IsNeverNegative(move);
    if (isNeverNegative)
        read.absolute = false;
    const bool readsAlike = index < user.GetRegularSourceCount() && user.AcceptsSourceModifiers() &&
                            user.GetSourceDataType(index) == move.GetSourceDataType(0);
    if (read.HasModifier() && (!readsAlike || !TakesSignsOf(user, move.GetSourceDataType(0))))
        return false;
    read.negate = source.negate != (read.negate && !source.absolute);
    read.absolute |= source.absolute && !isNeverNegative;
    return true;
}

void CPropagateMovesPass::RemoveUnused(CIRInstruction& move)
{
    if (!move.MustKeep() && !chains.HasUses(move.Destination(0).reg))
        Remove(move);
}

// --- The scalar path

void CPropagateMovesPass::ReadThroughScalarMoves(CIRInstruction& user)
{
    for (uint32_t i = user.SourceCount(); i-- > 0 && Ok(Status());) {
        CIRInstruction* move = DefinitionOf(user.Source(i));
        if (!move || (!IsScalarMove(*move) && move->opcode != TypedMove) || move->IsPredicated() ||
            move->precise)
            continue;
        if (move->opcode == TypedMove)
            ReadThroughTypedMove(user, i, *move);
        else
            ReadThroughScalarMove(user, i, *move);
    }
}

void CPropagateMovesPass::ReadThroughScalarMove(CIRInstruction& user, uint32_t index, CIRInstruction& move)
{
    const SIRSource& source = user.Source(index);
    const SIRDestination& result = move.Destination(0);
    SIRSource read = move.Source(0);
    if (!read.IsRegister() || !KeepsSize(move) || result.halfPrecision || read.elementScaled ||
        source.elementScaled)
        return;
    // The move unpacks a value into a dword as its type says: the user must read the same type.
    const bool unpacks = read.packing != result.packing;
    const bool fits = read.elementSelected ? MayReadElement(user, index, read.element, read.swizzle)
                                           : source.span == read.span;
    const bool readsAlike = source.packing == result.packing && source.halfStride == result.halfStride &&
                            (!unpacks || (result.packing == Packing::Dword &&
                                          user.GetSourceDataType(index) == move.GetSourceDataType(0)));
    if (fits && readsAlike && !result.saturate && !source.elementSelected && source.span <= result.span &&
        FindsSameValue(read, move, user) && MergeModifiers(user, index, move, read))
        SetSource(user, index, read);
    RemoveUnused(move);
}

// A typed move changes no bits; it only tells their type.
void CPropagateMovesPass::ReadThroughTypedMove(CIRInstruction& user, uint32_t index,
                                               const CIRInstruction& move)
{
    const SIRSource& moved = move.Source(0);
    if (!moved.IsRegister() || user.IsPredicated())
        return;
    if (user.opcode == TypedMove) {
        SetSource(user, index, moved);
        return;
    }

    CIRInstruction* definition = chains.Definition(moved.reg);
    if (!definition || definition->IsPredicated() || definition->opcode == DeclarePayloadRegister)
        return;
    const SIRDestination& result = move.Destination(0);
    SIRDestination& original = definition->Destination(definition->FindRegisterOperand(moved.reg));
    if (original.packing != result.packing || original.type != result.type)
        return;
    original.halfPrecision |= result.halfPrecision;
    SetSourceRegister(user, index, moved.reg);
}

// Where only equal moves read a value, the instruction that computes it writes their result at once, and
// saturates it where they did.
void CPropagateMovesPass::MergeIntoDefinition(CIRInstruction& move)
{
    const bool isPlainMove = (move.opcode == ScalarMove || move.opcode == ScalarMoveF64) &&
                             !move.IsPredicated() && !move.precise && move.AllSourceCount() == 1 &&
                             move.AllDestinationCount() == 1;
    if (!isPlainMove || !Ok(Status()))
        return;
    const SIRSource& source = move.Source(0);
    CIRInstruction* definition = source.IsRegister() && !source.HasModifier() && !source.elementSelected &&
                                         !source.elementScaled && KeepsSize(move)
                                     ? chains.Definition(source.reg)
                                     : nullptr;
    if (!definition || !definition->block || !MayMergeIntoDefinition(move, *definition))
        return;

    const uint32_t merged = source.reg;
    const SIRDestination result = move.Destination(0);
    const SIRDestination old = definition->Destination(0);
    Remove(move);
    // The remaining users are equal moves. What they read is saturated already.
    for (CIRInstruction& twin : chains.UsersOf(merged)) {
        twin.Destination(0).saturate = false;
        twin.Source(0).packing = result.packing;
    }
    SIRDestination written = result;
    written.saturate |= old.saturate;
    written.halfPrecision |= old.halfPrecision;
    if (old.type != IRDataType::None)
        written.type = old.type;
    SetDestination(*definition, 0, written);
    Rename(merged, result.reg);
}

// Whether the move widens a colour that only render target writes read, which take halves as they are.
bool CPropagateMovesPass::WidensColor(const CIRInstruction& move, const SIRDestination& half) const
{
    const SIRDestination& result = move.Destination(0);
    if (half.packing != Packing::Word || result.IsPacked() || !HasPackedHalves(move.home.platform))
        return false;
    for (const CIRInstruction& reader : chains.UsersOf(result.reg))
        if (reader.kind != IRKind::RenderTargetWrite)
            return false;
    return true;
}

bool CPropagateMovesPass::MayMergeIntoDefinition(const CIRInstruction& move,
                                                 const CIRInstruction& definition) const
{
    const SIRDestination& result = move.Destination(0);
    const SIRDestination& merged = definition.Destination(0);
    const bool mayPack =
        result.packing == merged.packing ||
        (definition.kind == IRKind::ScalarAlu && !merged.halfPrecision && ConvertsAlike(merged, result));
    // An integer has wrapped before the move saturates it.
    const bool maySaturate =
        !result.saturate ||
        (IsFloat(result.type) && definition.kind == IRKind::ScalarAlu &&
         definition.opcode != ScalarLoadImmediate64 && definition.opcode != ScalarMacroMultiplyAdd);
    // Integers saturate to as many bits as are written.
    const bool saturatesAlike =
        !(result.saturate || merged.saturate) ||
        (result.type == merged.type && (IsFloat(merged.type) || result.packing == merged.packing));
    if (!RunOnSameChannels(definition, move) || !mayPack || WidensColor(move, merged) || !maySaturate ||
        !saturatesAlike || definition.AllDestinationCount() != 1 || definition.IsPredicated() ||
        merged.span != result.span || chains.HasMoreUsesThan(move.Source(0).reg, kMostTwins))
        return false;
    for (const CIRInstruction& user : chains.UsersOf(move.Source(0).reg))
        if (!IsSameMove(user, move))
            return false;
    return true;
}

} // namespace OXA
