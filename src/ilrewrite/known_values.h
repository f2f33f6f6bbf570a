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
        Copy,         // of a constant register, which the program can't change
        ControlPoint, // the number of the control point that a hull shader's thread computes
        Other,        // anything but the value
    };

    Kind kind = Unknown;
    ILPrecision precision = ILPrecision::Full;
    uint32_t value = 0; // of a copy: the component, counted over all constant registers

    bool operator==(const SKnownValue&) const = default;
    bool IsConstant() const { return kind == Constant; }
    bool IsCopy() const { return kind == Copy; }
    bool IsControlPoint() const { return kind == ControlPoint; }
};

// Facts that are learned within a branch end with it. Failures to remember stick.
class CKnownValues
{
public:
    SKnownValue Find(uint32_t temporary, uint32_t component) const;
    // What was written, or what the condition of the scope says of a value. That leaves the value as it was:
    // behind the scope, the older fact holds again.
    void Learn(uint32_t temporary, uint32_t component, const SKnownValue& value);
    void Assume(uint32_t temporary, uint32_t component, const SKnownValue& value);
    void Forget(uint32_t temporary, uint32_t component);
    void ForgetAll();
    // A condition says nothing of lanes that went another way: what reads those finds no assumptions.
    void HideAssumptions(bool areHidden) { hidesAssumptions_ = areHidden; }

    void EnterScope();
    void LeaveScope();

    ErrorCode Status() const { return status_; }
    void Check(ErrorCode status) { Merge(status_, status); }

private:
    struct Fact
    {
        SKnownValue value;
        bool isAssumed = false;
    };
    struct Step
    {
        uint32_t component; // or a marker, which begins a scope
        Fact before;        // of an assumption
    };
    void Set(uint32_t temporary, uint32_t component, const SKnownValue& value, bool isAssumed);

    Array<Fact> facts_; // by component
    Array<Step> steps_; // in the order of learning
    bool hidesAssumptions_ = false;
    ErrorCode status_ = ErrorCode::Success;
};

SKnownValue ReadKnownSource(const CShaderInstruction& il, uint32_t source, uint32_t channel,
                            const CKnownValues& known);

// What an instruction writes, by destination and channel.
struct SKnownResults
{
    SKnownValue facts[2][kChannelCount];
};
SKnownResults ComputeKnownResults(const CShaderInstruction& il, const CKnownValues& known);
// False where nothing is ever known of the results, whatever the sources are.
bool MayHaveKnownResults(ILOpcode opcode);

} // namespace OXA
