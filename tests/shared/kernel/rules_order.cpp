// What has to stand in front of what: messages that go together or wait for each other, and the thread's end.
#include "shared/kernel/operand_places.h"
#include "shared/kernel/rules_branches.h"

#include <algorithm>
#include <bitset>

namespace OXA::TestTools {
namespace {

constexpr unsigned kMath = 56, kKeepsThread = 1, kSwitches = 2, kRegisters = 128;
constexpr unsigned kRenderTarget = 5, kMemory = 10;

using RegisterSet = std::bitset<kRegisters + 32>; // payloads that reach too far are another rule's

unsigned PayloadOf(const Instruction& i) { return *i.descriptor >> 25 & 15; }
unsigned AnswerOf(const Instruction& i) { return *i.descriptor >> 20 & 31; }

RegisterSet Registers(unsigned first, unsigned count)
{
    return (RegisterSet{}.set() >> (RegisterSet{}.size() - count)) << first;
}
RegisterSet Registers(const std::optional<OperandPlace>& place)
{
    return place ? Registers(place->first / kRegisterBytes, place->Registers()) : RegisterSet{};
}
RegisterSet Sent(const Instruction& i)
{
    RegisterSet sent = Registers(i.sources[0].reg, i.descriptor ? PayloadOf(i) : 0);
    if (i.form == Instruction::Form::SplitSend)
        sent |= Registers(i.sources[1].reg, i.extendedLength);
    return sent;
}
RegisterSet Read(const Instruction& i)
{
    if (i.IsSend())
        return Sent(i);
    RegisterSet read;
    for (unsigned operand = 1; operand <= i.sources.size(); ++operand)
        read |= Registers(PlaceOf(i, operand));
    return read;
}
// What only the run time knows isn't among them.
RegisterSet Written(const Instruction& i)
{
    if (i.IsSend())
        return Registers(i.destination->reg, i.descriptor ? AnswerOf(i) : 0);
    return Registers(PlaceOf(i, 0));
}
bool MayWriteAnything(const Instruction& i)
{
    return (i.IsSend() && !i.descriptor) || (i.destination && i.destination->indirect);
}

// Calls `isBroken` with each instruction and those that follow it whatever happens, also where they stand
// elsewhere because a block was too long for its branches.
const Instruction* FindInRuns(const KernelView& kernel, auto isBroken,
                              const std::vector<bool>& passedBranches = {})
{
    const std::vector<bool> starts = FindStarts(kernel, passedBranches);
    const std::span<const Instruction> all = kernel.instructions;
    const auto runFrom = [&](size_t first) {
        size_t end = first + 1;
        while (end < all.size() && !starts[end])
            ++end;
        return all.subspan(first, end - first);
    };
    std::vector<Instruction> joined;
    for (size_t first = 0; first < all.size();) {
        std::span<const Instruction> run = runFrom(first);
        const size_t count = run.size();
        if (const Instruction* next = FindNextOfAll(kernel, run.back())) {
            const std::span<const Instruction> rest = runFrom(static_cast<size_t>(next - all.data()));
            joined.assign(run.begin(), run.end());
            joined.insert(joined.end(), rest.begin(), rest.end());
            run = joined;
        }
        for (size_t i = 0; i < count; ++i)
            if (isBroken(run[i], run.subspan(i + 1)))
                return &all[first + i];
        first += count;
    }
    return nullptr;
}

// The hardware runs nothing else between such a message and what follows it, so nobody may come there from
// elsewhere.
const Instruction* FindPartedMessages(const KernelView& kernel)
{
    return FindInRuns(kernel, [](const Instruction& i, std::span<const Instruction> next) {
        return i.IsSend() && i.threadControl == kKeepsThread && next.empty();
    });
}

bool IsForScratch(const Instruction& i)
{
    constexpr unsigned kScratch = 1 << 18;
    return i.IsSend() && i.descriptor && i.function == kMemory && (*i.descriptor & kScratch) != 0;
}
// Not to the last units that still write what came before. Fences of two units go out together.
bool IsFence(const Instruction& i)
{
    constexpr unsigned kFence = 7;
    const bool isForMemory = i.function == kMemory || (i.function == kRenderTarget && !IsNew(i.family));
    return i.IsSend() && i.descriptor && isForMemory && (*i.descriptor >> 14 & 15) == kFence &&
           !IsForScratch(i);
}
const Instruction* FindIdleFence(const KernelView& kernel)
{
    return FindInRuns(kernel, [](const Instruction& i, std::span<const Instruction> next) {
        if (!IsFence(i) || AnswerOf(i) == 0)
            return false;
        const RegisterSet answer = Written(i);
        for (const Instruction& later : next) {
            if ((Read(later) & answer).any())
                return false;
            if (later.IsSend() && !IsFence(later) && !IsForScratch(later)) // which others never see
                break;
        }
        return true;
    });
}

// A marked message leaves it to later ones of its unit to keep its payload from being overwritten. Each
// register needs one, which goes out whatever the lanes of the marked one.
uint32_t LanesOf(const Instruction& i)
{
    return i.noMask ? ~0u : static_cast<uint32_t>((uint64_t{1} << i.executionSize) - 1) << i.firstChannel;
}
const Instruction* FindLostPayload(const KernelView& kernel)
{
    constexpr uint32_t kLeavesPayload = 1 << 28;
    const bool endKeepsNothing = kernel.chip.Has(Workaround::NoReuseMarkBeforeThreadEnd);
    const auto isBroken = [&](const Instruction& i, std::span<const Instruction> next) {
        if (!i.IsSend() || (i.words[0] & kLeavesPayload) == 0)
            return false;
        RegisterSet open = Sent(i) & ~Written(i);
        bool isLost = open != Sent(i);
        for (const Instruction& later : next) {
            if (open.none() || isLost)
                break;
            if (later.IsSend() && later.function == i.function && later.predicate == 0 &&
                (LanesOf(i) & ~LanesOf(later)) == 0 && !(later.endOfThread && endKeepsNothing))
                open &= ~Sent(later);
            isLost = MayWriteAnything(later) || (open & Written(later)).any();
        }
        return isLost || open.any();
    };
    return FindInRuns(kernel, isBroken, FindArithmeticBranches(kernel));
}

// --- Writes that don't wait for the last one of their register

enum DependencyMark : unsigned
{
    kFirstOfPair = 1,
    kSecondOfPair = 2,
};

// These take longer than others, so that the second of a pair could be done first.
bool RunsInLongPipe(const Instruction& i)
{
    constexpr unsigned kMultiply = 65, kFirstDot = 84, kPlane = 90, kInterpolate = 92, kMacro = 93;
    const auto isWhole = [](const Source& source) {
        return SizeOf(source.type) == 4 && !IsFloat(source.type);
    };
    return (i.opcode >= kFirstDot && i.opcode <= kPlane) || i.opcode == kInterpolate || i.opcode == kMacro ||
           (i.opcode == kMultiply && std::ranges::all_of(i.sources, isWhole)) ||
           IsWide(i.destination->type) ||
           std::ranges::any_of(i.sources, [](const Source& source) { return IsWide(source.type); });
}

// The registers whose next write begins at once are the same as that one's, and the same lanes write both.
bool MayPair(const Instruction& first, const Instruction& second)
{
    const auto maySucceed = [](const Instruction& i) {
        return !i.IsSend() && !Branches(i) && i.opcode != kMath && i.predicate == 0 && PlaceOf(i, 0);
    };
    return maySucceed(first) && maySucceed(second) && Written(first) == Written(second) &&
           first.executionSize == second.executionSize && first.firstChannel == second.firstChannel &&
           first.noMask == second.noMask && (Read(second) & Written(first)).none() &&
           (!IsNew(first.family) || RunsInLongPipe(first) == RunsInLongPipe(second));
}
const Instruction* FindRacingWrites(const KernelView& kernel)
{
    constexpr unsigned kMaskedMove = 10; // for no lane at all: it gives a read by addresses its time
    return FindInRuns(kernel, [](const Instruction& i, std::span<const Instruction> next) {
        if ((i.dependency & kFirstOfPair) == 0)
            return false;
        const auto second = std::ranges::find_if(next, [&](const Instruction& later) {
            return MayWriteAnything(later) || ((Read(later) | Written(later)) & Written(i)).any();
        });
        return second == next.end() || (second->dependency & kSecondOfPair) == 0 ||
               (second->opcode != kMaskedMove && !MayPair(i, *second));
    });
}

// --- Flags and the address register, by halves of a flag register

constexpr unsigned kAddressBit = 1 << 4;

unsigned SlotsOf(const auto& operand)
{
    if (operand.indirect)
        return kAddressBit;
    if (operand.file != File::Architecture)
        return 0;
    if ((operand.reg & 0xF0) == kAddressRegister)
        return kAddressBit;
    if ((operand.reg & 0xF0) != kFlagRegister)
        return 0;
    return (SizeOf(operand.type) > 2 ? 3 : 1 << operand.byte / 2 % 2) << 2 * (operand.reg & 1);
}
unsigned SlotsRead(const Instruction& i)
{
    unsigned slots = i.predicate != 0 ? 1 << i.flag : 0;
    for (const Source& source : i.sources)
        slots |= SlotsOf(source);
    return slots | (i.destination && i.destination->indirect ? kAddressBit : 0);
}
// A result in a general register is waited for by itself.
unsigned SlotsWritten(const Instruction& i)
{
    if (!i.destination || i.IsSend() || i.destination->file == File::General)
        return 0;
    return SlotsOf(*i.destination) | (i.function != 0 && i.opcode != kMath ? 1 << i.flag : 0);
}

const Instruction* FindPendingWrite(const KernelView& kernel)
{
    if (!kernel.chip.Has(Workaround::MarksWritesBeforeThreadEnd))
        return nullptr;
    return FindInRuns(kernel, [](const Instruction& i, std::span<const Instruction> next) {
        unsigned slots = SlotsWritten(i);
        for (const Instruction& later : next) {
            if (slots == 0)
                break;
            slots &= ~SlotsRead(later);
            if (later.endOfThread && later.function == kRenderTarget)
                return slots != 0 && i.threadControl != kSwitches;
            slots &= ~SlotsWritten(later);
        }
        return false;
    });
}

const KernelRule kRules[] = {
    {"no branch leads between messages that go together", FindPartedMessages},
    {"nothing is sent before a fence has answered", FindIdleFence},
    {"who leaves its payload to later messages of its unit is followed by them", FindLostPayload},
    {"only alike and independent writes of a register don't wait for each other", FindRacingWrites},
    {"this chip's threads switch at flags and addresses that nobody reads before their end",
     FindPendingWrite},
};

} // namespace

const std::span<const KernelRule> kOrderRules = kRules;

} // namespace OXA::TestTools
