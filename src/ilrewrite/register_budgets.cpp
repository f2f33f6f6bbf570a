#include "ilrewrite/register_budgets.h"

#include "device/compiler.h"
#include "il/declarations_indexed_temp.h"
#include "shader/shader.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kPlainLimit = 96;
constexpr uint32_t kSimdWidths = 3; // 8, 16 and 32

// Registers that the payload takes otherwise, by the SIMD width and by what the program reads: the flat ID,
// then the dimensions z, y and x. Kernels that read everything need as much as those of the last column.
constexpr uint32_t kPayloadColumns = 15;
using PayloadRegisters = uint8_t[kSimdWidths][kPayloadColumns];
constexpr PayloadRegisters kSmallPayload = {
    {0, 1, 1, 1, 1, 1, 1, 2, 1, 1, 1, 2, 1, 2, 2},
    {2, 1, 1, 2, 1, 2, 2, 3, 1, 1, 1, 3, 1, 3, 3},
    {4, 2, 2, 4, 2, 4, 4, 6, 2, 2, 2, 6, 2, 6, 6},
};
constexpr PayloadRegisters kLargePayload = {
    {8, 1, 1, 2, 1, 2, 2, 3, 1, 2, 2, 3, 2, 3, 3},
    {4, 2, 2, 4, 2, 4, 4, 6, 2, 4, 4, 6, 4, 6, 6},
    {8, 4, 4, 8, 4, 8, 8, 12, 4, 8, 8, 12, 8, 12, 12},
};

uint32_t CountOpenCLPayload(const CShader& shader, const SComputePayloadUse& use)
{
    constexpr uint32_t kRegistersPerId = 4;
    uint32_t registers = use.hasFlatId ? 1 + kRegistersPerId : 1;
    for (uint32_t dimension = 0; dimension < 3; ++dimension)
        registers += use.globalIds >> dimension & 1 ? kRegistersPerId : 0;

    // The client passes the sizes of variable blocks, eight to a register, and eight of those to the next.
    const auto* shared =
        static_cast<const CShaderResourceDecl*>(shader.FindDeclaration(ILRegister::SharedMemory));
    if (shared && shared->GetCount() != 0) {
        uint32_t variable = 0;
        for (uint32_t reg = 0; reg <= shared->GetMaxNumber(); ++reg)
            variable += shared->IsDeclared(reg) && !shared->IsTGSMFixed(reg);
        const uint32_t groups = std::max(1u, (variable + 7) / 8);
        registers += (groups + 7) / 8;
    }
    const CShaderFiniteDecl& constants = *shader.program->constantRegisters;
    for (uint32_t reg = 0; constants.GetCount() != 0 && reg <= constants.GetMaxNumber(); reg += 2)
        registers += constants.IsDeclared(reg) || constants.IsDeclared(reg + 1);
    return registers;
}

// All threads of a group share the room for constants.
uint32_t GetComputeLimit(const CShaderCompiler& compiler, const SComputePayloadUse& use)
{
    const SHardwareInfo& hardware = compiler.hardware;
    const uint32_t size = use.groupSize[0] * use.groupSize[1] * use.groupSize[2];
    const uint32_t lanes = hardware.threadsPerUnit * hardware.unitsInFirstGroup * 16;
    uint32_t width = !use.synchronizes || size <= lanes / 2 ? 0 : size <= lanes ? 1 : 2;

    const auto reads = [&](uint32_t dimension) {
        const uint32_t local = dimension == 0 ? 1 : 2; // one bit stands for y and z
        return (use.localIds & local) != 0 || (use.globalIds >> dimension & 1) != 0;
    };
    const uint32_t column = use.hasFlatId << 3 | reads(2) << 2 | reads(1) << 1 | reads(0);
    const PayloadRegisters& payload =
        compiler.flags.Has(Workaround::PackedThreadIds) ? kSmallPayload : kLargePayload;
    uint32_t limit = 2 * hardware.generalRegisters;
    for (; width < kSimdWidths; ++width) {
        const uint32_t threads = size / (8u << width) + 1;
        const uint32_t room = hardware.pushConstantBytes / threads;
        const uint32_t taken = payload[width][std::min(column, kPayloadColumns - 1)];
        limit = std::min(limit, room > taken ? (room - taken) * 2 : 0);
    }
    return limit;
}

// Before FamC, only kernels of the last kind reach arrays with indexed writes in registers.
bool CanPromote(const CShaderCompiler& compiler, uint32_t row, bool hasIndexedWrites)
{
    constexpr uint32_t kLastRow = SShaderIndexedTempDeclType::kRows - 1;
    return GenerationOf(compiler.platform) >= Generation::FamC || row == kLastRow || !hasIndexedWrites;
}

} // namespace

uint32_t GetPushConstantLimit(const CShaderCompiler& compiler, const CShader& shader,
                              const SComputePayloadUse* compute)
{
    if (compiler.client == COMPILER_CLIENT_TYPE::OpenCL && compute) {
        const uint32_t taken = CountOpenCLPayload(shader, *compute);
        const uint32_t registers = compiler.hardware.generalRegisters;
        return registers > taken ? (registers - taken) * 2 : 0;
    }
    if (!compute || GenerationOf(compiler.platform) == Generation::FamD)
        return kPlainLimit;
    return GetComputeLimit(compiler, *compute);
}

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
