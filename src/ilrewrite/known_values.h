// What is known of temporaries at a point of the program, and what operations make of it.
#pragma once

#include "il_instruction.h"
#include "support/arrays.h"

namespace OXA {

// One component.
struct SKnownValue
{
    enum Kind : uint8_t
    {
        Unknown,
        Constant,
        Copy, // of a constant register, which the program can't change
    };

    Kind kind = Unknown;
    ILPrecision precision = ILPrecision::Full;
    uint32_t value = 0; // of a copy: the component, counted over all constant registers

    bool IsConstant() const { return kind == Constant; }
    bool IsCopy() const { return kind == Copy; }
};

// Facts that are learned within a branch end with it. Failures to remember stick.
class CKnownValues
{
public:
    SKnownValue Find(uint32_t temporary, uint32_t component) const;
    void Learn(uint32_t temporary, uint32_t component, const SKnownValue& value);
    void Forget(uint32_t temporary, uint32_t component);
    void ForgetAll();

    void EnterScope();
    void LeaveScope();

    ErrorCode Status() const { return status_; }

private:
    Array<SKnownValue> values_;  // by component
    Array<uint32_t> components_; // in the order of learning; a marker begins each scope
    ErrorCode status_ = ErrorCode::Success;
};

// What an instruction writes, by destination and channel.
struct SKnownResults
{
    SKnownValue facts[2][kChannelCount];
};
SKnownResults ComputeKnownResults(const CShaderInstruction& il, const CKnownValues& known);

} // namespace OXA
