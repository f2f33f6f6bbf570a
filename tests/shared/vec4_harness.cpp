#include "shared/vec4_harness.h"

#include "ir/constants.h"
#include "native/packing.h"

#include <cmath>

namespace OXA::TestTools {
namespace {

uint32_t UnpackFloat8(uint32_t packed, uint32_t component)
{
    return std::bit_cast<uint32_t>(DecodeVectorFloat8(static_cast<uint8_t>(packed >> 8 * component)));
}

bool HasPackedImmediate(IROpcode opcode)
{
    switch (opcode) {
    case IROpcode::Vec4LoadPackedImmediate:
    case IROpcode::Vec4AddPackedImmediate:
    case IROpcode::Vec4MultiplyPackedImmediate:
    case IROpcode::Vec4SelectPackedImmediate:
    case IROpcode::Vec4ComparePackedImmediate:
        return true;
    default:
        return false;
    }
}

// The sign bit of a float source, 0 for integers.
uint32_t SignOf(const CIRInstruction& ir, uint32_t source)
{
    if (ir.opcode == IROpcode::Vec4F16ToF32)
        return 0x8000;
    return IsFloat(ir.GetSourceDataType(source)) || HasPackedImmediate(ir.opcode) ? 0x80000000 : 0;
}

uint32_t Modified(const SIRSource& source, uint32_t sign, uint32_t value)
{
    if (source.absolute)
        value = sign ? value & ~sign : static_cast<int32_t>(value) < 0 ? -value : value;
    if (source.negate)
        value = sign ? value ^ sign : -value;
    return value;
}

uint32_t Stored(const SIRDestination& destination, uint32_t value)
{
    return destination.saturate ? std::bit_cast<uint32_t>(SaturateFloat(std::bit_cast<float>(value))) : value;
}

bool IsNan(const SIRDestination& destination, uint32_t value)
{
    return destination.type == IRDataType::F32 && std::isnan(std::bit_cast<float>(value));
}

} // namespace

int64_t FloatsApart(uint32_t a, uint32_t b)
{
    const auto ordered = [](uint32_t bits) {
        return bits >> 31 ? -static_cast<int64_t>(bits & 0x7FFFFFFF) : static_cast<int64_t>(bits);
    };
    return std::abs(ordered(a) - ordered(b));
}

RefPtr<CIRInstruction> Vec4Harness::CreateRandom(IROpcode opcode, bool allowsNegation)
{
    const bool isHalf = Chance();
    emitter.SetRegisterLayout(isHalf ? RegisterLayout::Pairs : RegisterLayout::Whole);
    RefPtr<CIRInstruction> ir = CreateInstruction(home, opcode, isHalf ? 4 : 8, {.predicated = Chance()});
    if (!ir)
        return ir;
    AssignRegisters(*ir);
    for (SIRDestination& destination : ir->Destinations())
        if (ir->UsesWriteMask(0, false) && Chance())
            destination.writeMask = Next() & 15;
    SIRDestination& result = ir->Destination(0);
    if (ir->Has(IRTrait::LikeResult))
        result.type = Chance() ? IRDataType::F32 : IRDataType::S32;
    result.saturate = result.type == IRDataType::F32 && Chance();
    for (SIRSource& source : ir->Sources()) {
        if (source.isImmediate)
            continue;
        const bool takesModifiers = ir->AcceptsSourceModifiers() && !IsUnsigned(TraitsOf(opcode).sourceType);
        source.absolute = takesModifiers && Chance();
        source.negate = takesModifiers && allowsNegation && Chance();
        if (!ir->AllowsSourceSwizzle())
            continue;
        source.swizzle = Swizzle();
        // Three sources can repeat one component only.
        source.quadReplicated = ir->IsOrdinaryComputation() &&
                                (ir->SourceCount() < 3 || IsReplicatedSwizzle(source.swizzle)) && Chance();
    }
    if (ir->ExtraSourceCount() != 0) {
        ir->ExtraSource(0).reg = Next() & 1;
        ir->ExtraSource(0).swizzle = Chance() ? ReplicateSwizzle(Next()) : kIdentitySwizzle;
        ir->SetPredicateInverse(Chance(), 0);
    }
    // What is not written comes from another register.
    if (Chance()) {
        ir->AddTiedSources();
        for (uint32_t i = 0; i < ir->TiedSourceCount(); ++i)
            ir->TiedSource(i).reg = 90 + i;
    }
    return ir;
}

bool Vec4Harness::ReadsFloats(const CIRInstruction& ir)
{
    const IRDataType type = ir.GetSourceDataType(0);
    return IsFloat(type == IRDataType::None ? ir.Destination(0).type : type);
}

uint32_t Vec4Harness::Component(const Registers& state, const SIROperand& operand, uint32_t vertex,
                                uint32_t component) const
{
    return state.general[emitter.MapRegisterIndex(operand.reg)]
                        [emitter.MapElementOffset(operand.reg) + operand.element + 4 * vertex + component];
}

bool Vec4Harness::Passes(const CIRInstruction& ir, const Registers& state, uint32_t vertex,
                         uint32_t component)
{
    const SIRSource& source = ir.ExtraSource(0);
    const bool isOne = IsReplicatedSwizzle(source.swizzle);
    const bool flag = state.Flag(source, 4 * vertex + (isOne ? source.swizzle & 3 : component));
    return flag != ir.GetPredicateInverse();
}

Vec4Component Vec4Harness::Read(const CIRInstruction& ir, uint32_t vertex, uint32_t component) const
{
    Vec4Component read;
    read.component = component;
    read.flag = ir.ExtraSourceCount() == 0 || Passes(ir, registers, vertex, component);
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i) {
        const SIRSource& source = ir.Source(i);
        const uint32_t place = source.quadReplicated ? 0 : vertex;
        for (uint32_t c = 0; c < 4; ++c) {
            uint32_t& value = read.sources[i][c];
            if (source.isImmediate)
                value =
                    HasPackedImmediate(ir.opcode) ? UnpackFloat8(source.Immediate(), c) : source.Immediate();
            else
                value = Modified(source, SignOf(ir, i),
                                 Component(registers, source, place, SwizzleComponent(source.swizzle, c)));
        }
    }
    return read;
}

void Vec4Harness::ExpectResult(const CIRInstruction& ir, const Registers& after, uint32_t destination,
                               const Vec4Meaning& meaning, uint32_t steps) const
{
    const SIRDestination& result = ir.Destination(destination);
    const SIROperand* before = &result;
    if (destination < ir.TiedSourceCount() && ir.TiedSource(destination).IsRegister())
        before = &ir.TiedSource(destination);
    for (uint32_t vertex = 0; vertex < ir.width / 4u; ++vertex)
        for (uint32_t component = 0; component < 4; ++component) {
            const Vec4Component read = Read(ir, vertex, component);
            const bool isWritten = result.writeMask >> component & 1 && (read.flag || !ir.IsPredicated());
            const uint32_t expected =
                isWritten ? Stored(result, meaning(read)) : Component(registers, *before, vertex, component);
            const uint32_t value = Component(after, result, vertex, component);
            if (IsNan(result, value) && IsNan(result, expected))
                continue;
            EXPECT_LE(FloatsApart(value, expected), isWritten ? steps : 0)
                << TraitsOf(ir.opcode).name << " destination " << destination << " vertex " << vertex
                << " component " << component << std::hex << ": " << value << " instead of " << expected;
        }
}

} // namespace OXA::TestTools
