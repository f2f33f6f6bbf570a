// What a shader with an interface declares.
#pragma once

#include "il/declarations_functions.h"
#include "native/subroutine_positions.h"

#include <gtest/gtest.h>

namespace OXA::TestTools {

// One interface of one method, two implementing types, each with a body of its own.
class InterfaceDeclarations
{
public:
    InterfaceDeclarations()
    {
        EXPECT_TRUE(Ok(CShaderInterfaceDecl::Create(0, interfaces_)));
        EXPECT_TRUE(Ok(CShaderFunctionTableDecl::Create(0, tables_)));
        EXPECT_TRUE(Ok(CShaderFunctionBodyDecl::Create(0, bodies_)));
        interfaces_->Declare(kInterface);
        const uint32_t tables[] = {0, 1};
        SShaderInterfaceDeclType record;
        EXPECT_TRUE(interfaces_->DeclareInterface(kInterface, 3, 1, 2, tables, 0, record));
        for (uint32_t i : tables) {
            bodies_->Declare(kBodies[i]);
            tables_->Declare(i);
            EXPECT_TRUE(tables_->DeclareTable(i, 1, &kBodies[i]));
            record.bodies[i] = kBodies[i];
        }
    }
    ~InterfaceDeclarations()
    {
        CShaderInterfaceDecl::Delete(interfaces_);
        CShaderFunctionTableDecl::Delete(tables_);
        CShaderFunctionBodyDecl::Delete(bodies_);
    }

    uint32_t Slot(uint32_t table, uint32_t variant) const
    {
        return tables_->FindTable(table)->slots[0][variant];
    }

    operator SubroutineDeclarations() const { return {*interfaces_, *tables_, *bodies_}; }

    static constexpr uint32_t kInterface = 4;
    static constexpr uint32_t kBodies[] = {7, 9};

private:
    CShaderInterfaceDecl* interfaces_ = nullptr;
    CShaderFunctionTableDecl* tables_ = nullptr;
    CShaderFunctionBodyDecl* bodies_ = nullptr;
};

} // namespace OXA::TestTools
