// Register numbers of a compile attempt, and the places of the payload.
#include "ir/program/scalar_contexts.h"
#include "ir/program/vec4_contexts.h"
#include "shared/allocation_failure.h"
#include "shared/compile_host.h"
#include "shared/ir_home.h"

#include <set>

namespace OXA {
namespace {

using TestTools::CompileHost;
using TestTools::IRHome;

// Asks for each part of each temporary twice. The second round has to return the numbers of the
// first, since the set and the count of used numbers may not grow beyond 3 * 4 * 2 * 2 = 48.
TEST(TranslationContext, NumbersARegisterWhenSomebodyAsksFirst)
{
    const auto context = CPixelTranslationContext::Create({.temporaries = 3}, 2, 2);
    std::set<uint32_t> numbers;
    for (uint32_t round = 0; round < 2; ++round)
        for (uint32_t reg = 0; reg < 3; ++reg)
            for (uint32_t channel = 0; channel < 4; ++channel)
                for (uint32_t half = 0; half < 2; ++half)
                    for (uint32_t part = 0; part < 2; ++part)
                        numbers.insert(context->temporaries(reg, channel, half, part));
    EXPECT_EQ(numbers.size(), 3 * 4 * 2 * 2u);
    EXPECT_EQ(context->translated.used, numbers.size());

    // With three temporaries, register 3 is the first one outside the table. Such a request
    // returns 0 and leaves the count alone, so 0 means that there is no number.
    EXPECT_EQ(context->temporaries(3, 0, 0, 0), 0u);
    EXPECT_EQ(context->sourceChannels(9, 0, 0, 0), 0u);
    EXPECT_EQ(context->constants(96), 0u);
    EXPECT_EQ(context->translated.used, numbers.size()) << "an index outside a table takes no number";
}

// How many registers hold the handles of what arrives for a primitive.
TEST(TranslationContext, GeometrySizesItsHandlesByTheDispatch)
{
    struct Case
    {
        GeometryDispatch dispatch;
        uint32_t vertices;
        uint32_t registers;
    };
    // The vertex count and the rest of the setup stay the same, so the difference between 4, 3 and
    // 2 registers comes from the dispatch alone.
    for (const Case& c :
         {Case{GeometryDispatch::OnePrimitive, 9, 4}, Case{GeometryDispatch::TwoPrimitives, 9, 3},
          Case{GeometryDispatch::TwoInstances, 9, 2}}) {
        SGeometryContextSetup setup{{.inputs = 5}, c.vertices, 1, c.dispatch, true};
        const auto context = CVec4GeometryTranslationContext::Create(setup);
        EXPECT_EQ(context->inputHandleCount, c.registers);
        // Five inputs for each of nine vertices make 45, whatever the dispatch.
        EXPECT_EQ(context->inputs.Count(), 45u);
    }
}

// Gives each test a compute context of its own, attached to a home and a list for its
// declarations. Tests declare registers first and lay out the payload afterwards.
class Payload : public testing::Test
{
protected:
    Payload()
    {
        context->Attach(home, declarations);
        context->host = &host;
    }
    // Takes a fresh number and declares it for the payload item. A wide item still has one number;
    // span says how many registers it covers.
    uint32_t Declare(const SPayloadItem& item, uint32_t span = 1)
    {
        ErrorCode status = ErrorCode::Success;
        const uint32_t reg = context->translated.Take();
        EXPECT_TRUE(context->DeclareSpecialRegister(status, item, reg, span));
        return reg;
    }

    IRHome home;
    LinkedList<CIRInstruction> declarations;
    CompileHost host;
    // Declared last and so destroyed first, while the host that it points to still exists.
    RefPtr<CTranslationContext> context = CComputeTranslationContext::Create({});
};

// Places follow from the spans: header takes register 0, wide takes 1 and 2, dispatch takes 3, and
// the first free register is 4. The item of kind Undefined gets no place in spite of its span of
// 9.
TEST_F(Payload, IsLaidOutAnewWheneverAnAllocatorStartsOver)
{
    const uint32_t header = Declare({PayloadKind::ThreadHeader});
    const uint32_t wide = Declare({PayloadKind::ComputeLocalId, 2, 1}, 2);
    const uint32_t dispatch = Declare({PayloadKind::ComputeDispatch});
    const uint32_t stack = Declare({PayloadKind::Undefined}, 9);
    // The second round starts with empty classes and must find the same places. Were the layout to
    // continue from the last one, base would be 8 and not 4.
    for (uint32_t round = 0; round < 2; ++round) {
        CRegisterClasses classes;
        ASSERT_TRUE(Ok(classes.Initialize(context->translated.Bound())));
        // Set before the layout, to show that the layout leaves this number as it is.
        classes.SetNumber(stack, 77);
        ASSERT_TRUE(Ok(context->LayoutPayload(&classes)));
        EXPECT_EQ(classes.NumberOf(header), 0u);
        EXPECT_EQ(classes.NumberOf(wide), 1u);
        EXPECT_EQ(classes.NumberOf(dispatch), 3u);
        EXPECT_EQ(classes.NumberOf(stack), 77u) << "the thread brings no value for it";
        EXPECT_EQ(context->registers.base, 4u);
        EXPECT_EQ(context->allocated, 4u);
    }
    // Lying in the payload does not make a register reserved: 0 and 3 are, but 1, where the local
    // id begins, is not.
    for (const uint32_t reg : {0u, 1u, 3u, 77u})
        EXPECT_EQ(context->IsReservedRegister(reg), reg == 0 || reg == 3) << reg;
}

TEST_F(Payload, NeedsAPlaceForEveryDeclaredRegister)
{
    Declare({PayloadKind::ThreadHeader});
    EXPECT_TRUE(Ok(context->LayoutPayload(nullptr)));
    // Declared after the layout and therefore without a place, which makes PlaceDeclarations fail.
    // Whoever declares another register has to lay out the payload again.
    Declare({PayloadKind::ComputeLocalIndex, 1});
    EXPECT_FALSE(Ok(context->PlaceDeclarations(nullptr)));
}

// Barycentrics of the second half are split off the same register later.
TEST_F(Payload, TellsTheHalvesOfADispatchApart)
{
    ErrorCode status = ErrorCode::Success;
    const auto* second = context->DeclareSpecialRegister(status, {PayloadKind::PerspectivePixel, 1}, 5, 4);
    const auto* header = context->DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, 6);
    EXPECT_EQ(second->GetDestinationFootprint(0, 0), Footprint::kQuarter + 2);
    EXPECT_EQ(second->widthPlan, WidthPlan::Widen);
    EXPECT_EQ(header->widthPlan, WidthPlan::Keep);
    EXPECT_TRUE(header->noMask);
    // Copies run for the channels of what they copy.
    struct Case
    {
        SPayloadItem item;
        uint32_t channelGroup;
    };
    // A second half shows as channel group 2. For ComputeLocalId the half is in second, so {1, 0}
    // gives group 0 and {0, 1} gives 2; the other kinds here have it in index.
    for (const Case& c :
         {Case{{PayloadKind::PerspectivePixel, 1}, 2}, Case{{PayloadKind::SourceW, 1}, 2},
          Case{{PayloadKind::SourceW, 0}, 0}, Case{{PayloadKind::ComputeLocalIndex, 1}, 2},
          Case{{PayloadKind::ComputeLocalId, 1, 0}, 0}, Case{{PayloadKind::ComputeLocalId, 0, 1}, 2}})
        EXPECT_EQ(context->DeclareSpecialRegister(status, c.item, 7)->channelGroup, c.channelGroup)
            << static_cast<uint32_t>(c.item.kind) << " " << c.item.index << " " << c.item.second;
}

TEST(TranslationContext, ReportsMissingMemory)
{
    const uint64_t failures = TestTools::ForEachAllocationFailure([] {
        const SRegisterCounts counts{4, 4, 4, 4};
        IRHome home;
        LinkedList<CIRInstruction> declarations;
        // A context that could not be created is a null pointer, and the round ends there. Later
        // failures have to show in the status instead.
        const auto context = CVec4VertexTranslationContext::Create(counts);
        if (!context)
            return;
        context->Attach(home, declarations);
        ErrorCode status = ErrorCode::Success;
        const auto* declared = context->DeclareSpecialRegister(status, {PayloadKind::ThreadHeader}, 1);
        EXPECT_EQ(declared == nullptr, status == ErrorCode::OutOfMemory);
    });
    // Makes sure that the failures reached the code at all: at least seven rounds must have had an
    // allocation fail.
    EXPECT_GE(failures, 7u);
}

} // namespace
} // namespace OXA
