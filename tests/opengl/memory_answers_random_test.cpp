// Random pixel shaders whose loops follow from what memory answers, which it doesn't for pixels that run for
// their neighbours only. These must leave such loops, and stay in all others as long as the program says.
#include "frontend/pixel_client.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

// For pixels with an answer, r1.x is 1 all the time. What derivatives show is in r4.x.
class WaitingProgram : Draws
{
public:
    explicit WaitingProgram(uint32_t seed) : Draws(seed) {}

    // Set by Text(), so it's 0 until that has run.
    uint32_t counted = 0; // loops that don't wait

    // Draws the program and counts its loops on the way, so call it once for each object.
    std::string Text()
    {
        // Even pixels get a limit r0.z of 3 and a step r0.w of 1, odd ones 10 and 2. The shift
        // makes r0.x the byte address of the pixel's own dword.
        std::string text = "LaneIndex r0.x =\nAnd r0.y = r0.x, 1\nMultiplyAddInt r0.z = r0.y, 7, 3\n"
                           "AddInt r0.w = r0.y, 1\nShiftLeft r0.x = r0.x, 2\nMove r4 = 0\nMove r1 = 0\n";
        text += Chance() ? Counting() : "";
        // Or with 0 returns the dword and leaves it as it is, so both ways read the 1 that FaultOf
        // has put there.
        text += Chance() ? "AtomicReturnOr r1.x, u0 = r0.x, 0\n" : "LoadRaw r1.x = r0.x, u0\n";
        for (uint32_t i = 1 + Below(4); i > 0; --i) {
            for (uint32_t way = Below(4); way > 0; --way)
                text += Way();
            text += Chance() ? Waiting() : "";
            text += Chance() ? Counting() : "";
        }
        // The atomic adds r1.x, which shows in memory whether it's still 1. The derivative needs
        // r4.x of neighbours as well, so they must have finished their counting loops. Label #1 is
        // what "Call #1" runs: with r1.x at 1 it returns before the line that clears it.
        return text + Waiting() + Counting() +
               "AtomicAdd u0 = r0.x, r1.x\nIntToFloat r4 = r4\nDerivativeX o0 = r4.x\n" +
               (Below(4) == 0 ? ForNobody() : "") + "Return\nLabel #1\n" + (Chance() ? Waiting() : "") +
               "Move r2.y = r1.x\nReturnConditional.NonZero r2.y\nMove r1.x = 0\nReturn\n";
    }

private:
    // Pixels with an answer don't come to the loop.
    std::string ForNobody()
    {
        // r2.y is 0, so the loop has no end for a pixel that enters it. It comes after the atomic
        // and the derivative, whose results are complete by then.
        return std::string(Chance() ? "ReturnConditional" : "Discard") +
               ".NonZero r1.x\nAnd r2.y = r0.x, 0\nLoop\nBreakConditional.NonZero r2.y\nEndLoop\n";
    }

    // Each way takes a 1 in r1.x and gives back a 1, but through something else: a copy, an
    // indexed array, a predicate, a call, a branch or the rounds of a loop. What depends on memory
    // must be followed through all of these.
    std::string Way()
    {
        constexpr const char* kWays[] = {
            "Move r2.x = r1.x\nMove r1.x = r2.x\n",
            "Move x0[1].x = r1.x\nMove r1.x = x0[1].x\n",
            "Move x0[0].x = 0\nMove x0[1].x = 0\nAnd r2.x = r1.x, 1\nMove x0[r2.x].x = 1\nMove r1.x = "
            "x0[1].x\n",
            "Move x0[0].x = 0\nMove x0[1].x = 1\nAnd r2.x = r1.x, 1\nMove r1.x = x0[r2.x].x\n",
            "CompareInt.Equal p0.x = r1.x, 1\nMove r1.x = 0\n(p0.x) Move r1.x = 1\n",
            "Call #1\n",
            "CompareInt.Equal r2.x = r1.x, 12345678\nReturnConditional.NonZero r2.x\n", // nobody does
            "CompareInt.Equal r2.x = r1.x, 12345678\nDiscard.NonZero r2.x\n",
            "Move r2.x = 0\nIf.NonZero r1.x\nMove r2.x = 1\nEndIf\nMove r1.x = r2.x\n",
            "Move r2.x = 0\nSwitch r1.x\nCase 1\nMove r2.x = 1\nBreak\nDefault\nBreak\nEndSwitch\n"
            "Move r1.x = r2.x\n",
            "Move r2.x = 0\nLoop\nAddInt r2.x = r2.x, 1\nCompareInt.GreaterEqual r2.y = r2.x, r1.x\n"
            "BreakConditional.NonZero r2.y\nEndLoop\nMove r1.x = r2.x\n",
            "CountedLoop r2.x = 0, r0.z, 1\nCompareInt.Equal r2.y = r2.x, r1.x\n"
            "BreakConditional.NonZero r2.y\nEndCountedLoop\nMove r1.x = r2.x\n",
        };
        const std::string way = kWays[Below(std::size(kWays))];
        // Stays set for the rest of the program, as a neighbour without an answer may have ended
        // at this point.
        mayEnd_ |= way.find("12345678") != std::string::npos;
        return way;
    }
    // Ends for 1 only.
    std::string Waiting()
    {
        // In the first loop 1 becomes 2, 4 and 8, which ends it, and the shift by 3 restores 1; a
        // 0 would stay 0 forever. The loop with one round sets its counter back to -1 unless r1.x
        // is 1. The last has an end, but only after a billion rounds.
        constexpr const char* kLoops[] = {
            "Loop\nAnd r2.y = r1.x, 8\nBreakConditional.NonZero r2.y\nShiftLeft r1.x = r1.x, 1\nEndLoop\n"
            "ShiftRightLogical r1.x = r1.x, 3\n",
            "Loop\nCompareInt.Equal r2.y = r1.x, 1\nBreakConditional.NonZero r2.y\nEndLoop\n",
            "CompareInt.NotEqual r2.y = r1.x, 1\nWhileLoop.NonZero r2.y\nCompareInt.NotEqual r2.y = r1.x, 1\n"
            "EndWhileLoop\n",
            "RepeatLoop\nCompareInt.Equal r2.y = r1.x, 1\nEndRepeatLoop.NonZero r2.y\n",
            "CountedLoop r2.x = 0, 1, 1\nCompareInt.NotEqual r2.y = r1.x, 1\nIf.NonZero r2.y\nMove r2.x = "
            "-1\n"
            "EndIf\nEndCountedLoop\n",
            "CountedLoop r2.x = 0, 1000000000, 1\nCompareInt.Equal r2.y = r1.x, 1\n"
            "BreakConditional.NonZero r2.y\nEndCountedLoop\n",
        };
        return kLoops[Below(std::size(kLoops))];
    }
    // As many rounds as the pixel's place says, where r4.x grows by 3 or 10. Neighbours may
    // leave these, too, where they could have ended before.
    std::string Counting()
    {
        // Without a loop, counted stays as it is too, so the expected derivative still fits the
        // text.
        if (mayEnd_)
            return "";
        constexpr const char* kLoops[] = {
            "Loop\nCompareInt.GreaterEqual r3.y = r3.x, r0.z\nBreakConditional.NonZero r3.y\n"
            "AddInt r3.x = r3.x, r0.w\nAddInt r4.x = r4.x, r0.w\nEndLoop\n",
            "Move r3.y = 1\nWhileLoop.NonZero r3.y\nAddInt r3.x = r3.x, r0.w\nAddInt r4.x = r4.x, r0.w\n"
            "CompareInt.Less r3.y = r3.x, r0.z\nEndWhileLoop\n",
            "RepeatLoop\nAddInt r3.x = r3.x, r0.w\nAddInt r4.x = r4.x, r0.w\n"
            "CompareInt.GreaterEqual r3.y = r3.x, r0.z\nEndRepeatLoop.NonZero r3.y\n",
        };
        // An even pixel adds 1 in 3 rounds, an odd one 2 in 5 rounds. So r4.x grows by 3 or 10,
        // and each loop adds 7 to the derivative.
        ++counted;
        return std::string("Move r3 = 0\n") + kLoops[Below(std::size(kLoops))];
    }

    bool mayEnd_ = false; // if memory says so
};

// Returns an empty text if all is well, otherwise what went wrong and the program.
std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    // Bit n covers pixel n. The first two masks leave every other pixel to run for its neighbour
    // only, the last covers just pixels 11 and 16.
    constexpr uint32_t kCovered[] = {0x55555555, 0xAAAAAAAA, 0xDDBBFFED, 0x00010800};
    const uint32_t covered = kCovered[seed % std::size(kCovered)];
    WaitingProgram program(seed);
    const std::string text = program.Text();
    PixelClient client(family);
    client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
    client.program->DeclareTemporaryRegisters(5);
    client.program->DeclareIndexedTemporaryArray(0, 2);
    client.program->DeclareUAVRaw(0, false);
    client.Write(text);
    client.covered = covered;
    if (!client.Compile(nullptr, level))
        return "has no kernel:\n" + text;
    for (unsigned kernel = 0; kernel < 3; ++kernel) {
        if (!client.HasKernel(kernel))
            continue;
        // New memory for each kernel, since the one before has added to it. One dword for each of
        // up to 32 pixels.
        client.units.surfaces[PixelClient::kFirstUAV] = Surface::Buffer(std::vector<uint32_t>(32, 1));
        try {
            // Two counting loops give 6 and 20 in neighbouring pixels, so 14 is expected. A
            // neighbour that left a loop too early changes this number.
            for (const PixelWrite& pixel : client.Run(kernel))
                if (const float is = ColorOf(pixel)[0]; is != 7.0f * static_cast<float>(program.counted))
                    return "kernel " + std::to_string(kernel) + ": " + std::to_string(is) + " for " +
                           std::to_string(program.counted) + " loops\n" + text;
        } catch (const std::exception& error) {
            return "kernel " + std::to_string(kernel) + ": " + error.what() + "\n" + text;
        }
        // Covered pixels have added their 1 once and hold 2. The others must still hold 1,
        // although they ran the same atomic.
        for (uint32_t pixel = 0; pixel < client.width; ++pixel)
            if (client.units.surfaces[PixelClient::kFirstUAV].Dword(pixel) != 1 + (covered >> pixel & 1))
                return "wrong memory of pixel " + std::to_string(pixel) + "\n" + text;
    }
    return "";
}

TEST(OpenGLMemoryAnswers, KeepNobodyInLoops) { ExpectNoFaultsOnFamilies(100, FaultOf); }

} // namespace
} // namespace OXA::TestTools
