// Which register of the input program a message accesses, as the client's binding layout knows it.
#pragma once

#include "support/binding_resolution.h"

namespace OXA {

class CIRMessage;
class CShaderResourceBaseDecl;

// What the shader tells of its resources.
struct SDeclaredBindings
{
    // Shader models that bind ranges of registers: the declarations of the kind; null for the others.
    const CShaderResourceBaseDecl* ranges = nullptr;
    bool bindsRanges = false;
    uint32_t driverConstants = 0xFFFFFFFF; // the buffer that holds constants of the driver
};

// Both fail for a register that its range does not cover.
ErrorCode BuildBindingRequest(const CIRMessage& message, ILRegister kind, const SDeclaredBindings& declared,
                              SRegisterBinding& wanted);
// The first and the last register that a run-time index may lead to.
ErrorCode BuildBindingRangeRequests(const CIRMessage& message, ILRegister kind,
                                    const SDeclaredBindings& declared, SRegisterBinding& first,
                                    SRegisterBinding& last);

} // namespace OXA
