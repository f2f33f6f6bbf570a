// Registers that must lie side by side in the register file.
//
// The words of this folder: a register is a number that operands name, and its place is where it comes to lie
// in the register file. Registers that became one, mostly because one is a copy of the other, are a class.
// What is known of them is kept for the one that stands for their class (classes.Find). A group is a run of
// registers that some operand needs side by side. Inputs are the registers that the thread's payload fills.
// They have the lowest numbers, up to `registers.base`, which are also their places.
#pragma once

#include "support/arrays.h"
#include "support/union_find.h"

namespace OXA {

class CFlowGraph;

enum class RegisterSpace : uint8_t
{
    Ordinary = 1,
    Extra = 2, // flags and indices, which instructions name as extra operands
};

// Which registers a group may start at.
enum class RegisterAlignment : uint8_t
{
    Any = 0,
    Even = 1,
    Odd = 2,
};

// The alignment of a register so far away from one that has the given alignment.
constexpr RegisterAlignment Flipped(RegisterAlignment alignment, uint32_t distance)
{
    return alignment == RegisterAlignment::Any || distance % 2 == 0
               ? alignment
               : static_cast<RegisterAlignment>(3 - static_cast<uint8_t>(alignment));
}

constexpr uint8_t kNoBank = 255;

struct SRegisterGroup
{
    uint32_t first = 0;
    uint32_t count = 0; // 0: another group took this one in
    RegisterSpace space = RegisterSpace::Ordinary;
    RegisterAlignment alignment = RegisterAlignment::Any;
    uint8_t bank = kNoBank; // that it would like to start in
    uint32_t messages = 0;  // whose payload it is, or has inside
    uint32_t joined = 1;    // groups that it consists of

    uint32_t degree = 0;      // registers that its neighbours can take away from it
    uint32_t savedDegree = 0; // the degree before neighbours were removed
    float cost = 0;           // of spilling it

    uint32_t End() const { return first + count; }
};

// Two registers that an instruction reads at the same time.
struct SRegisterPair
{
    uint32_t a = 0;
    uint32_t b = 0;
    const CFlowGraph* graph = nullptr; // of the function where it stands
};

// Derived classes know which registers interfere, and so which groups may be joined.
class CRegisterGroupSet
{
public:
    static constexpr uint32_t kNoGroup = 0xFFFFFFFF;

    explicit CRegisterGroupSet(uint32_t registers) : registerCount(registers) {}
    CRegisterGroupSet(const CRegisterGroupSet&) = delete;
    CRegisterGroupSet& operator=(const CRegisterGroupSet&) = delete;
    virtual ~CRegisterGroupSet() = default;

    virtual ErrorCode Initialize();

    // Whether two registers hold values at the same time. A register interferes with itself.
    virtual bool Interferes(uint32_t a, uint32_t b) const = 0;
    // Lays one group over another, so that its first register becomes the one at the offset. The
    // registers that meet are one class afterwards, and the group is gone.
    virtual void JoinGroups(uint32_t from, uint32_t into, uint32_t offset);

    // Makes a group of these registers, together with all groups that have some of them. Not for groups that
    // were joined.
    ErrorCode AddRange(uint32_t first, uint32_t count, RegisterSpace space)
    {
        // Most operands name registers that are in one group already.
        const uint32_t known = first < groupOf_.Size() ? groupOf_[first] : kNoGroup;
        return known != kNoGroup && first + count <= groups_[known].End() ? ErrorCode::Success
                                                                          : AddNewRange(first, count, space);
    }

    uint32_t GroupOf(uint32_t reg) const
    {
        const uint32_t member = classes.Find(reg);
        return member < groupOf_.Size() ? groupOf_[member] : kNoGroup;
    }
    SRegisterGroup& Group(uint32_t index) const { return groups_[index]; }
    // Counts empty groups, too, which became part of others.
    uint32_t GroupCount() const { return groups_.Size(); }

    const uint32_t registerCount;
    UnionFind classes;          // registers that became one
    Array<SRegisterPair> pairs; // in the order of the code

    // The group with the payload of messages that end a thread, which are sent from the end of the register
    // file. kNoGroup where there is none.
    uint32_t lastMessage = kNoGroup;

private:
    ErrorCode AddNewRange(uint32_t first, uint32_t count, RegisterSpace space);
    void SetGroup(uint32_t first, uint32_t end, uint32_t group);

    Array<uint32_t> groupOf_; // by the register that stands for a class
    Array<SRegisterGroup> groups_;
};

} // namespace OXA
