/*
 * Checks a register allocation by following values through the program. The constructor records
 * the operands of each instruction before allocation. Check then walks the same program afterwards
 * and tracks, for each register, flag and memory slot, which of the old values it holds. Each read
 * has to find the value that it read before. Follow sorts instructions into kept, removed and
 * added ones, and Check repeats the walk over the blocks until nothing changes, so that loops are
 * covered. The checker must therefore be created before allocation and Check be called after it.
 */
#include "shared/allocation_checker.h"

#include "shared/ir_program_text.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace OXA::TestTools {

std::vector<AllocationChecker::Operand> AllocationChecker::DestinationsOf(const CIRInstruction& ir)
{
    std::vector<Operand> operands;
    // General registers come first in the list and flags behind them, so the index alone tells the
    // file.
    for (uint32_t i = 0; i < ir.AllDestinationCount(); ++i)
        operands.push_back({i < ir.DestinationCount() ? File::General : File::Flags, ir.Destination(i).reg,
                            ir.Destination(i).span, false});
    return operands;
}

std::vector<AllocationChecker::Operand> AllocationChecker::SourcesOf(const CIRInstruction& ir)
{
    std::vector<Operand> operands;
    for (uint32_t i = 0; i < ir.AllSourceCount(); ++i)
        operands.push_back({i < ir.SourceCount() ? File::General : File::Flags, ir.Source(i).reg,
                            ir.Source(i).span, ir.Source(i).isImmediate});
    return operands;
}

// Allocation changes operands in place, so they are copied here. The reference keeps a removed
// instruction alive. Otherwise a new one could get its address, and Follow, which compares
// addresses, would take it for the old one.
AllocationChecker::Instruction AllocationChecker::Remember(CIRInstruction& ir)
{
    return {RefPtr<CIRInstruction>(&ir), DestinationsOf(ir), SourcesOf(ir)};
}

AllocationChecker::AllocationChecker(const CIRProgram& program)
{
    // The order is that of the declarations, and AtEntry relies on it to match old and new
    // registers.
    for (const CIRInstruction& declared : program.declarations)
        payload_.push_back(DestinationsOf(declared)[0]);
    for (const RefPtr<CIRFunction>& function : program.functions)
        for (const CBasicBlock& block : function->flowGraph->Blocks())
            for (CIRInstruction& ir : block.Instructions()) {
                blocks_[&block].push_back(Remember(ir));
                // The constant is identified by the list of its sources, so that a later load with
                // the same list can be recognized.
                if (ir.IsImmediateLoad())
                    for (const Operand& source : blocks_[&block].back().sources)
                        constants_[ir.Destination(0).reg].push_back(source.reg);
                // Collects each value that something writes. A read of any other value has no
                // right answer, and PassKept doesn't check it.
                for (const Operand& destination : blocks_[&block].back().destinations)
                    for (uint32_t part = 0; part < destination.span; ++part)
                        defined_.insert({destination.reg, part});
            }
    for (const Operand& declared : payload_)
        for (uint32_t part = 0; part < declared.span; ++part)
            defined_.insert({declared.reg, part});
    // Copies can form chains, and each round may only get one step further. It ends because a
    // round that finds no new register stops it, and the registers are finite.
    while (FindCopiedConstants())
        ;
}

// Whoever copies a constant, or merges it with itself, has it, too.
bool AllocationChecker::FindCopiedConstants()
{
    const size_t known = constants_.size();
    for (const auto& [block, instructions] : blocks_)
        for (const Instruction& copy : instructions) {
            if (!copy.ir->IsPhi() && !copy.ir->IsMove())
                continue;
            const auto constantOf = [this](const Operand& operand) {
                const auto constant = constants_.find(operand.reg);
                return constant == constants_.end() ? std::nullopt : std::optional(constant->second);
            };
            const auto first = constantOf(copy.sources[0]);
            // A source that is the result itself adds nothing new. With r4 = 5, a phi r9 of r4 and
            // r9 still yields 5, which is common in loops. The first source has to be known,
            // though.
            if (first && std::ranges::all_of(copy.sources, [&](const Operand& source) {
                    return constantOf(source) == first || source.reg == copy.destinations[0].reg;
                }))
                constants_[copy.destinations[0].reg] = *first;
        }
    return constants_.size() != known;
}

void AllocationChecker::Fail(const CIRInstruction& ir, const std::string& why)
{
    // Reports only the first failure, since one misplaced value usually makes many later reads
    // fail as well. Nothing is reported or noted before the last round of Check.
    if (reports_ && !failed_)
        ADD_FAILURE() << why << ": " << ToText(ir);
    failed_ |= reports_;
}

// Removes the old copies of values that are about to be written again. Without this, a register
// that still holds the value of the previous loop iteration would pass for the new one.
void AllocationChecker::Forget(Places& places, const std::vector<Operand>& destinations)
{
    for (const Operand& destination : destinations)
        for (uint32_t part = 0; part < destination.span; ++part)
            for (auto& [place, values] : places)
                values.erase({destination.reg, part});
}

AllocationChecker::Places AllocationChecker::AtEntry(const CIRProgram& program) const
{
    Places places;
    // Walks the recorded registers beside the declarations as they are now. Both lists must have
    // the same length and order.
    auto before = payload_.begin();
    for (const CIRInstruction& declared : program.declarations) {
        for (uint32_t part = 0; part < before->span; ++part)
            places[{File::General, declared.Destination(0).reg + part}].insert({before->reg, part});
        ++before;
    }
    return places;
}

// Phis take their values on the way from one block to the next.
void AllocationChecker::Leave(const CBasicBlock& from, const CBasicBlock& to, Places& places) const
{
    const auto entry = std::find(to.predecessors.begin(), to.predecessors.end(), &from);
    const auto way = static_cast<uint32_t>(entry - to.predecessors.begin());
    // All phis of a block read at the same time, so they use the state from before any of them.
    // Two phis that swap r1 and r2 would otherwise see each other's results.
    const Places before = places;
    const auto known = blocks_.find(&to);
    if (known == blocks_.end())
        return;
    for (const Instruction& head : known->second)
        if (head.ir->IsPhi())
            Forget(places, head.destinations);
    for (const Instruction& head : known->second) {
        if (!head.ir->IsPhi())
            continue;
        // The source for this way is looked up through SourceOf, as a phi may not list its sources
        // in the order of the predecessors.
        const Operand& source = head.sources[As<CIRPhi>(*head.ir).SourceOf(way)];
        // A phi moves nothing by itself. Its result is simply wherever its source was at the end
        // of the predecessor, and AtStart then demands that all ways agree on the place.
        for (uint32_t part = 0; part < source.span; ++part)
            for (const auto& [place, values] : before)
                if (values.contains({source.reg, part}))
                    places[place].insert({head.destinations[0].reg, part});
    }
}

AllocationChecker::Places AllocationChecker::AtStart(const CBasicBlock& block) const
{
    std::optional<Places> common;
    for (const CBasicBlock* predecessor : block.predecessors) {
        const auto end = ends_.find(predecessor);
        if (end == ends_.end())
            continue; // not reached yet: anything may arrive from there
        // A copy, because Leave applies the phis for this one way, and the end of the predecessor
        // must stay as it is for its other successors.
        Places arriving = end->second;
        Leave(*predecessor, block, arriving);
        if (!common) {
            common = std::move(arriving);
            continue;
        }
        // Only what arrives on all known ways is certain. If r3 is in register 5 on one way and in
        // register 6 on the other, neither place holds it here.
        for (auto& [place, values] : *common)
            std::erase_if(values, [&](const Value& value) { return !arriving[place].contains(value); });
    }
    return common.value_or(Places());
}

// Goes over the blocks of the first function until the end of each block stays the same, then once
// more with reports on. Ways that weren't reached are left out at first, so early sets may hold
// too much and hide a failure. Without loops, the first round fills the sets, the second finds
// them stable and the third reports.
void AllocationChecker::Check(const CIRProgram& program, const Limits& limits)
{
    limits_ = limits;
    const CFlowGraph& graph = *program.functions[0]->flowGraph;
    for (bool isStable = false; !reports_ || !isStable;) {
        reports_ = isStable;
        isStable = true;
        for (CBasicBlock* block : graph.ForwardOrder()) {
            Places places = block == graph.entry ? AtEntry(program) : AtStart(*block);
            Follow(*block, places);
            // Has to be compared before the new state replaces the old one.
            isStable &= ends_.contains(block) && ends_[block] == places;
            ends_[block] = std::move(places);
        }
    }
    reports_ = false;
}

void AllocationChecker::Follow(const CBasicBlock& block, Places& places)
{
    // A block that didn't exist before has an empty list, and all its instructions count as added.
    const std::vector<Instruction>& before = blocks_[&block];
    size_t next = 0;
    for (const CIRInstruction& ir : block.Instructions()) {
        // Searches from the first instruction that hasn't been handled yet. With A B C before and
        // A X C now, A is kept, X is found nowhere and counts as added, and on reaching C the
        // skipped B is passed as removed. This needs kept instructions to stay in their order and
        // in their block.
        const auto kept = std::find_if(before.begin() + static_cast<ptrdiff_t>(next), before.end(),
                                       [&ir](const Instruction& known) { return known.ir.Get() == &ir; });
        if (kept == before.end()) {
            PassAdded(ir, places);
            continue;
        }
        for (; &before[next] != &*kept; ++next)
            PassRemoved(before[next], places);
        PassKept(before[next++], ir, places);
    }
    // What remains behind the last kept instruction was removed, too.
    for (; next < before.size(); ++next)
        PassRemoved(before[next], places);
}

void AllocationChecker::PassRemoved(const Instruction& before, Places& places) const
{
    // A constant that is loaded again is still the same.
    if (before.ir->IsPhi() || before.ir->IsImmediateLoad())
        return;
    // The old copies go first. If the instruction only handed r3 on as r7, each place with r3 then
    // counts as holding r7, so removing it was right. If it computed something, its result is now
    // nowhere, and the next read of it fails.
    Forget(places, before.destinations);
    for (const auto& [from, to] : CopiesOf(before))
        Copy(places, from, to);
}

void AllocationChecker::PassKept(const Instruction& before, const CIRInstruction& now, Places& places)
{
    const std::vector<Operand> sources = SourcesOf(now);
    const std::vector<Operand> destinations = DestinationsOf(now);
    for (size_t i = 0; i < sources.size(); ++i) {
        for (uint32_t part = 0; part < sources[i].span; ++part) {
            // The recorded operand tells which value is wanted, the present one where it is read.
            // Both lists are matched by index, so allocation must not reorder operands.
            const Value value{before.sources[i].reg, part};
            const uint32_t place = sources[i].reg + part;
            if (defined_.contains(value) && !places[{sources[i].file, place}].contains(value))
                Fail(now, "r" + std::to_string(value.first) + " part " + std::to_string(part) +
                              " is not in " + std::to_string(place));
        }
    }
    CheckSharing(now);

    // Results are gathered apart, since the values handed on have to be looked up in the state
    // before anything is overwritten.
    Places results;
    const std::vector<std::pair<Value, Value>> copies = CopiesOf(before);
    for (uint32_t i = 0; i < destinations.size(); ++i) {
        const uint32_t limit = destinations[i].file == File::General ? limits_.registers : limits_.flags;
        // The last register in use may be limit - 1: with a limit of 128, a span of 2 from 126
        // fits, but a span of 4 doesn't. A span of 0 names no register and isn't checked.
        if (destinations[i].span != 0 && destinations[i].reg + destinations[i].span > limit)
            Fail(now, "there is no such register");
        for (uint32_t part = 0; part < destinations[i].span; ++part) {
            const Value written{before.destinations[i].reg, part};
            std::set<Value>& values = results[{destinations[i].file, destinations[i].reg + part}];
            for (const auto& [from, to] : copies)
                if (to == written)
                    values = ValuesWith(places, from);
            values.insert(written);
        }
    }
    Forget(places, before.destinations);
    // Replaces the whole set, as whatever the register held before is overwritten.
    for (auto& [place, values] : results)
        places[place] = std::move(values);
    // The source may also live in other places, which from now on hold the result as well.
    for (const auto& [from, to] : copies)
        Copy(places, from, to);
}

// What an instruction hands on unchanged, and as what.
std::vector<std::pair<AllocationChecker::Value, AllocationChecker::Value>>
AllocationChecker::CopiesOf(const Instruction& before)
{
    std::vector<std::pair<Value, Value>> copies;
    for (uint32_t i = 0; before.ir->NeedsTiedSources() && i < before.destinations.size(); ++i) {
        for (uint32_t part = 0; part < before.destinations[i].span; ++part) {
            const SIRTie tie = before.ir->GetTiedSource(i, part);
            // Pairs a part of the source with the part of the result that equals it. If part 1 of
            // r9 is tied to r4 at offset 0, the pair is r4 part 0 and r9 part 1. The tie is tested
            // first, as only then does it name a source.
            if (tie && tie.code < 0x80 && before.sources[tie.source].span != 0)
                copies.push_back(
                    {{before.sources[tie.source].reg, tie.offset}, {before.destinations[i].reg, part}});
        }
    }
    return copies;
}

// All names of a value.
std::set<AllocationChecker::Value> AllocationChecker::ValuesWith(const Places& places, const Value& value)
{
    // The first place with the value answers for it. The set is returned as a copy, so later
    // changes to the places don't affect it, and it is empty if the value is nowhere.
    for (const auto& [place, values] : places)
        if (values.contains(value))
            return values;
    return {};
}

// Whoever holds one value has the other one, too.
void AllocationChecker::Copy(Places& places, const Value& from, const Value& to)
{
    for (auto& [place, values] : places)
        if (values.contains(from))
            values.insert(to);
}

// An instruction of several steps must not overwrite what it has yet to read.
void AllocationChecker::CheckSharing(const CIRInstruction& ir)
{
    if (ir.IsCopyWithinClass(nullptr))
        return;
    const std::vector<Operand> sources = SourcesOf(ir);
    const std::vector<Operand> destinations = DestinationsOf(ir);
    std::set<Place> written;
    uint32_t order = 0;
    for (uint32_t i = 0; i < destinations.size(); ++i) {
        for (uint32_t part = 0; part < destinations[i].span; ++part, ++order) {
            const Place place{destinations[i].file, destinations[i].reg + part};
            // The set refuses a place that is already in it, which shows that two results overlap.
            if (!written.insert(place).second)
                Fail(ir, "two results share a register");
            const SIRTie tie = ir.NeedsTiedSources() ? ir.GetTiedSource(i, part) : SIRTie{};
            // The result stands exactly on the source that it is tied to, as with a tie to r4 at
            // offset 1 and a result in r5. This overlap is intended, so the part isn't compared
            // with the sources.
            const bool isInPlace = tie && ir.Source(tie.source).IsRegister() &&
                                   ir.Source(tie.source).reg + tie.offset == place.second;
            // Here the tied source has to be moved into the result before the actual work. The
            // result is thus written while other sources are still to be read, and must not share
            // a register with them.
            const bool startsWithMove =
                tie.code >= 0x80 && !isInPlace && (ir.IsPredicated() || ir.HasSwizzleMaskConflict());
            const bool isEarly = ir.RequiresDistinctDestination() || startsWithMove;
            for (uint32_t s = 0; s < sources.size() && !isInPlace; ++s)
                for (uint32_t k = 0; k < sources[s].span; ++k)
                    if (Place{sources[s].file, sources[s].reg + k} == place &&
                        (isEarly || (ir.IsMultiRegisterMove() && k > part)))
                        Fail(ir, "overwrites source " + std::to_string(s) + " before it is read");
        }
    }
}

// Accepts only what allocation itself has reason to add: copies, spills, fills, declarations and
// repeated loads of constants. Other instructions are reported.
void AllocationChecker::PassAdded(const CIRInstruction& ir, Places& places)
{
    CheckSharing(ir);
    const std::vector<Operand> sources = SourcesOf(ir);
    const std::vector<Operand> destinations = DestinationsOf(ir);
    // Sources are read from this copy, because the results are cleared before anything is copied
    // and may lie on the same registers.
    const Places before = places;
    const auto valuesIn = [&before](const Place& place) {
        const auto known = before.find(place);
        return known == before.end() ? std::set<Value>() : known->second;
    };
    for (const Operand& destination : destinations)
        for (uint32_t part = 0; part < destination.span; ++part)
            places[{destination.file, destination.reg + part}].clear();
    const auto copy = [&](const Operand& from, const Operand& to) {
        // The larger span counts because a memory operand has a span of 0. A fill of two registers
        // from slot 7 thus reads slots 7 and 8.
        for (uint32_t part = 0; part < std::max(from.span, to.span); ++part)
            places[{to.file, to.reg + part}] = valuesIn({from.file, from.reg + part});
    };
    // The slot is the last source, both for spills and for fills.
    const auto memory = [&sources] { return Operand{File::Memory, sources.back().reg, 0, false}; };
    switch (ir.opcode) {
    case IROpcode::RegisterMove:
    case IROpcode::FlagCopy:
        return copy(sources[0], destinations[0]);
    case IROpcode::FlagToInteger: // of 16 channels: two registers for one flag
        // Only the first register takes over the flag. The second one was cleared above and holds
        // no known value.
        return copy(sources[0], {File::General, destinations[0].reg, 1, false});
    case IROpcode::NonZeroToFlag:
    case IROpcode::FlagCopyPerChannel:
        // Flags stand behind the general results in the list, so the last destination is the flag.
        return copy({sources[0].file, sources[0].reg, 1, false}, destinations.back());
    case IROpcode::ScratchSpill:
        return copy(sources[1], memory());
    case IROpcode::ScratchFill:
        return copy(memory(), destinations[0]);
    default:
        break;
    }
    if (ir.kind == IRKind::Declaration) // of what nobody wrote
        return;
    if (!ir.IsImmediateLoad())
        Fail(ir, "nobody asked for this");
    // Built like the lists in the constructor, so that the two can be compared directly.
    std::vector<uint32_t> loaded;
    for (const Operand& source : sources)
        loaded.push_back(source.reg);
    // One load can stand for several values: if r4 and r9 both were 5, loading 5 into register 2
    // puts both there. If no recorded constant matches, the register holds nothing known, and a
    // later read of a recorded value from it fails.
    for (const auto& [reg, constant] : constants_)
        for (uint32_t part = 0; part < destinations[0].span && constant == loaded; ++part)
            places[{File::General, destinations[0].reg + part}].insert({reg, part});
}

} // namespace OXA::TestTools
