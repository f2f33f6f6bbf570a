/*
 * Checks ScheduleCode from two sides. Random programs run on a simulated thread before and after
 * scheduling and must leave the same registers and memory, while short hand-written sequences
 * compare the new order itself, spelled by OrderOf as one character per instruction. Either way
 * the instructions are appended to an Emission, their block is closed, and ScheduleCode then
 * rearranges the emission's code in place. Many sequences use a sampler send into register 10 as
 * the slow result that others wait for. The last test bounds the time for long code and makes
 * allocations fail.
 */
#include "native/post_pass/post_pass.h"

#include "native/code.h"
#include "native/finishing.h"
#include "shared/allocation_failure.h"
#include "shared/draws.h"
#include "shared/emission.h"
#include "shared/kernel/thread.h"
#include "shared/processor_time.h"
#include "shared/random_programs.h"

#include <gmock/gmock.h>

#include <cstring>

namespace OXA {
namespace {

using TestTools::Code;
using TestTools::Emission;
using TestTools::kFamilies;
using enum RenderCoreFamily;
using enum NativeOpcode;
using File = RegisterFile;
using Type = NativeType;

// Straight code over few registers, so that most instructions depend on others in some way.
class RandomCode : public Code, TestTools::Draws
{
public:
    RandomCode(RenderCoreFamily family, uint32_t seed) : Code(family), Draws(seed), family_(family) {}

    // Appends one to three instructions. Draws 0 to 6 pick special kinds of dependence and the
    // remaining five in twelve a plain Step, so the special ones stay embedded in ordinary
    // arithmetic.
    void Add()
    {
        switch (Below(12)) {
        case 0: // sets flags of some channels
            // SetFlags looks at the width of the instruction under construction, so this relies on
            // Op having set the execution size before it calls the lambda.
            Op(Compare, 8 << Below(2), [&](CNativeEncoder& code) {
                code.SetDestinationArf(0, 0);
                SetFlags(code);
                Read(code, 0);
                Read(code, 1);
                code.SetCondModifier(Below(4) ? ConditionModifier::Equal : ConditionModifier::Less);
            });
            break;
        case 1: // and reads them, each its own or all together
            Op(NativeOpcode::Move, 8 << Below(2), [&](CNativeEncoder& code) {
                Write(code);
                Read(code, 0);
                SetFlags(code);
                // A normal predicate needs the flag of each channel, the other form all sixteen,
                // so the second must also wait for a compare that sets flags of other channels.
                code.SetPredicateControl(Below(2) ? PredicateControl::Normal
                                                  : PredicateControl::AnyOfSixteen);
            });
            break;
        case 2: // a product whose high half comes through the accumulator
            Op(Multiply, 8, [&](CNativeEncoder& code) {
                code.SetDestinationArf(static_cast<uint32_t>(ArchitectureRegister::Accumulator), 0);
                Read(code, 0);
                Read(code, 1);
            });
            // With a step in between, the two halves of the pair are no neighbours, and the link
            // through the accumulator has to be found over a distance.
            if (Below(2))
                Step();
            Op(NativeOpcode::Move, 8, [&](CNativeEncoder& code) {
                Write(code);
                code.SetSource0Arf(static_cast<uint32_t>(ArchitectureRegister::Accumulator), 0);
                code.SetSrcRegion(0, {8, 8, 1});
            });
            break;
        case 3: // half a register
            Move(Register(), 8 * Below(2), Register());
            break;
        case 4: // through an address
            Op(NativeOpcode::Move, 1, [&](CNativeEncoder& code) {
                code.SetDestination(File::Architecture, static_cast<uint32_t>(ArchitectureRegister::Address),
                                    0, Type::U16);
                // Registers are 32 bytes, so 32 times the number is the byte address of a
                // register's start. The factor 0x10001 repeats the word in both halves of the
                // immediate: register 12 gives 384, or 0x0180, and thus 0x01800180. The largest,
                // 21, gives 672, which still fits a word.
                code.SetSourceImmediate(0, 32 * Register() * 0x10001, ImmediateType::U16);
            });
            if (Below(2))
                Step();
            Op(NativeOpcode::Move, 8, [&](CNativeEncoder& code) {
                Write(code);
                // The instruction names only the address register, not the general register it
                // will read, so the scheduler has to reckon with earlier and later writes to any
                // of them.
                code.SetSourceIndirect(0, File::General, 0, 0, Type::U32);
                code.SetSrcRegion(0, {8, 8, 1});
            });
            break;
        case 5:
        case 6:
            Access(Below(2));
            break;
        default:
            Step();
        }
    }

    // Runs the code and tells all registers and the memory.
    std::vector<uint32_t> Run(std::span<const SNativeInstruction> code) const
    {
        // So few cells make random addresses collide often, which is what lets a wrong order of
        // memory accesses show. They start at zero and stand first in the result, in front of the
        // registers.
        std::vector<uint32_t> cells(kCells);
        const auto memory = [&](const TestTools::Message& message) -> std::optional<TestTools::Response> {
            uint32_t& cell = cells[message.Dword(0, 0) % kCells];
            // Access asks for a response only when it reads, so a length of zero marks a write.
            if (message.ResponseLength() == 0) {
                // Mixing in the old value makes the result depend on the order of writes, where
                // plain storing would hide all but the last. From zero, writing 1 and then 2 gives
                // 33, but 2 and then 1 gives 63.
                cell = cell * 31 + message.Dword(0, 1);
                return TestTools::Response();
            }
            TestTools::ResponseRegister value;
            for (uint32_t i = 0; i < 8; ++i)
                std::memcpy(&value.bytes[4 * i], &cell, sizeof cell);
            return TestTools::Response{value};
        };
        TestTools::NativeThread thread({reinterpret_cast<const uint8_t*>(code.data()), code.size_bytes()},
                                       static_cast<TestTools::Family>(family_), memory, 0xFFFF);
        // The multiplier is odd, so different dwords get different products modulo 2^32 and a read
        // of the wrong register is likely to change the outcome. Registers below kFirst are filled
        // too, though the result leaves them out.
        for (uint32_t reg = 0; reg < kEnd; ++reg) {
            std::array<uint32_t, 8> value;
            for (uint32_t i = 0; i < 8; ++i)
                value[i] = (reg * 8 + i) * 0x9E3779B9u;
            thread.SetRegister(reg, value);
        }
        // A predicated move may come before any compare, so the flags need a fixed start, here a
        // mix of set and clear bits that lets some channels through and stops others.
        thread.SetFlag(0, 0x5A5A5A5A);
        thread.RunTo(static_cast<uint32_t>(code.size_bytes()));
        for (uint32_t reg = kFirst; reg < kEnd; ++reg)
            for (const uint32_t value : thread.Register(reg))
                cells.push_back(value);
        return cells;
    }

private:
    // Operands start at registers 10 to 21. One that starts at 21 and takes three registers ends
    // at 23, inside kEnd, which is 25, so whatever spills over the last start is set up and
    // compared as well.
    static constexpr uint32_t kFirst = 10, kRegisters = 12, kCells = 3;
    static constexpr uint32_t kEnd = kFirst + kRegisters + 3; // operands take up to three

    uint32_t Register() { return kFirst + Below(kRegisters); }
    void Write(CNativeEncoder& code) { code.SetDestination(File::General, Register(), 0, Type::U32); }
    void Read(CNativeEncoder& code, uint32_t source)
    {
        code.SetSourceOperand(source, File::General, Register(), 0, Type::U32);
    }
    void SetFlags(CNativeEncoder& code)
    {
        code.SetFlagRegister(Below(2));
        // The field holds the logarithm of the width: 3 stands for 8 channels and 4 for 16.
        // Sixteen channels fill both quarters and have to start at the first, while eight may use
        // either.
        const bool isWide = NativeFields::kExecutionSize.Read(code.Instruction()) > 3;
        code.SetQuarterControl(isWide ? 0 : Below(2));
    }
    // In all widths and types, from one element or from several, and across registers.
    void Step()
    {
        if (Below(6) == 0)
            return AddProduct();
        // U32 stands twice to be drawn half the time. The narrow types make writes that cover only
        // part of a register, on which later readers and writers of the rest must not be confused.
        constexpr Type kTypes[] = {Type::U32, Type::U32, Type::S16, Type::U8};
        const Type type = kTypes[Below(4)];
        // Widths run from 1 to 16 channels. Together with the start at element 0 or 4 this yields
        // operands that lie within one register as well as some that cross into the next.
        Op(Below(2) ? NativeOpcode::Add : Xor, 1 << Below(5), [&](CNativeEncoder& code) {
            code.SetDestination(File::General, Register(), 4 * Below(2), type);
            for (const uint32_t source : {0, 1}) {
                code.SetSourceOperand(source, File::General, Register(), 4 * Below(2), type);
                // One source in four is a single element read by all channels, so it touches far
                // less of the register file than the width suggests.
                if (Below(4) == 0)
                    code.SetSrcRegion(source, kScalarRegion);
            }
        });
    }
    void AddProduct()
    {
        // Instructions with three sources have a layout of their own, so this one gets its own
        // encoder in Align16 mode instead of going through Op. The reset comes first, since the
        // setters then fill in fields of that layout.
        CNativeEncoder code(*FindNativeGeneration(family_), AccessMode::Align16);
        code.ResetToNop3Src();
        code.SetOpcode(MultiplyAdd);
        code.SetExecSize(8);
        code.SetDestination3Src(Register(), 0, Type::F32);
        for (uint32_t source = 0; source < 3; ++source)
            code.SetSource3Src(source, Register(), 0, Type::F32);
        instructions.push_back(code.Instruction());
    }
    void Access(bool writes)
    {
        const MessageTarget port = family_ == FamA ? MessageTarget::Memory : MessageTarget::Surface;
        // The type lands at bit 14, above it one response register at bit 20 for reads only, and
        // one payload register at bit 25. A read is therefore 0x02104000 and a write 0x02024000.
        const uint32_t type = writes ? 9 : 1, payload = Register();
        Send(port, writes ? 0 : Register(), payload, 1u << 25 | (writes ? 0u : 1u << 20) | type << 14);
    }

    RenderCoreFamily family_;
};

// For each family, seeds give programs of 5 to 44 calls to Add, and each is run in its original
// and its scheduled order from the same starting state.
TEST(PostPass, ReorderedCodeComputesTheSame)
{
    for (const RenderCoreFamily family : kFamilies) {
        uint32_t changed = 0;
        const TestTools::Seeds seeds(300);
        for (const uint32_t seed : seeds) {
            SCOPED_TRACE(seed);
            RandomCode program(family, seed);
            for (uint32_t i = 0; i < 5 + seed % 40; ++i)
                program.Add();
            Emission emission(family);
            for (const SNativeInstruction& instruction : program.instructions)
                ASSERT_TRUE(Ok(emission.code.Append(SNativeInstruction(instruction))));
            // Scheduling works on closed blocks; without this the code would stay as it is and the
            // comparison below would prove nothing.
            ASSERT_TRUE(Ok(emission.code.EndBlock()));
            uint32_t cycles = 0;
            ASSERT_TRUE(Ok(ScheduleCode(emission.emitter, false, cycles)));
            const std::span<const SNativeInstruction> scheduled = emission.code.Instructions();
            // The result has to be a permutation: nothing lost, doubled or altered. Running both
            // versions could miss a dropped instruction whose result is overwritten later.
            ASSERT_THAT(scheduled, testing::UnorderedElementsAreArray(program.instructions));
            ASSERT_EQ(program.Run(scheduled), program.Run(program.instructions));
            changed += !std::ranges::equal(scheduled, program.instructions);
        }
        // At least half of the programs must come out in a new order for each family; otherwise a
        // scheduler that does nothing would pass.
        EXPECT_GE(changed * 2, seeds.Count());
    }
}

// The order after scheduling, as places in the original code.
std::string OrderOf(const Code& code, bool isInBlock = true, bool isGeometry = false)
{
    Emission emission(code.platform.renderCore);
    // The workaround is on for each call, so isGeometry alone decides whether it takes effect.
    emission.hardware.workarounds.Set(Workaround::NopAtGeometryLabel);
    for (const SNativeInstruction& instruction : code.instructions)
        EXPECT_TRUE(Ok(emission.code.Append(SNativeInstruction(instruction))));
    if (isInBlock) {
        EXPECT_TRUE(Ok(emission.code.EndBlock()));
    }
    uint32_t cycles = 0;
    EXPECT_TRUE(Ok(ScheduleCode(emission.emitter, isGeometry, cycles)));
    // A cycle count is reported only where a block was really scheduled; for code outside a block,
    // or the kept last block of a geometry kernel, it stays zero.
    EXPECT_EQ(cycles != 0, isInBlock && !isGeometry);
    std::string order;
    // The search returns the first equal instruction, so the instructions of a sequence have to
    // differ from each other. Place 0 becomes '0', and places above 9 run on into the characters
    // behind '9'.
    for (const SNativeInstruction& instruction : emission.code.Instructions())
        order += static_cast<char>(
            '0' + (std::ranges::find(code.instructions, instruction) - code.instructions.begin()));
    return order;
}

// The read of memory takes long, so it starts first, and what needs it comes last.
TEST(PostPass, StartsSlowWorkEarly)
{
    for (const RenderCoreFamily family : kFamilies) {
        Code code(family);
        // The send is at place 2 and writes register 10, which the move at place 3 reads. In
        // \"20143\" the send goes first, the independent moves 0, 1 and 4 fill the wait, and 3
        // ends the block.
        code.Move(20, 0, 30).Move(21, 0, 31).Send(MessageTarget::Sampler, 10, 2, 1u << 25 | 1u << 20);
        code.Move(11, 0, 10).Move(22, 0, 32);
        EXPECT_EQ(OrderOf(code), "20143");
        EXPECT_EQ(OrderOf(code, false), "01234") << "belongs to no block";
    }
}

// There, the last block keeps its place by its first instruction.
TEST(PostPass, KeepsTheEndOfGeometryKernels)
{
    Code code(FamC);
    code.Op(NoOperation, 1, [](CNativeEncoder&) {}).Move(20, 0, 30);
    code.Send(MessageTarget::Sampler, 10, 2, 1u << 25 | 1u << 20).Move(11, 0, 10);
    // In an ordinary kernel the send at place 2 overtakes the move at 1, yet not the no-operation
    // at 0. As a geometry kernel the same code keeps its order entirely.
    EXPECT_EQ(OrderOf(code), "0213");
    EXPECT_EQ(OrderOf(code, true, true), "0123");
}

// Other work fits in front of such instructions, not between them.
TEST(PostPass, KeepsTogetherWhatBelongsTogether)
{
    constexpr auto kAccumulator = static_cast<uint32_t>(OXA::ArchitectureRegister::Accumulator);
    constexpr uint32_t kOneEach = 1u << 25 | 1u << 20;
    // The loop below puts a send at place 0, so the pair under test is at places 1 and 2. Being
    // static, the lambda can be called from the others without a capture, which they must not have
    // to convert to function pointers.
    static constexpr auto kPair = [](Code& code) {
        const NativeField control = FindNativeGeneration(code.platform.renderCore)->layout->dependencyControl;
        control.Write(code.instructions[1], static_cast<uint32_t>(DependencyControl::FirstOfPair));
        control.Write(code.instructions[2], static_cast<uint32_t>(DependencyControl::SecondOfPair));
    };
    const struct
    {
        const char* name;
        void (*append)(Code&);
        // In the usual outcome the send at 0 starts, the free move at 3 fills the wait, and 1 and
        // 2 follow side by side. The second of each pair reads register 10, so a scheduler that
        // ignored the bond would put 3 between them.
        const char* order = "0312";
    } pairs[] = {
        {"halves of a register",
         [](Code& code) {
             code.Move(20, 0, 21).Move(20, 8, 10);
             kPair(code);
         }},
        {"halves of a register, the first from wherever an address leads", // which nothing passes
         [](Code& code) {
             // The address may lead to register 30, which the last move writes. That move can
             // therefore not go in front of the pair, and the order stays as written.
             code.Move(20, 0, 21, [](CNativeEncoder& move) {
                 move.SetSourceIndirect(0, File::General, 0, 0, Type::U32);
             });
             code.Move(20, 8, 10);
             kPair(code);
         },
         "0123"},
        {"batch",
         [](Code& code) {
             code.Send(MessageTarget::Sampler, 20, 2, kOneEach,
                       [](CNativeEncoder& send) { send.SetThreadControl(ThreadControl::KeepWithNext); });
             code.Send(MessageTarget::Sampler, 21, 10, kOneEach);
         }},
        {"accumulator",
         [](Code& code) {
             code.Move(0, 0, 21, [](CNativeEncoder& move) { move.SetDestinationArf(kAccumulator, 0); });
             code.Op(NativeOpcode::Add, 8, [](CNativeEncoder& add) {
                 add.SetDestination(File::General, 20, 0, Type::U32);
                 add.SetSource0Arf(kAccumulator, 0);
                 add.SetSourceOperand(1, File::General, 10, 0, Type::U32);
             });
         }},
    };
    for (const auto& [name, append, order] : pairs)
        for (const RenderCoreFamily family : kFamilies) {
            SCOPED_TRACE(name);
            Code code(family);
            code.Send(MessageTarget::Sampler, 10, 2, kOneEach);
            append(code);
            code.Move(30, 0, 31);
            EXPECT_EQ(OrderOf(code), order);
        }
}

// What waits for a slow result holds up those that need what it changes.
TEST(PostPass, KeepsTheOrderOfWhatDependsInOtherWays)
{
    using Change = void (*)(CNativeEncoder&);
    constexpr auto kFlags = static_cast<uint32_t>(OXA::ArchitectureRegister::Flag);
    constexpr auto kControl = static_cast<uint32_t>(OXA::ArchitectureRegister::Control);
    // Turns the move it is applied to into a compare that writes only flags. Quarter 1 puts them
    // above those that a move in the first quarter uses as its predicate.
    constexpr Change kSetUpperFlags = [](CNativeEncoder& code) {
        code.SetOpcode(Compare);
        code.SetDestinationArf(0, 0);
        code.SetQuarterControl(1);
        code.SetCondModifier(ConditionModifier::Equal);
    };
    struct Case
    {
        const char* name;
        Change first;
        Change second;
        const char* order = "012";
    };
    // The first instruction reads register 10 and so waits for the send. The second shares no
    // general register with either, so only the effect named by the case can hold it back: \"012\"
    // means that it waits, \"021\" that it overtakes.
    for (const Case& c : std::initializer_list<Case>{
             {"other flags", kSetUpperFlags,
              [](CNativeEncoder& code) { code.SetPredicateControl(PredicateControl::Normal); }, "021"},
             {"any flag", kSetUpperFlags,
              [](CNativeEncoder& code) { code.SetPredicateControl(PredicateControl::AnyOfSixteen); }},
             {"flags as a value", kSetUpperFlags,
              [](CNativeEncoder& code) { code.SetSource0Arf(kFlags, 0); }},
             {"rounding", [](CNativeEncoder& code) { code.SetDestinationArf(kControl, 0); },
              [](CNativeEncoder&) {}},
             {"thread switch", [](CNativeEncoder& code) { code.SetThreadControl(ThreadControl::Switch); },
              [](CNativeEncoder&) {}},
             {"compare with its own switch",
              [](CNativeEncoder& code) {
                  kSetUpperFlags(code);
                  // The same switch that keeps the order on a move does not do so on a compare,
                  // and the second move still passes it.
                  code.SetThreadControl(ThreadControl::Switch);
              },
              [](CNativeEncoder&) {}, "021"},
         }) {
        SCOPED_TRACE(c.name);
        for (const RenderCoreFamily family : kFamilies) {
            Code code(family);
            code.Send(MessageTarget::Sampler, 10, 2, 1u << 25 | 1u << 20);
            code.Move(11, 0, 10, c.first).Move(12, 0, 13, c.second);
            EXPECT_EQ(OrderOf(code), c.order);
        }
    }
}

// The bits of a long immediate lie where others have their second source.
TEST(PostPass, WaitsForFlagsWhateverTheImmediate)
{
    for (const RenderCoreFamily family : {FamC, FamD}) {
        Code code(family);
        const auto load = [&code](uint32_t reg, uint64_t number) {
            code.Op(NativeOpcode::Move, 4, [&](CNativeEncoder& move) {
                move.SetDestination(File::General, reg, 0, Type::U64);
                move.SetSourceImmediate64(0, number, ImmediateType::U64);
                move.SetPredicateControl(PredicateControl::Normal);
            });
        };
        // This number and the later one differ in bit 47 alone. Were those bits taken for a source
        // operand, the two loads could seem to depend on different things.
        load(20, 0x3FD3B333'33333333);
        code.Send(MessageTarget::Sampler, 10, 2, 1u << 25 | 1u << 20);
        code.Op(Compare, 8, [](CNativeEncoder& compare) {
            compare.SetDestinationArf(0, 0);
            compare.SetSourceOperand(0, File::General, 10, 0, Type::U32);
            compare.SetSourceOperand(1, File::General, 11, 0, Type::U32);
            compare.SetCondModifier(ConditionModifier::Equal);
        });
        load(24, 0x3FD33333'33333333);
        // The send starts first. The load at 0 must read the flags before the compare at 2
        // replaces them, and the load at 3 needs the new ones, so it may not pass the compare.
        EXPECT_EQ(OrderOf(code), "1023");
    }
}

// A branch waits for its flag like any reader, though nothing crosses it.
TEST(PostPass, ComparesInTimeForTheBranch)
{
    for (const RenderCoreFamily family : kFamilies) {
        Code code(family);
        code.Move(20, 0, 2).Move(21, 0, 3).Move(22, 0, 4);
        code.Op(Compare, 8, [](CNativeEncoder& compare) {
            compare.SetDestinationArf(0, 0);
            compare.SetSourceOperand(0, File::General, 5, 0, Type::U32);
            compare.SetSourceOperand(1, File::General, 6, 0, Type::U32);
            compare.SetCondModifier(ConditionModifier::Less);
        });
        code.Op(If, 8, [](CNativeEncoder& branch) { branch.SetPredicateControl(PredicateControl::Normal); });
        code.Move(23, 0, 7).Op(EndIf, 8, [](CNativeEncoder&) {}).Move(24, 0, 8);

        Emission emission(family);
        const uint32_t end = emission.code.NewLabel(), behind = emission.code.NewLabel();
        for (uint32_t i = 0; i < code.instructions.size(); ++i) {
            // A label is marked just before the instruction it stands for is appended: end at the
            // EndIf, behind at the move after it.
            if (i == 6) {
                ASSERT_TRUE(Ok(emission.code.MarkLabel(end)));
            }
            if (i == 7) {
                ASSERT_TRUE(Ok(emission.code.MarkLabel(behind)));
            }
            ASSERT_TRUE(Ok(emission.code.Append(code.instructions[i], i == 4   ? JumpLabels{end, end}
                                                                      : i == 6 ? JumpLabels{behind}
                                                                               : JumpLabels{})));
        }
        ASSERT_TRUE(Ok(emission.code.EndBlock()));
        ASSERT_TRUE(Ok(emission.code.BindLabels()));
        uint32_t cycles = 0;
        ASSERT_TRUE(Ok(ScheduleCode(emission.emitter, false, cycles)));
        const std::span<const SNativeInstruction> scheduled = emission.code.Instructions();
        // The compare leaves its place behind three independent moves and goes to the very front,
        // giving its flag the longest time to arrive before the If. From the If on, each
        // instruction stays where it was.
        EXPECT_EQ(scheduled[0], code.instructions[3]);
        for (uint32_t i = 4; i < code.instructions.size(); ++i)
            EXPECT_EQ(scheduled[i], code.instructions[i]);
    }
}

TEST(PostPass, TakesLinearTimeAndReportsMissingMemory)
{
    constexpr uint32_t kLength = 60000;
    RandomCode program(FamD, 1);
    while (program.instructions.size() < kLength)
        program.Add();
    // Destinations run through registers 40 to 99, each written 1000 times, and their common
    // source, register 5, is written nowhere in the program.
    for (uint32_t i = 0; i < kLength; ++i) // all alike, and nothing to wait for
        program.Move(40 + i % 60, 0, 5);
    Emission emission(FamD);
    for (const SNativeInstruction& instruction : program.instructions)
        ASSERT_TRUE(Ok(emission.code.Append(SNativeInstruction(instruction))));
    ASSERT_TRUE(Ok(emission.code.EndBlock()));
    uint32_t cycles = 0;
    const double start = TestTools::ProcessorSeconds();
    ASSERT_TRUE(Ok(ScheduleCode(emission.emitter, false, cycles)));
    // With over 120000 instructions in one block, comparing each with all others would take some
    // 14 billion steps. Processor time is measured so that other load on the machine counts
    // little.
    EXPECT_LT(TestTools::ProcessorSeconds() - start, 5);

    // Scheduling is repeated for the failing allocations, so a short block of 50 instructions
    // takes the place of the long one.
    emission.code.Reset();
    for (uint32_t i = 0; i < 50; ++i)
        ASSERT_TRUE(Ok(emission.code.Append(SNativeInstruction(program.instructions[i]))));
    ASSERT_TRUE(Ok(emission.code.EndBlock()));
    const uint64_t failures = TestTools::ForEachAllocationFailure([&] {
        const ErrorCode status = ScheduleCode(emission.emitter, false, cycles);
        // A failed allocation has to surface as OutOfMemory or leave a successful result; any
        // other status is an error. The count below makes sure that at least four failures were
        // really provoked.
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
    EXPECT_GT(failures, 3u);
}

} // namespace
} // namespace OXA
