// Writing one field leaves the rest of the register as it was.
#include "ir/classes/alu/field_write.h"
#include "shared/emit_harness.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum RenderCoreFamily;

constexpr SRegisterField kFields[] = {
    {2, 0, 32, 0x12345678}, {5, 8, 4, 5},       {5, 8, 4, 15},  {7, 28, 4, 0},
    {5, 8, 8, 0xFF},        {0, 16, 16, 0xABC}, {3, 0, 16, 99}, {1, 31, 1, 1},
};

uint32_t Insert(uint32_t old, const SRegisterField& field, uint32_t value)
{
    const uint64_t mask = ((uint64_t{1} << field.bits) - 1) << field.firstBit;
    return static_cast<uint32_t>((old & ~mask) | (uint64_t{value} << field.firstBit & mask));
}

class FieldWrites : public EmitHarness
{
public:
    FieldWrites(RenderCoreFamily family, bool isPaired) : EmitHarness(family), isPaired(isPaired)
    {
        emitter.SetRegisterLayout(isPaired ? RegisterLayout::Pairs : RegisterLayout::Whole);
    }
    RefPtr<CIRInstruction> Create(IROpcode opcode, const SRegisterField& field)
    {
        auto ir = EmitHarness::Create(opcode, 8, {.registers = 1u + isPaired});
        As<CIRFieldWrite>(*ir).field = field;
        return ir;
    }
    void Expect(CIRInstruction& ir, const SRegisterField& field, uint32_t value)
    {
        const uint32_t perRegister = isPaired ? 2 : 1;
        AssignRegisters(ir);
        if (ir.SourceCount() > 1)
            ir.Source(1).reg = 81;
        // A register of its own, the one that changes, and the one that the value lies in.
        for (uint32_t result : {10u, ir.Source(0).reg, 80u + !isPaired}) {
            ir.Destination(0).reg = result;
            Registers expected = registers;
            auto& changed = expected.general[ir.Destination(0).reg / perRegister];
            changed = registers.general[ir.Source(0).reg / perRegister];
            changed[field.dword] = Insert(changed[field.dword], field, value);
            // Headers belong to no channel.
            EXPECT_EQ(Run(ir, 0).general, expected.general);
        }
    }
    const bool isPaired;
};

TEST(FieldWrite, ChangesOnlyTheField)
{
    for (RenderCoreFamily family : kFamilies)
        for (bool isPaired : {false, true})
            for (SRegisterField field : kFields) {
                SCOPED_TRACE(testing::Message() << int(family) << (isPaired ? " pairs, dword " : " dword ")
                                                << field.dword << ", bit " << field.firstBit);
                FieldWrites harness(family, isPaired);
                harness.Expect(*harness.Create(IROpcode::FieldWriteImmediate, field), field, field.value);
                if (field.bits % 16 != 0)
                    continue;
                for (bool readsSecondHalf : {false, true}) {
                    if (isPaired && readsSecondHalf)
                        continue;
                    field.readsSecondHalf = readsSecondHalf;
                    const auto ir = harness.Create(IROpcode::FieldWriteRegister, field);
                    ir->Source(1).swizzle = 0b11'10'01'10;
                    const auto& source = harness.registers.general[isPaired ? 40 : 81];
                    const uint32_t value = source[isPaired || readsSecondHalf ? 6 : 2];
                    harness.Expect(*ir, field, value);
                }
            }
}

TEST(FieldWrite, KnowsNoOddFieldsFromRegisters)
{
    FieldWrites harness(FamA, false);
    for (const SRegisterField& field : {SRegisterField{0, 8, 16}, SRegisterField{0, 0, 8}}) {
        const auto ir = harness.Create(IROpcode::FieldWriteRegister, field);
        EXPECT_EQ(ir->EmitNativeCode(harness.emitter), ErrorCode::Failure);
    }
}

} // namespace
} // namespace OXA::TestTools
