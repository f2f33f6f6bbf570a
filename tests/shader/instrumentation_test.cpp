/*
 * Inserts profiling instructions into small programs of moves and checks where they end up and
 * which counter each one names. AddCounter fills the list of wanted counters, and either
 * InsertInstrumentationMarkers places them all at the end or BeginSourceInstruction places them
 * while the program grows. Collect reads one property of each instruction, so that the tests can
 * compare whole programs at once.
 */
#include "shared/allocation_failure.h"
#include "shared/il_program.h"
#include "shared/test_shader.h"

#include <gmock/gmock.h>

#include <vector>

namespace OXA {
namespace {

using namespace TestTools;
using testing::ElementsAre;
using enum ILOpcode;

void AddMoves(CShader& shader, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i) {
        CShaderInstruction move;
        MakeMove(move);
        ASSERT_TRUE(Ok(shader.AddInstruction(move)));
    }
}

template <class Get>
auto Collect(const CShader& shader, Get get)
{
    const CShaderInstructionList& program = *shader.program->mainProgram;
    // The type comes from what get returns. The call inside decltype is never run, so an empty
    // program is fine.
    std::vector<decltype(get(*program.GetInstruction(0)))> values;
    for (uint32_t i = 0; i < program.GetInstructionCount(); ++i)
        values.push_back(get(*program.GetInstruction(i)));
    return values;
}
std::vector<ILOpcode> OpcodesOf(const CShader& shader)
{
    return Collect(shader, [](const CShaderInstruction& i) { return ILOpcode{i.GetHeader().opcode}; });
}
std::vector<uint32_t> CountersOf(const CShader& shader)
{
    return Collect(shader, [](const CShaderInstruction& i) { return i.GetProfileInstructionIndex(); });
}

// Nothing checks for a full list, so callers may add at most as many counters as the arrays hold.
void AddCounter(SShaderProfilingInfo& info, uint32_t position, uint32_t kind)
{
    info.positions[info.counterCount] = position;
    info.counterKinds[info.counterCount++] = kind;
}

TEST(Instrumentation, WritesCountersWhereTheClientWantsThem)
{
    const auto shader = TestShader::Create();
    AddMoves(*shader, 3);
    SShaderProfilingInfo& info = shader->profiling;
    AddCounter(info, 2, 1);
    AddCounter(info, 0, 64); // starts with a value
    AddCounter(info, 0, 256);
    AddCounter(info, 2, 2);
    AddCounter(info, 9, 1); // beyond the end

    // The profiling mode hasn't been set yet, so the counters in the list have no effect.
    EXPECT_TRUE(Ok(shader->InsertInstrumentationMarkers())); // nothing is measured
    EXPECT_EQ(OpcodesOf(*shader).size(), 3u);

    info.mode = ProfilingMode::Accumulated;
    EXPECT_TRUE(Ok(shader->InsertInstrumentationMarkers()));
    EXPECT_THAT(OpcodesOf(*shader),
                ElementsAre(ProfileCount, Move, Move, ProfileAccumulateTime, ProfileTimeEnd, Move));
    // An inserted instruction carries the index of its counter in the list: 2 at the start, then 0
    // and 3 before the third move. Counters 1 and 4 leave no instruction behind. Moves report 0,
    // which therefore means counter 0 only on a profiling instruction.
    EXPECT_THAT(CountersOf(*shader), ElementsAre(2, 0, 0, 0, 3, 0));
}

TEST(Instrumentation, HasRoomForAFixedNumberOfCounters)
{
    struct Case
    {
        ProfilingMode mode;
        size_t counters;
    };
    for (const Case& c : {Case{ProfilingMode::Counters, 26}, {ProfilingMode::Accumulated, 20}}) {
        const auto shader = TestShader::Create();
        AddMoves(*shader, 1);
        shader->profiling.mode = c.mode;
        for (uint32_t i = 0; i < SShaderProfilingInfo::kCounters; ++i)
            AddCounter(shader->profiling, 0, 1);
        // The count now claims more entries than were filled. Insertion has to stop at the limit
        // of the mode and not trust the count.
        shader->profiling.counterCount = 1000;
        EXPECT_TRUE(Ok(shader->InsertInstrumentationMarkers()));
        // The move itself is the one instruction on top of the counters.
        EXPECT_EQ(OpcodesOf(*shader).size(), c.counters + 1);
    }
}

// Front ends translate one instruction of the client's program into several.
TEST(Instrumentation, NumbersInstructionsByTheirSource)
{
    const auto shader = TestShader::Create();
    shader->profiling.mode = ProfilingMode::Counters;
    // Positions count source instructions here, not moves: position 1 comes after both moves of
    // the first source instruction, and position 2 after the single move of the second.
    AddCounter(shader->profiling, 1, 1);
    AddCounter(shader->profiling, 2, 1);
    for (uint32_t instructions : {2, 1, 3}) {
        EXPECT_TRUE(Ok(shader->BeginSourceInstruction()));
        AddMoves(*shader, instructions);
    }
    // This call ends the third source instruction. No counter asks for position 3, so nothing is
    // added.
    EXPECT_TRUE(Ok(shader->BeginSourceInstruction()));
    EXPECT_THAT(OpcodesOf(*shader),
                ElementsAre(Move, Move, ProfileStoreTime, Move, ProfileStoreTime, Move, Move, Move));
    constexpr uint32_t kNone = CShaderInstruction::kNoILInstructionIndex;
    // Profiling instructions belong to no source instruction and don't shift the numbers of those
    // that follow.
    EXPECT_THAT(Collect(*shader, [](const CShaderInstruction& i) { return i.GetILInstructionIndex(); }),
                ElementsAre(0, 0, kNone, 1, kNone, 2, 2, 2));
}

TEST(Instrumentation, LeavesTheProgramAloneWithoutMemory)
{
    ForEachAllocationFailure([] {
        const auto shader = TestShader::Create();
        CShaderInstruction move;
        MakeMove(move);
        if (!shader || !Ok(shader->AddInstruction(move)))
            return;
        shader->profiling.mode = ProfilingMode::Counters;
        AddCounter(shader->profiling, 0, 1);
        const bool done = Ok(shader->InsertInstrumentationMarkers());
        // Either the marker stands beside the move, or the program still has just the move. A
        // failure must not leave anything half inserted.
        EXPECT_EQ(shader->program->mainProgram->GetInstructionCount(), done ? 2u : 1u);
    });
}

} // namespace
} // namespace OXA
