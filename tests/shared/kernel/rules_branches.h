// Where the instructions of a kernel lead.
#pragma once

#include "shared/kernel/rules.h"

#include <vector>

namespace OXA::TestTools {

// Where else an instruction leads than to the next one. 0 where it has no such target.
struct Targets
{
    int64_t jump = 0, update = 0;
};
Targets TargetsOf(const Instruction& instruction);

// Whether another instruction than the next one may follow.
bool Branches(const Instruction& instruction);

// Where all lanes go on behind an instruction that adds to the instruction pointer, if it is one.
const Instruction* FindNextOfAll(const KernelView& kernel, const Instruction& instruction);

// By number, branches of constructs in which lanes only compute: all go on together behind their end.
std::vector<bool> FindArithmeticBranches(const KernelView& kernel);

// By number, instructions to which others lead than the one in front of them. All others run when that has.
std::vector<bool> FindStarts(const KernelView& kernel, const std::vector<bool>& passedBranches = {});

} // namespace OXA::TestTools
