// Folding of arithmetic: what an instruction becomes when some of its sources are known constants, on the
// vec4 path and on the scalar one. Operations that both paths have go by the name of the vec4 path.
#pragma once

#include "ir/classes/alu/fold/vec4_constant.h"
#include "ir/opcode_twins.h"

#include <span>

namespace OXA {

constexpr uint32_t kFloatOne = 0x3F800000;
constexpr uint32_t kFloatMinusOne = 0xBF800000;
constexpr uint32_t kFloatSign = 0x80000000;

// The whole of it: may record constants, change the instruction, remove it or leave a replacement.
ErrorCode FoldAlu(CIRInstruction& ir, SIRFolding& propagation);

// Whether a plain copy of the source would be the source itself, so that users can read that.
bool IsOwnValue(const SIRSource& source, const SIRDestination& result);
// Nothing needs the instruction any more: users of the result read the source.
ErrorCode ForwardSource(CIRInstruction& ir, const SIRSource& source, const SIRDestination& result,
                        SIRFolding& propagation);

// One instruction that is being folded. The functions whose names begin with Become end the matter:
// they leave a replacement, or remove the instruction.
class AluFolding
{
public:
    static constexpr uint32_t kMaxSources = 4;

    // The destination is the only one whose value something needs.
    AluFolding(CIRInstruction& ir, SIRFolding& propagation, uint32_t destination);

    CIRInstruction& ir;
    SIRFolding& propagation;
    const bool isVec4;
    const IROpcode operation; // by its name on the vec4 path

    uint32_t SourceCount() const { return ir.GetRegularSourceCount(); }
    const SIRDestination& Result() const { return ir.Destination(destination_); }
    IRDataType ResultType() const;
    // Of what the instruction writes; null when it isn't known. A scalar value is that of component x.
    const Vec4Constant* Constant(uint32_t source) const
    {
        return known_[source] ? &*known_[source] : nullptr;
    }
    std::optional<uint32_t> UniformConstant(uint32_t source) const
    {
        return known_[source] ? known_[source]->Uniform() : std::nullopt;
    }
    uint8_t WriteMask() const { return isVec4 ? Result().writeMask : 1; }

    // Rewrites that an instruction marked as precise never sees.
    bool IgnoresZeroSign() const { return !ir.precise && propagation.ignoresZeroSign; }
    bool IgnoresNonFinite() const { return !ir.precise && propagation.ignoresNonFinite; }
    bool ChangesRounding() const { return !ir.precise && propagation.changesRounding; }
    bool KeepsDenormals() const { return propagation.KeepsDenormals(ir); }

    ErrorCode BecomeConstant(const Vec4Constant& value);
    ErrorCode BecomeConstant(uint32_t value) { return BecomeConstant(Everywhere(value)); }
    // A copy of a source. Its users read the source itself where that is the same.
    ErrorCode BecomeSource(uint32_t source, bool negate = false);
    // Nothing happens when the operation would read a short value in another way.
    ErrorCode BecomeOperation(IROpcode operation, std::span<const uint32_t> sources,
                              bool negateFirst = false);
    // The operation on one source and a constant. Nothing happens when the constant has no form as an
    // immediate.
    ErrorCode BecomeOperationOnConstant(IROpcode operation, uint32_t source, const Vec4Constant& value,
                                        bool negate = false);
    ErrorCode BecomeOperationOnConstant(IROpcode operation, uint32_t source, uint32_t value,
                                        bool negate = false)
    {
        return BecomeOperationOnConstant(operation, source, Everywhere(value), negate);
    }
    // The instruction stays, and reads a constant instead of the register that has it.
    ErrorCode MakeImmediate(uint32_t source);

private:
    RefPtr<CIRInstruction> Operation(IROpcode operation, std::span<const uint32_t> sources,
                                     bool negateFirst = false) const;
    ErrorCode Become(RefPtr<CIRInstruction> replacement);
    Vec4Constant Everywhere(uint32_t value) const { return {WriteMask(), {value, value, value, value}}; }
    IROpcode OnThisPath(IROpcode operation) const { return isVec4 ? operation : ScalarTwinOf(operation); }

    const uint32_t destination_;
    std::array<std::optional<Vec4Constant>, kMaxSources> known_;
};

// values.cpp: the value of an operation on constants.
struct FoldArguments
{
    std::array<uint32_t, AluFolding::kMaxSources> sources{};
    IRDataType sourceType = IRDataType::None;
    IRDataType resultType = IRDataType::None;
    bool saturates = false;
    bool keepsDenormals = false;
};
// No value where the operation has none, or where only the hardware knows it.
using ValueFold = std::optional<uint32_t>(const FoldArguments& arguments);
// Null for operations that are never folded.
ValueFold* FindValueFold(IROpcode operation);

// Simpler forms when some sources are constant, or none.
ErrorCode SimplifyTwoSources(AluFolding& folding);  // two_sources.cpp
ErrorCode SimplifyMultiplyAdd(AluFolding& folding); // three_sources.cpp
ErrorCode SimplifyIntegerMultiplyAdd(AluFolding& folding);
ErrorCode SimplifyInterpolate(AluFolding& folding);
ErrorCode SimplifyBitExtract(AluFolding& folding);

} // namespace OXA
