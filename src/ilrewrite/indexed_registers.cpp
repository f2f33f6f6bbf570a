// Clients declare more registers as indexed, and longer arrays, than their programs use. Narrower
// declarations let more of them stay in registers.
#include "il/declarations_indexed_temp.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/registers.h"
#include "ilrewrite/rewrites.h"

#include <algorithm>

namespace OXA {
namespace {

SHADER_MASK ChannelsOf(SShaderSwizzle swizzle, SShaderWriteMask read)
{
    uint32_t channels = 0;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (read[c])
            channels |= 1u << swizzle[c];
    return static_cast<SHADER_MASK>(channels);
}

// Moves read only what they write; others may look at further channels.
SShaderWriteMask ChannelsMoved(const CShaderInstruction& il)
{
    return IsMove(il.GetHeader().opcode) ? il.GetDestinationRegister(0).WriteMask() : SShaderWriteMask();
}

template <class Declaration>
void ClearIndexing(Declaration& declaration)
{
    for (uint32_t reg = 0; reg <= declaration.GetMaxNumber(); ++reg)
        declaration.SetIndexed(reg, false);
}

class IndexRefiner
{
public:
    IndexRefiner(SShaderILState& program, bool hasOutputs)
        : program_(program), arrays_(*program.indexedTemporaries),
          checksOutputs_(hasOutputs && program.outputs->HasIndexing()), checksArrays_(arrays_.GetCount() != 0)
    {
    }

    ErrorCode Run()
    {
        if (!program_.inputs->HasIndexing() && !program_.use.indexesInputs && !checksOutputs_ &&
            !checksArrays_)
            return ErrorCode::Success;
        ErrorCode status = checksArrays_ ? sizes_.Resize(arrays_.GetMaxNumber() + 1) : ErrorCode::Success;
        if (Ok(status))
            status = ForEachFunction(program_, [this](CShaderILFunction& function) {
                return ForEachInstruction(function, [this](CShaderInstruction& il) {
                    Inspect(il);
                    return ErrorCode::Success;
                });
            });
        if (Ok(status))
            Narrow();
        if (checksOutputs_ && program_.outputs->HasIndexing())
            CloseOutputRange();
        return status;
    }

private:
    struct ArrayUse
    {
        uint32_t size = 1;
        bool isIndexed = false; // written at an element that is chosen at run time
    };

    void Inspect(CShaderInstruction& il)
    {
        for (uint32_t s = 0; s < ILInstructionFields::NumSources(il); ++s) {
            const SShaderSourceRegisterToken& token = il.GetSourceRegister(s);
            const bool isIndexed = IsChosenAtRunTime(token);
            indexesInputs_ |= isIndexed && token.kind == ILRegister::Input;
            choosesVertices_ |= token.hasAccess && token.kind == ILRegister::Input;
            indexesOutputs_ |= isIndexed && token.kind == ILRegister::Output;
            AddChannels(token, ChannelsMoved(il));
            // Elements of arrays may address registers of any kind.
            if (token.hasIndirect)
                AddChannels(il.GetSourceIndirectRegister(s));
            if (token.hasAccess)
                AddChannels(il.GetSourceAccessRegister(s));
            if (!token.hasIndirect)
                Reach(token, il.GetSourceIndirectOffset(s));
        }
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
            indexesOutputs_ |= token.hasIndirect && token.kind == ILRegister::Output;
            if (!token.hasIndirect) {
                Reach(token, il.GetDestinationIndirectOffset(d));
                continue;
            }
            AddChannels(il.GetDestinationIndirectRegister(d));
            if (token.kind == ILRegister::Temporary) {
                arrays_.SetKindFlag(token.number);
                KeepSize(token.number);
            }
        }
        if (const uint32_t* array = FindArrayAccessedAsMemory(il)) {
            arrays_.SetExcluded(*array);
            arrays_.AddChannelMask(*array, SHADER_MASK::XYZW); // any may be meant
            KeepSize(*array);
        }
    }

    void AddChannels(const SShaderSourceRegisterToken& token, SShaderWriteMask read = {})
    {
        if (token.kind == ILRegister::Temporary && (token.hasIndirect || token.hasIndirectOffset))
            arrays_.AddChannelMask(token.number, ChannelsOf(token.Swizzle(), read));
    }

    template <class Token>
    void Reach(const Token& token, int32_t element)
    {
        if (token.kind != ILRegister::Temporary || !token.hasIndirectOffset || element < 0 ||
            token.number >= sizes_.Size())
            return;
        ArrayUse& array = sizes_[token.number];
        array.size = std::max(array.size, static_cast<uint32_t>(element) + 1);
    }
    void KeepSize(uint32_t array)
    {
        if (array < sizes_.Size())
            sizes_[array].isIndexed = true;
    }

    void Narrow()
    {
        if (program_.inputs->HasIndexing() && !indexesInputs_)
            ClearIndexing(*program_.inputs);
        program_.use.indexesInputs &= choosesVertices_;
        if (checksOutputs_ && !indexesOutputs_)
            ClearIndexing(*program_.outputs);
        for (uint32_t array = 0; array < sizes_.Size(); ++array)
            if (!sizes_[array].isIndexed && arrays_.GetArraySize(array) > sizes_[array].size)
                arrays_.ResetArraySize(array, sizes_[array].size);
    }

    // Indexed outputs lie in one block.
    void CloseOutputRange()
    {
        CShaderInOutDecl& outputs = *program_.outputs;
        uint32_t first = outputs.GetMaxNumber() + 1;
        uint32_t last = 0;
        for (uint32_t reg = 0; reg <= outputs.GetMaxNumber(); ++reg) {
            if (!outputs.IsIndexed(reg))
                continue;
            first = std::min(first, reg);
            last = reg;
        }
        for (uint32_t reg = first; reg <= last; ++reg)
            outputs.SetIndexed(reg, true);
    }

    SShaderILState& program_;
    CShaderIndexedTempDecl& arrays_;
    const bool checksOutputs_;
    const bool checksArrays_;
    Array<ArrayUse> sizes_; // by array
    bool indexesInputs_ = false;
    bool choosesVertices_ = false;
    bool indexesOutputs_ = false;
};

} // namespace

ErrorCode RefineIndexedRegisters(SShaderILState& program, bool hasOutputs)
{
    return IndexRefiner(program, hasOutputs).Run();
}

} // namespace OXA
