// Geometry shaders that read triangles, and threads that run them.
#pragma once

#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"
#include "frontend/geometry_thread.h"

namespace OXA::TestTools {

constexpr uint32_t kPoints = 1, kTriangle = 3, kTriangleStrip = 5; // as bytecode has them
constexpr uint32_t kIfNotZero = 1 << 18;

// Reads the position of a triangle's corners, and emits up to so many vertices with a position.
inline BytecodeProgram BeginGeometry(uint32_t topology, uint32_t vertices)
{
    BytecodeProgram program(ProgramType::Geometry);
    program.Add(Opcode::DclInputSiv, {MakeOperand(OperandType::Input, Mask(15), {3u, 0u})},
                {.words = {kPosition}});
    program.Add(Opcode::DclGsInputPrimitive, {}, {.controls = kTriangle << 11});
    program.Add(Opcode::DclGsOutputPrimitiveTopology, {}, {.controls = topology << 11});
    program.Add(Opcode::DclOutputSiv, {Masked(OperandType::Output, 0, 15)}, {.words = {kPosition}});
    program.Add(Opcode::DclMaxOutputVertexCount, {}, {.words = {vertices}});
    return program;
}

inline std::vector<Vec4> ConstantsFor(const Direct3DClient& client, const SCompilerOutputCommon& output)
{
    const std::vector<float> values = client.GatheredConstants(output);
    std::vector<Vec4> rows;
    for (size_t i = 0; i < values.size(); i += 4)
        rows.push_back({values[i], values[i + 1], values[i + 2], values[i + 3]});
    return rows;
}

struct GeometryCompile
{
    Direct3DClient& client;
    BytecodeProgram& program;
    uint32_t vertices = 3; // of an input primitive
    OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default;
    const SD3D10SignatureSet* signatures = nullptr;
    bool hasStreamOutput = false; // of an interface with short records
};

// Calls the body with a thread that is ready to run the kernel.
template <class Body>
void RunProgram(const GeometryCompile& compile, const Body& body)
{
    const auto& [client, program, vertices, level, signatures, hasStreamOutput] = compile;
    const SD3D10StreamOutput record = {program.Tokens(), nullptr, 0, 0};
    SCompilerOutputCommon* output = nullptr;
    ASSERT_TRUE(hasStreamOutput
                    ? client.functions.compileGeometryShaderWithStreamOutput(
                          client.compiler, &record, signatures, nullptr, level, &output)
                    : client.functions.compileGeometryShader(client.compiler, program.Tokens(), signatures,
                                                             nullptr, level, &output));
    GeometryThread thread(client.family, *reinterpret_cast<const SCompilerOutputGeometryShader_FamA*>(output),
                          vertices);
    thread.constants = ConstantsFor(client, *output);
    body(thread);
    client.functions.deleteGeometryOutput(&output);
}

} // namespace OXA::TestTools
