// Gives the values of a thread's payload their registers. A driver names them in the order in which the
// hardware delivers them:
//
//     CPayloadLayout payload(context, program);
//     payload.Place({PayloadKind::ThreadHeader});
//     payload.PlaceConstants();
//     return payload.Finish(classes);
#pragma once

#include "driver/output_record.h"
#include "ir/program/translation_context.h"

namespace OXA {

struct SShaderILState;
struct SShaderInputDescriptor;

// Up to the highest one that is declared.
template <class Declaration>
uint32_t CountRegistersOf(const Declaration& declared)
{
    return declared.GetCount() != 0 ? declared.GetMaxNumber() + 1 : 0;
}

class CPayloadLayout
{
public:
    // Values that fill a register of the thread take two where registers are halves.
    CPayloadLayout(CTranslationContext& context, const SShaderILState& program, bool hasHalves = false)
        : context_(context), program_(program), unit_(hasHalves ? 2 : 1)
    {
    }

    void Place(const SPayloadItem& item, uint32_t registers = 1)
    {
        Merge(status_, context_.ReserveRegisters(item, registers * unit_));
    }
    // A vec4 of the vec4 path: half a register where those count, else all of one.
    void PlaceVec4(const SPayloadItem& item) { PlaceRun(item, 1); }
    void PlaceRun(const SPayloadItem& item, uint32_t vec4s)
    {
        Merge(status_, context_.ReserveRegisters(item, vec4s));
    }
    // The same for the items 0 to count - 1 of a kind, which the client's driver fills.
    void PlaceDriverValues(PayloadKind kind, uint32_t count);
    // Registers, or halves, that hold nothing.
    void Skip(uint32_t registers) { context_.ReserveRegisters(registers); }
    // Constants of the program and of the translator; two share a register.
    void PlaceConstants(PayloadKind kind);
    // Some chips take what the client's driver fills in pairs of registers. The last one may hold nothing: no
    // record counts it, as the driver knows its chip.
    void AlignConstants();
    // What a pipeline that describes its own bindings delivers.
    void PlacePreparedValues(const SShaderInputDescriptor& bindings);
    ErrorCode Finish(CRegisterClasses* classes);

    // Registers that the client's driver fills.
    uint32_t driverValues = 0;
    uint32_t constantPairs = 0;

private:
    void PlaceConstantPair(PayloadKind kind, uint32_t first);

    CTranslationContext& context_;
    const SShaderILState& program_;
    const uint32_t unit_;
    ErrorCode status_ = ErrorCode::Success;
};

// Notes the channels of input registers that the declarations of a context stand for.
void MarkDeclaredInputs(const CTranslationContext& context, SCompileFindings& findings);

} // namespace OXA
