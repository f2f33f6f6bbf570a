// Compares with zero disappear: the operation that computes the value compares its result in the same step.
#pragma once

#include "passes/base/pass.h"

namespace OXA {

// A value that is compared with zero, and how.
struct ZeroTest
{
    SIRSource value;
    Comparison comparison;
};
// Empty for other compares, and where more than the flag is read.
std::optional<ZeroTest> FindZeroTest(const CPass& pass, const CIRInstruction& compare);

class CFoldComparesPass : public CPass
{
public:
    // With few registers to spare, values that are the same for all channels stay in one register.
    CFoldComparesPass(CIRProgram& program, bool sparesRegisters)
        : CPass(program), sparesRegisters_(sparesRegisters)
    {
        VisitOnly({IRKind::ScalarCompare, IRKind::Vec4Compare});
    }

private:
    BlockOrder Order() const override { return BlockOrder::Forward; }
    bool Visit(CIRInstruction& ir) override;

    bool MayCompare(const CIRInstruction& producer, const CIRInstruction& compare,
                    const ZeroTest& test) const;
    bool RunOnChannelsOf(CIRInstruction& producer, const CIRInstruction& compare);
    bool SplitWidened(CIRInstruction& producer, uint32_t span);

    const bool sparesRegisters_;
};

} // namespace OXA
