// The back translator of pixel and compute shaders, and on FamC and FamD of the other stages as well. One IR
// instruction carries one component of 8 or 16 objects.
//
// An operation of the input program is a row of the table in dispatch.cpp, which names its handler;
// operation.h says what handlers are written with.
#pragma once

#include "translate/operation_row.h"
#include "translate/scalar/known_reads.h"
#include "translate/scalar/operation.h"
#include "translate/translate_by_row.h"
#include "translate/translator.h"

namespace OXA {

class CScalarTranslator : public RefCounted
{
public:
    // Empty when there is no memory, or no such generation.
    static RefPtr<CScalarTranslator> Create(const STranslationSetup& setup, IStageServices& stage);

    CScalarTranslator(const STranslationSetup& setup, IStageServices& stage);

    const STranslationSetup setup;
    CScalarTranslationContext& context;
    IStageServices& stage;
    ILOpenConstructs constructs;
    CKnownReads knownReads;

    uint32_t DispatchedChannels() const;

    // Appends the IR of one instruction. Fails for an operation that this path does not have.
    ErrorCode TranslateInstruction(const CShaderInstruction& il, CIRBlock& block);
};

// Around the program: what it indexes is copied to where an index reaches it, and back.
void StoreIndexedInputs(ScalarOperation& op);
void StoreIndexedOutputs(ScalarOperation& op); // what they are before the program writes any
void LoadIndexedOutputs(ScalarOperation& op);

// Null for an operation that this path does not have.
const ScalarRow* FindScalarRow(Generation generation, ILOpcode opcode);

} // namespace OXA
