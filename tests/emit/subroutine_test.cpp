/*
 * Runs kernels with calls and returns and compares each lane's final state with a model of the
 * same program in plain C++. The functions F and G and Program::Meaning are that model, while
 * Program writes the matching instructions once for each way of linking. Each step mixes a number
 * into the state, so a body that is skipped, repeated or returned from to the wrong place shows up
 * in the result. Interface calls get a program of their own, in which the caller's register picks
 * the body. The remaining tests look at failures, emitted text and folding without running
 * anything.
 */
#include "emit/flow_kernel.h"
#include "ir/classes/control/subroutine.h"
#include "ir/values/folding.h"
#include "native/function_jumps.h"
#include "shared/interface_declarations.h"
#include "shared/platform.h"
#include "shared/random_programs.h"

namespace OXA {
namespace {

using testing::ElementsAre;
using TestTools::Emission;
using TestTools::FlowKernel;
using TestTools::kFamilies;
using TestTools::Lanes;
using TestTools::Mixed;
using TestTools::ParseInstruction;
using enum IROpcode;
using enum RenderCoreFamily;

// How functions find back: f and g return by different elements of a register, or by the stack.
struct Linkage
{
    // Comes first in the main part; it prepares the stack and is a NoOperation where there is
    // nothing to prepare.
    const char* start;
    const char* callF;
    const char* callG;
    const char* entry;
    const char* returnF;
    const char* returnG;
};
// F calls G, so their return addresses must not overwrite each other: F uses element 0 of r60 and
// G element 2. The second row gives 4294967295 instead of an element and leaves the order to the
// stack. In the third, the call to G names its element through r60[2].
constexpr Linkage kLinkages[] = {
    {"NoOperation", "FunctionCall = L1, 0, r60", "FunctionCall = L2, 2, r60", "FunctionEntry",
     "FunctionReturn = 0, r60", "FunctionReturn = 2, r60"},
    {"ReturnStackInitialise = r60", "FunctionCall = L1, 4294967295, r60",
     "FunctionCall = L2, 4294967295, r60", "FunctionEntry", "FunctionReturn = 4294967295, r60",
     "FunctionReturn = 4294967295, r60"},
    {"NoOperation", "SubroutineCall = L1, 0, r60", "SubroutineCall = L2, 0, r60[2]", "SubroutineEntry = 0",
     "SubroutineReturn = 0, r60", "SubroutineReturn = 2, r60"},
};

// Mirrors the body that Program::Write places at label 2. The numbers and bits have to be changed
// in both together.
uint32_t G(uint32_t state)
{
    state = Mixed(state, 17);
    return state & 4 ? state : Mixed(state, 23);
}

uint32_t F(uint32_t state)
{
    state = Mixed(state, 5);
    if (state & 2)
        return state;
    // Bit 8 decides on the nested call, so some lanes reach G from here and others from the main
    // part, with different places to return to.
    return Mixed(state & 8 ? G(state) : state, 7);
}

class Program
{
public:
    Program(FlowKernel& kernel, const Linkage& linkage) : kernel_(kernel), linkage_(linkage) {}

    // Both functions lie before the main part, so the kernel starts with a jump over them. The
    // calls name them as L1 and L2, which fixes their labels.
    void Write()
    {
        constexpr uint32_t kMain = 3;
        ASSERT_EQ(EmitJumpToLabel(kernel_.emitter, kMain), ErrorCode::Success);
        Function(1, 5, 2, linkage_.returnF);
        When(8, linkage_.callG);
        kernel_.Mix(7);
        kernel_.Add(linkage_.returnF);
        Function(2, 17, 4, linkage_.returnG);
        kernel_.Mix(23);
        kernel_.Add(linkage_.returnG);

        kernel_.Place(kMain);
        kernel_.Add(linkage_.start);
        kernel_.Add(linkage_.callF);
        When(16, linkage_.callG);
        kernel_.Mix(3);
        // A second call to F from another place, so a return address left from the first call
        // would lead to the wrong spot.
        When(32, linkage_.callF);
    }
    // The model of the main part in Write, in the same order. Each test of a bit sees the state as
    // the step before left it.
    static uint32_t Meaning(uint32_t state)
    {
        state = F(state);
        state = Mixed(state & 16 ? G(state) : state, 3);
        return state & 32 ? F(state) : state;
    }

private:
    // Its head: lanes that have one of the bits return early.
    void Function(uint32_t label, uint32_t value, uint32_t bits, const char* back)
    {
        kernel_.Place(label);
        kernel_.Add(linkage_.entry);
        kernel_.Mix(value);
        // Lanes that return here leave while the others go on with the body, so the lanes of one
        // call come back at different times.
        When(bits, back);
    }
    void When(uint32_t bits, const char* instruction)
    {
        // Each use takes two fresh labels, starting at 10, which keeps them apart from 1 to 3 for
        // the functions and the main part. The If has no other branch, so both of its targets are
        // the EndIf.
        const uint32_t end = label_++, behind = label_++;
        kernel_.Test(bits);
        kernel_.Flow(If, {end, end});
        kernel_.Add(instruction);
        kernel_.Place(end);
        kernel_.Flow(EndIf, {behind});
        kernel_.Place(behind);
    }

    FlowKernel& kernel_;
    const Linkage& linkage_;
    uint32_t label_ = 10;
};

TEST(Subroutine, FunctionsReturnToWhereTheyWereCalled)
{
    for (const RenderCoreFamily family : kFamilies)
        for (const Linkage& linkage : kLinkages)
            for (const uint32_t seed : TestTools::Seeds(10)) {
                SCOPED_TRACE(testing::Message()
                             << linkage.callF << ", family " << static_cast<uint32_t>(family));
                FlowKernel kernel(family);
                // Even and odd seeds run the same programs without and with the workaround.
                kernel.hardware.workarounds.Set(Workaround::SwitchAtCall, seed % 2);
                Program(kernel, linkage).Write();
                std::vector<uint32_t> states = Lanes(8, seed);
                const std::vector<uint32_t> results = kernel.Run(states);
                // The inputs are replaced by the expected results only now, after the kernel has
                // run with them.
                std::ranges::transform(states, states.begin(), Program::Meaning);
                ASSERT_EQ(results, states);
            }
}

// The client picks one of two bodies by the distance that the function tables tell. Where programs share it,
// it doesn't depend on what the program does.
TEST(Subroutine, InterfaceCallsReachTheBodyThatTheClientPicks)
{
    using Declarations = TestTools::InterfaceDeclarations;
    for (const RenderCoreFamily family : kFamilies)
        for (const auto& [filling, isShared] :
             {std::pair{0, false}, {17000, false}, {0, true}, {17000, true}})
            for (const uint32_t body : {0, 1}) {
                SCOPED_TRACE(testing::Message() << "family " << static_cast<uint32_t>(family) << ", body "
                                                << body << ", shared " << isShared);
                FlowKernel kernel(family);
                kernel.filling = filling;
                kernel.code.subroutines.areShared = isShared;
                // Marks the start of a body and ties it to its declaration, which is how the
                // call's table finds it.
                const auto open = [&](uint32_t number) {
                    const RefPtr<CIRInstruction> ir = CreateInstruction(kernel, InterfaceBody, 8, {});
                    As<CIRSubroutine>(*ir).function = Declarations::kBodies[number];
                    ASSERT_EQ(ir->EmitNativeCode(kernel.emitter), ErrorCode::Success);
                };
                kernel.Mix(3);
                kernel.Add<CIRSubroutine>("InterfaceCall = r60[2], 4, 0", [](CIRSubroutine& call) {
                    EXPECT_EQ(call.SetJumpTable(2, Declarations::kBodies), ErrorCode::Success);
                    // Static, so that the array still exists when the kernel is finished and run,
                    // long after this function has returned.
                    static constexpr uint32_t kTables[] = {0, 1};
                    call.tables = kTables;
                });
                open(0);
                kernel.Mix(5);
                // Skips the second body. That one has no return of its own and runs straight on
                // into L1.
                kernel.Add(family == FamB ? "InterfaceReturn r62 = L1" : "InterfaceReturn = L1");
                open(1);
                kernel.Mix(7);
                kernel.Place(1);
                kernel.Mix(11);

                Declarations declarations;
                const SubroutineDeclarations subroutines = declarations;
                kernel.Finish({.schedules = true, .subroutines = &subroutines});
                std::vector<uint32_t> states = Lanes(8, 1);
                if (isShared) {
                    // Shared distances depend on the body's number alone: one instruction for body
                    // 0 and two for body 1, whatever the filling. FamA counts them in units of 8
                    // bytes, the others in bytes.
                    const uint32_t unit = family == FamA ? 8 : 1;
                    EXPECT_EQ(declarations.Slot(body, 0), (body + 1) * sizeof(SNativeInstruction) / unit);
                }
                // The distance goes into dword 2 of register 60, where the call looks for it as
                // r60[2]. It is asked for after Finish, which is given the declarations.
                const std::vector<uint32_t> results =
                    kernel.Execute(states, {{60, {0, 0, declarations.Slot(body, 0)}}});
                for (uint32_t& state : states)
                    state = Mixed(Mixed(Mixed(state, 3), body == 0 ? 5 : 7), 11);
                ASSERT_EQ(results, states);
            }
}

TEST(Subroutine, CallsWithoutAPlaceForTheirReturnAddressFail)
{
    Emission emission(FamC);
    // FunctionCall takes this number as a sign to use the stack, but SubroutineCall needs a real
    // element and reports an error.
    const RefPtr<CIRInstruction> call = ParseInstruction(emission, "SubroutineCall = L1, 4294967295, r60");
    EXPECT_THAT(emission.LinesOf(*call), ElementsAre("status 2"));
}

// Where two IR registers share a general one, a stack may start in the upper half.
TEST(Subroutine, TheReturnStackKeepsToItsRegisters)
{
    Emission emission(FamA);
    emission.emitter.SetRegisterLayout(RegisterLayout::Pairs);
    const RefPtr<CIRInstruction> start = ParseInstruction(emission, "ReturnStackInitialise(4) = r61");
    // Register 61 begins at byte 61 * 16 = 976, which is word 8 of r30. The stack pointer kept
    // there starts at 0x3d8 = 984, 8 bytes further on.
    EXPECT_THAT(emission.LinesOf(*start), ElementsAre("move(1) r30.8<1>:u16, 0x3d8:u32 {no-mask}"));
}

// FamB takes the distance from a register unless the callees behind the return are short.
TEST(Subroutine, ShortInterfaceReturnsNeedNoRegister)
{
    // The two distances lie on either side of the limit. At 1365, folding drops the destination
    // and one line is emitted; at 1366 the register stays and the return takes two. The target L1
    // is the same in both.
    for (const uint32_t distance : {1365u, 1366u}) {
        Emission emission(FamB);
        const RefPtr<CIRInstruction> back = ParseInstruction(emission, "InterfaceReturn r62 = L1");
        back->SetJumpDistance(distance);
        CConstantRegisterTable constants;
        SIRFolding propagation{constants};
        ASSERT_EQ(back->Fold(propagation), ErrorCode::Success);
        EXPECT_EQ(propagation.changes, distance == 1365 ? 1u : 0u);
        EXPECT_EQ(back->DestinationCount(), distance == 1365 ? 0u : 1u);
        EXPECT_EQ(back->Source(0).Immediate(), 1u);
        EXPECT_EQ(emission.LinesOf(*back).size(), distance == 1365 ? 1u : 2u);
    }
}

} // namespace
} // namespace OXA
