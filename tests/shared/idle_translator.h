// A translator that has nothing to do. Derive from it what does some steps only.
#pragma once

#include "translate/translator.h"

namespace OXA::TestTools {

class IdleTranslator : public CILTranslator
{
public:
    using CILTranslator::CILTranslator;

    ErrorCode Initialize() override { return ErrorCode::Success; }
    ErrorCode DeclarePayloadRegisters() override { return ErrorCode::Success; }
    ErrorCode PrepareInputRegisters() override { return ErrorCode::Success; }

protected:
    ErrorCode TranslateInstruction(const CShaderInstruction&, CIRBlock&) override
    {
        return ErrorCode::Success;
    }
    ErrorCode EmitPrologue(CIRBlock&) override { return ErrorCode::Success; }
    ErrorCode EmitEpilogue(CIRBlock&) override { return ErrorCode::Success; }
};

} // namespace OXA::TestTools
