// Writes random values into every field, all in one instruction, and expects them back from the
// decoder and from the tests' own reading of native code: no field may lie on another, and none
// in the wrong place.
#include "native/decoder.h"
#include "native/encoder.h"
#include "shared/kernel/decode.h"
#include "shared/platform.h"
#include "shared/random_programs.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <map>
#include <random>

namespace OXA {
namespace {

using TestTools::Platform;
using Reading = std::map<std::string, int64_t>;

// Brings enumerations, flags and numbers to one type, so that what was written and what was read
// can be compared as maps.
template <class Value>
int64_t Number(Value value)
{
    return static_cast<int64_t>(value);
}

// Operands are told apart by the number at the end: the byte of source 1 is "byte1", that of the
// destination just "byte". The writer and both readers have to use the same keys.
std::string Name(const char* field, uint32_t source) { return field + std::to_string(source); }

// Builds one random instruction and remembers, by name, each value put into it. The build methods
// choose an encoder, reset it, let Common fill the fields that all forms share and then add the
// operands. The values pass through Keep on their way to the encoder, so the record and the
// instruction come from the same draw. One of the build methods must have run before Instruction
// is called.
class RandomInstruction
{
public:
    // The family settles which values may be drawn: from FamC on there are more types, more
    // address elements and a dependency control.
    RandomInstruction(RenderCoreFamily family, uint32_t seed)
        : isNew_(family >= RenderCoreFamily::FamC), random_(seed),
          align1_(CreateAlign1Encoder(Platform(family))), align16_(CreateAlign16Encoder(Platform(family)))
    {
    }

    // The reference leads into the encoder that was used last, so another build of the same form
    // changes what it shows.
    const SNativeInstruction& Instruction() const { return code_->Instruction(); }
    const Reading& Written() const { return written_; }

    void BuildAlign1()
    {
        code_ = align1_.Get();
        code_->ResetToNop();
        Common(NativeOpcode::Add);
        const NativeType type = AnyType();
        const uint32_t size = GetDataTypeSize(type, 1);
        if (Pick(2)) {
            // The order in which C++ evaluates these arguments is open, so a seed may give other
            // values with another compiler. The record still agrees, as each value is noted where
            // it is drawn.
            code_->SetDestinationIndirect(RegisterFile::General, Address(), Offset(1), type);
        } else {
            // The setter counts in elements but the readers report bytes, so the byte is noted
            // first and divided afterwards. With a type of 4 bytes a draw of 5 is noted as 20 and
            // passed on as element 5.
            code_->SetDestination(RegisterFile::General, Register("register"),
                                  Keep("byte", Pick(32 / size) * size) / size, type);
            // Strides are 1, 2 or 4. An indirect destination notes no stride, and the readers
            // leave it out there too.
            code_->SetDstHorzStride(Keep("stride", 1u << Pick(3)));
        }
        Keep("type", type);
        for (uint32_t source = 0; source < 2; ++source)
            Align1Source(source);
    }

    void BuildAlign16()
    {
        code_ = align16_.Get();
        code_->ResetToNop();
        Common(NativeOpcode::Multiply);
        const NativeType type = AnyType();
        const uint32_t size = GetDataTypeSize(type, 1);
        // All sixteen masks are tried, including the one that writes nothing.
        code_->SetDstWriteMask(Keep("mask", Pick(16)));
        // This form can only name a half of a register, so bytes are 0 or 16 and offsets are
        // multiples of 16. For a type of 4 bytes, the upper half is element 4.
        if (Pick(2))
            code_->SetDestinationIndirect(RegisterFile::General, Address(), Offset(16), type);
        else
            code_->SetDestination(RegisterFile::General, Register("register"),
                                  Keep("byte", Pick(2) * 16) / size, type);
        Keep("type", type);
        for (uint32_t source = 0; source < 2; ++source) {
            Modifiers(source);
            // Two bits for each of four channels, so every value from 0 to 255 is a proper
            // swizzle.
            code_->SetSrcSwizzle(source, Keep(Name("swizzle", source), Pick(256)));
            const NativeType sourceType = Keep(Name("type", source), AnyType());
            if (Pick(2))
                code_->SetSourceIndirect(source, RegisterFile::General, Address(source), Offset(16, source),
                                         sourceType);
            else
                code_->SetSourceOperandVec4(
                    source, RegisterFile::General, Register(Name("register", source)),
                    Keep(Name("byte", source), Pick(2) * 16) / GetDataTypeSize(sourceType, 1), sourceType);
        }
    }

    void BuildThreeSource()
    {
        code_ = align16_.Get();
        code_->ResetToNop3Src();
        Common(NativeOpcode::MultiplyAdd);
        // Common has drawn and noted the flag but not written it, because this form needs its own
        // setter.
        code_->SetFlagRegister3Src(static_cast<uint32_t>(written_["flag"]));
        const auto anyType = [&] {
            constexpr NativeType kTypes[] = {NativeType::F32, NativeType::S32, NativeType::U32,
                                             NativeType::F64, NativeType::F16};
            // The half float is last in the list, so that drawing from four instead of five keeps
            // it from older families.
            return kTypes[Pick(isNew_ ? 5 : 4)];
        };
        const NativeType type = Keep("type", anyType());
        const uint32_t size = GetDataTypeSize(type, 1);
        code_->SetDestination3Src(
            Register("register"),
            Keep("byte", type == NativeType::F16 ? 2 + 16 * Pick(2) : 4 * Pick(8)) / size, type);
        code_->SetWriteMask3Src(Keep("mask", Pick(16)));
        const NativeType common = anyType();
        for (uint32_t source = 0; source < 3; ++source) {
            const bool isFloat = common == NativeType::F32 || common == NativeType::F16;
            // Sources share one type unless it is a float. Then source 0 keeps the drawn type, and
            // on newer families sources 1 and 2 each turn out half or full by a draw of their own:
            // a half float in source 0 can stand beside a full one in source 1 and a half one in
            // source 2. Older families have full floats in all three.
            const NativeType sourceType = isNew_ && source && isFloat && Pick(2) ? NativeType::F16
                                          : isFloat && source                    ? NativeType::F32
                                                                                 : common;
            const uint32_t sourceSize = GetDataTypeSize(sourceType, 1);
            Keep(Name("type", source), sourceType);
            code_->SetSource3Src(source, Register(Name("register", source)),
                                 Keep(Name("byte", source), Pick(32 / sourceSize) * sourceSize) / sourceSize,
                                 sourceType);
            code_->SetSwizzle3Src(source, Keep(Name("swizzle", source), Pick(256)));
            code_->SetSourceReplicate3Src(source, Keep(Name("replicate", source), Pick(2)));
            code_->SetSourceAbs3Src(source, Keep(Name("absolute", source), Pick(2)));
            code_->SetSourceNegate3Src(source, Keep(Name("negate", source), Pick(2)));
        }
    }

private:
    // Gives 0 to count - 1, so count must not be zero.
    uint32_t Pick(uint32_t count) { return random_() % count; }
    template <class Value>
    Value Keep(const std::string& field, Value value)
    {
        written_[field] = Number(value);
        return value;
    }
    // The range is all that eight bits can hold, so a field that is too narrow loses something.
    uint32_t Register(const std::string& field) { return Keep(field, Pick(256)); }
    // The drawn number is taken as an enumerator, so this depends on the order of NativeType: the
    // first 8 must suit every family and the first 11 those from FamC on.
    NativeType AnyType() { return static_cast<NativeType>(Pick(isNew_ ? 11 : 8)); }

    // The register has 8 address elements to choose from on older families and 16 on newer ones,
    // which takes one more bit.
    uint32_t Address() { return Keep("address", Pick(isNew_ ? 16 : 8)); }
    uint32_t Address(uint32_t source) { return Keep(Name("address", source), Pick(isNew_ ? 16 : 8)); }
    // Draws from -512 to 511 and rounds toward zero to a multiple of the unit. With a unit of 16,
    // 511 becomes 496 and -5 becomes 0.
    int32_t AnyOffset(int32_t unit) { return (static_cast<int32_t>(Pick(1024)) - 512) / unit * unit; }
    int32_t Offset(int32_t unit) { return Keep("offset", AnyOffset(unit)); }
    int32_t Offset(int32_t unit, uint32_t source) { return Keep(Name("offset", source), AnyOffset(unit)); }

    void Common(NativeOpcode opcode)
    {
        // The names differ between direct and indirect operands, so entries left from an earlier
        // build would never be read back.
        written_.clear();
        code_->SetOpcode(Keep("opcode", opcode));
        // Either 8 or 16 channels.
        code_->SetExecSize(Keep("channels", 8u << Pick(2)));
        // Eight groups of four channels. Group 5 is quarter 2 with the upper nibble, and its first
        // channel is 20, which the decoder's reading finds again as 2 * 8 + 1 * 4.
        const uint32_t group = Pick(8);
        code_->SetQuarterControl(group / 2);
        code_->SetNibControl(group % 2);
        Keep("first channel", group * 4);
        code_->SetMaskControl(static_cast<MaskControl>(Keep("no mask", Pick(2))));
        code_->SetThreadControl(static_cast<ThreadControl>(Keep("thread", Pick(3))));
        if (isNew_)
            code_->SetDependencyControl(static_cast<DependencyControl>(Keep("dependency", Pick(4))));
        else
            Keep("dependency", 0);
        // The dependency was noted as 0 for older families although nothing was written, because
        // both readers report it for every instruction.
        code_->SetAccWriteControl(Keep("accumulator", Pick(2)));
        code_->SetSaturate(Keep("saturate", Pick(2)));
        code_->SetMarker(Keep("marker", Pick(2)));
        code_->SetPredicateControl(static_cast<PredicateControl>(Keep("predicate", Pick(14))));
        code_->SetPredicateInverse(Keep("inverse", Pick(2)));
        Keep("flag", Pick(4));
        // The three-source form keeps its flag elsewhere, and BuildThreeSource writes it from the
        // entry just made.
        if (!OXA::IsThreeSource(opcode))
            code_->SetFlagRegister(static_cast<uint32_t>(written_["flag"]));
        code_->SetCondModifier(static_cast<ConditionModifier>(Keep("function", Pick(16))));
    }

    void Modifiers(uint32_t source)
    {
        code_->SetSrcAbsolute(source, Keep(Name("absolute", source), Pick(2)));
        code_->SetSrcNegate(source, Keep(Name("negate", source), Pick(2)));
    }

    void Align1Source(uint32_t source)
    {
        Modifiers(source);
        const NativeType type = Keep(Name("type", source), AnyType());
        const uint32_t size = GetDataTypeSize(type, 1);
        if (Pick(2))
            code_->SetSourceIndirect(source, RegisterFile::General, Address(source), Offset(1, source), type);
        else
            code_->SetSourceOperand(source, RegisterFile::General, Register(Name("register", source)),
                                    Keep(Name("byte", source), Pick(32 / size) * size) / size, type);
        // Draws powers of two, as the fields can hold no other strides, with zero allowed for both
        // strides: vertical up to 32, width from 1 to 16, horizontal up to 4. Braces fix the order
        // of the draws from left to right.
        const SourceRegion region{Pick(2) << Pick(6), 1u << Pick(5), Pick(2) << Pick(3)};
        // The region comes after the operand, so that it is the drawn one that ends up in the
        // instruction, for direct and indirect sources alike.
        code_->SetSrcRegion(source, region);
        Keep(Name("vertical", source), region.verticalStride);
        Keep(Name("width", source), region.width);
        Keep(Name("horizontal", source), region.horizontalStride);
    }

    bool isNew_;
    std::mt19937 random_;
    // These own the encoders for as long as the object lives.
    RefPtr<CNativeEncoder> align1_, align16_;
    // Points to one of the two above, whichever the last build chose, and is null until then.
    CNativeEncoder* code_ = nullptr;
    Reading written_;
};

// Reads with the decoder under test. The maps are compared as a whole, so a key too many fails
// just like a wrong value; that is why keys are added only for fields the form has.
Reading ReadWithDecoder(const CNativeDecoder& code)
{
    Reading read{{"opcode", Number(code.Opcode())},
                 {"channels", code.GetChannels()},
                 {"first channel", code.GetQuarterControl() * 8 + code.GetNibControl() * 4},
                 {"no mask", Number(code.GetMaskControl())},
                 {"thread", Number(code.GetThreadControl())},
                 {"dependency", Number(code.GetDependencyControl())},
                 {"accumulator", code.GetAccWriteControl()},
                 {"saturate", code.GetSaturate()},
                 {"marker", NativeFields::kMarker.Read(code.Instruction())},
                 {"predicate", Number(code.GetPredicateControl())},
                 {"inverse", code.GetPredicateInverse()},
                 {"flag", code.GetFlagRegister()},
                 {"function", Number(code.GetCondModifier())},
                 {"type", Number(code.GetDstType())}};
    // Three-source and Align16 instructions have a write mask and swizzles where Align1 has a
    // stride and regions.
    const bool isVector = code.IsThreeSource() || code.IsAlign16();
    if (code.IsDstIndirect()) {
        read["address"] = code.GetDstAddressSubreg();
        read["offset"] = code.GetDstIndirectOffset();
    } else {
        read["register"] = code.GetDstRegNumber();
        read["byte"] = code.GetDstSubRegNumber();
        if (!isVector)
            read["stride"] = code.GetDstHorzStride();
    }
    if (isVector)
        read["mask"] = code.GetDstWriteMask();
    // The decoder must not be asked for a third source of a form with two, as the builders note
    // none.
    for (uint32_t source = 0; source < (code.IsThreeSource() ? 3u : 2u); ++source) {
        read[Name("type", source)] = Number(code.GetSrcType(source));
        read[Name("absolute", source)] = code.GetSrcAbsolute(source);
        read[Name("negate", source)] = code.GetSrcNegate(source);
        if (code.IsSrcIndirect(source)) {
            read[Name("address", source)] = code.GetSrcAddressSubreg(source);
            read[Name("offset", source)] = code.GetSrcIndirectOffset(source);
        } else {
            read[Name("register", source)] = code.GetSrcRegNumber(source);
            read[Name("byte", source)] = code.GetSrcSubRegNumber(source);
        }
        if (code.IsThreeSource())
            read[Name("replicate", source)] = code.IsSrcReplicated(source);
        if (isVector) {
            read[Name("swizzle", source)] = code.GetSrcSwizzle(source);
        } else {
            // The decoder gives this stride as it is encoded, so it is turned into elements first.
            // Width and horizontal stride need no such step.
            read[Name("vertical", source)] = ElementsOf(code.GetSrcVertStride(source));
            read[Name("width", source)] = code.GetSrcWidth(source);
            read[Name("horizontal", source)] = code.GetSrcHorzStride(source);
        }
    }
    return read;
}

// Reads the same instruction with the tests' own decoder, so an error that encoder and decoder
// have in common still shows. It relies on each form having a destination, which is used without a
// check.
Reading ReadWithTestTools(const SNativeInstruction& instruction, RenderCoreFamily family)
{
    // The other decoder works on bytes, and a bit cast hands over the four words exactly as they
    // lie in memory.
    const auto bytes = std::bit_cast<std::array<uint8_t, sizeof instruction>>(instruction);
    // The family is passed on by its number, so both enumerations have to count alike.
    const TestTools::Instruction code =
        TestTools::Decode(bytes, 0, static_cast<TestTools::Family>(family), false);
    Reading read{{"opcode", code.opcode},
                 {"channels", code.executionSize},
                 {"first channel", code.firstChannel},
                 {"no mask", code.noMask},
                 {"thread", code.threadControl},
                 {"dependency", code.dependency},
                 {"accumulator", code.accumulatorWrite},
                 {"saturate", code.saturate},
                 {"marker", code.marker},
                 {"predicate", code.predicate},
                 {"inverse", code.predicateInverse},
                 {"flag", code.flag},
                 {"function", code.function},
                 {"type", Number(code.destination->type)}};
    if (code.destination->indirect) {
        read["address"] = code.destination->addressElement;
        read["offset"] = code.destination->addressOffset;
    } else {
        read["register"] = code.destination->reg;
        read["byte"] = code.destination->byte;
        // The mask is optional, and its presence tells the vector forms from Align1, which has a
        // stride.
        if (!code.destination->mask)
            read["stride"] = code.destination->horizontalStride;
    }
    if (code.destination->mask)
        read["mask"] = *code.destination->mask;
    for (uint32_t i = 0; i < code.sources.size(); ++i) {
        const TestTools::Source& source = code.sources[i];
        read[Name("type", i)] = Number(source.type);
        read[Name("absolute", i)] = source.absolute;
        read[Name("negate", i)] = source.negate;
        if (source.indirect) {
            read[Name("address", i)] = source.addressElement;
            read[Name("offset", i)] = source.addressOffset;
        } else {
            read[Name("register", i)] = source.reg;
            read[Name("byte", i)] = source.byte;
        }
        if (code.form == TestTools::Instruction::Form::ThreeSource)
            read[Name("replicate", i)] = source.replicate;
        if (source.swizzle) {
            // The four channels are packed again with x lowest: 1, 1, 0 and 3 give 1 + 4 + 0 +
            // 192, or 197.
            const auto [x, y, z, w] = *source.swizzle;
            read[Name("swizzle", i)] = x | y << 2 | z << 4 | w << 6;
        } else {
            read[Name("vertical", i)] = source.verticalStride;
            read[Name("width", i)] = source.width;
            read[Name("horizontal", i)] = source.horizontalStride;
        }
    }
    return read;
}

// Each instruction is read twice, and both readings must equal the record. A failure stops the
// test at once, and the trace then names the family and the seed.
TEST(NativeFields, ReadBackAsWritten)
{
    constexpr void (RandomInstruction::*kForms[])() = {&RandomInstruction::BuildAlign1,
                                                       &RandomInstruction::BuildAlign16,
                                                       &RandomInstruction::BuildThreeSource};
    for (RenderCoreFamily family : TestTools::kFamilies) {
        // One decoder serves all seeds of a family; it describes the instruction that Decode was
        // given last.
        const auto decoder = CreateNativeDecoder(Platform(family));
        for (const uint32_t seed : TestTools::Seeds(300)) {
            SCOPED_TRACE(testing::Message() << "family " << Number(family) << ", seed " << seed);
            RandomInstruction instruction(family, seed);
            (instruction.*kForms[seed % std::size(kForms)])();
            decoder->Decode(instruction.Instruction());
            ASSERT_EQ(ReadWithDecoder(*decoder), instruction.Written());
            ASSERT_EQ(ReadWithTestTools(instruction.Instruction(), family), instruction.Written());
        }
    }
}

} // namespace
} // namespace OXA
