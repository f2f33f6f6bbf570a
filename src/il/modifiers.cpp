// Operations on the sign and the precision of an instruction's operands.
#include "il/instruction_fields.h"

namespace OXA {

namespace {

enum class Sign
{
    Flipped,
    Negative,
    Positive,
};

constexpr uint32_t kSignBit = 0x80000000;

void ChangeSignBit(uint32_t& value, Sign sign)
{
    if (sign == Sign::Flipped)
        value ^= kSignBit;
    else if (sign == Sign::Negative)
        value |= kSignBit;
    else
        value &= ~kSignBit;
}

// Two's complement, in 32 or 64 bits.
template <class Unsigned>
void ChangeInteger(Unsigned& value, Sign sign)
{
    const auto number = static_cast<std::make_signed_t<Unsigned>>(value);
    if (sign == Sign::Flipped || (sign == Sign::Negative ? number > 0 : number < 0))
        value = Unsigned{0} - value;
}

void ChangeValues(uint32_t (&values)[kChannelCount], ILData data, Sign sign)
{
    switch (data) {
    case ILData::Float:
    case ILData::Untyped:
        for (uint32_t& value : values)
            ChangeSignBit(value, sign);
        break;
    case ILData::Double: // a value in each pair of channels, its high half second
        ChangeSignBit(values[1], sign);
        ChangeSignBit(values[3], sign);
        break;
    case ILData::Int64:
    case ILData::UInt64:
        for (uint32_t low : {0, 2}) {
            uint64_t value = values[low] | static_cast<uint64_t>(values[low + 1]) << 32;
            ChangeInteger(value, sign);
            values[low] = static_cast<uint32_t>(value);
            values[low + 1] = static_cast<uint32_t>(value >> 32);
        }
        break;
    default:
        for (uint32_t& value : values)
            ChangeInteger(value, sign);
    }
}

// Changes the sign of an immediate. A register's sign is in its token, which is handed back.
SShaderSourceRegisterToken* SignImmediate(CShaderInstruction& instruction, uint32_t index, Sign sign)
{
    SShaderSourceRegisterToken* source = ILInstructionFields::kSourceRegister.Find(instruction, index);
    if (!source || source->kind != ILRegister::Immediate)
        return source;
    ChangeValues(ILInstructionFields::kImmediates.At(instruction, index).channels,
                 GetOpcodeSourceDataType(instruction.GetHeader(), index), sign);
    return nullptr;
}

// Calls `visit` with every register token of the instruction.
template <class Instruction, class Visit>
void VisitTokens(Instruction& instruction, Visit visit)
{
    ILInstructionFields::VisitOperands(instruction, [&](auto select) {
        auto& field = select(instruction);
        if constexpr (requires { field.precision; })
            visit(field);
    });
}

} // namespace

void CShaderInstruction::NegateSource(uint32_t index)
{
    if (SShaderSourceRegisterToken* source = SignImmediate(*this, index, Sign::Flipped))
        source->negate = !source->negate;
}

void CShaderInstruction::ForceNegativeSource(uint32_t index)
{
    if (SShaderSourceRegisterToken* source = SignImmediate(*this, index, Sign::Negative))
        source->absolute = source->negate = true;
}

void CShaderInstruction::ForcePositiveSource(uint32_t index)
{
    if (SShaderSourceRegisterToken* source = SignImmediate(*this, index, Sign::Positive)) {
        source->absolute = true;
        source->negate = false;
    }
}

bool CShaderInstruction::ProcessPartialPrecision()
{
    if (!header_.partialPrecision)
        return false;
    for (uint32_t d = 0; d < GetOpcodeNumDestinations(header_); ++d)
        GetDestinationRegister(d).precision = ILPrecision::Bits16;
    return true;
}

void CShaderInstruction::ResetPrecision()
{
    VisitTokens(*this, [](auto& token) { token.precision = ILPrecision::Full; });
}

bool CShaderInstruction::UsesPrecision() const
{
    bool uses = false;
    VisitTokens(*this, [&](const auto& token) { uses |= token.precision != ILPrecision::Full; });
    return uses;
}

} // namespace OXA
