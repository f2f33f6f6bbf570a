#!/usr/bin/env bash
# Fails when a file of src/ includes one of a layer above its own. From below:
set -euo pipefail
cd "$(dirname "$0")/../src"
layers=(support il device native ir shader translate passes pipeline ilrewrite driver frontend)

grep -rnE '^#include "[a-z]+/' . | awk -v layers="${layers[*]}" '
    BEGIN { for (count = split(layers, names, " "); count; --count) rank[names[count]] = count }
    { split($0, line, "\""); split(line[2], to, "/"); split(line[1], from, "/") }
    !(to[1] in rank) || !(from[2] in rank) || rank[to[1]] > rank[from[2]] { print "looks up: " $0; failed = 1 }
    END { exit failed }'
