// Interfaces: calls whose bodies the client chooses.
#include "il/declarations_functions.h"
#include "il/il_state.h"

#include <algorithm>

namespace OXA {

// Records function tables and interfaces and gives each place in a table a function body number of
// its own. Tables are first only noted in `newTables_`; the next interface declaration separates
// bodies that several places share, and only then copies body numbers into its record. The tables
// an interface names must therefore be declared before it. `lastCopies_` and `sharedBodies_`
// remember which numbers stand for the same body, so that CreateBodyFunctions can later make one
// function for each. Counters of slots and bodies grow with every accepted interface and are the
// base for FindInterfaceSlot and for the size limit.
bool SShaderILState::DeclareFunctionTable(uint32_t table, uint32_t bodyCount, const uint32_t* bodyNumbers)
{
    functionTables->Declare(table);
    return functionTables->DeclareTable(table, bodyCount, bodyNumbers) && Ok(newTables_.PushBack(table));
}

bool SShaderILState::SeparateSharedBodies()
{
    // Copies get their numbers in the order of this walk, so sorting makes them depend on table
    // numbers and not on the order of declaration.
    std::ranges::sort(newTables_);
    for (const uint32_t table : newTables_) {
        const SShaderFunctionTableDeclType* record = functionTables->FindTable(table);
        // SeparateBody takes the entry by reference and may write a new number into the table.
        for (uint32_t i = 0; record && i < record->bodyCount; ++i)
            if (!SeparateBody(record->bodies[i]))
                return false;
    }
    // A table handled twice would find its own bodies already listed and get needless copies of
    // them.
    newTables_.Clear();
    return true;
}

// Behind the last copy of a body that some table lists already lies the next free number.
bool SShaderILState::SeparateBody(uint32_t& body)
{
    // Kept because `body` is overwritten below while the entry of the original number still has to
    // be updated.
    const uint32_t number = body;
    if (number >= CShaderFiniteDecl::kMostRegisters)
        return false;
    // Entries hold a number plus one, so 0 means not listed yet. Say bodies 3 to 6 are declared:
    // the first listing of 3 stores 4. The second searches from 3, gets 7, notes the pair 3 and 7,
    // and stores 8 for both. A third listing then searches from 7.
    if (const uint32_t last = lastCopies_.Get(number); last != 0) {
        if (!functionBodies->GetNextUndeclared(last - 1, body) ||
            !Ok(sharedBodies_.PushBack({number, body})) || !Ok(lastCopies_.SetAt(body, body + 1)))
            return false;
        functionBodies->Declare(body);
    }
    return Ok(lastCopies_.SetAt(number, body + 1));
}

bool SShaderILState::DeclareInterface(uint32_t reg, uint32_t arraySize, uint32_t methodCount,
                                      uint32_t tableCount, const uint32_t* tables)
{
    // Has to precede the copying of bodies below, since it can change the numbers in the tables.
    if (!SeparateSharedBodies())
        return false;
    constexpr uint64_t kMostBodies = 1u << 20; // of all interfaces: a few words can ask for billions
    const uint64_t bodies =
        uint64_t{methodCount} * std::max(tableCount, 1u); // those of no table take room, too
    const uint32_t registers = interfaces->GetMaxRegisters();
    // The order matters: once `reg` is below `registers`, their difference cannot wrap.
    // `interfaceBodies_` likewise never passes the limit, because it grows only after this test.
    if (reg >= registers || arraySize > registers - reg || methodCount > UINT16_MAX ||
        bodies > kMostBodies - interfaceBodies_)
        return false;
    interfaceBodies_ += static_cast<uint32_t>(bodies);
    SShaderInterfaceDeclType record;
    interfaces->Declare(reg);
    if (!interfaces->DeclareInterface(reg, arraySize, methodCount, tableCount, tables, interfaceSlots_,
                                      record))
        return false;
    // One slot for each method of each array element; the next interface begins behind them.
    interfaceSlots_ += arraySize * methodCount;

    for (uint32_t column = 0; column < tableCount; ++column) {
        const SShaderFunctionTableDeclType* table = functionTables->FindTable(tables[column]);
        // A table must supply a body for every method; surplus bodies are ignored.
        if (!table || table->bodyCount < methodCount)
            return false;
        // Rows are methods and columns are tables: with 3 tables, method 1 of the last table lands
        // at index 1 * 3 + 2 = 5.
        for (uint32_t method = 0; method < methodCount; ++method)
            record.bodies[method * tableCount + column] = table->bodies[method];
    }
    return true;
}

uint64_t SShaderILState::CountInterfaceNumbers() const
{
    const uint32_t lastTable = functionTables->GetMaxNumber();
    // The first operand is widened, so the whole sum is formed in 64 bits.
    uint64_t count =
        uint64_t{functionBodies->GetMaxNumber()} + lastTable + interfaceBodies_ + interfaceSlots_;
    for (uint32_t table = 0; table <= lastTable; ++table)
        if (const SShaderFunctionTableDeclType* record = functionTables->FindTable(table))
            count += record->bodyCount;
    return count;
}

// The slots set aside here lie in front of those of the methods, so FindInterfaceSlot gives other
// results before this call than after it.
void SShaderILState::ReserveInterfaceData() { interfaceDataSlots_ = interfaces->GetCount(); }

std::optional<uint32_t> SShaderILState::FindInterfaceSlot(uint32_t reg, uint32_t method) const
{
    SShaderInterfaceDeclType record;
    if (!interfaces->IsDeclared(reg) || !interfaces->GetInterface(reg, record) ||
        method >= record.methodCount)
        return {};
    // Slots are grouped by method, then by array element. With 2 reserved slots, base slot 4, an
    // array of 3 starting at register 5, method 1 and register 6, the result is 2 + 4 + 3 + 1 =
    // 10.
    return interfaceDataSlots_ + record.baseSlot + record.arraySize * method + (reg - record.firstRegister);
}

ErrorCode SShaderILState::CreateBodyFunctions(uint32_t body, const CShaderDebugLocationInfo* locations,
                                              uint32_t most, Array<RefPtr<CShaderILFunction>>& created) const
{
    const auto create = [&](uint32_t number) {
        // Tested before each creation, so `most` is the largest number of functions that can
        // result, the original included.
        if (created.Size() == most)
            return Refused();
        RefPtr<CShaderILFunction> function =
            CShaderILFunction::Create(version, ILFunctionKind::InterfaceBody, number, locations);
        if (!function)
            return ErrorCode::OutOfMemory;
        return created.PushBack(std::move(function));
    };
    created.Clear();
    ErrorCode status = create(body);
    // Adds one function for each copy that SeparateBody made of this body, until the first
    // failure.
    for (const SSharedBody& shared : sharedBodies_)
        if (shared.number == body && Ok(status))
            status = create(shared.copy);
    if (!Ok(status))
        created.Clear();
    return status;
}

} // namespace OXA
