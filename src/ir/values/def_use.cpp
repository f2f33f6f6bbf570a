/*
 * Keeps the defining instruction of each register and the uses of its value. Each use stands in
 * two doubly linked chains, one that starts at the register's head and one that starts at its
 * user's firstUse. The links are indices into one array, so they survive its growth, and Unlink
 * hands entries back for Link to take again. Register and Unregister enter and remove whole
 * instructions, while AddUse, EndUseOfSource and ReplaceRegister keep the chains in step with
 * changes to single operands.
 */
#include "ir/values/def_use.h"

#include "ir/instruction.h"

#include <algorithm>
#include <utility>

namespace OXA {

ErrorCode CDefUseChains::Reset(uint32_t registers)
{
    definitions_.Clear();
    heads_.Clear();
    uses_.Clear();
    free_ = 0;
    maybeUnread.Clear();
    maybeUnreadBelow = kAllRegisters;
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
    // Takes at most count steps. With three uses and a count of 2 it stops on the third entry, so
    // the answer is true; with two uses it has run off the chain.
    for (; use != 0 && count != 0; --count)
        use = uses_[use].next;
    return use != 0;
}

bool CDefUseChains::HasUseCount(uint32_t reg, uint32_t count) const
{
    // Exactly n is not more than n, but more than n - 1. Zero is asked apart, since count - 1
    // would wrap around.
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
    return use != 0 && use < uses_.Size() && uses_[use].user == &instruction ? use : 0;
}

uint32_t CDefUseChains::Find(uint32_t reg, const CIRInstruction& instruction) const
{
    uint32_t ofRegister = heads_.Get(reg);
    uint32_t ofUser = FirstUseOf(instruction);
    // Both chains advance in step. A use stands in both, so the end of either one proves that
    // there is none.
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

uint32_t CDefUseChains::FindRead(const Use& use, uint32_t from)
{
    const std::span<const SIRSource> sources = use.user->AllSources();
    // The bounds only narrow the search, as each source is still compared. An upper bound of
    // kAnySource lies behind short source lists, and then their size ends the search.
    const size_t end = std::min<size_t>(sources.size(), use.lastSource + 1);
    for (size_t i = std::max<size_t>(use.firstSource, from); i < end; ++i)
        if (sources[i].IsRegister(use.reg))
            return static_cast<uint32_t>(i);
    return kAnySource;
}

ErrorCode CDefUseChains::AddUse(uint32_t reg, CIRInstruction& instruction, uint32_t source)
{
    const uint32_t found = Find(reg, instruction);
    if (found == 0)
        return Link(reg, instruction, source);
    Use& use = uses_[found];
    // The bounds only widen: a phi's use at source 3 that gains source 7 spans 3 to 7. An unknown
    // source opens them to the full range.
    use.firstSource = source == kAnySource ? 0 : std::min<uint32_t>(use.firstSource, source);
    use.lastSource = std::max<uint32_t>(use.lastSource, source);
    return ErrorCode::Success;
}

ErrorCode CDefUseChains::Link(uint32_t reg, CIRInstruction& instruction, uint32_t source)
{
    if (reg >= heads_.Size() && !Ok(heads_.SetAt(reg, 0)))
        return ErrorCode::OutOfMemory;
    // The first entry ever made is a dummy, so that no real use gets index 0.
    if (uses_.Empty() && !Ok(uses_.PushBack({})))
        return ErrorCode::OutOfMemory;

    uint32_t use = free_;
    if (use != 0)
        free_ = uses_[use].next;
    else if (Ok(uses_.PushBack({})))
        use = uses_.Size() - 1;
    else
        return ErrorCode::OutOfMemory;

    // Free and new entries hold what a use begins with.
    Use& added = uses_[use];
    added.nextOfUser = FirstUseOf(instruction); // before this entry is one
    added.user = &instruction;
    added.reg = reg;
    added.next = heads_[reg];
    if (source != kAnySource && instruction.IsPhi())
        added.firstSource = added.lastSource = static_cast<uint16_t>(source);
    uses_[added.next].previous = use; // entry 0 may hold anything here
    uses_[added.nextOfUser].previousOfUser = use;
    heads_[reg] = use;
    instruction.firstUse = use;
    return ErrorCode::Success;
}

void CDefUseChains::Unlink(uint32_t index)
{
    const Use use = uses_[index];
    (use.previous ? uses_[use.previous].next : heads_[use.reg]) = use.next;
    (use.previousOfUser ? uses_[use.previousOfUser].nextOfUser : use.user->firstUse) = use.nextOfUser;
    // Noted only when the head is empty, which means that the register has just lost its last use.
    if (heads_[use.reg] == 0)
        NoteUnread(use.reg);
    uses_[use.next].previous = use.previous;
    uses_[use.nextOfUser].previousOfUser = use.previousOfUser;
    // Back to a blank entry, because Link sets the bounds for phis only and otherwise relies on
    // the defaults.
    uses_[index] = {.next = free_};
    free_ = index;
}

// Of the first use of its register.
void CDefUseChains::MoveUse(uint32_t index, uint32_t newRegister)
{
    Use& use = uses_[index];
    // The first use has no previous entry, so taking it out changes just the head. Its place in
    // the user's chain stays as it is.
    heads_[use.reg] = use.next;
    uses_[use.next].previous = 0;
    use.reg = newRegister;
    use.next = std::exchange(heads_[newRegister], index);
    uses_[use.next].previous = index;
}

void CDefUseChains::EndUseOfSource(CIRInstruction& instruction, uint32_t index)
{
    const SIRSource& source = instruction.Source(index);
    const uint32_t found = enabled && source.IsRegister() ? Find(source.reg, instruction) : 0;
    if (found == 0)
        return;
    const uint32_t first = FindRead(uses_[found], 0);
    const uint32_t next = FindRead(uses_[found], first + 1);
    // One hit means that no other source needs the use. Otherwise a phi that names the register at
    // 2 and 5 and loses 2 now starts at 5. Losing 5 leaves the upper bound too wide, which costs
    // only a longer search.
    if (next == kAnySource)
        Unlink(found);
    else if (first == index && instruction.IsPhi())
        uses_[found].firstSource = static_cast<uint16_t>(next);
}

// Moves uses only: the definitions of both registers stay as they are.
ErrorCode CDefUseChains::ReplaceRegister(uint32_t oldRegister, uint32_t newRegister)
{
    if (oldRegister == newRegister || !HasUses(oldRegister))
        return ErrorCode::Success;
    // Room is made before the first use moves, so that running out of memory cannot leave the job
    // half done.
    if (newRegister >= heads_.Size() && !Ok(heads_.SetAt(newRegister, 0)))
        return ErrorCode::OutOfMemory;
    // Each round takes the first use away from the old register, so the head ends up as 0.
    while (const uint32_t index = heads_[oldRegister]) {
        // A copy, because Unlink blanks the entry and MoveUse renames it, while FindRead below
        // must still look for the old register.
        const Use use = uses_[index];
        // A user that reads both registers must end up with one entry for the new one, so the
        // bounds are merged: 1 to 1 and 4 to 4 give 1 to 4.
        if (const uint32_t known = Find(newRegister, *use.user)) {
            Unlink(index);
            uses_[known].firstSource = std::min(uses_[known].firstSource, use.firstSource);
            uses_[known].lastSource = std::max(uses_[known].lastSource, use.lastSource);
        } else {
            MoveUse(index, newRegister);
        }
        for (uint32_t i = FindRead(use, 0); i != kAnySource; i = FindRead(use, i + 1))
            use.user->Source(i).reg = newRegister;
    }
    // MoveUse empties the head without noting it, unlike Unlink.
    NoteUnread(oldRegister);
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
    // Asked before the loop, since the first Link gives the instruction a use.
    const bool isNew = FirstUseOf(instruction) == 0;
    for (uint32_t i = 0; i < sources.size() && Ok(status); ++i) {
        const uint32_t reg = sources[i].reg;
        if (!sources[i].IsRegister())
            continue;
        // Link does not look for an existing entry, so it may be called only where no earlier
        // source names the same register. Later sources leave that search to AddUse.
        bool isFirst = isNew && i < kFew;
        for (uint32_t before = 0; before < i && isFirst; ++before)
            isFirst = !sources[before].IsRegister(reg);
        status = isFirst ? Link(reg, instruction, i) : AddUse(reg, instruction, i);
    }
    return status;
}

void CDefUseChains::Unregister(CIRInstruction& instruction)
{
    if (!enabled)
        return;
    // Unlink moves firstUse on to the user's next entry, until none is left.
    while (const uint32_t use = FirstUseOf(instruction))
        Unlink(use);
    // Another instruction may have become the definition since, and that one must stay.
    for (const SIRDestination& destination : instruction.AllDestinations())
        if (destination.IsRegister() && Definition(destination.reg) == &instruction)
            definitions_[destination.reg] = nullptr;
}

} // namespace OXA
