// Gives a value the same number of bits where it is computed and in all that read it.
#pragma once

#include "passes/base/pass.h"
#include "support/bit_set.h"

namespace OXA {

// Input programs ask for less than 32 bits operand by operand.
class CAgreeOnPrecisionPass : public CPass
{
public:
    using CPass::CPass;

private:
    void VisitProgram() override;

    void ConvertConstants(uint32_t constants);

    struct Reads
    {
        bool asFloat = false;
        bool asInteger = false;
        bool forBits = false;                     // of a half, as memory has them
        bool asNarrow = false;                    // by an instruction that takes narrow values
        Packing packing = Packing::ByteAlternate; // of the reader that wants the most bits
    };
    Reads FindReads(const SIRDestination& result) const;
    bool IsHalfConstant(const CIRInstruction& ir) const;

    void FindHalfPhis();
    bool IsHalfPhi(const CIRInstruction& ir) const;
    bool IsHalf(const SIRSource& source) const;
    bool TakesHalves(const CIRInstruction& ir) const;
    bool IsReadAsHalf(uint32_t reg) const;

    // True when the value has another packing now.
    bool Agree(CIRInstruction& ir, SIRDestination& result);
    void TellReaders(const SIRDestination& result, bool isFloat);

    CDynamicBitSet floats_;   // registers
    CDynamicBitSet halfPhis_; // of those, results of phis
    Array<CIRInstruction*> waiting_;
};

} // namespace OXA
