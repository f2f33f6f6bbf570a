#include "translate/scalar/memory_access.h"

#include "ir/classes/message/surface_access.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/operands.h"
#include "translate/translator.h"

#include <bit>

namespace OXA {
namespace {

SurfaceAccess Describe(const ScalarOperation& op, const MemoryOperand& memory)
{
    return {.resource = memory.kind,
            .number = memory.number,
            .slot = memory.slot,
            .hasIndex = memory.index.has_value(),
            .stage = op.setup.stage,
            .isChecked = op.il.GetHeader().scope == ILScope::Ordered};
}

// Sends the message for each half, with the answers to `into`. Under a predicate only for channels where the
// program's has this component.
void Send(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
          std::optional<uint32_t> predicate, uint32_t into)
{
    if (!op.ir || request.opcode == IROpcode::None)
        return op.Refuse();
    SurfaceAccess access = Describe(op, memory);
    access.components = request.components;
    access.isPredicated = predicate.has_value();
    uint32_t index = 0;
    if (memory.index) {
        index = op.context.translated.Take(1);
        LoadTableIndex(op, *memory.index, index);
    }
    const bool returns = SurfaceFormOf(request.opcode).returns;
    const uint32_t values = std::popcount(request.components);
    for (uint32_t half = 0; half < op.HalfCount(); ++half) {
        const uint32_t answer = returns ? op.context.translated.Take(values * op.context.registersPerValue) : 0;
        CIRStep step = op.One(request.opcode, half, {.surface = &access});
        if (returns)
            step.Dst(answer);
        for (uint32_t i = 0; i < request.sourceCount; ++i) {
            const IRValue& source = request.sources[i];
            step.Src(op.RegisterOf(source.reg, SwizzleComponent(source.swizzle, 0), half));
        }
        if (memory.index)
            step.Src(IRValue(index).Element(0));
        if (predicate)
            step.Predicate(op.PredicateFlag(*predicate, half), op.il.GetPredicateRegister().negate);
        if (!returns)
            continue;
        CIRStep split = op.One(IROpcode::RegisterSplit, half, {.parts = values});
        split.Src(answer);
        for (uint32_t component = 0; component < kChannelCount; ++component)
            if (request.components >> component & 1)
                split.Dst(op.RegisterOf(into, component, half));
    }
}

} // namespace

IRValue ReadMemorySource(ScalarOperation& op, uint32_t source, uint8_t components)
{
    IRValue value = 0;
    op.WithComponents(components, [&] {
        op.FetchSource(source, components);
        value = op.SourceFor(IROpcode::SurfaceWriteRaw, source);
    });
    return value;
}

void ReadMemory(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request, uint32_t into)
{
    if (request.components != 0)
        Send(op, memory, request, {}, into);
}

void WriteMemory(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
                 const IRValue& data)
{
    const bool hasPredicate = op.il.GetHeader().hasPredicate;
    const SShaderSwizzle flags = op.il.GetPredicateRegister().Swizzle();
    uint8_t left = request.components;
    while (left != 0) { // a message for each flag
        const auto first = static_cast<uint32_t>(std::countr_zero(left));
        MemoryRequest part = request;
        part.components = 0;
        for (uint32_t c = first; c < kChannelCount; ++c)
            if ((left >> c & 1) && (!hasPredicate || flags[c] == flags[first])) {
                part.components |= 1 << c;
                part.Add(data.Channel(c));
            }
        left &= ~part.components;
        Send(op, memory, part, hasPredicate ? std::optional(first) : std::nullopt, 0);
    }
}

uint8_t ComponentsOfResult(const ScalarOperation& op, SShaderSwizzle swizzle)
{
    uint8_t components = 0;
    for (uint32_t c = 0; c < kChannelCount; ++c)
        if (op.il.GetDestinationRegister(0).Writes(c))
            components |= 1 << swizzle[c];
    return components;
}

// Only what is saturated counts as a number: others keep their bits.
void StoreMemoryResult(ScalarOperation& op, uint32_t value, SShaderSwizzle swizzle)
{
    const bool saturates = op.il.GetDestinationRegister(0).saturate;
    op.Compute(IROpcode::Vec4Move, saturates ? IRDataType::F32 : IRDataType::U32).Src({value, swizzle});
    op.Store();
}

} // namespace OXA
