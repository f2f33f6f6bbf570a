// Who defines each register of a program, and who uses it.
#pragma once

#include "support/arrays.h"
#include "support/ref_ptr.h"

namespace OXA {

class CIRInstruction;

// Blocks keep the chains true while instructions enter and leave them; whoever writes an operand of
// an instruction that stands in a block tells them. Off until the program has unique names.
class CDefUseChains : public RefCounted
{
    // Entries of one register form a chain, newest first, and so do the entries of one user: a use
    // is found along the shorter of the two. Entry 0 stands for none.
    struct Use
    {
        CIRInstruction* user = nullptr;
        uint32_t reg = 0;
        uint32_t next = 0;
        uint32_t previous = 0;
        uint32_t nextOfUser = 0;
        uint32_t previousOfUser = 0;
        // The user's sources that name the register lie between these two. Of phis only, which may have
        // thousands, and keep them in their places.
        uint16_t firstSource = 0;
        uint16_t lastSource = kAnySource;
    };
    static constexpr uint16_t kAnySource = 0xFFFF;

public:
    // The users of a register, newest first, each once. The loop's body may end the use it is given.
    class Users
    {
    public:
        Users(const CDefUseChains* chains, uint32_t use) : chains_(chains), use_(use), then_(Next(use)) {}
        CIRInstruction& operator*() const { return *chains_->uses_[use_].user; }
        Users& operator++()
        {
            use_ = then_;
            then_ = Next(use_);
            return *this;
        }
        bool operator==(const Users& other) const { return use_ == other.use_; }
        Users begin() const { return *this; }
        Users end() const { return {chains_, 0}; }

    private:
        uint32_t Next(uint32_t use) const { return use ? chains_->uses_[use].next : 0; }

        const CDefUseChains* chains_;
        uint32_t use_;
        uint32_t then_;
    };

    bool enabled = false;
    // Registers that lost their last use, or got a definition before any use, since somebody looked for those
    // that nothing reads. Below the bound, which goes down while somebody does, that may be any.
    Array<uint32_t> maybeUnread;
    uint32_t maybeUnreadBelow = kAllRegisters;
    static constexpr uint32_t kAllRegisters = 0xFFFFFFFF;

    // Forgets everything and makes room for that many registers.
    ErrorCode Reset(uint32_t registers);

    // Null when nothing defines the register.
    CIRInstruction* Definition(uint32_t reg) const { return definitions_.Get(reg); }
    uint32_t DefinitionCount() const { return definitions_.Size(); }
    ErrorCode SetDefinition(uint32_t reg, CIRInstruction* instruction)
    {
        if (instruction && !HasUses(reg))
            NoteUnread(reg);
        return definitions_.SetAt(reg, instruction);
    }
    // False when the destination is no register or the chains are off.
    bool ClearDefinitionOf(const CIRInstruction& instruction, uint32_t destination);

    Users UsersOf(uint32_t reg) const { return {this, heads_.Get(reg)}; }
    // Whether test(user, source) holds for every source that names the register. It may change that source.
    template <class Test>
    bool AllReads(uint32_t reg, Test test) const
    {
        for (uint32_t i = heads_.Get(reg); i != 0;) {
            const Use use = uses_[i];
            for (uint32_t source = FindRead(use, 0); source != kAnySource; source = FindRead(use, source + 1))
                if (!test(*use.user, source))
                    return false;
            i = use.next;
        }
        return true;
    }
    bool HasUses(uint32_t reg) const { return heads_.Get(reg) != 0; }
    bool IsUser(uint32_t reg, const CIRInstruction& instruction) const { return Find(reg, instruction) != 0; }
    // Null when there is none, or more than one.
    CIRInstruction* OnlyUser(uint32_t reg) const;
    // These stop as soon as the answer is known.
    bool HasUseCount(uint32_t reg, uint32_t count) const;
    bool HasMoreUsesThan(uint32_t reg, uint32_t count) const;
    uint32_t CountUses(uint32_t reg) const;

    // An instruction counts once, however many of its sources name the register.
    ErrorCode AddUse(uint32_t reg, CIRInstruction& instruction, uint32_t source = kAnySource);
    // Before a source is overwritten: ends its use unless another source names the same register.
    void EndUseOfSource(CIRInstruction& instruction, uint32_t source);
    // Every user of the old register reads the new one.
    ErrorCode ReplaceRegister(uint32_t oldRegister, uint32_t newRegister);

    // All operands of an instruction at once; nothing while the chains are off.
    ErrorCode Register(CIRInstruction& instruction);
    void Unregister(CIRInstruction& instruction);

private:
    uint32_t Find(uint32_t reg, const CIRInstruction& instruction) const;
    uint32_t FirstUseOf(const CIRInstruction& instruction) const;
    // The next source that names the register.
    static uint32_t FindRead(const Use& use, uint32_t from);
    ErrorCode Link(uint32_t reg, CIRInstruction& instruction, uint32_t source);
    void Unlink(uint32_t use);
    void MoveUse(uint32_t use, uint32_t newRegister);
    void NoteUnread(uint32_t reg)
    {
        if (reg >= maybeUnreadBelow && !Ok(maybeUnread.PushBack(reg)))
            maybeUnreadBelow = kAllRegisters;
    }

    Array<CIRInstruction*> definitions_;
    Array<uint32_t> heads_;
    Array<Use> uses_;
    uint32_t free_ = 0;
};

} // namespace OXA
