#include "shared/platform.h"

#include "device/hardware_info.h"

#include <algorithm>
#include <map>

namespace OXA::TestTools {
namespace {

std::vector<PLATFORM_STR> FindSorts(RenderCoreFamily family)
{
    constexpr uint16_t kLateRevision = 15, kRevisions[] = {kLateRevision, 0, 1, 2, 3, 4, 5, 6, 7, 8, 16, 32};
    std::vector<PLATFORM_STR> sorts;
    for (const ProductFamily product : kProducts) {
        std::vector<WorkaroundTable> known;
        for (const uint16_t revision : kRevisions) {
            PLATFORM_STR platform = Platform(family, product);
            platform.revision = revision;
            SHardwareFlags flags;
            SHardwareInfo info;
            if (!Ok(DescribeHardware(platform, {}, flags, info)) ||
                std::ranges::find(known, flags.workarounds) != known.end())
                continue;
            known.push_back(flags.workarounds);
            sorts.push_back(platform);
        }
    }
    return sorts;
}

} // namespace

const std::vector<PLATFORM_STR>& SortsOfChips(RenderCoreFamily family)
{
    static const auto all = [] {
        std::map<RenderCoreFamily, std::vector<PLATFORM_STR>> sorts;
        for (const RenderCoreFamily each : kFamilies)
            sorts[each] = FindSorts(each);
        return sorts;
    }();
    return all.at(family);
}

Device AnyDevice(RenderCoreFamily family, uint32_t number)
{
    const std::vector<PLATFORM_STR>& sorts = SortsOfChips(family);
    Device device{sorts[number % sorts.size()]};
    std::mt19937 random(number);
    device.platform.platformValue = 1 + number % 3; // which tells it from the usual ones
    device.adapter.features = random() >> 31 ? 0 : static_cast<uint32_t>(random());
    if (device.platform.product == ProductFamily::Product15)
        device.adapter.features &= ~1u; // is for variants of other products
    return device;
}

} // namespace OXA::TestTools
