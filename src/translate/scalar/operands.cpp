#include "translate/scalar/operands.h"

#include "ir/program/scalar_contexts.h"
#include "translate/stage_services.h"
#include "translate/translator.h"

namespace OXA {
namespace {

template <class Body>
void ForEachComponent(uint8_t components, Body body)
{
    for (uint32_t component = 0; component < 4; ++component)
        if (components >> component & 1)
            body(component, static_cast<uint8_t>(1 << component));
}

// Something that is the same for all objects, a component at a time.
template <class ValueOf>
uint32_t Load(ScalarOperation& op, uint32_t source, uint8_t components, IROpcode opcode, ValueOf valueOf)
{
    const uint32_t into = op.SourceTemporary(source);
    op.WithComponents(components, [&] {
        ForEachComponent(components, [&](uint32_t component, uint8_t mask) {
            op.Op(opcode).Dst({into, mask}).Src(valueOf(component));
        });
    });
    return into;
}

uint32_t ReadImmediate(ScalarOperation& op, uint32_t source, uint8_t components)
{
    return Load(op, source, components, IROpcode::ScalarMove, [&](uint32_t component) {
        return IRValue::Immediate(op.il.GetSourceImmediateValue(source, component));
    });
}

// A register of the payload holds two constants.
uint32_t ReadConstant(ScalarOperation& op, uint32_t source, uint8_t components, uint32_t number)
{
    return Load(op, source, components, IROpcode::BroadcastElement, [&](uint32_t component) {
        return IRValue(op.context.constants(number)).Element(number % 2 * 4 + component);
    });
}

} // namespace

uint32_t ReadScalarSource(ScalarOperation& op, uint32_t source, uint8_t components)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const bool isPlain = !token.hasIndirect && !token.hasIndirectOffset;
    switch (token.kind) {
    case ILRegister::Temporary:
        if (isPlain)
            return op.context.temporaries(token.number, 0, 0, 0);
        break;
    case ILRegister::Input:
        if (isPlain)
            return op.context.inputs(token.number, 0, 0, 0);
        break;
    case ILRegister::Output:
        if (isPlain)
            return op.context.outputs(token.number, 0, 0, 0);
        break;
    case ILRegister::Constant:
        return ReadConstant(op, source, components, token.number);
    case ILRegister::Immediate:
        return ReadImmediate(op, source, components);
    case ILRegister::StageValue:
        return Load(op, source, components, IROpcode::ScalarMove,
                    [&](uint32_t) { return IRValue::Immediate(op.stage.GetStageValue()); });
    default:
        break;
    }
    op.Refuse();
    return 0;
}

std::optional<IRTarget> FindScalarDestination(ScalarOperation& op, uint32_t destination)
{
    const SShaderDestinationRegisterToken& token = op.il.GetDestinationRegister(destination);
    const bool isPlain = !token.hasIndirect && !token.hasIndirectOffset;
    const bool isTemporary = token.kind == ILRegister::Temporary;
    if (!isPlain || (!isTemporary && token.kind != ILRegister::Output))
        return {};
    return IRTarget(isTemporary ? op.context.temporaries(token.number, 0, 0, 0)
                                : op.context.outputs(token.number, 0, 0, 0),
                    token.WriteMask());
}

void WriteScalarDestination(ScalarOperation& op, uint32_t destination, uint32_t from)
{
    const std::optional<IRTarget> found = FindScalarDestination(op, destination);
    if (!found)
        return op.Refuse();
    const IRTarget& target = *found;
    if (op.il.GetHeader().hasPredicate)
        op.MoveIfPassed(target).Src(from);
    else
        op.Op(IROpcode::RegisterMove).Dst(target).Src(from);
}

} // namespace OXA
