// Stores values of 8 and 16 bits in forms that suit the instructions which compute and read them.
#pragma once

#include "passes/base/pass.h"
#include "passes/transform/precision_rules.h"
#include "support/hash_map.h"

namespace OXA {

// Before this pass, a narrow value has a dword for each channel, and leaves a part of it. Behind it two
// channels share a dword where that saves registers, and messages find whole dwords.
class CLowerPrecisionPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;
    void VisitFunction(CIRFunction& function) override;
    bool Visit(CIRInstruction& ir) override;

    void ChooseForms(const CIRInstruction& ir);
    void WidenRounded(CIRInstruction& ir);
    bool MayBeDense(const CIRInstruction& ir, uint32_t result) const;
    bool ComputesDense(const CIRInstruction& ir) const;
    bool ReadsBitsOfFloat(const CIRInstruction& reader, uint32_t source) const;
    bool TakesFloats(const CIRInstruction& ir) const;
    StoredForm FormFor(const CIRInstruction& reader, uint32_t source, const StoredForm& stored) const;

    bool GivesNarrow(const CIRInstruction& ir, uint32_t result) const;
    bool GivesHalf(const CIRInstruction& ir) const;
    void LoadImmediate(CIRInstruction& ir, uint32_t index);
    void SizeImmediate(CIRInstruction& ir, uint32_t index);

    // Where a value gets another form for its reader.
    struct SPlace
    {
        CBasicBlock& block;
        bool isEarly;  // behind the value, and not in front of the reader
        bool isForAll; // for channels that wait elsewhere, too
    };
    SPlace FindPlace(const CIRInstruction& value, const CIRInstruction& reader, uint32_t source) const;
    bool IsReadWithin(const CBasicBlock& entry, const CIRInstruction& reader, uint32_t source) const;
    void ReadConverted(CIRInstruction& reader, uint32_t source, const StoredForm& wanted);
    IRDataType TypeRead(const CIRInstruction& reader, uint32_t source) const;
    void ConvertResult(CIRInstruction& ir, uint32_t result, const StoredForm& given);
    void WriteDense(CIRInstruction& ir, uint32_t result);
    RefPtr<CIRInstruction> CreateConversion(const CIRInstruction& ir, IRDataType type, uint32_t from,
                                            uint32_t to) const;

    CDynamicBitSet floats_;                 // registers that hold floats
    Array<StoredForm> forms_;               // by register
    Array<const CBasicBlock*> entries_;     // where the function of a block begins; empty without subroutines
    HashMap<uint64_t, uint32_t> converted_; // registers with other forms of a value, by value, place and form
};

} // namespace OXA
