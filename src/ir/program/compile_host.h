// What a compile attempt asks of the compile driver that runs it.
#pragma once

#include "client_types.h"
#include "il/functions.h"
#include "ir/program/compile_options.h"

namespace OXA {

class CRegisterClasses;
class CShader;
class CTranslationContext;

// Stays the same for all attempts of a compile.
struct SCompileSubject
{
    SHADER_TYPE stage = SHADER_TYPE::Vertex;
    COMPILER_CLIENT_TYPE client = COMPILER_CLIENT_TYPE::Direct3D10;
    CShader* shader = nullptr;
    // Passes stamp it on what they create, see CPass.
    const CShaderDebugLocationInfo* locations = nullptr;
};

class ICompileHost
{
public:
    virtual ~ICompileHost() = default;

    virtual SCompileSubject Subject() const = 0;
    // The list that holds the functions of this kind, or null when there are none.
    virtual CShaderILFunctionList* Functions(ILFunctionKind kind) const = 0;
    // The defaults of this compile, under what the client set.
    virtual void FillOptions(bool isVec4, SCompileOptions& options) const = 0;

    // Gives every value of the thread's payload its registers, from register 0 on. Allocators ask
    // again whenever they start over. See CTranslationContext::LayoutPayload.
    virtual ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) = 0;

    // Pixel shaders: a target gets values in these channels.
    virtual void NoteOutputChannels(uint32_t /*target*/, uint8_t /*channels*/) {}
};

} // namespace OXA
