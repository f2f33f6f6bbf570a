#include "ir/values/patterns.h"

#include "ir/instruction.h"
#include "ir/values/def_use.h"
#include "ir/values/operand_edits.h"
#include "support/hash_map.h"

#include <algorithm>

namespace OXA {
namespace {

constexpr uint32_t kByteLimit = 256;

bool IsByte(const SIRSource& source) { return source.packing == Packing::Byte && !source.halfStride; }
// One byte of a dword, and no word.
bool IsByteRead(const SIRSource& source) { return source.elementScaled && source.packing != Packing::Word; }
bool IsUnsignedByteRead(const SIRSource& source) { return IsByteRead(source) && source.readUnsigned; }
bool IsSmallImmediate(const SIRSource& source)
{
    return source.isImmediate && source.Immediate() < kByteLimit;
}

bool Is8Bit(IRDataType type) { return type == IRDataType::S8 || type == IRDataType::U8; }

// Phis lead back to where a walk has been.
class VisitedMerges
{
public:
    // False at the second visit, and without memory.
    bool Enter(const CIRInstruction& merge)
    {
        if (visited_.Find(&merge))
            return false;
        failed_ |= !Ok(visited_.Insert(&merge, true));
        return !failed_;
    }
    bool HasFailed() const { return failed_; }

private:
    HashMap<const CIRInstruction*, bool> visited_;
    bool failed_ = false;
};

enum class Use : uint8_t
{
    Fits,
    Breaks,
    Follow, // what becomes of the user's own result decides
};

Use FollowUnless(bool breaks) { return breaks ? Use::Breaks : Use::Follow; }
Use FitsIf(bool fits) { return fits ? Use::Fits : Use::Breaks; }

// A mask that leaves the lowest byte reads nothing else.
Use JudgeAnd(const CIRInstruction& user, uint32_t reg)
{
    const bool isFirst = user.Source(0).IsRegister(reg);
    const SIRSource& read = user.Source(isFirst ? 0 : 1);
    const SIRSource& mask = user.Source(isFirst ? 1 : 0);
    if (!read.IsRegister(reg) || (read.elementScaled && read.element != 0))
        return Use::Breaks;
    return FitsIf(IsByteRead(read) || (isFirst && !read.halfStride && IsSmallImmediate(mask)) ||
                  (!mask.isImmediate && IsUnsignedByteRead(mask) && !mask.HasModifier()));
}

// The data of a write of single bytes.
Use JudgeWrite(const CIRInstruction& user, uint32_t reg)
{
    const uint32_t data = user.IsAlignableAccess() || user.GetHeaderRegisterCount() != 0 ? 3 : 2;
    const auto sources = user.Sources();
    const auto read = std::ranges::find_if(sources, [reg](const SIRSource& s) { return s.IsRegister(reg); });
    return FitsIf(user.GetElementBytes() < 2 && read - sources.begin() == data);
}

Use JudgeOperands(const CIRInstruction& user, uint32_t reg)
{
    const bool readsBytes = user.kind == IRKind::ScalarAlu || user.kind == IRKind::ScalarCompare
                                ? Is8Bit(TraitsOf(user.opcode).sourceType)
                                : false;
    // The first part of a dword may be a word.
    const auto fits = [&](const SIRSource& source) {
        return !source.IsRegister(reg) || ((!source.elementScaled || source.element == 0) &&
                                           (readsBytes ? !source.halfStride : IsByte(source)));
    };
    return FitsIf(std::ranges::all_of(user.Sources(), fits));
}

// What a predicate leaves out stays whole.
bool IsOldValue(const CIRInstruction& user, uint32_t reg)
{
    for (uint32_t i = 0; i < user.TiedSourceCount(); ++i)
        if (user.TiedSource(i).IsRegister(reg))
            return true;
    return false;
}

Use JudgeUse(const CIRInstruction& user, uint32_t reg, const CDefUseChains& chains)
{
    using enum IROpcode;
    if (IsOldValue(user, reg))
        return Use::Breaks;
    switch (user.opcode) {
    case ScalarUnpack64:
        return FollowUnless(chains.HasUses(user.Destination(1).reg));
    case RegisterMove: // that of a function's result has its readers in the callers
        return user.precise ? Use::Breaks : Use::Follow;
    case Phi:
        return Use::Follow;
    case UnpackByteLowest:
        return Use::Fits;
    case PackBytes: // the last four sources are offsets
        return FitsIf(std::ranges::all_of(user.Sources().subspan(std::min(4u, user.SourceCount())),
                                          [](const SIRSource& s) { return s.reg == 0; }));
    case TypedMove:
        return IsByte(user.Source(0)) ? Use::Fits : Use::Follow;
    case ScalarAnd:
        return JudgeAnd(user, reg);
    case MemoryWrite:
    case MemoryWriteElementLowered:
    case MemoryWriteElementAddress64:
        return JudgeWrite(user, reg);
    default:
        return JudgeOperands(user, reg);
    }
}

const CIRInstruction* FindUser(const CIRInstruction& instruction, IROpcode opcode,
                               const CDefUseChains& chains)
{
    for (const SIRDestination& destination : instruction.AllDestinations()) {
        if (!destination.IsRegister())
            continue;
        for (const CIRInstruction& user : chains.UsersOf(destination.reg))
            if (user.opcode == opcode)
                return &user;
    }
    return nullptr;
}

} // namespace

bool AreUsesCompatible(const CIRInstruction& instruction, const CDefUseChains& chains)
{
    VisitedMerges visited;
    Array<uint32_t> results; // whose users are still to be judged
    if (!Ok(results.PushBack(instruction.Destination(0).reg)))
        return false;
    while (!results.Empty()) {
        const uint32_t reg = results.Back();
        results.PopBack();
        for (const CIRInstruction& user : chains.UsersOf(reg)) {
            const Use use = JudgeUse(user, reg, chains);
            if (use == Use::Breaks)
                return false;
            const bool isKnown = use == Use::Fits || (user.IsPhi() && !visited.Enter(user));
            if (visited.HasFailed() || (!isKnown && !Ok(results.PushBack(user.Destination(0).reg))))
                return false;
        }
    }
    return true;
}

namespace {

// Whether a result stays below 256, or which source decides that.
struct Origin
{
    bool fits = false;
    const SIRSource* decides = nullptr;
};

Origin JudgeOrigin(const CIRInstruction& instruction)
{
    using enum IROpcode;
    if (instruction.Destination(0).IsPacked())
        return {};
    const auto source = [&instruction](uint32_t index) -> const SIRSource& {
        return instruction.Source(index);
    };
    const bool takesAll =
        !HasSourceModifiers(instruction) && !(instruction.SourceCount() && source(0).halfStride);

    switch (instruction.opcode) {
    case UnpackByteLowest:
    case UnpackByteSecond:
    case UnpackByteThird:
    case UnpackByteHighest:
        return {true};
    case ScalarU8ToS32:
    case ScalarU8ToU32:
        return {takesAll};
    case TypedMove:
    case ScalarU32ToS32:
        if (HasSourceModifiers(instruction))
            return {};
        if (source(0).packing == Packing::Byte || IsByteRead(source(0)))
            return {true};
        return {false, &source(0)};
    case ScalarAnd:
        if (IsSmallImmediate(source(1)) || (takesAll && !source(1).isImmediate && IsByteRead(source(1))))
            return {true};
        [[fallthrough]];
    case ScalarShiftRight: // only makes it smaller
        if (!takesAll || IsByteRead(source(0)))
            return {takesAll};
        return {false, &source(0)};
    case ScalarShiftRightSigned:
        return {takesAll && IsUnsignedByteRead(source(0))};
    default:
        return {};
    }
}

} // namespace

bool IsValueSafeForNarrowing(const CIRInstruction& instruction, const CDefUseChains& chains)
{
    VisitedMerges visited;
    Array<const CIRInstruction*> origins;
    const auto follow = [&](const SIRSource& source) {
        if (source.isImmediate)
            return source.Immediate() < kByteLimit;
        const CIRInstruction* definition = source.IsRegister() ? chains.Definition(source.reg) : nullptr;
        return definition && definition->DestinationCount() != 0 &&
               definition->Destination(0).IsRegister(source.reg) &&
               definition->opcode != IROpcode::DeclarePayloadRegister && Ok(origins.PushBack(definition));
    };
    if (!Ok(origins.PushBack(&instruction)))
        return false;
    while (!origins.Empty()) {
        const CIRInstruction& origin = *origins.Back();
        origins.PopBack();
        if (origin.opcode == IROpcode::Phi) {
            if (!visited.Enter(origin))
                continue;
            if (!std::ranges::all_of(origin.Sources(), follow))
                return false;
            continue;
        }
        if (origin.IsPredicated() || origin.TiedSourceCount() != 0) // an old value stays beside the new one
            return false;
        const Origin judged = JudgeOrigin(origin);
        if (!judged.fits && (!judged.decides || !follow(*judged.decides)))
            return false;
    }
    return !visited.HasFailed();
}

bool HasOpcodeChainUse(const CIRInstruction& instruction, bool followsSums, const CDefUseChains& chains)
{
    using enum IROpcode;
    if (FindUser(instruction, BoundScatteredRead, chains))
        return true;
    const bool computesOffset = instruction.opcode == ScalarAnd || instruction.opcode == ScalarShiftLeft ||
                                instruction.opcode == ScalarMultiplyWideS32;
    if (!followsSums || !computesOffset)
        return false;
    const CIRInstruction* sum = FindUser(instruction, ScalarAddS32, chains);
    for (const CIRInstruction* from : {sum, &instruction}) {
        const CIRInstruction* at = from;
        for (const IROpcode next : {ScalarU32ToU64, ScalarAddU64, AddressScatteredRead})
            at = at ? FindUser(*at, next, chains) : nullptr;
        if (at)
            return true;
    }
    return false;
}

} // namespace OXA
