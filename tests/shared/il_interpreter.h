// Runs programs of the input language, so that a test can judge a rewrite, or a whole compile, by what
// the program does:
//
//     const std::string before = Behaviour(*shader->program);
//     EXPECT_TRUE(Ok(PeepholeOptimizeIL(*shader)));
//     EXPECT_EQ(Behaviour(*shader->program), before);
//
// One thread runs, and what it does is what it sends away: its outputs, what it writes to memory, and the
// vertices and pixels that it emits or discards. An operation that the interpreter does not know fails the
// test: add its row to the tables in il_operations.cpp.
#pragma once

#include "il/opcode_table.h"
#include "il_instruction.h"

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace OXA {
class CPushedConstantTable;
class CShaderInstructionList;
struct SShaderILState;
} // namespace OXA

namespace OXA::TestTools {

struct ILWideOperation;
struct ILAtomicOperation;

class ILInterpreter
{
public:
    using Vector = std::array<uint32_t, kChannelCount>;

    struct Register
    {
        ILRegister kind;
        uint32_t number;
        uint32_t element = 0; // of an array or a buffer
        uint32_t access = 0;  // the vertex or control point
        auto operator<=>(const Register&) const = default;
    };

    // The functions of a shader whose program is cut, or its main program.
    explicit ILInterpreter(SShaderILState& program);
    explicit ILInterpreter(CShaderInstructionList& program);

    // What the program finds. Temporaries start as 0; inputs, constants and memory that are not here
    // hold small numbers that depend on their place and on the seed. Constants that the driver puts into
    // registers come from their buffers.
    std::map<Register, Vector> registers;
    uint32_t seed = 1;
    // What textures answer, before the operand's swizzle. Without it, something that depends on the question.
    std::function<Vector(const CShaderInstruction& question, const std::vector<Vector>& sources)> texture;
    // How a value changes from pixel to pixel. Without it, not at all.
    std::function<Vector(ILOpcode derivative, const Vector& value)> derivative;
    // Coordinates that typed surfaces take, by the number of their UAV. A texel's are bytes of its element.
    std::map<uint32_t, uint32_t> coordinates;
    // Buffers in which atomic operations name a structure, and a byte within it.
    std::set<std::pair<ILRegister, uint32_t>> structured;
    // Where a buffer has the counter beside its data.
    static Register CounterOf(uint32_t uav) { return {ILRegister::UAV, uav, ~0u}; }
    // For rewrites that are free to: results that are 0 come without their sign.
    bool keepsSignOfZero = true;
    bool hasShortIntegers = false; // others take all 32 bits where a program asks for 16
    bool hasSignedShorts = false;  // where it does, nothing reads a negative integer as one without a sign

    // Temporaries begin without a value, but for those in `registers`, and what follows from a missing value
    // is missing, too. A program whose way or whose accesses would depend on one counts as inexact there.
    bool hasMissing = false;
    uint32_t MissingIn(const Register& reg) const; // a bit for each channel

    std::vector<uint32_t> printed; // of each print the first number

    // The place of the first instruction whose result had to be rounded, or was no number. Without one, the
    // order in which a compiler computes sums makes no difference.
    std::optional<uint32_t> inexact;

    // A line for each thing that leaves the thread, then the outputs: "o0 3F800000 00000000 ...".
    std::string Run();

private:
    // Where the parts of an instruction's construct stand.
    struct Place
    {
        uint32_t end = 0;                 // of the construct, or of the one that a break leaves
        uint32_t next = 0;                // the else of an if, or its end; the begin of a loop
        std::vector<uint32_t> cases = {}; // of a switch
    };

    void Append(CShaderInstructionList* program);
    void FindPlaces();
    void Step();
    bool StepFlow(const CShaderInstruction& il);
    bool StepMemory(const CShaderInstruction& il);
    Register ChangedPlace(const CShaderInstruction& il, const Register& buffer) const;
    void StepAtomic(const CShaderInstruction& il, const ILAtomicOperation& operation);
    bool StepPointer(const CShaderInstruction& il);
    void StepOperation(const CShaderInstruction& il);
    void NoteRounding() { NoteInexact(at_ - 1); }
    void NoteInexact(uint32_t at);
    void NoteMissing(const CShaderInstruction& il, uint32_t destination, const Register& reg);
    void Compute(const CShaderInstruction& il, const ILWideOperation& operation,
                 const std::vector<Vector>& sources);

    bool Passes(const CShaderInstruction& il) const;
    bool Compares(const CShaderInstruction& il);
    bool CountsOn(const CShaderInstruction& loop) const;
    void Call(ILOpcode label, uint32_t number);
    void Jump(uint32_t to) { at_ = to; }

    Register Locate(const CShaderInstruction& il, uint32_t source) const;
    Register LocateDestination(const CShaderInstruction& il, uint32_t destination) const;
    Vector Load(const Register& reg) const;
    uint32_t ReadAddress(const SShaderSourceRegisterToken& token, int32_t offset) const;
    uint32_t ReadUnmodified(const CShaderInstruction& il, uint32_t source, uint32_t channel) const;
    uint32_t ReadChannel(const CShaderInstruction& il, uint32_t source, uint32_t channel) const;
    Vector Read(const CShaderInstruction& il, uint32_t source) const;
    Vector ReadNumbers(const CShaderInstruction& il, uint32_t source); // which may be rounded to 16 bits
    bool Runs(const CShaderInstruction& il, uint32_t channel) const;
    void Write(const CShaderInstruction& il, uint32_t destination, const Vector& value, bool isFloat,
               bool isWide = false);
    void WriteTo(const Register& reg, const CShaderInstruction& il, uint32_t destination, const Vector& value,
                 bool isFloat, bool isWide);
    Register TexelAt(const CShaderInstruction& il, ILRegister kind, uint32_t number) const;
    static Register DwordAt(uint32_t address);
    Register MemoryAt(const CShaderInstruction& il, ILRegister kind, uint32_t number, uint32_t& byte) const;

    uint32_t NumberFor(const Register& reg, uint32_t channel) const;
    void Log(const std::string& what, const Vector& value, uint32_t mask = 0xF);
    void LogOutputs();
    void Fail(const CShaderInstruction* il, const char* why);

    const CPushedConstantTable* pushed_ = nullptr;
    std::vector<const CShaderInstruction*> code_; // a null one ends each function
    std::vector<Place> places_;
    std::map<std::pair<ILOpcode, uint32_t>, uint32_t> labels_;
    std::vector<uint32_t> calls_;
    std::map<Register, uint32_t> missing_;  // of those that were written
    mutable uint32_t missingRead_ = 0;      // channels that the instruction has read of them
    mutable bool dependsOnMissing_ = false; // where it reads or writes, or whether it runs
    bool goesByChannel_ = false;            // each result depends on its own channel
    uint32_t at_ = 0;
    bool ended_ = false;
    std::string log_;
};

// Rewrites may change whether a zero is negative.
std::string Behaviour(SShaderILState& program, uint32_t seed = 1);

// What operations compute. Single channels, then those that look at all of them.
struct ILLane
{
    uint32_t s[CShaderInstruction::kInlineSources] = {};
    ILComparison comparison = ILComparison::None;
    ILTest test = ILTest::None;
};
struct ILOperation
{
    ILOpcode opcode;
    // Writes the results of one channel.
    void (*run)(const ILLane& lane, uint32_t (&results)[2]);
    bool isFloat = false;
    ILData reads = ILData::None; // what it takes its sources for; none where that makes no difference
};
struct ILVectorOperation
{
    ILOpcode opcode;
    ILInterpreter::Vector (*run)(const std::vector<ILInterpreter::Vector>& sources);
};
// Of 64-bit values, of which a register has two. Those of 32 bits lie in components x and y.
struct ILWideOperation
{
    ILOpcode opcode;
    ILData gives;
    uint64_t (*run)(const uint64_t (&s)[3], ILComparison comparison);
};
struct ILAtomicOperation
{
    // Without a result, with one, on a single sample, and through a pointer.
    ILOpcode opcodes[4];
    uint32_t (*run)(uint32_t old, uint32_t a, uint32_t b);
    bool returnsNew = false; // or what was there before
};
const ILOperation* FindILOperation(ILOpcode opcode);
const ILWideOperation* FindILWideOperation(ILOpcode opcode);
const ILVectorOperation* FindILVectorOperation(ILOpcode opcode);
const ILAtomicOperation* FindILAtomicOperation(ILOpcode opcode);
bool ILCompare(ILComparison comparison, ILData data, uint32_t a, uint32_t b);

} // namespace OXA::TestTools
