// The scalar path computes what is the same for all channels once for each element of a register. Such
// siblings share one instruction that works on the whole register.
#include "device/products.h"
#include "ir/type_codes.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"
#include "native/packing.h"
#include "passes/rewrite/rewrite_values.h"
#include "passes/rewrite/rules.h"
#include "passes/transform/precision_rules.h"

#include <algorithm>
#include <array>

namespace OXA {
namespace {

using enum IROpcode;
using enum CompileOption;

constexpr uint32_t kElements = 8;
// Siblings stand close together: what lies further away isn't looked for.
constexpr uint32_t kFarthestSibling = 96;

bool ReadsElement(const SIRSource& source)
{
    return source.IsRegister() && source.elementSelected && source.span == 1 && !source.IsPacked();
}

// An instruction on the whole register: for every element, whichever channels run.
RefPtr<CIRInstruction> CreateWhole(const CPass& pass, const CIRInstruction& model, IROpcode opcode)
{
    RefPtr<CIRInstruction> whole = CreateInstruction(model.home, opcode, kElements, {});
    if (whole) {
        whole->noMask = true;
        whole->sourceIndex = model.sourceIndex;
        whole->Destination(0).type = model.Destination(0).type;
        whole->Destination(0).saturate = model.Destination(0).saturate;
        whole->Destination(0).reg = pass.NewRegister();
    }
    return whole;
}

SIRSource Element(const CIRInstruction& whole, uint32_t element)
{
    SIRSource source;
    static_cast<SIROperand&>(source) = whole.Destination(0);
    source.element = static_cast<uint8_t>(element);
    source.elementSelected = true;
    return source;
}

SIRSource AllElements(SIRSource source)
{
    source.elementSelected = false;
    source.element = 0;
    return source;
}

// --- Siblings that do the same to several elements

bool IsUniform(const SIRSource& source) { return source.isImmediate || ReadsElement(source); }

bool MayGather(const CIRInstruction& ir)
{
    if (!std::ranges::all_of(ir.Sources(), IsUniform)) // most instructions fail here
        return false;
    // Derivatives and sums over channels look at the neighbours, which are others in the whole register.
    const bool looksAtNeighbours = ir.Has(IRTrait::StopsSinking) || !ir.IsHoistable() || !ir.IsMovable();
    // Instructions that the program marks as precise stay as they are, though the result would be the same.
    return ir.kind == IRKind::ScalarAlu && ir.IsUniformCandidate() && !looksAtNeighbours && !ir.precise &&
           !ir.Has(IRTrait::WideData) && ir.AllDestinationCount() == 1 && ir.ExtraSourceCount() == 0 &&
           ir.TiedSourceCount() == 0 && ir.Destination(0).span == ir.width / kElements &&
           !ir.Destination(0).IsPacked();
}

bool AreSiblings(const CIRInstruction& a, const CIRInstruction& b, uint32_t source)
{
    if (a.opcode != b.opcode || a.width != b.width || !RunOnSameChannels(a, b) || !MayGather(b) ||
        a.SourceCount() != b.SourceCount() || !a.IsEquivalentTo(b) ||
        a.Destination(0).saturate != b.Destination(0).saturate ||
        a.Destination(0).type != b.Destination(0).type)
        return false;
    for (uint32_t i = 0; i < a.SourceCount(); ++i) {
        SIRSource other = b.Source(i);
        if (i == source)
            other.element = a.Source(i).element;
        if (a.Source(i) != other)
            return false;
    }
    return true;
}

// Whether every reader can take an element in the place of a register.
bool AllReadersTakeElements(const CRewritePass& pass, const CIRInstruction& ir, uint32_t element)
{
    return pass.chains.AllReads(ir.Destination(0).reg, [&](const CIRInstruction& user, uint32_t source) {
        return pass.IsInSameRound(ir, ir, user) &&
               pass.MayReadElement(user, source, static_cast<uint8_t>(element), kIdentitySwizzle);
    });
}

bool GatherSiblings(CRewritePass& pass, CIRInstruction& ir)
{
    if (!MayGather(ir))
        return false;
    for (uint32_t source = 0; source < ir.SourceCount(); ++source) {
        if (!ReadsElement(ir.Source(source)) || !pass.chains.HasMoreUsesThan(ir.Source(source).reg, 1))
            continue;
        std::array<CIRInstruction*, kElements> siblings{};
        uint32_t found = 0, left = kFarthestSibling;
        for (CIRInstruction* other = &ir; other && left != 0; other = other->next, --left) {
            if (!AreSiblings(ir, *other, source))
                continue;
            const uint32_t element = other->Source(source).element;
            if (element < kElements && !siblings[element] && pass.chains.HasUses(other->Destination(0).reg) &&
                AllReadersTakeElements(pass, *other, element)) {
                siblings[element] = other;
                ++found;
            }
        }
        if (found < 2)
            continue;
        RefPtr<CIRInstruction> whole = CreateWhole(pass, ir, ir.opcode);
        CIRInstruction* gathered = whole.Get();
        if (whole) {
            std::ranges::copy(ir.Sources(), whole->Sources().begin());
            whole->Source(source) = AllElements(ir.Source(source));
            whole->SetComparison(ir.GetComparison());
        }
        if (!pass.InsertBefore(ir, std::move(whole)))
            return false;
        for (uint32_t element = 0; element < kElements; ++element) {
            bool allReplaced = true;
            if (siblings[element] && !pass.Check(pass.PropagateRegisterIntoUses(
                                         siblings[element]->Destination(0).reg, gathered->Destination(0).reg,
                                         static_cast<uint8_t>(element), false, allReplaced)))
                return false;
        }
        return true;
    }
    return false;
}

// --- Sums and products that combine each element with a value of its own and one that they share

// r[0] * (a * x) and r[1] * (a * y), or the other way round: a * (r[0] * x) and a * (r[1] * y).
struct JoinedOperands
{
    // Factors of the outer and of the inner operation: one of them is a register whose elements they read.
    SIRSource outer;
    SIRSource inner;
    bool innerVaries;

    static SIRSource KeyOf(const SIRSource& read, bool varies) { return varies ? AllElements(read) : read; }
    bool IsOuter(const SIRSource& read) const
    {
        return ReadsElement(read) && KeyOf(read, !innerVaries) == outer;
    }
    bool IsInner(const SIRSource& read) const
    {
        return ReadsElement(read) && (!inner.IsRegister() || KeyOf(read, innerVaries) == inner);
    }
};

struct Pair
{
    CIRInstruction* outer;
    SIRSource own;    // the operand that only the inner operation reads
    uint32_t element; // of the register that varies
};

// The inner operation, behind the operand that isn't the element, if it reads what the others share.
std::optional<Pair> FindPair(const CRewritePass& pass, CIRInstruction& outer, uint32_t element,
                             IROpcode opcode, JoinedOperands& joined)
{
    const uint32_t other = 1 - element;
    const SIRSource& read = outer.Source(other);
    const CIRInstruction* inner = FindOperand(pass, outer, other, opcode);
    if (!inner || read.HasModifier() || inner->block != outer.block || inner->ExtraDestinationCount() != 0 ||
        outer.ExtraDestinationCount() != 0 || outer.IsPredicated() ||
        pass.chains.OnlyUser(read.reg) != &outer ||
        (outer.opcode == ScalarMultiplyAdd && outer.Source(2).IsRegister(read.reg)))
        return {};
    for (uint32_t i = 0; i < 2; ++i)
        if (const SIRSource& operand = inner->Source(i); joined.IsInner(operand)) {
            if (inner->Source(1 - i).isImmediate && outer.opcode == ScalarMultiplyAdd)
                return {}; // which reads no constants
            joined.inner = JoinedOperands::KeyOf(operand, joined.innerVaries);
            const SIRSource& varying = joined.innerVaries ? operand : outer.Source(element);
            return Pair{&outer, inner->Source(1 - i), varying.element};
        }
    return {};
}

// Multiplies r by a once for all siblings: see JoinedOperands.
bool JoinOperands(CRewritePass& pass, CIRInstruction& ir, uint32_t element, bool innerVaries)
{
    const IROpcode opcode = ir.opcode == ScalarAdd ? ScalarAdd : ScalarMultiply;
    JoinedOperands shared{JoinedOperands::KeyOf(ir.Source(element), !innerVaries), {}, innerVaries};
    std::array<Pair, kElements> pairs;
    uint32_t found = 0, left = kFarthestSibling;
    for (CIRInstruction* other = &ir; other && left != 0 && found < pairs.size();
         other = other->next, --left) {
        const bool isLikeThis =
            other->opcode == opcode || (opcode == ScalarMultiply && other->opcode == ScalarMultiplyAdd);
        if (!isLikeThis || !RunOnSameChannels(*other, ir) || !pass.MayRound(*other) ||
            !shared.IsOuter(other->Source(element)))
            continue;
        if (const std::optional<Pair> pair = FindPair(pass, *other, element, opcode, shared))
            pairs[found++] = *pair;
        else if (other == &ir)
            return false;
    }
    if (found < 2)
        return false;
    RefPtr<CIRInstruction> whole = CreateWhole(pass, ir, opcode);
    CIRInstruction* joined = whole.Get();
    if (whole) {
        whole->Destination(0).saturate = false;
        whole->Source(0) = innerVaries ? shared.inner : shared.outer;
        whole->Source(1) = innerVaries ? shared.outer : shared.inner;
    }
    if (!pass.InsertBefore(ir, std::move(whole)))
        return false;
    for (const Pair& pair : std::span(pairs).first(found))
        if (!pass.SetSource(*pair.outer, element, Element(*joined, pair.element)) ||
            !pass.SetSource(*pair.outer, 1 - element, pair.own))
            return false;
    return true;
}

bool JoinWithRegister(CRewritePass& pass, CIRInstruction& ir)
{
    if (ReadsElement(ir.Source(0)) == ReadsElement(ir.Source(1)))
        return false;
    const uint32_t element = ReadsElement(ir.Source(0)) ? 0 : 1;
    return pass.chains.HasMoreUsesThan(ir.Source(element).reg, 1) &&
           (JoinOperands(pass, ir, element, false) || JoinOperands(pass, ir, element, true));
}

// --- Bytes that are read where they lie

// Reads a byte directly instead of x >> 8 & 0xFF, which takes an instruction of its own.
bool ReadBytesInPlace(CRewritePass& pass, CIRInstruction& ir)
{
    if (!ir.AcceptsByteSource() || ir.Destination(0).saturate || ir.HasImplicitDestination() ||
        ir.IsPredicated())
        return false;
    bool isChanged = false;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount() && Ok(pass.Status()); ++i) {
        const IRDataType type = ir.GetSourceDataType(i);
        // An element of a word has no bytes.
        if (!ReadsPlainRegister(ir.Source(i)) || ir.Source(i).IsPacked() || ir.IsSourceMarked(i) ||
            IsFloat(type) || GetDataTypeBytes(type) != 4)
            continue;
        std::optional<SIRSource> byte = pass.FindByteOfDword(ir, ir.Source(i));
        if (!byte)
            continue;
        byte->packing = Packing::Byte;
        byte->readUnsigned = true;
        isChanged |= pass.SetSource(ir, i, *byte);
    }
    return isChanged;
}

// --- Constants of 16 bits, two to a register

bool IsNarrowConstant(const CRewritePass& pass, const CIRInstruction& ir)
{
    const auto readsFirstWord = [](const SIRSource& source) {
        return source.elementSelected && source.element == 0 && !source.elementScaled &&
               source.packing == Packing::Word && !source.halfStride;
    };
    // What the program rounds in a mode of its own is left to the chip.
    if (ir.opcode != ScalarMove || ir.width != kElements || !ir.noMask || ir.IsPredicated() || ir.precise ||
        !ir.Source(0).isImmediate || ir.Destination(0).packing != Packing::Word ||
        ir.Destination(0).saturate || ir.Destination(0).halfStride ||
        (IsFloat(ir.Destination(0).type) && !pass.PrefersHalfFloats()))
        return false;
    const uint32_t reg = ir.Destination(0).reg;
    for (const CIRInstruction& reader : pass.chains.UsersOf(reg)) {
        if ((reader.GetRegularSourceCount() == 3 && !HasPackedHalves(ir.home.platform)) ||
            (IsFloat(ir.Destination(0).type) && (WantsOneSize(reader) || WantsWholeFloats(reader))))
            return false;
        for (uint32_t i = 0; i < reader.AllSourceCount(); ++i)
            if (reader.Source(i).IsRegister(reg) && !readsFirstWord(reader.Source(i)))
                return false;
    }
    return pass.chains.HasUses(reg);
}

uint32_t PackedConstant(const CIRInstruction& move)
{
    const uint32_t value = move.Source(0).Immediate();
    return IsFloat(move.Destination(0).type) ? NearestHalf(value) : value & 0xFFFF;
}

bool ReadPart(CRewritePass& pass, const CIRInstruction& move, uint32_t reg, uint32_t part)
{
    const uint32_t old = move.Destination(0).reg;
    for (CIRInstruction& reader : pass.chains.UsersOf(old))
        for (uint32_t i = 0; i < reader.AllSourceCount(); ++i) {
            SIRSource source = reader.Source(i);
            if (!source.IsRegister(old))
                continue;
            source.reg = reg;
            source.element = static_cast<uint8_t>(part);
            source.elementScaled = true;
            if (!pass.SetSource(reader, i, source))
                return false;
        }
    return true;
}

// Two constants in one register take a register less, and an instruction.
bool PackConstants(CRewritePass& pass, CIRInstruction& ir)
{
    if (!IsNarrowConstant(pass, ir))
        return false;
    uint32_t left = kFarthestSibling;
    const CIRInstruction* other = ir.next;
    while (other && left != 0 && !IsNarrowConstant(pass, *other)) {
        other = other->next;
        --left;
    }
    if (!other || left == 0)
        return false;
    RefPtr<CIRInstruction> both = CreateWhole(pass, ir, ScalarLoadRawImmediate);
    if (both) {
        both->Destination(0).type = IRDataType::U32;
        both->Source(0).MakeImmediate(PackedConstant(*other) << 16 | PackedConstant(ir));
    }
    const uint32_t reg = both ? both->Destination(0).reg : 0;
    return pass.InsertBefore(ir, std::move(both)) && ReadPart(pass, ir, reg, 0) &&
           ReadPart(pass, *other, reg, 1);
}

// clang-format off
constexpr RewriteRule kRules[] = {
    {ScalarMove, PackConstants, kInSecondRound, Exactness::SameBits, {PackImmediateMoves}},
    {{ScalarMove, ScalarMinimumU32}, ReadBytesInPlace, kInLastRound, Exactness::SameBits, {TrackRegisterValues}},
    {ScalarAdd,         JoinWithRegister, kInSecondRound, Exactness::MayRound, {MergeComponents, ChangeRounding}, ScalarAdd},
    {ScalarMultiply,    JoinWithRegister, kInSecondRound, Exactness::MayRound, {MergeComponents, ChangeRounding}, ScalarMultiply},
    {ScalarMultiplyAdd, JoinWithRegister, kInSecondRound, Exactness::MayRound, {MergeComponents, ChangeRounding}, ScalarMultiply},
    {{ScalarLoadImmediate, ScalarU32ToS64}, GatherSiblings, kInSecondRound, Exactness::SameBits, {GatherComponents}},
};
// clang-format on

} // namespace

const std::span<const RewriteRule> kElementRules = kRules;

} // namespace OXA
