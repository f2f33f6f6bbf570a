// Operations that the client's language has no words for. A program asks for one by writing to element 0 of
// a structured UAV that exists for nothing else: an operation code, arguments, and then perhaps it reads a
// result. The requests become what they stand for, and the UAV goes.
//
// Two pixel shaders may hand values to each other: the first one tells its name and writes them, the second
// one asks for that name and reads them in the same order.
#include "ilrewrite/functions.h"
#include "ilrewrite/ordered_accesses.h"
#include "ilrewrite/rewrites.h"
#include "shader/pixel_shader.h"

#include <algorithm>
#include <iterator>
#include <optional>

namespace OXA {
namespace {

// Bytes within the element.
constexpr uint32_t kCodeOffset = 0;
constexpr uint32_t kArgumentOffset = 4;
constexpr uint32_t kSlotBytes = 16;
constexpr uint32_t kFirstSlots[] = {12, 76}; // in two forms
constexpr uint32_t kResults[] = {60, 124};   // likewise
constexpr uint32_t kMarkerOffset = 76;
constexpr uint32_t kMarker[] = {0x7A647176, 0x6C736C68, 0x6E747865, 0}; // "vqdz", "hlsl", "extn"

enum class Request : uint32_t
{
    OrderAccesses = 1, // after the last synchronisation: pixels take turns
    KeepValue = 10,    // the store to slot 0 stays
    PairPerPixel = 1002,
    PairPerSample = 1003,
    NameFirst = 1004, // of the pair, for the second one
    NameThis = 1005,
    ReadValue = 1011,
    WriteValue = 1012,
    None = 0xFFFFFFFF,
};

std::optional<uint32_t> FindImmediate(const CShaderInstruction& il, uint32_t source)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    if (token.kind != ILRegister::Immediate || token.number != 1 || !SourceTokenHasNoModifiers(token))
        return {};
    return il.GetSourceImmediateValue(source, 0);
}

bool IsIn(const uint32_t (&slots)[2], uint32_t offset)
{
    return std::ranges::any_of(slots, [offset](uint32_t slot) { return offset - slot < kSlotBytes; });
}

class ExtensionLowering
{
public:
    ExtensionLowering(SShaderILState& program, SPixelProperties* pixel, uint32_t uav)
        : program_(program), pixel_(pixel), uav_(uav)
    {
    }

    // Programs may have a UAV of that size for purposes of their own.
    ErrorCode FindMarker(bool& hasMarker)
    {
        uint32_t found = 0;
        const ErrorCode status =
            ForEachInstruction(*program_.GetMainFunction(), [&](const CShaderInstruction& il) {
                if (const std::optional<uint32_t> offset = FindStoreOffset(il);
                    offset && FindImmediate(il, 0) == 0u)
                    ForEachStoredWord(il, *offset, [&](uint32_t byte, uint32_t value) {
                        const uint32_t word = (byte - kMarkerOffset) / sizeof(uint32_t);
                        if (byte % sizeof(uint32_t) == 0 && word < std::size(kMarker) &&
                            value == kMarker[word])
                            found |= 1u << word;
                    });
                return ErrorCode::Success;
            });
        hasMarker = found == (1u << std::size(kMarker)) - 1;
        return status;
    }

    ErrorCode Run()
    {
        const ErrorCode status =
            ForEachFunction(program_, [this](CShaderILFunction& function) { return Lower(function); });
        if (Ok(status) && !keepsAccesses_)
            program_.uavs->UnDeclare(uav_);
        return status;
    }

private:
    struct State
    {
        Request request = Request::None;
        uint32_t argument = 0xFFFFFFFF;
        std::optional<uint32_t> slot0;           // the instruction that stores it
        std::optional<uint32_t> constantInSlot0; // likewise
        std::optional<uint32_t> result;          // the instruction that reads it
        std::optional<uint32_t> synchronisation;
    };
    enum class Fate : uint8_t
    {
        Stays,
        Goes,
        ReadsValue, // of the first shader
        WritesValue,
    };

    // Where a store writes to the UAV.
    std::optional<uint32_t> FindStoreOffset(const CShaderInstruction& il) const
    {
        const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(0);
        const bool isOurs = il.GetHeader().opcode == ILOpcode::StoreStructured &&
                            token.kind == ILRegister::UAV && token.number == uav_ && !token.hasIndirect;
        return isOurs ? FindImmediate(il, 1) : std::nullopt;
    }

    template <class Visit>
    static void ForEachStoredWord(const CShaderInstruction& il, uint32_t offset, Visit visit)
    {
        const SShaderSourceRegisterToken& data = il.GetSourceRegister(2);
        for (uint32_t c = 0; data.kind == ILRegister::Immediate && c < kChannelCount; ++c)
            if (il.GetDestinationRegister(0).Writes(c))
                visit(offset + c * static_cast<uint32_t>(sizeof(uint32_t)),
                      il.GetSourceImmediateValue(2, data.number == 1 ? 0 : c));
    }

    ErrorCode Lower(CShaderILFunction& function)
    {
        CShaderInstructionList* instructions = function.GetInstructions();
        if (!instructions)
            return ErrorCode::OutOfMemory;
        const uint32_t count = instructions->GetInstructionCount();
        fates_.Clear();
        ErrorCode status = fates_.Resize(count);
        state_ = {};
        changes_ = false;
        for (uint32_t i = 0; i < count && Ok(status); ++i)
            status = Classify(*instructions, i);
        if (!Ok(status) || !changes_)
            return status;
        return RewriteFunction(program_, function, [this](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; i < old.GetInstructionCount() && emit; ++i)
                if (fates_[i] == Fate::Stays)
                    emit.Move(old, i);
                else if (fates_[i] != Fate::Goes)
                    HandOver(*old.GetInstruction(i), fates_[i] == Fate::WritesValue, emit);
        });
    }

    void HandOver(const CShaderInstruction& il, bool writes, CILEmitter& emit)
    {
        const uint32_t value = values_++;
        pixel_->pairedValues = std::max(pixel_->pairedValues, values_);
        emit.InPlaceOf(il);
        if (writes)
            emit.Op(ILOpcode::Move)
                .Dst({ILRegister::PairedValue, value, il.GetDestinationRegister(0).WriteMask()})
                .SrcOf(il, 2);
        else
            emit.Op(ILOpcode::Move)
                .DstOf(il)
                .Src({ILRegister::PairedValue, value, il.GetSourceRegister(2).swizzle});
    }

    ErrorCode Classify(CShaderInstructionList& instructions, uint32_t i)
    {
        const CShaderInstruction& il = *instructions.GetInstruction(i);
        const SShaderSourceRegisterToken& loaded = il.GetSourceRegister(2);
        if (il.GetHeader().opcode == ILOpcode::Synchronise) {
            state_.synchronisation = i;
        } else if (il.GetHeader().opcode == ILOpcode::CounterIncrement &&
                   il.GetDestinationRegister(1).kind == ILRegister::UAV &&
                   il.GetDestinationRegister(1).number == uav_) {
            state_ = {}; // a new request
            Remove(i);
        } else if (il.GetHeader().opcode == ILOpcode::LoadStructured && loaded.kind == ILRegister::UAV &&
                   loaded.number == uav_ && SourceTokenHasNoModifiers(loaded)) {
            Remove(i);
            if (const std::optional<uint32_t> offset = FindImmediate(il, 1);
                offset && IsIn(kResults, *offset))
                state_.result = i;
            return Carry(instructions);
        } else if (const std::optional<uint32_t> offset = FindStoreOffset(il)) {
            Remove(i);
            ReadStore(il, i, *offset);
            return Carry(instructions);
        }
        return ErrorCode::Success;
    }

    void ReadStore(const CShaderInstruction& il, uint32_t i, uint32_t offset)
    {
        ForEachStoredWord(il, offset, [&](uint32_t byte, uint32_t value) {
            if (byte == kCodeOffset)
                state_.request = static_cast<Request>(value);
            else if (byte == kArgumentOffset)
                state_.argument = value;
        });
        const bool isConstant = il.GetSourceRegister(2).kind == ILRegister::Immediate;
        if (IsIn(kFirstSlots, offset)) {
            state_.slot0 = i;
            state_.constantInSlot0 = isConstant ? std::optional(i) : std::nullopt;
        }
    }

    // As soon as a request is complete.
    ErrorCode Carry(CShaderInstructionList& instructions)
    {
        if (state_.request == Request::KeepValue && state_.constantInSlot0) {
            fates_[*state_.constantInSlot0] = Fate::Stays;
            keepsAccesses_ = true;
            state_.request = Request::None;
        } else if (state_.request == Request::OrderAccesses && state_.synchronisation) {
            constexpr uint32_t kFirstForAll = 128;
            const std::optional<uint32_t> uav =
                state_.argument < kFirstForAll ? std::optional(state_.argument) : std::nullopt;
            Remove(*state_.synchronisation);
            state_.request = Request::None;
            return MarkMemoryAccesses(instructions, *state_.synchronisation, uav);
        } else if (pixel_ && Pair(instructions)) {
            state_.request = Request::None;
        }
        return ErrorCode::Success;
    }

    // Whether a request of a pair was complete.
    bool Pair(CShaderInstructionList& instructions)
    {
        SPixelPairing& pairing = pixel_->pairing;
        const auto name = [&](std::optional<uint32_t>& into) {
            if (state_.constantInSlot0)
                into = instructions.GetInstruction(*state_.constantInSlot0)->GetSourceImmediateValue(2, 0);
            return state_.constantInSlot0.has_value();
        };
        const auto handOver = [&](std::optional<uint32_t> by, OXA_SHADING_RATE rate, Fate fate) {
            if (by && pairing.rate == rate)
                fates_[*by] = fate;
            return by.has_value();
        };
        switch (state_.request) {
        case Request::PairPerPixel:
            pairing.rate = OXA_SHADING_RATE::Pixel;
            return true;
        case Request::PairPerSample:
            pairing.rate = OXA_SHADING_RATE::Sample;
            return true;
        case Request::NameFirst:
            return name(pairing.first);
        case Request::NameThis:
            return name(pairing.name);
        case Request::ReadValue:
            return handOver(state_.result, OXA_SHADING_RATE::Sample, Fate::ReadsValue);
        case Request::WriteValue:
            return handOver(state_.slot0, OXA_SHADING_RATE::Pixel, Fate::WritesValue);
        default:
            return false;
        }
    }

    void Remove(uint32_t i)
    {
        fates_[i] = Fate::Goes;
        changes_ = true;
    }

    SShaderILState& program_;
    SPixelProperties* const pixel_;
    const uint32_t uav_;
    Array<Fate> fates_;   // by instruction of the function
    uint32_t values_ = 0; // that went to the other shader, or came from it
    State state_;
    bool changes_ = false;
    bool keepsAccesses_ = false;
};

} // namespace

bool HasExtensionView(const SShaderILState& program)
{
    constexpr uint32_t kStrides[] = {864, 860};
    const CShaderResourceDecl& uavs = *program.uavs;
    const uint32_t uav = uavs.GetMaxNumber(); // the last one
    return uavs.IsDeclared(uav) && uavs.GetReturnType(uav) == SHADER_RESOURCE_RETURN_TYPE::Structured &&
           std::ranges::find(kStrides, uavs.GetResourceStride(uav)) != std::end(kStrides);
}

ErrorCode LowerShaderExtensions(SShaderILState& program, SPixelProperties* pixel)
{
    if (!HasExtensionView(program))
        return ErrorCode::Success;
    ExtensionLowering lowering(program, pixel, program.uavs->GetMaxNumber());
    bool hasMarker = false;
    const ErrorCode status = lowering.FindMarker(hasMarker);
    if (!Ok(status) || !hasMarker)
        return status;
    const ErrorCode lowered = lowering.Run();
    if (pixel) {
        pixel->pairing.makesRequests = true;
        pixel->hasPhases |= pixel->pairing.first.has_value();
    }
    return lowered;
}

} // namespace OXA
