/*
 * Checks how a graph becomes native code: where native blocks end, what the source map records,
 * what happens on failure, and which neighbouring messages are marked as batched. The fixture
 * fills a chain of four blocks with Message objects that emit a chosen number of no-operations.
 * Positions in the native code can therefore be counted by hand. The emission tests run
 * EmitNativeCode on the whole graph, while the batching test calls MarkBatches on a single block
 * and looks only at the flags.
 */
#include "ir/message.h"

#include "ir/emit/emit_helpers.h"
#include "native/instruction_map.h"
#include "shared/emission.h"
#include "shared/ir_program_text.h"
#include "shared/plain_instruction.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::Emission;
using TestTools::IRProgramText;

// Stands for a message: emits as many no-operations as it is told.
class Message : public CIRMessage
{
public:
    // The kind comes from the traits of the opcode, so passes that go by kind or opcode treat this
    // as the real instruction.
    Message(const SIRHome& home, IROpcode opcode, uint32_t emits)
        : CIRMessage(home, TraitsOf(opcode).kind, opcode, 8), emits(emits)
    {
    }
    RefPtr<CIRInstruction> Clone() const override { return CloneAs(*this); }
    void Emit(EmitContext& code) override
    {
        for (uint32_t i = 0; i < emits; ++i)
            code.Op(NativeOpcode::NoOperation, NativeType::U32, 8);
    }
    uint32_t emits;
};

class BlockEmission : public testing::Test
{
protected:
    // The source index is the number of instructions already in the block: the first gets 0, the
    // second 1. The one destination is there for the batching test, which sets its register.
    RefPtr<Message> Add(IROpcode opcode, uint32_t emits, uint32_t block = 0)
    {
        auto message = MakePooled<Message>(program->pool, program->home, opcode, emits);
        EXPECT_TRUE(Ok(message->InitOperands({.destinations = 1})));
        message->sourceIndex = program.Block(block).Instructions().Count();
        EXPECT_TRUE(Ok(program.Block(block).AppendInstruction(message)));
        return message;
    }

    IRProgramText program{"b0 -> b1\nb1 -> b2\nb2 -> b3\nb3"};
};

TEST_F(BlockEmission, BoundsWhatMayBeReordered)
{
    Add(IROpcode::SampleFence, 4);
    Add(IROpcode::FunctionCall, 6, 1);
    Add(IROpcode::SampleFence, 1, 1);
    Add(IROpcode::ProfilingStartMode1, 2, 3);
    for (const bool isolatesCalls : {false, true}) {
        Emission emission(RenderCoreFamily::FamC);
        emission.hardware.workarounds.Set(Workaround::CallsEndNativeBlocks, isolatesCalls);
        CInstructionMapRecorder map(SHADER_TYPE::Compute);
        emission.emitter.sourceMap = &map;
        ASSERT_TRUE(Ok(program.Graph().EmitNativeCode(emission.emitter)));
        // Block 2 emits nothing and has no end of its own.
        const std::vector<uint32_t> ends(emission.code.BlockEnds().begin(), emission.code.BlockEnds().end());
        // Ends are positions of last instructions. Block 0 covers 0 to 3, the call 4 to 9, the
        // fence behind it 10, and block 3 covers 11 and 12. With the workaround, the last
        // instruction of the call, 9, stands alone, so there are further ends at 8 and 9.
        EXPECT_EQ(ends, isolatesCalls ? std::vector<uint32_t>({3, 8, 9, 10, 12})
                                      : std::vector<uint32_t>({3, 10, 12}));
        // Ten zeros are the four instructions of the first fence and the six of the call, each
        // first in its block. The second fence in block 1 has index 1. Profiling is mapped to
        // kInstrumentation, not to its own index 0.
        EXPECT_EQ(TestTools::MapOf(map), std::vector<uint32_t>({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1,
                                                                CInstructionMapRecorder::kInstrumentation,
                                                                CInstructionMapRecorder::kInstrumentation}));
    }
}

TEST_F(BlockEmission, StopsAtTheFirstFailure)
{
    Add(IROpcode::SampleFence, 1);
    ASSERT_TRUE(Ok(program.Block(0).AppendInstruction(MakePooled<TestTools::PlainInstruction>(
        program->pool, program->home, IROpcode::ScalarAdd)))); // a class without native code
    Add(IROpcode::SampleFence, 1, 1);
    Emission emission(RenderCoreFamily::FamC);
    EXPECT_FALSE(Ok(program.Graph().EmitNativeCode(emission.emitter)));
    // Only the first fence was emitted. Block 0 did not get as far as its end, and block 1 was not
    // begun.
    EXPECT_EQ(emission.code.Count(), 1u);
    EXPECT_TRUE(emission.code.BlockEnds().empty());
}

TEST_F(BlockEmission, BatchesNeighboursThatWriteApart)
{
    struct Member
    {
        IROpcode opcode;
        uint32_t batch;
        uint32_t destination;
        bool isBatched;
    };
    constexpr IROpcode kSample = IROpcode::SampleFence;
    constexpr IROpcode kWrite = IROpcode::RenderTargetWriteWide;
    constexpr IROpcode kOther = IROpcode::ScalarAdd;
    // Batch 0 means none. When two destinations in a run overlap, the whole run stays unbatched,
    // even r12, which is apart from the others. A message with another batch number, or with
    // another opcode under the same number, ends the run and is itself left out: r11 is not
    // batched, and r12 behind it is again.
    const std::vector<std::vector<Member>> cases = {
        {{kSample, 1, 10, true}, {kOther, 0, 0, false}},
        {{kSample, 1, 10, true}, {kSample, 1, 11, true}},
        {{kSample, 1, 10, false}, {kSample, 1, 10, false}, {kSample, 1, 12, false}}, // overlap
        {{kSample, 0, 10, false}, {kSample, 1, 11, true}},
        {{kSample, 1, 10, true}, {kSample, 2, 11, false}, {kSample, 2, 12, true}}, // the one that ends a run
        {{kSample, 1, 10, true}, {kWrite, 1, 11, false}, {kWrite, 1, 12, true}},
    };
    for (const auto& members : cases) {
        // Each case needs an empty block. The messages of the case before are already released
        // here, while the program whose pool they came from still existed.
        program = IRProgramText("b0");
        std::vector<RefPtr<Message>> messages;
        for (const Member& member : members) {
            messages.push_back(Add(member.opcode, 0));
            messages.back()->batch = member.batch;
            messages.back()->Destination(0).reg = member.destination;
        }
        ASSERT_TRUE(Ok(program.Block(0).MarkBatches()));
        for (size_t i = 0; i < members.size(); ++i)
            EXPECT_EQ(messages[i]->batched, members[i].isBatched)
                << "case " << &members - cases.data() << ", " << i;
    }
}

} // namespace
} // namespace OXA
