#include "passes/transform/lower_precision.h"

#include "device/products.h"
#include "ir/classes/factories.h"
#include "ir/constants.h"
#include "ir/values/operand_edits.h"
#include "ir/values/replacement.h"
#include "passes/base/program_walks.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kOneRun = 8; // channels whose dwords fill a register

bool IsOneValue(const CIRInstruction& ir, const SIRDestination& result)
{
    return result.span * kOneRun == ir.width || (result.halfStride && result.span * 2 * kOneRun == ir.width);
}

// The type of 32 bits that a value has for a reader of this type.
IRDataType TypeOfValue(IRDataType read)
{
    if (IsFloat(read))
        return IRDataType::F32;
    return IsSigned(read) ? IRDataType::S32 : IRDataType::U32;
}

IRDataType TypeOfResult(const CIRInstruction& ir, uint32_t result)
{
    const IRDataType type = ir.Destination(result).type;
    return type == IRDataType::None ? ir.GetDestinationDataType(result) : type;
}

// Whether floats of 32 bits can be rounded on their way into a register of halves.
bool RoundsIntoDense(const CIRInstruction& ir)
{
    return HasPackedHalves(ir.home.platform) &&
           !(ir.width == 16 && ir.home.hardware.Has(Workaround::NoRoundedHalvesAtSimd16));
}

// Math functions leave no gaps between halves. Chips that can't round into that form give whole floats.
bool GivesWhole(const CIRInstruction& ir) { return ir.Has(IRTrait::Math) && !RoundsIntoDense(ir); }

bool ReadsOnlyNarrow(const CIRInstruction& ir)
{
    return std::ranges::all_of(ir.Sources().first(ir.GetRegularSourceCount()), &SIROperand::IsPacked);
}

// Whether the instruction makes a half of the bits of one, which it only moves.
bool MovesHalf(const CIRInstruction& ir) { return ir.opcode == IROpcode::ScalarF16ToF32; }

// Whether the instruction turns an integer into a float. As a half, this leaves the place beside it free.
bool ConvertsInteger(const CIRInstruction& ir, uint32_t result)
{
    const SIROpcodeTraits& traits = TraitsOf(ir.opcode);
    return traits.sources == 1 && OXA::IsFloat(TypeOfResult(ir, result)) &&
           (IsSigned(traits.sourceType) || IsUnsigned(traits.sourceType));
}

// Whether the instruction can write its narrow result side by side. Others leave a gap behind each channel.
bool WritesDense(const CIRInstruction& ir, uint32_t result)
{
    return MovesHalf(ir) ||
           (!ConvertsInteger(ir, result) &&
            (ReadsOnlyNarrow(ir) || (OXA::IsFloat(TypeOfResult(ir, result)) && RoundsIntoDense(ir))));
}

void Store(SIROperand& operand, const StoredForm& form, uint32_t width)
{
    operand.packing = form.packing;
    operand.halfStride = form.isDense;
    if (form.isDense)
        operand.span = static_cast<uint8_t>(std::max(width / (2 * kOneRun), 1u));
}

} // namespace

void CLowerPrecisionPass::VisitProgram()
{
    if (!Check(FindFloats(program, floats_)))
        return;
    ForEachBlock(program, [this](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            ChooseForms(ir);
    });
    if (!HasPackedHalves(program.home.platform)) // others let messages have them so, see CUseHalvesPass
        ForEachBlock(program, [this](CBasicBlock& block) {
            for (CIRInstruction& ir : block.Instructions())
                WidenRounded(ir);
        });
    CPass::VisitProgram();
}

// What one function has converted need not be there in another one.
void CLowerPrecisionPass::VisitFunction(CIRFunction& function)
{
    converted_.Clear();
    entries_.Clear();
    const CFlowGraph& graph = *function.flowGraph;
    if (graph.hasSubroutines && Check(entries_.Resize(graph.BlockNumberLimit()))) {
        const CBasicBlock* entry = nullptr;
        for (const CBasicBlock& block : graph.Blocks())
            entries_[block.number] = entry = IsFunctionEntry(block) ? &block : entry;
    }
    CPass::VisitFunction(function);
}

// --- How values lie

void CLowerPrecisionPass::ChooseForms(const CIRInstruction& ir)
{
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i) {
        const SIRDestination& result = ir.Destination(i);
        if (!result.IsRegister() || !result.IsPacked())
            continue;
        StoredForm form = FormOf(result);
        form.isDense |= MayBeDense(ir, i);
        Check(forms_.SetAt(result.reg, form));
    }
}

// Halves are brought side by side by a move of their own where the instruction can't write them so. If all
// readers want whole floats, one conversion behind the instruction takes its place, and that of each reader.
// With 32 channels, values that live long take half the registers as halves, though.
void CLowerPrecisionPass::WidenRounded(CIRInstruction& ir)
{
    const bool isLoaded = ir.opcode == IROpcode::ScalarMove && ir.Source(0).isImmediate;
    if (isLoaded || ir.TiedSourceCount() != 0) // which has a form already
        return;
    const auto readsWhole = [&](const CIRInstruction& reader, uint32_t source) {
        return (reader.block == ir.block || program.simdWidth <= 16) &&
               FormFor(reader, source, forms_.Get(reader.Source(source).reg)) == StoredForm();
    };
    for (uint32_t i = 0; i < ir.DestinationCount() && Ok(Status()); ++i) {
        const SIRDestination& result = ir.Destination(i);
        const StoredForm form = result.IsRegister() ? forms_.Get(result.reg) : StoredForm();
        if (form != StoredForm{Packing::Word, true} || UseOfResult(ir) != PrecisionUse::Any ||
            !floats_.Test(result.reg) || (GivesNarrow(ir, i) && WritesDense(ir, i)) ||
            !chains.AllReads(result.reg, readsWhole))
            continue;
        forms_[result.reg] = {};
        ConvertResult(ir, i, {Packing::Word, false});
    }
}

// The hardware computes with 16-bit floats side by side. Integers may lie so, too, where that saves a
// register, costs no move and no reader wants them apart.
bool CLowerPrecisionPass::MayBeDense(const CIRInstruction& ir, uint32_t result) const
{
    const PrecisionUse use = UseOfResult(ir);
    if (use == PrecisionUse::Prescribed || use == PrecisionUse::Spread ||
        !IsOneValue(ir, ir.Destination(result)))
        return false;
    if (floats_.Test(ir.Destination(result).reg))
        return true;
    if (ir.width <= kOneRun || !ComputesDense(ir))
        return false;
    const uint32_t reg = ir.Destination(result).reg;
    for (const CIRInstruction& reader : chains.UsersOf(reg))
        for (uint32_t i = 0; i < reader.SourceCount(); ++i) {
            const PrecisionUse read = UseOfSource(reader, i);
            if (reader.Source(i).IsRegister(reg) && read != PrecisionUse::Any &&
                read != PrecisionUse::Carried)
                return false;
        }
    return true;
}

bool CLowerPrecisionPass::ComputesDense(const CIRInstruction& ir) const
{
    const auto computesDense = [this](const SIRSource& source) {
        const CIRInstruction* const definition = DefinitionOf(source);
        return definition &&
               (UseOfResult(*definition) == PrecisionUse::Carried ||
                (UseOfResult(*definition) == PrecisionUse::Any && ReadsOnlyNarrow(*definition)));
    };
    return UseOfResult(ir) == PrecisionUse::Any ? ReadsOnlyNarrow(ir)
                                                : std::ranges::all_of(ir.Sources(), computesDense);
}

// --- What instructions take

// Whether floats may stay as stored: not every operation takes both sizes, and none without packed halves.
bool CLowerPrecisionPass::TakesFloats(const CIRInstruction& ir) const
{
    const bool hasHalves = HasPackedHalves(ir.home.platform);
    if (ir.kind == IRKind::Transfer || ir.opcode == IROpcode::ScalarMove)
        return true;
    uint32_t whole = 0, narrow = 0;
    const auto count = [&](IRDataType type, const SIROperand& operand) {
        if (OXA::IsFloat(type) && operand.IsRegister())
            ++(forms_.Get(operand.reg).packing == Packing::Dword ? whole : narrow);
    };
    const bool hasThreeSources = ir.GetRegularSourceCount() == 3;
    for (uint32_t i = 0; i < ir.GetRegularSourceCount(); ++i) {
        const SIRSource& source = ir.Source(i);
        count(ir.GetSourceDataType(i), source);
        // Without packed halves, operations on three sources can't read one half for all channels.
        whole += !hasHalves &&
                 ((source.isImmediate && !source.IsPacked()) || (source.elementSelected && hasThreeSources));
    }
    for (uint32_t i = 0; i < ir.DestinationCount(); ++i)
        count(TypeOfResult(ir, i), ir.Destination(i));
    whole += GivesWhole(ir);
    if (narrow == 0)
        return true;
    return !WantsWholeFloats(ir) && (whole == 0 || (hasHalves && !WantsOneSize(ir)));
}

// Whether a result can have its narrow form. Operations on three sources leave no gaps between halves.
bool CLowerPrecisionPass::GivesNarrow(const CIRInstruction& ir, uint32_t result) const
{
    switch (UseOfResult(ir)) {
    case PrecisionUse::Whole:
        return false;
    case PrecisionUse::Any:
        if (!TakesFloats(ir) || GivesWhole(ir))
            return false;
        return !forms_.Get(ir.Destination(result).reg).isDense || WritesDense(ir, result) ||
               ir.GetRegularSourceCount() < 3;
    default:
        return true;
    }
}

// Whether the reader wants the bits of a 32-bit float, even of one that is stored as a half: integer
// operations do, and copies into another form.
bool CLowerPrecisionPass::ReadsBitsOfFloat(const CIRInstruction& reader, uint32_t source) const
{
    const bool isArithmetic = reader.kind == IRKind::ScalarAlu || reader.kind == IRKind::ScalarCompare;
    const bool copies = reader.opcode == IROpcode::ScalarMove || reader.opcode == IROpcode::ScalarSelect;
    const IRDataType read = reader.GetSourceDataType(source);
    const uint32_t reg = reader.Source(source).reg;
    if (!isArithmetic || OXA::IsFloat(read) || !floats_.Test(reg))
        return false;
    return copies ? forms_.Get(reader.Destination(0).reg) != forms_.Get(reg) : read != IRDataType::None;
}

StoredForm CLowerPrecisionPass::FormFor(const CIRInstruction& reader, uint32_t source,
                                        const StoredForm& stored) const
{
    switch (UseOfSource(reader, source)) {
    case PrecisionUse::Any:
        return TakesFloats(reader) && !ReadsBitsOfFloat(reader, source) ? stored : StoredForm();
    case PrecisionUse::Prescribed:
        return FormOf(reader.Source(source));
    case PrecisionUse::Carried:
    case PrecisionUse::Spread: {
        const StoredForm carried =
            reader.DestinationCount() != 0 ? forms_.Get(reader.Destination(0).reg) : stored;
        // A single element can be read whether its neighbours lie side by side or apart.
        return reader.Source(source).elementSelected && carried.packing == stored.packing ? stored : carried;
    }
    default:
        return {};
    }
}

bool CLowerPrecisionPass::GivesHalf(const CIRInstruction& ir) const
{
    const uint32_t result = ir.Destination(0).reg;
    return floats_.Test(result) && forms_.Get(result).packing == Packing::Word && TakesFloats(ir);
}

// Loads an immediate into a register that has the form of the result.
void CLowerPrecisionPass::LoadImmediate(CIRInstruction& ir, uint32_t index)
{
    const uint32_t reg = NewRegister();
    Check(forms_.SetAt(reg, forms_.Get(ir.Destination(0).reg)));
    RefPtr<CIRInstruction> move = CreateConversion(ir, IRDataType::F32, 0, reg);
    if (!Check(SuccessIf(static_cast<bool>(move), ErrorCode::OutOfMemory)))
        return;
    move->Source(0) = ir.Source(index);
    SIRSource loaded;
    static_cast<SIROperand&>(loaded) = move->Destination(0);
    CIRInstruction* const inserted = move.Get();
    if (InsertBefore(ir, std::move(move)) && SetSource(ir, index, loaded))
        WriteDense(*inserted, 0);
}

// The value of an immediate has all its bits; the packing says how many of them the instruction needs.
void CLowerPrecisionPass::SizeImmediate(CIRInstruction& ir, uint32_t index)
{
    SIRSource& source = ir.Source(index);
    const PrecisionUse use = UseOfSource(ir, index);
    if (use == PrecisionUse::Prescribed)
        return;
    const auto isNarrow = [this](const SIROperand& operand) {
        return operand.IsRegister() && forms_.Get(operand.reg).packing == Packing::Word;
    };
    if (index != 0 && ir.home.hardware.Has(Workaround::NoHalfSecondImmediate)) {
        source.packing = Packing::Dword;
        source.halfStride = false;
        if (WantsOneSize(ir) && GivesHalf(ir))
            LoadImmediate(ir, index);
        return;
    }
    const uint32_t value = source.Immediate();
    const bool isHalf =
        use == PrecisionUse::Any && OXA::IsFloat(ir.GetSourceDataType(index)) && FitsHalf(value) &&
        (std::ranges::any_of(ir.Sources(), isNarrow) || std::ranges::any_of(ir.Destinations(), isNarrow));
    source.packing = isHalf ? Packing::Word : Packing::Dword;
    source.halfStride = false;
}

bool CLowerPrecisionPass::Visit(CIRInstruction& ir)
{
    for (uint32_t i = 0; i < ir.SourceCount() && Ok(Status()); ++i)
        if (ir.Source(i).isImmediate)
            SizeImmediate(ir, i);
    for (uint32_t i = 0; i < ir.SourceCount() && Ok(Status()); ++i) {
        const SIRSource& source = ir.Source(i);
        if (!source.IsRegister() || source.elementScaled)
            continue;
        const StoredForm stored = forms_.Get(source.reg);
        const StoredForm wanted = FormFor(ir, i, stored);
        // Of an integer that has a dword for itself, readers can take a part.
        const bool readsPart = !stored.isDense && !wanted.isDense && wanted.packing > stored.packing &&
                               !OXA::IsFloat(ir.GetSourceDataType(i));
        if (wanted != stored && !readsPart)
            ReadConverted(ir, i, wanted);
        Store(ir.Source(i), wanted, ir.Source(i).elementSelected ? kOneRun : ir.width);
    }
    for (uint32_t i = 0; i < ir.DestinationCount() && Ok(Status()); ++i) {
        const SIRDestination& result = ir.Destination(i);
        const StoredForm form = result.IsRegister() ? forms_.Get(result.reg) : StoredForm();
        if (form.packing == Packing::Dword)
            continue;
        if (IsOneValue(ir, result) && !GivesNarrow(ir, i)) {
            ConvertResult(ir, i, {});
            continue;
        }
        Store(ir.Destination(i), form, ir.width);
        if (UseOfResult(ir) == PrecisionUse::Any)
            WriteDense(ir, i);
    }
    return false;
}

// --- Conversions

RefPtr<CIRInstruction> CLowerPrecisionPass::CreateConversion(const CIRInstruction& ir, IRDataType type,
                                                             uint32_t from, uint32_t to) const
{
    const uint32_t registers = std::max(ir.width / kOneRun, 1u);
    RefPtr<CIRInstruction> move =
        CreateInstruction(ir.home, IROpcode::ScalarMove, ir.width, {.registers = registers});
    if (!move)
        return {};
    RunLike(*move, ir);
    move->precise = false;
    move->Destination(0).type = type;
    move->Destination(0).reg = to;
    move->Source(0).reg = from;
    Store(move->Destination(0), forms_.Get(to), ir.width);
    Store(move->Source(0), forms_.Get(from), ir.width);
    return move;
}

// Whether the function that begins with the block reads the source itself, or hands it on. Behind calls of a
// subroutine its callers find its registers, too.
bool CLowerPrecisionPass::IsReadWithin(const CBasicBlock& entry, const CIRInstruction& reader,
                                       uint32_t source) const
{
    if (entries_.Empty() || reader.block->graph != entry.graph || reader.block == entry.graph->entry)
        return true;
    const auto isWithin = [&](const CBasicBlock& place) { return entries_[place.number] == &entry; };
    if (!reader.IsPhi())
        return isWithin(*reader.block);
    const auto& phi = As<CIRPhi>(reader);
    uint32_t way = phi.FirstWayOf(source);
    while (way < phi.PastWaysOf(source) && !isWithin(*reader.block->predecessors[way]))
        ++way;
    return way < phi.PastWaysOf(source);
}

// Both forms take registers, so that the conversion comes late, but not in every round of a loop.
CLowerPrecisionPass::SPlace CLowerPrecisionPass::FindPlace(const CIRInstruction& value,
                                                           const CIRInstruction& reader,
                                                           uint32_t source) const
{
    const bool arrives = !value.block; // with the thread
    CBasicBlock& home = arrives ? *program.functions[0]->flowGraph->entry : *value.block;
    // Some read channels that went another way. These have arguments of functions, too, which may hand them
    // on. Behind a call, channels that missed it keep what an earlier one brought.
    const bool isArgument = value.IsPhi() && IsFunctionEntry(home);
    const bool readsOthers =
        reader.Source(source).elementSelected || (reader.noMask && (isArgument || reader.block != &home));
    const bool isEarly =
        reader.IsPhi() || readsOthers || GetBlockLoopDepth(*reader.block) > GetBlockLoopDepth(home);
    const bool handsOn = reader.IsPhi() && IsFunctionEntry(*reader.block);
    const bool isForAll =
        arrives || (isArgument && (readsOthers || handsOn) && IsReadWithin(home, reader, source));
    return {isEarly ? home : *reader.block, isEarly, isForAll};
}

// Converts a source to the wanted form, once for all readers in a block that want it.
void CLowerPrecisionPass::ReadConverted(CIRInstruction& reader, uint32_t source, const StoredForm& wanted)
{
    const uint32_t value = reader.Source(source).reg;
    CIRInstruction* const definition = chains.Definition(value);
    if (!definition)
        return;
    const auto [block, isEarly, isForAll] = FindPlace(*definition, reader, source);
    const IRDataType type = TypeRead(reader, source);
    const uint64_t key = uint64_t{value} << 32 | uint64_t{block.number} << 12 | uint64_t{isEarly} << 11 |
                         uint64_t{isForAll} << 10 | static_cast<uint64_t>(type) << 4 |
                         static_cast<uint64_t>(wanted.packing) << 1 | wanted.isDense;
    if (const uint32_t* known = converted_.Find(key)) {
        SetSourceRegister(reader, source, *known);
        return;
    }
    const uint32_t reg = NewRegister();
    Check(forms_.SetAt(reg, wanted));
    Check(converted_.Insert(key, reg));
    const bool arrives = !definition->block;
    const bool isDeclared = arrives || definition->width == 0; // as what a function leaves
    RefPtr<CIRInstruction> move = CreateConversion(isDeclared ? reader : *definition, type, value, reg);
    if (!Check(SuccessIf(static_cast<bool>(move), ErrorCode::OutOfMemory)))
        return;
    move->noMask |= isForAll;
    CIRInstruction* place = &reader;
    if (isEarly)
        place = arrives               ? FindEntryPlace()
                : definition->IsPhi() ? block.FindFirstNonLeadingInstruction(true)
                                      : definition->next;
    CIRInstruction* const inserted = move.Get();
    if (Check(block.InsertInstructionBefore(place, std::move(move))) &&
        SetSourceRegister(reader, source, reg))
        WriteDense(*inserted, 0);
}

IRDataType CLowerPrecisionPass::TypeRead(const CIRInstruction& reader, uint32_t source) const
{
    const IRDataType read = reader.GetSourceDataType(source);
    // Copies may have been given another type: a narrow value that is no float is an integer.
    const PrecisionUse use = UseOfResult(reader);
    const uint32_t reg = reader.Source(source).reg;
    const bool copies = use == PrecisionUse::Carried || use == PrecisionUse::Spread ||
                        reader.opcode == IROpcode::ScalarMove || reader.opcode == IROpcode::ScalarSelect;
    if (copies && !HasSourceModifiers(reader) && !floats_.Test(reg) &&
        forms_.Get(reg).packing != Packing::Dword)
        return IsSigned(read) ? IRDataType::S32 : IRDataType::U32;
    // Messages, and instructions without a type of their own, take floats as floats.
    const bool isArithmetic = reader.kind == IRKind::ScalarAlu || reader.kind == IRKind::ScalarCompare;
    const bool carriesFloat = ReadsBitsOfFloat(reader, source) ||
                              ((read == IRDataType::None || !isArithmetic) &&
                               floats_.Test(reader.Source(source).reg) && !ReadsBits(reader, source));
    return carriesFloat ? IRDataType::F32 : TypeOfValue(read);
}

// Lets the instruction compute a result in a form that it can give, and converts it behind.
void CLowerPrecisionPass::ConvertResult(CIRInstruction& ir, uint32_t index, const StoredForm& given)
{
    SIRDestination result = ir.Destination(index);
    const uint32_t value = result.reg;
    result.reg = NewRegister();
    result.span = static_cast<uint8_t>(std::max(ir.width / kOneRun, 1u));
    Store(result, given, ir.width);
    if (!Check(forms_.SetAt(result.reg, given)) || !SetDestination(ir, index, result))
        return;
    // Channels that get no new value keep the old one, which must have the same form.
    if (index < ir.TiedSourceCount() && ir.TiedSource(index).IsRegister()) {
        ReadConverted(ir, ir.GetRegularSourceCount() + index, given);
        Store(ir.TiedSource(index), given, ir.width);
        ir.TiedSource(index).span = result.span;
    }
    RefPtr<CIRInstruction> move =
        CreateConversion(ir, TypeOfValue(TypeOfResult(ir, index)), result.reg, value);
    CIRInstruction* const inserted = move.Get();
    if (Check(SuccessIf(static_cast<bool>(move), ErrorCode::OutOfMemory)) && InsertAfter(ir, std::move(move)))
        WriteDense(*inserted, 0);
}

void CLowerPrecisionPass::WriteDense(CIRInstruction& ir, uint32_t result)
{
    const SIRDestination& dense = ir.Destination(result);
    if (dense.halfStride && !WritesDense(ir, result))
        ConvertResult(ir, result, {dense.packing, false});
}

} // namespace OXA
