#include "ir/values/def_use.h"

#include "ir/instruction.h"

#include <algorithm>

namespace OXA {

ErrorCode CDefUseChains::Reset(uint32_t registers)
{
    definitions_.Clear();
    heads_.Clear();
    uses_.Clear();
    free_ = 0;
    mayHaveUnread = true;
    ErrorCode status = definitions_.Resize(registers);
    Merge(status, heads_.Resize(registers));
    Merge(status, uses_.Reserve(2 * registers));
    return status;
}

bool CDefUseChains::ClearDefinitionOf(const CIRInstruction& instruction, uint32_t destination)
{
    const SIRDestination& operand = instruction.Destination(destination);
    return enabled && operand.IsRegister() && Ok(SetDefinition(operand.reg, nullptr));
}

CIRInstruction* CDefUseChains::OnlyUser(uint32_t reg) const
{
    return HasUseCount(reg, 1) ? &*UsersOf(reg) : nullptr;
}

bool CDefUseChains::HasMoreUsesThan(uint32_t reg, uint32_t count) const
{
    uint32_t use = heads_.Get(reg);
    for (; use != 0 && count != 0; --count)
        use = uses_[use].next;
    return use != 0;
}

bool CDefUseChains::HasUseCount(uint32_t reg, uint32_t count) const
{
    return !HasMoreUsesThan(reg, count) && (count == 0 || HasMoreUsesThan(reg, count - 1));
}

uint32_t CDefUseChains::CountUses(uint32_t reg) const
{
    uint32_t count = 0;
    for (uint32_t use = heads_.Get(reg); use != 0; use = uses_[use].next)
        ++count;
    return count;
}

// An entry that Reset took away may since belong to somebody else.
uint32_t CDefUseChains::FirstUseOf(const CIRInstruction& instruction) const
{
    const uint32_t use = instruction.firstUse;
    return use < uses_.Size() && uses_[use].user == &instruction ? use : 0;
}

uint32_t CDefUseChains::Find(uint32_t reg, const CIRInstruction& instruction) const
{
    uint32_t ofRegister = heads_.Get(reg);
    uint32_t ofUser = FirstUseOf(instruction);
    while (ofRegister != 0 && ofUser != 0) {
        if (uses_[ofRegister].user == &instruction)
            return ofRegister;
        if (uses_[ofUser].reg == reg)
            return ofUser;
        ofRegister = uses_[ofRegister].next;
        ofUser = uses_[ofUser].nextOfUser;
    }
    return 0;
}

ErrorCode CDefUseChains::AddUse(uint32_t reg, CIRInstruction& instruction)
{
    return Find(reg, instruction) != 0 ? ErrorCode::Success : Link(reg, instruction);
}

ErrorCode CDefUseChains::Link(uint32_t reg, CIRInstruction& instruction)
{
    if (reg >= heads_.Size() && !Ok(heads_.SetAt(reg, 0)))
        return ErrorCode::OutOfMemory;
    if (uses_.Empty() && !Ok(uses_.PushBack({})))
        return ErrorCode::OutOfMemory;

    uint32_t use = free_;
    if (use != 0)
        free_ = uses_[use].next;
    else if (Ok(uses_.PushBack({})))
        use = uses_.Size() - 1;
    else
        return ErrorCode::OutOfMemory;

    const uint32_t next = heads_[reg];
    const uint32_t nextOfUser = FirstUseOf(instruction);
    uses_[use] = {.user = &instruction, .reg = reg, .next = next, .nextOfUser = nextOfUser};
    uses_[next].previous = use; // entry 0 may hold anything here
    uses_[nextOfUser].previousOfUser = use;
    heads_[reg] = use;
    instruction.firstUse = use;
    return ErrorCode::Success;
}

void CDefUseChains::Unlink(uint32_t index)
{
    const Use use = uses_[index];
    (use.previous ? uses_[use.previous].next : heads_[use.reg]) = use.next;
    (use.previousOfUser ? uses_[use.previousOfUser].nextOfUser : use.user->firstUse) = use.nextOfUser;
    mayHaveUnread |= heads_[use.reg] == 0;
    uses_[use.next].previous = use.previous;
    uses_[use.nextOfUser].previousOfUser = use.previousOfUser;
    uses_[index] = {.next = free_};
    free_ = index;
}

void CDefUseChains::RemoveUse(uint32_t reg, CIRInstruction& instruction)
{
    if (const uint32_t use = Find(reg, instruction))
        Unlink(use);
}

bool CDefUseChains::EndUseOfSource(CIRInstruction& instruction, uint32_t index)
{
    const SIRSource& source = instruction.Source(index);
    if (!enabled || !source.IsRegister())
        return false;
    const auto namesIt = [&source](const SIRSource& other) { return other.IsRegister(source.reg); };
    if (std::ranges::count_if(instruction.AllSources(), namesIt) != 1)
        return false;
    RemoveUse(source.reg, instruction);
    return true;
}

ErrorCode CDefUseChains::ReplaceRegister(uint32_t oldRegister, uint32_t newRegister)
{
    if (oldRegister == newRegister)
        return ErrorCode::Success;
    while (const uint32_t use = heads_.Get(oldRegister)) {
        CIRInstruction& user = *uses_[use].user;
        Unlink(use);
        for (SIRSource& source : user.AllSources()) {
            if (!source.IsRegister(oldRegister))
                continue;
            source.reg = newRegister;
            if (!Ok(AddUse(newRegister, user)))
                return ErrorCode::OutOfMemory;
        }
    }
    return ErrorCode::Success;
}

ErrorCode CDefUseChains::Register(CIRInstruction& instruction)
{
    ErrorCode status = ErrorCode::Success;
    if (!enabled)
        return status;
    for (const SIRDestination& destination : instruction.AllDestinations())
        if (Ok(status) && destination.IsRegister())
            status = SetDefinition(destination.reg, &instruction);
    // A new user has no uses but those of its first sources, which lie at hand.
    constexpr uint32_t kFew = 4;
    const std::span<const SIRSource> sources = instruction.AllSources();
    const bool isNew = FirstUseOf(instruction) == 0;
    for (uint32_t i = 0; i < sources.size() && Ok(status); ++i) {
        const uint32_t reg = sources[i].reg;
        if (!sources[i].IsRegister())
            continue;
        if (!isNew || i >= kFew)
            status = AddUse(reg, instruction);
        else if (std::ranges::none_of(sources.first(i),
                                      [reg](const SIRSource& s) { return s.IsRegister(reg); }))
            status = Link(reg, instruction);
    }
    return status;
}

void CDefUseChains::Unregister(CIRInstruction& instruction)
{
    if (!enabled)
        return;
    while (const uint32_t use = FirstUseOf(instruction))
        Unlink(use);
    for (const SIRDestination& destination : instruction.AllDestinations())
        if (destination.IsRegister() && Definition(destination.reg) == &instruction)
            definitions_[destination.reg] = nullptr;
}

} // namespace OXA
