// Memory for random kernels: each item has places of its own in buffers, textures and the memories of
// kernels.
#pragma once

#include "frontend/kernel_client.h"
#include "shared/draws.h"
#include "shared/il_interpreter.h"
#include "shared/statement_text.h"

#include <set>
#include <string>
#include <vector>

namespace OXA::TestTools {

struct KernelMemory
{
    enum Form : uint8_t
    {
        Raw,
        Structured,
        Texels,
        Pointed, // reached through addresses
    };
    const char* name;
    ILRegister kind;
    uint32_t number;
    Form form;
    // Of an item's place, the first half has floats. Texels have integers only.
    uint32_t Dwords() const { return form == Texels ? 4 : 16; }
};

// Puts accesses between the statements of a program.
class AccessGenerator : Draws
{
public:
    AccessGenerator(uint32_t seed, bool readsLanes, bool hasAny)
        : Draws(seed), readsLanes_(readsLanes), hasAny_(hasAny)
    {
    }
    void AddTo(std::vector<StatementText>& program, bool hasBarriers);

private:
    std::string Mask();
    std::string Swizzle();
    std::string Component() { return std::string(".") + "xyzw"[Below(4)]; }
    std::string Predicate();
    std::string Next();
    std::string Point(std::string& name);
    std::string Access(const KernelMemory& memory);
    std::string Atomic(const KernelMemory& memory);

    const bool readsLanes_, hasAny_;
};

// The memories that a program names.
class MemoryOfKernel
{
public:
    MemoryOfKernel(const std::string& program, uint32_t seed);
    static bool IsOwn(ILRegister kind, uint32_t number); // a register that no other part of a program uses

    bool IsEmpty() const { return memories_.empty(); }
    void Put(ILInterpreter& interpreter, uint32_t object) const;
    void Note(const ILInterpreter& interpreter, uint32_t object); // what is there in the end
    void Declare(COpenCLKernelIfc& kernel, uint32_t items) const;
    // Once it has compiled.
    void Fill(KernelClient& client, uint32_t items) const;
    void TellAddresses(KernelClient& client, const std::set<uint32_t>& constantBuffers) const;
    std::string Begin() const;
    std::string End() const { return Copy(false); }
    std::string Fault(KernelClient& client, uint32_t items) const;

private:
    static constexpr uint32_t kFirstAddress = 91, kAddresses = 5;

    uint32_t Value(const KernelMemory& memory, uint32_t object, uint32_t dword) const;
    std::string Copy(bool isBegin) const;

    const uint32_t seed_;
    bool usesAny_ = false;
    std::vector<const KernelMemory*> memories_;               // u1 is the first one
    std::vector<std::vector<uint32_t>> printed_;              // by object
    std::vector<std::vector<std::vector<uint32_t>>> results_; // by memory and object
};

} // namespace OXA::TestTools
