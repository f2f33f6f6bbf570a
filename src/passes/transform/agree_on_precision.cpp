#include "passes/transform/agree_on_precision.h"

#include "device/products.h"
#include "ir/classes/factories.h"
#include "ir/classes/message/render_target_write.h"
#include "ir/constants.h"
#include "ir/graph/flow_roles.h"
#include "ir/type_codes.h"
#include "passes/base/program_walks.h"
#include "passes/transform/precision_rules.h"

#include <algorithm>

namespace OXA {
namespace {

// Jumps that start the next round of a loop land on its end. In front of that is no place where the result of
// a phi could change its form.
bool IsMergedAtLoopEnd(const CIRInstruction& ir)
{
    return ir.IsPhi() && ClosesLoop(ir.block->FindFirstNonLeadingInstruction(true));
}

bool MayBeHalfColor(const CIRInstruction& ir, uint32_t source)
{
    return ir.kind == IRKind::RenderTargetWrite && As<CIRRenderTargetWrite>(ir).MayBeHalf(source);
}

// Whether an operation on halves takes one number of a register as another one.
bool WantsHalfOf(const CIRInstruction& ir, uint32_t source)
{
    const SIRSource& read = ir.Source(source);
    return read.elementSelected && !read.elementScaled && read.packing == Packing::Word &&
           IsFloat(ir.GetSourceDataType(source)) && UseOfSource(ir, source) == PrecisionUse::Any &&
           ir.DestinationCount() != 0 && ir.Destination(0).packing == Packing::Word;
}

} // namespace

void CAgreeOnPrecisionPass::VisitProgram()
{
    if (HasPackedHalves(program.home.platform) && PrefersHalfFloats())
        for (const CIRInstruction& payload : program.declarations)
            for (const SIRDestination& constants : payload.Destinations())
                ConvertConstants(constants.reg);
    if (!Check(FindFloats(program, floats_)))
        return;
    for (const CIRInstruction& payload : program.declarations)
        for (const SIRDestination& result : payload.Destinations())
            TellReaders(result, FindReads(result).asFloat);
    if (program.isOpenCL && PrefersHalfFloats())
        FindHalfPhis();
    ForEachBlock(program, [this](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions())
            Check(waiting_.PushBack(&ir));
    });
    // What phis and moves hand on has the size of the largest value that they read.
    while (!waiting_.Empty() && Ok(Status())) {
        CIRInstruction& ir = *waiting_.PopBack();
        for (SIRDestination& result : ir.Destinations()) {
            if (!result.IsRegister() || !Agree(ir, result))
                continue;
            CountChange();
            for (CIRInstruction& reader : chains.UsersOf(result.reg))
                if (UseOfResult(reader) == PrecisionUse::Carried)
                    Check(waiting_.PushBack(&reader));
        }
    }
}

// Constants arrive as whole floats, several in a register. Where the program begins, one instruction makes
// halves of all of them: operations that mix both sizes leave gaps, which takes another one for each.
void CAgreeOnPrecisionPass::ConvertConstants(uint32_t constants)
{
    constexpr uint32_t kFewestReads = 2;
    uint32_t reads = 0;
    chains.AllReads(constants, [&](const CIRInstruction& reader, uint32_t source) {
        reads += WantsHalfOf(reader, source);
        return reads < kFewestReads;
    });
    if (reads < kFewestReads)
        return;
    const uint32_t halves = NewRegister();
    chains.AllReads(constants, [&](CIRInstruction& reader, uint32_t source) {
        return !WantsHalfOf(reader, source) || SetSourceRegister(reader, source, halves);
    });
    RefPtr<CIRInstruction> move = CreateInstruction(program.home, IROpcode::ScalarMove, 8, {.registers = 1});
    if (move) {
        move->noMask = true;
        move->Source(0).reg = constants;
        move->Destination(0).reg = halves;
        move->Destination(0).type = IRDataType::F32;
        move->Destination(0).packing = Packing::Word;
    }
    InsertAtEntry(std::move(move));
}

CAgreeOnPrecisionPass::Reads CAgreeOnPrecisionPass::FindReads(const SIRDestination& result) const
{
    Reads reads{.asFloat = floats_.Test(result.reg)};
    for (const CIRInstruction& reader : chains.UsersOf(result.reg))
        for (uint32_t i = 0; i < reader.SourceCount(); ++i) {
            if (!reader.Source(i).IsRegister(result.reg))
                continue;
            const IRDataType type = reader.GetSourceDataType(i);
            const bool isArithmetic =
                reader.kind == IRKind::ScalarAlu || reader.kind == IRKind::ScalarCompare;
            reads.asFloat |= IsFloat(type);
            reads.asInteger |=
                ReadsBits(reader, i) || (type != IRDataType::None && !IsFloat(type) && isArithmetic);
            const bool isRounded = GivesBitsOfHalf(reader);
            reads.forBits |= isRounded;
            reads.asNarrow |=
                (UseOfSource(reader, i) != PrecisionUse::Whole && !isRounded) || MayBeHalfColor(reader, i);
            // What rounds the value, perhaps in a mode of its own, wants to find all of it.
            reads.packing = std::min(reads.packing, isRounded ? Packing::Dword : reader.Source(i).packing);
        }
    return reads;
}

// Whether this is a constant that 16 bits hold exactly, and whose readers all compute halves.
bool CAgreeOnPrecisionPass::IsHalfConstant(const CIRInstruction& ir) const
{
    if (ir.opcode != IROpcode::ScalarMove || !HasPackedHalves(ir.home.platform) || ir.IsPredicated() ||
        !ir.Source(0).isImmediate || ir.Destination(0).type != IRDataType::F32 ||
        ir.Destination(0).saturate || !FitsHalf(ir.Source(0).Immediate()))
        return false;
    const uint32_t reg = ir.Destination(0).reg;
    for (const CIRInstruction& reader : chains.UsersOf(reg))
        for (uint32_t i = 0; i < reader.AllSourceCount(); ++i)
            if (reader.Source(i).IsRegister(reg) && !IsHalfPhi(reader) &&
                (UseOfSource(reader, i) != PrecisionUse::Any || !IsFloat(reader.GetSourceDataType(i)) ||
                 reader.DestinationCount() == 0 || reader.Destination(0).packing != Packing::Word))
                return false;
    return true;
}

// --- Halves of OpenCL, which come from memory and go there

bool CAgreeOnPrecisionPass::IsHalfPhi(const CIRInstruction& ir) const
{
    return ir.IsPhi() && halfPhis_.Test(ir.Destination(0).reg);
}

// Whether the source is a float that 16 bits hold exactly.
bool CAgreeOnPrecisionPass::IsHalf(const SIRSource& source) const
{
    const CIRInstruction* const definition = DefinitionOf(source);
    if (!definition)
        return false;
    if (definition->opcode == IROpcode::ScalarMove && definition->Source(0).isImmediate)
        return !definition->IsPredicated() && !definition->Destination(0).saturate &&
               FitsHalf(definition->Source(0).Immediate());
    return definition->opcode == IROpcode::ScalarF16ToF32 || IsHalfPhi(*definition) ||
           (definition->DestinationCount() == 1 && definition->Destination(0).packing == Packing::Word);
}

// Whether the instruction reads floats, and all of them are halves.
bool CAgreeOnPrecisionPass::TakesHalves(const CIRInstruction& ir) const
{
    bool readsFloats = false;
    for (const SIRSource& source : ir.AllSources()) {
        const bool isFloat = source.IsRegister() && floats_.Test(source.reg);
        if (isFloat && !IsHalf(source))
            return false;
        readsFloats |= isFloat;
    }
    return readsFloats;
}

// Whether all readers compute with halves only. Others would have to make a whole float of this one.
bool CAgreeOnPrecisionPass::IsReadAsHalf(uint32_t reg) const
{
    const auto takesHalf = [this](const CIRInstruction& reader, uint32_t source) {
        const bool givesHalf =
            reader.DestinationCount() != 0 && reader.Destination(0).packing == Packing::Word;
        if (reader.IsPhi())
            return givesHalf || IsHalfPhi(reader);
        return (givesHalf || reader.IsCompare() || GivesBitsOfHalf(reader)) &&
               (reader.opcode == IROpcode::ScalarSelect || IsFloat(reader.GetSourceDataType(source))) &&
               UseOfSource(reader, source) == PrecisionUse::Any && TakesHalves(reader);
    };
    for (const CIRInstruction& reader : chains.UsersOf(reg))
        for (uint32_t i = 0; i < reader.AllSourceCount(); ++i)
            if (reader.Source(i).IsRegister(reg) && !takesHalf(reader, i))
                return false;
    return true;
}

// Sums that loops carry begin with a constant, which would make whole floats of them. Phis that merge halves
// only, for operations on such, hand halves on. Of those that depend on each other all do, or none.
void CAgreeOnPrecisionPass::FindHalfPhis()
{
    Array<CIRInstruction*> phis, unsure;
    ForEachBlock(program, [&](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions())
            if (ir.IsPhi() && floats_.Test(ir.Destination(0).reg) && !IsMergedAtLoopEnd(ir)) {
                Check(halfPhis_.Set(ir.Destination(0).reg));
                Check(phis.PushBack(&ir));
                Check(unsure.PushBack(&ir));
            }
    });
    while (!unsure.Empty() && Ok(Status())) {
        CIRInstruction& phi = *unsure.PopBack();
        const uint32_t reg = phi.Destination(0).reg;
        const auto isHalf = [this](const SIRSource& source) { return IsHalf(source); };
        if (!IsHalfPhi(phi) || (std::ranges::all_of(phi.AllSources(), isHalf) && IsReadAsHalf(reg)))
            continue;
        Check(halfPhis_.ClearBit(reg));
        for (CIRInstruction& reader : chains.UsersOf(reg))
            if (reader.IsPhi())
                Check(unsure.PushBack(&reader));
        for (const SIRSource& source : phi.AllSources())
            if (CIRInstruction* const merged = DefinitionOf(source); merged && merged->IsPhi())
                Check(unsure.PushBack(merged));
    }
    for (CIRInstruction* const phi : phis)
        if (IsHalfPhi(*phi))
            for (SIRSource& source : phi->AllSources())
                source.packing = Packing::Word;
}

// --- Agreement

bool CAgreeOnPrecisionPass::Agree(CIRInstruction& ir, SIRDestination& result)
{
    const PrecisionUse use = UseOfResult(ir);
    const Reads reads = FindReads(result);
    Packing packing = result.packing;
    if (use == PrecisionUse::Carried)
        for (const SIRSource& source : ir.Sources())
            if (const CIRInstruction* definition = DefinitionOf(source))
                packing = std::min(
                    packing, definition->Destination(definition->FindRegisterOperand(source.reg)).packing);
    // If all readers round the value, it can be rounded at once, but not by what only moves bits. An integer
    // would saturate to fewer bits.
    const bool isFloat = IsFloat(result.type) || IsFloat(ir.GetDestinationDataType(0));
    const bool mayRound = isFloat || !(reads.asFloat || result.saturate);
    if (use == PrecisionUse::Any && reads.packing != Packing::ByteAlternate && mayRound)
        packing = std::max(packing, reads.packing);
    if (ir.opcode == IROpcode::ScalarF16ToF32 && !result.halfPrecision)
        packing = program.isOpenCL && IsReadAsHalf(result.reg) ? Packing::Word : Packing::Dword;
    if (IsHalfConstant(ir) || IsHalfPhi(ir))
        packing = Packing::Word;
    // Whole floats are always right, and integer operations find the bits in them that they expect. Halves
    // save less than a conversion costs.
    const auto copiesWhole = [&] {            // what other readers want as a whole float
        constexpr uint32_t kMostReaders = 64; // for every copy looks at all of them
        return ir.opcode == IROpcode::ScalarMove && ir.Source(0).IsRegister() &&
               (chains.HasMoreUsesThan(ir.Source(0).reg, kMostReaders) || !IsReadAsHalf(ir.Source(0).reg));
    };
    const bool staysHalf =
        reads.asNarrow || (program.isOpenCL && reads.forBits && TakesHalves(ir) && !copiesWhole());
    const bool costsConversion = !result.halfPrecision && (use == PrecisionUse::Whole || !staysHalf);
    const bool isWhole = reads.asInteger || !PrefersHalfFloats() || costsConversion;
    if ((use != PrecisionUse::Prescribed && reads.asFloat && isWhole) || IsMergedAtLoopEnd(ir))
        packing = Packing::Dword;
    const bool isNew = packing != result.packing;
    result.packing = packing;
    TellReaders(result, reads.asFloat);
    return isNew;
}

// Gives the readers the packing of the value. Of an integer they may still read a smaller part.
void CAgreeOnPrecisionPass::TellReaders(const SIRDestination& result, bool isFloat)
{
    for (CIRInstruction& reader : chains.UsersOf(result.reg))
        for (uint32_t i = 0; i < reader.SourceCount(); ++i) {
            SIRSource& source = reader.Source(i);
            if (source.IsRegister(result.reg) && UseOfSource(reader, i) != PrecisionUse::Prescribed)
                source.packing = isFloat ? result.packing : std::max(source.packing, result.packing);
        }
}

} // namespace OXA
