#!/usr/bin/env bash
# Builds the library and a small client of it for each API, and runs them: see examples/.
set -euo pipefail
cd "$(dirname "$0")"
tools/packages.sh

examples=$(cd examples && ls ./*.cpp | sed 's|^./||; s|.cpp$||')
cmake -S . -B build/release -G Ninja -DCMAKE_BUILD_TYPE=Release >/dev/null
cmake --build build/release --target $(printf 'example_%s ' $examples)
for example in $examples; do
  echo "--- $example"
  "build/release/examples/example_$example"
done
