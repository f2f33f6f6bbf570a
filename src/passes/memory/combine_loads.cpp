#include "passes/memory/combine_loads.h"

#include "ir/values/operand_queries.h"
#include "ir/values/value_identity.h"
#include "passes/analysis/number_accesses.h"

#include <algorithm>
#include <bit>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kMostDwords = 4; // of a message
constexpr int32_t kDwordBytes = 4;

uint8_t ComponentsOf(const CIRInstruction& read) { return FindDwordAccess(read)->components; }

// A split that gives each component a register of its own.
bool TakesApart(const CIRInstruction& user, uint32_t components)
{
    return user.opcode == RegisterSplit && user.DestinationCount() == components;
}

} // namespace

CCombineLoadsPass::CCombineLoadsPass(CIRProgram& program) : CMergeReadsPass(program, kMostDwords) {}

void CCombineLoadsPass::VisitProgram()
{
    if (program.valid.accessVersions || Check(RunPass<CNumberAccessesPass>(program)))
        CPass::VisitProgram();
}

void CCombineLoadsPass::Merge(const Group& group)
{
    if (group.reads.Size() < 2)
        return;
    CIRInstruction& first = *group.reads[0].ir;
    const SDwordAccess access = *FindDwordAccess(first);
    // Where the first read looks already, if that will do.
    const int32_t start = group.reads[0].range.first - std::countr_zero(access.components);
    const bool staysThere = group.range.first >= start && group.range.End() <= start + int32_t{kMostDwords};
    const int32_t place = staysThere ? start : group.range.first;
    uint8_t components = 0;
    for (const Read& read : group.reads) {
        const uint8_t own = ComponentsOf(*read.ir);
        components |= own >> std::countr_zero(own) << (read.range.first - place);
    }

    RefPtr<CIRInstruction> wide = CreateDwordAccess(*this, first, components);
    if (!Check(SuccessIf(static_cast<bool>(wide), ErrorCode::OutOfMemory)))
        return;
    wide->Source(access.addressSource) = MoveAddress(first, access, kDwordBytes * (place - start));
    combinedNarrowLoads |= first.noMask && first.narrowingClass == kNarrowedToOneRun;
    const SIRDestination run = wide->Destination(0);
    if (!InsertBefore(first, std::move(wide)))
        return;
    uint32_t next = TakeApart(first, run, static_cast<uint32_t>(std::popcount(components)));
    uint32_t values[kMostDwords] = {}; // by component
    for (uint32_t c = 0; c < kMostDwords; ++c)
        if (components >> c & 1) {
            values[c] = next;
            next += access.registersPerValue;
        }
    for (const Read& read : group.reads) {
        const uint8_t own = ComponentsOf(*read.ir);
        uint32_t parts[kMostDwords], count = 0;
        for (uint32_t c = 0; c < kMostDwords; ++c)
            if (own >> c & 1)
                parts[count++] = values[read.range.first - place + c - std::countr_zero(own)];
        if (Ok(Status()))
            HandOver(*read.ir, {parts, count});
    }
}

// The users of a read find its values in these registers.
void CCombineLoadsPass::HandOver(CIRInstruction& read, std::span<const uint32_t> values)
{
    const SIRDestination result = read.Destination(0);
    const auto count = static_cast<uint32_t>(values.size());
    for (CIRInstruction& user : chains.UsersOf(result.reg)) {
        if (!TakesApart(user, count))
            continue;
        for (uint32_t i = 0; i < count; ++i)
            if (user.Destination(i).IsRegister() && !Rename(user.Destination(i).reg, values[i]))
                return;
        Remove(user);
    }
    if (chains.HasUses(result.reg)) {
        uint32_t whole = values[0];
        if (count > 1) {
            SIRSource sources[kMostDwords];
            for (uint32_t i = 0; i < count; ++i) {
                sources[i].reg = values[i];
                sources[i].span = static_cast<uint8_t>(result.span / count);
            }
            RefPtr<CIRInstruction> join = CreateFor(
                read, RegisterJoin, {.registers = result.span / count, .parts = count}, {sources, count});
            if (!join)
                return;
            whole = join->Destination(0).reg;
            InsertBefore(read, std::move(join));
        }
        Rename(result.reg, whole);
    }
    Remove(read);
}

SIRSource CCombineLoadsPass::MoveAddress(CIRInstruction& read, const SDwordAccess& access, int32_t bytes)
{
    const SIRSource& address = read.Source(access.addressSource);
    if (bytes == 0)
        return address;
    if (address.isImmediate)
        return ImmediateSource(address.Immediate() + static_cast<uint32_t>(bytes));
    const IROpcode add = access.hasWideAddress ? ScalarAddS64 : ScalarAddS32;
    const CIRInstruction* const sum = ReadsPlainRegister(address) ? DefinitionOf(address) : nullptr;
    if (sum && sum->opcode == add && RunOnSameChannels(*sum, read) && sum->Source(1).isImmediate &&
        ReadsPlainRegister(sum->Source(0))) {
        const int64_t rest = int64_t{sum->Source(1).Immediate()} + bytes;
        if (rest == 0)
            return sum->Source(0);
        if (rest > 0 && rest <= INT32_MAX)
            return Compute(read, add, {sum->Source(0), ImmediateSource(static_cast<uint32_t>(rest))});
    }
    SIRSource distance = ImmediateSource(static_cast<uint32_t>(bytes));
    if (access.hasWideAddress && bytes < 0) // the addition takes immediates as unsigned
        distance = Compute(read, ScalarLoadImmediate64, {distance, ImmediateSource(~0u)});
    return Compute(read, add, {address, distance});
}

SIRSource CCombineLoadsPass::Compute(CIRInstruction& reader, IROpcode opcode,
                                     std::initializer_list<SIRSource> sources)
{
    SIRSource result;
    RefPtr<CIRInstruction> ir =
        CreateFor(reader, opcode, {.registers = FindDwordAccess(reader)->registersPerValue},
                  {sources.begin(), sources.size()});
    if (ir)
        static_cast<SIROperand&>(result) = ir->Destination(0);
    InsertBefore(reader, std::move(ir));
    return result;
}

} // namespace OXA
