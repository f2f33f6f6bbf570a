/*
 * Keeps texels, colours and inputs in floats of 16 bits where the program converts them anyway.
 * For texels and inputs, FindConversions must show that the readers only make halves; then the
 * definition is changed to write halves, and DropConversions removes the moves. Colours go the
 * other way: a write takes the halves from in front of their conversions. The lists conversions_
 * and splits_ belong to one candidate at a time and are cleared before the next. Inputs come last,
 * after the ordinary visits, and are judged in groups, since they share the cost of converting
 * positions.
 */
#include "passes/transform/use_halves.h"

#include "device/products.h"
#include "ir/classes/factories.h"
#include "ir/classes/message/render_target_write.h"
#include "ir/classes/message/sampling.h"
#include "ir/constants.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"

#include <algorithm>
#include <utility>

namespace OXA {
namespace {

// Words with gaps between them don't count. FindHalf accepts those only as a step on the way.
bool IsDenseHalf(const SIROperand& operand) { return operand.packing == Packing::Word && operand.halfStride; }

// A move that changes no more than the size of a float.
bool IsConversion(const CIRInstruction& ir)
{
    // A half has the type F32, too: its packing tells the size. Moves with a second result are
    // left out, because removing them would lose it.
    return ir.opcode == IROpcode::ScalarMove && !ir.IsPredicated() && ir.TiedSourceCount() == 0 &&
           ir.AllDestinationCount() == 1 && ir.Destination(0).type == IRDataType::F32 &&
           !ir.Destination(0).saturate && ReadsPlainRegister(ir.Source(0));
}

bool ConvertsFromHalf(const CIRInstruction& ir)
{
    return IsConversion(ir) && IsDenseHalf(ir.Source(0)) && !ir.Destination(0).IsPacked();
}

// Interpolates an input for sixteen pixels, from the numbers of its plane and the positions.
bool IsPlane(const CIRInstruction& ir)
{
    return ir.opcode == IROpcode::ScalarPlane && ir.width == 16 && !ir.IsPredicated() &&
           ir.AllDestinationCount() == 1 && !ir.Destination(0).IsPacked() && !ir.Destination(0).saturate &&
           ir.Source(0).elementSelected && !ir.Source(0).IsPacked() && ReadsPlainDwords(ir.Source(1));
}

bool SharePositions(const CIRInstruction& a, const CIRInstruction& b)
{
    return a.Source(1).reg == b.Source(1).reg;
}

// Leaves the type alone. Callers set F32 where the operand may have had another.
void MakeDenseHalf(SIROperand& operand, uint32_t registers)
{
    operand.packing = Packing::Word;
    operand.halfStride = true;
    operand.span = static_cast<uint8_t>(registers);
}

} // namespace

bool CUseHalvesPass::Visit(CIRInstruction& ir)
{
    if (ir.kind == IRKind::RenderTargetWrite)
        return WriteHalves(As<CIRRenderTargetWrite>(ir));
    // Filters are of the kind Sample, too, but return nothing by component.
    return ir.kind == IRKind::Sample && ir.GetResultChannels() != 0 && ReturnHalves(As<CIRSample>(ir));
}

// --- Conversions

// The last of the moves that make a half of a value: not every chip can do it in one.
CIRInstruction* CUseHalvesPass::FindHalf(CIRInstruction& move) const
{
    const SIRDestination& result = move.Destination(0);
    if (!IsConversion(move) || move.Source(0).IsPacked())
        return nullptr;
    if (IsDenseHalf(result))
        return &move;
    // Looks at the first reader only, which is enough: the value between the two moves must have
    // no other, as both moves will be removed.
    for (CIRInstruction& next : chains.UsersOf(result.reg))
        return result.packing == Packing::Word && !chains.HasMoreUsesThan(result.reg, 1) &&
                       IsConversion(next) && IsDenseHalf(next.Destination(0)) && RunOnSameChannels(next, move)
                   ? &next
                   : nullptr;
    return nullptr;
}

// Whether all readers of a value convert it to halves. Lists these in conversions_.
bool CUseHalvesPass::FindConversions(const CIRInstruction& ir, const SIRDestination& value)
{
    // Readers without a result are sorted out first, because FindHalf looks at the result. A value
    // without readers passes and lists nothing, so callers also ask whether the list is empty.
    for (CIRInstruction& reader : chains.UsersOf(value.reg))
        if (reader.DestinationCount() == 0 || !FindHalf(reader) || !RunOnSameChannels(reader, ir) ||
            !Check(conversions_.PushBack(&reader)))
            return false;
    return true;
}

// Removes the listed conversions: the values that they read are halves by now.
bool CUseHalvesPass::DropConversions()
{
    for (CIRInstruction* conversion : conversions_) {
        // FindHalf has to see both moves, so it runs before either is removed.
        CIRInstruction* const last = FindHalf(*conversion);
        // If register 5 is converted to 6 and that to 7, readers of 7 will read 5. Both numbers
        // are noted while the moves still exist.
        const uint32_t value = conversion->Source(0).reg, half = last->Destination(0).reg;
        // The second move reads the first, so it goes first.
        if (last != conversion)
            Remove(*last);
        Remove(*conversion);
        if (!Rename(half, value))
            return false;
    }
    return true;
}

// --- Texels

bool CUseHalvesPass::HasOnlyHalves(const CIRSample& sample)
{
    splits_.Clear();
    conversions_.Clear();
    for (CIRInstruction& split : chains.UsersOf(sample.Destination(0).reg)) {
        // The split must take the texel as a whole, because its source is given the new size
        // later.
        if (split.opcode != IROpcode::RegisterSplit || !RunOnSameChannels(split, sample) ||
            split.Source(0).span != sample.Destination(0).span || !Check(splits_.PushBack(&split)))
            return false;
        for (const SIRDestination& component : split.Destinations())
            if (component.IsRegister() && !FindConversions(sample, component))
                return false;
    }
    // If no component is read, there is nothing to gain.
    return !conversions_.Empty();
}

bool CUseHalvesPass::ReturnHalves(CIRSample& sample)
{
    SIRDestination& texel = sample.Destination(0);
    // HasOnlyHalves stands last, as it searches the readers and fills the lists that the rest of
    // this method works through.
    if (!HasPackedHalves(sample.home.platform) || sample.sampling.returnsStatus ||
        sample.sampling.returnsIntegers || !texel.IsRegister() || sample.ReturnsHalves() ||
        !HasOnlyHalves(sample))
        return false;
    MakeDenseHalf(texel, 1);
    // The span of 1 above is provisional. The size of the response is asked for once the texel is
    // marked as halves.
    texel.span = static_cast<uint8_t>(sample.ResponseRegisters());
    for (CIRInstruction* split : splits_) {
        // Texel and splits must agree on size and packing, or the components would be taken from
        // the wrong places.
        MakeDenseHalf(split->Source(0), texel.span);
        for (SIRDestination& component : split->Destinations())
            if (component.IsRegister()) {
                MakeDenseHalf(component, 1);
                component.type = IRDataType::F32;
            }
    }
    return DropConversions();
}

// --- Colours

// The half from which a colour was made, or a constant that is one; none where it has more digits.
std::optional<SIRSource> CUseHalvesPass::FindHalfOfColor(const CIRRenderTargetWrite& write,
                                                         uint32_t source) const
{
    // A constant qualifies only if it is the same number as a half. It needs no conversion to be
    // found.
    if (const std::optional<uint32_t> constant = GetConstantSourceValue(write, source))
        return FitsHalf(*constant) ? std::optional(ImmediateSource(*constant)) : std::nullopt;
    SIRSource color = write.Source(source);
    const CIRInstruction* conversion = color.elementSelected ? nullptr : DefinitionOf(color);
    // With another width or channel group, the halves would belong to other pixels than the
    // colours.
    if (!conversion || !ConvertsFromHalf(*conversion) || conversion->width != write.width ||
        conversion->channelGroup != write.channelGroup)
        return {};
    static_cast<SIROperand&>(color) = conversion->Source(0); // with the signs
    return color;
}

bool CUseHalvesPass::WriteHalves(CIRRenderTargetWrite& write)
{
    bool hasHalves = false;
    for (uint32_t i = 0; i < write.GetRegularSourceCount(); ++i) {
        if (!write.MayBeHalf(i))
            continue;
        const std::optional<SIRSource> half = FindHalfOfColor(write, i);
        // One colour that needs all its digits rules out the whole write, since the message has a
        // single setting for halves.
        if (!half)
            return false;
        hasHalves |= !half->isImmediate;
    }
    // Constants alone give no reason to change the message: at least one conversion must be
    // bypassed.
    if (!hasHalves || write.access.hasHalves)
        return false;
    RefPtr<CIRInstruction> smaller = write.WithHalves();
    // The first loop has found a half for each of these colours and nothing has changed since, so
    // the second search can't come back empty.
    for (uint32_t i = 0; smaller && i < write.GetRegularSourceCount(); ++i)
        if (write.MayBeHalf(i))
            smaller->Source(i) = *FindHalfOfColor(write, i);
    return Replace(write, std::move(smaller));
}

// --- Inputs

// Interpolates inputs of sixteen pixels in halves, if their numbers arrive with the thread.
void CUseHalvesPass::VisitProgram()
{
    CTidyPass::VisitProgram();
    if (program.path.simdMode != 16 || !HasPackedHalves(program.home.platform) ||
        !program.options[CompileOption::InterpolateInHalves] ||
        program.home.hardware.Has(Workaround::NoRoundedHalvesAtSimd16))
        return;
    // The conversions are placed where the program begins. A value computed in a block would not
    // exist there yet.
    const auto arrives = [this](const SIRSource& source) {
        const CIRInstruction* definition = DefinitionOf(source);
        return !definition || !definition->block;
    };
    for (CBasicBlock& block : program.functions[0]->flowGraph->Blocks())
        for (CIRInstruction& ir : block.Instructions()) {
            // Here the list only serves as a test. InterpolateInHalves fills it again for each
            // plane that it changes.
            conversions_.Clear();
            if (IsPlane(ir) && arrives(ir.Source(0)) && arrives(ir.Source(1)) &&
                FindConversions(ir, ir.Destination(0)) && !conversions_.Empty())
                Check(planes_.PushBack(&ir));
        }
    // Puts planes with equal positions next to each other and, among these, planes whose numbers
    // share a register. The grouping below and the comparison with the previous register depend on
    // that.
    std::ranges::sort(planes_, {}, [](const CIRInstruction* plane) {
        return std::pair(plane->Source(1).reg, plane->Source(0).reg);
    });
    for (uint32_t first = 0, end; first < planes_.Size() && Ok(Status()); first = end) {
        for (end = first + 1; end < planes_.Size() && SharePositions(*planes_[first], *planes_[end]);)
            ++end;
        InterpolateInHalves({planes_.begin() + first, planes_.begin() + end});
    }
}

// Interpolates planes with equal positions in halves. Each takes two native instructions, not three with its
// conversion. But the positions take four, and each register with the numbers of two planes one.
void CUseHalvesPass::InterpolateInHalves(std::span<CIRInstruction* const> planes)
{
    constexpr uint32_t kPositionMoves = 4;
    // Counts a register when it differs from the one before. Six planes in three registers cost 4
    // + 3 = 7 moves and are left alone; ten planes in five cost 9 and are converted, as each saves
    // one instruction.
    uint32_t moves = kPositionMoves, setup = 0;
    for (const CIRInstruction* plane : planes)
        moves += std::exchange(setup, plane->Source(0).reg) != plane->Source(0).reg;
    if (planes.size() <= moves)
        return;
    const SIRSource positions = ConvertPositions(planes[0]->Source(1));
    SIRSource numbers;
    setup = 0;
    for (CIRInstruction* plane : planes) {
        SIRSource element = plane->Source(0);
        // Planes that share a register also share its converted form, so the conversion is made
        // only when the register changes.
        if (std::exchange(setup, element.reg) != element.reg)
            numbers = ConvertAtEntry({element.reg}, 8, 1);
        static_cast<SIROperand&>(element) = numbers;
        // The conversion keeps the order of the numbers, so element 4 of the old register is
        // element 4 of the new one.
        element.element = plane->Source(0).element;
        conversions_.Clear();
        if (!FindConversions(*plane, plane->Destination(0)) || !SetSource(*plane, 0, element) ||
            !SetSource(*plane, 1, positions))
            return;
        // The result becomes a half before the conversions go, because their readers will then
        // read it directly.
        MakeDenseHalf(plane->Destination(0), 1);
        if (!DropConversions())
            return;
    }
}

// Positions hold x and y of eight pixels, then of the next eight. As halves, x of all pixels comes first.
SIRSource CUseHalvesPass::ConvertPositions(const SIRSource& positions)
{
    const uint32_t parts[] = {NewRegister(), NewRegister(), NewRegister(), NewRegister()};
    // Parts 0 and 2 are x of the first and second eight pixels, 1 and 3 are y, hence the order 0,
    // 2, 1, 3. The join is inserted first and the split after it, although the split defines what
    // the join reads and must end up in front.
    const SIRSource halves = ConvertAtEntry({parts[0], parts[2], parts[1], parts[3]}, 16, 2);
    RefPtr<CIRInstruction> split =
        CreateInstruction(program.home, IROpcode::RegisterSplit, 16, {.registers = 1, .parts = 4});
    if (split) {
        split->noMask = true;
        split->Source(0).reg = positions.reg;
        for (uint32_t i = 0; i < std::size(parts); ++i)
            split->Destination(i).reg = parts[i];
    }
    InsertAtEntry(std::move(split));
    return halves;
}

// Converts the registers to halves side by side, where the program begins.
SIRSource CUseHalvesPass::ConvertAtEntry(std::initializer_list<uint32_t> registers, uint32_t width,
                                         uint32_t count)
{
    SIRSource halves;
    RefPtr<CIRInstruction> join =
        CreateInstruction(program.home, IROpcode::RegisterJoinConvert, width,
                          {.registers = 1, .parts = static_cast<uint32_t>(registers.size())});
    if (join) {
        // Positions and plane numbers are not laid out one per channel, so a mask would leave some
        // of them unconverted.
        join->noMask = true;
        for (uint32_t i = 0; const uint32_t reg : registers)
            join->Source(i++).reg = reg;
        SIRDestination& result = join->Destination(0);
        // Four registers with eight floats each make 32 halves, which fill two registers. The
        // eight numbers from a single register need only half of one, which still counts as 1.
        MakeDenseHalf(result, count);
        result.type = IRDataType::F32;
        result.reg = NewRegister();
        // Copied once the result is complete, so that callers get its packing, span and register.
        // Without an instruction they get an empty source.
        static_cast<SIROperand&>(halves) = result;
    }
    InsertAtEntry(std::move(join));
    return halves;
}

} // namespace OXA
