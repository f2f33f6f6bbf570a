// The units behind SharedUnits. Each answers with nothing when it knows no such message.
#pragma once

#include "shared/kernel/thread.h"

namespace OXA::TestTools {

class SharedUnits;

using UnitAnswer = std::optional<Response>(SharedUnits& units, const Message& message);

UnitAnswer AnswerSampler;
UnitAnswer AnswerOutputTarget;
UnitAnswer AnswerInterpolation;
UnitAnswer AnswerStageData;
UnitAnswer AnswerDataPort;

} // namespace OXA::TestTools
