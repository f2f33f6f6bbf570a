/*
 * Checks which single shader instructions CShaderInstruction::Compile accepts and which it
 * refuses. A table drives the main test: for each row a fresh instruction gets its opcode and
 * plain operands, the row's function then alters it, and the returned error code is compared with
 * the expected one. Two further tests build their instruction by hand, one to look at the stored
 * swizzle as well, the other to go through types and sizes of printed arguments.
 */
#include "il_instruction.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using Version = SHADER_VERSION_TYPE;
using Change = void (*)(CShaderInstruction&);

// Rows are filled by position. The version stands last with a default, so a row that leaves it out
// is compiled for V3. The change is a plain function pointer, so the lambdas in the table must not
// capture anything.
struct Case
{
    const char* what;
    ILOpcode opcode;
    Change change;
    bool valid;
    Version version = Version::V3;
};

SShaderSourceRegisterToken With(SShaderSourceRegisterToken token, void (*change)(SShaderSourceRegisterToken&))
{
    change(token);
    return token;
}

// These set the flag alone. The register that does the indexing is stored apart in the
// instruction, where Compile below puts r0.x for every operand before a row runs.
constexpr auto kIndirect = [](SShaderSourceRegisterToken& t) { t.hasIndirect = true; };
constexpr auto kAccess = [](SShaderSourceRegisterToken& t) { t.hasAccess = true; };
constexpr auto kNegate = [](SShaderSourceRegisterToken& t) { t.negate = true; };

// All operands are plain temporaries before a case changes one.
ErrorCode Compile(const Case& c)
{
    CShaderInstruction instruction;
    // Must come first: both loops ask the instruction how many operands it has, and only the
    // header names the opcode.
    instruction.SetHeader(c.opcode);
    for (uint32_t d = 0; d < instruction.GetNumDestinations(); ++d) {
        instruction.SetDestinationRegister(d, {ILRegister::Temporary, d});
        // Filled although no operand is indexed yet, so that a row needs only to set a flag. One
        // channel is chosen because an index is a single number.
        instruction.SetDestinationIndirectRegister(d, {ILRegister::Temporary, 0, SShaderSwizzle::XXXX});
    }
    for (uint32_t s = 0; s < instruction.GetNumSources(); ++s) {
        instruction.SetSourceRegister(s, {ILRegister::Temporary, s});
        instruction.SetSourceIndirectRegister(s, {ILRegister::Temporary, 0, SShaderSwizzle::XXXX});
        instruction.SetSourceAccessRegister(s, {ILRegister::Temporary, 0, SShaderSwizzle::XXXX});
    }
    // Runs after the defaults, so whatever a row sets wins. It is called without a null check,
    // hence the empty lambda in rows that change nothing.
    c.change(instruction);
    return instruction.Compile(c.version);
}

using I = CShaderInstruction;

const Case kCases[] = {
    {"plain operands", ILOpcode::AddFloat, [](I&) {}, true},
    {"unknown opcode", ILOpcode::NoCounterpart, [](I&) {}, false},
    {"missing comparison", ILOpcode::CompareSelectFloat, [](I&) {}, false},
    {"comparison", ILOpcode::CompareSelectFloat, [](I& i) { i.GetHeader().comparison = ILComparison::Less; },
     true},
    {"unknown comparison", ILOpcode::CompareSelectFloat,
     [](I& i) { i.GetHeader().comparison = static_cast<ILComparison>(7); }, false},
    {"missing test", ILOpcode::ConditionalMove, [](I&) {}, false},
    {"test", ILOpcode::ConditionalMove, [](I& i) { i.GetHeader().test = ILTest::Zero; }, true},
    {"unknown test", ILOpcode::ConditionalMove, [](I& i) { i.GetHeader().test = static_cast<ILTest>(3); },
     false},
    {"texel offsets", ILOpcode::LoadTexel, [](I& i) { i.SetSourceAddressOffset(-8, 7, 0); }, true},
    // OpenGL's applications may ask for it: they read some texel, but their programs work.
    {"far texel", ILOpcode::LoadTexel, [](I& i) { i.SetSourceAddressOffset(0, 0, 8); }, true},

    {"input as destination", ILOpcode::Move,
     [](I& i) { i.GetDestinationRegister(0).kind = ILRegister::Input; }, false},
    {"indexed destination", ILOpcode::Move, [](I& i) { i.GetDestinationRegister(0).hasIndirect = true; },
     true},
    {"destination indexed by several channels", ILOpcode::Move,
     [](I& i) {
         // The row before sets just this flag and passes with index channel XXXX; here XYZW leaves
         // open which of four channels is the index.
         i.GetDestinationRegister(0).hasIndirect = true;
         i.GetDestinationIndirectRegister(0).swizzle = SShaderSwizzle::XYZW;
     },
     false},
    {"memory written", ILOpcode::StoreRaw,
     [](I& i) {
         i.SetDestinationRegister(0, {ILRegister::UAV, 0});
     },
     true},
    {"memory updated", ILOpcode::AtomicReturnAdd,
     [](I& i) {
         i.SetDestinationRegister(1, {ILRegister::SharedMemory, 0});
     },
     true},
    {"memory as a plain result", ILOpcode::Move,
     [](I& i) {
         // The same operand passes as the destination of StoreRaw above, so it is the opcode that
         // decides whether memory may be written.
         i.SetDestinationRegister(0, {ILRegister::UAV, 0});
     },
     false},
    {"pointer moved", ILOpcode::Move,
     [](I& i) {
         i.SetDestinationRegister(0, {ILRegister::Pointer, 0});
         i.SetSourceRegister(0, {ILRegister::Pointer, 1});
     },
     true},
    {"pointer as condition", ILOpcode::ConditionalMove,
     [](I& i) {
         // Without a test the row would fail for the reason of "missing test", and the pointer
         // would not be checked.
         i.GetHeader().test = ILTest::Zero;
         i.SetSourceRegister(0, {ILRegister::Pointer, 1});
     },
     false},

    {"negated predicate", ILOpcode::Move,
     [](I& i) {
         i.GetHeader().hasPredicate = true;
         i.SetPredicateRegister(With({ILRegister::Predicate, 0}, kNegate));
     },
     true},
    {"absolute predicate", ILOpcode::Move,
     [](I& i) {
         i.GetHeader().hasPredicate = true;
         i.SetPredicateRegister({ILRegister::Predicate, 0});
         i.GetPredicateRegister().absolute = true;
     },
     false},
    {"predicate tested", ILOpcode::If,
     [](I& i) {
         i.GetHeader().test = ILTest::NonZero;
         i.SetSourceRegister(0, {ILRegister::Predicate, 0, SShaderSwizzle::YYYY});
     },
     true},
    {"predicate moved", ILOpcode::Move,
     [](I& i) {
         i.SetSourceRegister(0, {ILRegister::Predicate, 0, SShaderSwizzle::YYYY});
     },
     false},

    {"negated float", ILOpcode::AddFloat, [](I& i) { i.GetSourceRegister(1).negate = true; }, true},
    {"negated unsigned value", ILOpcode::AddUInt, [](I& i) { i.GetSourceRegister(1).negate = true; }, false},

    {"sampler in its place", ILOpcode::Sample,
     [](I& i) {
         // Source 1 is the resource and source 2 the sampler. Later rows set just one of them and
         // still pass, so a temporary left in the other slot is no reason for refusal.
         i.SetSourceRegister(1, {ILRegister::Resource, 0});
         i.SetSourceRegister(2, {ILRegister::Sampler, 0});
     },
     true},
    {"sampler in the resource's place", ILOpcode::Sample,
     [](I& i) {
         i.SetSourceRegister(1, {ILRegister::Sampler, 0});
     },
     false},
    {"indexed resource of known type", ILOpcode::Sample,
     [](I& i) {
         i.SetSourceRegister(1, With({ILRegister::Resource, 0}, kIndirect));
         i.SetResourceType(SHADER_RESOURCE_TYPE::Texture2D);
     },
     true},
    {"indexed resource of unknown type", ILOpcode::Sample,
     [](I& i) {
         i.SetSourceRegister(1, With({ILRegister::Resource, 0}, kIndirect));
     },
     false},
    {"indexed resource with a number", ILOpcode::Sample,
     [](I& i) {
         // With an index register the resource number has to be 0: the row with number 0 and the
         // same type passes, this one with 2 does not.
         i.SetSourceRegister(1, With({ILRegister::Resource, 2}, kIndirect));
         i.SetResourceType(SHADER_RESOURCE_TYPE::Texture2D);
     },
     false},
    {"array of samplers", ILOpcode::Sample,
     [](I& i) {
         i.SetSourceRegister(2, With({ILRegister::Sampler, 3}, kAccess));
     },
     true, Version::V5},
    {"array of samplers too early", ILOpcode::Sample,
     [](I& i) {
         i.SetSourceRegister(2, With({ILRegister::Sampler, 3}, kAccess));
     },
     false},
    {"array of constant buffers", ILOpcode::Move,
     [](I& i) {
         i.SetSourceRegister(0, With({ILRegister::ConstantBuffer, 3}, kAccess));
     },
     true, Version::V5},
    {"array of constant buffers too early", ILOpcode::Move,
     [](I& i) {
         i.SetSourceRegister(0, With({ILRegister::ConstantBuffer, 3}, kAccess));
     },
     false},
    {"constant buffer chosen at run time", ILOpcode::Move,
     [](I& i) {
         // V3 does take an access register when the buffer number is 0; number 3, as above, is
         // taken by V5 and refused by V3.
         i.SetSourceRegister(0, With({ILRegister::ConstantBuffer, 0}, kAccess));
     },
     true},

    {"immediate of two values", ILOpcode::Move,
     [](I& i) {
         i.SetSourceRegister(0, {ILRegister::Immediate, 2});
     },
     false},
    {"shuffled cycle counter", ILOpcode::Move,
     [](I& i) {
         i.SetSourceRegister(0, {ILRegister::CycleCounter, 0, SShaderSwizzle::Of(1, 0, 3, 3)});
     },
     true},
    {"cycle counter beyond its halves", ILOpcode::Move,
     [](I& i) {
         // Channels 0, 1 and 3 pass in the row with the shuffled counter; a single channel 2 is
         // enough to refuse the operand.
         i.SetSourceRegister(0, {ILRegister::CycleCounter, 0, SShaderSwizzle::Of(2, 0, 0, 0)});
     },
     false},
    {"rasterizer asked", ILOpcode::SampleInfoUInt,
     [](I& i) {
         i.SetSourceRegister(0, {ILRegister::Rasterizer, 0});
     },
     true},
    {"kind without a meaning", ILOpcode::Move,
     [](I& i) {
         i.SetSourceRegister(0, {static_cast<ILRegister>(63), 0});
     },
     false},
};

TEST(InstructionRules, AcceptWhatTheOpcodeTakes)
{
    // EXPECT lets the loop go on after a wrong row, and the row's text tells which one it was. A
    // refusal has to be exactly Failure; another error code counts as wrong.
    for (const Case& c : kCases)
        EXPECT_EQ(Compile(c), c.valid ? ErrorCode::Success : ErrorCode::Failure) << c.what;
}

TEST(InstructionRules, ReadImmediatesInTheirChannels)
{
    for (const uint32_t swizzle : {0x55u, 0xE4u, 0x1Bu}) {
        CShaderInstruction move;
        move.SetHeader(ILOpcode::Move);
        move.SetDestinationRegister(0, {ILRegister::Temporary, 0});
        move.SetSourceRegister(0, {ILRegister::Immediate, 4, swizzle});
        EXPECT_EQ(Ok(move.Compile(Version::V3)), swizzle != 0x1B);
        // Holds in all three rounds, even for 0x1B, where Compile is expected to fail: whichever
        // of these swizzles was passed in, 0xE4 is what is stored afterwards.
        EXPECT_EQ(move.GetSourceRegister(0).swizzle, 0xE4u);
    }
}

TEST(InstructionRules, DescribePrintedArguments)
{
    struct Argument
    {
        uint32_t type;
        int32_t size;
        ILRegister kind;
        bool valid;
    };
    // Type 7 goes with a pointer and takes size 16 or -1 but not -5; type 3 goes with a temporary
    // and takes -1 but not 4. Types 0 and 9 are refused with the operand and size that type 3
    // passes with.
    for (const Argument& a :
         {Argument{7, 16, ILRegister::Pointer, true}, Argument{7, -1, ILRegister::Pointer, true},
          Argument{7, -5, ILRegister::Pointer, false}, Argument{7, 16, ILRegister::Temporary, false},
          Argument{3, -1, ILRegister::Temporary, true}, Argument{3, 4, ILRegister::Temporary, false},
          Argument{0, -1, ILRegister::Temporary, false}, Argument{9, -1, ILRegister::Temporary, false}}) {
        CShaderInstruction print;
        // The counts match the operands set below: two destinations and one source. ASSERT ends
        // the test if this fails, as the setters need those operands.
        ASSERT_EQ(print.InitVariable(2, 1), ErrorCode::Success);
        print.SetHeader(ILOpcode::Printf);
        print.SetDestinationRegister(0, {ILRegister::Temporary, 0});
        print.SetDestinationRegister(1, {ILRegister::UAV, 0});
        print.SetSourceRegister(0, {a.kind, 0});
        print.SetPrintfDataType(0, a.type);
        print.SetPrintfDataSize(0, a.size);
        EXPECT_EQ(Ok(print.Compile(Version::V3)), a.valid) << a.type << ", " << a.size;
    }
}

} // namespace
} // namespace OXA
