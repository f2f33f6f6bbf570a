// Random programs whose loops may never end, with code behind them that nobody gets to. They can't run, but
// have kernels.
#include "frontend/compute_client.h"
#include "frontend/pixel_client.h"
#include "shared/draws.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

// Writes a random program as text from the draws of one seed. Block and Statement call each other
// with falling depth, so the nesting ends, while a loop gets no exit of its own: whether it can be
// left depends on the jumps drawn for its body.
class EndlessProgram : Draws
{
public:
    explicit EndlessProgram(uint32_t seed) : Draws(seed) {}

    std::string Block(uint32_t depth, bool isInLoop = false)
    {
        std::string text;
        for (uint32_t i = Below(5); i > 0; --i)
            text += Statement(depth, isInLoop);
        return text;
    }

private:
    std::string Statement(uint32_t depth, bool isInLoop)
    {
        const uint32_t kind = Below(8);
        if (kind < 3 && depth > 0)
            return Test("If") + Block(depth - 1, isInLoop) +
                   (Chance() ? "Else\n" + Block(depth - 1, isInLoop) : "") + "EndIf\n";
        if (kind == 3)
            return "Loop\n" + (depth > 0 ? Block(depth - 1, true) : "") + "EndLoop\n";
        // Outside a loop this kind falls through to the addition, as an If does at depth 0, so
        // Break and Continue stay inside loops.
        if (kind == 4 && isInLoop)
            return Leave(Chance() ? "Break" : "Continue");
        if (kind == 5)
            return Leave("Return");
        return "AddInt r0.x = r0.x, r1.x\n";
    }
    // The unconditional form leaves whatever follows it in its block unreached.
    std::string Leave(const std::string& jump) { return Chance() ? jump + "\n" : Test(jump + "Conditional"); }
    std::string Test(const std::string& jump)
    {
        return "And r2.x = r0.x, " + std::to_string(1 << Below(8)) + "\n" + jump + ".NonZero r2.x\n";
    }
};

template <class Client>
bool Compiles(RenderCoreFamily family, OPTIMIZER_LEVEL level, const std::string& text)
{
    Client client(family);
    client.program->DeclareTemporaryRegisters(3);
    client.program->DeclareUAVRaw(0, false);
    // The final store gives the arithmetic on r0.x a reader, if control gets this far.
    client.Write("Move r0 = 3\nMove r1 = 5\n" + text + "StoreRaw u0.x = 0, r0.x\n");
    return client.Compile(nullptr, level);
}

struct GroupClient : ComputeClient
{
    // Compiles builds its client from a family alone, so the group size is fixed here.
    explicit GroupClient(RenderCoreFamily family) : ComputeClient(family, {8, 1, 1}) {}
};

TEST(OpenGLEndlessLoops, HaveKernels)
{
    ExpectNoFaultsOnFamilies(
        1000, [](uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level) -> std::string {
            // The text depends on the seed alone, so each family and level gets the same program.
            const std::string text = EndlessProgram(seed).Block(3);
            const bool compiles = seed % 2 ? Compiles<GroupClient>(family, level, text)
                                           : Compiles<PixelClient>(family, level, text);
            return compiles ? "" : "has no kernel:\n" + text;
        });
}

} // namespace
} // namespace OXA::TestTools
