/*
 * Creates the back translator for a stage, or returns an empty pointer when the hardware
 * generation is unknown, so the caller has to test the result before using it.
 */
#include "translate/vec4/translator.h"

namespace OXA {

RefPtr<CVec4Translator> CVec4Translator::Create(const STranslationSetup& setup, SHADER_TYPE stage,
                                                IStageServices& services)
{
    if (setup.generation == Generation::Unknown)
        return {};
    return MakeRef<CVec4Translator>(setup, stage, services);
}

CVec4Translator::CVec4Translator(const STranslationSetup& setup, SHADER_TYPE stage, IStageServices& services)
    : setup(setup), stageType(stage), services_(services)
{
}

} // namespace OXA
