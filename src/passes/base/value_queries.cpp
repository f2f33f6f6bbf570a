// What passes ask about values.
#include "device/products.h"
#include "il/il_state.h"
#include "ir/classes/control/declaration.h"
#include "ir/constants.h"
#include "ir/type_codes.h"
#include "ir/values/operand_edits.h"
#include "ir/values/operand_queries.h"
#include "ir/values/value_fold.h"
#include "ir/values/value_identity.h"
#include "passes/base/pass.h"

#include <bit>

namespace OXA {
namespace {

// The value that a source's modifiers make of a constant, where its type says what they mean.
std::optional<uint32_t> ReadConstant(uint32_t value, const SIRSource& source, IRDataType type)
{
    if (!source.HasModifier())
        return value;
    if (type != IRDataType::F32 && type != IRDataType::S32 && type != IRDataType::U32)
        return {};
    return ModifyConstant(value, type, source.absolute, source.negate);
}

// Whether the value is there on every way to the phi. A variable may have its first value in a loop: then the
// phi keeps that of the last round while this one writes anew, also where both are in one block.
bool ReachesAlways(const CIRInstruction& value, const CIRInstruction& phi)
{
    return !value.block || // declarations are in none
           (value.block != phi.block && CFlowGraph::Dominates(*value.block, *phi.block));
}

// Whether an integer stays the same when it is packed, and extended again as the reader says.
bool FitsPacking(uint32_t value, Packing packing, const SIRSource& read, IRDataType type)
{
    if (packing == Packing::Dword)
        return true;
    const uint32_t above = packing == Packing::Word ? 16 : 24;
    const bool isSigned = IsSigned(type) && !read.readUnsigned;
    return value == (isSigned ? static_cast<uint32_t>(static_cast<int32_t>(value << above) >> above)
                              : value << above >> above);
}

// Follows a swizzle through a source: names that said component c then say what the source reads for c. Only
// components in the mask count; false when one of them reads something that isn't written.
struct ComponentWalk
{
    uint8_t names;
    uint8_t used = 0;

    bool Follow(uint8_t sourceSwizzle, uint8_t mask, uint8_t written)
    {
        const uint8_t before = names;
        for (uint32_t c = 0; c < 4; ++c) {
            if (!(mask >> c & 1))
                continue;
            const uint32_t read = SwizzleComponent(sourceSwizzle, c);
            if (!(written >> read & 1))
                return false;
            used |= 1 << read;
            for (uint32_t field = 0; field < 4; ++field)
                if (SwizzleComponent(before, field) == c)
                    names = static_cast<uint8_t>((names & ~(3 << 2 * field)) | read << 2 * field);
        }
        return true;
    }
};

bool IsFloatMove(const CIRInstruction& ir)
{
    return ir.opcode == IROpcode::Vec4Move && ir.Destination(0).type == IRDataType::F32;
}

} // namespace

uint32_t CPass::FindOnlyValue(const CIRInstruction& phi) const
{
    uint32_t only = 0;
    for (const SIRSource& source : phi.AllSources()) {
        const CIRInstruction* value = chains.Definition(source.reg);
        if (!value || value == &phi || value->Has(IRTrait::Undefined) || source.reg == only)
            continue;
        if (only != 0)
            return 0;
        only = source.reg;
    }
    return only != 0 && ReachesAlways(*chains.Definition(only), phi) ? only : 0;
}

std::optional<uint32_t> CPass::GetConstantSourceValue(const CIRInstruction& ir, uint32_t source,
                                                      bool* isPackedVector) const
{
    const SIRSource& read = ir.Source(source);
    if (read.isImmediate)
        return read.Immediate(); // its modifiers were applied when it was set
    const CIRInstruction* definition = DefinitionOf(read);
    if (source >= ir.SourceCount() - ir.TiedSourceCount() || !definition || !definition->IsImmediateLoad() ||
        read.elementScaled || definition->IsPredicated())
        return {};

    const SIRDestination& loaded = definition->Destination(0);
    if (definition->TiedSourceCount() != 0 && definition->TiedSource(0).IsRegister() &&
        (GetSourceChannelsRead(ir, source) & ~loaded.writeMask) != 0)
        return {}; // the others come from the tied source

    const bool isVector = !LoadsOneValue(*definition);
    if (isVector && !read.elementSelected)
        return {}; // each channel has its own
    const uint32_t element = isVector ? read.element : 0;
    if (element >= definition->SourceCount() || !definition->Source(element).isImmediate)
        return {};
    if (definition->opcode == IROpcode::ScalarLoadImmediate64 && definition->Source(1).Immediate() != 0)
        return {}; // more than constants of 32 bits can say
    uint32_t value = definition->Source(element).Immediate();
    const bool isPacked = definition->opcode == IROpcode::Vec4LoadPackedImmediate;
    if (loaded.saturate) {
        if (isPacked || !IsFloat(loaded.type))
            return {};
        value = std::bit_cast<uint32_t>(SaturateFloat(std::bit_cast<float>(value)));
        if (IsDenormal(std::bit_cast<float>(value)))
            return {}; // the chip may have made it 0
    }
    const IRDataType type = ir.GetSourceDataType(source);
    if (!IsFloat(loaded.type) && !FitsPacking(value, std::max(loaded.packing, read.packing), read, type))
        return {};
    if (isPackedVector)
        *isPackedVector = isPacked;
    if (isPacked) {
        constexpr uint32_t kSigns = 0x80808080; // a float in each byte
        return (read.absolute ? value & ~kSigns : value) ^ (read.negate ? kSigns : 0);
    }
    return ReadConstant(value, read, type);
}

std::optional<uint32_t> CPass::GetShiftCount(const CIRInstruction& shift) const
{
    const bool isWide = shift.Has(IRTrait::WideData);
    std::optional<uint32_t> count = GetConstantSourceValue(shift, 1);
    if (const CIRInstruction* widened = isWide && !count ? FindWidening(shift.Source(1)) : nullptr)
        count = GetConstantSourceValue(*widened, 0); // nothing reads the high word
    return count ? std::optional(*count & (isWide ? 63 : 31)) : std::nullopt;
}

CIRInstruction* CPass::FindWidening(const SIRSource& source) const
{
    using enum IROpcode;
    CIRInstruction* wide = ReadsPlainRegister(source) ? DefinitionOf(source) : nullptr;
    if (!wide || wide->IsPredicated() || wide->Destination(0).saturate || wide->Source(0).HasModifier())
        return nullptr;
    switch (wide->opcode) {
    case ScalarPack64:
    case ScalarLoadImmediate64:
    case ScalarS32ToS64:
    case ScalarU32ToS64:
    case ScalarS32ToU64:
    case ScalarU32ToU64:
        return wide;
    default:
        return nullptr;
    }
}

std::optional<uint32_t> CPass::GetSourceComponentConstant(const CIRInstruction& ir, uint32_t source,
                                                          uint32_t component) const
{
    const SIRSource& read = ir.Source(source);
    if (read.isImmediate)
        return read.Immediate();
    if (source >= ir.SourceCount() - ir.TiedSourceCount())
        return {};

    const CIRInstruction* writer = DefinitionOf(read);
    while (writer) {
        if (writer->channelGroup != ir.channelGroup || writer->TiedSourceCount() > 1)
            return {};
        if (writer->IsMove())
            writer = DefinitionOf(writer->Source(0));
        else if (writer->Destination(0).writeMask >> component & 1)
            break;
        else if (writer->TiedSourceCount() && writer->TiedSource(0).TiedMask() >> component & 1)
            writer = DefinitionOf(writer->TiedSource(0));
        else
            return {};
    }
    if (!writer || writer->kind != IRKind::Vec4Alu || !writer->Source(0).isImmediate ||
        writer->IsPredicated() || writer->Destination(0).saturate)
        return {};
    const uint32_t value = writer->Source(0).Immediate();
    if (writer->opcode == IROpcode::Vec4LoadPackedImmediate)
        return std::bit_cast<uint32_t>(DecodeVectorFloat8(static_cast<uint8_t>(value >> 8 * component)));
    return writer->opcode == IROpcode::Vec4Move ? std::optional(value) : std::nullopt;
}

std::optional<SIRSource> CPass::FindByteOfDword(const CIRInstruction& reader, const SIRSource& source) const
{
    using enum IROpcode;
    const CIRInstruction* value = DefinitionOf(source);
    if (value && value->opcode == TypedMove && !value->HasTypedOperand() &&
        ReadsPlainRegister(value->Source(0)))
        value = DefinitionOf(value->Source(0));
    if (!value || value->SourceCount() == 0 || !MayShareChannels(*value, reader) || value->IsPredicated() ||
        value->TiedSourceCount() != 0 || value->ExtraDestinationCount() != 0 ||
        value->Destination(0).IsPacked() || value->Destination(0).saturate)
        return {};
    SIRSource byte = value->Source(0);
    const CIRInstruction* dword = DefinitionOf(byte);
    if (!byte.IsRegister() || byte.HasModifier() || byte.elementSelected || byte.quadReplicated ||
        byte.IsPacked() || (dword && dword->opcode == BroadcastElement)) // the same for all channels: no gain
        return {};
    switch (value->opcode) {
    case UnpackByteLowest:
    case UnpackByteSecond:
    case UnpackByteThird:
    case UnpackByteHighest:
        byte.element = static_cast<uint8_t>(static_cast<uint32_t>(value->opcode) -
                                            static_cast<uint32_t>(UnpackByteLowest));
        break;
    case ScalarU8ToS32:
    case ScalarU8ToU32:
        break;
    case ScalarAnd:
        if (value->Source(1).isImmediate && value->Source(1).Immediate() == 0xFF && !byte.elementScaled)
            break;
        [[fallthrough]];
    default:
        return {};
    }
    byte.elementScaled = true;
    return byte;
}

CIRInstruction* CPass::FindSourceDefinition(const CIRInstruction& ir, uint32_t source, uint8_t& swizzle,
                                            bool exactMask) const
{
    uint8_t sourceSwizzle = ir.Source(source).swizzle;
    uint8_t mask = ir.DestinationCount() ? ir.Destination(0).writeMask : kAllComponents;
    uint8_t used = kAllComponents;
    uint8_t written = kAllComponents;
    CIRInstruction* definition = DefinitionOf(ir.Source(source));
    while (definition) {
        if (definition->channelGroup != ir.channelGroup || definition->TiedSourceCount() > 1)
            return nullptr;
        if (definition->IsPredicated()) {
            written = kAllComponents;
            break;
        }
        if (definition->IsMove()) {
            definition = DefinitionOf(definition->Source(0));
            continue;
        }
        written = definition->Destination(0).writeMask;
        ComponentWalk walk{swizzle};
        if (!walk.Follow(sourceSwizzle, mask, written)) {
            // The components may all come from the tied source, which the definition writes only in part.
            // They keep their names there, so the swizzle stays as it is.
            ComponentWalk older{swizzle};
            if (definition->TiedSourceCount() == 0 ||
                !older.Follow(sourceSwizzle, mask, definition->TiedSource(0).TiedMask()))
                return nullptr;
            used = older.used;
            definition = DefinitionOf(definition->TiedSource(0));
            continue;
        }
        swizzle = walk.names;
        used = walk.used;
        if (!IsFloatMove(*definition))
            break;
        const SIRSource& moved = definition->Source(0);
        if (!moved.IsRegister() || moved.HasModifier() || moved.quadReplicated || moved.elementSelected ||
            definition->Destination(0).saturate || (exactMask && written != used))
            return nullptr;
        sourceSwizzle = moved.swizzle;
        mask = written;
        definition = DefinitionOf(moved);
    }
    return definition && (used & ~written) == 0 && (!exactMask || written == used) ? definition : nullptr;
}

CIRInstruction* CPass::FindEntryPlace() const
{
    CIRInstruction* place = program.functions[0]->flowGraph->entry->FindFirstNonLeadingInstruction(true);
    // The program's modes end that block. Divisions have some of their own, anywhere.
    for (const CIRInstruction* ir = program.path.setsDenormals ? place : nullptr; ir; ir = ir->next)
        if (ir->opcode == IROpcode::DenormModeFlush || ir->opcode == IROpcode::DenormModeKeep)
            place = ir->next;
    return place;
}

std::optional<uint32_t> CPass::FindThreadHeader() const
{
    for (const CIRInstruction& ir : program.declarations)
        if (As<CIRPayloadDeclaration>(ir).payloadKind == PayloadKind::ThreadHeader)
            return ir.Destination(0).reg;
    return {};
}

uint32_t CPass::GetBlockLoopDepth(const CBasicBlock& block) const
{
    return program.features.Has(IRFeature::Goto) ? block.regionLoopDepth : block.depths.loop;
}

bool CPass::PrefersHalfFloats() const
{
    // Programs must compute invariant outputs alike, but which values get 16 bits depends on all readers.
    const bool isInvariant = program.path.shader && program.path.shader->hasInvariantOutput;
    return program.isOpenCL ? program.home.generation >= Generation::FamC
                            : HasPackedHalves(program.home.platform) && !isInvariant;
}

} // namespace OXA
