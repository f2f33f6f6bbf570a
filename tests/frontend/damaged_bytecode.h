// Bytecode in which something is wrong, and compiles that nobody takes the result of.
#pragma once

#include "frontend/bytecode_program.h"
#include "frontend/direct3d_client.h"

#include <random>

namespace OXA::TestTools {

using Code = std::vector<uint8_t>;

// Copies the bytes, so that they outlast the record, which CompileAndDelete deletes before it
// returns.
inline void AddKernel(Code& code, const void* kernel, uint32_t bytes)
{
    const auto* const first = static_cast<const uint8_t*>(kernel);
    code.insert(code.end(), first, first + bytes);
}

// What a compile gets beside the program.
struct CompileRecords
{
    // Goes to the compiles of all stages, while the widths below are for pixel shaders alone.
    OPTIMIZER_LEVEL level = OPTIMIZER_LEVEL::Default;
    SIMD_LEVEL widths = SIMD_LEVEL::All;
    // Left out of the call for clients whose functions take no pipeline.
    const SPipelineLayoutDesc* pipeline = nullptr; // of Direct3D 12
    // Passed to each stage but compute, which gets the options in this place.
    const SD3D10SignatureSet* signatures = nullptr;
    const SShaderProfilingInfo* profiling = nullptr;
    // Pixel shaders of older interfaces get the address of this pointer; the newest has no such
    // parameter.
    const SD3D10PixelByteTest* byteTest = nullptr;
    const SD3D10ComputeOptions* options = nullptr;
};

// All kernels of a program, one behind the other; nothing where it is refused.
template <class Client>
Code CompileAndDelete(const Client& client, ProgramType type, const uint32_t* tokens,
                      const CompileRecords& records = {})
{
    // Tells the interfaces apart by whether this call would be valid. It is never made, and where
    // it doesn't fit the result is false and no error, because the client's type is a template
    // parameter.
    constexpr bool isNewest = requires { client.functions.createSystemThread(nullptr, {}, 0, nullptr); };
    const auto& functions = client.functions;
    SCompilerOutputCommon* output = nullptr;
    SPixelOutputExtension* extension = nullptr;
    Code code;
    // The record is read only after success, as there may be none otherwise.
    const auto keep = [&]<class Record>(const Record* record, bool isCompiled) {
        if (isCompiled)
            AddKernel(code, record->kernel, record->kernelBytes);
    };
    // Puts the arguments that the stages share in the order of the interface. What differs between
    // stages follows at the end, with the places for the output last.
    const auto compile = [&](const auto function, const auto* record, auto... rest) {
        if constexpr (isNewest)
            return function(client.compiler, tokens, records.pipeline, record, records.profiling,
                            records.level, rest...);
        else
            return function(client.compiler, tokens, record, records.profiling, records.level, rest...);
    };
    switch (type) {
    case ProgramType::Vertex: {
        bool isCompiled;
        // The branches must be chosen at compile time: older interfaces take one more pointer
        // before the output, and the call with the wrong number of arguments wouldn't compile.
        if constexpr (isNewest)
            isCompiled = compile(functions.compileVertexShader, records.signatures, &output);
        else
            isCompiled = compile(functions.compileVertexShader, records.signatures, nullptr, &output);
        // Read through the type of FamA whatever the chip is, so the kernel and its size must lie
        // at the same place in the records of the other families.
        keep(reinterpret_cast<SCompilerOutputVertexShader_FamA*>(output), isCompiled);
        // Runs after a failed compile too, and gets the address of the pointer so that it can be
        // reset, which the check at the end demands.
        functions.deleteVertexOutput(&output);
        break;
    }
    case ProgramType::Pixel: {
        // The pack has one argument or none, which lets both interfaces share the rest of the
        // call.
        const auto call = [&](auto... byteTest) {
            return compile(functions.compilePixelShader, records.signatures, records.widths, byteTest...,
                           &output, &extension);
        };
        bool isCompiled;
        if constexpr (isNewest)
            isCompiled = call();
        else
            isCompiled = call(&records.byteTest);
        if (isCompiled) {
            // One pixel shader may have several kernels. The pointer and size of one that isn't
            // present are left alone.
            const auto& kernels = reinterpret_cast<SCompilerOutputPixelShader_FamA*>(output)->code;
            for (uint32_t i = 0; i < std::size(kernels.kernels); ++i)
                if (kernels.isPresent[i])
                    AddKernel(code, kernels.kernels[i], kernels.kernelBytes[i]);
        }
        functions.deletePixelOutput(&output, &extension);
        break;
    }
    case ProgramType::Hull: {
        const bool isCompiled = compile(functions.compileHullShader, records.signatures, &output);
        keep(reinterpret_cast<SCompilerOutputHullShader_FamA*>(output), isCompiled);
        functions.deleteHullOutput(&output);
        break;
    }
    case ProgramType::Domain: {
        const bool isCompiled = compile(functions.compileDomainShader, records.signatures, &output);
        keep(reinterpret_cast<SCompilerOutputDomainShader_FamA*>(output), isCompiled);
        functions.deleteDomainOutput(&output);
        break;
    }
    case ProgramType::Geometry:
        if (compile(functions.compileGeometryShader, records.signatures, &output)) {
            const auto* record = reinterpret_cast<SCompilerOutputGeometryShader_FamC*>(output);
            // From FamC on there is one piece of code. Earlier families have two, and the prefix
            // goes in front of the main kernel.
            if (client.compiler->platform.renderCore >= RenderCoreFamily::FamC) {
                AddKernel(code, record->code, record->codeBytes);
            } else {
                AddKernel(code, record->kernel, record->prefixBytes);
                AddKernel(code, record->mainKernel, record->mainBytes);
            }
        }
        functions.deleteGeometryOutput(&output);
        break;
    // Compute, and whatever type has no case of its own.
    default: {
        const bool isCompiled = compile(functions.compileComputeShader, records.options, &output);
        keep(reinterpret_cast<SCompilerOutputComputeShader_FamA*>(output), isCompiled);
        functions.deleteComputeOutput(&output);
    }
    }
    // Deleting must have cleared both pointers. The extension is null from the start for stages
    // other than pixel.
    EXPECT_FALSE(output || extension);
    return code;
}

// The first two tokens stay: the stage, which the client knows, and the length.
inline void DamageBytecode(TokenList& tokens, std::mt19937& random)
{
    // Needs at least three tokens, as the remainder is taken by the size less 2. With 10 tokens
    // the place is one of 2 to 9.
    const size_t at = 2 + random() % (tokens.size() - 2);
    const auto place = tokens.begin() + static_cast<ptrdiff_t>(at);
    // A copy, taken before the insertion below can move the tokens. It may also be one of the
    // first two.
    const uint32_t other = tokens[random() % tokens.size()];
    switch (random() % 6) {
    case 0:
        tokens[at] = static_cast<uint32_t>(random());
        break;
    case 1:
        // The tokens behind move up by one, while the length at the front keeps its old number.
        tokens.erase(place);
        break;
    case 2:
        tokens.insert(place, other);
        break;
    case 3:
        tokens[at] = other;
        break;
    case 4:
        // Adding ~0u subtracts 1, modulo 2^32: 5 becomes 4, and 0 becomes 0xFFFFFFFF.
        tokens[at] += random() % 2 ? 1 : ~0u;
        break;
    default:
        // The remainder is taken before the shift, so exactly one bit flips.
        tokens[at] ^= 1u << random() % 32;
    }
}

} // namespace OXA::TestTools
