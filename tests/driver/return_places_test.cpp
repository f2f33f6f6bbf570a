#include "driver/return_places.h"
#include "ir/program/vec4_contexts.h"
#include "shared/compile_host.h"

namespace OXA {
namespace {

using TestTools::CompileHost;

struct Functions : CompileHost
{
    explicit Functions(uint32_t count)
    {
        for (uint32_t i = 0; i < count; ++i)
            functions.push_back(
                &AddFunction(i == 0 ? ILFunctionKind::Main : ILFunctionKind::Subroutine, 10 + i));
    }
    void Call(uint32_t caller, uint32_t callee) { AddCall(*functions[caller], *functions[callee]); }
    RefPtr<CTranslationContext> Place(uint32_t registersPerValue = 1)
    {
        functions[0]->AnalyzeCallDepth();
        auto context = MakeRef<CTranslationContext>(SRegisterCounts{}, registersPerValue);
        EXPECT_EQ(PlaceReturnAddresses(*this, *context), ErrorCode::Success);
        return context;
    }

    std::vector<CShaderILFunction*> functions;
};

TEST(ReturnPlaces, AreNotNeededByASingleFunction)
{
    const auto context = Functions(1).Place();
    EXPECT_EQ(context->functionSlots, 0u);
    EXPECT_EQ(context->returnStackSize, 0u);
    EXPECT_EQ(context->translated.used, 0u);
}

TEST(ReturnPlaces, DoNotOverlap)
{
    for (uint32_t registersPerValue : {1, 2}) {
        const auto context = Functions(9).Place(registersPerValue);
        EXPECT_EQ(context->functionSlots, registersPerValue == 1 ? 3u : 5u);
        EXPECT_EQ(context->translated.used, context->functionSlots);
        for (uint32_t i = 0; i < 9; ++i) {
            const SRegisterPart* place = context->returnAddresses.Find(10 + i);
            ASSERT_TRUE(place);
            const uint32_t dwords = 8 / registersPerValue;
            EXPECT_EQ((place->reg - context->firstFunctionSlot) * dwords + place->element, 2 * i);
        }
    }
}

TEST(ReturnPlaces, RecursiveFunctionsUseTheStack)
{
    Functions host(4);
    host.Call(0, 1);
    host.Call(1, 2);
    host.Call(2, 2);
    host.Call(1, 3);
    const auto context = host.Place();
    EXPECT_EQ(context->returnStackSize, 9u);
    EXPECT_FALSE(context->returnAddresses.Find(11)); // calls one
    EXPECT_FALSE(context->returnAddresses.Find(12));
    EXPECT_TRUE(context->returnAddresses.Find(13));
}

// Never running at the same time, functions of a kernel may share a place.
TEST(ReturnPlaces, CallersNeverShareThemWithTheirCallees)
{
    Functions host(8);
    host.subject.client = COMPILER_CLIENT_TYPE::OpenCL;
    const std::pair<uint32_t, uint32_t> calls[] = {{0, 1}, {0, 2}, {0, 3}, {1, 4},
                                                   {2, 4}, {2, 5}, {4, 6}, {3, 7}};
    for (const auto& [caller, callee] : calls)
        host.Call(caller, callee);
    const auto context = host.Place();
    EXPECT_EQ(context->functionSlots, 1u);
    for (const auto& [caller, callee] : calls)
        EXPECT_NE(context->returnAddresses.Find(10 + caller)->element,
                  context->returnAddresses.Find(10 + callee)->element);
}

} // namespace
} // namespace OXA
