// The back translator of vertex, geometry, hull and domain shaders on the vec4 path. One IR
// instruction carries four channels, with the write mask and the swizzles of the input program.
//
// An operation of the input program is one row of the table in dispatch.cpp and one handler here,
// whose body stands in the source named above its group. Operations that differ only in values
// share a handler and have their values in the row. Most are a single IR instruction and share
// TranslateOperation. The others look like this:
//
//     // Base e by way of base 2.
//     void CVec4Translator::TranslateExponentNatural(IL il, IR ir)
//     {
//         FetchOperands(il, ir, 1);
//         const uint32_t exponent = SourceTemporary(0);
//         Intermediate(il, ir, IROpcode::Vec4Multiply, exponent).Src(Source(il, 0)).Src(kLog2OfE);
//         Compute(il, ir, IROpcode::Vec4Exp2).Src(exponent);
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
template <uint32_t... Extents>
class NamedRegisters;
struct SIndexedArray;
struct SRootConstants;
struct SVec4RegisterIndex;

// What handlers need to know of an operation beside its operands.
struct SVec4Operation
{
    IROpcode opcode = IROpcode::None;
    IRDataType type = IRDataType::None; // of the result
    uint8_t sources = 1;
    // Of the sources, beside those that the destination writes.
    uint8_t components = 0;
    bool negatesLast = false; // the last source: a subtraction is an addition
};

// Structured control flow that is open. A program closes the last one first.
enum class Vec4Construct : uint8_t
{
    None,
    If,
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
    // The same for an opcode that may know no modifiers: a move then applies them first. Ask once for a
    // source, and before you create the instruction that reads it.
    IRValue SourceFor(IROpcode opcode, const CShaderInstruction& il, CIRBuilder& ir, uint32_t source);

    // How nearly every handler begins: fetches the first sources, prepares destination 0 when a
    // channel of it keeps its value, and loads the predicate into flag 0. Names the components that
    // the operation reads beside those that it writes.
    void FetchOperands(const CShaderInstruction& il, CIRBuilder& ir, uint32_t sources,
                       uint8_t components = 0);
    // The instruction that makes the result: under the program's predicate, into the temporary of
    // destination 0 with its write mask and saturation. The caller adds the sources.
    CIRStep Compute(const CShaderInstruction& il, CIRBuilder& ir, IROpcode opcode,
                    IRDataType type = IRDataType::None);
    // The same into another register.
    CIRStep ComputeInto(const IRTarget& target, const CShaderInstruction& il, CIRBuilder& ir,
                        IROpcode opcode);
    // A value on the way there: all components, whatever the predicate.
    CIRStep Intermediate(const CShaderInstruction& il, CIRBuilder& ir, IROpcode opcode, uint32_t reg,
                         IRDataType type = IRDataType::None);

    // Some instructions don't run under the predicate. Where there is one, their result goes into a
    // register of its own, and StoreFrom lets through what the predicate says.
    IRTarget UnpredicatedResult(const CShaderInstruction& il, IRDataType type) const;
    void StoreFrom(const CShaderInstruction& il, CIRBuilder& ir, const IRTarget& result);

    // --- Two results, each with its own mask, in the temporaries of destinations 0 and 1. Programs may
    // ask for one of them.
    static bool IsWanted(const SShaderDestinationRegisterToken& destination)
    {
        return destination.kind != ILRegister::Null && destination.writeMask != 0;
    }
    void FetchPairOperands(const CShaderInstruction& il, CIRBuilder& ir, uint32_t sources);
    IRTarget PairTarget(const CShaderInstruction& il, uint32_t destination) const;
    void StorePair(const CShaderInstruction& il, CIRBuilder& ir);

    // A flag for each component: whether the comparison holds. None means not equal.
    CIRStep Compare(CIRBuilder& ir, IROpcode opcode, ILComparison comparison, const IRValue& a,
                    const IRValue& b, uint32_t flag = 0);
    // `a` where the flag is set, else `b`.
    CIRStep Select(CIRBuilder& ir, const IRTarget& target, const IRValue& a, const IRValue& b, uint32_t flag);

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

    // The register that addresses an operand, into address register `address`. Its offset counts where
    // the token says that it has one.
    void EmitRegisterMove(CIRBuilder& ir, uint32_t address, const SShaderSourceRegisterToken& from,
                          uint32_t offset);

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

    // --- arithmetic.cpp
    void TranslateOperation(IL, IR, Operation); // one IR instruction on all sources
    void TranslateMaximumMinimum(IL, IR, Operation);
    void TranslateMove(IL, IR, Operation);
    void TranslateTypedMove(IL, IR, Operation);
    void TranslateFraction(IL, IR, Operation);

    // --- modes.cpp
    void TranslateHalfConversion(IL, IR, Operation); // under a rounding mode of its own

    // --- select.cpp
    void TranslateCompare(IL, IR, Operation);
    void TranslateSetPredicate(IL, IR, Operation);
    void TranslateSign(IL, IR);
    void TranslateClamp(IL, IR, Operation);
    void TranslateConditionalMove(IL, IR);
    void TranslateCompareSelect(IL, IR, Operation);
    void TranslateComponentGather(IL, IR);
    void TranslateSwapConditional(IL, IR);

    // --- dot.cpp
    void TranslateDot2(IL, IR, Operation);
    void TranslateCrossProduct(IL, IR);
    void TranslateNormalize(IL, IR, Operation);

    // --- integer_pairs.cpp: a high and a low half, a sum and its carry, a quotient and the remainder.
    void TranslateTwoResultIntegerOp(IL, IR, Operation);
    void TranslateIntegerDivide(IL, IR, Operation);

    // --- bit_fields.cpp
    void TranslateTrailingZeroCount(IL, IR);
    void TranslateBitFieldExtract(IL, IR, Operation);
    void TranslateBitFieldInsert(IL, IR, Operation);
    void TranslateMaskedSad(IL, IR);

    // --- color_conversion.cpp
    void TranslateColorSpaceConversion(IL, IR);

    // --- math.cpp
    void TranslateExponentNatural(IL, IR);
    void TranslateLogarithmNatural(IL, IR);
    void TranslateWave(IL, IR, Operation); // sine or cosine
    void TranslateSinCos(IL, IR);
    void TranslateSinCosXY(IL, IR);
    void TranslateTangent(IL, IR);
    void TranslateArcFunction(IL, IR, Operation);
    void TranslateDivide(IL, IR, Operation);
    void TranslatePower(IL, IR, Operation);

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
    void TranslateConditionalLoopEnd(IL, IR);

    bool IsInLoop() const { return loopDepth_ != 0; }
    CIRStep Branch(IR, IROpcode opcode);
    CIRStep JumpOut(IR, IROpcode opcode, uint32_t label); // of the innermost loop
    bool LoadCondition(IL, IR, ILTest test);
    void PlaceLoopEndLabels(IR);
    void LeaveLoop(IR);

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
    uint32_t LoadDwordAddresses(IL, IR, uint8_t mask);
    IRValue FirstElement(IR, uint32_t array) const;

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

    // Of sources 0 and 1, as the program says.
    CIRStep CompareSources(IL, IR, IROpcode opcode, const IRTarget& flag, bool writesRegister = false);

    // The angle in source 0, in a range where the math unit is precise.
    IRValue ReducedAngle(IL, IR);
    void ComputeWave(const IRTarget& target, IL, IR, IROpcode opcode, const IRValue& angle);

    // --- dispatch.cpp
    void TranslateProfiling(IL, IR);
    void TranslateNothing(IL, IR) {}

    // --- operands.cpp. Registers of the program on their way into a temporary (`into`) and out of it.
    void Move(IR, uint32_t into, uint32_t from);
    void StoreRegister(IR, uint32_t into, uint32_t from, uint8_t mask);
    void LoadImmediate(IL, IR, uint32_t source, uint8_t mask);
    void ReadConstant(IR, uint32_t into, uint32_t number);

    // --- operands_inputs.cpp
    void ReadInput(IR, uint32_t into, uint32_t number);
    void FetchInput(IL, IR, uint32_t source, uint8_t mask);
    void AddVertex(IL, IR, uint32_t source, uint32_t registersPerVertex);

    // --- operands_patch.cpp
    static bool NamesControlPoint(IL, uint32_t source);
    void FetchPatchRegister(IL, IR, uint32_t source);
    void FetchPatchConstant(IL, IR, uint32_t source, uint8_t mask);
    void ReadPatchOutput(IR, const SVec4RegisterIndex& index, uint32_t into);
    void WritePatchOutput(IR, const SVec4RegisterIndex& index, uint32_t from, uint8_t mask);
    void ReadSystemValue(IR, ILRegister kind, uint32_t into);

    // --- operands_resources.cpp
    struct ConstantOperand;
    uint32_t LoadTableIndex(IR, uint32_t address, const SShaderSourceRegisterToken& from,
                            uint32_t fromOffset);
    void ReadTableIndex(IR, ILRegister kind, const SVec4RegisterIndex& operand, uint32_t into);
    void FetchConstantBuffer(IL, IR, uint32_t source);
    CIRStep LoadConstant(IR, IROpcode opcode, uint32_t into, const ConstantOperand& constant,
                         const IRValue* element = nullptr);
    void ReadRootConstant(IR, uint32_t into, const SVec4RegisterIndex& index, const SRootConstants& constants,
                          SShaderSwizzle swizzle);

    // --- operands_arrays.cpp
    void ReadTemporary(IR, const SVec4RegisterIndex& index, uint32_t into);
    void WriteTemporary(IR, const SVec4RegisterIndex& index, uint32_t from, uint8_t mask);
    void ReadArrayElement(IR, uint32_t into, uint32_t array, uint32_t element);
    void ReadOutput(IR, const SVec4RegisterIndex& index, uint32_t into);
    void WriteOutput(IR, const SVec4RegisterIndex& index, uint32_t from, uint8_t mask);

    // The register that an index ends up in.
    uint32_t ScaleIndex(IR, const SVec4RegisterIndex& index);
    uint32_t MoveIndex(IR, const SVec4RegisterIndex& index, uint32_t into);
    uint32_t OutputIndex(IR, const SVec4RegisterIndex& index);
    void FindPlace(IR, uint32_t place, NamedRegisters<2>& map, uint32_t number);

    const SIndexedArray& IndexedOutputs(IR);
    template <class Visit>
    void ForEachElement(const SIndexedArray& array, const Visit& visit);
    void JoinArray(IR, const SIndexedArray& array);
    void SplitArray(IR, const SIndexedArray& array);
    void ReadRegisterArray(IR, const SIndexedArray& array, uint32_t into, uint32_t index, uint32_t offset);
    void WriteRegisterArray(IR, const SIndexedArray& array, uint32_t index, uint32_t offset, uint32_t from);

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
