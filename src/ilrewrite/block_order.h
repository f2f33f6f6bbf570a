#pragma once

#include "ilrewrite/jump_labels.h"

namespace OXA {

// Who has to come together for what only a thread or a group does as a whole.
enum class Company : uint8_t
{
    None,
    Thread,
    Group,
};
Company CompanyOf(const CShaderInstruction& il);

// Of a function without constructs. Calls may lead to something that needs others.
ErrorCode OrderBlocks(SShaderILState& program, CShaderILFunction& function, FreeLabels& labels,
                      Company calls);

} // namespace OXA
