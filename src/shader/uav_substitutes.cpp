#include "shader/shader.h"

#include <algorithm>

namespace OXA {
namespace {

// Formats that differ only in what their bits mean. The hardware reads one of them; the kernel converts.
struct FormatGroup
{
    uint32_t readable;
    uint32_t others[10];
};

constexpr FormatGroup kFormatGroups[] = {
    {50, {9, 10, 11, 26, 27, 28, 48, 49, 51, 52}}, // 64 bits, and 128
    {66, {64, 65, 67, 68}},                        // 16 and 16
    {73, {71, 72, 74, 75}},                        // 16
    {36, {78, 79, 81}},                            // 32, packed
    {98, {97, 99, 101}},                           // four times 8
    {118, {117, 119, 120}},                        // 8 and 8
    {124, {123, 125, 126}},                        // 8
};

// 0 for a format that needs none.
uint32_t FindReadableFormat(uint32_t format)
{
    for (const FormatGroup& group : kFormatGroups)
        if (format != 0 && std::ranges::find(group.others, format) != std::end(group.others))
            return group.readable;
    return 0;
}

} // namespace

ErrorCode CShader::BuildEntryTable()
{
    uavSubstitutes.Clear();
    const CShaderResourceDecl& uavs = *program->uavs;
    if (uavs.GetCount() == 0)
        return ErrorCode::Success;
    const uint32_t count = uavs.GetMaxNumber() + 1;
    if (!Ok(uavSubstitutes.Resize(count)))
        return ErrorCode::OutOfMemory;

    // The driver binds them again behind all other UAVs.
    uint32_t firstReplaced = count;
    for (uint32_t uav = 0; uav < count; ++uav) {
        const auto format = static_cast<uint32_t>(uavs.GetSurfaceFormat(uav));
        const uint32_t readable = uavs.IsDeclared(uav) ? FindReadableFormat(format) : 0;
        if (!readable)
            continue;
        firstReplaced = std::min(firstReplaced, uav);
        uavSubstitutes[uav] = {1, format >= 9 && format <= 11, readable, count - firstReplaced + uav};
    }
    return ErrorCode::Success;
}

} // namespace OXA
