/*
 * Exercises the state that collects what a shader declares and the program that goes with it. Most
 * tests make a state with MakeState, declare registers, interfaces or instructions on it, run one
 * pass such as CompressDeclarations, PruneOutputs or RecordInputUses, and read the results from
 * the state's public members. The order matters: declarations come before the pass that summarises
 * them, and declarations can't be copied into a state that is already packed. BodiesOf and
 * NumbersOf turn records of the interface tests into plain vectors to compare.
 */
#include "il/il_state.h"

#include "il/declarations_functions.h"
#include "il/declarations_indexed_temp.h"
#include "shared/il_program.h"

#include <gmock/gmock.h>

namespace OXA {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The state has no layout and room for 34 inputs and 34 outputs, so 33 is the highest register.
// The tests on indexed ranges and on pruning depend on that number.
RefPtr<SShaderILState> MakeState(SHADER_VERSION_TYPE version = SHADER_VERSION_TYPE::V4)
{
    RefPtr<SShaderILState> state = SShaderILState::Create(version, {});
    EXPECT_TRUE(state && Ok(state->CreateStageDeclarations(34, 34)));
    return state;
}

TEST(ShaderILState, HasRoomForTheConstantBuffersOfTheLayout)
{
    struct Case
    {
        bool hasLayout;
        uint32_t first, last, registers;
    };
    // Both ends of the range belong to it: 8 to 23 makes 23 - 8 + 1 = 16 registers. A range that
    // ends before it starts has none. For 0 to 0xFFFFFFFF the same sum would wrap to 0 in 32 bits,
    // so the expected result is the upper limit instead.
    for (const Case& c : {Case{false, 0, 0, 16},
                          {true, 8, 23, 16},
                          {true, 0, 3, 4},
                          {true, 5, 2, 0},
                          {true, 0, 0xFFFFFFFF, kBindingTableEnd}}) {
        SShaderInputDescriptor bindings{.hasLayout = c.hasLayout};
        bindings.layout.firstConstantBuffer = c.first;
        bindings.layout.lastConstantBuffer = c.last;
        const auto state = SShaderILState::Create(SHADER_VERSION_TYPE::V4, bindings);
        EXPECT_EQ(state->constantBuffers->GetMaxRegisters(), c.registers) << c.first << " to " << c.last;
    }
}

TEST(ShaderILState, NotesWhatSpecialInputsAndOutputsThereAre)
{
    const auto state = MakeState();
    state->DeclareInput(2, SHADER_USAGE::InstanceID, SHADER_MASK::Y);
    state->DeclareInput(3, SHADER_USAGE::InstanceID, SHADER_MASK::X);
    EXPECT_TRUE(state->instanceId.isDeclared);
    EXPECT_EQ(state->instanceId.reg, 2u); // the first one counts
    EXPECT_EQ(state->instanceId.channels, SHADER_MASK::Y);
    EXPECT_FALSE(state->vertexId.isDeclared);

    // A position alone doesn't count as a clip output. The flag is set while declaring, but the
    // channel masks and packed numbers further down are read after CompressDeclarations.
    state->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    EXPECT_FALSE(state->hasClipOutputs);
    state->DeclareOutput(2, SHADER_USAGE::ClipDistance, SHADER_MASK::X | SHADER_MASK::Y);
    state->DeclareOutput(2, SHADER_USAGE::CullDistance, SHADER_MASK::Z);
    state->DeclareOutput(5, SHADER_USAGE::ClipDistance, SHADER_MASK::W);
    EXPECT_TRUE(state->hasClipOutputs);

    state->CompressDeclarations();
    EXPECT_TRUE(state->declaresClipOutputs);
    // The masks of the registers are merged: X and Y of register 2 give 0b0011 and W of register 5
    // gives 0b1000. The cull distance in Z of register 2 is kept apart.
    EXPECT_EQ(state->clipDistanceChannels, 0b1011u);
    EXPECT_EQ(state->cullDistanceChannels, 0b0100u);
    // Declared registers 0, 2 and 5 get the consecutive numbers 0, 1 and 2. Register 1 isn't
    // declared and reads 0 as well, so a 0 here doesn't tell whether a register exists.
    EXPECT_EQ(state->packedOutputs[0], 0);
    EXPECT_EQ(state->packedOutputs[1], 0);
    EXPECT_EQ(state->packedOutputs[2], 1);
    EXPECT_EQ(state->packedOutputs[5], 2);
}

TEST(ShaderILState, IndexedRangesEndWithTheDeclaration)
{
    const auto state = MakeState();
    // The ranges cover 1 to 3 and 3 to the end. Register 3 lies in both but counts once, and the
    // open range stops at 33, which leaves 33 registers from 1 to 33.
    state->DeclareIndexedInputs(1, 3);
    state->DeclareIndexedInputs(3, 0xFFFFFFFF);
    EXPECT_EQ(state->inputs->GetNumIndexedInputRegisters(), 33u);
    EXPECT_FALSE(state->inputs->IsIndexed(0));
    EXPECT_TRUE(state->inputs->IsIndexed(33));
}

TEST(ShaderILState, SharedMemoryIsDeclaredOnceInWholeDwords)
{
    const auto state = MakeState();
    // Six bytes are no whole number of dwords, so this declaration leaves nothing behind and the
    // next one still counts as the first.
    state->DeclareSharedMemory(0, 6);
    EXPECT_FALSE(state->sharedMemory->IsDeclared(0));
    state->DeclareSharedMemory(0, 8);
    // Comes too late to change anything: the stride stays 8.
    state->DeclareSharedMemory(0, 16);
    EXPECT_EQ(state->sharedMemory->GetResourceStride(0), 8u);
}

// With register spaces, an operand names a register within the range that its declaration binds.
TEST(ShaderILState, FindsTheRegisterBehindAnOperand)
{
    struct Case
    {
        SHADER_VERSION_TYPE version;
        SResourceOperand operand;
        bool found;
        uint32_t number;
    };
    using enum ILRegister;
    // With V4 the number is the register itself, declared or not. With V5 it names a declaration,
    // and the element must lie within the declared range, both ends included: 10 and 19 are found
    // in 10 to 19, while 9 and 20 are not. Without an element, the lookup succeeds just when the
    // third member is set, and then gives the start of the range. Temporaries have no binding.
    for (const Case& c : {
             Case{SHADER_VERSION_TYPE::V4, {Resource, 7, false, {}}, true, 7},
             {SHADER_VERSION_TYPE::V5, {Resource, 7, false, {}}, false, 0}, // not declared
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, 10}, true, 10},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, 19}, true, 19},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, 20}, false, 0},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, 9}, false, 0},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, false, {}}, false, 0},
             {SHADER_VERSION_TYPE::V5, {Resource, 1, true, {}}, true, 10},
             {SHADER_VERSION_TYPE::V5, {Resource, 2, false, 0xFFFFFFF0}, true, 0xFFFFFFF0}, // unbounded
             {SHADER_VERSION_TYPE::V5, {Temporary, 1, true, {}}, false, 0},
         }) {
        SCOPED_TRACE(testing::Message() << static_cast<uint32_t>(c.operand.kind) << " " << c.operand.number
                                        << " " << c.operand.element.value_or(0));
        const auto state = MakeState(c.version);
        const SRegisterRange range = {10, 19, 3};
        const SRegisterRange unbounded = {0, 0xFFFFFFFF, 0};
        state->DeclareResource(1, SResourceProperties::Raw(), &range);
        state->DeclareResource(2, SResourceProperties::Structured(16), &unbounded);
        SRegisterBinding binding;
        // The binding is looked at below after a success alone; a failed lookup promises nothing
        // about its contents.
        ASSERT_EQ(Ok(state->ResolveBinding({}, c.operand, binding)), c.found);
        if (c.found) {
            EXPECT_EQ(binding.number, c.number);
            EXPECT_EQ(binding.use, SRegisterBinding::Use::Ordinary);
        }
    }

    // The layout comes in with the call here, as the state was made without one. A constant buffer
    // whose number equals the slot for immediate constants is reported as the driver's, though
    // nothing declared it.
    SShaderInputDescriptor bindings{.hasLayout = true};
    bindings.layout.immediateConstantSlot = 14;
    SRegisterBinding binding;
    EXPECT_TRUE(Ok(MakeState()->ResolveBinding(bindings, {ConstantBuffer, 14, false, {}}, binding)));
    EXPECT_EQ(binding.use, SRegisterBinding::Use::DriverConstants);
}

// --- Interfaces

std::vector<uint32_t> BodiesOf(const SShaderILState& state, uint32_t table)
{
    const SShaderFunctionTableDeclType* record = state.functionTables->FindTable(table);
    return {record->bodies, record->bodies + record->bodyCount};
}

// Lists the functions that are created for one declared body, one for each table entry that refers
// to it. The limit applies to their count: body 5 has three in the test below, so a limit of 2
// fails.
std::vector<uint32_t> NumbersOf(const SShaderILState& state, uint32_t body, uint32_t most = 10)
{
    std::vector<uint32_t> numbers;
    Array<RefPtr<CShaderILFunction>> functions;
    const ErrorCode status = state.CreateBodyFunctions(body, nullptr, most, functions);
    // A failure must hand back an empty array, not the functions made so far.
    EXPECT_EQ(Ok(status), !functions.Empty());
    for (const RefPtr<CShaderILFunction>& function : functions) {
        EXPECT_EQ(function->Kind(), ILFunctionKind::InterfaceBody);
        numbers.push_back(function->Number());
    }
    return numbers;
}

// Two types that share a method: calls through one must not end up where the other returns.
TEST(ShaderILState, EachFunctionTableHasBodiesOfItsOwn)
{
    const auto state = MakeState();
    for (uint32_t body : {5, 6, 8})
        state->functionBodies->Declare(body);
    // Body 5 is in use by the first table when the second asks for it, so it gets the free number
    // 7 there, while 8 keeps its own. For the third table both 8 and 5 are taken, and they become
    // 9 and 10.
    const uint32_t first[] = {5, 6}, second[] = {5, 8}, third[] = {8, 5};
    EXPECT_TRUE(state->DeclareFunctionTable(0, 2, first));
    EXPECT_TRUE(state->DeclareFunctionTable(1, 2, second));
    const uint32_t tables[] = {0, 1, 2};
    // The arguments are the first register, the number of registers, of methods and of tables,
    // then the tables. Here registers 3 to 6 can hold an object whose two methods come from table
    // 0 or 1.
    EXPECT_TRUE(state->DeclareInterface(3, 4, 2, 2, tables));
    EXPECT_THAT(BodiesOf(*state, 0), ElementsAre(5, 6));
    EXPECT_THAT(BodiesOf(*state, 1), ElementsAre(7, 8));

    // A table that comes later leaves those numbers alone.
    EXPECT_TRUE(state->DeclareFunctionTable(2, 2, third));
    EXPECT_TRUE(state->DeclareInterface(9, 1, 2, 3, tables));
    EXPECT_THAT(BodiesOf(*state, 1), ElementsAre(7, 8));
    EXPECT_THAT(BodiesOf(*state, 2), ElementsAre(9, 10));
    EXPECT_THAT(NumbersOf(*state, 5), ElementsAre(5, 7, 10));
    EXPECT_THAT(NumbersOf(*state, 8), ElementsAre(8, 9));
    EXPECT_THAT(NumbersOf(*state, 6), ElementsAre(6));
    EXPECT_THAT(NumbersOf(*state, 5, 2), IsEmpty());

    SShaderInterfaceDeclType record;
    ASSERT_TRUE(state->interfaces->GetInterface(9, record));
    // The bodies of the first method in tables 0, 1 and 2 come first, then those of the second: 5,
    // 7, 9 and 6, 8, 10.
    EXPECT_THAT(std::vector(record.bodies, record.bodies + 6), ElementsAre(5, 7, 9, 6, 8, 10)); // by method

    // Four registers with two methods each come before the second interface.
    EXPECT_EQ(state->FindInterfaceSlot(3, 1), 4u);
    EXPECT_EQ(state->FindInterfaceSlot(6, 1), 7u);
    EXPECT_EQ(state->FindInterfaceSlot(9, 0), 8u);
    EXPECT_EQ(state->FindInterfaceSlot(9, 2), std::nullopt);
    EXPECT_EQ(state->FindInterfaceSlot(10, 0), std::nullopt);
    EXPECT_EQ(state->GetInterfaceSlotCount(), 10u);
    // Puts five slots in front of the others, as many as there are interface registers (4 + 1).
    // The slot 7 from above thus moves to 12, and the count goes from 10 to 15.
    state->ReserveInterfaceData();
    EXPECT_EQ(state->FindInterfaceSlot(6, 1), 12u);
    EXPECT_EQ(state->GetInterfaceSlotCount(), 15u);

    // All interfaces together have a limit that no program needs.
    const std::vector<uint32_t> many(1 << 16, 5);
    // The same table 17 times makes 17 * 32768 = 557056 entries. One such interface is accepted,
    // but a second one would bring the total to 1114112 and is refused.
    const std::vector<uint32_t> manyTables(17, 30);
    EXPECT_TRUE(state->DeclareFunctionTable(30, 1 << 15, many.data()));
    EXPECT_TRUE(state->DeclareInterface(20, 1, 1 << 15, 17, manyTables.data()));
    EXPECT_FALSE(state->DeclareInterface(21, 1, 1 << 15, 17, manyTables.data()));

    // Interfaces without tables have no bodies but still take slots, 65535 apiece here, so the
    // limit must stop them as well. The bound of 100 ends the loop if it doesn't.
    uint32_t withoutTables = 0;
    while (withoutTables < 100 && state->DeclareInterface(21, 1, UINT16_MAX, 0, nullptr))
        ++withoutTables;
    EXPECT_LT(withoutTables, 16u);

    const uint32_t missing[] = {7};
    EXPECT_FALSE(state->DeclareInterface(20, 1, 1, 1, missing));
    EXPECT_FALSE(state->DeclareInterface(20, 1, 3, 1, tables)); // the table lists two methods
}

// --- The program

void AddProgram(SShaderILState& state)
{
    for (TestTools::MakeInstruction make : TestTools::kProgram) {
        CShaderInstruction instruction;
        // Runs on a fresh instruction so that nothing is left over from the one before.
        make(instruction);
        ASSERT_TRUE(Ok(state.mainProgram->AddInstruction(instruction)));
    }
}

TEST(ShaderILState, KnowsItsFunctions)
{
    const auto state = MakeState();
    EXPECT_EQ(state->GetMainFunction(), nullptr);
    const auto add = [&](ILFunctionKind kind, uint32_t number) {
        const auto function = CShaderILFunction::Create(SHADER_VERSION_TYPE::V4, kind, number, nullptr);
        EXPECT_TRUE(Ok(state->AddFunction(function)));
        return function.Get();
    };
    CShaderILFunction* main = add(ILFunctionKind::Main, 0);
    // A reachable main function doesn't make HasReachableSubroutines true, as the check below
    // shows; a reachable interface body does.
    main->Calls().reachable = true;
    CShaderILFunction* body = add(ILFunctionKind::InterfaceBody, 7);
    add(ILFunctionKind::Subroutine, 4);
    EXPECT_EQ(state->GetMainFunction(), main);
    // Kind and number are looked up together: 7 is an interface body and therefore not found as a
    // subroutine.
    EXPECT_EQ(state->FindFunction(ILFunctionKind::InterfaceBody, 7), body);
    EXPECT_EQ(state->FindFunction(ILFunctionKind::Subroutine, 7), nullptr);
    // One above the highest subroutine, 4 + 1. The interface body 7 has no part in it.
    EXPECT_EQ(state->GetNextFunctionNumber(), 5u);
    EXPECT_FALSE(state->HasReachableSubroutines());
    body->Calls().reachable = true;
    EXPECT_TRUE(state->HasReachableSubroutines());
}

TEST(ShaderILState, RecordsWhichInputsTheProgramReads)
{
    const auto state = MakeState();
    CShaderInstruction il;
    il.SetHeader(ILOpcode::Move);
    il.SetDestinationRegister(0, {ILRegister::Output, 0});
    // This flag announces the index register. Without it, input 1 wouldn't count as read, which is
    // what happens to input 3 below.
    il.GetDestinationRegister(0).hasIndirect = true;
    il.SetDestinationIndirectRegister(0, {ILRegister::Input, 1, SShaderSwizzle::YYYY});
    il.SetSourceRegister(0, {ILRegister::Input, 2, SShaderSwizzle::Of(0, 0, 3, 3)});
    il.SetSourceIndirectRegister(0, {ILRegister::Input, 3, SShaderSwizzle::XXXX}); // that no token announces
    ASSERT_TRUE(Ok(state->mainProgram->AddInstruction(il)));
    ASSERT_TRUE(Ok(state->mainProgram->Pack()));
    ASSERT_TRUE(Ok(state->RecordInputUses()));
    const auto read = [&](uint32_t input) {
        return std::to_array(state->inputs->GetInputDeclElement(input).read);
    };
    // A channel counts when the swizzle selects it, however often: YYYY reads y, and 0, 0, 3, 3
    // reads x and w.
    EXPECT_THAT(read(1), ElementsAre(0, 1, 0, 0));
    EXPECT_THAT(read(2), ElementsAre(1, 0, 0, 1));
    EXPECT_THAT(read(3), ElementsAre(0, 0, 0, 0));
}

TEST(ShaderILState, PartialPrecisionIsAskedForInTheHeader)
{
    const auto state = MakeState();
    AddProgram(*state);
    // Without the flag in a header, the pass succeeds and changes nothing.
    ASSERT_TRUE(Ok(state->ApplyPartialPrecision()));
    EXPECT_FALSE(state->use.usesPrecision);
    // A reference into the program, so setting the flag changes the stored instruction and the
    // next pass sees it.
    SShaderOpcodeToken& header = state->mainProgram->GetInstruction(1)->GetHeader();
    header.partialPrecision = true;
    ASSERT_TRUE(Ok(state->ApplyPartialPrecision()));
    EXPECT_TRUE(state->use.usesPrecision);
    ASSERT_TRUE(Ok(state->ResetPrecision()));
    EXPECT_FALSE(state->use.usesPrecision);
    EXPECT_FALSE(state->mainProgram->GetInstruction(1)->UsesPrecision());
}

TEST(ShaderILState, DropsChannelsThatNobodyReads)
{
    const auto state = MakeState();
    state->DeclareOutput(0, SHADER_USAGE::Position, SHADER_MASK::XYZW);
    state->DeclareOutput(1, SHADER_USAGE::Color, SHADER_MASK::XYZW);
    state->DeclareOutput(2, SHADER_USAGE::Color, SHADER_MASK::X);
    state->DeclareOutput(3, SHADER_USAGE::Color, SHADER_MASK::X);
    state->DeclareOutput(33, SHADER_USAGE::Color, SHADER_MASK::X);
    // One mask for each channel, with one bit for each register. Clearing them first means that
    // nothing is read except what the next line sets: bit 1 in the mask of channel y, which is y
    // of register 1.
    for (uint32_t& outputs : state->consumedOutputs)
        outputs = 0;
    state->consumedOutputs[1] = 0b0010;
    // Bit 3 keeps register 3 declared even though none of its channels is read, so it ends with an
    // empty mask.
    state->keptOutputs = 0b1000;
    state->PruneOutputs();
    // The position stays whole although no mask asks for it.
    EXPECT_EQ(state->outputs->GetMask(0), SHADER_MASK::XYZW);
    EXPECT_EQ(state->outputs->GetMask(1), SHADER_MASK::Y);
    EXPECT_FALSE(state->outputs->IsDeclared(2));
    EXPECT_TRUE(state->outputs->IsDeclared(3));
    EXPECT_EQ(state->outputs->GetMask(3), SHADER_MASK::None);
    EXPECT_TRUE(state->outputs->IsDeclared(33)); // beyond what the masks can say

    // An index reaches those, too, that don't leave.
    state->DeclareOutput(2, SHADER_USAGE::Color, SHADER_MASK::X);
    // With indexed access, register 2 has to stay declared, or an index could reach a register
    // that is gone. LeavesStage still tells that nobody reads it.
    state->use.indexesOutputs = true;
    state->PruneOutputs();
    EXPECT_TRUE(state->outputs->IsDeclared(2));
    EXPECT_FALSE(state->LeavesStage(2));
    EXPECT_TRUE(state->LeavesStage(3));
    // Registers 0, 1, 3 and 33.
    EXPECT_EQ(state->CountLeavingOutputs(), 4u);

    state->DeclareInput(0, SHADER_USAGE::Color, SHADER_MASK::XYZW);
    state->DeclareInput(4, SHADER_USAGE::Color, SHADER_MASK::XYZW);
    // The masks work as for outputs: bit 4 is set for x and z, so input 4 keeps these two channels
    // and input 0 goes.
    state->PruneInputs({0b10000, 0, 0b10000, 0});
    EXPECT_FALSE(state->inputs->IsDeclared(0));
    EXPECT_EQ(state->inputs->GetMask(4), SHADER_MASK::X | SHADER_MASK::Z);
}

TEST(ShaderILState, ImmediateConstantsHaveTheSlotOfTheLayout)
{
    const uint32_t values[] = {1, 2, 3, 4};
    SShaderInputDescriptor bindings{.hasLayout = true};
    bindings.layout.lastConstantBuffer = 15;
    bindings.layout.immediateConstantSlot = 14;
    for (SHADER_VERSION_TYPE version : {SHADER_VERSION_TYPE::V4, SHADER_VERSION_TYPE::V5}) {
        const auto state = SShaderILState::Create(version, bindings);
        ASSERT_TRUE(Ok(state->DeclareImmediateConstants(bindings, 4, values)));
        // Appending takes the first value of the array again, so the list ends with a second 1
        // after the four declared values.
        ASSERT_TRUE(Ok(state->AppendImmediateConstants(1, values)));
        EXPECT_THAT(std::vector(state->immediateConstants.begin(), state->immediateConstants.end()),
                    ElementsAre(1, 2, 3, 4, 1));
        // The mask has bit 14 with both versions, but with V5 alone does the buffer in that slot
        // also get a size.
        EXPECT_EQ(state->constantBufferMask, 1u << 14);
        EXPECT_EQ(state->constantBuffers->GetSize(14), version == SHADER_VERSION_TYPE::V5 ? 1u : 0u);
    }
}

// The programs of a shader find the same declarations.
TEST(ShaderILState, CopiesAllThatIsDeclared)
{
    const auto from = MakeState(SHADER_VERSION_TYPE::V5);
    from->DeclareInput(1, SHADER_USAGE::VertexID, SHADER_MASK::Y | SHADER_MASK::Z);
    from->DeclareIndexedInputs(1, 2);
    from->DeclareOutput(0, SHADER_USAGE::PointSize, SHADER_MASK::X);
    // Shares register 0 with the point size, so usage and usage index have to be copied per
    // channel and not per register.
    from->DeclareOutput(0, SHADER_USAGE::Color, SHADER_MASK::Y, 3);
    from->SetOutputInvariant(0);
    from->temporaries->Declare(6);
    from->indexedTemporaries->Declare(2);
    from->indexedTemporaries->SetArraySize(2, 9);
    from->indexedTemporaries->MarkChannel(2, 3, 1);
    const SRegisterRange range = {4, 8, 2};
    from->DeclareUAV(7, SResourceProperties::Structured(12), &range);
    from->DeclareConstantBuffer(3, range, 40);
    from->functionBodies->Declare(5);
    // The same body stands twice in one table, and its second entry gets the number 6. The copy
    // has to arrive at the same numbers.
    const uint32_t bodies[] = {5, 5}, tables[] = {0};
    from->DeclareFunctionTable(0, 2, bodies);
    from->DeclareInterface(1, 2, 2, 1, tables);
    from->denormModes[1] = OXA_FLOAT_DENORM_MODE::Keep;

    const auto to = MakeState(SHADER_VERSION_TYPE::V5);
    ASSERT_TRUE(Ok(to->CopyDeclarations(*from)));
    EXPECT_EQ(to->vertexId.channels, SHADER_MASK::Y | SHADER_MASK::Z);
    EXPECT_TRUE(to->inputs->IsIndexed(1));
    EXPECT_EQ(to->inputs->GetNumIndexedInputRegisters(), 2u);
    EXPECT_EQ(to->outputs->GetUsage(0, SHADER_CHANNEL::X), SHADER_USAGE::PointSize);
    EXPECT_EQ(to->outputs->GetUsageIndex(0, SHADER_CHANNEL::Y), 3u);
    EXPECT_TRUE(to->hasInvariantOutput);
    EXPECT_EQ(to->temporaries->GetMaxNumber(), 6u);
    EXPECT_EQ(to->indexedTemporaries->GetArraySize(2), 9u);
    EXPECT_TRUE(to->indexedTemporaries->IsChannelMarked(2, 3, 1));
    EXPECT_EQ(to->uavs->GetResourceStride(7), 12u);
    EXPECT_EQ(to->uavs->GetUBound(7), 8u);
    EXPECT_EQ(to->constantBuffers->GetSize(3), 40u);
    EXPECT_THAT(BodiesOf(*to, 0), ElementsAre(5, 6));
    EXPECT_THAT(NumbersOf(*to, 5), ElementsAre(5, 6));
    // Registers 1 and 2 with two methods: method 1 starts at slot 2, and register 2 is the second
    // one, which gives 3.
    EXPECT_EQ(to->FindInterfaceSlot(2, 1), 3u);
    EXPECT_EQ(to->denormModes[1], OXA_FLOAT_DENORM_MODE::Keep);

    // Once a state is packed, it must refuse new declarations and report that as a failure.
    to->isPacked = true;
    EXPECT_FALSE(Ok(to->CopyDeclarations(*from)));
}

} // namespace
} // namespace OXA
