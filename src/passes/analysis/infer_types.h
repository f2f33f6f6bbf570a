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
    BlockOrder Order() const override { return BlockOrder::Backward; }
    void VisitProgram() override;
    void VisitBlock(CBasicBlock& block) override;

    // False when some result still has none.
    bool FindTypesOfResults(CIRInstruction& ir);
    MergedDataType FindTypeOfUsers(uint32_t reg) const;
    IRDataType FindTypeOfOperands(const CIRInstruction& ir) const;

    Array<CIRInstruction*> open_; // whose results have no type yet
    bool foundTypes_ = false;
};

} // namespace OXA
