// Hashes are stored by clients, so their values are fixed.
#include "il/hashing.h"

#include "il/token_builders.h"
#include "il_instruction.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

TEST(ILHash, HasFixedValues)
{
    // No words at all, even with a null pointer, is valid input and has a hash of its own.
    EXPECT_EQ(HashWords(nullptr, 0), 0x71374491B5C0FBCFu);
    const uint32_t zero = 0;
    EXPECT_EQ(HashWords(&zero, 1), 0x8E38A71BDC12D2FFu);
    const uint32_t abc = 0x00636261;
    EXPECT_EQ(HashWords(&abc, 1), 0x01AEC32C52CB3731u);
    EXPECT_EQ(HashOpcodeToken({}), 0xCAD2E1858ABCD352u);
    EXPECT_EQ(HashSourceRegisterToken({}), 0x28CAAB0BF9E1D301u);
    EXPECT_EQ(HashDestinationRegisterToken({}), 0xE8FCE39F228259F8u);
}

// The definition once more, with every addend written out.
uint64_t Chain(std::initializer_list<uint64_t> addends)
{
    uint64_t hash = 0;
    for (uint64_t addend : addends) {
        // The sum wraps at 64 bits, so an addend of 0xFFFFFFFFFFFFFFFF takes 1 away from the hash.
        // The low half goes into HashWords first.
        const uint64_t sum = hash + addend;
        const uint32_t words[] = {static_cast<uint32_t>(sum), static_cast<uint32_t>(sum >> 32)};
        hash = HashWords(words, 2);
    }
    return hash;
}

TEST(ILHash, AddsFieldsWithTheirSign)
{
    CShaderInstruction sample;
    sample.SetHeader(ILOpcode::ReciprocalFloat);
    sample.SetDestinationRegister(0, {ILRegister::Temporary, 1});
    sample.SetSourceRegister(0, {ILRegister::Input, 2});
    sample.SetSourceAddressOffset(-1, 2, 0);
    sample.SetResourceType(SHADER_RESOURCE_TYPE::Texture3D);
    // The offset -1 is widened with its sign to 64 bits, while the immediate 0xFFFFFFFF further
    // down is widened with zeros.
    EXPECT_EQ(sample.Hash(),
              Chain({HashOpcodeToken(sample.GetHeader()),
                     HashDestinationRegisterToken(sample.GetDestinationRegister(0)),
                     HashSourceRegisterToken(sample.GetSourceRegister(0)), 0xFFFFFFFFFFFFFFFF, 2, 0, 6}));

    const SImmediateSourceOperand ones = MakeImmediateSourceOperand(0xFFFFFFFF);
    // The new token replaces the one that announced the address offsets, so -1, 2 and 0 are gone
    // from the second chain though nobody reset them.
    sample.SetSourceRegister(0, ones.token);
    sample.SetSourceImmediateValue(0, 0, &ones.values[0]);
    EXPECT_EQ(sample.Hash(), Chain({HashOpcodeToken(sample.GetHeader()),
                                    HashDestinationRegisterToken(sample.GetDestinationRegister(0)),
                                    HashSourceRegisterToken(ones.token), 0x00000000FFFFFFFF, 6}));
}

TEST(ILHash, CountsWhatTheProgramMeans)
{
    // Starts from a fresh instruction for each change, so a hash differs from the plain one by
    // that single change.
    const auto hash = [](auto change) {
        CShaderInstruction move;
        move.SetHeader(ILOpcode::Move);
        change(move);
        return move.Hash();
    };
    const uint64_t plain = hash([](auto&) {});
    // The number of a destination doesn't count, but that of a source does, as the checks below
    // show.
    EXPECT_EQ(hash([](auto& i) { i.GetDestinationRegister(0).number = 5; }), plain);
    EXPECT_EQ(hash([](auto& i) { i.SetILInstructionIndex(5); }), plain);
    EXPECT_EQ(hash([](auto& i) { i.SetProfileInstructionIndex(5); }), plain);
    EXPECT_NE(hash([](auto& i) { i.GetSourceRegister(0).number = 5; }), plain);
    EXPECT_NE(hash([](auto& i) { i.GetSourceRegister(0).precision = ILPrecision::Bits8; }), plain);
    EXPECT_NE(hash([](auto& i) { i.GetDestinationRegister(0).storesPrecision = true; }), plain);

    CShaderInstruction print[2];
    for (CShaderInstruction& i : print) {
        // Room for nine sources makes index 8 a real operand, beyond the eight that an instruction
        // starts with.
        ASSERT_EQ(i.InitVariable(2, 9), ErrorCode::Success);
        i.SetHeader(ILOpcode::Printf);
        i.SetPrintfDataType(8, 1);
    }
    // Two instructions with separate storage but equal contents must agree, so no address may
    // enter the hash.
    EXPECT_EQ(print[0].Hash(), print[1].Hash());
    print[1].SetPrintfDataSize(8, 4);
    EXPECT_NE(print[0].Hash(), print[1].Hash());
}

TEST(ILHash, TakesStreamsOfAnyLength)
{
    const uint8_t bytes[] = {1, 2, 3, 4, 0x61, 0x62, 0x63};
    // Four whole bytes form a word with the first byte lowest: 1, 2, 3, 4 give 0x04030201. The
    // three left over are packed with the first byte highest: 0x61, 0x62, 0x63 give 0x616263. The
    // last word is the third argument of HashStream, whose hash is added to that of the first
    // word.
    const uint32_t words[] = {0x04030201, 0x616263, 1};
    const uint64_t whole = HashWords(&words[0], 1) + HashWords(&words[2], 1);
    EXPECT_EQ(HashStream(bytes, 4, 1), Chain({whole}));
    EXPECT_EQ(HashStream(bytes, 7, 1), Chain({whole, HashWords(&words[1], 1)}));
}

TEST(ILTokens, AreBuiltForOperands)
{
    // The number fills the low half. In the high half the swizzle starts at bit 6 with two bits
    // per channel, so x=0, y=1, z=2, w=3 give 0x100 + 0x800 + 0x3000 = 0x3900.
    EXPECT_EQ(SShaderSourceRegisterToken(ILRegister::Temporary, 3, SShaderSwizzle::XYZW).Bits(),
              0x0000390100000003u);
    EXPECT_EQ(SShaderSourceRegisterToken(ILRegister::Constant, 3, SShaderSwizzle::XXXX).Bits(),
              0x0000000700000003u);
    // A mask wider than the four channels is cut, so that it can't spill into neighbouring fields.
    EXPECT_EQ(SShaderDestinationRegisterToken(ILRegister::Temporary, 3, 0x1F).writeMask, 0xFu);
    EXPECT_EQ(MakeImmediateSourceOperand(7).token.Bits(), 0x0000000900000001u);
    // Bits 14 to 20 of the high half, right above the swizzle, count as modifiers; 21 and 22
    // don't.
    for (uint32_t bit = 14; bit <= 22; ++bit)
        EXPECT_EQ(SourceTokenHasNoModifiers(SShaderSourceRegisterToken::FromBits(uint64_t{1} << (32 + bit))),
                  bit > 20)
            << bit;
}

} // namespace
} // namespace OXA
