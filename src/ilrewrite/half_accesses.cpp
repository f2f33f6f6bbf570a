// Halves in the memory that pointers lead to. Loads and stores of 16 bits move them as they are, but
// registers may have floats in a wider form: how precise these are is no more than a wish of the program's.
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/rewrites.h"
#include "support/bit_set.h"

#include <algorithm>

namespace OXA {
namespace {

using Op = ILOpcode;

bool IsLoad(Op opcode) { return opcode == Op::LoadElement || opcode == Op::LoadElementComposed; }

// The source that has the data; 0 for other operations.
uint32_t StoredSource(Op opcode)
{
    return opcode == Op::StoreElement ? 1 : opcode == Op::StoreElementComposed ? 4 : 0;
}

template <class Token>
bool IsHalf(const Token& token)
{
    return token.kind == ILRegister::Temporary && token.precision == ILPrecision::Bits16 &&
           !token.hasIndirect && !token.hasIndirectOffset;
}

// Moves of 16 bits without a type are those of floats.
bool IsFloat(ILData data) { return data == ILData::Float || data == ILData::Untyped; }

// Conversions give other data than they take: integers, masks, and the bits of halves.
constexpr Op kToFloats[] = {
    Op::IntToFloat,  Op::IntToFloatRoundMode1,  Op::IntToFloatRoundMode2,  Op::IntToFloatTowardZero,
    Op::UIntToFloat, Op::UIntToFloatRoundMode1, Op::UIntToFloatRoundMode2, Op::UIntToFloatTowardZero,
};
constexpr Op kFromFloats[] = {
    Op::FloatToInt,
    Op::FloatToUInt,
    Op::FloatToHalf,
    Op::FloatToHalfRoundMode1,
    Op::FloatToHalfRoundMode2,
    Op::FloatToHalfTowardZero,
    Op::CompareFloat,
};

// What stands in front of the last source may only choose among others.
bool GivesFloats(Op opcode)
{
    const ILOpcodeInfo& info = InfoOf(opcode);
    const auto isAmong = [opcode](const auto& row) {
        return std::ranges::find(row, opcode) != std::end(row);
    };
    return isAmong(kToFloats) ||
           (IsFloat(info.data[std::max<uint32_t>(info.sources, 1) - 1]) && !isAmong(kFromFloats));
}

// Registers whose 16 bits the program computes with as floats. Integers stay as they are.
class HalfRegisters
{
public:
    bool Contains(uint32_t reg) const { return floats_.Test(reg) && !others_.Test(reg); }
    bool AreInMemory() const { return areInMemory_; }

    ErrorCode Note(const CShaderInstruction& il)
    {
        const Op opcode = il.GetHeader().opcode;
        const ILSourceData& data = InfoOf(opcode).data;
        ErrorCode status = ErrorCode::Success;
        for (uint32_t s = 0; s < GetOpcodeNumSources(il.GetHeader()); ++s) {
            const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
            if (!IsHalf(token))
                continue;
            if (s != 0 && s == StoredSource(opcode))
                areInMemory_ = true;
            else
                Merge(status,
                      (IsFloat(data[s]) && opcode != Op::HalfToFloat ? floats_ : others_).Set(token.number));
        }
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
            if (!IsHalf(token))
                continue;
            if (IsLoad(opcode))
                areInMemory_ = true;
            else
                Merge(status, (GivesFloats(opcode) ? floats_ : others_).Set(token.number));
        }
        return status;
    }

private:
    CDynamicBitSet floats_, others_;
    bool areInMemory_ = false; // some of them come from there or go there
};

} // namespace

ErrorCode ConvertHalfAccesses(SShaderILState& program)
{
    HalfRegisters halves;
    const ErrorCode status = ForEachFunction(program, [&](CShaderILFunction& function) {
        return ForEachInstruction(function, [&](const CShaderInstruction& il) { return halves.Note(il); });
    });
    if (!Ok(status) || !halves.AreInMemory())
        return status;
    const uint32_t stored = DeclareNewTemporary(program);
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [&](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
                const CShaderInstruction& il = *old.GetInstruction(i);
                const uint32_t source = StoredSource(il.GetHeader().opcode);
                const auto isConverted = [&](const auto& token) {
                    return IsHalf(token) && halves.Contains(token.number);
                };
                if (source != 0 && isConverted(il.GetSourceRegister(source))) {
                    emit.InPlaceOf(il);
                    emit.Op(Op::FloatToHalf).Dst({ILRegister::Temporary, stored}).SrcOf(il, source);
                    emit.Move(old, i);
                    if (CShaderInstruction* const store = emit.Last()) {
                        SShaderSourceRegisterToken token = {ILRegister::Temporary, stored};
                        token.precision = ILPrecision::Bits16; // tells how much is stored
                        store->GetSourceRegister(source) = token;
                    }
                    continue;
                }
                const bool loadsHalves =
                    IsLoad(il.GetHeader().opcode) && isConverted(il.GetDestinationRegister(0));
                emit.Move(old, i);
                const CShaderInstruction* const load = loadsHalves ? emit.Last() : nullptr;
                if (!load)
                    continue;
                const SShaderDestinationRegisterToken loaded = load->GetDestinationRegister(0);
                emit.InPlaceOf(*load);
                emit.Op(Op::HalfToFloat)
                    .Dst({ILRegister::Temporary, loaded.number, loaded.writeMask})
                    .Src({ILRegister::Temporary, loaded.number})
                    .PredicateOf(*load);
            }
        });
    });
}

} // namespace OXA
