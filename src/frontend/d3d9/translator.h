// From a program of shader models 1 to 3 to the input language: fills a new shader object with what the
// program declares and does.
//
// An instruction reads its operands, and writes what it computes:
//
//     Write(ILOpcode::MultiplyFloat, {Read(instruction, 0), Read(instruction, 1)});
//
// One that takes several steps keeps values in between in temporaries of the translator:
//
//     Compute(ILOpcode::RoundDown, To(kScratch), {Read(instruction, 0)});
//     Write(ILOpcode::FloatToInt, {From(kScratch)});
//
// Arithmetic, flow control and constants are the same for all programs. Stages add their registers and
// textures: vertex_translator.h, pixel_translator.h.
#pragma once

#include "frontend/d3d9/constants.h"
#include "frontend/d3d9/operands.h"
#include "ilrewrite/emitter.h"
#include "shader/shader.h"

#include <optional>

namespace OXA::Tokens {

struct ProgramConstants
{
    const DefinedConstants& defined;
    // Older runtimes change constants that the program defines.
    bool areFixed;
};

class Translator
{
public:
    Translator(std::span<const uint32_t> program, const ProgramConstants& constants, CShader& shader);
    virtual ~Translator() = default;

    // Fails for a program that makes no sense.
    ErrorCode Run();

protected:
    // Temporaries behind those that programs may have.
    enum Temporary : uint32_t
    {
        kProgramTemporaries = 32,
        kAddress = kProgramTemporaries,
        kLoopRegister,
        kScratch,               // three, for the steps of one instruction
        kResult = kScratch + 3, // in front of its last step
        kModified,              // sources of that instruction
        kFirstOfStage = kModified + Instruction::kSources,
        kTemporariesOfStage = 12,
        kFirstOfLoops = kFirstOfStage + kTemporariesOfStage,
    };
    static Target To(uint32_t temporary, SShaderWriteMask mask = {})
    {
        return {ILRegister::Temporary, temporary, mask};
    }
    static Source From(uint32_t temporary, SShaderSwizzle swizzle = {})
    {
        return {ILRegister::Temporary, temporary, swizzle};
    }

    // --- Stages. Registers that a program may not name there are refused.
    virtual Source FindSource(const Parameter& parameter);
    virtual Target FindTarget(const Parameter& parameter);
    virtual void Declare(const Instruction& instruction) = 0;
    // What no other program has.
    virtual void TranslateOfStage(const Instruction& instruction) = 0;
    // In front of the first instruction, and at the end of the main program.
    virtual void BeginMain() {}
    virtual void FinishMain() {}
    virtual void FinishProgram() {}
    // Under its modifiers.
    virtual Source Modify(const Source& source, const Parameter& parameter, uint32_t place);
    // Around each instruction that writes a register.
    virtual void BeginWrite(const Instruction& instruction);
    virtual void EndWrite(const Instruction&) {}

    // --- Operands of the instruction that is translated.
    Source Read(const Instruction& instruction, uint32_t source)
    {
        return ReadAs(instruction.sources[source], source);
    }
    Source ReadAs(const Parameter& parameter, uint32_t place);
    Source IndexOf(const Parameter& parameter);

    // The texture and the sampler with the number that the program names.
    struct SampledTexture
    {
        uint32_t number = 0;
        Source resource;
        Source sampler;
    };
    SampledTexture FindTexture(const Parameter& parameter, uint32_t samplers);
    // Once: a texture keeps the type that it was first declared with.
    void DeclareTexture(uint32_t number, SHADER_RESOURCE_TYPE type);

    // --- Steps.
    void Compute(const SShaderOpcodeToken& header, const Target& target, Sources sources);
    // The last one: goes where the instruction says, under its predicate.
    void Write(const SShaderOpcodeToken& header, Sources sources);
    // Without a result.
    void Do(const SShaderOpcodeToken& header, Sources sources = {}, uint32_t label = 0);

    bool HasPredicate() const { return predicate_.has_value(); }

    void Refuse() { emit_.Check(Refused()); }

    Reader reader_;
    CShader& shader_;
    SShaderILState& program_;
    CILEmitter emit_;
    Target target_;

private:
    void Translate(const Instruction& instruction);
    void TranslateOperation(const Instruction& instruction);
    void DeclareTemporaries();
    Source ReadConstant(ConstantType type, const Parameter& parameter);
    void Append(CILStep& step, Sources sources);
    void Emit(const SShaderOpcodeToken& header, const Target& target, Sources sources,
              const SShaderSourceRegisterToken* predicate);
    void WriteSomeOfPredicate(SShaderOpcodeToken comparison, Sources sources);

    // --- arithmetic.cpp
    void TranslateSubtraction(const Instruction& instruction);
    void TranslateComparison(const Instruction& instruction);
    void TranslateSelect(const Instruction& instruction);
    void TranslateDistance(const Instruction& instruction);
    void TranslateLight(const Instruction& instruction);
    void TranslatePartialExponent(const Instruction& instruction);
    void TranslatePartialLogarithm(const Instruction& instruction);
    void TranslateMatrixProduct(const Instruction& instruction);
    void TranslateDot2Add(const Instruction& instruction);
    void TranslateNormalize(const Instruction& instruction);

    // --- flow_control.cpp
    // Loops and repetitions that are open. Each has a temporary: its counter, and what the loop register was.
    struct OpenLoop
    {
        uint32_t temporary;
        bool hasRegister;
        Source counts; // first value and step of the register
    };
    static constexpr uint32_t kMostLoops = 4; // and as many repetitions
    static constexpr uint32_t kLabels = 2048;

    void TranslateCondition(const Instruction& instruction);
    void TranslateCall(const Instruction& instruction);
    void TranslateLabel(const Instruction& instruction);
    void TranslateReturn(const Instruction& instruction);
    void TranslateLoop(const Instruction& instruction);
    void TranslateLoopEnd(const Instruction& instruction);
    Source ReadCondition(const Parameter& parameter, SShaderOpcodeToken& header);
    bool IsLabelSeen(const Parameter& label) const { return labels_[label.Number()]; }

    const ProgramConstants constants_;
    std::optional<SShaderSourceRegisterToken> predicate_;
    bool isInMain_ = true;
    bool hasReturned_ = false; // the instruction before was a return
    std::bitset<kLabels> labels_;
    OpenLoop loops_[2 * kMostLoops];
    uint32_t openLoops_ = 0;
    uint32_t firstLoopTemporary_ = kFirstOfLoops; // of the function
    uint32_t temporaries_ = kFirstOfLoops;        // so far
};

} // namespace OXA::Tokens
