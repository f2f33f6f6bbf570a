// Integers of 8 and 16 bits in whole registers: operations on them are those on 32 bits, whose results are
// then brought back to the width of the type. The bits above don't count in what they read: a byte that came
// from memory has none there, whether it is negative or not.
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"
#include "support/opcode_table.h"

namespace OXA {
namespace {

using Op = ILOpcode;

// What a result becomes, or a source.
struct Width
{
    uint8_t bits = 0; // 0: it stays as it is
    bool isSigned = false;
    bool saturates = false; // or loses its upper bits

    constexpr uint32_t Mask() const { return (1u << bits) - 1; }
};
constexpr Width kAny = {}, kS8 = {8, true}, kU8 = {8, false}, kS16 = {16, true}, kU16 = {16, false};
constexpr Width Saturated(Width width)
{
    width.saturates = true;
    return width;
}

struct NarrowOperation
{
    Op opcode;
    Op wide;
    Width width = kAny;
    Width sources = kAny;      // whose upper bits would change the result
    uint32_t kept = ~0u;       // bits of the source that count
    uint32_t set = 0;          // bits of the source that are taken for set
    int32_t added = 0;         // to the result
    bool forModifiers = false; // the hardware knows the operation, but not those of the narrow number
};
constexpr NarrowOperation ModifiedIn(Op opcode, Op wide, Width source)
{
    return {.opcode = opcode, .wide = wide, .sources = source, .forModifiers = true};
}

// Products have their low half as second result.
constexpr NarrowOperation kOperations[] = {
    {Op::LeadingZeroCount16, Op::LeadingZeroCount, kAny, kAny, 0xFFFF, 0, -16},
    {Op::LeadingZeroCount8, Op::LeadingZeroCount, kAny, kAny, 0xFF, 0, -24},
    {Op::TrailingZeroCount16, Op::TrailingZeroCount, kAny, kAny, ~0u, 0xFFFF0000},
    {Op::TrailingZeroCount8, Op::TrailingZeroCount, kAny, kAny, ~0u, 0xFFFFFF00},
    {Op::BitCount8, Op::BitCount, kAny, kAny, 0xFF},
    {Op::BitCount16, Op::BitCount, kAny, kAny, 0xFFFF},

    {Op::AddInt8, Op::AddInt, kS8},
    {Op::DivideInt8, Op::DivideInt, kS8, kS8}, // -128 by -1
    {Op::MultiplyAddInt8, Op::MultiplyAddInt, kS8},
    {Op::MaximumInt8, Op::MaximumInt, kAny, kS8},
    {Op::MinimumInt8, Op::MinimumInt, kAny, kS8},
    {Op::MultiplyInt8, Op::MultiplyInt, kS8},
    {Op::NegateInt8, Op::NegateInt, kS8},
    {Op::AddUInt8, Op::AddInt, kU8},
    {Op::SubtractUInt8, Op::SubtractUInt, kU8},
    {Op::DivideUInt8, Op::DivideUInt, kAny, kU8},
    {Op::MultiplyAddUInt8, Op::MultiplyAddUInt, kU8},
    {Op::MaximumUInt8, Op::MaximumUInt, kAny, kU8},
    {Op::MinimumUInt8, Op::MinimumUInt, kAny, kU8},
    {Op::MultiplyUInt8, Op::MultiplyUInt, kU8},
    {Op::AddInt16, Op::AddInt, kS16},
    {Op::DivideInt16, Op::DivideInt, kS16, kS16},
    {Op::MultiplyAddInt16, Op::MultiplyAddInt, kS16},
    {Op::MaximumInt16, Op::MaximumInt, kAny, kS16},
    {Op::MinimumInt16, Op::MinimumInt, kAny, kS16},
    {Op::MultiplyInt16, Op::MultiplyInt, kS16},
    {Op::NegateInt16, Op::NegateInt, kS16},
    {Op::AddUInt16, Op::AddInt, kU16},
    {Op::SubtractUInt16, Op::SubtractUInt, kU16},
    {Op::DivideUInt16, Op::DivideUInt, kAny, kU16},
    {Op::MultiplyAddUInt16, Op::MultiplyAddUInt, kU16},
    {Op::MaximumUInt16, Op::MaximumUInt, kAny, kU16},
    {Op::MinimumUInt16, Op::MinimumUInt, kAny, kU16},
    {Op::MultiplyUInt16, Op::MultiplyUInt, kU16},

    {Op::FloatToInt16, Op::FloatToInt, Saturated(kS16)},
    {Op::FloatToUInt16, Op::FloatToUInt, Saturated(kU16)},
    {Op::FloatToInt8, Op::FloatToInt, Saturated(kS8)},
    {Op::FloatToUInt8, Op::FloatToUInt, Saturated(kU8)},
    {Op::IntToInt16, Op::MoveInt, kS16},
    {Op::IntToUInt16, Op::MoveInt, kU16},
    {Op::IntToInt8, Op::MoveInt, kS8},
    {Op::IntToUInt8, Op::MoveInt, kU8},
    {Op::UIntToInt16, Op::MoveInt, kS16},
    {Op::UIntToUInt16, Op::MoveInt, kU16},
    {Op::UIntToInt8, Op::MoveInt, kS8},
    {Op::UIntToUInt8, Op::MoveInt, kU8},
    {Op::Int16ToFloat, Op::IntToFloat, kAny, kS16},
    {Op::Int16ToInt, Op::MoveInt, kAny, kS16},
    {Op::Int16ToUInt, Op::MoveInt, kAny, kS16},
    {Op::Int16ToUInt16, Op::MoveInt, kU16},
    {Op::Int16ToInt8, Op::MoveInt, kS8},
    {Op::Int16ToUInt8, Op::MoveInt, kU8},
    {Op::UInt16ToFloat, Op::UIntToFloat, kAny, kU16},
    {Op::UInt16ToInt, Op::MoveInt, kAny, kU16},
    {Op::UInt16ToUInt, Op::MoveInt, kAny, kU16},
    {Op::UInt16ToInt16, Op::MoveInt, kS16},
    {Op::UInt16ToInt8, Op::MoveInt, kS8},
    {Op::UInt16ToUInt8, Op::MoveInt, kU8},
    {Op::Int8ToFloat, Op::IntToFloat, kAny, kS8},
    {Op::Int8ToInt, Op::MoveInt, kAny, kS8},
    {Op::Int8ToUInt, Op::MoveInt, kAny, kS8},
    {Op::Int8ToInt16, Op::MoveInt, kAny, kS8},
    {Op::Int8ToUInt16, Op::MoveInt, kU16, kS8},
    {Op::Int8ToUInt8, Op::MoveInt, kU8},
    {Op::UInt8ToFloat, Op::UIntToFloat, kAny, kU8},
    {Op::UInt8ToInt, Op::MoveInt, kAny, kU8},
    {Op::UInt8ToUInt, Op::MoveInt, kAny, kU8},
    {Op::UInt8ToInt16, Op::MoveInt, kAny, kU8},
    {Op::UInt8ToUInt16, Op::MoveInt, kAny, kU8},
    {Op::UInt8ToInt8, Op::MoveInt, kS8},
    ModifiedIn(Op::Int16ToDouble, Op::IntToDouble, kS16),
    ModifiedIn(Op::Int8ToDouble, Op::IntToDouble, kS8),

    {Op::CompareInt16, Op::CompareInt, kAny, kS16},
    {Op::CompareInt8, Op::CompareInt, kAny, kS8},
    {Op::CompareUInt16, Op::CompareUInt, kAny, kU16},
    {Op::CompareUInt8, Op::CompareUInt, kAny, kU8},

    ModifiedIn(Op::Int16ToInt64, Op::IntToInt64, kS16),
    ModifiedIn(Op::Int8ToInt64, Op::IntToInt64, kS8),
    ModifiedIn(Op::Int16ToUInt64, Op::IntToUInt64, kS16),
    ModifiedIn(Op::Int8ToUInt64, Op::IntToUInt64, kS8),

    {Op::LaneRead16, Op::LaneRead, kU16},
    {Op::LaneReadRelative16, Op::LaneReadRelative, kU16},
    {Op::LaneRead8, Op::LaneRead, kU8},
    {Op::LaneReadRelative8, Op::LaneReadRelative, kU8},
};
static_assert(IsSortedByOpcode(kOperations));

// The value that the low bits stand for.
constexpr uint32_t Extend(uint32_t value, const Width& width)
{
    const uint32_t sign = width.isSigned ? (width.Mask() + 1) / 2 : 0;
    return ((value & width.Mask()) ^ sign) - sign;
}

bool IsModified(const SShaderSourceRegisterToken& token) { return token.negate || token.absolute; }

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
        emit.InPlaceOf(il);
        const bool isMasked = operation.kept != ~0u || operation.set != 0;
        if (isMasked)
            emit.Op(operation.set ? Op::Or : Op::And)
                .Dst(Write(0))
                .SrcOf(il, 0)
                .Src(ILImmediate(operation.set ? operation.set : operation.kept));
        for (uint32_t s = 0; s < GetOpcodeNumSources(il.GetHeader()); ++s)
            if (const Width width = WidthOf(il, s, operation); !IsExtended(il, s, width))
                ExtendSource(il, s, width, emit);
        const bool isDirect = operation.width.bits == 0 && operation.added == 0;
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

    // The bits that count in a source. Where only the upper ones of a result depend on others, magnitudes
    // still need the sign.
    static Width WidthOf(const CShaderInstruction& il, uint32_t s, const NarrowOperation& operation)
    {
        if (operation.sources.bits != 0 || !il.GetSourceRegister(s).absolute)
            return operation.sources;
        const ILData data = InfoOf(il.GetHeader()).data[s];
        return data == ILData::Int8 ? kS8 : data == ILData::Int16 ? kS16 : kAny;
    }

    static bool IsExtended(const CShaderInstruction& il, uint32_t s, const Width& width)
    {
        if (width.bits == 0)
            return true;
        bool isExtended = il.GetSourceRegister(s).kind == ILRegister::Immediate;
        for (uint32_t c = 0; c < kChannelCount && isExtended; ++c)
            isExtended = Extend(il.GetSourceImmediateValue(s, c), width) == il.GetSourceImmediateValue(s, c);
        return isExtended;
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
            } else if (IsExtended(il, s, WidthOf(il, s, operation))) {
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
        const Width& width = operation.width;
        const uint32_t mask = width.Mask();
        if (operation.added != 0)
            emit.Op(Op::AddInt)
                .DstOf(il, d)
                .Src(Read(d))
                .Src(ILImmediate(static_cast<uint32_t>(operation.added)))
                .PredicateOf(il);
        else if (width.saturates && width.isSigned)
            emit.Op(Op::ClampInt)
                .DstOf(il, d)
                .Src(Read(d))
                .Src(ILImmediate(~(mask >> 1)))
                .Src(ILImmediate(mask >> 1))
                .PredicateOf(il);
        else if (width.isSigned)
            emit.Op(Op::BitFieldExtractInt)
                .DstOf(il, d)
                .Src(ILImmediate(width.bits))
                .Src(ILImmediate(0))
                .Src(Read(d))
                .PredicateOf(il);
        else
            emit.Op(width.saturates ? Op::MinimumUInt : Op::And)
                .DstOf(il, d)
                .Src(Read(d))
                .Src(ILImmediate(mask))
                .PredicateOf(il);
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
