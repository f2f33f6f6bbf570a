// Interfaces: calls whose bodies the client chooses.
#include "il/declarations_functions.h"
#include "il/il_state.h"
#include "support/hash_map.h"

namespace OXA {

bool SShaderILState::DeclareFunctionTable(uint32_t table, uint32_t bodyCount, const uint32_t* bodyNumbers)
{
    functionTables->Declare(table);
    hasNewTables_ = true;
    return functionTables->DeclareTable(table, bodyCount, bodyNumbers);
}

bool SShaderILState::SeparateSharedBodies()
{
    // The last copy of a body that some table lists already: behind it lies the next free number.
    HashMap<uint32_t, uint32_t> lastCopies;
    for (uint32_t table = 0; table <= functionTables->GetMaxNumber(); ++table) {
        const SShaderFunctionTableDeclType* record = functionTables->FindTable(table);
        for (uint32_t i = 0; record && i < record->bodyCount; ++i) {
            const uint32_t number = record->bodies[i];
            uint32_t* last = lastCopies.Find(number);
            if (!last) {
                if (!Ok(lastCopies.Insert(number, number)))
                    return false;
                continue;
            }
            uint32_t copy = 0;
            if (!functionBodies->GetNextUndeclared(*last, copy) ||
                !Ok(sharedBodies_.PushBack({number, copy})))
                return false;
            functionBodies->Declare(copy);
            record->bodies[i] = *last = copy;
        }
    }
    hasNewTables_ = false;
    return true;
}

bool SShaderILState::DeclareInterface(uint32_t reg, uint32_t arraySize, uint32_t methodCount,
                                      uint32_t tableCount, const uint32_t* tables)
{
    if (hasNewTables_ && !SeparateSharedBodies())
        return false;
    constexpr uint64_t kMostBodies = 1u << 20; // a few words can ask for billions
    const uint32_t registers = interfaces->GetMaxRegisters();
    if (reg >= registers || arraySize > registers - reg || methodCount > UINT16_MAX ||
        uint64_t{methodCount} * tableCount > kMostBodies)
        return false;
    SShaderInterfaceDeclType record;
    interfaces->Declare(reg);
    if (!interfaces->DeclareInterface(reg, arraySize, methodCount, tableCount, tables, interfaceSlots_,
                                      record))
        return false;
    interfaceSlots_ += arraySize * methodCount;

    for (uint32_t column = 0; column < tableCount; ++column) {
        const SShaderFunctionTableDeclType* table = functionTables->FindTable(tables[column]);
        if (!table || table->bodyCount < methodCount)
            return false;
        for (uint32_t method = 0; method < methodCount; ++method)
            record.bodies[method * tableCount + column] = table->bodies[method];
    }
    return true;
}

void SShaderILState::ReserveInterfaceData() { interfaceDataSlots_ = interfaces->GetCount(); }

std::optional<uint32_t> SShaderILState::FindInterfaceSlot(uint32_t reg, uint32_t method) const
{
    SShaderInterfaceDeclType record;
    if (!interfaces->IsDeclared(reg) || !interfaces->GetInterface(reg, record) ||
        method >= record.methodCount)
        return {};
    return interfaceDataSlots_ + record.baseSlot + record.arraySize * method + (reg - record.firstRegister);
}

ErrorCode SShaderILState::CreateBodyFunctions(uint32_t body, const CShaderDebugLocationInfo* locations,
                                              uint32_t most, Array<RefPtr<CShaderILFunction>>& created) const
{
    const auto create = [&](uint32_t number) {
        if (created.Size() == most)
            return ErrorCode::Failure;
        RefPtr<CShaderILFunction> function =
            CShaderILFunction::Create(version, ILFunctionKind::InterfaceBody, number, locations);
        if (!function)
            return ErrorCode::OutOfMemory;
        function->SetSharedNumber(body);
        return created.PushBack(std::move(function));
    };
    created.Clear();
    ErrorCode status = create(body);
    for (const SSharedBody& shared : sharedBodies_)
        if (shared.number == body && Ok(status))
            status = create(shared.copy);
    if (!Ok(status))
        created.Clear();
    return status;
}

} // namespace OXA
