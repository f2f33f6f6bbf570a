// The back translator of vertex, geometry, hull and domain shaders on the vec4 path. One IR
// instruction carries four channels, with the write mask and the swizzles of the input program.
//
// An operation of the input program is one row of the table in dispatch.cpp and one handler here,
// whose body stands in the source named above its group. Operations that differ only in values
// share a handler and have their values in the row:
//
//     void CVec4Translator::TranslateRound(const CShaderInstruction& il, CIRBuilder& ir,
//                                          const SVec4Operation& operation)
//     {
//         FetchOperands(il, ir, 1);
//         Compute(il, ir, operation.opcode).Src(Source(il, 0));
//         StoreDestinationOperand(il, ir, 0);
//     }
//
// A handler returns nothing: the builder keeps the first failure, and that ends the compile.
#pragma once

#include "ir/opcodes.h"
#include "translate/ir_building.h"
#include "translate/translator.h"

namespace OXA {

class CVec4TranslationContext;

// What handlers need to know of an operation beside its operands.
struct SVec4Operation
{
    IROpcode opcode = IROpcode::None;
    IRDataType type = IRDataType::None; // of the result
    uint8_t sources = 0;
    // The generation computes it for both halves of a value at once.
    bool joinsHalves = false;
};

// Structured control flow that is open. A program closes the last one first.
enum class Vec4Construct : uint8_t
{
    None,
    If,
    Switch,
    Loop,
    WhileLoop,
    CountedLoop,
};

class CVec4Translator : public RefCounted
{
public:
    // Empty when there is no memory, or no such generation.
    static RefPtr<CVec4Translator> Create(const STranslationSetup& setup, IStageServices& stage);

    CVec4Translator(const STranslationSetup& setup, IStageServices& stage);

    const STranslationSetup setup;
    CVec4TranslationContext& context;
    IStageServices& stage;

    // Appends the IR of one instruction. Fails for an operation that this path does not have.
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block);

    // --- handler_steps.cpp: every handler computes in temporaries, never in the program's registers.
    // Where 16 channels are executed a value takes two registers, and both belong to its temporary.
    uint32_t RegistersPerValue() const;
    uint32_t SourceTemporary(uint32_t source, uint32_t part = 0) const;
    uint32_t ResultTemporary(uint32_t destination = 0, uint32_t part = 0) const;
    uint32_t AddressRegister(uint32_t index, uint32_t part = 0) const;
    uint32_t FlagRegister(uint32_t index = 0) const;
    // A source that has been fetched, read as the program reads it.
    IRValue Source(const CShaderInstruction& il, uint32_t source) const;

    // How nearly every handler begins: fetches the first sources, prepares destination 0 when a
    // channel of it keeps its value, and loads the predicate into flag 0.
    void FetchOperands(const CShaderInstruction& il, CIRBuilder& ir, uint32_t sources);
    // The instruction that makes the result: under the program's predicate, into the temporary of
    // destination 0 with its write mask and saturation. The caller adds the sources.
    CIRStep Compute(const CShaderInstruction& il, CIRBuilder& ir, IROpcode opcode,
                    IRDataType type = IRDataType::None, uint32_t registers = 1);
    // The same into another register.
    CIRStep ComputeInto(const IRTarget& target, const CShaderInstruction& il, CIRBuilder& ir, IROpcode opcode,
                        uint32_t registers = 1);

    // A flag for each component: whether the comparison holds. None means not equal.
    CIRStep Compare(CIRBuilder& ir, IROpcode opcode, ILComparison comparison, const IRValue& a,
                    const IRValue& b, uint32_t flag = 0);

    // Some operations work on a value as one run of registers. Nothing to do where it is one register.
    void JoinParts(CIRBuilder& ir, uint32_t reg);
    void SplitParts(CIRBuilder& ir, uint32_t reg);

    // The program's predicate, or the one that a source names, into a flag register.
    void LoadInstructionPredicate(const CShaderInstruction& il, CIRBuilder& ir, uint32_t flag = 0);
    void LoadSourcePredicate(const CShaderInstruction& il, CIRBuilder& ir, uint32_t source);

    // --- operands.cpp
    // Source i into its temporary. The mask matters for immediates only.
    void FetchSourceOperand(const CShaderInstruction& il, CIRBuilder& ir, uint32_t source,
                            uint8_t mask = kAllComponents);
    // The old value of a destination into its temporary, for the channels that nobody will write.
    void PrepareDestinationOperand(const CShaderInstruction& il, CIRBuilder& ir, uint32_t destination);
    void StoreDestinationOperand(const CShaderInstruction& il, CIRBuilder& ir, uint32_t destination,
                                 uint8_t mask = kAllComponents);

    void EmitRegisterMove(CIRBuilder& ir, uint32_t address, const SShaderSourceRegisterToken& from,
                          uint32_t offset);
    void EmitIndexedRegisterMove(CIRBuilder& ir, uint32_t address, uint32_t number, uint32_t offset);

    // --- flow_control.cpp: also for the stages, whose prologues and epilogues branch.
    void OpenConditional(CIRBuilder& ir, uint8_t swizzle, bool inverse); // on flag 0
    void EmitElse(CIRBuilder& ir);
    void CloseConditional(CIRBuilder& ir);
    // Compares a register with a number and opens a conditional for the channels where it holds.
    void EmitCompareImmediate(CIRBuilder& ir, IROpcode compare, ILComparison comparison, const IRValue& value,
                              uint32_t immediate);
    void EmitLoopBegin(CIRBuilder& ir, bool singlePass);
    void EmitLoopEnd(CIRBuilder& ir);
    void EmitBreak(CIRBuilder& ir);
    void EmitContinue(CIRBuilder& ir);
    void EmitJump(CIRBuilder& ir, uint32_t label, bool useBreakLabel);
    void PlaceLabel(CIRBuilder& ir, uint32_t label, bool plain = false);

    // --- modes.cpp
    void EmitDenormModeSetup(CIRBuilder& ir);
    void EmitBindingTableBase(CIRBuilder& ir);

private:
    friend struct SVec4Dispatch;
    using IL = const CShaderInstruction&;
    using IR = CIRBuilder&;
    using Operation = const SVec4Operation&;

    // --- one_source.cpp
    void TranslateUnaryOp(IL, IR, Operation);
    void TranslateRound(IL, IR, Operation);
    void TranslateTypedMove(IL, IR, Operation);
    void TranslateLeadingZeroCount(IL, IR, Operation);

    // --- modes.cpp
    void TranslateHalfConversion(IL, IR, Operation); // under a rounding mode of its own

    // --- two_source.cpp
    void TranslateBinaryOp(IL, IR, Operation);
    void TranslateCompare(IL, IR, Operation);
    void TranslateMaximumMinimum(IL, IR, Operation);

    // --- select.cpp
    void TranslateSign(IL, IR);
    void TranslateClamp(IL, IR, Operation);
    void TranslateConditionalMove(IL, IR);
    void TranslateCompareSelect(IL, IR, Operation);
    void TranslateComponentGather(IL, IR);
    void TranslateSwapConditional(IL, IR);
    void TranslateMultiplyAdd(IL, IR, Operation);
    void TranslateLerp(IL, IR);

    // --- dot.cpp
    void TranslateDotProduct(IL, IR, Operation);
    void TranslateCrossProduct(IL, IR);
    void TranslateNormalize(IL, IR, Operation);

    // --- integer_pairs.cpp: a low and a high half, a sum and its carry.
    void TranslateTwoResultIntegerOp(IL, IR, Operation);

    // --- bit_fields.cpp
    void TranslateBitFieldExtract(IL, IR, Operation);
    void TranslateBitFieldInsert(IL, IR);
    void TranslateMaskedSad(IL, IR);
    void TranslateColorSpaceConversion(IL, IR);

    // --- math.cpp
    void TranslateMathFunction(IL, IR, Operation);
    void TranslateSinCos(IL, IR);
    void TranslateSinCosXY(IL, IR);
    void TranslateTangent(IL, IR);
    void TranslateArcFunction(IL, IR, Operation);
    void TranslateDivide(IL, IR);
    void TranslatePower(IL, IR);
    void TranslateIntegerDivide(IL, IR, Operation);

    // --- double_precision.cpp and wide_integers.cpp
    void TranslateDoubleArithmetic(IL, IR, Operation);
    void TranslateDoubleConditionalMove(IL, IR);
    void TranslateDoubleToSingle(IL, IR, Operation);
    void TranslateDoubleCompare(IL, IR);
    void TranslateDoubleDivide(IL, IR, Operation); // as a sequence of multiplications
    void TranslateDoubleMacro(IL, IR, Operation);  // with the help of the math unit
    void TranslateWideInteger(IL, IR, Operation);

    // --- flow_control.cpp
    void TranslateConditionalBranch(IL, IR);
    void TranslateCompareBranch(IL, IR, Operation);
    void TranslateElse(IL, IR);
    void TranslateEndIf(IL, IR);
    void TranslateLoop(IL, IR);
    void TranslateEndLoop(IL, IR);
    void TranslateContinue(IL, IR);
    void TranslateBreak(IL, IR);
    void TranslateCountedLoopBegin(IL, IR);
    void TranslateWhileLoopBegin(IL, IR);
    void TranslateTestedLoopEnd(IL, IR); // of both
    void TranslateSwitch(IL, IR);
    void TranslateDefault(IL, IR);

    // --- calls.cpp
    void TranslateCall(IL, IR);
    void TranslateFunctionEntry(IL, IR);
    void TranslateReturn(IL, IR);
    void TranslateInterfaceCall(IL, IR);
    void TranslateLabeledMarker(IL, IR);
    void TranslateInterfaceReturn(IL, IR);

    // --- indexed_temporaries.cpp
    void TranslateAddressedLoad(IL, IR);
    void TranslateAddressedStore(IL, IR);

    // --- sampling.cpp, gather.cpp, gradients.cpp, resource_info.cpp, sample_position.cpp
    void TranslateSample(IL, IR);
    void TranslateGather(IL, IR);
    void TranslateSampleGradient(IL, IR);
    void TranslateResourceInfo(IL, IR);
    void TranslateSampleInfo(IL, IR);
    void TranslateSamplePosition(IL, IR);
    void TranslateSamplePositionFamC(IL, IR);

    // --- buffers.cpp, typed_uavs.cpp, atomics.cpp
    void TranslateRawStructuredLoadFamA(IL, IR);
    void TranslateRawStructuredLoad(IL, IR);
    void TranslateRawStore(IL, IR);
    void TranslateTypedUavLoad(IL, IR);
    void TranslateTypedUavStore(IL, IR);
    void TranslateAtomic(IL, IR);
    void TranslateImmediateAtomic(IL, IR);
    void TranslateAtomicCounter(IL, IR);
    void TranslateSync(IL, IR);

    // --- dispatch.cpp
    void TranslateProfiling(IL, IR);
    void TranslateNothing(IL, IR) {}

    void LoadPredicate(CIRBuilder& ir, const SShaderSourceRegisterToken& from, uint32_t flag);
    void OpenConstruct(CIRBuilder& ir, Vec4Construct construct);
    void CloseConstruct(CIRBuilder& ir, Vec4Construct construct);
    // A break leaves the innermost construct; only a loop ends with it.
    bool IsInnermostLoop() const { return constructs_.Top() >= Vec4Construct::Loop; }

    SmallStack<Vec4Construct> constructs_;
    uint32_t ifDepth_ = 0;
    uint32_t loopDepth_ = 0;
};

} // namespace OXA
