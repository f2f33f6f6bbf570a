// The instructions that measure a kernel for its client.
#pragma once

#include <cstdint>

namespace OXA {

class CIRBuilder;
class CShaderInstruction;
class IStageServices;
struct STranslationSetup;

// Around the program: start the thread's record and write it out. Nothing happens when the client
// measures nothing.
void EmitProfilingStart(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir);
void EmitProfilingEnd(const STranslationSetup& setup, const IStageServices& stage, CIRBuilder& ir);

// An operation of the program that writes one counter of the record.
void TranslateProfiling(const STranslationSetup& setup, const IStageServices& stage,
                        const CShaderInstruction& il, CIRBuilder& ir);

} // namespace OXA
