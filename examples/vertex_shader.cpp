// A client of the library, as short as it gets: builds a vertex shader, compiles it for two GPU generations,
// shows what a driver gets, and gives everything back.
#include "il_instruction.h"
#include "opengl.h"

#include <cstdio>
#include <cstring>

using namespace OXA;

namespace {

// The program, in the library's input language:
//
//     position = matrix * vertex;               the matrix is in the constants 0 to 3
//     color = position.z < 0 ? constant4 : vertexColor;
struct Step
{
    // A token, since the comparison of IfLess travels with the opcode.
    SShaderOpcodeToken operation;
    SShaderDestinationRegisterToken destination = {};
    // Two are enough: Dot4 and the compare read two sources, the moves one, and the rest none.
    SShaderSourceRegisterToken sources[2] = {};
};

constexpr SShaderSourceRegisterToken kVertex{ILRegister::Input, 0};
constexpr SShaderSourceRegisterToken kVertexColor{ILRegister::Input, 1};
// The position is gathered in a temporary and not written straight to the output, because the
// later compare has to read its z.
constexpr SShaderSourceRegisterToken kTransformed{ILRegister::Temporary, 0};
// Repeats z in all four channels, so the compare sees the depth whichever channel it looks at.
constexpr SShaderSourceRegisterToken kDepth{ILRegister::Temporary, 0, SShaderSwizzle::ZZZZ};
constexpr SShaderSourceRegisterToken kZero{ILRegister::Immediate, 1}; // until a value is set
constexpr SShaderDestinationRegisterToken kPosition{ILRegister::Output, 0};
constexpr SShaderDestinationRegisterToken kColor{ILRegister::Output, 1};

constexpr SShaderSourceRegisterToken Constant(uint32_t number) { return {ILRegister::Constant, number}; }
// One channel of the matrix product: the dot product of the vertex with the constant that holds
// this row. Four of these steps, with channels X to W and rows 0 to 3, fill temporary 0.
constexpr Step TransformInto(SShaderWriteMask channel, uint32_t row)
{
    return {ILOpcode::Dot4, {ILRegister::Temporary, 0, channel}, {kVertex, Constant(row)}};
}
// Sets the comparison apart from the opcode, which alone doesn't say how the two sources are
// compared.
constexpr SShaderOpcodeToken IfLess()
{
    SShaderOpcodeToken operation = ILOpcode::IfCompareFloat;
    operation.comparison = ILComparison::Less;
    return operation;
}

// A transformed z of -0.5 is less than 0, so the color comes from constant 4; a z of exactly 0
// takes the Else branch and passes on the vertex color. Each branch writes the output, so it has a
// value on either path. IfLess, Else and EndIf must stay paired.
constexpr Step kProgram[] = {
    TransformInto(SShaderWriteMask::X, 0),
    TransformInto(SShaderWriteMask::Y, 1),
    TransformInto(SShaderWriteMask::Z, 2),
    TransformInto(SShaderWriteMask::W, 3),
    {ILOpcode::Move, kPosition, {kTransformed}},
    {IfLess(), {}, {kDepth, kZero}},
    {ILOpcode::Move, kColor, {Constant(4)}},
    {ILOpcode::Else},
    {ILOpcode::Move, kColor, {kVertexColor}},
    {ILOpcode::EndIf},
    {ILOpcode::EndProgram},
};

// Returns a finished program that the caller has to free, or null when it could not be created or
// an instruction was refused.
CVertexShaderIfc* BuildProgram()
{
    CVertexShaderIfc* program = nullptr;
    if (!Ok(CVertexShaderIfc::Create(SHADER_VERSION_TYPE::V4, program)))
        return nullptr;
    program->DeclareInput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    program->DeclareInput(1, SHADER_USAGE::Color, SHADER_MASK::XYZW);
    program->DeclareOutput(0, SHADER_USAGE::Position, 0, SHADER_MASK::XYZW);
    program->DeclareOutput(1, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
    program->DeclareTemporaryRegister(0);
    // Constants 0 to 3 are the rows of the matrix and 4 is the color for negative depths. The
    // bound has to grow with any further constant that kProgram reads.
    for (uint32_t constant = 0; constant < 5; ++constant)
        program->DeclareConstantRegister(constant);

    // The first failure sticks: later steps are no longer added and cannot overwrite it.
    ErrorCode status = ErrorCode::Success;
    for (const Step& step : kProgram) {
        CShaderInstruction instruction;
        instruction.SetHeader(step.operation);
        instruction.SetDestinationRegister(0, step.destination);
        instruction.SetSourceRegister(0, step.sources[0]);
        instruction.SetSourceRegister(1, step.sources[1]);
        if (Ok(status))
            status = program->AddInstruction(instruction);
    }
    if (Ok(status))
        return program;
    // A half-built program never leaves this function, so main has nothing to free when it gets
    // null.
    s_shader* refused = program;
    FreeShaderOpenGL(refused);
    return nullptr;
}

// Native instructions have 16 bytes, or 8 when bit 29 is set.
void PrintKernel(const void* kernel, uint32_t bytes)
{
    const auto* const code = static_cast<const unsigned char*>(kernel);
    // Counts bytes, not instructions, since the two lengths may be mixed in one kernel.
    uint32_t position = 0;
    while (position < bytes) {
        // Copied instead of read through a cast pointer, so the code needs no particular
        // alignment.
        uint32_t words[4] = {};
        std::memcpy(words, code + position, sizeof words);
        if (words[0] == 0)
            break; // room for the hardware to read ahead
        // The shift binds tighter than the &, so this takes bit 29 alone: 0x20000001 gives 1, and
        // the next instruction starts 8 bytes on instead of 16.
        const bool isShort = words[0] >> 29 & 1;
        std::printf("  %4u  %08X %08X", position, words[0], words[1]);
        if (!isShort)
            std::printf(" %08X %08X", words[2], words[3]);
        std::printf("\n");
        position += isShort ? 8 : 16;
    }
}

void PrintRecord(const SCompilerOutputVertexShaderOpenGL_FamA& output)
{
    const SCompilerOutputVertexShader_FamA& core = *output.core;
    std::printf("  kernel               %u bytes\n", core.kernelBytes);
    std::printf("  payload              from register %u, %u bytes of constants, then the vertices\n",
                core.payloadStart, output.driverConstantBytes + output.constantRegisterBytes);
    // The cast makes the argument fit %llX whatever integer type the field has. Bit n stands for
    // constants 2n and 2n + 1, so constants 0 to 4 would show as 7.
    std::printf("  constant registers   pairs %llX\n",
                static_cast<unsigned long long>(output.constantRegisterPairs));
    std::printf("  vertex inputs        %X, read length %u\n", core.common.declaredInputs,
                core.inputReadLength);
    std::printf("  vertex outputs       %u, entry size %u\n", core.outputCount, core.entrySize);
    // The record holds the number of the last thread, counted from 0, hence the + 1: a 63 means up
    // to 64 threads.
    std::printf("  threads              up to %u, with %u bytes of scratch memory\n", core.lastThread + 1,
                core.scratchBytes);
    std::printf("  binding table        %u entries, %u groups of samplers\n", core.bindingTableEntries,
                core.samplerGroups);
}

// Makes a compiler, a shader and a record for one generation and gives all three back before it
// returns. The program is only borrowed, so main can use it for the next platform.
bool CompileFor(const char* name, const PLATFORM_STR& platform, CVertexShaderIfc* program)
{
    const SBindingTableLayout layout = {}; // the program uses no textures or buffers
    const _SOxaAdapterInfo adapter = {};
    void* compiler = nullptr;
    void* shader = nullptr;
    SCompilerOutputVertexShaderOpenGL_FamA* output = nullptr;
    // Stops at the first call that fails, so the record is read below only after a complete
    // compile. The null stands in place of a compile state, which this client doesn't supply.
    const bool isCompiled = CreateShaderCompilerOpenGL(&platform, &layout, &adapter, compiler) &&
                            CreateVertexShaderOpenGL(program, nullptr, compiler, shader) &&
                            CompileVertexShaderOpenGL(shader, OPTIMIZER_LEVEL::Default, nullptr, output);
    std::printf("%s%s\n", name, isCompiled ? "" : ": failed");
    if (isCompiled) {
        PrintKernel(output->core->kernel, output->core->kernelBytes);
        PrintRecord(*output);
    }
    // Also reached after a failure, with whatever was made until then. The kernel printed above is
    // reached through the record, so the record must not go before the printing is done.
    DeleteCompilerOutputVertexShaderOpenGL(output);
    DeleteVertexShaderOpenGL(shader);
    DeleteShaderCompilerOpenGL(compiler);
    return isCompiled;
}

} // namespace

int main()
{
    CVertexShaderIfc* const program = BuildProgram();
    if (!program)
        return 1;
    PLATFORM_STR famA = {};
    famA.renderCore = RenderCoreFamily::FamA;
    famA.product = ProductFamily::Product13;
    PLATFORM_STR famB = {};
    famB.renderCore = RenderCoreFamily::FamB;
    famB.product = ProductFamily::KRT;
    // FamB is tried only when FamA succeeded, and the exit code is 0 only when both did.
    const bool areCompiled = CompileFor("FamA", famA, program) && CompileFor("FamB", famB, program);
    s_shader* finished = program;
    FreeShaderOpenGL(finished);
    return areCompiled ? 0 : 1;
}
