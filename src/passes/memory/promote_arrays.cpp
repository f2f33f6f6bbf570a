/*
 * Replaces accesses to private memory by indirect reads and writes of one block of registers, if
 * every such access in the program qualifies and the arrays of all lanes fit. The decision comes
 * first and leaves the program as it is. After that, each function computes where its thread's
 * arrays begin in memory, and each access subtracts this start from its address to get a distance
 * into the block of registers. Later accesses of the same basic block reuse a distance that has
 * the same base. New code is built aside, inserted before the access, and the access is then
 * removed.
 */
#include "passes/memory/promote_arrays.h"

#include "ir/classes/alu/register_join.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "ir/classes/message/memory_message.h"
#include "ir/flat_list.h"
#include "ir/values/operand_queries.h"
#include "ir/values/replacement.h"
#include "ir/values/value_identity.h"
#include "passes/base/program_walks.h"
#include "translate/ir_building.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace OXA {
namespace {

using enum IROpcode;

constexpr uint32_t kRegisterBytes = 32;

const CIRMemoryMessage* AsArrayAccess(const CIRInstruction& ir)
{
    if (ir.kind != IRKind::MemoryMessage)
        return nullptr;
    const auto& message = As<CIRMemoryMessage>(ir);
    return message.access.memory == ILRegister::PrivateMemory ? &message : nullptr;
}

} // namespace

// With 64 bytes for each lane, 16 lanes need 1024 bytes or 32 registers, and 8 lanes need 16.
bool SArrayRoom::FitsWith(uint32_t count) const { return bytes * count / kRegisterBytes <= registers; }

// In registers each component costs instructions of its own, and elements must not lie across two dwords.
bool CPromoteArraysPass::MayMove(const CIRMemoryMessage& access) const
{
    const bool isElement =
        access.opcode == MemoryReadElementLowered || access.opcode == MemoryWriteElementLowered;
    const bool isWhole =
        access.opcode == MemoryReadChannelsLowered || access.opcode == MemoryWriteChannelsLowered;
    // Write passes on a register by its number alone, so a packed or replicated region would be
    // lost on the way.
    const auto fits = [&](uint32_t source) {
        const SIRSource& value = access.Source(source);
        return value.isImmediate || (value.IsRegister() && !value.IsPacked() && !value.quadReplicated);
    };
    bool isPlain = ReadsPlainDwords(access.Source(access.AddressSource())) && !access.IsPredicated();
    for (uint32_t i = 0; i < access.DataCount(); ++i)
        isPlain &= fits(access.FirstDataSource() + i);
    // A single byte cannot cross a dword, so it needs no alignment.
    return isPlain && !access.Destination(0).IsPacked() &&
           (isWhole || (isElement && (access.access.elementBytes == 1 || access.access.isAligned)));
}

// Compares the components moved with the accesses needed, both weighted by how often a block is
// likely to run.
bool CPromoteArraysPass::PaysOff() const
{
    constexpr double kFewestComponents = 1.5; // of an access, on average
    double accesses = 0, components = 0;
    bool mayMove = true;
    ForEachBlock(program, [&](const CBasicBlock& block) {
        // Each loop counts eightfold and each branch halves: one loop with one branch inside gives
        // 2^(3-1) = 4. The limits keep the exponent between -31 and 31.
        const int loops = static_cast<int>(std::min(3 * block.depths.loop, 31u));
        const double weight = std::ldexp(1, loops - static_cast<int>(std::min(block.depths.branch, 31u)));
        for (const CIRInstruction& ir : block.Instructions()) {
            const CIRMemoryMessage* const access = AsArrayAccess(ir);
            if (!access)
                continue;
            const double count = std::popcount(access->access.components) * weight;
            components += count;
            // A write of whole channels counts once per component, since it gains nothing from
            // being wide. A read of four components and such a write of two, at equal weight, give
            // 6 components for 1 + 2 accesses: the ratio of 2 passes.
            accesses += access->opcode == MemoryWriteChannelsLowered ? count : weight;
            // One access that has to stay in memory keeps all of them there, because both places
            // would otherwise hold different contents.
            mayMove &= MayMove(*access);
        }
    });
    return mayMove && accesses > 0 && components >= kFewestComponents * accesses;
}

void CPromoteArraysPass::VisitProgram()
{
    constexpr uint32_t kNarrowest = 8;
    if (room_.bytes * room_.lanes < kRegisterBytes || !PaysOff())
        return;
    // With 64 bytes per lane and room for 20 registers, 16 lanes would need 32, but 8 lanes need
    // 16: the program stays unchanged and the caller learns that a narrower dispatch would do.
    if (!room_.FitsWith(room_.lanes)) {
        wantsNarrowDispatch = room_.FitsWith(kNarrowest);
        return;
    }
    registers_ = room_.bytes * room_.lanes / kRegisterBytes;
    // All functions share this block, so only the main one declares it, while the start is
    // computed anew in each.
    array_ = NewRegister(registers_);
    CPass::VisitProgram();
}

// Each hardware thread has a part of the memory: its number says which.
void CPromoteArraysPass::VisitFunction(CIRFunction& function)
{
    constexpr uint32_t kThreadNumber = 0x1FF, kNumberElement = 5; // of the thread's header
    const std::optional<uint32_t> header = FindThreadHeader();
    CIRBlock code(program.home);
    CIRBuilder ir(code, 8);
    // Every channel subtracts the start later, whichever channels are on here.
    ir.noMask = true;
    const uint32_t number = NewRegister();
    start_ = NewRegister();
    if (function.isMain)
        ir.Op(DeclareRegisterBlock, 0, {.registers = registers_}).Dst(array_);
    // Without a header, register 0 merely fills the operand; the check below reports the failure.
    ir.Op(ScalarAnd)
        .Dst(number)
        .Src(IRValue(header.value_or(0)).Element(kNumberElement))
        .Src(IRValue::Immediate(kThreadNumber));
    // Thread 3 with 1024 bytes for its lanes begins at 3072, so an address of 3112 lies 40 bytes
    // into the registers.
    ir.Op(ScalarMultiplyAddU32)
        .Dst(start_)
        .Src(number)
        .Src(IRValue::Immediate(room_.bytes * room_.lanes))
        .Src(IRValue::Immediate(0u));
    Check(AcceptIf(header.has_value()));
    // Behind the phis of the entry block, the start is computed before any access of the function
    // needs it.
    if (Check(ir.Status()) && InsertBehindPhis(*function.flowGraph->entry, code))
        CPass::VisitFunction(function);
}

void CPromoteArraysPass::VisitBlock(CBasicBlock& block)
{
    // A sum made in one block need not have been computed on the way to another.
    distances_.Clear();
    CPass::VisitBlock(block);
}

// Read and Write only fill the separate block of code. A new sum goes in along with it, before
// this access, and so is ready for the later ones that find it in the map.
bool CPromoteArraysPass::Visit(CIRInstruction& instruction)
{
    const CIRMemoryMessage* const access = AsArrayAccess(instruction);
    if (!access)
        return false;
    CIRBlock code(access->home);
    CIRBuilder ir(code, access->width);
    uint32_t added = 0;
    // Must precede FindDistance, which looks up the base and not the full address.
    const SIRSource base = FindBase(*access, added);
    Distance* const distance = FindDistance(*access, base, ir);
    if (distance && access->Form().returns)
        Read(*access, *distance, added, ir);
    else if (distance)
        Write(*access, *distance, added, ir);
    if (!Check(ir.Status()) || !InsertBefore(instruction, code))
        return false;
    Remove(instruction);
    return true;
}

// The address without added constants, which need no instruction. Only if it is computed in this block: other
// values may share a register with a phi's result.
SIRSource CPromoteArraysPass::FindBase(const CIRMemoryMessage& access, uint32_t& added)
{
    const SIRSource& address = access.Source(access.AddressSource());
    int32_t bytes = 0;
    const SIRSource base = OXA::FindBase(*this, access, address, bytes, &bases_);
    const CIRInstruction* const definition = DefinitionOf(base);
    const bool isNear = definition && definition->block == access.block && !definition->IsPhi() &&
                        !definition->IsMove() && ReadsPlainDwords(base);
    // The constant becomes part of an offset into the registers, so it must lie within them.
    // Otherwise the full address serves as base and nothing is added.
    if (!isNear || bytes < 0 || static_cast<uint32_t>(bytes) >= kRegisterBytes * registers_)
        return address;
    added = static_cast<uint32_t>(bytes);
    return base;
}

// Returns the base minus the thread's start, from the map or as a new instruction, and null if
// that cannot be made.
CPromoteArraysPass::Distance* CPromoteArraysPass::FindDistance(const CIRMemoryMessage& access,
                                                               const SIRSource& base, CIRBuilder& ir)
{
    // A sum made for other channels may lack values for those of this access.
    if (Distance* const known = distances_.Find(base.reg); known && RunOnSameChannels(*known->sum, access))
        return known;
    const uint32_t registers = access.RegistersPerValue();
    CIRInstruction* const sum = ir.Op(ScalarAddS32, {.registers = registers})
                                    .Dst(NewRegister(registers))
                                    .SkipSrc()
                                    .Src(-IRValue(start_).Element(0))
                                    .Get();
    if (!sum || !Check(distances_.Insert(base.reg, {sum})))
        return nullptr;
    RunLike(*sum, access);
    // Copies the whole operand, with more than the register number that the map uses as key.
    sum->Source(0) = base;
    return distances_.Find(base.reg);
}

// Reads each component by itself and joins the parts in the register that the access wrote, so its
// users stay as they are.
void CPromoteArraysPass::Read(const CIRMemoryMessage& access, const Distance& distance, uint32_t added,
                              CIRBuilder& ir)
{
    const uint32_t registers = access.RegistersPerValue();
    const uint8_t bytes = access.access.elementBytes;
    const auto count = static_cast<uint32_t>(std::popcount(access.access.components));
    const uint32_t result = access.Destination(0).reg;
    // A single component goes straight to the result and needs no join.
    const uint32_t first = count == 1 ? result : NewRegister(count * registers);
    uint32_t next = first;
    for (uint32_t c = 0; c < 4; ++c) {
        // Components 0, 1 and 3 of dwords with 16 behind the base use the offsets 16, 20 and 28,
        // yet their results lie without a gap, as the join expects.
        if (!(access.access.components >> c & 1))
            continue;
        CIRInstruction* const read =
            ir.Op(RegisterArrayRead, {.registers = registers, .arrayRegisters = registers_})
                .Dst(next)
                .Src(distance.sum->Destination(0).reg)
                .Src(array_)
                .Set(&CIRTransfer::access, {.elementBytes = bytes, .arrayOffset = added + c * bytes})
                .Get();
        if (read)
            RunLike(*read, access);
        next += registers;
    }
    if (count == 1)
        return;
    CIRStep join = ir.Op(JoinOfDwords(registers, count), {.registers = registers, .parts = count});
    join.Dst(result);
    for (uint32_t i = 0; i < count; ++i)
        join.Src(first + i * registers);
    if (CIRInstruction* const made = join.Get())
        RunLike(*made, access);
}

// Writes for eight channels at a time, each of which has a place of its own.
void CPromoteArraysPass::Write(const CIRMemoryMessage& access, Distance& distance, uint32_t added,
                               CIRBuilder& ir)
{
    const uint32_t parts = access.RegistersPerValue();
    const uint8_t bytes = access.access.elementBytes;
    // Register 0 means not split yet. The halves stay with the distance, so further writes from
    // this base do without another split.
    if (distance.halves[0] == 0)
        Halve(access, distance.sum->Destination(0).reg, distance.halves, ir);
    uint32_t data = access.FirstDataSource();
    for (uint32_t c = 0; c < 4; ++c) {
        if (!(access.access.components >> c & 1))
            continue;
        // The sources hold just the components that are written, so this advances only for those.
        const SIRSource& value = access.Source(data++);
        // One value for all channels has no halves: both writes get the operand itself, in place
        // of the register 0 set at first.
        const bool isShared = value.isImmediate || value.elementSelected;
        uint32_t halves[2] = {};
        if (!isShared)
            Halve(access, value.reg, halves, ir);
        for (uint32_t half = 0; half < parts; ++half) {
            CIRInstruction* const write =
                ir.Op(RegisterArrayWrite, 8, {.arrayRegisters = registers_})
                    .Src(array_)
                    .Src(distance.halves[half])
                    .Src(halves[half])
                    .Set(&CIRTransfer::access, {.elementBytes = bytes, .arrayOffset = added + c * bytes})
                    .Get();
            if (!write)
                return;
            RunLike(*write, access);
            // Relative to the group of the access, hence after RunLike: the second write belongs
            // to the next eight channels.
            write->channelGroup += static_cast<uint8_t>(half);
            if (isShared)
                write->Source(2) = value;
        }
    }
}

// Eight channels already fit one register, which is passed on as the first half; the second stays
// untouched, and with one part per value it goes unread.
void CPromoteArraysPass::Halve(const CIRMemoryMessage& access, uint32_t reg, uint32_t (&halves)[2],
                               CIRBuilder& ir)
{
    halves[0] = reg;
    if (access.width == 8)
        return;
    for (uint32_t& half : halves)
        half = NewRegister();
    CIRInstruction* const split =
        ir.Op(RegisterSplitHalves, {.parts = 2}).Dst(halves[0]).Dst(halves[1]).Src(reg).Get();
    if (split)
        RunLike(*split, access);
}

} // namespace OXA
