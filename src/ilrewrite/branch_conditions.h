// What a branch tells of the values that it asks for, and what is known about it before it runs.
#pragma once

#include "ilrewrite/known_values.h"

#include <optional>

namespace OXA {

// Whether the block behind an if runs, where that is known.
std::optional<bool> DecideCondition(const CShaderInstruction& branch, const CKnownValues& known);

// Notes what holds within the block of an if, or behind the label of a switch.
void AssumeCondition(const CShaderInstruction& branch, CKnownValues& known);
void AssumeCase(const CShaderInstruction& switchInstruction, const CShaderInstruction& label,
                CKnownValues& known);

} // namespace OXA
