// Lanes that wait elsewhere bring what a message for all of them wants, however many steps lead there.
#include "frontend/kernel_client.h"

namespace OXA::TestTools {
namespace {

constexpr uint32_t kLanes = 16;

// What a row of an image has when the last lanes alone wrote it, or all of them.
std::vector<uint32_t> RowWritten(RenderCoreFamily family, const std::string& value, bool byAll)
{
    KernelClient client(family);
    client.kernel->SetRequiredSimdWidth(kLanes);
    client.DeclareItems(kLanes);
    client.kernel->DeclareTemporaryRegisters(4);
    client.kernel->DeclareIndexedTemporaryArray(0, 4);
    client.kernel->DeclareIndexedTemporaryArray(1, 4);
    client.kernel->DeclareUAVTyped(1, SHADER_RESOURCE_TYPE::Texture2D,
                                   SHADER_RESOURCE_RETURN_TYPE::UnsignedInteger, false);
    client.Write(R"(
        And r0.x = v0.x, 8
        And r0.y = v0.x, 3
        MultiplyAddUInt r0.z = r0.y, 65537, 0
        Move r2.xy = 0
        UIntToFloat r1.x = v0.x
        AddFloat half x0[0].x = r1.x, 1.0
        AddFloat half x0[1].x = r1.x, 20.0
        AddFloat half x0[2].x = r1.x, 40.0
        AddFloat half x0[3].x = r1.x, 60.0
        ShiftLeft x1[0].x = v0.x, 16
        AddUInt x1[1].x = x1[0].x, 1
        AddUInt x1[2].x = x1[0].x, 2
        AddUInt x1[3].x = x1[0].x, 3
        )" + (byAll ? std::string("Move r0.x = 1") : "") +
                 "\nIf.NonZero r0.x\nWriteSurfaceRow u1.x = r2.xy, " + value + "\nEndIf");
    EXPECT_EQ(client.CompileTwice(), ErrorCode::Success) << value;
    client.groupSize = {kLanes, 1, 1};
    client.mayCopyUndefined = true;
    client.Buffer(0) = Surface::Zeros(4);
    client.Buffer(1) = Surface::Zeros(4 * kLanes);
    client.Buffer(1).pitch = 4 * kLanes;
    client.Run({1, 1, 1});
    return client.Buffer(1).Dwords();
}

// Its index may itself have to be made of something else.
TEST(OpenCLWaitingLanes, BringElementsOfArrays)
{
    for (const char* const value :
         {"half x0[half r0.z].x", "half x1[half r0.z].x", "half x0[half x1[2].x].x"})
        for (const RenderCoreFamily family : kFamilies)
            EXPECT_EQ(RowWritten(family, value, false), RowWritten(family, value, true))
                << value << ", generation " << static_cast<int>(family);
}

// The lane beside the fifth one has another number than the branch is for.
TEST(OpenCLWaitingLanes, HaveOtherNumbersThanABranchAsksFor)
{
    for (const std::string branch :
         {"IfCompareInt.Equal r0.x, 5\n#\nEndIf", "Switch r0.x\nCase 5\n#\nBreak\nEndSwitch",
          "IfCompareInt.NotEqual r0.x, 5\nElse\n#\nEndIf"})
        for (const std::string read :
             {"LaneRead r1.x = r0.x, 6", "LaneRead r1.x = x0[r0.x].x, 6",
              "LaneReadRelative r1.x = r0.x, r0.x, 1", "LaneRead r1.x = half r0.x, 6"})
            for (const RenderCoreFamily family : kFamilies) {
                KernelClient client(family);
                client.kernel->SetRequiredSimdWidth(kLanes);
                client.DeclareItems(kLanes);
                client.kernel->DeclareTemporaryRegisters(3);
                client.kernel->DeclareIndexedTemporaryArray(0, 8);
                std::string text = branch;
                client.Write("Move r0.x = v0.x\nMove r1.x = 0\nMove x0[5].x = 50\nMove x0[6].x = 6\n" +
                             text.replace(text.find('#'), 1, read) +
                             "\nShiftLeft r2.x = v0.x, 2\nStoreRaw u0.x = r2.x, r1.x");
                ASSERT_EQ(client.CompileTwice(), ErrorCode::Success);
                client.mayCopyUndefined = true;
                client.RunItems(kLanes);
                EXPECT_EQ(client.Buffer(0).Dword(5), 6u)
                    << text << ", generation " << static_cast<int>(family);
            }
}

} // namespace
} // namespace OXA::TestTools
