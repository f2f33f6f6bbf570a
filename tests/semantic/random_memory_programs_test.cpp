// Random programs that read, write and change memory, on both paths: buffers of each kind, texels and single
// samples. Each object has places of its own. A failure shows the smallest program that still fails, which
// then makes a good row of memory_test.cpp.
//
// PROGRAMS=5000 tests more of them, FIRST=300 begins with that one.
#include "semantic/memory_program.h"
#include "shared/failures.h"
#include "shared/random_programs.h"
#include "shared/repeated_draws.h"
#include "shared/statement_text.h"

#include <algorithm>

namespace OXA::TestTools {
namespace {

// Values are in r4 to r7.
constexpr char kBegin[] = R"(
    ShiftLeft r2 = r0, 4
    And r3 = r0, (1, 2, 4, 5)
    CompareInt.Equal p0 = r3, 0
    And r8 = r0, (7, 8, 16, 0)
    ShiftRightLogical r8 = r8, (0, 3, 4, 0)
    And r9 = r0, (3, 4, 8, 0)
    ShiftRightLogical r9 = r9, (0, 2, 3, 0)
    ShiftRightLogical r10 = r0, 4
    And r12 = r0, 0
    And r13 = r0, (7, 24, 0, 0)
    ShiftRightLogical r13 = r13, (0, 3, 0, 0)
    MultiplyAddInt r4 = r0, (77, 1234567, 3, 99999), 5
    MultiplyAddInt r5 = r0, 16777619, (1, 2, 3, 4)
    ExclusiveOr r6 = r4.yzwx, r5
    Move r7 = r0
)";
// Folds r4 to r7 into r1. Exclusive or and addition can both be undone, so a wrong value in a
// single channel of one of them changes r1. Different swizzles bring different channels together.
constexpr char kEnd[] = R"(
    ExclusiveOr r1 = r4, r5.yzwx
    AddInt r1 = r1, r6
    ExclusiveOr r1 = r1, r7.wzyx)";

// Where an object finds its texel. For r0 = 29, r13 is (5, 3) and 5 + 8 * 3 = 29; r8 is (5, 1, 1)
// and 5 + 8 + 16 = 29; r9 is (1, 1, 1) with sample 1, and 1 + 4 + 8 + 16 = 29.
struct TexelPlace
{
    const char* name;
    const char* place;
    // Null for surfaces without samples. Otherwise it begins with its comma, so it can be appended
    // to the end of a statement as it is.
    const char* sample = nullptr;
};
constexpr TexelPlace kTexels[] = {
    {"u3", "r0"}, {"u4", "r13"}, {"u5", "r8"}, {"u6", "r8", ", r10.x"}, {"u7", "r9", ", r10.y"},
    {"u8", "r0"}, {"u9", "r13"}, {"u10", "r8"}};

// Vertices have no memory of a group, and on FamA they write none.
enum class Reach
{
    // Loads only: the generator then makes raw loads of texel, atomic and synchronising
    // statements, and never picks a store.
    Constants,
    Buffers,
    Group,
};
Reach ReachOf(RenderCoreFamily family, uint32_t channels)
{
    return channels != NumberedObjects::kVertices ? Reach::Group
           : family == RenderCoreFamily::FamA     ? Reach::Constants
                                                  : Reach::Buffers;
}

// Draws statements from a seed. They write only r4 to r7 and the scratch registers r11 and r12, so
// the places and conditions that kBegin computes hold to the end and each object keeps to its own
// memory.
class Generator
{
public:
    // A group stride of 0 makes g0 raw memory. Any other value is the size in bytes of its
    // structures, and then only the structured statements use it.
    Generator(uint32_t seed, Reach reach, uint32_t groupStride, bool comparesFloats)
        : random_(seed), reach_(reach), groupStride_(groupStride), comparesFloats_(comparesFloats)
    {
    }

    // The depth says how many more levels of loops and branches may be nested. At 0 Next draws
    // neither, which ends the recursion.
    std::vector<StatementText> Block(uint32_t depth, uint32_t length)
    {
        std::vector<StatementText> block;
        while (block.size() < length)
            block.push_back(Next(depth));
        return block;
    }

private:
    uint32_t Below(uint32_t count) { return random_.Below(count); }
    bool Chance(uint32_t in = 2) { return Below(in) == 0; }
    template <size_t N>
    std::string OneOf(const char* const (&texts)[N])
    {
        return texts[Below(N)];
    }

    std::string Value() { return "r" + std::to_string(4 + Below(4)); }
    std::string Component() { return std::string(".") + "xyzw"[Below(4)]; }
    // Of memory that has some dwords there.
    std::string Swizzle(uint32_t dwords = 4)
    {
        std::string text = ".";
        for (uint32_t i = 0; i < 4; ++i)
            text += "xyzw"[Below(dwords)];
        return dwords == 4 && Chance() ? "" : text;
    }
    std::string Result()
    {
        std::string mask;
        for (uint32_t c = 0; c < 4; ++c)
            if (Chance())
                mask += "xyzw"[c];
        return Value() + (mask.empty() ? "" : "." + mask);
    }
    // A mask that begins at x without gaps: for 3 dwords it is .x, .xy or .xyz.
    std::string Written(uint32_t dwords) { return "." + std::string("xyzw").substr(0, 1 + Below(dwords)); }
    std::string Predicate()
    {
        return Chance(4) ? std::string(Chance() ? "(p0" : "(!p0") + (Chance() ? Component() : "") + ") " : "";
    }
    // r12.x is 0 from kBegin and no loop counts in it, so u0[r12.x+1] is u1 again, reached through
    // an index known only at run time.
    std::string Buffer(const std::string& name) { return name == "u1" && Chance(4) ? "u0[r12.x+1]" : name; }

    StatementText Next(uint32_t depth)
    {
        random_.Begin();
        // Kinds 9 and 10 contain blocks of their own and are drawn only while some depth is left.
        const uint32_t kind = Below(depth == 0 ? 9 : 11);
        const StatementText statement =
            Make(kind >= 5 && kind <= 8 && reach_ == Reach::Constants ? 2 : kind, depth);
        if (kind > 1 && kind < 8)
            random_.Keep();
        return statement;
    }
    StatementText Make(uint32_t kind, uint32_t depth)
    {
        switch (kind) {
        case 0:
        case 1:
            return {OneOf({"AddInt ", "ExclusiveOr ", "And ", "MaximumInt "}) + Result() + " = " + Value() +
                    Swizzle() + ", " + Value() + Swizzle()};
        case 2:
        case 3:
            return Raw();
        case 4:
            return Structured();
        case 5:
        case 6:
            return Texel();
        case 7:
            return Atomic();
        case 8:
            return {OneOf({"Synchronise.allUavs", "Synchronise.fence"})};
        case 9:
            return Loop(depth);
        default:
            // r3 holds different bits of r0, so objects part ways here. The second block may be
            // empty.
            return {"If.NonZero r3" + Component(), Block(depth - 1, 1 + Below(3)), "Else",
                    Block(depth - 1, Below(3)), "EndIf"};
        }
    }

    // Some objects go round it more often than others.
    StatementText Loop(uint32_t depth)
    {
        const auto exit = [this]() -> std::string {
            return Chance() ? ""
                            : OneOf({"Break", "Continue"}) + "Conditional.NonZero r3" + Component() + "\n";
        };
        // Depth 2 counts in r12.z and depth 1 in r12.y, so a nested loop doesn't disturb the one
        // around it. No loop is made at depth 0, which leaves r12.x alone. The And gives 0 to 3
        // rounds depending on the object.
        const std::string counter = std::string("r12.") + "xyz"[depth],
                          rounds = Chance() ? "And " + counter + " = r0.x, 3" : "Move " + counter + " = 2",
                          countDown = "AddInt " + counter + " = " + counter + ", -1\n";
        // The counter goes down before either exit, so a Continue can't skip the step and loop
        // forever. Testing for zero at the top lets an object with no rounds leave at once.
        return {rounds + "\nLoop\nBreakConditional.Zero " + counter + "\n" + countDown + exit(),
                Block(depth - 1, 1 + Below(4)),
                {},
                {},
                exit() + "EndLoop"};
    }

    // What a counter chooses, in a loop or behind it.
    std::string Round(const std::string& factor, uint32_t first)
    {
        // A first of 0 stands for the object's own place in r2. With factor 4 and a counter of 2,
        // r11 is r2 + 8, the third of the object's four dwords.
        return "MultiplyAddInt r11 = r12." + std::string(1, "yz"[Below(2)]) + ", " + factor + ", " +
               (first != 0 ? std::to_string(first) : "r2") + "\n";
    }

    // Of memory that nobody writes.
    StatementText Common()
    {
        // Runs from 4 to 160 in steps of 4. It is never 0, which Round would take to mean r2.
        const uint32_t place = 4 + 4 * Below(40);
        const bool isFixed = Chance();
        return {(isFixed ? "" : Round(OneOf({"4", "8", "20"}), place)) + Predicate() + "LoadRaw " + Result() +
                " = " + (isFixed ? std::to_string(place) : "r11" + Component()) + ", " + OneOf({"t0", "t1"}) +
                Swizzle()};
    }

    StatementText Raw()
    {
        if (Chance(4))
            return Common();
        // The dwords behind the start limit the mask or swizzle: with first = 1 the place is r2 +
        // 4 and three dwords are left, so only x, y and z are used.
        uint32_t first = Below(4); // dword of the object's four
        std::string place = "r2" + Component(), before;
        if (Chance(4)) {
            before = Round("4", 0);
            place = "r11" + Component();
            // The counter is at most 3, so the place may already be the object's last dword, and
            // only one can be used without entering the next object's.
            first = 3; // and not more than one
        } else if (first != 0) {
            before = "AddInt r11 = r2, " + std::to_string(4 * first) + "\n";
            place = "r11" + Component();
        }
        const bool isShared = reach_ == Reach::Group && groupStride_ == 0 && Chance(4);
        if (reach_ == Reach::Constants)
            return {before + Predicate() + "LoadRaw " + Result() + " = " + place + ", " +
                    OneOf({"t0", "t1"}) + Swizzle(4 - first)};
        if (Chance())
            return {before + Predicate() + "StoreRaw " + (isShared ? "g0" : Buffer(OneOf({"u0", "u1"}))) +
                    Written(4 - first) + " = " + place + ", " + Value() + Swizzle()};
        return {before + Predicate() + "LoadRaw " + Result() + " = " + place + ", " +
                (isShared ? "g0" : Buffer(OneOf({"u0", "u1", "t0", "t1", "cb0"}))) + Swizzle(4 - first)};
    }

    StatementText Structured()
    {
        const bool isWritten = reach_ != Reach::Constants && Chance(),
                   isShared = reach_ == Reach::Group && groupStride_ != 0 && Chance(),
                   isResource = reach_ == Reach::Constants || (!isWritten && !isShared && Chance());
        // A chosen place is one dword further for odd objects, so there must be a next dword and
        // left is one smaller. In u2 with first = 2 the offset is 8 or 12 bytes, and left is 5 - 2
        // - 1 = 2, which ends at the last dword.
        const uint32_t dwords = isShared     ? groupStride_ / 4
                                : isResource ? 6
                                             : 5,
                       first = Below(dwords), isChosen = first + 1 < dwords && Chance(3),
                       left = std::min(dwords - first - isChosen, 4u);
        const std::string memory = isShared     ? "g0"
                                   : isResource ? "t2"
                                                : "u2",
                          byte = std::to_string(4 * first),
                          before =
                              isChosen ? "And r11 = r0, 1\nMultiplyAddInt r11 = r11, 4, " + byte + "\n" : "",
                          place =
                              " = r0" + Component() + ", " + (isChosen ? "r11" + Component() : byte) + ", ";
        if (isWritten)
            return {before + Predicate() + "StoreStructured " + memory + Written(left) + place + Value() +
                    Swizzle()};
        return {before + Predicate() + "LoadStructured " + Result() + place + memory + Swizzle(left)};
    }

    StatementText Texel()
    {
        const TexelPlace& surface = kTexels[Below(std::size(kTexels))];
        const std::string kind = surface.sample ? "UavMultisample " : "UavTyped ",
                          place = std::string(" = ") + surface.place + ", ",
                          sample = surface.sample ? surface.sample : "";
        // The store has no mask, so a predicate on it names one channel, which decides for the
        // whole texel.
        if (Chance())
            return {(Chance() ? "" : "(p0" + Component() + ") ") + "Store" + kind + surface.name + place +
                    Value() + Swizzle() + sample};
        return {Predicate() + "Load" + kind + Result() + place + surface.name + Swizzle() + sample};
    }

    // Of a single sample, always with a result.
    StatementText AtomicOfSample()
    {
        const TexelPlace& surface =
            *std::ranges::find(kTexels, std::string_view(Chance() ? "u6" : "u7"), &TexelPlace::name);
        // CompareExchange is the only name here that begins with C, and the only one that takes a
        // second value.
        const std::string name = OneOf({"And ", "Or ", "ExclusiveOr ", "Add ", "MaximumInt ", "MinimumInt ",
                                        "MaximumUInt ", "MinimumUInt ", "Exchange ", "CompareExchange "}),
                          other = name[0] == 'C' ? ", " + Value() + Component() : "";
        return {Predicate() + "AtomicMultisample" + name + Value() + Component() + ", " + surface.name +
                " = " + surface.place + ", " + Value() + Component() + other + surface.sample};
    }

    StatementText AtomicOfFloats()
    {
        constexpr char kFive[] = "1084227584";
        const std::string number = Chance() ? kFive : Value() + Component(),
                          place = OneOf({"u0", "u1"}) + std::string(" = r2, ") + number;
        return {Predicate() + (Chance(3) ? "AtomicFloatCompareStore " + place + ", " + Value() + Component()
                                         : OneOf({"AtomicFloatFirst ", "AtomicFloatSecond "}) + place)};
    }

    StatementText Atomic()
    {
        if (Chance(6))
            return AtomicOfSample();
        if (comparesFloats_ && Chance(6))
            return AtomicOfFloats();
        // Raw buffers take the byte offset in r2. The structured u2 needs an index and an offset
        // in r11, and typed surfaces get their coordinates from kTexels. u6 and u7 are absent
        // because their atomics also need a sample.
        std::string place = " = r2, ",
                    memory = OneOf({"u0", "u1", "u2", "u3", "u4", "u5", "u8", "u9", "u10"}), before;
        if (memory == "u2") {
            // One of the five dwords of the object's structure, at byte 0 to 16.
            before = "Move r11 = r0\nMove r11.y = " + std::to_string(4 * Below(5)) + "\n";
            place = " = r11, ";
        }
        for (const TexelPlace& texels : kTexels)
            if (memory == texels.name)
                place = std::string(" = ") + texels.place + ", ";
        const std::string operand = Value() + Component();
        if (Chance())
            return {before + Predicate() +
                    OneOf({"AtomicAnd ", "AtomicOr ", "AtomicExclusiveOr ", "AtomicAdd ", "AtomicMaximumInt ",
                           "AtomicMinimumUInt "}) +
                    memory + place + operand};
        if (Chance(4))
            return {before + Predicate() + "AtomicReturnCompareExchange " + Value() + Component() + ", " +
                    memory + place + operand + ", " + Value() + Component()};
        return {before + Predicate() +
                OneOf({"AtomicReturnAdd ", "AtomicReturnExchange ", "AtomicReturnMinimumInt ",
                       "AtomicReturnOr ", "AtomicReturnMaximumUInt "}) +
                Value() + Component() + ", " + memory + place + operand};
    }

    RepeatedDraws random_;
    const Reach reach_;
    const uint32_t groupStride_;
    const bool comparesFloats_; // in memory
};

struct Target
{
    RenderCoreFamily family;
    uint32_t channels;
    OPTIMIZER_LEVEL level;
    COMPILER_CLIENT_TYPE client;
    uint32_t groupStride;
};

// Returns an empty string if the program works, otherwise its whole text followed by the failures.
// It runs the program anew at each call.
std::string FaultOf(const std::vector<StatementText>& statements, const Target& target)
{
    const std::string text = kBegin + ToText(statements) + kEnd;
    const std::string fault = FailuresOf([&] {
        ExpectMemory({"random", text.c_str(), target.groupStride}, target.family, target.channels,
                     target.level, target.client);
    });
    return fault.empty() ? "" : text + "\n" + fault;
}

TEST(RandomMemoryPrograms, DoWhatTheySay)
{
    ExpectNoFaults(60, [](uint32_t seed) -> std::string {
        // One seed is tried on all families and channel counts, but the program can differ between
        // them, since the reach and the use of float atomics influence what is drawn.
        for (const RenderCoreFamily family : kFamilies)
            for (const uint32_t channels : {NumberedObjects::kVertices, 8u, 16u, 32u}) {
                // The stride is 0 for half of the seeds and otherwise 16, 20 or 24: seed 6 gives 1
                // * (16 + 1 * 4) = 20, seed 4 gives 0.
                const Target target{family, channels, static_cast<OPTIMIZER_LEVEL>(seed % 3),
                                    seed % 2 ? COMPILER_CLIENT_TYPE::OpenGL
                                             : COMPILER_CLIENT_TYPE::Direct3D10,
                                    seed / 2 % 2 * (16 + seed / 4 % 3 * 4)};
                std::vector<StatementText> statements =
                    Generator(seed, ReachOf(family, channels), target.groupStride,
                              family == RenderCoreFamily::FamD && channels != NumberedObjects::kVertices)
                        .Block(2, 8);
                if (FaultOf(statements, target).empty())
                    continue;
                // Any failure counts as the same one here. The report runs the shrunken program
                // once more, so that its text and failures belong together, and keeps the first
                // 3000 characters.
                Shrink(statements, [&] { return !FaultOf(statements, target).empty(); });
                return "family " + std::to_string(static_cast<int>(family)) + ", channels " +
                       std::to_string(channels) + "\n" + FaultOf(statements, target).substr(0, 3000);
            }
        return "";
    });
}

} // namespace
} // namespace OXA::TestTools
