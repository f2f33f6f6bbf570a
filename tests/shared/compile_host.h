// A compile driver for tests: functions of the input program, and a payload in the order of its
// declarations.
#pragma once

#include "ir/program/compile_host.h"
#include "ir/program/translation_context.h"

#include <gtest/gtest.h>

#include <map>

namespace OXA::TestTools {

// A test fills the public fields first; the overrides then answer from them, and only the payload
// layout does work of its own.
class CompileHost : public ICompileHost
{
public:
    SCompileSubject subject;
    SCompileOptions options;
    // Keyed by the kind after raising it to at least Forwarder, so a direct lookup needs the same
    // std::max.
    std::map<ILFunctionKind, RefPtr<CShaderILFunctionList>> lists;

    // One that the main program reaches.
    CShaderILFunction& AddFunction(ILFunctionKind kind, uint32_t number)
    {
        // The main program and its subroutines share a list.
        RefPtr<CShaderILFunctionList>& list = lists[std::max(kind, ILFunctionKind::Forwarder)];
        if (!list)
            list = CShaderILFunctionList::Create();
        const auto function = CShaderILFunction::Create({}, kind, number, nullptr);
        EXPECT_TRUE(Ok(list->AddFunction(function)));
        function->Calls().reachable = true;
        return *function;
    }
    static void AddCall(CShaderILFunction& caller, CShaderILFunction& callee)
    {
        EXPECT_TRUE(Ok(caller.Calls().callees.PushBack(&callee)));
        EXPECT_TRUE(Ok(callee.Calls().callers.PushBack(&caller)));
        // Rises with every call added, even when the same caller calls the same callee twice.
        ++callee.Calls().callSites;
    }

    SCompileSubject Subject() const override { return subject; }
    CShaderILFunctionList* Functions(ILFunctionKind kind) const override
    {
        const auto list = lists.find(std::max(kind, ILFunctionKind::Forwarder));
        // Null when no function of that group was added; looking up creates no empty list.
        return list == lists.end() ? nullptr : list->second.Get();
    }
    void FillOptions(bool, SCompileOptions& filled) const override { filled = options; }
    ErrorCode LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes) override
    {
        // The order of reservation decides the layout, so this walks the declarations as they
        // stand and expects each to be a payload declaration.
        for (CIRInstruction& ir : context.Declarations()) {
            const auto& declared = As<CIRPayloadDeclaration>(ir);
            const SPayloadItem item{declared.payloadKind, declared.index, declared.argument};
            // Reserves nothing: spans of 2, 1 (Undefined) and 4 lead to requests for 2 and 4 only.
            if (item.kind == PayloadKind::Undefined)
                continue;
            const ErrorCode status = context.ReserveRegisters(item, ir.Destination(0).span);
            if (!Ok(status))
                return status;
        }
        // Comes last, once every item has its registers; a failed reservation returns before
        // anything is placed.
        return context.PlaceDeclarations(classes);
    }
};

} // namespace OXA::TestTools
