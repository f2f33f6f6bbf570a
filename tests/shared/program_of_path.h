// An IR program as passes meet it: with a translator, which knows the path, and a context that hands out
// register names.
#pragma once

#include "pipeline/translation_context.h"
#include "shared/ir_program_text.h"
#include "translate/translator.h"

#include <algorithm>

namespace OXA::TestTools {

class ProgramOfPath : public IRProgramText
{
public:
    ProgramOfPath(std::string_view text, bool isVec4, RenderCoreFamily family = RenderCoreFamily::FamA)
        : IRProgramText(text, family)
    {
        Merge(status, Ok(status) && context ? Attach(isVec4) : ErrorCode::OutOfMemory);
    }

    RefPtr<CTranslationContext> context = MakeRef<CTranslationContext>(SRegisterCounts{}, 1u);
    RefPtr<CILTranslator> translator;

private:
    ErrorCode Attach(bool isVec4)
    {
        translator = MakeRef<CILTranslator>(STranslationSetup{.context = *context,
                                                              .hardware = program->hardware,
                                                              .platform = program->platform,
                                                              .client = COMPILER_CLIENT_TYPE::OpenGL,
                                                              .stage = SHADER_TYPE::Vertex,
                                                              .isVec4 = isVec4,
                                                              .simdMode = 8});
        if (!translator)
            return ErrorCode::OutOfMemory;
        program->translator = translator.Get();
        program->context = context.Get();
        context->Attach(program->home, program->declarations);
        const ErrorCode chained = EnableChains();
        context->registers.used = program->chains.DefinitionCount();
        return chained;
    }
};

} // namespace OXA::TestTools
