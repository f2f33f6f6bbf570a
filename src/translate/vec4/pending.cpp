// Operations that nobody has written yet: a program that uses one fails to compile. Take a line out
// when its body lands in the source that translator.h names.
#include "translate/vec4/translator.h"

namespace OXA {

#define PENDING(name)                                                                                        \
    void CVec4Translator::name(IL, IR ir) { ir.Refuse(); }
#define PENDING_ROW(name)                                                                                    \
    void CVec4Translator::name(IL, IR ir, Operation) { ir.Refuse(); }

// flow_control.cpp
void CVec4Translator::OpenConditional(IR ir, uint8_t, bool) { ir.Refuse(); }
void CVec4Translator::EmitElse(IR ir) { ir.Refuse(); }
void CVec4Translator::CloseConditional(IR ir) { ir.Refuse(); }
void CVec4Translator::EmitCompareImmediate(IR ir, IROpcode, ILComparison, const IRValue&, uint32_t)
{
    ir.Refuse();
}
void CVec4Translator::EmitLoopBegin(IR ir, bool) { ir.Refuse(); }
void CVec4Translator::EmitLoopEnd(IR ir) { ir.Refuse(); }
void CVec4Translator::EmitBreak(IR ir) { ir.Refuse(); }
void CVec4Translator::EmitContinue(IR ir) { ir.Refuse(); }
void CVec4Translator::EmitJump(IR ir, uint32_t, bool) { ir.Refuse(); }
void CVec4Translator::PlaceLabel(IR ir, uint32_t, bool) { ir.Refuse(); }

// double_precision.cpp and wide_integers.cpp
PENDING_ROW(TranslateDoubleArithmetic)
PENDING(TranslateDoubleConditionalMove)
PENDING_ROW(TranslateDoubleToSingle)
PENDING(TranslateDoubleCompare)
PENDING_ROW(TranslateDoubleDivide)
PENDING_ROW(TranslateDoubleMacro)
PENDING_ROW(TranslateWideInteger)

// flow_control.cpp
PENDING(TranslateConditionalBranch)
PENDING_ROW(TranslateCompareBranch)
PENDING(TranslateElse)
PENDING(TranslateEndIf)
PENDING(TranslateLoop)
PENDING(TranslateEndLoop)
PENDING(TranslateContinue)
PENDING(TranslateBreak)
PENDING(TranslateCountedLoopBegin)
PENDING(TranslateWhileLoopBegin)
PENDING(TranslateTestedLoopEnd)
PENDING(TranslateSwitch)
PENDING(TranslateDefault)

// calls.cpp
PENDING(TranslateCall)
PENDING(TranslateFunctionEntry)
PENDING(TranslateReturn)
PENDING(TranslateInterfaceCall)
PENDING(TranslateLabeledMarker)
PENDING(TranslateInterfaceReturn)

// indexed_temporaries.cpp
PENDING(TranslateAddressedLoad)
PENDING(TranslateAddressedStore)

// sampling.cpp, gather.cpp, gradients.cpp, resource_info.cpp, sample_position.cpp
PENDING(TranslateSample)
PENDING(TranslateGather)
PENDING(TranslateSampleGradient)
PENDING(TranslateResourceInfo)
PENDING(TranslateSampleInfo)
PENDING(TranslateSamplePosition)
PENDING(TranslateSamplePositionFamC)

// buffers.cpp, typed_uavs.cpp, atomics.cpp
PENDING(TranslateRawStructuredLoadFamA)
PENDING(TranslateRawStructuredLoad)
PENDING(TranslateRawStore)
PENDING(TranslateTypedUavLoad)
PENDING(TranslateTypedUavStore)
PENDING(TranslateAtomic)
PENDING(TranslateImmediateAtomic)
PENDING(TranslateAtomicCounter)
PENDING(TranslateSync)

#undef PENDING
#undef PENDING_ROW

} // namespace OXA
