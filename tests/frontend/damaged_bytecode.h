// Bytecode in which something is wrong, and compiles that nobody takes the result of.
#pragma once

#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"

#include <random>

namespace OXA::TestTools {

using Code = std::vector<uint8_t>;

inline void AddKernel(Code& code, const void* kernel, uint32_t bytes)
{
    const auto* const first = static_cast<const uint8_t*>(kernel);
    code.insert(code.end(), first, first + bytes);
}

// All kernels of a program, one behind the other; nothing where it is refused.
inline Code CompileAndDelete(const Direct3DClient& client, ProgramType type, const uint32_t* tokens,
                             OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default)
{
    const SD3D10CompilerFunctions& functions = client.functions;
    SCompilerOutputCommon* output = nullptr;
    SPixelOutputExtension* extension = nullptr;
    Code code;
    const auto keep = [&]<class Record>(const Record* record, bool isCompiled) {
        if (isCompiled)
            AddKernel(code, record->kernel, record->kernelBytes);
    };
    const auto compile = [&](const SD3D10CompilerFunctions::Compile function) {
        return function(client.compiler, tokens, nullptr, nullptr, level, &output);
    };
    switch (type) {
    case ProgramType::Vertex: {
        const bool isCompiled =
            functions.compileVertexShader(client.compiler, tokens, nullptr, nullptr, level, nullptr, &output);
        keep(reinterpret_cast<SCompilerOutputVertexShader_FamA*>(output), isCompiled);
        functions.deleteVertexOutput(&output);
        break;
    }
    case ProgramType::Pixel:
        if (functions.compilePixelShader(client.compiler, tokens, nullptr, nullptr, level, SIMD_LEVEL::All,
                                         nullptr, &output, &extension)) {
            const auto& kernels = reinterpret_cast<SCompilerOutputPixelShader_FamA*>(output)->code;
            for (uint32_t i = 0; i < std::size(kernels.kernels); ++i)
                if (kernels.isPresent[i])
                    AddKernel(code, kernels.kernels[i], kernels.kernelBytes[i]);
        }
        functions.deletePixelOutput(&output, &extension);
        break;
    case ProgramType::Hull: {
        const bool isCompiled = compile(functions.compileHullShader);
        keep(reinterpret_cast<SCompilerOutputHullShader_FamA*>(output), isCompiled);
        functions.deleteHullOutput(&output);
        break;
    }
    case ProgramType::Domain: {
        const bool isCompiled = compile(functions.compileDomainShader);
        keep(reinterpret_cast<SCompilerOutputDomainShader_FamA*>(output), isCompiled);
        functions.deleteDomainOutput(&output);
        break;
    }
    case ProgramType::Geometry:
        if (compile(functions.compileGeometryShader)) {
            const auto* record = reinterpret_cast<SCompilerOutputGeometryShader_FamA*>(output);
            AddKernel(code, record->kernel, record->prefixBytes);
            AddKernel(code, record->mainKernel, record->mainBytes);
        }
        functions.deleteGeometryOutput(&output);
        break;
    default: {
        const bool isCompiled =
            functions.compileComputeShader(client.compiler, tokens, nullptr, nullptr, level, &output);
        keep(reinterpret_cast<SCompilerOutputComputeShader_FamA*>(output), isCompiled);
        functions.deleteComputeOutput(&output);
    }
    }
    EXPECT_FALSE(output || extension);
    return code;
}

// The first two tokens stay: the stage, which the client knows, and the length.
inline void DamageBytecode(TokenList& tokens, std::mt19937& random)
{
    const size_t at = 2 + random() % (tokens.size() - 2);
    const auto place = tokens.begin() + static_cast<ptrdiff_t>(at);
    const uint32_t other = tokens[random() % tokens.size()];
    switch (random() % 6) {
    case 0:
        tokens[at] = static_cast<uint32_t>(random());
        break;
    case 1:
        tokens.erase(place);
        break;
    case 2:
        tokens.insert(place, other);
        break;
    case 3:
        tokens[at] = other;
        break;
    case 4:
        tokens[at] += random() % 2 ? 1 : ~0u;
        break;
    default:
        tokens[at] ^= 1u << random() % 32;
    }
}

} // namespace OXA::TestTools
