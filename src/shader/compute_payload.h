// What a compute thread brings for each of its lanes: their places in the thread group. The compiler lays
// the numbers out, and the client's driver copies them from the output record.
#pragma once

#include "ir/program/translation_context.h"
#include "support/arrays.h"

namespace OXA {

class CComputeShader;

enum class LaneNumber : uint8_t
{
    X,
    Y,
    Z,
    Index, // counts all threads of the group
};

// What the payload calls it.
constexpr SPayloadItem ItemOf(LaneNumber number, uint32_t half)
{
    return number == LaneNumber::Index
               ? SPayloadItem{PayloadKind::ComputeLocalIndex, half}
               : SPayloadItem{PayloadKind::ComputeLocalId, static_cast<uint32_t>(number), half};
}

class CLaneNumbers
{
public:
    // How wide the numbers are.
    enum class Form : uint8_t
    {
        Dwords,
        Words,        // two numbers of eight lanes share a register
        WordRegisters // the same, but each has a register of its own: OpenCL
    };

    explicit CLaneNumbers(const CComputeShader& shader);

    uint32_t Count() const { return count_; }
    LaneNumber operator[](uint32_t i) const { return numbers_[i]; }
    Form GetForm() const { return form_; }
    // The index serves as the place in this direction, too, which then isn't brought itself.
    bool IsAlongIndex(LaneNumber number) const { return isLine_ && number != LaneNumber::Index; }

    // Whether the run that begins with a number has 16 bits for each.
    bool IsPacked(uint32_t first, uint32_t lanes) const
    {
        return form_ != Form::Dwords && !(StartsWide(lanes) && first == 0);
    }

    // Registers for all numbers of a thread.
    uint32_t CountRegisters(uint32_t lanes) const;
    // Where the number of a lane lies, in bytes. OpenCL's runtime places them itself.
    uint32_t OffsetOf(uint32_t number, uint32_t lane, uint32_t lanes) const;

    // Calls the body with each register, or each run of them, that holds one number or two: the first of
    // them, how many they are, the half of the dispatch, and the registers.
    template <class Body>
    void ForEachRun(uint32_t lanes, Body body) const
    {
        const uint32_t halves = lanes == 32 ? 2 : 1;
        const uint32_t registers = form_ == Form::Dwords && lanes > 8 ? 2 : 1;
        for (uint32_t i = 0; i < count_;) {
            const uint32_t numbers = SharesRegister(i, lanes) ? 2 : 1;
            for (uint32_t half = 0; half < halves; ++half)
                body(i, numbers, half, registers);
            i += numbers;
        }
    }

private:
    // An odd number of them leaves the first one alone, and wide.
    bool StartsWide(uint32_t lanes) const { return form_ == Form::Words && lanes == 8 && count_ % 2 != 0; }
    bool SharesRegister(uint32_t i, uint32_t lanes) const
    {
        return form_ == Form::Words && lanes == 8 && !(StartsWide(lanes) && i == 0);
    }

    LaneNumber numbers_[4] = {};
    uint32_t count_ = 0;
    Form form_;
    bool isLine_ = false;
};

// What OpenCL's runtime tells all threads beside the size of the dispatch, eight dwords to a register.
enum class RuntimeValue : uint8_t
{
    // Addresses of buffers.
    UAV,
    Resource,
    ConstantBuffer,
    // Pointers of unknown memory reach private and shared memory through windows of the address space: the
    // numbers 0 and 1 are their starts, 2 and 3 their sizes.
    Window,
    // Where a variable begins in the memory of the group, when the dispatch gives the sizes.
    SharedVariable,
};

struct SRuntimeValue
{
    RuntimeValue what = RuntimeValue::UAV;
    uint32_t number = 0;
    SPayloadItem item; // the register
    uint32_t dword = 0;
    bool opensRegister = false;
};

// In the order of the payload; nothing for other clients.
ErrorCode ListRuntimeValues(const CComputeShader& shader, uint32_t addressBytes,
                            Array<SRuntimeValue>& values);

} // namespace OXA
