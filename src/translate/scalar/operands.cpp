/*
 * Finds or computes the registers that hold an instruction's operands, and puts results where the
 * program wants them. ReadScalarSource tries the special places first, then hands back the
 * program's own register if FindRegister knows one, and otherwise fills the register set aside for
 * that source. ReadIndex does much the same for the one component that addresses an operand.
 * WriteScalarDestination copies a result to its register, unless ComputeInPlace can redirect the
 * instructions that made it. Kinds that find no place on these paths end in Refuse.
 */
#include "translate/scalar/operands.h"

#include "ir/flat_list.h"
#include "ir/program/scalar_contexts.h"
#include "translate/stage_services.h"
#include "translate/translator.h"

#include <algorithm>

namespace OXA {
namespace {

// A register of the payload holds two constants.
IRValue ConstantOf(const ScalarOperation& op, uint32_t number)
{
    // Even numbers begin at element 0 and odd ones at element 4: constant 5 gives 5 % 2 * 4 = 4.
    return IRValue(op.context.constants(number)).Quad(number % 2 * 4);
}

void ReadCoverage(ScalarOperation& op, uint32_t into, uint8_t components)
{
    op.ForEachRegister(components, [&](uint32_t component, uint32_t half) {
        // Each half has its own register from the stage, and all components of the half get the
        // same value.
        if (const std::optional<uint32_t> coverage = op.stage.GetCoverage(half))
            op.One(IROpcode::RegisterMove, half).Dst(op.RegisterOf(into, component, half)).Src(*coverage);
        else
            op.Refuse();
    });
}

// The value of a register that no index reaches; nothing for kinds that have none.
std::optional<uint32_t> FindRegister(ScalarOperation& op, ILRegister kind, uint32_t number)
{
    switch (kind) {
    case ILRegister::Temporary:
        return op.context.temporaries(number, 0, 0, 0);
    case ILRegister::Input:
        return op.context.inputs(number, 0, 0, 0);
    case ILRegister::Output:
        return op.context.outputs(number, 0, 0, 0);
    case ILRegister::StencilReference:
    case ILRegister::PairedValue:
        return op.stage.FindOwnRegister(kind, number);
    // Direct3D declares each of them as an input, in this order. OpenCL's inputs may have any.
    case ILRegister::ThreadID:
    case ILRegister::ThreadGroupID:
    case ILRegister::ThreadIDInGroup:
    case ILRegister::ThreadIndexInGroup:
        if (op.setup.client == COMPILER_CLIENT_TYPE::OpenCL)
            return {};
        // Relies on the enumerators of these kinds following each other in the order of the
        // inputs: ThreadID gives input 0, and the kind after it input 1.
        return op.context.inputs(static_cast<uint32_t>(kind) - static_cast<uint32_t>(ILRegister::ThreadID), 0,
                                 0, 0);
    default:
        return {};
    }
}

bool IsInStageData(const ScalarOperation& op, ILRegister kind)
{
    // Such inputs have to be fetched. Callers ask this before FindRegister, which would name a
    // register for an input of any number.
    return kind == ILRegister::Input && op.stage.FetchesInputs();
}

// One read for all components: they are parts of one number.
void ReadCycleCounter(ScalarOperation& op, uint32_t into, uint8_t components)
{
    const uint32_t time = op.context.translated.Take(1);
    // A second read would give a later time, whose parts need not fit those of the first.
    op.ir.Op(IROpcode::TimeRead, {.registers = 1}).Dst(time);
    LoadShared(op, into, components, IROpcode::BroadcastElement,
               [&](uint32_t component) { return IRValue(time).Element(component); });
}

void ReadObjectId(ScalarOperation& op, ILRegister kind, uint32_t into, uint8_t components)
{
    const uint32_t id = op.Scratch(3);
    op.stage.ReadObjectId(op, kind, id);
    // Only component x of what the stage reads is used, and it is copied to each component that
    // was asked for.
    op.ForEachRegister(components, [&](uint32_t component, uint32_t half) {
        op.One(IROpcode::RegisterMove, half)
            .Dst(op.RegisterOf(into, component, half))
            .Src(op.RegisterOf(id, 0, half));
    });
}

void ReadPatchConstant(ScalarOperation& op, const RegisterIndex& index, uint32_t into)
{
    std::optional<uint32_t> chosen;
    // An index known only at run time is first copied to component x of a scratch value, as a
    // signed integer. The stage gets that register beside the fixed part of the number; for a
    // fixed index `chosen` stays empty.
    if (index.addressing) {
        const uint32_t number = op.Scratch(1);
        op.WithComponents(SShaderWriteMask::X, [&] {
            const IRValue value = ReadIndex(op, index);
            op.Op(IROpcode::Vec4Move).Dst({number, kAllComponents, IRDataType::S32}).Src(value);
        });
        chosen = op.RegisterOf(number, 0, 0);
    }
    op.stage.ReadPatchConstant(op, index.Fixed(), chosen, into);
}

// Whether an instruction does no more than compute the whole value of one register.
bool ComputesOne(const CIRInstruction& ir, uint32_t reg, uint32_t registers)
{
    // A copy under a predicate leaves some channels as they were, so it does not make the whole
    // value.
    const bool isCopy = ir.opcode == IROpcode::RegisterMove && !ir.IsPredicated();
    const bool isOperation = ir.kind == IRKind::ScalarAlu && !ir.NeedsTiedSources();
    // The caller changes the destination and nothing else, so there may be just one, and it has to
    // cover exactly the value of this component.
    return (isCopy || isOperation) && ir.DestinationCount() == 1 && ir.ExtraDestinationCount() == 0 &&
           ir.Destination(0).IsRegister(reg) && ir.Destination(0).span == registers && !ir.noMask &&
           !ir.RequiresDistinctDestination();
}

// An instruction and the register where its result is to go.
struct Maker
{
    CIRInstruction* ir;
    uint32_t target;
};

bool Reads(const SIRSource& source, uint32_t reg, uint32_t registers)
{
    // Two ranges overlap when each begins before the other ends. A source at 10 with span 2 reads
    // register 11, as 10 < 12 and 11 < 12, but not 12, as 12 < 12 fails.
    return source.IsRegister() && source.reg < reg + registers && reg < source.reg + source.span;
}

// Whether a source has the result of one of these, or what its target held before.
bool ReadsAnyOf(const SIRSource& source, std::span<const Maker> makers, uint32_t registers)
{
    return std::ranges::any_of(makers, [&](const Maker& maker) {
        return Reads(source, maker.target, registers) ||
               Reads(source, maker.ir->Destination(0).reg, registers);
    });
}

// Most values come from the last instructions, one for each component. These may write the register where the
// value is to go, which saves the copies. False when one of them still reads what is there.
bool ComputeInPlace(ScalarOperation& op, uint32_t from, uint32_t to, uint8_t components)
{
    const uint32_t registers = op.context.registersPerValue;
    const uint32_t registersOfAll = 4 * op.HalfCount() * registers;
    // Room for four components in each of two halves. The list runs from the last instruction back
    // to the first.
    Maker makers[8];
    uint32_t count = 0;
    CIRInstruction* ir = op.ir.block.instructions.Last();
    // Walks backwards and expects the makers in the order in which ForEachRegister style loops
    // leave them: lower half first, x before w, nothing in between. For x and z of a single half,
    // the last instruction has to make z and the one before it x.
    for (uint32_t half = op.HalfCount(); half-- > 0;)
        for (uint32_t component = 4; component-- > 0;) {
            if (!(components >> component & 1))
                continue;
            if (count == std::size(makers) || !ir || op.ir.noMask ||
                !ComputesOne(*ir, op.RegisterOf(from, component, half), registers))
                return false;
            makers[count++] = {ir, op.RegisterOf(to, component, half)};
            ir = ir->previous;
        }
    // Entries after i ran earlier. Once redirected, they overwrite their targets sooner and no
    // longer fill their old registers, so instruction i may read neither. Take a swap of x and y
    // in one register: the first maker would put the old y into x, and the second would then read
    // that as x. Reading its own target, or that of a later maker, does no harm.
    for (uint32_t i = 0; i < count; ++i)
        for (const SIRSource& source : makers[i].ir->AllSources()) {
            // A quick test: a source outside both whole values cannot touch any single maker's
            // registers.
            const bool readsEither = Reads(source, to, registersOfAll) || Reads(source, from, registersOfAll);
            if (readsEither && ReadsAnyOf(source, {makers + i + 1, makers + count}, registers))
                return false;
        }
    // Nothing is changed until all checks have passed, so that after false the caller can still
    // copy from `from`. After true, `from` no longer receives the value.
    for (uint32_t i = 0; i < count; ++i)
        makers[i].ir->Destination(0).reg = makers[i].target;
    return true;
}

} // namespace

std::optional<IRValue> ReadConstantVector(ScalarOperation& op, uint32_t source, uint8_t mask)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    if (token.kind == ILRegister::Constant)
        return ConstantOf(op, token.number);
    // The buffer is read for the components that the source takes, which its swizzle may make
    // different from those in the mask.
    if (token.kind == ILRegister::ConstantBuffer)
        return ReadBufferVector(op, source, op.ComponentsRead(source, mask));
    return {};
}

IRValue ReadIndex(ScalarOperation& op, const RegisterIndex& index)
{
    // The operand has to have an addressing register: callers with a fixed index must not come
    // here.
    const SShaderSourceRegisterToken& from = *index.addressing;
    // A kept index is in channel 0, whichever component the swizzle names.
    if (const std::optional<uint32_t> kept = op.keptIndices.Find(from))
        return IRValue(*kept).Channel(0);
    // The place of the addressing register itself. It has no addressing of its own, so one index
    // never depends on a second.
    RegisterIndex place = {from.number, from.hasIndirectOffset ? index.addressingOffset : 0, nullptr, 0,
                           !from.hasIndirectOffset};
    if (from.kind == ILRegister::Input) {
        // Inputs of several vertices are counted in steps of the pitch. Where the pitch is 0, the
        // product is 0 and the vertex plays no part.
        const VertexRegister input = FindAddressingInput(op, from, index.addressingOffset);
        place = {input.vertex * op.stage.GetVertexPitch(), input.number, nullptr, 0, true};
    }
    const uint32_t component = SwizzleComponent(from.swizzle, 0);
    // Only one component is needed. If the swizzle's first is z, the component is 2 and the mask 1
    // << 2 = 4, and the answer names channel 2 of the register.
    const auto mask = static_cast<uint8_t>(1 << component);
    const uint32_t into = op.Scratch(3);
    // The order matters: arrays come before single registers, and stage data before FindRegister,
    // which would answer for those inputs as well.
    if (const std::optional<ArrayElement> element = FindElement(op, from.kind, place))
        ReadElement(op, *element, into, mask);
    else if (from.kind == ILRegister::Constant)
        SpreadVector(op, ConstantOf(op, place.Fixed()), into, mask);
    else if (IsInStageData(op, from.kind))
        op.stage.FetchInput(op, place.Fixed(), into);
    else if (from.kind == ILRegister::OutputControlPointID || from.kind == ILRegister::PrimitiveID)
        ReadObjectId(op, from.kind, into, mask);
    else if (const std::optional<uint32_t> reg = FindRegister(op, from.kind, place.Fixed()))
        return IRValue(*reg).Channel(component);
    else
        op.Refuse();
    // Reached after Refuse too, when nothing has been written to the register.
    return IRValue(into).Channel(component);
}

uint32_t ReadScalarSource(ScalarOperation& op, uint32_t source, uint8_t components)
{
    const SShaderSourceRegisterToken& token = op.il.GetSourceRegister(source);
    const RegisterIndex index = RegisterIndex::OfSource(op.il, source);
    const uint32_t into = op.FetchedSource(source);
    // Comes before all else, since such an input is named by its vertex as well as its number, and
    // the paths below look at the number alone.
    if (token.kind == ILRegister::Input && op.stage.GetVertexPitch() != 0)
        return ReadVertexInput(op, source, components);
    if (IsInPatch(op, source)) {
        ReadPatchSource(op, source, into);
        return into;
    }
    const std::optional<ArrayElement> element = FindElement(op, token.kind, index);
    // An indexed input has to pass by both shortcuts below: they use the fixed part of the index
    // only and would always give the same register.
    const bool isIndexedInput = token.kind == ILRegister::Input && index.addressing;
    if (!element && !isIndexedInput && IsInStageData(op, token.kind)) {
        op.stage.FetchInput(op, index.Fixed(), into);
        return into;
    }
    // The answer is the program's own register, not a copy, so callers must not write to it.
    if (!element && !isIndexedInput)
        if (const std::optional<uint32_t> reg = FindRegister(op, token.kind, index.Fixed()))
            return *reg;

    // For values known while translating: one immediate move for each register.
    const auto loadShared = [&](auto valueOf) {
        LoadShared(op, into, components, IROpcode::ScalarMove,
                   [&](uint32_t component) { return IRValue::Immediate(valueOf(component)); });
    };
    if (element)
        ReadElement(op, *element, into, components);
    else if (isIndexedInput)
        ReadIndexedInput(op, index, into, components);
    else
        switch (token.kind) {
        case ILRegister::Constant:
            SpreadVector(op, ConstantOf(op, token.number), into, components);
            break;
        case ILRegister::Immediate:
            // One value is the same for all components.
            loadShared(
                [&](uint32_t c) { return op.il.GetSourceImmediateValue(source, token.number == 1 ? 0 : c); });
            break;
        case ILRegister::StageValue:
            // The same number goes to each component.
            loadShared([&](uint32_t) { return op.stage.GetStageValue(); });
            break;
        case ILRegister::CoverageMask:
            ReadCoverage(op, into, components);
            break;
        case ILRegister::ConstantBuffer:
            ReadConstantBuffer(op, source, into, components);
            break;
        case ILRegister::CycleCounter:
            ReadCycleCounter(op, into, components);
            break;
        case ILRegister::PrimitiveID:
        case ILRegister::GeometryInstanceID:
        case ILRegister::OutputControlPointID:
            ReadObjectId(op, token.kind, into, components);
            break;
        case ILRegister::PatchConstant:
            ReadPatchConstant(op, index, into);
            break;
        case ILRegister::DomainPoint:
            op.ForEachRegister(components, [&](uint32_t component, uint32_t half) {
                op.One(IROpcode::RegisterMove, half)
                    .Dst(op.RegisterOf(into, component, half))
                    .Src(op.context.domainPoint(component % 3)); // w is x
            });
            break;
        default:
            op.Refuse();
            break;
        }
    return into;
}

void ReadScalarDestination(ScalarOperation& op, uint32_t destination, uint32_t into)
{
    const SShaderDestinationRegisterToken& token = op.il.GetDestinationRegister(destination);
    const RegisterIndex index = RegisterIndex::OfDestination(op.il, destination);
    // Copies even where the program has a register, unlike ReadScalarSource, so that `into` can
    // change while the destination stays as it is.
    if (const std::optional<ArrayElement> element = FindElement(op, token.kind, index))
        ReadElement(op, *element, into, token.writeMask);
    else if (const std::optional<uint32_t> reg = FindRegister(op, token.kind, index.Fixed()))
        op.Op(IROpcode::RegisterMove).Dst({into, token.WriteMask()}).Src(*reg);
    else
        op.Refuse();
}

void WriteScalarDestination(ScalarOperation& op, uint32_t destination, uint32_t from)
{
    const SShaderDestinationRegisterToken& token = op.il.GetDestinationRegister(destination);
    const RegisterIndex index = RegisterIndex::OfDestination(op.il, destination);
    const bool hasPredicate = op.il.GetHeader().hasPredicate;
    if (token.kind == ILRegister::PatchOutput)
        return WritePatchDestination(op, destination, from);
    if (const std::optional<ArrayElement> element = FindElement(op, token.kind, index)) {
        uint32_t value = from;
        if (hasPredicate) { // messages know none, so that they write the old value again
            // Starts as the old element, and channels that pass then take the new value. `from`
            // itself is left alone.
            value = op.Scratch(1);
            ReadElement(op, *element, value, token.writeMask);
            op.MoveIfPassed({value, token.WriteMask()}).Src(from);
        }
        return WriteElement(op, *element, value, token.writeMask);
    }
    const std::optional<uint32_t> reg = FindRegister(op, token.kind, index.Fixed());
    // FindRegister also answers for inputs, which may be read but not written here.
    if (!reg || token.kind == ILRegister::Input)
        return op.Refuse();
    // Under a predicate the makers cannot be redirected, as they would overwrite channels that
    // have to keep their value. KeepsResult is asked first because ComputeInPlace changes the
    // instructions when it succeeds, and `from` would then be left without its value. When it
    // fails, the plain copy does the work.
    if (hasPredicate)
        op.MoveIfPassed({*reg, token.WriteMask()}).Src(from);
    else if (op.KeepsResult() || !ComputeInPlace(op, from, *reg, token.writeMask))
        op.Op(IROpcode::RegisterMove).Dst({*reg, token.WriteMask()}).Src(from);
}

} // namespace OXA
