// A vertex and a pixel shader that belong together, and the table of what a driver binds for both. The table
// is made from the records of their compiles, and from the layout of binding tables that the driver chose.
#pragma once

#include "il_instruction.h"
#include "opengl.h"

#include <bit>
#include <initializer_list>
#include <vector>

namespace Triangle {

using namespace OXA;

// Registers that both shaders call by the same numbers. Number 2 stays free on purpose.
constexpr uint32_t kPosition = 0, kPlace = 1, kColor = 3;
constexpr uint32_t kTexture = 2, kSampler = 1;

inline void Add(ErrorCode& status, CShaderIfc& program, ILOpcode opcode,
                const SShaderDestinationRegisterToken& to = {},
                std::initializer_list<SShaderSourceRegisterToken> from = {})
{
    CShaderInstruction instruction;
    instruction.SetHeader(opcode);
    instruction.SetDestinationRegister(0, to);
    uint32_t source = 0;
    for (const SShaderSourceRegisterToken& token : from)
        instruction.SetSourceRegister(source++, token);
    if (Ok(status))
        status = program.AddInstruction(instruction);
}

// position = vertex * constant0 + constant5; the rest goes on to the pixels.
inline ErrorCode Fill(CVertexShaderIfc& program)
{
    for (const uint32_t reg : {kPosition, kPlace, kColor}) {
        program.DeclareInput(reg, SHADER_USAGE::None, SHADER_MASK::XYZW);
        program.DeclareOutput(reg,
                              reg == kPosition ? SHADER_USAGE::Position : SHADER_USAGE::TextureCoordinate,
                              reg, SHADER_MASK::XYZW);
    }
    program.DeclareConstantRegister(0);
    program.DeclareConstantRegister(5);
    ErrorCode status = ErrorCode::Success;
    Add(status, program, ILOpcode::MultiplyAddFloat, {ILRegister::Output, kPosition},
        {{ILRegister::Input, kPosition}, {ILRegister::Constant, 0}, {ILRegister::Constant, 5}});
    for (const uint32_t reg : {kPlace, kColor})
        Add(status, program, ILOpcode::Move, {ILRegister::Output, reg}, {{ILRegister::Input, reg}});
    Add(status, program, ILOpcode::EndProgram);
    return status;
}

// color = texture2(place) * color + constant3
inline ErrorCode Fill(CPixelShaderIfc& program)
{
    for (const uint32_t reg : {kPlace, kColor})
        program.DeclareInput(reg, SHADER_USAGE::TextureCoordinate, reg, SHADER_MASK::XYZW,
                             SHADER_INTERPOLATION_MODE::Linear);
    program.DeclareOutput(0, SHADER_USAGE::Color, 0, SHADER_MASK::XYZW);
    program.DeclareTemporaryRegister(0);
    program.DeclareConstantRegister(3);
    program.DeclareResource(kTexture, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
    program.DeclareSampler(kSampler, SHADER_SAMPLER_TYPE::Default);
    ErrorCode status = ErrorCode::Success;
    Add(status, program, ILOpcode::Sample, {ILRegister::Temporary, 0},
        {{ILRegister::Input, kPlace}, {ILRegister::Resource, kTexture}, {ILRegister::Sampler, kSampler}});
    Add(status, program, ILOpcode::MultiplyAddFloat, {ILRegister::Output, 0},
        {{ILRegister::Temporary, 0}, {ILRegister::Input, kColor}, {ILRegister::Constant, 3}});
    Add(status, program, ILOpcode::EndProgram);
    return status;
}

// What the pixel shader doesn't read gets no row among the vertex's data.
inline SCompilerInputStateVertexShaderOpenGL StateFor(const SCompilerOutputCommon& pixel)
{
    SCompilerInputStateVertexShaderOpenGL state;
    state.common.readOutputs = pixel.declaredInputs;
    for (int i = 0; i < std::popcount(pixel.declaredInputs); ++i)
        state.common.readOutputChannels[i] = 0b1111;
    return state;
}

struct Binding
{
    enum class Kind
    {
        VertexInput,    // a row of 16 bytes that is fetched for the vertex
        VertexConstant, // a byte of the vertex shader's constants
        Attribute,      // of the pixel shader: the row among the vertex's data that it comes from
        PixelConstant,  // a byte of the pixel shader's constants
        Texture,        // an entry of the pixel shader's binding table
        Sampler,        // a sampler state
        Target,         // an entry of the pixel shader's binding table
    };
    Kind kind;
    uint32_t number; // of the program's register
    uint32_t place;
};

template <class Visit>
void ForEachBit(uint64_t bits, Visit visit)
{
    for (uint32_t place = 0; bits != 0; bits &= bits - 1)
        visit(static_cast<uint32_t>(std::countr_zero(bits)), place++);
}

// The records are those of any generation. The programs must be like those above: the position is output 0,
// the pixel shader reads all other outputs, and no constants come from buffers.
template <class VertexOutput, class PixelOutput>
std::vector<Binding> ListBindings(const VertexOutput& vertex, const PixelOutput& pixel,
                                  const SBindingTableLayout& layout)
{
    using enum Binding::Kind;
    std::vector<Binding> table;
    const auto add = [&](Binding::Kind kind) {
        return [&table, kind](uint32_t number, uint32_t place) { table.push_back({kind, number, place}); };
    };
    const auto addConstants = [&](Binding::Kind kind, const auto& output) {
        ForEachBit(output.constantRegisterPairs, [&](uint32_t pair, uint32_t place) {
            for (uint32_t i = 0; i < 2; ++i)
                add(kind)(2 * pair + i, output.driverConstantBytes + 32 * place + 16 * i);
        });
    };
    ForEachBit(vertex.core->common.declaredInputs, add(VertexInput));
    addConstants(VertexConstant, vertex);

    // Behind the header and the position.
    const bool hasDistances = vertex.core->clipDistances != 0 || vertex.core->cullDistances != 0;
    const uint32_t firstRow = hasDistances ? 5 : 3;
    ForEachBit(pixel.core->common.declaredInputs,
               [&](uint32_t reg, uint32_t place) { add(Attribute)(reg, firstRow + place); });
    addConstants(PixelConstant, pixel);
    const SStageBindingLayout& entries = layout[SHADER_TYPE::Pixel];
    add(Texture)(kTexture, entries.firstResource + kTexture); // only the program tells which it reads
    ForEachBit(pixel.core->samplers, [&](uint32_t sampler, uint32_t) { add(Sampler)(sampler, sampler); });
    ForEachBit(pixel.core->renderTargets,
               [&](uint32_t target, uint32_t) { add(Target)(target, entries.firstRenderTarget + target); });
    return table;
}

} // namespace Triangle
