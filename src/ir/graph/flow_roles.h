// What control-flow instructions do to the shape of a program: one row an opcode.
#pragma once

#include "ir/instruction.h"

#include <array>

namespace OXA {

enum class FlowRole : uint8_t
{
    None, // no control flow
    OpensBranch,
    SwitchesArm,
    ClosesBranch,
    OpensLoop,
    ClosesLoop,
    StartsRound, // of the loop
    LeavesLoop,  // or a switch
    Goto,        // between any two places
    JoinsGotos,  // where their channels meet again
    EndsBlock,   // calls, subroutine entries and other jumps
};

struct SFlowRole
{
    FlowRole role = FlowRole::None;
    uint8_t targets = 0;     // labels that it may jump to, in consecutive sources
    uint8_t firstTarget = 0; // the source that holds the first of them
    uint8_t labels = 0;      // leading sources that hold labels; not all of them are targets
    bool fallsThrough = true;
};

namespace FlowRoles {

constexpr uint32_t kFirst = static_cast<uint32_t>(IROpcode::If);
constexpr uint32_t kCount = static_cast<uint32_t>(IROpcode::SubroutineCall) - kFirst + 1;

constexpr auto kRoles = [] {
    using enum FlowRole;
    std::array<SFlowRole, kCount> roles{};
    const auto set = [&roles](IROpcode opcode, SFlowRole role) {
        roles[static_cast<uint32_t>(opcode) - kFirst] = role;
    };
    constexpr bool kJumpsAlways = false;
    // clang-format off
    //                                      role          targets first labels
    set(IROpcode::If,                      {OpensBranch,  1, 0, 2});
    set(IROpcode::Else,                    {SwitchesArm,  1, 0, 1, kJumpsAlways});
    set(IROpcode::EndIf,                   {ClosesBranch, 0, 0, 1});
    set(IROpcode::LoopStart,               {OpensLoop,    0, 0, 0});
    set(IROpcode::LoopEnd,                 {ClosesLoop,   1, 0, 1, kJumpsAlways});
    set(IROpcode::LoopEndConditional,      {ClosesLoop,   1, 0, 1});
    set(IROpcode::LoopContinue,            {StartsRound,  1, 1, 2, kJumpsAlways});
    set(IROpcode::LoopContinueConditional, {StartsRound,  1, 1, 2});
    set(IROpcode::LoopBreak,               {LeavesLoop,   1, 1, 2, kJumpsAlways});
    set(IROpcode::LoopBreakConditional,    {LeavesLoop,   1, 1, 2});
    set(IROpcode::GotoConditional,         {Goto,         2, 0, 2});
    set(IROpcode::Goto,                    {Goto,         2, 0, 2});
    set(IROpcode::GotoJoin,                {JoinsGotos,   1, 0, 1});
    set(IROpcode::SubroutineEntry,         {EndsBlock,    0, 0, 1});
    set(IROpcode::SubroutineCall,          {EndsBlock,    1, 0, 1});
    // clang-format on
    return roles;
}();

} // namespace FlowRoles

constexpr SFlowRole FlowRoleOf(IROpcode opcode)
{
    const uint32_t row = static_cast<uint32_t>(opcode) - FlowRoles::kFirst;
    return row < FlowRoles::kCount ? FlowRoles::kRoles[row] : SFlowRole();
}

// Jumps between any two places, and the places where their channels meet again.
constexpr bool IsGoto(IROpcode opcode)
{
    const FlowRole role = FlowRoleOf(opcode).role;
    return role == FlowRole::Goto || role == FlowRole::JoinsGotos;
}

inline FlowRole RoleOf(const CIRInstruction* instruction)
{
    return instruction ? FlowRoleOf(instruction->opcode).role : FlowRole::None;
}

inline bool ClosesLoop(const CIRInstruction* instruction)
{
    return RoleOf(instruction) == FlowRole::ClosesLoop;
}

inline bool FallsThrough(const CIRInstruction& instruction)
{
    return FlowRoleOf(instruction.opcode).fallsThrough;
}

inline uint32_t JumpTargetCount(const CIRInstruction& instruction)
{
    return FlowRoleOf(instruction.opcode).targets;
}

// Leading sources that hold labels, whether it jumps there or not.
inline uint32_t LabelSourceCount(const CIRInstruction& instruction)
{
    const bool isJump = instruction.IsCall() || instruction.opcode == IROpcode::InterfaceReturn;
    return isJump ? 1 : FlowRoleOf(instruction.opcode).labels;
}

// The label that one of its jumps leads to.
inline uint32_t JumpTarget(const CIRInstruction& instruction, uint32_t index)
{
    return instruction.Source(FlowRoleOf(instruction.opcode).firstTarget + index).Immediate();
}

// Stands at the head of a block, before its phis.
inline bool LeadsBlock(const CIRInstruction& instruction)
{
    return instruction.kind == IRKind::Label || instruction.kind == IRKind::NoOperation ||
           instruction.IsReturnPoint() || instruction.IsLabelDefinition() ||
           instruction.opcode == IROpcode::EndIf || instruction.opcode == IROpcode::GotoJoin;
}

} // namespace OXA
