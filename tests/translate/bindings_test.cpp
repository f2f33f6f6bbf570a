// Resources and arrays that translation finds in registers.
#include "il/declarations_indexed_temp.h"
#include "il_instruction.h"
#include "ir/program/vec4_contexts.h"
#include "shared/fake_stage.h"
#include "shared/ir_home.h"
#include "translate/operand_location.h"
#include "translate/payload_registers.h"

#include <gtest/gtest.h>

#include <vector>

namespace OXA {
namespace {

using TestTools::IRHome;
using Record = SBindingRecord::Kind;
using Found = SResourceBinding::Kind;

// Stands in for the shader's stage. A test sets the size of the constant buffer through the field,
// and each resource operand resolves to a register of its own kind.
class Stage : public TestTools::FakeStage
{
public:
    Stage() { descriptor.input = MakeRef<CCompilerInput>(); }
    uint32_t GetConstantBufferSize(uint32_t) const override { return constantBufferSize; }
    ErrorCode ResolveResourceBinding(const SResourceOperand& operand,
                                     SRegisterBinding& binding) const override
    {
        // An operand without an element counts as element 0. Space 5 is a mark by which
        // ConstantsMustLieInTheirBuffer sees that its location came from here.
        binding = {operand.kind, operand.number + operand.element.value_or(0), 5};
        return ErrorCode::Success;
    }

    uint32_t constantBufferSize = 0;
};

class Bindings : public testing::Test
{
protected:
    Bindings()
    {
        input.constantsInRegisters = true;
        // Attaching the list to the context is what lets DeclaredOf see the declarations that a
        // call makes through that context.
        context->Attach(home, declarations);
    }
    // Only simdMode differs between the tests: with 4 a position in the payload is counted in half
    // registers, with 8 in whole ones.
    STranslationSetup Setup(uint32_t simdMode)
    {
        return {
            *context, home.hardware, home.platform, COMPILER_CLIENT_TYPE::Direct3D12, SHADER_TYPE::Geometry,
            true,     simdMode};
    }
    struct Declared
    {
        uint32_t index;
        uint32_t half;
        friend bool operator==(const Declared&, const Declared&) = default;
    };
    // Keeps the order of the list, so comparing the result with a vector checks the order of the
    // declarations too.
    std::vector<Declared> DeclaredOf(PayloadKind kind)
    {
        std::vector<Declared> found;
        for (CIRInstruction& instruction : declarations) {
            auto& declaration = As<CIRPayloadDeclaration>(instruction);
            if (declaration.payloadKind == kind)
                found.push_back({declaration.index, declaration.argument});
        }
        return found;
    }

    IRHome home;
    LinkedList<CIRInstruction> declarations;
    RefPtr<CVec4VertexTranslationContext> context = CVec4VertexTranslationContext::Create({4, 4, 4, 4});
    Stage stage;
    // A reference into stage, so it must stay declared behind it: members are initialized in
    // order, and the constructor of Stage creates the object.
    CCompilerInput& input = *stage.descriptor.input;
};

TEST_F(Bindings, PreparedConstantsAreDeclaredOnceForEachHalf)
{
    input.rootConstantBlocks = 3;
    ASSERT_TRUE(Ok(DeclarePreparedRegisters(*context, stage.descriptor, true)));
    // With halves, block b is declared twice, with 2b and 2b + 1 as its halves: block 2 gives {2,
    // 4} and {2, 5}.
    EXPECT_EQ(DeclaredOf(PayloadKind::Prepared96),
              (std::vector<Declared>{{0, 0}, {0, 1}, {1, 2}, {1, 3}, {2, 4}, {2, 5}}));
}

TEST_F(Bindings, EachKindOfPreparedDataHasItsRegisters)
{
    input.rootDescriptorDwords = 2;
    for (uint32_t slot = 0; slot < 5; ++slot)
        ASSERT_TRUE(Ok(input.uavs.PushBack({Record::RootDescriptor, slot, 0, slot, 0})));
    for (uint32_t table = 0; table < 8; ++table)
        ASSERT_TRUE(Ok(input.samplers.PushBack({table, table, 0, 1, 0})));
    input.stage = SHADER_TYPE::Compute;
    input.hasConstantBlock[2] = true;

    ASSERT_TRUE(Ok(DeclarePreparedRegisters(*context, stage.descriptor, false)));
    // Without halves each register is declared once and its second number stays 0.
    EXPECT_EQ(DeclaredOf(PayloadKind::Prepared97), (std::vector<Declared>{{0, 0}, {1, 0}}));
    EXPECT_EQ(DeclaredOf(PayloadKind::Prepared98), (std::vector<Declared>{{0, 0}, {1, 0}}));
    EXPECT_EQ(DeclaredOf(PayloadKind::Prepared99), (std::vector<Declared>{{0, 0}}));
    EXPECT_EQ(DeclaredOf(PayloadKind::UnpackSelect).size(), 1u);
    EXPECT_TRUE(DeclaredOf(PayloadKind::SampleInfo).empty());

    EXPECT_FALSE(Ok(DeclarePreparedRegisters(*context, stage.descriptor, false))); // once in a compile
}

TEST_F(Bindings, OtherPipelinesDeclareNothing)
{
    input.rootConstantBlocks = 3;
    input.constantsInRegisters = false;
    EXPECT_TRUE(Ok(DeclarePreparedRegisters(*context, stage.descriptor, false)));
    EXPECT_TRUE(Ok(DeclarePreparedRegisters(*context, {}, false)));
    // Success alone would not tell these calls from those that declare something, so the list
    // itself has to be empty.
    EXPECT_TRUE(declarations.IsEmpty());
}

TEST_F(Bindings, PayloadPositionsBecomeTheRegistersOfTranslation)
{
    ASSERT_TRUE(Ok(input.constantBuffers.PushBack({Record::RootDescriptor, 0, 0, 13, 0})));
    ASSERT_TRUE(Ok(DeclarePreparedRegisters(*context, stage.descriptor, true)));
    // Counted in halves, position 13 falls into the fourth entry, so entries 0 to 3 must exist
    // before the lookup.
    ASSERT_TRUE(Ok(context->prepared97.Resize(4)));

    const SRegisterBinding buffer = {ILRegister::ConstantBuffer, 0};
    const auto inHalves = ResolveRegisterLocation(Setup(4), stage, buffer);
    // In halves of four, 13 = 3 * 4 + 1: entry 3, component 1. In whole registers of eight below,
    // 13 = 1 * 8 + 5: entry 1, component 5.
    EXPECT_EQ(inHalves, (SResourceBinding{Found::RootDescriptor, context->prepared97(3), 1}));
    const auto inWhole = ResolveRegisterLocation(Setup(8), stage, buffer);
    EXPECT_EQ(inWhole, (SResourceBinding{Found::RootDescriptor, context->prepared97(1), 5}));

    EXPECT_FALSE(ResolveRegisterLocation(Setup(8), stage, {ILRegister::Resource, 0}));
    EXPECT_FALSE(ResolveRegisterLocation(Setup(8), stage, {ILRegister::Temporary, 0}));
    EXPECT_EQ(ResolveRegisterLocation(Setup(8), stage, {ILRegister::SharedMemory, 0}).kind,
              Found::Unresolved);
}

TEST_F(Bindings, ConstantsMustLieInTheirBuffer)
{
    struct Case
    {
        int32_t offset;
        uint32_t size;
        bool isIndexed;
        bool fits;
    };
    // The last offset that fits is size - 1. An indexed operand passes at 8 of 8, as its index is
    // not known yet, and size 0 sets no limit. INT32_MIN must fail although its bits, read as
    // unsigned, give 0x80000000, which is below 0x90000000.
    for (const Case& c : {Case{7, 8, false, true}, Case{8, 8, false, false}, Case{8, 8, true, true},
                          Case{INT32_MIN, 0x90000000, false, false}, Case{100000, 0, false, true}}) {
        SCOPED_TRACE(c.offset);
        CShaderInstruction il;
        SShaderSourceRegisterToken token(ILRegister::ConstantBuffer, 3);
        token.hasIndirect = c.isIndexed;
        token.hasIndirectOffset = true;
        il.SetSourceRegister(1, token);
        il.SetSourceIndirectOffset(1, c.offset);
        stage.constantBufferSize = c.size;
        SRegisterBinding location;
        EXPECT_EQ(Ok(GetSourceOperandLocation(stage, il, 1, location)), c.fits);
        // Holds for the rejected cases too: the location is filled in even when the offset does
        // not fit.
        EXPECT_EQ(location.space, 5u);
    }
}

TEST_F(Bindings, ArraysLieInRegistersOrBehindEachOtherInMemory)
{
    CShaderIndexedTempDecl* arrays = nullptr;
    ASSERT_TRUE(Ok(CShaderIndexedTempDecl::Create(8, arrays)));
    constexpr uint32_t kSizes[] = {4, 0, 3, 0, 0, 2};
    for (uint32_t number = 0; number < std::size(kSizes); ++number) {
        arrays->Declare(number);
        arrays->SetArraySize(number, kSizes[number]);
    }
    arrays->MarkChannel(0, 3, 1); // for the vec4 path
    arrays->MarkChannel(2, 0, 1);
    // Memory for arrays begins behind these ten. Array 2 takes 10 to 12, array 5 takes 13 and 14,
    // which makes 15 in total; arrays of size 0 take nothing. Array 0 uses four registers instead
    // and adds nothing here.
    context->scratch.indexedInputs = 10;

    EXPECT_TRUE(Ok(AssignVec4ArrayRegisters(*context, *arrays)));
    EXPECT_EQ(context->arrays[0].registers, 4u);
    EXPECT_EQ(context->translated.used, 4u);
    EXPECT_EQ(context->arrays[2].scratchOffset, 10u);
    EXPECT_EQ(context->arrays[5].scratchOffset, 13u);
    EXPECT_EQ(context->scratch.Total(), 15u);
    // Create hands out a plain pointer, so the test has to delete the arrays itself, after their
    // last use.
    CShaderIndexedTempDecl::Delete(arrays);
}

} // namespace
} // namespace OXA
