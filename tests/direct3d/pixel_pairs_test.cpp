// What pixel shaders ask for with extensions of their language: two of them hand values to each other, or
// pixels take turns at memory.
#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "frontend/pixel_threads.h"
#include "shared/allocation_failure.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;

// kView takes the requests, and kCounter is a view of its own, so counting doesn't disturb them.
// kLinear and kConstant say in a declaration how an input varies; the mode begins at bit 11.
constexpr uint32_t kCounter = 1, kView = 7, kStride = 864, kSamples = 4, kLinear = 2 << 11,
                   kConstant = 1 << 11;
constexpr std::array kMarker = {0x7A647176u, 0x6C736C68u, 0x6E747865u, 0u};
constexpr uint32_t kOrderAccesses = 1, kPerPixel = 1002, kPerSample = 1003, kNameFirst = 1004,
                   kNameThis = 1005, kReadValue = 1011, kWriteValue = 1012;

// Builds programs that put requests into element 0 of view kView. A user adds its declarations,
// calls Begin, then Ask or OrderAccesses, and adds the Ret itself, as nothing here does.
class Requests : public BytecodeProgram
{
public:
    Requests() : BytecodeProgram(ProgramType::Pixel) {}

    // Behind all declarations.
    void Begin()
    {
        Add(Opcode::DclUavStructured, {MakeOperand(UnorderedAccessView, Mask(15), {kView})},
            {.words = {kStride}});
        Add(Opcode::DclTemps, {}, {.words = {3}});
        // The cast keeps the bits of the marker, since the literal is made from floats. Channels
        // 15 are all four, so it fills bytes 76 to 91.
        Store(76, 15, Immediate(std::bit_cast<std::array<float, 4>>(kMarker)));
    }
    // Each request begins with an allocation from the view's counter, whose result isn't used. Its
    // number goes to byte 0, and an argument to bytes 12 to 27.
    void Ask(uint32_t request, const TokenList& argument = Immediate(0))
    {
        Add(Opcode::ImmAtomicAlloc, {Masked(Temp, 2, 1), MakeOperand(UnorderedAccessView, 0, {kView})});
        Store(0, 1, Immediate(request));
        // 1002 and 1003 are complete with their number, and 1011 asks for something back, so they
        // store no argument. 1004, 1005 and 1012 do.
        if (request >= kNameFirst && request != kReadValue)
            Store(12, 15, argument);
    }
    // To one view, or to all of them.
    void OrderAccesses(uint32_t view)
    {
        constexpr uint32_t kOfMemory = 1 << 14;
        Add(Opcode::ImmAtomicAlloc, {Masked(Temp, 2, 1), MakeOperand(UnorderedAccessView, 0, {kView})});
        // Here the number of the request comes last, behind the view that it is about.
        Add(Opcode::Sync, {}, {kOfMemory});
        Store(4, 1, Immediate(view));
        Store(0, 1, Immediate(kOrderAccesses));
    }
    // Belongs behind Ask(kReadValue): it loads from byte 60 of the same element that the requests
    // are stored to.
    void ReadResult(uint32_t into)
    {
        Add(Opcode::LdStructured,
            {Masked(Temp, into), Immediate(0), Immediate(60), Swizzled(UnorderedAccessView, kView)});
    }

private:
    // Offsets are in bytes within element 0, and channels is a mask: 1 stores x alone, 15 all
    // four.
    void Store(uint32_t offset, uint32_t channels, const TokenList& data)
    {
        Add(Opcode::StoreStructured,
            {Masked(UnorderedAccessView, kView, channels), Immediate(0), Immediate(offset), data});
    }
};

// Hands over what it gets in v1.
Requests FirstShader(uint32_t name)
{
    // It declares no output, so its value shows only in the colours of a second shader that joins
    // it.
    Requests program;
    program.Add(Opcode::DclInputPs, {Masked(Input, 1)}, {kLinear});
    program.Begin();
    program.Ask(kPerPixel);
    program.Ask(kNameThis, Immediate(name));
    program.Ask(kWriteValue, Swizzled(Input, 1));
    program.Add(Opcode::Ret);
    return program;
}

// Adds it to v0, and perhaps counts its runs.
Requests SecondShader(uint32_t name, bool counts = false)
{
    Requests program;
    if (counts)
        program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {kCounter})});
    program.Add(Opcode::DclInputPs, {Masked(Input, 0)}, {kConstant});
    program.Add(Opcode::DclOutput, {Masked(Output, 0)});
    program.Begin();
    program.Ask(kPerSample);
    program.Ask(kNameFirst, Immediate(name));
    program.Ask(kReadValue);
    program.ReadResult(0);
    // Adds 1 at byte 0 in each run, so the view ends with the number of runs that had an effect.
    if (counts)
        program.Add(Opcode::AtomicIAdd,
                    {MakeOperand(UnorderedAccessView, 0, {kCounter}), Immediate(0), Immediate(1)});
    program.Add(Opcode::Add, {Masked(Output, 0), Swizzled(Temp, 0), Swizzled(Input, 0)});
    program.Add(Opcode::Ret);
    return program;
}

// Compiles pairs with one client. What a first shader hands on outlives its output: the compile of
// the second deletes that output before it starts, and still joins them.
class Direct3DPixelPairs : public testing::Test
{
protected:
    // Takes a copy, so a test can pass the same program again and again.
    bool Compile(Direct3DClient& client, Requests program, OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
    {
        // The compile below fills both pointers anew, so the old output has to go first. In a
        // test's first compile they are still null.
        client.functions.deletePixelOutput(&output, &extension);
        const SD3D10PixelByteTest* byteTest = nullptr;
        return client.functions.compilePixelShader(client.compiler, program.Tokens(), nullptr, nullptr, level,
                                                   SIMD_LEVEL::All, &byteTest, &output, &extension);
    }

    // The fixture has no destructor that frees these, so each test deletes the last output at its
    // end.
    SCompilerOutputCommon* output = nullptr;
    SPixelOutputExtension* extension = nullptr;
};

TEST_F(Direct3DPixelPairs, TheSecondRunsForEachSampleBehindTheFirst)
{
    constexpr uint32_t kName = 42;
    constexpr Plane kVarying = {8, 4, 3};
    Direct3DClient client(RenderCoreFamily::FamD);
    client.compiler->hardware.executionUnits = 5;
    for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Default}) {
        SCOPED_TRACE(static_cast<int>(level));
        ASSERT_TRUE(Compile(client, FirstShader(kName), level));
        ASSERT_TRUE(Compile(client, SecondShader(kName), level));
        const auto& record = *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
        for (uint32_t kernel = 0; kernel < 3; ++kernel) {
            if (!record.code.isPresent[kernel])
                continue;
            PixelThreads threads(RenderCoreFamily::FamD);
            const uint32_t target = Direct3DLayout().stages[0].firstRenderTarget;
            // Tells the units that the target has four samples, the number of writes expected for
            // each pixel below.
            threads.units.textures[target] = {.samples = kSamples};
            threads.NoteAttribute(0);
            threads.NoteAttribute(1);
            threads.inputs[0].fill({.constant = 100});
            threads.inputs[1].fill(kVarying);
            std::map<uint32_t, uint32_t> samples; // that each pixel has
            for (const PixelWrite& write : threads.Run(record, kernel, {})) {
                ++samples[write.pixel];
                // 100 from v0 and the plane's value from the first shader. That one runs once for
                // a pixel, so all four samples have the value of the pixel's own place.
                EXPECT_THAT(ColorOf(write),
                            testing::Each(100 + kVarying.At(PixelThreads::PositionOf(write.pixel, 0))));
            }
            EXPECT_EQ(samples.size(), threads.width);
            for (const auto& [pixel, count] : samples)
                EXPECT_EQ(count, kSamples) << pixel;
        }
    }
    client.functions.deletePixelOutput(&output, &extension);
}

// Memory changes for the samples that the primitive covers, whichever others run beside them.
TEST_F(Direct3DPixelPairs, ChangeMemoryForCoveredSamples)
{
    Direct3DClient client(RenderCoreFamily::FamD);
    client.compiler->hardware.executionUnits = 5;
    ASSERT_TRUE(Compile(client, FirstShader(1)));
    ASSERT_TRUE(Compile(client, SecondShader(1, true)));
    const auto& record = *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
    PixelThreads threads(RenderCoreFamily::FamD);
    threads.units.textures[Direct3DLayout().stages[0].firstRenderTarget] = {.samples = kSamples};
    Surface& counter = threads.units.surfaces[kFirstView + kCounter];
    counter = Surface::Zeros(4);
    threads.NoteAttribute(0);
    threads.NoteAttribute(1);
    threads.inputs[0].fill({.constant = 100});
    threads.inputs[1].fill({.constant = 1});
    constexpr unsigned kPixels = 8;
    uint32_t covered = 0;
    threads.covered = 0; // pixels without any don't run
    for (unsigned pixel = 0; pixel < kPixels; ++pixel) {
        // Only the low four bits belong to samples of this target. A pixel with 0b0110 there adds
        // 2 to the sum and gets its bit in the mask; one with 0 adds nothing and stays out.
        const int samples = std::popcount(PixelThreads::SamplesCovered(pixel) & ((1u << kSamples) - 1));
        covered += samples;
        threads.covered |= uint32_t{samples != 0} << pixel;
    }
    const size_t written = threads.Run(record, 0, {}).size();
    EXPECT_EQ(written, covered);
    EXPECT_EQ(counter.Dword(0), covered);
    client.functions.deletePixelOutput(&output, &extension);
}

TEST_F(Direct3DPixelPairs, BelongTogetherByTheirName)
{
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC}) {
        Direct3DClient early(family);
        EXPECT_FALSE(Compile(early, FirstShader(1)));
    }
    Direct3DClient client(RenderCoreFamily::FamD);
    // Reads the output anew at each call, since each compile replaces it. Bit 0 stands for v0 and
    // bit 1 for v1, so 3 means that the two were joined.
    const auto samples = [&] {
        return reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output)->common.declaredInputs;
    };
    ASSERT_TRUE(Compile(client, FirstShader(1)));
    // Name 2 finds no partner. It compiles all the same, and leaves the first one waiting.
    ASSERT_TRUE(Compile(client, SecondShader(2)));
    EXPECT_EQ(samples(), 1u); // its own only
    Requests other;
    other.Begin();
    other.Add(Opcode::Ret);
    EXPECT_FALSE(Compile(client, other)); // the first one still waits
    ASSERT_TRUE(Compile(client, SecondShader(1)));
    EXPECT_EQ(samples(), 3u);
    EXPECT_TRUE(Compile(client, other));
    client.functions.deletePixelOutput(&output, &extension);
}

// A compile may fail anywhere. Other shaders then find what they found before, and so does the next attempt.
TEST_F(Direct3DPixelPairs, AreTriedAgainAfterAFailure)
{
    Direct3DClient client(RenderCoreFamily::FamD);
    Requests other;
    other.Begin();
    other.Add(Opcode::Ret);
    // Both rounds share the client, so the second shader joins the first one of the round before.
    // The other program compiles until the first succeeds, is refused while that one waits, also
    // after failed attempts of the second, and compiles again when the pair is complete.
    for (const bool isSecond : {false, true}) {
        bool isCompiled = false;
        // Steps grow with the number: 0, 1, 2, 3, 4, 6, 8, 11 and so on until a compile gets
        // through. Early failures are thus tried one by one, and late ones don't take too many
        // rounds.
        for (uint64_t allowed = 0; !isCompiled; allowed += allowed / 4 + 1) {
            SCOPED_TRACE(testing::Message() << isSecond << " " << allowed);
            {
                // Ends with these braces, so it can't hit the compile of the other program below.
                const FailAllocation failure(allowed);
                isCompiled = Compile(client, isSecond ? SecondShader(1) : FirstShader(1));
            }
            if (isCompiled && isSecond) {
                EXPECT_EQ(output->declaredInputs, 3u); // those of both
            }
            // The first one waits from the end of its compile to the end of the other's.
            EXPECT_EQ(Compile(client, other), isSecond == isCompiled);
        }
    }
    client.functions.deletePixelOutput(&output, &extension);
}

// Pairs, and shaders that ask for something else, come in any order, and memory may run out in each compile.
TEST_F(Direct3DPixelPairs, FindWhatTheCompilesBeforeThemLeft)
{
    constexpr uint32_t kNames = 2, kCompiles = 10, kMostAllocations = 2000;
    Requests other;
    other.Begin();
    other.Add(Opcode::Ret);
    for (const uint32_t seed : Seeds(15)) {
        Draws draws(seed);
        Direct3DClient client(RenderCoreFamily::FamD);
        std::optional<uint32_t> waiting; // the name of a first shader
        for (uint32_t i = 0; i < kCompiles; ++i) {
            const uint32_t name = 1 + draws.Below(kNames), kind = draws.Below(3);
            const bool isFirst = kind == 0, isSecond = kind == 1, isOther = kind == 2;
            SCOPED_TRACE(testing::Message() << "program " << seed << ", compile " << i << ", kind " << kind);
            const FailAllocation failure(draws.Chance() ? draws.Below(kMostAllocations) : ~0u);
            const bool isCompiled = Compile(client, isFirst    ? FirstShader(name)
                                                    : isSecond ? SecondShader(name)
                                                               : other);
            // There are two excuses for a failure: memory ran out, or another program came while a
            // first shader waits.
            EXPECT_TRUE(isCompiled || failure.Happened() || (isOther && waiting));
            // A failed compile leaves the waiting one as it was, so the model doesn't change
            // either.
            if (!isCompiled)
                continue;
            EXPECT_FALSE(isOther && waiting);
            if (isFirst) {
                // A later first shader takes the place of the one that waited.
                waiting = name;
            } else if (isSecond) {
                // An empty optional equals no name, so without a waiting shader nothing is joined.
                // A wrong name leaves the first one waiting.
                const bool isJoined = waiting == name;
                EXPECT_EQ(output->declaredInputs, isJoined ? 3u : 1u);
                waiting = isJoined ? std::nullopt : waiting;
            }
        }
        client.functions.deletePixelOutput(&output, &extension);
    }
}

// Pixels find what earlier primitives left at their place.
TEST_F(Direct3DPixelPairs, TakeTurnsWhereTheProgramAsksForIt)
{
    constexpr uint32_t kInOrder = 1 << 17, kAllViews = 0xFFFF;
    // A program may ask in the declaration of the view, or with a request for one view or for all.
    // The last case names view 2, which leaves view 1 without an order.
    const struct
    {
        uint32_t declaration;
        std::optional<uint32_t> request;
        bool isOrdered;
    } kCases[] = {{kInOrder, {}, true}, {0, kAllViews, true}, {0, kCounter, true}, {0, kCounter + 1, false}};
    for (const RenderCoreFamily family : kFamilies)
        for (const auto& test : kCases) {
            SCOPED_TRACE(testing::Message() << static_cast<int>(family) << ", case " << &test - kCases);
            Requests program;
            program.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {kCounter})},
                        {test.declaration});
            program.Add(Opcode::DclOutput, {Masked(Output, 0)});
            program.Begin();
            if (test.request)
                program.OrderAccesses(*test.request);
            program.Add(Opcode::LdRaw,
                        {Masked(Temp, 0), Immediate(0), Swizzled(UnorderedAccessView, kCounter)});
            program.Add(Opcode::Mov, {Masked(Output, 0), Swizzled(Temp, 0)}).Add(Opcode::Ret);
            Direct3DClient client(family);
            ASSERT_TRUE(Compile(client, program));
            PixelThreads threads(family);
            threads.units.surfaces[kFirstView + kCounter] = Surface::Zeros(64);
            threads.Run(*reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output), 0, {});
            const std::vector<Message>& messages = threads.units.messages;
            // Bits 0 to 7 hold the binding, so this is the first message that goes to the view.
            const auto access = std::ranges::find_if(messages, [](const Message& message) {
                return message.Field(0, 7) == kFirstView + kCounter;
            });
            ASSERT_NE(access, messages.end());
            // The wait may be in the access itself or in a message before it, hence access + 1.
            // One behind it would come too late.
            EXPECT_EQ(std::any_of(messages.begin(), access + 1,
                                  [](const Message& message) { return message.awaitsEarlierThreads; }),
                      test.isOrdered);
            client.functions.deletePixelOutput(&output, &extension);
        }
}

} // namespace
} // namespace OXA::TestTools
