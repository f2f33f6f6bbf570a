// Constants that a program reads from buffers, for both paths.
#pragma once

#include "support/binding_resolution.h"
#include "translate/ir_building.h"

#include <optional>

namespace OXA {

class CShaderInstruction;
class CTranslationContext;
class IStageServices;
struct STranslationSetup;

struct ConstantOperand
{
    uint32_t buffer = 0;
    uint32_t slot = 0;
    uint32_t offset = 0;                // in vectors of four
    uint32_t component = 0;             // of one that each channel reads from its own place
    SResourceBinding memory;            // where the payload has the buffer's address
    std::optional<uint32_t> tableIndex; // holds what is added to the buffer's number
    // The client wrote these constants into the payload: the operand's dword there.
    std::optional<uint32_t> payloadDword;

    bool HasWideAddress(const STranslationSetup& setup) const;
};

// Fails for a buffer that is not declared, and for a constant of the payload that no index can reach or that
// the client did not write. It may write fewer than a whole vector: the last component counts that is read.
ConstantOperand FindConstantOperand(CIRBuilder& ir, const STranslationSetup& setup,
                                    const IStageServices& stage, const CShaderInstruction& il,
                                    uint32_t source, uint32_t lastComponent);

// The read, with its sources. Some begin at an element that a register has.
CIRStep ReadConstants(CIRBuilder& ir, CTranslationContext& context, IROpcode opcode, uint32_t into,
                      const ConstantOperand& constant, uint32_t registers, const IRValue* element = nullptr);

} // namespace OXA
