// Threads that wait for their memory accesses and for each other.
#include "ir/classes/message/surface_access.h"
#include "ir/classes/message/synchronise.h"
#include "shared/emit_harness.h"
#include "shared/kernel/rules.h"
#include "shared/kernel/thread_group.h"
#include "shared/platform.h"

#include <gtest/gtest.h>

#include <bit>

namespace OXA::TestTools {
namespace {
using TestTools::kFamilies;

using enum IROpcode;
using enum RenderCoreFamily;

// Emits fences and barriers and checks them twice, as a list of steps and by running them. The
// first tests look at a single thread: which messages it sends, in what order, and whether it
// waits. The later ones put a small program into a ThreadGroup whose threads share one target, so
// that each sees what the others wrote. Each thread needs its inputs set before group.Run(), and
// the hull barrier must be told the same thread count as the group.
constexpr uint32_t kThreads = 3;

RefPtr<CIRInstruction> CreateFence(EmitHarness& harness, const Fence& fence, uint32_t width = 8)
{
    auto ir = harness.Create(IROpcode::MemoryFence, width);
    As<CIRSynchronise>(*ir).fence = fence;
    return ir;
}

// The answers come before the barrier's message, and no register changes but those of the instruction.
TEST(Synchronise, WaitsForMemoryBeforeOthersReadIt)
{
    struct Case
    {
        RenderCoreFamily family;
        bool readsReply;
        std::vector<std::string> steps;
    };
    // Each of the two sends has a move of its own, and both moves stand before the gateway's
    // message. If that message went first, other threads could pass the barrier and read memory
    // that this thread has not finished writing.
    const std::vector<std::string> twoPorts = {"send.memory", "send.render-target", "move",
                                               "move",        "send.gateway",       "wait"};
    const std::vector<std::string> onePort = {"send.memory", "move", "send.gateway", "wait"};
    for (const Case& c : {
             Case{FamA, false, twoPorts},
             Case{FamB, false, twoPorts},
             Case{FamC, false, onePort},
             Case{FamD, false, onePort},
             Case{FamC, true, {"send.memory", "move", "send.read-port", "move", "send.gateway", "wait"}},
             Case{FamD,
                  true,
                  {"send.memory", "move", "send.buffer-read-port", "move", "send.gateway", "wait"}},
         }) {
        SCOPED_TRACE(testing::Message() << int(c.family) << c.readsReply);
        EmitHarness harness(c.family);
        if (c.readsReply)
            harness.hardware.workarounds.Set(Workaround::FenceReturnsData);
        const auto ir = CreateFence(
            harness, {.coversMemory = true, .coversTexels = true, .awaitsMemory = true, .awaitsGroup = true});
        std::vector<std::string> steps;
        // Keeps the instruction's name and port only: "move(8) r10.0" becomes "move". A line
        // without a bracket stays whole, since substr takes npos as the rest of the line.
        for (const std::string& line : harness.LinesOf(*ir))
            steps.push_back(line.substr(0, line.find('(')));
        EXPECT_EQ(steps, c.steps);
        // Run returns the registers afterwards, while harness.registers still has the values from
        // before. Message 1 is the read only where readsReply is set; elsewhere it is another
        // fence or the gateway's message, so the loop below asks for readsReply first.
        const Registers after = harness.Run(*ir);
        // The read that waits for the fence has an offset: the start of the buffer.
        for (uint32_t element = 0; c.readsReply && element < 8; ++element)
            EXPECT_EQ(harness.units.messages.at(1).Dword(0, element), 0u) << element;
        for (uint32_t reg = 0; reg < after.general.size(); ++reg)
            if (!ir->Destination(0).Covers(reg)) {
                EXPECT_EQ(after.general[reg], harness.registers.general[reg]) << "r" << reg;
            }
    }
}

TEST(Synchronise, DoesOnlyWhatIsAsked)
{
    for (RenderCoreFamily family : kFamilies) {
        EmitHarness harness(family);
        // Waiting for memory without covering any leaves no message whose answer could be awaited,
        // so nothing is emitted.
        EXPECT_TRUE(harness.LinesOf(*CreateFence(harness, {.awaitsMemory = true})).empty());
        EXPECT_EQ(harness.LinesOf(*CreateFence(harness, {.awaitsGroup = true})).size(), 2u);
        // This fence is sent but not awaited, so it must ask for no response. LinesOf above has
        // sent nothing, which leaves exactly one message.
        harness.Run(*CreateFence(harness, {.coversMemory = true, .caches = 16}));
        ASSERT_EQ(harness.units.messages.size(), 1u) << "and nothing waits";
        EXPECT_EQ(harness.units.messages[0].ResponseLength(), 0u);
        EXPECT_EQ(harness.units.messages[0].Field(8, 13), 16u);
    }
}

// Each thread writes its number, and reads its neighbour's behind the barrier.
TEST(Synchronise, LetsThreadsExchangeValues)
{
    constexpr uint32_t kShared = 254;
    for (RenderCoreFamily family : kFamilies)
        for (bool isHull : {false, true}) {
            SCOPED_TRACE(testing::Message() << int(family) << isHull);
            EmitHarness harness(family);
            SStageBindingLayout layout{};
            // This index and the key in units.surfaces must be the same number, or the messages
            // miss the memory. The surface starts with zeros, so a read that overtakes its
            // neighbour's write gives 0 and not a number from 100 up.
            layout.threadGroupMemory = kShared;
            // The emitter gets only the address, so the layout has to live until
            // harness.Emit(program) is done.
            harness.emitter.stage.layout = &layout;
            harness.units.surfaces[kShared] = Surface::Zeros(64);
            const SurfaceAccess access{.resource = ILRegister::SharedMemory, .components = 1};
            LinkedList<CIRInstruction> program;
            const auto write = harness.Create(SurfaceWriteShared, 8, {.surface = &access});
            const auto read = harness.Create(SurfaceReadShared, 8, {.surface = &access});
            RefPtr<CIRInstruction> barrier;
            if (isHull) {
                barrier = harness.Create(ThreadGroupBarrier, 8);
                barrier->Source(1).MakeImmediate(kThreads);
            } else {
                barrier =
                    CreateFence(harness, {.coversMemory = true, .awaitsMemory = true, .awaitsGroup = true});
            }
            const auto end = harness.Create(EndOfThread, 8);
            write->Source(0).reg = 60, write->Source(1).reg = 61, read->Source(0).reg = 62;
            read->Destination(0).reg = 40;
            barrier->Source(0).reg = 63;
            for (const auto& ir : {write, barrier, read, end})
                program.Append(ir);

            ThreadGroup group(harness.Emit(program), static_cast<Family>(family), harness.units.Target(),
                              kThreads);
            for (uint32_t i = 0; i < kThreads; ++i) {
                group[i].SetRegister(end->Source(0).reg, std::vector<uint32_t>(8));
                group[i].SetRegister(60, std::vector<uint32_t>(8, 4 * i));
                group[i].SetRegister(61, std::vector<uint32_t>(8, 100 + i));
                // Thread 1 writes 101 at offset 4 and reads offset 8, where thread 2 puts 102. The
                // remainder closes the ring: thread 2 reads offset 4 * (3 % 3) = 0 and gets 100
                // from thread 0.
                group[i].SetRegister(62, std::vector<uint32_t>(8, 4 * ((i + 1) % kThreads)));
                group[i].SetRegister(63, std::vector<uint32_t>{0, 0,
                                                               isHull ? 5u << (family == FamA ? 12 : 13) : 0,
                                                               0, 0, 0, 0, 0});
            }
            const KernelsFor anything(std::nullopt);
            group.Run();
            for (uint32_t i = 0; i < kThreads; ++i)
                EXPECT_EQ(group[i].Register(40)[0], 100 + (i + 1) % kThreads);
        }
}

TEST(Synchronise, CountsFlagsOfAllThreads)
{
    for (uint32_t width : {8, 16, 32}) {
        EmitHarness harness(FamD);
        LinkedList<CIRInstruction> program;
        const auto barrier = harness.Create(ThreadGroupBarrierWithFlag, width);
        const auto end = harness.Create(EndOfThread, 8);
        barrier->ExtraSource(0).reg = 2;
        end->Destination(0).reg = 30;
        program.Append(barrier);
        program.Append(end);
        ThreadGroup group(harness.Emit(program), Family::D, harness.units.Target(), kThreads);
        uint32_t expected = 0;
        for (uint32_t i = 0; i < kThreads; ++i) {
            const uint32_t flags = 0x80C13107u << i;
            // Shifting left drops the flags above the width without a mask, which for width 32
            // would need an undefined shift by 32. At width 8 the low bytes are 0x07, 0x0E and
            // 0x1C, three bits each, so 9 are expected; at width 32 the counts are 10, 9 and 9, so
            // 28.
            expected += static_cast<uint32_t>(std::popcount(flags << (32 - width)));
            group[i].SetFlag(1, flags);
            group[i].SetRegister(barrier->Source(0).reg, std::vector<uint32_t>(8));
            group[i].SetRegister(end->Source(0).reg, std::vector<uint32_t>(8));
        }
        const KernelsFor anything(std::nullopt);
        group.Run();
        // Every thread gets the same total. Only the low half of the result is compared.
        for (uint32_t i = 0; i < kThreads; ++i)
            EXPECT_EQ(group[i].Register(barrier->Destination(0).reg)[0] & 0xFFFF, expected)
                << "width " << width;
    }
    const Emission early(FamC);
    EXPECT_FALSE(CreateInstruction(early, ThreadGroupBarrierWithFlag, 8, {}));
}

} // namespace
} // namespace OXA::TestTools
