#!/usr/bin/env bash
# Builds everything and passes all tests, as clients get the library and under the sanitizers.
set -euo pipefail
cd "$(dirname "$0")"
tools/packages.sh
tools/layers.sh

jobs=$(nproc)
tools/count_runs.sh
cmake -S . -B build/package -G Ninja -DCMAKE_BUILD_TYPE=Release -DOXA_BENCHMARKS=ON \
      -DOXA_COUNTS="$PWD/build/counting/counts" -DCMAKE_INTERPROCEDURAL_OPTIMIZATION=ON \
      -DCMAKE_COMPILE_WARNING_AS_ERROR=ON
cmake --build build/package -j "$jobs"
cmake -S . -B build/sanitize -G Ninja -DCMAKE_BUILD_TYPE=Debug -DOXA_SANITIZE=ON
cmake --build build/sanitize -j "$jobs"

ctest --test-dir build/package -j "$jobs" --output-on-failure
ctest --test-dir build/sanitize -j "$jobs" --output-on-failure
