/*
 * Reads the instructions and def-use chains of a program and leaves marks for later steps, in the
 * program's features, group dimensions, blocks or pixel context. FindPreferredDimension sets a
 * feature that ArrangeThreadGroup reads, so it has to run first; the other steps stand alone.
 * Instructions are changed in one case: swapping x and y of the group renumbers the elements read
 * from the thread header. Steps that look for the reads of a register need chains that know the
 * uses, not just the definitions.
 */
#include "pipeline/driver_steps.h"

#include "ir/classes/control/declaration.h"
#include "ir/program/scalar_contexts.h"
#include "passes/base/program_walks.h"

#include <algorithm>
#include <optional>

namespace OXA {
namespace {

// Casts before it looks at the kind, so program.declarations must hold nothing but payload
// declarations.
template <class Visit>
void ForEachPayloadRegister(const CIRProgram& program, PayloadKind kind, Visit visit)
{
    for (CIRInstruction& ir : program.declarations) {
        const auto& declared = As<CIRPayloadDeclaration>(ir);
        if (declared.payloadKind == kind)
            visit(declared);
    }
}

// Hands out sources that can be changed although the program is const, which SwapGroupCoordinates
// relies on.
template <class Visit>
void ForEachRead(const CIRProgram& program, uint32_t reg, Visit visit)
{
    for (CIRInstruction& user : program.chains.UsersOf(reg))
        for (SIRSource& source : user.AllSources())
            if (source.IsRegister(reg))
                visit(source);
}

// The header tells which group the thread belongs to, x and y in these elements.
void SwapGroupCoordinates(CIRProgram& program)
{
    constexpr uint32_t kGroupX = 1;
    constexpr uint32_t kGroupY = 6;
    ForEachPayloadRegister(program, PayloadKind::ThreadHeader, [&program](const CIRInstruction& header) {
        ForEachRead(program, header.Destination(0).reg, [](SIRSource& read) {
            if (read.element == kGroupX || read.element == kGroupY)
                read.element = kGroupX + kGroupY - read.element;
        });
    });
}

// The dimension in which a value counts the lanes of the dispatch, if it does.
std::optional<uint32_t> DimensionOf(const CIRProgram& program, const SIRSource& value)
{
    const auto definitionOf = [&program](const SIRSource& source) -> const CIRInstruction* {
        return source.IsRegister() ? program.chains.Definition(source.reg) : nullptr;
    };
    const CIRInstruction* place = definitionOf(value);
    // Looks through one split, as the value may be a part of a longer index. A missing definition
    // at any step ends the search without a dimension.
    if (place && place->kind == IRKind::RegisterSplit)
        place = definitionOf(place->Source(0));
    if (!place || place->opcode != IROpcode::ComputeScaledIndex)
        return {};
    const CIRInstruction* own = definitionOf(place->Source(1));
    if (!own || own->opcode != IROpcode::DeclarePayloadRegister)
        return {};
    const auto& payload = As<CIRPayloadDeclaration>(*own);
    // The index becomes a subscript of reads in FindPreferredDimension, so it has to stay below 3.
    return payload.payloadKind == PayloadKind::ComputeLocalId ? std::optional(payload.index) : std::nullopt;
}

} // namespace

void FindPreferredDimension(CIRProgram& program)
{
    using enum IROpcode;
    uint32_t reads[3] = {};
    ForEachBlock(program, [&](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions()) {
            if (ir.opcode != SurfaceWriteTyped2D && ir.opcode != SurfaceWriteTyped3D &&
                ir.opcode != SurfaceWriteTyped2DExtra && ir.opcode != SurfaceWriteTyped3DExtra)
                continue;
            for (const SIRSource& source : ir.Sources())
                if (const auto dimension = DimensionOf(program, source))
                    ++reads[*dimension];
        }
    });
    // A tie leaves the feature off: a write at (x, y) adds one to each count. Reads of the third
    // dimension are counted but do not decide. The feature is set anew on each call, whatever it
    // was before.
    program.features.Set(IRFeature::SecondIndexPreferred, reads[0] > reads[1]);
}

void ArrangeThreadGroup(CIRProgram& program, uint32_t simdMode, SThreadGroup& group)
{
    constexpr uint32_t kY = 1;
    SGroupDimensions& dimensions = program.groupDimensions;
    const auto fills = [&](uint32_t dimension) { return group.size[dimension] % simdMode == 0; };
    const auto mark = [&](uint32_t dimension) {
        dimensions.Mark(dimension);
        // May be stricter than fills: a size of 24 with simdMode 8 and a program width of 16 is
        // marked, but 24 % 16 leaves 8, so holdsThreads is false.
        dimensions.holdsThreads = group.size[dimension] % std::max(simdMode, program.simdWidth) == 0;
    };

    group.swapsXAndY = program.features.Has(IRFeature::FirstIndexPreferred);
    if (group.swapsXAndY) {
        SwapGroupCoordinates(program);
        dimensions.chosen = kY;
        return;
    }
    // Here y is chosen even if its size does not fill whole threads; it is then just not marked.
    if (program.features.Has(IRFeature::SecondIndexPreferred) && !group.keepsOrder) {
        dimensions.chosen = kY;
        if (group.isDeclared && fills(kY))
            mark(kY);
        return;
    }
    if (!group.isDeclared)
        return;
    dimensions.chosen = 0;
    // OpenCL's runtime lays the items of a thread along x, whatever would suit the kernel.
    const uint32_t free = program.isOpenCL ? 1 : static_cast<uint32_t>(std::size(group.size));
    // The first dimension that fits wins. For 4 x 16 x 1 and simdMode 8, x leaves 4 and y leaves
    // none, so y is chosen; under OpenCL only x is tried and stays chosen unmarked.
    for (uint32_t dimension = 0; dimension < free; ++dimension) {
        if (fills(dimension)) {
            dimensions.chosen = dimension;
            mark(dimension);
            return;
        }
    }
}

void HalveLogic(CIRProgram& program)
{
    constexpr uint32_t kShortProgram = 1000;
    constexpr auto isWide = [](IRDataType type) { return Is64Bit(type) && !IsFloat(type); };
    uint32_t instructions = 0;
    uint32_t wide = 0;
    ForEachBlock(program, [&](const CBasicBlock& block) {
        instructions += block.Instructions().Count();
        // The counts are tested first, since instructions without a result or a source have no
        // type to ask for.
        for (const CIRInstruction& ir : block.Instructions())
            wide += ir.DestinationCount() > 0 && ir.SourceCount() > 0 && isWide(ir.Destination(0).type) &&
                    isWide(ir.GetSourceDataType(0));
    });
    // Of 1200 instructions, more than 900 must be wide. The share is taken over the whole program,
    // so its blocks are all marked or none is.
    if (instructions > kShortProgram && wide > instructions / 4.0f * 3)
        ForEachBlock(program, [](CBasicBlock& block) { block.halvesWideLogic = true; });
}

void MarkInputsRead(const CIRProgram& program)
{
    // The cast is unchecked: call this for pixel shaders alone.
    auto& context = static_cast<CPixelTranslationContext&>(*program.context);
    ForEachPayloadRegister(program, PayloadKind::PixelAttribute, [&](const CIRPayloadDeclaration& setup) {
        // The register holds four coefficients for each of two channels.
        ForEachRead(program, setup.Destination(0).reg, [&](const SIRSource& read) {
            // One bit for each of the two channels, and both for a read of the whole register.
            // With argument 2, element 5 gives 2 << 2 = 8, the bit of the fourth channel.
            const uint32_t both = read.elementSelected ? (read.element < 4 ? 1 : 2) : 3;
            if (setup.index < std::size(context.inputChannelsRead))
                context.inputChannelsRead[setup.index] |= static_cast<uint8_t>(both << setup.argument);
        });
    });
}

} // namespace OXA
