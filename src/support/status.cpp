/*
 * Without NDEBUG, Refused is a real function, defined here once.
 */
#include "support/status.h"

#ifndef NDEBUG
OXA::ErrorCode OXA::Refused() { return ErrorCode::Failure; }
#endif
