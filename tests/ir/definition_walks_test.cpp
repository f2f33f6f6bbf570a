/*
 * Checks walks that go from a use back through the definitions of its registers, once to find a
 * constant and once to mark uniform instructions. Each test builds a small web of instructions
 * through the fixture, which registers them in one set of def-use chains, and then asks a question
 * about one operand or instruction. Registers may be read before they are defined, which is how
 * the tests form loops.
 */
#include "ir/values/definition_walks.h"

#include "ir/values/def_use.h"
#include "shared/ir_home.h"
#include "shared/plain_instruction.h"

#include <gtest/gtest.h>

#include <vector>

namespace OXA {
namespace {

using TestTools::PlainInstruction;

// Instructions that define one register each.
class DefinitionWalks : public testing::Test
{
protected:
    // The chains are switched on before the first instruction is registered, since all later
    // lookups depend on them.
    DefinitionWalks() { chains.enabled = true; }

    // The operands are filled in before Register sees them, so the chains record the real
    // registers. The list holds a reference to every instruction, which keeps the returned one
    // valid for the rest of the test even when the vector grows.
    PlainInstruction& Define(uint32_t reg, IROpcode opcode, const std::vector<uint32_t>& sources)
    {
        auto ir = MakePooled<PlainInstruction>(home.pool, home, opcode);
        EXPECT_TRUE(
            Ok(ir->InitOperands({.sources = static_cast<uint16_t>(sources.size()), .destinations = 1})));
        ir->Destination(0).reg = reg;
        for (uint32_t i = 0; i < sources.size(); ++i) {
            ir->Source(i).reg = sources[i];
            ir->Source(i).span = 1;
        }
        EXPECT_TRUE(Ok(chains.Register(*ir)));
        instructions.push_back(ir);
        return *ir;
    }
    void Load(uint32_t reg, uint32_t value)
    {
        // The source starts as a use of r0 and is then turned into an immediate. Passing the
        // chains lets them drop that use, which the first test checks at its end.
        Define(reg, IROpcode::ScalarLoadImmediate, {0}).SetSourceImmediate(0, value, &chains);
    }
    std::optional<uint32_t> ConstantOf(uint32_t reg)
    {
        // Wraps the register in a fresh instruction, since the walk starts from an operand and not
        // from a register.
        return ResolveSourceConstant(Define(99, IROpcode::ScalarAdd, {reg}), 0, chains);
    }

    TestTools::IRHome home;
    CDefUseChains chains;
    std::vector<RefPtr<PlainInstruction>> instructions;
};

TEST_F(DefinitionWalks, FindTheConstantThatAllPathsBring)
{
    Load(1, 7);
    Load(2, 7);
    Load(3, 8);
    Define(4, IROpcode::RegisterMove, {1});
    // Inputs 4 and 2 both lead to 7, and input 5 is the phi itself, which must neither end the
    // search nor count as a second value.
    Define(5, IROpcode::Phi, {4, 2, 5}); // a loop carries it around
    Define(6, IROpcode::Phi, {5, 3});
    Define(8, IROpcode::RegisterMove, {1}).Source(0).negate = true;
    Define(9, IROpcode::RegisterMove, {1}).predicated = true;

    EXPECT_EQ(ConstantOf(5), 7u);
    EXPECT_EQ(ConstantOf(6), std::nullopt) << "two constants";
    EXPECT_EQ(ConstantOf(7), std::nullopt) << "no definition";
    EXPECT_EQ(ConstantOf(8), std::nullopt) << "not the same value";
    EXPECT_EQ(ConstantOf(9), std::nullopt) << "some channels keep another value";
    EXPECT_FALSE(chains.HasUses(0)) << "an immediate uses no register";
}

TEST_F(DefinitionWalks, UnmaskWhatUniformValuesAreComputedFrom)
{
    PlainInstruction& varying = Define(1, IROpcode::ScalarMove, {});
    // r2 is computed from r3 and r3 from r2, so the walk has to stop at instructions it has
    // already marked.
    PlainInstruction& address = Define(2, IROpcode::ScalarAddS32, {1, 3});
    PlainInstruction& offset = Define(3, IROpcode::ScalarMove, {2});
    varying.uniformity = kVarying;
    address.uniformity = offset.uniformity = kUniform;

    EXPECT_TRUE(Ok(MarkUniformOperandTree(address, chains)));
    EXPECT_TRUE(address.noMask && offset.noMask);
    EXPECT_FALSE(varying.noMask);
}

} // namespace
} // namespace OXA
