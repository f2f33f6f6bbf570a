#include "ir/classes/message/sampling_forms.h"

#include <algorithm>

namespace OXA {
namespace {

using enum IROpcode;
using enum SamplerParameter;
using Message = SamplerMessage;

struct Generations
{
    Generation first, last;
    bool Contain(Generation generation) const { return generation >= first && generation <= last; }
};
constexpr Generations kAll{Generation::FamA, Generation::FamD};
constexpr Generations kTillC{Generation::FamA, Generation::FamC};
constexpr Generations kFamD{Generation::FamD, Generation::FamD};

constexpr SamplerParameter kPlace[] = {U, V, R, Q, Clamp};
constexpr SamplerParameter kBiased[] = {Bias, U, V, R, Q, Clamp};
constexpr SamplerParameter kAtLevel[] = {Level, U, V, R, Q};
constexpr SamplerParameter kGradients[] = {U, DuDx, DuDy, V, DvDx, DvDy, R, DrDx, DrDy, Q, Clamp};
constexpr SamplerParameter kCompared[] = {Reference, U, V, R, Q, Clamp};
constexpr SamplerParameter kComparedBiased[] = {Reference, Bias, U, V, R, Q};
constexpr SamplerParameter kComparedAtLevel[] = {Reference, Level, U, V, R, Q};
constexpr SamplerParameter kComparedGradients[] = {Reference, U, DuDx, DuDy, V, DvDx, DvDy, R, DrDx, DrDy, Q};
constexpr SamplerParameter kOffsets[] = {U, V, OffsetU, OffsetV, R};
constexpr SamplerParameter kComparedOffsets[] = {Reference, U, V, OffsetU, OffsetV, R};

constexpr SamplerParameter kTexel[] = {U, Level, V, R};
constexpr SamplerParameter kTexelFamD[] = {U, V, Level, R};
constexpr SamplerParameter kBufferTexel[] = {U, Nothing, V, R};
constexpr SamplerParameter kBufferTexelFamD[] = {U, V, Nothing, R};
constexpr SamplerParameter kTexelAtZero[] = {U, V, R};
constexpr SamplerParameter kTexelSample[] = {SampleIndex, Control, U, V, R};
constexpr SamplerParameter kTexelSampleWide[] = {SampleIndex, Control, ControlHigh, U, V, R};
constexpr SamplerParameter kTexelSampleWideAtLevel[] = {SampleIndex, Control, ControlHigh, U, V, R, Level};
constexpr SamplerParameter kTexelAtLevel[] = {U, V, R, Level};
constexpr SamplerParameter kLevel[] = {Level};

struct Row
{
    IROpcode opcode;
    Generations generations;
    SamplerForm form;
};

// clang-format off
constexpr Row kRows[] = {
    {SampleLoadBuffer,              kTillC, {Message::Load,                   kBufferTexel}},
    {SampleLoadBuffer,              kFamD,  {Message::Load,                   kBufferTexelFamD}},
    {SampleResourceSize,            kAll,   {Message::ResourceSize,           kLevel}},
    {SampleLoad,                    kTillC, {Message::Load,                   kTexel}},
    {SampleLoad,                    kFamD,  {Message::Load,                   kTexelFamD}},
    {SampleLoadMultisample,         kAll,   {Message::LoadMultisample,        kTexelSample}},
    {Sample,                        kAll,   {Message::Sample,                 kPlace}},
    {SampleBias,                    kAll,   {Message::SampleBias,             kBiased}},
    {SampleGradient,                kAll,   {Message::SampleGradient,         kGradients}},
    {SampleLod,                     kAll,   {Message::SampleLod,              kAtLevel}},
    {SampleCompare,                 kAll,   {Message::SampleCompare,          kCompared}},
    {SampleCompareBias,             kAll,   {Message::SampleCompareBias,      kComparedBiased}},
    {SampleCompareLod,              kAll,   {Message::SampleCompareLod,       kComparedAtLevel}},
    {SampleInstrumented,            kAll,   {Message::SampleInstrumented,     kPlace}},
    {SampleResourceInfo,            kAll,   {Message::SampleInfo,             {}}},
    {SampleRasterizerInfo,          kAll,   {Message::SampleInfo,             {}, SampledSurface::Rasterizer}},
    {SampleGather,                  kAll,   {Message::Gather,                 kPlace}},
    {SampleQueryLod,                kAll,   {Message::QueryLod,               kPlace}},
    {SampleLoadTarget,              kTillC, {Message::Load,                   kTexel, SampledSurface::RenderTarget}},
    {SampleLoadTarget,              kFamD,  {Message::Load,                   kTexelFamD, SampledSurface::RenderTarget}},
    {SampleLoadTargetMultisample,   kAll,   {Message::LoadMultisample,        kTexelSample, SampledSurface::RenderTarget}},
    {SampleTargetMultisampleControl, kAll,  {Message::LoadMultisampleControl, kTexelAtZero, SampledSurface::RenderTarget}},
    {SampleLodZero,                 kFamD,  {Message::SampleLodZero,          kPlace}},
    {SampleCompareLodZero,          kFamD,  {Message::SampleCompareLodZero,   kCompared}},
    {SampleLoadLodZero,             kFamD,  {Message::LoadLodZero,            kTexelAtZero}},
    {SampleLoadMultisampleWide,     kFamD,  {Message::LoadMultisampleWide,    kTexelSampleWide}},
    {SampleLoadMultisampleWideLod,  kFamD,  {Message::LoadMultisampleWide,    kTexelSampleWideAtLevel}},
    {SampleMultisampleControlLod,   kFamD,  {Message::LoadMultisampleControl, kTexelAtLevel}},
    {SampleGatherCompare,           kAll,   {Message::GatherCompare,          kCompared}},
    {SampleGatherOffset,            kAll,   {Message::GatherOffset,           kOffsets}},
    {SampleGatherOffsetCompare,     kAll,   {Message::GatherOffsetCompare,    kComparedOffsets}},
    {SampleMultisampleControl,      kAll,   {Message::LoadMultisampleControl, kTexelAtZero}},
    {SampleGradientCompare,         kAll,   {Message::SampleGradientCompare,  kComparedGradients}},
    {SampleCompareAlternate,        kAll,   {Message::SampleCompare,          kCompared, SampledSurface::Resource, 2}},
    {SampleCompareBiasAlternate,    kAll,   {Message::SampleCompareBias,      kComparedBiased, SampledSurface::Resource, 3}},
    {SampleCompareLodAlternate,     kAll,   {Message::SampleCompareLod,       kComparedAtLevel, SampledSurface::Resource, 3}},
    {SampleLoadUav,                 kTillC, {Message::Load,                   kTexel}},
    {SampleLoadUav,                 kFamD,  {Message::Load,                   kTexelFamD}},
};

struct Vec4Row
{
    IROpcode opcode;
    Generations generations;
    Vec4SamplerForm form;
};

constexpr SamplerParameter kVec4AtLevel[] = {U, V, R, Q, Level};
constexpr SamplerParameter kVec4Compared[] = {U, V, R, Q, Reference, Level};
constexpr SamplerParameter kVec4Gradients[] = {U, V, R, Q, DuDx, DuDy, DvDx, DvDy, DrDx, DrDy, Reference};
constexpr SamplerParameter kVec4Offsets[] = {U, V, R, Q, OffsetU, OffsetV};
constexpr SamplerParameter kVec4ComparedOffsets[] = {U, V, R, Reference, OffsetU, OffsetV};
constexpr SamplerParameter kVec4TexelSample[] = {U, V, R, Level, SampleIndex, Control, ControlHigh};

constexpr Vec4Row kVec4Rows[] = {
    {Vec4LoadTexel,                 kAll,   {Message::Load,                   1, "0x0y0z0w", kTexelAtLevel}},
    {Vec4SampleLod,                 kAll,   {Message::SampleLod,              2, "0x0y0z0w" "1x", kVec4AtLevel}},
    {Vec4SampleCompareLodZero,      kAll,   {Message::SampleCompareLod,       2, "0x0y0z0w" "1x00", kVec4Compared}},
    {Vec4SampleGradient,            kAll,   {Message::SampleGradient,         3, "0x0y0z0w" "1x2x1y2y" "1z2z", kVec4Gradients, true}},
    {Vec4ResourceSize,              kAll,   {Message::ResourceSize,           1, "0x0y0z0w", kLevel}},
    {Vec4LoadTexelMultisample,      kTillC, {Message::LoadMultisample,        3, "0x0y0z0w" "1x2x", kVec4TexelSample}},
    {Vec4LoadTexelMultisample,      kFamD,  {Message::LoadMultisampleWide,    3, "0x0y0z0w" "1x2x2y", kVec4TexelSample}},
    {Vec4SampleLayout,              kAll,   {Message::SampleInfo,             0, "", {}}},
    {Vec4SampleCompareLod,          kAll,   {Message::SampleCompareLod,       3, "0x0y0z0w" "1x2x", kVec4Compared}},
    {Vec4Gather,                    kAll,   {Message::Gather,                 1, "0x0y0z0w", kVec4AtLevel}},
    {Vec4GatherCompare,             kAll,   {Message::GatherCompare,          2, "0x0y0z0w" "1x", kVec4Compared}},
    {Vec4GatherOffset,              kAll,   {Message::GatherOffset,           2, "0x0y0z0w" "1x1y", kVec4Offsets}},
    {Vec4GatherOffsetCompare,       kAll,   {Message::GatherOffsetCompare,    3, "0x0y0z2x" "1x1y", kVec4ComparedOffsets}},
    {Vec4SampleGradientCompare,     kAll,   {Message::SampleGradientCompare,  4, "0x0y0z0w" "1x2x1y2y" "1z2z3x", kVec4Gradients, true}},
    {Vec4MultisampleControlRead,    kAll,   {Message::LoadMultisampleControl, 1, "0x0y0z0w", kTexelAtLevel}},
};
// clang-format on
static_assert(std::ranges::is_sorted(kRows, {}, &Row::opcode));
static_assert(std::ranges::is_sorted(kVec4Rows, {}, &Vec4Row::opcode));

auto* FindForm(auto& rows, IROpcode opcode, Generation generation)
{
    const auto found = std::ranges::equal_range(rows, opcode, {}, [](const auto& row) { return row.opcode; });
    for (const auto& row : found)
        if (row.generations.Contain(generation))
            return &row.form;
    return static_cast<decltype(&found.front().form)>(nullptr);
}

} // namespace

bool SamplerForm::TakesInteger(SamplerParameter parameter) const
{
    switch (message) {
    case Message::Load:
    case Message::LoadLodZero:
    case Message::LoadMultisample:
    case Message::LoadMultisampleWide:
    case Message::LoadMultisampleControl:
    case Message::ResourceSize:
        return true;
    default:
        return parameter == OffsetU || parameter == OffsetV;
    }
}

const SamplerForm* FindSamplerForm(IROpcode opcode, Generation generation)
{
    return FindForm(kRows, opcode, generation);
}

const Vec4SamplerForm* FindVec4SamplerForm(IROpcode opcode, Generation generation)
{
    return FindForm(kVec4Rows, opcode, generation);
}

} // namespace OXA
