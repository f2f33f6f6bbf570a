// Files that are part of the library: every file in resources/TYPE/ becomes a resource of that
// type and of its own name.
#pragma once

#include <span>
#include <string_view>

namespace OXA {

struct SResource
{
    std::string_view type;
    std::string_view name;
    std::span<const unsigned char> content; // aligned on 16 bytes
};

// Sorted by type and name.
std::span<const SResource> EmbeddedResources();

} // namespace OXA
