// Filters that the sampler runs on a block of texels; FamC and FamD. One request serves the whole thread.
#include "ir/classes/message/sampler_request.h"
#include "ir/program/scalar_contexts.h"
#include "translate/common/memory_access.h"
#include "translate/operand_location.h"
#include "translate/scalar/translator.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/shared_rows.h"

namespace OXA {
namespace {

constexpr uint32_t kLanes = 8;

// The register with the answer, and how many follow it.
struct Answer
{
    uint32_t first = 0;
    uint32_t registers = 0;
};

// Sources are the place of the block, values of some filters, the texture, and a sampler where one is asked.
// The place and the values come from the first lane of that half.
Answer Ask(ScalarOperation& op, uint32_t half)
{
    if (op.setup.generation < Generation::FamC || op.il.GetHeader().hasPredicate) {
        op.Refuse();
        return {};
    }
    const uint32_t texture = GetOpcodeResourceSourceIndex(op.il.GetHeader()),
                   samplerSource = GetOpcodeSamplerSourceIndex(op.il.GetHeader());
    SRegisterBinding location;
    op.ir.Check(GetSourceOperandLocation(op.stage, op.il, texture, location));
    const uint32_t sampler = samplerSource != 0 ? op.il.GetSourceRegister(samplerSource).number : 0;

    const IRValue place = ReadMemorySource(op, 0, SShaderWriteMask::XY);
    IRValue values[] = {0, 0};
    for (uint32_t i = 1; i < texture; ++i)
        values[i - 1] = ReadMemorySource(op, i);
    const auto part = [&](const IRValue& value, uint32_t component) {
        return op.RegisterOf(value.reg, SwizzleComponent(value.swizzle, component), half);
    };
    CIRStep request = op.ir.Op(op.row.opcode, 2 * kLanes);
    if (!request.Get())
        return {};
    const uint32_t registers = request.Get()->Destination(0).span;
    const Answer answer = {op.context.translated.Take(registers), registers};
    request.Dst(answer.first).Src(part(place, 0)).Src(part(place, 1));
    for (uint32_t i = 1; i < texture; ++i)
        request.Src(part(values[i - 1], 0));
    request.Src(op.context.threadHeader())
        .Set(&CIRSamplerRequest::subject,
             {.number = location.number, .slot = location.space, .sampler = sampler});
    return answer;
}

} // namespace

// Component x of the destination says where in the memory of the thread group the answer goes.
void TranslateFilterToShared(ScalarOperation& op)
{
    op.ForAllLanes([&op] { op.LoadDestination(); });
    const uint32_t begin = op.RegisterOf(op.ResultTemporary(), 0, 0);
    const Answer answer = Ask(op, 0);
    const uint32_t values = SplitAnswer(op, answer.first, answer.registers);
    SharedRows rows(op, begin);
    for (uint32_t i = 0; i < answer.registers; ++i)
        rows.Write(i, values + i);
}

// A texel for each lane: 16 bits, or a byte, whose neighbour is above it. Sixteen lanes share a request; a
// thread of eight has use for half of the answer.
void TranslateFilter(ScalarOperation& op)
{
    const bool hasWords =
        op.row.opcode == IROpcode::FilterType1 || op.row.opcode == IROpcode::FilterType1Block;
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const Answer answer = Ask(op, half);
        const uint32_t components = answer.registers / 2;
        // Words lie side by side in the first half of the registers.
        const uint32_t pitch = hasWords ? 1 : 2, parts = answer.registers / pitch;
        const uint32_t values = op.context.translated.Take(answer.registers);
        CIRStep split =
            op.ir.Op(IROpcode::RegisterSplit, pitch * kLanes, {.registers = pitch, .parts = parts});
        split.NoMask().Src(answer.first);
        for (uint32_t i = 0; i < parts; ++i)
            split.Dst(values + i * pitch);
        for (uint32_t i = 0; i < components; ++i)
            op.One(hasWords ? IROpcode::ComputeWidenWord : IROpcode::UnpackByteLowest, half)
                .Dst(op.RegisterOf(op.ResultTemporary(), i, half))
                .Src(values + i * pitch);
    }
    op.Store();
}

} // namespace OXA
