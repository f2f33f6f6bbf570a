// An IR program as a translator leaves it, ready for the pass pipeline. All options are on.
#pragma once

#include "ir/program/translation_context.h"
#include "shared/compile_host.h"
#include "shared/ir_program_text.h"

#include <algorithm>

namespace OXA::TestTools {

class TranslatedProgram : public IRProgramText
{
public:
    TranslatedProgram(const std::string& text, bool isVec4, RenderCoreFamily family = RenderCoreFamily::FamC)
        : IRProgramText(text, family)
    {
        Merge(status, SuccessIf(context.Get(), ErrorCode::OutOfMemory));
        if (!Ok(status))
            return;
        program->path.isVec4 = isVec4;
        program->context = context.Get();
        program->host = context->host = &host;
        context->Attach(program->home, program->declarations);
        std::ranges::fill(program->options.values, 1);
        for (const CBasicBlock& block : Graph().Blocks())
            for (const CIRInstruction& ir : block.Instructions())
                for (const SIRDestination& destination : ir.AllDestinations())
                    context->translated.used = std::max(context->translated.used, destination.reg + 1);
        // Messages to memory have it.
        context->DeclareSpecialRegister(status, {PayloadKind::ThreadHeader, 0, 0}, context->threadHeader(),
                                        1);
    }

    CompileHost host;
    RefPtr<CTranslationContext> context = MakeRef<CTranslationContext>(SRegisterCounts{}, 1u);
};

} // namespace OXA::TestTools
