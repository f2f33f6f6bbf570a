// The common end of every declaration's factory.
#pragma once

#include "declarations.h"

namespace OXA {

template <class Declaration>
ErrorCode CShaderDecl::Finish(Declaration*& created)
{
    if (!created)
        return ErrorCode::OutOfMemory;
    CShaderDecl& declaration = *created;
    const ErrorCode status = declaration.Initialize();
    if (!Ok(status))
        Declaration::Delete(created);
    return status;
}

} // namespace OXA
