// Proves that a register allocator kept a program's meaning, whatever the program computes:
//
//     AllocationChecker checker(*program); // before
//     ... the allocator runs ...
//     checker.Check(*program, {.registers = 128, .flags = 4});
//
// It follows on every path which values each place of the register file and of scratch memory holds. Every
// operand must find the value there that it named before, so no two values that are still read can share a
// place. Copies may be gone, and spills, fills and constants may have come.
#pragma once

#include "ir/program/ir_program.h"

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace OXA::TestTools {

class AllocationChecker
{
public:
    struct Limits
    {
        uint32_t registers = 128;
        uint32_t flags = 4;
    };

    explicit AllocationChecker(const CIRProgram& program);

    // Reports the first wrong operand as a failure of the test.
    void Check(const CIRProgram& program, const Limits& limits);

private:
    // A register as the program named it, and which part of it.
    using Value = std::pair<uint32_t, uint32_t>;
    enum class File
    {
        General,
        Flags,
        Memory,
    };
    using Place = std::pair<File, uint32_t>;
    using Places = std::map<Place, std::set<Value>>;

    struct Operand
    {
        File file;
        uint32_t reg;
        uint32_t span;
        bool isImmediate;
    };
    struct Instruction
    {
        RefPtr<CIRInstruction> ir; // keeps its address unique
        std::vector<Operand> destinations;
        std::vector<Operand> sources;
    };

    static std::vector<Operand> DestinationsOf(const CIRInstruction& ir);
    static std::vector<Operand> SourcesOf(const CIRInstruction& ir);
    static Instruction Remember(CIRInstruction& ir);

    Places AtEntry(const CIRProgram& program) const;
    Places AtStart(const CBasicBlock& block) const;
    void Leave(const CBasicBlock& from, const CBasicBlock& to, Places& places) const;
    void Follow(const CBasicBlock& block, Places& places);
    void PassKept(const Instruction& before, const CIRInstruction& now, Places& places);
    void PassRemoved(const Instruction& before, Places& places) const;
    void PassAdded(const CIRInstruction& ir, Places& places);
    void CheckSharing(const CIRInstruction& ir);
    bool FindCopiedConstants();
    void Fail(const CIRInstruction& ir, const std::string& why);

    static void Copy(Places& places, const Value& from, const Value& to);
    static std::vector<std::pair<Value, Value>> CopiesOf(const Instruction& before);
    static std::set<Value> ValuesWith(const Places& places, const Value& value);
    static void Forget(Places& places, const std::vector<Operand>& destinations);

    std::map<const CBasicBlock*, std::vector<Instruction>> blocks_;
    std::vector<Operand> payload_;
    std::set<Value> defined_;
    std::map<uint32_t, std::vector<uint32_t>> constants_; // by the first register; their dwords
    std::map<const CBasicBlock*, Places> ends_;
    Limits limits_;
    bool reports_ = false;
    bool failed_ = false;
};

} // namespace OXA::TestTools
