/*
 * Checks which IR the vec4 path emits when an operand is fetched, a destination prepared or a
 * result stored. Start builds a translation whose program registers have known native numbers;
 * Fetch, Prepare and Store put a token into the shared instruction and let Run perform one step on
 * a new block, whose text is compared with the expected lines. Start has to come first, since Run
 * takes its block and width from that translation. Instruction, stage and translation outlive a
 * Run, so a test can change them bit by bit and see what differs.
 */
#include "il_instruction.h"
#include "ir/classes/alu/transfer/transfer.h"
#include "shared/fake_stage.h"
#include "translate/vec4/operands.h"
#include "translate/vec4_translation.h"

#include <gtest/gtest.h>

namespace OXA {
namespace {

using TestTools::FakeStage;
using TestTools::Lines;
using TestTools::Vec4Translation;

// Tells what it is asked to read and write.
class PatchStage : public FakeStage
{
public:
    uint32_t GetControlPointPitch(ILRegister) const override { return 4; }
    // Writes the request itself into the IR: kind, number and index become the sources of one
    // instruction. A missing index shows as r999, a number that the tests give to no register.
    void ReadPatchRegister(CIRBuilder& ir, const SPatchRegister& place, uint32_t into) override
    {
        ir.Op(IROpcode::Vec4MultiplyAddS32)
            .Dst(into)
            .Src(IRValue::Immediate(static_cast<uint32_t>(place.kind)))
            .Src(IRValue::Immediate(place.number))
            .Src(place.index.value_or(999));
    }
    // Needs a place with an index, which serves as the destination here so that the text shows it
    // together with the mask.
    void WritePatchRegister(CIRBuilder& ir, const SPatchRegister& place, uint32_t from, uint8_t mask) override
    {
        ir.Op(IROpcode::Vec4Add).Dst({*place.index, mask}).Src(from).Src(IRValue::Immediate(place.number));
    }
};

// Temporaries have the numbers 100 and up, inputs 200, outputs 300.
class Vec4Operands : public testing::Test
{
protected:
    // May be called again within a test to go on with another width or family; il keeps its
    // operands then. Set takes the native number first and the program's number second.
    void Start(uint32_t simdMode = 8, RenderCoreFamily family = RenderCoreFamily::FamA)
    {
        // The old block was made from the old translation's home, so it is released before that
        // translation is replaced.
        block.Reset();
        on = std::make_unique<Vec4Translation>(family, simdMode, &stage, simdMode == 4 ? 2 : 1);
        for (uint32_t i = 0; i < 8; ++i) {
            on->context->temporaries.Set(100 + i, i);
            on->context->inputs.Set(200 + i, i);
            on->context->outputs.Set(300 + i, i);
        }
        block = MakeRef<CIRBlock>(on->home);
    }
    // The token has just the flags for indirect registers and offsets. Their values are set on il
    // beforehand and stay there for later calls.
    Lines Fetch(const SShaderSourceRegisterToken& token, uint8_t mask = kAllComponents)
    {
        il.SetSourceRegister(0, token);
        return Run([&](Vec4Operation& op) { op.FetchSource(0, mask); });
    }
    Lines Prepare(const SShaderDestinationRegisterToken& token)
    {
        il.SetDestinationRegister(0, token);
        return Run([&](Vec4Operation& op) { op.PrepareDestination(); });
    }
    // No instruction has computed the result here, so the texts read a register that nothing
    // wrote, such as r0 in r101 = r0.
    Lines Store(const SShaderDestinationRegisterToken& token)
    {
        il.SetDestinationRegister(0, token);
        return Run([&](Vec4Operation& op) { op.Store(0); });
    }
    // The block stays in the fixture for tests that look at single instructions, until the next
    // Run replaces it.
    template <class Work>
    Lines Run(const Work& work)
    {
        block = MakeRef<CIRBlock>(on->home);
        CIRBuilder ir(*block, on->translator->setup.simdMode);
        Vec4Operation op(*on->translator, ir, il, row);
        work(op);
        // Failures gather in the builder, so a test that expects one reads status right after its
        // call.
        status = ir.Status();
        return TestTools::TextOf(*block);
    }

    // The translation is given this address, so changes made after Start still count.
    PatchStage stage;
    std::unique_ptr<Vec4Translation> on;
    // Declared after the translation and therefore destroyed before it, in the same order as in
    // Start.
    RefPtr<CIRBlock> block;
    CShaderInstruction il;
    const Vec4Row row = {};
    ErrorCode status = ErrorCode::Success;
};

TEST_F(Vec4Operands, PlainRegistersAreCopied)
{
    Start();
    EXPECT_EQ(Fetch({ILRegister::Temporary, 1}), Lines{"RegisterMove(8) r0 = r101"});
    EXPECT_EQ(Fetch({ILRegister::Input, 1}), Lines{"RegisterMove(8) r0 = r201"});
    EXPECT_EQ(Fetch({ILRegister::Output, 1}), Lines{"RegisterMove(8) r0 = r301"});
    // A register of the payload holds two constants.
    EXPECT_EQ(Fetch({ILRegister::Constant, 4}), Lines{"BroadcastQuad(8) r0 = r1[0..3]"});
    // Odd constants sit in the upper half: 5 is in the dwords 4 to 7, 4 in the dwords 0 to 3. The
    // quad is then copied to both objects.
    EXPECT_EQ(Fetch({ILRegister::Constant, 5}), Lines{"BroadcastQuad(8) r0 = r2[4..7]"});
    EXPECT_EQ(Fetch({ILRegister::PrimitiveID, 0}), Lines{"Vec4Move(8) r0:f32 = r3.xxxx"});
    EXPECT_EQ(Fetch({ILRegister::CycleCounter, 0}), Lines{"TimeRead(8) r0 {no-mask}"});

    // This kind cannot be read as an operand. The empty block alone would not prove a failure,
    // since a store behind an array's end is empty too.
    EXPECT_EQ(Fetch({ILRegister::Rasterizer, 0}), Lines{});
    EXPECT_FALSE(Ok(status));

    // Four channels fill half a register of the thread, so that each constant has one for itself.
    Start(4);
    EXPECT_EQ(Fetch({ILRegister::Constant, 5}), Lines{"RegisterMove(4) r2 = r4"});
}

TEST_F(Vec4Operands, ImmediatesTakeAsFewInstructionsAsPossible)
{
    Start();
    // A count of 1 makes the first value stand for four components, so the 1, 2 and 3 of the first
    // call go unused.
    const auto fetch = [&](uint32_t count, std::array<uint32_t, 4> values, uint8_t mask = kAllComponents) {
        for (uint32_t i = 0; i < 4; ++i)
            il.SetSourceImmediateValue(0, i, &values[i]);
        return Fetch({ILRegister::Immediate, count}, mask);
    };
    EXPECT_EQ(fetch(1, {77, 1, 2, 3}), Lines{"Vec4Move(8) r0 = 0x4d"});
    // Each component becomes a byte, x the lowest: 1.0 is 0x30, 0.0 is 0x00, 2.0 is 0x40 and -1.0
    // is 0xb0.
    EXPECT_EQ(fetch(4, {0x3F800000, 0, 0x40000000, 0xBF800000}),
              Lines{"Vec4LoadPackedImmediate(8) r0:f32 = 0xb0400030"});
    // 100.0 (0x42C80000) does not fit into such a byte, so x is 0 in the packed value and gets a
    // move of its own.
    EXPECT_EQ(fetch(4, {0x42C80000, 0x3F800000, 0x40000000, 0x3F800000}),
              (Lines{"Vec4LoadPackedImmediate(8) r0:f32 = 0x30403000", "Vec4Move(8) r0.x = 0x42c80000"}));
    // The mask leaves out z, so 2.0 appears nowhere and z keeps the 0 of the first move; y and w
    // are equal and share an instruction.
    EXPECT_EQ(
        fetch(4, {0x42C80000, 0x3F800000, 0x40000000, 0x3F800000}, 0b1011),
        (Lines{"Vec4Move(8) r0 = 0x0", "Vec4Move(8) r0.x = 0x42c80000", "Vec4Move(8) r0.yw = 0x3f800000"}));
    EXPECT_EQ(fetch(4, {77, 88, 77, 88}),
              (Lines{"Vec4Move(8) r0 = 0x0", "Vec4Move(8) r0.xz = 0x4d", "Vec4Move(8) r0.yw = 0x58"}));
    // z holds 77 like x but is not wanted, so the move of 77 writes x alone.
    EXPECT_EQ(fetch(4, {77, 88, 77, 99}, 0b0011),
              (Lines{"Vec4Move(8) r0 = 0x0", "Vec4Move(8) r0.x = 0x4d", "Vec4Move(8) r0.y = 0x58"}));
    // The second half of a double comes from the second component.
    il.SetHeader(ILOpcode::IntToDouble);
    // Mask 0b1100 means the second double, which is made from the integer in y: 88 is loaded, and
    // the two 99 under the mask are not.
    EXPECT_EQ(fetch(4, {77, 88, 99, 99}, 0b1100), (Lines{"Vec4Move(8) r0 = 0x0", "Vec4Move(8) r0.y = 0x58"}));
}

TEST_F(Vec4Operands, ResultsGoToTheProgramsRegisters)
{
    Start();
    EXPECT_EQ(Store({ILRegister::Temporary, 1}), Lines{"RegisterMove(8) r101 = r0"});
    EXPECT_EQ(Store({ILRegister::Output, 1}), Lines{"RegisterMove(8) r301 = r0"});
    EXPECT_EQ(Store({ILRegister::Predicate, 0}), Lines{"FlagCopy(8); r2 =; r1"});
    // An immediate cannot take a result, so just the status matters here.
    Store({ILRegister::Immediate, 1});
    EXPECT_FALSE(Ok(status));
}

// The address of an element is known, or it comes from a register.
TEST_F(Vec4Operands, ArraysInScratchMemoryAreReadAndWrittenByMessages)
{
    Start();
    ASSERT_TRUE(
        Ok(on->context->arrays.SetAt(2, {.registers = 10, .scratchOffset = 64, .components = 0b0011})));
    SShaderSourceRegisterToken source(ILRegister::Temporary, 2);
    source.hasIndirectOffset = true;
    il.SetSourceIndirectOffset(0, 3);
    // A known offset is folded into the message: 64 + 3 = 0x43.
    EXPECT_EQ(Fetch(source), Lines{"ScratchPairedOffsetRead(8) r0, r0..1 = r1, 0x43"});
    source.hasIndirect = true;
    il.SetSourceIndirectRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::YYYY});
    // The offset is added before the limit, so that the sum is held to the last element, 9. The
    // minimum is unsigned, which sends negative sums to 9 as well. Doubling comes last: y = 2
    // gives 5 and then 10, y = 8 gives 11, 9 and then 18.
    EXPECT_EQ(Fetch(source), (Lines{"RegisterMove(8) r2 = r101", "Vec4AddS32(8) r2:s32 = r2.yyyy, 0x3",
                                    "Vec4MinimumU32(8) r2:u32 = r2, 0x9", "Vec4ShiftLeft(8) r2:u32 = r2, 0x1",
                                    "ScratchPairedOffsetReadIndexed(8) r0, r0..1 = r1, r2, 0x40"}));

    SShaderDestinationRegisterToken target(ILRegister::Temporary, 2);
    target.hasIndirectOffset = true;
    il.SetDestinationIndirectOffset(0, 3);
    EXPECT_EQ(Store(target), Lines{"ScratchPairedOffsetWriteImmediate(8) r0..2 = r1, r3, 0x43"});
    target.hasIndirect = true;
    il.SetDestinationIndirectRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::YYYY});
    // The index takes the same steps as for the read and then stands between r1 and the value r3
    // in the message.
    EXPECT_EQ(Store(target), (Lines{"RegisterMove(8) r2 = r101", "Vec4AddS32(8) r2:s32 = r2.yyyy, 0x3",
                                    "Vec4MinimumU32(8) r2:u32 = r2, 0x9", "Vec4ShiftLeft(8) r2:u32 = r2, 0x1",
                                    "ScratchPairedOffsetWrite(8) r0..2 = r1, r2, r3, 0x40"}));

    // There is nothing behind the last element.
    source.hasIndirect = target.hasIndirect = false;
    // The elements end at 9, so 10 is the first offset outside: the read turns into zeros and the
    // write into nothing.
    il.SetSourceIndirectOffset(0, 10);
    il.SetDestinationIndirectOffset(0, 10);
    EXPECT_EQ(Fetch(source), Lines{"Vec4Move(8) r0 = 0x0"});
    EXPECT_EQ(Store(target), Lines{});
    il.SetSourceIndirectOffset(0, 3);
    source.hasIndirect = true;

    // Reads before and after a write may differ.
    Fetch(source);
    // Two of the three stores above sent a message; the one behind the end did not and is not
    // counted. The count outlives a block, as each Run makes a new one.
    EXPECT_EQ(As<CIRTransfer>(*block->instructions.Last()).access.writesBefore, 2u);
}

// An array is written whole, with the old values of what the instruction leaves alone.
TEST_F(Vec4Operands, OldValuesAreReadWhereSomebodyUsesThem)
{
    Start();
    ASSERT_TRUE(
        Ok(on->context->arrays.SetAt(2, {.registers = 10, .scratchOffset = 64, .components = 0b0011})));
    SShaderDestinationRegisterToken target(ILRegister::Temporary, 2, 0b0001);
    // Just x will be written, so the old r102 is copied first to keep the other components.
    EXPECT_EQ(Prepare(target), Lines{"RegisterMove(8) r0 = r102"});
    // With this flag the token means array 2 instead of temporary 2. The array's y is in use but
    // not written, hence the read.
    target.hasIndirectOffset = true;
    EXPECT_EQ(Prepare(target), Lines{"ScratchPairedOffsetRead(8) r0, r0..1 = r1, 0x40"});
    // x, y and z cover both components in use, so no old value is needed and the register is
    // merely declared.
    target.writeMask = 0b0111;
    EXPECT_EQ(Prepare(target), Lines{"DeclareRegister(0) r0"});
    // A predicate may switch channels off, and those must keep their old values, so the read
    // returns although the mask covers x and y.
    SShaderOpcodeToken header = ILOpcode::Move;
    header.hasPredicate = true;
    il.SetHeader(header);
    EXPECT_EQ(Prepare(target), Lines{"ScratchPairedOffsetRead(8) r0, r0..1 = r1, 0x40"});
}

// Messages return registers of the thread, of which the first half is wanted.
TEST_F(Vec4Operands, HalfRegistersComeFromWholeOnes)
{
    Start(4);
    ASSERT_TRUE(Ok(on->context->arrays.SetAt(2, {.registers = 10, .scratchOffset = 64})));
    SShaderSourceRegisterToken source(ILRegister::Temporary, 2);
    source.hasIndirectOffset = source.hasIndirect = true;
    il.SetSourceIndirectRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::XXXX});
    // No offset is set, so nothing is added, and in this width the index is not doubled. The
    // answer fills the two halves r2..3, and the split makes r2 usable by itself as the operand.
    EXPECT_EQ(Fetch(source), (Lines{"RegisterMove(4) r4 = r101", "Vec4MinimumU32(4) r4:u32 = r4.xxxx, 0x9",
                                    "ScratchPairedOffsetReadIndexed(4) r2..3, r0..3 = r0..1, r4, 0x40",
                                    "RegisterSplitHalves(4) r2, r3 = r2..3"}));
    source.kind = ILRegister::ConstantBuffer;
    EXPECT_EQ(Fetch(source), (Lines{"RegisterMove(4) r4 = r101",
                                    "BoundPairedOffsetReadVec4(4) r2..3, r0..1 = r4.xxxx, 0x0, -",
                                    "RegisterSplitHalves(4) r2, r3 = r2..3"}));
}

TEST_F(Vec4Operands, ConstantBuffersAreReadInBlocksWhereAllChannelsRun)
{
    Start();
    SShaderSourceRegisterToken constant(ILRegister::ConstantBuffer, 2);
    constant.hasIndirectOffset = true;
    il.SetSourceIndirectOffset(0, 3);
    // One address serves the whole thread, so a single vec4 is read and copied to both objects.
    EXPECT_EQ(Fetch(constant),
              (Lines{"BoundBlockRead(8) r0, r0 = r1, 0x3", "BroadcastQuad(8) r0 = r0[0..3]"}));
    // Refers into the block of the last Run and must not be used after the next Fetch.
    const auto& load = As<CIRTransfer>(*block->instructions.First());
    EXPECT_EQ(load.access.resourceIndex, 2u);
    EXPECT_EQ(load.access.resourceSlot, 2u);

    // Objects may now have different indices, so the message takes an address for each. The offset
    // 3 travels in the message and needs no addition.
    constant.hasIndirect = true;
    il.SetSourceIndirectRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::YYYY});
    EXPECT_EQ(Fetch(constant),
              (Lines{"RegisterMove(8) r2 = r101", "BoundPairedOffsetReadVec4(8) r0, r0 = r2.yyyy, 0x3, -"}));
}

// The buffer is one of an array; its index counts from the first enabled channel.
TEST_F(Vec4Operands, ConstantBuffersMayBeChosenAtRunTime)
{
    Start();
    stage.hasIndexedResources = true;
    SShaderSourceRegisterToken constant(ILRegister::ConstantBuffer, 2);
    // The access register and offset choose the buffer, whereas the indirect ones choose the
    // element in it.
    constant.hasAccess = constant.hasAccessOffset = true;
    il.SetSourceAccessRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::ZZZZ});
    il.SetSourceAccessOffset(0, 5);
    // The message takes one buffer index for the thread. It is read from the first enabled channel
    // because the others may be switched off, and without a mask because it is needed whichever
    // channels run. With z = 2 there, the buffer is 2 + 5 = 7.
    EXPECT_EQ(Fetch(constant),
              (Lines{"RegisterMove(8) r1 = r101", "FirstEnabledChannel(8) r2 {no-mask}",
                     "ChannelRead(8) r1 = r1.zzzz, r2 {no-mask}", "Vec4AddS32(8) r1:s32 = r1, 0x5 {no-mask}",
                     "BoundBlockRead(8) r0, r0 = r3, 0x0, r1[0..3]", "BroadcastQuad(8) r0 = r0[0..3]"}));
}

TEST_F(Vec4Operands, ResourcesMayBeChosenAtRunTime)
{
    Start();
    const auto find = [&](const SShaderSourceRegisterToken& token) {
        il.SetSourceRegister(0, token);
        return Run([&](Vec4Operation& op) {
            ReadTableIndex(op, token.kind, RegisterIndex::OfSource(il, 0), op.SourceTemporary(0));
        });
    };
    SShaderSourceRegisterToken resource(ILRegister::Resource, 0);
    resource.hasIndirect = true;
    il.SetSourceIndirectRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::ZZZZ});
    EXPECT_EQ(find(resource),
              (Lines{"RegisterMove(8) r1 = r101", "Vec4Move(8) r1:f32 = r1[0..3].zzzz {no-mask}",
                     "RegisterMove(1) r0 = r1"}));
    resource.kind = ILRegister::Sampler;
    resource.hasIndirectOffset = true;
    // A sampler's index is shifted after the addition: z = 1 gives 1 + 3 = 4 and then 0x400.
    il.SetSourceIndirectOffset(0, 3);
    EXPECT_EQ(
        find(resource),
        (Lines{"RegisterMove(8) r1 = r101", "Vec4Move(8) r1:f32 = r1[0..3].zzzz {no-mask}",
               "Vec4AddS32(8) r0:s32 = r1, 0x3 {no-mask}", "Vec4ShiftLeft(8) r0:u32 = r0, 0x8 {no-mask}"}));
}

// Root constants of the pipeline, which the client puts into the payload.
TEST_F(Vec4Operands, RootConstantsLieInThePayload)
{
    Start();
    on->context->firstPreparedRegister = 400;
    stage.descriptor.input = MakeRef<CCompilerInput>();
    stage.descriptor.input->constantsInRegisters = true;
    ASSERT_TRUE(
        Ok(stage.descriptor.input->rootConstants.PushBack({.reg = 2, .count = 7, .block = 1, .dword = 4})));
    SShaderSourceRegisterToken constant(ILRegister::ConstantBuffer, 2, SShaderSwizzle::ZZZZ);
    constant.hasIndirectOffset = true;
    il.SetSourceIndirectOffset(0, 1);
    // Element 1 starts four dwords after the first constant, at dword 4 + 4 = 8 of block 1, which
    // is where the next register begins: 400 + 1 + 1 = 402.
    EXPECT_EQ(Fetch(constant), Lines{"BroadcastQuad(8) r0 = r402[0..3]"});
    // z was dword 4 + 2 = 6, the last of the seven constants; w is dword 7 and fails, although it
    // lies in the same quad.
    constant.swizzle = SShaderSwizzle::WWWW; // one too far
    Fetch(constant);
    EXPECT_FALSE(Ok(status));
}

TEST_F(Vec4Operands, RegistersOfThePatchAreTheStages)
{
    Start();
    SShaderSourceRegisterToken source(ILRegister::OutputControlPoint, 0);
    source.hasIndirectOffset = source.hasAccessOffset = true;
    il.SetSourceIndirectOffset(0, 3);
    il.SetSourceAccessOffset(0, 2);
    // The access offset is the control point and the indirect offset the element: with a pitch of
    // 4 the number is 2 * 4 + 3 = 0xb.
    EXPECT_EQ(Fetch(source), Lines{"Vec4MultiplyAddS32(8) r0:s32 = 0xe, 0xb, r999"});
    source.hasIndirect = source.hasAccess = true;
    il.SetSourceIndirectRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::YYYY});
    il.SetSourceAccessRegister(0, {ILRegister::Temporary, 2, SShaderSwizzle::ZZZZ});
    // What the registers add is computed apart from the known 0xb: y of r101 is the element, and z
    // of r102 times the pitch is added to it.
    EXPECT_EQ(Fetch(source),
              (Lines{"RegisterMove(8) r1 = r101", "Vec4Move(8) r0:s32 = r1.yyyy", "RegisterMove(8) r1 = r102",
                     "Vec4MultiplyAddS32(8) r0:s32 = r1.zzzz, 0x4, r0",
                     "Vec4MultiplyAddS32(8) r0:s32 = 0xe, 0xb, r0"}));
    // An output of the thread's own control point has a register here.
    source = {ILRegister::Output, 5};
    // The access register set above still counts, but its offset does not, as the new token lacks
    // that flag.
    source.hasAccess = true;
    il.SetSourceIndirectOffset(0, 0);
    EXPECT_EQ(Fetch(source),
              (Lines{"RegisterMove(8) r1 = r102", "Vec4MultiplyImmediateS32(8) r0:s32 = r1.zzzz, 0x4",
                     "Vec4MultiplyAddS32(8) r0:s32 = 0x3, 0x5, r0"}));
    // An index that is the thread's own control point is recognised, so the read becomes a plain
    // move without asking the stage.
    il.SetSourceAccessRegister(0, {ILRegister::OutputControlPointID, 0});
    EXPECT_EQ(Fetch(source), Lines{"RegisterMove(8) r0 = r305"});

    SShaderDestinationRegisterToken target(ILRegister::PatchOutput, 6, 0b0011);
    target.hasIndirect = true;
    il.SetDestinationIndirectRegister(0, {ILRegister::Temporary, 1, SShaderSwizzle::YYYY});
    EXPECT_EQ(Store(target), (Lines{"RegisterMove(8) r1 = r101", "Vec4Move(8) r1:s32 = r1.yyyy",
                                    "Vec4Add(8) r1.xy:f32 = r2, 0x6"}));

    stage.storage = StageStorage::Domain; // two in a register of the payload
    ASSERT_TRUE(Ok(on->context->patchConstants.Resize(4)));
    // Constant 5 belongs to entry 5 / 2 = 2, which is r500, and being odd it takes the upper half.
    on->context->patchConstants.Set(500, 2);
    EXPECT_EQ(Fetch({ILRegister::PatchConstant, 5}), Lines{"BroadcastQuad(8) r0 = r500[4..7]"});
}

TEST_F(Vec4Operands, ModesOfTheThread)
{
    const auto setUp = [](Vec4Operation& op) { EmitDenormModeSetup(op.setup, op.stage, op.ir); };
    // Index 1 shows up in the flush instruction and index 2 in the keep instruction. Of 0b011 just
    // bit 1 arrives, as 0x2, and that for FamC; FamA emits the keep alone.
    stage.denormPrecisions[1] = 0b011;
    stage.denormPrecisions[2] = 0b100;
    Start();
    EXPECT_EQ(Run(setUp), Lines{"DenormModeKeep(8) = 0x4 {no-mask}"});
    Start(8, RenderCoreFamily::FamC);
    EXPECT_EQ(Run(setUp), (Lines{"DenormModeFlush(8) = 0x2 {no-mask}", "DenormModeKeep(8) = 0x4 {no-mask}"}));
}

} // namespace
} // namespace OXA
