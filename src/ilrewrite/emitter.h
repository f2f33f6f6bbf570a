// Writes instructions of the input language:
//
//     CILEmitter emit(program, version);
//     emit.Op(ILOpcode::Move).Dst(flag).Src(ILImmediate(1));
//     emit.Op(Testing(ILOpcode::BreakConditional, ILTest::NonZero)).Src(flagValue);
//     return emit.Status();
//
// After a failure nothing more is written, so that a sequence tests once, at its end.
#pragma once

#include "il/program.h"
#include "il/token_builders.h"
#include "support/status.h"

namespace OXA {

constexpr SShaderOpcodeToken Testing(ILOpcode opcode, ILTest test)
{
    SShaderOpcodeToken header = opcode;
    header.test = test;
    return header;
}
constexpr SShaderOpcodeToken Comparing(ILOpcode opcode, ILComparison comparison)
{
    SShaderOpcodeToken header = opcode;
    header.comparison = comparison;
    return header;
}
constexpr SImmediateSourceOperand ILImmediate(uint32_t value) { return MakeImmediateSourceOperand(value); }
constexpr SImmediateSourceOperand ILImmediate(uint32_t x, uint32_t y, uint32_t z, uint32_t w)
{
    return {{ILRegister::Immediate, kChannelCount}, {x, y, z, w}};
}

class CILEmitter;

// The instruction that is being written. Operands fill up in the order of the calls; the program gets it at
// the end of the statement.
class CILStep
{
public:
    CILStep(const CILStep&) = delete;
    ~CILStep();

    CILStep& Dst(const SShaderDestinationRegisterToken& token);
    CILStep& Src(const SShaderSourceRegisterToken& token);
    CILStep& Src(const SImmediateSourceOperand& immediate);
    // An operand of another instruction, with its addressing. The second form reads it in another order.
    CILStep& DstOf(const CShaderInstruction& from, uint32_t index = 0);
    CILStep& DstOf(const CShaderInstruction& from, SShaderWriteMask mask);
    CILStep& SrcOf(const CShaderInstruction& from, uint32_t index);
    CILStep& SrcOf(const CShaderInstruction& from, uint32_t index, SShaderSwizzle swizzle);
    // A register that chooses elements for other operands, and may be an element itself.
    CILStep& SrcIndex(const SShaderSourceRegisterToken& index, int32_t element);

    // Only the channels run where the predicate holds.
    CILStep& Predicate(SShaderSourceRegisterToken predicate, bool inverse = false);
    CILStep& PredicateOf(const CShaderInstruction& from);

    // For everything else. Null after a failure.
    CShaderInstruction* Get() const { return instruction_; }

private:
    friend CILEmitter;
    CILStep(CILEmitter& emitter, CShaderInstruction* instruction)
        : emitter_(emitter), instruction_(instruction)
    {
    }

    CILEmitter& emitter_;
    CShaderInstruction* instruction_;
    uint32_t destinations_ = 0;
    uint32_t sources_ = 0;
};

class CILEmitter
{
public:
    CILEmitter(CShaderInstructionList& program, SHADER_VERSION_TYPE version)
        : program_(program), version_(version)
    {
    }
    CILEmitter(const CILEmitter&) = delete;

    CILStep Op(const SShaderOpcodeToken& header);

    // What follows stands in the place of an instruction of the client's program.
    void InPlaceOf(const CShaderInstruction& instruction);
    // The same, but computes its sources: also for lanes that wait elsewhere, if it reads these. It comes
    // next when it is moved or copied.
    void InFrontOf(const CShaderInstruction& instruction);
    // An instruction of another program: the first form takes it over, the second leaves it there.
    void Move(CShaderInstructionList& from, uint32_t index);
    void Copy(const CShaderInstruction& instruction);
    const CShaderInstructionList& Program() const { return program_; }
    // To change what was written last. Null after a failure.
    CShaderInstruction* Last() const;

    ErrorCode Status() const { return status_; }
    explicit operator bool() const { return Ok(status_); }
    void Check(ErrorCode status) { Merge(status_, status); }

private:
    friend CILStep;

    CShaderInstructionList& program_;
    SHADER_VERSION_TYPE version_;
    ErrorCode status_ = ErrorCode::Success;
    uint32_t marks_ = 0; // of the next headers
};

} // namespace OXA
