#include "passes/transform/separate_words.h"

#include "ir/classes/control/phi.h"
#include "ir/values/operand_queries.h"
#include "ir/values/patterns.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"
#include "passes/analysis/remove_dead_code.h"
#include "support/opcode_table.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kWordBits = 32;

enum class Rule : uint8_t
{
    Joined, // from words, or from constants
    Apart,
    Sum,
    Difference,
    Limit,
    ShiftLeft,
    ShiftRight,
};

struct SWideOperation
{
    IROpcode opcode;
    Rule rule;
    IROpcode narrow[2] = {None, None}; // for the low and the high word
};

constexpr SWideOperation kOperations[] = {
    {RegisterMove, Rule::Apart, {ScalarMove, ScalarMove}},
    {ScalarPack64, Rule::Joined},
    {ScalarLoadImmediate64, Rule::Joined},
    {ScalarNot64, Rule::Apart, {ScalarNot, ScalarNot}},
    {ScalarMoveS64, Rule::Apart, {ScalarMove, ScalarMove}},
    {ScalarAddS64, Rule::Sum, {ScalarAddS32, ScalarAddS32}},
    {ScalarMaximumS64, Rule::Limit, {ScalarMaximumU32, ScalarMaximumS32}}, // the sign is in the high word
    {ScalarMinimumS64, Rule::Limit, {ScalarMinimumU32, ScalarMinimumS32}},
    {ScalarAddU64, Rule::Sum, {ScalarAddU32, ScalarAddU32}},
    {ScalarSubtractU64, Rule::Difference, {ScalarSubtractU32, ScalarSubtractU32}},
    {ScalarMaximumU64, Rule::Limit, {ScalarMaximumU32, ScalarMaximumU32}},
    {ScalarMinimumU64, Rule::Limit, {ScalarMinimumU32, ScalarMinimumU32}},
    {ScalarAnd64, Rule::Apart, {ScalarAnd, ScalarAnd}},
    {ScalarOr64, Rule::Apart, {ScalarOr, ScalarOr}},
    {ScalarShiftRightSigned64, Rule::ShiftRight, {ScalarShiftRight, ScalarShiftRightSigned}},
    {ScalarShiftLeft64, Rule::ShiftLeft},
    {ScalarShiftRight64, Rule::ShiftRight, {ScalarShiftRight, ScalarShiftRight}},
    {ScalarXor64, Rule::Apart, {ScalarXor, ScalarXor}},
    {ScalarS32ToS64, Rule::Joined},
    {ScalarU32ToS64, Rule::Joined},
    {ScalarS16ToS64, Rule::Joined, {ScalarS16ToS32}},
    {ScalarU16ToS64, Rule::Joined, {ScalarU16ToU32}},
    {ScalarS8ToS64, Rule::Joined, {ScalarS8ToS32}},
    {ScalarU8ToS64, Rule::Joined, {ScalarU8ToU32}},
    {ScalarS32ToU64, Rule::Joined},
    {ScalarU32ToU64, Rule::Joined},
    {ScalarS16ToU64, Rule::Joined, {ScalarS16ToS32}},
    {ScalarU16ToU64, Rule::Joined, {ScalarU16ToU32}},
    {ScalarS8ToU64, Rule::Joined, {ScalarS8ToS32}},
    {ScalarU8ToU64, Rule::Joined, {ScalarU8ToU32}},
    {ScalarU64ToS64, Rule::Apart, {ScalarMove, ScalarMove}},
    {ScalarS64ToU64, Rule::Apart, {ScalarMove, ScalarMove}},
    {Phi, Rule::Apart},
};
static_assert(IsSortedByOpcode(kOperations));

const SWideOperation* FindOperation(const CIRInstruction& ir) { return FindRow<kOperations>(ir.opcode); }

// Conversions to fewer bits, and what they do with the low word.
struct SNarrowing
{
    IROpcode opcode;
    IROpcode narrow = None;
};

constexpr SNarrowing kNarrowings[] = {
    {ScalarS64ToS32},
    {ScalarS64ToU32},
    {ScalarS64ToS16, ScalarS32ToS16},
    {ScalarS64ToU16, ScalarS32ToU16},
    {ScalarS64ToS8, ScalarS32ToS8},
    {ScalarS64ToU8, ScalarS32ToU8},
    {ScalarU64ToS32},
    {ScalarU64ToU32},
    {ScalarU64ToS16, ScalarU32ToS16},
    {ScalarU64ToU16, ScalarU32ToU16},
    {ScalarU64ToS8, ScalarU32ToS8},
    {ScalarU64ToU8, ScalarU32ToU8},
};
static_assert(IsSortedByOpcode(kNarrowings));

bool ReadsAsItIs(const SIRSource& source) { return source.isImmediate || ReadsPlainDwords(source); }

// Neither predicated nor saturated, without flags and old values, and with whole dwords as operands.
bool IsPlain(const CIRInstruction& ir)
{
    if (ir.IsPredicated() || ir.TiedSourceCount() != 0 || ir.ExtraSourceCount() != 0 ||
        ir.ExtraDestinationCount() != 0)
        return false;
    return std::ranges::all_of(ir.Sources(), ReadsAsItIs) &&
           std::ranges::none_of(ir.Destinations(),
                                [](const SIRDestination& d) { return d.IsPacked() || d.saturate; });
}

bool IsShift(Rule rule) { return rule == Rule::ShiftLeft || rule == Rule::ShiftRight; }

uint32_t Shift(IROpcode opcode, uint32_t bits, uint32_t count)
{
    return opcode == ScalarShiftLeft          ? bits << count
           : opcode == ScalarShiftRightSigned ? static_cast<uint32_t>(static_cast<int32_t>(bits) >> count)
                                              : bits >> count;
}

bool CanSeparate(const CPass& pass, const CIRInstruction& ir, const SWideOperation& operation)
{
    constexpr uint32_t kElements = 8;
    if (!IsPlain(ir) || !ir.Destination(0).IsRegister())
        return false;
    for (uint32_t i = 1; i < ir.DestinationCount(); ++i)
        if (!ir.IsScratchDestination(i))
            return false;
    const uint32_t span = ir.Destination(0).span;
    const bool widensConstant =
        operation.rule == Rule::Joined && operation.narrow[0] != None && ir.Source(0).isImmediate;
    return (ir.IsPhi() ? span % 2 == 0 : span * kElements == 2u * ir.width) && !widensConstant &&
           (!IsShift(operation.rule) || pass.GetShiftCount(ir));
}

bool IsSplit(const CIRInstruction& ir) { return ir.opcode == ScalarUnpack64 && IsPlain(ir); }

} // namespace

CSeparateWordsPass::Value* CSeparateWordsPass::Find(uint32_t reg) const
{
    const uint32_t place = places_.Get(reg);
    return place ? &values_[place - 1] : nullptr;
}

CSeparateWordsPass::Value* CSeparateWordsPass::FindWords(const CIRInstruction& reader,
                                                         const SIRSource& source) const
{
    Value* value = source.IsRegister() ? Find(source.reg) : nullptr;
    return value && value->role != Role::Whole && ReadsAsItIs(source) &&
                   source.span == value->definition->Destination(0).span &&
                   MayShareChannels(*value->definition, reader)
               ? value
               : nullptr;
}

bool CSeparateWordsPass::ReadsWords(const CIRInstruction& reader, uint32_t reg) const
{
    const Value* result = reader.DestinationCount() != 0 ? Find(reader.Destination(0).reg) : nullptr;
    return (IsSplit(reader) || (result && result->role == Role::Apart)) &&
           std::ranges::all_of(reader.Sources(), [&](const SIRSource& source) {
               return !source.IsRegister(reg) || FindWords(reader, source);
           });
}

bool CSeparateWordsPass::Visit(CIRInstruction& ir)
{
    if (ReadLowWord(ir))
        return true;
    Collect(ir);
    return false;
}

// The integer that a conversion leaves is the low word, or comes from it.
bool CSeparateWordsPass::ReadLowWord(CIRInstruction& ir)
{
    const SNarrowing* row = FindRow<kNarrowings>(ir.opcode);
    if (!row || !IsPlain(ir) || !ir.Source(0).IsRegister())
        return false;
    const SIRDestination& result = ir.Destination(0);
    RefPtr<CIRInstruction> split =
        CreateInstruction(ir.home, ScalarUnpack64, ir.width, {.registers = result.span});
    if (!Check(SuccessIf(static_cast<bool>(split), ErrorCode::OutOfMemory)))
        return false;
    RunLike(*split, ir);
    split->Source(0) = ir.Source(0);
    split->Destination(1).reg = NewRegister(result.span);
    if (row->narrow == None) {
        split->Destination(0).reg = result.reg;
        return Replace(ir, std::move(split));
    }
    SIRSource low;
    low.reg = split->Destination(0).reg = NewRegister(result.span);
    low.span = result.span;
    CIRInstruction& added = *split;
    if (!InsertBefore(ir, std::move(split)))
        return false;
    Collect(added); // the walk only comes to what stands behind
    return Replace(ir, row->narrow, {low});
}

// --- Which values fall apart

void CSeparateWordsPass::Collect(CIRInstruction& ir)
{
    if (IsSplit(ir))
        Check(splits_.PushBack(&ir));
    const SWideOperation* operation = FindOperation(ir);
    if (!operation || !CanSeparate(*this, ir, *operation))
        return;
    Value value;
    value.definition = &ir;
    value.role = operation->rule == Rule::Joined ? Role::Joined : Role::Apart;
    if (Check(values_.PushBack(value)))
        places_[ir.Destination(0).reg] = values_.Size();
}

void CSeparateWordsPass::Wait(const Value& value)
{
    Check(waiting_.PushBack(static_cast<uint32_t>(&value - values_.Data())));
}

void CSeparateWordsPass::Read(Value& value, uint32_t words)
{
    if ((words & ~value.read) == 0)
        return;
    value.read |= words;
    Wait(value);
}

void CSeparateWordsPass::ReadWhole(Value& value)
{
    if (value.isReadWhole)
        return;
    value.isReadWhole = true;
    value.read = kBoth;
    Wait(value);
}

void CSeparateWordsPass::KeepWhole(Value& value)
{
    if (value.role != Role::Apart)
        return;
    value.role = Role::Whole;
    Wait(value);
}

// The words that must be computed: those that something reads and that aren't always zero.
uint32_t CSeparateWordsPass::LiveWords(const Value& value) const
{
    const SWordBits bits = bits_.Of(value.definition->Destination(0).reg);
    return value.read & ((bits[0] != 0) | (bits[1] != 0) << 1);
}

bool CSeparateWordsPass::MaySeparate(const Value& value) const
{
    using enum CompileOption;
    const bool isPair = LiveWords(value) == kBoth;
    if (round_ == WordRound::Unread && (isPair || value.read == kBoth))
        return false;
    // Readers of the whole get it widened again, which must spare widening a source of this value.
    const CIRInstruction& ir = *value.definition;
    const bool sparesSource = std::ranges::any_of(ir.Sources(), [&](const SIRSource& source) {
        return source.IsRegister() && chains.OnlyUser(source.reg) == &ir;
    });
    if (value.isReadWhole && (isPair || !sparesSource))
        return false;
    return program.options[isPair                ? IntegerWidthSplits
                           : value.read == kBoth ? IntegerWidthWide
                                                 : IntegerWidthHalves] != 0;
}

bool CSeparateWordsPass::FindWord(const CIRInstruction& ir, uint32_t word, Word& found) const
{
    const SWideOperation& operation = *FindOperation(ir);
    const SWordBits a = bits_.Read(ir.Source(0));
    const SWordBits b = ir.SourceCount() > 1 ? bits_.Read(ir.Source(1)) : SWordBits{};
    const auto compute = [&found](IROpcode opcode, uint32_t from, uint32_t count = 0) {
        found.opcode = opcode;
        found.from = static_cast<uint8_t>(from);
        found.count = static_cast<uint8_t>(count);
        return true;
    };
    compute(operation.narrow[word], word);
    const uint32_t count = IsShift(operation.rule) ? *GetShiftCount(ir) : 0;
    switch (operation.rule) {
    case Rule::Joined:
    case Rule::Apart:
        return true;
    case Rule::Sum:
        return word == 0 || BitsOfSum(a[0], b[0]) <= kWordBits;
    case Rule::Difference:
        return word == 0 || b[0] == 0;
    case Rule::Limit:
        return a[1 - word] == 0 && b[1 - word] == 0;
    case Rule::ShiftLeft:
        if (count >= kWordBits)
            return compute(ScalarShiftLeft, 0, count - kWordBits);
        if (word == 0 || a[0] == 0 || a[0] + count <= kWordBits)
            return compute(ScalarShiftLeft, word, count);
        return a[1] == 0 && compute(ScalarShiftRight, 0, kWordBits - count);
    case Rule::ShiftRight:
        if (count >= kWordBits) // above it there are copies of the sign
            return compute(operation.narrow[1], 1, word == 0 ? count - kWordBits : kWordBits - 1);
        if (word == 1 || a[1] == 0 || count == 0)
            return compute(operation.narrow[word], word, count);
        if (a[0] <= count)
            return compute(ScalarShiftLeft, 1, kWordBits - count);
        // The bits that come down from the high word don't matter where only the lowest byte is read.
        return count + 8 <= kWordBits && AreUsesCompatible(ir, chains) && compute(ScalarShiftRight, 0, count);
    }
    return false;
}

void CSeparateWordsPass::Judge(Value& value)
{
    const CIRInstruction& ir = *value.definition;
    if (value.role == Role::Apart) {
        const uint32_t live = LiveWords(value);
        bool fallsApart = MaySeparate(value);
        for (uint32_t word = 0; word < 2 && fallsApart; ++word)
            fallsApart = !(live >> word & 1) || FindWord(ir, word, value.words[word]);
        if (!fallsApart)
            return KeepWhole(value);
        for (uint32_t word = 0; word < 2; ++word)
            for (const SIRSource& source : ir.Sources())
                if (source.IsRegister() && live >> word & 1)
                    Read(*Find(source.reg), 1u << value.words[word].from);
    } else if (value.role == Role::Whole) {
        for (const SIRSource& source : ir.Sources())
            if (Value* read = source.IsRegister() ? Find(source.reg) : nullptr)
                ReadWhole(*read);
        for (const CIRInstruction& user : chains.UsersOf(ir.Destination(0).reg))
            if (Value* result = user.DestinationCount() != 0 ? Find(user.Destination(0).reg) : nullptr)
                KeepWhole(*result);
    }
}

void CSeparateWordsPass::Judge()
{
    for (Value& value : values_) {
        const CIRInstruction& ir = *value.definition;
        const auto isFree = [&](const SIRSource& source) {
            return source.isImmediate || FindWords(ir, source);
        };
        if (value.role == Role::Apart && !std::ranges::all_of(ir.Sources(), isFree))
            KeepWhole(value);
    }
    for (Value& value : values_)
        if (value.role == Role::Apart)
            for (const CIRInstruction& user : chains.UsersOf(value.definition->Destination(0).reg))
                if (!ReadsWords(user, value.definition->Destination(0).reg))
                    ReadWhole(value);
    for (const CIRInstruction* split : splits_)
        if (Value* value = FindWords(*split, split->Source(0)))
            for (uint32_t word = 0; word < 2; ++word)
                if (split->Destination(word).IsRegister() && chains.HasUses(split->Destination(word).reg))
                    Read(*value, 1u << word);
    while (!waiting_.Empty() && Ok(Status()))
        Judge(values_[waiting_.PopBack()]);
}

// --- The words of these values

RefPtr<CIRInstruction> CSeparateWordsPass::Compute(const Value& value, IROpcode opcode, uint32_t reg,
                                                   std::initializer_list<SIRSource> sources) const
{
    const CIRInstruction& ir = *value.definition;
    const uint32_t span = ir.Destination(0).span / 2u;
    RefPtr<CIRInstruction> word =
        CreateInstruction(ir.home, opcode, ir.IsPhi() ? 8 * span : ir.width, {.registers = span});
    if (word) {
        RunLike(*word, ir);
        word->Destination(0).reg = reg;
        if (TraitsOf(opcode).Has(IRTrait::LikeResult))
            word->Destination(0).type = IRDataType::U32;
        std::ranges::copy(sources, word->AllSources().begin());
    }
    return word;
}

// Where the value is defined, but behind all phis.
void CSeparateWordsPass::InsertAt(const Value& value, RefPtr<CIRInstruction> added)
{
    CIRInstruction& ir = *value.definition;
    ir.IsPhi() ? InsertBehindPhis(*ir.block, std::move(added)) : InsertBefore(ir, std::move(added));
}

// Computes a word by an operation of its own, unless that was done before.
SIRSource CSeparateWordsPass::Add(Value& value, uint32_t word, IROpcode opcode,
                                  std::initializer_list<SIRSource> sources)
{
    const bool isNew = value.words[word].reg == 0;
    const SIRSource result = NameWord(value, word);
    if (isNew)
        InsertAt(value, Compute(value, opcode, result.reg, sources));
    return result;
}

SIRSource CSeparateWordsPass::NameWord(Value& value, uint32_t word)
{
    uint32_t& reg = value.words[word].reg;
    if (reg == 0)
        reg = NewRegister();
    SIRSource source;
    source.reg = reg;
    source.span = value.definition->Destination(0).span / 2;
    return source;
}

SIRSource CSeparateWordsPass::WordOf(const SIRSource& source, uint32_t word)
{
    return source.isImmediate ? ImmediateSource(word == 0 ? source.Immediate() : 0)
                              : WordOf(*Find(source.reg), word);
}

SIRSource CSeparateWordsPass::WordOf(Value& value, uint32_t word)
{
    const CIRInstruction& ir = *value.definition;
    if (bits_.Of(ir.Destination(0).reg)[word] == 0)
        return ImmediateSource(0);
    if (value.role == Role::Apart)
        return NameWord(value, word);
    if (ir.SourceCount() == 2)
        return ir.Source(word);
    const IROpcode widen = FindOperation(ir)->narrow[0];
    const SIRSource low = widen == None ? ir.Source(0) : Add(value, 0, widen, {ir.Source(0)});
    if (word == 0)
        return low;
    if (low.isImmediate)
        return ImmediateSource(~0u);
    return Add(value, word, ScalarShiftRightSigned, {low, ImmediateSource(kWordBits - 1)});
}

SIRSource CSeparateWordsPass::RegisterOf(const SIRSource& source, uint32_t word)
{
    const SIRSource read = WordOf(source, word);
    return read.IsRegister() ? read : Add(*Find(source.reg), word, ScalarMove, {read});
}

RefPtr<CIRInstruction> CSeparateWordsPass::MergeWord(const Value& value, uint32_t word)
{
    const CIRInstruction& phi = *value.definition;
    RefPtr<CIRInstruction> part = phi.Clone();
    if (!part)
        return part;
    As<CIRPhi>(*part).SetSpan(phi.Destination(0).span / 2);
    part->Destination(0).reg = value.words[word].reg;
    part->Destination(0).type = IRDataType::U32;
    for (uint32_t i = 0; i < phi.SourceCount(); ++i)
        part->Source(i) = RegisterOf(phi.Source(i), word);
    return part;
}

// Constants are shifted here.
RefPtr<CIRInstruction> CSeparateWordsPass::ShiftWord(const Value& value, const Word& word)
{
    const SIRSource shifted = WordOf(value.definition->Source(0), word.from);
    if (!shifted.isImmediate)
        return Compute(value, word.opcode, word.reg, {shifted, ImmediateSource(word.count)});
    const uint32_t bits = Shift(word.opcode, shifted.Immediate(), word.count);
    return Compute(value, ScalarMove, word.reg, {ImmediateSource(bits)});
}

RefPtr<CIRInstruction> CSeparateWordsPass::ComputeWord(const Value& value, const Word& word)
{
    const CIRInstruction& ir = *value.definition;
    SIRSource first = WordOf(ir.Source(0), word.from);
    if (ir.SourceCount() == 1)
        return Compute(value, word.opcode, word.reg, {first});
    SIRSource second = WordOf(ir.Source(1), word.from);
    // Native instructions take one constant, and that behind a register.
    const bool isCommutative = TraitsOf(word.opcode).Has(IRTrait::Commutative);
    if (first.isImmediate && !ir.Source(0).isImmediate && (second.isImmediate || !isCommutative))
        first = RegisterOf(ir.Source(0), word.from);
    else if (first.isImmediate && second.isImmediate)
        second = RegisterOf(ir.Source(1), word.from);
    if (first.isImmediate && isCommutative)
        std::swap(first, second);
    return Compute(value, word.opcode, word.reg, {first, second});
}

void CSeparateWordsPass::Separate(Value& value)
{
    CIRInstruction& ir = *value.definition;
    for (uint32_t word = 0; word < 2 && Ok(Status()); ++word) {
        if (!(LiveWords(value) >> word & 1))
            continue;
        NameWord(value, word);
        const Word& computed = value.words[word];
        InsertBefore(ir, ir.IsPhi()                         ? MergeWord(value, word)
                         : IsShift(FindOperation(ir)->rule) ? ShiftWord(value, computed)
                                                            : ComputeWord(value, computed));
    }
}

void CSeparateWordsPass::Separate(CIRInstruction& split)
{
    if (!FindWords(split, split.Source(0)))
        return;
    for (uint32_t word = 0; word < 2 && Ok(Status()); ++word) {
        const SIRDestination& result = split.Destination(word);
        if (result.IsRegister() && chains.HasUses(result.reg))
            Rename(result.reg, RegisterOf(split.Source(0), word).reg);
    }
    Remove(split);
}

// Joins the words for readers of the whole value, whose own definition goes.
void CSeparateWordsPass::Join(Value& value)
{
    CIRInstruction& ir = *value.definition;
    if (value.isReadWhole) {
        RefPtr<CIRInstruction> join =
            Compute(value, ScalarPack64, ir.Destination(0).reg, {WordOf(value, 0), WordOf(value, 1)});
        for (uint32_t i = 1; join && i < join->DestinationCount(); ++i)
            join->Destination(i).reg = NewRegister();
        InsertAt(value, std::move(join));
    }
    Remove(ir);
}

void CSeparateWordsPass::VisitProgram()
{
    if (Check(places_.Resize(chains.DefinitionCount())))
        CPass::VisitProgram();
    // Nothing falls apart without values that are joined from words.
    if (std::ranges::find(values_, Role::Joined, &Value::role) == values_.end() || !Check(bits_.Find(*this)))
        return;
    Judge();
    for (Value& value : values_)
        if (value.role == Role::Apart)
            Separate(value);
    for (CIRInstruction* split : splits_)
        if (Ok(Status()))
            Separate(*split);
    for (Value& value : values_)
        if (value.role == Role::Apart && Ok(Status()))
            Join(value);
    if (Changes() != 0 && Ok(Status()))
        Check(RunPass<CRemoveDeadCodePass>(program));
}

} // namespace OXA
