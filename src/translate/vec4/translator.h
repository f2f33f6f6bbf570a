// The back translator of vertex, geometry, hull and domain shaders on the vec4 path. One IR instruction
// carries four channels, with the write mask and the swizzles of the input program.
//
// An operation of the input program is a row of the table in dispatch.cpp, which names its handler:
// handlers.h lists them, and operation.h says what they are written with. Here is what lasts from one
// operation to the next.
#pragma once

#include "translate/translate_by_row.h"
#include "translate/translator.h"
#include "translate/vec4/operation.h"

namespace OXA {

class CVec4Translator : public RefCounted
{
public:
    // Empty when there is no memory, or no such generation.
    static RefPtr<CVec4Translator> Create(const STranslationSetup& setup, IStageServices& stage);

    CVec4Translator(const STranslationSetup& setup, IStageServices& stage);

    const STranslationSetup setup;
    CVec4TranslationContext& context;
    IStageServices& stage;
    ILOpenConstructs constructs;

    uint32_t DispatchedChannels() const { return setup.simdMode; }

    // Appends the IR of one instruction. Fails for an operation that this path does not have.
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block);
};

} // namespace OXA
