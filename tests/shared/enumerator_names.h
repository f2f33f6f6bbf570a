// Names of enumerators. The compiler knows them, so that no table has to repeat an enumeration.
#pragma once

#include <array>
#include <cstddef>
#include <string_view>
#include <utility>

namespace OXA::TestTools {

// The text is "... [with auto kValue = OXA::ILOpcode::Move; ...", or "(OXA::ILOpcode)57" for other values.
template <auto kValue>
constexpr std::string_view EnumeratorName()
{
    std::string_view name = __PRETTY_FUNCTION__;
    name.remove_prefix(name.find("kValue = "));
    name = name.substr(0, name.find_first_of(";]"));
    return name.substr(name.find_last_of(":)") + 1);
}

// By value, from 0 on.
template <class Enum, size_t kCount>
constexpr auto kEnumeratorNames = []<size_t... kIndex>(std::index_sequence<kIndex...>)
{
    return std::array<std::string_view, kCount>{EnumeratorName<static_cast<Enum>(kIndex)>()...};
}
(std::make_index_sequence<kCount>());

} // namespace OXA::TestTools
