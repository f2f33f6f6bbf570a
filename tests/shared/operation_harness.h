// Runs the native code of an IR instruction and judges it by what its operation means:
//
//     OperationHarness harness(RenderCoreFamily::FamA);
//     if (const RefPtr<CIRInstruction> ir = harness.CreateFor(IROpcode::ScalarAddS32, 16)) {
//         harness.ChooseOperands(*ir);
//         harness.FillSources(*ir, 0);
//         harness.ExpectMeaning(*ir);
//     }
//
// A test may change the instruction in between: registers, immediates, modifiers, saturation, predicate,
// elements read by all channels, and the group of channels that it serves.
#pragma once

#include "shared/emit_harness.h"
#include "shared/operation_meanings.h"

namespace OXA::TestTools {

class OperationHarness : public EmitHarness
{
public:
    using EmitHarness::EmitHarness;
    OperationHarness(const Device& device, uint32_t seed) : EmitHarness(device, seed), choices_(seed) {}

    // An instruction with operands for its meaning. Empty where the tree or the generation has no such one.
    RefPtr<CIRInstruction> CreateFor(IROpcode opcode, uint32_t width, bool predicated = false);
    // Whatever an instruction may have beside plain registers, by chance.
    void ChooseOperands(CIRInstruction& ir);
    // Puts the values worth trying into the sources; the rounds go through their combinations.
    void FillSources(CIRInstruction& ir, uint32_t round);
    static uint32_t RoundsOf(IROpcode opcode, uint32_t width);

    // Results are what the operation means, channels that don't take part keep theirs, and nothing else
    // changes.
    bool ExpectMeaning(CIRInstruction& ir, uint32_t channels = kAllChannels);

    uint32_t Next() { return static_cast<uint32_t>(choices_()) >> 8; }
    bool Chance() { return Next() & 1; }

private:
    OperationRun Read(const CIRInstruction& ir, const OperationMeaning& meaning, uint32_t channels) const;
    uint64_t Modified(const SIRSource& source, IRDataType type, uint64_t value) const;
    bool ExpectNothingElse(const CIRInstruction& ir, Registers after) const;

    std::mt19937 choices_;
};

} // namespace OXA::TestTools
