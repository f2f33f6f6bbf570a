// Lets samples return 16-bit floats, render targets take them and inputs of pixels be interpolated in them,
// where the program needs no more. That saves conversions and registers.
#pragma once

#include "passes/analysis/remove_dead_code.h"

#include <span>

namespace OXA {

class CIRRenderTargetWrite;
class CIRSample;

// Wants values in the forms that CLowerPrecisionPass gives them.
class CUseHalvesPass : public CTidyPass
{
public:
    explicit CUseHalvesPass(CIRProgram& program) : CTidyPass(program)
    {
        VisitOnly({IRKind::Sample, IRKind::RenderTargetWrite});
    }

private:
    void VisitProgram() override;
    bool Visit(CIRInstruction& ir) override;

    CIRInstruction* FindHalf(CIRInstruction& move) const;
    bool FindConversions(const CIRInstruction& ir, const SIRDestination& value);
    bool DropConversions();

    bool ReturnHalves(CIRSample& sample);
    bool HasOnlyHalves(const CIRSample& sample);
    std::optional<SIRSource> FindHalfOfColor(const CIRRenderTargetWrite& write, uint32_t source) const;
    bool WriteHalves(CIRRenderTargetWrite& write);

    void InterpolateInHalves(std::span<CIRInstruction* const> planes);
    SIRSource ConvertPositions(const SIRSource& positions);
    SIRSource ConvertAtEntry(std::initializer_list<uint32_t> registers, uint32_t width, uint32_t count);

    Array<CIRInstruction*> splits_;      // of the sample's result
    Array<CIRInstruction*> conversions_; // that read the value at hand
    Array<CIRInstruction*> planes_;      // whose results become halves
};

} // namespace OXA
