// What a shader declares of its subroutines. Function bodies implement the methods of interfaces:
// a function table lists the bodies of one implementing type, and an interface names the tables
// among which the client chooses at run time.
#pragma once

#include "declarations.h"
#include "support/chunk_buffer.h"
#include "support/status.h"

namespace OXA {

// These classes fix the number of registers themselves; their factories ignore the count that all
// declarations are created with.

class CShaderFunctionBodyDecl : public CShaderFiniteDecl
{
public:
    static ErrorCode Create(uint32_t maxRegisters, CShaderFunctionBodyDecl*& declaration);
    static void Delete(CShaderFunctionBodyDecl*& declaration);

protected:
    CShaderFunctionBodyDecl();
};

struct SShaderFunctionTableDeclType
{
    uint32_t bodyCount;
    uint32_t* bodies;
    uint32_t (*slots)[4]; // where each body's code ends up
};

class CShaderFunctionTableDecl : public CShaderRecordDecl<SShaderFunctionTableDeclType>
{
public:
    static ErrorCode Create(uint32_t maxRegisters, CShaderFunctionTableDecl*& declaration);
    static void Delete(CShaderFunctionTableDecl*& declaration);

    ~CShaderFunctionTableDecl() override;

    // Copies the body numbers into a table that is already declared.
    bool DeclareTable(uint32_t table, uint32_t count, const uint32_t* bodies);
    // The first words of a body's slot.
    bool GetTable(uint32_t table, uint32_t body, uint32_t (&slot)[3]) const;
    // Null for a table without a list. Its arrays may be written.
    const SShaderFunctionTableDeclType* FindTable(uint32_t table) const;

protected:
    CShaderFunctionTableDecl();
    bool Resize(uint32_t number) override;

private:
    CChunkBuffer lists_;
};

// One interface, shared by all registers of an interface array.
struct SShaderInterfaceDeclType
{
    uint32_t firstRegister;
    uint32_t arraySize;
    uint32_t methodCount;
    uint32_t tableCount;
    uint32_t* tables;
    uint32_t* bodies; // one row a method, one column a table; kUndeclared until it is filled
    uint32_t* methodSlots;
    uint32_t baseSlot; // call slots of the interfaces before this one
};

class CShaderInterfaceDecl : public CShaderRecordDecl<SShaderInterfaceDeclType>
{
public:
    static ErrorCode Create(uint32_t maxRegisters, CShaderInterfaceDecl*& declaration);
    static void Delete(CShaderInterfaceDecl*& declaration);

    ~CShaderInterfaceDecl() override;

    // Gives a register, and the arraySize - 1 registers behind it, their interface. The caller
    // fills the bodies through the record that it gets.
    bool DeclareInterface(uint32_t number, uint32_t arraySize, uint32_t methodCount, uint32_t tableCount,
                          const uint32_t* tables, uint32_t baseSlot, SShaderInterfaceDeclType& record);
    // All zero for a register without an interface.
    bool GetInterface(uint32_t number, SShaderInterfaceDeclType& record) const;
    // Whether the client may bind several interfaces to one table, apart from those of an array.
    bool ShareTables() const;

protected:
    CShaderInterfaceDecl();

private:
    CChunkBuffer lists_;
};

// Calls the visitor with the number of each body that a call of the method may reach: whichever table the
// client chooses. Fails for an interface or a method that nobody declared.
template <class Visit>
ErrorCode ForEachBody(const CShaderInterfaceDecl& interfaces, const CShaderFunctionTableDecl& tables,
                      uint32_t interface, uint32_t method, Visit visit)
{
    SShaderInterfaceDeclType declared;
    if (!interfaces.IsDeclared(interface) || !interfaces.GetInterface(interface, declared))
        return Refused();
    for (uint32_t t = 0; t < declared.tableCount; ++t) {
        const SShaderFunctionTableDeclType* const table = tables.FindTable(declared.tables[t]);
        if (!table || method >= table->bodyCount)
            return Refused();
        visit(table->bodies[method]);
    }
    return ErrorCode::Success;
}

} // namespace OXA
