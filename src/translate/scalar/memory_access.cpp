#include "translate/scalar/memory_access.h"

#include "ir/classes/message/surface_access.h"
#include "ir/program/scalar_contexts.h"
#include "translate/scalar/operands.h"
#include "translate/translator.h"

#include <bit>

namespace OXA {
namespace {

using enum IROpcode;
using enum SurfaceAddress;

struct MemoryMessages
{
    ILRegister kind;
    SurfaceAddress address;
    IROpcode read, write;
};
constexpr MemoryMessages kMessages[] = {
    {ILRegister::Resource, Raw, SurfaceReadResource, None},
    {ILRegister::Resource, Structured, SurfaceReadResourceStructured, None},
    {ILRegister::ConstantBuffer, Raw, SurfaceReadRaw, None},
    {ILRegister::SharedMemory, Shared, SurfaceReadShared, SurfaceWriteShared},
    {ILRegister::UAV, Raw, SurfaceReadRaw, SurfaceWriteRaw},
    {ILRegister::UAV, Structured, SurfaceReadStructured, SurfaceWriteStructured},
    {ILRegister::UAV, Typed1D, SurfaceReadTyped1D, SurfaceWriteTyped1D},
    {ILRegister::UAV, Typed2D, SurfaceReadTyped2D, SurfaceWriteTyped2D},
    {ILRegister::UAV, Typed3D, SurfaceReadTyped3D, SurfaceWriteTyped3D},
    {ILRegister::UAV, Typed1DExtra, None, SurfaceWriteTyped1DExtra},
    {ILRegister::UAV, Typed2DExtra, None, SurfaceWriteTyped2DExtra},
    {ILRegister::UAV, Typed3DExtra, None, SurfaceWriteTyped3DExtra},
    {ILRegister::UAV, Multisample2D, SurfaceReadTypedMultisample2D, SurfaceWriteTypedMultisample2D},
    {ILRegister::UAV, Multisample2DArray, SurfaceReadTypedMultisample2DArray,
     SurfaceWriteTypedMultisample2DArray},
};

IROpcode FindMessage(const MemoryOperand& memory, SurfaceAddress address, IROpcode MemoryMessages::*message)
{
    for (const MemoryMessages& row : kMessages)
        if (row.kind == memory.kind && row.address == address)
            return row.*message;
    return None;
}

IRDataType DataOf(SHADER_RESOURCE_RETURN_TYPE data)
{
    switch (data) {
    case SHADER_RESOURCE_RETURN_TYPE::Float:
    case SHADER_RESOURCE_RETURN_TYPE::UnsignedNormalized:
    case SHADER_RESOURCE_RETURN_TYPE::SignedNormalized:
        return IRDataType::F32;
    case SHADER_RESOURCE_RETURN_TYPE::SignedInteger:
        return IRDataType::S32;
    default:
        return IRDataType::U32;
    }
}

SurfaceAccess Describe(const ScalarOperation& op, const MemoryOperand& memory)
{
    return {.resource = memory.kind,
            .number = memory.number,
            .slot = memory.slot,
            .data = DataOf(memory.data),
            .hasIndex = memory.index.has_value(),
            .stage = op.setup.stage,
            .isChecked = op.il.GetHeader().scope == ILScope::Ordered};
}

// The messages of one access. Under a predicate they serve only channels where the program's has a component.
class Messages
{
public:
    Messages(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
             std::optional<uint32_t> predicate)
        : op_(op), request_(request), form_(SurfaceFormOf(request.opcode)), predicate_(predicate),
          index_(LoadMemoryIndex(op, memory)), access_(Describe(op, memory))
    {
        access_.components = request.components;
        access_.isPredicated = predicate.has_value();
        // These messages can't tell yet whether memory is mapped.
        if (op.il.GetHeader().returnsMappingStatus)
            op.Refuse();
    }

    void Send(uint32_t into)
    {
        const bool isTyped = FormOf(form_.address).isTyped;
        const bool servesEight = isTyped && op_.context.registersPerValue > 1;
        const bool namesPixels =
            op_.setup.stage == SHADER_TYPE::Pixel && (isTyped || form_.action != SurfaceAction::Read);
        for (uint32_t half = 0; half < op_.HalfCount(); ++half) {
            Operands operands{.half = half, .group = op_.ChannelGroup(half)};
            if (namesPixels)
                operands.header = op_.stage.HeaderWithMask(op_, half);
            for (uint32_t i = 0; i < request_.sourceCount; ++i) {
                const IRValue& source = request_.sources[i];
                operands.sources[i] = op_.RegisterOf(source.reg, SwizzleComponent(source.swizzle, 0), half);
            }
            for (uint32_t c = 0; c < kChannelCount; ++c)
                operands.into[c] = op_.RegisterOf(into, c, half);
            if (servesEight)
                SendEighths(operands);
            else
                SendPart(operands, op_.setup.simdMode);
        }
    }

private:
    struct Operands
    {
        uint32_t half;
        uint8_t group;
        uint32_t sources[MemoryRequest::kMost] = {};
        uint32_t into[kChannelCount] = {};
        std::optional<uint32_t> header = {};
    };

    // Sixteen channels go out as two messages.
    void SendEighths(const Operands& whole)
    {
        Operands eighths[2] = {whole, whole};
        ++eighths[1].group;
        for (uint32_t i = 0; i < request_.sourceCount; ++i) {
            const std::array<uint32_t, 2> parts = op_.SplitEighths(whole.sources[i], whole.group);
            for (uint32_t eighth = 0; eighth < 2; ++eighth)
                eighths[eighth].sources[i] = parts[eighth];
        }
        for (Operands& eighth : eighths) {
            for (uint32_t& component : eighth.into)
                component = op_.context.translated.Take(1);
            SendPart(eighth, 8);
        }
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (form_.returns && (request_.components >> c & 1))
                op_.JoinEighths(whole.into[c], {eighths[0].into[c], eighths[1].into[c]}, whole.group);
    }

    void SendPart(const Operands& operands, uint32_t width)
    {
        const uint32_t registers = width / 8;
        CIRStep step = op_.ir.Op(request_.opcode, width, {.registers = registers, .surface = &access_});
        step.ChannelGroup(operands.group);
        const uint32_t values = std::popcount(request_.components);
        const uint32_t answer = form_.returns ? op_.context.translated.Take(values * registers) : 0;
        if (form_.returns)
            step.Dst(answer);
        for (uint32_t i = 0; i < request_.sourceCount; ++i)
            step.Src(operands.sources[i]);
        if (index_)
            step.Src(IRValue(*index_).Element(0));
        if (operands.header)
            step.Src(*operands.header);
        if (predicate_)
            step.Predicate(op_.PredicateFlag(*predicate_, operands.half),
                           op_.il.GetPredicateRegister().negate);
        if (!form_.returns)
            return;
        CIRStep split = op_.ir.Op(IROpcode::RegisterSplit, width, {.registers = registers, .parts = values});
        split.ChannelGroup(operands.group).Src(answer);
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (request_.components >> c & 1)
                split.Dst(operands.into[c]);
    }

    ScalarOperation& op_;
    const MemoryRequest& request_;
    const SurfaceForm& form_;
    const std::optional<uint32_t> predicate_;
    const std::optional<uint32_t> index_;
    SurfaceAccess access_;
};

void Send(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
          std::optional<uint32_t> predicate, uint32_t into)
{
    if (!op.ir || request.opcode == IROpcode::None)
        return op.Refuse();
    Messages(op, memory, request, predicate).Send(into);
}

} // namespace

std::optional<uint32_t> LoadMemoryIndex(ScalarOperation& op, const MemoryOperand& memory)
{
    if (!memory.index)
        return {};
    const uint32_t index = op.context.translated.Take(1);
    LoadTableIndex(op, *memory.index, index);
    return index;
}

IRValue ReadMemorySource(ScalarOperation& op, uint32_t source, uint8_t components)
{
    IRValue value = 0;
    op.WithComponents(components, [&] {
        op.FetchSource(source, components);
        value = op.SourceFor(IROpcode::SurfaceWriteRaw, source);
    });
    return value;
}

IROpcode ReadMessageAt(const MemoryOperand& memory, SurfaceAddress address)
{
    return FindMessage(memory, address, &MemoryMessages::read);
}
IROpcode WriteMessageAt(const MemoryOperand& memory, SurfaceAddress address)
{
    return FindMessage(memory, address, &MemoryMessages::write);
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
    const bool isWhole = !hasPredicate || memory.HasFormat(); // texels are written at once
    while (left != 0) {                                       // a message for each flag
        const auto first = static_cast<uint32_t>(std::countr_zero(left));
        MemoryRequest part = request;
        part.components = 0;
        for (uint32_t c = first; c < kChannelCount; ++c)
            if ((left >> c & 1) && (isWhole || flags[c] == flags[first])) {
                part.components |= 1 << c;
                part.Add(data.Channel(c));
            }
        left &= ~part.components;
        Send(op, memory, part, hasPredicate ? std::optional(first) : std::nullopt, 0);
    }
}

void ChangeMemory(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
                  uint32_t into)
{
    std::optional<uint32_t> predicate;
    if (op.il.GetHeader().hasPredicate) // the flag of the first component that is written
        predicate = std::countr_zero(op.il.GetDestinationRegister(0).writeMask) % kChannelCount;
    Send(op, memory, request, predicate, into);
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
