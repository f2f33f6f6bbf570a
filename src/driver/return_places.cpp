#include "driver/return_places.h"

#include "ir/program/compile_host.h"
#include "ir/program/translation_context.h"

namespace OXA {

ErrorCode PlaceReturnAddresses(const ICompileHost& host, CTranslationContext& context)
{
    constexpr uint32_t kStackRegisters = 9;
    constexpr uint32_t kPlaceDwords = 2;
    const CShaderILFunctionList* const lists[] = {host.Functions(ILFunctionKind::Main),
                                                  host.Functions(ILFunctionKind::Shared)};
    uint32_t functions = 0;
    for (const CShaderILFunctionList* list : lists)
        functions += list ? list->Size() : 0;
    const CShaderILFunction* const main = lists[0] ? lists[0]->GetFunction(0) : nullptr;
    if (!main || (functions == 1 && !main->Calls().reachesRecursion))
        return ErrorCode::Success;

    // Functions at the same distance from the end of all calls never run at the same time. Programs that have
    // many, as kernels of OpenCL do, let those share a place.
    constexpr uint32_t kMany = 32;
    const bool isCalledByAll = lists[1] && lists[1]->Size() != 0;
    const bool shares =
        host.Subject().client == COMPILER_CLIENT_TYPE::OpenCL || (functions > kMany && !isCalledByAll);
    const uint32_t places = shares ? main->Calls().depthBelow + 1 : functions;
    const uint32_t placesInRegister = 8 / kPlaceDwords / context.registersPerValue;
    const uint32_t slots = (places + placesInRegister - 1) / placesInRegister;
    // Hundreds of functions that each call the next one would leave no registers for values. The stack has
    // room for as many as the hardware lets run at a time.
    constexpr uint32_t kMostSlots = 64;
    const bool needsStack = slots > kMostSlots && !isCalledByAll;
    if (main->Calls().reachesRecursion || needsStack)
        context.returnStackSize = kStackRegisters * context.registersPerValue;
    if (needsStack)
        return ErrorCode::Success;
    context.functionSlots = slots;
    context.firstFunctionSlot = context.translated.Take(context.functionSlots);

    ErrorCode status = ErrorCode::Success;
    uint32_t next = 0;
    for (const CShaderILFunctionList* list : lists) {
        for (uint32_t i = 0; list && i < list->Size() && Ok(status); ++i) {
            const CShaderILFunction& function = *list->GetFunction(i);
            if (function.Calls().reachesRecursion)
                continue;
            const uint32_t place = shares ? function.Calls().depthBelow : next++;
            status = context.returnAddresses.Insert(function.Number(),
                                                    {context.firstFunctionSlot + place / placesInRegister,
                                                     place % placesInRegister * kPlaceDwords});
        }
    }
    return status;
}

} // namespace OXA
