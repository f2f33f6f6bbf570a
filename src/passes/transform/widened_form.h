// The program of a kernel for eight pixels becomes that of one for sixteen: the second is neither translated
// nor optimised again.
//
//     status = RunPass<CSaveWidenedFormPass>(program);  // in the compile for eight channels
//     if (program.HasWidenedForm()) {
//         program.Reuse(translator, context);           // in the next one
//         status = RestoreWidenedForm(program);
//     }
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"
#include "support/hash_map.h"

#include <array>

namespace OXA {

// Saves with each block its instructions for sixteen channels. Values take two registers instead of one,
// unless the whole thread shares them. Some messages go out as two, for eight channels each. A program with
// any other instruction that serves only eight has no such form, and is translated once more.
class CSaveWidenedFormPass : public CPass
{
public:
    using CPass::CPass;

private:
    using Halves = std::array<uint32_t, 2>;

    void VisitProgram() override;
    SValidAnalyses Keeps() const override { return program.valid; }

    // --- Which registers the whole thread shares.
    void FindSharedRegisters();
    bool ServesThread(const CIRInstruction& ir) const;
    // Widens uniform values that readers want in each channel, unless one wants them in one register.
    void WidenSpreadValues();
    bool IsSpread(const CIRInstruction& ir) const;
    bool IsShared(const CIRInstruction& ir) const;

    // --- The copies. False for an instruction that serves only eight channels.
    bool SaveDeclarations();
    bool SaveBlock(CBasicBlock& block);
    bool Save(const CIRInstruction& ir);
    bool SaveWide(const CIRInstruction& ir, RefPtr<CIRInstruction> wide);
    bool SaveHalves(const CIRInstruction& ir);
    bool SaveJoined(const CIRInstruction& ir, const SIRDestination& result, const Halves& halves);
    bool SaveCopies();
    bool FindHalves(const CIRInstruction& reader, const SIRSource& source, Halves& halves);
    bool ReadShared(CIRInstruction& wide, uint32_t source);
    bool Append(RefPtr<CIRInstruction> ir);

    CBasicBlock* block_ = nullptr;
    bool hasHalves_ = false;                     // some message goes out as two
    CDynamicBitSet shared_;                      // registers that the whole thread shares
    CDynamicBitSet uniform_;                     // those of them whose elements are all the same
    Array<const CIRInstruction*> uniformValues_; // instructions that compute once for all channels
    HashMap<uint32_t, Halves> answers_;          // halves of what messages answered that went out as two
    HashMap<uint32_t, uint32_t> copies_;         // of uniform values, for all channels
};

// Replaces the instructions for eight channels by the saved ones. The chains then know the definition of each
// register, but not its uses: call BuildChains before asking for these.
ErrorCode RestoreWidenedForm(CIRProgram& program);

} // namespace OXA
