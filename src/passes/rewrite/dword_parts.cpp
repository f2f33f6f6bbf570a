// Bytes, words and halves that come out of dwords and go into them.
#include "device/hardware_info.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"
#include "passes/rewrite/rules.h"
#include "passes/transform/precision_rules.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

// The operation behind a source, if the reader may as well read what that reads.
const CIRInstruction* FindReadable(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source)
{
    const CIRInstruction* operation =
        ReadsPlainRegister(reader.Source(source)) ? pass.DefinitionOf(reader.Source(source)) : nullptr;
    const bool isPlain = operation && !operation->IsPredicated() && operation->TiedSourceCount() == 0 &&
                         operation->AllDestinationCount() == 1 && !operation->Destination(0).saturate &&
                         RunOnSameChannels(*operation, reader) && pass.FindsSameValues(*operation, reader);
    return isPlain ? operation : nullptr;
}

bool IsHalf(const SIROperand& operand) { return operand.packing == Packing::Word; }

// A half is read where it lies in its dword.
bool ReadHalfInDword(CRewritePass& pass, CIRInstruction& conversion)
{
    const CIRInstruction* extract = FindReadable(pass, conversion, 0);
    if (!extract || (extract->opcode != UnpackWordLow && extract->opcode != UnpackWordHigh) ||
        !ReadsPlainDwords(conversion.Source(0)) || !ReadsPlainDwords(extract->Source(0)))
        return false;
    SIRSource half = extract->Source(0);
    if (extract->opcode == UnpackWordHigh) {
        half.element = 1;
        half.elementScaled = true;
    }
    return pass.SetSource(conversion, 0, half);
}

// Floats that are made of the bits of halves and become whole only then are made whole at once.
bool WidenAtOnce(CRewritePass& pass, CIRInstruction& move)
{
    const CIRInstruction* half = FindReadable(pass, move, 0);
    return half && half->opcode == ScalarF16ToF32 && IsHalf(half->Destination(0)) && IsHalf(move.Source(0)) &&
           move.Destination(0).type == IRDataType::F32 && !move.Destination(0).IsPacked() &&
           pass.Replace(move, ScalarF16ToF32, {half->Source(0)});
}

// Whether the reader takes the lower half of a dword, whatever stands above it.
bool ReadsLowWord(const CIRInstruction& reader, uint32_t source)
{
    switch (reader.opcode) {
    case ScalarF16ToF32:
        return !reader.Source(source).elementScaled; // which is how it names the upper one
    case ScalarAnd:
        return source < 2 && reader.Source(1 - source).isImmediate &&
               reader.Source(1 - source).Immediate() <= 0xFFFF;
    case PackWords: // which becomes something else where ShiftIntoPlace knows the lower one
        return source < 2 && reader.Source(2 + source).Immediate() == 0 &&
               (source == 1 || reader.width != 16);
    default:
        return ReadsBits(reader, source);
    }
}

// Whether the conversion gives all of its result, as it is.
bool IsPlain(const CIRInstruction& conversion)
{
    return !conversion.IsPredicated() && conversion.TiedSourceCount() == 0 &&
           !conversion.Destination(0).saturate;
}

// Lets the readers of a conversion read a value in its place.
bool ForwardHalf(CRewritePass& pass, CIRInstruction& conversion, const SIRSource& half)
{
    const uint32_t result = conversion.Destination(0).reg;
    const auto findsHalf = [&](const CIRInstruction& reader, uint32_t) {
        return pass.FindsSameValue(half, conversion, reader);
    };
    if (!IsHalf(half) || !ReadsPlainRegister(half) || !pass.chains.AllReads(result, findsHalf) ||
        !pass.Rename(result, half.reg))
        return false;
    pass.Remove(conversion);
    return true;
}

// The moves that make halves on later chips leave what was above them. It takes another operation to clear
// that, which is for those who read it. What is a half already needs no move either.
bool LeaveUpperWord(CRewritePass& pass, CIRInstruction& conversion)
{
    const SIRSource& value = conversion.Source(0);
    if (GenerationOf(conversion.home.platform) < Generation::FamC || !IsPlain(conversion) ||
        value.halfStride || !pass.chains.AllReads(conversion.Destination(0).reg, ReadsLowWord))
        return false;
    if (ForwardHalf(pass, conversion, value))
        return true;
    RefPtr<CIRInstruction> move = CreateReplacement(conversion, ScalarMove);
    if (move) {
        move->Source(0) = value;
        move->Destination(0).type = IRDataType::F32;
        move->Destination(0).packing = Packing::Word;
    }
    return pass.Replace(conversion, std::move(move));
}

// A half whose bits only become one again is still there. Beside other readers of the bits, it would take a
// register of its own.
bool ReadHalfBehindBits(CRewritePass& pass, CIRInstruction& conversion)
{
    const auto makesFloat = [](const CIRInstruction& reader, uint32_t) {
        return reader.opcode == ScalarF16ToF32;
    };
    const CIRInstruction* bits = FindReadable(pass, conversion, 0);
    const SIRDestination& result = conversion.Destination(0);
    return bits && GivesBitsOfHalf(*bits) && ReadsPlainDwords(conversion.Source(0)) && IsPlain(conversion) &&
           IsHalf(result) && bits->Source(0).halfStride == result.halfStride &&
           pass.chains.AllReads(bits->Destination(0).reg, makesFloat) &&
           ForwardHalf(pass, conversion, bits->Source(0));
}

// Packing takes the lower half of a dword, whatever stands above it, and also halves that lie closer.
bool PackFloats(CRewritePass& pass, CIRInstruction& pack)
{
    bool changed = false;
    for (uint32_t i = 0; i < 2; ++i) {
        const CIRInstruction* bits = FindReadable(pass, pack, i);
        if (bits && GivesBitsOfHalf(*bits) && pack.Source(2 + i).Immediate() == 0 &&
            IsHalf(bits->Source(0)) && ReadsPlainRegister(bits->Source(0)))
            changed |= pass.SetSource(pack, i, bits->Source(0));
        // Some chips make halves in two steps, of which the second one brings them close together.
        const CIRInstruction* closer = IsHalf(pack.Source(i)) ? FindReadable(pass, pack, i) : nullptr;
        if (closer && closer->opcode == ScalarMove && IsHalf(closer->Source(0)) &&
            ReadsPlainRegister(closer->Source(0)))
            changed |= pass.SetSource(pack, i, closer->Source(0));
    }
    return changed;
}

// Sixteen channels take their parts eight at a time. Masks and shifts serve all of them. Filters write no
// more than the part, for whole registers.
bool MaskPart(CRewritePass& pass, CIRInstruction& extract)
{
    const CIRInstruction* dword = pass.DefinitionOf(extract.Source(0));
    const auto readsDwords = [](const CIRInstruction& reader, uint32_t) {
        return reader.opcode != ScalarF16ToF32;
    };
    if (extract.width != 16 || !ReadsPlainDwords(extract.Source(0)) || extract.Destination(0).IsPacked() ||
        !dword || !RunOnSameChannels(*dword, extract) ||
        !pass.chains.AllReads(extract.Destination(0).reg, readsDwords))
        return false;
    switch (extract.opcode) {
    case UnpackByteLowest:
        return pass.Replace(extract, ScalarAnd, {extract.Source(0), ImmediateSource(0xFF)});
    case UnpackByteHighest:
        return pass.Replace(extract, ScalarShiftRight, {extract.Source(0), ImmediateSource(24)});
    case UnpackWordLow:
        return pass.Replace(extract, ScalarAnd, {extract.Source(0), ImmediateSource(0xFFFF)});
    case UnpackWordHigh:
        return pass.Replace(extract, ScalarShiftRight, {extract.Source(0), ImmediateSource(16)});
    default: // takes both
        return false;
    }
}

// Whether a value of 32 bits has nothing above its lower word.
bool IsWord(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source)
{
    const CIRInstruction* value = pass.DefinitionOf(reader.Source(source));
    return value && GivesBitsOfHalf(*value) && !value->IsPredicated() && RunOnSameChannels(*value, reader);
}

// They also pack words for all channels: two operations, or three, where packing takes four.
bool ShiftIntoPlace(CRewritePass& pass, CIRInstruction& pack)
{
    if (pack.width != 16 || !ReadsPlainDwords(pack.Source(0)) || !ReadsPlainDwords(pack.Source(1)) ||
        pack.Source(2).Immediate() != 0 || pack.Source(3).Immediate() != 0)
        return false;
    const SIRSource low = IsWord(pass, pack, 0)
                              ? pack.Source(0)
                              : pass.ComputeFor(pack, ScalarAnd, {pack.Source(0), ImmediateSource(0xFFFF)});
    const SIRSource high = pass.ComputeFor(pack, ScalarShiftLeft, {pack.Source(1), ImmediateSource(16)});
    return pass.Replace(pack, ScalarOr, {low, high});
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarF16ToF32,                                     ReadHalfInDword,    kInLastRound, Exactness::SameBits},
    {ScalarF16ToF32,                                     ReadHalfBehindBits, kInLastRound, Exactness::SameBits, {}, ScalarF32ToF16},
    {ScalarF32ToF16,                                     LeaveUpperWord,     kInLastRound, Exactness::SameBits},
    {ScalarMove,                                         WidenAtOnce,        kInLastRound, Exactness::SameBits, {}, ScalarF16ToF32},
    {PackWords,                                          PackFloats,         kInLastRound, Exactness::SameBits},
    {PackWords,                                          ShiftIntoPlace,     kInLastRound, Exactness::SameBits},
    {{UnpackByteLowest, UnpackWordHigh},                 MaskPart,           kInLastRound, Exactness::SameBits},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kDwordPartRules = kRules;

} // namespace OXA
