/*
 * Works out where the functions of each table go in the call buffer, and later writes them there.
 * Create walks the declared tables once; AddTable gathers the words of a table's bodies and,
 * through AddCallSites, the positions that each interface register reads. UpdateCallBuffer works
 * from these records alone, so a new binding needs no second look at the program.
 */
#include "shader/function_offsets.h"

#include "il/declarations_functions.h"
#include "il/il_state.h"

#include <algorithm>
#include <iterator>

namespace OXA {
namespace {

// Gives the first match, or null. The pointer leads into the array and lasts as long as its
// elements stay in place.
template <class Entry>
const Entry* Find(const Array<Entry>& entries, uint32_t Entry::*key, uint32_t wanted)
{
    for (const Entry& entry : entries)
        if (entry.*key == wanted)
            return &entry;
    return nullptr;
}

ErrorCode AddCallSites(const SShaderILState& program, const SShaderInterfaceDeclType& interface,
                       Array<SFunctionTableOffsets::CallSite>& callSites)
{
    ErrorCode status = ErrorCode::Success;
    for (uint32_t element = 0; element < interface.arraySize && Ok(status); ++element) {
        SFunctionTableOffsets::CallSite site;
        site.reg = interface.firstRegister + element;
        for (uint32_t method = 0; method < interface.methodCount && Ok(status); ++method) {
            const std::optional<uint32_t> slot = program.FindInterfaceSlot(site.reg, method);
            // Slot 5 starts at dword 20. The last slot that fits is 4095, at dword 16380. A method
            // without a slot yields 0 here, which looks valid, so the next statement tests slot as
            // well.
            const uint32_t position = slot.value_or(0) * SFunctionTableOffsets::kDwordsPerSlot;
            status = slot && SFunctionTableOffsets::IsSlot(position) ? site.positions.PushBack(position)
                                                                     : Refused();
        }
        Merge(status, callSites.PushBack(std::move(site)));
    }
    return status;
}

} // namespace

RefPtr<CVFuncOffsets> CVFuncOffsets::Create(const SShaderILState& program)
{
    auto offsets = MakeRef<CVFuncOffsets>();
    const CShaderFunctionTableDecl& tables = *program.functionTables;
    // A failure of any kind, not just a lack of memory, empties the pointer and thereby ends the
    // loop: callers get all tables or no object.
    for (uint32_t number = tables.GetMinNumber(); offsets && number <= tables.GetMaxNumber(); ++number)
        if (tables.IsDeclared(number) && !Ok(offsets->AddTable(program, number)))
            offsets.Reset();
    return offsets;
}

ErrorCode CVFuncOffsets::AddTable(const SShaderILState& program, uint32_t number)
{
    const SShaderFunctionTableDeclType* declared = program.functionTables->FindTable(number);
    if (!declared)
        return Refused();
    SFunctionTableOffsets entry;
    entry.table = number;
    ErrorCode status = entry.bodies.Resize(declared->bodyCount);
    // Goes by the size of the array rather than bodyCount, so that nothing is written past its end
    // if Resize failed.
    for (uint32_t body = 0; body < entry.bodies.Size(); ++body)
        program.functionTables->GetTable(number, body, entry.bodies[body].words);

    const CShaderInterfaceDecl& interfaces = *program.interfaces;
    for (uint32_t reg = interfaces.GetMinNumber(); reg <= interfaces.GetMaxNumber() && Ok(status); ++reg) {
        SShaderInterfaceDeclType interface;
        // AddCallSites covers a whole array from its first register. Of an array at registers 4 to
        // 6, 5 and 6 are skipped here, or their call sites would be added again.
        if (!interfaces.IsDeclared(reg) || !interfaces.GetInterface(reg, interface) ||
            interface.firstRegister != reg)
            continue; // within an array
        const std::span<const uint32_t> choices(interface.tables, interface.tableCount);
        if (std::ranges::find(choices, number) != choices.end())
            status = AddCallSites(program, interface, entry.callSites);
    }
    Merge(status, tables.PushBack(std::move(entry)));
    return status;
}

ErrorCode CVFuncOffsets::UpdateCallBuffer(uint32_t* callBuffer, std::span<const uint32_t> boundTables) const
{
    for (uint32_t reg = 0; reg < boundTables.size(); ++reg) {
        const SFunctionTableOffsets* entry = Find(tables, &SFunctionTableOffsets::table, boundTables[reg]);
        if (!entry)
            continue;
        const auto* site = Find(entry->callSites, &SFunctionTableOffsets::CallSite::reg, reg);
        // A table may have more bodies than the register has methods, but not fewer. Registers
        // handled before a refusal keep their new words in the buffer.
        if (!site || site->positions.Size() > entry->bodies.Size())
            return Refused();
        // Three dwords of each slot are written: for position 20, dwords 20 to 22. Dword 23 keeps
        // what the caller put there.
        for (uint32_t method = 0; method < site->positions.Size(); ++method)
            std::ranges::copy(entry->bodies[method].words, callBuffer + site->positions[method]);
    }
    return ErrorCode::Success;
}

} // namespace OXA
