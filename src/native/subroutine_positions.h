// Where a kernel calls subroutines through interfaces, and where their bodies lie. The client picks
// the bodies at run time: function tables tell it the distance from each call to each body.
#pragma once

#include "device/hardware_info.h"
#include "native/decoder.h"
#include "native/encoder.h"
#include "support/hash_map.h"

#include <span>

namespace OXA {

class CShaderFunctionBodyDecl;
class CShaderFunctionTableDecl;
class CShaderInterfaceDecl;

struct SubroutineDeclarations
{
    const CShaderInterfaceDecl& interfaces;
    const CShaderFunctionTableDecl& tables; // their slots receive the distances
    const CShaderFunctionBodyDecl& bodies;
};

// A finished kernel, and what it takes to change an instruction of it.
struct KernelCode
{
    void* start;
    const PLATFORM_STR& platform;
    const SExecutionLimits& limits;
    CNativeDecoder& decoder;
    CNativeEncoder& encoder; // align1

    SNativeInstruction& At(uint32_t position) const
    {
        return *reinterpret_cast<SNativeInstruction*>(static_cast<std::byte*>(start) + position);
    }
};

// Behind the jumps to bodies that follow a call, if the place is among them; see
// CSubroutinePositions::areShared. Nothing may come between the call and these.
uint32_t SkipBodyJumps(std::span<const SNativeInstruction> code, uint32_t place);

// The positions in one kernel, in bytes from the start of the code.
class CSubroutinePositions
{
public:
    // Function tables have so many distances to each body. Every dispatch variant of a shader reads its own,
    // and so does every program of a kernel that has several.
    static constexpr uint32_t kVariants = 3;
    uint32_t variant = 0; // of what is recorded next
    // Where more programs call methods than that, or several interfaces may be bound to one table, all calls
    // take the distances of the first variant: these lead to jumps right behind each call, one for each table
    // by its number.
    bool areShared = false;
    bool HasCalls(uint32_t of) const { return (withCalls_ >> of & 1) != 0; }

    // An interface has one call site for each of its methods.
    ErrorCode RecordCall(uint32_t interfaceId, uint32_t callSite, uint32_t position)
    {
        withCalls_ |= 1u << variant;
        return calls_.Insert(CallKey(variant, interfaceId, callSite), position);
    }
    ErrorCode RecordBody(uint32_t body, uint32_t position)
    {
        return bodies_.Insert(BodyKey(variant, body), position);
    }
    void Clear()
    {
        withCalls_ = 0;
        calls_.Clear();
        bodies_.Clear();
    }

    // Follows code that moved: the functions give the new places of an instruction and of one that is
    // jumped to.
    template <class Move, class MoveTarget>
    void Relocate(Move moved, MoveTarget movedTarget)
    {
        for (auto entry : calls_)
            entry.value = moved(entry.value);
        for (auto entry : bodies_)
            entry.value = movedTarget(entry.value);
    }

    // Writes the distances into the function tables, for this variant. Distances that a call of FamA can't
    // hold turn the call into a jump through a register.
    ErrorCode ResolveOffsets(const SubroutineDeclarations& declarations, uint32_t of,
                             const KernelCode& kernel) const;

private:
    class BodyOffsets;

    // `call` is null when the call was not emitted; `bodies` are those it may reach, one of each table.
    ErrorCode ResolveCall(uint32_t of, const uint32_t* call, std::span<const uint32_t> bodies,
                          const uint32_t* tables, const KernelCode& kernel, BodyOffsets& offsets) const;

    static uint64_t CallKey(uint32_t of, uint32_t interfaceId, uint32_t callSite)
    {
        return (interfaceId & 0xFFFF) | uint64_t{callSite} << 16 | uint64_t{of} << 48;
    }
    static uint64_t BodyKey(uint32_t of, uint32_t body) { return body | uint64_t{of} << 32; }

    uint32_t withCalls_ = 0; // a bit for each variant
    HashMap<uint64_t, uint32_t> calls_;
    HashMap<uint64_t, uint32_t> bodies_;
};

} // namespace OXA
