// What an instruction reads and writes, register by register, in the order of its native code.
// Passes that ask whether two registers may share their place derive from the collector.
#pragma once

#include "support/arrays.h"

namespace OXA {

class CIRInstruction;
class UnionFind;

struct SChannelAccess
{
    uint32_t operand = 0; // index among the destinations or the sources, extra ones included
    uint32_t channel = 0; // register within the operand
    bool isDestination = false;
    bool isWrite = false;
};

class CChannelAccessCollector
{
public:
    explicit CChannelAccessCollector(const CIRInstruction& instruction) : instruction_(instruction) {}
    virtual ~CChannelAccessCollector() = default;

    // One register of an operand.
    void Add(const SChannelAccess& access);

    // The accesses since the last call belong to one native instruction. The collector works through
    // them here.
    virtual void EndInstruction() = 0;

    // False once an access could not be stored: the lists then prove nothing.
    bool IsComplete() const { return complete_; }

    uint32_t GetChannelIndex(const SChannelAccess& access) const; // its register
    uint32_t FindChannelRoot(const SChannelAccess& access, const UnionFind& classes) const;

protected:
    struct Accesses
    {
        Array<SChannelAccess> writes;
        Array<SChannelAccess> reads;
    };

    void Clear();

    const CIRInstruction& instruction_;
    Accesses regular_;
    Accesses extra_; // flags: registers of another file

private:
    bool complete_ = true;
};

} // namespace OXA
