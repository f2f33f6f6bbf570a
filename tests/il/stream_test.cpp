// The stored form of instructions, to the byte, and what the reader makes of damaged streams.
#include "il/opcode_table.h"
#include "il_instruction.h"
#include "shared/allocation_failure.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

namespace OXA {
namespace {

using Bytes = std::vector<uint8_t>;
constexpr auto kVersion = SHADER_VERSION_TYPE::V5;

// Takes the instruction by non-const reference because Compile measures it. Until then GetLength
// is 0, so Compile has to come before the buffer is sized and written.
Bytes Store(CShaderInstruction& instruction)
{
    EXPECT_EQ(instruction.Compile(kVersion), ErrorCode::Success);
    Bytes bytes(instruction.GetLength());
    EXPECT_EQ(instruction.WriteToStream(bytes.data(), static_cast<uint32_t>(bytes.size())),
              ErrorCode::Success);
    return bytes;
}

// Little-endian words, written as they stand in the stream.
Bytes Words(std::initializer_list<uint32_t> words)
{
    Bytes bytes(words.size() * 4);
    // Copies the words in the byte order of the machine, so they match the stream only on a
    // little-endian one.
    std::memcpy(bytes.data(), words.begin(), bytes.size());
    return bytes;
}

void MakeReturn(CShaderInstruction& instruction) { instruction.SetHeader(ILOpcode::Return); }

void MakeLoop(CShaderInstruction& instruction)
{
    instruction.SetHeader(ILOpcode::Loop);
    instruction.SetIsSinglePassLoop(true);
    instruction.SetILInstructionIndex(7);
}

// For an immediate, the register number is the count of its values. Four values are stored as 4,
// the token and then the four words, so count and values have to be set together.
void SetImmediates(CShaderInstruction& instruction, uint32_t source, std::initializer_list<uint32_t> values)
{
    instruction.SetSourceRegister(source, {ILRegister::Immediate, static_cast<uint32_t>(values.size())});
    uint32_t channel = 0;
    for (uint32_t value : values)
        instruction.SetSourceImmediateValue(source, channel++, &value);
}

// Every optional field of a register operand.
void MakeIndexedAdd(CShaderInstruction& instruction)
{
    SShaderOpcodeToken header = ILOpcode::AddFloat;
    header.hasPredicate = true;
    instruction.SetHeader(header);
    instruction.SetPredicateRegister({ILRegister::Predicate, 0, SShaderSwizzle::XXXX});

    SShaderDestinationRegisterToken destination{ILRegister::Output, 2, SShaderWriteMask::XY};
    // Each flag announces words that follow the token. The flags and the fields set below have to
    // agree, or the reader would take one field for another.
    destination.hasIndirect = destination.hasIndirectOffset = true;
    instruction.SetDestinationRegister(0, destination);
    SShaderSourceRegisterToken address{ILRegister::Temporary, 5, SShaderSwizzle::YYYY};
    // The address register is followed by an offset of its own. The same token is used three
    // times, so only the offsets tell the three places apart.
    address.hasIndirectOffset = true;
    instruction.SetDestinationIndirectRegister(0, address);
    instruction.SetDestinationIndirectRegisterOffset(0, -1);
    instruction.SetDestinationIndirectOffset(0, 3);

    SShaderSourceRegisterToken source{ILRegister::ConstantBuffer, 1};
    source.hasAccess = source.hasAccessOffset = source.hasIndirect = source.hasIndirectOffset = true;
    source.hasAddressOffsets = source.negate = true;
    instruction.SetSourceRegister(0, source);
    instruction.SetSourceAccessRegister(0, address);
    // The numbers from 0x11 to 0x14 are all different, so two fields written in the wrong order
    // show up in the byte comparison.
    instruction.SetSourceAccessRegisterOffset(0, 0x11);
    instruction.SetSourceAccessOffset(0, 0x12);
    instruction.SetSourceIndirectRegister(0, address);
    instruction.SetSourceIndirectRegisterOffset(0, 0x13);
    instruction.SetSourceIndirectOffset(0, 0x14);
    // Stored as three words, with -8 as 0xFFFFFFF8.
    instruction.SetSourceAddressOffset(-8, 0, 7);
    SetImmediates(instruction, 1, {0x3F800000, 0, 0x40000000, 0});
    instruction.SetProfileInstructionIndex(9);
}

void MakePrintf(CShaderInstruction& instruction)
{
    constexpr uint32_t kSources = 10; // two beyond the inline ones
    // Comes first, since places 8 and 9 exist only once this has made room for them. ASSERT works
    // here because the makers return void.
    ASSERT_EQ(instruction.InitVariable(2, kSources), ErrorCode::Success);
    instruction.SetHeader(ILOpcode::Printf);
    instruction.SetDestinationRegister(0, {ILRegister::Temporary, 1});
    instruction.SetDestinationRegister(1, {ILRegister::UAV, 0});
    for (uint32_t s = 0; s < kSources; ++s) {
        SetImmediates(instruction, s, {100 + s});
        instruction.SetPrintfDataType(s, 3);
    }
    // Replaces the immediate that the loop put there, so the last source has a size as well and
    // takes a different shape in the stream.
    instruction.SetSourceRegister(9, {ILRegister::Pointer, 4});
    instruction.SetPrintfDataType(9, 7);
    instruction.SetPrintfDataSize(9, 16);
}

void MakeCall(CShaderInstruction& instruction)
{
    instruction.SetHeader(ILOpcode::Call);
    instruction.SetLabel(0x1234);
}

void MakeStreamCut(CShaderInstruction& instruction)
{
    instruction.SetHeader(ILOpcode::CutPrimitiveStream);
    instruction.SetAddressableStreamOutNo(2);
    instruction.SetResourceType(SHADER_RESOURCE_TYPE::TextureCube);
}

using Make = void (*)(CShaderInstruction&);
// The tests for reading back, for cut streams and for random damage all run over this list, so a
// maker added here is covered by the three of them.
constexpr Make kMakers[] = {MakeReturn, MakeLoop, MakeIndexedAdd, MakePrintf, MakeCall, MakeStreamCut};

TEST(InstructionStream, StoresEachFieldInItsPlace)
{
    CShaderInstruction plain;
    MakeReturn(plain);
    // Header, a zero word and the instruction index, which is all ones when none was set. These 12
    // bytes are the shortest form in this test.
    EXPECT_EQ(Store(plain), Words({250, 0, 0xFFFFFFFF}));

    CShaderInstruction loop;
    MakeLoop(loop);
    // The loop flag takes a single byte, so what follows is no longer aligned and the form is 13
    // bytes long. The parentheses keep the macro from splitting its arguments at the commas.
    EXPECT_EQ(Store(loop), (Bytes{240, 0, 0, 0, /* single pass */ 1, 0, 0, 0, 0, 7, 0, 0, 0}));

    CShaderInstruction add;
    MakeIndexedAdd(add);
    // The register type is in the low bits, the swizzle starts at bit 6 with two bits for each
    // channel, and bit 18 says that an offset follows. YYYY is component 1 four times, 0x55, which
    // makes 0x41541 in all.
    const uint32_t address = 1 | 0x55 << 6 | 1 << 18;
    // Operands are stored as number, then token, then whatever the token's flags announce. The
    // predicate comes between destination and sources. Six flags are set in source 0: bit 14 and
    // the five from bit 16 on.
    EXPECT_EQ(Store(add), Words({13 | 1 << 16, // header
                                 2,
                                 3 | 3 << 6 | 1 << 11 | 1 << 12, // destination
                                 5,
                                 address,
                                 0xFFFFFFFF,
                                 3, //
                                 0,
                                 8, // predicate
                                 1,
                                 6 | 0xE4 << 6 | 1 << 14 | 0x1F << 16, // source 0
                                 5,
                                 address,
                                 0x11,
                                 0x12,
                                 5,
                                 address,
                                 0x13,
                                 0x14, //
                                 0xFFFFFFF8,
                                 0,
                                 7, //
                                 4,
                                 9 | 0xE4 << 6,
                                 0x3F800000,
                                 0,
                                 0x40000000,
                                 0, // source 1
                                 9,
                                 0xFFFFFFFF})); // indices
    EXPECT_EQ(add.Hash(), 0x261F9A82ED01B043u); // clients store hashes: worked out apart from this code

    CShaderInstruction cut;
    MakeStreamCut(cut);
    EXPECT_EQ(Store(cut), Words({367 | 1 << 24, 2, 7, 0, 0xFFFFFFFF}));

    CShaderInstruction print;
    MakePrintf(print);
    const Bytes printed = Store(print);
    const Bytes start = Words(
        {518, 10, 1, 1 | 0xF << 6, 0, 19 | 0xF << 6, /* source 0 */ 3, 0xFFFFFFFF, 1, 9 | 0xE4 << 6, 100});
    const Bytes end = Words({/* source 9 */ 7, 16, 4, 30 | 0xE4 << 6, 0, 0xFFFFFFFF});
    // Sources 1 to 8 are immediates of five words each: data type, size, count, token and value.
    // With 44 bytes in front and 24 behind, the whole is 228 bytes. The middle is checked by its
    // length alone.
    ASSERT_EQ(printed.size(), start.size() + 8 * 20 + end.size());
    EXPECT_EQ(Bytes(printed.begin(), printed.begin() + start.size()), start);
    EXPECT_EQ(Bytes(printed.end() - end.size(), printed.end()), end);
}

TEST(InstructionStream, GivesBackWhatWasStored)
{
    // The makers follow each other so that long forms come before short ones: the ten sources of
    // the Printf must be gone when the Call is read.
    CShaderInstruction read;
    for (const Make make : kMakers) {
        CShaderInstruction original;
        make(original);
        // Also measures the original, which Hash and CopyInstruction below are then given in that
        // state.
        const Bytes bytes = Store(original);
        SCOPED_TRACE(static_cast<uint32_t>(original.GetHeader().opcode));

        // The same object is filled again and again: nothing of the one before may remain.
        ASSERT_EQ(read.ReadFromStream(bytes.data(), bytes.size(), kVersion), ErrorCode::Success);
        EXPECT_EQ(read.GetLength(), bytes.size());
        EXPECT_EQ(read.Hash(), original.Hash());
        EXPECT_EQ(Store(read), bytes);

        CShaderInstruction copy;
        ASSERT_EQ(copy.CopyInstruction(original), ErrorCode::Success);
        EXPECT_EQ(Store(copy), bytes);
    }
}

TEST(InstructionStream, WritesNothingBehindTheBufferAndSaysSo)
{
    CShaderInstruction instruction;
    MakeIndexedAdd(instruction);
    const Bytes whole = Store(instruction);
    // Every size that is too small has to be refused, down to 0, where the buffer may have no
    // memory at all.
    for (size_t room = 0; room < whole.size(); ++room) {
        Bytes buffer(room); // the sanitizer watches its end
        EXPECT_FALSE(Ok(instruction.WriteToStream(buffer.data(), static_cast<uint32_t>(room)))) << room;
    }

    // Changed since it was measured.
    Bytes buffer(whole.size() + 64);
    // Without the flag fewer words are written than Compile measured. The buffer has 64 bytes to
    // spare, so the refusal can come only from that mismatch, not from a lack of room.
    instruction.GetSourceRegister(0).hasAccess = false;
    EXPECT_FALSE(Ok(instruction.WriteToStream(buffer.data(), static_cast<uint32_t>(buffer.size()))));
}

// What a failed read has to leave behind: an object like a new one, not the part that was read so
// far. That includes giving up the longer source array of a Printf.
void ExpectAsNew(const CShaderInstruction& instruction)
{
    EXPECT_EQ(instruction.GetHeader(), SShaderOpcodeToken());
    EXPECT_EQ(instruction.GetNumSources(), CShaderInstruction::kInlineSources);
    EXPECT_EQ(instruction.GetSourceRegister(0), SShaderSourceRegisterToken());
    EXPECT_EQ(instruction.GetLength(), 0u);
}

TEST(InstructionStream, RefusesDamagedStreams)
{
    CShaderInstruction read;
    for (const Make make : kMakers) {
        CShaderInstruction original;
        make(original);
        const Bytes whole = Store(original);
        for (size_t size = 0; size < whole.size(); ++size) {
            // A copy of exactly this size, so that reading on past the cut leaves the allocation
            // instead of finding the rest of the stream.
            const Bytes cut(whole.begin(), whole.begin() + size);
            EXPECT_EQ(read.ReadFromStream(cut.data(), cut.size(), kVersion), ErrorCode::Failure) << size;
            ExpectAsNew(read);
        }
    }

    // The source counts must be checked against the bytes that are left before any memory is taken
    // for them. 0x10000000 times 16 is 2^32, so a product in 32 bits would come out as 0. In the
    // last stream, 0x3909 is the immediate token 9 | 0xE4 << 6, and the 5 before it is the count
    // of its values.
    const Bytes damaged[] = {
        Words({608, 0, 0}),                                   // no such opcode
        Words({1023, 0, 0}),                                  //
        Words({518, 0x10000000, 0, 0, 0, 0, 0, 0, 0, 0}),     // more sources than bytes
        Words({518, 0xFFFFFFFF, 0, 0, 0, 0, 0, 0, 0, 0}),     //
        Words({1, 0, 0x3C1, 5, 0x3909, 1, 1, 1, 1, 1, 0, 0}), // five values for four channels
    };
    for (const Bytes& bytes : damaged) {
        EXPECT_EQ(read.ReadFromStream(bytes.data(), bytes.size(), kVersion), ErrorCode::Failure);
        ExpectAsNew(read);
    }
}

// Whatever the bytes say, the reader stays within them, and what it accepts can be stored again.
TEST(InstructionStream, SurvivesArbitraryBytes)
{
    std::mt19937 random(1);
    CShaderInstruction read;
    uint32_t accepted = 0;
    for (const Make make : kMakers) {
        CShaderInstruction original;
        make(original);
        const Bytes whole = Store(original);
        for (int i = 0; i < 3000; ++i) {
            // Starts from a valid stream, since purely random bytes would rarely get past the
            // opcode.
            Bytes bytes = whole;
            // Flips one to three single bits. Two flips may hit the same bit and cancel out, which
            // simply gives a valid stream again.
            for (uint32_t changes = 1 + random() % 3; changes != 0; --changes)
                bytes[random() % bytes.size()] ^= 1 << random() % 8;
            if (!Ok(read.ReadFromStream(bytes.data(), bytes.size(), kVersion)))
                continue;
            ++accepted;
            // May be shorter: a damaged count or flag can leave bytes at the end unread.
            ASSERT_LE(read.GetLength(), bytes.size());
            const uint64_t hash = read.Hash();
            const Bytes again = Store(read);
            ASSERT_EQ(read.ReadFromStream(again.data(), again.size(), kVersion), ErrorCode::Success);
            // The rewritten bytes need not equal the damaged ones, so the test compares what was
            // understood: the hash before and after.
            ASSERT_EQ(read.Hash(), hash);
        }
    }
    // Of 18000 tries. A reader that refused everything would otherwise pass.
    EXPECT_GT(accepted, 1000u);
}

} // namespace
} // namespace OXA
