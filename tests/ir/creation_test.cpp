// How instructions get their class, their operands and their text.
#include "ir/classes/factories.h"
#include "ir/message.h"
#include "ir/operand_layout.h"
#include "shared/ir_text.h"

#include "shared/ir_home.h"
#include "shared/plain_instruction.h"

#include <gtest/gtest.h>

#include <string>

namespace OXA {
namespace {

using TestTools::IRHome;
using TestTools::PlainInstruction;

// Spans scale with the registers asked for. With registers = 2, kValue becomes 2, Values(2)
// becomes 4, the plain 2 stays 2 and kNoRegister gives 0, as the first test checks. One row may
// serve several opcodes. The rows must stay in opcode order, which the assertion below enforces at
// compile time, so a new row goes where its opcode belongs.
constexpr SIROperandLayout kRows[] = {
    {.opcodes = {IROpcode::ScalarF32ToS32, IROpcode::ScalarMove},
     .destinations = {kValue},
     .sources = {kValue}},
    {.opcodes = IROpcode::ScalarAdd,
     .destinations = {kValue, 2},
     .sources = {Values(2), kNoRegister},
     .extraDestinations = {1}},
    {.opcodes = IROpcode::ScalarSelect,
     .destinations = {kValue},
     .sources = SIRSpans::Same(2, kValue),
     .predicate = PredicateSource::Always},
};
static_assert(IsOrdered(kRows));

// A kind that does not exist on FamA.
class Laid : public PlainInstruction
{
public:
    Laid(const SIRHome& home, IROpcode opcode, uint32_t width, const SIRArguments&)
        : PlainInstruction(home, opcode, width)
    {
    }
    // An opcode without a row makes this fail, and Create then hands back an empty pointer instead
    // of an instruction without operands.
    ErrorCode Initialize(const SIRArguments& arguments)
    {
        return LayOutOperands(kRows, arguments.registers, arguments.predicated);
    }
};

// The four classes stand for the generations in order. NoClass in the first place makes creation
// fail on FamA, while the other three all get Laid. The width is fixed at 16 because no test here
// depends on it.
RefPtr<CIRInstruction> Create(const SIRHome& home, IROpcode opcode, const SIRArguments& arguments = {})
{
    return NewForGeneration<NoClass, Laid, Laid, Laid>(home, opcode, 16, arguments);
}

TEST(Creation, GivesEachOpcodeTheOperandsOfItsRow)
{
    const IRHome home;
    // ScalarAdd has no predicate of its own in its row, so the one extra source expected below
    // comes from the predicated argument.
    const auto add = Create(home, IROpcode::ScalarAdd, {.registers = 2, .predicated = true});
    ASSERT_TRUE(add);
    EXPECT_EQ(add->Destination(0).span, 2);
    EXPECT_EQ(add->Destination(1).span, 2);
    EXPECT_EQ(add->Source(0).span, 4);
    EXPECT_EQ(add->Source(1).span, 0);
    EXPECT_EQ(add->Destination(0).type, IRDataType::None);
    EXPECT_EQ(add->ExtraSourceCount(), 1u);
    EXPECT_EQ(add->ExtraDestinationCount(), 1u);

    EXPECT_EQ(Create(home, IROpcode::ScalarMove)->ExtraSourceCount(), 0u);
    // PredicateSource::Always adds the extra source although the arguments do not ask for
    // predication.
    EXPECT_EQ(Create(home, IROpcode::ScalarSelect)->ExtraSourceCount(), 1u);
    EXPECT_FALSE(Create(home, IROpcode::ScalarMultiplyWideS32)) << "between two rows";
}

TEST(Creation, FailsWhereAGenerationHasNoSuchInstruction)
{
    EXPECT_FALSE(Create(IRHome(RenderCoreFamily::FamA), IROpcode::ScalarMove));
    EXPECT_TRUE(Create(IRHome(RenderCoreFamily::FamB), IROpcode::ScalarMove));
    EXPECT_TRUE(Create(IRHome(RenderCoreFamily::Next), IROpcode::ScalarMove));
    // A family value without a class in the list has to end in an empty pointer too.
    EXPECT_FALSE(Create(IRHome(static_cast<RenderCoreFamily>(8)), IROpcode::ScalarMove));
    // The general factory must refuse both None and an opcode number far beyond the real ones.
    EXPECT_FALSE(CreateInstruction(IRHome(), IROpcode::None, 8, {}));
    EXPECT_FALSE(CreateInstruction(IRHome(), static_cast<IROpcode>(0xFFFF), 8, {}));
}

// A message whose payload shares its first registers with a source.
class Message : public CIRMessage
{
public:
    // The operands have to exist before their registers can be set. Destination 1 covers r10..12
    // and source 0 covers r10..11, so the third payload register has no source beneath it.
    explicit Message(const SIRHome& home) : CIRMessage(home, IRKind::Sample, IROpcode::SampleLodZero, 8)
    {
        EXPECT_TRUE(Ok(InitOperands({.sources = 1, .destinations = 2})));
        Destination(1).reg = 10;
        Destination(1).span = 3;
        Source(0).reg = 10;
        Source(0).span = 2;
    }
    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    bool NeedsTiedSources() const override { return true; }
    // Ties offsets 0 and 1 of destination 1 to the same offsets of the source. Offset 2, and
    // destination 0 altogether, get code 0, which means no tie.
    SIRTie GetTiedRegister(uint32_t destination, uint32_t offset) const override
    {
        return {.code = destination == 1 && offset < 2 ? SIRTie::kOverlaps : uint8_t{0}, .offset = offset};
    }
};

TEST(Creation, LaysPayloadsOverSources)
{
    const IRHome home;
    const auto message = MakePooled<Message>(home.home.pool, home);
    // Element 2 of the payload that starts at r10 is r12.
    EXPECT_EQ(message->GetPayloadElementRegister(2), 12u);
    // Elements 0 and 1 are both tied. The next check starts at element 1 and so takes in the
    // untied element 2.
    EXPECT_FALSE(message->NeedsPayloadCopy(0, 2));
    EXPECT_TRUE(message->NeedsPayloadCopy(1, 2)) << "nothing supplies the third register";
}

TEST(Creation, PrintsInstructions)
{
    const IRHome home;
    const auto add = MakePooled<PlainInstruction>(home.home.pool, home, IROpcode::ScalarAdd, 16u);
    add->type = IRDataType::F32;
    ASSERT_TRUE(Ok(add->InitOperands({.sources = 3, .destinations = 1, .extraSources = 1})));
    add->Destination(0).reg = 12;
    add->Destination(0).span = 2;
    add->Destination(0).saturate = true;
    // The mask shows twice in the text: the written channels print as .xy, and the tied old value
    // prints with the others, .zw.
    add->Destination(0).writeMask = 0b0011;
    add->Source(0).reg = 4;
    add->Source(0).span = 2;
    add->Source(0).negate = true;
    add->SetSourceElement(1, 6, 3);
    add->Source(1).absolute = true;
    add->Source(2).MakeImmediate(0x3F800000);
    add->ExtraSource(0).reg = 40;
    add->AddTiedSources();
    add->noMask = true;

    char line[200];
    const size_t length = WriteInstructionText(*add, line, sizeof(line));
    EXPECT_STREQ(
        line,
        "ScalarAdd(16) r12..13.xy:f32.sat = -r4..5, |r6[3]|, 0x3f800000, old r12..13.zw; r40 {no-mask}");
    // There is room for nine characters and the terminator, just enough for the opcode's name. The
    // result is still the full length, so a caller can tell that text was cut off.
    char cut[10];
    EXPECT_EQ(WriteInstructionText(*add, cut, sizeof(cut)), length);
    EXPECT_STREQ(cut, "ScalarAdd");
}

} // namespace
} // namespace OXA
