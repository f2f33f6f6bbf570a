// Operations that the client's language has no words for. A program asks for one by writing to element 0 of
// a structured UAV that exists for nothing else: an operation code, arguments, and then perhaps it reads a
// result. The requests become what they stand for, and the UAV goes.
#include "ilrewrite/functions.h"
#include "ilrewrite/ordered_accesses.h"
#include "ilrewrite/rewrites.h"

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
constexpr uint32_t kMarkerOffset = 76;
constexpr uint32_t kMarker[] = {0x7A647176, 0x6C736C68, 0x6E747865, 0}; // "vqdz", "hlsl", "extn"

enum class Request : uint32_t
{
    OrderAccesses = 1, // after the last synchronisation: pixels take turns
    KeepValue = 10,    // the store to slot 0 stays
    // Two pixel shaders that hand values to each other.
    FirstPairing = 1002,
    LastPairing = 1012,
    None = 0xFFFFFFFF,
};

std::optional<uint32_t> FindImmediate(const CShaderInstruction& il, uint32_t source)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    if (token.kind != ILRegister::Immediate || token.number != 1 || !SourceTokenHasNoModifiers(token))
        return {};
    return il.GetSourceImmediateValue(source, 0);
}

bool IsInSlot0(uint32_t offset)
{
    return std::ranges::any_of(kFirstSlots, [offset](uint32_t slot) { return offset - slot < kSlotBytes; });
}

class ExtensionLowering
{
public:
    ExtensionLowering(SShaderILState& program, SHADER_TYPE stage, uint32_t uav)
        : program_(program), stage_(stage), uav_(uav)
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
        std::optional<uint32_t> constantInSlot0; // the instruction that stores it
        std::optional<uint32_t> synchronisation;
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
        isRequest_.Clear();
        ErrorCode status = isRequest_.Resize(count);
        state_ = {};
        changes_ = false;
        for (uint32_t i = 0; i < count && Ok(status); ++i)
            status = instructions->GetInstruction(i) ? Classify(*instructions, i)
                                                     : CShaderInstructionList::kNoInstruction;
        if (!Ok(status) || !changes_)
            return status;
        return RewriteFunction(program_, function, [this](CShaderInstructionList& old, CILEmitter& emit) {
            for (uint32_t i = 0; i < old.GetInstructionCount() && emit; ++i)
                if (!isRequest_[i])
                    emit.Move(old, i);
        });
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
        if (IsInSlot0(offset))
            state_.constantInSlot0 = isConstant ? std::optional(i) : std::nullopt;
    }

    // As soon as a request is complete.
    ErrorCode Carry(CShaderInstructionList& instructions)
    {
        if (state_.request == Request::KeepValue && state_.constantInSlot0) {
            isRequest_[*state_.constantInSlot0] = false;
            keepsAccesses_ = true;
            state_.request = Request::None;
        } else if (state_.request == Request::OrderAccesses && state_.synchronisation) {
            constexpr uint32_t kFirstForAll = 128;
            const std::optional<uint32_t> uav =
                state_.argument < kFirstForAll ? std::optional(state_.argument) : std::nullopt;
            Remove(*state_.synchronisation);
            state_.request = Request::None;
            return MarkMemoryAccesses(instructions, *state_.synchronisation, uav);
        } else if (stage_ == SHADER_TYPE::Pixel && state_.request >= Request::FirstPairing &&
                   state_.request <= Request::LastPairing) {
            return ErrorCode::Failure; // shaders are not paired yet
        }
        return ErrorCode::Success;
    }

    void Remove(uint32_t i) { changes_ = isRequest_[i] = true; }

    SShaderILState& program_;
    const SHADER_TYPE stage_;
    const uint32_t uav_;
    Array<bool> isRequest_; // by instruction of the function
    State state_;
    bool changes_ = false;
    bool keepsAccesses_ = false;
};

} // namespace

ErrorCode LowerShaderExtensions(SShaderILState& program, SHADER_TYPE stage)
{
    constexpr uint32_t kStrides[] = {864, 860};
    const CShaderResourceDecl& uavs = *program.uavs;
    const uint32_t uav = uavs.GetMaxNumber(); // the last one
    const uint32_t stride = uavs.GetResourceStride(uav);
    if (!uavs.IsDeclared(uav) || uavs.GetReturnType(uav) != SHADER_RESOURCE_RETURN_TYPE::Structured ||
        (stride != kStrides[0] && stride != kStrides[1]))
        return ErrorCode::Success;
    ExtensionLowering lowering(program, stage, uav);
    bool hasMarker = false;
    const ErrorCode status = lowering.FindMarker(hasMarker);
    return Ok(status) && hasMarker ? lowering.Run() : status;
}

} // namespace OXA
