/*
 * Codes one instruction field by field, with the same steps for writing and reading. The header
 * goes first, because its opcode and flags decide which operands follow; then come predicate,
 * destinations, sources and extras. Header and register tokens are rebuilt in a local called
 * carried, from nothing but what the stream keeps. A reader stores that token, while a writer
 * compares it with the original and fails if they differ. The order of the steps and of the table
 * entries is the format itself, so changing either makes stored shaders unreadable.
 */
#include "frontend/glcl/streams/instruction_coding.h"

#include "il/instruction_fields.h"
#include "support/status.h"

#include <iterator>

namespace OXA {
namespace {

using enum ILRegister;

// By their code.
constexpr ILRegister kSourceKinds[] = {
    Temporary,
    Input,
    Sampler,
    Resource,
    ConstantBuffer,
    Constant,
    Predicate,
    Immediate,
    PrimitiveID,
    Rasterizer,
    PatchConstant,
    OutputControlPoint,
    OutputControlPointID,
    ForkInstanceID,
    JoinInstanceID,
    DomainPoint,
    UAV,
    SharedMemory,
    PrivateMemory,
    ThreadID,
    ThreadGroupID,
    ThreadIDInGroup,
    ThreadIndexInGroup,
    Pointer,
    GeometryInstanceID,
    ILRegister{32},
    CycleCounter,
    PatchOutput,
    Carried36,
    CoverageMask,
    StencilReference,
    Output,
    StageValue,
    PairedValue,
};
// The position is the code, as for sources, and low ones are shorter: Number takes 1 bit for
// Temporary, 3 for Output and Predicate, and 6 for the next four. A kind may be missing in one of
// the two tables, and a writer that meets it there fails.
constexpr ILRegister kDestinationKinds[] = {
    Temporary,     Output,  Predicate,   Null,  UAV,      SharedMemory,
    PrivateMemory, Pointer, PatchOutput, Input, Resource, StencilReference,
};
static_assert(std::size(kSourceKinds) == 34 && std::size(kDestinationKinds) == 12);

// 0, 1, -1, 2, -2, 0.5, -0.5, 3 and -3.
constexpr uint32_t kShortImmediates[] = {0x00000000, 0x3F800000, 0xBF800000, 0x40000000, 0xC0000000,
                                         0x3F000000, 0xBF000000, 0x40400000, 0xC0400000};

// Reads or writes the fields of an instruction, in the order in which ILInstructionFields visits them.
template <class Stream>
class InstructionCoder
{
public:
    InstructionCoder(Stream& stream, CShaderInstruction& il) : bits_(stream), il_(il) {}

    // A reader starts with an instruction that knows nothing of its operands, so each step must
    // have stored its result before the next one asks il_ about it. The loops test the stream too,
    // because counts from a broken one mean nothing.
    void Run()
    {
        using Fields = ILInstructionFields;
        const auto code = [this](auto select) { Code(select(il_)); };
        // Sources have a path of their own, so that a plain uint32_t among them gets the short
        // form of immediates; the other types fall through to Code.
        const auto codeOperand = [this](auto select) { CodeOperandValue(select(il_)); };
        CodeHeader();
        Fields::VisitPredicate(il_, code);
        const uint32_t destinations = GetOpcodeNumDestinations(il_.GetHeader());
        for (uint32_t d = 0; d < destinations && bits_.IsGood(); ++d)
            Fields::VisitDestination(il_, d, code);
        const bool isVariable = IsVariableLengthOpcode(il_.GetHeader());
        // Comes before the loop because a reader makes room for the operands here, and the loop
        // asks the instruction for their number.
        if (isVariable)
            CodeSourceCount(destinations);
        for (uint32_t s = 0; s < Fields::NumSources(il_) && bits_.IsGood(); ++s) {
            if (isVariable)
                Fields::VisitPrintfData(s, code);
            Fields::VisitSource(il_, s, codeOperand);
        }
        Fields::VisitExtras(il_, code);
    }

private:
    static constexpr bool kReads = Stream::kReads;

    // A writer must not lose anything of it.
    template <class Token>
    void Accept(Token& token, const Token& carried)
    {
        // Fields that were not coded have their default in carried. A writer therefore also fails
        // if the original has something in a field that its opcode doesn't code, such as a
        // comparison where none is carried.
        if constexpr (kReads)
            token = carried;
        else if (!(token == carried))
            bits_.Fail();
    }

    void CodeHeader()
    {
        SShaderOpcodeToken& header = il_.GetHeader();
        const auto below = [this](auto value, uint32_t count) {
            return static_cast<decltype(value)>(bits_.Below(static_cast<uint32_t>(value), count));
        };
        SShaderOpcodeToken carried(below(ILOpcode{header.opcode}, kILOpcodeCount));
        // The choices below go by the carried opcode, since a reader's own header isn't filled in
        // until Accept.
        const ILOpcode opcode = carried.opcode;
        if (OpcodeCarriesComparison(opcode))
            carried.comparison = below(ILComparison{header.comparison}, 8);
        if (OpcodeCarriesTest(opcode))
            carried.test = below(ILTest{header.test}, 3);
        carried.partialPrecision = bits_.Flag(header.partialPrecision);
        if (OpcodeSupportsPredicate(opcode))
            carried.hasPredicate = bits_.Flag(header.hasPredicate);
        if (opcode == ILOpcode::Synchronise)
            carried.scope = bits_.Below(header.scope, 64);
        if (OpcodeCarriesResourceType(opcode))
            carried.hasResourceType = bits_.Flag(header.hasResourceType);
        carried.precise = bits_.Flag(header.precise);
        Accept(header, carried);
    }

    void CodeSourceCount(uint32_t destinations)
    {
        const uint32_t sources = bits_.Number(il_.GetNumSources());
        if constexpr (kReads) // operands that stand in the instruction itself stay
            if (!Ok(il_.InitVariable(std::max(destinations, CShaderInstruction::kInlineDestinations),
                                     sources)))
                bits_.Fail();
    }

    // --- Tokens

    template <size_t count>
    ILRegister CodeKind(const ILRegister (&kinds)[count], ILRegister kind)
    {
        // A reader's place is meaningless, as the stream ignores the value it is given, so only a
        // writer fails for a kind that isn't found. The check of the code afterwards is the one
        // that stops a reader from indexing past the table.
        const auto place = static_cast<uint32_t>(std::ranges::find(kinds, kind) - kinds);
        if (!kReads && place == count)
            bits_.Fail();
        const uint32_t code = bits_.Number(place);
        if (code < count)
            return kinds[code];
        bits_.Fail();
        return None;
    }

    ILPrecision CodePrecision(ILPrecision precision)
    {
        const uint32_t code = bits_.Number(static_cast<uint32_t>(precision));
        if (code > static_cast<uint32_t>(ILPrecision::Bits8))
            bits_.Fail();
        // The mask keeps the value within two bits even when the check above has failed the
        // stream.
        return static_cast<ILPrecision>(code & 3);
    }

    // Takes 1 bit for XYZW, 4 for one channel replicated (two flags and the channel) and 10 for
    // anything else.
    uint32_t CodeSwizzle(SShaderSwizzle swizzle)
    {
        if (!bits_.Flag(swizzle != SShaderSwizzle::XYZW))
            return SShaderSwizzle::XYZW;
        if (bits_.Flag(!swizzle.IsReplicate()))
            return bits_.Below(swizzle.value, 256);
        return SShaderSwizzle::Replicate(bits_.Below(swizzle.value & 3u, 4));
    }

    // A single channel takes 3 bits, other masks 5: mask 4 is a clear flag and the channel number
    // 2. An empty mask has no single bit either and goes the long way.
    uint32_t CodeWriteMask(uint32_t mask)
    {
        if (bits_.Flag(!std::has_single_bit(mask)))
            return bits_.Below(mask, 16);
        return 1u << bits_.Below(static_cast<uint32_t>(std::countr_zero(mask)), 4);
    }

    void Code(SShaderSourceRegisterToken& token)
    {
        SShaderSourceRegisterToken carried;
        carried.kind = CodeKind(kSourceKinds, token.kind);
        carried.number = bits_.Number(token.number);
        // Stays false for an immediate, so that its precision is always coded. Its swizzle and
        // modifiers are not, and a writer fails in Accept if they aren't the defaults.
        bool isPlain = false;
        if (carried.kind != Immediate) {
            carried.swizzle = CodeSwizzle(token.Swizzle());
            // Plain means that kind, number and swizzle alone rebuild the token. One bit then
            // replaces the seven flags and the precision.
            isPlain =
                bits_.Flag(token == SShaderSourceRegisterToken(token.kind, token.number, token.Swizzle()));
            if (!isPlain) {
                carried.negate = bits_.Flag(token.negate);
                carried.absolute = bits_.Flag(token.absolute);
                carried.hasAddressOffsets = bits_.Flag(token.hasAddressOffsets);
                carried.hasIndirect = bits_.Flag(token.hasIndirect);
                carried.hasIndirectOffset = bits_.Flag(token.hasIndirectOffset);
                carried.hasAccess = bits_.Flag(token.hasAccess);
                carried.hasAccessOffset = bits_.Flag(token.hasAccessOffset);
            }
        }
        if (!isPlain)
            carried.precision = CodePrecision(token.precision);
        Accept(token, carried);
    }

    void Code(SShaderDestinationRegisterToken& token)
    {
        SShaderDestinationRegisterToken carried;
        // The number comes before the kind here, the other way round than in a source.
        carried.number = bits_.Number(token.number);
        carried.kind = CodeKind(kDestinationKinds, token.kind);
        carried.writeMask = CodeWriteMask(token.writeMask);
        if (!bits_.Flag(token ==
                        SShaderDestinationRegisterToken(token.kind, token.number, token.WriteMask()))) {
            carried.saturate = bits_.Flag(token.saturate);
            carried.hasIndirect = bits_.Flag(token.hasIndirect);
            carried.hasIndirectOffset = bits_.Flag(token.hasIndirectOffset);
            carried.precision =
                static_cast<ILPrecision>(bits_.Below(static_cast<uint32_t>(token.precision), 3));
            carried.storesPrecision = bits_.Flag(token.storesPrecision);
        }
        Accept(token, carried);
    }

    // --- Values

    void Code(uint32_t& value) { bits_.CodeNumber(value); }
    // Goes through uint32_t, so negative values come back whole but are long: -1 takes 44 bits,
    // where 1 takes 3.
    void Code(int32_t& value) { bits_.CodeNumber(value); }
    void Code(SHADER_RESOURCE_TYPE& type) { bits_.CodeBelow(type, 11); }
    void Code(bool& flag) { bits_.CodeFlag(flag); }

    template <class T>
    void CodeOperandValue(T& value)
    {
        Code(value);
    }
    // Of an immediate.
    void CodeOperandValue(uint32_t& value)
    {
        constexpr uint32_t kShort = std::size(kShortImmediates);
        const auto place =
            static_cast<uint32_t>(std::ranges::find(kShortImmediates, value) - kShortImmediates);
        // A set flag means that the value isn't in the table and follows as a number. 1.0 is at
        // place 1 and takes 4 bits instead of 40. The comparison is by bits, so -0.0 isn't taken
        // for 0.
        if (bits_.Flag(place == kShort))
            return Code(value);
        const uint32_t code = bits_.Number(place);
        if (code < kShort)
            bits_.Keep(value, kShortImmediates[code]);
        else
            bits_.Fail();
    }

    CBitFields<Stream> bits_;
    CShaderInstruction& il_;
};

} // namespace

template <class Stream>
void CodeInstruction(Stream& stream, CShaderInstruction& il)
{
    InstructionCoder(stream, il).Run();
}
// The body is only visible here, so a further stream type needs its own line here and in the
// header.
template void CodeInstruction(CBitStreamWriter&, CShaderInstruction&);
template void CodeInstruction(CBitStreamReader&, CShaderInstruction&);

} // namespace OXA
