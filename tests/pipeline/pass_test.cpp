// The base of the passes: the walk, the report of changes, and what passes ask about values.
#include "passes/base/recompute_features.h"
#include "shared/ir_program_text.h"
#include "shared/program_of_path.h"

#include <gmock/gmock.h>

#include <bit>

namespace OXA {
namespace {

using testing::ElementsAre;
using testing::Optional;
using TestTools::IRProgramText;

// Exercises CPass through small passes and through direct questions about values. VisitingPass
// records the order of the walk and can report a change or fail at a chosen register; EditingPass
// changes instructions while the walk is under way. The remaining tests ask who defines a value
// and whether it is constant, which is answered through the chains of definitions and uses, so
// Chained enables those as soon as the text is parsed.
struct Chained : IRProgramText
{
    explicit Chained(const char* text, RenderCoreFamily family = RenderCoreFamily::FamC)
        : IRProgramText(text, family)
    {
        EXPECT_TRUE(Ok(status) && Ok(EnableChains()));
    }
    // The last instruction of the main program.
    CIRInstruction& Last() const { return *Graph().exit->Instructions().Last(); }
};

// Registers identify the instructions. Zero, the default for both special registers, means
// nowhere, since the programs here write no register 0.
class VisitingPass : public CPass
{
public:
    VisitingPass(CIRProgram& program, BlockOrder order, uint32_t changeAt = 0, uint32_t failAt = 0)
        : CPass(program), order_(order), changeAt_(changeAt), failAt_(failAt)
    {
    }
    std::vector<uint32_t> visited; // destination registers

private:
    BlockOrder Order() const override { return order_; }
    bool Visit(CIRInstruction& ir) override
    {
        const uint32_t reg = ir.Destination(0).reg;
        // Noted before the check, so the instruction that fails is the last one in the list.
        visited.push_back(reg);
        Check(SuccessIf(reg != failAt_, ErrorCode::Failure));
        return reg == changeAt_;
    }

    const BlockOrder order_;
    const uint32_t changeAt_;
    const uint32_t failAt_;
};

// b0 leads to b2 and b2 to b1, so the order of control flow differs from the order in the code;
// with blocks in a row the orders couldn't be told apart.
constexpr const char* kTwoFunctions = R"(
    b0 -> b2
      ScalarMove r1 = 1
      ScalarMove r2 = 1
    b1
      ScalarMove r3 = 1
    b2 -> b1
      ScalarMove r4 = 1
  function 2
    b0
      ScalarMove r9 = 1)";

TEST(Pass, VisitsTheMainProgramLast)
{
    const IRProgramText program(kTwoFunctions);
    // Function 2, with r9, comes first whatever the direction. Forward then follows the flow b0,
    // b2, b1 and gives 1, 2, 4, 3, whereas the order of the code gives 1, 2, 3, 4. The backward
    // orders reverse the instructions within a block, too.
    const std::pair<BlockOrder, std::vector<uint32_t>> orders[] = {
        {BlockOrder::Forward, {9, 1, 2, 4, 3}},
        {BlockOrder::Backward, {9, 3, 4, 2, 1}},
        {BlockOrder::Code, {9, 1, 2, 3, 4}},
        {BlockOrder::CodeFromEnd, {9, 4, 3, 2, 1}},
    };
    for (const auto& [order, expected] : orders) {
        VisitingPass pass(*program, order);
        EXPECT_TRUE(Ok(pass.Run()));
        EXPECT_EQ(pass.visited, expected);
    }
    // Failing at r2 ends the walk within the first block, so r4 and r3 are never reached.
    VisitingPass failing(*program, BlockOrder::Forward, 0, 2);
    EXPECT_EQ(failing.Run(), ErrorCode::Failure);
    EXPECT_THAT(failing.visited, ElementsAre(9, 1, 2));
}

TEST(Pass, TellsTheProgramWhetherItChanged)
{
    const IRProgramText program(kTwoFunctions);
    EXPECT_TRUE(Ok(RunPass<VisitingPass>(*program, BlockOrder::Code, 3u)));
    EXPECT_TRUE(program->features.Has(IRFeature::Changed));
    {
        // This pass never runs and changes nothing; it only lives around the inner one. Its end
        // must not wipe out what the inner one reported.
        VisitingPass outer(*program, BlockOrder::Code);
        EXPECT_TRUE(Ok(RunPass<VisitingPass>(*program, BlockOrder::Code, 3u)));
    }
    EXPECT_TRUE(program->features.Has(IRFeature::Changed)) << "a pass within another reports, too";

    // Claimed by hand to see what survives: a run without changes keeps both, a run with changes
    // drops only liveness, because changed instructions leave the blocks and their dominators as
    // they were.
    program->valid = {.dominators = true, .liveness = true};
    EXPECT_TRUE(Ok(RunPass<VisitingPass>(*program, BlockOrder::Code)));
    EXPECT_FALSE(program->features.Has(IRFeature::Changed));
    EXPECT_TRUE(program->valid.liveness);
    EXPECT_TRUE(Ok(RunPass<VisitingPass>(*program, BlockOrder::Code, 3u)));
    EXPECT_FALSE(program->valid.liveness) << "the changes may have moved values";
    EXPECT_TRUE(program->valid.dominators);
}

// Adds up the numbers 1 to 4 in place of what it finds.
class EditingPass : public CPass
{
public:
    using CPass::CPass;
    std::vector<IROpcode> visited;

private:
    bool Visit(CIRInstruction& ir) override
    {
        using enum IROpcode;
        visited.push_back(ir.opcode);
        if (ir.opcode == ScalarXor) {
            // Relies on at least two instructions behind the ScalarXor, as next.next is removed.
            CIRInstruction& next = *ir.next;
            // Has to come before the removal: next reads r3, which the removed instruction
            // defines, and the immediate takes the place of that use.
            SetSource(next, 0, ImmediateSource(4));
            Remove(*next.next); // where the walk would go on after that
            // ComputeFor puts r4 = 1 + 2 in front of ir and hands back r4 as a source; the
            // replacement then computes r4 + 3 into the old destination r1, so readers of r1 need
            // no change.
            Replace(
                ir, ScalarAddS32,
                {ComputeFor(ir, ScalarAddS32, {ImmediateSource(1), ImmediateSource(2)}), ImmediateSource(3)});
        }
        // False although the program was edited: the helpers count their changes themselves, as
        // the test sees from Changes().
        return false;
    }
};

TEST(Pass, EditsWhatItWalksOver)
{
    const TestTools::ProgramOfPath program(R"(
        ScalarXor r1 = 7, 7
        ScalarAddS32 r2 = r3, r1
        ScalarAddS32 r3 = 8, 8
        KeepAlive = r2)",
                                           false);
    EditingPass pass(*program);
    EXPECT_TRUE(Ok(pass.Run()));
    using enum IROpcode;
    EXPECT_THAT(pass.visited, ElementsAre(ScalarXor, ScalarAddS32, ScalarAddS32, KeepAlive));
    EXPECT_THAT(TestTools::ToText(program.Graph()), testing::HasSubstr(R"(
  ScalarAddS32(8) r4:s32 = 0x1, 0x2
  ScalarAddS32(8) r1:s32 = r4, 0x3
  ScalarAddS32(8) r2:s32 = 0x4, r1
  KeepAlive(8) = r2)"));
    // The edits went through the helpers alone, which must have kept definitions and uses up to
    // date on the way.
    TestTools::ExpectTrueChains(*program);
    EXPECT_NE(pass.Changes(), 0u);
}

TEST(Pass, RecomputesFeaturesFromWhatIsThere)
{
    const IRProgramText program(kTwoFunctions);
    program->features.Clear();
    // The only feature set beforehand, so the other ones expected below can come from the pass
    // alone.
    program->features.Set(IRFeature::TypedMove);
    EXPECT_TRUE(Ok(RunPass<CRecomputeFeaturesPass>(*program)));
    for (const IRFeature present :
         {IRFeature::TypedMove, IRFeature::Move, IRFeature::SeveralBlocks, IRFeature::DominatorTree})
        EXPECT_TRUE(program->features.Has(present)) << static_cast<uint32_t>(present);
    // Changed is among these because recomputing features isn't a change to the program.
    for (const IRFeature absent : {IRFeature::Vec4Alu, IRFeature::Loop, IRFeature::Changed})
        EXPECT_FALSE(program->features.Has(absent)) << static_cast<uint32_t>(absent);
}

TEST(Pass, ReadsConstantsThroughTheirDefinitions)
{
    const uint32_t one = std::bit_cast<uint32_t>(1.0f);
    const uint32_t minusOne = std::bit_cast<uint32_t>(-1.0f);
    struct Case
    {
        const char* what;
        const char* text;
        std::optional<uint32_t> value;
    };
    // The modifiers on the way are applied: the minus turns 1.0 into -1.0 but 5 into 0 - 5,
    // depending on the type of the operation that reads it, and saturation cuts 2.5 down to 1.0.
    // r1[1] picks the second constant, 4. Without a constant or without a definition the answer is
    // empty.
    const Case cases[] = {
        {"an immediate", "ScalarAdd r2 = 1.0, r9", one},
        {"a definition", "ScalarMove r1 = 7 \n ScalarAddS32 r2 = r1, r9", 7u},
        {"a negated float", "ScalarMove r1 = 1.0 \n ScalarAdd r2 = -r1, r9", minusOne},
        {"a negated integer", "ScalarMove r1 = 5 \n ScalarAddS32 r2 = -r1, r9", 0u - 5u},
        {"a saturated one", "ScalarMove r1:f32.sat = 2.5 \n ScalarAdd r2 = r1, r9", one},
        {"an element of several", "ScalarConstantVector r1 = 3, 4, 5 \n ScalarAddS32 r2 = r1[1], r9", 4u},
        {"no constant", "ScalarMove r1 = r8 \n ScalarAddS32 r2 = r1, r9", {}},
        {"no definition", "ScalarAddS32 r2 = r1, r9", {}},
    };
    for (const Case& c : cases) {
        const Chained program(c.text);
        EXPECT_EQ(CPass(*program).GetConstantSourceValue(program.Last(), 0), c.value) << c.what;
    }
}

// Four components may come from as many instructions, each of which hands on what it doesn't write.
TEST(Pass, FindsConstantsOfComponents)
{
    const Chained program(R"(
        Vec4Move r1:f32 = 2.0
        Vec4Move r2.y:f32 = 3.0, old r1.xzw
        RegisterMove r3 = r2
        Vec4Multiply r4 = r9, -r3.xyxx
    )");
    // Component 0 reads x, which r2 hands on from the old r1, so it is 2.0; component 1 reads y,
    // which r2 wrote itself, so it is 3.0. Both come back positive: the minus in front of r3 is
    // left to the caller.
    const CPass pass(*program);
    const CIRInstruction& user = program.Last();
    EXPECT_THAT(pass.GetSourceComponentConstant(user, 1, 0), Optional(std::bit_cast<uint32_t>(2.0f)));
    EXPECT_THAT(pass.GetSourceComponentConstant(user, 1, 1), Optional(std::bit_cast<uint32_t>(3.0f)));
}

TEST(Pass, FindsWhoComputesTheComponentsOfASource)
{
    struct Case
    {
        const char* what;
        const char* text;
        uint32_t definedRegister; // 0: nobody alone
        uint8_t swizzle;
    };
    // Two bits for each component, x lowest: y = 1, x = 0, z = 2, w = 3 make 0b11100001.
    constexpr uint8_t kSwapped = 0xE1; // yxzw
    // Only the components that the reader needs count. r5.xy doesn't touch the w that r2 wrote, so
    // r1 is the one source of both; where r2 wrote x, x and y have different authors and nobody is
    // found. A negation on the way means that r1 no longer holds the value itself.
    const Case cases[] = {
        {"directly", "Vec4Add r1 = r8, r9 \n Vec4Add r5.xy = r1.yxzw, r9", 1, kSwapped},
        {"behind copies and moves",
         "Vec4Add r1 = r8, r9 \n RegisterMove r2 = r1 \n Vec4Move r3:f32 = r2.yxzw \n Vec4Add r5 = r3, r9", 1,
         kSwapped},
        {"in the old value of a partial write",
         "Vec4Add r1 = r8, r9 \n Vec4Add r2.w = r8, r9, old r1.xyz \n Vec4Add r5.xy = r2.yxzw, r9", 1,
         kSwapped},
        {"by two instructions",
         "Vec4Add r1 = r8, r9 \n Vec4Add r2.x = r8, r9, old r1.yzw \n Vec4Add r5.xy = r2, r9", 0, 0},
        {"with a modifier on the way", "Vec4Add r1 = r8, r9 \n Vec4Move r3:f32 = -r1 \n Vec4Add r5 = r3, r9",
         0, 0},
    };
    for (const Case& c : cases) {
        const Chained program(c.text);
        // Comes back as the way from the reader's components to those of the instruction found,
        // with the swizzles of the moves between them combined; it is checked only if there is
        // one.
        uint8_t swizzle = kIdentitySwizzle;
        const CIRInstruction* found = CPass(*program).FindSourceDefinition(program.Last(), 0, swizzle, false);
        EXPECT_EQ(found ? found->Destination(0).reg : 0, c.definedRegister) << c.what;
        EXPECT_TRUE(!found || swizzle == c.swizzle) << c.what << ": " << uint32_t{swizzle};
    }
}

TEST(Pass, LetsUsersReadAnElementInstead)
{
    const Chained program(R"(
        ScalarMove r1 = 1
        ScalarAdd r2 = r1, r1
        RegisterMove r3 = r1
    )");
    bool allReplaced = true;
    {
        CPass pass(*program);
        // Replaces uses of r1 by r7[3]. The addition can read an element, the RegisterMove can't
        // and keeps r1.
        EXPECT_TRUE(Ok(pass.PropagateRegisterIntoUses(1, 7, 3, false, allReplaced)));
    }
    EXPECT_FALSE(allReplaced) << "a copy reads whole registers";
    EXPECT_THAT(TestTools::ToText(program.Graph()), testing::HasSubstr("= r7[3], r7[3]"));
    // The addition reads r7 twice and still counts as one use; the use left to r1 is the copy.
    EXPECT_TRUE(program->chains.HasUseCount(7, 1));
    EXPECT_TRUE(program->chains.HasUseCount(1, 1));
    CPass pass(*program);
    // Register 99 has no uses, so there is nothing that couldn't be replaced, and the flag goes
    // from false back to true.
    EXPECT_TRUE(Ok(pass.PropagateRegisterIntoUses(99, 7, 3, false, allReplaced)));
    EXPECT_TRUE(allReplaced);
}

} // namespace
} // namespace OXA
