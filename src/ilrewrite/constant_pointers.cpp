// Loads through pointers that lead to a known place of a constant buffer become reads of the buffer, which
// can then reach the kernel in registers.
#include "il/opcode_table.h"
#include "ilrewrite/functions.h"
#include "ilrewrite/known_values.h"
#include "ilrewrite/rewrites.h"
#include "support/hash_map.h"

namespace OXA {
namespace {

using Op = ILOpcode;

// Both what a pointer holds and where a load begins to read. The places that PointerFolder works
// out have an offset below kMostBytes.
struct Place
{
    uint32_t buffer;
    uint32_t offset; // in bytes
};

// A destination that names one fixed temporary and takes the result unchanged. Saturation would
// alter an address, and with an index the register written is not known here.
bool IsPlain(const SShaderDestinationRegisterToken& token)
{
    return token.kind == ILRegister::Temporary && !token.saturate && !token.hasIndirect &&
           !token.hasIndirectOffset;
}

// What is known ends with each branch and each jump.
class PointerFolder
{
public:
    explicit PointerFolder(ILOpcode load) : load_(load) {}

    void Run(CShaderInstructionList& old, CILEmitter& emit)
    {
        for (uint32_t i = 0; emit && i < old.GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *old.GetInstruction(i);
            // Both look up registers before Follow drops those that the instruction writes. With
            // r0 = r0 + 16, the old place of r0 is needed to find the new one.
            const std::optional<Place> place = FindPlaceOfLoad(il);
            const std::optional<Place> pointer = FindPointer(il);
            Follow(il, pointer);
            emit.Check(known_.Status());
            if (place)
                Read(il, *place, emit);
            else
                emit.Move(old, i);
        }
    }

private:
    // A pointer takes x, or x and y.
    const Place* FindPlace(const SShaderSourceRegisterToken& token) const
    {
        const bool isPlain =
            token.kind == ILRegister::Temporary && SourceTokenHasNoModifiers(token) && token.Selector(0) == 0;
        return isPlain ? places_.Find(token.number) : nullptr;
    }

    std::optional<Place> FindPlaceOfLoad(const CShaderInstruction& il) const
    {
        const SShaderOpcodeToken& header = il.GetHeader();
        const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
        const SShaderSourceRegisterToken& buffer = il.GetSourceRegister(1);
        // The moves that replace a load write its data and nothing more, so a load that also
        // returns a mapping status stays, as does one whose destination is no plain temporary of
        // full precision.
        if (header.opcode != load_ || header.hasPredicate || header.returnsMappingStatus ||
            !IsPlain(destination) || destination.precision != ILPrecision::Full ||
            buffer.kind != ILRegister::ConstantBuffer)
            return {};
        std::optional<Place> place;
        if (load_ == Op::LoadRaw) {
            // A raw load has its byte offset as a known constant and its buffer as an operand; the
            // other kind of load takes both from the pointer.
            const std::optional<uint32_t> offset = FindConstant(il, 0, 0);
            if (offset && *offset < kMostBytes && SourceTokenHasNoModifiers(buffer))
                place = {buffer.number, *offset};
        } else if (const Place* pointed = FindPlace(il.GetSourceRegister(0))) {
            place = *pointed;
        }
        // Moves read whole components of four bytes: offset 24 is component 6, while 26 lies
        // within one and leaves the load as it is.
        return place && place->offset % sizeof(uint32_t) == 0 ? place : std::nullopt;
    }

    std::optional<Place> FindPointer(const CShaderInstruction& il) const
    {
        const SShaderOpcodeToken& header = il.GetHeader();
        const SShaderSourceRegisterToken& from = il.GetSourceRegister(0);
        if (header.hasPredicate || !IsPlain(il.GetDestinationRegister(0)) ||
            !il.GetDestinationRegister(0).Writes(0))
            return {};
        if (header.opcode == Op::AddressOf)
            return from.kind == ILRegister::ConstantBuffer && !from.hasIndirect && !from.hasAccess
                       ? std::optional(Place{from.number, 0})
                       : std::nullopt;
        const bool isWide = header.opcode == Op::AddInt64;
        // An addition is followed where the pointer is the first operand and the constant the
        // second.
        const Place* place = isWide || header.opcode == Op::AddInt ? FindPlace(from) : nullptr;
        const std::optional<uint32_t> offset = place ? FindConstant(il, 1, 0) : std::nullopt;
        // The upper half of a 64-bit constant has to be known and zero. AddInt has no upper half,
        // so zero stands in for it.
        const std::optional<uint32_t> high = isWide && offset ? FindConstant(il, 1, 1) : 0;
        // Both parts are below 65536 before they are added, so the sum cannot wrap: 65520 + 32 is
        // refused, 256 + 16 gives 272. A negative constant is a huge unsigned number and is
        // refused too.
        if (!offset || high != 0u || *offset >= kMostBytes || place->offset + *offset >= kMostBytes)
            return {};
        return Place{place->buffer, place->offset + *offset};
    }

    std::optional<uint32_t> FindConstant(const CShaderInstruction& il, uint32_t source,
                                         uint32_t channel) const
    {
        const SKnownValue value = ReadKnownSource(il, source, channel, known_);
        return value.IsConstant() ? std::optional(value.value) : std::nullopt;
    }

    void Follow(const CShaderInstruction& il, const std::optional<Place>& pointer)
    {
        if (IsFlowControl(il.GetHeader().opcode)) {
            places_.Clear();
            return known_.ForgetAll();
        }
        SKnownResults results;
        // Whether a predicated write takes place is open, so such an instruction makes its
        // registers forgotten and teaches nothing.
        if (!il.GetHeader().hasPredicate)
            results = ComputeKnownResults(il, known_);
        for (uint32_t d = 0; d < GetOpcodeNumDestinations(il.GetHeader()); ++d) {
            const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(d);
            if (token.kind != ILRegister::Temporary || token.hasIndirect || token.hasIndirectOffset)
                continue;
            // A write to y or w alone also drops the pointer: places are kept by register, not by
            // component.
            places_.Remove(token.number);
            for (uint32_t c = 0; c < kChannelCount; ++c) {
                if (!token.Writes(c))
                    continue;
                known_.Forget(token.number, c);
                if (d == 0 && !token.saturate && results.facts[0][c].IsConstant())
                    known_.Learn(token.number, c, results.facts[0][c]);
            }
        }
        // Comes after the loop, which has just removed the old entry of this same register.
        if (pointer)
            known_.Check(places_.Insert(il.GetDestinationRegister(0).number, *pointer));
    }

    // One move for each row of the buffer.
    static void Read(const CShaderInstruction& il, const Place& place, CILEmitter& emit)
    {
        const SShaderDestinationRegisterToken& destination = il.GetDestinationRegister(0);
        const SShaderSwizzle elements = il.GetSourceRegister(1).Swizzle();
        // Number of the component in the buffer that goes to channel c. Offset 24 with the element
        // y gives 6 + 1 = 7, which is w of row 1.
        const auto componentOf = [&](uint32_t c) { return place.offset / sizeof(uint32_t) + elements[c]; };
        emit.InPlaceOf(il);
        uint32_t left = destination.writeMask;
        while (left != 0 && emit) {
            // The lowest channel still open picks the row, and the others in that row join it.
            // Offset 8 with xyzw needs components 2 to 5: one move writes xy from zw of row 0, the
            // next writes zw from xy of row 1.
            const uint32_t row = componentOf(std::countr_zero(left)) / kChannelCount;
            uint32_t mask = 0, swizzle = 0;
            for (uint32_t c = 0; c < kChannelCount; ++c)
                if ((left >> c & 1) != 0 && componentOf(c) / kChannelCount == row) {
                    mask |= 1u << c;
                    swizzle |= componentOf(c) % kChannelCount << 2 * c;
                }
            left &= ~mask;
            SShaderSourceRegisterToken source(ILRegister::ConstantBuffer, place.buffer, swizzle);
            source.hasIndirectOffset = true;
            CILStep move = emit.Op(Op::Move);
            move.DstOf(il, SShaderWriteMask(mask)).Src(source);
            if (move.Get())
                move.Get()->SetSourceIndirectOffset(0, static_cast<int32_t>(row));
        }
    }

    static constexpr uint32_t kMostBytes = 1u << 16; // of a buffer

    const ILOpcode load_;
    CKnownValues known_;
    HashMap<uint32_t, Place> places_; // of pointers, by temporary
};

ErrorCode FoldLoads(SShaderILState& program, ILOpcode load)
{
    if (program.constantBuffers->GetCount() == 0)
        return ErrorCode::Success;
    return ForEachFunction(program, [&](CShaderILFunction& function) {
        return RewriteFunction(program, function, [load](CShaderInstructionList& old, CILEmitter& emit) {
            // Each function gets a new folder, as registers known in one say nothing about the
            // next.
            PointerFolder(load).Run(old, emit);
        });
    });
}

} // namespace

ErrorCode FoldConstantPointers(SShaderILState& program) { return FoldLoads(program, ILOpcode::LoadElement); }

ErrorCode FoldConstantLoads(SShaderILState& program) { return FoldLoads(program, ILOpcode::LoadRaw); }

} // namespace OXA
