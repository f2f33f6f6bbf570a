// Moves of vec4 programs choose components, and often write only some of them.
#include "ir/type_codes.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "passes/transform/propagate_moves.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

bool IsVec4Move(const CIRInstruction* ir)
{
    return ir && (ir->opcode == Vec4Move || ir->opcode == Vec4MoveF64) && ir->AllDestinationCount() == 1 &&
           ir->ExtraSourceCount() == 0 && !ir->IsPredicated() && ir->TiedSourceCount() <= 1 &&
           !ir->Destination(0).saturate && ir->Source(0).IsRegister() &&
           ir->Source(0).packing == ir->Destination(0).packing &&
           GetDataTypeBytes(ir->Destination(0).type) >= 4;
}

const SIRSource* OldValueOf(const CIRInstruction& ir)
{
    return ir.TiedSourceCount() != 0 && ir.TiedSource(0).IsRegister() ? &ir.TiedSource(0) : nullptr;
}

bool IsPlain(const SIRSource& source) { return !source.HasModifier() && !source.quadReplicated; }

uint8_t WithComponent(uint8_t swizzle, uint32_t component, uint32_t read)
{
    return static_cast<uint8_t>((swizzle & ~(3u << 2 * component)) | read << 2 * component);
}

// Which component of a move's source holds the given component of its result. None when it stays from an old
// value that the source doesn't hold.
std::optional<uint32_t> OriginOf(const CIRInstruction& move, uint32_t component)
{
    const SIRSource& moved = move.Source(0);
    if (move.Destination(0).writeMask >> component & 1)
        return SwizzleComponent(moved.swizzle, component);
    const SIRSource* old = OldValueOf(move);
    if (old && (old->reg != moved.reg || !IsPlain(moved)))
        return {};
    return component; // without an old value it is undefined, and any will do
}

bool IsOldValue(const CIRInstruction& ir, uint32_t reg)
{
    const SIRSource* old = OldValueOf(ir);
    return old && old->reg == reg;
}

// Lets `ir` write what the definition of its old value wrote, too, and inherit that one's old value.
void InheritOldValue(CIRInstruction& ir, const CIRInstruction& definition)
{
    SIRSource& old = ir.TiedSource(0);
    const uint32_t handedOn = old.TiedMask() & ~definition.Destination(0).writeMask;
    ir.Destination(0).writeMask |= old.TiedMask() & definition.Destination(0).writeMask;
    const SIRSource* older = OldValueOf(definition);
    old = older && handedOn != 0 ? *older : SIRSource();
    old.swizzle = static_cast<uint8_t>(older ? handedOn : 0);
}

} // namespace

void CPropagateMovesPass::ReadThroughVec4Moves(CIRInstruction& user)
{
    if (user.IsPhi())
        return;
    const uint32_t firstTied = user.GetRegularSourceCount();
    for (uint32_t i = firstTied + user.TiedSourceCount(); i-- > 0 && Ok(Status());) {
        const SIRSource& source = user.Source(i);
        CIRInstruction* move = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
        if (!IsVec4Move(move) || move->width != user.width || source.span != move->Source(0).span)
            continue;
        if (i < firstTied ? ReadThroughVec4Move(user, i, *move) : ReadOldValueThrough(user, i, *move))
            RemoveUnused(*move);
    }
}

bool CPropagateMovesPass::ReadThroughVec4Move(CIRInstruction& user, uint32_t index,
                                              const CIRInstruction& move)
{
    const SIRSource& source = user.Source(index);
    SIRSource read = move.Source(0);
    if (source.quadReplicated || source.elementSelected || source.packing != move.Destination(0).packing)
        return false;
    const uint32_t components = GetSourceChannelsRead(user, index);
    read.swizzle = source.swizzle;
    for (uint32_t c = 0; c < 4; ++c) {
        const uint32_t component = SwizzleComponent(source.swizzle, c);
        const std::optional<uint32_t> origin = OriginOf(move, component);
        if (!origin && (components >> component & 1))
            return false;
        read.swizzle = WithComponent(read.swizzle, c, origin.value_or(component));
    }
    const bool mayChoose =
        read.swizzle == source.swizzle ||
        (user.AllowsSourceSwizzle() && (!Is64Bit(user.GetSourceDataType(index)) || NamesPairs(read.swizzle)));
    if (!mayChoose || (read.quadReplicated && !MayReadElement(user, index, read.element, read.swizzle)) ||
        !FindsSameValue(read, move, user) || !MergeModifiers(user, index, move, read))
        return false;
    return SetSource(user, index, read);
}

bool CPropagateMovesPass::ReadOldValueThrough(CIRInstruction& user, uint32_t index,
                                              const CIRInstruction& move)
{
    const SIRSource& old = user.Source(index);
    const SIRSource& moved = move.Source(0);
    if (!IsPlain(moved))
        return false;
    for (uint32_t c = 0; c < 4; ++c)
        if ((old.TiedMask() >> c & 1) && OriginOf(move, c) != c)
            return false;
    return SetSourceRegister(user, index, moved.reg);
}

// --- The move itself

void CPropagateMovesPass::SimplifyVec4Move(CIRInstruction& move)
{
    if (move.opcode != Vec4Move || move.IsPredicated() || !Ok(Status()))
        return;
    const SIRSource& source = move.Source(0);
    if (!source.IsRegister() || !IsPlain(source) || source.packing != move.Destination(0).packing)
        return;
    if (move.Destination(0).saturate)
        SaturateDefinitions(move);
    if (!TakeOverDefinition(move) && Ok(Status()))
        RenameResult(move);
}

// r1.x = a; r1.y = b, old r1.x; r2.xy = saturate(r1)
// The definitions of r1 saturate in the move's place, as long as nothing else reads r1.
void CPropagateMovesPass::SaturateDefinitions(CIRInstruction& move)
{
    const uint32_t needed = GetSourceChannelsRead(move, 0);
    if (move.Destination(0).type != IRDataType::F32 || OldValueOf(move))
        return;
    CIRInstruction* computed[4];
    uint32_t count = 0;
    uint32_t found = 0;
    const CIRInstruction* reader = &move;
    for (uint32_t reg = move.Source(0).reg; found != needed;) {
        CIRInstruction* definition = chains.Definition(reg);
        if (!definition || count == std::size(computed) || chains.OnlyUser(reg) != reader ||
            definition->kind != IRKind::Vec4Alu || definition->channelGroup != move.channelGroup ||
            definition->IsPredicated() || definition->AllDestinationCount() != 1 ||
            definition->Destination(0).type != IRDataType::F32 ||
            definition->GetSourceDataType(0) != IRDataType::F32)
            return;
        // A later definition may read this one only as its old value.
        for (uint32_t i = 0; reader != &move && i < reader->GetRegularSourceCount(); ++i)
            if (reader->Source(i).IsRegister(reg))
                return;
        const uint32_t written = definition->Destination(0).writeMask;
        if ((written & ~needed) != 0)
            return;
        computed[count++] = definition;
        found |= written;
        const SIRSource* old = OldValueOf(*definition);
        if (!old && found != needed)
            return;
        reg = old ? old->reg : reg;
        reader = definition;
    }
    for (uint32_t i = 0; i < count; ++i)
        computed[i]->Destination(0).saturate = true;
    move.Destination(0).saturate = false;
    CountChange();
}

// r1.x = dot(a, b); r2.z = r1.x, old r3
// becomes r2.z = dot(a, b), old r3. A definition that writes only x can write any component in its place,
// unless it ignores write masks or loads a constant for each component.
bool CPropagateMovesPass::TakeOverDefinition(CIRInstruction& move)
{
    const uint32_t reg = move.Source(0).reg;
    const SIRDestination result = move.Destination(0);
    CIRInstruction* definition = chains.Definition(reg);
    // Another block may run less often, or round in another way.
    if (!definition || definition->block != move.block || definition->kind != IRKind::Vec4Alu ||
        definition->IsPredicated() || definition->ExtraSourceCount() != 0 ||
        definition->AllDestinationCount() != 1 || definition->Destination(0).writeMask != 1 ||
        !definition->UsesWriteMask(0, false) || definition->opcode == Vec4LoadPackedImmediate ||
        GetSourceChannelsRead(move, 0) != 1 || definition->width != move.width ||
        definition->channelGroup != move.channelGroup ||
        (result.saturate && definition->Destination(0).type != IRDataType::F32))
        return false;
    // The move may keep the value itself as well, which must not be saturated.
    if (result.saturate && IsOldValue(move, reg))
        return false;
    // Other readers can read the result if the value is in x there, too, and nothing stands in between.
    const bool hasOtherReaders = chains.OnlyUser(reg) != &move;
    if (hasOtherReaders && (move.previous != definition || result.writeMask != 1 || result.saturate ||
                            OldValueOf(*definition) || IsOldValue(move, reg)))
        return false;

    RefPtr<CIRInstruction> replacement = CreateReplacement(move, definition->opcode);
    if (!Check(replacement ? ErrorCode::Success : ErrorCode::OutOfMemory))
        return false;
    for (uint32_t i = 0; i < definition->GetRegularSourceCount(); ++i) {
        SIRSource& source = replacement->Source(i);
        source = definition->Source(i);
        if (!definition->IsDotProduct())
            source.swizzle = ReplicateSwizzle(SwizzleComponent(source.swizzle, 0));
    }
    // A move of bits may have no type, but saturation needs one.
    replacement->Destination(0).type = definition->Destination(0).type;
    replacement->Destination(0).saturate |= definition->Destination(0).saturate;
    replacement->precise |= definition->precise;
    if (IsOldValue(move, reg))
        InheritOldValue(*replacement, *definition);
    if (!InsertBefore(move, std::move(replacement)))
        return false;
    Remove(move);
    Rename(reg, result.reg);
    Remove(*definition);
    return true;
}

// Lets the readers of a plain copy read the original.
bool CPropagateMovesPass::RenameResult(CIRInstruction& move)
{
    const SIRSource& source = move.Source(0);
    const SIRDestination& result = move.Destination(0);
    if (source.swizzle != kIdentitySwizzle || result.saturate || source.span != result.span ||
        OldValueOf(move) || GetDataTypeBytes(result.type) < 4 || move.MustKeep())
        return false;
    if (!Rename(result.reg, source.reg))
        return false;
    Remove(move);
    return true;
}

} // namespace OXA
