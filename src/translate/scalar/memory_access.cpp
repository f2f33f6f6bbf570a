/*
 * Turns one memory request into the instructions that send it to a surface, for all channels of
 * the thread. SendMemoryRequest refuses a request that has no opcode, then builds a Messages
 * object, whose constructor loads the table index once, and calls Send. That goes through the
 * halves of the thread, gathers registers, header and flag of each in Operands, and hands them to
 * SendPart, either whole or cut in two by SendEighths. SendPart adds the message and, where it
 * returns something, splits the answer into its components.
 */
#include "translate/common/memory_access.h"

#include "ir/program/scalar_contexts.h"
#include "translate/common/buffers.h"
#include "translate/scalar/operands.h"
#include "translate/translator.h"

#include <bit>
#include <utility>

namespace OXA {
namespace {

// The messages of one access. Under a predicate they serve only channels where the program's has a component.
class Messages
{
public:
    // Building the object already adds instructions: the table index is loaded here, ahead of the
    // first half, and all messages share it.
    Messages(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
             std::optional<uint32_t> predicate)
        : op_(op), request_(request), form_(SurfaceFormOf(request.opcode)), predicate_(predicate),
          index_(LoadMemoryIndex(op, memory)), address_(memory.address),
          access_(DescribeAccess(op.setup, op.il, memory, request))
    {
    }

    void Send(uint32_t into)
    {
        const bool isTyped = FormOf(form_.address).isTyped;
        // Such messages serve eight channels here, so a half whose values take more than one
        // register has to be cut.
        const bool servesEight = (isTyped || HasWideAddress()) && op_.context.registersPerValue > 1;
        const bool namesPixels = op_.setup.stage == SHADER_TYPE::Pixel && form_.action != SurfaceAction::Read;
        // Has to agree with the flag that the messages get, be it from the program's predicate or
        // from MoveMaskToFlag for a wide address. It is set before the loop because each message
        // is given access_.
        access_.isPredicated = predicate_ || (namesPixels && HasWideAddress());
        for (uint32_t half = 0; half < op_.HalfCount(); ++half) {
            Operands operands{.half = half,
                              .group = op_.ChannelGroup(half),
                              .isFlagInverse = op_.il.GetPredicateRegister().negate};
            if (predicate_)
                operands.flag = op_.PredicateFlag(*predicate_, half);
            if (namesPixels)
                operands.header = op_.stage.HeaderWithMask(op_, half);
            // Reads the mask out of the header made above, so it has to come before the reset
            // below. Messages that return something need the flag too, for AnswerOtherPixels.
            if (namesPixels && (HasWideAddress() || form_.returns))
                MoveMaskToFlag(operands);
            if (HasWideAddress())
                operands.header.reset();
            else if (address_.IsInPayload())
                operands.header = HeaderWithAddress(operands.header);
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
        // Waits for the end of the loop, since it reads the flags that MoveMaskToFlag fills half
        // by half.
        if (namesPixels && form_.returns)
            AnswerOtherPixels(into);
    }

private:
    static constexpr uint32_t kMaskDword = 7; // of headers

    bool HasWideAddress() const { return form_.address == SurfaceAddress::Address64; }
    // Adds a 32-bit distance to the 64-bit base for eight channels. Eight sums of 8 bytes make 64
    // bytes, hence two registers of 32 bytes for each value.
    uint32_t WideAddress(uint32_t distance, uint8_t group)
    {
        const uint32_t wide = op_.context.translated.Take(2), sum = op_.context.translated.Take(2);
        op_.ir.Op(IROpcode::ScalarU32ToU64, 8).ChannelGroup(group).Dst(wide).Src(distance);
        op_.ir.Op(IROpcode::ScalarAddU64, 8)
            .ChannelGroup(group)
            .Dst(sum)
            .Src(IRValue(address_.first).Element(address_.second))
            .Src(wide);
        return sum;
    }

    // Of buffers that are in no table.
    uint32_t HeaderWithAddress(std::optional<uint32_t> pixels)
    {
        constexpr uint32_t kRegisterDwords = 8, kBaseDword = 5;
        const auto compute = [&](IROpcode opcode) {
            const uint32_t into = op_.context.translated.Take(1);
            return std::pair(into, op_.ir.Op(opcode, kRegisterDwords).NoMask().Dst(into));
        };
        // Clears the bits below kAddressUnit, which has to be a power of two for this.
        auto [base, cut] = compute(IROpcode::ScalarAnd);
        cut.Src(IRValue(address_.first).Element(address_.second))
            .Src(IRValue::Immediate(~(kAddressUnit - 1)));
        // Each step makes a new register from the one before: zeros, then the base in dword 5,
        // then the mask in dword 7.
        auto [empty, clear] = compute(IROpcode::ScalarMove);
        clear.Src(IRValue::Immediate(0u));
        auto [based, insert] = compute(IROpcode::ScalarInsertElement);
        insert.Src(empty).Src(IRValue::Immediate(kBaseDword)).Src(base);
        auto [header, mask] = compute(IROpcode::ScalarInsertElement);
        mask.Src(based).Src(IRValue::Immediate(kMaskDword));
        mask.Src(pixels ? IRValue(*pixels).Element(kMaskDword) : IRValue::Immediate(0xFFFFu));
        return header;
    }

    // What one message takes. SendEighths copies it and changes group, sources and `into` alone,
    // so both eighths share header and flag.
    struct Operands
    {
        uint32_t half;
        uint8_t group;
        uint32_t sources[MemoryRequest::kMost] = {};
        uint32_t into[kChannelCount] = {};
        std::optional<uint32_t> header = {};
        std::optional<uint32_t> flag = {};
        bool isFlagInverse = false;
    };

    // These messages have no header that tells which pixels count. Clients that hand over addresses have no
    // programs with predicates, as long as CompileControl::PredicationLimit is 0 for them: the flag would
    // replace the program's.
    void MoveMaskToFlag(Operands& operands)
    {
        // The header has to be there, which namesPixels ensures in Send. A dword is two words, so
        // dword 7 begins at word 14.
        const IRValue pixels = IRValue(*operands.header).Element(2 * kMaskDword); // a word
        const uint32_t flag = op_.context.flags(op_.Flag(), 0, operands.half);
        // Other messages keep the mask in their header, and the flag then serves AnswerOtherPixels
        // alone.
        if (HasWideAddress())
            operands.flag = flag;
        op_.One(IROpcode::FlagLoadWord, operands.half).Src(pixels).ExtraDst(flag);
    }

    // Memory has nothing for those that don't count. They run on even so, and most loops in which they wait
    // for a lock end by this at once.
    void AnswerOtherPixels(uint32_t into)
    {
        op_.WithComponents(request_.components, [&] {
            op_.Select({into, request_.components, IRDataType::U32}, into, IRValue::Immediate(0u),
                       op_.Flag());
        });
    }

    // Sixteen channels go out as two messages.
    void SendEighths(const Operands& whole)
    {
        Operands eighths[2] = {whole, whole};
        // Groups count eighths here: the next one has the upper eight channels.
        ++eighths[1].group;
        for (uint32_t i = 0; i < request_.sourceCount; ++i) {
            const std::array<uint32_t, 2> parts = op_.SplitEighths(whole.sources[i], whole.group);
            for (uint32_t eighth = 0; eighth < 2; ++eighth)
                eighths[eighth].sources[i] = parts[eighth];
        }
        for (Operands& eighth : eighths) {
            // Each eighth answers into registers of its own, and the halves of a component are
            // joined once both messages are out.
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
        // Computed before the message is added, so that the addition runs ahead of it. It replaces
        // source 0, the address; data is passed on as it is.
        const uint32_t place =
            HasWideAddress() ? WideAddress(operands.sources[0], operands.group) : operands.sources[0];
        CIRStep step = op_.ir.Op(request_.opcode, width, {.registers = registers, .surface = &access_});
        step.ChannelGroup(operands.group);
        const uint32_t values = std::popcount(request_.components);
        // The answer is one run of registers: x, y and z for sixteen channels take 3 * 2 = 6.
        const uint32_t answer = form_.returns ? op_.context.translated.Take(values * registers) : 0;
        if (form_.returns)
            step.Dst(answer);
        for (uint32_t i = 0; i < request_.sourceCount; ++i)
            step.Src(i == 0 ? place : operands.sources[i]);
        // Sources keep one order: address, data, then index and header where there are any.
        if (index_)
            step.Src(IRValue(*index_).Element(0));
        if (operands.header)
            step.Src(*operands.header);
        if (operands.flag)
            step.Predicate(*operands.flag, operands.isFlagInverse);
        if (!form_.returns)
            return;
        CIRStep split = op_.ir.Op(IROpcode::RegisterSplit, width, {.registers = registers, .parts = values});
        split.ChannelGroup(operands.group).Src(answer);
        // Adds as many destinations as there are parts. A mask of 0101 has two, which go to x and
        // z.
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (request_.components >> c & 1)
                split.Dst(operands.into[c]);
    }

    ScalarOperation& op_;
    const MemoryRequest& request_;
    const SurfaceForm& form_;
    const std::optional<uint32_t> predicate_;
    const std::optional<uint32_t> index_;
    // The register of the base address and the element within it.
    const SResourceBinding address_;
    SurfaceAccess access_;
};

} // namespace

void SendMemoryRequest(ScalarOperation& op, const MemoryOperand& memory, const MemoryRequest& request,
                       std::optional<uint32_t> predicate, uint32_t into)
{
    // Has to come before Messages is built, as its constructor adds instructions.
    if (!op.ir || request.opcode == IROpcode::None)
        return op.Refuse();
    Messages(op, memory, request, predicate).Send(into);
}

std::optional<uint32_t> LoadMemoryIndex(ScalarOperation& op, const MemoryOperand& memory)
{
    if (!memory.index)
        return {};
    const uint32_t index = op.context.translated.Take(1);
    LoadTableIndex(op, *memory.index, index);
    return index;
}

} // namespace OXA
