// Whatever an operation does, lanes that miss it keep what its results had.
#include "frontend/kernel_client.h"
#include "il/opcode_table.h"
#include "shared/il_text.h"

namespace OXA::TestTools {
namespace {

// Items 0 to 31. The odd ones run the operation and the even ones skip it, as Write tests the
// lowest bit of the item.
constexpr uint32_t kItems = 32;
constexpr uint32_t kFactors[] = {77, 88, 99, 111, 7, 8, 9, 11}; // of what r5 and r6 have

// Its results are in r5 and r6, and its sources begin with r7.
std::string TextOf(const ILOpcodeInfo& info, const std::string& memory)
{
    std::string text(NameOf(info.opcode));
    text += info.Has(ILOpcodeInfo::CarriesComparison) ? ".Less" : "";
    text += info.Has(ILOpcodeInfo::CarriesTest) ? ".Zero" : "";
    // Destinations that go to memory come first in the list and take its name. A register keeps
    // the number of its place, so one behind a memory destination is r6 and not r5.
    for (uint32_t d = 0; d < info.destinations; ++d)
        text += (d ? ", " : " ") +
                (d < info.places.memoryDestinations ? memory : "r" + std::to_string(5 + d) + ".xy");
    text += " =";
    // Place 0 counts as no sampler and no resource, which is why both tests leave it out.
    for (uint32_t s = 0; s < info.sources; ++s)
        text += (s ? ", " : " ") + (s != 0 && s == info.places.sampler       ? "s0"
                                    : s != 0 && s == info.places.resource    ? "t0"
                                    : Contains(info.places.moreResources, s) ? "t0"
                                    : Contains(info.places.memory, s)        ? memory
                                    : info.opcode == ILOpcode::LaneWindow && s == 2
                                        ? "3"
                                        : "r" + std::to_string(7 + s));
    return text + "\n";
}

// Surrounds the operation with what proves the rule: r5 and r6 get known values first, odd items
// alone enter the branch, and both registers are stored afterwards, also by the items that stayed
// out.
void Write(KernelClient& client, const std::string& operation)
{
    client.DeclareItems(kItems);
    client.kernel->DeclareTemporaryRegisters(20);
    client.kernel->DeclareUAVRaw(1, false);
    client.kernel->DeclareUAVTyped(2, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float,
                                   false);
    client.kernel->DeclareResource(0, SHADER_RESOURCE_TYPE::Texture2D, SHADER_RESOURCE_RETURN_TYPE::Float);
    client.kernel->DeclareSampler(0, {});
    client.kernel->DeclareRawSharedMemory(0, 1024, 4);
    // Item 2 begins with 157, 179, 201 and 225 in r5 and with 17, 19, 21 and 25 in r6. The 3 keeps
    // item 0 from having mere zeros, which cleared memory would show as well.
    std::string text =
        "MultiplyAddUInt r5 = v0.x, (77, 88, 99, 111), 3\nMultiplyAddUInt r6 = v0.x, (7, 8, 9, 11), 3\n";
    // Items are below 32 and the masks are multiples of 1024, so no bit is in both.
    for (uint32_t reg = 7; reg < 16; ++reg) // 0, as nobody knows
        text += "And r" + std::to_string(reg) + " = v0.x, " + std::to_string(1024 * reg) + "\n";
    // Each item has 32 bytes: r5 in the first 16, r6 in the next.
    client.Write(text + "And r1.x = v0.x, 1\nIf.NonZero r1.x\n" + operation +
                 "EndIf\nShiftLeft r1.x = v0.x, 5\nStoreRaw u0 = r1.x, r5\nAddInt r1.x = r1.x, 16\nStoreRaw "
                 "u0 = r1.x, r6");
}

TEST(OpenCLResults, StayWithLanesThatMissTheirOperation)
{
    uint32_t tried = 0;
    for (uint32_t i = 0; i < kILOpcodeCount; ++i) {
        const ILOpcodeInfo& info = InfoOf(static_cast<ILOpcode>(i));
        const bool isRequest =
            info.Has(ILOpcodeInfo::Needs16Lanes) && info.Has(ILOpcodeInfo::Excludes32Lanes);
        // Without a destination in a register there is nothing to compare.
        if (info.Has(ILOpcodeInfo::SteersFlow) || isRequest || info.opcode == ILOpcode::Printf ||
            info.destinations <= info.places.memoryDestinations)
            continue;
        for (const RenderCoreFamily family : kFamilies)
            for (const uint32_t width : {16, 32})
                for (const char* const memory : {"u1", "u2", "g0"}) {
                    KernelClient client(family);
                    client.kernel->SetRequiredSimdWidth(width);
                    const std::string operation = TextOf(info, memory);
                    Write(client, operation);
                    if (!Ok(client.Compile())) // not with this memory, or not on this chip
                        continue;
                    ++tried;
                    for (uint32_t entry = 0; entry < 100; ++entry) {
                        client.units.textures[entry] = {.coordinates = 4};
                        client.units.surfaces[entry] = Surface::Zeros(4096);
                        client.units.surfaces[entry].pitch = 512;
                    }
                    client.units.memory[0] = std::vector<uint8_t>(65536);
                    client.driverValues.resize(client.driverRegisters - 1);
                    client.groupSize = {kItems, 1, 1};
                    client.mayCopyUndefined = client.units.forgivesBounds = true;
                    client.Run({1, 1, 1});
                    for (uint32_t lane = 0; lane < kItems; lane += 2)
                        for (uint32_t c = 0; c < std::size(kFactors); ++c)
                            ASSERT_EQ(client.Buffer(0).Dword(8 * lane + c), lane * kFactors[c] + 3)
                                << operation << "generation " << static_cast<int>(family) << ", width "
                                << width << ", lane " << lane;
                    // One kind of memory that compiles is enough for this family and width.
                    break;
                }
    }
    // Failed compilations are passed over above, so this count is what notices if too many of them
    // fail.
    EXPECT_GT(tried, kILOpcodeCount);
}

} // namespace
} // namespace OXA::TestTools
