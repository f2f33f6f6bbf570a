/*
 * Checks in which order a stage translates the parts of a function, and which operations the vec4
 * path refuses. For the order, a stage emits a numbered label in place of real code, and the
 * fixture reads the numbers back from the block as a list. The stage lives through a whole test,
 * while each translation gets a new function and a new block, so state that the stage keeps about
 * the current function can be compared between calls. The last test uses the real vec4 translator
 * instead.
 */
#include "translate/translator.h"

#include "il/functions.h"
#include "ir/program/vec4_contexts.h"
#include "shared/idle_translator.h"
#include "shared/il_program.h"
#include "translate/vec4_translation.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::IRHome;
using TestTools::Lines;

// Marks what it is asked to translate with labels.
class MarkingStage : public TestTools::IdleTranslator
{
public:
    using IdleTranslator::IdleTranslator;
    // 100 and 200 frame the opcode numbers of the body, so one list shows the order and also what
    // was left out.
    ErrorCode EmitPrologue(CIRBlock& block) override { return Mark(block, 100); }
    ErrorCode EmitEpilogue(CIRBlock& block) override { return Mark(block, 200); }
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block) override
    {
        // Comes before Mark, so a refused operation leaves no label and the list ends with the
        // operation before it.
        if (il.GetHeader().opcode == refused)
            return ErrorCode::Failure;
        return Mark(block, static_cast<uint32_t>(il.GetHeader().opcode));
    }
    static ErrorCode Mark(CIRBlock& block, uint32_t label)
    {
        CIRBuilder ir(block, 8);
        ir.Label(label);
        return ir.Status();
    }

    ILOpcode refused = ILOpcode::None;
};

class Translation : public testing::Test
{
protected:
    // Returns the labels emitted so far even if translation failed. The result is left in status,
    // which a test has to check itself.
    std::vector<uint32_t> Translate(ILFunctionKind kind, uint32_t number = 0)
    {
        function = CShaderILFunction::Create(SHADER_VERSION_TYPE::V3, kind, number, nullptr);
        for (auto make : TestTools::kProgram) {
            CShaderInstruction il;
            make(il);
            EXPECT_TRUE(Ok(function->GetInstructions()->AddInstruction(il)));
        }
        block = MakeRef<CIRBlock>(home);
        status = stage.TranslateFunction(*function, *block);
        std::vector<uint32_t> labels;
        // Works because Mark emits nothing but labels, whose number is the immediate in source 0.
        for (const CIRInstruction& instruction : block->instructions)
            labels.push_back(instruction.Source(0).Immediate());
        return labels;
    }

    // Order matters: stage is built from the context and from parts of home, so both must be
    // declared before it.
    IRHome home;
    RefPtr<CVec4VertexTranslationContext> context = CVec4VertexTranslationContext::Create({});
    MarkingStage stage{{*context, home.hardware, home.platform, COMPILER_CLIENT_TYPE::Direct3D10,
                        SHADER_TYPE::Vertex, true, 8}};
    RefPtr<CShaderILFunction> function;
    RefPtr<CIRBlock> block;
    ErrorCode status = ErrorCode::Success;
};

constexpr auto kMove = static_cast<uint32_t>(ILOpcode::Move);
constexpr auto kAdd = static_cast<uint32_t>(ILOpcode::AddFloat);
constexpr auto kReturn = static_cast<uint32_t>(ILOpcode::Return);

TEST_F(Translation, OnlyTheMainProgramHasPrologueAndEpilogue)
{
    EXPECT_EQ(Translate(ILFunctionKind::Main), (std::vector<uint32_t>{100, kMove, kAdd, kReturn, 200}));
    EXPECT_TRUE(Ok(status));
    EXPECT_TRUE(stage.IsMainFunction());

    // The same stage now translates a body, so this also shows that it forgets having been in the
    // main program and takes over the new number, 7.
    EXPECT_EQ(Translate(ILFunctionKind::InterfaceBody, 7), (std::vector<uint32_t>{kMove, kAdd, kReturn}));
    EXPECT_TRUE(Ok(status));
    EXPECT_FALSE(stage.IsMainFunction());
    EXPECT_EQ(stage.GetCurrentFunctionId(), 7u);
}

TEST_F(Translation, StopsAtTheFirstRefusedOperation)
{
    stage.refused = ILOpcode::AddFloat;
    // Neither the Return behind the refused addition nor the epilogue's 200 may appear.
    EXPECT_EQ(Translate(ILFunctionKind::Main), (std::vector<uint32_t>{100, kMove}));
    EXPECT_FALSE(Ok(status));
}

TEST_F(Translation, InstructionsKnowWhereTheyComeFrom)
{
    Translate(ILFunctionKind::InterfaceBody);
    // A body has no epilogue, so the last instruction comes from Return, the third of the program.
    // Its index is 3, so the count starts at 1.
    EXPECT_EQ(block->instructions.Last()->sourceIndex, 3u);
}

// Operations that the path or the generation lacks, and ends of what nothing started.
TEST(Vec4Dispatch, RefusesWhatItCannotTranslate)
{
    // Shared by all opcodes. The status belongs to the latest call: EndProgram succeeds below
    // although everything before it was refused.
    TestTools::Vec4Translation famA(RenderCoreFamily::FamA);
    for (ILOpcode opcode :
         {ILOpcode::None, ILOpcode::Case, ILOpcode::LaneCount, ILOpcode::AtomicAdd,
          ILOpcode::SquareRootDouble, ILOpcode::EndIf, ILOpcode::EndWhileLoop, static_cast<ILOpcode>(1023)}) {
        SCOPED_TRACE(static_cast<uint32_t>(opcode));
        CShaderInstruction il;
        il.SetHeader(opcode);
        EXPECT_EQ(famA.Translate(il), Lines{});
        EXPECT_FALSE(Ok(famA.status));
    }
    CShaderInstruction end;
    end.SetHeader(ILOpcode::EndProgram);
    // Emits nothing either, so only the status tells it from a refusal.
    EXPECT_EQ(famA.Translate(end), Lines{});
    EXPECT_TRUE(Ok(famA.status));
}

} // namespace
} // namespace OXA
