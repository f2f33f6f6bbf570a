/*
 * Keeps a copy of a shader's tokens and tells a client what can be known of it before a compile:
 * version, constants and, for pixel shaders, the samplers in use. Initialize has to succeed before
 * Summarize, which reads the version from the first token.
 */
#include "frontend/d3d9/shader_object.h"

#include <algorithm>
#include <cstring>

namespace OXA {
namespace {

using namespace Tokens;
using enum Opcode;

// A sampler has the number of its texture register where the instruction doesn't name it.
uint32_t SamplersOf(const Instruction& instruction, Model model)
{
    // Model 1 instructions that sample: tex with destination t2 gives bit 2, a mask of 4.
    constexpr Opcode kSampling[] = {Tex,        TexBem,      TexBemL,      TexReg2Ar,  TexReg2Gb, TexM3x2Tex,
                                    TexM3x3Tex, TexM3x3Spec, TexM3x3VSpec, TexReg2Rgb, TexDp3Tex};
    if (model & (Ps1 | Ps14))
        return std::ranges::find(kSampling, instruction.Code()) != std::end(kSampling)
                   ? 1u << instruction.destination.Number() % 32
                   : 0;
    if (instruction.Code() != Tex && instruction.Code() != TexLdd && instruction.Code() != TexLdl)
        return 0;
    uint32_t samplers = 0;
    for (const Parameter& source : instruction.sources)
        if (source.Is(RegisterType::Sampler))
            samplers |= 1u << source.Number() % 32;
    return samplers;
}

} // namespace

ErrorCode CD3D9Shader::Initialize(std::span<const uint8_t> from)
{
    // Without a whole first token there would be no version to read.
    if (from.size() < sizeof(uint32_t))
        return Refused();
    byteSize = static_cast<uint32_t>(from.size());
    // Rounds up so that all bytes fit: 10 bytes take three tokens, of which Program() shows the
    // two complete ones.
    if (!Ok(tokens.Resize((byteSize + sizeof(uint32_t) - 1) / sizeof(uint32_t))))
        return ErrorCode::OutOfMemory;
    std::memcpy(tokens.Data(), from.data(), byteSize);
    return ErrorCode::Success;
}

ErrorCode CD3D9Shader::Summarize(SD3D9ShaderSummary& summary, bool isPixel)
{
    constexpr uint32_t kSecondClient = 1; // gives old vertex shaders their constants itself
    const Version version = GetVersion();
    DefinedConstants defined;
    // Otherwise `defined` stays empty, and the lists are filled without it.
    if (owner.clientMode != kSecondClient || version.GetModel() != Vs1)
        CollectConstants(Program(), false, defined);
    if (!Ok(constants.Fill(defined)))
        return ErrorCode::OutOfMemory;
    // Its gaps, too: clients may compare.
    std::memset(&summary, 0, isPixel ? sizeof summary : offsetof(SD3D9ShaderSummary, samplers));
    summary.majorVersion = version.Major();
    summary.minorVersion = version.Minor();
    constants.Describe(summary);
    if (!isPixel)
        return ErrorCode::Success;
    Reader reader(Program());
    for (Instruction instruction; reader.Next(instruction);)
        summary.samplers |= SamplersOf(instruction, reader.GetModel());
    return ErrorCode::Success;
}

} // namespace OXA
