/*
 * Sends the sampler requests that aren't ordinary samples: a fence, or a filter over texels. A row
 * of kFilters steers a filter all the way: LayoutOf sizes the operands by it, PutRequest fills two
 * registers of payload, Emit sends them, and SpreadTexels widens the answer where the row asks for
 * that. The fence has no row, and Emit handles it apart. CreateSample consults the same table to
 * choose between this class and CIRSample, so an opcode without a row ends up as a CIRSample
 * unless it is the fence.
 */
#include "ir/classes/message/sampler_request.h"

#include "ir/classes/message/sampling.h"
#include "ir/emit/emit_message.h"
#include "ir/operand_layout.h"
#include "support/opcode_table.h"

namespace OXA {
namespace {

using enum IROpcode;

// Answers of some filters have two bytes for each texel, in one half of a dword.
enum class Texels : uint8_t
{
    AsTheyCome,
    InLowerHalf,
    InUpperHalf,
};

struct Filter
{
    // FindRow looks rows up by this, and they have to stay sorted by it.
    IROpcode opcode;
    uint8_t type;
    uint8_t data;
    uint8_t variant;
    uint8_t values;   // besides x and y
    // The message asks for this many, while destination 0 is sized by results. Where SpreadTexels
    // runs, results is twice as large, because it makes two registers of one.
    uint8_t response; // registers that come back
    uint8_t results;  // registers that they fill in the end
    Texels texels = Texels::AsTheyCome;
};

// clang-format off
constexpr Filter kFilters[] = {
    {FilterType1ToShared,       1, 0, 0, 0, 4, 4},
    {FilterType1,               1, 2, 0, 0, 1, 2},
    {FilterType1Block,          1, 0, 0, 0, 4, 8},
    {FilterType3ToShared,       3, 0, 0, 0, 8, 8},
    {FilterType3Variant2,       3, 2, 2, 0, 1, 2, Texels::InLowerHalf},
    {FilterType3Variant2Block,  3, 0, 2, 0, 4, 8, Texels::InLowerHalf},
    {FilterType3Variant1,       3, 2, 1, 0, 1, 2, Texels::InUpperHalf},
    {FilterType3Variant1Block,  3, 0, 1, 0, 4, 8, Texels::InUpperHalf},
    {FilterType5ToShared,       5, 0, 0, 0, 1, 1},
    {FilterType4ToShared,       4, 0, 0, 0, 1, 1},
    {FilterType2ToShared,       2, 2, 0, 0, 1, 1},
    {FilterType7ToShared,       7, 2, 0, 1, 4, 4},
    {FilterType6ToShared,       6, 2, 0, 2, 2, 2},
    {FilterType6SecondToShared, 6, 2, 0, 2, 2, 2},
};
// clang-format on
static_assert(IsSortedByOpcode(kFilters));

constexpr SIROperandLayout kFence{.opcodes = SampleFence, .destinations = {1}, .sources = {1}};

// The sources are x, y, the extra values and the header, a register for each. FilterType6ToShared
// has 3 + 2 = 5, with the header as number 4.
SIROperandLayout LayoutOf(const Filter& filter)
{
    SIROperandLayout layout{.opcodes = filter.opcode,
                            .destinations = {int{filter.results}, 2},
                            .sources = SIRSpans::Same(3 + filter.values, 1)};
    if (filter.texels != Texels::AsTheyCome)
        layout.destinations = {int{filter.results}, 2, 2};
    return layout;
}

void EmitFence(EmitContext& code)
{
    const uint32_t descriptor = code.Descriptors().BuildSamplerDescriptor(
        {1, 1, true}, SamplerLanes::ExtendedMessage, SamplerMessage::Fence, 0, 0);
    const NativeOperand answer = code.Destination(0).Plain();
    code.Send(MessageTarget::Sampler, descriptor, {code.Source(0).reg, 1}, NativeType::U16, 16)
        .NoMask()
        .Dst(answer);
    // The move leaves no result, but it reads the answer, and so the thread waits here until the
    // fence is done.
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(code.Null()).Src(answer);
}

// The lowest bit comes first.
constexpr uint32_t Reversed(uint32_t control)
{
    constexpr uint32_t kBits = 22;
    uint32_t reversed = 0;
    // Bit 0 moves to bit 21, so a control of 1 becomes 0x200000. Bits from 22 up are dropped.
    for (uint32_t i = 0; i < kBits; ++i)
        reversed |= (control >> i & 1) << (kBits - 1 - i);
    return reversed;
}

// The first register of the payload is the thread's header with dword 2 replaced. The second has
// the values and, in its last dword, the extended descriptor.
void PutRequest(EmitContext& code, const CIRSamplerRequest& ir, const Filter& filter)
{
    constexpr uint32_t kOneComponent = 0xD000, kTexelsShift = 18, kThreadBits = 0x3FFFF;
    const NativeOperand header = code.Destination(1).Plain(), values = header.Next();
    const NativeOperand thread = code.Source(ir.GetRegularSourceCount() - 1).Plain();
    const auto value = [&code](uint32_t source) { return code.Source(source).Plain().Element(0); };
    const auto step = [&code](NativeOpcode opcode) { return code.SetUp(opcode, NativeType::U32, 1); };

    code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(header).Src(thread);
    const uint32_t texels = filter.texels == Texels::AsTheyCome ? 0 : 2;
    // Gives 0x8D000 where the answer has texels in one half, and 0xD000 otherwise. It has to
    // follow the copy of the header, which writes this dword too.
    step(NativeOpcode::Move).Dst(header.At(2)).Src(Immediate(texels << kTexelsShift | kOneComponent));
    // Some dwords get no value below and have to be 0, so the clearing comes first.
    code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(values).Src(Immediate(0));
    if (filter.values == 2) {
        step(NativeOpcode::Move).Dst(values).Src(value(3));
        // Source 3 goes above the lowest four bits, which are for source 2: with 2 in source 3 and
        // 5 in source 2 the dword is 2 * 16 + 5 = 37. Source 2 isn't masked and has to be below
        // 16.
        step(NativeOpcode::ShiftLeft).Dst(values).Src(values.Element(0)).Src(Immediate(4));
        step(NativeOpcode::Or).Dst(values).Src(values.Element(0)).Src(value(2));
    } else if (filter.values == 1) {
        step(NativeOpcode::Move).Dst(values).Src(value(2));
    }
    step(NativeOpcode::Move).Dst(values.At(2)).Src(value(0));
    step(NativeOpcode::Move).Dst(values.At(3)).Src(value(1));

    // The rows of type 1 have variant 0, and FamD gets 1 in its place.
    const bool isLaterForm = filter.type == 1 && ir.home.generation == Generation::FamD;
    const uint32_t extended = code.Descriptors().BuildExtendedDescriptor(
        filter.type, true, filter.data, isLaterForm ? 1 : filter.variant, Reversed(ir.subject.control));
    const NativeOperand last = values.At(7);
    // Only the low 18 bits of dword 5 of the thread's header are kept before the descriptor joins
    // them.
    step(NativeOpcode::And).Dst(last).Src(thread.Element(5)).Src(Immediate(kThreadBits));
    step(NativeOpcode::Or).Dst(last).Src(last.Element(0)).Src(Immediate(extended));
}

// Each texel gets 32 bits for its byte and 32 bits for both. The answer spreads from its last register on, so
// that none is overwritten before it is read.
void SpreadTexels(EmitContext& code, const Filter& filter)
{
    const NativeOperand answer = code.Destination(0).Plain(), copies = code.Destination(2).Plain();
    const uint32_t half = filter.texels == Texels::InUpperHalf;
    // Of four registers, number 3 goes to 6 and 7, number 2 to 4 and 5, number 1 to 2 and 3.
    // Number 0 is written over itself, which is why the values are first put aside in copies.
    for (uint32_t i = filter.response; i-- > 0;) {
        code.SetUp(NativeOpcode::Move, NativeType::U32, 8).Dst(copies).Src(answer.Next(i));
        code.SetUp(NativeOpcode::ShiftRight, NativeType::U32, 8)
            .Dst(copies.Next())
            .Src(answer.Next(i))
            .Src(Immediate(8));
        // The first round writes words 0, 4, 8 and so on, the second words 2, 6, 10 and so on. The
        // source is every second word, starting at the half that has the texels.
        for (uint32_t copy = 0; copy < 2; ++copy)
            code.SetUp(NativeOpcode::Move, NativeType::U16, 8)
                .Dst(GeneralRegister(answer.reg + 2 * i, 2 * copy))
                .Src(GeneralRegister(copies.reg + copy, half).Rows(16, 8, 2))
                .Encoder()
                .SetDstHorzStride(4);
    }
}

} // namespace

CIRSamplerRequest::CIRSamplerRequest(const SIRHome& home, IROpcode opcode, uint32_t width,
                                     const SIRArguments& arguments)
    : CIRMessage(home, IRKind::Sample, opcode, width)
{
    noMask = true; // neither belongs to a channel
    // The control isn't among these and starts as 0.
    if (arguments.sampling)
        subject = {arguments.sampling->number, arguments.sampling->slot, arguments.sampling->sampler};
}

ErrorCode CIRSamplerRequest::Initialize(const SIRArguments&)
{
    const Filter* filter = FindRow<kFilters>(opcode);
    // Emit relies on this check, as it takes any opcode without a row for the fence.
    if (home.generation < Generation::FamC || (!filter && opcode != SampleFence))
        return Refused();
    const SIROperandLayout layout = filter ? LayoutOf(*filter) : kFence;
    return LayOutOperands({&layout, 1}, 1, false);
}

bool CIRSamplerRequest::IsEquivalentTo(const CIRInstruction& other) const
{
    // The cast needs a caller that has compared the opcodes already, because instructions of class
    // CIRSample have the same kind.
    const auto& request = As<CIRSamplerRequest>(other);
    return subject == request.subject && accessVersion == request.accessVersion;
}

ILRegister CIRSamplerRequest::GetResourceKind() const
{
    return opcode == SampleFence ? ILRegister::None : ILRegister::Resource;
}

void CIRSamplerRequest::Emit(EmitContext& code)
{
    const Filter* filter = FindRow<kFilters>(opcode);
    if (!filter)
        return EmitFence(code);
    constexpr uint32_t kStatesEach = 4; // of a sampler, for filters
    const ResourceBinding binding = FindResource(code, ILRegister::Resource, subject.number, subject.slot);
    PutRequest(code, *this, *filter);
    // A filter's sampler takes four states, so sampler 3 starts at 12. The payload is the two
    // registers of PutRequest.
    const uint32_t descriptor = code.Descriptors().BuildSamplerDescriptor(
        {2, filter->response, true}, SamplerLanes::ExtendedMessage, SamplerMessage::SampleInfo,
        kStatesEach * subject.sampler, binding.index);
    code.Send(MessageTarget::Sampler, descriptor, {Destination(1).reg, 2}, NativeType::U16)
        .Dst(code.Destination(0).Plain());
    // Works in place on the registers of the answer, so it has to come after the send.
    if (filter->texels != Texels::AsTheyCome)
        SpreadTexels(code, *filter);
}

bool IsSamplerRequest(IROpcode opcode) { return FindRow<kFilters>(opcode) || opcode == SampleFence; }

RefPtr<CIRInstruction> CreateSample(const SIRHome& home, IROpcode opcode, uint32_t width,
                                    const SIRArguments& arguments)
{
    return IsSamplerRequest(opcode) ? NewInstruction<CIRSamplerRequest>(home, opcode, width, arguments)
                                    : NewInstruction<CIRSample>(home, opcode, width, arguments);
}

} // namespace OXA
