// Names the steps of the pipeline without which a wrong program is right: one of them breaks it, or shows
// what another one broke.
//
//     fault += StepsToBlame([&] { return program.Fault(target).empty(); });
#pragma once

#include <functional>
#include <string>

namespace OXA::TestTools {

// `isRight` compiles the program and runs its kernels, in a process of its own for each step: some steps are
// needed, and others rely on them.
std::string StepsToBlame(const std::function<bool()>& isRight);

} // namespace OXA::TestTools
