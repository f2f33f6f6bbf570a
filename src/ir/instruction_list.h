// Instructions in program order, linked through themselves: nothing here allocates.
#pragma once

#include "ir/instruction.h"

#include <cstddef>

namespace OXA {

class CIRInstructionList
{
public:
    // Knows the next instruction before the loop's body runs, so the body may take out, replace or
    // move the one it is given. What it inserts right behind that one is not visited.
    template <CIRInstruction* CIRInstruction::*Link>
    class Walk
    {
    public:
        using difference_type = ptrdiff_t;
        using value_type = CIRInstruction;

        Walk() = default;
        explicit Walk(CIRInstruction* at) : at_(at), then_(at ? at->*Link : nullptr) {}
        CIRInstruction& operator*() const { return *at_; }
        CIRInstruction* operator->() const { return at_; }
        Walk& operator++() { return *this = Walk(then_); }
        Walk operator++(int)
        {
            const Walk old = *this;
            ++*this;
            return old;
        }
        bool operator==(const Walk& other) const { return at_ == other.at_; }
        // A walk is a range of its own.
        Walk begin() const { return *this; }
        Walk end() const { return {}; }

    private:
        CIRInstruction* at_ = nullptr;
        CIRInstruction* then_ = nullptr;
    };
    using Forward = Walk<&CIRInstruction::next>;
    using Backward = Walk<&CIRInstruction::previous>;

    CIRInstructionList() = default;
    CIRInstructionList(const CIRInstructionList&) = delete;
    CIRInstructionList& operator=(const CIRInstructionList&) = delete;
    ~CIRInstructionList() { Clear(); }

    bool IsEmpty() const { return !first_; }
    uint32_t Count() const { return count_; }
    CIRInstruction* First() const { return first_; }
    CIRInstruction* Last() const { return last_; }
    Forward begin() const { return Forward(first_); }
    Forward end() const { return {}; }
    Backward Reversed() const { return Backward(last_); }

    void Append(RefPtr<CIRInstruction> instruction) { InsertBefore(nullptr, std::move(instruction)); }
    // At the end when there is no place.
    void InsertBefore(CIRInstruction* place, RefPtr<CIRInstruction> instruction);
    // Hands the list's reference to the caller.
    RefPtr<CIRInstruction> Remove(CIRInstruction& instruction);
    void Clear();

private:
    CIRInstruction* first_ = nullptr;
    CIRInstruction* last_ = nullptr;
    uint32_t count_ = 0;
};

} // namespace OXA
