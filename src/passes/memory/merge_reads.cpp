/*
 * Finds reads with equal keys whose ranges fit together and passes them on as groups.
 * VisitFunction walks the dominator tree and keeps the open groups on a stack; Visit has each
 * instruction described and adds it to a group that FindGroup finds, or opens one. CloseGroups
 * takes groups off the stack and calls Merge, which derived passes supply. The remaining functions
 * are tools for those passes: FindBase and FindShifted look through addresses, CreateFor, ReadOnce
 * and TakeApart make instructions, and HandOver puts new values in the place of an old read.
 */
#include "passes/memory/merge_reads.h"

#include "ir/classes/alu/register_join.h"
#include "ir/values/replacement.h"
#include "passes/analysis/number_accesses.h"

#include <algorithm>

namespace OXA {

// noMask and resourceKind don't enter the hash, so different keys can share one. FindGroup
// therefore compares the keys themselves, too.
uint64_t SReadKey::Hash() const
{
    uint64_t hash = static_cast<uint64_t>(opcode) | uint64_t{width} << 16 | uint64_t{channelGroup} << 24;
    const auto mix = [&hash](uint64_t value) { hash = (hash ^ value) * 0x9E3779B97F4A7C15; };
    mix(resourceIndex | uint64_t{resourceSlot} << 32);
    mix(accessVersion | uint64_t{further} << 32);
    for (const SIRSource& source : sources)
        mix(source.reg | uint64_t{source.element} << 32 | uint64_t{source.swizzle} << 40);
    return hash;
}

// Gives the smallest range that holds both, including a gap between them: {2, 1} and {5, 2} become
// {2, 5}. The distance is computed in 64 bits and capped, as two places can lie further apart than
// an int32_t can tell.
SReadRange SReadRange::With(const SReadRange& other) const
{
    const int32_t start = std::min(first, other.first);
    return {start,
            static_cast<uint32_t>(std::min<int64_t>(std::max(End(), other.End()) - start, UINT32_MAX))};
}

bool CMergeReadsPass::NumberAccesses()
{
    return program.valid.accessVersions || Check(RunPass<CNumberAccessesPass>(program));
}

// Fills in what the instruction itself knows. The slot, the scale and the sources keep their
// defaults until the description of the address sets them.
SReadKey CMergeReadsPass::KeyOf(const CIRInstruction& ir)
{
    return {.opcode = ir.opcode,
            .width = ir.width,
            .channelGroup = ir.channelGroup,
            .noMask = ir.noMask,
            .resourceKind = ir.GetResourceKind(),
            .resourceIndex = ir.GetResourceIndex(),
            .accessVersion = ir.GetAccessVersion()};
}

// --- Addresses

namespace {

// The constant that an instruction adds to its first source; none where it does something else.
std::optional<int32_t> AddedConstant(const CIRInstruction& ir)
{
    using enum IROpcode;
    switch (ir.opcode) {
    case RegisterMove:
        return 0;
    case ScalarMove:
    case Vec4Move:
        if (ir.Destination(0).type == IRDataType::S32 || ir.Destination(0).type == IRDataType::U32)
            return 0;
        return {};
    case ScalarAddS32:
    case Vec4AddS32:
        if (ir.Source(1).isImmediate)
            return static_cast<int32_t>(ir.Source(1).Immediate());
        return {};
    case ScalarAddS64: // which takes its immediate as unsigned
        // An immediate of 0xFFFFFFFC would add 4294967292 here rather than -4, and an int32_t
        // can't hold that.
        if (ir.Source(1).isImmediate && static_cast<int32_t>(ir.Source(1).Immediate()) >= 0)
            return static_cast<int32_t>(ir.Source(1).Immediate());
        return {};
    default:
        return {};
    }
}

bool IsPlain(const SIRSource& source)
{
    return source.IsRegister() && !source.HasModifier() && !source.IsPacked() && !source.halfStride &&
           !source.elementScaled;
}

// What the reader of a result reads when it takes the operation's source instead.
SIRSource ReadThrough(const SIRSource& source, const SIRSource& reader)
{
    SIRSource through = source;
    // The element that the reader picks becomes an element of the source. If the source already is
    // a single element, each element of the result equals it, and the reader's choice no longer
    // matters.
    if (reader.elementSelected && !source.elementSelected) {
        through.elementSelected = true;
        through.element = reader.element;
        through.span = reader.span;
    }
    // Chains the two swizzles: if the operation reads its source as yxwz and the reader takes xxzz
    // of the result, the outcome is yyww.
    for (uint32_t c = 0; c < 4; ++c) {
        const uint32_t read = SwizzleComponent(source.swizzle, SwizzleComponent(reader.swizzle, c));
        through.swizzle = static_cast<uint8_t>((through.swizzle & ~(3 << 2 * c)) | read << 2 * c);
    }
    return through;
}

} // namespace

// Tells whether the register holds just what the operation computed. Predicates, tied sources and
// partial masks can leave other contents in it, and saturation changes the number.
bool HasPlainResult(const CIRInstruction& ir, const SIRSource& reader)
{
    const SIRDestination& result = ir.Destination(0);
    return result.reg == reader.reg && !ir.IsPredicated() && ir.TiedSourceCount() == 0 &&
           !ir.HasPartialWriteMask() && !result.saturate && !result.IsPacked() && !result.halfStride &&
           ir.ExtraDestinationCount() == 0;
}

// Walks back over moves and additions of constants, and stops where a source no longer has the
// same value at the instruction that asks. The constants are put on top of what added already
// holds, so that the returned base plus the new part equals the value read.
SIRSource FindBase(const CPass& pass, const CIRInstruction& ir, const SIRSource& read, int32_t& added,
                   KnownBases* known)
{
    const auto keyOf = [](const SIRSource& source) {
        return source.reg | uint64_t{source.element} << 32 | uint64_t{source.elementSelected} << 40 |
               uint64_t{source.swizzle} << 48;
    };
    // What is remembered must not depend on the caller's start: if added comes in as 8 and leaves
    // as 24, 16 is stored.
    const int32_t addedBefore = added;
    bool isNew = false;
    SIRSource base = read;
    const CIRInstruction* reader = &ir;
    while (IsPlain(base) && !base.quadReplicated) {
        const CIRInstruction* definition = pass.DefinitionOf(base);
        // It doesn't matter to the reader of a single element which channels compute it.
        const bool isSideBySide =
            definition && (base.elementSelected || (definition->width == reader->width &&
                                                    definition->channelGroup == reader->channelGroup));
        const std::optional<int32_t> constant = isSideBySide ? AddedConstant(*definition) : std::nullopt;
        if (!constant || !HasPlainResult(*definition, base) || !IsPlain(definition->Source(0)))
            break;
        // Sums wrap around in 32 bits. Signed overflow would be undefined, hence the detour
        // through unsigned numbers.
        const auto add = [&added](int32_t more) {
            added = static_cast<int32_t>(static_cast<uint32_t>(added) + static_cast<uint32_t>(more));
        };
        // A known end saves the rest of the walk. It may have been found for another instruction,
        // so its value is tested again for this one.
        const SKnownBase* end = known ? known->Find(keyOf(base)) : nullptr;
        if (!pass.FindsSameValue(end ? end->base : definition->Source(0), *definition, ir))
            break;
        if (end) {
            add(end->added);
            base = end->base;
            break;
        }
        isNew = true;
        add(*constant);
        base = ReadThrough(definition->Source(0), base);
        reader = definition;
    }
    // Without memory for this, the next search takes the long way.
    if (known && isNew)
        static_cast<void>(known->Insert(
            keyOf(read),
            {base, static_cast<int32_t>(static_cast<uint32_t>(added) - static_cast<uint32_t>(addedBefore))}));
    return base;
}

// Gives the value before the shift, as the reader would see it, and only if the shift is by
// exactly that many bits.
std::optional<SIRSource> CMergeReadsPass::FindShifted(const SIRSource& read, uint32_t bits) const
{
    const CIRInstruction* shift = IsPlain(read) ? DefinitionOf(read) : nullptr;
    const bool isShift =
        shift && (shift->opcode == IROpcode::ScalarShiftLeft || shift->opcode == IROpcode::Vec4ShiftLeft);
    if (!isShift || !HasPlainResult(*shift, read) || !IsPlain(shift->Source(0)) ||
        !shift->Source(1).isImmediate || shift->Source(1).Immediate() != bits)
        return {};
    return ReadThrough(shift->Source(0), read);
}

// --- Instructions

RefPtr<CIRInstruction> CMergeReadsPass::CreateFor(const CIRInstruction& read, IROpcode opcode,
                                                  const SIRArguments& arguments,
                                                  std::span<const SIRSource> sources)
{
    // The caller inserts the instruction, so that it can still adjust operands. On failure the
    // result is empty and the status tells why.
    RefPtr<CIRInstruction> ir = CreateInstruction(read.home, opcode, read.width, arguments);
    if (!Check(SuccessIf(static_cast<bool>(ir), ErrorCode::OutOfMemory)))
        return {};
    RunLike(*ir, read);
    ir->uniformity = read.uniformity;
    ir->widthPlan = read.widthPlan;
    std::ranges::copy(sources, ir->AllSources().begin());
    for (SIRDestination& destination : ir->AllDestinations())
        if (destination.IsRegister())
            destination.reg = NewRegister(destination.span);
    return ir;
}

SIRSource CMergeReadsPass::ElementOf(uint32_t reg, uint32_t element)
{
    SIRSource value;
    value.reg = reg;
    value.span = 1;
    value.element = element;
    value.elementSelected = true;
    return value;
}

// Turns a value into one element that serves all lanes. Where lanes may be missing, lane 0 can't
// be relied on, so the program looks up the first enabled lane and reads the value there. That
// lookup is made only for reads of full width from channel 0; others get none.
std::optional<SIRSource> CMergeReadsPass::ReadOnce(CIRInstruction& read, const SIRSource& value)
{
    if (value.isImmediate || value.elementSelected)
        return value;
    // In pixel shaders, channels may be missing from the start.
    if (!read.MayMissChannels() && program.subject.stage != SHADER_TYPE::Pixel)
        return ElementOf(value.reg, 0);
    if (read.channelGroup != 0 || read.width != program.path.simdMode)
        return {};
    RefPtr<CIRInstruction> enabled = CreateFor(read, IROpcode::FirstEnabledChannel, {}, {});
    if (!enabled)
        return {};
    SIRSource first;
    static_cast<SIROperand&>(first) = enabled->Destination(0);
    const SIRSource sources[] = {value, first};
    RefPtr<CIRInstruction> chosen =
        CreateFor(read, IROpcode::ChannelRead, {.registers = value.span}, sources);
    if (!chosen || !InsertBefore(read, std::move(enabled)))
        return {};
    // Noted before the instruction is handed on, as the pointer may be empty afterwards.
    const uint32_t reg = chosen->Destination(0).reg;
    return InsertBefore(read, std::move(chosen)) ? std::optional(ElementOf(reg, 0)) : std::nullopt;
}

// Returns the first of consecutive registers, so that callers reach part i by adding i *
// registers: 8 registers in 4 parts begin at offsets 0, 2, 4 and 6. The instruction must already
// be in its block, as the split goes right behind it.
uint32_t CMergeReadsPass::TakeApart(CIRInstruction& wide, uint32_t parts)
{
    const SIRDestination& run = wide.Destination(0);
    if (parts == 1)
        return run.reg;
    SIRSource whole;
    static_cast<SIROperand&>(whole) = run;
    const uint32_t registers = run.span / parts;
    RefPtr<CIRInstruction> split =
        CreateFor(wide, IROpcode::RegisterSplit, {.registers = registers, .parts = parts}, {&whole, 1});
    if (!split)
        return 0;
    // CreateFor gave each part a register of its own choice. These are replaced, since callers
    // count on parts that lie side by side.
    const uint32_t first = NewRegister(run.span);
    for (uint32_t i = 0; i < parts; ++i) {
        split->Destination(i).reg = first + i * registers;
        split->Destination(i).type = run.type;
    }
    InsertAfter(wide, std::move(split));
    return first;
}

// Makes the users of a read take the new values, then removes it. Splits that fit the values are
// resolved by renaming; remaining uses get the values joined into one run. The values must be in
// the order of the components and be computed before the read.
void CMergeReadsPass::HandOver(CIRInstruction& read, std::span<const uint32_t> values)
{
    const SIRDestination result = read.Destination(0);
    const auto count = static_cast<uint32_t>(values.size());
    const auto isPresent = [](const SIRDestination& part) { return part.IsRegister(); };
    for (CIRInstruction& user : chains.UsersOf(result.reg)) {
        const auto parts = user.Destinations();
        // Two values fit a split into {a, none, b}: a becomes the first value and b the second. A
        // split with another count stays and reads the joined run.
        if (user.opcode != IROpcode::RegisterSplit || std::ranges::count_if(parts, isPresent) != count)
            continue;
        const uint32_t* value = values.data();
        for (const SIRDestination& part : parts) // omitted parts have no value
            if (part.IsRegister())
                Rename(part.reg, *value++);
        Remove(user);
    }
    uint32_t whole = values[0];
    // The loop may have removed the last user, and then a join would have no reader. A single
    // value already is the whole result.
    if (count > 1 && chains.HasUses(result.reg)) {
        const uint32_t registers = result.span / count;
        Array<SIRSource> sources;
        if (!Check(sources.Resize(count)))
            return;
        for (uint32_t i = 0; i < count; ++i) {
            sources[i].reg = values[i];
            sources[i].span = static_cast<uint8_t>(registers);
        }
        RefPtr<CIRInstruction> join =
            CreateFor(read, JoinOfDwords(registers, count), {.registers = registers, .parts = count},
                      {sources.Data(), count});
        if (!join)
            return;
        whole = join->Destination(0).reg;
        InsertBefore(read, std::move(join));
    }
    Rename(result.reg, whole);
    Remove(read);
}

// --- Groups

// Visits dominators first: a block then finds the groups whose first reads dominate it.
void CMergeReadsPass::VisitFunction(CIRFunction& function)
{
    const CFlowGraph& graph = *function.flowGraph;
    if (!Check(groupsAtEnd_.Resize(graph.BlockNumberLimit())) || !Check(sections_.Compute(graph)))
        return;
    for (CBasicBlock* block = graph.entry; block && Ok(Status()); block = block->NextInDominatorTree()) {
        const CBasicBlock* dominator = block->ImmediateDominator();
        // Cuts the stack back to what the dominator left. If it ended with 2 groups and one child
        // opened a third, that one is merged before the next child starts, because its first read
        // doesn't dominate that child.
        CloseGroups(dominator ? groupsAtEnd_[dominator->number] : 0);
        VisitBlock(*block);
        groupsAtEnd_[block->number] = groups_.Size();
    }
    CloseGroups(0);
}

bool CMergeReadsPass::Visit(CIRInstruction& ir)
{
    SReadKey key;
    SReadRange range;
    if (!Describe(ir, key, range) || range.count > mostPlaces_)
        return false;
    const uint64_t hash = key.Hash();
    Opened* group = FindGroup(key, hash, ir, range);
    if (!group) {
        Opened opened;
        opened.key = key;
        opened.range = range;
        opened.hash = hash;
        // Groups with the same hash form a chain from the newest to the oldest. They are numbered
        // by index plus 1, so that 0 can mean the end.
        opened.older = newest_.Get(hash);
        if (!Check(groups_.PushBack(std::move(opened))) || !Check(newest_.Insert(hash, groups_.Size())))
            return false;
        group = &groups_.Back();
    }
    // Only the group changes here. The read itself stays in place until the group is closed.
    group->range = group->range.With(range);
    Check(group->reads.PushBack({&ir, range}));
    return false;
}

CMergeReadsPass::Opened* CMergeReadsPass::FindGroup(const SReadKey& key, uint64_t hash,
                                                    const CIRInstruction& ir, const SReadRange& range)
{
    const CBasicBlock& block = *ir.block;
    uint32_t triesLeft = 64; // for programs that read all over the place
    for (uint32_t i = newest_.Get(hash); i != 0 && triesLeft != 0; --triesLeft) {
        Opened& group = groups_[i - 1];
        const CIRInstruction& first = *group.reads[0].ir;
        // Equal keys name the same registers, but these may hold something else by now. So the
        // value at the group's first read is compared with the one at this instruction.
        const auto isSame = [&](const SIRSource& source) { return FindsSameValue(source, first, ir); };
        if (group.key == key && group.range.With(range).count <= mostPlaces_ &&
            sections_.Reaches(*first.block, block) && Accepts(group, block, range) &&
            std::ranges::all_of(key.sources, isSame))
            return &group;
        i = group.older;
    }
    return nullptr;
}

// Later groups first: what they read may depend on what earlier ones do.
void CMergeReadsPass::CloseGroups(uint32_t remaining)
{
    while (groups_.Size() > remaining) {
        // After a failure the remaining groups are still taken off, but the program is no longer
        // changed.
        const Opened group = groups_.PopBack();
        newest_.Remove(group.hash);
        if (Ok(Status()))
            Merge(group);
    }
}

} // namespace OXA
