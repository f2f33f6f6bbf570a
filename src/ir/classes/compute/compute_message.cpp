#include "ir/classes/compute/compute_message.h"

#include "il_tokens.h"
#include "ir/classes/compute/header_writer.h"
#include "ir/emit/emit_message.h"
#include "ir/operand_layout.h"
#include "support/opcode_table.h"

namespace OXA {
namespace {

using enum IROpcode;
using enum NativeType;
using Action = HeaderStep::Action;

using PayloadEmitter = void(EmitContext& code, const CIRComputeMessage& ir);
PayloadEmitter PutParameters, PutFourSums, PutTwoSums, PutContinued, PutCoordinates;

struct Request
{
    IROpcode opcode;
    PayloadEmitter* putPayload;
    MessageTarget target;
    uint8_t surfaces; // side by side; with one, nothing is asked of others
    uint8_t response;
    uint8_t type;
    uint8_t mode;
    Generation first;
    Generation last = Generation::FamD;
};

// clang-format off
constexpr auto kFirst = MessageTarget::SurfaceGroup, kSecond = MessageTarget::SurfaceGroupSecond;
using enum Generation;
constexpr Request kRequests[] = {
    {Target8TwoSurfacesMode0,        PutParameters,  kFirst,  2, 7,  2, 0, FamC},
    {Target8ThreeSurfacesMode0,      PutParameters,  kFirst,  3, 7,  2, 0, FamC},
    {Target8TwoSurfacesMode1,        PutParameters,  kFirst,  2, 9,  2, 1, FamC},
    {Target8ThreeSurfacesMode1,      PutParameters,  kFirst,  3, 11, 2, 1, FamC},
    {Target8TwoSurfacesMode2,        PutParameters,  kFirst,  2, 7,  2, 2, FamC},
    {Target8ThreeSurfacesMode2,      PutParameters,  kFirst,  3, 7,  2, 2, FamC},
    {Target8TwoSurfacesMode3,        PutParameters,  kFirst,  2, 9,  2, 3, FamC},
    {Target8ThreeSurfacesMode3,      PutParameters,  kFirst,  3, 11, 2, 3, FamC},
    {Target13TwoSurfacesType3,       PutParameters,  kSecond, 2, 7,  3, 0, FamC},
    {Target13ThreeSurfacesType3,     PutParameters,  kSecond, 3, 7,  3, 0, FamC},
    {Target13OneSurfaceType1,        PutParameters,  kSecond, 1, 7,  1, 0, FamC},
    {Target13TwoSurfacesType1,       PutParameters,  kSecond, 2, 7,  1, 0, FamC},
    {Target13ThreeSurfacesType1,     PutParameters,  kSecond, 3, 7,  1, 0, FamC},
    {ComputeRequest,                 PutFourSums,    kFirst,  2, 6,  1, 0, FamA, FamA},
    {ComputeRequestInParts,          PutTwoSums,     kFirst,  2, 7,  2, 0, FamB},
    {ComputeRequestContinued,        PutContinued,   kSecond, 2, 7,  3, 0, FamB},
    {ComputeRequestTwoCoordinates,   PutCoordinates, kSecond, 2, 7,  1, 0, FamB},
    {ComputeRequestEightCoordinates, PutCoordinates, kSecond, 2, 7,  1, 0, FamB},
};
static_assert(IsSortedByOpcode(kRequests));

// The header has three registers on FamB and four later.
template <int kHeader>
constexpr auto LayoutsWith()
{
    const auto parameters = [](IROpcode first, IROpcode last, int response, int count) {
        return SIROperandLayout{{first, last}, {response, 2 * count}, SIRSpans::Same(count, 2)};
    };
    return std::to_array<SIROperandLayout>({
        parameters(Target8TwoSurfacesMode0, Target8ThreeSurfacesMode0, 8, 3),
        parameters(Target8TwoSurfacesMode1, Target8ThreeSurfacesMode1, 12, 3),
        parameters(Target8TwoSurfacesMode2, Target8TwoSurfacesMode2, 8, 4),
        parameters(Target8ThreeSurfacesMode2, Target8ThreeSurfacesMode2, 8, 5),
        parameters(Target8TwoSurfacesMode3, Target8TwoSurfacesMode3, 12, 4),
        parameters(Target8ThreeSurfacesMode3, Target8ThreeSurfacesMode3, 12, 5),
        parameters(Target13TwoSurfacesType3, Target13ThreeSurfacesType3, 8, 4),
        parameters(Target13OneSurfaceType1, Target13ThreeSurfacesType1, 8, 4),
        {ComputeRequest,                 {6, 5}, SIRSpans::Same(5, kValue).With(0, 3)},
        {ComputeRequestInParts,          {7, kHeader + 2}, {kHeader, 2, kValue, kValue}},
        {ComputeRequestContinued,        {7, kHeader + 4}, {kHeader, 7}},
        {ComputeRequestTwoCoordinates,   {7, kHeader + 4}, SIRSpans::Same(6, kValue).With(0, kHeader)},
        {ComputeRequestEightCoordinates, {7, kHeader + 4}, SIRSpans::Same(12, kValue).With(0, kHeader)},
    });
}
// clang-format on
constexpr auto kLayouts = LayoutsWith<3>();
constexpr auto kLayoutsFamCD = LayoutsWith<4>();
static_assert(IsOrdered(kLayouts));

// --- Payloads

NativeOperand Payload(const CIRComputeMessage& ir, uint32_t reg, uint32_t element = 0)
{
    return GeneralRegister(ir.Destination(1).reg + reg, element);
}

void CopyRegisters(EmitContext& code, const CIRComputeMessage& ir, uint32_t to, uint32_t source,
                   uint32_t first, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i)
        if (ir.NeedsPayloadCopy(to + i, 1))
            code.SetUp(NativeOpcode::Move, U32, 8)
                .Dst(Payload(ir, to + i))
                .Src(code.Source(source, first + i).Plain());
}

void ClearRegisters(EmitContext& code, const CIRComputeMessage& ir, uint32_t first, uint32_t end)
{
    for (uint32_t i = first; i < end; ++i)
        code.SetUp(NativeOpcode::Move, U32, 8).Dst(Payload(ir, i)).Src(Immediate(0));
}

void PutParameters(EmitContext& code, const CIRComputeMessage& ir)
{
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i)
        CopyRegisters(code, ir, 2 * i, i, 0, 2);
}

// Adds sources to coordinates in the header.
void AddToHeader(EmitContext& code, std::initializer_list<uint8_t> words, uint8_t firstSource)
{
    HeaderWriter header(code);
    for (uint8_t word : words)
        header.Run({Action::AddGiven, 1, firstSource++, S16, word});
}

void PutFourSums(EmitContext& code, const CIRComputeMessage& ir)
{
    CopyRegisters(code, ir, 0, 0, 0, ir.Source(0).span);
    ClearRegisters(code, ir, ir.Source(0).span, ir.Destination(1).span);
    AddToHeader(code, {4, 5, 0, 1}, 1);
}

void PutTwoSums(EmitContext& code, const CIRComputeMessage& ir)
{
    const uint32_t header = ir.Source(0).span;
    CopyRegisters(code, ir, 0, 0, 0, header);
    AddToHeader(code, {0, 1}, 2);
    CopyRegisters(code, ir, header, 1, 0, ir.Source(1).span);
}

// Goes on where the answer of another request ended: its first register has two bytes for the header.
void PutContinued(EmitContext& code, const CIRComputeMessage& ir)
{
    constexpr uint32_t kContinues = 0x40000; // in dword 3
    const uint32_t header = ir.Source(0).span;
    const NativeOperand answer = code.Source(1).Plain();
    CopyRegisters(code, ir, 0, 0, 0, header);
    HeaderWriter(code).Run({Action::SetBits, 1, 0, U32, 3, kContinues});
    for (const auto& [to, from] : {std::pair(20, 0), {21, 25}})
        code.SetUp(NativeOpcode::Move, U8, 1).Dst(Payload(ir, 2, to)).Src(GeneralRegister(answer.reg, from));
    CopyRegisters(code, ir, header, 1, 1, 4);
}

// Coordinates, one value and two that lanes have of their own. The first coordinate has all eight when the
// last one is there; others leave room between each other unless all are there.
void PutCoordinates(EmitContext& code, const CIRComputeMessage& ir)
{
    const uint32_t count = ir.opcode == ComputeRequestEightCoordinates ? 8 : 2;
    const uint32_t header = ir.Source(0).span;
    const auto isGiven = [&ir](uint32_t source) {
        return ir.Source(source).isImmediate || ir.Source(source).IsRegister();
    };
    const auto isZero = [&ir](uint32_t source) {
        return ir.Source(source).isImmediate && ir.Source(source).Immediate() == 0;
    };
    const auto move = [&](NativeType type, uint32_t elements, uint32_t reg, uint32_t element,
                          const NativeOperand& value) {
        code.SetUp(NativeOpcode::Move, type, elements).Dst(Payload(ir, reg, element)).Src(value);
    };

    CopyRegisters(code, ir, 0, 0, 0, header);
    ClearRegisters(code, ir, header, header + 4);
    if (count == 8 && isGiven(count)) {
        if (isGiven(1))
            move(U32, 8, header, 0, code.Source(1).Plain());
    } else {
        const uint32_t stride = isGiven(count) ? 1 : 2;
        for (uint32_t i = 0; i < count; ++i)
            if (isGiven(i + 1) && code.Require(i * stride < 8))
                move(U32, 1, header, i * stride, code.Source(i + 1).Plain());
    }
    const NativeOperand second = code.Source(count + 2).Plain();
    move(U32, 1, header + 1, 1, code.Source(count + 1).Plain());
    if (!isZero(count + 2)) {
        const bool isRegister = second.file == RegisterFile::General;
        move(U32, 4, header + 1, 2, isRegister ? second.At(1) : second);
        move(U32, 2, header + 1, 6, isRegister ? second.At(5) : second);
        move(U8, 1, header + 1, 7, PartOf(second, U8, 3));
    }
    if (!isZero(count + 3)) // of each lane the highest byte
        for (uint32_t half = 0; half < std::max<uint32_t>(ir.Source(count + 3).span, 1); ++half)
            move(U8, 8, header + 2, 8 * half, PartOf(code.Source(count + 3, half).Plain(), U8, 3));
}

} // namespace

ErrorCode CIRComputeMessage::Initialize(const SIRArguments& arguments)
{
    const Request* request = FindRow<kRequests>(opcode);
    if (!request || home.generation < request->first || home.generation > request->last || width > 16)
        return Refused();
    const bool isNew = home.generation >= Generation::FamC;
    return LayOutOperands(isNew ? std::span<const SIROperandLayout>(kLayoutsFamCD) : kLayouts,
                          arguments.registers, false);
}

bool CIRComputeMessage::IsEquivalentTo(const CIRInstruction& other) const
{
    const auto& message = As<CIRComputeMessage>(other);
    return subject == message.subject && accessVersion == message.accessVersion;
}

ILRegister CIRComputeMessage::GetResourceKind() const { return ILRegister::Resource; }

// Of the others the emitter changes the header.
SIRTie CIRComputeMessage::GetTiedRegister(uint32_t destination, uint32_t offset) const
{
    const Request* request = FindRow<kRequests>(opcode);
    if (destination != 1 || !request)
        return {};
    if (request->putPayload == PutParameters)
        return TieToWhole(offset / 2, offset % 2);
    const bool isPlain = request->putPayload == PutCoordinates;
    return isPlain && offset < Source(0).span ? TieToWhole(0, offset) : SIRTie{};
}

void CIRComputeMessage::Emit(EmitContext& code)
{
    const Request* request = FindRow<kRequests>(opcode);
    if (!code.Require(request != nullptr))
        return;
    const uint32_t first = FindResource(code, ILRegister::Resource, subject.surfaces[0]).index;
    for (uint32_t i = 1; i < request->surfaces; ++i)
        code.Require(FindResource(code, ILRegister::Resource, subject.surfaces[i]).index == first + i);
    request->putPayload(code, *this);

    const uint32_t length = Destination(1).span;
    const MessageShape shape{.payload = length, .response = request->response, .header = true};
    const uint32_t descriptor = code.Descriptors().BuildSharedFunctionDescriptor(
        shape, request->type, request->mode, subject.control, opcode == ComputeRequest ? 3 : 0, first);
    code.Send(request->target, descriptor, {Destination(1).reg, length}, U32, 8)
        .Dst(code.Destination(0).Plain());
}

} // namespace OXA
