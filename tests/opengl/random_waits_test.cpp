// Random pixel shaders that wait for memory's answers: waiting_program.h.
#include "frontend/pixel_client.h"
#include "frontend/waiting_program.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    WaitingProgram program(seed, false);
    const std::string text = "LaneIndex r0.x =\n" + program.Text();
    PixelClient client(family);
    client.program->DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
    client.program->DeclareTemporaryRegisters(6);
    client.program->DeclareIndexedTemporaryArray(0, 2);
    if (program.HasMemory())
        client.program->DeclareUAVRaw(0, false);
    client.Write(text);
    client.covered = program.Covered();
    if (!client.Compile(nullptr, level))
        return "has no kernel:\n" + text;
    Surface& memory = client.units.surfaces[PixelClient::kFirstUAV];
    // Up to three kernels are tried. One that doesn't exist is no fault, as long as Compile
    // succeeded.
    for (unsigned kernel = 0; kernel < 3; ++kernel) {
        if (!client.HasKernel(kernel))
            continue;
        // Kernels may write to the memory, so each starts with the same contents and is checked on
        // what it alone left there.
        memory = WaitingProgram::Memory();
        std::string fault;
        // An exception from the run is turned into a fault, so that it is reported with the
        // kernel's number and the program's text instead of ending the test without them.
        try {
            const std::vector<PixelWrite> pixels = client.Run(kernel);
            fault = program.FindFault(client.width, pixels, memory);
        } catch (const std::exception& error) {
            fault = error.what();
        }
        if (!fault.empty())
            return "kernel " + std::to_string(kernel) + ": " + fault + "\n" + text;
    }
    return "";
}

TEST(OpenGLRandomWaits, KeepNobodyInLoops) { ExpectNoFaultsOnFamilies(50, FaultOf); }

} // namespace
} // namespace OXA::TestTools
