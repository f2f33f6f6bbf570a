// Where the functions of a program keep the addresses that they return to.
#pragma once

#include "support/status.h"

namespace OXA {

class CTranslationContext;
class ICompileHost;

// Gives each function two dwords of a register. Those that may run twice at a time return through a stack.
ErrorCode PlaceReturnAddresses(const ICompileHost& host, CTranslationContext& context);

} // namespace OXA
