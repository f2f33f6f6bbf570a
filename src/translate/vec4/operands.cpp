// Operands of the input program. Handlers compute in temporaries only: sources are copied there first,
// and results go from there to the program's registers.
#include "translate/vec4/operands.h"

#include "il/opcode_table.h"
#include "ir/program/vec4_contexts.h"
#include "translate/translator.h"

#include <algorithm>
#include <array>

namespace OXA {
namespace {

// Their results have 64 bits: the first two components of a source become four.
uint8_t ReadComponents(const CShaderInstruction& il, uint8_t written)
{
    const ILOpcode opcode = il.GetHeader().opcode;
    return WidensNumbers(opcode) ? ChannelsOfSources(opcode, written) : SShaderWriteMask(written);
}

// A register of the payload holds two constants. Where it counts as two, each has one of its own.
void ReadConstant(Vec4Operation& op, uint32_t into, uint32_t number)
{
    // Constant 4 lies in the quad that begins at element 0 of its register, and constant 5 in the
    // one that begins at element 4. The broadcast repeats that quad for the objects in the
    // register.
    if (op.setup.HasHalfRegisters())
        Move(op, into, op.context.constants(number));
    else
        op.Op(IROpcode::BroadcastQuad)
            .Dst(into)
            .Src(IRValue(op.context.constants(number)).Quad(number % 2 * 4));
}

void LoadImmediate(Vec4Operation& op, uint32_t source, uint8_t mask)
{
    const uint32_t into = op.SourceTemporary(source);
    std::array<uint32_t, kChannelCount> values;
    for (uint32_t i = 0; i < kChannelCount; ++i)
        values[i] = op.il.GetSourceImmediateValue(source, i);
    // An immediate with a single component stands for all four, whatever the swizzle.
    if (op.il.GetSourceRegister(source).number == 1) {
        op.Op(IROpcode::Vec4Move).Dst(into).Src(IRValue::Immediate(values[0]));
        return;
    }
    // Values that have a packed form arrive together, where that spares moves. The others follow.
    const uint8_t read = ReadComponents(op.il, mask);
    uint32_t packed = 0, together = 0;
    uint8_t done = 0;
    for (uint32_t i = 0; i < kChannelCount; ++i)
        if (uint8_t encoded; EncodeVectorFloat8(std::bit_cast<float>(values[i]), encoded)) {
            const auto earlier = values.begin() + i;
            // Counts the different values that are read and can be packed. If 1 and 2 have a
            // packed form, (1, 1, 2, 2) counts as two.
            together += (read >> i & 1) && std::find(values.begin(), earlier, values[i]) == earlier;
            packed |= static_cast<uint32_t>(encoded) << (8 * i);
            done |= 1 << i;
        }
    // A packed load pays if it completes the vector or replaces at least two moves. With one such
    // value, a plain move does as well.
    if (done == kAllComponents || together > 1) {
        op.Op(IROpcode::Vec4LoadPackedImmediate).Dst(into).Src(IRValue::Immediate(packed));
    } else {
        // Gives the register a defined value as a whole, since the moves below write just the
        // components that are read. Nothing counts as done any more, so values that could have
        // been packed get their moves too.
        op.Op(IROpcode::Vec4Move).Dst(into).Src(IRValue::Immediate(0u));
        done = 0;
    }
    for (uint32_t first = 0; first < kChannelCount; ++first) {
        uint8_t equal = 0;
        // Collects the remaining components with the same bits, so that (5, 7, 5, 7) takes two
        // moves. Bits are compared and not numbers, which keeps 0.0 and -0.0 apart. Components
        // that nobody reads are marked as done without a move.
        for (uint32_t i = first; i < kChannelCount; ++i)
            equal |= (values[i] == values[first] && !(done >> i & 1)) << i;
        done |= equal;
        if (equal & read)
            op.Op(IROpcode::Vec4Move)
                .Dst({into, static_cast<uint8_t>(equal & read)})
                .Src(IRValue::Immediate(values[first]));
    }
}

// What the hardware, or the stage's prologue, knows of each object.
void ReadSystemValue(Vec4Operation& op, ILRegister kind, uint32_t into)
{
    const auto move = [&](const IRValue& value, IRDataType type) {
        op.Op(IROpcode::Vec4Move).Dst({into, kAllComponents, type}).Src(value);
    };
    // Values with one component are spread over all four, so that any swizzle of the program finds
    // them. The domain point has several and keeps them in place.
    switch (kind) {
    case ILRegister::PrimitiveID:
        return move({op.context.primitiveId(), SShaderSwizzle::XXXX}, IRDataType::F32);
    case ILRegister::OutputControlPointID:
        return move({op.context.controlPointId(), SShaderSwizzle::XXXX}, IRDataType::S32);
    case ILRegister::GeometryInstanceID:
        return move({op.context.instanceId(), SShaderSwizzle::XXXX}, IRDataType::F32);
    case ILRegister::DomainPoint:
        return move(op.context.domainPoint(), IRDataType::F32);
    case ILRegister::StageValue:
        return move(IRValue::Immediate(op.stage.GetStageValue()), IRDataType::S32);
    case ILRegister::CycleCounter:
        op.Op(IROpcode::TimeRead, {.registers = 1}).Dst(into);
        return;
    default:
        return op.Refuse();
    }
}

} // namespace

// Copies the operand into its source temporary as it stands in the register. Swizzle and modifiers
// are left to the step that reads the temporary. The mask matters for immediates alone, where
// unread components can be left out.
void Vec4Operation::FetchSource(uint32_t source, uint8_t mask)
{
    const SShaderSourceRegisterToken& token = il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(il, source);
    const uint32_t into = SourceTemporary(source);
    switch (token.kind) {
    case ILRegister::Temporary:
        return ReadTemporary(*this, index, into);
    case ILRegister::Input:
        return FetchInput(*this, source);
    case ILRegister::Output:
        return NamesControlPoint(il, source) ? FetchPatchRegister(*this, source)
                                             : ReadOutput(*this, index, into);
    case ILRegister::ConstantBuffer:
        return FetchConstantBuffer(*this, source);
    case ILRegister::Constant:
        return ReadConstant(*this, into, token.number);
    case ILRegister::Immediate:
        return LoadImmediate(*this, source, mask);
    case ILRegister::PatchConstant:
        return FetchPatchConstant(*this, source);
    case ILRegister::OutputControlPoint:
        return FetchPatchRegister(*this, source);
    case ILRegister::PatchOutput:
        return ReadPatchOutput(*this, index, into);
    default:
        return ReadSystemValue(*this, token.kind, into);
    }
}

// Puts the old value into the result temporary, so that a masked or predicated result can be
// merged with it before Store writes the register back. A result that is computed in place has its
// old value there already.
void Vec4Operation::PrepareDestination(uint32_t destination)
{
    if (resultIsInPlace_ && destination == 0)
        return;
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    const RegisterIndex index = RegisterIndex::OfDestination(il, destination);
    const uint32_t into = ResultTemporary(destination);
    switch (token.kind) {
    case ILRegister::Temporary:
        // What the program never uses of an array need not be kept.
        if (!index.isPlain && !il.GetHeader().hasPredicate &&
            !(context.arrays.Get(index.number).components & ~token.writeMask)) {
            // Declares the register without reading memory. An array that uses xy needs no old
            // value under a mask of xyz, but with mask x its y has to be read back. A predicate
            // rules this out, since objects that fail it keep everything.
            Op(IROpcode::DeclareRegister).Dst(into);
            return;
        }
        return ReadTemporary(*this, index, into);
    case ILRegister::Output:
        return ReadOutput(*this, index, into);
    case ILRegister::PatchOutput: // what is not written stays in the patch
    case ILRegister::Null:
        Op(IROpcode::DeclareRegister).Dst(into);
        return;
    case ILRegister::Predicate: // comparisons find the old flags themselves, and others have no flag to store
        if (!InfoOf(il.GetHeader()).Has(ILOpcodeInfo::CarriesComparison) || SourceCount() != 2)
            Refuse();
        return;
    default:
        return Refuse();
    }
}

// Brings the result temporary to the register that the program named, as the last step of a
// handler. Results computed in place are there already, and those for the null register are
// dropped.
void Vec4Operation::Store(uint32_t destination)
{
    if (resultIsInPlace_ && destination == 0)
        return;
    const SShaderDestinationRegisterToken& token = il.GetDestinationRegister(destination);
    const RegisterIndex index = RegisterIndex::OfDestination(il, destination);
    const uint32_t from = ResultTemporary(destination);
    switch (token.kind) {
    case ILRegister::Temporary:
        return WriteTemporary(*this, index, from);
    case ILRegister::Output:
        return WriteOutput(*this, index, from);
    case ILRegister::PatchOutput:
        return WritePatchOutput(*this, index, from, token.writeMask);
    case ILRegister::Predicate: // compares leave their result in a flag register
        if (token.number != 0)
            Refuse();
        // Later instructions find the flags in the predicate register, from which LoadPredicate
        // copies them.
        Op(IROpcode::FlagCopy).ExtraSrc(Flag()).ExtraDst(context.predicate());
        return;
    case ILRegister::Null:
        return;
    default:
        return Refuse();
    }
}

void Move(Vec4Operation& op, uint32_t into, uint32_t from)
{
    op.Op(IROpcode::RegisterMove).Dst(into).Src(from);
}

// Makes one vector from the first component of each given value. Just register, swizzle and
// immediate are looked at, so sign modifiers must have been applied before. Empty entries leave
// their component undefined.
IRValue PutTogether(Vec4Operation& op, const std::array<std::optional<IRValue>, kChannelCount>& components)
{
    // Mostly they are components of one register already.
    IRValue together = 0;
    bool isOne = false;
    for (const auto& value : components)
        if (value && !value->isImmediate) {
            together.reg = value->reg;
            isOne = true;
        }
    for (uint32_t i = 0; i < kChannelCount; ++i) {
        if (!components[i])
            continue;
        // One immediate or one foreign register is enough to need a new value.
        isOne &= !components[i]->isImmediate && components[i]->reg == together.reg;
        // Component i occupies bits 2i and 2i + 1. If x comes from r7.y and y from r7.x, the
        // result is r7 with a swizzle that begins with yx, and no step is emitted.
        together.swizzle = static_cast<uint8_t>((together.swizzle & ~(3u << 2 * i)) |
                                                SwizzleComponent(components[i]->swizzle, 0) << 2 * i);
    }
    if (isOne)
        return together;

    const uint32_t into = op.NewValue();
    for (uint32_t i = 0, done = 0; i < kChannelCount; ++i) {
        if (!components[i] || done >> i & 1)
            continue;
        const IRValue& value = *components[i];
        uint8_t mask = 0;
        // One move serves the components that share a register, because the collected swizzle
        // already names the right origin for each place. U32 copies their bits unchanged.
        for (uint32_t c = i; c < kChannelCount; ++c)
            if (components[c] && components[c]->reg == value.reg &&
                components[c]->isImmediate == value.isImmediate)
                mask |= 1 << c;
        done |= mask;
        op.Op(IROpcode::Vec4Move)
            .Dst({into, mask, IRDataType::U32})
            .Src(value.isImmediate ? value : IRValue(value.reg, together.swizzle));
    }
    return into;
}

// The registers that address other operands.
void LoadAddress(Vec4Operation& op, uint32_t address, const SShaderSourceRegisterToken& from, uint32_t offset)
{
    const uint32_t into = op.AddressRegister(address);
    // The offset counts only if the token itself is addressed indirectly: number 4 with offset 3
    // names register 7.
    const uint32_t number = from.number + (from.hasIndirectOffset ? offset : 0);
    // An index that was kept is taken before the register is looked at, whatever its kind.
    if (const std::optional<uint32_t> kept = op.keptIndices.Find(from))
        return Move(op, into, *kept);
    switch (from.kind) {
    case ILRegister::Temporary:
        if (from.hasIndirectOffset)
            return ReadArrayElement(op, into, from.number, offset);
        return Move(op, into, op.context.temporaries(from.number));
    case ILRegister::Input: {
        const VertexRegister input = FindAddressingInput(op, from, offset);
        return ReadInput(op, into, input.number, input.vertex);
    }
    case ILRegister::Constant:
        return ReadConstant(op, into, number);
    case ILRegister::PrimitiveID:
    case ILRegister::OutputControlPointID:
        return ReadSystemValue(op, from.kind, into); // the register has one component only
    default:
        return op.Refuse();
    }
}

// The index must have addressing, which is dereferenced without a test. The whole register is
// copied, and the swizzle on the returned value selects the component. Address register 0 is
// overwritten, so an earlier index from here must have been used by then.
IRValue ReadIndex(Vec4Operation& op, const RegisterIndex& index)
{
    LoadAddress(op, 0, *index.addressing, index.addressingOffset);
    return {op.AddressRegister(0), index.addressing->Swizzle()};
}

} // namespace OXA
