/*
 * Holds the subroutine declarations of a shader: bodies by number only, tables and interfaces with
 * a record for each register. The arrays that a record points to are cut from one list in the
 * declaration's own chunk buffer. A table has to be declared before DeclareTable fills it, while
 * DeclareInterface itself declares the further registers of an array. ShareTables then compares
 * the tables that the interface records list.
 */
#include "il/declarations_functions.h"

#include "il/declarations_elements.h"
#include "il/declarations_factory.h"
#include "support/bit_set.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

namespace OXA {

namespace {

// Function bodies and tables grow from here; the number of interfaces is a limit of the hardware's
// interface registers.
constexpr uint32_t kFunctionBodies = 512;
constexpr uint32_t kFunctionTables = 128;
constexpr uint32_t kInterfaceRegisters = 253;

// Lists stay where they are until their declaration goes, also when a later one takes their place:
// records that share them can't dangle.
uint32_t* AllocateList(CChunkBuffer& lists, uint64_t count)
{
    // Tested in 64 bits before the cast, or a large count would wrap to a small allocation: 2^30
    // words are 2^32 bytes, which would become 0.
    if (count > UINT32_MAX / sizeof(uint32_t))
        return nullptr;
    return static_cast<uint32_t*>(lists.Allocate(static_cast<uint32_t>(count * sizeof(uint32_t))));
}

} // namespace

// Function bodies

CShaderFunctionBodyDecl::CShaderFunctionBodyDecl() : CShaderFiniteDecl(true, kFunctionBodies) {}

ErrorCode CShaderFunctionBodyDecl::Create(uint32_t, CShaderFunctionBodyDecl*& declaration)
{
    return Finish(declaration = new CShaderFunctionBodyDecl);
}

void CShaderFunctionBodyDecl::Delete(CShaderFunctionBodyDecl*& declaration)
{
    delete std::exchange(declaration, nullptr);
}

// Function tables

CShaderFunctionTableDecl::CShaderFunctionTableDecl() : CShaderRecordDecl(true, kFunctionTables) {}
CShaderFunctionTableDecl::~CShaderFunctionTableDecl() = default;

ErrorCode CShaderFunctionTableDecl::Create(uint32_t, CShaderFunctionTableDecl*& declaration)
{
    return Finish(declaration = new CShaderFunctionTableDecl);
}

void CShaderFunctionTableDecl::Delete(CShaderFunctionTableDecl*& declaration)
{
    delete std::exchange(declaration, nullptr);
}

// Declare calls this for a number beyond the array. Registers and records must grow together; if
// the records can't, Declare leaves the number undeclared.
bool CShaderFunctionTableDecl::Resize(uint32_t number)
{
    return CShaderRecordDecl::Resize(number) && ResizeElements(GetMaxRegisters());
}

bool CShaderFunctionTableDecl::DeclareTable(uint32_t table, uint32_t count, const uint32_t* bodies)
{
    if (!IsDeclared(table) || (count != 0 && !bodies))
        return false;
    constexpr uint32_t kSlotWords = 4;
    // One list for both arrays: the body numbers, then four words a body. Three bodies take 15
    // words, with the slots starting at word 3.
    uint32_t* list = AllocateList(lists_, uint64_t{count} * (1 + kSlotWords));
    SShaderFunctionTableDeclType* record = list ? ElementToWrite(table) : nullptr;
    if (!record)
        return false;
    uint32_t* slots = std::copy_n(bodies, count, list);
    std::fill_n(slots, count * kSlotWords, 0);
    *record = {count, list, reinterpret_cast<uint32_t(*)[kSlotWords]>(slots)};
    return true;
}

bool CShaderFunctionTableDecl::GetTable(uint32_t table, uint32_t body, uint32_t (&slot)[3]) const
{
    const SShaderFunctionTableDeclType* record = FindTable(table);
    if (!record || body >= record->bodyCount)
        return false;
    std::copy_n(record->slots[body], std::size(slot), slot);
    return true;
}

const SShaderFunctionTableDeclType* CShaderFunctionTableDecl::FindTable(uint32_t table) const
{
    // Element gives a zero record where none exists, so null bodies mark a table that was declared
    // but not filled. The pointer leads into the record array, which Compress replaces.
    const SShaderFunctionTableDeclType& record = Element(table);
    return IsDeclared(table) && record.bodies ? &record : nullptr;
}

// Interfaces

CShaderInterfaceDecl::CShaderInterfaceDecl() : CShaderRecordDecl(false, kInterfaceRegisters) {}
CShaderInterfaceDecl::~CShaderInterfaceDecl() = default;

ErrorCode CShaderInterfaceDecl::Create(uint32_t, CShaderInterfaceDecl*& declaration)
{
    return Finish(declaration = new CShaderInterfaceDecl);
}

void CShaderInterfaceDecl::Delete(CShaderInterfaceDecl*& declaration)
{
    delete std::exchange(declaration, nullptr);
}

bool CShaderInterfaceDecl::DeclareInterface(uint32_t number, uint32_t arraySize, uint32_t methodCount,
                                            uint32_t tableCount, const uint32_t* tables, uint32_t baseSlot,
                                            SShaderInterfaceDeclType& record)
{
    if (number >= GetMaxRegisters() || (tableCount != 0 && !tables))
        return false;
    // An array reaching past the last register is cut: from 250 with 10 elements, only 3 of 253
    // registers remain. An arraySize of 0 still takes one register. The record keeps the size it
    // was given.
    const uint32_t registers = std::clamp(arraySize, 1u, GetMaxRegisters() - number);
    // In 32 bits, 65536 methods and 65536 tables would give 0 cells.
    const uint64_t cells = uint64_t{methodCount} * tableCount;
    uint32_t* list =
        ResizeElements(number + registers) ? AllocateList(lists_, cells + methodCount + tableCount) : nullptr;
    if (!list)
        return false;

    // The list holds tables, bodies and method slots in this order: 3 methods and 2 tables take 11
    // words, with bodies at word 2 and method slots at word 8.
    record = {number, arraySize, methodCount, tableCount, list, list + tableCount, nullptr, baseSlot};
    std::copy_n(tables, tableCount, record.tables);
    record.methodSlots = std::fill_n(record.bodies, cells, kUndeclared);
    std::fill_n(record.methodSlots, methodCount, 0);

    // The copies point to the same lists, so bodies filled in later through `record` show in all
    // registers. Declaring the first register is left to the caller. ElementToWrite can't return
    // null here, as ResizeElements made the room above.
    for (uint32_t index = 0; index < registers; ++index) {
        if (index != 0)
            Declare(number + index);
        *ElementToWrite(number + index) = record;
    }
    return true;
}

bool CShaderInterfaceDecl::GetInterface(uint32_t number, SShaderInterfaceDeclType& record) const
{
    record = Element(number);
    return true;
}

bool CShaderInterfaceDecl::ShareTables() const
{
    CDynamicBitSet listed;
    for (uint32_t number = GetMinNumber(); number <= GetMaxNumber(); ++number) {
        const SShaderInterfaceDeclType& record = Element(number);
        // Only an array's first register is looked at; its copies list the same tables and would
        // otherwise look shared.
        if (!IsDeclared(number) || record.firstRegister != number)
            continue;
        for (const uint32_t table : std::span<const uint32_t>(record.tables, record.tableCount))
            if (listed.Test(table) || !Ok(listed.Set(table))) // without memory, the safe answer does
                return true;
    }
    return false;
}

} // namespace OXA
