#!/usr/bin/env bash
# Counts what runs while the benchmark's shaders compile. A release build with -DOXA_COUNTS=build/counting/counts
# optimises for that, which makes compiles a fifth faster.
set -euo pipefail
cd "$(dirname "$0")/.."

rm -rf build/counting/counts
# Precompiled headers would hide the includes that a file lacks, and the optimiser's warnings are errors only here.
cmake -S . -B build/counting -G Ninja -DCMAKE_BUILD_TYPE=Release -DOXA_BENCHMARKS=ON -DOXA_COUNT_RUNS=ON \
      -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON -DCMAKE_COMPILE_WARNING_AS_ERROR=ON
cmake --build build/counting -j "$(nproc)" --target bench_compiles
build/counting/bench/bench_compiles --benchmark_filter='/(100|1000)$' --benchmark_min_time=0 >/dev/null
