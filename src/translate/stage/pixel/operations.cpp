#include "translate/stage/pixel/operations.h"

#include "ir/program/scalar_contexts.h"
#include "translate/common/sampling.h"
#include "translate/scalar/sampler_request.h"

#include <span>

namespace OXA {
namespace {

// clang-format off
constexpr ScalarRow kRows[] = {
    {ILOpcode::DiscardCompareFloat,      TranslateDiscardOnCompare, IROpcode::Vec4Compare},
    {ILOpcode::DiscardCompareInt,        TranslateDiscardOnCompare, IROpcode::Vec4CompareS32},
    {ILOpcode::DiscardCompareUInt,       TranslateDiscardOnCompare, IROpcode::Vec4CompareU32},
    {ILOpcode::Discard,                  TranslateDiscard},
    {ILOpcode::DiscardPerChannel,        TranslateDiscardPerChannel},
    {ILOpcode::SampleInstrumented,       TranslateSample, IROpcode::SampleInstrumented},
    {ILOpcode::ReadRenderTarget,         TranslateTargetRead},
    {ILOpcode::ReadRenderTargetSample,   TranslateTargetRead},
    {ILOpcode::EvaluateAtOffset,         TranslateEvaluation},
    {ILOpcode::EvaluateAtSample,         TranslateEvaluation},
    {ILOpcode::EvaluateAtCentroid,       TranslateEvaluation},
};
// clang-format on

} // namespace

const ScalarRow* FindPixelRow(ILOpcode opcode)
{
    for (const ScalarRow& row : kRows)
        if (row.operation == opcode)
            return &row;
    return nullptr;
}

} // namespace OXA
