// Values of 8 and 16 bits stay what they are, however they are stored.
#include "device/products.h"
#include "passes/random_arithmetic.h"
#include "passes/transform/agree_on_precision.h"
#include "passes/transform/lower_precision.h"
#include "shared/program_of_path.h"
#include "shared/random_ir.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::HasSubstr;
using TestTools::ProgramOfPath;

// Where old and new values meet, all must have the same form.
bool MeetsOthers(const CIRProgram& program, uint32_t reg, bool narrowsPhis)
{
    // A tied source must have the form of the result, so any reader with one is an obstacle, even
    // if it reads reg through another operand. Merges are one only while they are not narrowed
    // themselves.
    for (const CIRInstruction& reader : program.chains.UsersOf(reg))
        if ((reader.IsPhi() && !narrowsPhis) || reader.TiedSourceCount() != 0)
            return true;
    return false;
}

// Writer and readers change together, in each operand that names the register, so that the program
// handed to the pass already agrees with itself about the size.
void SetPacking(CIRProgram& program, SIRDestination& result, Packing packing)
{
    result.packing = packing;
    for (CIRInstruction& reader : program.chains.UsersOf(result.reg))
        for (SIRSource& source : reader.Sources())
            if (source.IsRegister(result.reg))
                source.packing = packing;
}

// Some values get fewer bits, or all of them.
void NarrowSome(CIRProgram& program, uint32_t seed, bool isFloat)
{
    std::mt19937 random(seed);
    // Every fourth seed narrows merges as well and takes all values that can go; the others choose
    // about half.
    const bool isAll = seed % 4 == 0;
    // For floats both entries are Word, so that none of them gets 8 bits.
    const Packing packings[] = {Packing::Word, isFloat ? Packing::Word : Packing::Byte};
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions()) {
            ir.width = std::max<uint8_t>(ir.width, 8);
            const bool isValue = ir.kind == IRKind::ScalarAlu || (isAll && ir.opcode == IROpcode::Phi);
            if (!isValue || ir.TiedSourceCount() != 0 || MeetsOthers(program, ir.Destination(0).reg, isAll))
                continue;
            SIRDestination& result = ir.Destination(0);
            if (isAll)
                SetPacking(program, result, Packing::Word);
            else if (random() / 8 % 2)
                SetPacking(program, result, packings[random() / 8 % 2]);
        }
    });
}

// What lies side by side comes from values as small, but for floats on later chips, some of which want it of
// sixteen channels, too.
void ExpectDenseResultsOf(const CIRProgram& program)
{
    const SIRHome& home = program.home;
    ForEachBlock(program, [&home](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions()) {
            if (ir.kind != IRKind::ScalarAlu || !ir.Destination(0).halfStride ||
                ir.opcode == IROpcode::ScalarF16ToF32) // which moves 16 bits
                continue;
            // A conversion from integer to float may not write halves side by side. It writes them
            // with gaps and a move packs them, as the case of integers that become halves shows
            // further down.
            const bool isFromInteger = ir.Destination(0).type == IRDataType::F32 &&
                                       TraitsOf(ir.opcode).resultType == IRDataType::F32 &&
                                       !IsFloat(ir.GetSourceDataType(0));
            EXPECT_FALSE(isFromInteger) << TestTools::ToText(ir);
            // A dense float may be computed from whole ones, such as a half r4 from a half r3 and
            // a whole r2, but only where the platform has packed halves and, with the flag set,
            // not for 16 channels at once.
            const bool mayRound = ir.Destination(0).type == IRDataType::F32 &&
                                  HasPackedHalves(home.platform) &&
                                  !(ir.width == 16 && home.hardware.Has(Workaround::NoRoundedHalvesAtSimd16));
            for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
                EXPECT_TRUE(mayRound || ir.Source(i).IsPacked()) << TestTools::ToText(ir);
        }
    });
}

// Before halves are computed side by side, sums of products take none for all channels. Later on some chips
// divide only floats of one size.
void ExpectSizesThatFit(const CIRProgram& program)
{
    const SIRHome& home = program.home;
    ForEachBlock(program, [&home](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions()) {
            const bool isProductSum =
                ir.opcode == IROpcode::ScalarMultiplyAdd && !HasPackedHalves(home.platform);
            const bool isDivision =
                ir.opcode == IROpcode::ScalarDivide && home.hardware.Has(Workaround::DivisionOfOneSize);
            for (const SIRSource& source : ir.Sources().first(ir.GetRegularSourceCount())) {
                // With elementSelected all channels read one element. In a sum of products on a
                // platform without packed halves, such a source may not be packed.
                EXPECT_FALSE(isProductSum && source.elementSelected && source.IsPacked())
                    << TestTools::ToText(ir);
                EXPECT_TRUE(!isDivision || source.isImmediate || source.packing == ir.Destination(0).packing)
                    << TestTools::ToText(ir);
            }
        }
    });
}

// Everybody reads a value as it lies, or the low part of an integer.
void ExpectEqualForms(const CIRProgram& program)
{
    ExpectDenseResultsOf(program);
    ExpectSizesThatFit(program);
    ForEachBlock(program, [&program](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            for (uint32_t i = 0; i < ir.SourceCount(); ++i) {
                const SIRSource& source = ir.Source(i);
                // Null for constants and for registers that no instruction defines, which have no
                // writer to compare with.
                const CIRInstruction* const definition =
                    source.IsRegister() ? program.chains.Definition(source.reg) : nullptr;
                if (!definition)
                    continue;
                const SIRDestination& value =
                    definition->Destination(definition->FindRegisterOperand(source.reg));
                // A reader may take the low bits of a wider integer, for example a word of 32
                // bits, if neither side is packed. Floats are excluded because the low half of a
                // float is not the same number in fewer bits.
                const bool readsPart = !value.halfStride && !source.halfStride &&
                                       source.packing > value.packing && !IsFloat(value.type);
                EXPECT_TRUE(readsPart || FormOf(value) == FormOf(source)) << TestTools::ToText(ir);
                EXPECT_TRUE(value.span == source.span || source.elementSelected) << TestTools::ToText(ir);
            }
    });
}

void ExpectSameBehaviour(const std::string& text, uint32_t seed, bool isFloat)
{
    SHardwareFlags hardware;
    // Each flag is set for about half of the seeds, so that combinations of them are met, too. The
    // same seed gives the same flags, so a failure can be repeated.
    std::mt19937 random(seed);
    for (const Workaround flag :
         {Workaround::NoSignedHalvesInChoices, Workaround::NoRoundedHalvesAtSimd16,
          Workaround::NoHalfSecondImmediate, Workaround::LogarithmOfOneSize, Workaround::PowerOfOneSize,
          Workaround::DivisionOfOneSize, Workaround::HalfRuleForBlends})
        if (random() / 8 % 2)
            hardware.workarounds.Set(flag);
    const ProgramOfPath program(text, false, seed % 3 ? RenderCoreFamily::FamD : RenderCoreFamily::FamC,
                                nullptr, hardware);
    ASSERT_TRUE(Ok(program.status));
    // Odd seeds run 16 channels. Those that narrow all they can are multiples of 4 and so run 8.
    const bool isWide = seed % 2 != 0;
    if (isWide)
        TestTools::RunOnSixteen(*program);
    // Narrowing comes before the first run because it changes results by rounding and cutting
    // bits. What must stay the same is the behaviour of the program already narrowed.
    NarrowSome(*program, seed, isFloat);
    const std::string old = TestTools::ToText(program.Graph());
    const std::string before = TestTools::Behaviour(*program, isWide ? 16 : 8);
    ASSERT_TRUE(Ok(RunPass<CLowerPrecisionPass>(*program)));
    EXPECT_EQ(TestTools::Behaviour(*program, isWide ? 16 : 8), before);
    // The check of forms below finds writers through the chains, so these must be right first.
    TestTools::ExpectTrueChains(*program);
    ExpectEqualForms(*program);
    // HasFailure looks at the whole test, so after the first failure the programs that follow are
    // printed, too. The first message is the one to read.
    if (testing::Test::HasFailure())
        ADD_FAILURE() << "seed " << seed << "\n" << old << "\n" << TestTools::ToText(program.Graph());
}

TEST(LowerPrecision, KeepsWhatRandomProgramsDo)
{
    // Only the programs of floats pass true, which keeps bytes out of them. The remainders differ
    // from one option to the next, so that the seeds mix lengths, broadcasts, loops and
    // predicates.
    for (const uint32_t seed : TestTools::Seeds(2000)) {
        ExpectSameBehaviour(TestTools::RandomArithmetic(seed).Program(4 + seed % 12), seed, true);
        ExpectSameBehaviour(TestTools::RandomIntegers(seed).Program(4 + seed % 12), seed, false);
        ExpectSameBehaviour(TestTools::RandomIRProgram(seed, {.length = 10 + seed % 50,
                                                              .hasBroadcasts = seed % 3 == 0,
                                                              .partsInLoops = seed % 4 < 2,
                                                              .hasPredicates = seed % 5 == 0}),
                            seed, false);
    }
}

// Some floats are enough in 16 bits for all who read them.
TEST(AgreeOnPrecision, SettlesHowManyBitsAValueHas)
{
    struct Case
    {
        const char* what;
        const char* program;
        // Part of the text after the pass. A line break at its end proves that the operand is
        // whole, since r5 alone would also match the start of r5/word.
        const char* agreed;
        RenderCoreFamily family = RenderCoreFamily::FamD;
    };
    // 0.5 is exact in 16 bits and 0.1 is not, so only the first constant can shrink, and only
    // while all its readers compute halves. A single reader that needs the whole float, or looks
    // at its bits as an integer, makes the value whole for everybody.
    const Case cases[] = {
        {"who reads a narrow value knows it", "ScalarAdd r3:f32/word = r2, r2 \n ScalarAdd r4 = r3, r2",
         "r4:f32 = r3/word, r2"},
        {"what all readers round is narrow",
         "ScalarAdd r3 = r2, r2 \n ScalarAdd r4 = r3/word, r2 \n ScalarAdd r5 = r3/word, r3/word",
         "r3:f32/word = r2, r2"},
        {"not what one of them needs whole",
         "ScalarAdd r3 = r2, r2 \n ScalarAdd r4 = r3/word, r2 \n ScalarAdd r5 = r3, r2", "r4:f32 = r3, r2"},
        {"nor a float whose bits somebody looks at",
         "ScalarAdd r3:f32/word = r2, r2 \n ScalarAnd r4 = r3/word, 7", "r3:f32 = r2, r2"},
        {"constants of narrow numbers",
         "ScalarMove r5:f32 = 0.5 \n ScalarMultiplyAdd r3:f32/word = r2, r2, r5 \n ScalarAdd r6 = r3, r3",
         "r3:f32/word = r2, r2, r5/word"},
        {"not those of others",
         "ScalarMove r5:f32 = 0.5 \n ScalarMultiplyAdd r3:f32/word = r2, r2, r5 \n ScalarAdd r4 = r2, r5 \n "
         "ScalarAdd r6 = r3, r3",
         "r3:f32/word = r2, r2, r5\n"},
        {"nor others",
         "ScalarMove r5:f32 = 0.1 \n ScalarMultiplyAdd r3:f32/word = r2, r2, r5 \n ScalarAdd r6 = r3, r3",
         "r3:f32/word = r2, r2, r5\n"},
        {"colours", "ScalarAdd r3:f32/word = r2, r2 \n RenderTargetWriteNarrow r50..53 = r3, r3, r3, r3",
         "r3:f32/word = r2, r2"},
        {"nor where it saves nothing", "ScalarAdd r3:f32/word = r2, r2 \n ScalarAdd r4 = r3/word, r2",
         "r4:f32 = r3, r2", RenderCoreFamily::FamC},
    };
    for (const Case& c : cases) {
        const ProgramOfPath program("ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n" + std::string(c.program),
                                    false, c.family);
        ASSERT_TRUE(Ok(program.status) && Ok(RunPass<CAgreeOnPrecisionPass>(*program)));
        EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr(c.agreed)) << c.what;
    }
}

// Kernels compute with the halves of memory as they are, where nothing larger is among them.
TEST(AgreeOnPrecision, KeepsHalvesOfMemory)
{
    constexpr struct
    {
        const char* what;
        const char* program; // r2 is a whole float, r4 a half
        const char* agreed;
    } kCases[] = {
        {"sums", "ScalarAdd r5:f32/word = r4/word, r4/word \n ScalarF32ToF16 r6 = r5 \n KeepAlive = r6",
         "r5:f32/word = r4/word, r4/word"},
        {"comparisons",
         "ScalarCompare ; r9 = r4/word, r4/word {less} \n ScalarSelect r6 = 1, 2; r9 \n KeepAlive = r6",
         "ScalarF16ToF32(8) r4:f32/word"},
        {"not beside whole floats",
         "ScalarAdd r5:f32/word = r4/word, r2 \n ScalarF32ToF16 r6 = r5 \n KeepAlive = r6",
         "r5:f32 = r4, r2"},
        {"nor for whole results", "ScalarAdd r5 = r4/word, r4/word \n KeepAlive = r5", "r5:f32 = r4, r4"},
        {"nor for copies of what others read whole",
         "ScalarMove r5:f32/word = r4/word \n ScalarF32ToF16 r6 = r5 \n KeepAlive = r6 \n "
         "ScalarAdd r7 = r4, r2 \n KeepAlive = r7",
         "r5:f32 = r4\n"},
        {"sums of loops",
         "ScalarMove r5:f32 = 0.0 \n b1 loop 1 -> b1, b2 \n Phi r6:f32 = r5, r7/word \n "
         "ScalarAdd r7:f32/word = r6/word, r4/word \n b2 \n ScalarF32ToF16 r8 = r7 \n KeepAlive = r8",
         "r7:f32/word = r6/word, r4/word"},
    };
    for (const auto& c : kCases)
        for (const RenderCoreFamily family : {RenderCoreFamily::FamC, RenderCoreFamily::FamD}) {
            // Only the program with a loop names blocks, and the lines put in front of it must
            // then belong to a b0.
            const std::string code = c.program;
            const ProgramOfPath program((code.find("b1") != code.npos ? "b0 -> b1 \n " : "") +
                                            ("ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n "
                                             "ScalarF16ToF32 r4 = r1 \n " +
                                             code),
                                        false, family);
            // This is what lets FamC keep narrow floats: the last case of the test before leaves
            // the flag alone, and there the same family gives them up. Here both families must
            // agree.
            program->isOpenCL = true;
            ASSERT_TRUE(Ok(program.status) && Ok(RunPass<CAgreeOnPrecisionPass>(*program)));
            EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr(c.agreed)) << c.what;
        }
}

TEST(AgreeOnPrecision, ConvertsConstantsOnceForAllThatComputeHalves)
{
    // Both read elements of r20, the register of constants, one at 1 and one at 6, so that a
    // single move of the register can serve them.
    const std::string sum = "ScalarAdd r3:f32/word = r2, r20[1]/word \n ",
                      product = "ScalarMultiply r4:f32/word = r3/word, r20[6]/word \n ";
    struct Case
    {
        const char* what;
        std::string program;
        // The move converts all eight elements at once, without a mask, so that each is there
        // whichever channels run. Readers keep their indices: r20[1] becomes r5[1] and r20[6]
        // becomes r5[6]. One reader alone does not repay the extra move, and a reader of whole
        // floats goes on with r20.
        std::vector<const char*> agreed;
        RenderCoreFamily family = RenderCoreFamily::FamD;
    };
    for (const Case& c : {
             Case{"several",
                  sum + product + "KeepAlive = r4/word",
                  {"ScalarMove(8) r5:f32/word = r20 {no-mask}", "r3:f32/word = r2, r5[1]/word",
                   "= r3/word, r5[6]/word"}},
             {"beside a whole one",
              sum + product + "ScalarAdd r5 = r4/word, r20[1] \n KeepAlive = r5",
              {"r6[1]/word", "= r4/word, r20[1]\n"}},
             {"only one", sum + "KeepAlive = r3/word", {"r20[1]\n"}},
             {"where halves save nothing",
              sum + product + "KeepAlive = r4/word",
              {"r20[1]\n", "r20[6]\n"},
              RenderCoreFamily::FamC},
         }) {
        SCOPED_TRACE(c.what);
        const ProgramOfPath program("ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n" + c.program, false,
                                    c.family);
        ErrorCode status = program.status;
        const CIRInstruction* const constants =
            program.context->DeclareSpecialRegister(status, {PayloadKind::PixelConstants}, 20);
        // The text uses r20 without defining it. Its declaration is added only after the program
        // was built, so the chains must be told of it before the pass asks what r20 is.
        ASSERT_TRUE(constants && Ok(program->chains.Register(*program->declarations.First())));
        ASSERT_TRUE(Ok(RunPass<CAgreeOnPrecisionPass>(*program)));
        TestTools::ExpectTrueChains(*program);
        for (const char* const agreed : c.agreed)
            EXPECT_THAT(TestTools::ToText(program.Graph()), HasSubstr(agreed));
    }
}

// The program may keep halves that are nearly zero. Exact divisions, too, set a mode, but for themselves.
TEST(AgreeOnPrecision, ConvertsConstantsInTheModeOfTheProgram)
{
    const std::string mode = "DenormModeKeep = 1 \n ", code = R"(
        ChannelIndex r1
        ScalarU32ToF32 r2 = r1
        ScalarAdd r3:f32/word = r2, r20[1]/word
        ScalarMultiply r4:f32/word = r3/word, r20[6]/word
        KeepAlive = r4/word
    )";
    // In front of the code the mode is that of the program; behind it, it belongs to something
    // else. The position alone does not say so, which is why the path is told as well.
    for (const bool isOfProgram : {true, false}) {
        const ProgramOfPath program(isOfProgram ? mode + code : code + mode, false, RenderCoreFamily::FamD);
        program->path.setsDenormals = isOfProgram;
        ErrorCode status = program.status;
        const CIRInstruction* const constants =
            program.context->DeclareSpecialRegister(status, {PayloadKind::PixelConstants}, 20);
        ASSERT_TRUE(constants && Ok(program->chains.Register(*program->declarations.First())));
        ASSERT_TRUE(Ok(RunPass<CAgreeOnPrecisionPass>(*program)));
        const std::string text = TestTools::ToText(program.Graph());
        const size_t conversion = text.find("= r20 {no-mask}");
        ASSERT_NE(conversion, std::string::npos) << text;
        // With a mode of the program the conversion must come after it, or constants that are
        // nearly zero would be converted under other rules. Otherwise it stands in front of the
        // mode and does not wait for it.
        EXPECT_EQ(text.find("DenormModeKeep") < conversion, isOfProgram) << text;
        EXPECT_LT(conversion, text.find("r3:f32/word")) << text;
    }
}

// Not every operation takes halves beside larger floats, nor halves as constants.
TEST(LowerPrecision, ConvertsWhereSizesMustAgree)
{
    // Gives each case an integer r1, a whole float r2, a half r3 and a flag r9. New values are
    // numbered on from the highest register in the text, so after r9 the first is r10, and another
    // register added here or in a case changes the expected text.
    constexpr const char* kHalves = "ChannelIndex r1 \n ScalarU32ToF32 r2 = r1 \n "
                                    "ScalarMove r3:f32/word = r2 \n ScalarCompare ; r9 = r2, 3.0 {less} \n ";
    // A chip with several limits at once. The two cases of constants show the difference: the same
    // sum takes 0.5 as a half without these flags and as 32 bits with them.
    SHardwareFlags later;
    later.workarounds.Set(Workaround::HalfRuleForBlends);
    later.workarounds.Set(Workaround::NoHalfSecondImmediate);
    later.workarounds.Set(Workaround::LogarithmOfOneSize);
    later.workarounds.Set(Workaround::NoSignedHalvesInChoices);
    later.workarounds.Set(Workaround::NoRoundedHalvesAtSimd16);
    // Over 16 channels a whole float or a half with gaps takes two registers, as r10..11 does, and
    // a packed half one, as r7 does.
    const struct
    {
        const char* what;
        const char* program;
        // Here half after word means elements side by side, and word alone leaves gaps. An integer
        // thus converts into r10 with gaps, and a second move packs it into r4.
        const char* expected;
        // Empty means no limits. Cases for FamC write it out only to reach the family behind it.
        SHardwareFlags hardware = {};
        RenderCoreFamily family = RenderCoreFamily::FamD;
    } cases[] = {
        {"sums of both", "ScalarAdd r4:f32/word = r3/word, r2 \n KeepAlive = r4/word",
         "ScalarAdd(8) r4:f32/word/half = r3/word/half, r2"},
        {"functions of halves", "ScalarExp2 r4:f32/word = r3/word \n KeepAlive = r4/word",
         "ScalarExp2(8) r4:f32/word/half = r3/word/half"},
        {"integers become halves with gaps", "ScalarU32ToF32 r4:f32/word = r1 \n KeepAlive = r4/word",
         "ScalarU32ToF32(8) r10:f32/word = r1\n  ScalarMove(8) r4:f32/word/half = r10/word"},
        {"into a larger float", "ScalarExp2 r4 = r3/word \n KeepAlive = r4",
         "ScalarExp2(8) r4:f32 = r3/word/half"},
        {"but not all of them everywhere", "ScalarLog2 r4 = r3/word \n KeepAlive = r4",
         "ScalarMove(8) r10:f32 = r3/word/half\n  ScalarLog2(8) r4:f32 = r10", later},
        {"signs", "ScalarMaximum r4:f32/word = r3/word, -r3/word \n KeepAlive = r4/word",
         "ScalarMaximum(8) r11:f32 = r10, -r10", later},
        {"sixteen at a time",
         "ScalarExp2(16) r5..6:f32 = r2 \n ScalarAdd(16) r7..8:f32/word = r5..6, r5..6 \n "
         "KeepAlive(16) = r7..8/word",
         "ScalarAdd(16) r10..11:f32/word = r5..6, r5..6\n  ScalarMove(16) r7:f32/word/half = r10..11/word",
         later},
        {"nor early",
         "ScalarExp2 r4:f32/word = r3/word \n KeepAlive = r4/word",
         "ScalarExp2(8) r11:f32 = r3\n  ScalarMove(8) r12:f32/word = r11\n  "
         "ScalarMove(8) r4:f32/word/half = r12/word",
         {},
         RenderCoreFamily::FamC},
        {"made whole once where all readers want that",
         "ScalarExp2 r4:f32/word = r2 \n ScalarAdd r5 = r4/word, r2 \n KeepAlive = r5",
         "ScalarMove(8) r11:f32/word = r12\n  ScalarMove(8) r4:f32 = r11/word\n  "
         "ScalarAdd(8) r5:f32 = r4, r2",
         {},
         RenderCoreFamily::FamC},
        {"constants", "ScalarAdd r4:f32/word = r3/word, 0.5 \n KeepAlive = r4/word",
         "r3/word/half, 0x3f000000/word"},
        {"of 32 bits", "ScalarAdd r4:f32/word = r3/word, 0.5 \n KeepAlive = r4/word",
         "r3/word/half, 0x3f000000\n", later},
        {"selected ones", "ScalarSelect r4:f32/word = r3/word, 0.5; r9 \n KeepAlive = r4/word",
         "ScalarMove(8) r10:f32/word/half = 0x3f000000\n  "
         "ScalarSelect(8) r4:f32/word/half = r3/word/half, r10/word/half; r9",
         later},
        {"selects of both", "ScalarSelect r4:f32/word = r3/word, r2; r9 \n KeepAlive = r4/word",
         "ScalarSelect(8) r11:f32 = r10, r2; r9", later},
        {"functions whose result must be larger",
         "ScalarMove(16) r5..6:f32 = 2.0 \n ScalarAdd(16) r7..8:f32/word = r5..6, r5..6 \n "
         "ScalarLog2(16) r12..13:f32/word = r7..8/word \n KeepAlive(16) = r12..13/word",
         "ScalarMove(16) r14..15:f32 = r7/word/half\n  ScalarLog2(16) r15..16:f32 = r14..15", later},
        {"what channels keep, over both registers",
         "ScalarMove(16) r5..6:f32 = 2.0 \n ScalarAdd(16) r7..8:f32/word = r5..6, r5..6 \n "
         "ScalarMove(16) r12..13:f32/word = r5..6, old r7..8/word; r9 {predicated} \n "
         "KeepAlive(16) = r12..13/word",
         "= r5..6, old r15..16; r9 {predicated}", later},
        {"not the bits that a short integer keeps",
         "ScalarMove r4:s32/word = 5, old r2; r9 {predicated} \n KeepAlive = r4/word",
         "ScalarMove(8) r4:s32/word = 0x5, old r2; r9"},
        {"nor those that other bits keep",
         "ScalarMove r4:b32/byte = 5, old r2; r9 {predicated} \n KeepAlive = r4/byte",
         "ScalarMove(8) r4:b32/byte = 0x5, old r2; r9"},
        {"functions of one element", "ScalarRsqrt r4:f32/word = r2[3] \n KeepAlive = r4/word",
         "ScalarRsqrt(8) r10:f32 = r2[3]\n  ScalarMove(8) r4:f32/word/half = r10"},
        {"functions of one half", "ScalarRsqrt r4:f32 = r3[3]/word \n KeepAlive = r4",
         "ScalarRsqrt(8) r4:f32 = r10[3]"},
        {"negative integers that a loop begins with",
         "ScalarAddS32 r4:s32/word = r1, -3 \n b1 loop 1 -> b1, b2 \n Phi r5:s32 = r4/word, r6 \n "
         "ScalarAddS32 r6:s32 = r5, 1 \n b2 \n KeepAlive = r6",
         "ScalarMove(8) r10:s32 = r4/word"},
        {"elements in sums of products, early",
         "ScalarMultiplyAdd r4:f32/word = r3[2]/word, r3/word, r3/word \n KeepAlive = r4/word",
         "ScalarMultiplyAdd(8) r11:f32 = r3[2], r3, r3",
         {},
         RenderCoreFamily::FamC},
    };
    // The predicated cases differ by type. Channels that are switched off keep the old value, so
    // an old float is converted together with the result when that grows, while old r2 of a short
    // integer stays as it is, because its bits and not its number are kept.
    for (const auto& c : cases) {
        const std::string code = c.program, first = code.find("b1") != code.npos ? "b0 -> b1 \n " : "";
        EXPECT_THAT(TestTools::TextAfter<CLowerPrecisionPass>(
                        ProgramOfPath(first + kHalves + code, false, c.family, nullptr, c.hardware)),
                    HasSubstr(c.expected))
            << c.what;
    }
}

TEST(LowerPrecision, FailsCleanlyWithoutMemory)
{
    // Where halves are packed, the conversion from an integer needs a move behind it, so there is
    // something to allocate that can fail.
    const std::string text = "ChannelIndex r1 \n ScalarU32ToF32 r2:f32/word = r1 \n "
                             "ScalarExp2 r3:f32/word = r2/word \n KeepAlive = r3/word";
    TestTools::ExpectCleanFailures<CLowerPrecisionPass>(text, false);
    TestTools::ExpectCleanFailures<CAgreeOnPrecisionPass>(text, false);
}

} // namespace
} // namespace OXA
