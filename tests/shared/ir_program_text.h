// IR programs written down in a test, and read back after the code under test worked on them.
#pragma once

#include "ir/program/ir_program.h"
#include "shared/ir_text.h"

#include <string>
#include <string_view>

namespace OXA::TestTools {

// One instruction a line, as WriteInstructionText prints it; what it prints reads back the same.
// Shorter forms will do: the width is 8 unless it stands behind the opcode, and immediates may be
// decimal, float ("1.5") or a label ("L3").
//
//       ScalarAdd r3 = r1, r2
//       If = L1; r9
//       ScalarMove r3:f32 = 1.5
//     L1:
//       EndIf = L1
//
// Code without blocks goes through the builder of flow graphs. To give the blocks and edges
// yourself, open every block by its number and successors:
//
//     b0 -> b1
//       ScalarMove r1 = 7
//     b1 loop 1 -> b1, b2
//       Phi r2 = r1, r3
//       ScalarAdd r3 = r2, r2
//     b2
//
// The first block is the entry, the last one the exit, and predecessors stand in the order of the
// text. Orders and dominator trees are computed.
//
// Further functions follow lines like "function 4", "subroutine 4" (put in where it is called) or
// "embedded 1" (put in at the label "L7/1:"). The label of a call is its function's number, too. An
// interface call names its callees: "{calls 4 5}". A text that begins with "opencl" comes from that client,
// and edges follow channels where it begins with "linked".
//
// A class of its own that lays out more operands than the line names keeps the others as they are;
// an opcode without a class gets just the operands of the line.
class IRProgramText
{
public:
    explicit IRProgramText(std::string_view text, RenderCoreFamily family = RenderCoreFamily::FamC,
                           const SHardwareFlags& hardware = {});

    CIRProgram* operator->() const { return program.Get(); }
    CIRProgram& operator*() const { return *program; }
    CFlowGraph& Graph(uint32_t function = 0) const { return *program->functions[function]->flowGraph; }

    CBasicBlock& Block(uint32_t number, uint32_t function = 0) const;
    // For passes that run once the program has unique names.
    ErrorCode EnableChains() const;

    RefPtr<CIRProgram> program;
    // The sum of all steps. What the text asks for in vain (a branch without an end, a missing
    // callee) shows here; mistakes in the text itself fail the test.
    ErrorCode status = ErrorCode::Success;
};

// One instruction in the same form. Empty without memory, or when the class refuses the opcode.
RefPtr<CIRInstruction> ParseInstruction(const SIRHome& home, std::string_view line);

std::string ToText(const CIRInstruction& instruction);
// In the form that the constructor above reads, blocks and edges included.
std::string ToText(const CFlowGraph& graph);

} // namespace OXA::TestTools
