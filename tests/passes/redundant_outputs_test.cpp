// Outputs of pixel shaders that have no value.
#include "ir/classes/message/render_target_write.h"
#include "passes/late/redundant_outputs.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::IRProgramText;

// Builds a block of render target writes, runs the pass over it and reduces what is left to a
// short text that a test can compare. Remaining fills the colour sources of a write with one of
// two registers: r1 has a value moved into it, while r2 is declared and nothing writes it. These
// numbers must match the program text that Remaining parses. The other test checks the values that
// belong to an opcode, whose colour count tells Remaining how many sources to fill.
constexpr uint32_t kColor = 1;
constexpr uint32_t kUndefined = 2;

// The defaults describe a plain write of a colour to target 0, so a test names just what differs.
// The order of the members matters: {kColor, 0, true} sets register, target and header by
// position.
struct Write
{
    uint32_t reg = kColor;
    uint32_t target = 0;
    bool hasHeader = false;
    bool endsThread = false;
    bool isLastTarget = false;
    bool isHighHalf = false;
    IROpcode opcode = IROpcode::RenderTargetWriteNarrow;
};

// What remains of the writes: for each its target, and "e" where the thread ends, "l" for the last target.
std::string Remaining(std::initializer_list<Write> writes)
{
    const IRProgramText program("ScalarMove r1 = 1.0 \n DeclareRegister r2");
    CBasicBlock& block = *program.Graph().entry;
    for (const Write& w : writes) {
        const RenderTargetAccess access{.target = w.target, .hasHeader = w.hasHeader};
        const auto ir = CreateInstruction(program->home, w.opcode, 8, {.renderTarget = &access});
        if (!ir)
            return "no such instruction";
        auto* write = As<CIRRenderTargetWrite>(ir.Get());
        for (uint32_t i = 0; i < RenderTargetValuesOf(w.opcode).colors; ++i)
            write->Source(i).reg = w.reg;
        write->endsThread = w.endsThread;
        write->isLastTarget = w.isLastTarget;
        write->isHighHalf = w.isHighHalf;
        EXPECT_TRUE(Ok(block.AppendInstruction(ir)));
    }
    EXPECT_TRUE(Ok(program.EnableChains()));
    EXPECT_TRUE(Ok(RunPass<CRedundantOutputsPass>(*program)));
    std::string left;
    for (const CIRInstruction& ir : block.Instructions()) {
        if (ir.kind != IRKind::RenderTargetWrite)
            continue;
        const auto& write = As<CIRRenderTargetWrite>(ir);
        // Two writes to target 0 of which the second ends the thread read "0 0e". A single one
        // that also is the last target reads "0el".
        left += (left.empty() ? "" : " ") + std::to_string(write.access.target) +
                (write.endsThread ? "e" : "") + (write.isLastTarget ? "l" : "");
    }
    return left;
}

TEST(RedundantOutputs, GoWhenTheOneBeforeTakesOver)
{
    using enum IROpcode;
    // The second write has no value and goes, but its end of the thread and its mark for the last
    // target move to the first.
    EXPECT_EQ(Remaining({{kColor}, {.reg = kUndefined, .endsThread = true, .isLastTarget = true}}), "0el");
    EXPECT_EQ(Remaining({{.reg = kUndefined, .endsThread = true}}), "0e") << "somebody must end the thread";
    EXPECT_EQ(Remaining({{kUndefined}, {.reg = kColor, .endsThread = true}}), "0e");
    EXPECT_EQ(Remaining({{kColor}, {.reg = kColor, .endsThread = true}}), "0 0e");
    EXPECT_EQ(Remaining({{kColor, 0, true}, {kUndefined, 1, true}}), "0 1") << "each target is due a message";
    EXPECT_EQ(
        Remaining({{kColor}, {.reg = kColor, .isHighHalf = true}, {.reg = kUndefined, .endsThread = true}}),
        "0 0 0e")
        << "nothing may follow the end of the thread";
    // The mark of the third write, which goes, has to reach both halves of the dual write before
    // it.
    EXPECT_EQ(Remaining({{.reg = kColor, .opcode = RenderTargetWriteDualLow},
                         {.reg = kColor, .opcode = RenderTargetWriteDualHigh},
                         {.reg = kUndefined, .isLastTarget = true}}),
              "0l 0l");
}

TEST(RenderTargetWrite, KnowsItsValues)
{
    using enum IROpcode;
    struct Case
    {
        IROpcode opcode;
        bool alpha, mask, depth, stencil;
        uint8_t colors;
    };
    for (const Case& c : {
             Case{RenderTargetWriteWideSourceAlphaMaskDepth, true, true, true, false, 4},
             Case{RenderTargetWriteClearMask, false, true, false, false, 1},
             Case{RenderTargetWriteDualLowDepth, false, false, true, false, 8},
             Case{RenderTargetWriteDualHighMaskStencil, false, true, false, true, 8},
             Case{RenderTargetWriteClearChannel, false, false, false, false, 1},
             Case{RenderTargetWriteNarrowNoColorSourceAlphaStencil, true, false, false, true, 0},
         }) {
        // A count of 0 is a valid answer, as for the opcode that has source alpha and stencil but
        // no colour. The dual ones count 8.
        const SRenderTargetValues values = RenderTargetValuesOf(c.opcode);
        SCOPED_TRACE(TraitsOf(c.opcode).name);
        EXPECT_EQ(values.sourceAlpha, c.alpha);
        EXPECT_EQ(values.mask, c.mask);
        EXPECT_EQ(values.depth, c.depth);
        EXPECT_EQ(values.stencil, c.stencil);
        EXPECT_EQ(values.colors, c.colors);
    }
}

} // namespace
} // namespace OXA
