// Moves and conversions that change no bits, and reads of single elements.
#include "ir/classes/factories.h"
#include "ir/type_codes.h"
#include "ir/values/operand_queries.h"
#include "ir/values/patterns.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

constexpr uint32_t kRegisterElements = 8;

// The register is copied as it is, and only its type is told.
bool BecomeTypedMove(CRewritePass& pass, CIRInstruction& ir)
{
    const SIRDestination& result = ir.Destination(0);
    if (ir.IsPredicated() || ir.AllDestinationCount() != 1 || ir.AllSourceCount() != 1 || result.saturate ||
        !ReadsPlainRegister(ir.Source(0)) || ir.Source(0).packing > result.packing)
        return false;
    RefPtr<CIRInstruction> move = CreateReplacement(ir, TypedMove);
    if (move) {
        move->Destination(0).type = result.type;
        move->Source(0) = ir.Source(0);
    }
    return pass.Replace(ir, std::move(move));
}

// Lets readers take the element itself. For those that can't, it is copied into the register that they know.
bool ForwardElement(CRewritePass& pass, CIRInstruction& read, uint32_t reg, uint8_t element)
{
    bool allReplaced = false;
    if (!pass.Check(
            pass.PropagateRegisterIntoUses(read.Destination(0).reg, reg, element, false, allReplaced)))
        return false;
    if (allReplaced) {
        pass.Remove(read);
        return true;
    }
    const SIRDestination result = read.Destination(0);
    RefPtr<CIRInstruction> copy = CreateReplacement(read, BroadcastElement);
    if (copy) {
        copy->Destination(0).type = result.type;
        copy->SetSourceElement(0, reg, element);
        if (read.opcode == ChannelRead) // whatever its width, one register is all that it writes
            copy->width = kRegisterElements;
    }
    return pass.Replace(read, std::move(copy));
}

// A conversion between integers that adds no bits only copies.
bool LowerConversion(CRewritePass& pass, CIRInstruction& conversion)
{
    return GetDataTypeBytes(TraitsOf(conversion.opcode).resultType) <=
               GetDataTypeBytes(conversion.GetSourceDataType(0)) &&
           BecomeTypedMove(pass, conversion);
}

bool LowerIntegerMove(CRewritePass& pass, CIRInstruction& move)
{
    const IRDataType type = move.Destination(0).type;
    return (type == IRDataType::S32 || type == IRDataType::U32) && BecomeTypedMove(pass, move);
}

// The value of one channel that is known when the program is compiled.
bool ForwardChannelRead(CRewritePass& pass, CIRInstruction& read)
{
    const uint32_t index = read.width == 32 && !read.Source(0).elementSelected ? 1 : 0;
    const SIRSource& source = read.Source(index);
    return source.elementSelected && source.IsRegister() && !read.IsPredicated() &&
           ForwardElement(pass, read, source.reg, source.element);
}

// Whether copies of single elements are all that becomes of a value, and none of their readers could read the
// element itself.
bool FeedsOnlyElementMoves(const CRewritePass& pass, const CIRInstruction& ir)
{
    const uint32_t value = ir.Destination(0).reg;
    if (pass.chains.HasMoreUsesThan(value, 2))
        return false;
    uint32_t wide = 0;
    for (const CIRInstruction& copy : pass.chains.UsersOf(value)) {
        const CIRInstruction* user =
            copy.opcode == BroadcastElement ? pass.chains.OnlyUser(copy.Destination(0).reg) : nullptr;
        if (!user || user->IsOrdinaryComputation())
            return false;
        wide += copy.width == 16;
    }
    return wide <= 1;
}

// A copy of an element of a copy reads the original.
bool MergeElementMoves(CRewritePass& pass, CIRInstruction& copy)
{
    const SIRSource& element = copy.Source(0);
    const CIRInstruction* move = element.IsRegister() ? pass.chains.Definition(element.reg) : nullptr;
    if (!move || move->opcode != ScalarMove || move->width != 8 || !move->noMask || move->IsPredicated() ||
        copy.IsPredicated() || move->Destination(0).saturate || !FeedsOnlyElementMoves(pass, *move))
        return false;
    const std::optional<SIRSource> source = SelectLike(element, move->Source(0), false);
    if (!source || copy.Destination(0).packing != move->Destination(0).packing)
        return false;
    RefPtr<CIRInstruction> merged = CreateReplacement(copy, ScalarMove);
    if (merged) {
        merged->precise |= move->precise;
        merged->Source(0) = *source;
        merged->Destination(0).type = move->Destination(0).type;
    }
    return pass.Replace(copy, std::move(merged));
}

// One element of a run of registers, at an offset that is known.
bool ForwardIndexedRead(CRewritePass& pass, CIRInstruction& read)
{
    const SIRSource& source = read.Source(0);
    const SIRDestination result = read.Destination(0);
    if (read.IsPredicated() || result.saturate || result.packing != source.packing || source.halfStride)
        return false;
    if (const std::optional<uint32_t> value = pass.GetConstantSourceValue(read, 0)) {
        RefPtr<CIRInstruction> load = CreateReplacement(read, ScalarMove);
        if (load) {
            load->Destination(0).type = result.type;
            load->Source(0).MakeImmediate(*value);
        }
        return pass.Replace(read, std::move(load));
    }
    const std::optional<uint32_t> offset = pass.GetConstantSourceValue(read, 1);
    if (!source.IsRegister() || source.HasModifier() || !(source.elementSelected || offset))
        return false;

    uint32_t element = source.elementSelected ? source.element : *offset / 4;
    if (element >= kRegisterElements * source.span)
        element = 0;
    uint32_t reg = source.reg;
    if (source.span > 1) { // passes know such a run by its first register only
        RefPtr<CIRInstruction> split =
            CreateInstruction(read.home, RegisterSplit, read.width, {.parts = source.span});
        if (split) {
            split->Source(0) = source;
            split->Source(0).elementSelected = false;
            split->noMask = true;
            split->sourceIndex = read.sourceIndex;
            reg = pass.NewRegister(source.span);
            for (uint32_t i = 0; i < source.span; ++i)
                split->Destination(i).reg = reg + i;
            reg += element / kRegisterElements;
        }
        if (!pass.InsertBefore(read, std::move(split)))
            return false;
    }
    return ForwardElement(pass, read, reg, element % kRegisterElements);
}

// The lowest byte of a value that has no others is the value.
bool RemoveByteExtract(CRewritePass& pass, CIRInstruction& extract)
{
    const SIRSource& source = extract.Source(0);
    const CIRInstruction* value = ReadsPlainRegister(source) && !source.halfStride && !extract.IsPredicated()
                                      ? pass.chains.Definition(source.reg)
                                      : nullptr;
    if (!value || value->width != extract.width || value->noMask != extract.noMask ||
        value->CountDestinationsNotSkipped() != 1 || !value->Destination(0).IsRegister(source.reg) ||
        value->Destination(0).packing != Packing::Dword || !IsValueSafeForNarrowing(*value, pass.chains) ||
        !pass.Rename(extract.Destination(0).reg, source.reg))
        return false;
    pass.Remove(extract);
    return true;
}

// Bytes or words that are packed come straight from the dwords that they were taken from. All parts of one
// dword, in order, are that dword.
bool PackFromWhole(CRewritePass& pass, CIRInstruction& pack)
{
    const uint32_t parts = pack.opcode == PackBytes ? 4 : 2;
    const IROpcode first = pack.opcode == PackBytes ? UnpackByteLowest : UnpackWordLow;
    const Packing wholePart = pack.opcode == PackBytes ? Packing::Byte : Packing::Word;
    bool changed = false, isWhole = !pack.IsPredicated() && pack.Source(0).IsRegister();
    for (uint32_t i = 0; i < parts; ++i) {
        const CIRInstruction* extract = pass.DefinitionOf(pack.Source(i));
        const uint32_t part =
            extract ? static_cast<uint32_t>(extract->opcode) - static_cast<uint32_t>(first) : parts;
        if (part < parts && pack.Source(parts + i).reg == 0 && !extract->IsPredicated() &&
            !extract->Source(0).IsPacked() && ReadsPlainRegister(pack.Source(i)) &&
            std::max(pack.Source(i).packing, extract->Destination(0).packing) <= wholePart &&
            RunOnSameChannels(*extract, pack) && pass.FindsSameValues(*extract, pack)) {
            if (!pass.SetSource(pack, i, extract->Source(0)) ||
                !pass.SetSource(pack, parts + i, ImmediateSource(part)))
                return false;
            changed = true;
        }
        isWhole &= pack.Source(i) == pack.Source(0) && pack.Source(parts + i).reg == i;
    }
    if (!isWhole || pack.Source(0).HasModifier())
        return changed;
    const SIRSource whole = pack.Source(0);
    if (whole.elementSelected)
        return ForwardElement(pass, pack, whole.reg, whole.element);
    if (!pass.Rename(pack.Destination(0).reg, whole.reg))
        return false;
    pass.Remove(pack);
    return true;
}

// A phi that reads the same value from all predecessors is that value, unless it unpacks it: readers may take
// the dword for a float.
bool ForwardUniformMerge(CRewritePass& pass, CIRInstruction& merge)
{
    const uint32_t reg = merge.Source(0).reg;
    const auto isSame = [reg, packing = merge.Destination(0).packing](const SIRSource& source) {
        return source.IsRegister(reg) && source.packing == packing;
    };
    if (merge.Destination(0).reg == reg || !std::ranges::all_of(merge.Sources(), isSame) ||
        !pass.Rename(merge.Destination(0).reg, reg))
        return false;
    pass.Remove(merge);
    return true;
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarMove,                      LowerIntegerMove,    kBeforeLastRound, Exactness::SameBits, {FoldRawMoves}},
    {{ScalarU32ToS32, ScalarU32ToU8}, LowerConversion,     kBeforeLastRound, Exactness::SameBits, {FoldRawMoves}},
    {ScalarIndexedRead,               ForwardIndexedRead,  kInEveryRound,    Exactness::SameBits},
    {ChannelRead,                     ForwardChannelRead,  kBeforeLastRound, Exactness::SameBits, {ForwardIndexedReads}},
    {BroadcastElement,                MergeElementMoves,   kBeforeLastRound, Exactness::SameBits, {ForwardMoveComponents}},
    {UnpackByteLowest,                RemoveByteExtract,   kInEveryRound,    Exactness::SameBits, {TrackRegisterValues}},
    {{PackBytes, PackWords},          PackFromWhole,       kInEveryRound,    Exactness::SameBits, {ForwardExtractedComponents}},
    {Phi,                             ForwardUniformMerge, kInEveryRound,    Exactness::SameBits},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kDataMoveRules = kRules;

} // namespace OXA
