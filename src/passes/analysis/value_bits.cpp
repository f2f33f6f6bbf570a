#include "passes/analysis/value_bits.h"

#include "ir/type_codes.h"
#include "ir/values/operand_edits.h"
#include "ir/values/operand_queries.h"
#include "passes/base/pass.h"
#include "passes/base/program_walks.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kWordBits = 32;
constexpr SWordBits kAnyBits = {kWordBits, kWordBits};

enum class Rule : uint8_t
{
    Unknown,
    Copy,
    Widest,    // as many as the longest source
    Narrowest, // as the shortest
    Sum,
    Difference,
    ShiftsLeft,
    ShiftsRight,
    Pack,
    Unpack,
    Constant,
    ExtendSign, // to 64 bits
    ExtendZeros,
    Byte,
    HalfWord,
};

struct SOpcodeRule
{
    IROpcode opcode;
    Rule rule;
};

// clang-format off
constexpr SOpcodeRule kOpcodeRules[] = {
    {RegisterMove, Rule::Copy}, {TypedMove, Rule::Copy}, {ScalarMove, Rule::Copy}, {ScalarMoveS64, Rule::Copy},
    {ScalarU32ToS32, Rule::Copy}, {ScalarS32ToU32, Rule::Copy},
    {Phi, Rule::Widest},
    {ScalarOr, Rule::Widest}, {ScalarOr64, Rule::Widest}, {ScalarXor, Rule::Widest}, {ScalarXor64, Rule::Widest},
    {ScalarMaximumS32, Rule::Widest}, {ScalarMaximumU32, Rule::Widest},
    {ScalarMinimumS32, Rule::Widest}, {ScalarMinimumU32, Rule::Widest},
    {ScalarMaximumS64, Rule::Widest}, {ScalarMaximumU64, Rule::Widest},
    {ScalarMinimumS64, Rule::Widest}, {ScalarMinimumU64, Rule::Widest},
    {ScalarAnd, Rule::Narrowest}, {ScalarAnd64, Rule::Narrowest},
    {ScalarAddS32, Rule::Sum}, {ScalarAddU32, Rule::Sum}, {ScalarAddS64, Rule::Sum}, {ScalarAddU64, Rule::Sum},
    {ScalarSubtractU32, Rule::Difference}, {ScalarSubtractU64, Rule::Difference},
    {ScalarShiftLeft, Rule::ShiftsLeft}, {ScalarShiftLeft64, Rule::ShiftsLeft},
    {ScalarShiftRight, Rule::ShiftsRight}, {ScalarShiftRight64, Rule::ShiftsRight},
    {ScalarPack64, Rule::Pack}, {ScalarUnpack64, Rule::Unpack},
    {ScalarLoadImmediate, Rule::Constant}, {ScalarLoadImmediate64, Rule::Constant},
    {ScalarS32ToS64, Rule::ExtendSign}, {ScalarS32ToU64, Rule::ExtendSign},
    {ScalarU32ToS64, Rule::ExtendZeros}, {ScalarU32ToU64, Rule::ExtendZeros},
    {UnpackByteLowest, Rule::Byte}, {UnpackByteSecond, Rule::Byte},
    {UnpackByteThird, Rule::Byte}, {UnpackByteHighest, Rule::Byte},
    {ScalarU8ToU32, Rule::Byte}, {ScalarU8ToS32, Rule::Byte},
    {UnpackWordLow, Rule::HalfWord}, {UnpackWordHigh, Rule::HalfWord},
    {ScalarU16ToU32, Rule::HalfWord},
    {ScalarU8ToU64, Rule::Byte}, {ScalarU8ToS64, Rule::Byte},
    {ScalarU16ToU64, Rule::HalfWord}, {ScalarU16ToS64, Rule::HalfWord},
};
// clang-format on

constexpr auto kRules = [] {
    std::array<Rule, kIROpcodeCount> rules{};
    for (const SOpcodeRule& row : kOpcodeRules)
        rules[static_cast<uint32_t>(row.opcode)] = row.rule;
    return rules;
}();

uint8_t AtMostWord(uint32_t bits) { return static_cast<uint8_t>(std::min(bits, kWordBits)); }

// What a word of so many bits has left after a shift by so many places to the left, or to the right.
uint8_t Shifted(uint32_t bits, int32_t places)
{
    return bits == 0 ? 0
                     : AtMostWord(static_cast<uint32_t>(std::max(0, static_cast<int32_t>(bits) + places)));
}

SWordBits ShiftLeft(SWordBits value, int32_t count)
{
    constexpr int32_t kWord = kWordBits;
    if (count >= kWord)
        return {0, Shifted(value[0], count - kWord)};
    return {Shifted(value[0], count), std::max(Shifted(value[1], count), Shifted(value[0], count - kWord))};
}

SWordBits ShiftRight(SWordBits value, int32_t count)
{
    constexpr int32_t kWord = kWordBits;
    if (count == 0)
        return value;
    if (count >= kWord)
        return {Shifted(value[1], kWord - count), 0};
    return {std::max(Shifted(value[0], -count), Shifted(value[1], kWord - count)), Shifted(value[1], -count)};
}

SWordBits Add(SWordBits a, SWordBits b)
{
    const uint32_t low = BitsOfSum(a[0], b[0]);
    uint32_t high = BitsOfSum(a[1], b[1]);
    if (low > kWordBits)
        high = std::max<uint32_t>(a[1], b[1]) + 1;
    return {AtMostWord(low), AtMostWord(high)};
}

} // namespace

uint32_t BitsOfSum(uint32_t a, uint32_t b) { return std::max(a, b) + (a != 0 && b != 0); }

SWordBits CValueBits::Of(uint32_t reg) const { return reg < bits_.Size() ? bits_[reg] : kAnyBits; }

SWordBits CValueBits::Read(const SIRSource& source) const
{
    if (source.isImmediate)
        return {static_cast<uint8_t>(std::bit_width(source.Immediate())), 0};
    if (!ReadsPlainRegister(source) || (source.IsPacked() && !source.readUnsigned))
        return kAnyBits;
    return source.IsPacked() ? SWordBits{source.packing == Packing::Byte ? uint8_t{8} : uint8_t{16}, 0}
                             : Of(source.reg);
}

SWordBits CValueBits::Judge(const CPass& pass, const CIRInstruction& ir, uint32_t destination) const
{
    const SIRDestination& result = ir.Destination(destination);
    const Rule rule = kRules[static_cast<uint32_t>(ir.opcode)];
    // Where a predicate or a mask says no, the old value stays.
    if (rule == Rule::Unknown || ir.IsPredicated() || ir.TiedSourceCount() != 0 || result.saturate ||
        result.IsPacked() || (result.type != IRDataType::None && GetDataTypeBytes(result.type) < 4) ||
        ir.SourceCount() == 0)
        return kAnyBits;
    const SWordBits first = Read(ir.Source(0));
    const SWordBits second = ir.SourceCount() > 1 ? Read(ir.Source(1)) : SWordBits{};
    switch (rule) {
    case Rule::Copy:
        return first;
    case Rule::Widest:
    case Rule::Narrowest: {
        SWordBits bits = first;
        for (const SIRSource& source : ir.Sources()) {
            const SWordBits read = Read(source);
            for (uint32_t word = 0; word < 2; ++word)
                bits[word] = rule == Rule::Widest ? std::max(bits[word], read[word])
                                                  : std::min(bits[word], read[word]);
        }
        return bits;
    }
    case Rule::Sum:
        return Add(first, second);
    case Rule::Difference:
        return second == SWordBits{} ? first : kAnyBits;
    case Rule::ShiftsLeft:
    case Rule::ShiftsRight: {
        const bool isWide = ir.Has(IRTrait::WideData);
        const SWordBits value = {first[0], isWide ? first[1] : uint8_t{0}};
        const std::optional<uint32_t> count = pass.GetShiftCount(ir);
        if (!count)
            return rule == Rule::ShiftsRight && !isWide ? value : kAnyBits;
        const auto places = static_cast<int32_t>(*count);
        return rule == Rule::ShiftsLeft ? ShiftLeft(value, places) : ShiftRight(value, places);
    }
    case Rule::Pack:
    case Rule::Constant:
        return {first[0], second[0]};
    case Rule::Unpack:
        return {first[destination], 0};
    case Rule::ExtendSign:
        return {first[0], first[0] == kWordBits ? uint8_t{kWordBits} : uint8_t{0}};
    case Rule::ExtendZeros:
        return {first[0], 0};
    case Rule::Byte:
    case Rule::HalfWord:
        return HasSourceModifiers(ir) ? kAnyBits
                                      : SWordBits{rule == Rule::Byte ? uint8_t{8} : uint8_t{16}, 0};
    case Rule::Unknown:
        break;
    }
    return kAnyBits;
}

// Whether a result has more bits than it seemed before.
bool CValueBits::Update(const CPass& pass, const CIRInstruction& ir)
{
    bool changed = false;
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i) {
        const SIRDestination& result = ir.Destination(i);
        if (!result.IsRegister() || result.reg >= bits_.Size())
            continue;
        const SWordBits bits = ir.IsScratchDestination(i) ? kAnyBits : Judge(pass, ir, i);
        for (uint32_t word = 0; word < 2; ++word) {
            changed |= bits[word] > bits_[result.reg][word];
            bits_[result.reg][word] = std::max(bits_[result.reg][word], bits[word]);
        }
    }
    return changed;
}

// Every result starts with no bits. One that turns out to have more corrects those that read it.
ErrorCode CValueBits::Find(const CPass& pass)
{
    const CIRProgram& program = pass.program;
    ErrorCode status = bits_.Resize(program.chains.DefinitionCount());
    if (!Ok(status))
        return status;
    std::ranges::fill(bits_, kAnyBits);
    ForEachBlock(program, [this](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            for (const SIRDestination& result : ir.Destinations())
                if (result.IsRegister() && result.reg < bits_.Size())
                    bits_[result.reg] = {};
    });

    Array<const CIRInstruction*> waiting;
    const auto update = [&](const CIRInstruction& ir) {
        if (!Update(pass, ir))
            return;
        for (const SIRDestination& result : ir.Destinations())
            if (result.IsRegister())
                for (const CIRInstruction& user : program.chains.UsersOf(result.reg))
                    Merge(status, waiting.PushBack(&user));
    };
    // In the order of control flow, one round settles all but what comes around loops and from calls.
    ForEachFunction(program, [&](const CIRFunction& function) {
        for (const CBasicBlock* block : function.flowGraph->ForwardOrder())
            for (const CIRInstruction& ir : block->Instructions())
                Update(pass, ir);
    });
    ForEachBlock(program, [&](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            update(ir);
    });
    while (!waiting.Empty() && Ok(status))
        update(*waiting.PopBack());
    return status;
}

} // namespace OXA
