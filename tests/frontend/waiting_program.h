// Random pixel shaders with loops that follow from what memory answers, which it doesn't for pixels without
// an effect: those that run for their neighbours only, and discarded ones. These must leave such loops, and
// stay in all others as long as the program says, for derivatives behind them. Some programs have no memory:
// their discarded pixels are those without an answer.
#pragma once

#include "frontend/pixel_threads.h"
#include "shared/draws.h"

#include <cstring>
#include <sstream>
#include <string>

namespace OXA::TestTools {

// What clients have to declare: o0, r0 to r5, the view u0 of raw memory, if there is any, and x0 with two
// elements where the text may have more than bytecode.
class WaitingProgram : Draws
{
public:
    WaitingProgram(uint32_t seed, bool isBytecode)
        : Draws(seed), covered_(kCovered[seed % std::size(kCovered)]), isBytecode_(isBytecode)
    {
    }

    uint32_t Covered() const { return covered_; }
    bool HasMemory() const { return hasMemory_; }
    // Of the view. Each pixel has a 1, and behind these stands one for an open lock.
    static Surface Memory()
    {
        std::vector<uint32_t> dwords(kLock + 1, 1);
        dwords.resize(dwords.size() + 1);
        return Surface::Buffer(dwords);
    }

    // Begins with the pixel's number in r0.x. For pixels with an answer, r1.x is 1 all the time. What
    // derivatives show is in r4.x.
    std::string Text()
    {
        const uint32_t side = Below(2); // of squares, which loses pixels
        std::string text = "And r0.y = r0.x, 1\nMultiplyAddInt r0.z = r0.y, 7, 3\nAddInt r0.w = r0.y, 1\n"
                           "And r5.w = r0.x, 5\nCompareInt.Equal r5.w = r5.w, " +
                           std::to_string(4 + side) +
                           "\nShiftLeft r0.x = r0.x, 2\n"
                           "AddInt r5.z = r5.w, 1\nMove r4 = 0\nMove r1 = 0\n";
        if (!hasMemory_ || Chance()) {
            discarded_ = 0x50505050 << side;
            text += kDiscard;
        }
        text += Chance() ? Counting() : "";
        text += Chance() ? "AtomicReturnOr r1.x, u0 = r0.x, 0\n" : "LoadRaw r1.x = r0.x, u0\n";
        for (uint32_t i = 1 + Below(4); i > 0; --i) {
            for (uint32_t way = Below(4); way > 0; --way)
                text += Chance(4) ? Call() : Way();
            text += Chance() ? Waiting() : "";
            text += Chance() ? Counting() : "";
        }
        text += Waiting() + Counting() + (Chance() ? StraightEnd() : "") +
                "AtomicAdd u0 = r0.x, r1.x\nIntToFloat r4 = r4\nDerivativeX o0 = r4.x\n" +
                (Below(4) == 0 ? ForNobody() : "") + "Return\nLabel #1\n" +
                (discarded_ != 0 && Chance() ? kDiscard : "") + (countsInCalls_ ? CountingLoop() : "") +
                (Chance() ? Waiting() : "") +
                "Move r2.y = r1.x\nReturnConditional.NonZero r2.y\nMove r1.x = 0\nReturn\nLabel #2\n" +
                kDiscardOfNobody + "Return\n";
        return hasMemory_ ? text : WithoutMemory(text);
    }

    // In what a kernel for so many pixels has left.
    std::string FindFault(uint32_t width, const std::vector<PixelWrite>& pixels, const Surface& memory) const
    {
        const uint32_t alive = covered_ & ~discarded_ & static_cast<uint32_t>((uint64_t{1} << width) - 1);
        uint32_t written = 0;
        for (const PixelWrite& pixel : pixels) {
            written |= 1u << pixel.pixel;
            if (const float is = ColorOf(pixel)[0]; is != 7.0f * static_cast<float>(counted_))
                return std::to_string(is) + " for " + std::to_string(counted_) + " loops";
        }
        if (written != (endsInDiscard_ ? 0 : alive))
            return "wrote the pixels " + std::to_string(written);
        const uint32_t added = hasMemory_ ? alive : 0;
        for (uint32_t pixel = 0; pixel < 32; ++pixel)
            if (memory.Dword(pixel) != 1 + (added >> pixel & 1))
                return "wrong memory of pixel " + std::to_string(pixel);
        return memory.Dword(kLock) == 1 ? "" : "left the lock closed";
    }

private:
    static constexpr uint32_t kCovered[] = {0x55555555, 0xAAAAAAAA, 0xDDBBFFED, 0x00010800};
    static constexpr uint32_t kLock = 32; // a counter stands behind it
    static constexpr const char* kDiscard = "Discard.NonZero r5.w\n";
    static constexpr const char* kDiscardOfNobody =
        "CompareInt.Equal r2.x = r1.x, 12345678\nDiscard.NonZero r2.x\n";

    // What would ask it takes r5.z, which is 1 for all but discarded pixels.
    static std::string WithoutMemory(const std::string& text)
    {
        std::istringstream lines(text);
        std::string result;
        for (std::string line; std::getline(lines, line);) {
            const size_t answer = line.find(" r"), view = line.find("u0");
            if (view == std::string::npos)
                result += line + "\n";
            else if (answer < view)
                result += "Move" + line.substr(answer, std::strlen(" r0.x")) + " = r5.z\n";
        }
        return result;
    }

    // Many instructions behind a discard, none of which is a branch. Their number is even, which leaves r4 as
    // it was.
    static std::string StraightEnd()
    {
        std::string text = kDiscardOfNobody;
        for (uint32_t i = 0; i < 10; ++i)
            text += "ExclusiveOr r4 = r4, r0.x\n";
        return text;
    }

    // Pixels with an answer don't come to the loop.
    std::string ForNobody()
    {
        endsInDiscard_ = Chance();
        return std::string(endsInDiscard_ ? "Discard" : "ReturnConditional") +
               ".NonZero r1.x\nAnd r2.y = r0.x, 0\nLoop\nBreakConditional.NonZero r2.y\nEndLoop\n";
    }

    template <size_t count>
    const char* AnyOf(const char* const (&texts)[count], size_t ofBytecode)
    {
        return texts[Below(static_cast<uint32_t>(isBytecode_ ? ofBytecode : count))];
    }

    std::string Way()
    {
        constexpr const char* kWays[] = {
            "Move r2.x = r1.x\nMove r1.x = r2.x\n",
            "CompareInt.Equal r2.x = r1.x, 12345678\nReturnConditional.NonZero r2.x\n", // nobody does
            kDiscardOfNobody,
            "Move r2.x = 0\nIf.NonZero r1.x\nMove r2.x = 1\nEndIf\nMove r1.x = r2.x\n",
            "Move r2.x = 0\nSwitch r1.x\nCase 1\nMove r2.x = 1\nBreak\nDefault\nBreak\nEndSwitch\n"
            "Move r1.x = r2.x\n",
            "Move r2.x = 0\nLoop\nAddInt r2.x = r2.x, 1\nCompareInt.GreaterEqual r2.y = r2.x, r1.x\n"
            "BreakConditional.NonZero r2.y\nEndLoop\nMove r1.x = r2.x\n",
            // Bytecode has no such ways.
            "Move x0[1].x = r1.x\nMove r1.x = x0[1].x\n",
            "Move x0[0].x = 0\nMove x0[1].x = 0\nAnd r2.x = r1.x, 1\nMove x0[r2.x].x = 1\nMove r1.x = "
            "x0[1].x\n",
            "Move x0[0].x = 0\nMove x0[1].x = 1\nAnd r2.x = r1.x, 1\nMove r1.x = x0[r2.x].x\n",
            "CompareInt.Equal p0.x = r1.x, 1\nMove r1.x = 0\n(p0.x) Move r1.x = 1\n",
            "CountedLoop r2.x = 0, r0.z, 1\nCompareInt.Equal r2.y = r2.x, r1.x\n"
            "BreakConditional.NonZero r2.y\nEndCountedLoop\nMove r1.x = r2.x\n",
        };
        return AnyOf(kWays, 6);
    }
    // Of all pixels or, where the function counts no loop, of some.
    std::string Call()
    {
        if (countsInCalls_) {
            ++counted_;
            return "Call #1\n";
        }
        return "And r2.x = r0.x, " + std::to_string(4 << Below(3)) + "\nIf.NonZero r2.x\n" +
               (Chance() ? "Call #2\n" : "") + "Call #1\n" + (Chance() ? "Call #2\n" : "") + "EndIf\n";
    }
    // Ends for 1 only.
    std::string Waiting()
    {
        constexpr const char* kLoops[] = {
            "Loop\nAnd r2.y = r1.x, 8\nBreakConditional.NonZero r2.y\nShiftLeft r1.x = r1.x, 1\nEndLoop\n"
            "ShiftRightLogical r1.x = r1.x, 3\n",
            "Loop\nCompareInt.Equal r2.y = r1.x, 1\nBreakConditional.NonZero r2.y\nEndLoop\n",
            "Loop\nAtomicReturnOr r2.x, u0 = r0.x, 0\nIf.NonZero r2.x\nBreak\nEndIf\nEndLoop\n",
            // Bytecode has no such loops.
            "CompareInt.NotEqual r2.y = r1.x, 1\nWhileLoop.NonZero r2.y\nCompareInt.NotEqual r2.y = r1.x, 1\n"
            "EndWhileLoop\n",
            "RepeatLoop\nCompareInt.Equal r2.y = r1.x, 1\nEndRepeatLoop.NonZero r2.y\n",
            "CountedLoop r2.x = 0, 1, 1\nCompareInt.NotEqual r2.y = r1.x, 1\nIf.NonZero r2.y\nMove r2.x = "
            "-1\n"
            "EndIf\nEndCountedLoop\n",
            "CountedLoop r2.x = 0, 1000000000, 1\nCompareInt.Equal r2.y = r1.x, 1\n"
            "BreakConditional.NonZero r2.y\nEndCountedLoop\n",
        };
        switch (Below(6)) {
        case 0:
            return Locking();
        case 1: // as many rounds as the pixel's place says
            return "Move r5.x = 0\nLoop\n" + Waiting() + (discarded_ != 0 && Chance() ? kDiscard : "") +
                   "AddInt r5.x = r5.x, 1\nCompareInt.GreaterEqual r5.y = r5.x, r0.z\n"
                   "BreakConditional.NonZero r5.y\nEndLoop\n";
        default:
            return AnyOf(kLoops, 3);
        }
    }
    // One pixel after the other finds the lock open.
    static std::string Locking()
    {
        return "Move r2 = 0\nLoop\nAtomicReturnExchange r2.x, u0 = 128, 0\nIf.NonZero r2.x\nAtomicAdd u0 = "
               "132, 1\n"
               "AtomicOr u0 = 128, 1\nMove r2.y = 1\nEndIf\nBreakConditional.NonZero r2.y\nEndLoop\n";
    }
    // As many rounds as the pixel's place says, where r4.x grows by 3 or 10.
    std::string Counting()
    {
        ++counted_;
        return CountingLoop();
    }
    std::string CountingLoop()
    {
        constexpr const char* kLoops[] = {
            "Loop\nCompareInt.GreaterEqual r3.y = r3.x, r0.z\nBreakConditional.NonZero r3.y\n"
            "AddInt r3.x = r3.x, r0.w\nAddInt r4.x = r4.x, r0.w\nEndLoop\n",
            "Loop\nAddInt r3.x = r3.x, r0.w\nAtomicReturnAdd r3.z, u0 = 132, 1\nAddInt r4.x = r4.x, r0.w\n"
            "CompareInt.GreaterEqual r3.y = r3.x, r0.z\nBreakConditional.NonZero r3.y\nEndLoop\n",
            // Bytecode has no such loops.
            "Move r3.y = 1\nWhileLoop.NonZero r3.y\nAddInt r3.x = r3.x, r0.w\nAddInt r4.x = r4.x, r0.w\n"
            "CompareInt.Less r3.y = r3.x, r0.z\nEndWhileLoop\n",
            "RepeatLoop\nAddInt r3.x = r3.x, r0.w\nAddInt r4.x = r4.x, r0.w\n"
            "CompareInt.GreaterEqual r3.y = r3.x, r0.z\nEndRepeatLoop.NonZero r3.y\n",
        };
        constexpr const char* kWaits[] = {
            "Loop\nAtomicReturnOr r3.z, u0 = r0.x, 0\nBreakConditional.NonZero r3.z\nEndLoop\n",
            "AtomicReturnOr r3.z, u0 = r0.x, 0\nLoop\nBreakConditional.NonZero r3.z\nEndLoop\n",
        };
        std::string loop = AnyOf(kLoops, 2);
        const uint32_t most =
            loop.find("u0") == std::string::npos ? 900 : 490; // rounds that derivatives survive
        if (isBytecode_ && discarded_ != 0 && Chance(4))      // OpenGL's would leave the loop
            loop.insert(loop.find("AddInt r4.x"), kDiscard);
        if (hasMemory_ && Chance())
            loop.insert(loop.find("AddInt r4.x"), AnyOf(kWaits, 2));
        else if (Chance(4))
            return "Move r3 = -" + std::to_string(most) + "\n" + loop;
        return "Move r3 = 0\n" + loop;
    }

    const uint32_t covered_;
    const bool isBytecode_, countsInCalls_ = Chance(), hasMemory_ = Below(4) != 0;
    uint32_t discarded_ = 0;
    bool endsInDiscard_ = false; // of all pixels
    uint32_t counted_ = 0;       // loops that don't wait
};

} // namespace OXA::TestTools
