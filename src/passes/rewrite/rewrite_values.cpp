/*
 * Looks through the sources of an instruction to what computed them, and builds the sources and
 * constants that can stand in their place. FindOperation finds the instruction behind a source,
 * and ReadBehind turns one of its operands into a source that the reader can use directly.
 * FindConstant gathers known bits for each written component, in the form that FindNumber and
 * FoldMinMax work on. Null or an empty optional means that the pattern doesn't hold, so the caller
 * has to leave the instruction as it is. HoistQuad alone changes the program; the others only look
 * or return copies.
 */
#include "passes/rewrite/rewrite_values.h"

#include "ir/classes/factories.h"
#include "ir/constants.h"
#include "ir/opcode_twins.h"
#include "ir/type_codes.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_fold.h"
#include "ir/values/value_identity.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kSignBit = 0x80000000;

// The type decides the order: of 0xFFFFFFFF and 1, the maximum is 1 as int32_t, where the first is
// -1, but 0xFFFFFFFF as uint32_t.
template <class T>
uint32_t Extreme(bool wantsMaximum, uint32_t a, uint32_t b)
{
    const T x = static_cast<T>(a), y = static_cast<T>(b);
    return static_cast<uint32_t>(wantsMaximum ? std::max(x, y) : std::min(x, y));
}

// Whether a result is all that the operation computes. Packed floats are only rounded, but integers lose
// bits.
bool KeepsValue(const CIRInstruction& operation, const SIRDestination& result)
{
    const IRDataType type = TraitsOf(operation.opcode).resultType;
    // Bytes that each element has room for. A 32-bit integer stored as Word fails, since 4 <= 2 is
    // false, while a 16-bit one passes.
    const uint32_t stored = result.packing == Packing::Dword ? 4 : result.packing == Packing::Word ? 2 : 1;
    return !result.saturate && (!result.IsPacked() || IsFloat(type) || GetDataTypeBytes(type) <= stored);
}

} // namespace

// MayRound is asked whatever the opcode, so precise and pinned results are never looked through. A
// predicated operation is refused because it may leave channels unwritten, which then hold an
// older value. FindsSameValues has to hold because the caller will read the operation's operands
// at the reader instead.
CIRInstruction* FindOperation(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                              IROpcode opcode)
{
    CIRInstruction* operation = pass.DefinitionOf(reader.Source(source));
    return operation && operation->opcode == opcode && pass.MayRound(*operation) &&
                   !operation->IsPredicated() && KeepsValue(*operation, operation->Destination(0)) &&
                   RunOnSameChannels(*operation, reader) && pass.FindsSameValues(*operation, reader)
               ? operation
               : nullptr;
}

// Applies the selection that a read makes on a result to an operand of the operation that computed
// it. The operand's modifiers stay; those of the read are not merged in, so callers have to deal
// with them.
std::optional<SIRSource> SelectLike(const SIRSource& read, const SIRSource& operand, bool isVec4)
{
    SIRSource selected = operand;
    if (isVec4) {
        selected.swizzle = 0;
        // Chains two swizzles. With a read of yxzw and an operand of zwxy, the first component
        // asks for y of the result, which came from w of the operand; the whole gives wzxy.
        for (uint32_t c = 0; c < 4; ++c)
            selected.swizzle |= SwizzleComponent(operand.swizzle, SwizzleComponent(read.swizzle, c)) << 2 * c;
        return selected;
    }
    // An immediate or a single element is the same for all channels, so choosing one channel of
    // the result changes nothing about it.
    if (!read.elementSelected || operand.isImmediate || operand.elementSelected)
        return selected;
    // Element n of the result comes from element n of the operand only if the operand advances
    // plainly, one element per channel.
    if (operand.quadReplicated || operand.elementScaled || operand.span != 1 || operand.IsPacked())
        return {};
    selected.elementSelected = true;
    selected.element = read.element;
    return selected;
}

std::optional<SIRSource> ReadBehind(const CIRInstruction& reader, uint32_t source,
                                    const CIRInstruction& operation, uint32_t operand)
{
    const SIRSource& read = reader.Source(source);
    const SIRDestination& result = operation.Destination(0);
    const bool isVec4 = operation.kind == IRKind::Vec4Alu;
    // The read has to step through the result just as the operation wrote it. For vectors, a dot
    // product mixes components, so no swizzle leads back to one of them. Components that the
    // operation didn't write hold something else: with a mask of 0b0011, a read of z gives 0b0100
    // & ~0b0011, which isn't zero.
    if (read.quadReplicated || read.elementScaled || read.span != result.span ||
        read.packing != result.packing || read.halfStride != result.halfStride ||
        (isVec4 && (read.elementSelected || operation.IsDotProduct() ||
                    (GetSourceChannelsRead(reader, source) & ~result.writeMask) != 0)))
        return {};
    return SelectLike(read, operation.Source(operand), isVec4);
}

// Stricter than FindOperation: the source must take the result unselected and in order, so that
// callers can use the operation's operands without ReadBehind. Modifiers on the source are still
// possible.
CIRInstruction* FindOperand(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                            IROpcode opcode)
{
    const SIRSource& read = reader.Source(source);
    const bool isWhole = !read.elementSelected && !read.quadReplicated && !read.elementScaled &&
                         read.swizzle == kIdentitySwizzle;
    CIRInstruction* operation = isWhole ? FindOperation(pass, reader, source, opcode) : nullptr;
    // Some readers take only the lowest bits of a result.
    const bool readsLess = operation && operation->Destination(0).IsRegister(read.reg) &&
                           operation->Destination(0).packing != read.packing;
    return readsLess ? nullptr : operation;
}

// For F64, whatever is neither ScalarAdd nor ScalarMultiply becomes the multiply-add, so pass only
// these three scalar opcodes.
IROpcode TwinOf(const CIRInstruction& ir, IROpcode scalar)
{
    IROpcode operation = scalar;
    if (TraitsOf(ir.opcode).resultType == IRDataType::F64)
        operation = scalar == ScalarAdd        ? ScalarAddF64
                    : scalar == ScalarMultiply ? ScalarMultiplyF64
                                               : ScalarMultiplyAddF64;
    return ir.kind == IRKind::Vec4Alu ? Vec4TwinOf(operation) : operation;
}

// A scalar gives one value under mask 1. A vector gives one for each component that the
// instruction writes, already swizzled, and a single unknown one makes the whole result empty.
std::optional<Vec4Constant> FindConstant(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source)
{
    if (ir.kind != IRKind::Vec4Alu) {
        const std::optional<uint32_t> value = pass.GetConstantSourceValue(ir, source);
        return value ? std::optional(Vec4Constant{1, {*value}}) : std::nullopt;
    }
    const SIRSource& read = ir.Source(source);
    Vec4Constant constant{ir.Destination(0).writeMask};
    for (uint32_t c = 0; c < 4; ++c) {
        if (!constant.Has(c))
            continue;
        const std::optional<uint32_t> value =
            pass.GetSourceComponentConstant(ir, source, SwizzleComponent(read.swizzle, c));
        if (!value)
            return {};
        const std::optional<uint32_t> modified =
            read.isImmediate || !read.HasModifier()
                ? value
                : ModifyConstant(*value, ir.GetSourceDataType(source), read.absolute, read.negate);
        if (!modified)
            return {};
        constant.values[c] = *modified;
    }
    return constant;
}

// Reinterprets the bits without a look at the source's type: 0x3F800000 gives 1.0. Ask only about
// 32-bit float sources.
std::optional<float> FindNumber(const CRewritePass& pass, const CIRInstruction& ir, uint32_t source)
{
    const std::optional<Vec4Constant> constant = FindConstant(pass, ir, source);
    const std::optional<uint32_t> value = constant ? constant->Uniform() : std::nullopt;
    return value ? std::optional(std::bit_cast<float>(*value)) : std::nullopt;
}

std::optional<uint32_t> FoldMinMax(IROpcode opcode, uint32_t a, uint32_t b)
{
    const auto asFloats = [a, b](auto fold) {
        const std::optional<float> chosen = fold(std::bit_cast<float>(a), std::bit_cast<float>(b));
        return chosen ? std::optional(std::bit_cast<uint32_t>(*chosen)) : std::nullopt;
    };
    switch (opcode) {
    case ScalarMaximum:
    case Vec4Maximum:
        return asFloats(FoldFloatMax);
    case ScalarMinimum:
    case Vec4Minimum:
        return asFloats(FoldFloatMin);
    case ScalarMaximumS32:
    case Vec4MaximumS32:
    case ScalarMinimumS32:
    case Vec4MinimumS32:
        return Extreme<int32_t>(opcode == ScalarMaximumS32 || opcode == Vec4MaximumS32, a, b);
    case ScalarMaximumU32:
    case Vec4MaximumU32:
    case ScalarMinimumU32:
    case Vec4MinimumU32:
        return Extreme<uint32_t>(opcode == ScalarMaximumU32 || opcode == Vec4MaximumU32, a, b);
    default:
        return {};
    }
}

// Goes by the mask of the first constant alone, so the second needs values for at least the same
// components.
std::optional<Vec4Constant> FoldMinMax(IROpcode opcode, const Vec4Constant& a, const Vec4Constant& b)
{
    Vec4Constant result{a.mask};
    for (uint32_t c = 0; c < 4; ++c) {
        if (!result.Has(c))
            continue;
        const std::optional<uint32_t> value = FoldMinMax(opcode, a.values[c], b.values[c]);
        if (!value)
            return {};
        result.values[c] = *value;
    }
    return result;
}

// Components that aren't written don't count: under a mask of xy, the swizzle xyxx is in order.
bool ReadsInOrder(const CIRInstruction& ir, uint32_t source)
{
    for (uint32_t c = 0; c < 4; ++c)
        if ((ir.Destination(0).writeMask >> c & 1) != 0 &&
            SwizzleComponent(ir.Source(source).swizzle, c) != c)
            return false;
    return true;
}

SIRSource Negated(SIRSource source)
{
    // An immediate keeps its bits in reg, so 1.0 goes from 0x3F800000 to 0xBF800000. This negates
    // 32-bit floats only; the integer 1 would become 0x80000001, not -1.
    if (source.isImmediate)
        source.reg ^= kSignBit;
    else
        source.negate = !source.negate;
    return source;
}

namespace {

// Whether one instruction of a block comes before another. Looks both ways, for they often stand close
// together.
bool IsBefore(const CIRInstruction& a, const CIRInstruction& b)
{
    const CIRInstruction* behind = a.next;
    const CIRInstruction* ahead = a.previous;
    // Both ends move one step per round, so the cost follows the distance between the two and not
    // the length of the block. An instruction doesn't come before itself.
    while (behind != &b && ahead != &b && (behind || ahead)) {
        behind = behind ? behind->next : nullptr;
        ahead = ahead ? ahead->previous : nullptr;
    }
    return behind == &b;
}

// The copy of a source's quad that an instruction in front of the place has made already.
const CIRInstruction* FindQuad(const CRewritePass& pass, const CIRInstruction& ir, const SIRSource& source,
                               const CIRInstruction& place)
{
    for (const CIRInstruction& copy : pass.chains.UsersOf(source.reg)) {
        if (copy.opcode != BroadcastQuad || copy.Source(0).element != source.element ||
            copy.Source(0).HasModifier() || copy.Source(0).swizzle != kIdentitySwizzle ||
            !RunOnSameChannels(copy, ir))
            continue;
        // Order within a block settles it only if both share one; otherwise the copy's block has
        // to lie on every path to the place.
        if (copy.block == place.block ? IsBefore(copy, place)
                                      : CFlowGraph::Dominates(*copy.block, *place.block))
            return &copy;
    }
    return nullptr;
}

} // namespace

// Makes the instruction read a register that already holds the replicated element, reusing an
// earlier copy if there is one. The source's register must be defined before the place, and the
// place must come before the instruction on every path.
bool HoistQuad(CRewritePass& pass, CIRInstruction& ir, uint32_t index, CIRInstruction& place)
{
    SIRSource source = ir.Source(index);
    if (const CIRInstruction* known = FindQuad(pass, ir, source, place)) {
        source.reg = known->Destination(0).reg;
    } else {
        RefPtr<CIRInstruction> copy = CreateInstruction(ir.home, BroadcastQuad, ir.width, {});
        if (copy) {
            // The copy has to fill the channels that the instruction reads, which may differ from
            // those of the place.
            copy->channelGroup = ir.channelGroup;
            copy->secondHalf = ir.secondHalf;
            copy->noMask = ir.noMask;
            copy->sourceIndex = place.sourceIndex;
            // Only register and element go into the copy. Negate and absolute stay on the source,
            // so one copy serves reads with different modifiers.
            copy->Source(0).reg = source.reg;
            copy->Source(0).element = source.element;
            source.reg = copy->Destination(0).reg = pass.NewRegister();
        }
        if (!pass.InsertBefore(place, std::move(copy)))
            return false;
    }
    // The copy did the selecting and replicating, so the new read is a plain one from the first
    // element.
    source.element = 0;
    source.quadReplicated = false;
    return pass.SetSource(ir, index, source);
}

} // namespace OXA
