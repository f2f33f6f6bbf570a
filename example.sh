#!/usr/bin/env bash
# Builds the library and two small clients of it, and runs them: see examples/vertex_shader.cpp and
# examples/direct3d9_shader.cpp.
set -euo pipefail
cd "$(dirname "$0")"
tools/packages.sh

cmake -S . -B build/release -G Ninja -DCMAKE_BUILD_TYPE=Release >/dev/null
cmake --build build/release --target example_vertex_shader example_direct3d9_shader
build/release/examples/example_vertex_shader
build/release/examples/example_direct3d9_shader
