// What a compute thread brings: the places of its lanes in the group, which are its own, and what all threads
// of the dispatch have in common.
#include "device/compiler.h"
#include "driver/compute_driver.h"
#include "driver/payload_layout.h"
#include "shader/compute_shader.h"
#include "translate/payload_registers.h"

#include <algorithm>
#include <numeric>
#include <span>

namespace OXA {
namespace {

// The driver fills the payload by offsets of its own. One that gives none goes by the record.
ErrorCode CheckPreparedValues(const SShaderInputDescriptor& bindings)
{
    if (!bindings.HasConstantsInRegisters())
        return ErrorCode::Success;
    const SPreparedPayload payload = MeasurePreparedPayload(bindings);
    // Sizes at first, which the running sum turns into the offset where each part ends: sizes of
    // 8, 2, 1 and 3 give 0, 8, 10, 11, 14. The two flags add a register each.
    uint32_t ends[] = {0, payload.constants, payload.descriptors, payload.samplerTables,
                       payload.driverConstants + payload.hasSampleInfo + payload.hasUnpackSelect};
    std::partial_sum(std::begin(ends), std::end(ends), ends);
    const std::span<const uint32_t> expected = bindings.input->computeOffsets;
    const bool isGiven = std::ranges::any_of(expected, [](uint32_t offset) { return offset != 0; });
    // A single offset other than 0 means that offsets are given, and then all of them have to
    // match.
    return AcceptIf(!isGiven || std::ranges::equal(ends, expected));
}

} // namespace

bool CComputeCompileDriver::PutsOwnRegistersFirst() const
{
    constexpr uint32_t kMostOwnBytes = 4032;
    const SHardwareFlags& hardware = compiler_.flags;
    if (GenerationOf(compiler_.platform) < Generation::FamC ||
        hardware.Has(Workaround::BindingsBeforeThreadIds) || hardware.Has(Workaround::BindingsFirstAlways))
        return false;
    // Rounded up as in the record. An unknown group size of 0 gives no threads and no bytes, and
    // so passes the limit below.
    const uint32_t threads = (GroupSize() + lanes_ - 1) / lanes_;
    const uint32_t bytes = laneNumbers.CountRegisters(lanes_) * threads * compiler_.hardware.registerBytes;
    // The limit counts only with this workaround: 64 threads with 2 registers of 32 bytes need
    // 4096 bytes, which is too many.
    return !hardware.Has(Workaround::BindingsFirstWhenLarge) || bytes <= kMostOwnBytes;
}

ErrorCode CComputeCompileDriver::LayoutPayloadRegisters(CTranslationContext& context,
                                                        CRegisterClasses* classes)
{
    // Reads ownRegistersFirst, which must therefore be set before the first call.
    const auto placeOwn = [&](CPayloadLayout& layout) {
        laneNumbers.ForEachRun(lanes_, [&](uint32_t number, uint32_t, uint32_t half, uint32_t registers) {
            layout.Place(ItemOf(laneNumbers[number], half), registers);
        });
        // These threads always have a register of their own.
        if (ownRegistersFirst && compiler_.client == COMPILER_CLIENT_TYPE::OpenCL &&
            properties_.BroughtIds() == 0)
            context.ReserveRegisters(1);
    };
    const auto placeShared = [&](CPayloadLayout& layout) {
        layout.PlacePreparedValues(shader_.bindings);
        layout.PlaceDriverValues(PayloadKind::ComputeDispatch,
                                 compiler_.client == COMPILER_CLIENT_TYPE::OpenCL);
        // Values can share a register, so only the one that opens it takes a place and is counted.
        for (const SRuntimeValue& value : runtimeValues)
            if (value.opensRegister) {
                layout.Place(value.item);
                ++layout.driverValues;
            }
        layout.PlaceDriverValues(PayloadKind::ComputeGroupCount, properties_.groupCount != 0);
        layout.PlaceConstants(PayloadKind::ComputeConstants);
    };
    CPayloadLayout layout(context, program_);
    // Places are handed out in the order of these calls, so they must follow the order in which a
    // thread receives its registers: the header, then own and shared ones in either order.
    layout.Place({PayloadKind::ThreadHeader});
    ownRegistersFirst = PutsOwnRegistersFirst();
    if (ownRegistersFirst)
        placeOwn(layout);
    placeShared(layout);
    if (!ownRegistersFirst)
        placeOwn(layout);
    // The record's number of shared registers is the sum of these two, so they have to be taken
    // over from the layout before it is gone.
    driverValues = layout.driverValues;
    constantPairs = layout.constantPairs;
    // Offsets that don't match end the compile of this kernel before the layout is finished.
    const ErrorCode status = CheckPreparedValues(shader_.bindings);
    return Ok(status) ? layout.Finish(classes) : status;
}

} // namespace OXA
