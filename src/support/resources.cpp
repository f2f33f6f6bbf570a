#include "support/resources.h"

namespace OXA {

std::span<const unsigned char> ReadResource(std::span<const SResource> resources, std::string_view type,
                                            std::string_view name)
{
    for (const SResource& resource : resources)
        if (resource.type == type && resource.name == name)
            return resource.content;
    return {};
}

} // namespace OXA
