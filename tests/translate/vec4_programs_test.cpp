// Whole programs with branches: translated for the vec4 path, emitted, and run by the model of a thread.
#include "emit/flow_kernel.h"
#include "il_instruction.h"
#include "native/function_jumps.h"
#include "shared/branching_program.h"
#include "shared/fake_stage.h"
#include "shared/platform.h"
#include "shared/random_programs.h"
#include "translate/vec4_translation.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::FakeStage;
using TestTools::FlowKernel;
using TestTools::kFamilies;
using TestTools::Mixed;
using TestTools::Statement;
using TestTools::StatementGenerator;
using TestTools::Vec4Translation;
using Op = ILOpcode;

// Loops take their counters from kFirstCounter up, one for each level of nesting. They cannot use
// kScratch, which the mixes and tests in a loop's body overwrite.
constexpr uint32_t kState = 0, kScratch = 1, kFirstCounter = 2; // temporaries of the program
// Eight lanes hold two objects of four components, and an object branches as a whole.
constexpr uint32_t kObjects = 2;
constexpr uint32_t kFunction = 7;

// The state of one object as the host computes it: Follow walks the same statements that Writer
// translates. Mix changes all four components, while Has looks at a single one.
struct Object
{
    std::array<uint32_t, 4> components;

    void Mix(uint32_t with)
    {
        for (uint32_t& value : components)
            value = Mixed(value, with);
    }
    bool Has(uint32_t bits, uint32_t component) const { return components[component] & bits; }
};

// An operand together with the number to load, which matters for immediates.
struct Source
{
    SShaderSourceRegisterToken token;
    uint32_t value = 0;
};
Source Immediate(uint32_t value) { return {{ILRegister::Immediate, 1}, value}; }
Source Temporary(uint32_t number, SShaderSwizzle swizzle = {})
{
    return {{ILRegister::Temporary, number, swizzle}};
}

// Translates a program one IL instruction at a time and emits the result at once into the kernel,
// which runs the code at the end. The constructor binds the registers by hand, so that temporary
// kState is the state that the kernel fills and returns.
class Program
{
public:
    explicit Program(RenderCoreFamily family) : on(family, 8, &stage), kernel(family)
    {
        // Taken first, because the three flags and the predicate below use the numbers 0 to 3.
        on.context->translated.Take(4);
        on.context->temporaries.Set(2 * FlowKernel::kState, kState);
        for (uint32_t flag = 0; flag < 3; ++flag)
            on.context->flags.Set(flag, flag);
        on.context->predicate.Set(3);
    }

    void Add(Op opcode, std::initializer_list<SShaderDestinationRegisterToken> destinations = {},
             std::initializer_list<Source> sources = {})
    {
        Add(SShaderOpcodeToken(opcode), destinations, sources);
    }
    // on.block holds the IR of the last translated instruction, so it is emitted before the next
    // one comes. A failed ASSERT leaves this method but not its caller, which goes on adding
    // instructions to a test that has already failed.
    void Add(const SShaderOpcodeToken& header,
             std::initializer_list<SShaderDestinationRegisterToken> destinations,
             std::initializer_list<Source> sources)
    {
        CShaderInstruction il;
        il.SetHeader(header);
        // Set whatever the opcode is, so that Label and Call need no path of their own.
        il.SetLabel(kFunction);
        uint32_t i = 0;
        for (const SShaderDestinationRegisterToken& destination : destinations)
            il.SetDestinationRegister(i++, destination);
        // Sources have slots of their own and are counted from 0 again.
        i = 0;
        for (const Source& source : sources) {
            il.SetSourceRegister(i, source.token);
            il.SetSourceImmediateValue(i++, 0, &source.value);
        }
        on.Translate(il);
        ASSERT_EQ(on.status, ErrorCode::Success) << static_cast<uint32_t>(header.opcode);
        for (CIRInstruction& ir : on.block->instructions)
            ASSERT_EQ(ir.EmitNativeCode(kernel.emitter), ErrorCode::Success) << TestTools::ToText(ir);
    }
    std::vector<uint32_t> Run(const std::vector<uint32_t>& states) { return kernel.Run(states); }

    // Declared before the translation, whose constructor takes its address.
    FakeStage stage;
    Vec4Translation on;
    FlowKernel kernel;
};

ILTest TestOf(const Statement& s) { return s.inverse ? ILTest::Zero : ILTest::NonZero; }

// Writes statements as IL in several forms of equal meaning, so that different instructions have
// to lead to the same states. s.form picks the form and s.component the component that decides for
// the whole object.
class Writer
{
public:
    explicit Writer(Program& program) : program_(program) {}

    void Write(const std::vector<Statement>& block)
    {
        for (const Statement& s : block)
            switch (s.kind) {
            case Statement::kMix:
                // Must agree with Mixed, from which the expected states come. Each step uses the
                // outcome of the one before: 0x40 with the value 5 becomes 0x40 ^ 0x08 = 0x48 and
                // then 0x4d.
                Compute(Op::ShiftRightLogical, kScratch, Temporary(kState), Immediate(3));
                Compute(Op::ExclusiveOr, kState, Temporary(kState), Temporary(kScratch));
                Compute(Op::AddInt, kState, Temporary(kState), Immediate(s.value));
                break;
            case Statement::kIf:
                WriteIf(s);
                break;
            case Statement::kLoop:
                WriteLoop(s);
                break;
            case Statement::kBreak:
                WriteJump(s, Op::Break, Op::BreakConditional);
                break;
            case Statement::kContinue:
                WriteJump(s, Op::Continue, Op::ContinueConditional);
                break;
            }
    }

    // Masks the state into kScratch and lets the instruction test one component of it, spread over
    // the object's four channels. The two objects may thus decide differently, but the channels of
    // one object may not.
    void Test(Op opcode, const Statement& s)
    {
        Compute(Op::And, kScratch, Temporary(kState), Immediate(s.value));
        SShaderOpcodeToken header(opcode);
        header.test = TestOf(s);
        program_.Add(header, {}, {Temporary(kScratch, SShaderSwizzle::Replicate(s.component))});
    }

private:
    void Compute(Op opcode, uint32_t to, const Source& a, const Source& b)
    {
        program_.Add(opcode, {{ILRegister::Temporary, to}}, {a, b});
    }
    void Set(uint32_t to, uint32_t value)
    {
        program_.Add(Op::MoveInt, {{ILRegister::Temporary, to}}, {Immediate(value)});
    }

    // Three forms with one meaning: a test of the masked state, a comparison of it with 0, and a
    // comparison into the predicate, which the If then tests.
    void WriteIf(const Statement& s)
    {
        const Source tested = Temporary(kScratch, SShaderSwizzle::Replicate(s.component));
        SShaderOpcodeToken header(Op::If);
        switch (s.form % 3) {
        case 0:
            Test(Op::If, s);
            break;
        case 1:
            Compute(Op::And, kScratch, Temporary(kState), Immediate(s.value));
            header.opcode = Op::IfCompareUInt;
            // The inversion goes into the comparison here, since being equal to 0 is the same as
            // passing the test for zero.
            header.comparison = s.inverse ? ILComparison::Equal : ILComparison::NotEqual;
            program_.Add(header, {}, {tested, Immediate(0)});
            break;
        case 2:
            Compute(Op::And, kScratch, Temporary(kState), Immediate(s.value));
            header.opcode = Op::CompareUInt;
            // The predicate says for each component whether tested bits are set. The inversion is
            // left to the If below; done in both places it would cancel itself.
            header.comparison = ILComparison::NotEqual;
            program_.Add(header, {{ILRegister::Predicate, 0}}, {Temporary(kScratch), Immediate(0)});
            header = Op::If;
            header.test = TestOf(s);
            // The same swizzle as in the other forms, now picking the deciding component from the
            // predicate.
            program_.Add(header, {}, {{{ILRegister::Predicate, 0, tested.token.Swizzle()}}});
            break;
        }
        Write(s.body);
        // An Else is written just for a branch with statements, so both shapes of an If occur.
        if (!s.otherwise.empty()) {
            program_.Add(Op::Else);
            Write(s.otherwise);
        }
        program_.Add(Op::EndIf);
    }
    // A value of 0 stands for a jump without a condition, as masking with 0 would leave nothing to
    // test.
    void WriteJump(const Statement& s, Op always, Op conditional)
    {
        if (s.value != 0)
            Test(conditional, s);
        else
            program_.Add(always);
    }

    // Looks into both branches of an If but not into nested loops, because a continue in there
    // belongs to the inner loop.
    static bool HasContinue(const std::vector<Statement>& block)
    {
        return std::ranges::any_of(block, [](const Statement& s) {
            return s.kind == Statement::kContinue ||
                   (s.kind == Statement::kIf && (HasContinue(s.body) || HasContinue(s.otherwise)));
        });
    }
    // Unless a break ends it early, the body runs s.value times in each form. Adding UINT32_MAX
    // subtracts 1. With the value 2, form 0 finds 2, 1 and 0 in the counter and leaves at the
    // third test, after two runs.
    void WriteLoop(const Statement& s)
    {
        const uint32_t counter = kFirstCounter + depth_++;
        const SShaderSwizzle component = SShaderSwizzle::Replicate(s.component);
        SShaderOpcodeToken test(Op::BreakConditional);
        // A continue passes by the condition at a loop's end.
        const uint32_t form = HasContinue(s.body) ? s.form % 3 : s.form % 4;
        switch (form) {
        case 0: // leaves in its middle
            Set(counter, s.value);
            program_.Add(Op::Loop);
            test.test = ILTest::Zero;
            program_.Add(test, {}, {Temporary(counter, component)});
            // Counts before the body, so that a continue in the body cannot skip it and keep the
            // loop running forever.
            Compute(Op::AddInt, counter, Temporary(counter), Immediate(UINT32_MAX));
            Write(s.body);
            program_.Add(Op::EndLoop);
            break;
        case 1:
            Set(counter, s.value);
            test.opcode = Op::WhileLoop;
            // The opposite of the test in form 0: this instruction tells when to go on, a break
            // tells when to leave.
            test.test = ILTest::NonZero;
            program_.Add(test, {}, {Temporary(counter, component)});
            Compute(Op::AddInt, counter, Temporary(counter), Immediate(UINT32_MAX));
            Write(s.body);
            program_.Add(Op::EndWhileLoop);
            break;
        case 2:
            Set(counter, 0); // the loop writes one component
            // A value of 2 gives the bounds 10 and 16: the body runs with 10 and 13, and 16 ends
            // the loop.
            program_.Add(Op::CountedLoop, {{ILRegister::Temporary, counter, 1u << s.component}},
                         {Immediate(10), Immediate(10 + 3 * s.value), Immediate(3)});
            Write(s.body);
            program_.Add(Op::EndCountedLoop);
            break;
        case 3:
            // The test comes after the body here, so s.value must be at least 1. From 0 the
            // counter would wrap to UINT32_MAX before its first test.
            Set(counter, s.value);
            program_.Add(Op::RepeatLoop);
            Compute(Op::AddInt, counter, Temporary(counter), Immediate(UINT32_MAX));
            Write(s.body);
            test.opcode = Op::EndRepeatLoop;
            test.test = ILTest::Zero;
            program_.Add(test, {}, {Temporary(counter, component)});
            break;
        }
        // Lowered after the body, so nested loops have different counters while loops that follow
        // each other share one.
        --depth_;
    }

    Program& program_;
    uint32_t depth_ = 0;
};

// Each object goes its own way through the program.
template <class Meaning>
void Check(Program& program, uint32_t seed, const Meaning& meaning)
{
    // Lanes 0 to 3 are the first object, 4 to 7 the second. The expected states are computed for
    // each object alone, so a branch of one that disturbs the other shows up as a difference.
    const std::vector<uint32_t> states = TestTools::Lanes(4 * kObjects, seed);
    std::vector<uint32_t> expected;
    for (uint32_t object = 0; object < kObjects; ++object) {
        Object state;
        std::copy_n(states.begin() + 4 * object, 4, state.components.begin());
        meaning(state);
        expected.insert(expected.end(), state.components.begin(), state.components.end());
    }
    EXPECT_EQ(program.Run(states), expected) << "program " << seed;
}

TEST(Vec4Programs, BranchAsTheyMean)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const uint32_t seed : TestTools::Seeds(40)) {
            // The seed decides the statements and also the starting states, so the seed named in a
            // failure is enough to repeat it.
            const std::vector<Statement> statements = StatementGenerator(seed).Block(3);
            Program program(family);
            Writer(program).Write(statements);
            Check(program, seed, [&](Object& state) { Follow(statements, state); });
        }
}

TEST(Vec4Programs, FunctionsReturnToTheirCallers)
{
    // kMain is the jump label of the main program, kReturn the native register of the return
    // stack, which is the r100 in the kernel's text below.
    constexpr uint32_t kMain = 60000, kReturn = 100;
    for (const RenderCoreFamily family : kFamilies)
        for (const bool hasOwnPlace : {false, true})
            for (const uint32_t seed : TestTools::Seeds(10)) {
                StatementGenerator generator(seed);
                const std::vector<Statement> function = generator.Block(1);
                const std::vector<Statement> before = generator.Block(1);
                // Used as the condition of the second call. The component changes with the seed.
                const Statement call{.kind = Statement::kIf, .value = 0x10101010, .component = seed % 4};
                Program program(family);
                program.on.context->returnStack.Set(kReturn);
                // One round runs without an entry for the function in returnAddresses and one with
                // it, which names the same register and 2.
                if (hasOwnPlace) {
                    ASSERT_TRUE(Ok(program.on.context->returnAddresses.Insert(kFunction, {kReturn, 2})));
                }

                // The function's code comes first, so the thread has to jump over it to the main
                // program.
                ASSERT_TRUE(Ok(EmitJumpToLabel(program.kernel.emitter, kMain)));
                // The stage tells the translation which function it is in, so this is set before
                // the Label of each part.
                program.stage.isMainFunction = false;
                program.stage.function = kFunction;
                program.Add(Op::Label);
                Writer(program).Write(function);
                program.Add(Op::Return);

                program.kernel.Place(kMain);
                // Has to run before the first Call. The jump above makes sure that the function is
                // not entered earlier.
                program.kernel.Add("ReturnStackInitialise = r100");
                program.stage.isMainFunction = true;
                program.Add(Op::Label);
                Writer(program).Write(before);
                program.Add(Op::Call);
                // The first call takes both objects, this one just those with tested bits, so the
                // function must also run and return while an object is left out.
                Writer(program).Test(Op::If, call);
                program.Add(Op::Call);
                program.Add(Op::EndIf);
                program.Add(Op::Return);
                Check(program, seed, [&](Object& state) {
                    Follow(before, state);
                    Follow(function, state);
                    if (state.Has(call.value, call.component))
                        Follow(function, state);
                });
            }
}

// Each component has a byte address. Elements of both objects lie side by side, in dwords.
TEST(Vec4Programs, ComponentsFindTheirPlaceInArrays)
{
    const std::vector<uint32_t> bytes = {0, 4, 36, 60, 16, 8, 20, 12};
    // An element takes 16 bytes of an object and 8 dwords for both together. Byte 36 of the first
    // object is dword 1 of element 2: 8 * 2 + 0 + 1 = 17. Byte 20 of the second is 8 * 1 + 4 + 1 =
    // 13.
    const auto dword = [&](uint32_t lane, uint32_t component) {
        const uint32_t object = lane / 4, byte = bytes[4 * object + component];
        return 8 * (byte / 16) + 4 * object + byte / 4 % 4;
    };
    for (const uint8_t mask : {0b1111, 0b0110}) {
        Program program(RenderCoreFamily::FamB);
        program.on.context->addressRegisters.Set(2 * FlowKernel::kState, 1, 0); // what the kernel returns
        program.on.context->temporaries.Set(100, kScratch);
        // Four elements have 64 bytes for an object, so the highest address above, 60, is the last
        // dword inside.
        ASSERT_TRUE(Ok(program.on.context->arrays.SetAt(5, {.registers = 4})));
        CShaderInstruction il;
        il.SetHeader(Op::StoreIndexedTemporary);
        il.SetDestinationRegister(0, {ILRegister::Temporary, 5, mask});
        // Turns the order of the addresses around, so that ignoring the swizzle would change the
        // result.
        il.SetSourceRegister(0, {ILRegister::Temporary, kScratch, SShaderSwizzle::Of(3, 2, 1, 0)});
        il.SetSourceRegister(1, {ILRegister::Immediate, 1});
        program.on.Translate(il);
        ASSERT_EQ(program.on.status, ErrorCode::Success);
        // The write itself is left out: the kernel runs just the instructions that compute its
        // addresses, and those are what is compared.
        for (CIRInstruction& ir : program.on.block->instructions)
            if (ir.opcode != IROpcode::ScratchScatteredWrite) {
                ASSERT_EQ(ir.EmitNativeCode(program.kernel.emitter), ErrorCode::Success);
            }
        program.kernel.Finish();

        std::vector<uint32_t> expected;
        // With the mask 0b0110, lanes 0 and 3 use component 1, which the swizzle maps to address
        // 2: lane 0 expects byte 36, dword 17. With 0b1111 each lane has its own component.
        for (uint32_t lane = 0; lane < 8; ++lane) // components without a place of their own follow the first
            expected.push_back(dword(lane, 3 - (mask >> lane % 4 & 1 ? lane % 4 : 1)));
        EXPECT_EQ(program.kernel.Execute(std::vector<uint32_t>(8), {{100, bytes}}), expected);
    }
}

// Registers that a program reaches by an index of its own for each object.
class Indexing
{
public:
    // kIndex and kValue become the temporaries 1 and 2. The indexed registers start at kFirst, and
    // the map takes kMap and the one after it.
    static constexpr uint32_t kIndex = 100, kFirst = 20, kMap = 60, kValue = 110; // native registers
    // Registers 0, 1, 3 and 5. Since 2 is missing, the place of 3 and 5 among the declared ones
    // differs from their number.
    static constexpr uint32_t kRegisters = 0b101011;                              // declared, and so on

    explicit Indexing(RenderCoreFamily family) : program(family)
    {
        CVec4TranslationContext& context = *program.on.context;
        context.temporaries.Set(kIndex, 1);
        context.temporaries.Set(kValue, 2);
        context.translated.Take(110);
        // Fills the registers so that a value names its origin: 2304 is dword 4 of r23.
        for (uint32_t reg = kFirst; reg < kFirst + 20; ++reg)
            for (uint32_t dword = 0; dword < 8; ++dword)
                registers[reg].push_back(100 * reg + dword);
        // y is 2 for the first object and 4 for the second. A 9 would lead elsewhere if another
        // component were taken.
        registers[kIndex] = {9, 2, 9, 9, 9, 4, 9, 9};
        registers[kValue] = {1, 2, 3, 4, 5, 6, 7, 8};
        // For the registers 0 to 3, 4 and 5: how many declared ones there are before.
        registers[kMap] = {0x02000100, 0x00000300, 0, 0, 0x02000100, 0x00000300, 0, 0};
        registers[kMap + 1] = std::vector<uint32_t>(8);
    }
    static SShaderSourceRegisterToken Index() { return {ILRegister::Temporary, 1, SShaderSwizzle::YYYY}; }

    // Moves an element into kState, which the kernel returns. Without isIndexed the index register
    // is set but not flagged, so the offset alone chooses and both objects read the same element.
    void Read(ILRegister kind, uint32_t number, uint32_t offset, bool isIndexed)
    {
        Move([&](CShaderInstruction& il) {
            il.SetDestinationRegister(0, {ILRegister::Temporary, kState});
            SShaderSourceRegisterToken source(kind, number);
            source.hasIndirect = isIndexed;
            source.hasIndirectOffset = true;
            il.SetSourceRegister(0, source);
            il.SetSourceIndirectRegister(0, Index());
            il.SetSourceIndirectOffset(0, static_cast<int32_t>(offset));
        });
    }
    // Stores temporary 2 through the index, so one instruction can reach a different register for
    // each object.
    void Write(ILRegister kind, uint32_t number, uint32_t offset, SShaderWriteMask mask)
    {
        Move([&](CShaderInstruction& il) {
            SShaderDestinationRegisterToken destination(kind, number, mask);
            destination.hasIndirect = destination.hasIndirectOffset = true;
            il.SetDestinationRegister(0, destination);
            il.SetDestinationIndirectRegister(0, Index());
            il.SetDestinationIndirectOffset(0, static_cast<int32_t>(offset));
            il.SetSourceRegister(0, {ILRegister::Temporary, 2});
        });
    }
    // Finishes the kernel's code, so the reads and writes have to be added before.
    std::vector<uint32_t> Run()
    {
        program.kernel.Finish();
        return program.kernel.Execute(std::vector<uint32_t>(8), registers);
    }
    // An element for each object.
    static std::vector<uint32_t> Elements(uint32_t first, uint32_t second)
    {
        std::vector<uint32_t> values;
        for (uint32_t dword = 0; dword < 8; ++dword)
            values.push_back(100 * (kFirst + (dword < 4 ? first : second)) + dword);
        return values;
    }

    Program program;
    std::map<unsigned, std::vector<uint32_t>> registers;

private:
    // Read and Write differ just in the operands that fill sets; translating and emitting are the
    // same for both.
    template <class Fill>
    void Move(const Fill& fill)
    {
        CShaderInstruction il;
        il.SetHeader(Op::MoveInt);
        fill(il);
        program.on.Translate(il);
        ASSERT_EQ(program.on.status, ErrorCode::Success);
        for (CIRInstruction& ir : program.on.block->instructions)
            ASSERT_EQ(ir.EmitNativeCode(program.kernel.emitter), ErrorCode::Success) << TestTools::ToText(ir);
    }
};

TEST(Vec4Programs, ObjectsIndexRegistersEachForItself)
{
    for (const RenderCoreFamily family : kFamilies) {
        SCOPED_TRACE(static_cast<uint32_t>(family));
        const SIndexedArray array = {
            .firstRegister = Indexing::kFirst, .registers = 6, .isInRegisters = true};
        Indexing read(family), write(family);
        ASSERT_TRUE(Ok(read.program.on.context->arrays.SetAt(5, array)));
        // The offset 1 and the indices 2 and 4 give the elements 3 and 5.
        read.Read(ILRegister::Temporary, 5, 1, true);
        EXPECT_EQ(read.Run(), Indexing::Elements(3, 5));

        ASSERT_TRUE(Ok(write.program.on.context->arrays.SetAt(5, array)));
        // Puts 1 to 4 into element 3 for the first object and 5 to 8 into element 5 for the
        // second. Reading element 3 for both then shows that the second object's half of r23 kept
        // 2304 to 2307.
        write.Write(ILRegister::Temporary, 5, 1, SShaderWriteMask::XYZW);
        write.Read(ILRegister::Temporary, 5, 3, false);
        EXPECT_EQ(write.Run(), (std::vector<uint32_t>{1, 2, 3, 4, 2304, 2305, 2306, 2307}));

        // Inputs lie side by side, without those that are not declared.
        for (const uint32_t declared : {0b111111u, Indexing::kRegisters}) {
            Indexing inputs(family);
            inputs.program.stage.inputs = declared;
            inputs.program.on.context->allInputs.Set(Indexing::kFirst);
            inputs.program.on.context->allInputCount = std::popcount(declared);
            inputs.program.on.context->inputMap.Set(Indexing::kMap, 0);
            inputs.program.on.context->inputMap.Set(Indexing::kMap + 1, 1);
            inputs.Read(ILRegister::Input, 0, 1, true);
            // With gaps, register 3 follows two declared ones (0 and 1) and register 5 three (0, 1
            // and 3), so they lie at the places 2 and 3. Without gaps, place and number are the
            // same.
            EXPECT_EQ(inputs.Run(),
                      declared == Indexing::kRegisters ? Indexing::Elements(2, 3) : Indexing::Elements(3, 5));
        }

        // Outputs have registers of their own.
        Indexing outputs(family);
        outputs.program.stage.outputs = outputs.program.stage.indexedOutputs = Indexing::kRegisters;
        // Steps of two keep an index from being simply added to the first register: output 3 is
        // r26 and output 5 is r30.
        for (uint32_t i = 0; i < 6; ++i)
            outputs.program.on.context->outputs.Set(Indexing::kFirst + 2 * i, i);
        outputs.program.on.context->outputMap.Set(Indexing::kMap, 0);
        outputs.program.on.context->outputMap.Set(Indexing::kMap + 1, 1);
        // The mask is x and z. The first object puts 1 and 3 into output 3 and leaves 2601 and
        // 2603; the second writes output 5, so its half of r26 is unchanged.
        outputs.Write(ILRegister::Output, 0, 1, 0b0101);
        outputs.Read(ILRegister::Output, 3, 0, false);
        EXPECT_EQ(outputs.Run(), (std::vector<uint32_t>{1, 2601, 3, 2603, 2604, 2605, 2606, 2607}));
    }
}

} // namespace
} // namespace OXA
