// One lane adds for all, and nobody notices.
#include "passes/transform/single_lane_sums.h"

#include "ir/classes/message/memory_message.h"
#include "ir/classes/message/surface_access.h"
#include "ir/program/translation_context.h"
#include "passes/analysis/uniform_values.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::IRInterpreter;
using TestTools::IRProgramText;

// In binary 1011 0110: channels 1, 2, 4, 5 and 7 are real pixels, while 0, 3 and 6 are helpers.
// Channel 0 matters most, because the accesses of a single lane run there.
constexpr uint32_t kPixels = 0xB6; // that are no helpers

// Runs programs whose accesses add to the places of a memory.
class Adder
{
public:
    // The interpreter calls this for one channel of an access at a time and takes the returned
    // number as that channel's result. The callback keeps this, so an Adder has to stay where it
    // was built.
    explicit Adder(const CIRProgram& program, uint32_t channels = 8) : interpreter(program, channels)
    {
        interpreter.memory = [this](const CIRInstruction& ir, uint32_t channel) {
            return ir.kind == IRKind::MemoryMessage ? AddTo(As<CIRMemoryMessage>(ir), channel)
                                                    : Add(As<CIRSurfaceAccess>(ir), channel);
        };
    }

    IRInterpreter interpreter;
    // From place to value. A place starts at 0 when it is first touched and then stays in the map
    // even if nothing was added, so size() counts the places that were accessed. The order of the
    // keys makes the output of Run repeatable.
    std::map<uint32_t, uint32_t> memory;

private:
    // A source with a selected element gives each channel the same number; otherwise a channel
    // reads its own element.
    uint32_t Read(const SIRSource& source, uint32_t channel)
    {
        if (source.isImmediate)
            return source.Immediate();
        return interpreter.registers[source.reg][source.elementSelected ? source.element : channel];
    }

    // Handed to channels that take no part in an access. If a rewritten program passed it on as a
    // result, the comparison with the first run would show it.
    static constexpr uint32_t kNothing = 0xDEAD;

    uint32_t AddTo(const CIRMemoryMessage& message, uint32_t channel)
    {
        const bool isSingle = message.access.isSingleLane;
        if (isSingle && channel != 0)
            return kNothing;
        // A 64-bit address takes two elements for each channel, so channel 3 finds its low word in
        // element 6. The high word is ignored, and places that differ only there would be the same
        // one.
        const SIRSource& address = message.Source(message.AddressSource());
        const bool isWide = message.Form().address == SurfaceAddress::Address64;
        uint32_t& place = memory[Read(address, isWide ? 2 * channel : channel)];
        const uint32_t before = place;
        // A single lane adds for all, so it must find the total and not its own share. That is
        // expected in the last element, number 7 at width 8, where a running sum over the channels
        // is complete.
        const uint32_t added =
            Read(message.Source(message.FirstDataSource()), isSingle ? message.width - 1u : channel);
        // Subtracting adds the negative number modulo 2^32, so 0 - 3 becomes 0xFFFFFFFD. Whatever
        // isn't Subtract is treated as an addition, also an increment with its operand of 1.
        place +=
            message.Form().operation == static_cast<uint8_t>(AtomicOperation::Subtract) ? 0 - added : added;
        return before;
    }

    // The same for surfaces, with two differences: helpers are left out by the header, and a
    // counter has no address. A single lane runs on channel 0 even if that is a helper, so the sum
    // it adds must already leave out the helpers.
    uint32_t Add(const CIRSurfaceAccess& access, uint32_t channel)
    {
        const bool isSingle = access.access.isSingleLane;
        // The header keeps helpers out of the message.
        if (isSingle ? channel != 0 : access.HasPixels() && !(kPixels >> channel & 1))
            return kNothing;
        // Sources in front of the data are the address. With the data at 0 there is none, and the
        // access goes to place 0, the counter.
        const uint32_t data = access.FirstDataSource();
        const bool subtracts = access.Form().operation == static_cast<uint8_t>(AtomicOperation::Subtract);
        const uint32_t step = access.Form().address == SurfaceAddress::Address64 ? 2 : 1;
        uint32_t& place = memory[data != 0 ? Read(access.Source(0), step * channel) : 0];
        const uint32_t before = place;
        // A hidden counter moves by 1 for each access that is carried out, whatever its source
        // holds. That is also so for a single lane.
        const bool isStep = access.Form().action == SurfaceAction::HiddenCounter;
        const uint32_t added = isStep ? 1 : Read(access.Source(data), isSingle ? access.width - 1u : channel);
        place += subtracts ? 0 - added : added;
        // A subtraction by each channel returns the value after it, one by a single lane the value
        // before. With a counter at 0, channel 0 is told 0xFFFFFFFF by the first kind and 0 by the
        // second, so the pass has to make up for the difference.
        return subtracts && !isSingle ? place : before;
    }
};

// What the channels are told, and what memory holds in the end.
std::string Run(const CIRProgram& program)
{
    // Each run starts with an empty memory, so two runs can be compared as text. If eight channels
    // add 1 to place 64, the last line is "64: 8".
    Adder adder(program);
    std::string all = adder.interpreter.Run();
    for (const auto& [place, value] : adder.memory)
        all += std::to_string(place) + ": " + std::to_string(value) + "\n";
    return all;
}

// A program with all that the pass expects to be there: a context, chains and the result of
// CUniformValuesPass, which tells whether the channels share a place. The program keeps a pointer
// to the context next to it.
struct Program : IRProgramText
{
    explicit Program(const char* text, RenderCoreFamily family = RenderCoreFamily::FamC)
        : IRProgramText(text, family)
    {
        // Above the registers that the programs here name; the highest is r50.
        context.registers.base = 100;
        program->context = &context;
        EXPECT_TRUE(Ok(EnableChains()));
        EXPECT_TRUE(Ok(RunPass<CUniformValuesPass>(*program, false)));
    }
    CTranslationContext context{{}, 1};
};

// Returns how many accesses became one lane's.
uint32_t Check(const char* text, RenderCoreFamily family = RenderCoreFamily::FamC)
{
    const Program program(text, family);
    // This must run before the pass, which changes the same program in place.
    const std::string before = Run(*program);
    EXPECT_TRUE(Ok(RunPass<CSingleLaneSumsPass>(*program, 8)));
    EXPECT_EQ(Run(*program), before) << TestTools::ToText(program.Graph());
    uint32_t count = 0;
    // The kind is tested before each cast, because only these kinds are of the two classes that
    // have a single lane flag.
    for (const CBasicBlock& block : program.Graph().Blocks())
        for (const CIRInstruction& ir : block.Instructions())
            count += ir.kind == IRKind::MemoryMessage
                         ? As<CIRMemoryMessage>(ir).access.isSingleLane
                         : (ir.kind == IRKind::SurfaceRead || ir.kind == IRKind::SurfaceWrite) &&
                               As<CIRSurfaceAccess>(ir).access.isSingleLane;
    return count;
}

// All six accesses of the first program go to a shared place. r2 holds 5 to 12, which makes 68, so
// with all eight channels place 64 ends at 3 * 68 + 8 = 212. In the second program only channels 4
// to 7 add, 22 in total, and the one lane must do so although channel 0 is not among them.
TEST(SingleLaneSums, TellEachChannelWhatItWouldHaveSeen)
{
    EXPECT_EQ(Check(R"(
        ChannelIndex r1
        ScalarAddS32 r2 = r1, 5
        ScalarMove r3 = 64
        SurfaceAtomicAddReturnRaw r4 = r3, r2
        SurfaceAtomicAddReturnRaw r5 = 64, 1
        SurfaceAtomicAddRaw = r3, r2
        ScalarPack64 r30..31 = r3, 1
        SurfaceAtomicAddReturnAddress64 r8 = r30..31, r2
        SurfaceCounterAdd r6 = 1
        SurfaceCounterSubtract r7 = 1
        KeepAlive = r4
        KeepAlive = r5
        KeepAlive = r6
        KeepAlive = r7
        KeepAlive = r8)"),
              6u);

    // The first channels have gone elsewhere.
    EXPECT_EQ(Check(R"(
        ChannelIndex r1
        ScalarCompareU32 ; r9 = r1, 3 {greater}
        If = L1; r9
        ScalarMove r3 = 64
        SurfaceAtomicAddReturnRaw r4 = r3, r1
        KeepAlive = r4
      L1:
        EndIf = L1)"),
              1u);

    // The Or has a shared place but is no sum, so it stays as well.
    EXPECT_EQ(Check(R"(
        ChannelIndex r1
        SurfaceAtomicAddReturnRaw r4 = r1, 1
        SurfaceAtomicOrReturnRaw r5 = 64, r1
        KeepAlive = r4)"),
              0u)
        << "each channel has a place of its own";
}

// The general forms of compute programs, those of the hardware, and pointers.
TEST(SingleLaneSums, ServeComputePrograms)
{
    const std::string values = R"(
        ChannelIndex r1
        ScalarAddS32 r2 = r1, 5
        ScalarMove r3 = 64
        ScalarPack64 r30..31 = r3, 1
        )";
    // Each form of address meets each operation, with data that differs between channels and data
    // that doesn't. An increment has a fixed operand of 1, so it gives the same text for both
    // kinds of data.
    for (const char* place : {" = r50, 20, r3", "Lowered = 20, r3", "Address64 = 255, r30..31"})
        for (const char* operation : {"Add", "Subtract", "Increment"})
            for (const char* data : {", r2", ", 3"}) {
                std::string access = std::string("MemoryAtomic") + operation + place +
                                     (operation == std::string("Increment") ? ", 1" : data);
                // The result goes in front of the equals sign: "MemoryAtomicAdd = r50, 20, r3, r2"
                // becomes "MemoryAtomicAdd r10 = r50, 20, r3, r2".
                access.insert(access.find('='), "r10 ");
                SCOPED_TRACE(access);
                EXPECT_EQ(Check((values + access + "\nKeepAlive = r10").c_str()), 1u);
                // Where the first channels have gone elsewhere.
                EXPECT_EQ(Check((values + "ScalarCompareU32 ; r9 = r1, 3 {greater}\nIf = L1; r9\n" + access +
                                 "\nKeepAlive = r10\nL1:\nEndIf = L1")
                                    .c_str()),
                          1u);
            }
}

// The counter of a buffer is a place like any other there.
TEST(SingleLaneSums, CountInTheBufferOnFamA)
{
    const char* const kProgram = "SurfaceCounterIncrement r4\nKeepAlive = r4";
    // Check compares both runs on either family. So 0 on FamB means that each channel still counts
    // for itself, with the same outcome.
    EXPECT_EQ(Check(kProgram, RenderCoreFamily::FamA), 1u);
    EXPECT_EQ(Check(kProgram, RenderCoreFamily::FamB), 0u);
}

// Half of a wide dispatch may have no channel left that knows the place.
TEST(SingleLaneSums, StayAwayWhereNoChannelIs)
{
    const Program program(R"(
        ScalarMove r3 = 64
        If = L1; r9
        MemoryAtomicAddAddress64 r10 = 255, r30..31, 3
        KeepAlive = r10
      L1:
        EndIf = L1)");
    // Moves the access to the second eight of 16 channels and lets all of them read element 0 of
    // r30 as the address. Source 1 is the address, after the 255. This comes after the analysis in
    // the constructor of Program.
    for (CBasicBlock& block : program.Graph().Blocks())
        for (CIRInstruction& ir : block.Instructions())
            if (ir.kind == IRKind::MemoryMessage) {
                ir.channelGroup = 1;
                ir.SetSourceElement(1, 30, 0);
            }
    const auto placesOf = [&program] {
        Adder adder(*program, 16);
        // Nothing in the program sets r9, so it is given here. Only channels 0 to 7 enter the If,
        // and the access belongs to channels 8 to 15, so none carries it out.
        adder.interpreter.flags[9] = 0x00FF;
        adder.interpreter.Run();
        return adder.memory.size();
    };
    EXPECT_EQ(placesOf(), 0u);
    EXPECT_TRUE(Ok(RunPass<CSingleLaneSumsPass>(*program, 16)));
    // A lane that ran without asking whether any channel is left would touch a place, and this
    // would be 1.
    EXPECT_EQ(placesOf(), 0u) << TestTools::ToText(program.Graph());
}

TEST(SingleLaneSums, LeaveOutPixelsThatOnlyHelp)
{
    constexpr uint32_t kHeader = 20, kResult = 4, kPlace = 64;
    const SurfaceAccess pixels{.stage = SHADER_TYPE::Pixel};
    for (IROpcode opcode : {IROpcode::SurfaceAtomicAddReturnRaw, IROpcode::SurfaceCounterAdd}) {
        const Program program(R"(
            ChannelIndex r1
            ScalarMove r3 = 64)");
        // Built by hand because the access needs the pixel stage, which brings the header as a
        // further source.
        const auto ir = CreateInstruction(program->home, opcode, 8, {.surface = &pixels});
        ASSERT_TRUE(ir);
        const uint32_t data = As<CIRSurfaceAccess>(*ir).FirstDataSource();
        // The order matters: a counter has its data at source 0, so the next line replaces this
        // address there.
        ir->Source(0).reg = 3;
        ir->Source(data).reg = 1;
        ir->Source(data + 1).reg = kHeader;
        ir->Destination(0).reg = kResult;
        ir->Destination(1).reg = 30;
        // The chains were made in the constructor of Program, so an instruction added later has to
        // be registered with them.
        ASSERT_TRUE(Ok(program.Graph().entry->AppendInstruction(ir)) && Ok(program->chains.Register(*ir)));

        // Tells what the place holds, then what each real pixel got; the helpers' results may
        // differ and are left out. The atomic sum of the channel numbers is 1 + 2 + 4 + 5 + 7 =
        // 19.
        const auto run = [&] {
            Adder adder(*program);
            adder.interpreter.registers[kHeader].fill(kPixels);
            adder.interpreter.Run();
            std::vector<uint32_t> told = {adder.memory[data != 0 ? kPlace : 0]};
            for (uint32_t channel = 0; channel < 8; ++channel)
                if (kPixels >> channel & 1)
                    told.push_back(adder.interpreter.registers[kResult][channel]);
            return told;
        };
        const std::vector<uint32_t> before = run();
        EXPECT_TRUE(Ok(RunPass<CSingleLaneSumsPass>(*program, 8)));
        EXPECT_TRUE(As<CIRSurfaceAccess>(*ir).access.isSingleLane);
        EXPECT_EQ(run(), before) << TestTools::ToText(program.Graph());
    }
}

} // namespace
} // namespace OXA
