// Structured control flow of the input language: a program closes the construct first that it opened last.
#pragma once

#include "il_tokens.h"
#include "support/small_stack.h"

namespace OXA {

enum class ILConstruct : uint8_t
{
    None,
    If,
    Else, // the second part of an if
    Switch,
    // Loops stand last. A repeat loop is one whose end has a condition.
    Loop,
    WhileLoop,
    CountedLoop,
};
constexpr bool IsLoop(ILConstruct construct) { return construct >= ILConstruct::Loop; }

// What an operation does to the nesting of the program.
struct ILNesting
{
    ILConstruct closes = ILConstruct::None;
    ILConstruct opens = ILConstruct::None;

    // How many more of them are open behind the operation. Switches count as branches.
    constexpr int32_t Loops() const { return IsLoop(opens) - IsLoop(closes); }
    constexpr int32_t Branches() const { return All() - Loops(); }
    constexpr int32_t All() const { return (opens != ILConstruct::None) - (closes != ILConstruct::None); }
};

constexpr ILNesting NestingOf(ILOpcode opcode)
{
    switch (opcode) {
    case ILOpcode::IfCompareFloat:
    case ILOpcode::IfCompareInt:
    case ILOpcode::IfCompareUInt:
    case ILOpcode::If:
        return {.opens = ILConstruct::If};
    case ILOpcode::Else:
        return {.closes = ILConstruct::If, .opens = ILConstruct::Else};
    case ILOpcode::EndIf:
        return {.closes = ILConstruct::If};
    case ILOpcode::Switch:
        return {.opens = ILConstruct::Switch};
    case ILOpcode::EndSwitch:
        return {.closes = ILConstruct::Switch};
    case ILOpcode::Loop:
    case ILOpcode::RepeatLoop:
        return {.opens = ILConstruct::Loop};
    case ILOpcode::EndLoop:
    case ILOpcode::EndRepeatLoop:
        return {.closes = ILConstruct::Loop};
    case ILOpcode::WhileLoop:
        return {.opens = ILConstruct::WhileLoop};
    case ILOpcode::EndWhileLoop:
        return {.closes = ILConstruct::WhileLoop};
    case ILOpcode::CountedLoop:
        return {.opens = ILConstruct::CountedLoop};
    case ILOpcode::EndCountedLoop:
        return {.closes = ILConstruct::CountedLoop};
    default:
        return {};
    }
}

// The constructs that are open at a place of the program.
class ILOpenConstructs
{
public:
    // Fails for an operation that closes something else than the innermost one, and nothing changes.
    ErrorCode Enter(ILOpcode opcode)
    {
        const ILNesting nesting = NestingOf(opcode);
        if (nesting.closes != ILConstruct::None) {
            const ILConstruct innermost = open_.Top();
            const bool endsElse = innermost == ILConstruct::Else && nesting.opens == ILConstruct::None;
            if ((endsElse ? ILConstruct::If : innermost) != nesting.closes)
                return Refused();
            open_.Pop();
        }
        loops_ += nesting.Loops();
        switches_ += (nesting.opens == ILConstruct::Switch) - (nesting.closes == ILConstruct::Switch);
        return nesting.opens != ILConstruct::None ? open_.Push(nesting.opens) : ErrorCode::Success;
    }

    bool Empty() const { return open_.Empty(); }
    uint32_t IfDepth() const { return open_.Size() - loops_ - switches_; }
    uint32_t LoopDepth() const { return loops_; }
    bool IsInLoop() const { return loops_ != 0; }
    // A break leaves loops and switches.
    bool IsBreakable() const { return loops_ + switches_ != 0; }
    // A jump leaves the innermost construct; only a loop ends with it.
    bool IsInnermostLoop() const { return IsLoop(open_.Top()); }

private:
    SmallStack<ILConstruct> open_;
    uint32_t loops_ = 0;
    uint32_t switches_ = 0;
};

} // namespace OXA
