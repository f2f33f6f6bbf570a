#!/usr/bin/env bash
# Builds the library and a small client of it for each API, and runs them: see examples/.
set -euo pipefail
cd "$(dirname "$0")"
tools/packages.sh

cmake -S . -B build/release -G Ninja -DCMAKE_BUILD_TYPE=Release >/dev/null
cmake --build build/release --target examples/all
for example in build/release/examples/example_*; do
  echo "--- ${example#*/example_}"
  "$example"
done
