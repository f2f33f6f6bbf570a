// Random pixel shaders that wait for memory's answers: waiting_program.h.
#include "frontend/bytecode_text.h"
#include "frontend/direct3d_client.h"
#include "frontend/waiting_program.h"
#include "shared/random_programs.h"

namespace OXA::TestTools {
namespace {

using enum OperandType;

constexpr uint32_t kPlace = 0; // an input

// The number of a pixel follows from its place.
BytecodeProgram ProgramOf(const std::string& text, bool hasMemory)
{
    BytecodeProgram code(ProgramType::Pixel);
    if (hasMemory)
        code.Add(Opcode::DclUavRaw, {MakeOperand(UnorderedAccessView, 0, {0})});
    code.Add(Opcode::DclInputPsSiv, {Masked(Input, kPlace, 3)}, {4 << 11, {}, {kPosition}})
        .Add(Opcode::DclOutput, {Masked(Output, 0)})
        .Add(Opcode::DclTemps, {}, {.words = {6}})
        .Add(Opcode::FToU, {Masked(Temp, 1, 3), Swizzled(Input, kPlace)});
    static_assert(PixelThreads::kFirstX % 2 == 0 && PixelThreads::kFirstY % 2 == 0);
    AddText(code, "AddInt r0.x = r1.x, -" + std::to_string(PixelThreads::kFirstX) +
                      "\nAnd r0.x = r0.x, -2\nAnd r1.xy = r1.xy, 1\nAddInt r0.x = r0.x, r1.y\n"
                      "ShiftLeft r0.x = r0.x, 1\nAddInt r0.x = r0.x, r1.x\n" +
                      text);
    return code;
}

std::string FaultOf(uint32_t seed, RenderCoreFamily family, OPTIMIZER_LEVEL level)
{
    WaitingProgram program(seed, true);
    const std::string text = program.Text();
    Direct3DClient client(family);
    client.compiler->hardware.executionUnits = 5; // threads for 32 pixels are worth it
    SCompilerOutputCommon* output = nullptr;
    SPixelOutputExtension* extension = nullptr;
    const SD3D10PixelByteTest* byteTest = nullptr;
    if (!client.functions.compilePixelShader(client.compiler, ProgramOf(text, program.HasMemory()).Tokens(),
                                             nullptr, nullptr, level, SIMD_LEVEL::All, &byteTest, &output,
                                             &extension))
        return "has no kernel:\n" + text;
    const auto& record = *reinterpret_cast<const SCompilerOutputPixelShader_FamA*>(output);
    std::string fault;
    for (uint32_t kernel = 0; kernel < 3 && fault.empty(); ++kernel) {
        if (!record.code.isPresent[kernel])
            continue;
        PixelThreads threads(family);
        threads.NoteAttribute(kPlace, false);
        threads.covered = program.Covered();
        Surface& memory = threads.units.surfaces[kFirstView] = WaitingProgram::Memory();
        try {
            const std::vector<PixelWrite> pixels =
                threads.Run(record, kernel, RowsOf(client.GatheredConstants(record.common)));
            fault = program.FindFault(threads.width, pixels, memory);
        } catch (const std::exception& error) {
            fault = error.what();
        }
        if (!fault.empty())
            fault = "kernel " + std::to_string(kernel) + ": " + fault + "\n" + text;
    }
    client.functions.deletePixelOutput(&output, &extension);
    return fault;
}

TEST(Direct3DRandomWaits, KeepNobodyInLoops) { ExpectNoFaultsOnFamilies(20, FaultOf); }

} // namespace
} // namespace OXA::TestTools
