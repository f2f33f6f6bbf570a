// Programs that want some of their floats in 16 bits only. Numbers stay small and operations smooth, so that
// what is rounded hardly shows.
#include "passes/random_arithmetic.h"
#include "passes/transform/agree_on_precision.h"
#include "passes/transform/lower_precision.h"
#include "passes/transform/use_halves.h"
#include "shared/draws.h"
#include "shared/program_of_path.h"
#include "shared/random_programs.h"

namespace OXA {
namespace {

using TestTools::ProgramOfPath;

// Checks that passes which move floats to 16 bits keep the results of random shaders. A generator
// writes each program twice from one seed, with and without marks that ask for 16 bits, and an
// interpreter with made-up texels runs both. The unmarked program gives the expected numbers,
// while the marked one goes through three passes in a fixed order and is run again after each. The
// generator gathers its text and names as it goes, so one object serves for one program.
class RandomColors : TestTools::Draws
{
public:
    // The same program comes with and without its wishes.
    RandomColors(uint32_t seed, bool hasWishes) : Draws(seed), hasWishes_(hasWishes) {}

    std::string Program(uint32_t length)
    {
        Line("ChannelIndex r1");
        Line("ScalarU32ToF32 r2 = r1");
        Line("ScalarMultiply r3:f32 = r2, 0.125");
        Line("ScalarAdd r4:f32 = r3, -0.5");
        // The flag comes from r2, which never carries a wish and is no random source. Rounding
        // therefore cannot send a channel another way, here or in a ScalarSelect.
        Line("ScalarCompare ; r5 = r2, 5.0 {less}");
        Line("Sample r10..13 = r3, r4");
        Line("RegisterSplit r6, r7, r8, r9 = r10..13");
        for (const char* component : {"r6", "r7", "r8", "r9"})
            Define("ScalarMove", component);
        for (uint32_t i = 0; i < length; ++i)
            Operate();
        Line("If = L1, L1; r5");
        // There is at least one operation inside the branch, so the phi below joins two different
        // names.
        const uint32_t before = Newest(), common = values_.size();
        for (uint32_t i = 0; i < 1 + length / 4; ++i)
            Operate();
        const uint32_t inside = Newest();
        // Values from inside the branch are missing for channels that skipped it, so later code
        // may reach them only through the phi. The names themselves are not used again.
        values_.resize(common);
        text_ += "L1: \n EndIf = L2 \n L2: \n";
        Define("Phi", "r" + std::to_string(before) + ", r" + std::to_string(inside));
        for (uint32_t i = 0; i < length / 2; ++i)
            Operate();
        std::string colors = Value();
        for (uint32_t i = 1; i < 4; ++i)
            colors += ", " + (Below(4) ? Value() : "0.5");
        Line("RenderTargetWriteNarrow r50..53 = " + colors);
        // The newest value is also kept as a whole float, so the comparison does not rest on the
        // colors alone.
        Line("ScalarMove r99:f32 = r" + std::to_string(Newest()));
        Line("KeepAlive = r99");
        return text_;
    }

private:
    void Line(const std::string& line) { text_ += line + "\n"; }
    uint32_t Newest() const { return values_.back(); }
    // The draw comes first, whether or not wishes are wanted. Swapping the two conditions would
    // skip draws in the plain program, and the two would no longer match.
    std::string Wish() { return Below(3) && hasWishes_ ? "/word" : ""; }

    std::string Value()
    {
        const auto count = static_cast<uint32_t>(values_.size());
        // Two times in three this is one of the newest four, which makes long chains of dependent
        // operations. With six values that means index 2 to 5, otherwise 0 to 5.
        const uint32_t value = values_[Below(3) ? count - 1 - Below(std::min(count, 4u)) : Below(count)];
        const std::string sign = Below(5) ? "" : "-";
        return sign + "r" + std::to_string(value) + Wish();
    }
    void Define(const std::string& opcode, const std::string& sources)
    {
        values_.push_back(++names_);
        Line(opcode + " r" + std::to_string(names_) + ":f32" + Wish() + " = " + sources);
    }
    void Operate()
    {
        static constexpr const char* kNumbers[] = {"0.5", "0.1", "-0.25", "1.0"};
        const std::string a = Value(), b = Below(4) ? Value() : kNumbers[Below(4)];
        switch (Below(6)) {
        case 0:
            return Define("ScalarMove", a);
        case 1:
            return Define("ScalarMaximum", a + ", " + b);
        case 2:
            return Define("ScalarMinimum", a + ", " + b);
        case 3:
            return Define("ScalarSelect", a + ", " + b + "; r5");
        default:
            // Two cases of six end here. With eight channels all inputs lie between -1 and 1, and
            // neither products nor the other operations leave that range.
            return Define("ScalarMultiply", a + ", " + b);
        }
    }

    const bool hasWishes_;
    std::string text_;
    std::vector<uint32_t> values_ = {3, 4};
    uint32_t names_ = 100;
};

// Texels are halves where somebody asks for them.
std::string ColorsOf(const CIRProgram& program)
{
    const auto texel = [](uint32_t component, uint32_t channel) {
        return std::bit_cast<uint32_t>(0.3f + 0.07f * static_cast<float>(channel) -
                                       0.2f * static_cast<float>(component));
    };
    TestTools::IRInterpreter interpreter(program);
    interpreter.memory = [&](const CIRInstruction& read, uint32_t element) {
        // Each component takes eight elements of 32 bits. Unpacked, an element is one channel;
        // packed, it holds two, the lower channel in the low bits. Element 9 is component 1, place
        // 1, and so channels 2 and 3. Places 4 to 7 are then left over and read as 0.
        const uint32_t component = element / 8, place = element % 8;
        if (!read.Destination(0).IsPacked())
            return texel(component, place);
        return place >= 4 ? 0
                          : NearestHalf(texel(component, 2 * place)) |
                                uint32_t{NearestHalf(texel(component, 2 * place + 1))} << 16;
    };
    return interpreter.Run();
}

TEST(RandomHalves, LookLikeWholeFloats)
{
    // Rounding a number below 1 to a half moves it by 1/4096 at most, so this leaves room for
    // errors that add up over several operations.
    constexpr float kTolerance = 0.01f;
    const TestTools::Seeds programs(2000);
    uint32_t changed = 0;
    for (const uint32_t seed : programs) {
        SCOPED_TRACE(seed);
        const uint32_t length = 2 + seed % 10;
        const RenderCoreFamily family = seed % 3 ? RenderCoreFamily::FamD : RenderCoreFamily::FamC;
        const ProgramOfPath whole(RandomColors(seed, false).Program(length), false, family);
        const ProgramOfPath program(RandomColors(seed, true).Program(length), false, family);
        ASSERT_TRUE(Ok(whole.status) && Ok(program.status));
        ForEachBlock(*program, [](CBasicBlock& block) {
            for (CIRInstruction& ir : block.Instructions())
                ir.width = 8; // phis have no other in a text
        });
        const std::string expected = ColorsOf(*whole);
        ASSERT_TRUE(Ok(RunPass<CAgreeOnPrecisionPass>(*program)));
        // Passes change the program in place, so its text is taken after each one to show in a
        // failure which step went wrong.
        const std::string agreed = TestTools::ToText(program.Graph());
        TestTools::ExpectSameNumbers(ColorsOf(*program), expected, kTolerance);

        ASSERT_TRUE(Ok(RunPass<CLowerPrecisionPass>(*program)));
        const std::string lowered = TestTools::ToText(program.Graph());
        const std::string before = ColorsOf(*program);
        TestTools::ExpectSameNumbers(before, expected, kTolerance);
        ASSERT_TRUE(Ok(RunPass<CUseHalvesPass>(*program)));
        TestTools::ExpectTrueChains(*program);
        // Compared exactly, and with the run just before: the rounding has been settled by then,
        // and this pass may not change any number.
        EXPECT_EQ(ColorsOf(*program), before);
        const std::string after = TestTools::ToText(program.Graph());
        changed += after != lowered;
        if (HasFailure())
            ADD_FAILURE() << expected << before << agreed << lowered << after;
    }
    // More than one program in twenty must come out different, or the checks above would also pass
    // with a last pass that does nothing.
    EXPECT_GT(changed * 20, programs.Count());
}

} // namespace
} // namespace OXA
