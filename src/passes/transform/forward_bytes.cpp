/*
 * Makes conversions read a byte directly in its dword instead of reading the result of an
 * extraction. Where the value comes through phis, MergeDwords first builds matching phis of the
 * whole dwords and puts an extraction in the place of each phi of bytes. Visit then finds that
 * extraction like any other. FindMerges collects the connected phis in merges_, and the other
 * methods work on this list until the next search clears it.
 */
#include "passes/transform/forward_bytes.h"

#include "ir/classes/factories.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kMostMerges = 32; // phis that one value comes through

// A conversion of a number below 256, and the one that does the same with a byte of a dword.
struct SConversion
{
    IROpcode ofDword;
    IROpcode ofByte;
};

// A dword below 256 is never negative, so conversions with and without sign both go to the
// unsigned byte: 200 becomes 200.0 either way. Conversions of signed bytes keep their sign.
constexpr SConversion kConversions[] = {
    {ScalarS32ToF32, ScalarU8ToF32}, {ScalarU32ToF32, ScalarU8ToF32}, {ScalarU8ToF32, ScalarU8ToF32},
    {ScalarS8ToF32, ScalarS8ToF32},  {ScalarS8ToS32, ScalarS8ToS32},  {ScalarU32ToS32, ScalarU8ToS32},
    {ScalarU8ToS32, ScalarU8ToS32},  {ScalarS32ToU32, ScalarU8ToU32}, {ScalarU8ToU32, ScalarU8ToU32},
};

// The result must follow from the opcode and the sources alone and fill whole dwords, or a clone
// or an extraction couldn't stand in for it.
bool IsPlain(const CIRInstruction& ir)
{
    return !ir.IsPredicated() && ir.TiedSourceCount() == 0 && ir.DestinationCount() == 1 &&
           !ir.Destination(0).IsPacked() && !ir.Destination(0).saturate;
}

} // namespace

bool CForwardBytesPass::IsZero(uint32_t reg) const
{
    const CIRInstruction* value = chains.Definition(reg);
    return value && value->opcode == ScalarMove && IsPlain(*value) && value->Source(0).isImmediate &&
           value->Source(0).Immediate() == 0;
}

// --- Phis

const CForwardBytesPass::Merge* CForwardBytesPass::FindMerge(uint32_t reg) const
{
    // The pointer goes into merges_ and may dangle once the list grows.
    const Merge* merge = std::ranges::find_if(
        merges_, [reg](const Merge& m) { return m.bytes->Destination(0).IsRegister(reg); });
    return merge == merges_.end() ? nullptr : merge;
}

// A phi that merges the same dwords already, for another of their bytes. Phis of bytes, which are about to
// go, can look like that where they merge nothing but zeros.
const CIRInstruction* CForwardBytesPass::FindSameMerge(const CBasicBlock& block, const CIRPhi& merge) const
{
    for (const CIRPhi& other : block.Phis()) {
        const auto isSame = [&](const SIRSource& a, const SIRSource& b) {
            // In a loop a phi can read its own result. Then r9 = phi(r1, r9) and r5 = phi(r1, r5)
            // merge the same, though their second sources differ.
            return a == b ||
                   (a.IsRegister(merge.Destination(0).reg) && b.IsRegister(other.Destination(0).reg));
        };
        const auto arriveAlike = [&] {
            uint32_t way = 0;
            while (way < merge.WayCount() && isSame(merge.FromWay(way), other.FromWay(way)))
                ++way;
            return way == merge.WayCount();
        };
        // The counts of ways are compared before arriveAlike, which uses the count of one phi to
        // index both.
        if (other.opcode == merge.opcode && other.channelGroup == merge.channelGroup &&
            other.secondHalf == merge.secondHalf && !other.Destination(0).IsPacked() &&
            merge.WayCount() == other.WayCount() && arriveAlike() && !FindMerge(other.Destination(0).reg))
            return &other;
    }
    return nullptr;
}

// Whether this phi and those that it reads merge the same byte of dwords, or zeros. Lists them in merges_.
bool CForwardBytesPass::FindMerges(CIRInstruction& merge, uint8_t& index)
{
    bool isKnown = false;
    merges_.Clear();
    Check(merges_.PushBack({&merge}));
    // The list grows while it is walked, so the loop goes by index and asks for the size each
    // time. The reference below is to the instruction and not to the entry, so it survives the
    // growth.
    for (uint32_t i = 0; i < merges_.Size() && Ok(Status()); ++i) {
        const CIRInstruction& bytes = *merges_[i].bytes;
        for (const SIRSource& source : bytes.Sources()) {
            CIRInstruction* value = DefinitionOf(source);
            if (!value || !ReadsPlainDwords(source) || !MayShareChannels(*value, bytes))
                return false;
            if (value->opcode == Phi && IsPlain(*value)) {
                // A phi that is listed already isn't added again, which ends the walk where phis
                // read each other in a loop.
                if (!FindMerge(source.reg) && !Check(merges_.PushBack({value})))
                    return false;
                continue;
            }
            const std::optional<SIRSource> byte = FindByteOfDword(bytes, source);
            // Zero has the same value in every byte, so it fits whatever index the other sources
            // have and doesn't settle one.
            if (!byte && IsZero(source.reg))
                continue;
            // The first byte found sets the index and all later ones must agree: byte 2 on one way
            // and byte 1 on another can't come from one extraction behind the phi.
            if (!byte || byte->span != source.span || (isKnown && byte->element != index))
                return false;
            index = byte->element;
            isKnown = true;
        }
        if (merges_.Size() > kMostMerges)
            return false;
    }
    // If only zeros arrive, no index is known and there is no dword to extract from.
    return isKnown && Ok(Status());
}

void CForwardBytesPass::Extract(const Merge& merge, uint8_t index)
{
    CIRInstruction& bytes = *merge.bytes;
    const SIRDestination result = bytes.Destination(0);
    // Relies on the opcodes for the bytes following each other in order: index 2 gives the second
    // one after UnpackByteLowest.
    const auto opcode = static_cast<IROpcode>(static_cast<uint32_t>(UnpackByteLowest) + index);
    RefPtr<CIRInstruction> extract =
        CreateInstruction(bytes.home, opcode, 8 * result.span, {.registers = result.span});
    if (extract) {
        RunLike(*extract, bytes);
        // Reads the merged dwords and writes the register of the old phi, so readers of the byte
        // need no change.
        extract->Source(0).reg = merge.dwords;
        extract->Destination(0).reg = result.reg;
    }
    InsertBehindPhis(*bytes.block, std::move(extract));
    Remove(bytes);
}

void CForwardBytesPass::MergeDwords(CIRInstruction& merge)
{
    uint8_t index = 0;
    if (!IsPlain(merge) || !FindMerges(merge, index))
        return;
    // All registers are handed out before the first clone is made, since phis in a loop read each
    // other and a clone may have to name a result whose phi doesn't stand yet.
    for (Merge& bytes : merges_)
        bytes.dwords = NewRegister();
    // From the end, for a phi stands in the list in front of those that it reads.
    for (uint32_t i = merges_.Size(); i-- > 0 && Ok(Status());) {
        Merge& merged = merges_[i];
        RefPtr<CIRInstruction> dwords = merged.bytes->Clone();
        if (!Check(SuccessIf(static_cast<bool>(dwords), ErrorCode::OutOfMemory)))
            return;
        dwords->Destination(0).reg = merged.dwords;
        for (SIRSource& source : dwords->Sources()) {
            if (const Merge* other = FindMerge(source.reg))
                source.reg = other->dwords;
            else if (const std::optional<SIRSource> byte = FindByteOfDword(*merged.bytes, source))
                source.reg = byte->reg; // zero is a dword with the same bytes
        }
        if (const CIRInstruction* known = FindSameMerge(*merged.bytes->block, As<CIRPhi>(*dwords))) {
            // Clones inserted earlier may read the register meant for this one, so Rename turns
            // them to the known phi. Later clones and Extract get it from the entry.
            merged.dwords = known->Destination(0).reg;
            Rename(dwords->Destination(0).reg, merged.dwords);
        } else {
            InsertBefore(*merged.bytes, std::move(dwords));
        }
    }
    // A second loop, because cloning and FindMerge need the phis of bytes, which Extract removes.
    for (const Merge& bytes : merges_)
        if (Ok(Status()))
            Extract(bytes, index);
}

bool CForwardBytesPass::Visit(CIRInstruction& ir)
{
    const SConversion* conversion = std::ranges::find(kConversions, ir.opcode, &SConversion::ofDword);
    if (conversion == std::end(kConversions) || ir.IsPredicated() || !ReadsPlainDwords(ir.Source(0)))
        return false;
    if (CIRInstruction* value = DefinitionOf(ir.Source(0)); value && value->opcode == Phi)
        MergeDwords(*value);
    // Must follow MergeDwords, which may just have put an extraction where the phi was.
    const std::optional<SIRSource> byte = FindByteOfDword(ir, ir.Source(0));
    return byte && byte->span == ir.Source(0).span && Replace(ir, conversion->ofByte, {*byte});
}

} // namespace OXA
