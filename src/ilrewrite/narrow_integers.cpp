// Integers of 8 and 16 bits in whole registers: operations on them are those on 32 bits, whose results are
// then brought back to the width of the type. The bits above don't count in what they read: a byte that came
// from memory has none there, whether it is negative or not.
#include "ilrewrite/functions.h"
#include "ilrewrite/kept_indices.h"
#include "ilrewrite/precision.h"
#include "ilrewrite/rewrites.h"
#include "support/opcode_table.h"

#include <algorithm>

namespace OXA {
namespace {

using Op = ILOpcode;

struct Width
{
    uint8_t bits = 0; // 0: not an integer, or one that lies in its range
    bool isSigned = false;

    constexpr uint32_t Mask() const { return ~0u >> (32 - bits); }
    constexpr uint32_t Least() const { return isSigned ? ~(Mask() >> 1) : 0; }
    constexpr uint32_t Most() const { return isSigned ? Mask() >> 1 : Mask(); }
};
constexpr Width kAny = {}, kS8 = {8, true}, kU8 = {8, false}, kS16 = {16, true}, kU16 = {16, false},
                kS32 = {32, true}, kU32 = {32, false};

struct NarrowOperation
{
    Op opcode;
    Op wide;
    Width result = kAny;
    Width source = kAny;
    bool extends = false;      // the upper bits of the sources would change the result
    bool leavesRange = false;  // the result has to be brought back to its width
    bool saturates = false;    // whether the program asks for it or not
    uint32_t kept = ~0u;       // bits of the source that count
    uint32_t set = 0;          // bits of the source that are taken for set
    int32_t added = 0;         // to the result
    bool forModifiers = false; // the hardware knows the operation, but not those of the narrow number
};

constexpr NarrowOperation CountIn(Op opcode, Op wide, uint32_t kept, uint32_t set, int32_t added)
{
    return {.opcode = opcode, .wide = wide, .kept = kept, .set = set, .added = added};
}
// The low bits of the result depend on those of the sources alone.
constexpr NarrowOperation SumIn(Op opcode, Op wide, Width width)
{
    return {.opcode = opcode, .wide = wide, .result = width, .source = width, .leavesRange = true};
}
constexpr NarrowOperation ChoiceIn(Op opcode, Op wide, Width width)
{
    return {.opcode = opcode, .wide = wide, .result = width, .source = width, .extends = true};
}
constexpr NarrowOperation QuotientIn(Op opcode, Op wide, Width width)
{
    NarrowOperation quotient = ChoiceIn(opcode, wide, width);
    quotient.leavesRange = width.isSigned; // -128 by -1
    return quotient;
}
constexpr NarrowOperation Conversion(Op opcode, Width from, Width to)
{
    const bool widens = to.bits > from.bits;
    return {.opcode = opcode,
            .wide = Op::MoveInt,
            .result = to,
            .source = from,
            .extends = widens,
            .leavesRange = to.bits < 32 && (!widens || (from.isSigned && !to.isSigned))};
}
constexpr NarrowOperation FromFloat(Op opcode, Op wide, Width to)
{
    const Width whole = {32, to.isSigned};
    return {.opcode = opcode,
            .wide = wide,
            .result = to,
            .source = whole,
            .leavesRange = true,
            .saturates = true};
}
// An operation that only reads a narrow integer: its result has 32 bits.
constexpr NarrowOperation ReaderOf(Op opcode, Op wide, Width source)
{
    return {.opcode = opcode, .wide = wide, .source = source, .extends = true};
}
constexpr NarrowOperation ModifiedIn(Op opcode, Op wide, Width source)
{
    NarrowOperation modified = ReaderOf(opcode, wide, source);
    modified.forModifiers = true;
    return modified;
}
constexpr NarrowOperation CarrierOf(Op opcode, Op wide, Width width)
{
    return {.opcode = opcode, .wide = wide, .result = width, .leavesRange = true};
}

// Products have their low half as second result.
constexpr NarrowOperation kOperations[] = {
    CountIn(Op::LeadingZeroCount16, Op::LeadingZeroCount, 0xFFFF, 0, -16),
    CountIn(Op::LeadingZeroCount8, Op::LeadingZeroCount, 0xFF, 0, -24),
    CountIn(Op::TrailingZeroCount16, Op::TrailingZeroCount, ~0u, 0xFFFF0000, 0),
    CountIn(Op::TrailingZeroCount8, Op::TrailingZeroCount, ~0u, 0xFFFFFF00, 0),
    CountIn(Op::BitCount8, Op::BitCount, 0xFF, 0, 0),
    CountIn(Op::BitCount16, Op::BitCount, 0xFFFF, 0, 0),

    SumIn(Op::AddInt8, Op::AddInt, kS8),
    QuotientIn(Op::DivideInt8, Op::DivideInt, kS8),
    SumIn(Op::MultiplyAddInt8, Op::MultiplyAddInt, kS8),
    ChoiceIn(Op::MaximumInt8, Op::MaximumInt, kS8),
    ChoiceIn(Op::MinimumInt8, Op::MinimumInt, kS8),
    SumIn(Op::MultiplyInt8, Op::MultiplyInt, kS8),
    SumIn(Op::NegateInt8, Op::NegateInt, kS8),
    SumIn(Op::AddUInt8, Op::AddInt, kU8),
    SumIn(Op::SubtractUInt8, Op::SubtractUInt, kU8),
    QuotientIn(Op::DivideUInt8, Op::DivideUInt, kU8),
    SumIn(Op::MultiplyAddUInt8, Op::MultiplyAddUInt, kU8),
    ChoiceIn(Op::MaximumUInt8, Op::MaximumUInt, kU8),
    ChoiceIn(Op::MinimumUInt8, Op::MinimumUInt, kU8),
    SumIn(Op::MultiplyUInt8, Op::MultiplyUInt, kU8),
    SumIn(Op::AddInt16, Op::AddInt, kS16),
    QuotientIn(Op::DivideInt16, Op::DivideInt, kS16),
    SumIn(Op::MultiplyAddInt16, Op::MultiplyAddInt, kS16),
    ChoiceIn(Op::MaximumInt16, Op::MaximumInt, kS16),
    ChoiceIn(Op::MinimumInt16, Op::MinimumInt, kS16),
    SumIn(Op::MultiplyInt16, Op::MultiplyInt, kS16),
    SumIn(Op::NegateInt16, Op::NegateInt, kS16),
    SumIn(Op::AddUInt16, Op::AddInt, kU16),
    SumIn(Op::SubtractUInt16, Op::SubtractUInt, kU16),
    QuotientIn(Op::DivideUInt16, Op::DivideUInt, kU16),
    SumIn(Op::MultiplyAddUInt16, Op::MultiplyAddUInt, kU16),
    ChoiceIn(Op::MaximumUInt16, Op::MaximumUInt, kU16),
    ChoiceIn(Op::MinimumUInt16, Op::MinimumUInt, kU16),
    SumIn(Op::MultiplyUInt16, Op::MultiplyUInt, kU16),

    FromFloat(Op::FloatToInt16, Op::FloatToInt, kS16),
    FromFloat(Op::FloatToUInt16, Op::FloatToUInt, kU16),
    FromFloat(Op::FloatToInt8, Op::FloatToInt, kS8),
    FromFloat(Op::FloatToUInt8, Op::FloatToUInt, kU8),
    Conversion(Op::IntToInt16, kS32, kS16),
    Conversion(Op::IntToUInt16, kS32, kU16),
    Conversion(Op::IntToInt8, kS32, kS8),
    Conversion(Op::IntToUInt8, kS32, kU8),
    Conversion(Op::UIntToInt16, kU32, kS16),
    Conversion(Op::UIntToUInt16, kU32, kU16),
    Conversion(Op::UIntToInt8, kU32, kS8),
    Conversion(Op::UIntToUInt8, kU32, kU8),
    ReaderOf(Op::Int16ToFloat, Op::IntToFloat, kS16),
    Conversion(Op::Int16ToInt, kS16, kS32),
    Conversion(Op::Int16ToUInt, kS16, kU32),
    Conversion(Op::Int16ToUInt16, kS16, kU16),
    Conversion(Op::Int16ToInt8, kS16, kS8),
    Conversion(Op::Int16ToUInt8, kS16, kU8),
    ReaderOf(Op::UInt16ToFloat, Op::UIntToFloat, kU16),
    Conversion(Op::UInt16ToInt, kU16, kS32),
    Conversion(Op::UInt16ToUInt, kU16, kU32),
    Conversion(Op::UInt16ToInt16, kU16, kS16),
    Conversion(Op::UInt16ToInt8, kU16, kS8),
    Conversion(Op::UInt16ToUInt8, kU16, kU8),
    ReaderOf(Op::Int8ToFloat, Op::IntToFloat, kS8),
    Conversion(Op::Int8ToInt, kS8, kS32),
    Conversion(Op::Int8ToUInt, kS8, kU32),
    Conversion(Op::Int8ToInt16, kS8, kS16),
    Conversion(Op::Int8ToUInt16, kS8, kU16),
    Conversion(Op::Int8ToUInt8, kS8, kU8),
    ReaderOf(Op::UInt8ToFloat, Op::UIntToFloat, kU8),
    Conversion(Op::UInt8ToInt, kU8, kS32),
    Conversion(Op::UInt8ToUInt, kU8, kU32),
    Conversion(Op::UInt8ToInt16, kU8, kS16),
    Conversion(Op::UInt8ToUInt16, kU8, kU16),
    Conversion(Op::UInt8ToInt8, kU8, kS8),
    ModifiedIn(Op::Int16ToDouble, Op::IntToDouble, kS16),
    ModifiedIn(Op::Int8ToDouble, Op::IntToDouble, kS8),

    ReaderOf(Op::CompareInt16, Op::CompareInt, kS16),
    ReaderOf(Op::CompareInt8, Op::CompareInt, kS8),
    ReaderOf(Op::CompareUInt16, Op::CompareUInt, kU16),
    ReaderOf(Op::CompareUInt8, Op::CompareUInt, kU8),

    ModifiedIn(Op::Int16ToInt64, Op::IntToInt64, kS16),
    ModifiedIn(Op::Int8ToInt64, Op::IntToInt64, kS8),
    ModifiedIn(Op::Int16ToUInt64, Op::IntToUInt64, kS16),
    ModifiedIn(Op::Int8ToUInt64, Op::IntToUInt64, kS8),

    CarrierOf(Op::LaneRead16, Op::LaneRead, kU16),
    CarrierOf(Op::LaneReadRelative16, Op::LaneReadRelative, kU16),
    CarrierOf(Op::LaneRead8, Op::LaneRead, kU8),
    CarrierOf(Op::LaneReadRelative8, Op::LaneReadRelative, kU8),
};
static_assert(IsSortedByOpcode(kOperations));

// The value that the low bits stand for.
constexpr uint32_t Extend(uint32_t value, const Width& width)
{
    const uint32_t sign = width.isSigned ? (width.Mask() + 1) / 2 : 0;
    return ((value & width.Mask()) ^ sign) - sign;
}

class NarrowLowering
{
public:
    explicit NarrowLowering(SShaderILState& program)
    {
        for (uint32_t& temporary : temporaries_)
            temporary = DeclareNewTemporary(program);
    }

    void Lower(const CShaderInstruction& il, const NarrowOperation& operation, CILEmitter& emit) const
    {
        const bool isMasked = operation.kept != ~0u || operation.set != 0;
        if (isMasked)
            emit.Op(operation.set ? Op::Or : Op::And)
                .Dst(Write(0))
                .SrcOf(il, 0)
                .Src(ILImmediate(operation.set ? operation.set : operation.kept));
        for (uint32_t s = 0; s < GetOpcodeNumSources(il.GetHeader()); ++s)
            if (NeedsExtension(il, s, operation))
                ExtendSource(il, s, operation.source, emit);
        const bool isDirect = !operation.leavesRange && operation.added == 0 && !Saturates(il, operation);
        WriteWide(il, operation, isMasked, isDirect, emit);
        if (isDirect)
            return;
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            Finish(il, d, operation, emit);
    }

private:
    static constexpr uint32_t kSources = 2; // where they begin

    SShaderDestinationRegisterToken Write(uint32_t i) const
    {
        return {ILRegister::Temporary, temporaries_[i]};
    }
    SShaderSourceRegisterToken Read(uint32_t i) const { return {ILRegister::Temporary, temporaries_[i]}; }

    // Values that are only passed on lie in the range of their type.
    static bool Saturates(const CShaderInstruction& il, uint32_t d, const NarrowOperation& operation)
    {
        return operation.result.bits != 0 && operation.source.bits != 0 &&
               il.GetDestinationRegister(d).saturate;
    }
    static bool Saturates(const CShaderInstruction& il, const NarrowOperation& operation)
    {
        bool saturates = false;
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            saturates |= Saturates(il, d, operation);
        return saturates;
    }

    // Magnitudes need the sign, and what saturates the whole result.
    static bool NeedsExtension(const CShaderInstruction& il, uint32_t s, const NarrowOperation& operation)
    {
        const Width& width = operation.source;
        if (width.bits == 0 || width.bits == 32 ||
            !(operation.extends || il.GetSourceRegister(s).absolute || Saturates(il, operation)))
            return false;
        const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
        bool isExtended = token.kind == ILRegister::Immediate;
        for (uint32_t c = 0; c < token.number && isExtended; ++c)
            isExtended = Extend(il.GetSourceImmediateValue(s, c), width) == il.GetSourceImmediateValue(s, c);
        return !isExtended;
    }

    // Its modifiers are those of the narrow number.
    void ExtendSource(const CShaderInstruction& il, uint32_t s, const Width& width, CILEmitter& emit) const
    {
        CILStep step = emit.Op(width.isSigned ? Op::BitFieldExtractInt : Op::And);
        step.Dst(Write(kSources + s));
        if (width.isSigned)
            step.Src(ILImmediate(width.bits)).Src(ILImmediate(0)).SrcOf(il, s);
        else
            step.SrcOf(il, s).Src(ILImmediate(width.Mask()));
        if (CShaderInstruction* const extension = step.Get()) {
            SShaderSourceRegisterToken& token = extension->GetSourceRegister(width.isSigned ? 2 : 0);
            token.negate = token.absolute = false;
        }
    }

    void WriteWide(const CShaderInstruction& il, const NarrowOperation& operation, bool isMasked,
                   bool isDirect, CILEmitter& emit) const
    {
        SShaderOpcodeToken header = il.GetHeader();
        header.opcode = operation.wide;
        header.hasPredicate = false;
        CILStep wide = emit.Op(header);
        if (operation.wide == Op::MultiplyInt || operation.wide == Op::MultiplyUInt)
            wide.Dst({ILRegister::Null, 0});
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d)
            isDirect ? wide.DstOf(il, d) : wide.Dst(Write(d));
        for (uint32_t s = 0; s < GetOpcodeNumSources(il.GetHeader()); ++s) {
            if (isMasked) {
                wide.Src(Read(0));
            } else if (!NeedsExtension(il, s, operation)) {
                wide.SrcOf(il, s);
            } else {
                SShaderSourceRegisterToken extended = Read(kSources + s);
                extended.negate = il.GetSourceRegister(s).negate;
                extended.absolute = il.GetSourceRegister(s).absolute;
                wide.Src(extended);
            }
        }
        if (isDirect)
            wide.PredicateOf(il);
    }

    void Finish(const CShaderInstruction& il, uint32_t d, const NarrowOperation& operation,
                CILEmitter& emit) const
    {
        if (operation.added != 0)
            emit.Op(Op::AddInt)
                .DstOf(il, d)
                .Src(Read(d))
                .Src(ILImmediate(static_cast<uint32_t>(operation.added)))
                .PredicateOf(il);
        else if (operation.saturates || Saturates(il, d, operation))
            Clamp(il, d, operation, emit);
        else if (operation.result.isSigned)
            emit.Op(Op::BitFieldExtractInt)
                .DstOf(il, d)
                .Src(ILImmediate(operation.result.bits))
                .Src(ILImmediate(0))
                .Src(Read(d))
                .PredicateOf(il);
        else
            emit.Op(Op::And)
                .DstOf(il, d)
                .Src(Read(d))
                .Src(ILImmediate(operation.result.Mask()))
                .PredicateOf(il);
        if (CShaderInstruction* const last = emit.Last())
            last->GetDestinationRegister(0).saturate = false;
    }

    // What 32 bits have room for, with a sign or without one, becomes the nearest value of the type.
    void Clamp(const CShaderInstruction& il, uint32_t d, const NarrowOperation& operation,
               CILEmitter& emit) const
    {
        const bool hasSign = operation.source.isSigned || operation.wide == Op::SubtractUInt;
        const uint32_t most = std::min(operation.result.Most(), hasSign ? kS32.Most() : kU32.Most());
        CILStep clamp = emit.Op(hasSign ? Op::ClampInt : Op::MinimumUInt);
        clamp.DstOf(il, d).Src(Read(d));
        if (hasSign)
            clamp.Src(ILImmediate(operation.result.Least()));
        clamp.Src(ILImmediate(most)).PredicateOf(il);
    }

    uint32_t temporaries_[kSources + 3]; // for results, and for sources whose upper bits don't count
};

} // namespace

ErrorCode LowerNarrowIntegers(SShaderILState& program)
{
    const NarrowLowering lowering(program);
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                CShaderInstruction& il = *old.GetInstruction(i);
                const NarrowOperation* const operation = FindRow<kOperations>(il.GetHeader().opcode);
                if (operation && (!operation->forModifiers || IsModified(il.GetSourceRegister(0)))) {
                    emit.InPlaceOf(il);
                    KeepIndices(program, il, emit);
                    lowering.Lower(il, *operation, emit);
                } else {
                    // Only floats change with their precision.
                    if (il.GetHeader().opcode == Op::Move && il.UsesPrecision())
                        il.GetHeader().opcode = Op::MoveFloat;
                    emit.Move(old, i);
                }
            }
        });
    });
}

} // namespace OXA
