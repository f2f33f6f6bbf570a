// Registers for pointers. They hold an address in the components that it has in any other register, and are
// temporaries behind those of the program.
#include "il/il_state.h"
#include "il/instruction_fields.h"
#include "translate/common/memory_access.h"
#include "translate/stage/compute/operations.h"
#include "translate/stage/compute/pointers.h"
#include "translate/stage/compute/translator.h"

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint8_t kOnlyX = SShaderWriteMask::X;
// Two bits choose each component, x lowest, so this reads xyxy: z and w repeat the two parts of
// the address.
constexpr SShaderSwizzle kBothParts = 0b01'00'01'00;

} // namespace

// A pointer has no components for the program to choose.
ErrorCode CComputeShaderTranslator::ReplacePointers(const CShaderInstruction& il,
                                                    CShaderInstruction& replaced) const
{
    // Pointers go behind the highest temporary of the program: if that is 7, pointer 0 becomes
    // temporary 8 and pointer 2 temporary 10. No number can then meet one that the program uses.
    const uint32_t first = setup.program->temporaries->GetMaxNumber() + 1;
    const ErrorCode status = replaced.CopyInstruction(il);
    if (!Ok(status))
        return status;
    // The count comes first, as an instruction without destinations has no register 0 to ask.
    // Kinds are tested on the original because the copy changes below.
    const bool isPointer = GetOpcodeNumDestinations(il.GetHeader()) != 0 &&
                           il.GetDestinationRegister(0).kind == ILRegister::Pointer;
    if (isPointer) {
        SShaderDestinationRegisterToken& token = replaced.GetDestinationRegister(0);
        token.kind = ILRegister::Temporary;
        token.number += first;
        // Both parts are written whatever the mask says, since half an address would lead
        // elsewhere.
        token.writeMask = SShaderWriteMask::XY;
        SShaderSourceRegisterToken& predicate = replaced.GetPredicateRegister();
        // One component of the predicate decides for both parts. With one of its own for y, a lane
        // could take the new x and keep the old y.
        predicate.swizzle = ReplicateSwizzle(predicate.Selector(0));
    }
    // Sources are replaced even where the result is no pointer, as in a comparison or a read
    // through one.
    for (uint32_t i = 0; i < ILInstructionFields::NumSources(il); ++i) {
        SShaderSourceRegisterToken& token = replaced.GetSourceRegister(i);
        if (token.kind == ILRegister::Pointer) {
            token.kind = ILRegister::Temporary;
            token.number += first;
            token.swizzle = kBothParts;
        } else if (isPointer && il.GetHeader().opcode == ILOpcode::ConditionalMove) {
            // What is not a pointer in such a move is what it tests. Its first component then
            // chooses x and y together, so that both parts come from the same pointer.
            token.swizzle = ReplicateSwizzle(token.Selector(0));
        }
    }
    return status;
}

// Subtracts the x components alone, modulo 32 bits. That also holds where the lower half of a wide
// address has wrapped: 0x10 less 0xFFFFFFF0 is 0x20.
void TranslatePointerDifference(ScalarOperation& op)
{
    const IRValue a = ReadMemorySource(op, 0), b = ReadMemorySource(op, 1);
    op.Compute(Vec4AddS32).Src(a.Channel(0)).Src(-b.Channel(0));
    op.Store();
}

// Negative offsets lead back.
void TranslatePointerAddOffset(ScalarOperation& op)
{
    const IRValue pointer = ReadMemorySource(op, 0, SShaderWriteMask::XY), offset = ReadMemorySource(op, 1);
    const uint32_t result = op.ResultTemporary(), wide = op.Scratch(0);
    if (!HasWideAddresses(op)) {
        op.ComputeInto({result, SShaderWriteMask::X}, Vec4AddS32).Src(pointer).Src(offset);
        // Component y passes through unchanged: where it names a buffer, an offset must not lead
        // into another.
        op.ComputeInto({result, SShaderWriteMask::Y, IRDataType::U32}, Vec4Move).Src(pointer);
        return op.Store();
    }
    // The offset has 32 bits and must be extended with its sign. For -16 the halves are 0xFFFFFFF0
    // and 0xFFFFFFFF, and 0x1'00000008 becomes 0x0'FFFFFFF8, with the borrow taken from y.
    op.WithComponents(SShaderWriteMask::XY, [&] {
        op.Op(Vec4Move).Dst({wide, SShaderWriteMask::X, IRDataType::U32}).Src(offset);
        // Shifting by 31 leaves copies of the sign bit: zero for offsets that lead forward, all
        // ones for those that lead back.
        op.Op(ScalarShiftRightSigned)
            .Dst({wide, SShaderWriteMask::Y})
            .Src(offset.Channel(0))
            .Src(IRValue::Immediate(31u));
        const uint32_t sum = op.JoinedFor(result);
        const IRValue a = op.Join(pointer), b = op.Join(wide);
        op.Op(ScalarAddS64).Dst(sum).Src(a).Src(b);
        op.Split(sum, result);
    });
    op.Store();
}

// Component y counts more than x.
void TranslatePointerCompare(ScalarOperation& op)
{
    using enum ILComparison;
    const ILComparison comparison = op.il.GetHeader().comparison;
    const bool isOrdered = comparison != Equal && comparison != NotEqual;
    const IRValue a = ReadMemorySource(op, 0, SShaderWriteMask::XY),
                  b = ReadMemorySource(op, 1, SShaderWriteMask::XY);
    // The result is (low and same) or high. For Less with a = (5, 1) and b = (3, 2), low is false
    // as 5 is not below 3, same is false, and high is true as 1 is below 2, so a is less.
    const IRTarget low(op.Scratch(0), kOnlyX), same(op.Scratch(1), kOnlyX), high(op.Scratch(2), kOnlyX);
    op.WithComponents(kOnlyX, [&] {
        const auto compare = [&](const IRTarget& into, ILComparison test, uint32_t component) {
            op.CompareInto(into, Vec4CompareU32, test, a.Channel(component), b.Channel(component));
        };
        compare(low, comparison, 0);
        // Pointers differ if either component does, so NotEqual asks both for a difference and
        // joins them with or. All others need equal y for x to count.
        compare(same, comparison == NotEqual ? NotEqual : Equal, 1);
        op.Op(comparison == NotEqual ? Vec4Or : Vec4And).Dst(low).Src(low.reg).Src(same.reg);
        if (isOrdered) {
            // This test is strict even for LessEqual and GreaterEqual: equal y components are
            // settled by x above, and would otherwise pass whatever x holds.
            compare(high, comparison == Less || comparison == LessEqual ? Less : Greater, 1);
            op.Op(Vec4Or).Dst(low).Src(low.reg).Src(high.reg);
        }
    });
    op.Compute(Vec4Move, IRDataType::U32).Src(IRValue(low.reg).Channel(0));
    op.StoreMasks();
}

} // namespace OXA
