# Compiles the files DIRECTORY/TYPE/NAME into the target, as the table that FUNCTION returns
# (support/resources.h).
function(embed_resources target directory function)
  file(GLOB files CONFIGURE_DEPENDS RELATIVE ${directory} ${directory}/*/*)
  list(LENGTH files count)
  set(contents "")
  set(rows "")
  set(index 0)
  foreach(file IN LISTS files)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${directory}/${file})
    file(READ ${directory}/${file} bytes HEX)
    string(REGEX REPLACE "(..)" "0x\\1," bytes "${bytes}")
    string(REPLACE "/" "\", \"" type_and_name ${file})
    string(APPEND contents "alignas(16) constexpr unsigned char kContent${index}[] = {${bytes}};\n")
    string(APPEND rows "    SResource{\"${type_and_name}\", kContent${index}},\n")
    math(EXPR index "${index} + 1")
  endforeach()
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${function}.cpp)
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT [[
#include "support/resources.h"

#include <array>

namespace OXA {
namespace {

@contents@
constexpr std::array<SResource, @count@> kResources = {
@rows@};

} // namespace

std::span<const SResource> @function@() { return kResources; }

} // namespace OXA
]])
  target_sources(${target} PRIVATE ${source})
endfunction()
