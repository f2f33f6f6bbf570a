// Random programs of Direct3D 10 and 11, and what they do: each statement comes with a step of an interpreter
// that works on all lanes at once, as threads do.
//
// Registers 0 to 2 hold floats, which stay exact however their operations are ordered, registers 3 to 5
// integers, registers 12 and 13 floats that 16 bits hold, and registers 17 to 20 doubles and integers of 16
// bits. The last ones have no value until some branch, round or call gives them one. A statement may be left
// out, so that a failing test can look for the smallest program that fails.
#pragma once

#include "client_types.h"
#include "frontend/bytecode_program.h"
#include "shared/kernel/shared_units.h"
#include "shared/many_values.h"
#include "shared/repeated_draws.h"

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

namespace OXA::TestTools {

using Dwords = std::array<uint32_t, 4>;

constexpr uint32_t kRandomTemps = 30, kRandomArray = 40, kSecondArray = 10, kRandomOutputs = 3;

// What a program never wrote may be anything. No program computes this number.
constexpr uint32_t kUnwritten = 0x7FE1B0A7;

struct LaneVertex // that a geometry program has emitted
{
    std::array<Dwords, kRandomOutputs> outputs;
    uint32_t stream = 0;
    bool isLast = false; // of its strip
};

struct LaneState
{
    std::array<Dwords, kRandomTemps> temps{};
    std::array<Dwords, kRandomArray> array{};
    std::array<Dwords, kSecondArray> secondArray{};
    std::array<Dwords, kRandomOutputs> outputs{};
    std::map<uint32_t, uint32_t> memory;         // by address
    std::array<std::array<float, 4>, 2> moves{}; // of the last sample's place, along x and along y
    uint32_t counted = 0;
    std::vector<LaneVertex> vertices;
    // The least integer has no negative, and compilers may compute with the true number.
    mutable bool isUncertain = false;
};

using LaneMask = uint32_t;
struct LanesState
{
    std::array<LaneState, 32> lanes;
    LaneMask broken = 0; // until the end of the innermost loop or switch
    LaneMask continued = 0;
    LaneMask returned = 0;
    LaneMask discarded = 0; // or not covered from the start: they run on, but memory doesn't know them

    LaneMask GoingOn(LaneMask lanes) const { return lanes & ~(broken | continued | returned); }
};

using LaneStep = std::function<void(LanesState&, LaneMask)>;

template <class Visit>
void ForEachLane(LaneMask lanes, Visit visit)
{
    for (uint32_t lane = 0; lane < 32; ++lane)
        if (lanes >> lane & 1)
            visit(lane);
}

class RandomBytecode;
struct RegisterRange;

// A float among the inputs of a stage.
struct StageFloat
{
    TokenList operand;
    std::function<float(const LaneState&)> value;
};

struct RandomBytecodeSetup
{
    bool hasMany = false;   // values around all statements, see ManyValues
    bool hasQuads = false;  // lanes have neighbours, and may be discarded
    bool hasMemory = false; // views with some dwords for each lane
    bool hasGroupMemory = false;
    uint32_t groupLanes = 0;   // that wait for each other
    uint32_t elementSlots = 4; // dwords of an element in the memory of the group: a power of two
    bool hasCounters = false;  // of a view
    bool tellsMapping = false; // of textures, as the last chips do
    uint32_t ownConstants = 0; // vectors, at least kRows if any
    bool hasFunctions = true;
    bool isRecursive = false; // functions call each other and themselves
    bool hasMethods = false;  // functions are called through an interface; see kMethods
    // Of a program with several parts, which all call them. They stand behind the last part.
    std::vector<std::shared_ptr<LaneStep>>* sharedFunctions = nullptr;
    bool isLastPart = true;
    uint32_t firstStatement = 0; // of a program with several parts
    uint32_t firstOutput = 0, outputs = kRandomOutputs;
    bool hasOutputs = true;      // others keep them in temporaries, from kOutputTemps on
    bool indexesOutputs = false; // three, whose range is declared
    // Writes one that only the stage has, which then is one of so many.
    std::function<LaneStep(RandomBytecode&, BytecodeProgram&)> ownStatement = {};
    uint32_t ownShare = 4;
    // Any of them, which levels of textures are read from where it stands.
    std::function<StageFloat(RandomBytecode&)> input = {};
    // What the stage does with the outputs in the end.
    std::function<void(BytecodeProgram&)> writeEnd = [](BytecodeProgram&) {};
};

class RandomBytecode
{
public:
    RandomBytecode(uint32_t seed, const std::set<uint32_t>& leftOut, const RandomBytecodeSetup& setup)
        : seed(seed), random_(seed), leftOut_(leftOut), setup_(setup), hasDoubles_(seed % 5 == 3),
          elements_(ArrayOf(setup.sharedFunctions ? seed / kPhaseSeeds : seed).known),
          togetherFunctions_(TogetherFunctions(seed, setup))
    {
    }
    const uint32_t seed;

    static constexpr uint32_t kTexture = 2, kTextures = 11, kBuffers = 2, kSampler = 2, kRows = 8;
    static constexpr uint32_t kView = 1, kElementView = 2, kTexelView = 4, kPlaneView = 7;
    // Programs of model 5.1 choose among more of them.
    static constexpr uint32_t kFirstChosen = 20, kMostChosen = 4, kChosenView = 5, kConstantBuffers = 3,
                              kSamplers = 8;
    static constexpr uint32_t kFirstCount = 100000, kMostExchanging = 512;
    static constexpr uint32_t kSlots = 4; // dwords of each memory for each lane
    static constexpr uint32_t kOutputTemps = 14;
    static constexpr uint32_t kPhaseSeeds = 16; // of a program whose phases share functions
    // Four interfaces in an array and two behind it, which may share tables. The last one always leads to the
    // second function, so that the first one may call it.
    static void DeclareInterfaces(BytecodeProgram& program, uint32_t choice);
    // That the client binds to each interface, before a kernel with methods runs. The last two have the
    // second function, too.
    static constexpr std::array<uint32_t, 6> kTables = {0, 1, 1, 0, 5, 6};
    static Dwords ConstantOf(uint32_t row, uint32_t buffer = 0);
    static TokenList RowOf(BytecodeProgram& program, const Index& row,
                           uint8_t swizzle = SShaderSwizzle::XYZW);
    // One of each shape, from the given place on.
    static void BindTextures(std::map<uint32_t, Texture>& textures, uint32_t first, RenderCoreFamily family);
    // Beside them, one with elements and one without. FamD has both bound alike.
    static void BindBuffers(std::map<uint32_t, Surface>& surfaces, RenderCoreFamily family);

    // What programs write for each lane.
    static void BindViews(std::map<uint32_t, Surface>& surfaces, uint32_t lanes, RenderCoreFamily family);
    static void CompareViews(const std::map<uint32_t, Surface>& surfaces, const LaneState& lane,
                             uint32_t number, bool writes, std::ostream& fault);

    static void DeclareViews(BytecodeProgram& program);
    static void DeclareGroupMemory(BytecodeProgram& program, uint32_t lanes, uint32_t elementSlots);
    // Behind the stage's own declarations; the latter for each part of a program.
    static void DeclareResources(BytecodeProgram& program, uint32_t ownConstants = 0);
    static void DeclareTemporaries(BytecodeProgram& program, uint32_t seed);
    static ManyValues ManyValuesOf(uint32_t seed);
    // Component w of temporary 6 has the number of the lane, and the others are free for the stage. Answers
    // what the statements do.
    LaneStep Write(BytecodeProgram& program, uint32_t statements);
    // The number behind the last one.
    uint32_t Statements() const { return setup_.firstStatement + statements_; }
    const RandomBytecodeSetup& Setup() const { return setup_; }
    bool CallsMethods() const { return callsMethods_; }
    bool UsesCounters() const { return usesCounters_; }
    uint32_t Below(uint32_t count) { return random_.Below(count); }

    // --- For statements of the stage
    static constexpr uint32_t kScratch = 7;
    uint32_t AnyFloat() { return Below(kNumbers); }
    uint32_t AnyInteger() { return kFirstInteger + Below(kNumbers); }
    // What the lane computes for a register.
    LaneStep Store(uint32_t reg, uint32_t mask, std::function<Dwords(const LaneState&)> compute);
    // The same of a float that may have become any number, in the scratch register.
    LaneStep Bounded(uint32_t reg, uint32_t mask, std::function<Dwords(const LaneState&)> compute);

private:
    static constexpr uint32_t kFirstInteger = 3, kNumbers = 3; // of each sort of register
    static constexpr uint32_t kMappingStatus = 22;
    static constexpr uint32_t kCallsLeft = 24; // of functions that lead back to themselves
    static constexpr uint32_t kDepth = 3, kFunctions = 2;
    // Without a value at first: one for the main program and for each function, and one that is also read
    // where nobody knows. The next register, which all share, tells in a component for each which have one.
    static constexpr uint32_t kFirstKept = 25, kUnsure = kFirstKept + kFunctions + 1, kTold = kUnsure + 1;
    static constexpr uint32_t kIfNotZero = 1 << 18; // of a condition

    struct ArraySize
    {
        uint32_t declared;
        uint32_t known; // of these, from the first on
    };
    static ArraySize ArrayOf(uint32_t seed);

    struct Source
    {
        TokenList token;
        std::function<Dwords(const LaneState&)> read;
    };

    struct IndexPlace
    {
        TokenList written, read;
    };

    IndexPlace PlaceOfIndex(uint32_t channel);
    struct ChosenElement
    {
        Index place;
        uint32_t array;
        std::function<uint32_t(const LaneState&)> number;

        TokenList Operand(uint32_t selection) const
        {
            return Element(OperandType::IndexableTemp, array, place, selection);
        }
        template <class Lane>
        auto& In(Lane& lane) const
        {
            return array == 0 ? lane.array[number(lane)] : lane.secondArray[number(lane)];
        }
    };
    ChosenElement ChooseElement(uint32_t channel);
    // A register of a range that lanes choose, together or on their own.
    struct ChosenRegister
    {
        TokenList token;
        std::function<uint32_t(const LaneState&)> place; // in the range
    };
    ChosenRegister ChooseRegister(const RegisterRange& range, uint32_t selection, const TokenList& row = {});
    bool MayChoose();
    TokenList RowOf(const Index& row, uint8_t swizzle) { return RowOf(*program_, row, swizzle); }
    Source Float(bool isExact = false);
    TokenList OutputAt(uint32_t number, uint32_t mask) const;
    // One operand of an instruction may choose a row of constants, and arithmetic may negate them.
    Source Integer(bool mayChoose = false, bool mayNegate = false);
    TokenList Condition(std::function<bool(const LaneState&)>& isMet, uint32_t& test,
                        bool isSameForAll = false);
    TokenList JoinedCondition(std::function<bool(const LaneState&)>& isMet, bool wantsZero);

    LaneStep Block(uint32_t depth, uint32_t statements);
    LaneStep Statement(uint32_t depth);
    LaneStep BoundedHalf(uint32_t half, uint32_t mask, std::function<Dwords(const LaneState&)> compute);
    LaneStep Rounded(uint32_t reg, uint32_t mask, std::function<Dwords(const LaneState&)> compute);
    LaneStep FloatOperation();
    LaneStep MathOperation();
    LaneStep Division();
    LaneStep IntegerOperation();
    LaneStep HalfOperation();
    LaneStep ShortOperation();
    LaneStep DoubleOperation();
    LaneStep ConvertHalves();
    LaneStep InsertBits();
    LaneStep Swap();
    LaneStep KeepValue();
    LaneStep ComputeUnsure();
    void BeginNumbers();
    static void BeginNumbers(LaneState& lane);
    // Of one instruction, in registers of their own or in parts of one. Nobody may want them.
    struct TwoResults
    {
        std::array<uint32_t, 2> registers, masks;

        TokenList Operand(uint32_t result) const;
        void Write(LaneState& lane, uint32_t channel, const std::array<uint32_t, 2>& values) const;
    };
    TwoResults ChooseResults();
    LaneStep PairOperation();
    LaneStep DotProduct();
    LaneStep Comparison();
    LaneStep Choice();
    LaneStep Conversion();
    LaneStep Derivative();
    std::array<int, 3> TexelOffsets(uint32_t directions);
    TokenList TextureAt(uint32_t number, uint8_t swizzle, InstructionOptions& options,
                        std::function<uint32_t(const LaneState&)>& chosen);
    TokenList ConstantNumber(uint32_t number);
    Index CommonIndex(uint32_t channel, uint32_t number);
    LaneStep Sample(bool hasNeighbours);
    LaneStep LoadTexel();
    LaneStep AskTexture();
    LaneStep ReadBuffer();
    LaneStep Array();
    LaneStep Count();
    LaneStep Exchange();
    bool MayTellMapping(std::vector<TokenList>& operands);
    LaneStep CheckMapping();
    static LaneStep Behind(LaneStep first, LaneStep second)
    {
        return [=](LanesState& state, LaneMask lanes) {
            first(state, lanes);
            second(state, lanes);
        };
    }
    LaneStep AddInLoop();
    LaneStep Memory(uint32_t depth);
    // Whose dwords each lane reaches. Those of others lie between barriers.
    enum class Reach
    {
        Own,
        Neighbour,
        Chosen, // by a register; several lanes may choose the same
        Counted // each one's by one lane, which finds it with the counter of a view
    };
    struct Owner
    {
        TokenList lane;
        std::function<uint32_t(const LaneState&, uint32_t lane)> number;
    };
    Owner FindOwner(Reach reach);
    LaneStep AccessMemory(Reach reach = Reach::Own);
    LaneStep AccessMemory(uint32_t memory, Reach reach, const Owner& owner, bool mostlyLoads);
    LaneStep AccessTogether();
    // Neighbours that reach each other: a power of two.
    uint32_t Neighbours() const { return std::min(setup_.groupLanes & (0 - setup_.groupLanes), 32u); }
    // All lanes come to these statements.
    bool AreTogether(uint32_t depth) const { return depth == togetherDepth_ && !mayBeAlone_; }
    // Which run as well, and know the same of each value.
    bool HasNeighbours(uint32_t depth) const { return setup_.hasQuads && AreTogether(depth); }
    bool MayWait(uint32_t depth) const { return Neighbours() > 1 && AreTogether(depth); }
    // In a loop or branch that nobody may leave before the others.
    bool MustStay() const { return togetherDepth_ != firstDepth_ && !isInSwitch_; }
    LaneStep Output();
    LaneStep StoreOutput(uint32_t output, uint32_t mask, std::function<Dwords(const LaneState&)> compute);
    LaneStep LoadNumber(uint32_t reg, uint32_t mask);
    std::pair<LaneStep, LaneStep> ComputeOrLoad();
    LaneStep If(uint32_t depth);
    LaneStep Switch(uint32_t depth);
    LaneStep Loop(uint32_t depth);
    LaneStep Jump();
    LaneStep Leave(uint32_t depth);
    // Functions call those behind them, and some programs have all call each other.
    bool MayCall() const
    {
        return setup_.hasFunctions && (firstCallable_ < kFunctions || setup_.isRecursive);
    }
    // Of a loop in so many others. The second function has its own, as loops of the first one call it.
    static uint32_t Counter(uint32_t loops) { return loops < 2 * kDepth ? 8 + loops : 23; }
    static uint32_t TogetherFunctions(uint32_t seed, const RandomBytecodeSetup& setup);
    bool MayCall(uint32_t function, uint32_t depth) const
    {
        return (togetherFunctions_ >> function & 1) == 0 || AreTogether(depth);
    }
    LaneStep Call(uint32_t depth);
    LaneStep CallTwice(uint32_t depth);
    LaneStep CallThroughInterface();

    RepeatedDraws random_;
    const std::set<uint32_t>& leftOut_;
    const RandomBytecodeSetup& setup_;
    const bool hasDoubles_;            // which cost much
    const uint32_t elements_;          // of the array
    const uint32_t togetherFunctions_; // a bit for each that all lanes call or none
    // Functions that all parts call know those of none.
    bool HasDoubles() const { return hasDoubles_ && !(isInFunction_ && setup_.sharedFunctions); }
    BytecodeProgram* program_ = nullptr;
    uint32_t statements_ = 0;
    uint32_t loops_ = 0;      // around the statement
    bool isInSwitch_ = false; // more closely than in a loop
    bool mayContinue_ = true; // the loop, which counts or ends behind its body otherwise
    bool mayBeAlone_ = false; // some lanes have returned, or called a function without the others
    uint32_t firstDepth_ = 0; // of the statements of the program, or of a function
    // Of those that all lanes come to; deeper loops there are left at their end.
    uint32_t togetherDepth_ = 0;
    bool isInFunction_ = false;
    uint32_t firstCallable_ = 0;
    bool callsMethods_ = false;
    bool usesCounters_ = false;
    bool mappingIsTold_ = false;
    std::vector<std::shared_ptr<LaneStep>> functions_; // written behind the program
};

} // namespace OXA::TestTools
