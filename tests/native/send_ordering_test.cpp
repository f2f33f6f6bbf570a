/*
 * Checks two passes over encoded instructions. GatherBatchedSends moves sends marked as batched
 * down to the next send, and its results are read as an order of places; MarkIndependentWrites
 * sets dependency controls, which Marks spells as digits. Both change the code in place and take
 * the ends of blocks as indices of each block's last instruction. Order and Marks receive their
 * Code by value, so one sequence can be tried with several divisions into blocks.
 */
#include "native/send_ordering.h"

#include "native/code.h"

#include <gtest/gtest.h>

#include <initializer_list>
#include <string>

namespace OXA {
namespace {

using TestTools::Code;
using enum RenderCoreFamily;

constexpr uint32_t kReadOneRegister = 1u << 25 | 1u << 20;

void Batched(CNativeEncoder& code) { code.SetThreadControl(ThreadControl::KeepWithNext); }

Code& Sample(Code& code, uint32_t response, uint32_t payload, const Code::Change& change = {})
{
    return code.Send(MessageTarget::Sampler, response, payload, kReadOneRegister, change);
}

// The order after gathering, as places in the original code.
std::string Order(Code code, std::initializer_list<uint32_t> blockEnds = {})
{
    const std::vector<SNativeInstruction> before = code.instructions;
    GatherBatchedSends(code.instructions, std::span(blockEnds.begin(), blockEnds.size()), *code.decoder);
    std::string order;
    // Instructions are found by their bits, so this works only while the pass leaves them
    // unaltered. Where it removes a batch mark, the tests read the thread control instead. Places
    // above 9 continue as ':' for 10, ';' for 11 and so on.
    for (const SNativeInstruction& instruction : code.instructions)
        order +=
            static_cast<char>('0' + (std::find(before.begin(), before.end(), instruction) - before.begin()));
    return order;
}

// In \"1203\" the batched send at 0 has passed both moves to stand in front of the send at 3. With
// blocks ending at 1 and 3, there is no send left in its own block to join.
TEST(SendOrdering, BatchedSendsMoveDownToTheNextOther)
{
    Code code(FamC);
    Sample(code, 10, 2, Batched).Move(20, 0, 21).Move(22, 0, 23);
    Sample(code, 11, 3);
    EXPECT_EQ(Order(code), "1203");
    EXPECT_EQ(Order(code, {1, 3}), "0123"); // another block

    // Any number of them keeps its order, and the last of the code stays.
    Code many(FamC);
    // Sends take the even places 0 to 12 and moves the odd ones. All seven moves come out first,
    // then the sends in their old order before the send at 14; the batched one at 15 finds no
    // later send and stays.
    for (uint32_t i = 0; i < 7; ++i)
        Sample(many, 40 + i, 2, Batched).Move(20 + i, 0, 30);
    Sample(many, 50, 3);
    Sample(many, 51, 3, Batched).Move(60, 0, 61);
    EXPECT_EQ(Order(many), "13579;=02468:<>?@");
}

TEST(SendOrdering, BatchesEndWithTheirBlock)
{
    Code code(FamC);
    for (uint32_t i = 0; i < 4; ++i)
        Sample(code, 10 + i, 2, Batched);
    // The blocks are places 0 and 1, then 2 and 3. The sends at 1 and 3 end their blocks and lose
    // the mark, since what follows them at run time need not be the next instruction in the code.
    const uint32_t blockEnds[] = {1, 3};
    GatherBatchedSends(code.instructions, blockEnds, *code.decoder);
    for (uint32_t i = 0; i < 4; ++i) {
        code.decoder->Decode(code.instructions[i]);
        EXPECT_EQ(code.decoder->GetThreadControl() == ThreadControl::KeepWithNext, i % 2 == 0) << i;
    }

    // Others may lead to the branch, but not to what stands in front of it.
    for (const bool isLast : {false, true}) {
        // Directly in front of the Else the send loses its mark; with a move between them it keeps
        // it, although no other send follows.
        Code arm(FamC);
        Sample(arm, 10, 2, Batched);
        if (!isLast)
            arm.Move(20, 0, 21);
        arm.Op(NativeOpcode::Else, 8, [](CNativeEncoder&) {});
        const uint32_t end = static_cast<uint32_t>(arm.instructions.size()) - 1;
        GatherBatchedSends(arm.instructions, {&end, 1}, *arm.decoder);
        arm.decoder->Decode(arm.instructions[0]);
        EXPECT_EQ(arm.decoder->GetThreadControl() == ThreadControl::KeepWithNext, !isLast);
    }
}

TEST(SendOrdering, TheAccumulatorIsNoConcernOfASend)
{
    Code code(FamC);
    // The send passes this move to join the one at place 2. A write of the address register, by
    // contrast, holds a send back in the next test.
    Sample(code, 10, 2, Batched).Move(20, 0, 21, [](CNativeEncoder& encoder) {
        encoder.SetDestinationArf(static_cast<uint32_t>(ArchitectureRegister::Accumulator), 0);
    });
    Sample(code, 11, 3);
    EXPECT_EQ(Order(code), "102");
}

TEST(SendOrdering, NothingOvertakesASendThatItDependsOn)
{
    struct Case
    {
        const char* name;
        void (*between)(Code&);
    };
    // The send at 0 reads register 2 and writes register 10. An unrelated instruction in the
    // middle would give \"102\", so \"012\" shows that the case holds the send in its place.
    for (const Case& c : std::initializer_list<Case>{
             {"reads the result", [](Code& code) { code.Move(20, 0, 10); }},
             {"writes the result", [](Code& code) { code.Move(10, 8, 21); }},
             {"writes the payload", [](Code& code) { code.Move(2, 0, 21); }},
             {"jumps", [](Code& code) { code.Op(NativeOpcode::EndIf, 8, [](CNativeEncoder&) {}); }},
             {"reads some register",
              [](Code& code) {
                  // The address may lead to register 10, the result of the send, so the read has
                  // to count as a possible dependence.
                  code.Move(20, 0, 21, [](CNativeEncoder& encoder) {
                      encoder.SetSourceIndirect(0, RegisterFile::General, 0, 0, NativeType::U16);
                  });
              }},
             {"writes the address register",
              [](Code& code) {
                  code.Move(20, 0, 21, [](CNativeEncoder& encoder) {
                      encoder.SetDestinationArf(static_cast<uint32_t>(ArchitectureRegister::Address), 0);
                  });
              }},
         }) {
        Code code(FamC);
        Sample(code, 10, 2, Batched);
        c.between(code);
        Sample(code, 11, 3);
        EXPECT_EQ(Order(code), "012") << c.name;
    }
}

std::string Marks(Code code, std::initializer_list<uint32_t> blockEnds = {})
{
    MarkIndependentWrites(code.instructions, std::span(blockEnds.begin(), blockEnds.size()), code.platform,
                          *code.decoder);
    // The digits are 0 for no mark, 1 for the first of a pair, 2 for the second, and 3 for an
    // instruction that is both: second to the one before and first to the one after.
    std::string marks;
    for (const SNativeInstruction& instruction : code.instructions) {
        code.decoder->Decode(instruction);
        marks += static_cast<char>('0' + static_cast<int>(code.decoder->GetDependencyControl()));
    }
    return marks;
}

TEST(SendOrdering, HalvesOfARegisterDoNotWaitForEachOther)
{
    for (RenderCoreFamily family : TestTools::kFamilies) {
        // The three writes to register 10 form a chain, marked 1, 3 and 2, and the write to
        // register 11 stands apart with 0.
        EXPECT_EQ(Marks(Code(family).Move(10, 0, 2).Move(10, 8, 3).Move(10, 0, 4).Move(11, 0, 5)), "1320");
        EXPECT_EQ(Marks(Code(family).Move(10, 0, 2).Move(10, 8, 10)), "00"); // reads the first half
        // A block may run again without the one in front of it.
        EXPECT_EQ(Marks(Code(family).Move(10, 0, 2).Move(10, 8, 3).Move(10, 0, 4), {1}), "120");
        EXPECT_EQ(Marks(Code(family).Move(10, 0, 2).Move(10, 8, 3).Move(10, 0, 4), {0, 2}), "012");
        // The function reads where to return before the next call.
        Code calls(family);
        // Both calls write the same register, but the return address of the first is read in
        // between by code that these two instructions do not show, so no pair may form.
        for (int i = 0; i < 2; ++i)
            calls.Op(NativeOpcode::Call, 2, [](CNativeEncoder& code) {
                code.SetDestination(RegisterFile::General, 10, 0, NativeType::U32);
            });
        EXPECT_EQ(Marks(calls), "00");
        EXPECT_EQ(
            Marks(Code(family).Move(10, 0, 2).Move(
                10, 8, 3, [](CNativeEncoder& code) { code.SetPredicateControl(PredicateControl::Normal); })),
            "00");
        // The send between the two halves writes register 10 as well and breaks the pair. Sample
        // can take the temporary by reference because it lives until the whole expression is done.
        EXPECT_EQ(Marks(Sample(Code(family).Move(10, 0, 2), 10, 4).Move(10, 8, 3)), "000");
        // The bits of an immediate are no operand of their own.
        const Code::Change immediate = [](CNativeEncoder& code) {
            code.SetSourceImmediate(0, 0x80008000, ImmediateType::U16);
        };
        EXPECT_EQ(Marks(Code(family).Move(10, 0, 2).Move(10, 8, 0, immediate)), "12");
    }
}

TEST(SendOrdering, LongAndShortPipesDoNotPairFromFamCOn)
{
    // The Plane and the move write the same register, one through the long pipe and one through
    // the short. FamB lets them form a pair; on FamC both stay unmarked.
    const auto floatHalf = [](Code code) {
        code.Op(NativeOpcode::Plane, 8,
                [](CNativeEncoder& encoder) {
                    encoder.SetDestination(RegisterFile::General, 10, 0, NativeType::F32);
                    encoder.SetSourceOperand(0, RegisterFile::General, 2, 0, NativeType::F32);
                    encoder.SetSourceOperand(1, RegisterFile::General, 3, 0, NativeType::F32);
                })
            .Move(10, 0, 4);
        return Marks(code);
    };
    EXPECT_EQ(floatHalf(Code(FamB)), "12");
    EXPECT_EQ(floatHalf(Code(FamC)), "00");
}

} // namespace
} // namespace OXA
