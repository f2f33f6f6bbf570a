// Fills the headers of requests: blocks of registers, most of them copies of another block with some fields
// new. Everything works on all lanes, whichever the program enables.
#pragma once

#include "ir/classes/compute/emitters.h"

#include <optional>
#include <span>

namespace OXA {

// A field is counted in its type, 64 bits in halves, from the first register of a destination on.
struct HeaderStep
{
    enum class Action : uint8_t
    {
        Copy,      // the whole block from a source, unless it lies there already
        CopyNext,  // the same, from behind as many registers of the source
        Clear,     // the whole block
        PutEach,   // so many elements in a row, one from each lane of the source
        PutScaled, // the source, moved up by so many bits
        PutSum,    // the source and a number
        Put,       // the field from a source
        PutGiven,  // the same, but an immediate zero leaves the field as it is
        Insert,    // sets the source's bits in the field
        AddGiven,  // the field grows by the source
        Set,       // the field to a number
        SetBits,
        KeepBits,
        MoveUp, // the field by so many bits
    };

    Action action;
    uint8_t destination = 0;
    uint8_t source = 0;
    NativeType type = NativeType::U32;
    uint8_t element = 0;
    uint32_t value = 0;

    constexpr bool IsCopy() const { return action <= Action::CopyNext; }
};

// Those of an opcode whose header is nothing but fields.
std::span<const HeaderStep> HeaderStepsOf(IROpcode opcode);

class HeaderWriter
{
public:
    explicit HeaderWriter(EmitContext& code) : code_(code) {}

    void Run(std::span<const HeaderStep> steps)
    {
        for (const HeaderStep& step : steps)
            Run(step);
    }
    void Run(const HeaderStep& step);
    // Those that are not 0; the block is to be clear.
    void PutDwords(uint32_t destination, std::span<const uint32_t> dwords);
    void PutTable(uint32_t destination, std::span<const uint32_t> dwords)
    {
        Clear(destination);
        PutDwords(destination, dwords);
    }

    // What the body writes counts only if the source passes the test. The flag is the instruction's extra
    // destination.
    enum class Test : uint8_t
    {
        Equals,
        Differs,
    };
    template <class Body>
    void When(uint32_t source, uint32_t value, Body body, Test test = Test::Equals)
    {
        const SIRSource& operand = code_.ir.Source(source);
        if (operand.isImmediate) {
            if ((operand.Immediate() == value) == (test == Test::Equals))
                body();
            return;
        }
        flag_ = code_.ir.ExtraDestination(0).reg;
        code_.SetUp(NativeOpcode::Compare, NativeType::U32, code_.ir.width)
            .Condition(test == Test::Equals ? ConditionModifier::Equal : ConditionModifier::NotEqual, *flag_)
            .Dst(code_.Null())
            .Src(code_.Source(source).Plain().Element(0))
            .Src(Immediate(value));
        body();
        flag_.reset();
    }
    std::optional<uint32_t> Flag() const { return flag_; }

private:
    void Clear(uint32_t destination);
    void CopyBlock(const HeaderStep& step);
    void PutEach(const HeaderStep& step);
    void PutField(const HeaderStep& step);
    NativeOperand Value(const HeaderStep& step) const;

    EmitContext& code_;
    std::optional<uint32_t> flag_;
};

} // namespace OXA
