#!/usr/bin/env bash
# Installs the library that the folder BUILD holds, and builds a client with what was installed.
set -euo pipefail
build=$(realpath "$1") compiler=$2 package=$(cd "$(dirname "$0")" && pwd)
sources=$(cd "$package/../.." && pwd)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cp "$package/CMakeLists.txt" "$sources/examples/vertex_shader.cpp" "$work"
cd "$work"
configure=(cmake -S . -DCMAKE_CXX_COMPILER="$compiler" -DCLIENT=vertex_shader.cpp)

cmake --install "$build" --prefix "$work/installed" >/dev/null
echo "--- with find_package"
"${configure[@]}" -B found -DCMAKE_PREFIX_PATH="$work/installed"
cmake --build found
found/client

echo "--- with one flag for the headers and one for the library"
library=$(find "$work/installed" -name liboxa.so)
"$compiler" -std=c++20 -I"$work/installed/include/oxa" vertex_shader.cpp "$library" -Wl,-rpath,"${library%/*}" -o by_hand
by_hand=$(./by_hand)
[ "$by_hand" = "$(found/client)" ]

echo "--- as a plugin, which leaves the process again"
cat > unload.cpp <<'END'
#include <dlfcn.h>

int main(int, char** arguments)
{
    void* const library = dlopen(arguments[1], RTLD_NOW);
    return !library || dlclose(library) != 0 || dlopen(arguments[1], RTLD_NOW | RTLD_NOLOAD) != nullptr;
}
END
"$compiler" unload.cpp -o unload
./unload "$library"

echo "--- as a folder of another project"
"${configure[@]}" -B inside -DOXA_SOURCES="$sources"
