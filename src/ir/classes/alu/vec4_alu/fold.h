// Folding of kind 9: what an instruction becomes when some of its sources are known constants.
#pragma once

#include "ir/classes/alu/vec4_alu/vec4_alu.h"
#include "ir/classes/alu/vec4_constant.h"

#include <span>

namespace OXA {

constexpr uint32_t kFloatOne = 0x3F800000;
constexpr uint32_t kFloatMinusOne = 0xBF800000;
constexpr uint32_t kFloatSign = 0x80000000;

// One instruction that is being folded. The functions whose names begin with Become end the matter:
// they leave a replacement, or remove the instruction.
class Vec4Folding
{
public:
    static constexpr uint32_t kMaxSources = 4;

    // The destination is the only one whose value somebody needs.
    Vec4Folding(CIRVec4Alu& ir, SIRFolding& propagation, uint32_t destination);

    CIRVec4Alu& ir;
    SIRFolding& propagation;

    uint32_t SourceCount() const { return ir.GetRegularSourceCount(); }
    // Of what the instruction writes; null when it isn't known.
    const Vec4Constant* Constant(uint32_t source) const
    {
        return known_[source] ? &*known_[source] : nullptr;
    }
    std::optional<uint32_t> UniformConstant(uint32_t source) const
    {
        return known_[source] ? known_[source]->Uniform() : std::nullopt;
    }
    uint8_t WriteMask() const { return ir.Destination(destination_).writeMask; }

    // Rewrites that an instruction marked as precise never sees.
    bool IgnoresZeroSign() const { return !ir.precise && propagation.ignoresZeroSign; }
    bool IgnoresNonFinite() const { return !ir.precise && propagation.ignoresNonFinite; }
    bool ChangesRounding() const { return !ir.precise && propagation.changesRounding; }
    bool KeepsDenormals() const { return propagation.KeepsDenormals(ir); }

    ErrorCode BecomeConstant(const Vec4Constant& value);
    ErrorCode BecomeConstant(uint32_t value) { return BecomeConstant(Everywhere(value)); }
    // A copy of a source. Its users read the source itself where that is the same.
    ErrorCode BecomeSource(uint32_t source, bool negate = false);
    ErrorCode BecomeOperation(IROpcode opcode, std::span<const uint32_t> sources, bool negateFirst = false);
    // The operation on one source and a constant. Nothing happens when the constant has no form as an
    // immediate.
    ErrorCode BecomeOperationOnConstant(IROpcode opcode, uint32_t source, const Vec4Constant& value,
                                        bool negate = false);
    ErrorCode BecomeOperationOnConstant(IROpcode opcode, uint32_t source, uint32_t value, bool negate = false)
    {
        return BecomeOperationOnConstant(opcode, source, Everywhere(value), negate);
    }
    // The instruction stays and reads the value instead of a register.
    ErrorCode MakeImmediate(uint32_t source, uint32_t value);

private:
    ErrorCode Become(RefPtr<CIRInstruction> replacement);
    Vec4Constant Everywhere(uint32_t value) const { return {WriteMask(), {value, value, value, value}}; }

    const uint32_t destination_;
    std::array<std::optional<Vec4Constant>, kMaxSources> known_;
};

// fold_values.cpp: the value of an operation on constants.
struct Vec4FoldArguments
{
    std::array<uint32_t, Vec4Folding::kMaxSources> sources{};
    bool keepsDenormals = false;
};
// No value where the operation has none, or where only the hardware knows it.
using Vec4ValueFold = std::optional<uint32_t>(const Vec4FoldArguments& arguments);
// Null for operations that are never folded.
Vec4ValueFold* FindVec4ValueFold(IROpcode opcode);

// Simpler forms when some sources are constant, or none.
ErrorCode SimplifyVec4TwoSources(Vec4Folding& folding);  // fold_two_sources.cpp
ErrorCode SimplifyVec4MultiplyAdd(Vec4Folding& folding); // fold_three_sources.cpp
ErrorCode SimplifyVec4Interpolate(Vec4Folding& folding);
ErrorCode SimplifyVec4BitInsert(Vec4Folding& folding);

} // namespace OXA
