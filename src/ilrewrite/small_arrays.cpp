#include "ilrewrite/small_arrays.h"

#include "device/compiler.h"
#include "il/declarations_indexed_temp.h"
#include "shader/shader.h"

namespace OXA {
namespace {

// Before FamC, only kernels of the last kind reach arrays with indexed writes in registers.
bool CanPromote(const CShaderCompiler& compiler, uint32_t row, bool hasIndexedWrites)
{
    constexpr uint32_t kLastRow = SShaderIndexedTempDeclType::kRows - 1;
    return GenerationOf(compiler.platform) >= Generation::FamC || row == kLastRow || !hasIndexedWrites;
}

} // namespace

void PromoteIndexedTempArrays(const CShaderCompiler& compiler, CShader& shader)
{
    constexpr uint32_t kBudget = 40;
    constexpr uint32_t kRegistersPerElement[SShaderIndexedTempDeclType::kRows] = {1, 2, 4, 1};
    CShaderIndexedTempDecl& arrays = *shader.program->indexedTemporaries;
    if (arrays.GetCount() == 0)
        return;
    for (uint32_t row = 0; row < SShaderIndexedTempDeclType::kRows; ++row) {
        uint32_t budget = kBudget;
        for (uint32_t array = arrays.GetMinNumber(); array <= arrays.GetMaxNumber() && budget != 0; ++array) {
            if (!arrays.IsDeclared(array) || arrays.IsExcluded(array) ||
                !CanPromote(compiler, row, arrays.GetKindFlag(array)))
                continue;
            const uint64_t cost = uint64_t{arrays.GetArraySize(array)} * kRegistersPerElement[row];
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                if (!Contains(arrays.GetChannelMask(array), static_cast<SHADER_CHANNEL>(c)) ||
                    arrays.IsChannelMarked(array, row, c) || cost > budget)
                    continue;
                budget -= static_cast<uint32_t>(cost);
                arrays.MarkChannel(array, row, c);
            }
        }
    }
}

} // namespace OXA
