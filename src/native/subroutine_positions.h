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

// The positions of one dispatch variant, in bytes from the start of the code.
class CSubroutinePositions
{
public:
    bool HasCalls() const { return !calls_.Empty(); }

    // An interface has one call site for each of its methods.
    ErrorCode RecordCall(uint32_t interfaceId, uint32_t callSite, uint32_t position)
    {
        return calls_.Insert(CallKey(interfaceId, callSite), position);
    }
    ErrorCode RecordBody(uint32_t body, uint32_t position) { return bodies_.Insert(body, position); }
    void Clear()
    {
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

    // Writes the distances into the function tables, for this dispatch variant. Distances that a
    // call of FamA can't hold turn the call into a jump through a register.
    ErrorCode ResolveOffsets(const SubroutineDeclarations& declarations, uint32_t variant,
                             const KernelCode& kernel) const;

private:
    class BodyOffsets;

    // `call` is null when the call was not emitted; `bodies` are those it may reach.
    ErrorCode ResolveCall(const uint32_t* call, std::span<const uint32_t> bodies, const KernelCode& kernel,
                          BodyOffsets& offsets) const;
    int32_t Distance(uint32_t call, uint32_t body) const
    {
        return static_cast<int32_t>(*bodies_.Find(body) - call);
    }

    static uint64_t CallKey(uint32_t interfaceId, uint32_t callSite)
    {
        return (interfaceId & 0xFFFF) | uint64_t{callSite} << 16;
    }

    HashMap<uint64_t, uint32_t> calls_;
    HashMap<uint32_t, uint32_t> bodies_;
};

} // namespace OXA
