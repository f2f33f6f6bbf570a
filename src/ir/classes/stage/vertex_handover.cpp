#include "ir/classes/stage/vertex_handover.h"

#include "ir/values/folding.h"

namespace OXA {
namespace {

constexpr uint32_t kMaxRegisters = 15;

// The value that all four components read, if it is one.
std::optional<SIRConstant> FindCommonConstant(const SIRSource& source,
                                              const CConstantRegisterTable& constants)
{
    std::optional<SIRConstant> common;
    for (uint32_t i = 0; i < 4; ++i) {
        const std::optional<SIRConstant> constant =
            FindSourceConstant(source, IRDataType::F32, SwizzleComponent(source.swizzle, i), constants);
        if (!constant || (common && constant->value != common->value))
            return std::nullopt;
        common = constant;
    }
    return common;
}

} // namespace

ErrorCode CIRVertexHandover::Initialize(const SIRArguments& arguments)
{
    if (arguments.sources == 0 || arguments.sources > kMaxRegisters)
        return Refused();
    const ErrorCode status = InitOperands({.sources = static_cast<uint16_t>(arguments.sources)});
    for (SIRSource& source : Sources())
        source.span = 1;
    auxiliarySpan = static_cast<uint8_t>(arguments.sources);
    return status;
}

ErrorCode CIRVertexHandover::Fold(SIRFolding& propagation)
{
    for (uint32_t i = GetRegularSourceCount(); i-- > 0;) {
        const std::optional<SIRConstant> constant = FindCommonConstant(Source(i), propagation.constants);
        if (!constant)
            continue;
        propagation.changes += !Source(i).isImmediate;
        SetSourceImmediate(i, constant->value, propagation.chains);
        Source(i).packing = constant->packing;
    }
    return ErrorCode::Success;
}

} // namespace OXA
