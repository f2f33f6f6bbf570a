// How passes let the users of one register read another.
#include "ir/values/operand_edits.h"
#include "ir/values/other_channels.h"
#include "passes/base/pass.h"

#include <algorithm>

namespace OXA {
namespace {

// Whether the instruction reads whole registers, or their places in the file.
bool KeepsAllSources(const CIRInstruction& user)
{
    using enum IROpcode;
    constexpr IROpcode kOpcodes[] = {RegisterMove,  FlagCopy,           BroadcastElement,
                                     BroadcastQuad, FieldWriteRegister, Phi,
                                     PhiFlag,       AddressTableRead,   AddressTableBuild};
    return std::ranges::find(kOpcodes, user.opcode) != std::end(kOpcodes) ||
           user.kind == IRKind::RegisterJoin || user.kind == IRKind::RegisterSplit ||
           user.kind == IRKind::NoOperation || user.IsClusterSource() || user.EndsBlock() ||
           user.EndsBlockAlone();
}

bool IsOneComponent(uint8_t swizzle) { return swizzle == ReplicateSwizzle(swizzle); }

} // namespace

bool CPass::MayReadElement(const CIRInstruction& user, uint32_t index, uint8_t element, uint8_t swizzle) const
{
    const SIRSource& source = user.Source(index);
    if (KeepsAllSources(user) || (!user.IsOrdinaryComputation() && !source.elementSelected) ||
        source.halfStride || source.elementScaled || index >= user.GetRegularSourceCount())
        return false;
    const bool mayShare = user.IsCompare() && program.hardware.Has(Workaround::CompareNeedsDestination);
    if (!mayShare && IsSourceTiedToDestination(user, index))
        return false;
    if (!program.path.isVec4)
        return true;
    // Messages for arrays and the like take the components of each vertex as they lie.
    if (user.kind == IRKind::Transfer && !user.AllowsSourceSwizzle())
        return false;
    if (user.opcode == IROpcode::Vec4MultiplyAdd || user.opcode == IROpcode::Vec4Interpolate)
        return IsOneComponent(swizzle);
    return user.opcode != IROpcode::Vec4And || element % 4 == 0;
}

bool CPass::IsInSameRound(const CIRInstruction& value, const CIRInstruction& ir,
                          const CIRInstruction& reader) const
{
    constexpr uint32_t kMostBlocks = 64; // looked at, for programs may be long
    if (!value.block || !ir.block || ir.block == reader.block || ir.block->controlLevel == kUniform)
        return true;
    const uint32_t loops = std::min(GetBlockLoopDepth(*value.block), GetBlockLoopDepth(*ir.block));
    const bool hasSubroutines = program.features.Has(IRFeature::SubroutineCall);
    if (loops == 0 && !hasSubroutines)
        return true;
    // Channels that jump back go on with the next round before others are through with theirs.
    if (program.features.Has(IRFeature::Goto))
        return false;
    // Behind the return of a subroutine, others may have called it again.
    const auto returns = [hasSubroutines](const CBasicBlock& block) {
        const CIRInstruction* const last = hasSubroutines ? block.Instructions().Last() : nullptr;
        return last && last->opcode == IROpcode::SubroutineReturn;
    };
    const CBasicBlock* block = reader.block;
    for (uint32_t i = 0; block && i < kMostBlocks && GetBlockLoopDepth(*block) >= loops; ++i) {
        block = block->ImmediateDominator();
        if (!block || returns(*block))
            return false;
        if (block == ir.block)
            return true;
    }
    return false;
}

bool CPass::FindsSameValue(const SIRSource& read, const CIRInstruction& ir,
                           const CIRInstruction& reader) const
{
    const CIRInstruction* value = DefinitionOf(read);
    const bool isShared =
        value && (CrossesChannels(read) || value->noMask != ir.noMask || ir.BlocksSinkingIntoUse());
    return !isShared || IsInSameRound(*value, ir, reader);
}

bool CPass::FindsSameValues(const CIRInstruction& ir, const CIRInstruction& reader) const
{
    return std::ranges::all_of(ir.Sources(),
                               [&](const SIRSource& source) { return FindsSameValue(source, ir, reader); });
}

ErrorCode CPass::PropagateRegisterIntoUses(uint32_t oldRegister, uint32_t newRegister, uint8_t element,
                                           bool replicate, bool& allReplaced)
{
    allReplaced = true;
    const bool isVec4 = program.path.isVec4;
    const CIRInstruction* value = chains.Definition(newRegister);
    const CIRInstruction* copy = chains.Definition(oldRegister);
    const bool isDone = chains.AllReads(oldRegister, [&](CIRInstruction& user, uint32_t i) {
        SIRSource& source = user.Source(i);
        // A number of 64 bits takes two components, which one can't stand for.
        const bool isPair = isVec4 && replicate && Is64Bit(user.GetSourceDataType(i));
        if (isPair || !MayReadElement(user, i, element, source.swizzle) ||
            (value && copy && !IsInSameRound(*value, *copy, user))) {
            allReplaced = false;
            return true;
        }
        CountChange();
        chains.EndUseOfSource(user, i);
        source.reg = newRegister;
        source.span = 1;
        source.elementSelected = !isVec4;
        source.quadReplicated = isVec4;
        source.element = isVec4 && replicate ? element & ~3 : element;
        if (isVec4 && replicate)
            source.swizzle = ReplicateSwizzle(element);
        return Ok(chains.AddUse(newRegister, user, i));
    });
    return SuccessIf(isDone, ErrorCode::OutOfMemory);
}

uint32_t CPass::DeclareUndefinedRegister(const CIRInstruction& user, uint32_t source, CBasicBlock& block,
                                         CIRInstruction* place)
{
    const bool isFlag = source >= user.SourceCount();
    const uint32_t reg = program.NewRegister();
    CIRInstruction* declaration =
        block.InsertDeclarationBefore(place, reg, std::max<uint32_t>(user.Source(source).span, 1),
                                      isFlag ? IROpcode::DeclareFlag : IROpcode::DeclareRegister);
    Check(SuccessIf(declaration != nullptr, ErrorCode::OutOfMemory));
    if (declaration && !user.IsPhi())
        declaration->sourceIndex = user.sourceIndex;
    return reg;
}

} // namespace OXA
