#include "shared/step_writer.h"

#include "ir/classes/control/declaration.h"
#include "pipeline/pipeline_run.h"
#include "pipeline/step_table.h"
#include "shared/enumerator_names.h"
#include "shared/ir_program_text.h"

#include <string_view>

namespace OXA::TestTools {
namespace {

std::string TextOf(const CIRProgram& program)
{
    std::string text;
    for (const RefPtr<CIRFunction>& function : program.functions)
        if (function && function->flowGraph)
            text += (function->isMain ? "" : "function " + std::to_string(function->identifier) + "\n") +
                    ToText(*function->flowGraph);
    return text;
}

std::string_view NameOf(PayloadKind kind)
{
    constexpr size_t kValues = 256; // that the enumeration has room for
    return kEnumeratorNames<PayloadKind, kValues>[static_cast<size_t>(kind)];
}

} // namespace

bool StepWriter::MayRun(const char* step, CPipelineRun& run)
{
    const std::string_view name = step;
    if (name == kSetUpSteps.front().name || name == kWidenedSteps.front().name) {
        stream_ << "\n=== compile for " << run.request.simdWidth << " channels\n";
        for (const CIRInstruction& ir : run.program.declarations) {
            const auto& declared = As<CIRPayloadDeclaration>(ir);
            stream_ << "payload " << ToText(ir) << " " << NameOf(declared.payloadKind) << ", "
                    << declared.index << ", " << declared.argument << "\n";
        }
        stream_ << (text_ = TextOf(run.program));
    }
    return true;
}

void StepWriter::AfterStep(const char* step, const CIRProgram& program)
{
    std::string text = TextOf(program);
    if (text == text_)
        return;
    text_ = std::move(text);
    stream_ << "\n--- after " << step << "\n" << text_ << std::flush;
}

} // namespace OXA::TestTools
