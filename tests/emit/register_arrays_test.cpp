// Elements of arrays that lie in registers.
#include "ir/classes/alu/register_arrays.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

void ExpectSame(const Registers& actual, const Registers& expected)
{
    for (uint32_t reg = 0; reg < expected.general.size(); ++reg)
        EXPECT_EQ(actual.general[reg], expected.general[reg]) << "r" << reg;
}

TEST(RegisterBlockCopy, CopesWithOverlaps)
{
    struct Case
    {
        // The offset is in bytes and counts from the start of the array, while array and block are
        // register numbers.
        uint32_t width, count, byteOffset, array, block;
    };
    // The third case copies 40 to 45 onto 43 to 48 and the fourth 45 to 50 onto 42 to 47, so the
    // overlap lies on either side. In the seventh, 64 bytes past register 40 is register 42, the
    // block itself. The last reads register 49, the tenth and last of the array.
    constexpr Case kCases[] = {
        {8, 4, 0, 40, 60},  {16, 4, 64, 40, 60},  {16, 6, 0, 40, 43}, {16, 6, 32, 44, 42},
        {8, 5, 96, 40, 41}, {16, 3, 128, 40, 45}, {8, 3, 64, 40, 42}, {16, 1, 288, 40, 30},
    };
    for (RenderCoreFamily family : kFamilies)
        for (const Case& c : kCases) {
            SCOPED_TRACE(testing::Message()
                         << int(family) << " width " << c.width << ", " << c.count << " from " << c.array
                         << " + " << c.byteOffset << " to " << c.block);
            EmitHarness harness(family);
            const auto ir =
                harness.Create(RegisterBlockCopy, c.width, {.blockRegisters = c.count, .arrayRegisters = 10});
            ir->Source(0).MakeImmediate(c.byteOffset);
            ir->Source(1).reg = c.array;
            ir->Destination(0).reg = c.block;
            Registers expected = harness.registers;
            // Reads from harness.registers and not from expected, so an overlap can't feed a value
            // already copied back into the source. With an offset of 96, the first register read
            // is c.array + 3.
            for (uint32_t i = 0; i < c.count; ++i)
                expected.general[c.block + i] = harness.registers.general[c.array + c.byteOffset / 32 + i];
            ExpectSame(harness.Run(*ir), expected);
        }
}

// A thread serves one object in the layout of register pairs, else two.
struct Objects
{
    bool isPaired;
    bool hasHandlesPerObject;
};
// Pairs together with handles per object are not among the combinations.
constexpr Objects kObjects[] = {{true, false}, {false, false}, {false, true}};

TEST(ArrayElementRead, PutsHandlesIntoTheHeader)
{
    for (RenderCoreFamily family : kFamilies)
        for (const Objects& objects : kObjects)
            for (bool isIndexed : {false, true})
                for (uint32_t element : {0, 3, 6, 9}) {
                    SCOPED_TRACE(testing::Message()
                                 << int(family) << " pairs " << objects.isPaired << ", own "
                                 << objects.hasHandlesPerObject << ", indexed " << isIndexed);
                    const uint32_t perRegister = objects.isPaired ? 2 : 1;
                    EmitHarness harness(family);
                    harness.emitter.SetRegisterLayout(objects.isPaired ? RegisterLayout::Pairs
                                                                       : RegisterLayout::Whole);
                    const auto ir =
                        harness.Create(isIndexed ? ArrayElementReadIndexed : ArrayElementRead,
                                       8 / perRegister, {.registers = perRegister, .arrayRegisters = 6});
                    As<CIRArrayElementRead>(*ir).handle = {element, objects.hasHandlesPerObject};
                    // Stays zero without an index, so the formula for the expected handle serves
                    // both opcodes.
                    uint32_t index[2] = {};
                    if (isIndexed) {
                        ir->Source(2).reg = 90;
                        ir->Source(2).swizzle = ReplicateSwizzle(1);
                        index[0] = 5, index[1] = 2;
                        // The replicated component 1 is dword 1 for the first object and dword 5
                        // for the second. Register 90 is even, so in pairs it begins at dword 0 of
                        // general[45], and dword 1 is still the right place.
                        harness.registers.general[90 / perRegister][1] = index[0];
                        harness.registers.general[90 / perRegister][5] = index[1];
                    }

                    const auto& general = harness.registers.general;
                    // The result is the whole header of source 0 with only its first one or two
                    // dwords replaced. Dividing by perRegister drops the low bit of the number, so
                    // in pairs this holds only for operands at even registers.
                    auto expected = general[ir->Source(0).reg / perRegister];
                    const uint32_t* array = general[ir->Source(1).reg / perRegister].data();
                    for (uint32_t object = 0; object < 2 / perRegister; ++object) {
                        const uint32_t handle = element + index[object];
                        // Own handles lie four to an object in each register of eight dwords.
                        // Element 3 with index 2 gives handle 5 for the second object, hence dword
                        // 5 / 4 * 8 + 5 % 4 + 4 = 13. Shared handles are packed without gaps, so
                        // the same handle would be dword 5.
                        expected[object] = objects.hasHandlesPerObject
                                               ? array[handle / 4 * 8 + handle % 4 + 4 * object]
                                               : array[handle];
                    }
                    // No channel is enabled for this run, yet the header and the handles are still
                    // expected in the destination.
                    EXPECT_EQ(harness.Run(*ir, 0).general[ir->Destination(0).reg / perRegister], expected);
                }
}

class IndexedArrays : public EmitHarness
{
public:
    IndexedArrays(RenderCoreFamily family, bool isPaired) : EmitHarness(family), perRegister(isPaired ? 2 : 1)
    {
        emitter.SetRegisterLayout(isPaired ? RegisterLayout::Pairs : RegisterLayout::Whole);
    }
    // Hides the harness's own Create to add what the tests of indexed arrays share: the index
    // comes from component 2 of source 1, and the last source, wherever it falls for the opcode,
    // becomes the constant part of the index.
    RefPtr<CIRInstruction> Create(IROpcode opcode, uint32_t count, uint32_t constantIndex)
    {
        auto ir = EmitHarness::Create(opcode, 8 / perRegister, {.arrayRegisters = count});
        ir->Source(1).swizzle = ReplicateSwizzle(2);
        ir->Source(ir->SourceCount() - 1).MakeImmediate(constantIndex);
        return ir;
    }
    // The index of an object.
    uint32_t& Index(const CIRInstruction& ir, uint32_t object)
    {
        // Returns a reference into the registers the run starts from: dword 2 for the first
        // object, dword 6 for the second. In pairs, dword 6 already belongs to the next register,
        // so callers set only object 0 there.
        return Dwords(registers, ir.Source(1).reg)[2 + 4 * object];
    }
    uint32_t* Dwords(Registers& all, uint32_t reg) const
    {
        // Treats all general registers as one run of dwords, which needs them to lie back to back.
        // In pairs register 3 starts at dword 12, the upper half of general[1].
        return all.general[0].data() + 8 / perRegister * reg;
    }

    const uint32_t perRegister;
};

// Four channels belong to each object, the low four to the first.
constexpr uint32_t kFirstObject = 0x0F, kSecondObject = 0xF0;

TEST(IndexedArray, ReadsAnElementForEachObject)
{
    for (RenderCoreFamily family : kFamilies)
        for (bool isPaired : {false, true})
            for (IROpcode opcode : {IndexedArrayRead, IndexedArrayReadHalfRegister})
                for (uint32_t channels : {kFirstObject, kSecondObject, 0xFFu}) {
                    SCOPED_TRACE(testing::Message() << int(family) << " pairs " << isPaired << " "
                                                    << TraitsOf(opcode).name << " channels " << channels);
                    IndexedArrays harness(family, isPaired);
                    const auto ir = harness.Create(opcode, 8, 2);
                    harness.Index(*ir, 0) = 3;
                    if (!isPaired)
                        harness.Index(*ir, 1) = 5;
                    // Elements are four dwords apart in these cases and eight apart otherwise.
                    const bool isHalf = isPaired || opcode == IndexedArrayReadHalfRegister;

                    Registers expected = harness.registers;
                    const uint32_t* array = harness.Dwords(harness.registers, ir->Source(0).reg);
                    uint32_t* result = harness.Dwords(expected, ir->Destination(0).reg);
                    for (uint32_t i = 0; i < 8 / harness.perRegister; ++i) {
                        // The constant 2 is added to the index, giving elements 5 and 7, the
                        // latter being the last of eight. For dword 6 of a whole register, that
                        // reads array[62]; with half registers, it reads array[30]. In pairs the
                        // loop ends after four dwords, so with only the second object's channels
                        // enabled nothing may change.
                        const uint32_t element = 2 + harness.Index(*ir, i / 4);
                        if (channels >> i & 1)
                            result[i] = isHalf ? array[4 * element + i % 4] : array[8 * element + i];
                    }
                    ExpectSame(harness.Run(*ir, channels), expected);
                }
}

// Sixteen bytes in each object's half of a register, the next sixteen in the register behind.
TEST(IndexedArray, ReadsBytes)
{
    for (RenderCoreFamily family : kFamilies)
        for (bool isPaired : {false, true})
            for (uint32_t byte = 0; byte < 32; ++byte) {
                IndexedArrays harness(family, isPaired);
                // Calls the base version, as the one in IndexedArrays would turn the last source
                // into a constant index. The swizzle of the index is therefore set by hand.
                const auto ir = harness.EmitHarness::Create(IndexedArrayReadByte, isPaired ? 4 : 8,
                                                            {.arrayRegisters = 2});
                ir->Source(1).swizzle = ReplicateSwizzle(2);
                const uint32_t objects = isPaired ? 1 : 2;
                Registers expected = harness.registers;
                // The second object walks the bytes backwards, so the two objects read from
                // different registers in the same run.
                for (uint32_t object = 0; object < objects; ++object)
                    harness.Index(*ir, object) = object ? 31 - byte : byte;
                // Copied after the indices are written; an earlier copy would hold the old index
                // dwords and fail the comparison.
                expected = harness.registers;
                for (uint32_t object = 0; object < objects; ++object) {
                    const uint32_t index = harness.Index(*ir, object);
                    // Index 22 picks the register behind, since 22 / 16 is 1, then dword 22 % 16 /
                    // 4 = 1 of the object's half and a shift of 22 % 4 * 8 = 16 bits. The byte is
                    // widened with zeros and repeated in the object's four dwords.
                    const uint32_t* half =
                        harness.Dwords(harness.registers, ir->Source(0).reg + index / 16) + 4 * object;
                    std::fill_n(harness.Dwords(expected, ir->Destination(0).reg) + 4 * object, 4,
                                half[index % 16 / 4] >> index % 4 * 8 & 0xFF);
                }
                ExpectSame(harness.Run(*ir), expected);
            }
}

// The element changes for enabled objects only, and nothing else does but the spare register.
TEST(IndexedArray, WritesAnElementForEachObject)
{
    for (RenderCoreFamily family : kFamilies)
        for (bool isPaired : {false, true})
            for (uint32_t channels : {0u, kFirstObject, kSecondObject, 0xFFu})
                for (uint32_t oldArray : {50u, 12u, 8u, 10u}) {
                    SCOPED_TRACE(testing::Message() << int(family) << " pairs " << isPaired << " channels "
                                                    << channels << " old array in " << oldArray);
                    IndexedArrays harness(family, isPaired);
                    const auto ir = harness.Create(IndexedArrayWrite, 8, 1);
                    ir->Source(0).reg = oldArray;
                    harness.Index(*ir, 0) = 3;
                    if (!isPaired)
                        harness.Index(*ir, 1) = 6;
                    const uint32_t size = 8 / harness.perRegister;

                    Registers expected = harness.registers;
                    uint32_t* array = harness.Dwords(expected, ir->Destination(0).reg);
                    const uint32_t* old = harness.Dwords(harness.registers, oldArray);
                    const uint32_t* value = harness.Dwords(harness.registers, ir->Source(2).reg);
                    // Disabled objects keep elements of their own.
                    const auto forEachEnabled = [&](const auto& visit) {
                        for (uint32_t object = 0; object < size / 4; ++object)
                            if (channels >> 4 * object & 1)
                                visit(object);
                    };
                    // Brings over the object's half of all eight registers of the old array. This
                    // has to come before the new element is stored, which it would otherwise
                    // overwrite. The source is the state before the run, so overlapping arrays
                    // still count with their old values.
                    forEachEnabled([&](uint32_t object) {
                        for (uint32_t i = 4 * object; i < 8 * size; i += size)
                            std::copy_n(old + i, 4, array + i);
                    });
                    forEachEnabled([&](uint32_t object) {
                        // With the constant 1, the indices 3 and 6 select elements 4 and 7.
                        uint32_t* element = array + size * (1 + harness.Index(*ir, object));
                        std::copy_n(value + 4 * object, 4, element + 4 * object);
                    });
                    Registers after = harness.Run(*ir, channels);
                    // Whatever a second destination holds after the run is replaced by the
                    // expected value, which takes it out of the comparison.
                    if (ir->DestinationCount() > 1)
                        after.general[ir->Destination(1).reg] = expected.general[ir->Destination(1).reg];
                    ExpectSame(after, expected);
                }
}

} // namespace
} // namespace OXA::TestTools
