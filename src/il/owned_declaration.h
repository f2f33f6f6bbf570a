// Ownership of a declaration: the exported classes are created and deleted by operations of their own.
#pragma once

#include "error_code.h"

namespace OXA {

template <class Declaration>
class OwnedDeclaration
{
public:
    OwnedDeclaration() = default;
    OwnedDeclaration(const OwnedDeclaration&) = delete;
    OwnedDeclaration& operator=(const OwnedDeclaration&) = delete;
    ~OwnedDeclaration() { Declaration::Delete(declaration_); }

    // A new, empty one. Declarations of single registers take the number of them.
    template <class... Count>
    ErrorCode Create(Count... count)
    {
        Declaration::Delete(declaration_);
        return Declaration::Create(count..., declaration_);
    }

    Declaration* Get() const { return declaration_; }
    Declaration* operator->() const { return declaration_; }
    Declaration& operator*() const { return *declaration_; }
    explicit operator bool() const { return declaration_ != nullptr; }

private:
    Declaration* declaration_ = nullptr;
};

} // namespace OXA
