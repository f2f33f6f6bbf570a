// Random programs as compute kernels, whose items find their temporaries in a buffer and leave them there.
#include "device/compiler.h"
#include "frontend/glcl/compute_kernel.h"
#include "frontend/kernel_client.h"
#include "il/program.h"
#include "ilrewrite/registers.h"
#include "semantic/kernel_memory.h"
#include "semantic/random_program.h"
#include "semantic/shader_program.h"
#include "shared/branch_reach.h"
#include "shared/failures.h"
#include "shared/il_text.h"
#include "shared/kernel/decode.h"
#include "shared/random_programs.h"
#include "shared/vec4_harness.h"

#include <cctype>
#include <set>

namespace OXA {
namespace {

using TestTools::ILInterpreter;
using TestTools::KernelClient;
using TestTools::Longs;
using TestTools::MemoryOfKernel;
using TestTools::ProgramGenerator;
using TestTools::StatementText;
using TestTools::Surface;
using Vector = ILInterpreter::Vector;

// 37 is no multiple of 8, 16 or 32, so the last thread is only partly filled at each of these
// widths (37 = 32 + 5). Item i takes the values of object i % 5, so five interpreted runs give the
// expected results of the whole group.
constexpr uint32_t kItems = 37, kObjects = 5; // of which some have the same values
// Run scales this with the width but stops at sixteen lanes: 40 registers at width 8, 80 at width
// 16 and also 80 at width 32.
constexpr uint32_t kFewRegisters = 40;        // for eight lanes
// Inputs and outputs become temporaries from these numbers on, so v3 turns into r43 and o2 into
// r66. Only the interpreted text has kEnd, and only the compiled text has kPlace.
constexpr uint32_t kInputs = 40, kOutputs = 64, kEnd = 89, kPlace = 90;

// Kernels have neither inputs nor outputs of that kind.
std::string WithoutStages(const std::string& text)
{
    const auto isPartOfWord = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; };
    std::string replaced;
    // A round takes a whole word or, where none begins, the single character at end. The
    // text[end++] below also steps over that character; without it the loop would never advance.
    for (size_t at = 0, end; at < text.size(); at = end) {
        end = at;
        while (end < text.size() && isPartOfWord(text[end]))
            ++end;
        const std::string word = text.substr(at, end - at);
        const bool isInput = word.starts_with('v'), isOutput = word.starts_with('o');
        // Only a letter followed by nothing but digits names a stage register. Opcodes and other
        // words that begin with v or o go through unchanged.
        if ((isInput || isOutput) && word.size() > 1 &&
            word.find_first_not_of("0123456789", 1) == std::string::npos)
            replaced += "r" + std::to_string((isInput ? kInputs : kOutputs) + std::stoul(word.substr(1)));
        else
            replaced += end != at ? word : std::string(1, text[end++]);
    }
    return replaced;
}

// Interprets a program once per object when constructed, then lets Fault compile and run the same
// program for a whole thread group and compare what is left in the buffer. Callers look at
// IsPossible and inexactLine first, because expected values mean nothing if interpretation failed
// or was inexact.
class Kernel
{
public:
    // The memory is built from text_, so text_ has to stay declared before memory_. The seed picks
    // the values as well as the compile settings, so the same statements and seed give the same
    // test again.
    explicit Kernel(const std::vector<StatementText>& statements, uint32_t seed)
        : text_(WithoutStages(ToText(statements))), seed_(seed),
          withoutValue_(TestTools::RegistersWithoutValue::Of(seed)), memory_(text_, seed)
    {
        // Without a label find returns npos, and the minimum makes the whole text the main part
        // and leaves functions_ empty. The two are kept apart because code has to be added between
        // the end of main and the first function.
        const size_t end = std::min(text_.find("Label #"), text_.size());
        main_ = text_.substr(0, end);
        if (!main_.ends_with('\n'))
            main_ += '\n';
        functions_ = text_.substr(end);
        // The right side of the assignment is evaluated first, so a false that AddArray stores
        // during Interpret is still there when the results are combined.
        isPossible_ &= TestTools::FailuresOf([&] { Interpret(); }).empty();
    }
    // What nobody can say or no kernel has.
    bool IsPossible() const { return isPossible_; }
    // Counts lines as in text_, without the two that Interpret adds, so that the caller can remove
    // that line from its statements. If several objects are inexact, the last one's line stays.
    std::optional<uint32_t> inexactLine;

    // Returns an empty string on success. Failures raised while running hide the text that Run
    // returned. The first letter matters to the caller's shrinking: only a failed compilation
    // begins with 'n'.
    std::string Fault(RenderCoreFamily family, uint32_t width, OPTIMIZER_LEVEL level) const
    {
        std::string fault;
        const std::string failures = TestTools::FailuresOf([&] { fault = Run(family, width, level); });
        return failures.empty() ? fault : "what fails is\n" + failures + text_;
    }

private:
    // Collects the registers that the program names, then runs it for each object and records the
    // final temporaries and which of their channels have no known value. Run and Whole rely on
    // registers_ being complete by then.
    void Interpret()
    {
        const auto program = CShaderInstructionList::Create(SHADER_VERSION_TYPE::V4);
        // Who returns early leaves nothing behind, and never comes to the last instruction.
        const ILInterpreter::Register end = {ILRegister::Temporary, kEnd};
        // r89 is set in the last step of main, so it stays zero for an object that returned
        // earlier. The Return keeps the interpreter from running on into the functions.
        TestTools::ParseIL(main_ + "MoveInt r" + std::to_string(kEnd) + " = 1\nReturn\n" + functions_,
                           *program);
        for (uint32_t i = 0; i < program->GetInstructionCount(); ++i) {
            const CShaderInstruction& il = *program->GetInstruction(i);
            for (uint32_t d = 0; d < il.GetNumDestinations(); ++d) {
                Add(il.GetDestinationRegister(d));
                Add(il.GetDestinationIndirectRegister(d));
            }
            for (uint32_t s = 0; s < il.GetNumSources(); ++s) {
                Add(il.GetSourceRegister(s));
                Add(il.GetSourceIndirectRegister(s));
            }
            if (const uint32_t* array = FindArrayAccessedAsMemory(il))
                AddArray(*array);
            usesPredicate_ |= il.GetHeader().hasPredicate;
        }
        for (uint32_t object = 0; object < kObjects; ++object) {
            ILInterpreter interpreter(*program);
            interpreter.texture = TestTools::SampleTexture;
            interpreter.hasMissing = true;
            interpreter.hasShortIntegers = true;
            for (const auto& reg : registers_)
                if (!IsWithoutValue(reg))
                    interpreter.registers[reg] = ValueOf(reg, object);
            // Whole starts the compiled kernel with the same false flags, by comparing 1 < 0.
            if (usesPredicate_)
                interpreter.registers[{ILRegister::Predicate, 0}] = {};
            memory_.Put(interpreter, object);
            interpreter.Run();
            memory_.Note(interpreter, object);
            if (interpreter.inexact)
                inexactLine =
                    *interpreter.inexact - (*interpreter.inexact >= std::ranges::count(main_, '\n') ? 2 : 0);
            // Temporaries are recorded in the order of registers_. The buffer's contents and the
            // loads and stores in Whole follow the same order, so index i means the same register
            // in all of them.
            for (const auto& reg : registers_)
                if (reg.kind == ILRegister::Temporary) {
                    // An early return also skips the stores at the end of the kernel, so the
                    // buffer keeps what Run put there. The expected values are therefore the
                    // initial ones, with no channel missing.
                    const bool isEnded = interpreter.registers[end][0] != 0;
                    missing_[object].push_back(isEnded ? interpreter.MissingIn(reg) : 0);
                    results_[object].push_back(isEnded ? interpreter.registers[reg] : ValueOf(reg, object));
                }
        }
    }

    // Derives the settings from different quotients of the seed, declares what the program uses,
    // runs one group and compares memory first, then registers. Returns the first difference with
    // the program and its machine code, or an empty string.
    std::string Run(RenderCoreFamily family, uint32_t width, OPTIMIZER_LEVEL level) const
    {
        KernelClient client(family);
        client.level = level;
        if (!memory_.IsEmpty() && seed_ / 5 % 3 == 0)
            client.Measure(seed_ % 2 != 0 ? ProfilingMode::Counters : ProfilingMode::Accumulated);
        if (seed_ / 48 % 2 != 0) // which changes no exact results
            client.input.ignoresZeroSign = client.input.ignoresNonFinite = client.input.changesRounding =
                client.input.fusesMultiplyAdds = true;
        client.kernel->SetRequiredSimdWidth(width);
        if (seed_ / 12 % 2 != 0) // most values go through memory
            client.compiler->hardware.generalRegisters = kFewRegisters * std::min(width, 16u) / 8;
        // Some blocks and loops are longer than branches and calls reach, which others do anywhere.
        if (family <= RenderCoreFamily::FamB && seed_ / 8 % 4 == 1)
            TestTools::LimitBranches(client.compiler->hardware, family, 250);
        const auto set = [&client](CompileControl control, uint32_t value) {
            CComputeShader& shader = *static_cast<COpenCLKernel*>(client.kernel)->shader;
            EXPECT_TRUE(Ok(shader.SetCompileControl(static_cast<uint32_t>(control), value)));
        };
        const bool keepsFlow = seed_ / 24 % 2 != 0; // the kernel has the program's loops and calls
        set(CompileControl::InlineFunctions, !keepsFlow);
        set(CompileControl::UnrollLoops, !keepsFlow);
        if (!memory_.IsEmpty() && seed_ / 6 % 4 == 0)
            client.kernel->DeclareVariableThreadGroupSize();
        else
            client.kernel->DeclareThreadGroupSize(kItems, 1, 1);
        client.kernel->DeclareInput(0, SHADER_USAGE::ThreadID, SHADER_MASK::X);
        client.kernel->DeclareUAVRaw(0, false);
        client.kernel->DeclareTemporaryRegister(kPlace);
        // These registers are declared but are not in registers_, so they are neither loaded nor
        // stored nor compared.
        for (uint32_t i = TestTools::kFirstMany; i < temporaries_; ++i)
            client.kernel->DeclareTemporaryRegister(i);
        memory_.Declare(*client.kernel, kItems);
        client.input.addressBytes = seed_ / 5 % 2 != 0 ? 8 : 4;
        std::map<uint32_t, std::vector<uint32_t>> buffers;
        // Element 0 is a plain register and element 1 + i is entry i of an array. Buffers are
        // declared at element 0 and arrays at element 1, hence once each, however many elements
        // follow. Buffer contents are appended in the set's order and rely on the elements
        // ascending.
        for (const auto& reg : registers_) {
            if (reg.kind == ILRegister::Constant) {
                client.kernel->DeclareConstantRegister(reg.number);
                client.constants[reg.number] = std::bit_cast<TestTools::Vec4>(ValueOf(reg, 0));
            } else if (reg.kind == ILRegister::ConstantBuffer) {
                if (reg.element == 0)
                    client.kernel->DeclareConstantBuffer(reg.number);
                for (const uint32_t value : ValueOf(reg, 0))
                    buffers[reg.number].push_back(value);
            } else if (reg.element == 0) {
                client.kernel->DeclareTemporaryRegister(reg.number);
            } else if (reg.element == 1) {
                client.kernel->DeclareIndexedTemporaryArray(reg.number, TestTools::kArraySize);
            }
        }
        for (uint32_t i = 0; i < TestTools::ShaderProgram::kTextures && usesTextures_; ++i) {
            client.kernel->DeclareResource(i, TestTools::kTextureShapes[i].type,
                                           SHADER_RESOURCE_RETURN_TYPE::Float);
            client.kernel->DeclareSampler(i, {});
            client.units.textures[TestTools::kFirstTexture + i] = TestTools::kTextureShapes[i].Describe();
        }
        client.Write(Whole());
        if (client.Compile() != ErrorCode::Success)
            return "no kernel for\n" + text_;
        client.groupSize = {kItems, 1, 1};
        std::set<uint32_t> constantBuffers;
        const uint32_t firstBuffer = TestTools::PlainLayout()[SHADER_TYPE::Compute].firstConstantBuffer;
        for (const auto& [number, contents] : buffers) {
            client.units.surfaces[firstBuffer + number] = Surface::Buffer(contents);
            constantBuffers.insert(number);
        }
        client.driverValues.resize(client.driverRegisters - 1);
        memory_.Fill(client, kItems);
        memory_.TellAddresses(client, constantBuffers);
        // Each item has a row with four dwords per temporary. Registers without a value get one
        // here too: the kernel doesn't load it, but it is what an early return leaves behind.
        std::vector<uint32_t> values;
        for (uint32_t item = 0; item < kItems; ++item)
            for (const auto& reg : registers_)
                if (reg.kind == ILRegister::Temporary)
                    for (const uint32_t value : ValueOf(reg, item % kObjects))
                        values.push_back(value);
        client.Buffer(0) = Surface::Buffer(values);
        client.mayCopyUndefined = true;
        client.Run({1, 1, 1});
        if (const std::string fault = memory_.Fault(client, kItems); !fault.empty())
            return fault + " after\n" + text_ + "\n" +
                   TestTools::Disassemble(client.code, static_cast<TestTools::Family>(family));
        uint32_t place = 0;
        for (uint32_t item = 0; item < kItems; ++item)
            for (uint32_t i = 0; i < results_[0].size(); ++i)
                for (uint32_t c = 0; c < kChannelCount; ++c) {
                    // The place moves on before any channel is skipped, so that found and expected
                    // stay in step. A channel that is missing for one object is skipped for every
                    // item, since the kernel never stores it.
                    const uint32_t found = client.Buffer(0).Dword(place++),
                                   expected = results_[item % kObjects][i][c];
                    if (TestTools::FloatsApart(found, expected) != 0 &&
                        KnownChannels(i).find("xyzw"[c]) != std::string::npos)
                        return "register " + std::to_string(i) + "." + "xyzw"[c] + " of item " +
                               std::to_string(item) + " is " + std::to_string(found) + " instead of " +
                               std::to_string(expected) + " after\n" + text_ + "\n" +
                               TestTools::Disassemble(client.code, static_cast<TestTools::Family>(family));
                }
        return "";
    }

    // A template because destinations, sources and the registers that index them come as different
    // token types.
    template <class Token>
    void Add(const Token& token)
    {
        // Only the highest number is kept: r200 would raise temporaries_ to 201, and Run then
        // declares those below it.
        if (token.kind == ILRegister::Temporary && token.number >= TestTools::kFirstMany) {
            temporaries_ = std::max(temporaries_, token.number + 1);
            return;
        }
        if (MemoryOfKernel::IsOwn(token.kind, token.number))
            return;
        // A temporary with an index computed at run time is an array, and any of its entries may
        // be read or written, so all of them have to be registered.
        const bool isArray =
            token.kind == ILRegister::Temporary && (token.hasIndirect || token.hasIndirectOffset);
        if (isArray) {
            AddArray(token.number);
        } else if (token.kind == ILRegister::Temporary && token.number == kEnd) {
            // The marker belongs to the interpreted text alone. If it were registered, the kernel
            // would load, store and compare a register that its program doesn't have.
            return;
        } else if (token.kind == ILRegister::Temporary || token.kind == ILRegister::Constant) {
            registers_.insert({token.kind, token.number});
        } else if (token.kind == ILRegister::Predicate) {
            usesPredicate_ = true;
        } else if (token.kind == ILRegister::Resource) {
            usesTextures_ |= token.number < TestTools::ShaderProgram::kTextures;
        } else if (token.kind == ILRegister::ConstantBuffer) {
            // The bound is inclusive, so a buffer gets kBufferSize + 1 elements, whichever of them
            // the program names.
            for (uint32_t i = 0; i <= TestTools::ShaderProgram::kBufferSize; ++i)
                registers_.insert({token.kind, token.number, i});
        }
    }
    // Numbers from kInputs on belong to renamed inputs and outputs, so an array there makes the
    // program impossible. Entries start at element 1, which leaves element 0 to a plain register
    // of the same number.
    void AddArray(uint32_t number)
    {
        isPossible_ &= number < kInputs;
        for (uint32_t i = 0; i < TestTools::kArraySize; ++i)
            registers_.insert({ILRegister::Temporary, number, 1 + i});
    }
    bool IsWithoutValue(const ILInterpreter::Register& reg) const
    {
        return reg.kind == ILRegister::Temporary && reg.element == 0 && withoutValue_.Holds(reg.number);
    }
    // Only temporaries differ between objects; constants and buffers take the values of object 0.
    // The register handed on has its number within its stage, r43 again being 3, while the seed
    // uses the full number, so r3 and r43 are seeded differently.
    Vector ValueOf(const ILInterpreter::Register& reg, uint32_t object) const
    {
        object = reg.kind == ILRegister::Temporary ? object : 0;
        ILInterpreter::Register like = reg;
        like.number = reg.number >= kOutputs  ? reg.number - kOutputs
                      : reg.number >= kInputs ? reg.number - kInputs
                                              : reg.number;
        return TestTools::RandomValues(TestTools::kOperations[0], like,
                                       {seed_ + reg.number + reg.element, object});
    }
    // Of a result, those that have a value for all items.
    std::string KnownChannels(uint32_t result) const
    {
        // Bit c of a mask stands for channel c. If one object's mask is 2 and the others are 0, y
        // is dropped and the result is "xzw".
        std::string channels;
        for (uint32_t c = 0; c < kChannelCount; ++c)
            if (std::ranges::none_of(missing_, [&](const auto& of) { return (of[result] >> c & 1) != 0; }))
                channels += "xyzw"[c];
        return channels;
    }
    // Wraps main in code that loads the temporaries from the item's row and stores them there
    // again. The functions go last, behind a Return, so that main doesn't run into them.
    std::string Whole() const
    {
        std::string before, after;
        const std::string place = "r" + std::to_string(kPlace) + ".x";
        uint32_t count = 0;
        const auto next = "AddInt " + place + " = " + place + ", 16\n";
        for (const auto& reg : registers_)
            if (reg.kind == ILRegister::Temporary) {
                const std::string number = std::to_string(reg.number);
                const std::string name = reg.element == 0
                                             ? "r" + number
                                             : "x" + number + "[" + std::to_string(reg.element - 1) + "]";
                // The place moves on by 16 bytes even if nothing is loaded or stored, otherwise
                // the following registers would use the wrong slots.
                before += (IsWithoutValue(reg) ? "" : "LoadRaw " + name + " = " + place + ", u0\n") + next;
                if (const std::string known = KnownChannels(count); !known.empty())
                    after += "StoreRaw u0." + known + " = " + place + ", " + name + "\n";
                after += next;
                ++count;
            }
        // Needs the final count, hence after the loop. With 3 temporaries a row has 48 bytes and
        // item 2 begins at 96. It is used twice, since the loads leave the place at the end of the
        // row.
        const std::string start =
            "MultiplyAddUInt " + place + " = v0.x, " + std::to_string(16 * count) + ", 0\n";
        return memory_.Begin() + start + before + (usesPredicate_ ? "CompareInt.Less p0 = 1, 0\n" : "") +
               main_ + memory_.End() + start + after + (functions_.empty() ? "" : "Return\n" + functions_);
    }

    const std::string text_;
    std::string main_, functions_;
    const uint32_t seed_;
    const TestTools::RegistersWithoutValue withoutValue_;
    MemoryOfKernel memory_;
    // The order of this set is the layout of an item's row in the buffer.
    std::set<ILInterpreter::Register> registers_;
    uint32_t temporaries_ = 0; // with those that no other program reads or leaves
    std::vector<Vector> results_[kObjects];
    std::vector<uint32_t> missing_[kObjects]; // channels of them that may hold anything
    bool usesPredicate_ = false, usesTextures_ = false;
    bool isPossible_ = true;
};

// Each seed decides the generation, the kind of program and the settings. Inexact lines are
// removed first, then the widths are tried, and the first failure is shrunk and reported.
void ExpectRandomKernelsToWork(uint32_t usual, bool hasMemory)
{
    for (const uint32_t seed : TestTools::Seeds(usual)) {
        TestTools::TakeDeviceFor(seed);
        const TestTools::CrowdedMerges crowded(seed);
        const auto family =
            static_cast<RenderCoreFamily>(static_cast<uint32_t>(RenderCoreFamily::FamA) + seed % 4);
        const bool jumps = family >= RenderCoreFamily::FamC && seed / 4 % 4 == 1;
        const bool hasHalves = seed % 5 == 0;
        const Longs longs = seed % 7 != 0                      ? Longs::None
                            : family >= RenderCoreFamily::FamC ? Longs::All
                                                               : Longs::Sums;
        ProgramGenerator generator(seed, hasHalves, longs, hasMemory);
        generator.HaveMany();
        if (!hasMemory && seed % 11 < 5)
            generator.LetMainReturn();
        const bool isCrowded = seed % 11 > 8;
        const bool samples = seed % 3 == 0 && !hasHalves; // with places that are exact
        // The first condition that holds wins, so a seed that asks for jumps gets them even if it
        // is also crowded or samples.
        std::vector<StatementText> statements = jumps       ? generator.JumpingProgram()
                                                : isCrowded ? generator.CrowdedProgram()
                                                : samples   ? generator.SamplingProgram()
                                                            : generator.Program();
        const bool readsLanes = seed % 2 != 0;
        if (hasMemory)
            TestTools::AccessGenerator(seed, readsLanes,
                                       family >= RenderCoreFamily::FamC && seed / 16 % 2 != 0)
                .AddTo(statements, !jumps);
        // Removing a line can make another one inexact, so the program is interpreted afresh each
        // time. If a line can't be removed the loop ends, and the check below skips the seed.
        while (std::optional<uint32_t> line = Kernel(statements, seed).inexactLine)
            if (!RemoveLine(statements, *line))
                break;
        const Kernel kernel(statements, seed);
        if (!kernel.IsPossible() || kernel.inexactLine)
            continue;
        const auto level = static_cast<OPTIMIZER_LEVEL>(seed / 4 % 3);
        for (const uint32_t width : {8, 16, 32}) {
            if (width == 32 && readsLanes && hasMemory) // which has no way to other lanes
                break;
            std::string fault = kernel.Fault(family, width, level);
            if (fault.empty())
                continue;
            // A smaller program counts only if it is possible, exact and fails in the same way:
            // either both don't compile or both do something else wrong. Otherwise shrinking could
            // drift from a wrong value to a program that merely doesn't compile.
            Shrink(statements, [&] {
                const Kernel smaller(statements, seed);
                const std::string found =
                    smaller.inexactLine || !smaller.IsPossible() ? "" : smaller.Fault(family, width, level);
                const bool isSame = !found.empty() && (found[0] == 'n') == (fault[0] == 'n');
                fault = isSame ? found : fault;
                return isSame;
            });
            ADD_FAILURE() << "kernel " << seed << ", generation " << static_cast<int>(family) << ", width "
                          << width << ", level " << static_cast<int>(level) << ": " << fault;
            // The statements have been shrunk for this width, so the remaining widths are not
            // tried.
            break;
        }
    }
    TestTools::TakeDeviceFor(0);
}

TEST(RandomKernels, ComputeWhatTheySay) { ExpectRandomKernelsToWork(100, false); }

TEST(RandomKernels, FindTheirMemory) { ExpectRandomKernelsToWork(40, true); }

// Channels that have left a loop have another value than those that all reached its end.
TEST(RandomKernels, KeepWhatTheyTakeOutOfLoops)
{
    // p0 starts false, so all channels take the Else. Where r4.x <= r6.x a channel leaves in the
    // first round with r15.x still true from 0 < 1. The others come round again, compare 1 < 1 and
    // leave with r15.x = 0, though r15.w is 1 for both.
    const std::vector<StatementText> program = {{R"(
        MoveInt r15.w = 0
        Loop
        CompareInt.Less r15.x = r15.w, 1
        BreakConditional.Zero r15.x
        AddInt r15.w = r15.w, 1
        If.NonZero p0.z
        Else
        IfCompareInt.LessEqual r4.x, r6.x
        Break
        EndIf
        EndIf
        EndLoop)"}};
    constexpr uint32_t kSeed = 1798127521; // only some of the channels leave
    for (const RenderCoreFamily family : TestTools::kFamilies)
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Full})
            EXPECT_EQ(Kernel(program, kSeed).Fault(family, 8, level), "");
}

// The last thread may have no upper half, and nothing there says where to read.
TEST(RandomKernels, ReadWhatExists)
{
    // At width 32 the 37 items leave 5 for the second thread, so its upper sixteen channels are
    // idle. For real items r10.y is 0 or 1 and the index 1 or 2; idle channels have no such
    // guarantee.
    const std::vector<StatementText> program = {{R"(
        TrailingZeroCount r4 = r45
        DivideInt r4, r5 = c4, c5
        CountedLoop r13.x = 0, 4, 1
        And r10 = r4, 1
        Move r4 = cb4[r10.y+1]
        EndCountedLoop
        MultiplyAddFloat half r0 = r40, r1, r0)"}};
    constexpr uint32_t kSeed = 10001095;
    EXPECT_EQ(Kernel(program, kSeed).Fault(RenderCoreFamily::FamD, 32, OPTIMIZER_LEVEL::Default), "");
}

// Flags that wait in registers come back for the half of the dispatch that reads them.
TEST(RandomKernels, FindTheirFlagsAgain)
{
    // Nothing writes p0.y, so it stays false and the If.Zero block is entered, while p0.z and p0.w
    // must survive the switch and the division until the last line reads them.
    const std::vector<StatementText> program = {{R"(
        And r11 = r5, 3
        Switch r11.w
        Case 0
        CompareFloat.Less p0.zw = r0, r2
        Default
        Break
        Case 2
        UIntToDouble r8 = r5
        Break
        EndSwitch
        If.Zero p0.y
        DivideUInt r5, r6 = 15, r4
        EndIf
        (!p0) ExclusiveOr r4 = c4, c5)"}};
    // 151047 / 12 is 12587, which is odd, so Run limits the registers, to 80 at width 32.
    constexpr uint32_t kSeed = 151047; // few registers
    for (const RenderCoreFamily family :
         {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
        for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Full})
            EXPECT_EQ(Kernel(program, kSeed).Fault(family, 32, level), "");
}

// Halves may be copied into whole registers for some channels only, and read from what is no float yet.
TEST(RandomKernels, KeepHalvesWhereTypesChange)
{
    for (const char* text : {"(!p0) MoveFloat half r0 = r2", "(!p0.y) CrossProduct half r0 = 0.5, r2",
                             "(!p0.zyy) Move r1 = r2\nDot4 half r1 = half r1, r40",
                             "MinimumFloat half r1 = half r1, r2", "AddFloat r2 = half r1, r40"})
        for (const RenderCoreFamily family :
             {RenderCoreFamily::FamA, RenderCoreFamily::FamB, RenderCoreFamily::FamC, RenderCoreFamily::FamD})
            for (const OPTIMIZER_LEVEL level : {OPTIMIZER_LEVEL::None, OPTIMIZER_LEVEL::Full})
                EXPECT_EQ(Kernel({{text}}, 1).Fault(family, 8, level), "");
}

// Operations on whole registers that read 16 bits of -1 and its like take them for what they compute with.
TEST(RandomKernels, KnowTheSignOfShortIntegers)
{
    for (const char* text : {"SubtractBorrowUInt r4, r5 = half |r0|, 31", "AddInt r4 = half -|r0|, 31",
                             "IntToFloat r1 = half r0", "UIntToFloat r1 = half r0",
                             "MaximumUInt r4 = half r0, 7", "ShiftRightArithmetic r4 = half r0, 3"})
        for (const RenderCoreFamily family : TestTools::kFamilies) {
            // The Or sets bit 15 in the low half of each channel, whatever r5 holds. Extending
            // with the sign or with zeros then gives different numbers: 65535 is -1 one way and
            // 65535 the other.
            const Kernel kernel({{std::string("Or r0 = r5, (-1, -2, 32768, 65535)\n") + text}}, 1);
            EXPECT_FALSE(kernel.inexactLine) << text;
            EXPECT_EQ(kernel.Fault(family, 8, OPTIMIZER_LEVEL::Full), "");
        }
}

} // namespace
} // namespace OXA
