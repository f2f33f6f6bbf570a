// What a pixel thread brings, in the order in which it comes: the values of the hardware, those that the
// client's driver fills, constants, and the set-up data of the inputs.
#include "device/compiler.h"
#include "driver/payload_layout.h"
#include "driver/pixel_driver.h"
#include "ir/program/scalar_contexts.h"
#include "shader/pixel_shader.h"

namespace OXA {

ErrorCode CPixelCompileDriver::LayoutPayloadRegisters(CTranslationContext& context, CRegisterClasses* classes)
{
    const auto& pixel = static_cast<const CPixelTranslationContext&>(context);
    CPayloadLayout layout(context, program_);
    layout.Place({PayloadKind::ThreadHeader});
    payload.ForEachHardwareValue(pixel.halves, pixel.registersPerValue,
                                 [&](PayloadKind kind, uint32_t half, uint32_t registers) {
                                     layout.Place({kind, half}, registers);
                                 });
    kernels[kernel_].payloadRegisters = context.registers.base;

    payload.ForEachSingleValue([&](PayloadKind kind) { layout.PlaceDriverValues(kind, 1); });
    layout.PlaceConstants(PayloadKind::PixelConstants);
    layout.PlacePreparedValues(shader_.bindings);
    if (compiler_.flags.Has(Workaround::EvenConstantRegisters))
        layout.AlignConstants();
    PlaceAttributes(context, layout);
    return layout.Finish(classes);
}

void CPixelCompileDriver::PlaceAttributes(CTranslationContext& context, CPayloadLayout& layout)
{
    MarkDeclaredInputs(context, findings);
    const bool leavesOut = options_[CompileOption::PruneInputs] != 0;
    constexpr uint32_t kAllChannels = 0xF;
    const CShaderInputDecl& inputs = *program_.inputs;
    for (uint32_t reg = 0; reg <= inputs.GetMaxNumber(); ++reg) {
        // What the thread has from elsewhere counts as read: clients are told of it.
        for (uint32_t i = 0; i < kChannelCount && inputs.IsDeclared(reg); ++i)
            if (Contains(inputs.GetMask(reg), kChannels[i]) &&
                !IsSetUp(pixelShader_, inputs.GetUsage(reg, kChannels[i])))
                findings.MarkInput(reg, kAllChannels, 1u << i);
        if (!NeedsAttribute(pixelShader_, reg) || (leavesOut && !findings.ReadsInput(reg)))
            continue;
        for (uint32_t pair = 0; pair < 2; ++pair) {
            layout.Place({PayloadKind::PixelAttribute, reg, 2 * pair});
            findings.MarkInput(reg, 0b11 << 2 * pair, 0);
        }
    }
    for (uint32_t pair = 0; pair < 2 && payload.hasFogAttribute; ++pair)
        layout.Place({PayloadKind::PixelAttribute, state_.fog.input, 2 * pair});
}

} // namespace OXA
