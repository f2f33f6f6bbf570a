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
        // Others may tell more.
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

    // On one way through the program in its order: types that are known, and who lacks them.
    void NoteTypes();
    // False when some result still has none.
    bool FindTypesOfResults(CIRInstruction& ir);
    CommonType FindTypeOfUsers(uint32_t reg) const;
    IRDataType FindTypeOfOperands(const CIRInstruction& ir) const;

    Array<IRDataType> types_;        // by register, for many ask where it is merged
    Array<CIRInstruction*> lacking_; // block by block
    Array<uint32_t> firstLacking_;   // by the position of the block, and one more
    Array<CIRInstruction*> open_;    // whose results have no type yet
    bool foundTypes_ = false;
};

} // namespace OXA
