// How translators write IR: one statement an instruction, one status for the whole sequence.
//
//     // 1 / sqrt(x)
//     ir.Op(IROpcode::Vec4Sqrt).Dst(t).Src(x);
//     ir.Op(IROpcode::Vec4Reciprocal).Dst({result, mask}).Src(IRValue(t).Channel(0));
//     return ir.Status();
//
// After the first failure nothing more is created, and the status keeps what went wrong.
#pragma once

#include "il_tokens.h"
#include "ir/classes/factories.h"

#include <bit>
#include <type_traits>

namespace OXA {

class CIRBlock;

// What an instruction reads: a register or an immediate, with the modifiers of that one use.
struct IRValue
{
    uint32_t reg = 0; // the value itself when it is an immediate
    uint8_t swizzle = kIdentitySwizzle;
    bool negate = false;
    bool absolute = false;
    bool isImmediate = false;
    bool elementSelected = false;
    bool quadReplicated = false;
    bool mayBeHalf = false; // the program wants 16 bits of a float, if it is one
    uint8_t element = 0;    // the first that is read

    constexpr IRValue(uint32_t reg, uint8_t swizzle = kIdentitySwizzle) : reg(reg), swizzle(swizzle) {}
    // A register that holds a source of the input program, read as the program reads that source.
    constexpr IRValue(uint32_t reg, const SShaderSourceRegisterToken& source)
        : reg(reg), swizzle(source.Swizzle()), negate(source.negate), absolute(source.absolute),
          mayBeHalf(source.precision == ILPrecision::Bits16)
    {
    }
    static constexpr IRValue Immediate(uint32_t bits)
    {
        IRValue value(bits);
        value.isImmediate = true;
        return value;
    }
    static constexpr IRValue Immediate(float number) { return Immediate(std::bit_cast<uint32_t>(number)); }

    constexpr IRValue operator-() const
    {
        IRValue value = *this;
        value.negate = !value.negate;
        return value;
    }
    constexpr IRValue Absolute() const
    {
        IRValue value = *this;
        value.absolute = true;
        value.negate = false;
        return value;
    }
    constexpr IRValue Swizzled(uint8_t with) const
    {
        IRValue value = *this;
        value.swizzle = with;
        return value;
    }
    // One channel of what this reads, for all four.
    constexpr IRValue Channel(uint32_t channel) const
    {
        return Swizzled(ReplicateSwizzle(SwizzleComponent(swizzle, channel)));
    }
    // One element of the register, for all channels.
    constexpr IRValue Element(uint32_t number) const
    {
        IRValue value = *this;
        value.elementSelected = true;
        value.element = static_cast<uint8_t>(number);
        return value;
    }
    // Four elements of it, the same for every object.
    constexpr IRValue Quad(uint32_t first) const
    {
        IRValue value = *this;
        value.quadReplicated = true;
        value.element = static_cast<uint8_t>(first);
        return value;
    }
};

// What an instruction writes.
struct IRTarget
{
    uint32_t reg = 0;
    uint8_t writeMask = kAllComponents;
    IRDataType type = IRDataType::None; // None: as the instruction's layout says
    bool saturate = false;
    bool mayBeHalf = false; // 16 bits of a float will do
    bool isHalf = false;    // those, and never more

    constexpr IRTarget(uint32_t reg, uint8_t writeMask = kAllComponents, IRDataType type = IRDataType::None)
        : reg(reg), writeMask(writeMask), type(type)
    {
    }
    // A register that is going to a destination of the input program.
    constexpr IRTarget(uint32_t reg, const SShaderDestinationRegisterToken& destination,
                       IRDataType type = IRDataType::None)
        : reg(reg), writeMask(destination.WriteMask()), type(type), saturate(destination.saturate),
          mayBeHalf(destination.precision == ILPrecision::Bits16)
    {
    }
};

class CIRBuilder;

// The instruction that the builder has just appended. Operands fill up in the order of the calls.
class CIRStep
{
public:
    CIRStep& Dst(const IRTarget& target);
    CIRStep& Src(const IRValue& value);
    // Leaves the next operand as the layout made it.
    CIRStep& SkipDst();
    CIRStep& SkipSrc();
    // The message does without this one.
    CIRStep& NoSrc();

    // Flag and index registers stand behind the regular operands.
    CIRStep& ExtraDst(const IRTarget& target);
    CIRStep& ExtraSrc(const IRValue& value);
    // The flag under which it runs; ask for .predicated when you create it.
    CIRStep& Predicate(const IRValue& flag, bool inverse = false);

    // Runs on all channels, whatever branch they are in.
    CIRStep& NoMask();
    CIRStep& ChannelGroup(uint8_t group);
    // The program wants the exact result.
    CIRStep& Precise(bool precise);
    // Of a compare.
    CIRStep& Condition(ILComparison comparison);

    // For what only one kind has, a field or its setter:
    //     .Set(&CIRTransfer::access, {.resourceSlot = slot})
    //     .Set(&CIRVec4Compare::SetComparison, Comparison::Less)
    template <class Kind, class Field>
    CIRStep& Set(Field Kind::*field, const std::type_identity_t<Field>& value)
    {
        if (instruction_)
            static_cast<Kind*>(instruction_)->*field = value;
        return *this;
    }
    template <class Kind, class Argument, class Value>
    CIRStep& Set(void (Kind::*setter)(Argument), const Value& value)
    {
        if (instruction_)
            (static_cast<Kind*>(instruction_)->*setter)(value);
        return *this;
    }
    // Null after a failure.
    CIRInstruction* Get() const { return instruction_; }

private:
    friend CIRBuilder;
    CIRStep(CIRBuilder& builder, CIRInstruction* instruction) : builder_(builder), instruction_(instruction)
    {
    }
    SIRSource* TakeSource(uint32_t index);
    SIRDestination* TakeDestination(uint32_t index);

    CIRBuilder& builder_;
    CIRInstruction* instruction_;
    uint32_t sources_ = 0;
    uint32_t destinations_ = 0;
    uint32_t extraSources_ = 0;
    uint32_t extraDestinations_ = 0;
};

class CIRBuilder
{
public:
    CIRBuilder(CIRBlock& block, uint32_t width) : CIRBuilder(block, width, width) {}
    CIRBuilder(CIRBlock& block, uint32_t width, uint32_t dispatched)
        : block(block), width(width), dispatched(dispatched)
    {
    }
    CIRBuilder(const CIRBuilder&) = delete;
    CIRBuilder& operator=(const CIRBuilder&) = delete;

    CIRBlock& block;
    const uint32_t width;      // channels that an instruction executes
    const uint32_t dispatched; // channels of the thread, which go through branches together
    bool noMask = false;       // for everything that follows

    CIRStep Op(IROpcode opcode, const SIRArguments& arguments = {}) { return Op(opcode, width, arguments); }
    CIRStep Op(IROpcode opcode, uint32_t channels, const SIRArguments& arguments = {});
    // The same once more, for other operands of the same sorts.
    CIRStep Repeat(const CIRInstruction& instruction);

    // A place for jumps and calls.
    void Label(uint32_t label);

    ErrorCode Status() const { return status_; }
    explicit operator bool() const { return Ok(status_); }
    // Takes the status of a step that builds no instruction.
    CIRBuilder& Check(ErrorCode status)
    {
        Merge(status_, status);
        return *this;
    }
    // The input program asks for something that does not exist here: the compile fails.
    void Refuse() { Check(Refused()); }

private:
    CIRInstruction* Append(RefPtr<CIRInstruction> instruction);

    ErrorCode status_ = ErrorCode::Success;
};

} // namespace OXA
