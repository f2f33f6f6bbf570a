// How passes let the users of one register read another.
#include "ir/operand_edits.h"
#include "passes/base/pass.h"
#include "pipeline/translation_context.h"
#include "translate/translator.h"

#include <algorithm>

namespace OXA {
namespace {

// Reads whole registers, or their places in the file.
bool KeepsAllSources(const CIRInstruction& user)
{
    using enum IROpcode;
    constexpr IROpcode kOpcodes[] = {
        RegisterMove,       FlagCopy,  BroadcastElementAligned, BroadcastElement, BroadcastQuad,
        FieldWriteRegister, HeadMerge, HeadMergeFlag,           AddressTableRead, AddressTableBuild};
    return std::ranges::find(kOpcodes, user.opcode) != std::end(kOpcodes) ||
           user.kind == IRKind::RegisterJoin || user.kind == IRKind::RegisterSplit ||
           user.kind == IRKind::NoOperation || user.IsClusterSource() || user.EndsBlock() ||
           user.EndsBlockAlone();
}

bool IsOneComponent(uint8_t swizzle) { return swizzle == ReplicateSwizzle(swizzle); }

class ElementReader
{
public:
    ElementReader(const CIRProgram& program, uint8_t element)
        : isVec4(program.translator && program.translator->IsVec4()),
          comparesNeedDestination(program.hardware.Has(Workaround::CompareNeedsDestination)), element(element)
    {
    }

    bool Accepts(const CIRInstruction& user, uint32_t index) const
    {
        const SIRSource& source = user.Source(index);
        if ((!user.IsOrdinaryComputation() && !source.elementSelected) || source.halfStride ||
            index >= user.GetRegularSourceCount())
            return false;
        const bool mayShare = user.IsCompare() && comparesNeedDestination;
        if (!mayShare && IsSourceTiedToDestination(user, index))
            return false;
        if (!isVec4)
            return true;
        if (user.opcode == IROpcode::Vec4MultiplyAdd || user.opcode == IROpcode::Vec4Interpolate)
            return IsOneComponent(source.swizzle);
        return user.opcode != IROpcode::Vec4And || element % 4 == 0;
    }

    const bool isVec4;

private:
    const bool comparesNeedDestination;
    const uint8_t element;
};

} // namespace

ErrorCode CPass::PropagateRegisterIntoUses(uint32_t oldRegister, uint32_t newRegister, uint8_t element,
                                           bool replicate, bool& allReplaced)
{
    allReplaced = true;
    const ElementReader reader(program, element);
    for (CIRInstruction& user : chains.UsersOf(oldRegister)) {
        if (KeepsAllSources(user)) {
            allReplaced = false;
            continue;
        }
        chains.Unregister(user);
        for (uint32_t i = 0; i < user.SourceCount(); ++i) {
            SIRSource& source = user.Source(i);
            if (!source.IsRegister(oldRegister))
                continue;
            if (!reader.Accepts(user, i)) {
                allReplaced = false;
                continue;
            }
            source.reg = newRegister;
            source.span = 1;
            source.elementSelected = !reader.isVec4;
            source.quadReplicated = reader.isVec4;
            source.element = reader.isVec4 && replicate ? element & ~3 : element;
            if (reader.isVec4 && replicate)
                source.swizzle = ReplicateSwizzle(element);
        }
        if (const ErrorCode status = chains.Register(user); !Ok(status))
            return status;
    }
    return ErrorCode::Success;
}

uint32_t CPass::DeclareUndefinedRegister(const CIRInstruction& user, uint32_t source, CBasicBlock& block,
                                         CIRInstruction* place)
{
    const bool isFlag = source >= user.SourceCount();
    const uint32_t reg = program.context->AllocateVirtualRegister();
    CIRInstruction* declaration =
        block.InsertDeclarationBefore(place, reg, std::max<uint32_t>(user.Source(source).span, 1),
                                      isFlag ? IROpcode::DeclareFlag : IROpcode::DeclareRegister);
    Check(SuccessIf(declaration != nullptr, ErrorCode::OutOfMemory));
    if (declaration && !user.IsHeadMerge())
        declaration->blockNumber = user.blockNumber;
    return reg;
}

} // namespace OXA
