// Shifts, masks, bit fields and sums of integers that need fewer operations than the program says.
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

constexpr uint32_t kAllBits = 0xFFFFFFFF;

std::optional<uint32_t> FindInteger(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source)
{
    const std::optional<Vec4Constant> constant = FindConstant(pass, ir, source);
    return constant ? constant->Uniform() : std::nullopt;
}

uint32_t LowBits(uint32_t count) { return count >= 32 ? kAllBits : (1u << count) - 1; }

bool Copy(CRewritePass& pass, CIRInstruction& ir, const SIRSource& source, IRDataType type)
{
    RefPtr<CIRInstruction> move = CreateReplacement(ir, TwinOf(ir, ScalarMove));
    if (move) {
        move->Destination(0).type = type;
        move->Source(0) = source;
    }
    return pass.Replace(ir, std::move(move));
}

bool CopyFirstSource(CRewritePass& pass, CIRInstruction& ir)
{
    return Copy(pass, ir, ir.Source(0), TypeOfCopy(ir, 0));
}

bool BecomeZero(CRewritePass& pass, CIRInstruction& ir)
{
    return Copy(pass, ir, ImmediateSource(0), IRDataType::U32);
}

// --- Shifts and masks

// (x >> n) << n is x without its lowest bits.
bool MaskInsteadOfShifts(CRewritePass& pass, CIRInstruction& shift)
{
    const CIRInstruction* inner = FindOperation(pass, shift, 0, TwinOf(shift, ScalarShiftRight));
    const std::optional<uint32_t> count = inner ? FindInteger(pass, shift, 1) : std::nullopt;
    const std::optional<SIRSource> value = inner ? ReadBehind(shift, 0, *inner, 0) : std::nullopt;
    if (!count || !value || !value->IsRegister() || shift.IsPredicated() || shift.Source(0).HasModifier() ||
        FindInteger(pass, *inner, 1) != count ||
        HasOpcodeChainUse(shift, pass.program.subject.client == COMPILER_CLIENT_TYPE::Direct3D12,
                          pass.chains))
        return false;
    return pass.Replace(shift, TwinOf(shift, ScalarAnd),
                        {*value, ImmediateSource(kAllBits << (*count & 31))});
}

// Counts of 64 bits are made of a word, of which the shift reads the lowest bits.
bool ReadCountOfWord(CRewritePass& pass, CIRInstruction& shift)
{
    if (const std::optional<uint32_t> known = pass.GetShiftCount(shift))
        return shift.Source(0).IsRegister() && shift.Source(1).IsRegister() &&
               pass.SetSource(shift, 1, ImmediateSource(*known));
    CIRInstruction* widened = pass.FindWidening(shift.Source(1));
    const CIRInstruction* mask = widened ? FindOperation(pass, *widened, 0, ScalarAnd) : nullptr;
    const std::optional<uint32_t> kept = mask ? FindInteger(pass, *mask, 1) : std::nullopt;
    const std::optional<SIRSource> count = mask ? ReadBehind(*widened, 0, *mask, 0) : std::nullopt;
    // Nothing else may read the widened word, nor may the shift move its own count.
    const auto isCount = [&shift](const CIRInstruction& user, uint32_t source) {
        return &user == &shift && source == 1;
    };
    if (!kept || (*kept & 63) != 63 || !count || !ReadsPlainDwords(*count) ||
        !pass.chains.AllReads(shift.Source(1).reg, isCount))
        return false;
    for (uint32_t i = 0; i < widened->SourceCount(); ++i)
        if (widened->Source(i).IsRegister()) // the high word may be anything
            pass.SetSource(*widened, i, *count);
    return true;
}

// A shift reads only the lowest bits of its count. A mask that keeps these can go, and one that clears them
// leaves nothing to shift.
bool ReadCountUnmasked(CRewritePass& pass, CIRInstruction& shift)
{
    const uint32_t read = GetDataTypeBytes(shift.GetSourceDataType(1)) == 4 ? 31 : 63;
    if (read == 63 && ReadCountOfWord(pass, shift))
        return true;
    for (const IROpcode opcode : {TwinOf(shift, ScalarAnd), ScalarAnd64}) {
        const CIRInstruction* mask = FindOperation(pass, shift, 1, opcode);
        const std::optional<uint32_t> kept = mask ? FindInteger(pass, *mask, 1) : std::nullopt;
        const std::optional<SIRSource> count = mask ? ReadBehind(shift, 1, *mask, 0) : std::nullopt;
        if (!kept || !count || count->isImmediate || count->HasModifier() || shift.Source(1).HasModifier())
            continue;
        if ((*kept & read) == read)
            return pass.SetSource(shift, 1, *count);
        return (*kept & read) == 0 && read == 31 && !shift.IsPredicated() && !shift.Destination(0).saturate &&
               CopyFirstSource(pass, shift);
    }
    return false;
}

// A field that was inserted into an empty register and is shifted back only needs a mask.
bool MaskInsertedField(CRewritePass& pass, CIRInstruction& shift)
{
    const CIRInstruction* insert = FindOperand(pass, shift, 0, ScalarBitInsert);
    const std::optional<uint32_t> offset = insert ? FindInteger(pass, shift, 1) : std::nullopt;
    const std::optional<uint32_t> width = insert ? FindInteger(pass, *insert, 0) : std::nullopt;
    if (!offset || !width || shift.IsPredicated() || shift.Source(0).HasModifier() ||
        FindInteger(pass, *insert, 1) != offset || FindInteger(pass, *insert, 3) != 0u ||
        pass.chains.OnlyUser(shift.Source(0).reg) != &shift)
        return false;
    // The field ends where the register does.
    const uint32_t bits = std::min(*width & 31, 32 - (*offset & 31));
    return pass.Replace(shift, ScalarAnd, {insert->Source(2), ImmediateSource(LowBits(bits))});
}

// x << 2 | 3 may arrive as the insertion of 30 bits above a constant, which takes a mask of its own.
bool ShiftInsteadOfInserting(CRewritePass& pass, CIRInstruction& insert)
{
    const std::optional<uint32_t> width = FindInteger(pass, insert, 0), offset = FindInteger(pass, insert, 1),
                                  base = FindInteger(pass, insert, 3);
    if (!width || !offset || !base || insert.IsPredicated() || insert.Source(2).HasModifier() ||
        !insert.Source(2).IsRegister())
        return false;
    const uint32_t bits = *width & 31, first = *offset & 31;
    if (bits + first < 32)
        return false;
    // MaskInsertedField needs no more than a mask for one that is only shifted back.
    const CIRInstruction* reader = *base == 0 ? pass.chains.OnlyUser(insert.Destination(0).reg) : nullptr;
    if (reader && reader->opcode == ScalarShiftRight && FindInteger(pass, *reader, 1) == offset)
        return false;
    const SIRSource field =
        pass.ComputeFor(insert, ScalarShiftLeft, {insert.Source(2), ImmediateSource(first)});
    return pass.Replace(insert, ScalarOr, {field, ImmediateSource(*base & LowBits(first))});
}

// Reads a byte or a word of each channel.
bool ExtractPart(CRewritePass& pass, CIRInstruction& ir, IROpcode extract, const SIRSource& whole,
                 uint32_t part)
{
    const CIRInstruction* definition = pass.DefinitionOf(whole);
    if (!ReadsPlainRegister(whole) || whole.IsPacked() || whole.elementScaled || ir.IsPredicated() ||
        (definition && definition->opcode == BroadcastElement))
        return false;
    SIRSource source = whole;
    source.element = static_cast<uint8_t>(part);
    source.elementScaled = true;
    return pass.Replace(ir, extract, {source});
}

// x >> 16 of which nothing reads more than a byte.
bool ExtractShiftedByte(CRewritePass& pass, CIRInstruction& shift)
{
    const uint32_t count = FindInteger(pass, shift, 1).value_or(0) & 31;
    return count != 0 && count % 8 == 0 && !shift.Destination(0).saturate &&
           AreUsesCompatible(shift, pass.chains) &&
           ExtractPart(pass, shift, ScalarU8ToU32, shift.Source(0), count / 8);
}

// x >> 16 & 0xFF and x >> 16 & 0xFFFF.
bool ExtractMaskedPart(CRewritePass& pass, CIRInstruction& mask)
{
    const std::optional<uint32_t> bits = FindInteger(pass, mask, 1);
    if (!bits || mask.Source(0).HasModifier())
        return false;
    if ((*bits & 0xFF) == 0xFF && !mask.IsPredicated() && FindOperand(pass, mask, 0, ScalarU8ToU32))
        return CopyFirstSource(pass, mask); // the value has no more bits
    const CIRInstruction* shift = FindOperand(pass, mask, 0, ScalarShiftRight);
    if (!shift)
        return false;
    const uint32_t count = FindInteger(pass, *shift, 1).value_or(0) & 31;
    if (*bits == 0xFF && count != 0 && count % 8 == 0)
        return ExtractPart(pass, mask, ScalarU8ToU32, shift->Source(0), count / 8);
    return *bits == 0xFFFF && count == 16 && ExtractPart(pass, mask, ScalarU16ToU32, shift->Source(0), 1);
}

// --- Bit fields

// A field of a field is a field of the whole.
bool JoinExtracts(CRewritePass& pass, CIRInstruction& extract)
{
    struct Field
    {
        uint32_t width;
        uint32_t offset;
    };
    const auto findField = [&pass](const CIRInstruction& ir) -> std::optional<Field> {
        const std::optional<uint32_t> width = FindInteger(pass, ir, 0), offset = FindInteger(pass, ir, 1);
        if (!width || !offset)
            return {};
        return Field{std::min(*width & 31, 32 - (*offset & 31)), *offset & 31};
    };
    const CIRInstruction* inner = FindOperation(pass, extract, 2, extract.opcode);
    const std::optional<Field> first = inner ? findField(*inner) : std::nullopt;
    const std::optional<Field> second = inner ? findField(extract) : std::nullopt;
    const std::optional<SIRSource> value = inner ? ReadBehind(extract, 2, *inner, 2) : std::nullopt;
    if (!first || !second || !value || extract.IsPredicated() || extract.Source(2).HasModifier())
        return false;
    Field joined{std::min(second->width, first->width - std::min(first->width, second->offset)),
                 first->offset + second->offset};
    const bool isSigned = extract.opcode == ScalarBitExtractS32;
    if (joined.width == 0 && isSigned && first->width != 0 && second->width != 0) // copies of the sign
        joined = {1, first->offset + first->width - 1};
    if (joined.width == 0)
        return BecomeZero(pass, extract);
    const SIRSource width = pass.ComputeFor(extract, ScalarMove, {ImmediateSource(joined.width)});
    const SIRSource offset = pass.ComputeFor(extract, ScalarMove, {ImmediateSource(joined.offset)});
    return Ok(pass.Status()) && pass.Replace(extract, extract.opcode, {width, offset, *value});
}

// A byte or a word with its sign is a number of its own, which a move extends.
bool ExtendByMove(CRewritePass& pass, CIRInstruction& extract)
{
    const uint32_t width = FindInteger(pass, extract, 0).value_or(0);
    const uint32_t offset = FindInteger(pass, extract, 1).value_or(1);
    return (width == 8 || width == 16) && offset % width == 0 && offset < 32 &&
           !extract.Destination(0).saturate &&
           ExtractPart(pass, extract, width == 8 ? ScalarS8ToS32 : ScalarS16ToS32, extract.Source(2),
                       offset / width);
}

// A byte or a word can be converted to a float without becoming an integer of 32 bits first.
bool ConvertPart(CRewritePass& pass, CIRInstruction& conversion)
{
    if (conversion.Source(0).HasModifier() || conversion.IsPredicated())
        return false;
    struct Part
    {
        IROpcode extracted; // by this operation
        IROpcode convert;
    };
    constexpr Part kParts[] = {{ScalarS8ToS32, ScalarS8ToF32},
                               {ScalarS16ToS32, ScalarS16ToF32},
                               {ScalarU8ToU32, ScalarU8ToF32},
                               {ScalarU16ToU32, ScalarU16ToF32}};
    const bool isSigned = conversion.opcode == ScalarS32ToF32;
    for (const Part& part : std::span(kParts).subspan(isSigned ? 0 : 2))
        if (const CIRInstruction* extract = FindOperand(pass, conversion, 0, part.extracted))
            return pass.Replace(conversion, part.convert, {extract->Source(0)});
    // After such a shift, the upper part needs no mask.
    const CIRInstruction* shift = FindOperand(pass, conversion, 0, ScalarShiftRight);
    const uint32_t count = shift ? FindInteger(pass, *shift, 1).value_or(0) & 31 : 0;
    return (count == 16 || count == 24) &&
           ExtractPart(pass, conversion, count == 16 ? ScalarU16ToF32 : ScalarU8ToF32, shift->Source(0),
                       count == 16 ? 1 : 3);
}

// --- Sums

// Whether an instruction combines a register with something else, as the rules below expect it.
bool TakesRegister(const CIRInstruction& ir, uint32_t source)
{
    const SIRSource& read = ir.Source(source);
    return read.IsRegister() && !read.HasModifier() && !read.IsPacked() && !ir.Destination(0).saturate &&
           !ir.IsPredicated() && ir.ExtraDestinationCount() == 0;
}

// What a sum adds to one of its sources.
struct Addend
{
    uint32_t source;
    uint32_t constant;
};

std::optional<Addend> FindAddend(const CRewritePass& pass, const CIRInstruction& sum)
{
    for (uint32_t i = 0; i < 2; ++i)
        if (const std::optional<uint32_t> constant = FindInteger(pass, sum, 1 - i);
            constant && TakesRegister(sum, i))
            return Addend{i, *constant};
    return {};
}

// 64-bit operations extend a constant of 32 bits, so that the joined one must be that number, too.
bool FitsConstant(const CIRInstruction& ir, uint64_t value)
{
    return !ir.Has(IRTrait::WideData) || value <= 0x7FFFFFFF;
}

// x + 3 + 4 is x + 7.
bool JoinAddends(CRewritePass& pass, CIRInstruction& sum)
{
    const std::optional<Addend> outer = FindAddend(pass, sum);
    const CIRInstruction* sooner = outer ? FindOperation(pass, sum, outer->source, sum.opcode) : nullptr;
    const std::optional<Addend> inner = sooner ? FindAddend(pass, *sooner) : std::nullopt;
    const std::optional<SIRSource> value =
        inner ? ReadBehind(sum, outer->source, *sooner, inner->source) : std::nullopt;
    if (!value || pass.chains.OnlyUser(sum.Source(outer->source).reg) != &sum)
        return false;
    const uint64_t joined = uint64_t{inner->constant} + outer->constant;
    return FitsConstant(sum, joined) &&
           pass.Replace(sum, sum.opcode, {*value, ImmediateSource(static_cast<uint32_t>(joined))});
}

// (x + 5) << 2 is (x << 2) + 20: constants that end a sum can become part of an address.
bool ShiftBeforeAdding(CRewritePass& pass, CIRInstruction& shift)
{
    const std::optional<uint32_t> count = TakesRegister(shift, 0) ? pass.GetShiftCount(shift) : std::nullopt;
    if (!count)
        return false;
    const bool isWide = shift.Has(IRTrait::WideData);
    for (const IROpcode add : {isWide ? ScalarAddS64 : ScalarAddS32, isWide ? ScalarAddU64 : ScalarAddU32}) {
        const CIRInstruction* sum = FindOperation(pass, shift, 0, add);
        const std::optional<Addend> addend = sum ? FindAddend(pass, *sum) : std::nullopt;
        const std::optional<SIRSource> value =
            addend ? ReadBehind(shift, 0, *sum, addend->source) : std::nullopt;
        if (!value || pass.chains.OnlyUser(shift.Source(0).reg) != &shift)
            continue;
        const uint64_t moved = uint64_t{addend->constant} << *count;
        if (!FitsConstant(shift, moved))
            return false;
        const SIRSource shifted = pass.ComputeFor(shift, shift.opcode, {*value, ImmediateSource(*count)});
        pass.foundEqualValues = true;
        return shifted.IsRegister() &&
               pass.Replace(shift, add, {shifted, ImmediateSource(static_cast<uint32_t>(moved))});
    }
    return false;
}

// --- Other widths

struct Narrowed
{
    IROpcode wide;
    IROpcode narrow;
};

constexpr Narrowed kNarrowed[] = {
    {ScalarAddS64, ScalarAddS32},
    {ScalarAddU64, ScalarAddU32},
    {ScalarSubtractU64, ScalarSubtractU32},
    {ScalarAnd64, ScalarAnd},
    {ScalarOr64, ScalarOr},
    {ScalarXor64, ScalarXor},
    {ScalarShiftLeft64, ScalarShiftLeft},
};

// The lower half of a source that was widened, or is constant, if it still holds where the reader stands.
std::optional<SIRSource> FindLowHalf(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source,
                                     const CIRInstruction& reader)
{
    const SIRSource& read = ir.Source(source);
    if (read.isImmediate)
        return ImmediateSource(read.Immediate());
    const CIRInstruction* widened = pass.FindWidening(read);
    return widened && RunOnSameChannels(*widened, ir) && pass.FindsSameValues(*widened, reader)
               ? std::optional(widened->Source(0))
               : std::nullopt;
}

// A 64-bit result of which only the lower half is read, from values that had 32 bits.
bool ComputeLowHalf(CRewritePass& pass, CIRInstruction& unpack)
{
    const CIRInstruction* wide = pass.DefinitionOf(unpack.Source(0));
    const Narrowed* row =
        wide ? std::ranges::find(kNarrowed, wide->opcode, &Narrowed::wide) : std::end(kNarrowed);
    if (row == std::end(kNarrowed) || FindOperand(pass, unpack, 0, wide->opcode) != wide ||
        unpack.Source(0).HasModifier() || pass.chains.HasUses(unpack.Destination(1).reg))
        return false;
    std::optional<SIRSource> a = FindLowHalf(pass, *wide, 0, unpack);
    const std::optional<SIRSource> b = FindLowHalf(pass, *wide, 1, unpack);
    if (!a || !b)
        return false;
    if (wide->opcode == ScalarShiftLeft64) {
        const std::optional<uint32_t> count = pass.GetShiftCount(*wide);
        if (!count)
            return false;
        if (*count > 31)
            return BecomeZero(pass, unpack);
    }
    if (a->isImmediate) // only the last source of a native instruction can be one
        a = pass.ComputeFor(unpack, ScalarMove, {*a});
    return pass.Replace(unpack, row->narrow, {*a, *b});
}

// A value with zero as its upper half is only widened.
bool WidenInsteadOfPacking(CRewritePass& pass, CIRInstruction& pack)
{
    return pass.program.isOpenCL && pack.home.generation >= Generation::FamC && !pack.IsPredicated() &&
           FindInteger(pass, pack, 1) == 0u && pass.Replace(pack, ScalarU32ToS64, {pack.Source(0)});
}

struct FusedProduct
{
    IROpcode sum;
    IROpcode product;
    IROpcode fused;
};

constexpr FusedProduct kFusedProducts[] = {
    {ScalarAddS32, ScalarMultiplyWideS32, ScalarMultiplyAddS32},
    {ScalarAddU32, ScalarMultiplyWideU32, ScalarMultiplyAddU32},
};

// Early generations have an accumulator that adds while it multiplies integers. It saturates in another way.
// Shorter integers are computed with 32 bits.
bool FuseIntegerProduct(CRewritePass& pass, CIRInstruction& sum)
{
    constexpr uint32_t kLow = 1; // word of the product
    const FusedProduct& row = *std::ranges::find(kFusedProducts, sum.opcode, &FusedProduct::sum);
    if (sum.home.generation > Generation::FamB || sum.width != 8 || sum.IsPredicated() ||
        sum.Destination(0).saturate || sum.ExtraDestinationCount() != 0 ||
        sum.Source(0).reg == sum.Source(1).reg)
        return false;
    for (uint32_t i = 0; i < 2; ++i) {
        const SIRSource& read = sum.Source(i);
        const CIRInstruction* product = pass.DefinitionOf(read);
        if (!product || product->opcode != row.product || product->IsPredicated() ||
            !RunOnSameChannels(*product, sum) || !pass.FindsSameValues(*product, sum) ||
            !product->Destination(kLow).IsRegister(read.reg) || product->Destination(kLow).saturate ||
            !ReadsPlainRegister(read) || read.packing != product->Destination(kLow).packing ||
            pass.chains.OnlyUser(read.reg) != &sum || pass.chains.HasUses(product->Destination(0).reg))
            continue;
        RefPtr<CIRInstruction> fused = CreateReplacement(sum, row.fused);
        if (fused) {
            fused->Source(0) = product->Source(0);
            fused->Source(1) = product->Source(1);
            fused->Source(2) = sum.Source(1 - i);
            for (uint32_t scratch = 1; scratch < fused->DestinationCount(); ++scratch)
                fused->Destination(scratch).reg = pass.NewRegister(fused->Destination(scratch).span);
        }
        return pass.Replace(sum, std::move(fused));
    }
    return false;
}

// --- Products by a word

// Whether a reader needs no more of a number than its lowest word.
bool ReadsLowWord(const CIRInstruction& reader, uint32_t source)
{
    const SIRSource& read = reader.Source(source);
    if (source != 0 || (read.elementScaled && read.element != 0))
        return false;
    return reader.opcode == ScalarAnd
               ? reader.Source(1).isImmediate && reader.Source(1).Immediate() <= UINT16_MAX
               : GetDataTypeBytes(TraitsOf(reader.opcode).sourceType) <= 2;
}

// Whether the lowest word of a factor tells all of it, also its sign.
bool FitsSignedWord(const CRewritePass& pass, const SIRSource& factor)
{
    if (factor.isImmediate)
        return factor.Immediate() == static_cast<uint32_t>(static_cast<int16_t>(factor.Immediate()));
    const CIRInstruction* value = pass.DefinitionOf(factor);
    if (!value || value->IsPredicated())
        return false;
    switch (value->opcode) {
    case ScalarS8ToS32:
    case ScalarS16ToS32:
    case ScalarU8ToS32:
    case ScalarU8ToU32:
        return true;
    case ScalarAnd:
        return value->Source(1).isImmediate && value->Source(1).Immediate() <= INT16_MAX;
    case ScalarShiftRight:
        return pass.GetShiftCount(*value).value_or(0) > 16;
    case ScalarShiftRightSigned:
        return pass.GetShiftCount(*value).value_or(0) >= 16;
    default:
        return false;
    }
}

// The multiplier takes 16 bits of a factor at a time, and most products of short integers need no others.
bool MultiplyByWord(CRewritePass& pass, CIRInstruction& product)
{
    const bool adds = product.GetRegularSourceCount() == 3;
    const uint32_t kept = adds ? 0 : 1; // a wide product has its high half first
    const SIRDestination& result = product.Destination(kept);
    const SIRSource& factor = product.Source(1);
    const bool isShort = factor.isImmediate && factor.Immediate() <= UINT16_MAX; // one instruction as it is
    if (isShort || !result.IsRegister() || result.IsPacked() || result.saturate ||
        (!adds && pass.chains.HasUses(product.Destination(0).reg)))
        return false;
    for (uint32_t i = 0; i < product.GetRegularSourceCount(); ++i)
        if (!TakesRegister(product, i) && (i == 0 || !product.Source(i).isImmediate))
            return false;
    const bool isTruncated = pass.chains.AllReads(result.reg, ReadsLowWord);
    const auto isWord = [&](uint32_t i) { return isTruncated || FitsSignedWord(pass, product.Source(i)); };
    const uint32_t word = isWord(1) ? 1 : 0;
    if (!isWord(word) || product.Source(1 - word).isImmediate) // which has its place behind a register
        return false;
    RefPtr<CIRInstruction> shorter = CreateReplacement(product, ScalarMultiplyAddS32ByS16, kept);
    if (shorter) {
        shorter->Source(0) = product.Source(1 - word);
        shorter->Source(1) = product.Source(word);
        shorter->Source(1).readUnsigned = false; // left from a packed register that it was read from before
        shorter->Source(2) = adds ? product.Source(2) : ImmediateSource(0);
    }
    return pass.Replace(product, std::move(shorter));
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarShiftRight,  MaskInsertedField,   kBeforeLastRound, Exactness::SameBits, {FoldBitFieldShifts}},
    {ScalarBitInsert,   ShiftInsteadOfInserting, kBeforeLastRound, Exactness::SameBits, {FoldBitFieldShifts}},
    {ScalarShiftRight,  ExtractShiftedByte,  kBeforeLastRound, Exactness::SameBits},
    {ScalarShiftLeft,   MaskInsteadOfShifts, kBeforeLastRound, Exactness::SameBits, {FoldShiftPairs}},
    {Vec4ShiftLeft,     MaskInsteadOfShifts, kBeforeLastRound, Exactness::SameBits, {FoldShiftPairs}},
    {ScalarShiftLeft,   ShiftBeforeAdding,   kBeforeLastRound, Exactness::SameBits, {DistributeShifts}},
    {ScalarShiftLeft64, ShiftBeforeAdding,   kBeforeLastRound, Exactness::SameBits, {DistributeShifts}},
    {ScalarAnd,         ExtractMaskedPart,   kInSecondRound,   Exactness::SameBits, {FoldMaskedShifts}},
    {{ScalarShiftRightSigned, ScalarShiftRight},     ReadCountUnmasked, kBeforeLastRound, Exactness::SameBits, {FoldMaskedShifts}},
    {{Vec4ShiftRightSigned, Vec4ShiftRight},         ReadCountUnmasked, kBeforeLastRound, Exactness::SameBits, {FoldMaskedShifts}},
    {{ScalarShiftRightSigned64, ScalarShiftRight64}, ReadCountUnmasked, kBeforeLastRound, Exactness::SameBits, {FoldMaskedShifts}},
    {{ScalarBitExtractU32, ScalarBitExtractS32},     JoinExtracts,      kBeforeLastRound, Exactness::SameBits, {MergeBitFields}},
    {ScalarBitExtractS32,          ExtendByMove,       kInSecondRound,   Exactness::SameBits},
    {ScalarS32ToF32,               ConvertPart,        kInSecondRound,   Exactness::SameBits},
    {ScalarU32ToF32,               ConvertPart,        kInSecondRound,   Exactness::SameBits},
    {{ScalarAddS32, ScalarAddU32}, JoinAddends,        kInFirstRound,    Exactness::SameBits, {MergeAddImmediates}},
    {ScalarAddS64,                 JoinAddends,        kBeforeLastRound, Exactness::SameBits, {MergeAddImmediates}},
    {ScalarAddU64,                 JoinAddends,        kBeforeLastRound, Exactness::SameBits, {MergeAddImmediates}},
    {{ScalarAddS32, ScalarAddU32}, FuseIntegerProduct, kInSecondRound,   Exactness::SameBits},
    {{ScalarMultiplyWideS32, ScalarMultiplyWideU32}, MultiplyByWord, kInLastRound,     Exactness::SameBits},
    {ScalarMultiplyAddS32,         MultiplyByWord,     kInLastRound,     Exactness::SameBits},
    {ScalarMultiplyAddU32,         MultiplyByWord,     kInLastRound,     Exactness::SameBits},
    {ScalarPack64,                 WidenInsteadOfPacking, kBeforeLastRound, Exactness::SameBits, {WordPairs}},
    {ScalarUnpack64,               ComputeLowHalf,     kBeforeLastRound, Exactness::SameBits, {NarrowWideIntegers}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kIntegerRules = kRules;

} // namespace OXA
