// Functions of the input program, which both paths call, enter and leave alike.
#pragma once

#include <cstdint>

namespace OXA {

class CIRBuilder;
class CShaderInstruction;
class CTranslationContext;
class IStageServices;
struct IRValue;

// The label of the instruction names the function.
void EmitCall(CTranslationContext& context, IStageServices& stage, const CShaderInstruction& il,
              CIRBuilder& ir);
// The main function is entered and left without a call.
void EmitFunctionEntry(IStageServices& stage, const CShaderInstruction& il, CIRBuilder& ir);
void EmitReturn(CTranslationContext& context, IStageServices& stage, const CShaderInstruction& il,
                CIRBuilder& ir);

// Functions whose code stands behind every function that may call them. They never run twice at a time, so
// that each has a place for its return address.
void EmitSharedCall(CTranslationContext& context, IStageServices& stage, const CShaderInstruction& il,
                    CIRBuilder& ir);
void EmitSharedFunctionEntry(IStageServices& stage, const CShaderInstruction& il, CIRBuilder& ir);
void EmitSharedFunctionReturn(CTranslationContext& context, const CShaderInstruction& il, CIRBuilder& ir);

// An interface has a body for each type that implements it; the value says which one runs. isVec4: it
// is one component of a register that holds four.
void EmitInterfaceCall(IStageServices& stage, const CShaderInstruction& il, CIRBuilder& ir,
                       const IRValue& type, bool isVec4);
void EmitInterfaceBody(const CShaderInstruction& il, CIRBuilder& ir);
void EmitInterfaceReturn(CIRBuilder& ir);

} // namespace OXA
