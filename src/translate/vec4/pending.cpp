// Operations that nobody has written yet: a program that uses one fails to compile. Take a line out
// when its body lands in the source that translator.h names.
#include "translate/vec4/translator.h"

namespace OXA {

#define PENDING(name)                                                                                        \
    void CVec4Translator::name(IL, IR ir) { ir.Refuse(); }
#define PENDING_ROW(name)                                                                                    \
    void CVec4Translator::name(IL, IR ir, Operation) { ir.Refuse(); }

// double_precision.cpp and wide_integers.cpp
PENDING_ROW(TranslateDoubleArithmetic)
PENDING(TranslateDoubleConditionalMove)
PENDING_ROW(TranslateDoubleToSingle)
PENDING(TranslateDoubleCompare)
PENDING_ROW(TranslateDoubleDivide)
PENDING_ROW(TranslateDoubleMacro)
PENDING_ROW(TranslateWideInteger)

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
