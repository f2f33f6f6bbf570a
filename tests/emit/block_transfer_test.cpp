// Blocks of memory that a thread reads or writes as a whole.
#include "ir/classes/message/block_transfer.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <cstring>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

constexpr uint32_t kBinding = 20, kPitch = 128, kX = 8, kY = 3, kOffset = 48;
constexpr uint64_t kAddress = 0x500000000;

struct Case
{
    RenderCoreFamily family;
    IROpcode opcode;
    uint32_t width;
    uint32_t values;
    Packing packing = Packing::Dword;
    bool halfStride = false;
    bool hasIndex = false;
    bool usesReadPort = false;
};

void Check(const Case& test)
{
    const bool is2D = test.opcode == BlockRead2D || test.opcode == BlockWrite2D;
    const bool isWide = test.opcode == BlockReadAddress64 || test.opcode == BlockWriteAddress64;
    const uint32_t size = test.packing == Packing::Dword ? 4 : test.packing == Packing::Word ? 2 : 1;
    const uint32_t registers = test.halfStride && test.width == 16 ? 1 : test.width / 8;
    SCOPED_TRACE(testing::Message() << TraitsOf(test.opcode).name << " family " << int(test.family)
                                    << " width " << test.width << " values " << test.values << " of " << size
                                    << " bytes, dense " << test.halfStride << " index " << test.hasIndex);
    EmitHarness harness(test.family);
    const auto ir = harness.Create(test.opcode, test.width,
                                   {.registers = registers, .blockRegisters = registers * test.values});
    ASSERT_TRUE(ir);
    auto& block = As<CIRBlockTransfer>(*ir);
    block.block = {static_cast<uint16_t>(test.width * size), static_cast<uint16_t>(test.values),
                   test.usesReadPort};

    std::vector<uint8_t>& bytes =
        isWide ? harness.units.memory[kAddress] : harness.units.surfaces[kBinding].bytes;
    bytes.resize(2048);
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t>(i * 7 + i / 256);
    harness.units.surfaces[kBinding].pitch = kPitch;
    std::vector<uint8_t> expected = bytes;

    const auto set = [&](uint32_t source, std::initializer_list<uint32_t> dwords) {
        std::ranges::copy(dwords, harness.registers.general[ir->Source(source).reg].begin());
    };
    const uint32_t start = is2D ? kY * kPitch + kX : kOffset;
    if (is2D) {
        set(0, {kX});
        set(1, {kY});
    } else {
        set(0, {test.opcode == BlockWriteLinear ? kOffset / 16 : kOffset, kAddress >> 32});
    }
    const uint32_t entry = ir->SourceCount() - 2;
    if (test.hasIndex)
        set(entry, {kBinding});
    else
        ir->Source(entry).MakeImmediate(kBinding);

    const auto format = [&](SIROperand& operand) {
        operand.packing = test.packing;
        operand.halfStride = test.halfStride;
    };
    if (block.IsRead())
        format(ir->Destination(0));
    else
        for (uint32_t i = 0; i < test.values; ++i)
            format(ir->Source(block.AddressCount() + i));

    // Whatever channels the program enables.
    const Registers after = harness.Run(*ir, 0x0102);
    for (uint32_t i = 0; i < test.values; ++i)
        for (uint32_t channel = 0; channel < test.width; ++channel) {
            const uint32_t place = start + (is2D ? i * kPitch : i * test.width * size) + channel * size;
            uint32_t value = 0;
            if (block.IsRead()) {
                SIRDestination result = ir->Destination(0);
                result.reg += i * registers;
                std::memcpy(&value, expected.data() + place, size);
                EXPECT_EQ(after.Value(result, channel), value) << "value " << i << ", channel " << channel;
            } else {
                value = harness.registers.Value(ir->Source(block.AddressCount() + i), channel);
                std::memcpy(expected.data() + place, &value, size);
            }
        }
    EXPECT_EQ(bytes, expected);
}

TEST(BlockTransfer, MovesValuesOneAfterTheOther)
{
    for (RenderCoreFamily family : kFamilies)
        for (IROpcode opcode : {BlockReadLinear, BlockWriteLinear, BlockReadAddress64, BlockWriteAddress64}) {
            if (family < FamC && (opcode == BlockReadAddress64 || opcode == BlockWriteAddress64))
                continue;
            for (uint32_t width : {8, 16})
                for (uint32_t values : {1, 2, 3, 4, 7}) {
                    Check({family, opcode, width, values});
                    Check({family, opcode, width, values, Packing::Word});
                    Check({family, opcode, width, values, Packing::Word, true});
                    if (width * values % 16 == 0)
                        Check({family, opcode, width, values, Packing::Byte});
                }
            Check({.family = family, .opcode = opcode, .width = 8, .values = 3, .hasIndex = true});
            if (HasFailure())
                return;
        }
}

TEST(BlockTransfer, MovesRowsOfASurface)
{
    for (RenderCoreFamily family : kFamilies)
        for (IROpcode opcode : {BlockRead2D, BlockWrite2D})
            for (uint32_t width : {8, 16})
                for (uint32_t values : {1, 2, 4}) {
                    Check({family, opcode, width, values});
                    Check({family, opcode, width, values, Packing::Word});
                    Check({family, opcode, width, values, Packing::Byte});
                    if (opcode == BlockRead2D)
                        Check({.family = family,
                               .opcode = opcode,
                               .width = width,
                               .values = values,
                               .usesReadPort = true});
                }
}

TEST(BlockTransfer, RefusesPartsOfABlock)
{
    EmitHarness harness(FamC);
    const auto read = harness.Create(BlockReadLinear, 8);
    read->Destination(0).packing = Packing::Byte; // 8 bytes
    read->Source(1).MakeImmediate(kBinding);
    EXPECT_EQ(read->EmitNativeCode(harness.emitter), ErrorCode::Failure);
    EXPECT_FALSE(CreateInstruction(harness, BlockWriteLinear, 16, {.registers = 2, .blockRegisters = 3}));
    const Emission early(FamB);
    EXPECT_FALSE(CreateInstruction(early, BlockReadAddress64, 8, {}));
}

} // namespace
} // namespace OXA::TestTools
