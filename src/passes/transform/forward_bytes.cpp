#include "passes/transform/forward_bytes.h"

#include "ir/classes/factories.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kMostMerges = 32; // that one value comes through
constexpr uint32_t kMostMoves = 8;

// Of a number below 256, and what does the same with a byte of a dword.
struct SConversion
{
    IROpcode ofDword;
    IROpcode ofByte;
};

constexpr SConversion kConversions[] = {
    {ScalarS32ToF32, ScalarU8ToF32}, {ScalarU32ToF32, ScalarU8ToF32}, {ScalarU8ToF32, ScalarU8ToF32},
    {ScalarS8ToF32, ScalarS8ToF32},  {ScalarS8ToS32, ScalarS8ToS32},  {ScalarS8ToU32, ScalarS8ToU32},
};

bool ReadsDword(const SIRSource& source) { return ReadsPlainRegister(source) && !source.IsPacked(); }

bool IsPlain(const CIRInstruction& ir)
{
    return !ir.IsPredicated() && ir.TiedSourceCount() == 0 && ir.DestinationCount() == 1 &&
           !ir.Destination(0).IsPacked() && !ir.Destination(0).saturate;
}

bool ServesSameChannels(const CIRInstruction& a, const CIRInstruction& b)
{
    return a.IsPhi() || b.IsPhi() ? a.channelGroup == b.channelGroup && a.secondHalf == b.secondHalf
                                  : RunOnSameChannels(a, b);
}

} // namespace

CForwardBytesPass::Byte CForwardBytesPass::FindByte(const CIRInstruction& reader,
                                                    const SIRSource& source) const
{
    const SIRSource* read = &source;
    for (uint32_t moves = 0; moves < kMostMoves && ReadsDword(*read); ++moves) {
        const CIRInstruction* value = chains.Definition(read->reg);
        if (!value || !IsPlain(*value) || !ServesSameChannels(*value, reader) || value->SourceCount() == 0 ||
            value->Source(0).span != source.span)
            return {};
        read = &value->Source(0);
        // Elements that all channels read are no better than a register.
        const CIRInstruction* dword = DefinitionOf(*read);
        const bool isDword = ReadsDword(*read) && !(dword && dword->opcode == BroadcastElement);
        const auto byteOf = [&](uint32_t index) {
            return isDword ? Byte{read->reg, static_cast<uint8_t>(index)} : Byte{};
        };
        switch (value->opcode) {
        case UnpackByteLowest:
        case UnpackByteSecond:
        case UnpackByteThird:
        case UnpackByteHighest:
            return byteOf(static_cast<uint32_t>(value->opcode) - static_cast<uint32_t>(UnpackByteLowest));
        case ScalarAnd:
            return value->Source(1).isImmediate && value->Source(1).Immediate() == 0xFF ? byteOf(0) : Byte{};
        case ScalarU8ToU32:
        case ScalarU8ToS32:
            if (read->IsRegister() && read->elementScaled && !read->HasModifier() && !read->IsPacked())
                return {read->reg, read->element};
            return byteOf(0);
        case RegisterMove:
        case TypedMove:
            break;
        default:
            return {};
        }
    }
    return {};
}

bool CForwardBytesPass::IsZero(uint32_t reg) const
{
    const CIRInstruction* value = chains.Definition(reg);
    return value && value->opcode == ScalarMove && IsPlain(*value) && value->Source(0).isImmediate &&
           value->Source(0).Immediate() == 0;
}

// --- Merges

const CForwardBytesPass::Merge* CForwardBytesPass::FindMerge(uint32_t reg) const
{
    const Merge* merge = std::ranges::find_if(
        merges_, [reg](const Merge& m) { return m.bytes->Destination(0).IsRegister(reg); });
    return merge == merges_.end() ? nullptr : merge;
}

// Whether the same byte of some dword arrives on every way, or zero.
bool CForwardBytesPass::FindMerges(CIRInstruction& merge, uint8_t& index)
{
    bool isKnown = false;
    merges_.Clear();
    Check(merges_.PushBack({&merge}));
    for (uint32_t i = 0; i < merges_.Size() && Ok(Status()); ++i) {
        const CIRInstruction& bytes = *merges_[i].bytes;
        for (const SIRSource& source : bytes.Sources()) {
            CIRInstruction* value = DefinitionOf(source);
            if (!value || !ReadsDword(source) || value->block->graph != merge.block->graph)
                return false;
            if (value->opcode == Phi && IsPlain(*value) && ServesSameChannels(*value, bytes)) {
                if (!FindMerge(source.reg) && !Check(merges_.PushBack({value})))
                    return false;
                continue;
            }
            const Byte byte = FindByte(bytes, source);
            if (byte.dword == 0 && IsZero(source.reg))
                continue;
            if (byte.dword == 0 || (isKnown && byte.index != index))
                return false;
            index = byte.index;
            isKnown = true;
        }
        if (merges_.Size() > kMostMerges)
            return false;
    }
    return isKnown && Ok(Status());
}

void CForwardBytesPass::Extract(const Merge& merge, uint8_t index)
{
    CIRInstruction& bytes = *merge.bytes;
    const SIRDestination result = bytes.Destination(0);
    const auto opcode = static_cast<IROpcode>(static_cast<uint32_t>(UnpackByteLowest) + index);
    RefPtr<CIRInstruction> extract =
        CreateInstruction(bytes.home, opcode, 8 * result.span, {.registers = result.span});
    if (extract) {
        RunLike(*extract, bytes);
        extract->Source(0).reg = merge.dwords;
        extract->Destination(0).reg = result.reg;
    }
    InsertBehindPhis(*bytes.block, std::move(extract));
    Remove(bytes);
}

CForwardBytesPass::Byte CForwardBytesPass::MergeDwords(CIRInstruction& merge)
{
    Byte merged;
    if (!IsPlain(merge) || !FindMerges(merge, merged.index))
        return {};
    for (Merge& bytes : merges_)
        bytes.dwords = NewRegister();
    merged.dword = merges_[0].dwords;
    for (const Merge& bytes : merges_) {
        RefPtr<CIRInstruction> dwords = bytes.bytes->Clone();
        if (dwords) {
            dwords->Destination(0).reg = bytes.dwords;
            for (SIRSource& source : dwords->Sources()) {
                const Merge* other = FindMerge(source.reg);
                const Byte byte = other ? Byte{other->dwords} : FindByte(*bytes.bytes, source);
                if (byte.dword != 0) // zero is a dword with the same bytes
                    source.reg = byte.dword;
            }
        }
        if (!InsertBefore(*bytes.bytes, std::move(dwords)))
            return {};
    }
    for (const Merge& bytes : merges_)
        if (Ok(Status()))
            Extract(bytes, merged.index);
    return merged;
}

bool CForwardBytesPass::Visit(CIRInstruction& ir)
{
    const SConversion* conversion = std::ranges::find(kConversions, ir.opcode, &SConversion::ofDword);
    if (conversion == std::end(kConversions) || ir.IsPredicated() || !ReadsDword(ir.Source(0)))
        return false;
    CIRInstruction* value = DefinitionOf(ir.Source(0));
    const Byte byte = value && value->opcode == Phi && ServesSameChannels(*value, ir)
                          ? MergeDwords(*value)
                          : FindByte(ir, ir.Source(0));
    if (byte.dword == 0 || !Ok(Status()))
        return false;
    SIRSource source = ir.Source(0);
    source.reg = byte.dword;
    source.element = byte.index;
    source.elementScaled = true;
    return Replace(ir, conversion->ofByte, {source});
}

} // namespace OXA
