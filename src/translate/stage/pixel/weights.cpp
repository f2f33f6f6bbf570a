#include "translate/stage/pixel/weights.h"

#include "ir/program/scalar_contexts.h"
#include "translate/scalar/rounds.h"

namespace OXA {
namespace {

constexpr uint32_t kMostParts = 4;
using Parts = std::array<uint32_t, kMostParts>;

uint32_t PartCount(const ScalarOperation& op) { return 2 * op.context.registersPerValue; }

} // namespace

void UnpackWeights(ScalarOperation& op, uint32_t weights, uint32_t value, uint32_t half)
{
    const uint8_t group = op.ChannelGroup(half);
    const uint32_t x = op.RegisterOf(value, 0, half), y = op.RegisterOf(value, 1, half);
    const bool isWide = op.context.registersPerValue > 1;
    Parts parts = {x, y};
    if (isWide)
        for (uint32_t& part : parts)
            part = op.context.translated.Take(1);
    CIRStep split = op.ir.Op(IROpcode::RegisterSplit, {.registers = 1, .parts = PartCount(op)});
    split.ChannelGroup(group).Src(weights);
    if (isWide) // eight of the pixels in each part
        split.NoMask();
    for (uint32_t i = 0; i < PartCount(op); ++i)
        split.Dst(parts[i]);
    if (!isWide)
        return;
    op.JoinEighths(x, {parts[0], parts[2]}, group);
    op.JoinEighths(y, {parts[1], parts[3]}, group);
}

void PackWeights(ScalarOperation& op, uint32_t value, uint32_t weights, uint32_t half)
{
    const uint8_t group = op.ChannelGroup(half);
    const uint32_t x = op.RegisterOf(value, 0, half), y = op.RegisterOf(value, 1, half);
    const bool isWide = op.context.registersPerValue > 1;
    Parts parts = {x, y};
    if (isWide) {
        const std::array<uint32_t, 2> ofX = op.SplitEighths(x, group), ofY = op.SplitEighths(y, group);
        parts = {ofX[0], ofY[0], ofX[1], ofY[1]};
    }
    CIRStep join = op.ir.Op(IROpcode::RegisterJoin, {.registers = 1, .parts = PartCount(op)});
    join.ChannelGroup(group).Dst(weights);
    if (isWide)
        join.NoMask();
    for (uint32_t i = 0; i < PartCount(op); ++i)
        join.Src(parts[i]);
}

void ReplaceWeights(ScalarOperation& op, uint32_t value, uint32_t by, const BranchCondition& where,
                    uint32_t half)
{
    for (const uint32_t axis : {0, 1})
        op.One(IROpcode::ScalarMove, half, {.predicated = true})
            .Dst({op.RegisterOf(value, axis, half), kAllComponents, IRDataType::U32})
            .Src(op.RegisterOf(by, axis, half))
            .Predicate(where.flag, where.inverse);
}

void FindWeightsAtSamples(ScalarOperation& op, IROpcode atSample, uint32_t samples, uint32_t value)
{
    const uint32_t found = op.context.TakeValue();
    ForEachNumber(op, samples, [&](uint32_t number) {
        for (uint32_t half = 0; half < op.HalfCount(); ++half) {
            const uint32_t answer = op.context.translated.Take(PartCount(op));
            op.One(atSample, half).Dst(answer).Src(IRValue(number).Element(0));
            UnpackWeights(op, answer, found, half);
            ReplaceWeights(op, value, found, {op.context.flags(op.Flag(), 0, half)}, half);
        }
    });
}

} // namespace OXA
