// An IR program as passes meet it: it knows its path, and has a context that hands out register names.
//
//     EXPECT_THAT(TextAfter<SomePass>("ChannelIndex r1 \n KeepAlive = r1", true), HasSubstr("..."));
#pragma once

#include "ir/program/translation_context.h"
#include "passes/base/pass.h"
#include "passes/base/program_walks.h"
#include "shader/shader.h"
#include "shared/allocation_failure.h"
#include "shared/ir_interpreter.h"
#include "shared/ir_program_text.h"

#include <gtest/gtest.h>
#include <map>
#include <set>

namespace OXA::TestTools {

class ProgramOfPath : public IRProgramText
{
public:
    ProgramOfPath(std::string_view text, bool isVec4, RenderCoreFamily family = RenderCoreFamily::FamA,
                  const CShader* shader = nullptr, const SHardwareFlags& hardware = {})
        : IRProgramText(text, family, hardware)
    {
        Merge(status, Ok(status) && context ? Attach(isVec4, shader) : ErrorCode::OutOfMemory);
    }

    RefPtr<CTranslationContext> context = MakeRef<CTranslationContext>(SRegisterCounts{}, 1u);

private:
    ErrorCode Attach(bool isVec4, const CShader* shader)
    {
        program->path = {.isVec4 = isVec4,
                         .shader = shader ? shader->program.Get() : nullptr,
                         .bindings = shader ? &shader->bindings : nullptr};
        program->context = context.Get();
        context->Attach(program->home, program->declarations);
        const ErrorCode chained = EnableChains();
        context->registers.used = program->chains.DefinitionCount();
        return chained;
    }
};

// The definition-use chains say what the operands say.
inline void ExpectTrueChains(const CIRProgram& program)
{
    const CDefUseChains& chains = program.chains;
    std::map<uint32_t, const CIRInstruction*> definitions;
    std::map<uint32_t, std::set<const CIRInstruction*>> users;
    const auto add = [&](const CIRInstruction& ir) {
        for (const SIRDestination& destination : ir.AllDestinations())
            if (destination.IsRegister())
                definitions[destination.reg] = &ir;
        for (const SIRSource& source : ir.AllSources())
            if (source.IsRegister())
                users[source.reg].insert(&ir);
    };
    for (const CIRInstruction& ir : program.declarations)
        add(ir);
    ForEachBlock(program, [&add](const CBasicBlock& block) {
        for (const CIRInstruction& ir : block.Instructions())
            add(ir);
    });
    for (uint32_t reg = 0; reg < program.context->registers.Bound(); ++reg) {
        std::set<const CIRInstruction*> known;
        for (const CIRInstruction& user : chains.UsersOf(reg))
            known.insert(&user);
        EXPECT_EQ(known, users[reg]) << "users of r" << reg;
        EXPECT_EQ(chains.Definition(reg), definitions[reg]) << "definition of r" << reg;
    }
}

// A program for eight channels becomes one for sixteen.
inline void RunOnSixteen(CIRProgram& program)
{
    program.path.simdMode = 16;
    ForEachBlock(program, [](CBasicBlock& block) {
        for (CIRInstruction& ir : block.Instructions()) {
            ir.width = 16;
            for (SIRDestination& result : ir.Destinations())
                result.span *= 2;
            for (SIRSource& source : ir.Sources())
                if (!source.elementSelected)
                    source.span *= 2;
        }
    });
}

// What a pass makes of a program, which must do what it did before.
template <class Pass, class... Arguments>
std::string TextAfter(const ProgramOfPath& program, Arguments... arguments)
{
    const std::string old = ToText(program.Graph());
    const std::string before = Behaviour(*program);
    {
        Pass pass(*program, arguments...);
        EXPECT_TRUE(Ok(program.status) && Ok(pass.Run()));
        EXPECT_LT(pass.Changes(), 1000u) << "finds its own results again and again: " << old;
    }
    std::string text = ToText(program.Graph());
    EXPECT_EQ(Behaviour(*program), before) << old << text;
    ExpectTrueChains(*program);
    return text;
}

template <class Pass, class... Arguments>
std::string TextAfter(const std::string& text, bool isVec4, Arguments... arguments)
{
    return TextAfter<Pass>(ProgramOfPath(text, isVec4), arguments...);
}

// Wherever memory runs out, the pass says so and leaks nothing.
template <class Pass, class... Arguments>
void ExpectCleanFailuresOn(RenderCoreFamily family, const std::string& text, bool isVec4,
                           Arguments... arguments)
{
    ASSERT_TRUE(Ok(ProgramOfPath(text, isVec4, family).status));
    ForEachAllocationFailure([&] {
        const ProgramOfPath program(text, isVec4, family);
        if (!Ok(program.status))
            return;
        program->simdWidth = isVec4 ? 0 : 32;
        for (uint32_t& option : program->options.values)
            option = 1;
        const ErrorCode status = RunPass<Pass>(*program, arguments...);
        EXPECT_TRUE(Ok(status) || status == ErrorCode::OutOfMemory);
    });
}

template <class Pass, class... Arguments>
void ExpectCleanFailures(const std::string& text, bool isVec4, Arguments... arguments)
{
    ExpectCleanFailuresOn<Pass>(RenderCoreFamily::FamA, text, isVec4, arguments...);
}

} // namespace OXA::TestTools
