// Tells the type of what moves and parts of registers hold where the translator left it open: that of the
// source, or what the readers take it for.
#pragma once

#include "ir/type_codes.h"
#include "passes/base/pass.h"

namespace OXA {

class CInferTypesPass : public CPass
{
public:
    using CPass::CPass;

private:
    // What all operands that share a value agree on; None where they don't.
    class CommonType
    {
    public:
        void Add(IRDataType type);
        IRDataType Get() const;
        bool HasConflict() const { return merged_.conflict; }
        // Whether other operands may tell more.
        bool IsOpen() const
        {
            return !merged_.conflict && GetDataTypeClass(merged_.type) == DataTypeClass::Untyped;
        }

    private:
        MergedDataType merged_;
        bool needsAllBits_ = false;
    };

    BlockOrder Order() const override { return BlockOrder::Backward; }
    void VisitProgram() override;
    void VisitBlock(CBasicBlock& block) override;

    // Notes the types that are known, and the instructions whose results lack one.
    void NoteTypes();
    // False when some result still has none.
    bool FindTypesOfResults(CIRInstruction& ir);
    CommonType FindTypeOfUsers(uint32_t reg) const;
    IRDataType FindTypeOfOperands(const CIRInstruction& ir) const;

    Array<IRDataType> types_;        // by register, for a phi may ask for many
    Array<CIRInstruction*> lacking_; // instructions whose results lack a type, block by block
    Array<uint32_t> firstLacking_;   // by the position of the block, and one more
    Array<CIRInstruction*> open_;    // instructions whose results have no type yet
    bool foundTypes_ = false;
};

} // namespace OXA
