#include "passes/rewrite/rewrite_values.h"

#include "ir/classes/factories.h"
#include "ir/constants.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_fold.h"
#include "ir/values/value_identity.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace OXA {
namespace {

using enum IROpcode;

bool IsNormalFloat(uint32_t bits) { return std::isnormal(std::bit_cast<float>(bits)); }

template <class T>
uint32_t Extreme(bool wantsMaximum, uint32_t a, uint32_t b)
{
    const T x = static_cast<T>(a), y = static_cast<T>(b);
    return static_cast<uint32_t>(wantsMaximum ? std::max(x, y) : std::min(x, y));
}

} // namespace

CIRInstruction* FindOperation(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                              IROpcode opcode)
{
    CIRInstruction* operation = pass.DefinitionOf(reader.Source(source));
    return operation && operation->opcode == opcode && pass.MayRound(*operation) &&
                   !operation->IsPredicated() && !operation->Destination(0).saturate &&
                   RunOnSameChannels(*operation, reader)
               ? operation
               : nullptr;
}

std::optional<SIRSource> ReadBehind(const CIRInstruction& reader, uint32_t source,
                                    const CIRInstruction& operation, uint32_t operand)
{
    const SIRSource& read = reader.Source(source);
    const SIRDestination& result = operation.Destination(0);
    SIRSource behind = operation.Source(operand);
    if (read.quadReplicated || read.span != result.span || read.packing != result.packing ||
        read.halfStride != result.halfStride)
        return {};
    if (operation.kind == IRKind::Vec4Alu) {
        if (read.elementSelected || operation.IsDotProduct() ||
            (GetSourceChannelsRead(reader, source) & ~result.writeMask) != 0)
            return {};
        behind.swizzle = 0;
        for (uint32_t c = 0; c < 4; ++c)
            behind.swizzle |=
                SwizzleComponent(operation.Source(operand).swizzle, SwizzleComponent(read.swizzle, c))
                << 2 * c;
        return behind;
    }
    if (!read.elementSelected || behind.isImmediate || behind.elementSelected)
        return behind;
    if (behind.quadReplicated || behind.span != 1 || behind.packing != Packing::Dword)
        return {};
    behind.elementSelected = true;
    behind.element = read.element;
    return behind;
}

CIRInstruction* FindOperand(const CRewritePass& pass, const CIRInstruction& reader, uint32_t source,
                            IROpcode opcode)
{
    const SIRSource& read = reader.Source(source);
    const bool isWhole = !read.elementSelected && !read.quadReplicated && read.swizzle == kIdentitySwizzle;
    return isWhole ? FindOperation(pass, reader, source, opcode) : nullptr;
}

bool AreEqualNormalConstants(const CRewritePass& pass, const CIRInstruction& a, uint32_t sourceOfA,
                             const CIRInstruction& b, uint32_t sourceOfB)
{
    const std::optional<uint32_t> value = pass.GetConstantSourceValue(a, sourceOfA);
    return value && IsNormalFloat(*value) && value == pass.GetConstantSourceValue(b, sourceOfB);
}

bool AreEqualNormalVectors(const CRewritePass& pass, const CIRInstruction& a, uint32_t sourceOfA,
                           const CIRInstruction& b, uint32_t sourceOfB)
{
    const auto valueOf = [&pass](const CIRInstruction& ir, uint32_t index,
                                 uint32_t component) -> std::optional<uint32_t> {
        const SIRSource& source = ir.Source(index);
        const std::optional<uint32_t> value =
            pass.GetSourceComponentConstant(ir, index, SwizzleComponent(source.swizzle, component));
        if (!value || source.isImmediate)
            return value;
        return ModifyConstant(*value, IRDataType::F32, source.absolute, source.negate);
    };
    for (uint32_t c = 0; c < 4; ++c) {
        if (!(a.Destination(0).writeMask >> c & 1))
            continue;
        const std::optional<uint32_t> value = valueOf(a, sourceOfA, c);
        if (!value || !IsNormalFloat(*value) || value != valueOf(b, sourceOfB, c))
            return false;
    }
    return true;
}

std::optional<uint32_t> FoldMinMax(IROpcode opcode, uint32_t a, uint32_t b)
{
    const auto asFloats = [a, b](auto fold) {
        return std::bit_cast<uint32_t>(fold(std::bit_cast<float>(a), std::bit_cast<float>(b)));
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
    case ScalarMaximumS16:
    case ScalarMinimumS16:
        return Extreme<int16_t>(opcode == ScalarMaximumS16, a, b);
    case ScalarMaximumU16:
    case ScalarMinimumU16:
        return Extreme<uint16_t>(opcode == ScalarMaximumU16, a, b);
    case ScalarMaximumS8:
    case ScalarMinimumS8:
        return Extreme<int8_t>(opcode == ScalarMaximumS8, a, b);
    case ScalarMaximumU8:
    case ScalarMinimumU8:
        return Extreme<uint8_t>(opcode == ScalarMaximumU8, a, b);
    default:
        return {};
    }
}

Vec4Constant FoldMinMax(IROpcode opcode, const Vec4Constant& a, const Vec4Constant& b)
{
    Vec4Constant result{a.mask};
    for (uint32_t c = 0; c < 4; ++c)
        if (result.Has(c))
            result.values[c] = FoldMinMax(opcode, a.values[c], b.values[c]).value_or(0);
    return result;
}

namespace {

// Whether one instruction of a block comes before another. Looks both ways, for they often stand close
// together.
bool IsBefore(const CIRInstruction& a, const CIRInstruction& b)
{
    const CIRInstruction* behind = a.next;
    const CIRInstruction* ahead = a.previous;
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
        if (copy.block == place.block ? IsBefore(copy, place)
                                      : CFlowGraph::Dominates(*copy.block, *place.block))
            return &copy;
    }
    return nullptr;
}

} // namespace

bool HoistQuad(CRewritePass& pass, CIRInstruction& ir, uint32_t index, CIRInstruction& place)
{
    SIRSource source = ir.Source(index);
    if (const CIRInstruction* known = FindQuad(pass, ir, source, place)) {
        source.reg = known->Destination(0).reg;
    } else {
        RefPtr<CIRInstruction> copy = CreateInstruction(ir.home, BroadcastQuad, ir.width, {});
        if (copy) {
            copy->channelGroup = ir.channelGroup;
            copy->secondHalf = ir.secondHalf;
            copy->noMask = ir.noMask;
            copy->sourceIndex = place.sourceIndex;
            copy->Source(0).reg = source.reg;
            copy->Source(0).element = source.element;
            source.reg = copy->Destination(0).reg = pass.NewRegister();
        }
        if (!pass.InsertBefore(place, std::move(copy)))
            return false;
    }
    source.element = 0;
    source.quadReplicated = false;
    return pass.SetSource(ir, index, source);
}

} // namespace OXA
