// Makes vertex programs at random. They end, and index their arrays within bounds.
#pragma once

#include "semantic/registers_without_value.h"
#include "shared/draws.h"
#include "shared/il_interpreter.h"
#include "shared/statement_text.h"

#include <string>
#include <vector>

namespace OXA::TestTools {

// What a program computes with: of each kind of register, some hold floats, some integers and some pairs of
// 64-bit floats.
enum class Numbers : uint8_t
{
    Floats,
    Integers,
    Doubles,
};
constexpr uint32_t kFirstInteger = 4;
constexpr uint32_t kFirstDouble = 7;
constexpr uint32_t kIndexRegister = 20; // constant and input whose components are 0 or 1

struct Operation
{
    ILOpcode opcode;
    Numbers gives;
    uint32_t steps = 0;       // floats that a result may be away from the exact one
    float low = -4, high = 4; // of the floats that it reads
};
extern const std::vector<Operation> kOperations;
// As some random programs have it; null for operations that none makes.
const Operation* FindMadeOperation(ILOpcode opcode);

// Integers of 64 bits, on the scalar path.
enum class Longs : uint8_t
{
    None,
    Sums, // and comparisons: all that the first generations have
    All,
};

class ProgramGenerator : Draws
{
public:
    explicit ProgramGenerator(uint32_t seed, bool hasHalves = false, Longs longs = Longs::None,
                              bool hasSmall = false)
        : Draws(seed), hasHalves_(hasHalves), longs_(longs), hasSmall_(hasSmall)
    {
    }

    std::vector<StatementText> Program();
    // Without flow.
    std::vector<StatementText> Operations(uint32_t count);
    // Pixels that look at their neighbours, or of which some are discarded.
    std::vector<StatementText> PixelProgram();
    // Some of whose values come from textures. Pixels may be discarded, too.
    std::vector<StatementText> SamplingProgram(bool isPixel = false);
    // With loops that many ways lead out of, or into their next round.
    std::vector<StatementText> CrowdedProgram();
    // That jump anywhere, into blocks and loops as well.
    std::vector<StatementText> JumpingProgram();
    // The main program may end early.
    void LetMainReturn() { mainReturns_ = true; }
    // Some variables have no value until a round or a call leaves one, see RegistersWithoutValue.
    void KeepValues() { keepsValues_ = true; }
    // Some programs have more values at a time than registers, see ManyValues. They keep some, too.
    void HaveMany() { hasMany_ = keepsValues_ = true; }
    // Of which only the hardware tells what becomes.
    void SaturateIntegers() { saturatesIntegers_ = true; }
    // With any operands that it may have.
    std::string Instruction(const Operation& operation);

private:
    bool TakesPredicate(uint32_t in = 2) { return Chance(in) && hasPredicates_; }
    std::string Components(uint32_t most);
    std::string Temporary(Numbers numbers);
    std::string WideComponents();
    std::string Source(ILData data, const Operation& operation);
    std::string PrecisionOf(ILData data, Numbers numbers);
    std::string Constant(Numbers numbers);
    // That an index chooses.
    std::string Element(Numbers numbers, bool isRead);

    std::string Condition(const std::string& jump);
    // What is around a statement, and so how it may leave that.
    enum class Around : uint8_t
    {
        Nothing,
        Breaks, // a switch, or a loop that counts at the end of its rounds
        Loop,   // may go on with the next round, too
    };
    std::vector<StatementText> Block(uint32_t depth, Around around = Around::Nothing);
    StatementText Operate();
    std::string Idiom();
    std::string MeetAgain(const std::string& written);
    StatementText Choose();
    StatementText Derive();
    StatementText Access();
    std::vector<std::string> AskTexture();
    StatementText Sample();
    StatementText If(uint32_t depth, Around around);
    StatementText Chain(Around around);
    std::vector<StatementText> Ways(Around around);
    StatementText Switch(uint32_t depth, Around around);
    StatementText Loop(uint32_t depth);
    StatementText Jump(Around around);
    std::vector<StatementText> JumpingFunction();
    StatementText JumpTarget();
    StatementText GoTo(bool always);
    std::string TakeTurn() const;
    StatementText Call();
    StatementText Keep();
    void BeginKept(std::vector<StatementText>& program) const;
    void AddMany(std::vector<StatementText>& program);
    StatementText Return();

    const bool hasHalves_; // 16 bits are enough for some floats
    const Longs longs_;
    const bool hasSmall_; // integers of 8 and 16 bits, which kernels have
    uint32_t depth_ = 0;
    static constexpr uint32_t kFirstCounter = 12, kDepth = 3;
    uint32_t firstCounter_ = kFirstCounter; // of the loops in this function, one for each depth
    bool hasArrays_ = false;
    bool hasPredicates_ = true; // without them, short branches become the compiler's own
    bool indexes_ = false;      // some operands of the operation
    bool hasChosenIndex_ = false;
    bool isPrecise_ = false; // whose results may be rounded
    bool discards_ = false;
    bool isCrowded_ = false;
    bool samples_ = false;
    bool hasNeighbours_ = false;            // from which levels follow
    std::vector<std::string> lastQuestion_; // to a texture
    bool mainReturns_ = false;
    bool keepsValues_ = false;
    bool hasMany_ = false;
    bool saturatesIntegers_ = false;
    std::string turns_; // what counts the jumps back that may still be taken
    uint32_t firstLabel_ = 0, nextLabel_ = 0, lastLabel_ = 0; // of the function
    uint32_t functions_ = 0;
    uint32_t firstFunction_ = 0; // that may be called
};

// What a register may hold for an operation that reads it.
ILInterpreter::Vector RandomValues(const Operation& operation, const ILInterpreter::Register& reg,
                                   const std::array<uint32_t, 2>& seeds);

} // namespace OXA::TestTools
