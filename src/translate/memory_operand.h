// Memory that an operation of the program names, for both paths: buffers and textures that the client binds,
// and the memory of the thread group.
#pragma once

#include "il/il_state.h"
#include "support/binding_resolution.h"
#include "translate/ir_building.h"
#include "translate/register_index.h"
#include "translate/stage_services.h"

#include "declaration_codes.h"

#include <optional>

namespace OXA {

struct STranslationSetup;

struct MemoryOperand
{
    ILRegister kind = ILRegister::None;
    uint32_t number = 0; // with the slot as IResourceBindings has them
    uint32_t slot = 0;
    std::optional<RegisterIndex> index; // adds to the place in the binding table at run time
    SResourceBinding address;           // where the payload has that of a buffer which is in no table

    SHADER_RESOURCE_TYPE shape = SHADER_RESOURCE_TYPE::Undeclared;
    SHADER_RESOURCE_RETURN_TYPE data = SHADER_RESOURCE_RETURN_TYPE::None;
    SURFACE_FORMAT format = SURFACE_FORMAT::Undeclared;
    uint32_t stride = 0; // of a structure
    SharedPlace variable;

    bool HasFormat() const { return HasTexels(data); }
    bool IsShared() const { return kind == ILRegister::SharedMemory; }
    bool HasAddress() const { return address.IsInPayload(); }
};

// Only plain reads, writes and atomic operations reach what is in no table.
enum class MemoryPlace : uint8_t
{
    InTable,
    Anywhere,
};

// What a source that names a bound resource or a sampler adds to the first register that it may mean.
std::optional<RegisterIndex> FindTableIndex(const CShaderInstruction& il, uint32_t source, uint32_t first);

// Both fail for what is no memory or lies elsewhere, and for what the program did not declare.
MemoryOperand FindMemorySource(CIRBuilder& ir, const STranslationSetup& setup, const IStageServices& stage,
                               const CShaderInstruction& il, uint32_t source,
                               MemoryPlace place = MemoryPlace::InTable);
MemoryOperand FindMemoryDestination(CIRBuilder& ir, const STranslationSetup& setup,
                                    const IStageServices& stage, const CShaderInstruction& il,
                                    uint32_t destination, MemoryPlace place = MemoryPlace::InTable);

} // namespace OXA
